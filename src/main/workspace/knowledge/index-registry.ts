/* Which workspace holds which index, so that an index is found by its id alone, from any process. */

import { mkdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { errorCode, recordDocument } from "../../base/index.ts";
import type { KnowledgeWorkspace } from "../../store/index.ts";
import { registryPath } from "./names.ts";

const LOCK_PAUSE_MS = 10;
/** A lock is held for one small write. An older one was left by a process that was killed. */
const ABANDONED_LOCK_MS = 5000;

interface IndexLocation extends KnowledgeWorkspace {
  readonly indexId: string;
  readonly sourcePath: string;
}

const registry = recordDocument(registryPath);

/** Empty for an id that is not known. */
export function workspaceOfIndex(indexId: string): string {
  return textOf(fieldsOf(fieldsOf(registry.readOr({}).indexes)[indexId]).workspacePath);
}

export async function registerIndexLocation(location: IndexLocation): Promise<void> {
  const lock = `${registryPath()}.lock`;
  while (!takeLock(lock)) await sleep(LOCK_PAUSE_MS);
  try {
    const entry = { ...location, updatedAt: new Date().toISOString() };
    registry.update((current) => ({
      schemaVersion: 1,
      indexes: { ...fieldsOf(current?.indexes), [location.indexId]: entry },
    }));
  } finally {
    rmSync(lock, { force: true });
  }
}

function takeLock(lock: string): boolean {
  mkdirSync(path.dirname(lock), { recursive: true });
  try {
    writeFileSync(lock, "", { flag: "wx" });
    return true;
  } catch (error) {
    if (errorCode(error) !== "EEXIST") throw error;
  }
  const held = statSync(lock, { throwIfNoEntry: false });
  if (held && Math.abs(Date.now() - held.mtimeMs) > ABANDONED_LOCK_MS) rmSync(lock, { force: true });
  return false;
}
