import { errorMessage, getLogger } from "../base/index.ts";
import { fenceOf, type LongTaskJob, type LongTaskStore, type LongTaskWake } from "../store/index.ts";

export type WakeAnswer =
  | { readonly ok: true; readonly duplicate?: boolean }
  /** Tried again later, unless it is `permanent`; for weeks while the job's owner is signed out. */
  | {
      readonly ok: false;
      readonly permanent?: boolean;
      readonly isOwnerAway?: boolean;
      readonly error?: string;
    };

/** May be called twice for one wake: the application can end between the delivery and its record. */
export type WakeHandler = (wake: LongTaskWake, job: LongTaskJob) => Promise<WakeAnswer>;

export type WakeCounts = Record<"claimed" | "delivered" | "released" | "abandoned", number>;

/** With the store's back-off, the last comes almost eight hours after the first. */
const MAX_ATTEMPTS = 100;
/** A month, as long as a finished job is kept. */
const MAX_ATTEMPTS_WHILE_AWAY = 8640;
/** Wakes that wait out their back-off take places too, and must not keep a new one out. */
const WAKES_PER_RUN = 100;

const log = getLogger("long-task");

/** Hands the wakes that are due to `onWake`, one after another. */
export async function deliverWakes(
  store: LongTaskStore,
  lease: { readonly holder: string; readonly ttlMs: number },
  onWake: WakeHandler,
): Promise<WakeCounts> {
  const { wakes } = store;
  const claimed = wakes.claimPendingWakes({ ...lease, limit: WAKES_PER_RUN });
  const counts = { claimed: claimed.length, delivered: 0, released: 0, abandoned: 0 };
  for (const wake of claimed) {
    const answer = await attemptDelivery(store, wake, onWake);
    if (answer.ok) {
      if (wakes.completeWake(wake.id, fenceOf(wake)).ok) counts.delivered += 1;
      continue;
    }
    const failure = { ...fenceOf(wake), error: answer.error };
    const mostAttempts = answer.isOwnerAway ? MAX_ATTEMPTS_WHILE_AWAY : MAX_ATTEMPTS;
    if (answer.permanent || wake.attemptCount >= mostAttempts) {
      log.info("%s is abandoned: %s", wake.id, answer.error);
      if (wakes.abandonWake(wake.id, failure).ok) counts.abandoned += 1;
    } else if (wakes.releaseWake(wake.id, failure).ok) counts.released += 1;
  }
  return counts;
}

async function attemptDelivery(
  store: LongTaskStore,
  wake: LongTaskWake,
  onWake: WakeHandler,
): Promise<WakeAnswer> {
  const job = store.jobs.getJobTrusted(wake.jobId);
  if (!job) return { ok: false, error: "JOB_NOT_FOUND" };
  if (job.replayPolicy === "never") return { ok: false, permanent: true, error: "AUTO_WAKE_DISABLED" };
  try {
    return await onWake(wake, job);
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
