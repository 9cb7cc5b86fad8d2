import type { FileDiff } from "../../../shared/channels/index.ts";
import { el } from "../../base/index.ts";

const PREFIXES = { add: "+", del: "-", ctx: " " };

export const diffLineElements = (lines: FileDiff["diff"]): HTMLElement[] =>
  lines.map(({ type, content }) =>
    el("div", `diff-hunk-${type}`, { textContent: `${PREFIXES[type] ?? " "}${content}` }),
  );

/** The changed lines, each with its neighbours. */
export function changedLines(diff: FileDiff["diff"]): FileDiff["diff"] {
  const isNear = (index: number) =>
    diff.slice(Math.max(0, index - 2), index + 3).some(({ type }) => type !== "ctx");
  return diff.filter((_, index) => isNear(index));
}
