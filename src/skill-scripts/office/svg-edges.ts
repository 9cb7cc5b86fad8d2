/* Texts of a drawing that run over its edge, or over that of the shape on which they stand. */
import { type Element, XMLSerializer } from "@xmldom/xmldom";
import { elementsIn } from "./office-package.ts";
import { sharp } from "./picture.ts";
import { shortList } from "./short-list.ts";
import { elementsWithWords, readableSvg } from "./svg-words.ts";

const [MAX_LISTED, MAX_LETTERS] = [10, 60];

const CUT =
  "These texts run over the edge of the picture, which lacks what lies beyond. Unless that is meant, break them into more lines, make their letters smaller or the picture larger, and draw it again.";
const OVER_SHAPE =
  "These texts run over the edge of the shape on which they stand. Look at them, and where that isn't meant, break them into more lines, make their letters smaller or the shape larger, and draw it again.";

/** The words are told as they were written. */
const SIGNS_OF_ORDER = /[\u200e\u200f\u202a-\u202c]/g;

const SHAPES = ["rect", "circle", "ellipse", "polygon", "path"];
const OTHERS = ["line", "polyline", "image", "use"];
/** Only its own colour tells an element's pixels from those of others. */
const LOOK =
  "*{clip-path:none!important;mask:none!important;filter:none!important;opacity:1!important;fill-opacity:1!important;" +
  "stroke:none!important;shape-rendering:crispEdges!important}";

/** What is drawn around the picture, in shares of its shorter side. */
const MARGIN = 0.2;
const MOST_PIXELS = 6_000_000;
const MOST_GROWTH = 2;
/** Of each of the three colours. The pale rim of a letter keeps its shade. */
const SHADES = 64;
const SHADE = 256 / SHADES;
const MOST_ELEMENTS = SHADES ** 2 - 1;
const LEAST_COVER = 128;
/** In pixels. The edge of a shape may be drawn between two of them. */
const ROUNDED = 1;
/** Where two texts overlap, single pixels may have the colour of another one. */
const LEAST_BEYOND = 3;
/** Of a text that stands on a shape. Others only touch it. */
const LEAST_ON_SHAPE = 1 / 3;

interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** What the agent must know of a drawing that became a picture of this size. */
export async function textsToCheck(file: string, size: Size): Promise<object> {
  const svg = readableSvg(file);
  const root = svg?.documentElement;
  if (!root || !hasUnits(root)) return {};
  const texts = elementsWithWords(svg);
  if (!texts.length || texts.length > MOST_ELEMENTS) return {};
  const drawn = [...SHAPES, ...OTHERS].flatMap((name) => elementsIn(svg, name));
  const shapes = drawn.filter(isGround).slice(0, MOST_ELEMENTS);
  const kept = new Set(shapes);
  for (const one of drawn) if (!kept.has(one)) one.parentNode?.removeChild(one);
  for (const elements of [texts, shapes])
    for (const [index, one] of elements.entries()) colour(one, index + 1);

  const { columns, picture, elements: textAt } = await paint(root, size, SHAPES);
  const { elements: shapeAt } = await paint(root, size, ["text"]);
  const shapeBelow = shapesBelow(textAt, shapeAt, areasOf(shapeAt, columns));
  const [beyondPicture, beyondShape] = [new Map<number, number>(), new Map<number, number>()];
  const count = (counts: Map<number, number>, text: number) => counts.set(text, (counts.get(text) ?? 0) + 1);
  for (let place = 0; place < textAt.length; place += 1) {
    const text = textAt[place];
    if (!text) continue;
    const [x, y] = [place % columns, Math.floor(place / columns)];
    const shape = shapeBelow.get(text);
    if (isBeyond(x, y, picture)) count(beyondPicture, text);
    else if (shape && isBeyond(x, y, shape)) count(beyondShape, text);
  }
  const wordsOver = (counts: ReadonlyMap<number, number>) =>
    texts.filter((_, index) => (counts.get(index + 1) ?? 0) >= LEAST_BEYOND).map(shownWords);
  const cut = new Set(wordsOver(beyondPicture));
  const overShape = new Set(wordsOver(beyondShape).filter((words) => !cut.has(words)));
  return {
    ...(cut.size > 0 && { textsCut: { texts: shortList([...cut], MAX_LISTED), note: CUT } }),
    ...(overShape.size > 0 && {
      textsOverShape: { texts: shortList([...overShape], MAX_LISTED), note: OVER_SHAPE },
    }),
  };
}

/** Whether the drawing says how large its units are in the picture. Else it is given that, where it can be. */
function hasUnits(root: Element): boolean {
  if (root.hasAttribute("viewBox")) return true;
  const sides = ["width", "height"].map(
    (name) => /^([\d.]+)(?:px)?$/.exec(root.getAttribute(name) ?? "")?.[1],
  );
  root.setAttribute("viewBox", `0 0 ${sides.join(" ")}`);
  return sides.every(Boolean);
}

/** With what lies around the picture. */
async function paint(root: Element, size: Size, hidden: readonly string[]) {
  const margin = MARGIN * Math.min(size.width, size.height);
  const [width, height] = [size.width + 2 * margin, size.height + 2 * margin];
  const growth = Math.min(MOST_GROWTH, Math.sqrt(MOST_PIXELS / (width * height)));
  for (const [name, value] of Object.entries({ x: 0, y: 0, ...size, overflow: "visible" }))
    root.setAttribute(name, String(value));
  const around = `width="${width * growth}" height="${height * growth}" viewBox="${-margin} ${-margin} ${width} ${height}"`;
  const look = `<style>${LOOK}${hidden.join()}{display:none!important}</style>`;
  const content = new XMLSerializer().serializeToString(root);
  const svg = Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" ${around}>${look}${content}</svg>`);
  const painted = sharp()(svg, { unlimited: true }).ensureAlpha().raw();
  const { data, info } = await painted.toBuffer({ resolveWithObject: true });
  const start = margin * growth;
  const picture = {
    ...{ left: start, right: start + size.width * growth },
    ...{ top: start, bottom: start + size.height * growth },
  };
  return { columns: info.width, picture, elements: elementsOf(data) };
}

const shownWords = ({ textContent }: Element): string =>
  (textContent ?? "").replace(SIGNS_OF_ORDER, "").replace(/\s+/g, " ").trim().slice(0, MAX_LETTERS);

/** What a text may stand on, which an open line isn't. */
const isGround = (drawn: Element) =>
  SHAPES.includes(drawn.localName ?? "") &&
  (drawn.localName !== "path" || /z\s*$/i.test(drawn.getAttribute("d") ?? ""));

/** The third one tells a mixture of two colours from that of an element between them. */
const shadesOf = (element: number) => [
  element % SHADES,
  Math.floor(element / SHADES),
  (element * element + 1) % SHADES,
];

function colour(element: Element, number: number): void {
  const colours = shadesOf(number).map((shade) => (shade + 0.5) * SHADE);
  const style = element.getAttribute("style");
  element.setAttribute("style", `${style ? `${style};` : ""}fill:rgb(${colours.join()})!important`);
}

/** For each pixel the number of its element, or 0. */
function elementsOf(pixels: Buffer): Uint16Array {
  const elements = new Uint16Array(pixels.length / 4);
  let [colourBefore, element] = [0, 0];
  for (let place = 0; place < elements.length; place += 1) {
    const pixel = pixels.readUInt32BE(4 * place);
    // Most pixels are like the one before them.
    if (pixel !== colourBefore) [colourBefore, element] = [pixel, elementIn(pixel)];
    elements[place] = element;
  }
  return elements;
}

function elementIn(pixel: number): number {
  if ((pixel & 0xff) < LEAST_COVER) return 0;
  const [low = 0, high = 0, check] = [24, 16, 8].map((bits) => Math.floor(((pixel >>> bits) & 0xff) / SHADE));
  const element = high * SHADES + low;
  return shadesOf(element)[2] === check ? element : 0;
}

function areasOf(elements: Uint16Array, columns: number): Map<number, Area> {
  const areas = new Map<number, Area>();
  for (let start = 0, end = 0; start < elements.length; start = end) {
    const element = elements[start] ?? 0;
    const [left, top] = [start % columns, Math.floor(start / columns)];
    const endOfRow = start - left + columns;
    while (end < endOfRow && elements[end] === element) end += 1;
    const area = areas.get(element);
    const right = end - start + left;
    if (!area) areas.set(element, { left, top, right, bottom: top + 1 });
    else {
      area.left = Math.min(area.left, left);
      area.right = Math.max(area.right, right);
      area.bottom = top + 1;
    }
  }
  areas.delete(0);
  return areas;
}

/** By the number of a text, the smallest shape on which it stands. */
function shapesBelow(
  textAt: Uint16Array,
  shapeAt: Uint16Array,
  areas: ReadonlyMap<number, Area>,
): Map<number, Area> {
  const below = new Map<number, number[]>();
  for (let place = 0; place < textAt.length; place += 1) {
    const text = textAt[place];
    if (!text) continue;
    const shapes = below.get(text);
    if (shapes) shapes.push(shapeAt[place] ?? 0);
    else below.set(text, [shapeAt[place] ?? 0]);
  }
  const found = new Map<number, Area>();
  for (const [text, shapes] of below) {
    const counts = new Map<number, number>();
    for (const shape of shapes) counts.set(shape, (counts.get(shape) ?? 0) + 1);
    const grounds = Array.from(counts).flatMap(([shape, count]) =>
      count > LEAST_ON_SHAPE * shapes.length ? (areas.get(shape) ?? []) : [],
    );
    const [smallest] = grounds.sort((one, other) => sizeOf(one) - sizeOf(other));
    if (smallest) {
      const { left, top, right, bottom } = smallest;
      const edges = {
        left: left - ROUNDED,
        top: top - ROUNDED,
        right: right + ROUNDED,
        bottom: bottom + ROUNDED,
      };
      found.set(text, edges);
    }
  }
  return found;
}

const sizeOf = ({ left, top, right, bottom }: Area) => (right - left) * (bottom - top);

const isBeyond = (x: number, y: number, { left, top, right, bottom }: Area) =>
  x + 1 <= left || y + 1 <= top || x >= right || y >= bottom;
