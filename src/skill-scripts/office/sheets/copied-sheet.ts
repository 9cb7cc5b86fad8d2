/* A sheet like one that is there, such as July's after June's, with its charts, tables and notes. */
import { randomUUID } from "node:crypto";
import type { Document, Element } from "@xmldom/xmldom";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { copyPart, freeName, linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { formulasByPlace, SheetFormulas } from "./formulas.ts";
import { CELLS } from "./growing-choices.ts";
import { sheetsOfTables } from "./growing-ranges.ts";
import { TOKENS } from "./moved-cells.ts";
import { addSheet } from "./new-sheet.ts";
import { FORMULAS, formulaWithSheet, LINKS, namesOfSheets, sheetsIn } from "./renamed-sheet.ts";
import { type SheetCell, scanSheet } from "./sheet-text.ts";

/** What such links lead to belongs to one sheet. A picture may stand on many. */
const OWN =
  /\/(?:drawing|vmlDrawing|comments|threadedComment|table|printerSettings|chart(?:Ex|Style|ColorStyle|UserShapes)?|themeOverride|package|diagram\w+)$/;
const OF_ALL = /\/(?:image|hyperlink)$/;
const TEXTS = /"(?:[^"]|"")*"/g;
/** As charts write one that holds everywhere. */
const NAME_OF_ALL = /\[0\]!([\p{L}\p{N}_.\\]+)/gu;

/** Answers its part. */
export async function copySheet(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  from: string,
  name: string,
  /** The sheet that it follows. */
  behind = from,
): Promise<string> {
  const part = await addSheet(workbook, name);
  const names = await namesOn(workbook, parts, from);
  // The copy takes its place.
  workbook.drop(part);
  const copies = await copyWithLinks(workbook, parts.get(from) ?? "", part, from);
  const tables = await renameTables(workbook, copies);
  const follow = (_: string, before: string, text: string) => {
    const ofSheet = formulaWithSheet(decodeXml(text), from, name).replace(
      NAME_OF_ALL,
      (token, one: string) =>
        names.has(one.toLowerCase()) ? `'${name.replaceAll("'", "''")}'!${one}` : token,
    );
    return before + escapeXml(ofSheet.replace(TOKENS, (token) => tables.get(token.toLowerCase()) ?? token));
  };
  const ids = randomUUID().slice(0, 8).toUpperCase();
  for (const copy of copies) {
    const xml = (await workbook.text(copy))
      // Two sheets that are selected change together, and a macro knows each by its own name.
      .replace(/\s(?:tabSelected|codeName|xr:uid)="[^"]*"/g, "")
      .replace(FORMULAS, follow)
      .replace(LINKS, follow);
    const isDiscussion = /comment/i.test(copy);
    workbook.write(copy, isDiscussion ? xml.replace(/(?<=\s(?:id|parentId)="\{|\btc=\{)\w{8}/g, ids) : xml);
  }
  await placeCopy(workbook, { from, name, behind });
  return part;
}

/** Answers the copied parts that are text. */
async function copyWithLinks(
  workbook: OfficePackage,
  source: string,
  copy: string,
  sheet: string,
): Promise<string[]> {
  await copyPart(workbook, copy, { from: workbook, part: source });
  const copies = copy.endsWith(".xml") ? [copy] : [];
  if (!workbook.has(linksPartOf(source))) return copies;
  workbook.write(linksPartOf(copy), await workbook.text(linksPartOf(source)));
  for (const link of elementsIn(await linksOf(workbook, copy), "Relationship")) {
    const type = link.getAttribute("Type") ?? "";
    if (link.getAttribute("TargetMode") === "External" || OF_ALL.test(type)) continue;
    if (!OWN.test(type))
      throw refusal(
        "NOT_COPIED",
        `Nothing was written. ${sheet} holds what only Excel can copy (${type.replace(/.*\//, "")}): ask the user to copy the sheet there.`,
      );
    const target = targetOf(copy, link);
    const own = freeName(workbook, target);
    copies.push(...(await copyWithLinks(workbook, target, own, sheet)));
    const written = link.getAttribute("Target") ?? "";
    link.setAttribute("Target", written.replace(/[^/]+$/, own.replace(/.*\//, "")));
  }
  return copies;
}

/** Excel calls a file damaged in which two tables have one name. Answers the new names by the old ones. */
async function renameTables(workbook: OfficePackage, copies: readonly string[]) {
  const renamed = new Map<string, string>();
  const all = await Promise.all(
    workbook.names(/^xl\/tables\/[^/]+\.xml$/).map((name) => workbook.part(name)),
  );
  const ids = all
    .flatMap((part) => elementsIn(part, "table"))
    .map((table) => Number(table.getAttribute("id")));
  for (const copy of copies)
    for (const table of copy.startsWith("xl/tables/") ? elementsIn(await workbook.part(copy), "table") : []) {
      ids.push(Math.max(...ids) + 1);
      const old = table.getAttribute("displayName") ?? "";
      const name = `${old}_${ids.at(-1)}`;
      renamed.set(old.toLowerCase(), name);
      table.setAttribute("id", String(ids.at(-1)));
      for (const kind of ["name", "displayName"]) table.setAttribute(kind, name);
    }
  return renamed;
}

/** A name that holds everywhere and names cells of that sheet gets its like for the copy, which would else go on reading those. */
async function placeCopy(
  workbook: OfficePackage,
  { from, name, behind }: Readonly<Record<"from" | "name" | "behind", string>>,
): Promise<void> {
  const book = await workbook.part("xl/workbook.xml");
  const sheets = elementsIn(book, "sheet");
  const [next, copy] = [sheets[namesOfSheets(book).indexOf(behind) + 1], sheets.at(-1)];
  if (next && copy && next !== copy) next.parentNode?.insertBefore(copy, next);
  countAnew(book, sheets);
  const [model, place] = [from, name].map((wanted) => String(namesOfSheets(book).indexOf(wanted)));
  const names = elementsIn(book, "definedName");
  const nameOf = (one: (typeof names)[number]) => one.getAttribute("name")?.toLowerCase();
  const isOwn = (one: (typeof names)[number]) => one.getAttribute("localSheetId") === model;
  const ownNames = new Set(names.filter(isOwn).map(nameOf));
  for (const one of names) {
    const text = one.textContent ?? "";
    const ofCopy = formulaWithSheet(text, from, name);
    const isForAll = !one.hasAttribute("localSheetId");
    const isCopied = isForAll ? ofCopy !== text && !ownNames.has(nameOf(one)) : isOwn(one);
    if (!isCopied) continue;
    const own = one.cloneNode(true) as typeof one;
    own.setAttribute("localSheetId", place ?? "");
    own.textContent = ofCopy;
    one.parentNode?.insertBefore(own, one.nextSibling);
  }
}

/** The names that hold for one sheet only, such as its area to print, and the view count the sheets. `before` has them as they were. */
export function countAnew(book: Document, before: readonly Element[]): void {
  const after = elementsIn(book, "sheet");
  const placeOf = (number: string | null) => after.indexOf(before[Number(number)] as Element);
  const firstShown = after.findIndex((sheet) => !/hidden/i.test(sheet.getAttribute("state") ?? ""));
  for (const view of elementsIn(book, "workbookView"))
    for (const kind of ["activeTab", "firstSheet"]) {
      // Excel leaves out a 0. Another sheet there would be selected with the former one, and what is typed would stand in both.
      if (kind !== "activeTab" && !view.hasAttribute(kind)) continue;
      const place = placeOf(view.getAttribute(kind));
      view.setAttribute(kind, String(place < 0 ? Math.max(0, firstShown) : place));
    }
  for (const name of elementsIn(book, "definedName")) {
    if (!name.hasAttribute("localSheetId")) continue;
    const place = placeOf(name.getAttribute("localSheetId"));
    if (place < 0) remove(name);
    else name.setAttribute("localSheetId", String(place));
  }
}

/** By which formulas anywhere read cells of that sheet without naming it. */
const namesOn = async (workbook: OfficePackage, parts: ReadonlyMap<string, string>, sheet: string) =>
  new Set(
    [...(await sheetsOfNames(workbook, parts))]
      .filter(([name, sheets]) => !name.includes("!") && sheets.includes(sheet.toLowerCase()))
      .map(([name]) => name),
  );

/** Which sheets each name and table reads, all in small letters. One that holds for one sheet only is "june!rate". */
async function sheetsOfNames(workbook: OfficePackage, parts: ReadonlyMap<string, string>) {
  const book = await workbook.part("xl/workbook.xml");
  const sheets = namesOfSheets(book);
  const found = new Map<string, readonly string[]>();
  for (const one of elementsIn(book, "definedName")) {
    const scope = one.hasAttribute("localSheetId")
      ? `${sheets[Number(one.getAttribute("localSheetId"))]}!`
      : "";
    found.set(`${scope}${one.getAttribute("name")}`.toLowerCase(), sheetsIn(one.textContent ?? ""));
  }
  for (const [part, sheet] of await sheetsOfTables(workbook, parts))
    if (part.startsWith("xl/tables/"))
      for (const table of elementsIn(await workbook.part(part), "table"))
        found.set((table.getAttribute("displayName") ?? "").toLowerCase(), [sheet.toLowerCase()]);
  return found;
}

/** What offers choices, checks what is written, or colours cells. */
const RULES = /<((?:\w+:)?(?:dataValidation|conditionalFormatting))\b[^>]*[^/>]>.*?<\/\1>/gs;

/** What the copy reads on other sheets, such as May's closing balance, and what reads the one that it was made from. */
export async function formulasBetween(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  [from, name]: readonly [from: string, name: string],
): Promise<[place: string, formula: string][]> {
  const found: [string, string][] = [];
  const names = await sheetsOfNames(workbook, parts);
  // Its own come first, since a long list is cut.
  for (const [sheet, part] of [...parts].sort(
    ([one], [other]) => Number(other === name) - Number(one === name),
  )) {
    if (sheet === from) continue;
    const own = sheet.toLowerCase();
    const isBetween = (text: string) => {
      const named = [...text.toLowerCase().matchAll(TOKENS)].flatMap(
        ([token]) => names.get(`${own}!${token}`) ?? names.get(token) ?? [],
      );
      const others = [...sheetsIn(text), ...named].filter((one) => one !== own);
      return sheet === name ? others.length > 0 : others.includes(from.toLowerCase());
    };
    // As `INDIRECT` takes it.
    const isInText = (text: string) =>
      sheet === name &&
      text.match(TEXTS)?.some((one) => one.replaceAll("''", "'").toLowerCase().includes(from.toLowerCase()));
    const xml = await workbook.text(part);
    // A few rules, which a long list of cells would cut off.
    for (const [rule, kind = ""] of xml.matchAll(RULES)) {
      const called = kind.endsWith("dataValidation") ? "validation" : "conditional format";
      for (const [, , written = ""] of rule.matchAll(FORMULAS))
        if (isBetween(decodeXml(written)))
          found.push([`${sheet}!${CELLS.exec(rule)?.[1]} (${called})`, `=${decodeXml(written)}`]);
    }
    const withFormula: SheetCell[] = [];
    scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    const cells = withFormula.flatMap((cell) => {
      const text = formulas.textOf(cell) ?? "";
      return isBetween(text) || isInText(text) ? { column: cell.column, row: cell.row, text } : [];
    });
    for (const one of formulasByPlace(sheet, cells)) found.push(one);
  }
  return found;
}
