import { existsSync } from "node:fs";
import path from "node:path";
import { isSkillId } from "../../../shared/skill-ids/index.ts";
import { type LooseRecord, plainText } from "../../../shared/values/index.ts";
import { readSmallRecord } from "./app-manifest.ts";
import { type IncludedFile, planWorkspaceExport } from "./export-plan.ts";

export const SKILL_MANIFEST_FILE = "skill.manifest.json";
export const SKILL_GUIDE_FILE = "SKILL.md";

export interface SkillFolder {
  readonly id: string;
  readonly dir: string;
  readonly enabled: boolean;
  /** Its guide as another computer can install it. */
  readGuide?(): string;
}

/** A skill that belongs to a workspace, on its way into a pack or out of one. */
export interface PackSkill extends SkillFolder {
  readonly manifest: LooseRecord;
}

/** Null unless the folder holds a whole skill of that id. */
export function normalizeWorkspaceSkillExport({
  id,
  dir,
  enabled,
  readGuide,
}: SkillFolder): PackSkill | null {
  const given = isSkillId(id) ? readSmallRecord(path.join(dir, SKILL_MANIFEST_FILE)) : null;
  if (given?.id !== id || !existsSync(path.join(dir, SKILL_GUIDE_FILE))) return null;
  const [origin, publisher] = [given.origin || "workspace", given.publisher || "Workspace"];
  return {
    id,
    dir,
    enabled,
    ...(readGuide && { readGuide }),
    manifest: { ...given, origin, workspaceOnly: true, publisher },
  };
}

/** What the pack's manifest says of a skill. */
export const skillEntryOf = ({ id, manifest, enabled }: PackSkill) => ({
  id,
  name: plainText(manifest.name).trim() || id,
  version: plainText(manifest.version) || "0.1.0",
  enabled,
  workspaceOnly: true as const,
});

export interface ListedSkill extends PackSkill {
  readonly files: readonly IncludedFile[];
}

/** The skills that are whole, each with the files that travel. */
export async function listSkillFiles(folders: readonly SkillFolder[]): Promise<ListedSkill[]> {
  const listed: ListedSkill[] = [];
  for (const skill of folders.flatMap((folder) => normalizeWorkspaceSkillExport(folder) ?? [])) {
    const { files } = await planWorkspaceExport(skill.dir);
    listed.push({ ...skill, files: files.filter(({ relPath }) => relPath !== "skill.export.json") });
  }
  return listed;
}
