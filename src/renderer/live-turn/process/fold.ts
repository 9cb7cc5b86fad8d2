/*
 * Builds a details element with a chevron and a text in its summary above the given body, and
 * later rewrites that text in place.
 */
import chevron from "lucide-static/icons/chevron-down.svg?raw";
import { el, icon } from "../../base/index.ts";

/** A line that opens and closes what stands below it. */
export function createFold(
  className: string,
  { summaryClass = "", text, body }: { summaryClass?: string; text: string; body: HTMLElement },
  attributes: Record<string, string> = {},
): HTMLDetailsElement {
  const fold = el("details", className, attributes);
  const summary = el("summary", `assistant-process-summary ${summaryClass}`.trim());
  summary.append(icon(chevron), el("span", "assistant-process-summary-text", { textContent: text }));
  fold.append(summary, body);
  return fold;
}

export function writeFoldText(fold: Element, text: string): void {
  // The child selectors keep a fold nested in the body from being written to instead.
  const words = fold.querySelector(":scope > summary > .assistant-process-summary-text");
  if (words && words.textContent !== text) words.textContent = text;
}
