/*
 * Adds a labelled section with the turn's reported result, placed before the artifacts.
 */
import { el, t } from "../../base/index.ts";
import { renderMarkdownContent } from "../../content/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { type NarrativeView, shouldShowFinal } from "../view/index.ts";
import { slotHost } from "./hosts.ts";

/** Shows, once, the result that a turn reported apart from what was said. */
export function renderTurnFinalSlot(article: HTMLElement, turn: LiveTurn, { text }: NarrativeView): void {
  if (!turn.final || turn.finalRendered) return;
  // Set before the check below, so the choice whether to show the report is made once for a turn,
  // also when the answer is no.
  turn.finalRendered = true;
  if (!shouldShowFinal(turn) || article.querySelector(":scope > .assistant-turn-report")) return;
  const report = el("section", "assistant-turn-report");
  const body = el("div", "assistant-turn-final assistant-turn-report-body markdown-body");
  report.append(el("p", "assistant-turn-report-label", { textContent: t("message.resultLabel") }), body);
  // If there is no artifacts host, the null makes insertBefore append at the end.
  article.insertBefore(report, slotHost(article, "artifacts"));
  renderMarkdownContent(body, text);
}
