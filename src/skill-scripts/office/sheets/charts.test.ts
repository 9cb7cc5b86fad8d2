/*
 * Runs setCells on small workbooks and checks the charts it draws, moves, refuses or removes, and
 * how the printed page adapts to them. Most tests build a sheet with ExcelJS, write the wanted
 * changes to c.json, and then compare the JSON answer of the command with the XML or page setup in
 * the saved file. The file on disk is the state that successive runs share, so several tests
 * depend on the order of their calls. The last test also converts its workbook to a PDF and counts
 * the pages.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { pagesOf } from "../pdf/page-ends.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { setCells } from "./set-cells.ts";

/**
 * A formula is given without a result, so its value is unknown until something computes it or a
 * number replaces it.
 */
type Cells = (string | number | null | { formula: string })[][];

/**
 * Saves a workbook with the one sheet "S" and returns functions bound to that file. `prepare` runs
 * after the rows are in and before saving, so it can style cells that exist already.
 */
async function book(rows: Cells, prepare?: (sheet: ExcelJS.Worksheet) => void) {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("S");
  sheet.addRows(rows);
  prepare?.(sheet);
  await workbook.xlsx.writeFile(file);
  // The package is opened anew for each use, because every run of the command may have rewritten
  // the file.
  const packed = () => JSZip.loadAsync(readFileSync(file));
  return {
    // A refusal is printed as JSON on stdout like a success, so callers can match `error` in what
    // this returns.
    async set(changes: object) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
    },
    // A part that is not in the package reads as an empty text, which is how a test sees that a
    // chart is gone.
    part: async (name: string) => (await (await packed()).file(name)?.async("string")) ?? "",
    // Edits the XML directly, for states of a file that ExcelJS does not write. Where a pattern in
    // `changed` finds nothing, the part is saved as it was.
    async change(name: string, changed: (xml: string) => string) {
      const zip = await packed();
      zip.file(name, changed((await zip.file(name)?.async("string")) ?? ""));
      writeFileSync(file, await zip.generateAsync({ type: "uint8array" }));
    },
  };
}

const CHART = "xl/charts/chart1.xml";
const DEPOTS: Cells = [
  ["Depot", "Jan", "Feb", "Mar"],
  ["Leeds", 4, 5, 6],
  ["Hull", 1, 2, 3],
  ["Total", 5, 7, 9],
];

// The last column lists what is drawn for each series: the range of its values, the index of a
// coloured point if there is one, and the colour or "theme". With a single series the name belongs
// to a point: in B2:B3, Leeds is point 0 and Hull is point 1.
test.each([
  ["a row of totals alone", { of: "A1:D1,A4:D4" }, { Total: "#00695c" }, ["$B$4:$D$4 00695C"]],
  [
    "rows that lie apart",
    { of: "A1:D2,A4:D4" },
    { Leeds: "E65100" },
    ["$B$2:$D$2 E65100", "$B$4:$D$4 theme"],
  ],
  ["two lines", { chart: "line", of: "A1:D3" }, { Hull: "E65100" }, ["$B$2:$D$2 theme", "$B$3:$D$3 E65100"]],
  ["one bar", { of: "A1:B3" }, { Hull: "E65100" }, ["$B$2:$B$3 1:E65100"]],
  ["one slice", { chart: "pie", of: "A1:B3" }, { Leeds: "E65100" }, ["$B$2:$B$3 0:E65100"]],
])("a chart shows its series in the colours asked for: %s", async (_, asked, colours, drawn) => {
  const { set, part } = await book(DEPOTS);
  expect(await set({ F1: { chart: "column", ...asked, colours } })).toMatchObject({ chartsAdded: 1 });
  const series = (await part(CHART)).match(/<c:ser>.*?<\/c:ser>/g) ?? [];
  expect(
    series.map((one) => {
      // Both defaults matter. Without a coloured point the index and its colon drop out of the
      // text below, and a series without a colour of its own reads as "theme".
      const [, point = ""] = /<c:dPt><c:idx val="(\d)"/.exec(one) ?? [];
      const [, colour = "theme"] = /srgbClr val="(\w+)"/.exec(one) ?? [];
      const [, values] = /<c:val>.*?!([^<]*)/.exec(one) ?? [];
      return `${values} ${point && `${point}:`}${colour}`;
    }),
  ).toEqual(drawn);
});

const READINGS: Cells = [
  ["I/A", "U/V"],
  [0.1, 1.37],
  [0.2, 1.28],
  [0.5, 1.01],
];

test("measured values stand where their numbers say, and their line meets the axis and takes in a new one", async () => {
  const { set, part } = await book(READINGS);
  // The smallest x is 0.1 and the line is to begin at 0, so it has to be drawn 0.1 backward.
  await set({ D1: { chart: "scatter", of: "A1:B4", line: "linear", lineFrom: 0 } });
  const drawn = await part(CHART);
  expect(drawn).toMatch(/<c:backward val="0\.1"\/>.*<c:xVal>.*\$A\$2:\$A\$4<.*<c:yVal>.*\$B\$2:\$B\$4</);
  // The pattern takes any value that stands after the opening of a title, so the numbers of the
  // series would show up here if they came behind the axis titles.
  expect(drawn.match(/(?<=<c:title>.*?<c:v>)[^<]+/g)).toEqual(["I/A", "U/V"]);
  // A5 is directly below the last reading, so the chart takes the new row in, and both ranges must
  // grow together from row 4 to row 5.
  expect(await set({ A5: [[0.6, 0.92]] })).toMatchObject({ chartsGrown: 1 });
  expect(await part(CHART)).toMatch(/\$A\$2:\$A\$5<.*\$B\$2:\$B\$5</);
});

test("a scatter chart keeps its shape with many points below a wide table, and the line of each group begins where asked", async () => {
  // Wet has values at even depths and Dry at odd ones. Their first points are therefore at 2 and
  // 1, and with a line from 0 these are the two distances expected below, in the order of the
  // columns.
  const groups = Array.from({ length: 40 }, (_, index) =>
    index % 2 ? [index + 1, 5, null] : [index + 1, null, 6],
  );
  const { set, part } = await book([["Depth", "Wet", "Dry"], ...groups], (sheet) => {
    for (const column of [1, 2, 3]) sheet.getColumn(column).width = 40;
  });
  await set({ A43: { chart: "scatter", of: "A1:C41", line: "linear", lineFrom: 0 } });
  // In the units of the drawing, 360000 to the centimetre, this is 15 cm by 10 cm. The three
  // columns of width 40 above must not stretch it.
  expect(await part("xl/drawings/drawing1.xml")).toContain('<xdr:ext cx="5400000" cy="3600000"/>');
  expect((await part(CHART)).match(/(?<=<c:backward val=")[^"]*/g)).toEqual(["2", "1"]);
});

// The size of the marks falls as the points get more, from 7 at 40 points to 2 at 3000. Joined
// points have smaller marks already at 12.
test.each([
  [40, "", "7"],
  [3000, "", "2"],
  [12, "joined", "5"],
  [3000, "joined", "2"],
])("%i measured values %s have marks that leave their scatter in sight", async (count, line, size) => {
  const { set, part } = await book([["x", "y"], ...Array.from({ length: count }, (_, x) => [x, x % 7])]);
  // Row 1 holds the headings, so the last of `count` values is in row `count + 1`. An empty `line`
  // spreads to nothing and leaves the option out.
  await set({ D1: { chart: "scatter", of: `A1:B${count + 1}`, ...(line && { line }) } });
  expect((await part(CHART)).match(/(?<=<c:size val=")\d+/g)).toEqual([size]);
});

test.each([
  [
    "texts along the axis",
    [
      ["I", "U"],
      ["0.1 A", 1.37],
      [0.2, 1.28],
    ],
    {},
    { texts: ["A2"] },
  ],
  ["a line for bars", READINGS, { chart: "column", line: "linear" }, { error: "INVALID_INPUT" }],
  ["a beginning for no fitted line", READINGS, { line: "joined", lineFrom: 0 }, { error: "INVALID_INPUT" }],
])("no scatter chart is drawn with %s", async (_, cells, asked, told) => {
  const { set } = await book(cells as Cells);
  // `asked` is spread last, so its "column" replaces "scatter" in the case of bars. A line can be
  // fitted or begin somewhere else only where the chart and the kind of line allow it, and a text
  // such as "0.1 A" is named by its cell.
  expect(await set({ D1: { chart: "scatter", of: "A1:B3", ...asked } })).toMatchObject({
    ok: false,
    ...told,
  });
});

/**
 * Years in these names do not make them points in time. Most of the cases below put such names
 * across from real periods, so a year alone must not decide the direction.
 */
const SITES = ["Finnmyra 2025", "Finnmyra 2026", "Storvatnet 2025", "Storvatnet 2026", "Myrtjern 2026"];
test.each([
  ["months", ["Jun", "Jul", "Aug"], SITES, "column"],
  ["months, not shops in one year", ["六月", "七月"], ["北店 2026", "南店 2026", "东店 2026"], "column"],
  ["weeks", ["Week 23", "Week 24", "Week 25", "Week 26", "Week 27", "Week 28"], SITES, "column"],
  ["seasons", ["Leeds", "Hull", "York"], ["Spring 2025", "Autumn 2025"], "row"],
  ["quarters", ["Leeds 2025", "Hull 2025", "York 2025"], ["Q3 2025", "Q4 2025"], "row"],
  [
    "months of several languages",
    ["يناير 2026", "فبراير 2026"],
    ["جدة 2026", "مكة 2026", "ينبع 2026"],
    "column",
  ],
])("lines run through %s, also where other headings have a year in them", async (_, rows, columns, along) => {
  const { set, part } = await book([["", ...columns], ...rows.map((row) => [row, ...columns.map(() => 5)])]);
  // Column A holds the row headings, so five further columns end at F, which leaves H1 free for
  // the chart.
  const last = String.fromCharCode(65 + columns.length);
  await set({ H1: { chart: "line", of: `A1:${last}${rows.length + 1}` } });
  const [, labels] = /<c:cat>.*?!([^<]*)/.exec(await part(CHART)) ?? [];
  // The labels are the headings that the line runs through: row 1 from B on, or column A from row
  // 2 on. Three months under five sites give $A$2:$A$4.
  expect(labels).toBe(along === "row" ? `$B$1:$${last}$1` : `$A$2:$A$${rows.length + 1}`);
});

test("Arabic words in a chart have the typeface of their table", async () => {
  const { set, part } = await book(
    [
      ["الصف", "الغياب"],
      ["الرابع أ", 4],
    ],
    (sheet) => {
      // The ampersand shows that the name of the font is escaped on its way into the chart's XML,
      // which would otherwise be malformed.
      sheet.getCell("A2").font = { name: "Amiri & Co" };
    },
  );
  await set({ D1: { chart: "column", of: "A1:B2" } });
  expect(await part(CHART)).toContain('<a:cs typeface="Amiri &amp; Co"/>');
});

test("a colour for a name that is not in the chart is refused with those that are", async () => {
  const { set } = await book(DEPOTS);
  // Total is a row of the sheet but lies outside A1:D3, so it is not among the names offered.
  expect(await set({ F1: { chart: "line", of: "A1:D3", colours: { Sum: "E65100" } } })).toMatchObject({
    error: "NO_SUCH_NAME",
    names: ["Leeds", "Hull"],
  });
});

test("no chart hides another one, and the answer names the cells under each", async () => {
  const shops = Array.from({ length: 20 }, (_, index) => [`Shop ${index + 1}`, 5]);
  const { set } = await book([["Shop", "Sum"], ...shops]);
  const [bars, lines] = [
    { chart: "bar", of: "A1:B21" },
    { chart: "line", of: "A1:B21", labels: "column" },
  ];
  // It is 15 cm high.
  expect(await set({ D1: bars, D23: lines })).toMatchObject({
    error: "CHARTS_OVERLAP",
    message: expect.stringContaining("S!D23:L38 on S!D1:L29"),
    chartsCover: ["S!D1:L29", "S!D23:L38"],
  });
  // The same chart is accepted now, so the refused run before has left none behind, not even the
  // first of its two.
  const first = await set({ D1: bars });
  expect(first).toMatchObject({ chartsAdded: 1, chartsCover: ["S!D1:L29"] });
  expect(first).not.toHaveProperty("hiddenByCharts");
  // L29 is the last cell under the chart, and sharing this one cell is enough to be refused. B20
  // begins outside and reaches into it.
  expect(await set({ L29: lines })).toMatchObject({ error: "CHARTS_OVERLAP" });
  expect(await set({ B20: lines })).toMatchObject({ error: "CHARTS_OVERLAP" });
  // These corners touch the covered range D1:L29 without sharing a cell: M is the next column and
  // 30 the next row.
  expect(await set({ M1: lines, A30: lines })).toMatchObject({ chartsAdded: 2 });
});

test("a chart is exchanged for another or taken out by its corner, also where it moves in the same run", async () => {
  const { set, part } = await book(DEPOTS);
  const [bars, pie] = [
    { chart: "column", of: "A1:B3" },
    { chart: "pie", of: "A1:B3" },
  ];
  await set({ F2: bars, F30: bars });
  // A corner that is taken counts as an overlap unless the change says that it replaces the chart,
  // and the message tells how to say so.
  expect(await set({ F2: pie })).toMatchObject({
    error: "CHARTS_OVERLAP",
    message: expect.stringContaining('"replace": true'),
  });
  // A chart is found by its exact corner. F3 lies under the one at F2 but does not name it.
  expect(await set({ F3: { chart: null } })).toMatchObject({
    error: "NO_SUCH_CHART",
    charts: ["S!F2", "S!F30"],
  });
  // The key F2 means the place before the run. The row inserted at 2 then moves the new chart to
  // F3, which is the corner the next removal has to use. The answer gives one range although the
  // chart that began at F30 is still there, so it covers those added in this run.
  expect(await set({ F2: { ...pie, replace: true }, A2: { insert: [["York", 7]] } })).toMatchObject({
    chartsRemoved: 1,
    chartsAdded: 1,
    chartsCover: [expect.stringMatching(/^S!F3:/)],
  });
  expect(await part(CHART)).toContain("<c:pieChart>");
  expect(await set({ F3: { chart: null } })).toMatchObject({ chartsRemoved: 1 });
  // Removal has to reach the chart part, its reference in the drawing and its entry in the content
  // types, while the bars in chart2 stay untouched.
  expect(await part(CHART)).toBe("");
  expect(await part("xl/charts/chart2.xml")).toContain("<c:barChart>");
  expect((await part("xl/drawings/drawing1.xml")).match(/<c:chart /g)).toHaveLength(1);
  expect(await part("[Content_Types].xml")).not.toContain("chart1.xml");
});

test("a chart that is wider than what a sheet shows reaches to its end", async () => {
  const { set, change } = await book(DEPOTS);
  // Columns H to XFD are hidden with width 0, so they add nothing to the width that the chart
  // needs. Its range then ends at XFD, which is column 16384 and the last one of a sheet.
  await change("xl/worksheets/sheet1.xml", (xml) =>
    xml
      .replace(
        /<sheetFormatPr[^>]*>/,
        '<sheetFormatPr defaultColWidth="0" defaultRowHeight="0" zeroHeight="1"/>',
      )
      .replace("<sheetData", '<cols><col min="8" max="16384" width="0" hidden="1"/></cols><sheetData'),
  );
  expect(await set({ F1: { chart: "column", of: "A1:B3" } })).toMatchObject({ chartsCover: ["S!F1:XFD16"] });
});

test("the filled cells that a chart hides are named", async () => {
  const { set } = await book(DEPOTS);
  // The ranges are given column by column, here for the rows of Hull and Total.
  expect(await set({ B3: { chart: "column", of: "A1:B3" } })).toMatchObject({
    hiddenByCharts: ["S!B3:B4", "S!C3:C4", "S!D3:D4"],
  });
});

test("a chart's own copy of its figures follows the cells, and its bars begin at zero once these are known", async () => {
  const { set, part, change } = await book([
    ["Depot", "Cost"],
    ["Leeds", 90],
    ["Hull", { formula: "B2+1" }],
  ]);
  await set({ D1: { chart: "column", of: "A1:B3" } });
  // B3 has no result yet, so the lowest value is unknown and no beginning is fixed for the axis.
  expect(await part(CHART)).not.toContain("<c:min ");
  const old =
    '<c:numCache><c:formatCode>0</c:formatCode><c:ptCount val="1"/><c:pt idx="0"><c:v>9000</c:v></c:pt></c:numCache>';
  // Plants a copy with one wrong figure, 9000. The next run must exchange it for the two that the
  // cells hold, 90 and 95.
  await change(CHART, (xml) => xml.replace("</c:numRef>", `${old}</c:numRef>`));
  await set({ B3: 95 });
  const xml = await part(CHART);
  expect(xml).toContain('<c:orientation val="minMax"/><c:min val="0"/></c:scaling>');
  expect(xml).toContain(
    '<c:ptCount val="2"/><c:pt idx="0"><c:v>90</c:v></c:pt><c:pt idx="1"><c:v>95</c:v></c:pt></c:numCache>',
  );
});

test("a line is drawn over a long list of readings, with many on each day", async () => {
  const { set, change } = await book([["Day", "Level"]], (sheet) => {
    sheet.addRow([new Date("2027-01-01"), 3]);
  });
  // 46388 is the serial number of 2027-01-01, and style 1 is the date style of the row that
  // ExcelJS has written. Cells without references take their places by order, so one text can be
  // repeated 130,000 times. With the heading and the first reading, the list ends in row 130002.
  const row = '<row><c s="1"><v>46388</v></c><c><v>4</v></c></row>';
  await change("xl/worksheets/sheet1.xml", (xml) =>
    xml.replace("</sheetData>", `${row.repeat(130_000)}</sheetData>`),
  );
  expect(await set({ D1: { chart: "line", of: "A1:B130002" } })).toMatchObject({ chartsAdded: 1 });
});

const NAMES = { B1: { insertColumn: ["Customer", "Acme Logistics and Warehousing (Northern) Limited"] } };
const DRAWN = { A5: { chart: "bar", of: "A1:B2" } };
const BESIDE = { D1: [["Remark"], ["late"]] };
const [UPRIGHT, ACROSS] = [{ orientation: "portrait" }, { orientation: "landscape" }];

// The widths add up to the table before the change, and `told` is what the last run has to say of
// the page. An empty object means that it neither turns the page nor warns of small print.
test.each([
  ["is turned where that helps", UPRIGHT, [40, 30, 20], [NAMES], { pagesTurned: ["S"] }],
  [
    "is told where its lower end could cut a chart",
    UPRIGHT,
    [40, 30, 20],
    [DRAWN, NAMES],
    { smallPrint: { S: "70%" } },
  ],
  ["is told where it lies already", ACROSS, [60, 40, 50], [NAMES], { smallPrint: { S: "65%" } }],
  ["stays where the columns fit", UPRIGHT, [10, 10, 10], [NAMES], {}],
  ["stays where others are printed", { ...UPRIGHT, printArea: "A1:A2" }, [30, 20, 60], [BESIDE], {}],
])("a fitted page whose letters get too small with a new column %s", async (_, setup, widths, runs, told) => {
  const rows = [
    ["Code", "Cost", "Sum"],
    ["a", 1, 2],
  ];
  const { set, part } = await book(rows, (sheet) => {
    // A height of 0 lets the list run over as many pages as it needs, so the width alone decides
    // how far the letters shrink.
    Object.assign(sheet.pageSetup, { fitToPage: true, fitToWidth: 1, fitToHeight: 0, ...setup });
    for (const [index, width] of widths.entries()) sheet.getColumn(index + 1).width = width;
  });
  const answers = [];
  // The runs go one after another because each starts from the file that the one before has saved.
  for (const changes of runs) answers.push(await set(changes));
  const { pagesTurned, smallPrint } = answers.at(-1);
  // toEqual treats an undefined property like a missing one, so the cases without a message can
  // expect an empty object.
  expect({ pagesTurned, smallPrint }).toEqual(told);
  const isAcross = (await part("xl/worksheets/sheet1.xml")).includes('orientation="landscape"');
  expect(isAcross).toBe(setup === ACROSS || pagesTurned !== undefined);
});

test("a wide table and the chart below it stand on one page in legible letters, with long headings in lines", async () => {
  const heads = [
    "Bus",
    "Type",
    "Depot",
    "Built",
    "Km",
    "Litres",
    "Litres per 100 km",
    "Diesel at €1.48 (€)",
    "Diesel per km (€)",
  ];
  const bus = ["237", "articulated", "Bergfeld", 2009, 96463, 35630, 36, 52732, 1];
  const columns = heads.map((header, index) => ({ header, ...(index > 2 && { format: "integer" }) }));
  const rows = Array.from({ length: 20 }, () => bus);
  const { cwd, workbook: plain } = await madeWorkbook([{ name: "S", heading: "Buses", columns, rows }]);
  // The heading is in row 1 and the column names in row 2, so 20 buses end in row 22 and one row
  // stays free above the chart.
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ A24: { chart: "column", of: "A2:A22,I2:I22" } }));
  await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const drawn = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).worksheets[0];
  expect([plain.worksheets[0], drawn].map((one) => one?.pageSetup.orientation)).toEqual([
    "landscape",
    "portrait",
  ]);
  // An upright page has 92 characters across.
  const width = drawn?.columns.reduce((sum, column) => sum + (column.width ?? 0), 0) ?? 0;
  // The columns may add up to about 102 characters at most, which keeps the letters above nine
  // tenths of their size on an upright page.
  expect(92 / width).toBeGreaterThan(0.9);
  expect(drawn?.getCell("G2").alignment.wrapText).toBe(true);
  expect(drawn?.getRow(2).height).toBeGreaterThan(plain.worksheets[0]?.getRow(2).height ?? 0);
});

const MONTHS = Array.from({ length: 12 }, (_, month) => [`${month + 1}月`, 33_941, 10_565, 791, 23_376]);

test.each([
  [
    "a year's sums",
    ["月份", "收入（元）", "支出（元）", "其中进货（元）", "剩下（元）"],
    MONTHS,
    "column",
    115,
  ],
  ["a narrow list of months", ["月份", "收入"], MONTHS, "line", 115],
  ["five goods", ["货品", "卖了", "钱"], MONTHS.slice(0, 5), "bar", 140],
  ["slices of a pie", ["货品", "卖了", "钱"], MONTHS.slice(0, 5), "pie", 140],
])(
  "with a chart below it, a list with a heading keeps large letters and the whole width: %s",
  async (_, heads, cells, chart, least) => {
    // The first column holds names, and index 0 spreads to nothing, so it gets no number format.
    const columns = heads.map((header, index) => ({ header, ...(index && { format: "integer" }) }));
    const rows = cells.map((row) => row.slice(0, heads.length));
    const { cwd } = await madeWorkbook([{ name: "S", heading: "2026年", columns, rows }]);
    // Two rows come before the data, so twelve months give A2:B14 and a chart at A16.
    const of = `A2:B${rows.length + 2}`;
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ [`S!A${rows.length + 4}`]: { chart, of } }));
    const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const last = "ABCDE"[heads.length - 1];
    // The chart must end in the last column of the list, such as E for five headings, so that it
    // fills the width without adding to it.
    expect(JSON.parse(stdout).chartsCover[0]).toMatch(new RegExp(`:${last}\\d+$`));
    const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).worksheets;
    const { scale = 0, fitToPage, orientation } = sheet?.pageSetup ?? {};
    expect([fitToPage ?? false, orientation, scale > least]).toEqual([false, "portrait", true]);
  },
);

test("a chart with which a wide table would print too small to read is to stand below it", async () => {
  const columns = Array.from({ length: 14 }, (_, month) => ({ header: `M${month}`, format: "integer" }));
  const rows = [1, 2, 3].map((row) => columns.map(() => 40_000 * row));
  const { cwd } = await madeWorkbook([{ name: "S", columns, rows }]);
  const set = async (changes: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    return JSON.parse((await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] })).stdout);
  };
  const chart = { chart: "column", of: "A1:N4" };
  // The table ends in row 4, so the place proposed is A6, with one free row between.
  expect(await set({ P2: chart })).toMatchObject({ chartsToMove: { "S!P2": "S!A6" } });
  expect(await set({ P2: { chart: null }, A6: chart })).not.toHaveProperty("chartsToMove");
});

const twelve = Array.from({ length: 12 }, (_, month) => [`Month ${month + 1}`, 4, 5]);
const SOIL: Cells = [["Month", "Apelsvoll", "Kvithamar"], ...twelve];
const LIST: Cells = [
  ["Sample", "Site", "Block", "Rate", "Depth", "Day", "pH", "TOC", "PAH", "Remark"],
  ["A1"],
];

/** What the sheet itself says of its paper. */
async function pageOf(part: (name: string) => Promise<string>) {
  const xml = await part("xl/worksheets/sheet1.xml");
  // A sheet without a page setup reads as upright and at 100 per cent.
  const [setup = ""] = /<pageSetup [^>]*/.exec(xml) ?? [];
  return {
    isFitted: xml.includes('fitToPage="1"'),
    isAcross: setup.includes('"landscape"'),
    scale: Number(/ scale="(\d+)"/.exec(setup)?.[1] ?? 100),
  };
}

test.each([
  ["gets smaller by what a wider column needs", 10, { F3: "2026-11-11" }, [78, 84]],
  ["stays as it is where a new column has room", 4, { E1: [["C/N"], [10]] }, [100, 100]],
])("a list with a chart on the next page %s, not by the chart", async (_, count, changes, [least, most]) => {
  const { set, part, change } = await book(LIST.map((row) => row.slice(0, count)));
  await set({ M2: { chart: "column", of: "A1:B2" } });
  // The pattern takes away both the page setup and the property that says whether the page is
  // fitted, so the next run meets a sheet that says nothing of its paper.
  await change("xl/worksheets/sheet1.xml", (xml) => xml.replace(/<pageSet\w+ [^>]*>/g, ""));
  expect(await set(changes)).not.toHaveProperty("smallPrint");
  const { isFitted, scale } = await pageOf(part);
  expect(isFitted).toBe(false);
  // The lower bound matters as much as the upper one: if the chart at M2 counted as part of the
  // width, the scale would fall further than the columns require.
  expect(scale).toBeGreaterThanOrEqual(least as number);
  expect(scale).toBeLessThanOrEqual(most as number);
});

test("a new chart is no wider than its page, which is turned where it stands beside a list", async () => {
  const below = await book(SOIL);
  expect(await below.set({ A16: { chart: "line", of: "A1:C13" } })).not.toHaveProperty("pagesTurned");
  expect(await below.part("xl/drawings/drawing1.xml")).toContain('<xdr:ext cx="5400000"');
  expect(await pageOf(below.part)).toMatchObject({ isFitted: true, isAcross: false });
  const beside = await book(SOIL);
  expect(await beside.set({ E2: { chart: "line", of: "A1:C13" } })).toMatchObject({ pagesTurned: ["S"] });
  expect(await pageOf(beside.part)).toMatchObject({ isFitted: true, isAcross: true });
  // Both on one page would be too small, and its list fills the page that it has.
  const full = await book(LIST);
  expect(await full.set({ L1: { chart: "column", of: "A1:B2" } })).toMatchObject({
    chartsToMove: { "S!L1": "S!A4" },
  });
  expect(await pageOf(full.part)).toMatchObject({ isFitted: false, isAcross: false });
  // These columns stand on several pages, and about eight on each.
  const heads = Array.from({ length: 18 }, (_, index) => `M${index}`);
  const wide = await book([heads, heads.map((_, index) => index)]);
  const { chartsCover } = await wide.set({ A5: { chart: "column", of: "A1:R2" } });
  // Eight columns, A to H, are about what one page holds, so the chart stops there although its
  // data reach to R.
  expect(chartsCover).toEqual(["S!A5:H20"]);
  expect(await pageOf(wide.part)).toMatchObject({ isFitted: false });
});

test("a sheet that prints enlarged stays on its page when new rows move the chart below its list", async () => {
  const columns = [{ header: "Item" }, { header: "Cost", format: "integer" }];
  const rows = Array.from({ length: 12 }, (_, index) => [`Item ${index}`, 100 * index]);
  const { cwd } = await madeWorkbook([{ name: "S", heading: "Costs", columns, rows }]);
  const scaleWith = async (changes: object) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
    const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"))).worksheets;
    return sheet?.pageSetup.scale ?? 0;
  };
  const before = await scaleWith({ A16: { chart: "column", of: "A2:B14" } });
  // Eight more rows push the chart from row 16 to row 24. With the scale unchanged the sheet would
  // run past its page, so the scale has to drop by more than a tenth.
  const after = await scaleWith({ A8: { insert: Array.from({ length: 8 }, () => ["New", 5]) } });
  expect(after).toBeLessThan(0.9 * before);
});

test.skipIf(lacksPrograms("soffice"))(
  "a chart as wide as the list above it needs no second page for the column behind that (needs LibreOffice)",
  async () => {
    const sums = ["现金", "微信", "支付宝"].map((header) => ({ header, format: "decimal", total: "sum" }));
    const sum = { header: "合计", format: "decimal", formula: "=SUM(B{row}:D{row})", total: "sum" };
    const rows = [
      ["1日—6日", 1173, 771, 171],
      ["7日—13日", 1852, 1708, 226.5],
      ["14日—20日", 1182, 1328, 145.5],
      ["21日—27日", 1709, 1375, 226.5],
      ["28日—31日", 767, 617, 45],
    ];
    const columns = [{ header: "日期" }, ...sums, sum];
    const { cwd } = await madeWorkbook([{ name: "S", heading: "12月每周收入", columns, rows }], process.env);
    // The five weeks are in rows 3 to 7. Leaving the total in row 8 out keeps it from standing as
    // a bar beside its own parts.
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ A10: { chart: "column", of: "A2:A7,E2:E7" } }));
    await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"], env: process.env });
    await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env: process.env });
    // The pages are counted in the converted PDF, since the workbook itself does not tell whether
    // the chart's edge spills into the column behind the list.
    expect(await pagesOf(readFileSync(path.join(cwd, "a.pdf")))).toHaveLength(1);
  },
);
