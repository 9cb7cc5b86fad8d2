import { guard } from "lit-html/directives/guard.js";
import { directedLines, fileNameInOrder, writeWords } from "./directed-lines.ts";

type Handlers = {
  [Name in keyof GlobalEventHandlersEventMap as `on${Capitalize<Name>}`]?: (
    event: GlobalEventHandlersEventMap[Name],
  ) => void;
};

type Attributes = Handlers & {
  textContent?: string;
  /** Takes the place of the text. It runs as its first letter does, as in every file dialog. */
  fileName?: string;
  /** Only for the page's own constant markup. */
  innerHTML?: string;
  title?: string;
} & { readonly [name: string]: unknown };

export function $(id: string): HTMLElement | null {
  return document.getElementById(id);
}

/** An element that the page's markup must hold. */
export function pageElement<Type extends HTMLElement>(id: string, type: new () => Type): Type {
  const found = $(id);
  if (found instanceof type) return found;
  throw new Error(`The page has no ${type.name} with the id ${id}.`);
}

/**
 * Creates an element: keys that begin with "on" are listeners, all others attributes. A text with a direction of its own
 * keeps its numbers in order.
 */
export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = "",
  attributes: Attributes = {},
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  if (attributes.fileName !== undefined) element.dir = "auto";
  const hasOwnDirection = (attributes.dir ?? (tag === "bdi" ? "auto" : "")) === "auto";
  for (const [name, value] of Object.entries(attributes)) {
    if (value === undefined) continue;
    if (name === "fileName") element.replaceChildren(...fileNameInOrder(String(value)));
    else if (name === "textContent" && hasOwnDirection) writeWords(element, String(value));
    else if (name === "textContent") element.textContent = String(value);
    else if (name === "innerHTML") element.innerHTML = String(value);
    else if (name.startsWith("on") && typeof value === "function")
      element.addEventListener(name.slice(2).toLowerCase(), value as EventListener);
    else element.setAttribute(name, String(value));
  }
  return element;
}

/** The same in a template. */
export const drawWords = (text: string): unknown => guard([text], () => directedLines(text));

/** Escapes a value for use inside a selector. */
export function cssEscape(value: unknown): string {
  return CSS.escape(String(value));
}

/** A long conversation shows each icon hundreds of times. */
const drawnIcons = new Map<string, Element>();

/**
 * An icon in the colour and about the size of its text, from the file that `lucide-static` has for it:
 * `import search from "lucide-static/icons/search.svg?raw"`. Icons with a direction are mirrored with the page.
 */
export function icon(drawing: string, options: { hasDirection?: boolean } = {}): Element {
  const known = drawnIcons.get(drawing) ?? parseIcon(drawing);
  drawnIcons.set(drawing, known);
  const svg = document.importNode(known, true);
  svg.setAttribute("class", options.hasDirection ? "icon has-direction" : "icon");
  svg.setAttribute("aria-hidden", "true");
  return svg;
}

/** An icon in a template. It stays the same element: one that is replaced under a pressed mouse costs the click. */
export const drawIcon = (drawing: string, options?: { hasDirection?: boolean }): unknown =>
  guard([drawing], () => icon(drawing, options));

function parseIcon(drawing: string): Element {
  const holder = document.createElement("template");
  holder.innerHTML = drawing;
  const svg = holder.content.querySelector("svg");
  if (!svg) throw new Error("An icon must be an SVG drawing.");
  return svg;
}

const KIB = 1024;

export function formatFileSize(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`;
  if (bytes < KIB * KIB) return `${(bytes / KIB).toFixed(1)} KB`;
  return `${(bytes / (KIB * KIB)).toFixed(1)} MB`;
}
