import { isPlainRecord } from "../base/index.ts";
import { type EngineTextReader, getConversationPageFromSource } from "../conversation/index.ts";
import * as engineTexts from "../engine-text/index.ts";
import { engineNeighbours } from "../pending/engine-neighbours.ts";
import { listPermissionsPublic } from "../preferences/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import { createEngineHost, type EngineHost } from "../runtime/provision/index.ts";
import type { OpencodeAgentSession, QuestionResponse } from "../runtime/runner/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { FirstTurns } from "../turn/first-turns.ts";
import { RuntimeEventBus } from "../turn/index.ts";
import type { Application } from "./application.ts";
import { askAboutWorkspace } from "./ask-about-workspace.ts";
import { modelSetupHint } from "./first-settings.ts";
import { buildFullStateSnapshot } from "./startup-health.ts";

const ENGINE_MISSING = "The agent engine is missing. Run npm start again to install it.";

/** What the page asks for to show a conversation, to send into it and to answer the agent's requests. */
export function registerFirstChannels(
  app: Application,
  projects: ProjectManager,
  sessions: SessionManager,
): EngineHost {
  const { channels } = app.shell;
  const { engine, turns } = createTurns(app, projects, sessions);
  const reader: EngineTextReader = engineTexts;
  const isReady = app.agentBootstrap?.ok === true;
  const conversationSource = {
    sessionManager: sessions,
    runnerPool: engine.pool,
    ensureSessionRunner: engine.ensureSessionRunner,
    engineTexts: reader,
  };

  channels.handle("state:full", () => ({
    ...buildFullStateSnapshot({
      projectState: projects.getAppState(),
      sessionManager: sessions,
      runnerPool: engine.pool,
      getRuntimeSnapshot: (sessionId) => ({ busy: turns.isBusy(sessionId) }),
      agent: { ...app.agentBootstrap },
      cliReady: isReady,
      models: [],
      permissions: listPermissionsPublic(),
    }),
    setupHint: isReady ? modelSetupHint() : ENGINE_MISSING,
    busy: turns.isBusy(sessions.activeSessionId),
  }));
  channels.handle("session:get-conversation", (request) => {
    const { sessionId, ...options } = request as { sessionId: string; before?: number; limit?: number };
    return getConversationPageFromSource(conversationSource, sessionId, options);
  });
  channels.handle("assistant:input", (input) => {
    const { text, sessionId } = input as { text?: unknown; sessionId?: unknown };
    const hint = modelSetupHint();
    if (hint) return { ok: false, error: "NO_API_KEY", detail: hint };
    return turns.send(String(sessionId), String(text ?? ""));
  });
  channels.handle("assistant:interrupt", (input) => {
    turns.interrupt(String((input as { sessionId?: unknown }).sessionId));
    return { ok: true };
  });
  channels.handle("assistant:permission-response", (answer) => {
    const { sessionId, requestId, allow, remember, message } = readAnswer(answer);
    const decision = {
      allow: allow === true,
      remember: remember === true,
      message: typeof message === "string" ? message : undefined,
    };
    const runner = turns.runnerOf(String(sessionId));
    return runner?.respondPermission(String(requestId), decision) ? { ok: true } : NOT_PENDING;
  });
  channels.handle("assistant:question-response", (answer) => {
    const { sessionId, requestId, answers, response } = readAnswer(answer);
    const runner = turns.runnerOf(String(sessionId));
    const given: QuestionResponse = {
      answers: isPlainRecord(answers) || Array.isArray(answers) ? answers : null,
      response: typeof response === "string" ? response : undefined,
    };
    return runner?.respondUserQuestion(String(requestId), given) ? { ok: true } : NOT_PENDING;
  });
  return engine;
}

const NOT_PENDING = { ok: false, error: "NOT_PENDING" };
const readAnswer = (answer: unknown): Record<string, unknown> => (isPlainRecord(answer) ? answer : {});

/** Called again for a runner that is connected already. */
function bindRunner(runner: OpencodeAgentSession, turns: FirstTurns, sessions: SessionManager): void {
  runner.bindOrchestrator(turns);
  if (runner.listenerCount("agent-resume-id") > 0) return;
  runner.on("agent-resume-id", (engineSessionId) => {
    sessions.setAgentResumeId(runner.sessionId, engineSessionId);
  });
  runner.on("engine-session-invalidated", () => {
    sessions.clearAgentResumeId(runner.sessionId);
  });
}

function createTurns(app: Application, projects: ProjectManager, sessions: SessionManager) {
  const engine = createEngineHost({
    sessions,
    projects,
    bindRunner: (runner) => bindRunner(runner, turns, sessions),
    neighbours: {
      ...engineNeighbours,
      askAboutWorkspace: (review) => askAboutWorkspace(app.shell.dialogs, review),
    },
  });
  const events = new RuntimeEventBus({
    hasWindow: () => app.window !== null,
    push: (batch) => app.shell.channels.push("assistant:runtime-events", batch),
    persistEvents: (sessionId, batch) => sessions.appendRuntimeEvents(sessionId, batch),
    loadLastSeq: (sessionId) => sessions.getLastRuntimeEventSeq(sessionId),
  });
  const turns: FirstTurns = new FirstTurns({ sessions, events, engine });
  engine.pool.prepare();
  app.services.runners = {
    diagnostics: (sessionId) => engine.pool.diagnostics(sessionId),
    terminateAll: () => {
      turns.close();
      return engine.pool.terminateAll();
    },
  };
  return { engine, turns };
}
