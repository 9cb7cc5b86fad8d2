/*
 * Feeds small runs of text, thought, tool calls and notices into the timeline functions and
 * compares the entries left behind. Those functions change the turn they are given, so the order
 * of calls within a test is part of what it checks. Later tests leave the timeline and look at the
 * words alone: the short line that names a tool call, and the activity shown while a turn runs.
 * Labels come from a fixed language table, so expected strings are exact.
 */
import { expect, it } from "vitest";
import type { TimelineTarget } from "../records/index.ts";
import {
  activityFromEngineNotice,
  activityFromProcessPayload,
  appendTimelineNotice,
  appendTimelineText,
  buildTimelineFromLegacy,
  buildToolPreviewLabel,
  closeStreamingBlocks,
  MEDIA_PREVIEW_LABELS,
  setActivityLabel,
  upsertTimelineThinking,
  upsertTimelineTool,
} from "./index.ts";

const LABELS = MEDIA_PREVIEW_LABELS.en;

const newTurn = (): TimelineTarget => ({ timeline: [], activityLabel: null });

/** "think_1:done" for blocks, the id for tools, the code for notices. */
const outline = ({ timeline }: TimelineTarget): string[] =>
  timeline.map((entry) => {
    if (entry.kind === "notice") return entry.code;
    // The text stands last so that merging shows: the pieces "a" and "b" in one entry read
    // "text_1:done:ab".
    return entry.kind === "tool" ? entry.id : `${entry.id}:${entry.status}:${entry.text}`;
  });

it("begins a new block where another kind came between, and seals the one before", () => {
  const turn = newTurn();
  appendTimelineText(turn, "a");
  appendTimelineText(turn, "b");
  upsertTimelineThinking(turn, "c");
  // Adding a notice seals nothing, so "d" still finds think_1 open behind it and makes "cd". The
  // tool call does seal, which is why "e" starts think_2.
  appendTimelineNotice(turn, { code: "n" });
  upsertTimelineThinking(turn, "d");
  upsertTimelineTool(turn, { id: "t" }, LABELS);
  upsertTimelineThinking(turn, "e");
  appendTimelineText(turn, "f");
  appendTimelineNotice(turn, { code: "m" });
  // Text is only added to the very last entry. With "m" in between, "g" opens text_3 while text_2
  // keeps streaming, so two texts are open at once.
  appendTimelineText(turn, "g");
  expect(outline(turn)).toEqual([
    "text_1:done:ab",
    "think_1:done:cd",
    "n",
    "t",
    "think_2:done:e",
    "text_2:streaming:f",
    "m",
    "text_3:streaming:g",
  ]);
  // Both open texts must be sealed here. The walk goes backwards past the notice and stops at
  // think_2, which is already done.
  closeStreamingBlocks(turn);
  expect(outline(turn).slice(-3)).toEqual(["text_2:done:f", "m", "text_3:done:g"]);
});

it("keeps all to-do lists of a turn on one entry, and other calls apart", () => {
  const turn = newTurn();
  upsertTimelineTool(turn, { id: "1", name: "todowrite", input: { todos: ["one"] } }, LABELS);
  upsertTimelineTool(turn, { id: "x", name: "read", input: { filePath: "/a" } }, LABELS);
  // The to-do list is found by its name in any case, not by its id, so this call updates entry
  // "1", which keeps its id and its place before "x".
  upsertTimelineTool(turn, { id: "2", name: "TodoWrite", input: { todos: ["two", "three"] } }, LABELS);
  // An update without name or input leaves both as they were, so the preview stays "Read /a". The
  // call no longer runs, so the activity stays with the to-do list.
  upsertTimelineTool(turn, { id: "x", status: "done", result: null }, LABELS);
  expect(outline(turn)).toEqual(["1", "x"]);
  expect(turn.timeline).toMatchObject([
    { preview: "two (+1)", status: "running" },
    { preview: "Read /a", status: "done", name: "read" },
  ]);
  expect(turn.activityLabel).toBe("two (+1)");
});

it("labels a call whose input still streams in once it can be read", () => {
  const turn = newTurn();
  const piece = (partialJson: string) =>
    upsertTimelineTool(turn, { id: "1", name: "Bash", partialJson }, LABELS)?.preview;
  // The JSON is still cut off here, so the label is the bare tool name. The second piece holds the
  // whole text so far, since an update replaces `partialJson` and does not append to it.
  expect(piece('{"command":"ls')).toBe("Bash");
  expect(piece('{"command":"ls -l"}')).toBe("Bash ls -l");
});

it("puts a notice in the place of the one it replaces", () => {
  const turn = newTurn();
  appendTimelineNotice(turn, { code: "longWait", detail: "1" });
  appendTimelineText(turn, "text");
  appendTimelineNotice(turn, { code: "toolProgress", replace: true, replacesCode: "longWait", detail: "2" });
  // The entry now has the code "toolProgress" and is found again by its `replacesCode`,
  // "longWait". Without that match a second notice would be added behind the text. `message` fills
  // `detail` when no detail is given.
  appendTimelineNotice(turn, { code: "longWait", replace: true, message: "3" });
  appendTimelineNotice(turn, { code: "hidden", panel: false });
  expect(turn.timeline).toMatchObject([{ code: "longWait", detail: "3" }, { kind: "text" }]);
});

it("gives an older record its timeline", () => {
  // Tools without a status count as done, since the turn is over; one without an id is dropped, as
  // is a notice with `panel` false. A notice keeps its own time, 7, where other entries take the
  // turn's start, 5.
  const timeline = buildTimelineFromLegacy(
    {
      startedAt: 5,
      thinkingText: " hm ",
      tools: [{ id: "a", name: "bash", input: { command: "ls" } }, { id: "b" }, {}],
      notices: [
        { type: "engine.notice", payload: { notice: { code: "x", panel: false } } },
        { type: "engine.notice", ts: 7, payload: { notice: { code: "y" } } },
      ],
    },
    LABELS,
  );
  expect(timeline).toMatchObject([
    { id: "think_1", text: "hm", status: "done" },
    { id: "a", preview: "Bash ls", status: "done" },
    { id: "b", preview: "Tool" },
    { code: "y", ts: 7 },
  ]);
});

// The rows fix which part of an input wins and how it is shortened. The long echo comes to 260
// characters with its ellipsis, the long bare name to 80. Setup before a job's command is cut, but
// a `cd` after it stays, and named output files win over the command. A random job id is left out,
// while "film" is kept. A `preview` that is JSON gives way to the query; one that merely begins
// with a brace does not.
it.each([
  ["Bash", { command: `echo ${"x".repeat(300)}` }, `Bash echo ${"x".repeat(249)}…`],
  ["bash", { command: "node /s/generate-image.mjs --prompt cat" }, "Generate image"],
  [
    "tovix_process_jobs_job_start",
    { command: "npm", args: ["run", "dev"] },
    "Start background job npm run dev",
  ],
  [
    "tovix_pj_job_start",
    { command: 'export PATH="/opt/a b;c:$PATH" N=1; cd /desk && exec node server.js; cd ..' },
    "Start background job node server.js; cd ..",
  ],
  [
    "tovix_pj_job_start",
    { command: "ffmpeg -i a.wav a.mp3", outputFiles: ["/desk/a b.mp3", "C:\\desk\\b.mp3"] },
    "Start background job a b.mp3, b.mp3",
  ],
  ["web_learned_my_crm_my_crm__add_order", { title: "Lamp" }, "my crm: add order"],
  ["tovix_pj_job_stop", { jobId: "film" }, "Stop background job film"],
  ["tovix_pj_job_logs", { jobId: `job_${crypto.randomUUID()}` }, "Read output of background job"],
  ["playwright_browser_navigate", { url: "https://a.test/" }, "Open in the browser: a.test"],
  ["playwright_browser_take_screenshot", {}, "Look at the page"],
  ["tovix_tool_broker_runtime_pack_list", {}, "Look up optional components"],
  ["bash", { command: "python3 a.py", description: "Draw the chart" }, "Draw the chart"],
  ["bash", { command: `echo '{"query":"Port \\u0027s"}' | node /s/websearch.cjs` }, "WebSearch Port 's"],
  ["webfetch", { url: "https://www.a.test/b" }, "WebFetch www.a.test/b"],
  ["skill", { name: "tovix-docx" }, "Skill docx"],
  ["mail_send_mail", { to: "li@a.test", subject: "Invoice", text: "Hi" }, "Send mail: li@a.test · Invoice"],
  [
    "mail_send_mail",
    { to: "me@a.test", cc: "li@a.test", bcc: ["xi@a.test", "bo@a.test"], subject: "News" },
    "Send mail: me@a.test, li@a.test, xi@a.test, bo@a.test · News",
  ],
  ["mail_search_mail", { accountId: "mail_1", from: "Li" }, "Search mail Li"],
  ["tovix_fi_sample_file", { path: "/my data/big.log" }, "Look into file big.log"],
  [
    "bash",
    { command: '"/my data/runtime-bin/node" "/my data/tovix-config/skills/a/scripts/make.cjs" in.md' },
    "Bash make.cjs in.md",
  ],
  ["shell", { script: "make" }, "Bash make"],
  ["grep", { pattern: "a  b" }, "grep a b"],
  ["multiedit", { file_path: "/f" }, "MultiEdit /f"],
  ["apply_patch", { patchText: "*** Begin Patch\n*** Delete File: old.md\n*** End Patch" }, "Edit old.md"],
  ["apply_patch", { patchText: "*** Add File: a\n+x\n*** Update File: b\n*** Move to: c\n" }, "Edit 2 files"],
  ["Task", { description: "Look it up", prompt: "p" }, "Look it up"],
  ["x", { preview: '{"a":1}', query: "q" }, "q"],
  ["x", { preview: "{curly", query: "q" }, "{curly"],
  ["x", { todos: [{ content: "first" }, {}, {}] }, "first (+2)"],
  ["x", { todos: [{}] }, "Todos (1)"],
  ["x", { taskId: 4, status: "done" }, "#4 · done"],
  ["x", { path: "/p" }, "x /p"],
  ["n".repeat(100), {}, `${"n".repeat(79)}…`],
  [undefined, null, "Tool"],
])("calls %s with %o by a short line", (name, input, label) => {
  expect(buildToolPreviewLabel(name, input, LABELS)).toBe(label);
});

it("keeps a name that begins with a number whole behind Arabic words", () => {
  const label = (input: object) =>
    buildToolPreviewLabel("tovix_fi_sample_file", { ...input }, MEDIA_PREVIEW_LABELS.ar);
  // The marks U+2068 and U+2069 isolate the name from the right-to-left words, which could
  // otherwise reorder its digits and hyphen on screen. Without a path the label is the tool's
  // plain name.
  expect([label({ path: "/desk/2026-05 log.txt" }), label({})]).toEqual([
    "فحص الملف \u20682026-05 log.txt\u2069",
    "tovix_fi_sample_file",
  ]);
});

it("takes only words for a person as the activity", () => {
  const turn = newTurn();
  for (const label of [
    "Reading files",
    "tool_result",
    "Requesting",
    " ",
    "some_new_event",
    "message.part.updated",
  ]) {
    // The first label is taken; the blank and the technical ones after it must leave it standing.
    setActivityLabel(turn, label);
    expect(turn.activityLabel).toBe("Reading files");
  }
  expect(activityFromEngineNotice({ code: "apiRetry", detail: " again " })).toBe("again");
  // The code decides here: a long wait gives no activity even though it has a detail.
  expect(activityFromEngineNotice({ code: "longWait", detail: "waiting" })).toBe("");
  const hidden = { notice: { code: "taskProgress", detail: "step" } };
  const shown = { notice: { code: "other", detail: "Searching" } };
  expect(activityFromProcessPayload({ event: { status: "requesting" }, summary: "Hello" })).toBe("Hello");
  expect(activityFromProcessPayload({ event: { status: "Thinking hard" } })).toBe("Thinking hard");
  expect(activityFromProcessPayload({ actions: [hidden, shown], summary: "s" })).toBe("Searching");
  // An empty message still counts as the event's answer, so the summary is not used, unlike with
  // the status "requesting" above.
  expect(activityFromProcessPayload({ event: { message: "" }, summary: "s" })).toBe("");
});
