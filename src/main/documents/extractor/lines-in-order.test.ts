/*
 * Runs withPassedOver on one made-up line at a time, with no other to join it to, so only the
 * choice of words to keep, mark or drop is tested.
 */
import { expect, test } from "vitest";
import { withPassedOver } from "./lines-in-order.ts";

test("a name that was passed over loses no sign without a mark, and specks are no text", () => {
  const lineOf = (signs: string, sure: readonly number[]) => ({
    words: Array.from(signs, (text, at) => ({
      ...{ text, confidence: sure[at] ?? 0 },
      bbox: { x0: 20 * at, x1: 20 * at + 18, y0: 0, y1: 18 },
    })),
    bbox: { x0: 0, x1: 20 * signs.length, y0: 0, y1: 18 },
  });
  const told = (signs: string, sure: readonly number[]) =>
    withPassedOver([], [lineOf(signs, sure)]).map(({ words }) => words.map(({ text }) => text).join(""));
  expect(told("勿瑟我", [88, 13, 0])).toEqual(["勿[?][?]"]);
  // Neither sign is clear or a figure, so nothing remains to add.
  expect(told("了一", [40, 13])).toEqual([]);
});
