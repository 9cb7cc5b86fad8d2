import { z } from "zod";
import { assistantMembers, type RuntimeSnapshot } from "../../shared/channels/index.ts";
import type { ConversationMessage } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { fields, publish, serve, text } from "./serve.ts";

/* Never run: the type check fails as soon as one of these mistakes compiles. */

export function mistakesInChannels(channels: ShellChannels): void {
  const { cancelQueuedMessage, getFeatureFlags, onFocusSession, renameSession } = assistantMembers;
  serve(channels, cancelQueuedMessage, [fields({ sessionId: text, itemId: text })]);
  // @ts-expect-error The handler misses a field that the page sends.
  serve(channels, cancelQueuedMessage, [fields({ sessionId: text })]);
  // @ts-expect-error The handler reads a field that the page does not send.
  serve(channels, cancelQueuedMessage, [fields({ sessionId: text, itemId: text, itme: text })]);
  // @ts-expect-error The page sends a text.
  serve(channels, cancelQueuedMessage, [fields({ sessionId: text, itemId: z.number() })]);
  // @ts-expect-error The page sends two arguments.
  serve(channels, renameSession, [text]);
  // @ts-expect-error A misspelt field of an answer.
  serve(channels, getFeatureFlags, []).with(() => ({ stere: true }));
  // @ts-expect-error A misspelt field of a push.
  publish(channels, onFocusSession, { sesionId: "s" });
}

export function mistakesInRecords(
  event: RuntimeEvent,
  message: ConversationMessage,
  snapshot: RuntimeSnapshot,
): unknown[] {
  return [
    // @ts-expect-error Only the event's type tells which fields its payload has.
    event.payload.text,
    // @ts-expect-error A field of another type's payload.
    event.type === "turn.completed" && event.payload.text,
    // @ts-expect-error A misspelt field of a stored turn.
    message.record?.asistantText,
    // @ts-expect-error A misspelt field of its facts.
    message.meta?.outcomeUnkown,
    // @ts-expect-error A misspelt field of the running turn.
    snapshot.liveTurn?.question,
  ];
}
