/*
 * Reduces a runtime event to the frame that the phone may show, or to null when it is to hear
 * nothing. Frames are built from chosen fields, so a new payload member stays on the desktop until
 * it is added here.
 */
import { mediaAsNames } from "../../../shared/generated-media/index.ts";
import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import type { Frame } from "./frames.ts";

const MAX_TOOL_NAME = 60;

/** What the phone sees of a turn: words that the desktop shows too, never a tool's input or a file's content. */
export function mobileProjectionFrame(event: RuntimeEvent): Frame | null {
  const { type } = event;
  // Null survives JSON.stringify, whereas undefined would drop the member.
  const turnId = event.turnId ?? null;
  switch (event.type) {
    case "turn.started":
      return { type, turnId };
    case "assistant.delta":
      return event.payload.text ? { type, turnId, text: event.payload.text } : null;
    case "assistant.final":
      return event.payload.assistant ? { type, turnId, text: mediaAsNames(event.payload.assistant) } : null;
    case "tool.started": {
      const tool = (event.payload.name || event.payload.title)?.slice(0, MAX_TOOL_NAME);
      return tool ? { type, turnId, tool } : null;
    }
    case "turn.completed":
    case "turn.failed":
    case "turn.interrupted":
    case "turn.stalled":
      // Four endings share one type: "turn.stalled" arrives as "turn.ended" with status "stalled".
      return { type: "turn.ended", turnId, status: type.slice("turn.".length) };
    default:
      return null;
  }
}
