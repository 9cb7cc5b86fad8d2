import { el } from "../../base/index.ts";

const KEPT_MS = 5000;

let region: HTMLElement | null = null;

/** Tells screen readers of new cards once they have said what they are at. */
export function announceCards(cards: readonly HTMLElement[]): void {
  if (!region?.isConnected) {
    // Only what is added to a region that was there before is read out.
    region = el("div", "assistant-prompt-news", { role: "log" });
    document.body.append(region);
  }
  for (const card of cards) {
    const line = el("p", "", { textContent: card.ariaLabel ?? "" });
    region.append(line);
    setTimeout(() => line.remove(), KEPT_MS);
  }
}
