import type { FileDiff } from "../../../shared/channels/index.ts";
import type { FileChange } from "../../../shared/records/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { runtimeStore } from "../runtime.ts";
import { createChangeList, type ShownDiff } from "./change-list.ts";

export const changeList = createChangeList();

/** A file that a turn has changed. */
export interface ChangedFile
  extends Pick<FileChange, "filePath" | "fileName" | "userWork" | "movedFrom" | "outside" | "firstTurnId">,
    Partial<Pick<FileChange, "status">> {
  isDeleted: boolean;
}

/** The changes of one turn, or of the whole conversation, with those that were accepted. */
export const getSessionDiffEntries = (sessionId: string, turnId?: string): FileDiff[] =>
  changeList.ofTurn(sessionId, turnId);

/** What is up for review, each file once: of the running turn's request while one runs, else all that is left. */
export function getActiveTurnDiffEntries(sessionId: string): FileDiff[] {
  const open = changeList.open(sessionId, runtimeStore.peekRuntimeSession(sessionId)?.turnId);
  const latest = new Map(open.map((file) => [file.filePath, file]));
  return oncePerMove(followMoves(latest), getSessionDiffEntries(sessionId));
}

/** Whether all that is new in the file may be the user's own. Whoever rejects "all" does not mean that. */
export const mayBeYours = ({ sessionId, filePath }: Pick<FileDiff, "sessionId" | "filePath">): boolean =>
  changeList.open(sessionId).some((change) => change.filePath === filePath && change.userWork === "unclear");

/** Whether no "Reject" can bring it back. */
export const staysOutside = ({ outside }: Pick<FileChange, "outside">): boolean => outside === "changed";

/** Whether something that these turns have changed waits for the user's word. */
export const isUpForReview = (sessionId: string, turnIds: readonly string[]): boolean =>
  turnIds.some((turnId) => changeList.open(sessionId, turnId).length > 0);

/** What waits for the user's word of other attempts at the request that a turn answers. */
export const leftByOtherAttempts = (sessionId: string, turnId: string): FileDiff[] =>
  changeList.open(sessionId, turnId).filter((change) => change.turnId !== turnId);

/** Says of each moved file where it stands now: a later turn may have moved it on, or deleted it. */
function followMoves(latest: ReadonlyMap<string, FileDiff>): FileDiff[] {
  return [...latest.values()].map((file) => {
    const { movedTo: first, ...rest } = file;
    let movedTo = first;
    for (let steps = 0; movedTo && steps < latest.size; steps += 1) {
      const there = latest.get(movedTo);
      if (there?.status !== "deleted") break;
      movedTo = there.movedTo;
    }
    return movedTo === first ? file : { ...rest, ...(movedTo && { movedTo }) };
  });
}

/** To the person a moved file is one file, at the place where it stands now. A double that is gone was deleted. */
function oncePerMove<File extends FileChange>(files: readonly File[], moves: readonly FileChange[]): File[] {
  const origins = new Map(moves.map(({ filePath, movedFrom }) => [filePath, movedFrom]));
  const moved = new Set(moves.map(({ movedFrom }) => movedFrom));
  return files.flatMap((file) => {
    if (!file.movedTo) return file;
    if (moved.has(file.filePath)) return [];
    return origins.get(file.movedTo) ? { ...file, movedTo: undefined } : file;
  });
}

/** The files that a turn has changed. A turn that is over carries them itself, but for what was found after its end. */
export function resolveTurnDiffEntries(
  { turnId, fileChanges }: Pick<LiveTurn, "turnId" | "fileChanges">,
  sessionId: string,
): ChangedFile[] {
  const seen = sessionId && turnId ? changeList.ofTurn(sessionId, turnId) : [];
  const all = [...fileChanges, ...seen];
  const files = new Map(oncePerMove(all, all).map((file) => [file.filePath, file]));
  return [...files.values()].map(
    ({ filePath, fileName, status, movedTo, movedFrom, outside, userWork, firstTurnId }) => ({
      // One that has left the workspace has no entry of its own there.
      filePath: movedTo ?? filePath,
      fileName: movedTo?.split(/[\\/]/).at(-1) ?? fileName,
      isDeleted: status === "deleted" && !movedTo,
      ...(userWork && { userWork }),
      ...(movedFrom && { movedFrom, status }),
      ...(outside && { outside }),
      ...(firstTurnId && { firstTurnId }),
    }),
  );
}

/** What a turn of an earlier start did to each file last, as its record tells it. */
export function storedDiffs(sessionId: string, turnId: string): ShownDiff[] {
  const messages = runtimeStore.peekRuntimeSession(sessionId)?.committedMessages ?? [];
  const record = messages.findLast((message) => message.turnId === turnId && message.record)?.record;
  return (record?.fileChanges ?? []).map(({ toolId, filePath, fileName, diff }) => ({
    turnId,
    toolId,
    filePath,
    fileName,
    diff,
  }));
}

const listeners = new Set<(sessionId: string) => void>();

/** Called whenever changes of a conversation came, were judged or were taken back. Answers how to end it. */
export function onDiffEntriesChange(listener: (sessionId: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function announceDiffEntries(sessionId: string): void {
  for (const listener of [...listeners]) listener(sessionId);
}
