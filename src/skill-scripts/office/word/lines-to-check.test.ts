/*
 * Runs the template programs on small Word documents and checks what they report about clauses,
 * captions, notes and annexes whose numbers may now be wrong. A test hands marked lines to desk,
 * which writes a.docx; change then stores the replacements, runs the program in the same folder
 * and returns its parsed answer, and lines reads a saved document back as text. Files stay in that
 * folder between calls, so one run can take the output of an earlier one as its input. In the
 * answers a key that is missing counts as much as one that is there: it says that a reader has
 * nothing to look at. Lists compared with toEqual, and arrays within toMatchObject, have to match
 * in full, so a line shown needlessly fails a test just as a missed one does.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  FootnoteReferenceRun,
  Header,
  Packer,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { OfficePackage } from "../office-package.ts";
import { fillTemplate } from "../templates/fill-template.ts";
import { linesOfParagraph, paragraphsIn, textPartsOf } from "../templates/paragraphs.ts";
import { replaceText } from "../templates/replace-text.ts";

/** The numbered lines of an answer, without the words above them. */
const rowIn = ({ numberedLines = "" }: { numberedLines?: string }): string[] =>
  numberedLines.split(" | ").slice(1);

/** "#" is a table with a cell on each side of "|", "^" the mark of a footnote, "*" a bold line, "=" a heading, and "%" or "%%" a clause that Word counts. */
async function desk(lines: readonly string[], { footnote = "", header = "" } = {}) {
  // Both functions returned below work in this folder, so the names given to them are relative to
  // it.
  const cwd = scratchFolder();
  // A cell holds a single paragraph. "#Deposit|£ 9,500" gives one row of two cells, and a bare "#"
  // gives one empty cell, since splitting an empty text still yields one piece.
  const cell = (text: string) => new TableCell({ children: [new Paragraph(text)] });
  // Filled by noteMark while the lines are turned into paragraphs, so the children have to be
  // built before the Document is made from these notes.
  const notes: Record<number, { children: Paragraph[] }> = {};
  const noteMark = () => {
    // Notes are numbered by how many there are already: the first mark finds none and becomes 1,
    // the next 2. As the lines are mapped from top to bottom, the numbers follow the text. The
    // same footnote text is used for whichever mark asks.
    const id = Object.keys(notes).length + 1;
    notes[id] = { children: [new Paragraph(footnote)] };
    return new FootnoteReferenceRun(id);
  };
  // The level of a counted clause is the place of its last "%": "%Term" has it at 0 and "%%A
  // year." at 1, so such a line must not have another "%" further on. The signs are cut off before
  // the text is stored. The split keeps "^" as a piece of its own only at the end of a line (or
  // before another "^"); with letters right behind it, it would stay ordinary text.
  const children = lines.map((line) =>
    line.startsWith("#")
      ? new Table({ rows: [new TableRow({ children: line.slice(1).split("|").map(cell) })] })
      : new Paragraph({
          heading: line.startsWith("=") ? "Heading1" : undefined,
          numbering: line.startsWith("%")
            ? { reference: "clauses", level: line.lastIndexOf("%") }
            : undefined,
          children: line
            .replace(/^(?:[*=]|%+)/, "")
            .split(/(?=\^)/)
            .map((text) =>
              text === "^" ? noteMark() : new TextRun({ text, bold: line.startsWith("*") || undefined }),
            ),
        }),
  );
  // The two levels show as "1." and "1.1", but Word works these out, so they are not in the text
  // of the paragraphs as typed numbers are. A header is made even when it is empty; its blank
  // paragraph is dropped again by lines.
  const made = new Document({
    footnotes: notes,
    numbering: {
      config: [{ reference: "clauses", levels: ["%1.", "%1.%2"].map((text, level) => ({ level, text })) }],
    },
    sections: [{ children, headers: { default: new Header({ children: [new Paragraph(header)] }) } }],
  });
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(made));
  return {
    // A record of changes goes to replaceText by default, and a list of records is for
    // fillTemplate. Calls on one desk have to be awaited in turn, because they share c.json and
    // often the output name too.
    async change(
      line: string,
      changes: Record<string, string> | Record<string, string>[],
      program = replaceText,
    ) {
      writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
      // The line is cut at blanks, so neither a name nor the value of an option may contain one.
      // "a.docx b.docx --track Ann" gives the source, the target and the options "--track" and
      // "Ann", and the file of changes is put between the two names. This is also why the tests
      // write " --track Ann" with a blank in front: the empty option then leaves no stray
      // argument.
      const [from = "", to = "", ...options] = line.split(" ");
      const { stdout } = await runCommand(program, { cwd, args: [from, "c.json", to, ...options] });
      // The program has to print one JSON value and nothing beside it on its standard output, or
      // the test stops here.
      return JSON.parse(stdout);
    },
    // Goes through the text parts and their paragraphs in the order the helpers give them. Empty
    // paragraphs are left out, so lists of expected lines need no entry for an empty header or
    // cell.
    async lines(name: string) {
      const file = await OfficePackage.open(readFileSync(path.join(cwd, name)), name);
      return (await textPartsOf(file)).flatMap(paragraphsIn).map(linesOfParagraph).filter(Boolean);
    },
  };
}

/**
 * Clauses are named here in many ways: by number and paragraph (第七条第二款), as the one before (前条),
 * as a list that shares its last word (第三、五条), as a range (第五条至第七条) and as those above (上述条款).
 * House numbers, days, sums and dates with the same digits stand between them and must not be
 * taken for references. The annex at the end has a number of its own.
 */
const LEASE = [
  ...["第一条 房屋", "长江路15号5幢502室，86平方米。", "第二条 租期", "自2026年5月1日起三年。"],
  ...[
    "第三条 租金",
    "每月5日前支付，逾期超过7天的按第七条第二款处理。",
    "第四条 押金",
    "共5000元，依前条支付。",
  ],
  ...[
    "第五条 维修",
    "费用按第三、五条分担。",
    "第六条 转租",
    "不得转租。",
    "第七条 违约",
    "一方违约的，支付违约金。",
  ],
  ...[
    "依据第七条第二款加收的，不再适用上述条款。",
    "第八条 解除",
    "（一）违反第五条至第七条；",
    "（二）逾期5天；",
  ],
  ...["附件一 清单", "依第五条维修的设施：空调5台。"],
];

// The heading of the fourth clause is replaced by a new fourth one and itself as the fifth. That
// change is reported as done, 第四条 to 第五条, while the old 第五条 to 第八条 are reported as a range that
// still needs 第六条 to 第九条.
test("all lines of a lease are shown that may name a clause with another number, and no sums, days or rooms", async () => {
  const { change, lines } = await desk(LEASE);
  const insurance = { "第四条 押金": "第四条 保险\n由乙方购买。\n第五条 押金" };
  // The answer must be the same whether the change is simply made or tracked under a name.
  for (const option of ["", " --track Ann"]) {
    const answer = await change(`a.docx b.docx${option}`, insurance);
    expect(answer).toMatchObject({
      numbersChanged: { 第四条: "第五条" },
      numbersToRenew: { "第五条 – 第八条": "第六条 – 第九条" },
    });
    // What is shown is the part of a line around the reference: "每月5日前支付，" is cut from the first
    // one. "（二）逾期5天；" is missing from the list although its 5 is also the number of a clause that
    // moves.
    expect(answer.linesToCheck).toEqual([
      ...["逾期超过7天的按第七条第二款处理。", "共5000元，依前条支付。", "费用按第三、五条分担。"],
      ...[
        "依据第七条第二款加收的，不再适用上述条款。",
        "（一）违反第五条至第七条；",
        "依第五条维修的设施：空调5台。",
      ],
    ]);
  }
  // Another paragraph of an article counts, too.
  expect(await change("a.docx c.docx", { "一方违约的，支付违约金。": "" })).toMatchObject({
    paragraphsChangedIn: ["第七条"],
    linesToCheck: ["逾期超过7天的按第七条第二款处理。", "依据第七条第二款加收的，不再适用上述条款。"],
  });
  // A few words added to a paragraph move no other paragraph and leave the clause about the same
  // thing, so even the range 第五条至第七条, which includes this clause, needs no look.
  expect(await change("a.docx c.docx", { "不得转租。": "不得转租或出借。" })).not.toHaveProperty(
    "linesToCheck",
  );
  // b.docx is what the last pass of the loop wrote, the tracked one. The six lines stand above the
  // new clause and have to come through untouched.
  expect(await lines("b.docx")).toEqual(expect.arrayContaining(LEASE.slice(0, 6)));
});

// Taking out the first paragraph below the second heading moves those behind it up by one, so a
// third paragraph named elsewhere is now another or none. The Spanish text also has a line that
// names the clause without a paragraph, with 15 days behind it; that one still leads to the right
// place and is not expected.
test.each([
  {
    language: "Spanish",
    text: [
      ...[
        "Cláusula 1ª. Objeto.",
        "Cláusula 2ª. Precio.",
        "Se paga por transferencia.",
        "Se revisa cada año.",
      ],
      ...["No hay comisión.", "Cláusula 3ª. Mora.", "Rige el tercer párrafo de la cláusula segunda."],
      ...[
        "Véase la cláusula 2ª, párrafo 4º.",
        "Según la cláusula 2ª, se avisa en 15 días.",
        "Cláusula 4ª. Ley.",
      ],
    ],
    gone: "Se paga por transferencia.",
    named: ["Rige el tercer párrafo de la cláusula segunda.", "Véase la cláusula 2ª, párrafo 4º."],
  },
  {
    language: "Dutch, which has a word for it that nothing here knows",
    text: [
      ...["Artikel 1. Doel.", "Artikel 2. Prijs.", "Men betaalt per bank.", "De prijs stijgt elk jaar."],
      ...["Artikel 3. Rente.", "Zie artikel 2, lid 3, en verder niets.", "Artikel 4. Recht."],
    ],
    gone: "Men betaalt per bank.",
    named: ["Zie artikel 2, lid 3, en verder niets."],
  },
])(
  "what may name a paragraph by its place in a clause is shown once that is another: $language",
  async ({ text, gone, named }) => {
    const { change } = await desk(text);
    for (const option of ["", " --track Ann"]) {
      const { linesToCheck } = await change(`a.docx b.docx${option}`, { [gone]: "" });
      expect(linesToCheck).toEqual(named);
    }
    // Finds the last line of clause 2, the one above the first line whose second word begins with
    // 3: "No hay comisión." in Spanish, "De prijs stijgt elk jaar." in Dutch. Neither a
    // replacement in the same place nor a paragraph added behind this line changes the place of an
    // earlier paragraph, so both are harmless.
    const last = text[text.findIndex((line) => /^\S+ 3/.test(line)) - 1] ?? "";
    for (const harmless of [{ [gone]: "Cash." }, { [last]: `${last}\nCash.` }])
      expect(await change("a.docx c.docx", harmless)).not.toHaveProperty("linesToCheck");
  },
);

// Once the first table has gone, 表3-2 becomes 表3-1 and 表3-3 becomes 表3-2. References that leave
// out the word, use a point for the dash, add a letter or span a range must be found as well. A
// depth of 3.2 m, a price of 3.3元/kg, three times in March and 表4-3 have similar digits and must
// not show up.
test("each way to name a figure is shown, in footnotes and headers too, and those are right that were renewed with their captions", async () => {
  const text = [
    ...[
      "表3-1 湖",
      "#a",
      "如表3-2和3-3所示。",
      "表3-2 河",
      "#b",
      "表3-1～3-3为均值，水深3.2 m。",
      "表3-3 海",
      "#表3-3",
    ],
    ...["见表3-3。", "表3.3a与上表不同。^", "2026年3月共3次，表4-3除外。", "成本约为3.3元/kg。"],
  ];
  const { change, lines } = await desk(text, { footnote: "参见表3-3。", header: "第三章 表3-3" });
  // A key that begins with "[Table]" and goes on with the caption takes out the table together
  // with that caption.
  const gone = { "[Table]\n表3-1 湖": "" };
  const answer = await change("a.docx b.docx", gone);
  expect(answer.linesToCheck).toEqual([
    ...[
      "如表3-2和3-3所示。",
      "表3-1～3-3为均值，水深3.2 m。",
      "表3.3a与上表不同。",
      "第三章 表3-3",
      "参见表3-3。",
    ],
  ]);
  // Very short lines have a list of their own. The program has not touched them: 见表3-3。 is still
  // in b.docx, although the caption it meant is now 表3-2.
  expect(answer.shortLinesToCheck).toEqual(["表3-3", "见表3-3。"]);
  expect(await lines("b.docx")).toEqual(expect.arrayContaining(["表3-1 河", "表3-2 海", "见表3-3。"]));
  // Here the captions are renewed by the changes themselves, and they must not be counted down a
  // second time. The phrase 表3-3 does not occur in "如表3-2和3-3所示。", where the second number lacks
  // its word, so this line comes out half renewed as 如表3-1和3-3 and is listed among the new lines.
  const renewed = await change("a.docx c.docx", { ...gone, "表3-2": "表3-1", "表3-3": "表3-2" });
  expect(renewed.linesToCheck).toEqual(["表3-1～3-3为均值，水深3.2 m。", "表3.3a与上表不同。"]);
  expect(renewed.newLinesToCheck).toEqual(["如表3-1和3-3所示。"]);
  expect(await lines("c.docx")).toEqual(expect.arrayContaining(["表3-1 河", "表3-2 海", "见表3-2。"]));
  // Only a reader can tell whether this was put right before the tables counted on, or with them.
  const corrected = await change("a.docx d.docx", { ...gone, "如表3-2和3-3所示": "如表3-1和3-2所示" });
  expect(corrected.newLinesToCheck).toEqual(["如表3-1和3-2所示。"]);
});

// A number behind a word for notes is listed as a line to check, while one that merely could be a
// note, such as "They kept 3", goes to mayNameNotes in a few words. Figures like "3.2 mm", "2 %"
// and "9 years" are in neither list, the last because there are just three notes.
test.each([
  {
    text: [
      ...[
        "Reefs grow in 9 years.^",
        "They kept 3 boats.^",
        "Rivers carry salt.^",
        "It rose by 3.2 mm and by 2 %.",
      ],
      ...["See note 3.", "As note 2 says, 3 boats came back.", "On prices see the words at 3."],
    ],
    lines: ["See note 3.", "As note 2 says, 3 boats", "the words at 3."],
    others: ["They kept 3"],
  },
  {
    text: [...["礁石生长。^", "寺中有3座磨坊。^", "河水上涨。^", "参见注2。", "如脚注3所述,有2座桥。"]],
    lines: ["参见注2。", "如脚注3所述,有2座桥。"],
    others: ["寺中有3"],
  },
])("typed references to notes are shown in $text.0, and other numbers beside their words", async (one) => {
  const { change } = await desk(one.text, { footnote: "Ito" });
  // The mark of a footnote is no text in the document, so it has to be taken off before a line can
  // serve as a key.
  const [first = ""] = one.text.map((line) => line.replace("^", ""));
  for (const option of ["", " --track Ann"]) {
    // The 9 in "[^9]" only ties the mark to its text and is not the number the note gets. The new
    // note stands before the three old ones, so they go from 1 – 3 to 2 – 4.
    const came = await change(`a.docx b.docx${option}`, { [first]: `${first}[^9]\n[^9]: Kim` });
    expect(came.linesToCheck).toEqual(one.lines);
    expect(came.mayNameNotes.split(" | ")).toEqual(one.others);
    expect(came.notesChanged).toEqual({ "footnote 1 – footnote 3": "footnote 2 – footnote 4" });
    // Without the first line its note goes too. The object is matched in part, so what is said
    // about the notes behind it is left open here.
    const went = await change(`a.docx b.docx${option}`, { [first]: "" });
    expect(went).toMatchObject({ linesToCheck: one.lines, notesChanged: { "footnote 1": "taken out" } });
  }
  expect(await change("a.docx b.docx", { [first]: `${first}!` })).not.toHaveProperty("notesChanged");
});

// With thirty notes nearly each number in the text could mean one. To keep the answer short,
// numbers are gathered behind the words before them and cut after five: the lines give "grew 1",
// "grew 2" and so on, which become one entry that ends in "…".
test("of a paper with many numbers, each word before them is shown once", async () => {
  const lines = Array.from(
    { length: 30 },
    (_, index) => `Reef ${index} grew ${index + 1} mm in ${index + 3} days.^`,
  );
  const { change } = await desk([...lines, "See note 12."], { footnote: "Ito" });
  const answer = await change("a.docx b.docx", { "Reef 0": "Reef[^99] 0\n[^99]: Kim" });
  expect(answer.linesToCheck).toEqual(["See note 12."]);
  expect(answer.mayNameNotes).toBe("0 grew 1, 2, 3, 4, 5, … | mm in 3, 4, 5, 6, 7, …");
});

// When Figure 2 goes, a 3 may be out of date wherever it stands. Lines that say "Figure" or
// "figs." are shown as lines to check, and so is the caption of Figure 3. The 3 in "m−3", "CO3" or
// "Pl. 3" ends up in otherNumbers with a few words around it, so that a reader can decide.
test("measures are no figures, and stand among few words beside what may name one", async () => {
  const { change } = await desk([
    ...["Figure 1 Soil", "#a", "Figure 2 Rain", "#b", "Figure 3 Wind", "#c", "It held 7.3 kg m−3 on 30 km2."],
    ...["Figure 1 has CO3 in plot 9 and plot 8, not in plot 3.", "So has Pl. 3.", "See Pl. 2, 3 for more."],
    ...["Rain fell 5 m above the lake.", "Figure 3 suggests rain.", "As figs. 1 and 3 show, it rains."],
  ]);
  const answer = await change("a.docx b.docx", { "[Table]\nFigure 2 Rain": "" });
  expect(answer).toMatchObject({
    numbersChanged: { "Figure 2": "taken out" },
    linesToCheck: ["Figure 3 Wind", "Figure 3 suggests rain.", "As figs. 1 and 3 show, it rains."],
    otherNumbers: expect.stringMatching(/kg m−3 on .*30 km2.*has CO3 in .*has Pl\. 3\..*See Pl\. 2, 3 for/),
  });
  expect(await change("a.docx b.docx", { "it rains.": "it snows." })).not.toHaveProperty("numbersChanged");
});

/** Each that may be told nowhere else, since it looks like no reference. */
const ODD: [label: string, naming: string, others: string][] = [
  [
    "%ª.- ",
    "1ª-5ª|la 2A-5|6/7|pacto núm. 6|cl.7|v. 4ª|nº5|punto 7.1|§4-6|«5»|CL5|4ª y 6ª",
    "86 m2|1.850,00 €|5/2024",
  ],
  ["%. ", "s.4|ss 5-6|cll 4/5|cl 6(b)|5 and 6 above|No.4|#5|clause-5|IV and VI", "$4,500|9/11|24.318.772-K"],
  ["Cláusula %.ª - ", "n.º 5 infra|da 4.ª e da 5.ª|itens 4.º/5.º|b) da 6|cf. 4.ª", "R$ 4.000|5.12.2026"],
  ["§ % ", "Nr. 4|Ziff.5|Z 6|5.2|§§4f.|Nach 4 und 6|P.5|4(1)", "4.500 €|5.4.2026"],
  ["第%条 ", "依五处理|第4条及（五）|四、五两条|条款5|4至6", "5000元|2026年"],
];

// The same seven clauses are written with a different label in each case, and then named in forms
// that are hard to tell from sums and dates. The first list has to be found completely, the second
// not at all.
test.each(ODD)(
  "each number that something else has now is shown, however a text with %j writes it",
  async (label, naming, others) => {
    // With the label "%. " this gives "1. AA" to "7. GG". The doubled letters make names that are
    // easy to tell apart.
    const clauses = [..."ABCDEFG"].map(
      (name, place) => `${label.replace("%", `${place + 1}`)}${name}${name}`,
    );
    const { change } = await desk([
      ...clauses.flatMap((clause) => [clause, "Lorem ipsum, lorem dolor, lorem sit."]),
      ...[...naming.split("|"), ...others.split("|")].map((one) => `Lorem ${one} ipsum.`),
    ]);
    // A clause is put above the fourth and takes its number, so the old fourth to seventh need 5
    // to 8. They have to come out as one range, which is why a single key is expected.
    const [, , , fourth = ""] = clauses;
    const {
      numbersToRenew,
      linesToCheck = [],
      otherNumbers,
    } = await change("a.docx b.docx", {
      [fourth]: `${fourth}New\nDolor.\n${fourth}`,
    });
    expect(Object.keys(numbersToRenew)).toHaveLength(1);
    // It does not matter which of the two places shows a reference. If there are no other numbers,
    // join turns the missing value into an empty text.
    const shown = [...linesToCheck, otherNumbers].join("\n");
    expect(naming.split("|").filter((one) => !shown.includes(one))).toEqual([]);
    expect(others.split("|").filter((one) => shown.includes(one))).toEqual([]);
  },
);

// No number moves in these cases; what stands below a number is exchanged. A line that names
// clause 3, or a range from 2 to 4, now leads to different content, while one that names only the
// fourth is still right. In the second case the heading stays and just its sub-clause changes,
// which has to count as well.
test.each<[string, string[], Record<string, string>, Record<string, unknown>]>([
  [
    "is about something else, by whatever word the text names it",
    [
      ...["1. Se entrega aceite.", "2. El precio es de 900 €.", "3. La entrega es en Vigo en una semana."],
      ...[
        "4. El Proveedor asegura la carga.",
        "5. El retraso cuesta 50 €, según el punto 3, y no el punto 4.",
        "6. Cesan los puntos 2 a 4.",
      ],
    ],
    { "La entrega es en Vigo en una semana.": "La garantía dura un año." },
    { linesToCheck: ["según el punto 3, y no el punto", "Cesan los puntos 2 a 4."] },
  ],
  [
    "has another sub-clause, also in a range around it",
    [
      ...[
        "*第一条 标的",
        "1.1 乙方供应大米。",
        "*第二条 价款",
        "2.1 总价为48,500元。",
        "*第三条 交货",
        "3.1 在上海交货。",
      ],
      ...[
        "*第四条 保险",
        "4.1 乙方负责投保。",
        "*第五条 其他",
        "5.1 第二条至第四条中止履行。",
        "5.2 第三条不适用。",
        "5.3 第四条除外。",
      ],
    ],
    { "在上海交货。": "双方每年审计账目。" },
    { linesToCheck: ["5.1 第二条至第四条中止履行。", "5.2 第三条不适用。"] },
  ],
])(
  "what names a clause is shown when it %s, and what names others is not",
  async (_, text, changes, told) => {
    const { change } = await desk(text);
    expect(await change("a.docx b.docx", changes)).toMatchObject(told);
  },
);

// The old clause 3 becomes 4, so each of the ninety cells with a 3 might name it. The one sentence
// in running text comes after all these tables in the document and must still be among the numbers
// that are shown. Those left out are given as a count, some thirty, with a hint how to search for
// them.
test("of many numbers those in running text are shown first, and the others can be searched for", async () => {
  const rows = Array.from({ length: 90 }, (_, place) => `#Soil ${place} has 3`);
  const { change } = await desk([
    ...["1. Aims", "2. Soil", ...rows, "3. Rain", "It fell as under 3, on all plots.", "4. End"],
    "Under trees, under roofs and under rocks it did not.",
  ]);
  const { otherNumbers } = await change("a.docx b.docx", { "2. Soil": "2. Sea\n3. Soil" });
  expect(otherNumbers).toContain("as under 3, on");
  expect(otherNumbers).toMatch(/\| 3\d more, 3\d of them in tables: search the text for .*3/);
});

/**
 * Clause 2 deals with a price and with a delivery and is named twice, once in figures and once in
 * words. Clause 3 is named once. So it can be told whether a report follows the clause that has
 * really changed.
 */
const SALE = [
  ...["1ª.- Objeto", "Se vende el barco."],
  ...["2ª.- Precio y entrega", "El precio es de 5.000 €. La entrega es en mayo, en Cangas."],
  ...["3ª.- Gastos de [Parte]", "Los de la entrega de la cláusula 2ª."],
  ...["4ª.- Mora", "El retraso (cláusula segunda) cuesta 10 €. Ver la cláusula 3ª.", "5ª.- Fuero", "Cangas."],
];
/**
 * In the order of the text: the first two pieces name clause 2 and the last names clause 3, which
 * is what the slices below rely on.
 */
const NAMING_ONE = ["de la cláusula 2ª.", "retraso (cláusula segunda) cuesta 10 €.", "Ver la cláusula 3ª."];

// A clause needs a look when part of its content leaves it, its heading changes or its number goes
// to another. This holds even where the reference was renewed in the same run, as "Ver la cláusula
// 4ª." in the first case. A new date, a higher price or a filled blank leaves the clause what it
// was, so nothing may be shown.
test.each<[string, Record<string, string>, string[]]>([
  [
    "is parted",
    {
      "2ª.- Precio y entrega": "2ª.- Precio",
      "5.000 €. La entrega": "5.000 €.\n3ª.- Entrega\nLa entrega",
      ...{ "3ª.- Gastos": "4ª.- Gastos", "4ª.- Mora": "5ª.- Mora", "5ª.- Fuero": "6ª.- Fuero" },
      "la cláusula 3ª": "la cláusula 4ª",
    },
    [...NAMING_ONE.slice(0, 2), "Ver la cláusula 4ª."],
  ],
  [
    "loses a sentence to another",
    {
      " La entrega es en mayo, en Cangas.": "",
      "5ª.- Fuero": "5ª.- Fuero\nLa entrega es en mayo, en Cangas.",
    },
    NAMING_ONE.slice(0, 2),
  ],
  ["gets another heading", { "Gastos de": "Seguro de" }, NAMING_ONE.slice(2)],
  [
    "gets a new one behind it",
    { "en mayo, en Cangas.": "en mayo.\n3ª.- Aval\nNinguno." },
    ["Ver la cláusula 3ª.", ...NAMING_ONE.slice(0, 2)],
  ],
  ["is reworded", { "es en mayo, en Cangas": "será en junio, en Vigo" }, []],
  ["costs more", { "5.000 €": "6.000 €", "10 €": "20 €" }, []],
  ["is filled", { "[Parte]": "Ana Rey Lago" }, []],
])(
  "where a clause %s, each line is shown that may lead elsewhere, and no other",
  async (_, changes, expected) => {
    const { change } = await desk(SALE);
    // The lists are joined with linesToCheck in front, so an expected order need not be the order
    // of the text.
    const { linesToCheck = [], newLinesToCheck = [] } = await change("a.docx b.docx", changes);
    expect([...linesToCheck, ...newLinesToCheck]).toEqual(expected);
  },
);

/**
 * Kept as a constant because the changes must repeat the exact words of the document, both to find
 * the point and to set it again below another heading.
 */
const STRIKE = "No se aplicará en caso de huelga.";

// The range 1 to 3 keeps its numbers in all three changes, yet it no longer covers the same
// things. In the first, point two of the third clause becomes clause 4, and the clauses behind go
// on to 5 and 6. In the second, the whole of clause 2 is about insurance, and in the third only
// the text below its heading is.
test.each([
  ["%.- ", "3.1. |3.2. ", "las cláusulas 1 a 3."],
  ["%.- ", "a) |b) ", "las cláusulas 1 a 3."],
  [
    "PRIMERA.- |SEGUNDA.- |TERCERA.- |CUARTA.- |QUINTA.- |SEXTA.- ",
    "a) |b) ",
    "cláusulas primera a tercera.",
  ],
])(
  "a range is shown once a clause within it is exchanged, says something else below its heading, or loses a point, with labels as %j and %j",
  async (label, points, range) => {
    // Labels come as a pattern with "%" or as a list of six words. The document uses five of them;
    // the sixth is for its last clause after one has been added.
    const labels = label.includes("%")
      ? [1, 2, 3, 4, 5, 6].map((number) => label.replace("%", `${number}`))
      : label.split("|");
    const [one, two, three, four, five, six] = labels;
    const [first, second] = points.split("|");
    const { change } = await desk([
      ...[`${one}Objeto`, "Pescado.", `${two}Precio`, "Mil euros.", `${three}Multas`],
      ...[`${first}Por retraso, 50 € al día.`, `${second}${STRIKE}`],
      ...[`${four}Fuerza mayor`, `Suspende ${range}`, `${five}Fuero`, "Vigo."],
    ]);
    const renumbered = { [`${four}Fuerza`]: `${five}Fuerza`, [`${five}Fuero`]: `${six}Fuero` };
    for (const changes of [
      { [`${second}${STRIKE}`]: `${four}Excepciones\n${STRIKE}`, ...renumbered },
      { [`${two}Precio`]: `${two}Seguro`, "Mil euros.": "El vendedor asegura el pescado." },
      { "Mil euros.": "El vendedor asegura el pescado." },
    ])
      expect((await change("a.docx b.docx", changes)).linesToCheck).toEqual([expect.stringContaining(range)]);
    // A different sum leaves the point about the same thing, so the range stays quiet.
    expect(await change("a.docx b.docx", { "50 €": "60 €" })).not.toHaveProperty("linesToCheck");
  },
);

/** A row of clauses: "|" parts the number from its text, in a line or by the sides of two cells. */
const DEPOSIT = [
  "1.|Rent. It is due monthly.",
  "2.|Deposit. Three rents.",
  "3.|Pets. None, save under clause 2.",
];
/**
 * The third clause names the second, the one that the cases below exchange or take out.
 */
const KEYS = [
  "第一条|乙方每日打扫办公室。",
  "第二条|乙方妥善保管全部钥匙。",
  "第三条|丢失钥匙的，按第二条赔偿。",
];

// In the last case the headings are cut down to bare numerals, 第二条 to 二, while the text goes on
// saying 第二条. The reference has to be matched by its number and not by the spelling of the label.
test.each<[string, string[], Record<string, string>, Record<string, string>, string]>([
  [
    "2.",
    [...DEPOSIT, "4.|Law. English."],
    { "Deposit. Three rents.": "Garden. The tenant mows it." },
    { Three: "Four", "due monthly": "paid each month" },
    "under clause 2.",
  ],
  [
    "第二条",
    [...KEYS, "第四条|适用中国法律。"],
    { "乙方妥善保管全部钥匙。": "甲方提供清洁工具和材料。" },
    { 每日: "每周", 全部: "所有" },
    "按第二条赔偿。",
  ],
  [
    "二",
    [...KEYS, "第四条|适用中国法律。"].map((line) => line.replace(/^第(.)条/, "$1")),
    { "乙方妥善保管全部钥匙。": "甲方提供清洁工具和材料。" },
    { 每日: "每周", 全部: "所有" },
    "按第二条赔偿。",
  ],
])(
  "what names a clause %s is shown once that says something else or nothing, in a table and outside",
  async (_, clauses, exchanged, reworded, naming) => {
    // The text of the second clause is used as the key twice: once with new content and once with
    // nothing, which empties the clause.
    const [old = ""] = Object.keys(exchanged);
    // The same row is tried as plain lines, "2. Deposit. Three rents.", and as tables in which the
    // number and the text have a cell each. There the number stays behind when the text is taken
    // out.
    for (const lines of [clauses.map((one) => one.replace("|", " ")), clauses.map((one) => `#${one}`)]) {
      const { change } = await desk([...lines, "Signed."]);
      for (const changes of [exchanged, { [old]: "" }]) {
        const { linesToCheck } = await change("a.docx b.docx", changes);
        expect(linesToCheck).toContainEqual(expect.stringContaining(naming));
      }
      // A single word exchanged for another of the same sense is no new content, so these
      // replacements must not raise a warning.
      expect(await change("a.docx b.docx", reworded)).not.toHaveProperty("linesToCheck");
    }
  },
);

// Read as the numbers of captions, 700, 300 and 500 would be out of order and a false warning
// would follow. Only 表 with its number may count.
test("samples that are called BC300 are no captions, in a table or in the title of one", async () => {
  const { change } = await desk(["表1  BC700的粒径", "#BC300", "表2  河", "#BC500", "表3  海", "#a"]);
  const answer = await change("a.docx b.docx", { "[Table]\n表2  河": "" });
  expect(answer.numbersChanged).toMatchObject({ "表 2": "taken out" });
  expect(answer).not.toHaveProperty("captionsOutOfOrder");
});

// Numbers follow the tables that go or get their word back, and nothing else is tidied. A gap that
// was there stays: 3-1, 3-2 and 3-4 without the first become 3-1 and 3-3. A continued table keeps
// the number of its table, and taking out just the continuation moves none. Dashes, brackets and
// Chinese numerals are kept as each caption had them, so 表三—五 becomes 表三—四.
test.each([
  ["a caption gets its missing word back", "表3-1|3-2|表3-3", { "3-2 乙": "表3-2 乙" }, "表3-1|表3-2|表3-3"],
  ["one had another word", "表3-1|图3-2|表3-3", { "图3-2 乙": "表3-2 乙" }, "表3-1|表3-2|表3-3"],
  [
    "one gets its word back while another goes",
    "表3-1|3-2|表3-3",
    { "[Table]\n表3-1 甲": "", "3-2 乙": "表3-2 乙" },
    "表3-1|表3-2",
  ],
  [
    "a table goes on behind a page",
    "表3-1|表3-2|续表3-2|表3-3|续表3-3",
    { "[Table]\n表3-1 甲": "" },
    "表3-1|续表3-1|表3-2|续表3-2",
  ],
  [
    "only the rest of a table goes",
    "表3-1|表3-2|续表3-2|表3-3|续表3-3",
    { "[Table]\n续表3-2 丙": "" },
    "表3-1|表3-2|表3-3|续表3-3",
  ],
  ["a gap was there before", "表3-1|表3-2|表3-4", { "[Table]\n表3-1 甲": "" }, "表3-1|表3-3"],
  [
    "each keeps the form of its number",
    "表3-1|表3—2|表三．3|表（3－4）|表三—五",
    { "[Table]\n表3—2 乙": "" },
    "表3-1|表三．2|表（3－3）|表三—四",
  ],
])("typed captions count on only where one went: %s", async (_, before, changes, after) => {
  const names = [..."甲乙丙丁戊"];
  // Each caption gets a name of one character, an empty table and a line of text, so "表3-1"
  // becomes "表3-1 甲". A case can have five captions at most, one for each name.
  const text = before.split("|").flatMap((label, index) => [`${label} ${names[index]}`, "#", "文。"]);
  const { change, lines } = await desk([...text, "见表3-3。"]);
  const answer = await change("a.docx b.docx", changes);
  // Captions are told from other lines by their end, a blank and a single character. The last two
  // characters are then cut off, which leaves the label for comparison.
  const captions = (await lines("b.docx")).filter((line) => / .$/.test(line));
  expect(captions.map((line) => line.slice(0, -2)).join("|")).toBe(after);
  // Where no number went, nobody has to look for other ones.
  expect("linesToCheck" in answer).toBe(
    Object.keys(changes).some((phrase) => phrase.startsWith("[Table]\n表")),
  );
});

// 第3条 and 第三条 are the same number in two forms, so changing one to the other moves nothing. The
// last run shows it again: the row is read as 1, 2, 3, 5, 5, with the 3 typed as a figure, and the
// double 5 is told instead of being counted on.
test("a clause with another form of its number moves no other, and two with one number are named", async () => {
  const { change } = await desk(LEASE);
  await change("a.docx b.docx", { "第三条 租金": "第3条 租金" });
  const back = await change("b.docx c.docx", { 第3条: "第三条" });
  expect(back.numbersChanged).toEqual({ 第3条: "第三条" });
  expect(back).not.toHaveProperty("numbersToRenew");
  const answer = await change("b.docx c.docx", { "第四条 押金": "第五条 押金" });
  expect(answer.clausesOutOfOrder).toEqual({ "第…条": "1, 2, 3, 5, 5, 6, 7, 8" });
});

// The new clause takes number 3, so the old 3 and 4 need 4 and 5. Both are named in the text in a
// form that may differ from the headings, and a range that ends at 4 is affected too.
test.each([
  ["Cláusula 4.ª", (count: number) => `Cláusula ${count}.ª`],
  ["4ª.", (count: number) => `${count}ª.`],
  ["Artículo 4º.-", (count: number) => `Artículo ${count}º.-`],
])("clauses typed as %s count on, and what names them is shown", async (_, label) => {
  const names = ["Objeto", "Renta", "Fianza", "Fuero"];
  const text = names.flatMap((name, index) => [`${label(index + 1)} ${name}`, "Según lo pactado."]);
  const { change } = await desk([
    ...text,
    "El impago de la cláusula 3 y del artículo 4.º resuelve el contrato.",
    "Rigen las cláusulas 1.ª-4.ª.",
  ]);
  const fianza = `${label(3)} Fianza`;
  const answer = await change("a.docx b.docx", { [fianza]: `${label(3)} Obras\nNinguna.\n${fianza}` });
  // The report gives labels without the marks that follow the ordinal sign: "Artículo 3º.-" is cut
  // to "Artículo 3º", while "Cláusula 3.ª" has nothing behind the sign and stays whole.
  const [three, four, five] = [3, 4, 5].map((count) => label(count).replace(/(?<=[ªº]).+/, ""));
  expect(answer.numbersToRenew).toEqual({ [`${three} – ${four}`]: `${four} – ${five}` });
  expect(answer.linesToCheck).toEqual([
    "de la cláusula 3 y del artículo 4.º resuelve el",
    "las cláusulas 1.ª-4.ª.",
  ]);
});

// Here the answer is the row as it now reads, for a person to judge, and not a list of new
// numbers. The changes call the new clause the third and the old third the fourth, but leave the
// last heading alone, so two fourth ones stand in the expected row.
test.each([
  ["PRIMERA.-|SEGUNDA.-|TERCERA.-|CUARTA.-", "la cláusula tercera"],
  ["PRIMERA:|SEGUNDA:|TERCERA:|CUARTA:", "la cláusula cuarta"],
  ["CLÁUSULA PRIMERA.|CLÁUSULA SEGUNDA.|CLÁUSULA TERCERA.|CLÁUSULA CUARTA.", "la cláusula cuarta"],
  [
    "Article the First:|Article the Second:|Article the Third:|Article the Fourth:",
    "under article the third",
  ],
])("where numbers are words, such as %s, a reader gets the row and what names it", async (row, naming) => {
  const labels = row.split("|");
  const [, , third = "", fourth = ""] = labels;
  const names = ["Objeto", "Renta", "Fianza", "Fuero"];
  const text = names.flatMap((name, index) => [`${labels[index]} ${name}`, "Según lo pactado."]);
  const { change, lines } = await desk([...text, `Se aplica ${naming}.`]);
  const added = [`${third} Obras`, "No se harán obras.", `${fourth} Fianza`];
  for (const option of ["", " --track Ann"]) {
    const answer = await change(`a.docx b.docx${option}`, { [`${third} Fianza`]: added.join("\n") });
    expect(rowIn(answer)).toEqual([
      ...[`${labels[0]} Objeto`, `${labels[1]} Renta`, `${third} Obras`],
      ...[`${fourth} Fianza`, `${fourth} Fuero`],
    ]);
    expect(answer.linesToCheck).toEqual([expect.stringContaining(naming)]);
    expect(await lines("b.docx")).toEqual(expect.arrayContaining(added));
  }
  // Whoever only writes other words has moved none.
  const same = await change("a.docx c.docx", { [`${third} Fianza`]: `${third} Aval` });
  expect(same).not.toHaveProperty("numberedLines");
});

// Headings of one row may mix words, figures, ordinals, brackets and letters, and the row must
// still be seen as one. The sentences carry bait: "4 euros", "5 °C", "3 kg" and "3 Tage" repeat
// numbers of clauses without naming any, and the new line "3 mesas y 4 sillas." begins like a
// heading without being one of the expected row.
test.each([
  [
    "clauses in words and in figures",
    "PRIMERA.- Objeto|SEGUNDA.- Renta|CLÁUSULA TERCERA (3).- Aval|CUARTA (4.ª).- Obras|Sección 5 Fuero",
    "Rige la cláusula 4ª. Son 4 euros.",
    { "SEGUNDA.- Renta": "SEGUNDA.- Uso\nVivienda.\nTERCERA.- Renta" },
    "PRIMERA.- Objeto|SEGUNDA.- Uso|TERCERA.- Renta|CLÁUSULA TERCERA (3).- Aval|CUARTA (4.ª).- Obras|Sección 5 Fuero",
    ["Rige la cláusula 4ª."],
  ],
  [
    "a heading in another form than the one before",
    "PRIMERA.- Objeto|SEGUNDA.- Renta|TERCERA.- Aval|CUARTA.- Fuero",
    "Rige la cláusula tercera.",
    { "TERCERA.- Aval": "TERCERA.- Uso\nVivienda.\nCLÁUSULA CUARTA (4).- Aval" },
    "PRIMERA.- Objeto|SEGUNDA.- Renta|TERCERA.- Uso|CLÁUSULA CUARTA (4).- Aval|CUARTA.- Fuero",
    ["Rige la cláusula tercera."],
  ],
  [
    "ordinals with a point, and with a degree sign",
    "PRIMERA. Objeto|SEGUNDA. Renta|Cláusula 3.ª Aval|4.ª Obras|5°. Fuero",
    "Rige la cláusula 4.ª a 5 °C.",
    { "SEGUNDA. Renta": "SEGUNDA. Uso\nVivienda.\nSEGUNDA. Renta" },
    "PRIMERA. Objeto|SEGUNDA. Uso|SEGUNDA. Renta|Cláusula 3.ª Aval|4.ª Obras|5°. Fuero",
    ["Rige la cláusula 4.ª"],
  ],
  [
    "numbers without a mark",
    "PRIMERA.- Objeto|SEGUNDA.- Renta|3ª Aval|4 Obras|QUINTA.- Fuero",
    "Rigen las cláusulas cuarta y 5ª.",
    { "SEGUNDA.- Renta": "SEGUNDA.- Uso\n3 mesas y 4 sillas.\nSEGUNDA.- Renta" },
    "PRIMERA.- Objeto|SEGUNDA.- Uso|SEGUNDA.- Renta|3ª Aval|4 Obras|QUINTA.- Fuero",
    ["las cláusulas cuarta y 5ª."],
  ],
  [
    "words with their text right behind them",
    "Cláusula PRIMERA Uso.|Cláusula SEGUNDA Renta.|Cláusula TERCERA Aval.|Cláusula CUARTA Fuero.",
    "Rige la cláusula cuarta.",
    { "Cláusula SEGUNDA Renta.": "Cláusula SEGUNDA Obras.\nNinguna.\nCláusula SEGUNDA Renta." },
    "Cláusula PRIMERA Uso.|Cláusula SEGUNDA Obras.|Cláusula SEGUNDA Renta.|Cláusula TERCERA Aval.|Cláusula CUARTA Fuero.",
    ["Rige la cláusula cuarta."],
  ],
  [
    "numbers with a sign of their own",
    "Pacto n.º 1 Uso.|Pacto n.º 2 Renta.|Pacto n.º 3 Aval.|Pacto n.º 4 Fuero.",
    "Rige el pacto 4.",
    { "Pacto n.º 2 Renta.": "" },
    "Pacto n.º 1 Uso.|Pacto n.º 3 Aval.|Pacto n.º 4 Fuero.",
    ["Rige el pacto 4."],
  ],
  [
    "letters",
    "A. Goods|B. Price|C. Term|D. Law",
    "Clause C ends with section D. In 2 days, 3 kg are due.",
    { "B. Price": "" },
    "A. Goods|C. Term|D. Law",
    ["Clause C ends with section D."],
  ],
  [
    "a paragraph between two numbers",
    "§ 1 Miete|§ 2 Dauer|§ 2a Tiere|§ 3 Haftung",
    "Es gilt § 2a, für 3 Tage.",
    { "§ 1 Miete": "§ 1 Ort\nBonn.\n§ 2 Miete" },
    "§ 1 Ort|§ 2 Miete|§ 2 Dauer|§ 2a Tiere|§ 3 Haftung",
    ["Es gilt § 2a,"],
  ],
  [
    "annexes that are written in one word",
    "附件一 清单|附件二 价格|附件三 图纸",
    "见附件三，共3天。",
    { "附件一 清单": "" },
    "附件二 价格|附件三 图纸",
    ["见附件三，共3天。"],
  ],
])("a row is whatever counts on, such as %s", async (_, row, text, changes, expected, naming) => {
  const { change } = await desk([...row.split("|").flatMap((line) => [line, "Lorem ipsum."]), text]);
  const answer = await change("a.docx b.docx", changes);
  // Other lines that begin with a number are shown as well.
  const all = expected.split("|");
  // Lines that are not expected are dropped before the comparison, so this proves that the row is
  // there in full and in its order, not that nothing else is listed.
  expect(rowIn(answer).filter((line) => all.includes(line))).toEqual(all);
  expect(answer.linesToCheck).toEqual(naming.map((one) => expect.stringContaining(one)));
  // "附件一" begins as "图1" does.
  expect(answer).not.toHaveProperty("figuresTakenOut");
});

// Without point b) the gas moves up, and a reference to point c) or 3 misses it. The points belong
// to 2.1 where the line above them has that number, and directly to clause 2 where it has none, so
// the references differ with that line.
test.each([
  ["2.1. La arrendataria paga:", "a) |b) |c) ", ["apartado 2.1.c)", "apartado 2.1(c)", "apartado 2.1 c)"]],
  ["Sigue la lista:", "a) |b) |c) ", ["apartado 2.b)", "cláusula segunda.b)"]],
  ["Sigue la lista:", "(1) |(2) |(3) ", ["apartado 2.3)", "cláusula 2(3)"]],
])("a reference is shown that names a point below %j with its clause", async (above, labels, references) => {
  // The labels keep their closing blank when they are split, which gives "b) la luz;". There are
  // three texts for them, so a case needs exactly three labels.
  const points = labels
    .split("|")
    .map((label, place) => `${label}${["el agua", "la luz", "el gas"][place]};`);
  const { change } = await desk([
    ...["1. Objeto. Local.", "2. Gastos.", above, ...points],
    ...["3. Fuero. Tarragona.", ...references.map((one) => `Subsiste lo que se ha pactado en el ${one}.`)],
  ]);
  const { linesToCheck } = await change("a.docx b.docx", { [points[1] ?? ""]: "" });
  expect(linesToCheck).toEqual(references.map((one) => expect.stringContaining(one)));
});

// Point (b) turns into Section 3 and the old third section is renewed to 4, so the sections count
// from 1 to 4 without a fault and no row is shown. What remains is the reference to 2(b), which
// has lost its target.
test.each([
  ["(a) |(b) ", "Section 2(b)"],
  ["(1) |(2) ", "Section 2(2)"],
])("a point %j that becomes a clause is missed where it was named", async (labels, reference) => {
  const [first = "", second = ""] = labels.split("|");
  const { change } = await desk([
    ...[`Section 1. Term. Two years, unless ended under ${reference}.`, "Section 2. Termination."],
    ...[`${first}For convenience.`, `${second}For cause.`, "Section 3. Law. Spain."],
  ]);
  const answer = await change("a.docx b.docx", {
    [`${second}For cause.`]: "Section 3. Termination for cause.",
    "Section 3. Law.": "Section 4. Law.",
  });
  expect(answer.linesToCheck).toEqual([expect.stringContaining(reference)]);
  expect(answer).not.toHaveProperty("numberedLines");
});

/**
 * The points start again at 1 below each article. Taken as one row they would read 1, 2, 1, 2, 1,
 * 2.
 */
const ARTICLES = [
  ...["第一条 价款", "1. 总价十万元。", "2. 按月付。", "第二条 付款", "1. 每月付款。", "2. 验收付清。"],
  ...["第三条 违约", "1. 逾期罚款。", "2. 不付有息。"],
];

// No expected list means that the row is in order and nothing is shown; rowIn then gives an empty
// list. In the first case the replacement for 第二条 brings in a 第三条, while another change turns 第三条
// into 第四条. The outcome is only right if new text is not searched again for the other phrases.
test.each<[string, string[], Record<string, string>, string[] | undefined]>([
  [
    "a new article between others",
    ARTICLES,
    { "第二条 付款": "第二条 预付款\n1. 先付一成。\n第三条 付款", 第三条: "第四条" },
    undefined,
  ],
  [
    "a new article at the end",
    ARTICLES,
    { "2. 不付有息。": "2. 不付有息。\n第四条 其他\n1. 一式两份。\n2. 即日生效。" },
    undefined,
  ],
  [
    "a new clause behind two points",
    ["CLÁUSULA PRIMERA - Uso", "CLÁUSULA SEGUNDA - Renta", "1. Cien.", "2. Al mes.", "Cláusula 3.ª - Fuero"],
    { "Cláusula 3.ª": "Cláusula 3.ª - Aval\nUno.\nCláusula 3.ª" },
    ["CLÁUSULA PRIMERA - Uso", "CLÁUSULA SEGUNDA - Renta", "Cláusula 3.ª - Aval", "Cláusula 3.ª - Fuero"],
  ],
  [
    "a new heading without a number",
    ["Price", "(a) Net.", "(b) Fixed.", "Delay", "(a) Interest.", "(b) A fine.", "See clause 5 of the act."],
    { Delay: "Bond\n(a) Ten.\nDelay" },
    undefined,
  ],
  [
    "a point that has the number of the next",
    ARTICLES,
    { "1. 每月付款。": "1. 月底付。\n1. 每月付款。" },
    ["1. 月底付。", "1. 每月付款。", "2. 验收付清。"],
  ],
  ["a point that has gone", ARTICLES, { "1. 逾期罚款。": "" }, ["2. 不付有息。"]],
])("the points of each article count for themselves, also with %s", async (_, text, changes, expected) => {
  const { change } = await desk(text);
  for (const option of ["", " --track Ann"])
    expect(rowIn(await change(`a.docx b.docx${option}`, changes))).toEqual(
      expected ? expect.arrayContaining(expected) : [],
    );
});

// "Seguro.- Aval" looks like its neighbours but has no number. With TERCERA in front of it and the
// later two renewed, the row runs from 1 to 5 and nothing needs to be shown. As long as it has
// none, it is left out of the row that appears when the second clause goes.
test("a heading without a number is no clause of a mixed row until it gets one", async () => {
  const row = ["PRIMERA.- Objeto", "2ª.- Renta", "Seguro.- Aval", "TERCERA.- Obras", "4ª.- Fuero"];
  const { change } = await desk(row.flatMap((line) => [line, "Lorem ipsum."]));
  const renewed = { "Seguro.-": "TERCERA.- Seguro.", "TERCERA.- Obras": "CUARTA.- Obras", "4ª.-": "5ª.-" };
  expect(await change("a.docx b.docx", renewed)).not.toHaveProperty("numberedLines");
  const gone = await change("a.docx c.docx", { "2ª.- Renta": "" });
  expect(rowIn(gone)).toEqual(["PRIMERA.- Objeto", "TERCERA.- Obras", "4ª.- Fuero"]);
});

// The row starts as 1, 2, 4, 3, 5 in mixed forms. Both changes together make it 1 to 5, so it is
// not shown. With the first alone it reads 1, 2, 3, 3, 5 and has to be shown as it stands then.
test("a row is right once it counts on in all its forms, and is shown while one number is wrong", async () => {
  const moved = ["PRIMERA (1ª).- Uso", "Cláusula 2ª.- Renta", "CUARTA.- Aval", "3.- Obras", "5ª.- Fuero"];
  const { change } = await desk(moved.flatMap((line) => [line, "Según lo pactado."]));
  const half = { "CUARTA.-": "TERCERA.-" };
  expect(await change("a.docx b.docx", { ...half, "3.- O": "4.- O" })).not.toHaveProperty("numberedLines");
  const wrong = moved.map((line) => line.replace("CUARTA", "TERCERA"));
  expect(rowIn(await change("a.docx b.docx", half))).toEqual(wrong);
});

// The second record takes a clause out, while the first keeps it. The row from the text with the
// gap has to be shown, even though the other one is complete.
test("of texts for several records, the lines are shown in which one has left a clause out", async () => {
  const { change } = await desk([
    ...["PRIMERA.- Uso", "SEGUNDA.- Aval", "TERCERA.- Obras", "CUARTA.- Fuero", "Ante [Name]."],
  ]);
  const records: Record<string, string>[] = [{ "[Name]": "Ann" }, { "[Name]": "Bo", "SEGUNDA.- Aval": "" }];
  const answer = await change("a.docx b.docx", records, fillTemplate);
  expect(rowIn(answer)).toEqual(["PRIMERA.- Uso", "TERCERA.- Obras", "CUARTA.- Fuero"]);
});

// Before the change the row reads 1, 2, 2, 3, 5, 6, as if a clause had been added but not yet
// counted. Renewing two headings gives 1 to 6, with the fifth and sixth right as they were.
test("a row that was counted on after one had come is right, also where a number is left out", async () => {
  const row = ["PRIMERA.- Uso", "SEGUNDA.- Renta", "SEGUNDA.- Aval", "CLÁUSULA TERCERA (3).- Obras"];
  const { change } = await desk(
    [...row, "QUINTA.- Fuero", "SEXTA.- Gastos"].flatMap((line) => [line, "Según la cláusula quinta."]),
  );
  const renewed = { "SEGUNDA.- Aval": "TERCERA.- Aval", "CLÁUSULA TERCERA (3)": "CLÁUSULA CUARTA (4)" };
  expect(await change("a.docx b.docx", renewed)).not.toHaveProperty("numberedLines");
});

// Number 3 was missing before anything was changed. Taking out the last clause leaves this gap, so
// it is told; once the later clauses are called 3 and 4, the row is whole.
test("no clause is missed where somebody has closed the gap", async () => {
  const { change } = await desk([
    "1ª.- Uso",
    "2ª.- Renta",
    "4ª.- Obras",
    "Ninguna.",
    "5ª.- Fuero",
    "6ª.- Ley",
  ]);
  const gone = { "6ª.- Ley": "" };
  const closed = { ...gone, "4ª": "3ª", "5ª": "4ª" };
  expect((await change("a.docx b.docx", gone)).clausesNotCounted).toEqual([expect.stringContaining("no 3")]);
  expect(await change("a.docx b.docx", closed)).not.toHaveProperty("clausesNotCounted");
});

/**
 * The third label can't be read as a number, so the row seems to go from 2 to 4.
 */
const ROW = ["PRIMERA.- Uso", "SEGUNDA.- Renta", "IIII~ Aval", "CUARTA.- Obras", "QUINTA.- Fuero"];
/**
 * The new clause pushes the old second to TERCERA, so the clauses behind it need new numbers too,
 * and the unreadable one can't be counted on.
 */
const MORE = { "SEGUNDA.- Renta": "SEGUNDA.- Seguro\nUno.\nTERCERA.- Renta" };

// In bold, the odd line has the look of the headings around it and can be named itself, also when
// it is taken out. In plain type there is only the gap to go by, so the answer names the heading
// below it. In the last case no label of the row can be read, and the look is all there is.
test.each<[string, string[], Record<string, string>, string[]]>([
  ["looks like the others", ROW.map((line) => `*${line}`), MORE, ["IIII~ Aval"]],
  ["goes", ROW.map((line) => `*${line}`), { "IIII~ Aval": "" }, ["IIII~ Aval (taken out)"]],
  ["only leaves a gap", ROW, MORE, ['no 3 was found above "CUARTA.- Obras"']],
  [
    "has neighbours that can't be read either",
    ["*α´ Uso", "*β´ Renta", "*γ´ Aval", "*δ´ Fuero"],
    { "β´ Renta": "" },
    ["β´ Renta (taken out)"],
  ],
])("a clause is named that can't be counted and %s", async (_, row, changes, expected) => {
  const { change } = await desk(row.flatMap((line) => [line, "Rige lo pactado en la cláusula 4."]));
  expect((await change("a.docx b.docx", changes)).clausesNotCounted).toEqual(expected);
  expect(await change("a.docx b.docx", { "IIII~": "III~" })).not.toHaveProperty("clausesNotCounted");
});

// These rows have no single way to count on: a number occurs twice, one stands between two others,
// or the labels are of the author's own making. They are shown as they are after the change. Where
// two languages stand side by side, the lines follow each column down and not the rows across. A
// number in a cell of its own is joined to the text beside it, and remains as "2." when just that
// text goes.
test.each<[string, string[], Record<string, string>, string, string[]]>([
  [
    "has one twice",
    ["Section 1. Use", "Section 2. Price", "Section 2. Place", "Section 3. Term", "Section 4. Law"],
    { "Section 3. Term": "Section 3. Bond\nNone.\nSection 4. Term" },
    "Section 2. Place | Section 3. Bond | Section 4. Term | Section 4. Law",
    ["under clause 4."],
  ],
  [
    "has one twice in words",
    ["PRIMERA.- Use", "SEGUNDA.- Rent", "SEGUNDA.- Bond", "TERCERA.- Term", "CUARTA.- Law"],
    { "TERCERA.- Term": "" },
    "SEGUNDA.- Rent | SEGUNDA.- Bond | CUARTA.- Law",
    ["under clause 4."],
  ],
  [
    "has one between two",
    [
      "Cláusula 1ª.- Use",
      "Cláusula 2ª.- Rent",
      "Cláusula 2ª bis.- Bond",
      "Cláusula 3ª.- Term",
      "Cláusula 4ª.- Law",
    ],
    { "Cláusula 3ª.- Term": "" },
    "Cláusula 2ª bis.- Bond | Cláusula 4ª.- Law",
    ["under clause 4."],
  ],
  [
    "stands in two columns",
    [
      "#1. Uso|1. Use",
      "#2. Renta|2. Rent",
      "#Según la cláusula 4.|As in clause 4.",
      "#3. Obras|3. Works",
      "#4. Ley|4. Law",
    ],
    { "2. Renta": "", "2. Rent": "" },
    "1. Uso | 3. Obras | 4. Ley | 1. Use | 3. Works | 4. Law",
    ["Según la cláusula 4.", "As in clause 4.", "under clause 4."],
  ],
  [
    "has a column of its own",
    ["#1.|Use", "#2.|Rent", "#3.|Works", "#4.|Law"],
    { "2.": "", Rent: "" },
    "1. Use | 3. Works | 4. Law",
    ["under clause 4."],
  ],
  [
    "has a column of its own, where the number stays",
    ["#1.|Use", "#2.|Rent", "#3.|Works", "#4.|Law"],
    { Rent: "" },
    "1. Use | 2. | 3. Works | 4. Law",
    ["under clause 4."],
  ],
  [
    "is an own invention",
    ["§§ A-1 Use", "§§ A-2 Rent", "§§ A-3 Works", "§§ A-4 Law", "§§ B-1 Costs"],
    { "§§ A-2 Rent": "§§ A-2 Bond\nNone.\n§§ A-3 Rent" },
    "§§ A-2 Bond | §§ A-3 Rent | §§ A-3 Works | §§ A-4 Law | §§ B-1 Costs",
    ["see A-4"],
  ],
])(
  "nobody can count on in a row that %s, so it is shown with what may name it",
  async (_, row, changes, lines, named) => {
    const { change } = await desk([...row, "It ends under clause 4.", "But see A-4.", "Pay within 90 days."]);
    for (const option of ["", " --track Ann"]) {
      const answer = await change(`a.docx b.docx${option}`, changes);
      expect(answer.numberedLines).toContain(lines);
      const shown = [...(answer.linesToCheck ?? []), answer.otherNumbers].join("\n");
      for (const one of named) expect(shown).toContain(one);
      // The 90 days are neither a clause nor near the number of one, so they may appear in neither
      // list.
      expect(shown).not.toContain("90");
      // New words, even a new line with a 3 in it, do not touch the row, so it has to stay out of
      // the answer.
      const reworded = { Use: "Purpose", "within 90 days.": "soon.\nNo later than in 3 weeks." };
      expect(await change(`a.docx b.docx${option}`, reworded)).not.toHaveProperty("numberedLines");
    }
  },
);

// Read as labels, WX4, WX1, WX5 and so on hold short runs that happen to count up. The house
// numbers are spread by the factor 7, giving 0, 7, 4, 1 and so on, so that they form no row
// either.
test("the postcodes of many letters are no clauses, though some of them count on by chance", async () => {
  const codes = ["WX4 5FL", "WX1 3HN", "WX5 1GN", "WX2 8GN", "WX6 2ES", "WX1 7AN", "WX3 3GQ", "WX2 4AQ"];
  const letters = codes.flatMap((code, index) => [
    `${(index * 7) % 10} Quay Row`,
    code,
    "Dear friend,",
    "Thank you.",
  ]);
  const { change } = await desk(letters);
  const answer = await change("a.docx b.docx", { "WX5 1GN": "AB9 1CD" });
  // A run that failed would lack the three keys below as well, so success is checked first.
  expect(answer.ok).toBe(true);
  for (const name of ["numberedLines", "linesToCheck", "otherNumbers"])
    expect(answer).not.toHaveProperty(name);
});

// Bold headings, sentences that mention plots and typed contents all resemble a row in part. The
// plots even skip from 2 to 4, which would be a gap if they were clauses. The tab with a page
// number behind it is what sets the lines of contents apart.
test.each([
  ["headings without numbers", ["*Aims", "We ask.", "*Methods", "We dig.", "*Results", "Much."], "*Methods"],
  [
    "plots that are named in turn",
    ["In plot 1 it rained.", "In plot 2 it was dry.", "In plot 4 it froze.", "Plot 9 was lost.", "So be it."],
    "So be it.",
  ],
  [
    "contents",
    ["1 Aims\t2", "2 Methods\t3", "3 Results\t5", "*Aims", "We ask.", "*Methods", "We dig."],
    "2 Methods\t3",
  ],
])("a text with %s has no clauses to count", async (_, lines, gone) => {
  const { change } = await desk(lines);
  const answer = await change("a.docx b.docx", { [gone.replace("*", "")]: "" });
  expect(answer).not.toHaveProperty("clausesNotCounted");
  // Whoever takes a line out of typed contents sees what is left of them.
  expect(rowIn(answer).length > 0).toBe(gone.includes("\t"));
});

test.each([
  ["", "chapter"],
  ["Chapter ", "chapter"],
  ["", "Kapitel"],
])(
  "headings that begin with %j and a number are what the text calls them, and what names one by %j is shown",
  async (word, name) => {
    // The three measures repeat "below 2" before a unit, more often than the chapter is named. The
    // exact list expected below makes sure that how frequent a word is does not turn it into a
    // name for headings.
    const measures = ["It stays below 2 K.", "This one is below 2 K.", "So is that, below 2 K."];
    const linesToCheck = [`See ${name} 2.`, `As in ${name} 2.`];
    const { change } = await desk([
      ...[`=${word}1 Aims`, linesToCheck[0] ?? "", ...measures, `=${word}2 Results`, linesToCheck[1] ?? ""],
    ]);
    // In the changes "# " marks a heading, unlike in desk, where "#" stands for a table. The old
    // second heading is sent on to 3, and both references to 2 have to be shown.
    const added = { [`${word}2 Results`]: `# ${word}2 Ethics\nNo names.\n# ${word}3 Results` };
    expect(await change("a.docx b.docx", added)).toMatchObject({
      numbersChanged: { [`${word}2`]: `${word}3` },
      linesToCheck,
    });
    expect(await change("a.docx b.docx", { [`# ${word}2 Results`]: "" })).toMatchObject({
      numbersChanged: { [`${word}2`]: "taken out" },
    });
  },
);

// Annex 1 comes right below 2.2, and its lines must not be taken as the rest of that sub-clause.
// The annexes are a row of their own: the change itself moves the second to 3, and the third is
// left to be renewed to 4.
test("an annex is no part of the last sub-clause above it", async () => {
  const { change } = await desk([
    ...["1. Price", "As in Annex 2.", "2. Bond", "2.1 As in Annex 3.", "2.2 It lasts a year."],
    ...["Annex 1 Goods", "Oil.", "Annex 2 Prices", "Three euros.", "Annex 3 Bond", "The bank pays."],
  ]);
  const answer = await change("a.docx b.docx", { "Annex 2 Prices": "Annex 2 Ports\nJaén.\nAnnex 3 Prices" });
  expect(answer).toMatchObject({
    numbersChanged: { "Annex 2": "Annex 3" },
    numbersToRenew: { "Annex 3": "Annex 4" },
    linesToCheck: ["As in Annex 2.", "2.1 As in Annex 3."],
  });
});

// 周 is a family name and also the word for a week, so "2] 周二" can look like an amount. If it were
// passed over, the old sources 2 and 3 would not come out as one range.
test("a source whose author has the name of a measure is one of the list like all others", async () => {
  const { change } = await desk(["=第1章 绪论", "=第2章 结论", "[1] 王一", "[2] 周二", "[3] 刘三"]);
  const answer = await change("a.docx b.docx", { "[1] 王一": "[1] 王一\n[2] 张丽" });
  expect(answer.numbersToRenew).toEqual({ "[2] – [3]": "[3] – [4]" });
});

// "3 kg" and "4 kg" at the start of two lines follow each other as clauses would, and so do the
// plots 5 and 6. Taking one out may not send anybody to look at "section 2" or "5 kg".
test("what begins with a measurement is no clause", async () => {
  const { change } = await desk([
    ...[
      "3 kg of soil were dried.",
      "4 kg were kept at 5 °C.",
      "In plot 5 it rained.",
      "In plot 6 it was dry.",
    ],
    "Under section 2 of the act, 5 kg are the most.",
  ]);
  expect(await change("a.docx b.docx", { "4 kg were kept at 5 °C.": "" })).not.toHaveProperty("linesToCheck");
});

// The figure in brackets repeats the word, so each label gives its number twice and must still
// count as one clause. The reference has the same double form.
test("clauses that say their number in words and figures are a row too", async () => {
  const labels = ["PRIMERA (1).-", "SEGUNDA (2).-", "TERCERA (3).-", "CUARTA (4).-"];
  const { change } = await desk([
    ...labels.map((label) => `${label} Renta.`),
    "Rige la cláusula cuarta (4).",
  ]);
  const answer = await change("a.docx b.docx", { "SEGUNDA (2).- Renta.": "" });
  expect(rowIn(answer)).toEqual(
    ["PRIMERA", "TERCERA", "CUARTA"].map((word) => expect.stringContaining(word)),
  );
  expect(answer.linesToCheck).toContainEqual(expect.stringContaining("la cláusula cuarta (4)"));
});

// A new fifth clause moves 5 to 7. Numbers in words must be found in both forms, as a cardinal
// (fünf) and as an ordinal (quinta), and in a range that begins earlier, as cuarta a séptima does.
// Lengths of time and "la quinta parte" use the same words and are not references. "See clause
// two." is expected as well, although clause 2 itself keeps its number.
test.each([
  ...["Cláusula %.ª ", "%. ", "§ % "].map((label) => [
    label,
    [
      "Cinco años, según la cláusula quinta.",
      "Las cláusulas tercera y sexta rigen seis meses.",
      "Lo pactado en las estipulaciones cuarta a séptima sobrevive.",
      "La quinta parte se devuelve.",
    ],
    [
      "según la cláusula quinta.",
      "Las cláusulas tercera y sexta rigen seis meses.",
      "estipulaciones cuarta a séptima sobrevive.",
    ],
  ]),
  [
    "Clause %: ",
    ["The fifth clause ends.", "See clause two.", "Six weeks."],
    ["The fifth clause ends.", "See clause two."],
  ],
  ["(%) ", ["Nach Artikel fünf, fünf Jahre."], ["Nach Artikel fünf, fünf Jahre."]],
  ["البند %: ", ["وفقا للبند الخامس.", "خمس سنوات."], ["وفقا للبند الخامس."]],
] as [string, string[], string[]][])(
  "what names clauses in words is shown, also where their headings are typed as %j",
  async (label, text, expected) => {
    const names = [..."ABCDEFG"].map((name, index) => `${label.replace("%", `${index + 1}`)}${name}${name}`);
    const { change } = await desk([...names, ...text]);
    const [fifth = ""] = names.slice(4);
    const answer = await change("a.docx b.docx", { [fifth]: `${label.replace("%", "5")}New\n${fifth}` });
    expect(answer.linesToCheck).toEqual(expected);
  },
);

/**
 * Goes beyond ten on purpose, so that longer compound ordinals are part of the row. The words are
 * split at blanks, so none may contain one.
 */
const ES =
  "PRIMERA SEGUNDA TERCERA CUARTA QUINTA SEXTA SÉPTIMA OCTAVA NOVENA DÉCIMA DECIMOPRIMERA DECIMOSEGUNDA";
const RU = "ПЕРВАЯ ВТОРАЯ ТРЕТЬЯ ЧЕТВЁРТАЯ ПЯТАЯ ШЕСТАЯ СЕДЬМАЯ";

// The words in the text often differ from those in the headings, by case as in Russian, or by
// being a word where the heading has a figure. Whether they can be read or not, they must turn up
// somewhere in the answer for a reader to look at.
test.each([
  [
    ES.split(" ").map((word) => `${word}.-`),
    ["Según las cláusulas tercera y decimosegunda.", "Rige la decimoprimera.", "Véase la condición octava."],
    ["las cláusulas tercera y decimosegunda", "la decimoprimera", "condición octava"],
  ],
  [
    Array.from({ length: 42 }, (_, index) => `${index + 1}.`),
    ["Clauses two and thirty-four apply.", "Under the thirty-first clause, notice is due."],
    ["Clauses two and thirty-four", "thirty-first clause"],
  ],
  [
    RU.split(" ").map((word) => `СТАТЬЯ ${word}.`),
    ["Согласно статье шестой договора.", "В соответствии со статьёй седьмой."],
    ["статье шестой", "статьёй седьмой"],
  ],
  [
    Array.from({ length: 7 }, (_, index) => `Пункт ${index + 1}.`),
    ["Согласно пункту шестому договора."],
    ["пункту шестому"],
  ],
  [
    Array.from({ length: 7 }, (_, index) => `${index + 1}a.-`),
    [
      "La disposició 2a és clara.",
      "Segons la disposició sisena i la disposició setena.",
      "Tret de la vuitena.",
    ],
    ["disposició sisena", "disposició setena"],
  ],
])(
  "what may name a clause by a word that nobody can read is shown, with headings as %j",
  async (labels, text, expected) => {
    // Makes a different name for each label: a letter by its place, repeated once more after each
    // 26. The count is cut to a whole number, so the first is "Naa" and the 27th is "Naaa".
    const names = labels.map(
      (label, index) => `${label} N${String.fromCodePoint(0x61 + (index % 26)).repeat(2 + index / 26)}`,
    );
    const { change } = await desk([...names, ...text]);
    const [fifth = ""] = names.slice(4);
    const answer = await change("a.docx b.docx", { [fifth]: `${labels[4]} New\n${fifth}` });
    const { linesToCheck = [], phrasesToCheck, otherNumbers } = answer;
    for (const phrase of expected)
      expect([...linesToCheck, ...phrasesToCheck, otherNumbers]).toContainEqual(
        expect.stringContaining(phrase),
      );
    // Keeps the answer useful: at most two phrases more than expected, so that showing nearly
    // everything would not pass.
    expect(answer.phrasesToCheck.length).toBeLessThan(expected.length + 3);
    // Where the headings have no figures at all, the whole row is handed to the reader, the new
    // clause included.
    if (!/\d/.test(names[0] ?? "")) expect(rowIn(answer)).toHaveLength(labels.length + 1);
  },
);

/**
 * Pairs the label of an article with that of the chapter above it. Both are patterns in which "%"
 * is replaced by the number.
 */
const CHAPTERS: readonly [label: string, chapter: string][] = [
  ["第%条", "第%章"],
  ["§ %", "Teil %"],
  ["Art. %", "Titre %"],
  ["%.", "Chapter %"],
  ["المادة %", "الباب %"],
  ["المادة (%):", "الباب %"],
];

// A new article 2 in the first chapter shifts those behind it, and the question is how far. If the
// numbers run on through the chapters, the last to renew is 7; if they begin anew in the third
// part, it is 6; if each chapter starts at 1, it is 3. In that last case no article 6 exists, so
// the sentence with a 6 must not be shown.
test.each(CHAPTERS)(
  "articles such as %j are counted on as far as their numbers go, through a chapter or up to its end",
  async (label, chapter) => {
    const named = (form: string, number: number) => form.replace("%", `${number}`);
    const text = (chapters: readonly (readonly number[])[]) =>
      chapters.flatMap((numbers, place) => [
        `=${named(chapter, place + 1)} Lorem`,
        ...numbers.flatMap((number) => [`${named(label, number)} N${"abc"[place]}${number}`, "Ipsum dolor."]),
      ]);
    // The name "Na2" occurs only in the first chapter, so the key finds a single heading even
    // where other chapters have an article 2.
    const changes = { [`${named(label, 2)} Na2`]: `${named(label, 2)} New\nIpsum.\n${named(label, 2)} Na2` };
    const renewed = async (chapters: readonly (readonly number[])[]) => {
      const { change } = await desk([...text(chapters), `Lorem, ${named(label, 6)} ipsum.`]);
      const { numbersToRenew, linesToCheck, otherNumbers } = await change("a.docx b.docx", changes);
      const isShown = [...(linesToCheck ?? []), otherNumbers ?? ""].join().includes(named(label, 6));
      // Reads the last number from a range: a key that ends in "第7条" gives "7".
      return { last: Object.keys(numbersToRenew).map((row) => row.match(/\d+/g)?.at(-1)), isShown };
    };
    expect(
      await renewed([
        [1, 2, 3],
        [4, 5],
        [6, 7],
      ]),
    ).toEqual({ last: ["7"], isShown: true });
    // An annex may begin anew where the chapters don't.
    expect(
      await renewed([
        [1, 2, 3],
        [4, 5, 6],
        [1, 2, 3],
      ]),
    ).toEqual({ last: ["6"], isShown: true });
    expect(
      await renewed([
        [1, 2, 3],
        [1, 2, 3, 4],
        [1, 2],
      ]),
    ).toEqual({ last: ["3"], isShown: false });
  },
);

// The number has letters directly on both sides, so it is no word by itself. The row of seven is
// shown with the new article as an eighth line, and the reference to the sixth is found.
test("articles whose number stands within a word are shown with what names them", async () => {
  const names = [..."abcdefg"].map((name, index) => `제${index + 1}조 N${name}`);
  const { change } = await desk([...names.flatMap((name) => [name, "Lorem."]), "Lorem 제6조에 따라."]);
  const answer = await change("a.docx b.docx", { "제2조 Nb": "제2조 New\nLorem.\n제2조 Nb" });
  expect(rowIn(answer)).toHaveLength(names.length + 1);
  expect(answer.linesToCheck).toEqual(["Lorem 제6조에 따라."]);
});

// The tenth heading is changed to the eleventh, which then stands there twice. The line looked for
// is the one that was not touched, the old eleventh, since the change alone does not show that it
// clashes.
test("a heading that a correction leaves there twice is shown, also where its number can't be read", async () => {
  const names = ES.split(" ").map((word, index) => `${word}.- N${"abcdefghijkl"[index]}`);
  const { change } = await desk(names);
  const answer = await change("a.docx b.docx", { "DÉCIMA.-": "DECIMOPRIMERA.-" });
  expect(rowIn(answer)).toContain("DECIMOPRIMERA.- Nk");
});

// The old IV to IX move to V to X. The "V." in the last line is an initial between two names and
// not a clause, so the exact list leaves it out.
test("Roman numerals count on, and what names them is shown", async () => {
  const labels = ["I", "II", "III", "IV", "V", "VI", "VII", "VIII", "IX"];
  const names = labels.map((label, index) => `CLÁUSULA ${label}.- N${"abcdefghi"[index]}`);
  const { change } = await desk([
    ...names,
    "Según la cláusula VIII, rige.",
    "Véase el Artículo IX.",
    "Juan V. Gil.",
  ]);
  const answer = await change("a.docx b.docx", { "CLÁUSULA IV.- Nd": "CLÁUSULA IV.- New\nCLÁUSULA IV.- Nd" });
  expect(answer.numbersToRenew).toEqual({ "CLÁUSULA IV – CLÁUSULA IX": "CLÁUSULA V – CLÁUSULA X" });
  expect(answer.linesToCheck).toEqual(["Según la cláusula VIII, rige.", "Véase el Artículo IX."]);
});

// Words before a colon, short titles and lines that begin alike resemble clauses counted in words.
// Neither taking out the first line nor putting a new one above it may be answered with a row.
test.each([
  ["of a letterhead", ["Phone: 1", "Email: a", "Fax: 2", "Web: b", "Write to us by post."]],
  ["with titles", ["Term. A year.", "Rent. The monthly rent is due.", "Law. English.", "Notice. A week."]],
  [
    "for signatures",
    [
      "The Landlord",
      "The Tenant",
      "The Guarantor",
      "The tenant pays the bank on the day that the deed and the law name.",
    ],
  ],
])("the lines %s have no numbers in words", async (_, text) => {
  const { change } = await desk(text);
  for (const now of ["", `New: here\n${text[0]}`])
    expect(await change("a.docx b.docx", { [text[0] ?? ""]: now })).not.toHaveProperty("numberedLines");
});

/**
 * The changes renew the headings and leave their sub-clauses behind. In the first case Bond goes
 * from 3 to 4, so 3.1 – 3.2 need 4.1 – 4.2, and the points 1 and 2 between them do not break the
 * row. Where a heading alone goes, its sub-clauses join the clause above: behind 2.2 they become
 * 2.3 – 2.4. "|" parts the lines, which use the signs of desk, and a tab with a page number marks
 * a list of contents.
 */
const SUB_CLAUSES: {
  under: string;
  lines: string;
  /**
   * A key with "# " in front means the heading, and so passes over the line with the same words in
   * the list of contents.
   */
  changes: Record<string, string>;
  /**
   * Has to be complete, as it is compared as a whole. A range has one entry, from its first label
   * to its last.
   */
  numbersToRenew: Record<string, string>;
  /**
   * Pieces that must be among the lines shown; more lines may stand beside them.
   */
  toCheck: string[];
}[] = [
  {
    under: "typed numbers, with points among them",
    lines:
      "1. Shop|See clause 3.2.|2. Rent|2.1 Monthly.|3. Bond|3.1 Either:|1. cash|2. a bond|3.2 Returned.|4. End|Ours.",
    changes: { "2. Rent": "2. Insurance\nYours.\n3. Rent", "3. Bond": "4. Bond", "4. End": "5. End" },
    numbersToRenew: { "2.1": "3.1", "3.1 – 3.2": "4.1 – 4.2" },
    toCheck: ["See clause 3.2."],
  },
  {
    under: "numbers in words",
    lines:
      "PRIMERA.- Objeto.|Uno.|SEGUNDA.- Renta.|Cien.|TERCERA.- Aval.|3.1 Hay uno.|3.2 Se ejecuta.|CUARTA.- Fuero.|Málaga, salvo la cláusula 3.2.",
    changes: {
      "SEGUNDA.- Renta.": "SEGUNDA.- Seguro.\nUno.\nTERCERA.- Renta.",
      "TERCERA.- Aval.": "CUARTA.- Aval.",
      "CUARTA.- Fuero.": "QUINTA.- Fuero.",
    },
    numbersToRenew: { "3.1 – 3.2": "4.1 – 4.2" },
    toCheck: ["salvo la cláusula 3.2."],
  },
  {
    under: "Arabic digits",
    lines: "١. النطاق|نص|٢. الرسوم|٢.١ أولا|٢.٢ ثانيا|٣. القانون|انظر البند ٢.٢",
    changes: { "٢. الرسوم": "٢. الضريبة\nنعم\n٣. الرسوم", "٣. القانون": "٤. القانون" },
    numbersToRenew: { "٢.١ – ٢.٢": "٣.١ – ٣.٢" },
    toCheck: ["انظر البند ٢.٢"],
  },
  {
    under: "a clause that goes, with those of a third level",
    lines:
      "1. Shop|One.|2. Rent|A hundred.|3. Bond|3.1 Cash:|3.1.1 in notes|3.1.2 in coins|3.2 Returned.|4. End|Ours, but for clause 3.1.2 and clause 3.",
    changes: {
      "2. Rent": "",
      "A hundred.": "",
      "3. Bond": "2. Bond",
      "4. End": "3. End",
      "and clause 3": "and clause 2",
    },
    numbersToRenew: { "3.1": "2.1", "3.1.1 – 3.1.2": "2.1.1 – 2.1.2", "3.2": "2.2" },
    toCheck: ["but for clause 3.1.2 and clause 2."],
  },
  {
    under: "a heading that goes alone go on in the clause above",
    lines:
      "1. Shop|One.|2. Rent|2.1 Monthly.|2.2 In cash.|3. Bond|3.1 A hundred.|3.2 Returned.|4. End|Ours, but for clause 3.2.",
    changes: { "3. Bond": "", "4. End": "3. End" },
    numbersToRenew: { "3.1 – 3.2": "2.3 – 2.4" },
    toCheck: ["but for clause 3.2."],
  },
  {
    under: "headings that a list of contents names above them",
    lines:
      "1. Shop\t1|2. Rent\t1|3. Bond\t2|=1. Shop|1.1 One.|1.2 See clause 3.2.|=2. Rent|2.1 Monthly.|=3. Bond|3.1 Cash.|3.2 Returned.",
    changes: { "# 2. Rent": "" },
    numbersToRenew: { 3: "2", "3.1 – 3.2": "2.1 – 2.2" },
    toCheck: ["1.2 See clause 3.2."],
  },
  {
    under: "a new clause, which a list of contents gets as well",
    lines:
      "1. Shop\t1|2. Rent\t1|3. Bond\t2|=1. Shop|1.1 One.|1.2 See clause 3.2.|=2. Rent|2.1 Monthly.|=3. Bond|3.1 Cash.|3.2 Returned.",
    changes: { "2. Rent": "2. Pets\n2.1 None.\n3. Rent" },
    numbersToRenew: { 3: "4", "2.1": "3.1", "3.1 – 3.2": "4.1 – 4.2" },
    toCheck: ["1.2 See clause 3.2."],
  },
  {
    under: "those of a schedule, and not the clauses that Word counts above it",
    lines:
      "%Term|%%A year.|%Price|%%It is fair.|%Law|%%English.|Schedule: Rules|1. Yard|1.1 Sweep it.|1.2 See 2.1.|2. Bins|2.1 Empty them.|2.2 Lock them.",
    changes: { "It is fair.": "It is just.", "2. Bins": "2. Trees\n2.1 None.\n3. Bins" },
    numbersToRenew: { "2.1 – 2.2": "3.1 – 3.2" },
    toCheck: ["1.2 See 2.1."],
  },
];

test.each(SUB_CLAUSES)("typed sub-clauses and what names them follow $under", async (one) => {
  const { change } = await desk(one.lines.split("|"));
  const answer = await change("a.docx b.docx", one.changes);
  // A reference in a line that the changes have reworded is listed among the new lines, so that
  // list is used when there is no other.
  const { numbersToRenew, linesToCheck, newLinesToCheck } = answer;
  expect(numbersToRenew).toEqual(one.numbersToRenew);
  expect(linesToCheck ?? newLinesToCheck).toEqual(expect.arrayContaining(one.toCheck));
});

// "Deposit" is both a cell of the table and a heading. The new lines belong above the heading, and
// the cell has to stay as it was, which the full list of lines proves.
test("a new clause comes above its heading, and not into the table of definitions, and which of two is meant is asked", async () => {
  const { change, lines } = await desk(["#Deposit|£ 9,500", "=Term", "A year.", "=Deposit", "It is held."]);
  const added = ["Secrecy", "Both keep it secret."];
  const clause = { Deposit: [...added, "Deposit"].join("\n") };
  expect(await change("a.docx b.docx", clause)).toMatchObject({ ok: true, replaced: { phrases: 1 } });
  const expected = ["Deposit", "£ 9,500", "Term", "A year.", ...added, "Deposit", "It is held."];
  expect(await lines("b.docx")).toEqual(expected);

  // With two headings of the same name the program does not choose. It answers with the line above
  // each of them, and the same text can then be put behind the one that is meant.
  const twice = await desk(["=Term", "A year.", "=Deposit", "It is held.", "=Deposit", "None."]);
  const { message, linesAbove } = await twice.change("a.docx b.docx", clause);
  expect(message).toContain("Put the new lines behind the line above");
  expect(linesAbove).toEqual(["A year.", "It is held."]);
  await twice.change("a.docx b.docx", { "It is held.": ["It is held.", ...added].join("\n") });
  expect(await twice.lines("b.docx")).toEqual([
    ...["Term", "A year.", "Deposit", "It is held.", ...added, "Deposit", "None."],
  ]);
});

// Word counts the clauses by itself, so a new one above moves its numbers without any typing. The
// typed 1.1 and 2.1 of the schedule only look like the same row and must not be moved along with
// them.
test.each([["1. Yard|1.1 Sweep it.|1.2 Lock it.|2. Bins|2.1 Empty them."], ["1.1 Sweep it.|1.2 Lock it."]])(
  "the typed numbers of a schedule stay when a clause changes or comes that Word counts: %s",
  async (schedule) => {
    const clauses = "%Term|%%A year.|%Price|%%It is fair.|%Law|%%English.|Schedule: Rules";
    const { change } = await desk([...clauses.split("|"), ...schedule.split("|")]);
    for (const text of ["It is just.", "It is fair.\nIt is due in May."])
      expect(await change("a.docx b.docx", { "It is fair.": text })).not.toHaveProperty("numbersToRenew");
    const clause = { Law: "Deposit\nNone.\nLaw" };
    expect(await change("a.docx b.docx", clause)).not.toHaveProperty("numbersToRenew");
  },
);

// The changes renew the sub-clauses to 3.1 and 3.2 and the last clause to 4, but the heading above
// them still says 2. The double number is told with both its lines, and no advice to renew others
// may be given, as their numbers are already right.
test.each([["=2. Pets"], ["2. Pets"]])(
  "a clause whose number is forgotten while those below it and behind it are renewed is told: %s",
  async (heading) => {
    const { change } = await desk([
      ...["1. Shop", "1.1 One.", "1.2 Small.", "2. Data", "2.1 Safe.", "2.2 Kept."],
      ...[heading, "2.1 None.", "2.2 No birds.", "3. Law", "3.1 English."],
    ]);
    const renewed = { "2.1 None.": "3.1 None.", "2.2 No birds.": "3.2 No birds.", "3. Law": "4. Law" };
    const answer = await change("a.docx b.docx", { ...renewed, "3.1 English.": "4.1 English." });
    expect(answer.clausesOutOfOrder).toEqual({ 2: "2. Data | 2. Pets" });
    expect(answer).not.toHaveProperty("numbersToRenew");
  },
);

// "2.1 million" stands right below heading 2 and looks like its first sub-clause. Since that
// heading becomes 3, a wrong reading would ask for 3.1 here.
test("a figure below a heading is no sub-clause", async () => {
  const { change } = await desk(["1. Town", "Old.", "2. Growth", "2.1 million people live there.", "3. End"]);
  const answer = await change("a.docx b.docx", {
    "1. Town": "1. Sea\nBlue.\n2. Town",
    "2. G": "3. G",
    "3. E": "4. E",
  });
  expect(answer).not.toHaveProperty("numbersToRenew");
});

// "clause 3" is replaced within "clause 3.2" as well, which gives "clause 4.2" and is reported
// with the phrase in brackets. The sum "€ 3.2" is left alone though "€ 3" was to be changed, and
// "clause 1" does not reach into "clause 12.1"; both are listed as left within longer numbers.
test("a clause that is called by another number takes its sub-clauses along, which is shown, but no sum", async () => {
  const { change, lines } = await desk([
    ...[
      "1. Shop",
      "Under clause 3.2 it costs € 3.2, not € 3. See clause 1 and clause 12.1.",
      "2. Rent",
      "None.",
    ],
    ...["3. Bond", "3.1 Cash.", "3.2 Returned.", "12. End", "12.1 Ours.", "12.2 Yours."],
  ]);
  const answer = await change("a.docx b.docx", {
    "clause 3": "clause 4",
    "clause 1": "clause 9",
    "€ 3": "€ 5",
  });
  expect(answer).toMatchObject({
    replaced: { changedIn: { "clause 3": ["Under [clause 3].2 it"] } },
    leftInNumbers: expect.arrayContaining(["€ 3.2", "clause 12.1"]),
  });
  expect(await lines("b.docx")).toContain(
    "Under clause 4.2 it costs € 3.2, not € 5. See clause 9 and clause 12.1.",
  );
});
