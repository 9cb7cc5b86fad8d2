import { z } from "zod";
import { JsonDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { isMandatorySkill, lenient, type SkillManifest, uniqueStrings } from "../manifest/index.ts";

const text = lenient(z.string());
const ids = lenient(z.array(z.unknown()).transform(uniqueStrings));

const entrySchema = z.looseObject({
  id: text,
  /** The global switch. On when it is missing. */
  enabled: lenient(z.boolean()),
  /** "bundled", "remote" (from a registry) or "learned" (written by the agent, or imported). */
  source: text,
  installedVersion: text,
  bundledVersion: text,
  installedAt: text,
  updatedAt: text,
  restoredAt: text,
  sha256: text,
  githubRef: text,
  workspaceOnly: lenient(z.boolean()),
  /** The workspaces whose new conversations have the skill. */
  enabledProjectIds: ids,
  /** Holds over `enabledProjectIds`. */
  disabledProjectIds: ids,
  createdForProjectId: text,
});

const stateSchema = z.looseObject({
  schemaVersion: z.literal(1),
  skills: z.record(
    z.string(),
    entrySchema.catch(() => ({})),
  ),
  /** What the user has removed, though the service installs it by default. */
  uninstalledIds: ids,
  serviceRegistryUrl: text,
  registryCachedAt: text,
  meta: lenient(
    z.looseObject({ skillPresetGuide: text, serviceSkillSyncAt: text, serviceSkillSyncSource: text }),
  ),
});

export type SkillsStateEntry = z.infer<typeof entrySchema>;

/** `skills-state.json`. Fields that are not named here survive every change. */
export type SkillsState = z.infer<typeof stateSchema>;

/** Which skills the user has and which are on. What it answers always has an entry for each built-in skill. */
export class SkillsStateStore {
  readonly #document = new JsonDocument<SkillsState>({
    file: () => userDataPath("skills-state.json"),
    parse: (content) => stateSchema.safeParse(content).data,
    backup: "former",
  });
  readonly #shipped: () => ReadonlyMap<string, SkillManifest>;
  #held: SkillsState | null = null;

  constructor(shippedManifests: () => ReadonlyMap<string, SkillManifest>) {
    this.#shipped = shippedManifests;
  }

  /** The same object until the next change. A file that cannot be read is asked again at each call. */
  loadSkillsState(): Readonly<SkillsState> {
    if (this.#held) return this.#held;
    const read = this.#document.read();
    const state = this.#withDefaults(read.state === "ok" ? read.value : undefined);
    if (read.state !== "unreadable") this.#held = state;
    return state;
  }

  /** `change` edits a copy, which counts once it is on disk. Throws a `StorageError` otherwise. */
  update(change: (state: SkillsState) => void): void {
    this.#held = this.#document.update((stored) => {
      const state = this.#withDefaults(stored);
      change(state);
      return state;
    });
  }

  #withDefaults(state: SkillsState = { schemaVersion: 1, skills: {} }): SkillsState {
    for (const [id, { version }] of this.#shipped()) {
      const entry = state.skills[id] ?? { id, installedVersion: version };
      state.skills[id] = {
        ...entry,
        enabled: isMandatorySkill(id) || entry.enabled !== false,
        source: entry.source || "bundled",
        bundledVersion: version,
      };
    }
    return state;
  }
}

/** "constructor" is a valid skill id, and every record inherits a member of that name. */
export function entryOf(state: Readonly<SkillsState>, id: string): SkillsStateEntry | undefined {
  return Object.hasOwn(state.skills, id) ? state.skills[id] : undefined;
}

/** Workspace skills travel inside workspace packs, and no registry knows them. */
export function isWorkspaceSkillEntry(
  entry: SkillsStateEntry | undefined,
  manifest: SkillManifest | null | undefined,
): boolean {
  return (
    entry?.source === "learned" ||
    manifest?.origin === "workspace" ||
    manifest?.workspaceOnly === true ||
    manifest?.publisher === "Workspace"
  );
}

export function isSkillEnabledForProject(entry: SkillsStateEntry | undefined, projectId: string): boolean {
  const id = projectId.trim();
  return !entry?.disabledProjectIds?.includes(id) && (entry?.enabledProjectIds?.includes(id) ?? false);
}
