import type { LooseRecord } from "../values/index.ts";
import { call, callPacked, plain } from "./member.ts";
import type { Canceled, IpcResult, Refusal } from "./result.ts";

/** What the page shows of any skill. The texts are in the language of the interface. */
interface SkillCard {
  id: string;
  name: string;
  description: string;
  changelog: string;
  /** "bundled", "remote" (from a registry), "learned" (written by the agent, or imported) or "local". */
  source: string;
  enabled: boolean;
  canDisable: boolean;
  canRestore: boolean;
  canUninstall: boolean;
  category: string | null;
  categoryLabel: string | null;
  capabilityLayer: string;
  capability: Readonly<LooseRecord> | null;
  riskLevel: string;
  defaultEligible: boolean;
  featured: boolean;
}

/** A skill that is installed. */
export interface Skill extends SkillCard {
  version: string;
  /** Null, like `updateAvailable`, for a skill that no registry lists. */
  latestVersion: string | null;
  updateAvailable: boolean | null;
  permissions: { network: boolean; filesystem: string; subprocess: boolean };
  requiredRuntimePacks: string[];
  platformMandatory: boolean;
  origin: string;
  workspaceOnly: boolean;
  /** The workspaces that have it although it is off for all others. */
  workspaceIds: string[];
}

/** A skill of the registry that is not installed. */
export interface AvailableSkill extends SkillCard {
  version: null;
  latestVersion: string;
  updateAvailable: false;
  permissions: { network: boolean; filesystem: string };
  minAppVersion: string | null;
  canInstall: true;
  compatible: boolean;
  publisher: string | null;
  sourceType: "github" | "zip";
}

export interface PresetProgress {
  id: string;
  skillIds: string[];
  total: number;
  installedCount: number;
  enabledCount: number;
  /** All of its skills are installed and enabled. */
  complete: boolean;
}

/** What can be installed and what is newer than what is installed. */
export interface SkillCatalog {
  registryUrl: string;
  publisher: string;
  fetchedAt: string | null;
  installed: Skill[];
  available: AvailableSkill[];
  updates: Skill[];
  updatesCount: number;
  /** The skills that this check removed, since the service no longer lists them. */
  pruned: string[];
  categories: { id: string; label: string }[];
  /** Links to catalogues of others (`name`, `description`, `url`), as the registry gives them: unchecked. */
  remoteIndexes: LooseRecord[];
  presets: PresetProgress[];
  featuredSkillIds: string[];
  /** Some or all of it is from the registry that ships. */
  bundledCatalog: boolean;
  serviceCatalog: boolean;
  /** The service was asked and gave no catalogue: what is listed may be out of date. */
  serviceFailed?: boolean;
}

export type PresetGuideStatus = "applied" | "dismissed" | "deferred";

export interface PresetGuide {
  shouldShow: boolean;
  status: PresetGuideStatus | null;
  guidePresetId: string;
  guidePresetComplete: boolean;
  guidePreset: PresetProgress | null;
}

export type SkillFailure = { id: string; name: string } & Pick<Refusal, "error" | "params" | "detail">;

/** `ok` is true when at least one skill of the preset ended enabled. */
export interface AppliedPreset {
  ok: boolean;
  presetId: string;
  installed: string[];
  enabled: string[];
  failed: SkillFailure[];
  presets: PresetProgress[];
  skills: Skill[];
}

/** The skills among which a conversation chooses, without those that every conversation has. */
export interface SessionSkills {
  sessionId: string;
  /** Whether the conversation has a choice of its own. */
  customized: boolean;
  /** What is in force, with the skills that every conversation has. */
  effectiveIds: string[];
  skills: {
    id: string;
    name: string | null;
    description: string | null;
    category: string | null;
    categoryLabel: string | null;
    source: string | null;
    origin: string | null;
    workspaceOnly: boolean;
    globallyEnabled: boolean;
    sessionEnabled: boolean;
  }[];
}

type Changed<Fields extends object = object> = IpcResult<{ skills: Skill[] } & Fields>;

const packId = (id: string) => [{ id }] as const;

/** Every change of the installed skills refuses with "BUSY" while any conversation is being answered. */
export const skillMembers = {
  listSkills: call<IpcResult<{ skills: Skill[] }>>("skills:list"),
  setSkillEnabled: callPacked<[id: string, enabled: boolean], Changed>("skills:set-enabled").as(
    (id, enabled) => [{ id, enabled }],
  ),
  refreshSkills: call<Changed>("skills:refresh"),
  restoreBundledSkill: callPacked<[id: string], Changed>("skills:restore-bundled").as(packId),
  checkSkillUpdates: call<IpcResult<SkillCatalog>>("skills:check-updates"),
  /** Without a version the latest one. */
  installSkill: callPacked<[id: string, version?: string], Changed<{ id: string; version: string }>>(
    "skills:install",
  ).as((id, version) => [{ id, version }]),
  updateSkill: callPacked<[id: string], Changed<{ id: string; version: string }>>("skills:update").as(packId),
  uninstallSkill: callPacked<[id: string], Changed>("skills:uninstall").as(packId),
  /** Asks for a folder or a package. */
  importWorkspaceSkill: call<IpcResult<{ id: string }> | Canceled>("skills:import-workspace"),
  applySkillPreset: callPacked<[id: string], AppliedPreset | Refusal>("skills:apply-preset").as(packId),
  getSkillPresetGuide: call<IpcResult<{ guide: PresetGuide }>>("skills:get-preset-guide"),
  setSkillPresetGuideStatus: callPacked<
    [status: PresetGuideStatus],
    IpcResult<{ status: PresetGuideStatus; guide: PresetGuide }, "INVALID_STATUS">
  >("skills:set-preset-guide-status").as((status) => [{ status }]),

  getSessionSkills: call<[sessionId: string], IpcResult<SessionSkills, "SESSION_ID_REQUIRED" | "NOT_FOUND">>(
    "session:get-skills",
    plain,
  ),
  /** Null lets the conversation follow the global choice. */
  setSessionSkills: callPacked<
    [sessionId: string, enabledSkillIds: readonly string[] | null],
    IpcResult<SessionSkills, "SESSION_ID_REQUIRED" | "NOT_FOUND" | "BUSY">
  >("session:set-skills").as((sessionId, enabledSkillIds) => [{ sessionId, enabledSkillIds }]),
};
