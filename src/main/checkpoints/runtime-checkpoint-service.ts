/*
 * Takes checkpoints of a conversation's turn, restores them and forks them into new sessions.
 * Creating one runs from the hooks through capture and prepare to commit, and a restore uses that
 * same path to save the present state first. The restore then goes through engine, files, other
 * components and, in one transaction, transcript and completion record; a failure on that way
 * leads to #putBack, which works from the safety checkpoint. The set of restoring sessions is the
 * one piece of the service's own state that changes between calls. Events are announced after the
 * store step they report.
 */
import { errorMessage, getLogger } from "../base/index.ts";
import {
  type CheckpointComponentData,
  CodedError,
  type CompletedCheckpointRestore,
  type NewCheckpoint,
  type StoredCheckpoint,
} from "../store/index.ts";
import {
  type CapturedComponent,
  captureFileComponents,
  type RestoredFile,
  restoreFileComponents,
  TRACKED_FILE,
} from "./file-components.ts";
import type {
  CheckpointEvent,
  ForkedSession,
  RestoreRequest,
  RuntimeCheckpointServiceOptions,
} from "./service-options.ts";
import { resolveOwnedPath } from "./workspace-path.ts";

export type CreateRequest = Omit<NewCheckpoint, "components"> & {
  readonly workspacePath: string;
  readonly filePaths?: readonly string[];
  /** State beside the files, captured by the caller. */
  readonly extraComponents?: readonly CapturedComponent[];
};

/**
 * Restoring safetyCheckpointId brings back the files and components as they stood just before this
 * restore.
 */
export type RestoreResult = CompletedCheckpointRestore & {
  readonly files: readonly RestoredFile[];
  readonly safetyCheckpointId: string;
};

export type ForkRequest = {
  readonly checkpointId: string;
  readonly sessionId: string;
  readonly title?: string;
  readonly taskRunId?: string;
};

/**
 * Taken from the hook runner's own signature, so an event it doesn't know fails to compile.
 */
type HookEvent = Parameters<NonNullable<RuntimeCheckpointServiceOptions["hooks"]>["run"]>[0];

const SAFETY = "pre_restore_safety";

const log = getLogger("checkpoints");

const isFile = ({ type }: { readonly type: string }): boolean => type === TRACKED_FILE;

/** Takes conversations back to one of their turns, with the files and whatever else the turn left. */
export class RuntimeCheckpointService {
  readonly #options: RuntimeCheckpointServiceOptions;
  readonly #now: () => number;
  /**
   * Ids of the sessions with a restore under way, held in memory by this instance.
   */
  readonly #restoring = new Set<string>();

  constructor(options: RuntimeCheckpointServiceOptions) {
    if (!options.store) throw new CodedError("RUNTIME_CHECKPOINT_STORE_REQUIRED");
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  async create(request: CreateRequest): Promise<StoredCheckpoint> {
    const { workspacePath, filePaths = [], extraComponents = [], ...manifest } = request;
    const { sessionId, turnId } = manifest;
    const { store } = this.#options;
    // Asked before any file is read, so a refusal leaves no trace in the store.
    await this.#askHooks("checkpoint.before", { sessionId, turnId, kind: manifest.kind || "turn" });
    const prepared = store.prepare({
      ...manifest,
      components: [...captureFileComponents(workspacePath, filePaths), ...extraComponents],
      createdAt: manifest.createdAt ?? this.#now(),
    });
    // Prepare and commit are two steps, tied by the id and the integrityHash that prepare
    // returned.
    const checkpoint = store.commit(prepared.id, prepared.sessionId, prepared.integrityHash);
    const { id: checkpointId, kind } = checkpoint;
    this.#emit({ type: "checkpoint.committed", payload: { sessionId, turnId, checkpointId, kind } });
    try {
      await this.#askHooks("checkpoint.after", { sessionId, turnId, checkpointId });
    } catch (error) {
      // The checkpoint is there and announced: nobody can refuse it any more.
      log.warn("hook after a checkpoint failed: %s", errorMessage(error));
    }
    return checkpoint;
  }

  /** All or nothing: when a step fails, everything is as it was before. */
  async restore(request: RestoreRequest): Promise<RestoreResult> {
    const { sessionId, checkpointId } = request;
    // No await stands between this check and the add, so two calls can't both get through.
    if (this.#restoring.has(sessionId))
      throw new CodedError("RUNTIME_CHECKPOINT_STATE_CONFLICT", checkpointId);
    this.#restoring.add(sessionId);
    try {
      // The await matters: with a bare return, finally would free the session while its restore is
      // still running.
      return await this.#restoreOnce(request);
    } finally {
      this.#restoring.delete(sessionId);
    }
  }

  async fork({ checkpointId, sessionId, title, taskRunId }: ForkRequest): Promise<{
    readonly session: ForkedSession;
    readonly checkpoint: StoredCheckpoint;
  }> {
    const { store, createForkSession } = this.#options;
    if (!createForkSession) throw new CodedError("RUNTIME_CHECKPOINT_FORK_ADAPTER_UNAVAILABLE");
    const source = store.get(checkpointId, sessionId);
    // The session comes first because the forked checkpoint is stored under its id.
    const session = await createForkSession({ sourceSessionId: sessionId, checkpoint: source, title });
    // An empty taskRunId counts as not given and falls back to that of the source.
    const checkpoint = store.fork(checkpointId, sessionId, {
      sessionId: session.id,
      turnId: source.turnId,
      taskRunId: taskRunId || source.taskRunId,
      createdAt: this.#now(),
    });
    this.#emit({
      type: "checkpoint.forked",
      payload: {
        sessionId,
        checkpointId,
        forkSessionId: session.id,
        forkCheckpointId: checkpoint.id,
      },
    });
    return { session, checkpoint };
  }

  async #restoreOnce(request: RestoreRequest): Promise<RestoreResult> {
    const { checkpointId, sessionId } = request;
    const { store } = this.#options;
    const target = store.get(checkpointId, sessionId);
    // Components that aren't reversible are left out here, so they are neither checked, saved nor
    // changed.
    const components = store.componentData(checkpointId, sessionId).filter(({ reversible }) => reversible);
    // Checks, hook and safety checkpoint all come before beginRestore: when one of them fails, the
    // call rejects without a restore record or a failed event.
    this.#requireRestorable(request, components);
    await this.#askHooks("checkpoint.restore", { sessionId, checkpointId, phase: "before" });

    const safety = await this.#captureSafety(request, target, components);
    const { restore, plan } = store.beginRestore(checkpointId, sessionId, {
      safetyCheckpointId: safety.id,
      createdAt: this.#now(),
    });
    const about = { sessionId, checkpointId, restoreId: restore.id };
    this.#emit({ type: "checkpoint.restore.started", payload: about });
    const { unresolvedEffects } = plan;
    // The completion is passed in as a function, so that #apply can run it inside the transaction
    // with the rewind. By the time the catch runs, #putBack has already had its turn.
    const done = await this.#apply(request, target, components, safety, () =>
      store.completeRestore(restore.id, sessionId, { unresolvedEffects, completedAt: this.#now() }),
    ).catch((error) => {
      store.failRestore(restore.id, sessionId, errorMessage(error), this.#now());
      this.#emit({ type: "checkpoint.restore.failed", payload: { ...about, error: errorMessage(error) } });
      throw error;
    });
    this.#emit({
      type: "checkpoint.restore.completed",
      payload: { ...about, files: done.files, unresolvedEffects },
    });
    return { ...done, safetyCheckpointId: safety.id };
  }

  #requireRestorable(
    { workspacePath }: RestoreRequest,
    components: readonly CheckpointComponentData[],
  ): void {
    for (const component of components) {
      const { type, refId, payloadAvailable } = component;
      // Files are handled by this module; a component of another type needs restoreComponent.
      if (!payloadAvailable || (!isFile(component) && !this.#options.restoreComponent))
        throw new CodedError("RUNTIME_CHECKPOINT_ADAPTER_UNAVAILABLE", type);
      // The resolved path is dropped: the call is here to throw on a path outside the workspace
      // while nothing has been changed yet.
      if (isFile(component)) resolveOwnedPath(workspacePath, refId);
    }
  }

  /** The present state of everything that the restore is about to change. */
  async #captureSafety(
    request: RestoreRequest,
    target: StoredCheckpoint,
    components: readonly CheckpointComponentData[],
  ): Promise<StoredCheckpoint> {
    const { captureComponent } = this.#options;
    const extraComponents: CapturedComponent[] = [];
    for (const component of components.filter((entry) => !isFile(entry))) {
      // Other state needs both adapters: what can't be captured now could not be put back after a
      // failure.
      if (!captureComponent) throw new CodedError("RUNTIME_CHECKPOINT_ADAPTER_UNAVAILABLE", component.type);
      extraComponents.push(await captureComponent(component, request));
    }
    // Going through create means that hooks are asked and a commit is announced for the safety
    // checkpoint, too, and a refusal beforehand ends the restore. Files are captured by the same
    // refIds, so one that the restore would bring into being is recorded as absent and removed
    // again by #putBack.
    return this.create({
      id: request.safetyCheckpointId,
      parentCheckpointId: target.id,
      sessionId: target.sessionId,
      turnId: request.currentTurnId || target.turnId,
      kind: SAFETY,
      workspacePath: request.workspacePath,
      filePaths: components.filter(isFile).map(({ refId }) => refId),
      extraComponents,
    });
  }

  /** The transcript comes last, together with the note that the restore is complete: neither stands alone. */
  async #apply(
    request: RestoreRequest,
    { engineMessageId, turnId }: StoredCheckpoint,
    components: readonly CheckpointComponentData[],
    safety: StoredCheckpoint,
    complete: () => CompletedCheckpointRestore,
  ): Promise<CompletedCheckpointRestore & { readonly files: readonly RestoredFile[] }> {
    const { sessionId } = request;
    const { revertEngine, rewindSession, runInTransaction } = this.#options;
    let isEngineReverted = false;
    try {
      if (engineMessageId && revertEngine) {
        // A call that fails may still have reached the engine.
        isEngineReverted = true;
        // The answer replaces the assumption: false means that there is nothing to take back,
        // while a throw leaves the flag true.
        isEngineReverted = await revertEngine(sessionId, { turnId, engineMessageId });
        if (!isEngineReverted) throw new CodedError("RUNTIME_CHECKPOINT_ENGINE_RESTORE_FAILED");
      }
      const files = await this.#restoreComponents(request, components);
      // The callback has no await, so rewind and completion fall into one transaction. Files and
      // components lie outside it, which is why the catch has to put them back.
      return runInTransaction(() => {
        rewindSession?.(sessionId, turnId);
        return { ...complete(), files };
      });
    } catch (error) {
      await this.#putBack(request, safety, isEngineReverted);
      throw error;
    }
  }

  async #restoreComponents(
    request: RestoreRequest,
    components: readonly CheckpointComponentData[],
  ): Promise<readonly RestoredFile[]> {
    const files = restoreFileComponents(request.workspacePath, components.filter(isFile));
    for (const component of components.filter((entry) => !isFile(entry)))
      await this.#options.restoreComponent?.(component, request);
    return files;
  }

  /** The failure that led here is the one to tell, so one that comes on top is only logged. */
  async #putBack(
    request: RestoreRequest,
    safety: StoredCheckpoint,
    isEngineReverted: boolean,
  ): Promise<void> {
    const { store, unrevertEngine } = this.#options;
    const { sessionId } = request;
    try {
      // First, since it may change files, too.
      if (isEngineReverted) await unrevertEngine?.(sessionId);
    } catch (error) {
      log.error("engine not taken back after a failed restore: %s", errorMessage(error));
    }
    // A try of its own, so that a failed engine call doesn't keep the files from being put back.
    try {
      const components = store.componentData(safety.id, sessionId).filter(({ reversible }) => reversible);
      // The transcript needs no step here: its rewind is undone with the transaction.
      await this.#restoreComponents(request, components);
    } catch (error) {
      log.error("state not put back after a failed restore: %s", errorMessage(error));
    }
  }

  async #askHooks(event: HookEvent, payload: Record<string, unknown>): Promise<void> {
    const { hooks } = this.#options;
    // Without a hook runner, or with the variable set to exactly "0", every event is allowed.
    if (!hooks || process.env.TOVIX_PUBLIC_HOOKS_V1 === "0") return;
    const { allow, reason } = await hooks.run(event, payload);
    if (!allow) throw new CodedError("RUNTIME_CHECKPOINT_HOOK_DENIED", reason);
  }

  /**
   * A listener that throws is logged and no more, because the step it is told of is already
   * stored.
   */
  #emit(event: CheckpointEvent): void {
    try {
      this.#options.emit?.(event);
    } catch (error) {
      log.warn("%s not announced: %s", event.type, errorMessage(error));
    }
  }
}
