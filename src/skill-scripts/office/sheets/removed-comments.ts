/* Comments that go with all that belongs to them, and those that stay where what they spoke of has gone. */
import type { Element } from "@xmldom/xmldom";
import type { Span } from "../../../shared/engine-plugins/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { dropLeftovers, linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { DRAWN_NOTE } from "./removed-lines.ts";
import type { Change } from "./sheet-changes.ts";
import { cellName, columnNumber, scanSheet } from "./sheet-text.ts";

/** What people discuss comes first: for older programs, Excel saves it also as a note that begins with an explanation. */
const TEXTS = [
  ["threadedComment", "threadedComment"],
  ["comments", "comment"],
] as const;
const BOOK = "xl/workbook.xml";
const FIRST_WORDS = 80;

export interface CommentArea {
  readonly columns: Span;
  readonly rows: Span;
}

const isIn = (areas: readonly CommentArea[], column: number, row: number) =>
  areas.some(
    ({ columns, rows }) => columns[0] <= column && column <= columns[1] && rows[0] <= row && row <= rows[1],
  );

async function linksOfKind(workbook: OfficePackage, part: string, kind: string): Promise<Element[]> {
  if (!workbook.has(linksPartOf(part))) return [];
  return elementsIn(await linksOf(workbook, part), "Relationship").filter(
    (link) => link.getAttribute("Type")?.endsWith(`/${kind}`) && workbook.has(targetOf(part, link)),
  );
}

/** Whole, by their cells. `sheet` is its part. */
async function commentsOn(workbook: OfficePackage, sheet: string): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  for (const [kind, name] of TEXTS) {
    const texts = new Map<string, string[]>();
    for (const link of await linksOfKind(workbook, sheet, kind))
      for (const comment of elementsIn(await workbook.part(targetOf(sheet, link)), name)) {
        const place = comment.getAttribute("ref") ?? "";
        texts.set(place, [...(texts.get(place) ?? []), elementsIn(comment, "text")[0]?.textContent ?? ""]);
      }
    for (const [place, written] of texts) if (!found.has(place)) found.set(place, written.join("\n"));
  }
  return found;
}

/** Answers what they said, by their cells. */
export async function removeComments(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sheet: string,
  areas: readonly CommentArea[],
): Promise<[place: string, text: string][]> {
  if (!areas.length) return [];
  const part = parts.get(sheet) ?? "";
  const comments = [...(await commentsOn(workbook, part))];
  const isGone = (place: string) =>
    isIn(areas, columnNumber(place.replace(/\d+$/, "")), Number(/\d+$/.exec(place)?.[0]));
  for (const { columns, rows } of areas) {
    const place = cellName(columns[0], rows[0]);
    const isOneCell = columns[0] === columns[1] && rows[0] === rows[1];
    if (isOneCell && !comments.some(([one]) => one === place))
      throw refusal(
        "NO_SUCH_COMMENT",
        `Nothing was written. ${sheet}!${place} has no comment. "comments" has those on this sheet.`,
        { comments: Object.fromEntries(comments.map(([one, text]) => [one, shorten(text, FIRST_WORDS)])) },
      );
  }
  for (const [kind, name] of TEXTS)
    for (const link of await linksOfKind(workbook, part, kind)) {
      const texts = await workbook.part(targetOf(part, link));
      remove(...elementsIn(texts, name).filter((one) => isGone(one.getAttribute("ref") ?? "")));
      const left = elementsIn(texts, name);
      if (left.length) forgetAuthors(elementsIn(texts, "author"), left);
      else remove(link);
    }
  await removePapers(workbook, part, areas);
  if (!elementsIn(await linksOf(workbook, part), "Relationship").length) workbook.drop(linksPartOf(part));
  const discussions: Element[] = [];
  for (const one of parts.values())
    discussions.push(...(await linksOfKind(workbook, one, "threadedComment")));
  // Those who discussed, with their addresses.
  if (!discussions.length) remove(...(await linksOfKind(workbook, BOOK, "person")));
  await dropLeftovers(workbook);
  return comments.filter(([place]) => isGone(place));
}

/** Those who wrote none of the comments that are left, which know their author by his place. */
function forgetAuthors(authors: readonly Element[], left: readonly Element[]): void {
  const authorOf = (comment: Element) => authors[Number(comment.getAttribute("authorId"))];
  const writing = new Set(left.map(authorOf));
  const kept = authors.filter((author) => writing.has(author));
  for (const comment of left) {
    const author = authorOf(comment);
    if (author) comment.setAttribute("authorId", String(kept.indexOf(author)));
  }
  remove(...authors.filter((author) => !writing.has(author)));
}

/** Buttons and tick boxes are drawn in the same part. */
async function removePapers(
  workbook: OfficePackage,
  sheet: string,
  areas: readonly CommentArea[],
): Promise<void> {
  for (const link of await linksOfKind(workbook, sheet, "vmlDrawing")) {
    const part = targetOf(sheet, link);
    const before = await workbook.text(part);
    const after = before.replace(DRAWN_NOTE, (shape) => {
      const [column, row] = ["Column", "Row"].map((line) =>
        Number(new RegExp(`<(?:[\\w.-]+:)?${line}>\\s*(\\d+)`).exec(shape)?.[1]),
      );
      const isNote = /\sObjectType=["']Note["']/.test(shape);
      return isNote && isIn(areas, Number(column) + 1, Number(row) + 1) ? "" : shape;
    });
    if (after === before) continue;
    workbook.write(part, after);
    if (after.search(DRAWN_NOTE) >= 0) continue;
    const id = link.getAttribute("Id");
    const xml = (await workbook.text(sheet)).replace(
      /<((?:[\w.-]+:)?legacyDrawing)\s[^>]*?:id=["']([^"']*)["'][^>]*?(?:\/>|>\s*<\/\1>)/,
      (shown, _, own) => (own === id ? "" : shown),
    );
    workbook.write(sheet, xml);
    remove(link);
  }
}

/** What is asked of a sheet, with its places after all new rows and columns. */
interface Asked {
  readonly changes: readonly Change[];
  readonly comments: readonly { readonly column: number; readonly row: number }[];
  readonly commentsGone: readonly CommentArea[];
}

/**
 * Those on cells that were emptied or have another content than before, and all on sheets that are copies: a year's remarks
 * would stand in the next one. `before` has the sheets as they were. Whoever clears a whole sheet may want none anywhere.
 */
export async function commentsLeft(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: ReadonlyMap<string, string>,
  requests: ReadonlyMap<string, Asked>,
  copies: readonly string[],
): Promise<[place: string, firstWords: string][]> {
  const isAnySheetCleared = [...requests.values()].some(({ commentsGone }) =>
    commentsGone.some(({ rows }) => rows[1] === Number.POSITIVE_INFINITY),
  );
  const found: [string, string][] = [];
  for (const [sheet, part] of parts) {
    const { changes = [], comments = [] } = requests.get(sheet) ?? {};
    const isWhole = isAnySheetCleared || copies.includes(sheet);
    if (!isWhole && !changes.length) continue;
    const left = await commentsOn(workbook, part);
    for (const { column, row } of comments) left.delete(cellName(column, row));
    if (!left.size) continue;
    const isChanged = isWhole ? () => true : changedAmong(left, before.get(sheet) ?? "", changes);
    for (const [place, text] of left)
      if (isChanged(place)) found.push([`${sheet}!${place}`, shorten(text, FIRST_WORDS)]);
  }
  return found;
}

/** A hint on an empty cell of a form goes on holding once that is filled in. */
function changedAmong(comments: ReadonlyMap<string, string>, before: string, changes: readonly Change[]) {
  const filled = new Set<string>();
  const rows = new Set([...comments.keys()].map((place) => Number(/\d+$/.exec(place)?.[0])));
  scanSheet(before, {
    cell: ({ column, row, isBlank }) => {
      if (!isBlank && rows.has(row)) filled.add(cellName(column, row));
    },
  });
  const changed = new Set<string>();
  for (const { column, row, value } of changes) {
    if (!rows.has(row)) continue;
    const place = cellName(column, row);
    if (value === null || filled.has(place)) changed.add(place);
  }
  return (place: string) => changed.has(place);
}
