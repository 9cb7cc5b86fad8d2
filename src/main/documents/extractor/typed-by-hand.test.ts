/*
 * Checks what typedByHand tells of tables in which people typed dates, amounts and totals by hand.
 * `told` turns short lines into rows with cells and kinds, and cuts from each note the part that
 * differs from table to table. The last test takes a whole note instead, and sends it through
 * changeCandidates.
 */
import { expect, test } from "vitest";
import { changeCandidates } from "../../../shared/secret-values/index.ts";
import { type EntryKind, typedByHand } from "./typed-by-hand.ts";

/** Cells are parted by bars. What begins with "=" is stored as a number, and with "@" as a day. */
const told = (...lines: readonly string[]) =>
  typedByHand(
    lines.map((line, index) => {
      const written = line.split("|");
      // An empty cell has no kind. The leading mark only sets the kind and is cut from the text
      // below.
      const kindOf = (cell: string): EntryKind =>
        cell.startsWith("=") ? "figure" : cell.startsWith("@") ? "day" : cell ? "text" : undefined;
      // Rows count from 1, so "A4" in a note is the first cell of the fourth line.
      return {
        number: index + 1,
        cells: written.map((cell) => cell.replace(/^[=@]/, "")),
        kinds: written.map(kindOf),
      };
    }),
  ).map(
    (note) => /: (.*?)\. (?:Leave|Look at each: .*? by chance\.(.*)\])/.exec(note)?.slice(1).join("") ?? note,
  );

// Each entry has a name, the rows, and the two notes expected, where "" means nothing to tell. The
// sums are chosen with care. In the debts 1755 is 350 + 120 + 85 + 1200, with the typed amounts,
// while 70 is 40 + 30 without 六十. In the fees 100 is 45 + 45 + 10, the numbers alone. Some rows
// add up by chance and must not be told as totals: 10 + 20 = 30 among the members, 12 + 11 = 23
// among the guests.
test.each<[string, string[], string[]]>([
  [
    "a shop's list of debts",
    [
      ...[
        "Debts",
        "日期|姓名|金额|备注",
        "@2015-03-01|张三|=350|",
        "2015.3.7|李四|=120|月底给",
        "15/3/7|张三|85欠|",
      ],
      ...[
        "2015.3.9|王五|1,200元|还欠1000",
        "|小计|=1755|",
        "3月12日|李四|六十|",
        "@2015-04-02|张三|=40|",
        "4.5|王五|=30|",
      ],
      ...["|小计|=70|", "|合计|=1825|", "@2015-05-03|李四|=45|后补"],
    ],
    [
      'A4 "2015.3.7" and 1 like it; A5 "15/3/7"; A8 "3月12日"; A10 "4.5"; C5 "85欠"; C6 "1,200元"; C8 "六十"',
      "7, 11-12 Below the last one stand amounts that it leaves out: 13.",
    ],
  ],
  [
    "a club's fees, of which a formula sums the numbers alone",
    [
      ...[
        "Datum|Mitglied|Betrag",
        "7.3.|Anna|=45",
        "@2015-04-09|Jörg|45,50 €",
        "Summe||=90.5",
        "3.5.|Eva|=45",
      ],
      ...["17.5.|Max|30 + 15", "20.5.|Lea|=10", "Gesamt||=100"],
    ],
    ['A2 "7.3." and 3 like it; C3 "45,50 €"; C6 "30 + 15"', "4, 8"],
  ],
  [
    "totals that stand below the names, but not of marks that make the next ones by chance",
    [
      "Item|Q1|Q2",
      "Rent|=100|=100",
      "Food|=50|=60",
      "Total|=150|=160",
      "A|=1|=2",
      "B|=2|=2",
      "C|=3|=4",
      "D|=6|",
    ],
    ["", "4 Below the last one stand amounts that it leaves out: 5-8."],
  ],
  [
    "a table below a line of rates",
    [
      "Margin|=0.62|VAT|=0.07|Raise|=0.03",
      "Item|Cost|Net|Gross|New|Old",
      "Roll|=2|about 3|=7|=9|=6",
      ...Array(6).fill("Rye|=3|=5|=8|=8|=8"),
    ],
    ['C3 "about 3"', ""],
  ],
  [
    "a plain table",
    ["Day|Name|Sum", "@2015-03-01|Ann|=1", "@2015-03-02|Bo|=2", "@2015-03-03|Cy|=3"],
    ["", ""],
  ],
  [
    "goods with a number in their names",
    ["Name|Sum", "Phone 12|=1", "=500|=2", "Pad 7|=4", "Pad 8|=5"],
    ["", ""],
  ],
  [
    "members with a running number, of whom some have no address",
    ["No|Name|Email|Paid", "=1|Ann|a@a.test|=10", "=2|Bo|b@a.test|=20", "=3|Cy||=30", "=4|Di|d@a.test|=1234"],
    ["", ""],
  ],
  [
    "guests, of whom some have no address",
    [
      "Name|Email|Guests|Paid",
      "Ann|a@a.test|=12|=5",
      "Bo|b@a.test|=11|=7",
      "Cy||=23|=9",
      "Di|d@a.test|=2|=3",
    ],
    ["", ""],
  ],
  [
    "few guests without a sum, and a total beside a balance",
    [
      ...["Name|Email|Guests|In|Balance", "Ann|a@a.test|=2||=90", "Bo|b@a.test|=1||=95", "Cy||=3||=99"],
      ...["Di|d@a.test|=1|=40|=139", "Ed|e@a.test|=2|=50|=189", "Total||=9|=90|=189"],
    ],
    ["", "7"],
  ],
])("what formulas and scripts misread is told of %s", (_, rows, notes) => {
  // The order counts too: the cells to look at come first, then the rows with totals.
  expect(told(...rows)).toEqual(notes);
});

test("no date in such a list is asked about as a password, because of our own words", () => {
  // The date in the third row is stored as text below a real day, which gives the note something
  // to quote.
  const [note = ""] = typedByHand([
    { number: 1, cells: ["Day", "Sum"], kinds: ["text", "text"] },
    { number: 2, cells: ["2026-09-01", "5"], kinds: ["day", "figure"] },
    { number: 3, cells: ["02/09/26", "7"], kinds: ["text", "figure"] },
  ]);
  // Without this, an empty note would pass the next check as well.
  expect(note).toContain("02/09/26");
  // Any value taken for a secret would come out as "?", so the note must return unchanged.
  expect(changeCandidates(note, "donors.xlsx", () => "?")).toBe(note);
});
