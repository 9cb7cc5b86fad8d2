/*
 * What a formula gives, as far as the number formats of the cells tell that it reads: price times pieces is an amount of
 * money, and a sale divided by all sales is none.
 */
import type { OfficePackage } from "../office-package.ts";
import type { CellStyles, Figure } from "./cell-styles.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import { type Change, isFigure, isFormula } from "./sheet-changes.ts";
import { attributeOf, scanSheet } from "./sheet-text.ts";
import { momentIn } from "./times.ts";

/** Null where nothing tells. */
type Result = Figure | null;

/** In a range, the first cells tell. */
const CELLS_LOOKED_AT = 20;

const TYPED: Figure = { kind: "typed" };
/**
 * `shown` leaves this one as it is, because it brings a style, while MANY has none and gets the
 * style for counts there.
 */
const COUNT: Figure = { kind: "number", style: "0" };
/** Of things, which may be thousands. */
const MANY: Figure = { kind: "number", places: 0 };
const TEXT: Figure = { kind: "text" };
const RATIO: Figure = { kind: "ratio" };
const DAY: Figure = { kind: "day" };

/**
 * The kinds that act as bare numbers: an amount of money times or divided by one of these stays an
 * amount of money. Texts, days and times are not among them.
 */
const isPure = ({ kind }: Figure) => ["typed", "number", "ratio", "share"].includes(kind);
/**
 * A currency sign anywhere in the unit will do, or a unit of exactly three capitals such as EUR.
 * Without a unit it is no money.
 */
const isMoney = ({ unit = "" }: Figure) => /\p{Sc}|^\p{Lu}{3}$/u.test(unit);
/**
 * The decimal places are not compared, so `added` and `multiplied` still have to ask `finer` which
 * of two equal kinds to keep.
 */
const isSame = (one: Figure, other: Figure) => one.kind === other.kind && one.unit === other.unit;

/** In the format of 3 pieces, their price of 9.99 each would make 30. A plain format shows all, but no amount as usual. */
const finer = (one: Figure, other: Figure): Figure =>
  (other.places ?? 0.5) > (one.places ?? 0.5) ? other : one;

/**
 * Null on either side makes the sum null. A typed number gives way to whatever it is added to: a
 * day plus 30 stays a day. Kinds that do not go together, such as a day and a text, give null.
 */
function added(one: Result, other: Result): Result {
  if (!one || !other) return null;
  if (isSame(one, other)) return finer(one, other);
  if (other.kind === "typed") return one;
  if (one.kind === "typed" || one.kind === "number" || one.kind === "ratio") return other;
  return other.kind === "number" || other.kind === "ratio" ? one : null;
}

/** Between two days lie so many others. */
const subtracted = (one: Result, other: Result) =>
  one?.kind === "day" && other?.kind === "day" ? COUNT : added(one, other);

/** Of a share in per cent, or of a day in hours, minutes or seconds. */
const isConversion = ({ kind, value = 0 }: Figure, other: Figure) =>
  kind === "typed" &&
  (other.kind === "time"
    ? [24, 1440, 86_400].includes(value)
    : value === 100 && /^ratio|share/.test(other.kind));

function multiplied(one: Result, other: Result): Result {
  if (!one || !other) return null;
  // This has to come before the rules below, which would keep the kind of the other side: a ratio
  // times 100 would still be a ratio, and a time times 24 still a time, though each is a plain
  // number by then.
  if (isConversion(one, other) || isConversion(other, one)) return COUNT;
  // Among bare numbers a typed one yields first, then a number wins over a ratio: 40 pieces times
  // a ratio are pieces again. A ratio times a share is left as a ratio.
  if (isPure(one) && isPure(other)) {
    if (isSame(one, other)) return finer(one, other);
    if (one.kind === "typed") return other;
    return other.kind === "typed"
      ? one
      : one.kind === "number"
        ? one
        : other.kind === "number"
          ? other
          : RATIO;
  }
  // Puts a bare number second, if there is one, so that the lines below need to look at one order
  // only.
  const [first, second] = isPure(one) ? [other, one] : [one, other];
  if (first.kind === "day" || second.kind === "day") return null;
  if (isPure(second)) return first;
  // A price for an hour or a kilogram.
  const money = [first, second].filter(isMoney);
  return money.length === 1 ? (money[0] ?? null) : null;
}

/**
 * The order of the checks matters. A typed divisor keeps the kind of what it divides, so a number
 * divided by 2 stays a number, whereas a number divided by a number from a cell is a ratio. Money
 * divided by money of the same unit is a ratio too, and money divided by a time remains money, as
 * a price for an hour.
 */
function divided(one: Result, other: Result): Result {
  if (!one || !other || one.kind === "day" || other.kind === "day") return null;
  if (other.kind === "typed") return one;
  if (isSame(one, other) || (isPure(one) && isPure(other))) return RATIO;
  return isPure(other) || (isMoney(one) && !isMoney(other)) ? one : null;
}

/** Of all arguments, or of those from the first to the last number. Other functions leave it open. */
const LIKE_ARGUMENTS: Readonly<Record<string, readonly [first: number, last?: number]>> = {
  ...{ SUM: [0], AVERAGE: [0], MIN: [0], MAX: [0], MEDIAN: [0], ABS: [0], IFERROR: [0], IFNA: [0] },
  ...{ ROUND: [0, 1], ROUNDUP: [0, 1], ROUNDDOWN: [0, 1], INT: [0], TRUNC: [0, 1], MROUND: [0, 1] },
  ...{ CEILING: [0, 1], FLOOR: [0, 1], LARGE: [0, 1], SMALL: [0, 1], IF: [1], SUBTOTAL: [1], INDEX: [0, 1] },
  ...{ SUMIFS: [0, 1], AVERAGEIFS: [0, 1], MINIFS: [0, 1], MAXIFS: [0, 1], SUMIF: [-1], AVERAGEIF: [-1] },
  XLOOKUP: [2, 3],
};
const COUNTING_THINGS = /^(?:COUNT\w*|ROWS|COLUMNS)$/;
const COUNTING = /^(?:ROW|COLUMN|MATCH|RANK.*|YEAR|MONTH|DAY|DAYS|WEEKDAY|NETWORKDAYS|LEN)$/;
/** To whole numbers, unless they are told otherwise. */
const ROUNDING = /^(?:INT|TRUNC|ROUND(?:UP|DOWN)?)$/;
const GIVING_DAYS = /^(?:TODAY|DATE|EDATE|EOMONTH|WORKDAY)$/;

/**
 * Sticky, so that it matches only where the last token ended. Cells are tried before names, and
 * the check after them keeps LOG10( from being read as the cell LOG10. A name counts only together
 * with its opening bracket, which is part of the token.
 */
const TOKEN =
  /\s*(?:(?<text>"(?:[^"]|"")*")|(?<cells>(?:(?:'(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?\$?[a-z]{1,3}(?:\$?\d{1,7}(?::\$?[a-z]{1,3}\$?\d{1,7})?|:\$?[a-z]{1,3})(?![\p{L}\p{N}_.(!]))|(?<digits>\d+(?:\.\d+)?)|(?<name>[\p{L}_][\p{L}\p{N}_.]*)\(|(?<sign><>|<=|>=|[-+*/^&=<>%(),]))/iuy;

/** From the loosest to the closest. */
const OPERATORS: readonly (readonly [signs: RegExp, of: (one: Result, other: Result) => Result])[] = [
  [/^(?:[=<>]|<>|<=|>=)$/, () => TEXT],
  [/^&$/, () => TEXT],
  [/^[-+]$/, added],
  [/^[*/]$/, multiplied],
  [/^\^$/, (one) => (one && isPure(one) ? one : null)],
];

/**
 * One key is set for each token, and its text is never empty, so that a plain test for truth tells
 * the kinds apart, even for the digits "0".
 */
type Token = Partial<Record<"text" | "cells" | "digits" | "name" | "sign", string>>;

/**
 * Null as soon as one place cannot be read, since a formula that is known in part would give a
 * wrong answer. Blanks at the end are trimmed because no token could match them.
 */
function tokensOf(formula: string): Token[] | null {
  const tokens: Token[] = [];
  const text = formula.trim();
  for (let at = 0; at < text.length; at = TOKEN.lastIndex) {
    // The expression is shared and remembers where it stopped in the formula before, so its
    // position is set for each match.
    TOKEN.lastIndex = at;
    const found = TOKEN.exec(text);
    // The columns of a table, names, and cells of other files.
    if (!found?.groups) return null;
    tokens.push(found.groups);
  }
  return tokens;
}

/**
 * Reads the formula by recursive descent, with kinds of figures in place of values. `expression`
 * handles the operators, `single` one operand and `called` a function with its arguments, and all
 * of them move the same `at` forward.
 */
function resultOf(formula: string, ofCells: (cells: string) => Result): Result {
  const tokens = tokensOf(formula) ?? [];
  let at = 0;
  const takes = (signs: RegExp) => {
    const sign = tokens[at]?.sign;
    if (sign === undefined || !signs.test(sign)) return "";
    at += 1;
    return sign;
  };
  const single = (): Result => {
    if (takes(/^[-+]$/)) return single();
    const { text, cells, digits, name, sign } = tokens[at] ?? {};
    // Moves on even past the last token. A formula that breaks off, such as 1+, thus ends with
    // `at` beyond the length and gives null.
    at += 1;
    let result: Result = null;
    if (text) result = TEXT;
    else if (cells) result = ofCells(cells);
    else if (digits) result = { ...TYPED, value: Number(digits) };
    else if (name) result = called(name.toUpperCase());
    else if (sign === "(") {
      result = expression();
      takes(/^\)$/);
    }
    // A per cent sign stands after its operand and binds closer than any operator, so 5% is a
    // share before it is multiplied.
    while (takes(/^%$/)) result = { kind: "share" };
    return result;
  };
  const called = (name: string): Result => {
    const given: Result[] = [];
    while (at < tokens.length && !takes(/^\)$/)) {
      const before = at;
      if (!takes(/^,$/)) given.push(expression());
      if (at === before) at += 1;
    }
    if (COUNTING_THINGS.test(name)) return MANY;
    if (COUNTING.test(name)) return COUNT;
    if (GIVING_DAYS.test(name)) return DAY;
    // Starting from a typed number changes nothing, as it takes on the kind of the first argument:
    // pieces and prices give an amount of money.
    if (name === "SUMPRODUCT") return given.reduce(multiplied, TYPED);
    // ROUND(A1/B1, 0) gives whole numbers, but ROUND(A1/B1, 2) is still a ratio and goes on to the
    // table.
    if (ROUNDING.test(name) && given[0]?.kind === "ratio" && !given[1]?.value) return COUNT;
    // For a function that is not in the table, the slice starts behind the last argument, so
    // nothing is left and the answer is null. The -1 of SUMIF takes the last argument, the cells
    // that are summed.
    const [first, last] = LIKE_ARGUMENTS[name.replace(/^_XLFN\./, "")] ?? [given.length];
    const meant = given.slice(first, last);
    // A text beside figures does not count: IF(A1>0, B1, "") gives what B1 gives. Arguments that
    // tell nothing stay in and make the whole null.
    const figures = meant.filter((one) => one?.kind !== "text");
    return figures.length ? figures.reduce(added) : meant.length ? TEXT : null;
  };
  // Each level takes its operands from the next closer one, so in A1+B1*C1 the product is complete
  // before it is added. Behind the last level come single operands. The loop combines from left to
  // right.
  const expression = (level = 0): Result => {
    const [signs, combined] = OPERATORS[level] ?? [];
    if (!signs || !combined) return single();
    let result = expression(level + 1);
    for (let sign = takes(signs); sign; sign = takes(signs)) {
      const other = expression(level + 1);
      const combine = sign === "/" ? divided : sign === "-" ? subtracted : combined;
      result = combine(result, other);
    }
    return result;
  };
  const result = expression();
  return at === tokens.length ? result : null;
}

/**
 * A large range is cut short: B2:B5000 gives rows 2 to 22. The form "column row" is also what
 * `read` and `written` use in their keys.
 */
const placesIn = ({ fromColumn, toColumn, fromRow, toRow }: Area) => {
  const places: string[] = [];
  for (let column = fromColumn; column <= Math.min(toColumn, fromColumn + CELLS_LOOKED_AT); column += 1)
    for (let row = fromRow; row <= Math.min(toRow, fromRow + CELLS_LOOKED_AT); row += 1)
      places.push(`${column} ${row}`);
  return places;
};

/** The same changes, each formula with what it gives. By their sheets. */
export async function withResults(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
  styles: CellStyles,
): Promise<Map<string, Change[]>> {
  // Filled in two steps: first the places that the formulas read, all with null, then what the
  // sheets show there. So each sheet is scanned once at most for each of its parts, and one that
  // no formula reads not at all.
  const read = new Map<string, Map<string, Result>>();
  for (const [sheet, ofSheet] of changes)
    for (const { value } of ofSheet)
      for (const area of isFormula(value) ? areasIn(value, sheet) : []) {
        const places = read.get(area.sheet) ?? new Map<string, Result>();
        for (const place of placesIn(area)) places.set(place, null);
        read.set(area.sheet, places);
      }
  for (const [sheet, part] of parts) {
    const places = read.get(sheet.toLowerCase());
    if (places)
      scanSheet(await workbook.text(part), {
        cell: (cell) => {
          const place = `${cell.column} ${cell.row}`;
          if (!places.has(place) || !(isFigure(cell) || cell.isBlank)) return;
          const figure = styles.figureOf(attributeOf(cell, "s"));
          // An empty cell tells something only if it has a format other than a plain number.
          // Otherwise its place stays null.
          if (!cell.isBlank || figure.kind !== "number") places.set(place, figure);
        },
      });
  }
  const written = new Map<string, Change>();
  for (const [sheet, ofSheet] of changes)
    for (const one of ofSheet)
      if (one.value !== null) written.set(`${sheet.toLowerCase()} ${one.column} ${one.row}`, one);
  const known = new Map<string, Result>();
  const ofCells = (cells: string, own: string): Result => {
    const found = areasIn(cells, own).flatMap((area) =>
      placesIn(area).flatMap((place) => {
        const change = written.get(`${area.sheet} ${place}`);
        const there = read.get(area.sheet)?.get(place);
        // A number written into a cell that has a figure already takes on the format there. In
        // other cases the change decides, as the file still shows the old state.
        const result =
          change && !(there && typeof change.value === "number") ? ofChange(change, area.sheet) : there;
        // Texts drop out, such as the header in a whole column. A changed cell of which nothing is
        // known stays as null and makes the sum null, but an unchanged one is passed over.
        return result && result.kind !== "text" ? [result] : change && !result ? [null] : [];
      }),
    );
    // An empty cell, or one of words only.
    return found.length ? found.reduce(added) : TYPED;
  };
  /** None of the cells may show a day, or a share. */
  const shown = (result: Result): Result => {
    if (!result || result.style) return result;
    let style: string | undefined;
    if (result.kind === "day") style = styles.styleFor("2026-01-31", "0");
    else if (result.kind === "share") style = styles.withFormat("0", "0.0%");
    else if (result.kind === "number") style = styles.ofCounts();
    return style ? { ...result, style } : result;
  };
  const ofChange = ({ column, row, value, format }: Change, sheet: string): Result => {
    if (format) return styles.figureOf(styles.withFormat("0", format));
    if (typeof value === "number") return TYPED;
    if (!isFormula(value)) return momentIn(String(value)) ? DAY : TEXT;
    const place = `${sheet} ${column} ${row}`;
    const before = known.get(place);
    // Null is an answer as well, so only undefined means that the formula has not been read yet.
    if (before !== undefined) return before;
    // For one that reads itself.
    known.set(place, null);
    const result = shown(resultOf(value.slice(1), (cells) => ofCells(cells, sheet)));
    known.set(place, result);
    return result;
  };
  const begun = new Set<Change>();
  const readBy = ({ value }: Change, own: string) =>
    areasIn(String(value), own).flatMap((area) =>
      placesIn(area).flatMap((place) => {
        const one = written.get(`${area.sheet} ${place}`);
        return one && isFormula(one.value) && !begun.has(one) ? [{ one, sheet: area.sheet }] : [];
      }),
    );
  /** What it reads comes first: a balance may count on from the row below, over thousands of rows. */
  const givenBy = (change: Change, own: string): Result => {
    // A stack in place of recursion, which would run too deep. If A1 reads A2 and A2 reads A3, the
    // stack grows to A1, A2, A3 and is worked off from A3, so that `ofChange` finds in `known`
    // what each one reads. Formulas in `begun` are not put on it again, which also ends circles.
    const open = [{ one: change, sheet: own }];
    for (let last = open.at(-1); last; last = open.at(-1)) {
      const before = begun.has(last.one) ? [] : readBy(last.one, last.sheet);
      begun.add(last.one);
      open.push(...before);
      if (before.length) continue;
      ofChange(last.one, last.sheet);
      open.pop();
    }
    return ofChange(change, own);
  };
  return new Map(
    [...changes].map(([sheet, ofSheet]) => [
      sheet,
      ofSheet.map((one) =>
        isFormula(one.value) && !one.format ? { ...one, gives: givenBy(one, sheet.toLowerCase()) } : one,
      ),
    ]),
  );
}
