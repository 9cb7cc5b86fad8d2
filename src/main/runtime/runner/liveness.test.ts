/*
 * Checks on a fake clock when a turn counts as stalled, when it is left alone, and which notices
 * and health reports come meanwhile, then the texts that describe running tools. The harness hands
 * the liveness object callbacks over plain mutable state, so a test arms a timer, changes the
 * state or a mock, moves the clock and reads what was recorded. Timers have to be armed after the
 * fake clock is installed, which happens before each test of the first group.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { RuntimeDraft } from "../events/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { createOpencodeTurnLiveness } from "./liveness.ts";
import { compactProgressText, formatDuration, genericToolProgressDetail } from "./liveness-texts.ts";
import type { ActiveTool, HistoryAnswer, LivenessConfig, RunnerDonePayload } from "./types.ts";

const MINUTE = 60_000;

function tool(id: string, more: Partial<ActiveTool> = {}): ActiveTool {
  const startedAt = Date.now();
  return { id, name: "bash", input: {}, title: `Run ${id}`, startedAt, lastActivityAt: startedAt, ...more };
}

function startTurn(config: Partial<LivenessConfig> = {}) {
  // One object serves every getState call, so a test that changes it later is seen by the running
  // timers. The spaces around the output show that it is trimmed at the end.
  const state = { busy: true, turnSettled: false, collectedOutput: " so far ", pendingUserInput: false };
  const activeTools = new Map<string, ActiveTool>();
  const notices: unknown[] = [];
  // Engine stops, turn ends and server errors share one list, so that their order can be checked
  // too.
  const log: string[] = [];
  const ends: RunnerDonePayload[] = [];
  const checkHealth = vi.fn(async () => true);
  const recoverStalledFinal = vi.fn(async (): Promise<HistoryAnswer | null> => null);
  const hasKnownSubagents = vi.fn(() => false);
  const liveness = createOpencodeTurnLiveness({
    sessionId: "chat",
    activeTools,
    getState: () => state,
    // Timeouts are far apart, so that a test can tell by the moment which one fired; a test
    // overrides just the values that it is about.
    getConfig: () => ({
      responseTimeoutMs: 10 * MINUTE,
      activeToolLeaseMs: 20 * MINUTE,
      progressNoticeMs: 45_000,
      turnWatchdogMs: 0,
      healthProbeMs: 30_000,
      healthMaxFails: 3,
      ...config,
    }),
    getServer: () => ({ checkHealth }) as unknown as EngineSessionView,
    hasKnownSubagents,
    ingest: (drafts: readonly RuntimeDraft[]) => {
      for (const draft of drafts) if (draft.type === "engine.notice") notices.push(draft.payload.notice.code);
    },
    recoverStalledFinal,
    endEngineWork: () => log.push("engine stopped"),
    completeTurn: (payload) => {
      log.push("turn completed");
      // Ending the turn marks it as settled, so whatever asks for the state afterwards sees a
      // finished turn.
      state.turnSettled = true;
      ends.push(payload);
    },
    onServerError: (error) => log.push(error.message),
  });
  return {
    state,
    activeTools,
    notices,
    log,
    ends,
    checkHealth,
    recoverStalledFinal,
    hasKnownSubagents,
    liveness,
  };
}

describe("turn liveness", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it("stops the engine and ends a silent turn as stalled, with the text so far", async () => {
    const { liveness, log, ends } = startTurn();
    liveness.armResponseTimer();
    await vi.advanceTimersByTimeAsync(9 * MINUTE);
    // Arming again starts the ten minutes anew: the turn armed at minute 9 is still open at minute
    // 18 and ends at minute 19.
    liveness.armResponseTimer();
    await vi.advanceTimersByTimeAsync(9 * MINUTE);
    expect(ends).toEqual([]);
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(ends).toEqual([{ code: 0, output: "so far", stalled: true }]);
    expect(log).toEqual(["engine stopped", "turn completed"]);
  });

  it("completes a silent turn with the answer that the history holds", async () => {
    const { liveness, log, ends, recoverStalledFinal } = startTurn();
    recoverStalledFinal.mockResolvedValue({
      output: "All done.",
      engineMessageId: "msg_1",
      completed: true,
      completedAt: 1,
      createdAt: 1,
    });
    liveness.armResponseTimer();
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(ends).toMatchObject([{ output: "All done.", engineMessageId: "msg_1", recoveredFromStall: true }]);
    // An answer found in the history ends the turn without the engine being stopped, unlike a
    // stall.
    expect(log).toEqual(["turn completed"]);
  });

  it("leaves a turn alone that comes back to life while the history is read", async () => {
    const { liveness, log, recoverStalledFinal } = startTurn();
    recoverStalledFinal.mockImplementation(async () => {
      // Arming while the history is being read stands for new activity, so the null that follows
      // must not end the turn.
      liveness.armResponseTimer();
      return null;
    });
    liveness.armResponseTimer();
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(log).toEqual([]);
    expect(liveness.diagnostics().response).toBe(true);
  });

  it("waits for a silent tool until its lease is over", async () => {
    const { liveness, activeTools, notices, ends } = startTurn();
    activeTools.set("call", tool("call"));
    liveness.armResponseTimer();
    // At minute 20 the response timeout of ten minutes has long passed, yet the running tool holds
    // the turn open. The notice comes although only the response timer was armed.
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(ends).toEqual([]);
    expect(notices).toContain("toolProgress");
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(ends).toMatchObject([{ stalled: true }]);
    // Nothing in the harness removes tools, so the empty map shows that ending the turn clears it.
    expect(activeTools.size).toBe(0);
  });

  it("never ends a turn that waits for the user, not even at the hard cap", async () => {
    const { liveness, state, ends } = startTurn({ turnWatchdogMs: 30 * MINUTE });
    state.pendingUserInput = true;
    liveness.armResponseTimer();
    liveness.armProgressNoticeTimer();
    liveness.armTurnWatchdog();
    // Two hours are far beyond the response timeout and the cap of 30 minutes. Afterwards neither
    // the response nor the notice timer is armed.
    await vi.advanceTimersByTimeAsync(120 * MINUTE);
    expect(ends).toEqual([]);
    expect(liveness.diagnostics()).toMatchObject({ response: false, progressNotice: false });
  });

  it("ends a turn at the hard cap although it makes progress", async () => {
    const { liveness, ends } = startTurn({ turnWatchdogMs: 15 * MINUTE });
    liveness.armTurnWatchdog();
    liveness.armResponseTimer();
    await vi.advanceTimersByTimeAsync(9 * MINUTE);
    // Armed again at minute 9, the response timer would run out at minute 19, so the end at minute
    // 15 can only come from the cap.
    liveness.armResponseTimer();
    await vi.advanceTimersByTimeAsync(6 * MINUTE);
    expect(ends).toMatchObject([{ stalled: true }]);
  });

  it("sends notices in their own rhythm, none while a sub-agent works, and no tool text twice", async () => {
    const { liveness, notices, hasKnownSubagents, activeTools } = startTurn();
    liveness.armProgressNoticeTimer();
    await vi.advanceTimersByTimeAsync(40_000);
    // Unlike the response timer, this one is not put off by a second arming: the notice still
    // comes at 45 seconds, not at 85.
    liveness.armProgressNoticeTimer();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(notices).toEqual(["longWait"]);
    hasKnownSubagents.mockReturnValue(true);
    await vi.advanceTimersByTimeAsync(45_000);
    expect(notices).toEqual(["longWait"]);
    hasKnownSubagents.mockReturnValue(false);
    activeTools.set("call", tool("call"));
    // Two periods of 45 seconds give two notices. The skipped one did not stop the rhythm, since
    // nothing arms the timer again here.
    await vi.advanceTimersByTimeAsync(90_000);
    expect(notices).toEqual(["longWait", "toolProgress", "toolProgress"]);
  });

  it("reports the engine unreachable only after failed probes in a row", async () => {
    const { liveness, checkHealth, log } = startTurn();
    // A false reply and a rejection both count as failures, and the good third probe sets the
    // count back to zero.
    checkHealth
      .mockResolvedValueOnce(false)
      .mockRejectedValueOnce(new Error("refused"))
      .mockResolvedValueOnce(true)
      .mockResolvedValue(false);
    liveness.armHealthProbe();
    await vi.advanceTimersByTimeAsync(150_000);
    // With a probe every 30 seconds, five have run by now and only the last two failed in a row,
    // one short of the limit of three.
    expect(log).toEqual([]);
    await vi.advanceTimersByTimeAsync(300_000);
    expect(log).toEqual(["engine health check failed (wedged or unreachable)"]);
    // The sixth probe brings the report, and none follows in the rest of the five minutes.
    expect(checkHealth).toHaveBeenCalledTimes(6);
  });
});

describe("progress texts", () => {
  it.each([
    [0, "0s"],
    [61_000, "1m 1s"],
    [120_000, "2m"],
    [3_660_000, "1h 1m"],
    [7_259_000, "2h"],
  ])("%d ms is %s", (ms, text) => {
    // Parts that are zero are dropped, and so is anything below the second unit: 7,259 seconds are
    // 2 hours, 0 minutes and 59 seconds, told as "2h".
    expect(formatDuration(ms)).toBe(text);
  });

  it("names the tool that moved last", () => {
    const build = { ...tool("a"), title: "Build\n  the site", startedAt: 1_000, lastActivityAt: 60_000 };
    const search = { ...tool("b"), startedAt: 2_000, lastActivityAt: 30_000 };
    // One second of silence is below the limit of ten, so the tool counts as active; the line
    // break in its title becomes a single space.
    expect(genericToolProgressDetail([build], 61_000)).toBe("Build the site 正在运行 · 已运行 1m · 仍有活动");
    // The build moved at 60 seconds and the search at 30, so the build is named although it stands
    // second. Its 11 seconds of silence are now past the limit.
    expect(genericToolProgressDetail([search, build], 71_000)).toBe(
      "2 个工具运行中 · 当前：Build the site · 已运行 1m 10s · 最近活动 11s 前",
    );
    expect(genericToolProgressDetail([], 0)).toBe("");
    expect(compactProgressText("x".repeat(97))).toHaveLength(96);
  });
});
