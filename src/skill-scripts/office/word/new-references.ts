/*
 * A new wording may cite a source. It becomes a reference then, like those that the document has. "图3-2" and "clause 5" stay
 * as they are typed, since they may be those of another work.
 */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest, setText, textOfPiece, textPartsOf } from "../templates/paragraphs.ts";
import { runsAt, type Tracking } from "../templates/tracked-changes.ts";
import { copyOf, putReference, typedIn } from "./changed-fields.ts";
import { clauseNumbersIn, GONE } from "./clause-numbers.ts";
import { type Field, fieldsIn, textOfField } from "./fields.ts";
import { placeNamedBy, placesIn } from "./places.ts";
import { placeAround } from "./places-when-rejected.ts";

const SOURCE = /^\[\p{N}+\]$/u;

const referencesIn = (part: Parameters<typeof fieldsIn>[0]) =>
  fieldsIn(part).filter(
    (field) =>
      /^\s*REF\s/i.test(field.instruction) &&
      placeNamedBy(field) &&
      SOURCE.test(textOfField(field)) &&
      !nearest(field.mark, GONE),
  );

/**
 * To be called before a change. The answer is for the paragraphs with other words, right after that, and its own for when all
 * numbers are renewed: until then, the references show what was counted before.
 */
export function watchNewReferences(paragraphs: readonly Element[]) {
  const isCounted = paragraphs.some((one) => referencesIn(one).length);
  const typedSources = (paragraph: Element) => (isCounted ? typedIn(paragraph, /\[\p{N}+\]/gu) : []);
  const before = new Map(paragraphs.map((one) => [one, typedSources(one).map(([words]) => words)]));
  return (changed: readonly Element[], isNew: (words: string) => boolean, tracking: Tracking | null) => {
    const found = changed.flatMap((paragraph) =>
      typedSources(paragraph)
        .filter(([words]) => isNew(words) && !before.get(paragraph)?.includes(words))
        .reverse()
        .map(({ 0: words, index }) => ({ paragraph, words, typed: runsAt(paragraph, index, words.length) })),
    );
    return async (file: OfficePackage) => {
      if (!found.length) return;
      const references = (await textPartsOf(file)).flatMap(referencesIn);
      const sources = await sourcesIn(file, references);
      for (const { paragraph, words, typed } of found) {
        const text = typed.flatMap((run) => elementsIn(run, "t")).map(textOfPiece);
        if (text.join("") !== words) continue;
        const source = sources.get(words);
        const same = source ? references : references.filter((field) => textOfField(field) === words);
        const like = same.find((field) => nearest(field.mark, ["p"]) === paragraph) ?? same[0];
        if (!like || (!source && new Set(same.map(placeNamedBy)).size > 1)) continue;
        const runs = copyOf(like);
        if (source) leadTo(runs, source(), words);
        putReference(paragraph, typed, runs, tracking);
      }
    };
  };
}

/** By its number, the place of each entry in a list that references lead to. Those that nothing has led to get one. */
async function sourcesIn(
  file: OfficePackage,
  references: readonly Field[],
): Promise<Map<string, () => string>> {
  const places = placesIn(await textPartsOf(file));
  const named = new Map(
    references.flatMap((field) => {
      const mark = places.get(placeNamedBy(field) ?? "");
      const entry = mark && nearest(mark, ["p"]);
      return entry ? [[entry, mark.getAttribute("w:name") ?? ""] as const] : [];
    }),
  );
  const numbers = await clauseNumbersIn(file);
  const lists = new Set([...named.keys()].map((entry) => numbers.get(entry)?.list));
  const [like = ""] = named.values();
  return new Map(
    [...numbers]
      .filter(([, { list }]) => lists.has(list))
      .map(([entry, { label }]) => [
        label,
        () => {
          const name = named.get(entry) ?? placeAround(entry, like);
          named.set(entry, name);
          return name;
        },
      ]),
  );
}

export function leadTo(runs: readonly Element[], place: string, words: string): void {
  const within = (name: string) => runs.flatMap((run) => elementsIn(run, name));
  const renamed = (instruction: string) =>
    instruction.replace(/^(\s*REF\s+"?)[^\s"\\]+/i, (_, start) => start + place);
  for (const run of runs)
    if (run.localName === "fldSimple")
      run.setAttribute("w:instr", renamed(run.getAttribute("w:instr") ?? ""));
  const codes = within("instrText");
  const instruction = renamed(codes.map(({ textContent }) => textContent).join(""));
  for (const [index, code] of codes.entries()) code.textContent = index ? "" : instruction;
  for (const [index, piece] of within("t").entries()) setText(piece, index ? "" : words);
}
