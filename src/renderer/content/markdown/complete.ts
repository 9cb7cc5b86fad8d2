import { colourCode } from "./code-colours.ts";
import { renderMermaidBlocks } from "./diagrams.ts";
import { enhanceRenderedMarkdown } from "./enhance.ts";
import { beginRender, pageTurn, renderOrShowPlain } from "./host.ts";
import { mathRenderer } from "./libraries.ts";
import { hasFormulas } from "./math.ts";
import { PART_LENGTH, patchPart } from "./parts.ts";
import { type MarkdownOptions, parseMarkdown } from "./render.ts";
import { splitMarkdown } from "./stream-prefix.ts";

export interface FinalOptions extends MarkdownOptions {
  /** Adds to what was rendered before it comes into the page, each time that it is rendered again. */
  finish?: (tree: DocumentFragment) => void;
}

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
  { basePath = "", finish }: FinalOptions,
  isCurrent: () => boolean,
): Promise<void> {
  const tools = { basePath, isComplete: true, math: mathRenderer.loaded };
  const isUpgrade = host.dataset.streamMode === "rendered" || shownTexts.get(host) === text;
  delete host.dataset.streamMode;
  shownTexts.set(host, text);
  const sliceMs = isUpgrade ? UPGRADE_SLICE_MS : SLICE_MS;
  const parts = splitMarkdown(text, PART_LENGTH);
  if (parts.length > 1 && !isUpgrade) host.replaceChildren();
  let end = performance.now() + sliceMs;
  for (const [index, part] of parts.entries()) {
    if (performance.now() > end) {
      await pageTurn();
      if (!isCurrent()) return;
      end = performance.now() + sliceMs;
    }
    const isRendered = renderOrShowPlain(host, text, () => {
      const tree = parseMarkdown(part, tools);
      enhanceRenderedMarkdown(tree, host, { isComplete: true });
      finish?.(tree);
      patchPart(host, index, [...tree.childNodes], { isLast: index === parts.length - 1 });
    });
    if (!isRendered) return;
  }
}

/**
 * Renders a finished text. It can be read when the call returns; colours of code, formulas and diagrams follow by
 * themselves once their libraries are loaded. The promise, which never fails, says when all of it is there.
 */
export async function renderMarkdownFinal(
  host: HTMLElement | null,
  text: string,
  options: FinalOptions = {},
): Promise<void> {
  if (!host) return;
  const isCurrent = beginRender(host);
  await show(host, text, options, isCurrent);
  if (!isCurrent()) return;
  const drawn = renderMermaidBlocks(host);
  if (!mathRenderer.loaded && hasFormulas(text) && (await mathRenderer.load())) {
    // Many answers may have waited for the library: each gets a turn of its own.
    await pageTurn();
    if (isCurrent()) await show(host, text, options, isCurrent);
  }
  if (isCurrent()) await colourCode(host, isCurrent);
  await drawn;
}
