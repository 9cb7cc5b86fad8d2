import { afterEach, describe, expect, it, vi } from "vitest";
import {
  agreeingJudge,
  bash,
  call,
  checked,
  fetched,
  policyOf,
  read,
  researchContract,
  summaryOf,
} from "../evidence-fixture.ts";
import {
  activateExternalFactPolicyFromObservation,
  applyModelVerificationPlanCandidate,
} from "../external-facts/policy.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import { EvidenceLedger } from "../ledger/evidence-ledger.ts";
import { buildEvidenceRecoveryHint } from "../recovery/recovery-hint.ts";

afterEach(() => void vi.unstubAllEnvs());

const NEWS = "https://a.example/news/1";
const LATEST = "What is the latest news?";
const page = fetched(
  NEWS,
  "Foo, Inc. and Bar Labs opened in France. Sales: 27448, up 39 percent, in 250 ms. Louvre Museum.",
);
const NOTE = /did not pass this turn's item-level verification/;

/** Having been to the web makes every name a claim. */
const observed = researchContract(
  activateExternalFactPolicyFromObservation(policyOf("Hello")) ?? policyOf(""),
);

describe("a true answer is left as it is", () => {
  const deepPage = fetched(
    "https://c.example",
    `${"https://filler.example/x text ".repeat(3000)} https://deep.example/p 98765 ${"x ".repeat(9000)}`,
  );
  it.each([
    ["a link before Chinese text", `见 ${NEWS}。该公司开业`, [page]],
    ["links in markup", `**${NEWS}** \`${NEWS}/\` “${NEWS}#top” |${NEWS}| [news](${NEWS}).`, [page]],
    [
      "a link with brackets or Chinese in it",
      "https://w.example/Go_(game) and https://w.example/%E5%8C%97%E4%BA%AC",
      [call("websearch", {}, "https://w.example/Go_(game) https://w.example/北京")],
    ],
    [
      "an escaped query",
      "https://a.example/?a=1&b=2",
      [call("websearch", {}, "<url>https://a.example/?a=1&amp;b=2</url>")],
    ],
    [
      "numbers in another spelling",
      `As of ${new Date().getFullYear()}: 27,448, up 39%, in 250ms. ${NEWS}`,
      [page],
    ],
    ["evidence deep in a long page", "98,765 (https://deep.example/p)", [page, deepPage]],
    ["a question back", "Sure. Which city do you mean?", []],
    [
      "an admitted gap",
      "I couldn't verify that: the page does not load.",
      [call("webfetch", {}, "", "failed")],
    ],
    ["an admitted gap in Arabic", "لم أتمكن من التحقق من ذلك.", []],
    [
      "a look into the workspace",
      "It is version 4.2.0, 35% done.",
      [read("/w/package.json", '"version": "4.2.0"')],
    ],
    ["the output of a command", "You have v20.1.0.", [bash("node -v", "v20.1.0")]],
  ])("%s", async (_, assistant, tools) => {
    expect(await checked({ userText: LATEST, assistant, tools })).toMatchObject({
      assistant,
      assessment: { ok: true },
      triggerVerifyRetry: false,
    });
  });

  it.each([
    [
      "ordinary openers",
      `## Key Findings\nHowever, it is so. Based on this, analysts agree. In France, Foo Inc opened. Experts like The Louvre.\n- **Price**: low\n- Quick to build\n\nSource: [Some Paper](${NEWS})`,
      page,
    ],
    [
      "more names than the judge is shown",
      `It names Aa, Bb, Cc, Dd, Ee, Ff, Gg, Hh, Ii, Jj, Kk and Ll. ${NEWS}`,
      fetched(NEWS, "Aa Bb Cc Dd Ee Ff Gg Hh Ii Jj Kk Ll"),
    ],
    ["Chinese from English pages", `排名：\n1. 福公司\n2. 巴尔实验室\n${NEWS}`, page],
  ])("after research, with %s", async (_, assistant, tool) => {
    const result = await checked({ userText: "Hello", assistant, tools: [tool], taskContract: observed });
    expect(result).toMatchObject({ assistant, assessment: { ok: true } });
  });

  it("when it rests on an attachment", async () => {
    const ledger = new EvidenceLedger();
    ledger.recordDocumentExtraction({ documents: [{ id: "d", charLength: 9 }] });
    const turn = {
      userText: "总结这份保险合同",
      assistant: "保费 12,000 元，见 https://ins.example/t",
      attachmentText: "https://ins.example/t",
    };
    expect((await checked({ ...turn, evidenceSummary: summaryOf([], ledger) })).assessment?.ok).toBe(true);
  });
});

describe("an answer that the evidence does not back", () => {
  it.each([
    ["It is sunny. Anything else?", [], "missing_required_evidence:external"],
    ["I cannot verify it, but it costs $5.", [], "missing_required_evidence:external"],
    [
      "The mayor is Jane Doe.",
      [bash("date", "Sat"), read("/skills/websearch/SKILL.md")],
      "missing_required_evidence:external",
    ],
    [`Sales were 31,000. ${NEWS}`, [page], "numeric_claim_not_in_evidence"],
    [`The ranking:\n1. Qux\n2. Quux\n${NEWS}`, [page], "external_claim_not_in_evidence"],
  ])("%s says so at once, whatever becomes of a second pass", async (assistant, tools, reason) => {
    const result = await checked({ userText: LATEST, assistant, tools });
    expect(result.assessment).toMatchObject({ ok: false, reason, deliveredUnverifiedWithNote: true });
    expect(result.assistant.startsWith(assistant)).toBe(true);
    expect(result.assistant).toMatch(NOTE);
  });

  it("gets one second pass, unless the turn changed something, is one already, or may not search", async () => {
    const retries = async (turn: object) =>
      (await checked({ userText: LATEST, assistant: "Sunny.", ...turn })).triggerVerifyRetry;
    expect(await retries({})).toBe(true);
    expect(await retries({ tools: [call("write", { filePath: "a" })] })).toBe(false);
    expect(await retries({ recoveryAttempt: true })).toBe(false);
    expect(await retries({ userText: `Do not search. ${LATEST}` })).toBe(false);
    vi.stubEnv("TOVIX_EXTERNAL_FACT_VERIFY_RETRY", "0");
    expect(await retries({})).toBe(false);
  });

  it.each([
    ["最新消息是什么？", "备注："],
    ["ما هي أحدث الأخبار؟", "ملاحظة:"],
  ])("is marked in the language of %s", async (userText, note) => {
    expect((await checked({ userText, assistant: "Sunny." })).assistant).toContain(note);
  });

  it.each([
    [`Call run() (https://a.example/) as ${NEWS} says.`, `Call run() as ${NEWS} says.`],
    [`See [the report](https://fake.example/r_(1)) and ${NEWS}`, `See the report and ${NEWS}`],
    ["It opened.\nSource: https://fake.example/x", `It opened.\n\nSources consulted this turn:\n- ${NEWS}`],
  ])("loses its invented link: %s", async (assistant, repaired) => {
    const refused = call(
      "webfetch",
      { url: "https://fake.example/x" },
      "Cannot open https://fake.example/x",
      "failed",
    );
    const result = await checked({ userText: LATEST, assistant, tools: [page, refused] });
    expect(result).toMatchObject({
      assistant: repaired,
      assessment: { citationRepaired: true },
      triggerVerifyRetry: true,
    });
    const hint = buildEvidenceRecoveryHint({
      ...result,
      language: "en",
      reason: result.retryReason ?? "",
      verificationPlan: null,
    });
    expect(hint).toMatch(/3\. The prior citations were inadequate[\s\S]*already made 2 external lookups/);
  });

  it("keeps its supported items", async () => {
    const assistant = `Only 3 opened:\n- Foo Inc: yes\n- Zorblax Corp: yes\n- Bar Labs: yes\n${NEWS}`;
    const result = await checked({ userText: "Hello", assistant, tools: [page], taskContract: observed });
    expect(result.assistant).toMatch(/^- Foo Inc: yes\n- Bar Labs: yes\nhttps:\S+\n\nOnly items supported/);
    expect(result.assessment).toMatchObject({ ok: true, removedClaims: ["Zorblax Corp"] });
  });
});

describe("the judge", () => {
  const turn = {
    userText: "Hello",
    assistant: `It was Foo Inc that opened. ${NEWS}`,
    tools: [page],
    taskContract: observed,
  };

  it("is asked once, with the passage that names the claim in another spelling", async () => {
    const judge = vi.fn(agreeingJudge);
    await checked(turn, { judge });
    expect(judge.mock.calls.map(([question]) => question)).toMatchObject([
      { claims: [{ label: "Foo Inc", windows: [expect.stringContaining("Foo, Inc.")] }] },
    ]);
  });

  it("fails a claim that it finds contradicted, and verifies nothing when it is silent", async () => {
    const verdict = {
      supportedClaims: ["Foo Inc"],
      conflictingClaims: ["Foo Inc"],
      unsupportedClaims: [],
      authoritativeUrls: [],
      informalLabel: false,
    };
    const objecting: Judge = async () => ({ ok: true, verdict });
    expect((await checked(turn, { judge: objecting })).assessment?.reason).toBe(
      "entity_claim_conflicts_with_evidence",
    );
    expect(await checked(turn, { judge: async () => ({ ok: false, reason: "http_500" }) })).toMatchObject({
      assistant: expect.stringContaining(turn.assistant),
      assessment: { ok: false, reason: "semantic_support_unverified", judgeUnavailable: "http_500" },
      triggerVerifyRetry: false,
    });
  });

  it.each([
    [{ sourceAuthority: "official_primary" }, true],
    [{ authorityHosts: ["a.example"] }, true],
    [{ authorityHosts: ["xa.example"] }, false],
  ])("rules on publishers, but not on pinned hosts: %j", async (plan, ok) => {
    const policy = applyModelVerificationPlanCandidate(policyOf(LATEST), plan) ?? policyOf("");
    expect((await checked({ ...turn, taskContract: researchContract(policy) })).assessment?.ok).toBe(ok);
  });

  it("costs nothing but the verdict when the check itself breaks", async () => {
    expect(await checked(turn, { judge: () => Promise.reject(new Error("broken")) })).toMatchObject({
      assistant: turn.assistant,
      assessment: { ok: false, failedOpen: true },
    });
  });
});
