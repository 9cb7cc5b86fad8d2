import { sha256Hex } from "../base/index.ts";
import { isCalledPrivate } from "../files/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { type LongTaskJob, type LongTaskWake, REQUIRED_SCOPE_KEYS } from "../store/index.ts";
import type { Turns } from "../turn/index.ts";
import type { WakeAnswer, WakeHandler } from "./wake-delivery.ts";

export interface WakeContext {
  readonly sessions: Pick<SessionManager, "findById" | "hasTurnMessage"> & {
    readonly turns: Pick<SessionManager["turns"], "resolveTurnOwnerScope" | "firstAttemptOf">;
  };
  readonly turns: Pick<Turns, "sendUserMessage" | "limitsOf" | "isOpenTurn">;
}

const HOW_TO_GO_ON =
  "Inspect its logs and declared outputs with tovix_process_jobs. If it succeeded, verify and continue the original task. If it failed or its outcome is unknown, diagnose conservatively and recover only when replay is safe. Give the user the real outcome. Do not blindly start the same job again.";

/** Always the same for one wake, so the ledger answers a second delivery as a duplicate and starts no second turn. */
export const wakeTurnId = (wakeId: string): string => `turn_long_task_${sha256Hex(wakeId).slice(0, 32)}`;

/** Tells the agent of a job's end in a turn that shows no message of the user and never waits for one. */
export function createLongTaskWakeHandler({ sessions, turns }: WakeContext): WakeHandler {
  return async (wake, job) => {
    const refusal = refuseStranger(sessions, wake, job);
    if (refusal) return refusal;
    // The agent would take up work that the user has taken back, and of which it knows nothing any more.
    if (wasRewound({ sessions, turns }, job)) return { ok: false, permanent: true, error: "TURN_REMOVED" };
    const sent = await turns.sendUserMessage(
      wake.sessionId,
      `Continue completed background job ${job.id}`,
      [],
      {
        ...turns.limitsOf(wake.sessionId, job.turnId),
        engineText: engineTextOf(job),
        // They may be older than a turn that had to wait, and are what it reports all the same.
        expectedArtifactPaths: job.status === "succeeded" ? job.outputFiles : [],
        recordUser: false,
        nonInteractive: true,
        queueOrigin: "long_task",
        queueVisibility: "background",
        skipDocument: true,
        skipVision: true,
        turnId: wakeTurnId(wake.id),
        durableQueueKey: wake.id,
        sourceTurnId: job.turnId,
      },
    );
    return sent.ok ? { ok: true, duplicate: "duplicate" in sent } : { ok: false, error: sent.error };
  };
}

/** Null while the job still belongs to the conversation, the workspace and the account that started it. */
function refuseStranger(
  sessions: WakeContext["sessions"],
  wake: LongTaskWake,
  job: LongTaskJob,
): WakeAnswer | null {
  const forGood = (error: string) => ({ ok: false, permanent: true, error }) as const;
  if (!job.turnId || job.id !== wake.jobId || REQUIRED_SCOPE_KEYS.some((key) => job[key] !== wake[key]))
    return forGood("JOB_SCOPE_CHANGED");
  const session = sessions.findById(wake.sessionId);
  // An archived one can't be opened again, so nobody would read the answer.
  if (!session || session.status === "archived") return forGood("SESSION_NOT_FOUND");
  if (session.projectId !== wake.projectId) return forGood("PROJECT_SCOPE_CHANGED");
  const owner = sessions.turns.resolveTurnOwnerScope(wake.sessionId);
  // The account may only be unknown for the moment.
  if (!owner.ok) return { ok: false, error: owner.error };
  return owner.ownerScope === wake.ownerScope
    ? null
    : { ok: false, isOwnerAway: true, error: "OWNER_SCOPE_CHANGED" };
}

/** A job may have been started by another wake-up, which stores an answer and no request. */
function wasRewound({ sessions, turns }: WakeContext, { sessionId, turnId }: LongTaskJob): boolean {
  return !(
    turns.isOpenTurn(sessionId, turnId) ||
    sessions.hasTurnMessage(sessionId, sessions.turns.firstAttemptOf(turnId), "user") ||
    sessions.hasTurnMessage(sessionId, turnId, "assistant")
  );
}

function engineTextOf({ id, status, error, turnId, cwd, outputFiles }: LongTaskJob): string {
  // They may have become private since, and the model would go and read them.
  const toCheck = outputFiles.filter((file) => !isCalledPrivate(cwd, file));
  return [
    `A durable background process started by this conversation reached terminal state: ${status}.`,
    ...(error ? [error] : []),
    `Job id: ${id}`,
    `Original turn id: ${turnId}`,
    ...(toCheck.length > 0 ? ["", "Expected outputs:", ...toCheck.map((file) => `- ${file}`)] : []),
    HOW_TO_GO_ON,
  ].join("\n");
}
