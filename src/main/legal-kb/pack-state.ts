import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { readJsonFile, writeJsonFileAtomic } from "../base/index.ts";
import { isVersion, PACK_ID } from "./contract.ts";

export type InstalledLegalPack = {
  readonly version: string;
  /** The version's folder. */
  readonly path: string;
};

const legalKnowledgePackStatePath = (root: string) => path.join(root, "state.json");

export const legalKnowledgePackVersionPath = (root: string, version: string): string =>
  path.join(root, PACK_ID, version);

/** A file that cannot be read only costs a new download, so it counts as empty. */
function readLegalKnowledgePackState(root: string): LooseRecord {
  const read = readJsonFile(legalKnowledgePackStatePath(root));
  return read.state === "ok" ? fieldsOf(read.value) : {};
}

/** From the state file alone. The folder follows from the version, so that the data folder may be moved. */
export function installedLegalKnowledgePack(root: string): InstalledLegalPack | null {
  const entry = fieldsOf(fieldsOf(readLegalKnowledgePackState(root).installed)[PACK_ID]);
  const version = textOf(entry.version);
  const folder = legalKnowledgePackVersionPath(root, version);
  return isVersion(version) && existsSync(folder) ? { version, path: folder } : null;
}

export const hasLegalTexts = (root: string): boolean => installedLegalKnowledgePack(root) !== null;

export function recordInstalledPack(root: string, pack: InstalledLegalPack, sha256: string): void {
  const state = readLegalKnowledgePackState(root);
  const entry = { packId: PACK_ID, ...pack, sha256, installedAt: new Date().toISOString() };
  writeJsonFileAtomic(legalKnowledgePackStatePath(root), {
    ...state,
    schemaVersion: 1,
    installed: { ...fieldsOf(state.installed), [PACK_ID]: entry },
  });
}
