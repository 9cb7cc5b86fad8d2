/*
 * Checks that a known value is found among a picture's words despite misread characters or a line
 * break, and that similar numbers are left alone.
 */
import { expect, it } from "vitest";
import { placesOfValue, textOfWords, withValuesAsWritten } from "./index.ts";

/** Each line's words, a tenth of the picture wide. Where it has a gap, another column begins. */
const wordsOf = (...lines: readonly string[]) =>
  lines.flatMap((line, row) =>
    line
      .split(" ")
      .flatMap((text, at) =>
        text ? { text, left: at / 10, right: at / 10 + 0.09, top: row / 20, bottom: row / 20 + 0.03 } : [],
      ),
  );

it.each([
  ["Glaze!Oven77", ["Wifi: GlazelOven77. Meter"], "Wifi: Glaze!Oven77 Meter"],
  ["Tr0ut&Heron9", ["(TrOut8Heron9)"], "Tr0ut&Heron9"],
  ["739 204", ["code 739", "204 for"], "code\n739 204 for"],
  ["8846", ["Rent 8840 18846 884"], null],
])("finds %s among recognised words", (value, lines, expected) => {
  const written = withValuesAsWritten(wordsOf(...lines), [value]);
  // Null, the result when the value is nowhere, skips `textOfWords` and is compared directly.
  expect(written && textOfWords(written)).toBe(expected);
});

it("tells columns apart, and a code from a longer number", () => {
  const words = wordsOf("Room   Code", "Yard   2291/22915");
  expect(textOfWords(words)).toBe("Room | Code\nYard | 2291/22915");
  // Three spaces put the code at index 3, so left is 0.3; 22915 adds no second place.
  expect(placesOfValue("2291", words)).toEqual([[expect.objectContaining({ left: 0.3, top: 0.05 })]]);
  expect(placesOfValue("291", words)).toEqual([]);
  // Unlike digits inside a longer number, this value is found with letters touching both ends.
  expect(placesOfValue("Glaze!Oven77", wordsOf("idGlaze!Oven77x"))).toHaveLength(1);
});
