/*
 * Checks when a conversation gets compacted, what one compaction tells and records, and which
 * facts reach the engine's memory file. The table asks both deciding functions about the same
 * summary, with no runtime involved. The later tests put a summary for session "s" in the store
 * and drive the runtime with a fake runner, so the stored summary is the state that links one step
 * to the next. Decisions and notices land in one list, which makes their order part of what is
 * checked.
 */
import { existsSync, readFileSync } from "node:fs";
import { describe, expect, it, vi } from "vitest";
import { useDataFolder } from "../../config/data-folder-fixture.ts";
import { fallbackSnapshot, normalizeSnapshot } from "../../store/index.ts";
import { markSessionCompacted, markSessionCompactionFailed } from "../summary/summary-marks.ts";
import { emptySummary, type SessionMemorySummary } from "../summary/summary-record.ts";
import { changeSessionSummary, readSessionSummary } from "../summary/summary-store.ts";
import { writeCompactionMemoryFile } from "./compaction-memory.ts";
import { ContextCompaction } from "./compaction-runtime.ts";
import { decideBackgroundCompaction, decidePreTurnCompaction } from "./decisions.ts";

const { at } = useDataFolder();
const capabilities = { nativeCompaction: true, manualSummarize: true };
const model = { providerID: "p", modelID: "m" };
const attempt = { runtime: "opencode", mode: "native", reason: "token_pressure" } as const;
/**
 * Times are taken back from the real clock, since the runtime tests have no fixed time to measure
 * the 20-minute pause against.
 */
const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
const store = (fields: Partial<SessionMemorySummary>) => changeSessionSummary("s", () => fields);

// The prompt adds 10,000 tokens before a turn, so 70,000 retained makes 80,000 and compacts, while
// 69,000 makes 79,000 and does not. After a turn nothing is added: 70,000 stays below the trigger
// and 80,000 reaches it. The turn rows sit on both sides of 24, and 47 turns with a compaction at
// 24 count as 23. The last two rows show that a recent compaction or failure wins over both
// reasons.
it.each([
  [{ retainedContextTokens: 70_000 }, "pre_turn_token_pressure", "below_threshold"],
  [{ retainedContextTokens: 69_000, turnCount: 23 }, "below_token_pressure", "below_threshold"],
  [
    { retainedContextTokens: 80_000, retainedContextTokenSource: "runtime_usage" },
    "pre_turn_token_pressure",
    "token_pressure",
  ],
  [{ turnCount: 24 }, "below_token_pressure", "long_session"],
  [
    { turnCount: 47, turnCountAtCompaction: 24, lastCompactedAt: minutesAgo(30) },
    "below_token_pressure",
    "below_threshold",
  ],
  [
    { retainedContextTokens: 99_000, lastCompactedAt: minutesAgo(10) },
    "recently_compacted",
    "recently_compacted",
  ],
  [
    { turnCount: 24, lastCompactionFailedAt: minutesAgo(5) },
    "recent_compaction_failure",
    "recent_compaction_failure",
  ],
])("with %j: %s before a turn, %s after it", (fields, before, after) => {
  // A living runner need not be startable: the two flags stand in the way only when both are
  // false.
  const runner = { alive: true, canStart: false, busy: false };
  const question = {
    capabilities,
    model,
    runner,
    summary: { ...emptySummary("s"), ...fields },
    now: Date.now(),
  };
  const prompt = { tokens: 10_000, source: "estimated_provider_fallback" } as const;
  expect(decidePreTurnCompaction(question, prompt).reason).toBe(before);
  expect(decideBackgroundCompaction(question).reason).toBe(after);
});

describe("a compaction", () => {
  function start(compactContext: () => Promise<boolean>, isAtRest = true) {
    // 90,000 tokens are enough for either decision to ask for compaction, so whatever stops one in
    // these tests is something other than size.
    store({ retainedContextTokens: 90_000 });
    // Decisions add their reason alone and notices add code and level, which keeps the two apart
    // in the shared list.
    const told: string[] = [];
    const runner = {
      spawnOptions: { model },
      isAlive: () => true,
      isBusy: () => false,
      compactContext: vi.fn(compactContext),
    };
    const runtime = new ContextCompaction(
      {
        emitDecision: (_, { reason }) => told.push(reason),
        emitNotice: (_, { code, level }) => told.push(`${code} ${level}`),
        findRunner: () => runner,
        isAtRest: () => isAtRest,
      },
      { capabilities },
    );
    const beforeTurn = () => runtime.maybeCompactBeforeTurn("s", runner, { text: "Hi", model: null }, null);
    return { runtime, runner, told, beforeTurn };
  }

  it("between turns is waited for by the next turn, which then needs none", async () => {
    // The executor of the promise runs at once, so this placeholder is replaced before anything
    // calls it. Holding the answer back keeps the compaction open for as long as the test needs.
    let answer: (compacted: boolean) => void = () => undefined;
    const engine = new Promise<boolean>((resolve) => {
      answer = resolve;
    });
    const { runtime, runner, told, beforeTurn } = start(() => engine);
    // Not awaited, because it cannot end before answer is called further down. Awaiting it here
    // would hang the test.
    void runtime.runBackgroundCompaction("s");
    expect(runtime.isCompacting("s")).toBe(true);
    // Started while the compaction is still open, so this turn has something to wait for.
    const next = beforeTurn();
    // The mark must be in the summary before the engine answers. The waiting turn decides after
    // that, and finds a compaction that is moments old.
    markSessionCompacted("s", { ...attempt, engineSessionId: "ses_1" });
    answer(true);
    await next;
    // The last reason belongs to the waiting turn. Had it decided before waiting, its reason would
    // stand ahead of the closing notice and would be about token pressure.
    expect(told).toEqual([
      "token_pressure",
      "compactBoundary progress",
      "compactBoundary info",
      "recently_compacted",
    ]);
    expect([runtime.isCompacting("s"), runner.compactContext.mock.calls.length]).toEqual([false, 1]);
  });

  it("notes the turn's character in the summary, and takes it out for a plain turn", async () => {
    const { runtime, runner, beforeTurn } = start(async () => true);
    const pins = { bindingVersion: 1, characterRevisionId: "ada", compatibilityProfile: "any" };
    const bound = normalizeSnapshot({
      ...fallbackSnapshot(),
      ...pins,
      mode: "character",
      snapshotStatus: "ready",
    });
    await runtime.maybeCompactBeforeTurn("s", runner, { text: "Hi", model: null }, bound);
    expect(readSessionSummary("s")?.characterWorlds).toMatchObject(pins);
    // This turn passes null for the snapshot, and the pins of the turn before must not outlive it.
    await beforeTurn();
    expect(readSessionSummary("s")?.characterWorlds).toBeNull();
  });

  it("does not begin under a turn that is on its way, nor when it is switched off", async () => {
    // With isAtRest false the background run ends without even emitting a decision, so the single
    // reason expected below comes from the turn.
    const { runtime, told, beforeTurn } = start(async () => true, false);
    await runtime.runBackgroundCompaction("s");
    // The capital letter is deliberate input: the switch is matched without regard to case.
    vi.stubEnv("TOVIX_OPENCODE_DISABLE_NATIVE_COMPACTION", "Yes");
    await beforeTurn();
    expect(told).toEqual(["unsupported_model_compaction"]);
  });

  it.each([
    ["compact_returned_false", async () => false],
    ["RangeError", () => Promise.reject(new RangeError("odd"))],
    [
      "TIMEOUT",
      async () => {
        // Here the failure is already recorded by the time false comes back. The count of 1 and
        // the code TIMEOUT below show that the runtime neither counts it again nor replaces its
        // code with compact_returned_false.
        markSessionCompactionFailed("s", { ...attempt, ...model, code: "TIMEOUT", error: "late" });
        return false;
      },
    ],
  ])(
    "that fails with %s is told, recorded once and not tried again at once",
    async (code, compactContext) => {
      const { told, beforeTurn } = start(compactContext);
      // A rejected engine call must also end in a plain result, so that the user's turn can go on.
      expect(await beforeTurn()).toMatchObject({ compacted: false });
      await beforeTurn();
      // The first two entries, the decision and the notice that compaction began, precede the
      // failure. The second turn adds only its reason for skipping.
      expect(told.slice(2)).toEqual(["compactFailed info", "recent_compaction_failure"]);
      expect(readSessionSummary("s")).toMatchObject({
        compactionFailureCount: 1,
        lastCompactionFailure: { code },
      });
    },
  );
});

it("hands the engine the facts that fit, and none that were taken back", () => {
  const file = at("opencode-compaction-memory/ses_1.json");
  const long = "x".repeat(900);
  const gap = { reason: "r".repeat(180), turnId: "", userIntent: "", assistantPreview: "", at: "" };
  store({
    pendingTask: long,
    lastUserIntent: long,
    lastAssistantResult: long,
    recentEvidenceGaps: [gap, gap],
    recentFiles: ["a"],
    characterWorlds: { mode: "character" },
  });
  // Joined to the memory folder, the second id would climb out of it and land at ses_2.json in the
  // data folder. The last check expects no file there.
  for (const id of ["ses_1", "../ses_2"]) writeCompactionMemoryFile("s", id);
  const { blocks } = JSON.parse(readFileSync(file, "utf8"));
  // No block carries the full 900 characters: the long texts come out at 407 each, beside one
  // short block of 41.
  expect(blocks.map((block: string) => block.length)).toEqual([41, 407, 407, 407]);
  // Session "other" has no facts stored here, so writing for the same engine session must remove
  // the file rather than leave the facts of "s" behind.
  writeCompactionMemoryFile("other", "ses_1");
  expect([existsSync(file), existsSync(at("ses_2.json"))]).toEqual([false, false]);
});
