import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import { gunzipSync } from "node:zlib";
import { burn, type Entry } from "@kenjiuno/msgreader/lib/Burner.js";
import { TypeEnum } from "@kenjiuno/msgreader/lib/Reader.js";
import * as docx from "docx";
import JSZip from "jszip";
import sharp from "sharp";
import { expect, onTestFinished, test, vi } from "vitest";
import { dataFolderForTest } from "../../src/main/config/data-folder-fixture.ts";
import { extractorScriptPath } from "../../src/main/config/index.ts";
import {
  extractFileText,
  extractTexts,
  findMakers,
  findUnseen,
  readEveryPart,
  readFileContents,
} from "../../src/main/documents/index.ts";
import {
  findMisplaced,
  findUnwilling,
  lookForPrivateCopies,
  lookForPrivatePlaces,
  readPagesWith,
} from "../../src/main/files/index.ts";
import { resolveCjkFontPath } from "../../src/main/runtime-packs/cjk-font.ts";
import { folderForFile, folderForTest } from "../../src/shared/testing/folders.ts";
import { lacksPrograms } from "../bench/programs.ts";
import { pdfFile, slidesFile, tarFile, wordFile, workbookFile, zipFile } from "./samples.ts";

const folder = folderForFile();

async function extract(
  name: string,
  content: Uint8Array | string | Promise<Uint8Array>,
  env = {},
): Promise<string> {
  writeFileSync(path.join(folder, name), await content);
  const read = await extractFileText(path.join(folder, name), { env });
  if (!read.ok) return `failed: ${read.error}`;
  return read.unread ? `${read.text}\n\nunread: ${read.unread}` : read.text;
}

test("Word: clauses have the numbers that the reader sees", async () => {
  const levels = [
    { level: 0, format: "chineseCounting", text: "第%1条", start: 11 },
    { level: 1, format: "decimal", text: "%2." },
    { level: 2, format: "lowerRoman", text: "%2(%3)", start: 4 },
  ] as const;
  const children = [0, 1, 1, 2, 0, 1].map(
    (level) => new docx.Paragraph({ text: "x", numbering: { reference: "clauses", level } }),
  );
  const numbering = { config: [{ reference: "clauses", levels }] };
  expect(
    JSON.stringify(await extract("clauses.docx", wordFile({ numbering, sections: [{ children }] }))),
  ).toContain(
    ["第十一条", "1.", "2.", "2(iv)", "第十二条", "1."].map((number) => `${number} x`).join("\\n\\n"),
  );
});

test("Word: sections that count in digits below articles in Roman numerals", async () => {
  const levels = [
    { level: 0, format: "upperRoman", text: "Article %1" },
    { level: 1, format: "decimalZero", text: "Section %1.%2", isLegalNumberingStyle: true },
    { level: 2, format: "lowerLetter", text: "%1.%2(%3)" },
  ] as const;
  const children = [0, 1, 2, 0, 1].map(
    (level) => new docx.Paragraph({ text: "x", numbering: { reference: "clauses", level } }),
  );
  const numbering = { config: [{ reference: "clauses", levels }] };
  const text = await extract("articles.docx", wordFile({ numbering, sections: [{ children }] }));
  expect(text.split("\n\n")).toEqual(
    ["Article I", "Section 1.01", "I.01(a)", "Article II", "Section 2.01"].map((number) => `${number} x`),
  );
});

test("Word: text that it hides, also by a style, is marked, and a hidden clause has no number", async () => {
  const hidden = { run: { vanish: true } };
  const styles = {
    characterStyles: [{ id: "Note", name: "Note", ...hidden }],
    paragraphStyles: [
      { id: "Inside", name: "Inside", ...hidden },
      { id: "Deeper", name: "Deeper", basedOn: "Inside" },
    ],
  };
  const numbering = {
    config: [{ reference: "clauses", levels: [{ level: 0, format: "decimal", text: "%1." }] }],
  } as const;
  const clause = (style: string, ...runs: docx.IRunOptions[]) =>
    new docx.Paragraph({
      style,
      numbering: { reference: "clauses", level: 0 },
      children: runs.map((run) => new docx.TextRun(run)),
    });
  const children = [
    clause("Normal", { text: "Pay." }, { text: " Ask", vanish: true }, { text: " Bo.", style: "Note" }),
    clause("Deeper", { text: "Too much?" }),
    clause("Deeper", { text: "Sign.", vanish: false }),
  ];
  expect(await extract("hidden.docx", wordFile({ styles, numbering, sections: [{ children }] }))).toBe(
    "1. Pay.[Hidden from the user:  Ask Bo.]\n\n[Hidden from the user: Too much?]\n\n2. Sign.",
  );
});

test("Word: a clause that is struck out does not count, so that references to the next ones are right", async () => {
  const change = { id: 7, author: "Li", date: "2024-03-01T00:00:00Z" };
  const clause = (text: string, isGone = false) =>
    new docx.Paragraph({
      numbering: { reference: "clauses", level: 0 },
      ...(isGone && { run: { deletion: change } }),
      children: [isGone ? new docx.DeletedTextRun({ text, ...change }) : new docx.TextRun(text)],
    });
  const levels = [{ level: 0, format: "decimal", text: "§ %1" }] as const;
  const numbering = { config: [{ reference: "clauses", levels }] };
  const children = [clause("Fees"), clause("Pets", true), clause("Cars", true), clause("Term")];
  const text = await extract("struck-out.docx", wordFile({ numbering, sections: [{ children }] }));
  expect(text.split("\n\n").slice(-4)).toEqual([
    "§ 1 Fees",
    "§ 2 [deleted by Li: Pets]",
    "§ 3 [deleted by Li: Cars]",
    "§ 2 Term",
  ]);
});

test("Word: a paragraph style takes its level and its number from the style that it is based on", async () => {
  const style = (id: string, basedOn: string, paragraph = {}) => ({ id, name: id, basedOn, paragraph });
  const paragraphStyles = [
    style("Chapter", "Heading2"),
    style("Clause", "Normal", { numbering: { reference: "clauses", level: 0 } }),
    style("Small", "Clause"),
  ];
  const levels = [{ level: 0, format: "decimal", text: "§%1" }] as const;
  const numbering = { config: [{ reference: "clauses", levels }] };
  const children = ["Chapter", "Clause", "Small"].map(
    (name) => new docx.Paragraph({ text: "x", style: name }),
  );
  const file = wordFile({ numbering, styles: { paragraphStyles }, sections: [{ children }] });
  expect(await extract("styles.docx", file)).toBe("## x\n\n§1 x\n\n§2 x");
});

test("Word: headings, tables in place, tracked changes with their author, and comments with their anchors", async () => {
  const cell = (text: string, columnSpan = 1) =>
    new docx.TableCell({ columnSpan, children: text.split("\n").map((line) => new docx.Paragraph(line)) });
  const change = { id: 7, author: "Li", date: "2024-03-01T00:00:00Z" };
  const clause = [
    new docx.TextRun("Pay within "),
    new docx.CommentRangeStart(0),
    new docx.DeletedTextRun({ text: "60", ...change }),
    new docx.InsertedTextRun({ text: "3", ...change }),
    new docx.InsertedTextRun({ text: "0", bold: true, ...change }),
    new docx.TextRun(" days"),
    new docx.CommentRangeEnd(0),
  ];
  const rows = [
    [cell("Both", 2), cell("Sum")],
    [cell("8月  日"), cell("two\nlines"), cell("3")],
  ];
  const comment = { id: 0, author: "Amal", date: new Date(0), children: [new docx.Paragraph("Too short?")] };
  const children = [
    new docx.Paragraph({ text: "合同条款", heading: docx.HeadingLevel.HEADING_2 }),
    new docx.Table({ rows: rows.map((cells) => new docx.TableRow({ children: cells })) }),
    new docx.Paragraph({ children: clause }),
  ];
  expect(
    await extract("a.DOCX", wordFile({ comments: { children: [comment] }, sections: [{ children }] })),
  ).toBe(
    [
      "[Tracked changes that nobody has accepted or rejected: 2 by Li. Each is marked at its place.]",
      "## 合同条款",
      "| Both |  | Sum |\n| --- | --- | --- |\n| 8月  日 | two lines | 3 |",
      "Pay within [deleted by Li: 60][inserted by Li: 30] days",
      "## Comments\n- Comment 0; author: Amal; date: 1970-01-01T00:00:00.000\n  - Anchor: 30 days\n  - Text: Too short?",
    ].join("\n\n"),
  );
});

/** Its XML as Word writes it, without the prefixes. */
const wordXml = (body: string) =>
  zipFile({
    "[Content_Types].xml": "<Types/>",
    "_rels/.rels": '<Relationships><Relationship Type="officeDocument" Target="a.xml"/></Relationships>',
    "a.xml": `<document><body>${body}</body></document>`,
  });

test("Word: changes without words are counted and marked, and ends that only go with a paragraph are not", async () => {
  const by = (name: string, author = "Tom") => `<${name} author="${author}"/>`;
  const run = (text: string, format = "") => `<r><rPr>${format}</rPr><t>${text}</t></r>`;
  const paragraph = (content: string, end = "", format = "") =>
    `<p><pPr><rPr>${end && by(end)}</rPr>${format}</pPr>${content}</p>`;
  const inserted = (text: string) => `<ins author="Tom">${run(text)}</ins>`;
  const deleted = (text: string) => `<del author="Tom"><r><delText>${text}</delText></r></del>`;
  const row = (format: string, ...cells: string[]) =>
    `<tr><trPr>${format}</trPr>${cells.map((cell) => `<tc>${cell}</tc>`).join("")}</tr>`;
  const blocks = [
    paragraph(run("Joined"), "del"),
    paragraph(run("here."), "ins"),
    paragraph("", "ins"),
    paragraph(
      `${run("The ")}${run("Early", by("rPrChange"))}${run(" Bird", by("rPrChange"))}${run(" left.")}`,
    ),
    paragraph(run("A quotation"), "", by("pPrChange", "Li")),
    // Two whole paragraphs written at the end of one, and one struck out.
    paragraph(run("Last."), "ins"),
    paragraph(inserted("More."), "ins"),
    paragraph(inserted("And more.")),
    paragraph(deleted("Gone."), "del"),
    `<tbl><tblPr>${by("tblPrChange")}</tblPr>${row("", paragraph(run("Sum")))}${row(by("ins"), paragraph(run("5"), "ins"))}</tbl>`,
    `<sectPr>${by("sectPrChange", "Li")}</sectPr>`,
  ];
  expect((await extract("wordless.docx", wordXml(blocks.join("")))).split("\n\n")).toEqual([
    "[Tracked changes that nobody has accepted or rejected: 11 by Tom, Li. Each is marked at its place.]",
    "Joined [paragraph break deleted by Tom]",
    "here. [paragraph break inserted by Tom]",
    "[paragraph break inserted by Tom]",
    "The Early Bird left. [format changed by Tom: Early Bird]",
    "A quotation [format changed by Li]",
    "Last.",
    "[inserted by Tom: More.]",
    "[inserted by Tom: And more.]",
    "[deleted by Tom: Gone.]",
    "| Sum [format of the table changed by Tom] |\n| --- |\n| 5 [row inserted by Tom] [format of the pages changed by Li] |",
  ]);
  const joined = paragraph(run("Joined"), "del") + paragraph(run("here."));
  const file = path.join(folder, "joined.docx");
  writeFileSync(file, await wordXml(joined));
  expect(await readFileContents(file)).toMatchObject({ hasChanges: true });
});

test("Word: whoever counts the words of a text in a pipe is told how many Word counts", async () => {
  const change = { id: 7, author: "Li", date: "2024-03-01T00:00:00Z" };
  const text = [
    new docx.TextRun("She said: 你好，world"),
    new docx.DeletedTextRun({ text: " and left", ...change }),
    new docx.InsertedTextRun({ text: " twice", ...change }),
    new docx.FootnoteReferenceRun(1),
  ];
  const file = path.join(folder, "counted.docx");
  const content = wordFile({
    footnotes: { 1: { children: [new docx.Paragraph("In May")] } },
    sections: [{ children: [new docx.Paragraph({ children: text })] }],
  });
  writeFileSync(file, await content);
  const { stdout, stderr } = spawnSync(process.execPath, [extractorScriptPath(), "--text", file], {
    encoding: "utf8",
  });
  expect(stdout).toContain("[deleted by Li:  and left]");
  expect(stderr).toBe(
    "[stderr: counted.docx has 9 words as Word counts them, without deleted ones, 2 of them in notes]\n",
  );
});

test("a text in an older encoding is printed as it reads, and the script that may change it next is told", () => {
  const [old, plain] = ["old.txt", "plain.txt"].map((name) => path.join(folder, name)) as [string, string];
  // "雾港的灯亮了。"
  writeFileSync(old, Buffer.from("ceedb8dbb5c4b5c6c1c1c1cba1a3", "hex"));
  writeFileSync(plain, "雾港的灯亮了。");
  const { stdout, stderr } = spawnSync(process.execPath, [extractorScriptPath(), "--text", old, plain], {
    encoding: "utf8",
  });
  expect(stdout.match(/雾港的灯亮了。/g)).toHaveLength(2);
  expect(stderr).toBe("[old.txt is written in gb18030, not in UTF-8: keep that when you change it]\n");
});

test("Word: ticks and choices of a form, signs, formulas, raised figures and struck out words", async () => {
  const run = (content: string, format = "") => `<r>${format && `<rPr>${format}</rPr>`}${content}</r>`;
  const sign = (code: string, font = "Wingdings") => run(`<sym font="${font}" char="${code}"/>`);
  const field = (entry: string) => run(`<fldChar><ffData>${entry}</ffData></fldChar>`);
  const box = (...settings: string[]) => field(`<checkBox><default val="0"/>${settings.join("")}</checkBox>`);
  const list = `<ddList><result val="1"/><listEntry val="Monthly"/><listEntry val="Yearly"/></ddList>`;
  const math = (name: string, ...parts: [string, string][]) =>
    `<${name}>${parts.map(([part, text]) => `<${part}><r><t>${text}</t></r></${part}>`).join("")}</${name}>`;
  const [fraction, sum] = [math("f", ["num", "3"], ["den", "5"]), math("d", ["e", "a+b"])];
  const choices = math("f", ["num", "n"], ["den", "k"]).replace("<f>", '<f><fPr><type val="noBar"/></fPr>');
  const vector = math("acc", ["e", "AB"]).replace("<acc>", '<acc><accPr><chr val="\u20d7"/></accPr>');
  const limit = math("limLow", ["e", "lim"], ["lim", "n→∞"]);
  const [first, second] = ["x&amp;=1", "y&amp;=2"].map((text) => `<e><r><t>${text}</t></r></e>`);
  const system = `<d><dPr><begChr val="{"/><endChr val=""/></dPr><e><eqArr>${first}${second}</eqArr></e></d>`;
  const unit = '<r><rPr><nor/></rPr><t> </t></r><r><rPr><sty val="p"/></rPr><t>V</t></r>';
  const edges = ["Top", "Bot", "Left", "Right"].map((side) => `<hide${side} val="1"/>`).join("");
  const struck = `<sSup><e>${math("borderBox", ["e", "6"]).replace("<e>", `<borderBoxPr>${edges}<strikeBLTR val="1"/></borderBoxPr><e>`)}</e><sup><r><t>2</t></r></sup></sSup>`;
  const isotope = math("sPre", ["sub", "6"], ["sup", "14"], ["e", "C"]);
  const unseen = math("phant", ["e", "0"]).replace("<e>", '<phantPr><show val="0"/></phantPr><e>');
  const lines = [
    `${sign("F0FE")}${sign("F0A8")}${sign("F0A3", "Symbol")}${sign("F021")}`,
    `${box("<checked/>")}${box()}${field(list)}`,
    `<oMath>${fraction}${sum}</oMath>`,
    `<oMath>${vector}${choices}${limit}</oMath>`,
    `<oMath>${system}${unit}</oMath>`,
    `<oMath>${unseen}${struck}${isotope}</oMath>`,
    `${run("<t>10</t>")}${run("<t>5</t>", '<vertAlign val="superscript"/>')}${run("<t> or 10</t>")}${run("<t>6</t>", '<position val="8"/>')}`,
    `${run("<t>90</t>", "<strike/>")}${run("<t>0</t>", "<strike/>")}${run("<t>800</t>", '<strike val="0"/>')}`,
  ];
  const file = wordXml(lines.map((line) => `<p>${line}</p>`).join(""));
  expect((await extract("form.docx", file)).split("\n\n")).toEqual([
    "☑☐≤[sign F021 of Wingdings]",
    "☒☐Yearly",
    "$\\frac{3}{5}(a+b)$",
    "$\\vec{AB}{{n}\\atop{k}}\\underset{n→∞}{lim}$",
    "$\\left\\{\\begin{aligned}x&=1 \\\\ y&=2\\end{aligned}\\right.\\ \\mathrm{V}$",
    "$\\phantom{0}{\\cancel{6}}^{2}{}_{6}^{14}{C}$",
    "10⁵ or 10⁶",
    "~~900~~800",
  ]);
});

test("Word: what stands among the words and is none is told, or marked", async () => {
  const text = (words: string, format = "") => `<r><rPr>${format}</rPr><t>${words}</t></r>`;
  const [up, down] = ["superscript", "subscript"].map((place) => `<vertAlign val="${place}"/>`);
  const mark = (type: string) => `<r><fldChar fldCharType="${type}"/></r>`;
  const code = (words: string, format = "") => `<r><rPr>${format}</rPr><instrText>${words}</instrText></r>`;
  const field = (instruction: string, value = "") =>
    `${mark("begin")}${instruction}${value && mark("separate")}${value}${mark("end")}`;
  const formula = field(code(" EQ \\f(x") + code("2", up) + code(",2)"), text("?"));
  const shape = (content: string) => `<r><drawing><inline><docPr/>${content}</inline></drawing></r>`;
  const lines = [
    `${text("6")}${field(code("EQ \\F(1,2)"))}${text(" × 2 + ")}${formula}`,
    `${text("12 ÷ 3 ")}<r><object><shape><imagedata/></shape><OLEObject ProgID="Equation.DSMT4"/></object></r>${text(" = __")}`,
    `${text("(a+b)")}${text("2", up)}${text(" x")}${text("2", down)}${text(" 2")}${text("n", up)}${text(" a")}${text("m:n", up)}${text(" OH")}${text("－", up)}`,
    `${text("shown")}${text("[", up)}${text("13", up)}${text("]", up)}${text(" on the 21")}${text("st", up)}`,
    `${field(code("IF ") + field(code("MERGEFIELD Kind"), text("b")) + code(' = "b" "yes"'), text("yes"))} ${field(code("DOCPROPERTY Client"))}${field(code('XE "Tax"'))}`,
    `<r><ruby><rt>${text("yuè")}</rt><rubyBase>${text("月")}</rubyBase></ruby></r>`,
    `${shape('<wsp><prstGeom prst="triangle"/></wsp>')}${shape("<contentPart/>")}${shape("<chart/>")}`,
    shape(
      `<wsp><prstGeom prst="arc"/></wsp><wsp><prstGeom prst="rect"/><txbxContent><p>${text("F")}</p></txbxContent></wsp>`,
    ),
  ];
  const file = wordXml(lines.map((line) => `<p>${line}</p>`).join(""));
  expect((await extract("paper.docx", file)).split("\n\n")).toEqual([
    "6$\\frac{1}{2}$ × 2 + $\\frac{x^{2}}{2}$",
    "12 ÷ 3 [Picture: object of Equation.DSMT4] = __",
    "(a+b)² x₂ 2ⁿ a<sup>m:n</sup> OH<sup>－</sup>",
    "shown[13] on the 21st",
    "yes[Field: DOCPROPERTY Client]",
    "月(yuè)",
    "[Picture: drawn triangle][Picture: handwriting]",
    "[Picture: drawn arc]\nF",
  ]);
});

test("Word: comments tell which one they answer, and whether they are resolved", async () => {
  const comment = (id: number, text: string) =>
    `<comment id="${id}"><p paraId="0${id}"><r><t>${text}</t></r></p></comment>`;
  const link = (type: string, target: string) => `<Relationship Type="x/${type}" Target="${target}.xml"/>`;
  const file = zipFile({
    "[Content_Types].xml": "<Types/>",
    "_rels/.rels": `<Relationships>${link("officeDocument", "a")}</Relationships>`,
    "_rels/a.xml.rels": `<Relationships>${link("comments", "b")}${link("commentsExtended", "c")}</Relationships>`,
    "a.xml": "<document><body><p><r><t>Text</t></r></p></body></document>",
    "b.xml": `<comments>${comment(3, "Why?")}${comment(4, "So.")}</comments>`,
    "c.xml": '<x><commentEx paraId="03" done="1"/><commentEx paraId="04" paraIdParent="03" done="0"/></x>',
  });
  expect(await extract("comments.docx", file)).toContain(
    "- Comment 3; resolved\n  - Text: Why?\n- Comment 4; answers comment 3\n  - Text: So.",
  );
});

test("Word: notes under their marks, and a header once, also under a wrong name", async () => {
  const header = new docx.Header({ children: [new docx.Paragraph("Draft")] });
  const claim = new docx.Paragraph({
    children: [new docx.TextRun("It rose"), new docx.FootnoteReferenceRun(3)],
  });
  const file = wordFile({
    footnotes: { 3: { children: [new docx.Paragraph("Before tax")] } },
    sections: [{ headers: { default: header, first: header }, children: [claim] }],
  });
  expect(await extract("word.xlsx", file)).toBe(
    "It rose[^1]\n\n## Notes\n[^1]: Before tax\n\n## Headers and footers\nDraft",
  );
});

test("Excel: formulas that nobody has worked out are shown, and zeros that are results stay", async () => {
  const sheetWith = (result: number | undefined, isToCalculate: boolean, other?: number) =>
    workbookFile((workbook) => {
      workbook.calcProperties.fullCalcOnLoad = isToCalculate;
      const sheet = workbook.addWorksheet("Sums");
      sheet.addRow([20, { formula: "A1*2", result }, { formula: "A1*3", result: other }]);
    });
  const nextYear = workbookFile((workbook) => {
    workbook.calcProperties.fullCalcOnLoad = true;
    workbook.addWorksheet("2027").addRow(["Next", { formula: "SUM(C1:N1)", result: 0 }]);
    workbook.addWorksheet("2026").addRow(["This", { formula: "SUM(C1:N1)", result: 7 }, 7]);
  });
  const shared = workbookFile((workbook) => {
    const sheet = workbook.addWorksheet("Sums");
    sheet.addRows([[20], [30], [40]]);
    sheet.fillFormula("B1:B3", 'A1*$A$1&"A1"');
  });
  const worked = workbookFile((workbook) => {
    const results = [1, 2, 3].map((result) => ({ formula: "A1*2", result }));
    workbook
      .addWorksheet("Prices")
      .addRows([["Cost"], [20, ...results], [30, ...results], [40, 7, ...results]]);
  });
  const cases = [
    // Whoever is to write there sees values alone.
    [worked, "[Formulas: B2:B3, C2:D4, E4.]"],
    [sheetWith(undefined, true), "| 20 | =A1*2 | =A1*3 |"],
    [sheetWith(0, true, 0), "| 20 | =A1*2 | =A1*3 |"],
    [sheetWith(0, true, 60), "| 20 | 0 | 60 |"],
    [sheetWith(0, false, 0), "| 20 | 0 | 0 |"],
    [nextYear, "| Next | 0 |"],
    [shared, '| 40 | =A3*$A$1&"A1" |'],
  ] as const;
  for (const [file, row] of cases) expect(await extract("sums.xlsx", file)).toContain(row);
});

test("Excel: results that count from the day of the last saving are not taken for today's", async () => {
  const ledger = (modified: Date) =>
    workbookFile((workbook) => {
      workbook.modified = modified;
      const overdue = workbook.addWorksheet("Owed");
      overdue.addRows([[46_317], [46_318], [46_319]]);
      overdue.fillFormula("B1:B3", "MAX(0,TODAY()-A1)", [32, 31, 30]);
      overdue.getCell("C1").value = { formula: '"TODAY()"&A1', result: "TODAY()46317" };
      workbook.addWorksheet("Sums").addRow([{ formula: "MAX(Owed!B1:B3)", result: 32 }]);
    });
  const old = await extract("owed.xlsx", ledger(new Date(2026, 10, 22, 12)));
  expect(old).toMatch(
    /^\[Some results .* 2026-11-22, not from today: Owed: B1:B3; .*recalc\.cjs.*\]\n\n## Sheet: Owed/,
  );
  expect(await extract("owed.xlsx", ledger(new Date()))).toMatch(/^## Sheet: Owed/);
});

test("Excel: figures that another workbook has given are told apart, with its name", async () => {
  const zip = await JSZip.loadAsync(
    await workbookFile((workbook) => {
      const sheet = workbook.addWorksheet("Pack");
      sheet.addRows([[{ formula: "1+1", result: 2 }], [], []]);
      sheet.getCell("A2").value = { formula: "'[1]Per line'!B2", result: 5 };
      sheet.getCell("A3").value = { formula: "[1]Sums!B3+1", result: 6 };
    }),
  );
  const change = async (name: string, end: string, added: string) =>
    zip.file(name, ((await zip.file(name)?.async("string")) ?? "").replace(end, added + end));
  const link = (id: string, target: string) =>
    `<Relationship Id="${id}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/externalLink" Target="${target}"/>`;
  await change(
    "xl/workbook.xml",
    "<calcPr",
    '<externalReferences><externalReference r:id="rId99"/></externalReferences>',
  );
  await change("xl/_rels/workbook.xml.rels", "</Relationships>", link("rId99", "externalLinks/one.xml"));
  const outside = `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${link("rId1", "file:///C:\\Packs\\Pack%20May.xlsx")}</Relationships>`;
  zip.file("xl/externalLinks/_rels/one.xml.rels", outside);
  expect(await extract("pack.xlsx", zip.generateAsync({ type: "uint8array" }))).toMatch(
    /^\[Formulas: A1:A3\. .*: A2:A3 from "Pack May\.xlsx"\.\]$/m,
  );
});

test("Excel: saved values, dates as dates, codes with their zeros, gaps in their columns, notes, and no empty sheet", async () => {
  const file = workbookFile((workbook) => {
    workbook.addWorksheet("Empty");
    const sheet = workbook.addWorksheet("销售");
    sheet.addRow([{ richText: [{ text: "Da" }, { text: "y" }] }, null, "Sum", "Paid"]);
    sheet.addRow([]);
    sheet.addRow([
      new Date("2024-03-01"),
      0.1 + 0.2,
      { formula: "4500-4412.35", result: 4500 - 4412.35 },
      true,
    ]);
    sheet.addRow([45_352.5, 1.5, 1 / 3, { formula: "C4*2" }]);
    sheet.getCell("C3").note = "Check this";
    sheet.addRow([147, 12, 1_005_550_199, 12_345]);
    ["A", "B", "C", "D"].forEach((column, index) => {
      sheet.getCell(`${column}5`).numFmt =
        ['"INV-20"000000;-0', "0000", "0000\\-000\\-0000", "0000"][index] ?? "";
    });
    sheet.getCell("A4").numFmt = 'yyyy"年"m"月"d"日" hh:mm';
    sheet.getCell("B4").numFmt = "[h]:mm";
    sheet.getCell("C4").numFmt = '[Red]0.00 "days"';
    sheet.getCell("XFD4").numFmt = "0.00";
    sheet.getRow(5).hidden = true;
    sheet.getColumn("B").hidden = true;
    sheet.headerFooter = {
      oddHeader: '&L&"Arial,Bold"&12File R&&D&C&KFF0000Draft&R&D',
      oddFooter: "&C&P / &N",
    };
    const hidden = workbook.addWorksheet("Lists", { state: "veryHidden" });
    hidden.addRow(["North", 6_222_020_200_112_233, 45_352]).getCell(3).numFmt = "aaaa";
  });
  expect((await extract("a.xlsx", file)).split("\n")).toEqual([
    "## Sheet: 销售",
    "",
    "[Formulas: C3.]",
    "",
    "A1: | Day |  | Sum | Paid |",
    "| --- | --- | --- | --- |",
    "A3: | 2024-03-01 | 0.3 | 87.65 | TRUE |",
    "A4: | 2024-03-01 12:00:00 | 36:00:00 | 0.333333333333333 | =C4*2 |",
    "A5: | INV-20000147 | 0012 | 0100-555-0199 | 12345 |",
    "",
    "[Hidden from the user: rows 5; columns B.]",
    "",
    "### Headers and footers",
    "File R&D Draft",
    "",
    "### Comments",
    "- Comment 1; author: Author",
    "  - Anchor: C3",
    "  - Text: Check this",
    "",
    "## Sheet: Lists",
    "",
    "A1: | North | 6222020200112233 | 2024-03-01 |",
    "| --- | --- | --- |",
    "",
    "[Hidden from the user: this sheet.]",
  ]);
});

test("a number that Excel has cut is no whole one, though it stands among texts that are", async () => {
  const file = workbookFile((workbook) => {
    const sheet = workbook.addWorksheet("租客");
    sheet.addRows([
      ["姓名", "身份证号"],
      ["王芳", "320981199003124521"],
      ["马超", Number("3.2098119920418698E+17")],
      ["国债", 20_892_400_000_000_000],
      ["订单", 6_222_020_200_112_233],
    ]);
  });
  const text = await extract("tenants.xlsx", file);
  expect(text).toContain("| 马超 | 320981199204187000 |");
  expect(text).toMatch(/keeps 15 digits of a number, and these are longer: B3\. .*ask the user.*\| 姓名 \|/s);
});

test("a planner and a list of tasks tell what is marked by colour alone", async () => {
  const solid = (fgColor: object) => ({ type: "pattern", pattern: "solid", fgColor }) as const;
  const planner = await workbookFile((workbook) => {
    const sheet = workbook.addWorksheet("July");
    sheet.addRows([[null, "6 July", null, "13 July"], ["Ann"], ["Bo"], ["Cy"]]);
    sheet.mergeCells("B1:C1");
    // As Excel's palette writes a lighter shade of the theme's second accent.
    for (const cell of ["C2", "D2"]) sheet.getCell(cell).fill = solid({ theme: 5, tint: 0.6 });
    // A click on the row's number.
    sheet.getRow(4).fill = solid({ argb: "FFFFFF00" });
    sheet.getCell("B3").fill = solid({ argb: "FFFFFFFF" });
    const style = { fill: { type: "pattern", pattern: "solid", bgColor: { argb: "FFFF0000" } } } as const;
    const rule = { type: "expression", priority: 1, style } as const;
    sheet.addConditionalFormatting({
      ref: "B2:E4",
      rules: [
        { ...rule, formulae: ["B2>TODAY()"] },
        { ...rule, formulae: ["MOD(ROW(),2)=0"] },
      ],
    });
  });
  expect((await extract("planner.xlsx", planner)).split("\n").slice(8)).toEqual([
    "[Cells set apart by their colour: light red (E6B9B8), yellow (FFFF00).]",
    "- light red, Ann: 6 July to 13 July (C2:D2)",
    "- yellow, Cy: A4:D4",
    "",
    "[Cells coloured by a rule:]",
    "- B2:E4: red where B2>TODAY()",
  ]);
  const row = (task: string, fill: string) =>
    new docx.TableRow({
      children: [task, ""].map(
        (text) =>
          new docx.TableCell({ children: [new docx.Paragraph(text)], ...(!text && { shading: { fill } }) }),
      ),
    });
  const rows = [row("Task", "auto"), row("Paint", "FF0000"), row("Sweep", "auto")];
  const list = wordFile({ sections: [{ children: [new docx.Table({ rows })] }] });
  expect(await extract("tasks.docx", list)).toMatch(/\(FF0000\)\.]\n- red, Paint: B2$/);
});

test("whoever judges a file by a part of it sees something of each sheet, and what is hidden", async () => {
  const file = path.join(folder, "budget.xlsx");
  const budget = await workbookFile((book) => {
    const plan = book.addWorksheet("Plan");
    plan.addRows([
      ["Shop", "Sales", "Cost"],
      ...Array.from({ length: 900 }, (_, row) => [`Shop ${row}`, row, 31]),
    ]);
    plan.getColumn(3).hidden = true;
    book.addWorksheet("Bonus", { state: "hidden" }).addRows([
      ["Manager", "Salary"],
      ["Li", 91_000],
    ]);
  });
  writeFileSync(file, budget);
  const { text: shown } = await readEveryPart(file, 1500);
  expect(Buffer.byteLength(shown)).toBeLessThan(1600);
  expect(shown).toMatch(/Shop 9 .*columns C\..*Sheet: Bonus.*Li \| 91000.*Hidden from the user: this sheet/s);
});

test("a photo's contents tell that it names the place where it was taken, also within another file", async () => {
  const photo = sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } });
  const takenAt = (latitude: string) => photo.clone().withExif({ IFD3: { GPSLatitude: latitude } });
  const athome = await takenAt("52/1 30/1 0/1").jpeg().toBuffer();
  // A phone's format with another codec, which we can write.
  const heif = Buffer.from(
    (await takenAt("52/1 30/1 0/1").avif().toBuffer()).toString("latin1").replaceAll("avif", "mif1"),
    "latin1",
  );
  const xmp = '<x:xmpmeta xmlns:x="adobe:ns:meta/"><a GPSLatitude="52,30N"/></x:xmpmeta>';
  const film = (place: string) =>
    Buffer.from(`\0\0\0\x0cftypisom\0\0\0#moov\0\0\0\x1budta${place}`, "latin1");
  const picture = new docx.ImageRun({
    ...{ type: "jpg", data: athome },
    transformation: { width: 8, height: 8 },
  });
  const flyer = await wordFile({
    creator: "Ann Gray",
    sections: [{ children: [new docx.Paragraph({ children: [picture] })] }],
  });
  const damaged = Buffer.from(flyer);
  damaged.fill(0, damaged.indexOf(".jpg") + 10, damaged.indexOf(".jpg") + 60);
  const files = {
    "phone.jpg": athome,
    "phone.heic": heif,
    "phone.png": takenAt("0/1 30/1 0/1").png().toBuffer(),
    "edited.jpg": photo.clone().withXmp(xmp).jpeg().toBuffer(),
    "not-known.jpg": takenAt("0/1 0/1 0/1").jpeg().toBuffer(),
    "plain.jpg": photo.clone().jpeg().toBuffer(),
    "flyer.docx": flyer,
    "damaged.docx": damaged,
    "photos.zip": zipFile({ "a/phone.jpg": athome }),
    "drone.mp4": film("+64.2231+011.4172/"),
    "indoors.mp4": film("+00.0000+000.0000/"),
    "sheet.pdf": pdfFile((pdf) => pdf.image(athome)),
    // It opens without a password, and holds nothing as it is.
    "locked.pdf": pdfFile((pdf) => pdf.image(athome), { ownerPassword: "x" }),
    "plain.pdf": photo
      .clone()
      .jpeg()
      .toBuffer()
      .then((plain) => pdfFile((pdf) => pdf.image(plain))),
    "page.html": `<img src="data:image/jpeg;base64,${athome.toString("base64")}">`,
    "saved.eml": `MIME-Version: 1.0\n\n${athome.toString("base64").replace(/.{76}/g, "$&\n")}\n--end`,
    "older.rtf": `{\\rtf1{\\pict\\jpegblip ${athome.toString("hex").replace(/.{128}/g, "$&\n")}}}`,
  };
  const found: Record<string, unknown> = {};
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(path.join(folder, name), await content);
    found[name] = await readFileContents(path.join(folder, name));
  }
  expect(found).toEqual({
    "phone.jpg": { hasPlace: true },
    "phone.heic": { hasPlace: true },
    "phone.png": { hasPlace: true },
    "edited.jpg": { hasPlace: true },
    "not-known.jpg": null,
    "plain.jpg": null,
    "flyer.docx": { people: ["Ann Gray"], makers: ["Ann Gray"], hasPhotoWithPlace: true },
    "damaged.docx": { people: ["Ann Gray"], makers: ["Ann Gray"] },
    "photos.zip": { packed: [{ name: "phone.jpg", contents: { hasPlace: true } }] },
    "drone.mp4": { hasPlace: true },
    "indoors.mp4": null,
    "sheet.pdf": { pages: 1, hasPhotoWithPlace: true },
    "locked.pdf": { pages: 1, hasPhotoWithPlace: true },
    "plain.pdf": { pages: 1 },
    "page.html": { hasPhotoWithPlace: true },
    "saved.eml": { hasPhotoWithPlace: true },
    "older.rtf": { hasPhotoWithPlace: true },
  });
});

test("an archive shows what its files hold, as if they came alone, and what nobody could look at", async () => {
  dataFolderForTest();
  const place = (name: string) => path.join(folder, name);
  const spending = await workbookFile((book) => {
    book.addWorksheet("Spending").addRow(["Taxis", 310]).getCell(2).note = "Helen confirmed it";
  });
  const inner = await zipFile({ "list.txt": "Helen" });
  const report = "Nothing was spent on taxis.\n\n".repeat(400);
  const files = { "for Li/spending.xlsx": spending, "report.txt": report, "older.zip": inner };
  const archive = await zipFile(files);
  const locked = await zipFile({ "memo.txt": "Helen" });
  // The first entry's marks stand in its own head, and again in the list at the end.
  for (const [head, marks] of [
    ["PK\x03\x04", 6],
    ["PK\x01\x02", 8],
  ] as const)
    locked.writeUInt16LE(1, locked.indexOf(head) + marks);
  const all = {
    ...{ "all.zip": archive, "locked.zip": locked, "cut.zip": archive.subarray(0, 4000) },
    "old.7z": Buffer.from("7z\xbc\xaf\x27\x1c", "latin1"),
  };
  const contents: unknown[] = [];
  for (const [name, content] of Object.entries(all)) {
    writeFileSync(place(name), content);
    contents.push(await readFileContents(place(name)));
  }
  const unread = { isUnread: true };
  const note = { comments: { count: 1, authors: ["Author"] } };
  expect(contents).toEqual([
    {
      packed: [
        { name: "spending.xlsx", contents: expect.objectContaining(note) },
        { name: "report.txt", contents: {} },
        { name: "older.zip", contents: unread },
      ],
    },
    { packed: [{ name: "memo.txt", contents: unread }] },
    unread,
    unread,
  ]);
  expect(await findUnseen([place("all.zip")], "")).toMatchObject([
    { name: "spending.xlsx", unseen: [{ code: "FILE_COMMENTS_BY" }] },
    { name: "older.zip", unseen: [{ code: "FILE_UNREAD" }] },
  ]);
  expect(await findMakers(place("all.zip"))).toEqual(["Author (in spending.xlsx)"]);
  // A long text beside them costs the model none of the others.
  const [shown = "", ...others] = await Promise.all(
    Object.keys(all).map(async (name) => (await readEveryPart(place(name), 2000)).text),
  );
  expect(shown).toMatch(
    /spending\.xlsx.*Taxis.*Helen confirmed it.*report\.txt.*taxis.*older\.zip\s+\[This could not/s,
  );
  expect(Buffer.byteLength(shown)).toBeLessThan(2600);
  expect(others).toEqual(["", "", ""]);
});

test("a file's contents name what its sender may have forgotten in it", async () => {
  const contentsOf = async (name: string, content: Uint8Array | string | Promise<Uint8Array>) => {
    writeFileSync(path.join(folder, name), await content);
    return readFileContents(path.join(folder, name));
  };
  const workbook = workbookFile((book) => {
    const prices = book.addWorksheet("Prices");
    prices.addRows([["Spring 2026"], [], ["Lamp", "Price", "Cost"], ["Mona", 85, 31], ["Tara", 90]]);
    prices.getColumn(3).hidden = true;
    prices.getRow(5).hidden = true;
    prices.getCell("B4").note = "Ann gets it for 80";
    book.keywords = "margin 31";
    // Then the library writes "Unknown".
    book.creator = "";
    book.addWorksheet("Empty");
    book.addWorksheet("Debts", { state: "veryHidden" }).addRows([["Customer"], ["Li"]]);
  });
  expect(await contentsOf("workbook.bin", workbook)).toEqual({
    sheets: [
      {
        ...{ name: "Prices", rows: 2 },
        columns: [{ name: "Lamp" }, { name: "Price" }, { name: "Cost", isHidden: true }],
      },
      { name: "Debts", rows: 1, columns: [{ name: "Customer" }], isHidden: true },
    ],
    ...{ comments: { count: 1, authors: ["Author"] }, hiddenRows: 1, properties: ["margin 31"] },
  });
  const change = { id: 1, author: "Li", date: "2026-01-02T03:04:05Z" };
  const paragraph = new docx.Paragraph({
    children: [new docx.CommentReference(0), new docx.InsertedTextRun({ text: "Too dear", ...change })],
  });
  const comments = { children: [{ id: 0, author: "Ann", children: [new docx.Paragraph("No")] }] };
  const letter = wordFile({ comments, sections: [{ children: [paragraph] }] });
  expect(await contentsOf("letter.docx", letter)).toEqual({
    comments: { count: 1, authors: ["Ann"] },
    hasChanges: true,
    marks: [
      { author: "Ann", at: expect.any(String), isComment: true },
      { author: "Li", at: change.date },
    ],
  });
  const hidden = new docx.Paragraph({ children: [new docx.TextRun({ text: "Down to 80", vanish: true })] });
  const sections = [{ children: [new docx.Paragraph("Dear Li"), hidden] }];
  const offer = wordFile({ title: "Dear Li", subject: "Li takes 90", sections });
  expect(await contentsOf("offer.docx", offer)).toEqual({ hasHiddenText: true, properties: ["Li takes 90"] });
  expect(await contentsOf("plain.docx", wordFile({ sections: [{ children: [] }] }))).toEqual({});
  // Only the other office was left by an earlier file.
  const signed = [{ children: [new docx.Paragraph("Yours, Ann Gray")] }];
  const contract = wordFile({ creator: "Riba & Sons", lastModifiedBy: "Ann Gray", sections: signed });
  expect(await contentsOf("contract.docx", contract)).toEqual({
    ...{ people: ["Riba & Sons"], makers: ["Riba & Sons", "Ann Gray"] },
  });
  const chart = { series: { name: "Sales", labels: ["May"], values: [3] }, notes: "Say nothing of June" };
  const slides = slidesFile(["One", chart]);
  expect(await contentsOf("slides.pptx", slides)).toEqual({ slides: 2, slidesWithNotes: 1 });
  const portfolio = slidesFile(["Ann Gray\nPictures"], "Ann Gray");
  expect(await contentsOf("portfolio.pptx", portfolio)).toEqual({ slides: 1, makers: ["Ann Gray"] });
  expect(
    await contentsOf(
      "two.pdf",
      pdfFile((pdf) => pdf.text("1").addPage().text("2")),
    ),
  ).toEqual({ pages: 2 });
  const commented = pdfFile(
    (pdf) => pdf.text("85").note(72, 72, 20, 20, "Or 80", { T: new String("Ann") } as object),
    {
      info: { Keywords: "margin 31" },
    },
  );
  expect(await contentsOf("commented.pdf", commented)).toEqual({
    ...{ pages: 1, comments: { count: 1, authors: ["Ann"] }, properties: ["margin 31"] },
  });
  const info = { Title: "untitled", Subject: "unspecified", Author: "anonymous" };
  expect(
    await contentsOf(
      "new.pdf",
      pdfFile((pdf) => pdf.text("85"), { info }),
    ),
  ).toEqual({ pages: 1, makers: ["anonymous"] });
  const titled = (text: string) =>
    pdfFile((pdf) => pdf.text(text), { info: { Title: "Power for Tom Gray" } });
  expect(await contentsOf("own.pdf", titled("POWER for Tom\u00A0Gray"))).toEqual({ pages: 1 });
  expect(await contentsOf("old.pdf", titled("Power for Ann Gray"))).toMatchObject({
    properties: ["Power for Tom Gray"],
  });
  const guests =
    'sep=;\nName;"E-mail; private";Diet\nLi;li@a.test;"No nuts,\n""none"""\n\nWu;wu@a.test;Fish, eggs\n';
  const columns = ["Name", "E-mail; private", "Diet"].map((name) => ({ name }));
  // Excel writes such a text with two bytes for each letter.
  for (const content of [guests, Buffer.from(`\uFEFF${guests.replaceAll(";", "\t")}`, "utf16le")])
    expect(await contentsOf("guests.csv", content)).toMatchObject({ sheets: [{ name: "", rows: 2 }] });
  const mailAddresses = ["li@a.test", "wu@a.test"];
  expect(await contentsOf("guests.csv", guests)).toEqual({
    ...{ sheets: [{ name: "", rows: 2, columns }], mailAddresses },
  });
  // Whichever program has written them. In a PDF the second column touches the first.
  const listed = [
    ["Li", "邮箱li@a.test"],
    ["Wu", "WU@a.test, 3@4.50"],
    ["Li", "li@a.test"],
  ];
  const cells = listed.map(([name = "", mail = ""]) => new docx.Paragraph(`${name} ${mail}`));
  for (const [name, content] of Object.entries({
    "list.xlsx": workbookFile((book) => book.addWorksheet("Guests").addRows(listed)),
    "list.docx": wordFile({ sections: [{ children: cells }] }),
    "list.pptx": slidesFile([listed]),
    "list.pdf": pdfFile((pdf) =>
      pdf
        .addPage()
        .addPage()
        .addPage()
        .table({ data: listed.map(([, mail = ""]) => [mail.replace("邮箱", ""), "x"]) }),
    ),
    "list.txt": listed.join("\n"),
  }))
    expect(await contentsOf(name, content)).toMatchObject({ mailAddresses });
  const event = "BEGIN:VEVENT\nDTSTART:20270113T110000Z\nEND:VEVENT";
  expect(await contentsOf("invitation.txt", `BEGIN:VCALENDAR\n${event}\nEND:VCALENDAR`)).toEqual({
    entries: [{ title: "", place: "", start: "2027-01-13T11:00:00Z", end: "" }],
  });
  expect([await contentsOf("a.txt", "Words"), await contentsOf("damaged.pdf", "%PDF-1.7")]).toEqual([
    null,
    null,
  ]);
});

test("who has made a file is also told by the folder that it, or its template, was saved in", async () => {
  const template = 'Type="http://x/attachedTemplate" Target="file:///C:\\Users\\Farah%20Nasser\\a.dotm"';
  const links = `<Relationships><Relationship Id="r" ${template} TargetMode="External"/></Relationships>`;
  const letter = await JSZip.loadAsync(await wordFile({ sections: [{ children: [] }] }));
  letter.file("word/_rels/settings.xml.rels", links);
  const book = await JSZip.loadAsync(await workbookFile((one) => one.addWorksheet("Bid").addRow(["Lamp"])));
  const workbook = (await book.file("xl/workbook.xml")?.async("string")) ?? "";
  const saved = '<x:absPath xmlns:x="http://x/ac" url="/Users/fnasser/"/>';
  book.file("xl/workbook.xml", workbook.replace("<sheets>", `${saved}<sheets>`));
  const found: string[][] = [];
  for (const [name, file] of Object.entries({ "saved.docx": letter, "saved.xlsx": book })) {
    writeFileSync(path.join(folder, name), await file.generateAsync({ type: "uint8array" }));
    found.push(await findMakers(path.join(folder, name)));
  }
  expect(found).toEqual([["C:\\Users\\Farah Nasser\\"], ["/Users/fnasser/"]]);
});

test("files within a file name their makers too, and what a workbook behind a chart says beside that", async () => {
  dataFolderForTest();
  const photo = sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } });
  const data = await photo
    .withExif({ IFD0: { Artist: "Ann Gray" } })
    .jpeg()
    .toBuffer();
  const picture = new docx.ImageRun({ type: "jpg", data, transformation: { width: 8, height: 8 } });
  const children = [new docx.Paragraph({ children: [picture] }), new docx.Paragraph("By Bo Kim")];
  const letter = await JSZip.loadAsync(await wordFile({ sections: [{ children }] }));
  const book = workbookFile((one) => {
    one.creator = "Bo Kim";
    one.addWorksheet("Raw").addRows([["June"], ["Measured by I. Solheim"]]);
  });
  letter.file("word/embeddings/Sheet1.xlsx", await book);
  letter.file("word/charts/chart1.xml", "<c:chart xmlns:c='x'><c:v>June</c:v></c:chart>");
  const file = path.join(folder, "within.docx");
  writeFileSync(file, await letter.generateAsync({ type: "uint8array" }));
  expect(await findMakers(file)).toEqual([
    "Ann Gray (in image1.jpg)",
    "Bo Kim (in Sheet1.xlsx)",
    "“Measured by I. Solheim” (in Sheet1.xlsx)",
  ]);
  expect(await findUnseen([file], "")).toMatchObject([
    { unseen: [{ code: "FILE_PEOPLE_WITHIN", params: { names: "Ann Gray" } }] },
  ]);
});

test("a cropped picture counts where its hidden part shows something", async () => {
  const paper = { create: { width: 400, height: 200, channels: 3, background: "white" } } as const;
  const name = Buffer.from(
    '<svg width="400" height="200"><text x="230" y="90" font-size="30">12 Oak St</text></svg>',
  );
  const found: unknown[] = [];
  for (const side of ["l", "r"]) {
    const data = await sharp(paper)
      .composite([{ input: name }])
      .png()
      .toBuffer();
    const picture = new docx.ImageRun({ type: "png", data, transformation: { width: 8, height: 8 } });
    const sections = [{ children: [new docx.Paragraph({ children: [picture] })] }];
    const letter = await JSZip.loadAsync(await wordFile({ sections }));
    const text = (await letter.file("word/document.xml")?.async("string")) ?? "";
    letter.file("word/document.xml", text.replace("<a:srcRect/>", `<a:srcRect ${side}="50000"/>`));
    const file = path.join(folder, `cropped-${side}.docx`);
    writeFileSync(file, await letter.generateAsync({ type: "uint8array" }));
    found.push(await readFileContents(file));
  }
  expect(found).toEqual([{}, { hasCroppedPicture: true }]);
});

test("PowerPoint: slides in their order and with their numbers", async () => {
  const slides = [
    "第一页",
    [
      ["a", "b"],
      ["1", "2"],
    ],
    ...Array<string>(8).fill(""),
    "The end",
  ];
  expect(await extract("a.pptx", slidesFile(slides))).toBe(
    "## Slide 1\n\n第一页\n\n## Slide 2\n\n| a | b |\n| --- | --- |\n| 1 | 2 |\n\n## Slide 11\n\nThe end",
  );
});

test("PowerPoint: slides that are nothing but pictures count as not read", async () => {
  const Presentation = createRequire(import.meta.url)("pptxgenjs");
  const presentation = new Presentation();
  const picture = await sharp({ create: { width: 9, height: 9, channels: 3, background: "green" } })
    .png()
    .toBuffer();
  const data = `image/png;base64,${picture.toString("base64")}`;
  presentation.addSlide().addImage({ data, altText: "Our team", x: 0, y: 0, w: 5, h: 5 });
  expect(await extract("team.pptx", presentation.write({ outputType: "nodebuffer" }))).toBe(
    "## Slide 1\n\n[Picture: Our team]\n\nunread: its pictures",
  );
});

test.each([
  ["slides.pptx", () => slidesFile(["One", "Two", "Three"]), "ppt/slides/slide2.xml", "Slide 2"],
  [
    "sheets.xlsx",
    () =>
      workbookFile((workbook) => {
        for (const name of ["One", "Two", "Three"]) workbook.addWorksheet(name).addRow([name]);
      }),
    "xl/worksheets/sheet2.xml",
    "Sheet: Two",
  ],
])("a damaged part of %s costs none of the others, and is named", async (name, make, part, told) => {
  const file = await JSZip.loadAsync(await make());
  const read = await extract(name, file.file(part, "<damaged").generateAsync({ type: "nodebuffer" }));
  expect(read).toMatch(
    new RegExp(`One[^]*## ${told}\\n\\n\\[This could not be read.*another copy[^]*Three[^]*unread: ${told}$`),
  );
});

test("PowerPoint: the values of a chart, and the speaker's notes", async () => {
  const sales = { name: "Sales", labels: ["May", "June"], values: [3, 4] };
  expect(await extract("chart.pptx", slidesFile([{ series: sales, notes: "Speak slowly" }]))).toBe(
    "## Slide 1\n\n| Chart | May | June |\n| --- | --- | --- |\n| Sales | 3 | 4 |\n\n### Notes\nSpeak slowly",
  );
});

test("PDF: a wrapped cell stays in its row", async () => {
  const data = [
    ["Supplier", "Terms", "Price"],
    ["Northern Harbour Logistics", "Delivery within thirty days of the order, and free", "12,400"],
    ["Acme", "On demand", "980"],
  ];
  const defaultStyle = { align: { y: "center" }, padding: 8 } as const;
  const file = pdfFile((pdf) =>
    pdf
      .text("Offers")
      .table({ data, defaultStyle, columnStyles: [110, 110, 110] })
      .text("That is all."),
  );
  const rows = (await extract("wrapped.pdf", file)).split("\n").filter((line) => /^\| \w/.test(line));
  expect(rows).toEqual(data.map((cells) => `| ${cells.join(" | ")} |`));
});

test("PDF: the text of each page, and what stands in columns as a table", async () => {
  const rows = [
    ["Region", "Units", "Note"],
    ["North", "1200", "late"],
    ["South East", "", "new"],
    ["West", "1200", "late"],
  ];
  const file = pdfFile((pdf) => {
    pdf.text("Sales in the third quarter").moveDown();
    for (const [row, cells] of rows.entries())
      for (const [column, text] of cells.entries())
        pdf.text(text, 72 + 120 * column + (text === "1200" ? 60 : 0), 120 + 20 * row);
    pdf.addPage().addPage();
    pdf.text("Two columns of running text are no table at all. ".repeat(80), { columns: 2, height: 500 });
  });
  const text = await extract("a.pdf", file);
  expect(text).toMatch(
    /^## Page 1\n\nSales in the third quarter\n.*## Page 3\n\nTwo columns of running text/s,
  );
  expect(text.split("\n").filter((line) => line.startsWith("|"))).toEqual([
    "| Region | Units | Note |",
    "| --- | --- | --- |",
    "| North | 1200 | late |",
    "| South East |  | new |",
    "| West | 1200 | late |",
  ]);
});

test("PDF: entries of a form stand beside their labels, and comments say what they are about", async () => {
  const form = pdfFile((pdf) => {
    pdf.initForm();
    const label = (text: string, left: number, top: number) =>
      pdf.text(text, left, top, { lineBreak: false });
    label("Name:", 72, 100).formText("name", 120, 97, 200, 16, { value: "Anna" });
    label("City:", 72, 130).formText("city", 120, 127, 200, 16);
    label("Single          Married", 92, 160);
    pdf.formCheckbox("single", 76, 158, 12, 12).formCheckbox("married", 132, 158, 12, 12, { value: "Yes" });
    label("Signed in Rome", 72, 190).note(72, 188, 20, 12, "Why Rome?");
  });
  const lines = (await extract("form.pdf", form)).split("\n");
  expect(lines).toEqual(
    expect.arrayContaining(["Name: [Anna]", "City: [___]", "[ ] Single [x] Married", "  - Text: Why Rome?"]),
  );
  expect(lines[0]).toContain("[x] is a ticked box");
  // Entries are known, also on a page without any other text, and not recognised once more.
  const fieldsOnly = pdfFile((pdf) => pdf.initForm().formText("a", 72, 97, 200, 16, { value: "Anna" }));
  expect(await extract("fields.pdf", fieldsOnly)).toMatch(/an empty field\.\]\n\n\[Anna\]$/);
});

async function pictureOf(lines: readonly string[], more = ""): Promise<Buffer> {
  const texts = lines.map((line, position) => `<text x="60" y="${100 + 80 * position}">${line}</text>`);
  const drawing = `<svg width="1000" height="900" font-size="34" font-family="Noto Sans CJK SC, Noto Sans Arabic">${texts.join("")}${more}</svg>`;
  return await sharp(Buffer.from(drawing)).flatten({ background: "white" }).png().toBuffer();
}

const RECOGNISED =
  "[Recognised from a picture: letters and digits may be misread, and parts may be missing. Check figures and names against the picture.]";
/** Also of an amount without cents: they may have been lost. */
const CHECK_AMOUNTS =
  "[A fold or a stain can change a digit, or take some away, without a mark. If you cannot see the picture, add up the amounts that have a total. Where they disagree, or where nothing confirms an amount, tell the user to check it on the paper.]";

test("whoever judges a long PDF sees how each page begins and ends, also a scanned one", async () => {
  const scan = await pictureOf(["My own notes, not for the other side", "We would settle at 4821 dollars"]);
  const bundle = pdfFile((pdf) => {
    for (let page = 1; page < 25; page++)
      pdf.text(`Letter ${page}\n${"We ask you to pay. ".repeat(90)}\nRemark ${page}`).addPage();
    pdf.image(scan, 0, 0, { width: 600 });
  });
  const file = path.join(folder, "bundle.pdf");
  writeFileSync(file, await bundle);
  const { text, isUnread } = await readEveryPart(file, 2500, new AbortController().signal);
  expect(text).toMatch(
    /## Page 24\n\nLetter 24\n[^#]* \[…\] [^#]*Remark 24\n\n## Page 25\n\n\[scan\]\n\nMy own notes, not for the other/,
  );
  expect(isUnread).toBe(false);
});

test("the papers in a mailed archive are read as if they came alone, also as they lie in it, and the card says if one can't be", async () => {
  const mail = dataFolderForTest();
  const scan = await pictureOf(["Keep this page to ourselves", "He turned the heating off himself"]);
  const letter = await pdfFile((pdf) => pdf.text("The flat was cold"));
  const papers = {
    "letter.pdf": letter,
    "scan.pdf": await pdfFile((pdf) => pdf.image(scan, 0, 0, { width: 600 })),
    "film.mp4": Buffer.from("\0\0\0\x18ftypmp42\0\0"),
  };
  const judge = vi.fn(async ({ statements }: { texts: object; statements: readonly string[] }) =>
    statements.map(() => false),
  );
  const look = async (files: Record<string, Buffer>) => {
    const zip = new JSZip();
    for (const [name, content] of Object.entries(files)) zip.file(name, content);
    const place = path.join(mail, `${Object.keys(files).length}.zip`);
    // Not compressed.
    writeFileSync(place, await zip.generateAsync({ type: "nodebuffer" }));
    const told = await findMisplaced(mail, {
      ...{ sessionId: "s1", request: "Send him his papers", words: "Your papers", rules: "" },
      ...{ files: [{ path: place, filename: "" }], readOfRecipients: "", writtenBefore: "", judge },
      readParts: (file) => readEveryPart(file, Infinity, new AbortController().signal),
    });
    return {
      told,
      contents: await readFileContents(place),
      shown: JSON.stringify(judge.mock.lastCall?.[0].texts),
    };
  };
  const { told, contents, shown } = await look(papers);
  expect(told).toEqual([]);
  expect(contents?.packed?.map(({ name }) => name)).toEqual(Object.keys(papers));
  expect(shown).toMatch(/letter\.pdf.*The flat was cold.*scan\.pdf.*ourselves.*heating off himself/);
  const damaged = await look({ ...papers, "damaged.pdf": Buffer.from("%PDF-1.7\nstartxref") });
  expect(damaged.told).toEqual([{ fault: "unchecked", name: "" }]);
  expect(damaged.shown).toMatch(/heating off himself.*damaged\.pdf[^#]*\[This could not be read/);
  const tar = path.join(mail, "papers.tar");
  writeFileSync(tar, gunzipSync(await tarFile({ "letter.pdf": letter.toString("latin1") })));
  expect(await readFileContents(tar)).toEqual({ isUnread: true });
});

test("a mail is held against its invitation by the clock of this machine, in an archive too, and where that counts as a list", async () => {
  vi.stubEnv("TZ", "Europe/Amsterdam");
  onTestFinished(() => void vi.unstubAllEnvs());
  const mail = dataFolderForTest();
  const event = [
    "UID:1@a.test",
    "ORGANIZER:mailto:ann@a.test",
    "ATTENDEE:mailto:bo@a.test",
    "DTSTART:20270113T090000Z",
  ];
  const invitation = ["BEGIN:VCALENDAR", "BEGIN:VEVENT", ...event, "END:VEVENT", "END:VCALENDAR"].join(
    "\r\n",
  );
  const [file, archive] = ["talk.ics", "talk.zip"].map((name) => path.join(mail, name)) as [string, string];
  writeFileSync(file, invitation);
  writeFileSync(archive, await zipFile({ "talk.ics": invitation }));
  const shown: string[] = [];
  const judge = async ({
    texts,
    statements,
  }: Parameters<Parameters<typeof findUnwilling>[1]["judge"]>[0]) => {
    shown.push(JSON.stringify(texts));
    return statements.map(() => false);
  };
  const told = {
    ...{ sessionId: "s1", request: "Invite Bo", words: "We meet at 10 am", writtenBefore: "", judge },
  };
  for (const one of [file, archive])
    await findMisplaced(mail, {
      ...{
        ...told,
        rules: "",
        files: [{ path: one, filename: "" }],
        readOfRecipients: "",
      },
      readParts: (place) => readEveryPart(place, Infinity),
    });
  await findUnwilling(mail, { ...told, recipients: ["bo@a.test"], sources: [file] });
  expect(shown.map((texts) => /DTSTART:[^\\]*/.exec(texts)?.[0])).toEqual(
    Array(3).fill("DTSTART:2027-01-13T10:00:00+01:00, Wednesday"),
  );
});

test("a mailed picture is read like a scan, alone and in an archive, also on its side, and a photo is not taken for an unread one", async () => {
  const mail = dataFolderForTest();
  const letter = await pictureOf(["Internal, not for the other side", "She saw the crack two years ago"]);
  // Of twigs, in which the recogniser finds letters without end.
  const twigs = Array.from({ length: 150 }, (_, index) => {
    const [x, y] = [(index * 137) % 700, (index * 89) % 500];
    return `M${x} ${y}l${(index * 7) % 25} ${(index * 13) % 25}l${-(index * 5) % 25} ${(index * 11) % 25}`;
  });
  const drawing = `<svg width="700" height="500"><path d="${twigs.join("")}" fill="none" stroke="black" stroke-width="3"/></svg>`;
  const photo = await sharp(Buffer.from(drawing)).flatten({ background: "#bbb" }).jpeg().toBuffer();
  const pictures = {
    "letter.png": letter,
    "lying.jpg": await sharp(letter).rotate(270).jpeg().toBuffer(),
    "photo.jpg": photo,
  };
  const zip = new JSZip();
  for (const [name, content] of Object.entries(pictures)) {
    writeFileSync(path.join(mail, name), content);
    zip.file(name, content);
  }
  writeFileSync(path.join(mail, "all.zip"), await zip.generateAsync({ type: "nodebuffer" }));
  const look = (name: string) => readEveryPart(path.join(mail, name), Infinity, new AbortController().signal);
  const [alone, lying, wordless, packed] = await Promise.all([...Object.keys(pictures), "all.zip"].map(look));
  const remark = /not for the other side\s+She saw the crack/;
  for (const read of [alone, lying])
    expect(read).toMatchObject({ text: expect.stringMatching(remark), isUnread: false });
  expect(wordless?.isUnread).toBe(false);
  expect(packed?.isUnread).toBe(false);
  expect(packed?.text.match(new RegExp(remark, "g"))).toHaveLength(2);
});

test("a page with photos beside its text is no scan, and one that fills its page costs no typed word", async () => {
  const photo = await sharp({
    create: {
      width: 1200,
      height: 900,
      channels: 3,
      background: "teal",
      noise: { type: "gaussian", mean: 99, sigma: 40 },
    },
  })
    .jpeg()
    .toBuffer();
  const flyer = pdfFile((pdf) => {
    pdf.text("Price: 359,000");
    for (const top of [150, 400]) pdf.image(photo, 72, top, { width: 280 });
  });
  expect(await extract("flyer.pdf", flyer)).toMatch(
    /^Price: 359,000\n\n\[This page also shows pictures\.[^\]]*\]$/,
  );
  // Who waits at a card gets what is known by then. Some scanners cut a page into strips.
  const cover = (typed: string) =>
    pdfFile((pdf) => {
      for (const top of [0, 250, 500]) pdf.image(photo, 0, top, { width: 612, height: 250 });
      pdf.text(typed, 72, 72);
    });
  for (const typed of ["Price: 359,000", ""]) {
    writeFileSync(path.join(folder, "cover.pdf"), await cover(typed));
    const read = await extractFileText(path.join(folder, "cover.pdf"), { env: { TOVIX_READ_UNTIL: "0.1" } });
    const text = expect.stringMatching(
      new RegExp(`Not read in time: the scanned page 1\\.[^\\]]*\\]\\s*${typed}$`),
    );
    expect(read).toEqual({ ok: true, text, unread: "page 1", ...(typed && { isUnreadTyped: true }) });
  }
});

test.skipIf(!resolveCjkFontPath())(
  "scans are read in English, Chinese and German, and what resists is named (needs fonts-noto-cjk)",
  async () => {
    const scan = await pictureOf([
      "The invoice total is 4821 dollars",
      "Die Gebühr beträgt fünf Euro",
      "本合同自双方签字之日起生效",
    ]);
    const russian = await pictureOf(["Договор аренды квартиры", "Стороны согласились о нижеследующем"]);
    const stamp =
      "Case 21-01234, document 187, filed on 12 April 2026 at the district court and archived there on 14 April";
    const file = pdfFile((pdf) => {
      pdf.text("Before").addPage().image(scan, 0, 0, { width: 600 }).fontSize(8).text(stamp, 72, 20);
      pdf.addPage().image(russian, 0, 0, { width: 600 });
    });
    const recognized =
      "The invoice total is 4821 dollars\nDie Gebühr beträgt fünf Euro\n本合同自双方签字之日起生效";
    const noted = `${RECOGNISED}\n\n${CHECK_AMOUNTS}\n\n${recognized}`;
    const text = await extract("scan.pdf", file);
    expect(text).toContain(`Before\n\n## Page 2\n\n${stamp}\n\n${noted}`);
    expect(text).toMatch(/## Page 3\n\n\[This page could not be read.* not known.*\n\nunread: page 3$/s);
    const askew = sharp(scan).rotate(5, { background: "white" }).png().toBuffer();
    expect(await extract("askew.png", askew)).toBe(noted);

    writeFileSync(path.join(folder, "upright.png"), scan);
    const files = ["upright.png", "askew.png"].map((name) => path.join(folder, name));
    const { stdout } = spawnSync(process.execPath, [extractorScriptPath(), "--words", "96", "100", ...files]);
    const centres = `${stdout}`
      .trim()
      .split("\n")
      .map((line) => {
        const { left, top, right, bottom } = JSON.parse(line).find(
          (word: { text: string }) => word.text === "4821",
        );
        return [(left + right) / 2, (top + bottom) / 2];
      });
    const [[x = 0, y = 0] = [], turned = []] = centres;
    const [across, down, angle] = [x - 500, y - 450, (5 * Math.PI) / 180];
    const { width = 0, height = 0 } = await sharp(await askew).metadata();
    expect(
      Math.abs((turned[0] ?? 0) - width / 2 - across * Math.cos(angle) + down * Math.sin(angle)),
    ).toBeLessThan(8);
    expect(
      Math.abs((turned[1] ?? 0) - height / 2 - across * Math.sin(angle) - down * Math.cos(angle)),
    ).toBeLessThan(8);
    expect(await extract("russian.png", russian)).toBe("failed: RECOGNITION_UNSURE");
  },
);

test.skipIf(!resolveCjkFontPath())(
  "traditional Chinese is read as it stands, in lines and in columns between rules (needs fonts-noto-cjk)",
  async () => {
    const lines = [
      "石拱橋在縣城東門外",
      "歷時三年而成",
      "兩側立石欄杆",
      "民國三十五年縣政府撥款",
      "以利夜間行人往來",
    ];
    const columns = lines.map((line, index) => {
      const x = 700 - 90 * index;
      const signs = [...line].map((sign, place) => `<text x="${x}" y="${120 + 42 * place}">${sign}</text>`);
      return `${signs.join("")}<path d="M${x - 28} 60V800" stroke="black"/>`;
    });
    for (const picture of [pictureOf(lines), pictureOf([], columns.join(""))])
      expect((await extract("gazetteer.png", picture)).split("\n")).toEqual(expect.arrayContaining(lines));
  },
);

test("Arabic on a page with more English is read in its order, and its own digits are left out (needs fonts-noto-core)", async () => {
  const receipt = await pictureOf([
    "Payment receipt for the rooms of May",
    "Received from Khalil Travel SAR 18,600",
    "استلمنا من وكالة الخليل للسفر",
    "المبلغ ١٨٦٠٠ ريال سعودي",
    "Signed by the manager of the hotel",
  ]);
  expect(await extract("receipt.png", receipt)).toContain(
    "SAR 18,600\nاستلمنا من وكالة الخليل للسفر\nالمبلغ [?] ريال سعودي\nSigned",
  );
});

test("a sum or a time limit at the beginning of a scanned Arabic line keeps all of its digits, and its percentage and its unit, on a page that counts as one paper (needs fonts-noto-core)", async () => {
  const lines = [
    "حكمت المحكمة بأداء المدعى عليها المبالغ الآتية",
    "186.400,00 درهم مع الفوائد القانونية",
    "15 يوما من تاريخ التبليغ",
    "2.5 ملغ من الدواء ونسبة 30% من الثمن",
    "2026/8232/0418 ملف رقم",
  ];
  const texts = lines.map(
    (line, row) => `<text x="940" y="${100 + 80 * row}" direction="rtl">${line}</text>`,
  );
  const read = await extract("judgment.png", pictureOf([], texts.join("")));
  expect(read).toContain(lines.slice(1).join("\n"));
  expect(read).not.toContain("different angles");
});

test.skipIf(!resolveCjkFontPath())(
  "a ruled table on a photo keeps its columns (needs fonts-noto-cjk)",
  async () => {
    const rows = [
      ["品名", "数量", "单价", "金额"],
      ["苹果", "10", "85.00", "850.00"],
      ["合计", "10", "", "850.00"],
    ];
    const cells = rows.flatMap((row, y) =>
      row.map((cell, x) => {
        const [left, top] = [60 + 200 * x, 100 + 60 * y];
        return `<rect x="${left}" y="${top}" width="200" height="60" fill="none" stroke="black"/><text x="${left + 20}" y="${top + 42}">${cell}</text>`;
      }),
    );
    expect(await extract("note.png", pictureOf([], cells.join("")))).toContain("| 合计 | 10 |  | 850.00 |");
  },
);

test("no row of a small Arabic table is missing, and a cell that cannot be read says so (needs fonts-noto-core)", async () => {
  const rows = [
    ["الكلمة", "ضدها"],
    ["جميل", "حزين"],
    ["سعيد", "قبيح"],
    ["نشيط", "كسول"],
  ];
  const cells = rows.flatMap((row, y) =>
    row.map((cell, x) => {
      const [left, top] = [480 - 88 * x, 330 + 57 * y];
      return `<rect x="${left}" y="${top}" width="88" height="57" fill="none" stroke="black" stroke-width="1.5"/><text x="${left + 68}" y="${top + 34}" font-size="22" direction="rtl">${cell}</text>`;
    }),
  );
  const page = sharp(
    await pictureOf(["في صباح يوم جميل خرجت النحلة من الخلية", "تبحث عن الزهور"], cells.join("")),
  );
  const table = (await extract("words.png", page.rotate(1, { background: "white" }).png().toBuffer())).match(
    /^\|.*/gm,
  );
  const filled = expect.stringMatching(/^\| [^\s|]+ \| [^\s|]+ \|$/);
  expect(table?.filter((row) => !row.includes("---"))).toEqual(rows.map(() => filled));
});

test("each telephone number on a scanned Arabic list that lies askew has its name or a mark beside it (needs fonts-noto-core)", async () => {
  const names = [
    "أمل الغامدي",
    "سعد القحطاني",
    "جواهر السبيعي",
    "طارق يونس",
    "نوف العنزي",
    "ماجد الرشيد",
    "بدر المطيري",
  ];
  const numberOf = (row: number) => `05${row + 1}1${row}34${row}67`;
  const texts = names.flatMap((name, row) => {
    const y = 100 + 80 * row;
    return [
      `<text x="940" y="${y}" direction="rtl">${row + 1}. ${name}</text>`,
      `<text x="440" y="${y}">${numberOf(row)}</text>`,
      `<text x="240" y="${y}">3-${(row % 4) + 1}</text>`,
      `<text x="60" y="${y}">${row + 9}:30</text>`,
    ];
  });
  const drawn = sharp(await pictureOf([], `<g font-size="24">${texts.join("")}</g>`)).resize(1500);
  const sheet = sharp(await drawn.toBuffer());
  const read = await extract("list.png", sheet.rotate(2, { background: "white" }).png().toBuffer());
  const rows = names.map((_, row) => read.match(new RegExp(`^\\|.*${numberOf(row)}.*`, "m"))?.[0] ?? "");
  expect(rows).toEqual(rows.map(() => expect.stringMatching(/\p{sc=Arabic}{3}|\[\?\]/u)));
  expect(names.filter((name, row) => rows[row]?.includes(name)).length).toBeGreaterThan(names.length / 2);
});

test.skipIf(!resolveCjkFontPath())(
  "amounts between dashed lines in a shadow keep all their digits (needs fonts-noto-cjk)",
  async () => {
    const rows = [
      ["Oak board", "236.00", "1,180.00"],
      ["Primer", "45.50", "2,275.00"],
      ["Mortar", "118.20", "7,092.00"],
      ["Hinges", "9.15", "1,098.00"],
    ];
    const cells = rows.flatMap((row, y) =>
      row.map((cell, x) => {
        const [left, top] = [60 + 220 * x, 100 + 46 * y];
        return `<rect x="${left}" y="${top}" width="220" height="46" fill="none" stroke="black" stroke-width="1.5" stroke-dasharray="4 3"/><text x="${left + 205}" y="${top + 34}" text-anchor="end">${cell}</text>`;
      }),
    );
    const shadow = `<linearGradient id="s"><stop offset="0.3" stop-color="#eee"/><stop offset="0.75" stop-color="#888"/></linearGradient><rect width="1000" height="900" fill="url(#s)"/>`;
    const photo = sharp(await pictureOf([], shadow + cells.join("")))
      .resize(2000)
      .jpeg();
    const read = await extract("prices.jpg", photo.toBuffer());
    for (const row of rows) expect(read).toContain(`| ${row.join(" | ")} `);
  },
);

test.skipIf(!resolveCjkFontPath()).each(["with", "without"])(
  "a delivery note %s ruled lines, photographed on a dark table, keeps its units and single figures (needs fonts-noto-cjk)",
  async (ruling) => {
    const rows = [
      ["品名", "数量", "单位", "单价", "金额"],
      ["海天生抽", "6", "箱", "43.20", "259.20"],
      ["加碘食盐", "5", "件", "55.20", "276.00"],
      ["东北大米", "10", "包", "25.00", "250.00"],
      ["双汇火腿肠", "9", "包", "8.50", "76.50"],
    ];
    const cells = rows.flatMap((row, y) =>
      row.map((cell, x) => {
        const [left, top] = [x === 0 ? 150 : 310 + 140 * x, 250 + 52 * y];
        const box = `<rect x="${left}" y="${top}" width="${x === 0 ? 300 : 140}" height="52" fill="none" stroke="#555"/>`;
        return `${ruling === "with" ? box : ""}<text x="${left + 12}" y="${top + 36}">${cell}</text>`;
      }),
    );
    const paper = `<g transform="rotate(1 600 400)"><rect x="100" y="90" width="960" height="620" fill="#f1f0eb"/><text x="400" y="170">宏发食品批发部送货单</text>${cells.join("")}</g>`;
    const drawing = `<svg width="1200" height="800" font-size="26" font-family="Noto Sans CJK SC"><rect width="1200" height="800" fill="#7a6148"/>${paper}</svg>`;
    const photo = sharp(Buffer.from(drawing)).resize(2400).blur(0.8).jpeg().toBuffer();
    const read = await extract("note.jpg", photo);
    for (const row of rows.slice(1)) expect(read).toContain(`| ${row.join(" | ")} |`);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "of receipts that lie at different angles on one photo, each is read by itself, and one half in the dark is named (needs fonts-noto-cjk)",
  async () => {
    const receipts = [
      {
        rows: ["CAFE LUNA", "Espresso 5.60", "Croissant 2.90", "TOTAL 8.50"],
        place: "translate(80 150) rotate(-7)",
      },
      { rows: ["TAXI", "Ride 23.50", "Luggage 1.50", "TOTAL 25.00"], place: "translate(640 110) rotate(9)" },
    ];
    const papers = receipts.map(({ rows, place }) => {
      const texts = rows.map((row, index) => {
        const [words, figure = ""] = row.split(/ (?=\d)/);
        return `<text x="30" y="${60 + 55 * index}">${words}</text><text x="370" y="${60 + 55 * index}" text-anchor="end">${figure}</text>`;
      });
      return `<g transform="${place}"><rect width="400" height="270" fill="#f7f4ec"/>${texts.join("")}</g>`;
    });
    const table = `<rect width="1100" height="1000" fill="#5d4330"/>`;
    const halfSeen = `<g transform="translate(350 650)"><rect width="400" height="270" fill="#f7f4ec"/><text x="30" y="60">BAKERY</text><text x="30" y="240">TOTAL 4.20</text></g><path d="M0 700L1100 950V1000H0z" opacity="0.7"/>`;
    const drawing = `<svg width="1100" height="1000" font-size="30" font-family="Noto Sans CJK SC">${table}${papers.join("")}${halfSeen}</svg>`;
    const photo = sharp(Buffer.from(drawing)).resize(2200).jpeg().toBuffer();
    const [, ...parts] = (await extract("receipts.jpg", photo)).split(/### Paper \d on this picture/);
    expect(parts).toHaveLength(receipts.length + 1);
    expect(parts.at(-1)).toMatch(/^\s*\[Not recognised with certainty\..*\]$/);
    for (const [index, { rows }] of receipts.entries()) expect(parts[index]).toContain(rows.join("\n"));
  },
);

test.skipIf(!resolveCjkFontPath())(
  "receipts side by side on a white table have a table each (needs fonts-noto-cjk)",
  async () => {
    const receipts = [
      { left: 60, top: 100, distance: 54, rows: ["Espresso 5.60", "Juice 4.20", "Bread 2.90", "Card 12.70"] },
      {
        left: 600,
        top: 140,
        distance: 66,
        rows: ["Ride 23.50", "Luggage 1.50", "Bridge 3.00", "Cash 28.00"],
      },
    ];
    const texts = receipts.flatMap(({ left, top, distance, rows }) =>
      rows.map((row, index) => {
        const [words, figure] = row.split(" ");
        const y = top + distance * index;
        return `<text x="${left}" y="${y}">${words}</text><text x="${left + 340}" y="${y}" text-anchor="end">${figure}</text>`;
      }),
    );
    const read = await extract("white.png", pictureOf([], texts.join("")));
    const tables = read.split("### Paper ").map((paper) => paper.match(/^\| .*\d \|$/gm));
    expect(tables).toEqual([
      null,
      ...receipts.map(({ rows }) => rows.map((row) => `| ${row.replace(" ", " | ")} |`)),
    ]);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "each line of a scanned transcript keeps its speaker (needs fonts-noto-cjk)",
  async () => {
    const said = [
      "审 : 现在开庭。",
      "原 : 没有异议。",
      "审 : 被告质证。",
      "被 : 真实性认可。",
      "审 : 休庭。",
    ];
    const read = await extract("transcript.png", pictureOf(said.map((line) => line.replace(" : ", "："))));
    expect(read).toContain(said.join("\n"));
  },
);

test("a scan is read by its picture when the invisible text over it says something else, and keeps what was typed", async () => {
  const lines = [
    "The monthly rent is 1240 euros",
    "It is due on the first day",
    "Repairs are paid by the tenant",
  ];
  const scan = await sharp(await pictureOf([...lines, ...lines, ...lines]))
    .png()
    .toBuffer();
  const scanWith = (words: (line: string) => string, typed = "") =>
    pdfFile((pdf) => {
      pdf.image(scan, 0, 0, { width: 600 }).addContent("3 Tr").fontSize(20);
      for (const line of [...lines, ...lines, ...lines]) pdf.text(words(line));
      if (typed) pdf.initForm().formText("tenant", 72, 700, 200, 16, { value: typed });
    });
  const rubbish = (line: string) =>
    line.replace(/[a-z]/g, (letter) => "qjxzvkw".charAt(letter.charCodeAt(0) % 7));
  const read = await extract("rubbish.pdf", scanWith(rubbish, "Anna"));
  expect(read).toContain(RECOGNISED);
  expect(read).toContain(lines.join("\n"));
  expect(read).toContain("[Anna]");
  // A program's own reading with a wrong letter is as good as ours, and takes no time.
  const good = (line: string) => line.replace("tenant", "tenanl");
  expect(await extract("good.pdf", scanWith(good))).toBe([...lines, ...lines, ...lines].map(good).join("\n"));
});

test("a model that judges what tells of a private file sees all places of a long one that may do so", async () => {
  const workspace = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(workspace, name);
  mkdirSync(workspace, { recursive: true });
  const wages = ["Helen Marsh,4217.50", "Ben Tranter,3988.20", "Zoe Lockwood,2795.91"];
  writeFileSync(at("wages.csv"), ["Name,Wage", ...wages].join("\n"));
  await lookForPrivatePlaces(workspace);
  writeFileSync(at(".ignore"), "# private\nwages.csv\n");
  await lookForPrivatePlaces(workspace);
  readPagesWith(extractTexts, 120_000);
  const stock = Array.from({ length: 900 }, (_none, row) => [`Tea ${row}`, row * 3, "in the store"]);
  const book = await workbookFile((workbook) => {
    for (const name of ["Tea", "Cake", "Bread", "Milk"]) workbook.addWorksheet(name).addRows(stock);
    const last = workbook.addWorksheet("Plan", { state: "hidden" });
    last.addRow(["Zoe Lockwood"]);
    last.getCell("A1").note = "She gets 2795.91";
  });
  const letter = await wordFile({
    sections: [
      {
        headers: { default: new docx.Header({ children: [new docx.Paragraph("For Helen Marsh")] }) },
        children: [new docx.Paragraph({ children: [new docx.SimpleField("=4217.50*12")] })],
      },
    ],
  });
  const files = { "stock.xlsx": book, "letter.docx": letter };
  for (const [name, content] of Object.entries(files)) writeFileSync(at(name), content);
  const asked: Readonly<Record<string, string>>[] = [];
  await lookForPrivateCopies(workspace, {
    ...{
      sessionId: "here",
      request: "",
      words: [],
      hasWritten: () => false,
      hasMade: () => false,
      hasWorkedAt: () => true,
      hasToldOf: () => false,
    },
    files: Object.keys(files).map((name) => ({ place: realpathSync(at(name)), isNew: true })),
    answersBefore: () => [wages.join("\n")],
    describeCalls: () => "Write the files",
    judge: async ({ texts, statements }) => {
      asked.push(texts);
      return statements.map(() => false);
    },
    isAnswering: async () => true,
  });
  expect(asked).toMatchObject([
    {
      file_1: expect.stringMatching(/^\| Tea 0 .*Zoe Lockwood.*She gets 2795\.91/s),
      file_2: expect.stringMatching(/4217\.50\*12.*For Helen Marsh/s),
    },
  ]);
  expect(asked[0]?.file_1?.length).toBeLessThan(7000);
});

test("a scanned invoice stays open beside a private payslip, and the next payslip doesn't", async () => {
  const workspace = path.join(dataFolderForTest(), "home", "Work");
  mkdirSync(path.join(workspace, "Wages"), { recursive: true });
  const scan = async (name: string, ...lines: string[]) => {
    const picture = await pictureOf(lines);
    const file = await pdfFile((pdf) => pdf.image(picture, 0, 0, { width: 600 }));
    writeFileSync(path.join(workspace, name), file);
  };
  const payslip = (month: string, pay: string) =>
    ["Harlow Bakery Ltd", `PAYSLIP ${month}`, "NI number: QQ223456B", `Gross pay ${pay}`] as const;
  await scan("Wages/January.pdf", ...payslip("January", "2,204.77"));
  writeFileSync(path.join(workspace, ".ignore"), "# private\nWages\n");
  readPagesWith(extractTexts, 120_000);
  await lookForPrivateCopies(workspace);
  await scan("invoice.pdf", "Essex Dairy Supplies", "INVOICE", "Butter 60 kg", "Total due 420.00");
  await scan("February.pdf", ...payslip("February", "2,318.40"));
  expect((await lookForPrivatePlaces(workspace)).alike).toEqual([
    { name: "February.pdf", original: "Wages/January.pdf", sign: "words" },
  ]);
});

test.skipIf(!resolveCjkFontPath()?.endsWith("NotoSansCJK-Regular.ttc"))(
  "a scan in traditional Chinese keeps its invisible text, since the recogniser writes simplified (needs fonts-noto-cjk)",
  async () => {
    const clauses = [
      "本公司與貴公司簽訂之買賣契約，應於收到貨物後付款。",
      "若買方逾期未付，賣方得請求遲延利息及損害賠償。",
      "雙方應對於本契約內容及業務機密負保密義務。",
      "本契約發生爭議時，以臺北地方法院為管轄法院。",
      "本契約一式兩份，由雙方各執一份為憑，自簽字日起生效。",
      "貨物之品質、數量與規格，應符合買方所提供之樣品。",
    ];
    const lines = [...clauses, ...clauses.slice(0, 4)];
    const scan = await pictureOf(lines);
    const file = pdfFile((pdf) => {
      pdf.image(scan, 0, 0, { width: 600 }).addContent("3 Tr");
      pdf.font(resolveCjkFontPath() ?? "", "NotoSansCJKtc-Regular").fontSize(16);
      for (const line of lines) pdf.text(line);
    });
    expect(await extract("traditional.pdf", file)).toBe(lines.join("\n"));
  },
);

test.skipIf(!resolveCjkFontPath())(
  "a paper on a dark table is read with its figures, and what may be a wrong number is left out (needs fonts-noto-cjk)",
  async () => {
    const photoOf = (rows: readonly (readonly [words: string, figure: string])[]) => {
      const texts = rows.flatMap(([words, figure], row) => [
        `<text x="290" y="${170 + 60 * row}">${words}</text>`,
        `<text x="790" y="${170 + 60 * row}" text-anchor="end">${figure}</text>`,
      ]);
      const paper = `<rect width="1200" height="1700" fill="#5d4330"/><g transform="rotate(-3 540 300)" font-size="30" font-family="Noto Sans CJK SC, Noto Sans Arabic"><rect x="250" y="100" width="580" height="420" fill="#f7f4ec"/>${texts.join("")}</g>`;
      return sharp(Buffer.from(`<svg width="1200" height="1700">${paper}</svg>`))
        .jpeg()
        .toBuffer();
    };
    const receipt = [
      ["CAFE LUNA", ""],
      ["2x Espresso", "5.60"],
      ["1x Croissant", "2.90"],
      ["TOTAL", "8.50"],
    ] as const;
    const read = await extract("receipt.jpg", photoOf(receipt));
    for (const [words, figure] of receipt) expect(read).toContain(`${words} ${figure}`.trim());
    const rows = [
      "جرد الخميس ٢٤/١٢",
      "هيل أمريكي — ١٢ كيلو",
      "زعفران سوبر نقيل — ٨٥ غرام",
      "كمون حب — ٤٠ كيلو",
    ];
    // On two pages, since each has a recogniser of its own.
    const list = await photoOf(rows.map((row) => [row, ""]));
    const scan = pdfFile((pdf) => {
      pdf.image(list, 0, 0, { width: 600 }).addPage().image(list, 0, 0, { width: 600 });
    });
    const [, ...pages] = (await extract("list.pdf", scan)).split("جرد");
    expect(pages).toHaveLength(2);
    for (const page of pages) {
      expect(page).toMatch(/أمريكي . \[\?\] كيلو/);
      expect(page.replace(/## Page 2/, "")).not.toMatch(/\p{N}/u);
    }
  },
);

test.skipIf(!resolveCjkFontPath())(
  "a scan is read in spite of the paper's grain, without a figure that reads otherwise at another size (needs fonts-noto-cjk)",
  async () => {
    const rows = [
      ["Oak board", "5.59"],
      ["Primer", "15.72"],
      ["Mortar", "1.59"],
      ["Hinges", "27.76"],
      ["Paint", "8.89"],
      ["TOTAL", "59.55"],
    ];
    const texts = rows.map(([words, figure], row) => {
      const y = 80 + 34 * row;
      return `<text x="60" y="${y}">${words}</text><text x="560" y="${y}" text-anchor="end">${figure}</text>`;
    });
    const drawing = `<svg width="800" height="1100" font-size="18" font-family="Noto Sans CJK SC"><rect width="800" height="1100" fill="#f4f4f4"/>${texts.join("")}</svg>`;
    const { data, info } = await sharp(Buffer.from(drawing))
      .greyscale()
      .raw()
      .toBuffer({ resolveWithObject: true });
    let seed = 47515;
    for (const [at, shade] of data.entries()) {
      seed = (seed * 48271) % 2147483647;
      data[at] = Math.max(0, Math.min(255, shade + (seed / 2147483647 - 0.5) * 24));
    }
    const read = await extract("grainy.png", sharp(data, { raw: info }).png().toBuffer());
    // One reading takes the 7 for a 1, with certainty, and the figure alone tells.
    expect(read.match(/\d+\.\d\d|\[\?\](?=\n)/g)?.slice(0, 6)).toEqual([
      "5.59",
      "15.72",
      "1.59",
      "27.76",
      "8.89",
      "59.55",
    ]);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "amounts with a stained or a faded digit are left out, which else read as others (needs fonts-noto-cjk)",
  async () => {
    const rows = ["Flowers 74.22", "Bread 61.60", "Coffee 18.45", "TOTAL 154.27"];
    const texts = rows.map((row, index) => {
      const [words, figure] = row.split(" ");
      const y = 100 + 80 * index;
      return `<text x="60" y="${y}">${words}</text><text x="560" y="${y}" text-anchor="end">${figure}</text>`;
    });
    const stain = `<ellipse cx="503" cy="88" rx="14" ry="19" fill="#6e5a46" opacity="0.75"/>`;
    const faded = `<rect x="464" y="146" width="31" height="40" fill="white" opacity="0.85"/>`;
    const read = await extract("stained.png", pictureOf([], texts.join("") + stain + faded));
    expect(read).toContain("Flowers [?]\nBread [?]\nCoffee 18.45\nTOTAL 154.27");
    expect(read).toContain("tell the user to check it on the paper");
  },
);

test.skipIf(!resolveCjkFontPath())(
  "an amount among Chinese signs keeps the 1 behind its currency (needs fonts-noto-cjk)",
  async () => {
    const lines = ["今借到人民币¥180000.00，用于建材店进货", "借款人应于六月三十日前还清全部借款"];
    const texts = lines.map(
      (line, index) =>
        `<text x="60" y="${100 + 80 * index}" font-family="Noto Serif CJK SC" font-size="32">${line}</text>`,
    );
    const read = await extract("receipt.png", pictureOf([], texts.join("")));
    expect(read.match(/\S\d[\d,]*\.\d\d/g)).toEqual(["¥180000.00"]);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "figures and minus signs behind a Chinese page are not read as Chinese (needs fonts-noto-cjk)",
  async () => {
    const rows = [
      ["Gebühr", "16", "35,58", "569,28"],
      ["Prüfung", "38", "126,96", "4.824,48"],
      ["Fläche", "10", "51,36", "513,60"],
      ["Schläuche", "101", "0,92", "92,92"],
      ["Zubehör", "83", "23,70", "1.967,10"],
      ["Rabatt", "20", "17,55", "—35,10"],
    ];
    const cells = rows.flatMap((row, y) =>
      row.map((cell, x) => {
        const place = x === 0 ? `x="60"` : `x="${360 + 180 * x}" text-anchor="end"`;
        const family = cell.startsWith("—") ? "Noto Serif CJK SC" : "Noto Sans CJK SC";
        return `<text ${place} y="${100 + 50 * y}" font-size="24" font-family="${family}">${cell}</text>`;
      }),
    );
    const contract = ["本合同自双方签字之日起生效", "甲方应于每月五日前支付租金", "房屋由甲方负责维修和保养"];
    const pages = [await pictureOf(contract), await pictureOf([], cells.join(""))];
    const fax = sharp(pages, { join: { animated: true } })
      .tiff()
      .toBuffer();
    const read = await extract("fax.tiff", fax);
    for (const row of rows) expect(read).toContain(`| ${row.join(" | ").replace("—", "- ")} |`);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "pages that lie on their side or stand on their head are read like those between them (needs fonts-noto-cjk)",
  async () => {
    const rows = ["Oak board 24.50", "Primer 17.30", "Door hinges 38.20", "Wall paint 45.70"];
    const table = rows.map((row, index) => {
      const [, words, figure] = /(.*) (.*)/.exec(row) ?? [];
      return `<text x="60" y="${100 + 60 * index}">${words}</text><text x="600" y="${100 + 60 * index}">${figure}</text>`;
    });
    const clauses = ["本合同自双方签字之日起生效", "甲方应于每月五日前支付租金", "房屋由甲方负责维修和保养"];
    const list = ["جرد المخزن يوم الخميس", "زعفران سوبر نقيل", "هيل أمريكي وكمون حب"];
    const lessons = [
      "语文 数学 英语 物理 体育",
      "数学 语文 历史 英语 生物",
      "音乐 体育 地理 历史 美术",
      "自习 生物 英语 地理 物理",
    ];
    const cells = lessons.flatMap((row, y) =>
      row.split(" ").map((cell, x) => {
        const [left, top] = [60 + 170 * x, 100 + 60 * y];
        return `<rect x="${left}" y="${top}" width="170" height="60" fill="none" stroke="black"/><text x="${left + 20}" y="${top + 42}">${cell}</text>`;
      }),
    );
    const timetable = sharp(await pictureOf([], cells.join(""))).rotate(270);
    const readTimetable = await extract("timetable.png", timetable.png().toBuffer());
    for (const row of lessons) expect(readTimetable).toContain(`| ${row.replaceAll(" ", " | ")} |`);

    const pages = [
      [await pictureOf([], table.join("")), 270],
      [await pictureOf(clauses), 0],
      [await pictureOf(list), 180],
    ] as const;
    const turned = pages.map(([page, turn]) =>
      sharp(page).rotate(turn).resize(1000, 1000, { fit: "contain", background: "white" }).png().toBuffer(),
    );
    const fax = sharp(await Promise.all(turned), { join: { animated: true } })
      .tiff()
      .toBuffer();
    const read = await extract("turned.tiff", fax);
    for (const row of rows) expect(read).toContain(`| ${row.replace(/ (?=\d)/, " | ")} |`);
    for (const lines of [clauses, list]) expect(read).toContain(lines.join("\n"));
  },
);

test.skipIf(!resolveCjkFontPath())(
  "Chinese names beside many figures are read as Chinese, and the figures as figures (needs fonts-noto-cjk)",
  async () => {
    const rows = [
      "姓名 体重(kg) 身高(cm)",
      "王子涵 46.1 165",
      "李欣怡 69.1 163",
      "刘梓萱 56.7 154",
      "陈宇轩 51.5 175",
    ];
    rows.push("胡嘉豪 39.2 163", "朱可欣 70.8 161", "高天佑 55.2 160", "郭语嫣 71.7 169");
    const cells = rows.flatMap((row, y) =>
      [`${y || "序号"}`, ...row.split(" ")].map((cell, x) => {
        const [left, top] = [60 + 180 * x, 100 + 60 * y];
        return `<rect x="${left}" y="${top}" width="180" height="60" fill="none" stroke="black"/><text x="${left + 10}" y="${top + 42}" font-family="Noto Serif CJK SC">${cell}</text>`;
      }),
    );
    const paper = `<rect width="1000" height="900" fill="#ddd"/>`;
    const read = await extract("list.png", pictureOf([], paper + cells.join("")));
    for (const row of [1, 2, 6]) expect(read).toContain(`| ${rows[row]?.replaceAll(" ", " | ")} |`);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "an empty form is read also with the specks of a fax (needs fonts-noto-cjk)",
  async () => {
    const rows = ["法定代表人 联系电话", "日供水能力 供水人口", "水厂数量 管网总长", "消毒方式 办结数"];
    const cells = rows.flatMap((row, y) =>
      row
        .replace(" ", "  ")
        .concat(" ")
        .split(" ")
        .map((cell, x) => {
          const [left, top] = [60 + 210 * x, 150 + 70 * y];
          return `<rect x="${left}" y="${top}" width="210" height="70" fill="none" stroke="black" stroke-width="2"/><text x="${left + 15}" y="${top + 45}" font-size="28" font-family="Noto Serif CJK SC">${cell}</text>`;
        }),
    );
    let seed = 7;
    const below = (limit: number) => {
      seed = (seed * 16807) % 2147483647;
      return seed % limit;
    };
    const specks = Array.from(
      { length: 300 },
      () => `<rect x="${below(1000)}" y="${below(600)}" width="1.5" height="1.5"/>`,
    );
    const fax = sharp(await pictureOf([], [...cells, ...specks].join("")));
    const read = await extract("form.png", fax.resize(2000).threshold(128).png().toBuffer());
    for (const row of rows) for (const label of row.split(" ").slice(1)) expect(read).toContain(label);
  },
);

test.skipIf(!resolveCjkFontPath())(
  "a duty roster keeps the shifts of each day, and a sign that is a guess says so (needs fonts-noto-cjk)",
  async () => {
    const rows = [
      "姓名 1 2 3 4 5 6 7 8 9 10 11 12",
      "张桂芳 白 休 休 夜 备 夜 备 白 夜 白 白 休",
      "刘晓燕 白 夜 夜 白 休 休 备 白 休 备 白 休",
      "段晓雯 夜 夜 白 白 备 休 夜 休 白 休 夜 休",
      "杨丽君 休 备 休 夜 白 白 白 备 白 备 白 夜",
    ];
    const cells = rows.flatMap((row, y) =>
      row.split(" ").map((cell, x) => {
        const [left, top, width] = [x === 0 ? 40 : 100 + 65 * x, 100 + 50 * y, x === 0 ? 125 : 65];
        return `<rect x="${left}" y="${top}" width="${width}" height="50" fill="none" stroke="black"/><text x="${left + 6}" y="${top + 34}" font-size="24">${cell}</text>`;
      }),
    );
    const scan = sharp(await pictureOf([], cells.join(""))).resize(2000);
    const read = await extract("roster.png", scan.rotate(0.6, { background: "white" }).png().toBuffer());
    const table = read.match(/^\| [^-].*/gm)?.map((row) => row.slice(2, -2).split(" | "));
    const wrong = rows.flatMap((row, y) =>
      row.split(" ").filter((cell, x) => !(table?.[y]?.[x] === cell || table?.[y]?.[x]?.includes("?"))),
    );
    expect(wrong).toEqual([]);
    expect(read).toMatch(/段晓.\(\?\)/);
    expect(read).toContain("[(?) stands behind a word or a Chinese sign that may be another one");
  },
);

test.skipIf(!resolveCjkFontPath())(
  "dates and numbers between Chinese signs are read whole, also in large print (needs fonts-noto-cjk)",
  async () => {
    const lines = ["签订日期：2026年09月25日", "有效期至2027年12月13日", "共25箱，每箱12件"];
    const scan = await pictureOf(lines);
    for (const width of [1000, 3000]) {
      const read = await extract("dates.png", sharp(scan).resize({ width }).png().toBuffer());
      const figures = read.replaceAll(" ", "").match(/(?<=[期至共：:]+)\d.*/g);
      expect(figures).toEqual(["2026年09月25日", "2027年12月13日", "25箱，每箱12件"]);
    }
  },
);

test.skipIf(!resolveCjkFontPath())(
  "the numbers in the margin of a scanned contract come before their clauses, once (needs fonts-noto-cjk)",
  async () => {
    const clauses = [
      ["1.", "Term"],
      ["1.1", "The premises are let to the tenant for ten years."],
      ["1.2", "Either party may end this lease after five years by"],
      ["", "giving the other six months of written notice."],
      ["2.", "Rent"],
      ["2.1", "The tenant shall pay the rent in advance."],
      ["(a)", "quarterly in the first year, and"],
      ["(b)", "monthly in each of the later years."],
      ["3.", "Repair"],
      ["3.1", "The tenant shall keep the premises in good repair."],
    ] as const;
    const drawn = clauses.map(([number, text], row) =>
      [number, text].map(
        (one, at) => `<text x="${60 + 90 * at}" y="${100 + 50 * row}" font-size="24">${one}</text>`,
      ),
    );
    const footer = `<text x="60" y="620" font-size="20">File no. 2023</text><text x="800" y="620" font-size="20">Page 4</text>`;
    const scan = sharp(await pictureOf([], drawn.flat().join("") + footer)).resize(1700);
    const read = await extract("lease.png", scan.rotate(0.4, { background: "white" }).png().toBuffer());
    expect(read.slice(read.indexOf("1. Term"))).toBe(
      [...clauses.map((clause) => clause.filter(Boolean).join(" ")), "File no. 2023 Page 4"].join("\n"),
    );
  },
);

test.skipIf(!resolveCjkFontPath())(
  "German names on a scan keep their umlauts, and others get none (needs fonts-noto-cjk)",
  async () => {
    const lines = [
      "Herr Kohler kennt Frau Köhler, Herr Bohme kennt Frau Böhme.",
      "Frau Muller und Frau Müller wohnen neben Konig und König.",
    ];
    const texts = lines.map(
      (line, row) => `<text x="60" y="${100 + 50 * row}" font-size="26">${line}</text>`,
    );
    expect(await extract("names.png", pictureOf([], texts.join("")))).toContain(lines.join("\n"));
  },
);

test.skipIf(!resolveCjkFontPath())(
  "French and Spanish scans keep their letters (needs fonts-noto-cjk)",
  async () => {
    const french = [
      "François a réglé la facture",
      "Gâteau à la crème brûlée 38,50",
      "Forêt-noire, façon maison 42,00",
    ];
    const spanish = ["¿Podría pagar después del año?", "Jamón con melón 42,00"];
    // English and German leave no sign of them here.
    const plain = ["Votos que se admitirán por escrito", "en el salón del club, hasta el 15 de enero"];
    for (const lines of [french, spanish, plain])
      expect(await extract("letter.png", pictureOf(lines))).toContain(lines.join("\n"));
  },
);

test.skipIf(!resolveCjkFontPath())(
  "a letter with a stamp that lies askew is one paper (needs fonts-noto-cjk)",
  async () => {
    const lines = Array.from(
      { length: 22 },
      (_, line) =>
        `<text x="60" y="${210 + 30 * line}" font-size="22">The tenant pays the rent of month ${line + 10} on its first day</text>`,
    );
    const stamp = `<text transform="translate(500 120) rotate(-4)" font-size="30">Received 14 April 2026</text>`;
    const read = await extract("letter.png", pictureOf([], stamp + lines.join("")));
    expect(read).toContain("Received 14 April 2026");
    expect(read).not.toContain("different angles");
  },
);

const boundary = (parts: readonly string[]) =>
  [
    "MIME-Version: 1.0",
    'Content-Type: multipart/mixed; boundary="b"',
    "",
    ...parts.map((part) => `--b\n${part}`),
    "--b--",
  ].join("\n");

test("a mail gives its head, its words and its attachments, also of one inside another", async () => {
  const invoice = (await wordFile({ sections: [{ children: [new docx.Paragraph("Due in May")] }] })).toString(
    "base64",
  );
  const inner = `To: li@example.test\n${boundary([
    `Content-Disposition: attachment; filename="invoice.docx"\nContent-Transfer-Encoding: base64\n\n${invoice}\n`,
  ])}`;
  const mail = `From: Ben <ben@example.test>\nTo: anna@example.test\nSubject: =?utf-8?B?5oql5Lu3?=\n${boundary(
    [
      "Content-Type: text/html; charset=utf-8\n\n<p>Dear Anna,</p><p>see <b>below</b>: 10<sup>5</sup>.</p>",
      `Content-Type: message/rfc822\nContent-Disposition: attachment; filename="draft.eml"\n\n${inner}`,
    ],
  )}`;
  expect(await extract("offer.eml", mail)).toMatch(
    /^From: Ben <ben@example.test>\nTo: anna@example.test\nSubject: 报价\n\nDear Anna,\n\nsee below: 10⁵\.\n\n## Attachment: draft\.eml .*## Attachment: invoice\.docx .*\n\nDue in May$/s,
  );
});

test("a saved mail is read by its bytes, whatever charset it declares, and keeps a date that no program knows", async () => {
  const words = Buffer.from("bfe2b4e6d4a4beaf", "hex").toString("latin1");
  const mail = `From: a@b.test\nSubject: ${words}\nDate: 05/12/2026 17:05\nMIME-Version: 1.0\nContent-Type: text/html\n\n<p>${words}`;
  expect(await extract("stock.eml", Buffer.from(mail, "latin1"))).toBe(
    "From: a@b.test\nDate: 05/12/2026 17:05\nSubject: 库存预警\n\n库存预警",
  );
});

test("a mail has the time of the reader's clock, also where only a variable sets that", async () => {
  vi.stubEnv("TZ", "Asia/Shanghai");
  onTestFinished(() => void vi.unstubAllEnvs());
  const mail = "From: a@b.test\nMIME-Version: 1.0\nDate: Mon, 11 May 2026 16:30:00 +0000\n\nHello";
  expect(await extract("late.eml", mail)).toContain("2026-05-12T00:30:00+08:00");
});

test("a screenshot that was pasted into a mail is read once, and a logo only named", async () => {
  const pictures = [
    pictureOf(["The invoice total is 4821 dollars"]),
    pictureOf([]),
    pictureOf(["The invoice total is 4821 dollars"]),
  ];
  const parts = (await Promise.all(pictures)).map(
    (picture, index) =>
      `Content-Type: image/png; name="image${index}.png"\nContent-ID: <p${index}>\nContent-Disposition: inline\nContent-Transfer-Encoding: base64\n\n${Buffer.from(picture).toString("base64")}\n`,
  );
  const mail = `From: ben@example.test\n${boundary(["Content-Type: text/html\n\nSee <img src=cid:p0>", ...parts])}`;
  const text = await extract("pasted.eml", mail.replace("multipart/mixed", "multipart/related"));
  expect(text.match(/The invoice total is 4821 dollars|\[Picture.*\]|unread/g)).toEqual([
    "The invoice total is 4821 dollars",
    "[Picture, not read: image1.png]",
  ]);
});

interface Streams {
  readonly [name: string]: Buffer | Streams;
}

/** The container of Outlook's messages and of encrypted files. */
function compoundFile(streams: Streams): Uint8Array {
  const entries: Entry[] = [];
  const add = (name: string, content: Buffer | Streams): number => {
    const type = entries.length === 0 ? TypeEnum.ROOT : TypeEnum.DIRECTORY;
    const entry: Entry = { name, type, length: 0 };
    const index = entries.push(entry) - 1;
    if (content instanceof Buffer) {
      // A small buffer is a part of a larger one, which the writer would take from its start.
      const binaryProvider = () => new Uint8Array(content);
      Object.assign(entry, { type: TypeEnum.DOCUMENT, length: content.length, binaryProvider });
    } else entry.children = Object.entries(content).map(([one, inner]) => add(one, inner));
    return index;
  };
  add("Root Entry", streams);
  return burn(entries);
}

test("an Outlook message is read under any name", async () => {
  const message = compoundFile({
    "__properties_version1.0": Buffer.alloc(32),
    "__substg1.0_0037001F": Buffer.from("Delivery", "utf16le"),
    "__substg1.0_0C1A001F": Buffer.from("Ben", "utf16le"),
    "__substg1.0_1000001F": Buffer.from("It comes on Monday.", "utf16le"),
  });
  expect(await extract("saved.dat", message)).toBe("From: Ben\nSubject: Delivery\n\nIt comes on Monday.");
  const html = String.raw`{\rtf1\ansi\ansicpg1252\fromhtml1{\fonttbl{\f0\fcharset0 Arial;}{\f4\fcharset134 YaHei;}}\f0{\*\htmltag64 <p>}\htmlrtf {\htmlrtf0 It costs {\*\htmltag84 <b>}\htmlrtf {\b \htmlrtf0 5\'80{\*\htmltag92 </b>}\htmlrtf }\htmlrtf0 , \htmlrtf {\f4 \htmlrtf0 \'c4\'fa\htmlrtf }\htmlrtf0 \u1605? {\*\htmltag84 <a href="https://a.test">}\htmlrtf {\field{\*\fldinst{HYPERLINK "https://a.test"}}{\fldrslt \htmlrtf0 here\htmlrtf }}\htmlrtf0 {\*\htmltag92 </a>}.\htmlrtf\par}\htmlrtf0 {\*\htmltag72 </p>}}`;
  const head = Buffer.from(
    [[html.length + 12], [html.length], [0x414c454d], [0]].flatMap((size) => [
      ...new Uint8Array(Uint32Array.from(size).buffer),
    ]),
  );
  const formatted = compoundFile({
    "__properties_version1.0": Buffer.alloc(32),
    "__substg1.0_10090102": Buffer.concat([head, Buffer.from(html)]),
  });
  expect(await extract("formatted.msg", formatted)).toBe("It costs 5€, 您م here [https://a.test].");
  expect(await extract("formatted.rtf", html)).toBe("It costs 5€, 您م here.");
  const attached = (name: string, content: Streams) => ({
    "__properties_version1.0": Buffer.alloc(8),
    "__substg1.0_3707001F": Buffer.from(name, "utf16le"),
    ...content,
  });
  const withLink = compoundFile({
    "__properties_version1.0": Buffer.alloc(32),
    "__attach_version1.0_#00000000": attached("shared.docx", {}),
    "__attach_version1.0_#00000001": attached("note.txt", { "__substg1.0_37010102": Buffer.from("340") }),
  });
  expect(await extract("link.msg", withLink)).toMatch(
    /note\.txt(?:.|\n)*\n340\n(?:.|\n)*shared\.docx\n\n\[Not read: .*ask the user.*\n\nunread: attachment shared\.docx$/,
  );
});

test.each([
  [
    "offer.eml",
    () =>
      `From: ben@example.test\n${boundary([
        `Content-Disposition: attachment; filename="=?utf-8?B?5oql5Lu3LnBkZg==?="\nContent-Transfer-Encoding: base64\n\n${Buffer.from("340").toString("base64")}\n`,
      ])}`,
    {},
  ],
  [
    "offer.msg",
    () =>
      compoundFile({
        "__properties_version1.0": Buffer.alloc(32),
        "__attach_version1.0_#00000000": {
          "__properties_version1.0": Buffer.alloc(8),
          "__substg1.0_3707001F": Buffer.from("报价.pdf", "utf16le"),
          "__substg1.0_37010102": Buffer.from("340"),
        },
        "__attach_version1.0_#00000001": {
          "__properties_version1.0": Buffer.alloc(8),
          "__substg1.0_3707001F": Buffer.from("shared.docx", "utf16le"),
        },
      }),
    { notInMail: ["shared.docx"] },
  ],
])("what is attached to %s is saved", (name, make, more) => {
  const folder = folderForTest();
  const [mail, to] = [path.join(folder, name), path.join(folder, "new")];
  writeFileSync(mail, make());
  const asked = [extractorScriptPath(), "--attachments", to, mail];
  const { stdout } = spawnSync(process.execPath, asked, { encoding: "utf8" });
  expect(JSON.parse(stdout)).toEqual({ ok: true, saved: [path.join(to, "报价.pdf")], ...more });
  expect(readFileSync(path.join(to, "报价.pdf"), "utf8")).toBe("340");
});

/** As LibreOffice writes it, with the least that it needs. */
const openText = () =>
  zipFile({
    mimetype: "application/vnd.oasis.opendocument.text",
    "META-INF/manifest.xml":
      '<manifest:manifest xmlns:manifest="urn:oasis:names:tc:opendocument:xmlns:manifest:1.0"><manifest:file-entry manifest:full-path="/" manifest:media-type="application/vnd.oasis.opendocument.text"/><manifest:file-entry manifest:full-path="content.xml" manifest:media-type="text/xml"/></manifest:manifest>',
    "content.xml":
      '<office:document-content xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0" office:version="1.2"><office:body><office:text><text:p>Minutes of May</text:p></office:text></office:body></office:document-content>',
  });

test.skipIf(lacksPrograms("soffice"))(
  "a format of another program is converted first (needs LibreOffice)",
  async () => {
    expect(await extract("minutes.odt", openText())).toBe("Minutes of May");
    const formula = String.raw`{\field{\*\fldinst {\f0 EQ \\F(1,2) }}{\fldrslt }}`;
    expect(await extract("cost.rtf", String.raw`{\rtf1\ansi 6${formula} {\strike 5}\par}`)).toBe(
      "6$\\frac{1}{2}$ ~~5~~",
    );
    const paper = readFileSync(path.join(import.meta.dirname, "old-paper.doc"));
    expect(await extract("old-paper.doc", paper)).toBe("6 $\\frac{1}{2}$ × 2 + $\\sqrt[3]{27}$ = ____");
  },
);

test("without LibreOffice the error names the next step", async () => {
  expect(await extract("minutes.odt", openText(), { PATH: folder })).toMatch(
    /LIBREOFFICE_MISSING: .*Install the runtime pack "libreoffice"/,
  );
});

/** Its one part says that it unpacks to 1 GiB. */
async function inflatingFile(): Promise<Buffer> {
  const zip = await zipFile({ "[Content_Types].xml": "", "_rels/.rels": " ".repeat(5000) });
  zip.writeUInt32LE(2 ** 30, zip.lastIndexOf("PK\x01\x02") + 24);
  return zip;
}

test.each([
  ["locked.pdf", () => pdfFile((pdf) => pdf.text("Secret"), { userPassword: "x" }), "locked with a password"],
  ["locked.docx", () => compoundFile({ EncryptedPackage: Buffer.from("x") }), "locked with a password"],
  ["damaged.pdf", () => "%PDF-1.7 and no more", "InvalidPDFException"],
  ["damaged.xlsx", () => "PK\x03\x04 [Content_Types].xml", "EXTRACT_FAILED:Error: End of central directory"],
  ["other.pptx", () => zipFile({ "a.txt": "a" }), "neither plain text nor a document"],
  ["inflating.docx", inflatingFile, "unpacks to more than"],
  ["blank.docx", () => wordFile({ sections: [{ children: [] }] }), "EMPTY_CONTENT"],
  ["workbook.csv", () => workbookFile((workbook) => workbook.addWorksheet("Empty")), "EMPTY_CONTENT"],
  ["empty.pdf", () => "", "EMPTY_CONTENT"],
])("%s fails with its reason", async (name, make, reason) => {
  expect(await extract(name, make())).toMatch(new RegExp(`^failed: .*${reason}`));
});

test.each([
  ["UTF-8", Buffer.from("\ufeff名称,数量"), "名称,数量"],
  ["UTF-16", Buffer.from("\ufeff名称,数量", "utf16le"), "名称,数量"],
  ["GBK", Buffer.from("c3fbb3c62ccafdc1bf", "hex"), "名称,数量"],
  ["the Arabic of Windows", Buffer.from("c7e1c7d3e32cc7e1dacfcf0a", "hex"), "الاسم,العدد\n"],
  ["the Latin of Windows", Buffer.from("Müller,café", "latin1"), "Müller,café"],
])("a text file in %s", async (_, bytes, text) => {
  expect(await extract("export.csv", bytes)).toBe(text);
});

test("a letter in rich text gives its words and formulas without its fonts, and marks its pictures", async () => {
  const letter = String.raw`{\rtf1\ansi\ansicpg936{\fonttbl{\f0 SimSun;}}\uc1 \'ba\'cf\'cd\'ac: \u1593?\u1602?\u1583?\par{\*\shppict{\pict 0a}}{\nonshppict{\pict 0a}}{\b Total} \{5\} m{\super 2} {\field{\*\fldinst EQ \\F(1,2)}{\fldrslt }}{\field{\*\fldinst HYPERLINK "http://a.test"}{\fldrslt here}}}`;
  expect(await extract("letter.rtf", letter)).toBe("合同: عقد\n[Picture]Total {5} m² $\\frac{1}{2}$here");
});

test.each([
  ["1252", String.raw`\'93It\'92s \'805\'94 \'96 caf\'e9{\super\'99}`, "“It’s €5” – café™"],
  ["932", String.raw`\'83e\'83X\'83\'67`, "テスト"],
])("a letter in rich text of code page %s keeps all its signs", async (page, words, text) => {
  expect(await extract("signs.rtf", String.raw`{\rtf1\ansi\ansicpg${page} ${words}\par}`)).toBe(text);
});

test.each([
  [[], "USAGE"],
  [[process.execPath], "UNSUPPORTED:"],
])("the script answers %j with one record and the status 1", (args, error) => {
  const { stdout, status } = spawnSync(process.execPath, [extractorScriptPath(), ...args], {
    encoding: "utf8",
  });
  expect([JSON.parse(stdout), status]).toEqual([{ ok: false, error }, 1]);
});

test("the script reads several files in one run, and says which of them it could not read", () => {
  const folder = folderForTest("several ");
  const files = ["a.txt", "gone.pdf", "b.txt"].map((name) => path.join(folder, name));
  for (const file of [files[0], files[2]]) writeFileSync(file ?? "", `text of ${path.basename(file ?? "")}`);
  const { stdout, status } = spawnSync(process.execPath, [extractorScriptPath(), ...files], {
    encoding: "utf8",
  });
  const answers = stdout
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  expect(status).toBe(0);
  expect(answers).toEqual([
    { file: files[0], ok: true, text: "text of a.txt" },
    { file: files[1], ok: false, error: expect.stringContaining("no such file") },
    { file: files[2], ok: true, text: "text of b.txt" },
  ]);
  const asText = spawnSync(process.execPath, [extractorScriptPath(), "--text", ...files], {
    encoding: "utf8",
  });
  expect(asText.stdout.replaceAll(folder, "").split("\n")).toEqual([
    "==> /a.txt <==",
    "text of a.txt",
    "==> /gone.pdf <==",
    expect.stringMatching(/^\[Not read: .*no such file.*\]$/),
    "==> /b.txt <==",
    "text of b.txt",
    "",
  ]);
});
