/* New formulas in a document whose formulas Word counts, where a typed number would be there twice. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, remove } from "../office-package.ts";
import { childrenOf, nearest } from "../templates/paragraphs.ts";
import { isSequence, typedLabels } from "./captions.ts";
import { fieldsIn } from "./fields.ts";
import { labelOfFormula, numberOfFormula, wordsIn } from "./formula-numbers.ts";

interface Blocks {
  readonly fresh: readonly Element[];
  /** Whose place they take. */
  readonly replaced: readonly Element[];
}

const OF_PLACE = ["bookmarkStart", "bookmarkEnd"];

/**
 * Gives the typed numbers of new formulas the field of the one above, or else of the first. Where as many go as come, each gets
 * that of its old one, with the place that references lead to.
 */
export function countNewFormulas(document: Document, { fresh, replaced }: Blocks): void {
  const typed = fresh.filter((one) => one.localName === "p" && numberOfFormula(one).length);
  if (!typed.length) return;
  const counted = fieldsIn(document).flatMap((field) => {
    const paragraph = isSequence(field) && labelOfFormula(field) ? nearest(field.mark, ["p"]) : null;
    return paragraph && !typed.includes(paragraph) ? paragraph : [];
  });
  const old = counted.filter((one) =>
    replaced.some((block) => [block, ...elementsIn(block, "p")].includes(one)),
  );
  const all = elementsIn(document, "p");
  for (const [index, paragraph] of typed.entries()) {
    const exchanged = old.length === typed.length ? old[index] : undefined;
    const above = counted.findLast((one) => all.indexOf(one) < all.indexOf(paragraph));
    const model = exchanged ?? above ?? counted[0];
    const [first, ...others] = numberOfFormula(paragraph);
    if (!model || !first) continue;
    typedLabels.set(paragraph, wordsIn([first, ...others]));
    const number = numberOfFormula(model);
    const moved = childrenOf(model).filter(
      (one) => number.includes(one) || OF_PLACE.includes(one.localName ?? ""),
    );
    for (const one of exchanged ? moved : number.map((run) => run.cloneNode(true) as Element)) {
      remove(...elementsIn(one, "tab"));
      first.parentNode?.insertBefore(one, first);
    }
    remove(first, ...others);
  }
}
