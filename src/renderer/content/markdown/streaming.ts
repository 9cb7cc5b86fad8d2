import { enhanceRenderedMarkdown } from "./enhance.ts";
import { beginRender, renderOrShowPlain } from "./host.ts";
import { codeHighlighter, mathRenderer } from "./libraries.ts";
import { hasFormulas } from "./math.ts";
import { patchChildren } from "./patch.ts";
import { type MarkdownOptions, parseMarkdown } from "./render.ts";
import { stableStreamPrefix } from "./stream-prefix.ts";
import { completeGrowingTable } from "./tables.ts";

/** The settled beginning of a growing text, and the host's first children that show it. */
interface Settled {
  text: string;
  nodes: number;
  last: ChildNode | null;
  /** What it was rendered with. */
  basePath: string;
  hasMath: boolean;
}

const settledParts = new WeakMap<HTMLElement, Settled>();

function settledPart(host: HTMLElement, text: string, start: Settled): Settled {
  const known = settledParts.get(host);
  const isUsable =
    known &&
    host.dataset.streamMode === "rendered" &&
    text.startsWith(known.text) &&
    known.basePath === start.basePath &&
    // Formulas that were settled before they could be drawn are drawn now.
    (known.hasMath === start.hasMath || !hasFormulas(known.text)) &&
    (host.childNodes[known.nodes - 1] ?? null) === known.last;
  return isUsable ? known : start;
}

/**
 * Renders a text that still grows; call it with the whole text each time. Only what is not settled yet is parsed
 * and touched, so a long answer costs no more than a short one.
 */
export function renderStreamingMarkdown(
  host: HTMLElement | null,
  text: string,
  { basePath = "" }: MarkdownOptions = {},
): void {
  if (!host || !text) return;
  beginRender(host);
  renderOrShowPlain(host, text, () => {
    const tools = { basePath, highlighter: null, math: mathRenderer.loaded };
    const nodesOf = (part: string): ChildNode[] => {
      if (!part) return [];
      const tree = parseMarkdown(part, tools);
      enhanceRenderedMarkdown(tree, host, { isComplete: false });
      return [...tree.childNodes];
    };
    const start = { text: "", nodes: 0, last: null, basePath, hasMath: tools.math !== null };
    const before = settledPart(host, text, start);
    const rest = text.slice(before.text.length);
    const prefix = stableStreamPrefix(rest);
    const settled = nodesOf(prefix);
    const tail = completeGrowingTable(rest.slice(prefix.length));
    patchChildren(host, [...settled, ...nodesOf(tail)], { from: before.nodes, isEnd: true });
    const nodes = before.nodes + settled.length;
    const last = host.childNodes[nodes - 1] ?? null;
    settledParts.set(host, { ...start, text: before.text + prefix, nodes, last });
    host.dataset.streamMode = "rendered";
    loadAhead(rest);
  });
}

/** Begins to load what the finished answer will need, without waiting for it. */
function loadAhead(text: string): void {
  if (!codeHighlighter.loaded && text.includes("```")) void codeHighlighter.load();
  if (!mathRenderer.loaded && hasFormulas(text)) void mathRenderer.load();
}
