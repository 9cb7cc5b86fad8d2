import { existsSync } from "node:fs";
import path from "node:path";
import { isPlainRecord, type LooseRecord } from "../../../shared/values/index.ts";
import { readJsonFile } from "../../base/index.ts";
import {
  isAppVersionCompatible,
  MANIFEST_FILE,
  manifestOf,
  SKILL_MD_FILE,
  type SkillManifest,
} from "../manifest/index.ts";
import { invalidPackage } from "./refusal.ts";
import { findSkillRoot, shippedFiles } from "./skill-folder.ts";

/** The skill inside an unpacked or chosen folder. `given` is its manifest as it stands, null when it has none. */
export function openPackage(folder: string): { root: string; given: LooseRecord | null } {
  const root = findSkillRoot(folder);
  if (!root) throw invalidPackage("Invalid archive structure (SKILL.md or skill.manifest.json not found)");
  // Listing the files refuses links that lead elsewhere, before anything is read through one.
  if (!shippedFiles(root).includes(SKILL_MD_FILE)) throw invalidPackage("SKILL.md not found");
  if (existsSync(path.join(root, "node_modules")))
    throw invalidPackage("node_modules is not allowed in skill packages");
  const read = readJsonFile(path.join(root, MANIFEST_FILE));
  if (read.state === "missing") return { root, given: null };
  if (read.state !== "ok" || !isPlainRecord(read.value)) throw invalidPackage("Invalid skill manifest");
  return { root, given: read.value };
}

export function validateManifest(content: LooseRecord): SkillManifest {
  const manifest = manifestOf(content);
  if (!manifest) throw invalidPackage("Invalid skill manifest");
  if (content.runtime !== undefined && content.runtime !== "node" && content.runtime !== "none")
    throw invalidPackage("Only node runtime is supported");
  if (!isAppVersionCompatible(content.minAppVersion))
    throw invalidPackage("A newer version of the application is required");
  return manifest;
}
