/* What can stand on a slide. Those that hold text answer whether it fits its box. */
import type PptxGenJS from "pptxgenjs";
import { isSize } from "../../../shared/text-direction/index.ts";
import {
  COLOURS,
  columnShares,
  gapsWidth,
  hasReversedLetter,
  isFigureColumn,
  SERIES_COLOURS,
  textWidth,
} from "../look.ts";
import { fitInto, type Picture } from "../picture.ts";
import type { Box, Bullets, Chart, DeckLook, Frame, SlidePlan } from "./deck.ts";

type Slide = PptxGenJS.Slide;

/** On a slide that runs from the right, "+18%" and an English name still run from the left. */
export const typeOf = ({ type }: DeckLook, text: string): DeckLook["type"] => ({
  ...type,
  rtlMode: type.rtlMode && (hasReversedLetter(text) || isSize(text)),
});

export const GAP = 0.3;
/** Above and below the text of a table's cell, in inches. */
const CELL_MARGINS = 0.1;
const LEAST_CHART_POINTS = 14;
const USUAL_FIGURE = 40;
/** Above and below a key figure with its label, in inches. */
const FIGURE_MARGINS = 0.2;
/** What the last row of a large room can read. */
export const SEEN_FROM_AFAR = 28;
/** Between the sizes of lists, so that those of most slides are alike. */
const STEP = 4;
/** More are a table. */
const MOST_VALUE_LABELS = 16;
/** Of a title's size. */
const HARDLY_SMALLER = 0.1;
/** In inches for each point. A line of Chinese is taller by it than others. */
const TALLER = 0.003;

const widthOf = (text: string, points: number) => (textWidth(text) * points * 0.52) / 72;

/** In inches. */
function boldWidthOf(text: string, points: number): number {
  const wide = textWidth(text) - text.length;
  return ((wide + 0.6 * (text.length - wide) + gapsWidth(text)) * 1.03 * points) / 72;
}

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
  // Letters that are hardly smaller, even than the least, save a last line that would hold a character or two.
  const linesAt = (size: number) =>
    texts.reduce((sum, text) => sum + Math.ceil(boldWidthOf(text, size) / box.w), 0);
  const smaller = Array.from({ length: Math.floor(points * HARDLY_SMALLER) }, (_, less) => points - less - 1);
  return smaller.find((size) => linesAt(size) < linesAt(points)) ?? points;
}

export const titlesIn = (plans: readonly SlidePlan[], wanted: SlidePlan["layout"] = "content"): string[] =>
  plans.filter(({ layout }) => layout === wanted).map(({ title }) => title);

function sideBySide(box: Box, count: number, { type }: DeckLook): (index: number) => Box {
  const w = (box.w - GAP * (count - 1)) / count;
  return (index) => ({ ...box, w, x: box.x + (type.rtlMode ? count - 1 - index : index) * (w + GAP) });
}

const linesOf = (bullets: Bullets) =>
  bullets.flatMap((item) => [item].flat().map((text) => ({ text, level: Array.isArray(item) ? 1 : 0 })));

/** In inches, before their texts. */
const BULLET = 0.4;

const heightOfBullets = (bullets: Bullets, points: number, width: number) =>
  linesOf(bullets).reduce(
    (sum, { text }) => sum + heightOf(text, points, width - BULLET) + (points * 0.7) / 72,
    0,
  );

/** Those in which no word breaks, nor a short line of Chinese, which has no blanks. */
function largerSizes(
  texts: readonly { readonly text: string; readonly width: number }[],
  { points = 0, largest = 0 }: DeckLook,
): number[] {
  const words = texts.flatMap(({ text, width }) => text.split(/\s+/).map((word) => ({ word, width })));
  const sizes = Array.from(
    { length: Math.ceil((largest - points) / STEP) },
    (_, less) => largest - STEP * less,
  );
  return sizes.filter((size) => words.every(({ word, width }) => widthOf(word, size) <= width));
}

/** From the deck's own size down to the least of the usual ones. */
const sizesFor = ({ points }: DeckLook, usual: readonly number[]): readonly number[] =>
  points ? [points, ...[25, 22, 20, ...usual].filter((size) => size < points), Math.min(...usual)] : usual;

/** Around a chart. What the last row of a large room reads is not much smaller than the text. */
const chartSizeFor = ({ points }: DeckLook): number =>
  Math.max(LEAST_CHART_POINTS, Math.round(0.75 * (points ?? 0)));

export function addBullets(
  slide: Slide,
  bullets: Bullets,
  box: Box,
  look: DeckLook,
  usual = [22, 20, 18],
  hasMarks = true,
): boolean {
  const lines = linesOf(bullets).map(({ text }) => ({ text, width: box.w - BULLET }));
  const sizes = [...largerSizes(lines, look), ...sizesFor(look, usual)];
  const type = typeOf(
    look,
    linesOf(bullets)
      .map(({ text }) => text)
      .join(),
  );
  const fits = (points: number) => heightOfBullets(bullets, points, box.w) <= box.h;
  const points = sizes.find(fits) ?? Math.min(...sizes);
  const paragraphs = linesOf(bullets).map(({ text, level }) => ({
    text,
    options: {
      ...type,
      fontSize: points - 3 * level,
      color: level ? COLOURS.quiet : COLOURS.text,
      ...(hasMarks && {
        bullet: { indent: Math.max(18, Math.round(points * 0.65)), ...(level && { characterCode: "2013" }) },
      }),
      indentLevel: level,
      paraSpaceAfter: points * 0.7,
      align: hasMarks ? (type.rtlMode ? ("right" as const) : ("left" as const)) : ("center" as const),
      breakLine: true,
    },
  }));
  slide.addText(paragraphs, { ...box, valign: hasMarks ? "top" : "middle", margin: 0 });
  return fits(points);
}

export function addFigures(
  slide: Slide,
  figures: NonNullable<SlidePlan["figures"]>,
  box: Box,
  look: DeckLook,
): boolean {
  const boxOf = sideBySide(box, figures.length, look);
  const usualLabel = Math.max(16, look.points ?? 0);
  const hasRoomFor = (size: number) =>
    figures.every(
      ({ label }) =>
        heightOf(label, usualLabel, boxOf(0).w - 0.3) <= box.h - FIGURE_MARGINS - (size * 1.25) / 72,
    );
  const largest = 1.5 * (look.largest ?? 0);
  // Where all is to be read from afar, they stay the largest.
  const larger = Array.from({ length: 20 }, (_, less) => largest - STEP * less).filter(
    (size) => size > USUAL_FIGURE && hasRoomFor(size),
  );
  const points = [...larger, USUAL_FIGURE, 32, 26].find((size) =>
    figures.every(({ value }) => heightOf(value, size * 1.15, boxOf(0).w - 0.3) < size / 40),
  );
  // Above each other, with the margins of the box.
  const labelBox = { w: boxOf(0).w - 0.3, h: box.h - FIGURE_MARGINS - ((points ?? 26) * 1.25) / 72 };
  const labelPoints = pointsFor(
    figures.map(({ label }) => label),
    { usual: usualLabel, least: 16 },
    labelBox,
  );
  figures.forEach(({ value, label }, index) => {
    const lines = [
      {
        text: value,
        options: {
          ...typeOf(look, value),
          fontSize: points ?? 26,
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
      fill: { color: COLOURS.shade },
      align: "center",
      valign: "middle",
    });
  });
  return points !== undefined;
}

export function addColumns(
  slide: Slide,
  columns: NonNullable<SlidePlan["columns"]>,
  box: Box,
  look: DeckLook,
): boolean {
  const boxOf = sideBySide(box, columns.length, look);
  const usual = columns.length > 2 ? 18 : 20;
  const tallestAt = (points: number) =>
    Math.max(...columns.map(({ bullets }) => heightOfBullets(bullets, points, boxOf(0).w - 0.5)));
  const tallest = tallestAt(
    sizesFor(look, [usual]).find((points) => tallestAt(points) + 1.4 <= box.h) ?? usual,
  );
  const h = Math.min(box.h, tallest + 1.4);
  const fitting = columns.map(({ heading, bullets }, index) => {
    const { x, y, w } = boxOf(index);
    slide.addShape("rect", { x, y, w, h, fill: { color: COLOURS.shade } });
    const head = {
      fill: { color: look.accent },
      color: COLOURS.paper,
      fontSize: look.points ?? 20,
      bold: true,
    };
    slide.addText(heading, {
      x,
      y,
      w,
      h: 0.7,
      ...head,
      ...typeOf(look, heading),
      align: "center",
      valign: "middle",
    });
    const inside = { x: x + 0.25, y: y + 1, w: w - 0.5, h: h - 1.1 };
    // Those of one slide stay alike.
    return addBullets(slide, bullets, inside, { ...look, largest: look.points }, [usual, 16]);
  });
  return fitting.every(Boolean);
}

export function addTable(slide: Slide, rows: readonly string[][], box: Box, look: DeckLook): boolean {
  const { accent, type } = look;
  const columnCount = Math.max(...rows.map(({ length }) => length));
  const texts = rows.map((row) => Array.from({ length: columnCount }, (_, column) => row[column] ?? ""));
  const colW = columnShares(texts).map((share) => share * box.w);
  if (type.rtlMode) for (const row of [colW, ...texts]) row.reverse();
  const widthIn = (column: number) => (colW[column] ?? 1) - 0.25;
  const heightsAt = (points: number) =>
    texts.map((row) => Math.max(...row.map((text, column) => heightOf(text, points, widthIn(column)))));
  const cellTexts = texts.flatMap((row) => row.map((text, column) => ({ text, width: widthIn(column) })));
  // Large letters matter more than the room around them.
  const leastPadding = (points: number) => (look.points ? CELL_MARGINS + TALLER * points : points / 70);
  const paddingAt = (points: number) => {
    const left = box.h - heightsAt(points).reduce((sum, height) => sum + height);
    return Math.max(leastPadding(points), Math.min(points / 70, left / texts.length));
  };
  const fitting = [...largerSizes(cellTexts, look), ...sizesFor(look, [18, 16, 14, 12])].find(
    (points) => heightsAt(points).reduce((sum, height) => sum + height + leastPadding(points), 0) <= box.h,
  );
  const [none, line] = [{ type: "none" }, { type: "solid", pt: 0.75, color: COLOURS.line }] as const;
  const cells = texts.map((row, index) =>
    row.map((text, column): PptxGenJS.TableCell => {
      const isRight =
        type.rtlMode || (column > 0 && isFigureColumn(texts.slice(1).map((other) => other[column] ?? "")));
      const header = index === 0 && { bold: true, color: COLOURS.paper, fill: { color: accent } };
      const align = isRight ? "right" : "left";
      return {
        text,
        options: {
          ...typeOf(look, text),
          color: COLOURS.text,
          ...header,
          align,
          border: [none, none, line, none],
        },
      };
    }),
  );
  const fontSize = fitting ?? 12;
  slide.addTable(cells, {
    x: box.x,
    y: box.y,
    w: box.w,
    colW,
    rowH: heightsAt(fontSize).map((height) => height + paddingAt(fontSize)),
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
  if (type === "bar") return sizes.find((points) => points <= (box.h * 0.8 * 72) / all.length);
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

/** A real chart with its data, which the user can edit. */
export function addChart(slide: Slide, chart: Chart, box: Box, look: DeckLook): void {
  const { accent, type } = look;
  const { labels, series, title, colours } = chart;
  const [isPie, isBars] = [chart.type === "pie", chart.type === "column" || chart.type === "bar"];
  const values = series.flatMap((one) => one.values.filter((value) => value !== null));
  const format = chart.format ?? numberFormatOf(values);
  const labelPoints =
    isPie || values.length > MOST_VALUE_LABELS
      ? undefined
      : valuePoints(chart, box, format, chartSizeFor(look));
  const hasValueLabels = labelPoints !== undefined;
  const widest = Math.max(...labels.map(textWidth));
  const categoryPoints =
    (chart.type === "bar" ? (box.h * 0.8) / values.length : (box.w * 0.9) / labels.length / widest / 0.52) *
    72;
  const sizes = {
    title: chartSizeFor(look),
    legend: chartSizeFor(look),
    dataLabel: labelPoints ?? chartSizeFor(look),
    catAxisLabel: Math.max(LEAST_CHART_POINTS, Math.min(chartSizeFor(look), Math.floor(categoryPoints))),
    valAxisLabel: chartSizeFor(look),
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
  slide.addChart(chart.type === "column" ? "bar" : chart.type, data, {
    ...box,
    ...Object.fromEntries(lettering),
    ...(title && { showTitle: true, title, altText: title }),
    chartColors: isByLabel ? ofLabels : ofSeries,
    barDir: chart.type === "bar" ? "bar" : "col",
    // Bars would run from the bottom up, against the order of the labels.
    ...(chart.type === "bar" && { catAxisOrientation: "maxMin" }),
    // The length of a bar is its value only when it starts at zero.
    ...(isBars && Math.min(...values) >= 0 && { valAxisMinVal: 0 }),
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
}

export function addPicture(slide: Slide, picture: Picture, box: Box, altText: string): void {
  const { width: w, height: h } = fitInto(picture, box.w, box.h);
  const data = `image/${picture.type === "jpg" ? "jpeg" : "png"};base64,${picture.data.toString("base64")}`;
  slide.addImage({ data, altText, w, h, x: box.x + (box.w - w) / 2, y: box.y + (box.h - h) / 2 });
}
