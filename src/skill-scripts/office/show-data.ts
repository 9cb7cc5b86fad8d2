import * as z from "zod";
import { textWidth } from "./look.ts";
import { officeCommand, readJson, refusal, showBelowAnswer } from "./office-call.ts";
import { dotSize } from "./scatter-lines.ts";
import { type Chart, chartSchema } from "./slides/deck.ts";
import { languageNamed } from "./templates/spelling.ts";

const tableSchema = z.strictObject({
  title: z.string().default(""),
  table: z
    .array(z.array(z.union([z.string(), z.number(), z.null()])).min(1))
    .min(2)
    .max(501),
});
const shownChartSchema = chartSchema.refine(
  ({ line }) => !line,
  '"line" is for the charts of workbooks and slides',
);
const dataSchema = z.array(z.union([z.strictObject({ chart: shownChartSchema }), tableSchema])).max(6);

const NOT_SHOWN =
  "Nothing was shown. This works only in a command of the assistant that the user talks to, not in a background job or " +
  "in one of a sub-agent. Keep the file, and have it shown from there.";

const SHOWN =
  "This stands below your answer. To correct it, change the file and run this again: what the file then holds takes the " +
  "place of all that it showed before in this answer, and [] takes it back. What is to stand beside it comes from " +
  "another file.";

const TAKEN_BACK = "The file holds nothing to show, so nothing from it stands below your answer.";

/** Shows charts and tables in the conversation. */
export const showData = officeCommand(["DATA.json --language de"], async (call) => {
  const file = call.input();
  const shown = await readJson(file, dataSchema);
  // Arabic texts stand beside either digits, and the figures of the source are easier to find again.
  const language = new Intl.Locale(languageNamed(call.options.language ?? "en"), { numberingSystem: "latn" });
  const blocks = shown.map((one) =>
    "chart" in one ? chartBlock(one.chart, `${language}`) : tableBlock(one, language),
  );
  if (!(await showBelowAnswer(call, { file, blocks }))) throw refusal("NOT_SHOWN", NOT_SHOWN);
  return {
    shown: blocks.map(({ type, title }) => `${type}: ${title}`),
    note: blocks.length > 0 ? SHOWN : TAKEN_BACK,
  };
});

function tableBlock(
  { title, table: [columns = [], ...rows] }: z.infer<typeof tableSchema>,
  language: Intl.Locale,
) {
  /** Figures of a column end below each other. A whole number may be a year or name something, and stays as it is. */
  const figureText = (value: number, decimals: number) =>
    decimals
      ? value.toLocaleString(language, { minimumFractionDigits: decimals, maximumFractionDigits: decimals })
      : String(value);
  const decimals = columns.map((_, column) => Math.max(...rows.map((row) => decimalsOf(row[column]))));
  const shown = rows.map((row) =>
    row.map((cell, column) => (typeof cell === "number" ? figureText(cell, decimals[column] ?? 0) : cell)),
  );
  return {
    type: "table",
    title,
    columns: columns.map((name) => (name === null ? null : String(name))),
    rows: shown,
  };
}

/** What has more of them is a quotient, which may have no end. */
const MOST_DECIMALS = 6;

function decimalsOf(cell: unknown): number {
  if (typeof cell !== "number") return 0;
  // After a sum, the last digits are noise.
  const decimals = /\.(\d+)$/.exec(String(Number(cell.toPrecision(15))))?.[1]?.length ?? 0;
  return decimals > MOST_DECIMALS ? Math.max(2, 3 - Math.floor(Math.log10(Math.abs(cell)))) : decimals;
}

/** In pixels, as the page draws the names of the series below a chart. */
const [LETTER_WIDTH, MARK_WIDTH, ROW_HEIGHT, CHART_WIDTH] = [7, 42, 24, 640];

function chartBlock({ type, title = "", labels, series, axes = ["", ""] }: Chart, language: string) {
  const block = { type: "chart", chartType: type, title, language };
  if (type === "pie")
    return { ...block, rows: labels.map((label, index) => [label, series[0]?.values[index] ?? 0]) };
  const figures = series
    .flatMap((one) => one.values.filter((value) => value !== null))
    .sort((one, other) => one - other);
  const [least, most] = [figures[0] ?? 0, figures.at(-1) ?? 0];
  // A column's length is its value, so it begins at zero. Lines that lie close together would become one.
  const isClose = type === "line" && most - least < Math.max(Math.abs(least), Math.abs(most)) / 3;
  const categories = { type: "category", data: labels };
  const values = { type: "value", ...(isClose && { scale: true }) };
  const isLying = type === "bar";
  const widthOfNames = series.reduce((sum, { name }) => sum + textWidth(name) * LETTER_WIDTH + MARK_WIDTH, 0);
  const rowsOfNames = series.length > 1 ? Math.ceil(widthOfNames / CHART_WIDTH) : 0;
  const legend = series.length > 1 && { legend: { bottom: 0 } };
  const grid = { left: 16, right: 24, top: 28, bottom: 16 + rowsOfNames * ROW_HEIGHT, containLabel: true };
  if (type === "scatter") {
    const dots = dotsOf({ labels, series, axes }, dotSize(10, figures.length));
    const room = { ...grid, bottom: grid.bottom + (axes[0] ? ROW_HEIGHT : 0) };
    return { ...block, option: { tooltip: { trigger: "item" }, ...legend, grid: room, ...dots } };
  }
  return {
    ...block,
    option: {
      tooltip: { trigger: "axis" },
      ...legend,
      grid,
      xAxis: isLying ? values : categories,
      // Else the first label would stand at the bottom.
      yAxis: isLying ? { ...categories, inverse: true } : values,
      series: series.map(({ name, values: data }) => ({
        name,
        data,
        type: type === "line" ? "line" : "bar",
      })),
    },
  };
}

/** Each stands where its two figures say. */
function dotsOf(
  { labels, series, axes = ["", ""] }: Pick<Chart, "labels" | "series" | "axes">,
  size: number,
) {
  const [along, up] = axes.map((name) => ({ type: "value", scale: true, name }));
  return {
    xAxis: { ...along, nameLocation: "middle", nameGap: 28 },
    yAxis: up,
    series: series.map(({ name, values }) => ({
      ...{ name, type: "scatter", symbolSize: size },
      data: values.flatMap((value, index) => (value === null ? [] : [[Number(labels[index]), value]])),
    })),
  };
}
