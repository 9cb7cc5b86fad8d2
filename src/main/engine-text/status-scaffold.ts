/*
 * After the engine has shortened a long conversation, the model sometimes puts its own hand-off notes in front of the
 * reply. They are told by their rigid form: a few known headings at the head. People ask for such texts as well, so
 * callers look for notes only when the engine has just shortened the conversation. Notes without a reply, and notes
 * that cannot be told from it, stay as they came.
 */

/** Headings that ordinary answers rarely have. */
const ANCHOR_HEADERS: ReadonlySet<string> = new Set([
  "important details",
  "work state",
  "next move",
  "relevant files",
  "constraints & preferences",
  "critical context",
]);
const GENERIC_HEADERS: ReadonlySet<string> = new Set([
  "objective",
  "goal",
  "completed",
  "active",
  "blocked",
  "key decisions",
  "next steps",
  "progress",
  "done",
  "in progress",
]);
/** The notes end with this section, a list of files; the reply may follow it without a blank line. */
const TERMINAL_HEADER = "relevant files";

const MIN_DISTINCT_HEADERS = 4;
const MIN_ANCHOR_HEADERS = 2;
const HEAD_LINE_LIMIT = 120;
const HEAD_CHAR_LIMIT = 8000;
/** How much of a reply is held back while it may still turn out to be notes. */
export const STREAM_HOLD_CHAR_LIMIT = 4096;

const NONE_MARKER = /^[(（]\s*(?:无|none|n\/a)\s*[)）]$/i;
const PLACEHOLDER = /^(?:…|\.{3}|-{3,}|\*{3,})$/;
const FILE_LINE =
  /^(?:[-*•]\s*)?(?:\/|~\/|[a-z]:[\\/]|\S+\.(?:md|markdown|json|js|mjs|cjs|py|ts|tsx|jsx|css|html|txt|gz|zip|tar|yaml|yml|toml|sh|docx|xlsx|pptx|png|jpg|jpeg|webp|svg|mp4|pdf)(?:\s|$|[—:：-]))/i;
/** After a list of files, the first word of a reply could as well be the next file's unfinished name. */
const FIRST_WORD_ONLY = /^(?:[-*•]\s*)?[^\s，。！？]*$/;

interface StatusScaffoldAnalysis {
  readonly firstLineHeader: boolean;
  /** The text begins with notes. */
  readonly startsWithScaffold: boolean;
  /** Where the reply begins: at the text's end when there is none, null when that is unclear. */
  readonly stripIndex: number | null;
}

export type ScaffoldGateVerdict = { readonly action: "hold" | "flush"; readonly text: string };

interface Line {
  readonly text: string;
  readonly start: number;
}

function analyzeStatusScaffold(text: string): StatusScaffoldAnalysis {
  const lines = linesOf(text);
  const head = headOf(lines);
  const found = head.flatMap((line, index) => {
    const header = headerOf(line.text);
    return header ? [{ header, index }] : [];
  });
  const last = found.at(-1);
  const firstLineHeader = last !== undefined && found[0]?.index === head.findIndex(({ text }) => text.trim());
  const headers = [...new Set(found.map(({ header }) => header))];
  const anchors = headers.filter((header) => ANCHOR_HEADERS.has(header));
  if (!last || headers.length < MIN_DISTINCT_HEADERS || anchors.length < MIN_ANCHOR_HEADERS) {
    return { firstLineHeader, startsWithScaffold: false, stripIndex: null };
  }
  const stripIndex = firstLineHeader
    ? replyStart(lines.slice(last.index + 1), last.header === TERMINAL_HEADER, text.length)
    : null;
  return { firstLineHeader, startsWithScaffold: firstLineHeader, stripIndex };
}

/** The reply without the notes in front of it. */
export function stripStatusScaffoldPrefix(text: string): string {
  const { stripIndex } = analyzeStatusScaffold(text);
  return (stripIndex !== null && text.slice(stripIndex).trim()) || text;
}

/**
 * Whether a reply that is still being written may be shown. Asked with the whole text so far after each piece,
 * until it says "flush" for the first time; from then on every piece is shown as it comes.
 */
export function scaffoldStreamGate(text: string): ScaffoldGateVerdict {
  const hold = { action: "hold", text: "" } as const;
  if (!text) return hold;
  const { startsWithScaffold, stripIndex, firstLineHeader } = analyzeStatusScaffold(text);
  if (startsWithScaffold) {
    const reply = stripIndex === null ? "" : text.slice(stripIndex).trimStart();
    return mayBecomeHeader(reply) || FIRST_WORD_ONLY.test(reply) ? hold : { action: "flush", text: reply };
  }
  const isUndecided = firstLineHeader || mayBecomeHeader(text);
  return isUndecided && text.length <= STREAM_HOLD_CHAR_LIMIT ? hold : { action: "flush", text };
}

function linesOf(text: string): Line[] {
  let start = 0;
  return text.split("\n").map((line) => {
    const found = { text: line, start };
    start += line.length + 1;
    return found;
  });
}

function headOf(lines: readonly Line[]): readonly Line[] {
  const end = lines.findIndex(
    (line, index) => index >= HEAD_LINE_LIMIT || line.start + line.text.length + 1 > HEAD_CHAR_LIMIT,
  );
  return end < 0 ? lines : lines.slice(0, end);
}

/** The known heading that a line consists of, whatever marks it as one; "" for other lines. */
function headerOf(line: string): string {
  const header = line
    .trim()
    .replace(/^#{1,6}\s+/, "")
    .replaceAll("**", "")
    .replace(/[:：]\s*$/, "")
    .trim()
    .toLowerCase();
  return ANCHOR_HEADERS.has(header) || GENERIC_HEADERS.has(header) ? header : "";
}

/** A text arrives in pieces as small as "##": whether its first line, still unfinished, may end as a heading. */
function mayBecomeHeader(text: string): boolean {
  const line = text.trimStart();
  if (line.includes("\n")) return false;
  const begun = line
    .replace(/^#{1,6}(?:\s+|$)/, "")
    .replaceAll("*", "")
    .replace(/[:：]\s*$/, "")
    .toLowerCase();
  return [...ANCHOR_HEADERS, ...GENERIC_HEADERS].some((header) => header.startsWith(begun));
}

function replyStart(afterHeader: readonly Line[], isFileList: boolean, textEnd: number): number | null {
  if (isFileList) return afterHeader.find((line) => !isFileListLine(line.text))?.start ?? textEnd;
  const gap = afterHeader.findIndex((line) => !line.text.trim());
  if (gap < 0) return null;
  return afterHeader.slice(gap).find((line) => line.text.trim())?.start ?? textEnd;
}

function isFileListLine(line: string): boolean {
  const text = line.trim();
  return !text || NONE_MARKER.test(text) || PLACEHOLDER.test(text) || FILE_LINE.test(text);
}
