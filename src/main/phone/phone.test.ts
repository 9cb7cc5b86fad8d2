/*
 * Plays the phone against a real seat, command ledger and turn store: frames go in as relay texts,
 * and the tests look at the replies, the queue, the projected frames and the files on disk. setUp
 * builds that scene anew, with a fake host around the real store; its queue is a plain array that
 * also decides which turns count as open. Tests change the stored rows or empty that array to
 * reach states that a running turn would bring about. The last test needs no phone and works on
 * the ledger alone.
 */
import { existsSync, readdirSync, readFileSync, utimesSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { generatedMediaBlock } from "../../shared/generated-media/index.ts";
import { SessionsFixture } from "../sessions/sessions-fixture.ts";
import { createQueueRecoveryEnvelope } from "../store/index.ts";
import type { ExternalCommandHost, QueueItem } from "../turn/index.ts";
import { CommandLedger, createExternalCommandRuntime } from "./index.ts";
import { type Desk, PhoneSeat } from "./phone-seat.ts";
import { type Frame, handleRelayCommandFrame } from "./relay/frames.ts";

const fixture = new SessionsFixture();
const LEDGER_FILE = "mobile-command-ledger.json";

/** A phone at a desk with the real store of turns. The desktop shows `shown`, of workspace "p". */
function setUp(changes: Partial<ExternalCommandHost> = {}) {
  fixture.projectIds = ["p", "q"];
  const sessions = fixture.start();
  // Project "p" is the active one, so a phone that has chosen nothing starts there, and `far` in
  // "q" is out of its reach until it selects that project.
  const far = sessions.create("q").id;
  const shown = sessions.create("p").id;
  sessions.switchTo(shown);
  const queued: [sessionId: string, item: QueueItem][] = [];
  const ledger = new CommandLedger();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const host: ExternalCommandHost = {
    findSession: (id) => sessions.findById(id),
    createQueueId: () => crypto.randomUUID(),
    buildQueueOptions: (options) => options as never,
    // Asks the real store, so a test can alter a turn's row with SQL and see the answer to a
    // repetition change.
    lookupDurableExternalIdentity: (identity) => sessions.turns.findTurnInputByExternalIdentity(identity),
    admitQueueItem(session, item) {
      const input = {
        turnId: item.id,
        delivery: "queue",
        userText: item.text,
        files: [...item.files],
      } as const;
      const envelope = createQueueRecoveryEnvelope({ item, options: item.options });
      const result = sessions.turns.admitQueuedTurnInput(session.id, input, envelope);
      // The store's own error travels as the subcode; a missing result is a refusal too, with an
      // empty one.
      return result?.ok
        ? result
        : { ok: false, error: "TURN_ADMISSION_FAILED", subcode: result?.error ?? "" };
    },
    enqueue: (...entry) => void queued.push(entry),
    emitQueue: vi.fn(),
    dispatchNext: vi.fn(),
    // A turn is open as long as its item sits in `queued`. Emptying the array therefore has the
    // effect of a restart: the store still knows the turn, but nothing runs it.
    isOpenTurn: (_, turnId) => queued.some(([, item]) => item.id === turnId),
    ...changes,
  };
  const runtime = createExternalCommandRuntime(host, ledger);
  const projects = fixture.projectIds.map((id) => ({ id }));
  const interrupt = vi.fn(() => ({ ok: true }));
  const desk = {
    sessions,
    projects: { getActive: () => projects[0], find: (id: string) => projects.find((one) => one.id === id) },
    turns: { admitExternalCommand: runtime.admit, interrupt, snapshot: () => ({ phase: "idle" }) },
  } as unknown as Desk;
  // Collects what the seat sends unasked; replies to frames come back from `say` instead.
  const projected: Frame[] = [];
  const seat = new PhoneSeat(desk, (frame) => projected.push(frame));
  // A string goes out untouched, so that malformed JSON can be sent as well.
  const say = (frame: object | string) =>
    handleRelayCommandFrame(typeof frame === "string" ? frame : JSON.stringify(frame), seat, {
      desktopDeviceId: "desk",
      mobileDeviceId: "phone",
    });
  // Repeated calls without changes carry the same id and text, and so count as repetitions of one
  // command.
  const command = (more: object = {}) =>
    say({ type: "command", commandId: "c", text: "Hello", mobileDeviceId: "phone", ...more });
  return { sessions, shown, far, queued, host, seat, projected, interrupt, say, command };
}

const attachment = (name: string, mimeType = "text/plain", bytes = 1) => ({
  name,
  mimeType,
  dataBase64: Buffer.alloc(bytes, "x").toString("base64"),
});

// The first four codes come from the frame reader, whose limits are passed by one: 8001 characters
// against 8000, 7 attachments against 6. The last three come from the admission, which a blank
// text, a stranger or an overlong id does reach.
test.each([
  ["CLIENT_UPGRADE_REQUIRED", { protocolVersion: 2 }],
  ["COMMAND_TEXT_TOO_LARGE", { text: "x".repeat(8001) }],
  ["ATTACHMENT_COUNT_EXCEEDED", { attachments: Array(7).fill(attachment("a")) }],
  ["COMMAND_INVALID", { commandId: "" }],
  ["COMMAND_EMPTY", { text: " " }],
  ["SESSION_OWNERSHIP_MISMATCH", { mobileDeviceId: "stranger", attachments: [attachment("a")] }],
  ["TURN_ADMISSION_FAILED", { commandId: "c".repeat(513) }],
])("refuses with %s", async (code, change) => {
  const { command, queued } = setUp();
  expect(await command(change)).toMatchObject({ type: "command.rejected", code });
  // The stranger's row brings an attachment to prove that a refused phone leaves no file behind.
  expect([queued, fixture.files("mobile-command")]).toEqual([[], []]);
});

test("a repetition gets its first admission, whatever became of file, conversation and turn", async () => {
  // The damaged file must be there before setUp makes the ledger, which has to start regardless.
  fixture.write(LEDGER_FILE, "{ damaged");
  const { command, queued, sessions, shown } = setUp();
  const first = { commandId: "c", state: "admitted", requestedMode: "steer", effectiveMode: "queue" };
  expect(await command({ mode: "steer" })).toMatchObject(first);
  // The key defaults to the command id, so key "c" finds the first command. The answer bears that
  // command's id and its mode "steer", though this frame names neither.
  expect(await command({ commandId: "other", idempotencyKey: "c" })).toMatchObject(first);
  // Both are conflicts: a known key with another text, and a known command id under another key.
  expect(await command({ text: "Else" })).toMatchObject({ code: "IDEMPOTENCY_CONFLICT" });
  expect(await command({ idempotencyKey: "new" })).toMatchObject({ code: "IDEMPOTENCY_CONFLICT" });

  sessions.stores().db.run("UPDATE turn_inputs SET status = 'outcome_unknown'");
  expect(await command()).toMatchObject({ type: "command.admitted", state: "dispatch_unknown" });
  // The unknown outcome is also noted in the ledger.
  expect(fixture.read(LEDGER_FILE).ledgers[shown].c).toMatchObject({ outcomeUnknown: true });
  // With the project's conversations and turns purged, the ledger remains to recognise the
  // command.
  sessions.purgeProject("p");
  expect(await command()).toMatchObject({ type: "command.admitted", state: "terminal" });

  // Under another owner the known command is refused instead of being answered from the ledger.
  fixture.owner = "profile:account:another";
  sessions.create("p");
  expect(await command()).toMatchObject({ code: "SESSION_OWNERSHIP_MISMATCH" });
  expect(queued).toHaveLength(1);
});

test("a command whose turn died with the application is told as unknown, and not run again", async () => {
  const { command, queued, sessions } = setUp();
  await command();
  sessions.stores().db.run("UPDATE turn_inputs SET status = 'promoted'");
  expect(await command()).toMatchObject({ state: "engine_accepted" });
  // The row still says "promoted", but no open turn backs it any more.
  queued.length = 0;
  expect(await command()).toMatchObject({ state: "dispatch_unknown" });
  expect(queued).toEqual([]);
});

test("a stored command is answered as admitted and runs, also when telling the page fails", async () => {
  const { command, host } = setUp({
    emitQueue() {
      throw new Error("no page");
    },
  });
  expect(await command()).toMatchObject({ type: "command.admitted" });
  // The dispatch must follow even though emitQueue threw before it.
  expect(host.dispatchNext).toHaveBeenCalledOnce();
});

test("the phone drives, watches and stops its own conversation, and never moves the desktop", async () => {
  const { say, command, queued, projected, interrupt, seat, sessions, shown, far } = setUp();
  expect(await say("{")).toEqual({ type: "relay.error", code: "COMMAND_FRAME_MALFORMED" });
  // The conversation exists, but in a project that the phone has not selected yet.
  expect(await say({ type: "session.select", sessionId: far })).toMatchObject({ code: "SESSION_NOT_FOUND" });
  await say({ type: "project.select", projectId: "q" });
  for (let turn = 1; turn <= 29; turn += 1) sessions.pushMessageTo(far, "user", `ask-${turn}`);
  const film = generatedMediaBlock("video", "task", [{ path: "/w/generated-assets/rose.mp4", bytes: 1 }]);
  sessions.pushMessageTo(far, "assistant", `Video generated\n${film}`);
  const context = await say({ type: "session.select", sessionId: far });
  // Of 30 messages the last eight are told: seven questions and the answer, in which the film's
  // block has shrunk to its file name.
  expect(context?.recent).toEqual([
    ...[23, 24, 25, 26, 27, 28, 29].map((n) => ({ role: "user", text: `ask-${n}` })),
    { role: "assistant", text: "Video generated\nrose.mp4\n" },
  ]);

  // The command names the desktop's conversation and still lands in the one the phone has
  // selected.
  await command({ tovixSessionId: shown });
  // splice empties the list as it reads it, so the check further down sees just what observe adds.
  expect([queued[0]?.[0], projected.splice(0)]).toEqual([far, [context]]);
  for (const type of ["interrupt", "session.request", "projects.request", "project.select"])
    expect(await say({ type, projectId: "p", mobileDeviceId: "stranger" })).toBeNull();
  await say({ type: "interrupt" });
  // Exactly one call: the stranger's interruption never got this far.
  expect(interrupt.mock.calls).toEqual([[far, { clearQueue: false }]]);

  const events = [
    { type: "tool.started", turnId: "t", payload: { name: "bash", input: { command: "secret" } } },
    { type: "turn.stalled", turnId: "t", payload: {} },
  ] as never;
  // Events of a conversation that the phone has not selected add nothing to `projected`.
  seat.observe(shown, events);
  seat.observe(far, events);
  expect(projected).toEqual([
    { type: "tool.started", turnId: "t", tool: "bash" },
    { type: "turn.ended", turnId: "t", status: "stalled" },
    context,
  ]);
  expect(sessions.activeSessionId).toBe(shown);
});

test("attachments stay inside their folder and their limits, and outlast a day only for a waiting turn", async () => {
  const { command, queued, seat } = setUp();
  // The first is exactly at the limit and the second one byte over it; the third has a type that
  // is not accepted. The fourth uses the other field names and a data URL.
  const attachments = [
    attachment("../../etc/passwd", "IMAGE/PNG", 512 * 1024),
    attachment("big.txt", "text/plain", 512 * 1024 + 1),
    attachment("run.svg", "image/svg+xml"),
    { name: "..", type: "text/plain", data: "data:text/plain;base64,aGk=" },
  ];
  expect(await command({ attachments })).toMatchObject({
    attachmentStatus: "partial",
    materializedFileCount: 2,
  });
  const files = queued[0]?.[1].files ?? [];
  // "../../etc/passwd" becomes ".._.._etc_passwd", loses its leading dots and underscores, and
  // takes its ending from the type. ".." loses everything and falls back to "attachment".
  expect(files.map(({ name }) => name)).toEqual(["etc_passwd.png", "attachment.txt"]);
  const waiting = String(files[1]?.path);
  expect(readFileSync(waiting, "utf8")).toBe("hi");
  expect(await command({ attachments })).toMatchObject({ materializedFileCount: 2 });
  // The repetition has the same stamp and so the same paths, which adds no files.
  expect(readdirSync(path.dirname(waiting))).toHaveLength(2);

  const unused = String(seat.materializeAttachments([attachment("unused.txt")], "a")[0]?.path);
  // Sets both files back to 1970, far beyond the day they may stay.
  for (const file of [waiting, unused]) utimesSync(file, 0, 0);
  // Writing new attachments is what triggers the cleanup. In the name only the last ending is
  // replaced, so ".v2" stays.
  const next = seat.materializeAttachments([attachment("年度 报价.v2.pdf", "application/pdf")], "b");
  expect(next).toMatchObject([{ name: "年度_报价.v2.pdf" }]);
  expect([waiting, unused].map(existsSync)).toEqual([true, false]);
});

test("the ledger's file drops what has expired, and the oldest beyond its cap", () => {
  const record = (commandId: string, createdAt: string, retainUntil?: string) =>
    ({
      tovixSessionId: "s",
      commandId,
      idempotencyKey: "k",
      payloadHash: "h",
      createdAt,
      retainUntil,
    }) as never;
  const stored = {
    old: record("old", "2001"),
    kept: record("kept", "2002"),
    gone: record("gone", "2009", "2010"),
  };
  // Written as a bare map by session, yet read back below under `ledgers`.
  fixture.write(LEDGER_FILE, { s: stored });
  const ledger = new CommandLedger(2);
  ledger.set(record("new", "2003"));
  ledger.scheduleFlush();
  ledger.dispose();
  // "gone" is the youngest but expired in 2010. Of the other three the cap of 2 drops "old" from
  // 2001.
  expect(Object.keys(fixture.read(LEDGER_FILE).ledgers.s)).toEqual(["kept", "new"]);
});
