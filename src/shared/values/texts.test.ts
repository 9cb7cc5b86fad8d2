/*
 * Checks which typed numbers are accepted, and that a typed word is located in the original text
 * despite differing accents or Arabic spelling.
 */
import { expect, test } from "vitest";
import { forSearch, placesPattern, writtenNumber } from "./texts.ts";

test("a mark between thousands is left out, and one before decimals makes no number a thousandfold", () => {
  // A lone zero or four digits before a comma cannot be a thousands group, so "0,125" gives null,
  // not 125.
  const texts = ["1,234.5", "12,34,567", "٤٬٥٠٠٫٥", "-.5", "0,125", "1234,567", "1,2,3", "-"];
  expect(texts.map(writtenNumber)).toEqual([1234.5, 1234567, 4500.5, -0.5, null, null, null, null]);
});

test("words are found where they stand, also with signs that hardly anybody types", () => {
  const text = "هذا جدًّا جميل (Café) 1,250.5 للمورّد وللبان سلمـــى Łódź Nguyễn Пётр Straße";
  const words = "جدا|جِدا ج|cafe)|هذه|1250.5|المورد|5 المورد|اللبان|سلمى|lodz|nguyen|петр|strasse".split("|");
  // Matching runs on the `forSearch` form, so its indexes must fit the original; an unmatched word
  // such as "هذه" gives an empty slice.
  const found = words.map((word) => {
    const { 0: part, index = 0 } = forSearch(text).match(placesPattern(word)) ?? [""];
    return text.slice(index, index + part.length);
  });
  expect(found.join("|")).toBe(
    "جدًّا|جدًّا ج|Café)||1,250.5|للمورّد|5 للمورّد|للبان|سلمـــى|Łódź|Nguyễn|Пётр|Straße",
  );
});
