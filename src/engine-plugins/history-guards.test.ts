/*
 * Plays conversations against the engine plug-ins that trim histories, guard files and shorten
 * outputs, with real files in temporary folders. `load` gives a function that calls one hook at a
 * time, and a test reads what the hooks have written into the objects it passed. A command is
 * played in the engine's order: `tool.execute.before`, `shell.env`, the change on disk,
 * `tool.execute.after`. A change between the hooks of a call may be the command's own, while one
 * outside of them comes from another hand, so moving a line changes what a test means. Session
 * names keep conversations apart that share a folder.
 */
import { createHash } from "node:crypto";
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { statfs } from "node:fs/promises";
import path from "node:path";
import type { Plugin } from "@opencode-ai/plugin";
import JSZip from "jszip";
import { expect, onTestFinished, test, vi } from "vitest";
import { FILE_VERDICTS_FILE } from "../shared/engine-plugins/index.ts";
import { folderForTest } from "../shared/testing/folders.ts";
import { runCommand } from "../skill-scripts/base/testing/index.ts";
import { linesOfFile } from "../skill-scripts/office/lines-of-file.ts";
import { makeWorkbook } from "../skill-scripts/office/sheets/make-workbook.ts";
import { setCells } from "../skill-scripts/office/sheets/set-cells.ts";
import { replaceText } from "../skill-scripts/office/templates/replace-text.ts";
import { makeWordDocument } from "../skill-scripts/office/word/make-document.ts";
import { AnswerEndPlugin } from "./answer-end/index.ts";
import { CompactionMemoryPlugin } from "./compaction-memory/index.ts";
import { ContextWindowGuardPlugin } from "./context-window-guard/index.ts";
import { EmptyAssistantHistoryGuardPlugin } from "./empty-assistant-history-guard/index.ts";
import { FilePartTextCoercionPlugin } from "./filepart-text-coercion/index.ts";
import { LargeOutputGuardPlugin } from "./large-output-guard/index.ts";
import { LiveFileHistoryGuardPlugin } from "./live-file-history-guard/index.ts";
import { liveFile } from "./live-file-history-guard/live-file.ts";
import { isAsMade } from "./live-file-history-guard/made-files.ts";
import { SubtaskGuardPlugin } from "./subtask-guard/index.ts";

// With `spy` the module's functions go on working and can be replaced for single calls, as the
// test of a full disk does with `statfs`.
vi.mock("node:fs/promises", { spy: true });

type Handlers = Record<string, (input: object, output?: object) => Promise<void>>;

/** Calls a handler as the engine does, and answers what it made of `output`. */
async function load(plugin: Plugin, directory = "") {
  const handlers = (await plugin({ directory } as never)) as Handlers;
  return async <Output extends object>(point: string, input: object, output?: Output) => {
    // A hook that the plug-in doesn't have is passed over by `?.`, and `output` comes back as it
    // was. `input` is spread last, so a test's own `callID` takes the place of the empty one.
    await handlers[point]?.({ cwd: directory, callID: "", ...input }, output);
    return output;
  };
}

const time = { created: 0 };
const message = <Part>(role: string, ...parts: Part[]) => ({ info: { role, time }, parts });
const text = (content: string) => ({ type: "text", text: content });
/**
 * Loads the plug-in anew for each call, so what its function sets up starts empty. The messages
 * are changed in place: a test keeps its own references to the parts and looks at them afterwards.
 */
const transform = async (plugin: Plugin, ...messages: object[]) =>
  (await load(plugin))("experimental.chat.messages.transform", {}, { messages });

// Four rounds: old outputs give way to the newest request, older reads to the newest one, a
// document that fits stays whole beside a request that doesn't, and a budget from the environment
// holds for the sum of several texts.
test("a history over the budget is trimmed, but no document that fits, and the newest request last", async () => {
  const outputs = Array.from({ length: 10 }, () => ({
    type: "tool",
    state: { output: "数".repeat(40_000) },
  }));
  const request = text("r".repeat(120_000));
  // Marked as synthetic, it is no request of the user's. The 120,000 signs before it must still
  // count as the newest request and stay whole, though this message is the last one.
  const continuation = message("user", { ...text("Continue"), synthetic: true });
  await transform(
    ContextWindowGuardPlugin,
    message("assistant", ...outputs),
    message("user", request),
    continuation,
  );
  expect(request.text).toHaveLength(120_000);
  // The ten outputs come in with 400,000 signs together, so nearly three quarters of them have to
  // go, beginning with a cut in the middle of the first.
  expect(outputs.map(({ state }) => state.output).join("").length).toBeLessThan(110_000);
  expect(outputs[0]?.state.output).toContain("40000 chars; middle omitted");

  const reads = [1, 2, 3, 4].map(() => ({ type: "tool", state: { output: "数".repeat(40_000) } }));
  await transform(
    ContextWindowGuardPlugin,
    message("user", text("Read it all")),
    ...reads.map((read) => message("assistant", read)),
  );
  const lengths = reads.map(({ state }) => state.output.length);
  // The newest read keeps its 40,000 signs, and each of the three before it comes down to 24,000
  // or fewer.
  expect([lengths.at(-1), Math.max(...lengths.slice(0, -1)) < 24_001]).toEqual([40_000, true]);

  // `report` is passed twice, and its 90,000 signs stay whole both times. Of the two texts in the
  // second round only the endless one is cut, to 48,000 signs at most, although it is the newest
  // request.
  const [report, endless] = [text("r".repeat(90_000)), text("r".repeat(900_000))];
  await transform(ContextWindowGuardPlugin, message("user", report), message("user", text("Page 50?")));
  expect(report.text).toHaveLength(90_000);
  await transform(ContextWindowGuardPlugin, message("user", report), message("user", endless));
  expect(report.text).toHaveLength(90_000);
  expect(endless.text.length).toBeLessThan(48_001);

  vi.stubEnv("TOVIX_CONTEXT_TOKEN_BUDGET", "8000");
  // The variable would otherwise stay set for the tests below, which load the same plug-in.
  onTestFinished(() => void vi.unstubAllEnvs());
  const three = [1, 2, 3].map(() => text("r".repeat(90_000)));
  await transform(ContextWindowGuardPlugin, message("user", ...three));
  // Divided by 0.28, the budget of 8000 tokens gives about 28,571 signs. The three texts come in
  // with 270,000, so here even texts of 90,000 signs, which stayed whole above, are cut.
  expect(three.map((each) => each.text).join("").length).toBeLessThan(8000 / 0.28);
});

test("pictures that were looked at leave at a new request, or when a turn has too many, and all at once", async () => {
  const picture = {
    type: "file",
    mime: "image/png",
    url: `data:image/png;base64,${"A".repeat(9)}`,
    filename: "p.png",
  };
  const look = () =>
    message("assistant", { type: "tool", state: { output: "Read", attachments: [picture] } });
  // `structuredClone` keeps shared references shared. Without a copy of its own for each, one file
  // part would stand in several places of the history, and a change to it would show in all of
  // them.
  const ask = (...files: object[]) => message("user", text("?"), ...files.map((file) => ({ ...file })));
  /** What a request would carry, by message: its pictures, or "left out". */
  const sent = async (...history: object[]) => {
    // The plug-in works on a copy, so `first` and `long` can be sent several times with their
    // pictures intact, and no request sees what an earlier one has left out.
    const copy = structuredClone(history) as ReturnType<typeof look>[];
    await transform(ContextWindowGuardPlugin, ...copy);
    return copy.map((one) => {
      const shown = JSON.stringify(one);
      // Splitting gives one piece more than there are pictures: one picture gives two pieces, and
      // so 1. Only the URL has a semicolon behind the type, so `mime` isn't counted as a second
      // picture.
      return shown.includes("left out") ? "left out" : shown.split("image/png;").length - 1;
    });
  };
  const looks = Array.from({ length: 12 }, look);
  const answer = message("assistant", text("All is well."));
  const first = [ask(picture), ...looks, answer];
  // What is left of twelve looks once a new request comes: the nine oldest go together, and the
  // three newest stay.
  const few = [...Array(9).fill("left out"), 1, 1, 1];
  // While the turn goes on, nothing leaves. The leading 1 is the picture in the user's own
  // message, and the 0 at the end the answer without any.
  expect(await sent(...first)).toEqual([1, ...Array(12).fill(1), 0]);
  expect(await sent(...first, ask())).toEqual([1, ...few, 0, 0]);
  // The same in each step of that turn.
  expect(await sent(...first, ask(), look(), look())).toEqual([1, ...few, 0, 0, 1, 1]);
  // The user's own stay for some requests.
  const withFiles = ask(...Array(7).fill(picture));
  // Each round adds an answer and a request without files, so the argument is the number of
  // requests that follow `withFiles`.
  const later = (requests: number) => Array(requests).fill([answer, ask()]).flat();
  // Seven pictures stay through four later requests and leave together at the fifth.
  expect((await sent(withFiles, ...later(4)))[0]).toBe(7);
  expect((await sent(withFiles, ...later(5)))[0]).toBe("left out");

  const long = [ask(), ...Array.from({ length: 42 }, look)];
  const counts = await sent(...long);
  // Within one turn, 42 looks are too many: 21 of them stay, and the newest is among these.
  expect([counts.filter((one) => one === 1).length, counts.at(-1)]).toEqual([21, 1]);
  // A 43rd look changes nothing in the messages before it. The cut moves in steps and not with
  // each picture, so consecutive requests begin with the same messages.
  expect((await sent(...long, look())).slice(0, -1)).toEqual(counts);
  // Not even seen yet.
  const all = message("assistant", ...Array.from({ length: 50 }, () => look().parts[0]));
  // Fifty are more than stayed in the long turn above, yet none leaves: they stand together in the
  // last message before the request.
  expect(await sent(ask(), all, ask())).toEqual([0, 50, 0]);
});

test("what a model service would refuse in every later request becomes text", async () => {
  const interrupted = message("assistant", { type: "reasoning", text: "Hm" });
  await transform(EmptyAssistantHistoryGuardPlugin, interrupted);
  // Reasoning alone is not enough for a message of the assistant, so a text part is put behind it.
  expect(interrupted.parts.at(-1)).toMatchObject({
    type: "text",
    text: expect.stringContaining("no provider-visible"),
  });

  const file = (mime: string, url: string) => ({ type: "file", mime, url, filename: "a" });
  // One of each outcome: content that can be read, a lone `%` that makes `decodeURIComponent`
  // throw, and a type that is accepted and stays a file. The failing one must end as a notice and
  // not keep the others from being handled.
  const files = [
    file("text/csv", "data:text/csv;base64,YSxi"),
    file("text/csv", "data:,%"),
    file("image/png", "data:,"),
  ];
  await transform(FilePartTextCoercionPlugin, message("user", ...files));
  expect(files).toMatchObject([
    { type: "text", text: expect.stringContaining("\na,b\n") },
    { type: "text", text: expect.stringContaining("not inlined") },
    { type: "file" },
  ]);
});

test.each([
  ["pdf", "application/pdf", "TOVIX_EXTRACT_SCRIPT"],
  ["image", "image/png", "in one sentence"],
])("a model that takes no %s is told what to do instead when it has read one", async (kind, mime, told) => {
  const call = await load(FilePartTextCoercionPlugin);
  const read = async (takesIt: boolean) => {
    const use = (agent: string, takes: boolean) => {
      // The other kind stays allowed, so the outcome depends on `kind` alone.
      const input = { pdf: true, image: true, [kind]: takes };
      return call("chat.params", { sessionID: "s", agent, model: { capabilities: { input } } }, {});
    };
    await use("build", takesIt);
    // For the same session, the agent that writes titles says the opposite. Were its model noted,
    // both expectations below would turn round.
    await use("title", !takesIt);
    const result = { output: "Read", attachments: [{ type: "file", mime, url: "data:" }] };
    await call("tool.execute.after", { tool: "read", sessionID: "s" }, result);
    return result;
  };
  // Both reads share one session, so the second also shows that a later `chat.params` replaces
  // what was noted before: the attachment that was just taken out now stays.
  expect(await read(false)).toEqual({ output: expect.stringContaining(told), attachments: [] });
  expect(await read(true)).toMatchObject({ output: "Read", attachments: [{ type: "file" }] });
});

test("the model is not asked again for an answer without an end, but for a summary of it", async () => {
  const call = await load(AnswerEndPlugin);
  const ask = (...parts: object[]) => {
    const info = { role: "assistant", finish: "unknown", sessionID: "s" };
    return call("experimental.chat.messages.transform", {}, { messages: [{ info, parts }] });
  };
  // The finish is `unknown` in each request here. With a tool call in the message it passes; with
  // nothing but text it is refused by an error.
  await ask(text("I look."), { type: "tool" });
  await expect(ask(text("Half"))).rejects.toThrow("without a reason");
  // The compaction lets one request through, the one for the summary. The same half answer passes
  // once and is refused again right after it.
  await call("experimental.session.compacting", { sessionID: "s" });
  await ask(text("Half"));
  await expect(ask(text("Half"))).rejects.toThrow();
});

test("the engine's clock goes on from where it was when it is set back during work", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 100_000 });
  onTestFinished(() => void vi.useRealTimers());
  // Imported only after the clock is faked, so whatever the module takes from `Date` while it
  // loads is the fake one.
  const { SteadyClockPlugin } = await import("./steady-clock/index.ts");
  const call = await load(SteadyClockPlugin);
  // `setSystemTime` returns `vi`, which is truthy, so the expression sets the clock and then gives
  // what `Date.now()` makes of it.
  const at = (time: number) => Number(vi.setSystemTime(time) && Date.now());
  const becomes = (type: string) =>
    call("event", { event: { type: "session.status", properties: { sessionID: "s", status: { type } } } });
  await becomes("busy");
  // Set back from 100,000 to 5000, the clock stays at 100,000. When the system's clock has gone on
  // by 10, to 5010, this one shows 100,010.
  expect([100_000, 5000, 5010].map(at)).toEqual([100_000, 100_000, 100_010]);
  await becomes("idle");
  // Once the session is idle, the time of the system holds again, even though that is a step back.
  expect(at(5000)).toBe(5000);
});

test.each([
  [" ", true],
  ["Found it.", false],
])("a sub-agent's result %j is doubted: %s", async (result, isDoubted) => {
  const output = `<task state="completed"><task_result>${result}</task_result></task>`;
  const told = await (await load(SubtaskGuardPlugin))("tool.execute.after", { tool: "task" }, { output });
  // A result of white space alone counts as no result and gets the mark; one with words is passed
  // on without it.
  expect(told?.output.includes("[subtask]")).toBe(isDoubted);
});

test("a compaction gets the memory that fits, and the model goes on after it only with work left", async () => {
  const folder = folderForTest();
  // The plug-in looks here for one file for each session, named after it: `s.json` belongs to
  // session `s`.
  vi.stubEnv("TOVIX_COMPACTION_MEMORY_DIR", folder);
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  writeFileSync(
    path.join(folder, "s.json"),
    JSON.stringify({ blocks: ["Invoice 17", "x".repeat(1800), "less"] }),
  );
  const call = await load(CompactionMemoryPlugin);
  const compacting = (sessionID: string) =>
    call("experimental.session.compacting", { sessionID }, { context: [] });
  // The block of 1800 signs doesn't fit, and `less` is left out with it although it is short: what
  // stands behind a block that is too long isn't taken either. The first string is an
  // introduction, which a session without memory doesn't get.
  expect(await compacting("s")).toEqual({ context: [expect.any(String), "Invoice 17"] });
  expect(await compacting("without-memory")).toEqual({ context: [] });

  // Reports the end of an assistant message and then asks whether the engine may go on by itself.
  // `enabled` comes in as true, so a false answer is the plug-in's doing.
  async function goesOnAfter(info: object) {
    const properties = { info: { role: "assistant", sessionID: "s", ...info } };
    await call("event", { event: { type: "message.updated", properties } });
    return (await call("experimental.compaction.autocontinue", { sessionID: "s" }, { enabled: true }))
      ?.enabled;
  }
  expect(await goesOnAfter({})).toBe(false);
  expect(await goesOnAfter({ finish: "tool-calls" })).toBe(true);
  // The cases build on each other. A summary ends with `stop` too, but that doesn't count, so the
  // `tool-calls` before it still means work left. Only the `stop` of a real answer ends it.
  expect(await goesOnAfter({ finish: "stop", summary: true })).toBe(true);
  expect(await goesOnAfter({ finish: "stop" })).toBe(false);
});

test("a change that would destroy the file around it is refused before it begins", async () => {
  const folder = folderForTest();
  const [table, note] = [path.join(folder, "kunden.csv"), path.join(folder, "note.md")];
  // Four bytes that are no UTF-8 before an ASCII rest. Read as UTF-8 they come out as U+FFFD, as
  // in the output that the test hands in below.
  writeFileSync(table, Buffer.from("\xd5\xc5\xc8\xfd,100", "latin1"));
  writeFileSync(note, "Müller,100");
  const call = await load(LiveFileHistoryGuardPlugin);
  const read = async (filePath: string, output: string) =>
    (await call("tool.execute.after", { tool: "read", sessionID: "s", args: { filePath } }, { output }))
      ?.output;
  const change = (tool: string, filePath: string, content: object) =>
    call("tool.execute.before", { tool, sessionID: "s" }, { args: { filePath, ...content } });
  const edit = { oldString: "100", newString: "200" };

  expect(await read(table, "\ufffd\ufffd,100")).toContain("in the file they are intact");
  expect(await read(note, "Müller,100")).toBe("Müller,100");
  // The edit touches nothing but ASCII digits and is refused all the same, as is a whole new text.
  // What counts is how the file is encoded, not the place of the change.
  await expect(change("edit", table, edit)).rejects.toThrow("FILE_NOT_UTF8");
  await expect(change("write", table, { content: "张三,200" })).rejects.toThrow("FILE_NOT_UTF8");
  // One free block of ten bytes, for this one call of `statfs` only. The same edit passes right
  // afterwards, so the refusal came from the disk and has left nothing behind.
  vi.mocked(statfs).mockResolvedValueOnce({ blocks: 9, bavail: 1, bsize: 10 } as never);
  await expect(change("edit", note, edit)).rejects.toThrow("DISK_FULL");
  await change("edit", note, edit);
});

test("a patch moves no file over one that was not read, and a refused call keeps its text", async () => {
  const folder = folderForTest();
  mkdirSync(path.join(folder, ".tovix-work"));
  for (const name of ["draft.md", "plan.md", ".tovix-work/report.md"])
    writeFileSync(path.join(folder, name), name);
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const scratch = { filePath: ".tovix-work/report.md", content: "What another conversation left may go" };
  // Nobody has read this file, and still the write must not throw: the folder for scratch work is
  // exempt from the rule that holds for the two files below.
  await call("tool.execute.before", { tool: "write", sessionID: "move" }, { args: scratch });
  const read = (filePath: string) =>
    call("tool.execute.after", { tool: "read", sessionID: "move", args: { filePath } }, { output: "" });
  // A patch with a move touches two files, the one it changes and the one whose place it takes.
  // Both have to be known before it may run.
  const patchText = "*** Begin Patch\n*** Update File: draft.md\n*** Move to: plan.md\n@@\n*** End Patch";
  const patch = () =>
    call("tool.execute.before", { tool: "apply_patch", sessionID: "move" }, { args: { patchText } });
  // One refusal names both files, so the model can read them together and need not run into the
  // second one afterwards.
  await expect(patch()).rejects.toThrow(/draft\.md exists .* The same holds for .*plan\.md\.$/);
  await read("draft.md");
  await expect(patch()).rejects.toThrow("plan.md exists");

  const state = (status: string) => ({ status, input: { patchText }, time: {} });
  const calls = ["error", "completed"].map((status) => ({
    type: "tool",
    tool: "apply_patch",
    state: state(status),
  }));
  const info = { role: "assistant", sessionID: "move", time };
  await call("experimental.chat.messages.transform", {}, { messages: [{ info, parts: calls }] });
  // The refused call keeps its patch in the history, where the model can take it up again. The
  // completed one doesn't keep it as it was.
  expect(calls.map(({ state: { input } }) => input.patchText === patchText)).toEqual([true, false]);
  await read("plan.md");
  // With both files read, the patch that was refused twice goes through unchanged.
  await patch();
});

test("a patch keeps the line ends of each file", async () => {
  const folder = folderForTest();
  // One file ends each line with CRLF, the other mixes both kinds. Only for the first is it clear
  // what a line of a patch should end with.
  writeFileSync(path.join(folder, "dos.bat"), "a\r\n\r\nb\r\n");
  writeFileSync(path.join(folder, "mixed.txt"), "a\r\nb\n");
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  for (const filePath of ["dos.bat", "mixed.txt"])
    await call("tool.execute.after", { tool: "read", sessionID: "ends", args: { filePath } }, { output: "" });
  // A context line, an empty one, a removed and an added one: each kind of line in a patch has to
  // get the same end.
  const dos = [" a", " ", "-b", "+c"];
  const patchOf = (changed: readonly string[]) =>
    ["*** Begin Patch", "*** Update File: dos.bat", "@@", ...changed, "*** Add File: new.txt", "+x"]
      .concat("*** Update File: mixed.txt", "@@", "-b", "+c", "*** End Patch")
      .join("\n");
  const args = { patchText: patchOf(dos) };
  await call("tool.execute.before", { tool: "apply_patch", sessionID: "ends" }, { args });
  // The patch itself is rewritten in `args` before the engine sees it. Only lines of `dos.bat` get
  // a `\r`; the markers, the new file and the mixed one stay as they were.
  expect(args.patchText).toBe(patchOf(dos.map((line) => `${line}\r`)));
});

test("a file that a command has printed counts as read, until somebody changes it", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "plan.md");
  writeFileSync(file, "one\ntwo\n");
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const state = {
    status: "completed",
    input: { command: "ls; cat *.md" },
    output: "plan.md\none\ntwo\n",
    time: {},
  };
  const messages = [message("assistant", { type: "tool", tool: "bash", state })];
  await call("experimental.chat.messages.transform", {}, { messages });
  // `message` names no session, and what it shows is known under `default`. An edit for another
  // session would be refused from the start.
  const edit = () =>
    call("tool.execute.before", { tool: "edit", sessionID: "default" }, { args: { filePath: file } });
  // The command names the file only by a pattern, and the output has the name of the file above
  // its lines. Still it counts as read.
  await edit();
  await call("experimental.chat.messages.transform", {}, { messages });
  writeFileSync(file, "one\ntwo and a half\n");
  // The old output is still in the history, but it shows what the file no longer holds, so it
  // can't stand for a reading any more.
  await expect(edit()).rejects.toThrow("READ_REQUIRED");
});

test("lines that a command has printed may be replaced while they stand there, whoever writes beside them", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "rates.py");
  const lines = Array.from({ length: 60 }, (_, index) => `rate_${index} = ${index}`);
  writeFileSync(file, lines.join("\n"));
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const print = (command: string, output: string) => {
    const state = { status: "completed", input: { command }, output, time: {} };
    const messages = [message("assistant", { type: "tool", tool: "bash", state })];
    return call("experimental.chat.messages.transform", {}, { messages });
  };
  // The patch names `rate_6` as context and takes out `old`, so both lines must have been printed,
  // one right after the other.
  const patch = (old: string) => {
    const patchText = ["*** Begin Patch", "*** Update File: rates.py", "@@", ` ${lines[6]}`, `-${old}`, "+x"];
    const args = { patchText: [...patchText, "*** End Patch"].join("\n") };
    return call("tool.execute.before", { tool: "apply_patch", sessionID: "default" }, { args });
  };
  await print("grep -n -B1 rate_7 rates.py", "7-rate_6 = 6\n8:rate_7 = 7");
  // `grep` puts `7-` and `8:` before the lines, which must not keep them from being recognised.
  // `rate_8` wasn't printed, so replacing it is refused, while `rate_7` may go.
  await expect(patch("rate_8 = 8")).rejects.toThrow("READ_REQUIRED");
  await patch("rate_7 = 7");
  const printAgain = () => print("sed -n 7,8p rates.py", "rate_6 = 6\nrate_7 = 7");
  await printAgain();
  writeFileSync(file, [...lines.with(50, "rate_50 = 0"), "mine = 1"].join("\n"));
  await patch("rate_7 = 7");
  // Twice the printed lines don't stand there as they did: first `rate_7` has another value, then
  // a foreign line has come between the two. The comment at the end still contains the old text,
  // so finding it somewhere in the file isn't enough.
  for (const mine of [lines.with(7, "rate_7 = 0"), lines.toSpliced(7, 0, "mine = 1")]) {
    await printAgain();
    writeFileSync(file, [...mine, "# rate_7 = 7"].join("\n"));
    await expect(patch("rate_7 = 7")).rejects.toThrow("READ_REQUIRED");
  }
  // Nothing was printed here. The lines are known because they stand in the command itself, as the
  // text that it wrote, and neither the `sed` behind it nor the line added since takes that away.
  await print("cat > rates.py <<E\nrate_6 = 6\nrate_9 = 9\nE\nsed -i s/9/8/ rates.py", "");
  writeFileSync(file, "rate_6 = 6\nrate_9 = 9\nmore");
  await patch("rate_9 = 9");
});

test("the model learns once, beside what it reads next, that a file has changed since it looked, and not what it changed itself", async () => {
  const folder = folderForTest();
  const [file, script] = [path.join(folder, "budget.csv"), path.join(folder, "sum.py")];
  // Added to the real time by the spy below. `run` uses it to let a call seem to last a minute
  // without waiting for it.
  let late = 0;
  // Taken before the spy is set, which would otherwise call itself without end.
  const { now } = Date;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + late);
  onTestFinished(() => clock.mockRestore());
  const save = (text: string) => writeFileSync(file, text);
  const nothing = () => undefined;
  let note = "";
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  // Plays one conversation: `run` carries out a call with all its hooks and stores it, and `told`
  // sends what was stored and reads the notes.
  const conversation = (sessionID: string) => {
    const parts: { id: string; state: { output: string; time: object } }[] = [];
    return {
      parts,
      /** `seconds` pass between what happens meanwhile and the end of the call. */
      async run(tool: string, args: object, meanwhile: () => unknown = nothing, seconds = 0) {
        // The identifier of a call is its place in `parts`, so an expected `[2]` means a note
        // beside the third call.
        const ids = { tool, sessionID, callID: `${parts.length}` };
        late = 0;
        await call("tool.execute.before", ids, { args });
        if (tool === "bash") await call("shell.env", ids, { env: {} });
        meanwhile();
        late = seconds * 1000;
        await call("tool.execute.after", { ...ids, args }, { output: "" });
        const state = { status: "completed", input: args, output: "", time: { end: Date.now() } };
        parts.push({ ...ids, ...{ type: "tool", id: ids.callID, state } });
      },
      /** The calls beside whose results the model reads of the file. `answeredAt`: when it was asked again after each. */
      async told(answeredAt: readonly number[] = [0]) {
        // Notes go into a copy, while `parts` stays without them. An earlier note therefore has to
        // come back at the same call in each later request, which is why `told` gives old places
        // together with new ones.
        const sent = structuredClone(parts);
        // Each message but the last holds one call, and the last holds the rest: with four times,
        // calls 0 to 2 stand alone and call 3 begins the fourth message.
        const messages = answeredAt.map((created, index) => ({
          info: { role: "assistant", sessionID, time: { created } },
          parts: index < answeredAt.length - 1 ? sent.slice(index, index + 1) : sent.slice(index),
        }));
        await call("experimental.chat.messages.transform", {}, { messages });
        note = sent.map(({ state }) => state.output).join("");
        return sent.flatMap(({ state }, index) =>
          state.output.includes('changed "budget.csv"') ? index : [],
        );
      },
    };
  };
  const bash = (command: string) => ["bash", { command }] as const;

  const digestOf = (text: string) => createHash("sha256").update(text).digest("hex");
  // Does what an office program leaves behind: beside the new file, a note named by the first 32
  // digits of the digest of its path, which holds the digest of the new content.
  const make = () => {
    save("lamp,15");
    const notes = path.join(folder, ".tovix-work/made");
    mkdirSync(notes, { recursive: true });
    writeFileSync(path.join(notes, digestOf(file).slice(0, 32)), digestOf("lamp,15"));
  };

  // In each row: what happens, the third call, what is done to the file during that call, how many
  // seconds it lasts and where a note is due. Calls 0 and 1 write and run a script, so the third
  // call has place 2.
  for (const [what, next, meanwhile, seconds, told] of [
    ["saved while the model thinks", bash("ls"), nothing, 0, [2]],
    ["changed by its command", bash("sed -i s/10/15/ budget.csv"), () => save("lamp,15"), 0, []],
    ["saved during a long command", bash("python3 sum.py"), () => save("lamp,15"), 60, [2]],
    ["made anew by a build", bash("npm run build"), () => save("lamp,15"), 0, [2]],
    ["changed by an office program of ours", bash("python3 sum.py"), make, 60, []],
  ] as const) {
    const { run, told: ask } = conversation(what);
    save("lamp,10");
    rmSync(script, { force: true });
    // The command that runs next names only the script. That it has to do with `budget.csv` can be
    // learnt from the script's text alone.
    await run("write", { filePath: script, content: "open('budget.csv')" }, () =>
      writeFileSync(script, "open('budget.csv')"),
    );
    await run(...bash("python3 sum.py"));
    expect(await ask(), what).toEqual([]);
    // Saved between two calls, so no command can have done it.
    if (meanwhile === nothing) save("lamp,20");
    await run(...next, meanwhile, seconds);
    expect(await ask(), what).toEqual(told);
    // Only the model knows whether the command writes to the file.
    const isFromCommand = ["saved during a long command", "made anew by a build"].includes(what);
    expect(note.includes("it or the user has"), what).toBe(isFromCommand);
    save("lamp,25");
    await run("glob", {});
    const isTold = told.length > 0 && !isFromCommand;
    // After a clear note a second save adds nothing until the model has looked again. Where the
    // note left open who it was, or where there was none, the save of `lamp,25` is told beside
    // call 3.
    expect(await ask(), what).toEqual(isTold ? told : [...told, 3]);
  }

  const { run, told, parts } = conversation("looks again");
  await run(...bash("tail *.csv"));
  // A program that goes on writing has changed it again by now.
  save("lamp,30");
  expect(await told()).toEqual([]);
  await run("glob", {});
  // The change was there at the request before, but is only told beside a call that ended after
  // it.
  expect(await told()).toEqual([1]);
  await run("read", { filePath: file });
  expect(await told()).toEqual([1]);
  // The model's own write, even if it lasts a minute, is no news. The note at call 1 stays in the
  // history, and the next one comes only after another save, beside call 4.
  await run("write", { filePath: file }, () => save("lamp,32"), 60);
  expect(await told()).toEqual([1]);
  save("lamp,35");
  await run("glob", {});
  expect(await told()).toEqual([1, 4]);

  // A summary takes the place of the request that it is made from, with all notes in it.
  const summedUp = conversation("summed up");
  await summedUp.run("read", { filePath: file });
  await summedUp.told();
  save("lamp,40");
  await call("experimental.session.compacting", { sessionID: "summed up" });
  // The first request after the event is the one that the summary is made from, and it gets no new
  // note. The note waits for the request after it, where it isn't lost.
  expect(await summedUp.told()).toEqual([]);
  expect(await summedUp.told()).toEqual([0]);
  await summedUp.run("glob", {});
  expect(await summedUp.told()).toEqual([0]);
  await call("experimental.session.compacting", { sessionID: "summed up" });
  expect(await summedUp.told()).toEqual([0]);
  // The note at call 0 would vanish with the messages that were summed up, so after the second
  // summary the same change is told once more, beside call 1.
  expect(await summedUp.told()).toEqual([0, 1]);
  save("lamp,35");

  const stashed = conversation("stashed");
  const tests = path.join(folder, "test_sum.py");
  const stash = () => rmSync(tests);
  // `notes` counts over the whole conversation. A short `git log` doesn't explain that the file is
  // gone, nor does a test run of a minute that names it, so each adds a note; `rm` with its name
  // does explain it, and the count stays at 2.
  for (const [next, seconds, notes] of [
    [bash("git log"), 0, 1],
    [bash("pytest test_sum.py"), 60, 2],
    [bash("rm test_sum.py"), 0, 2],
  ] as const) {
    // The file comes back for each round and is read again, so that its loss is news each time.
    writeFileSync(tests, "assert True");
    await stashed.run("read", { filePath: tests });
    await stashed.told();
    await stashed.run(...next, stash, seconds);
    await stashed.told();
    expect(note.match(/taken away "test_sum.py"/g), next[1].command).toHaveLength(notes);
  }

  // The file stands only in `launch`, not in the command, and the conversation has never looked at
  // it. A later change of it is therefore nothing to tell.
  const job = conversation("job");
  const launch = JSON.stringify({ through: ["--ro-bind-try", file] });
  await job.run("tovix_process_jobs_job_start", { command: "npm start", launch });
  expect(await job.told()).toEqual([]);
  save("lamp,40");
  await job.run("glob", {});
  expect(await job.told()).toEqual([]);

  // An engine that was started anew has only the times to go by.
  const later = conversation("later");
  // These calls come without their hooks having run in this session. The write among them ended a
  // minute ahead of the clock, which is later than the file's last change, so nothing is told.
  later.parts.push(...parts);
  expect(await later.told()).toEqual([]);
  const evenLater = conversation("even later");
  // With all calls set a minute back, the file is newer than each of them, and the note goes
  // beside the newest one.
  const time = { end: Date.now() - 60_000 };
  evenLater.parts.push(...parts.map((part) => ({ ...part, state: { ...part.state, time } })));
  expect(await evenLater.told()).toEqual([4]);
  const toldBefore = conversation("told before");
  toldBefore.parts.push(...evenLater.parts);
  // The last message was asked for a second after now, so the change was there before it. The note
  // belongs to the last call in front of that message, number 2, and not to the newest.
  expect(await toldBefore.told([0, 0, 0, Date.now() + 1000])).toEqual([2]);
  // A patch that has just ended names the file in its text. It may have made the change itself, so
  // the note that `evenLater` gets doesn't appear.
  const patched = conversation("patched");
  const patchText = "*** Begin Patch\n*** Update File: budget.csv\n*** End Patch";
  const state = { status: "completed", input: { patchText }, output: "", time: { end: Date.now() } };
  patched.parts.push(...evenLater.parts, {
    id: "patch",
    ...{ type: "tool", callID: "patch", tool: "apply_patch" },
    state,
  });
  expect(await patched.told()).toEqual([]);
});

test("a conversation that may read private notes learns that they have changed, and no other one does", async () => {
  const folder = folderForTest();
  const [data, given] = [path.join(folder, "data"), path.join(folder, ".tovix-work/given")];
  for (const each of [data, given, path.join(folder, "Mum")]) mkdirSync(each, { recursive: true });
  // The list in `copied-files.json` ties the copy to its original and to the session `reminders`.
  // The other session is registered as well, but no copy belongs to it.
  const [notes, copy] = [path.join(folder, "Mum/notes.docx"), path.join(given, "1.docx")];
  writeFileSync(path.join(folder, ".ignore"), "# private\nMum\n");
  for (const file of [notes, copy]) writeFileSync(file, "1 tablet");
  writeFileSync(`${copy}.txt`, "1 tablet, as text");
  const files = [{ copy, originals: [notes], sessionId: "reminders" }];
  writeFileSync(path.join(data, "copied-files.json"), JSON.stringify({ files }));
  const sessionOf = (sessionId: string) => ({ sessionId, token: "t", expiresAt: Date.now() + 60_000 });
  const sessions = { reminders: sessionOf("reminders"), others: sessionOf("others") };
  writeFileSync(path.join(data, "registry.json"), JSON.stringify({ schemaVersion: 1, sessions }));
  vi.stubEnv("TOVIX_USER_DATA_DIR", data);
  vi.stubEnv("TOVIX_RUNTIME_IDENTITY_REGISTRY", path.join(data, "registry.json"));
  onTestFinished(() => void vi.unstubAllEnvs());

  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const told = async (sessionID: string) => {
    const request = { ...text("Time for the tablets"), id: "request" };
    const info = { role: "user", id: "1", sessionID, time };
    await call("experimental.chat.messages.transform", {}, { messages: [{ info, parts: [request] }] });
    return request.text;
  };
  for (const sessionID of ["reminders", "others"]) {
    // The gate has put the copy's text in the place of the notes.
    const ids = { tool: "read", sessionID, callID: sessionID };
    const args = { filePath: sessionID === "reminders" ? `${copy}.txt` : notes };
    await call("tool.execute.before", ids, { args });
    await call("tool.execute.after", { ...ids, args }, { output: "1 tablet" });
    expect(await told(sessionID)).toBe("Time for the tablets");
  }
  writeFileSync(notes, "2 tablets");
  // What was read is the copy's text, but what has changed is the original. The note names the
  // original, and asks for a read with its own path.
  expect(await told("reminders")).toMatch(/has changed "Mum\/notes.docx".* call `read` with its own path/);
  // This session has called `read` with the very path of the notes. It must not even learn that
  // they have changed.
  expect(await told("others")).toBe("Time for the tablets");
});

test("the model learns what others have changed of what its commands have printed, however these are spelled, and of nothing else", async () => {
  const folder = folderForTest();
  mkdirSync(path.join(folder, "marks"));
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const marks = (anna: number) => `Anna,${anna}\nBen,3\nCleo,2\n`;
  const save = (name: string, text: string) => writeFileSync(path.join(folder, name), text);
  // Times are given here and not taken from the clock: without an `end` of its own, a command ends
  // in the moment it starts.
  const command = (command: string, output: string, start: number, end = start) => {
    const state = { status: "completed", input: { command }, output, time: { start, end } };
    return { type: "tool", tool: "bash", id: command, callID: command, state };
  };
  /** The notes beside the newest command. */
  const told = async (sessionID: string, ...commands: ReturnType<typeof command>[]) => {
    const parts = structuredClone(commands);
    const messages = [{ info: { role: "assistant", sessionID, time }, parts }];
    await call("experimental.chat.messages.transform", {}, { messages });
    // Takes the text up to the first full stop with a space behind it, so the one in `4.csv`
    // doesn't end it. Without a note the result is empty.
    const [, note = ""] = /Tovix: (.*?)[.] /.exec(parts.at(-1)?.state.output ?? "") ?? [];
    return note.replace("since you last looked, ", "");
  };
  const minuteAgo = Date.now() - 60_000;
  // The path is put together by the shell, so `marks/4.csv` stands nowhere in the command. What
  // ties the call to the file is the printed lines, of which two still stand in it.
  const read = command('for k in 3 4; do cat "marks/$k.csv"; done', marks(1), minuteAgo);
  const list = command("ls marks", "4.csv\nphoto 1.jpg\nplan.csv\n", minuteAgo);
  save("marks/4.csv", marks(1.3));
  save("marks/plan.csv", "Monday,Physics\nTuesday,Music\n");
  // Its name is a word in the printed lines, and `plan.csv` is a name in the listing. Neither
  // makes these files ones that the model has read.
  save("marks/Anna.jpg", "\0");
  const changed = 'the user or something that ran has changed "marks/4.csv"';
  expect(await told("has read it", read)).toBe(changed);
  expect(await told("has seen the names", list)).toBe("");
  // It runs from a minute ago to a minute from now, and so covers the moment of the save. Since it
  // may have changed the file, no other hand is named, however the file had been read.
  const write = command("node marks.mjs", "", minuteAgo, Date.now() + 60_000);
  for (const each of [read, command("cat marks/4.csv", marks(1), minuteAgo)])
    expect(await told(`may have changed it itself after ${each.id}`, each, write)).toBe("");

  // It learns of the next change once it has looked again.
  save("marks/4.csv", marks(1.7));
  const search = command("git status", "", minuteAgo);
  // The note for the first change stands beside `read`, and `told` looks only beside the newest
  // command. The save of 1.7 adds none there, because the model hasn't looked again since.
  expect(await told("has read it", read, search)).toBe("");
  const again = command("grep -rh . marks", marks(1.7), Date.now());
  // `grep -rh` prints the lines without names. They are the newest content, so from here on the
  // next change is news.
  expect(await told("has read it", read, search, again)).toBe("");
  // File systems keep times less exactly than clocks.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const ids = { tool: "bash", sessionID: "another one", callID: "adds marks" };
  const args = { command: "node add.mjs marks/4.csv" };
  // The change falls between the hooks of another session's command that names the file. So the
  // note says that another conversation did it, where it spoke of the user before.
  await call("tool.execute.before", ids, { args });
  await call("shell.env", ids, { env: {} });
  save("marks/4.csv", marks(2));
  await call("tool.execute.after", { ...ids, args }, { output: "" });
  expect(await told("has read it", read, search, again)).toBe(
    'another conversation has changed "marks/4.csv"',
  );
});

test("what the model knew of a file from messages that were taken back, it doesn't know any more", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "note.txt");
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const sessionID = "rewound";
  const prompt = (id: string) => ({
    info: { id, role: "user", sessionID, time },
    parts: [{ id: `${id}-text`, ...text("") }],
  });
  const ask = async (...messages: object[]) => {
    const sent = structuredClone(messages);
    await call("experimental.chat.messages.transform", {}, { messages: sent });
    // The result is JSON inside of a string, so quotation marks around a file's name have a
    // backslash before them in what is expected.
    return JSON.stringify(sent.at(-1));
  };
  const write = async (callID: string, content: string) => {
    const ids = { tool: "write", sessionID, callID };
    const args = { filePath: file, content };
    await call("tool.execute.before", ids, { args });
    writeFileSync(file, content);
    await call("tool.execute.after", { ...ids, args }, { output: "" });
  };
  await ask(prompt("1"));
  await write("a", "Monday");
  // A request goes out before each write, so write `a` belongs to prompt 1 and write `b` to prompt
  // 2. That decides which of them is forgotten below.
  await ask(prompt("1"), prompt("2"));
  await write("b", "Tuesday");
  expect(await ask(prompt("1"), prompt("2"), prompt("3"))).not.toContain("note.txt");
  for (const messageID of ["2", "3"])
    await call("event", { event: { type: "message.removed", properties: { sessionID, messageID } } });
  // With prompt 2 the write of `Tuesday` is gone from the history. What the model still knows is
  // `Monday`, so its own later text now counts as a change by others, and it has to read the file
  // before it may write.
  expect(await ask(prompt("1"), prompt("4"))).toContain('has changed \\"note.txt\\"');
  await expect(write("c", "Monday, at nine")).rejects.toThrow("READ_REQUIRED");
});

test("what the user saved while the model thought is kept when a command writes over it", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "guests.csv");
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const time = { start: 1, end: 1 };
  const read = { status: "completed", input: { command: "cat guests.csv" }, output: "Anna", time };
  const step = { type: "tool", tool: "bash", id: "1", callID: "1", state: read };
  /** What the model reads below the result of a command, after `before` has happened. */
  const run = async (sessionID: string, before: () => unknown, command: () => void) => {
    writeFileSync(file, "Anna");
    // The file gets a time before the read, which ended one millisecond after the epoch, so the
    // printed content counts as the present one. Only what `before` does is newer.
    utimesSync(file, 0, 0);
    const messages = [
      { info: { role: "assistant", sessionID, time: { created: 0 } }, parts: [structuredClone(step)] },
    ];
    await call("experimental.chat.messages.transform", {}, { messages });
    await before();
    const ids = { tool: "bash", sessionID, callID: sessionID };
    const args = { command: "sort -o guests.csv guests.csv" };
    await call("tool.execute.before", ids, { args });
    await call("shell.env", ids, { env: {} });
    command();
    return (await call("tool.execute.after", { ...ids, args }, { output: "" }))?.output ?? "";
  };
  const save = () => writeFileSync(file, "Anna, Rosa");
  const overwrite = () => writeFileSync(file, "Anna, Kim");
  const nothing = () => undefined;

  const told = await run("overwritten", save, overwrite);
  // The note gives the path of a copy, and that holds the user's text although the command has
  // written over it.
  expect(readFileSync(/is in "(.+?)"/.exec(told)?.[1] ?? "", "utf8")).toBe("Anna, Rosa");
  // Nothing is told where nothing was lost: the command only read, nobody had saved, or the saved
  // text still stands there with something behind it.
  expect(await run("only read", save, nothing)).toBe("");
  expect(await run("not saved", nothing, overwrite)).toBe("");
  expect(await run("added to", save, () => appendFileSync(file, ", Kim"))).toBe("");
  // A background job that names the file was started just before. The new text may be the job's
  // own work, so it doesn't count as the user's.
  const startJob = async () => {
    const ids = { tool: "tovix_process_jobs_job_start", sessionID: "job", callID: "start" };
    const args = { command: "node invite.mjs --status guests.csv" };
    await call("tool.execute.after", { ...ids, args }, { output: "" });
    save();
  };
  expect(await run("job", startJob, overwrite)).toBe("");
  // Here the new text comes from the model's own `write`, within its hooks. Writing over that
  // loses nothing of the user's.
  const ownWrite = async () => {
    const ids = { tool: "write", sessionID: "own", callID: "write" };
    await call(
      "tool.execute.after",
      { tool: "read", sessionID: "own", args: { filePath: file } },
      { output: "" },
    );
    await call("tool.execute.before", ids, { args: { filePath: file, content: "Anna, Rosa" } });
    save();
    await call("tool.execute.after", { ...ids, args: { filePath: file } }, { output: "" });
  };
  expect(await run("own", ownWrite, overwrite)).toBe("");
});

test("a script that makes a file anew has the model told which changes by hand are lost, unless it has read them", async () => {
  const folder = folderForTest();
  mkdirSync(path.join(folder, ".tovix-work"));
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const asCsv = (lines: readonly string[]) => lines.join("\r\n").replaceAll(" ", ",");
  const asDocx = async (lines: readonly string[]) => {
    const zip = new JSZip();
    // One paragraph for each line, with just as much markup as it takes to find the words.
    zip.file("word/document.xml", lines.map((line) => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`).join(""));
    // With pictures it is larger than what is kept of a file.
    zip.file("word/media/a.png", Buffer.alloc(300_000), { compression: "STORE" });
    return zip.generateAsync({ type: "nodebuffer" });
  };
  // First what the script made, then the file after the user's hand: 36 for 39, a word behind 盖碗,
  // 茶盘 deleted, a new line. Made `anew`, it has none of the three lines of the user's and the
  // deleted one again; `withWords` keeps all their words, in another order.
  const made = ["公道杯 ¥39", "盖碗 ¥18", "茶盘 ¥22"];
  const byHand = ["公道杯 ¥36", "盖碗 ¥18 清仓", "老板推荐"];
  const anew = ["公道杯 ¥39", "盖碗 ¥19", "茶盘 ¥22"];
  const withWords = ["老板推荐", "盖碗 ¥19 清仓", "公道杯 ¥36"];
  const back = "茶盘 ¥22";

  for (const [name, write] of [
    ["价签.csv", asCsv],
    ["价签.docx", asDocx],
  ] as const)
    for (const [what, read, written, gone] of [
      ["nobody read it", [], anew, byHand],
      ["only one line was read", ["盖碗 ¥18 清仓"], anew, ["公道杯 ¥36", "老板推荐"]],
      ["it was read", byHand, anew, []],
      ["the words are still there", [], withWords, []],
      ["the user has rejected the last change", [], anew, []],
      // Then nobody knows whose lines they are: the user may have asked for just this change.
      ["the engine was started anew", [], anew, null],
      ["the engine was started anew, and it was read", byHand, anew, []],
    ] as const) {
      const sessionID = `${name} ${what}`;
      const isStartedAnew = what.startsWith("the engine was started anew");
      const isRejected = what === "the user has rejected the last change";
      const file = path.join(folder, name);
      const command = "node .tovix-work/tags.cjs";
      const save = async (lines: readonly string[]) => writeFileSync(file, await write(lines));
      const run = async (args: { command: string }, work: () => unknown, output = "") => {
        const ids = { tool: "bash", sessionID, callID: sessionID };
        await call("tool.execute.before", ids, { args });
        await call("shell.env", ids, { env: {} });
        await work();
        return (await call("tool.execute.after", { ...ids, args }, { output }))?.output ?? "";
      };
      const userSays = async () => {
        const state = { status: "completed", input: { command }, output: "", time: { end: 1 } };
        const past = { type: "tool", tool: "bash", id: "past", callID: "past", state };
        const parts = [...(isStartedAnew ? [past] : []), { id: "", ...text("Go on.") }];
        const messages = [{ info: { id: "", role: "user", sessionID, time }, parts }];
        await call("experimental.chat.messages.transform", {}, { messages });
        return JSON.stringify(parts);
      };
      // As a command has written it.
      writeFileSync(path.join(folder, ".tovix-work/tags.cjs"), `write("${name}")`);
      rmSync(file, { force: true });
      // After a new start the plug-in hasn't seen how the file was made: it only finds a finished
      // command in the history. So it can't tell which lines are the user's.
      if (!isStartedAnew) {
        await run({ command }, () => save(made));
        await userSays();
      }
      // For a rejected change the first version is kept, the script runs a second time, and then
      // the user puts the first one back. That the script undoes this again is no loss of their
      // work.
      const first = isRejected && readFileSync(file);
      if (first) {
        await run({ command }, () => save(anew));
        await userSays();
        writeFileSync(file, first);
      } else await save(byHand);
      const saved = readFileSync(file);
      // Whatever comes later, the user's change itself is told first, with the next request.
      expect(await userSays(), sessionID).toContain(`changed \\"${name}\\"`);
      // Only the lines in `read` are printed, so only these count as seen. With one of three read,
      // the other two are still named as lost.
      if (read.length > 0) await run({ command: `head ${name}` }, () => undefined, asCsv(read));
      const told = await run({ command }, () => save(written));
      if (gone?.length === 0) {
        expect(told, sessionID).toBe("");
        continue;
      }
      // The copy is the whole file byte for byte, also for the document whose pictures make it
      // larger.
      expect(readFileSync(/is in "(.+?)"/.exec(told)?.[1] ?? "").equals(saved)).toBe(true);
      if (!gone) {
        expect(told, sessionID).toContain("Others had changed it since you last worked on it.");
        expect(told, sessionID).not.toContain("are gone");
        continue;
      }
      const shown = (lines: readonly string[]) =>
        lines.map((line) => JSON.stringify(write === asCsv ? asCsv([line]) : line)).join(", ");
      expect(told, sessionID).toContain(`are gone: ${shown(gone)}. `);
      // Only the deleted 茶盘 is named as back. `公道杯 ¥39` has come back as well, but in the place of
      // a line that is listed as gone.
      expect(told, sessionID).toContain(`are there again: ${shown([back])}. `);
    }
});

test("what commands of the conversation have done to a file is no work of others, however little of them is left", async () => {
  const folder = folderForTest();
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const [mine, theirs] = ["Labels are printed on A6.", "Orders are packed on Mondays."];
  // What `git revert` leaves when it can't settle two versions. The user's added line is missing
  // in it, and settling the conflict later takes out still more lines, all of it work of the
  // conversation's own commands.
  const conflict = ["<<<<<<< HEAD", theirs, "=======", "Orders wait.", ">>>>>>> parent of 3fc1841"].join(
    "\n",
  );
  const event = (type: string, properties: object) => call("event", { event: { type, properties } });
  for (const [what, saved, expected] of [
    ["ended", "", ""],
    ["was stopped", "", ""],
    ["was stopped, and its message taken back", "", ""],
    ["has ended before the engine was started anew", "", ""],
    ["was stopped, and the user has gone on", "Ring Niamh.", 'are gone: "Ring Niamh.". '],
    ["was stopped, the user has gone on, and that was shown", "Ring Niamh.", ""],
  ] as const) {
    const sessionID = what;
    const file = path.join(folder, "notes.md");
    const past: object[] = [];
    const userSays = async (id: string) => {
      const parts = [...past, { id, ...text("Go on.") }];
      const messages = [{ info: { id, role: "user", sessionID, time }, parts: structuredClone(parts) }];
      await call("experimental.chat.messages.transform", {}, { messages });
    };
    const run = async (command: string, work: () => void, { isStopped = false, output = "" } = {}) => {
      const ids = { tool: "bash", sessionID, callID: command };
      await call("tool.execute.before", ids, { args: { command } });
      await call("shell.env", ids, { env: {} });
      work();
      // A stopped command gets no `tool.execute.after`, only the event that the session is idle.
      // What it has done until then must still be known as its work.
      if (isStopped) await event("session.idle", { sessionID });
      else return (await call("tool.execute.after", { ...ids, args: { command } }, { output }))?.output ?? "";
    };
    writeFileSync(file, theirs);
    await userSays("1");
    // Here no hooks run. The history shows a `git revert` from shortly before now until a second
    // later, and the file is written in that span, so it is taken for the work of that command.
    if (what.includes("anew")) {
      utimesSync(file, 0, 0);
      const state = (command: string, start: number, end: number) => ({
        status: "completed",
        input: { command },
        output: "",
        time: { start, end },
      });
      const part = { type: "tool", tool: "bash" };
      past.push({ ...part, id: "a", callID: "a", state: state("cat notes.md", 1, 1) });
      past.push({
        ...part,
        id: "b",
        callID: "b",
        state: state("git revert 3fc1841", Date.now() - 100, Date.now() + 1000),
      });
      writeFileSync(file, conflict);
    } else {
      await run("cat notes.md", () => undefined, { output: theirs });
      await userSays("1");
      // The user adds a line, and the next request tells the model of it before the command takes
      // it away.
      writeFileSync(file, `${theirs}\n${mine}`);
      await userSays("2");
      await run("git stash; git revert 3fc1841", () => writeFileSync(file, conflict), {
        isStopped: what.includes("stopped"),
      });
    }
    if (what.includes("taken back")) await event("message.removed", { sessionID, messageID: "2" });
    // Written only after the command was stopped, so this line is the user's, and the one whose
    // loss may be told.
    if (saved) writeFileSync(file, `${conflict}\n${saved}`);
    await userSays("3");
    if (what.includes("shown"))
      await run("git diff", () => undefined, { output: `+++ b/notes.md\n+${saved}` });
    const told = await run("node settle.mjs notes.md", () => writeFileSync(file, `Orders wait.\n${mine}`));
    expect([what, told]).toEqual([what, expected ? expect.stringContaining(expected) : ""]);
  }
});

test("a cell named by its place is written once the model has been shown what stands there since others moved it", async () => {
  const folder = folderForTest();
  mkdirSync(path.join(folder, ".tovix-work"));
  const write = (name: string, content: object) =>
    writeFileSync(path.join(folder, name), JSON.stringify(content));
  const run = async (command: typeof setCells, line: string, env = {}) =>
    JSON.parse((await runCommand(command, { cwd: folder, args: line.split(" "), env })).stdout);
  // The headings take row 1, so 3.04 stands in row 2, 3.05 in row 3 and 3.06 in row 4. The places
  // below count from there.
  const rows = [["3.04"], ["3.05"], ["3.06", "door"]];
  write("w.json", { sheets: [{ name: "Rooms", columns: [{ header: "No" }, { header: "Remark" }], rows }] });
  expect(await run(makeWorkbook, "w.json rooms.xlsx")).toMatchObject({ ok: true });
  const file = path.join(folder, "rooms.xlsx");
  const made = readFileSync(file);
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  // Uses the office program without any hooks and without the variables of a conversation, so for
  // the plug-in this is somebody else's change.
  const userSets = async (cells: object) => {
    write("own.json", cells);
    expect(await run(setCells, "rooms.xlsx own.json")).toMatchObject({ ok: true });
  };
  const conversation = (sessionID: string) => {
    let calls = 0;
    const agentRuns = async (command: string, work: (env: object) => unknown) => {
      const ids = { tool: "bash", sessionID, callID: `${sessionID} ${++calls}` };
      // The plug-in puts its variables in here, and `work` hands them to the program. Through
      // these a run of `setCells` belongs to the conversation.
      const output = { env: {} };
      await call("tool.execute.before", ids, { args: { command } });
      await call("shell.env", ids, output);
      const result = { output: JSON.stringify((await work(output.env)) ?? "") };
      await call("tool.execute.after", { ...ids, args: { command } }, result);
      return result.output;
    };
    return {
      /** As the model gets it. */
      async userSays() {
        const parts = [{ id: `${sessionID} ${++calls}`, ...text("Go on.") }];
        const info = { id: "", role: "user", sessionID, time };
        await call("experimental.chat.messages.transform", {}, { messages: [{ info, parts }] });
        return parts[0]?.text;
      },
      agentReads: (shown?: string) =>
        agentRuns("python3 print.py rooms.xlsx", () => shown ?? linesOfFile(readFileSync(file))),
      agentCopies: () => agentRuns("cp rooms.xlsx before.xlsx", () => ""),
      async agentSets(cells: object) {
        write("remark.json", cells);
        const command = "node set_cells.cjs rooms.xlsx remark.json";
        const shown = await agentRuns(command, (env) => run(setCells, "rooms.xlsx remark.json", env));
        // The program's answer is one line of JSON, and what the plug-in adds stands on the lines
        // below it.
        const [answer = "", ...notes] = shown.split("\n");
        return { ...JSON.parse(answer), notes: notes.join("\n") };
      },
      /** With a program that is none of ours. */
      agentWrites: (cells: object, next = async () => undefined as unknown) =>
        agentRuns("python3 write.py rooms.xlsx", async () => {
          await userSets(cells);
          // Takes away the record that the office program has left, so the change looks like that
          // of a foreign script. `next` comes after it and may leave a new record.
          rmSync(path.join(folder, ".tovix-work/made"), { recursive: true });
          await next();
        }),
    };
  };
  const refused = (rowsNow: object) => ({ ok: false, error: "CHANGED_SINCE_READ", rowsNow });
  const written = { ok: true };

  // The model has read the rows as made and means them by their old places. After a row is put in,
  // B3 no longer belongs to 3.05 but to 3.04, and the refusal shows that row. In the last case
  // only a value has changed, so B3 is still the cell that was meant.
  for (const [what, own, told, cells, answer] of [
    [
      "a row put in",
      { "Rooms!A2": { insert: [["2.31"]] } },
      'In "rooms.xlsx", rows 2 to 4 of "Rooms" are now rows 3 to 5.',
      { "Rooms!B3": "shelves" },
      refused({ "Rooms!A3": "A: 3.04" }),
    ],
    [
      "a column put in",
      { "Rooms!B1": { insertColumn: ["Use"] } },
      'In "rooms.xlsx", column B of "Rooms" is now column C.',
      { "Rooms!B3": "shelves" },
      refused({ "Rooms!A3": "A: 3.05" }),
    ],
    [
      "a row added",
      { "Rooms!A5": "3.07" },
      'In "rooms.xlsx", "Rooms" now ends with row 5.',
      { "Rooms!A5": "3.08" },
      refused({ "Rooms!A5": "A: 3.07" }),
    ],
    [
      "a column written by hand, with its heading",
      { "Rooms!C1": "Deposit", "Rooms!C2": "paid 50" },
      "stands there now.]",
      { "Rooms!C1": "Delivery", "Rooms!C2": 10 },
      refused({ "Rooms!A2": "A: 3.04 | C: paid 50" }),
    ],
    ["values", { "Rooms!B2": "lamp" }, "stands there now.]", { "Rooms!B3": "shelves" }, written],
  ] as const) {
    writeFileSync(file, made);
    const { userSays, agentReads, agentCopies, agentSets } = conversation(what);
    await agentReads();
    await userSays();
    await userSets(own);
    expect(await userSays(), what).toContain(told);
    // That shows nothing of it.
    await agentCopies();
    expect(await agentSets(cells), what).toMatchObject(answer);
    // The same call passes the second time, because the refusal has shown what stands there now.
    expect(await agentSets(cells), what).toMatchObject(written);
  }

  writeFileSync(file, made);
  const script = conversation("a script");
  await script.agentReads();
  await script.userSays();
  // Moves the rows and renames a heading at once. The note after the foreign script speaks of the
  // moved rows, which is what may have led it to the wrong cells.
  await userSets({ "Rooms!A2": { insert: [["2.31"]] }, "Rooms!A1": "Room" });
  await script.userSays();
  const told = 'You had not looked since others changed it: rows 2 to 4 of "Rooms" are now rows 3 to 5.';
  expect(await script.agentWrites({ "Rooms!B3": "shelves" })).toContain(told);
  // Each loss is told once. After the first note, and after a new reading, writing goes on without
  // a comparison.
  expect(await script.agentWrites({ "Rooms!B1": "Remarks" })).not.toContain("Compare the two");
  await script.agentReads();
  expect(await script.agentWrites({ "Rooms!B3": null })).not.toContain("Compare the two");
  await userSets({ "Rooms!C3": "ring her" });
  await script.userSays();
  const oursIsLast = () => userSets({ "Rooms!D9": 1 });
  // Row 3 holds 3.04 since the row was put in, B3 was just emptied and C3 had the remark, which
  // gives this line. The office program wrote last and left its record, but that must not hide
  // what the script did before it.
  expect(await script.agentWrites({ "Rooms!C3": 10 }, oursIsLast)).toContain('are gone: "3.04 ring her"');

  writeFileSync(file, made);
  const remarks = { "Rooms!C2": "ring her", "Rooms!C3": "paid 50", "Rooms!C4": "door" };
  const beside = conversation("remarks beside rows that a script changes first");
  await beside.agentReads();
  await beside.userSays();
  await userSets(remarks);
  await beside.userSays();
  // The script changes column B in two of the rows and leaves the remarks in C alone, so nothing
  // is lost although whole rows read differently.
  expect(await beside.agentWrites({ "Rooms!B2": 90, "Rooms!B3": 95 })).not.toContain("Compare the two");
  // The rows as they stood right before the loss: 90 and 95 come from the step before, and the
  // first `door` was there from the beginning, beside the remark of the same word.
  const lost = '"3.04 90 ring her", "3.05 95 paid 50", "3.06 door door"';
  const inTheirPlace = { "Rooms!C2": 1, "Rooms!C3": 2, "Rooms!C4": 3 };
  expect(await beside.agentWrites(inTheirPlace)).toContain(`are gone: ${lost}. `);
  // Putting the remarks back is no loss, and a later change to one of them by the model is then an
  // ordinary one.
  expect(await beside.agentWrites(remarks)).not.toContain("Compare the two");
  expect(await beside.agentSets({ "Rooms!C2": "ring her again" })).toMatchObject(written);

  // An old window of Excel has what stood there before, and writes 8.8 with more digits.
  writeFileSync(file, made);
  await userSets({ "Rooms!C2": 8.8 });
  const former = readFileSync(file);
  const saveFromOldWindow = async () => {
    const zip = await JSZip.loadAsync(former);
    const sheet = "xl/worksheets/sheet1.xml";
    const xml = (await zip.file(sheet)?.async("string")) ?? "";
    expect(xml).toContain("<v>8.8</v>");
    // The same number with more digits must not pass for a change. Were it one, C2 would be named
    // beside B2 and B3, the only cells that really have their former values again.
    zip.file(sheet, xml.replace("<v>8.8</v>", "<v>8.8000000000000007</v>"));
    writeFileSync(file, await zip.generateAsync({ type: "nodebuffer" }));
  };
  const setBack =
    'cells that you wrote have their former values again, perhaps by a save from a window that was open before: B2 to B3 of "Rooms"';
  for (const isSaid of [true, false]) {
    writeFileSync(file, former);
    const { userSays, agentReads, agentSets, agentWrites } = conversation(`an old window ${isSaid}`);
    await agentReads();
    expect(await agentSets({ "Rooms!B2": "shelves", "Rooms!B3": "lamp" })).toMatchObject(written);
    await userSays();
    await saveFromOldWindow();
    // Once the user speaks first and the note stands beside their request; once the model goes on
    // at once and finds it beside the result of its next command.
    const told = isSaid ? await userSays() : await agentWrites({ "Rooms!C3": 5 });
    expect(told).toContain(setBack);
    expect(await agentSets({ "Rooms!C2": 9 })).toMatchObject(written);
  }

  // Beside its date, the new row has only one text.
  writeFileSync(file, made);
  const dates = conversation("a day");
  await dates.agentReads();
  await dates.userSays();
  await userSets({ "Rooms!A5": "Budget report", "Rooms!B5": 46427 });
  await dates.userSays();
  // The program prints 46427 as a date, which doesn't look like the number in the cell. The row
  // must be recognised as read by the one text in it, or the next write would be refused.
  await dates.agentReads("A5: | Budget report | 2027-02-09 |");
  expect(await dates.agentSets({ "Rooms!A5": "Budget" })).toMatchObject(written);

  writeFileSync(file, made);
  const [one, other] = [conversation("one"), conversation("the other one")];
  for (const { agentReads } of [one, other]) await agentReads();
  expect(await other.agentSets({ "Rooms!B2": "lamp" })).toMatchObject(written);
  // That stands there as before.
  expect(await one.agentSets({ "Rooms!B3": "shelves" })).toMatchObject({ ...written, notes: "" });

  const { userSays, agentReads, agentSets } = conversation("while the model thinks");
  await agentReads();
  await userSets({ "Rooms!A2": { insert: [["2.30"]] } });
  // No request came between, so nothing has told the model of the new row. The program itself has
  // to notice that B5 was meant for another row.
  expect(await agentSets({ "Rooms!B5": "shelves" })).toMatchObject({ error: "CHANGED_SINCE_READ" });
  // Somebody who saves again and again, but nothing of these rows, doesn't hold the work up.
  await userSets({ "Rooms!B9": "more" });
  expect(await agentSets({ "Rooms!B5": "shelves" })).toMatchObject(written);
  await userSets({ "Rooms!A2": { insert: [["2.29"]] } });
  await userSays();
  await agentReads();
  // The user puts in another row, but this time the model hears of it and reads the file again, so
  // its first try passes.
  expect(await agentSets({ "Rooms!B5": "shelves" })).toMatchObject(written);
});

test("the model is told which lines of its own a save from an old window has undone, and not what the user has written or rejected", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "menu.docx");
  const data = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", data);
  onTestFinished(() => void vi.unstubAllEnvs());
  const save = async (...lines: readonly string[]) => {
    const zip = new JSZip();
    zip.file("word/document.xml", lines.map((line) => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`).join(""));
    writeFileSync(file, await zip.generateAsync({ type: "nodebuffer" }));
  };
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const [old, dearer] = [
    ["Sunny 99", "Lucky 49"],
    ["Sunny 118", "Lucky 49"],
  ] as const;
  // In each row: what happens, the lines that are saved afterwards, with null for the very bytes
  // of before, and the note. Only the first is a silent undoing: in the others the user chose a
  // price, another conversation wrote, nobody else had seen the old text or the change was
  // rejected.
  for (const [what, saved, told] of [
    [
      "an old window",
      [...old, "Ask Mei"],
      'are there again, perhaps by a save from a window that was open before: "Sunny 99"',
    ],
    ["the user's own price", ["Sunny 108", "Lucky 49"], ""],
    ["another conversation", [...old, "Ask Mei"], ""],
    ["a draft that nobody had seen", [...old, "Ask Mei"], ""],
    ["rejected", null, ""],
    ["rejected before the user wrote there", [...old, "Ask Mei"], ""],
  ] as const) {
    const sessionID = what;
    const agentSaves = async (by: string, ...lines: readonly string[]) => {
      const ids = { tool: "bash", sessionID: by, callID: `${by}: ${lines.join()}` };
      const args = { command: "python3 prices.py menu.docx" };
      await call("tool.execute.before", ids, { args });
      await call("shell.env", ids, { env: {} });
      await save(...lines);
      await call("tool.execute.after", { ...ids, args }, { output: "" });
    };
    rmSync(file, { force: true });
    // The old lines come from the conversation itself here, and no request follows before it
    // replaces them. So no window of the user's can have held them.
    if (what.startsWith("a draft")) await agentSaves(what, ...old);
    else await save(...old);
    const former = readFileSync(file);
    const userSays = async () => {
      const parts = [{ id: "", ...text("Go on.") }];
      await call(
        "experimental.chat.messages.transform",
        {},
        {
          messages: [{ info: { id: "", role: "user", sessionID, time }, parts }],
        },
      );
      return parts[0]?.text ?? "";
    };
    await agentSaves(what, ...dearer);
    await userSays();
    // The verdict lies a millisecond after the change it is about, so it can't be taken for one on
    // an earlier change. An empty list means that the user has rejected nothing.
    const verdicts = [{ at: Date.now() + 1, kind: "taken_back", folder, files: [file] }];
    writeFileSync(
      path.join(data, FILE_VERDICTS_FILE),
      what.startsWith("rejected") ? JSON.stringify(verdicts) : "[]",
    );
    // The same lines are saved three ways: within the hooks of another session, from outside, or
    // as an exact copy of the former file.
    if (what.startsWith("another")) await agentSaves("the other one", ...(saved ?? []));
    else if (saved) await save(...saved);
    else writeFileSync(file, former);
    const note = await userSays();
    // Decides the cases without a note, since any text contains the empty string of the check
    // below it.
    expect([what, note.includes("are there again")]).toEqual([what, told !== ""]);
    expect(note).toContain(told);
  }
});

test("the model hears of another conversation's work only where its command has undone that", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "prices.txt");
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  let calls = 0;
  // Without `lines` the command only names the file and leaves it alone, which is how the
  // conversation gets to know it.
  const run = async (sessionID: string, lines?: readonly string[]) => {
    const ids = { tool: "bash", sessionID, callID: `${++calls}` };
    const args = { command: "node prices.mjs prices.txt" };
    await call("tool.execute.before", ids, { args });
    await call("shell.env", ids, { env: {} });
    if (lines) writeFileSync(file, lines.join("\n"));
    return (await call("tool.execute.after", { ...ids, args }, { output: "" }))?.output;
  };
  writeFileSync(file, "Lamp 15\nDesk 80");
  // The other conversation has added `Chair 40`. The first command changes the desk and keeps the
  // chair, so nothing is said; the second drops the chair. `Desk 80` isn't named as lost, since
  // the other conversation only left it as it was.
  for (const [what, lines, told] of [
    ["kept", ["Lamp 15", "Desk 90", "Chair 40"], ""],
    ["undone", ["Lamp 15", "Desk 95"], 'as another conversation has left it.*are gone: "Chair 40"'],
  ] as const) {
    await run(what);
    await run("another conversation", ["Lamp 15", "Desk 80", "Chair 40"]);
    // With an empty `told` the pattern is `^$`, so there must be no output at all. The flag lets
    // the dot go past line breaks in the note.
    expect(await run(what, lines), what).toMatch(new RegExp(`^${told && `.*${told}.*`}$`, "s"));
    writeFileSync(file, "Lamp 15\nDesk 80");
  }
});

test("a file outside of the workspace is kept as the user had it before a command writes over it", async () => {
  // Two different folders: the file lies in one, and the plug-in gets the other as its workspace.
  const file = path.join(folderForTest(), "letter.txt");
  writeFileSync(file, "Dear Mr Hobbs");
  const call = await load(LiveFileHistoryGuardPlugin, folderForTest());
  const run = async (callID: string, text: string) => {
    const ids = { tool: "bash", sessionID: "outside", callID };
    const args = { command: `echo '${text}' > '${file}'` };
    await call("tool.execute.before", ids, { args });
    await call("shell.env", ids, { env: {} });
    writeFileSync(file, text);
    told = (await call("tool.execute.after", { ...ids, args }, { output: "" }))?.output ?? "";
    return /is in "(.+?)"/.exec(told)?.[1];
  };
  // `run` gives only the path of the copy, so the whole note of the last call is kept here for the
  // checks on its wording.
  let told = "";
  expect(readFileSync((await run("1", "Hello Mr Hobbs")) ?? "", "utf8")).toBe("Dear Mr Hobbs");
  // Nothing tells of another hand, and the change was asked for.
  expect(told).not.toContain("Compare the two");
  // What is written over now is the conversation's own text, so no copy is made.
  expect(await run("2", "Hi Mr Hobbs")).toBeUndefined();
  writeFileSync(file, "Dear Sir");
  expect(readFileSync((await run("3", "Hi")) ?? "", "utf8")).toBe("Dear Sir");
  // The file was changed between two commands, which does tell of another hand. So here the model
  // is asked to compare, not only given the copy.
  expect(told).toContain("Compare the two");
  writeFileSync(file, "Dear Madam");
  await call("tool.execute.after", { tool: "read", sessionID: "outside", args: { filePath: file } }, {});
  expect(readFileSync((await run("4", "Hey")) ?? "", "utf8")).toBe("Dear Madam");
  // Once the model has read the user's text, it knows what it replaces. The copy is still kept,
  // but no comparison is asked for.
  expect(told).not.toContain("Compare the two");
});

test("a document that a script of the assistant has changed is made anew, and one that the user has changed is not", async () => {
  const folder = folderForTest();
  const file = path.join(folder, "report.docx");
  mkdirSync(path.join(folder, ".tovix-work"));
  writeFileSync(path.join(folder, "report.md"), "# Plan");
  // Runs the program that makes the document, outside of the hooks. It gives false where the
  // program won't write over the file that stands there.
  const make = async () =>
    JSON.parse((await runCommand(makeWordDocument, { cwd: folder, args: ["report.md", file] })).stdout).ok;
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  expect(await make()).toBe(true);
  let calls = 0;
  const during = async (command: string, work: () => unknown) => {
    const ids = { tool: "bash", sessionID: "own script", callID: `${++calls}` };
    const args = { command };
    await call("tool.execute.before", ids, { args });
    await call("shell.env", ids, { env: {} });
    await work();
    await call("tool.execute.after", { ...ids, args }, { output: "" });
  };
  // The change happens within the hooks of a command that names the file, so it counts as the
  // assistant's, and the document may be made anew.
  await during("node .tovix-work/columns.cjs report.docx", () => appendFileSync(file, "columns"));
  expect(await make()).toBe(true);
  appendFileSync(file, "the user's");
  expect(await make()).toBe(false);

  // Also while a command of the assistant's runs that names the file.
  rmSync(file);
  expect(await make()).toBe(true);
  await during("node make_docx.cjs report.md report.docx", async () => {
    appendFileSync(file, "the user's");
    // Asked twice, during the command and after it. In neither moment may the running command make
    // the user's text pass for its own.
    expect(await make()).toBe(false);
  });
  expect(await make()).toBe(false);
  rmSync(file);
  expect(await make()).toBe(true);
  const { now } = Date;
  const clock = vi.spyOn(Date, "now");
  onTestFinished(() => clock.mockRestore());
  await during("node render_document.cjs report.docx", () => {
    appendFileSync(file, "the user's");
    // The clock jumps a minute after the change, so the command seems to have gone on long after
    // it. A change that far from its end isn't put down to it.
    clock.mockImplementation(() => now() + 60_000);
  });
  expect(await make()).toBe(false);
});

test("what an office program has changed in the user's own document is no news, and what they save there next is", async () => {
  const folder = folderForTest();
  const at = (name: string) => path.join(folder, name);
  mkdirSync(at(".tovix-work"));
  writeFileSync(at("plan.md"), "# Plan");
  writeFileSync(at("edits.json"), JSON.stringify({ Plan: "Our plan" }));
  await runCommand(makeWordDocument, { cwd: folder, args: ["plan.md", "made.docx"] });
  // The same bytes under another name. The record belongs to the path as well, so this copy counts
  // as the user's own document.
  copyFileSync(at("made.docx"), at("mine.docx"));
  const isKnown = async () =>
    isAsMade(at("mine.docx"), (await liveFile(at("mine.docx")))?.content ?? "", folder);
  expect(await isKnown()).toBe(false);
  const { stdout } = await runCommand(replaceText, {
    cwd: folder,
    args: ["mine.docx", "edits.json", "mine.docx"],
  });
  expect(JSON.parse(stdout).ok, stdout).toBe(true);
  // The office program has changed the file in its place and left a record of the result. One more
  // save by the user, and the record no longer fits.
  expect(await isKnown()).toBe(true);
  appendFileSync(at("mine.docx"), "the user's");
  expect(await isKnown()).toBe(false);
});

test("the model learns where a document has gone that it made, also after the engine was started anew", async () => {
  const folder = folderForTest();
  const at = (name: string) => path.join(folder, name);
  for (const name of [".tovix-work", "home", "school"]) mkdirSync(at(name));
  writeFileSync(at(".tovix-work/a.md"), "# Plan");
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const names = [".tovix-work/a.md", "home/plan.docx"];
  // `v1.2` in the comment looks like a file with an ending. It must not be told as one that has
  // gone.
  const args = { command: `node make_docx.cjs ${names.join(" ")} # v1.2` };
  const ask = async (sessionID: string, secondsAgo: number, input = args, output = "") => {
    const state = {
      status: "completed",
      input,
      output,
      time: { end: Date.now() - secondsAgo * 1000 },
    };
    const parts = [
      { type: "tool", tool: "bash", id: "a", callID: sessionID, state },
      { id: "b", ...text("Go on.") },
    ];
    const messages = [{ info: { id: "", role: "user", sessionID, time }, parts }];
    await call("experimental.chat.messages.transform", {}, { messages });
    // Takes from each note what stands between `has` and the full stop before a space. The
    // backslashes that JSON adds are removed first.
    const notes = JSON.stringify(parts)
      .replaceAll("\\", "")
      .matchAll(/ has (.*?)[.] /g);
    return [...notes].map(([, news]) => news).join();
  };
  const ids = { tool: "bash", sessionID: "goes on", callID: "goes on" };
  await call("tool.execute.before", ids, { args });
  await call("shell.env", ids, { env: {} });
  await runCommand(makeWordDocument, { cwd: folder, args: names });
  await call("tool.execute.after", { ...ids, args }, { output: "" });
  expect(await ask("goes on", 0)).toBe("");
  // File systems keep times less exactly than clocks.
  await new Promise((resolve) => setTimeout(resolve, 50));
  // Folder and name both change, so the document can't be found again by its name.
  renameSync(at("home/plan.docx"), at("school/plan for the wall.docx"));
  const moved = 'moved "home/plan.docx" to "school/plan for the wall.docx"';
  expect(await ask("goes on", 0)).toBe(moved);
  // This session has run no hooks. It knows of the document only from a command in its history
  // that ended a minute ago, before the move.
  expect(await ask("started anew", 60)).toBe(moved);
  const answer = JSON.stringify({ ok: true, output: at("home/plan.docx") }, null, 2);
  // The command names the file from within another folder, where the plain name would lead to the
  // wrong place. The full path in the printed answer tells which one is meant.
  expect(await ask("started anew, from its folder", 60, { command: "cd home; make plan.docx" }, answer)).toBe(
    moved,
  );
  // The command ended just now, after the move, so it may have moved the document itself.
  expect(await ask("has moved it itself", 0)).toBe("");
  rmSync(at("school/plan for the wall.docx"));
  // With the document nowhere to be found any more, the note says that it was taken away.
  expect(await ask("started anew later", 60)).toBe('taken away "home/plan.docx"');
});

test("the model learns where a text has gone that it had read before the engine was started anew", async () => {
  const folder = path.join(folderForTest(), "The camp");
  const at = (name: string) => path.join(folder, name);
  const call = await load(LiveFileHistoryGuardPlugin, folder);
  const end = Date.now() - 60_000;
  const ended = (tool: string, input: object, output = "", time = { start: end, end }) => ({
    ...{ type: "tool", tool, id: tool, callID: tool },
    state: { status: "completed", input, output, time },
  });
  const told = async (sessionID: string, ...later: object[]) => {
    // What the file last held has to be put together from both calls: the lines that were read,
    // with 15 tents in the place of 14.
    const parts = [
      ended("read", { filePath: at("my notes.md") }, "1: # Camp\n2: 14 tents\n3: 2 stoves\n"),
      ended("edit", { filePath: at("my notes.md"), oldString: "14 tents", newString: "15 tents" }),
      ...later,
      { id: "next", ...text("Go on.") },
    ];
    const messages = [{ info: { id: "", role: "user", sessionID, time }, parts }];
    await call("experimental.chat.messages.transform", {}, { messages });
    return /moved .*?(?=[.] )/.exec(messages[0]?.parts.map((part) => JSON.stringify(part)).join() ?? "")?.[0];
  };
  mkdirSync(at("2027"), { recursive: true });
  writeFileSync(at("other.md"), "# Camp\n3 boats\n");
  // `other.md` shares the heading but not the rest, so it isn't taken for the missing notes.
  expect(await told("deleted")).toBeUndefined();
  const reading = ended("bash", { command: `cat "${at("plan.md")}"` }, "# Plan\nGo by bus\n");
  for (const name of ["plan.md", "copy.md"]) writeFileSync(at(name), "# Plan\nGo by bus\n");
  // `copy.md` holds just what was read from `plan.md`, but that one is still in its place, so
  // nothing has been moved.
  expect(await told("copied", reading)).toBeUndefined();
  writeFileSync(at("2027/camp.md"), "# Camp\n15 tents\n2 stoves\n");
  // The new file has the text after the edit. The folder's name has a space in it, which must not
  // break the paths.
  expect(await told("moved")).toBe(String.raw`moved \"my notes.md\" to \"2027/camp.md\"`);
  // The command was still running when the file appeared and may have put it there, so nobody else
  // is said to have moved anything.
  const unpacking = ended("bash", { command: "unzip camp.zip" }, "", { start: end, end: Date.now() + 1000 });
  expect(await told("unpacked by the assistant", unpacking)).toBeUndefined();
});

test("a document that a program prints as one line can be read and searched", async () => {
  const folder = folderForTest();
  const engineFile = path.join(folder, "tool_1");
  // Quotation marks and a backslash in each page, so that JSON escapes them and the plug-in has to
  // undo it.
  const pages = Array.from({ length: 3000 }, (_, page) => `Page ${page}: "C:\\new" was checked.`);
  writeFileSync(
    engineFile,
    `reading\n{"id":12345678901234567890,"text":${JSON.stringify(pages.join("\n"))}}\n`,
  );
  // What the engine gives for a line that is too long: no content, only the path of its file. The
  // last line was added to the result by somebody else and has to survive.
  const cut = `...output truncated...\n\nFull output saved to: ${engineFile}\n\n(no output)\n\n[loop] Again.`;
  const read = async (result: { output: string; metadata?: object }) =>
    (await (await load(LargeOutputGuardPlugin, folder))("tool.execute.after", { tool: "bash" }, result))
      ?.output;

  const output = await read({ output: cut, metadata: { outputPath: engineFile } });
  // The number has more digits than JavaScript can hold exactly, so going through `JSON.parse`
  // would change it. Here it stays as printed, while the text beside it falls into lines.
  expect(output).toMatch(
    /^reading\n\{"id":12345678901234567890,\n"text":"Page 0: "C:\\new" was checked\.\nPage 1:/,
  );
  expect(output).toMatch(/\[loop\] Again\.$/);
  const whole = readFileSync(/saved to (.+) — read/.exec(output ?? "")?.[1] ?? "", "utf8");
  // The first and the last page share their lines with the signs of JSON around the text, so only
  // those between are compared as whole lines.
  expect(whole.split("\n")).toEqual(expect.arrayContaining(pages.slice(1, -1)));
  // What a command prints cannot have another file read.
  expect(await read({ output: cut })).toBe(cut);
});

test("a document that a command prints comes from its beginning, and goes on where the answer says", async () => {
  const folder = folderForTest();
  const engineFile = path.join(folder, "tool_1");
  const run = await load(LargeOutputGuardPlugin, folder);
  const print = async (lines: string[]) => {
    writeFileSync(engineFile, lines.join("\n"));
    // Like the engine, it gives the end of an output: a notice, the path, and the last 2000 lines.
    const output = `...output truncated...\n\nFull output saved to: ${engineFile}\n\n${lines.slice(-2000).join("\n")}\n\n[loop] Again.`;
    const result = { output, metadata: { outputPath: engineFile } };
    return (await run("tool.execute.after", { tool: "bash" }, result))?.output ?? "";
  };
  const clauses = Array.from({ length: 3000 }, (_, index) => `Clause ${index + 1} is about rent.`);
  const [head = "", notice = "", ...tail] = (await print(clauses)).split("\n\n");
  const [, file = "", next, last] = /saved to (.+) — .* Lines (\d+) to (\d+) are/.exec(notice) ?? [];
  const whole = readFileSync(file, "utf8").split("\n");
  // The notice counts lines from 1 and includes both ends, while `slice` counts from 0 and leaves
  // out its end.
  const omitted = whole.slice(Number(next) - 1, Number(last));
  // Beginning, omitted lines and end give the whole text together, so the numbers in the notice
  // leave no gap and no line twice.
  expect([...head.split("\n"), ...omitted, ...(tail[0] ?? "").split("\n")]).toEqual(clauses);
  expect(tail.at(-1)).toBe("[loop] Again.");

  const short = Array.from({ length: 2500 }, (_, index) => `${index}`);
  // These are more than the 2000 lines of the engine, but only about 11,400 signs. So all of them
  // are given, and the engine's file, which is no longer needed, is deleted.
  expect(await print(short)).toBe(`${short.join("\n")}\n\n[loop] Again.`);
  expect(existsSync(engineFile)).toBe(false);
  // The engine counts each of these as a line.
  expect(await print([short.join("\r")])).toBe(`${short.join("\n")}\n\n[loop] Again.`);
  // One line of 51,000 signs without any JSON in it. It has to be broken too, since a reader that
  // goes by lines would get all or nothing of it.
  const paragraph = "The tenant pays. ".repeat(3000);
  const text = await print([paragraph]);
  expect(Math.max(...text.split("\n").map((line) => line.length))).toBeLessThan(2000);
});

test("a long file is read page by page, without a gap that the hint for its next page would lead past", async () => {
  // Ninety lines of a little over 500 signs, numbered from 11 to 100: about 45,000 signs, more
  // than one page may have.
  const lines = Array.from({ length: 90 }, (_, index) => `${index + 11}: ${"word ".repeat(100)}`);
  const output = `<content>\n${lines.join("\n")}\n\n(Use offset=101 to continue.)\n</content>\n\n[loop] Again.`;
  const run = await load(LargeOutputGuardPlugin);
  const page = (await run("tool.execute.after", { tool: "read" }, { output }))?.output ?? "";
  const next = Number(/offset=(\d+)/.exec(page)?.[1]);
  expect(page.match(/^\d+(?=: )/gm)).toEqual(lines.slice(0, next - 11).map((line) => line.slice(0, 2)));
  expect(page.length).toBeGreaterThan(31_000);
  // The closing tag and the line that somebody added behind it stay at the end, below the notice.
  expect(page).toMatch(/\n\(Output capped.*\)\n<\/content>\n\n\[loop\] Again\.$/);
});
