import { recordDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** How freely the agent may act in a workspace, from looking only to full autonomy. */
export type PermissionModeId = "plan" | "ask" | "full";

export interface PermissionMode {
  id: PermissionModeId;
  label: string;
  description: string;
}

export const PERMISSION_MODES: readonly PermissionMode[] = [
  {
    id: "plan",
    label: "Plan",
    description:
      "Read-only: analyze the workspace and propose a plan without changing files or running commands.",
  },
  {
    id: "ask",
    label: "Ask",
    description:
      "Works automatically inside this workspace; only confirms risky commands (delete/push/publish) and changes outside the workspace. Reading and research stay automatic.",
  },
  {
    id: "full",
    label: "Auto",
    description:
      "Full autonomy: edits files and runs commands without asking; still confirms a few irreversible disasters (wiping root/home, formatting disks). Use only in trusted workspaces.",
  },
];

export const DEFAULT_MODE: PermissionModeId = "ask";

/** Ids of earlier versions. Only the former full access keeps it: no upgrade may grant more than was chosen. */
export const LEGACY_MODE_MAP: ReadonlyMap<unknown, PermissionModeId> = new Map([
  ["bypassPermissions", "full"],
  ["auto", "ask"],
  ["acceptEdits", "ask"],
  ["dontAsk", "ask"],
  ["default", "ask"],
]);

/** As a conversation's own choice these former ids follow the global one. */
export const INHERIT_LEGACY_SESSION_MODES: ReadonlySet<unknown> = new Set([
  "auto",
  "acceptEdits",
  "dontAsk",
  "default",
]);

/** What a stored or requested choice of a conversation means: remove it, take it, or refuse it. */
export type SessionModeChoice =
  { kind: "inherit" } | { kind: "mode"; modeId: PermissionModeId } | { kind: "rejected" };

export type SetModeResult =
  { ok: true; activeModeId: PermissionModeId; label: string } | { ok: false; error: "NOT_FOUND" };

export interface PermissionOverview {
  activeModeId: PermissionModeId;
  modes: PermissionMode[];
}

export interface SessionPermissionOverview {
  /** The conversation's own choice, or null when it follows the global one. */
  modeId: PermissionModeId | null;
  effectiveModeId: PermissionModeId;
  inherited: boolean;
  globalModeId: PermissionModeId;
  hasGrants: boolean;
  modes: PermissionMode[];
}

type SessionWithMode = { permissionModeId?: unknown; permissionGrants?: object } | null | undefined;

const stored = recordDocument(() => userDataPath("permission-settings.json"));

let cached: PermissionModeId | undefined;

export function isValidMode(id: unknown): id is PermissionModeId {
  return PERMISSION_MODES.some((mode) => mode.id === id);
}

export function getActivePermissionMode(): PermissionModeId {
  cached ??= migrateMode(stored.readOr({}).activeModeId);
  return cached ?? DEFAULT_MODE;
}

/** Throws when the choice cannot be stored; the former mode then stays in force. */
export function setActivePermissionMode(id: unknown): SetModeResult {
  const mode = PERMISSION_MODES.find((candidate) => candidate.id === id);
  if (!mode) return { ok: false, error: "NOT_FOUND" };
  stored.write({ activeModeId: mode.id });
  cached = mode.id;
  return { ok: true, activeModeId: mode.id, label: mode.label };
}

export function listPermissionsPublic(): PermissionOverview {
  return { activeModeId: getActivePermissionMode(), modes: listModes() };
}

export function normalizeSessionPermissionMode(value: unknown): SessionModeChoice {
  if (value === undefined || value === null || value === "" || value === "inherit")
    return { kind: "inherit" };
  if (INHERIT_LEGACY_SESSION_MODES.has(value)) return { kind: "inherit" };
  const modeId = migrateMode(value);
  return modeId ? { kind: "mode", modeId } : { kind: "rejected" };
}

export function resolveSessionPermissionMode(session?: SessionWithMode): PermissionModeId {
  return ownMode(session) ?? getActivePermissionMode();
}

export function listSessionPermissionsPublic(session?: SessionWithMode): SessionPermissionOverview {
  const modeId = ownMode(session);
  const globalModeId = getActivePermissionMode();
  return {
    modeId,
    effectiveModeId: modeId ?? globalModeId,
    inherited: modeId === null,
    globalModeId,
    hasGrants: Object.keys(session?.permissionGrants ?? {}).length > 0,
    modes: listModes(),
  };
}

function ownMode(session: SessionWithMode): PermissionModeId | null {
  const choice = normalizeSessionPermissionMode(session?.permissionModeId);
  return choice.kind === "mode" ? choice.modeId : null;
}

function migrateMode(id: unknown): PermissionModeId | undefined {
  return isValidMode(id) ? id : LEGACY_MODE_MAP.get(id);
}

function listModes(): PermissionMode[] {
  return PERMISSION_MODES.map((mode) => ({ ...mode }));
}
