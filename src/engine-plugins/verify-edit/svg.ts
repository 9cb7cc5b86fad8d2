/*
 * Reports an SVG file that has no `<svg` tag, or in which two text labels overlap. The source is
 * scanned with regular expressions in document order: groups add up to a shift, each text becomes
 * one or more boxes, and the boxes are compared in pairs until two overlap enough. Box sizes are
 * estimates from font size and letter count, as no font is loaded. An unreadable file, an
 * unsupported transform or too many boxes brings no finding.
 */
import { readFile, stat } from "node:fs/promises";
import { elementsOf } from "./elements.ts";

/** The search compares every pair. */
const MAX_BOXES = 220;
const OVERLAP_THRESHOLD = 0.35;
const DEFAULT_FONT_SIZE = 14;
/**
 * Units and separators are skipped: `1.2em` gives 1.2, and `10,20` gives 10 and 20.
 */
const NUMBER = /-?(?:\d*\.\d+|\d+)/g;
const ENTITIES = { "&amp;": "&", "&lt;": "<", "&gt;": ">", "&quot;": '"', "&#39;": "'" };

type Attributes = Readonly<Record<string, string>>;

interface TextBox {
  readonly label: string;
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export async function checkSvgStructure(file: string): Promise<string> {
  const svg = await stat(file)
    .then((found) => (found.isFile() ? readFile(file, "utf8") : null))
    .catch(() => null);
  if (svg === null) return "";
  if (!/<svg\b/i.test(svg))
    return `SVG check failed: ${file} does not contain an <svg> root. Regenerate it as a valid SVG document.`;
  const pair = findSvgTextOverlap(collectSvgTextBoxes(svg) ?? []);
  if (!pair) return "";
  return `SVG layout check failed: ${file} has overlapping text labels ("${pair[0].label}" and "${pair[1].label}"). Re-layout the SVG with larger boxes, separate y coordinates, wrapped <tspan> lines, or smaller text before declaring it done.`;
}

function findSvgTextOverlap(boxes: readonly TextBox[]): [TextBox, TextBox] | null {
  // At the limit of 220 boxes there are 24,090 pairs to compare. Above it the drawing passes
  // without a search.
  if (boxes.length > MAX_BOXES) return null;
  for (const [index, first] of boxes.entries()) {
    // Starting behind `index` compares each pair once, and no box with itself.
    const second = boxes.slice(index + 1).find((other) => overlapRatio(first, other) >= OVERLAP_THRESHOLD);
    if (second) return [first, second];
  }
  return null;
}

type Shift = readonly [x: number, y: number];

/**
 * An empty transform matches too and leaves the group undefined, which gives the shift 0, 0.
 * `translate(5)` gives 5, 0. Two translations in a row do not match and count as unsupported.
 */
const TRANSLATION = /^\s*(?:translate\s*\(([^()]*)\)\s*)?$/i;

/** Null for a transform that turns or scales: where the text then stands is beyond this check. */
function shiftOf({ transform = "" }: Attributes): Shift | null {
  const found = TRANSLATION.exec(transform);
  const [x = 0, y = 0] = numbersIn(found?.[1]);
  return found && [x, y];
}

/** Null for a drawing whose texts cannot be placed. */
function collectSvgTextBoxes(svg: string): TextBox[] | null {
  const boxes: TextBox[] = [];
  // The last entry is the sum of all open groups. The first entry stays for good, so a surplus
  // closing tag cannot empty the stack.
  const shifts: Shift[] = [[0, 0]];
  let text: { attributes: Attributes; shift: Shift; start: number } | null = null;
  for (const tag of svg.matchAll(/<(\/?)(g|svg|text)\b([^<>]*)>/gi)) {
    const [whole, slash, name = "", written = ""] = tag;
    const isText = name.toLowerCase() === "text";
    if (slash && isText && text) {
      boxes.push(...boxesOfText(svg.slice(text.start, tag.index), text.attributes, text.shift));
      text = null;
    } else if (slash && !isText && shifts.length > 1) shifts.pop();
    // A self-closing group must not be pushed, since no closing tag would take its shift off
    // again.
    if (slash || written.endsWith("/")) continue;
    const attributes = attributesOf(written);
    const own = shiftOf(attributes);
    const [x, y] = shifts.at(-1) ?? [0, 0];
    // One unsupported transform gives up the whole drawing, including the texts outside that
    // group.
    if (!own) return null;
    const shift: Shift = [x + own[0], y + own[1]];
    // While a text is open, a further opening text tag is ignored, and the first closing tag ends
    // the text.
    if (isText) text ??= { attributes, shift, start: tag.index + whole.length };
    else shifts.push(shift);
  }
  return boxes;
}

/** A span without a place of its own goes on where the one before ended, and covers nothing. */
function boxesOfText(body: string, own: Attributes, shift: Shift): TextBox[] {
  const spans = elementsOf(body, "tspan");
  if (spans.length === 0) return [boxForText(body, own, shift) ?? []].flat();
  // This `y` is the running baseline: each span changes it for the spans that follow, even one
  // that yields no box.
  let [y = 0] = numbersIn(own.y);
  return spans.flatMap((span, index) => {
    const given = attributesOf(span.attributes);
    const attributes = { ...own, ...given };
    const [dy = 0] = numbersIn(given.dy);
    // A `y` of the span replaces the running one, and then `dy` is added. With a baseline of 9,
    // font size 14 and `dy="1.2em"` the new baseline is 9 + 1.2 * 14 = 25.8, while `dy="20"` gives
    // 29.
    y = (numbersIn(given.y)[0] ?? y) + dy * (/em\s*$/.test(given.dy ?? "") ? fontSizeOf(attributes) : 1);
    const isPlaced = index === 0 || given.x !== undefined || given.y !== undefined;
    return (isPlaced && boxForText(span.body, { ...attributes, y: String(y) }, shift)) || [];
  });
}

function attributesOf(tag: string): Attributes {
  const pairs = [...tag.matchAll(/(?<![\w:-])([\w:-]+)\s*=\s*(["'])(.*?)\2/gs)];
  const given = Object.fromEntries(pairs.map(([, name = "", , value = ""]) => [name.toLowerCase(), value]));
  const styles = (given.style ?? "").split(";").map((entry) => entry.split(":").map((word) => word.trim()));
  // Style entries overwrite attributes of the same name, as CSS outranks presentation attributes
  // in SVG.
  for (const [name, value] of styles) if (name && value) given[name.toLowerCase()] = value;
  return given;
}

const numbersIn = (text = "") => (text.match(NUMBER) ?? []).map(Number);

function labelOf(body: string): string {
  // Only the markers of a CDATA section go, and its text stays part of the label.
  const bare = body.replace(/<!\[CDATA\[|\]\]>|<[^<>]*>/g, "");
  return Object.entries(ENTITIES)
    .reduce((text, [entity, letter]) => text.replaceAll(entity, letter), bare)
    .trim();
}

const fontSizeOf = (attributes: Attributes): number =>
  numbersIn(attributes["font-size"])[0] ?? DEFAULT_FONT_SIZE;

function boxForText(body: string, attributes: Attributes, [shiftX, shiftY]: Shift): TextBox | null {
  const label = labelOf(body);
  const [x] = numbersIn(attributes.x);
  const [y] = numbersIn(attributes.y);
  if (label.length < 2 || x === undefined || y === undefined) return null;
  const fontSize = fontSizeOf(attributes);
  const width = estimatedTextWidth(label, fontSize);
  const anchor = attributes["text-anchor"];
  // With `x` at 100 and a width of 40, the box begins at 60 for `end`, at 80 for `middle`, and at
  // 100 otherwise.
  const beforeX = anchor === "end" ? width : anchor === "middle" ? width / 2 : 0;
  // In SVG `y` is the baseline, so the box reaches 0.9 of the font size above it and 0.3 below. At
  // `y` 9 and size 14 it spans from -3.6 to 13.2.
  return {
    label,
    left: x + shiftX - beforeX,
    top: y + shiftY - 0.9 * fontSize,
    width,
    height: 1.2 * fontSize,
  };
}

function estimatedTextWidth(label: string, fontSize: number): number {
  const ems = (letter: string) => {
    if (/\s/.test(letter)) return 0.32;
    return /[\u3000-\u9fff\uff00-\uffef]/.test(letter) ? 0.95 : 0.58;
  };
  // The spread counts code points but `label.length` counts UTF-16 units, so a lone emoji passes
  // the minimum of two there and is one letter of 0.58 here. The floor then makes it one em wide.
  return (
    fontSize *
    Math.max(
      1,
      [...label].reduce((sum, letter) => sum + ems(letter), 0),
    )
  );
}

/** How much of the smaller box the other one covers. */
function overlapRatio(a: TextBox, b: TextBox): number {
  const width = Math.min(a.left + a.width, b.left + b.width) - Math.max(a.left, b.left);
  const height = Math.min(a.top + a.height, b.top + b.height) - Math.max(a.top, b.top);
  if (width <= 0 || height <= 0) return 0;
  // A box of 40 by 20 that is covered 30 wide over its full height gives 600 / 800 = 0.75. The
  // floor of 1 keeps tiny boxes from reaching a high ratio.
  return (width * height) / Math.max(1, Math.min(a.width * a.height, b.width * b.height));
}
