/*
 * The name of the chapter at the head of each page. Word takes it from the page (STYLEREF), where LibreOffice prints the words
 * that were saved last on all of them. A variable (SET) has its value of the page in both: that which it has at the end of
 * the page's first paragraph in a header, and of its last one in a footer.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import type { PlaceOnPage } from "../pdf/shown-pages.ts";
import { childOf, isOn, nearest, textOfParagraph } from "../templates/paragraphs.ts";
import { numberAlone, styleOf } from "./captions.ts";
import { type ClauseNumbers, clauseNumbersIn, isStruckOut, MAIN } from "./clause-numbers.ts";
import { type Field, fieldsIn, textOfField } from "./fields.ts";
import { nextId } from "./places-when-rejected.ts";

const STYLES = "word/styles.xml";
const HEAD = /^\s*STYLEREF\s+(?:"([^"]*)"|([^\s"\\]+))(.*)$/is;
const VARIABLE = "tovixHead";
const PLACE = /^tovixPlace(\d+)(start|end)$/;
/** What Word shows for a chapter without one. */
const NO_NUMBER = "0";

/** The pages on which each paragraph begins and ends. */
export type PagesOfText = ReadonlyMap<number, { readonly start: number; readonly end: number }>;

interface Title {
  /** The place of its paragraph among all. */
  readonly at: number;
  readonly text: string;
}

interface Head {
  readonly variable: string;
  readonly titles: readonly Title[];
  readonly isInFooter: boolean;
  /** Where several stand on a page, Word shows the first, and the last with "\\l". */
  readonly isLast: boolean;
}

/**
 * For a copy that is printed. Which name a page with several has, or one that begins further down, only its pages tell: then
 * it is a draft, and this is to be called for another copy with its pages. `unknown` are styles that no paragraph has.
 */
export async function writeRunningHeads(
  file: OfficePackage,
  draftPages?: PagesOfText,
): Promise<{ isDraft: boolean; unknown: string[] }> {
  const pages = draftPages?.size ? draftPages : undefined;
  const parts: string[] = [];
  for (const name of file.names(/^word\/(?:header|footer)\d*\.xml$/))
    if ((await file.text(name)).includes("STYLEREF")) parts.push(name);
  if (!parts.length) return { isDraft: false, unknown: [] };
  const text = await file.part(MAIN);
  const paragraphs = elementsIn(text, "p").filter((one) => !nearest(one, ["p"]));
  const heads = new Map<string, Head>();
  const unknown = new Set<string>();
  const clauses = await clauseNumbersIn(file);
  for (const name of parts) {
    for (const field of fieldsIn(await file.part(name))) {
      const [, quoted, word = "", switches = ""] = HEAD.exec(field.instruction) ?? [];
      const style = quoted ?? word;
      if (!style) continue;
      const isInFooter = name.includes("footer");
      const key = [isInFooter, style, switches].join("\n");
      const head = heads.get(key) ?? {
        variable: `${VARIABLE}${heads.size}`,
        titles: titlesOf(paragraphs, {
          isNamed: await isNamed(file, { style, shown: textOfField(field), paragraphs }),
          textOf: /\\[nrsw]\b/i.test(switches) ? numberIn(clauses, /\\[st]\b/i.test(switches)) : textOfTitle,
        }),
        isInFooter,
        isLast: /\\l\b/i.test(switches),
      };
      // Without one, Word shows an error, and the saved words are the better ones.
      if (!head.titles.length) {
        unknown.add(style);
        continue;
      }
      heads.set(key, head);
      leadTo(field, head.variable);
    }
  }
  const all = [...heads.values()];
  for (const head of all) {
    const values = pages ? valuesByPage(head, pages) : valuesByTitle(head);
    for (const [at, value] of values) {
      const paragraph = paragraphs[at];
      if (paragraph) setVariable(paragraph, head.variable, value);
    }
    // Where LibreOffice is too old to know variables, it shows these words and no error.
    const [first] = head.titles;
    const paragraph = first && paragraphs[first.at];
    if (paragraph) nameTitle(text, paragraph, head.variable);
  }
  const isAtTop = await beginsPage(file);
  const titles = new Set(all.flatMap((head) => head.titles.map(({ at }) => at)));
  const isDraft = !pages && ![...titles].every((at) => isAtTop(paragraphs[at], paragraphs[at - 1]));
  if (isDraft) markPlaces(text, paragraphs);
  return { isDraft, unknown: [...unknown] };
}

/** Of a PDF in which `places` are named. */
export function pagesOfText(places: ReadonlyMap<string, PlaceOnPage>): PagesOfText {
  const pages = new Map<number, { start: number; end: number }>();
  for (const [name, { page }] of places) {
    const [, at, edge] = PLACE.exec(name) ?? [];
    if (!at) continue;
    const known = pages.get(Number(at)) ?? { start: page, end: page };
    pages.set(Number(at), { ...known, [edge ?? ""]: page });
  }
  return pages;
}

/** Its name is in the language of the program, and what it showed last tells which style it means. */
async function isNamed(
  file: OfficePackage,
  { style, shown, paragraphs }: { style: string; shown: string; paragraphs: readonly Element[] },
): Promise<(element: Element) => boolean> {
  const styles = file.has(STYLES) ? elementsIn(await file.part(STYLES), "style") : [];
  const settingOf = (one: Element, name: string) => childOf(one, name)?.getAttribute("w:val") ?? "";
  const named = (wanted: string) =>
    styles.find((one) =>
      [settingOf(one, "name"), ...settingOf(one, "aliases").split(",")].some(
        (name) => name.trim().toLowerCase() === wanted.trim().toLowerCase(),
      ),
    );
  const [, level] = /(?:^|\D)([1-9])$/.exec(style.trim()) ?? [];
  const alike = paragraphs.find((one) => shown && textOfTitle(one) === shown.trim() && styleOf(one));
  const found = named(style) ?? (level ? named(`heading ${level}`) : undefined);
  const id = found?.getAttribute("w:styleId") ?? (alike && styleOf(alike));
  return (element) => Boolean(id) && styleOf(element) === id;
}

const textOfTitle = (paragraph: Element): string => textOfParagraph(paragraph).replace(/\s+/g, " ").trim();

const numberIn = (clauses: ClauseNumbers, isAlone: boolean) => (paragraph: Element) => {
  const label = clauses.get(paragraph)?.label ?? "";
  return (isAlone ? numberAlone(label) : label.trim().replace(/\.+$/, "")) || NO_NUMBER;
};

const titlesOf = (
  paragraphs: readonly Element[],
  { isNamed, textOf }: { isNamed: (one: Element) => boolean; textOf: (one: Element) => string },
): Title[] =>
  paragraphs.flatMap((one, at) =>
    isNamed(one) && !isStruckOut(one) && textOfTitle(one) ? [{ at, text: textOf(one) }] : [],
  );

/** Pages before the first chapter have its name. */
const valuesByTitle = ({ titles }: Head): [at: number, value: string][] => [
  [0, titles[0]?.text ?? ""],
  ...titles.map(({ at, text }): [number, string] => [at, text]),
];

function valuesByPage({ titles, isInFooter, isLast }: Head, pages: PagesOfText): [number, string][] {
  const places = [...pages].sort(([one], [other]) => one - other);
  const count = Math.max(...places.map(([, { end }]) => end)) + 1;
  const values: [number, string][] = [];
  let [current, former]: [value?: string, place?: number] = [];
  for (let page = 0; page < count; page += 1) {
    const own = titles.filter(({ at }) => pages.get(at)?.start === page);
    const before = titles.findLast(({ at }) => (pages.get(at)?.start ?? count) < page);
    const value = ((isLast ? own.at(-1) : own[0]) ?? before ?? titles[0])?.text ?? "";
    const [place] =
      (isInFooter
        ? places.findLast(([, { start }]) => start <= page)
        : places.find(([, { end }]) => end >= page)) ?? [];
    // One paragraph that fills several pages has the same name on all of them.
    if (place !== undefined && place !== former && value !== current) {
      values.push([place, value]);
      current = value;
    }
    former = place;
  }
  return values;
}

function leadTo({ mark, code }: Field, variable: string): void {
  if (!code.length) mark.setAttribute("w:instr", ` REF ${variable} `);
  const [first, ...others] = code.filter(({ localName }) => localName === "instrText");
  if (first) first.textContent = ` REF ${variable} `;
  for (const one of others) one.textContent = "";
}

export function insertFirst(paragraph: Element, ...elements: Element[]): void {
  const format = childOf(paragraph, "pPr");
  const next = format ? format.nextSibling : paragraph.firstChild;
  for (const one of elements) paragraph.insertBefore(one, next);
}

function setVariable(paragraph: Element, variable: string, value: string): void {
  const mark = (kind: string) => {
    const one = elementLike(paragraph, "fldChar");
    one.setAttribute("w:fldCharType", kind);
    return one;
  };
  // LibreOffice ends the value at a straight quotation mark or a backslash.
  const quoted = value
    .replace(/"([^"]*)"/g, "“$1”")
    .replaceAll('"', "”")
    .replaceAll("\\", "\u2216");
  const code = elementLike(paragraph, "instrText", ` SET ${variable} "${quoted}" `);
  code.setAttribute("xml:space", "preserve");
  const runs = [mark("begin"), code, mark("end")].map((one) => {
    const run = elementLike(paragraph, "r");
    run.appendChild(one);
    return run;
  });
  insertFirst(paragraph, ...runs);
}

export function bookmark(like: Element, id: number, name: string): [start: Element, end: Element] {
  const marks = ["bookmarkStart", "bookmarkEnd"].map((kind) => elementLike(like, kind));
  for (const one of marks) one.setAttribute("w:id", String(id));
  marks[0]?.setAttribute("w:name", name);
  return marks as [Element, Element];
}

function nameTitle(text: Document, paragraph: Element, variable: string): void {
  const [start, end] = bookmark(paragraph, nextId(text, "bookmarkStart"), variable);
  insertFirst(paragraph, start);
  paragraph.appendChild(end);
}

function markPlaces(text: Document, paragraphs: readonly Element[]): void {
  let id = nextId(text, "bookmarkStart");
  for (const [at, paragraph] of paragraphs.entries()) {
    insertFirst(paragraph, ...bookmark(paragraph, id, `tovixPlace${at}start`));
    for (const one of bookmark(paragraph, id + 1, `tovixPlace${at}end`)) paragraph.appendChild(one);
    id += 2;
  }
}

const settingIn = (one: Element | undefined, name: string) =>
  (one && childOf(one, name)?.getAttribute("w:val")) ?? "";
const formatOf = (one: Element | undefined) => one && childOf(one, "pPr");

/** Whether a paragraph has this setting by its own format or by its style. */
export async function paragraphsWith(
  file: OfficePackage,
  name: "pageBreakBefore" | "keepNext",
): Promise<(paragraph: Element | undefined) => boolean> {
  const styles = file.has(STYLES) ? elementsIn(await file.part(STYLES), "style") : [];
  const isSet = (format: Element | undefined, style: string, most = 9): boolean => {
    const own = format && childOf(format, name);
    if (own) return isOn(own);
    const base = styles.find((one) => one.getAttribute("w:styleId") === style);
    return (
      base !== undefined && most > 0 && isSet(childOf(base, "pPr"), settingIn(base, "basedOn"), most - 1)
    );
  };
  return (paragraph) => isSet(formatOf(paragraph), settingIn(formatOf(paragraph), "pStyle"));
}

/** Whether a paragraph surely stands first on its page. */
export async function beginsPage(
  file: OfficePackage,
): Promise<(paragraph: Element | undefined, before: Element | undefined) => boolean> {
  const isBroken = await paragraphsWith(file, "pageBreakBefore");
  const sections = elementsIn(await file.part(MAIN), "sectPr");
  return (paragraph, before) => {
    const section = formatOf(before) && childOf(formatOf(before) as Element, "sectPr");
    const own = section && sections[sections.indexOf(section) + 1];
    return (
      !before ||
      isBroken(paragraph) ||
      (own !== undefined && !/^(?:continuous|nextColumn)$/.test(settingIn(own, "type")))
    );
  };
}
