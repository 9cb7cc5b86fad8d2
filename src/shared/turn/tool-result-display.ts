export const TOOL_RESULT_UI_MAX_CHARS = 12_000;
const HEAD_CHARS = 6_000;
const TAIL_CHARS = 4_000;

/** A tool's output as the page shows it; `fullText` is there for "show all" and for copying. */
export type ToolResultDisplay =
  { content: string; truncated: false } | { content: string; truncated: true; fullText: string };

export function truncateToolResultForUi(text: string | null | undefined): ToolResultDisplay {
  const fullText = text ?? "";
  if (fullText.length <= TOOL_RESULT_UI_MAX_CHARS) return { content: fullText, truncated: false };
  const hidden = fullText.length - HEAD_CHARS - TAIL_CHARS;
  const content = [
    fullText.slice(0, HEAD_CHARS),
    `[...output truncated for display: ${hidden} characters hidden...]`,
    fullText.slice(-TAIL_CHARS),
  ].join("\n\n");
  return { content, truncated: true, fullText };
}
