import {
  createLatest,
  drawAmong,
  initScrollToBottom,
  isUserScrollDetached,
  onLocaleChange,
  scrollToBottomAfterLayout,
  scrollToNewest,
  store,
  untilIdle,
  wasNearBottom,
} from "../../base/index.ts";
import { warmUpMarkdown } from "../../content/index.ts";
import { atNextFrame, type LiveTurn, type RuntimeSession, runtimeStore } from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { buildMinimapItems } from "./committed-model.ts";
import { type CommittedOptions, drawCommittedMessages } from "./draw-committed.ts";
import { removeArticle } from "./draw-message.ts";
import { jumpToTurnForSession } from "./history-scroll.ts";
import { viewHooks } from "./hooks.ts";
import { changeList } from "./keep-place.ts";
import {
  liveTurnRenderMode,
  runtimeVisualSig,
  shouldFollowLiveRender,
  shouldThrottleLiveRender,
  shouldUpdateConversationMinimap,
  turnIdOf,
} from "./live-model.ts";
import { isQuietRuns } from "./quiet-runs.ts";
import {
  allSessionViews,
  ensurePanel,
  isShown,
  peekSessionView,
  removeSessionMessages,
  type SessionView,
  showSessionMessages,
} from "./session-panels.ts";

/**
 * Words are to flow; the steps of the agent's work may come a few at a time. The main process sends words every 50 ms:
 * were they held as long here, most would wait twice.
 */
const WORDS_PACE_MS = 25;
const STEPS_PACE_MS = 150;

export interface RenderConversationOptions {
  /** Brings the panel in line with the messages whatever was drawn before; what looks the same stays. */
  force?: boolean;
  forceScrollBottom?: boolean;
  /**
   * Does not follow new content. The reader's place is kept by the view itself, also while older messages come in
   * above: callers leave the panel's offset alone.
   */
  preserveScroll?: boolean;
  /** Draws exactly this many of the latest messages. */
  windowCount?: number;
}

export interface RuntimeRenderOptions {
  /** Draws also when the conversation looks as it did the last time. */
  force?: boolean;
  preserveScroll?: boolean;
}

/** Called once at the start of the page. */
export function initMessageUi(): void {
  initScrollToBottom();
  warmUpMarkdown();
  onLocaleChange(redrawForLanguage);
  document.addEventListener("visibilitychange", () => !document.hidden && runtimeStore.notify());
}

function redrawForLanguage(): void {
  const shown = allSessionViews().find(isShown);
  for (const { sessionId } of allSessionViews()) removeSessionMessages(sessionId);
  if (!shown) return;
  showSessionMessages(shown.sessionId);
  renderConversation(shown.sessionId, { force: true, forceScrollBottom: true });
}

/** Draws a conversation's stored messages and its running turn. */
export function renderConversation(sessionId: string, options: RenderConversationOptions = {}): void {
  const view = ensurePanel(sessionId);
  if (!view) return;
  const { forceScrollBottom, preserveScroll } = options;
  if (forceScrollBottom) scrollToNewest(view.panel);
  // Whoever reads far above the usual window keeps what is there.
  drawSession(view, { ...options, trim: !preserveScroll });
  if (!forceScrollBottom) return;
  // Now, so that no frame shows another place, and once more when everything has its size.
  scrollToNewest(view.panel);
  scrollToBottomAfterLayout(view.panel, true);
}

/** Brings a shown conversation up to date. False when it looked just so already. */
export function renderRuntimeSession(sessionId: string, options: RuntimeRenderOptions = {}): boolean {
  const isActive = store.get("activeSessionId") === sessionId;
  const session = runtimeStore.getRuntimeSession(sessionId);
  // The plan's progress is no part of what the panel looks like.
  if (isActive) pageParts.renderLiveTaskStrip(session.liveTurn);
  // A conversation that was never shown is drawn when it is.
  const view = isActive ? ensurePanel(sessionId) : peekSessionView(sessionId);
  if (!view || (!options.force && view.visualSig === runtimeVisualSig(session))) return false;
  const { preserveScroll } = options;
  drawSession(view, { preserveScroll });
  return true;
}

function drawSession(view: SessionView, options: CommittedOptions & { preserveScroll?: boolean }): void {
  const { sessionId, panel, list } = view;
  const isActive = store.get("activeSessionId") === sessionId;
  const session = runtimeStore.getRuntimeSession(sessionId);
  const follows = shouldFollowLiveRender({
    preserveScroll: options.preserveScroll,
    activeSession: isActive,
    userScrollDetached: isUserScrollDetached(panel),
    nearBottom: wasNearBottom(panel),
  });
  view.visualSig = runtimeVisualSig(session);
  drawAmong(session, () => {
    drawCommittedMessages(view, session, { trim: follows, ...options });
    list.classList.toggle("has-running-turn", session.turnId !== null);
    drawLiveTurn(view, session);
  });
  pageParts.syncWorkbenchEmptyState(list);
  viewHooks().syncComposerForActiveSession();
  pageParts.updateSessionRunningIndicators();
  viewHooks().updateTopbarTitles();
  if (isActive) void showMinimap(view, session);
}

/** The same, but as long as an answer streams at an even pace; its first change is drawn at once. */
export function renderRuntimeForSession(sessionId: string): void {
  const view = peekSessionView(sessionId);
  const session = runtimeStore.getRuntimeSession(sessionId);
  if (!view || !shouldThrottleLiveRender(session)) {
    renderRuntimeSession(sessionId);
    return;
  }
  // Nobody sees the words of a hidden window come; they are drawn when it is shown again.
  if (document.hidden) return;
  const draw = () => {
    view.liveTimer = undefined;
    view.pace.draw(() => renderRuntimeSession(sessionId));
  };
  // Planned anew at every change, since an answer's first words must not wait as long as the step before them.
  clearTimeout(view.liveTimer);
  const wait = view.pace.wait(session.phase === "streaming" ? WORDS_PACE_MS : STEPS_PACE_MS);
  if (wait === 0) {
    draw();
    return;
  }
  const timer = setTimeout(() => atNextFrame(() => view.liveTimer === timer && draw()), wait);
  view.liveTimer = timer;
}

function drawLiveTurn(view: SessionView, session: RuntimeSession): void {
  const { liveTurn } = session;
  removeSettledTurns(view, liveTurn);
  if (!liveTurn || liveTurnRenderMode(session) !== "render") return;
  const { sessionId, list, liveArticles } = view;
  const { articles } = viewHooks();
  const known = liveArticles.get(liveTurn.turnId)?.article;
  // The answer of a turn that is over was committed; when it is not there, it was taken back.
  if (!known && liveTurn.final) return;
  try {
    const article = known ?? articles.createLiveTurnArticleShell(liveTurn);
    liveArticles.set(liveTurn.turnId, { turn: liveTurn, article });
    if (!article.isConnected) list.append(article);
    articles.renderLiveTurnArticle(article, liveTurn, { sessionId });
  } catch (error) {
    // The composer must learn of the turn's state all the same, or the next message could not be sent.
    console.error("[conversation] the running turn could not be drawn:", error);
  }
}

/** An answer is shown once: its committed article takes the place of the one in which the turn ran. */
function removeSettledTurns(view: SessionView, liveTurn: LiveTurn | null): void {
  const { liveArticles, drawn } = view;
  if (liveArticles.size === 0) return;
  const answered = new Set(
    [...drawn.values()].flatMap(({ message }) => {
      if (isQuietRuns(message)) return message.quiet.turnIds;
      return message.role === "assistant" ? turnIdOf(message) : [];
    }),
  );
  for (const [turnId, { turn, article }] of liveArticles) {
    // An earlier turn that has ended, yet has no answer any more, was repeated or taken back.
    const isWithdrawn = turn !== liveTurn && turnId !== liveTurn?.turnId && turn.final !== null;
    if (!answered.has(turnId) && !isWithdrawn) continue;
    liveArticles.delete(turnId);
    changeList(view, () => removeArticle(article));
  }
}

const minimaps = createLatest();
/** An import that is asked for again looks through the whole page for what it has loaded. */
let minimap: Promise<typeof import("../minimap/index.ts")> | undefined;
const MINIMAP_WAIT_MS = 500;

/** An extra: without it the conversation is just as usable, and it waits until the conversation is drawn. */
async function showMinimap(view: SessionView, session: RuntimeSession): Promise<void> {
  const { sessionId, panel } = view;
  const isLatest = minimaps.begin();
  try {
    minimap ??= import("../minimap/index.ts");
    const { updateMinimap } = await minimap;
    await untilIdle(MINIMAP_WAIT_MS);
    if (!isLatest()) return;
    const isWanted = shouldUpdateConversationMinimap({
      activeSession: store.get("activeSessionId") === sessionId,
      panelConnected: panel.isConnected,
      panelActive: isShown(view),
      samePanel: peekSessionView(sessionId) === view,
    });
    if (!isWanted) return;
    updateMinimap(panel, {
      items: buildMinimapItems(session),
      jumpToTurn: (turnId) => void jumpToTurnForSession(sessionId, panel, turnId),
    });
  } catch (error) {
    console.warn("[conversation] the minimap could not be shown:", error);
  }
}

/** Brings a panel that is shown again up to date, without building it anew. */
export function resumeLiveSessionUi(sessionId: string, options: { forceScrollBottom?: boolean } = {}): void {
  renderRuntimeSession(sessionId);
  const { liveTurn } = runtimeStore.getRuntimeSession(sessionId);
  if (liveTurn || !runtimeStore.canSend(sessionId)) void runtimeStore.refreshRuntimeSession(sessionId);
  viewHooks().syncComposerForActiveSession();
  const panel = peekSessionView(sessionId)?.panel;
  if (!options.forceScrollBottom || !panel) return;
  scrollToNewest(panel);
  scrollToBottomAfterLayout(panel, true);
}

/** Builds what an empty conversation offers again, so that it speaks the current language. */
export function refreshWorkbenchEmptyForActiveSession(): void {
  const list = peekSessionView(store.get("activeSessionId") ?? "")?.list;
  const offered = list?.querySelector(":scope > .workbench-empty");
  if (!list || !offered) return;
  offered.remove();
  pageParts.syncWorkbenchEmptyState(list);
}
