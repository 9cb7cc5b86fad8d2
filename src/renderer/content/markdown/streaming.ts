import { prepareColours } from "./code-colours.ts";
import { enhanceRenderedMarkdown } from "./enhance.ts";
import { beginRender, renderOrShowPlain } from "./host.ts";
import { mathRenderer } from "./libraries.ts";
import { hasFormulas } from "./math.ts";
import { PART_LENGTH, partHolder, patchPart } from "./parts.ts";
import { type MarkdownOptions, parseMarkdown } from "./render.ts";
import { partText } from "./stream-prefix.ts";
import { completeGrowingTable } from "./tables.ts";

/** The settled beginning of a growing text, and where the host shows its end. */
interface Settled {
  text: string;
  /** The part of the host that grows, and how much of the text is in it. */
  part: number;
  length: number;
  /** The first nodes of that part show it. */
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
    lastNodeOf(host, known) === known.last;
  return isUsable ? known : start;
}

const lastNodeOf = (host: HTMLElement, { part, nodes }: Settled): ChildNode | null =>
  partHolder(host, part)?.childNodes[nodes - 1] ?? null;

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
    const tools = { basePath, isComplete: false, math: mathRenderer.loaded };
    const nodesOf = (part: string): ChildNode[] => {
      if (!part) return [];
      const tree = parseMarkdown(part, tools);
      enhanceRenderedMarkdown(tree, host, { isComplete: false });
      return [...tree.childNodes];
    };
    const start = {
      text: "",
      part: 0,
      length: 0,
      nodes: 0,
      last: null,
      basePath,
      hasMath: tools.math !== null,
    };
    const shown = { ...settledPart(host, text, start), hasMath: start.hasMath };
    const rest = text.slice(shown.text.length);
    const { closed, settled, open } = partText(rest, PART_LENGTH, shown.length);
    for (const part of closed) {
      patchPart(host, shown.part, nodesOf(part), { from: shown.nodes, isLast: false });
      Object.assign(shown, { part: shown.part + 1, length: 0, nodes: 0 });
    }
    const fresh = nodesOf(settled);
    const tail = nodesOf(completeGrowingTable(open));
    patchPart(host, shown.part, [...fresh, ...tail], { from: shown.nodes, isLast: true });
    shown.text = text.slice(0, text.length - open.length);
    shown.length += settled.length;
    shown.nodes += fresh.length;
    shown.last = lastNodeOf(host, shown);
    settledParts.set(host, shown);
    host.dataset.streamMode = "rendered";
    // What the finished answer will need begins to load.
    if (rest.includes("```")) prepareColours();
    if (!mathRenderer.loaded && hasFormulas(rest)) void mathRenderer.load();
  });
}
