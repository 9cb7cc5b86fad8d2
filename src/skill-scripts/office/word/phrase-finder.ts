import type { Element } from "@xmldom/xmldom";
import { formulasIn } from "../../../shared/formulas/index.ts";
import { nearest } from "../templates/paragraphs.ts";
import { joined } from "./blocks.ts";
import { bare } from "./pictures.ts";

/** The extracted text writes formulas in TeX, and the file in signs of Word's own. */
const FORMULA = "\uFFFC";

const withoutTex = (phrase: string) =>
  [...formulasIn(phrase, () => true)].reduce((rest, [, { raw }]) => rest.replace(raw, FORMULA), phrase);

function withoutFormulas(pieces: readonly Element[]): string {
  const around = pieces.map((piece) => nearest(piece, ["oMath"]));
  return pieces
    .map(({ textContent }, index) =>
      around[index] ? (around[index] === around[index - 1] ? "" : FORMULA) : textContent,
    )
    .join("");
}

/** The extracted text writes the row of a table with lines between its cells. */
const withoutLines = (phrase: string) =>
  /^\s*\|.*\|\s*$/.test(phrase) ? phrase.replace(/(?<!\\)\|/g, "").replaceAll("\\|", "|") : phrase;

/**
 * Finds a phrase as the extracted text shows it. Each block is given by its pieces of text. Answers the places of those that
 * are the phrase, or else of those that hold it.
 */
export function phraseFinder(blocks: readonly (readonly Element[])[]): (phrase: string) => number[] {
  const texts = blocks.map((pieces) => bare(joined(pieces)));
  return (phrase) => {
    const words = bare(withoutTex(withoutLines(phrase)));
    const all = words.includes(FORMULA) ? blocks.map((pieces) => bare(withoutFormulas(pieces))) : texts;
    const places = [...all.keys()].filter((index) => all[index]?.includes(words));
    const whole = places.filter((index) => all[index] === words);
    return whole.length ? whole : places;
  };
}
