import type { ProcessEffect } from "../../../shared/records/index.ts";
import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { DIRECTORY_EVENT_TYPES } from "./ownership.ts";
import { draft } from "./reduction.ts";
import type { HostEffect, RuntimeDraft, RuntimeDraftOf } from "./types.ts";

const COMPACT_FIELDS = ["sessionID", "messageID", "partID", "field", "status"] as const;

/**
 * The engine's event in short for the turn's process timeline, with a one-line label. Null for a piece of text:
 * it is no step of the work, and what is shown of it has an event of its own.
 */
export function processEvent(
  event: unknown,
  isSilent: boolean,
  effects: readonly HostEffect[],
  drafts: readonly RuntimeDraft[],
): RuntimeDraftOf<"process.event"> | null {
  const raw = fieldsOf(event);
  if (raw.type === "message.part.delta" || effects.some(isText)) return null;
  // A folder's first prompt brings some fifty of these, and every turn that runs there would store them all.
  if (isSilent && DIRECTORY_EVENT_TYPES.has(firstText(raw.type))) return null;
  return draft("process.event", {
    rawType: firstText(raw.type),
    rawSubtype: "",
    effects: effects.map(describeEffect),
    event: compactEvent(raw),
    handled: !effects.some((effect) => effect.kind === "unknown"),
    summary: summarize(effects, drafts) || (isSilent ? "" : firstText(raw.type)),
  });
}

const isText = ({ kind }: HostEffect) => kind === "assistant_text" || kind === "assistant_thinking";

function describeEffect(effect: HostEffect): ProcessEffect {
  const { requestId, id, toolName, text, input, stopReason }: Readonly<Record<string, unknown>> = effect;
  return {
    kind: effect.kind,
    id: firstText(requestId, id),
    name: firstText(toolName),
    text: firstText(text),
    input: input ?? null,
    result: null,
    stopReason: firstText(stopReason),
  };
}

function compactEvent(raw: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const properties = fieldsOf(raw.properties);
  const part = fieldsOf(properties.part);
  const compact: Record<string, unknown> = { type: firstText(raw.type), id: firstText(raw.id) };
  for (const field of COMPACT_FIELDS) if (properties[field]) compact[field] = properties[field];
  if (part.type) compact.partType = part.type;
  if (part.tool) compact.tool = part.tool;
  if (properties.error) compact.error = properties.error;
  return compact;
}

function summarize(effects: readonly HostEffect[], drafts: readonly RuntimeDraft[]): string {
  const effect = effects.find(({ kind }) => kind !== "usage");
  switch (effect?.kind) {
    case "status":
      return effect.text;
    case "permission":
      return effect.toolName;
    case "question":
      return "question";
  }
  const first = drafts[0];
  switch (first?.type) {
    case "tool.started":
      return first.payload.name;
    case "tool.done":
      return first.payload.id;
    case "todo.updated":
      return "todo";
  }
  return "";
}
