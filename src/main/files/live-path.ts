import { statSync } from "node:fs";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { realPathOf } from "../base/index.ts";
import { findPrivatePlaces } from "./private-places.ts";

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

/** Tells of a file that a message names whether the agent's tools open it in that workspace and conversation. */
export function findOpenFiles(workspace: string, sessionId?: string): (file: string) => boolean {
  const { places, attachments } = findPrivatePlaces(workspace, sessionId);
  return (file) => {
    const named = realPathOf(file);
    // What was attached is open as the copy that was made of it.
    return !places.some(
      (place) => isPathIn(place, named) && !(place === named && attachments.includes(place)),
    );
  };
}

/**
 * The attachments as the agent can open them in that workspace and conversation. What the user keeps private stays closed
 * to it also when they attach it: the copy is all that it has of such a file.
 */
export function withOpenCopies<File extends FileLocation>(
  files: readonly File[],
  workspace: string,
  sessionId?: string,
): readonly File[] {
  const isCopied = ({ path, sourcePath }: File) =>
    sourcePath && sourcePath !== path && readableFilePath(path);
  if (!files.some(isCopied)) return files;
  const isOpen = findOpenFiles(workspace, sessionId);
  return files.map((file) => {
    if (!isCopied(file) || isOpen(file.sourcePath ?? "")) return file;
    const { sourcePath: _, ...copy } = file;
    return copy as File;
  });
}

/** The attachment with its live path in place of the copy's. */
export function withLiveFilePath<File extends FileLocation>(
  file: File,
): File | (File & { path: string; stagedFallbackPath: string }) {
  const livePath = resolveLiveFilePath(file);
  if (!livePath || livePath === file.path) return file;
  return { ...file, path: livePath, stagedFallbackPath: file.path || file.filePath || "" };
}
