import path from "node:path";
import type { FileDiff } from "../../shared/channels/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { isInsideFolder } from "../base/index.ts";
import type { ChangingCall } from "./changing-call.ts";
import {
  type Change,
  type ChangeFacts,
  createChange,
  type FileDiffEntry,
  isEditedMove,
  isOpen,
  nameIn,
  recordedChange,
} from "./file-change.ts";
import type { EarlierFile, FileContent } from "./file-content.ts";
import { MadeFolders, placeInFolder } from "./made-folders.ts";
import { keptConversations, OpenChanges } from "./open-changes.ts";
import { isPartlyIn } from "./standing.ts";
import type { RevertedChange } from "./take-back.ts";
import { type MovedFolder, placeIn, readPlace } from "./versions/index.ts";

/** A file that a tool is about to write to. */
export interface NamedFile extends EarlierFile {
  readonly readAt: number;
  readonly changedAt: number;
  readonly location: string;
}

/** What one "Reject" has taken away in a file. */
export interface RejectedChanges {
  /** The digest of what stood there before. Undefined for a folder, and for a large file in one. */
  readonly stood: string | null | undefined;
  /** Nobody had written there since the user had taken something back before. */
  readonly wasTakenBack: boolean;
  /** The oldest first. */
  readonly changes: readonly Change[];
}

/** A folder that a reject has moved back, and the changes of other tasks in it, by which they are known there. */
export interface FolderBack extends MovedFolder {
  readonly followed: readonly Followed[];
}

interface Followed {
  readonly sessionId: string;
  readonly before: Change;
  /** None for one that only told of the move. */
  readonly after: Change | undefined;
}

interface ConversationChanges {
  /** By tool call, from its start to its end. */
  readonly running: Map<string, NamedFile[]>;
  /** Of the latest turn, those that may have changed more than they name. */
  calls: readonly ChangingCall[];
  /** One for each turn and file, in the order in which they were first seen. */
  changes: Change[];
  reverted: RevertedChange[];
  /** All changes that a "Reject" has found, in their order. */
  beforeReject: readonly Change[];
  /** By file, what each "Reject" has taken away that was not undone, the latest first. */
  readonly rejected: Map<string, readonly RejectedChanges[]>;
  /** Of each reject, the folders that have gone back with all that they hold, in their order, and what it has taken back. */
  foldersBack: readonly { readonly folders: readonly FolderBack[]; readonly changes: readonly Change[] }[];
  /** Turns of which all is known here. Of others only their stored record tells. */
  readonly knownTurns: Set<string>;
  /** Turns whose folder was looked at after their end. */
  readonly comparedTurns: Set<string>;
  /**
   * Files that changed while commands of this and of another conversation ran, each with its latest such turn. What the
   * turn may have written then is in none of its changes, and stays when these are taken back.
   */
  readonly mixed: Map<string, string>;
  /** Saved just after a command of the running turn: whether that had written there too, only the turn's end tells. */
  readonly justSaved: Set<string>;
  /** Files that others have saved between the calls of a turn, each with its latest such turn. */
  readonly saved: Map<string, string>;
  /** New files of which nobody knows whether a turn of this or of another conversation has made them. No reject takes them away. */
  readonly unclear: Set<string>;
  /** By turn. */
  readonly folders: Map<string, MadeFolders>;
}

/** A turn's stored record. */
export interface StoredChanges {
  readonly changes: readonly FileDiffEntry[];
  readonly startedAt?: number | null | undefined;
}

export interface RecordedChangesOptions {
  /** Where the conversation's tools run: they may name files relative to it. */
  workspaceFolder(sessionId: string): string | null;
  /** The turn in which the request was made that this one repeats or goes on with. */
  requestBehind(sessionId: string, turnId: string): string;
  push(change: FileDiff): void;
}

/** What is known of each conversation's changes. The page is told of each, and what is up for review outlives a restart. */
export class RecordedChanges {
  readonly #options: RecordedChangesOptions;
  readonly #conversations = new Map<string, ConversationChanges>();
  /** By turn: some change thousands of files. */
  readonly #requests = new Map<string, string>();
  /** What the page is to be told, by conversation and change. */
  readonly #held = new Map<string, Map<string, FileDiff>>();
  readonly #open = new OpenChanges((sessionId) => {
    // One that was deleted leaves nothing behind.
    if (!this.#options.workspaceFolder(sessionId)) return [];
    const { changes, mixed, folders } = this.of(sessionId);
    return changes.flatMap((change) => {
      const isMixed = mixed.has(change.location);
      const { entry, accepted, isAccepted, isSettled, isOwnGone } = change;
      return {
        ...entry,
        workedSince: folders.get(entry.turnId)?.workedSince,
        ...(isMixed && { isMixed }),
        ...(isAccepted && { isAccepted }),
        ...(isOwnGone && { isOwnGone }),
        ...(isSettled && { isSettled }),
        ...(accepted?.content !== undefined && { accepted: accepted.content?.toString("base64") ?? null }),
      };
    });
  });

  constructor(options: RecordedChangesOptions) {
    this.#options = options;
  }

  folderOf(sessionId: string): string | null {
    return this.#options.workspaceFolder(sessionId);
  }

  /** Nothing for a turn whose messages are gone: its changes know it already. */
  #requestAt(sessionId: string, turnId: string): Pick<FileDiffEntry, "firstTurnId"> {
    const firstTurnId = this.#requests.get(turnId) ?? this.#options.requestBehind(sessionId, turnId);
    this.#requests.set(turnId, firstTurnId);
    return firstTurnId === turnId ? {} : { firstTurnId };
  }

  /** Tells the page. */
  tell(sessionId: string, { entry }: Change, more: Pick<FileDiff, "isUndone" | "isBack"> = {}): void {
    const change = { sessionId, ...entry, ...more };
    const held = this.#held.get(sessionId);
    if (held) held.set(`${entry.turnId} ${entry.filePath}`, change);
    else this.#options.push(change);
  }

  /**
   * Until the answer is called, the page is told nothing: a turn that puts a hundred photos back where they were would stand
   * there as one that has moved them.
   */
  holdTelling(sessionId: string): () => void {
    const held = new Map<string, FileDiff>();
    this.#held.set(sessionId, held);
    return () => {
      this.#held.delete(sessionId);
      for (const change of held.values()) this.#options.push(change);
    };
  }

  of(sessionId: string): ConversationChanges {
    const known = this.#conversations.get(sessionId);
    if (known) return known;
    const mixed: ConversationChanges["mixed"] = new Map();
    const open = this.#open.read(sessionId);
    const fresh: ConversationChanges = {
      running: new Map(),
      calls: [],
      beforeReject: [],
      rejected: new Map(),
      foldersBack: [],
      unclear: new Set(),
      justSaved: new Set(),
      changes: open.map(
        ({ accepted, isMixed, isAccepted = false, isOwnGone = false, isSettled = false, ...kept }) => {
          const { workedSince: _, ...entry } = kept;
          const change = Object.assign(this.#recorded(sessionId, entry), {
            isAccepted,
            isSettled,
            isOwnGone,
          });
          if (accepted !== undefined)
            change.accepted = { content: accepted === null ? null : Buffer.from(accepted, "base64") };
          if (isMixed) mixed.set(change.location, entry.turnId);
          return change;
        },
      ),
      reverted: [],
      knownTurns: new Set(),
      comparedTurns: new Set(),
      mixed,
      saved: new Map(),
      folders: new Map(),
    };
    this.#conversations.set(sessionId, fresh);
    for (const { turnId, workedSince } of open)
      if (workedSince) this.foldersOf(sessionId, turnId).noteWork(workedSince);
    return fresh;
  }

  /** With their ids. */
  conversations(): readonly (readonly [sessionId: string, changes: ConversationChanges])[] {
    return [...this.#conversations];
  }

  /** With those that have worked in a folder before the last restart. */
  conversationsWith(folder: string): ReturnType<RecordedChanges["conversations"]> {
    for (const sessionId of keptConversations()) if (this.folderOf(sessionId) === folder) this.of(sessionId);
    return this.conversations();
  }

  /** When what is up for review has changed. */
  noteChange(sessionId: string): void {
    this.#open.noteChange(sessionId);
  }

  /** When the application ends. */
  close(): void {
    this.#open.write();
  }

  forget(sessionId: string): void {
    this.#conversations.delete(sessionId);
  }

  foldersOf(sessionId: string, turnId: string): MadeFolders {
    const { folders } = this.of(sessionId);
    const known = folders.get(turnId) ?? new MadeFolders(this.folderOf(sessionId) ?? "");
    folders.set(turnId, known);
    return known;
  }

  /** A later change of the same file in the same turn takes the earlier one's place, and is judged as `like`. */
  record(
    sessionId: string,
    facts: ChangeFacts,
    like: Pick<Change, "isAccepted" | "isSettled"> = { isAccepted: false },
  ): Change {
    const { isAccepted, isSettled = false } = like;
    const { changes, knownTurns, mixed } = this.of(sessionId);
    const isMixed = mixed.get(facts.location) === facts.turnId;
    const folder = this.folderOf(sessionId);
    const isElsewhere = folder !== null && !isInsideFolder(folder, facts.location);
    const movedFolders = this.foldersOf(sessionId, facts.turnId).movedAround(facts.location);
    const more = {
      ...this.#requestAt(sessionId, facts.turnId),
      ...(movedFolders.length > 0 && { movedFolders }),
      ...(isMixed && { userWork: "between" as const }),
      ...(isElsewhere && !facts.outside && { outside: "changed" as const }),
    };
    const change = Object.assign(createChange({ ...facts, ...more }), { isAccepted, isSettled });
    const index = changes.findIndex((other) => isSameFile(other, change));
    const isUndone = change.entry.digest !== undefined && change.entry.digest === change.originalDigest;
    if (isUndone) changes.splice(index, index < 0 ? 0 : 1);
    else changes.splice(index < 0 ? changes.length : index, 1, change);
    knownTurns.add(facts.turnId);
    this.#open.noteChange(sessionId);
    if (isOpen(change) && (index >= 0 || !isUndone))
      this.tell(sessionId, change, { ...(isUndone && { isUndone }) });
    return change;
  }

  /** Of a turn from before the last restart, all that its stored record tells. */
  recall(sessionId: string, turnId: string, recorded: (() => StoredChanges) | undefined): void {
    const { changes, knownTurns } = this.of(sessionId);
    if (!recorded || knownTurns.has(turnId)) return;
    knownTurns.add(turnId);
    const record = recorded();
    if (record.startedAt) this.foldersOf(sessionId, turnId).noteWork(record.startedAt);
    for (const change of record.changes.map((entry) => this.#recorded(sessionId, entry))) {
      const index = changes.findIndex((other) => isSameFile(other, change));
      // What was up for review may have been written down before the turn's end.
      const { isAccepted = true, isSettled = false } = changes[index] ?? {};
      const state = { isAccepted, isSettled };
      changes.splice(index < 0 ? changes.length : index, 1, Object.assign(change, state));
    }
  }

  #recorded(sessionId: string, entry: FileDiffEntry): Change {
    const location = this.locate(sessionId, entry.filePath) ?? entry.filePath;
    return recordedChange({ ...entry, ...this.#requestAt(sessionId, entry.turnId) }, location);
  }

  ofTurn(sessionId: string, turnId: string): Change[] {
    return this.of(sessionId).changes.filter(({ entry }) => entry.turnId === turnId);
  }

  findOpen(sessionId: string, filePath: string): Change | undefined {
    const location = this.locate(sessionId, filePath);
    return this.of(sessionId).changes.findLast((change) => change.location === location && isOpen(change));
  }

  drop(sessionId: string, change: Change): void {
    const conversation = this.of(sessionId);
    conversation.changes = conversation.changes.filter((other) => other !== change);
    this.#open.noteChange(sessionId);
  }

  /** Git has given a file another name. What earlier turns have done to it stands there now, unless it is in a stash. */
  follow(
    folder: string,
    turnId: string,
    { from, to, present }: { readonly from: string; readonly to: string; readonly present: FileContent },
  ): void {
    const isMeant = ({ location, entry }: Change) =>
      location === from && entry.turnId !== turnId && isPartlyIn(entry, present);
    for (const [sessionId] of this.conversations())
      if (this.folderOf(sessionId) === folder) this.rename(sessionId, to, isMeant);
  }

  /** What these changes have done stands there now. */
  rename(sessionId: string, to: string, isMeant: (change: Change) => boolean): void {
    const conversation = this.of(sessionId);
    const { changes, mixed } = conversation;
    const meant = changes.filter(isMeant);
    if (meant.length === 0) return;
    const folder = this.folderOf(sessionId) ?? "";
    conversation.changes = changes.map((change) =>
      meant.includes(change) ? renamed(change, folder, to) : change,
    );
    for (const change of meant) {
      const turnId = mixed.get(change.location);
      if (turnId) mixed.set(to, turnId);
      this.tell(sessionId, change, { isUndone: true });
    }
    for (const change of conversation.changes)
      if (!changes.includes(change) && isOpen(change)) this.tell(sessionId, change);
    this.#open.noteChange(sessionId);
  }

  /** A folder of the workspace has gone back, and what other changes have done in it with it. */
  followFolder(folder: string, { from, to }: MovedFolder): readonly Followed[] {
    const placeNow = (place: string) => placeInFolder(from, to, place);
    const followed = this.conversations().flatMap(([sessionId, { changes }]) =>
      this.folderOf(sessionId) !== folder
        ? []
        : changes.flatMap((before): Followed[] => {
            const { location, entry } = before;
            const [place, movedTo] = [placeNow(location), entry.movedTo && placeNow(entry.movedTo)];
            if (place === location && movedTo === entry.movedTo) return [];
            const hasOnlyMoved = movedTo === location || (entry.movedFrom === place && !isEditedMove(before));
            if (hasOnlyMoved) return [{ sessionId, before, after: undefined }];
            const after = place === location ? before : renamed(before, folder, place);
            const { movedFrom, movedTo: _, ...rest } = after.entry;
            const moves = {
              ...(movedFrom && movedFrom !== place && { movedFrom }),
              ...(movedTo && { movedTo }),
            };
            return [{ sessionId, before, after: { ...after, entry: { ...rest, ...moves } } }];
          }),
    );
    for (const { sessionId, before, after } of followed) this.#exchange(sessionId, before, after);
    return followed;
  }

  /** The folder stands where it stood before. */
  unfollow(followed: readonly Followed[]): void {
    for (const { sessionId, before, after } of followed) this.#exchange(sessionId, after, before);
  }

  #exchange(sessionId: string, change: Change | undefined, other: Change | undefined): void {
    const conversation = this.of(sessionId);
    // Meanwhile it may have been taken back too.
    if (change && !conversation.changes.includes(change)) return;
    conversation.changes = change
      ? conversation.changes.flatMap((one) => (one === change ? (other ?? []) : one))
      : [...conversation.changes, ...(other ? [other] : [])];
    this.#open.noteChange(sessionId);
    if (change && isOpen(change)) this.tell(sessionId, change, { isUndone: true });
    if (other && isOpen(other)) this.tell(sessionId, other);
  }

  /** They wait for the user again, where they stood in the list: turns go back in its order. */
  reopen(sessionId: string, reopened: readonly Change[]): void {
    if (reopened.length === 0) return;
    const conversation = this.of(sessionId);
    const { changes, beforeReject } = conversation;
    const others = changes.filter((change) => !reopened.some((one) => isSameFile(one, change)));
    const all = new Set([...others, ...reopened]);
    conversation.changes = distinct([...beforeReject.filter((change) => all.has(change)), ...all]);
    this.#open.noteChange(sessionId);
    for (const change of reopened) this.tell(sessionId, change);
  }

  locate(sessionId: string, filePath: string): string | null {
    if (path.isAbsolute(filePath)) return path.normalize(filePath);
    const folder = this.folderOf(sessionId);
    return folder && filePath ? path.join(folder, filePath) : null;
  }
}

function renamed(change: Change, folder: string, location: string): Change {
  const { original, entry } = change;
  const held = original && "revision" in original ? original.revision : undefined;
  const revision = held && (readPlace(held).place ? held : placeIn(held, nameIn(folder, change)));
  return {
    ...change,
    location,
    entry: { ...entry, filePath: location, fileName: path.basename(location), ...(revision && { revision }) },
    original: original && revision ? { ...original, revision } : original,
  };
}

const isSameFile = (one: Change, other: Change): boolean =>
  one.location === other.location && one.entry.turnId === other.entry.turnId;
