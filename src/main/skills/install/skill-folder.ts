import { randomBytes } from "node:crypto";
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, isInsideFolder, isShipIgnoredEntry } from "../../base/index.ts";
import {
  applyPlaceholders,
  buildReplacements,
  installedSkillDir,
  installedSkillsDir,
  MANIFEST_FILE,
  restorePlaceholders,
  SKILL_MD_FILE,
  type SkillManifest,
  skillsCachePath,
} from "../manifest/index.ts";
import { placeBuiltScripts } from "./built-scripts.ts";
import { invalidPackage } from "./refusal.ts";

export const MAX_SKILLPACK_BYTES = 200 * 1024 * 1024;
export const MAX_SKILL_FILES = 10_000;

/** The files that travel with a skill, relative to its folder. A link counts only when it leads to a file in there. */
export function shippedFiles(folder: string): string[] {
  const root = realpathSync(folder);
  const files: string[] = [];
  let bytes = 0;
  const walk = (relative: string) => {
    for (const entry of readdirSync(path.join(root, relative), { withFileTypes: true })) {
      const name = path.join(relative, entry.name);
      if (isShipIgnoredEntry(entry.name, entry.isDirectory())) continue;
      if (entry.isDirectory()) {
        walk(name);
        continue;
      }
      const file = path.join(root, name);
      const stats = statSync(file, { throwIfNoEntry: false });
      if (!stats?.isFile() || !isInsideFolder(root, realpathSync(file)))
        throw invalidPackage("Archive path is unsafe");
      bytes += stats.size;
      if (files.push(name) > MAX_SKILL_FILES || bytes > MAX_SKILLPACK_BYTES)
        throw invalidPackage("Skill package exceeds size limit");
    }
  };
  walk("");
  return files.sort();
}

export function copyDirRecursiveShipSafe(source: string, target: string): void {
  for (const name of shippedFiles(source)) {
    const copy = path.join(target, name);
    mkdirSync(path.dirname(copy), { recursive: true });
    copyFileSync(path.join(source, name), copy);
    // Owner-writable also when the source is not, as in an installed application.
    chmodSync(copy, /\.c?js$/.test(name) ? 0o755 : (statSync(copy).mode & 0o755) | 0o600);
  }
}

/** The `SKILL.md` of a source folder as it reads once the skill is installed. */
export function installedSkillMd(source: string, manifest: SkillManifest): string {
  const replacements = buildReplacements(installedSkillDir(manifest.id), manifest);
  return applyPlaceholders(readFileSync(path.join(source, SKILL_MD_FILE), "utf8"), replacements);
}

/** The `SKILL.md` of an installed skill as another computer can install it. */
export function portableSkillMd(folder: string, manifest: SkillManifest): string {
  return restorePlaceholders(
    readFileSync(path.join(folder, SKILL_MD_FILE), "utf8"),
    buildReplacements(folder, manifest),
  );
}

/**
 * The one way in which a skill gets installed. Its folder is made beside the target and renamed into place; when
 * that fails, or `record` does, what was installed is put back.
 */
export function placeSkill(source: string, manifest: SkillManifest, record: () => void): void {
  const target = installedSkillDir(manifest.id);
  const beside = (purpose: string) =>
    path.join(installedSkillsDir(), `.${manifest.id}.${purpose}-${randomBytes(6).toString("hex")}`);
  const [staged, backup] = [beside("import"), beside("backup")];
  try {
    copyDirRecursiveShipSafe(source, staged);
    placeBuiltScripts(manifest, staged);
    writeFileSync(path.join(staged, SKILL_MD_FILE), installedSkillMd(source, manifest));
    writeFileSync(path.join(staged, MANIFEST_FILE), `${JSON.stringify(manifest, null, 2)}\n`);
    if (existsSync(target)) renameSync(target, backup);
    try {
      renameSync(staged, target);
      record();
    } catch (error) {
      rmSync(target, { recursive: true, force: true });
      if (existsSync(backup)) renameSync(backup, target);
      throw error;
    }
    discardFolder(backup);
  } finally {
    discardFolder(staged);
  }
}

/** After a crash between the two renames, the former folder is the only copy of its skill. */
export function recoverInterruptedInstalls(): void {
  const folder = installedSkillsDir();
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const [, id, purpose] = /^\.([a-z][a-z0-9-]{1,99})\.(import|backup)-[0-9a-f]+$/.exec(name) ?? [];
    if (!id) continue;
    const isOnlyCopy = purpose === "backup" && !existsSync(installedSkillDir(id));
    if (isOnlyCopy) renameSync(path.join(folder, name), installedSkillDir(id));
    else discardFolder(path.join(folder, name));
  }
}

/** A folder of its own for one install, gone afterwards whatever happened. */
export async function inWorkFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  mkdirSync(skillsCachePath(), { recursive: true });
  const folder = mkdtempSync(skillsCachePath("tmp-"));
  try {
    return await work(folder);
  } finally {
    discardFolder(folder);
  }
}

export function discardFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    getLogger("skills").warn("%s stays: %s", folder, errorMessage(error));
  }
}

/** Archives wrap a skill in one or two folders, or hold it beside others. */
export function findSkillRoot(folder: string): string | null {
  const holdsSkill = (one: string) =>
    [MANIFEST_FILE, SKILL_MD_FILE].some((name) => existsSync(path.join(one, name)));
  const subfolders = (one: string) =>
    readdirSync(one, { withFileTypes: true })
      .filter(
        (entry) =>
          entry.isDirectory() && !entry.name.startsWith(".") && !isShipIgnoredEntry(entry.name, true),
      )
      .map(({ name }) => path.join(one, name));
  if (holdsSkill(folder)) return folder;
  const below = subfolders(folder);
  const deeper = below.length === 1 ? below.flatMap(subfolders) : [];
  return [...below, ...(deeper.length === 1 ? deeper : [])].find(holdsSkill) ?? null;
}
