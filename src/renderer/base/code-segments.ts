/** Quotes and list items may hold code blocks of their own, so their marks may stand before a fence. */
const CONTAINERS = /^(?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t])))*[ \t]*/;
const INDENTATION = /^[ \t>]*/;
const OPENING = /^(?:(`{3,})[^`]*|(~{3,}).*)$/;

/**
 * Answers for each line of a text, given in order, whether it belongs to a fenced code block. The fences
 * themselves do, and a block that is never closed runs to the end.
 */
function createFenceReader(): (line: string) => boolean {
  let open = "";
  return (line) => {
    if (!open) {
      const opening = OPENING.exec(line.replace(CONTAINERS, ""));
      open = opening?.[1] ?? opening?.[2] ?? "";
      return open !== "";
    }
    const rest = line.replace(INDENTATION, "").trimEnd();
    if (rest.length >= open.length && rest === open.charAt(0).repeat(rest.length)) open = "";
    return true;
  };
}

/** A run of backticks up to the next run of the same length, within one paragraph. */
export const CODE_SPAN = /(?<![\\`])(`+)(?!`)(?:(?!\n[ \t]*\n)[\s\S])*?(?<!`)\1(?!`)/g;

/** Applies a change to the text outside of fenced and inline code, and leaves all code as it is. */
export function mapPlainSegments(source: string, transform: (text: string) => string): string {
  const isCode = createFenceReader();
  const runs: { isCode: boolean; lines: string[] }[] = [];
  for (const line of source.split("\n")) {
    const kind = isCode(line);
    const last = runs.at(-1);
    if (last?.isCode === kind) last.lines.push(line);
    else runs.push({ isCode: kind, lines: [line] });
  }
  return runs
    .map((run) => (run.isCode ? run.lines.join("\n") : mapOutsideSpans(run.lines.join("\n"), transform)))
    .join("\n");
}

function mapOutsideSpans(text: string, transform: (text: string) => string): string {
  const change = (plain: string) => (plain ? transform(plain) : "");
  let result = "";
  let end = 0;
  for (const span of text.matchAll(CODE_SPAN)) {
    result += change(text.slice(end, span.index)) + span[0];
    end = span.index + span[0].length;
  }
  return result + change(text.slice(end));
}
