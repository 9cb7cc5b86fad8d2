import type { ToolRecord } from "../../../shared/records/index.ts";
import { resultText } from "../subagents/index.ts";

const MAX_HANDOFF_CHARS = 16_000;

export const projectedTaskId = ({ id }: ToolRecord): string =>
  `worker_${id.replace(/[^A-Za-z0-9_.:-]/g, "_").slice(0, 180)}`;

export const hasEnded = ({ status }: ToolRecord): boolean =>
  status === "done" || status === "completed" || status === "failed";

/** What a sub-agent handed back, without the markup that the engine puts around it. */
export function subagentHandoffText(result: unknown): string {
  const text = resultText(result);
  const start = text.search(/<task_result>/i);
  const inner = start < 0 ? null : /^<task_result>(.*?)<\/task_result>/is.exec(text.slice(start));
  return (inner?.[1] ?? text).trim().slice(0, MAX_HANDOFF_CHARS);
}

/** How a sub-agent's call ends its task. One that hands nothing back has failed. */
export function outcomeOf({ status, result }: ToolRecord): { handoff: string } | { error: string } {
  if (status === "failed") return { error: resultText(result) || "delegated task failed" };
  const handoff = subagentHandoffText(result);
  return handoff ? { handoff } : { error: "SUBAGENT_HANDOFF_EMPTY" };
}
