/*
 * Checks in which column formulas and text land when a Word file is turned into a PDF. Each case
 * builds its sections with docx, has the real conversion command run on them in a scratch folder,
 * and then looks up words by their position on the first page of the PDF. Without LibreOffice both
 * cases are skipped.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Math as Formula, type ISectionOptions, MathRun, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";

const formula = (spacing = {}) =>
  new Paragraph({ spacing, children: [new Formula({ children: [new MathRun("E=mc")] })] });

async function print(...sections: ISectionOptions[]) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections })));
  const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
  return { answer: JSON.parse(stdout), pdf: readFileSync(path.join(cwd, "a.pdf")) };
}

async function columnOf(words: string, pdf: Buffer): Promise<"first" | "second" | undefined> {
  const { document } = await openPdf(pdf);
  const page = await document.getPage(1);
  const { items } = await page.getTextContent();
  const shown = items.find((item) => "str" in item && item.str.includes(words));
  if (!shown || !("transform" in shown)) return;
  // The fifth number of the transform is the distance from the left edge: on a page 600 wide, 310
  // is in the second column. Words that are not found give undefined, which fails the comparison.
  return shown.transform[4] > page.getViewport({ scale: 1 }).width / 2 ? "second" : "first";
}

const twoColumns = (...children: Paragraph[]): ISectionOptions => ({
  properties: { type: "continuous", column: { count: 2 } },
  children,
});

test.skipIf(lacksPrograms("soffice"))(
  "a formula that ends two columns stands in the second one, and one that a fixed line cuts off is told (needs LibreOffice)",
  async () => {
    const questions = Array.from({ length: 9 }, (_, index) => new Paragraph(`Question ${index + 1}`));
    // An empty section that goes on on the same page makes LibreOffice level the two columns above
    // it.
    const end = { properties: { type: "continuous" as const }, children: [] };
    const whole = await print(twoColumns(...questions, formula()), end);
    expect(await columnOf("E", whole.pdf)).toBe("second");
    expect(whole.answer).not.toHaveProperty("cutOff");
    // An exact line of 60 twentieths is 3 points high, too low for the formula.
    const cut = await print({ children: [formula({ line: 60, lineRule: "exact" })] });
    expect(cut.answer).toMatchObject({ ok: true, cutOff: { pages: [1] } });
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "the first question on a page with two columns keeps its formula, and what follows stands in the second one (needs LibreOffice)",
  async () => {
    const together = { keepNext: true, keepLines: true };
    // Nine repetitions make the question run over several lines, so levelling could part it from
    // its formula.
    const question = () => new Paragraph({ text: "Show that this is so: ".repeat(9), ...together });
    const below = { properties: { type: "continuous" as const }, children: [new Paragraph("")] };
    const alone = await print(twoColumns(question(), formula()), below);
    expect(await columnOf("E", alone.pdf)).toBe("first");
    const { pdf } = await print(twoColumns(question(), formula(), new Paragraph("Why?")), below);
    expect([await columnOf("E", pdf), await columnOf("Why", pdf)]).toEqual(["first", "second"]);
  },
);
