/*
 * A formula may read the same cells of several sheets, as `SUM('Week 1:Week 3'!B3)` does. LibreOffice knows no such names in
 * quotes, and answers an error for a sum that is right in Excel. Nor can such a reference follow cells that move in one of
 * these sheets.
 */
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { formulasByPlace, SheetFormulas } from "./formulas.ts";
import { FORMULAS, NAMES } from "./renamed-sheet.ts";
import { type SheetCell, scanSheet, sheetParts } from "./sheet-text.ts";

/** Quoted texts, and references. Only those with their sheets are in groups. */
const REFERENCES =
  /"(?:[^"]|"")*"|('(?:[^']|'')*'|(?<![\p{L}\p{N}_.$!\]])[\p{L}\p{N}_.]+:[\p{L}\p{N}_.]+)!(\$?[a-z]{1,3}\$?\d{1,7}(?::\$?[a-z]{1,3}\$?\d{1,7})?|\$?[a-z]{1,3}:\$?[a-z]{1,3}|\$?\d{1,7}:\$?\d{1,7})(?![\p{L}\p{N}_.(])/giu;

const MOST_TOLD = 50;

/** Names that are no cell's either. LibreOffice knows two of them only without quotes. */
const PLAIN = /^(?!(?:r|c|rc)$)(?:[\p{L}_]{4}[\p{L}\p{N}_]*|[\p{L}_]{1,3})$/iu;

const quoted = (sheet: string) => `'${sheet.replaceAll("'", "''")}'`;

/** By the text that took their place. */
type Spans = Map<string, string>;

/** With each sheet named by itself: `SUM(('Week 1'!B3,'Week 2'!B3,'Week 3'!B3))`. */
function writtenOut(formula: string, sheets: readonly string[], spans: Spans): string {
  return formula.replace(REFERENCES, (token, written?: string, cells?: string) => {
    const ends =
      written
        ?.replace(/^'(.*)'$/, "$1")
        .replaceAll("''", "'")
        .toLowerCase()
        .split(":") ?? [];
    const places = ends.map((end) => sheets.findIndex((sheet) => sheet.toLowerCase() === end));
    if (places.length !== 2 || places.includes(-1)) return token;
    const meant = sheets.slice(Math.min(...places), Math.max(...places) + 1);
    const each = `(${meant.map((sheet) => `${quoted(sheet)}!${cells}`).join()})`;
    spans.set(each, token);
    return each;
  });
}

const PARTS = /^xl\/(?:workbook|worksheets\/[^/]+|tables\/[^/]+)\.xml$/;

/** In all cells and names. */
async function changeFormulas(workbook: OfficePackage, changed: (formula: string) => string): Promise<void> {
  for (const part of workbook.names(PARTS)) {
    const xml = await workbook.text(part);
    const withOwn = (whole: string, before: string, text: string) => {
      const formula = text.includes("!") ? decodeXml(text) : "";
      const own = changed(formula);
      return own === formula ? whole : before + escapeXml(own);
    };
    const now = xml.replace(FORMULAS, withOwn).replace(NAMES, withOwn);
    if (now !== xml) workbook.write(part, now);
  }
}

/** Prepares a copy for LibreOffice. Answers what was changed. */
export async function writeOutSheets(workbook: OfficePackage): Promise<ReadonlyMap<string, string>> {
  const sheets = [...(await sheetParts(workbook)).keys()];
  const spans: Spans = new Map();
  await changeFormulas(workbook, (formula) =>
    formula.includes(":") ? writtenOut(formula, sheets, spans) : formula,
  );
  return spans;
}

/** What `writtenOut` makes of a reference. Excel takes no cells of several sheets in brackets, so nobody else writes it. */
const EACH_SHEET =
  /"(?:[^"]|"")*"|(?<![\p{L}\p{N}_.])\(('(?:[^']|'')*'![^,()']+(?:,'(?:[^']|'')*'![^,()']+)+)\)/gu;
const ONE_SHEET = /('(?:[^']|'')*')!([^,()']+)/g;
/** Of these, each takes any number of references. */
const TAKING_SEVERAL =
  /^(?:_xlfn\.)*(?:SUM(?:SQ)?|PRODUCT|(?:COUNT|AVERAGE|MIN|MAX)A?|AVEDEV|DEVSQ|MEDIAN|(?:MODE|STDEV|VAR|SKEW).*|(?:GEO|HAR)MEAN|KURT|AND|X?OR|CONCAT|TEXTJOIN|[VH]STACK)$/i;

/** The function that has an argument there, if one begins at the end of this text. */
function functionAt(before: string): string {
  const calls: string[] = [];
  for (const [token] of before.matchAll(/"(?:[^"]|"")*"|'(?:[^']|'')*'|[\p{L}\p{N}_.]*\(|\)/gu))
    if (token === ")") calls.pop();
    else if (token.endsWith("(")) calls.push(token.slice(0, -1));
  return /[(,]\s*$/.test(before) ? (calls.at(-1) ?? "") : "";
}

function spanOf(first: string, last: string): string {
  if (first === last) return quoted(first);
  return PLAIN.test(first) && PLAIN.test(last) ? `${first}:${last}` : quoted(`${first}:${last}`);
}

const WORDS = /[\p{L}\p{N}_.\\]+/gu;

interface Joined {
  readonly formula: string;
  /** Whether it names some sheets by themselves now. */
  readonly isParted: boolean;
  /** The cells that it should read, where it can't name them. */
  readonly meant: readonly string[];
}

/** With one reference again for all sheets that have the cells in the same place. */
function joined(formula: string, sheets: readonly string[], spans: ReadonlyMap<string, string>): Joined {
  const meant: string[] = [];
  let isParted = false;
  const now = formula.replace(EACH_SHEET, (token: string, each: string | undefined, index: number) => {
    const former = spans.get(token);
    if (!each || former) return former ?? token;
    const runs: { first: string; last: string; cells: string }[] = [];
    for (const [, written = "", cells = ""] of each.matchAll(ONE_SHEET)) {
      const sheet = written.slice(1, -1).replaceAll("''", "'");
      const run = runs.at(-1);
      if (run?.cells === cells && sheets.indexOf(sheet) === sheets.indexOf(run.last) + 1) run.last = sheet;
      else runs.push({ first: sheet, last: sheet, cells });
    }
    const texts = runs.map(({ first, last, cells }) => `${spanOf(first, last)}!${cells}`);
    if (texts.length === 1) return texts.join();
    const isArgument = /^\s*[,)]/.test(formula.slice(index + token.length));
    if (isArgument && TAKING_SEVERAL.test(functionAt(formula.slice(0, index)))) {
      isParted = true;
      return texts.join();
    }
    meant.push(...texts);
    return `${spanOf(runs[0]?.first ?? "", runs.at(-1)?.last ?? "")}!${runs[0]?.cells}`;
  });
  return { formula: now, isParted, meant };
}

type Told = Readonly<Record<string, unknown>>;

/**
 * Lets each sheet's cells move by themselves while `change` works. A sum names the sheets one by one afterwards where they have
 * its cells in other places. What can't is told, as a name or `LARGE`.
 */
export async function withSheetsApart(workbook: OfficePackage, change: () => Promise<Told>): Promise<Told> {
  const spans = await writeOutSheets(workbook);
  const done = await change();
  if (!spans.size) return done;
  const sheets = [...(await sheetParts(workbook)).keys()];
  const changed = new Map<string, Joined>();
  await changeFormulas(workbook, (formula) => {
    const now = joined(formula, sheets, spans);
    if (now.isParted || now.meant.length) changed.set(now.formula, now);
    return now.formula;
  });
  const told = JSON.parse(JSON.stringify(done), (_, value) =>
    typeof value === "string" ? joined(value, sheets, spans).formula : value,
  );
  if (!changed.size) return told;
  const ofNames = elementsIn(await workbook.part("xl/workbook.xml"), "definedName").flatMap((name) => {
    const { meant = [] } = changed.get(name.textContent ?? "") ?? {};
    return meant.length ? [{ name: name.getAttribute("name") ?? "", meant }] : [];
  });
  const meantBy = (formula: string) => {
    const words = ofNames.length ? formula.toLowerCase().match(WORDS) : null;
    const named = ofNames.filter(({ name }) => words?.includes(name.toLowerCase()));
    return [...(changed.get(formula)?.meant ?? []), ...named.flatMap(({ meant }) => meant)];
  };
  const parted = await formulasWhere(workbook, (formula) => changed.get(formula)?.isParted === true);
  const elsewhere = await formulasWhere(workbook, (formula) => meantBy(formula).length > 0);
  const withCells = elsewhere.map(([place, formula]) => [
    place,
    `${formula}, but its cells are now ${meantBy(formula.slice(1)).join()}`,
  ]);
  return {
    ...told,
    ...(parted.length && { formulasNowNamingEachSheet: Object.fromEntries(parted) }),
    ...(elsewhere.length && {
      formulasNowReadingOtherCells: {
        ...Object.fromEntries(withCells),
        ...told.formulasNowReadingOtherCells,
      },
    }),
  };
}

/** With their places. */
async function formulasWhere(
  workbook: OfficePackage,
  isMeant: (formula: string) => boolean,
): Promise<[place: string, formula: string][]> {
  const found: [string, string][] = [];
  for (const [sheet, part] of await sheetParts(workbook)) {
    const cells: SheetCell[] = [];
    scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && cells.push(cell) });
    const formulas = new SheetFormulas(cells);
    const ofSheet = cells.flatMap(({ column, row }) => {
      const text = formulas.textOf({ column, row });
      return text && isMeant(text) ? [{ column, row, text }] : [];
    });
    for (const one of formulasByPlace(sheet, ofSheet)) found.push(one);
  }
  return found.slice(0, MOST_TOLD);
}

/** Those that read other sheets since these have another order, or one of them is gone. `before` has their names as they were. */
export async function formulasThroughOthers(
  workbook: OfficePackage,
  before: readonly string[],
): Promise<Record<string, string>> {
  const now = [...(await sheetParts(workbook)).keys()];
  const sheetsRead = (formula: string, sheets: readonly string[]) => {
    const spans: Spans = new Map();
    writtenOut(formula, sheets, spans);
    return [...spans.keys()].flatMap((each) => Array.from(each.matchAll(ONE_SHEET), ([, sheet]) => sheet));
  };
  const difference = (formula: string) => {
    const [former, present] = [sheetsRead(formula, before), sheetsRead(formula, now)];
    const gone = former.filter((sheet) => !present.includes(sheet));
    const added = present.filter((sheet) => !former.includes(sheet));
    return [gone.length && `without ${gone.join()}`, added.length && `with ${added.join()}`].filter(Boolean);
  };
  const found = await formulasWhere(
    workbook,
    (formula) => formula.includes("!") && difference(formula).length > 0,
  );
  return Object.fromEntries(
    found.map(([place, formula]) => [place, `${formula}, now ${difference(formula).join(" and ")}`]),
  );
}
