import { type EngineTextReader, getConversationPageFromSource } from "../conversation/index.ts";
import * as engineTexts from "../engine-text/index.ts";
import { listPermissionsPublic } from "../preferences/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import { FirstEngine } from "../runtime/first-engine.ts";
import type { SessionManager } from "../sessions/index.ts";
import { FirstTurns } from "../turn/first-turns.ts";
import type { Application } from "./application.ts";
import { engineSettings, modelSetupHint } from "./first-settings.ts";
import { buildFullStateSnapshot } from "./startup-health.ts";

const ENGINE_MISSING = "The agent engine is missing. Run npm start again to install it.";
const NO_RUNNERS = { get: () => null, getSessionIds: () => [] };

/** What the page asks for to show a conversation and to send into it. */
export function registerFirstChannels(
  app: Application,
  projects: ProjectManager,
  sessions: SessionManager,
): void {
  const { channels } = app.shell;
  const turns = createTurns(app, projects, sessions);
  const reader: EngineTextReader = engineTexts;
  const conversationSource = {
    sessionManager: sessions,
    runnerPool: NO_RUNNERS,
    ensureSessionRunner: async () => ({ runner: null }),
    engineTexts: reader,
  };

  channels.handle("state:full", () => ({
    ...buildFullStateSnapshot({
      projectState: projects.getAppState(),
      sessionManager: sessions,
      runnerPool: NO_RUNNERS,
      getRuntimeSnapshot: () => null,
      agent: { ...app.agentBootstrap },
      cliReady: turns !== null,
      models: [],
      permissions: listPermissionsPublic(),
    }),
    setupHint: turns ? modelSetupHint() : ENGINE_MISSING,
    busy: turns?.isBusy(sessions.activeSessionId) ?? false,
  }));
  channels.handle("session:get-conversation", (request) => {
    const { sessionId, ...options } = request as { sessionId: string; before?: number; limit?: number };
    return getConversationPageFromSource(conversationSource, sessionId, { ...options, preferLocal: true });
  });
  channels.handle("assistant:input", (input) => {
    const { text, sessionId } = input as { text?: unknown; sessionId?: unknown };
    const hint = modelSetupHint();
    if (hint) return { ok: false, error: "NO_API_KEY", detail: hint };
    if (!turns) return { ok: false, error: "NO_CLI", detail: ENGINE_MISSING };
    return turns.send(String(sessionId), String(text ?? ""));
  });
  channels.handle("assistant:interrupt", async (input) => {
    await turns?.interrupt(String((input as { sessionId?: unknown }).sessionId));
    return { ok: true };
  });
}

function createTurns(
  app: Application,
  projects: ProjectManager,
  sessions: SessionManager,
): FirstTurns | null {
  if (!app.agentBootstrap?.ok) return null;
  const engine = new FirstEngine(app.agentBootstrap.cliPath, engineSettings());
  const turns = new FirstTurns({
    engine,
    sessions,
    workspaceOf: (sessionId) => {
      const folder = projects.workingFolder(sessions.findById(sessionId)?.projectId ?? "");
      if (!folder.ok)
        throw new Error(
          `The workspace's folder is missing: ${projects.find(sessions.findById(sessionId)?.projectId)?.path}`,
        );
      return folder.path;
    },
    push: (batch) => app.shell.channels.push("assistant:runtime-events", batch),
  });
  app.services.engine = engine;
  app.services.runners = { terminateAll: () => turns.close() };
  return turns;
}
