/*
 * Runs askModel against a stubbed global fetch, so no request leaves the process. Each test first
 * installs a canned reply with answerWith, then checks the returned answer and the calls that the
 * stub recorded.
 */
import { afterEach, expect, it, vi } from "vitest";
import { askModel } from "./ask-model.ts";

const ENV = { TOVIX_API_BASE_URL: "http://127.0.0.1:1/v1", TOVIX_API_KEY: "key", TOVIX_MODEL: "large" };
const QUESTION = { system: "Be brief.", user: "Why?", maxTokens: 10, timeoutMs: 60_000 };

afterEach(() => vi.unstubAllGlobals());

function answerWith(body: object, status = 200) {
  const fetch = vi.fn(async (_url: string, _request: { body: string }) => Response.json(body, { status }));
  vi.stubGlobal("fetch", fetch);
  return fetch;
}

it.each([
  [
    "openai",
    "/v1/chat/completions",
    { choices: [{ message: { content: "So.", reasoning: "Hm." } }] },
    ["So.", "Hm."],
  ],
  ["anthropic", "/v1/messages", { content: [{ type: "thinking" }, { text: "So" }, { text: "." }] }, ["So."]],
])("speaks the %s protocol", async (protocol, route, body, texts) => {
  const fetch = answerWith(body);
  expect(await askModel({ ...ENV, TOVIX_OPENCODE_PROTOCOL: protocol }, QUESTION)).toEqual({
    ok: true,
    texts,
  });
  // An array in toMatchObject must also agree in length, so this proves that exactly one request
  // went out.
  expect(fetch.mock.calls).toMatchObject([
    [`http://127.0.0.1:1${route}`, { body: expect.stringContaining("Be brief.") }],
  ]);
});

it("sends no placeholder for a key, and takes no refusal for an answer", async () => {
  const fetch = answerWith({ content: "No." }, 401);
  expect(await askModel({ ...ENV, TOVIX_API_KEY: "$TOKEN" }, QUESTION)).toMatchObject({ ok: false });
  // This has to stand before the next call: that one has a usable key, reaches the stub and gets
  // its 401.
  expect(fetch).not.toHaveBeenCalled();
  expect(await askModel(ENV, QUESTION)).toMatchObject({ ok: false, error: "HTTP_401" });
});
