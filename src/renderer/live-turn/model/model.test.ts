import { expect, test } from "vitest";
import type { StoredTurnRecord, ToolEntry } from "../../../shared/records/index.ts";
import { noteStepEnd } from "../../../shared/turn/index.ts";
import {
  appendTimelineNotice,
  classifyToolCategory,
  earlierAnswersOf,
  getRenderableTimeline,
  lastTimelineText,
  legacyLiveTurnFromMessage,
  liveTurnFromRecord,
  newLiveTurn,
  parseTodoEntries,
  resolveActivityLabel,
  setActivityLabel,
  toolRowPreview,
  upsertTimelineTool,
} from "./index.ts";

const words = (id: string, text: string) => ({ kind: "text", id, text, status: "done", ts: 0 }) as const;

test("a sign of life in the middle of an answer does not cut it in two", () => {
  const turn = newLiveTurn("t", 0);
  turn.timeline.push(words("1", "Let me see."));
  upsertTimelineTool(turn, { id: "a", name: "read", input: { filePath: "/a" } }, 0);
  turn.timeline.push(words("2", "| a |"));
  appendTimelineNotice(turn, { code: "longWait", detail: "Still working" }, 0);
  turn.timeline.push(words("3", " b |"));
  appendTimelineNotice(turn, { code: "odd" }, 0);
  expect(lastTimelineText(turn)).toBe("| a | b |");
  const shown = getRenderableTimeline(turn).map((entry) => (entry.kind === "notice" ? entry.code : entry.id));
  expect(shown).toEqual(["1", "a", "longWait"]);

  // While the agent works on, its words stand where they were said; what it ends with is the answer.
  upsertTimelineTool(turn, { id: "b", name: "bash", input: { command: "ls" } }, 0);
  const ids = () => getRenderableTimeline(turn).flatMap((entry) => (entry.kind === "notice" ? [] : entry.id));
  expect([lastTimelineText(turn), ids()]).toEqual(["", ["1", "a", "2", "b"]]);
  turn.final = { type: "turn.completed", payload: {}, ts: 0 };
  expect([lastTimelineText(turn), ids()]).toEqual(["| a | b |", ["1", "a", "b"]]);
});

test("what was said before the user added to the turn stays, in one piece", () => {
  const turn = newLiveTurn("t", 0);
  turn.timeline.push({ ...words("1", "I am wor"), ts: 5 });
  appendTimelineNotice(turn, { code: "turnSteered", detail: "Also this" }, 1);
  turn.timeline.push({ ...words("2", "king."), ts: 5 }, { ...words("3", "Both are done."), ts: 9 });
  expect(lastTimelineText(turn)).toBe("Both are done.");
  expect(getRenderableTimeline(turn)).toMatchObject([{ text: "I am working." }, { code: "turnSteered" }]);
  // It was an answer, and not said in passing before a step.
  expect([...earlierAnswersOf(turn)]).toContain("1");
  const step = { kind: "tool", id: "a", name: "bash", status: "done" } as ToolEntry;
  expect([...earlierAnswersOf({ timeline: turn.timeline.toSpliced(-1, 0, step) })]).not.toContain("1");

  // Also where the added message took a step, or the model went on with its task in the same breath.
  const steered = newLiveTurn("t", 0);
  steered.timeline.push(words("remark", "Now the labels."), step);
  appendTimelineNotice(steered, { code: "turnSteered", detail: "How much is the most?" }, 1);
  upsertTimelineTool(steered, { id: "plan", name: "todowrite", input: { todos: [] } }, 2);
  for (const [id, stopReason] of [
    ["I look it up", "tool-calls"],
    ["10 mmol/h", "tool-calls"],
    ["before a tick", "tool-calls"],
    ["answer", "stop"],
  ] as const) {
    steered.timeline.push(words(id, id));
    noteStepEnd(steered, stopReason);
    steered.timeline.push(step);
  }
  steered.timeline.push(words("last", "Both are done."));
  expect([...earlierAnswersOf(steered)].toSorted()).toEqual(["10 mmol/h", "I look it up", "answer"]);

  // The request to the model broke off, and was made again.
  turn.timeline = [
    { ...words("1", "Both a"), ts: 5 },
    { ...words("2", "Both are done."), ts: 9 },
  ];
  expect([lastTimelineText(turn), getRenderableTimeline(turn)]).toEqual(["Both are done.", []]);
});

test("a refreshed sign of life is the newest entry, and token counts are none", () => {
  const turn = newLiveTurn("t", 0);
  appendTimelineNotice(turn, { code: "longWait", detail: "1", progress: { percent: 5 } }, 0);
  upsertTimelineTool(turn, { id: "a", name: "bash", input: { command: "ls" }, status: "done" }, 0);
  appendTimelineNotice(turn, { code: "longWait", detail: "2", replace: true }, 0);
  appendTimelineNotice(turn, { code: "x", detail: "1.5k tokens" }, 0);
  expect(turn.timeline).toMatchObject([{ id: "a" }, { detail: "2", progress: null }]);
  setActivityLabel(turn, "Reading");
  for (const noise of ["812 tokens", "message.part.updated"]) setActivityLabel(turn, noise);
  expect(resolveActivityLabel(turn)).toBe("Reading");
});

test("a stored turn reads like the live one, also when it has no record or an odd one", () => {
  const record: StoredTurnRecord = {
    turnId: "t",
    terminal: "turn.failed",
    assistantText: "Hm",
    durationMs: 0,
    startedAt: 5,
    tools: [{ id: "a", name: "read" }, { id: "" }],
    notices: [{ type: "engine.notice", payload: { notice: { code: "x" } } }],
    processEvents: [{ summary: "s", rawType: "", effects: [], handled: true }],
  };
  const turn = liveTurnFromRecord(record);
  expect(turn).toMatchObject({
    phase: "done",
    durationMs: 0,
    totalCostUsd: null,
    final: { type: "turn.failed", payload: { assistant: "Hm" } },
    notices: [{ type: "engine.notice", payload: { notice: { code: "x" } } }],
    processEvents: [{ type: "process.event", payload: { summary: "s" } }],
  });
  expect([...turn.tools.keys()]).toEqual(["a"]);
  expect(getRenderableTimeline(turn)).toMatchObject([{ id: "a", preview: "read" }]);
  expect(liveTurnFromRecord({}).final?.type).toBe("turn.completed");
  const legacy = legacyLiveTurnFromMessage({ id: "m", content: "Hi", failed: true, timestamp: "never" });
  expect(legacy).toMatchObject({ turnId: "m", assistantText: "Hi", final: { type: "turn.failed" } });
});

test("a timeline that was stored without its beginning gets the calls of that time, and one plan", () => {
  const calls = ["a", "b", "c"].map((id) => ({ id, name: "bash" }));
  const plans = ["p", "q"].map((id) => ({ id, name: "todowrite" }));
  const told = (timeline: object[]) => {
    const record = { timeline, tools: [...calls, ...plans] } as unknown as StoredTurnRecord;
    return liveTurnFromRecord(record).timeline.map((entry) => "id" in entry && entry.id);
  };
  expect(
    told([
      { kind: "tool", ...plans[0] },
      { kind: "tool", ...calls[2] },
    ]),
  ).toEqual(["a", "b", "p", "c"]);
  expect(told([])).toEqual([]);
});

test("plans are read from what the agent sends, whole or streamed", () => {
  const todos = [
    { content: " a ", status: "DONE" },
    { activeForm: "b", status: "In-Progress" },
    { content: " " },
  ];
  const items = [
    { content: "a", status: "completed" },
    { content: "b", status: "in_progress" },
  ];
  expect(parseTodoEntries({ input: { todos } })).toEqual(items);
  expect(parseTodoEntries({ partialJson: JSON.stringify({ todos }) })).toEqual(items);
  expect(parseTodoEntries({ partialJson: '{"todos":[' })).toEqual([]);
  expect(parseTodoEntries({ input: { todos: [{ content: "c", status: "blocked" }] } })[0]?.status).toBe(
    "pending",
  );
  expect(["WebFetch", "constructor", undefined].map(classifyToolCategory)).toEqual(["web", "other", "other"]);
});

test("names a scheduled task in its step as the user knows it, though the call has only its id", () => {
  const call = { id: "a", name: "tovix_tool_broker_tovix_schedule_card", input: { taskId: "sched_1" } };
  const result = { content: JSON.stringify({ ok: true, task: { title: "Pills", reminds: true } }) };
  expect([toolRowPreview(call), toolRowPreview({ ...call, result })]).toEqual([
    "Prepare scheduled task",
    "Prepare reminder: Pills",
  ]);
});
