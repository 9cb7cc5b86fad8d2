import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Math as Formula, type ISectionOptions, MathRun, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";

const formula = (spacing = {}) =>
  new Paragraph({ spacing, children: [new Formula({ children: [new MathRun("E=mc")] })] });

test.skipIf(lacksPrograms("soffice"))(
  "a formula that ends two columns stands in the second one, and one that a fixed line cuts off is told (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const convert = async (...sections: ISectionOptions[]) => {
      writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections })));
      const { stdout } = await runCommand(convertDocument, {
        cwd,
        args: ["a.docx", "a.pdf"],
        env: process.env,
      });
      return JSON.parse(stdout);
    };
    const questions = Array.from({ length: 9 }, (_, index) => new Paragraph(`Question ${index + 1}`));
    const columns = { properties: { column: { count: 2 } }, children: [...questions, formula()] };
    const whole = await convert(columns, { properties: { type: "continuous" }, children: [] });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const page = await document.getPage(1);
    const { items } = await page.getTextContent();
    const shown = items.find((item) => "str" in item && item.str.includes("E"));
    expect(shown && "transform" in shown && shown.transform[4]).toBeGreaterThan(
      page.getViewport({ scale: 1 }).width / 2,
    );
    expect(whole).not.toHaveProperty("cutOff");
    const cut = await convert({ children: [formula({ line: 60, lineRule: "exact" })] });
    expect(cut).toMatchObject({ ok: true, cutOff: { pages: [1] } });
  },
);
