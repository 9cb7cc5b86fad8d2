import type { LooseRecord } from "../values/index.ts";
import { call, callPacked, plain } from "./member.ts";
import type { Canceled, IpcResult, Refusal } from "./result.ts";

export interface Skill {
  id: string;
  name: string;
  description: string;
  version: string;
  latestVersion: string;
  source: string;
  enabled: boolean;
  permissions: { network: boolean; filesystem: string; subprocess: boolean };
  requiredRuntimePacks: string[];
  canDisable: boolean;
  canRestore: boolean;
  canUninstall: boolean;
  platformMandatory: boolean;
  updateAvailable: boolean;
  category: string;
  categoryLabel: string;
  origin?: string;
  workspaceOnly: boolean;
  [field: string]: unknown;
}

/** What can be installed and what is newer than what is installed. */
export interface SkillCatalog {
  installed: Skill[];
  available: Skill[];
  updates: Skill[];
  updatesCount: number;
  presets: LooseRecord[];
  featuredSkillIds: string[];
  [field: string]: unknown;
}

export type PresetGuideStatus = "applied" | "dismissed" | "deferred";

export interface PresetGuide {
  shouldShow: boolean;
  status: PresetGuideStatus | null;
  guidePresetId: string;
  guidePresetComplete: boolean;
  guidePreset: LooseRecord | null;
}

/** `ok` is true when at least one skill of the preset ended enabled. */
export interface AppliedPreset {
  ok: boolean;
  presetId: string;
  installed: string[];
  enabled: string[];
  failed: { id: string; error: string }[];
  presets: LooseRecord[];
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
