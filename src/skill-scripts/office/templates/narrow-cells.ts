/* Whoever copies an account number that stands in two lines copies half of it. So it gets smaller letters in a narrow cell. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { basesIn, childOf, firstSetting, styleOf, valOf } from "../word/blocks.ts";
import { nearest, textOfParagraph } from "./paragraphs.ts";
import { set, settingsOf } from "./turned-text.ts";

/** Chinese breaks anywhere, and others at a space or hyphen. */
const UNBROKEN = /[!-,.-\u2e7f]+/g;
/** Of a digit, as a share of the letters' size. Few typefaces have wider ones. */
const DIGIT_WIDTH = 0.56;
const USUAL_MARGIN = 108;
const TWIPS_IN_HALF_POINT = 10;
const USUAL_HALF_POINTS = 20;
/** Smaller ones are worse than two lines. */
const LEAST_HALF_POINTS = 14;

export function keepNumbersWhole(paragraph: Element, sizeOf: (paragraph: Element) => number): void {
  const numbers =
    textOfParagraph(paragraph)
      .match(UNBROKEN)
      ?.filter((word) => /[\p{Nd}@]/u.test(word)) ?? [];
  const room = roomInCell(paragraph);
  if (!numbers.length || !room) return;
  const longest = Math.max(...numbers.map((word) => word.length));
  const most = Math.floor(room / (longest * DIGIT_WIDTH * TWIPS_IN_HALF_POINT));
  if (most < LEAST_HALF_POINTS) return;
  const usual = sizeOf(paragraph);
  for (const run of elementsIn(paragraph, "r")) {
    if ((Number(firstSetting([run], "rPr", "sz")) || usual) <= most) continue;
    for (const name of ["sz", "szCs"] as const) set(settingsOf(run, "rPr"), name, `${most}`);
  }
}

/** Of a paragraph's letters, in half points. */
export function usualSizesIn(styles: Document | null): (paragraph: Element) => number {
  if (!styles) return () => USUAL_HALF_POINTS;
  const [basesOf, defaults] = [basesIn(styles), elementsIn(styles, "rPrDefault")];
  return (paragraph) => {
    const table = nearest(paragraph, ["tbl"]) ?? undefined;
    const ofTable = valOf(childOf(childOf(table, "tblPr"), "tblStyle"));
    const formats = [...basesOf(styleOf(paragraph)), ...(ofTable ? basesOf(ofTable) : []), ...defaults];
    return Number(firstSetting(formats, "rPr", "sz")) || USUAL_HALF_POINTS;
  };
}

/** In twips. None where the cell grows with its text. */
function roomInCell(paragraph: Element): number | null {
  const cell = nearest(paragraph, ["tc"]);
  const width = cell && childOf(childOf(cell, "tcPr"), "tcW");
  if (!width || /^(?:auto|nil|pct)$/.test(width.getAttribute("w:type") ?? "")) return null;
  return Number(width.getAttribute("w:w")) - marginsOfCell(cell);
}

/** In twips, on both sides together. */
export function marginsOfCell(cell: Element): number {
  const table = nearest(cell, ["tbl"]) ?? undefined;
  const margins = [childOf(childOf(cell, "tcPr"), "tcMar"), childOf(childOf(table, "tblPr"), "tblCellMar")];
  const marginOf = (...names: string[]) => {
    const found = margins.flatMap((one) => names.flatMap((name) => (one && childOf(one, name)) || []));
    return Number(found[0]?.getAttribute("w:w") ?? USUAL_MARGIN);
  };
  return marginOf("left", "start") + marginOf("right", "end");
}
