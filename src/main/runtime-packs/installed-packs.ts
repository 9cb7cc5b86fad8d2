/* Which packs there are, and where. Nothing is cached: a pack that was just installed counts for the next child. */

import { existsSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../shared/data-folder/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { readJsonFile, recordDocument } from "../base/index.ts";
import {
  bundleFolderCandidates,
  legacyRuntimePackBaseDir,
  runtimePackBaseDir,
  runtimePackFallbackBaseDirs,
} from "../config/index.ts";
import { subfolderNames } from "./folders.ts";
import { baseProvidedRuntimePackMap } from "./host-programs.ts";

export interface RuntimePackEntry {
  readonly id: string;
  /** Empty for a pack that was installed into the base runtime's Python itself. */
  readonly dir: string;
  /** "artifact", "pip", or "bundled" for one that ships with the application. */
  readonly source: string;
  readonly version: string;
}

const statePathIn = (baseDir: string) => path.join(baseDir, "runtime-packs.json");

export const packDirIn = (baseDir: string, id: string) => path.join(baseDir, OPEN_DATA.runtimePacks, id);

/** Where installs are recorded: the chosen folder first, then those that were chosen before. */
export const storageFolders = (): string[] => [
  ...new Set([
    runtimePackBaseDir(),
    ...runtimePackFallbackBaseDirs(),
    path.resolve(legacyRuntimePackBaseDir()),
  ]),
];

/** By pack id. */
export function installRecordsIn(baseDir: string): LooseRecord {
  const state = readJsonFile(statePathIn(baseDir));
  return state.state === "ok" ? fieldsOf(fieldsOf(state.value).installed) : {};
}

/** Undefined removes the record. Throws when the state file cannot be read or written. */
export function writeInstallRecord(baseDir: string, id: string, record: LooseRecord | undefined): void {
  recordDocument(() => statePathIn(baseDir)).update((state) => ({
    schemaVersion: 1,
    installed: { ...fieldsOf(state?.installed), [id]: record },
  }));
}

export function bundledPacksRootCandidates(): string[] {
  const named = (process.env.TOVIX_BUNDLED_RUNTIME_PACK_ROOTS ?? "").split(path.delimiter);
  return [...named.map((root) => root.trim()).filter(Boolean), ...bundleFolderCandidates("runtime-packs")];
}

/** One entry a pack. What the user installed wins over what ships, so that a shipped pack can be updated. */
export function effectivePackEntries(): RuntimePackEntry[] {
  const shipped = bundledPacksRootCandidates().flatMap((root) =>
    subfolderNames(root).map((id) => ({ id, dir: path.join(root, id), source: "bundled", version: "" })),
  );
  const all = [...storageFolders().flatMap(entriesIn), ...shipped];
  return all.filter((entry) => all.find(({ id }) => id === entry.id) === entry);
}

function entriesIn(baseDir: string): RuntimePackEntry[] {
  return Object.entries(installRecordsIn(baseDir)).flatMap(([id, record]) => {
    if (!isPlainRecord(record)) return [];
    const source = textOf(record.source) || "artifact";
    const dir = source === "pip" ? "" : packDirIn(baseDir, id);
    return dir && !existsSync(dir) ? [] : { id, dir, source, version: textOf(record.version) };
  });
}

export const effectivePackEntry = (id: string): RuntimePackEntry | undefined =>
  effectivePackEntries().find((entry) => entry.id === id);

/** Empty for a pack that has no folder of ours. */
export const getEffectiveRuntimePackDir = (id: string): string => effectivePackEntry(id)?.dir ?? "";

export const installedRuntimePackIds = (): Set<string> =>
  new Set([...effectivePackEntries().map(({ id }) => id), ...baseProvidedRuntimePackMap().keys()]);
