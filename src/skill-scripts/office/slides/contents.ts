/* What can stand on a slide. Those that hold text answer whether it fits its box. */
import type PptxGenJS from "pptxgenjs";
import { isReadFromRight } from "../../../shared/text-direction/index.ts";
import {
  COLOURS,
  columnShares,
  hasReversedLetter,
  isFigureColumn,
  isMostlyToWriteIn,
  keepsWordsWhole,
  linesOfRows,
  lineWidth,
  roomForWords,
  SERIES_COLOURS,
  textWidth,
  withoutShortLastLine,
} from "../look.ts";
import type { Picture } from "../picture.ts";
import { areJoined, dotSize, hidesLine, THIN_MARK } from "../scatter-lines.ts";
import type { Box, Bullets, Chart, DeckLook, Frame, SlidePlan } from "./deck.ts";

type Slide = PptxGenJS.Slide;

/** On a slide that runs from the right, "+18%" and an English name still run from the left. */
export const typeOf = ({ type }: DeckLook, text: string): DeckLook["type"] => ({
  ...type,
  rtlMode: type.rtlMode && (hasReversedLetter(text) || isReadFromRight(text)),
});

export const GAP = 0.3;
/** Between pictures that share a room. */
const PICTURE_GAP = 0.12;
/** Above and below the text of a table's cell, in inches. */
const CELL_MARGINS = 0.1;
/** On each side of it. */
const CELL_PADDING = 0.125;
const LEAST_CHART_POINTS = 14;
/** Beside bars below each other. A bar without its name says nothing, so many of them have smaller letters. */
const LEAST_BAR_POINTS = 10;
/** Else nobody can read them at all. */
const SMALLEST_BAR_POINTS = 8;
/** Of the letters. Programs leave out every second name whose line is higher than its bar's place. */
const LINE_OF_NAMES = 1.45;
/** Of its box, above and below a key figure with its label. */
const FIGURE_MARGINS = 0.12;
/** In inches. A higher box would look empty. */
const MOST_FIGURE_MARGINS = 1;
const LEAST_FIGURE = 26;
/** By the usual ones: bold figures and signs in Verdana. */
const WIDE_LETTERS = 1.25;
const LEAST_LABEL = 16;
/** Of text beside other text, a chart or a picture. */
export const LEAST_IN_COLUMN = 16;
/** By which a list is smaller than the title or the key figures above it. */
export const LIGHTER = 0.9;
/** Larger ones are multiples of four. There are few, so that most slides of a deck are alike. */
const SIZES = [28, 25, 22, 20, 18, 16, 14, 12];
/** More are a table. */
const MOST_VALUE_LABELS = 16;
/** In inches for each point. A line of Chinese is taller by it than others. */
const TALLER = 0.003;
/** What plain Arabic letters may take of the width that the widest ones in bold do. */
const NARROW_ARABIC = 0.75;

const widthOf = (text: string, points: number) => (textWidth(text) * points * 0.52) / 72;

/** In inches. An estimate that errs on the tall side: only a rendering knows. */
export function heightOf(text: string, points: number, width: number): number {
  const lines = text.split("\n").map((line) => Math.max(1, Math.ceil(widthOf(line, points) / width)));
  return (lines.reduce((sum, count) => sum + count) * points * 1.25) / 72;
}

/** One size for all, so that titles do not jump from slide to slide. */
export function pointsFor(
  texts: readonly string[],
  { usual, least }: Frame["titlePoints"],
  box: Pick<Box, "w" | "h">,
): number {
  let points = usual;
  while (points > least && texts.some((text) => heightOf(text, points, box.w) > box.h)) points--;
  points = Math.max(points, least);
  return withoutShortLastLine(texts, points, box.w * 72);
}

export const titlesIn = (plans: readonly SlidePlan[], wanted: SlidePlan["layout"] = "content"): string[] =>
  plans.filter(({ layout }) => layout === wanted).map(({ title }) => title);

function sideBySide(box: Box, count: number, { type }: DeckLook): (index: number) => Box {
  const w = (box.w - GAP * (count - 1)) / count;
  return (index) => ({ ...box, w, x: box.x + (type.rtlMode ? count - 1 - index : index) * (w + GAP) });
}

const linesOf = (bullets: Bullets) =>
  bullets.flatMap((item) => [item].flat().map((text) => ({ text, level: Array.isArray(item) ? 1 : 0 })));

/** By which a line counts itself: "A．", "(2)", "一、" or "③", but not the "1." of 1.5 kg. */
const OWN_MARK = /^\s*[(（]?(\p{L}|\p{N}(?![.．]\p{N}))(?:\s*[.．、)）]|(?<=[①-⑳]))/u;
/** Short answers share a line, with wide gaps between them. */
const WIDE_GAP = /\s{2,}|[\t\u3000]/;
/** In which the next sign has not the next code. */
const ROWS_OF_SIGNS = "أبجد 一二三四 甲乙丙丁";

/** The last one in which two texts count on, or -1. Like answers, these need no further marks, nor does the question above. */
export const countedLevel = (bullets: Bullets): number =>
  [1, 0].find((level) => {
    const lines = linesOf(bullets).filter((line) => line.level === level);
    const signs = lines.flatMap(({ text }) =>
      text
        .trim()
        .split(WIDE_GAP)
        .map((part) => OWN_MARK.exec(part)?.[1]),
    );
    return signs.some((sign, index) => {
      const next = signs[index + 1];
      if (!sign || !next) return false;
      return next.charCodeAt(0) === sign.charCodeAt(0) + 1 || ROWS_OF_SIGNS.includes(sign + next);
    });
  }) ?? -1;

/** In inches, before their texts. */
const BULLET = 0.4;

/** Below each of them, by the size of its letters. */
const SPACE = 0.7;
/** Letters for the last row of a room matter more than that. */
const LEAST_SPACE = SPACE / 2;
const FOR_LAST_ROW = 28;
const isForLastRow = ({ points }: DeckLook) => points >= FOR_LAST_ROW;

const heightOfBullets = (bullets: Bullets, points: number, width: number, space = SPACE) =>
  linesOf(bullets).reduce(
    (sum, { text }) => sum + heightOf(text, points, width - BULLET) + (points * space) / 72,
    0,
  );

/** What there is between them, up to the usual. */
function spaceBetween(bullets: Bullets, points: number, { w, h }: Pick<Box, "w" | "h">): number {
  const left = ((h - heightOfBullets(bullets, points, w, 0)) * 72) / points;
  return Math.min(SPACE, left / Math.max(1, linesOf(bullets).length - 1));
}

/**
 * What stands on a slide takes the largest size in which it fits its room. `most` is what its weight allows. Undefined where it
 * does not fit at all.
 */
function sizeFor(most: number, least: number, fits: (points: number) => boolean): number | undefined {
  const smallerThan = (points: number) =>
    points > 32 ? 4 * Math.ceil(points / 4) - 4 : (SIZES.find((size) => size < points) ?? 0);
  for (let points = most; points > least; points = smallerThan(points)) if (fits(points)) return points;
  const last = Math.min(most, least);
  return fits(last) ? last : undefined;
}

const isRowOfAnswers = (text: string): boolean =>
  text
    .trim()
    .split(WIDE_GAP)
    .filter((part) => OWN_MARK.test(part)).length > 1;

/** Whether no word breaks, nor a short line of Chinese, nor a row of answers. For that alone, no text gets smaller than usual. */
function keepsWords(text: string, points: number, width: number, look: DeckLook): boolean {
  const fits = (room: number, size: number) => (room * size) / 72 <= width;
  const row = isRowOfAnswers(text) ? lineWidth(text.trim()) : 0;
  // One that is too long in any case makes nothing smaller.
  const isWhole = fits(row, points) || !fits(row, look.points);
  return points <= look.points || (isWhole && fits(roomForWords(text), points));
}

/** Around a chart. What the last row of a large room reads is not much smaller than the text. */
const chartSizeFor = ({ points }: DeckLook): number =>
  Math.max(LEAST_CHART_POINTS, Math.round(0.75 * points));

/** Undefined where they do not fit. */
export const sizeOfBullets = (
  bullets: Bullets,
  box: Pick<Box, "w" | "h">,
  look: DeckLook,
  least: number,
): number | undefined =>
  sizeFor(
    look.largest,
    least,
    (size) =>
      (isForLastRow(look)
        ? spaceBetween(bullets, size, box) >= LEAST_SPACE
        : heightOfBullets(bullets, size, box.w) <= box.h) &&
      linesOf(bullets).every(({ text }) => keepsWords(text, size, box.w - BULLET, look)),
  );

export function addBullets(
  slide: Slide,
  bullets: Bullets,
  box: Box,
  look: DeckLook,
  { least = 18, hasMarks = true } = {},
): boolean {
  const type = typeOf(look, bullets.flat().join());
  const counted = countedLevel(bullets);
  const start = type.rtlMode ? ("right" as const) : ("left" as const);
  const fitting = sizeOfBullets(bullets, box, look, least);
  const points = fitting ?? Math.min(look.largest, least);
  const space = isForLastRow(look) ? Math.max(LEAST_SPACE, spaceBetween(bullets, points, box)) : SPACE;
  const paragraphs = linesOf(bullets).map(({ text, level }) => ({
    text,
    options: {
      ...type,
      fontSize: points - 3 * level,
      color: level ? COLOURS.quiet : COLOURS.text,
      ...(hasMarks &&
        level > counted && {
          bullet: { indent: Math.max(18, Math.round(points * 0.8)), ...(level && { characterCode: "2013" }) },
        }),
      indentLevel: level,
      paraSpaceAfter: points * space,
      align: hasMarks || counted >= 0 ? start : ("center" as const),
      breakLine: true,
    },
  }));
  slide.addText(paragraphs, { ...box, valign: hasMarks ? "top" : "middle", margin: 0 });
  return fitting !== undefined;
}

/** In letters of one size. */
export function addBulletsInColumns(
  slide: Slide,
  bullets: Bullets,
  box: Box,
  look: DeckLook,
  { columns, ...options }: { columns: number; least: number; hasMarks: boolean },
): boolean {
  const parts = inColumns(bullets, columns);
  const boxOf = sideBySide(box, parts.length, look);
  const sizes = parts.map((part) => sizeOfBullets(part, boxOf(0), look, options.least) ?? options.least);
  const alike = { ...look, largest: Math.min(look.largest, ...sizes) };
  const fitting = parts.map((part, index) => addBullets(slide, part, boxOf(index), alike, options));
  return fitting.every(Boolean);
}

/** Answers the size of the figures, or undefined when they do not fit. */
export function addFigures(
  slide: Slide,
  figures: NonNullable<SlidePlan["figures"]>,
  box: Box,
  look: DeckLook,
): number | undefined {
  const boxOf = sideBySide(box, figures.length, look);
  const width = boxOf(0).w - 0.3;
  const heightFor = (value: number, label: number) =>
    (value * 1.25) / 72 + Math.max(...figures.map((one) => heightOf(one.label, label, width)));
  const fits = (value: number, label: number) => heightFor(value, label) <= box.h * (1 - FIGURE_MARGINS);
  const widest =
    Math.max(...figures.map(({ value }) => lineWidth(value))) * (look.mayBeWide ? WIDE_LETTERS : 1);
  const onALine = Math.floor(72 * Math.min(box.h, width / widest));
  const most = Math.max(onALine, LEAST_FIGURE);
  // Labels give way until the figures can be larger than the text of the slide.
  const heavier = Math.min(most, look.largest / LIGHTER);
  const labelPoints = sizeFor(look.points, LEAST_LABEL, (size) => fits(heavier, size)) ?? LEAST_LABEL;
  const fitting = sizeFor(most, LEAST_FIGURE, (size) => fits(size, labelPoints));
  const points = fitting ?? LEAST_FIGURE;
  const height = heightFor(points, labelPoints);
  const h = Math.min(box.h, height + MOST_FIGURE_MARGINS);
  // They stand on one line, also where some labels need two.
  const above = Math.max(0, (h - height) / 2) * 72;
  figures.forEach(({ value, label }, index) => {
    const lines = [
      {
        text: value,
        options: {
          ...typeOf(look, value),
          fontSize: points,
          bold: true,
          color: look.accent,
          breakLine: true,
        },
      },
      {
        text: label,
        options: { ...typeOf(look, label), fontSize: labelPoints, color: COLOURS.quiet },
      },
    ];
    slide.addText(lines, {
      ...boxOf(index),
      y: box.y + (box.h - h) / 2,
      h,
      fill: { color: COLOURS.shade },
      align: "center",
      valign: "top",
      margin: [7, 7, 0, above],
    });
  });
  return onALine < LEAST_FIGURE ? undefined : fitting;
}

export function addColumns(
  slide: Slide,
  columns: NonNullable<SlidePlan["columns"]>,
  box: Box,
  look: DeckLook,
): boolean {
  const boxOf = sideBySide(box, columns.length, look);
  const { w: width } = boxOf(0);
  const headingHeight = (points: number) =>
    Math.max(0.7, 0.2 + Math.max(...columns.map(({ heading }) => heightOf(heading, points, width - 0.2))));
  const heightAt = (points: number) =>
    Math.max(...columns.map(({ bullets }) => heightOfBullets(bullets, points, width - 0.5))) +
    headingHeight(points) +
    0.7;
  const keepsAllWords = (points: number) =>
    columns
      .flatMap(({ heading, bullets }) => [heading, ...linesOf(bullets).map(({ text }) => text)])
      .every((text) => keepsWords(text, points, width - 0.5 - BULLET, look));
  // Those of one slide stay alike.
  const points =
    sizeFor(look.largest, LEAST_IN_COLUMN, (size) => heightAt(size) <= box.h && keepsAllWords(size)) ??
    LEAST_IN_COLUMN;
  const [h, headingH] = [Math.min(box.h, heightAt(points)), headingHeight(points)];
  const fitting = columns.map(({ heading, bullets }, index) => {
    const { x, y, w } = boxOf(index);
    slide.addShape("rect", { x, y, w, h, fill: { color: COLOURS.shade } });
    const head = {
      fill: { color: look.accent },
      color: COLOURS.paper,
      fontSize: points,
      bold: true,
    };
    slide.addText(heading, {
      x,
      y,
      w,
      h: headingH,
      ...head,
      ...typeOf(look, heading),
      align: "center",
      valign: "middle",
    });
    const inside = { x: x + 0.25, y: y + headingH + 0.3, w: w - 0.5, h: h - headingH - 0.4 };
    return addBullets(slide, bullets, inside, { ...look, largest: points }, { least: LEAST_IN_COLUMN });
  });
  return fitting.every(Boolean);
}

const heightOfLines = (count: number, points: number) =>
  (count * points * 1.25) / 72 + (count - 1) * TALLER * points;

/**
 * What a class fills in together is about as long as what stands beside it. On paper, an empty column gets all that the others leave,
 * since people write larger there.
 */
function withLikelyEntries(rows: readonly string[][]): readonly string[][] {
  if (isMostlyToWriteIn(rows)) return rows;
  const [heads = [], ...entries] = rows;
  const isEmpty = heads.map((_, column) => entries.every((row) => !row[column]?.trim()));
  const longestIn = (row: readonly string[]) =>
    row.reduce((longest, text) => (lineWidth(text) > lineWidth(longest) ? text : longest), "");
  return [
    heads,
    ...entries.map((row) => row.map((text, column) => (isEmpty[column] ? longestIn(row) : text))),
  ];
}

/** In the largest letters that leave its words whole. `height` has room for the widest typeface that may be there. */
function fitTable(rows: readonly string[][], box: Pick<Box, "w" | "h">, look: DeckLook) {
  const columnCount = Math.max(...rows.map(({ length }) => length));
  const texts = rows.map((row) => Array.from({ length: columnCount }, (_, column) => row[column] ?? ""));
  const filled = withLikelyEntries(texts);
  const roomAt = (letters: number) => ({ letters, width: box.w * 72, padding: CELL_PADDING * 72 });
  const at = (points: number) => {
    const widths = columnShares(filled, roomAt(points)).map((share) => share * box.w - 2 * CELL_PADDING);
    const lines = linesOfRows(
      texts,
      widths.map((width) => width * 72),
      points,
    );
    return { widths, height: lines.reduce((sum, count) => sum + heightOfLines(count, points), 0) };
  };
  // Large letters matter more than the room around them.
  const leastPadding = (points: number) => CELL_MARGINS + TALLER * points;
  const fitting = sizeFor(look.largest, 12, (size) => {
    const { widths, height } = at(size);
    return (
      height + leastPadding(size) * texts.length <= box.h &&
      keepsWordsWhole(texts, roomAt(size)) &&
      texts.every((row) => row.every((text, column) => keepsWords(text, size, widths[column] ?? 1, look)))
    );
  });
  const fontSize = fitting ?? 12;
  const { widths, height } = at(fontSize);
  const padding = Math.max(leastPadding(fontSize), Math.min(fontSize / 70, (box.h - height) / texts.length));
  // Programs make a row higher for a line that it has no room for, but none lower.
  const rowHeights = texts.map((row, index) => {
    const rooms = row.map((text, column) => {
      const isPlainArabic = index > 0 && hasReversedLetter(text);
      return ((widths[column] ?? 1) * 72) / (isPlainArabic ? NARROW_ARABIC : 1);
    });
    const [count = 1] = linesOfRows([row], rooms, fontSize);
    return heightOfLines(count, fontSize) + padding;
  });
  return { texts, filled, fitting, fontSize, widths, rowHeights, height: height + padding * texts.length };
}

/** Of what stands above a list, and the place of that with its largest letters. */
interface RoomAbove {
  readonly room: Box;
  readonly below: Box;
  readonly points: number;
  readonly columns: number;
}

/**
 * A wide table beside a list would be smaller than the other text. Answers the room that it has above the list, and where that
 * begins, if its letters are larger so.
 */
export function roomAboveList(
  rows: readonly string[][],
  bullets: Bullets,
  { whole, beside }: { whole: Box; beside: Box },
  look: DeckLook,
): RoomAbove | null {
  const { fitting: narrow = 0 } = fitTable(rows, beside, look);
  if (narrow >= Math.min(look.points, look.largest)) return null;
  const room = { ...whole, h: whole.h - heightOfBullets(bullets, look.points, whole.w) - GAP };
  const { fitting: points = 0, height } = fitTable(rows, room, look);
  const taken = height + GAP;
  return points > narrow
    ? { room, below: { ...whole, y: whole.y + taken, h: whole.h - taken }, points, columns: 1 }
    : null;
}

export function addTable(slide: Slide, rows: readonly string[][], box: Box, look: DeckLook): boolean {
  const { accent, type } = look;
  const { texts, filled, fitting, fontSize, widths, rowHeights } = fitTable(rows, box, look);
  if (type.rtlMode) for (const row of [widths, ...texts]) row.reverse();
  const [none, line] = [{ type: "none" }, { type: "solid", pt: 0.75, color: COLOURS.line }] as const;
  // Whoever writes in it needs to see its cells.
  const besides = isMostlyToWriteIn(texts) ? line : none;
  const cells = texts.map((row, index) =>
    row.map((text, column): PptxGenJS.TableCell => {
      const isRight =
        type.rtlMode || (column > 0 && isFigureColumn(filled.slice(1).map((other) => other[column] ?? "")));
      const header = index === 0 && { bold: true, color: COLOURS.paper, fill: { color: accent } };
      const align = isRight ? "right" : "left";
      return {
        text,
        options: {
          ...typeOf(look, text),
          color: COLOURS.text,
          ...header,
          align,
          border: [none, besides, line, besides],
        },
      };
    }),
  );
  slide.addTable(cells, {
    x: box.x,
    y: box.y,
    w: box.w,
    colW: widths.map((width) => width + 2 * CELL_PADDING),
    rowH: rowHeights,
    fontSize,
    valign: "middle",
  });
  return fitting !== undefined;
}

/** With as many decimals as any of them has, up to two: "20,731.0" beside "20,203.56" looks like a mistake. */
function numberFormatOf(values: readonly number[]): string {
  const decimals =
    [0, 1].find((places) => values.every((value) => value === Number(value.toFixed(places)))) ?? 2;
  return `#,##0${decimals ? `.${"0".repeat(decimals)}` : ""}`;
}

/** Of a value with the blank to the next one, in heights of its letters. */
function labelWidth(value: number, format: string): number {
  const [code = ""] = format.split(";");
  const places = /\.(0+)/.exec(code)?.[1]?.length ?? 0;
  const digits = (code.endsWith("%") ? 100 * value : value).toLocaleString("en-US", {
    minimumFractionDigits: places,
    maximumFractionDigits: places,
  });
  const signs = [...(digits + code.replace(/[#0,.\\"]/g, ""))];
  return signs.reduce((sum, sign) => sum + (/[,.\s]/.test(sign) ? 0.27 : 0.57 * textWidth(sign)), 0.25);
}

/**
 * The size in which each value can be read: 460 beside 605 would become 460605, and one that reaches over a taller bar is
 * lost in its colour. Undefined when there is no room for them.
 */
function valuePoints(chart: Chart, box: Box, format: string, most: number): number | undefined {
  const { type, labels, series } = chart;
  const sizes = Array.from({ length: most - LEAST_CHART_POINTS + 1 }, (_, less) => most - less);
  // Lines have their axis beside them.
  const place = (box.w * (type === "line" ? 0.87 : 0.95) * 72) / labels.length;
  const bar = type === "line" ? 0 : place / (series.length + 0.6);
  const all = series.flatMap(({ values }, index) =>
    values.flatMap((value, label) =>
      value === null ? [] : { value, x: label * place + index * bar, width: labelWidth(value, format) },
    ),
  );
  if (type === "bar") {
    const points = Math.min(most, Math.floor(heightOfBars(chart, box, most) / all.length));
    return points < LEAST_BAR_POINTS ? undefined : points;
  }
  const values = all.map(({ value }) => value);
  const height = (box.h * 0.7 * 72) / (Math.max(0, ...values) - Math.min(0, ...values));
  const areClear = (one: (typeof all)[0], other: (typeof all)[0], points: number) => {
    const distance = Math.abs(one.x - other.x);
    const isTaller = one.value * other.value > 0 && Math.abs(other.value) > Math.abs(one.value);
    const reach = (points * one.width) / 2 - (distance - bar / 2);
    if (bar && isTaller && reach > points / 2) return false;
    return (
      distance >= (points * (one.width + other.width)) / 2 ||
      Math.abs(one.value - other.value) * height >= points * 1.2
    );
  };
  return sizes.find((points) =>
    all.every((one) => all.every((other) => one === other || areClear(one, other, points))),
  );
}

/** Of all that stand below each other, in points. A legend takes the room of two lines, and an axis too. */
const heightOfBars = ({ series }: Chart, box: Box, points: number, hasAxis = false): number =>
  box.h * 0.8 * 72 - 2 * points * (Number(series.length > 1) + Number(hasAxis));

/** A real chart with its data, which the user can edit. Answers whether the names of its bars can be read. */
export function addChart(slide: Slide, chart: Chart, box: Box, look: DeckLook): boolean {
  const { accent, type } = look;
  const { labels, series, title, colours } = chart;
  const [isPie, isBars] = [chart.type === "pie", chart.type === "column" || chart.type === "bar"];
  const isScatter = chart.type === "scatter";
  const isAcross = chart.type === "bar";
  const values = series.flatMap((one) => one.values.filter((value) => value !== null));
  const format = chart.format ?? numberFormatOf(values);
  const labelPoints =
    isPie || isScatter || (values.length > MOST_VALUE_LABELS && !isAcross)
      ? undefined
      : valuePoints(chart, box, format, chartSizeFor(look));
  const hasValueLabels = labelPoints !== undefined;
  const widest = Math.max(...labels.map(textWidth));
  const categoryPoints = Math.floor(
    isAcross
      ? heightOfBars(chart, box, chartSizeFor(look), !hasValueLabels) / labels.length / LINE_OF_NAMES
      : ((box.w * 0.9) / labels.length / widest / 0.52) * 72,
  );
  const leastPoints = isAcross ? SMALLEST_BAR_POINTS : LEAST_CHART_POINTS;
  const namePoints = Math.max(leastPoints, Math.min(chartSizeFor(look), categoryPoints));
  const sizes = {
    title: chartSizeFor(look),
    legend: chartSizeFor(look),
    dataLabel: Math.min(labelPoints ?? chartSizeFor(look), isAcross ? namePoints : Number.POSITIVE_INFINITY),
    catAxisLabel: namePoints,
    valAxisLabel: chartSizeFor(look),
    catAxisTitle: chartSizeFor(look),
    valAxisTitle: chartSizeFor(look),
  };
  const lettering = Object.entries(sizes).flatMap(([part, fontSize]) => [
    [`${part}FontFace`, type.fontFace],
    [`${part}FontSize`, fontSize],
    [`${part}Color`, COLOURS.text],
  ]);
  const usual = [accent, ...SERIES_COLOURS];
  const ofSeries = series.map(({ name }, index) => colours[name] ?? usual[index % usual.length] ?? accent);
  const isByLabel = isPie || labels.some((label) => colours[label]);
  const ofLabels = labels.map(
    (label, index) => colours[label] ?? (isPie ? usual[index % usual.length] : ofSeries[0]) ?? accent,
  );
  // The library has no word for a missing value, and takes it.
  const data = series.map((one) => ({ ...one, values: one.values as number[], labels }));
  const [along, up] = chart.axes ?? [];
  const alongAxis = { name: along ?? "x", values: labels.map(Number), labels };
  slide.addChart(chart.type === "column" ? "bar" : chart.type, isScatter ? [alongAxis, ...data] : data, {
    ...box,
    ...Object.fromEntries(lettering),
    ...(title && { showTitle: true, title, altText: title }),
    chartColors: isByLabel ? ofLabels : ofSeries,
    barDir: chart.type === "bar" ? "bar" : "col",
    // Bars would run from the bottom up, against the order of the labels.
    ...(chart.type === "bar" && { catAxisOrientation: "maxMin" }),
    ...(isScatter && {
      ...(along && { showCatAxisTitle: true, catAxisTitle: along }),
      ...(up && { showValAxisTitle: true, valAxisTitle: up }),
      ...(chart.lineFrom !== undefined && {
        catAxisMinVal: Math.min(chart.lineFrom, ...labels.map(Number)),
      }),
      lineSize: areJoined(chart) ? 2.25 : 0,
      lineSmooth: chart.line === "smooth",
      lineDataSymbolSize: dotSize(9, values.length),
      // The border of each would make it larger again.
      lineDataSymbolLineSize: 0.1,
      catGridLine: { color: COLOURS.line, size: 0.5 },
    }),
    ...((chart.type === "line" || areJoined(chart)) &&
      hidesLine(labels.length) && {
        lineSize: 2.25,
        lineDataSymbolSize: THIN_MARK,
        lineDataSymbolLineSize: 0.1,
        catAxisMajorTickMark: "none",
      }),
    // The length of a bar is its value only when it starts at zero.
    ...(isBars && Math.min(...values) >= 0 && { valAxisMinVal: 0 }),
    ...(chart.min !== undefined && { valAxisMinVal: chart.min }),
    ...(chart.max !== undefined && { valAxisMaxVal: chart.max }),
    barGapWidthPct: 60,
    showLegend: isPie || series.length > 1,
    legendPos: isPie ? "r" : "b",
    showValue: hasValueLabels,
    showPercent: isPie,
    dataLabelPosition: chart.type === "line" ? "t" : "outEnd",
    dataLabelFormatCode: isPie ? "0%" : format,
    valAxisLabelFormatCode: format,
    valAxisHidden: hasValueLabels && isBars,
    valAxisLineShow: false,
    valGridLine: hasValueLabels && isBars ? { style: "none" } : { color: COLOURS.line, size: 0.5 },
    catAxisLineColor: COLOURS.line,
    // Beside the axis, the bars of negative values would cover them.
    catAxisLabelPos: "low",
    displayBlanksAs: "gap",
  });
  return !isAcross || categoryPoints >= LEAST_BAR_POINTS;
}

/** Boxes from their common corner, and the size of them all. */
interface Arranged {
  readonly boxes: readonly Box[];
  readonly w: number;
  readonly h: number;
}

/** In rows of one width, as many of them as leave the smallest picture the most room. */
export function arrangePictures(pictures: readonly Picture[], room: Pick<Box, "w" | "h">): Arranged {
  const inRows = (count: number): Arranged => {
    const rows = Array.from({ length: count }, (_, row) =>
      pictures.slice(
        Math.round((row * pictures.length) / count),
        Math.round(((row + 1) * pictures.length) / count),
      ),
    );
    const shapeOf = (row: readonly Picture[]) =>
      row.reduce((sum, { width, height }) => sum + width / height, 0);
    const heightsAt = (w: number) => rows.map((row) => (w - PICTURE_GAP * (row.length - 1)) / shapeOf(row));
    const heightAt = (w: number) =>
      heightsAt(w).reduce((sum, height) => sum + height, PICTURE_GAP * (count - 1));
    // The height of them all grows evenly with their width.
    const growth = heightAt(room.w) - heightAt(room.w - 1);
    const w = Math.min(room.w, room.w - (heightAt(room.w) - room.h) / growth);
    let y = 0;
    const boxes = rows.flatMap((row, index) => {
      const h = heightsAt(w)[index] ?? 0;
      let x = 0;
      const placed = row.map(({ width, height }) => {
        const box = { x, y, w: (h * width) / height, h };
        x += box.w + PICTURE_GAP;
        return box;
      });
      y += h + PICTURE_GAP;
      return placed;
    });
    return { boxes, w, h: heightAt(w) };
  };
  const smallestIn = ({ boxes }: Arranged) => Math.min(...boxes.map(({ w, h }) => (w > 0 ? w * h : 0)));
  return pictures
    .map((_, index) => inRows(index + 1))
    .reduce((best, one) => (smallestIn(one) > smallestIn(best) ? one : best));
}

/** A point and what stands below it stay together. */
function inColumns(bullets: Bullets, count: number): Bullets[] {
  const points = bullets.flatMap((item, index) => (Array.isArray(item) ? [] : [index]));
  const middle = points[Math.ceil(points.length / 2)];
  return count < 2 || !middle ? [bullets] : [bullets.slice(0, middle), bullets.slice(middle)];
}

/**
 * A wide picture is larger above its words than beside them, mostly where these stand in two columns. They keep their usual size
 * there. Null for other pictures.
 */
export function roomAboveWords(
  pictures: readonly Picture[],
  words: Bullets,
  { whole, beside, mayPart }: { whole: Box; beside: Box; mayPart: boolean },
  look: DeckLook,
): RoomAbove | null {
  const points = Math.min(look.points, look.largest);
  const space = isForLastRow(look) ? LEAST_SPACE : SPACE;
  const areaOf = ({ w, h }: Arranged) => w * h;
  const sizes = (mayPart ? [1, 2] : [1]).map((columns) => {
    const { w } = sideBySide(whole, columns, look)(0);
    const heights = inColumns(words, columns).map((part) => heightOfBullets(part, points, w, space));
    // Sums of fractions are hardly ever exact.
    const h = whole.h - Math.max(...heights) - 1.1 * GAP;
    return { columns, all: arrangePictures(pictures, { ...whole, h: Math.max(h, 0.1) }) };
  });
  const { columns, all } = sizes.reduce((best, one) => (areaOf(one.all) > areaOf(best.all) ? one : best));
  if (areaOf(all) <= areaOf(arrangePictures(pictures, beside))) return null;
  const taken = all.h + GAP;
  return {
    room: { ...whole, h: all.h },
    below: { ...whole, y: whole.y + taken, h: whole.h - taken },
    points: look.largest,
    columns,
  };
}

export function addPictures(
  slide: Slide,
  pictures: readonly Picture[],
  box: Box,
  { altText, look }: { altText: string; look: DeckLook },
): void {
  const { boxes, ...all } = arrangePictures(pictures, box);
  const [left, top] = [box.x + (box.w - all.w) / 2, box.y + (box.h - all.h) / 2];
  for (const [index, { type, data }] of pictures.entries()) {
    const { x = 0, y = 0, w = 0, h = 0 } = boxes[index] ?? {};
    const content = `image/${type === "jpg" ? "jpeg" : "png"};base64,${data.toString("base64")}`;
    const along = look.type.rtlMode ? all.w - x - w : x;
    slide.addImage({ data: content, altText, w, h, x: left + along, y: top + y });
  }
}
