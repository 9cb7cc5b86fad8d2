/*
 * Turns loose values into events with every field filled in, and moves them to and from lines of
 * JSON. Writing and reading pass through the same normalizer, so both apply the same defaults. A
 * blank type is refused, while an unusable cursor or payload is replaced.
 */
import { PROTOCOL_VERSION } from "../shared/control/index.ts";
import { isPlainRecord } from "../shared/values/index.ts";
import { SdkError } from "./errors.ts";
import type { SdkRuntimeEvent } from "./types.ts";

const invalid = (why: string) => new SdkError("TOVIX_SDK_EVENT_INVALID", why);

/**
 * Takes numeric text too: "5" gives 5, and "?" the fallback. Null and "" convert to 0, so they
 * don't reach it.
 */
export const finiteOr = (value: unknown, fallback: number): number =>
  Number.isFinite(Number(value)) ? Number(value) : fallback;

export function normalizeRuntimeEvent(event: unknown, fallbackCursor = 0): SdkRuntimeEvent {
  if (!isPlainRecord(event)) throw invalid("an event is an object");
  const type = String(event.type ?? "");
  if (!type.trim()) throw invalid("an event has a type");
  const { payload } = event;
  return {
    protocolVersion: PROTOCOL_VERSION,
    cursor: finiteOr(event.cursor, fallbackCursor),
    type,
    sessionId: String(event.sessionId || ""),
    turnId: String(event.turnId || ""),
    taskRunId: String(event.taskRunId || ""),
    ts: finiteOr(event.ts, Date.now()),
    payload: typeof payload === "object" && payload !== null ? (payload as SdkRuntimeEvent["payload"]) : {},
  };
}

export function encodeRuntimeEvent(event: unknown): string {
  // JSON escapes line breaks inside strings, so an event takes exactly one line.
  return `${JSON.stringify(normalizeRuntimeEvent(event))}\n`;
}

export function decodeRuntimeEventLine(line: string): SdkRuntimeEvent {
  let parsed: unknown;
  try {
    parsed = JSON.parse(line.trim());
  } catch {
    throw invalid("a line is not JSON");
  }
  return normalizeRuntimeEvent(parsed);
}
