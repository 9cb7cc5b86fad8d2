import { existsSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { sha256Hex } from "../../base/index.ts";
import { entryOf, type InstalledSkills, isSkillEnabledForProject } from "../installed/index.ts";
import {
  installedSkillDir,
  isSkillId,
  MANIFEST_FILE,
  manifestOf,
  normalizeWorkspaceSkillId,
  PROTECTED_BUNDLED_IDS,
  SKILL_MD_FILE,
  type SkillManifest,
  uniqueStrings,
} from "../manifest/index.ts";
import { openPackage, validateManifest } from "./package-checks.ts";
import { answering, invalidPackage, SkillRefused } from "./refusal.ts";
import { installedSkillMd, inWorkFolder, placeSkill, portableSkillMd, shippedFiles } from "./skill-folder.ts";
import { refuseArchive, unpackSkillPackage } from "./unpack.ts";

export interface WorkspaceSkillExport {
  readonly id: string;
  readonly dir: string;
  readonly manifest: SkillManifest;
  readonly enabled: boolean;
  /** Its `SKILL.md`, without the paths of this computer. */
  readGuide(): string;
}

/** Unpacks the skills of a workspace pack below `folder` and answers their folders; none for any other zip file. */
export type UnpackPackSkills = (file: string, folder: string) => Promise<string[]>;

interface CheckedSkill {
  readonly root: string;
  /** With the id of a workspace skill. */
  readonly manifest: SkillManifest;
}

const FIRST_VERSION = "0.1.0";

/** Skills that belong to a workspace and not to a catalogue: those that the agent wrote, and imported ones. */
export class WorkspaceSkills {
  readonly #installed: InstalledSkills;

  constructor(installed: InstalledSkills) {
    this.#installed = installed;
  }

  /** Installs a draft of the agent's for one workspace. Null when it can have no id. */
  registerLearnedSkillDir(
    folder: string,
    draft: LooseRecord,
    { projectId }: { projectId: string },
  ): string | null {
    const id = normalizeWorkspaceSkillId(draft.id);
    const drafted = manifestOf({ version: FIRST_VERSION, ...draft, schemaVersion: 1, id });
    if (!drafted || PROTECTED_BUNDLED_IDS.has(String(draft.id))) return null;
    const manifest = { ...drafted, id: this.#idThatIsFree(folder, drafted, projectId) };
    return this.#place(folder, manifest, { projectId, isGlobal: false }, "updatedAt");
  }

  /** Null for an id that is none, is built in, or names a skill of a catalogue, which a stranger's pack must not replace. */
  restoreWorkspaceSkillDir(
    folder: string,
    given: SkillManifest,
    { enabled = false, projectId = "" }: { enabled?: boolean; projectId?: string },
  ): string | null {
    const id = given.id.trim();
    if (!isSkillId(id) || PROTECTED_BUNDLED_IDS.has(id) || !existsSync(path.join(folder, SKILL_MD_FILE)))
      return null;
    const defaults = { origin: "workspace", publisher: "Workspace", version: FIRST_VERSION };
    const manifest = { ...defaults, ...given, id, workspaceOnly: true };
    const binding = { projectId: enabled ? projectId : "", isGlobal: enabled && !projectId };
    return this.#place(folder, manifest, binding, "restoredAt");
  }

  /** A skill out of a workspace pack, under its own id unless another workspace's skill has that. */
  restorePackSkill(
    { dir, manifest: given, enabled }: { dir: string; manifest: LooseRecord; enabled: boolean },
    projectId: string,
  ): string | null {
    const manifest = manifestOf(given);
    if (!manifest) return null;
    const isShared = isSkillId(manifest.id) && this.#installed.isWorkspaceSkill(manifest.id);
    const id = isShared ? this.#idThatIsFree(dir, manifest, projectId) : manifest.id;
    return this.restoreWorkspaceSkillDir(dir, { ...manifest, id }, { enabled, projectId });
  }

  /** From what the user has chosen: a skill's folder, its zip file, or a workspace pack with skills. */
  importWorkspaceSkillSource(source: string, projectId: string, unpackPackSkills: UnpackPackSkills) {
    return answering("INVALID_MANIFEST", () =>
      inWorkFolder(async (work): Promise<{ id: string; ids?: string[] }> => {
        if (statSync(source).isDirectory())
          return { id: this.#import(validateWorkspaceSkillRoot(source), projectId) };
        const packed = await unpackPackSkills(source, work).catch(refuseArchive);
        // All are checked before the first is installed.
        const ids = packed.map(validateWorkspaceSkillRoot).map((skill) => this.#import(skill, projectId));
        if (ids.length > 0) return { id: ids.join(", "), ids };
        const extracted = path.join(work, "extract");
        await unpackSkillPackage(source, extracted);
        return { id: this.#import(validateWorkspaceSkillRoot(extracted), projectId) };
      }),
    );
  }

  #import({ root, manifest }: CheckedSkill, projectId: string): string {
    const free = { ...manifest, id: this.#idThatIsFree(root, manifest, projectId) };
    const id = this.restoreWorkspaceSkillDir(root, free, { enabled: true, projectId });
    if (!id) throw invalidPackage("Skill could not be restored");
    return id;
  }

  /** What travels in a workspace's pack. A skill that is on and bound to no workspace belongs to all. */
  listWorkspaceSkillExports(projectId = "", { includeInstalled = false } = {}): WorkspaceSkillExport[] {
    const installed = this.#installed;
    const exports = installed.all().flatMap(({ id, skillDir: dir, manifest }) => {
      const entry = installed.entry(id);
      const isOn = entry?.enabled !== false;
      const belongs =
        isSkillEnabledForProject(entry, projectId) || (isOn && !entry?.enabledProjectIds?.length);
      const isOwn = !PROTECTED_BUNDLED_IDS.has(id) && (includeInstalled || installed.isWorkspaceSkill(id));
      if (!isOwn || (projectId && !belongs) || !existsSync(path.join(dir, SKILL_MD_FILE))) return [];
      const readGuide = () => portableSkillMd(dir, manifest);
      return [{ id, dir, manifest, enabled: Boolean(projectId) || isOn, readGuide }];
    });
    return exports.sort((one, other) => one.id.localeCompare(other.id, "en"));
  }

  /** Another workspace's skill of the same name, with other content, is not overwritten. */
  #idThatIsFree(folder: string, manifest: SkillManifest, projectId: string): string {
    const { id } = manifest;
    const isTaken =
      existsSync(path.join(installedSkillDir(id), SKILL_MD_FILE)) &&
      !this.#installed.entry(id)?.enabledProjectIds?.includes(projectId) &&
      !isInstalledAlike(folder, manifest);
    return isTaken ? `${id.slice(0, 93)}-${sha256Hex(projectId).slice(0, 6)}` : id;
  }

  #place(
    folder: string,
    manifest: SkillManifest,
    { projectId, isGlobal }: { projectId: string; isGlobal: boolean },
    stamp: "updatedAt" | "restoredAt",
  ): string | null {
    const { id } = manifest;
    const installed = this.#installed;
    if (installed.readInstalledManifest(id) && !installed.isWorkspaceSkill(id)) return null;
    placeSkill(folder, manifest, () =>
      installed.state.update((state) => {
        const former = entryOf(state, id);
        state.skills[id] = {
          ...former,
          id,
          enabled: former?.enabled === true || isGlobal,
          source: "learned",
          installedVersion: manifest.version,
          workspaceOnly: manifest.workspaceOnly === true || manifest.origin === "workspace",
          enabledProjectIds: uniqueStrings([...(former?.enabledProjectIds ?? []), projectId]),
          createdForProjectId: former?.createdForProjectId ?? (projectId || undefined),
          [stamp]: new Date().toISOString(),
        };
      }),
    );
    return id;
  }
}

function validateWorkspaceSkillRoot(folder: string): CheckedSkill {
  const { root, given } = openPackage(folder);
  if (!given) throw invalidPackage("SKILL.md and skill.manifest.json are required");
  const manifest = validateManifest(given);
  if (PROTECTED_BUNDLED_IDS.has(manifest.id)) throw new SkillRefused({ error: "BUNDLED_PROTECTED" });
  const id = normalizeWorkspaceSkillId(manifest.id);
  if (!id) throw invalidPackage("Invalid skill id");
  return { root, manifest: { ...manifest, id } };
}

/** The guide and every script. The manifest is written anew at each install, so it does not count. */
function isInstalledAlike(folder: string, manifest: SkillManifest): boolean {
  const installed = installedSkillDir(manifest.id);
  const filesOf = (one: string) => shippedFiles(one).filter((name) => name !== MANIFEST_FILE);
  const files = filesOf(folder);
  const contentOf = (name: string) =>
    name === SKILL_MD_FILE
      ? Buffer.from(installedSkillMd(folder, manifest))
      : readFileSync(path.join(folder, name));
  return (
    String(files) === String(filesOf(installed)) &&
    files.every((name) => contentOf(name).equals(readFileSync(path.join(installed, name))))
  );
}
