import { EventEmitter } from "node:events";
import type { HistoryConversationPage } from "../events/index.ts";
import { SHOWS_SECRETS } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, inBackground, log } from "./background.ts";
import type { RunnerCollaborators } from "./collaborators.ts";
import { type CompactionBody, compactEngineSession } from "./compaction.ts";
import { dispatchTurn } from "./dispatch.ts";
import { askNextEngine } from "./dispatch-checks.ts";
import { isSignOfWork, messageIdOf, permissionRequestOf, readEngineEvent } from "./engine-events.ts";
import { type HistoryPageRequest, readConversationPage } from "./engine-history.ts";
import { takeEngineEvent } from "./intake.ts";
import { PermissionGrants } from "./permission-grants.ts";
import { respondPermission, respondUserQuestion, withdrawOutdatedCards } from "./replies.ts";
import type { RunningTurn } from "./running-turn.ts";
import { closeTurn, completeWithoutDelay, resumeAfterSteer } from "./settle.ts";
import { EngineBinding } from "./start.ts";
import { EngineStop } from "./stop.ts";
import { RUNNER_TIMING, type RunnerTiming } from "./timing.ts";
import { Turn } from "./turn.ts";
import { createRunningTurn } from "./turn-steps.ts";
import type { TurnTimerName } from "./turn-timers.ts";
import type {
  PermissionDecision,
  QuestionResponse,
  RunnerOrchestrator,
  RunnerPayload,
  RunnerSpawnOptions,
} from "./types.ts";
import { answerPermission, judge } from "./user-requests.ts";

export interface RunnerEvents {
  /** The engine session that carries the conversation from now on. */
  "agent-resume-id": [engineSessionId: string];
  /** The engine session is given up; listeners may terminate the runner while they handle this. */
  "engine-session-invalidated": [
    given: {
      readonly reason: string;
      readonly errorCode: string;
      readonly previousResumeId: string;
      readonly resetResume: true;
    },
  ];
}

type Message = Pick<RunnerPayload, "text" | "files" | "allowImageFileParts"> & {
  /** What the user has written. A message of the host has none. */
  readonly words?: string;
};

/**
 * Runs the turns of one conversation on the engine, one at a time. Each turn ends with exactly one
 * `notifyRunnerDone` or `notifyRunnerError`; only `terminate` ends one without a word.
 */
export class OpencodeAgentSession extends EventEmitter<RunnerEvents> {
  readonly sessionId: string;

  readonly #collaborators: RunnerCollaborators;
  readonly #timing: RunnerTiming;
  readonly #grants: PermissionGrants;
  readonly #stop: EngineStop;
  readonly #engine: EngineBinding;
  #orchestrator: RunnerOrchestrator | null = null;
  /** The running turn, or the last one. */
  #run: RunningTurn | null = null;
  /** Compactions, rewinds and forks. */
  #changesUnderWay = 0;
  #latestTime = 0;
  #hasClockGoneBack = false;

  constructor(sessionId: string, collaborators: RunnerCollaborators) {
    super();
    this.sessionId = sessionId;
    this.#collaborators = collaborators;
    this.#grants = new PermissionGrants(sessionId, collaborators.grantStore);
    this.#timing = collaborators.timing ?? RUNNER_TIMING;
    this.#stop = new EngineStop(this.#timing);
    this.#engine = new EngineBinding({
      sessionId,
      createServer: (options) => collaborators.createServer(options),
      refuseWorkspace: ({ cwd, options }) => collaborators.refuseWorkspace?.(cwd, options.turn) ?? null,
      release: (view) => this.#stop.release(view),
      isChatActive: () => this.busy,
      onEvent: (view, event) => this.#onEngineEvent(view, event),
      onExit: (view, code) => this.#onServerExit(view, code),
      onError: (view, error) => this.#onServerError(view, error),
      onStarted: (engineSessionId) => this.emit("agent-resume-id", engineSessionId),
      onStartFailed: (message, facts) =>
        this.#openRun?.fail(message, undefined, { engineGone: true, ...(facts && { facts }) }),
      onSessionGivenUp: (reason, errorCode, previousResumeId) =>
        this.emit("engine-session-invalidated", { reason, errorCode, previousResumeId, resetResume: true }),
      onIdentityRevoked: (engineSessionId, reason) => this.#revokeIdentity(engineSessionId, reason),
    });
  }

  get #openRun(): RunningTurn | null {
    return this.#run?.turn.open ? this.#run : null;
  }

  get cwd(): string | null {
    return this.#engine.cwd;
  }

  get spawnOptions(): RunnerSpawnOptions | null {
    return this.#engine.spawnOptions;
  }

  get agentResumeId(): string | null {
    return this.#engine.agentResumeId;
  }

  get lastSpawnError(): string | undefined {
    return this.#engine.lastSpawnError;
  }

  /** A turn runs. */
  get busy(): boolean {
    return this.#openRun !== null;
  }

  /** The answer of the running turn so far, or of the last one. */
  get collectedOutput(): string {
    return this.#run?.turn.collectedOutput ?? "";
  }

  bindOrchestrator(orchestrator: RunnerOrchestrator): void {
    this.#orchestrator = orchestrator;
  }

  /** Takes the conversation's folder and options, and starts the engine in the background unless `lazy`. */
  ensureProcess(cwd: string, options: RunnerSpawnOptions, { lazy = false } = {}): void {
    this.#engine.configure(cwd, options, this.busy);
    // A listener may have terminated the runner when its engine session was given up.
    if (lazy || this.#engine.spawnOptions !== options) return;
    void this.#engine.ensureStarted();
  }

  isAlive(): boolean {
    return this.#engine.isAlive;
  }

  /** Since its engine first said something. */
  hasClockGoneBack(): boolean {
    const now = Date.now();
    this.#hasClockGoneBack ||= now < this.#latestTime;
    this.#latestTime = now;
    return this.#hasClockGoneBack;
  }

  /** Also true while the engine is being stopped, and while its session is shortened, rewound or forked. */
  isBusy(): boolean {
    return this.busy || this.#stop.isRunning || this.#changesUnderWay > 0;
  }

  /** Has the next send start a new engine view, with the same engine session. False when busy. */
  recycleIdleEngine(reason: string): boolean {
    if (this.isBusy()) return false;
    this.#engine.recycle(reason);
    return true;
  }

  /** Starts a turn and returns at once. False, and nothing has happened, when the runner can't take it. */
  sendUserMessage(payload: RunnerPayload | string): boolean {
    if (this.isBusy()) return false;
    const turn = new Turn(typeof payload === "string" ? { text: payload } : payload, this.#run?.turn ?? null);
    if (!turn.text && turn.files.length === 0) return false;
    this.#grants.allowReading([...turn.files, ...(turn.payload.displayFiles ?? [])]);
    const run = createRunningTurn(turn, {
      sessionId: this.sessionId,
      timing: this.#timing,
      engine: this.#engine,
      stop: this.#stop,
      collaborators: this.#collaborators,
      grants: this.#grants,
      getOrchestrator: () => this.#orchestrator,
      onEngineHung: (error) => this.#onEngineHung(error),
    });
    this.#run = run;
    run.liveness.armResponseTimer();
    run.liveness.armProgressNoticeTimer();
    run.liveness.armHealthProbe();
    run.liveness.armTurnWatchdog();
    turn.dispatched = dispatchTurn(run);
    inBackground(turn.dispatched, "turn dispatch failed");
    return true;
  }

  /** Adds a message to the running turn, once its files are read. False when it was not taken. */
  async steer(payload: string | Message | Promise<Message | null>): Promise<boolean> {
    const run = this.#openRun;
    if (!run) return false;
    const message = typeof payload === "string" ? { text: payload, words: payload } : payload;
    return run.turn.added.bring(this.#add(run, message));
  }

  async #add(run: RunningTurn, payload: Message | Promise<Message | null>): Promise<boolean> {
    try {
      const { text = "", files = [], allowImageFileParts, words } = (await payload) ?? {};
      if (!run.turn.open || (!text && files.length === 0)) return false;
      this.#grants.allowReading(files);
      // The turn's own prompt goes first: it is the one that brings the history to an empty engine session.
      await run.turn.dispatched;
      if (!run.turn.open) return false;
      run.turn.nonInteractiveTurn = false;
      const view = await this.#engine.ensureStarted();
      const guidance = this.spawnOptions?.guidance ?? "";
      const prompt = { text, files, guidance, allowImageFileParts: allowImageFileParts === true };
      const post = async (mark: { readonly addedId?: string } = {}) => {
        await run.sendPrompt(view, { ...prompt, ...mark });
        if (run.turn.open) resumeAfterSteer(run);
        // The turn ended while the message was on its way, so the engine must not work on it unseen.
        else await this.#stop.end(view, run.turn);
      };
      if (words === undefined) await post();
      else await run.turn.added.send(words, (addedId) => post({ addedId }));
    } catch (error) {
      log.warn("opencode steer dispatch failed: %s", failureText(error));
      return false;
    }
    withdrawOutdatedCards(run);
    return run.turn.open;
  }

  respondPermission(requestId: string, decision: PermissionDecision): boolean {
    return this.#openRun ? respondPermission(this.#openRun, requestId, decision) : false;
  }

  respondUserQuestion(requestId: string, response: QuestionResponse): boolean {
    return this.#openRun ? respondUserQuestion(this.#openRun, requestId, response) : false;
  }

  /** This engine has no hook requests. */
  respondHook(_answer: unknown): false {
    return false;
  }

  /** The engine reads its skills at its start only; callers terminate an idle runner instead. */
  reloadSkills(): false {
    return false;
  }

  /** A running engine keeps its environment; callers rebuild idle runners instead. */
  updateEnvironmentVariables(_env: unknown): false {
    return false;
  }

  /** Holds from the next permission request on. A turn with a mode of its own is never given more than that. */
  setPermissionMode(mode: string): true {
    const options = this.spawnOptions;
    const mayWiden = options?.turn?.hasOwnMode && options.permissionMode !== "full" && mode !== "plan";
    if (options && !mayWiden) options.permissionMode = mode;
    return true;
  }

  /** Whether the user lets the model see the passwords in what a call has read, so that nobody is asked. */
  showsSecrets(question: Readonly<Record<string, unknown>>): boolean {
    const subject = { callId: "", toolName: SHOWS_SECRETS, input: question };
    return this.#openRun !== null && judge(this.#openRun, subject).verdict === "allow";
  }

  /** The user has taken them back. */
  forgetGrants(): void {
    this.#grants.forget();
  }

  /** For a quit, which does not wait for a quiet moment. The turn may yet go on when its work is not complete. */
  finishWithoutDelay(): boolean {
    return this.#openRun ? completeWithoutDelay(this.#openRun) : false;
  }

  /** The user stops the turn. */
  interrupt(): void {
    const run = this.#openRun;
    const view = this.#engine.view;
    // First, since the end of the turn asks at once whether the next one can begin.
    if (view) void this.#stop.end(view, run?.turn ?? null);
    run?.settle({
      code: null,
      output: run.turn.collectedOutput.trim(),
      interrupted: true,
      interruptedByUser: true,
    });
  }

  /**
   * Lets go of everything, also of a running turn, which then ends without a report. The runner can be
   * configured anew and goes on with the same engine session.
   */
  terminate(): void {
    const run = this.#openRun;
    const view = this.#engine.view;
    if (run) closeTurn(run);
    this.#revokeIdentity(view?.sessionID || this.agentResumeId || "", "runner_terminated");
    if (run && view) void this.#stop.end(view, run.turn);
    this.#engine.drop();
    this.#engine.cwd = null;
    this.#engine.spawnOptions = null;
  }

  /** Has the engine shorten its context. False when the runner is busy or the engine failed to. */
  async compactContext(body: CompactionBody): Promise<boolean> {
    if (this.isBusy()) return false;
    const { sessionId } = this;
    const parts = {
      sessionId,
      engine: this.#engine,
      stop: this.#stop,
      collaborators: this.#collaborators,
    };
    return this.#betweenTurns(() => compactEngineSession(parts, body));
  }

  /** Takes the engine session, and the files it has changed, back to before a message. */
  async revert(engineMessageId: string): Promise<boolean> {
    if (!engineMessageId || this.busy) return false;
    this.#engine.promptedSessionId = null;
    await this.#betweenTurns(async () => (await this.#engine.ensureStarted()).revert(engineMessageId));
    return true;
  }

  async unrevert(): Promise<boolean> {
    if (this.busy) return false;
    await this.#betweenTurns(async () => (await this.#engine.ensureStarted()).unrevert());
    return true;
  }

  /** The engine's record of the new session, or null when the runner is busy. */
  async fork(engineMessageId: string): Promise<unknown> {
    if (!engineMessageId || this.busy) return null;
    return this.#betweenTurns(async () => (await this.#engine.ensureStarted()).fork(engineMessageId));
  }

  async getConversationPage(request: HistoryPageRequest = {}): Promise<HistoryConversationPage> {
    return readConversationPage(await this.#engine.ensureStarted(), this.sessionId, request);
  }

  diagnostics(): Readonly<Record<string, unknown>> {
    const run = this.#run;
    const turn = run?.turn;
    const isArmed = (name: TurnTimerName) => turn?.timers.isArmed(name) ?? false;
    return {
      sessionId: this.sessionId,
      cwd: this.cwd ?? "",
      alive: this.isAlive(),
      busy: this.busy,
      abortSettling: this.#stop.isRunning,
      turnSettled: !this.busy,
      sawActivity: turn?.sawActivity ?? false,
      collectedOutputLength: this.collectedOutput.length,
      modelRoute: this.spawnOptions?.modelRouteAudit ?? null,
      pendingPermissions: turn?.pendingPermissions.size ?? 0,
      pendingQuestions: turn?.pendingQuestions.size ?? 0,
      pendingComplete: Boolean(turn?.pendingCompletePayload),
      timers: {
        ...(run?.liveness.diagnostics() ?? { response: false, progressNotice: false, health: false }),
        idleSettle: isArmed("idleSettle"),
        idleProbe: isArmed("idleProbe"),
        promptAcceptance: isArmed("promptAcceptance"),
        promptDispatchPending: isArmed("promptDispatchPending"),
      },
      promptDispatchPending: (turn?.promptPosts.size ?? 0) > 0,
      server: this.#engine.view?.diagnostics() ?? null,
    };
  }

  /** No turn begins while the engine session is changed. */
  async #betweenTurns<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#changesUnderWay += 1;
    try {
      return await work();
    } finally {
      this.#changesUnderWay -= 1;
    }
  }

  #revokeIdentity(engineSessionId: string, reason: string): void {
    if (!engineSessionId) return;
    const owner = { sessionId: this.sessionId, spawnOptions: this.spawnOptions };
    this.#collaborators.runtimeIdentity.revokeOpencodeRuntimeIdentity(owner, engineSessionId, reason);
  }

  #onEngineEvent(view: EngineSessionView, event: unknown): void {
    this.hasClockGoneBack();
    const run = this.#openRun;
    if (!run) this.#onEventBetweenTurns(view, event);
    else if (view === this.#engine.view) takeEngineEvent(run, event);
  }

  /** Nobody will answer or use what the engine does now. */
  #onEventBetweenTurns(view: EngineSessionView, event: unknown): void {
    const read = readEngineEvent(event);
    const messageId = messageIdOf(read);
    if (messageId) this.#run?.turn.messageIds.add(messageId);
    if (view !== this.#engine.view || this.isBusy()) return;
    const request = permissionRequestOf(event);
    if (request) void answerPermission(view, request.id, { reply: "reject" }, request.sessionID);
    if (request || isSignOfWork(read)) inBackground(this.#endStrayWork(view), "stray engine work not ended");
  }

  async #endStrayWork(view: EngineSessionView): Promise<void> {
    const status = await view.getSessionStatus();
    if (status === "busy" && view === this.#engine.view && !this.isBusy()) await this.#stop.end(view, null);
  }

  #onServerExit(view: EngineSessionView, code: number | null): void {
    if (view !== this.#engine.view) return;
    const run = this.#openRun;
    this.#engine.drop();
    // A process that was killed has no exit code.
    const message = `The assistant engine stopped unexpectedly${code === null ? "" : ` (code ${code})`}.`;
    if (run && !run.turn.isProven && run.turn.dispatchRetryCount === 0) {
      run.turn.dispatched = askNextEngine(run, new Error(message));
      return;
    }
    run?.fail(message, undefined, {
      force: true,
      engineGone: true,
      facts: { code: "ENGINE_PROCESS_EXITED" },
    });
  }

  #onServerError(view: EngineSessionView, error: Error): void {
    log.warn("server error: %s", failureText(error));
    if (view !== this.#engine.view) return;
    const isDeferred = this.#openRun?.fail(UNREACHABLE, error) ?? false;
    if (!isDeferred && view === this.#engine.view) this.#engine.drop();
  }

  /** An engine that runs but doesn't answer would hold up every later turn, so its process is replaced. */
  #onEngineHung(error: Error): void {
    const run = this.#openRun;
    const view = this.#engine.view;
    log.warn("server error: %s", failureText(error));
    // Closed first: the exit that follows is no failure of its own.
    if (run) closeTurn(run);
    view?.endSharedServer(error.message);
    this.#engine.drop();
    run?.notifyError(UNREACHABLE);
  }
}

const UNREACHABLE = "The assistant engine became unreachable. Please retry.";
