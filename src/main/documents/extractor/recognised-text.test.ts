/*
 * Checks how recognised words become the text that is told: which are marked as doubtful or left
 * out, in which order Arabic words and numbers come, and when lines make a table. Most cases go
 * through `read`, which lays its words out as a single line for `textOf`, while those on tables
 * build several lines with places of their own. The plus sign and the columns of Chinese are tried
 * on `linesOf` and `liesOnItsSide` directly. No recogniser runs: places and confidences are made
 * up.
 */
import type { Page } from "tesseract.js";
import { expect, test } from "vitest";
import { liesOnItsSide, linesOf } from "./recognised-lines.ts";
import { textOf } from "./recognised-text.ts";

/** "Lindqvist 15" is a word with its confidence in percent. */
const read = (...words: string[]) => {
  // Two Arabic letters in a row turn the line round: of 4 words, the first then stands at x 300
  // and the last at 0.
  const isArabic = words.some((word) => /\p{sc=Arabic}{2}/u.test(word));
  const line = words.map((word, index) => {
    const [text = "", confidence = 95] = word.split(" ");
    const place = isArabic ? words.length - 1 - index : index;
    const bbox = { x0: 100 * place, x1: 100 * place + 90, y0: 0, y1: 20 };
    return { text, confidence: Number(confidence), bbox };
  });
  return textOf({
    lines: [{ words: line, bbox: { x0: 0, x1: 100 * words.length, y0: 0, y1: 20 } }],
    ...{ confidence: 90, rotateRadians: 0, isCrossed: false, cells: [] },
    upright: { data: new Uint8Array(1000 * 20).fill(250), width: 1000, height: 20 },
  });
};

test("a name or a month that is hard to read stays, marked as doubtful, and a doubtful number is left out", () => {
  expect(read("H.", "Lindqvist 15", "MRICS")).toBe("H. Lindqvist(?) MRICS");
  expect(read("2", "April 30", "2026")).toBe("2 April(?) 2026");
  // A digit decides: "GBP900" at 30 is replaced as a whole, letters too, while "April" at the same
  // 30 only gets its mark.
  expect(read("Flat", "12 40", "costs", "GBP900 30")).toBe("Flat [?] costs [?]");
});

// Digits as in ١٢ win when they number at least a tenth of the clear Western figures. A lone 1, 7
// or ١ counts for neither side. One ٠ against 11 dates stays below 1.1, so the dates stand; three
// against "24" exceed 0.1, and 24 goes too. Beside a lone 7, 0 >= 0 holds, and it goes as well.
test.each([
  ["an alef was taken for one", ["١ 0", "لرحمة", "30/12/2026", "2.5", "ملغ"], "[?] لرحمة 30/12/2026 2.5 ملغ"],
  ["one is taken for a clear 7", ["القاعة", "7", "من", "المبنى"], "القاعة [?] من المبنى"],
  ["one is taken for a pound and a 1", ["عدد", "المدعوين", "£1"], "عدد المدعوين [?]"],
  [
    "a point was taken for one among many others",
    ["٠ 85", "مواعيد", ...Array.from({ length: 11 }, (_, day) => `${day + 20}/12`)],
    "[?] مواعيد 20/12 21/12 22/12 23/12 24/12 25/12 26/12 27/12 28/12 29/12 30/12",
  ],
  ["there are others", ["المبلغ", "١٨٦٠", "درهم", "مدة", "24 95"], "المبلغ [?] درهم مدة [?]"],
])(
  "no digit as in ١٢ is told as another one, and only these take the figures of an Arabic page away: %s",
  (_, words, text) => {
    expect(read(...words)).toBe(text);
  },
);

test.each([
  ["هاتف المحاسب 7890 456 011 تحويلة 204", "هاتف المحاسب 011 456 7890 تحويلة 204"],
  ["الجوال: 4567 123 55 +966, من الأحد", "الجوال: +966 55 123 4567, من الأحد"],
  ["ادفع SAR 120 في القاعة 12 Hall", "ادفع 120 SAR في القاعة Hall 12"],
  ["بطاقة تنتهي 7788 5566 2233 4411", "بطاقة تنتهي 4411 2233 5566 7788"],
  ["درجات زيد 78 80 65", "درجات زيد 78 80 65"],
])("the recogniser reads %s from the right, and told is %s", (words, text) => {
  // Split at each blank, no word can carry a confidence, so all get 95. Their clear Western
  // figures keep the numbers from being left out.
  expect(read(...words.split(" "))).toBe(text);
});

test("where several numbers may be one that was turned, the text says so", () => {
  const text = read("رواتبهم", "4500", "5200", "3800", "4100");
  // The dot stops at a line break, so the note is one line, and the end right after the row shows
  // that no table follows.
  expect(text).toMatch(
    /such as 4500 5200 3800 4100, are read from the right.*\n\nرواتبهم 4500 5200 3800 4100$/,
  );
});

test("the plus of a telephone number stands before it, where the picture shows it", () => {
  // Left edges decide: the plus at 0 lies before the 9 at 10, though it is last in the list.
  const symbols = ["9", "6", "6", "+"].map((text, at) => ({
    text,
    bbox: { x0: [10, 20, 30, 0][at], x1: 0 },
  }));
  const page = { blocks: [{ paragraphs: [{ lines: [{ words: [{ text: "966+", symbols }] }] }] }] };
  expect(linesOf(page as unknown as Page)[0]?.words[0]?.text).toBe("+966");
});

test("a list that was read column by column comes as a table, where a number whose name is lost stands alone", () => {
  const names = ["1. Oscar Lindqvist", "2. Peter Novakova", "", "4. Grace Okaforson"];
  const lineAt = (text: string, x0: number, row: number) => {
    const bbox = { x0, x1: x0 + 10 * text.length, y0: 50 * row, y1: 50 * row + 20 };
    return { words: [{ text, confidence: 95, bbox }], bbox };
  };
  // Names are filtered after they have their places, so the fourth stays at y 150 beside its
  // number, and y 100 has a number only.
  const lines = [
    ...names.map((name, row) => lineAt(name, 0, row)).filter((_, row) => names[row]),
    ...names.map((_, row) => lineAt(`055123456${row}`, 400, row)),
  ];
  const upright = { data: new Uint8Array(600 * 200).fill(250), width: 600, height: 200 };
  const page = { lines, cells: [], upright, confidence: 90, rotateRadians: 0, isCrossed: false };
  expect(textOf(page).match(/^\| (?!---).*/gm)).toEqual(
    names.map((name, row) => `| ${name} | 055123456${row} |`),
  );
});

test("a name in a ruled table keeps its order, also where one of its words was misread", () => {
  const [columns, rows] = [
    [0, 400, 800],
    [0, 40],
  ];
  const wordAt = (text: string, x0: number, y0: number) => ({
    ...{ text, confidence: 95 },
    bbox: { x0, x1: x0 + 80, y0: y0 + 10, y1: y0 + 30 },
  });
  const lines = rows.map((y0) => ({
    words: [wordAt("4-1", 10, y0), wordAt("الدباس", 410, y0), wordAt("Jl", 510, y0), wordAt("عمار", 610, y0)],
    bbox: { x0: 10, x1: 690, y0: y0 + 10, y1: y0 + 30 },
  }));
  // `index` counts from the second edge, so `columns[index]` is the left edge that belongs to
  // `x1`.
  const cells = rows.flatMap((y0) =>
    columns.slice(1).map((x1, index) => ({
      bbox: { x0: columns[index] ?? 0, x1, y0, y1: y0 + 40 },
      ...{ lineCount: 1, isStained: false },
    })),
  );
  const upright = { data: new Uint8Array(800 * 80).fill(250), width: 800, height: 80 };
  const page = { lines, cells, upright, confidence: 90, rotateRadians: 0, isCrossed: false };
  expect(textOf(page)).toContain("| عمار Jl الدباس | 4-1 |");
});

test("columns of Chinese stand also where each sign was read as a word, and rows of them don't", () => {
  const page = (isColumn: boolean) => ({
    lines: ["余憶童稚時能張目對日", "明察秋毫見藐小之物必", "細察其紋理"].map((text, index) => {
      // A sign takes 45 along the line and 50 across. In a column its box is wider than high, so
      // only the whole line, 585 high and 50 wide, counts as upright. In a row its box is higher
      // than wide, but pieces of one letter are passed over. The 25 signs exceed the 20 that are
      // needed.
      const boxOf = (from: number, to: number) => {
        const [along, across] = [
          [60 * from, 60 * to - 15],
          [80 * index, 80 * index + 50],
        ];
        const [[x0 = 0, x1 = 0], [y0 = 0, y1 = 0]] = isColumn ? [across, along] : [along, across];
        return { x0, x1, y0, y1 };
      };
      const words = [...text].map((sign, place) => ({
        ...{ text: sign, confidence: 90 },
        bbox: boxOf(place, place + 1),
      }));
      return { words, bbox: boxOf(0, text.length) };
    }),
  });
  expect([liesOnItsSide(page(true)), liesOnItsSide(page(false))]).toEqual([true, false]);
});
