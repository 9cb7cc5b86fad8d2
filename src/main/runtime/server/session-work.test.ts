/*
 * Feeds hand-made engine events to a session's work object and watches what comes out: leases
 * taken on the shared server and token usage reported. openView builds the view over stubs that
 * count leases and note the order of calls, so no engine runs. What one view has counted or
 * claimed is known to later views on the same database, so each test gets a database path of its
 * own while the views within a test share it.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createOpencodeSessionWork } from "./session-work.ts";
import type { EngineEvent, SharedServer, TrackedView } from "./types.ts";

const MODEL = { providerID: "tovix", modelID: "chat" };
let database = 0;
beforeEach(() => {
  database += 1;
});

/** A view of an engine session; all views of a test share the engine's database. */
function openView(owner = "chat", sessionID = "ses_own") {
  // A balance: up with each lease, down with each release. Zero means all were given back, and a
  // release called twice would show as a negative number.
  const held = { work: 0 };
  const order: string[] = [];
  const sharedServer = {
    retainWork: () => {
      held.work += 1;
      return () => {
        held.work -= 1;
        order.push("released");
      };
    },
    _flushEvents: () => void order.push("events"),
  } as unknown as SharedServer;
  const view = {
    sessionID,
    dataDir: `/data/${database}.db`,
    cwd: "/work",
    childSessions: new Set<string>(),
    terminated: false as boolean,
    sharedServer,
    finishTermination: () => void order.push("view finished"),
  } satisfies TrackedView;
  const usage = { recordModelUsage: vi.fn(), flush: vi.fn(async () => undefined) };
  const chat = { active: false };
  const work = createOpencodeSessionWork({
    view,
    ownerSessionId: owner,
    usage,
    isChatActive: () => chat.active,
  });
  return { view, work, held, order, usage, chat };
}

const status = (type: string): EngineEvent => ({ type: "session.status", properties: { status: { type } } });
/**
 * A task part names its sub-agent's session in the metadata. Its state begins and ends the lease
 * held for that sub-agent.
 */
const task = (state: string, child = "ses_child"): EngineEvent => ({
  type: "message.part.updated",
  properties: {
    part: { type: "tool", tool: "task", state: { status: state, metadata: { sessionId: child } } },
  },
});
const step = (tokens: unknown): EngineEvent => ({
  type: "message.part.updated",
  properties: { part: { id: "prt_1", type: "step-finish", tokens } },
});
const message = (role = "assistant"): EngineEvent => ({
  type: "message.updated",
  properties: { info: { id: "msg_1", role, ...MODEL } },
});

describe("work leases", () => {
  it("last while the session or one of its sub-agents runs", () => {
    const { work, held } = openView();
    // Repeated signs of running must not add leases: three events, one lease. The same holds for
    // the task reported twice below.
    for (const type of ["busy", "retry", "busy"]) work.observe(status(type), "ses_own");
    expect(held.work).toBe(1);
    work.observe(task("running"), "ses_own", "msg_1");
    work.observe(task("running"), "ses_own", "msg_1");
    expect(held.work).toBe(2);
    // Gives back the session's own lease only; the sub-agent still runs and keeps the second one.
    work.cancelSession();
    expect(held.work).toBe(1);
    work.observe(task("completed"), "ses_own", "msg_1");
    expect(work.hasWork()).toBe(false);

    // The new session's parent is the sub-agent known from the task, so it belongs to this view
    // although that task is completed. Its creation alone takes a lease, and its own idle event
    // returns it.
    work.discover("/work", {
      type: "session.created",
      properties: { info: { id: "ses_grandchild", parentID: "ses_child" } },
    });
    expect(held.work).toBe(1);
    work.observe({ type: "session.idle", properties: {} }, "ses_grandchild");
    expect(held.work).toBe(0);
  });

  it("let a terminated view leave before its server may end", () => {
    const { work, view, order } = openView();
    work.observe(status("busy"), "ses_own");
    view.terminated = true;
    work.observe(status("idle"), "ses_own");
    expect(order).toEqual(["view finished", "released"]);
  });

  it("hold the server for a request, and deliver the events before its answer", async () => {
    const { work, held, order } = openView();
    const answer = work.request(async () => {
      expect(held.work).toBe(1);
      return "summary";
    });
    expect(await answer).toBe("summary");
    expect(order).toEqual(["events", "released"]);
    // A failing request passes its error on and must return its lease as well, or the server could
    // never retire.
    await expect(work.request(async () => Promise.reject(new Error("refused")))).rejects.toThrow("refused");
    expect(held.work).toBe(0);
  });

  it("all end with the engine, and so do the requests", async () => {
    const { work, held } = openView();
    work.observe(status("busy"), "ses_own");
    // This request never settles by itself, so only engineEnded can reject it.
    const summary = work.request(() => new Promise(() => undefined));
    work.engineEnded();
    await expect(summary).rejects.toThrow("OPENCODE_ENGINE_ENDED");
    await expect(work.request(async () => "late")).rejects.toThrow("OPENCODE_ENGINE_ENDED");
    // After the end, a late event must not take a lease, since nothing would come to release it.
    work.observe(status("busy"), "ses_own");
    expect(held.work).toBe(0);
  });
});

describe("token usage", () => {
  it("is reported by its growth, once the message's model is known", async () => {
    const { work, usage, chat } = openView();
    const report = usage.recordModelUsage;
    // The step arrives before the message that names its model, so its tokens have to wait and
    // nothing is reported yet.
    work.observe(
      step({ input: 10, output: 5, reasoning: 2, cache: { read: -3, write: "x" } }),
      "ses_own",
      "msg_1",
    );
    expect(report).not.toHaveBeenCalled();
    work.observe(message(), "ses_own", "msg_1");
    // Reasoning counts as output, 5 + 2 = 7. A negative or non-numeric cache count becomes 0.
    const first = {
      input_tokens: 10,
      output_tokens: 7,
      cache_read_input_tokens: 0,
      cache_creation_input_tokens: 0,
    };
    expect(report.mock.calls).toEqual([["chat", first, MODEL]]);
    await expect.poll(() => usage.flush).toHaveBeenCalledWith("chat");

    chat.active = true;
    // The first step repeats 10 and 7, so nothing has grown and nothing is reported. The second
    // raises the input from 10 to 25, which reports 15 and no output: two reports in all.
    for (const input of [10, 25]) work.observe(step({ input, output: 7 }), "ses_own", "msg_1");
    expect(report).toHaveBeenCalledTimes(2);
    expect(report).toHaveBeenLastCalledWith("chat", { ...first, input_tokens: 15, output_tokens: 0 }, MODEL);
    // Lets a flush that was put off to the next microtask run. While the chat is active none may
    // come, so the one from before stays the only one.
    await Promise.resolve();
    expect(usage.flush).toHaveBeenCalledTimes(1);
  });

  it("is not counted again by a later view, nor by another conversation", () => {
    const first = openView();
    first.work.observe(message(), "ses_own", "msg_1");
    first.work.observe(step({ input: 10 }), "ses_own", "msg_1");
    expect(first.usage.recordModelUsage).toHaveBeenCalledTimes(1);

    const again = openView();
    const stranger = openView("other chat");
    // The first view's owner has claimed the session. A later view of the same owner may bind to
    // it, another conversation may not.
    expect([again.work.bind(), stranger.work.bind()]).toEqual([true, false]);
    for (const { work, usage } of [again, stranger]) {
      // The same 10 tokens come again, this time before their message. Neither order of the two
      // events may lead to a second report.
      work.observe(step({ input: 10 }), "ses_own", "msg_1");
      work.observe(message(), "ses_own", "msg_1");
      expect(usage.recordModelUsage).not.toHaveBeenCalled();
    }
    // A view that could not bind takes no lease for the session either.
    stranger.work.observe(status("busy"), "ses_own");
    expect(stranger.held.work).toBe(0);
  });

  it("that could not be recorded is tried again with the next event", () => {
    const { work, usage } = openView();
    usage.recordModelUsage.mockImplementationOnce(() => {
      throw new Error("disk full");
    });
    work.observe(message(), "ses_own", "msg_1");
    work.observe(step({ input: 10 }), "ses_own", "msg_1");
    // The report threw, so the growth stays pending and does not count as recorded.
    expect(work.diagnostics().pendingTokenParts).toBe(1);
    // This event carries no tokens, yet it sets off the retry. The two calls are the failed one
    // and its repetition; afterwards nothing is pending.
    work.observe(message(), "ses_own", "msg_1");
    expect(usage.recordModelUsage).toHaveBeenCalledTimes(2);
    expect(work.diagnostics()).toMatchObject({ usageMessages: 1, usageParts: 1, pendingTokenParts: 0 });
  });
});
