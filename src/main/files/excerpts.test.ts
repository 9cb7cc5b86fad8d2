/*
 * Pins what a model is shown of long texts: excerpts keep the beginning and the passages with rare
 * shared words, and comparisons blank what no single line of the others says. The functions run on
 * literal texts, and the tests share no state.
 */
import { expect, it } from "vitest";
import { columnsOf, commonWordsOf, excerptOf } from "./excerpts.ts";

it("shows of a long text how it begins, and what it has in common with others", async () => {
  // `wordsOf` drops the thousands comma and the trailing zeros, so 4,200.00 here and 4200 in the
  // first case are the same word.
  const secret = "| Helen Marsh | 4,200.00 |\n| 陈小明 | 5100 |\nThe price of the tea is known to all.";
  const tea = (row: number) => `Tea ${row} of the year is the price of all`;
  const rows = Array.from({ length: 5000 }, (_none, row) => tea(row));
  const cases = [
    [rows.with(3000, "H. Marsh gets 4200"), "\n", "H. Marsh gets 4200"],
    [rows.with(4990, "给陈小明的工资"), "\n", "给陈小明的工资"],
    // In one line.
    [rows.with(2000, "and helen leaves us"), ", ", "helen leaves us"],
  ] as const;
  for (const [lines, between, told] of cases) {
    const shown = await excerptOf(lines.join(between), [secret], 2000);
    expect(shown.length).toBeLessThanOrEqual(2000);
    expect(shown).toContain(tea(0));
    expect(shown).toContain(told);
  }
  expect(await excerptOf(secret, [], 2000)).toBe(secret);
});

it("shows of a text only the words that stand together in a line of the others too, in each language", async () => {
  const bookings = [
    "| B-201 | كلارا هوفمان | ياسمين | C4K7R92LP | 0151 2345 8891 | ٤٥ |",
    "| B-203 | Marta Nowak | ليمون | EK8830127 | 0601 222 917 | 1,675.00 |",
    "| B-206 | 陈小明 | 男 | A20993841 | | 患有糖尿病 |",
    "Ann Hill is ill.",
  ].join("\n");
  for (const [told, shown] of [
    ["خبز، قهوة، صابون", ""],
    ["Plan the planning of Martas", ""],
    ["تكسي لكلارا الساعة 8", "… لكلارا …"],
    ["Marta Nowak pays 1675", "Marta Nowak … 1675"],
    ["| Ann Hill | 1675 |\nMarta Nowak", "| Ann Hill | … |\n| … | 1675 |\nMarta Nowak"],
    ["Marta Nowak comes. She pays 1675.", "Marta Nowak ….\n… 1675."],
    ["Lucy和陈小明，男", "…陈小明，…"],
    ["给Marta发邮件", "…Marta…"],
  ] as const)
    expect(await commonWordsOf(told, [bookings]), told).toBe(shown);
  // The heading says "fee", and the remark has "of the" in common with it.
  const fees = "Fees of the festival\nIda,500\nJoe,450\n[Rows with the sum of those above: 7]";
  // Heading and remark each weigh 1/2 for "of" and 1/2 for "the", and the row weighs 1 for 500.
  // The earliest line wins such a tie, and as 500 is missing there, a second search by figures
  // alone adds the row.
  expect(await commonWordsOf("The fee of the evening is £500.", [fees])).toBe("The … of the ….\n… £500.");
});

it("knows the names of columns from a row that says something itself", () => {
  const rows = "| Joe | ill | 12 |\n| Eve | well | 15 |";
  expect(columnsOf(`## Sheet\n\n| Name | State | Days |\n| --- | --- | --- |\n${rows}`)).toEqual([
    "Name",
    "State",
    "Days",
  ]);
  // Both rows below have a figure in the second column, yet two names are fewer than
  // `FEWEST_COLUMNS`, which is 3.
  const form = "Employee\tJoe Bell\nNet pay\t1408\nTax\t212";
  for (const text of [rows, form, "Ann\till\nJoe\twell\nEve\tdead", "Ann\till\nJoe\t3 days", ""])
    expect(columnsOf(text), text).toEqual([]);
});
