import path from "node:path";
import type { FileDiff } from "../../shared/channels/index.ts";
import { digestOf, type EarlierFile, type FileContent } from "./file-content.ts";
import { compareContents, countChangedLines, textAfter } from "./line-diff.ts";

/** What a turn did to one file. */
export type FileDiffEntry = Omit<FileDiff, "sessionId" | "isUndone" | "isBack">;

export interface Change {
  /** One file has one place, however tools name it. */
  readonly location: string;
  /** Its `digest` tells whether somebody has written to the file since. */
  readonly entry: FileDiffEntry;
  /** The file before the turn's first change to it. Throws when nobody holds that any more. */
  readonly original: () => Promise<EarlierFile>;
  /** Null for a file that the turn has made, undefined for one whose earlier content is not known. */
  readonly originalDigest: string | null | undefined;
  /** That content is from within the turn: a command of it had changed the file before. */
  readonly isFromWithin?: boolean | undefined;
  readonly changedAt: number;
  /** An accepted change is no longer up for review, but still belongs to its turn. */
  isAccepted: boolean;
  /** The file as the user has accepted it, to which a reject of the next change goes back. */
  accepted?: EarlierFile | undefined;
}

export type ChangeFacts = Pick<
  Change,
  "location" | "original" | "originalDigest" | "isFromWithin" | "accepted"
> &
  Pick<
    FileDiffEntry,
    "turnId" | "toolId" | "filePath" | "originalContent" | "revision" | "movedTo" | "movedFrom" | "userWork"
  > & {
    /** What the shown lines are compared with; without it there are none. */
    readonly before: FileContent | undefined;
    /** Undefined for a file that is too large to be read. */
    readonly after: FileContent | undefined;
  };

export function createChange(facts: ChangeFacts): Change {
  const { location, original, originalDigest, isFromWithin, accepted, before, after, ...rest } = facts;
  const { revision, userWork, ...named } = rest;
  const diff = before === undefined || after === undefined ? [] : compareContents(before, after);
  return {
    location,
    entry: {
      ...named,
      fileName: path.basename(named.filePath),
      status: after === null ? "deleted" : originalDigest === null ? "added" : "modified",
      diff,
      stats: countChangedLines(diff),
      ...(revision && { revision }),
      ...(userWork && { userWork }),
      ...(after !== undefined && { digest: digestOf(after) }),
    },
    original,
    originalDigest,
    isFromWithin,
    accepted,
    changedAt: Date.now(),
    isAccepted: false,
  };
}

/** A change as the turn's stored record tells it, for a turn from before the last restart. */
export function recordedChange(
  entry: FileDiffEntry,
  location: string,
  readVersion: (revision: string) => Promise<EarlierFile>,
): Change {
  const { revision, originalContent, status } = entry;
  // Earlier records have no digest, but mostly the whole text.
  const text = entry.digest === undefined ? textAfter(entry.diff) : null;
  return {
    location,
    entry: { ...entry, digest: entry.digest ?? digestOf(text === null ? null : Buffer.from(text)) },
    async original() {
      if (status === "added") return { content: null };
      if (revision) return readVersion(revision);
      // A record holds texts: one that was read from other bytes than plain UTF-8 must not be written back.
      const isWhole = originalContent !== null && !/^\uFEFF|\uFFFD/.test(originalContent);
      if (!isWhole) throw new Error("EARLIER_CONTENT_UNKNOWN");
      return { content: Buffer.from(originalContent) };
    },
    originalDigest: status === "added" ? null : undefined,
    changedAt: 0,
    isAccepted: true,
  };
}
