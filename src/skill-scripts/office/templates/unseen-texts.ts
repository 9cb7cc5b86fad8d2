/* All that an Office file holds in words beside the text of its pages, in whichever element or attribute it stands. */
import type { Attr, Element, Text } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { FORMULA_ELEMENTS, type KindOfText } from "../sheets/new-names.ts";
import { sheetParts } from "../sheets/sheet-text.ts";
import { GONE } from "../word/clause-numbers.ts";
import { childrenOf, nearest, PARAGRAPH_NAMES } from "./paragraphs.ts";

const PROPERTIES = "title, author and other properties";
const LINKS = "links and bookmarks";
const FIELDS = "fields";
export const AUTHORS = "authors of comments and changes";
export const PICTURES = "descriptions of pictures";
const CHOICES = "choices of lists";
const SHEETS = "names of sheets";
const NAMES = "names of cells and tables";
const STYLES = "names of styles and fonts";
const MARGINS = "printed headers and footers";

const XML_PARTS = /(?:\.xml|\.rels|\.vml)$/i;
const TYPES = /^\[/;
/** They say how something looks. What a style or a font is called, other parts name too. */
const LOOKS = /(?:styles\w*|fontTable|numbering)\.xml$|\/theme\//i;
const PROPERTY_PARTS = /^(?:docProps|customXml)\/[^/]+$/;

const PLACES_BY_ELEMENT: Readonly<Record<string, string | null>> = {
  ...{ t: null, v: null, text: null, author: AUTHORS },
  ...{ delText: "deleted text", instrText: FIELDS, delInstrText: FIELDS },
  ...{ oddHeader: MARGINS, evenHeader: MARGINS, firstHeader: MARGINS },
  ...{ oddFooter: MARGINS, evenFooter: MARGINS, firstFooter: MARGINS },
};
const PLACES_BY_ATTRIBUTE: Readonly<Record<string, string>> = {
  ...{
    author: AUTHORS,
    userId: AUTHORS,
    displayName: AUTHORS,
    "cmAuthor name": AUTHORS,
    "author name": AUTHORS,
  },
  ...{ descr: PICTURES, alt: PICTURES, "docPr title": PICTURES, "cNvPr title": PICTURES },
  ...{ "bookmarkStart name": LINKS, "hyperlink anchor": LINKS, "fldSimple instr": FIELDS },
  ...{ "docVar val": PROPERTIES, "alias val": PROPERTIES, "tag val": PROPERTIES },
  ...{ "listItem displayText": CHOICES, "listItem value": CHOICES, "listEntry val": CHOICES },
  ...{ "sheet name": SHEETS, "definedName name": NAMES, "table displayName": NAMES, "table name": NAMES },
};

const FORMULA_ATTRIBUTE = /^(?:location|textlink|formula|fmla\w+|linkedCell|listFillRange)$/;
/** Identifiers and addresses of the formats themselves. */
const OF_FORMAT = /^(?:https?:\/\/(?:schemas|purl|www\.w3)\.|urn:schemas|_xlnm\.|\{?[\dA-F]{8}-)/i;
/** "center" and the like. What somebody has named may be written in the same way. */
const SETTING = /^[a-z][A-Za-z\d]*$/;
const NAMING = /name$|^(?:v|n|title|text|display|tooltip|prompt|error|user)$/i;
const FONT = /^(?:typeface|ascii|hAnsi|cs|eastAsia)$/;
const STYLE = /Style(?:Info)?$/;

/** A text that no page shows. Programs cut it into pieces wherever they like. */
export interface Unseen {
  readonly place: string;
  readonly kind: KindOfText;
  readonly paragraph: Element | null;
  readonly pieces: (Attr | Text)[];
  /** The cell that it stands in. */
  readonly cell?: string;
}

export const partsWithWords = (file: OfficePackage) =>
  file.names(XML_PARTS).filter((name) => !TYPES.test(name) && !LOOKS.test(name));

/** With how things look, where a style may be called after a client. */
export const allParts = (file: OfficePackage) => file.names(XML_PARTS).filter((name) => !TYPES.test(name));

export interface Looking {
  readonly seen: ReadonlySet<Element | null>;
  /** Also at what is hardly ever written by a person, and at the results of formulas. */
  readonly isThorough?: boolean;
  /** Tracked changes keep the old words on purpose, and name who made them. */
  readonly isTracked?: boolean;
}

/** All but the `seen` paragraphs go to `visit`. */
export async function visitUnseen(
  file: OfficePackage,
  parts: readonly string[],
  { seen, isThorough = false, isTracked = false }: Looking,
  visit: (unseen: Unseen) => void,
): Promise<void> {
  const sheets = file.has("xl/workbook.xml") ? await sheetParts(file) : new Map<string, string>();
  const nameOfSheet = new Map([...sheets].map(([sheet, part]) => [part, sheet]));
  for (const name of parts) {
    const found: Unseen[] = [];
    /** A name may go on in the next piece of its paragraph, whose attributes come in between. */
    let text: Unseen | null = null;
    const sheet = nameOfSheet.get(name);
    const root = (await file.part(name)).documentElement;
    const look = (element: Element) => {
      if (isTracked && GONE.includes(element.localName ?? "")) return;
      // A sheet has a million cells.
      if (sheet !== undefined && element.localName === "row") {
        if (isThorough) for (const cell of childrenOf(element)) visitCell(cell, sheet, name, seen, visit);
        return;
      }
      for (const attribute of element.attributes) {
        const place = attributePlace(attribute, element, name, isThorough);
        if (place && !(isTracked && place.place === AUTHORS))
          found.push({ ...place, paragraph: null, pieces: [attribute] });
      }
      // What follows belongs to another field.
      if (element.localName === "fldChar") text = null;
      const texts = textsOf(element);
      const place = texts.length ? textPlace(element, name, isThorough) : null;
      const paragraph = place && nearest(element, [...PARAGRAPH_NAMES, "text", "div"]);
      if (place && !(element.localName === "t" && seen.has(paragraph)))
        if (paragraph && text?.paragraph === paragraph && text.place === place.place)
          text.pieces.push(...texts);
        else {
          text = { ...place, paragraph, pieces: texts };
          found.push(text);
        }
      for (const child of childrenOf(element)) look(child);
    };
    if (root) look(root);
    for (const unseen of found) visit(unseen);
  }
}

const textsOf = (element: Element) =>
  [...element.childNodes].filter(
    (node): node is Text => (node.nodeType === 3 || node.nodeType === 4) && Boolean(node.nodeValue?.trim()),
  );

/** A formula and its result. Most texts of cells stand in a part of their own. */
function visitCell(
  cell: Element,
  sheet: string,
  part: string,
  seen: ReadonlySet<Element | null>,
  visit: (unseen: Unseen) => void,
): void {
  const type = cell.getAttribute("t");
  for (let child = cell.firstChild; child; child = child.nextSibling) {
    const { localName, firstChild: text } = child;
    if (localName === "is" && !seen.has(child as Element)) {
      const pieces = elementsIn(child as Element, "t").flatMap(textsOf);
      visit({ place: part, kind: "text", paragraph: child as Element, pieces });
    }
    if (!text || type === "s" || (localName !== "f" && localName !== "v")) continue;
    const kind = localName === "f" ? "formula" : type === "str" ? "text" : "number";
    const place = kind === "formula" ? formulasOf(part) : "cells";
    const name = `${sheet}!${cell.getAttribute("r")}`;
    visit({ place, kind, paragraph: null, pieces: [text as Text], cell: name });
  }
}

const formulasOf = (part: string) => `${part}, formulas`;

type Place = Pick<Unseen, "place" | "kind">;

function attributePlace(attribute: Attr, element: Element, part: string, isThorough: boolean): Place | null {
  const { localName, value } = attribute;
  if (!localName || localName === "xmlns" || attribute.prefix === "xmlns" || OF_FORMAT.test(value))
    return null;
  if (part.endsWith(".rels"))
    return localName === "Target" && element.getAttribute("TargetMode") === "External"
      ? { place: LINKS, kind: "address" }
      : null;
  const name = `${element.localName} ${localName}`;
  const known = PLACES_BY_ATTRIBUTE[name] ?? PLACES_BY_ATTRIBUTE[localName];
  if (!known && !isThorough) return null;
  const place = known ?? `${part}, ${name}`;
  if (LOOKS.test(part) || FONT.test(localName) || STYLE.test(element.localName ?? ""))
    return { place: STYLES, kind: "fixed" };
  if (known === SHEETS || localName === "sheet") return { place, kind: "sheet" };
  if (known === LINKS || known === FIELDS || known === NAMES || localName === "codeName")
    return { place, kind: "key" };
  if (known) return { place, kind: "text" };
  if (FORMULA_ATTRIBUTE.test(localName)) return { place, kind: "formula" };
  // Its header's cell decides what a column is called.
  const isSetting = SETTING.test(value) && !NAMING.test(localName) && !part.startsWith("customXml/");
  if (name === "tableColumn name" || isSetting) return { place, kind: "fixed" };
  const isName = /name$|^cache$/i.test(localName) && !/\s/.test(value) && element.localName !== "cacheField";
  return { place, kind: isName ? "name" : "text" };
}

function textPlace(element: Element, part: string, isThorough: boolean): Place | null {
  const { localName } = element;
  if (!localName) return null;
  if (PROPERTY_PARTS.test(part))
    // Times and counts are no words.
    return isThorough || /\p{L}{2}/u.test(element.textContent ?? "")
      ? { place: PROPERTIES, kind: "text" }
      : null;
  if (FORMULA_ELEMENTS.test(localName))
    return isThorough ? { place: formulasOf(part), kind: "formula" } : null;
  const known = PLACES_BY_ELEMENT[localName];
  if (known === undefined && !isThorough) return null;
  const place = known ?? (/comment/i.test(part) ? "comments" : part);
  if (known === MARGINS) return { place, kind: "margin" };
  if (known === FIELDS) return { place, kind: "key" };
  return { place, kind: LOOKS.test(part) ? "fixed" : "text" };
}

/** A printed header names its places, fonts and sizes within its text, as "&LBerger". */
export const MARGIN_CODES = /&(?:"[^"]*"|K(?:[\dA-F]{6}|\d\d[+-]\d{3})|\d+|[^"K\d])/gi;

export function textOfPiece(piece: Attr | Text): string {
  const text = piece.nodeValue ?? "";
  try {
    return isAddress(piece) ? decodeURI(text) : text;
  } catch {
    return text;
  }
}

export function setPiece(piece: Attr | Text, text: string): void {
  piece.textContent = isAddress(piece) ? encodeURI(text) : text;
}

const isAddress = (piece: Attr | Text) => piece.nodeType === 2 && (piece as Attr).localName === "Target";

/** With blanks in place of what are no words. */
export const wordsOfKind = (kind: KindOfText, text: string): string =>
  kind === "margin" ? text.replace(MARGIN_CODES, (code) => " ".repeat(code.length)) : text;

/** As the format writes a text behind another. A figure right behind a size would be part of it. */
export const asWritten = (kind: KindOfText, text: string, before: string): string =>
  kind === "margin"
    ? (/^\d/.test(text) && /&\d+$/.test(before) ? " " : "") + text.replaceAll("&", "&&")
    : text;

/** What a field does and how, as `PAGE` and `\h`, though somebody may be called Page. */
export const isCommand = ({ place }: Pick<Unseen, "place">, text: string, start: number) =>
  place === FIELDS && /(?:^\s*|\s\\(?:\*\s+)?)[\p{L}\p{N}]*$/u.test(text.slice(0, start));
