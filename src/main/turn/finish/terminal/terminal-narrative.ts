import type { TextEntry, TimelineEntry } from "../../../../shared/records/index.ts";
import { isTodoTool } from "../../../tools/index.ts";

const MIN_SUBSTANTIVE_CHARS = 400;
const MIN_STRUCTURED_CHARS = 240;

const HEADING = /^#{1,6}\s+\S/m;
const TABLE = /^\|[^\n]*\|[ \t]*\n\|?[ \t]*:?-{3}/m;
const CODE_FENCE = /^(?:`{3,}|~{3,})[^\n]*\n/m;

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

export function looksLikeSubstantiveDelivery(given: string): boolean {
  const text = given.trim();
  if (text.length >= MIN_SUBSTANTIVE_CHARS) return true;
  return (
    HEADING.test(text) && (text.length >= MIN_STRUCTURED_CHARS || TABLE.test(text) || CODE_FENCE.test(text))
  );
}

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
