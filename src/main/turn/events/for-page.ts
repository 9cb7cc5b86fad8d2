import type { LooseRecord, RuntimeEvent } from "../../../shared/runtime-events/index.ts";

/**
 * An event as the page gets it. The engine's own events stay behind: each repeats what the event says, at the end
 * of a long answer several times over, and the page shows nothing of them.
 */
export function forPage(event: RuntimeEvent): RuntimeEvent {
  if (event.type === "process.event") return { ...event, payload: withoutRawEvent(event.payload) };
  const { record } = event.payload as { record?: LooseRecord | null };
  if (!Array.isArray(record?.processEvents)) return event;
  const processEvents = record.processEvents.map(withoutRawEvent);
  return { ...event, payload: { ...event.payload, record: { ...record, processEvents } } } as RuntimeEvent;
}

function withoutRawEvent<Payload extends object>(payload: Payload): Payload {
  if (!("rawEvent" in payload)) return payload;
  const { rawEvent: _left, ...rest } = payload;
  return rest as Payload;
}
