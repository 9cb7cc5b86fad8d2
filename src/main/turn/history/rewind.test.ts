/*
 * Tests how a rewind cuts a conversation in the engine and in the stored transcript, and what may
 * go on beside it. Each test opens a fresh bench with three turns and an engine that hands out its
 * history in pages. It then changes a page, a mock or the runner's state, rewinds, and compares
 * the turns still stored with the message id that was given to the engine's revert.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { SessionManager } from "../../sessions/index.ts";
import { DispatchFixture } from "../dispatch/dispatch-fixture.ts";
import { rewindConversation, withdrawConversation } from "./index.ts";

const fixture = new DispatchFixture();

beforeEach(() => {
  // Time moves only when a test advances it, so the 20 seconds of the slow revert cost no real
  // waiting.
  vi.useFakeTimers({ now: 1_000_000 });
});

const promptOf = (engineMessageId: string, turnId?: string) => ({ role: "user", engineMessageId, turnId });

/** The turns "t1" and "t2", and "t3", which repeats "t2". The engine gives its history in two pages. */
function open() {
  // The prompts for "t2" lie on both pages, so a search that stopped after the newest page would
  // cut at m3 instead of m2. m4 names no turn and must neither end the search nor be chosen.
  const pages = {
    older: [promptOf("m1", "t1"), promptOf("m2", "t2")],
    newest: [promptOf("m3", "t2"), promptOf("m4"), promptOf("m5", "t3")],
  };
  const engine = {
    getConversationPage: async ({ before }: { before: string | null }) =>
      before
        ? { conversation: pages.older, nextBefore: null }
        : { conversation: pages.newest, nextBefore: "older" },
    revert: vi.fn(async (_engineMessageId: string) => true),
    unrevert: vi.fn(async () => true),
  };
  const bench = fixture.launch({
    context: { forgetTurns: () => undefined } as never,
    workspace: { noteTakenBack: () => undefined } as never,
    engine: { ensureSessionRunner: async () => ({ runner: engine }) } as never,
  });
  const { core, sessionId } = bench;
  const sessions = core.services.sessionManager;
  core._state(sessionId);
  sessions.setAgentResumeId(sessionId, "ses_1");
  for (const turnId of ["t1", "t2"]) sessions.pushMessageTo(sessionId, "user", turnId, null, { turnId });
  // No user message is stored for "t3", so this admission alone ties it to "t2". A rewind of "t3"
  // has to look up the first attempt and begin its cut there.
  sessions.turns.admitTurnInput(sessionId, { turnId: "t3", delivery: "direct", repeatedTurnId: "t2" });
  const record = { engineMessageId: "m6" };
  sessions.pushMessageTo(sessionId, "assistant", "t3", null, { turnId: "t3", record });
  const stored = () => sessions.getConversation(sessionId).map(({ turnId }) => turnId);
  const rewind = (turnId = "t3") => rewindConversation(core, sessionId, turnId);
  return { ...bench, engine, pages, stored, rewind };
}

it("cuts engine and transcript at the first attempt, together or not at all", async () => {
  const { runner, engine, stored, rewind } = open();
  expect(await rewind("unknown")).toEqual({ ok: true, removed: 0 });
  runner.busy = true;
  expect(await rewind()).toEqual({ ok: false, error: "BUSY" });
  runner.busy = false;

  engine.revert.mockRejectedValueOnce(new Error("engine gone"));
  expect(await rewind()).toEqual({ ok: false, error: "REWIND_ENGINE_FAILED", detail: "engine gone" });
  // The engine has already gone back when the store throws, so the rewind must undo that before it
  // passes the error on.
  vi.spyOn(SessionManager.prototype, "deleteMessagesFromTurn").mockImplementationOnce(() => {
    throw new Error("disk full");
  });
  await expect(rewind()).rejects.toThrow("disk full");
  expect(engine.unrevert).toHaveBeenCalledOnce();
  expect(stored()).toEqual(["t1", "t2", "t3"]);

  // The prompt of "t2" and the answer of "t3" go, which makes two. The search meets m5, m3 and m2
  // in turn and stops at m1, because "t1" stays.
  expect(await rewind()).toEqual({ ok: true, removed: 2 });
  expect([stored(), engine.revert.mock.lastCall]).toEqual([["t1"], ["m2"]]);
});

it("finds the place in a history of an earlier version by the stored answer", async () => {
  const { pages, engine, rewind } = open();
  pages.older = [promptOf("m1")];
  // No prompt names its turn here, so only m6, the id kept with the stored answer, can be matched.
  // The cut therefore starts at the answer and not at m5 before it.
  pages.newest = [promptOf("m5"), { ...promptOf("m6"), role: "assistant" }, promptOf("m7")];
  await rewind();
  expect(engine.revert.mock.calls).toEqual([["m6"]]);
});

it.each([
  ["a message runs after it", false, ["next"]],
  ["archiving lets it finish", true, []],
])("while the engine takes its time, %s", async (_case, isArchived, sent) => {
  const { core, sessionId, runner, engine, terminateSession, stored, rewind, ...bench } = open();
  engine.revert.mockImplementation(async () => {
    runner.busy = true;
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    runner.busy = false;
    return true;
  });
  const rewound = rewind();
  bench.queue("next");
  // These two come without the user, and archiving has to clear them from the queue as well as
  // "next".
  for (const queueOrigin of ["long_task", "scheduled_task"]) bench.queue("by itself", { queueOrigin });
  void core._dispatchNext(sessionId);
  if (isArchived) void withdrawConversation(core, sessionId);
  expect(await rewind("t1")).toEqual({ ok: false, error: "BUSY" });
  // At 19 of the 20 seconds the change still holds the conversation: nothing was sent, and the
  // runner was not ended under the rewind.
  await vi.advanceTimersByTimeAsync(19_000);
  expect([bench.sent, terminateSession.mock.calls]).toEqual([[], []]);

  await vi.advanceTimersByTimeAsync(1000);
  expect(await rewound).toMatchObject({ ok: true });
  expect([stored(), bench.sent]).toEqual([["t1"], sent]);
  expect(terminateSession).toHaveBeenCalledTimes(isArchived ? 1 : 0);
});
