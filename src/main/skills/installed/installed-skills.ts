import { statSync } from "node:fs";
import type { SessionRecord } from "../../sessions/index.ts";
import {
  BUNDLED_SKILL_IDS,
  bundledSkillSource,
  installedSkillDir,
  installedSkillsDir,
  isMandatorySkill,
  isSkillId,
  loadManifestFromDir,
  MANDATORY_PLATFORM_SKILL_IDS,
  manifestGuide,
  type SkillManifest,
} from "../manifest/index.ts";
import { getActiveLocale } from "../personas/index.ts";
import {
  entryOf,
  isSkillEnabledForProject,
  isWorkspaceSkillEntry,
  type SkillsState,
  type SkillsStateEntry,
  SkillsStateStore,
} from "./state.ts";

export interface InstalledSkill {
  readonly id: string;
  readonly skillDir: string;
  readonly manifest: SkillManifest;
}

/** As much of a conversation as decides its skills. */
export type SkillSelection = Pick<SessionRecord, "projectId" | "enabledSkillIds">;

interface Snapshot {
  readonly state: SkillsState;
  readonly folderStamp: number | undefined;
  readonly skills: ReadonlyMap<string, InstalledSkill>;
}

const DEFAULT_GUIDE_PRIORITY = 100;

export const isSessionSkillCustomized = (session: SkillSelection | null | undefined): boolean =>
  Array.isArray(session?.enabledSkillIds);

/**
 * Which skills are installed, and which of them a conversation has. A skill is installed when the state names it and
 * its folder holds a valid manifest.
 *
 * Every send asks, so the manifests are kept until the state changes, a skill's folder comes or goes, or `reread` is
 * called. A question costs one look at the folder of all skills.
 */
export class InstalledSkills {
  readonly state = new SkillsStateStore(() => this.shippedManifests());
  #shipped: ReadonlyMap<string, SkillManifest> | null = null;
  #snapshot: Snapshot | null = null;
  #revision = 0;

  /** Grows whenever the manifests were read again: what was derived from them at the same revision still holds. */
  get revision(): number {
    this.#skills();
    return this.#revision;
  }

  reread(): void {
    this.#snapshot = null;
  }

  /** Of the built-in skills, in their order. */
  shippedManifests(): ReadonlyMap<string, SkillManifest> {
    this.#shipped ??= new Map(
      BUNDLED_SKILL_IDS.flatMap((id) => {
        const source = bundledSkillSource(id);
        const manifest = source && loadManifestFromDir(source);
        return manifest ? [[id, manifest] as const] : [];
      }),
    );
    return this.#shipped;
  }

  entry(id: string): SkillsStateEntry | undefined {
    return entryOf(this.state.loadSkillsState(), id);
  }

  readInstalledManifest(id: string): SkillManifest | null {
    return this.#skills().get(id)?.manifest ?? null;
  }

  /** The global switch. */
  isSkillEnabled(id: string): boolean {
    const entry = this.entry(id);
    return isMandatorySkill(id) || (entry !== undefined && entry.enabled !== false);
  }

  isWorkspaceSkill(id: string): boolean {
    return isWorkspaceSkillEntry(this.entry(id), this.readInstalledManifest(id));
  }

  /** In the order of the state file. */
  all(): InstalledSkill[] {
    return [...this.#skills().values()];
  }

  getGloballyEnabledSkillIds(): string[] {
    return [...this.#skills().keys()].filter((id) => this.isSkillEnabled(id));
  }

  /** The globally enabled skills, in guide order. */
  getEnabledInstalledSkills(locale?: string): InstalledSkill[] {
    return this.getSkillsForIds(this.getGloballyEnabledSkillIds(), locale);
  }

  /** What the recipient of a workspace pack can fetch from a registry. */
  getEnabledRegistrySkillIds(): string[] {
    return this.getGloballyEnabledSkillIds().filter((id) => !this.isWorkspaceSkill(id));
  }

  getWorkspaceEnabledSkillIds(projectId: string): string[] {
    return this.all().flatMap(({ id, manifest }) => {
      const entry = this.entry(id);
      return isWorkspaceSkillEntry(entry, manifest) && isSkillEnabledForProject(entry, projectId) ? [id] : [];
    });
  }

  /** A conversation's own selection, even an empty one, holds over the global switches and its workspace's skills. */
  resolveSessionSkillIds(session: SkillSelection | null | undefined): string[] {
    const chosen = session?.enabledSkillIds ?? [
      ...this.getGloballyEnabledSkillIds(),
      ...this.getWorkspaceEnabledSkillIds(session?.projectId ?? ""),
    ];
    return this.#installedAmong([...chosen, ...MANDATORY_PLATFORM_SKILL_IDS]);
  }

  /** What is stored on a conversation. Null when the selection is what the conversation would inherit anyway. */
  normalizeSessionSkillSelection(
    ids: readonly string[] | null | undefined,
    projectId: string,
  ): string[] | null {
    if (!ids) return null;
    const selection = this.#installedAmong(ids);
    const inherited = this.resolveSessionSkillIds({ projectId });
    const isInherited =
      selection.length === inherited.length && selection.every((id) => inherited.includes(id));
    return isInherited ? null : selection;
  }

  /** Those that are installed, in guide order: by priority, then as given. */
  getSkillsForIds(ids: readonly string[], locale: string = getActiveLocale()): InstalledSkill[] {
    const skills = this.#skills();
    return ids
      .flatMap((id) => skills.get(id) ?? [])
      .map((skill) => ({
        skill,
        priority: manifestGuide(skill.manifest, locale)?.priority ?? DEFAULT_GUIDE_PRIORITY,
      }))
      .sort((left, right) => left.priority - right.priority)
      .map(({ skill }) => skill);
  }

  #installedAmong(ids: readonly string[]): string[] {
    const skills = this.#skills();
    return [...new Set(ids)].filter((id) => skills.has(id));
  }

  #skills(): Snapshot["skills"] {
    const state = this.state.loadSkillsState();
    const folderStamp = statSync(installedSkillsDir(), { throwIfNoEntry: false })?.mtimeMs;
    if (this.#snapshot?.state !== state || this.#snapshot.folderStamp !== folderStamp) {
      this.#snapshot = { state, folderStamp, skills: readSkills(state) };
      this.#revision += 1;
    }
    return this.#snapshot.skills;
  }
}

function readSkills(state: SkillsState): Map<string, InstalledSkill> {
  const skills = new Map<string, InstalledSkill>();
  for (const id of new Set([...Object.keys(state.skills).filter(isSkillId), ...BUNDLED_SKILL_IDS])) {
    const skillDir = installedSkillDir(id);
    const manifest = loadManifestFromDir(skillDir);
    if (manifest) skills.set(id, { id, skillDir, manifest });
  }
  return skills;
}
