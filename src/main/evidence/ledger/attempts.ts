import { basename } from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { isSubagentTool, readToolInput } from "../../../shared/turn/index.ts";
import { distinct, textOf } from "../../../shared/values/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { checksRunBy } from "./check-commands.ts";
import { normalizeToolEvidence } from "./tool-evidence.ts";
import { reportsFailure } from "./tool-outcome.ts";

/** When these fail, there was nothing to find: `grep` without a match, for instance. */
const LOOKS =
  /^(?:awk|cat|cd|command|date|diff|du|echo|false|file|find|grep|head|less|ls|pgrep|printf|ps|pwd|rg|sleep|sort|stat|tail|test|tree|true|type|wc|which|\[|git (?:diff|grep|log|ls-\S+|rev-parse|show|status))(?: |$)| --(?:version|help)(?: |$)/;

/** What a call tried to do. A call that only looks tried nothing. */
export function attemptsOf(tool: ToolRecord): string[] {
  if (resolveToolSemantics(tool).replaySafe) return [];
  const command = readToolInput(tool.input, "command");
  if (!command) return [tool.name || "tool"];
  const calls = parseShellCommand(command)
    .pipelines.flat()
    .flatMap(({ words: [program = "", ...rest], outputs }) => {
      const call = [basename(program), ...rest].join(" ");
      const writes = outputs.some((output) => output !== "/dev/null");
      return call && (writes || !LOOKS.test(call)) ? [call] : [];
    });
  return distinct(calls.map((call) => checksRunBy(call)[0] ?? nameOfCall(call)));
}

/** `git push` again is the same attempt with other options, `python3 b.py` after `python a.py` as well. */
const nameOfCall = (call: string): string =>
  /^[^\s\d]+(?:[\d.]* [a-z][a-z-]*(?= |$))?/.exec(call)?.[0] ?? call;

/** Also where a script or a tool server ends well, and reports that it could not do its work. */
export const wentWell = (tool: ToolRecord): boolean =>
  normalizeToolEvidence(tool).success && !reportsFailure(tool);

/**
 * Whether something that was tried was left undone. Whatever went well after a failure may have made up for it; after a
 * refusal only the same thing does, which the user then has allowed.
 */
export function leftSomethingUndone(tools: readonly ToolRecord[]): boolean {
  // What a sub-agent did, its own calls tell.
  const calls = tools.filter((tool) => !isSubagentTool(tool));
  const last = calls.findLast((call) => attemptsOf(call).length > 0);
  if (last && !wentWell(last)) return true;
  return calls.some((call, index) => {
    const attempt = call.metadata?.refused === true && attemptsOf(call).at(-1);
    if (!attempt) return false;
    return !calls.slice(index + 1).some((later) => attemptsOf(later).includes(attempt) && wentWell(later));
  });
}

/** Only such a call leaves it open what it has done: one that still waited for its card has done nothing. */
export const wasCutOff = ({ status, endedAt, metadata }: ToolRecord): boolean =>
  status === "failed" && !endedAt && !metadata?.refused;

const NOT_RUN: Readonly<Record<string, string>> = {
  none: "not run, since the user had not answered whether it may",
  words: "not run, since the user answered in words whether it may",
};

/** Of a call that was refused. */
export const whyNotRun = ({ metadata }: ToolRecord): string =>
  NOT_RUN[textOf(metadata?.userAnswer)] ?? "refused by the user";
