import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Footer, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";

test.skipIf(lacksPrograms("soffice"))(
  "a number in an Arabic paragraph reads in a PDF as in Word, which goes by its run, and one that is turned there is told (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const line = (...runs: (readonly [text: string, rightToLeft?: boolean])[]) =>
      new Paragraph({
        bidirectional: true,
        children: runs.map(
          ([text, rightToLeft]) => new TextRun({ text, ...(rightToLeft !== undefined && { rightToLeft }) }),
        ),
      });
    const children = [
      line(["+966 50 123 4567"]),
      line(["جوال ", true], ["0555 010 147", false]),
      line(["فاكس 0111 222 333", true]),
    ];
    const footers = { default: new Footer({ children: [line(["0777 888 999"])] }) };
    const made = new Document({ sections: [{ children, footers }] });
    writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(made));
    const run = await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
    expect(JSON.parse(run.stdout).numbersTurned.texts).toEqual(["فاكس 0111 222 333"]);
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    const groups = items
      .flatMap((item) =>
        "str" in item ? [{ text: item.str, x: item.transform[4], y: item.transform[5] }] : [],
      )
      .sort((one, other) => other.y - one.y || one.x - other.x);
    const shown = groups
      .map(({ text }) => text)
      .join(" ")
      .replace(/[^\d+]+/g, " ");
    expect(shown.trim()).toBe("+966 50 123 4567 0555 010 147 333 222 0111 0777 888 999");
  },
);
