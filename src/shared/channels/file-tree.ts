import type { FileChange, FileComparison } from "../records/index.ts";
import { callPacked } from "./member.ts";
import type { IpcResult, Refusal } from "./result.ts";

export interface DirectoryEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  size: number;
  /** In lower case, with its dot; empty for folders. */
  ext: string;
  iconType: string;
}

export interface FoundFile {
  /** Relative to the folder that was searched. */
  relPath: string;
  absPath: string;
  name: string;
}

/** What became of one file when a turn's changes were taken back or brought again. */
export interface RevertedFile {
  filePath: string;
  ok: boolean;
  error?: string;
  /**
   * A new file goes. Of one to which somebody has written since, that stays. Where somebody has written between the
   * changes, only the latest go: "partly" those of whole turns, "half" a part of what one turn has done. Any other file is as
   * it was.
   */
  became?: "removed" | "merged" | "partly" | "half";
  /** The turns whose changes go where earlier ones stay. */
  turns?: readonly string[];
  /** Why those earlier ones can't go next either. */
  restError?: string;
  /** The last commit has what was taken back, and keeps it. */
  isCommitted?: boolean;
  /** No version has what was taken back. */
  isUnkept?: boolean;
  /** Git may still have it staged, for the next commit. */
  isStaged?: boolean;
  /** Lines go that somebody may have typed while a command ran: only the model says that a program has written them. */
  mayHoldTyped?: boolean;
  /** What git has begun where the file lies and not finished, as in `git merge`. It stays open. */
  unfinished?: string;
  /** What stays under the new name of a folder of which only single files go back. */
  leftBehind?: readonly string[];
  /** What else the same command has staged, and stays so since git was at work there. */
  stagedBeside?: readonly string[];
}

type ShownPath = IpcResult<{ path: string }>;

const packTurn = (sessionId: string, turnId: string) => [{ sessionId, turnId }] as const;
const packPath = (filePath: string, sessionId = "") => [{ filePath, sessionId }] as const;

export const fileTreeMembers = {
  listDirectory: callPacked<[dirPath: string], IpcResult<{ entries: DirectoryEntry[] }>>(
    "filetree:list-dir",
  ).as((dirPath) => [{ dirPath }]),
  searchFiles: callPacked<
    [rootPath: string, query: string, limit?: number],
    IpcResult<{ files: FoundFile[] }>
  >("filetree:search-files").as((rootPath, query, limit) => [{ rootPath, query, limit }]),
  /** What is up for review in a conversation, also from before the last start. */
  openChanges: callPacked<[sessionId: string], { ok: true; changes: FileChange[] }>(
    "filetree:open-changes",
  ).as((sessionId) => [{ sessionId }]),
  /** What a turn has changed in a workbook or a letter, for a change that comes without lines. */
  compareDocument: callPacked<
    [sessionId: string, filePath: string, turnId: string],
    { ok: true } & FileComparison
  >("filetree:compare-document").as((sessionId, filePath, turnId) => [{ sessionId, filePath, turnId }]),
  acceptChange: callPacked<[sessionId: string, filePath: string], { ok: true }>("filetree:accept-change").as(
    (sessionId, filePath) => [{ sessionId, filePath }],
  ),
  /** The main process writes back what it recorded, never the content that it is given here. */
  rejectChange: callPacked<
    [sessionId: string, filePath: string, content?: string | null, status?: string],
    IpcResult
  >("filetree:reject-change").as((sessionId, filePath, content, status) => [
    { sessionId, filePath, content, status },
  ]),
  /**
   * Brings files back to before the turn's request, without one to before all that waits for the user.
   * `revision` is the version that has them as they were.
   */
  rejectChanges: callPacked<
    [sessionId: string, filePaths: readonly string[], turnId: string | null],
    { ok: boolean; results: RevertedFile[]; revision?: string }
  >("filetree:reject-changes").as((sessionId, filePaths, turnId) => [{ sessionId, filePaths, turnId }]),
  /** What `rejectChanges` would do, and how many new files would stay of which nobody knows who made them. Changes nothing. */
  foreseeReject: callPacked<
    [sessionId: string, filePaths: readonly string[], turnId: string | null],
    { ok: boolean; results: RevertedFile[]; unclear?: number }
  >("filetree:foresee-reject").as((sessionId, filePaths, turnId) => [{ sessionId, filePaths, turnId }]),
  /** `ok` is true when no file failed. */
  revertTurn: callPacked<
    [sessionId: string, turnId: string],
    { ok: boolean; error?: "NOTHING_TO_REVERT"; results: RevertedFile[]; failed: RevertedFile[] }
  >("filetree:revert-turn").as(packTurn),
  /** What `revertTurn` would do. Changes nothing. */
  foreseeRevert: callPacked<[sessionId: string, turnId: string], { ok: boolean; results: RevertedFile[] }>(
    "filetree:foresee-revert",
  ).as(packTurn),
  /** Works once after each revert. */
  unrevertTurn: callPacked<
    [sessionId: string, turnId: string],
    | { ok: boolean; error?: undefined; results: RevertedFile[] }
    | (Refusal<"NOTHING_TO_UNDO"> & { results: [] })
  >("filetree:unrevert-turn").as(packTurn),
  revealInFolder: callPacked<[filePath: string, sessionId?: string], ShownPath>("filetree:reveal").as(
    packPath,
  ),
  openLocalFile: callPacked<[filePath: string, sessionId?: string], ShownPath>("filetree:open").as(packPath),
};
