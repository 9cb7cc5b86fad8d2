import type { ToolRecord } from "../../../shared/records/index.ts";
import { firstText, shorten } from "../../../shared/values/index.ts";

export const SLOW_SUBAGENT_MS = 45_000;
export const VERY_SLOW_SUBAGENT_MS = 90_000;

/** The engine session in which the call's sub-agent works; "" as long as the engine has not told. */
export const childSessionOf = ({ metadata }: ToolRecord): string =>
  firstText(metadata?.sessionId, metadata?.sessionID);

export const subagentTitle = ({ input, name }: ToolRecord): string =>
  shorten(firstText(input?.description, input?.prompt, name, "Subtask"), 120);

export function resultText(result: unknown): string {
  if (result === undefined || result === null) return "";
  return typeof result === "string" ? result : JSON.stringify(result);
}
