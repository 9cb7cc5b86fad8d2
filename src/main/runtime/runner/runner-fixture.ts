/*
 * Runs a real session runner against a scripted engine, so that tests decide what the engine says
 * and when. The runner asks for a view, sends prompts into it and hears its events, while what it
 * reports gathers in arrays that the test reads. Prompts and answers go into one history and out
 * as events, as both are ways for the runner to learn of them. Waiting is done by polling those
 * arrays, not by fixed pauses.
 */
import { EventEmitter } from "node:events";
import { onTestFinished, vi } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { markPromptParts, type RuntimeDraft } from "../events/index.ts";
import type { WorkspaceAccessCheck, WorkspaceRefusal } from "../policy/index.ts";
import type { EngineSessionView, EngineSessionViewOptions, ViewEvents, ViewPrompt } from "../view/index.ts";
import type { RunnerCollaborators } from "./collaborators.ts";
import { OpencodeAgentSession } from "./runner.ts";
import { readRunnerTiming } from "./timing.ts";
import type { RunnerDonePayload, RunnerOrchestrator, RunnerSpawnOptions } from "./types.ts";

/**
 * Starts from what an empty configuration gives and shortens the waits to a few milliseconds, so
 * that tests which sit them out stay quick.
 */
const TIMING = {
  ...readRunnerTiming({}),
  IDLE_SETTLE_MS: 5,
  IDLE_STATUS_PROBE_MS: 40,
  DISPATCH_FAILURE_GRACE_MS: 30,
  TRANSIENT_FAILURE_RECOVERY_POLL_MS: 10,
  INTERRUPT_ABORT_TIMEOUT_MS: 50,
};

/** A view whose engine does what the test says. It takes prompts and stays silent by itself. */
export class ScriptedView extends EventEmitter<ViewEvents> implements EngineSessionView {
  sessionID: string | null = null;
  wasResumed = false;
  process: EngineSessionView["process"] = { exitCode: null, signalCode: null, killed: false };
  baseUrl = "http://127.0.0.1:1";
  lastPromptText = "";
  readonly options: EngineSessionViewOptions;
  readonly prompts: string[] = [];
  readonly history: unknown[] = [];
  #latestPrompt = "";
  start = vi.fn(async () => ({ host: "127.0.0.1", port: 1 }));
  sendPrompt = vi.fn(async (prompt: ViewPrompt) => {
    // Checked before anything is recorded: a withdrawn prompt rejects and leaves neither a text in
    // the prompts nor a message in the history.
    if (prompt.isWanted && !prompt.isWanted()) throw new Error("prompt withdrawn");
    this.lastPromptText = prompt.text;
    this.prompts.push(prompt.text);
    // Set before the message goes out, so that a listener asking for the status during that event
    // already hears "busy".
    this.works = true;
    const parts = [{ type: "text", text: prompt.text }];
    this.message("user", markPromptParts(parts, prompt.turnId, prompt.addedId));
  });
  /** From a prompt until its end or failure, as the engine's status tells it. */
  works = false;
  /**
   * "unknown" never comes from here by itself; a test has to mock it.
   */
  getSessionStatus = vi.fn(async (): Promise<"idle" | "busy" | "unknown"> => (this.works ? "busy" : "idle"));
  abort = vi.fn(async () => {
    this.works = false;
    return true;
  });
  respondPermission = vi.fn(async (): Promise<unknown> => true);
  respondQuestion = vi.fn(async (): Promise<unknown> => true);
  summarize = vi.fn(async (): Promise<unknown> => true);
  revert = vi.fn(async (): Promise<unknown> => true);
  unrevert = vi.fn(async (): Promise<unknown> => true);
  revertPoint = vi.fn(async (): Promise<string | null> => null);
  fork = vi.fn(async (): Promise<unknown> => ({ id: "ses_fork" }));
  removeMessage = vi.fn(async (id: string) => {
    // Replaces the contents in place, because messages() hands out this same array. The filter
    // runs before the splice empties it.
    this.history.splice(0, Infinity, ...this.history.filter((one) => fieldsOf(fieldsOf(one).info).id !== id));
  });
  terminate = vi.fn();
  endSharedServer = vi.fn();

  constructor(options: EngineSessionViewOptions) {
    super();
    this.options = options;
  }

  async createSession(): Promise<string> {
    this.wasResumed = Boolean(this.options.resumeSessionID);
    this.sessionID = this.options.resumeSessionID ?? `ses_${counter()}`;
    return this.sessionID;
  }
  subscribe = () => undefined;
  allowChildSession = () => true;
  checkHealth = async () => true;
  isSessionIdle = async () => true;
  messages = async () => ({ data: this.history, response: undefined });
  diagnostics = () => ({});

  loseEngine(): void {
    // Cleared before the event, so that whoever handles the exit already finds no process.
    this.process = null;
    this.emit("exit", { code: null });
  }

  engineSays(type: string, properties: object): void {
    // Both kinds of event end the work, and do so before listeners run, so a status asked from
    // within them is "idle".
    if (type === "session.idle" || type === "session.error") this.works = false;
    // The given properties come last, so a test can pass another sessionID and speak for a
    // different session.
    this.emit("event", { type, properties: { sessionID: this.sessionID, ...properties } });
  }

  /** A whole message, in the events and in the history. */
  message(role: "user" | "assistant", parts: readonly object[], more: object = {}): void {
    // Padded so that ids sort as text in the order of their making: msg_000009 comes before
    // msg_000010, where unpadded "10" would come before "9". Sessions and parts draw on the same
    // counter, so the numbers have gaps.
    const id = `msg_${String(counter()).padStart(6, "0")}`;
    const created = Date.now();
    if (role === "user") this.#latestPrompt = id;
    // An answer points to the newest prompt. For a user message this is false, which adds nothing
    // when spread.
    const answers = role === "assistant" && { parentID: this.#latestPrompt };
    const info = { id, role, time: { created, completed: created }, ...answers, ...more };
    // Stored before the events are sent, so a listener that reads the history at once finds the
    // message there. Only the parts in the events get an id made up here; one that the part brings
    // itself wins.
    this.history.push({ info, parts });
    this.engineSays("message.updated", { info });
    for (const part of parts) {
      this.engineSays("message.part.updated", { part: { id: `prt_${counter()}`, messageID: id, ...part } });
    }
  }

  /** The engine answers and has nothing more to do. */
  answer(text: string): void {
    // An empty text makes a message without parts, for an engine that ends its turn having said
    // nothing.
    this.message("assistant", text ? [{ type: "text", text }] : []);
    this.engineSays("session.idle", {});
  }
}

/**
 * Shared by all views in this module, so that a second view does not reuse the ids of the first.
 */
let count = 0;
const counter = () => ++count;

export const WORKSPACE = folderForFile();

export function makeRunner(
  spawn: Partial<RunnerSpawnOptions> = {},
  given: Pick<
    RunnerCollaborators,
    | "grantStore"
    | "keeper"
    | "mailFactsOf"
    | "readAnswered"
    | "answeredBy"
    | "approveSending"
    | "changedCardOf"
    | "lookAtForm"
    | "askYesOrNo"
    | "rulesOf"
    | "userTextsOf"
  > = {},
) {
  const views: ScriptedView[] = [];
  const drafts: RuntimeDraft[] = [];
  // Holds finished turns as payloads and runner errors as plain strings, in the order in which
  // they came.
  const ends: (RunnerDonePayload | string)[] = [];
  const givenUp: object[] = [];
  const compactionMemory = {
    markSessionCompacted: vi.fn(),
    markSessionCompactionFailed: vi.fn(),
    writeCompactionMemoryFile: vi.fn(),
  };
  const runtimeIdentity = {
    grantOpencodeRuntimeIdentity: vi.fn(),
    revokeOpencodeRuntimeIdentity: vi.fn(),
  };
  const refuseWorkspace = vi.fn((): WorkspaceRefusal | null => null);
  const workspaceAccessCheck = vi.fn<WorkspaceAccessCheck>(() => ({ status: "ok", code: "", detail: "" }));
  const notifyRunnerError = vi.fn<RunnerOrchestrator["notifyRunnerError"]>(
    (_id, message) => void ends.push(message),
  );
  // The caller's collaborators are spread last and so replace the defaults, such as the model that
  // answers false to each statement.
  const runner = new OpencodeAgentSession("chat", {
    createServer(options) {
      const view = new ScriptedView(options);
      views.push(view);
      return view;
    },
    refuseWorkspace,
    workspaceAccessCheck,
    compactionMemory,
    runtimeIdentity,
    hooks: { observe: vi.fn() },
    timing: TIMING,
    // As a model that finds nothing wrong.
    askYesOrNo: async (_id, { statements }) => statements.map(() => false),
    ...given,
  });
  runner.bindOrchestrator({
    ingest: (_id, more) => void drafts.push(...more),
    notifyRunnerDone: (_id, payload) => void ends.push(payload),
    notifyRunnerError,
    // A turn counts as kept by its id alone: "kept-1" is, "turn-1" is not.
    isTurnKept: (_id, turnId) => turnId.startsWith("kept"),
    textForEmptyEngineSession: (_id, text) => text,
  });
  runner.on("engine-session-invalidated", (session) => givenUp.push(session));
  const options: RunnerSpawnOptions = { agentCommand: "engine", dataDir: "/data/engine.db", ...spawn };
  runner.ensureProcess(WORKSPACE, options, { lazy: true });
  // Vitest takes this hook only while a test runs, so makeRunner has to be called inside one. The
  // runner is then ended even if the test fails.
  onTestFinished(() => runner.terminate());

  // Repeats the read every 2 ms until it no longer throws, which is why the readers below throw
  // for "not yet". After a minute the last error comes through.
  const later = <Result>(read: () => Result) => vi.waitFor(read, { timeout: 60_000, interval: 2 });
  return {
    ...{
      runner,
      views,
      drafts,
      ends,
      given: givenUp,
      options,
      compactionMemory,
      runtimeIdentity,
      refuseWorkspace,
    },
    ...{ workspaceAccessCheck, notifyRunnerError },
    /** Starts a turn; the view then holds its prompt. */
    async begin(text: string): Promise<ScriptedView> {
      if (!runner.sendUserMessage(text)) throw new Error("The runner is busy.");
      // Looks at the newest view only and wants its last prompt to equal the text exactly, so a
      // view made during the wait is found too.
      return later(() => {
        const view = views.at(-1);
        if (view?.prompts.at(-1) !== text) throw new Error("The prompt was not sent.");
        return view;
      });
    },
    nextEnd(): Promise<RunnerDonePayload | string> {
      return later(() => {
        // Takes the oldest end out of the list, so each call waits for the next one and an end is
        // never told twice.
        const end = ends.shift();
        if (end === undefined) throw new Error("The turn has not ended.");
        return end;
      });
    },
    draftsOf: (type: RuntimeDraft["type"]) => drafts.filter((draft) => draft.type === type),
    later,
  };
}
