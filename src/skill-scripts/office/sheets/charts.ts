import { DOMParser } from "@xmldom/xmldom";
import * as z from "zod";
import { asChartLine } from "../../../shared/text-direction/index.ts";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { ACCENT, COLOURS, colourSchema, SERIES_COLOURS } from "../look.ts";
import { refusal } from "../office-call.ts";
import type { OfficePackage } from "../office-package.ts";
import { addLink, declareType, freeNumber } from "../package-links.ts";
import {
  areJoined,
  dotSize,
  fittedLine,
  hasLineToBegin,
  hidesLine,
  legendWithoutLines,
  lineFields,
  NO_LINE_TO_BEGIN,
  THIN_MARK,
} from "../scatter-lines.ts";
import { shortList } from "../short-list.ts";
import type { CellStyles } from "./cell-styles.ts";
import { endsAlong } from "./ends-of-lines.ts";
import { beginningOfBars, FIGURES_TO_COME, formatOfSteps } from "./figures-in-charts.ts";
import { readRange } from "./growing-ranges.ts";
import { timesIn } from "./names-of-times.ts";
import { type Drawn, EMU_PER_CM, reachOfDrawings, widthBefore } from "./page-width.ts";
import { fitChart, isEnlarged, roomForChart, withTableAsWide } from "./page-with-chart.ts";
import { partOfSheet, pathFrom } from "./parts-of-sheets.ts";
import { POINTS_PER_CM, usualHeight } from "./row-heights.ts";
import { attributeOf, cellName, scanSheet, textOfCell, textsInCommon } from "./sheet-text.ts";

export const chartSchema = z
  .strictObject({
    chart: z.enum(["column", "bar", "line", "pie", "scatter"]),
    of: z.string(),
    title: z.string().optional(),
    labels: z.enum(["row", "column"]).optional(),
    min: z.number().optional(),
    max: z.number().optional(),
    /** By the names of series, or by labels where there is one series. */
    colours: z.record(z.string(), colourSchema).default({}),
    /** The one whose corner is there goes. */
    replace: z.boolean().optional(),
    ...lineFields,
  })
  .refine(({ chart, ...lines }) => hasLineToBegin(chart, lines), NO_LINE_TO_BEGIN);
type Chart = z.infer<typeof chartSchema>;

/** Where its upper left corner lies, counted from 1. */
export interface Place {
  readonly sheet: string;
  readonly column: number;
  readonly row: number;
}

/** Labels, names and values are references to cells. */
interface Figures {
  readonly labels: string;
  readonly series: { readonly name: string; readonly values: string }[];
  readonly colours: Colours;
  /** The headings by which a scatter chart names its axes. */
  readonly axes: readonly (AxisName | null)[];
  /** How many bars or points it has. */
  readonly marks: number;
  /** Whether a cell is one of its values. */
  readonly includes: (cell: { readonly column: number; readonly row: number }) => boolean;
  readonly isLabel: (cell: { readonly column: number; readonly row: number }) => boolean;
  readonly sheet: string;
  /** The first and the last row of its cells. */
  readonly rows: readonly [head: number, last: number];
}

interface AxisName {
  readonly cell: string;
  readonly shown: string;
}

/** Those asked for, by the places of the series, and of the labels of a single one. */
interface Colours {
  readonly series: readonly (string | undefined)[];
  readonly labels: readonly (string | undefined)[];
}

const FORMATS = "http://schemas.openxmlformats.org";
const LINKS = `${FORMATS}/officeDocument/2006/relationships`;
const MAIN = `${FORMATS}/drawingml/2006/main`;
const CHARTS = `${FORMATS}/drawingml/2006/chart`;
const DRAWINGS = `${FORMATS}/drawingml/2006/spreadsheetDrawing`;
const TYPE = "application/vnd.openxmlformats-officedocument.drawing";
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const [LEAST_CM, WIDEST_CM] = [15, 28];
/** A table that is narrower than that part of its chart is not what the chart's width goes by. */
const LEAST_OF_TABLE = 0.8;
/** The same on a sheet that prints enlarged, where a wider chart would make all letters smaller. */
const LEAST_ON_ENLARGED = 0.6;
/** Such as "10月", in one line. */
const CM_PER_LABEL = 0.95;
const MOST_DAYS_NAMED = 16;
/** Between the labels of days. The longest is counted in days too. */
const STEPS = [
  ...[1, 2, 7, 14].map((count) => ({ longest: count, count, unit: "days" })),
  ...[1, 2, 3, 6].map((count) => ({ longest: 31 * count, count, unit: "months" })),
  ...[1, 2, 5, 10, 20].map((count) => ({ longest: 366 * count, count, unit: "years" })),
];
type Step = (typeof STEPS)[number];

/** `parts` names each sheet's part. */
export async function addChart(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  { place, chart }: { place: Place; chart: Chart },
  styles: CellStyles,
): ReturnType<typeof fitChart> {
  const figures = await figuresOf(chart, place.sheet, { workbook, parts, styles });
  const number = freeNumber(workbook, "xl/charts/chart");
  const name = `xl/charts/chart${number}.xml`;
  const cells = await workbook.text(parts.get(figures.sheet) ?? "");
  const [least, most, points] = extremesOf(cells, figures.includes);
  const ofFigures = ["column", "bar"].includes(chart.chart) ? beginningOfBars(least, most) : "";
  const beginning =
    (chart.min === undefined ? ofFigures : `<c:min val="${chart.min}"/>`) +
    (least === Number.NEGATIVE_INFINITY ? FIGURES_TO_COME : "");
  // Bars over days would be as thin as a day.
  const step = chart.chart === "line" ? stepOfDays(cells, figures, styles) : undefined;
  const along =
    chart.chart === "scatter"
      ? figuresAlong(cells, figures, { styles, lineFrom: chart.lineFrom })
      : undefined;
  const ofCells = styles.numberFormat(styleOf(cells, figures.includes));
  const format = formatOfSteps(ofCells, most);
  const hasTheme = workbook.names(/^xl\/theme\//).length > 0;
  workbook.write(
    name,
    chartText(chart, figures, {
      ...{ points, beginning, step, along, format, hasTheme },
      isOfCells: format === ofCells,
      typeface: styles.typeface(styleOf(cells, figures.isLabel)),
    }),
  );
  await declareType(workbook, name, `${TYPE}ml.chart+xml`);
  const drawing = await drawingOf(workbook, parts.get(place.sheet) ?? "");
  const id = await addLink(workbook, drawing, { type: `${LINKS}/chart`, target: pathFrom(drawing, name) });
  const page = await workbook.part(drawing);
  const sheet = parts.get(place.sheet) ?? "";
  const behindTable = columnBehindTable(cells, place, figures);
  const others = await reachOfDrawings(workbook, sheet);
  const size = belowTable(await workbook.text(sheet), [place.column, behindTable], chart, figures, others);
  workbook.write(sheet, size.xml);
  const onPaper = await fitChart(workbook, sheet, { ...place, ...size, others }, styles);
  const rows = Math.round((size.height * POINTS_PER_CM) / usualHeight(size.xml));
  const end = size.isAsWide
    ? {
        column: size.behind - 1,
        row: place.row + rows,
        across: widthWithin(await workbook.text(sheet), size.behind - 1),
      }
    : null;
  const text = anchorText({ ...size, end }, { place, id, number });
  const anchor = new DOMParser().parseFromString(text, "text/xml").documentElement;
  if (anchor) page.documentElement?.appendChild(page.importNode(anchor, true));
  return onPaper;
}

interface Book {
  readonly workbook: OfficePackage;
  readonly parts: ReadonlyMap<string, string>;
  readonly styles: CellStyles;
}

/**
 * As Excel takes a selection: its first column and row are names, and the longer side of the rest makes the labels. But a
 * line runs through times, not from one shop to the next.
 */
async function figuresOf(
  { chart, of: selected, labels, colours }: Chart,
  ownSheet: string,
  { workbook, parts, styles }: Book,
): Promise<Figures> {
  const areas = selected.split(",").map(readRange);
  const [first] = areas;
  const sheet = first?.name || ownSheet;
  const isBeside = areas.every((area) => area?.fromRow === first?.fromRow && area?.toRow === first?.toRow);
  const isBelow = areas.every(
    (area) => area?.fromColumn === first?.fromColumn && area?.toColumn === first?.toColumn,
  );
  const lines = (from: "fromColumn" | "fromRow", to: "toColumn" | "toRow", isApart: boolean) =>
    (isApart ? areas : [first]).flatMap((area) =>
      area ? Array.from({ length: area[to] - area[from] + 1 }, (_, index) => area[from] + index) : [],
    );
  const [label = 0, ...columns] = lines("fromColumn", "toColumn", isBeside);
  const [head = 0, ...rows] = lines("fromRow", "toRow", !isBeside);
  if (!(isBeside || isBelow) || !parts.has(sheet) || !rows.length || !columns.length)
    throw refusal(
      "NO_SUCH_CELLS",
      `"${selected}" is no table to draw. Write it as "A1:C9", or "A1:A9,D1:D9" for columns and "A1:M1,A9:M9" for rows that lie apart, with names in its first column and row.`,
      { sheets: [...parts.keys()] },
    );
  const cells = (column: number, row: number, toColumn = column, toRow = row) => {
    const ends = [cellName(column, row), cellName(toColumn, toRow)].map((one) => one.replace(/\d+/, "$$$&"));
    return `'${sheet.replaceAll("'", "''")}'!$${[...new Set(ends)].join(":$")}`;
  };
  const [inColumns, inRows] = [new Set(columns), new Set(rows)];
  const [start = 0, end = start] = [columns[0], columns.at(-1)];
  const [top = 0, last = top] = [rows[0], rows.at(-1)];
  const apart = end - start >= columns.length ? "columns" : last - top >= rows.length ? "rows" : undefined;
  if (apart && labels === (apart === "columns" ? "row" : "column"))
    throw refusal(
      "LINES_APART",
      `The ${apart} of "${selected}" lie apart, so their names cannot be the labels. Leave "labels" out, or draw it from a table in which the ${apart} stand together.`,
    );
  const isScatter = chart === "scatter";
  const needsNames = isScatter || (chart === "line" && !labels) || Object.keys(colours).length > 0;
  const names = needsNames ? await namesOfLines() : null;
  const isLonger = areas.length === 1 ? columns.length > rows.length : !isBeside;
  const side = labels ?? (chart === "line" && names ? sideWithTimes(names) : undefined);
  const isByRow = apart ? apart === "rows" : side ? side === "row" : isLonger;
  const series = isByRow
    ? rows.map((row) => ({ name: cells(label, row), values: cells(start, row, end, row) }))
    : columns.map((column) => ({ name: cells(column, head), values: cells(column, top, column, last) }));
  const [ofSeries, ofLabels] = isByRow ? [names?.column, names?.row] : [names?.row, names?.column];
  return {
    series,
    labels: isByRow ? cells(start, head, end, head) : cells(label, top, label, last),
    colours: coloursFor(colours, { chart, series: ofSeries, labels: ofLabels }),
    axes: [
      names?.corner ? { cell: cells(label, head), shown: names.corner } : null,
      series[0] && !series[1] && ofSeries?.[0] ? { cell: series[0].name, shown: ofSeries[0] } : null,
    ],
    marks: columns.length * rows.length,
    includes: ({ column, row }) => inRows.has(row) && inColumns.has(column),
    isLabel: ({ column, row }) =>
      isByRow ? row === head && inColumns.has(column) : column === label && inRows.has(row),
    sheet,
    rows: [head, last],
  };

  /** Those in its first row, and those in its first column. */
  async function namesOfLines(): Promise<Names> {
    const shared = await textsInCommon(workbook);
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const found = new Map<string, string>();
    scanSheet(xml, {
      cell: (cell) => {
        const isName =
          (cell.row === head && (inColumns.has(cell.column) || cell.column === label)) ||
          (cell.column === label && inRows.has(cell.row));
        if (!isName || cell.isBlank) return;
        const isDay = styles.isOfDays(attributeOf(cell, "s"));
        const text = textOfCell(cell, xml, shared);
        found.set(cellName(cell.column, cell.row), isDay && Number(text) ? styles.dayOf(text) : text.trim());
      },
    });
    const nameAt = (column: number, row: number) => found.get(cellName(column, row)) ?? "";
    return {
      row: columns.map((column) => nameAt(column, head)),
      column: rows.map((row) => nameAt(label, row)),
      corner: nameAt(label, head),
    };
  }
}

/** Days as "2026-11-30". */
interface Names extends Readonly<Record<"row" | "column", readonly string[]>> {
  readonly corner: string;
}

function sideWithTimes(names: Names): Chart["labels"] {
  const [inRow, inColumn] = [names.row, names.column].map((all) => timesIn(all.filter(Boolean)));
  if (inRow === inColumn) return undefined;
  return inRow === "alone" || inColumn === "none" ? "row" : "column";
}

function coloursFor(
  asked: Chart["colours"],
  {
    chart,
    series = [],
    labels = [],
  }: {
    readonly chart: Chart["chart"];
    readonly series: readonly string[] | undefined;
    readonly labels: readonly string[] | undefined;
  },
): Colours {
  const named = {
    series: chart === "pie" ? [] : series,
    labels: chart === "pie" || (!["line", "scatter"].includes(chart) && series.length === 1) ? labels : [],
  };
  const all = [...named.series, ...named.labels];
  const unknown = Object.keys(asked).filter((name) => !all.includes(name));
  if (unknown.length)
    throw refusal(
      "NO_SUCH_NAME",
      `Nothing in the chart is called ${unknown.map((name) => `"${name}"`).join(" or ")}. Its colours are for series by their names, or for bars and slices of a single series by their labels.`,
      { names: shortList(all.filter(Boolean)) },
    );
  const colourOf = (name: string) => (Object.hasOwn(asked, name) ? asked[name] : undefined);
  return { series: named.series.map(colourOf), labels: named.labels.map(colourOf) };
}

function extremesOf(
  xml: string,
  includes: Figures["includes"],
): [least: number, most: number, count: number] {
  let [least, most, count] = [Number.POSITIVE_INFINITY, 0, 0];
  scanSheet(xml, {
    cell: (cell) => {
      // A formula without a result may turn out to be anything.
      const value = Number(cell.value || (cell.formula ? Number.NEGATIVE_INFINITY : Number.NaN));
      if (!includes(cell) || Number.isNaN(value)) return;
      least = Math.min(least, value);
      most = Math.max(most, value);
      count += 1;
    },
  });
  return [least, most, count];
}

/** Excel would count the points instead, 1, 2, 3, where a text stands among the figures of their axis. */
function figuresAlong(
  xml: string,
  { isLabel, labels, series }: Figures,
  { styles, lineFrom }: { styles: CellStyles; lineFrom: Chart["lineFrom"] },
) {
  const texts: string[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      const isText = !/^n?$/.test(attributeOf(cell, "t") ?? "") && !cell.formula && !cell.isBlank;
      if (isLabel(cell) && isText) texts.push(cellName(cell.column, cell.row));
    },
  });
  if (texts.length)
    throw refusal(
      "TEXTS_ALONG_AXIS",
      "A scatter chart needs numbers in the first column or row of its cells, since they say where each point stands. Write these cells as numbers, with their unit in the heading.",
      { texts: shortList(texts) },
    );
  const [least, most] = extremesOf(xml, isLabel);
  if (lineFrom !== undefined && !Number.isFinite(least))
    throw refusal(
      "NO_RESULTS_YET",
      'For "lineFrom", the formulas along the axis need their results: run recalc.cjs first.',
    );
  const beginnings = series.map(({ values }) =>
    lineFrom === undefined ? least : endsAlong(xml, labels, values).own[0],
  );
  return { least, beginnings, format: formatOfSteps(styles.numberFormat(styleOf(xml, isLabel)), most) };
}

/** From one label to the next. Undefined where the labels are no days, or one day stands there twice. */
function stepOfDays(xml: string, { isLabel }: Figures, styles: CellStyles): Step | undefined {
  const days: number[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (!isLabel(cell)) return;
      const isDay = /^n?$/.test(attributeOf(cell, "t") ?? "") && styles.isOfDays(attributeOf(cell, "s"));
      days.push(isDay && cell.value ? Number(cell.value) : Number.NaN);
    },
  });
  if (days.length < 2 || !days.every(Number.isInteger)) return undefined;
  days.sort((one, other) => one - other);
  const gaps = days.slice(1).map((day, index) => day - (days[index] ?? 0));
  // `Math.min` takes no list as long as a large sheet.
  gaps.sort((one, other) => one - other);
  const [shortest = 0, longest = shortest] = [gaps[0], gaps.at(-1)];
  if (shortest === 0) return undefined;
  const least = Math.max(shortest, gaps.reduce((sum, gap) => sum + gap) / MOST_DAYS_NAMED);
  const step = STEPS.find((one) => one.longest >= least) ?? STEPS.at(-1);
  // A month after the 31st of January, LibreOffice writes the 3rd of March. Ends of months have equal steps anyway.
  const isOfEnds = Number(styles.dayOf(String(days[0])).slice(-2)) > 28 && longest < 1.12 * shortest;
  return step?.unit === "months" && isOfEnds ? undefined : step;
}

/** That of its first value. */
function styleOf(xml: string, includes: Figures["includes"]): string | undefined {
  const styles: (string | undefined)[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (styles.length === 0 && includes(cell)) styles.push(attributeOf(cell, "s"));
    },
  });
  return styles[0];
}

/** Of a sheet. One without any gets it. */
export const drawingOf = (workbook: OfficePackage, sheet: string): Promise<string> =>
  partOfSheet(workbook, sheet, {
    kind: "drawing",
    element: "drawing",
    start: "xl/drawings/drawing",
    type: `${TYPE}+xml`,
    empty: `${HEAD}<xdr:wsDr xmlns:xdr="${DRAWINGS}" xmlns:a="${MAIN}"/>`,
  });

interface ChartSetting {
  /** How many values it has. */
  readonly points: number;
  /** Of the axis of the values, if not where the program wants. */
  readonly beginning: string;
  /** With one, the points stand as far apart as their days: at equal distances, a line would bend where nothing changed. */
  readonly step: Step | undefined;
  /** Of the figures along the axis of a scatter chart. */
  readonly along: ReturnType<typeof figuresAlong> | undefined;
  readonly format: string;
  /** Excel then takes theirs. Other programs go by this one. */
  readonly isOfCells: boolean;
  /** It colours the series. LibreOffice saves workbooks without one, and then shows only those with a colour of their own. */
  readonly hasTheme: boolean;
  /** Of its labels' cells. */
  readonly typeface: string | null;
}

/** Programs would take another typeface for Arabic words than those of the table have. */
const arabicLetters = (typeface: string | null): string =>
  typeface === null
    ? ""
    : `<c:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr sz="1000"><a:cs typeface="${escapeXml(typeface)}"/></a:defRPr></a:pPr><a:endParaRPr lang="en-US"/></a:p></c:txPr>`;

function chartText(asked: Chart, figures: Figures, setting: ChartSetting): string {
  const { chart, title } = asked;
  const { labels, series, colours, marks } = figures;
  const isPie = chart === "pie";
  const isLine = chart === "line";
  const markSize = hidesLine(marks / series.length) ? THIN_MARK : 5;
  const ownLook = (index: number) => {
    const colour = colours.series[index] ?? (setting.hasTheme || isPie ? undefined : usualColour(index));
    // On a pie, labels are black, and the first of the usual colours is dark.
    const slices = Array.from({ length: marks / series.length }, (_, slice) => {
      const own = colours.labels[slice] ?? (isPie && !setting.hasTheme ? usualColour(slice + 1) : undefined);
      return own
        ? `<c:dPt><c:idx val="${slice}"/>${isPie ? "" : UPRIGHT}<c:bubble3D val="0"/>${lookText(own)}</c:dPt>`
        : "";
    });
    const usualLine = markSize === THIN_MARK ? marksText(markSize) : "";
    const line = colour ? pointsLook(colour, markSize) : usualLine;
    const filling = colour ? lookText(colour) + UPRIGHT : "";
    return (isLine ? line : filling) + slices.join("");
  };
  const text = (reference: string) => `<c:strRef><c:f>${escapeXml(reference)}</c:f></c:strRef>`;
  const numbers = (reference: string) => `<c:numRef><c:f>${escapeXml(reference)}</c:f></c:numRef>`;
  const labelled = (setting.step ? numbers : text)(labels);
  // Without that, a line swings to values that nobody measured.
  const straight = isLine ? '<c:smooth val="0"/>' : "";
  const pointsText = (index: number, values: string) => {
    const colour = colours.series[index] ?? usualColour(index);
    const isJoined = areJoined(asked);
    return (
      pointsLook(colour, isJoined ? markSize : dotSize(7, setting.points), isJoined) +
      fittedLine(asked, colour, setting.along?.beginnings[index] ?? 0) +
      `<c:xVal>${numbers(labels)}</c:xVal><c:yVal>${numbers(values)}</c:yVal><c:smooth val="${Number(asked.line === "smooth")}"/>`
    );
  };
  const drawn = (isPie ? series.slice(0, 1) : series).map(
    ({ name, values }, index) =>
      `<c:ser><c:idx val="${index}"/><c:order val="${index}"/><c:tx>${text(name)}</c:tx>` +
      `${setting.along ? pointsText(index, values) : `${ownLook(index)}<c:cat>${labelled}</c:cat><c:val>${numbers(values)}</c:val>${straight}`}</c:ser>`,
  );
  const all = drawn.join("");
  const axisIds = '<c:axId val="1"/><c:axId val="2"/>';
  const plots = {
    column: `<c:barChart><c:barDir val="col"/><c:grouping val="clustered"/>${all}${axisIds}</c:barChart>`,
    bar: `<c:barChart><c:barDir val="bar"/><c:grouping val="clustered"/>${all}${axisIds}</c:barChart>`,
    line: `<c:lineChart><c:grouping val="standard"/>${all}<c:marker val="1"/>${axisIds}</c:lineChart>`,
    pie:
      `<c:pieChart><c:varyColors val="1"/>${all}<c:dLbls><c:showLegendKey val="0"/><c:showVal val="0"/>` +
      '<c:showCatName val="0"/><c:showSerName val="0"/><c:showPercent val="1"/><c:showBubbleSize val="0"/></c:dLbls>' +
      '<c:firstSliceAng val="0"/></c:pieChart>',
    scatter: `<c:scatterChart><c:scatterStyle val="lineMarker"/><c:varyColors val="0"/>${all}${axisIds}</c:scatterChart>`,
  };
  const heading =
    title &&
    '<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr sz="1200" b="1"/></a:pPr><a:r>' +
      `<a:rPr lang="en-US" sz="1200" b="1"/><a:t>${escapeXml(asChartLine(title))}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>`;
  const legend =
    drawn.length > 1 || isPie
      ? `<c:legend><c:legendPos val="b"/>${legendWithoutLines(asked, drawn.length)}<c:overlay val="0"/></c:legend>`
      : "";
  return (
    `${HEAD}<c:chartSpace xmlns:c="${CHARTS}" xmlns:a="${MAIN}" xmlns:r="${LINKS}"><c:roundedCorners val="0"/>` +
    `<c:chart>${heading ?? ""}<c:autoTitleDeleted val="0"/><c:plotArea><c:layout/>${plots[chart]}` +
    `${isPie ? "" : axesText(asked, figures.axes, setting)}</c:plotArea>${legend}<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/>${NO_LINE_OVER_ERRORS}</c:chart>${arabicLetters(setting.typeface)}</c:chartSpace>`
  );
}

/** Excel would join the points on both sides of an #N/A, as if something had been measured there. */
const NO_LINE_OVER_ERRORS =
  '<c:extLst><c:ext uri="{56B9EC1D-385E-4148-901F-78D8002777C0}" xmlns:c16r3="http://schemas.microsoft.com/office/drawing/2017/03/chart">' +
  '<c16r3:dataDisplayOptions16><c16r3:dispNaAsBlank val="1"/></c16r3:dataDisplayOptions16></c:ext></c:extLst>';

/** Excel would draw coloured bars below zero in white. */
const UPRIGHT = '<c:invertIfNegative val="0"/>';

function usualColour(index: number): string {
  const colours = [ACCENT, ...SERIES_COLOURS];
  return colours[index % colours.length] ?? ACCENT;
}

const filled = (colour: string) => `<a:solidFill><a:srgbClr val="${colour}"/></a:solidFill>`;

const lookText = (colour: string): string => `<c:spPr>${filled(colour)}</c:spPr>`;

/** Without the border that Excel would draw around each. */
const marksText = (size: number, filling = ""): string =>
  `<c:marker><c:symbol val="circle"/><c:size val="${size}"/><c:spPr>${filling}<a:ln><a:noFill/></a:ln></c:spPr></c:marker>`;

const pointsLook = (colour: string, markSize: number, isJoined = true): string =>
  `<c:spPr><a:ln w="28575">${isJoined ? filled(colour) : "<a:noFill/>"}</a:ln></c:spPr>` +
  marksText(markSize, filled(colour));

/** Follows its cell. The text is for programs that draw only what stands here. */
const axisTitle = (name: AxisName | null | undefined, turned = "") =>
  name
    ? `<c:title><c:tx><c:strRef><c:f>${escapeXml(name.cell)}</c:f><c:strCache><c:ptCount val="1"/><c:pt idx="0"><c:v>${escapeXml(asChartLine(name.shown))}</c:v></c:pt></c:strCache></c:strRef></c:tx>` +
      `<c:overlay val="0"/><c:txPr><a:bodyPr${turned}/><a:lstStyle/><a:p><a:pPr><a:defRPr sz="1000" b="0"/></a:pPr><a:endParaRPr lang="en-US"/></a:p></c:txPr></c:title>`
    : "";

/** Bars begin at the top, as the rows of their table do. */
function axesText(
  { chart, max, lineFrom }: Chart,
  [nameAlong, nameUp]: Figures["axes"],
  { beginning, step, along, format, isOfCells }: ChartSetting,
): string {
  const isBar = chart === "bar";
  const ends = (max === undefined ? "" : `<c:max val="${max}"/>`) + beginning;
  const axis = (id: number, order: string, side: string, reach = "") =>
    `<c:axId val="${id}"/><c:scaling><c:orientation val="${order}"/>${reach}</c:scaling><c:delete val="0"/><c:axPos val="${side}"/>`;
  const noMarks = '<c:majorTickMark val="none"/><c:minorTickMark val="none"/>';
  const lines = `<c:majorGridlines><c:spPr><a:ln w="9525"><a:solidFill><a:srgbClr val="${COLOURS.line}"/></a:solidFill></a:ln></c:spPr></c:majorGridlines>`;
  const figuresUp = `<c:numFmt formatCode="${escapeXml(format)}" sourceLinked="${Number(isOfCells)}"/>${noMarks}`;
  if (along) {
    const from = lineFrom === undefined ? "" : `<c:min val="${Math.min(lineFrom, along.least)}"/>`;
    const crossing = (other: number) =>
      `<c:tickLblPos val="low"/><c:crossAx val="${other}"/><c:crosses val="autoZero"/><c:crossBetween val="midCat"/></c:valAx>`;
    return (
      `<c:valAx>${axis(1, "minMax", "b", from)}${lines}${axisTitle(nameAlong)}` +
      `<c:numFmt formatCode="${escapeXml(along.format)}" sourceLinked="0"/>${noMarks}${crossing(2)}` +
      `<c:valAx>${axis(2, "minMax", "l", ends)}${lines}${axisTitle(nameUp, ' rot="-5400000" vert="horz"')}${figuresUp}${crossing(1)}`
    );
  }
  const labels = step ? "dateAx" : "catAx";
  const steps = step
    ? `<c:baseTimeUnit val="days"/><c:majorUnit val="${step.count}"/><c:majorTimeUnit val="${step.unit}"/>`
    : "";
  return (
    `<c:${labels}>${axis(1, isBar ? "maxMin" : "minMax", isBar ? "l" : "b")}${noMarks}<c:tickLblPos val="low"/>` +
    `<c:crossAx val="2"/><c:crosses val="autoZero"/><c:auto val="0"/>${steps}</c:${labels}>` +
    `<c:valAx>${axis(2, "minMax", isBar ? "b" : "l", ends)}${lines}${figuresUp}` +
    `<c:tickLblPos val="nextTo"/><c:crossAx val="1"/><c:crosses val="${isBar ? "max" : "autoZero"}"/><c:crossBetween val="between"/></c:valAx>`
  );
}

/** In cm. `room` is what the page has for its width. Beside a table, that may be too little. */
function sizeOf({ chart }: Chart, { marks, series }: Figures, room: number): [width: number, height: number] {
  const between = (least: number, wanted: number, most: number) => Math.min(most, Math.max(least, wanted));
  // Its points stand where their numbers say, however many they are.
  if (chart === "scatter") return [LEAST_CM, 10];
  if (chart === "bar") return [LEAST_CM, between(8, 3 + marks * 0.6, 24)];
  // Bars stand side by side, and lines above each other.
  const across = chart === "line" ? marks / series.length : marks;
  return [between(LEAST_CM, across * 0.8, between(LEAST_CM, room, WIDEST_CM)), 8.5];
}

/** The column behind the table that a chart stands below. Its own one for a chart elsewhere. */
function columnBehindTable(xml: string, place: Place, { sheet, rows: [head, last] }: Figures): number {
  if (sheet !== place.sheet || place.row <= last) return place.column;
  const filled = new Set<number>();
  scanSheet(xml, { cell: ({ row, column, isBlank }) => row === head && !isBlank && filled.add(column) });
  let column = place.column + 1;
  while (filled.has(column)) column += 1;
  // The corner of a table may be empty.
  return column > place.column + 1 || filled.has(place.column) ? column : place.column;
}

/**
 * The size of a chart in cm, as wide as the table above it if it can be. The table between these columns gets wider for it on a
 * sheet that prints enlarged.
 */
function belowTable(
  xml: string,
  columns: readonly [first: number, behind: number],
  asked: Chart,
  figures: Figures,
  others: Drawn,
) {
  const isLarge = isEnlarged(xml, others);
  const [first] = columns;
  const { room, behind } = roomForChart(xml, columns, others);
  const [width, height] = sizeOf(asked, figures, room);
  const labels = ["column", "line"].includes(asked.chart) ? figures.marks / figures.series.length : 0;
  const ofLabels = Math.min(LEAST_OF_TABLE * width, CM_PER_LABEL * labels);
  const least = isLarge ? Math.max(LEAST_ON_ENLARGED * width, ofLabels) : LEAST_OF_TABLE * width;
  const widened = isLarge && behind > first ? withTableAsWide(xml, [first, behind], least) : xml;
  const ofTable = widthBefore(widened, behind) - widthBefore(widened, first);
  // What is round or square has no use for more width.
  const most = !["pie", "scatter"].includes(asked.chart) ? WIDEST_CM : isLarge ? width : 0;
  const isAsWide = ofTable >= least && ofTable <= most;
  // A wider table takes its room on the page by itself, and may still get narrower.
  const own = isAsWide ? Math.min(width, ofTable) : width;
  return { xml: widened, width: own, height, isAsWide, behind, isLarge };
}

/** Of a column, whose width differs a little between programs. */
const SURELY_WITHIN = 0.97;

/**
 * Almost up to the edge of that column, in cm. With what ends at the next one, programs print that too: it moves a table out of the
 * middle of its page, and may need another page.
 */
const widthWithin = (xml: string, column: number): number =>
  SURELY_WITHIN * (widthBefore(xml, column + 1) - widthBefore(xml, column));

/** `across` is how far it reaches into its column, in cm. */
type Corner = Pick<Place, "column" | "row"> & { readonly across?: number };

function anchorText(
  { width, height, end }: { width: number; height: number; end: Corner | null },
  { place, id, number }: { place: Place; id: string; number: number },
): string {
  const corner = (name: string, { column, row, across = 0 }: Corner) =>
    `<xdr:${name}><xdr:col>${column - 1}</xdr:col><xdr:colOff>${Math.round(across * EMU_PER_CM)}</xdr:colOff><xdr:row>${row - 1}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`;
  const [cx, cy] = [width, height].map((length) => Math.round(length * EMU_PER_CM));
  const anchor = end ? "xdr:twoCellAnchor" : "xdr:oneCellAnchor";
  return (
    `<${anchor} xmlns:xdr="${DRAWINGS}" xmlns:a="${MAIN}">${corner("from", place)}` +
    `${end ? corner("to", end) : `<xdr:ext cx="${cx}" cy="${cy}"/>`}` +
    `<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="${1000 + number}" name="Chart ${number}"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr>` +
    `<xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic><a:graphicData uri="${CHARTS}">` +
    `<c:chart xmlns:c="${CHARTS}" xmlns:r="${LINKS}" r:id="${id}"/></a:graphicData></a:graphic></xdr:graphicFrame><xdr:clientData/></${anchor}>`
  );
}
