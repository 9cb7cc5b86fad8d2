import { TASK_RUN_EVENT_TYPES, TEXT_PIECE_EVENT_TYPES } from "../../../../shared/runtime-events/index.ts";
import { fieldsOf, type LooseRecord } from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { compactProcessEvent, compactSubagentEvent, compactToolCall, compactToolDone } from "./tools.ts";
import { compactTaskPayload, compactTerminal, compactUserMessage } from "./turns.ts";
import { asText, compactValue, DEFAULT_STRING_LIMIT } from "./values.ts";

type CompactPayload = (payload: LooseRecord) => LooseRecord;

/** Never cut: until its turn's row is written, the stored piece is the only copy of that text. */
const wholePiece: CompactPayload = ({ text }) => ({ text: asText(text) });

const COMPACT_BY_TYPE = new Map<string, CompactPayload>([
  ...TEXT_PIECE_EVENT_TYPES.map((type) => [type, wholePiece] as const),
  ["process.event", compactProcessEvent],
  ["subagent.event", compactSubagentEvent],
  ["tool.started", compactToolCall],
  ["tool.input.done", compactToolCall],
  ["tool.done", compactToolDone],
  ["user.committed", compactUserMessage],
  ["assistant.final", compactTerminal],
  ["turn.completed", compactTerminal],
  ["turn.failed", compactTerminal],
  ["turn.interrupted", compactTerminal],
  ["turn.stalled", compactTerminal],
  ["turn.dispatch_blocked", compactTerminal],
  ...TASK_RUN_EVENT_TYPES.map((type) => [type, compactTaskPayload] as const),
]);

const compactOther: CompactPayload = (payload) => fieldsOf(compactValue(payload, DEFAULT_STRING_LIMIT));

/**
 * The event as it is stored: the same record with a bounded payload, marked `persistenceCompact`.
 * The page and the turn projection work with the event as it was emitted; the given one is not changed.
 */
export function compactRuntimeEventForPersistence<Event>(event: Event): Event & { payload: LooseRecord };
export function compactRuntimeEventForPersistence(event: unknown): unknown {
  if (!isPlainRecord(event)) return event;
  const compact = COMPACT_BY_TYPE.get(String(event.type)) ?? compactOther;
  const payload = { ...compact(fieldsOf(event.payload)), persistenceCompact: true };
  return { ...event, payload: plainCopy(payload) };
}

/** Drops what JSON cannot hold, so that the caller sees what a later read will give. */
function plainCopy(payload: LooseRecord): LooseRecord {
  try {
    return fieldsOf(JSON.parse(JSON.stringify(payload)));
  } catch {
    return {};
  }
}
