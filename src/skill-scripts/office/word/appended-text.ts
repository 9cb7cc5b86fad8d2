/* The whole text of another file behind that of a document, with all that it names outside of itself. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, copyPart, linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { countFromStart, endSection, numberNotesFromOne, renamePlaces } from "../templates/records.ts";
import { bodyOf, childrenOf, MAIN, styleOf } from "./blocks.ts";
import { keepAsPaper, keepLeftPages } from "./bound-papers.ts";
import { copyNotes, copyNumbering, mapStyles, rename } from "./brought-parts.ts";
import { headingsOf } from "./captions.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { countPagesFrom } from "./turned-pages.ts";

const OF_LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

/** What says "see note 7" means the seventh of its own chapter. */
export function beginNotes(text: Document): Element | undefined {
  const [section] = elementsIn(text, "sectPr");
  if (section) numberNotesFromOne(section);
  return section;
}

/** "See Figure 2" means that of its own chapter, too. */
function beginCaptions(text: Document): void {
  const begun = new Set<string>();
  for (const one of ["fldSimple", "instrText"].flatMap((name) => elementsIn(text, name))) {
    const instruction = one.getAttribute("w:instr") ?? one.textContent ?? "";
    const [, name = ""] = /^\s*SEQ\s+(\S+)/i.exec(instruction) ?? [];
    if (!name || begun.has(name)) continue;
    begun.add(name);
    if (/\\[rs]\b/i.test(instruction)) continue;
    const anew = `${instruction.trimEnd()} \\r 1 `;
    if (one.localName === "fldSimple") one.setAttribute("w:instr", anew);
    else one.textContent = anew;
  }
}

/**
 * So does "see point 2", also where the list belongs to a style, which the book has once. Headings are numbered through the
 * book, with what stands in their list.
 */
async function beginLists(file: OfficePackage): Promise<void> {
  const headings = await headingsOf(file);
  const numbers = [...(await clauseNumbersIn(file))];
  const ofHeadings = numbers.filter(([paragraph]) => headings.has(styleOf(paragraph)));
  await countFromStart(file, new Set(ofHeadings.map(([, { list }]) => list)));
}

/** As a section of its own, which counts from the start, and in its own look unless that `isOfBook`. Answers its blocks. */
export async function append(
  book: OfficePackage,
  file: OfficePackage,
  index: number,
  isOfBook = false,
): Promise<Element[]> {
  if (!isOfBook) {
    await keepLeftPages(book, file);
    await keepAsPaper(book, file);
  }
  const [document, text] = [await book.part(MAIN), await file.part(MAIN)];
  const section = beginNotes(text);
  if (section) {
    remove(...childrenOf(section).filter(({ localName }) => localName === "type"));
    countPagesFrom("", section);
  }
  const notesIn = ["word/footnotes.xml", "word/endnotes.xml"].filter((name) => file.has(name));
  beginCaptions(text);
  await beginLists(file);
  renamePlaces([text, ...(await Promise.all(notesIn.map((name) => file.part(name))))], index);
  const numbers = await copyNumbering(book, file);
  const renameIn = (part: Document, ids: Partial<Parameters<typeof rename>[1]>) =>
    part.documentElement && rename(part.documentElement, { styles: new Map(), links: new Map(), ...ids });
  renameIn(await file.part("word/styles.xml"), { numbers });
  const styles = await mapStyles(book, file);
  for (const head of await bringParts(book, file)) renameIn(await book.part(head), { styles });
  const notes = await copyNotes(book, file, styles);
  const endnotes = await copyNotes(book, file, styles, "endnote");
  renameIn(text, { styles, numbers, notes, endnotes });
  // No two paragraphs may have the same.
  for (const paragraph of elementsIn(text, "p")) paragraph.removeAttribute("w14:paraId");
  const body = bodyOf(document);
  endSection(body);
  return childrenOf(bodyOf(text)).map(
    (block) => body.appendChild(document.importNode(block as Node, true)) as Element,
  );
}

/** The pictures, charts and the like that the text names, and its headers and footers, of which it answers the names. */
async function bringParts(book: OfficePackage, file: OfficePackage): Promise<string[]> {
  const links = new Map(
    elementsIn(await linksOf(file, MAIN), "Relationship").map((link) => [link.getAttribute("Id"), link]),
  );
  const ids = new Map<string, string>();
  const heads: string[] = [];
  for (const one of elementsIn(await file.part(MAIN), "*"))
    for (const { namespaceURI, name, value } of [...one.attributes]) {
      const link = namespaceURI === OF_LINKS && links.get(value);
      if (!link) continue;
      if (!ids.has(value)) {
        const type = link.getAttribute("Type") ?? "";
        const own = await bring(book, file, { part: MAIN, link });
        if (/\/(?:header|footer)$/.test(type)) heads.push(own.slice(1));
        const isOutside = link.getAttribute("TargetMode") === "External";
        ids.set(value, await addLink(book, MAIN, { type, target: own, isOutside }));
      }
      one.setAttributeNS(OF_LINKS, name, ids.get(value) ?? value);
    }
  return heads;
}

/** With all that it needs in turn, such as the figures behind a chart. Answers where the link leads then. */
async function bring(
  book: OfficePackage,
  file: OfficePackage,
  { part, link }: { readonly part: string; readonly link: Element },
): Promise<string> {
  const name = targetOf(part, link);
  if (link.getAttribute("TargetMode") === "External" || !file.has(name))
    return link.getAttribute("Target") ?? "";
  const own = await copyPart(book, name, { from: file });
  if (file.has(linksPartOf(name))) {
    book.write(linksPartOf(own), await file.bytes(linksPartOf(name)));
    for (const one of elementsIn(await linksOf(book, own), "Relationship"))
      one.setAttribute("Target", await bring(book, file, { part: name, link: one }));
  }
  return `/${own}`;
}
