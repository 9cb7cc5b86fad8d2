/*
 * Tests the sub-agent code through a bench that plays the host and collects the snapshots, notices
 * and errors it is told. Calls go in through `bench.call` and engine events through `child`, while
 * a fake clock drives the text gap and the slow notices. The telemetry and the hint on dividing
 * work are tested directly, as they keep no state.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { SubagentEventItem } from "../../../shared/records/index.ts";
import { SessionsFixture } from "../../sessions/sessions-fixture.ts";
import { workFixture } from "../work-fixture.ts";
import { buildSubagentIsolationHint, type IsolationInput } from "./isolation-hint.ts";
import { buildSubagentTelemetry } from "./telemetry.ts";

const fixture = new SessionsFixture();
let bench: ReturnType<typeof workFixture>;

beforeEach(() => {
  bench = workFixture(fixture.start());
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/** Answers the newest snapshot that was sent. */
function child(event: object) {
  // The event comes last in the spread, so a test can override the time, metadata or title.
  const events = [{ ts: Date.now(), metadata: {}, title: "", ...event } as unknown as SubagentEventItem];
  bench.subagents.applyEvent(bench.sessionId, { sessionId: "child", events });
  return bench.told.snapshots.at(-1);
}

it("leaves the texts of large edits out of a snapshot, and keeps what they are about", () => {
  const patch = "+".repeat(1_000_000);
  const files = ["a.md", "b.md"].map((filePath) => ({ filePath, patch }));
  const metadata = { filediff: { patch, file: "a.md" }, files };
  // Of the three patches in each edit, the first uses up the budget of 8000 and the other two keep
  // 300 characters each, which leaves two edits well under the limit below.
  for (const id of ["1", "2"])
    child({ kind: "tool", id, status: "running", name: "edit", input: {}, metadata });
  // The clock has not moved since the second edit, so this thought is held back, and what returns
  // is the snapshot sent for that edit.
  const snapshot = child({ kind: "thinking", text: "Hm" });
  expect(JSON.stringify(snapshot).length).toBeLessThan(30_000);
  expect(snapshot?.tools?.[1]?.metadata).toMatchObject({
    files: [{ filePath: "a.md" }, { filePath: "b.md" }],
  });
});

it("tells what a sub-agent is at, step by step", () => {
  const input = { description: "Find it", subagent_type: "explore" };
  bench.call("call", { name: "task", input });
  // The call has not named its engine session yet, so there is nothing to attach a snapshot to.
  expect(bench.told.snapshots).toEqual([]);
  const request = { kind: "permission", requestId: "r", rawRequestId: "raw", toolName: "bash" };
  const steps = [
    { kind: "usage" },
    { kind: "tool", id: "1", status: "running", name: "read", input: { filePath: "a.md" } },
    { kind: "tool", id: "2", status: "running", name: "bash", input: { command: "ls" } },
    { ...request, status: "requested" },
    { ...request, status: "resolved" },
    { kind: "tool", id: "2", status: "done", result: "x".repeat(50_000) },
    { kind: "tool", id: "1", status: "done", result: "" },
  ];
  // Tool 2 ends before tool 1, so the sixth step falls back to the read that still runs. After the
  // last step no tool runs, but the detail still names the one that ended last.
  expect(steps.map(child).map((snapshot) => `${snapshot?.phase} ${snapshot?.phaseDetail}`)).toEqual([
    "starting ",
    "searching a.md",
    "running_command ls",
    "awaiting_user ls",
    "running_command ls",
    "searching a.md",
    "planning a.md",
  ]);
  // Only now does the call name the session, and its label and description join the events already
  // gathered under "child".
  bench.call("call", { status: "done", metadata: { sessionId: "child" } });
  const [last] = bench.work.subagentsOf(bench.sessionId);
  expect(last).toMatchObject({
    parentToolId: "call",
    label: "explore",
    description: "Find it",
    phase: "done",
  });
  // The end event carried no name, so "bash" comes from the start, and the result is cut from
  // 50,000 characters.
  expect(last?.tools?.[1]).toMatchObject({ name: "bash", result: "x".repeat(8000) });

  expect(child({ kind: "error", message: "Overloaded" })).toMatchObject({
    status: "failed",
    phase: "failed",
  });
  expect(bench.told.errors).toEqual(["Overloaded"]);
  // Another generation makes the kept record stale, so the turn has no sub-agents.
  bench.turn.generation += 1;
  expect(bench.work.subagentsOf(bench.sessionId)).toEqual([]);
});

it("sends streaming text four times a second, its last words too, and nothing after the turn", () => {
  const { snapshots } = bench.told;
  for (let piece = 0; piece < 100; piece += 1) {
    child({ kind: "text", text: `${piece} `.padStart(100) });
    vi.advanceTimersByTime(10);
  }
  // A hundred pieces take 1000 ms. The first goes out at 0, the rest at 250, 500, 750 and 1000,
  // and that last one includes the piece from 990.
  expect(snapshots).toHaveLength(5);
  const { textFull = "", textPreview = "" } = snapshots.at(-1) ?? {};
  expect([textFull.length, textPreview.length, textPreview.endsWith(" 99 ")]).toEqual([8000, 600, true]);
  // This piece is held for 250 ms, but the turn ends before its timer fires.
  child({ kind: "text", text: "late" });
  bench.turn.turnId = null;
  vi.advanceTimersByTime(1000);
  expect(snapshots).toHaveLength(5);
});

it("tells of a sub-agent that takes long, and of its end", () => {
  for (const id of ["quick", "slow", "endless"]) bench.call(id, { name: "task", input: { description: id } });
  // The quick call ends before 45 seconds, so it gets neither a slow notice nor one about its end.
  // The other two get theirs at 45 seconds, and clearing the watches at 61 stops the 90-second
  // notice for "endless".
  vi.advanceTimersByTime(30_000);
  bench.call("quick", { status: "done", durationMs: 30_000 });
  vi.advanceTimersByTime(31_000);
  bench.call("slow", { status: "done", durationMs: 61_000 });
  bench.subagents.clearAllWatches(bench.sessionId);
  vi.advanceTimersByTime(60_000);
  expect(bench.told.notices.map(({ code, replacesCode }) => `${code} ${replacesCode}`)).toEqual([
    "subagentSlow subagent:slow",
    "subagentSlow subagent:endless",
    "subagentCompleted subagent:slow",
  ]);
  expect(bench.told.notices.at(-1)?.detail).toBe("子任务完成：slow（61 秒）。");
});

it("sums up the sub-agents of a turn, and finds one that started another", () => {
  // The durations sit exactly on the two thresholds, which count as slow and very slow. Call "b"
  // is both a sub-agent of its own and a child of "a", which makes "a" the breach.
  const tools = [
    { id: "a", name: "TASK", durationMs: 45_000, input: { description: "d".repeat(121) }, result: { ok: 1 } },
    { id: "b", name: "task", durationMs: 90_000, parentToolUseId: "a" },
    { id: "c", name: "read", parentToolUseId: "a" },
  ];
  expect(buildSubagentTelemetry({ tools })).toMatchObject({
    count: 2,
    slowCount: 2,
    verySlowCount: 1,
    nestedTaskBreaches: 1,
    totalDurationMs: 135_000,
    subagents: [
      { title: `${"d".repeat(119)}…`, childToolCount: 2, resultPreview: '{"ok":1}' },
      { resultPreview: "" },
    ],
  });
});

const coverage = { rigor: "coverage" };

// Twelve lines are the two headings and ten rules, so adding or removing a rule changes this
// number.
it.each<[Partial<IsolationInput>, number]>([
  [{ text: "全面分析这个项目" }, 12],
  [{ text: "Audit and review the code" }, 12],
  [{ text: "全面" }, 0],
  [{ text: "Preview the scanner's output" }, 0],
  [{ turnPolicy: coverage }, 12],
])("gives the hint on dividing work for %j in %i lines", (input, lines) => {
  const hint = buildSubagentIsolationHint({ text: "", turnPolicy: null, ...input });
  expect(hint.split("\n").filter(Boolean)).toHaveLength(lines);
});
