/*
 * Pins the generator to fixed words, so that a change to its derivation shows, and checks the
 * refusals and the draw limits of the bounded choice.
 */
import { expect, it } from "vitest";
import { createCounterPrng, uniformInt } from "./index.ts";

it("gives the same words in every version, across a block's end", () => {
  // A block holds eight words, so the ninth comes from the second block.
  const prng = createCounterPrng("é", 7);
  expect(Array.from({ length: 9 }, () => prng.nextUInt32())).toEqual([
    2053520384, 419543686, 1085106885, 1226130949, 3941734883, 1782007998, 3541307519, 388764290, 1034943304,
  ]);
});

// The second seed has 2049 characters but 4097 bytes, and it is the bytes that are limited.
it.each([
  ["\ud800", 0, "Ill-formed deterministic random seed"],
  [`${"é".repeat(2048)}a`, 0, "Deterministic random seed exceeds hard limit"],
  ["", 2 ** 32, "Invalid deterministic random occurrence"],
])("refuses a bad seed or occurrence (%#)", (seed, occurrence, message) => {
  expect(() => createCounterPrng(seed, occurrence)).toThrow(message);
});

it("rejects words that would bias a choice, for a bounded number of draws", () => {
  // Once the script runs out, each word is 2 ** 32 - 1, the one word that a bound of 3 rejects.
  const scripted = (...words: number[]) => ({ nextUInt32: () => words.shift() ?? 2 ** 32 - 1, wordsRead: 0 });
  expect(uniformInt(scripted(2 ** 32 - 1, 5), 3)).toBe(2);
  let draws = 0;
  expect(uniformInt(scripted(), 3, { maxDraws: 1000, reserveDraw: () => ++draws > 0 })).toBeNull();
  // The 1000 draws asked for are cut to the hard limit.
  expect(draws).toBe(64);
  expect(uniformInt(scripted(1), 3, { reserveDraw: () => false })).toBeNull();
  expect(() => uniformInt(scripted(), 0)).toThrow("Invalid deterministic random bound");
});
