/*
 * People number their clauses in more ways than can be counted on here. So where a numbered line came, went or moved in a row that
 * nothing else has followed, whoever changes the text gets the lines with their numbers, and decides.
 */
import type { Element } from "@xmldom/xmldom";
import { shortList } from "../short-list.ts";
import { childrenOf, nearest } from "../templates/paragraphs.ts";
import type { Clauses, CountedInWords } from "./headings-in-words.ts";
import { arabicText, NUMBER, type Row, wordOf } from "./numbered-things.ts";
import { ADDED, type State } from "./numbers-in-lines.ts";
import { inFigures, isInWords } from "./numbers-in-words.ts";
import { type OtherContent, otherContentOf } from "./other-content.ts";
import { isInContents, OTHER_COUNT } from "./typed-clauses.ts";
import { JOINT_SIGN } from "./typed-numbers.ts";

const ABOUT =
  "Nobody has counted on in these lines, which stand here as they are now: see which numbers have to change, and what names them.";
const MOST_LISTED = 60;
const JOINT = " | ";
/** Of a line that its text goes on behind. */
const LONGEST = 40;
/** A number stands behind two words at most, or is one with a few letters, as in "第三条" and "제3조". */
const LONGEST_START = 80;
const LEAD = /^[^\p{L}\p{N}]*(?:[\p{L}\p{M}]{1,4}|(?:[\p{L}\p{M}]+[^\p{L}\p{N},;:]+){0,2})$/u;
/** Not in "A. 2 Ω", which is a choice. */
const IS_JOINT = new RegExp(String.raw`^(?!\.\s)\s?${JOINT_SIGN}\s?$`, "u");
/** One number may follow another by chance. */
const LEAST = 2;

/** For each paragraph the column of the table that it stands in, and 0 outside. One that has gone can't tell any more. */
export function columnsOf(paragraphs: Iterable<Element>): ReadonlyMap<Element, number> {
  const columnOf = (one: Element) => {
    const cell = nearest(one, ["tc"]);
    const row = cell && nearest(cell, ["tr"]);
    const cells = row ? childrenOf(row).filter(({ localName }) => localName === "tc") : [];
    return cell ? 1 + cells.indexOf(cell) : 0;
  };
  return new Map(Array.from(paragraphs, (one) => [one, columnOf(one)]));
}

export interface Columns {
  readonly before: ReadonlyMap<Element, number>;
  readonly now: () => ReadonlyMap<Element, number>;
}

interface NumberedLine {
  readonly paragraph: Element;
  readonly column: number;
  /** The number that Word sets before its text. */
  readonly before?: string;
  readonly label: string;
  /** "A" and "2" of "§§ A-2". */
  readonly numbers: readonly string[];
  /** What lines of one row share. */
  readonly row: string;
  readonly end: number;
}

function readNumber(shown: string): Pick<NumberedLine, "label" | "numbers" | "row" | "end"> | null {
  const text = inFigures(shown.slice(0, LONGEST_START));
  const found = [...text.matchAll(NUMBER)];
  const [first] = found;
  const lead = text.slice(0, first?.index);
  if (!first || !LEAD.test(lead)) return null;
  const endOf = ({ 0: written, index }: RegExpExecArray) => index + written.length;
  // "7．2024年" is a seventh question.
  const isPart = (one: RegExpExecArray, above: RegExpExecArray) =>
    IS_JOINT.test(text.slice(endOf(above), one.index)) && !OTHER_COUNT.test(text.slice(endOf(one)));
  const parted = found.findIndex((one, place) => place > 0 && !isPart(one, found[place - 1] ?? one));
  const own = found.slice(0, parted < 0 ? undefined : parted);
  const last = endOf(own.at(-1) ?? first);
  // The "条" of "第三条" is no word of its clause.
  const end = /\p{L}$/u.test(lead) && /^\p{L}/u.test(text.slice(last)) ? last + 1 : last;
  // "A" begins many a sentence.
  if (/^(?!\p{sc=Han})\p{L}$/u.test(text.slice(0, end).trim()) && /^\s/.test(text.slice(end))) return null;
  const numbers = own.map(([written]) => arabicText(written));
  // "三、" stands above "9．", and "III." above "9.", but "第三条" is of one row with "第9条".
  const kindOf = (one: string) =>
    /\p{Nd}/u.test(one) || lead.trim() === "第" ? "1" : /\p{sc=Han}/u.test(one) ? "一" : "a";
  const kinds = own.map(([one]) => (isInWords(one) ? "one" : kindOf(one)));
  return { label: shown.slice(0, end), numbers, row: `${lead.trim().toLowerCase()} ${kinds.join(".")}`, end };
}

/** Word's own number stands in no text, and one in words that nobody can read is known by those around it. */
function numberOf(
  shown: string,
  clause: ReturnType<State["clauses"]["get"]>,
  inWords: ReturnType<Clauses["get"]>,
): Omit<NumberedLine, "paragraph" | "column"> | null {
  const typed = readNumber(shown);
  if (inWords) {
    const { lead, word, label, number, list } = inWords;
    return { label, numbers: [`${number}`], row: list, end: typed?.end ?? lead.length + word.length };
  }
  const isTyped = !clause || shown.replace(/\s/g, " ").trim().startsWith(clause.label.trim());
  const counted = isTyped ? null : readNumber(clause.label);
  return counted
    ? { ...counted, row: `${clause?.list} ${clause?.level}`, end: 0, before: `${clause?.label.trim()} ` }
    : typed;
}

interface Standing {
  readonly state: State;
  readonly columns: ReadonlyMap<Element, number>;
  readonly inWords: Clauses;
}

function linesIn({ state, columns, inWords }: Standing): NumberedLine[] {
  return [...state.texts].flatMap(([paragraph, { shown }]) => {
    const number = shown.trim() && numberOf(shown, state.clauses.get(paragraph), inWords.get(paragraph));
    return number ? { ...number, paragraph, column: columns.get(paragraph) ?? 0 } : [];
  });
}

const countOf = (number = ""): number => Number(number) || number.toLowerCase().charCodeAt(0) - 96;

/** "A-3" goes on with "A-4" or "B-1". */
function isNext({ numbers: old }: NumberedLine, { numbers }: NumberedLine): boolean {
  const level = numbers.findIndex((one, place) => one !== old[place]);
  return (
    countOf(numbers[level]) === countOf(old[level]) + 1 &&
    numbers.slice(level + 1).every((one) => countOf(one) === 1)
  );
}

/** "10．（16分）" goes on from a ninth question, where "Clause 3 says…" only names one of the row. */
const goesOnFrom = (row: readonly NumberedLine[], line: NumberedLine): boolean =>
  row.some((one) => isNext(one, line)) && !row.some(({ numbers }) => numbers.join() === line.numbers.join());

/** Whether these mostly count on from one, as years and sums don't. A second language may have each number again. */
function countsOn(row: readonly NumberedLine[]): boolean {
  const others = row.filter(({ numbers }, place) => numbers.join() !== row[place - 1]?.numbers.join());
  const steps = others.slice(1).filter((line, place) => isNext(others[place] ?? line, line)).length;
  const hasFirst = row.some(({ numbers }) => countOf(numbers.at(-1)) === 1);
  return hasFirst && steps >= LEAST && 2 * steps >= others.length;
}

/** What `old` lines of a row stand behind something that came, went or moved there, from the first on. */
function behindChange(
  old: readonly NumberedLine[],
  row: readonly NumberedLine[],
  { before, now, isEmptied }: { before: State; now: State; isEmptied: (line: NumberedLine) => boolean },
): readonly NumberedLine[] {
  const isIn = ({ texts }: State, one: Element) => Boolean(texts.get(one)?.shown.trim());
  const [was, are] = [old, row].map((lines) => new Set(lines.map(({ paragraph }) => paragraph)));
  const stayed = old.filter(({ paragraph }) => are?.has(paragraph));
  const order = row.filter(({ paragraph }) => was?.has(paragraph));
  const moved = stayed.filter(({ paragraph }, place) => order[place]?.paragraph !== paragraph);
  const pushed = row.filter((_, place) => {
    const above = row[place - 1];
    return above && !isIn(before, above.paragraph);
  });
  const changed = new Set([...moved, ...pushed].map(({ paragraph }) => paragraph));
  const first = old.findIndex(
    (line) => changed.has(line.paragraph) || !isIn(now, line.paragraph) || isEmptied(line),
  );
  return first < 0 ? [] : old.slice(first);
}

/** Those numbers that the text may name, with all in their row. */
function rowOf(old: readonly NumberedLine[], behind: readonly NumberedLine[]): Row {
  const [{ label = "", numbers = [] } = {}] = behind;
  const chapter = numbers.slice(0, -1);
  const countsOf = (lines: readonly NumberedLine[]) =>
    new Set(
      lines.flatMap((one) =>
        one.numbers.slice(0, -1).join() === chapter.join() ? one.numbers.slice(-1) : [],
      ),
    );
  return {
    ...{ word: wordOf(label), chapter, article: undefined, written: label.trim() },
    ...{ counts: countsOf(behind), all: countsOf(old) },
  };
}

function rowsIn(lines: readonly NumberedLine[]): Map<string, NumberedLine[]> {
  const rows = new Map<string, NumberedLine[]>();
  for (const line of lines) {
    const id = `${line.column} ${line.row}`;
    const row = rows.get(id) ?? [];
    rows.set(id, row);
    row.push(line);
  }
  return rows;
}

function written(
  lines: readonly NumberedLine[],
  changed: ReadonlySet<Element>,
  textOf: (paragraph: Element) => string,
): string {
  const first = lines.findIndex(({ paragraph }) => changed.has(paragraph));
  // Of too many, those above the change tell least.
  const near = lines.length > MOST_LISTED ? lines.slice(Math.max(0, first - 1)) : lines;
  const words = near.map(({ before = "", paragraph }) => `${before}${textOf(paragraph)}`.slice(0, LONGEST));
  return [ABOUT, ...shortList(words, MOST_LISTED, `${lines.length}`)].join(JOINT);
}

/** Where the text begins in all lines that are known to be numbered, and in those that count on. */
function startsIn(
  { texts, clauses }: State,
  inWords: Clauses,
  counting: readonly NumberedLine[],
): ReadonlyMap<Element, number> {
  const known = [...clauses].map(([one, clause]) => {
    const number = numberOf(texts.get(one)?.shown ?? "", clause, inWords.get(one));
    return [one, number?.end ?? 0] as const;
  });
  return new Map([...counting.map(({ paragraph, end }) => [paragraph, end] as const), ...known]);
}

export interface NotFollowed {
  /** The numbers that may have to change, which the text may name. */
  readonly rows: readonly Row[];
  /** What numbered lines may be about something else now, and the numbers of those that nothing else follows. */
  readonly otherContent: OtherContent;
  readonly rowsOfOther: readonly Row[];
  /** Where the own numbers of the lines end. */
  readonly ends: ReadonlyMap<Element, number>;
  readonly numberedLines?: string;
}

/**
 * Whether a row counts on from one, or from where it `mayBegin`, through its lines and through `others` that stand between two of
 * them.
 */
function isComplete(
  row: readonly NumberedLine[],
  others: readonly NumberedLine[],
  mayBegin?: NumberedLine,
): boolean {
  const isFirst = ({ numbers }: NumberedLine) => countOf(numbers.at(-1)) === 1;
  return row.every((line, place) => {
    let above = row[place - 1];
    const isOn = () => (above ? isNext(above, line) : isFirst(line));
    if (isOn() || (!above && line.numbers.join() === mayBegin?.numbers.join())) return true;
    for (const one of others.slice(above ? others.indexOf(above) + 1 : 0, others.indexOf(line)))
      if (above ? isNext(above, one) : isFirst(one)) above = one;
    return isOn();
  });
}

/** Without what tracked changes have put in, which stood in no clause while these were counted without them. */
const withoutAdded = (state: State, starts: ReadonlyMap<Element, number>): State => ({
  ...state,
  texts: new Map(
    [...state.texts].filter(([one, { added }]) => starts.has(one) || added !== ADDED.repeat(added.length)),
  ),
});

/** What is followed already: numbers by Word or by those who are told the new ones, and what names them. */
interface Followed {
  readonly numbers: (paragraph: Element) => boolean;
  readonly names: (paragraph: Element) => boolean;
}

export function numbersNotFollowed(
  before: State,
  now: State,
  columns: Columns,
  {
    followed,
    inWords,
    isSettled,
  }: {
    followed: Followed;
    inWords: CountedInWords;
    /** Whether the clauses `before` were counted without tracked changes that hold now. */
    isSettled: boolean;
  },
): NotFollowed {
  const isCounted = (one: Element) => inWords.before.has(one) && followed.names(one);
  // Of a row in no order, the places of its words tell no numbers.
  const lists = new Set([...inWords.before].flatMap(([one, { list }]) => (isCounted(one) ? list : [])));
  const countedIn = (clauses: Clauses) => new Map([...clauses].filter(([, { list }]) => lists.has(list)));
  const [were, are] = [columns.before, new Map([...columns.now(), ...columns.before])];
  const linesBefore = linesIn({ state: before, columns: were, inWords: countedIn(inWords.before) });
  const lines = linesIn({ state: now, columns: are, inWords: countedIn(inWords.now) });
  const rows = rowsIn(lines);
  const present = new Map(lines.map((line) => [line.paragraph, line]));
  const isRenumbered = ({ paragraph, numbers }: NumberedLine) =>
    (present.get(paragraph)?.numbers ?? numbers).join() !== numbers.join() ||
    inWords.counted.get(paragraph)?.label !== inWords.now.get(paragraph)?.label;
  const all = [...rowsIn(linesBefore)].map(([id, old]) => ({ old, row: rows.get(id) ?? [] }));
  const counting = all.filter(({ old, row }) => countsOn(old) || countsOn(row));
  const startsBefore = startsIn(
    before,
    inWords.before,
    counting.flatMap(({ old }) => old),
  );
  const starts = startsIn(
    now,
    inWords.now,
    counting.flatMap(({ row }) => row),
  );
  const otherContent = otherContentOf(
    { state: isSettled ? withoutAdded(before, startsBefore) : before, starts: startsBefore, columns: were },
    { state: now, starts, columns: are },
  );
  const aboutOther = counting.flatMap(({ old, row }) => {
    const other = old.filter(
      ({ paragraph }) => otherContent.clauses.has(paragraph) && !before.clauses.has(paragraph),
    );
    return other.length ? { old, row, behind: other } : [];
  });
  /** Its number has stayed alone, for somebody to take out. */
  const isEmptied = ({ paragraph }: NumberedLine) => otherContent.emptied.has(paragraph);
  const changed = all.flatMap(({ old, row }) => {
    const known = old.filter(({ paragraph }) => followed.numbers(paragraph));
    const areCounted = old.some(({ paragraph }) => isCounted(paragraph));
    // The lines of a list of contents are no clauses beside those that they name.
    const own = known.length ? old.filter(({ paragraph }) => !isInContents(paragraph)) : old;
    if (
      (2 * known.length > own.length && !own.some((line) => goesOnFrom(known, line))) ||
      !(areCounted || countsOn(old) || countsOn(row))
    )
      return [];
    const behind = behindChange(old, row, { before, now, isEmptied });
    const [first] = old;
    const mayBegin = first && !isComplete([first], linesBefore) ? first : undefined;
    const isShown =
      old.some(isEmptied) ||
      ((old.some(isRenumbered) || (behind.length > 0 && !areCounted)) &&
        !isComplete(row, behind.length ? [] : lines, mayBegin));
    return behind.length || isShown ? [{ old, row, behind, isShown }] : [];
  });
  const sought = changed.filter(
    ({ old, behind }) => behind.length && !old.every(({ paragraph }) => followed.names(paragraph)),
  );
  const shown = changed.filter(({ isShown }) => isShown);
  const beside = new Set(shown.flatMap(({ old }) => old.map(({ column }) => column)));
  const listed = lines
    .filter(({ column }) => beside.has(column))
    .sort((one, other) => one.column - other.column);
  return {
    otherContent,
    rowsOfOther: aboutOther.map(({ old, behind }) => rowOf(old, behind)),
    rows: sought.map(({ old, behind }) => rowOf(old, behind)),
    ends: new Map(
      [...sought, ...aboutOther].flatMap(({ row }) =>
        row.map(({ paragraph, end }) => [paragraph, end] as const),
      ),
    ),
    ...(listed.length > 0 && {
      numberedLines: written(
        listed,
        new Set(shown.flatMap(({ behind }) => behind.map(({ paragraph }) => paragraph))),
        (one) => otherContent.lines.get(one) ?? now.texts.get(one)?.shown.trim() ?? "",
      ),
    }),
  };
}
