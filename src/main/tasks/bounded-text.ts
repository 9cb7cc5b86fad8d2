import { cleanText, listOf } from "../../shared/values/index.ts";

/** The first `count` distinct lines of a list, without the empty ones. */
export function boundedLines(value: unknown, count: number, limit: number): string[] {
  const lines = listOf(value).map((item) => cleanText(item || "", limit));
  return [...new Set(lines.filter(Boolean))].slice(0, count);
}
