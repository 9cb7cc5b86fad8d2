import { isDeepStrictEqual } from "node:util";
import type { ConversationMessage, ToolRecord } from "../../../shared/records/index.ts";
import { isFileWritingTool, mailEndsIn, writtenPaths } from "../../../shared/turn/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { attemptsOf, mayReachOthers, toolResultText, wasCutOff, whyNotRun } from "../../evidence/index.ts";

const MAX_CALLS = 20;
const CALL_CHARS = 800;
/** Short enough that a mail's long text leaves room for the recipients and files behind it. */
const VALUE_CHARS = 200;

const NEVER_RUN =
  "The turn before was cut off. These of its calls never ran, so nothing of them has been sent or changed:";
const RAN_SINCE =
  "After one of those, these similar calls did run. Where one of them did what a call above was for, as a mail does that was corrected, that is done, so do not do it again:";
const WENT_OUT =
  "The turn before was cut off while these mails were being sent. They did go out, so do not send them again:";

const CUT_OFF =
  "The turn before was cut off while these calls ran. What they had sent, ordered or changed by then stands, and may have been paid for. Look for it before you do the same again. Where it can't be seen, and a second time would cost money or reach other people, tell the user so and ask first:";

const CUT_OFF_HERE =
  "The turn before was cut off while these calls ran. They could reach nobody, so nothing was sent, ordered or paid for. What they write may be there in part: look at it, then do them again as needed:";

/** What is known by now of a mail that a stop or a crash has met, by the status of its step. */
const NOT_SENT: Readonly<Record<string, string>> = {
  stopped: "not on its way when the turn was cut off",
  failed: "the mail server did not take it",
};

/**
 * The engine tells the model of each call in a turn that was cut off that it was aborted: also of a mail whose card was
 * still open, which then may seem to have gone out, and of an order that its service has taken. Empty for any other turn.
 */
export function tellCutOffCalls(last: ConversationMessage | undefined): string {
  const { terminal, tools = [], timeline = [] } = last?.record ?? {};
  if (!terminal || terminal === "turn.completed") return "";
  const mailEnds = mailEndsIn(timeline);
  const cutOff = tools.filter(wasCutOff);
  const notSent = (tool: ToolRecord) => NOT_SENT[mailEnds.get(tool.id) ?? ""];
  // Of what was called again word for word, the last call tells.
  const isLast = (tool: ToolRecord, index: number) =>
    !tools
      .slice(index + 1)
      .some((later) => later.name === tool.name && isDeepStrictEqual(later.input, tool.input));
  const neverRun = tools
    .filter(isLast)
    .filter((tool) => isRefused(tool) || (wasCutOff(tool) && notSent(tool)));
  const wentOut = cutOff.filter((tool) => mailEnds.get(tool.id) === "done");
  const begun = cutOff.filter((tool) => !mailEnds.has(tool.id) && attemptsOf(tool).length > 0);
  return [
    ...listed(NEVER_RUN, neverRun, (tool) => `: ${(wasCutOff(tool) && notSent(tool)) || whyNotRun(tool)}`),
    ...listed(
      RAN_SINCE,
      ranSince(neverRun, tools),
      ({ result }) => `: answered ${shorten(toolResultText(result), VALUE_CHARS)}`,
    ),
    ...listed(WENT_OUT, wentOut, () => ""),
    ...listed(CUT_OFF, begun.filter(mayReachOthers), () => ""),
    ...listed(
      CUT_OFF_HERE,
      begun.filter((tool) => !mayReachOthers(tool)),
      () => "",
    ),
  ].join("\n");
}

const isRefused = ({ metadata }: ToolRecord): boolean => metadata?.refused === true;

/** Whether a later call has done what one of `neverRun` was for, only its reader knows. */
function ranSince(neverRun: readonly ToolRecord[], tools: readonly ToolRecord[]): ToolRecord[] {
  return tools.filter(
    (tool, index) =>
      !isRefused(tool) &&
      !wasCutOff(tool) &&
      neverRun.some(
        (other) => tools.indexOf(other) < index && aimsOf(other).some((aim) => aimsOf(tool).includes(aim)),
      ),
  );
}

const aimsOf = (tool: ToolRecord): string[] =>
  isFileWritingTool(tool.name) ? writtenPaths(tool.input) : attemptsOf(tool);

function listed(head: string, calls: readonly ToolRecord[], outcomeOf: (call: ToolRecord) => string) {
  const lines = calls.map((call) => `- ${call.name} ${inShort(call.input)}${outcomeOf(call)}`);
  return lines.length > 0 ? [head, ...lines.slice(0, MAX_CALLS)] : [];
}

function inShort(input: ToolRecord["input"]): string {
  const written = JSON.stringify(input, (_name, value) =>
    typeof value === "string" ? shorten(value, VALUE_CHARS) : value,
  );
  return shorten(written, CALL_CHARS);
}
