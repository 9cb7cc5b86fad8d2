/* Word writes no clause number into the text: it counts them whenever it shows the file. */
import { attribute, child, isOn, type XmlElement } from "../xml-text/index.ts";
import { isHiddenAsWhole, stylesOf, valueIn, type WordStyles } from "./styles.ts";

export { byAttribute, isHidden, stylesOf, type WordStyles } from "./styles.ts";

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

/** What a Word file says of its lists, by the ids that it gives them. */
export interface WordLists {
  /** `num`, of which each is of a kind. */
  readonly lists: ReadonlyMap<string, XmlElement>;
  /** `abstractNum` */
  readonly kinds: ReadonlyMap<string, XmlElement>;
  readonly styles: WordStyles;
}

export interface ClauseNumber {
  /** As it stands before the text. "-" stands for any bullet. */
  readonly label: string;
  readonly level: number;
  /** By its id. */
  readonly list: string;
  /** The labels by which the clause is found in the whole text, such as "§ 3" and "(2)". */
  readonly path: readonly string[];
}

/** Which tracked changes count as made. */
export type Reading = "all accepted" | "all rejected" | "as it lies there";

const NOT_COUNTED: Readonly<Record<Reading, readonly string[]>> = {
  "all accepted": ["del", "moveFrom"],
  "all rejected": ["ins", "moveTo"],
  "as it lies there": [],
};

const childAt = (element: XmlElement | undefined, name: string, level: number) =>
  element?.children.find((one) => one.name === name && attribute(one, "ilvl") === String(level));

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

export function spellNumber(number: number, format: string): string {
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

/**
 * Answers each paragraph's number, or null. It counts, so it is asked once for each, in their order. A paragraph whose
 * end is gone in that reading has the number of the one that it joins.
 */
export function clauseCounter(
  { lists, kinds, styles }: WordLists,
  reading: Reading = "all accepted",
): (paragraph: XmlElement) => ClauseNumber | null {
  /** Lists of one kind count on from each other, unless one says where it starts. */
  const countsOfKind = new Map<XmlElement, readonly (number | undefined)[]>();
  const begun = new Set<string>();
  const kindOf = (list: XmlElement | undefined) => {
    const kind = kinds.get(valueIn(list, "abstractNumId"));
    const shared = valueIn(kind, "numStyleLink");
    return shared ? [...kinds.values()].find((one) => valueIn(one, "styleLink") === shared) : kind;
  };

  return (paragraph) => {
    const chain = stylesOf(paragraph, styles);
    const given = (name: string) =>
      [paragraph, ...chain].map((source) => valueIn(source, "pPr", "numPr", name)).find(Boolean) ?? "";
    const list = lists.get(given("numId"));
    const kind = kindOf(list);
    // A level may name the style that belongs to it.
    const ofStyle = kind?.children.find((level) =>
      chain.some((style) => valueIn(level, "pStyle") === attribute(style, "styleId")),
    );
    const depth = Number(given("ilvl") || attribute(ofStyle, "ilvl"));
    const levelAt = (level: number) => {
      const own = childAt(list, "lvlOverride", level);
      return (own && child(own, "lvl")) ?? childAt(kind, "lvl", level);
    };
    if (!list || !kind || !(depth < LEVELS) || !levelAt(depth) || isHiddenAsWhole(paragraph, styles))
      return null;
    if (valueIn(levelAt(depth), "numFmt") === "bullet")
      return { label: "-", level: depth, list: given("numId"), path: [] };

    const place = `${given("numId")}:${depth}`;
    const restart = begun.has(place) ? "" : valueIn(childAt(list, "lvlOverride", depth), "startOverride");
    const startOf = (level: number) => Number(valueIn(levelAt(level), "start") || 1);
    const before = countsOfKind.get(kind) ?? [];
    const goesOn = (level: number) => {
      const above = valueIn(levelAt(level), "lvlRestart");
      return level < depth || (above !== "" && depth >= Number(above));
    };
    const counts = Array.from({ length: LEVELS }, (_, level) => {
      if (level !== depth) return goesOn(level) ? before[level] : undefined;
      return restart ? Number(restart) : (before[level] ?? startOf(level) - 1) + 1;
    });
    const end = child(paragraph, "pPr", "rPr");
    if (!NOT_COUNTED[reading].some((name) => end && child(end, name))) {
      begun.add(place);
      countsOfKind.set(kind, counts);
    }
    const labelAt = (level: number) => {
      const own = levelAt(level);
      // "Section 1.01" below "Article I".
      const isInDigits = isOn(own && child(own, "isLgl"));
      return valueIn(own, "lvlText").replace(/%([1-9])/g, (_mark, digit: string) => {
        const named = Number(digit) - 1;
        const format = valueIn(levelAt(named), "numFmt");
        return spellNumber(
          counts[named] ?? startOf(named),
          isInDigits && format !== "decimalZero" ? "decimal" : format,
        );
      });
    };
    const pathTo = (level: number): string[] => {
      if (level < 0) return [];
      const named = new Set(valueIn(levelAt(level), "lvlText").match(/%[1-9]/g)).size;
      return [...pathTo(level - Math.max(1, named)), labelAt(level)].filter(Boolean);
    };
    return { label: labelAt(depth), level: depth, list: given("numId"), path: pathTo(depth) };
  };
}
