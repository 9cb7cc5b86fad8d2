/*
 * Checks what `buildTurnPolicy` makes of a text and a task contract, with the real word lists. A
 * table covers the choice of rigor, and a second test the budgets and flags that follow from it.
 */
import { expect, it } from "vitest";
import { PLAIN_TALK } from "../../tasks/index.ts";
import { buildTurnPolicy } from "./index.ts";

const ACTIVE = { ...PLAIN_TALK, active: true };
/**
 * Required coverage in a contract raises a turn to "grounded" only. The rigor "coverage" has to
 * come from the words of the request.
 */
const COVERED = { ...PLAIN_TALK, sourceCoveragePolicy: { required: true, explicitTerms: [], policy: "" } };

// "call me later" contains "all" inside a word. Under an active contract a match there would give
// "coverage", so its "grounded" row holds the matching to whole words.
it.each([
  ["帮我全面检查一下项目里的问题", undefined, "coverage"],
  ["review every file in the repo", undefined, "coverage"],
  ["what is the latest release", undefined, "grounded"],
  ["hello", undefined, "fast"],
  ["call me later", undefined, "fast"],
  ["call me later", ACTIVE, "grounded"],
  ["translate all of it", ACTIVE, "coverage"],
  ["write a poem", ACTIVE, "grounded"],
  ["write a poem", COVERED, "grounded"],
])("weighs %j with the contract %o as %s", (text, taskContract, rigor) => {
  // Spreading `undefined` adds no property, so the rows without a contract leave the key out.
  expect(buildTurnPolicy({ text, ...(taskContract && { taskContract }) }).rigor).toBe(rigor);
});

it("gives each rigor its budgets", () => {
  expect(buildTurnPolicy({})).toMatchObject({
    taskType: "chat",
    allowedClaimStrength: "casual",
    memoryBudget: { maxChars: 0, criticalMaxChars: 1200 },
    finalAnswer: { requireEvidenceSummary: false, allowAutoContinue: false },
  });
  expect(buildTurnPolicy({ text: "审计整个项目" })).toMatchObject({
    allowedClaimStrength: "verified",
    requiresSourceCoverage: true,
    evidenceBudget: {
      maxPlanningMs: 2500,
      maxSearchMs: 6000,
      maxFilesToRead: 80,
      maxToolCallsBeforeAsk: 50,
    },
    finalAnswer: { requireEvidenceSummary: true, allowAutoContinue: true },
  });
});
