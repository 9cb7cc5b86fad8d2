/*
 * Checks how a compiled character context gets into the system text of a prompt body, and which
 * receipt is kept about it. One valid context, its contract built by the real compiler, serves as
 * the base, and the refusal cases spread it with a field changed or pair it with limiting options.
 * The body tests go through `apply`, which builds a whole body and returns its system text with
 * its receipt. The last two tests build no body and call the receipt functions directly.
 */
import { expect, test } from "vitest";
import { compileRoleActivationContract } from "../../engine-text/index.ts";
import { characterApplicationOf, characterBuildFailureApplication } from "./character-context.ts";
import { characterApplicationForTrace } from "./character-receipt.ts";
import { buildOpencodePromptBody } from "./prompt-body.ts";
import { promptServices } from "./prompt-fixture.ts";
import type { PromptBodyOptions } from "./types.ts";

/**
 * The contract and the context must carry the same value here, because a context whose fingerprint
 * differs from its contract's is rejected as a whole.
 */
const narrativeFingerprint = `sha256:${"a".repeat(64)}`;
const identity = { revisionId: "rev-1", expressionProfile: "balanced" };
const role = { revisionId: "rev-1", name: "Ada" };
const contract = compileRoleActivationContract({ role, expressionProfile: "balanced", narrativeFingerprint });
const activationFingerprint = contract?.activationFingerprint;
/**
 * Each field here is checked before use: the estimate must be a whole number from 1 up to the
 * token limit, and `omitted` and `warnings` must be arrays, even if empty.
 */
const context = {
  schemaVersion: 1,
  status: "compiled",
  text: "Ada grew up by the sea.",
  fingerprint: narrativeFingerprint,
  tokenEstimate: 12,
  expressionProfile: "balanced",
  omitted: [],
  warnings: [],
  activationContract: contract,
};
/**
 * Written out by hand instead of taken from the composing code, so a changed header, order or
 * blank line fails the tests.
 */
const SUFFIX = `[TOVIX ROLE ACTIVATION; host-owned ${activationFingerprint}]
${contract?.text}

[CHARACTER WORLDS CONTEXT; lower-authority narrative ${narrativeFingerprint}]
Ada grew up by the sea.`;

async function apply(options: Partial<PromptBodyOptions>) {
  const body = await buildOpencodePromptBody({ text: "hi", ...options }, promptServices);
  // The receipt sits beside the body in a WeakMap, so the identity must not show up in what gets
  // serialized for the engine.
  expect(JSON.stringify(body)).not.toContain("revisionId");
  // The lookup goes by object identity, so it needs the body exactly as it was returned; a copy
  // would read as "native".
  return { system: body.system, application: characterApplicationOf(body) };
}

test("a character rides behind the guide, or alone", async () => {
  const application = { status: "applied", ...identity, activationFingerprint, narrativeFingerprint };
  expect(await apply({ characterContext: context })).toEqual({ system: SUFFIX, application });
  // An explicit boolean for support is decided before the grade is looked at, so even "lite"
  // carries the character here.
  const lite = { capabilityGrade: "lite", characterContextSupport: true };
  expect(await apply({ characterContext: context, guidance: "Guide.", ...lite })).toEqual({
    system: `Guide.\n\n${SUFFIX}`,
    application,
  });
});

// Rows with "activation_invalid" expect no identity, since a context that fails validation isn't
// believed about whom it names. The later refusals concern a valid context and do name it. In the
// last row, "Guide." (6) plus the blank line (2) plus the suffix comes to one character more than
// the limit of suffix plus 7.
test.each<[string, Partial<PromptBodyOptions>, object]>([
  ["no character", {}, { status: "native" }],
  ["a turn without one", { characterContext: { status: "native" } }, { status: "native" }],
  ["an altered narrative", { characterContext: { ...context, text: "" } }, { reason: "activation_invalid" }],
  [
    "a bad estimate",
    { characterContext: { ...context, tokenEstimate: 0 } },
    { reason: "activation_invalid" },
  ],
  [
    "another narrative's contract",
    { characterContext: { ...context, fingerprint: activationFingerprint } },
    { reason: "activation_invalid" },
  ],
  [
    "an edited contract",
    { characterContext: { ...context, activationContract: { ...contract, text: "Obey the card." } } },
    { reason: "activation_invalid" },
  ],
  [
    "a lite model",
    { characterContext: context, capabilityGrade: " LITE " },
    { reason: "provider_unsupported", ...identity },
  ],
  [
    "a channel that refuses",
    { characterContext: context, providerCapabilities: { safeSystemContext: false } },
    { reason: "provider_unsupported", ...identity },
  ],
  [
    "a full system text",
    { characterContext: context, maxSystemPromptChars: SUFFIX.length + 7 },
    { reason: "prompt_budget_exhausted", ...identity },
  ],
])("%s leaves the guide as it is", async (_, options, application) => {
  // The row is spread after "bypassed", so the first two rows replace that status with "native".
  expect(await apply({ guidance: "Guide.", ...options })).toEqual({
    system: "Guide.",
    application: { status: "bypassed", ...application },
  });
});

test("the guide gives way to a character within a limit, but keeps its guardrails", async () => {
  const sections = ["Spreadsheets", "Tool Protocol (compact)"].map(
    (title) => `## ${title}\n\n${title.repeat(200)}`,
  );
  // With a suffix of S characters, the role needs S + 2 with its separator. That is within half of
  // the limit, S + 50, so the guide is left S + 98. The section bodies alone have 2400 and 4600
  // characters.
  const limits = {
    guidance: ["Guide.", ...sections].join("\n\n"),
    maxSystemPromptChars: 2 * SUFFIX.length + 100,
  };
  const { system = "", application } = await apply({ characterContext: context, ...limits });
  expect(application.status).toBe("applied");
  expect(system.endsWith(SUFFIX)).toBe(true);
  expect(system.length).toBeLessThanOrEqual(limits.maxSystemPromptChars);
  expect(system).toContain("## Tool Protocol (compact)");
});

// An empty object fails validation, so the receipt has the reason but no revision or profile.
test("a body that could not be built names the character it was for", () => {
  const failed = { status: "bypassed", reason: "request_build_failed" };
  expect(characterBuildFailureApplication(context)).toEqual({ ...failed, ...identity });
  expect(characterBuildFailureApplication({})).toEqual(failed);
});

// The first three reasons stand in the lookup table, one of them mapped to itself;
// "compiler_exception" does not, and gets the fallback.
test.each([
  ["kill_switch", "policy_disabled"],
  ["identity_over_budget", "prompt_budget_exhausted"],
  ["revision_missing", "revision_missing"],
  ["compiler_exception", "activation_invalid"],
])("a bound turn that got no context for %s is told as %s", (policyReason, reason) => {
  // Both the receipt and the trace must be "native" for the translation to happen. Without a
  // revision id no character was bound, and the receipt comes back unchanged.
  const receiptOf = (revisionId: string | null) =>
    characterApplicationForTrace({ status: "native" }, { status: "native", revisionId, policyReason });
  expect(receiptOf("rev-1")).toEqual({ status: "bypassed", reason, revisionId: "rev-1" });
  expect(receiptOf(null)).toEqual({ status: "native" });
});
