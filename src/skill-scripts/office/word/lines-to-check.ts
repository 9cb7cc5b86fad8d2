/*
 * What a text calls its figures, clauses and sources in typed words, such as "图3-4和5" or "clause 5 (2)", has endless forms.
 * So nothing here decides what is meant: whoever changes the text gets the lines that may name one with another number, and all that
 * name a clause once the clauses are others, and corrects those that lead elsewhere.
 */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { shortList } from "../short-list.ts";
import { nearest } from "../templates/paragraphs.ts";
import type { ClauseNumbers } from "./clause-numbers.ts";
import type { CountedInWords } from "./headings-in-words.ts";
import { isOfNote, type NoteMatch, noteNumbersIn, wordsBeforeNumbers } from "./note-words.ts";
import { type Columns, numbersNotFollowed } from "./numbered-lines.ts";
import {
  NUMBER,
  nameOf,
  numbersChanged,
  numbersOf,
  type Renumbered,
  type Row,
  rowsIn,
  thingsIn,
  wordOf,
} from "./numbered-things.ts";
import {
  ADDED,
  articlesAround,
  foundIn,
  type Line,
  type Match,
  MOST_BESIDE,
  matchesIn,
  OF_FIELD,
  relativeIn,
  type Search,
  type State,
  searchIn,
  type Texts,
  wordsForNames,
} from "./numbers-in-lines.ts";
import { type OtherNumber, otherNumbers } from "./other-numbers.ts";
import { type ParagraphsMoved, paragraphsMoved, paragraphsNamedIn } from "./paragraphs-of-clauses.ts";
import { phrasesToCheck } from "./phrases-to-check.ts";
import { IN_BRACKETS } from "./typed-numbers.ts";
import { clausesNotCounted, type Looks } from "./uncounted-clauses.ts";

const isSameRow = (one: readonly Element[], other: readonly Element[]) =>
  one.length === other.length && one.every((element, place) => element === other[place]);

/** What stands right above and below a paragraph: text, clauses and captions. */
function neighboursIn({ texts, clauses, captions }: State): (paragraph: Element) => Element[] {
  const places = new Map([...texts.keys()].map((one, place) => [one, place]));
  const placeOf = (one: Element) => places.get(one) ?? places.get(nearest(one, ["p"]) ?? one) ?? -1;
  const rows = [
    [...texts].flatMap(([one, { shown }]) => (shown.trim() ? one : [])),
    [...clauses].flatMap(([one, { path }]) => (path.length === 1 ? one : [])),
    [...captions.keys()],
  ].map((row) => row.map((one) => ({ one, place: placeOf(one) })).sort((a, b) => a.place - b.place));
  return (paragraph) => {
    const own = placeOf(paragraph);
    return rows.flatMap((row) =>
      [
        ...row.filter(({ place }) => place < own).slice(-MOST_BESIDE),
        ...row.filter(({ place }) => place > own).slice(0, MOST_BESIDE),
      ].map(({ one }) => one),
    );
  };
}

/** What is typed of the own numbers of captions and clauses, by their paragraphs. */
function labelsIn({ texts, clauses, captions }: State): (paragraph: Element, line: Line) => Label[] {
  const words = new Set([...captions.values()].map(({ label }) => wordOf(label)));
  const labels = new Map<Element, RegExp[]>();
  const add = (one: Element, pattern: (written: string) => string, label: string) => {
    const paragraph = texts.has(one) ? one : nearest(one, ["p"]);
    const written = [...label.replace(/\s/g, "")].map(escapeRegExp).join(String.raw`\s*`);
    if (paragraph)
      labels.set(paragraph, [...(labels.get(paragraph) ?? []), new RegExp(pattern(written), "gu")]);
  };
  // One in two languages has it twice.
  for (const [one, { label }] of captions)
    add(one, (written) => String.raw`${written}(?!\p{Nd})`, label.slice(label.search(NUMBER)));
  // "Table 2 has the codes" is no clause.
  for (const [one, { label }] of clauses)
    if (!wordOf(label) || !words.has(wordOf(label)))
      add(one, (written) => String.raw`^\s*${written}(?:\s*${IN_BRACKETS})?`, label);
  return (paragraph, { shown }) =>
    (labels.get(paragraph) ?? []).flatMap((pattern) =>
      Array.from(shown.matchAll(pattern), ({ 0: found, index }) => ({
        start: index,
        end: index + found.length,
      })),
    );
}

interface Label {
  readonly start: number;
  readonly end: number;
}

/** Of the words around a number, as many as tell what it means. */
const AROUND = 14;
/** Numbers that stand so close to each other are shown together. */
const TOGETHER = 24;
const MOST_LISTED = 100;
const MANY =
  'more. Search the text for the word before these numbers, or run it again from the old file, with the old names as phrases beside the change, { "图3-5": "图3-4" }: that leaves the odd forms to check.';

const isOnce = (phrase: string, text: string) => text.indexOf(phrase) === text.lastIndexOf(phrase);

/** The numbers that Word counts are right already, and whoever corrects the others should not meet them. */
const countedIn = ({ shown, typed }: Line): Label[] =>
  Array.from(typed.matchAll(new RegExp(`${OF_FIELD}+`, "g")), ({ 0: field, index }) => ({
    start: index,
    end: index + field.length,
  })).filter(({ start, end }) => /\p{N}/u.test(shown.slice(start, end)));

const isCloseTo = (one: Label, other: Label) =>
  one.start - other.end < AROUND && other.start - one.end < AROUND;

/** Goes on to the end of a word that has begun, and to the number behind it. */
const WORD_END = String.raw`(?:(?<=[\p{sc=Latin}\p{N}])[\p{sc=Latin}\p{N}]+)?(?:\s?\p{N}|(?<=\p{N})[.\p{Pd}]\p{N})*`;

function amongWords(text: string, { start, end }: Label): string {
  const lead = text.slice(Math.max(0, start - 2 * AROUND), start);
  const words = start > 2 * AROUND ? lead.replace(/^[\p{sc=Latin}\p{N}]+/u, "") : lead;
  const [rest = ""] = new RegExp(`^.{0,${AROUND}}${WORD_END}`, "su").exec(text.slice(end)) ?? [];
  return `${words}⟦${text.slice(start, end)}⟧${rest}`.trim();
}

/** Whole words of a line, as a phrase that stands there alone, if that can be. */
function phraseOf(line: Line, [from, to]: readonly [number, number], all: string): string {
  const text = line.shown;
  const counted = countedIn(line);
  const [lineBreak, next] = [text.lastIndexOf("\n", from - 1) + 1, text.indexOf("\n", to)];
  const lineStart = Math.max(lineBreak, ...counted.flatMap(({ end }) => (end <= from ? end : [])));
  const lineEnd = Math.min(
    next < 0 ? text.length : next,
    ...counted.flatMap(({ start }) => (start >= to ? start : [])),
  );
  const isWithinWord = (place: number) =>
    /[\p{sc=Latin}\p{N}.,-]{2}/u.test(text.slice(place - 1, place + 1)) &&
    !/\s/.test(text.slice(place - 1, place + 1));
  for (let more = AROUND; ; more *= 2) {
    let [start, end] = [Math.max(lineStart, from - more), Math.min(lineEnd, to + more)];
    while (start > lineStart && isWithinWord(start)) start -= 1;
    while (end < lineEnd && isWithinWord(end)) end += 1;
    // Chinese has no blanks to cut at.
    if (start > lineStart)
      start += /^\p{sc=Han}{0,9}[，。；、]/u.exec(text.slice(start, from))?.[0].length ?? 0;
    if (end < lineEnd) end -= /(?<=[，。；、])\p{sc=Han}{0,9}$/u.exec(text.slice(to, end))?.[0].length ?? 0;
    const phrase = text.slice(start, end).replace(/^[\s,;:.)，；：、。）]+|\s+$/gu, "");
    const isWhole = start === lineStart && end === lineEnd;
    if (isWhole || isOnce(phrase, all)) return phrase;
  }
}

export interface LinesToCheck {
  /** What may be clauses, too: only a reader can tell, and look for what names them. */
  readonly clausesNotCounted?: readonly string[];
  /** Lines with their numbers, where nobody has counted on. */
  readonly numberedLines?: string;
  /** Clauses with other paragraphs than before, of which the text may name one by its number. */
  readonly paragraphsChangedIn?: readonly string[];
  /**
   * As phrases, which stand once in the text, first those that name what has another number now. One beside a number that Word
   * counts stands in "⟦⟧" among its words.
   */
  readonly linesToCheck?: readonly string[];
  /** Whole lines that others have within them, such as "图3-5" alone in a cell. */
  readonly shortLinesToCheck?: readonly string[];
  readonly moreLinesToCheck?: string;
  /** Which may name a clause in words, each as often as it stands there. */
  readonly phrasesToCheck?: readonly string[];
  /** In which this change itself has written numbers. */
  readonly newLinesToCheck?: readonly string[];
  /** All that nothing says to be a reference, in few words. */
  readonly otherNumbers?: string;
  /** The notes that have another number now, where one may be named. */
  readonly notesChanged?: Record<string, string>;
  /** The words before all other numbers that such a note has. */
  readonly mayNameNotes?: string;
}

const valuesOf = (some: readonly { readonly value: string }[]) =>
  some.flatMap(({ value }) => value || []).join();

const namedIn = (matches: readonly Match[]) => matches.filter(({ isNamed }) => isNamed);

function isSameLine(one: Element, texts: Texts, written: Texts): boolean {
  const paragraph = texts.has(one) ? one : (nearest(one, ["p"]) ?? one);
  return texts.get(paragraph)?.typed === written.get(paragraph)?.typed;
}

/** Whether something came, went or moved. Who only writes other numbers has looked at what names them. */
function isShifted({ before, now }: Renumbered, texts: Texts, written: Texts): boolean {
  const isCounted = ([one, { label }]: readonly [Element, { label: string }]) =>
    now.get(one)?.label !== label && isSameLine(one, texts, written);
  const [left, standing] = [[...before.keys()].filter((one) => now.has(one)), [...now.keys()]];
  return left.length < before.size || !isSameRow(left, standing) || [...before].some(isCounted);
}

/**
 * Whether somebody has written another number to one of a row that was in order. Where one was there twice or missing, they count
 * on after an earlier change, which has named what leads elsewhere.
 */
function isRewritten(one: Renumbered): boolean {
  const rows = new Map<string, { last: number; isInOrder: boolean; isSame: boolean }>();
  const articles = [...one.before.keys()];
  for (const { was, now, article } of thingsIn([one])) {
    const [numbers, written] = [numbersOf(was), numbersOf(now)];
    const number = numbers.at(-1) ?? "";
    const count = Number(number) || number.toLowerCase().charCodeAt(0) - 96;
    const id = [article ? articles.indexOf(article) : "", wordOf(was), ...numbers.slice(0, -1)].join("\n");
    const row = rows.get(id) ?? { last: 0, isInOrder: true, isSame: true };
    rows.set(id, {
      last: count,
      isInOrder: row.isInOrder && (count === 1 || count === row.last + 1),
      isSame: row.isSame && numbers.join() === written.join(),
    });
  }
  return [...rows.values()].some(({ isInOrder, isSame }) => isInOrder && !isSame);
}

/** With the article of each, as it stands around "(2)", or has the "3" of "3.2". */
function withArticles(state: State, some: ReadonlySet<Element>): ReadonlySet<Element> {
  const articles = articlesAround(state);
  const numbersAt = (one: Element) => numbersOf(state.clauses.get(one)?.label ?? "");
  const chapters = new Set([...some].flatMap((one) => numbersAt(one).slice(0, -1).join(".") || []));
  const above = [...state.clauses.keys()].filter((one) => chapters.has(numbersAt(one).join(".")));
  return new Set([...some, ...[...some].flatMap((one) => articles.get(one) ?? []), ...above]);
}

/**
 * All numbers of each list in which a clause has come, gone or moved. What names one of them may lead elsewhere whatever its number,
 * as "clauses 4 to 7" does once the seventh has become two, and only a reader can tell. Where all stay in their places, those that
 * are about something `other` now.
 */
function changedRows(before: State, now: State, changed: ReadonlySet<Element>, areRewritten: boolean): Row[] {
  const other = withArticles(before, changed);
  const lists = new Set(
    [before, now].flatMap(({ clauses }) => Array.from(clauses.values(), ({ list }) => list)),
  );
  return [...lists].flatMap((id) => {
    const clausesIn = ({ clauses }: State): ClauseNumbers =>
      new Map([...clauses].filter(([, { label, list }]) => list === id && numbersOf(label).length));
    const [old, present] = [clausesIn(before), clausesIn(now)];
    const standing = [...old.keys()];
    if (!areRewritten && isSameRow(standing, [...present.keys()])) {
      const left = new Map([...old].filter(([one]) => !other.has(one)));
      return rowsIn([{ before: old, now: left }]).map((row) => ({ ...row, isAboutOther: true }));
    }
    const labels = new Set(Array.from(old.values(), ({ label }) => label));
    const added = new Map([...present].filter(([, { label }]) => !labels.has(label)));
    // As though all had lost their numbers.
    return [old, added].flatMap((clauses) => rowsIn([{ before: clauses, now: new Map() }]));
  });
}

interface Numbers {
  readonly matches: readonly Match[];
  /** Whether somebody has written other ones there than before. */
  readonly isFresh: boolean;
}

/** Finds what a line of the text `now` may name in one of these rows. */
function reader(
  captions: readonly Renumbered[],
  rows: readonly Row[],
  {
    before,
    now,
    written,
    typed,
    rearranged,
  }: {
    before: State;
    now: State;
    written: Texts;
    typed: ClauseNumbers;
    rearranged: readonly ParagraphsMoved[];
  },
): (paragraph: Element, line: Line) => Numbers {
  const isNaming = wordsForNames(now.texts.values());
  const [search, searchBefore] = [searchIn(now, rows, isNaming), searchIn(before, rows, isNaming)];
  const rowsOfNew = [...rows, ...rowsIn([{ before: typed, now: now.captions }])];
  const [labelsBefore, labelsNow] = [labelsIn(before), labelsIn(now)];
  const [wereBeside, areBeside] = [neighboursIn(before), neighboursIn(now)];
  const isNewAsTyped = ([one, { label }]: readonly [Element, { label: string }]) =>
    !before.captions.has(one) && (typed.get(one)?.label ?? label) === label;
  const namesOfNew = new Set(
    [...now.captions].filter(isNewAsTyped).map(([, { label }]) => nameOf(wordOf(label), numbersOf(label))),
  );
  const noteNumbers = noteNumbersIn(before, now);
  // Whoever leaves a caption's number as it was may mean the old numbers elsewhere, too.
  const renumbered = thingsIn(captions).filter(
    ({ meant, was, now }) => was === now || !isSameLine(meant, before.texts, written),
  );
  const renamed = new Map(
    [...renumbered, ...thingsIn([{ before: before.notes, now: now.notes }])].map((one) => {
      const [was, due] = [numbersOf(one.was), numbersOf(one.now)];
      return [nameOf(wordOf(one.was), was), { was, due }] as const;
    }),
  );

  const numbersIn = (paragraph: Element, line: Line, way: Search, labels: ReturnType<typeof labelsIn>) => {
    const own = labels(paragraph, line);
    const isOwn = (match: Match) => own.some(({ start, end }) => start <= match.start && match.end <= end);
    const ofParagraphs = paragraphsNamedIn(line, paragraph, way, { moved: rearranged, isOwn });
    const others = matchesIn(line, paragraph, way).filter(
      ({ start }) => !ofParagraphs.some((one) => one.start === start),
    );
    const found = [...others, ...ofParagraphs];
    const ofNotes = noteNumbers(line).filter(
      (note) => !found.some(({ start, isNamed }) => start === note.start && (isNamed || !note.isNamed)),
    );
    return [...found.filter(({ start }) => !ofNotes.some((note) => note.start === start)), ...ofNotes]
      .filter((match) => !isOwn(match))
      .sort((one, other) => one.start - other.start);
  };
  /** "Under paragraph 1" goes along with its own paragraph, and would mean another one there. */
  const rowsLeft = (paragraph: Element): Row[] => {
    const article = searchBefore.articleOf.get(paragraph);
    if (!article || [paragraph, search.articleOf.get(paragraph)].includes(article)) return [];
    const items = [...before.clauses].filter(
      ([one]) => one !== article && searchBefore.articleOf.get(one) === article,
    );
    const counts = new Set(items.flatMap(([, { label }]) => numbersOf(label).slice(-1)));
    return [{ word: "", chapter: [], counts, all: counts, article: undefined }];
  };
  /** Whether each new number stands where the old one stood. */
  const isRenewed = (former: Line, old: readonly Match[], line: Line) => {
    const found = foundIn(former);
    const expected = found.map(({ value }) => value);
    for (const { start, names } of namedIn(old)) {
      const { was = [], due = [] } = renamed.get(names[0] ?? "") ?? {};
      const place = found.findIndex((one) => one.start === start);
      expected[place] = due.at(-1) ?? "";
      // "12.2" holds the number of its clause, which "3" in "12.2 and 3" leaves out.
      for (let back = 1; back < was.length && found[place - back]?.value === was.at(-1 - back); back += 1)
        expected[place - back] = due.at(-1 - back) ?? "";
    }
    return expected.join() === valuesOf(foundIn(line));
  };
  return (paragraph, line) => {
    const former = before.texts.get(paragraph);
    if (!former) {
      const matches = numbersIn(paragraph, line, { ...search, rows: rowsOfNew }, labelsNow);
      const isOfOther = ({ names }: Match) => !names.every((name) => namesOfNew.has(name));
      return { matches: matches.filter(isOfOther), isFresh: true };
    }
    const way = { ...search, rows: [...rows, ...rowsLeft(paragraph)] };
    const matches = numbersIn(paragraph, line, way, labelsNow);
    const isChanged = former.typed !== line.typed;
    const old = isChanged ? numbersIn(paragraph, former, searchBefore, labelsBefore) : matches;
    const isFresh = valuesOf(namedIn(old)) !== valuesOf(namedIn(matches));
    const [was, are] = [foundIn(former), foundIn(line)];
    const formerOf = ({ start }: Match) =>
      was.length === are.length ? was[are.findIndex((one) => one.start === start)] : undefined;
    const isSame = (match: Match) => (formerOf(match)?.value ?? match.value) === match.value;
    if (isFresh && isRenewed(former, old, line)) {
      const renewed = new Set(namedIn(old).map(({ start }) => start));
      const isLeft = (match: Match) => isSame(match) && !renewed.has(formerOf(match)?.start ?? -1);
      return { matches: matches.filter(isLeft), isFresh };
    }
    const beside = relativeIn(line, search.captions);
    if (beside && !isSameRow(wereBeside(paragraph), areBeside(paragraph)))
      matches.push({ ...beside, value: "", names: [], isNamed: true, isLikely: true });
    // Whoever writes a sum anew knows that it is one.
    const left = matches.filter((match) => match.isNamed || isSame(match));
    return { matches: left.sort((one, other) => one.start - other.start), isFresh };
  };
}

/**
 * Each place of the text `now` that may name one of those that have another number. `written` is the text without the numbers
 * that were counted on here, and `typed` has those of new captions as their writer counted. Where tracked changes are
 * `settled` now, whoever wrote in them has counted as it is now.
 */
export function linesToCheck(
  all: readonly Renumbered[],
  before: State,
  now: State,
  {
    written,
    typed,
    inWords,
    columns,
    inNoOrder,
    looks,
    isSettled,
  }: {
    written: Texts;
    typed: ClauseNumbers;
    inWords: CountedInWords;
    columns: Columns;
    inNoOrder: ReadonlySet<Element>;
    looks: Looks;
    isSettled: boolean;
  },
): LinesToCheck {
  const text = [...new Set([...now.texts.values()].map(({ shown }) => shown))].join("\n\n");
  const isMoved = (one: Renumbered) => isShifted(one, before.texts, written);
  const renumbered = all.some((one) => isMoved(one) || isRewritten(one)) ? rowsIn(all) : [];
  const rearranged = paragraphsMoved(before, now);
  const ofClauses = all.filter((one) => one.before !== before.captions);
  const areMoved = ofClauses.some(isMoved);
  const notCounted = clausesNotCounted(before, now, looks, areMoved);
  const captions = new Set([...before.captions.keys()].map((one) => nearest(one, ["p"]) ?? one));
  const areNamesFollowed = (one: Element) =>
    captions.has(one) || (before.clauses.has(one) && !inNoOrder.has(one));
  const followed = {
    names: areNamesFollowed,
    numbers: (one: Element) => areNamesFollowed(one) && !inWords.before.has(one),
  };
  const { rows, ends, numberedLines, otherContent, rowsOfOther } = numbersNotFollowed(before, now, columns, {
    ...{ followed, inWords, isSettled },
  });
  const uncounted = {
    ...(notCounted.length > 0 && { clausesNotCounted: shortList(notCounted) }),
    ...(numberedLines && { numberedLines }),
  };
  const clauseRows = [
    // Whoever made the changes that are accepted now got these lines then.
    ...(isSettled ? [] : changedRows(before, now, otherContent.clauses, ofClauses.some(isRewritten))),
    ...rows.map((row) => ({ ...row, counts: row.all })),
    ...rowsOfOther.map((row) => ({ ...row, isAboutOther: true })),
  ];
  const renewed = [...renumbered, ...rows];
  const sought = [...renewed, ...clauseRows];
  const notesChanged = numbersChanged([{ before: before.notes, now: now.notes }]);
  if (!sought.length && !notesChanged.length && !rearranged.length) return uncounted;
  const ofCaptions = all.filter((one) => !ofClauses.includes(one));
  const read = reader(ofCaptions, sought, { before, now, written, typed, rearranged });
  const renumberedNames = new Set(
    [...renewed, ...clauseRows.filter((row) => row.isAboutOther)].flatMap(({ word, chapter, counts }) =>
      Array.from(counts, (count) => nameOf(word, [...chapter, count])),
    ),
  );
  /** "The preceding clause" has no name. */
  const isRenumbered = (match: Match) =>
    !match.names.length || isOfNote(match) || match.names.some((name) => renumberedNames.has(name));
  const [likely, unlikely] = [new Set<string>(), new Set<string>()];
  const [fresh, short] = [new Set<string>(), new Set<string>()];
  const others: OtherNumber[] = [];
  const ofNotes: NoteMatch[] = [];
  const articles = new Set<string>();
  let namesNotes = false;
  for (const [paragraph, line] of now.texts) {
    const { matches, isFresh } = read(paragraph, line);
    const { added = "" } = before.texts.get(paragraph) ?? {};
    const counted = matches.length ? countedIn(line) : [];
    const places: Label[] = [];
    const unsaid: Match[] = [];
    const seen: Label[] = [];
    namesNotes ||= matches.some(isOfNote);
    const isAdded = ({ start, end }: Label) => isSettled && added.slice(start, end).includes(ADDED);
    const isParagraphRenewed = matches.some((match) => match.article) && foundIn(line).some(isAdded);
    for (const match of matches) {
      const { start, end, isNamed, article } = match;
      if (end <= (ends.get(paragraph) ?? 0)) continue;
      if (isAdded(match) || (article && isParagraphRenewed)) continue;
      if (!isNamed) {
        if (isRenumbered(match)) unsaid.push(match);
        continue;
      }
      if (article) articles.add(article);
      const last = places.at(-1);
      const isParted = counted.some((one) => last && one.start >= last.end && one.end <= start);
      if (!last || isParted || start - last.end > TOGETHER) places.push({ start, end });
      else places[places.length - 1] = { start: last.start, end: Math.max(end, last.end) };
    }
    for (const { start, end } of places) {
      const phrase = phraseOf(line, [start, end], text);
      const at = line.shown.lastIndexOf(phrase, start);
      const own = { start: at, end: at + phrase.length };
      const isBeside = counted.some((one) => isCloseTo(one, own));
      const shown = isBeside ? amongWords(line.shown, own) : phrase;
      const isLikely = matches.some((one) => start <= one.start && one.end <= end && isRenumbered(one));
      (!isOnce(phrase, text) ? short : isFresh ? fresh : isLikely ? likely : unlikely).add(shown);
      seen.push(own);
    }
    const isSeen = ({ start, end }: Label) => seen.some((one) => one.start <= start && end <= one.end);
    for (const match of unsaid)
      if (isSeen(match)) continue;
      else if (isOfNote(match)) ofNotes.push(match);
      else others.push({ ...match, paragraph, text: line.shown });
  }
  const lines = [...likely, ...unlikely];
  const named = new Set([...lines, ...fresh, ...short]);
  const phrases = phrasesToCheck(clauseRows, { before, now, inWords });
  const inWordsAlone = phrases.filter((phrase) => ![...named].some((one) => one.includes(phrase)));
  return {
    ...uncounted,
    ...(articles.size > 0 && { paragraphsChangedIn: [...articles] }),
    ...(lines.length > 0 && { linesToCheck: lines.slice(0, MOST_LISTED) }),
    ...(inWordsAlone.length > 0 && { phrasesToCheck: shortList(inWordsAlone, MOST_LISTED) }),
    ...(short.size > 0 && { shortLinesToCheck: shortList([...short], MOST_LISTED) }),
    ...(lines.length > MOST_LISTED && { moreLinesToCheck: `${lines.length - MOST_LISTED} ${MANY}` }),
    ...(fresh.size > 0 && { newLinesToCheck: shortList([...fresh], MOST_LISTED) }),
    ...(others.length > 0 && { otherNumbers: otherNumbers(others) }),
    ...(namesNotes && { notesChanged: Object.fromEntries(notesChanged) }),
    ...(ofNotes.length > 0 && { mayNameNotes: wordsBeforeNumbers(ofNotes) }),
  };
}
