import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { placeOf } from "../templates/changed-places.ts";
import {
  childOf,
  childrenOf,
  linesOfParagraph,
  nearest,
  PARAGRAPH_NAMES,
  piecesAndBreaksOf,
  replaceInParagraph,
  textOfPiece,
} from "../templates/paragraphs.ts";
import { type Tracking, trackInParagraph } from "../templates/tracked-changes.ts";

/** What Word fills in itself: a page number, a table of contents, a reference to a clause. */
export interface Field {
  /** Its first element, which stays when its text changes. */
  readonly mark: Element;
  /** Such as "REF place \r". Empty in a field that was struck out. */
  readonly instruction: string;
  /** The instruction of the field around it: each number of a citation may be a link of its own. */
  readonly around?: string;
  /** What it shows, without that of fields inside it. */
  readonly pieces: readonly Element[];
  /** Its marks and instruction. None for a field that is one element. */
  readonly code: readonly Element[];
  /** The same of what somebody has struck out, which Word keeps under other names until that is decided on. */
  readonly struck: { readonly instruction: string; readonly pieces: readonly Element[] };
}

/** First marks of those that stay for a tracked change only, since their sentences have gone elsewhere. */
export const leftBehind = new WeakSet<Element>();

/** What a new wording would have in the place of a counted number, by the pieces of its field. */
export const wantedTexts = new WeakMap<Element, string>();

/** Undefined where no wording has named that number. */
export const wantedNumber = ({ pieces }: Pick<Field, "pieces">): string | undefined =>
  pieces.some((piece) => wantedTexts.has(piece)) ? pieces.map(wantedText).join("") : undefined;

export const wantedText = (piece: Element): string => wantedTexts.get(piece) ?? piece.textContent ?? "";

/** Word writes the day or the hour anew whenever the file is opened. */
export const ofToday = ({ instruction }: Pick<Field, "instruction">): boolean =>
  /^\s*(?:DATE|TIME)\b/i.test(instruction);

/** They go on showing what somebody wrote there. */
export const KEEPS_TEXT = /^\s*(?:HYPERLINK|FORM\w+)\b/i;
const OF_SOURCES = /^\s*(?:ADDIN|BIBLIOGRAPHY|CITATION)\b/i;

const writerOf = ({ instruction, around }: Field): string =>
  KEEPS_TEXT.test(instruction) && around ? around : instruction;

/** Citations and lists of sources, which are written from what a program knows, and not from this text. */
export const isOfSources = (field: Field): boolean => OF_SOURCES.test(writerOf(field));

/** Whether Word counts what it shows in this text. All else that stands there is as good as typed. */
export const isCountedByWord = (field: Field): boolean =>
  !isOfSources(field) && !KEEPS_TEXT.test(writerOf(field));

/** Behind its first mark. */
const CODE = ["instrText", "delInstrText", "separate", "end"];

export const textOfField = ({ pieces }: Pick<Field, "pieces">) => pieces.map(textOfPiece).join("");

/** A field is one element, or a row of marks with its instruction and what it shows between them. */
export function fieldsIn(part: Document | Element): Field[] {
  const fields: Field[] = [];
  const open: {
    readonly mark: Element;
    readonly pieces: Element[];
    readonly code: Element[];
    readonly struck: { instruction: string; readonly pieces: Element[] };
    instruction: string;
    isShown: boolean;
  }[] = [];
  for (const one of elementsIn(part, "*")) {
    const inner = open.at(-1);
    const kind = one.localName === "fldChar" ? one.getAttribute("w:fldCharType") : one.localName;
    if (kind === "fldSimple")
      fields.push({
        mark: one,
        instruction: one.getAttribute("w:instr") ?? "",
        pieces: elementsIn(one, "t"),
        code: [],
        struck: { instruction: "", pieces: elementsIn(one, "delText") },
      });
    else if (kind === "begin")
      open.push({
        ...{ mark: one, pieces: [], code: [one], instruction: "", isShown: false },
        struck: { instruction: "", pieces: [] },
      });
    else if (kind === "t" && inner?.isShown) inner.pieces.push(one);
    else if (kind === "delText" && inner?.isShown) inner.struck.pieces.push(one);
    else if (inner && CODE.includes(kind ?? "")) {
      inner.code.push(one);
      if (kind === "separate") inner.isShown = true;
      else if (kind === "instrText") inner.instruction += one.textContent;
      else if (kind === "delInstrText") inner.struck.instruction += one.textContent;
      else if (kind === "end") {
        fields.push(...open.splice(-1).map((field) => ({ ...field, around: open.at(-1)?.instruction })));
        // A program for references keeps its data in a field within the instruction.
        if (!inner.pieces.length && open.at(-1)?.isShown === false) open.at(-1)?.code.push(...inner.code);
      }
    }
  }
  return fields;
}

export const isControl = ({ mark }: Pick<Field, "mark">): boolean => mark.localName === "sdt";
export const isFormula = ({ mark }: Pick<Field, "mark">): boolean => mark.localName === "oMath";

/** Such a control says that a person is to fill it in, and keeps whatever is written there. */
const FILLED_IN = ["text", "date", "dropDownList", "comboBox", "checkbox"];

/** What is more than the words that it shows: fields, and the formulas and content controls in its lines. */
export function heldIn(paragraph: Element): Field[] {
  const isFilledIn = (control: Element) => {
    const format = childOf(control, "sdtPr");
    return Boolean(format && FILLED_IN.some((name) => childOf(format, name)));
  };
  const isAround = (one: Element, inner: Element) => elementsIn(one, "*").includes(inner);
  const controls = elementsIn(paragraph, "sdt").filter(
    (one) => nearest(one, ["sdt", ...PARAGRAPH_NAMES]) === paragraph && !isFilledIn(one),
  );
  const others = [...controls, ...elementsIn(paragraph, "oMath")];
  const isApart = ({ mark }: Pick<Field, "mark">) => !controls.some((one) => isAround(one, mark));
  return [...fieldsIn(paragraph), ...others.map((mark) => fieldOf(mark, mark))].filter(isApart);
}

const fieldOf = (mark: Element, shown: Element): Field => ({
  ...{ mark, instruction: "", pieces: elementsIn(shown, "t"), code: [] },
  struck: { instruction: "", pieces: elementsIn(shown, "delText") },
});

/** Content controls around whole cells or paragraphs, with their first words. A table of contents lies in one, too. */
export const controlsAround = (part: Document): Field[] =>
  elementsIn(part, "sdt").flatMap((control) => {
    const [first] = elementsIn(control, "p").filter((one) => linesOfParagraph(one));
    const isContents = elementsIn(control, "docPartGallery").length > 0;
    return first && !isContents && !nearest(control, ["p"]) ? fieldOf(control, first) : [];
  });

/** Where the field's text begins in that of its paragraph. */
export function startOf({
  pieces: [first],
}: Pick<Field, "pieces">): [paragraph: Element | null, start: number] {
  const paragraph = first ? nearest(first, PARAGRAPH_NAMES) : null;
  const pieces = paragraph ? piecesAndBreaksOf(paragraph) : [];
  const before = pieces.slice(0, first ? pieces.indexOf(first) : 0);
  return [paragraph, before.map(textOfPiece).join("").length];
}

/** Where a field stands that shows nothing. */
function startOfMark(mark: Element): [paragraph: Element | null, start: number] {
  const paragraph = nearest(mark, PARAGRAPH_NAMES);
  const all = paragraph ? elementsIn(paragraph, "*") : [];
  const before = paragraph ? piecesAndBreaksOf(paragraph) : [];
  const place = all.indexOf(mark);
  return [
    paragraph,
    before
      .filter((piece) => all.indexOf(piece) < place)
      .map(textOfPiece)
      .join("").length,
  ];
}

export function placeOfField(field: Field): string {
  const [paragraph, start] = field.pieces.length ? startOf(field) : startOfMark(field.mark);
  const text = paragraph ? linesOfParagraph(paragraph) : "";
  return placeOf(text, start, start + textOfField(field).length);
}

/** Its marks and all between them, as they stand beside each other, some of them in tracked changes. */
export function elementsOfField({ mark, code }: Pick<Field, "mark" | "code">): Element[] {
  const last = code.at(-1);
  if (!last) return [mark];
  const [ofFirst, ofLast] = [mark, last].map(elementsAround) as [Element[], Element[]];
  const around = ofFirst.find((one) => ofLast.includes(one));
  const children = around ? childrenOf(around) : [];
  const [from = 0, to = 0] = [ofFirst, ofLast].map((all) => children.findIndex((one) => all.includes(one)));
  return children.slice(from, to + 1);
}

function elementsAround(one: Element): Element[] {
  const parent = one.parentNode as Element | null;
  return parent ? [parent, ...elementsAround(parent)] : [];
}

export function writeField(field: Pick<Field, "pieces">, text: string, tracking: Tracking | null): void {
  const [paragraph, start] = startOf(field);
  if (paragraph) writeAt(paragraph, start, textOfField(field).length, text, tracking);
}

/** In place of so many letters of the paragraph. */
export function writeAt(
  paragraph: Element,
  start: number,
  length: number,
  text: string,
  tracking: Tracking | null,
): void {
  const place = new RegExp(`(?<=^[^]{${start}})[^]{${length}}`, "g");
  if (tracking) trackInParagraph(paragraph, place, () => text, tracking);
  else replaceInParagraph(paragraph, place, () => text);
}
