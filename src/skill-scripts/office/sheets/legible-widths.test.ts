import { expect, test } from "vitest";
import { lacksPrograms } from "../../base/testing/index.ts";
import { madeWorkbook } from "../testing/made-workbook.ts";
import { closeWidth } from "./row-heights.ts";

test("texts get more lines on paper rather than tiny letters, and what nothing helps is told", async () => {
  const summary = "The father's will leaves the mill to John and the smithy to his nephew. ".repeat(2);
  const header = (name: string, format?: string) => ({ header: name, format });
  const letters = {
    name: "Letters",
    columns: [
      header("Sent", "datetime"),
      header("Paid", "decimal"),
      ..."abcdef".split("").map((a) => header(a)),
    ],
    rows: [
      ["2026-11-30 14:05", 1234567.5, "https://archive.example.test/letters/1884", ...Array(5).fill(summary)],
    ],
  };
  const months = Array.from({ length: 24 }, (_, month) => ({ header: `M${month}`, format: "decimal" }));
  const year = { name: "Months", columns: months, rows: [months.map(() => 1234.5)] };
  const { told, workbook } = await madeWorkbook([letters, year]);
  expect(told.toPrint.letters).toEqual({ Months: expect.any(Number) });

  const sheet = workbook.getWorksheet("Letters");
  const [sent = 0, paid = 0, address = 0, ...texts] = letters.columns.map(
    (_, index) => sheet?.getColumn(index + 1).width ?? 0,
  );
  // None of these may break: a figure or a date would read "####".
  expect([sent > 16, paid > 12, address > 41]).toEqual([true, true, true]);
  expect(texts.reduce((sum, width) => sum + width, sent + paid + address)).toBeLessThan(170);
  const lines = Math.ceil(summary.length / Math.min(...texts));
  expect(sheet?.getRow(2).height).toBeGreaterThanOrEqual(15 * lines);
});

test("a plan for the wall fills its page, with letters that can be read there", async () => {
  const steps = [
    "Compare the packing list with the order, box by box, and sign below the last line.",
    "Weigh each pallet and write its weight on two sides.",
    "Ask the driver for his name and the number of his lorry, and write both down.",
  ];
  const plan = {
    ...{ name: "Steps", heading: "Before the goods leave" },
    columns: ["What", "Who"].map((header) => ({ header })),
    rows: [...steps, ...steps].map((step) => [step, "Dana"]),
  };
  const days = Array.from({ length: 31 }, (_, day) => ({ header: `${day + 1}` }));
  const months = Array.from({ length: 12 }, (_, month) => [
    `Month ${month + 1}`,
    ...days.map((_day, day) => (day === 2 * month ? "Staff meeting" : null)),
  ]);
  const year = { name: "Year", heading: "2027", columns: [{ header: "Month" }, ...days], rows: months };
  const { workbook, told } = await madeWorkbook([plan, year], {}, { paper: "A3" });
  const [wall, ofYear] = workbook.worksheets;
  expect([wall?.pageSetup.paperSize, ofYear?.pageSetup.orientation, told.toPrint]).toEqual([
    8,
    "landscape",
    undefined,
  ]);
  const alone = await madeWorkbook([plan]);
  expect(alone.workbook.worksheets[0]?.pageSetup.scale).toBeGreaterThan(140);
});

const SHIFTS = Array.from({ length: 31 }, (_, day) => `${["Fr", "Sa", "Su", "Mo"][day % 4]} ${day + 1}`);

test.each([
  { plan: "a month's shifts", heads: SHIFTS, cell: "E", paper: "A3", least: 180 },
  {
    plan: "a month's shifts in Chinese",
    heads: SHIFTS.map((_, day) => `${day + 1}`),
    cell: "早",
    least: 110,
  },
  { plan: "a year in per cent", heads: SHIFTS.slice(0, 12), cell: 0.894, format: "0.0%", least: 115 },
])("the columns of $plan are as narrow as what stands in them, and all letters larger", async (one) => {
  const { heads, cell, format, paper = "A4", least } = one;
  const columns = [{ header: "Who" }, ...heads.map((header) => ({ header, format }))];
  const rows = Array.from({ length: 10 }, () => ["Piotr", ...heads.map(() => cell)]);
  const { workbook } = await madeWorkbook([{ name: "S", heading: "Plan", columns, rows }], {}, { paper });
  const [sheet] = workbook.worksheets;
  expect(sheet?.pageSetup.scale).toBeGreaterThan(least);
  // Its headings can be read too.
  const size = sheet?.getCell("C2").font.size ?? 0;
  expect((size * (sheet?.pageSetup.scale ?? 0)) / 100).toBeGreaterThan(9);
});

test("a list for the wall has close rows where these leave larger letters, and is told where it stays narrow", async () => {
  const rows = Array.from({ length: 39 }, (_, row) => [row + 1, "欧阳慧敏", `${8000 + row}`]);
  const columns = ["序号", "姓名", "证号后四位"].map((header) => ({ header }));
  const list = { name: "名单", heading: "换证读者名单", columns, rows };
  const { workbook, told } = await madeWorkbook([list], {}, { paper: "A3" });
  expect(workbook.worksheets[0]?.pageSetup.scale).toBeGreaterThan(150);
  expect(told.pagesHalfEmpty.sheets).toEqual(["名单"]);
});

test("a long list that leaves half of its pages empty is told, with what fills them on a wall", async () => {
  const list = (name: string, names: readonly string[]) => ({
    ...{ name, heading: name, columns: names.map((header) => ({ header })) },
    rows: Array.from({ length: 90 }, (_, row) => names.map(() => `Pencil No. ${row}`)),
  });
  const lists = [
    list("Prices", ["Goods", "Price"]),
    list("Stock", ["Goods", "Maker", "Shelf", "Price", "Left"]),
  ];
  const { told } = await madeWorkbook(lists);
  expect(told.pagesHalfEmpty).toEqual({ sheets: ["Prices"], note: expect.stringContaining("two columns") });
});

test("a name keeps its one line where the sheet has the room for that, and not for all around it", async () => {
  const days = Array.from({ length: 9 }, (_, month) => ({ header: `Month ${month}`, format: "date" }));
  const rows = ["Samir Aziz (twin)", "Omar Haddad"].map((name) => [
    name,
    ...days.map(() => "2026-01-05"),
    "",
  ]);
  const note = ["Lina Haddad", ...days.map(() => ""), "Fever after the second vaccine"];
  const columns = [{ header: "Child" }, ...days, { header: "Note" }];
  const { workbook } = await madeWorkbook([{ name: "S", columns, rows: [...rows, note] }]);
  const sheet = workbook.getWorksheet("S");
  const [twin, single, withNote] = [2, 3, 4].map((row) => sheet?.getRow(row).height);
  expect(twin).toBe(single);
  expect(withNote).toBeGreaterThan(single ?? 0);
});

test("a short list for the wall breaks no name for larger letters, and its column of numbers is narrow", async () => {
  const rows = ["张副主任", "王主任", "陈副主任"].map((name, index) => [
    ...[index + 1, `2月${index + 5}日`, "星期五", "除夕", name, "小周、刘敏"],
  ]);
  const columns = ["序号", "日期", "星期", "农历", "带班领导", "值班干部"].map((header) => ({ header }));
  const { workbook } = await madeWorkbook([{ name: "值班表", heading: "春节值班表", columns, rows }]);
  const [sheet] = workbook.worksheets;
  const isInLines = ["E3", "F3"].map((place) => sheet?.getCell(place).alignment.wrapText ?? false);
  expect(isInLines).toEqual([false, false]);
  expect(sheet?.getColumn(1).width).toBeLessThan(10);
});

const SHIFTS_OF_WEEKEND = ["Fri 16-20", "Fri 20-24", "Sat 10-14", "Sat 14-18", "Sat 18-23", "Sun 10-15"];

test.each([
  {
    cells: "one name",
    rows: ["Gate|Bess|Ravi|Joan|Sid|Mo|Lena", "Car park|Mo|Sid|Lena|Joan|Bess|Ravi"],
    least: 140,
  },
  {
    cells: "one or two names",
    rows: [
      "Gate|Bess, Tom H|Joan, Lena|Bess|Tom H, Ollie|Joan, Ollie|Joan",
      "Car park|Col. Peake||Col. Peake, Sid|Sid||Jonah",
      "First aid|Dr Shah|Dr Shah|Lena|Dr Shah|Dr Shah|Ivy, Bess",
    ],
    least: 140,
  },
])("a rota for the wall with $cells in a cell parts no name and no time for larger letters", async (one) => {
  const columns = ["", ...SHIFTS_OF_WEEKEND].map((header) => ({ header }));
  const rows = one.rows.map((row) => row.split("|"));
  const rota = { name: "Rota", heading: "Volunteers", orientation: "landscape", columns, rows };
  const [sheet] = (await madeWorkbook([rota])).workbook.worksheets;
  const cells = [2, 3, 4, 5].flatMap((row) => columns.map((_, index) => sheet?.getCell(row, index + 1)));
  const inLines = cells.flatMap((cell) => (cell?.alignment?.wrapText ? cell.text : []));
  expect(inLines.filter((text) => !text.includes(","))).toEqual([]);
  expect(sheet?.pageSetup.scale).toBeGreaterThan(one.least);
});

test.each([
  {
    heading: "مناوبة الساحة والبوابة - أسبوع 10 يناير 2027",
    heads: "اليوم|البوابة (من 6:45 إلى 7:15)|الساحة (من 9:30 إلى 10:00)|الانصراف (من 12:45 إلى 13:30)",
    rows: [
      "الأحد|أ. ريم، أ. Nadia|أ. سعاد|أ. أمل العتيبي، أ. Tom H",
      "الاثنين|أ. سعاد|أ. ريم، أ. هند عبد الرحمن|أ. Nadia",
      "الثلاثاء|أ. أمل العتيبي|أ. Tom H|أ. ريم، أ. سعاد",
      "الأربعاء|أ. هند عبد الرحمن، أ. Nadia|أ. سعاد|أ. أمل العتيبي",
    ],
    least: 260,
  },
  {
    heading: "Playground duty",
    heads: "Day|Gate|Yard|Leaving",
    rows: [
      "Monday|Mr Hill, Ms Nadia Rahman|Ms Soto|Mrs Amal Otaibi, Tom H",
      "Tuesday|Ms Soto|Ms Reem, Mrs Hind Abdul|Nadia",
      "Wednesday|Tom H|Ms Soto|Ms Reem",
    ],
    least: 220,
  },
  {
    heading: "图书馆值班表",
    orientation: "portrait",
    heads: "星期|上午|下午|晚上",
    rows: [
      "星期一|黄佳宁、吴敏、欧阳修文|吴敏|李雷、韩梅梅",
      "星期二|吴敏|黄佳宁、诸葛孔明|李雷",
      "星期三|李雷|韩梅梅|黄佳宁、吴敏",
    ],
    least: 260,
  },
])(
  "rows of a plan are alike and end no line within a name: $heading",
  async ({ heads, rows, least, ...look }) => {
    const columns = heads.split("|").map((header) => ({ header }));
    const cells = rows.map((row) => row.split("|"));
    const plan = { name: "S", orientation: "landscape", ...look, columns, rows: cells };
    const [sheet] = (await madeWorkbook([plan], {}, { paper: "A3" })).workbook.worksheets;
    const made = cells.flatMap((row, at) => row.map((_, index) => sheet?.getCell(at + 3, index + 1)));
    const inLines = made.flatMap((cell) => (cell?.alignment.wrapText ? cell.text : []));
    expect(inLines.length).toBeGreaterThan(0);
    for (const text of inLines) expect(text).toMatch(/^[^\n]+(?:[,،、]\n[^\n]+)+$/);
    expect(new Set(rows.map((_, row) => sheet?.getRow(row + 3).height)).size).toBe(1);
    expect(sheet?.pageSetup.scale).toBeGreaterThan(least);
  },
);

test("an Arabic heading has room for its bold letters in the lines that its row is made for", async () => {
  const heading = "مناوبة الساحة والبوابة - أسبوع 10 يناير 2027";
  // In DejaVu Sans, which takes the place of Arial, by the size of its letters.
  const drawn = 22.3;
  const sheets = [12, 13, 14, 15, 16, 17, 18].map((width) => ({
    ...{ name: `${width}`, heading, rows: [["أ. ريم", "أ. سعاد", "أ. أمل", "أ. منى"]] },
    columns: ["الأحد", "الاثنين", "الثلاثاء", "الأربعاء"].map((header) => ({ header, width })),
  }));
  for (const sheet of (await madeWorkbook(sheets)).workbook.worksheets) {
    const room = sheet.columns.reduce((sum, { width = 0 }) => sum + 5.56 * width, 0);
    const lines = Math.ceil((drawn * (sheet.getCell("A1").font.size ?? 0)) / room);
    expect([sheet.name, (sheet.getRow(1).height ?? 0) >= 28.8 * lines]).toEqual([sheet.name, true]);
  }
});

test.each([
  ["A4", 125],
  ["A3", 185],
])("a timetable with the teachers' names fills a page of %s with large letters", async (paper, least) => {
  const days = ["الأحد", "الاثنين", "الثلاثاء", "الأربعاء", "الخميس"];
  const lessons = [
    "علوم\nأ. ريم",
    "اجتماعيات\nأ. سلوى",
    "مهارات رقمية\nأ. أمل",
    "إنجليزي\nMs. Aisha",
    "لغتي\nأ. منى",
  ];
  const columns = ["الحصة", ...days].map((header) => ({ header }));
  const rows = Array.from({ length: 9 }, () => ["السادسة\nمن 11:05\nإلى 11:50", ...lessons]);
  const plan = { name: "S", heading: "جدول حصص الصف الرابع أ", columns, rows };
  const { workbook } = await madeWorkbook([plan], {}, { paper });
  expect(workbook.worksheets[0]?.pageSetup.scale).toBeGreaterThan(least);
});

/** In digits of Liberation Sans, as LibreOffice draws them in DejaVu Sans. */
test.each([
  ["شمس", 4.8],
  ["قصص", 4.6],
  ["الثلاثاء", 4.6],
  ["فسحة", 4.6],
  ["اجتماعيات", 7.6],
  ["مهارات رقمية", 10.2],
  ["إلى 11:05", 8.3],
])("the width of %s is known by how its letters are joined", (text, drawn) => {
  expect(closeWidth(text)).toBeGreaterThanOrEqual(drawn);
  expect(closeWidth(text)).toBeLessThan(1.25 * drawn);
});

test("names of a list that nearly fills the width of its page stay whole", async () => {
  const names = ["新华每日电讯", "三联生活周刊", "图书馆杂志", "散文", "图书情报工作", "读者", "书法"];
  const places = ["滨河", "总馆", "城东", "总馆、办公室"];
  const columns = [
    { header: "报刊名称" },
    { header: "去年份数", format: "integer", total: "sum" },
    { header: "去年年价（元）", format: "integer" },
    { header: "去年金额（元）", format: "integer", total: "sum" },
    { header: "原来在哪里" },
  ];
  const rows = [...names, ...names].map((name, row) => [name, 2, 2280, 4560, places[row % 4]]);
  const seats = {
    ...{ name: "座位", heading: "颁奖典礼座位表", orientation: "portrait" },
    columns: ["排", ..."12345678"].map((header) => ({ header })),
    rows: names.map((_, row) => [`第${row + 1}排`, ...Array(8).fill(row % 2 ? "黄佳宁" : "吴敏")]),
  };
  const papers = { name: "不再订", heading: "2027年不再订的报刊", columns, rows };
  const { workbook } = await madeWorkbook([papers, seats]);
  const inLines = workbook.worksheets.map((sheet) => {
    const cells = names.flatMap((_, row) =>
      ["A", "B", "E"].map((column) => sheet.getCell(`${column}${row + 3}`)),
    );
    return cells.filter(({ alignment }) => alignment.wrapText).map(({ text }) => text);
  });
  expect(inLines).toEqual([[], []]);
});

test("on a page with room, a heading and a single longer remark stand in one line", async () => {
  const headers = (...names: string[]) => names.map((header) => ({ header }));
  const children = ["黄沐辰", "赵诗涵", "吴俊熙", "吴可馨", "罗沐辰"];
  const list = {
    ...{ name: "名单", heading: "亲子故事会参加名单（1月9日）", columns: headers("序号", "孩子姓名") },
    rows: children.map((name, index) => [index + 1, name]),
  };
  const remarks = {
    ...{ name: "年龄", heading: "年龄不符", columns: headers("孩子姓名", "年龄", "家长电话", "备注") },
    rows: children.map((name, index) => [name, 9, "13816831293", index ? null : "带弟弟一起，弟弟3岁"]),
  };
  for (const sheet of [list, remarks]) {
    const [made] = (await madeWorkbook([sheet])).workbook.worksheets;
    const heights = [1, 3, 4].map((row) => made?.getRow(row).height ?? 0);
    expect([sheet.name, heights[0] === 28.8, heights[1]]).toEqual([sheet.name, true, heights[2]]);
    expect(made?.pageSetup.scale).toBeGreaterThan(110);
  }
});

test.skipIf(lacksPrograms("soffice"))(
  "words that a formula gives begin where words do, and have room",
  async () => {
    const columns = [
      { header: "Month" },
      { header: "Loans", format: "integer" },
      { header: "Most", formula: '=IF(B{row}>5,"Centre","North, with its mobile library")' },
      { header: "Twice", formula: "=2*B{row}" },
      { header: "Open", total: '=COUNTIF(E2:E2,"yes")' },
    ];
    const sheets = [{ name: "S", columns, rows: [["May", 4, null, null, "yes"]] }];
    const { workbook } = await madeWorkbook(sheets, { PATH: process.env.PATH });
    const sides = ["C1", "C2", "D1", "D2", "E3"].map((cell) => workbook.worksheets[0]?.getCell(cell));
    expect(sides.map((cell) => cell?.alignment.horizontal)).toEqual([
      ...["left", "left", "right", "right"],
      // A count of words stands below these.
      "left",
    ]);
    expect(workbook.worksheets[0]?.getColumn(3).width).toBeGreaterThan(31);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a printed column of formulas is as wide as what they give, or as the words and days that they may give later",
  async () => {
    const columns = [
      { header: "物品" },
      { header: "库存", format: "integer" },
      { header: "应有", format: "integer", formula: "=B{row}-3" },
      { header: "状态", formula: '=IF(B{row}<5,"库存不足，请尽快采购","够")' },
      { header: "提醒", format: "datetime", formula: "=DATE(2026,12,B{row})+0.5" },
    ];
    const rows = ["抽纸", "胶水", "书标"].map((name) => [name, 26]);
    const sheets = [{ name: "S", heading: "库房物品结存", columns, rows }];
    const { workbook } = await madeWorkbook(sheets, { PATH: process.env.PATH });
    const [, , due = 0, state = 0, day = 0] = workbook.worksheets[0]?.columns.map(({ width }) => width) ?? [];
    expect([due < 12, state > 20, day > 16]).toEqual([true, true, true]);
  },
);

test("larger letters for the wall make no row twice as high for a name that is hardly longer than others", async () => {
  const clients = ["Harbour Cafe", "Kettle Lane Books", "Marlow Cycles", "Quill Translations", "Nair Dental"];
  const columns = ["Client", "Quarter ends", "Return and payment by"].map((header) => ({ header }));
  const rows = Array.from({ length: 14 }, (_, row) => [clients[row % 5], "December", "7 February"]);
  const { workbook } = await madeWorkbook([{ name: "VAT", heading: "VAT quarters 2027", columns, rows }]);
  const [sheet] = workbook.worksheets;
  expect(new Set(rows.map((_, row) => sheet?.getRow(row + 3).height)).size).toBe(1);
  expect(sheet?.pageSetup.scale).toBeGreaterThan(125);
});

test("rows of a plan for the wall are as high as others with as many lines", async () => {
  const columns = [
    { header: "When", width: 14 },
    { header: "What", width: 27.5 },
  ];
  const steps = ["Fetch the two speakers at the Old Ferry, 10:30", "Lin Qiuhe rehearses in the chapel, 9 am"];
  const rows = steps.map((step) => ["Mon 4 Jan", step]);
  const { workbook } = await madeWorkbook([{ name: "S", heading: "Countdown", columns, rows }]);
  const [longer, shorter] = [3, 4].map((row) => workbook.worksheets[0]?.getRow(row).height);
  expect(longer).toBe(shorter);
});

test("no row of a wide list is twice as high for a few letters' width", async () => {
  const column = (header: string, width?: number) => ({ header, format: "text", width });
  const columns = [
    ...[column("Sort"), column("Date as noted"), column("Event", 36), column("Person"), column("Place")],
    ...[column("Source"), column("Page"), column("From"), column("Dates disagree", 40)],
  ];
  const row = [
    "1822-01-03",
    "3 January 1822",
    "complains",
    "Étienne Roussel",
    "Innsbruck",
    "Marsh",
    "f. 38r",
  ];
  const rows = Array.from({ length: 30 }, (_, index) => [...row, `card ${100 + index}`, ""]);
  rows[0] = [
    "1795",
    "spring 1795, or a year after that",
    "dies",
    "Tannberg, Alois v.",
    "",
    "Kirchenbuch, vol. 2",
  ];
  const { workbook } = await madeWorkbook([{ name: "S", columns, rows }]);
  const sheet = workbook.getWorksheet("S");
  const [long, ...others] = rows.map((_, index) => sheet?.getRow(index + 2).height);
  expect(new Set(others)).toEqual(new Set([19]));
  expect(long).toBe(34);
});

test("a shop's name stays whole beside a year's figures, and breaks where names fill the sheet", async () => {
  const months = Array.from({ length: 12 }, (_, month) => `${month + 1}月`);
  const figures = (format: string) => months.map((header) => ({ header, format, total: "sum" }));
  const sheet = (name: string, columns: object[], cell: unknown) => ({
    ...{ name, columns: [{ header: "门店" }, ...columns] },
    rows: [["宽窄巷子店", ...columns.map(() => cell)]],
  });
  const sheets = [
    sheet("Whole", figures("integer"), 48000),
    sheet("Cents", figures("decimal"), 48000.5),
    sheet(
      "Names",
      [...months, ..."abcd"].map((header) => ({ header })),
      "宽窄巷子店",
    ),
  ];
  const { workbook } = await madeWorkbook(sheets);
  const heights = workbook.worksheets.map((one) => one.getRow(2).height);
  expect(heights[1]).toBe(heights[0]);
  expect(heights[2]).toBeGreaterThan(heights[0] ?? 0);
  // Five digits need no room for fifteen.
  expect(workbook.getWorksheet("Whole")?.getColumn(2).width).toBeLessThan(13);
});

test("names stay whole beside figures as long as there is room for them", async () => {
  const figures = ["进价", "销售额", "上月销售额", "环比", "同比", "毛利", "毛利率", "库存金额", "周转天数"];
  const columns = [
    ...["条码", "商品名称"].map((header) => ({ header })),
    ...figures.map((name) => ({ header: `${name}（元）`, format: "decimal", formula: "=LEN(B{row})" })),
  ];
  const rows = ["阿莫西林胶囊 0.25g×24粒", "板蓝根"].map((name) => ["6900000000012", name]);
  const { workbook } = await madeWorkbook([{ name: "商品", columns, rows }]);
  const sheet = workbook.getWorksheet("商品");
  expect(sheet?.getColumn(2).width).toBeGreaterThan(24);
  expect(sheet?.getRow(2).height).toBe(sheet?.getRow(3).height);
});

test.skipIf(lacksPrograms("soffice"))("a year of formulas is as wide as what they give", async () => {
  const months = Array.from({ length: 12 }, (_, month) => ({ header: `${month + 1}/26`, format: "decimal" }));
  const sums = months.map(({ header }) => `=SUMIFS(Data!$C:$C,Data!$A:$A,A{row},Data!$B:$B,"${header}")`);
  const year = {
    name: "Year",
    columns: [
      { header: "Region" },
      ...months.map((month) => ({ ...month, total: "sum" })),
      { header: "Total", format: "decimal", formula: "=SUM(B{row}:M{row})", total: "sum" },
    ],
    rows: ["North", "South"].map((region) => [region, ...sums]),
  };
  const data = {
    name: "Data",
    columns: [
      { header: "Region" },
      { header: "Month", format: "text" },
      { header: "Sum", format: "decimal" },
    ],
    rows: months
      .slice(0, 11)
      .flatMap(({ header }) => ["North", "South"].map((region) => [region, header, 341234.56])),
  };
  const { told, workbook } = await madeWorkbook([year, data], { PATH: process.env.PATH });
  expect(told).not.toHaveProperty("toPrint");
  const sheet = workbook.getWorksheet("Year");
  const widths = year.columns.map((_, index) => sheet?.getColumn(index + 1).width ?? 0);
  expect(widths.reduce((sum, width) => sum + width, 0)).toBeLessThan(180);
  // "7,507,160.32" with room beside it, and a month without data yet is no narrower than the others.
  expect(widths.at(-1)).toBeGreaterThan(13);
  expect(widths.at(-2)).toBeGreaterThanOrEqual(widths[1] ?? 0);
});

test.skipIf(lacksPrograms("soffice"))(
  "the table of a year that has no figures yet can be read on paper",
  async () => {
    const months = Array.from({ length: 12 }, (_, month) => ({ header: `${month + 1}`, format: "integer" }));
    const rows = ["Office", "Nursery"].map((name) => [name, ...months.map(() => "=SUM(Z1:Z9)")]);
    const year = { name: "2027", heading: "Costs in 2027", columns: [{ header: "Team" }, ...months], rows };
    const { told, workbook } = await madeWorkbook([year], { PATH: process.env.PATH });
    expect(told).not.toHaveProperty("toPrint");
    // "1,234,567" has room still.
    expect(workbook.worksheets[0]?.getColumn(2).width).toBeGreaterThanOrEqual(9);
  },
);

test("a heading keeps its unit in one line, also in a column that was asked for narrower", async () => {
  const long = "每日三次，每次两粒，饭后服用，儿童减半。".repeat(4);
  const crowded = Array.from({ length: 12 }, () => ({ header: "单价（元）" }));
  const sheets = [
    { name: "Asked", columns: [{ header: "单价（元）", width: 8 }], rows: [[3]] },
    {
      name: "Crowded",
      columns: [...crowded, { header: "说明" }],
      rows: [[...crowded.map(() => long), long]],
    },
  ];
  const { workbook } = await madeWorkbook(sheets);
  const heads = workbook.worksheets.map((sheet) => sheet.getCell("A1"));
  expect(heads.map(({ alignment }) => alignment.wrapText ?? false)).toEqual([false, false]);
});

test("a heading of two short words gets a line for each where its column has no room for both", async () => {
  const columns = ["س 13", "13"].map((header) => ({ header, width: 4.2 }));
  const sheet = { name: "Rota", columns, rows: [["ص", "ل"]] };
  const { workbook } = await madeWorkbook([sheet]);
  const [made] = workbook.worksheets;
  const isInLines = ["A1", "B1"].map((place) => made?.getCell(place).alignment.wrapText ?? false);
  expect(isInLines).toEqual([true, false]);
  expect(made?.getRow(1).height).toBeGreaterThanOrEqual(30);
});

test("in a year's table all rows are as high as each other, also that with the longest name", async () => {
  const months = Array.from({ length: 12 }, (_, month) => ({
    ...{ header: `M${month + 1}`, format: "integer", total: "sum" },
  }));
  const rows = ["Bergfeld", "Ostring", "Westhafen"].map((name) => [name, ...months.map(() => 123_456)]);
  const columns = [{ header: "Depot" }, ...months];
  const { workbook } = await madeWorkbook([{ name: "2027", heading: "Costs 2027", columns, rows }]);
  expect([3, 4, 5].map((row) => workbook.worksheets[0]?.getRow(row).height)).toEqual([19, 19, 19]);
});

test("a timetable fills its page with large letters, and a list of amounts stays upright", async () => {
  const list = (name: string, format: string, value: string | number) => ({
    ...{ name, heading: `${name}: Market to Canal Bridge, Monday to Friday, mornings` },
    columns: [{ header: "Stop" }, ...Array.from({ length: 7 }, () => ({ header: "", format }))],
    rows: Array.from({ length: 12 }, (_, row) => [`School centre ${row}`, ...Array(7).fill(value)]),
  });
  const setups = [list("Line 3", "h:mm", "6:42"), list("Tickets", "£#,##0", 642)].map(async (sheet) => {
    const { pageSetup } = (await madeWorkbook([sheet])).workbook.worksheets[0] ?? {};
    return [pageSetup?.orientation, (pageSetup?.scale ?? 100) >= 140];
  });
  expect(await Promise.all(setups)).toEqual([
    ["landscape", true],
    ["portrait", false],
  ]);
});

const DAYS = ["Mon 4 Jan", "Tue 5 Jan", "Wed 6 Jan", "Thu 7 Jan", "Fri 8 Jan", "Sat 9 Jan", "Sun 10 Jan"];
const TIMES = Array.from({ length: 8 }, () => "School days");
const STALL = ["Friday 2 July", "Saturday 3 July", "Sunday 4 July"];

test.each([
  ["a duty plan", DAYS, "early", {}, { isInLines: true, least: 170 }],
  ["a timetable", TIMES, "6:42", { format: "h:mm" }, { isInLines: true, least: 120 }],
  ["a page for the door", STALL, "Rosa Ashby\nWes Lloyd", { paper: "A3" }, { isInLines: false, least: 250 }],
])(
  "%s has letters as large as its page allows, and short headings have two lines where that makes them much larger",
  async (_, headers, entry, { format, ...more }: { format?: string; paper?: string }, wanted) => {
    const columns = [{ header: "Who" }, ...headers.map((header) => ({ header, format }))];
    const rows = ["Karin", "Uwe", "Sami"].map((name) => [name, ...headers.map(() => entry)]);
    const { workbook } = await madeWorkbook([{ name: "S", heading: "Plan", columns, rows }], {}, more);
    const [sheet] = workbook.worksheets;
    expect(sheet?.getCell("C2").alignment.wrapText ?? false).toBe(wanted.isInLines);
    expect(sheet?.pageSetup.scale).toBeGreaterThan(wanted.least);
    // The number of a single page would be as large.
    expect(sheet?.headerFooter).toBeNull();
  },
);

test("a note in a timetable has several lines across it, and leaves its letters large and its page upright", async () => {
  const note = "On Saturdays only the first bus runs, on Sundays none. Noor Haddad: 0170 555 0104";
  const times = Array.from({ length: 12 }, (_, row) => [`Stop ${row}`, "6:50", "7:10", "7:30"]);
  const columns = ["Stop", "Bus 1", "Bus 2", "Bus 3"].map((header) => ({ header }));
  const sheets = [[], [{ section: [note] }]].map((notes, index) => ({
    ...{ name: `${index}`, heading: "Buses", columns },
    rows: [...times, ...notes],
  }));
  const { workbook } = await madeWorkbook(sheets);
  const [without, sheet] = workbook.worksheets;
  expect(sheet?.pageSetup.orientation).toBe("portrait");
  expect(sheet?.pageSetup.scale).toBeGreaterThan(0.9 * (without?.pageSetup.scale ?? 0));
  const cell = sheet?.getCell("D15");
  expect([cell?.master.address, cell?.value, cell?.master.alignment.wrapText]).toEqual(["A15", note, true]);
  expect(sheet?.getRow(15).height).toBeGreaterThan(1.5 * (sheet?.getRow(14).height ?? 0));
  // With so many cells, the file is written row by row.
  const log = { name: "Log", columns: [{ header: "Passengers" }], rows: Array(100_001).fill([1]) };
  const { workbook: large } = await madeWorkbook([...sheets, log]);
  expect(large.getWorksheet("1")?.getCell("D15").master.value).toBe(note);
});

test("the heading of a section runs on over the empty cells beside it, and widens no column", async () => {
  const columns = ["Stop", "Fault", "Done"].map((header) => ({ header }));
  const rows = (heading: string) => [
    { section: [heading, ""] },
    ["Market", "bench loose, glass broken"],
    ["Werft", "lamp out"],
  ];
  const long = "Depot Bergfeld, with the yard: 14 faults";
  const sheets = [long, "Depot"].map((heading, index) => ({
    name: `${index}`,
    columns,
    rows: rows(heading),
  }));
  const { workbook } = await madeWorkbook(sheets);
  const [wide, usual] = workbook.worksheets.map((sheet) => sheet.columns.map(({ width }) => width ?? 0));
  expect(wide).toEqual(usual);
  const cells = ["A2", "B2", "C2"].map((cell) => workbook.worksheets[0]?.getCell(cell));
  expect(cells.map((cell) => cell?.value)).toEqual([long, null, null]);
  expect(cells[0]?.alignment.wrapText).toBeFalsy();
  // No line stands in its letters.
  const lines = cells.map((cell) => [Boolean(cell?.border.left), Boolean(cell?.border.right)]);
  expect(lines).toEqual([
    [true, false],
    [false, false],
    [false, true],
  ]);
});

test("capitals have the room that they take, and a row is no higher than its letters need", async () => {
  const [firm, town] = ["SWARMWOOD HOMEWARE GMBH", "Ulm"];
  const noise = "THE NOISE IN HALL 3 WHEN MACHINES 7 AND 8 RUN TOGETHER IS TOO LOUD FOR TELEPHONE CALLS";
  const columns = ["Firm", "Town", "Remark"].map((header) => ({
    header,
    ...(header === "Remark" && { width: 50 }),
  }));
  const rows = [
    [firm, town, noise],
    [firm, town, "Illinois, little village hall, till Friday at five, if free"],
    [firm, town, `${"请于每周五下午五点前提交本周工作总结和下周计划".repeat(2)}。`],
  ];
  const { workbook } = await madeWorkbook([{ name: "S", columns, rows }]);
  const [sheet] = workbook.worksheets;
  // In Arial, the firm's name is 166 points long.
  expect(5.25 * (sheet?.getColumn(1).width ?? 0)).toBeGreaterThan(166 + 10);
  expect([2, 3, 4].map((row) => sheet?.getRow(row).height)).toEqual([49, 19, 34]);
});

test("a format with parts for figures above and below zero takes no more width than theirs", async () => {
  const widthsOf = async (format: string) => {
    const columns = [{ header: "Who" }, { header: "Sum", format }];
    const rows = [3300, -1340, 0].map((sum) => ["Ann", sum]);
    const { workbook } = await madeWorkbook([{ name: "S", heading: "Sums", columns, rows }]);
    return workbook.worksheets[0]?.getColumn(2).width;
  };
  const usual = await widthsOf("#,##0");
  for (const format of ["#,##0;-#,##0;0", '#,##0;[Red]-#,##0;"-"'])
    expect(await widthsOf(format)).toBe(usual);
});

test("a telephone number stands in one line in a wide list", async () => {
  const [heads = [], ...rows] = [
    "Company|Contact|E-mail|Telephone|Street|Postcode|City|Customer since|Notes",
    "Brightwater Joinery Ltd|Hannah Wells|hannah.wells@brightwater-joinery.example|+44 113 555 0182|14 Canal Wharf|LS11 5PS|Leeds|2019|Wants invoices by post",
    "Green Fern Café|Aisha Rahman|hello@greenfern.example|+44 161 555 0111|88 Oldham Street|M4 1LF|Manchester|2026|Delivers only before 9 a.m.; ring at the back door in the yard",
  ].map((row) => row.split("|"));
  const columns = heads.map((header) => ({ header, format: "text" }));
  const { workbook } = await madeWorkbook([{ name: "S", columns, rows }]);
  expect(workbook.worksheets[0]?.getCell("D2").alignment.wrapText).toBeFalsy();
});
