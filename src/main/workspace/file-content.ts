import { createHash } from "node:crypto";
import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
} from "node:fs";
import path from "node:path";
import { errorCode, statOrNull, writeFileAtomic } from "../base/index.ts";
import { dateBack, MAX_FILE_BYTES } from "./versions/index.ts";

/** The bytes of a file; null where there is none. */
export type FileContent = Buffer | null;

/** A file as it was. */
export interface EarlierFile {
  /** Undefined for one that is too large to be read at once. */
  readonly content: FileContent | undefined;
  /** For one that has to be made anew. */
  readonly mode?: number | undefined;
  /** When its content was last written, where that is known. */
  readonly writtenAt?: number | undefined;
  /** Puts a large one into place. `mayReplace` runs at the last moment, and throws when it must not. */
  readonly putAt?: (filePath: string, mayReplace: () => void) => Promise<void>;
  /** Whether a large one stands there again. */
  readonly isAt?: (filePath: string) => Promise<boolean>;
}

/** Throws when a file is there but cannot be read, or is too large to be kept: it must never pass for a missing one. */
export function readFileAsItIs(filePath: string): EarlierFile & { readonly content: FileContent } {
  try {
    const { size, mode, mtimeMs: writtenAt } = statSync(filePath);
    if (size > MAX_FILE_BYTES) throw new Error("FILE_TOO_LARGE");
    return { content: readFileSync(filePath), mode: mode & 0o777, writtenAt };
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes(errorCode(error))) return { content: null };
    throw error;
  }
}

export function isSameContent(one: FileContent, other: FileContent): boolean {
  return one === null || other === null ? one === other : one.equals(other);
}

/** Stands for content that is not worth its memory; null for a missing file. */
export function digestOf(content: FileContent): string | null;
export function digestOf(content: FileContent | undefined): string | null | undefined;
export function digestOf(content: FileContent | undefined): string | null | undefined {
  return content && createHash("sha256").update(content).digest("base64");
}

/**
 * Brings an earlier file back, unless somebody has written to it since `expected` was noted: then it throws and leaves
 * the file alone. Gives what was there before. `remove` is called for a file that was not there.
 */
export function bringBack(
  filePath: string,
  { content, mode, writtenAt }: EarlierFile,
  expected: string | null | undefined,
  remove: (filePath: string) => void = (file) => rmSync(file, { force: true }),
): EarlierFile {
  if (content === undefined) throw new Error("FILE_TOO_LARGE");
  const current = readFileAsItIs(filePath);
  if (isSameContent(current.content, content)) return current;
  if (digestOf(current.content) !== expected) throw new Error("FILE_CHANGED_SINCE");
  if (content) {
    writeFileAtomic(filePath, content, { mode: withRunBits(current.mode ?? mode, mode) || undefined });
    dateBack(filePath, writtenAt);
  } else remove(filePath);
  return current;
}

/** A script can be run again, by those who may read the file now. */
const withRunBits = (now = 0, before = 0) => now | (before & 0o111 & ((now & 0o444) >> 2));

/** Whether a file can be moved from one place to the other without being copied. */
export const areOnOneDisk = (one: string, other: string): boolean => diskOf(one) === diskOf(other);

const diskOf = (place: string): number | undefined =>
  place === path.dirname(place)
    ? statOrNull(place)?.dev
    : (statOrNull(place)?.dev ?? diskOf(path.dirname(place)));

/**
 * Moves a file or folder, with whatever was written to it since it was moved last. False where it is gone, its new place is taken,
 * or that lies on another disk. An empty folder takes no place from another one.
 */
export function moveToFree(from: string, to: string): boolean {
  const [file, other] = [from, to].map((place) => lstatSync(place, { throwIfNoEntry: false }));
  if (!(file?.isFile() || file?.isDirectory())) return false;
  if (other && !(file.isDirectory() && other.isDirectory() && readdirSync(to).length === 0)) return false;
  if (other) rmdirSync(to);
  mkdirSync(path.dirname(to), { recursive: true });
  try {
    renameSync(from, to);
    return true;
  } catch (error) {
    if (errorCode(error) === "EXDEV") return false;
    throw error;
  }
}

/** A file as it stands. */
export interface PresentFile extends EarlierFile {
  readonly digest: string | null | undefined;
}

/** When a file's content was last written. It keeps that where it is moved, copied or brought back. */
export const writtenAt = (file: string): number | undefined => statOrNull(file)?.mtimeMs;

/** The files among which changes are taken back, each by its real path. */
export interface Files {
  read(file: string): PresentFile;
  writtenAt: typeof writtenAt;
  bringBack: typeof bringBack;
  /** For a file that is too large to be read, or was so before. */
  bringLargeBack(file: string, earlier: EarlierFile, mayReplace: () => void): Promise<void>;
  removeLarge(file: string, remove: () => void): void;
  moveToFree: typeof moveToFree;
}

export const onDisk: Files = {
  read(file) {
    const found = readFileAsItIs(file);
    return { ...found, digest: digestOf(found.content) };
  },
  writtenAt,
  bringBack,
  async bringLargeBack(file, { content, mode, writtenAt, putAt }, mayReplace) {
    if (putAt) return putAt(file, mayReplace);
    if (!content) throw new Error("FILE_TOO_LARGE");
    mayReplace();
    const now = (statOrNull(file)?.mode ?? mode ?? 0) & 0o777;
    writeFileAtomic(file, content, { mode: withRunBits(now, mode) || undefined });
    dateBack(file, writtenAt);
  },
  removeLarge: (_file, remove) => remove(),
  moveToFree,
};
