/* LibreOffice may leave a note or a paragraph out without a word. So a PDF is held against the text that it was made of. */
import type { Element } from "@xmldom/xmldom";
import { hasTextFromTheRight } from "../../../shared/pdf-glyphs/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { hiddenRunsOf } from "../templates/hidden-text.ts";
import { formulaAround, nearest, piecesOf } from "../templates/paragraphs.ts";
import { fieldsIn } from "../word/fields.ts";
import { dropUnmarkedNotes } from "../word/notes.ts";

/** So many letters in a row hardly stand elsewhere by chance. */
const STRETCH = 8;
/** A shorter text is told by too few of them. */
const LEAST_STRETCHES = 8;
/** The words of so many letters hardly stand together elsewhere, even in another order. */
const LETTERS_TOGETHER = 30;
/** A heading in a narrow column takes several, and a paragraph goes on in the next one. */
const LINES_TOGETHER = 4;
const MAX_LISTED = 10;
const MAX_LETTERS = 80;

const PARTS = /^word\/(?:document|footnotes|endnotes)\.xml$/;

const LEFT_OUT =
  "The PDF lacks these texts of the file. Don't hand it over like that: look at its pages, and tell the user, who can print the file in Word.";

/** The texts of its paragraphs, in pieces where a field or a formula stands between: these may look otherwise in print. */
export async function textsToPrint(file: OfficePackage): Promise<string[][]> {
  await dropUnmarkedNotes(file);
  const isHidden = await hiddenRunsOf(file);
  const texts: string[][] = [];
  for (const name of file.names(PARTS)) {
    const part = await file.part(name);
    const ofFields = new Set(fieldsIn(part).flatMap(({ pieces }) => pieces));
    const isPlain = (piece: Element) =>
      !ofFields.has(piece) && !formulaAround(piece) && !isHidden(nearest(piece, ["r"]));
    for (const paragraph of elementsIn(part, "p")) {
      const all = piecesOf(paragraph).map((piece) => (isPlain(piece) ? (piece.textContent ?? "") : "\n"));
      texts.push(all.join("").split("\n"));
    }
  }
  return texts;
}

/** Without the stroke that lengthens an Arabic letter, as in هـ, which a PDF may lack. */
export const lettersOf = (text: string) =>
  text
    .normalize("NFKC")
    // As capitals, ß is SS.
    .toUpperCase()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]|ـ/gu, "");

const stretchesOf = (text: string): string[] => {
  const letters = lettersOf(text);
  return Array.from({ length: Math.max(0, letters.length - STRETCH + 1) }, (_, at) =>
    letters.slice(at, at + STRETCH),
  );
};

export const wordsOf = (text: string) =>
  text
    .split(/[^\p{L}\p{N}]+/u)
    .map(lettersOf)
    .filter(Boolean);

const turned = (word: string) => [...word].reverse().join("");

/**
 * A PDF may have the words of a line in any order, as Arabic ones around a dash. Where they are spread, it has their letters as
 * they look from the left, and the strokes between them as letters of another script.
 */
function standsOnLines(words: readonly string[], lines: readonly string[]): boolean {
  const letters = new Set(words.join(""));
  const shown = lines
    .map((line) => Array.from(line, (one) => (letters.has(one) ? one : "")).join(""))
    .map((_, at, all) => all.slice(at, at + LINES_TOGETHER).join("\n"));
  const linesWith = (word: string, among: readonly string[]) =>
    among.filter((line) => line.includes(word) || line.includes(turned(word)));
  let [found, all] = [0, 0];
  for (const from of words.keys()) {
    let [end, length] = [from, 0];
    for (; end < words.length && length < LETTERS_TOGETHER; end += 1) length += words[end]?.length ?? 0;
    // A shorter text is looked for as a whole.
    if (length < LETTERS_TOGETHER && from > 0) break;
    all += 1;
    const together = words.slice(from, end).sort((one, other) => other.length - one.length);
    if (together.reduce((among, word) => linesWith(word, among), shown).length) found += 1;
  }
  return 2 * found >= all;
}

/** As in Hindi, whose letters a PDF has in another order. */
export const hasMarks = (text: string) => /\p{M}/u.test(text.normalize("NFKC"));

/** The ends of pages cut some stretches of a text that is there. */
export function textLeftOut(pages: readonly string[], texts: readonly (readonly string[])[]): object {
  const printed = new Set(stretchesOf(pages.join("")));
  const lines = pages.flatMap((page) => page.split("\n").map(lettersOf));
  const missing = texts.filter((pieces) => {
    const all = pieces.some(hasMarks) ? [] : pieces.flatMap(stretchesOf);
    return (
      all.length >= LEAST_STRETCHES &&
      2 * all.filter((one) => printed.has(one)).length < all.length &&
      !(pieces.some(hasTextFromTheRight) && standsOnLines(pieces.flatMap(wordsOf), lines))
    );
  });
  const listed = missing.map((pieces) => pieces.join(" … ").trim().slice(0, MAX_LETTERS));
  return missing.length ? { textLeftOut: { texts: shortList(listed, MAX_LISTED), note: LEFT_OUT } } : {};
}
