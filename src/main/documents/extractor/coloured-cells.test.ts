/*
 * Writes small tables as strings, turns them into rows for colouredCells and compares the lines
 * that it lists. The cases set marks made by hand, which must be named with their rows and
 * columns, against headings, stripes and other looks, which must yield nothing. A last test checks
 * how a long list is cut.
 */
import { expect, test } from "vitest";
import { colouredCells } from "./coloured-cells.ts";

const COLOURS: Record<string, string> = { Y: "FFFF00", R: "FF0000", G: "00FF00", B: "0000FF" };

/** Cells are parted by blanks: "Ann" has a text, "Ann:Y" stands on yellow, and ":Y" has nothing else. */
const told = (...lines: readonly string[]) => {
  const rows = lines.map((line, index) => {
    const cells = line.split(" ").map((cell) => cell.split(":"));
    return {
      number: index + 1,
      texts: cells.map(([text = ""]) => text.replace("*", "")),
      colours: cells.map(([, colour = ""]) => COLOURS[colour]),
      isBold: line.includes("*"),
    };
  });
  // The first line is the legend and is cut off. When no colour tells anything the text is empty,
  // which leaves an empty list.
  return colouredCells(rows, 0).split("\n").slice(1);
};
/**
 * Rows count from 0 below the head, so row 5 has the texts F5, S5 and N5 and stands in A7:C7.
 */
const invoices = (colourOf: (row: number) => string, count = 12) => [
  "*Firm:B Sum:B Note:B",
  ...Array.from({ length: count }, (_, row) =>
    ["F", "S", "N"].map((n) => `${n}${row}${colourOf(row)}`).join(" "),
  ),
];
/**
 * Each function colours the column of one person, Mei in B and Bo in C. Day 2 stands in sheet row
 * 4, hence "D2: Mei (B4)".
 */
const rota = (...colours: ((day: number) => string)[]) => [
  ["Day", "Mei", "Bo"].slice(0, colours.length + 1).join(" "),
  ...Array.from({ length: 28 }, (_, day) =>
    [`D${day}`, ...colours.map((colourOf) => `x${colourOf(day)}`)].join(" "),
  ),
];

// Colours with fewer places are named first, and later ones may skip their cells. In the first
// case Cy's yellow E4 interrupts the red of column E, but three of four cells are red, above the
// least share of 0.66, so it is "the rest of E2:E5". Paid rows 0, 2, 4 and 6 are no stripes
// because the pattern stops while the table goes on to row 11.
test.each<[string, readonly string[], readonly string[]]>([
  [
    "days off between weekends",
    ["Name:B 1:B 2:B 3:B 4:B", "Ann : :Y :R :R", "Bo :Y :Y :R :R", "Cy : : :R :Y", "Di : : :R :R"],
    [
      "- yellow, Ann: 2 (C2)",
      "- yellow, Bo: 1 to 2 (B3:C3)",
      "- yellow, Cy: 4 (E4)",
      "- red, Ann to Di: 3 (D2:D5), 4 (the rest of E2:E5)",
    ],
  ],
  ["days that all are off", ["Name 1 2 3", "Ann : : :Y", "Bo : : :Y"], ["- yellow, Ann to Bo: 3 (D2:D3)"]],
  [
    "days below a week's first one",
    ["Name W1 : W2 : W3", "Ann : : :Y :Y :", "Bo : : : : :"],
    ["- yellow, Ann: from W2 (D2:E2)"],
  ],
  ["a bank holiday in the head", ["Name 1 2:R 3 4", "Ann : : :", "Bo : : :"], ["- red, Name: 2 (C1)"]],
  [
    "paid rows",
    invoices((row) => ([1, 2, 6].includes(row) ? ":G" : "")),
    ["- green, F1 to F2: A3:C4", "- green, F6: A8:C8"],
  ],
  [
    "paid rows at even steps",
    invoices((row) => ([0, 2, 4, 6].includes(row) ? ":G" : "")),
    ["F0: A2:C2", "F2: A4:C4", "F4: A6:C6", "F6: A8:C8"].map((line) => `- green, ${line}`),
  ],
  [
    "a paid row on stripes",
    invoices((row) => (row === 5 ? ":G" : row % 2 ? ":Y" : "")),
    ["- green, F5: A7:C7"],
  ],
  [
    "all but one paid",
    invoices((row) => (row === 5 ? ":R" : ":G")),
    ["- red, F5: A7:C7", "- green, F0 to F11: the rest of A2:C13"],
  ],
  [
    "days off that come back each week",
    rota((day) => (day % 7 === 2 ? ":R" : "")),
    ["D2: Mei (B4)", "D9: Mei (B11)", "D16: Mei (B18)", "D23: Mei (B25)"].map((line) => `- red, ${line}`),
  ],
  [
    "two who take turns",
    rota(
      (day) => (day % 2 ? "" : ":R"),
      (day) => (day % 2 ? ":R" : ""),
    ).slice(0, 9),
    [0, 1, 2, 3, 4, 5, 6, 7].map((day) => `- red, D${day}: ${day % 2 ? "Bo (C" : "Mei (B"}${day + 2})`),
  ],
  [
    "days off between the shifts of others",
    [
      "Day Mei Bo",
      "01-07 early off:R",
      "01-08 late late",
      "01-09 early late",
      "01-10 off:R early",
      "01-11 late late",
    ],
    ["- red, 01-07: Bo (C2)", "- red, 01-10: Mei (B5)"],
  ],
  [
    "closed days in a rota, and an old one that is left above it",
    [
      "Post 1 2:R 3 4:R 5:R",
      "Desk Ann Bo:R Cy Di Ann:R",
      "Hall Bo Ann:R Di Cy Bo:Y",
      "Bar Cy Di:R Bo Ann Cy:R",
      "Gate Di Cy:R Ann Bo Di:R",
    ],
    [
      "- yellow, Hall: 5 (F3)",
      "- red, Post: 4 (E1)",
      "- red, Post to Gate: 2 (C1:C5), 5 (the rest of F1:F5)",
    ],
  ],
  ["a numbered list", ["No Name Paid", "1 Ann :G", "2 Bo :", "3 Cy :"], ["- green, Ann: Paid (C2)"]],
  ["a table's look", [...invoices((row) => (row % 2 ? ":Y" : "")), "*Total:R 78:R :R"], []],
  ["one look for a whole table", invoices(() => ":Y"), []],
  ["names beside a table", ["Name:B Sum Note", "Ann:B 1 x", "Bo:B 2 y", "Cy:B 3 z"], []],
  ["a table beside its names", ["Name Sum:B Note:B", "Ann 1:B x:B", "Bo 2:B y:B", "Cy 3:B z:B"], []],
])("the colours of %s", (_, rows, lines) => {
  expect(told(...rows)).toEqual(lines);
});

test("many coloured cells leave the room to the table, and say that there are more", () => {
  // Each 21 rows hold seven separate green places, which makes over 1600 lines. A table length of
  // 0 leaves room for 2000 characters, so a four-digit number is left out. The closing line is not
  // counted against that room, hence the limit of 2200.
  const lines = told(...invoices((row) => (row % 7 && row % 3 ? ":G" : ""), 5000));
  expect(lines.join("\n").length).toBeLessThan(2200);
  expect(lines.at(-1)).toMatch(/^- green: \d{4} further lines are left out$/);
});
