import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { toolResultText } from "../../evidence/index.ts";
import { TERMINAL_LONG_TASK_STATUSES } from "../../store/index.ts";
import type { QueueItem, TurnCore } from "../model/index.ts";

/**
 * Whether the answer before has told already what this wake-up is for: the agent had looked at its job by itself, and
 * found it ended. A turn that was stopped or failed after that look has told nothing.
 */
export function isJobEndTold({ services }: TurnCore, sessionId: string, { options }: QueueItem): boolean {
  if (options.queueOrigin !== "long_task") return false;
  const { role, record } = services.sessionManager.getLastMessage(sessionId) ?? {};
  if (role !== "assistant" || record?.terminal !== "turn.completed") return false;
  return (record.tools ?? []).some(({ result }) => {
    const { jobId, status } = fieldsOf(parseJson(toolResultText(result)));
    return options.durableQueueKey === `wake:${jobId}` && TERMINAL_LONG_TASK_STATUSES.has(textOf(status));
  });
}
