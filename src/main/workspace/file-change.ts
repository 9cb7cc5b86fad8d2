import { isUtf8 } from "node:buffer";
import path from "node:path";
import type { FileDiff } from "../../shared/channels/index.ts";
import { digestOf, type EarlierFile, type FileContent, writtenAt } from "./file-content.ts";
import { compareContents, countChangedLines, textAfter } from "./line-diff.ts";
import { mergeTexts } from "./merge.ts";
import type { LastLook } from "./versions/index.ts";

/** What a turn did to one file. */
export type FileDiffEntry = Omit<FileDiff, "sessionId" | "isUndone" | "isBack">;

/** A file before a turn: itself, or the version that holds it. Null when nobody does any more. */
export type FileBefore = EarlierFile | KeptBefore | null;

/** Of a new file. */
export const NO_FILE: EarlierFile = { content: null };

/** Its text too, as long as the turn runs: what the user writes meanwhile is told apart by it. */
interface KeptBefore extends Partial<EarlierFile> {
  readonly revision: string;
}

export interface Change {
  /** One file has one place, however tools name it. */
  readonly location: string;
  /** Its `digest` tells whether somebody has written to the file since. */
  readonly entry: FileDiffEntry;
  original: FileBefore;
  /** Null where there was no file, undefined for one whose earlier content is not known or was not read yet. */
  originalDigest: string | null | undefined;
  readonly changedAt: number;
  /** An accepted change is no longer up for review, but still belongs to its turn. */
  isAccepted: boolean;
  /** Nothing of it is open in git: the last commit has it, or the file lacks it for now. Either may end. */
  isSettled?: boolean;
  lastLook?: LastLook;
  /** While a later turn was at work, what it had taken away stood there again. */
  wasBack?: boolean;
  /** The file as the user has accepted it, to which a reject of the next change goes back. */
  accepted?: EarlierFile | undefined;
  /** It has deleted what earlier turns of the conversation had made. */
  isOwnGone?: boolean;
  /** What the user has made of the change itself. A later call may have written over that. */
  rewritten?: EarlierFile;
}

/** The turn has given the file another name and written to it. What it only moved has no earlier content in its new place. */
export const isEditedMove = ({ entry, originalDigest }: Change): boolean =>
  entry.movedFrom !== undefined && originalDigest !== null;

/** The turn in which was first asked for what it has done. */
export const requestOf = ({ entry }: Change): string => entry.firstTurnId ?? entry.turnId;

/** Up for review. */
export const isOpen = ({ isAccepted, isSettled }: Change): boolean => !isAccepted && !isSettled;

export type ChangeFacts = Pick<Change, "location" | "original" | "originalDigest" | "accepted"> &
  Pick<
    FileDiffEntry,
    | "turnId"
    | "firstTurnId"
    | "toolId"
    | "movedTo"
    | "movedFrom"
    | "movedFolders"
    | "outside"
    | "userWork"
    | "hasOthersLines"
  > & {
    /** What the shown lines are compared with; without it there are none. */
    readonly before: FileContent | undefined;
    /** Undefined for a file that is too large to be read. */
    readonly after: FileContent | undefined;
  };

/** Of a file that a turn has renamed, and in which nothing is the turn's own: it goes back with all that it holds by then. */
export function asOnlyMoved({ userWork: _, ...facts }: ChangeFacts): ChangeFacts {
  return { ...facts, original: NO_FILE, originalDigest: null, accepted: undefined, before: undefined };
}

export function createChange(facts: ChangeFacts): Change {
  const isOnlyMoved =
    facts.movedFrom !== undefined && facts.after && digestOf(facts.after) === facts.originalDigest;
  const { location, original, originalDigest, accepted, before, after, ...named } = isOnlyMoved
    ? asOnlyMoved(facts)
    : facts;
  const revision = original && "revision" in original ? original.revision : undefined;
  const diff = before === undefined || after === undefined ? [] : compareContents(before, after);
  return {
    location,
    entry: {
      ...named,
      filePath: location,
      fileName: path.basename(location),
      status: after === null ? "deleted" : originalDigest === null && original ? "added" : "modified",
      diff,
      stats: countChangedLines(diff),
      ...(revision ? { originalContent: null } : recordOf(original?.content)),
      ...(revision ? { revision } : original?.writtenAt && { originalWrittenAt: original.writtenAt }),
      ...(after === undefined ? { leftAt: writtenAt(location) ?? 0 } : { digest: digestOf(after) }),
    },
    original,
    originalDigest,
    accepted,
    changedAt: Date.now(),
    isAccepted: false,
  };
}

/** Not decoded for reading, as the diff is: its bytes may be written back. */
function recordOf(
  content: FileContent | undefined,
): Pick<FileDiffEntry, "originalContent" | "originalBytes"> {
  if (!content) return { originalContent: null };
  if (isUtf8(content)) return { originalContent: content.toString("utf8") };
  return { originalContent: null, originalBytes: content.toString("base64") };
}

type Left = Pick<FileDiffEntry, "diff" | "digest">;

/** Whether a file may only have been moved from one place to the other: its folder has another name, or it has. */
export const isNamedAlike = (one: string, other: string): boolean =>
  path.basename(one) === path.basename(other) || path.dirname(one) === path.dirname(other);

/** As versions and git name its file. */
export const nameIn = (folder: string, { location }: Pick<Change, "location">): string =>
  path.relative(folder, location).split(path.sep).join("/");

/** The text as a change has left it; null where its lines do not tell. */
export function textLeft({ diff, digest }: Left): FileContent {
  const text = textAfter(diff);
  if (text === null || !digest) return null;
  // The shown lines lack the mark at a file's beginning, and are not what was there in other encodings.
  return (
    ["", "\uFEFF"].map((mark) => Buffer.from(mark + text)).find((one) => digestOf(one) === digest) ?? null
  );
}

/**
 * What a file holds now, without what a change did to it: whatever somebody else has written there since stays. Null where
 * the two cannot be told apart.
 */
export function withoutChange(
  entry: Left,
  now: FileContent | undefined,
  before: FileContent | undefined,
): FileContent {
  const left = now && before ? textLeft(entry) : null;
  return left && now && before ? mergeTexts(left, now, before) : null;
}

/** Whether it has resolved a conflict of git's: nothing goes back to a text with the marks of one. */
export const endsConflict = ({ diff }: Pick<Left, "diff">): boolean =>
  [/^<{7} /, /^={7}\r?$/, /^>{7} /].every((mark) =>
    diff.some(({ type, content = "" }) => type === "del" && mark.test(content)),
  );

/** What stays the same when more is known of a change. */
export function factsOf(change: Change): Omit<ChangeFacts, "before" | "after"> {
  const { entry, location, original, originalDigest, rewritten } = change;
  const { turnId, firstTurnId, toolId, hasOthersLines, movedFrom } = entry;
  const accepted = rewritten ?? change.accepted;
  const userWork = rewritten ? "between" : entry.userWork;
  const named = { turnId, ...(firstTurnId && { firstTurnId }), toolId, ...(userWork && { userWork }) };
  return {
    ...named,
    ...(hasOthersLines && { hasOthersLines }),
    ...(isEditedMove(change) && { movedFrom }),
    location,
    original,
    originalDigest,
    accepted,
  };
}

/** A change as the turn's stored record tells it, for a turn from before the last restart. */
export function recordedChange(entry: FileDiffEntry, location: string): Change {
  const { status, digest, leftAt } = entry;
  // Earlier records have no digest, but mostly the whole text.
  const text = digest === undefined ? textAfter(entry.diff) : null;
  const left = digest ?? digestOf(text === null ? null : Buffer.from(text));
  return {
    location,
    entry: leftAt === undefined ? { ...entry, digest: left } : entry,
    original: recordedOriginal(entry),
    originalDigest: status === "added" ? null : undefined,
    changedAt: 0,
    isAccepted: true,
  };
}

function recordedOriginal({ status, revision, digest, ...entry }: FileDiffEntry): FileBefore {
  const { originalContent, originalBytes, originalWrittenAt: writtenAt } = entry;
  if (status === "added") return { content: null };
  if (revision) return { revision };
  if (originalBytes !== undefined) return { content: Buffer.from(originalBytes, "base64"), writtenAt };
  // Earlier records hold texts only: one that was read from other bytes than UTF-8 must not be written back. Those that have
  // no digest held them as they were shown.
  const isOther = digest === undefined ? /^\uFEFF|\uFFFD/ : /\uFFFD/;
  const isWhole = originalContent !== null && !isOther.test(originalContent);
  return isWhole ? { content: Buffer.from(originalContent), writtenAt } : null;
}
