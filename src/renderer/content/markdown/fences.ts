/** A text as a fenced code block. Its fence is longer than any run in the text, so it holds the text whole. */
export function fencedCode(text: string, language = ""): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length));
  const fence = "`".repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}
