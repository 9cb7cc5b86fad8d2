import { createFenceReader } from "./fences.ts";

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
