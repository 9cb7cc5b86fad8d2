import { toEngineEnv } from "../../config/index.ts";
import type { ModelEnvironment } from "../../models/index.ts";

/*
 * A running engine keeps the settings that it was started with. After a change its idle runners end, and the next
 * turn of each conversation starts one with the new settings. A turn that runs is never disturbed.
 */

type Awaitable<Value> = Value | Promise<Value>;

/** A runner as far as changed settings concern it. */
export interface ConfigurableRunner {
  isAlive(): boolean;
  isBusy(): boolean;
  /** True when the running engine took them. */
  updateEnvironmentVariables(env: Readonly<Record<string, string>>): boolean;
  reloadSkills(): Awaitable<boolean>;
}

export interface ConfigurablePool {
  getSessionIds(): string[];
  get(sessionId: string): ConfigurableRunner | null;
  terminateSession(sessionId: string): void;
}

/** What changed settings mean for a running engine. */
export function buildLiveEngineEnvPatch(services: ModelEnvironment): Record<string, string> {
  return {
    ...toEngineEnv(services.resolveTovixEnv()),
    ...services.getSearchSpawnEnv(),
    ...services.getMediaProviderSpawnEnv(),
  };
}

/** Offers new settings to every engine that runs. What to do with those that refuse is the caller's decision. */
export function applyLiveEnvToPool(
  pool: ConfigurablePool,
  patch: Readonly<Record<string, string>>,
): { applied: string[]; failed: string[] } {
  const alive = pool.getSessionIds().filter((sessionId) => pool.get(sessionId)?.isAlive());
  const applied = alive.filter((sessionId) => pool.get(sessionId)?.updateEnvironmentVariables(patch));
  return { applied, failed: alive.filter((sessionId) => !applied.includes(sessionId)) };
}

export function terminateIdleRunners(pool: ConfigurablePool): { terminated: string[] } {
  const terminated = idleSessions(pool);
  for (const sessionId of terminated) pool.terminateSession(sessionId);
  return { terminated };
}

/** Has the conversation's next turn start on an engine that knows what was installed for it. */
export function refreshPreparedRuntimeForTurn(
  pool: ConfigurablePool,
  sessionId: string,
): { refreshed: true; sessionId: string } {
  const runner = pool.get(sessionId);
  if (runner?.isBusy()) throw new Error("RUNNER_ALREADY_BUSY_BEFORE_DISPATCH");
  if (runner?.isAlive()) pool.terminateSession(sessionId);
  return { refreshed: true, sessionId };
}

export async function reloadSkillsForIdleRunners(
  pool: ConfigurablePool,
): Promise<{ reloaded: string[]; restarted: string[] }> {
  const reloaded: string[] = [];
  const restarted: string[] = [];
  for (const sessionId of idleSessions(pool)) {
    const runner = pool.get(sessionId);
    if (await runner?.reloadSkills()) reloaded.push(sessionId);
    else if (!runner?.isBusy()) {
      pool.terminateSession(sessionId);
      restarted.push(sessionId);
    }
  }
  return { reloaded, restarted };
}

function idleSessions(pool: ConfigurablePool): string[] {
  return pool.getSessionIds().filter((sessionId) => {
    const runner = pool.get(sessionId);
    return runner?.isAlive() && !runner.isBusy();
  });
}
