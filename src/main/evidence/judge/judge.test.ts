import { expect, it, vi } from "vitest";
import { type JudgeGateway, SemanticJudge } from "./semantic-judge.ts";

const claims = ["Foo", "Bar"].map((label) => ({ label, sentence: "", windows: [`about ${label}`] }));
const question = { userText: "Who?", claims, urls: ["https://a.example/"] };
const ruling = (claim: number) =>
  `{"claims":[{"claim":${claim},"supported":true},{"claim":9,"supported":true}]}`;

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
    verdict: { supportedClaims: ["Foo"], unsupportedClaims: ["Bar"] },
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
