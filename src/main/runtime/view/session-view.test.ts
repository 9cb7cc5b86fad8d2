/*
 * Checks the view against a shared server made of mocks, without an engine process. One helper
 * builds that server, another puts a view on it that notes events and exits in a single list, and
 * a third takes the view through start, session and subscription. The tests change what the mocked
 * engine answers, send events as the stream would, and then compare what came out. Counters for
 * retained views and work, together with the set of handlers and the emitter's listeners, show
 * whether a view has let go of the server.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, realpathSync, symlinkSync } from "node:fs";
import path from "node:path";
import { describe, expect, it, type Mock, onTestFinished, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import type { EngineEvent, EngineEventHandler, SharedServer, SharedServerEvents } from "../server/index.ts";
import { OpencodeServerManager } from "./session-view.ts";
import type { EngineSessionViewOptions } from "./types.ts";

const WORKSPACE = "/home/ada/report";
/**
 * The SDK reports a failed call as a value with `error` and the response, not as a rejection, so
 * the view has to look into the answer.
 */
const notFound = {
  error: { name: "NotFoundError", data: { message: "Session not found: ses_old" } },
  response: new Response(null, { status: 404 }),
};

/** A shared server whose engine answers as each test says. */
function sharedServer() {
  // The server speaks through two channels: its own exit and errors go through this emitter, the
  // engine's events through `handlers`.
  const emitter = new EventEmitter<SharedServerEvents>();
  const handlers = new Set<EngineEventHandler>();
  // What views have retained and not yet given back. Zero means all released; a release that ran
  // twice would push the count below zero and show up as well.
  const held = { views: 0, work: 0 };
  const hold = (kind: keyof typeof held) => () => {
    held[kind] += 1;
    return () => {
      held[kind] -= 1;
    };
  };
  // Each call succeeds unless a test says otherwise. `get` and `create` give different ids, so the
  // id of a view's session tells whether it was resumed or made anew.
  const session = {
    get: vi.fn(async (): Promise<unknown> => ({ data: { id: "ses_old" } })),
    create: vi.fn(async (): Promise<unknown> => ({ data: { id: "ses_new" } })),
    promptAsync: vi.fn(async (_parameters: object): Promise<unknown> => ({ data: undefined })),
    status: vi.fn(async (): Promise<unknown> => ({ data: {} })),
    messages: vi.fn(async (): Promise<unknown> => ({ data: [] })),
    abort: vi.fn(async (): Promise<unknown> => ({ data: true })),
    revert: vi.fn(async (): Promise<unknown> => ({ data: {} })),
    unrevert: vi.fn(async (): Promise<unknown> => ({ data: {} })),
    summarize: vi.fn(async (): Promise<unknown> => ({ data: true })),
  };
  const server: SharedServer & { readonly ensureStarted: Mock<SharedServer["ensureStarted"]> } = {
    baseUrl: "http://127.0.0.1:4711",
    host: "127.0.0.1",
    port: 4711,
    process: null,
    terminated: false,
    isWarming: false,
    retainView: hold("views"),
    retainWork: hold("work"),
    ensureStarted: vi.fn(async (): Promise<SharedServer> => server),
    // The same mocks for every folder, so two views on one server share their calls and answers.
    clientFor: () => ({ session }) as ReturnType<SharedServer["clientFor"]>,
    onEvent: (handler: EngineEventHandler) => {
      handlers.add(handler);
      return () => void handlers.delete(handler);
    },
    _flushEvents: () => undefined,
    diagnostics: () => ({}) as ReturnType<SharedServer["diagnostics"]>,
    terminate: () => undefined,
    replaceHung: vi.fn(),
    on: emitter.on.bind(emitter),
    off: emitter.off.bind(emitter),
  };
  // Hands an event to every handler, whoever it is meant for; picking out its own is the view's
  // job. A handler may remove itself during the loop, which a Set allows.
  const send = (event: EngineEvent, directory = WORKSPACE) => {
    for (const handler of handlers) handler(directory, event);
  };
  return { server, session, held, emitter, handlers, send };
}

function viewOn({ server }: { server: SharedServer }, options: Partial<EngineSessionViewOptions> = {}) {
  const events: unknown[] = [];
  const usage = { recordModelUsage: vi.fn(), flush: vi.fn(async () => undefined) };
  const services = {
    getSharedServer: () => server,
    usage,
    prompt: {
      resolveLiveFilePath: () => "",
      isArchiveFilePath: () => false,
    },
    activePresetFilePartMimes: () => [],
    stageLargeInputText: ({ text }: { readonly text: string }) => ({ staged: false, text }),
  };
  const view = new OpencodeServerManager(
    {
      serverCommand: "opencode",
      cwd: WORKSPACE,
      dataDir: `/data/${Math.random()}/opencode.db`,
      env: {},
      configContent: "",
      ownerSessionId: "chat",
      isChatActive: () => false,
      model: null,
      agent: null,
      resumeSessionID: null,
      ...options,
    },
    services,
  );
  // Events and exits share one list, so a test that compares the whole list also notices an exit
  // it didn't expect.
  view.on("event", (event) => events.push(event));
  view.on("exit", (exit) => events.push(exit));
  return { view, events, usage, services };
}

/**
 * With no session to resume, the view ends up on "ses_new", which is the id that the events in the
 * tests carry.
 */
async function openView(
  engine: ReturnType<typeof sharedServer>,
  options: Partial<EngineSessionViewOptions> = {},
) {
  const opened = viewOn(engine, options);
  await opened.view.start();
  await opened.view.createSession();
  opened.view.subscribe();
  return opened;
}

describe("engine session view", () => {
  describe("engine session", () => {
    it("is resumed while the engine knows it", async () => {
      const engine = sharedServer();
      const { view } = viewOn(engine, { resumeSessionID: "ses_old" });
      await view.start();
      expect(await view.createSession()).toBe("ses_old");
      expect(view.wasResumed).toBe(true);
    });

    it("is made anew once the engine says that the old one is gone", async () => {
      const engine = sharedServer();
      engine.session.get.mockResolvedValue(notFound);
      const { view } = viewOn(engine, { resumeSessionID: "ses_old" });
      await view.start();
      expect(await view.createSession()).toBe("ses_new");
      expect(view.wasResumed).toBe(false);
    });

    // None of these answers says that the session is gone. A new one in its place would cut the
    // user off from the conversation, so the call fails, creates nothing and leaves no session id
    // behind.
    it.each([
      ["a server error", async () => ({ error: { name: "UnknownError", data: { message: "busy" } } })],
      ["a broken connection", async () => Promise.reject(new Error("fetch failed"))],
      ["an empty answer", async () => ({ data: {} })],
    ])("is not given up for %s", async (_, answer) => {
      const engine = sharedServer();
      engine.session.get.mockImplementation(answer);
      const { view } = viewOn(engine, { resumeSessionID: "ses_old" });
      await view.start();
      await expect(view.createSession()).rejects.toThrow();
      expect(engine.session.create).not.toHaveBeenCalled();
      expect(view.sessionID).toBeNull();
    });
  });

  describe("start", () => {
    it("leaves nothing behind when it fails", async () => {
      const engine = sharedServer();
      engine.server.ensureStarted.mockRejectedValue(new Error("opencode serve exited before listening"));
      await expect(viewOn(engine).view.start()).rejects.toThrow("exited before listening");
      expect(engine.held.views).toBe(0);
      // Listeners count as well: one left on a server that lives on would keep the failed view in
      // memory.
      expect(engine.emitter.eventNames()).toEqual([]);
    });

    it("fails when the view was given up meanwhile", async () => {
      const engine = sharedServer();
      const { view } = viewOn(engine);
      // Not awaited, so that the end falls between the call and the server's answer. After its
      // wait, start has to notice this and not keep the server for a view that nobody uses.
      const started = view.start();
      view.terminate();
      await expect(started).rejects.toThrow("opencode SDK session is not ready");
      await expect(view.createSession()).rejects.toThrow("opencode SDK session is not ready");
      expect(engine.held.views).toBe(0);
    });
  });

  describe("prompt", () => {
    it("keeps the turn's model until another is given", async () => {
      const engine = sharedServer();
      const { view } = await openView(engine);
      const model = { providerID: "gateway", modelID: "large" };
      await view.sendPrompt({ text: "Write it", model });
      await view.sendPrompt({ text: "Shorter" });
      // Leaving the model out keeps the last one, while null clears it. The view has no model of
      // its own here, so the third body carries none.
      await view.sendPrompt({ text: "Next", model: null });
      const sent = engine.session.promptAsync.mock.calls.map(([parameters]) => parameters);
      expect(sent).toMatchObject([{ model, sessionID: "ses_new" }, { model }, {}]);
      // An empty object in toMatchObject matches any object, so the missing model needs a check of
      // its own.
      expect(sent[2]).not.toHaveProperty("model");
      expect(view.lastPromptText).toBe("Next");
    });

    it("stays unsent when it is no longer wanted once its body is built", async () => {
      const engine = sharedServer();
      const { view } = await openView(engine);
      await expect(view.sendPrompt({ text: "Delete it", isWanted: () => false })).rejects.toThrow(
        "withdrawn",
      );
      expect(engine.session.promptAsync).not.toHaveBeenCalled();
    });

    it("goes out before anybody stores what became of its character, which is told also when it fails", async () => {
      const engine = sharedServer();
      const { view } = await openView(engine);
      // Both sides write to one list, since two separate mocks wouldn't show which came first.
      const order: string[] = [];
      engine.session.promptAsync.mockImplementation(async () => {
        order.push("sent");
        throw new Error("fetch failed");
      });
      const onCharacterApplication = () => void order.push("told");
      await expect(view.sendPrompt({ text: "Hello", onCharacterApplication })).rejects.toThrow();
      expect(order).toEqual(["sent", "told"]);
    });

    it("goes out whole when its long text can't be staged", async () => {
      const engine = sharedServer();
      const { view, services } = await openView(engine);
      // Replaced after the view was made, which works because the function is looked up on the
      // services at each prompt. It throws at once instead of rejecting; the await inside the try
      // block catches both.
      services.stageLargeInputText = () => {
        throw new Error("disk full");
      };
      await view.sendPrompt({ text: "Long text" });
      expect(view.lastPromptText).toBe("Long text");
    });
  });

  it("passes on its own events and those of its sub-agents, and no others", async () => {
    const engine = sharedServer();
    const { view, events } = await openView(engine);
    const message = (sessionID: string, id: string) => ({
      type: "message.updated",
      properties: { info: { id, sessionID, role: "assistant" } },
    });
    // Names no session, so it can be placed only by the message.updated sent before it: msg_1 is
    // among the view's own messages, msg_2 is traced to the child's session, and msg_3 leads to a
    // session that the view doesn't know.
    const delta = (messageID: string) => ({
      type: "message.part.delta",
      properties: { messageID, delta: "x" },
    });
    // Ids are trimmed before they are kept, as the diagnostics below show. The view's own session
    // and a blank id are refused as children.
    expect(view.allowChildSession(" ses_child ")).toBe(true);
    expect(view.allowChildSession("ses_new")).toBe(false);
    expect(view.allowChildSession(" ")).toBe(false);

    const own = [message("ses_new", "msg_1"), delta("msg_1")];
    const child = [message("ses_child", "msg_2"), delta("msg_2")];
    for (const event of [...own, ...child, message("ses_other", "msg_3"), delta("msg_3")]) engine.send(event);
    // The folder decides before the ids do: this names the view's own session and is dropped all
    // the same.
    engine.send(message("ses_new", "msg_4"), "/home/ada/other");
    expect(events).toEqual([
      ...own,
      ...child.map((event) => ({ ...event, __tovixSubagentSessionID: "ses_child" })),
    ]);
    // Four delivered are two own events and two of the child. The child's are recorded twice,
    // first as dropped by the ownership verdict and then as delivered under known_child_session,
    // so there are more decisions than events.
    expect(view.diagnostics()).toMatchObject({
      routing: { delivered: 4, byReason: { known_child_session: 2, different_directory: 1 } },
      childSessionIDs: ["ses_child"],
    });
  });

  it("knows its folder's events also when the folder was opened through a link", async () => {
    const engine = sharedServer();
    const folder = folderForTest();
    const link = path.join(folder, "link");
    const real = path.join(folder, "real");
    mkdirSync(real);
    symlinkSync(real, link);
    const { events } = await openView(engine, { cwd: link });
    const event = { type: "session.idle", properties: { sessionID: "ses_new" } };
    // The view was given the link, while the event carries the resolved path. Compared as plain
    // strings, the two would make this another folder's event.
    engine.send(event, realpathSync(real));
    expect(events).toEqual([event]);
  });

  it("counts tokens in silence after its end, until its last work is done", async () => {
    const engine = sharedServer();
    const { view, events, usage } = await openView(engine);
    // Marks the session as at work. That is why the end below gives back the hold on the view but
    // keeps the one on the work.
    engine.send({ type: "session.status", properties: { sessionID: "ses_new", status: { type: "busy" } } });
    view.terminate();
    expect(engine.held).toEqual({ views: 0, work: 1 });
    // Forgets what was heard before the end, so that the list shows only what a terminated view
    // still passes on.
    events.length = 0;
    // The message names the provider and the model, the part that follows brings the tokens.
    // Together they make one usage record.
    const info = { id: "msg_1", sessionID: "ses_new", role: "assistant", providerID: "g", modelID: "m" };
    engine.send({ type: "message.updated", properties: { info } });
    const part = {
      id: "p",
      messageID: "msg_1",
      sessionID: "ses_new",
      type: "step-finish",
      tokens: { input: 3 },
    };
    engine.send({ type: "message.part.updated", properties: { part } });
    expect(usage.recordModelUsage).toHaveBeenCalledTimes(1);
    // Idle ends the last work, and with it go the hold, the event handler and the listeners on the
    // server.
    engine.send({ type: "session.idle", properties: { sessionID: "ses_new" } });
    expect(events).toEqual([]);
    expect(engine.held.work).toBe(0);
    expect(engine.handlers.size).toBe(0);
    expect(engine.emitter.eventNames()).toEqual([]);
  });

  it("tells the engine's end once, and only to those who are still there", async () => {
    const engine = sharedServer();
    const here = await openView(engine);
    const gone = await openView(engine);
    gone.view.terminate();
    engine.emitter.emit("exit", { code: 1 });
    engine.emitter.emit("exit", { code: 1 });
    expect(here.events).toEqual([{ code: 1 }]);
    expect(gone.events).toEqual([]);
    // The mocked engine would still answer with an empty list, which otherwise reads as idle.
    // After an exit the view must not claim that.
    expect(await here.view.getSessionStatus()).toBe("unknown");
  });

  it("survives an engine error that nobody listens for", async () => {
    const engine = sharedServer();
    const { view } = await openView(engine);
    view.removeAllListeners();
    // Node's EventEmitter throws when "error" is emitted without a listener, so a view that passed
    // the error on regardless would throw into the server's own emit.
    expect(() => engine.emitter.emit("error", new Error("spawn EACCES"))).not.toThrow();
  });

  it("waits for a summary as long as it is told to, and holds the server until the engine is done", async () => {
    const engine = sharedServer();
    const { view } = await openView(engine);
    let finish: (answer: unknown) => void = () => undefined;
    // The promise runs its function at once, so `finish` is the real resolver from here on and the
    // test decides when the engine is done.
    engine.session.summarize.mockReturnValue(new Promise((resolve) => (finish = resolve)));
    // The timeout ends only the caller's wait. The engine goes on with the summary, so the work
    // stays held even after the view's end.
    await expect(view.summarize({ auto: true }, { timeoutMs: 20 })).rejects.toThrow("after 20ms");
    view.terminate();
    expect(engine.held.work).toBe(1);
    finish({ data: true });
    // Polled, because the release follows the engine's answer some promise steps later.
    await expect.poll(() => engine.held.work).toBe(0);
    expect(engine.handlers.size).toBe(0);
  });

  it("leaves out of the history what was taken back, which the engine lists until the next prompt", async () => {
    const engine = sharedServer();
    const { view } = await openView(engine);
    const [kept, reverted] = [{ info: { id: "msg_1" } }, { info: { id: "msg_2" } }];
    engine.session.messages.mockResolvedValue({ data: [kept, reverted] });
    expect((await view.messages()).data).toEqual([kept, reverted]);
    // The session's revert names the first message taken back: with msg_2 there, msg_1 stays and
    // msg_2 is left out.
    engine.session.get.mockResolvedValue({ data: { id: "ses_new", revert: { messageID: "msg_2" } } });
    expect((await view.messages()).data).toEqual([kept]);
    expect((await view.messages({ withReverted: true })).data).toEqual([kept, reverted]);
  });

  it("undoes the second of two rewinds without the first", async () => {
    const engine = sharedServer();
    const { view } = await openView(engine);
    // The first rewind is already in place, at msg_2, when the view goes back further to msg_1. To
    // undo only that step the view reverts to msg_2 again; the engine's own unrevert would lift
    // the first rewind too.
    engine.session.get.mockResolvedValue({ data: { id: "ses_new", revert: { messageID: "msg_2" } } });
    await view.revert("msg_1");
    await view.unrevert();
    expect(engine.session.revert).toHaveBeenLastCalledWith(expect.objectContaining({ messageID: "msg_2" }));
    expect(engine.session.unrevert).not.toHaveBeenCalled();
  });

  // A session missing from the engine's list is idle, and one that waits to retry still counts as
  // busy. A failed call gives unknown and not idle, so nobody takes a silent engine for a finished
  // one.
  it.each([
    [{ data: {} }, "idle"],
    [{ data: { ses_new: { type: "idle" } } }, "idle"],
    [{ data: { ses_new: { type: "retry" } } }, "busy"],
    [{ error: "no answer" }, "unknown"],
  ])("reads %j as %s", async (answer, status) => {
    const engine = sharedServer();
    engine.session.status.mockResolvedValue(answer);
    expect(await (await openView(engine)).view.getSessionStatus()).toBe(status);
  });

  it("says so when the engine could not be told to stop", async () => {
    const engine = sharedServer();
    const { view } = await openView(engine);
    expect(await view.abort()).toBe(true);
    // A refusal and a broken connection both come back as false; the caller gets no exception to
    // handle.
    engine.session.abort.mockResolvedValue({ data: false });
    expect(await view.abort()).toBe(false);
    engine.session.abort.mockRejectedValue(new Error("fetch failed"));
    expect(await view.abort()).toBe(false);
  });
});

it.each([true, false])("ends a silent engine unless it is still warming (%s)", async (isWarming) => {
  vi.useFakeTimers();
  // Registered before anything can fail, so that later tests get the real clock back in any case.
  onTestFinished(() => void vi.useRealTimers());
  const { server, session } = sharedServer();
  const late = { data: { id: "ses_new" } };
  // Answers after 70 seconds of fake time: late enough for the view to give up on an engine that
  // isn't warming, yet the call still ends, so the test can await it.
  session.create.mockImplementation(() => new Promise((resolve) => setTimeout(resolve, 70_000, late)));
  // The copy changes only the flag. Its replaceHung is the same mock, so calls can be read from
  // the original server.
  const { view } = viewOn({ server: { ...server, isWarming } });
  await view.start();
  // Not awaited yet: the answer depends on the fake clock, which moves only once the timers are
  // run below.
  const created = view.createSession();
  await vi.runAllTimersAsync();
  await created;
  // No replacement while warming, at least one otherwise.
  expect(vi.mocked(server.replaceHung).mock.calls.length === 0).toBe(isWarming);
});
