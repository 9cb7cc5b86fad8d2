import { existsSync } from "node:fs";
import { loopRounds } from "../../base/index.ts";
import { opencodeDbPath } from "../../config/index.ts";
import { sanitizeError, type WorkspaceRefusal } from "../policy/index.ts";
import { EngineHungError } from "../server/index.ts";
import type { EngineSessionView, EngineSessionViewOptions } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { type ConfigChange, findConfigChange, type StartedWith } from "./config-changes.ts";
import type { RunnerFailureFacts, RunnerSpawnOptions } from "./types.ts";

export interface EngineBindingOptions {
  readonly sessionId: string;
  createServer(options: EngineSessionViewOptions): EngineSessionView;
  refuseWorkspace(start: StartedWith): WorkspaceRefusal | null | Promise<WorkspaceRefusal | null>;
  /** Leaves a view for good. */
  release(view: EngineSessionView): void;
  isChatActive(): boolean;
  onEvent(view: EngineSessionView, event: unknown): void;
  onExit(view: EngineSessionView, code: number | null): void;
  onError(view: EngineSessionView, error: Error): void;
  onStarted(engineSessionId: string): void;
  onStartFailed(message: string, facts?: RunnerFailureFacts): void;
  onSessionGivenUp(reason: string, errorCode: string, previousResumeId: string): void;
  onIdentityRevoked(engineSessionId: string, reason: string): void;
}

const RECYCLED = "RUNNER_TERMINATED: the engine runner was recycled before the turn could start";

class EngineEndedError extends Error {}

/** Its message is for the user as it stands. */
class WorkspaceRefused extends Error {
  readonly facts: RunnerFailureFacts;

  constructor({ message, ...facts }: WorkspaceRefusal) {
    super(message);
    this.facts = facts;
  }
}

interface PendingStart {
  readonly start: StartedWith;
  readonly promise: Promise<EngineSessionView>;
}

interface BoundView extends StartedWith {
  readonly view: EngineSessionView;
}

/**
 * The runner's hold on the engine: at most one session view, and the id of the engine session that carries the
 * conversation's context from one view to the next.
 */
export class EngineBinding {
  cwd: string | null = null;
  spawnOptions: RunnerSpawnOptions | null = null;
  /** The engine session in use, or the one to resume at the next start. */
  agentResumeId: string | null = null;
  /** The engine session that is known to hold a prompt. */
  promptedSessionId: string | null = null;
  lastSpawnError: string | undefined;

  readonly #options: EngineBindingOptions;
  #bound: BoundView | null = null;
  #starting: PendingStart | null = null;

  constructor(options: EngineBindingOptions) {
    this.#options = options;
  }

  get view(): EngineSessionView | null {
    return this.#bound?.view ?? null;
  }

  get isAlive(): boolean {
    return this.#starting !== null || !hasEnded(this.#bound?.view.process ?? null);
  }

  /** Takes new options. An idle engine that they no longer fit is given up. */
  configure(cwd: string, options: RunnerSpawnOptions, isBusy: boolean): void {
    if (!cwd || !options.agentCommand) throw new Error("RUNNER_MISSING_ARGS");
    if (!existsSync(cwd)) throw new Error(`Working directory not found: ${cwd}`);
    this.agentResumeId ||= options.resumeSessionId || null;
    const previous = this.spawnOptions;
    this.cwd = cwd;
    this.spawnOptions = options;
    const running = this.#bound ?? this.#starting?.start;
    if (!running || isBusy) return;
    this.#apply(findConfigChange(running, { cwd, options }, previous), running.options, options);
  }

  #apply(change: ConfigChange, running: RunnerSpawnOptions, next: RunnerSpawnOptions): void {
    if (change === "tools") this.recycle("tool_config_changed");
    else if (change === "credentials") this.recycle("model_credentials_changed");
    else if (change === "models") {
      log.warn(
        "opencode model config changed — restarting idle engine session: %s -> %s",
        loggable(running.modelConfigFingerprint),
        loggable(next.modelConfigFingerprint),
      );
      this.abandonSession("model_config_changed", "");
    }
  }

  /** The bound view, or a new one. All callers share one start. */
  ensureStarted(): Promise<EngineSessionView> {
    const view = this.#bound?.view;
    if (view?.sessionID) {
      if (!hasEnded(view.process)) return Promise.resolve(view);
      log.warn("opencode serve object was dead at fast path; starting fresh");
      this.drop();
    }
    if (this.#starting) return this.#starting.promise;
    const { cwd, spawnOptions: options } = this;
    if (!cwd || !options) {
      return Promise.reject(new Error(RECYCLED));
    }
    const start = { cwd, options };
    // Begins a moment later, when `#starting` already names it.
    const promise = Promise.resolve()
      .then(() => this.#start(start))
      .then((started) => {
        this.#options.onStarted(started.sessionID ?? "");
        return started;
      });
    this.#starting = { start, promise };
    // A failed start reports itself; one that nobody waits for must not end the application.
    promise.catch(() => undefined);
    return promise;
  }

  async #start(start: StartedWith, triesLeft = 1): Promise<EngineSessionView> {
    const isCurrent = () => this.#starting?.start === start;
    let view: EngineSessionView | null = null;
    try {
      const refusal = await this.#options.refuseWorkspace(start);
      if (refusal) throw new WorkspaceRefused(refusal);
      if (!isCurrent()) throw new Error(RECYCLED);
      view = this.#createView(start);
      await view.start();
      const engineSessionId = await view.createSession();
      // The engine answers the starts of many conversations at once, and what each then goes on with takes a while.
      await loopRounds.run(() => Promise.resolve());
      // The runner was terminated or recycled meanwhile; the view must not hold the engine for it.
      if (!isCurrent()) throw new Error(RECYCLED);
      if (hasEnded(view.process)) throw new EngineEndedError("The assistant engine stopped unexpectedly.");
      view.subscribe();
      this.#bound = { ...start, view };
      this.#starting = null;
      this.agentResumeId = engineSessionId;
      return view;
    } catch (error) {
      if (view) this.#options.release(view);
      // That engine is gone, and nothing was sent to it.
      const isGone = error instanceof EngineHungError || error instanceof EngineEndedError;
      if (isGone && triesLeft > 0 && isCurrent()) return this.#start(start, triesLeft - 1);
      if (isCurrent()) {
        this.#starting = null;
        const refused = error instanceof WorkspaceRefused ? error : null;
        const message = refused?.message ?? sanitizeError(failureText(error));
        this.lastSpawnError = message;
        log.warn("opencode start failed: %s", failureText(error));
        this.#options.onStartFailed(message, refused?.facts);
      }
      throw error;
    }
  }

  #createView({ cwd, options }: StartedWith): EngineSessionView {
    const view = this.#options.createServer({
      ownerSessionId: this.#options.sessionId,
      isChatActive: this.#options.isChatActive,
      serverCommand: options.agentCommand,
      cwd,
      dataDir: options.dataDir ?? opencodeDbPath(),
      env: options.buildEnv?.() ?? {},
      model: options.model ?? null,
      agent: options.agent ?? null,
      resumeSessionID: this.agentResumeId,
      configContent: options.opencodeConfig ?? "",
    });
    view.on("event", (event) => this.#options.onEvent(view, event));
    view.on("exit", ({ code }) => this.#options.onExit(view, code));
    view.on("error", (error) => this.#options.onError(view, error));
    return view;
  }

  /** Gives up the view, and a start in flight with it. The next start resumes the same engine session. */
  drop(): void {
    const view = this.#bound?.view;
    this.#bound = null;
    this.#starting = null;
    if (view) this.#options.release(view);
  }

  /** As `drop`, after a change that an idle engine has to pick up. */
  recycle(reason: string): void {
    const resumeId = this.agentResumeId || this.view?.sessionID || null;
    if (resumeId) this.#options.onIdentityRevoked(resumeId, "runner_recycled");
    this.drop();
    this.agentResumeId = resumeId;
    log.info("idle engine recycled (%s)", reason || "-");
  }

  /** Gives up the engine session itself: the next start makes a new one. */
  abandonSession(reason: string, errorCode: string): void {
    const previousResumeId = this.agentResumeId || this.view?.sessionID || "";
    this.drop();
    this.agentResumeId = null;
    this.#options.onSessionGivenUp(reason, errorCode, previousResumeId);
  }
}

/** A view that has lost its engine names no process any more. */
function hasEnded(process: EngineSessionView["process"]): boolean {
  return !process || process.exitCode !== null || process.signalCode !== null || process.killed;
}

function loggable(fingerprint: string | undefined): string {
  return (fingerprint || "-").slice(0, 80).replace(/[\r\n\t]/g, " ");
}
