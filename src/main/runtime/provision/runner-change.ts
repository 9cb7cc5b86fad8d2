import {
  listPermissionsPublic,
  normalizeSessionPermissionMode,
  type PermissionOverview,
  setActivePermissionMode,
} from "../../preferences/index.ts";
import {
  applyLiveEnvToPool,
  buildLiveEngineEnvPatch,
  type ConfigurablePool,
  type PoolServices,
  reloadSkillsForIdleRunners,
  terminateIdleRunners,
} from "../pool/index.ts";
import type { PreparationContext } from "./types.ts";

export interface RunnerChangeOptions {
  /** False for changes that no running engine could take. */
  readonly liveEnv?: boolean;
  /** With `liveEnv` false: only the skills have changed. */
  readonly reloadSkills?: boolean;
}

type Refused<Code extends string> = { readonly ok: false; readonly error: Code };

export function isSessionBusy(pool: ConfigurablePool, sessionId: string): boolean {
  return pool.get(sessionId)?.isBusy() ?? false;
}

export function anyRunnerBusy(pool: ConfigurablePool): boolean {
  return pool.getSessionIds().some((sessionId) => isSessionBusy(pool, sessionId));
}

/** Changes the global permission mode. Conversations with a mode of their own keep it. */
export function applyPermissionModeLive(
  { pool, sessions }: Pick<PreparationContext, "pool" | "sessions">,
  modeId: unknown,
): ({ readonly ok: true } & PermissionOverview) | Refused<"BUSY" | "NOT_FOUND"> {
  if (anyRunnerBusy(pool)) return { ok: false, error: "BUSY" };
  const stored = setActivePermissionMode(modeId);
  if (!stored.ok) return stored;
  pool.applyPermissionMode(stored.activeModeId, (sessionId) => {
    const own = normalizeSessionPermissionMode(sessions.findById(sessionId)?.permissionModeId);
    return own.kind !== "mode";
  });
  return { ok: true, ...listPermissionsPublic() };
}

/**
 * Changes settings that the engine reads at its start only. Refuses while a turn runs; after the change the idle
 * runners end, so that the next turn of each conversation has the new settings.
 */
export async function withRunnerChange<Answer extends { readonly ok: boolean }>(
  pool: ConfigurablePool,
  services: PoolServices,
  change: () => Answer | Promise<Answer>,
  { liveEnv = true, reloadSkills = false }: RunnerChangeOptions = {},
): Promise<Answer | Refused<"BUSY">> {
  if (anyRunnerBusy(pool)) return { ok: false, error: "BUSY" };
  const answer = await change();
  if (!answer.ok) return answer;
  if (liveEnv) {
    const { failed } = applyLiveEnvToPool(pool, buildLiveEngineEnvPatch(services));
    // A turn may have begun while the change was made.
    for (const sessionId of failed.filter((id) => !isSessionBusy(pool, id))) pool.terminateSession(sessionId);
  } else if (reloadSkills) await reloadSkillsForIdleRunners(pool);
  else terminateIdleRunners(pool);
  return answer;
}
