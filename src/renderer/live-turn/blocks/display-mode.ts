import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";

export type DisplayMode = "hidden" | "compact" | "primary";

const NAMED_MODES: ReadonlyMap<string, DisplayMode> = new Map([
  ["hidden", "hidden"],
  ["none", "hidden"],
  ["compact", "compact"],
  ["reference", "compact"],
  ["primary", "primary"],
  ["preview", "primary"],
  ["expanded", "primary"],
]);

/** Where a file comes from that the turn wrote itself, or hands over by name: older files are never listed. */
const OWN_SOURCES = new Set(["content_block", "file_change", "tool_write", "assistant_text"]);

const sourceList = ({ source }: ResultBlock): string[] =>
  textOf(source)
    .split(",")
    .map((name) => name.trim())
    .filter(Boolean);

/** A file that the turn made is shown in full, one that only its tools mention as a small chip. */
export function artifactDisplayMode(block: ResultBlock): DisplayMode {
  const named = NAMED_MODES.get((textOf(block.display) || textOf(block.preview)).toLowerCase());
  if (named) return named;
  const sources = sourceList(block);
  return !sources.length || sources.some((source) => OWN_SOURCES.has(source)) ? "primary" : "compact";
}
