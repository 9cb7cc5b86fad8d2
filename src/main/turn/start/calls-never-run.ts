import type { ConversationMessage } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { whyNotRun } from "../../evidence/index.ts";

const MAX_CALLS = 20;
const CALL_CHARS = 200;

/**
 * The engine tells the model of each call in a turn that was cut off that it was aborted, so also a mail whose card was
 * still open may seem to have gone out. Empty when each of them had begun.
 */
export function callsNeverRun(last: ConversationMessage | undefined): string {
  const { terminal, tools = [] } = last?.record ?? {};
  if (!terminal || terminal === "turn.completed") return "";
  const calls = tools
    .filter(({ metadata }) => metadata?.refused === true)
    .map(
      (tool) => `- ${shorten(`${tool.name} ${JSON.stringify(tool.input)}`, CALL_CHARS)}: ${whyNotRun(tool)}`,
    );
  if (calls.length === 0) return "";
  const head =
    "The turn before was cut off. These of its calls never ran, so nothing of them has been sent or changed:";
  return [head, ...calls.slice(0, MAX_CALLS)].join("\n");
}
