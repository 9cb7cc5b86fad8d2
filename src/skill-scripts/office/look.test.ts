import { expect, test } from "vitest";
import { columnShares, isFigureColumn, narrowedTable, withEvenRoomToWrite } from "./look.ts";

test("amounts line up on the right in any currency, and codes, dates and telephones don't", () => {
  const figures = ["62,00 €|1.240,50 €|–", "EUR 5|CHF 1’240.50|7 PLN", "$1.2M|(5)|−3%|US$ 5", "3万|5元"];
  const texts = ["12.5.2026", "2026-01-02", "030 123-45", "Q1|Q2", "§ 5|§ 6", "DIN 5", "Room 5", "5a", "–"];
  const isFigures = (column: string) => isFigureColumn(column.split("|"));
  expect([...figures, ...texts].filter(isFigures)).toEqual(figures);
});

test.each([
  ["سند صرف رقم 5789", 9.2],
  ["Payment voucher 5789", 10.3],
])("in a table of bookings, %s has one line, since figures leave it their room", (description, width) => {
  const usual = { letters: 9.5, width: 459, padding: 8 };
  const row = ["8763", "01/08/2026", description, "140,632.837", "201,510.447", "160,015.152"];
  const { padding, shares } = narrowedTable([row], usual) ?? {
    ...usual,
    shares: columnShares([row], usual),
  };
  const letters = shares.map((share) => (share * usual.width - 2 * padding) / usual.letters);
  // As typefaces without serifs have them.
  expect(letters[2]).toBeGreaterThan(width);
  for (const figure of letters.slice(3)) expect(figure).toBeGreaterThan(5.6);
  expect(padding).toBeGreaterThan(5);
});

test("in an Arabic invoice, the column with the texts is wider than those with a short word below a heading", () => {
  const rows = [
    ["التاريخ", "العمل", "المحامية", "الساعات", "سعر الساعة", "المبلغ (دينار)"],
    ["16/12/2026", "مراسلات مع المشتري", "رنا", "0.75", "90", "67.50"],
    ["ضريبة المبيعات 16%", "", "", "", "", "132.84"],
  ];
  const room = { letters: 10.5, width: 420, padding: 8 };
  expect(narrowedTable(rows, room)).toBeNull();
  const [, work = 0, ...others] = columnShares(rows, room);
  expect(work).toBeGreaterThan(1.1 * Math.max(...others));
});

test("no Arabic heading breaks within a word, also in the widest typeface that may be there", () => {
  const headings = ["نوع الحالة", "الصف الأول", "الصف الثاني", "الصف الثالث", "المجموع", "المغلقة"];
  const rows = [headings, ["غياب متكرر", "11", "13", "18", "42", "22"]];
  for (const [letters, width] of [
    [10.5, 420],
    [9.5, 380],
    [13, 400],
  ] as const) {
    const usual = { letters, width, padding: 8 };
    const { padding, shares, scale } = {
      scale: 1,
      padding: 8,
      shares: columnShares(rows, usual),
      ...narrowedTable(rows, usual),
    };
    // In letters of bold DejaVu Sans.
    const [total = 0, closed = 0] = shares
      .slice(4)
      .map((share) => (share * width - 2 * padding) / (letters * scale));
    expect([total > 4.09, closed > 3.69]).toEqual([true, true]);
  }
});

test("no Chinese heading is a tower of single characters so that another has one line", () => {
  const headings = ["社区", "走访（户次）", "调解纠纷（件）", "文体活动（场）", "改造资金（万元）"];
  const shares = columnShares([headings, ["桂花园", "1330", "200", "93", "36.2"]], {
    ...{ letters: 16, width: 442, padding: 8 },
  });
  const letters = shares.map((share) => (share * 442 - 16) / 16);
  for (const width of letters.slice(1)) expect(width).toBeGreaterThan(4);
});

test.each([
  ["توقيع المبلِّغة", "توقيع المسؤولة"],
  ["Signature of the person who reports", "Signature of the head nurse"],
  ["Date", "Time"],
])("in a form, the empty cell beside %s has room for what is written there", (one, other) => {
  const room = { letters: 11, width: 459, padding: 8 };
  const row = [one, "", other, ""];
  const fit = narrowedTable([row], room);
  const shares = withEvenRoomToWrite(fit?.shares ?? columnShares([row], room), [row], { ...room, ...fit });
  expect(shares.reduce((sum, share) => sum + share)).toBeCloseTo(1);
  for (const column of [1, 3]) expect(shares[column]).toBeGreaterThan(0.24);
});
