/*
 * Checks how a turn becomes what the process view shows: which entries stay, which reads join,
 * what status each call gets, when the steps fold and how sub-agents meet their calls. Small
 * builders make the entries, turnOf puts them in a turn, and shown joins the resulting ids and
 * statuses into one string, so that a single comparison covers order, presence and status. Whether
 * shown takes the running or the finished path depends on the final event of the turn.
 */
import { expect, test } from "vitest";
import type {
  NoticeEntry,
  SubagentRecord,
  TimelineEntry,
  ToolEntry,
} from "../../../../shared/records/index.ts";
import { type LiveTurn, newLiveTurn } from "../../model/index.ts";
import { timelineForProcessView } from "./process-timeline.ts";
import { prepareProcessRenderView } from "./render-view.ts";
import { collectSubagentEntries } from "./subagents.ts";

/**
 * Spread last, more wins over the defaults. The null result matters once a test sets the status to
 * failed: a failed call without a result counts as cut short.
 */
const tool = (id: string, name = "bash", more: Partial<ToolEntry> = {}): ToolEntry => ({
  ...{ kind: "tool", id, name, preview: "", input: {}, partialJson: "", status: "done" },
  ...{ result: null, parentToolUseId: null, startTs: 1, ts: 2, ...more },
});
const read = (id: string, more: Partial<ToolEntry> = {}) => tool(id, "read", more);
const text = (id: string, words = "Words"): TimelineEntry => ({
  ...{ kind: "text", id, text: words, status: "done", ts: 1 },
});
const thought = (id: string, status: "streaming" | "done" = "done"): TimelineEntry => ({
  ...{ kind: "thinking", id, text: "Hm", collapsed: true, status, startTs: 1, ts: 2 },
});
/**
 * The level is progress by default because a running turn drops notices of other levels.
 */
const notice = (code: string, more: Partial<NoticeEntry> = {}): NoticeEntry => ({
  ...{
    kind: "notice",
    code,
    level: "progress",
    detail: "Note",
    done: false,
    replace: false,
    replacesCode: "",
  },
  ...{ ts: 1, ...more },
});
/**
 * The map holds the same calls as the timeline, since the status code reads metadata from it first
 * and looks there for calls that still run.
 */
const turnOf = (timeline: TimelineEntry[], more: Partial<LiveTurn> = {}): LiveTurn => ({
  ...newLiveTurn("t1", 1),
  timeline,
  tools: new Map(timeline.filter((entry) => entry.kind === "tool").map((call) => [call.id, call])),
  ...more,
});
/**
 * The type decides what becomes of a call that still runs: done after a completed turn, failed
 * after an interrupted one.
 */
const ended = (type: "turn.completed" | "turn.interrupted" = "turn.completed") => ({
  final: { type, payload: {}, ts: 3 },
});
/** "read:r1 text:text_1", with the status where it tells something. */
const shown = (turn: LiveTurn) =>
  timelineForProcessView(turn, turn.final !== null)
    .map((entry) => (entry.kind === "notice" ? entry.code : `${entry.id}:${entry.status}`))
    .join(" ");

// A group needs two plain reads in a row. Its status is running if one of them runs, else failed
// if one failed, else that of the last. A read under another call is not plain, so the one after
// it stays alone.
test.each<[string, TimelineEntry[], string]>([
  ["files in a row are one line", [read("a"), read("b"), read("c")], "read_group_a_c:done"],
  ["a thought between them is not lost", [read("a"), thought("x"), read("b")], "a:done x:done b:done"],
  ["one runs", [read("a", { status: "failed" }), read("b", { status: "running" })], "read_group_a_b:running"],
  ["one failed", [read("a", { status: "failed" }), read("b")], "read_group_a_b:failed"],
  ["under another call", [read("a", { parentToolUseId: "p" }), read("b")], "a:done b:done"],
])("reading files: %s", (_name, timeline, expected) => {
  expect(shown(turnOf(timeline))).toBe(expected);
});

const running = tool("x", "bash", { status: "running" });

// A waiting notice holds only if it stands after the newest step; thoughts and signs of life are
// no steps. With text 1, longWait, text 2, the newest step is at index 2, so the search from 3 on
// misses the notice at 1. In the row with the other notice, that one counts as a step but is
// itself dropped for its level.
test.each<[string, TimelineEntry[], string]>([
  ["while the model is awaited", [tool("a"), notice("longWait"), thought("t")], "a:done longWait t:done"],
  ["until the answer goes on", [text("1"), notice("longWait"), text("2")], ""],
  ["until a tool starts", [notice("longWait"), tool("a")], "a:done"],
  ["until something else is told", [notice("longWait"), notice("other", { level: "info" })], ""],
  ["while a tool runs", [notice("toolProgress"), running], "toolProgress x:running"],
  ["once no tool runs", [tool("a"), notice("toolProgress")], "a:done"],
])("a sign of life shows only as long as it is true: %s", (_name, timeline, expected) => {
  expect(shown(turnOf(timeline))).toBe(expected);
});

test("a question that waits for the user is no tool that still runs", () => {
  const timeline = [notice("toolProgress"), tool("q", "question", { status: "running" })];
  const questions = new Map([["r1", { requestId: "r1", questions: [] }]]);
  // One open question is enough to make the turn count as having no running tool, although the
  // call itself still has that status.
  expect(shown(turnOf(timeline, { questions }))).not.toContain("toolProgress");
});

test("a finished turn shows nothing as running, its last plan, and all notices but signs of life", () => {
  const timeline = [
    thought("t", "streaming"),
    tool("plan1", "todowrite"),
    running,
    tool("plan2", "TodoWrite"),
    notice("longWait"),
    notice("workProgress", { detail: "Download: NUL:" }),
    notice("workProgress", { detail: "Download: /dev/nullx" }),
    notice("hint", { level: "info" }),
  ];
  // Of the two downloads only the first names a discard sink in full; the x at the end keeps the
  // second from matching.
  expect(shown(turnOf(timeline, ended()))).toBe("t:done x:done plan2:done workProgress hint");
  // What was still under way there has ended with it.
  expect(shown(turnOf(timeline, ended("turn.interrupted")))).toBe("t:done x:stopped plan2:done hint");
  // Settling copies the entries, so the turn's own timeline must keep its old status.
  expect(timeline[0]).toMatchObject({ status: "streaming" });
});

/** As the guide of a skill has it run. */
const MAIL_SCRIPT =
  '"/d/runtime-bin/node" "/d/tovix-config/skills/mail/scripts/mail_connector_action.cjs" send';
/**
 * Writes compact JSON, without a space after the colon. A shell command that is not known as a
 * skill script is believed only if its output has the spaced form of a SEND_ error, hence the
 * indented records below.
 */
const answered = (record: object) => ({ result: { content: JSON.stringify(record), truncated: false } });

// The order of the checks decides these rows. A refusal comes first, so the answer names gives
// done even for a failed call. Next comes being cut short, then a reported record, and only then
// the exit code: SEND_FAILED with exit 1 is failed, while a bare exit 2 is ended. In the first row
// ok is false, yet the call stays done, because a plain command may print anything.
test.each([
  ["done", "bash", { metadata: { exit: 0 }, ...answered({ ok: false }) }],
  ["ended", "bash", { metadata: { exit: 2 } }],
  // They end well, whatever has become of the tests.
  [
    "ended",
    "bash",
    { input: { command: "npm test | tail -1" }, result: "1 failed\n[exit code 1: npm test]" },
  ],
  ["done", "bash", { input: { command: "grep x a | head" }, result: "[exit code 1: grep x a]" }],
  ["ended", "bash", { input: { command: "npm test || true" }, result: "1 failed" }],
  // Nobody knows what a code says of a search.
  [
    "failed",
    "bash",
    { metadata: { exit: 1 }, input: { command: `echo '{"query":"museum"}' | node websearch.cjs` } },
  ],
  ["failed", "bash", { metadata: { exit: null } }],
  ["failed", "tovix_fi_inspect_file", answered({ ok: false, error: "NOT_FOUND" })],
  ["done", "tovix_pj_job_list", answered({ ok: true, jobs: [{ ok: false }] })],
  [
    "unconfirmed",
    "bash",
    { input: { command: MAIL_SCRIPT }, result: '{\n  "ok": false,\n  "error": "SEND_UNCONFIRMED"\n}\n' },
  ],
  ["unconfirmed", "mail_send_mail", answered({ ok: false, error: "SEND_UNCONFIRMED" })],
  ["partial", "mail_send_mail", answered({ ok: true, rejected: ["gone@example.test"] })],
  ["unconfirmed", "bash", { result: JSON.stringify({ ok: false, error: "SEND_UNCONFIRMED" }, null, 2) }],
  [
    "failed",
    "bash",
    { metadata: { exit: 1 }, result: JSON.stringify({ ok: false, error: "SEND_FAILED" }, null, 2) },
  ],
  ["unconfirmed", "web_learned_crm__save", answered({ ok: false, mayHaveWritten: true })],
  ["unconfirmed", "web_learned_crm__save", { status: "failed" as const, result: undefined }],
  ["replied", "web_learned_crm__save", answered({ unconfirmed: "Read it" })],
  ["notTaken", "web_learned_crm__save", { metadata: { refused: true, userAnswer: "notAsked" } }],
  ["outdated", "mail_send_mail", { metadata: { refused: true, userAnswer: "outdated" } }],
  ["staged", "bash", { metadata: { refused: true, userAnswer: "staged" } }],
  ["private", "read", { metadata: { refused: true, userAnswer: "private" } }],
  ["done", "read", { status: "failed" as const, metadata: { refused: true, userAnswer: "names" } }],
  ["ruledOut", "bash", { metadata: { refused: true, userAnswer: "unasked" } }],
])("a call that the engine calls done shows as %s: %s %j", (status, name, more) => {
  expect(shown(turnOf([tool("a", name, more)], ended()))).toBe(`a:${status}`);
});

test("a mail is checked, waits for its card's answer, and only then is under way", () => {
  const mail = tool("m", "mail_send_mail", { status: "running" });
  // The call waits because callId equals its id; the other two fields play no part in that.
  const permissions = new Map([["p1", { requestId: "p1", toolName: "mail_send_mail", callId: "m" }]]);
  const allowed = { ...mail, metadata: { isAllowed: true } };
  const sending = { ...mail, metadata: { isAllowed: true, isAnswered: true } };
  const turns = [turnOf([mail]), turnOf([mail], { permissions }), turnOf([allowed]), turnOf([sending])];
  expect(turns.map(shown)).toEqual(["m:checking", "m:waiting", "m:allowed", "m:running"]);
});

test("a mail in a turn that was stopped says whether it went out", () => {
  const mails = [
    tool("gone", "mail_send_mail", answered({ ok: true })),
    tool("late", "mail_send_mail", { result: JSON.stringify({ ok: true }) }),
    tool("barred", "mail_send_mail", { status: "failed", ...answered({ ok: false, error: "SEND_FAILED" }) }),
    tool("held", "mail_send_mail", { status: "stopped" as never, result: null }),
    tool("open", "mail_send_mail", { status: "failed", result: null }),
  ];
  // The mail marked open failed without a result, so it becomes unconfirmed, which has no mail
  // ending and stays. The one marked barred has an answer and therefore counts as not sent.
  expect(shown(turnOf(mails, ended("turn.interrupted")))).toBe(
    "gone:sent late:sent barred:notSent held:notSent open:unconfirmed",
  );
  expect(shown(turnOf(mails.slice(0, 1), ended()))).toBe("gone:done");
});

test("the steps fold away when the turn ends, unless there is only one", () => {
  const isFolded = (timeline: TimelineEntry[], sealed = true) =>
    prepareProcessRenderView(turnOf(timeline), sealed).collapsed;
  expect(isFolded([tool("a"), tool("b")])).toBe(true);
  expect(isFolded([tool("a"), notice("hint")])).toBe(true);
  expect(isFolded([tool("a"), thought("t")])).toBe(true);
  // A lone call has nothing to fold with, and two thoughts contain no call; folding takes at least
  // one call and two entries.
  expect([[tool("a")], [thought("t"), thought("u")]].map((timeline) => isFolded(timeline))).toEqual([
    false,
    false,
  ]);
  expect(isFolded([tool("a"), tool("b")], false)).toBe(false);
});

test("every sub-agent is listed once, however its call and its record are known to each other", () => {
  const record = (sessionId: string, more: Partial<SubagentRecord> = {}): [string, SubagentRecord] => [
    sessionId,
    { sessionId, tools: [], ...more },
  ];
  const timeline = [
    tool("early", "task"),
    tool("byCall", "task"),
    tool("bySession", "Task", { metadata: { sessionId: "s3" } }),
    tool("alone", "task", { metadata: { sessionID: "unknown" } }),
  ];
  // Each record tests another way to meet a call: s1 names no parent, s2 names its call, s3 names
  // a different one but is found by the session in the call's metadata, and s4 names a call that
  // the timeline lacks.
  const subagents = new Map([
    record("s1"),
    record("s2", { parentToolId: "byCall" }),
    record("s3", { parentToolId: "other" }),
    record("s4", { parentToolId: "elsewhere", description: "Deeper down", label: "research" }),
  ]);
  const list = (turn: LiveTurn) =>
    collectSubagentEntries(turn.timeline, turn).map(({ id, subagent }) => [id, subagent?.sessionId]);
  // A call with an unknown session stays listed without a record, and s4 gets an entry of its own
  // under its parent's id.
  expect(list(turnOf(timeline, { subagents }))).toEqual([
    ["early", "s1"],
    ["byCall", "s2"],
    ["bySession", "s3"],
    ["alone", undefined],
    ["elsewhere", "s4"],
  ]);
});
