import { parseShellCommand } from "../../tools/index.ts";

const CHECKS = {
  tests:
    /\b(?:(?:npm|pnpm|yarn|bun) (?:run )?test|node --test|node scripts\/test-\w*|pytest|unittest|vitest|jest|playwright|(?:cargo|go) test)\b/i,
  types: /\btsc\b/i,
  lint: /\b(?:es)?lint\b/i,
};

/** `cat vitest.config.ts` and `npm install jest` name a check without running it. */
const RUNS_NO_CHECK =
  /^(?:cat|cd|cp|echo|find|git|grep|head|ls|mkdir|mv|rg|rm|sed|tail|touch|which|(?:npm|pnpm|yarn|bun|pip3?) (?:i|install|add|ls|view))(?: |$)/i;

/** How the common test runners sum up a run that failed. */
const FAILURE_SUMMARY =
  /\b[1-9]\d{0,5} (?:failed|failing)\b|^(?:# |ℹ )fail [1-9]|^FAIL(?:ED)?\b|^npm (?:ERR!|error)|\berror TS\d/m;

const SUMMARY_CHARS = 4000;

/** The kinds of check that a shell command runs. */
export function checksRunBy(command: string): string[] {
  const calls = parseShellCommand(command)
    .pipelines.flat()
    .map(({ words }) => words.join(" "))
    .filter((call) => !RUNS_NO_CHECK.test(call));
  return Object.entries(CHECKS).flatMap(([check, pattern]) =>
    calls.some((call) => pattern.test(call)) ? [check] : [],
  );
}

/** `npm test | tail` exits with 0 also when tests fail: then only the output tells. */
export function hidesFailedCheck(command: string, output: string): boolean {
  return /[|;\n]/.test(command) && FAILURE_SUMMARY.test(output.slice(-SUMMARY_CHARS));
}
