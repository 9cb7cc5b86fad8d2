import { expect, it, onTestFinished, vi } from "vitest";
import { fewAtOnce } from "./few-at-once.ts";
import { findSecretMarks } from "./secret-marks.ts";
import { type JudgeGateway, SemanticJudge } from "./semantic-judge.ts";
import { wordRules } from "./worded-rules.ts";
import { askForRulings } from "./yes-or-no.ts";

const question = { userText: "Who?", answer: "Foo and Bar.", excerpts: [] };
const finding = (answer: string, wrong = true) => ({ answer, sources: "Baz {1}", thought: "…", wrong });
const verdict = (...findings: object[]) => JSON.stringify({ findings, allInSources: false });

function judgeOver(answer: Awaited<ReturnType<JudgeGateway["ask"]>>) {
  const asked = vi.fn(async () => answer);
  const judge = new SemanticJudge({ ask: asked, addressOf: () => "https://m.example/v1" });
  return { asked, ask: () => judge.judgeTurnSemantics("s", question) };
}

it.each([
  [
    "after reasoning with braces",
    [`{1} holds ${verdict()} no: ${verdict(finding("“Foo”"), finding("Bar", false))}`],
  ],
  ["in the answer, not the draft", [verdict(finding("Foo")), verdict()]],
  ["in the reasoning alone", ["See above.", verdict(finding("Foo"))]],
])("finds the verdict %s", async (_where, texts) => {
  expect(await judgeOver({ ok: true, texts }).ask()).toEqual({ ok: true, wrong: ["Foo"], isCovered: false });
});

it.each([
  [{ ok: true, texts: ["Looks fine to me."] }, "verdict_unparseable"],
  [{ ok: true, texts: [] }, "transport_empty"],
  [{ ok: false, error: "HTTP_500" }, "HTTP_500"],
] as const)("has no verdict after %j", async (answer, reason) => {
  expect(await judgeOver(answer).ask()).toEqual({ ok: false, reason });
});

it("asks again after a late verdict, and does not wait so long for the next one", async () => {
  const { ask } = judgeOver({ ok: false, error: "late", timedOut: true });
  expect([await ask(), await ask()]).toMatchObject([
    { reason: "timeout_30000ms" },
    { reason: "timeout_10000ms" },
  ]);
});

const read = { source: "{}", excerpt: "⟦1 a⟧", requests: [] };

it.each([
  [['{"opening":[2]} at first, but {"opening":[1, "3"]}'], [1, 3]],
  [['{"opening":[]}'], []],
  [['{"opening":["⟦2 Aaaa00!⟧"]}'], [2]],
  [['{"opening":["1-3"]}'], null],
  [["None of them."], null],
])("reads in %j which marks stand for secrets", async (texts, marks) => {
  const ask = async () => ({ ok: true as const, texts });
  expect(await findSecretMarks({ ask }, "s", read)).toEqual(marks);
});

it.each([
  ['{"true":[false,true,true],"2":"Fee of {Ann}: \\"90\\""}', [false, 'Fee of {Ann}: "90"', true]],
  [
    '{"true":[true,true,true]} at first, but {"true":[false,false,true],"1":"Ann","3":" "}',
    [false, false, true],
  ],
  ['{"true":[true],"1":"Ann"}', null],
])("reads in %j which statements are true, and why", async (reply, rulings) => {
  const ask = async () => ({ ok: true as const, texts: [reply] });
  const question = { texts: {}, statements: ["a", "b", "c"], isToldWhy: true };
  expect(await askForRulings({ ask }, "s", question)).toEqual(rulings);
});

it("asks a second time which marks stand for secrets when the service was busy", async () => {
  const ask = vi
    .fn<JudgeGateway["ask"]>()
    .mockResolvedValueOnce({ ok: false, error: "HTTP_529" })
    .mockResolvedValue({ ok: true, texts: ['{"opening":[1]}'] });
  expect(await findSecretMarks({ ask }, "s", read)).toEqual([1]);
});

it("gives each of many questions its time with a model that answers one after another, and waits for none that is silent", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));
  const askedBy = (answersAfter: number) => {
    let before: Promise<unknown> = Promise.resolve();
    return fewAtOnce(async (_id, { timeoutMs }) => {
      const answer = before.then(() => pause(answersAfter));
      before = answer;
      const isLate = await Promise.race([answer.then(() => false), pause(timeoutMs).then(() => true)]);
      return isLate ? { ok: false, error: "late", timedOut: true } : { ok: true, texts: [] };
    });
  };
  const answered = async (answersAfter: number) => {
    const ask = askedBy(answersAfter);
    const begun = Date.now();
    const question = { user: "", maxTokens: 1, timeoutMs: 20_000 };
    const answers = Promise.all(Array.from({ length: 13 }, () => ask("s", question)));
    const outcome = answers.then((all) => [all.filter(({ ok }) => ok).length, Date.now() - begun]);
    await vi.runAllTimersAsync();
    return outcome;
  };
  expect(await answered(15_000)).toEqual([13, 13 * 15_000]);
  expect(await answered(3_600_000)).toEqual([0, 3 * 20_000]);
});

it.each([
  [
    '{"rules":[]} at first, but {"rules": ["Letters end with \\"Yours\\"", "Use {name} [x]"]}',
    ['Letters end with "Yours"', "Use {name} [x]"],
  ],
  ['{"rules":[]}', []],
  ["true", null],
])("reads in %j which rules to keep", async (reply, rules) => {
  const ask = async () => ({ ok: true as const, texts: ["Let me see.", reply] });
  expect(await wordRules({ ask }, "s", { request: "r", answerBefore: "", known: "" })).toEqual(rules);
});
