/* Pictures that the row of a table gets by its new wording, or a form by an answer, written as in the text of a new document. */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { isPlainRecord } from "../../../shared/values/index.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { columnsOf } from "../templates/new-rows.ts";
import { namesOfTextParts, nearest } from "../templates/paragraphs.ts";
import { runWith } from "../templates/tracked-changes.ts";
import { type Manuscript, manuscriptOf } from "../text/manuscript.ts";
import { copyLinks, rename } from "./brought-parts.ts";
import { MAIN } from "./clause-numbers.ts";
import {
  exchangePicture,
  markSized,
  narrowTo,
  picturesOf,
  resize,
  sizeLike,
  UNITS_PER_TWIP,
  unmarkSized,
} from "./exchanged-pictures.ts";
import { numberDrawings } from "./form.ts";
import { packed } from "./make-document.ts";
import { picturesIn } from "./pictures.ts";

const ROWS = /^[ \t]*\|.*$/gm;
const PICTURE = /!\[(?:[^[\]\n]|\[[^[\]\n]*\])*\]\((?:[^()\n]|\([^()\n]*\))+\)|<img\b[^>\n]*>/gi;
/** A letter that no text has holds the place of each until the wordings stand in the file. */
const FIRST_PLACE = 0xf_f000;
export const NEW_PICTURE = /[\u{FF000}-\u{FFFFD}]/u;
const PLACES_ALONE = /^[\u{FF000}-\u{FFFFD}\s]+$/u;
/** Of a cell, on both sides. */
const PADDING_TWIPS = 320;

const notInRow = (wording: string) =>
  refusal(
    "PICTURE_IN_WORDING",
    "Nothing was written. Here, a new picture only comes into the row of a table. Elsewhere it is added with make_docx.cjs, between the lines right above and below its place.",
    { wording },
  );

/** All letters to a thousand people have one signature. */
function placeFor(raw: string, pictures: string[]): string {
  if (!pictures.includes(raw)) pictures.push(raw);
  return String.fromCodePoint(FIRST_PLACE + pictures.indexOf(raw));
}

/** The answers with a letter for each picture, which is added to the `pictures`. */
export function partPicturesIn(answers: unknown, pictures: string[]): unknown {
  if (typeof answers === "string") return answers.replace(PICTURE, (raw) => placeFor(raw, pictures));
  if (Array.isArray(answers)) return answers.map((one) => partPicturesIn(one, pictures));
  if (!isPlainRecord(answers)) return answers;
  const entries = Object.entries(answers);
  return Object.fromEntries(entries.map(([name, one]) => [name, partPicturesIn(one, pictures)]));
}

/** The changes with a letter for each picture. What the old wording has too is a text, such as one about Markdown. */
export function partPictures(given: Readonly<Record<string, string>>) {
  const pictures: string[] = [];
  const changes = Object.entries(given).map(([old, text]) => {
    const placeOf = (raw: string) => (old.includes(raw) ? raw : placeFor(raw, pictures));
    const placed = text.replace(ROWS, (row) => row.replace(PICTURE, placeOf));
    if (placed.search(PICTURE) >= 0 && old.search(PICTURE) < 0) throw notInRow(text);
    return [old, placed];
  });
  return { changes: Object.fromEntries(changes) as Record<string, string>, pictures };
}

const unreadable = (pictures: readonly string[]) =>
  refusal("WRONG_FORMAT", 'Nothing was written. A picture is written with its file, as "![](photo.jpg)".', {
    pictures,
  });

export const isNewPicture = (text: string): boolean => PLACES_ALONE.test(text);

/**
 * Their files lie beside `source`, or in `cwd`. `exchanging` has old pictures, each with the letter of the one that takes its place.
 * Answers the signatures and seals among the new ones, and what the agent must know of all.
 */
export async function putPictures(
  file: OfficePackage,
  pictures: readonly string[],
  { source, cwd }: { readonly source: string; readonly cwd: string },
  exchanging: ReadonlyMap<Element, string> = new Map(),
): Promise<{ inks: Element[]; picturesToCheck: Pick<Manuscript["warning"], "picturesChanged"> }> {
  if (!pictures.length) return { inks: [], picturesToCheck: {} };
  const manuscript = await manuscriptOf(pictures.join("\n\n"), source, cwd);
  const made = await OfficePackage.open(await packed(manuscript, ""), "");
  const drawings = elementsIn(await made.part(MAIN), "drawing");
  markSized(await made.part(MAIN), manuscript);
  // Each is found by its place among them.
  if (drawings.length !== pictures.length) throw unreadable(pictures);
  const loaded = picturesOf(manuscript.blocks);
  const inks: Element[] = [];
  for (const name of namesOfTextParts(file)) {
    const part = await file.part(name);
    const old = [...exchanging].filter(([picture]) => picture.ownerDocument === part);
    if (!placeIn(part) && !old.length) continue;
    const links = await copyLinks(file, made, MAIN, name);
    const pictureFor = (letter: string) => {
      const number = (letter.codePointAt(0) ?? 0) - FIRST_PLACE;
      const picture = part.importNode(drawings[number] as Node, true) as Element;
      if (loaded[number]?.isInk) inks.push(picture);
      rename(picture, { styles: new Map(), links });
      return picture;
    };
    for (const [picture, letter] of old) exchangePicture(picture, pictureFor(letter), 0);
    for (let piece = placeIn(part); piece; piece = placeIn(part)) {
      const [place = ""] = NEW_PICTURE.exec(piece.textContent ?? "") ?? [];
      const at = piece.textContent?.indexOf(place) ?? 0;
      const picture = pictureFor(place);
      const run = runWith(piece, at, at + place.length);
      fitIntoColumn(picture, run);
      // A line of a fixed height would cut it off.
      for (const spacing of elementsIn(nearest(run, ["p"]) ?? run, "spacing"))
        if (spacing.getAttribute("w:lineRule") === "exact") spacing.setAttribute("w:lineRule", "atLeast");
      run.replaceChild(picture, elementsIn(run, "t")[0] as Element);
    }
    numberDrawings(part);
    unmarkSized(part);
  }
  const { picturesChanged } = manuscript.warning;
  return { inks, picturesToCheck: picturesChanged ? { picturesChanged } : {} };
}

const placeIn = (part: Document) =>
  elementsIn(part, "t").find(({ textContent }) => NEW_PICTURE.test(textContent ?? ""));

/** As wide as the others there. */
function fitIntoColumn(picture: Element, place: Element): void {
  const [cell, row, table] = ["tc", "tr", "tbl"].map((name) => nearest(place, [name]));
  if (!cell || !row || !table) return;
  const column = columnsOf(row).indexOf(cell);
  const others = elementsIn(table, "tr").map((one) => columnsOf(one)[column]);
  const [other] = others.flatMap((one) => (one ? picturesIn(one) : []));
  if (other) resize(picture, sizeLike(other, picture, Number.POSITIVE_INFINITY));
  const [width] = elementsIn(cell, "tcW");
  narrowTo((Number(width?.getAttribute("w:w")) - PADDING_TWIPS) * UNITS_PER_TWIP, picture);
}
