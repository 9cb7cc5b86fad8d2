/* Finds the numbers of a line that may name something numbered. Only a reader can tell what is meant. */
import type { Element } from "@xmldom/xmldom";
import type { ClauseNumbers } from "./clause-numbers.ts";
import { arabicText, NUMBER, nameOf, numbersOf, type Row, type Thing, wordOf } from "./numbered-things.ts";
import { inFigures, isClauseWord } from "./numbers-in-words.ts";
import { OTHER_COUNT } from "./typed-clauses.ts";
import { JOINT_SIGN, ROMAN_NUMBER, romanOf } from "./typed-numbers.ts";

/** The text of a paragraph. What Word counts in its fields is left out of `typed`, in which all else has the same place. */
export interface Line {
  readonly typed: string;
  readonly shown: string;
  /** `ADDED` in place of each letter that a tracked change has put in. */
  readonly added: string;
}

export const ADDED = "+";
/** Takes the place of each letter of a field. */
export const OF_FIELD = "…";
/** Of "3-4" and "3.4". */
const JOINT = new RegExp(String.raw`^\s?${JOINT_SIGN}\s?$`, "u");

interface Found {
  readonly value: string;
  readonly start: number;
  readonly end: number;
  readonly isTyped: boolean;
}

export const foundIn = ({ shown, typed }: Line): Found[] =>
  [...inFigures(shown).matchAll(NUMBER)].map(({ 0: text, index: start }) => {
    const end = start + text.length;
    return { value: arabicText(text), start, end, isTyped: !typed.slice(start, end).includes(OF_FIELD) };
  });

/** Between two numbers of a list: marks, or one short word such as "and". "SiO2" is a word of its own. */
const ONE_MORE =
  /^\.?[ªº°]?[^\p{L}\p{N}。;；\n]*(?:\p{sc=Han}|\p{sc=Latin}{1,4}(?!$))?[^\p{L}\p{N}。;；\n]*$/u;
/** So far may a number stand behind the word for what it names, or behind the chapter that it leaves out. */
export const NEAR = 30;
const NEAR_HAN = 12;
export const SENTENCE_END = /[。！？!?;；\n]|\.\s+(?=\p{Lu})/u;
/** "一" also begins "一致". */
const MAY_BE_HAN_NUMBER = /(?:[第、，,和與与及或至到～~]|\p{Ps}|\p{Pd})$/u;
/** "前款", "上述条款" and "the preceding clause" name whatever stands beside them. */
const RELATIVE =
  /[前上下后後][^\p{P}\p{N}\s]{0,3}?[条條款項项图圖表節节章]|(?<!\p{L})(?:(?:preceding|previous|foregoing|following|next|above|below|السابقة?|التالية?)(?!\p{L})|anterior|siguiente|seguinte|seguente|preceden|précédent|suivant|vorstehend|vorherig|nachstehend|folgend|vorig|volgend)/iu;

/** As sources are. "(2)" may also be called "paragraph 2". */
export const isInSquareBrackets = ({ written = "" }: Pick<Row, "written">): boolean =>
  /^\s*[[［【〔].*[\]］】〕]\s*$/u.test(written);
const WITHIN_SQUARE_BRACKETS = /[[［【〔][^\p{L}\]］】〕]*$/u;

/** Whether a text says the word of a label, as "figs." and "Fig." do that of "Figure 3". */
export const isSaid = (word: string, text: string): boolean =>
  word !== "" && text.toLowerCase().includes(word.slice(0, 3).toLowerCase());

/** So many words may stand between "preceding" and what that is. */
const MOST_BETWEEN = 2;

/** Where a line names what stands beside it. "Above 30 kg" and "the next day" name nothing numbered. */
export function relativeIn(
  { typed }: Line,
  captions: ReadonlySet<string>,
): { start: number; end: number } | undefined {
  const wordsOf = (text: string) => text.match(/(?<!\p{L})\p{L}+/gu) ?? [];
  for (const { 0: found, index: start } of typed.matchAll(new RegExp(RELATIVE, "giu"))) {
    const end = start + found.length;
    const rest = typed.slice(end).replace(/^\p{L}+/u, "");
    const beside = [
      ...wordsOf(typed.slice(0, start)).slice(-MOST_BETWEEN),
      ...wordsOf(rest).slice(0, MOST_BETWEEN),
    ];
    const isName = (word: string) => isClauseWord(word) || [...captions].some((label) => isSaid(label, word));
    if (/\p{sc=Han}/u.test(found) || beside.some(isName)) return { start, end };
  }
  return undefined;
}

/** "At 4%" and "on 2 May" name nothing. */
export const LONGEST_PREPOSITION = 2;

/** So many articles or paragraphs away. */
export const MOST_BESIDE = 2;

/** The "V" of "Ann V. Lee" is none. */
const BEFORE_NEXT = new RegExp(
  String.raw`(?<!\p{L})(\p{L}+)\.?\s+\p{Ps}?(?=(${ROMAN_NUMBER}(?!\.?\s*\p{Lu}|\p{L})|\p{N}+)|\p{L})`,
  "gu",
);

/** Of a sentence or a part of one, also behind "2 to 4". The point of "3.5" is none, and neither is the end of a cell. */
const AT_END = /^(?:[\s\p{Pd},]+(?:\p{L}{1,3}\s+)?\p{N}+)*\s*[\p{Term}\p{Pe}\p{Pf}](?!\p{N})/u;
/** One of so many. */
const LEAST_ENDS = 4;

/**
 * Words that in this text mostly have a number behind them, as "clause" has, and "for" has not. Where `all` numbers of a row
 * are given, it is mostly one of these: a text with four figures and "plot 17" names no figure by "plot". Nor is
 * the "3" of "below 3 K" a chapter's: a measure goes on with its unit, where "see chapter 3" can end.
 */
export function wordsForNames(
  lines: Iterable<Pick<Line, "shown">>,
): (word: string, all?: ReadonlySet<string>) => boolean {
  const followers = new Map<string, { readonly numbers: string[]; words: number; ends: number }>();
  for (const { shown } of lines)
    for (const { 0: found, 1: word = "", 2: number, index } of shown.matchAll(BEFORE_NEXT)) {
      const known = followers.get(word.toLowerCase()) ?? { numbers: [], words: 0, ends: 0 };
      followers.set(word.toLowerCase(), known);
      if (number) known.numbers.push(arabicText(number));
      else known.words += 1;
      const end = index + found.length + (number?.length ?? 0);
      if (number && AT_END.test(shown.slice(end, end + NEAR))) known.ends += 1;
    }
  return (word, all) => {
    const { numbers = [], words = 0, ends = 0 } = followers.get(word.toLowerCase()) ?? {};
    const others = all ? numbers.filter((number) => !all.has(number)) : [];
    if (all && LEAST_ENDS * ends < numbers.length) return false;
    return numbers.length > 0 && words <= 2 * numbers.length && 2 * others.length < numbers.length;
  };
}

export type Texts = ReadonlyMap<Element, Line>;

export interface State {
  readonly texts: Texts;
  readonly clauses: ClauseNumbers;
  readonly captions: ClauseNumbers;
  /** By the marks of footnotes and endnotes. */
  readonly notes: ClauseNumbers;
}

/** The article that each paragraph stands in. */
export function articlesAround({ texts, clauses }: State): Map<Element, Element> {
  let article: Element | undefined;
  const around = new Map<Element, Element>();
  for (const paragraph of texts.keys()) {
    if (clauses.get(paragraph)?.path.length === 1) article = paragraph;
    if (article) around.set(paragraph, article);
  }
  return around;
}

export interface Match {
  readonly start: number;
  readonly end: number;
  readonly value: string;
  /** What may be meant, such as "图3.4". */
  readonly names: readonly string[];
  /** Whether the text says so. Else only a reader can tell it from a sum or a date. */
  readonly isNamed: boolean;
  /** Whether it stands behind a word that mostly has a number there, such as "Quelle". */
  readonly isLikely: boolean;
  /** The clause of which a paragraph may be meant. */
  readonly article?: string;
}

export interface Search {
  readonly rows: readonly Row[];
  readonly clauses: ClauseNumbers;
  readonly articleOf: ReadonlyMap<Element, Element>;
  /** By their places in the text. */
  readonly articles: readonly Element[];
  /** What stands above the sources, such as "References". */
  readonly titleOfSources: string;
  readonly isNaming: ReturnType<typeof wordsForNames>;
  /** What the text calls its figures, tables and formulas. */
  readonly captions: ReadonlySet<string>;
  /** Of all numbers that something has here. */
  readonly highest: number;
}

export const searchIn = (state: State, rows: readonly Row[], isNaming: Search["isNaming"]): Search => {
  const articleOf = articlesAround(state);
  const articles = [...new Set(articleOf.values())];
  const captions = new Set([...state.captions.values()].map(({ label }) => wordOf(label)).filter(Boolean));
  const numbers = [
    ...[...state.clauses.values(), ...state.captions.values()].flatMap(({ label }) => numbersOf(label)),
    ...rows.flatMap(({ all }) => [...all]),
  ];
  return {
    ...{ rows, clauses: state.clauses, articleOf, articles, isNaming, captions },
    titleOfSources: titleOfSources(state),
    highest: Math.max(0, ...numbers.map((number) => Number(number) || 0)),
  };
};

function titleOfSources({ texts, clauses }: State): string {
  let title = "";
  for (const [paragraph, { shown }] of texts) {
    if (isInSquareBrackets({ written: clauses.get(paragraph)?.label })) return title.toLowerCase();
    title = shown.trim() || title;
  }
  return "";
}

/** Two Chinese characters, or the beginning of another word. */
const LAST_WORD = /\p{sc=Han}{2}(?=\P{L}*$)|(?<!\p{L})(?!\p{sc=Han})\p{L}{3}(?=\p{L}*\P{L}*$)/u;
const FIRST_OF_TWO = /\p{N}\P{L}*\p{L}{1,3}\P{L}*$/u;

/** A text cites sources in their brackets, or by a word of their title, as in "文献1和3" and "Ref. 3". */
function isOfSource({ shown, number, lead }: Spot, title: string): boolean {
  if (WITHIN_SQUARE_BRACKETS.test(shown.slice(0, number.start))) return true;
  const [word] = LAST_WORD.exec(lead.replace(FIRST_OF_TWO, "")) ?? [];
  return word !== undefined && title.includes(word.toLowerCase());
}

/** A number with what stands around it. */
interface Spot {
  readonly number: Found;
  readonly shown: string;
  readonly before: readonly Found[];
  readonly lead: string;
  readonly rest: string;
  readonly paragraph: Element;
}

const betweenLast = ({ shown, before, number }: Pick<Spot, "shown" | "before" | "number">) =>
  shown.slice(before.at(-1)?.end, number.start);

/** The "4" of "3-4", and also of "3-2、4". */
function isOfChapter(spot: Spot, chapter: readonly string[]): boolean {
  const { shown, before } = spot;
  const all = [...before, spot.number].slice(-chapter.length - 1);
  const isWhole = all.every(
    (one, place) =>
      place === chapter.length ||
      (one.value === chapter[place] && JOINT.test(shown.slice(one.end, all[place + 1]?.start))),
  );
  if (isWhole && all.length > chapter.length) return true;
  const [last, between] = [before.at(-1), betweenLast(spot)];
  if (!last || JOINT.test(between) || !ONE_MORE.test(between)) return false;
  return isOfChapter({ ...spot, number: last, before: before.slice(0, -1) }, chapter);
}

const JOINTS = [/\p{Pd}|−/u, /[.．]/u];

/** "3.4" is none of the figures that are called "图3-3" and "图3-4" there. */
function isJoinedLike({ shown, before, number }: Spot, { written = "" }: Row): boolean {
  const [joint, ofRow] = [betweenLast({ shown, before, number }), written.replace(/^\P{N}+/u, "")];
  return JOINTS.some((sign) => sign.test(joint) && sign.test(ofRow));
}

/** "第(二)项" means one of the article that is named before it, or else of its own, or the one beside that. */
function isInArticle(
  { shown, number, before, lead, paragraph }: Spot,
  article: Thing,
  search: Search,
): boolean {
  const names = [article.was, article.now].map((label) => numbersOf(label).at(-1));
  const [sign = "", closing = ""] = article.was.split(NUMBER).map((part) => part.trim());
  const isArticle = ({ start, end }: Found) =>
    shown.slice(0, start).trimEnd().endsWith(sign) && shown.slice(end).startsWith(closing);
  const near = before.filter(
    ({ start, end }) => end > number.start - NEAR && /[\p{L}§]/u.test(shown.slice(0, start)),
  );
  const named = wordOf(article.was) ? [...near, number].findLast(isArticle) : undefined;
  if (named) return named !== number && names.includes(named.value);
  const [own = 0, other = 0] = [paragraph, article.meant].map((one) =>
    search.articles.indexOf(search.articleOf.get(one) ?? one),
  );
  const isBeside = RELATIVE.test(lead) && Math.abs(own - other) <= MOST_BESIDE;
  return own === other || isBeside || near.some(({ value }) => names.includes(value));
}

/** "Article the fifth", "cláusula n.º 5" and "§5". */
const WORDS_BEFORE = /(?:([\p{L}§]+)[.\s]+)?([\p{L}§]+)[.\s]*\p{Ps}?$/u;

/** The words before a number and the others of the list that it stands in, as in "clauses 3, 4 and 5". */
function wordsBefore({ shown, before, number }: Spot): string[] {
  const words: string[] = [];
  let { start } = number;
  for (const one of [...before.toReversed(), undefined]) {
    const [, ...found] = WORDS_BEFORE.exec(shown.slice(Math.max(0, start - NEAR), start)) ?? [];
    words.push(...found.filter(Boolean));
    const between = one && shown.slice(one.end, start);
    if (between === undefined || !(JOINT.test(between) || ONE_MORE.test(between))) break;
    start = one?.start ?? 0;
  }
  return words;
}

/** "1.850,00" and "3/2024" are one number each. */
const JOINED_DIGITS = String.raw`[\p{Nd}.,:/'’\p{Pd}]*`;

/** Few letters and no mark, as in "clauses 2 to 4" and "第二条至第四条". */
const UP_TO = new RegExp(String.raw`^[^\p{Po}\p{Ps}\p{Pe}\n]{1,${NEAR_HAN}}$`, "u");

/** Whether it begins or ends a range around one in the row. */
function isOfRange({ number, before, shown }: Spot, { counts }: Row): boolean {
  // The "a" of "cláusulas 1 a 3" is no number.
  const last = before.findLast(({ value }) => Number(value) > 0);
  const rest = shown.slice(number.end, number.end + NEAR);
  const next = [...rest.matchAll(NUMBER)].find(([text]) => Number(arabicText(text)) > 0);
  const isAround = (from: string, to: string, between: string) =>
    UP_TO.test(between) &&
    [...counts].some((count) => Number(from) < Number(count) && Number(count) < Number(to));
  return (
    (last !== undefined && isAround(last.value, number.value, shown.slice(last.end, number.start))) ||
    (next !== undefined && isAround(number.value, arabicText(next[0]), rest.slice(0, next.index)))
  );
}

/** Whether the number is that of one in the row. A sub-clause may be called by its own alone, within its clause or beside it. */
function isEqual(spot: Spot, row: Row, search: Search): boolean {
  const { word, counts, chapter } = row;
  const { number, shown, before, paragraph } = spot;
  const [small, capital] = [number.value.toLowerCase(), number.value.toUpperCase()];
  const isIn = [number.value, small, capital, `${romanOf(capital)}`].some((one) => counts.has(one));
  if (!isIn && !(row.isAboutOther && isOfRange(spot, row))) return false;
  if (!chapter.length || isOfChapter(spot, chapter)) return true;
  if (search.captions.has(word)) return false;
  if (/\p{N}[.．]$/u.test(shown.slice(0, number.start)) || /^[.．]\p{N}/u.test(shown.slice(number.end)))
    return false;
  const own = search.clauses.get(search.articleOf.get(paragraph) ?? paragraph)?.label ?? "";
  const behind = shown.slice(number.end, number.end + NEAR).matchAll(NUMBER);
  const beside = [
    ...before.filter(({ end }) => end > number.start - NEAR).map(({ value }) => value),
    ...Array.from(behind, ([text]) => arabicText(text)),
    ...numbersOf(own),
  ];
  return chapter.some((one) => beside.includes(one));
}

/** Whether it is part of a number that nothing here can have. */
function isPartOfHigher({ number, shown }: Spot, highest: number): boolean {
  const [lead = ""] = new RegExp(`${JOINED_DIGITS}$`, "u").exec(shown.slice(0, number.start)) ?? [];
  const [rest = ""] = new RegExp(`^${JOINED_DIGITS}`, "u").exec(shown.slice(number.end)) ?? [];
  const parts = (`${lead} ${rest}`.match(/\p{Nd}+/gu) ?? []).map((part) => Number(arabicText(part)));
  return parts.some((part) => part === 0 || part > highest);
}

/** Whether the text says that one in the row is meant, by a word or as it writes such numbers. */
function isNamedIn(spot: Spot, row: Row, search: Search): boolean {
  const { word, chapter, article } = row;
  const { lead, rest, number, shown } = spot;
  if (isInSquareBrackets(row)) return isOfSource(spot, search.titleOfSources);
  if (chapter.length && !isOfChapter(spot, chapter)) return false;
  if (article && !isInArticle(spot, article, search)) return false;
  const isHan = /\p{sc=Han}/u.test(shown.charAt(number.start));
  const mayBeNumber = !isHan || MAY_BE_HAN_NUMBER.test(lead) || (word && lead.endsWith(word));
  if (!mayBeNumber || OTHER_COUNT.test(rest)) return false;
  const words = wordsBefore(spot);
  const isSaidHere = /\p{sc=Han}/u.test(word)
    ? [...word].some((one) => words.some((name) => name.endsWith(one)) || rest.slice(0, 3).includes(one))
    : words.some((name) => isSaid(word, name));
  // "Chapter 5", where the text mostly has a number of the row behind that word. "Kim [5]" is a source.
  const isNameHere = (name: string) =>
    name.length > LONGEST_PREPOSITION &&
    !/\p{Ps}$/u.test(lead) &&
    ![...search.captions].some((label) => isSaid(label, name)) &&
    search.isNaming(name, row.all);
  // "The fifth clause"
  const isOfClause =
    words.some((name) => name.endsWith("§") || isClauseWord(name) || isNameHere(name)) ||
    isClauseWord(rest.trimStart());
  if (isSaidHere || (isOfClause && !search.captions.has(word))) return true;
  if ((article || !row.written) && words.some((name) => search.isNaming(name))) return true;
  // "Five (5) days" is in no row of "5.", but "第五条" is.
  const isMarked =
    /第[\p{N}\p{Pd}.．\s]*$/u.test(lead) ||
    (/\p{Ps}[\p{N}\p{Pd}.．\s]*$/u.test(lead) && /^(?:\p{Ps}|第|$)/u.test(row.written ?? ""));
  return !word && (isMarked || (chapter.length > 0 && isJoinedLike(spot, row)));
}

/** The numbers of a line that may name something in one of these rows. */
export function matchesIn(line: Line, paragraph: Element, search: Search): Match[] {
  const shown = inFigures(line.shown);
  const found = foundIn(line);
  return found.flatMap((number, index) => {
    const { value, start, end, isTyped } = number;
    const before = shown.slice(Math.max(0, start - NEAR), start).split(SENTENCE_END);
    const rest = shown.slice(end, end + NEAR_HAN);
    const spot = { number, shown, before: found.slice(0, index), lead: before.at(-1) ?? "", rest, paragraph };
    const equal = isTyped ? search.rows.filter((row) => isEqual(spot, row, search)) : [];
    if (!equal.length) return [];
    const named = equal.filter((row) => isNamedIn(spot, row, search));
    if (!named.length && isPartOfHigher(spot, search.highest)) return [];
    const names = (named.length ? named : equal).map(({ word, chapter, counts, isAboutOther }) => {
      // A range means the one that it is around.
      const [meant = value] = isAboutOther && !counts.has(value) ? counts : [value];
      return nameOf(word, [...chapter, meant]);
    });
    const isLikely = wordsBefore(spot).some((word) => search.isNaming(word));
    return [{ start, end, value, names, isNamed: named.length > 0, isLikely }];
  });
}
