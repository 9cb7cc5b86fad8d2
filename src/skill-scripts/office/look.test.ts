/*
 * Checks how tables are laid out: which columns count as figures, how wide each column becomes,
 * and how far letters may shrink. Most cases go through fitted, which chooses the letters, then
 * narrows the table, then shares out its width. The others call columnShares directly, at the size
 * given. Room is mostly compared by the size of a letter, the unit of lineWidth, so a bound of 4
 * means about four Chinese characters.
 */
import { expect, test } from "vitest";
import { columnShares, isFigureColumn, lettersForNames, lineWidth, narrowedTable } from "./look.ts";

/**
 * In points, with the padding on each side of a cell: five columns lose 80 of the 442 to it.
 */
const OFFICIAL = { letters: 16, width: 442, padding: 8 };

/** As a document sets them. */
function fitted(rows: string[][], usual: Parameters<typeof narrowedTable>[1]) {
  // The order counts: narrowedTable has to see the letters already chosen, and columnShares the
  // scale and padding that come out of it.
  const room = { ...usual, letters: lettersForNames(rows, usual) };
  // Null means that the table fits as it is, so letters and padding stay.
  const { scale, padding } = narrowedTable(rows, room) ?? { scale: 1, padding: usual.padding };
  const letters = room.letters * scale;
  // Below, inside takes the padding off again. A share of 0.25 with a width of 459, padding 8 and
  // letters of 11 leaves (114.75 − 16) / 11, or about 9 letters.
  const shares = columnShares(rows, { ...usual, letters, padding });
  return {
    letters,
    padding,
    shares,
    inside: shares.map((share) => (share * usual.width - 2 * padding) / letters),
  };
}

test("amounts line up on the right in any currency, and codes, dates and telephones don't", () => {
  // Each string is a column, with its cells parted by "|". Words pass if they are fewer than the
  // figures and have no digit, as "included", or carry a unit of the column, as "from €5 each".
  const figures = [
    ...["62,00 €|1.240,50 €|–", "EUR 5|CHF 1’240.50|7 PLN", "$1.2M|(5)|−3%|US$ 5", "3万|5元"],
    ...["1 240,50 €|12 000 000|0.5", "+1 200|0 %", "150,350|included|59,520|209,870"],
    ...["0.5元|2元|5元起", "€3|€4|from €5 each", "5%|10%|up to 20%"],
  ];
  // Single features decide here: "12|Hall" has no majority of figures, "7a" has a digit but no
  // unit, and 13655502967 is too long for an amount without signs.
  const texts = [
    ...[
      "12.5.2026",
      "2026-01-02",
      "030 123-45",
      "Q1|Q2",
      "§ 5|§ 6",
      "DIN 5",
      "Room 5",
      "5a",
      "–",
      "12|Hall",
      "5|8|7a",
      "3.1|3.2|3.2a",
    ],
    ...[
      "0170 555 0104",
      "08382 555 77",
      "0800 555 100",
      "+34 612 345 678",
      "4471 220|120 044",
      "13655502967",
    ],
  ];
  const isFigures = (column: string) => isFigureColumn(column.split("|"));
  // The filter keeps the order, so this one comparison shows both a figure that was missed and a
  // text that was taken for one.
  expect([...figures, ...texts].filter(isFigures)).toEqual(figures);
});

test.each([
  ["سند صرف رقم 5789", 9.2],
  ["Payment voucher 5789", 10.3],
])("in a table of bookings, %s has one line, since figures leave it their room", (description, width) => {
  const usual = { letters: 9.5, width: 459, padding: 8 };
  const row = ["8763", "01/08/2026", description, "140,632.837", "201,510.447", "160,015.152"];
  const { padding, inside: letters } = fitted([row], usual);
  // As typefaces without serifs have them.
  expect(letters[2]).toBeGreaterThan(width);
  // The line for the description must not be paid for by the three amounts, nor, as checked next,
  // by nearly all of the padding.
  for (const figure of letters.slice(3)) expect(figure).toBeGreaterThan(5.6);
  expect(padding).toBeGreaterThan(5);
});

test.each([
  ["0170 555 0104", 6.8],
  ["+49 170 555 0104", 8.3],
  ["marquardt@example.org", 11.5],
  ["11,200.50 €", 5.4],
  ["2027年3月15日", 8.3],
])("%s stands in one line beside texts that may break", (whole, width) => {
  // Much longer than the cell beside it, so it competes for the room and has to be the one that
  // breaks.
  const remark = "Brings her mother, who walks badly. No lift!";
  const rows = [
    ["Day", "Time", "Who", "What", "Good to know"],
    ["Tuesday, 5 January", "17:00", "Dr Leila Haddad", whole, remark],
  ];
  const { inside } = fitted(rows, { letters: 11, width: 459, padding: 8 });
  expect(inside[3]).toBeGreaterThan(width);
  // The remark is no tower for that.
  expect(inside[4]).toBeGreaterThan(5);
});

test.each([
  ["Mohammed Al-Rashid", "Yard gate, with the padlock of the bin store and the small key for the meter"],
  ["الاثنين 18 يناير 2027", "مفتاح البوابة الرئيسية مع قفل المخزن والمفتاح الصغير لخزانة العدادات خلفها"],
])("%s stands in one line beside a column that is to be filled in", (name, text) => {
  // The last column has only its heading, with empty cells below, so it counts as one to write in
  // although the table is no form.
  const rows = [["A", "B", "C", "D"], ...Array.from({ length: 3 }, () => [name, text, "We", ""])];
  const { inside } = fitted(rows, { letters: 10.5, width: 459, padding: 8 });
  // The small allowance is for rounding, as shares are divided and multiplied again.
  expect(inside[0]).toBeGreaterThanOrEqual(lineWidth(name) - 0.01);
  // There is still room for a tick or a short name.
  expect(inside[3]).toBeGreaterThan(5);
});

test("in an Arabic invoice, the column with the texts is wider than those with a short word below a heading", () => {
  const rows = [
    ["التاريخ", "العمل", "المحامية", "الساعات", "سعر الساعة", "المبلغ (دينار)"],
    ["16/12/2026", "مراسلات مع المشتري", "رنا", "0.75", "90", "67.50"],
    ["ضريبة المبيعات 16%", "", "", "", "", "132.84"],
  ];
  const room = { letters: 10.5, width: 420, padding: 8 };
  // Null shows that nothing has to shrink, so the same room can go to columnShares without fitted.
  expect(narrowedTable(rows, room)).toBeNull();
  // The first column, which also holds the long label of the last row, is left out of the
  // comparison.
  const [, work = 0, ...others] = columnShares(rows, room);
  expect(work).toBeGreaterThan(1.1 * Math.max(...others));
});

test("no Arabic heading breaks within a word, also in the widest typeface that may be there", () => {
  const headings = ["نوع الحالة", "الصف الأول", "الصف الثاني", "الصف الثالث", "المجموع", "المغلقة"];
  const rows = [headings, ["غياب متكرر", "11", "13", "18", "42", "22"]];
  // Pairs of letters and width, in points, so that the rule holds for more than one size of text.
  for (const [letters, width] of [
    [10.5, 420],
    [9.5, 380],
    [13, 400],
  ] as const) {
    // In letters of bold DejaVu Sans.
    const [total = 0, closed = 0] = fitted(rows, { letters, width, padding: 8 }).inside.slice(4);
    expect([total > 4.09, closed > 3.69]).toEqual([true, true]);
  }
});

test("no Chinese heading is a tower of single characters so that another has one line", () => {
  const headings = ["社区", "走访（户次）", "调解纠纷（件）", "文体活动（场）", "改造资金（万元）"];
  const shares = columnShares([headings, ["桂花园", "1330", "200", "93", "36.2"]], {
    ...{ letters: 16, width: 442, padding: 8 },
  });
  // By hand what fitted does: 16 points are the padding of both sides, and the other 16 is the
  // size of a letter.
  const letters = shares.map((share) => (share * 442 - 16) / 16);
  // The first column is left out, as its texts have only two and three characters.
  for (const width of letters.slice(1)) expect(width).toBeGreaterThan(4);
});

test("a Chinese heading has two lines before the names in other columns do, and its words stay whole", () => {
  const rows = [
    "序号|小区|地址|户数|口径（mm）|安装年份|表型|单价（元）|金额（元）",
    "2|纺织厂宿舍（一、二期）|西环路56号|412|15|2007|机械表|268|110416",
    "4|翠竹苑|西环路203号|1308|20|2011|卡式表|315|97020",
    "5|马家镇集镇|马家镇中心街|187|15|2012|机械表|268|50116",
  ].map((row) => row.split("|"));
  const { inside } = fitted(rows, OFFICIAL);
  const [number = 0, , address = 0, , , year = 0, kind = 0] = inside;
  // Four Chinese characters of 1.02, two gaps of 0.25 and three digits make about 6.41 letters,
  // which the longest address needs for one line.
  expect(address).toBeGreaterThan(lineWidth("西环路203号"));
  // Between 2 and 3, the year's heading stands in two lines of two characters, while 2007 below
  // it, at about 2.45, still has one. The kind needs three for 机械表.
  expect([number > 2, year > 2 && year < 3, kind > 3]).toEqual([true, true, true]);
  const households = [
    "姓名|身份证号|是否低保|水表类型|联系电话|家庭住址|办理情况和说明",
    "欧阳建国|360121198805123456|是|机械表|13870021456|解放路118号2栋301室|已于六月办理完毕",
  ].map((row) => row.split("|"));
  // In three letters' room, the second line would be a single one.
  const [, , isPoor = 0, meter = 0] = fitted(households, OFFICIAL).inside;
  // Of two headings with four characters, the one above a single 是 takes two lines, and the one
  // above a longer name keeps one.
  expect([isPoor < 3, meter > 4]).toEqual([true, true]);
});

test("names of two words have one line where hardly smaller letters make that possible", () => {
  const rows = [
    ["Site", "Treatment", "Replicate", "Infiltration (mm h⁻¹)", "Bulk density (g cm⁻³)", "SOC (%)"],
    ...["Tangen", "Øvre Moen", "Sletta"].map((site) => [site, "cover crop", "1", "28.9", "1.26", "2.92"]),
  ];
  const { letters, inside } = fitted(rows, { letters: 12, width: 432, padding: 8 });
  // The longest of the three sites, so the others fit too.
  expect(inside[0]).toBeGreaterThanOrEqual(lineWidth("Øvre Moen"));
  expect(letters).toBeGreaterThanOrEqual(10.5);
});

test("names have one line beside columns for ticks, and a long text leaves room for a signature", () => {
  const room = { letters: 11, width: 459, padding: 8 };
  const days = ["Mon", "Tue", "Wed", "Thu", "Fri"];
  const names = ["Sebastian Marquardt", "Bo Li", "Petra Schneider"].map((name) => [
    name,
    ...days.map(() => ""),
  ]);
  expect(fitted([["Name", ...days], ...names], room).inside[0]).toBeGreaterThan(10);
  // Twice the sentence, so that the text would take all the room if nothing were kept for the
  // empty cells.
  const task = "It can stay until 22 January; after that each week costs 380 pounds extra. ".repeat(2);
  const { shares } = fitted(
    [
      ["Task", "Done on", "Signature"],
      [task, "", ""],
    ],
    room,
  );
  // More than 91.8 of the 459 points, of which 16 are padding.
  expect(shares[2]).toBeGreaterThan(0.2);
});

test.each<[one: string, other: string, below?: string[]]>([
  ["توقيع المبلِّغة", "توقيع المسؤولة"],
  ["Signature of the person who reports", "Signature of the head nurse"],
  ["Date", "Time"],
  ["Flat, floor", "Hands over", ["Takes over", "", "Also there", "Ann Marsh"]],
])("in a form, the empty cell beside %s has room for what is written there", (one, other, below) => {
  // In the last case the fourth column is filled in its second row. One empty cell is enough in a
  // form, so it still gets room to write.
  const { shares } = fitted([[one, "", other, ""], ...(below ? [below] : [])], {
    letters: 11,
    width: 459,
    padding: 8,
  });
  expect(shares.reduce((sum, share) => sum + share)).toBeCloseTo(1);
  // The two columns that are empty in the first row: each gets more than 105 of the 459 points.
  for (const column of [1, 3]) expect(shares[column]).toBeGreaterThan(0.23);
});

test("a Chinese date has one line beside long texts, with the gaps that programs set around its numbers", () => {
  // The sum in words stands in the second column and is by far the longest text, so it presses on
  // the date.
  const rows = [
    ["日期", "收款单位", "用途", "金额（元）"],
    ["12月24日", "宏达五金门市部", "LED路灯头6个、电线2盘", "1,206.00"],
    ["合计", "大写：肆仟叁佰贰拾肆元伍角贰分", "", "4,324.52"],
  ];
  const room = { letters: 10.5, width: 451, padding: 6 };
  // Two characters, four digits and three gaps.
  expect(fitted(rows, room).inside[0]).toBeGreaterThan(2 + 4 * 0.572 + 3 * 0.25);
});

test.each([
  [
    "a list of books",
    "序号|馆别|索书号|书名|作者|条码",
    "12|总馆|Q314.38/74|重新发现编程（修订版）|陈砚秋|LA319553",
    OFFICIAL,
    11.5,
  ],
  [
    "a plan with a long remark",
    "日期|时间|活动名称|地点|负责人|备注",
    "2月20日|14:00|少儿剪纸体验课|滨河分馆活动室|丁雪梅|自带安全剪刀和彩纸，家长须全程陪同，报名满三十人为止",
    OFFICIAL,
    10.5,
  ],
  ["a list with room", "单位|联系人|电话", "滨河分馆|丁雪梅|5550114", OFFICIAL, 16],
  [
    "a receipt",
    "事由|赔偿图书《长城笔记》1册|金额（小写）|￥45.00",
    "金额（大写）|人民币肆拾伍元整|经手人|",
    { letters: 13, width: 455, padding: 8 },
    13,
  ],
])(
  "in %s, each Chinese name and sum has one line, in letters as large as that allows",
  (_, first, second, room, least) => {
    const rows = [first, second].map((row) => row.split("|"));
    const { letters, inside } = fitted(rows, room);
    // Cells of 15 characters or more, such as the long remark, may break. The column comes from
    // the index that filter passes along.
    const isBroken = (cell: string, column: number) =>
      cell.length < 15 && lineWidth(cell) > (inside[column] ?? 0) + 0.01;
    // Compared with an empty list, so that a failure names the cells that broke.
    expect(rows.flatMap((row) => row.filter(isBroken))).toEqual([]);
    // Where the least is the size given, as for the list with room and the receipt, the letters
    // must not shrink at all.
    expect(letters).toBeGreaterThanOrEqual(least);
  },
);
