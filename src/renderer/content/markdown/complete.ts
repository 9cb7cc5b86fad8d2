import { renderMermaidBlocks } from "./diagrams.ts";
import { enhanceRenderedMarkdown } from "./enhance.ts";
import { beginRender, renderOrShowPlain } from "./host.ts";
import { codeHighlighter, type Library, mathRenderer } from "./libraries.ts";
import { hasFormulas } from "./math.ts";
import { patchChildren } from "./patch.ts";
import { type MarkdownOptions, parseMarkdown } from "./render.ts";

/** How long renders that waited for a library may hold up the page before it gets a turn. */
const SLICE_MS = 12;

function show(host: HTMLElement, text: string, basePath: string): void {
  renderOrShowPlain(host, text, () => {
    const tools = { basePath, highlighter: codeHighlighter.loaded, math: mathRenderer.loaded };
    const tree = parseMarkdown(text, tools);
    enhanceRenderedMarkdown(tree, host, { isComplete: true });
    patchChildren(host, [...tree.childNodes]);
  });
  delete host.dataset.streamMode;
}

/** The libraries that would show more of the host's text and are not loaded yet. */
function missingLibraries(host: HTMLElement, text: string): Library<unknown>[] {
  const missing: Library<unknown>[] = [];
  if (!codeHighlighter.loaded && host.querySelector(".markdown-code-frame > pre:not(.markdown-diff)"))
    missing.push(codeHighlighter);
  if (!mathRenderer.loaded && hasFormulas(text)) missing.push(mathRenderer);
  return missing;
}

const loadAll = async (libraries: Library<unknown>[]): Promise<boolean> =>
  (await Promise.all(libraries.map((library) => library.load()))).some((library) => library !== null);

const waiting: (() => void)[] = [];

/** Many answers may wait for one library: the page goes on between them. */
function renderSoon(render: () => void): void {
  waiting.push(render);
  if (waiting.length === 1) setTimeout(renderWaiting);
}

function renderWaiting(): void {
  const end = performance.now() + SLICE_MS;
  let done = 0;
  for (const render of waiting) {
    render();
    done += 1;
    if (performance.now() > end) break;
  }
  waiting.splice(0, done);
  if (waiting.length) setTimeout(renderWaiting);
}

/**
 * Renders a finished text at once. Colours of code and formulas follow by themselves as soon as their libraries
 * are loaded, and so do diagrams.
 */
export function renderMarkdownFinal(
  host: HTMLElement | null,
  text: string,
  { basePath = "" }: MarkdownOptions = {},
): void {
  if (!host) return;
  const isCurrent = beginRender(host);
  show(host, text, basePath);
  void renderMermaidBlocks(host);
  const missing = missingLibraries(host, text);
  if (!missing.length) return;
  void loadAll(missing).then((isMore) => {
    if (isMore) renderSoon(() => isCurrent() && show(host, text, basePath));
  });
}

/** Renders a finished text and waits until its colours, formulas and diagrams are there as well. */
export async function renderMarkdown(
  host: HTMLElement,
  text: string,
  { basePath = "" }: MarkdownOptions = {},
): Promise<void> {
  const isCurrent = beginRender(host);
  show(host, text, basePath);
  if ((await loadAll(missingLibraries(host, text))) && isCurrent()) show(host, text, basePath);
  await renderMermaidBlocks(host);
}
