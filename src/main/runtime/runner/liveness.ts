/*
 * Tells the user when a turn takes long, and ends one that falls silent or outlasts its budget.
 * Silence, progress notices, the total time and the engine's health each have their own timer,
 * whose callback first asks the state whether the turn still runs. Silence is forgiven while an
 * active tool holds its lease; otherwise it leads to forceEndTurn, as the time budget does, which
 * looks for a finished answer in the history before it stops the engine's work. The map of active
 * tools belongs to the caller, but expired ones are deleted from it here.
 */
import type { EngineNotice } from "../../../shared/records/index.ts";
import { getLogger } from "../../base/index.ts";
import { failureText } from "./background.ts";
import { genericToolProgressDetail, lastActivityOf } from "./liveness-texts.ts";
import type { ActiveTool, TurnLiveness, TurnLivenessOptions } from "./types.ts";

const log = getLogger("opencode-turn-liveness");

/**
 * Watches whether a running turn still lives. Progress itself is judged elsewhere: whoever sees some arms the
 * response timer again.
 */
export function createOpencodeTurnLiveness(options: TurnLivenessOptions): TurnLiveness {
  const now = options.now ?? Date.now;
  const response = createTimer(options);
  const progressNotice = createTimer(options);
  const turnWatchdog = createTimer(options);
  const health = createTimer(options);
  // The detail told last. The same text is not sent twice in a row until resetProgressNotice
  // empties this.
  let lastToolProgress = "";
  /** Each arming of the health probe begins a new series; an answer to an older one no longer counts. */
  let probeSeries = 0;

  const isRunning = () => {
    const { busy, turnSettled } = options.getState();
    return busy && !turnSettled;
  };

  // With a lease of 60,000 ms, a tool last active 60,000 ms ago still holds it, and one at 60,001
  // ms doesn't. A lease of zero or less never ends, nor does that of a tool without a known
  // activity.
  function hasLease(tool: ActiveTool): boolean {
    const { activeToolLeaseMs } = options.getConfig();
    const lastActivity = lastActivityOf(tool);
    return activeToolLeaseMs <= 0 || !lastActivity || now() - lastActivity <= activeToolLeaseMs;
  }

  /** Forgets the tools whose lease is over. */
  function hasActiveToolLease(): boolean {
    // A Map may lose the current entry while it is walked. Entries without an id go too, but
    // without a warning.
    for (const [callId, tool] of options.activeTools) {
      if (tool.id && hasLease(tool)) continue;
      options.activeTools.delete(callId);
      if (!tool.id) continue;
      log.warn("opencode active tool lease expired", {
        sessionId: options.sessionId,
        tool: tool.name,
        callId,
        idleMs: now() - lastActivityOf(tool),
      });
    }
    return options.activeTools.size > 0;
  }

  function notify(notice: EngineNotice): void {
    options.ingest([
      {
        type: "engine.notice",
        source: "opencode",
        payload: { notice: { level: "progress", panel: true, replace: true, ...notice } },
      },
    ]);
  }

  /** False when no tool runs. */
  function emitGenericToolProgressNotice(): boolean {
    const running = [...options.activeTools.values()].filter((tool) => tool.id && hasLease(tool));
    const detail = genericToolProgressDetail(running, now());
    if (!detail) return false;
    // An unchanged detail is not sent again, yet the result stays true, so that emitLongWaitNotice
    // doesn't send its general notice instead.
    if (detail !== lastToolProgress) {
      lastToolProgress = detail;
      notify({ code: "toolProgress", replacesCode: "genericToolProgress", detail });
    }
    return true;
  }

  function armResponseTimer(): void {
    response.clear();
    if (isRunning()) response.arm(options.getConfig().responseTimeoutMs, onSilence);
  }

  function onSilence(): void {
    if (!isRunning()) return;
    if (!hasActiveToolLease()) {
      // An event that arrives while the history is read proves the engine alive and arms the timer again.
      void forceEndTurn("no progress for the no-progress window", () => !response.isArmed());
      return;
    }
    log.info("opencode no-progress window extended for active tool", {
      sessionId: options.sessionId,
      activeTools: options.activeTools.size,
    });
    emitGenericToolProgressNotice();
    armProgressNoticeTimer();
    armResponseTimer();
  }

  /** The heartbeat keeps its own rhythm: a turn that streams without pause still gets its notices. */
  function armProgressNoticeTimer(reset: boolean | { readonly reset?: boolean } = false): void {
    if (typeof reset === "boolean" ? reset : reset.reset) progressNotice.clear();
    // Without a reset, a wait under way keeps its end, so frequent calls can't push the notice
    // back.
    if (progressNotice.isArmed() || !isRunning()) return;
    progressNotice.arm(options.getConfig().progressNoticeMs, emitLongWaitNotice);
  }

  function emitLongWaitNotice(): void {
    if (!isRunning()) return;
    // Slow sub-agents are told of by whoever shows them.
    const isTold = options.hasKnownSubagents() || options.getState().awaitsRetry;
    if (!isTold && !emitGenericToolProgressNotice()) {
      notify({ code: "longWait", replacesCode: "longWait" });
    }
    armProgressNoticeTimer();
  }

  async function forceEndTurn(reason: string, stillDue: () => boolean = () => true): Promise<void> {
    const { sessionId } = options;
    if (!isRunning()) return;
    // A turn that waits for the user is not ended. Its timers stay off until somebody arms them
    // again, while the health probe goes on.
    if (options.getState().pendingUserInput) {
      log.info("opencode turn is waiting for user input; watchdog paused", { sessionId, reason });
      response.clear();
      progressNotice.clear();
      turnWatchdog.clear();
      return;
    }
    log.warn("opencode turn force-ended: %s", reason, { sessionId });
    const answer = await options.recoverStalledFinal().catch((error: unknown) => {
      log.warn("opencode stalled history sync failed: %s", failureText(error));
      return null;
    });
    // Reading the history takes time, in which the turn may have ended, asked the user something
    // or, after a silence, shown progress. So everything is asked once more.
    if (!isRunning() || options.getState().pendingUserInput || !stillDue()) return;
    if (answer?.output) {
      options.completeTurn({
        code: 0,
        output: answer.output,
        interrupted: false,
        engineMessageId: answer.engineMessageId,
        resultFromOfficialHistory: true,
        recoveredFromStall: true,
      });
      return;
    }
    // Without a recovered answer the engine is stopped first, and the turn then ends with the text
    // collected so far.
    options.endEngineWork();
    options.completeTurn({ code: 0, output: options.getState().collectedOutput.trim(), stalled: true });
  }

  // Each probe arms the next one and hands on the failures in a row. With healthMaxFails at 3, two
  // failures and a success lead back to 0; three failures report the error, and no further probe
  // follows.
  function scheduleHealthProbe(series: number, fails: number): void {
    health.arm(options.getConfig().healthProbeMs, async () => {
      const server = options.getServer();
      if (!isRunning()) return;
      // Without a view the engine is still starting, which has time limits of its own.
      const healthy = !server || (await server.checkHealth().catch(() => false));
      if (series !== probeSeries || !isRunning()) return;
      const failsNow = healthy || !options.getServer() ? 0 : fails + 1;
      if (failsNow === 0 || failsNow < options.getConfig().healthMaxFails) {
        scheduleHealthProbe(series, failsNow);
        return;
      }
      log.warn("opencode health probe failed %d× — engine wedged/unreachable", failsNow);
      options.onServerError(new Error("engine health check failed (wedged or unreachable)"));
    });
  }

  function clearHealthProbe(): void {
    // Clearing the timer can't stop a check that already awaits its answer; the new number makes
    // that answer count for nothing.
    probeSeries += 1;
    health.clear();
  }

  return {
    armResponseTimer,
    clearResponseTimer: response.clear,
    armProgressNoticeTimer,
    clearProgressNoticeTimer: progressNotice.clear,

    armTurnWatchdog() {
      turnWatchdog.clear();
      const { turnWatchdogMs } = options.getConfig();
      if (turnWatchdogMs <= 0 || !isRunning()) return;
      // No stillDue is given here: progress made while the history is read doesn't save a turn
      // that is over its budget.
      turnWatchdog.arm(turnWatchdogMs, () => void forceEndTurn("turn exceeded the maximum time budget"));
    },
    clearTurnWatchdog: turnWatchdog.clear,

    armHealthProbe() {
      clearHealthProbe();
      if (isRunning()) scheduleHealthProbe(probeSeries, 0);
    },
    clearHealthProbe,

    resetProgressNotice() {
      lastToolProgress = "";
    },

    diagnostics: () => ({
      response: response.isArmed(),
      progressNotice: progressNotice.isArmed(),
      health: health.isArmed(),
    }),
  };
}

/** One wait at a time, which doesn't keep the process alive. */
function createTimer(options: Pick<TurnLivenessOptions, "setTimeout" | "clearTimeout">) {
  const start = options.setTimeout ?? setTimeout;
  const stop = options.clearTimeout ?? clearTimeout;
  let handle: NodeJS.Timeout | null = null;
  // Needs no `this`, so it can be handed out by itself, as clearResponseTimer is.
  const clear = () => {
    if (handle) stop(handle);
    handle = null;
  };
  return {
    clear,
    isArmed: () => handle !== null,
    arm(delayMs: number, action: () => void) {
      clear();
      handle = start(() => {
        // Emptied before the action runs, since the action may arm this timer again. Emptied
        // afterwards, the new handle would be lost, and isArmed would deny a wait under way.
        handle = null;
        action();
      }, delayMs);
      handle.unref();
    },
  };
}
