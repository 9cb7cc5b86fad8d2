/*
 * Hand-written PDFs name a font without holding it, and the commands that render and edit must
 * still show their letters. One file holds letters that a machine's typefaces have, the other also
 * a code point without a character. The first must give three different pictures and no warning,
 * the second a warning that names the sign, whichever command ran.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { renderDocument } from "../render-document.ts";
import { editPdf } from "./edit-pdf.ts";

const SIZE = 40;
/**
 * Unicode assigns no character to this code point, so a typeface is not expected to have a shape
 * for it.
 */
const NO_SIGN = "\u0378";

/** One line in a typeface that the file does not hold. */
function pdfWithoutFont(text: string): string {
  // Four hex digits for each sign, so "a" becomes 0061. Only the first UTF-16 unit is read, so
  // signs beyond U+FFFF do not fit here.
  const codes = [...text].map((sign) => sign.charCodeAt(0).toString(16).padStart(4, "0"));
  const shown = `BT /F ${SIZE} Tf 0 10 Td <${codes.join("")}> Tj ET`;
  // Maps each code to itself, which tells a reader what letters the codes mean, as the font itself
  // cannot.
  const texts = `begincmap 1 begincodespacerange <0000> <ffff> endcodespacerange ${codes.length} beginbfchar ${codes.map((code) => `<${code}> <${code}>`).join(" ")} endbfchar endcmap`;
  const font = "/Type/Font/BaseFont/Unknown";
  // The place in this list gives the object its number, so the references hold only in this order:
  // 4 is the content, 5 the map to Unicode, 6 the font.
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 ${SIZE * text.length} ${SIZE}]/Contents 4 0 R/Resources<</Font<</F 6 0 R>>>>>>`,
    ...[shown, texts].map((content) => `<</Length ${content.length}>> stream\n${content}\nendstream`),
    `<<${font}/Subtype/Type0/Encoding/Identity-H/ToUnicode 5 0 R/DescendantFonts[7 0 R]>>`,
    `<<${font}/Subtype/CIDFontType2/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/DW 1000/FontDescriptor 8 0 R>>`,
    "<</Type/FontDescriptor/FontName/Unknown/Flags 4/FontBBox[0 0 1000 1000]/Ascent 800/Descent -200>>",
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join("");
  return `%PDF-1.4\n${body}trailer <</Root 1 0 R>>`;
}

test("a page whose font is not in its file is drawn with the machine's, and what none of them has is named", async () => {
  const cwd = scratchFolder();
  const run = async (command: typeof renderDocument, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args, env: process.env })).stdout);
  writeFileSync(path.join(cwd, "whole.pdf"), pdfWithoutFont("abc"));
  writeFileSync(path.join(cwd, "boxes.pdf"), pdfWithoutFont(`ab${NO_SIGN}`));
  const whole = await run(renderDocument, "whole.pdf");
  expect(whole).not.toHaveProperty("lettersToCheck");
  const picture = sharp(whole.images[0]);
  const { width, height } = await picture.metadata();
  // Each letter is as wide as SIZE, so a third of the picture holds one. The width must divide by
  // three, since sharp cuts at whole pixels only.
  const signs = [0, 1, 2].map((place) =>
    picture
      .clone()
      .extract({ left: (place * width) / 3, top: 0, width: width / 3, height })
      .raw()
      .toBuffer(),
  );
  // Empty boxes look alike.
  expect(new Set((await Promise.all(signs)).map((pixels) => pixels.toString("base64"))).size).toBe(3);
  const named = { lettersToCheck: expect.stringContaining(`has ${NO_SIGN}: an empty box`) };
  expect(await run(renderDocument, "boxes.pdf")).toMatchObject(named);
  expect(await run(editPdf, "blacken", "boxes.pdf", "a", "black.pdf")).toMatchObject(named);
});
