import type { Document, Element, Node } from "@xmldom/xmldom";
import { spellNumber } from "../../../shared/word-numbering/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, linksOf } from "../package-links.ts";
import { COMMENT_MARKS, COMMENTS } from "../templates/final-text.ts";
import { childOf, nearest, textPartsOf } from "../templates/paragraphs.ts";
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
    const numbers = idsOf(notes).map(Number);
    const isCounted = numbers.every((number, index) => number > (numbers[index - 1] ?? -1));
    if (isCounted && idsOf(notes).join() === idsOf(marks).join()) continue;
    const byId = new Map(notes.map((one) => [one.getAttribute("w:id"), one]));
    remove(...notes);
    // LibreOffice gives the first mark the note with the lowest number, and so on, whichever it names.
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

/** LibreOffice shows the text of another note where a comment has the number of one. */
export async function tellCommentsFromNotes(file: OfficePackage): Promise<void> {
  if (!file.has(COMMENTS)) return;
  const parts = [...(await textPartsOf(file)), await file.part(COMMENTS)];
  const all = (...names: string[]) =>
    parts.flatMap((part) => names.flatMap((name) => elementsIn(part, name)));
  const numberOf = (one: Element) => Number(one.getAttribute("w:id"));
  const most = Math.max(0, ...all("footnote", "endnote").map(numberOf));
  for (const one of all("comment", ...COMMENT_MARKS)) one.setAttribute("w:id", `${most + 1 + numberOf(one)}`);
}

const ENDNOTES = "word/endnotes.xml";

export const hasEndnotesAlone = (text: Document) =>
  elementsIn(text, "endnoteReference").length > 0 && !elementsIn(text, "footnoteReference").length;

/** The only footnote among endnotes would have a number of its own. `runs` have the marks of new ones. */
export async function makeEndnotes(file: OfficePackage, runs: readonly Element[]): Promise<void> {
  const [notes, endnotes] = [await file.part(NOTES), await file.part(ENDNOTES)];
  const [known] = elementsIn(await file.part(MAIN), "endnoteReference");
  const model = elementsIn(endnotes, "endnote").findLast((one) => !one.getAttribute("w:type"));
  if (!known || !model) return;
  const links = new Map(
    elementsIn(await linksOf(file, NOTES), "Relationship").map((one) => [one.getAttribute("Id"), one]),
  );
  for (const mark of runs.flatMap((run) => elementsIn(run, "footnoteReference"))) {
    const id = mark.getAttribute("w:id");
    const note = elementsIn(notes, "footnote").find((one) => one.getAttribute("w:id") === id);
    if (!note) continue;
    const taken = elementsIn(endnotes, "endnote").map((one) => Number(one.getAttribute("w:id")) || 0);
    const [fresh, reference] = [elementLike(model, "endnote"), elementLike(mark, "endnoteReference")];
    for (const one of [fresh, reference]) one.setAttribute("w:id", String(Math.max(...taken) + 1));
    for (const node of [...note.childNodes]) fresh.appendChild(endnotes.importNode(node as Node, true));
    for (const paragraph of elementsIn(fresh, "p")) copyFormat(elementsIn(model, "p")[0], paragraph, "pPr");
    for (const one of elementsIn(fresh, "footnoteRef")) {
      copyFormat(elementsIn(model, "endnoteRef")[0]?.parentNode, one.parentNode, "rPr");
      one.parentNode?.replaceChild(elementLike(one, "endnoteRef"), one);
    }
    for (const one of elementsIn(fresh, "hyperlink")) {
      const link = links.get(one.getAttribute("r:id"));
      const [type, target] = ["Type", "Target"].map((name) => link?.getAttribute(name) ?? "");
      const isOutside = link?.getAttribute("TargetMode") === "External";
      if (type && target)
        one.setAttribute("r:id", await addLink(file, ENDNOTES, { type, target, isOutside }));
    }
    model.parentNode?.appendChild(fresh);
    copyFormat(known.parentNode, mark.parentNode, "rPr");
    mark.parentNode?.replaceChild(reference, mark);
    remove(note);
  }
}

function copyFormat(from: Node | null | undefined, to: Node | null, name: "pPr" | "rPr"): void {
  if (!to) return;
  const [format, own] = [from, to].map((one) => one && childOf(one as Element, name));
  if (own) to.removeChild(own);
  if (format) to.insertBefore(format.cloneNode(true), to.firstChild);
}

/** No reader would see a comment without a place, and its text would leave with the file. */
export async function dropComments(file: OfficePackage, comments: readonly Element[]): Promise<void> {
  const paragraphs = comments.flatMap((one) => elementsIn(one, "p"));
  const numbers = new Set(paragraphs.map((one) => one.getAttribute("w14:paraId")).filter(Boolean));
  const isOfThem = (entry: Element) =>
    ["w15", "w16cid"].some((prefix) => numbers.has(entry.getAttribute(`${prefix}:paraId`)));
  remove(...comments);
  for (const name of file.names(/^word\/comments(?:Extended|Ids)\.xml$/)) {
    const part = await file.part(name);
    remove(...["commentEx", "commentId"].flatMap((kind) => elementsIn(part, kind)).filter(isOfThem));
  }
}

/** LibreOffice does not count the notes of some sections from one, so all numbers are given as text. */
export function countNotesOfSections(text: Document): void {
  const marks = elementsIn(text, "*").filter(({ localName }) =>
    ["sectPr", "footnoteReference"].includes(localName ?? ""),
  );
  let [count, last]: [number, Element | undefined] = [0, undefined];
  for (const [index, note] of marks.entries()) {
    if (note.localName === "sectPr" || note.getAttribute("w:customMarkFollows")) continue;
    // That of a section stands at the beginning of its last paragraph, or behind the whole text.
    const [ofLast] = elementsIn(nearest(note, ["p"]) ?? note, "sectPr");
    const section = ofLast ?? marks.find((one, place) => place > index && one.localName === "sectPr");
    const [settings] = section ? elementsIn(section, "footnotePr") : [];
    const settingOf = (name: string) => settings && elementsIn(settings, name)[0]?.getAttribute("w:val");
    if (section !== last && settingOf("numRestart") === "eachSect") count = 0;
    last = section;
    count += 1;
    note.setAttribute("w:customMarkFollows", "1");
    const number = elementLike(note, "t", spellNumber(count, settingOf("numFmt") ?? "decimal"));
    note.parentNode?.insertBefore(number, note.nextSibling);
  }
}

/** LibreOffice prints a mark such as "12" or "**" a second time behind itself, unless each of its signs stands alone. */
export function partMarksOfNotes(text: Document): void {
  for (const mark of elementsIn(text, "*").filter((one) => one.getAttribute("w:customMarkFollows"))) {
    const signs = mark.nextSibling as Element | null;
    if (signs?.localName !== "t") continue;
    for (const sign of signs.textContent ?? "")
      mark.parentNode?.insertBefore(elementLike(signs, "t", sign), signs);
    remove(signs);
  }
}
