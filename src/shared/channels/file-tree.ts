import { call } from "./member.ts";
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
}

type ShownPath = IpcResult<{ path: string }>;

const packTurn = (sessionId: string, turnId: string) => [{ sessionId, turnId }];
const packPath = (filePath: string, sessionId = "") => [{ filePath, sessionId }];

export const fileTreeMembers = {
  listDirectory: call<[dirPath: string], IpcResult<{ entries: DirectoryEntry[] }>>(
    "filetree:list-dir",
    (dirPath) => [{ dirPath }],
  ),
  searchFiles: call<[rootPath: string, query: string, limit?: number], IpcResult<{ files: FoundFile[] }>>(
    "filetree:search-files",
    (rootPath, query, limit) => [{ rootPath, query, limit }],
  ),
  acceptChange: call<[sessionId: string, filePath: string], { ok: true }>(
    "filetree:accept-change",
    (sessionId, filePath) => [{ sessionId, filePath }],
  ),
  /** The main process writes back what it recorded, never the content that it is given here. */
  rejectChange: call<
    [sessionId: string, filePath: string, content?: string | null, status?: string],
    IpcResult
  >("filetree:reject-change", (sessionId, filePath, content, status) => [
    { sessionId, filePath, content, status },
  ]),
  /** `ok` is true when no file failed. */
  revertTurn: call<
    [sessionId: string, turnId: string],
    { ok: boolean; results: RevertedFile[]; failed: RevertedFile[] }
  >("filetree:revert-turn", packTurn),
  /** Works once after each revert. */
  unrevertTurn: call<
    [sessionId: string, turnId: string],
    | { ok: boolean; error?: undefined; results: RevertedFile[] }
    | (Refusal<"NOTHING_TO_UNDO"> & { results: [] })
  >("filetree:unrevert-turn", packTurn),
  revealInFolder: call<[filePath: string, sessionId?: string], ShownPath>("filetree:reveal", packPath),
  openLocalFile: call<[filePath: string, sessionId?: string], ShownPath>("filetree:open", packPath),
};
