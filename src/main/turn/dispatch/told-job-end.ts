import { jobsFoundEnded, jobToTellOf, type QueueItem, type TurnCore } from "../model/index.ts";

/**
 * Whether the answer before has told already what this wake-up is for: the agent had looked at its job by itself, and
 * found it ended. A turn that was stopped or failed after that look has told nothing.
 */
export function isJobEndTold({ services }: TurnCore, sessionId: string, { options }: QueueItem): boolean {
  const jobId = jobToTellOf(options);
  if (!jobId) return false;
  const { role, record } = services.sessionManager.getLastMessage(sessionId) ?? {};
  if (role !== "assistant" || record?.terminal !== "turn.completed") return false;
  return jobsFoundEnded(record.tools ?? []).includes(jobId);
}
