/*
 * Serves the requests the page needs for a first conversation: the full state, the pages of a
 * conversation, sending, interrupting, and answering permission requests and questions. Reading
 * goes to the projects, the sessions and the engine's pool, and acting goes to the orchestrator.
 * Whatever the page sends counts as unknown, so each handler first reduces it to a record and then
 * checks or converts the fields it uses.
 */
import { isPlainRecord } from "../base/index.ts";
import { type EngineTextReader, getConversationPageFromSource } from "../conversation/index.ts";
import * as engineTexts from "../engine-text/index.ts";
import { listPermissionsPublic } from "../preferences/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { Application } from "./application.ts";
import { modelSetupHint } from "./first-settings.ts";
import { buildFullStateSnapshot } from "./startup-health.ts";
import type { Turns } from "./turns.ts";

const ENGINE_MISSING = "The agent engine is missing. Run npm start again to install it.";
/**
 * Anything but a plain record becomes an empty one, so the handlers can take fields from it
 * without failing on null or a bare string.
 */
const readRecord = (value: unknown): Record<string, unknown> => (isPlainRecord(value) ? value : {});

/** What the page asks for to show a conversation, to send into it and to answer the agent's requests. */
export function registerFirstChannels(
  app: Application,
  projects: ProjectManager,
  sessions: SessionManager,
  { engine, orchestrator }: Turns,
): void {
  const { channels } = app.shell;
  const reader: EngineTextReader = engineTexts;
  // Settled once, at registration. The agent's bootstrap must therefore be finished by then, or
  // the page is told for the whole run that the engine is missing.
  const isReady = app.agentBootstrap?.ok === true;
  const conversationSource = {
    sessionManager: sessions,
    runnerPool: engine.pool,
    ensureSessionRunner: engine.ensureSessionRunner,
    engineTexts: reader,
  };

  // Built anew for each request. A missing engine takes precedence over the model hint, as a model
  // is of no use without it. With no active session nothing can be interrupted, so busy is false.
  channels.handle("state:full", () => ({
    ...buildFullStateSnapshot({
      projectState: projects.getAppState(),
      sessionManager: sessions,
      runnerPool: engine.pool,
      getRuntimeSnapshot: (sessionId) => orchestrator.snapshot(sessionId),
      agent: { ...app.agentBootstrap },
      cliReady: isReady,
      models: [],
      permissions: listPermissionsPublic(),
    }),
    setupHint: isReady ? modelSetupHint() : ENGINE_MISSING,
    busy: sessions.activeSessionId ? orchestrator.snapshot(sessions.activeSessionId).canInterrupt : false,
  }));
  channels.handle("session:get-conversation", (request) => {
    // The session id is taken out, and whatever else the page sent goes on as the options of the
    // page to read.
    const { sessionId, ...options } = readRecord(request);
    return getConversationPageFromSource(conversationSource, String(sessionId), options);
  });
  channels.handle("assistant:input", (input) => {
    const { text, sessionId } = readRecord(input);
    // Asked on each message and before the orchestrator is involved: while setup is incomplete, no
    // turn begins and the page gets the hint as the detail.
    const hint = modelSetupHint();
    if (hint) return { ok: false, error: "NO_API_KEY", detail: hint };
    return orchestrator.sendUserMessage(String(sessionId), String(text ?? ""));
  });
  channels.handle("assistant:interrupt", (input) =>
    orchestrator.interrupt(String(readRecord(input).sessionId)),
  );
  channels.handle("assistant:permission-response", (answer) => {
    // Only a literal true allows or remembers. A missing field, the number 1 or the text "true"
    // counts as false, so a malformed answer refuses.
    const { sessionId, requestId, allow, remember, message } = readRecord(answer);
    return orchestrator.respondPermission(String(sessionId), String(requestId), {
      allow: allow === true,
      remember: remember === true,
      message: typeof message === "string" ? message : undefined,
    });
  });
  channels.handle("assistant:question-response", (answer) => {
    // Answers may come as a list or as a record. Any other form becomes null, and a response that
    // isn't text is left undefined, so the orchestrator gets only these forms.
    const { sessionId, requestId, answers, response } = readRecord(answer);
    return orchestrator.respondUserQuestion(String(sessionId), String(requestId), {
      answers: Array.isArray(answers) || isPlainRecord(answers) ? answers : null,
      response: typeof response === "string" ? response : undefined,
    });
  });
}
