import type { FileDiff } from "../../../shared/channels/index.ts";
import { el } from "../../base/index.ts";

const PREFIXES = { add: "+", del: "-", ctx: " " };

export const diffLineElements = (lines: FileDiff["diff"]): HTMLElement[] =>
  lines.map(({ type, content }) =>
    el("div", `diff-hunk-${type}`, { textContent: `${PREFIXES[type] ?? " "}${content}` }),
  );
