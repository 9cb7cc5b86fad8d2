import { asksByExitCode } from "../../../shared/engine-plugins/index.ts";
import { parseShellCommand, type ShellCall } from "../../tools/index.ts";
import { commandLineOf } from "./command-line.ts";

const ONLY_LEADS_THERE = /^(?:cd|echo|printf|export)(?= |$)/;
/** `set -e` or `set -o pipefail` lets any call decide how the line ends. */
const SETS_RULES = /^set(?= |$)/;

const nameOf = ({ words }: ShellCall) => words.join(" ");

/** Behind these only the shell knows what was the last to run. */
const MAY_PASS_OVER = /\|\||\b(?:if|while|until|case)\b/;

/** The steps of the pipe with which a command line ends. None where another one may have been the last to run. */
export function stepsPipedBy(input: Readonly<Record<string, unknown>>): string[] {
  const line = commandLineOf(input);
  const pipes = parseShellCommand(line).pipelines.filter(({ length }) => length > 1);
  const last = pipes.at(-1) ?? [];
  const others = pipes.slice(0, -1).flat();
  let isSure = others.length === 0 || !MAY_PASS_OVER.test(line);
  for (let before = last[0]?.afterSuccessOf; before; before = before.afterSuccessOf)
    if (others.includes(before)) isSure = false;
  return isSure ? last.map((call) => nameOf(call).split("\n")[0] ?? "") : [];
}

/**
 * The programs of each pipe, where a command line may go on behind one. Missing for a loop too, where noting each step would take
 * long.
 */
export function pipesIn(input: Readonly<Record<string, unknown>>): string[] | undefined {
  const line = commandLineOf(input);
  const { pipelines } = parseShellCommand(line);
  if (pipelines.length < 2 || !/[^|]\|[^|]/.test(line) || /\bdo\b.*\bdone\b/s.test(line)) return undefined;
  return pipelines
    .filter(({ length }) => length > 1)
    .map((pipe) => pipe.map(({ words }) => words[0]).join("|"));
}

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
