/*
 * Checks the clause numbers of a contract with tracked changes. `lease` builds it with three
 * levels of automatic numbers and a reference to one clause. One test strikes out and adds clauses
 * with `replaceText` and reads the numbers from the PDF; the other calls `printNumbers` directly,
 * without LibreOffice, for the hint that it answers.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  AlignmentType,
  Bookmark,
  Document,
  ImageRun,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  SimpleField,
  TextRun,
} from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertTogether } from "../libre-office.ts";
import { OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { replaceText } from "../templates/replace-text.ts";
import { MAIN } from "./clause-numbers.ts";
import { printNumbers } from "./printed-numbers.ts";

const { CARDINAL_TEXT, DECIMAL, LOWER_ROMAN } = LevelFormat;

async function lease(...more: ParagraphChild[]): Promise<Buffer> {
  // The first level writes its number as a word, so the second needs the legal style to show "3.1"
  // with digits in both places.
  const levels = [
    { level: 0, format: CARDINAL_TEXT, text: "Article %1:" },
    { level: 1, format: DECIMAL, text: "%1.%2", isLegalNumberingStyle: true },
    { level: 2, format: LOWER_ROMAN, text: "%3." },
  ].map((level) => ({ ...level, alignment: AlignmentType.LEFT }));
  const clause = (level: number, ...children: ParagraphChild[]) =>
    new Paragraph({ children, numbering: { reference: "articles", level } });
  // Before any change, Deposit is Article Three and its first clause 3.1, which is also the saved
  // text of the reference in the last clause. What is passed as `more` goes behind that reference.
  const children = [
    clause(0, new TextRun("Rent")),
    clause(1, new TextRun("It is 900 a month.")),
    clause(1, new TextRun("It is due on the first.")),
    clause(0, new TextRun("Pets")),
    clause(1, new TextRun("None are kept.")),
    clause(0, new TextRun("Deposit")),
    clause(1, new Bookmark({ id: "_Ref1", children: [new TextRun("It is 1800.")] })),
    clause(2, new TextRun("By transfer")),
    clause(2, new TextRun("Within a week")),
    clause(0, new TextRun("End")),
    clause(1, new TextRun("See "), new SimpleField("REF _Ref1 \\r \\h", "3.1"), new TextRun("."), ...more),
  ];
  const numbering = { config: [{ reference: "articles", levels }] };
  return Packer.toBuffer(new Document({ numbering, sections: [{ children }] }));
}

test.skipIf(lacksPrograms("soffice"))(
  "a PDF of a contract with tracked changes has the numbers that Word shows (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const at = (name: string) => path.join(cwd, name);
    writeFileSync(at("a.docx"), await lease());
    // Pets is struck out with its clause, so the articles behind it move up by one. The line break
    // makes a second paragraph, which needs a number of its own.
    writeFileSync(
      at("c.json"),
      JSON.stringify({
        900: "950",
        Pets: "",
        "None are kept.": "",
        "By transfer": "By cheque",
        "It is 1800.": "It is 1800.\nIt bears interest.",
      }),
    );
    const args = ["a.docx", "c.json", "b.docx", "--track", "Ann"];
    expect(JSON.parse((await runCommand(replaceText, { cwd, args })).stdout)).toMatchObject({ ok: true });
    const content = readFileSync(at("b.docx"));
    const { made, toCheck } = await convertTogether(
      [{ content, from: ".docx" }],
      { to: ".pdf" },
      process.env,
    );
    const pdf = await openPdf(made[0] ?? Buffer.alloc(0));
    const { items } = await (await pdf.document.getPage(1)).getTextContent();
    await pdf.document.destroy();
    const text = items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
    // Struck and new words both stand in the text, as in "900950". The struck article shows 2 and
    // doesn't count, so Deposit becomes Article Two and End Article Three. The reference shows its
    // old 3.1 directly before the new 2.1.
    expect(text.replace(/[\s\u200b]+/g, " ")).toBe(
      "Article One: Rent 1.1 It is 900950 a month. 1.2 It is due on the first. Article 2: Pets 2.1 None are kept. " +
        "Article Two: Deposit 2.1 It is 1800. 2.2 It bears interest. i. By transfercheque ii. Within a week " +
        "Article Three: End 3.1 See 3.12.1.",
    );
    expect(toCheck).toEqual([""]);
  },
);

test("a picture that is struck out in a counted clause is told, since the numbers behind it may be wrong", async () => {
  const picture = new ImageRun({ type: "png", data: PNG, transformation: { width: 9, height: 9 } });
  const file = await OfficePackage.open(await lease(picture), "a.docx");
  // The picture alone gives no hint, so the one below comes from its being struck out.
  expect(await printNumbers(file)).toBe("");
  const text = await file.text(MAIN);
  // `$&` puts the run with the picture back inside the deletion.
  file.write(
    MAIN,
    text.replace(/<w:r><w:drawing>.*<\/w:drawing><\/w:r>/, '<w:del w:id="1" w:author="Ann">$&</w:del>'),
  );
  expect(await printNumbers(file)).toContain("compare the numbers with the Word file");
});
