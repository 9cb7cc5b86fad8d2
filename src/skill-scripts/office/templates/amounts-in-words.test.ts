/*
 * Checks which words beside a changed figure are reported as still saying the old number, and
 * which are left alone.
 */
import { expect, test } from "vitest";
import { amountsInWordsTakenOut, wordsBesideNewFigures } from "./amounts-in-words.ts";

test.each([
  ["La renta es de 2.400,00 € (dos mil cuatrocientos euros).", "2.400,00", "2.550,00"],
  ["Ann Li pays Two Thousand and 00/100 U.S. Dollars (US$2,000.00).", "2,000.00", "3,000.00"],
  ["合同总价为人民币贰仟肆佰元整（¥2,400.00），含税。", "2,400.00", "2,550.00"],
  ["合同总价为2400元（大写：贰仟肆佰元整）。", "2400", "2550"],
  ["الإيجار ٢٤٠٠ يورو (ألفان وأربعمائة يورو).", "٢٤٠٠", "٢٥٥٠"],
  ["Either party may give thirty (30) days' notice.", "30", "45"],
])("words that say an old number are named by the figure beside them: %s", (old, figure, fresh) => {
  // The new name in front must not matter, because words before a bracket are compared by their
  // last four only.
  const text = old.replace(figure, fresh).replace("Ann Li", "Bo Lang");
  const [found, ...others] = wordsBesideNewFigures([[old, text]], () => [text]);
  expect(others).toEqual([]);
  expect(text).toContain(found);
  expect(found).toMatch(/\d|[٠-٩]/);
  expect(found).toMatch(/cuatrocientos|Two Thousand|贰仟肆佰|وأربعمائة|thirty/);
});

test("no words are named that say a year, stand beside several figures, or have changed as well", () => {
  const reworded = [
    ["As Smith (2020) shows, 2026 (planned) is late.", "As Smith (2021) shows, 2027 (planned) is late."],
    ["The rent is 2,400 € (plus VAT).", "The rent is 2,550 € (plus VAT)."],
    ["Pay dos mil euros (2.000 €).", "Pay tres mil cien euros (3.100 €)."],
  ] as const;
  // "plus VAT" stands beside 2,400 and, in the unchanged garage text, beside 90. Two values for
  // the same words mean that they say neither.
  const texts = [...reworded.map(([, fresh]) => fresh), "The garage is 90 € (plus VAT)."];
  expect(wordsBesideNewFigures(reworded, () => texts)).toEqual([]);
  // "Pay" is left out, as the words are taken from where old and new begin to differ.
  expect(amountsInWordsTakenOut(reworded)).toEqual(["dos mil euros"]);
});
