/*
 * How a text names its figures, clauses and sources. Nobody knows all ways to do that, so this looks for any number, in any
 * spelling, behind a word for such a thing, or in a list with one. Who understands the text decides what is meant.
 */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { nearest } from "../templates/paragraphs.ts";
import { articlesOf, type ClauseNumbers } from "./clause-numbers.ts";
import { arabicOf, OTHER_COUNT } from "./typed-clauses.ts";
import { countsIn, DASH, follow, inAnyCase, type Line, OF_FIELD } from "./typed-references.ts";

/**
 * Either digits or the signs that stand in the typed text for what a field shows. So one pattern
 * finds "图3" whether its number was typed or comes from a field.
 */
const DIGITS = String.raw`(?:\p{Nd}+|${OF_FIELD}+)`;
const COUNT = `(?:${DIGITS}|[一二三四五六七八九十]+)`;
/** "Figure 2-1" is also written "Figure 2.1" and "Figure 2–1". An annex has "图A-1". */
const CHAPTER = String.raw`(?:(?:\p{Nd}+|(?<!\p{sc=Latin})\p{Lu})\s*[.．\p{Pd}]\s*)`;
/**
 * Parts a label into what leads, the number and what closes it: "第三条" gives "第", "三" and "条", and
 * "Figure 2-1" gives "Figure ", "2-1" and "". At most two levels fit. "1.2.3" has digits left
 * over, so it doesn't match and is passed over in `kindsIn`.
 */
const LABEL = new RegExp(String.raw`^(\P{N}*?)(${CHAPTER}?${COUNT})(\P{N}*)$`, "su");
/**
 * Keeps the joint apart, so that a new number can be written with the same one. A number in
 * Chinese numerals doesn't match and gets no ready text.
 */
const PARTS = /^(?:(\p{Nd}+|\p{Lu})(\s*[.．\p{Pd}]\s*))?(\p{Nd}+)$/u;
/** "、", " and " and "项和第" stand between two of a list. */
const MARK = String.raw`\s*[^\p{L}\p{N}\s.。！？!?]\s*`;
/**
 * As `MARK`, but without commas, for a place where the sign is repeated. So "图3-图5" is one list,
 * and "图3,图5" are two.
 */
const JOINED = String.raw`\s*[^\p{L}\p{N}\s.。！？!?,，、;；]\s*`;
/** "3a" and "3(a)" are parts of a picture. */
const PART = String.raw`(?:\s?\p{Ps}\p{sc=Latin}\p{Pe}|\s?\p{sc=Latin}(?!\p{sc=Latin}))?`;
/**
 * Has to fit all that stands between two numbers, so a comma or another number there rules out a
 * range.
 */
const IS_RANGE = new RegExp(String.raw`^[^\p{N},，、;；]*[${DASH}至到][^\p{N},，、;；]*$`, "u");
const IS_LIST = /[,，、;；&/]/u;
const [ALSO_IN_CHINESE, ALSO] = ["和与與及或", "and|or|und|oder"];
/** None is meant that stands between the two. */
const IS_PAIR = new RegExp(String.raw`[${ALSO_IN_CHINESE}]|\s(?:${ALSO})\s`, "u");
/** Between two figures of a chapter. Behind any other word, as in "图3.5中3个样地" and "图3.5为3.2 m", a number is none. */
const AND = String.raw`\s*(?:[${ALSO_IN_CHINESE}至到]|(?:${ALSO}|to|bis)\s+)`;
/**
 * Narrower than `MARK`, since a number with a chapter looks like a decimal, and a decimal behind
 * just any sign may be a measure.
 */
const MARK_IN_CHAPTER = String.raw`\s*[,，、;；&/${DASH}]\s*`;
const IS_AND = new RegExp(`^${AND}`, "u");
const IS_DASH = new RegExp(`^[${DASH}]$`, "u");
/** "3.4 m" and "3.4%" */
const OF_MEASURE = /^(?:\s*[%‰°℃]|\s+\p{sc=Latin}{1,2}(?!\p{L}))/u;

const ONE_FIELD = new RegExp(`^${OF_FIELD}+$`, "u");
/**
 * In characters. A longer line before the sources is taken for a sentence, and no name is drawn
 * from it.
 */
const LONGEST_HEADING = 20;

/**
 * For answers to a reader. In `Thing` and `NamedNumber` the empty string is used instead.
 */
export const TAKEN_OUT = "taken out";

/**
 * Both maps have to be about the same elements, since a thing is followed from one to the other by
 * its element. One that is missing in `now` counts as gone.
 */
export interface Renumbered {
  readonly before: ClauseNumbers;
  readonly now: ClauseNumbers;
  readonly of: "captions" | "clauses" | "paragraphs without a number";
}

export interface Thing {
  readonly meant: Element;
  /**
   * The label without the blanks around it.
   */
  readonly was: string;
  /** "" where it is gone. */
  readonly now: string;
  /**
   * The one it belonged to before the change. Items of different articles may share a number and
   * are told apart by this.
   */
  readonly article: Element | undefined;
  readonly of: Renumbered["of"];
}

/**
 * `start` and `end` are places in the shown text, with `end` just behind the number.
 */
export interface NamedNumber {
  /** In the present text. */
  readonly start: number;
  readonly end: number;
  /**
   * False where a field shows at least a part of it.
   */
  readonly isTyped: boolean;
  /** Several may have had this number. */
  readonly things: readonly Thing[];
  /** What should stand there now, or "" where that is not certain. */
  readonly text: string;
}

export interface NamedList {
  readonly paragraph: Element;
  readonly start: number;
  /**
   * Can lie behind the last number, as it takes in a closing bracket or a word such as "条".
   */
  readonly end: number;
  readonly numbers: readonly NamedNumber[];
  /** Whether its ranges hold the same things as before. */
  readonly isSame: boolean;
  /** What those that it names are called now. */
  readonly now: string;
}

/**
 * Things that a text names in the same way, and so can be looked for with one pattern.
 */
interface Kind {
  /** Such as "图", or "第" and "条". */
  readonly sign: string;
  /**
   * Letters alone: "条" is kept, while the dot of "1." and the bracket of "(1)" are dropped.
   */
  readonly closing: string;
  readonly isFormula: boolean;
  readonly isInChapter: boolean;
  /** By their numbers. */
  readonly things: Map<string, Thing[]>;
}

/** The same for "3.2", "３-2" and "三.2". */
const keyOf = (number: string) =>
  (number.normalize("NFKC").match(/\p{Nd}+|[一二三四五六七八九十]+|\p{Lu}/gu) ?? [])
    .map((part) => arabicOf(part) || part)
    .join(".");
/**
 * A key depends on nothing but its label, so what is kept here can't become outdated. A label
 * without a number is kept too, with an empty key.
 */
const keys = new Map<string, string>();
function keyOfLabel(label: string): string {
  const key = keys.get(label) ?? keyOf(LABEL.exec(label)?.[2] ?? "");
  keys.set(label, key);
  return key;
}

/** "Figure", "Figs." and "fig" are one word. */
function anyForm(sign: string): string {
  // Three letters are enough for all forms of a Latin word, and the lookbehind keeps them from
  // being found in the middle of another word. A word in another script has to be there in full.
  const word = sign.replace(/[\s.]+$/u, "").trim();
  return /^\p{sc=Latin}/u.test(word)
    ? String.raw`(?<!\p{sc=Latin})${inAnyCase(word.slice(0, 3))}\p{sc=Latin}*\.?`
    : escapeRegExp(word);
}

/** "文献" of the heading "参考文献", as in "文献3和5". */
function nameOfSources(one: Element, texts: ReadonlyMap<Element, Line>): string {
  const lines = [...texts.keys()];
  // The nearest line with words above the first source. Blank ones between the two are passed
  // over.
  const words = lines.slice(0, lines.indexOf(one)).findLast((line) => texts.get(line)?.shown.trim());
  const heading = (words && texts.get(words)?.shown.trim()) || "";
  const [word] =
    heading.length > LONGEST_HEADING ? [] : (/\p{sc=Han}{2}$|^\p{sc=Latin}{3,}/u.exec(heading) ?? []);
  // An opening bracket is a sign for sources even where no heading was found.
  return [String.raw`[\[［〔【]`, ...(word ? [anyForm(word)] : [])].join("|");
}

/**
 * Sorts the labels from before the change into kinds. What is new has no former number that a text
 * could name, so it gets no `Thing`.
 */
function kindsIn(all: readonly Renumbered[], texts: ReadonlyMap<Element, Line>): Kind[] {
  const kinds = new Map<string, Kind>();
  const source = all.flatMap(({ before }) => [...before]).find(([, { label }]) => label.startsWith("["));
  const signOfSources = source ? nameOfSources(source[0], texts) : "";
  for (const { before, now, of } of all) {
    const [articles, articlesNow] = [articlesOf(before), articlesOf(now)];
    for (const [meant, { label }] of before) {
      const [, lead = "", number = "", end = ""] = LABEL.exec(label) ?? [];
      if (!number) continue;
      const isFormula = of === "captions" && lead.startsWith("(");
      // "（一）" is also named without "第", by its bracket alone. The lookahead leaves the bracket
      // unread, so that the item behind it can match it.
      const isChineseItem = /^[（(]$/.test(lead) && /^\p{sc=Han}/u.test(number);
      // A lead of mere punctuation, or none, as in "(2)" and "1.", is taken to be named with "第".
      const signOfClauses = isChineseItem ? "第|(?=[（(])" : anyForm(lead.replace(/^\p{P}+$/u, "") || "第");
      const sign = lead.startsWith("[") ? signOfSources : signOfClauses;
      const closing = end.replace(/\P{L}/gu, "");
      const isInChapter = keyOf(number).includes(".");
      // Numbers with and without a chapter are kept apart, since they need different patterns:
      // "图3" and "图3.1" are two kinds with one sign.
      const id = [sign, closing, isInChapter, isFormula].join();
      const kind = kinds.get(id) ?? { sign, closing, isFormula, isInChapter, things: new Map() };
      const article = articles.get(meant);
      const present = now.get(meant);
      // In another article its label alone would mislead, so its whole path is given as what it is
      // called now.
      const isElsewhere = present && articlesNow.get(meant) !== article;
      kinds.set(id, kind);
      // Each article may have an item "1", so things under one key are added up, not replaced.
      const same = kind.things.get(keyOf(number)) ?? [];
      kind.things.set(keyOf(number), [
        ...same,
        {
          ...{ meant, article, of, was: label.trim() },
          now: ((isElsewhere ? present.path.join(" ") : present?.label) ?? "").trim(),
        },
      ]);
    }
  }
  return [...kinds.values()];
}

/**
 * The chapter stays optional, as "图3.3-5" names the second figure without it.
 */
const numberIn = (isInChapter: boolean, count: string) => (isInChapter ? `${CHAPTER}?` : "") + count;

/** All that is named behind one sign, as in "图3.1、3.2和图3.5a". */
function listsOfKind({ sign, isInChapter, isFormula }: Kind, anySign: string): RegExp {
  // A number in brackets is common in any text, so a formula's has to follow a word, as in "Eq.
  // (3.1)". Such a number stands by itself and doesn't open a list.
  if (isFormula)
    return new RegExp(String.raw`(?<=\p{L}\.?\s?)[（(]\s*${numberIn(isInChapter, DIGITS)}\s*[)）]`, "gu");
  // The lookahead refuses a number that goes on. In "图3.5.2" neither "3.5" nor "3" is taken, as
  // that would be a part of another number.
  const item = (count: string) =>
    String.raw`\s*(?:${numberIn(isInChapter, count)}(?![.．]?\p{Nd})${PART}|\p{Ps}\s*${count}\s*\p{Pe})`;
  const signed = `(?:${sign})${item(COUNT)}`;
  // Outside chapters, a short word in small letters or one or two Chinese characters may join two
  // numbers, unless a sign begins there: that one belongs to the next item.
  const word = isInChapter ? AND : String.raw`\s*(?:\p{Ll}{1,3}\s+|(?:(?!${anySign})\p{sc=Han}){1,2})`;
  const mark = isInChapter ? MARK_IN_CHAPTER : MARK;
  const isOfClauses = sign.startsWith("第");
  // Three ways to go on: with the sign again, with a bare number, and, for clauses, with a word
  // and a mark together. Bare Chinese numerals are taken behind clauses alone, since elsewhere
  // they are often part of a word.
  const next = [
    `(?:${JOINED}|${word})\\s*${signed}`,
    `(?:${mark}(?:\\p{Ll}{1,3}\\s+)?|${word})\\s*${item(isOfClauses ? COUNT : DIGITS)}`,
    (isOfClauses ? `(?:${word})?` : "") + mark + item(COUNT),
  ].join("|");
  const end = sign.startsWith("[") ? String.raw`\p{Pe}?` : "";
  // A field may show the sign along with the number. The typed text has no sign there, so a list
  // may also begin with a field, and `namedIn` checks the shown text for it.
  return new RegExp(`(?:${signed}|${OF_FIELD}+)(?:${next})*${end}`, "gu");
}

interface Texts {
  readonly before: ReadonlyMap<Element, Line>;
  readonly present: ReadonlyMap<Element, Line>;
  /** What stood in these is left out. */
  readonly former?: ReadonlyMap<Element, Line>;
  /**
   * A last word for the caller on whether a number at this place is meant. Without it, all are.
   */
  readonly isMeant?: (line: Line, start: number, end: number) => boolean;
  /** Each chapter may have its "图 2-1". */
  readonly chapterOf?: (paragraph: Element) => Element | null;
}

/** Each place that names one whose number has changed, or a range that has. */
export function namedIn(all: readonly Renumbered[], texts: Texts): NamedList[] {
  // Looks for the names in the text from before the change, where the old numbers still fit their
  // things, and then follows each place into the present text. The paragraphs of both maps have to
  // be the same elements.
  const { before, present, former, isMeant = () => true, chapterOf = () => null } = texts;
  const kinds = kindsIn(all, before);
  const anySign = kinds.map(({ sign }) => sign).join("|");
  const labels = all.flatMap((one) => [...one.before.values(), ...one.now.values()]);
  const counts = new Set(labels.flatMap(({ label }) => countsIn(label)));
  // Holds old and new numbers, because the fields in the present text may show the new ones
  // already.
  const known = new Set(labels.map(({ label }) => keyOfLabel(label)));
  const isNamed = articlesNamed(all, kinds, before);
  return kinds.flatMap((kind) => {
    const things = [...kind.things.values()].flat();
    // Nothing of this kind has another number, so its patterns needn't be built or tried.
    if (things.every(({ was, now }) => was === now)) return [];
    const pattern = listsOfKind(kind, anySign);
    const startsWithSign = new RegExp(`^(?:${kind.isFormula ? "" : kind.sign})`, "u");
    // Prefers things of the same chapter. Where the chapter has none with this number, all that
    // have it are considered.
    const ofKind = (key: string, paragraph: Element) => {
      const same = kind.things.get(key) ?? [];
      const near = same.filter(({ meant }) => chapterOf(meant) === chapterOf(paragraph));
      return near.length ? near : same;
    };
    return [...before].flatMap(([paragraph, line]) =>
      [...line.typed.matchAll(pattern)].flatMap(({ 0: { length }, index }): NamedList[] => {
        const range = [index, index + length] as const;
        const followed = (now: string) => follow({ pattern, text: line.typed, range, now, counts });
        const now = present.get(paragraph);
        // Passes over a paragraph that is gone and a field that shows something else, such as a
        // date. Places found in `typed` are used in `shown`, so the two have to run alongside each
        // other character by character.
        if (!now || !startsWithSign.test(line.shown.slice(...range))) return [];
        const formerText = former?.get(paragraph)?.typed ?? "";
        const stood = former && followed(formerText);
        // "[4,5]" is not the former "[5]".
        if (stood && formerText.slice(...stood) === line.typed.slice(...range)) return [];
        const place = followed(now.typed);
        if (!place) return [];
        // Both are read by the same rules, so the numbers can be compared by their position in the
        // list.
        const [old, fresh] = [numbersOf(kind, line, range, known), numbersOf(kind, now, place, known)];
        // Somebody has looked at it.
        if (
          fresh.length !== old.length ||
          fresh.some(({ text, isTyped }, at) => isTyped && text !== old[at]?.text)
        )
          return [];
        const mayHaveChanged = old.some(({ key }) =>
          ofKind(key, paragraph).some(({ was, now: present }) => was !== present),
        );
        // One unchanged number needs nothing. A list goes on even when its numbers are unchanged,
        // since a range may hold other things between the same two ends.
        if (!mayHaveChanged && old.length < 2) return [];
        // A number that names nothing keeps an empty entry, so that `named` stays in step with
        // `old`.
        const named = old.map(({ key, start, end }) =>
          ofKind(key, paragraph).filter(
            (thing) => isMeant(line, start, end) && isNamed(thing, kind, paragraph, start, end),
          ),
        );
        return resolve({ things, closing: kind.closing, named, line, now, paragraph, place, old, fresh });
      }),
    );
  });
}

/** Whether a number behind others is surely one more, and no measure or count: a wrong one would falsify the text. */
function isOneMore(between: string, text: string, rest: string): boolean {
  // Behind a number with a chapter, a plain one is one more just after a lone dash: the "5" of
  // "3.3-5" is, that of "3.3, 5" may be a count.
  if (/^\p{Nd}+$/u.test(text)) return IS_DASH.test(between);
  // Comes before the check for a measure, since " to " has the look of a unit of two letters.
  if (IS_AND.test(rest)) return true;
  // Behind a comma, a number with a word after it may count something, as in "3.1, 3.5 metres".
  // "、" isn't in this set, as it parts the items of a list.
  return !OF_MEASURE.test(rest) && !(/[,，;；&/]/u.test(between) && /^\s*\p{L}/u.test(rest));
}

interface Found {
  readonly key: string;
  readonly text: string;
  readonly start: number;
  readonly end: number;
  readonly isTyped: boolean;
}

/**
 * Reads the numbers in a stretch of the line and leaves out those that no label has. Positions in
 * the result are those of the whole line, not of the stretch.
 */
function numbersOf(
  { isInChapter }: Kind,
  { shown, typed }: Line,
  [start, end]: readonly [number, number],
  known: ReadonlySet<string>,
): Found[] {
  // `chapter` is carried from one number to the next, and `last` is the end of the one before,
  // whether that was kept or not.
  let [chapter, last] = ["", start];
  const number = new RegExp(numberIn(isInChapter, COUNT), "gu");
  return [...shown.slice(start, end).matchAll(number)].flatMap(({ 0: text, index }) => {
    const written = keyOf(text);
    const at = start + index;
    // "图3.3-5" leaves it out.
    if (written.includes(".")) chapter = written.replace(/\.\d+$/, ".");
    // In "图3.3-5" the first number sets the chapter to "3.", so the "5" gets the key "3.5".
    const key = isInChapter && !written.includes(".") ? chapter + written : written;
    const isTyped = !typed.slice(at, at + text.length).includes(OF_FIELD);
    // What else a field shows, such as the page in a list of figures.
    const isOfSame = last > start && ONE_FIELD.test(typed.slice(last, at + text.length));
    last = at + text.length;
    if (isOfSame) return [];
    return known.has(key) ? { key, text, start: at, end: at + text.length, isTyped } : [];
  });
}

const partsOf = (label: string) => {
  // "Figure 2-1" has the key "2.1", so its chapter is "2." and its count 1. An empty label has NaN
  // as its count, which fails each comparison and so lies in no range.
  const key = keyOfLabel(label);
  return { chapter: key.replace(/[^.]+$/, ""), count: Number(/[^.]+$/.exec(key)?.[0]) };
};

function resolve({
  things,
  closing,
  named,
  line,
  now,
  paragraph,
  place: [start, stop],
  old,
  fresh,
}: {
  readonly things: readonly Thing[];
  readonly closing: string;
  readonly named: readonly (readonly Thing[])[];
  readonly line: Line;
  readonly now: Line;
  readonly paragraph: Element;
  readonly place: readonly [start: number, end: number];
  readonly old: readonly Found[];
  readonly fresh: readonly Found[];
}): NamedList[] {
  const all = new Set(named.flat());
  // Several things behind one number leave it uncertain which is meant, so nothing is proposed for
  // it. The same goes for a number that names none.
  const shown = named.map(([thing, ...others]) => (others.length ? "" : (thing?.now ?? "")));
  let isSame = true;
  // Goes through neighbours in pairs. The first number has none before it and is passed over, as
  // is a pair with a comma between.
  for (const [index, to] of old.entries()) {
    const from = old[index - 1];
    const [[first], [last]] = [named[index - 1] ?? [], named[index] ?? []];
    const between = from && line.shown.slice(from.end, to.start);
    if (!first || !last || between === undefined || IS_LIST.test(between)) continue;
    const [a, b] = [partsOf(first.was), partsOf(last.was)];
    // What lay from one end to the other before the change. Article and chapter have to agree, or
    // equal counts from elsewhere would slip in.
    const inside = things.filter(({ was, article }) => {
      if (article !== first.article) return false;
      const { chapter, count } = partsOf(was);
      return chapter === a.chapter && chapter === b.chapter && a.count <= count && count <= b.count;
    });
    const left = inside.filter(({ now }) => now);
    // By their new numbers, as a move may have changed the order. The outermost two then give the
    // new ends.
    left.sort((one, other) => partsOf(one.now).count - partsOf(other.now).count);
    // With nothing left, `left[0]` and `left.at(-1)` are undefined, and the defaults take the
    // place of both.
    const lengthOf = (one = first, other = last) => partsOf(other.now).count - partsOf(one.now).count;
    // For a range, the gaps are compared. Figures 2 to 5 gave 5 - 2 - 4 = -1. If 3 is taken out,
    // the rest are 2 to 4, and 4 - 2 - 3 is -1 again. If one comes in instead, the four are spread
    // over 2 to 6, and 6 - 2 - 4 = 0 shows that the range now holds a stranger.
    const isRange = IS_RANGE.test(between);
    // Others may have come between them.
    const isWhole = isRange
      ? lengthOf(left[0], left.at(-1)) - left.length === b.count - a.count - inside.length
      : lengthOf(left[0], left.at(-1)) === lengthOf();
    if (!first.now || !last.now || !isWhole) isSame = false;
    // What lies between is named by a range. It is also added where the wording leaves open
    // whether a range is meant and the stretch has changed.
    if (isRange || !(isWhole || IS_PAIR.test(between))) for (const one of inside) all.add(one);
    if (!isRange) continue;
    // A range whose end is gone shrinks to what is left. If 3 is taken out of "图3–6", the others
    // are 3, 4 and 5 now, so the ends become 3 and 5.
    [shown[index - 1], shown[index]] = [left[0]?.now ?? "", left.at(-1)?.now ?? ""];
  }
  const changed = things.filter((one) => all.has(one) && one.was !== one.now);
  if (!changed.length) return [];
  const numbers = fresh.map(({ text, ...one }, index) => {
    const [, before, joint = ""] = PARTS.exec(text) ?? [];
    // A label without a chapter has "" here, so a plain "Figure 3" gets no ready text below.
    const { chapter, count } = partsOf(shown[index] ?? "");
    const from = fresh[index - 1]?.end;
    const isSure =
      from === undefined || isOneMore(now.shown.slice(from, one.start), text, now.shown.slice(one.end));
    // A text is given just where the number stands there as it did, in digits, and surely belongs
    // to the list.
    const isPlain = isSure && PARTS.test(text) && text === old[index]?.text && chapter !== "";
    // A number written without its chapter can stay short only within the old chapter. In "3.3-5"
    // the "5" becomes "4" for 3.4, but for 4.1 a bare "1" would name a figure of chapter 3.
    const isShort = before === undefined && old[index]?.key.startsWith(chapter);
    // Keeps the joint that the text has: "3-5" becomes "3-4" even where the label is "图3.4".
    const written = before ? `${chapter.slice(0, -1)}${joint}${count}` : isShort ? `${count}` : "";
    return { ...one, things: named[index] ?? [], text: isPlain ? written : "" };
  });
  // What follows the last number that names something isn't part of the list. Without such a
  // number there is nothing to report.
  const last = numbers.findLast(({ things: ofNumber }) => ofNumber.length);
  if (!last) return [];
  // The letter of a picture part, as in "3a", stays in the list, while further digits end it at
  // the number.
  const lastEnd = /\p{N}/u.test(now.shown.slice(last.end, stop)) ? last.end : stop;
  // A bracket that was opened within the list and not closed yet takes its closing one along.
  const isOpen = /\p{Ps}\P{Pe}*$/u.test(now.shown.slice(start, lastEnd));
  const behind = new RegExp(`^${isOpen ? String.raw`\p{Pe}?` : ""}(?:${closing})?`, "u");
  const end = lastEnd + (behind.exec(now.shown.slice(lastEnd))?.[0].length ?? 0);
  // Whoever reads it understands "第三至五条", and writes the new words.
  const present =
    old.length > 1
      ? inRuns(changed).map((one) => one.join(" → "))
      : new Set(changed.map((one) => one.now || TAKEN_OUT));
  return [{ paragraph, start, end, numbers, isSame, now: [...present].join(", ") }];
}

type IsNamed = (thing: Thing, kind: Kind, paragraph: Element, start: number, end: number) => boolean;

/** "第二条第三款": whether what is named is a clause, and in this article. */
function articlesNamed(
  all: readonly Renumbered[],
  kinds: readonly Kind[],
  texts: ReadonlyMap<Element, Line>,
): IsNamed {
  const ofClauses = all.filter(({ of }) => of !== "captions");
  const articles = new Map(ofClauses.flatMap(({ before }) => [...articlesOf(before)]));
  // Paragraphs that are no clause belong to the nearest clause above them, which needs `texts` in
  // the order of the file.
  let above: Element | undefined;
  for (const paragraph of texts.keys())
    if (articles.has(paragraph)) above = paragraph;
    else articles.set(paragraph, above);
  // The paragraph itself, then what it belongs to, up to the outermost one.
  const ownOf = (paragraph: Element | undefined): Element[] =>
    paragraph ? [paragraph, ...ownOf(articles.get(paragraph))] : [];
  // No item is called "条", also where the articles are those of another text.
  const closings = ["条", ...kinds.flatMap(({ closing }) => (closing ? escapeRegExp(closing) : []))];
  const item = String.raw`\s*\p{Ps}?${COUNT}\p{Pe}?`;
  // Finds the word that closes a whole list. For the "二" of "第二、三条" it reads past "、三" to "条".
  const behind = new RegExp(
    String.raw`^\p{Pe}?(?:\s*[^\p{N}。]?\s*第?${item})*\s*两?(${closings.join("|")})`,
    "u",
  );
  const kindOf = new Map(
    kinds.flatMap((kind) =>
      [...kind.things.values()].flat().map(({ meant, was }) => [meant, { ofArticle: kind, was }] as const),
    ),
  );
  // One pattern serves all articles of a kind. Sharing it does no harm, as `matchAll` works on a
  // copy and leaves `lastIndex` alone.
  const patterns = new Map<Kind | undefined, RegExp>();
  const namesOf = (article: Element) => {
    const { ofArticle, was = "" } = kindOf.get(article) ?? {};
    const names =
      patterns.get(ofArticle) ?? new RegExp(`(?:${ofArticle?.sign})(${item})${ofArticle?.closing}`, "gu");
    patterns.set(ofArticle, names);
    return { ofArticle, was, names };
  };
  return (thing, kind, paragraph, start, end) => {
    const { shown = "" } = texts.get(paragraph) ?? {};
    if (thing.of === "captions" || !kind.sign.startsWith("第")) return true;
    const rest = shown.slice(end);
    // An item whose label has no closing word isn't meant by "第3条", since the "条" found there
    // differs from its empty closing.
    if (OTHER_COUNT.test(rest) || (behind.exec(rest)?.[1] ?? "") !== kind.closing) return false;
    const { article, of } = thing;
    if (!article) return true;
    const isIn = (one: Element) => ownOf(paragraph).includes(one);
    const { ofArticle, was, names } = namesOf(article);
    // Articles named earlier in the same paragraph, by their keys.
    const before = [...shown.slice(0, start).matchAll(names)].map(([, number = ""]) => keyOf(number));
    const isNumberedToo = () =>
      kinds
        .filter(({ sign, closing }) => sign.startsWith("第") && closing === kind.closing)
        .flatMap(({ things }) => things.get(keyOfLabel(thing.was)) ?? [])
        .some(
          (other) =>
            other.of === "clauses" &&
            (before.length ? other.article === article : !other.article || isIn(other.article)),
        );
    // A paragraph without a number is meant only where the text names an article first, and only
    // if no numbered clause could be meant by the same words.
    if (of !== "clauses" && (!before.length || isNumberedToo())) return false;
    // With a closing word such as "条", the nearest article named before counts. Without one, any
    // that was named will do.
    if (before.length)
      return ofArticle?.closing ? before.at(-1) === keyOfLabel(was) : before.includes(keyOfLabel(was));
    // With no article named, the item is sought in the article where the text stands. One from
    // elsewhere counts if no numbered clause at hand has that number.
    return isIn(article) || !isNumberedToo();
  };
}

/** With the paragraphs of each article that have no number, which a text may count. */
export function withUnnumbered(clauses: ClauseNumbers, texts: ReadonlyMap<Element, Line>): ClauseNumbers {
  let article: readonly string[] | undefined;
  let count = 0;
  return new Map(
    [...texts].flatMap(([paragraph, { shown }]) => {
      const clause = clauses.get(paragraph);
      // A path of one step is an article, and the count starts anew there. Numbered clauses within
      // it neither add to the count nor reset it.
      if (clause?.path.length === 1) [article, count] = [clause.path, 0];
      if (clause) return [[paragraph, clause] as const];
      // Blank paragraphs, and those before the first article, are not counted.
      if (!article || !shown.trim()) return [];
      count += 1;
      return [
        [paragraph, { label: `${count}`, path: [...article, `${count}`], level: 1, list: "" }] as const,
      ];
    }),
  );
}

/** "图 3 – 图 6" are "图 2 – 图 5" now. */
function inRuns(changed: readonly Thing[], nameOf = (_: Element) => ""): [was: string, now: string][] {
  const runs: { first: Thing; last: Thing }[] = [];
  // Equal labels go on with a run as well, so two neighbours that were both taken out, each with
  // "" now, are told as one.
  const isNext = (one: string, next: string) => {
    const [{ chapter, count }, after] = [partsOf(one), partsOf(next)];
    return one === next || (chapter === after.chapter && count + 1 === after.count);
  };
  for (const thing of changed) {
    const run = runs.at(-1);
    const isOn = run && run.last.article === thing.article && isNext(run.last.was, thing.was);
    // Old and new numbers both have to go on without a break. With 3 → 2 and 4 → 5, two entries
    // are needed.
    if (isOn && isNext(run.last.now, thing.now)) run.last = thing;
    else runs.push({ first: thing, last: thing });
  }
  const written = (one: string, other: string) => (one === other ? one : `${one} – ${other}`);
  return runs.map(({ first, last }) => {
    const article = first.article && nameOf(first.article);
    return [
      `${article ? `${article} ` : ""}${written(first.was, last.was)}`,
      written(first.now, last.now) || TAKEN_OUT,
    ];
  });
}

export function numbersChanged(
  all: readonly Renumbered[],
  texts: ReadonlyMap<Element, Line>,
): [was: string, now: string][] {
  const things = kindsIn(all, texts).flatMap((kind) => [...kind.things.values()].flat());
  const byElement = new Map(things.map((thing) => [thing.meant, thing]));
  const changed = things.filter(({ was, now, article }) => {
    const around = article && byElement.get(article);
    // Where "3.2" is "2.2" merely because 3 became 2, the article's own entry says so already.
    const isOnlyItsArticle = around && around.was !== around.now && partsOf(was).count === partsOf(now).count;
    return was !== now && !isOnlyItsArticle;
  });
  return inRuns(changed, (article) => byElement.get(article)?.was ?? "");
}

/**
 * The numbers of the captions as they stand there, however that came about: each row, such as that of "图5-", in which one is
 * there twice or out of place since the change. Gaps are none: a second language may lack some.
 */
export function brokenRows(
  before: ClauseNumbers,
  now: ClauseNumbers,
  paragraphs: readonly Element[],
): { captionsOutOfOrder?: Record<string, string> } {
  const places = new Map(paragraphs.map((one, index) => [one, index]));
  // A label may be kept for an element inside a paragraph, whose place is then that of the
  // paragraph. One that is found nowhere is sorted to the front.
  const placeOf = (one: Element) => places.get(one) ?? places.get(nearest(one, ["p"]) ?? one) ?? 0;
  const rowsOf = (labels: ClauseNumbers) => {
    const rows = new Map<string, number[]>();
    for (const [, { label }] of [...labels].sort(([one], [other]) => placeOf(one) - placeOf(other))) {
      // "图5-12" belongs to the row "图5-" with the count 12. A label that doesn't begin with a
      // letter is in no row.
      const [, row, count] = /^(\p{L}.*?)(\d+)$/u.exec(label.replace(/\s/g, "")) ?? [];
      if (row) rows.set(row, [...(rows.get(row) ?? []), Number(count)]);
    }
    return rows;
  };
  // Counts the numbers that are not above the one before. In 1, 2, 2, 4 that is one, the second 2,
  // and the gap before 4 is none.
  const breaksIn = (row: readonly number[] = []) =>
    row.filter((count, index) => count <= (row[index - 1] ?? -1)).length;
  const old = rowsOf(before);
  // A row that was out of order before is told only if it has more such breaks now. One that is
  // new is measured against none.
  const broken = [...rowsOf(now)].filter(([name, row]) => breaksIn(row) > breaksIn(old.get(name)));
  return broken.length
    ? { captionsOutOfOrder: Object.fromEntries(broken.map(([name, row]) => [name, row.join(", ")])) }
    : {};
}
