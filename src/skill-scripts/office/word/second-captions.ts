/* "Table 2-1 Lakes" below "表 2-1 湖泊" has the number of that caption. Where it is typed, it follows it here. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { placeOf } from "../templates/changed-places.ts";
import { linesOfParagraph, nearest, piecesAndBreaksOf, textOfPiece } from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import {
  areInTwoLanguages,
  CAPTION,
  captionLineOf,
  isSequence,
  numberOf,
  secondLineOf,
  typedLabels,
} from "./captions.ts";
import { MAIN } from "./clause-numbers.ts";
import { fieldsIn, writeAt } from "./fields.ts";
import { plainNumber } from "./typed-numbers.ts";

/** Where it stands in its paragraph. */
interface Second {
  readonly paragraph: Element;
  readonly label: string;
  readonly number: string;
  /**
   * An offset into the text of the whole paragraph, line breaks included, and not into the line.
   */
  readonly start: number;
}

const numberIn = (line: string) => CAPTION.exec(line)?.[2] ?? "";
/**
 * "2-1" gives "2" at 0 and "1" at 2, so each part can be compared and replaced without touching
 * what separates them.
 */
const partsOf = (number: string) =>
  Array.from(number.matchAll(/\d+/g), ({ 0: digits, index }) => ({ digits, index }));

type Parts = ReturnType<typeof partsOf>;

/** In the next lines of the same paragraph, or in the one below. */
function secondsOf(caption: Element): Second[] {
  const below = secondLineOf(caption);
  const [first = ""] = linesOfParagraph(caption).trimStart().split("\n");
  return [caption, ...(below ? [below] : [])].flatMap((paragraph) =>
    [...linesOfParagraph(paragraph).matchAll(/[^\n]+/g)].flatMap(({ 0: line, index }) => {
      const [, label = "", digits = ""] = CAPTION.exec(line) ?? [];
      // `numberOf` answers for the paragraph as a whole, so it is used for the first line alone.
      // Later lines have what CAPTION finds in them.
      const number = (index === 0 && numberOf(paragraph)) || digits;
      // With "表 2-1 湖泊" and "Table 2-1 Lakes" in one paragraph, the second line begins at 9 and
      // its number at 15.
      const start = index + line.indexOf(number);
      return areInTwoLanguages(first, line) ? [{ paragraph, label, number, start }] : [];
    }),
  );
}

function captionsIn(text: Document): Map<Element, Second[]> {
  const counted = new Set(
    fieldsIn(text)
      .filter(isSequence)
      .map(({ mark }) => nearest(mark, ["p"])),
  );
  const captions = new Map<Element, Second[]>();
  const seconds = new Set<Element>();
  for (const paragraph of elementsIn(text, "p")) {
    // A second line in a paragraph of its own may look like a caption too. It comes after its
    // caption in the text, so it is already in `seconds` here and isn't taken for a new one.
    if (seconds.has(paragraph) || !(counted.has(paragraph) || captionLineOf(paragraph).length)) continue;
    const own = secondsOf(paragraph);
    if (own.length) captions.set(paragraph, own);
    for (const second of own) seconds.add(second.paragraph);
  }
  return captions;
}

/** To be called before a change of the `file`, and its answer once all captions are counted. It names what can't follow. */
export async function watchSecondCaptions(
  file: OfficePackage,
): Promise<(tracking: Tracking | null) => [place: string, now: string][]> {
  const text = await file.part(MAIN);
  const ofSeconds = (seconds: readonly Second[]) => seconds.map(({ number }) => number).join();
  // Strings are kept, since the same document is read again after the change and its elements will
  // then show the new numbers.
  const before = new Map(
    [...captionsIn(text)].map(([caption, seconds]) => [
      caption,
      { number: numberOf(caption) ?? "", ofOthers: ofSeconds(seconds) },
    ]),
  );
  return (tracking) => {
    const ofFields = new Set(fieldsIn(text).flatMap(({ pieces }) => pieces));
    const isTyped = (paragraph: Element, place: number) => {
      // Text of fields is blanked at equal length, so offsets still hold and a digit that reads as
      // a space is one that a field shows.
      const typedIn = (piece: Element) =>
        ofFields.has(piece) ? " ".repeat(textOfPiece(piece).length) : textOfPiece(piece);
      return piecesAndBreaksOf(paragraph).map(typedIn).join("").charAt(place) !== " ";
    };
    return [...captionsIn(text)].flatMap(([caption, seconds]) => {
      const now = numberOf(caption) ?? "";
      const known = before.get(caption);
      // A caption without an entry from before the change has its old number in `typedLabels`, if
      // anywhere.
      const was = known?.number ?? numberIn(typedLabels.get(caption) ?? "");
      // Word counts each language by itself, and a caption may have gone in one of them.
      if (was === now && known?.ofOthers === ofSeconds(seconds)) return [];
      const [old, present] = [was, now].map((one) => partsOf(plainNumber(one))) as [Parts, Parts];
      return seconds.flatMap(({ paragraph, label, number, start }): [string, string][] => {
        const parts = partsOf(number);
        const wrong = parts.filter(({ digits }, place) => digits !== present[place]?.digits);
        // A part may be rewritten only if it still shows the caption's old digits and is typed.
        // From 2-1 to 2-2, only the "1" is wrong. Where none is wrong, this holds and nothing is
        // written.
        const canFollow = wrong.every(
          (part) =>
            part.digits === old[parts.indexOf(part)]?.digits && isTyped(paragraph, start + part.index),
        );
        // From "2-1" to "3", parts no longer match one to one, so the line is named with the
        // number it should have.
        if (parts.length !== present.length || !canFollow)
          return [[placeOf(linesOfParagraph(paragraph), start, start + number.length), `${label} ${now}`]];
        // From the back, because "9" to "10" makes the text longer and would shift the offsets of
        // the parts behind it.
        for (const part of wrong.toReversed())
          writeAt(
            paragraph,
            start + part.index,
            part.digits.length,
            present[parts.indexOf(part)]?.digits ?? "",
            tracking,
          );
        return [];
      });
    });
  };
}
