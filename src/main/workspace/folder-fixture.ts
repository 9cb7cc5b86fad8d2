import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import type { AskWhether } from "./by-hand.ts";
import { OwnFiles, TurnFileChanges, WorkspaceVersionService } from "./index.ts";
import type { FindTask } from "./others-work.ts";

/** A workspace with these files and a data folder beside it, both for one test. */
export function aWorkspace(files: Record<string, string | Uint8Array> = {}) {
  const parent = folderForTest();
  const root = path.join(parent, "workspace");
  const userData = path.join(parent, "data");
  for (const folder of [root, userData]) mkdirSync(folder);
  vi.stubEnv("TOVIX_USER_DATA_DIR", userData);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  const at = (name: string) => path.join(root, name);
  function write(name: string, content: string | Uint8Array): string {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), content);
    return at(name);
  }
  for (const [name, content] of Object.entries(files)) write(name, content);
  return { root, userData, at, write };
}

/** "line 1" to "line <count>", each with its line break. */
export const numberedLines = (count: number, tail = ""): string =>
  Array.from({ length: count }, (_, index) => `line ${index + 1}${tail}\n`).join("");

/** The record of what turns change in a folder, as a start of the application makes it. */
export function recordChanges(
  folder: string,
  versions: WorkspaceVersionService,
  findTask: FindTask = () => null,
  askWhether?: AskWhether,
  findJobs: OwnFiles["findJobs"] = () => [],
): TurnFileChanges {
  const changes = new TurnFileChanges({
    workspaceFolder: () => folder,
    requestBehind: (_sessionId, turnId) => turnId,
    push: () => undefined,
    versions,
    findTask,
    ...(askWhether && { askWhether }),
    ownFiles: new OwnFiles(findJobs),
  });
  onTestFinished(() => changes.close());
  return changes;
}

/** Runs commands of one turn in a folder of their own, each of which writes these files. Answers what the model is told. */
export async function tellingCommands() {
  dataFolderForTest();
  const root = folderForTest();
  const versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  const changes = recordChanges(root, versions);
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(root);
  let count = 0;
  return async (files: Readonly<Record<string, string | Uint8Array>>) => {
    const [id, input] = [String(count++), { command: "python3 export.py" }];
    const end = await changes.holdUnkept(root, [], {
      ...{ sessionId: "s", turnId: "t", turnStartedAt },
      ...{ id, input },
    });
    for (const [name, content] of Object.entries(files)) writeFileSync(path.join(root, name), content);
    return end();
  };
}
