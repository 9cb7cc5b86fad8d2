import { isPlainRecord, type LooseRecord } from "../values/index.ts";

export const HOOK_BRIDGE_PATH = "/v1/hooks/execute";
export const MAX_HOOK_BODY_BYTES = 512 * 1024;
/** The longest text that a hook is shown, and the most context that hooks may add. */
export const MAX_HOOK_TEXT = 4000;

/** The events that happen inside the engine. */
export const BRIDGED_EVENTS = ["tool.before", "tool.after", "tool.failed", "compaction.before"] as const;
export type BridgedEvent = (typeof BRIDGED_EVENTS)[number];

export interface HookBridgeRequest {
  readonly event: BridgedEvent;
  readonly engineSessionId: string;
  readonly tool: string;
  readonly args: unknown;
  readonly output: unknown;
  /** The plug-in has cut `args` or `output`. */
  readonly truncated?: true;
}

/** Begins the error of a tool call that a hook denied. */
export const HOOK_DENIED = "PUBLIC_HOOK_DENIED: ";
/** Ends that error when the denial came after the call, so that the model does not make the call again. */
export const CALL_WAS_MADE = "\nThe call itself was carried out; only its result is withheld.";

const MAX_DEPTH = 9;
const MAX_ENTRIES = 100;
const SECRET_NAME = /token|secret|password|authorization|api[-_]?key|cookie/i;

function redact(value: unknown, depth: number, noteCut: () => void): unknown {
  if (depth >= MAX_DEPTH) {
    noteCut();
    return "[TRUNCATED]";
  }
  if (typeof value === "string" && value.length > MAX_HOOK_TEXT) {
    noteCut();
    return `${value.slice(0, MAX_HOOK_TEXT)}...[TRUNCATED]`;
  }
  const first = <Entry>(entries: readonly Entry[]) => {
    if (entries.length > MAX_ENTRIES) noteCut();
    return entries.slice(0, MAX_ENTRIES);
  };
  if (Array.isArray(value)) return first(value).map((entry) => redact(entry, depth + 1, noteCut));
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(
    first(Object.entries(value)).map(([name, member]) => [
      name,
      SECRET_NAME.test(name) ? "[REDACTED]" : redact(member, depth + 1, noteCut),
    ]),
  );
}

/** A bounded copy in which members with the name of a secret are masked. */
export function redactHookValue(value: LooseRecord): LooseRecord {
  return redact(value, 0, () => undefined) as LooseRecord;
}

/** The same, with `truncated` when anything was cut: a command could hide its harmful end behind padding. */
export function redactHookPayload(payload: LooseRecord): LooseRecord {
  let isCut = false;
  const redacted = redact(payload, 0, () => {
    isCut = true;
  }) as LooseRecord;
  return isCut ? { ...redacted, truncated: true } : redacted;
}
