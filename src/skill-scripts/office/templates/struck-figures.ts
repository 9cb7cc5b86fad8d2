/* A figure or a table that goes as a whole is named as the extracted text shows it: "[Picture]", and its captions. */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { isThing } from "../word/captions.ts";
import { MAIN } from "../word/clause-numbers.ts";
import { figuresIn } from "../word/figure-units.ts";
import { bare, hasText, textOf } from "../word/pictures.ts";
import { removeEmptied } from "./clauses.ts";
import { strikeBlock } from "./moved-blocks.ts";
import { childrenOf } from "./paragraphs.ts";
import type { Tracking } from "./tracked-changes.ts";

const THINGS = /^\s*(?:\[(?:Picture|Table)(?:: [^\n]*)?\]\s*)+$/;
const linesOf = (text: string) => text.split("\n").filter((line) => line.trim());
const hasThings = (text: string) => linesOf(text).some((line) => THINGS.test(line));
const captionsOf = (text: string) => linesOf(text).filter((line) => !THINGS.test(line));

const pictureInWording = (wording: string) =>
  refusal(
    "PICTURE_IN_WORDING",
    "Nothing was written. A new wording brings no picture. One moves along with its caption, which goes out as a phrase and comes in at the new place with the same words. A new one is added with make_docx.cjs.",
    { wording },
  );

const noSuchFigure = (phrase: string) =>
  refusal(
    "FIGURE_NOT_FOUND",
    'Nothing was written. No figure or table, or more than one, has all of these lines. Name it by "[Picture]" or "[Table]" and its whole caption alone. Other text beside it goes out as a phrase of its own. One within a table is taken out with make_docx.cjs.',
    { phrase },
  );

interface Struck {
  /** The phrases that are left. */
  readonly changes: Record<string, string>;
  /** The others, with the captions that went. */
  readonly places: ReadonlyMap<string, string[]>;
}

/** With `tracking`, each is struck out as a whole until somebody accepts that. */
export async function strikeFigures(
  file: OfficePackage,
  given: Readonly<Record<string, string>>,
  tracking: Tracking | null,
): Promise<Struck> {
  const places = new Map<string, string[]>();
  const left: [string, string][] = [];
  const bodies = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const emptied = Object.keys(given).filter((phrase) => !given[phrase]);
  const goingOut = new Set(emptied.flatMap(captionsOf).map(bare));
  const comingIn = new Set(Object.values(given).flatMap(captionsOf).map(bare));
  for (const [phrase, wording] of Object.entries(given)) {
    const [captions, fresh] = [captionsOf(phrase), captionsOf(wording)];
    const isNamed = hasThings(phrase) && captions.length > 0;
    if (hasThings(wording) && !isNamed && !fresh.some((line) => goingOut.has(bare(line))))
      throw pictureInWording(wording);
    const isGoing = isNamed && !wording && !captions.some((line) => comingIn.has(bare(line)));
    const hasAll = (blocks: readonly Element[]) =>
      captions.every((line) => blocks.some((one) => !isThing(one) && bare(textOf(one)) === bare(line)));
    const [figure, another] = isGoing
      ? bodies.flatMap((body) => figuresIn(childrenOf(body))).filter(hasAll)
      : [];
    if (figure && !another) {
      places.set(phrase, figure.filter((one) => !isThing(one) && hasText(one)).map(textOf));
      for (const block of figure.toReversed())
        if (tracking && !isThing(block)) removeEmptied(block, false, tracking);
        else if (tracking) strikeBlock(block, tracking);
        else if (elementsIn(block, "sectPr").length) remove(...elementsIn(block, "r"));
        else remove(block);
    } else if (isGoing) throw noSuchFigure(phrase);
    else if (isNamed && (!wording || fresh.length === captions.length))
      // A caption that moves takes its picture along, and one with new words keeps it.
      left.push(...captions.map((line, index): [string, string] => [line, fresh[index] ?? ""]));
    else left.push([phrase, hasThings(wording) ? fresh.join("\n") : wording]);
  }
  return { changes: Object.fromEntries(left), places };
}
