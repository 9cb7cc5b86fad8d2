/*
 * Runs whole command lines through `answersByExitCode` and compares its verdict on an exit code of
 * 1.
 */
import { expect, it } from "vitest";
import { answersByExitCode } from "./exit-answer.ts";

// In `npm run build && grep -q app …` the 1 may come from the build, so the closing `grep` alone
// can't decide.
it.each([
  ["ls; grep -rn TODO src | grep -v test", true],
  ["cd notes && diff old.md new.md", true],
  ["[ -f plan.md ]", true],
  ["git diff --quiet", true],
  ["cd site && npm outdated 2>&1", true],
  ["npm run build && grep -q app dist/index.html", false],
  ["grep -q app a.js && npm test", false],
  ["set -o pipefail; npm test | grep failed", false],
  ["python3 grep.py", false],
  ["grep 'never ends", false],
])("%s: a 1 is an answer: %s", (command, expected) => {
  expect(answersByExitCode({ command })).toBe(expected);
});
