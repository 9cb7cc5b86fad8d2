/*
 * Puts a stub below the plug-in's `fetch` and checks which status a caller sees for a refusal. The
 * module remembers answers by origin, so the tests use different hosts.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";

let answer: () => Response;
beforeAll(async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  // Must come before the import, as the module takes hold of the global `fetch` when it loads.
  vi.stubGlobal("fetch", async () => answer());
  await import("./index.ts");
});
afterAll(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * The message speaks of a quota in each case, so the status has to come from `type` and `code`.
 */
const refusal =
  (error: object, headers = {}) =>
  () =>
    Response.json(
      { error: { message: "You exceeded your current quota.", ...error } },
      { status: 429, headers },
    );
const USED_UP = { type: "insufficient_quota", code: null };

it.each([
  [429, "a limit by its name", refusal({ type: "requests", code: "rate_limit_exceeded" })],
  [429, "a service that says when to ask again", refusal(USED_UP, { "retry-after": "7" })],
  [402, "a used-up account", refusal(USED_UP)],
  [402, "another service's word for it", refusal({ type: "exceeded_current_quota_error" })],
  [429, "a page in place of an answer", () => new Response("<html>", { status: 429 })],
])("the status is %i for %s", async (status, _, refused) => {
  answer = refused;
  const told = await fetch("https://model.example/v1/chat");
  expect([told.status, await told.text()]).toEqual([status, await refused().text()]);
});

it("a service that answered within the last minute may mean a limit", async () => {
  const ask = () => fetch("https://busy.example/v1/chat");
  answer = () => new Response("Hello");
  await ask();
  answer = refusal(USED_UP);
  expect((await ask()).status).toBe(429);
  // 61 seconds exceed the limit of 60, so the earlier answer no longer counts.
  vi.advanceTimersByTime(61_000);
  expect((await ask()).status).toBe(402);
});
