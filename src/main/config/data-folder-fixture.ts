import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, onTestFinished, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";

/** An empty data folder for the running test, and a home folder in it. When it ends, every variable that it stubbed is put back. */
export function dataFolderForTest(): string {
  const folder = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder);
  vi.stubEnv("TOVIX_HOME", path.join(folder, "home"));
  onTestFinished(() => void vi.unstubAllEnvs());
  return folder;
}

/** A fresh data folder for each test. */
export function useDataFolder() {
  let folder = "";
  beforeEach(() => {
    folder = dataFolderForTest();
  });
  afterEach(() => void vi.useRealTimers());
  const at = (name: string) => path.join(folder, name);
  function write(name: string, content: string): string {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
    return at(name);
  }
  return { at, write };
}
