/*
 * Measures on a timer how late the main loop runs and how long the page has been silent, and takes
 * in the delays that the page reports itself. Each anomaly becomes a record with facts about the
 * process, which is held in a short list in memory, handed to a writer and logged.
 * `createWatchdog` holds the state and the rules and has no timer of its own; `startAppWatchdog`
 * adds the timer and the page's channels. The watchdog started last is also kept in a module
 * variable, so that support reports can read it without a reference.
 */
import { appendFileSync, mkdirSync } from "node:fs";
import { EOL } from "node:os";
import path from "node:path";
import { assistantMembers, type WatchdogSnapshot } from "../../shared/channels/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { errorMessage, getLogger, type Logger } from "../base/index.ts";
import { serve } from "../channels/index.ts";
import { userDataPath } from "../config/index.ts";

export const DEFAULT_TICK_MS = 1000;
/** The silence of the page that counts as stale, and the delay it reports that counts as a stall. */
export const DEFAULT_RENDERER_STALE_MS = 10_000;
/**
 * Counts the delay beyond the tick, and is also the least time between two records of it.
 */
export const DEFAULT_MAIN_LAG_MS = 2000;
/**
 * Bounds only the list in memory; the diagnostics file is not trimmed here.
 */
const MAX_RECENT = 20;

type MemoryFigures = Pick<NodeJS.MemoryUsage, "rss" | "heapUsed" | "heapTotal" | "external">;

/**
 * `kind` decides which figures a record carries.
 */
type Anomaly =
  | { kind: "main_event_loop_lag"; lagMs: number }
  | { kind: "renderer_heartbeat_stale"; staleMs: number; rendererSeq: number; lastRendererLagMs: number }
  | { kind: "renderer_event_loop_lag"; rendererLagMs: number; rendererSeq: number; visibilityState: string };

export type WatchdogRecord = Anomaly & {
  at: string;
  platform: string;
  arch: string;
  pid: number;
  uptimeSec: number;
  memory: MemoryFigures | null;
};

/**
 * The three omitted fields concern the conversation, of which the watchdog knows nothing;
 * `startAppWatchdog` adds them to the page's answer.
 */
export type WatchdogReadings = Omit<WatchdogSnapshot, "activeSessionId" | "activeProjectId" | "engine"> & {
  ok: true;
  memory: MemoryFigures | null;
  recent: WatchdogRecord[];
};

export interface WatchdogOptions {
  now?: () => number;
  logger?: Pick<Logger, "info" | "warn">;
  tickMs?: number;
  rendererStaleMs?: number;
  mainLagMs?: number;
  /** Keeps a record for support; it may throw. */
  appendRecord?: (record: WatchdogRecord) => void;
}

export interface WatchdogContext {
  channels: Pick<ShellChannels, "handle" | "receive">;
  activeConversation(): { sessionId: string; projectId: string | null } | null;
  /** What the conversation's runner tells of itself, or null without one. */
  engineDiagnostics(sessionId: string): WatchdogSnapshot["engine"] | undefined;
}

export type Watchdog = ReturnType<typeof createWatchdog>;

/** Notices a main loop that stalls and a page that stalls or falls silent, and keeps a trace of it. */
export function createWatchdog(options: WatchdogOptions = {}) {
  const now = options.now ?? Date.now;
  const logger = options.logger ?? getLogger("app-watchdog");
  // With `||` a limit of 0 also falls back to the default; a timer of 0 ms would run without
  // pause.
  const tickMs = options.tickMs || DEFAULT_TICK_MS;
  const rendererStaleMs = options.rendererStaleMs || DEFAULT_RENDERER_STALE_MS;
  const mainLagMs = options.mainLagMs || DEFAULT_MAIN_LAG_MS;
  const appendRecord = options.appendRecord ?? appendToDiagnosticsFile;

  const startedAt = now();
  // The first tick is measured from the creation. Negative infinity as the time of the last record
  // lets the first anomaly through whatever the clock says.
  const state = {
    startedAt,
    lastTickAt: startedAt,
    lastHeartbeatAt: null as number | null,
    rendererSeq: 0,
    rendererLagMs: 0,
    staleRecordedAt: Number.NEGATIVE_INFINITY,
    lagRecordedAt: Number.NEGATIVE_INFINITY,
    recent: [] as WatchdogRecord[],
  };

  // The payload comes from the page as unknown, so each field is checked before use.
  function receiveRendererHeartbeat(payload: unknown): void {
    const { seq, rendererLagMs, visibilityState } = fieldsOf(payload);
    state.lastHeartbeatAt = now();
    // A missing or zero number is replaced by counting on: after 7 comes 8.
    state.rendererSeq = nonZeroNumber(seq) ?? state.rendererSeq + 1;
    state.rendererLagMs = nonZeroNumber(rendererLagMs) ?? 0;
    // At the default limit 9999 is passed over and 10,000 is noted. No spacing applies here: each
    // heartbeat that reports such a delay makes a record.
    if (state.rendererLagMs < rendererStaleMs) return;
    emit({
      kind: "renderer_event_loop_lag",
      rendererLagMs: Math.round(state.rendererLagMs),
      rendererSeq: state.rendererSeq,
      visibilityState: typeof visibilityState === "string" ? visibilityState.slice(0, 40) : "",
    });
  }

  /** A page that never reported is still loading, not stale. */
  function checkRendererHeartbeat(): void {
    if (state.lastHeartbeatAt === null) return;
    const time = now();
    const staleMs = time - state.lastHeartbeatAt;
    // The first condition asks for enough silence, the second spaces the records: with checks each
    // second after a last heartbeat at 0, they come at 10 s and 20 s. A heartbeat need not reset
    // the spacing, because a new silence lasts as long before it counts.
    if (staleMs < rendererStaleMs || time - state.staleRecordedAt < rendererStaleMs) return;
    state.staleRecordedAt = time;
    emit({
      kind: "renderer_heartbeat_stale",
      staleMs: Math.round(staleMs),
      rendererSeq: state.rendererSeq,
      lastRendererLagMs: Math.round(state.rendererLagMs),
    });
  }

  /** The timer's own delay is the measure: nothing on this loop could have run any earlier. */
  function checkMainLoop(): void {
    const time = now();
    // A tick that comes 6000 ms after the one before, where 1000 were due, gives a lag of 5000.
    // One that comes early gives a negative figure, which stays below the limit.
    const lagMs = time - state.lastTickAt - tickMs;
    // Set before the return below, so that each tick measures its own gap only; otherwise small
    // delays would add up to a false stall.
    state.lastTickAt = time;
    if (lagMs < mainLagMs || time - state.lagRecordedAt < mainLagMs) return;
    state.lagRecordedAt = time;
    emit({ kind: "main_event_loop_lag", lagMs: Math.round(lagMs) });
  }

  // The record goes into memory before it is written, so a failing disk costs only the line in the
  // file.
  function emit(anomaly: Anomaly): void {
    const { kind, ...details } = anomaly;
    // The cast is needed because taking `kind` out of the anomaly loses its tie to the other
    // fields for the type checker.
    const record = { kind, ...processFacts(now()), ...details } as WatchdogRecord;
    state.recent.push(record);
    if (state.recent.length > MAX_RECENT) state.recent.shift();
    // Both the timer and the heartbeat handler come through here, and a writer that throws must
    // not break either.
    try {
      appendRecord(record);
    } catch (error) {
      logger.warn("failed to write watchdog record: %s", errorMessage(error));
    }
    if (record.kind === "main_event_loop_lag") logger.warn("main event loop lag %dms", record.lagMs);
    else if (record.kind === "renderer_heartbeat_stale")
      logger.warn("renderer heartbeat stale %dms", record.staleMs);
    else logger.info("%s %j", record.kind, record);
  }

  // The list is copied, so a caller's snapshot does not grow with later records; the records in it
  // are shared.
  function snapshot(): WatchdogReadings {
    const { lastHeartbeatAt } = state;
    return {
      ok: true,
      startedAt: isoTime(state.startedAt),
      lastRendererHeartbeatAt: lastHeartbeatAt === null ? null : isoTime(lastHeartbeatAt),
      rendererSeq: state.rendererSeq,
      rendererLagMs: Math.round(state.rendererLagMs),
      memory: memoryFigures(),
      recent: [...state.recent],
    };
  }

  return {
    state,
    limits: { tickMs, rendererStaleMs, mainLagMs },
    receiveRendererHeartbeat,
    checkRendererHeartbeat,
    checkMainLoop,
    snapshot,
  };
}

/**
 * Set by the latest start and cleared by that watchdog's own stop.
 */
let running: Watchdog | null = null;

export function startAppWatchdog(
  context: WatchdogContext,
  options: WatchdogOptions = {},
): { watchdog: Watchdog; stop(): void } {
  // Settled here so that the start message and the watchdog use the same logger.
  const logger = options.logger ?? getLogger("app-watchdog");
  const watchdog = createWatchdog({ ...options, logger });
  const { tickMs, rendererStaleMs, mainLagMs } = watchdog.limits;
  running = watchdog;

  context.channels.receive(assistantMembers.sendRendererHeartbeat.channel, (payload) =>
    watchdog.receiveRendererHeartbeat(payload),
  );
  // The conversation is looked up at each request. Without one, the engine is not asked and all
  // three fields are null.
  serve(context.channels, assistantMembers.getWatchdogSnapshot, []).with(() => {
    const active = context.activeConversation();
    return {
      ...watchdog.snapshot(),
      activeSessionId: active?.sessionId ?? null,
      activeProjectId: active?.projectId ?? null,
      engine: active ? (context.engineDiagnostics(active.sessionId) ?? null) : null,
    };
  });

  // One timer serves both checks, so a loop blocked for 12 s can yield two records on the same
  // tick: a lag of 11 s and a page silent for 12 s or more.
  const timer = setInterval(() => {
    watchdog.checkMainLoop();
    watchdog.checkRendererHeartbeat();
  }, tickMs);
  // The timer alone must not keep the process alive.
  timer.unref();
  logger.info(
    "watchdog started (tick=%dms rendererStale=%dms mainLag=%dms)",
    tickMs,
    rendererStaleMs,
    mainLagMs,
  );

  return {
    watchdog,
    stop() {
      clearInterval(timer);
      // A watchdog started later may have taken the place; stopping the older one leaves it there.
      if (running === watchdog) running = null;
    },
  };
}

/** For support reports, which must come about whatever state the application is in. */
export function getLastWatchdogSnapshot(): WatchdogReadings | null {
  // Null stands both for no running watchdog and for a snapshot that failed.
  try {
    return running?.snapshot() ?? null;
  } catch {
    return null;
  }
}

/**
 * Written synchronously, so lines stand in the order of the anomalies. JSON escapes line breaks
 * within strings, which keeps each record on one line. Errors go up to `emit`, which logs them.
 */
function appendToDiagnosticsFile(record: WatchdogRecord): void {
  const file = userDataPath("diagnostics", "watchdog.jsonl");
  mkdirSync(path.dirname(file), { recursive: true });
  appendFileSync(file, `${JSON.stringify(record)}${EOL}`);
}

function processFacts(time: number) {
  return {
    at: isoTime(time),
    platform: process.platform,
    arch: process.arch,
    pid: process.pid,
    uptimeSec: Math.round(process.uptime()),
    memory: memoryFigures(),
  };
}

/**
 * Null instead of an error, so that a record or snapshot still comes about without the figures.
 */
function memoryFigures(): MemoryFigures | null {
  try {
    const { rss, heapUsed, heapTotal, external } = process.memoryUsage();
    return { rss, heapUsed, heapTotal, external };
  } catch {
    return null;
  }
}

/**
 * Turns 0, NaN, infinities and other types into undefined, so that callers can supply their
 * fallback with `??`. Negative numbers pass.
 */
function nonZeroNumber(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value !== 0 ? value : undefined;
}

function isoTime(time: number): string {
  return new Date(time).toISOString();
}
