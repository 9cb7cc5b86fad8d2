/*
 * A translation gives figures and clauses other names, and "图 3-1" is typed as "Figure 3-1" then. That stays a reference, or
 * whoever puts in a figure later would have to find each of them.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { linesOfParagraph, nearest, textPartsOf } from "../templates/paragraphs.ts";
import { runsAt, type Tracking } from "../templates/tracked-changes.ts";
import { copyOf, putReference, typedIn } from "./changed-fields.ts";
import { clauseNumbersIn, GONE } from "./clause-numbers.ts";
import { type Field, fieldsIn, placeOfField, textOfField } from "./fields.ts";
import { isInFile } from "./marks-in-text.ts";
import { leadTo } from "./new-references.ts";
import { linesOfContents, placeNamedBy, placesIn, textOfPlace } from "./places.ts";
import { isOfWords } from "./references-to-new.ts";

const HINT =
  "These led to a figure, a table, a clause or the like. They are only words now, which stay as they are when its number changes. Translate each in the same run as the caption or clause that it names, call both the same, and run it again from the old file, or tell the user.";

function patternOf(words: string): RegExp {
  const written = words.trim().split(/\s+/).map(escapeRegExp).join(String.raw`\s*`);
  return new RegExp(String.raw`(?<!\p{N}[.,]?)${written}(?!\p{Pd}?\p{N}|[.,]\p{N})`, "gu");
}

/** To be called before the text changes, and its answer when all captions and clauses have their new names. */
export function watchTranslated(parts: readonly Document[]) {
  const fields = parts.flatMap(fieldsIn);
  const places = placesIn(parts);
  const lines = linesOfContents(fields);
  const references = fields.flatMap((field) => {
    const [paragraph, words] = [nearest(field.mark, ["p"]), textOfField(field)];
    const name = placeNamedBy(field) ?? "";
    if (!paragraph || !words || !places.has(name) || lines.has(paragraph) || nearest(field.mark, GONE))
      return [];
    const isOnlyOne = [...linesOfParagraph(paragraph).matchAll(patternOf(words))].length === 1;
    return { field, paragraph, words, name, isOnlyOne, runs: copyOf(field), place: placeOfField(field) };
  });
  return async (file: OfficePackage, tracking: Tracking | null) => {
    const gone = references.filter(({ field }) => !isInFile(field.mark) || nearest(field.mark, GONE));
    if (!gone.length) return {};
    const [now, clauses] = [placesIn(await textPartsOf(file)), await clauseNumbersIn(file)];
    const nameOf = (field: Field, place: Element) => {
      const paragraph = nearest(place, ["p"]);
      const label = (paragraph && clauses.get(paragraph)?.label) ?? "";
      return isOfWords(field) ? textOfPlace(place).trim() : label.trim().replace(/\p{Po}$/u, "");
    };
    const typed = gone.filter(({ field, paragraph, words, name, isOnlyOne, runs }) => {
      const place = now.get(name);
      if (!place || !isInFile(paragraph)) return true;
      for (const text of [nameOf(field, place), words].filter(Boolean)) {
        const [first, second] = typedIn(paragraph, patternOf(text));
        // "5" alone may be any number. Where each text has only one, they are the same.
        if (!first || (!/\p{L}/u.test(text) && (second || !isOnlyOne))) continue;
        leadTo(runs, place.getAttribute("w:name") ?? "", first[0]);
        putReference(paragraph, runsAt(paragraph, first.index, first[0].length), runs, tracking);
        return false;
      }
      return true;
    });
    return typed.length ? { referencesLost: { hint: HINT, words: typed.map(({ place }) => place) } } : {};
  };
}
