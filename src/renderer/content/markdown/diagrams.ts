import { asDrawnLine, directionOfLines, hasReversedWord } from "../../../shared/text-direction/index.ts";
import { el, t } from "../../base/index.ts";
import { diagramRenderer } from "./libraries.ts";
import { sanitizeMermaidSource } from "./mermaid-detect.ts";
import { sanitizeDrawing } from "./sanitize.ts";

/** Undefined while it is being drawn, null when that failed. */
type Drawing = Element | null | undefined;

/** The drawings of one host by their source. They outlive each render, so that nothing is drawn twice. */
const drawings = new WeakMap<HTMLElement, Map<string, Drawing>>();

const SOURCES = "pre.markdown-mermaid-source > code";

let names = 0;
const newName = (): string => `tovix_mermaid_${++names}`;

/** Parts of a drawing refer to each other by ids, and an id holds for the whole page. */
function copyWithOwnIds(drawing: Element): Node {
  const copy = drawing.cloneNode(true) as Element;
  const elements = [copy, ...copy.querySelectorAll("*")];
  const ids = new Map(elements.filter(({ id }) => id).map(({ id }) => [id, newName()]));
  const renamed = (id: string) => ids.get(id) ?? id;
  for (const attribute of elements.flatMap((element) => [...element.attributes])) {
    const { name, value } = attribute;
    if (name === "id") attribute.value = renamed(value);
    else if (/^aria-(?:labelled|described)by$/.test(name)) attribute.value = value.replace(/\S+/g, renamed);
    else if (name.endsWith("href") || value.includes("url("))
      attribute.value = value.replace(/(?<=(?:^|url\(["']?)#)[^"')]+/g, renamed);
  }
  return copy;
}

/** What the places of one diagram are known by within their host. */
const keyOf = (source: string, known: Map<string, Drawing>): string =>
  String([...known.keys()].indexOf(source));

/** The words that a drawing in the host was made of. */
export const sourceOfDrawing = (host: HTMLElement, { dataset }: HTMLElement): string =>
  [...(drawings.get(host)?.keys() ?? [])][Number(dataset.diagram)] ?? "";

function drawingElement(source: string, known: Map<string, Drawing>): HTMLElement {
  const drawing = known.get(source);
  const element = el("div", "markdown-mermaid", { "data-diagram": keyOf(source, known), dir: "ltr" });
  if (drawing) element.append(copyWithOwnIds(drawing));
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
    if (known.has(source)) code.parentElement?.replaceWith(drawingElement(source, known));
  }
}

/** The renderer sets every label from the left. A part of one that has a place of its own is another line. */
function keepLabelsInOrder(drawing: Element): void {
  const lines = [...drawing.querySelectorAll("text")].flatMap((label) => {
    const rows = [...label.querySelectorAll("tspan[x]")];
    return rows.length > 0 ? rows : [label];
  });
  const around = directionOfLines(lines.map(({ textContent }) => textContent).join("\n"));
  for (const line of lines) {
    const texts: Text[] = [];
    const nodes = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
    while (nodes.nextNode()) texts.push(nodes.currentNode as Text);
    const inOrder = asDrawnLine(
      texts.map(({ data }) => data),
      around,
    );
    for (const [index, text] of texts.entries()) text.data = inOrder[index] ?? "";
  }
}

async function draw(source: string): Promise<Element | null> {
  const renderer = await diagramRenderer.load();
  if (!renderer) return null;
  try {
    const { svg } = await renderer.render(newName(), source);
    const drawing = sanitizeDrawing(svg).firstElementChild;
    if (drawing instanceof SVGElement) drawing.style.setProperty("--drawn-width", drawing.style.maxWidth);
    if (drawing && hasReversedWord(drawing.textContent)) keepLabelsInOrder(drawing);
    return drawing;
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
    known.set(source, await draw(source));
    for (const place of host.querySelectorAll(`.markdown-mermaid[data-diagram="${keyOf(source, known)}"]`))
      place.replaceWith(drawingElement(source, known));
  }
}
