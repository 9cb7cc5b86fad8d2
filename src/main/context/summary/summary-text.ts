/*
 * Renders a stored summary as plain lines for a prompt. Each part becomes an empty string when it
 * has nothing to say, and the last step drops those, so null or an empty record gives an empty
 * text without stray headings.
 */
import { shorten } from "../../../shared/values/index.ts";
import { formatCharacterWorldsSummary } from "./character-section.ts";
import type { SessionMemorySummary } from "./summary-record.ts";
import { MAX_TEXT } from "./summary-update.ts";

/** Empty without a text, so that a line with nothing to say can be filtered out. */
export const labelled = (label: string, text: string): string => text && `${label}${text}`;

/**
 * With no entries the joined text is empty, so the title goes too.
 */
const list = (title: string, entries: readonly string[]): string =>
  labelled(title, entries.map((entry) => `\n  - ${entry}`).join(""));

/** The summary as a part of a prompt. */
export function formatSessionSummary(summary: SessionMemorySummary | null): string {
  if (!summary) return "";
  const goals = summary.recentUserIntents.slice(-5).map((goal) => shorten(goal, 260));
  // Newest entries sit at the end, so the last three are kept. A gap whose intent is empty shows
  // its reason alone, without " for: ".
  const gaps = summary.recentEvidenceGaps
    .slice(-3)
    .map(({ reason, userIntent }) => shorten(reason, 180) + labelled(" for: ", shorten(userIntent, 220)));
  return [
    labelled("- Most recent user intent: ", shorten(summary.lastUserIntent, MAX_TEXT)),
    labelled("- Most recent assistant result: ", shorten(summary.lastAssistantResult, MAX_TEXT)),
    labelled("- Incomplete/pending: ", shorten(summary.pendingTask, MAX_TEXT)),
    list("- Recent user goals:", goals),
    labelled("- Recent files: ", summary.recentFiles.slice(-8).join(", ")),
    list("- Recent evidence gaps:", gaps),
    summary.characterWorlds && formatCharacterWorldsSummary(summary.characterWorlds),
  ]
    .filter(Boolean)
    .join("\n");
}
