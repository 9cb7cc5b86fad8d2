import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { draft, NOTHING, type Reduction } from "./reduction.ts";
import type { HostEffect, OpencodeRuntimeState, RuntimeDraft } from "./types.ts";

/*
 * The engine tells a text twice: piece by piece as deltas, and whole as snapshots of its part. Each text is
 * shown once, and only when it is known to be the assistant's: the user's own words and the notes that the
 * engine writes for itself when it shortens the context come on the same stream.
 */

type Properties = Readonly<Record<string, unknown>>;

export function reduceTextPart(part: Properties, state: OpencodeRuntimeState): Reduction {
  const id = firstText(part.id);
  if (!id) return NOTHING;
  const isText = part.type === "text";
  const snapshot = firstText(part.text);
  const messageID = firstText(part.messageID, state.partMessages.get(id));
  if (state.summaryMessages.has(messageID)) {
    state.textParts.set(id, snapshot);
    return NOTHING;
  }

  const role = state.roles.get(messageID);
  if (isText && role === "user") {
    forgetHeldText(id, state);
    state.textParts.set(id, snapshot);
    return NOTHING;
  }
  if (isText && !role && snapshot) {
    state.pendingDeltas.delete(id);
    state.pendingTextSnapshots.set(id, { messageID, text: snapshot });
    return NOTHING;
  }

  const shown = state.textParts.get(id) ?? "";
  const missing = snapshot ? missingText(snapshot, shown) : (state.pendingDeltas.get(id) ?? "");
  forgetHeldText(id, state);
  state.textParts.set(id, snapshot || shown + missing);
  return missing ? show(missing, { isReasoning: !isText, messageID }, state) : NOTHING;
}

export function reduceTextDelta(properties: Properties, state: OpencodeRuntimeState): Reduction {
  const delta = firstText(properties.delta);
  if (!delta) return NOTHING;
  const messageID = firstText(properties.messageID);
  if (state.summaryMessages.has(messageID)) return NOTHING;

  const partID = firstText(properties.partID);
  const { field } = properties;
  const type = state.parts.get(partID);
  const isReasoning = type === "reasoning" || (!type && field === "reasoning");
  if (partID && messageID) state.partMessages.set(partID, messageID);
  if (partID && !type && field === "text") {
    state.pendingDeltas.set(partID, (state.pendingDeltas.get(partID) ?? "") + delta);
    return NOTHING;
  }
  if (type !== "text" && field !== "text" && !isReasoning) return NOTHING;

  const parked = state.pendingTextSnapshots.get(partID);
  if (parked) {
    // Shown now, it would stand before the text that it continues.
    state.pendingTextSnapshots.set(partID, { ...parked, text: parked.text + delta });
    return NOTHING;
  }
  if (partID) state.textParts.set(partID, (state.textParts.get(partID) ?? "") + delta);
  return show(delta, { isReasoning, messageID }, state);
}

/** Learns whose a message is, and shows or drops the text that waited for it. */
export function reduceMessage(properties: Properties, state: OpencodeRuntimeState): Reduction {
  const info = fieldsOf(properties.info);
  const id = firstText(info.id);
  const role = firstText(info.role);
  if (!id) return NOTHING;
  if (role) state.roles.set(id, role);
  if (info.summary === true || info.agent === "compaction") state.summaryMessages.add(id);
  if (!role || state.summaryMessages.has(id)) return NOTHING;

  const drafts: RuntimeDraft[] = [];
  const effects: HostEffect[] = [];
  for (const [partID, { messageID, text }] of state.pendingTextSnapshots) {
    if (messageID !== id) continue;
    state.pendingTextSnapshots.delete(partID);
    if (role === "user") state.textParts.set(partID, text);
    if (role !== "assistant") continue;
    const missing = missingText(text, state.textParts.get(partID) ?? "");
    if (!missing) continue;
    state.textParts.set(partID, text);
    drafts.push(...endEarlierMessage(id, state), draft("assistant.delta", { text: missing }));
    effects.push({ kind: "assistant_text", text: missing });
  }
  return drafts.length ? { drafts, effects, progress: true } : NOTHING;
}

export function forgetMessage(properties: Properties, state: OpencodeRuntimeState): void {
  const id = firstText(properties.messageID);
  if (!id) return;
  state.roles.delete(id);
  state.summaryMessages.delete(id);
  for (const [partID, messageID] of state.partMessages) if (messageID === id) forgetPart(partID, state);
}

export function forgetPart(id: string, state: OpencodeRuntimeState): void {
  state.parts.delete(id);
  state.partMessages.delete(id);
  state.textParts.delete(id);
  forgetHeldText(id, state);
}

function forgetHeldText(id: string, state: OpencodeRuntimeState): void {
  state.pendingDeltas.delete(id);
  state.pendingTextSnapshots.delete(id);
}

/** A text that the engine rewrote instead of continuing shows nothing: what was shown cannot be taken back. */
function missingText(snapshot: string, shown: string): string {
  return snapshot.startsWith(shown) ? snapshot.slice(shown.length) : "";
}

function show(
  text: string,
  { isReasoning, messageID }: { isReasoning: boolean; messageID: string },
  state: OpencodeRuntimeState,
): Reduction {
  if (isReasoning) {
    state.speaking.clear();
    return {
      drafts: [draft("assistant.thinking.delta", { text })],
      effects: [{ kind: "assistant_thinking", text }],
      progress: true,
    };
  }
  return {
    drafts: [...endEarlierMessage(messageID, state), draft("assistant.delta", { text })],
    effects: [{ kind: "assistant_text", text }],
    progress: true,
  };
}

/** The user may add to a running turn: then an answer follows on another, and the two are no one text. */
function endEarlierMessage(messageID: string, state: OpencodeRuntimeState): RuntimeDraft[] {
  if (state.speaking.has(messageID)) return [];
  const drafts = endMessage(state);
  state.speaking.add(messageID);
  return drafts;
}

/** Tells that nothing more will be added to the words that were shown last. */
export function endMessage({ speaking }: OpencodeRuntimeState): RuntimeDraft[] {
  const isOpen = speaking.size > 0;
  speaking.clear();
  return isOpen ? [draft("assistant.message_stop", {})] : [];
}
