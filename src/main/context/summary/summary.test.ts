/*
 * Exercises the summary from folding a turn in, through the stored file, to the prompt text, using
 * the real store in a data folder. The tests share one conversation id, "s", and a helper that
 * folds in turns with sensible defaults. Expectations check either the record or its rendered
 * lines, and two tests also look at the files themselves.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { buildTaskPrompt } from "../../../shared/conversation/index.ts";
import type { TurnMeta, TurnRecord } from "../../../shared/records/index.ts";
import { JsonDocument } from "../../base/index.ts";
import { useDataFolder } from "../../config/data-folder-fixture.ts";
import { forgetSummarizedTurns, markSessionCompacted } from "./summary-marks.ts";
import { clearSessionSummary, readSessionSummary } from "./summary-store.ts";
import { formatSessionSummary } from "./summary-text.ts";
import { updateSessionSummaryFromRecord } from "./summary-update.ts";

const { at, write } = useDataFolder();
const summary = () => readSessionSummary("s");
const prompt = () => formatSessionSummary(summary());
/**
 * Runs on across the tests, so each call gets its own turn id. A repeated id would replace the
 * earlier pointer instead of adding one.
 */
let turns = 0;

/**
 * `more` is spread last and replaces whole fields: passing `meta` or `user` discards the default
 * entirely.
 */
function turn(text: string, more: Partial<TurnRecord> = {}): void {
  turns += 1;
  updateSessionSummaryFromRecord("s", {
    ...{ turnId: `t${turns}`, terminal: "turn.completed", engineMessageId: null, fileChanges: [], meta: {} },
    ...{ startedAt: Date.now(), user: { text, files: null }, assistantText: `Answer to ${text}`, ...more },
  });
}

/**
 * One source serves both prompt and output, so a "runtime_usage" turn of 12,000 retains 12,300
 * with the 300 of output.
 */
function counted(tokens: number, source: string): { meta: TurnMeta } {
  const counts = {
    estimatedPromptTokens: tokens,
    estimatedPromptTokenSource: source,
    estimatedOutputTokens: 300,
  };
  const texts = { textChanged: false, effectiveTextPreview: null, promptChars: 1, trace: null };
  return { meta: { engine: { ...texts, ...counts, estimatedOutputTokenSource: source } } };
}

it("keeps what was asked, what was answered and what is unfinished, until it is taken back", () => {
  turn("one");
  turn("two");
  // Asking "one" again moves it behind "two" instead of listing it twice. The leaked tool call is
  // no answer, so the result of "two" stays, and the failed end makes the request pending.
  turn("one", {
    terminal: "turn.failed",
    assistantText: "<tool_call><function=read></function></tool_call>",
  });
  expect(prompt().split("\n")).toEqual([
    "- Most recent user intent: one",
    "- Most recent assistant result: Answer to two",
    "- Incomplete/pending: one",
    "- Recent user goals:",
    "  - two",
    "  - one",
  ]);
  // The two prompts differ just in their due time, yet both reduce to the request "three", which
  // is therefore listed once. Their completed end clears what was pending.
  for (const dueAt of ["Monday", "Tuesday"]) turn(buildTaskPrompt({ title: "Task", prompt: "three", dueAt }));
  expect(summary()?.recentUserIntents).toEqual(["two", "one", "three"]);
  expect(summary()?.pendingTask).toBe("");
  forgetSummarizedTurns("s");
  expect(prompt()).toBe("");
});

it("keeps no doubt about mails of which the next turn hears how they have ended", () => {
  const text = "Not every mail is confirmed.";
  const notes = [{ code: "MAIL_CUT_OFF", text }];
  turn("one", {
    terminal: "turn.interrupted",
    assistantText: `Each gets a mail.\n\n${text}`,
    meta: { notes },
  });
  expect(summary()?.lastAssistantResult).toBe("Each gets a mail.");
});

it("names the files of a request without words", () => {
  // An earlier request is there so that falling back to it, instead of to the attached file, would
  // show.
  turn("one");
  const files = [{ name: "bill.png", path: "/bill.png" }];
  turn("", { terminal: "turn.interrupted", user: { text: "", files } });
  expect(prompt()).toContain("intent: (attached: /bill.png)");
  expect(summary()?.pendingTask).toBe("(attached: /bill.png)");
});

// The second reported count replaces the first, giving 5,300. The estimate adds 1,200 and 300,
// making 6,800. The last turn has no engine data and leaves the counts alone, while the maximum
// remains 12,300 from the first.
it("takes a reported count for the whole context, and adds up estimates", () => {
  turn("a", counted(12_000, "runtime_usage"));
  turn("b", counted(5000, "runtime_usage"));
  turn("c", counted(1200, "estimated_provider_fallback"));
  turn("answered without the engine");
  expect(summary()).toMatchObject({
    retainedContextTokens: 6800,
    retainedContextTokenSource: "estimated_retained_context",
    maxRetainedContextTokens: 12_300,
  });
});

it("counts a compaction once, although the engine reports it too", () => {
  // The clock stands still, so both marks fall at the same moment and must count as one
  // compaction: the first reason stays and the message id is added. A minute later the same report
  // counts as another.
  vi.useFakeTimers();
  const marks = { runtime: "opencode", mode: "native", engineSessionId: "ses_1" } as const;
  const reported = () =>
    markSessionCompacted("s", { ...marks, reason: "runtime_event", summaryMessageId: "m" });
  turn("a", counted(90_000, "runtime_usage"));
  markSessionCompacted("s", { ...marks, reason: "token_pressure" });
  reported();
  expect(summary()).toMatchObject({
    compactionCount: 1,
    turnCountAtCompaction: 1,
    retainedContextTokens: 0,
    lastCompaction: { reason: "token_pressure", summaryMessageId: "m" },
  });
  vi.advanceTimersByTime(60_000);
  reported();
  expect(summary()?.contextEpoch).toBe(2);
});

it("reminds of an answer without evidence for some turns, not for ever", () => {
  const passed = { ok: true, required: true, strongClaim: false, hasEvidence: true, reason: "" };
  const meta = { evidenceGate: { ...passed, advisoryReasons: ["a", "b"] } };
  turn("claim", { meta });
  turn("claim", { meta });
  // Eight pointers are kept. The second claim replaced the first one's equal gap, and its turn
  // plus seven later ones just fit; the eighth pushes it out, and the gap goes with it. These
  // turns have no engine data, so they do not settle the gap by answering.
  for (let count = 0; count < 7; count += 1) turn("later");
  expect(prompt()).toMatch(/- Recent evidence gaps:\n {2}- a, b for: claim$/);
  turn("later");
  expect(prompt()).not.toContain("evidence");
  turn("claim", { meta });
  // The engine has answered since, and was reminded then.
  turn("corrected", { ...counted(1, "runtime_usage"), startedAt: Date.now() + 1 });
  expect(prompt()).not.toContain("evidence");
  // `owesNothing` wins even over a failed gate that gives a reason.
  turn("figures from a script", {
    meta: { evidenceGate: { ...passed, ok: false, reason: "c", owesNothing: true } },
  });
  expect(prompt()).not.toContain("evidence");
});

it("keeps a damaged file beside the new one, and removes both with the conversation", () => {
  // Cut-off JSON must not count as unreadable, since the change would then throw. It starts from
  // an empty summary, hence one turn, and the damaged content survives as the second file.
  write("session-summaries/s.json", '{"lastUserIntent": "ha');
  turn("one");
  expect([summary()?.turnCount, readdirSync(at("session-summaries")).length]).toEqual([1, 2]);
  clearSessionSummary("s");
  expect(readdirSync(at("session-summaries"))).toEqual([]);
});

it("knows of a compaction that a full disk refused, and writes it with the next change", () => {
  turn("one", counted(90_000, "runtime_usage"));
  // Set after the first turn, so that one reaches the disk and just the compaction's write fails.
  vi.spyOn(JsonDocument.prototype, "write").mockImplementationOnce(() => {
    throw new Error("ENOSPC");
  });
  const compaction = { runtime: "opencode", mode: "native", reason: "full", engineSessionId: "e" } as const;
  expect(() => markSessionCompacted("s", compaction)).toThrow("ENOSPC");
  // Served from memory: the store keeps the refused summary before it tries to write.
  expect(summary()).toMatchObject({ compactionCount: 1, retainedContextTokens: 0 });
  turn("two");
  // Read straight from the disk, because the store's own reader could still answer from memory.
  const stored: unknown = JSON.parse(readFileSync(at("session-summaries/s.json"), "utf8"));
  expect(stored).toMatchObject({ compactionCount: 1, lastUserIntent: "two" });
});
