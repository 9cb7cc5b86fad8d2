import { statSync } from "node:fs";

/** What an attachment may say about where it lies. Its other fields are nobody's business here. */
export interface FileLocation {
  readonly path?: string | null;
  readonly filePath?: string | null;
  /** The user's own file when `path` is a copy of it. */
  readonly sourcePath?: string | null;
}

/** The path itself when a file is there, else the empty text. */
export function readableFilePath(filePath: string | null | undefined): string {
  if (!filePath) return "";
  try {
    return statSync(filePath).isFile() ? filePath : "";
  } catch {
    return "";
  }
}

/**
 * Where to read an attachment: the user's own file as long as it is there, so that edits made since are seen,
 * else the copy that was made when it was attached.
 */
export function resolveLiveFilePath({ sourcePath, path, filePath }: FileLocation): string {
  const copy = path || filePath;
  return readableFilePath(sourcePath) || readableFilePath(copy) || sourcePath || copy || "";
}

/** The attachment with its live path in place of the copy's. */
export function withLiveFilePath<File extends FileLocation>(
  file: File,
): File | (File & { path: string; stagedFallbackPath: string }) {
  const livePath = resolveLiveFilePath(file);
  if (!livePath || livePath === file.path) return file;
  return { ...file, path: livePath, stagedFallbackPath: file.path || file.filePath || "" };
}
