import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { MAIN } from "./clause-numbers.ts";

export const NOTES = "word/footnotes.xml";

/** Footnotes and endnotes lie in parts of their own, where they stay when the text goes that they belong to. */
export async function dropUnmarkedNotes(file: OfficePackage): Promise<void> {
  if (!file.has(MAIN)) return;
  const document = await file.part(MAIN);
  for (const [name, kind] of [
    [NOTES, "footnote"],
    ["word/endnotes.xml", "endnote"],
  ] as const) {
    if (!file.has(name)) continue;
    const [root] = elementsIn(await file.part(name), `${kind}s`);
    const all = root ? elementsIn(root, kind) : [];
    // Those with a type are the lines above all notes.
    const notes = all.filter((one) => !one.getAttribute("w:type"));
    const marks = elementsIn(document, `${kind}Reference`);
    const idsOf = (some: readonly Element[]) => some.map((one) => one.getAttribute("w:id"));
    if (idsOf(notes).join() === idsOf(marks).join()) continue;
    const byId = new Map(notes.map((one) => [one.getAttribute("w:id"), one]));
    remove(...notes);
    // LibreOffice gives the marks their notes in the order of the file, whatever their numbers say.
    for (const [index, mark] of marks.entries()) {
      const known = byId.get(mark.getAttribute("w:id"));
      const note = known?.parentNode ? (known.cloneNode(true) as Element) : known;
      if (!note) continue;
      const id = String(all.length - notes.length + index + 1);
      for (const one of [mark, note]) one.setAttribute("w:id", id);
      root?.appendChild(note);
    }
  }
}
