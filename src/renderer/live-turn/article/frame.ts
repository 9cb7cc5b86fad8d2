/*
 * Builds the outer frame of a turn's article and keeps it in step with the turn: speaker, classes,
 * outcome and status line. The shell is made once with its slot hosts in order; each later sync
 * sets the classes, repairs the layout and ends with the status line. That last step can also run
 * alone, for the clock. The wording and look of the status come from the slots passed in.
 */
import { el, t, writeWords } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { hasPendingPrompts, isOutcomeUnknown } from "../model/index.ts";
import { TURN_VIEW_SLOT_ORDER, type TurnSlots, type TurnViewModel } from "../view/index.ts";
import { createSlotHost, slotHost, statusElement } from "./hosts.ts";
import { normalizeTurnArticleLayout } from "./layout.ts";

export interface FrameContext {
  /** The conversation holds the answer as a failed one. */
  failed?: boolean;
  /**
   * Asks for the look of an ended turn even while turn.final is null.
   */
  sealed?: boolean;
}

type StatusSlots = Pick<
  TurnSlots,
  "applyStatusDisplay" | "buildLiveStatusText" | "buildStatusText" | "renderTurnMemoryChip"
>;

/**
 * Left empty for nameSpeaker to fill. The bdi element keeps a name's writing direction from
 * affecting what stands around it.
 */
function createSpeaker(): HTMLElement {
  const speaker = el("div", "assistant-turn-speaker");
  speaker.append(
    el("span", "assistant-turn-avatar", { "aria-hidden": "true" }),
    el("bdi", "assistant-turn-name"),
  );
  return speaker;
}

/** The names of the official characters begin with the maker's, which no letter can tell apart. */
function nameSpeaker(article: HTMLElement, { speaker, phase }: LiveTurn): void {
  // Shows no name yet, since the default would be replaced as soon as the speaker is known.
  if (speaker === undefined && phase === "starting") return;
  const name = speaker || "Tovix";
  const shown = article.querySelector(".assistant-turn-name");
  if (!shown || shown.textContent === name) return;
  writeWords(shown, name);
  // Takes the first letter or digit after the last " · ": "Maker · anna" gives "A". A name without
  // that separator is searched whole, and one with neither letter nor digit gives "T".
  const letter = /[\p{L}\p{N}]/u.exec(name.split(" · ").at(-1) ?? "")?.[0] ?? "T";
  article.querySelector(".assistant-turn-avatar")?.replaceChildren(letter.toUpperCase());
}

/** An article with a place for everything that a turn may show. */
export function createLiveTurnArticleShell(slots: StatusSlots, turn: LiveTurn): HTMLElement {
  const article = el("article", "assistant-turn-article is-live", {
    "data-turn-id": turn.turnId,
    "aria-label": t("message.answer"),
  });
  // The speaker carries no data-role, so the layout step does not count it among the hosts.
  article.append(createSpeaker(), ...TURN_VIEW_SLOT_ORDER.map(createSlotHost));
  nameSpeaker(article, turn);
  const status = el("div", "assistant-turn-status is-live-status", { "data-role": "status" });
  slotHost(article, "header")?.append(status);
  slots.applyStatusDisplay(status, slots.buildLiveStatusText(turn), { live: true });
  return article;
}

/**
 * An ending that is not listed, such as "turn.completed", leaves the article without
 * data-terminal.
 */
const OUTCOMES: Readonly<Record<string, string>> = {
  "turn.failed": "failed",
  "turn.interrupted": "interrupted",
  "turn.stalled": "stalled",
};

/** Makes the article look like what its turn is at. */
export function syncTurnArticleFrame(
  slots: StatusSlots,
  article: HTMLElement,
  turn: LiveTurn,
  view: Pick<TurnViewModel, "articleClassFlags">,
  context: FrameContext,
): void {
  const { isSealed, isLive, isWorking } = view.articleClassFlags;
  article.classList.toggle("is-sealed", isSealed);
  article.classList.toggle("is-live", isLive);
  article.classList.toggle("is-working", isWorking);
  article.classList.toggle("is-writing", isLive && turn.phase === "streaming");
  article.classList.toggle("is-asking", isLive && hasPendingPrompts(turn));
  if (turn.final) {
    const { type } = turn.final;
    // Doubt outranks failure, and failure outranks the type: an interrupted turn held as failed
    // shows "failed", but "unknown" when its outcome is in doubt.
    const isInDoubt = isOutcomeUnknown(turn) || type === "turn.dispatch_outcome_unknown";
    const ended = context.failed ? "failed" : OUTCOMES[type];
    const outcome = isInDoubt ? "unknown" : ended;
    if (outcome) article.dataset.terminal = outcome;
    else delete article.dataset.terminal;
  }
  nameSpeaker(article, turn);
  // Runs before the slots are drawn, so that the places for the task run and the artifacts exist
  // by then.
  normalizeTurnArticleLayout(article);
  refreshLiveTurnStatusDisplay(slots, article, turn, context);
}

/** The status line alone, which tells the time while nothing else happens. */
export function refreshLiveTurnStatusDisplay(
  slots: StatusSlots,
  article: HTMLElement | null,
  turn: LiveTurn | null,
  { failed = false, sealed = false }: FrameContext = {},
): void {
  if (!article || !turn) return;
  const hasEnded = turn.final !== null;
  const isSealed = hasEnded || sealed;
  const header = slotHost(article, "header");
  const status = statusElement(article);
  if (!header || !status) return;
  const text = slots.buildStatusText(turn, { failed, sealed: isSealed });
  // A turn that is merely asked to look sealed is neither sealed nor live here; sealed needs a
  // real ending.
  slots.applyStatusDisplay(status, text, { sealed: hasEnded, live: !isSealed });
  const chip = memoryChip(slots, header, turn);
  header.hidden = !text && !chip;
}

/**
 * An error here costs the chip alone: the caller still decides whether the header is hidden.
 */
function memoryChip(slots: StatusSlots, header: HTMLElement, turn: LiveTurn): HTMLElement | null {
  try {
    return slots.renderTurnMemoryChip(header, turn);
  } catch (error) {
    console.error("[live-turn] the note about memories is left out:", error);
    return null;
  }
}
