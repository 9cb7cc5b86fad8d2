/* What a reader sees of an element in any of the three Office formats. */

import { equationText } from "../../../shared/equations/index.ts";
import { type SmallPlace, writtenSmall } from "../../../shared/small-signs/index.ts";
import { oneLine } from "../../../shared/values/index.ts";
import { marked } from "./markdown.ts";
import { symbolText } from "./symbols.ts";
import {
  attribute,
  CHANGES,
  child,
  HIDDEN,
  isChange,
  isOn,
  isRemoved,
  seenChildren,
  TOLD_CHANGE,
  type XmlElement,
} from "./xml.ts";

const CHARACTERS = new Map([
  ["tab", "\t"],
  ["br", "\n"],
  ["cr", "\n"],
  ["ptab", "\t"],
  ["noBreakHyphen", "-"],
]);

/** The same for a footnote or endnote and for the reference to it, whose text is their number. */
export const noteMark = (element: XmlElement): string =>
  `[${marked(element.name.startsWith("endnote") ? "^e" : "^")}${element.text}]`;

/** The text in an element of any of the three Office formats, with a line break after each paragraph. */
export function textIn(element: XmlElement): string {
  if (element.name === "t" || element.name === "delText") return element.text;
  if (element.name === "footnoteReference" || element.name === "endnoteReference") return noteMark(element);
  if (element.name === "oMath") return marked("$") + equationText(element).trim() + marked("$");
  if (element.name === "sym") return symbolText(attribute(element, "font"), attribute(element, "char"));
  if (element.name === "ffData") return entryText(element);
  if (element.name === "fldChar" && element.children.length === 0) return element.text;
  if (element.name === TOLD_CHANGE) return element.text && ` ${element.text}`;
  if (element.name === "ruby") return phoneticGuide(element);
  if (element.name === "textpath") return attribute(element, "string");
  const text = CHARACTERS.get(element.name) ?? textOfChildren(element);
  if (FRAMES.has(element.name)) return text ? markBeside(text, element) : pictureMark(element);
  if (element.name === "txbxContent") return `\n${text}`;
  if (isChange(element) && text) return changeMark(element, text);
  if (element.name === HIDDEN && text) return marked(`[Hidden from the user: ${text}]`, text);
  return element.name === "p" ? `${text}\n` : text;
}

/** Slides note it as an attribute. */
const isStruckOut = (format: XmlElement | undefined): boolean =>
  /^(?:sng|dbl)Strike$/.test(attribute(format, "strike")) ||
  ["strike", "dstrike"].some((name) => isOn(format && child(format, name)));

/** Null for what is in line with the text `before` it. */
function placeOf(format: XmlElement | undefined, text: string, before: string): SmallPlace | null {
  const place = attribute(format && child(format, "vertAlign"), "val");
  const position = Number(attribute(format && child(format, "position"), "val"));
  // Words beside a high formula are also shifted.
  const isShifted = position !== 0 && /^(?:[\d+−-]+|[a-z])$/i.test(text) && /[\da-z)]$/i.test(before);
  const shift = Number(attribute(format, "baseline")) || (isShifted ? position : 0);
  if (place === "superscript" || shift > 0) return "sup";
  return place === "subscript" || shift < 0 ? "sub" : null;
}

/** What is raised or lowered would give another number, and a price that is struck out does not hold. */
function textOfChildren(element: XmlElement): string {
  let text = "";
  let isStruck = false;
  let small = { place: null as SmallPlace | null, text: "" };
  const endSmall = () => {
    text += small.place ? writtenSmall(small.place, small.text, text) : small.text;
    small = { place: null, text: "" };
  };
  for (const one of seenChildren(element)) {
    const own = textIn(one);
    if (!own) continue;
    const format = one.name === "r" ? child(one, "rPr") : undefined;
    const place = placeOf(format, own, text + small.text);
    // Word parts a citation such as "[13]" into several runs.
    if (place !== small.place || isStruckOut(format) !== isStruck) endSmall();
    if (isStruckOut(format) !== isStruck) text += marked("~~");
    isStruck = isStruckOut(format);
    small = { place, text: small.text + own };
  }
  endSmall();
  return isStruck ? text + marked("~~") : text;
}

/** The letters, and behind them how they are spoken. */
function phoneticGuide(ruby: XmlElement): string {
  const [above, letters] = ["rt", "rubyBase"].map((name) => {
    const part = child(ruby, name);
    return part ? textIn(part).trim() : "";
  });
  return above ? `${letters}(${above})` : (letters ?? "");
}

/** What was ticked or chosen in a form of older programs. What was typed stands in the text. */
function entryText(field: XmlElement): string {
  const [box, list] = [child(field, "checkBox"), child(field, "ddList")];
  if (box) return isOn(child(box, "checked") ?? child(box, "default")) ? "☒" : "☐";
  if (!list) return "";
  const chosen = attribute(child(list, "result") ?? child(list, "default"), "val");
  const entries = list.children.filter(({ name }) => name === "listEntry");
  return attribute(entries[Number(chosen)], "val");
}

/** Of pictures, formulas of other programs, drawn shapes and handwriting, in Word and on slides. */
const FRAMES = new Set(["drawing", "pict", "pic", "object", "oleObj", "contentPart"]);

/** Without it nobody would know that something of the document is not in its text. */
function pictureMark(frame: XmlElement): string {
  const properties =
    child(frame, "nvPicPr", "cNvPr") ?? child(frame, "inline", "docPr") ?? child(frame, "anchor", "docPr");
  const kind = kindOf(frame);
  if (kind === null) return "";
  const description = oneLine(attribute(properties, "descr"));
  const what = description || kind;
  return marked(`[Picture${what && `: ${what}`}]`, description && `[${description}]`);
}

/** Of shapes for older programs. */
const SHAPES = new Set(["arc", "curve", "line", "oval", "polyline", "rect", "roundrect", "shape"]);

/** A figure may have letters in it, which alone would say nothing of it. */
const markBeside = (text: string, frame: XmlElement) =>
  allIn(frame).some(({ name }) => FRAMES.has(name)) ? text : pictureMark(frame) + text;

/** Empty for a usual picture. Null for what shows nothing, or is told elsewhere, as the figures of a chart are. */
function kindOf(frame: XmlElement): string | null {
  const all = [frame, ...allIn(frame)];
  const has = (...names: string[]) => all.some(({ name }) => names.includes(name));
  const program = all.map((one) => attribute(one, "ProgID") || attribute(one, "progId")).find(Boolean);
  if (program) return `object of ${program}`;
  if (has("contentPart", "ink")) return "handwriting";
  if (has("blip", "imagedata")) return "";
  if (has("control")) return "field of a form";
  const shapes = shapesIn(frame);
  return shapes.length > 0 ? `drawn ${[...new Set(shapes)].join(", ")}` : null;
}

const allIn = (element: XmlElement): XmlElement[] =>
  seenChildren(element).flatMap((one) => [one, ...allIn(one)]);

/** A text box is told by its words. */
function shapesIn(element: XmlElement): string[] {
  const isShape = element.name === "wsp" || SHAPES.has(element.name);
  if (isShape && textIn(element).trim()) return [];
  return [shapeOf(element), ...seenChildren(element).flatMap(shapesIn)].filter(Boolean);
}

function shapeOf(element: XmlElement): string {
  if (element.name === "custGeom") return "shape";
  // A line across the page is one too.
  const isShape = SHAPES.has(element.name) && attribute(element, "hr") !== "t";
  return element.name === "prstGeom" ? attribute(element, "prst") : isShape ? element.name : "";
}

function changeMark(element: XmlElement, text: string): string {
  const author = attribute(element, "author");
  // As if it were accepted.
  const plain = isRemoved(element) ? "" : text;
  return marked(`[${CHANGES.get(element.name)}${author && ` by ${author}`}: ${text}]`, plain);
}
