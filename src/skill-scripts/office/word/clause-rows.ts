/*
 * A contract that many hands have written may have "SEXTA.-", "7ª.-", "CLÁUSULA OCTAVA (8).-" and "Section 9" in one row. What
 * makes them one is that each counts on from the one before, so nothing else is asked here.
 */
import type { Element } from "@xmldom/xmldom";
import { nearest } from "../templates/paragraphs.ts";
import type { ClauseNumbers } from "./clause-numbers.ts";
import type { ClauseInWords, Clauses, CountedInWords } from "./headings-in-words.ts";
import { arabicText, NUMBER, numbersOf } from "./numbered-things.ts";
import { wordsForNames } from "./numbers-in-lines.ts";
import { inFigures, isInWords, namesClauses } from "./numbers-in-words.ts";
import { endOfTyped, isInContents, kindOfTyped, OTHER_COUNT, type TypedClause } from "./typed-clauses.ts";
import { countOn, IN_BRACKETS, ORDINAL_SIGN, romanOf } from "./typed-numbers.ts";

type Texts = ReadonlyMap<Element, { readonly shown: string }>;

/** The text with the clauses whose numbers go on in one form. */
export interface Standing {
  readonly texts: Texts;
  readonly counted: ClauseNumbers;
  readonly typed: ReadonlyMap<Element, TypedClause>;
  /** "Figure 3" counts on from no clause. */
  readonly captions: ClauseNumbers;
}

interface NumberedLine extends Pick<ClauseInWords, "lead" | "label" | "word" | "known" | "line"> {
  readonly paragraph: Element;
  /** "C." may be the third or the hundredth. */
  readonly numbers: readonly number[];
  /** What others have that are numbered in the same way. */
  readonly form: string;
  /** Whether its form alone tells here that it is a clause. */
  readonly isKnown: boolean;
  /** "In plot 3 it rained." is none, but for others that it counts on from. */
  readonly mayBeSentence: boolean;
  /** Of "§ 4a" and "第十二条之一", which stand between two numbers. */
  readonly isBetween: boolean;
  /** "3 Term" has no mark, so only the numbers around it tell that it is a clause. */
  readonly isBare: boolean;
  /** Its number stands behind more than a name for clauses. */
  readonly isFar: boolean;
  /** A word that isn't read among others that are. Its number is that of its place, and it may be a title. */
  readonly isGuess: boolean;
}

interface Counted extends NumberedLine {
  readonly number: number;
}

const SENTENCE = /\p{STerm}\P{L}*$/u;
/** Of a heading that its text goes on behind. */
const LONGEST = 60;
/** A number with up to two words before it, and what follows. */
const LONGEST_START = 120;
const LEAD =
  /^[^\p{L}\p{N}]*(?:\p{sc=Han}{1,4}|(?:(?!\p{sc=Han})[\p{L}\p{M}]+[^\p{L}\p{N},;:]+){0,2})[^\p{L}\p{N}]*$/u;
/** "3.1" is below a clause, and "3.5 t" is none. */
const GOES_ON = new RegExp(
  String.raw`^(?:\s?[.．,\p{Pd}/]\s?\p{N}|[.．](?!${ORDINAL_SIGN})[\p{L}\p{Ps}\p{Pi}]|\s?[%‰℃€$£¥]|\s?°\p{L})`,
  "u",
);
const ORDINAL = new RegExp(String.raw`^\.?${ORDINAL_SIGN}(?!\p{L})`, "u");
const SIGN = new RegExp(
  String.raw`^(?:\.?${ORDINAL_SIGN})?(?:\s?${IN_BRACKETS})?(\s?[^\p{L}\p{N}\s]+(?=\s|$|\p{sc=Han})|\s*$)`,
  "u",
);
const BETWEEN = /^(?:\p{sc=Han}?之\p{sc=Han}|\p{Ll}(?!\p{L})|\s\p{Ll}{2,3}(?!\p{L}))/u;

const numbersMeant = (written: string): number[] => {
  const letter = /^[a-z]$/i.test(written) ? written.toLowerCase().charCodeAt(0) - 96 : 0;
  return [Number(arabicText(written)), romanOf(written.toUpperCase()), letter].filter((one) => one > 0);
};

const firstLike = (written: string) =>
  isInWords(written) ? "one" : /\p{Lu}/u.test(written) ? "A" : /\p{Ll}/u.test(written) ? "a" : "1";

/** Null for a line that doesn't begin with something like a number. */
function readLine(shown: string) {
  const text = inFigures(shown.slice(0, LONGEST_START));
  const [found] = text.matchAll(NUMBER);
  if (!found) return null;
  const [lead, at] = [text.slice(0, found.index), found.index + found[0].length];
  const [numbers, rest] = [numbersMeant(found[0]), text.slice(at)];
  const [behind, end] = SIGN.exec(rest) ?? [];
  // "It is 900."
  const sign = /\p{L}/u.test(lead) && SENTENCE.test(behind ?? "") && behind === rest ? undefined : end;
  const [ordinal] = ORDINAL.exec(rest) ?? [];
  const isBare = sign === undefined && !ordinal && !/[\p{L}§]\P{L}*$/u.test(lead);
  const [written] = found;
  // No word is half of a number, as "3" is in "3.1".
  const goesOn = !isInWords(written) && GOES_ON.test(rest);
  if (!numbers.length || goesOn || OTHER_COUNT.test(rest)) return null;
  const isDigits = /^\p{Nd}+$/u.test(shown.slice(found.index, at));
  const names = { lead: shown.slice(0, found.index), word: shown.slice(found.index, at) };
  return {
    ...names,
    ...{ numbers, known: numbers[0] ?? 0, label: shown.slice(0, at).trim() },
    ...{ line: shown.trim().slice(0, LONGEST), end: at + (behind ?? ordinal ?? "").length, sign, isBare },
    form: `${lead.trim().toLowerCase()} ${firstLike(written)}${(sign ?? ordinal ?? "").trim()}`,
    isFar: !LEAD.test(lead),
    isBetween:
      sign === undefined &&
      (isDigits || !isBare) &&
      BETWEEN.test(rest) &&
      !(/^\s/.test(rest) && SENTENCE.test(shown)),
    mayBeSentence: sign === undefined && /\p{L}{2}/u.test(lead) && SENTENCE.test(shown),
  };
}

/** What lines of one rank begin with, whatever their numbers are, as "三、" and "十、" do. Empty for a line without a number. */
export const kindOfNumber = (line: string): string => {
  const { sign, form = "", isFar } = readLine(line) ?? {};
  return kindOfTyped(line) || (sign && !isFar ? form : "");
};

/** What a clause is known by wherever it stands: neither its number nor the mark at its end goes along with it. */
export function wordsBehindNumber(line: string): string {
  const { end = 0, isBare = false, isFar = false } = readLine(line) ?? {};
  return line.slice(endOfTyped(line) ?? (isBare || isFar ? 0 : end)).replace(/[^\p{L}\p{N}]+/gu, "");
}

/** `old` are those before a change, which may have left too few to tell that they count on. */
function linesIn(
  { texts, counted, typed, captions }: Standing,
  inWords: Clauses,
  old: readonly NumberedLine[] = [],
): NumberedLine[] {
  const listsRead = new Set([...inWords.values()].flatMap(({ known, list }) => (known ? list : [])));
  const lines = [...texts].flatMap(([paragraph, { shown }]): NumberedLine[] => {
    if (captions.has(paragraph) || nearest(paragraph, ["tbl"]) || isInContents(paragraph)) return [];
    const no = { isBetween: false, mayBeSentence: false, isBare: false, isFar: false, isGuess: false };
    const own = { ...no, paragraph, isKnown: true };
    const [word, clause, byWord] = [inWords.get(paragraph), typed.get(paragraph), counted.get(paragraph)];
    if (word) {
      const isGuess = !word.known && listsRead.has(word.list);
      return [{ ...word, ...own, numbers: [word.number], form: word.list, isGuess }];
    }
    if (byWord) {
      const { label, list, level } = byWord;
      const numbers = numbersOf(label).map(Number);
      const line = { lead: "", label, word: "", known: 0, line: "" };
      return numbers.length === 1 && numbers[0]
        ? [{ ...own, ...line, numbers, form: `${list} ${level}` }]
        : [];
    }
    const line = clause?.start ? null : readLine(shown);
    if (!line) return [];
    return [
      clause && !line.isBetween
        ? { ...line, ...own, numbers: [clause.number], form: clause.row }
        : { ...line, paragraph, isKnown: false, isGuess: false },
    ];
  });
  const alike = countingAlike(lines, texts);
  const forms = new Set([...alike, ...old.filter(({ isFar }) => isFar)].map(({ form }) => form));
  return lines.flatMap((line) => {
    if (alike.has(line)) return { ...line, isBare: false, mayBeSentence: false };
    return line.isFar && !forms.has(line.form) ? [] : line;
  });
}

/** So many lines that begin alike and count from one on are clauses, whatever stands behind their numbers. */
const LEAST_ALIKE = 3;

function countingAlike(lines: readonly NumberedLine[], texts: Texts): ReadonlySet<NumberedLine> {
  const rows = new Map<string, NumberedLine[]>();
  for (const line of lines) {
    const row = rows.get(line.form) ?? [];
    if (line.numbers.includes(row.length + 1)) rows.set(line.form, [...row, line]);
  }
  const alike = [...rows.values()].filter((row) => row.length >= LEAST_ALIKE);
  if (!alike.length) return new Set();
  const isNaming = wordsForNames(Array.from(texts.values(), ({ shown }) => ({ shown: inFigures(shown) })));
  // "The first plot" and "The second plot" are sentences.
  const hasName = ([line]: readonly NumberedLine[]) => {
    const [word] = /\p{L}+(?=\P{L}*$)/u.exec(line?.lead ?? "") ?? [];
    return !word || line?.lead.endsWith(word) || isNaming(word);
  };
  return new Set(alike.filter(hasName).flat());
}

interface Row {
  readonly lines: Counted[];
  readonly forms: Set<string>;
  last: number;
}

/** A list of points within a clause begins anew, and the next clause counts on from the one above that list. */
function rowsIn(lines: readonly NumberedLine[]): Row[] {
  const rows: Row[] = [];
  const counts = new Map<string, number>();
  for (const { form } of lines) counts.set(form, (counts.get(form) ?? 0) + 1);
  for (const [place, line] of lines.entries()) {
    const { numbers, form, lead, isBetween, mayBeSentence, isBare } = line;
    // "Under Section 4, rent is due." is none of a row.
    const isUnsure = isBare || (mayBeSentence && counts.get(form) === 1);
    if (isUnsure && !isCountedOn(line, lines.slice(place + 1))) continue;
    const isNext = ({ last }: Row) => numbers.includes(last + 1);
    /** "Under Section 4" counts on from no "Section 3" that has a fourth of its own. */
    const hasOwn = ({ forms, last }: Row) =>
      lines.some(
        (one, at) => at > place && forms.has(one.form) && !one.isGuess && one.numbers.includes(last + 1),
      );
    const ofForm = rows.filter(({ forms }) => forms.has(form));
    const row =
      (isBetween && rows.findLast((one) => numbers.includes(one.last) && one.lines.at(-1)?.lead === lead)) ||
      ofForm.findLast(isNext) ||
      (!numbers.includes(1) &&
        (rows.find((one) => isNext(one) && !hasOwn(one)) ??
          ofForm.findLast(({ last }) => numbers.some((number) => number > last)) ??
          // One that has come may still have the number of the next.
          ofForm.findLast(({ last, lines }) => lines.length > 1 && numbers.includes(last)))) ||
      ({ lines: [], forms: new Set(), last: 0 } satisfies Row);
    // "Insurance.-" is no second clause where "2ª.-" is one.
    const isTitle = line.isGuess && !numbers.includes(1);
    if (!row.lines.length && (mayBeSentence || isBare || isTitle)) continue;
    if (!row.lines.length) rows.push(row);
    row.last = nearestOf(numbers, isBetween ? row.last : row.last + 1);
    row.lines.push({ ...line, number: row.last });
    row.forms.add(form);
  }
  return rows;
}

/** "3 tables" is no clause where "3.-" follows, or no fourth does. */
const isCountedOn = ({ numbers: [number = 0] }: NumberedLine, following: readonly NumberedLine[]) =>
  following.some(({ numbers }) => numbers.includes(number + 1)) &&
  !following.some(({ numbers, isBare }) => !isBare && numbers.includes(number));

const nearestOf = (numbers: readonly number[], due: number): number =>
  numbers.toSorted((one, other) => Math.abs(one - due) - Math.abs(other - due))[0] ?? due;

/** Those of one form are known as clauses already, but for letters, and numbers that are joined to their word. */
const isMissed = (lines: readonly NumberedLine[]) =>
  new Set(lines.map(({ form }) => form)).size > 1 || lines.some(({ isKnown }) => !isKnown);

const writtenIn = (texts: Texts): Element[] =>
  [...texts].flatMap(([one, { shown }]) => (shown.trim() ? one : []));

/** Whether its lines stand right below each other. */
function isList({ lines }: Row, texts: Texts): boolean {
  const places = new Map(writtenIn(texts).map((one, place) => [one, place]));
  const first = places.get(lines[0]?.paragraph as Element) ?? 0;
  return lines.every(({ paragraph }, place) => places.get(paragraph) === first + place);
}

/** Whether most lines that begin alike count on from others. */
const isOneOfMany = ({ lines, forms }: Row, all: readonly NumberedLine[]) =>
  2 * lines.length < all.filter(({ form }) => forms.has(form)).length;

/** Those of `now` that stand below what a row begins under, since the points of a clause above are none of it. */
function linesBelow(
  title: Element | undefined,
  { lines }: Row,
  now: readonly NumberedLine[],
  places: ReadonlyMap<Element, number>,
): readonly NumberedLine[] {
  const placeOf = (paragraph: Element | undefined) => (paragraph && places.get(paragraph)) ?? -1;
  const own = new Set(lines.map(({ paragraph }) => paragraph));
  const first = now.find(({ paragraph }) => own.has(paragraph));
  const start = placeOf(title);
  return start < placeOf(first?.paragraph) ? now.filter(({ paragraph }) => placeOf(paragraph) > start) : now;
}

/**
 * The lines of a row as they stand `now`, with those that have come between them and go on from there. An `old` one that has got a
 * number of another form has come, too: "(b) For cause." may be "Section 3. Termination for cause." now.
 */
function presentIn(
  { lines, forms }: Row,
  now: readonly NumberedLine[],
  old: ReadonlyMap<Element, NumberedLine>,
): Counted[] {
  const own = new Set(lines.map(({ paragraph }) => paragraph));
  const end = now.findLastIndex(({ paragraph }) => own.has(paragraph));
  /** Forms that begin anew behind the row, as the points of the next clause do. */
  const anew = new Set<string>();
  let last = 0;
  let other: NumberedLine | undefined;
  return now.flatMap((line, place) => {
    const { paragraph, numbers, form, isBetween, isBare } = line;
    const number = nearestOf(numbers, isBetween ? last : last + 1);
    const isOfOther = other?.form === form && other.numbers.some((one) => numbers.includes(one + 1));
    const isOwn = own.has(paragraph);
    const former = old.get(paragraph);
    const isOld = former?.form === form || former?.label === line.label;
    const isNext = forms.has(form) || ((isOwn || !isBare) && number === last + 1);
    const isFirst = last === 0 && number === lines[0]?.number && (isOwn || forms.has(form));
    if (place > end && number === 1) anew.add(form);
    const isOfNext = anew.has(form) && number !== last + 1;
    const isNew = !isOld && !isOfOther && !isOfNext && isNext && (last > 0 || isFirst);
    if (!(isOwn && isOld) && !isNew) {
      other = line;
      return [];
    }
    last = number;
    return { ...line, number };
  });
}

/** What each is called now. One between two numbers goes along with the one above. */
function dueIn(before: readonly Counted[], now: readonly Counted[]): Map<Element, number> {
  const whole = (all: readonly Counted[]) => all.filter(({ isBetween }) => !isBetween);
  let above = 0;
  const due = countOn(
    // One may have come before, and nobody has counted on since.
    whole(before).map(({ paragraph: mark, number }) => {
      above = Math.max(number, above + 1);
      return { mark, count: above };
    }),
    whole(now).map(({ paragraph: mark, number: written }) => ({ mark, written })),
  );
  let last = 0;
  return new Map(
    now.map(({ paragraph, number, isBetween }) => {
      last = isBetween ? last || number : (due.get(paragraph) ?? number);
      return [paragraph, last];
    }),
  );
}

/** `inWords` with each row whose clauses are not all known by one form. */
export function withMixedRows(before: Standing, now: Standing, inWords: CountedInWords): CountedInWords {
  const hasClauses =
    before.typed.size + inWords.before.size > 0 ||
    namesClauses([...before.texts.values()].map(({ shown }) => shown).join("\n"));
  const linesBefore = linesIn(before, inWords.before);
  const linesNow = linesIn(now, inWords.now, linesBefore);
  const isSame = ({ paragraph, label }: NumberedLine, place: number) =>
    linesNow[place]?.paragraph === paragraph && linesNow[place]?.label === label;
  if (linesNow.length === linesBefore.length && linesBefore.every(isSame)) return inWords;
  const rows = rowsIn(linesBefore);
  const inRows = new Set(rows.flatMap(({ lines }) => lines.map(({ paragraph }) => paragraph)));
  const titles = new Set(
    linesBefore.flatMap(({ paragraph, isGuess }) => (isGuess && !inRows.has(paragraph) ? paragraph : [])),
  );
  const old = new Map(
    linesBefore.flatMap((line) => (titles.has(line.paragraph) ? [] : [[line.paragraph, line] as const])),
  );
  const isStillTitle = ({ paragraph, isGuess }: NumberedLine) => isGuess && titles.has(paragraph);
  const numberedNow = linesNow.filter(
    (line, at) =>
      !isStillTitle(line) &&
      (!line.isBare || inRows.has(line.paragraph) || isCountedOn(line, linesNow.slice(at + 1))),
  );
  const all = {
    before: new Map(inWords.before),
    now: new Map(inWords.now),
    counted: new Map(inWords.counted),
  };
  for (const title of titles) all.before.delete(title);
  for (const { paragraph } of linesNow.filter(isStillTitle))
    for (const some of [all.now, all.counted]) some.delete(paragraph);
  const written = writtenIn(before.texts);
  const places = new Map(writtenIn(now.texts).map((one, place) => [one, place]));
  const inEach = rows.map((row) => {
    const title = written[written.indexOf(row.lines[0]?.paragraph as Element) - 1];
    return { ...row, present: presentIn(row, linesBelow(title, row, numberedNow, places), old) };
  });
  /** A third clause behind two points may be the third of both rows. It is one of those that look like it, or else a clause. */
  const rowOf = ({ paragraph, form }: Counted) => {
    const all = inEach.filter(({ present }) => present.some((one) => one.paragraph === paragraph));
    return all.findLast(({ forms }) => forms.has(form)) ?? all[0];
  };
  for (const [place, row] of inEach.entries()) {
    const present = row.present.filter((line) => rowOf(line) === row);
    if (row.lines.length < 2 || !isMissed([...row.lines, ...present])) continue;
    // The points of a letter are no clauses, nor are the postcodes of many.
    if (!hasClauses && (isList(row, before.texts) || isOneOfMany(row, linesBefore))) continue;
    const due = dueIn(row.lines, present);
    const clauseOf = ({ lead, label, word, known, line, number }: Counted): ClauseInWords => ({
      ...{ lead, label, word, known, line, number },
      ...{ list: `row ${place}`, level: 0, path: [label] },
    });
    for (const { paragraph } of row.lines) all.before.delete(paragraph);
    for (const { paragraph } of present) for (const some of [all.now, all.counted]) some.delete(paragraph);
    for (const line of row.lines)
      if (!before.counted.has(line.paragraph)) all.before.set(line.paragraph, clauseOf(line));
    for (const line of present) {
      if (now.counted.has(line.paragraph)) continue;
      const clause = clauseOf(line);
      const count = due.get(line.paragraph) ?? line.number;
      const label = count === line.number ? line.label : `${line.lead}${count}`.trim();
      all.now.set(line.paragraph, clause);
      all.counted.set(line.paragraph, { ...clause, label, path: [label] });
    }
  }
  return all;
}
