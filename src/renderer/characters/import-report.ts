import type { CharacterImportPreview } from "../../shared/channels/index.ts";
import { fieldsOf, numberOf } from "../../shared/values/index.ts";

/** How many of a card's fields take part in answers, and how many are only kept. A world book is told of apart. */
export function fieldCountsOf({
  compatibility,
  characterBook,
}: Pick<CharacterImportPreview, "compatibility" | "characterBook">) {
  const counts = fieldsOf(compatibility.counts);
  const countOf = (section: string, ofBook = 0) => Math.max(0, (numberOf(counts[section]) ?? 0) - ofBook);
  return {
    supported: countOf("supported", characterBook?.supportedFields),
    inert: countOf("preservedInert", characterBook?.inertFields),
  };
}

/** Whether importing the card would put a second character of its name beside the one that is there. */
export const makesNamesake = ({ duplicates }: Pick<CharacterImportPreview, "duplicates">): boolean =>
  duplicates.namesake !== null && duplicates.namesake.entityId !== duplicates.exact?.entityId;
