import type { Document, Element } from "@xmldom/xmldom";
import { spellNumber } from "../../../shared/word-numbering/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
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

/** LibreOffice does not count the notes of each section from one, so their numbers are given as text. */
export function countNotesOfSections(text: Document): void {
  const marks = elementsIn(text, "*").filter(({ localName }) =>
    ["sectPr", "footnoteReference"].includes(localName ?? ""),
  );
  const counts = new Map<Element, number>();
  for (const [index, note] of marks.entries()) {
    if (note.localName === "sectPr" || note.getAttribute("w:customMarkFollows")) continue;
    // That of a section stands at the beginning of its last paragraph, or behind the whole text.
    const [ofLast] = elementsIn(nearest(note, ["p"]) ?? note, "sectPr");
    const section = ofLast ?? marks.find((one, place) => place > index && one.localName === "sectPr");
    const [settings] = section ? elementsIn(section, "footnotePr") : [];
    const settingOf = (name: string) => settings && elementsIn(settings, name)[0]?.getAttribute("w:val");
    if (!settings || settingOf("numRestart") !== "eachSect") continue;
    const count = (counts.get(settings) ?? 0) + 1;
    counts.set(settings, count);
    note.setAttribute("w:customMarkFollows", "1");
    const number = elementLike(note, "t", spellNumber(count, settingOf("numFmt") ?? "decimal"));
    note.parentNode?.insertBefore(number, note.nextSibling);
  }
}
