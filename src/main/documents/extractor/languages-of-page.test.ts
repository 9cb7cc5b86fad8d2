/*
 * Checks `withMisreadArabic` on one line, with a stand-by reader that answers from a table instead
 * of a picture.
 */
import { expect, test } from "vitest";
import { withMisreadArabic } from "./languages-of-page.ts";
import type { ReadPage } from "./recognised-lines.ts";

test("an Arabic word that was read as a Latin one comes back in its place, and a Latin one stays", async () => {
  const wordAt = (x0: number, text: string) => ({
    ...{ text, confidence: 92 },
    bbox: { x0, x1: x0 + 40, y0: 0, y1: 20 },
  });
  const words = [
    ...[wordAt(400, "بيسوبرولول"), wordAt(300, "2.5"), wordAt(100, "X")],
    ...[wordAt(200, "glo"), wordAt(50, "2"), wordAt(0, "Concor")],
  ];
  // What each word gives when read alone, with its confidence. Only “glo” is replaced, at 91; the
  // readings at 68 and 55 are dropped. Words not listed give an empty text and 0.
  const alone: Record<string, [string, number]> = { glo: ["ملغ", 91], X: ['"4', 68], Concor: ["نا", 55] };
  const page = { lines: [{ words, bbox: { x0: 0, x1: 440, y0: 0, y1: 20 } }] } as unknown as ReadPage;
  const { lines } = await withMisreadArabic(page, async ({ text }) => {
    const [read = "", confidence = 0] = alone[text] ?? [];
    return { text: read, confidence };
  });
  expect(lines[0]?.words.map(({ text }) => text).join(" ")).toBe("بيسوبرولول 2.5 ملغ X 2 Concor");
});
