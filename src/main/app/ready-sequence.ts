import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { getLogger } from "../base/index.ts";
import { defaultWorkspacePath, findBundledOpencodeBinary } from "../config/index.ts";
import { FirstEngine } from "../runtime/first-engine.ts";
import { FirstTurns } from "../turn/first-turns.ts";
import type { AgentBootstrap, Application } from "./application.ts";
import { engineSettings, modelSetupHint } from "./first-settings.ts";
import { createMainWindow } from "./main-window.ts";

const log = getLogger("engine");

/** Builds the application in an order in which each step finds what it needs. Page requests wait for its end. */
export async function runReadySequence(app: Application, onLastWindowClosed: () => void): Promise<void> {
  app.agentBootstrap = resolveEngine();
  const window = createMainWindow(app, onLastWindowClosed);
  registerFirstMessageChannels(app);
  app.shell.channels.open();
  await window;
}

function resolveEngine(): AgentBootstrap {
  const override = process.env.OPENCODE_BIN;
  const cliPath = override || findBundledOpencodeBinary();
  if (!cliPath) {
    log.error("OPENCODE_ENGINE_MISSING");
    return { ok: false, error: "OPENCODE_ENGINE_MISSING" };
  }
  log.info("opencode", cliPath);
  return { ok: true, mode: "opencode", cliPath };
}

function registerFirstMessageChannels(app: Application): void {
  const { channels } = app.shell;
  const sessionId = randomUUID();
  const workspace = defaultWorkspacePath();
  mkdirSync(workspace, { recursive: true });
  const bootstrap = app.agentBootstrap;
  const engine = bootstrap?.ok ? new FirstEngine(bootstrap.cliPath, engineSettings()) : null;
  const turns =
    engine &&
    new FirstTurns({ engine, workspace, push: (batch) => channels.push("assistant:runtime-events", batch) });
  app.quitSteps.push({ name: "engine", run: () => engine?.stop() });

  const engineMissing = "The agent engine is missing. Run npm start again to install it.";
  channels.handle("state:full", () => ({
    activeSessionId: sessionId,
    agent: { ...bootstrap, ready: Boolean(engine) },
    setupHint: engine ? modelSetupHint() : engineMissing,
  }));
  channels.handle("assistant:input", (input) => {
    const text = String((input as { text?: unknown }).text ?? "");
    const hint = modelSetupHint();
    if (hint) return { ok: false, error: "NO_API_KEY", detail: hint };
    return turns ? turns.send(sessionId, text) : { ok: false, error: "NO_CLI", detail: engineMissing };
  });
  channels.handle("assistant:interrupt", async () => {
    await turns?.interrupt();
    return { ok: true };
  });
}
