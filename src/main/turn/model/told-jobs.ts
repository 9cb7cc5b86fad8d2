import type { ToolRecord } from "../../../shared/records/index.ts";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { toolResultText } from "../../evidence/index.ts";
import { TERMINAL_LONG_TASK_STATUSES } from "../../store/index.ts";
import type { TurnStartOptions } from "./turn-options.ts";

/** The background job of whose end a turn is to tell; null for any other turn. */
export const jobToTellOf = ({ queueOrigin, durableQueueKey }: TurnStartOptions): string | null =>
  queueOrigin === "long_task" ? (durableQueueKey?.replace(/^wake:/, "") ?? null) : null;

/** The jobs that the agent has looked at by itself and found ended. */
export const jobsFoundEnded = (tools: Iterable<ToolRecord>): string[] =>
  [...tools].flatMap(({ result }) => {
    const { jobId, status } = fieldsOf(parseJson(toolResultText(result)));
    return TERMINAL_LONG_TASK_STATUSES.has(textOf(status)) ? textOf(jobId) : [];
  });
