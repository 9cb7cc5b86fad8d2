/*
 * Runs the commands that make one Office file from another, and checks what they answer about
 * title, subject and keywords. Each test calls desk for a fresh folder with a document and a
 * workbook, then uses the function it returns to run a command on one of them. That function joins
 * the command's printed answer with a look into the file that was made, so a test can check both
 * at once.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph } from "docx";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../base/index.ts";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { setCells } from "./sheets/set-cells.ts";
import { fillTemplate } from "./templates/fill-template.ts";
import { replaceText } from "./templates/replace-text.ts";

const [CORE, PREVIEW] = ["docProps/core.xml", "docProps/thumbnail.png"];
/**
 * The title is also the first paragraph of the document, while subject and keywords stand in its
 * properties alone.
 */
const OLD = { title: "Contract Ann Lee", subject: "£2,310", keywords: "2024-17" };

/** Two files that were last used for somebody else. */
async function desk(given: object = {}) {
  // What is given wins over OLD in the properties, but the first paragraph keeps the title of OLD.
  const cwd = scratchFolder();
  const children = [new Paragraph(OLD.title), new Paragraph("[Name] and {{name}}")];
  const document = await JSZip.loadAsync(
    await Packer.toBuffer(new Document({ ...OLD, ...given, sections: [{ children }] })),
  );
  const links = (await document.file("_rels/.rels")?.async("string")) ?? "";
  // It ends with the piece that it replaces, so the rest of the closing tag still follows and the
  // XML stays well formed.
  const preview = `<Relationship Id="p" Type="http://x/thumbnail" Target="${PREVIEW}"/></Rel`;
  // Plain text will do for the preview, since only its presence is checked.
  document.file(PREVIEW, "Ann Lee").file("_rels/.rels", links.replace("</Rel", preview));
  const book = new ExcelJS.Workbook();
  book.addWorksheet("Pay").getCell("A1").value = "[Name] and {{name}}";
  const workbook = await JSZip.loadAsync(await book.xlsx.writeBuffer());
  // The workbook takes over the document's core properties, so one expectation holds for both
  // kinds of file.
  workbook.file(CORE, (await document.file(CORE)?.async("string")) ?? "");
  writeFileSync(path.join(cwd, "a.docx"), await document.generateAsync({ type: "nodebuffer" }));
  writeFileSync(path.join(cwd, "a.xlsx"), await workbook.generateAsync({ type: "nodebuffer" }));
  return async (program: Command, line: string, data: unknown) => {
    writeFileSync(path.join(cwd, "d.json"), JSON.stringify(data));
    // The data file goes in second: "a.docx b.docx --everywhere" runs as a.docx d.json b.docx
    // --everywhere. So rest[0] has to be the output, which is opened again below.
    const [from = "", ...rest] = line.split(" ");
    const { stdout } = await runCommand(program, { cwd, args: [from, "d.json", ...rest] });
    const made = await JSZip.loadAsync(readFileSync(path.join(cwd, rest[0] ?? "")));
    return { ...JSON.parse(stdout), hasOldPreview: made.file(PREVIEW) !== null };
  };
}

// None of these changes names a text of OLD, so its three values have to come back as they were.
test.each<[what: string, program: Command, line: string, data: unknown]>([
  ["a phrase is replaced", replaceText, "a.docx b.docx", { "[Name]": "Bo" }],
  ["a phrase is replaced in a workbook", replaceText, "a.xlsx b.xlsx", { "[Name]": "Bo" }],
  ["a template is filled", fillTemplate, "a.docx b.docx", { name: "Bo" }],
  ["a template is filled for each record", fillTemplate, "a.docx b.docx", [{ name: "Bo" }, { name: "Di" }]],
  ["a workbook is filled", fillTemplate, "a.xlsx b.xlsx", { name: "Bo" }],
  ["a workbook is made from an old one", setCells, "a.xlsx b.xlsx", { "Pay!A1": "Bo" }],
])(
  "what a file's properties tell of its earlier use is shown, and its old preview has gone, when %s",
  async (_, program, line, data) => {
    const run = await desk();
    expect(await run(program, line, data)).toMatchObject({ ok: true, properties: OLD, hasOldPreview: false });
  },
);

test("a title that repeats a line of the text is translated with it", async () => {
  const run = await desk();
  // The key is a whole paragraph, so the title equals a line that was replaced and follows it.
  // Subject and keywords match no line and stay.
  const answer = await run(replaceText, "a.docx b.docx", { [OLD.title]: "Vertrag Ann Lee" });
  expect(answer.properties).toMatchObject({ ...OLD, title: "Vertrag Ann Lee" });
  expect(answer).not.toHaveProperty("stillIn");
});

test("properties change as phrases that are to be gone everywhere", async () => {
  const run = await desk();
  const changes = { [OLD.title]: "Contract Bo Kim", [OLD.subject]: "£1,890", [OLD.keywords]: "" };
  const { properties } = await run(replaceText, "a.docx b.docx --everywhere", changes);
  expect(properties).toMatchObject({ title: "Contract Bo Kim", subject: "£1,890" });
  // An empty replacement leaves the property without text, and propertiesOf lists only those that
  // have some.
  expect(properties).not.toHaveProperty("keywords");
});

test.each([
  ["one record", { name: "Bo", year: 2027 }, "Pay of 2027, Bo"],
  ["a list of one", [{ name: "Bo", year: 2027 }], "Pay of 2027, Bo"],
  [
    "many, which have the year in common",
    [
      { name: "Bo", year: 2027 },
      { name: "Di", year: 2027 },
    ],
    "Pay of 2027",
  ],
])("the title of a file that is filled for %s is filled too", async (_, data, title) => {
  // With two records, the year is the same in both and is filled in, but the names differ, so the
  // title ends before the comma.
  const run = await desk({ title: "Pay of {{year}}, {{name}}" });
  expect(await run(fillTemplate, "a.docx b.docx", data)).toMatchObject({ properties: { title } });
});
