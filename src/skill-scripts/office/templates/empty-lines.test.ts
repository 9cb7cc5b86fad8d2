/*
 * Checks on real .docx files that a line left empty by a replacement or a filled template goes,
 * while lines that were empty before, or that stand level with labels, stay. Each test builds a
 * document with `desk`, whose answer runs a command on it and gives back the text of every
 * paragraph in the result. The expected strings mark line breaks within one paragraph with "\n".
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { fillTemplate } from "./fill-template.ts";
import { linesOfParagraph, paragraphsIn } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/**
 * The break goes in front of each line but the first, so "a\n\nb" makes one paragraph with two
 * breaks, not three paragraphs.
 */
const paragraphOf = (text: string) =>
  new Paragraph({
    children: text.split("\n").map((line, index) => new TextRun({ text: line, break: index ? 1 : 0 })),
  });

async function desk(...children: (Paragraph | Table)[]) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  // Each run writes c.json anew and reads b.docx back, so one desk serves several runs on the same
  // a.docx.
  return async (command: typeof replaceText, data: unknown, ...options: string[]) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(data));
    const { stdout } = await runCommand(command, { cwd, args: ["a.docx", "c.json", "b.docx", ...options] });
    expect(JSON.parse(stdout)).toMatchObject({ ok: true });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
    return paragraphsIn(await file.part("word/document.xml")).map(linesOfParagraph);
  };
}

test.each([
  ["in the middle", "Our ref: 1\nYour ref: [ref]\nDate: May", "Our ref: 1\nDate: May"],
  ["at the end", "Our ref: 1\n\nYour ref: [ref]", "Our ref: 1\n"],
  ["at the start, with a tab", "\tYour ref: [ref]\n\tDate: May", "\tDate: May"],
])("a line whose words are taken out goes, and an empty one stays: %s", async (_, text, left) => {
  const run = await desk(paragraphOf(text));
  // Marked as tracked removals, the words and their break must read as gone too.
  for (const options of [[], ["--track", "Ann"]])
    expect(await run(replaceText, { "Your ref: [ref]": "" }, ...options)).toEqual([left.replace(/\t/g, "")]);
});

test("a line that goes out of a day leaves no gap there, whatever another day holds", async () => {
  // The first day has three lines and its neighbour two, so they don't count as labels and
  // answers. The third day also has three, but isn't next to it.
  const days = ["4\nDentist\nBread", "5\nSwim", "6\nCinema\nMilk"];
  const cells = days.map((text) => new TableCell({ children: [paragraphOf(text)] }));
  const run = await desk(new Table({ rows: [new TableRow({ children: cells })] }));
  expect(await run(replaceText, { Dentist: "" })).toEqual(["4\nBread", ...days.slice(1)]);
});

test("an address without a second line has no hole in each letter, and labels keep their answers beside them", async () => {
  const cells = ["Name:\nFirm:\nTown:", "[Name]\n[Firm]\n[Town]"].map(
    (text) => new TableCell({ children: [paragraphOf(text)] }),
  );
  const run = await desk(
    paragraphOf("[Name]\n[Firm]\n[Town]"),
    new Table({ rows: [new TableRow({ children: cells })] }),
    paragraphOf("Bye"),
  );
  const lines = await run(fillTemplate, [
    { Name: "Ann", Firm: "", Town: "Wex" },
    { Name: "Bo", Firm: "Lee\nLtd", Town: "Wex" },
  ]);
  // For Ann the address closes up, but the cell keeps its gap, as the label cell beside it has
  // three lines too.
  expect(lines.filter((line) => /^(?:Ann|Bo)/.test(line))).toEqual([
    ...["Ann\nWex", "Ann\n\nWex"],
    ...["Bo\nLee\nLtd\nWex", "Bo\nLee\nLtd\nWex"],
  ]);
});
