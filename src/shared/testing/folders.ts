import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, onTestFinished } from "vitest";

/** An empty folder by its real path. Call it in a test or in `beforeEach`; it goes after the test's `afterEach`. */
export function folderForTest(prefix?: string): string {
  return temporaryFolder(onTestFinished, prefix);
}

/** Call it at the top of a test file: the folder goes after the `afterAll` hooks that stand below. */
export function folderForFile(prefix?: string): string {
  return temporaryFolder(afterAll, prefix);
}

function temporaryFolder(atEnd: (remove: () => void) => void, prefix = "tovix-test-"): string {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), prefix)));
  // A child process that was just ended may still be writing.
  atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }));
  return folder;
}
