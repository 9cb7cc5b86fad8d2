/* A spreadsheet that is too wide for its pages goes on to the right on later ones. */

import { advice, joinParts } from "./markdown.ts";
import { markdownOf, textOfPieces } from "./page-text.ts";
import type { Piece } from "./pdf-annotations.ts";
import { linesOf, type Table, type TableOnPage } from "./pdf-tables.ts";
import type { PlacedText, Span } from "./placed-text.ts";
import { isSameHeight, tableOfBoth } from "./rows-of-two-pages.ts";
import { FIGURE, isAligned } from "./wrapped-cells.ts";

interface Page {
  readonly number: number;
  readonly pieces: readonly Piece[];
  readonly width: number;
  readonly height: number;
  readonly text: string;
  /** The last one on it. */
  readonly table: TableOnPage | undefined;
}
type TablePage = Page & { readonly table: TableOnPage };

/** Of a longer table the pages behind these are not kept in memory. */
const MOST_PAGES = 50;
/** Fewer may stand as high as a row by chance. */
const LEAST_TEXTS = 3;
/** The page's own header and footer. */
const MOST_LINES_AROUND = 2;
/** Of a page's height. A table that ends above it has no rows on the next page. */
const FULL_PAGE = 3 / 4;
/** Of the texts beside a table, so many stand as high as one in it. The others are wrapped. */
const MOST_TEXTS = 3 / 4;
// In points.
/** Pages that are full end about as high as each other. */
const LOWEST_ROW = 10;
/** More is left beside a table than the next column needs: texts are narrower than their columns, and margins differ. */
const MOST_ROOM = 100;

/**
 * Called for each page in turn. Answers its text, in which further columns of an earlier page's table stand beside their rows,
 * and the table that may go on below. Either all rows are printed before the columns beside them, or the other way round.
 */
export function followWideSheets(): (page: Page) => Pick<Page, "text"> & { table: Table | undefined } {
  let pages: (TablePage | undefined)[] = [];
  let besideCount = 0;
  /** Those beside the table, for each page to its right, as they stand there. */
  let columns: (readonly Span[])[] = [];
  return (page) => {
    const { table, text } = page;
    const [base, last] = [pages[besideCount % pages.length], pages.at(-1)];
    const part = Math.floor(besideCount / pages.length);
    // A table that goes on keeps its head.
    const isRest = table !== undefined && table.head === pages[0]?.table.head;
    const mayBeBeside =
      base && (!isRest || (hasEnded(last, page) && (columns[part] !== undefined || hasHeads(table))));
    const beside = mayBeBeside ? textBeside(base, page, columns[part], part === 0) : undefined;
    // Without an entry on it, or beside a page that was not kept.
    const isPassed = besideCount > 0 && (!base || !text);
    if (beside || isPassed) {
      besideCount += 1;
      if (beside?.columns) columns[part] = beside.columns;
      return { text: beside?.text ?? text, table: last?.table };
    }
    if (!isRest) columns = [];
    if (!isRest || besideCount > 0) {
      // The last rows may be too few for a table.
      pages = !table && besideCount === 0 && last ? pages : [];
      besideCount = 0;
    }
    pages.push(table && pages.length < MOST_PAGES ? { ...page, table } : undefined);
    return { text, table };
  };
}

/** Whether the last page had room for more rows. */
const hasEnded = (last: TablePage | undefined, { table, height }: Page): boolean =>
  last !== undefined &&
  (last.table.bottom < FULL_PAGE * height || last.table.bottom < (table?.bottom ?? 0) - LOWEST_ROW);

const hasHeads = ({ rows: [first] }: Table): boolean =>
  first?.cells.some((cell) => FIGURE.test(cell)) === false;

/** `known` are the columns of a page above this one. Undefined for a page that is not beside `base`. */
function textBeside(
  base: TablePage,
  page: Page,
  known: readonly Span[] | undefined,
  isFirstPart: boolean,
): { readonly text: string; readonly columns?: readonly Span[] } | undefined {
  const { table } = base;
  const [own, further] = [textsOf(base, page, table), textsOf(page, base, table)];
  if (further.length < (known ? 1 : LEAST_TEXTS) || hasTitleOfItsOwn(further, own, table)) return undefined;
  const whole = tableOfBoth(table, own, further, known);
  const columns = (typeof whole === "object" ? whole : page.table)?.columns ?? [];
  if (whole === "apart" || (isFirstPart && !known && hadRoomBeside(base, columns))) return undefined;
  const others = whole ? further.filter((text) => !whole.texts.has(text)) : [];
  if (!whole || linesOf(others).length > MOST_LINES_AROUND)
    return (known || linesOf(further).length >= LEAST_TEXTS) &&
      standsBeside(own, further) &&
      !isComplete(page, further)
      ? { text: joinParts([advice(uncertainNote(base)), page.text]) }
      : undefined;
  const around = textOfPieces(page.pieces.filter(({ placed }) => !whole.texts.has(placed)));
  const joined = joinParts([around, besideNote(base), markdownOf({ ...table, ...whole })]);
  return { text: advice(joined) || page.text, columns: whole.columns };
}

const besideNote = ({ number }: Page): string =>
  `[The other texts of this page stand as high as the rows of the table on page ${number}, as where a spreadsheet is too wide for its page. Together they read:]`;
const uncertainNote = ({ number }: Page): string =>
  `[These seem to be further columns of the table on page ${number}, and rows without an entry are missing here. To which rows the texts belong, only the two pages themselves tell: render_document.cjs of the PDF skills draws them.]`;

/** Then the first of these columns would have been printed there. */
function hadRoomBeside({ table, width }: TablePage, columns: readonly Span[]): boolean {
  const [first, next] = table.isArabic ? columns.toReversed() : columns;
  const [left = 0, right = 0] = [table.columns[0]?.left, table.columns.at(-1)?.right];
  if (!first || !next) return false;
  const needed = Math.max(Math.abs(next.left - first.left), Math.abs(next.right - first.right));
  return Math.abs(width - right - left) - needed > MOST_ROOM;
}

/** Without headers and footers. Only the number of their page may differ. */
function textsOf({ pieces }: Page, other: Page, { top, bottom }: TableOnPage): PlacedText[] {
  const isSame = (one: PlacedText, two: PlacedText) =>
    isInPlaceOf(one, two) && lettersOf(one) === lettersOf(two);
  return pieces
    .map(({ placed }) => placed)
    .filter((text) => {
      const isAround =
        !isSameHeight(text.y, top) && !isSameHeight(text.y, bottom) && (text.y < top || text.y > bottom);
      return text.text.trim() && !(isAround && other.pieces.some(({ placed }) => isSame(text, placed)));
    });
}

const lettersOf = ({ text }: PlacedText): string => text.replace(/\p{N}/gu, "");

const isInPlaceOf = (text: PlacedText, other: PlacedText): boolean =>
  isSameHeight(text.y, other.y) && isAligned(text, other);

/** Each sheet of a workbook may have one, and rows as high as those of another. */
const hasTitleOfItsOwn = (
  texts: readonly PlacedText[],
  others: readonly PlacedText[],
  { top }: TableOnPage,
): boolean =>
  texts.some(
    (text) => text.y < top && !isSameHeight(text.y, top) && others.some((other) => isInPlaceOf(text, other)),
  );

/** But for wrapped texts. */
const standsBeside = (own: readonly PlacedText[], further: readonly PlacedText[]): boolean =>
  further.filter((text) => own.some((other) => isSameHeight(text.y, other.y))).length >=
  MOST_TEXTS * further.length;

/** Then no row is missing, and none was read as a part of another. */
const isComplete = ({ table }: Page, texts: readonly PlacedText[]): boolean =>
  table !== undefined &&
  table.rows.length >= linesOf(texts).length &&
  table.rows.every(({ cells }) => cells.at(table.isArabic ? -1 : 0));
