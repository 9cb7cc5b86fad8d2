import { parseShellCommand, type ShellCall } from "../../tools/index.ts";
import { commandLineOf } from "./command-line.ts";

/**
 * These end with 1 when they found nothing or a difference, and with another code when they fail. npm fails with 1 too,
 * and says so.
 */
const ASKS = /^(?:[efz]?grep|rg|pgrep|diff|cmp|test|\[\[?|git (?:diff|grep)|npm outdated)(?= |$)/;
const ONLY_LEADS_THERE = /^(?:cd|echo|printf|export)(?= |$)/;
/** `set -e` or `set -o pipefail` lets any call decide how the line ends. */
const SETS_RULES = /^set(?= |$)/;

/** Whether a command line that ends with 1 has not failed, but answered "no". */
export function answersByExitCode(input: Readonly<Record<string, unknown>>): boolean {
  const { pipelines, complete } = parseShellCommand(commandLineOf(input));
  const nameOf = ({ words }: ShellCall) => words.join(" ");
  const last = pipelines.at(-1)?.at(-1);
  if (!complete || !last || pipelines.flat().some((call) => SETS_RULES.test(nameOf(call)))) return false;
  // Of calls that are joined by `&&` each may have been the last to run.
  for (let before = last.afterSuccessOf; before; before = before.afterSuccessOf)
    if (!ASKS.test(nameOf(before)) && !ONLY_LEADS_THERE.test(nameOf(before))) return false;
  return ASKS.test(nameOf(last));
}
