import { existsSync } from "node:fs";
import { errorMessage, getLogger } from "../../base/index.ts";
import { opencodeDbPath, resolveOpencodeCommand, userDataPath, userHome } from "../../config/index.ts";
import type { ModelExecution } from "../../models/index.ts";
import { prepareLoginShellPath, removeActiveMcpConfig } from "../config/index.ts";
import { WorkspaceAgreements } from "../policy/index.ts";
import type { OpencodeAgentSession, RunnerPayload } from "../runner/index.ts";
import { getSharedServer, resetSharedServer, warmUpEngine } from "../server/index.ts";
import { answersOf, createRunner } from "./create-runner.ts";
import { applyLiveEnvToPool, terminateIdleRunners } from "./live-config.ts";
import { createManagedConfigRefresh } from "./managed-refresh.ts";
import { provisionRunner } from "./provision.ts";
import type { EnsureOptions, PoolServices, RunnerExtraOptions } from "./types.ts";
import { WorkspaceGate } from "./workspace-gate.ts";

const log = getLogger("runner-pool");

/**
 * The engine runners of the application, one for each conversation. A runner is made ready before each turn with
 * what holds at that moment, and stays until its conversation ends or its settings change.
 */
export class SessionRunnerPool {
  readonly #services: PoolServices;
  readonly #workspaces: WorkspaceGate;
  readonly #runners = new Map<string, OpencodeAgentSession>();
  #searchPath: Promise<void> | null = null;

  constructor(services: PoolServices) {
    this.#services = services;
    this.#workspaces = new WorkspaceGate(
      new WorkspaceAgreements(userDataPath("workspace-agreements.json")),
      (review) => services.askAboutWorkspace(review),
    );
  }

  /** Once at start-up: clears what a crash left and asks ahead for what the first runner would wait for. */
  prepare(): void {
    removeActiveMcpConfig();
    void this.findSearchPath();
  }

  /** Asks the user's login shell for its search path. `ensure` would stand still for the answer. Never fails. */
  findSearchPath(): Promise<void> {
    this.#searchPath ??= prepareLoginShellPath(process.platform, userHome(), process.env)
      .catch((error) => log.warn("no search path of the login shell: %s", errorMessage(error)))
      .finally(() => {
        this.#searchPath = null;
      });
    return this.#searchPath;
  }

  has(sessionId: string): boolean {
    return this.#runners.has(sessionId);
  }

  getSessionIds(): string[] {
    return [...this.#runners.keys()];
  }

  get(sessionId: string): OpencodeAgentSession | null {
    return this.#runners.get(sessionId) ?? null;
  }

  /**
   * The conversation's runner with the settings of this moment; starts its engine unless `lazy`. When there are no
   * valid settings, a runner that had some for the same model goes on with them. Throws when there is none.
   */
  ensure(
    sessionId: string,
    cwd: string,
    extra: RunnerExtraOptions = {},
    { lazy = false, requireFreshConfig = false }: EnsureOptions = {},
  ): OpencodeAgentSession {
    const agentCommand = resolveOpencodeCommand();
    if (!agentCommand) throw new Error("OPENCODE_NOT_READY");
    const existing = this.get(sessionId);
    const present = existing?.spawnOptions ?? null;
    const provisioned = provisionRunner({ sessionId, cwd, agentCommand, extra, present }, this.#services);
    if (!provisioned.ok) {
      if (requireFreshConfig || !hasGoodOptions(existing, extra.modelExecution)) {
        throw new Error(provisioned.error);
      }
      log.warn("%s; keeping last-known-good runner for session %s", provisioned.reason, sessionId);
      if (!lazy) existing.ensureProcess(cwd, existing.spawnOptions);
      return existing;
    }
    const options = {
      ...provisioned.options,
      refreshManagedModelConfig: createManagedConfigRefresh(
        extra,
        (...renewed) => this.ensure(sessionId, cwd, ...renewed),
        this.#services,
      ),
    };
    const runner = existing ?? this.#create(sessionId);
    runner.ensureProcess(cwd, options, { lazy });
    if (this.get(sessionId) === runner) return runner;
    // Other models gave the engine session up, and whoever heard of that has ended the runner.
    const fresh = this.#create(sessionId);
    fresh.ensureProcess(cwd, { ...options, resumeSessionId: null }, { lazy });
    return fresh;
  }

  #create(sessionId: string): OpencodeAgentSession {
    const runner = createRunner(sessionId, this.#services, this.#workspaces);
    this.#runners.set(sessionId, runner);
    return runner;
  }

  /**
   * Starts the engine of a conversation that was made ready, and has it read what its first prompt would wait for.
   * Never fails, and asks the user nothing.
   */
  async warmUp(sessionId: string): Promise<void> {
    const { cwd, spawnOptions } = this.get(sessionId) ?? {};
    if (!cwd || !spawnOptions || !existsSync(cwd) || !this.#workspaces.isOpen(cwd)) return;
    const server = getSharedServer({
      serverCommand: spawnOptions.agentCommand,
      cwd,
      dataDir: opencodeDbPath(),
      env: spawnOptions.buildEnv?.() ?? {},
      configContent: spawnOptions.opencodeConfig ?? "",
      ...answersOf(this.#services),
    });
    await warmUpEngine(server, cwd, spawnOptions.model ?? null);
  }

  /** Why the engine may not work in a folder as things stand. Null when it may. */
  refuseWorkspace(cwd: string): string | null {
    return this.#workspaces.refuseUnasked(cwd)?.message ?? null;
  }

  diagnostics(sessionId: string): Readonly<Record<string, unknown>> | null {
    return this.get(sessionId)?.diagnostics() ?? null;
  }

  /** False when the runner is busy or there is nothing to send. */
  sendMessage(sessionId: string, payload: RunnerPayload): boolean {
    const runner = this.get(sessionId);
    if (!runner) throw new Error("NO_RUNNER");
    return runner.sendUserMessage(payload);
  }

  interrupt(sessionId: string): void {
    this.get(sessionId)?.interrupt();
  }

  /** Holds from the next permission request on. Idle engines start anew with the next turn. */
  applyPermissionMode(
    mode: string,
    accepts: (sessionId: string) => boolean = () => true,
  ): { ok: true; restarted: string[] } {
    const restarted: string[] = [];
    for (const [sessionId, runner] of this.#runners) {
      if (!accepts(sessionId)) continue;
      runner.setPermissionMode(mode);
      if (!runner.isAlive() || runner.isBusy()) continue;
      runner.terminate();
      restarted.push(sessionId);
    }
    return { ok: true, restarted };
  }

  applyLiveEnvironment(patch: Readonly<Record<string, string>>): { applied: string[]; failed: string[] } {
    return applyLiveEnvToPool(this, patch);
  }

  terminateIdleAll(): void {
    terminateIdleRunners(this);
  }

  /** Ends the conversation's runner; its engine goes on for the others. */
  terminateSession(sessionId: string): void {
    this.get(sessionId)?.terminate();
    this.#runners.delete(sessionId);
  }

  /** At quit. Completes when the engines are gone; whoever can't wait need not. */
  async terminateAll(): Promise<void> {
    for (const sessionId of this.getSessionIds()) this.terminateSession(sessionId);
    removeActiveMcpConfig();
    await resetSharedServer();
  }
}

/** Whether a runner can go on as it is, for lack of valid settings: only when it had some, and for this model. */
function hasGoodOptions(
  runner: OpencodeAgentSession | null,
  execution: ModelExecution | null | undefined,
): runner is OpencodeAgentSession & { readonly spawnOptions: object } {
  const options = runner?.spawnOptions;
  if (!options) return false;
  const { agentCommand, opencodeConfig, modelConfigFingerprint, model } = options;
  const complete = [agentCommand, opencodeConfig, modelConfigFingerprint].every((text) => text?.trim());
  if (!complete || !execution) return complete;
  return model?.modelID === execution.model.modelID && model.providerID === execution.model.providerID;
}
