import { colourCode } from "./code-colours.ts";
import { renderMermaidBlocks } from "./diagrams.ts";
import { beginRender, pageTurn, renderInSlices } from "./host.ts";
import { mathRenderer } from "./libraries.ts";
import { PART_COST, patchPart } from "./parts.ts";
import { type FinalOptions, Render } from "./render.ts";
import { splitMarkdown, withLineFeeds } from "./syntax/sections.ts";

/** How long a render may hold up the page before it gets a turn. */
const SLICE_MS = 30;
/** The same where the text can be read already. */
const UPGRADE_SLICE_MS = 8;

/** The text that each host shows, or begins to show. */
const shownTexts = new WeakMap<HTMLElement, string>();

/** Renders at once what a slice of time allows, which is all of a usual text, and the rest soon after. */
async function show(
  host: HTMLElement,
  text: string,
  options: FinalOptions,
  isCurrent: () => boolean,
): Promise<{ lacksMath: boolean }> {
  const isUpgrade = host.dataset.streamMode === "rendered" || shownTexts.get(host) === text;
  delete host.dataset.streamMode;
  shownTexts.set(host, text);
  let lacksMath = false;
  function* steps(): Generator<void> {
    const render = new Render(host, text, { ...options, isComplete: true });
    const parts = splitMarkdown(text, render.blocks, PART_COST);
    if (parts.length > 1 && !isUpgrade) host.replaceChildren();
    let long = 0;
    for (const [index, part] of parts.entries()) {
      if (index > 0) yield;
      const { nodes, fills } = render.draw(part, long);
      long += fills.length;
      patchPart(host, index, nodes, { isLast: index === parts.length - 1 });
      for (const fill of fills) while (!fill.next().done) yield;
    }
    lacksMath = render.lacksMath;
  }
  // The frame in which a turn ends has much else to do.
  if (isUpgrade && host.textContent.length > PART_COST) await pageTurn();
  await renderInSlices(host, text, steps(), { sliceMs: isUpgrade ? UPGRADE_SLICE_MS : SLICE_MS, isCurrent });
  return { lacksMath };
}

const underWay = new Set<{ host: HTMLElement }>();

/** Whether a finished text within this part of the page is not there as a whole yet. */
export const isBeingDrawn = (tree: Element): boolean => [...underWay].some(({ host }) => tree.contains(host));

/**
 * Renders a finished text. It can be read when the call returns; colours of code, formulas and diagrams follow by
 * themselves once their libraries are loaded. The promise, which never fails, says when all of it is there.
 */
export async function renderMarkdownFinal(
  host: HTMLElement | null,
  written: string,
  options: FinalOptions = {},
): Promise<void> {
  if (!host) return;
  const work = { host };
  underWay.add(work);
  await renderWhole(host, written, options);
  // What came last gets its height in the next frame, and is on screen only after it.
  requestAnimationFrame(() => setTimeout(() => underWay.delete(work)));
}

async function renderWhole(host: HTMLElement, written: string, options: FinalOptions): Promise<void> {
  const isCurrent = beginRender(host);
  const text = withLineFeeds(written);
  const { lacksMath } = await show(host, text, options, isCurrent);
  if (!isCurrent()) return;
  const drawn = renderMermaidBlocks(host);
  if (lacksMath && (await mathRenderer.load())) {
    // Many answers may have waited for the library: each gets a turn of its own.
    await pageTurn();
    if (isCurrent()) await show(host, text, options, isCurrent);
  }
  if (isCurrent()) await colourCode(host, isCurrent);
  await drawn;
}
