import { el } from "../../base/index.ts";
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
  if (sealed && root.dataset.sealed === "false") closeThoughts(list);
  root.dataset.sealed = String(sealed);
  root.hidden = list.childElementCount === 0;
}

/** With the next turn the reader has moved on: only then does the work on the answers before it fold away. */
function foldEarlierWork(root: HTMLElement): void {
  const article = root.closest("article");
  for (let earlier = article?.previousElementSibling; earlier; earlier = earlier.previousElementSibling) {
    const work = earlier.querySelector(':scope > [data-role="process"][data-watched="true"]');
    for (const fold of work?.querySelectorAll<HTMLDetailsElement>(WORK_FOLDS) ?? []) fold.open = false;
  }
}

function listOf(root: HTMLElement): HTMLElement {
  const present = root.querySelector<HTMLElement>(":scope > .assistant-turn-timeline");
  if (present) return present;
  const list = el("div", "assistant-turn-timeline");
  root.replaceChildren(list);
  return list;
}

/** The thoughts of a turn that has just finished are over with it, also those that somebody was reading along. */
function closeThoughts(list: HTMLElement): void {
  for (const block of list.querySelectorAll<HTMLDetailsElement>(".assistant-process-thinking-group"))
    block.open = false;
}
