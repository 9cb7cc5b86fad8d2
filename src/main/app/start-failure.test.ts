/*
 * Checks which advice a failed start gives, from the error codes in a chain of causes. Each row
 * wraps a code in its own way and names the sentence expected, or null where no advice fits.
 */
import { expect, test } from "vitest";
import { StorageError } from "../base/index.ts";
import { adviceAbout } from "./start-failure.ts";

/**
 * The code serves as message and as `code` property, as in errors of Node.js.
 */
const failure = (code: string, cause?: unknown) => Object.assign(new Error(code, { cause }), { code });

test.each<[string, unknown, RegExp | null]>([
  ["a full disk", new StorageError("/data/projects.json", failure("ENOSPC")), /^The disk is full/],
  ["a full disk, in SQLite's words", failure("SQLITE_IOERR_SHMSIZE"), /^The disk is full/],
  ["a folder of another user", failure("EACCES"), /belong to you/],
  [
    "the same, under a lock that failed",
    new Error("In use?", { cause: failure("SQLITE_CANTOPEN") }),
    /belong/,
  ],
  ["a file of another user", new StorageError("/data/messages.db", failure("SQLITE_READONLY")), /belong/],
  ["a damaged file", failure("SQLITE_CORRUPT"), null],
  ["anything else", new Error("No browser."), null],
])("tells what to do about %s", (_, error, advice) => {
  // Null needs a branch of its own, since toMatch accepts only strings.
  if (advice) expect(adviceAbout(error, "start", "en")).toMatch(advice);
  else expect(adviceAbout(error, "start", "en")).toBeNull();
});
