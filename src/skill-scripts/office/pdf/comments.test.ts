/*
 * Checks that programs which write or draw a PDF tell of the comments in it, and that
 * `--uncommented` removes them from the file itself. Each test builds a one-page PDF in a scratch
 * folder, with every text that must vanish marked SECRET, and runs a program on it. What the
 * program prints is compared with the expected list, and the written file is then searched for the
 * mark.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { decodePDFRawStream, PDFDict, PDFDocument, PDFName, PDFRawStream, PDFString } from "pdf-lib";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { renderDocument } from "../render-document.ts";
import { editPdf } from "./edit-pdf.ts";
import { fillPdfForm } from "./pdf-form.ts";

async function folderWithPlan(): Promise<string> {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([400, 300]);
  pdf.getForm().createTextField("name").addToPage(page);
  type Entries = Parameters<typeof pdf.context.obj>[0];
  const add = (subtype: string, words = "", more: Record<string, unknown> = {}) => {
    // `more` comes last, so it can replace the entries before it.
    const own = { Type: "Annot", Subtype: subtype, Rect: [9, 9, 99, 99], P: page.ref, ...more };
    // Some programs keep the words in an object of their own.
    const said = words && { Contents: pdf.context.register(PDFString.of(words)), T: PDFString.of("Ruth") };
    // With empty `words` the spread adds nothing, so such an annotation has neither text nor
    // author.
    const reference = pdf.context.register(pdf.context.obj({ ...own, ...said } as Entries));
    page.node.addAnnot(reference);
    return reference;
  };
  // The annotations are listed in the order in which they are added here, and `COMMENTS` relies on
  // it.
  const note = add("Text", "SECRET weak point");
  add("Popup", "", { Parent: note });
  add("Text", "SECRET agreed", { IRT: note, F: 30 });
  const fresh = add("Caret", "SECRET wording");
  // It has no words of its own, but must go along with the caret that it answers.
  add("StrikeOut", "", { IRT: fresh, RT: "Group" });
  add("Stamp", "SECRET remark");
  // Compressed, so the mark can only be found in it once the stream is decoded.
  const content = pdf.context.register(pdf.context.flateStream("SECRET minutes"));
  add("FileAttachment", "", { FS: { Type: "Filespec", F: PDFString.of("SECRET.txt"), EF: { F: content } } });
  // Nobody wrote anything to this one, so it has to stay, while the free text stays since its
  // words are seen on the page.
  add("Highlight");
  add("FreeText", "typed on the page");
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "plan.pdf"), await pdf.save());
  writeFileSync(path.join(cwd, "values.json"), '{ "name": "Ann" }');
  writeFileSync(path.join(cwd, "stamps.json"), '[{ "text": "Copy" }]');
  return cwd;
}

const COMMENTS = [
  "page 1, Ruth: SECRET weak point",
  "page 1, Ruth: SECRET agreed",
  "page 1, Ruth: SECRET wording",
  "page 1, Ruth: SECRET remark",
  "page 1: [attached file SECRET.txt]",
];

test.each([
  ["merge plan.pdf plan.pdf", editPdf],
  ["pages plan.pdf 1", editPdf],
  ["stamp plan.pdf stamps.json", editPdf],
  ["shrink plan.pdf", editPdf],
  ["unsigned plan.pdf", editPdf],
  ["plan.pdf values.json", fillPdfForm],
])(
  "`%s` names the comments that others would read, and leaves them out when asked",
  async (form, program) => {
    const cwd = await folderWithPlan();
    const run = async (...more: string[]) => {
      const { stdout } = await runCommand(program, { cwd, args: [...form.split(" "), "out.pdf", ...more] });
      return JSON.parse(stdout);
    };
    const isUnsigned = form.startsWith("unsigned");
    const first = COMMENTS.map((one) => (isUnsigned ? one.replace(", Ruth", "") : one));
    // Merging the file with itself brings the same comments again on page 2, after those of page
    // 1.
    const copies = form.startsWith("merge")
      ? [...first, ...first.map((one) => one.replace("page 1", "page 2"))]
      : first;
    const told = await run();
    expect(told.commentsInFile).toEqual({
      note: expect.stringContaining("--uncommented"),
      comments: copies,
    });

    // The second run writes to the same `out.pdf`, so what is read below is the file without
    // comments.
    expect(await run("--uncommented")).toMatchObject({ ok: true, commentsTakenOut: copies });
    const pdf = await PDFDocument.load(readFileSync(path.join(cwd, "out.pdf")));
    const objects = pdf.context.enumerateIndirectObjects().map(([, one]) => one);
    const streams = objects.flatMap((one) =>
      one instanceof PDFRawStream ? Buffer.from(decodePDFRawStream(one).decode()).toString("latin1") : [],
    );
    // Looks at all indirect objects, not just those that a page names: words that are merely
    // unlinked would still be in the file.
    expect([...objects.map(String), ...streams].join("\n")).not.toContain("SECRET");
    const kinds = (pdf.getPage(0).node.Annots()?.asArray() ?? []).map((one) =>
      String(pdf.context.lookup(one, PDFDict).get(PDFName.of("Subtype"))),
    );
    // The stamp stays as a drawing though its words are gone. The form's field is passed over, as
    // it is no comment.
    expect(kinds.filter((kind) => kind !== "/Widget")).toEqual(["/Stamp", "/Highlight", "/FreeText"]);
  },
);

test("whoever looks at the pages of a PDF hears of the comments that no picture shows", async () => {
  const { stdout } = await runCommand(renderDocument, { cwd: await folderWithPlan(), args: ["plan.pdf"] });
  expect(JSON.parse(stdout).commentsInFile.comments).toEqual(COMMENTS);
});
