/*
 * The plans of several people may have the same row. So the one that is meant is named with what stands above it:
 * its heading, or the lines and rows right above.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { oneLine } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { MAIN } from "../word/clause-numbers.ts";
import { bare, MARKS } from "../word/pictures.ts";
import { type Heading, headingsIn } from "./named-parts.ts";
import { linesOfParagraph, nearest, paragraphsIn } from "./paragraphs.ts";

interface Above {
  /** The outermost first. */
  readonly headings: readonly Heading[];
  /** Between the last heading or table and this one. */
  readonly lines: readonly string[];
  /** Of the same table. */
  readonly rows: readonly string[];
}

/** The line between a table's head and its other rows is none of the file's. */
const RULE = /^\s*\|(?:\s*:?-{3,}:?\s*\|)+\s*$/;

export const linesAbove = (text: string): string[] =>
  text.split("\n").filter((line) => line.replace(MARKS, "").trim() && !RULE.test(line));

export const nameOfLine = (line: string) => bare(line.replace(MARKS, "").replace(/^\s*#+\s/, ""));

const isEndOf = (lines: readonly string[], all: readonly string[]) =>
  lines.length <= all.length &&
  lines.every((line, index) => line === nameOfLine(all.at(index - lines.length) ?? ""));

/** First the headings, as many as are given, then what stands right above the table or the row. */
function isBelow(names: readonly string[], { headings, lines, rows }: Above): boolean {
  const isHeading = (name: string | undefined) => headings.some((one) => one.names.includes(name ?? ""));
  return [...names, ""].some((_, count) => {
    const others = names.slice(count);
    return (
      names.slice(0, count).every(isHeading) &&
      (isEndOf(others, lines) || isEndOf(others, [...lines, ...rows]))
    );
  });
}

/** Enough to see whose row it is, where no heading tells it. */
const MIN_LINES = 3;

/** The shortest lines that none of the others stands below. */
function nameApart(above: Above, others: readonly Above[]): string[] | null {
  const headings = above.headings.map(({ shown }) => shown.replace(/^#+ /, ""));
  const all = [...above.lines, ...above.rows];
  const ends = (lines: readonly string[]) =>
    lines.map((_, index) => [...headings.slice(-1), ...lines.slice(-Math.max(MIN_LINES, index + 1))]);
  const names = [headings.slice(-1), headings, ...ends(above.lines), ...ends(all)];
  const isApart = (lines: readonly string[]) =>
    lines.length > 0 && !others.some((one) => isBelow(lines.map(nameOfLine), one));
  return names.find(isApart) ?? null;
}

const MAX_SHOWN = 20;

const severalAlike = (phrase: string, count: number, rows: readonly string[]) =>
  refusal(
    "ROW_NOT_CERTAIN",
    `Nothing was written. This row stands there ${count} times. ` +
      (rows.length
        ? 'Name each one that is meant as in "rows", with the lines above it, and repeat these in the new wording: { "Ann Lee\\n| Salt | 1 kg |": "Ann Lee\\n| Salt | 2 kg |" }. '
        : "Nothing above them tells them apart. ") +
      "Only where all are meant, add --everywhere.",
    { phrase, rows },
  );

/** What stands above rows, as the file has it now. `shownOf` writes a row as a phrase does. */
export async function watchRows(file: OfficePackage, shownOf: (row: Element) => string) {
  const [body] = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const headings = new Map((body ? await headingsIn(file, body) : []).map((one) => [one.paragraph, one]));
  const known = new Map<Element, Above>();
  const paragraphsOf = new Map<Document | null, Element[]>();
  const find = (row: Element): Above => {
    const table = nearest(row, ["tbl"]);
    const part = row.ownerDocument;
    const paragraphs = paragraphsOf.get(part) ?? (part ? paragraphsIn(part) : []);
    paragraphsOf.set(part, paragraphs);
    const first = table ? paragraphs.indexOf(paragraphsIn(table)[0] as Element) : 0;
    const before = paragraphs.slice(0, Math.max(0, first));
    const start = before.findLastIndex((one) => headings.has(one) || nearest(one, ["tbl"]));
    const lines = before.slice(start + 1).map((one) => oneLine(linesOfParagraph(one)));
    const chain: Heading[] = [];
    const last = before.findLast((one) => headings.has(one));
    for (let one = last && headings.get(last); one; one = one.above) chain.unshift(one);
    const rows = table ? elementsIn(table, "tr").filter((one) => nearest(one, ["tbl"]) === table) : [];
    return {
      headings: chain,
      lines: lines.filter(Boolean),
      rows: rows.slice(0, rows.indexOf(row)).map(shownOf),
    };
  };
  const aboveOf = (row: Element) => {
    const above = known.get(row) ?? find(row);
    known.set(row, above);
    return above;
  };
  return {
    isBelow: (row: Element, names: readonly string[]) => !names.length || isBelow(names, aboveOf(row)),
    /** Where one phrase names several rows. */
    refuse(phrase: string, rows: readonly Element[]) {
      const names = rows.slice(0, MAX_SHOWN).flatMap((row) => {
        const lines = nameApart(aboveOf(row), rows.filter((one) => one !== row).map(aboveOf));
        return lines ? [[...lines, shownOf(row)].join("\n")] : [];
      });
      return severalAlike(phrase, rows.length, names);
    },
  };
}
