import { announce } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { buildTurnViewModel, type SlotContext, type TurnSlots, type TurnViewModel } from "../view/index.ts";
import { renderTurnArtifacts } from "./artifacts.ts";
import {
  createLiveTurnArticleShell,
  type FrameContext,
  refreshLiveTurnStatusDisplay,
  syncTurnArticleFrame,
} from "./frame.ts";
import { slotHost } from "./hosts.ts";
import { renderTurnNarrativeSlot } from "./narrative.ts";
import { renderTurnFinalSlot } from "./report.ts";

export interface ArticleContext extends FrameContext {
  sessionId: string;
}

/** Draws turns. One article serves a turn while it runs, and looks the same when it is read again years later. */
export interface TurnArticles {
  /** An empty article for a turn that begins. */
  createLiveTurnArticleShell(turn: LiveTurn): HTMLElement;
  /** Brings an article up to date. What has not changed is left as it is. */
  renderLiveTurnArticle(article: HTMLElement, turn: LiveTurn, context: ArticleContext): void;
  /** A new article for a turn that is over. */
  renderSealedTurnArticle(turn: LiveTurn, failed?: boolean, sessionId?: string): HTMLElement;
  /** Only the status line, for the clock in it. */
  refreshLiveTurnStatusDisplay(
    article: HTMLElement | null,
    turn: LiveTurn | null,
    context?: FrameContext,
  ): void;
}

export function createTurnArticles(slots: TurnSlots): TurnArticles {
  const articles: TurnArticles = {
    createLiveTurnArticleShell: (turn) => createLiveTurnArticleShell(slots, turn),

    renderLiveTurnArticle(article, turn, { sessionId, failed = false, sealed: isAskedSealed = false }) {
      const sealed = turn.final !== null || isAskedSealed;
      const view = buildTurnViewModel(turn, { sealed });
      const hasJustEnded = sealed && article.isConnected && article.classList.contains("is-live");
      syncTurnArticleFrame(slots, article, turn, view, { failed, sealed });
      renderTurnArticleSlots(slots, article, turn, view, { sessionId, sealed });
      if (hasJustEnded) announceAnswer(article);
    },

    renderSealedTurnArticle(turn, failed = false, sessionId = "") {
      const article = createLiveTurnArticleShell(slots, turn);
      if (failed) article.dataset.failed = "true";
      articles.renderLiveTurnArticle(article, turn, { sessionId, failed, sealed: true });
      return article;
    },

    refreshLiveTurnStatusDisplay: (article, turn, context) =>
      refreshLiveTurnStatusDisplay(slots, article, turn, context),
  };
  return articles;
}

/** Long enough to know whether to read on. */
const LONGEST_ANNOUNCEMENT = 1000;

/** Of the conversation on screen only: the tree shows how others ended. */
function announceAnswer(article: HTMLElement): void {
  const words = slotHost(article, "narrative")?.textContent?.trim() ?? "";
  if (words && article.checkVisibility({ contentVisibilityAuto: false, visibilityProperty: true }))
    announce(words.slice(0, LONGEST_ANNOUNCEMENT));
}

function renderTurnArticleSlots(
  slots: TurnSlots,
  article: HTMLElement,
  turn: LiveTurn,
  view: TurnViewModel,
  context: SlotContext,
): void {
  const { sessionId, sealed } = context;
  const draw = (name: "process" | "taskrun" | "prompts", render: (host: HTMLElement) => void) => {
    const host = slotHost(article, name);
    if (host) guarded(name, () => render(host));
  };
  guarded("narrative", () => renderTurnNarrativeSlot(article, view, context));
  draw("process", (host) => slots.renderProcess(host, turn, context));
  draw("taskrun", (host) => slots.renderTaskRunSummary(host, turn, sealed));
  if (sessionId) draw("prompts", (host) => slots.renderTurnPromptsSlot(host, sessionId, turn, view.prompts));
  guarded("report", () => renderTurnFinalSlot(article, turn, view.narrative));
  guarded("artifacts", () => renderTurnArtifacts(slots, article, view.artifacts, { sessionId }));
}

/** An answer can be read, and a question answered, also when something else of the turn cannot be drawn. */
function guarded(name: string, draw: () => void): void {
  try {
    draw();
  } catch (error) {
    console.error(`[live-turn] the ${name} of a turn could not be drawn:`, error);
  }
}
