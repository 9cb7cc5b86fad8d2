import { existsSync, readFileSync, statSync, utimesSync } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, writeFileAtomic } from "../../base/index.ts";
import { builtScriptsDir } from "../../config/index.ts";
import type { InstalledSkills } from "../installed/index.ts";
import { bundledSkillSource, resolveBundledCatalogDir, type SkillManifest } from "../manifest/index.ts";

/**
 * The programs of `src/skill-scripts/` that a skill of ours takes along, as paths inside its folder. It asks for one by
 * naming `scripts/<program>.cjs` among its placeholders. A stranger's skill gets none, and keeps its own of that name.
 */
export function builtScriptsOf({ id, placeholders = {} }: SkillManifest): string[] {
  const named = Object.values(placeholders).flatMap(
    (file) => /^scripts\/[\w-]+\.cjs$/.exec(file ?? "") ?? [],
  );
  if (!named.length || !(bundledSkillSource(id) ?? resolveBundledCatalogDir(id))) return [];
  return named.filter((file) => existsSync(builtCopyOf(file))).map((file) => path.normalize(file));
}

const builtCopyOf = (file: string) => path.join(builtScriptsDir(), path.basename(file));

/** Writes only those that differ. A script that is running has been read whole, and is not disturbed. */
export function placeBuiltScripts(manifest: SkillManifest, skillDir: string): void {
  for (const file of builtScriptsOf(manifest)) {
    const [source, target] = [builtCopyOf(file), path.join(skillDir, file)];
    // Comparing megabytes would hold up every start. So a copy bears its source's `ctime`, which no archive keeps.
    const { ctime: stamp, size } = statSync(source);
    const placed = statSync(target, { throwIfNoEntry: false });
    if (placed?.size === size && placed.mtime.getTime() === stamp.getTime()) continue;
    const built = readFileSync(source);
    if (!placed || !readFileSync(target).equals(built)) writeFileAtomic(target, built, { mode: 0o755 });
    utimesSync(target, stamp, stamp);
  }
}

/** The scripts change with the application, also when the version of their skill stays. */
export function refreshBuiltScripts(installed: InstalledSkills): void {
  for (const { id, manifest, skillDir } of installed.all()) {
    try {
      placeBuiltScripts(manifest, skillDir);
    } catch (error) {
      getLogger("skills").warn("the scripts of %s were not renewed: %s", id, errorMessage(error));
    }
  }
}
