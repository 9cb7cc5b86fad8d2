/* Gives a paragraph the look of another one. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { blanksBefore, setText } from "../templates/paragraphs.ts";
import { basesIn, childOf, childrenOf, firstSetting, styleOf, textOf, valOf } from "./blocks.ts";

export interface Look {
  readonly paragraph: Element;
  readonly run: Element | undefined;
  /** By which its first line is set in. */
  readonly blanks?: string;
}

export const formatOf = (format: Element) =>
  childrenOf(format)
    .filter(({ localName }) => !OF_ONE_PLACE.includes(localName ?? ""))
    .join("");

export const lookOf = (old: Element): Look => ({
  paragraph: childOf(old, "pPr") ?? elementLike(old, "pPr"),
  run: childOf(longestRun(old), "rPr"),
  blanks: blanksBefore(old),
});

function setInBy(paragraph: Element, blanks: string): void {
  const [first] = elementsIn(paragraph, "t");
  const text = first?.textContent ?? "";
  // A tab is no text.
  const fresh = blanks.replaceAll("\t", "") + text.trimStart();
  if (first && fresh !== text) setText(first, fresh);
}

const AFTER_SPACING =
  /^(?:ind|contextualSpacing|mirrorIndents|suppressOverlap|jc|text\w+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/;

export function align(format: Element, side: string): void {
  const alignment = childOf(format, "jc") ?? elementLike(format, "jc");
  alignment.setAttribute("w:val", side);
  const next = childrenOf(format).find(({ localName }) => AFTER_ALIGNMENT.test(localName ?? ""));
  if (!alignment.parentNode) format.insertBefore(alignment, next ?? null);
}

/** Made in its place where there is none. */
function placeOf(settings: Element, name: "spacing" | "ind"): Element {
  const following = childrenOf(settings).find(({ localName }) => AFTER_SPACING.test(localName ?? ""));
  return (
    childOf(settings, name) ??
    (settings.insertBefore(elementLike(settings, name), following ?? null) as Element)
  );
}

export const spacingOf = (settings: Element): Element => placeOf(settings, "spacing");
export const indentOf = (settings: Element): Element => placeOf(settings, "ind");

/** Running text may begin further in, by itself or by its style. */
export function beginAtMargin(paragraph: Element): void {
  const settings = childOf(paragraph, "pPr");
  setInBy(paragraph, "");
  const indent = settings && placeOf(settings, "ind");
  if (!indent || Number(indent.getAttribute("w:hanging")) > 0) return;
  for (const name of ["firstLineChars", "firstLine"]) indent.setAttribute(`w:${name}`, "0");
}

export const longestRun = (paragraph: Element): Element | undefined =>
  childrenOf(paragraph)
    .filter(({ localName }) => localName === "r")
    .reduce<Element | undefined>(
      (best, run) => (best && textOf(best).length >= textOf(run).length ? best : run),
      undefined,
    );

/** Of a paragraph, by itself or by its style. */
export async function alignmentsIn(form: OfficePackage): Promise<(paragraph: Element) => string> {
  const basesOf = basesIn(await form.part("word/styles.xml"));
  return (paragraph) => firstSetting([paragraph, ...basesOf(styleOf(paragraph))], "pPr", "jc");
}

/** How large the letters of a paragraph are, by themselves or by its style, in points. */
export async function sizesIn(form: OfficePackage): Promise<(paragraph: Element) => number> {
  const styles = await form.part("word/styles.xml");
  const [basesOf, defaults] = [basesIn(styles), elementsIn(styles, "rPrDefault")];
  return (paragraph) => {
    const looks = [longestRun(paragraph) ?? paragraph, ...basesOf(styleOf(paragraph)), ...defaults];
    return Number(firstSetting(looks, "rPr", "sz")) / 2 || 10;
  };
}

const OF_ONE_PLACE = ["sectPr", "pageBreakBefore", "keepNext", "rPr", "framePr"];

/** Word wants the settings of a paragraph in their order. */
const AFTER_ALIGNMENT = /^(?:text\w+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/;

const AFTER_DIRECTION =
  /^(?:adjustRightInd|snapToGrid|spacing|ind|contextualSpacing|mirrorIndents|suppressOverlap|jc|text\w+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/;

/** In their order. */
const OF_PAGES = ["keepNext", "keepLines", "pageBreakBefore"];

/** Word wants the settings of a paragraph in their order. */
export const BEFORE_TABS = [
  ...["pStyle", ...OF_PAGES, "framePr", "widowControl", "numPr"],
  ...["suppressLineNumbers", "pBdr", "shd"],
];

const OF_ONE_WORD = ["b", "bCs", "i", "iCs", "u", "strike", "highlight", "rStyle", "lang"];

/** What a new paragraph says of its place by itself, before it has worn any look. */
const ownFormats = new WeakMap<Element, Element>();

/** Where the new settings of a paragraph say nothing of how it runs. */
export function keepDirection(settings: Element, direction: Element | undefined): void {
  const next = childrenOf(settings).find(({ localName }) => AFTER_DIRECTION.test(localName ?? ""));
  if (direction && !childOf(settings, "bidi")) settings.insertBefore(direction, next ?? null);
}

export function wear(
  paragraph: Element,
  { paragraph: format, run, blanks }: Look,
  except = OF_ONE_WORD,
): void {
  if (blanks !== undefined) setInBy(paragraph, blanks);
  const old = childOf(paragraph, "pPr");
  if (old) {
    const own = ownFormats.get(paragraph) ?? old;
    ownFormats.set(paragraph, own);
    const copy = format.cloneNode(true) as Element;
    remove(...childrenOf(copy).filter(({ localName }) => OF_ONE_PLACE.includes(localName ?? "")));
    // A line of a fixed height would cut a fraction.
    const spacing = childOf(copy, "spacing");
    if (spacing?.getAttribute("w:lineRule") === "exact" && elementsIn(paragraph, "oMath").length)
      spacing.setAttribute("w:lineRule", "atLeast");
    const alignment = valOf(childOf(own, "jc"));
    if (alignment) align(copy, alignment);
    // Below a table, which has no space of its own.
    const above = childOf(old, "spacing")?.getAttribute("w:before") ?? "";
    if (Number(above) > Number(spacing?.getAttribute("w:before") ?? 0))
      spacingOf(copy).setAttribute("w:before", above);
    keepDirection(copy, childOf(old, "bidi"));
    // Names in columns, and in the middle above a date, begin where they were set.
    const [columns, indent] = [childOf(own, "tabs"), childOf(own, "ind")];
    const [left, right] = ["w:left", "w:right"].map((side) => Number(indent?.getAttribute(side)));
    if (indent && (columns || (alignment === "center" && Number(left) > Number(right))))
      copy.replaceChild(indent.cloneNode(true), indentOf(copy));
    if (columns) {
      remove(...childrenOf(copy).filter(({ localName }) => localName === "tabs"));
      const next = childrenOf(copy).find(({ localName }) => !BEFORE_TABS.includes(localName ?? ""));
      copy.insertBefore(columns.cloneNode(true), next ?? null);
    }
    // It may belong to a picture below it, or begin a page.
    for (const [place, name] of OF_PAGES.entries()) {
      const own = childOf(old, name);
      const before = ["pStyle", ...OF_PAGES.slice(0, place)];
      const next = childrenOf(copy).find(({ localName }) => !before.includes(localName ?? ""));
      if (own && !childOf(copy, name)) copy.insertBefore(own, next ?? null);
    }
    paragraph.replaceChild(copy, old);
  }
  const formats = run ? childrenOf(run).filter(({ localName }) => !except.includes(localName ?? "")) : [];
  wearFace(paragraph, formats);
}

export function wearFace(paragraph: Element, formats: readonly Element[]): void {
  if (!formats.length) return;
  for (const text of elementsIn(paragraph, "r").filter(({ prefix }) => prefix === "w"))
    addFormats(
      childOf(text, "rPr") ?? (text.insertBefore(elementLike(text, "rPr"), text.firstChild) as Element),
      formats,
    );
  for (const formula of elementsIn(paragraph, "oMath")) wearInFormula(formula, formats);
}

/** Else one in a title would be as small as the text. */
const OF_FORMULAS = ["color", "sz", "szCs"];

export function wearInFormula(formula: Element, formats: readonly Element[]): void {
  const taken = formats.filter(({ localName }) => OF_FORMULAS.includes(localName ?? ""));
  const [like] = taken;
  if (!like) return;
  const make = (part: Element) => {
    const [format, face] = [elementLike(like, "rPr"), elementLike(like, "rFonts")];
    for (const name of ["ascii", "hAnsi"]) face.setAttribute(`w:${name}`, "Cambria Math");
    format.appendChild(face);
    return part.insertBefore(format, childOf(part, "t") ?? null) as Element;
  };
  for (const part of elementsIn(formula, "r")) {
    const own = childrenOf(part).find(({ localName, prefix }) => localName === "rPr" && prefix === "w");
    addFormats(own ?? make(part), taken);
  }
}

/** The number of an entry looks like the end of its paragraph. */
export function wearMark(entry: Element, formats: readonly Element[]): void {
  const settings = childOf(entry, "pPr");
  if (formats.length && settings)
    addFormats(
      childOf(settings, "rPr") ?? (settings.appendChild(elementLike(settings, "rPr")) as Element),
      formats,
    );
}

/** Which typeface marks such as “ take, and not its name. */
const saysOnlyScript = ({ localName, attributes }: Element): boolean =>
  localName === "rFonts" &&
  [...attributes].every(({ name }) => name === "w:hint" || name.startsWith("xmlns"));

/** As a reader sees the words, to compare them. */
export const formatOfRun = (run: Element | undefined): string =>
  (run ? childrenOf(run) : [])
    .filter((one) => !saysOnlyScript(one))
    .join("")
    .replace(/ w:hint="\w+"/g, "");

function addFormats(own: Element, formats: readonly Element[]): void {
  const has = new Set(childrenOf(own).map(({ localName }) => localName));
  for (const one of formats) {
    const old = childOf(own, one.localName ?? "");
    if (!has.has(one.localName)) own.appendChild(one.cloneNode(true));
    else if (old && saysOnlyScript(old)) {
      const face = one.cloneNode(true) as Element;
      face.setAttribute("w:hint", old.getAttribute("w:hint") ?? "");
      own.replaceChild(face, old);
    }
  }
}

const BEHIND_LEVEL = /^(?:divId|cnfStyle|rPr|sectPr|pPrChange)$/;

/** Of a heading, in the format of its paragraph or style. `level` counts from 0, as Word does. */
export function setLevel(format: Element, level: number): void {
  remove(...childrenOf(format).filter(({ localName }) => localName === "outlineLvl"));
  const fresh = elementLike(format, "outlineLvl");
  fresh.setAttribute("w:val", String(Math.min(8, level)));
  format.insertBefore(
    fresh,
    childrenOf(format).find(({ localName }) => BEHIND_LEVEL.test(localName ?? "")) ?? null,
  );
}
