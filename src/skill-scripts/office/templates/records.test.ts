/*
 * Runs the whole way from template to pages: a Word file made in a scratch folder is filled with
 * three records by the command, and rendering the result counts its pages. It is skipped where
 * soffice can't be run.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { Document, HeightRule, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { renderDocument } from "../render-document.ts";
import { fillTemplate } from "./fill-template.ts";

test.skipIf(lacksPrograms("soffice"))(
  "a letter that fills its page and ends with a table has one page for each record (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // The exact height leaves hardly any room below the table, so a visible line behind it would
    // spill onto a further page and raise the count above 3.
    const slip = new TableRow({
      height: { value: 13_900, rule: HeightRule.EXACT },
      children: [new TableCell({ children: [new Paragraph("{{name}}")] })],
    });
    const letter = new Document({ sections: [{ children: [new Table({ rows: [slip] })] }] });
    writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(letter));
    writeFileSync(
      path.join(cwd, "a.json"),
      JSON.stringify([{ name: "Ann" }, { name: "Bo" }, { name: "Cy" }]),
    );
    await runCommand(fillTemplate, { cwd, args: ["a.docx", "a.json", "b.docx"] });
    const { stdout } = await runCommand(renderDocument, { cwd, args: ["b.docx"], env: process.env });
    expect(JSON.parse(stdout)).toMatchObject({ pages: 3 });
  },
);
