import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { clauseNumbersIn, MAIN } from "../word/clause-numbers.ts";
import { dropUnmarkedNotes } from "../word/notes.ts";
import { countPagesFrom, keepLow } from "../word/turned-pages.ts";
import { numberIn } from "./clauses.ts";
import { childrenOf } from "./paragraphs.ts";

/** The text once for each record, each as a section of its own: letterhead, page numbers and clauses begin anew. */
export async function repeatBody(
  file: OfficePackage,
  count: number,
  fill: (body: Element, index: number) => Promise<void>,
): Promise<void> {
  const [body] = elementsIn(await file.part(MAIN), "body");
  if (!body) return;
  const original = body.cloneNode(true) as Element;
  const copies: Element[][] = [];
  for (let index = 0; index < count; index += 1) {
    // Each stands alone while it is filled, so that its references are counted as in a file of its own.
    remove(...childrenOf(body));
    for (const block of childrenOf(original.cloneNode(true) as Element)) body.appendChild(block);
    await fill(body, index);
    if (index) {
      await countFromStart(file);
      renamePlaces([body], index);
    }
    const [section] = elementsIn(body, "sectPr");
    if (section) {
      countPagesFrom("1", section);
      numberNotesFromOne(section);
    }
    if (index < count - 1) endSection(body);
    copies.push(childrenOf(body));
  }
  remove(...childrenOf(body));
  for (const block of copies.flat()) body.appendChild(block);
  // Each mark has a note of its own.
  await dropUnmarkedNotes(file);
}

/** Gives the clauses of the text lists of their own, which don't count on from those of the text before. */
export async function countFromStart(
  file: OfficePackage,
  goingOn: ReadonlySet<string> = new Set(),
): Promise<void> {
  const clauses = [...(await clauseNumbersIn(file))].filter(
    ([, { path, list }]) => path.length > 0 && !goingOn.has(list),
  );
  if (!clauses.length) return;
  const numbering = await file.part("word/numbering.xml");
  const lists = elementsIn(numbering, "num");
  const idOf = (one: Element, name: string) => one.getAttribute(`w:${name}`) ?? "";
  let last = Math.max(...lists.map((list) => Number(idOf(list, "numId")) || 0));
  const fresh = new Map<string, string>();
  const begun = new Set<string | null>();
  for (const [paragraph, { list: id, level }] of clauses) {
    const list = lists.find((one) => idOf(one, "numId") === id);
    if (list && !fresh.has(id)) {
      last += 1;
      fresh.set(id, String(last));
      const kind = elementsIn(list, "abstractNumId")[0]?.getAttribute("w:val") ?? null;
      // A list may go on in another one of its kind, as LibreOffice writes it.
      const copy = begun.has(kind) ? (list.cloneNode(true) as Element) : restarted(list);
      begun.add(kind);
      copy.setAttribute("w:numId", String(last));
      list.parentNode?.insertBefore(copy, lists.at(-1)?.nextSibling ?? null);
    }
    numberIn(paragraph, { list: fresh.get(id) ?? id, level });
  }
}

function restarted(list: Element): Element {
  const copy = list.cloneNode(true) as Element;
  const kindId = elementsIn(list, "abstractNumId")[0]?.getAttribute("w:val");
  const kinds = elementsIn(list.ownerDocument as Document, "abstractNum");
  const kind = kinds.find((one) => one.getAttribute("w:abstractNumId") === kindId);
  for (const level of kind ? elementsIn(kind, "lvl") : []) {
    const number = level.getAttribute("w:ilvl") ?? "";
    const own = elementsIn(copy, "lvlOverride").find((one) => one.getAttribute("w:ilvl") === number);
    if (own && elementsIn(own, "startOverride").length) continue;
    const override = own ?? (copy.appendChild(elementLike(list, "lvlOverride")) as Element);
    override.setAttribute("w:ilvl", number);
    const start = elementLike(list, "startOverride");
    start.setAttribute("w:val", elementsIn(own ?? level, "start")[0]?.getAttribute("w:val") ?? "1");
    override.insertBefore(start, override.firstChild);
  }
  return copy;
}

/** Word knows no longer ones. */
const MAX_NAME = 40;

/** Names of places in the text may stand once only. What leads to them goes along. */
export function renamePlaces(parts: readonly (Document | Element)[], index: number): void {
  const names = new Map<string, string>();
  const all = (name: string) => parts.flatMap((part) => elementsIn(part, name));
  for (const mark of ["bookmarkStart", "bookmarkEnd"].flatMap(all)) {
    mark.setAttribute("w:id", String((Number(mark.getAttribute("w:id")) || 0) + index * 10_000));
    const name = mark.getAttribute("w:name");
    const end = `_${index + 1}`;
    if (name) names.set(name, name.slice(0, MAX_NAME - end.length) + end);
    if (name) mark.setAttribute("w:name", names.get(name) ?? name);
  }
  const renamed = (text: string | null) =>
    (text ?? "").replace(/[^\s"]+/g, (word) => names.get(word) ?? word);
  for (const text of ["instrText", "delInstrText"].flatMap(all)) text.textContent = renamed(text.textContent);
  for (const [element, attribute] of [
    ["fldSimple", "w:instr"],
    ["hyperlink", "w:anchor"],
  ] as const)
    for (const one of all(element))
      if (one.hasAttribute(attribute)) one.setAttribute(attribute, renamed(one.getAttribute(attribute)));
}

export function numberNotesFromOne(section: Element): void {
  const restart = elementLike(section, "numRestart");
  restart.setAttribute("w:val", "eachSect");
  const isBefore = ({ localName }: Element) => /^(?:header|footer)Reference$/.test(localName ?? "");
  const children = childrenOf(section);
  const notes =
    children.find(({ localName }) => localName === "footnotePr") ??
    (section.insertBefore(
      elementLike(section, "footnotePr"),
      children.find((one) => !isBefore(one)) ?? null,
    ) as Element);
  remove(...elementsIn(notes, "numRestart"));
  notes.appendChild(restart);
}

/** The last section stands behind the text; the others stand in their last paragraph. */
export function endSection(body: Element): void {
  const section = childrenOf(body).at(-1);
  if (section?.localName !== "sectPr") return;
  remove(section, ...childrenOf(section).filter(({ localName }) => localName === "type"));
  const [last, above] = childrenOf(body).reverse();
  // LibreOffice puts what floats at the foot of a page right below the text where the line that it belongs to ends a section.
  const isOfFloating = above?.localName === "tbl" && elementsIn(above, "tblpPr").length > 0;
  if (last?.localName !== "p" || elementsIn(last, "sectPr").length || isOfFloating) {
    const end = body.appendChild(elementLike(section, "p")) as Element;
    keepLow(end).appendChild(section);
    // Below an empty line of its own, it forgets how far the next title is set in. What is seen there may begin a page.
    const run = end.appendChild(elementLike(section, "r"));
    run.appendChild(elementLike(section, "rPr")).appendChild(elementLike(section, "vanish"));
    run.appendChild(elementLike(section, "tab"));
    return;
  }
  const format =
    childrenOf(last).find(({ localName }) => localName === "pPr") ??
    (last.insertBefore(elementLike(section, "pPr"), last.firstChild) as Element);
  format.appendChild(section);
}
