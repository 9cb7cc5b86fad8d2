/*
 * Shapes skills for display in three lists: those installed, those that could be installed, and
 * those of one conversation. The first two combine local manifests or state with registry entries
 * and choose texts for the active locale. The third takes public skills such as the first list
 * yields and adds what the conversation has selected.
 */
import type { AvailableSkill, SessionSkills, Skill } from "../../../shared/channels/index.ts";
import { textOrder } from "../../../shared/values/index.ts";
import {
  type InstalledSkill,
  type InstalledSkills,
  isSessionSkillCustomized,
  isSkillEnabledForProject,
  type SkillSelection,
} from "../installed/index.ts";
import {
  compareSemver,
  isAppVersionCompatible,
  isMandatorySkill,
  PROTECTED_BUNDLED_IDS,
  resolveLocalized,
  uniqueStrings,
} from "../manifest/index.ts";
import { getActiveLocale } from "../personas/index.ts";
import {
  FEATURED_SKILL_IDS,
  findRegistryEntry,
  type SkillRegistry,
  type SkillRegistryEntry,
} from "../registry/index.ts";

/** The built-in skills first, in their order. */
export function listSkillsPublic(installed: InstalledSkills, registry: SkillRegistry | null): Skill[] {
  const locale = getActiveLocale();
  const builtIn = [...PROTECTED_BUNDLED_IDS];
  // With three built-in skills they get places 0 to 2 and all others 3. Sorting is stable, so the
  // others keep the order they came in.
  const place = ({ id }: InstalledSkill) => (builtIn.includes(id) ? builtIn.indexOf(id) : builtIn.length);
  return installed
    .all()
    .sort((one, other) => place(one) - place(other))
    .map((skill) => skillToPublic(installed, skill, findRegistryEntry(registry, skill.id), locale));
}

function skillToPublic(
  installed: InstalledSkills,
  { id, manifest }: InstalledSkill,
  listed: SkillRegistryEntry | undefined,
  locale: string,
): Skill {
  const state = installed.entry(id);
  // Without a recorded source, a registry entry with the same id is enough to make the skill
  // remote.
  const source = state?.source ?? (listed ? "remote" : "local");
  // Only a remote skill takes its texts from the registry; a local one that shares an id with an
  // entry keeps its own.
  const named = source === "remote" && listed ? listed : manifest;
  // The version recorded at installation goes before the manifest's. "0.0.0" makes a listed 1.0.0
  // count as an update.
  const version = state?.installedVersion ?? manifest.version ?? "0.0.0";
  const origin = manifest.origin ?? (installed.isWorkspaceSkill(id) ? "workspace" : "platform");
  const workspaceOnly = manifest.workspaceOnly === true || origin === "workspace";
  // A permission the manifest does not mention counts as not requested.
  const { network = false, filesystem = "none", subprocess = false } = manifest.permissions ?? {};
  // The registry facts come first, so the fields below win over them. `updateAvailable` is null
  // for an unlisted skill, where nothing can be compared, and false for one that is current.
  // `subprocess` may be the word "none", which is truthy and so needs its own test. A workspace
  // skill shows the category "workspace" whatever the registry says.
  return {
    ...registryFacts(listed, locale),
    id,
    name: resolveLocalized(named, "name", locale) || named.name || id,
    description: resolveLocalized(named, "description", locale) || named.description || "",
    version,
    latestVersion: listed?.latestVersion ?? null,
    updateAvailable: listed ? compareSemver(listed.latestVersion, version) > 0 : null,
    source,
    enabled: installed.isSkillEnabled(id),
    permissions: { network, filesystem, subprocess: Boolean(subprocess) && subprocess !== "none" },
    requiredRuntimePacks: uniqueStrings(manifest.requiredRuntimePacks),
    canDisable: !isMandatorySkill(id),
    platformMandatory: isMandatorySkill(id),
    canRestore: PROTECTED_BUNDLED_IDS.has(id),
    canUninstall: source === "remote" || source === "learned",
    category: workspaceOnly ? "workspace" : (listed?.category ?? manifest.category ?? null),
    categoryLabel:
      resolveLocalized(workspaceOnly ? manifest : (listed ?? manifest), "categoryLabel", locale) || null,
    capability: listed ? { ...listed.capability } : (manifest.capability ?? null),
    origin,
    workspaceOnly,
    workspaceIds: (state?.enabledProjectIds ?? []).filter((id) => isSkillEnabledForProject(state, id)),
  };
}

/**
 * A skill without an entry counts as core, low in risk and not recommended.
 */
function registryFacts(entry: SkillRegistryEntry | undefined, locale: string) {
  return {
    changelog: resolveLocalized(entry, "changelog", locale),
    capabilityLayer: entry?.capabilityLayer ?? "core",
    riskLevel: entry?.riskLevel ?? "low",
    defaultEligible: entry?.defaultEligible ?? false,
    featured: entry?.featured ?? false,
  };
}

/**
 * Built-in skills are refused whatever their version, so a registry entry cannot offer one for
 * installation.
 */
export const isInstallable = ({ id, minAppVersion }: SkillRegistryEntry): boolean =>
  !PROTECTED_BUNDLED_IDS.has(id) && isAppVersionCompatible(minAppVersion);

/** What can be installed and is not: the recommended first, then by name. */
export function listAvailableSkills(installed: InstalledSkills, registry: SkillRegistry): AvailableSkill[] {
  const locale = getActiveLocale();
  const compareNames = textOrder(locale);
  // Any one of the three marks gives rank 0; names decide only within a rank.
  const rank = ({ id, featured, defaultEligible }: AvailableSkill) =>
    featured || defaultEligible || FEATURED_SKILL_IDS.includes(id) ? 0 : 1;
  // `filter` and `map` build new arrays, so the sort leaves the registry's own order alone.
  return registry.skills
    .filter(
      (entry) => entry.displayInCatalog && isInstallable(entry) && !installed.readInstalledManifest(entry.id),
    )
    .map((entry) => availableSkillToPublic(entry, locale))
    .sort((one, other) => rank(one) - rank(other) || compareNames(one.name, other.name));
}

/**
 * An empty translation also falls back to the entry's plain name.
 */
export const nameOf = (entry: SkillRegistryEntry, locale: string = getActiveLocale()): string =>
  resolveLocalized(entry, "name", locale) || entry.name;

function availableSkillToPublic(entry: SkillRegistryEntry, locale: string): AvailableSkill {
  const { id, latestVersion, minAppVersion, category, publisher, sourceType } = entry;
  // `compatible` and `canInstall` are constants that hold only because the caller has filtered
  // with `isInstallable`; an unfiltered entry would be shown wrongly. Nothing is installed yet, so
  // there is no version and no update. The permissions are fixed too, not read from the entry. A
  // missing description gives way to the changelog.
  return {
    ...registryFacts(entry, locale),
    ...{ id, latestVersion, minAppVersion, category, publisher, sourceType },
    name: nameOf(entry, locale),
    description: resolveLocalized(entry, "description", locale) || entry.description || entry.changelog,
    categoryLabel: resolveLocalized(entry, "categoryLabel", locale) || null,
    capability: { ...entry.capability },
    version: null,
    source: "remote",
    enabled: false,
    canDisable: false,
    canRestore: false,
    canUninstall: false,
    canInstall: true,
    updateAvailable: false,
    compatible: true,
    permissions: { network: true, filesystem: "none" },
  };
}

export function listSkillsForSessionPublic(
  installed: InstalledSkills,
  session: SkillSelection,
  skills: readonly Skill[],
): Omit<SessionSkills, "sessionId"> {
  const effectiveIds = installed.resolveSessionSkillIds(session);
  // Mandatory skills are left out of `skills` but not filtered from `effectiveIds`, so the ids may
  // name more than the list shows. A skill enabled globally but not selected here has
  // `globallyEnabled` true and `sessionEnabled` false.
  return {
    customized: isSessionSkillCustomized(session),
    effectiveIds,
    skills: skills
      .filter(({ platformMandatory }) => !platformMandatory)
      .map(({ id, name, description, category, categoryLabel, source, origin, workspaceOnly, enabled }) => ({
        ...{ id, name, description, category, categoryLabel, source, origin, workspaceOnly },
        globallyEnabled: enabled,
        sessionEnabled: effectiveIds.includes(id),
      })),
  };
}
