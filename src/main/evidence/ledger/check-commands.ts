import { basename } from "node:path";
import { FAILED_STEP } from "../../../shared/engine-plugins/index.ts";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { parseShellCommand, type ShellCall } from "../../tools/index.ts";
import { toolResultText } from "./tool-outcome.ts";

const CHECKS = {
  tests:
    /\b(?:(?:npm|pnpm|yarn|bun) (?:run )?test|node --test|node scripts\/test-\w*|pytest|unittest|vitest|jest|playwright|mocha|rspec|phpunit|ctest|(?:cargo|go|dotnet|swift|deno|make|mvnw?|gradlew?)(?: \S+){0,3}? test)\b/i,
  types: /\btsc\b|\btype-?check/i,
  lint: /\b(?:es)?lint\b/i,
};

/** `cat vitest.config.ts` and `npm install jest` name a check without running it. */
const RUNS_NO_CHECK =
  /^(?:awk|cat|cd|cp|diff|echo|find|git|grep|head|ls|mkdir|mv|printf|pwd|rg|rm|sed|sort|stat|tail|tee|test|touch|tree|wc|which|(?:npm|pnpm|yarn|bun|pip3?) (?:i|install|add|ls|view))(?: |$)| --(?:version|help|collect-only|list(?:Tests)?)(?: |$)/i;

/** How the common test runners sum up a run that failed. */
const FAILURE_SUMMARY =
  /\b[1-9]\d{0,5} (?:failed|failing)\b|^(?:# |ℹ )fail [1-9]|^FAIL(?:ED)?\b|^npm (?:ERR!|error)|\berror TS\d|\bBUILD FAIL|^make: \*\*\*|^Failed!|\b[1-9]\d{0,5} failures?\b|\bFailures: [1-9]/m;

/** How they tell that some tests have passed. A project's own script may have any name, and starts them all the same. */
const PASSED_TESTS =
  /\b[1-9]\d{0,5} pass(?:ed|ing)\b|^(?:# |ℹ )pass [1-9]|^Ran [1-9]\d{0,5} tests?\b|\bPassed: +[1-9]|\bTests run: [1-9]/m;

const SUMMARY_CHARS = 4000;
/** The number stands before the word or behind it, and the sum comes last. */
const FAILED_TESTS = /\b([1-9]\d{0,5}) fail|\bfail\w*\W{1,8}([1-9]\d{0,5})\b/gi;

const MOST_LINES = 8;
const LINE_CHARS = 120;

export interface FailedTests {
  readonly count: number;
  /** Which they are: the first lines that tell of a failure, without figures such as the time that it took. */
  readonly lines: readonly string[];
}

/** The tests that have failed by what their run says itself. */
export function failedTestsIn(output: string): FailedTests | undefined {
  const summary = output.slice(-SUMMARY_CHARS);
  const [, before, behind] = Array.from(summary.matchAll(FAILED_TESTS)).at(-1) ?? [];
  const count = Number(before ?? behind);
  if (!count) return undefined;
  const lines = summary.split("\n").filter((line) => /fail/i.test(line));
  return {
    count,
    lines: lines.slice(0, MOST_LINES).map((line) => line.replace(/\d+/g, "").slice(0, LINE_CHARS)),
  };
}

/** Whether a run says itself that it was one of tests. */
export const tellsOfTests = (output: string): boolean => PASSED_TESTS.test(output.slice(-SUMMARY_CHARS));

const textOfCall = ({ words: [program = "", ...rest] }: ShellCall) => [basename(program), ...rest].join(" ");

/** The calls of a shell command that may run a program, and don't only look at files or move them. */
export const programCallsOf = (command: string): ShellCall[] =>
  parseShellCommand(command)
    .pipelines.flat()
    .filter((call) => call.words[0] && !RUNS_NO_CHECK.test(textOfCall(call)));

/** The calls of a shell command that may be a check. */
export const possibleChecksOf = (command: string): string[] => programCallsOf(command).map(textOfCall);

/** The words of a shell command without the code that it brings along, in which "test" may be anything. */
export const wordsOfCommand = (command: string): string =>
  parseShellCommand(command)
    .pipelines.flat()
    .flatMap(({ words }) => words.filter((word) => !/[\s(){};]/.test(word)))
    .join(" ");

/** The kinds of check that a shell command runs. */
export function checksRunBy(command: string): string[] {
  const calls = possibleChecksOf(command);
  return Object.entries(CHECKS).flatMap(([check, pattern]) =>
    calls.some((call) => pattern.test(call)) ? [check] : [],
  );
}

/** Whether this names a kind of check. */
export const isCheck = (name: string): boolean => Object.hasOwn(CHECKS, name);

/** `npm test | tail` exits with 0 also when tests fail: then only the output tells. */
export function hidesFailedCheck(command: string, output: string): boolean {
  if (failedStepsIn(output).some((step) => checksRunBy(step).length > 0)) return true;
  // Of brackets before a pipe, the shell doesn't say what has failed in there.
  if (/^\[exit code \d+ before a pipe\]$/m.test(output) && checksRunBy(command).length > 0) return true;
  return /[|;\n]/.test(command) && FAILURE_SUMMARY.test(output.slice(-SUMMARY_CHARS));
}

/** The step that runs whatever has come of those before it. */
const LAST_STEP = /[^\s\\&|]\s*[;\n]\s*([^;\n]+)$/;
/** Such a last step may hand on the exit code of an earlier one. */
const PASSES_ON = /^(?:exit|return|done|fi|esac|wait|\}|\))(?: |$)|\$\?/;

/**
 * The last step of a shell command, where it alone has failed by all that is known: `npm test; curl localhost` ends with the exit
 * code of `curl`, and says in a line of its own when the tests have failed.
 */
export function failedEndOf({ input, metadata, result, status = "", isError }: ToolRecord): string {
  const command = readToolInput(input, "command").trim();
  const isExit = Number(fieldsOf(metadata).exit) > 0 && !isError && !/fail|error|cancel/i.test(status);
  const [, step = ""] = (isExit && !/(?:^|[\s;])set -/.test(command) && LAST_STEP.exec(command)) || [];
  if (!step || PASSES_ON.test(step) || hidesFailedCheck(command, toolResultText(result))) return "";
  return parseShellCommand(step).complete ? step : "";
}

/** The steps of a shell command that have failed on the way to its end, and may have been checks. */
export const failedStepsIn = (output: string): string[] =>
  output.split("\n").flatMap((line) => {
    const [, step = ""] = (FAILED_STEP.test(line) && /^\[exit code \d+: (.+)\]$/.exec(line)) || [];
    return step && possibleChecksOf(step).length > 0 ? step : [];
  });
