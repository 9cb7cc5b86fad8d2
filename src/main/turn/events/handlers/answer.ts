/*
 * Turns drafts of the model's text, thinking, content blocks and token counts into changes of the
 * turn state and events for the page. A handler changes the state first and emits last. Answer
 * text takes a longer way: it is added to `assistantText` in full, then passes a gate that decides
 * what the timeline and the page get of it.
 */
import type { TokenUsage } from "../../../../shared/records/index.ts";
import {
  appendTimelineText,
  closeStreamingBlocks,
  noteStepEnd,
  sumUsage,
  upsertTimelineThinking,
} from "../../../../shared/turn/index.ts";
import { keepLast } from "../../../../shared/values/index.ts";
import { scaffoldStreamGate } from "../../../engine-text/index.ts";
import type { TurnState } from "../../model/index.ts";
import { type DraftHandlers, enterPhase } from "./draft.ts";

const CONTENT_BLOCKS = 20;

/** What the model says and thinks. */
export const ANSWER_HANDLERS: DraftHandlers = {
  "turn.accepted": ({ status }, { state, emit }) => {
    enterPhase(state, "streaming");
    emit("turn.accepted", { status: status || "thinking" });
  },

  "assistant.delta": ({ text }, { core, state, now, emit }) => {
    enterPhase(state, "streaming");
    // Comes before the gate, which judges the whole text so far and not the single piece.
    state.assistantText += text;
    // Settled at the first piece and kept by `??=`: a freshly compacted session starts "pending",
    // any other "open".
    state.scaffoldStreamGate ??= core.contextCompactionRuntime.isFreshlyCompacted(state.sessionId)
      ? "pending"
      : "open";
    const shown = passScaffoldGate(state, text);
    if (!shown) return;
    appendTimelineText(state, shown, now);
    emit("assistant.delta", { text: shown });
  },

  "assistant.thinking.delta": ({ text }, { state, now, emit }) => {
    enterPhase(state, "streaming");
    state.thinkingText += text;
    upsertTimelineThinking(state, text, now);
    emit("assistant.thinking.delta", { text });
  },

  "assistant.supersedes": (payload, { state, emit }) => {
    state.supersedes = payload.supersedes;
    emit("assistant.supersedes", payload);
  },

  "assistant.message_stop": (payload, { state, now, emit }) => {
    closeStreamingBlocks(state, now);
    emit("assistant.message_stop", payload);
  },

  "content.block": (payload, { state, now, emit }) => {
    enterPhase(state, "streaming");
    const { blockType, mediaType = "", data = "" } = payload;
    keepLast(
      state.contentBlocks,
      { blockType: blockType || "unknown", mediaType, data, ts: now },
      CONTENT_BLOCKS,
    );
    emit("content.block", payload);
  },

  "usage.updated": (payload, { state, emit }) => {
    noteStepEnd(state, payload.stopReason);
    state.usage = payload.usage;
    // `usage` holds the latest step alone, `turnUsage` the running sum. The first step becomes the
    // total as it is.
    state.turnUsage = addCounts(state.turnUsage, state.usage);
    if (payload.stopReason) {
      state.lastStopReason = payload.stopReason;
      // "unknown" is still kept as the last reason, but does not count as recognized.
      if (payload.stopReason !== "unknown") state.sawRecognizedStopReason = true;
    }
    emit("usage.updated", { ...payload, turnUsage: state.turnUsage });
  },
};

/** Each step of the model counts anew. */
function addCounts(total: TokenUsage | null, step: TokenUsage): TokenUsage {
  return total ? sumUsage([total, step]) : step;
}

/**
 * Holds an answer back as long as it may begin with notes that the model repeats from its prompt. The piece that
 * opens the gate brings all that was held.
 */
function passScaffoldGate(state: TurnState, piece: string): string {
  if (state.scaffoldStreamGate === "open") return piece;
  const { action, text } = scaffoldStreamGate(state.assistantText);
  // The empty string makes the caller stop before the timeline and the event; the text itself
  // stays in `assistantText` for the next try.
  if (action === "hold") return "";
  state.scaffoldStreamGate = "open";
  return text;
}
