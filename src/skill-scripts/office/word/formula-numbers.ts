/* The number at the side of a formula, such as "(3)". Word counts it where it is a field. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import type { Field } from "./fields.ts";

/** "(3)", "(3-1)" and "(A.2)". A caption has more letters. */
const NUMBER_ALONE = /^\P{L}*\p{Lu}?\P{L}*\p{N}\P{L}*$/u;

const isRun = (one: Element) =>
  ["w:r", "w:fldSimple"].includes(one.nodeName) && !nearest(one, ["fldSimple", "txbxContent"]);
const isTab = (run: Element) => elementsIn(run, "tab").length > 0;

export const wordsIn = (runs: readonly Element[]) =>
  runs.flatMap((run) => elementsIn(run, "t").map(({ textContent }) => textContent)).join("");

/** The runs that are the number of a formula: behind a tab in its paragraph, or in another cell of its row. */
export function numberOfFormula(paragraph: Element): Element[] {
  const parts = elementsIn(paragraph, "*").filter((one) => isRun(one) || one.localName === "oMath");
  const tab = parts.findLastIndex(isTab);
  // Its first bracket may stand in one run with the tab.
  const runs = parts.slice(Math.max(0, tab)).filter((one) => !isTab(one) || wordsIn([one]));
  const row = nearest(paragraph, ["tr"]);
  const isBeside = parts.every(isRun)
    ? row !== null && elementsIn(row, "oMath").length > 0
    : parts.some(isTab) && runs.every(isRun);
  return isBeside && NUMBER_ALONE.test(wordsIn(runs)) ? runs : [];
}

/** "(3)" where a field is the number of a formula, and else nothing. */
export function labelOfFormula({ mark }: Pick<Field, "mark">): string {
  const paragraph = nearest(mark, ["p"]);
  const runs = paragraph ? numberOfFormula(paragraph) : [];
  return runs.some((run) => run === mark || elementsIn(run, "*").includes(mark)) ? wordsIn(runs).trim() : "";
}
