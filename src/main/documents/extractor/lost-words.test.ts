/*
 * Checks where the mark for lost words is put, by drawing the ink of whole lines while handing
 * over only some of their signs. Each sign is a block 18 wide in a step of 20.
 */
import { expect, test } from "vitest";
import { withLostWords } from "./lost-words.ts";
import type { TextLine } from "./second-reading.ts";

const [WIDTH, SIZE, STEP] = [900, 20, 50];
const PRINTED = [
  "双方应当按照约定履行各自的义务。",
  "逾期超过三十日的，甲方有权解除协议，已付价款全额退还。",
  "签字：　　　　　　　　　　　日期：",
];

/** The lines as they are printed, with the signs that were read of them. */
function readAs(lines: readonly string[]): string[] {
  // The height is set on the next line, and the ink is drawn while the words are made, so both
  // come before withLostWords.
  const picture = { data: new Uint8Array(WIDTH * STEP * lines.length).fill(250), width: WIDTH, height: 0 };
  picture.height = STEP * lines.length;
  const read = lines.map((line, row): TextLine => {
    const y0 = row * STEP + 10;
    const words = Array.from(PRINTED[row] ?? "", (text, at) => {
      const bbox = { x0: 40 + at * SIZE, x1: 58 + at * SIZE, y0, y1: y0 + 18 };
      if (text !== "　")
        for (let y = y0; y < bbox.y1; y++) picture.data.fill(20, y * WIDTH + bbox.x0, y * WIDTH + bbox.x1);
      return { text, confidence: 92, bbox };
    });
    // An … in a line stands for the gap: reading goes on where the text behind it is printed. Here
    // signs 9 to 12 drop out, four of 27.
    const start = PRINTED[row]?.indexOf(line.split("…")[1] ?? "") ?? 0;
    const kept = words.filter((_, at) => at < line.indexOf("…") || !line.includes("…") || at >= start);
    return { words: kept.filter(({ text }) => text !== "　"), bbox: { x0: 40, x1: 600, y0, y1: y0 + 18 } };
  });
  return withLostWords(read, picture).map(({ words }) => words.map(({ text }) => text).join(""));
}

test("a Chinese line that is shorter than its ink is marked where words are missing", () => {
  expect(readAs([PRINTED[0] ?? "", "逾期超过三十日的，…解除协议", PRINTED[2] ?? ""])).toEqual([
    PRINTED[0],
    "逾期超过三十日的，[?]解除协议，已付价款全额退还。",
    "签字：日期：",
  ]);
});
