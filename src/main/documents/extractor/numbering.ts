import type { OfficePackage } from "./office-package.ts";
import { attribute, child, isOn, type XmlElement } from "./xml.ts";

/* Word writes no clause number into the text, and "what does clause 4.2 say?" cannot be answered without it. */

const LEVELS = 9;
const ROMAN = Object.entries({
  M: 1000,
  CM: 900,
  D: 500,
  CD: 400,
  C: 100,
  XC: 90,
  L: 50,
  XL: 40,
  X: 10,
  IX: 9,
  V: 5,
  IV: 4,
  I: 1,
});
const CHINESE_DIGITS = "〇一二三四五六七八九";
/** Larger numbers are written in digits: a file can name any. */
const MAX_SPELLED = 99;

const valueIn = (element: XmlElement | undefined, ...names: string[]) =>
  attribute(element && child(element, ...names), "val");

export const byAttribute = (elements: readonly XmlElement[], name: string) =>
  new Map(elements.map((element) => [attribute(element, name), element]));

const childAt = (element: XmlElement | undefined, name: string, level: number) =>
  element?.children.find((one) => one.name === name && attribute(one, "ilvl") === String(level));

/** The paragraph's style and those that it is based on, which give it what it doesn't say itself. */
export const stylesOf = (paragraph: XmlElement, styles: ReadonlyMap<string, XmlElement>): XmlElement[] =>
  withBases(valueIn(paragraph, "pPr", "pStyle"), styles);

export function withBases(styleId: string, styles: ReadonlyMap<string, XmlElement>): XmlElement[] {
  const chain: XmlElement[] = [];
  let style = styles.get(styleId);
  // A damaged file may name a style as its own base.
  for (; style && !chain.includes(style); style = styles.get(valueIn(style, "basedOn"))) chain.push(style);
  return chain;
}

function roman(number: number): string {
  const [letters = "", value = 0] = ROMAN.find(([, least]) => least <= number) ?? [];
  return letters && letters + roman(number - value);
}

function chinese(number: number): string {
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  return (
    (tens > 1 ? CHINESE_DIGITS.charAt(tens) : "") +
    (tens ? "十" : "") +
    (ones ? CHINESE_DIGITS.charAt(ones) : "")
  );
}

function spell(number: number, format: string): string {
  if (format === "none") return "";
  if (!Number.isInteger(number) || number < 1 || number > MAX_SPELLED) return String(number);
  if (format === "decimalZero") return String(number).padStart(2, "0");
  if (/^(?:chinese|japanese|taiwanese)Counting/.test(format)) return chinese(number);
  const letter = String.fromCharCode(65 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
  const upper = format.endsWith("Roman")
    ? roman(number)
    : format.endsWith("Letter")
      ? letter
      : String(number);
  return format.startsWith("lower") ? upper.toLowerCase() : upper;
}

/** Answers each paragraph's number or bullet, or "". It counts, so it is asked once for each, in their order. */
export async function readNumbering(
  office: OfficePackage,
  document: string,
  styles: ReadonlyMap<string, XmlElement>,
): Promise<(paragraph: XmlElement) => string> {
  const lists = byAttribute(await office.relatedElements(document, "numbering", "num"), "numId");
  const kinds = byAttribute(
    await office.relatedElements(document, "numbering", "abstractNum"),
    "abstractNumId",
  );
  /** Lists of one kind count on from each other, unless one says where it starts. */
  const countsOfKind = new Map<string, number[]>();
  const begun = new Set<string>();

  return (paragraph) => {
    const sources = [paragraph, ...stylesOf(paragraph, styles)];
    const given = (name: string) =>
      sources.map((source) => valueIn(source, "pPr", "numPr", name)).find(Boolean) ?? "";
    const list = lists.get(given("numId"));
    const depth = Number(given("ilvl"));
    const kindId = valueIn(list, "abstractNumId");
    const levelAt = (level: number) => childAt(kinds.get(kindId), "lvl", level);
    if (!list || !(depth < LEVELS) || !levelAt(depth)) return "";
    if (valueIn(levelAt(depth), "numFmt") === "bullet") return "-";

    const place = `${given("numId")}:${depth}`;
    const restart = begun.has(place) ? "" : valueIn(childAt(list, "lvlOverride", depth), "startOverride");
    begun.add(place);
    const startOf = (level: number) => Number(valueIn(levelAt(level), "start") || 1);
    const before = countsOfKind.get(kindId) ?? [];
    const counts = Array.from({ length: depth }, (_, level) => before[level] ?? startOf(level));
    counts.push(restart ? Number(restart) : (before[depth] ?? startOf(depth) - 1) + 1);
    countsOfKind.set(kindId, counts);
    const own = levelAt(depth);
    // "Section 1.01" below "Article I".
    const isInDigits = isOn(own && child(own, "isLgl"));
    return valueIn(own, "lvlText").replace(/%([1-9])/g, (_mark, digit: string) => {
      const format = valueIn(levelAt(Number(digit) - 1), "numFmt");
      return spell(
        counts[Number(digit) - 1] ?? 1,
        isInDigits && format !== "decimalZero" ? "decimal" : format,
      );
    });
  };
}
