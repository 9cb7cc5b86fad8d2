import { closeSync, openSync, readSync, realpathSync, statSync } from "node:fs";
import path from "node:path";
import { cutWithMark } from "../../shared/values/index.ts";
import { isInsideFolder } from "../base/index.ts";

export type ProjectMemoryIndex = {
  readonly filePath: string;
  readonly bytes: number;
  readonly mtimeMs: number;
  readonly text: string;
  readonly truncated: boolean;
};

const MAX_BYTES_OF_A_CHARACTER = 4;
/** Characters read beyond the bound, so that the one which the window splits is among those cut away. */
const MARGIN_CHARS = 16;

/**
 * The trimmed start of a text file of the workspace: more than `maxChars` characters, if it has them. Null for
 * anything but a readable file inside the workspace, since a stranger's link could send any file to the model.
 */
export function readWorkspaceText(
  workspacePath: string,
  name: string,
  maxChars: number,
): ProjectMemoryIndex | null {
  if (!workspacePath) return null;
  const filePath = path.join(workspacePath, name);
  try {
    const stats = statSync(filePath, { throwIfNoEntry: false });
    if (!stats?.isFile()) return null;
    if (!isInsideFolder(realpathSync.native(workspacePath), realpathSync.native(filePath))) return null;
    const { size: bytes, mtimeMs } = stats;
    const start = readStart(filePath, Math.min(bytes, (maxChars + MARGIN_CHARS) * MAX_BYTES_OF_A_CHARACTER));
    return { filePath, bytes, mtimeMs, text: start.toString("utf8").trim(), truncated: start.length < bytes };
  } catch {
    // The file is the user's and only read here: the turn goes on without it.
    return null;
  }
}

function readStart(file: string, length: number): Buffer {
  const descriptor = openSync(file, "r");
  try {
    const buffer = Buffer.alloc(length);
    return buffer.subarray(0, readSync(descriptor, buffer, 0, length, 0));
  } finally {
    closeSync(descriptor);
  }
}

/** The memory index that the user keeps in the workspace. */
export function readProjectMemoryIndex(
  workspacePath: string,
  { maxChars }: { readonly maxChars: number },
): ProjectMemoryIndex | null {
  const read = readWorkspaceText(workspacePath, path.join("memory", "MEMORY.md"), maxChars);
  if (!read) return null;
  const text = cutWithMark(read.text, maxChars);
  return { ...read, text, truncated: read.truncated || text !== read.text };
}
