/* Footnotes that a new wording brings along, written as in the text of a new document. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, OfficePackage, remove } from "../office-package.ts";
import { linesOfParagraph, textPartsOf } from "../templates/paragraphs.ts";
import { runWith } from "../templates/tracked-changes.ts";
import { manuscriptOf } from "../text/manuscript.ts";
import { takeNotes } from "./brought-parts.ts";
import { MAIN } from "./clause-numbers.ts";
import { fittedTo } from "./fitted-text.ts";
import { packed } from "./make-document.ts";
import { letterFor, placeWithoutNotes } from "./named-notes.ts";

const NOTE = /\n*^\[\^([^\]\s]+)\]:[ \t]*(.+)$/gm;
const MARK = /\[\^([^\]\s]+)\]/g;
/** A letter that no text has, nor a font of icons, holds the place of each until the words stand there. */
const FIRST_PLACE = 0x10_f000;
const PLACE = /[\u{10F000}-\u{10FFFD}]/u;

/** As the extracted text shows them, where they are no words of the file. */
const MARK_OF_FILE = /\[\^e?\d+\]/g;
const MARK_BEFORE_NOTE = /^\[\^e?\d+\]:[ \t]*/;

const marksIn = (text: string): readonly string[] => text.match(MARK_OF_FILE) ?? [];
export const hasMarkOfNote = (phrase: string): boolean => marksIn(phrase).length > 0;

/** Phrases may be copied with the marks of their notes. Where the words stand in several places, these mean one of them. */
export function withoutMarksOfNotes(
  given: Readonly<Record<string, string>>,
  paragraphs: readonly Element[],
): Readonly<Record<string, string>> {
  if (!Object.keys(given).some(hasMarkOfNote)) return given;
  const text = paragraphs.map(linesOfParagraph).join("\n");
  const bareOf = (phrase: string) => phrase.replace(MARK_BEFORE_NOTE, "").replace(MARK_OF_FILE, "");
  const all = Object.keys(given).map(bareOf);
  const isClear = (phrase: string, bare: string) =>
    bare !== "" &&
    !text.includes(phrase) &&
    text.split(bare).length <= 2 &&
    all.filter((one) => one === bare).length === 1;
  // Such a note is to go, which is done by its own text.
  const isToLoseNote = (phrase: string, fresh: string) =>
    bareOf(fresh) === bareOf(phrase) && marksIn(phrase).some((mark) => !fresh.includes(mark));
  return Object.fromEntries(
    Object.entries(given).map(([phrase, fresh]) => {
      const bare = bareOf(phrase);
      if (bare === phrase || !isClear(phrase, bare) || isToLoseNote(phrase, fresh)) return [phrase, fresh];
      const [before = ""] = MARK_BEFORE_NOTE.exec(phrase) ?? [];
      return [bare, fresh === phrase ? bare : fresh.slice(fresh.startsWith(before) ? before.length : 0)];
    }),
  );
}

/** The new wordings without their notes. */
export function partNotes(given: Readonly<Record<string, string>>) {
  const notes: string[] = [];
  const wordings = Object.entries(given).map(([phrase, text]) => {
    const own = new Map([...text.matchAll(NOTE)].map(([, label = "", note = ""]) => [label, note]));
    const bare = text.replace(NOTE, "");
    const words = text.replace(NOTE, (all, label) => (bare.includes(`[^${label}]`) ? "" : all));
    const marked = words.replace(MARK, (mark, label) => {
      const note = own.get(label);
      if (note) return String.fromCodePoint(FIRST_PLACE + notes.push(note) - 1);
      // The text itself may have such signs.
      return phrase.includes(mark) ? mark : letterFor(mark);
    });
    return [phrase, marked];
  });
  return { changes: Object.fromEntries(wordings) as Record<string, string>, notes };
}

/** To be called when the wordings stand in the file. */
export async function putNotes(file: OfficePackage, notes: readonly string[]): Promise<void> {
  if (!notes.length) return;
  const marks = notes.map((_, index) => `[^${index}]`);
  const text = [marks.join(" "), ...notes.map((note, index) => `${marks[index]}: ${note}`)].join("\n\n");
  const manuscript = await fittedTo(file, await manuscriptOf(text, "", ""));
  const runs = await takeNotes(file, await OfficePackage.open(await packed(manuscript, ""), ""));
  for (const part of await textPartsOf(file)) {
    const isMain = part === (await file.part(MAIN));
    for (let piece = placeIn(part); piece; piece = placeIn(part)) {
      if (!isMain) throw placeWithoutNotes(piece.textContent?.replace(PLACE, "") ?? "");
      const [place = ""] = PLACE.exec(piece.textContent ?? "") ?? [];
      const at = piece.textContent?.indexOf(place) ?? 0;
      const mark = runs[(place.codePointAt(0) ?? 0) - FIRST_PLACE]?.cloneNode(true);
      const run = runWith(piece, at, at + place.length);
      if (mark) run.parentNode?.insertBefore(mark, run);
      remove(run);
    }
  }
}

const placeIn = (part: Document) =>
  elementsIn(part, "t").find(({ textContent }) => PLACE.test(textContent ?? ""));
