import { failWhenLate } from "../../../shared/time-limit/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import type { RunnerCollaborators } from "./collaborators.ts";
import { findUnfinishedSummary, isEmptyEngineSession } from "./engine-history.ts";
import type { EngineBinding } from "./start.ts";
import type { EngineStop } from "./stop.ts";
import { compactionTimeoutMs } from "./timing.ts";

export interface CompactionBody {
  readonly providerID?: string;
  readonly modelID?: string;
  readonly auto: boolean;
  readonly reason?: string;
}

const TIMED_OUT = "COMPACTION_TIMEOUT";
const NOT_WRITTEN = "COMPACTION_NOT_WRITTEN";

/** Has the engine summarize its session. Never fails: without a summary the next turn simply runs as it is. */
export async function compactEngineSession(
  {
    sessionId,
    engine,
    stop,
    collaborators,
  }: {
    readonly sessionId: string;
    readonly engine: EngineBinding;
    readonly stop: EngineStop;
    readonly collaborators: RunnerCollaborators;
  },
  body: CompactionBody,
): Promise<boolean> {
  const { reason = "" } = body;
  // The engine summarizes only with a model that the call names.
  const { providerID = "", modelID = "" } = body.modelID ? body : (engine.spawnOptions?.model ?? {});
  const marks = { runtime: "opencode", mode: "native", reason } as const;
  const timeoutMs = compactionTimeoutMs();
  let engineSessionId = "";
  try {
    const view = await engine.ensureStarted();
    engineSessionId = view.sessionID ?? "";
    refreshCompactionMemory(collaborators, sessionId, view);
    try {
      // Told that this is automatic, the engine would go on with work of its own after the summary.
      const summary = { providerID, modelID, auto: false };
      // With a summary of nothing in it, a new engine session would no longer be given the conversation's history.
      if (!(await isEmptyEngineSession(view))) {
        await failWhenLate(view.summarize(summary, { timeoutMs }), timeoutMs, TIMED_OUT);
        // The engine answers the same when the model gave it none.
        const unfinished = await findUnfinishedSummary(view);
        for (const messageId of unfinished) await view.removeMessage(messageId);
        if (unfinished.length > 0) throw new Error(NOT_WRITTEN);
      }
    } catch (error) {
      // The next prompt must not queue behind a summary that nobody waits for any more.
      if (/TIMEOUT/.test(failureText(error))) await stop.end(view, null);
      throw error;
    }
  } catch (error) {
    const message = failureText(error).includes("OPENCODE_HTTP_TIMEOUT") ? TIMED_OUT : failureText(error);
    log.warn(
      "opencode context compaction failed: session=%s cwd=%s provider=%s model=%s reason=%s error=%s",
      sessionId,
      engine.cwd || "-",
      providerID || "-",
      modelID || "-",
      reason || "-",
      message,
    );
    const code = error instanceof Error ? error.name : "Error";
    record("session compaction failure memory update failed", () =>
      collaborators.compactionMemory.markSessionCompactionFailed(sessionId, {
        ...marks,
        providerID,
        modelID,
        code,
        error: message,
      }),
    );
    return false;
  }
  record("session compaction memory update failed", () =>
    collaborators.compactionMemory.markSessionCompacted(sessionId, { ...marks, engineSessionId }),
  );
  return true;
}

/** Gives the engine's next compaction the latest summary of the conversation. */
export function refreshCompactionMemory(
  { compactionMemory }: RunnerCollaborators,
  sessionId: string,
  view: EngineSessionView,
): void {
  record("compaction memory refresh failed", () =>
    compactionMemory.writeCompactionMemoryFile(sessionId, view.sessionID ?? ""),
  );
}

function record(failed: string, write: () => unknown): void {
  try {
    write();
  } catch (error) {
    log.warn(`${failed}: %s`, failureText(error));
  }
}
