import { readFileSync, statSync } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, writeFileAtomic } from "../../base/index.ts";
import { entryOf, type InstalledSkill, type InstalledSkills } from "../installed/index.ts";
import {
  compareSemver,
  loadManifestFromDir,
  MANIFEST_FILE,
  resolveBundledCatalogDir,
  SKILL_MD_FILE,
} from "../manifest/index.ts";
import { installedSkillMd } from "./skill-folder.ts";

/** An install writes the guide so soon after its own time. Later, it was the user. */
const INSTALL_MS = 60_000;

/**
 * Brings the guides of skills from the offline catalogue up to date, since the scripts that they speak of change with
 * the application. One that the user has edited stays.
 */
export function refreshCatalogueGuides(installed: InstalledSkills): void {
  const renewed = installed.all().filter((skill) => {
    try {
      return renewGuide(skill, installed);
    } catch (error) {
      getLogger("skills").warn("the guide of %s was not renewed: %s", skill.id, errorMessage(error));
      return false;
    }
  });
  if (renewed.length === 0) return;
  installed.reread();
  const updatedAt = new Date().toISOString();
  installed.state.update((state) => {
    for (const { id } of renewed) state.skills[id] = { ...entryOf(state, id), updatedAt };
  });
}

function renewGuide(
  { id, skillDir, manifest: present }: InstalledSkill,
  installed: InstalledSkills,
): boolean {
  const entry = installed.entry(id);
  const source = entry?.githubRef ? resolveBundledCatalogDir(id) : null;
  const manifest = source && loadManifestFromDir(source);
  if (!manifest || compareSemver(manifest.version, present.version) < 0) return false;
  const file = path.join(skillDir, SKILL_MD_FILE);
  const guide = installedSkillMd(source, manifest);
  if (readFileSync(file, "utf8") === guide) return false;
  if (!(statSync(file).mtimeMs - Date.parse(entry?.updatedAt ?? "") < INSTALL_MS)) return false;
  writeFileAtomic(path.join(skillDir, MANIFEST_FILE), `${JSON.stringify(manifest, null, 2)}\n`);
  writeFileAtomic(file, guide);
  return true;
}
