/*
 * Runs the session built by `createOpencodeSdkSession`, and the page reader, against a fake
 * client, so no engine is needed. Each test picks an answer function, calls the session, and
 * checks the parameters that reached the client or the result or error that came back. The later
 * session tests cover time: how long a silent call is waited for, and what ends the wait.
 */
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { createOpencodeSdkSession, isEngineNotFound, unwrapSdkPageResult } from "./client-adapter.ts";
import type { EngineClient } from "./client-types.ts";

type Answer = (parameters: unknown) => Promise<unknown>;

/** A client whose every call gives the same answer. */
function clientThat(answer: Answer, overrides: Partial<EngineClient> = {}): EngineClient {
  const session = {
    get: answer,
    create: answer,
    promptAsync: answer,
    status: answer,
    messages: answer,
    abort: answer,
    revert: answer,
    unrevert: answer,
    summarize: answer,
    fork: answer,
  };
  // An override replaces a whole resource and isn't merged into it: `{ permission: { respond } }`
  // leaves a client with no `reply`. The cast lets a client pass that lacks the other resources.
  return {
    session,
    permission: { reply: answer },
    question: { reply: answer },
    ...overrides,
  } as EngineClient;
}

describe("engine calls", () => {
  it("go to the folder with the parameters that the engine expects", async () => {
    const answer = vi.fn<Answer>(async () => ({ data: { id: "ses_1" } }));
    const sdk = createOpencodeSdkSession(clientThat(answer), "/work");
    expect(await sdk.get("ses_1")).toEqual({ id: "ses_1" });
    await sdk.promptAsync("ses_1", { agent: "build", parts: [] });
    // Neither value may reach the engine: 1.5 isn't an integer and the cursor is empty, so the
    // third expected record holds just the folder and the session.
    await sdk.messages("ses_1", { limit: 1.5, before: "" });
    // The empty model is left out, but `auto: false` must survive, since there the presence of the
    // key counts and not its value.
    await sdk.summarize("ses_1", { providerID: "p", modelID: "", auto: false });
    await sdk.respondPermission("ses_1", "per_1", { reply: "reject", message: "No." });
    await sdk.respondQuestion("que_1", [["Yes"], []]);
    expect(answer.mock.calls.map(([parameters]) => parameters)).toEqual([
      { directory: "/work", sessionID: "ses_1" },
      { directory: "/work", sessionID: "ses_1", agent: "build", parts: [] },
      { directory: "/work", sessionID: "ses_1" },
      { directory: "/work", sessionID: "ses_1", providerID: "p", auto: false },
      { directory: "/work", requestID: "per_1", reply: "reject", message: "No." },
      { directory: "/work", requestID: "que_1", answers: [["Yes"], []] },
    ]);
  });

  it("use the older way to answer a permission where there is no other", async () => {
    const respond = vi.fn(async () => ({ data: true }));
    // The empty directory below also shows that no `directory` key is sent, not even an empty one.
    const client = clientThat(async () => undefined, { permission: { respond } });
    await createOpencodeSdkSession(client, "").respondPermission("ses_1", "per_1", { reply: "once" });
    expect(respond).toHaveBeenCalledWith({ sessionID: "ses_1", permissionID: "per_1", response: "once" });
  });

  it.each([
    ["a text", "gone", "session.get failed: gone"],
    ["a record with a message", { message: "gone", code: 1 }, "session.get failed: gone"],
    ["another record", { name: "NotFoundError" }, 'session.get failed: {"name":"NotFoundError"}'],
  ])("name the engine's failure given as %s", async (_, error, message) => {
    const sdk = createOpencodeSdkSession(
      clientThat(async () => ({ error })),
      "/work",
    );
    await expect(sdk.get("ses_1")).rejects.toThrow(message);
  });

  it("tell a session that the engine doesn't know from every other failure", async () => {
    const failWith = async (response: Response | undefined) => {
      // The error text is the same in all three cases, so only the status of the response can make
      // the difference.
      const answer = async () => ({ error: { message: "not found" }, response });
      return await createOpencodeSdkSession(clientThat(answer), "/work").get("ses_1").catch(isEngineNotFound);
    };
    expect(await failWith(new Response(null, { status: 404 }))).toBe(true);
    expect(await failWith(new Response(null, { status: 500 }))).toBe(false);
    expect(await failWith(undefined)).toBe(false);
  });

  // With 10000 ms a round for `get`, an answer at 60000 ms comes after several timed-out rounds, a
  // hung engine ends the wait after the first, and an answer at 600000 ms is too late for the
  // 200000 ms of patience.
  it.each([
    ["is slow, but lives", 60_000, false, "ses_1"],
    ["is hung", 60_000, true, "engine health check failed"],
    ["lives, and never opens the folder", 600_000, false, "OPENCODE_HTTP_TIMEOUT"],
  ])("before a prompt, wait as befits an engine that %s", async (_, answerAfterMs, isHung, outcome) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const slow = () =>
      new Promise((resolve) => setTimeout(resolve, answerAfterMs, { data: { id: "ses_1" } }));
    const sdk = createOpencodeSdkSession(clientThat(slow), "/work", { endIfHung: async () => isHung });
    // Both outcomes become text, and the handlers are attached before the clock moves, so a
    // rejection while the timers run is already handled.
    const answer = sdk.get("ses_1").then(JSON.stringify, String);
    await vi.runAllTimersAsync();
    expect(await answer).toContain(outcome);
  });

  it("end in time, and a late failure harms nobody", async () => {
    let fail: (error: Error) => void = () => undefined;
    const silent = () =>
      new Promise((_, reject) => {
        fail = reject;
      });
    // Without `endIfHung` the first timeout goes straight to the caller, though `get` is a patient
    // operation.
    const sdk = createOpencodeSdkSession(clientThat(silent), "/work", { timeouts: { get: 20 } });
    await expect(sdk.get("ses_1")).rejects.toThrow("get failed: OPENCODE_HTTP_TIMEOUT after 20ms");
    fail(new Error("too late"));
    // Gives the event loop a turn, so that an unhandled rejection would show up while this test
    // still runs.
    await new Promise((resolve) => setImmediate(resolve));
  });
});

it("reads a page of messages however the client frames it", () => {
  const response = new Response(null, { headers: { "x-next-cursor": "older" } });
  expect(unwrapSdkPageResult({ data: [1], response }, "session.messages")).toEqual({ data: [1], response });
  expect(unwrapSdkPageResult([1], "session.messages")).toEqual({ data: [1], response: undefined });
  // Whatever holds no list reads as an empty page, not as a failure.
  for (const empty of [undefined, "text", { data: {} }])
    expect(unwrapSdkPageResult(empty, "session.messages").data).toEqual([]);
  expect(() => unwrapSdkPageResult({ error: "gone" }, "session.messages")).toThrow(
    "session.messages failed: gone",
  );
});
