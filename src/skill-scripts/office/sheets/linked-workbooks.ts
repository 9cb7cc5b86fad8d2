/*
 * A formula names another workbook by its number in a list, as `[1]Rates!B2`. The values that it reads are stored beside that
 * list, as they were when the other file was last read: LibreOffice computes with these, and so does Excel until somebody asks
 * it to read the file anew.
 */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { decodePercents } from "../../../shared/values/index.ts";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage } from "../office-package.ts";
import { addLink, declareType, freeNumber, linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { SheetFormulas } from "./formulas.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import { rangesOf } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  type SheetCell,
  scanSheet,
  sheetParts,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";
import { MAY_READ, workbooksRead } from "./unread-workbooks.ts";

const BOOK = "xl/workbook.xml";
const RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const LINK_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.externalLink+xml";

/** Quoted texts, and cells of other workbooks by the number or the name of their file, which may have its folder before it. */
const READS =
  /"(?:[^"]|"")*"|(?:'((?:[^'[\]]|'')*)\[((?:[^'[\]]|'')+)\]((?:[^'[\]]|'')+)'|(?<![\p{L}\p{N}_.\]'])\[([^'[\]\s]+)\]([\p{L}\p{N}_.]+))!((?:\$?[a-z]{1,3}\$?\d+|\$?[a-z]{1,3}(?=:)|\$?\d+(?=:))(?::\$?[a-z]{0,3}\$?\d*)?)?/giu;

/** What a formula reads through a link, also a name or several sheets. A column of a table may be called 2026, as in `Sales[2026]`. */
const THROUGH_LINK = /(?<![\p{L}\p{N}_.\]])\[([1-9]\d*)\](?:[\p{L}\p{N}_.:]*|(?:[^'[\]]|'')*')!/gu;

const FORMULAS = /(<(?:[\w.-]+:)?(?:f|formula[12]?|\w+Formula|definedName)(?:\s[^>]*)?>)([^<]+)/g;

interface Read {
  readonly book: string;
  readonly sheet: string;
  /** Empty for a name. */
  readonly cells: string;
}

const plain = (text = "") => text.replaceAll("''", "'");

const readsIn = (formula: string): Read[] =>
  [...formula.matchAll(READS)].flatMap(
    ([, folder, quoted, ofQuoted, book = quoted, sheet = ofQuoted, cells = ""]) =>
      book ? { book: plain((folder ?? "") + book), sheet: plain(sheet), cells } : [],
  );

const nameOf = (file: string) => file.replace(/^.*[\\/]/, "");
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

interface Linked {
  readonly number: number;
  /** Of its file, without the folder. */
  readonly name: string;
  readonly part: string;
}

async function linkedWorkbooks(workbook: OfficePackage): Promise<Linked[]> {
  const ids = elementsIn(await workbook.part(BOOK), "externalReference").map((one) =>
    one.getAttribute("r:id"),
  );
  const links = elementsIn(await linksOf(workbook, BOOK), "Relationship");
  const found: Linked[] = [];
  for (const [index, id] of ids.entries()) {
    const link = links.find((one) => one.getAttribute("Id") === id);
    const part = link ? targetOf(BOOK, link) : "";
    const [file] = workbook.has(linksPartOf(part))
      ? elementsIn(await workbook.part(linksPartOf(part)), "Relationship")
      : [];
    const name = nameOf(decodePercents(file?.getAttribute("Target") ?? ""));
    found.push({ number: index + 1, name, part });
  }
  return found;
}

/** Which cells show what another workbook held when it was last read, by the name of that one. */
export async function cellsFromOthers(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
): Promise<Record<string, string[]>> {
  const linked = await linkedWorkbooks(workbook);
  const found: Record<string, string[]> = {};
  for (const [sheet, part] of linked.length ? parts : []) {
    const cells = await formulasOf(workbook, part);
    for (const { number, name } of linked) {
      const own = cells.filter(({ text }) => readsIn(text).some(({ book }) => book === String(number)));
      if (own.length)
        found[name] = [...(found[name] ?? []), ...rangesOf(own).map((range) => `${sheet}!${range}`)];
    }
  }
  return found;
}

/**
 * Some libraries drop the links when they save a workbook, and its formulas go on naming them by their numbers. Answers the
 * highest number that is missing, once `toMend` names them all.
 */
export async function refuseMissingLinks(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  toMend: readonly string[] = [],
): Promise<number> {
  const { length } = await linkedWorkbooks(workbook);
  const missing = new Map<string, string[]>();
  for (const [sheet, part] of parts) {
    if (!/\[[1-9]\d*\]/.test(await workbook.text(part))) continue;
    const read = (await formulasOf(workbook, part)).map((cell) => ({
      ...cell,
      links: linksReadIn(cell.text),
    }));
    for (const number of new Set(read.flatMap(({ links }) => [...links]))) {
      if (Number(number) <= length) continue;
      const ranges = rangesOf(read.filter(({ links }) => links.has(number)));
      const places = ranges.map((range) => `${sheet}!${range}`);
      missing.set(number, [...(missing.get(number) ?? []), ...places]);
    }
  }
  const numbers = [...missing.keys()];
  if (numbers.every((number) => toMend.includes(number))) return Math.max(0, ...numbers.map(Number));
  const example = numbers.map((number) => `"[${number}]": {"linkTo": "Sales May.xlsx"}`).join(", ");
  throw refusal(
    "LINKS_MISSING",
    `Nothing was written. These formulas read another workbook through a link that the file has lost, as when a script saved it, and Excel may call such a file damaged. Find out which workbook it was, from an earlier copy or the user, and link it again with set_cells.cjs, in one run: {${example}}`,
    { linksMissing: Object.fromEntries([...missing].map(([number, places]) => [`[${number}]`, places])) },
  );
}

const linksReadIn = (formula: string): ReadonlySet<string> =>
  new Set([...formula.replace(/"[^"]*"/g, "").matchAll(THROUGH_LINK)].map(([, number = ""]) => number));

async function formulasOf(workbook: OfficePackage, part: string) {
  const cells: SheetCell[] = [];
  scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && cells.push(cell) });
  const formulas = new SheetFormulas(cells);
  return cells.map((cell) => ({
    column: cell.column,
    row: cell.row,
    text: formulas.textOf(cell) ?? decodeXml(cell.formula.replace(/<[^>]*>/g, "")),
  }));
}

/** All that formulas read in other workbooks, also those of charts, names and rules. */
async function allReads(workbook: OfficePackage, parts: ReadonlyMap<string, string>): Promise<Read[]> {
  const reads: Read[] = [];
  for (const name of workbook.names(MAY_READ)) {
    const xml = await workbook.text(name);
    if (!/\[[^<[\]]+\][^<[\]]*!/.test(xml)) continue;
    for (const [, , text = ""] of xml.matchAll(FORMULAS)) reads.push(...readsIn(decodeXml(text)));
    // Of formulas that cells share, only the first is written out.
    if ([...parts.values()].includes(name))
      for (const { text } of await formulasOf(workbook, name)) reads.push(...readsIn(text));
  }
  return reads;
}

/**
 * Formulas that name another workbook by its file, as one types them, get a link to it with the values that it has now.
 * `folders` are where that file may lie, the workbook's own first.
 */
export async function linkNamedWorkbooks(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  folders: readonly string[],
): Promise<{ linkedTo?: string[]; workbooksNotFound?: string[] }> {
  const reads = await allReads(workbook, parts);
  const named = [...new Set(reads.flatMap(({ book }) => (/^\d+$/.test(book) ? [] : book)))];
  const read = named.length ? await workbooksRead(workbook) : new Set<number>();
  const [linkedTo, workbooksNotFound]: [string[], string[]] = [[], []];
  for (const book of named) {
    const file = findFile(book, folders);
    if (!file) {
      workbooksNotFound.push(book);
      continue;
    }
    const linked = await linkedWorkbooks(workbook);
    const link =
      linked.find(({ name }) => isSame(name, nameOf(book))) ??
      // So the list does not go on naming last month's file.
      linked.find((one) => !read.has(one.number) && !linkedTo.some((name) => isSame(name, one.name))) ??
      (await newLink(workbook, linked.length + 1));
    for (const name of workbook.names(MAY_READ)) {
      const xml = await workbook.text(name);
      const numbered = xml.replace(FORMULAS, (_, head: string, text: string) => {
        const formula = decodeXml(text);
        const changed = withNumber(formula, book, link.number);
        return head + (changed === formula ? text : escapeXml(changed));
      });
      if (numbered !== xml) workbook.write(name, numbered);
    }
    await storeValues(workbook, parts, link, file, folders[0] ?? "");
    linkedTo.push(nameOf(file));
  }
  return { ...(linkedTo.length && { linkedTo }), ...(workbooksNotFound.length && { workbooksNotFound }) };
}

const withNumber = (formula: string, named: string, number: number) =>
  formula.replace(READS, (token) => {
    const [read] = readsIn(token);
    if (read?.book !== named) return token;
    return `'[${number}]${read.sheet.replaceAll("'", "''")}'!${read.cells}`;
  });

const findFile = (book: string, folders: readonly string[]) =>
  folders.map((folder) => path.resolve(folder, book)).find(existsSync);

/** `links` names the file that a link leads to now, or its number, and the file that it is to lead to. */
export async function moveLinks(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  links: readonly (readonly [from: string, to: string])[],
  folders: readonly string[],
): Promise<void> {
  const highest = await refuseMissingLinks(
    workbook,
    parts,
    links.map(([from]) => from),
  );
  const linked = await linkedWorkbooks(workbook);
  const names = linked.map(({ name }) => name);
  const asked = [...links];
  while (linked.length < highest) {
    const link = await newLink(workbook, linked.length + 1);
    linked.push(link);
    // Nothing reads this one, but those behind it are counted from the first.
    if (!links.some(([from]) => from === String(link.number)))
      asked.push([String(link.number), links[0]?.[1] ?? ""]);
  }
  for (const [from, to] of asked) {
    const link =
      linked.find(({ name }) => isSame(name, nameOf(from))) ??
      linked.find(({ number }) => String(number) === from);
    if (!link)
      throw refusal("NO_SUCH_LINK", `Nothing was written. No link leads to ${from}.`, { links: names });
    const file = findFile(to, folders);
    if (!file) throw refusal("NOT_FOUND", `Nothing was written. There is no file ${to}.`);
    await storeValues(workbook, parts, link, file, folders[0] ?? "");
  }
}

async function newLink(workbook: OfficePackage, number: number): Promise<Linked> {
  const start = "xl/externalLinks/externalLink";
  const part = `${start}${freeNumber(workbook, start)}.xml`;
  // So the next one gets a number of its own.
  workbook.write(part, "");
  await declareType(workbook, part, LINK_TYPE);
  const type = `${RELATIONS}/externalLink`;
  const id = await addLink(workbook, BOOK, { type, target: part.replace("xl/", "") });
  const book = await workbook.part(BOOK);
  let [list] = elementsIn(book, "externalReferences");
  const [sheets] = elementsIn(book, "sheets");
  if (!list && sheets) {
    list = elementLike(sheets, "externalReferences");
    const [before = sheets] = elementsIn(book, "functionGroups");
    before.parentNode?.insertBefore(list, before.nextSibling);
  }
  if (list) {
    const entry = elementLike(list, "externalReference");
    entry.setAttributeNS(RELATIONS, "r:id", id);
    list.appendChild(entry);
  }
  return { number, name: "", part };
}

/** Those of the cells that are read. */
async function storeValues(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  link: Linked,
  file: string,
  folder: string,
): Promise<void> {
  const other = await OfficePackage.open(await readFile(file), file);
  const sheets = await sheetParts(other);
  const names = [...sheets.keys()];
  const reads = (await allReads(workbook, parts)).filter(({ book }) => book === String(link.number));
  const lacking = reads.find(({ sheet }) => !names.some((name) => isSame(name, sheet)));
  if (lacking)
    throw refusal("NO_SUCH_SHEET", `Nothing was written. ${file} has no sheet "${lacking.sheet}".`, {
      sheets: names,
    });
  const shared = await textsInCommon(other);
  const data: string[] = [];
  for (const [index, [name, part]] of [...sheets].entries()) {
    const areas = reads.flatMap(({ sheet, cells }) => (isSame(sheet, name) ? areasIn(cells, "") : []));
    if (!areas.length) continue;
    const rows = valuesIn(await other.text(part), areas, shared, `${file}, ${name}`);
    data.push(`<sheetData sheetId="${index}">${rows}</sheetData>`);
  }
  const former = workbook.has(link.part) ? await workbook.text(link.part) : "";
  const [definedNames = ""] = /<definedNames>.*<\/definedNames>/s.exec(former) ?? [];
  const listed = names.map((name) => `<sheetName val="${escapeXml(name)}"/>`).join("");
  workbook.write(
    link.part,
    `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><externalLink xmlns="${MAIN}"><externalBook xmlns:r="${RELATIONS}" r:id="rId1"><sheetNames>${listed}</sheetNames>${definedNames}<sheetDataSet>${data.join("")}</sheetDataSet></externalBook></externalLink>`,
  );
  workbook.drop(linksPartOf(link.part));
  const target = addressFrom(folder, file);
  await addLink(workbook, link.part, { type: `${RELATIONS}/externalLinkPath`, target, isOutside: true });
}

/** On another drive there is no way from the one folder to the other. */
function addressFrom(folder: string, file: string): string {
  const way = path.relative(folder, file).replaceAll("\\", "/");
  const address = encodeURI(way).replaceAll("#", "%23");
  return path.isAbsolute(way) ? `file:///${address}` : address;
}

function valuesIn(xml: string, areas: readonly Area[], shared: readonly string[], place: string): string {
  const rows = new Map<number, string[]>();
  scanSheet(xml, {
    cell: (cell) => {
      const { column, row } = cell;
      const isRead = areas.some(
        ({ fromColumn, toColumn, fromRow, toRow }) =>
          fromColumn <= column && column <= toColumn && fromRow <= row && row <= toRow,
      );
      if (!isRead || cell.isBlank) return;
      const type = attributeOf(cell, "t") ?? "n";
      if (cell.formula && !cell.value && type !== "str")
        throw refusal(
          "NOT_COMPUTED",
          `Nothing was written. The formula in ${place}!${cellName(column, row)} has no result yet: run recalc.cjs on that file first.`,
        );
      const isText = ["s", "str", "inlineStr"].includes(type);
      const value = isText ? escapeXml(textOfCell(cell, xml, shared)) : cell.value;
      const kind = isText ? ' t="str"' : type === "n" ? "" : ` t="${type}"`;
      const ofRow = rows.get(row) ?? [];
      rows.set(row, ofRow);
      ofRow.push(`<cell r="${cellName(column, row)}"${kind}><v>${value}</v></cell>`);
    },
  });
  return [...rows].map(([row, cells]) => `<row r="${row}">${cells.join("")}</row>`).join("");
}
