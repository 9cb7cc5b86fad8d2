import type { ConversationMessage } from "../../../shared/records/index.ts";
import {
  $,
  bindPanelScroll,
  createPace,
  el,
  followGrowth,
  isNearBottom,
  isUserScrollDetached,
  notePanelScroll,
  type Pace,
  revealScrollIntent,
  scrollToNewest,
  shouldLoadOlderOnScroll,
  t,
} from "../../base/index.ts";
import { disposeRendererTree, isBeingDrawn } from "../../content/index.ts";
import { type LiveTurn, runtimeStore } from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { loadOlderMessages } from "./older-messages.ts";

/** A committed message on the page. */
export interface DrawnMessage {
  readonly message: ConversationMessage;
  /** Null for a message that is nothing to see. */
  readonly article: HTMLElement | null;
  /** How many it tells of. */
  readonly changedFiles: number;
}

/** A turn on the page whose answer is not committed yet. */
export interface LiveArticle {
  readonly turn: LiveTurn;
  readonly article: HTMLElement;
}

/** What the page keeps of one conversation's panel. Panel and record come and go together. */
export interface SessionView {
  readonly sessionId: string;
  readonly panel: HTMLElement;
  readonly list: HTMLElement;
  /** By turn id. */
  readonly liveArticles: Map<string, LiveArticle>;
  /** By render key. An article may wait for its neighbours before it gets into the list. */
  readonly drawn: Map<string, DrawnMessage>;
  /** What the drawn messages were made of; while it is the same, none of them is looked at again. */
  drawnFrom: readonly unknown[];
  /** The turns of quiet runs that the reader has opened. */
  readonly openRuns: Set<string>;
  /** The oldest message that is shown, or about to be; null before the first. */
  oldestKey: string | null;
  /** Names the drawing that goes on over several frames; the next one takes its place. */
  drawing: symbol | null;
  /** How the conversation looked when it was drawn last; null when it has to be drawn whatever it looks like. */
  visualSig: string | null;
  liveTimer: ReturnType<typeof setTimeout> | undefined;
  /** Of the running turn. */
  readonly pace: Pace;
  /** The older messages that are on their way; null when none are. */
  olderLoad: Promise<boolean> | null;
  /** The offset as last seen while the panel was on screen. */
  savedScrollTop: number | null;
}

const sessionViews = new Map<string, SessionView>();

export const peekSessionView = (sessionId: string): SessionView | undefined => sessionViews.get(sessionId);
export const allSessionViews = (): SessionView[] => [...sessionViews.values()];
export const hasSessionView = (sessionId: string): boolean => sessionViews.has(sessionId);

/** The list that holds a conversation's messages; null while it has no panel. */
export const messageListOf = (sessionId: string): HTMLElement | null =>
  sessionViews.get(sessionId)?.list ?? null;

/** The article of the conversation's running turn, if it is on the page. */
export function liveArticleOf(sessionId: string): HTMLElement | null {
  const turnId = runtimeStore.peekRuntimeSession(sessionId)?.liveTurn?.turnId;
  return (turnId && sessionViews.get(sessionId)?.liveArticles.get(turnId)?.article) || null;
}

/** Null only for a page without a place for conversations. */
export function ensurePanel(sessionId: string): SessionView | null {
  const existing = sessionViews.get(sessionId);
  if (existing) return existing;
  const stack = $("sessionMessagesStack");
  if (!stack || !sessionId) return null;
  const panel = el("div", "session-messages", {
    "data-session-id": sessionId,
    "aria-hidden": "true",
    // For those who scroll by keyboard.
    tabindex: "0",
    role: "region",
    "aria-label": t("message.list"),
  });
  const list = el("div", "messages runtime-messages", {
    role: "log",
    // An answer is read out when it is complete, not piece by piece with every tick of its clock.
    "aria-live": "off",
  });
  panel.append(list);
  stack.append(panel);
  const view: SessionView = {
    sessionId,
    panel,
    list,
    liveArticles: new Map(),
    drawn: new Map(),
    drawnFrom: [],
    openRuns: new Set(),
    oldestKey: null,
    drawing: null,
    visualSig: null,
    liveTimer: undefined,
    pace: createPace(),
    olderLoad: null,
    savedScrollTop: null,
  };
  sessionViews.set(sessionId, view);
  bindPanelScroll(panel);
  followGrowth(panel, list, () => isMoreComing(view));
  panel.addEventListener("scroll", () => handleScroll(view), { passive: true });
  return view;
}

/** What stands below an answer comes a little later than the turn ends. */
const LAST_WORDS_MS = 3000;

function isMoreComing({ sessionId, list }: SessionView): boolean {
  const turn = runtimeStore.peekRuntimeSession(sessionId)?.liveTurn;
  const isRecent = turn && (!turn.final || Date.now() - turn.final.ts < LAST_WORDS_MS);
  return isRecent || isBeingDrawn(list);
}

export const isShown = ({ panel }: SessionView): boolean => panel.classList.contains("is-active");

function handleScroll(view: SessionView): void {
  const { panel } = view;
  if (!isShown(view)) return;
  view.savedScrollTop = panel.scrollTop;
  if (shouldLoadOlderOnScroll(panel)) void loadOlderMessages(view);
}

export function showSessionMessages(sessionId: string): void {
  const view = ensurePanel(sessionId);
  if (!view) return;
  const wasShown = isShown(view);
  for (const other of allSessionViews()) {
    if (other === view) continue;
    hide(other);
    // The messages of a conversation that was left long ago are loaded anew; its panel would only cost memory.
    if (!runtimeStore.peekRuntimeSession(other.sessionId)) removeSessionMessages(other.sessionId);
  }
  view.panel.classList.add("is-active");
  view.panel.setAttribute("aria-hidden", "false");
  pageParts.syncWorkbenchEmptyState(view.list);
  if (wasShown) return;
  removeMinimapRails();
  const { savedScrollTop, panel, list } = view;
  const intent = revealScrollIntent({ savedScrollTop, hasRenderedContent: list.hasChildNodes() });
  if (intent.mode === "restore") panel.scrollTop = intent.scrollTop;
  else scrollToNewest(panel);
}

function hide(view: SessionView): void {
  const { panel } = view;
  if (!isShown(view)) return;
  // The event of the latest scrolling may not have come yet, and a hidden panel takes none.
  notePanelScroll(panel);
  view.savedScrollTop = panel.scrollTop;
  panel.classList.remove("is-active");
  panel.setAttribute("aria-hidden", "true");
}

export function hideAllSessionMessages(): void {
  allSessionViews().forEach(hide);
  removeMinimapRails();
}

function removeMinimapRails(): void {
  for (const rail of document.querySelectorAll("#sessionMessagesStack > .conversation-minimap"))
    rail.remove();
}

export function removeSessionMessages(sessionId: string): void {
  const view = sessionViews.get(sessionId);
  if (!view) return;
  sessionViews.delete(sessionId);
  view.drawing = null;
  clearTimeout(view.liveTimer);
  disposeRendererTree(view.panel);
  view.panel.remove();
}

/** Whether the panel shows anything of the conversation that is worth keeping. */
export function shouldPreserveSessionView(sessionId: string): boolean {
  const list = messageListOf(sessionId);
  return Boolean(
    list?.querySelector(":scope > :is(.runtime-user-message, .assistant-turn-article, .quiet-runs)"),
  );
}

export function isSessionViewAtBottom(sessionId: string): boolean {
  const view = sessionViews.get(sessionId);
  return !view || (!isUserScrollDetached(view.panel) && isNearBottom(view.panel));
}
