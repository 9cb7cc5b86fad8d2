import path from "node:path";
import type { Document, Element } from "@xmldom/xmldom";
import { clear, elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { linksOf, targetOf } from "../package-links.ts";
import { childrenOf, nearest } from "../templates/paragraphs.ts";
import { DECK } from "./form.ts";

/**
 * Gives the listed slides this order, in which the `placed` ones have new places, and takes out the others. Answers the words
 * that led to these.
 */
export async function orderSlides(
  file: OfficePackage,
  order: readonly string[],
  placed: ReadonlySet<string>,
): Promise<string[]> {
  const deck = await file.part(DECK);
  const links = elementsIn(await linksOf(file, DECK), "Relationship");
  const [list] = elementsIn(deck, "sldIdLst");
  const entries = new Map(
    (list ? childrenOf(list) : []).map((entry) => {
      const link = links.find((one) => one.getAttribute("Id") === entry.getAttribute("r:id"));
      return [link ? targetOf(DECK, link) : "", entry];
    }),
  );
  const inOrder = order.flatMap((name) => entries.get(name) ?? []);
  const idOf = (entry: Element) => entry.getAttribute("id") ?? "";
  const areNew = new Set(order.filter((name) => placed.has(name)).flatMap((name) => entries.get(name) ?? []));
  keepSections(deck, inOrder.map(idOf), new Set([...areNew].map(idOf)));
  remove(...entries.values());
  for (const entry of inOrder) list?.appendChild(entry);
  const gone = new Set([...entries.keys()].filter((name) => !order.includes(name)));
  return gone.size ? removeLinksTo(file, gone) : [];
}

/** PowerPoint calls a file damaged whose sections name a slide that isn't there. What has a new place joins the slide above it. */
function keepSections(deck: Document, order: readonly string[], placed: ReadonlySet<string>): void {
  const lists = elementsIn(deck, "section").flatMap((section) => elementsIn(section, "sldIdLst"));
  const listOf = new Map(
    lists.flatMap((list) => childrenOf(list).map((entry) => [entry.getAttribute("id") ?? "", list])),
  );
  for (const list of lists) clear(list);
  let [last] = lists;
  for (const id of order) {
    last = (placed.has(id) ? undefined : listOf.get(id)) ?? last;
    if (!last) return;
    const entry = elementLike(last, "sldId");
    entry.setAttribute("id", id);
    last.appendChild(entry);
  }
}

/** Also those of shows that leave some slides out. */
async function removeLinksTo(file: OfficePackage, gone: ReadonlySet<string>): Promise<string[]> {
  const words: string[] = [];
  for (const name of file.names(/\.rels$/)) {
    const part = path.posix.join(path.posix.dirname(name), "..", path.posix.basename(name, ".rels"));
    const links = elementsIn(await file.part(name), "Relationship").filter(
      (link) => /\/slide$/.test(link.getAttribute("Type") ?? "") && gone.has(targetOf(part, link)),
    );
    if (!links.length) continue;
    remove(...links);
    const ids = links.map((link) => link.getAttribute("Id"));
    const ends = elementsIn(await file.part(part), "*").filter((one) =>
      ids.includes(one.getAttribute("r:id")),
    );
    if (!gone.has(part)) words.push(...ends.map(wordsAround));
    remove(...ends);
  }
  return words.filter(Boolean);
}

/** Of the text, or else the box, that leads somewhere. */
function wordsAround(end: Element): string {
  const around = nearest(end, ["r"]) ?? nearest(end, ["sp"]);
  return around
    ? elementsIn(around, "t")
        .map(({ textContent }) => textContent)
        .join("")
    : "";
}
