import { asksByExitCode } from "../../../shared/engine-plugins/index.ts";
import { parseShellCommand, type ShellCall } from "../../tools/index.ts";
import { commandLineOf } from "./command-line.ts";

const ONLY_LEADS_THERE = /^(?:cd|echo|printf|export)(?= |$)/;
/** `set -e` or `set -o pipefail` lets any call decide how the line ends. */
const SETS_RULES = /^set(?= |$)/;

const nameOf = ({ words }: ShellCall) => words.join(" ");

/** Whether a command line that ends with 1 has not failed, but answered "no". */
export function answersByExitCode(input: Readonly<Record<string, unknown>>): boolean {
  const { pipelines, complete } = parseShellCommand(commandLineOf(input));
  const last = pipelines.at(-1)?.at(-1);
  if (!complete || !last || pipelines.flat().some((call) => SETS_RULES.test(nameOf(call)))) return false;
  // Of calls that are joined by `&&` each may have been the last to run.
  for (let before = last.afterSuccessOf; before; before = before.afterSuccessOf)
    if (!asksByExitCode(nameOf(before)) && !ONLY_LEADS_THERE.test(nameOf(before))) return false;
  return asksByExitCode(nameOf(last));
}
