import { store } from "../../base/index.ts";
import { type LiveTurn, runtimeStore } from "../../live-turn/index.ts";
import { liveArticleOf, renderRuntimeSession } from "../view/index.ts";

/** Writes what changes by time alone into an article that is there. */
export interface LiveClocks {
  refreshLiveTurnStatusDisplay(article: HTMLElement, turn: LiveTurn): void;
  patchLiveToolClocks(article: HTMLElement, turn: LiveTurn): unknown;
}

const BEAT_MS = 1000;

let clocks: LiveClocks | null = null;
let runtimeHeartbeat: ReturnType<typeof setInterval> | null = null;

export function connectClocks(parts: LiveClocks): void {
  clocks = parts;
}

/** Beats once a second, only while the conversation on screen has a turn that runs. */
export function manageHeartbeat(): void {
  const isLive = runningTurn() !== null;
  if (isLive) runtimeHeartbeat ??= setInterval(beat, BEAT_MS);
  else if (runtimeHeartbeat !== null) {
    clearInterval(runtimeHeartbeat);
    runtimeHeartbeat = null;
  }
}

function runningTurn(): { sessionId: string; turn: LiveTurn } | null {
  const sessionId = store.get("activeSessionId");
  const turn = sessionId ? runtimeStore.peekRuntimeSession(sessionId)?.liveTurn : null;
  return sessionId && turn && !turn.final ? { sessionId, turn } : null;
}

function beat(): void {
  if (document.hidden) return;
  const running = runningTurn();
  if (!running) {
    manageHeartbeat();
    return;
  }
  // Draws only what a notification has missed.
  renderRuntimeSession(running.sessionId);
  const article = liveArticleOf(running.sessionId);
  if (!article || !clocks) return;
  clocks.refreshLiveTurnStatusDisplay(article, running.turn);
  clocks.patchLiveToolClocks(article, running.turn);
}
