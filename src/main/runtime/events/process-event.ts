import { draft } from "./reduction.ts";
import type { HostEffect, RuntimeDraft, RuntimeDraftOf } from "./types.ts";
import { firstText, recordOf } from "./values.ts";

const COMPACT_FIELDS = ["sessionID", "messageID", "partID", "field", "status"] as const;

/** The raw event for the turn's process timeline, with a one-line label. */
export function processEvent(
  event: unknown,
  isSilent: boolean,
  effects: readonly HostEffect[],
  drafts: readonly RuntimeDraft[],
): RuntimeDraftOf<"process.event"> {
  const raw = recordOf(event);
  return draft("process.event", {
    rawType: firstText(raw.type),
    rawSubtype: "",
    effects: effects.map(describeEffect),
    event: compactEvent(raw),
    ...(raw === event && { rawEvent: raw }),
    handled: !effects.some((effect) => effect.kind === "unknown"),
    summary: summarize(effects, drafts) || (isSilent ? "" : firstText(raw.type)),
  });
}

/** For text that is not shown: it must not reach the timeline by this way either. */
export function quietProcessEvent(event: unknown): RuntimeDraftOf<"process.event"> {
  const raw = recordOf(event);
  return draft("process.event", {
    rawType: firstText(raw.type),
    rawSubtype: "",
    effects: [],
    event: compactEvent(raw),
    handled: true,
    summary: "",
  });
}

function describeEffect(effect: HostEffect): Record<string, unknown> {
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
  const properties = recordOf(raw.properties);
  const part = recordOf(properties.part);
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
    case "assistant_text":
    case "assistant_thinking":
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
