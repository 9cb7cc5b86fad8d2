import { createHash } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { errorCode, writeFileAtomic } from "../base/index.ts";

/** The bytes of a file; null where there is none. */
export type FileContent = Buffer | null;

/** Throws when a file is there but cannot be read: it must never pass for a missing one. */
export function readContent(filePath: string): FileContent {
  try {
    return readFileSync(filePath);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  }
}

export function isSameContent(one: FileContent, other: FileContent): boolean {
  return one === null || other === null ? one === other : one.equals(other);
}

/** Stands for content that is not worth its memory; null for a missing file. */
export function digestOf(content: FileContent): string | null {
  return content && createHash("sha256").update(content).digest("base64");
}

/**
 * Brings earlier content back, unless somebody has written to the file since `expected` was noted: then it throws
 * and leaves the file alone. Gives what was there before.
 */
export function bringBack(filePath: string, wanted: FileContent, expected: string | null): FileContent {
  const current = readContent(filePath);
  if (isSameContent(current, wanted)) return current;
  if (digestOf(current) !== expected) throw new Error("FILE_CHANGED_SINCE");
  if (wanted) writeFileAtomic(filePath, wanted);
  else rmSync(filePath, { force: true });
  return current;
}
