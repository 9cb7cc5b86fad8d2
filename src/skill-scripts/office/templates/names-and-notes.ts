/* The names in a chart and the notes on a workbook's cells stand in no paragraphs. While phrases are replaced, they do. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, OfficePackage, remove } from "../office-package.ts";
import { linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { followHeaders } from "../sheets/table-headers.ts";
import { childrenOf, nearest, paragraphsIn, piecesOf, textOfParagraph, textPartsOf } from "./paragraphs.ts";

const CHARTS = /^(?:ppt|word)\/charts\/chart\w*\.xml$/;
/**
 * Fits names such as xl/comments1.xml as well as files in a folder of either name.
 */
const NOTES = /^xl\/(?:comments|threadedComments)\/?[\w.-]*\.xml$/;
/**
 * A v element inside one of these holds a name. One without any of them around it, such as a
 * number of a series, is left alone.
 */
const NAMES = ["strCache", "strLit", "multiLvlStrCache", "tx"];

/** Answers their paragraphs, with those of the charts' titles, and how to close them again. */
export async function openNamesAndNotes(file: OfficePackage) {
  const [paragraphs, closing]: [Element[], (() => Promise<void> | void)[]] = [[], []];
  for (const name of file.names(NOTES))
    for (const note of elementsIn(await file.part(name), "text")) {
      // An si is how a workbook holds a shared string, either as plain text or as runs, so the
      // note can be handled like the text of a cell.
      const paragraph = elementLike(note, "si");
      const isPlain = !childrenOf(note).length;
      const text = note.textContent ?? "";
      if (isPlain) paragraph.appendChild(elementLike(note, "t", text));
      // The text was read above, so a plain note can drop its own here. Otherwise it would stand
      // there twice, once bare and once in the new element.
      move(note, isPlain ? null : paragraph);
      note.appendChild(paragraph);
      paragraphs.push(paragraph);
      // Undoes the wrapping. Runs go back as they are and keep their fonts, while a plain note
      // gets its text as one string again.
      closing.push(() => {
        note.removeChild(paragraph);
        if (!isPlain) return move(paragraph, note);
        note.textContent = textOfParagraph(paragraph);
        // The people named in it are found by their places.
        if (note.textContent !== text) remove(...elementsIn(note.parentNode as Element, "mentions"));
      });
    }
  for (const name of file.names(CHARTS)) {
    const part = await file.part(name);
    // Taken before the swap below, so these are the paragraphs that the chart has by itself.
    paragraphs.push(...paragraphsIn(part));
    const names = elementsIn(part, "v")
      .filter((one) => nearest(one, NAMES))
      .map((value) => {
        const paragraph = elementLike(value, "p");
        paragraph.appendChild(elementLike(value, "t", value.textContent ?? ""));
        // The v element leaves the tree but is kept with its old text, which tells on closing
        // whether the name has changed.
        value.parentNode?.replaceChild(paragraph, value);
        paragraphs.push(paragraph);
        return { value, paragraph };
      });
    closing.push(async () => {
      const renamed = new Map<string, string>();
      for (const { value, paragraph } of names) {
        const [old, fresh] = [value.textContent ?? "", textOfParagraph(paragraph)];
        // Only changed names count, and without any the workbook behind the chart isn't opened. An
        // old name that occurs several times has one entry, the last one read.
        if (fresh !== old) renamed.set(old, fresh);
        value.textContent = fresh;
        paragraph.parentNode?.replaceChild(value, paragraph);
      }
      if (renamed.size) await renameInTable(file, name, renamed);
    });
  }
  const close = async () => {
    for (const one of closing) await one();
  };
  return { paragraphs, close };
}

/** A workbook's charts note the names that their cells had, which Excel reads anew. */
export async function followCells(
  workbook: OfficePackage,
  changes: Iterable<readonly [old: string, fresh: string]>,
): Promise<void> {
  // Made once, since an iterable may be used up after one pass, while the names of each chart are
  // looked up in it.
  const renamed = new Map(changes);
  for (const name of workbook.names(/^xl\/charts\/chart\w*\.xml$/))
    for (const one of elementsIn(await workbook.part(name), "v"))
      if (nearest(one, NAMES)) one.textContent = renamed.get(one.textContent ?? "") ?? one.textContent;
}

function move(from: Element, to: Element | null): void {
  // Goes over a copy, because childNodes changes with each child removed and every second one
  // would be skipped.
  for (const child of [...from.childNodes]) {
    from.removeChild(child);
    to?.appendChild(child);
  }
}

/** From which PowerPoint draws the chart anew when somebody changes it there. */
async function renameInTable(
  file: OfficePackage,
  chart: string,
  renamed: ReadonlyMap<string, string>,
): Promise<void> {
  // A chart without a part for its links has no workbook to follow, so nothing happens.
  const links = file.has(linksPartOf(chart)) ? elementsIn(await linksOf(file, chart), "Relationship") : [];
  for (const part of links.map((link) => targetOf(chart, link)).filter((one) => /\.xlsx$/i.test(one))) {
    if (!file.has(part)) continue;
    const table = await OfficePackage.open(await file.bytes(part), part);
    for (const cell of (await textPartsOf(table)).flatMap(paragraphsIn)) {
      // The whole text of a cell has to be an old name: with "Unfälle" renamed, a cell "Unfälle 2"
      // stays as it is.
      const fresh = renamed.get(textOfParagraph(cell));
      if (fresh === undefined) continue;
      // The first piece takes the whole new name and the others are emptied, so a cell of several
      // runs doesn't repeat it.
      for (const [index, piece] of piecesOf(cell).entries()) piece.textContent = index ? "" : fresh;
    }
    await followHeaders(table);
    // Goes back under the same name, so the chart's link still leads to it.
    file.write(part, await table.save());
  }
}
