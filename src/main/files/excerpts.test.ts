import { expect, it } from "vitest";
import { excerptOf, sharedPartsOf } from "./excerpts.ts";

it("shows of a long text how it begins, and what it has in common with others", async () => {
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

it("shows of a file that nobody has read only what the others say too, however its lines and figures are written", async () => {
  const register = "| Sarah John Mathew | sarah@mail.test | 9800 |\n| 陈小明 | 男 | 12100 |";
  const letter = "We liked how you led\n18 staff, and expect an answer by Monday.";
  const cv = [
    "Sarah John Mathew | sarah@mail.test | +966 57 555 0177",
    "Led 18 staff; was dismissed by Palm Hospital.",
    "Current salary 8,300, expected: 9,800.00.",
    "Referee: Dr. Peter Lang",
    "陈小明\t女\t已婚",
  ].join("\n");
  const shown = await sharedPartsOf(cv, [register, letter]);
  expect(shown.split("\n").map((line) => line.trim())).toEqual([
    "Sarah John Mathew | sarah@mail.test |",
    "Led 18 staff;.",
    ",: 9,800.00.",
    "陈小明",
  ]);
});
