import { randomBytes } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  type Stats,
  statSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { discard, moveIntoPlaceSync } from "./fs-retry.ts";
import { errorCode, errorMessage } from "./records.ts";

const COPY_CHUNK_BYTES = 1024 * 1024;

/** For files that hold keys. */
export const OWNER_ONLY = 0o600;

export interface AtomicWriteOptions {
  /** Permissions from the first byte on. Without it an existing file keeps its own. */
  mode?: number | undefined;
  /** Runs when the new content is safely on disk and the old file is still in its place. */
  beforeReplace?: (() => void) | undefined;
  /** For a file that a power cut may take: the write does not wait for the disk. */
  isExpendable?: boolean;
}

export type JsonFile =
  | { state: "missing" }
  /** The file is there, but cannot be read or parsed: it must never be overwritten as if it were empty. */
  | { state: "damaged"; reason: string; isUnreadable?: true }
  | { state: "ok"; value: unknown };

/**
 * Replaces a file whole: whoever reads it, also after a crash or on a full disk, finds the old content or the
 * new one. A symbolic link at `filePath` is replaced, not followed. Throws when the new content is not in place.
 */
export function writeFileAtomic(
  filePath: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): void {
  const mode = options.mode ?? modeOf(filePath);
  replaceFile(filePath, { ...options, mode }, (descriptor) => writeFileSync(descriptor, content));
}

/** Writes a value as indented JSON with a line end, whatever was there. What is read back is a `JsonDocument`. */
export function writeJsonFileAtomic(
  filePath: string,
  value: unknown,
  options: AtomicWriteOptions = {},
): void {
  const text = JSON.stringify(value, null, 2);
  if (text === undefined)
    throw new TypeError(`There is no JSON text for what should be written to ${filePath}.`);
  writeFileAtomic(filePath, `${text}\n`, options);
}

/** Copies a file so that a crash never leaves half of it under the target's name. */
export function copyFileAtomic(source: string, target: string, options: AtomicWriteOptions = {}): void {
  const reader = openSync(source, "r");
  try {
    const mode = options.mode ?? fstatSync(reader).mode & 0o777;
    replaceFile(target, { ...options, mode }, (writer) => copyContent(reader, writer));
  } finally {
    closeSync(reader);
  }
}

export function readJsonFile(filePath: string): JsonFile {
  let text: string;
  try {
    // Each turn asks for dozens that are not there, and an error costs five times as much as a look.
    if (!statSync(filePath, { throwIfNoEntry: false })) return { state: "missing" };
    text = readFileSync(filePath, "utf8");
  } catch (error) {
    return errorCode(error) === "ENOENT"
      ? { state: "missing" }
      : { state: "damaged", reason: errorMessage(error), isUnreadable: true };
  }
  try {
    // Editors on Windows like to put a byte order mark in front.
    return { state: "ok", value: JSON.parse(text.replace(/^\uFEFF/, "")) };
  } catch (error) {
    return { state: "damaged", reason: errorMessage(error) };
  }
}

/** None for a folder that is missing or cannot be read. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** Null for whatever keeps the path from being looked at, a missing right too. */
export function statOrNull(filePath: string): Stats | null {
  try {
    return statSync(filePath);
  } catch {
    return null;
  }
}

/** Moves a damaged file out of the way under a name that says so, and gives the new path. */
export function setAsideDamagedFile(filePath: string): string {
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const aside = `${filePath}.damaged-${stamp}-${randomBytes(2).toString("hex")}`;
  moveIntoPlaceSync(filePath, aside);
  return aside;
}

function replaceFile(
  filePath: string,
  { mode, beforeReplace, isExpendable }: AtomicWriteOptions,
  write: (descriptor: number) => void,
): void {
  mkdirSync(path.dirname(filePath), { recursive: true });
  const temporary = temporarySibling(filePath);
  try {
    const descriptor = openSync(temporary, "wx", mode ?? 0o666);
    try {
      // The process's mask may have taken away permissions that the file is meant to have.
      if (mode !== undefined && process.platform !== "win32") fchmodSync(descriptor, mode);
      write(descriptor);
      if (!isExpendable) fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    beforeReplace?.();
    moveIntoPlaceSync(temporary, filePath);
  } catch (error) {
    discard(temporary);
    throw error;
  }
}

function temporarySibling(filePath: string): string {
  return `${filePath}.${process.pid}-${randomBytes(4).toString("hex")}.tmp`;
}

function modeOf(filePath: string): number | undefined {
  const mode = statSync(filePath, { throwIfNoEntry: false })?.mode;
  return mode === undefined ? undefined : mode & 0o777;
}

/** By hand, since the system's own copy gives the new file the permissions of the old one first. */
function copyContent(reader: number, writer: number): void {
  const buffer = Buffer.allocUnsafe(COPY_CHUNK_BYTES);
  for (;;) {
    const length = readSync(reader, buffer, 0, buffer.length, null);
    if (length === 0) return;
    writeFileSync(writer, buffer.subarray(0, length));
  }
}
