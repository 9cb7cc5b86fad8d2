import type { TextEntry, TimelineEntry } from "../../../../shared/records/index.ts";
import { looksLikeSubstantiveDelivery } from "../../../engine-text/index.ts";
import { isTodoTool } from "../../../tools/index.ts";

export interface TerminalNarrative {
  readonly assistant: string;
  readonly timeline: TimelineEntry[];
  readonly promoted: boolean;
}

/**
 * A model often gives its answer, ticks off its to-do list, and closes with a line such as "done". The engine then
 * takes that line for the answer; this joins both again.
 */
export function promoteTerminalNarrative(timeline: TimelineEntry[], finalText: string): TerminalNarrative {
  const unchanged = { assistant: finalText.trim(), timeline, promoted: false };
  const [delivery, closing] = timeline.filter(isSpokenText).slice(-2);
  if (!delivery || !closing) return unchanged;
  const between = timeline.slice(timeline.indexOf(delivery) + 1, timeline.indexOf(closing));
  const tools = between.filter((entry) => entry.kind === "tool");
  if (tools.length === 0 || !tools.every(isTodoToolEntry) || !looksLikeSubstantiveDelivery(delivery.text))
    return unchanged;
  const said = finalText.includes(delivery.text.trim());
  const assistant = said ? finalText.trim() : joinMarkdownBlocks(delivery.text, finalText);
  return {
    assistant,
    timeline: timeline
      .filter((entry) => entry !== delivery)
      .map((entry) => (entry === closing ? { ...closing, text: assistant } : { ...entry })),
    promoted: true,
  };
}

const isSpokenText = (entry: TimelineEntry): entry is TextEntry =>
  entry.kind === "text" && entry.text.trim() !== "";

export const isTodoToolEntry = (entry: TimelineEntry): boolean =>
  entry.kind === "tool" && isTodoTool(entry.name);

/** What was said between steps arrives as one run of text: this makes each a paragraph again. */
export function partedBySteps(timeline: readonly TimelineEntry[], text: string): string {
  const parts = [""];
  for (const entry of timeline) {
    if (entry.kind === "tool" || entry.kind === "thinking") parts.push("");
    else if (entry.kind === "text") parts.push(`${parts.pop() ?? ""}${entry.text}`);
  }
  const said = parts.join("").trim();
  return text.startsWith(said) ? joinMarkdownBlocks(...parts) + text.slice(said.length) : text;
}

export const joinMarkdownBlocks = (...blocks: readonly string[]): string =>
  blocks
    .map((block) => block.trim())
    .filter(Boolean)
    .join("\n\n");
