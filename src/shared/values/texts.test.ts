import { expect, test } from "vitest";
import { writtenNumber } from "./texts.ts";

test("a mark between thousands is left out, and one before decimals makes no number a thousandfold", () => {
  const texts = ["1,234.5", "12,34,567", "٤٬٥٠٠٫٥", "-.5", "0,125", "1234,567", "1,2,3", "-"];
  expect(texts.map(writtenNumber)).toEqual([1234.5, 1234567, 4500.5, -0.5, null, null, null, null]);
});
