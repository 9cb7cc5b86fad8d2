/*
 * Holds down how the wording of a message becomes a policy on outside facts, and how far later
 * input may change that policy. The tables run single messages through the classifier, alone or on
 * into a policy. The tests after them add what surrounds a message: the category of the work, the
 * turn before, and a plan proposed by a model, which may ask for more but not for less.
 */
import { expect, it } from "vitest";
import { policyOf } from "../evidence-fixture.ts";
import { mergeModelVerificationPlan, normalizeVerificationPlan } from "../plan/verification-plan.ts";
import {
  classifyExternalFactIntent,
  inheritExternalFactIntent,
  shouldActivateExternalFact,
} from "./intent.ts";
import { activateExternalFactPolicyFromObservation, applyModelVerificationPlanCandidate } from "./policy.ts";

// The whole list is compared, order included, so an empty one demands that no reason at all is
// found. Several rows come in contrast: a question about the top 10 universities is a ranking, a
// poem about them is not, yet a poem about a link still has `user_url`.
it.each([
  ["谁是现任美国总统？", ["freshness"]],
  ["Who is currently the CEO?", ["freshness"]],
  ["من هو الرئيس الحالي؟", ["freshness"]],
  ["阿司匹林的剂量是多少？", ["high_stakes"]],
  ["What are the top 10 universities in the world?", ["ranking"]],
  ["哪个国家的大学最好", ["superlative_comparison"]],
  ["帮我查一下最新的手机价格", ["explicit_web_research", "freshness"]],
  ["Write a poem about https://a.example/x", ["user_url"]],
  ["我们公司在全球的排名", ["ranking"]],
  ["What is the capital of France?", []],
  ["What does this syntax error mean?", []],
  ["Which of these calls are concurrent?", []],
  ["In this spreadsheet, rank the employees", []],
  ["写一首关于世界排名前十大学的诗", []],
  ["你今天能帮我做什么？", []],
  ["How are you today?", []],
  ["السلام عليكم، كيف حالك اليوم؟", []],
  ["ما هو هذا التطبيق؟", []],
  ["什么是互联网？", []],
  ["Translate into French: what is the latest tax?", []],
])("%s has the reasons %j", (text, reasons) => {
  expect(classifyExternalFactIntent(text).reasonCodes).toEqual(reasons);
});

// The last two rows hold the words of a ban without its meaning: 分别搜索 (search separately) contains
// 别搜索 (don't search), and "no source code" begins like "no sources".
it.each([
  ["别搜索，直接回答", true],
  ["请别联网", true],
  ["Do not search the web. What is the latest GDP?", true],
  ["Answer with no sources", true],
  ["أجب بدون بحث", true],
  ["请分别搜索这两家公司", false],
  ["There is no source code here", false],
])("%s forbids research: %s", (text, prohibited) => {
  expect(policyOf(text).researchProhibited).toBe(prohibited);
});

it("leaves work on the workspace alone unless the user asks for research", () => {
  const activates = (text: string, category: string) =>
    shouldActivateExternalFact(classifyExternalFactIntent(text), [category]);
  // An explicit wish to search turns the policy on for code, but not for a release.
  expect(activates("Can you fix the current build?", "code")).toBe(false);
  expect(activates("Search the web and fix the build", "code")).toBe(true);
  expect(activates("Search the web and deploy it", "release")).toBe(false);
});

it("keeps a ban on research for the next turn, until that one asks to search", () => {
  const previous = { externalFact: { reasonCodes: ["ranking"], researchProhibited: true } };
  const next = (text: string) =>
    inheritExternalFactIntent("external_fact", classifyExternalFactIntent(text), previous);
  // "go on" speaks of neither rankings nor searching, so the reason and the ban expected here come
  // from `previous`.
  expect(next("go on")).toMatchObject({ active: true, reasonCodes: ["ranking"], researchProhibited: true });
  expect(next("search the web now").researchProhibited).toBe(false);
});

it("lets the model switch a policy on only where allowed, and only with a kind of claim", () => {
  const plain = policyOf("Tell me about Paris");
  const candidate = {
    externalFact: true,
    claimKinds: ["roster"],
    authorityHosts: ["https://WWW.Insee.fr:8443/a", "*.insee.fr", "a b"],
  };
  expect(applyModelVerificationPlanCandidate(plain, candidate)).toBeNull();
  // Permission alone is not enough: "1st" does not pass as a kind of claim, so nothing is switched
  // on.
  expect(
    applyModelVerificationPlanCandidate(
      plain,
      { ...candidate, claimKinds: ["1st"] },
      { allowActivation: true },
    ),
  ).toBeNull();
  const policy = applyModelVerificationPlanCandidate(plain, candidate, { allowActivation: true });
  expect(policy).toMatchObject({
    required: true,
    reasonCodes: ["model_external_fact"],
    requiresSourceLinks: true,
  });
  expect(policy?.finalAnswerRequirements.at(-1)).toMatch(/authority hosts: insee\.fr\.$/);
  // The policy is already required, so an observation has nothing left to activate and gives null.
  // `plain` only satisfies the type, as a null policy would have failed the match above.
  expect(activateExternalFactPolicyFromObservation(policy ?? plain)).toBeNull();
});

it("lets the model add demands to a plan, and neither settle nor weaken one", () => {
  const baseline = normalizeVerificationPlan({
    profileIds: ["earlier"],
    requiredScopeDimensions: ["region"],
    sourceAuthority: "official_primary",
  });
  const merged = mergeModelVerificationPlan(baseline, {
    resolvedScopeDimensions: ["region"],
    scopeResolutionMode: "clarify",
    authorityUrlPolicy: "government",
    evidenceAnchorGroups: [["Grade A", "甲等"], ["甲等", "ｇｒａｄｅ-a"], "!"],
  });
  // The region stays to be disclosed although the model calls it resolved, and its "clarify" and
  // "government" are not taken over. Of the anchor groups one is left: the second equals the first
  // once order, case, character width and the hyphen are ignored, and "!" yields none.
  expect(merged).toMatchObject({
    scopeDisclosureRequired: true,
    clarificationRequired: false,
    sourceAuthority: "official_primary",
    authorityUrlPolicy: "none",
    entityEvidenceRequired: true,
    evidenceAnchorGroups: [["Grade A", "甲等"]],
  });
});
