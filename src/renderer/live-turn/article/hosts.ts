import { el } from "../../base/index.ts";
import type { TurnSlotName } from "../view/index.ts";

/** Only what an article holds itself counts: the text of an answer may carry the same attributes. */
export function slotHost(article: Element, name: TurnSlotName): HTMLElement | null {
  return article.querySelector<HTMLElement>(`:scope > [data-role="${name}"]`);
}

export function createSlotHost(name: TurnSlotName): HTMLElement {
  const host = el("div", `assistant-turn-${name}`, { "data-role": name });
  host.hidden = name === "taskrun" || name === "artifacts" || name === "footer";
  return host;
}

export const statusElement = (article: Element): HTMLElement | null =>
  article.querySelector<HTMLElement>(':scope > [data-role="header"] > [data-role="status"]');
