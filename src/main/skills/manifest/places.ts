import { existsSync } from "node:fs";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { findResource, hostFacts, PROJECT_ROOT, userDataPath } from "../../config/index.ts";
import { isSkillId } from "./ids.ts";

export const MANIFEST_FILE = "skill.manifest.json";
export const SKILL_MD_FILE = "SKILL.md";
/** With its guide the agent learns a web system. */
export const WEB_SYSTEM_LEARNING_SKILL_ID = "tovix-web-system-learning";

export const installedSkillsDir = () => userDataPath(OPEN_DATA.skills);

/** The registry's cache, downloaded packages and the folders in which they are unpacked. */
export const skillsCachePath = (...names: string[]) => userDataPath("skills-cache", ...names);

/** The folder need not exist. Throws for a text that is no skill id. */
export function installedSkillDir(id: string): string {
  if (!isSkillId(id)) throw new Error(`${JSON.stringify(id)} is no skill id that can name a folder.`);
  return path.join(installedSkillsDir(), id);
}

/**
 * The guide of an installed skill; null without one. Only there do its scripts have their paths, and may the agent
 * read it unasked.
 */
export function findInstalledGuide(id: string): string | null {
  const guide = isSkillId(id) ? path.join(installedSkillDir(id), SKILL_MD_FILE) : "";
  return guide && existsSync(guide) ? guide : null;
}

/** The shipped folder of a built-in skill. */
export function bundledSkillSource(id: string): string | null {
  return (isSkillId(id) && findResource("skills", id)) || null;
}

/** A registry skill's folder in the offline catalogue. */
export function resolveBundledCatalogDir(id: string): string | null {
  if (!isSkillId(id)) return null;
  const folders = bundledCatalogRoots().map((root) => path.join(root, id));
  return folders.find((folder) => existsSync(path.join(folder, SKILL_MD_FILE))) ?? null;
}

function bundledCatalogRoots(): string[] {
  const packaged = hostFacts()?.resourcesDir;
  const parents = packaged ? [path.join(packaged, "resources"), packaged] : [];
  return [...parents, path.join(PROJECT_ROOT, "resources")].map((parent) =>
    path.join(parent, "skills-catalog"),
  );
}
