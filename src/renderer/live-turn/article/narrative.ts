/*
 * Draws the answer of a turn into its narrative host: the text first, then its images, then a note
 * on how the turn ended. A key for each article stops the work when nothing has changed. The text
 * itself goes to the paced Markdown drawing, which keeps its state by element, so that element is
 * reused for as long as text is shown.
 */
import { el, t, workspaceFolderOf } from "../../base/index.ts";
import { createMediaElement, enhanceFileMentions } from "../../content/index.ts";
import type { NarrativeView, SlotContext, TurnViewModel } from "../view/index.ts";
import { slotHost } from "./hosts.ts";
import { type NarrativeMarkdownOptions, scheduleNarrativeMarkdown } from "./narrative-markdown.ts";

/** What each article shows, so that an answer is drawn only when it has changed. */
const drawnKeys = new WeakMap<HTMLElement, string>();

export function renderTurnNarrativeSlot(
  article: HTMLElement,
  { narrative, artifacts }: TurnViewModel,
  { sessionId, sealed }: SlotContext,
): void {
  const host = slotHost(article, "narrative");
  const key = `${sealed}|${narrative.key}|${narrative.showText}`;
  if (!host || drawnKeys.get(article) === key) return;
  drawnKeys.set(article, key);
  // Handed on for the final render, where names of the turn's result files become clickable.
  const finish = (tree: DocumentFragment) => enhanceFileMentions(tree, sessionId, artifacts.resultBlocks);
  renderNarrative(host, narrative, { sealed, finish, folder: workspaceFolderOf(sessionId) });
}

function renderNarrative(host: HTMLElement, view: NarrativeView, options: NarrativeMarkdownOptions): void {
  host.hidden = !view.visible;
  if (host.hidden) {
    host.replaceChildren();
    // Without this, the same images would count as drawn when the host is shown again, and stay
    // away.
    delete host.dataset.imageKey;
    return;
  }
  const known = host.querySelector<HTMLElement>(":scope > .assistant-turn-narrative-text");
  if (view.showText) {
    const element = known ?? el("div", "assistant-turn-narrative-text markdown-body");
    if (!known) host.prepend(element);
    scheduleNarrativeMarkdown(element, view.text, options);
  } else known?.remove();
  syncNarrativeImages(host, view);
  // Taken out and appended again, so that it stays below images that were just added.
  host.querySelector(":scope > .assistant-turn-ending")?.remove();
  if (view.ending.length > 0) host.append(drawEnding(view));
}

/** Plain text, set apart from the answer: these are not the agent's words. */
function drawEnding({ ending }: NarrativeView): HTMLElement {
  const block = el("div", "assistant-turn-ending");
  for (const { sentence, detail } of ending) {
    block.append(el("p", "", { textContent: sentence }));
    if (detail) block.append(el("p", "said-by-system", { textContent: detail, dir: "auto" }));
  }
  return block;
}

function syncNarrativeImages(host: HTMLElement, { inlineImages, inlineImageKey }: NarrativeView): void {
  // No images and no stored key compare as equal, so nothing is touched.
  if ((host.dataset.imageKey ?? "") === inlineImageKey) return;
  host.dataset.imageKey = inlineImageKey;
  for (const image of host.querySelectorAll(":scope > .assistant-content-image")) image.remove();
  for (const { src, alt } of inlineImages) {
    const name = alt || t("message.assistantImage");
    const image = createMediaElement({ kind: "image", source: src, name });
    image?.classList.add("assistant-content-image");
    if (image) host.append(image);
  }
}
