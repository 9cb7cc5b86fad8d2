/*
 * Installs, updates, switches, removes and lists skills, and keeps the agent guide in step with
 * them. One InstalledSkills instance is shared by the manager, the guide builder and the workspace
 * import, so they work on the same state. Public methods check a request first, then change the
 * state through small private helpers, and merge the guide again before they answer with the new
 * list. Catalogue entries come from Registries; where withdrawn skills are pruned, a fetch from
 * the service goes before the read of the registry in force. Listing skills or serving a session
 * bootstraps first, which puts the bundled skills in place.
 */
import type {
  AppliedPreset,
  PresetGuide,
  PresetGuideStatus,
  Refusal,
  Skill,
  SkillCatalog,
  SkillFailure,
} from "../../shared/channels/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import {
  isInstallable,
  listAvailableSkills,
  listSkillsForSessionPublic,
  listSkillsPublic,
  nameOf,
  Registries,
  type RegistryService,
} from "./catalogue/index.ts";
import { type AgentGuides, createAgentGuides, type GuideNeighbours } from "./guide/index.ts";
import {
  discardFolder,
  ensureBundledPresent,
  installFromRegistryEntry,
  installSkillsFromSource,
  recoverInterruptedInstalls,
  type UnpackPackSkills,
  WorkspaceSkills,
} from "./install/index.ts";
import { InstalledSkills, type SkillSelection } from "./installed/index.ts";
import {
  compareSemver,
  installedSkillDir,
  isMandatorySkill,
  isSkillId,
  PROTECTED_BUNDLED_IDS,
  resolveLocalized,
} from "./manifest/index.ts";
import { getActiveLocale } from "./personas/index.ts";
import {
  BUNDLED_REGISTRY_SOURCE,
  categoriesForRegistry,
  FEATURED_SKILL_IDS,
  findRegistryEntry,
  GUIDE_PRESET_ID,
  getPresetById,
  listPresetProgress,
  type SkillRegistry,
  type SkillRegistryEntry,
} from "./registry/index.ts";

/**
 * The version is null for an uninstall and for a switched skill whose entry records none. Metadata
 * says what led to an install or update: a requested version, a preset id or the automatic sync.
 * Other events carry an empty object.
 */
export interface SkillEvent {
  readonly eventType: "install" | "update" | "uninstall" | "enable" | "disable";
  readonly skillId: string;
  readonly skillVersion: string | null;
  readonly metadata: LooseRecord;
}

export interface SkillNeighbours extends GuideNeighbours, RegistryService {
  /** Nothing waits for it. */
  reportSkillEvent(event: SkillEvent): Promise<unknown>;
}

/** What turns and the engine ask. A conversation's guide is brought up to date before each of its turns. */
export interface SkillServices extends Omit<AgentGuides, "mergeAgentGuide"> {
  resolveSessionSkillIds(session: SkillSelection): readonly string[];
  /** Tools of the engine that are switched off for everybody, since skills of ours take their place. */
  getDisallowedTools(): readonly string[];
}

/**
 * A success carries the whole list of skills as it stands after the change, so the caller needs no
 * second request.
 */
type Changed<Fields = unknown> = ({ ok: true; skills: Skill[] } & Fields) | Refusal;

const GUIDE_STATUSES: readonly PresetGuideStatus[] = ["applied", "dismissed", "deferred"];
const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };
const PROTECTED: Refusal = { ok: false, error: "BUNDLED_PROTECTED" };
const log = getLogger("skills");

/**
 * The skills of this installation. Its callers keep changes away from running turns. A change that the disk refuses
 * throws a `StorageError`, and has changed nothing.
 */
export class SkillManager {
  readonly services: SkillServices;
  readonly workspaceSkills: WorkspaceSkills;
  readonly #installed = new InstalledSkills();
  readonly #registries: Registries;
  readonly #guides: AgentGuides;
  readonly #neighbours: SkillNeighbours;
  #isBootstrapped = false;

  constructor(neighbours: SkillNeighbours) {
    this.#neighbours = neighbours;
    this.#registries = new Registries(neighbours);
    this.#guides = createAgentGuides(this.#installed, neighbours);
    this.workspaceSkills = new WorkspaceSkills(this.#installed);
    // These closures look up the installed skills at call time and bootstrap first, so a
    // conversation that starts before any window has asked still finds the bundled skills.
    this.services = {
      getDisallowedTools: () => ["WebSearch", "WebFetch"],
      resolveSessionSkillIds: (session) => this.bootstrapSkills().resolveSessionSkillIds(session),
      buildSkillUsageAudit: this.#guides.buildSkillUsageAudit,
      writeSessionAgentGuide: (...conversation) => {
        this.bootstrapSkills();
        return this.#guides.writeSessionAgentGuide(...conversation);
      },
    };
  }

  /** Whoever asks first, the window or a message, finds the built-in skills in place. No turn runs before that. */
  bootstrapSkills(): InstalledSkills {
    // True for the first call alone. Later calls still check that the bundled skills are present,
    // but without the refresh, the recovery and the guide merge.
    const refresh = !this.#isBootstrapped;
    this.#isBootstrapped = true;
    try {
      // Recovery runs before the bundled skills are checked, so that check sees folders already
      // settled. A failure here is logged and does not stop the start.
      if (refresh) recoverInterruptedInstalls();
    } catch (error) {
      log.warn("an interrupted install was not cleared up: %s", errorMessage(error));
    }
    ensureBundledPresent(this.#installed, { refresh });
    if (refresh) this.#guides.mergeAgentGuide();
    return this.#installed;
  }

  listSkillsPublic(): Skill[] {
    return listSkillsPublic(this.bootstrapSkills(), this.#registries.inForce());
  }

  listSkillsForSessionPublic(session: SkillSelection) {
    // The installed skills are passed without a bootstrap of their own, because listSkillsPublic
    // in the last argument performs it before the outer call begins.
    return listSkillsForSessionPublic(this.#installed, session, this.listSkillsPublic());
  }

  normalizeSessionSkillSelection(ids: readonly string[] | null, projectId: string): string[] | null {
    return this.bootstrapSkills().normalizeSessionSkillSelection(ids, projectId);
  }

  setSkillEnabled(id: string, enabled: boolean): Changed {
    // A mandatory skill can't be switched off, but a request to enable one passes.
    if (!enabled && isMandatorySkill(id)) return { ok: false, error: "MANDATORY_SKILL" };
    const entry = this.#installed.entry(id);
    if (!entry) return NOT_FOUND;
    this.#switch([id], enabled);
    this.#report(enabled ? "enable" : "disable", id, entry.installedVersion ?? null);
    return this.#changed();
  }

  /** Reads anew what the user has edited by hand, and puts the built-in skills back as they ship. */
  refreshSkillsConfig(): Changed {
    // The reread must come first, so that the bundled skills are checked against the edited state
    // and not the one held in memory.
    this.#installed.reread();
    ensureBundledPresent(this.#installed, { refresh: true });
    return this.#changed();
  }

  restoreBundledSkill(id: string): Changed {
    if (!PROTECTED_BUNDLED_IDS.has(id)) return PROTECTED;
    if (!this.#installed.shippedManifests().has(id)) return NOT_FOUND;
    installSkillsFromSource(this.#installed, [id]);
    return this.#changed();
  }

  async installFromRegistry(id: string, version?: string): Promise<Changed<{ id: string; version: string }>> {
    const entry = findRegistryEntry(await this.#registries.resolveRegistry(), id, version);
    if (!entry) return NOT_FOUND;
    const answer = await this.#install(entry, { requestedVersion: version ?? null });
    // A refusal from the install goes back unchanged. On success the id and version come from the
    // install, while the skill list is read after it.
    return answer.ok ? { ...answer, ...this.#changed() } : answer;
  }

  uninstallRemoteSkill(id: string): Changed {
    if (PROTECTED_BUNDLED_IDS.has(id)) return PROTECTED;
    const source = this.#installed.entry(id)?.source;
    // Skills of other sources count as not found here. The id is checked as well because #remove
    // turns it into the path of a folder to discard.
    if (!isSkillId(id) || (source !== "remote" && source !== "learned")) return NOT_FOUND;
    this.#remove(id);
    // Remembering the removal keeps syncServiceSkillPackages from installing a default skill
    // again.
    this.#noteUninstalled(id, true);
    this.#report("uninstall", id, null);
    return this.#changed();
  }

  async importWorkspaceSkill(source: string, projectId: string, unpackPackSkills: UnpackPackSkills) {
    const answer = await this.workspaceSkills.importWorkspaceSkillSource(source, projectId, unpackPackSkills);
    // A refused import leaves the guide alone. The answer is the importer's own and carries no
    // skill list from here.
    if (answer.ok) this.#guides.mergeAgentGuide();
    return answer;
  }

  /** Removes a skill only when the service that listed it answers now and lists it no longer, and no turn runs. */
  async checkRegistryUpdates(isTurnRunning = () => false): Promise<({ ok: true } & SkillCatalog) | Refusal> {
    const fetched = await this.#registries.fetchServiceRegistry();
    const registry = this.#registries.inForce();
    if (!registry) return { ...NOT_FOUND, detail: "Built-in skill directory not available" };
    // The turn check is called after the fetch has been awaited, so it tells about the moment of
    // removal, not of the request. A failed fetch prunes nothing, since silence from the service
    // doesn't prove a withdrawal.
    const pruned = fetched.ok && !isTurnRunning() ? this.#pruneDropped(registry) : [];
    // With something pruned, #changed also merges the guide; otherwise a plain listing is enough.
    const installed = pruned.length ? this.#changed().skills : this.listSkillsPublic();
    const updates = installed.filter(({ updateAvailable, canRestore }) => updateAvailable && !canRestore);
    // A bundled source gives serviceCatalog false and bundledCatalog true. A service registry with
    // the bundled supplement gives true for both. A missing service address does not count as a
    // failed service.
    const serviceCatalog = registry.sourceUrl !== BUNDLED_REGISTRY_SOURCE;
    return {
      ok: true,
      registryUrl: registry.sourceUrl,
      publisher: resolveLocalized(registry, "publisher", getActiveLocale()) || registry.publisher,
      fetchedAt: registry.fetchedAt,
      installed,
      available: listAvailableSkills(this.#installed, registry),
      updates,
      updatesCount: updates.length,
      pruned,
      categories: categoriesForRegistry(registry).map((category) => ({
        id: category.id,
        label: resolveLocalized(category, "label", getActiveLocale()) || category.label,
      })),
      remoteIndexes: [...registry.remoteIndexes],
      presets: this.#listSkillPresetsPublic(),
      featuredSkillIds: [...FEATURED_SKILL_IDS],
      bundledCatalog: !serviceCatalog || registry.bundledSupplement === true,
      serviceCatalog,
      serviceFailed: !fetched.ok && fetched.error !== "NO_SERVICE_URL",
    };
  }

  /**
   * Installs the service's default skills, keeps its skills current, and removes what it has withdrawn. For the scheduler
   * of updates, which calls it while no turn runs.
   */
  async syncServiceSkillPackages() {
    const fetched = await this.#registries.fetchServiceRegistry();
    // Without an answer from the service nothing is installed or removed, and the run counts as
    // skipped rather than failed.
    if (!fetched.ok) return { ok: true, skipped: true, reason: fetched.error } as const;
    const registry = this.#registries.inForce();
    if (registry) this.#pruneDropped(registry);
    const uninstalled = this.#installed.state.loadSkillsState().uninstalledIds ?? [];
    const done = { installed: [] as string[], updated: [] as string[], failed: [] as SkillFailure[] };
    for (const entry of fetched.registry.skills.filter(isInstallable)) {
      const present = this.#installed.readInstalledManifest(entry.id);
      // A present skill may be updated here if it was installed from remote, or if it is a default
      // skill of one of the listed source kinds.
      const isManaged =
        this.#installed.entry(entry.id)?.source === "remote" ||
        (entry.defaultEligible && [null, "tovix", "bundled-vendor"].includes(entry.sourceKind));
      // With 1.2.0 present and 1.3.0 offered, the comparison is above 0 and a managed skill is
      // due; with equal versions it is 0 and the skill is skipped. An absent skill is due only if
      // it is a default one that the user has not uninstalled.
      const isDue = present
        ? isManaged && compareSemver(entry.latestVersion, present.version) > 0
        : entry.defaultEligible && !uninstalled.includes(entry.id);
      if (!isDue) continue;
      const answer = await this.#install(entry, { reason: "auto-sync" });
      // The manifest was read before the install, so it still tells an update from a first
      // install.
      if (answer.ok) done[present ? "updated" : "installed"].push(entry.id);
      else done.failed.push({ ...answer, id: entry.id, name: nameOf(entry) });
    }
    const registryUrl = fetched.registry.sourceUrl;
    // The time is noted even if some skills failed; their failures are in the answer, whose ok is
    // then false.
    this.#note({ serviceSkillSyncAt: new Date().toISOString(), serviceSkillSyncSource: registryUrl });
    this.#guides.mergeAgentGuide();
    return { ok: done.failed.length === 0, registryUrl, ...done };
  }

  /**
   * Gives a new user the skills for office work, without a question that they could not judge yet. Whoever has decided
   * about them, or about one of them, keeps what they have. What fails is offered by the page.
   */
  async addStarterSkills(): Promise<void> {
    const { status, guidePreset } = this.getSkillPresetGuideState();
    const uninstalled = this.#installed.state.loadSkillsState().uninstalledIds ?? [];
    // One installed skill of the preset, or one that was uninstalled, counts as a decision. A
    // count of 0 falls through to the second test.
    const isKnown =
      guidePreset?.installedCount || guidePreset?.skillIds.some((id) => uninstalled.includes(id));
    if (status === "applied" || status === "dismissed" || isKnown) return;
    const answer = await this.applySkillPreset(GUIDE_PRESET_ID);
    // After a partial failure the status stays as it was. If it is null and the preset is
    // incomplete, shouldShow remains true.
    if (answer.ok && answer.failed.length === 0) this.setSkillPresetGuideStatus("applied");
  }

  getSkillPresetGuideState(): PresetGuide {
    const stored = this.#installed.state.loadSkillsState().meta?.skillPresetGuide;
    // The stored value may be missing or unknown; both become null, which means that no answer was
    // given.
    const status = GUIDE_STATUSES.find((known) => known === stored) ?? null;
    const guidePreset = this.#listSkillPresetsPublic().find(({ id }) => id === GUIDE_PRESET_ID) ?? null;
    const guidePresetComplete = guidePreset?.complete ?? false;
    // Any known status hides the guide, including "deferred", and so does a complete preset.
    const shouldShow = !guidePresetComplete && status === null;
    return { shouldShow, status, guidePresetId: GUIDE_PRESET_ID, guidePresetComplete, guidePreset };
  }

  setSkillPresetGuideStatus(wanted: string) {
    const status = GUIDE_STATUSES.find((known) => known === wanted);
    if (!status) return { ok: false, error: "INVALID_STATUS" } as const;
    this.#note({ skillPresetGuide: status });
    return { ok: true, status, guide: this.getSkillPresetGuideState() } as const;
  }

  /** A skill that fails does not stop the others. */
  async applySkillPreset(presetId: string): Promise<AppliedPreset | Refusal> {
    const preset = getPresetById(presetId);
    if (!preset) return NOT_FOUND;
    const registry = await this.#registries.resolveRegistry();
    // An id that the registry lacks yields an empty array, which flatMap drops: three ids with one
    // unknown leave two entries.
    const entries = preset.skillIds.flatMap((id) => findRegistryEntry(registry, id) ?? []);
    if (entries.length === 0) return { ok: false, error: "PRESET_EMPTY" };
    const installed: string[] = [];
    const failed: SkillFailure[] = [];
    // The filter finishes before the first install, so skills that are already present are neither
    // reinstalled nor listed as installed.
    for (const entry of entries.filter(({ id }) => !this.#installed.readInstalledManifest(id))) {
      const answer = await this.#install(entry, { presetId });
      if (answer.ok) installed.push(entry.id);
      else failed.push({ ...answer, id: entry.id, name: nameOf(entry) });
      // An install from the offline catalogue waits for nothing, and the page's requests must get their turn.
      await new Promise(setImmediate);
    }
    // Manifests are read again after the loop. If a was present, b installs and c fails, then
    // installed is [b], failed holds c, enabled is [a, b] and ok is true.
    const enabled = entries.map(({ id }) => id).filter((id) => this.#installed.readInstalledManifest(id));
    if (enabled.length > 0) this.#switch(enabled, true);
    const [presets, { skills }] = [this.#listSkillPresetsPublic(), this.#changed()];
    return { ok: enabled.length > 0, presetId, installed, enabled, failed, presets, skills };
  }

  #pruneDropped(registry: SkillRegistry): string[] {
    // A dropped id is removed only if its skill came from remote and the registry in force has no
    // entry for it, so one that is still offered there stays.
    const pruned = this.#registries
      .droppedIds()
      .filter((id) => this.#installed.entry(id)?.source === "remote" && !findRegistryEntry(registry, id));
    for (const id of pruned) this.#remove(id);
    // The dropped ids are forgotten after the removals, including those that the filter kept.
    this.#registries.forgetDropped();
    return pruned;
  }

  #listSkillPresetsPublic() {
    const isInstalled = (id: string) => this.#installed.readInstalledManifest(id) !== null;
    return listPresetProgress(isInstalled, (id) => this.#installed.isSkillEnabled(id));
  }

  async #install(entry: SkillRegistryEntry, metadata: LooseRecord) {
    // This has to be read before the install. Afterwards a manifest exists in either case, and a
    // first install would be reported as an update.
    const isUpdate = this.#installed.readInstalledManifest(entry.id) !== null;
    const answer = await installFromRegistryEntry(this.#installed, entry, this.#neighbours.proxyAwareFetch);
    if (!answer.ok) return answer;
    // Installing a skill withdraws an earlier note of its removal, so a later sync treats it like
    // any other.
    this.#noteUninstalled(entry.id, false);
    this.#report(isUpdate ? "update" : "install", answer.id, answer.version, metadata);
    return answer;
  }

  #switch(ids: readonly string[], enabled: boolean): void {
    this.#installed.state.update(({ skills }) => {
      // The spread keeps the other fields of an entry. An id without an entry gets one that holds
      // just the switch.
      for (const id of ids) skills[id] = { ...skills[id], enabled };
    });
  }

  /** The state first: a folder that it does not name is no skill. */
  #remove(id: string): void {
    this.#installed.state.update(({ skills }) => void delete skills[id]);
    discardFolder(installedSkillDir(id));
  }

  /** A default skill that the user has removed does not come back by itself. */
  #noteUninstalled(id: string, isGone: boolean): void {
    const known = this.#installed.state.loadSkillsState().uninstalledIds ?? [];
    // Nothing is written when the list already agrees, which also keeps an id from being added
    // twice.
    if (known.includes(id) === isGone) return;
    this.#installed.state.update((state) => {
      state.uninstalledIds = isGone ? [...known, id] : known.filter((other) => other !== id);
    });
  }

  #note(meta: Record<string, string>): void {
    this.#installed.state.update((state) => {
      // Keys that are not named here survive, so the sync stamps and the guide status don't
      // overwrite each other.
      state.meta = { ...state.meta, ...meta };
    });
  }

  #changed() {
    // The guide is merged before the list is built, so a caller that receives the list can rely on
    // the merge having run.
    this.#guides.mergeAgentGuide();
    return { ok: true as const, skills: this.listSkillsPublic() };
  }

  #report(
    eventType: SkillEvent["eventType"],
    skillId: string,
    skillVersion: string | null,
    metadata = {},
  ): void {
    // The report is not awaited, so a slow service doesn't delay the change. The catch is needed
    // because a rejection would otherwise go unhandled.
    this.#neighbours
      .reportSkillEvent({ eventType, skillId, skillVersion, metadata })
      .catch((error) => log.warn("[skills-report] %s", errorMessage(error)));
  }
}
