/* What a new text calls its own tables, figures and formulas becomes a reference where the document has live ones to such. */
import type { Document, Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementsIn } from "../office-package.ts";
import { runsAt } from "../templates/tracked-changes.ts";
import { isSequence, typedLabels } from "./captions.ts";
import { copyOf, putReference, typedIn } from "./changed-fields.ts";
import { elementsOfField, type Field, fieldsIn, textOfField } from "./fields.ts";
import { numberOfFormula } from "./formula-numbers.ts";
import { leadTo } from "./new-references.ts";
import { placeNamedBy, textOfPlace } from "./places.ts";
import { placeAround } from "./places-when-rejected.ts";

/** Those that show the words of their place, and not its clause or page. */
export const isOfWords = (field: Field) =>
  /^\s*REF\s(?!.*\\[nrpw]\b)/i.test(field.instruction) && placeNamedBy(field) !== undefined;

/** "Table 4" and "Table 3-1" are the same but for that. */
const withoutNumber = (label: string) => label.replace(/\p{N}+(?:[^\p{L}\s]\p{N}+)*/u, "0");

/** "By (3)" names a formula, but "first, (2) rain" counts on. */
const BEFORE_NUMBER = String.raw`(?<=\p{L}\.?\s)`;
const BEFORE_WORD = String.raw`(?<![\p{L}\p{N}])`;

/** `blocks` are new, and their captions and formulas are counted by Word. */
export function referToNew(document: Document, blocks: readonly Element[]): void {
  const references = fieldsIn(document).filter(isOfWords);
  const paragraphs = blocks.flatMap((one) => (one.localName === "p" ? one : elementsIn(one, "p")));
  for (const named of paragraphs) {
    const label = typedLabels.get(named);
    const like = references.find((one) => label && withoutNumber(textOfField(one)) === withoutNumber(label));
    if (!label || !like) continue;
    const written = label.split(/\s+/).map(escapeRegExp).join(String.raw`\s*`);
    const before = /\p{L}/u.test(label) ? BEFORE_WORD : BEFORE_NUMBER;
    const pattern = new RegExp(String.raw`${before}${written}(?!\p{Pd}?\p{N}|\.\p{N})`, "gu");
    let place: Element | undefined;
    for (const paragraph of paragraphs)
      for (const { 0: words, index } of typedIn(paragraph, pattern).reverse()) {
        place ??= placeOn(named, placeNamedBy(like) ?? "");
        const runs = copyOf(like);
        leadTo(runs, place.getAttribute("w:name") ?? "", textOfPlace(place));
        putReference(paragraph, runsAt(paragraph, index, words.length), runs, null);
      }
  }
}

/** Marks "Table 4" or "(3)" alone, which the references are to show. */
function placeOn(paragraph: Element, like: string): Element {
  const ofFormula = numberOfFormula(paragraph);
  const last = ofFormula.at(-1) ?? fieldsIn(paragraph).filter(isSequence).flatMap(elementsOfField).at(-1);
  placeAround(paragraph, like);
  const [start] = elementsIn(paragraph, "bookmarkStart") as [Element];
  const end = paragraph.lastChild;
  if (ofFormula[0]) paragraph.insertBefore(start, ofFormula[0]);
  if (end && last?.parentNode === paragraph && last.nextSibling !== end)
    paragraph.insertBefore(end, last.nextSibling);
  return start;
}
