import * as docx from "docx";
import { expect, test } from "vitest";
import { compareFiles } from "../../src/main/workspace/document-lines.ts";
import type { DocumentChange } from "../../src/shared/records/index.ts";
import { wordFile, workbookFile } from "./samples.ts";

const SIGNS = { add: ["{+", "+}"], del: ["{-", "-}"], ctx: ["", ""] };

/** As the window shows it. */
function said({ sheet, row, name, commentBy, cells = [], words = [] }: DocumentChange): string {
  const place = [commentBy !== undefined && `by ${commentBy}`, sheet, row, name].filter(Boolean).join(", ");
  const changed = cells.map(({ heading, before, after }) => `${heading}: ${before} → ${after}`);
  const text = words.map(({ type, content }) => SIGNS[type].join(content)).join("");
  return [place && `(${place})`, ...changed, text].filter(Boolean).join(" ");
}

async function compare(before: Promise<Uint8Array> | null, after: Promise<Uint8Array> | null) {
  const [one, other] = [await before, await after].map((content) => content && Buffer.from(content));
  const { diff, changes } = await compareFiles(one ?? null, other ?? null);
  expect(diff).toEqual([]);
  return changes.map(said);
}

type Cell = string | number | { formula: string; result?: number } | null;
const bookOf = (...sheets: Cell[][][]) =>
  workbookFile((book) => {
    for (const [index, rows] of sheets.entries()) book.addWorksheet(`Week ${index + 1}`).addRows(rows);
  });

const HEAD = ["Flat", "Name", "Rent", "With tax"];
const tenant = (row: number, flat: string, name: string, rent: number, isSolved = true): Cell[] => [
  ...[flat, name, rent],
  { formula: `ROUND(C${row}*1.1,2)`, ...(isSolved && { result: rent * 1.1 }) },
];
const rent = [["Mill Lane"], [], HEAD, tenant(4, "4B", "Ajay", 500), tenant(5, "4C", "Li", 600)];

test.each<[what: string, after: Cell[][], changes: string[]]>([
  [
    "cells, and not the results that follow from them",
    [...rent.slice(0, 3), tenant(4, "4B", "Piotr", 550, false), tenant(5, "4C", "Li", 600)],
    ["(4, 4B) Name: Ajay → Piotr Rent: 500 → 550"],
  ],
  [
    "a row put in above others, whose formulas move along",
    [
      ...rent.slice(0, 3),
      tenant(4, "4A", "Zoe", 400),
      tenant(5, "4B", "Ajay", 500),
      tenant(6, "4C", "Li", 600),
    ],
    ["(4) {+4A · Zoe · 400 · 440+}"],
  ],
  ["a row taken out", [...rent.slice(0, 3), tenant(4, "4C", "Li", 600)], ["(4) {-4B · Ajay · 500 · 550-}"]],
  [
    "nothing where formulas are only worked out anew",
    [...rent.slice(0, 4), tenant(5, "4C", "Li", 600, false)],
    [],
  ],
  [
    "a number in place of its formula",
    [...rent.slice(0, 4), ["4C", "Li", 600, 660]],
    ["(5, 4C · Li) With tax: =ROUND(C5*1.1,2) → 660"],
  ],
  [
    "a column put in between",
    [["Mill Lane"], [], ["Flat", "Floor", "Name", "Rent"], ["4B", 4, "Ajay", 500], ["4C", null, "Li", 600]],
    [
      "(3, Flat · Name) :  → Floor : With tax → ",
      "(4, 4B · Ajay) Floor:  → 4 With tax: 550 → ",
      "(5, 4C · Li) With tax: 660 → ",
    ],
  ],
])("a workbook shows %s", async (_, after, changes) => {
  expect(await compare(bookOf(rent), bookOf(after))).toEqual(changes);
});

const books = (...rows: Cell[][]) => [
  ["Nr", "Pupil", "Book", "Paid"],
  ...rows.map((row, at) => [at + 1, ...row]),
];
const pupil = (name: string): Cell[] => [name, "Maths", 18];
const TESTS = ["Nr", "Name", "Test 1", "Test 2"];
/** In `row`, a formula gives what else is a number. */
const SUMS = (row: number | null, test: Cell, sum: Cell): Cell[][] => [
  ["Pupil", "Test", "Sum"],
  ["Ann", 7, row ? { formula: `100+B${row}`, result: 107 } : 107],
  ["Zoe", test, sum],
];

test.each<[what: string, before: Cell[][], after: Cell[][], changes: string[]]>([
  [
    "a row taken out, and the new numbers of the others",
    books(pupil("Ann"), pupil("David"), pupil("Elif"), pupil("Finn")),
    books(pupil("Ann"), ["Elif", "Biology", 12], pupil("Finn")),
    [
      "(3) {-2 · David · Maths · 18-}",
      "(3, Elif) Nr: 3 → 2 Book: Maths → Biology Paid: 18 → 12",
      "(4, Finn · Maths) Nr: 4 → 3",
    ],
  ],
  [
    "no formula in place of the number that it gives, beside what else has changed",
    SUMS(null, 5, 105),
    SUMS(2, 6, { formula: "100+B3", result: 106 }),
    ["(3, Zoe) Test: 5 → 6 Sum: 105 → =100+B3"],
  ],
  [
    "such a formula where nothing else has changed",
    SUMS(null, 5, 105),
    SUMS(2, 5, 105),
    ["(2, Ann) Sum: 107 → =100+B2"],
  ],
  [
    "rows that have changed places",
    books(pupil("Finn"), pupil("David"), pupil("Ann")),
    books(pupil("Ann"), pupil("David"), pupil("Finn")),
    [
      "(2) {-1 · Finn · Maths · 18-}",
      "(2) {+1 · Ann · Maths · 18+}",
      "(4) {-3 · Ann · Maths · 18-}",
      "(4) {+3 · Finn · Maths · 18+}",
    ],
  ],
  [
    "by their numbers the rows that nothing else tells apart",
    [
      ["Flat", "State", "Rent"],
      [1, "let", 500],
      [2, "empty", 500],
      [3, "let", 500],
      [4, "empty", 500],
    ],
    [
      ["Flat", "State", "Rent"],
      [1, "empty", 500],
      [2, "let", 500],
      [3, "let", 500],
      [4, "empty", 500],
    ],
    ["(2, 1 · 500) State: let → empty", "(3, 2 · 500) State: empty → let"],
  ],
  [
    "marks by the headings below a row of weights",
    [["weights", null, 0.4, 0.6], [], TESTS, [1, "Ann", 2, 3], [2, "Zoe", 3, 2]],
    [["weights", null, 0.25, 0.25, 0.5], [], [...TESTS, "Test 3"], [1, "Ann", 2, 3, 1], [2, "Zoe", 3, 3, 4]],
    [
      "(1, weights) : 0.4 → 0.25 : 0.6 → 0.25 :  → 0.5",
      "(3, Nr · Name) :  → Test 3",
      "(4, Ann) Test 3:  → 1",
      "(5, Zoe) Test 2: 2 → 3 Test 3:  → 4",
    ],
  ],
  [
    "people by the days above them",
    [
      ["Shift", 30, 31, 1, 2],
      ["Early", "Ann", "Ben", "Cid", "Dan"],
      ["Late", "Eva", "Finn", "Gus", "Ida"],
    ],
    [
      ["Shift", 30, 31, 1, 2],
      ["Early", "Ann", "Zoe", "Cid", "Dan"],
      ["Late", "Eva", "Finn", "Gus", "Ida"],
    ],
    ["(2, Early · Ann) 31: Ben → Zoe"],
  ],
])("a list shows %s", async (_, before, after, changes) => {
  expect(await compare(bookOf(before), bookOf(after))).toEqual(changes);
});

test("a letter shows whole paragraphs with their changed words, its tables by their cells, and what was remarked", async () => {
  const letter = (sum: string, name: string, comment = "") => {
    const row = (...cells: string[]) =>
      new docx.TableRow({
        children: cells.map((text) => new docx.TableCell({ children: [new docx.Paragraph(text)] })),
      });
    const remark = { id: 0, author: "林国栋", children: [new docx.Paragraph(comment)] };
    return wordFile({
      ...(comment && { comments: { children: [remark] } }),
      sections: [
        {
          children: [
            new docx.Paragraph({ text: `Rent ${name}`, heading: "Heading1" }),
            new docx.Paragraph({ text: "Dear Ann,", bullet: { level: 0 } }),
            new docx.Paragraph(`the rent for 周三 is ${sum} a month.`),
            new docx.Table({ rows: [row("Tenant", "Ajay"), row("Flat", name)] }),
          ],
        },
      ],
    });
  };
  expect(await compare(letter("€ 500", "4B"), letter("€ 550", "4C", "Too much?"))).toEqual([
    "Rent {-4B-}{+4C+}",
    "the rent for 周三 is € {-500-}{+550+} a month.",
    "(Flat) : 4B → 4C",
    "(by 林国栋) {+Too much?+}",
  ]);
  expect(await compare(null, letter("€ 5", "4B"))).toContain("{+• Dear Ann,+}");
  const damaged = Promise.resolve(Buffer.from("PK\u0003\u0004 damaged"));
  expect(await compare(letter("€ 5", "4B"), damaged)).toEqual([]);
});

test("a sheet is named where there are several", async () => {
  const books = ["李娜", "王强"].map((name) =>
    bookOf(rent, [
      ["", "周二", "周三"],
      ["早班", "李楠", name],
      ["晚班", "张伟", "李娜"],
    ]),
  );
  expect(await compare(books[0] ?? null, books[1] ?? null)).toEqual([
    "(Week 2, 2, 早班 · 李楠) 周三: 李娜 → 王强",
  ]);
});
