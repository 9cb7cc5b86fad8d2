/* The row of a table is named with its pictures, as the extracted text shows it, or with their numbers among those of the file. */
import type { Element } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { OLD_PICTURE } from "../word/captions.ts";
import { picturesIn } from "../word/pictures.ts";
import { giveOwnNumbers, wrapAsNew } from "./moved-blocks.ts";
import { namesIn, ownRun } from "./named-pictures.ts";
import { ANY_PICTURE, pictureStays, ROW } from "./named-rows.ts";
import { nearest } from "./paragraphs.ts";
import { markRemoved, type Tracking } from "./tracked-changes.ts";

const NUMBERED = /\[Picture \d+\]/g;

/**
 * The changes with plain marks in place of such numbers, and with a phrase for each picture of a row that its new wording leaves out.
 * To be called while all pictures have their numbers.
 */
export function withMarksInRows(
  changes: Readonly<Record<string, string>>,
  bodies: readonly Element[],
): Record<string, string> {
  const isNumbered = (text: string) => ROW.test(text) && text.search(NUMBERED) >= 0;
  if (!Object.entries(changes).some((one) => one.some(isNumbered))) return { ...changes };
  const pictures = namesIn(bodies);
  const names = new Map(Array.from(pictures, ([name, one]) => [one, name]));
  const entries = Object.entries(changes).flatMap(([phrase, wording]): [string, string][] => {
    const named = [phrase, wording].filter(isNumbered).flatMap((text) => text.match(NUMBERED) ?? []);
    const rows = distinct(
      named.map((name) => {
        const picture = pictures.get(name);
        return picture ? nearest(picture, ["tr"]) : null;
      }),
    );
    const own = rows.length === 1 && rows[0] ? picturesIn(rows[0]).map((one) => names.get(one) ?? "") : [];
    if (!own.length || !ROW.test(phrase) || phrase.match(ANY_PICTURE)?.length !== own.length)
      return [[phrase, wording]];
    const fresh: readonly string[] = wording.match(ANY_PICTURE) ?? [];
    const staying = own.filter((name) => fresh.includes(name));
    const isInOrder =
      fresh.length === own.length && fresh.every((mark, place) => !own.includes(mark) || mark === own[place]);
    if (wording && !isInOrder && staying.join() !== fresh.join()) throw pictureStays(phrase);
    const going = isInOrder || !wording ? [] : own.filter((name) => !staying.includes(name));
    const marks = own.values();
    const left = phrase.replace(ANY_PICTURE, () =>
      going.includes(marks.next().value ?? "") ? "" : OLD_PICTURE,
    );
    return [
      [left, wording.replace(NUMBERED, OLD_PICTURE)],
      ...going.map((name): [string, string] => [name, ""]),
    ];
  });
  return Object.fromEntries(entries);
}

/** Copies of these pictures, which new ones come into. The old ones stay beside them until somebody has decided. */
export const copiedBeside = (
  exchanging: ReadonlyMap<Element, string>,
  tracking: Tracking,
): Map<Element, string> =>
  new Map(
    [...exchanging].flatMap(([picture, letter]) => {
      const run = ownRun(nearest(picture, ["r"]) as Element, picture);
      const copy = run.cloneNode(true) as Element;
      run.parentNode?.insertBefore(copy, run.nextSibling);
      giveOwnNumbers(copy);
      wrapAsNew(copy, tracking);
      markRemoved(run, tracking);
      return picturesIn(copy).map((one) => [one, letter] as const);
    }),
  );
