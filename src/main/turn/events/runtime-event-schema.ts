/*
 * Completes a loosely typed draft into a runtime event and checks it against the contract.
 * `createRuntimeEvent` fills the gaps first and then runs `assertRuntimeEvent` on the result, so a
 * built event passes the same checks as one that is handed in whole. Neither answers with an error
 * value: the first broken rule throws.
 */
import { randomUUID } from "node:crypto";
import {
  RUNTIME_CONTRACT,
  type RuntimeEvent,
  type RuntimeEventType,
} from "../../../shared/runtime-events/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { KNOWN_TYPES, TURNLESS_TYPES } from "./event-types.ts";
import { assertRuntimePayload } from "./payload-contract.ts";

export const RUNTIME_EVENT_SCHEMA_VERSION = RUNTIME_CONTRACT.schemaVersion;

/**
 * Optional on an event. Creating one leaves out a value that isn't text, but the assertion throws
 * for it, null included.
 */
const CONTEXT_KEYS = ["ownerScope", "projectId", "taskId", "attemptId"] as const;

/** An event as its emitter describes it, not checked yet. */
export type RuntimeEventInput = { readonly [Field in keyof RuntimeEvent]?: unknown };

/** Fills in what an event may leave out. Throws with the first thing that is wrong with it. */
export function createRuntimeEvent(input: RuntimeEventInput): RuntimeEvent {
  const type = String(input.type ?? "");
  if (!type) throw new Error("RuntimeEvent type is required");
  if (!KNOWN_TYPES.has(type)) throw new Error(`Unknown RuntimeEvent type: ${type}`);
  const sessionId = String(input.sessionId ?? "");
  if (!sessionId) throw new Error(`RuntimeEvent ${type} requires sessionId`);
  // Only null and undefined become null. An empty string stays as it is, yet counts as no turn in
  // the next check.
  const turnId = input.turnId === null || input.turnId === undefined ? null : String(input.turnId);
  if (!turnId && !TURNLESS_TYPES.has(type)) throw new Error(`RuntimeEvent ${type} requires turnId`);
  // Wrong numbers are replaced, not refused: a `seq` of 1.5 becomes 0, and a `ts` of NaN becomes
  // the current time.
  const event: Record<string, unknown> = {
    schemaVersion: RUNTIME_EVENT_SCHEMA_VERSION,
    id: input.id || newEventId(),
    type,
    sessionId,
    turnId,
    seq: Number.isInteger(input.seq) ? input.seq : 0,
    ts: Number.isFinite(input.ts) ? input.ts : Date.now(),
    source: input.source || "runtime",
    payload: fieldsOf(input.payload),
  };
  for (const key of CONTEXT_KEYS) if (isText(input[key])) event[key] = input[key];
  // Still needed after the checks above: a given id may be a number, for example, and the payload
  // hasn't been looked at yet.
  assertRuntimeEvent(event);
  return event;
}

/**
 * A UUID that begins with the time (version 7). Ids are indexed in the store, where wholly random ones would each
 * change a page of their own.
 */
function newEventId(): string {
  // The time 1700000000000 is 18bcfe56800 in hex, padded to 018bcfe56800, so the id begins with
  // evt_018bcfe5-6800-7. Without the padding the cuts would shift. `slice(15)` drops the random
  // UUID's own first digits together with its version digit, and the 7 takes that place.
  const time = Date.now().toString(16).padStart(12, "0");
  return `evt_${time.slice(0, 8)}-${time.slice(8)}-7${randomUUID().slice(15)}`;
}

export function assertRuntimeEvent(event: unknown): asserts event is RuntimeEvent {
  if (!isPlainRecord(event)) throw new Error("Invalid RuntimeEvent");
  // A missing version counts as the current one; any other value must match exactly.
  const { type, payload, schemaVersion = RUNTIME_EVENT_SCHEMA_VERSION } = event;
  if (!isText(event.id)) throw new Error("RuntimeEvent id is required");
  if (!isText(type)) throw new Error("RuntimeEvent type is required");
  if (!isKnownType(type)) throw new Error(`Unknown RuntimeEvent type: ${type}`);
  if (!isText(event.sessionId)) throw new Error("RuntimeEvent sessionId is required");
  if (!Number.isInteger(event.seq)) throw new Error("RuntimeEvent seq must be an integer");
  if (!Number.isFinite(event.ts)) throw new Error("RuntimeEvent ts must be a timestamp");
  if (!isPlainRecord(payload)) throw new Error("RuntimeEvent payload must be an object");
  for (const key of CONTEXT_KEYS) {
    if (event[key] !== undefined && !isText(event[key]))
      throw new Error(`RuntimeEvent ${key} must be a non-empty string when present`);
  }
  if (schemaVersion !== RUNTIME_EVENT_SCHEMA_VERSION)
    throw new Error(`Unsupported RuntimeEvent schemaVersion: ${schemaVersion}`);
  if (!event.turnId && !TURNLESS_TYPES.has(type)) throw new Error(`RuntimeEvent ${type} requires turnId`);
  // Comes last, because the payload's rules depend on a type that is known by now.
  assertRuntimePayload(type, payload);
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

const isKnownType = (type: string): type is RuntimeEventType => KNOWN_TYPES.has(type);
