import type { EngineNotice, ProcessEventPayload, TimelineTarget } from "../records/index.ts";

/** Names that the engine and the host use among themselves: they say nothing to a person. */
const INTERNAL_ACTIVITY_LABELS: ReadonlySet<string> = new Set([
  "system_notice",
  "engine_notice",
  "assistant_text",
  "assistant_thinking",
  "assistant_tool_use",
  "stream_tool_start",
  "tool_result",
  "turn_result",
  "runtime_error",
  "protocol_warning",
  "unknown_runtime_event",
  "unknown_control_request",
  "runtime event",
  "messageDelta",
  "tool use",
  "tool result",
  "turn result",
  "assistant text",
  "thinking",
]);

/** "tool_result", or the type of an engine's event: "message.part.updated". */
const NAME_IN_CODE = /^[a-z][a-z0-9]*(?:[_.][a-z0-9]+)+$/;

const GENERIC_STATUS = "requesting";

/** Their details change with every step and would make the label flicker. */
const TASK_NOTICE_CODES: ReadonlySet<unknown> = new Set([
  "taskProgress",
  "taskStarted",
  "taskCompleted",
  "thinkingProgress",
]);

export function isInternalActivityLabel(text: string): boolean {
  const label = text.trim();
  const lower = label.toLowerCase();
  return (
    !label ||
    INTERNAL_ACTIVITY_LABELS.has(label) ||
    INTERNAL_ACTIVITY_LABELS.has(lower) ||
    NAME_IN_CODE.test(lower)
  );
}

export function isMeaningfulActivityLabel(text: string): boolean {
  return text.trim().toLowerCase() !== GENERIC_STATUS && !isInternalActivityLabel(text);
}

/** What says nothing to a person leaves the label as it was. */
export function setActivityLabel(target: TimelineTarget, label: string): void {
  if (isMeaningfulActivityLabel(label)) target.activityLabel = label.trim();
}

/** What the engine is at, told by one of its events; "" when the event doesn't say. */
export function activityFromProcessPayload(payload: Partial<ProcessEventPayload>): string {
  const { event = {} } = payload;
  const fromStatus =
    payload.rawSubtype === "status" || event.status !== undefined ? meaningful(event.status) : "";
  return (
    fromStatus ||
    firstNoticeDetail(payload.actions) ||
    meaningful(Object.hasOwn(event, "message") ? event.message : payload.summary)
  );
}

/** Of all notices only a repeated request to the model becomes the label. */
export function activityFromEngineNotice(notice: EngineNotice | null | undefined): string {
  return notice?.code === "apiRetry" ? (notice.detail ?? "").trim() : "";
}

function firstNoticeDetail(actions: ProcessEventPayload["actions"] = []): string {
  for (const { notice } of actions) {
    const label = TASK_NOTICE_CODES.has(notice?.code) ? "" : meaningful(notice?.detail);
    if (label) return label;
  }
  return "";
}

const meaningful = (value: unknown): string =>
  typeof value === "string" && isMeaningfulActivityLabel(value) ? value.trim() : "";
