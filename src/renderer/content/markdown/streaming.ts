import { prepareColours } from "./code-colours.ts";
import { beginRender, renderInSlices, renderOrShowPlain } from "./host.ts";
import { mathRenderer } from "./libraries.ts";
import { PART_COST, partHolder, patchPart } from "./parts.ts";
import { type MarkdownOptions, Render } from "./render.ts";
import { partText, type Section, withLineFeeds } from "./syntax/sections.ts";

/** How long a call may go on filling long lists and tables; what is left follows soon after. */
const SLICE_MS = 8;

/** The settled beginning of a growing text, and where the host shows its end. */
interface Settled {
  text: string;
  /** The part of the host that grows, and what its text took to draw. */
  part: number;
  cost: number;
  /** The first nodes of that part show it. */
  nodes: number;
  last: ChildNode | null;
  /** Of its long lists and tables: how many there are, and what is still to be drawn. */
  long: number;
  fills: Iterator<void>[];
  basePath: string;
  /** It may hold formulas that could not be drawn yet. */
  lacksMath: boolean;
}

const settledParts = new WeakMap<HTMLElement, Settled>();

function settledPart(host: HTMLElement, text: string, basePath: string): Settled {
  const known = settledParts.get(host);
  const isUsable =
    known &&
    host.dataset.streamMode === "rendered" &&
    text.startsWith(known.text) &&
    known.basePath === basePath &&
    !(known.lacksMath && mathRenderer.loaded) &&
    lastNodeOf(host, known) === known.last;
  if (isUsable) return { ...known };
  return {
    text: "",
    part: 0,
    cost: 0,
    nodes: 0,
    last: null,
    long: 0,
    fills: [],
    basePath,
    lacksMath: false,
  };
}

const lastNodeOf = (host: HTMLElement, { part, nodes }: Settled): ChildNode | null =>
  partHolder(host, part)?.childNodes[nodes - 1] ?? null;

/** A fill stays in its list until it is done, so that a later call goes on with it. */
function* fill(...lists: Iterator<void>[][]): Generator<void> {
  for (const fills of lists)
    for (let [first] = fills; first; [first] = fills)
      if (first.next().done) fills.shift();
      else yield;
}

/**
 * Renders a text that still grows; call it with the whole text each time. Only what is not settled yet is parsed
 * and touched, so a long answer costs no more than a short one.
 */
export function renderStreamingMarkdown(
  host: HTMLElement | null,
  written: string,
  { basePath = "", folder = "" }: MarkdownOptions = {},
): void {
  if (!host || !written) return;
  const isCurrent = beginRender(host);
  const text = withLineFeeds(written);
  let steps = fill();
  let lacksMath = false;
  const isRendered = renderOrShowPlain(host, text, () => {
    const shown = settledPart(host, text, basePath);
    const rest = text.slice(shown.text.length);
    const render = new Render(host, text, { basePath, folder, isComplete: false, from: shown.text.length });
    const settle = ({ blocks }: Section): ChildNode[] => {
      const { nodes, fills } = render.draw(blocks, shown.long);
      shown.long += fills.length;
      shown.fills.push(...fills);
      if (blocks.length > 0)
        shown.lacksMath ||= render.lacksMath || (fills.length > 0 && !mathRenderer.loaded);
      return nodes;
    };
    const { closed, settled, open } = partText(rest, render.blocks, PART_COST, shown.cost);
    for (const part of closed) {
      patchPart(host, shown.part, settle(part), { from: shown.nodes, isLast: false });
      Object.assign(shown, { part: shown.part + 1, cost: 0, nodes: 0 });
    }
    const fresh = settle(settled);
    const tail = render.draw(open.blocks, shown.long);
    patchPart(host, shown.part, [...fresh, ...tail.nodes], { from: shown.nodes, isLast: true });
    shown.text = text.slice(0, text.length - open.length);
    shown.cost += settled.cost;
    shown.nodes += fresh.length;
    shown.last = lastNodeOf(host, shown);
    settledParts.set(host, shown);
    host.dataset.streamMode = "rendered";
    steps = fill(shown.fills, tail.fills);
    lacksMath = render.lacksMath;
    // The finished answer will need them.
    if (rest.includes("```")) prepareColours();
  });
  if (isRendered) void renderInSlices(host, text, steps, { sliceMs: SLICE_MS, isCurrent });
  // The text may not grow for minutes, while a tool works.
  if (lacksMath)
    void mathRenderer.load().then((math) => {
      if (math && isCurrent()) renderStreamingMarkdown(host, written, { basePath, folder });
    });
}
