import { el } from "../../base/index.ts";
import type { TurnSlotName } from "../view/index.ts";

/**
 * The places that an article holds itself: the text of an answer may carry the same attributes. A selector would
 * go through all of that text.
 */
export const slotHosts = (article: Element): HTMLElement[] =>
  [...article.children].filter(
    (child): child is HTMLElement => child instanceof HTMLElement && child.dataset.role !== undefined,
  );

export const slotHost = (article: Element, name: TurnSlotName): HTMLElement | null =>
  slotHosts(article).find(({ dataset }) => dataset.role === name) ?? null;

export function createSlotHost(name: TurnSlotName): HTMLElement {
  const host = el("div", `assistant-turn-${name}`, { "data-role": name });
  host.hidden = name === "taskrun" || name === "artifacts" || name === "footer";
  return host;
}

export const statusElement = (article: Element): HTMLElement | null =>
  article.querySelector<HTMLElement>(':scope > [data-role="header"] > [data-role="status"]');
