/*
 * Checks the chart and table blocks in two ways. What only turns data into options or columns is
 * called directly, while drawing, sorting by hand, scrolling and saving run in a browser page that
 * the bench starts once and loads again before each test. There, `show` builds a block and puts it
 * on the page, and the test polls until the asynchronous drawing has caught up. For text on a
 * canvas, which no locator can find, watchDrawn has to be called before `show`.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";
import {
  isDataChartBlock,
  normalizeChartOption,
  withArabicFromRight,
  withFiguresIn,
  withoutMarkup,
} from "./chart-option.ts";
import { compareCells, readTable, type TableColumn } from "./table-model.ts";

/**
 * Only the type is taken from here; the module itself runs in the page, where it is reached as
 * `globalThis.base`.
 */
type Data = typeof import("./index.ts");
type Drawn = HTMLElement & { __disposeRenderer(): void };

let bench: PageBench;

// Starting the bench gets a minute, well above the usual limit for a hook.
beforeAll(async () => {
  bench = await startPageBench({ entry: "content/data/index.ts" });
}, 60_000);
// If the start failed there is no bench to stop, and an error here would only add to the first
// one.
afterAll(() => bench?.stop());
beforeEach(() => bench.load());

/** Builds a block outside the page and puts it there a while later, as articles do. */
const show = (renderer: "renderDataChartBlock" | "renderDataTableBlock", block: Record<string, unknown>) =>
  bench.page.evaluate(
    async ([name, shown]) => {
      // This function runs in the page and can't see the variables of the test, so the renderer's
      // name and the block are handed over as arguments.
      const element = (globalThis.base as unknown as Data)[name](shown);
      await globalThis.settle();
      document.body.append(element);
    },
    [renderer, block] as const,
  );

test("only charts of data are drawn from data", () => {
  // The type is compared in lower case, so "Mermaid" is still a diagram. A block without a type is
  // no chart, and an empty `chartType` gives way to `kind`.
  const types = [{ chartType: "Mermaid" }, {}, { chartType: "", kind: "area" }];
  expect(types.map(isDataChartBlock)).toEqual([false, false, true]);
});

test("rows become slices and points under whatever names they come", () => {
  // Empty `rows` give way to `data`. The second entry has no name, and its "x" is no number and
  // becomes 0, so the slice is dropped. The text "4" becomes the number 4.
  const pie = normalizeChartOption({
    variant: "Donut",
    rows: [],
    data: [["North", 3], ["", "x"], { label: "South", count: "4" }],
  });
  expect(pie).toMatchObject({
    series: [
      {
        data: [
          { name: "North", value: 3 },
          { name: "South", value: 4 },
        ],
      },
    ],
  });
  // The title is left to the heading above the chart.
  expect(pie).not.toHaveProperty("title");
  // The named column comes before the usual keys, so the first row gives 7 from `plan` and not 0
  // from `y`. In the second, `plan` is null and `y` gives 2, while the null date leaves an empty
  // name. "1 May 2026" has ten characters, more than the eight that fit level, so the labels are
  // turned by 24 degrees. An "area" is drawn as bars.
  const rows = [
    { date: "1 May 2026", y: 0, plan: 7 },
    { date: null, plan: null, y: 2 },
  ];
  expect(normalizeChartOption({ chartType: "area", columns: ["date", { key: "plan" }], rows })).toMatchObject(
    {
      xAxis: { data: ["1 May 2026", ""], axisLabel: { rotate: 24 } },
      series: [{ type: "bar", data: [7, 2] }],
    },
  );
  // An option that comes ready is handed through as the same object, and the rows beside it are
  // not read.
  const option = { series: [] };
  expect(normalizeChartOption({ option, rows })).toBe(option);
});

test("the axes and tooltips of a chart have figures in the language of the answer", () => {
  const option = { tooltip: {}, xAxis: { type: "category" }, yAxis: { type: "value" } };
  // Answers how the tooltip and the value axis write 1234.5. The axis of categories must come out
  // unchanged, since its labels are names.
  const written = (language: unknown) => {
    const { tooltip, xAxis, yAxis } = withFiguresIn(language, option) as Record<string, LooseRecord>;
    const [ofTip, ofAxis] = [tooltip?.valueFormatter, (yAxis?.axisLabel as LooseRecord)?.formatter];
    expect(xAxis).toEqual({ type: "category" });
    return [ofTip, ofAxis].map((write) => (write as (value: unknown) => string)(1234.5));
  };
  expect(written("de")).toEqual(["1.234,5", "1.234,5"]);
  // The space keeps this from being a language tag, which toLocaleString would refuse with an
  // error, so the option returns as it was.
  expect(withFiguresIn("in German", option)).toBe(option);
});

test("in the legend of a chart, the colour stands where its name begins", () => {
  // Each name comes once as that of a series and once as that of a slice, with the legend as a
  // record and as a list, so both places and both shapes are covered.
  const legends = ["العطور", "Oud Royal"].flatMap((name) => [
    { legend: { bottom: 0 }, series: [{ type: "bar", name, data: [1] }] },
    { legend: [{ bottom: 0 }], series: { type: "pie", data: [{ name, value: 1 }] } },
  ]);
  const turned = { align: "right", bottom: 0 };
  const expected = [turned, [turned], { bottom: 0 }, [{ bottom: 0 }]];
  expect(legends.map((option) => withArabicFromRight(option).legend)).toEqual(expected);
});

test("months run as their names do, with the figures where they begin", () => {
  // The number 29 is among the texts whose direction is judged, but the month decides it.
  const chart = (month: string) => ({
    xAxis: { type: "category", data: [month] },
    yAxis: { type: "value" },
    series: [{ type: "line", data: [29] }],
  });
  const { xAxis, yAxis } = withArabicFromRight(chart("سبتمبر"));
  expect([xAxis, yAxis]).toMatchObject([{ inverse: true }, { position: "right" }]);
  expect(withArabicFromRight(chart("September"))).toEqual(chart("September"));
});

test("a chart that a tool described opens no addresses and makes no markup", () => {
  // A `link` goes only where it is a text: the one of `axisPointer` is a list that ties axes
  // together and stays. The nested tooltip shows that the cleaning goes down into records; its
  // formatter is kept, but is drawn as text on the canvas. A dataset passes whole, as its keys are
  // the names of columns.
  const option = {
    title: { text: "A", link: "https://a.b" },
    axisPointer: { link: [{ xAxisIndex: "all" }] },
    baseOption: { tooltip: { formatter: "<img src=x>", renderMode: "html" } },
    dataset: { source: [{ link: "kept" }] },
  };
  expect(withoutMarkup(option)).toEqual({
    ...option,
    title: { text: "A" },
    baseOption: { tooltip: { formatter: "<img src=x>", renderMode: "richText" } },
  });
});

/** Answers what takes the texts that were drawn since it was called last. */
async function watchDrawn(): Promise<() => Promise<string[]>> {
  // Has to run before a chart is made, because createCanvas binds the `fillText` that it finds at
  // that moment. What is collected has therefore already been through asChartLine.
  await bench.page.evaluate(() => {
    const { prototype } = CanvasRenderingContext2D;
    const draw = prototype.fillText;
    const drawn = new Set<string>();
    prototype.fillText = function (text, ...place) {
      drawn.add(text);
      draw.call(this, text, ...place);
    };
    // Calls into the page share no variables, so the set is kept on its global object for the
    // later ones.
    Object.assign(globalThis, { drawn });
  });
  return () =>
    bench.page.evaluate(() => {
      const { drawn } = globalThis as unknown as { drawn: Set<string> };
      // A set can't be counted on to arrive as one, so a list is sent. Emptying it afterwards
      // means that the next call brings only what was drawn since.
      const texts = [...drawn];
      drawn.clear();
      return texts;
    });
}

test("a chart is drawn once it stands in the page, and saved as a picture with the title that stands above it", async () => {
  const takeDrawn = await watchDrawn();
  await show("renderDataChartBlock", {
    chartType: "bar",
    title: "Plan / actual (€ 1,000)",
    option: {
      xAxis: { type: "category", data: ["North", "South"] },
      yAxis: { type: "value" },
      series: [{ type: "bar", data: [3, 4] }],
    },
  });
  const chart = bench.page.locator(".assistant-renderer-chart");
  await expect.poll(() => chart.locator("canvas").count()).toBe(1);
  // On the page the title is in the heading and not on the canvas. This call also empties the set,
  // so the title found below comes from the picture.
  expect(await takeDrawn()).not.toContain("Plan / actual (€ 1,000)");
  // The waiting starts before the click, or a quick download could be missed.
  const [download] = await Promise.all([
    bench.page.waitForEvent("download"),
    chart.locator("button").click(),
  ]);
  // A slash can't stand in a file name, and the pattern leaves open what the browser puts in its
  // place.
  expect(download.suggestedFilename()).toMatch(/^Plan.+actual.+\.png$/);
  expect(await takeDrawn()).toEqual(expect.arrayContaining(["Plan / actual (€ 1,000)", "North"]));
  await chart.evaluate((element) => (element as unknown as Drawn).__disposeRenderer());
  expect(await chart.locator("canvas").count()).toBe(0);
});

test("Arabic labels of a chart run from the right, also those that the library makes, and in a saved picture", async () => {
  const takeDrawn = await watchDrawn();
  await show("renderDataChartBlock", {
    chartType: "pie",
    title: "مبيعات 2026",
    rows: [
      ["كيك Red Velvet كبير", 3],
      ["Red Velvet وسط", 1],
    ],
  });
  // The library makes these lines from name and share: 3 of 4 is 75%. The second name begins with
  // Latin letters and still runs from the right, because the direction is that of the whole chart.
  // The marks around each line carry it.
  const labels = ["\u202bكيك Red Velvet كبير: 75%\u202c", "\u202bRed Velvet وسط: 25%\u202c"];
  let texts: string[] = [];
  await expect
    .poll(async () => {
      // Each call takes the texts away, so they are gathered over the rounds of polling.
      texts = [...texts, ...(await takeDrawn())];
      return texts;
    })
    .toEqual(expect.arrayContaining(labels));
  await Promise.all([
    bench.page.waitForEvent("download"),
    bench.page.locator(".assistant-renderer-chart button").click(),
  ]);
  const saved = (await takeDrawn()).filter((text) => text.includes("Red Velvet"));
  expect(saved).toEqual(expect.arrayContaining(labels));
  // The check above would pass if a label were drawn both with and without its mark; this one
  // allows none without.
  expect(saved.filter((text) => !text.startsWith("\u202b"))).toEqual([]);
});

test("a chart that cannot be drawn shows what it was made of", async () => {
  // The `series` is enough for the spec to be taken as it is, and the 5 in place of an axis makes
  // the drawing fail. The block then shows the spec as JSON.
  await show("renderDataChartBlock", {
    chartType: "bar",
    spec: { series: [{ type: "bar", data: [1] }], xAxis: 5 },
  });
  await expect.poll(() => bench.page.locator(".is-failed").innerText()).toContain('"xAxis": 5');
});

test("a table sorts numbers by value, reads any column, and shows titles as they are written", async () => {
  // The key with a dot has to be read as one name and not as a path. The rows mix a number, a
  // number as text, a missing value and a row that is a list, read by position.
  await show("renderDataTableBlock", {
    title: "Orders",
    columns: ["name", { key: "sum.net", label: "<b>Net</b>" }],
    rows: [{ name: "Ada", "sum.net": 10 }, { name: "Bo", "sum.net": "9" }, { name: "Cy" }, ["Di", 100]],
  });
  const cells = async () => {
    const texts = await bench.page.locator('.tabulator-cell[tabulator-field="c1"]').allInnerTexts();
    return texts.map((text) => text.trim());
  };
  // Found by its tags as plain letters, which shows that the label did not become markup.
  const heading = bench.page.getByRole("button", { name: "<b>Net</b>" });
  await expect.poll(() => heading.count()).toBe(1);
  await expect.poll(cells).toEqual(["10", "9", "", "100"]);
  await heading.focus();
  await bench.page.keyboard.press("Enter");
  // Sorted as text, "10" would come before "9". The empty cell stays last in both directions, so
  // it is no smallest value.
  await expect.poll(cells).toEqual(["9", "10", "100", ""]);
  await heading.click();
  await expect.poll(cells).toEqual(["100", "10", "9", ""]);
});

test("a total stays below the rows that it sums up, and stands in sight beside five regions", async () => {
  // The five regions share one figure, as only the last column is sorted and the others just take
  // up width.
  const row = (month: string, region: string, all: string) => [month, ...Array(5).fill(region), all];
  const rows = [
    row("March 2026", "370,224.10", "1,851,120.50"),
    row("April 2026", "170,224.10", "851,120.50"),
    row("May 2026", "270,224.10", "1,351,120.50"),
    row("Total", "810,672.30", "4,053,361.50"),
  ];
  const columns = ["Month", "North", "South", "East", "West", "Export", "All regions"];
  await bench.page.evaluate(() => document.body.style.setProperty("inline-size", "760px"));
  await show("renderDataTableBlock", { columns, rows });
  const cells = async () => {
    const texts = await bench.page.locator('.tabulator-cell[tabulator-field="c0"]').allInnerTexts();
    return texts.map((text) => text.trim());
  };
  const heading = bench.page.getByRole("button", { name: "All regions" });
  await heading.click();
  // By value 851,120.50 comes first, while as text it would come last of the three months. The
  // total would be last here anyway; the opposite order below shows that it is held there.
  await expect.poll(cells).toEqual(["April 2026", "May 2026", "March 2026", "Total"]);
  await heading.click();
  await expect.poll(cells).toEqual(["March 2026", "May 2026", "April 2026", "Total"]);
  // Content wider than its frame would have to be scrolled sideways.
  const isCut = ({ scrollWidth, clientWidth }: Element) => scrollWidth > clientWidth;
  expect(await bench.page.locator(".tabulator-tableholder").evaluate(isCut)).toBe(false);
});

test("short texts of a table leave the room to its last column", async () => {
  const columns = ["Bus", "Depot", "Type", "Built", "Days off the road", "Defects", "Main reason (days)"];
  const rows = [["WB-443", "South", "midi", "2020", "25.1", "11", "ticket machine (9.8)"]];
  await bench.page.evaluate(() => document.body.style.setProperty("inline-size", "744px"));
  await show("renderDataTableBlock", { columns, rows });
  const isCut = ({ scrollWidth, clientWidth }: Element) => scrollWidth > clientWidth;
  expect(await bench.page.locator(".tabulator-tableholder").evaluate(isCut)).toBe(false);
});

test("a table of twenty rows stands there whole, and a longer one scrolls within its bounds", async () => {
  const rows = (count: number) => Array.from({ length: count }, (_, row) => [`Shop ${row}`, row]);
  // Both tables stand on the page together, so the holders below answer in this order: twenty rows
  // first, then twenty-one.
  for (const count of [20, 21])
    await show("renderDataTableBlock", { columns: ["Shop", "Price"], rows: rows(count) });
  const scrolls = () =>
    bench.page
      .locator(".tabulator-tableholder")
      .evaluateAll((holders) => holders.map((holder) => holder.scrollHeight > holder.clientHeight));
  await expect.poll(scrolls).toEqual([false, true]);
});

test("a wide table scrolls in its own frame and shows all its rows, from whichever side it runs", async () => {
  const columns = ["Month", ...Array.from({ length: 13 }, (_, shop) => `Shop ${shop}`)];
  for (const dir of ["ltr", "rtl"]) {
    await bench.page.evaluate((side) => {
      // The table of the round before is removed, or the locators below would find both.
      document.documentElement.dir = side;
      document.body.replaceChildren();
    }, dir);
    await show("renderDataTableBlock", { columns, rows: Array(12).fill(columns.map(() => "54,022")) });
    // The table may be wider than its frame but not higher, and the page itself must not grow
    // wider with it.
    const sizes = () =>
      bench.page.locator(".tabulator-tableholder").evaluateAll((holders) =>
        holders.map((holder) => ({
          isWide: holder.scrollWidth > holder.clientWidth,
          isHigh: holder.scrollHeight > holder.clientHeight,
          stretches: document.documentElement.scrollWidth > document.documentElement.clientWidth,
        })),
      );
    await expect.poll(sizes).toEqual([{ isWide: true, isHigh: false, stretches: false }]);
    // The headings go along.
    const last = bench.page.locator('[tabulator-field="c13"]');
    // The first match is the heading and the last is the lowest cell. Scrolling to that one must
    // move the heading too, so all of them share one left edge.
    await last.last().scrollIntoViewIfNeeded();
    const places = () => last.evaluateAll((cells) => cells.map((cell) => cell.getBoundingClientRect().left));
    await expect.poll(async () => new Set(await places()).size).toBe(1);
    await expect(last.first().isVisible()).resolves.toBe(true);
  }
});

// The amounts are listed from largest to smallest, so their order also checks how they were read.
// In "12.400", "1.250", "980" the dot parts thousands; in "9.5", "1.085" it must be a decimal
// point, or 1085 would come first. A column is no amount if its units differ, as with "9 kg" and
// "12 g", or if only some cells have "Mio.". Telephone numbers, dates and numbered names are none
// either.
test.each([
  { cells: ["٤٬٥٠٠٫٠٠ ر.س", "٨٩٩٫٩٠ ر.س", "٣٤٫٥٠ ر.س"], isNumeric: true },
  { cells: ["$1,200", "$900", "$34.50"], isNumeric: true },
  { cells: ["SAR 1,200", "SAR 900", "SAR -5"], isNumeric: true },
  { cells: ["ر.س ١٬٢٠٠", "ر.س ٩٠٠"], isNumeric: true },
  { cells: [12, "+9", " .5 "], isNumeric: true },
  { cells: ["3.868,8 Mio.", "512,4 Mio.", "−2,50 Mio."], isNumeric: true },
  { cells: ["12.400", "1.250", "980"], isNumeric: true },
  { cells: ["12\u202f345,50", "1\u202f234,00", "980,00"], isNumeric: true },
  { cells: ["12’345.50", "980.00"], isNumeric: true },
  { cells: ["12'500", "1'200", "950", "80"], isNumeric: true },
  { cells: ["12.500", "1.200", "CHF 20", "5,-"], isNumeric: true },
  { cells: ["3 Mio.", "200"], isNumeric: false },
  { cells: ["030 123 456", "040 234 567"], isNumeric: false },
  { cells: ["9.5", "1.085"], isNumeric: true },
  { cells: ["2", "0.125"], isNumeric: true },
  { cells: ["INV-1049", "INV-1048"], isNumeric: false },
  { cells: ["Day 1", "Day 2"], isNumeric: false },
  { cells: ["9 kg", "12 g", "1,5 l"], isNumeric: false },
  { cells: ["2026-10-02", "2026-10-01"], isNumeric: false },
])("$cells are amounts: $isNumeric", ({ cells, isNumeric }) => {
  const [column] = readTable({ columns: ["a"], rows: cells.map((cell) => [cell]) }).columns;
  expect(column?.isNumeric).toBe(isNumeric);
  // The minus turns the order round, to match the lists above.
  const sorted = cells.toSorted((one, other) => -compareCells(one, other, column as TableColumn, true));
  // For other columns only the flag is checked, as their cells are in no particular order.
  if (isNumeric) expect(sorted).toEqual(cells);
});

test("figures and their title end below each other, from whichever side a table runs", async () => {
  for (const dir of ["ltr", "rtl"]) {
    await bench.page.evaluate((side) => {
      document.documentElement.dir = side;
      document.body.replaceChildren();
    }, dir);
    await show("renderDataTableBlock", {
      columns: ["البند", "ر.س"],
      rows: [
        ["إيجار", 4500],
        ["رسوم", 34.5],
      ],
    });
    // Gives the right edge of the heading and of both figures, three in all, so the polling waits
    // for three before the edges are compared.
    const ends = () =>
      bench.page
        .locator('[tabulator-field="c1"] button, .tabulator-cell[tabulator-field="c1"]')
        .evaluateAll((cells) =>
          cells.map((cell) => {
            // A range around the contents measures the text itself; the cells' own boxes would
            // line up even if the figures did not.
            const range = document.createRange();
            range.selectNodeContents(cell);
            return Math.round(range.getBoundingClientRect().right);
          }),
        );
    await expect.poll(async () => (await ends()).length).toBe(3);
    expect(new Set(await ends()).size).toBe(1);
  }
});
