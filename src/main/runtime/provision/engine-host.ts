/*
 * Builds one runner pool and one settings refresh, and binds them with the neighbours' services
 * into the object through which turns reach the engine. Pool and preparation work with the same
 * `services`; the context adds the lookups of sessions and projects and the pool itself. Most of
 * what is returned only passes its arguments on with that shared state. Preparing a runner and
 * warming one up also wait for the search path first.
 */
import { buildAgentBasePersona, buildAgentSubagentPersona } from "../../skills/index.ts";
import {
  applyLiveEnvToPool,
  buildLiveEngineEnvPatch,
  readProbeText,
  refreshPreparedRuntimeForTurn,
  SessionRunnerPool,
  terminateIdleRunners,
} from "../pool/index.ts";
import { RemoteConfigRefresh } from "./config-refresh.ts";
import { ensureSessionRunner } from "./ensure-runner.ts";
import { applyPermissionModeLive, type RunnerChangeOptions, withRunnerChange } from "./runner-change.ts";
import { diagnoseSendBlocker } from "./send-blocker.ts";
import type { EngineNeighbours, EnsuredRunner, EnsureRunnerOptions, PreparationContext } from "./types.ts";

/**
 * `pool` and `services` are not asked of the caller, since they are built here from the
 * neighbours.
 */
export interface EngineHostOptions
  extends Pick<PreparationContext, "sessions" | "projects" | "bindRunner" | "isOpenTurn"> {
  readonly neighbours: EngineNeighbours;
}

/** The engine as the application and its turns use it: the runners, and what has to be asked before a send. */
export type EngineHost = ReturnType<typeof createEngineHost>;

export function createEngineHost({ neighbours, ...surroundings }: EngineHostOptions) {
  const remoteConfig = new RemoteConfigRefresh(neighbours);
  // The arrow keeps `this`: handed over bare, the method would lose its private fields. All
  // callers go to the same instance, without which they could not share a running refresh.
  const refreshRemoteConfigForSend: RemoteConfigRefresh["refresh"] = (options) =>
    remoteConfig.refresh(options);
  // The neighbours are spread first, so the three entries after them win over any of the same
  // name.
  const services = {
    ...neighbours,
    buildAgentBasePersona,
    buildAgentSubagentPersona,
    refreshRemoteConfigForSend,
  };
  const pool = new SessionRunnerPool(services);
  const context = { ...surroundings, pool, services };

  return {
    pool,
    refreshRemoteConfigForSend,
    diagnoseSendBlocker: (sessionId: string, options?: Parameters<typeof diagnoseSendBlocker>[2]) =>
      diagnoseSendBlocker(context, sessionId, options),
    async ensureSessionRunner(sessionId: string, options?: EnsureRunnerOptions): Promise<EnsuredRunner> {
      // `ensureSessionRunner` is synchronous and can't wait for anything itself, so the search has
      // to be over before it is called.
      await pool.findSearchPath();
      return ensureSessionRunner(context, sessionId, options);
    },
    /** Spares the conversation's first prompt the engine's start. Starts no engine session. */
    async warmUpSession(sessionId: string): Promise<void> {
      // Whatever would block a send ends the warm-up quietly, before any runner is prepared.
      if (diagnoseSendBlocker(context, sessionId)) return;
      await pool.findSearchPath();
      // Without `spawn` the runner is only prepared lazily; the start is left to the pool's
      // `warmUp`. A refusal is not reported here.
      if (ensureSessionRunner(context, sessionId).runner) await pool.warmUp(sessionId);
    },
    refreshPreparedRuntimeForTurn: (sessionId: string) => refreshPreparedRuntimeForTurn(pool, sessionId),
    readProbeText: (sessionId: string) => readProbeText(sessionId, services),
    applyPermissionModeLive: (modeId: unknown) => applyPermissionModeLive(context, modeId),
    withRunnerChange: <Answer extends { readonly ok: boolean }>(
      change: () => Answer | Promise<Answer>,
      options?: RunnerChangeOptions,
    ) => withRunnerChange(pool, services, change, options),
    buildLiveEngineEnvPatch: () => buildLiveEngineEnvPatch(services),
    applyLiveEnvToPool: (patch: Readonly<Record<string, string>>) => applyLiveEnvToPool(pool, patch),
    terminateIdleRunners: () => terminateIdleRunners(pool),
  };
}
