/*
 * The head of an official paper stands in its text: the office's name, large and in red, and the number of the paper. It belongs
 * to the office as a letterhead does, and the title stands below it.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { basesIn, firstSetting, styleOf, textOf } from "./blocks.ts";
import { longestRun } from "./dressed-paragraphs.ts";

/** A sentence ends the opening of a text, in which its title stands. */
const SENTENCE = /[。；;.!！?？]\s*$/;

function isRed(colour: string): boolean {
  const [red = 0, green = 0, blue = 0] = (colour.match(/^[\da-f]{6}$/i)?.[0].match(/../g) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  return red > 128 && Math.max(green, blue) < red / 2;
}

/** How many of these blocks stand above the title, in such a head. */
export function lengthOfLetterhead(blocks: readonly Element[], styles: Document): number {
  const basesOf = basesIn(styles);
  const defaults = elementsIn(styles, "rPrDefault");
  const settingOf = (line: Element, name: string) =>
    firstSetting([longestRun(line) ?? line, ...basesOf(styleOf(line)), ...defaults], "rPr", name);
  const sizeOf = (line: Element) => Number(settingOf(line, "sz")) || 20;
  const isOfHead = (line: Element) => isRed(settingOf(line, "color"));

  const lines = blocks.filter((block) => textOf(block).trim());
  const end = lines.findIndex((line) => line.localName !== "p" || SENTENCE.test(textOf(line)));
  const [name, ...others] = end < 0 ? lines : lines.slice(0, end);
  if (!name || !isOfHead(name)) return 0;
  // The number of the paper is smaller than both the name above it and the title below it.
  const title = others.find((line, index) => {
    const above = others[index - 1];
    return above && !isOfHead(line) && sizeOf(above) < sizeOf(line) && sizeOf(line) < sizeOf(name);
  });
  return title ? blocks.indexOf(title) : 0;
}
