import { expect, it, vi } from "vitest";
import type { JudgeConnection } from "./judge-chat.ts";
import { type JudgeGateway, SemanticJudge } from "./semantic-judge.ts";

const claims = ["Foo", "Bar"].map((label) => ({ label, sentence: "", windows: [`about ${label}`] }));
const question = { userText: "Who?", claims, urls: ["https://a.example/"] };
const ruling = (claim: number) =>
  `{"claims":[{"claim":${claim},"supported":true},{"claim":9,"supported":true}]}`;
const chat = (message: object) => ({ json: { choices: [{ message }] } });

function judgeOver(
  reply: Partial<Awaited<ReturnType<JudgeGateway["post"]>>>,
  connection: Partial<JudgeConnection> = {},
) {
  const post = vi.fn<JudgeGateway["post"]>(async () => ({
    status: 200,
    json: null,
    error: "",
    timedOut: false,
    ...reply,
  }));
  const usual = {
    baseUrl: "https://m.example/v1",
    apiKey: "k",
    needsKey: true,
    model: "m",
    bodyOverlay: null,
  };
  const judge = new SemanticJudge({
    post,
    connectionFor: () => ({ ...usual, protocol: "openai", ...connection }),
  });
  return { post, ask: () => judge.judgeTurnSemantics("s", question) };
}

it.each([
  ["after reasoning with braces", chat({ content: `claim {1} holds ${ruling(2)} no: ${ruling(1)}` })],
  ["in the answer, not the draft", chat({ content: ruling(1), reasoning_content: ruling(2) })],
  ["in the reasoning alone", chat({ content: "", reasoning: ruling(1) })],
  ["in blocks", { json: { content: [{ type: "thinking" }, { text: ruling(1) }] } }],
])("finds the verdict %s", async (_, reply) => {
  expect(await judgeOver(reply).ask()).toMatchObject({
    verdict: { supportedClaims: ["Foo"], unsupportedClaims: ["Bar"], authoritativeUrls: [] },
  });
});

it.each([
  [chat({ content: "I love {cats}" }), {}, "verdict_unparseable"],
  [{}, {}, "transport_empty"],
  [{ status: 401, error: "HTTP_401" }, {}, "http_401"],
  [{}, { apiKey: "$TOKEN" }, "api_key_placeholder"],
  [{}, { apiKey: "" }, "api_key_missing"],
])("gives no ruling for %j %j", async (reply, connection, reason) => {
  expect(await judgeOver(reply, connection).ask()).toEqual({ ok: false, reason });
});

it("waits for a gateway that hangs only once", async () => {
  const { post, ask } = judgeOver({ status: null, error: "late", timedOut: true }, { protocol: "anthropic" });
  expect([await ask(), await ask()]).toMatchObject([
    { reason: "timeout_30000ms" },
    { reason: "paused_after_timeout" },
  ]);
  expect(post.mock.calls).toMatchObject([
    [{ url: "https://m.example/v1/messages", headers: { "x-api-key": "k" } }],
  ]);
});
