import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import { errorMessage, getLogger } from "../../base/index.ts";
import { entryOf, type InstalledSkills } from "../installed/index.ts";
import { bundledSkillSource, installedSkillDir, MANIFEST_FILE, SKILL_MD_FILE } from "../manifest/index.ts";
import { builtScriptsOf, refreshBuiltScripts } from "./built-scripts.ts";
import { refreshCatalogueGuides } from "./catalogue-guides.ts";
import { installedSkillMd, placeSkill, shippedFiles } from "./skill-folder.ts";

/**
 * Installs each built-in skill that is missing or whose manifest is broken. With `refresh`, also each that differs
 * from the one that ships: never while a turn may be running its scripts. A failure is logged, and the next pass
 * tries again.
 */
export function ensureBundledPresent(installed: InstalledSkills, { refresh }: { refresh: boolean }): void {
  // Every send comes here, so the folder of the skills is looked at once, not for each of them.
  const present = new Set(installed.all().map(({ id }) => id));
  const due = [...installed.shippedManifests().keys()].filter(
    (id) => !present.has(id) || (refresh && shouldRefreshBundledSkill(installed, id)),
  );
  try {
    if (due.length > 0) installSkillsFromSource(installed, due);
    if (refresh) refreshCatalogueGuides(installed);
    if (refresh) refreshBuiltScripts(installed);
  } catch (error) {
    getLogger("skills").warn("built-in skills not installed: %s", errorMessage(error));
  }
}

/** The state is written once for all. A built-in skill counts as installed by its folder alone. */
export function installSkillsFromSource(installed: InstalledSkills, ids: readonly string[]): void {
  const shipped = [...installed.shippedManifests()].filter(([id]) => ids.includes(id));
  try {
    for (const [id, manifest] of shipped) placeSkill(bundledSkillSource(id) ?? "", manifest, () => undefined);
  } finally {
    installed.reread();
  }
  const updatedAt = new Date().toISOString();
  installed.state.update((state) => {
    for (const [id, { version }] of shipped) {
      const versions = { installedVersion: version, bundledVersion: version };
      state.skills[id] = {
        installedAt: updatedAt,
        ...entryOf(state, id),
        ...versions,
        source: "bundled",
        updatedAt,
      };
    }
  });
}

function shouldRefreshBundledSkill(installed: InstalledSkills, id: string): boolean {
  const [source, target] = [bundledSkillSource(id), installedSkillDir(id)];
  const manifest = installed.shippedManifests().get(id);
  if (!source || !manifest) return false;
  if (JSON.stringify(manifest) !== JSON.stringify(installed.readInstalledManifest(id))) return true;
  const isSame = (name: string) => {
    const expected =
      name === SKILL_MD_FILE
        ? Buffer.from(installedSkillMd(source, manifest))
        : readFileSync(path.join(source, name));
    return name === MANIFEST_FILE || readFileSync(path.join(target, name)).equals(expected);
  };
  try {
    const names = shippedFiles(source);
    const scripts = builtScriptsOf(manifest);
    const present = existsSync(target) ? shippedFiles(target).filter((name) => !scripts.includes(name)) : [];
    return !isDeepStrictEqual(names, present) || !names.every(isSame);
  } catch {
    // A copy that cannot be read, or that holds a link to elsewhere, is not the one that ships.
    return true;
  }
}
