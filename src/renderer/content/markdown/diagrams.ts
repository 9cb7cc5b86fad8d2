import { el, t } from "../../base/index.ts";
import { hashContent } from "./escape.ts";
import { diagramRenderer } from "./libraries.ts";
import { sanitizeMermaidSource } from "./mermaid-detect.ts";
import { sanitizeDrawing } from "./sanitize.ts";

/** Undefined while it is being drawn, null when that failed. */
type Drawing = Element | null | undefined;

/** The drawings of one host by their source. They outlive each render, so that nothing is drawn twice. */
const drawings = new WeakMap<HTMLElement, Map<string, Drawing>>();

const SOURCES = "pre.markdown-mermaid-source > code";

function drawingElement(source: string, drawing: Drawing): HTMLElement {
  const element = el("div", "markdown-mermaid", { "data-diagram": hashContent(source), dir: "ltr" });
  if (drawing) element.append(drawing.cloneNode(true));
  else element.textContent = drawing === null ? source : t("markdown.drawing");
  element.classList.toggle("markdown-mermaid-error", drawing === null);
  return element;
}

/** Puts what is drawn already in the place of its source. */
export function placeDrawings(tree: ParentNode, host: HTMLElement): void {
  const known = drawings.get(host);
  if (!known) return;
  for (const code of tree.querySelectorAll(SOURCES)) {
    const source = sanitizeMermaidSource(code.textContent);
    if (known.has(source)) code.parentElement?.replaceWith(drawingElement(source, known.get(source)));
  }
}

async function draw(source: string): Promise<Element | null> {
  const renderer = await diagramRenderer.load();
  if (!renderer) return null;
  try {
    const id = `tovix_mermaid_${Math.abs(Number(hashContent(source)))}_${Date.now()}`;
    const { svg } = await renderer.render(id, source);
    return sanitizeDrawing(svg).firstElementChild;
  } catch (error) {
    console.warn("[markdown] Mermaid render failed", error);
    return null;
  }
}

/** Draws the diagrams whose sources the host holds, one after the other. */
export async function renderMermaidBlocks(host: HTMLElement): Promise<void> {
  const known = drawings.get(host) ?? new Map<string, Drawing>();
  drawings.set(host, known);
  const sources = [...host.querySelectorAll(SOURCES)].map((code) => sanitizeMermaidSource(code.textContent));
  const wanted = [...new Set(sources)].filter((source) => !known.has(source));
  for (const source of wanted) known.set(source, undefined);
  placeDrawings(host, host);
  for (const source of wanted) {
    const drawing = await draw(source);
    known.set(source, drawing);
    for (const place of host.querySelectorAll(`.markdown-mermaid[data-diagram="${hashContent(source)}"]`))
      place.replaceWith(drawingElement(source, drawing));
  }
}
