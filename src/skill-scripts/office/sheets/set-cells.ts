/*
 * Carries out one JSON request on a workbook and answers with what was done and what is to be
 * checked. The command adds the sheets asked for and then goes one of three ways: it removes
 * lines, sorts rows, or changes cells. These share the opened package and `parts`, which leads
 * from a sheet's name to its part; steps read a sheet's text anew and write it back, so their
 * order counts. What formulas and charts take in is noted before lines move and compared
 * afterwards. The file itself is written near the end, so a refusal before that leaves it
 * untouched.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type * as z from "zod";
import type { Environment } from "../../base/index.ts";
import { propertiesOf } from "../file-properties.ts";
import { extensionOf, officeCommand, readJson, writeChanged } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { numbersWithBlanks } from "../templates/numbers-turned.ts";
import { arrangeSheets } from "./arranged-sheets.ts";
import {
  areasNamed,
  changesOf,
  changesSchema,
  isCopy,
  isNewSheet,
  isRename,
  linksToMove,
  plainTotals,
  refuseOverTotals,
  removalsIn,
  requestsBySheet,
  type SheetRequest,
  type Sorting,
  sheetNamed,
  sortingsIn,
} from "./asked-cells.ts";
import { addComments } from "./cell-comments.ts";
import { CellStyles } from "./cell-styles.ts";
import { figuresBefore, keepFigures } from "./changed-elsewhere.ts";
import { addChart } from "./charts.ts";
import { coloursOfOtherValues } from "./colours-of-values.ts";
import { copySheet, formulasBetween } from "./copied-sheet.ts";
import { formulasReadingElsewhere } from "./counted-places.ts";
import { formulasCountingToFormer } from "./counting-to-former.ts";
import { textsCutOff, withRoomBesideNew, withRoomInUsualColumns } from "./cut-off-texts.ts";
import { dressCells, dressColumn } from "./dressed-cells.ts";
import { renewFigures } from "./figures-in-charts.ts";
import { filtersToApply, widenFilter } from "./filters.ts";
import { formerEndsIn, formulasOnFormerEnds, rowsBelowEnds } from "./former-ends.ts";
import { formerRows } from "./former-rows.ts";
import { formulasByPlace, SheetFormulas } from "./formulas.ts";
import { growCharts, growPickedCells, placeOfChart } from "./growing-charts.ts";
import { growChoices } from "./growing-choices.ts";
import { growNames } from "./growing-names.ts";
import {
  type CellsFound,
  columnsBegun,
  formulasBeginningBelow,
  formulasEndingAbove,
  formulasEndingBeside,
  formulasReachingOver,
  growColoursOfRows,
  growRules,
  growTables,
  type IsNew,
  ONLY_SUBTOTAL,
  placesLeftOpen,
  placesPassedOver,
  refreshPivots,
  sumsGrownElsewhere,
  tablesGoingOn,
  totalLines,
} from "./growing-ranges.ts";
import { growSparklines } from "./growing-sparklines.ts";
import {
  columnContinued,
  columnOfItsKind,
  columnsGoingOnRight,
  formulasNamingBeside,
  formulasOnColumnBeside,
  isBesideNames,
  placesLike,
  withHeadsMerged,
  withTitleOver,
} from "./inserted-column.ts";
import { areFirst, insertLines } from "./inserted-lines.ts";
import { keepLastFigures } from "./last-figures.ts";
import { cellsLackingNewLines, entriesOf } from "./lines-elsewhere.ts";
import { linkNamedWorkbooks, moveLinks } from "./linked-workbooks.ts";
import { listedCells } from "./listed-cells.ts";
import { isLockedSheet, lockedAmong } from "./locked-cells.ts";
import { withLinesInGroups, withoutNamesOfGroups } from "./merged-groups.ts";
import { lineAfter } from "./moved-cells.ts";
import { codesLacking, summariesByCode } from "./new-codes.ts";
import { judgedSections, leaveSectionsApart } from "./new-headings.ts";
import { addSheet, dressLike, holdHeader } from "./new-sheet.ts";
import { type HeadedRows, type NewSections, newSections } from "./new-subtotals.ts";
import { keepOnePageWide, printsOf } from "./page-width.ts";
import { formulasPartedByLines } from "./paired-lists.ts";
import { partFinder, partsBeside } from "./parts-of-tables.ts";
import { placesOfCharts, removeCharts } from "./places-of-charts.ts";
import { commentsLeft, removeComments } from "./removed-comments.ts";
import { namesWithoutTotals, removeLines } from "./removed-lines.ts";
import { cellsWithOldName } from "./renamed-entries.ts";
import { renameSheets } from "./renamed-sheet.ts";
import { listsWithoutNewRows } from "./repeated-lists.ts";
import { resultsOfOtherOrder } from "./results-by-order.ts";
import { withResults } from "./results-of-formulas.ts";
import { withRoomInMerged } from "./room-in-merged.ts";
import { widerColumns, withRoomForTexts, withRowsLikeOthers } from "./row-heights.ts";
import {
  formulasThatCount,
  newRowsCounted,
  type Place,
  placesAfter,
  rowsTakenFromOthers,
} from "./rows-counted.ts";
import { leftByRewrittenRows } from "./rows-rewritten.ts";
import { refuseUnseenRows } from "./rows-seen.ts";
import { type Change, isFormula, rangesOf, Sheet } from "./sheet-changes.ts";
import {
  cellName,
  columnNumber,
  edited,
  type Insertion,
  isReversedSheet,
  type SheetCell,
  scanSheet,
  sheetParts,
  textsInCommon,
  withoutResults,
  wordsOf,
} from "./sheet-text.ts";
import { refusePartedLists, sortRows } from "./sorted-rows.ts";
import { sumsOneByOne } from "./sums-one-by-one.ts";
import { fitTables } from "./table-headers.ts";
import { chartsEmptied, tablesCut } from "./taken-along.ts";
import { textsThatLookAlike } from "./texts-alike.ts";
import { textsInCharts } from "./texts-in-charts.ts";
import { withTextsLikeOthers } from "./texts-like-others.ts";
import {
  asRemark,
  asRemarkFromRight,
  numbersTurned,
  readRemarksInOrder,
  textsOfCells,
  writeAsTyped,
} from "./texts-of-cells.ts";
import { withSheetsApart } from "./through-sheets.ts";
import { datesTooEarly } from "./times.ts";
import { refuseUnclearPlaces } from "./unclear-places.ts";
import { dropUnreadWorkbooks } from "./unread-workbooks.ts";
import { emptyUnusedTexts } from "./unused-texts.ts";

/**
 * Bounds each answer that `listed` makes. With 53 entries under `formulasEndingAbove`, the first
 * 50 are given, and `moreEndingAbove` says 3.
 */
const MAX_LISTED = 50;
/**
 * Finds a formula element with or without a prefix, such as `<f>`, `<x:f t="shared">` or `<f/>`.
 * The character wanted after the "f" keeps longer names such as `<formula1>` out.
 */
const FORMULA = /<(?:[\w.-]+:)?f[\s/>]/;

type Given = z.infer<typeof changesSchema>;
type Parts = Map<string, string>;
type Requests = ReturnType<typeof requestsBySheet>;

const textsWritten = (requests: Requests): string[] =>
  [...requests.values()].flatMap(({ changes }) =>
    changes.flatMap(({ value }) => (typeof value === "string" && !isFormula(value) ? value : [])),
  );
type NewColumn = SheetRequest["newColumns"][number];
type RowsTaken = Awaited<ReturnType<typeof rowsTakenFromOthers>>;

/**
 * What the ways of changing a workbook need of the time before: the bytes of the file as read,
 * since the opened package is changed in place and cannot tell how it was.
 */
interface Before {
  readonly content: Uint8Array;
  readonly env: Environment;
}

/** Puts values into a workbook and leaves all else in it as it is: charts, formats, pivot tables, macros. */
export const setCells = officeCommand(["FILE.xlsx CELLS.json [OUTPUT.xlsx]"], async (call) => {
  const source = call.input(".xlsx", ".xlsm");
  const given = await readJson(call.input(), changesSchema);
  // Without a further word in the command, the result goes over the source.
  const output = call.wordsLeft ? call.outputOf(source, extensionOf(source)) : source;
  const content = await readFile(source);
  const workbook = await OfficePackage.open(content, source);
  const parts = await sheetParts(workbook);
  // Stands before the first edit and throws if rows have to be shown again, so nothing is half
  // done then.
  await refuseUnseenRows(call, { file: source, content }, workbook, parts, given);
  const named = new Set(areasNamed(given, [...parts.keys()]).map(({ sheet }) => sheet));
  // Has to come before `addSheets`, which already changes the package and `parts`.
  const figures = await figuresBefore(content, workbook, parts, named);
  const sheets = await addSheets(workbook, parts, given);
  const removals = removalsIn(given, [...parts.keys()]);
  const sortings = sortingsIn(given, [...parts.keys()]);
  // Stays empty when `changeAll` runs, since that happens without removals and sortings alone. So
  // `inLockedSheets` in the answer below does not overwrite the one that `changeAll` gives.
  const rearranged = new Set([...removals, ...sortings].map(({ sheet }) => sheet));
  const locked: string[] = [];
  for (const sheet of rearranged)
    if (isLockedSheet(await workbook.text(parts.get(sheet) ?? ""))) locked.push(sheet);
  // Those that are sorted are shown after that.
  const former = sortings.length ? {} : await formerRows(workbook, parts, given);
  const before = { content, env: call.env };
  // One way is taken for a request. Removals and sortings leave `sheets` aside, while `changeAll`
  // works on what `addSheets` has left to do.
  const done = await withSheetsApart(workbook, () =>
    removals.length
      ? removeAll(workbook, parts, removals, Object.keys(given).length, before)
      : sortings.length
        ? sortAll(workbook, parts, sortings, before)
        : changeAll(workbook, parts, sheets, before),
  );
  const arranged = await arrangeSheets(workbook, parts, given);
  const moved = linksToMove(given);
  const folders = [path.dirname(output), path.dirname(source), call.cwd];
  await moveLinks(workbook, parts, moved, folders);
  const linked = await linkNamedWorkbooks(workbook, parts, folders);
  // Once links lead to another workbook, results stored beside formulas may come from the former
  // one. They are dropped in all sheets, not just in those with a link, since other formulas may
  // build on them.
  if (moved.length)
    for (const part of parts.values())
      workbook.write(part, withoutResults(await workbook.text(part), { keepsErrors: true }));
  // From here on the package is made ready for saving. What is still to be changed in it has to
  // come before `save`, as the bytes are fixed then.
  await askToCompute(workbook);
  await emptyUnusedTexts(workbook);
  const links = await dropUnreadWorkbooks(workbook);
  await keepLastFigures(workbook, source);
  const changed = await workbook.save();
  const written = await writeChanged(output, changed, { file: source, content });
  // Comes after the write, so that figures of a file that could not be written are not kept.
  await keepFigures(changed, figures);
  return {
    ...written,
    ...done,
    ...arranged,
    ...(moved.length && { linksMoved: moved.length, recalcNeeded: true }),
    ...linked,
    ...links,
    ...(locked.length && { inLockedSheets: locked }),
    ...former,
    ...(output !== source && (await propertiesOf(workbook))),
  };
});

/** Answers what is asked beside that, which sheets are new, and what was copied. */
async function addSheets(workbook: OfficePackage, parts: Parts, given: Given) {
  // Collects what is left for `changeAll`: requests for present sheets as they came, and the
  // values of new sheets as if asked for at their A1. Copies are finished here and leave no entry.
  const asked: Given = {};
  const added = new Set<string>();
  const copies: [from: string, name: string][] = [];
  /** The sheet that a copy goes back to, and the last copy of that one: March follows February, whichever it is made of. */
  const [firsts, lasts] = [new Map<string, string>(), new Map<string, string>()];
  const hasNew = Object.values(given).some(isNewSheet);
  // Read before the loop adds a sheet, so that new sheets are dressed like those that were there
  // and not like each other. Without a new sheet none is read.
  const others = await Promise.all([...(hasNew ? parts.values() : [])].map((part) => workbook.text(part)));
  for (const [place, value] of Object.entries(given))
    if (isNewSheet(value)) {
      const part = await addSheet(workbook, place);
      await dressLike(workbook, part, changesOf(value.newSheet, 1, 1), others);
      parts.set(place, part);
      added.add(place);
      asked[`${place}!A1`] = value.newSheet;
    } else if (isCopy(value)) {
      const from = sheetNamed(value.copyOf, [...parts.keys()]);
      // With February copied from January, `firsts` leads from February to January, and `lasts`
      // from January to February. March then finds February as the last copy, whether it is made
      // of January or of February, since both lead to January.
      const first = firsts.get(from) ?? from;
      parts.set(place, await copySheet(workbook, parts, from, place, lasts.get(first)));
      firsts.set(place, first);
      lasts.set(first, place);
      copies.push([from, place]);
    } else asked[place] = value;
  return { asked, added, copies };
}

/**
 * Takes the lines out and answers which tables, charts, names and formulas that touches. `removed`
 * is the number of entries in the request, not of lines.
 */
async function removeAll(
  workbook: OfficePackage,
  parts: Parts,
  removals: Parameters<typeof removeLines>[2],
  removed: number,
  { content, env }: Before,
) {
  // These four look at the workbook while the lines are still there. Afterwards nothing in it
  // would tell which formulas, tables or charts had read them.
  const alone = await namesWithoutTotals(workbook, parts, removals);
  const counting = await formulasThatCount(workbook, removals);
  const cut = await tablesCut(workbook, parts, removals);
  const emptied = await chartsEmptied(workbook, removals);
  await removeLines(workbook, parts, removals);
  const charts: string[] = [];
  // Asked after the removal, so that the answer names the place where the chart is now.
  for (const chart of emptied) charts.push(await placeOfChart(workbook, parts, chart));
  // `placesAfter` leads from a cell's former place to its present one, so that the file as read
  // can be compared with the changed workbook although the rows have moved.
  const fromOthers = await rowsTakenFromOthers(
    counting,
    { content, placeAfter: placesAfter(removals) },
    workbook,
    env,
  );
  for (const part of parts.values())
    workbook.write(part, withoutResults(await workbook.text(part), { keepsErrors: true }));
  // Neighbouring lines that are removed together close up at one place, and the set keeps that
  // place once. The count is 0, since no line is put in there.
  const places = removals.flatMap((removal) => {
    const { sheet, isColumn = false, gone } = removal;
    const joints = new Set(gone.map((line) => lineAfter(removal, line)));
    return [...joints].map((at) => ({ sheet, isColumn, at, count: 0 }));
  });
  return {
    ...{ removed, recalcNeeded: true },
    ...listed("tablesCut", cut),
    ...(charts.length && { chartsEmptied: charts }),
    ...(alone.length && { namesWithoutTotals: listedCells(alone) }),
    ...(await readingElsewhere(workbook, parts, places, fromOthers)),
  };
}

/**
 * Sorts block after block and answers which formulas now read other cells or would give another
 * result. The answers of several sortings are merged by key, so a later one wins where keys are
 * equal.
 */
async function sortAll(
  workbook: OfficePackage,
  parts: Parts,
  sortings: readonly Sorting[],
  { content, env }: Before,
) {
  // Noted before the rows move, as for removals, to be compared with the sorted workbook further
  // down.
  const counting = await formulasThatCount(workbook, sortings);
  const sorted: Awaited<ReturnType<typeof sortRows>>[] = [];
  for (const sorting of sortings) sorted.push(await sortRows(workbook, parts, sorting));
  const blocks = sorted.map(({ block }) => block);
  // May refuse although the rows are already sorted in the package: nothing has been saved by
  // then, so the file stays as it was.
  await refusePartedLists(workbook, parts, blocks);
  const ofOtherOrder = await resultsOfOtherOrder(content, workbook, blocks, env);
  // Those beside the rows are among the results of another order.
  const rowsOf = ({ sheet, column }: Place) =>
    blocks.find(
      (one) => one.sheet === sheet.toLowerCase() && one.fromColumn <= column && column <= one.toColumn,
    )?.newRows;
  // Formulas are compared only if they have a cell in a row that was moved. A place outside the
  // sorted columns keeps its row, as does one whose row is not in `newRows`.
  const fromOthers = await rowsTakenFromOthers(
    counting.filter(({ cells }) => cells.some((cell) => rowsOf(cell)?.has(cell.row))),
    { content, placeAfter: (place) => ({ ...place, row: rowsOf(place)?.get(place.row) ?? place.row }) },
    workbook,
    env,
  );
  for (const part of parts.values())
    workbook.write(part, withoutResults(await workbook.text(part), { keepsErrors: true }));
  // A sorted block counts as a change at its first row with no line put in, which is the form that
  // `formulasReadingElsewhere` takes.
  const places = sortings.map(({ sheet, rows }) => ({ sheet, at: rows[0], count: 0 }));
  const sortedAsText = Object.assign({}, ...sorted.map(({ asText }) => asText));
  return {
    rowsSorted: sorted.reduce((sum, { count }) => sum + count, 0),
    firstAndLast: Object.assign({}, ...sorted.map(({ firstAndLast }) => firstAndLast)),
    formerFirstAndLast: Object.assign({}, ...sorted.map(({ formerFirstAndLast }) => formerFirstAndLast)),
    leftInPlace: Object.assign({}, ...sorted.map(({ leftInPlace }) => leftInPlace)),
    ...(Object.keys(sortedAsText).length && { sortedAsText }),
    recalcNeeded: true,
    ...listed("formulasNowReadingOtherCells", [
      ...(await formulasReadingElsewhere(workbook, parts, places)),
      ...fromOthers,
    ]),
    ...listed("resultsOfOtherOrder", ofOtherOrder),
  };
}

/**
 * Shared by removals and changes. The formulas found by their places come first, then those that
 * `rowsTakenFromOthers` found, so the latter are cut first where the list is too long.
 */
async function readingElsewhere(
  workbook: OfficePackage,
  parts: Parts,
  changed: readonly Insertion[],
  fromOthers: RowsTaken,
) {
  const elsewhere = await formulasReadingElsewhere(workbook, parts, changed);
  return {
    ...listed("formulasNowReadingOtherCells", [...elsewhere, ...fromOthers]),
    ...listed("listsNoLongerPaired", await formulasPartedByLines(workbook, parts, changed)),
  };
}

/**
 * Makes room, completes the changes, writes them, lets ranges grow, and then adds charts, looks
 * and comments. The requests are changed on the way: `changes` gets continued formulas and texts
 * in their final form, and later steps read that state. So a step that needs what was literally
 * asked has to run early, and one that needs what stands in the sheet has to run after
 * `writeValues`.
 */
async function changeAll(
  workbook: OfficePackage,
  parts: Parts,
  { asked, added, copies }: Awaited<ReturnType<typeof addSheets>>,
  { content, env }: Before,
) {
  // The names are looked up now, while the renaming waits until the edits to the sheets are done,
  // since `parts` and `requests` go by the former names.
  const names = Object.entries(asked).flatMap(([name, given]) =>
    isRename(given) ? [[sheetNamed(name, [...parts.keys()]), given.rename] as const] : [],
  );
  const requests = requestsBySheet(asked, [...parts.keys()]);
  const newColumns = [...requests.values()].flatMap((request) => request.newColumns);
  const styles = await CellStyles.of(workbook);
  const ofRequests = new Map([...parts].filter(([sheet]) => requests.has(sheet)));
  // How the sheets print is noted before rows and columns are put in, for `keepOnePageWide` to
  // compare with after the growth.
  const prints = await printsOf(workbook, ofRequests);
  const newLines = [...[...requests.values()].flatMap(({ insertions }) => insertions), ...newColumns];
  // Needs the sheets without the new lines. The comparison follows right after `makeRoom` and
  // before values are written, so that what differs comes from the lines put in.
  const counting = await formulasThatCount(workbook, newLines);
  await makeRoom(workbook, parts, requests, newColumns, styles);
  const fromOthers = await rowsTakenFromOthers(
    counting,
    { content, placeAfter: placesAfter(newLines) },
    workbook,
    env,
  );
  const chartsGone = [...requests.values()].flatMap((request) => request.chartsGone);
  await removeCharts(workbook, parts, chartsGone);
  // Counted before `continueColumns` and `placesLike` add cells of their own, so `set` tells how
  // many were asked for. It is 0 for a request with charts, looks or comments alone, and much
  // below is then skipped.
  const count = [...requests.values()].reduce((sum, { changes }) => sum + changes.length, 0);
  const { filledRight, goingOn, unclear } = await continueColumns(workbook, parts, requests, newColumns);
  for (const [sheet, request] of requests)
    for (const [column, { like }] of request.looks) {
      if (newColumns.some((one) => one.sheet === sheet && one.start === column)) continue;
      const given = request.changes.filter((one) => one.column === column);
      // A look given to a column that was there before may bring cells with it. They join the
      // changes, so that they are written and checked like the others. New columns have been
      // completed in `continueColumns`.
      const places = placesLike(await workbook.text(parts.get(sheet) ?? ""), column, like, given);
      request.changes = [...request.changes, ...places];
    }
  const datesAmongTexts: [string, string][] = [];
  for (const [sheet, request] of requests) {
    const part = parts.get(sheet) ?? "";
    const { changes, unlike } = await withTextsLikeOthers(workbook, part, request.changes, styles);
    request.changes = changes;
    for (const [cell, text] of unlike) datesAmongTexts.push([`${sheet}!${cell}`, text]);
  }
  const wanted = new Map([...requests].map(([sheet, request]) => [sheet, request.changes]));
  for (const [sheet, told] of await withResults(workbook, parts, wanted, styles))
    (requests.get(sheet) as SheetRequest).changes = told;
  // The sheets with their new lines but without the new values. The steps below tell by it what
  // was in a cell before, at the same place as now, which the file as read could not give after
  // lines were put in.
  const before = new Map<string, string>();
  for (const [sheet, part] of count ? parts : []) before.set(sheet, await workbook.text(part));
  // A chart alone changes no result.
  const written = await writeValues(workbook, before, count ? parts : new Map(), requests, styles, added);
  for (const sheet of added)
    await holdHeader(workbook, parts.get(sheet) ?? "", sheet, requests.get(sheet)?.changes ?? []);
  const values = [...requests.values()].flatMap((request) => request.changes.map(({ value }) => value));
  await writeAsTyped(workbook, values);
  // Nothing on a new sheet was there before to grow, or to stop short of what is new.
  const onOlder = new Map([...requests].filter(([sheet]) => !added.has(sheet)));
  const cells = await newCellsAmong(workbook, parts, written.newValues, onOlder, newColumns);
  const grown = await growAll(workbook, parts, onOlder, newColumns, cells, styles);
  // Comes after the growth, since wider columns and continued ranges may change how many pages a
  // sheet takes.
  const onPaper = await keepOnePageWide(workbook, ofRequests, prints);
  const pivotsRefreshed = count ? await refreshPivots(workbook, cells.isNew) : 0;
  const changes = new Map([...onOlder].map(([sheet, request]) => [sheet, request.changes]));
  const filters = await filtersToApply(workbook, parts, changes, cells.isNew);
  const rowsPutIn = [...requests.values()].flatMap(({ insertions }) => insertions);
  const beginningBelow = await formulasBeginningBelow(workbook, parts, rowsPutIn, cells.isNew);
  const counted = await newRowsCounted(workbook, written.filledDown);
  // Several searches may find the same place, and the set names it once.
  const toCheck = [...new Set([...unclear, ...written.unclear, ...placesOf(beginningBelow), ...counted])];
  const summaries = await summariesByCode(workbook, parts, before, changes, cells.isWritten);
  // Takes the sections that `writeValues` has noted and the summaries by code. `formulasLeft`
  // needs the result, to leave out the totals that are complete.
  const sections = await newSections(workbook, parts, changes, cells.isWritten, written.sections, summaries);
  const left = await formulasLeft(
    workbook,
    parts,
    onOlder,
    newColumns,
    grown,
    cells,
    goingOn,
    sections,
    fromOthers,
    env,
  );
  // Read for one question, whether there is a formula in some sheet. The list is empty if no value
  // was set, and the answer then asks for no computing.
  const changed = await Promise.all((count ? [...parts.values()] : []).map((part) => workbook.text(part)));
  const between: [string, string][] = [];
  for (const copy of copies)
    for (const found of await formulasBetween(workbook, parts, copy)) between.push(found);
  const charts = [...requests.values()].flatMap((request) => request.charts);
  const chartsToMove: [string, string][] = [];
  const pagesTurned = new Set(onPaper.pagesTurned);
  for (const chart of charts) {
    const { better, isAcross } = await addChart(workbook, parts, chart, styles);
    const { sheet, column, row } = chart.place;
    // Compared with how the sheet printed before the request. With several charts on a sheet the
    // last one decides: it puts the sheet on the list if its page now lies across and did not
    // before, and takes it off otherwise.
    if (isAcross && !prints.get(sheet)?.isAcross) pagesTurned.add(sheet);
    else pagesTurned.delete(sheet);
    if (better) chartsToMove.push([`${sheet}!${cellName(column, row)}`, `${sheet}!${better}`]);
  }
  const underCharts = await placesOfCharts(
    workbook,
    parts,
    charts.map(({ place }) => place.sheet),
  );
  let looksChanged = 0;
  const coloursCovered: [string, string][] = [];
  for (const [sheet, { areas, looks, changes: ofSheet }] of requests) {
    const part = parts.get(sheet) ?? "";
    for (const look of looks) {
      if (newColumns.some((one) => one.sheet === sheet && one.start === look[0])) continue;
      // The rows with a change in this column are handed over, so that the column's look can
      // regard them. A title is carried over it only if there are such rows.
      const rows = ofSheet.flatMap(({ column, row }) => (column === look[0] ? row : []));
      const dressed = dressColumn(await workbook.text(part), look, new Set(rows), styles);
      workbook.write(part, rows.length ? withTitleOver(dressed.xml, look[0]) : dressed.xml);
      looksChanged += dressed.count;
    }
    const dressed = await dressCells(workbook, part, areas, ofSheet, styles);
    looksChanged += dressed.count;
    for (const [cell, colour] of dressed.covered) coloursCovered.push([`${sheet}!${cell}`, colour]);
  }
  const coloursToCheck: [string, string | null][] = [];
  for (const [sheet, { changes: ofSheet }] of count ? onOlder : []) {
    const [part, old] = [parts.get(sheet) ?? "", before.get(sheet) ?? ""];
    for (const [cell, colour] of await coloursOfOtherValues(workbook, part, old, ofSheet, styles))
      coloursToCheck.push([`${sheet}!${cell}`, colour]);
  }
  for (const column of newColumns) {
    const part = parts.get(column.sheet) ?? "";
    const own = requests.get(column.sheet)?.changes.filter((one) => one.column === column.start) ?? [];
    // A cell that is given null or an empty text counts as unfilled, so a merged head may reach
    // over it.
    const filled = new Set(own.flatMap(({ row, value }) => (value === null || value === "" ? [] : row)));
    workbook.write(part, withHeadsMerged(await workbook.text(part), column, filled));
  }
  const commentsRemoved: [string, string][] = [];
  const commentsReplaced: [string, string][] = [];
  // Removing comes before adding: if both are asked for in one cell, the new comment stays, while
  // the other order would take it away again.
  for (const [sheet, { commentsGone }] of requests)
    for (const [cell, text] of await removeComments(workbook, parts, sheet, commentsGone))
      commentsRemoved.push([`${sheet}!${cell}`, text]);
  for (const [sheet, { comments }] of requests)
    for (const [cell, former] of await addComments(workbook, parts.get(sheet) ?? "", comments))
      commentsReplaced.push([`${sheet}!${cell}`, former]);
  const copied = copies.map(([, name]) => name);
  const remarks = await commentsLeft(workbook, parts, before, requests, copied);
  const isToCompute = changed.some((xml) => FORMULA.test(xml));
  // Charts keep figures of their own beside the cells. They are renewed here only if no sheet has
  // a formula, since results are otherwise unknown until Excel has computed.
  if (count && !isToCompute) await renewFigures(workbook, parts);
  // Stands behind the steps that look sheets up by name, since these use the former one. The
  // places in the answer have the former names too.
  const oldNameInTexts = names.length ? await renameSheets(workbook, names) : [];
  return {
    set: count,
    ...(isToCompute && { recalcNeeded: true }),
    ...(chartsGone.length && { chartsRemoved: chartsGone.length }),
    ...(charts.length && { chartsAdded: charts.length, ...underCharts }),
    ...listed("chartsToMove", chartsToMove),
    ...(looksChanged && { looksChanged }),
    ...(pagesTurned.size && { pagesTurned: [...pagesTurned] }),
    ...(onPaper.smallPrint && { smallPrint: onPaper.smallPrint }),
    ...listed("coloursCovered", coloursCovered),
    ...listed("commentsRemoved", commentsRemoved),
    ...listed("commentsReplaced", commentsReplaced),
    ...listed("commentsLeft", remarks),
    ...listed("coloursToCheck", coloursToCheck),
    // What a formula gives is known after that.
    ...(charts.length && !isToCompute && (await textsInCharts(workbook, parts))),
    ...listed("formulasBetweenSheets", between),
    ...(names.length && { sheetsRenamed: names.length }),
    ...(oldNameInTexts.length && { oldNameInTexts: listedCells(oldNameInTexts) }),
    ...(names.length && workbook.has("xl/vbaProject.bin") && { macrosMayNeedTheOldName: true }),
    ...(written.filledDown.length && { formulasFilledDown: written.filledDown }),
    ...listed("totalsWithoutNewSubtotal", formulasOf(sections.lacking)),
    ...listed("codesWithoutSum", codesLacking(summaries)),
    ...(toCheck.length && { formulasToCheck: listedCells(toCheck) }),
    ...listed("listsWithoutNewRows", await listsWithoutNewRows(workbook, parts, before, changes)),
    ...listed("cellsWithOldName", await cellsWithOldName(workbook, parts, before, changes)),
    ...(filledRight.length && { formulasFilledRight: filledRight }),
    ...(written.formulasReplaced.length && listed("formulasReplaced", formulasReplaced(before, requests))),
    ...(written.unitsToCheck.length && { unitsToCheck: listedCells(written.unitsToCheck) }),
    ...(written.datesAsText.length && { datesAsText: listedCells(written.datesAsText) }),
    ...listed("datesAmongTexts", datesAmongTexts),
    ...(written.figuresAsText.length && { figuresAsText: listedCells(written.figuresAsText) }),
    ...datesTooEarly(written.datesTooEarly),
    ...(await numbersTurned(workbook, requests)),
    ...(await numbersWithBlanks(textsWritten(requests), () => textsOfCells(workbook))),
    ...(count && (await textsThatLookAlike(workbook))),
    ...(await leftByRewrittenRows(workbook, parts, before, changes)),
    ...(written.figuresTooWide.length && { figuresTooWide: listedCells(written.figuresTooWide) }),
    ...(written.figuresRounded.length && { figuresRounded: listedCells(written.figuresRounded) }),
    ...(written.inLockedSheets.length && { inLockedSheets: listedCells(written.inLockedSheets) }),
    ...(written.textsCutOff.length && { textsCutOff: listedCells(written.textsCutOff) }),
    ...(grown.charts && { chartsGrown: grown.charts }),
    ...listed("chartsNotGrown", grown.chartsLeft),
    ...listed("mergedCellsGrown", written.mergedCellsGrown),
    ...listed("columnsWithoutGroup", written.withoutGroup),
    ...listed("namesGrown", grown.names.grown),
    ...listed("choicesGrown", grown.choices),
    ...left,
    ...(filters.length && { filtersToApplyAgain: filters }),
    ...(pivotsRefreshed && { pivotsRefreshedWhenExcelOpensIt: pivotsRefreshed }),
  };
}

/** What has to be written to have back the formulas that values took the place of. `before` has the sheets as they were. */
const formulasReplaced = (before: ReadonlyMap<string, string>, requests: Requests) =>
  [...requests].flatMap(([sheet, { changes }]) => {
    // All formulas of the sheet are collected, not just the replaced ones: a shared formula is
    // written out in one cell, and the others merely refer to it, so their text cannot be had from
    // themselves.
    const cells: SheetCell[] = [];
    scanSheet(before.get(sheet) ?? "", { cell: (cell) => void (cell.formula && cells.push(cell)) });
    const formulas = new SheetFormulas(cells);
    // A cell that is given a formula again is not among them. One that is emptied is, since null
    // is no formula.
    const given = new Set(
      changes.flatMap(({ column, row, value }) => (isFormula(value) ? [] : cellName(column, row))),
    );
    const replaced = cells.filter(({ column, row }) => given.has(cellName(column, row)));
    return formulasByPlace(
      sheet,
      replaced.map((cell) => ({ ...cell, text: formulas.textOf(cell) ?? wordsOf(cell.formula) })),
    );
  });

/** Puts in the new rows and columns, still empty. */
async function makeRoom(
  workbook: OfficePackage,
  parts: Parts,
  requests: Requests,
  newColumns: readonly NewColumn[],
  styles: CellStyles,
): Promise<void> {
  // All sheets are checked before the first line is put in, while the places in the request still
  // fit the sheets. A refusal then comes before any row has moved.
  for (const [sheet, request] of requests) {
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const { lists } = request;
    if (lists.some(({ values = [] }) => values.length > 1)) refuseOverTotals(xml, lists);
    refuseUnclearPlaces(xml, request);
  }
  // The text is read anew for each insertion, since the one before may have moved its rows.
  // `isFirst` and `isPart` are judged from the neighbours, so this has to happen before the empty
  // lines stand between them. They stay on the insertion, where `writeValues` reads `isFirst`
  // later.
  for (const insertion of [...requests.values()].flatMap(({ insertions }) => insertions)) {
    const xml = await workbook.text(parts.get(insertion.sheet) ?? "");
    insertion.isFirst = areFirst(xml, insertion.at);
    insertion.isPart = partsBeside(xml, insertion, styles);
    await leaveSectionsApart(workbook, xml, insertion);
    await insertLines(workbook, parts, insertion);
  }
  for (const column of newColumns) {
    const { sheet, at, start } = column;
    // Right behind the names stand numbers of clients more often than a month.
    const xml = await workbook.text(parts.get(sheet) ?? "");
    // A column counts as first only if it is to be in the sums and stands beside the names.
    // `isFirst` decides further down whether its neighbour is the column on the right or the one
    // on the left.
    column.isFirst = column.inSums === true && isBesideNames(xml, at);
    column.isPart = partsBeside(xml, column, styles);
    const given = requests.get(sheet)?.changes.filter((one) => one.column === start) ?? [];
    // Looked for before the column is put in. `continueColumns` takes its look from there, and
    // `newCellsAmong` compares with it where ranges begin.
    column.kin = columnOfItsKind(xml, column, given);
    // The function gives the text meant for a row of the new column, or an empty one where none
    // was given, since the column itself is still empty at this moment.
    await insertLines(workbook, parts, column, (row) =>
      String(given.find((one) => one.row === row)?.value ?? ""),
    );
  }
}

/** Adds to the requests what each new column has of the one beside it. */
async function continueColumns(
  workbook: OfficePackage,
  parts: Parts,
  requests: Requests,
  newColumns: readonly NewColumn[],
) {
  const [filledRight, unclear]: [string[], string[]] = [[], []];
  /** The cells whose formula goes on in a new column beside them, or will once it has its own. */
  const goingOn = new Set<string>();
  const sheets = new Map<string, string>();
  // Read once for all new columns, after room has been made. Continued formulas are collected in
  // the requests and not written yet, so the texts stay true during the loop.
  for (const [sheet, part] of newColumns.length ? parts : []) sheets.set(sheet, await workbook.text(part));
  const asked = new Map([...requests].map(([sheet, { changes }]) => [sheet, changes]));
  const texts = newColumns.length ? await textsInCommon(workbook) : [];
  const entries = entriesOf(sheets, (sheet) => asked.get(sheet) ?? [], texts, true);
  for (const { sheet, start: at, isFirst, kin } of newColumns) {
    const request = requests.get(sheet) as SheetRequest;
    const given = new Map(
      request.changes.filter(({ column }) => column === at).map(({ row, value }) => [row, value]),
    );
    const column = { sheet, at, count: 1, isFirst };
    const found = columnContinued(sheets.get(sheet) ?? "", sheet, column, given, entries);
    const { continued } = found;
    // A long sheet has more than `push` takes at once.
    const isEmpty = ({ column, value }: Change) => column === at && value === null;
    // Nulls given for the new column are dropped here, as its cells are empty anyway, and the
    // continued cells take their place. `given` was made before and still has them, so
    // `columnContinued` knows of those rows.
    request.changes = [...request.changes.filter((change) => !isEmpty(change)), ...continued];
    const filled = continued.filter(({ value }) => value !== null);
    for (const name of rangesOf(filled)) filledRight.push(`${sheet}!${name}`);
    for (const name of rangesOf(found.unclear)) unclear.push(`${sheet}!${name}`);
    // The neighbour is the column on the left, or on the right for a first one: for a column put
    // in at E, row 7, that is D7, or F7 if it is first. `formulasLeft` hands these places on to
    // the searches for formulas beside the new column.
    for (const { row } of [...filled, ...found.unclear])
      goingOn.add(`${sheet}!${cellName(isFirst ? at + 1 : at - 1, row)}`);
    // A look that was asked for stays. Otherwise the column is dressed like its kin, or like its
    // neighbour if it has none.
    if (!request.looks.has(at)) request.looks.set(at, { like: kin ?? (isFirst ? at + 1 : at - 1) });
  }
  const putIn = newColumns.map(({ sheet, start: at }) => ({ sheet, at, count: 1 }));
  return {
    filledRight,
    goingOn,
    unclear: [...unclear, ...placesOf(cellsLackingNewLines(sheets, putIn, entries))],
  };
}

/**
 * Names of lists that `writeValues` gathers over all sheets. Each has to be a key of what
 * `changed` gives for one sheet, or be added to it there, since the loop reads it by this name.
 */
type Told =
  | "filledDown"
  | "formulasReplaced"
  | "unclear"
  | "unitsToCheck"
  | "datesAsText"
  | "figuresAsText"
  | "datesTooEarly"
  | "figuresTooWide"
  | "figuresRounded"
  | "inLockedSheets"
  | "textsCutOff";

/**
 * Writes the changes of each sheet in one go and gathers what is to be told, with the sheet's name
 * before each place. `before` has the same sheets without the values. With no parts it writes
 * nothing, and the lists come back empty.
 */
async function writeValues(
  workbook: OfficePackage,
  before: ReadonlyMap<string, string>,
  parts: ReadonlyMap<string, string>,
  requests: Requests,
  styles: CellStyles,
  added: ReadonlySet<string>,
) {
  const newValues = new Set<string>();
  const sections = new Map<string, readonly HeadedRows[]>();
  const told: Record<Told, string[]> = {
    filledDown: [],
    formulasReplaced: [],
    unclear: [],
    unitsToCheck: [],
    datesAsText: [],
    figuresAsText: [],
    datesTooEarly: [],
    figuresTooWide: [],
    figuresRounded: [],
    inLockedSheets: [],
    textsCutOff: [],
  };
  const [mergedCellsGrown, withoutGroup]: [[string, string][], [string, string][]] = [[], []];
  const shared = parts.size ? await textsInCommon(workbook) : [];
  const entries = entriesOf(before, (sheet) => requests.get(sheet)?.changes ?? [], shared);
  for (const [sheet, part] of parts) {
    const xml = await workbook.text(part);
    const wanted = requests.get(sheet);
    // A sheet without changes is written as well, since its formulas may read cells of another
    // sheet that has some. Their stored results are dropped, apart from errors.
    if (!wanted) {
      workbook.write(part, withoutResults(xml, { keepsErrors: true }));
      continue;
    }
    wanted.changes = withoutNamesOfGroups(xml, wanted.changes, shared);
    const asWritten = isReversedSheet(xml) ? asRemarkFromRight : asRemark;
    wanted.changes = wanted.changes.map((change) =>
      typeof change.value === "string" && !isFormula(change.value)
        ? { ...change, value: asWritten(change.value) }
        : change,
    );
    // Leads from each row put in to the first row behind its insertion: three values from row 10
    // on give 10, 11 and 12, and each of them leads to 13.
    const rowsAfter = (insertions: SheetRequest["insertions"]) =>
      new Map(
        insertions.flatMap(({ values, start }) =>
          values.map((_, index) => [start + index, start + values.length] as const),
        ),
      );
    const firstRows = rowsAfter(wanted.insertions.filter(({ isFirst }) => isFirst));
    const ofAll = rowsAfter(wanted.insertions);
    const { changes, looks } = wanted;
    const done = new Sheet(xml, sheet, styles, changes, looks, firstRows, ofAll, entries).changed();
    // Needs both texts: the written one to change, and the one before to see which rows had no
    // cells yet.
    const grouped = withNewLinesInGroups(done.xml, xml, wanted, shared);
    for (const [cells, text] of grouped.grown) mergedCellsGrown.push([`${sheet}!${cells}`, text]);
    for (const [cell, text] of grouped.without) withoutGroup.push([`${sheet}!${cell}`, text]);
    // From here each step takes the text that the last one gave. Columns are widened before rows
    // get their height, since the width decides on how many lines a text takes.
    const wide = edited(grouped.xml, widerColumns(grouped.xml, done.columnsToWiden));
    const withTitles = withRoomInMerged(wide, done.texts, styles);
    const roomy = withRoomForTexts(withTitles, done.texts, styles, (column) => wanted.looks.has(column));
    // On an added sheet no value counts as new, so what is asked later about new cells passes it
    // by: nothing there was waiting to grow.
    const free = added.has(sheet) ? [] : done.newValues;
    const even = withRowsLikeOthers(roomy, xml, wanted.changes, styles, shared);
    const fitted = withRoomInUsualColumns(even, xml, done.texts, styles);
    const besideNew = withRoomBesideNew(fitted, free, wanted.changes, styles, shared);
    const whole = readRemarksInOrder(besideNew, wanted.changes, styles);
    workbook.write(part, withoutResults(whole, { keepsErrors: true }));
    if (done.sections.length)
      sections.set(sheet, await judgedSections(workbook, xml, done.sections, wanted.changes));
    for (const name of free) newValues.add(`${sheet}!${name}`);
    // Texts are measured in the finished sheet, after all the room that was made for them. Locked
    // cells are looked up in the sheet as it was before the values.
    const all = {
      ...done,
      textsCutOff: textsCutOff(whole, done.texts, styles),
      inLockedSheets: lockedAmong(xml, wanted.changes, styles),
    };
    for (const kind of Object.keys(told) as Told[])
      for (const name of all[kind]) told[kind].push(`${sheet}!${name}`);
  }
  // The insertions in the form that `cellsLackingNewLines` takes, with as many lines as there were
  // values. It runs after the loop, since it compares across sheets.
  const putIn = [...requests.values()].flatMap(({ insertions }) =>
    insertions.map(({ sheet, start, values }) => ({ sheet, at: start, count: values.length })),
  );
  told.unclear.push(...placesOf(cellsLackingNewLines(before, putIn, entries)));
  return { newValues, sections, mergedCellsGrown, withoutGroup, ...told };
}

/** Those that were put in, and rows right below a list. A form's empty row has cells of its own. */
function withNewLinesInGroups(
  xml: string,
  before: string,
  { changes, newColumns }: SheetRequest,
  shared: readonly string[],
) {
  // With new columns, the groups are continued to the right by these alone, and rows are not
  // looked at.
  if (newColumns.length)
    return withLinesInGroups(xml, new Set(newColumns.map(({ start }) => start)), true, shared);
  // Starts from the rows that get a value and takes out those that had a cell before, even an
  // empty one. If rows 8 and 9 are written and row 9 had a cell with just a border, row 8 remains.
  const rows = new Set(changes.flatMap(({ row, value }) => (value === null ? [] : row)));
  scanSheet(before, { cell: ({ row }) => void rows.delete(row) });
  return withLinesInGroups(xml, rows, false, shared);
}

/** The cells that were empty and have a value now, as those ask for them that may take them in. */
async function newCellsAmong(
  workbook: OfficePackage,
  parts: Parts,
  newValues: ReadonlySet<string>,
  requests: Requests,
  newColumns: readonly NewColumn[],
) {
  const totals = new Map([...requests].map(([sheet, { changes }]) => [sheet, totalLines(changes)]));
  const columnAt = (sheet: string, column: number) =>
    newColumns.find((one) => one.sheet === sheet && one.start === column);
  const isWritten = finderOf(newValues);
  // Tells whether a written cell may be taken in by a range that runs down, or across if
  // `isAcross`. Going down, cells in a total row are left out. Going across, total columns and
  // those marked `isLeftOut` are, unless the range begins at or before the column's kin: with kin
  // 4, a range from column 3 takes the new column in, and one from column 6 does not.
  const isFilled: IsNew = (sheet, column, row, isAcross, from = column) => {
    const { rows, columns } = totals.get(sheet) ?? {};
    const { isLeftOut = false, kin = 0 } = columnAt(sheet, column) ?? {};
    // What shows the other quarters shows a new one.
    const isLeft = from > kin && (isLeftOut || columns?.has(column));
    return isWritten(sheet, column, row) && !(isAcross ? isLeft : rows?.has(row));
  };
  // A new column adds no row to what it crosses.
  const isInNewRow: IsNew = (sheet, column, row) => !columnAt(sheet, column) && isFilled(sheet, column, row);
  const [passedOver, leftOpen] = [new Set<string>(), new Set<string>()];
  for (const sheet of newValues.size ? requests.keys() : []) {
    // Read after the values were written, so that the gaps between old and new cells are seen as
    // they are now.
    const xml = await workbook.text(parts.get(sheet) ?? "");
    for (const name of placesPassedOver(xml, sheet, isInNewRow)) passedOver.add(`${sheet}!${name}`);
    for (const name of placesLeftOpen(xml, sheet, isInNewRow)) leftOpen.add(`${sheet}!${name}`);
  }
  // These are row numbers without their sheet, so a number in here does not tell which sheet it
  // belongs to. `isNew` has to be asked for that.
  const rows = new Set([...passedOver].map((name) => Number(/\d+$/.exec(name)?.[0])));
  // A column that is put in has a cell in each row, and brings no new one.
  for (const [sheet, { changes }] of requests)
    for (const { column, row } of changes) if (isInNewRow(sheet, column, row)) rows.add(row);
  // `finderOf` reads the names once and does not follow the sets, so both have to be full by now.
  const [isPassedOver, isLeftOpen] = [finderOf(passedOver), finderOf(leftOpen)];
  const isNew: IsNew = (sheet, column, row) =>
    isInNewRow(sheet, column, row) || isPassedOver(sheet, column, row);
  // The answers differ in how much they admit. `isWritten` takes whatever got a value; `isFilled`
  // leaves totals out; `isNew` leaves out new columns as well but adds cells that were passed
  // over; `isNewOrOpen` adds those left open; and `isNewBeside` asks across instead of down. A
  // caller has to choose by the direction its range grows in.
  return {
    isFilled,
    isWritten,
    isNew,
    isNewOrOpen: ((sheet, column, row) =>
      isNew(sheet, column, row) || isLeftOpen(sheet, column, row)) as IsNew,
    isNewBeside: ((sheet, column, row) => isFilled(sheet, column, row, true)) as IsNew,
    goingOnBelow: await tablesGoingOn(workbook, parts, newValues.size ? requests.keys() : [], isNew),
    rows,
  };
}

/** Whether a cell is among those, such as "KPI!C4". For all cells of a large sheet, writing their names would take a minute. */
function finderOf(names: Iterable<string>): IsNew {
  // Sheet, then column, then rows: "KPI!C4" is kept as 4 under 3 under "KPI". A question then
  // takes three lookups and makes no text.
  const rows = new Map<string, Map<number, Set<number>>>();
  for (const name of names) {
    // The first group reaches to the last "!", so a sheet's name may have one itself: "A!B!C4" is
    // C4 on "A!B".
    const [, sheet = "", letters = "", row] = /^(.*)!([A-Z]+)(\d+)$/s.exec(name) ?? [];
    const [columns, column] = [rows.get(sheet) ?? new Map<number, Set<number>>(), columnNumber(letters)];
    rows.set(sheet, columns.set(column, (columns.get(column) ?? new Set<number>()).add(Number(row))));
  }
  return (sheet, column, row) => rows.get(sheet)?.get(column)?.has(row) ?? false;
}

/** What is certain to belong to the new cells takes them in. The rest is answered. */
async function growAll(
  workbook: OfficePackage,
  parts: Parts,
  requests: Requests,
  newColumns: readonly NewColumn[],
  cells: Awaited<ReturnType<typeof newCellsAmong>>,
  styles: CellStyles,
) {
  // Changes charts, names, tables, rules, filters and choices in turn, and gives back what grew
  // and what could not. `further` goes along for `formulasLeft`, which looks for formulas beside
  // those columns.
  const isPart = partFinder(workbook, parts, styles);
  const charts = await growCharts(workbook, parts, cells.isFilled, styles, isPart);
  charts.grown += await growPickedCells(workbook, newColumns);
  const sparklinesLeft = await growSparklines(workbook, parts, cells.isFilled, isPart);
  const further = await furtherColumns(workbook, parts, requests, newColumns, cells.isNewBeside);
  // Put-in columns marked `isLeftOut` are missing here, so names are not told of them. Columns are
  // written as sheet and number, such as "KPI!5".
  const columns = new Set(
    [...further, ...newColumns.filter(({ isLeftOut }) => !isLeftOut)].map(
      ({ sheet, start }) => `${sheet}!${start}`,
    ),
  );
  // Unlike `further`, this takes every written cell as a beginning, totals included, as colours
  // and filters run over whole tables.
  const begun = new Set<string>();
  for (const sheet of requests.keys())
    for (const column of columnsBegun(await workbook.text(parts.get(sheet) ?? ""), sheet, cells.isWritten))
      begun.add(`${sheet}!${column}`);
  const names = await growNames(workbook, parts, { ...cells, columns, begun }, isPart);
  await fitTables(workbook, parts, (sheet) => requests.get(sheet)?.changes ?? [], cells.isWritten);
  await growTables(workbook, parts, cells.isNew);
  for (const [sheet, part] of parts) {
    if (!requests.has(sheet)) continue;
    // Colours and rules are worked out on one text and written before `widenFilter`, which gets
    // the package and reads the sheet from there. Written later, they would overwrite the wider
    // filter.
    const coloured = growColoursOfRows(await workbook.text(part), (one) => begun.has(`${sheet}!${one}`));
    workbook.write(part, growRules(coloured, sheet, cells.isNewOrOpen));
    await widenFilter(workbook, part, sheet, begun, cells.isWritten);
  }
  const choices = await growChoices(workbook, parts, cells.isNew);
  return { charts: charts.grown, chartsLeft: [...charts.left, ...sparklinesLeft], names, choices, further };
}

/** Those that were written right behind the last one, such as a month's, and not put in. */
async function furtherColumns(
  workbook: OfficePackage,
  parts: Parts,
  requests: Requests,
  newColumns: readonly NewColumn[],
  isNewBeside: IsNew,
) {
  const found: Pick<NewColumn, "sheet" | "start" | "isFirst">[] = [];
  for (const sheet of requests.keys()) {
    const xml = await workbook.text(parts.get(sheet) ?? "");
    // Columns that were put in are known already, and would otherwise be answered twice. Those
    // found here have no `isFirst`, so their neighbour is the column on the left.
    const isPutIn = (start: number) => newColumns.some((one) => one.sheet === sheet && one.start === start);
    const begun = columnsBegun(xml, sheet, isNewBeside).filter((start) => !isPutIn(start));
    for (const start of columnsGoingOnRight(xml, begun)) found.push({ sheet, start });
  }
  return found;
}

/** The formulas that stay as they are, and may be meant to take the new cells in, or to leave them out. */
async function formulasLeft(
  workbook: OfficePackage,
  parts: Parts,
  requests: Requests,
  newColumns: readonly NewColumn[],
  { further, names }: Awaited<ReturnType<typeof growAll>>,
  { isNew, isNewOrOpen, isNewBeside, rows, goingOnBelow }: Awaited<ReturnType<typeof newCellsAmong>>,
  goingOn: ReadonlySet<string>,
  { isComplete, lacking }: NewSections,
  fromOthers: RowsTaken,
  env: Environment,
) {
  // Gathers what is answered and not changed, after `growAll` has run, so that a range which grew
  // is not listed as one that stopped short.
  const onColumnBeside: [string, string][] = [];
  for (const { sheet, start: at, isFirst } of [...newColumns, ...further]) {
    const column = { sheet, at, count: 1, isFirst };
    for (const found of await formulasOnColumnBeside(workbook, parts, column, goingOn))
      onColumnBeside.push(found);
  }
  // Before all others, what counts to the first column finds the new one there.
  const latest = [...newColumns, ...further].flatMap(({ sheet, start: at, isFirst }) =>
    isFirst ? [] : { sheet, at, isColumn: true },
  );
  for (const found of await formulasCountingToFormer(workbook, parts, latest, goingOn, env))
    onColumnBeside.push(found);
  const above = await formulasEndingAbove(workbook, parts, goingOnBelow, isNewOrOpen);
  // Totals whose sections are complete need no check. Setting a key that the map already has is
  // harmless while it is being walked through.
  for (const [sheet, cells] of above)
    above.set(
      sheet,
      cells.filter(({ column, row }) => !isComplete(sheet, column, row)),
    );
  const oneByOne: CellsFound = rows.size ? await sumsOneByOne(workbook, parts, isNew) : new Map();
  // Totals in `lacking` are answered as `totalsWithoutNewSubtotal`. They are taken out here, so
  // that the same cell is not listed once more among the formulas ending above.
  for (const [sheet, cells] of lacking) {
    const isNamed = new Set(cells.map(({ column, row }) => cellName(column, row)));
    const others = oneByOne.get(sheet)?.filter(({ column, row }) => !isNamed.has(cellName(column, row)));
    oneByOne.set(sheet, others ?? []);
  }
  const ends = await formerEndsIn(workbook, parts, requests.keys(), rows, isNew);
  // Three searches may find the same formula, and `formulasOf` keeps it once. Formulas counting to
  // a former last row and names that end above join the same list in the answer.
  const endingAbove = formulasOf(above, await formulasOnFormerEnds(workbook, parts, ends, isNew), oneByOne);
  const latestRows = rowsBelowEnds(ends, requests.keys(), isNew);
  const countingToRows = await formulasCountingToFormer(workbook, parts, latestRows, goingOn, env);
  const inTables = newColumns
    .filter(({ isLeftOut }) => !isLeftOut)
    .map((column) => formulasNamingBeside(workbook, parts, column));
  const endingBeside = formulasOf(
    await formulasEndingBeside(workbook, parts, requests.keys(), isNewBeside),
    ...(await Promise.all(inTables)),
  );
  // Lines that sums should pass over: new columns marked as left out, and total rows among the
  // rows put in. A sum still reaching over one of them might count amounts twice, so these are
  // looked for below.
  const leftOut = [
    ...newColumns
      .filter(({ isLeftOut }) => isLeftOut)
      .map(({ sheet, start }) => ({ sheet, isColumn: true, at: start })),
    ...[...requests.values()]
      .flatMap(({ insertions }) => insertions)
      .flatMap(({ sheet, values, column, start }) => {
        const changes = changesOf(values, column, start);
        return [...plainTotals(changes).rows].map((at) => {
          const formulas = changes.filter(({ row, value }) => row === at && isFormula(value));
          // A total row counts as a subtotal if none of its formulas is of another kind, so one
          // plain sum among them is enough to make it an ordinary total.
          const isSubtotal = formulas.every(({ value }) => ONLY_SUBTOTAL.test(String(value)));
          return { sheet, isColumn: false, at, isSubtotal };
        });
      }),
  ];
  // Both kinds of lines in one form. A put-in column is a single line, while an insertion of rows
  // has as many as it has values: four values from row 12 on give `at` 12 and `count` 4.
  const insertions = [
    ...newColumns.map(({ sheet, start: at, isFirst }) => ({ sheet, isColumn: true, at, count: 1, isFirst })),
    ...[...requests.values()]
      .flatMap((request) => request.insertions)
      .map(({ sheet, start: at, values }) => ({ sheet, at, count: values.length })),
  ];
  const reachingOver = leftOut.length ? placesOf(await formulasReachingOver(workbook, parts, leftOut)) : [];
  return {
    ...listed("formulasOnColumnBeside", onColumnBeside),
    ...(await readingElsewhere(workbook, parts, insertions, fromOthers)),
    ...listed("sumsGrownElsewhere", formulasOf(await sumsGrownElsewhere(workbook, parts, insertions))),
    ...listed("formulasEndingAbove", [...endingAbove, ...countingToRows, ...names.above]),
    ...listed("formulasEndingBeside", [...endingBeside, ...names.beside]),
    ...(reachingOver.length && { formulasStillTakingItIn: listedCells(reachingOver) }),
  };
}

/** A long list is cut, and says how many more there are: `formulasEndingAbove` as `moreEndingAbove`. */
const listed = (name: string, found: readonly (readonly [place: string, formula: string | null])[]) => ({
  ...(found.length && { [name]: Object.fromEntries(found.slice(0, MAX_LISTED)) }),
  ...(found.length > MAX_LISTED && { [name.replace(/^[a-z]+/, "more")]: found.length - MAX_LISTED }),
});

/** Each once, and like ones below each other as one. */
const formulasOf = (...found: readonly CellsFound[]) =>
  [...new Set(found.flatMap((one) => [...one.keys()]))].flatMap((sheet) => {
    // A cell found twice is kept once, by its place. The finds come one search after the other, so
    // they are put in order of row and column before like ones are joined.
    const cells = found.flatMap((one) => one.get(sheet) ?? []);
    const byPlace = new Map(cells.map((cell) => [cellName(cell.column, cell.row), cell]));
    return formulasByPlace(
      sheet,
      [...byPlace.values()].sort((one, other) => one.row - other.row || one.column - other.column),
    );
  });

/**
 * Joins cells into ranges where `rangesOf` can, and puts the sheet before each. It gives places
 * alone, for answers that do not show the formula.
 */
const placesOf = (found: ReadonlyMap<string, readonly Pick<Change, "column" | "row">[]>) =>
  [...found].flatMap(([sheet, cells]) => rangesOf(cells).map((name) => `${sheet}!${name}`));

/** Excel computes at the next opening. The order that it noted names cells whose formula may be gone, so it goes too. */
export async function askToCompute(workbook: OfficePackage): Promise<void> {
  const book = await workbook.part("xl/workbook.xml");
  const [root] = elementsIn(book, "workbook");
  let [settings] = elementsIn(book, "calcPr");
  if (!settings && root) {
    settings = elementLike(root, "calcPr");
    // The children of a workbook have a fixed order in this format, with `calcPr` behind these
    // three. The names are listed from the last to the first, so the first one found is the right
    // neighbour: with `sheets` and `definedNames` present, it goes behind `definedNames`. If none
    // is there, null puts it at the end.
    const before = ["definedNames", "externalReferences", "sheets"].flatMap((name) =>
      elementsIn(root, name),
    )[0];
    root.insertBefore(settings, before?.nextSibling ?? null);
  }
  settings?.setAttribute("fullCalcOnLoad", "1");
  workbook.drop("xl/calcChain.xml");
  // The dropped part is named in two more places, as a relationship by `Target` and in the content
  // types by `PartName`. Both entries have to go with it, or the package would point to a part
  // that it does not have.
  for (const [part, name] of [
    ["xl/_rels/workbook.xml.rels", "Relationship"],
    ["[Content_Types].xml", "Override"],
  ] as const)
    remove(
      ...elementsIn(await workbook.part(part), name).filter((one) =>
        /calcChain\.xml$/.test(one.getAttribute("Target") ?? one.getAttribute("PartName") ?? ""),
      ),
    );
}
