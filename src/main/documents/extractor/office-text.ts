/* What a reader sees of an element in any of the three Office formats. */

import { withRaisedDigits } from "../../../shared/pdf-glyphs/index.ts";
import { oneLine } from "../../../shared/values/index.ts";
import { equationText } from "./equations.ts";
import { symbolText } from "./symbols.ts";
import { attribute, CHANGES, child, HIDDEN, isChange, isOn, seenChildren, type XmlElement } from "./xml.ts";

const CHARACTERS = new Map([
  ["tab", "\t"],
  ["br", "\n"],
  ["cr", "\n"],
  ["noBreakHyphen", "-"],
]);

/** The same for a footnote or endnote and for the reference to it, whose text is their number. */
export const noteMark = (element: XmlElement): string =>
  `[^${element.name.startsWith("endnote") ? "e" : ""}${element.text}]`;

/** The text in an element of any of the three Office formats, with a line break after each paragraph. */
export function textIn(element: XmlElement): string {
  if (element.name === "t" || element.name === "delText") return element.text;
  if (element.name === "footnoteReference" || element.name === "endnoteReference") return noteMark(element);
  if (element.name === "oMath") return `$${equationText(element).trim()}$`;
  if (element.name === "sym") return symbolText(attribute(element, "font"), attribute(element, "char"));
  if (element.name === "ffData") return entryText(element);
  const text = CHARACTERS.get(element.name) ?? textOfChildren(element);
  if (PICTURES.has(element.name)) return pictureMark(element, text);
  if (element.name === "txbxContent") return `\n${text}`;
  if (isChange(element) && text) return changeMark(element, text);
  if (element.name === HIDDEN && text) return `[Hidden from the user: ${text}]`;
  return element.name === "p" ? `${text}\n` : text;
}

/** Slides note it as an attribute. */
const isStruckOut = (format: XmlElement | undefined): boolean =>
  /^(?:sng|dbl)Strike$/.test(attribute(format, "strike")) ||
  ["strike", "dstrike"].some((name) => isOn(format && child(format, name)));

const isRaised = (format: XmlElement | undefined): boolean =>
  attribute(format && child(format, "vertAlign"), "val") === "superscript" ||
  Number(attribute(format && child(format, "position"), "val")) > 0 ||
  Number(attribute(format, "baseline")) > 0;

/** Raised digits right after others, as in 10⁵, would give another number, and a price that is struck out does not hold. */
function textOfChildren(element: XmlElement): string {
  let text = "";
  let isStruck = false;
  for (const one of seenChildren(element)) {
    const own = textIn(one);
    if (!own) continue;
    const format = one.name === "r" ? child(one, "rPr") : undefined;
    if (isStruckOut(format) !== isStruck) text += "~~";
    isStruck = isStruckOut(format);
    text += isRaised(format) && /\d$/.test(text) ? withRaisedDigits(own) : own;
  }
  return isStruck ? `${text}~~` : text;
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

/** The frames of pictures in Word and of those in slides. A drawing may also be a text box, a chart or a line. */
const PICTURES = new Set(["drawing", "pict", "pic"]);

/** Without it nobody would know that something of the document is not in its text. */
function pictureMark(frame: XmlElement, text: string): string {
  if (text || !holdsPicture(frame)) return text;
  const properties =
    child(frame, "nvPicPr", "cNvPr") ?? child(frame, "inline", "docPr") ?? child(frame, "anchor", "docPr");
  const description = oneLine(attribute(properties, "descr"));
  return `[Picture${description && `: ${description}`}]`;
}

const holdsPicture = (element: XmlElement): boolean =>
  element.name === "blip" || element.name === "imagedata" || element.children.some(holdsPicture);

function changeMark(element: XmlElement, text: string): string {
  const author = attribute(element, "author");
  return `[${CHANGES.get(element.name)}${author && ` by ${author}`}: ${text}]`;
}
