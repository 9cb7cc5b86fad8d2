import { decodeText, wasOpenInEditor } from "../base/index.ts";
import { callAt, mayHaveMade, namesFile, namesFolderOf, usersPartIn } from "./changing-call.ts";
import {
  type Change,
  type ChangeFacts,
  type FileBefore,
  factsOf,
  nameIn,
  textLeft,
  withoutChange,
} from "./file-change.ts";
import { digestOf, type EarlierFile, readFileAsItIs } from "./file-content.ts";
import { contentIfReadable, type VersionFiles } from "./found-files.ts";
import { type CommandsTurn, isWorkOf, type Makers } from "./makers.ts";
import type { OwnFiles } from "./own-files.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import type { TypedLines } from "./typed-lines.ts";
import type {
  FileSinceTurn,
  FindAtWork,
  OthersFile,
  SavedBeside,
  SavedFile,
  TurnsWork,
  WhoseIs,
} from "./versions/index.ts";

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly versions: VersionFiles;
  readonly ownFiles: Pick<OwnFiles, "withoutJobs">;
  readonly typed: TypedLines;
  readonly findTask: FindTask;
}

/** The turn that runs in a conversation, with the title of that. Null between turns. */
export type FindTask = (sessionId: string) => { readonly turnId: string; readonly title: string } | null;

/** Tells what the user and other conversations write during a turn from the turn's own work. */
export class OthersWork {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** What a turn has just written is not the work of another one whose command still runs, and may write there next. */
  keepFor(folder: string, turnId: string | null): void {
    const running = this.#parts.makers.commandsAt(Date.now(), folder);
    const others = running.filter((one) => one.turnId !== turnId);
    for (const turn of new Map(others.map((one) => [one.turnId, one])).values())
      void this.#parts.versions.takeOthersWork(folder, turn, (files) => this.take(turn, files));
  }

  /** Puts what others have written to the turn's files into what these go back to. Answers their other files. */
  take(turn: CommandsTurn, files: readonly FileSinceTurn[]): OthersFile[] {
    const { sessionId, turnId, folder } = turn;
    const changes = new Map(
      this.#parts.records.ofTurn(sessionId, turnId).map((change) => [change.location, change]),
    );
    const saved = this.#othersOf(turn, files);
    for (const file of saved) {
      const change = changes.get(file.absolute);
      // Another conversation's lines go with its own changes.
      if (this.#mayBeOfTurn(turn, file)) this.#parts.typed.endSeen([file.absolute]);
      else if (!file.isGone)
        this.#parts.typed.noteSaved(file.absolute, change ? textLeft(change.entry) : null);
    }
    const others = saved.filter(({ absolute, changedAt, isGone }) => {
      const change = changes.get(absolute);
      const hasRun = this.#parts.makers
        .commandsAt(changedAt, folder, absolute)
        .some((one) => one.turnId === turnId && mayHaveMade(one, absolute));
      if (!change && hasRun) this.#parts.records.of(sessionId).mixed.set(absolute, turnId);
      if (isGone) return !change;
      const now = change && readFileAsItIs(absolute);
      if (now && digestOf(now.content) === change.entry.digest) return false;
      this.#parts.records.of(sessionId).saved.set(absolute, turnId);
      if (!now) return true;
      const facts = besideWork(change, now, change.isAccepted);
      const before = facts.accepted ?? facts.original;
      const shown = before && "content" in before ? before.content : undefined;
      if (facts.userWork === "between") change.rewritten = now;
      else this.#parts.records.record(sessionId, { ...facts, before: shown, after: now.content }, change);
      return false;
    });
    return others.map((file) => ({ ...file, mayBeOfTurn: this.#mayBeOfTurn(turn, file) }));
  }

  /** Whether another turn has written the file last, or its command ran then, of which the end may not have told yet. */
  #mayBeOfTurn({ sessionId, folder }: CommandsTurn, { absolute, changedAt }: FileSinceTurn): boolean {
    const { makers } = this.#parts;
    const maker = makers.of(absolute, []);
    if (maker !== undefined) return maker !== null;
    const ran = makers.commandsAt(changedAt, folder, absolute);
    return ran.some((one) => mayHaveMade(one, absolute)) || this.haveLeft(sessionId, absolute, {});
  }

  /** Whether somebody else is at work in a file, and so may have saved it again while a command of the turn ran. */
  areAtWorkIn(sessionId: string, turnId: string, location: string): boolean {
    return wasOpenInEditor(location) || this.#parts.records.of(sessionId).saved.get(location) === turnId;
  }

  /** Those that the turn has not written last, as far as anybody knows. */
  #othersOf(
    { sessionId, turnId, turnStartedAt, folder }: CommandsTurn,
    files: readonly FileSinceTurn[],
  ): FileSinceTurn[] {
    const { running } = this.#parts.records.of(sessionId);
    const ownCalls = this.#toolCallsOf(sessionId);
    // Of what a tool has just written, its end may not have told yet.
    const inWork = new Set([...running.values()].flat().map(({ location }) => location));
    const isOwn = ({ absolute, changedAt }: FileSinceTurn) =>
      isWorkOf(turnId, this.#parts.makers.commandsAt(changedAt, folder, absolute), absolute) ||
      inWork.has(absolute) ||
      this.#parts.makers.of(absolute, []) === turnId ||
      callAt(changedAt, { calls: ownCalls }) !== undefined;
    const isKnown = (file: FileSinceTurn) =>
      this.haveLeft(sessionId, file.absolute, { since: turnStartedAt });
    const unknown = files.filter((file) => !isKnown(file) && !isOwn(file));
    return [...files.filter(isKnown), ...this.#parts.ownFiles.withoutJobs(unknown)];
  }

  /** Without commands: when these ran is known more exactly. */
  #toolCallsOf(sessionId: string) {
    const { records, makers } = this.#parts;
    return records.of(sessionId).calls.filter(({ id, isCommand }) => !isCommand && !makers.isCommand(id));
  }

  /**
   * Those that others may have saved as they stand: no tool or job has left them so, and a command that ran then need not have.
   * It has made what is new and what it speaks of.
   */
  mayHaveSaved({ sessionId, turnId, folder }: CommandsTurn, files: readonly SavedFile[]): SavedFile[] {
    const { makers, records, ownFiles } = this.#parts;
    const { running } = records.of(sessionId);
    const ownCalls = this.#toolCallsOf(sessionId);
    const inWork = new Set([...running.values()].flat().map(({ location }) => location));
    const changes = new Map(records.ofTurn(sessionId, turnId).map((change) => [change.location, change]));
    const isOfTool = ({ absolute, changedAt, isNew }: SavedFile) => {
      if (inWork.has(absolute) || (isNew && callAt(changedAt, { calls: ownCalls }))) return true;
      const { toolId, digest } = changes.get(absolute)?.entry ?? {};
      return toolId && !makers.isCommand(toolId) && digest === digestOf(contentIfReadable(absolute));
    };
    const mayBeSaved = ({ absolute, changedAt, isNew }: SavedFile) =>
      makers.commandsAt(changedAt, folder, absolute).every((command) => {
        if (isNew) return !namesFile(command, absolute) && !namesFolderOf(command, absolute);
        return !namesFile(command, absolute) || usersPartIn(command, absolute) !== undefined;
      });
    return ownFiles.withoutJobs(files.filter((file) => !isOfTool(file) && mayBeSaved(file)));
  }

  /** What others have written to files that the turn has changed as well, before its work there or after it. */
  savedBeside({ sessionId, turnId, folder }: CommandsTurn): SavedBeside[] {
    const { records, makers } = this.#parts;
    return records.ofTurn(sessionId, turnId).flatMap((change) => {
      const { location, original, accepted, rewritten, entry } = change;
      const file = nameIn(folder, change);
      const unclear = entry.userWork === "unclear" && contentIfReadable(location);
      if (unclear) return { file, made: unclear, from: null };
      const left = rewritten && textLeft(entry);
      if (rewritten?.content && left) return { file, made: rewritten.content, from: left };
      // The turn has gone on with what they had made of its own lines.
      const mixed = rewritten ?? (entry.userWork === "between" ? accepted : undefined);
      if (mixed?.content) return { file, made: mixed.content, from: null };
      if (!original || !("content" in original) || !original.content) return [];
      const { writtenAt = 0, content } = original;
      // A command may have brought it from another commit.
      const ran = makers.commandsAt(writtenAt, folder, location);
      const isOwn = ran.some((one) => one.turnId === turnId && mayHaveMade(one, location));
      return isOwn ? [] : { file, made: content, from: undefined };
    });
  }

  /** What turns before this one have made of the folder's files, as far as that is known. */
  turnsWork({ sessionId, turnId, folder }: CommandsTurn): ReadonlyMap<string, readonly TurnsWork[]> {
    const all = this.#parts.records
      .conversationsWith(folder)
      .flatMap(([id, { changes }]) => changes.map((change) => ({ change, isOwn: id === sessionId })))
      .filter(({ change }) => change.entry.turnId !== turnId)
      .toSorted((one, other) => one.change.changedAt - other.change.changedAt);
    const works = new Map<string, TurnsWork[]>();
    for (const { change, isOwn } of all) {
      const { entry, original, accepted } = change;
      const { userWork, status, digest } = entry;
      const between = userWork === "between" ? (accepted?.content ?? undefined) : undefined;
      const file = nameIn(folder, change);
      const known = works.get(file) ?? [];
      works.set(file, known);
      // Where it has settled a conflict nobody knows whose each line is, but what stood there before was no work of the turn's.
      const { revisionId } =
        (original === null && this.#parts.versions.baselineOf(folder, entry.turnId)) || {};
      known.push({
        ...{ isOwn, found: revisionId ? { revision: revisionId } : findOf(original), between },
        readLeft: () => (status === "deleted" ? Buffer.alloc(0) : (textLeft(entry) ?? undefined)),
        isLeft: (content) => digestOf(content) === digest,
        isUnclear: original === null || userWork === "unclear" || (userWork === "between" && !between),
      });
    }
    return works;
  }

  /** What the running turns of other conversations have made there so far. */
  atWork({ sessionId, folder }: Pick<CommandsTurn, "sessionId" | "folder">): ReturnType<FindAtWork> {
    const { records, findTask } = this.#parts;
    const works = records.conversations().flatMap(([id]) => {
      const task = id !== sessionId && records.folderOf(id) === folder ? findTask(id) : null;
      const changes = task ? records.ofTurn(id, task.turnId) : [];
      return changes.map(
        (change) => [nameIn(folder, change), { title: task?.title ?? "", ...workOf(change) }] as const,
      );
    });
    return new Map(works);
  }

  /** Another conversation works in the same folder, its own calls have told of the file, and it is as they have left it. */
  haveLeft(
    sessionId: string,
    location: string,
    { since = 0, digest }: { readonly since?: number; readonly digest?: string | null },
  ): boolean {
    const left = this.changesAt(sessionId, location, since);
    const present = left.length > 0 && digest === undefined ? digestOf(contentIfReadable(location)) : digest;
    return left.some(({ entry }) => entry.digest === present);
  }

  /** For one that was made of another, by their digests. Own is only what has no part of the user's. */
  whoseIs(
    sessionId: string,
    location: string,
    [from, made]: readonly [from: string | null | undefined, made: string | null],
  ): ReturnType<WhoseIs> {
    const isOwn = this.#parts.records
      .of(sessionId)
      .changes.some(
        (change) =>
          change.location === location &&
          change.entry.digest === made &&
          from !== undefined &&
          change.originalDigest === from &&
          !change.entry.userWork,
      );
    if (isOwn) return "own";
    return this.haveLeft(sessionId, location, { digest: made }) ? "another conversation's" : undefined;
  }

  changesAt(sessionId: string, location: string, since = 0): Change[] {
    return this.#parts.records
      .conversations()
      .flatMap(([id, { changes }]) =>
        id === sessionId
          ? []
          : changes.filter((change) => change.location === location && change.changedAt >= since),
      );
  }
}

/** Any of its lines counts: the turn may have gone on with them since. */
function workOf({ entry }: Change) {
  const linesOf = (isAdded: boolean) =>
    entry.diff.flatMap(({ type, content }) => ((type === "add") === isAdded ? content.trim() : []));
  const isIn = (content: Buffer) => {
    if (digestOf(content) === entry.digest) return true;
    const there = new Set(
      decodeText(content)
        .split("\n")
        .map((line) => line.trim()),
    );
    const before = new Set(["", ...linesOf(false)]);
    return linesOf(true).some((line) => !before.has(line) && there.has(line));
  };
  return { isIn };
}

/** Only a running turn has the content itself beside the version. */
const findOf = (original: FileBefore): TurnsWork["found"] =>
  original && "revision" in original && original.content === undefined ? original : original?.content;

/** A change to whose file the user has written since: what it goes back to has that work too, or is that work. */
export function besideWork(
  change: Change,
  now: EarlierFile,
  isJudged: boolean,
): Omit<ChangeFacts, "before" | "after"> {
  const { entry, original, accepted } = change;
  const facts = factsOf(change);
  if (facts.userWork !== "between" && original && "content" in original) {
    const content = withoutChange(entry, now.content, original.content);
    const judged = isJudged ? now.content : accepted && withoutChange(entry, now.content, accepted.content);
    const goesBackTo = judged ? { ...now, content: judged } : undefined;
    if (content && judged !== null)
      return {
        ...facts,
        original: { content, mode: original.mode },
        originalDigest: digestOf(content),
        accepted: goesBackTo,
      };
  }
  return { ...facts, accepted: now, userWork: "between" };
}
