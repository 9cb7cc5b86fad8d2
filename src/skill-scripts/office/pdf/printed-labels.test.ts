/*
 * Checks which printed words the form command gives to each tick box, and that it ticks the right
 * one of several boxes under one name. formOf turns rows of plain text into a real PDF form, so a
 * case can be read as it looks on the page. The tests then run the command on that file and
 * compare the fields in its JSON answer, and the last one also opens the filled PDF itself.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDict, PDFDocument, PDFName, PDFString } from "pdf-lib";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { fillPdfForm } from "./pdf-form.ts";

type Rows = readonly string[];

/** Letters of one width. "[]" is a box to tick, and "#" one that is printed as a sign with the box above it. */
async function formOf(rows: Rows, tooltips: Rows = [], letters = "0041"): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const [page, font, form] = [pdf.addPage([600, 200]), await pdf.embedFont("Courier"), pdf.getForm()];
  for (const [index, row] of rows.entries()) {
    // An empty row draws nothing but still takes its 14 points, which sets two groups of boxes
    // apart.
    const y = 170 - 14 * index;
    const at = (found: RegExpExecArray) => 20 + 6 * found.index;
    // Single blanks stay within one drawn text, and two or more part it. "1. Title     Mr []"
    // gives "1. Title" at x = 20 and "Mr" at 20 + 6 * 13 = 98.
    for (const found of row.matchAll(/[^\s[\]]+(?: [^\s[\]]+)*/g))
      page.drawText(found[0], { x: at(found), y, size: 10, font });
    for (const found of row.matchAll(/\[\]|#/g)) {
      const box = form.createCheckBox(`f${form.getFields().length}`);
      box.addToPage(page, { x: at(found), y: y - 2, width: 6 * found[0].length, height: 11, borderWidth: 0 });
      // The new box is already counted here, so its own index is one less. Tooltips therefore
      // follow the boxes in the order they are made, across all rows.
      const tooltip = tooltips[form.getFields().length - 1];
      if (tooltip) box.acroField.dict.set(PDFName.of("TU"), PDFString.of(tooltip));
    }
  }
  // pdf-lib writes a font's dictionary only when it flushes, and the lookup below needs it.
  await pdf.flush();
  // Changes only what the codes are read as, not how they look. "#" becomes a box sign, and the
  // capitals start at the given letter: with 0627, A, B and C are read as ا, ب and ة.
  const map = pdf.context.stream(
    `begincmap 1 begincodespacerange <00> <FF> endcodespacerange 3 beginbfrange <20> <7E> <0020> <23> <23> <2610> <41> <5A> <${letters}> endbfrange endcmap`,
  );
  pdf.context.lookup(font.ref, PDFDict).set(PDFName.of("ToUnicode"), pdf.context.register(map));
  return pdf.save();
}

test.each<{ rows: Rows; labels: string; tooltips?: Rows; letters?: string }>([
  {
    rows: ["1. Title     Mr []    Mrs []    Other []"],
    labels: "1. Title: Mr|1. Title: Mrs|1. Title: Other",
  },
  { rows: ["1. Title     [] Mr    [] Mrs"], labels: "1. Title: Mr|1. Title: Mrs" },
  { rows: ["Yes []    No []    If yes, when?"], labels: "Yes|No" },
  { rows: ["Yes []    No []      [] Not sure"], labels: "Yes|No|Not sure" },
  { rows: ["Smoker []     Date of birth", "(a) [] Passport"], labels: "Smoker|(a): Passport" },
  { rows: ["Sex: # Male # Female", "", "Mr # Mrs #"], labels: "Sex:: Male|Sex:: Female|Mr|Mrs" },
  {
    rows: ["        Yes   No", "Smoker  []    []   Since when?", "", "Asthma  []    []"],
    labels: "Smoker Yes|Smoker No|Asthma Yes|Asthma No",
  },
  { rows: ["Days of the week", "[]    []", "Mo    Tu", "", "[]    []", "We    Th"], labels: "Mo|Tu|We|Th" },
  // Their place alone can't tell.
  {
    rows: ["Red  []  Blue  []  Green"],
    labels: "Red (left) or Blue (right)|Blue (left) or Green (right)",
  },
  { rows: ["Red  []  Blue  []  Green"], tooltips: ["Colour: red", "Colour: blue"], labels: "Red|Blue" },
  { rows: ["One  []  Two  []", "", "Red  []  Blue  []  Green"], labels: "One|Two|Red|Blue" },
  // In Arabic, the box behind a word stands on its left.
  { rows: ["[] C    [] B      A"], letters: "0627", labels: "ا: ة|ا: ب" },
  { rows: ["C  []  B  []  A"], letters: "0627", labels: "ة (left) or ب (right)|ب (left) or ا (right)" },
])("the boxes of $rows.0 have the words $labels", async ({ rows, labels, tooltips, letters }) => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "f.pdf"), await formOf(rows, tooltips, letters));
  const { fields } = JSON.parse((await runCommand(fillPdfForm, { cwd, args: ["f.pdf"] })).stdout);
  // A row that ends in a colon keeps it, hence "Sex:: Male" in the cases above.
  const told = fields.map(({ row, label }: { row?: string; label: string }) =>
    row ? `${row}: ${label}` : label,
  );
  expect(told.join("|")).toBe(labels);
});

test("of boxes that share a name, the one that is meant is ticked", async () => {
  const pdf = await PDFDocument.create();
  const [page, form] = [pdf.addPage([300, 100]), pdf.getForm()];
  const title = form.createCheckBox("title");
  for (const [index, text] of ["Mr", "Mrs"].entries()) {
    page.drawText(text, { x: 20 + 90 * index, y: 52, size: 10 });
    title.addToPage(page, { x: 44 + 90 * index, y: 50, width: 12, height: 12 });
  }
  // pdf-lib calls the ticked state of each box "Yes", which would make them one choice. Renamed to
  // "0" and "1", they can be told apart.
  for (const [index, widget] of title.acroField.getWidgets().entries()) {
    const drawings = widget.getAppearances()?.normal as PDFDict;
    const tick = drawings.get(PDFName.of("Yes"));
    drawings.delete(PDFName.of("Yes"));
    if (tick) drawings.set(PDFName.of(String(index)), tick);
  }
  const cwd = scratchFolder();
  // Keeps the renamed drawings as they are, since pdf-lib may otherwise draw fields anew on
  // saving.
  writeFileSync(path.join(cwd, "f.pdf"), await pdf.save({ updateFieldAppearances: false }));
  writeFileSync(path.join(cwd, "v.json"), JSON.stringify({ title: "1" }));
  const run = async (...args: string[]) => JSON.parse((await runCommand(fillPdfForm, { cwd, args })).stdout);
  const field = { type: "choice", options: ["0", "1"], optionLabels: ["Mr", "Mrs"] };
  expect((await run("f.pdf")).fields).toMatchObject([field]);
  expect(await run("f.pdf", "v.json", "o.pdf")).toMatchObject({ filled: 1 });
  expect((await run("o.pdf")).fields).toMatchObject([{ ...field, value: "1" }]);
  const filled = await PDFDocument.load(readFileSync(path.join(cwd, "o.pdf")));
  // The field's value alone would not show whether the first box was ticked as well, so the state
  // of each is read.
  const states = filled.getForm().getCheckBox("title").acroField.getWidgets();
  expect(states.map((widget) => widget.getAppearanceState()?.decodeText())).toEqual(["Off", "1"]);
});
