import { listOf } from "../../shared/values/index.ts";
import { firstUnits, oneLine } from "../engine-text/index.ts";

/** Any value as one line of at most `limit` characters. Doing it again changes nothing. */
export function boundedLine(value: unknown, limit: number): string {
  return firstUnits(oneLine(String(value ?? "")), limit).trimEnd();
}

/** The first `count` distinct lines of a list, without the empty ones. */
export function boundedLines(value: unknown, count: number, limit: number): string[] {
  const lines = listOf(value).map((item) => boundedLine(item || "", limit));
  return [...new Set(lines.filter(Boolean))].slice(0, count);
}
