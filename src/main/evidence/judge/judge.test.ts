import { expect, it, vi } from "vitest";
import { type JudgeGateway, SemanticJudge } from "./semantic-judge.ts";

const claims = ["Foo", "Bar"].map((name) => ({
  details: [name],
  sentence: name,
  windows: [`about ${name}`],
}));
const question = { userText: "Who?", answer: "Foo and Bar.", claims };
const ruling = (claim: number) =>
  `{"claims":[{"claim":${claim},"supported":false,"wrong":"Foo"},{"claim":9,"supported":true}]}`;

function judgeOver(answer: Awaited<ReturnType<JudgeGateway["ask"]>>) {
  const asked = vi.fn(async () => answer);
  const judge = new SemanticJudge({ ask: asked, addressOf: () => "https://m.example/v1" });
  return { asked, ask: () => judge.judgeTurnSemantics("s", question) };
}

it.each([
  ["after reasoning with braces", [`claim {1} holds ${ruling(2)} no: ${ruling(1)}`]],
  ["in the answer, not the draft", [ruling(1), ruling(2)]],
  ["in the reasoning alone", ["See above.", ruling(1)]],
])("finds the verdict %s", async (_where, texts) => {
  expect(await judgeOver({ ok: true, texts }).ask()).toMatchObject({
    ok: true,
    rulings: [{ isSupported: false, wrong: "Foo" }, null],
  });
});

it.each([
  [{ ok: true, texts: ["Looks fine to me."] }, "verdict_unparseable"],
  [{ ok: true, texts: [] }, "transport_empty"],
  [{ ok: false, error: "HTTP_500" }, "HTTP_500"],
] as const)("has no verdict after %j", async (answer, reason) => {
  expect(await judgeOver(answer).ask()).toEqual({ ok: false, reason });
});

it("waits for a gateway that hangs only once", async () => {
  const { asked, ask } = judgeOver({ ok: false, error: "late", timedOut: true });
  expect([await ask(), await ask()]).toMatchObject([
    { reason: "timeout_30000ms" },
    { reason: "paused_after_timeout" },
  ]);
  expect(asked).toHaveBeenCalledOnce();
});
