/*
 * Works out a workbook's formulas with LibreOffice and splices the results into the sheets' own
 * XML. One map holds each sheet's text without results together with its formula cells, whose
 * offsets count in that very text, so the edits at the end are cut into it, whatever the workbook
 * was given in between. A first run shows which cells LibreOffice cannot give, and a second one
 * follows if figures stored earlier can stand in for some. The file is saved before the findings
 * are gathered, so a refusal for formula errors comes after the write.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { noteCalculated } from "../file-properties.ts";
import { convertWithLibreOffice, timeLimitMs } from "../libre-office.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "../office-call.ts";
import { OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { CellStyles } from "./cell-styles.ts";
import { changedElsewhere } from "./changed-elsewhere.ts";
import { resultsIn } from "./computed-results.ts";
import { withRoomForResults } from "./cut-off-texts.ts";
import { textsPassedOver } from "./figures-as-text.ts";
import { renewFigures } from "./figures-in-charts.ts";
import { SheetFormulas } from "./formulas.ts";
import { askNotToCompute, withLastFigures } from "./last-figures.ts";
import { cellsFromOthers, linkNamedWorkbooks, refuseMissingLinks } from "./linked-workbooks.ts";
import { listedCells } from "./listed-cells.ts";
import { mayHaveProbes, otherNamesFound, withProbes } from "./other-names.ts";
import { askToCompute } from "./set-cells.ts";
import { type Change, rangesOf } from "./sheet-changes.ts";
import {
  cellName,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  sheetParts,
  storedErrors,
  valueText,
  withoutResults,
} from "./sheet-text.ts";
import { textsThatLookAlike } from "./texts-alike.ts";
import { textsInCharts } from "./texts-in-charts.ts";
import { numbersTurned } from "./texts-of-cells.ts";
import { timesBelowZero } from "./times-below-zero.ts";
import { unknownResults } from "./unknown-results.ts";
import { setToWholeSeconds } from "./whole-seconds.ts";

const MOST_NAMES = 20;
const LAST_FROM_EXCEL =
  "Only Excel computes these, with the feeds, add-ins or macros that they use. They have the figures that it gave last, and what builds on them is worked out with those: tell the user. Where a script has changed what they read, they are old until Excel computes them.";

/**
 * Libraries write formulas without results, which previews and readers show as empty cells. LibreOffice computes a
 * copy, and only the results go back: its own saving would change styles and drop what it does not know.
 */
export const recalculate = officeCommand(["FILE.xlsx"], async (call) => {
  const file = call.input(".xlsx", ".xlsm");
  const content = await readFile(file);
  const workbook = await OfficePackage.open(content, file);
  // Tells whether it changed something. In a workbook without formulas, that alone decides whether
  // the file is written again.
  const isSet = await setToWholeSeconds(workbook);
  const parts = await sheetParts(workbook);
  await refuseMissingLinks(workbook, parts);
  const linked = await linkNamedWorkbooks(workbook, parts, [path.dirname(file), call.cwd]);
  const sheets = new Map<
    string,
    { part: string; xml: string; cells: SheetCell[]; known: ReadonlyMap<string, string> }
  >();
  for (const [name, part] of parts) {
    const text = await workbook.text(part);
    // The cells are read from the stripped text, so their offsets fit `xml` and not `text`. The
    // stored errors have to come from `text`, as stripping takes them away.
    const xml = withoutResults(text);
    sheets.set(name, { part, xml, cells: formulaCells(xml), known: storedErrors(text) });
    workbook.write(part, xml);
  }
  const formulas = [...sheets.values()].reduce((sum, { cells }) => sum + cells.length, 0);
  if (!formulas) {
    if (isSet) await writeOutput(file, await workbook.save(), { file, content });
    return { output: file, formulas, errors: [], ...(await numbersTurned(workbook)) };
  }

  // Probes are only for the copy that LibreOffice computes. They go into the workbook here, and
  // the plain `xml` is put back once the copy is saved. What they found is read from the results
  // at the end.
  const probesOf = new Map<string, ReturnType<typeof withProbes>["probes"]>();
  if (mayHaveProbes([...sheets.values()].map(({ xml }) => xml)))
    for (const [name, { part, xml, cells }] of sheets) {
      const probed = withProbes(xml, cells);
      if (!probed.probes.length) continue;
      workbook.write(part, probed.xml);
      probesOf.set(name, probed.probes);
    }
  // The end is fixed once for both runs, so a second one gets the time that the first has left
  // over, not a new limit.
  const formats = { from: extensionOf(file), to: ".xlsx", endsAt: Date.now() + timeLimitMs(call.env) };
  const compute = async (copy: Uint8Array) => {
    return resultsIn(await OfficePackage.open(await convertWithLibreOffice(copy, formats, call.env), file));
  };
  const copy = await workbook.save({ isPacked: false });
  const first = await compute(copy);
  for (const name of probesOf.keys()) {
    const { part, xml } = sheets.get(name) ?? { part: "", xml: "" };
    workbook.write(part, xml);
  }
  // Doubtful results are looked up like lacking ones, but only lacking cells without an earlier
  // figure go on to `unknownResults`. A doubtful cell that is kept by neither takes what
  // LibreOffice gave.
  const foreign = new Set([...first.lacking, ...first.doubtful]);
  const last = await withLastFigures(copy, workbook, file, foreign);
  const { results } = last ? await compute(last.content) : first;
  const lacking = new Set([...first.lacking].filter((place) => !last?.given.has(place)));
  const cellsOf = new Map([...sheets].map(([name, { cells }]) => [name, cells]));
  const unknown = lacking.size ? await unknownResults(workbook, parts, cellsOf, lacking) : lacking;
  const isKept = (place: string) => unknown.has(place) || last?.given.has(place) === true;
  // Needed only when cells are to be put back as they were, since `sheets` has them without their
  // results.
  const before = unknown.size || last ? await OfficePackage.open(workbook.content, file) : null;
  if (unknown.size || last?.isOnlyForeign === false) await askToCompute(workbook);
  else if (last) await askNotToCompute(workbook);
  const styles = await CellStyles.of(workbook);
  const errors: { cell: string; value: string }[] = [];
  const errorsKept: typeof errors = [];
  for (const [name, { part, xml, cells, known }] of sheets) {
    if (!cells.length) continue;
    const edits: Edit[] = [];
    const words: Change[] = [];
    const xmlBefore = (await before?.text(part)) ?? "";
    // Matched with `cells` by index, so both texts must have the same formula cells in the same
    // order. A step that added or dropped one in between would put back the wrong cells.
    const cellsBefore = formulaCells(xmlBefore);
    let formulasOf: SheetFormulas | undefined;
    for (const [index, cell] of cells.entries()) {
      if (isKept(`${name}!${placeOf(cell)}`)) {
        const { start = 0, end = 0 } = cellsBefore[index] ?? {};
        edits.push({ start: cell.start, end: cell.end, text: xmlBefore.slice(start, end) });
        continue;
      }
      // A formula for which no result came back is handled as an error with an empty value, so it
      // is reported and not passed over.
      const result = results.get(name)?.get(placeOf(cell));
      const type = result?.type ?? "n";
      if (!result || type === "e") {
        const error = { cell: `${name}!${placeOf(cell)}`, value: result?.value ?? "" };
        formulasOf ??= new SheetFormulas(cells);
        // An error may stay if the cell had the same one stored before, or if it is #N/A and the
        // formula calls NA() itself. With #DIV/0! stored in B2, another #DIV/0! there goes to
        // `errorsKept` and is written back. A #REF! there goes to `errors`, and the cell is left
        // without a value.
        if (known.get(placeOf(cell)) !== error.value && !asksFor(error.value, formulasOf.textOf(cell))) {
          errors.push(error);
          // Stored, it would count as one that was there the next time.
          continue;
        }
        errorsKept.push(error);
      }
      // A shared text is a number in the copy's own list. The cell is computed when the workbook is opened.
      if (!result || type === "s") continue;
      const text = cellText(cell, type, cell.formula + valueText(cell, result.value));
      edits.push({ start: cell.start, end: cell.end, text });
      if (type === "str") words.push({ column: cell.column, row: cell.row, value: result.value });
    }
    workbook.write(part, withRoomForResults(edited(xml, edits), words, styles));
  }
  // Comes after the choice made above, so that with errors the request to compute is the last
  // word: their cells have no value in the file.
  if (errors.length) await askToCompute(workbook);
  // A second time, as the results of the formulas stand in the sheets only from here on.
  await setToWholeSeconds(workbook);
  await renewFigures(workbook, parts);
  await noteCalculated(workbook);
  await writeOutput(file, await workbook.save(), { file, content });
  const { figures: asText, words } = await textsPassedOver(workbook);
  const rangesAmong = (places: ReadonlySet<string>) =>
    [...sheets].flatMap(([name, { cells }]) =>
      rangesOf(cells.filter((cell) => places.has(`${name}!${placeOf(cell)}`))).map(
        (range) => `${name}!${range}`,
      ),
    );
  const left = rangesAmong(unknown);
  const fromOthers = await cellsFromOthers(workbook, parts);
  const otherNames = [...probesOf].flatMap(([name, probes]) =>
    otherNamesFound(name, probes, (place) => results.get(name)?.get(place)?.value),
  );
  // Spreading 0, null or undefined adds no key, so a condition that fails leaves its field out of
  // the answer.
  const more = {
    ...(errorsKept.length && { errorsKept: shortList(errorsKept) }),
    ...(asText.length && { figuresAsText: listedCells(asText) }),
    ...(words.length && { wordsInSums: shortList(words) }),
    ...(left.length && { leftToExcel: listedCells(left) }),
    ...(last && { lastFromExcel: { cells: listedCells(rangesAmong(last.given)), note: LAST_FROM_EXCEL } }),
    ...(otherNames.length && { otherNamesFound: shortList(otherNames, MOST_NAMES) }),
    ...(await changedElsewhere(content, workbook, parts, results)),
    ...linked,
    ...(Object.keys(fromOthers).length && { asLastReadFromOtherWorkbooks: fromOthers }),
    ...(await timesBelowZero(workbook, parts)),
    ...(await textsInCharts(workbook, parts)),
    ...(await numbersTurned(workbook)),
    ...(await textsThatLookAlike(workbook)),
  };
  const unchecked = `${unknown.size} of ${formulas} formulas use functions or files that LibreOffice does not know, or build on such cells. Excel computes them when it opens the file. Tell the user that they were not checked.`;
  if (!errors.length)
    return { output: file, formulas, errors, ...(left.length && { message: unchecked }), ...more };
  const message = `${errors.length} of ${formulas} formulas in ${file} give an error.`;
  throw refusal("FORMULA_ERRORS", left.length ? `${message} ${unchecked}` : message, {
    errors: shortList(errors),
    ...more,
  });
});

/** `NA()` leaves a gap in a chart. */
const asksFor = (error: string, formula: string | null) =>
  error === "#N/A" && /\bNA\s*\(\s*\)/i.test((formula ?? "").replace(/"[^"]*"/g, ""));

const placeOf = ({ column, row }: SheetCell) => cellName(column, row);

/**
 * Answers in the order of the text, on which the lookup by index in `cellsBefore` relies.
 */
function formulaCells(xml: string): SheetCell[] {
  const cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.formula) cells.push(cell);
    },
  });
  return cells;
}
