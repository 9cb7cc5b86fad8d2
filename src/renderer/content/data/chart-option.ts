import { type Direction, directionOfLines } from "../../../shared/text-direction/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { fieldsOf, firstText, isPlainRecord, listOf, textOf } from "../../../shared/values/index.ts";

const PIE_TYPES = ["pie", "donut"];
const SERIES_TYPES = ["line", "scatter"];
const NAME_KEYS = ["name", "label", "category"];
const VALUE_KEYS = ["value", "count", "total", "amount"];
const LONG_NAME = 8;

const chartTypeOf = ({ chartType, kind, variant }: LooseRecord): string =>
  firstText(chartType, kind, variant).toLowerCase();

/** Diagrams have a language and a renderer of their own. */
export function isDataChartBlock(block: LooseRecord): boolean {
  const type = chartTypeOf(block);
  return type !== "" && type !== "mermaid";
}

interface Point {
  name: string;
  value: number;
}

function columnKey(column: unknown): string {
  return textOf(isPlainRecord(column) ? column.key : column);
}

/** The rows of a block as named numbers; of a record, the first field counts that is there. */
function readPoints(block: LooseRecord, nameKeys: readonly string[], valueKeys: readonly string[]): Point[] {
  const [nameColumn, valueColumn] = listOf(block.columns).map(columnKey);
  const rows = listOf(block.rows);
  return (rows.length ? rows : listOf(block.data)).map((row) => {
    const first = (keys: readonly (string | undefined)[], cell: number): unknown => {
      if (Array.isArray(row)) return row[cell];
      return (
        isPlainRecord(row) &&
        keys.map((key) => key && row[key]).find((value) => value !== undefined && value !== null)
      );
    };
    const name = first([nameColumn, ...nameKeys], 0);
    const value = Number(first([valueColumn, ...valueKeys], 1));
    return { name: name ? String(name) : "", value: Number.isFinite(value) ? value : 0 };
  });
}

function optionFromPie(block: LooseRecord): LooseRecord {
  const points = readPoints(block, [...NAME_KEYS, "title"], VALUE_KEYS);
  return {
    tooltip: { trigger: "item" },
    legend: { type: "scroll", bottom: 0 },
    series: [
      {
        type: "pie",
        radius: ["42%", "72%"],
        center: ["50%", "45%"],
        avoidLabelOverlap: true,
        label: { formatter: "{b}: {d}%" },
        data: points.filter(({ name, value }) => name || value),
      },
    ],
  };
}

function optionFromAxisChart(block: LooseRecord, type: string): LooseRecord {
  const points = readPoints(block, [...NAME_KEYS, "date", "x"], [...VALUE_KEYS, "y"]);
  const names = points.map(({ name }) => name);
  const rotate = names.some((name) => name.length > LONG_NAME) ? 24 : 0;
  return {
    tooltip: { trigger: "axis" },
    grid: { left: 48, right: 24, bottom: 48, top: 28 },
    xAxis: { type: "category", data: names, axisLabel: { interval: 0, rotate } },
    yAxis: { type: "value" },
    series: [{ type, data: points.map(({ value }) => value), ...(type === "line" ? { smooth: true } : {}) }],
  };
}

/** What the chart library is to draw for a block. */
export function normalizeChartOption(block: LooseRecord): LooseRecord {
  const { option, spec } = block;
  if (isPlainRecord(option)) return option;
  if (isPlainRecord(spec) && (spec.series || spec.xAxis || spec.yAxis)) return spec;
  const type = chartTypeOf(block);
  if (PIE_TYPES.includes(type)) return optionFromPie(block);
  return optionFromAxisChart(block, SERIES_TYPES.includes(type) ? type : "bar");
}

/** Else the library writes the figures of its axes and tooltips in English. */
export function withFiguresIn(language: unknown, option: LooseRecord): LooseRecord {
  const known = typeof language === "string" && /^[a-z]{2,3}(?:-\w{1,8})*$/i.test(language);
  if (!known) return option;
  const write = (value: unknown) =>
    typeof value === "number" ? value.toLocaleString(language, { maximumFractionDigits: 6 }) : textOf(value);
  const axisOf = (axis: unknown) =>
    isPlainRecord(axis) && axis.type === "value" ? { ...axis, axisLabel: { formatter: write } } : axis;
  const { tooltip, xAxis, yAxis } = option;
  return {
    ...option,
    ...(isPlainRecord(tooltip) && { tooltip: { ...tooltip, valueFormatter: write } }),
    ...(isPlainRecord(xAxis) && { xAxis: axisOf(xAxis) }),
    ...(isPlainRecord(yAxis) && { yAxis: axisOf(yAxis) }),
  };
}

/** How the names of its series, slices and axes run. */
export function directionOfChart({ series, xAxis, yAxis }: LooseRecord): Direction {
  const names = [series, xAxis, yAxis].flat().flatMap((part) => {
    const { name, data } = fieldsOf(part);
    return [name, ...listOf(data).map((point) => (isPlainRecord(point) ? point.name : point))].map(textOf);
  });
  return directionOfLines(names.join("\n"));
}

/**
 * An Arabic name has its colour on the right, where it begins. On its left, the colour would seem to be the next one's. And months or bars
 * begin on the right, as the text beside them does.
 */
export function withArabicFromRight(option: LooseRecord): LooseRecord {
  if (directionOfChart(option) === "ltr") return option;
  const turned = (parts: unknown, more: LooseRecord) => {
    const turn = (part: unknown) => (isPlainRecord(part) ? { ...more, ...part } : part);
    return Array.isArray(parts) ? parts.map(turn) : turn(parts);
  };
  const { legend, xAxis, yAxis } = option;
  return {
    ...option,
    ...(legend !== undefined && { legend: turned(legend, { align: "right" }) }),
    ...(xAxis !== undefined && { xAxis: turned(xAxis, { inverse: true }) }),
    ...(isPlainRecord(yAxis) && { yAxis: turned(yAxis, { position: "right" }) }),
  };
}

/**
 * A chart that a tool described, without what would make markup or links of its texts: tooltips are drawn like the
 * rest of the chart, and the table view of the tool box is left out.
 */
export function withoutMarkup(option: LooseRecord): LooseRecord {
  const entries = Object.entries(option).filter(
    ([name, value]) => name !== "dataView" && !(/^(?:sub)?link$/.test(name) && typeof value === "string"),
  );
  return Object.fromEntries(
    entries.map(([name, value]) => {
      if (name === "dataset") return [name, value];
      const clean = cleanValue(value);
      return [name, name === "tooltip" ? drawnTooltip(clean) : clean];
    }),
  );
}

function cleanValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(cleanValue);
  return isPlainRecord(value) ? withoutMarkup(value) : value;
}

function drawnTooltip(tooltip: unknown): unknown {
  if (Array.isArray(tooltip)) return tooltip.map(drawnTooltip);
  return isPlainRecord(tooltip) ? { ...tooltip, renderMode: "richText" } : tooltip;
}
