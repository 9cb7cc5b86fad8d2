import { existsSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { entryOf, type InstalledSkills, isSkillEnabledForProject } from "../installed/index.ts";
import {
  installedSkillDir,
  isSkillId,
  manifestOf,
  normalizeWorkspaceSkillId,
  PROTECTED_BUNDLED_IDS,
  SKILL_MD_FILE,
  type SkillManifest,
  uniqueStrings,
} from "../manifest/index.ts";
import { sha256Buffer } from "../registry/index.ts";
import { openPackage, validateManifest } from "./package-checks.ts";
import { answering, invalidPackage, SkillRefused } from "./refusal.ts";
import { installedSkillMd, inWorkFolder, placeSkill } from "./skill-folder.ts";
import { unpackSkillPackage } from "./unpack.ts";

export interface WorkspaceSkillExport {
  readonly id: string;
  readonly dir: string;
  readonly manifest: SkillManifest;
  readonly enabled: boolean;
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

  /** From a folder or a zip file that the user has chosen. */
  importWorkspaceSkillSource(source: string, projectId: string) {
    return answering("INVALID_MANIFEST", () =>
      inWorkFolder(async (work) => {
        const isFolder = statSync(source).isDirectory();
        if (!isFolder) await unpackSkillPackage(source, work);
        const { root, given } = openPackage(isFolder ? source : work);
        if (!given) throw invalidPackage("SKILL.md and skill.manifest.json are required");
        const manifest = validateManifest(given);
        if (PROTECTED_BUNDLED_IDS.has(manifest.id)) throw new SkillRefused({ error: "BUNDLED_PROTECTED" });
        const learned = { ...manifest, id: normalizeWorkspaceSkillId(manifest.id) };
        if (!learned.id) throw invalidPackage("Invalid skill id");
        const free = { ...learned, id: this.#idThatIsFree(root, learned, projectId) };
        const id = this.restoreWorkspaceSkillDir(root, free, { enabled: true, projectId });
        if (!id) throw invalidPackage("Skill could not be restored");
        return { id };
      }),
    );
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
      return [{ id, dir, manifest, enabled: Boolean(projectId) || isOn }];
    });
    return exports.sort((one, other) => one.id.localeCompare(other.id, "en"));
  }

  /** Another workspace's skill of the same name, with other content, is not overwritten. */
  #idThatIsFree(folder: string, manifest: SkillManifest, projectId: string): string {
    const { id } = manifest;
    const theirs = path.join(installedSkillDir(id), SKILL_MD_FILE);
    const isTaken =
      existsSync(theirs) &&
      !this.#installed.entry(id)?.enabledProjectIds?.includes(projectId) &&
      readFileSync(theirs, "utf8") !== installedSkillMd(folder, manifest);
    return isTaken ? `${id.slice(0, 93)}-${sha256Buffer(projectId).slice(0, 6)}` : id;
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
