/*
 * Runs the comparison of two readings on words written as short strings, without a recogniser or a
 * picture. The other reading mostly stands at half size, so the scale handed over is 2. What
 * compared or figuresMissing leaves open goes on to settled, where a stub answers for the word
 * read alone.
 */
import { afterEach, expect, test, vi } from "vitest";
import { compared, figuresMissing, type ReadWord, secondReadings, settled } from "./second-reading.ts";

// Otherwise the mocked clock would stand still for later tests too.
afterEach(() => vi.restoreAllMocks());

/** "text@place+width%confidence", in letters. */
const lineOf = (words: string, scale = 1) => {
  const read = words.split("  ").map((word): ReadWord => {
    const [, text = "", place, width, confidence] = /^(.+)@(\d+)\+(\d+)%(\d+)$/.exec(word) ?? [];
    // A word ends one dot before the next place: "234.50@2+6%95" spans 20 to 79, and
    // "1,234.50@0+8%95" at half size 0 to 39.5.
    const [x0, x1] = [Number(place) * 10 * scale, (Number(place) + Number(width)) * 10 * scale - scale];
    return { text, confidence: Number(confidence), bbox: { x0, x1, y0: 0, y1: 20 * scale } };
  });
  return { lines: [{ words: read, bbox: { x0: 0, x1: 1000, y0: 0, y1: 20 * scale } }] };
};

test.each([
  ["has lost its thousands in this reading", "234.50@2+6%95", "1,234.50@0+8%95", [false]],
  ["has lost them in the other one", "1,234.50@0+8%95", "234.50@2+6%95", [false]],
  ["is parted otherwise", "1,@0+2%95  234.50@2+6%95", "1,234.50@0+8%95", [true, true]],
  ["has lost its sign", "7.10@1+4%95", "−7.10@0+5%95", [false]],
  ["has its sign apart", "-@0+1%95  7.10@1+4%95", "—7.10@0+5%95", [true, true]],
  ["was hard to read once", "8.50@0+4%30", "8.50@0+4%90", [true]],
  ["was a guess both times", "7,643.54@0+8%6", "7,643.54@0+8%0", [false]],
])("a figure that %s", (_, here, there, sure) => {
  // In the first case, the other reading's "1 234 50" holds "234 50", but the words here do not
  // hold it in turn, so the confidence falls to 0.
  const [line] = compared(lineOf(here), lineOf(there, 0.5), 2).lines;
  expect(line?.words.map(({ confidence }) => confidence >= 70)).toEqual(sure);
});

test.each([
  ["167,19", "16 7,19", "167,19", "167,19"],
  ["39,09", "35,05", "35,05", "35,05"],
  ["17:99", "17:2", "17:32", "unsure"],
  ["11.10.2026", "11.10.2026", "11.10.2026", "11.10.2026"],
  // Two readings may lose the same digit.
  ["138,50", "38,50", "38,50", "unsure"],
  // Ink stands beside it.
  ["38,50", "[?]", "38,50", "unsure"],
  // Where all three agree, less certainty will do.
  ["8038.00", "8038.00", "8038.00", "8038.00", 75],
  ["8038.00", "8038.60", "8038.00", "unsure", 75],
])("of %s and %s, the word alone (%s) tells: %s", async (here, there, alone, told, confidence = 90) => {
  vi.spyOn(process, "uptime").mockReturnValue(1);
  // 58 is under LEAST_CONFIDENCE, so even readings that agree are put to the word alone. It then
  // needs 70 where they agree and 90 where they differ.
  const both = compared(lineOf(`${here}@0+6%58`), lineOf(`${there}@0+6%58`), 1);
  const { lines } = await settled(both, async () => ({ text: alone, confidence }));
  expect(
    lines.flatMap(({ words }) => words).map((word) => (word.confidence < 70 ? "unsure" : word.text)),
  ).toEqual([told]);
});

test("a sure figure that only the other reading has seen comes in at its place, once the word alone tells the same", async () => {
  vi.spyOn(process, "uptime").mockReturnValue(1);
  const other = lineOf("菊@0+2%92  55@4+2%96  17@20+2%96  46@30+2%60", 0.5);
  const lines = figuresMissing(lineOf("菊@0+2%92  5@4+2%90"), other, 2);
  // Only 17 passes: 55 overlaps the 5 found here, 46 is below the 90 percent needed, and 菊 is no
  // figure.
  expect(lines.map(({ bbox }) => bbox)).toEqual([{ x0: 200, x1: 219, y0: 0, y1: 20 }]);
  const told = async (text: string) => {
    const [line] = (await settled({ lines }, async () => ({ text, confidence: 92 }))).lines;
    return line?.words.map((word) => (word.confidence < 70 ? "unsure" : word.text));
  };
  expect([await told("17"), await told("11")]).toEqual([["17"], ["unsure"]]);
});

test.each([
  ["found by both is as sure as the surer reading", "段@0+1%92  雯@1+1%0", "段雯@0+2%85", "雯 85"],
  ["found by one of them stays a guess", "段@0+1%92  雪@1+1%9", "段@0+1%92  雯@1+1%20", "雪 9"],
  ["alone in its cell, but another one in each, is a guess", "目@5+1%86", "白@5+1%90", "白 0"],
])("a Chinese sign that is %s", (_, here, there, told) => {
  // 雯 takes the 85 of the word that holds it. 雪 has two others near it, so it stays as it is. 目
  // has one, and the surer 白 replaces it, but with 0.
  const { lines } = compared(lineOf(here), lineOf(there, 0.5), 2);
  const last = lines[0]?.words.at(-1);
  expect(`${last?.text} ${last?.confidence}`).toBe(told);
});

test("each page of a scan is read twice, unless the others would wait too long for it", () => {
  const readTwice = (count: number, secondsForEach: number) => {
    const uptime = vi.spyOn(process, "uptime").mockReturnValue(1);
    const hasTime = secondReadings(count);
    return Array.from({ length: count }, (_, page) => {
      uptime.mockReturnValue(1 + page * secondsForEach);
      return hasTime();
    }).filter(Boolean).length;
  };
  // At the second page, ten others at 4 seconds need 40 of the 70 left. At 1 second, 98 others do
  // not fit into 73, and both sink alike, so only the first page, before any pace is known, is
  // read twice.
  expect(readTwice(12, 4)).toBe(12);
  expect(readTwice(100, 1)).toBeLessThan(5);
});
