import { expect, it } from "vitest";
import { excerptOf } from "./excerpts.ts";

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
