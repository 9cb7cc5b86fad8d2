/*
 * Gathers what the page needs to draw itself into one object. `readFullState` passes live state
 * from the context, plus the engine path, models and permissions, to `buildFullStateSnapshot`,
 * then adds runtime entries for conversations with lost turns and lays its own fields over the
 * result. It keeps nothing between calls, so the engine is looked up afresh each time.
 */
import { existsSync } from "node:fs";
import type { FullState } from "../../shared/channels/index.ts";
import { type ChannelContext, readRuntimeSnapshot } from "../channels/index.ts";
import { resolveOpencodeCommand, userHome } from "../config/index.ts";
import type { Models } from "../models/index.ts";
import { listPermissionsPublic } from "../preferences/index.ts";
import type { AgentBootstrap } from "./areas/engine.ts";
import { buildFullStateSnapshot } from "./startup-health.ts";

export interface FullStateContext extends Pick<ChannelContext, "projects" | "sessions" | "engine" | "turns"> {
  readonly agentBootstrap: AgentBootstrap;
  readonly models: Pick<Models, "presets" | "getSetupHint">;
}

export function readFullState(context: FullStateContext): FullState {
  const { projects, sessions, engine, turns } = context;
  // The engine's file may have gone, or come, since the start.
  const cliPath = resolveOpencodeCommand() ?? null;
  // A path that resolves but isn't on disk still goes out as `cliPath`, yet counts as not ready,
  // and `setupHint` then names the missing engine.
  const isReady = Boolean(cliPath) && existsSync(cliPath ?? "");
  const activeId = sessions.activeSessionId;
  const models = context.models.presets.listPresetsPublic();
  const permissions = listPermissionsPublic();
  const snapshot = buildFullStateSnapshot({
    projectState: projects.getAppState(),
    sessionManager: sessions,
    runnerPool: engine.pool,
    getRuntimeSnapshot: (sessionId) => readRuntimeSnapshot(turns, sessionId),
    agent: { ...context.agentBootstrap },
    cliPath,
    cliReady: isReady,
    models,
    permissions,
  });
  // Without a runner, the page would not hear of them before they are opened.
  for (const sessionId of turns.conversationsWithLostTurns())
    snapshot.runtime.sessions[sessionId] ??= readRuntimeSnapshot(turns, sessionId);
  // The spread comes first so that the fields after it win over snapshot fields of the same name.
  return {
    ...snapshot,
    homeFolder: userHome(),
    conversation: [],
    models,
    permissions,
    agent: { ...snapshot.agent, cliPath },
    setupHint: isReady ? context.models.getSetupHint() : { code: "OPENCODE_ENGINE_MISSING" },
    busy: activeId !== null && turns.snapshot(activeId).phase !== "idle",
  };
}
