import { expect, test } from "vitest";
import { termsOf } from "./terms.ts";

test("a number is one term, however it is written, and a very long one costs no time", () => {
  expect(termsOf("1,250.50 and 1250.5, 3.0 or 100, 0.00")).toEqual([
    ...["1250.5", "and", "1250.5"],
    ...["3", "or", "100", "0"],
  ]);
  expect(termsOf("by 15.01.2027")).toEqual(["by", "15", "01", "2027"]);
  // A footnote's mark and a power are no digits of the figure before them.
  expect(termsOf("7.9¹² and 10³ m²")).toEqual(["7.9", "12", "and", "10", "3", "m2"]);
  const began = process.cpuUsage();
  for (const digits of ["1", "0", "01"]) termsOf(`7.${digits.repeat(100_000)}1`);
  expect(process.cpuUsage(began).user).toBeLessThan(1_000_000);
});
