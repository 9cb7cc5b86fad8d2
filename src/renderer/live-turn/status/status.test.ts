/*
 * Pins the wording that the status helpers produce, from plain records and without a page. Small
 * builders make turns, tools and endings around one fixed start time, and the tables change only
 * the fields that a case is about. The expected strings are the English texts, so a change of
 * wording there fails here too.
 */
import { expect, test } from "vitest";
import type { TimelineEntry } from "../../../shared/records/index.ts";
import { aUsage } from "../../../shared/records/records-fixture.ts";
import { type LiveTurn, newLiveTurn, type TurnEnd } from "../model/index.ts";
import {
  buildStatusText,
  buildThinkingGroupSummary,
  buildThinkingSummaryLabel,
  buildToolDurationSuffix,
  formatTokenCount,
  permissionLabelForView,
  progressPercent,
  shouldGroupFinishedThinking,
  subagentMetadataLineForView,
  subagentPanelSummaryForView,
  subagentStatusTextForView,
  summarizeTurnUsage,
  taskRunSummaryForView,
} from "./index.ts";

const START = 1_000_000;
/**
 * Begins with a fresh turn at START; the changes are spread last and so win over its defaults.
 */
const turn = (changes: Partial<LiveTurn> = {}): LiveTurn => ({ ...newLiveTurn("t1", START), ...changes });
const running = (name: string) => new Map([["1", { id: "1", name, status: "running" }]]);
/**
 * Counts as reading because it is a notice of level "progress" in the "document" domain. The case
 * that changes only the level shows that the line then returns to "Starting".
 */
const readingScan: TimelineEntry = {
  ...{ kind: "notice", code: "scanReading", level: "progress", detail: "", ts: START },
  ...{ done: false, replace: true, replacesCode: "documentPreparing", progress: { domain: "document" } },
};
const end = (type: TurnEnd["type"], payload: TurnEnd["payload"] = {}): TurnEnd => ({
  type,
  payload,
  ts: START,
});

// The number is how many milliseconds after START the line is built. Below one second only the
// activity shows, and seconds are rounded down, so 3,900 gives 3 s. From 600 s on the time is told
// in minutes: 7,380,000 ms are 123 minutes, or 2 hr 3 min. Waiting and stopping show no clock at
// all.
test.each<[string, Partial<LiveTurn>, number, string]>([
  ["just begun", {}, 400, "Starting"],
  ["reading what is attached", { timeline: [readingScan] }, 63_000, "Reading files · 63 s · Esc to stop"],
  ["with that done", { timeline: [{ ...readingScan, level: "info" }] }, 400, "Starting"],
  ["three seconds in", { phase: "streaming" }, 3_900, "Working on the answer · 3 s · Esc to stop"],
  [
    "with tokens",
    { phase: "tool_running", tools: running("Apply_Patch"), usage: aUsage(1200, 0) },
    3_000,
    "Editing files · 3 s · 1.2k tokens · Esc to stop",
  ],
  ["an unknown tool", { tools: running("weather") }, 0, "Using a tool"],
  ["prose after a thought", { phase: "streaming", thinkingText: "Hm" }, 0, "Thinking"],
  ["paused with a tool left running", { phase: "paused", tools: running("bash") }, 0, "Paused"],
  ["for hours", { phase: "streaming" }, 7_380_000, "Working on the answer · 2 hr 3 min · Esc to stop"],
  ["asking", { phase: "awaiting_user" }, 90_000, "Waiting for you"],
  ["stopping", { phase: "stopping" }, 90_000, "Stopping…"],
])("the status line of a live turn: %s", (_name, changes, after, text) => {
  expect(buildStatusText(turn(changes), {}, START + after)).toBe(text);
});

// A known duration shows at least 1 s, so 400 ms does not read as 0, while a missing one leaves
// the line empty. 46,393,000 ms round to 773 minutes, which is 12 hr 53 min. An interrupted turn
// returns its word before the duration is looked at.
test.each<[string, Partial<LiveTurn>, string]>([
  ["short", { final: end("turn.completed"), durationMs: 400 }, "Done in 1 s"],
  ["nothing known", { final: end("turn.completed") }, ""],
  [
    "from its record",
    {
      final: end("turn.completed", {
        record: { durationMs: 61_000, usage: aUsage(1500, 20) },
      }),
    },
    "Done in 61 s · Tokens: 1.5k read, 20 written",
  ],
  ["after a night", { final: end("turn.completed"), durationMs: 46_393_000 }, "Done in 12 hr 53 min"],
  ["interrupted", { final: end("turn.interrupted"), durationMs: 9_000 }, "Stopped"],
])("the status line of a finished turn: %s", (_name, changes, text) => {
  expect(buildStatusText(turn(changes), { sealed: true })).toBe(text);
});

test("a failure never reads as success", () => {
  const finished = turn({ final: end("turn.completed"), durationMs: 9_000 });
  // The failed flag outranks a final type that says the turn was completed.
  expect(buildStatusText(finished, { sealed: true, failed: true })).toBe("This did not work out");
  const lost = turn({ final: end("turn.failed", { errorCode: "DISPATCH_OUTCOME_UNKNOWN" }) });
  // An unknown outcome is tested before failure, so neither the type nor the flag can turn it into
  // a plain failure.
  expect(buildStatusText(lost, { sealed: true, failed: true })).toBe("Outcome uncertain");
  const brokenOff = end("turn.dispatch_outcome_unknown", { notes: [{ code: "ANSWER_BROKEN_OFF" }] });
  // The note on this ending keeps it from reading as uncertain, and the ending's own type then
  // gives the words.
  expect(buildStatusText(turn({ final: brokenOff }), { sealed: true, failed: true })).toBe("Not finished");
});

test("usage is read from every form that engines give it", () => {
  const summary = (input: number, output: number) => ({ input, output, total: input + output });
  // The counts may sit one level down and may be numeric strings.
  expect(summarizeTurnUsage({ usage: { input_tokens: 3, output_tokens: "4" } })).toEqual(summary(3, 4));
  // Counts kept per model are added up: 10 + 5 read and 1 + 0 written. The list adds nothing.
  const perModel = { big: { inputTokens: 10, outputTokens: 1 }, small: { input_tokens: 5 }, list: [1] };
  expect(summarizeTurnUsage(perModel)).toEqual(summary(15, 1));
  // A negative count is taken as 0, and the estimate then serves as the total.
  expect(summarizeTurnUsage({ estimatedTokens: 5000, input_tokens: -3 })).toEqual({
    ...summary(0, 0),
    total: 5000,
  });
  expect([summarizeTurnUsage({}), summarizeTurnUsage("12")]).toEqual([null, null]);
  // The unit is chosen before rounding, so 999,999 stays in thousands and reads "1000k".
  expect([0, 950, 1500, 12_000, 999_999, 2_000_000].map(formatTokenCount)).toEqual([
    "",
    "950",
    "1.5k",
    "12k",
    "1000k",
    "2M",
  ]);
});

test("a thought shows its newest words, and how long it took", () => {
  const thought = (text: string, ms: number): TimelineEntry & { kind: "thinking" } => ({
    kind: "thinking",
    id: text,
    text,
    startTs: START,
    ts: START + ms,
    collapsed: false,
    status: "done",
  });
  // The text has 222 characters. The ellipsis takes one of the 72 places, so exactly the 71
  // letters b remain.
  const long = `${"a".repeat(150)} ${"b".repeat(71)}`;
  expect(buildThinkingSummaryLabel(long, true)).toBe(`Thinking: …${"b".repeat(71)}`);
  // Here the cut falls inside the emoji. Its second half is dropped, which leaves 70 letters after
  // the ellipsis.
  expect(buildThinkingSummaryLabel(`${"b".repeat(30)}😀${"b".repeat(70)}`, true)).toBe(
    `Thinking: …${"b".repeat(70)}`,
  );
  expect(buildThinkingSummaryLabel(thought("Hm", 1400), false)).toBe("Thought for 1 s");
  expect(buildThinkingSummaryLabel(thought("Hm", 400), false)).toBe("Thought about it");
  // The blank thought counts neither as a thought nor with its 9 s. The others add up to 1,600 ms,
  // which rounds to 2 s; rounding each one first would give 1 s.
  const thoughts = [thought("One", 400), thought(" ", 9000), thought("Two", 1200)];
  expect(buildThinkingGroupSummary(thoughts)).toBe("Thought 2 times, 2 s in all");
  expect([shouldGroupFinishedThinking(thoughts, true), shouldGroupFinishedThinking(thoughts, false)]).toEqual(
    [true, false],
  );
});

test("tool rows and progress say only what is known", () => {
  // The clock stands at 9,000 ms. A running call is measured up to it and ignores its own ts; 80
  // ms is too short to show, and "pending" is not a timed status.
  const suffix = (status: string, ts: number) => buildToolDurationSuffix({ status, startTs: 0, ts }, 9000);
  expect([suffix("done", 80), suffix("done", 1234), suffix("running", 80), suffix("pending", 5000)]).toEqual([
    "",
    " · 1.2s",
    " · 9.0s",
    "",
  ]);
  const percents = [
    { percent: 0 },
    { percent: 0, current: 0, total: 3 },
    { percent: 140 },
    { writtenBytes: 50, totalBytes: 200 },
    { current: "?", total: 5 },
    null,
  ].map(progressPercent);
  // A lone 0 means nothing is known, but with a total beside it the 0 is real. 140 is clamped to
  // 100, 50 of 200 bytes give 25, and an amount that is no number gives null.
  expect(percents).toEqual([null, 0, 100, 25, null, null]);
});

test("permissions are named by their kind, else by what the engine says", () => {
  const subagent = { sessionId: "s", rawRequestId: "r" };
  expect(permissionLabelForView({ toolName: "bash", title: "npm test", subagent })).toBe(
    "Helper · Run a command（npm test）",
  );
  // This name is not in the table of kinds; it gets its label as a file-writing tool.
  expect(permissionLabelForView({ toolName: "apply_patch" })).toBe("Edit a file");
  const job = "tovix_process_jobs_job_start";
  // "Bash" with a capital has no kind, so its title stands alone, or its name if there is no
  // title. For the tools recognised as own ones, a title that repeats the raw name must not show.
  const asked = [
    { toolName: "Bash" },
    { toolName: "Bash", title: "ls" },
    {},
    { toolName: job, title: job },
    { toolName: "tovix_tb_runtime_pack_install", title: "tovix_tb_runtime_pack_install" },
    { toolName: "playwright_browser_navigate" },
    { toolName: "playwright_browser_press_key" },
  ];
  expect(asked.map(permissionLabelForView)).toEqual([
    "Bash",
    "ls",
    "Use a tool",
    "Run a command in the background",
    "Install an optional component",
    "Open a web page",
    "Act on a web page",
  ]);
});

test("sub-agents say what they are at, and first that they wait for the user", () => {
  const subagent = { sessionId: "ses_2", tools: [], phase: "editing" };
  const waiting = { ...subagent, pendingPermissions: [{}] };
  expect(subagentStatusTextForView({ subagent })).toBe("Editing files");
  expect(subagentStatusTextForView({ subagent: waiting })).toBe("Waiting for you");
  // A phase without a text of its own falls back to the status of the call.
  expect(subagentStatusTextForView({ subagent: { ...subagent, phase: "new" }, status: "failed" })).toBe(
    "Failed",
  );
  expect(
    subagentMetadataLineForView({ metadata: { toolcalls: 3, model: { modelID: "m1" } }, subagent: waiting }),
  ).toBe("Steps: 3 · Waiting for you: 1 · Model m1");
  // One failure outranks the helper that is still running.
  expect(subagentPanelSummaryForView([{ status: "failed" }, { status: "running" }])).toBe(
    "Helpers: 1 of 2 failed",
  );
  // A pending helper is not done, yet it counts in the total.
  expect(subagentPanelSummaryForView([{ status: "done" }, { status: "pending" }])).toBe(
    "Helpers: 1 of 2 done",
  );
});

test.each([
  ["a program that nobody has tested", { reason: "missing_test_or_build_evidence" }, /^Not tested/],
  ["a failing test", { reason: "missing_test_or_build_evidence", failure: { tests: 1 } }, /^1 test fails$/],
  ["a failed build", { reason: "missing_test_or_build_evidence", failure: { tests: null } }, /check failed$/],
  ["an old fault", { reason: "missing_test_or_build_evidence", failure: { tests: 1, isOld: true } }, /^$/],
  // The answer says so, or a note below it does.
  ["a check that found fault, or was cut off", { reason: "evidence_gate_failed" }, /^$/],
  ["a step that failed", { reason: "evidence_present" }, /^$/],
  ["a good check", { reason: "test_or_build_evidence" }, /^$/],
])("what came of a task tells of %s only what the user can use", (_name, verification, words) => {
  // Evidence and risks are filled in to show that they don't change the words; only the
  // verification decides.
  const run = { status: "completed", evidence: [{}], risks: [{}], verification };
  // Only the title is compared. An empty result becomes "", which the pattern for silence matches.
  expect(taskRunSummaryForView(run)[0] ?? "").toMatch(words);
});
