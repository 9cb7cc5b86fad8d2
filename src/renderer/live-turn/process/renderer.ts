import { el, isBeingRead } from "../../base/index.ts";
import { resolveTurnDiffEntries } from "../changes/index.ts";
import type { LiveTurn } from "../model/index.ts";
import type { SlotContext } from "../view/index.ts";
import { prepareProcessRenderView } from "./model/render-view.ts";
import { commitProcessDom } from "./section-parts.ts";
import { renderProcessTimeline } from "./timeline-parts.ts";

const WORK_FOLDS = ":scope > * > :is(.assistant-process-group, .assistant-subagent-panel)";

/** Shows in the process slot of an article how the agent worked on the turn. */
export function renderProcess(root: HTMLElement | null, turn: LiveTurn, context: SlotContext): void {
  if (!root) return;
  const { sessionId, sealed } = context;
  const diffEntries = resolveTurnDiffEntries(turn, sessionId);
  if (!sealed && !root.dataset.watched) {
    root.dataset.watched = "true";
    foldEarlierWork(root);
  }
  const isWatched = root.dataset.watched === "true";
  const view = prepareProcessRenderView(turn, sealed, { diffEntries, sessionId, isWatched });
  const parts = view.hasContent ? renderProcessTimeline(view) : [];
  const list = listOf(root);
  commitProcessDom(list, parts);
  // The thoughts of a turn that has just finished are over with it.
  if (sealed && root.dataset.sealed === "false") foldAway(list, ".assistant-process-thinking-group");
  root.dataset.sealed = String(sealed);
  root.hidden = list.childElementCount === 0;
}

/** With the next turn the reader has moved on: only then does the work on the answers before it fold away. */
function foldEarlierWork(root: HTMLElement): void {
  const article = root.closest("article");
  for (let earlier = article?.previousElementSibling; earlier; earlier = earlier.previousElementSibling) {
    const work = earlier.querySelector(':scope > [data-role="process"][data-watched="true"]');
    if (work) foldAway(work, WORK_FOLDS);
  }
}

/** A turn ends and the next one begins by itself: whoever reads there then keeps what they read. */
function foldAway(root: Element, folds: string): void {
  for (const fold of root.querySelectorAll<HTMLDetailsElement>(folds))
    if (fold.open && !isBeingRead(fold)) fold.open = false;
}

function listOf(root: HTMLElement): HTMLElement {
  const present = root.querySelector<HTMLElement>(":scope > .assistant-turn-timeline");
  if (present) return present;
  const list = el("div", "assistant-turn-timeline");
  root.replaceChildren(list);
  return list;
}
