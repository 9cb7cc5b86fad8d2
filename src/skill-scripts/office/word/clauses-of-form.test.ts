/*
 * Makes Word documents from Markdown after a template and reads back which number stands before
 * which line. The tests build an old file with Word's own numbering in a scratch folder, write the
 * new text beside it and run `makeWordDocument` with `--template`. What they compare comes mostly
 * from `linesOf`, which puts the label that Word counts before the text of the paragraph. A typed
 * number that stayed before a counted one would therefore show twice, as in "1. 1. Loan".
 */
import { writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { Document, LevelFormat, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { textOfParagraph } from "../templates/paragraphs.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * "%2" is the count at the second level, so the first clauses of the three levels read "1.", "1.1"
 * and "(a)". The place in the array becomes the `level`, so the order matters.
 */
const LEVELS = [
  { format: LevelFormat.DECIMAL, text: "%1." },
  { format: LevelFormat.DECIMAL, text: "%1.%2" },
  { format: LevelFormat.LOWER_LETTER, text: "(%3)" },
].map((one, level) => ({ ...one, level }));

async function linesOf(name: string): Promise<string[]> {
  const file = await OfficePackage.open(await readFile(name), name);
  const numbers = await clauseNumbersIn(file);
  // `numbers` is keyed by the paragraph elements themselves, so the lines have to come from the
  // same opened package. Paragraphs without text drop out, and one without a number is its text
  // alone.
  return elementsIn(await file.part("word/document.xml"), "p")
    .filter(textOfParagraph)
    .map((one) => `${numbers.get(one)?.label ?? ""} ${textOfParagraph(one)}`.trim());
}

/** The answer, and the lines of the new contract with the numbers that Word sets. */
async function contractOf(text: string) {
  const cwd = scratchFolder();
  const clause = (level: number, words: string) =>
    new Paragraph({
      numbering: { reference: "clauses", level },
      children: [new TextRun({ text: words, bold: !level })],
    });
  // Clauses at all three levels give the template a sample of each label. The "(1)" of the parties
  // is plain text, not a number that Word counts.
  const children = [
    ...[new Paragraph("SALE"), new Paragraph("(1) Ann Lee sells to (2) Bo Kim.")],
    ...[clause(0, "Price"), clause(1, "The price is € 5."), clause(1, "It is paid:")],
    ...[
      clause(2, "in May; and"),
      clause(2, "in cash."),
      clause(0, "General"),
      clause(1, "The law is Irish."),
    ],
  ];
  const numbering = { config: [{ reference: "clauses", levels: LEVELS }] };
  writeFileSync(
    path.join(cwd, "old.docx"),
    await Packer.toBuffer(new Document({ numbering, sections: [{ children }] })),
  );
  writeFileSync(path.join(cwd, "new.md"), `---\ntitle: LOAN\n---\n${text}`);
  const { stdout } = await runCommand(makeWordDocument, {
    cwd,
    args: ["new.md", "new.docx", "--template", "old.docx"],
  });
  // The title and the line of the parties are no clauses, and only one of the texts has parties.
  // Without them, both ways of writing can be held against the same list.
  const lines = (await linesOf(path.join(cwd, "new.docx"))).filter((line) => !/^(?:LOAN|\(1\))/.test(line));
  return { told: JSON.parse(stdout).clausesNotNumbered, lines };
}

/**
 * Both what is typed and what must come out. In "(b) 1.1 litres" just the "(b)" is a clause
 * number; "1.1" is a quantity and has to stay.
 */
const CLAUSES = [
  "1. Loan",
  "1.1 Ann lends:",
  "(a) a car; and",
  "(b) 1.1 litres of oil.",
  "2. General",
  "2.1 Done.",
];

// The first text types the full numbers, with "# " before the two outermost clauses. The second is
// a nested list, where "1." has to become "1.1" at the second depth and "(a)" at the third.
test.each([
  ["typed", `(1) Ann Lee lends.\n\n# ${CLAUSES.join("\n\n").replace("2. G", "# 2. G")}`],
  [
    "those of a list",
    "1. **Loan**\n   1. Ann lends:\n      1. a car; and\n      2. 1.1 litres of oil.\n2. **General**\n   1. Done.",
  ],
])("a new contract has the clause numbers of the old one where its own are %s", async (_, text) => {
  expect(await contractOf(text)).toEqual({ told: undefined, lines: CLAUSES });
});

// With no numbers at all, the answer names the labels of the template. In the other text Word
// would count 1.1 after "1. Loan", so "1.2" matches no clause that is due: it stays typed, and the
// answer quotes it.
test.each([
  ["has no numbers", "# Loan\n\nAnn lends a car.\n\n# General\n\nDone.", '"1.", "1.1", "(a)"'],
  ["leaves one out", "# 1. Loan\n\n1.2 Ann lends a car.", "1.2 Ann lends"],
])("whoever writes a contract that %s is told how Word counts its clauses", async (_, text, told) => {
  expect((await contractOf(text)).told).toContain(told);
});

// The new questions come between the old 2 and 3, so the last line shows how many were counted:
// two new ones turn "3． How?" into 5, while a "（3）" that goes on from "（2）" leaves it at 3.
// Numbers typed by hand are plain text, so there the old 3 stays beside the new one.
test.each([
  [
    "go on from those above",
    "3. Who?\n4. When?",
    ["1． Why?", "2． Where?", "3． Who?", "4． When?", "5． How?"],
  ],
  ["are typed as the paper shows them", "3． Who?", ["1． Why?", "2． Where?", "3． Who?", "4． How?"]],
  [
    "are written otherwise",
    "3、Who?\n\n（1）Ann\n\n（2）Bo\n\n（3）Cy\n\n（4）Di\n\n第4题 When?",
    [
      ...["1． Why?", "2． Where?", "3． Who?", "（1）Ann", "（2）Bo", "（3）Cy", "（4）Di"],
      ...["4． When?", "5． How?"],
    ],
  ],
  [
    "are parts of the one above",
    "（1）Ann （2）Bo\n\n（3）Cy\n\n第3题见下。",
    ["1． Why?", "2． Where?", "（1）Ann （2）Bo", "（3）Cy", "第3题见下。", "3． How?"],
  ],
  ["begin anew", "1. Who?", ["1． Why?", "2． Where?", "1. Who?", "3． How?"]],
  [
    "go on from numbers typed by hand",
    "3. Who?",
    ["1．Why?", "2．Where?", "3．Who?", "3．How?"],
    (number: number, text: string) => new Paragraph(`${number}．${text}`),
  ],
])(
  "new questions within a paper that %s are counted as they are meant",
  async (_, added, expected, question = (_number: number, text: string) =>
    new Paragraph({ text, numbering: { reference: "questions", level: 0 } })) => {
    const cwd = scratchFolder();
    const at = (name: string) => path.join(cwd, name);
    // The number handed over matters only to the row that types its numbers; the default builder
    // ignores it and lets Word count.
    const children = [question(1, "Why?"), question(2, "Where?"), new Paragraph("Sums"), question(3, "How?")];
    // The wide "．" is another character than the "." of Markdown, so a new "3." does not match the
    // label "3．" as it stands.
    const levels = [{ level: 0, format: LevelFormat.DECIMAL, text: "%1．" }];
    const numbering = { config: [{ reference: "questions", levels }] };
    writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ numbering, sections: [{ children }] })));
    writeFileSync(at("a.md"), `---\ntitle: none\nafter: Where?\nbefore: Sums\n---\n${added}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "b.docx", "--template", "a.docx"] });
    expect((await linesOf(at("b.docx"))).filter((line) => line !== "Sums")).toEqual(expected);
  },
);

// For "in capitals" the old title has no format and is just typed as "SALE": the new one keeps its
// small letters in the text and gets the format for capitals. The look "<w:tc>" also decides below
// that the old title goes into a table.
test.each([
  ["bold", { bold: true }, {}, "<w:b/>"],
  ["underlined", { underline: {} }, {}, "<w:u "],
  ["in capitals", {}, {}, "<w:caps/>"],
  ["in a frame", {}, {}, "<w:tc>"],
  ["in the middle", {}, { alignment: "center" }, '<w:jc w:val="center"/>'],
  ["in the middle by hand", {}, { alignment: "center", style: "Normal" }, '<w:jc w:val="center"/>'],
] as const)(
  "a new title looks like an old one that is %s, and Word counts no line that has no number",
  async (_, run, format, look) => {
    const cwd = scratchFolder();
    // Level 0 is falsy like a missing level, so both give bold text, but the check against
    // undefined gives a number to the former alone. "Schedule" is thus a bold line that Word does
    // not count.
    const line = (text: string, level?: number) =>
      new Paragraph({
        ...(level !== undefined && { numbering: { reference: "clauses", level } }),
        children: [new TextRun({ text, bold: !level })],
      });
    const oldTitle = new Paragraph({ ...format, children: [new TextRun({ text: "SALE", ...run })] });
    const cell = new TableCell({ children: [oldTitle] });
    const title = look === "<w:tc>" ? new Table({ rows: [new TableRow({ children: [cell] })] }) : oldTitle;
    const clauses = [line("Price", 0), line("The price is € 5.", 1), line("Law", 0), line("It is Irish.", 1)];
    const children = [title, line("Ann sells to Bo.", 1), ...clauses, line("Schedule"), line("A car.", 1)];
    const numbering = { config: [{ reference: "clauses", levels: LEVELS }] };
    const old = await Packer.toBuffer(new Document({ numbering, sections: [{ children }] }));
    writeFileSync(path.join(cwd, "old.docx"), old);
    const text = "# 1. Loan\n\n1.1 Ann lends a car.\n\n# 2. End\n\n2.1 It ends in May.\n\n**Signed**\n\nAnn";
    // The title may stand in the front matter or be a bold first line; both have to pass the same
    // checks.
    for (const opening of ["---\ntitle: Loan of a car\n---", "**Loan of a car**"]) {
      writeFileSync(path.join(cwd, "new.md"), `${opening}\n\n${text}`);
      const args = ["new.md", "new.docx", "--template", "old.docx"];
      const { stdout } = await runCommand(makeWordDocument, { cwd, args });
      expect(JSON.parse(stdout)).not.toHaveProperty("clausesNotNumbered");
      const name = path.join(cwd, "new.docx");
      // Without the Markdown marks, the text is what should come out, numbers included. If the
      // last "Ann" were counted like the old "A car.", it would read "2.2 Ann".
      expect(await linesOf(name)).toEqual(["Loan of a car", ...text.replace(/[#*] ?/g, "").split("\n\n")]);
      const file = await OfficePackage.open(await readFile(name), name);
      // Cut at the end of the first paragraph, which is the title, so that a bold clause further
      // down cannot pass for its look. The cell of a frame opens before that end and is still
      // included.
      const [beginning] = (await file.text("word/document.xml")).split("</w:p>");
      expect(beginning).toContain(look);
      expect(beginning).not.toContain('w:val="Title"');
    }
  },
);

test("where Word counts headings alone, a new one without a number has none, and the others have theirs once", async () => {
  const cwd = scratchFolder();
  const heading = (text: string) =>
    new Paragraph({
      numbering: { reference: "clauses", level: 0 },
      children: [new TextRun({ text, bold: true })],
    });
  // Long enough to outweigh the headings: three times their 10 letters is 30, against 144 in the
  // whole file. With that, and with one level numbered, `watchClauses` does not take the file for
  // a contract made of clauses.
  const text = "The board agrees to all that Ann has written of this in her letter.";
  const children = [heading("Budget"), new Paragraph(text), heading("Roof"), new Paragraph(text)];
  const numbering = { config: [{ reference: "clauses", levels: LEVELS }] };
  const old = await Packer.toBuffer(new Document({ numbering, sections: [{ children }] }));
  writeFileSync(path.join(cwd, "old.docx"), old);
  // Both input and expected result. If "Present" were counted, "Van" would no longer be 1; if its
  // typed number stayed beside Word's, the line would read "1. 1. Van".
  const lines = [
    "Present",
    "Ann",
    "1. Van",
    "It is sold.",
    "2. Staff",
    "Bo begins.",
    "Next meeting",
    "In May.",
  ];
  const written = lines.map((line, index) => (index % 2 ? line : `# ${line}`)).join("\n\n");
  writeFileSync(path.join(cwd, "new.md"), `---\ntitle: none\n---\n${written}`);
  await runCommand(makeWordDocument, { cwd, args: ["new.md", "new.docx", "--template", "old.docx"] });
  expect(await linesOf(path.join(cwd, "new.docx"))).toEqual(lines);
});
