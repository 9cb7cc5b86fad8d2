import type { FileDiff } from "../../../shared/channels/index.ts";

export const INLINE_DIFF_LINES = 40;

/** What one tool call did to a file, as far as its row shows it. */
export interface InlineDiff {
  turnId: string;
  toolId: string;
  filePath: string;
  fileName: string;
  lines: FileDiff["diff"];
  /** Lines that were left out. */
  moreLines: number;
}

export type ShownDiff = Pick<FileDiff, "turnId" | "toolId" | "filePath" | "fileName" | "diff">;

/** What one turn did to one file. */
interface Change {
  entry: FileDiff;
  /** The person has not said yet whether the change stays. */
  isOpen: boolean;
  calls: Map<string, InlineDiff>;
}

/**
 * The files that the turns of this page's life have changed, by conversation. A change that was accepted is no
 * longer up for review, yet it still belongs to its turn.
 */
export interface ChangeList {
  /** A later change of the same file in the same turn takes the earlier one's place. */
  add(diff: FileDiff): void;
  ofTurn(sessionId: string, turnId?: string | null): FileDiff[];
  /**
   * What waits for the person, with a turn all that was done for its request. A file that several turns have changed is there
   * several times, the latest change last.
   */
  open(sessionId: string, turnId?: string | null): FileDiff[];
  /** As `requestOf` names it. */
  requestOfTurn(sessionId: string, turnId: string): string;
  inlineDiffs(sessionId: string, turnId?: string | null): InlineDiff[];
  /** The file stays as it is now, whichever turns have written it. False when nothing waited. */
  accept(sessionId: string, filePath: string): boolean;
  /** The change was taken back. */
  remove(entry: FileDiff): void;
  endReview(sessionId: string, turnId: string, filePaths: readonly string[]): void;
  clear(sessionId: string): void;
}

/** The turn in which a change was first asked for. To the person, all attempts at one request are one task. */
export const requestOf = ({ turnId, firstTurnId }: Pick<FileDiff, "turnId" | "firstTurnId">): string =>
  firstTurnId ?? turnId;

export function createChangeList(): ChangeList {
  const sessions = new Map<string, Change[]>();
  const changesOf = (sessionId: string, turnId?: string | null): Change[] => {
    const changes = sessions.get(sessionId) ?? [];
    return turnId ? changes.filter(({ entry }) => entry.turnId === turnId) : changes;
  };

  const requestOfTurn = (sessionId: string, turnId: string) => {
    const [change] = changesOf(sessionId, turnId);
    return change ? requestOf(change.entry) : turnId;
  };

  const openIn = (sessionId: string): FileDiff[] =>
    changesOf(sessionId).flatMap(({ entry, isOpen }) => (isOpen ? entry : []));

  return {
    requestOfTurn,
    add(entry) {
      const { sessionId, turnId, toolId, filePath } = entry;
      const changes = changesOf(sessionId);
      const earlier = changes.find(
        (change) => change.entry.turnId === turnId && change.entry.filePath === filePath,
      );
      const calls = (earlier?.calls ?? new Map<string, InlineDiff>()).set(toolId, inlineDiffOf(entry));
      if (earlier) Object.assign(earlier, { entry, isOpen: true });
      else sessions.set(sessionId, [...changes, { entry, isOpen: true, calls }]);
    },
    ofTurn: (sessionId, turnId) => changesOf(sessionId, turnId).map(({ entry }) => entry),
    open(sessionId, turnId) {
      const open = openIn(sessionId);
      const request = turnId && requestOfTurn(sessionId, turnId);
      return request ? open.filter((entry) => requestOf(entry) === request) : open;
    },
    inlineDiffs: (sessionId, turnId) =>
      changesOf(sessionId, turnId).flatMap(({ calls }) => [...calls.values()]),
    accept(sessionId, filePath) {
      const open = changesOf(sessionId).filter(({ entry, isOpen }) => isOpen && entry.filePath === filePath);
      for (const change of open) change.isOpen = false;
      return open.length > 0;
    },
    remove({ sessionId, turnId, filePath }) {
      const left = changesOf(sessionId).filter(
        ({ entry }) => entry.turnId !== turnId || entry.filePath !== filePath,
      );
      sessions.set(sessionId, left);
    },
    endReview(sessionId, turnId, filePaths) {
      for (const change of changesOf(sessionId, turnId))
        if (filePaths.includes(change.entry.filePath)) change.isOpen = false;
    },
    clear: (sessionId) => void sessions.delete(sessionId),
  };
}

export function inlineDiffOf({ turnId, toolId, filePath, fileName, diff }: ShownDiff): InlineDiff {
  const lines = diff.slice(0, INLINE_DIFF_LINES);
  return { turnId, toolId, filePath, fileName, lines, moreLines: diff.length - lines.length };
}
