import { TURN_VIEW_SLOT_ORDER, type TurnSlotName } from "../view/index.ts";
import { createSlotHost, slotHost, slotHosts } from "./hosts.ts";

/** These may be missing from an article, and come when they are needed. */
const LATE_SLOTS: ReadonlySet<TurnSlotName> = new Set(["taskrun", "artifacts"]);

/**
 * Puts the places of an article in order. Nothing is touched when they are: moved pictures flicker, moved films
 * start anew.
 */
export function normalizeTurnArticleLayout(article: HTMLElement): void {
  const hosts: HTMLElement[] = [];
  for (const name of TURN_VIEW_SLOT_ORDER) {
    const host = slotHost(article, name) ?? (LATE_SLOTS.has(name) ? createSlotHost(name) : null);
    if (!host) return;
    hosts.push(host);
  }
  const present = slotHosts(article);
  if (present.length !== hosts.length || present.some((host, index) => host !== hosts[index]))
    article.append(...hosts);
}
