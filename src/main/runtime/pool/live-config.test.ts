/*
 * Checks which runners are ended when settings change, on a small pool kept in memory. Terminating
 * a session takes its id out of the pool, so the ids that remain show which runners were spared.
 */
import { expect, test } from "vitest";
import {
  applyLiveEnvToPool,
  refreshPreparedRuntimeForTurn,
  reloadSkillsForIdleRunners,
  terminateIdleRunners,
} from "./live-config.ts";

/** One runner of each kind, none of which takes changes while it runs. */
function poolOf(states: Record<string, { alive: boolean; busy: boolean }>) {
  // Each pool has its own set, so ending a runner in one test leaves the shared states whole for
  // the next pool.
  const ids = new Set(Object.keys(states));
  return {
    getSessionIds: () => [...ids],
    get: (id: string) => {
      const state = ids.has(id) && states[id];
      if (!state) return null;
      return {
        isAlive: () => state.alive,
        isBusy: () => state.busy,
        updateEnvironmentVariables: () => false,
        reloadSkills: () => false,
      };
    },
    terminateSession: (id: string) => void ids.delete(id),
  };
}

const states = {
  busy: { alive: true, busy: true },
  idle: { alive: true, busy: false },
  down: { alive: false, busy: false },
};

test("changed settings end idle engines and no others", async () => {
  const pool = poolOf(states);
  // Both living runners refuse the settings. The dead one was never asked, so it is in neither
  // list.
  expect(applyLiveEnvToPool(pool, {})).toEqual({ applied: [], failed: ["busy", "idle"] });
  expect(terminateIdleRunners(pool)).toEqual({ terminated: ["idle"] });
  expect(pool.getSessionIds()).toEqual(["busy", "down"]);
  // Needs a new pool, because the idle runner is already gone from the first one.
  expect(await reloadSkillsForIdleRunners(poolOf(states))).toEqual({ reloaded: [], restarted: ["idle"] });
});

test("a turn's runtime is renewed before the turn, never under it", () => {
  const pool = poolOf(states);
  expect(() => refreshPreparedRuntimeForTurn(pool, "busy")).toThrow("RUNNER_ALREADY_BUSY_BEFORE_DISPATCH");
  // With no runner there is nothing to end, and that counts as refreshed too.
  expect(refreshPreparedRuntimeForTurn(pool, "none")).toEqual({ refreshed: true, sessionId: "none" });
  refreshPreparedRuntimeForTurn(pool, "idle");
  expect(pool.getSessionIds()).toEqual(["busy", "down"]);
});
