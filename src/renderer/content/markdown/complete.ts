import { renderMermaidBlocks } from "./diagrams.ts";
import { enhanceRenderedMarkdown } from "./enhance.ts";
import { beginRender, renderOrShowPlain } from "./host.ts";
import { codeHighlighter, type Library, mathRenderer } from "./libraries.ts";
import { hasFormulas } from "./math.ts";
import { patchChildren } from "./patch.ts";
import { type MarkdownOptions, parseMarkdown } from "./render.ts";
import { splitMarkdown } from "./stream-prefix.ts";

export interface FinalOptions extends MarkdownOptions {
  /** Adds to what was rendered before it comes into the page, each time that it is rendered again. */
  finish?: (tree: DocumentFragment) => void;
}

/** How long a render may hold up the page before it gets a turn. */
const SLICE_MS = 30;
const PIECE_LENGTH = 6_000;

const pageTurn = () => new Promise<void>((resolve) => setTimeout(resolve));

/** The text that each host shows, or begins to show. */
const shownTexts = new WeakMap<HTMLElement, string>();

/** Renders at once what a slice of time allows, which is all of a usual text, and the rest soon after. */
async function show(
  host: HTMLElement,
  text: string,
  { basePath = "", finish }: FinalOptions,
  isCurrent: () => boolean,
): Promise<void> {
  const tools = { basePath, highlighter: codeHighlighter.loaded, math: mathRenderer.loaded };
  const isUpgrade = host.dataset.streamMode === "rendered" || shownTexts.get(host) === text;
  delete host.dataset.streamMode;
  shownTexts.set(host, text);
  const pieces = splitMarkdown(text, PIECE_LENGTH);
  if (pieces.length > 1 && !isUpgrade) host.replaceChildren();
  let nodes = 0;
  let end = performance.now() + SLICE_MS;
  for (const [index, piece] of pieces.entries()) {
    if (performance.now() > end) {
      await pageTurn();
      if (!isCurrent()) return;
      end = performance.now() + SLICE_MS;
    }
    const isRendered = renderOrShowPlain(host, text, () => {
      const tree = parseMarkdown(piece, tools);
      enhanceRenderedMarkdown(tree, host, { isComplete: true });
      finish?.(tree);
      const fresh = [...tree.childNodes];
      patchChildren(host, fresh, { from: nodes, isEnd: index === pieces.length - 1 });
      nodes += fresh.length;
    });
    if (!isRendered) return;
  }
}

/** The libraries that would show more of the host's text and are not loaded yet. */
function missingLibraries(host: HTMLElement, text: string): Library<unknown>[] {
  const missing: Library<unknown>[] = [];
  if (!codeHighlighter.loaded && host.querySelector(".markdown-code-frame > pre:not(.markdown-diff)"))
    missing.push(codeHighlighter);
  if (!mathRenderer.loaded && hasFormulas(text)) missing.push(mathRenderer);
  return missing;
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
  const loaded = await Promise.all(missingLibraries(host, text).map((library) => library.load()));
  if (loaded.some((library) => library !== null)) {
    // Many answers may have waited for the same library: each gets a turn of its own.
    await pageTurn();
    if (isCurrent()) await show(host, text, options, isCurrent);
  }
  await drawn;
}
