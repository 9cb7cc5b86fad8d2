/*
 * A program for references knows its citations by their fields and controls. Words that are typed in their place look the
 * same, but the next list of references would lack their work, and nobody could see why.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { childOf, linesOfParagraph, nearest } from "../templates/paragraphs.ts";
import type { Tracking } from "../templates/tracked-changes.ts";
import { isSequence } from "./captions.ts";
import { GONE } from "./clause-numbers.ts";
import {
  controlsAround,
  type Field,
  heldIn,
  isControl,
  isFormula,
  placeOfField,
  startOf,
  textOfField,
} from "./fields.ts";
import { isInFile } from "./marks-in-text.ts";
import { placeNamedBy } from "./places.ts";

const HINT =
  "These were more than their words, such as a citation that a program renews, or a formula. They went, or are only words now. Where one should stay, give it in the new wording exactly as it stood there, apart from others, and a formula as the extracted text shows it, and run it again from the old file.";
const HINT_FOR_TRACKED =
  " A content control can't move in tracked changes: leave its words where they are, or tell the user.";

const HOLDERS = ["fldChar", "fldSimple", "sdt", "oMath"];

/** A control's name says which work is cited there, and a field's instruction does. */
function nameOf(one: Field): string {
  const format = childOf(one.mark, "sdtPr");
  const tag = format && childOf(format, "tag")?.getAttribute("w:val");
  return one.instruction.trim() || `${tag ?? ""}\n${textOfField(one)}`;
}

const LETTERS_AROUND = 4;
const lineOf = (paragraph: Element): string => `\n${linesOfParagraph(paragraph)}\n`;

/** With so many letters on both sides of it, or the ends of its line where it is alone there. */
function textAround(one: Field): string {
  const [paragraph, start] = startOf(one);
  if (!paragraph) return "";
  const [line, words] = [linesOfParagraph(paragraph), textOfField(one)];
  if (line === words) return lineOf(paragraph);
  return line.slice(Math.max(0, start - LETTERS_AROUND), start + words.length + LETTERS_AROUND);
}

const withoutBrackets = (words: string) => words.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, "");

/** To be called before the wording changes, and its answer after that. Captions and references to places are counted anew. */
export function nameFieldsAfter(parts: readonly Document[]) {
  const present = () =>
    parts
      .filter((part) => HOLDERS.some((name) => elementsIn(part, name).length))
      .flatMap((part) => [...elementsIn(part, "p").flatMap(heldIn), ...controlsAround(part)])
      .filter(
        (one) => textOfField(one) && !placeNamedBy(one) && !isSequence(one) && !nearest(one.mark, GONE),
      );
  const before = present().map((one) => ({
    ...{ one, paragraph: startOf(one)[0], name: nameOf(one), words: textOfField(one) },
    ...{ place: placeOfField(one), around: isFormula(one) ? textAround(one) : "" },
  }));
  return (tracking: Tracking | null) => {
    const now = before.length ? present().map(nameOf) : [];
    const gone = before.filter(({ name }) => {
      const index = now.indexOf(name);
      if (index >= 0) now.splice(index, 1);
      return index < 0;
    });
    const text = gone.some(({ around }) => around)
      ? parts.flatMap((part) => elementsIn(part, "p").map(lineOf)).join("")
      : "";
    // What somebody has filled into a control, or corrected in a formula, is theirs.
    const lost = gone.filter(({ one, paragraph, words, around }) => {
      const isLeft =
        paragraph && isInFile(paragraph) && linesOfParagraph(paragraph).includes(withoutBrackets(words));
      // Its letters may have moved with the words around them.
      if (isFormula(one)) return isLeft || text.includes(around);
      return !isControl(one) || isLeft || !isInFile(one.mark) || !elementsIn(one.mark, "t").length;
    });
    if (!lost.length) return {};
    const hint = HINT + (tracking && lost.some(({ one }) => isControl(one)) ? HINT_FOR_TRACKED : "");
    return { fieldsLost: { hint, words: lost.map(({ place }) => place) } };
  };
}
