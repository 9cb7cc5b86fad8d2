/*
 * Plays the engine for the plugin: one hook asks whether a call may begin, the other tells it that
 * a call has changed its status or that a session rests. The promise of a begun call settles when
 * the plugin lets the call go or stops it, and the log keeps that order. So a test awaits just the
 * calls that must go on, compares the log, and then ends one call to see which of the waiting ones
 * follows.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { WriteOrderPlugin } from "./index.ts";

/**
 * The patches consist of heads alone, as these tests turn on the names of the files and not on
 * their changes.
 */
const patchOf = (...files: string[]) => ({
  patchText: ["*** Begin Patch", ...files.map((file) => `*** Update File: ${file}`), "*** End Patch"].join(
    "\n",
  ),
});

/**
 * The tool holds for all calls of one test, and the arguments are a patch even where the tool is a
 * click.
 */
async function startWork(tool = "apply_patch") {
  const hooks = await WriteOrderPlugin({ directory: "/work" } as never);
  const log: string[] = [];
  /** Those of another session have a name in capitals. */
  const call = (callID: string) => ({
    tool,
    sessionID: callID === callID.toUpperCase() ? "ses_2" : "ses_1",
    callID,
  });
  return {
    log,
    // A stopped call is logged too and its promise still fulfils, so a test can await it without
    // catching an error.
    begin: (callID: string, ...files: string[]) =>
      hooks["tool.execute.before"]?.(call(callID), { args: patchOf(...files) }).then(
        () => log.push(callID),
        () => log.push(`${callID} stopped`),
      ),
    // Sends the update under the same session and callID with which the call began. A status such
    // as "running" goes the same way, though it ends nothing.
    end: (callID: string, status = "completed", metadata = {}) => {
      const part = { ...call(callID), type: "tool", state: { status, metadata } };
      return hooks.event?.({ event: { type: "message.part.updated", properties: { part } } as never });
    },
    rest: (sessionID: string) =>
      hooks.event?.({ event: { type: "session.idle", properties: { sessionID } } as never }),
  };
}

it("runs patches of one file one after another, also after one that failed, and others beside them", async () => {
  const { log, begin, end } = await startWork();
  // Here b needs a file of a, and c needs one of b under another spelling: "./y.ts" and "y.ts" are
  // both /work/y.ts. Only d shares nothing.
  const all = [begin("a", "x.ts"), begin("b", "x.ts", "y.ts"), begin("c", "./y.ts"), begin("d", "z.ts")];
  await Promise.all([all[0], all[3]]);
  expect(log).toEqual(["a", "d"]);
  await end("a", "running");
  // The error frees x.ts as a completed patch would, so b goes on.
  await end("a", "error");
  await all[1];
  expect(log).toEqual(["a", "d", "b"]);
  await end("b");
  await all[2];
  await end("c");
  // This call needs both files at once, so it would hang if an earlier one still held either of
  // them.
  await begin("e", "x.ts", "y.ts");
  expect(log).toEqual(["a", "d", "b", "c", "e"]);
});

it("presses no button of a form that could not be filled in, and lets the model look and go on", async () => {
  const { log, begin, end } = await startWork("playwright_browser_click");
  // By the capitals rule, fill and press belong to ses_1 and OTHER to ses_2, which is why OTHER
  // need not wait for fill.
  const all = [begin("fill"), begin("press"), begin("OTHER")];
  await Promise.all([all[0], all[2]]);
  expect(log).toEqual(["fill", "OTHER"]);
  // The failure of fill rejects press, which was already waiting for it.
  await end("fill", "error");
  await all[1];
  await end("press", "error");
  await end("OTHER");
  // The failure counts only against what waited at that time: a click that begins afterwards runs.
  await begin("again");
  await end("again");
  expect(log).toEqual(["fill", "OTHER", "press stopped", "again"]);
});

it("runs nothing that still waited when the user pressed Stop", async () => {
  const { log, begin, end } = await startWork();
  const all = [begin("f", "w.ts"), begin("g", "w.ts")];
  await all[0];
  // Only the interrupted mark differs from the first test, where an error let the next patch of
  // the file go on.
  await end("f", "error", { interrupted: true });
  await all[1];
  expect(log).toEqual(["f", "g stopped"]);
});

it("holds no file for a session that rests, and lets no call of another overtake one that still runs", async () => {
  const { log, begin, end, rest } = await startWork();
  // A and C are calls of ses_2, and b between them is one of ses_1.
  const all = [begin("A", "v.ts"), begin("b", "v.ts"), begin("C", "v.ts")];
  await all[0];
  await rest("ses_1");
  await all[1];
  // Gives C a turn of the event loop in which it would show up in the log, had the end of b let it
  // past A, which still runs.
  await new Promise(setImmediate);
  expect(log).toEqual(["A", "b stopped"]);
  await end("A");
  await all[2];
  await end("C");
  // The session is deleted while the call runs: its end is never told.
  await begin("d", "v.ts");
  // The rest of the session alone must free v.ts, which d still holds.
  await rest("ses_1");
  await begin("E", "v.ts");
  await end("E");
  expect(log).toEqual(["A", "b stopped", "C", "d", "E"]);
});

it("waits for a card of the same conversation, and not for ever for that of another", async () => {
  // The fake clock has to stand before the calls begin, so that their waiting is measured by it.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { log, begin, end } = await startWork();
  const all = [begin("h", "u.ts"), begin("i", "u.ts"), begin("J", "u.ts")];
  // After this minute J, of the other session, has gone on though h never ended, while i, of the
  // same session as h, still waits.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(log).toEqual(["h", "J"]);
  await end("h");
  await end("J");
  await all[1];
  await end("i");
});

it("lets a command wait for the script that the same step writes", async () => {
  const hooks = await WriteOrderPlugin({ directory: "/work" } as never);
  const log: string[] = [];
  const begin = (tool: string, callID: string, args: object) =>
    hooks["tool.execute.before"]?.({ tool, sessionID: "ses_4", callID }, { args }).then(() =>
      log.push(callID),
    );
  const end = (callID: string) => {
    const part = { callID, sessionID: "ses_4", type: "tool", state: { status: "completed" } };
    return hooks.event?.({ event: { type: "message.part.updated", properties: { part } } as never });
  };
  // The second call names in its command the path that the first one writes, and the third names
  // no such file.
  const all = [
    begin("write", "script", { filePath: ".tovix-work/tidy.cjs" }),
    begin("bash", "run", { command: "node .tovix-work/tidy.cjs" }),
    begin("bash", "other", { command: "ls" }),
  ];
  await Promise.all([all[0], all[2]]);
  // Leaves a turn of the event loop in which "run" would be logged if it did not wait.
  await new Promise(setImmediate);
  expect(log).toEqual(["script", "other"]);
  await end("script");
  await all[1];
  for (const callID of ["run", "other"]) await end(callID);
});

it("lets a mail wait for what its step has begun before, but for other mails, and sends no file that could not be written", async () => {
  const hooks = await WriteOrderPlugin({ directory: "/work" } as never);
  const log: string[] = [];
  const begin = (tool: string, callID: string, args = {}) =>
    hooks["tool.execute.before"]?.({ tool, sessionID: "ses_3", callID }, { args }).then(
      () => log.push(callID),
      (error: Error) => log.push(`${callID}: ${error.message}`),
    );
  const end = (callID: string, status = "completed") => {
    const part = { callID, sessionID: "ses_3", type: "tool", state: { status } };
    return hooks.event?.({ event: { type: "message.part.updated", properties: { part } } as never });
  };
  const send = (callID: string, file: string) =>
    begin("mail_send_mail", callID, { attachments: [{ path: file }] });
  // The first mail attaches the file that the write call makes, and the second a file that no call
  // names. The read must not be held up by any of them.
  const all = [
    begin("write", "a.ics", { filePath: "a.ics" }),
    begin("bash", "script", { command: "node make.js" }),
    ...[send("first", "a.ics"), send("second", "made.pdf"), begin("read", "look")],
  ];
  await Promise.all([all[0], all[1], all[4]]);
  // With the script ended, a.ics is still being written, and that alone keeps both mails back.
  await end("script");
  await new Promise(setImmediate);
  expect(log).toEqual(["a.ics", "script", "look"]);
  // The failed write refuses the mail that attaches a.ics. The other mail goes out, without any
  // end being told for the first.
  await end("a.ics", "error");
  await Promise.all(all);
  expect(log.slice(3)).toEqual([
    expect.stringMatching(/^first: Nothing was sent, .*Write that first/),
    "second",
  ]);
  for (const callID of ["first", "second", "look"]) await end(callID);
});
