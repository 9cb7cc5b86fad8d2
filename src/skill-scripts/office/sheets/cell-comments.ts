/* A comment is a text in one part of the file, and the small yellow paper that shows it in another one. */
import { textWidth } from "../look.ts";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { partOfSheet } from "./parts-of-sheets.ts";
import { cellName } from "./sheet-text.ts";

const TYPE = "application/vnd.openxmlformats-officedocument";
const TEXTS = {
  kind: "comments",
  start: "xl/comments",
  type: `${TYPE}.spreadsheetml.comments+xml`,
  empty:
    '<comments xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"><authors/><commentList/></comments>',
};
const PREFIXES =
  'xmlns:v="urn:schemas-microsoft-com:vml" xmlns:o="urn:schemas-microsoft-com:office:office" xmlns:x="urn:schemas-microsoft-com:office:excel"';
/**
 * The empty part already holds the shape type `_x0000_t202`, because each paper that is added
 * later refers to it by that id.
 */
const PAPERS = {
  kind: "vmlDrawing",
  element: "legacyDrawing",
  start: "xl/drawings/vmlDrawing",
  extension: ".vml",
  type: `${TYPE}.vmlDrawing`,
  empty: `<xml ${PREFIXES}><v:shapetype id="_x0000_t202" coordsize="21600,21600" o:spt="202" path="m,l,21600r21600,l21600,xe"><v:stroke joinstyle="miter"/><v:path gradientshapeok="t" o:connecttype="rect"/></v:shapetype></xml>`,
} as const;
/**
 * It needs the `g` flag, without which `matchAll` throws. The shape type's own id has a "t" in
 * place of the "s", so it is not counted.
 */
const PAPER_ID = /_x0000_s(\d+)/g;
/** Of a paper. A line surely holds so many letters. */
const [COLUMNS, LETTERS_IN_LINE] = [3, 24];

/**
 * Both numbers count from 1. The drawing counts from 0, so `addPaper` takes one off where it names
 * the cell.
 */
export interface CellComment {
  readonly column: number;
  readonly row: number;
  readonly comment: string;
}

/** `sheet` is its part. Answers the comments that these take the place of, by their cells. */
export async function addComments(
  workbook: OfficePackage,
  sheet: string,
  comments: readonly CellComment[],
): Promise<[cell: string, former: string][]> {
  const replaced: [string, string][] = [];
  for (const one of comments) {
    const [place, text] = [cellName(one.column, one.row), one.comment];
    const part = await workbook.part(await partOfSheet(workbook, sheet, TEXTS));
    const [authors, list] = ["authors", "commentList"].map((name) => elementsIn(part, name)[0]);
    if (!authors || !list) continue;
    const names = elementsIn(authors, "author").map(({ textContent }) => textContent ?? "");
    // Without a former comment the author's number below becomes NaN, which finds no name, so the
    // check for a discussion passes.
    const former = elementsIn(list, "comment").find((other) => other.getAttribute("ref") === place);
    if (names[Number(former?.getAttribute("authorId"))]?.startsWith("tc="))
      throw refusal(
        "IS_DISCUSSION",
        `Nothing was written. People discuss at ${place}, and only Excel can add an answer there. Put the comment on a cell beside it.`,
      );
    // A replaced comment keeps the paper that its cell already has. A second one would lie over
    // it.
    if (former) replaced.push([place, former.textContent ?? ""]);
    else await addPaper(workbook, sheet, one);
    // Nobody else is to have written it.
    if (!names.includes("")) authors.appendChild(elementLike(authors, "author"));
    const comment = elementLike(list, "comment");
    comment.setAttribute("ref", place);
    // `names` was read before the empty author was added, so its length is the new author's index:
    // after two named authors, that is 2.
    comment.setAttribute("authorId", String(names.includes("") ? names.indexOf("") : names.length));
    const words = elementLike(list, "t");
    words.textContent = text;
    // Otherwise spaces at either end of the text may be lost on reading.
    words.setAttribute("xml:space", "preserve");
    // Some programs read no text that stands there without one.
    const run = elementLike(list, "r");
    run.appendChild(words);
    comment.appendChild(elementLike(list, "text")).appendChild(run);
    // The new comment takes the former one's place in the list, or the end if there is none. The
    // former one marks that place, so it can go only afterwards.
    list.insertBefore(comment, former ?? null);
    if (former) remove(former);
  }
  return replaced;
}

async function addPaper(workbook: OfficePackage, sheet: string, { column, row, comment }: CellComment) {
  const part = await partOfSheet(workbook, sheet, PAPERS);
  const xml = await workbook.text(part);
  // The first paper gets 1025. Beside 1025 and 1030, the next gets 1031, so gaps are not filled.
  const id = Math.max(1024, ...[...xml.matchAll(PAPER_ID)].map(([, number]) => Number(number))) + 1;
  // The sum starts at 1 for a spare line, and an empty line still counts as one. A line of width
  // 50 followed by an empty one gives 1 + 3 + 1 = 5.
  const lines = comment
    .split("\n")
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(textWidth(line) / LETTERS_IN_LINE)), 1);
  // Pairs of a cell index from 0 and an offset within it: left, top, right, bottom. As `column`
  // counts from 1, it already means the next column here. For B3 with 5 lines this is 2, 15, 2, 2,
  // 5, 15, 7, 4: from column C, beside the cell, down to row 8.
  const corners = [column, 15, row - 1, 2, column + COLUMNS, 15, row - 1 + lines, 4];
  // Other programs name their prefixes otherwise.
  const paper = `<v:shape ${PREFIXES} id="_x0000_s${id}" type="#_x0000_t202" style="position:absolute;visibility:hidden" fillcolor="#ffffe1" o:insetmode="auto"><v:fill color2="#ffffe1"/><v:shadow color="black" obscured="t"/><v:textbox/><x:ClientData ObjectType="Note"><x:MoveWithCells/><x:SizeWithCells/><x:Anchor>${corners.join(", ")}</x:Anchor><x:AutoFill>False</x:AutoFill><x:Row>${row - 1}</x:Row><x:Column>${column - 1}</x:Column></x:ClientData></v:shape>`;
  workbook.write(
    part,
    xml.replace(/<\/xml>\s*$/, () => `${paper}</xml>`),
  );
}
