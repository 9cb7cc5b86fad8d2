import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { addLink, declareType, freeNumber } from "../package-links.ts";
import { namesOfSheets, refuseUnfitName } from "./renamed-sheet.ts";
import { isReversedSheet } from "./sheet-text.ts";

const FORMATS = "http://schemas.openxmlformats.org";
const LINKS = `${FORMATS}/officeDocument/2006/relationships`;

/** An empty one behind all others. Answers its part. */
export async function addSheet(workbook: OfficePackage, name: string): Promise<string> {
  const book = await workbook.part("xl/workbook.xml");
  refuseUnfitName(name, namesOfSheets(book));
  const number = freeNumber(workbook, "xl/worksheets/sheet");
  const part = `xl/worksheets/sheet${number}.xml`;
  const [first = ""] = workbook.names(/^xl\/worksheets\/[^/]+\.xml$/);
  const isFromRight = isReversedSheet(await workbook.text(first));
  const views = isFromRight ? '<sheetViews><sheetView rightToLeft="1" workbookViewId="0"/></sheetViews>' : "";
  workbook.write(
    part,
    `<worksheet xmlns="${FORMATS}/spreadsheetml/2006/main"><sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>${views}<sheetData/><pageSetup paperSize="9" orientation="portrait" fitToHeight="0"/></worksheet>`,
  );
  await declareType(
    workbook,
    part,
    "application/vnd.openxmlformats-officedocument.spreadsheetml.worksheet+xml",
  );
  const target = `worksheets/sheet${number}.xml`;
  const id = await addLink(workbook, "xl/workbook.xml", { type: `${LINKS}/worksheet`, target });
  const sheets = elementsIn(book, "sheet");
  const last = sheets.at(-1) as Element;
  const added = elementLike(last, "sheet");
  added.setAttribute("name", name);
  const numbers = sheets.map((sheet) => Number(sheet.getAttribute("sheetId")));
  added.setAttribute("sheetId", String(Math.max(...numbers) + 1));
  added.setAttributeNS(LINKS, "r:id", id);
  last.parentNode?.appendChild(added);
  return part;
}

/** A title and a line about it often stand above. */
const HEADER_ROWS = [1, 2, 3, 4, 5, 6];

/** A title has nothing beside it. */
const BESIDE_FIRST = /<c [^>]*r="B([1-6])"[^>]*>(?!<\/c>)/;

/** In the look of another sheet's header, if it has one: two cells side by side that differ from those below them. */
export function withHeaderLike(xml: string, others: readonly string[]): string {
  const [first, next] =
    others.flatMap((other) => HEADER_ROWS.map((row) => headerLook(other, row))).find(Boolean) ?? [];
  if (!first || !next) return xml;
  const [, own = "1"] = BESIDE_FIRST.exec(xml) ?? [];
  return xml.replace(
    new RegExp(`<c (?![^>]* s=)(?=[^>]*r="([A-Z]+)${own}")`, "g"),
    (_, letters) => `<c s="${letters === "A" ? first : next}" `,
  );
}

function headerLook(sheet: string, row: number): [first: string, next: string] | null {
  const lookOf = (letter: string, at: number) => {
    // What only belongs to a wide title is empty.
    const cell = new RegExp(`<c (?=[^>]*r="${letter}${at}")([^>]*[^/])>`).exec(sheet)?.[1] ?? "";
    return / s="(\d+)"/.exec(` ${cell}`)?.[1];
  };
  const [first, next] = ["A", "B"].map((letter) => {
    const look = lookOf(letter, row);
    return look === lookOf(letter, row + 1) ? undefined : look;
  });
  return first && next ? [first, next] : null;
}
