import path from "node:path";
import type { FileDiff, RevertedFile } from "../../shared/channels/index.ts";
import { decodeText, errorMessage, getLogger } from "../base/index.ts";
import { isTextFile } from "../files/index.ts";
import { bringBack, digestOf, type FileContent, isSameContent, readContent } from "./file-content.ts";
import { countChangedLines, diffLines, textAfter } from "./line-diff.ts";
import { extractFilePath } from "./write-tools.ts";

/** What a turn did to one file. */
export type FileDiffEntry = Omit<FileDiff, "sessionId">;

export interface TurnFileChangesOptions {
  /** Where the conversation's tools run: they may name files relative to it. */
  workspaceFolder(sessionId: string): string | null;
  push(change: FileDiff): void;
}

export interface RevertOptions {
  /** Where to write for a path that a tool named; null for one that must not be touched. */
  resolvePath(filePath: string): string | null;
}

export interface TurnRevertOptions extends RevertOptions {
  /** What the turn's stored record says, for a turn from before the last restart. */
  recorded?(): readonly FileDiffEntry[];
}

export type UndoAnswer =
  { ok: boolean; results: RevertedFile[] } | { ok: false; error: "NOTHING_TO_UNDO"; results: [] };

interface ToolCall {
  readonly filePath: string;
  /** One file has one place, however tools name it. */
  readonly location: string;
  readonly before: FileContent;
}

interface Change {
  readonly location: string;
  readonly entry: Omit<FileDiffEntry, "originalContent">;
  /**
   * The file before the turn's first change to it. Kept as bytes, since not every text is UTF-8. Undefined when only
   * the turn's record is left and does not hold it in full.
   */
  readonly original: FileContent | undefined;
  /** The digest of what the turn left, which tells whether somebody has written to the file since. */
  readonly left: string | null;
  /** An accepted change is no longer up for review, but still belongs to its turn. */
  isAccepted: boolean;
}

interface RevertedChange {
  readonly change: Change;
  /** What the revert took away. */
  readonly content: FileContent;
  /** The digest of what it left in its place. */
  readonly left: string | null;
}

interface ConversationChanges {
  /** By tool call, from its start to its end. */
  readonly running: Map<string, ToolCall>;
  /** One for each turn and file, in the order in which they were first seen. */
  changes: Change[];
  reverted: RevertedChange[];
  /** Turns of which all is known here. Of others only their stored record tells. */
  readonly knownTurns: Set<string>;
}

const NO_TURN = "_orphan";
const log = getLogger("file-changes");

/**
 * What the agent's writing tools do to text files, turn by turn, so that the user can review it and take it back.
 * Lives in memory; after a restart a turn is taken back by its stored record. Never fails the turn that it watches.
 */
export class TurnFileChanges {
  readonly #options: TurnFileChangesOptions;
  readonly #conversations = new Map<string, ConversationChanges>();

  constructor(options: TurnFileChangesOptions) {
    this.#options = options;
  }

  /** Before a tool runs. What was read first for a call stays: a repeated report may come after the writing. */
  captureBeforeSnapshot(sessionId: string, toolId: string, toolName: string, input: unknown): void {
    const filePath = extractFilePath(toolName, input);
    const location = isTextFile(filePath) ? this.#locate(sessionId, filePath) : null;
    const { running } = this.#of(sessionId);
    if (!location || running.get(toolId)?.location === location) return;
    try {
      running.set(toolId, { filePath, location, before: readContent(location) });
    } catch (error) {
      log.warn("%s is not followed, it could not be read: %s", location, errorMessage(error));
    }
  }

  /** After a tool has run: records what it changed and shows it to the page. */
  emitDiffForTool(sessionId: string, toolId: string, turnId: string | null = null): void {
    const { running, changes, knownTurns } = this.#of(sessionId);
    const call = running.get(toolId);
    if (!call) return;
    running.delete(toolId);
    try {
      const after = readContent(call.location);
      if (isSameContent(call.before, after)) return;
      const turn = turnId || NO_TURN;
      const index = changes.findIndex(
        ({ location, entry }) => location === call.location && entry.turnId === turn,
      );
      const change = createChange({ ...call, toolId, turnId: turn, after }, changes[index]);
      changes.splice(index < 0 ? changes.length : index, 1, change);
      knownTurns.add(turn);
      this.#options.push({ sessionId, ...describe(change) });
    } catch (error) {
      log.warn("the change of %s is not recorded: %s", call.location, errorMessage(error));
    }
  }

  getDiffsForTurn(sessionId: string, turnId: string): FileDiffEntry[] {
    return this.#changesOf(sessionId, turnId).map(describe);
  }

  /** The latest change of the file that is still up for review. */
  findDiffEntry(sessionId: string, filePath: string): FileDiffEntry | null {
    const change = this.#findOpen(sessionId, filePath);
    return change ? describe(change) : null;
  }

  /** Ends the review of the file's latest change. False when there was none. */
  removeAcceptedDiff(sessionId: string, filePath: string): boolean {
    const change = this.#findOpen(sessionId, filePath);
    if (change) change.isAccepted = true;
    return change !== undefined;
  }

  /** Brings the file back to before the latest turn that changed it. Throws what kept it from that. */
  rejectChange(sessionId: string, filePath: string, options: RevertOptions): void {
    const change = this.#findOpen(sessionId, filePath);
    if (!change) throw new Error("NO_DIFF_RECORD");
    bringBack(targetOf(change.entry.filePath, options), originalOf(change), change.left);
    this.#drop(sessionId, change);
  }

  /** Brings every file of a turn back to before it. One file that fails does not stop the others. */
  revertTurnChanges(sessionId: string, turnId: string, options: TurnRevertOptions): RevertedFile[] {
    this.#recall(sessionId, turnId, options);
    return this.#changesOf(sessionId, turnId).map((change) => {
      const { filePath } = change.entry;
      return attempt(filePath, () => {
        const original = originalOf(change);
        const content = bringBack(targetOf(filePath, options), original, change.left);
        this.#of(sessionId).reverted.push({ change, content, left: digestOf(original) });
        this.#drop(sessionId, change);
      });
    });
  }

  /**
   * Takes a revert back, once for each file. One that could not be written can be tried again. The turn's changes can
   * then be reverted anew.
   */
  undoRevertTurn(sessionId: string, turnId: string, options: RevertOptions): UndoAnswer {
    const conversation = this.#of(sessionId);
    const reverted = conversation.reverted.filter(({ change }) => change.entry.turnId === turnId);
    if (reverted.length === 0) return { ok: false, error: "NOTHING_TO_UNDO", results: [] };
    const results = reverted.map((revert) => {
      const { change, content, left } = revert;
      const { filePath } = change.entry;
      return attempt(filePath, () => {
        bringBack(targetOf(filePath, options), content, left);
        conversation.reverted = conversation.reverted.filter((other) => other !== revert);
        conversation.changes.push(change);
      });
    });
    return { ok: results.every(({ ok }) => ok), results };
  }

  /** For conversations that are deleted. */
  clearDiffsForSession(sessionId: string): void {
    this.#conversations.delete(sessionId);
  }

  #of(sessionId: string): ConversationChanges {
    const known = this.#conversations.get(sessionId);
    if (known) return known;
    const fresh: ConversationChanges = {
      running: new Map(),
      changes: [],
      reverted: [],
      knownTurns: new Set(),
    };
    this.#conversations.set(sessionId, fresh);
    return fresh;
  }

  #recall(sessionId: string, turnId: string, { recorded }: TurnRevertOptions): void {
    const { changes, knownTurns } = this.#of(sessionId);
    if (!recorded || knownTurns.has(turnId)) return;
    knownTurns.add(turnId);
    for (const entry of recorded())
      changes.push(recordedChange(entry, this.#locate(sessionId, entry.filePath) ?? entry.filePath));
  }

  #changesOf(sessionId: string, turnId: string): Change[] {
    return this.#of(sessionId).changes.filter(({ entry }) => entry.turnId === turnId);
  }

  #findOpen(sessionId: string, filePath: string): Change | undefined {
    const location = this.#locate(sessionId, filePath);
    return this.#of(sessionId).changes.findLast(
      (change) => change.location === location && !change.isAccepted,
    );
  }

  #drop(sessionId: string, change: Change): void {
    const conversation = this.#of(sessionId);
    conversation.changes = conversation.changes.filter((other) => other !== change);
  }

  #locate(sessionId: string, filePath: string): string | null {
    if (path.isAbsolute(filePath)) return path.normalize(filePath);
    const folder = this.#options.workspaceFolder(sessionId);
    return folder && filePath ? path.join(folder, filePath) : null;
  }
}

function createChange(
  call: ToolCall & { toolId: string; turnId: string; after: FileContent },
  earlier: Change | undefined,
): Change {
  const diff = diffLines(textOf(call.before) ?? "", textOf(call.after) ?? "");
  const filePath = earlier?.entry.filePath ?? call.filePath;
  return {
    location: call.location,
    entry: {
      turnId: call.turnId,
      toolId: call.toolId,
      filePath,
      fileName: path.basename(filePath),
      status: earlier?.entry.status === "added" || call.before === null ? "added" : "modified",
      diff,
      stats: countChangedLines(diff),
    },
    original: earlier ? earlier.original : call.before,
    left: digestOf(call.after),
    isAccepted: false,
  };
}

/** A record holds texts: one that was read from other bytes than plain UTF-8 must not be written back. */
function recordedChange({ originalContent, ...entry }: FileDiffEntry, location: string): Change {
  const after = textAfter(entry.diff);
  const isWhole = after !== null && !/^\uFEFF|\uFFFD/.test(originalContent ?? "");
  return {
    location,
    entry,
    original: isWhole ? contentOf(originalContent) : undefined,
    left: digestOf(contentOf(after)),
    isAccepted: true,
  };
}

function originalOf({ original }: Change): FileContent {
  if (original === undefined) throw new Error("EARLIER_CONTENT_UNKNOWN");
  return original;
}

function describe({ entry, original }: Change): FileDiffEntry {
  // Not decoded for reading, as the diff is: its bytes may be written back.
  return { ...entry, originalContent: original?.toString("utf8") ?? null };
}

function contentOf(text: string | null): FileContent {
  return text === null ? null : Buffer.from(text);
}

function textOf(content: FileContent): string | null {
  return content === null ? null : decodeText(content);
}

function targetOf(filePath: string, { resolvePath }: RevertOptions): string {
  const target = resolvePath(filePath);
  if (!target) throw new Error("PATH_OUTSIDE_PROJECT");
  return target;
}

function attempt(filePath: string, work: () => void): RevertedFile {
  try {
    work();
    return { filePath, ok: true };
  } catch (error) {
    return { filePath, ok: false, error: errorMessage(error) };
  }
}
