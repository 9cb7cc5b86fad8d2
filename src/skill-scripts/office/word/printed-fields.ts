/*
 * LibreOffice works out the fields of a text anew: it counts only some captions, knows another name of the file, and leaves out
 * what it doesn't understand. In the copy that it prints, they show what the Word file does.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { childrenOf, namesOfTextParts } from "../templates/paragraphs.ts";
import { sequenceOf } from "./captions.ts";
import { ofToday } from "./fields.ts";
import { placeNamedBy, placesIn } from "./places.ts";

const PAGES = /^\s*(?:PAGE|NUMPAGES|PAGEREF)\b/i;
/** More than a text: lines with pages, links, hidden values, and what is to be filled in. */
const NO_TEXT = /^\s*(?:TOC|HYPERLINK|SET|ASK|FORM\w+)\b/i;
/** `writeRunningHeads` sees to these. */
const HEAD = /^\s*STYLEREF\b/i;
const OF_PAGES = /^\s*(?:PAGE|NUMPAGES|SECTION|SECTIONPAGES)\b/i;
const INDEX = /^\s*INDEX\b/i;
const HIDDEN = /\\h\b/i;

interface PrintedField {
  readonly instruction: string;
  /** Of the fields within the instruction. */
  readonly inner: readonly string[];
  /** Its marks, and all that its instruction holds. None for a field that is one element. */
  readonly code: readonly Element[];
  readonly mark: Element;
  /** What the file shows for it. */
  readonly shown: readonly Element[];
}

/** Answers what may be wrong in the print. */
export async function printFields(file: OfficePackage): Promise<{ isChanged: boolean; toCheck: string }> {
  const names: string[] = [];
  for (const name of namesOfTextParts(file)) if ((await file.text(name)).includes("w:fld")) names.push(name);
  const parts = await Promise.all(names.map((name) => file.part(name)));
  const places = placesIn(parts);
  const fields = parts.flatMap((part, index) => {
    const isInHead = /(?:header|footer)\d*\.xml$/.test(names[index] ?? "");
    return fieldsIn(part).filter(({ instruction }) => !(isInHead && HEAD.test(instruction)));
  });
  // Where Word has yet to count one, the saved numbers leave it out.
  const uncounted = new Set(
    fields.flatMap((one) => (one.shown.length || HIDDEN.test(one.instruction) ? [] : sequenceOf(one))),
  );
  const isSaved = (field: PrintedField) =>
    sequenceOf(field) ? !uncounted.has(sequenceOf(field)) : field.shown.length > 0;
  const saved = fields.filter((one) => !isWorkedOut(one) && !NO_TEXT.test(one.instruction) && isSaved(one));
  for (const field of saved) {
    const place = places.get(placeNamedBy(field) ?? "")?.getAttribute("w:name");
    if (place) leadTo(field, place);
    else makeText(field);
  }
  const ofPages = saved.filter(({ instruction, inner }) =>
    [instruction, ...inner].some((one) => OF_PAGES.test(one)),
  );
  const dates = fields.filter((one) => ofToday(one) && isWorkedOut(one) && one.shown.length);
  const hints = [
    saved.some(({ instruction }) => INDEX.test(instruction)) && INDEX_AS_SAVED,
    ofPages.length > 0 && sameOnAllPages(textsOf(ofPages)),
    dates.length > 0 && datesOfToday(textsOf(dates)),
  ];
  return { isChanged: saved.length > 0, toCheck: hints.filter(Boolean).join(" ") };
}

/** Word does so whenever it shows the file, unless somebody has locked the field. */
const isWorkedOut = ({ instruction, mark }: PrintedField): boolean =>
  (PAGES.test(instruction) || ofToday({ instruction })) &&
  !/^(?:1|true|on)$/.test(mark.getAttribute("w:fldLock") ?? "");

const textsOf = (fields: readonly PrintedField[]): string => {
  const texts = fields.map(({ shown }) => shown.map(({ textContent }) => textContent).join(""));
  return `"${[...new Set(texts)].join('", "')}"`;
};

const INDEX_AS_SAVED =
  "The index has the page numbers that were saved in the Word file, which may be old: compare some with the pages of the PDF.";

const sameOnAllPages = (texts: string) =>
  `Word works out some fields for each page, such as how many pages a section has. The PDF has everywhere what they showed last: ${texts}. Look whether that is right on its pages.`;

const datesOfToday = (texts: string) =>
  `In the place of ${texts} the PDF has today's date or time, as Word does whenever the file is opened. Where one is to stay, replace it by the right one, or by itself, and convert that file.`;

function fieldsIn(part: Document): PrintedField[] {
  const fields: PrintedField[] = [];
  const open: {
    instruction: string;
    isShown: boolean;
    readonly inner: string[];
    readonly code: Element[];
    readonly mark: Element;
    readonly shown: Element[];
  }[] = [];
  for (const one of elementsIn(part, "*")) {
    if (one.localName === "fldSimple")
      fields.push({
        ...{ instruction: one.getAttribute("w:instr") ?? "", inner: [], code: [], mark: one },
        shown: elementsIn(one, "r").flatMap(contentOf),
      });
    if (one.parentNode?.localName !== "r" || one.localName === "rPr") continue;
    const kind = one.getAttribute("w:fldCharType");
    if (kind === "begin")
      open.push({ instruction: "", isShown: false, inner: [], code: [], mark: one, shown: [] });
    const field = open.at(-1);
    if (!field) continue;
    // What a field shows may be a part of another one's instruction.
    const around = open.find(({ isShown }) => !isShown);
    if (around || kind) (around ?? field).code.push(one);
    else for (const { shown } of open) shown.push(one);
    if (/^(?:instr|delInstr)Text$/.test(one.localName ?? "")) field.instruction += one.textContent;
    if (kind === "separate") field.isShown = true;
    if (kind !== "end") continue;
    open.pop();
    if (around && around !== field) around.inner.push(field.instruction);
    else fields.push(field);
  }
  return fields;
}

const contentOf = (run: Element) => childrenOf(run).filter(({ localName }) => localName !== "rPr");

/** A link with the words that the file shows. */
function leadTo({ mark, code }: PrintedField, place: string): void {
  const link = ` HYPERLINK \\l "${place}" `;
  if (!code.length) mark.setAttribute("w:instr", link);
  const [first, ...others] = code.slice(1, -2);
  if (first) first.textContent = link;
  remove(...others);
}

function makeText({ mark, code }: PrintedField): void {
  remove(...code);
  if (code.length) return;
  while (mark.firstChild) mark.parentNode?.insertBefore(mark.firstChild, mark);
  remove(mark);
}
