/*
 * Two clauses also change places where each is given the words of the other. So a paragraph is known by its words, and by
 * its place only where they are new.
 */
import type { Element } from "@xmldom/xmldom";
import { wordsBehindNumber } from "./clause-rows.ts";
import type { Line } from "./numbers-in-lines.ts";

type Texts = ReadonlyMap<Element, Line>;

/** Those that no two share, since a "Same as above" may be anyone's. */
function onlyOnes(all: Texts): Map<string, Element> {
  const owners = new Map<string, Element | null>();
  for (const [paragraph, { shown }] of all) {
    const words = wordsBehindNumber(shown);
    if (words) owners.set(words, owners.has(words) ? null : paragraph);
  }
  return new Map([...owners].flatMap(([words, owner]) => (owner ? [[words, owner] as const] : [])));
}

/** Which paragraph `before` the change each is whose words have moved, and a new one for each whose own have left it. */
export function movedWords(before: Texts, now: Texts): Map<Element, Element> {
  const owners = onlyOnes(now);
  const moved = new Map<Element, Element>();
  for (const [words, paragraph] of onlyOnes(before)) {
    const place = owners.get(words);
    if (place && place !== paragraph) moved.set(place, paragraph);
  }
  for (const paragraph of [...moved.values()])
    if (now.has(paragraph) && !moved.has(paragraph))
      moved.set(paragraph, paragraph.cloneNode(false) as Element);
  return moved;
}
