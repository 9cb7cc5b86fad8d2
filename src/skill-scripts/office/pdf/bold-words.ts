/*
 * Refuses to change a PDF, and adds to the refusal what plain text would lose: the lines in which
 * bold and other words stand together. Each page is read piece by piece, the name of a piece's
 * font decides whether it is bold, and the pieces are joined until a line ends.
 */
import { readFile } from "node:fs/promises";
import { PASSWORD_TEXT_VARIABLE } from "../../../shared/locked-files/index.ts";
import type { Environment, Refusal } from "../../base/index.ts";
import { refusal } from "../office-call.ts";
import { openPdf } from "./shown-pages.ts";

const MAX_LINES = 100;
const BOLD = /bold|black|heavy/i;

const PDF_STAYS =
  'Nothing was written: a PDF has no paragraphs that could be changed. Make a new file of its text, with the links that stand at its end. "bold" has the lines in which some words are bold, which that text does not show. Colours and the like are lost: tell the user.';

/** For an agent that wants to change, or convert, the text of a PDF. */
export async function pdfStays(file: string, env: Environment): Promise<Refusal> {
  const { document } = await openPdf(await readFile(file), file, env[PASSWORD_TEXT_VARIABLE]);
  try {
    const lines: string[] = [];
    // Stops once there are 101 lines, which is enough to know that "and more" belongs at the end.
    for (let number = 1; number <= document.numPages && lines.length <= MAX_LINES; number += 1) {
      const page = await document.getPage(number);
      // It loads the fonts.
      await page.getOperatorList();
      const { items } = await page.getTextContent();
      let [line, kinds] = ["", new Set<boolean>()];
      for (const item of items) {
        if (!("str" in item)) continue;
        const text = item.str.trim();
        const font = page.commonObjs.has(item.fontName) && page.commonObjs.get(item.fontName);
        // A font that is not loaded has no name here, and counts as not bold.
        const isBold = text !== "" && BOLD.test(font?.name);
        if (text) kinds.add(isBold);
        // The replacement is a function because a string would have its $ signs read as patterns.
        // Spaces around the text stay outside the asterisks.
        line += isBold ? item.str.replace(text, () => `**${text}**`) : item.str;
        if (!item.hasEOL && item !== items.at(-1)) continue;
        // A line that is bold throughout, such as a heading, is left out.
        if (kinds.size > 1) lines.push(line.trim());
        [line, kinds] = ["", new Set()];
      }
      page.cleanup();
    }
    // How many there are further on, nobody has looked.
    const bold = lines.length > MAX_LINES ? [...lines.slice(0, MAX_LINES), "and more"] : lines;
    return refusal("WRONG_FORMAT", PDF_STAYS, bold.length ? { bold } : {});
  } finally {
    await document.destroy();
  }
}
