import { execFileSync } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  watch,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import {
  Bookmark,
  DeletedTextRun,
  Document,
  ExternalHyperlink,
  Header,
  ImageRun,
  Packer,
  PageNumber,
  Paragraph,
  SimpleField,
  Table,
  TableCell,
  TableRow,
  TextRun,
} from "docx";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { degrees, PageSizes, PDFDict, PDFDocument, PDFName } from "pdf-lib";
import PDFKit from "pdfkit";
import sharp from "sharp";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { blackenedCopyOf, MAKINGS_LIST, makingsIn } from "../../shared/blackened-files/index.ts";
import { SHOWN_DATA_VARIABLE } from "../../shared/engine-plugins/index.ts";
import type { Command } from "../base/index.ts";
import { lacksPrograms, PNG, runCommand, scratchFolder } from "../base/testing/index.ts";
import { convertDocument } from "./convert-document.ts";
import { convertWithLibreOffice } from "./libre-office.ts";
import { columnShares } from "./look.ts";
import { lockOf } from "./made-files.ts";
import { OfficePackage } from "./office-package.ts";
import { editPdf } from "./pdf/edit-pdf.ts";
import { makePdf } from "./pdf/make-pdf.ts";
import { fillPdfForm } from "./pdf/pdf-form.ts";
import { openPdf } from "./pdf/shown-pages.ts";
import { renderDocument } from "./render-document.ts";
import { areasNamed, requestsBySheet } from "./sheets/asked-cells.ts";
import { earlyDatesAsText } from "./sheets/early-dates.ts";
import { textsPassedOver } from "./sheets/figures-as-text.ts";
import { shiftedFormula } from "./sheets/formulas.ts";
import { joinPieces } from "./sheets/join-pieces.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";
import { formulaAfter } from "./sheets/moved-cells.ts";
import { recalculate } from "./sheets/recalculate.ts";
import { setCells } from "./sheets/set-cells.ts";
import { columnLetters } from "./sheets/sheet-text.ts";
import { showData } from "./show-data.ts";
import { makePresentation } from "./slides/make-presentation.ts";
import { fillTemplate } from "./templates/fill-template.ts";
import { replaceText } from "./templates/replace-text.ts";
import { letterByHand, sampleContract, sampleForm, sampleLetter, sampleTemplate } from "./testing/samples.ts";
import { clauseNumbersIn } from "./word/clause-numbers.ts";
import { commentDocument } from "./word/comments.ts";
import { makeWordDocument } from "./word/make-document.ts";

/** A folder with these files, on a machine without LibreOffice and without a Chinese font. */
function desk(files: Record<string, unknown>) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  for (const [name, content] of Object.entries(files))
    writeFileSync(
      at(name),
      typeof content === "string" || content instanceof Uint8Array ? content : JSON.stringify(content),
    );
  return {
    at,
    async run(command: Command, line: string | readonly string[], env = {}) {
      const args = typeof line === "string" ? line.split(" ") : line;
      const { stdout, status } = await runCommand(command, { cwd, args, env });
      const answer = JSON.parse(stdout);
      expect(status, stdout).toBe(answer.ok ? 0 : 1);
      return answer;
    },
    part: async (name: string, part: string) =>
      (await JSZip.loadAsync(readFileSync(at(name)))).file(part)?.async("string") ?? "",
    async sheet(name: string, title?: string) {
      const workbook = await new ExcelJS.Workbook().xlsx.readFile(at(name));
      return title ? workbook.getWorksheet(title) : workbook.worksheets[0];
    },
    async pages(name: string) {
      const { document: pdf } = await openPdf(readFileSync(at(name)));
      const texts = Array.from({ length: pdf.numPages }, async (_, index) => {
        const { items } = await (await pdf.getPage(index + 1)).getTextContent();
        return items.flatMap((item) => ("str" in item && item.str.trim()) || []).join(" ");
      });
      return Promise.all(texts);
    },
  };
}

const wordsOf = (xml: string) =>
  xml
    .replace(/<\/w:p>/g, "|")
    .replace(/<w:br\/>/g, "\n")
    .replace(/<[^>]+>/g, "");
const LONG_TABLE = `| Item | Sum |\n|---|---|\n${Array.from({ length: 60 }, (_, row) => `| row ${row} | ${row} |`).join("\n")}`;

test("a Word file has real headings, lists that count for themselves, and Chinese emphasis", async () => {
  const { run, part } = desk({
    "a.md": `# Plan\n## Goal\n**重点：**3~5 天，7~9 人**共** <A&B>\n\n1. one\n\ntext\n\n1. again\n\n${LONG_TABLE}`,
  });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  expect(wordsOf(xml)).toContain("Plan||Goal|重点：3~5 天，7~9 人共 &lt;A&amp;B&gt;|one|text|again|");
  expect(xml).toMatch(/"Title".*"Heading1".*<w:b\/>.{0,80}重点.*<w:tblHeader\/>/);
  expect(xml.match(/<w:b\/>/g)).toHaveLength(2);
  expect(new Set(xml.match(/<w:numId [^>]+>/g)).size).toBe(2);
});

test("lines stand where the text says, also in the user's own form, and pictures have the size that it gives", async () => {
  const text =
    '<h1 align="center">Lease</h1>\n\n<p align="right"><b>4</b> May</p>\n\n<div style="text-align: center">\n  **Ann**\n  Owner\n</div>\n\nText\n\n' +
    '| Gate | Seen |\n|---|---|\n| <img src="p.png" width="5cm"> | May |';
  const { run, part, pages } = desk({
    "a.md": text,
    "b.md": text.slice(0, text.indexOf("| Gate")),
    "arabic.md": 'هذا عقد إيجار\n\n<p align="left">أحمد<br>\nالمالك</p><p align="right">الرياض</p>',
    "p.png": PNG,
    "form.docx": await letterByHand("x".repeat(200)),
  });
  const linesOf = async (name: string) =>
    ((await part(name, "word/document.xml")).match(/<w:p>.*?<\/w:p>/g) ?? [])
      .filter((line) => wordsOf(line).length > 1)
      .map((line) => `${/<w:jc w:val="(\w+)"/.exec(line)?.[1] ?? "-"} ${wordsOf(line)}`);
  await run(makeWordDocument, "a.md a.docx");
  const lines = ["center Lease|", "right 4 May|", "center Ann\nOwner|"];
  expect(await linesOf("a.docx")).toEqual([...lines, "- Text|", "left Gate|", "left Seen|", "left May|"]);
  expect(await part("a.docx", "word/document.xml")).toMatch(/<wp:extent cx="1800\d{3}"/);
  // The form's own lines are centred.
  await run(makeWordDocument, "b.md c.docx --template form.docx");
  expect(await linesOf("c.docx")).toEqual([...lines, "center Text|"]);
  await run(makePdf, "b.md b.pdf");
  expect(await pages("b.pdf")).toEqual(["Lease 4 May Ann Owner Text Lease 1 / 1"]);
  await run(makeWordDocument, "arabic.md d.docx");
  expect(await linesOf("d.docx")).toEqual(["- هذا عقد إيجار|", "end أحمد\nالمالك|", "- الرياض|"]);
  await run(makeWordDocument, "arabic.md e.docx --template form.docx");
  expect(await part("e.docx", "word/document.xml")).toMatch(/<w:bidi\/>(?:(?!<\/w:p>).)*هذا عقد/);
});

test("a form from a web page keeps its look, since each style of the result has an id of its own", async () => {
  const form = await JSZip.loadAsync(await sampleLetter());
  const styles = (await form.file("word/styles.xml")?.async("string")) ?? "";
  const own =
    '<w:style w:type="paragraph" w:styleId="Normal"><w:name w:val="Normal"/></w:style><w:style w:type="paragraph" w:styleId="Quote"><w:name w:val="Own"/></w:style>';
  form.file("word/styles.xml", styles.replace(/<w:style .*(?=<\/w:styles>)/s, own));
  const { run, part } = desk({
    "a.md": "New\n\n> Said",
    "t.docx": await form.generateAsync({ type: "uint8array" }),
  });
  await run(makeWordDocument, "a.md o.docx --template t.docx");
  const ids = (await part("o.docx", "word/styles.xml")).match(/w:styleId="[^"]+"/g) ?? [];
  expect(ids).toEqual([...new Set(ids)]);
  expect(await part("o.docx", "word/document.xml")).toContain('<w:pStyle w:val="TextQuote"/>');
});

test("a table without a header sets things side by side, and in a justified form their lines stay together", async () => {
  const form = new Document({
    sections: [
      { children: [new Paragraph({ alignment: "both", children: [new TextRun("x ".repeat(200))] })] },
    ],
  });
  const { run, part } = desk({
    "a.md": "| | |\n|---|---|\n| Ann | Bo |\n\nAnn Lee\nOwner\n\nText",
    "t.docx": await Packer.toBuffer(form),
  });
  for (const template of ["", " --template t.docx"]) {
    await run(makeWordDocument, `a.md o.docx${template}`);
    const xml = await part("o.docx", "word/document.xml");
    expect(wordsOf(xml)).toMatch(/^Ann\|Bo\|\|*Ann Lee\nOwner\|Text\|$/);
    expect(xml).not.toMatch(/<w:shd |<w:tblHeader|w:val="single"/);
    expect(/<w:jc w:val="(\w+)"\/>(?:(?!<\/w:p>).)*Ann Lee/.exec(xml)?.[1]).toBe(
      (template && "left") || undefined,
    );
  }
});

test("a long formula gets the room that it needs beside wordy columns", async () => {
  const formula =
    "$Z = K \\cdot \\frac{p}{100} \\cdot \\frac{t}{360} + G_0 \\cdot \\left(1+\\frac{p}{100}\\right)^n$";
  const words = "What is due on late payment for some days";
  const { run, part } = desk({
    "a.md": `| A | F | B | C |\n|---|---|---|---|\n| ${words} | ${formula} | ${words} | ${words} |`,
  });
  await run(makeWordDocument, "a.md a.docx");
  const widths = [...(await part("a.docx", "word/document.xml")).matchAll(/<w:gridCol w:w="(\d+)"/g)];
  // LibreOffice draws it 190 points wide.
  expect(Number(widths[1]?.[1])).toBeGreaterThan(20 * 200);
});

test("a narrow list that prints enlarged stays on one page with a chart beside it, in letters as large as both allow", async () => {
  const columns = [{ header: "Cost" }, { header: "Sum" }];
  const rows = ["Rent", "Wages", "Tea"].map((name, index) => [name, 100 * index]);
  const { run, part } = desk({
    "a.json": { sheets: [{ name: "S", heading: "Costs in May", columns, rows }] },
    "c.json": { "S!D2": { chart: "bar", of: "A2:B5" } },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  await run(setCells, "a.xlsx c.json");
  const xml = await part("a.xlsx", "xl/worksheets/sheet1.xml");
  const [setup = ""] = /<pageSetup [^>]*/.exec(xml) ?? [];
  expect(setup).toContain('orientation="landscape"');
  // Together they are almost as wide as the page.
  expect(/ scale="(\d+)"/.exec(setup)?.[1]).toMatch(/^1[01]\d$/);
});

test("a chart that the end of a page would cut is set on one page with a table of little more", async () => {
  const rowsOf = (count: number) => Array.from({ length: count }, (_, row) => [`Week ${row}`, row]);
  const book = (count: number) => ({
    sheets: [{ name: "S", columns: [{ header: "Week" }, { header: "Hours" }], rows: rowsOf(count) }],
  });
  const costs = Array.from({ length: 8 }, (_, index) => ({ header: `Cost ${index}`, format: "integer" }));
  const years = Array.from({ length: 10 }, (_, year) => costs.map(() => 5_395_000 + year));
  const { run, sheet } = desk({
    "short.json": book(44),
    "long.json": book(300),
    // It prints enlarged.
    "wide.json": {
      sheets: [{ name: "S", heading: "New buses", orientation: "landscape", columns: costs, rows: years }],
    },
    "c.json": { "S!E40": { chart: "line", of: "A1:B44" } },
    "below.json": { "S!A14": { chart: "column", of: "A2:B12" } },
  });
  for (const [name, chart, pages] of [
    ["short", "c", 1],
    ["long", "c", 0],
    ["wide", "below", 1],
  ] as const) {
    await run(makeWorkbook, `${name}.json ${name}.xlsx`);
    await run(setCells, `${name}.xlsx ${chart}.json`);
    expect((await sheet(`${name}.xlsx`))?.pageSetup).toMatchObject({ fitToPage: true, fitToHeight: pages });
  }
});

test("without another name the file itself gets the new wording, but never a translation", async () => {
  const rows = [["Rent"]];
  const { run, part } = desk({
    "a.json": { sheets: [{ name: "S", columns: [{ header: "Cost" }], rows }] },
    "c.json": { Rent: "Miete" },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  expect(await run(replaceText, "a.xlsx c.json --language de-DE")).toMatchObject({ error: "USAGE" });
  expect(await part("a.xlsx", "xl/sharedStrings.xml")).toContain("Rent");
  expect(await run(replaceText, "a.xlsx c.json")).toMatchObject({ ok: true });
  expect(await part("a.xlsx", "xl/sharedStrings.xml")).toContain("Miete");
});

test("on slides and in cells, a name that has its new part already doesn't get it again", async () => {
  const rows = [["Ann Lee"], ["Ann Lee-Roe"]];
  const { run, part } = desk({
    "a.pptx.json": { title: "By Ann Lee", slides: [{ title: "Ann Lee-Roe", bullets: ["Ann Lee"] }] },
    "a.xlsx.json": { sheets: [{ name: "S", columns: [{ header: "By" }], rows }] },
    "c.json": { "Ann Lee": "Ann Lee-Roe" },
  });
  await run(makePresentation, "a.pptx.json a.pptx");
  await run(makeWorkbook, "a.xlsx.json a.xlsx");
  for (const [name, text] of [
    ["pptx", "ppt/slides/slide1.xml"],
    ["xlsx", "xl/sharedStrings.xml"],
  ]) {
    const first = await run(replaceText, `a.${name} c.json b.${name} --any`);
    expect(first).toMatchObject({ ok: true, alreadyThere: { places: 1 } });
    expect((await part(`b.${name}`, text ?? "")).match(/Ann Lee[^<]*/g)).toEqual([
      "Ann Lee-Roe",
      "Ann Lee-Roe",
    ]);
    const again = await run(replaceText, `b.${name} c.json c.${name} --any`);
    expect(again.unchanged).toMatch(/^Nothing was written, since each place has the new wording already/);
  }
});

test("comments of a Word file are answered, resolved and removed, and new ones stand beside their words", async () => {
  const { run, part } = desk({
    "a.md": "The Buyer pays   **within 30 days**.\n\nThe Buyer may cancel.",
    "new.json": [{ on: "pays within 30", text: "Late?\nWe have 45." }],
    "twice.json": [{ on: "The Buyer", text: "Who?" }],
    "more.json": [{ on: "cancel", text: "When?" }],
    "gone.json": [{ comment: 0, removed: true }],
    "reply.json": [
      { comment: 0, answer: "45 it is." },
      { comment: "1", answer: "Good.", resolved: true },
    ],
  });
  await run(makeWordDocument, "a.md a.docx");
  expect(await run(commentDocument, "a.docx twice.json b.docx --author Ann")).toMatchObject({
    error: "STANDS_MORE_THAN_ONCE",
  });
  await run(commentDocument, "a.docx new.json b.docx --author Ann");
  await run(commentDocument, "b.docx reply.json c.docx --author Bo");
  const text = await part("c.docx", "word/document.xml");
  expect(
    wordsOf(/<w:commentRangeStart w:id="0"\/>.*<w:commentRangeEnd w:id="0"\/>/.exec(text)?.[0] ?? ""),
  ).toBe("pays   within 30");
  expect(text.match(/<w:commentReference [^>]+>/g)).toHaveLength(3);
  // Word knows a comment by its last paragraph, and all answers belong to the first one.
  const comments = await part("c.docx", "word/comments.xml");
  const ids = [...comments.matchAll(/w14:paraId="(\w+)"/g)].map(([, id]) => id);
  const threads = (await part("c.docx", "word/commentsExtended.xml")).matchAll(
    /paraId="(\w+)"(?: w15:paraIdParent="(\w+)")? w15:done="(\d)"/g,
  );
  expect(Array.from(threads, ([, ...thread]) => thread)).toEqual([
    [ids[1], undefined, "1"],
    [ids[2], ids[1], "1"],
    [ids[3], ids[1], "1"],
  ]);
  await run(commentDocument, "c.docx more.json d.docx --author Ann");
  expect(await run(commentDocument, "d.docx gone.json e.docx")).toMatchObject({ comments: 1 });
  expect(wordsOf(await part("e.docx", "word/comments.xml"))).toBe("When?|");
  expect((await part("e.docx", "word/document.xml")).match(/<w:comment[^>]+"3"\/>/g)).toHaveLength(3);
  expect(await part("e.docx", "word/document.xml")).not.toMatch(/<w:comment[^>]+"[012]"/);
});

test("a comment that has moved in tracked changes is answered in both places, and stays so once one of them goes", async () => {
  const { run, part } = desk({
    "a.md": "One.\n\nTwo.\n\nThree.",
    "new.json": [{ on: "Three.", text: "Higher up?" }],
    "move.json": { "Three.": "", "Two.": "Three.\nTwo." },
    "reply.json": [{ comment: 0, answer: "Done.", resolved: true }],
    "none.json": {},
  });
  await run(makeWordDocument, "a.md a.docx");
  await run(commentDocument, "a.docx new.json b.docx --author Ann");
  await run(replaceText, "b.docx move.json c.docx --track Bo");
  await run(commentDocument, "c.docx reply.json d.docx --author Bo");
  for (const decision of ["--accept", "--reject"]) {
    await run(replaceText, `d.docx none.json e.docx ${decision} Bo`);
    expect(wordsOf(await part("e.docx", "word/comments.xml"))).toBe("Higher up?|Done.|");
    const threads = await part("e.docx", "word/commentsExtended.xml");
    expect(threads.match(/w15:done="\d"/g)).toEqual(['w15:done="1"', 'w15:done="1"']);
  }
});

test("a comment and a tracked change have the time of the author's clock, since Word shows it as it stands", async () => {
  const { run, part } = desk({
    "a.md": "The Buyer pays.",
    "new.json": [{ on: "pays", text: "When?" }],
    "changes.json": { pays: "owes" },
  });
  vi.stubEnv("TZ", "Asia/Shanghai");
  onTestFinished(() => void vi.unstubAllEnvs());
  await run(makeWordDocument, "a.md a.docx");
  await run(commentDocument, "a.docx new.json b.docx --author Ann");
  await run(replaceText, "b.docx changes.json c.docx --track Ann");
  for (const name of ["document", "comments"]) {
    const [, date = ""] = /w:date="([^"]+)"/.exec(await part("c.docx", `word/${name}.xml`)) ?? [];
    expect((Date.parse(date) - Date.now()) / 3_600_000).toBeCloseTo(8, 1);
  }
});

test("the choices below a question stand under its words, whatever they hold and however large they are", async () => {
  const { run, part } = desk({
    "a.md":
      "---\nsize: 16\n---\n\n9. 选哪个？\n\n   A. 盐酸\n\n   B. HCl\n\n10. 还有呢？\n\n   A. H₂O\n\n正文。",
  });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  // 31 points hold two digits, a dot and a gap of that size.
  expect(await part("a.docx", "word/numbering.xml")).toContain('w:left="700" w:hanging="620"');
  expect(xml.match(/<w:ind [^>]*>/g)).toEqual(Array(3).fill('<w:ind w:left="700"/>'));
});

test("a box stands in place of the bullet, and beside a number", async () => {
  const typed = "- □ Milk\n- □ yes □ no\n- □ + 5 = 7";
  const { run, part, at } = desk({ "a.md": `- [ ] Pack\n- [x] Call\n- Rest\n${typed}\n\n1. [ ] First` });
  await run(makeWordDocument, "a.md a.docx");
  const items = (await part("a.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/g) ?? [];
  expect(items.map((item) => `${item.includes("<w:numPr>") ? "mark " : ""}${wordsOf(item)}`)).toEqual(
    expect.arrayContaining([
      ...["☐ Pack|", "☑ Call|", "mark Rest|", "mark ☐ First|"],
      ...["☐ Milk|", "mark □ yes □ no|", "mark □ + 5 = 7|"],
    ]),
  );
  const boxesIn = async (name: string) =>
    (await part(name, "word/document.xml")).match(/(?<=<w14:checked w14:val=")./g)?.join("");
  expect(await boxesIn("a.docx")).toBe("0100");
  writeFileSync(at("c.json"), JSON.stringify({ "☐ Pack": "", "☐ Milk": "☑ Milk" }));
  await run(replaceText, "a.docx c.json b.docx");
  expect(await boxesIn("b.docx")).toBe("110");
});

test("a quotation that begins with a number looks like any other", async () => {
  const { run, part } = desk({ "a.md": "> 1. The authors write …\n\nWe mended it.\n\n> Why?\n\n1. List" });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  const looks = (xml.match(/<w:p>.*?<\/w:p>/g) ?? []).map((one) => [
    /w:pStyle w:val="(\w+)"/.exec(one)?.[1],
    one.includes("<w:numPr>"),
  ]);
  expect(looks).toEqual([
    ["Quote", true],
    ["Normal", false],
    ["Quote", false],
    ["ListParagraph", true],
  ]);
});

test("reference marks are raised, and the entries that they point at line up in each language", async () => {
  const text =
    "睡眠改善<sup>[1]</sup>，CO<sub>2</sub> 下降 3 t ha<sup>-1</sup>\n\n[1] 张敏. 绿地[J].\n\n[2] WEBER A. Trees[J].";
  const { run, part, pages } = desk({ "a.md": text, "b.md": "Sleep<sup>[1]</sup>, CO<sub>2</sub>" });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  expect(xml).toMatch(/"superscript"\/><\/w:rPr><w:t[^>]*>\[1\]<.*"subscript"\/><\/w:rPr><w:t[^>]*>2</);
  expect(new Set(xml.match(/<w:ind [^>]+>/g)).size).toBe(1);
  expect(wordsOf(xml)).toContain("睡眠改善[1]，CO2 下降 3 t ha−1|[1] 张敏. 绿地[J].|[2] WEBER");
  await run(makePdf, "b.md b.pdf");
  expect(await pages("b.pdf")).toEqual(["Sleep [1] , CO 2 1 / 1"]);
});

test("a list of references by author hangs in each language, and a text that cites them does not", async () => {
  const { run, part } = desk({
    "a.md":
      "# 综述\n\n绿地有益，见 Ito (2021). 仍需研究。\n\n只有短期结果。\n\n# 参考文献\n\n何蔓、Ito, H.（2021）。*绿地*。科学社。\n\nWeber, A. (2019, May). Trees.",
    "b.md":
      "# Lage\n\nMoore sinken (siehe Karte).\n\nDas kostet (laut Ort).\n\n# Literatur\n\nHaverkamp, L. (o. J.). Moor.\n\nBodengesetz, § 4.\n\nIto, H. (im Druck). Torf.",
  });
  const hangingIn = async (file: string) => {
    await run(makeWordDocument, `${file} a.docx`);
    const paragraphs = (await part("a.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/g) ?? [];
    return paragraphs.filter((each) => each.includes("w:hanging=")).map(wordsOf);
  };
  expect(await hangingIn("a.md")).toEqual([
    "何蔓、Ito, H.（2021）。绿地。科学社。|",
    "Weber, A. (2019, May). Trees.|",
  ]);
  // One without a year, or a law, takes it from none.
  expect(await hangingIn("b.md")).toEqual([
    "Haverkamp, L. (o. J.). Moor.|",
    "Bodengesetz, § 4.|",
    "Ito, H. (im Druck). Torf.|",
  ]);
});

test("an Arabic document runs from the right around English names, empty lines, figures and telephones", async () => {
  const text = [
    "---\ntitle: نتائج الصف\nsubtitle: Results of the Class\n---",
    "## Sofia Rossi",
    "Sofia قرأت القصة كاملة، هاتفها 079 555 0142",
    "..........",
    "-12.5",
    "Dear parents,",
    "She read the whole story.",
    `| العلامة | Name |\n|---|---|\n| +3 | Sofia |\n| 160 × 85 × 74 | 90 × 200 cm |\n| Oud Royal EDP 100ml | ${"She read it all. ".repeat(9)}|`,
  ];
  const { run, part } = desk({ "a.md": text.join("\n\n") });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  const sides = (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).map((paragraph) => {
    const side = (/<w:bidi\/>/.test(paragraph) && "turned") || (/w:val="right"/.test(paragraph) && "right");
    return [wordsOf(paragraph).slice(0, 5), side || "left"];
  });
  expect(sides.filter(([words]) => words !== "|")).toEqual([
    ["نتائج", "turned"],
    ["Resul", "right"],
    ["Sofia", "turned"],
    ["Sofia", "turned"],
    [".....", "turned"],
    ["-12.5", "right"],
    ["Dear ", "left"],
    ["She r", "left"],
    ["العلا", "turned"],
    ["Name|", "left"],
    ["+3|", "right"],
    ["Sofia", "left"],
    // Each size stands in the order of its heading, such as "العرض × العمق × الارتفاع".
    ["160 ×", "turned"],
    ["90 × ", "left"],
    ["Oud R", "right"],
    ["She r", "left"],
  ]);
  expect(xml).toMatch(/<w:rtl w:val="false"\/><\/w:rPr><w:t[^>]*>\u200e079 555 0142</);
});

test("in Arabic a quantity keeps its order, and charts and equations in words are read from the right", async () => {
  const title = "السرعة (m/s)";
  const chart = { type: "column", title, labels: ["أ", "ب"], series: [{ name: "س", values: [1, 2] }] };
  const { run, part } = desk({
    "a.md":
      "الأطوال 3 m، 5 m وشحنة 1.6×10<sup>-19</sup> C سالبة\n\n$$\\text{القوة} = 2 \\times 3 + (\\text{الكتلة} - 1)$$\n\n$$2 \\le \\text{الحرارة} \\to -8$$",
    "a.json": { title: "سرعة", slides: [{ title: "سرعة", chart }] },
    "rows.json": { sheets: [{ name: "S", columns: [{ header: "أ" }, { header: "ب" }], rows: [["ج", 1]] }] },
    "c.json": { D1: { chart: "column", of: "A1:B2", title } },
  });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  const kept = xml.match(/<w:rtl w:val="false"\/>.*?<\/w:t>/gs) ?? [];
  expect(kept.map(wordsOf).join("")).toBe("\u200e3 m\u200f\u200e5 m\u200e1.6×10\u200e−19\u200e C");
  expect(wordsOf(xml)).toContain("(1−الكتلة)+2×3=القوة");
  expect(wordsOf(xml)).toContain("−8←الحرارة≥2");
  await run(makePresentation, "a.json a.pptx");
  await run(makeWorkbook, "rows.json a.xlsx");
  await run(setCells, "a.xlsx c.json b.xlsx");
  const charts = [part("a.pptx", "ppt/charts/chart1.xml"), part("b.xlsx", "xl/charts/chart1.xml")];
  for (const one of await Promise.all(charts)) expect(one).toContain(`\u202b${title}\u202c`);
});

test("in an Arabic file, a table of quantities, an ion alone and what stands below each page keep their order", async () => {
  const rows = ["| HCl | 25 mL |", "| NaOH | 50 mL |", "| SO<sub>4</sub><sup>2−</sup> | 5 mL |"];
  const footer = "عيادة اللؤلؤة · هاتف 04 338 2200";
  const { run, part } = desk({
    "a.md": `---\nfooter: ${footer}\n---\n\n| المادة | الحجم |\n|---|---|\n${rows.join("\n")}\n\nمواد الحصة`,
    "a.json": { title: "معايرة الـHCl", slides: [{ title: "معايرة", bullets: ["أ"] }] },
  });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  expect(xml).toContain("<w:bidiVisual/>");
  const ion = (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).find((one) => one.includes("SO<"));
  expect(ion).toContain('<w:jc w:val="right"/>');
  expect(ion).not.toContain("<w:bidi/>");
  expect(await part("a.docx", "word/footer1.xml")).toMatch(/<w:bidi\/>.*\u200e04/s);
  await run(makePresentation, "a.json a.pptx");
  const layouts = [1, 2, 3, 4].map((number) => part("a.pptx", `ppt/slideLayouts/slideLayout${number}.xml`));
  expect((await Promise.all(layouts)).join()).toMatch(/<a:pPr[^>]* rtl="1"[^>]*>(?:(?!<a:p>).)*معايرة/s);
});

test("the hours on a slide stay on one line, and are found as they are typed", async () => {
  const { run, part } = desk({
    "a.json": { slides: [{ title: "الدوام", bullets: ["من 16:30-22:00"] }] },
    "c.json": { "16:30-22:00": "17:00" },
  });
  await run(makePresentation, "a.json a.pptx");
  expect(wordsOf(await part("a.pptx", "ppt/slides/slide1.xml"))).toContain("16:30\u201122:00");
  await run(replaceText, "a.pptx c.json b.pptx");
  expect(wordsOf(await part("b.pptx", "ppt/slides/slide1.xml"))).toMatch(/من \u200e?17:00$/);
});

test("names with their Arabic spelling leave a German document and a column of a sheet as they are", async () => {
  const names = ["Omar Haddad (عمر حداد)", "Laila Al-Qasem (ليلى عبد الرحمن القاسم)"];
  const rows = names.map((name) => `| ${name} | تاريخ الميلاد |`).join("\n");
  const { run, part, sheet } = desk({
    "a.md": `---\ntitle: Vertrag / عقد توريد\n---\n\nDie Parteien dieses Vertrags über die Lieferung von Möbeln nach Hamburg und Bremen sind die folgenden Personen:\n\n${names[0]}\n\n| Name | Arabisch |\n|---|---|\n${rows}`,
    "a.json": {
      sheets: [
        {
          name: "S",
          columns: [{ header: "Name / الاسم" }, { header: "Arabisch" }],
          rows: [...names, "عمر"].map((name) => [name, "تاريخ الميلاد"]),
        },
      ],
    },
  });
  await run(makeWordDocument, "a.md a.docx");
  const paragraphs = (await part("a.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
  const turned = paragraphs.filter((one) => /<w:bidi\/>/.test(one)).map(wordsOf);
  expect(turned).toEqual(["Arabisch|", "تاريخ الميلاد|", "تاريخ الميلاد|"]);
  await run(makeWorkbook, "a.json a.xlsx");
  const made = await sheet("a.xlsx", "S");
  const orders = ["A1", "A2", "A3", "A4", "B1", "B2"].map(
    (cell) => made?.getCell(cell).alignment.readingOrder,
  );
  expect(orders).toEqual([undefined, undefined, undefined, "rtl", undefined, "rtl"]);
});

test("marks with a note become footnotes, in the user's own form too, and endnotes in a PDF", async () => {
  const text =
    "# One[^b]\n\nTwo.[^1] Open.[^x]\n\n- three[^b]\n[^1]: *Ito*, <https://a.example>\n\n[^b]: 12. Novak\n[^y]: Unused\n\nEnd.";
  const more = "---\nafter: Two\nbefore: three\n---\nMore.[^1]\n\n[^1]: Late";
  const { run, part, pages, at } = desk({ "a.md": text, "more.md": more });
  await run(makeWordDocument, "a.md a.docx");
  // As Word saves a text that has no notes.
  const bare = await JSZip.loadAsync(readFileSync(at("a.docx")));
  bare.remove("word/footnotes.xml").remove("word/_rels/footnotes.xml.rels");
  const links = await part("a.docx", "word/_rels/document.xml.rels");
  bare.file("word/_rels/document.xml.rels", links.replace(/<Relationship [^>]*footnotes.xml"\/>/, ""));
  writeFileSync(at("bare.docx"), await bare.generateAsync({ type: "nodebuffer" }));
  await run(makeWordDocument, "a.md b.docx --template a.docx");
  await run(makeWordDocument, "a.md c.docx --template bare.docx");
  for (const file of ["a.docx", "b.docx", "c.docx"]) {
    const xml = await part(file, "word/document.xml");
    expect(wordsOf(xml)).toContain("One|Two. Open.[^x]|three|[^y]: Unused|End.|");
    expect(await part(file, "word/_rels/document.xml.rels")).toContain('"footnotes.xml"');
    const notes = (await part(file, "word/footnotes.xml")).split("<w:footnote ").slice(1);
    const marks = [...xml.matchAll(/<w:footnoteReference (w:id="\d+")/g)];
    const marked = marks.map(([, id = ""]) => notes.find((note) => note.includes(id)) ?? "");
    expect(marked.map(wordsOf)).toEqual(
      ["12. Novak", "Ito, https://a.example", "12. Novak"].map((note) => expect.stringContaining(note)),
    );
    // Besides these there are the two lines above all notes.
    expect(notes).toHaveLength(5);
    const [, link] = /<w:hyperlink [^>]*r:id="([^"]+)"/.exec(marked[1] ?? "") ?? [];
    expect(await part(file, "word/_rels/footnotes.xml.rels")).toContain(`Id="${link}"`);
  }
  await run(makeWordDocument, "more.md d.docx --template a.docx");
  const [, ...ids] = (await part("d.docx", "word/document.xml")).split(/<w:footnoteReference w:id="(\d+)"/);
  const notes = (await part("d.docx", "word/footnotes.xml")).split(/<w:footnote w:id="(\d+)"/).slice(1);
  // LibreOffice goes by their order alone.
  const isId = (_: string, index: number) => index % 2 === 0;
  expect(notes.filter(isId)).toEqual(ids.filter(isId));
  expect(wordsOf(notes.join())).toMatch(/Novak.*Ito.*Late.*Novak/s);
  await run(makePdf, "a.md a.pdf");
  expect((await pages("a.pdf")).join()).toMatch(/End\.\s+1\s+12\. Novak\s+2\s+Ito.*\s+3\s+12\. Novak/);
});

test("a page from a longer text keeps the numbers of its notes", async () => {
  const { run, part, pages } = desk({ "a.md": "One.[^38] Two.[^39]\n\n[^38]: Ito\n[^39]: Ott" });
  await run(makeWordDocument, "a.md a.docx");
  expect(await part("a.docx", "word/document.xml")).toContain('<w:numStart w:val="38"/>');
  await run(makePdf, "a.md a.pdf");
  expect((await pages("a.pdf")).join()).toMatch(/One\.\s*38\s+Two\.\s*39\s+38\s+Ito\s+39\s+Ott/);
});

test("a telephone number and an IBAN each stand on one line of a PDF, unless that is too short for them", async () => {
  const numbers = ["01632 960 204", "GB29 NWBK 6016 1331 9268 19"];
  const texts = Array.from({ length: 20 }, (_, index) => `${"m".repeat(index + 20)} ${numbers.join(" or ")}`);
  const { run, at } = desk({
    "a.md": texts.join("\n\n"),
    "b.md": "---\nsize: 72\n---\n01632 960 204 555 666",
  });
  const linesOf = async (name: string) => {
    await run(makePdf, `${name}.md ${name}.pdf`);
    const { document } = await openPdf(readFileSync(at(`${name}.pdf`)));
    const { items } = await (await document.getPage(1)).getTextContent();
    await document.destroy();
    return items.flatMap((item) => ("str" in item ? item.str.replaceAll("\u00a0", " ") : []));
  };
  const lines = await linesOf("a");
  for (const number of numbers)
    expect(lines.filter((line) => line.includes(number))).toHaveLength(texts.length);
  expect(lines.filter((line) => /^(?:01632|GB29)/.test(line)).length).toBeGreaterThan(2);
  expect((await linesOf("b"))[0]).toMatch(/^01632 960\s*$/);
});

test("a small table stands on one page of a PDF, with the words above it", async () => {
  const table = "| Letter | Group |\n|---|---|\n| A | Clergy |\n| B | Nobles |\n| C | Others |";
  for (const title of ["## Match", "**Match**"])
    for (const lines of [22, 24, 26, 28]) {
      const { run, pages } = desk({ "a.md": `${"Read.\n\n".repeat(lines)}${title}\n\n${table}` });
      await run(makePdf, "a.md a.pdf");
      const parts = (await pages("a.pdf")).map(
        (page) => page.match(/Match|Clergy|Nobles|Others/g)?.length ?? 0,
      );
      expect(Math.max(...parts), `${title} below ${lines} lines`).toBe(4);
    }
});

test("the words of a PDF table stand in the middle of their row, also in large letters", async () => {
  const { run, at } = desk({ "a.md": "---\nsize: 24\n---\n| HH | HH |\n|---|---|\n| H | H |" });
  await run(makePdf, "a.md a.pdf");
  const { document, paint } = await openPdf(readFileSync(at("a.pdf")));
  const { context, width, height } = await paint(await document.getPage(1), 2);
  const isWhite = (x: number, y: number) =>
    context
      .getImageData(x, y, 1, 1)
      .data.slice(0, 3)
      .every((part) => part > 240);
  await document.destroy();
  // The head is the only coloured field, and its letters are white.
  const rows = Array.from({ length: height }, (_, y) => y).filter((y) => !isWhite(width / 2, y));
  const [top = 0] = rows;
  const bottom = rows.findLast((y, index) => y === top + index) ?? 0;
  const lettered = rows.filter(
    (y) => y <= bottom && Array.from({ length: width / 4 }, (_, x) => x + 140).some((x) => isWhite(x, y)),
  );
  const [above, below] = [(lettered[0] ?? 0) - top, bottom - (lettered.at(-1) ?? 0)];
  expect(Math.abs(above - below), `${above} above, ${below} below`).toBeLessThan(0.2 * (bottom - top));
});

test.each(["H", "Ħ"])(
  "a box in a PDF stands on the line of its words, and a subscript a little below, also in a typeface with high lines (%s)",
  async (word) => {
    const { run, at } = desk({ "a.md": `---\nsize: 24\nfooter: none\n---\n- [ ] ${word}<sub>2</sub>` });
    const font = path.resolve("node_modules/pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf");
    await run(makePdf, "a.md a.pdf", { TOVIX_CJK_FONT_PATH: font });
    const { document, paint } = await openPdf(readFileSync(at("a.pdf")));
    const page = await document.getPage(1);
    const { items } = await page.getTextContent();
    const placeOf = (text: string): number[] =>
      items.flatMap((item) => ("str" in item && item.str === text ? item.transform.slice(4) : []));
    const [[left = 0, foot = 0], [, footOfSubscript = 0]] = [placeOf(word), placeOf("2")];
    const { context, height } = await paint(page, 1);
    const width = Math.floor(left);
    const { data } = context.getImageData(0, 0, width, height);
    await document.destroy();
    const footOfBox = height - Math.floor(data.findLastIndex((part) => part < 128) / 4 / width);
    expect(Math.abs(footOfBox - foot)).toBeLessThan(2);
    expect(foot - footOfSubscript).toBeCloseTo(3.6);
  },
);

test("single bold words in the cells of a PDF table are bold, whatever the column's place", async () => {
  const { run, at } = desk({
    "a.md": `| A | B |\n|---|:-:|\n| one<br>**first** | no **second** |\n| x | ${"long ".repeat(30)}**third** |`,
  });
  await run(makePdf, "a.md a.pdf");
  const { document } = await openPdf(readFileSync(at("a.pdf")));
  const { items } = await (await document.getPage(1)).getTextContent();
  const fontOf = (word: string) =>
    items.flatMap((item) => ("str" in item && item.str.trim() === word ? item.fontName : []));
  expect(fontOf("first")).not.toEqual(fontOf("one"));
  expect(["second", "third"].map(fontOf)).toEqual([fontOf("first"), fontOf("first")]);
  await document.destroy();
});

test("a text is read as Windows may have saved it, and a Word file in its place is refused as one", async () => {
  const { run, part } = desk({ "a.md": Buffer.from("\ufeffBread was dear.", "utf16le") });
  await run(makeWordDocument, "a.md a.docx");
  expect(await part("a.docx", "word/document.xml")).toContain(">Bread was dear.<");
  for (const [program, output] of [[makeWordDocument, "b.docx"] as const, [makePdf, "b.pdf"] as const])
    expect(await run(program, `a.docx ${output}`)).toMatchObject({
      error: "INVALID_INPUT",
      message: expect.stringMatching(/a\.docx is no plain text.*replace_text\.cjs/),
    });
});

test("signs that a script has turned into control characters stand in what is made of its texts, and are found", async () => {
  const lost = "Moyo\x92s \x93Pear\x94 10\x9612: \x805\x85";
  const right = "Moyo’s “Pear” 10–12: €5…";
  const table = JSON.stringify({
    sheets: [{ name: "S", columns: [{ header: lost }], rows: [["C:\\u0092"]] }],
  });
  const { run, part, sheet, pages } = desk({
    "a.md": lost,
    "a.json": table,
    // As Python writes it.
    "b.json": table.replace(/[\x80-\x9f]/g, (sign) => `\\u00${sign.charCodeAt(0).toString(16)}`),
    "a.csv": `${lost}\n`,
    "deck.json": { title: "T", slides: [{ title: lost }] },
    "new.json": { [lost]: `${lost} \x965 °C` },
  });
  await run(makeWordDocument, "a.md a.docx");
  await run(replaceText, "a.docx new.json b.docx");
  expect(await part("b.docx", "word/document.xml")).toContain(`${right} –5 °C`);
  await run(makePdf, "a.md a.pdf");
  expect((await pages("a.pdf")).join()).toContain(right);
  await run(makePresentation, "deck.json a.pptx");
  expect(await part("a.pptx", "ppt/slides/slide1.xml")).toContain(right);
  await run(convertDocument, "a.csv c.xlsx");
  for (const name of ["a", "b"]) await run(makeWorkbook, `${name}.json ${name}.xlsx`);
  const made = await Promise.all(["a.xlsx", "b.xlsx", "c.xlsx"].map((name) => sheet(name)));
  expect(made.map((one) => one?.getCell("A1").value)).toEqual([right, right, right]);
  expect(made.map((one) => one?.getCell("A2").value)).toEqual(["C:\\u0092", "C:\\u0092", null]);
});

test("a Word file has real equations, and no formula where a price is meant", async () => {
  const { run, part } = desk({
    "a.md": "读作 $$\\frac{3}{5}$$，梨 $3 一个\n\nA. $x$ B. $y$\n\n$$\\sum_{i=1}^n i$$",
    "wrong.md": "It is $\\frac{3$",
  });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  expect(xml).toMatch(/<m:num>.*3.*<m:den>.*5.*梨 \$3 一个.*<m:oMathPara>.*<m:nary>.*<m:e><m:r>/s);
  expect(xml).toMatch(/"BodyTextFirstIndent"\/>(?:(?!<w:p>).)*A\. /s);
  expect(xml.match(/<m:oMathPara>/g)).toHaveLength(1);
  expect(await run(makeWordDocument, "wrong.md b.docx")).toMatchObject({
    error: "INVALID_FORMULA",
    message: expect.stringContaining("\\$"),
  });
});

test.each([
  // LibreOffice, which makes the PDF, reads "lim" as a command and slants units.
  ["\\lim_{x}", /m:lit.*>lim</],
  ["5\\,\\mathrm{kg}", /m:lit.*>kg</],
  ["\\begin{aligned}a&=5\\end{aligned}", /"right".*"left".*m:lit.*>=</],
  ["\\underline{\\qquad}", /<m:bar>.*"bot".*\u2003/],
  ["\\underline{\\phantom{0}}", /<m:bar>.*"bot".*\u2007/],
  ["\\rule{1cm}{0.4pt}", /<m:bar>.*"bot".*\u2003/],
  ["\\boxed{\\phantom{0}}\\times 3", />□<.*>3</],
  ["\\boxed{5}", /<m:borderBoxPr\/>.*>5</],
  ["\\cancel{5}", /hideTop.*strikeBLTR.*>5</],
  ["3\\times\\_", /m:nor.*>_</],
  ["\\begin{array}{r}2\\\\\\hline 3\\end{array}", /<m:mr>.*<m:bar>.*>2<.*<m:mr>.*>3</],
  ["\\underbrace{a+b}_{2}", /<m:limLow>.*"⏟".*<m:lim>.*>2</],
  ["\\stackrel{点燃}{=}", /<m:limUpp>.*>=<.*<m:lim>.*点燃/],
  ["\\overset{→}{AB}", /<m:limUpp><m:e><m:d>.*>A<.*>B<.*<\/m:d><\/m:e><m:lim>/],
  ["{}^{14}C", /<m:e>.*\u200b.*<m:sup>/],
  ["x\\in\\mathbb{R}", />ℝ</],
  ["\\ce{SO4^2-}", />SO<.*<m:sub>.*>4<.*<m:sup>.*>2</],
  ["|v|=\\frac{s}{t}", /<m:num>/],
  // It would set the sign into the upper half, and leave the bars as small as a letter.
  ["q=+\\frac{4}{9}Q", /m:lit.*>\+<.*<m:num>.*>4</],
  ["\\left|\\frac{a}{b}\\right|", /begChr m:val="\|".*endChr m:val="\|".*<m:num>/],
  ["\\left.\\frac{a}{b}\\right|_0", /begChr m:val="".*endChr m:val="\|".*<m:num>.*<m:sub>/],
  // It also shows no formula in which the pair of a bracket has an exponent.
  ["(x-3)^2", /m:lit.*>\(<.*<m:e>.*m:lit.*>\)<.*<m:sup>/],
])("the formula %s keeps its parts in a table of a Word file", async (tex, parts) => {
  const { run, part } = desk({ "a.md": `| A | B |\n|-|-|\n| 1 | $${tex}$ |` });
  await run(makeWordDocument, "a.md a.docx");
  expect(await part("a.docx", "word/document.xml")).toMatch(parts);
});

test("letters address their reader at the margin, and an English one that names a Chinese child has no indents", async () => {
  const letters =
    "Dear all,\n\n# Invitation\n\nDear 王子涵,\n\nYour seat is 王子涵's own.\n\n<!-- pagebreak -->\n\n尊敬的家长：\n\n请用 App 报名。";
  const { run, part } = desk({ "a.md": letters });
  await run(makeWordDocument, "a.md a.docx");
  const styles = (await part("a.docx", "word/document.xml")).match(/(?<=<w:pStyle w:val=")\w+/g);
  expect(styles).toEqual(["Normal", "Heading1", "Normal", "Normal", "Normal", "BodyTextFirstIndent"]);
});

test("a 公文 has the typefaces, indents, ruled tables and signature of its standard", async () => {
  const { run, part } = desk({
    "a.md":
      "---\nstyle: 公文\ntitle: 通知\nauthor: 办公室\n---\n各部门：\n\n请遵照执行。\n\n|项目|\n|-|\n|消防|",
  });
  await run(makeWordDocument, "a.md a.docx");
  const xml = await part("a.docx", "word/document.xml");
  expect(xml).toMatch(
    /"Title".*通知.*"Normal".*各部门：.*"BodyTextFirstIndent".*请遵照执行。.*"center".*办公室/s,
  );
  const [table, page, left, right] = [
    /<w:tblW [^>]*w:w="(\d+)/,
    /<w:pgSz w:w="(\d+)/,
    /w:left="(\d+)" [^>]*w:header/,
    /<w:pgMar [^>]*w:right="(\d+)/,
  ].map((measure) => Number(measure.exec(xml)?.[1]));
  expect(table).toBeCloseTo(Number(page) - Number(left) - Number(right), -1);
  expect(xml).not.toContain("w:fill=");
  const styles = await part("a.docx", "word/styles.xml");
  expect(styles).toMatch(/仿宋.*方正小标宋简体.*黑体/s);
  // So that a formula is not cut.
  expect(styles).toMatch(/<w:pPrDefault>.*w:lineRule="atLeast".*<\/w:pPrDefault>/s);
});

test("a new text takes the user's document as its form, and leaves nothing of the old text in it", async () => {
  const [{ run, part, at }, picture] = [
    desk({
      "t.docx": await sampleLetter(),
      "a.md": "# One\n\nNew **text**\n\n1. first\n\n![Dot](my dot (1).png)",
      "my dot (1).png": PNG,
    }),
    /<a:blip r:embed="(\w+)"/,
  ];
  const before = readFileSync(at("t.docx"));
  const answer = await run(makeWordDocument, "a.md o.docx --template t.docx");
  expect(answer.leftOut).toEqual(["Old heading", "Dear Mr Secret"]);
  const xml = await part("o.docx", "word/document.xml");
  expect(wordsOf(xml)).toMatch(/^\s*One\|.*New text\|first\|/);
  expect(xml).toMatch(/<w:pStyle w:val="Heading1"\/>/);
  expect(xml).toMatch(/<w:headerReference /);
  expect(await part("o.docx", "word/_rels/document.xml.rels")).toContain(`Id="${picture.exec(xml)?.[1]}"`);
  expect(wordsOf(await part("o.docx", "word/header1.xml"))).toContain("Brandt & Co".replace("&", "&amp;"));
  const zip = await JSZip.loadAsync(readFileSync(at("o.docx")));
  const texts = await Promise.all(Object.values(zip.files).map((file) => file.async("string")));
  expect(texts.join()).not.toContain("Secret");
  expect(readFileSync(at("t.docx"))).toEqual(before);
});

test("the words of a form that was formatted by hand look as before, also beside a new date", async () => {
  const { run, part } = desk({
    "t.docx": await letterByHand("Notice", "Sincerely yours", "Paris, May 2025"),
    "a.md": "---\ntitle: Notice\n---\nYou owe us.\n\nSincerely yours\n\nParis, 3 May 2026",
  });
  await run(makeWordDocument, "a.md o.docx --template t.docx");
  const paragraphs = (await part("o.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
  const isCentred = paragraphs.map((one) => [wordsOf(one), /w:val="center".*<w:sz w:val="44"\/>/s.test(one)]);
  expect(isCentred).toEqual([
    ["Notice|", true],
    ["You owe us.|", false],
    ["Sincerely yours|", true],
    ["Paris, 3 May 2026|", true],
  ]);
});

test("a text on a letterhead has the typeface and size of its few words, but not those of the firm's name", async () => {
  const form = (...lines: [font: string, size: number, text: string][]) => {
    const children = lines.map(
      ([font, size, text]) => new Paragraph({ children: [new TextRun({ text, font, size })] }),
    );
    return Packer.toBuffer(new Document({ sections: [{ children }] }));
  };
  const name: [string, number, string] = ["Georgia", 56, "ACME"];
  const { run, part } = desk({
    "words.docx": await form(name, ["Times", 23, "[Text]"], ["Times", 23, "Ann Lee"]),
    "room.docx": await form(name, ["", 0, ""], ["", 0, ""], ["Times", 23, "Ann"], ["Times", 23, "Owner"]),
    "name.docx": await form(name),
    "chinese.docx": await form(name, ["FangSong", 32, "正文"]),
    "a.md": "---\nafter: ACME\n---\nHello\n\n1. One",
    "b.md": "---\nafter: ACME\nbefore: Ann\n---\nHello\n\n1. One",
    "c.md": "---\nafter: ACME\nfont: Verdana\n---\nHello\n\n1. One",
  });
  const looksOf = async (text: string, template: string) => {
    await run(makeWordDocument, `${text} o.docx --template ${template}`);
    const paragraphs = (await part("o.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
    return paragraphs
      .filter((one) => /Hello|One/.test(one))
      .map((one) => [/w:ascii="(\w+)"/.exec(one)?.[1], /<w:sz w:val="(\d+)"/.exec(one)?.[1]]);
  };
  const times = ["Times", "23"];
  expect(await looksOf("a.md", "words.docx")).toEqual([times, times]);
  expect(await looksOf("b.md", "room.docx")).toEqual([times, times]);
  expect(await looksOf("a.md", "name.docx")).toEqual([[], []].map(() => [undefined, undefined]));
  expect(await looksOf("a.md", "chinese.docx")).toEqual([1, 2].map(() => ["FangSong", "32"]));
  expect(await looksOf("c.md", "words.docx")).toEqual([times, times].map(() => ["Verdana", "23"]));
});

test("a table on a letterhead has no blue of ours, and its edge stands at the margin in old documents too", async () => {
  const letterhead = await sampleLetter();
  const old = await JSZip.loadAsync(letterhead);
  old.remove("word/settings.xml");
  const { run, part } = desk({
    "new.docx": letterhead,
    "old.docx": await old.generateAsync({ type: "uint8array" }),
    "a.md": "| Item | Sum |\n|---|---|\n| Rent | 5 |",
    "b.md": "---\nafter: Rent\ntables: three-line\n---\n| Item | Share |\n|---|---|\n| Rent | 1 |",
  });
  const indents = [];
  for (const form of ["new.docx", "old.docx"]) {
    await run(makeWordDocument, `a.md o.docx --template ${form}`);
    const made = await part("o.docx", "word/document.xml");
    expect(made).not.toContain("1F4E79");
    indents.push(
      /<w:tblInd w:w="(\d+)"/.exec(made)?.[1] === /<w:left w:type="dxa" w:w="(\d+)"/.exec(made)?.[1],
    );
  }
  expect(indents).toEqual([false, true]);
  await run(makeWordDocument, "b.md both.docx --template o.docx");
  const [first, second] = (await part("both.docx", "word/document.xml")).split("</w:tbl>");
  // The first one has brought a header with white letters.
  for (const table of [first, second]) expect(table).toContain("<w:tblInd ");
  expect(second).toContain('w:val="RuledHeader"');
});

test("in a PDF, a question stands on the page of its figure", async () => {
  const lines = Array.from({ length: 24 }, (_, index) => `Line ${index}.`).join("\n\n");
  const { run, pages } = desk({
    "a.md": `${lines}\n\nSee the figure.\n\n<img src="p.png" width="10cm">\n\nNext.`,
    "p.png": PNG,
  });
  await run(makePdf, "a.md a.pdf");
  expect(await pages("a.pdf")).toEqual([
    expect.stringMatching(/Line 23\./),
    expect.stringMatching(/^See the figure\. Next\./),
  ]);
});

test("a picture in a table stands in its cell, also in a PDF, which then takes the way by Word", async () => {
  const { run, part } = desk({
    "a.md": "| Photo | Price |\n|---|---|\n| ![](red cup.png)<br>Cup | 12 |",
    "red cup.png": PNG,
  });
  await run(makeWordDocument, "a.md a.docx");
  const cells = (await part("a.docx", "word/document.xml")).split("<w:tc>").slice(1);
  expect(cells.map((cell) => cell.includes("<a:blip "))).toEqual([false, false, true, false]);
  expect(await run(makePdf, "a.md a.pdf")).toMatchObject({ error: "NEEDS_WORD" });
});

test("a text in columns keeps its title above them, and its tables within one, but for a form's own page", async () => {
  const { run, part } = desk({
    "a.md": "---\ntitle: Test\ncolumns: 2\n---\n\n1. Solve.\n\n| No. | Answer |\n|---|---|\n| 1 | 5 |",
    "b.md": "Old text",
    "ar.md": "---\ncolumns: 2\n---\nاختبار الرياضيات",
  });
  await run(makeWordDocument, "ar.md ar.docx");
  expect(await part("ar.docx", "word/document.xml")).toMatch(/<w:cols .*<w:bidi\/>.{0,40}<\/w:sectPr>/s);
  await run(makeWordDocument, "a.md a.docx");
  const [title = "", text = "", end] = (await part("a.docx", "word/document.xml")).split("</w:sectPr>");
  // Else a short text fills the first column and leaves the other empty.
  expect(end).toMatch(/^(?!.*w:num=).*<w:type w:val="continuous"\/>/s);
  expect([wordsOf(title), title.includes("<w:cols")]).toEqual([expect.stringMatching(/^Test\|*$/), false]);
  expect(text).toMatch(/<w:type w:val="continuous"\/>.*<w:cols [^>]*w:num="2"/s);
  const tableWidth = (xml: string) => Number(/<w:tblW [^>]*w:w="(\d+)"/.exec(xml)?.[1]);
  expect(tableWidth(text)).toBeLessThan(11906 / 2);
  await run(makeWordDocument, "b.md b.docx");
  await run(makeWordDocument, "a.md c.docx --template b.docx");
  const formed = await part("c.docx", "word/document.xml");
  expect([formed.match(/<w:sectPr/g)?.length, tableWidth(formed) > 11906 / 2]).toEqual([1, true]);
  expect(await run(makePdf, "a.md a.pdf")).toMatchObject({ error: "NEEDS_WORD" });
});

test("a picture stands between its lines at its own size, and empty lines leave room for an answer", async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="96" height="48"><path d="M0 0H9"/></svg>';
  const { run, part } = desk({
    "a.md":
      "1. Which is true?\n   ![](a.svg)\n   A. AB = 5 &le; 6\n\n<br><br>\n\n&nbsp;\n\nSee ![](a.svg) <u>here</u>. <!-- x -->\n\n<!-- y -->\n<!-- z -->",
    "a.svg": svg,
  });
  expect(await run(makeWordDocument, "a.md a.docx")).toMatchObject({ tagsShownAsText: ["<u>"] });
  const xml = await part("a.docx", "word/document.xml");
  const shown = wordsOf(xml.replace(/<wp:extent cx="(\d+)".*?<\/w:drawing>/gs, "[$1]"));
  const inch = 914_400;
  expect(shown).toBe(
    `Which is true?|[${inch}]|A. AB = 5 ≤ 6|\n\n|\u00a0|See  &lt;u&gt;here&lt;/u&gt;. |[${inch}]|`,
  );
});

test("a new text has the headings and tables of one like it", async () => {
  const line = (text: string, heading?: "Heading1" | "Heading2") =>
    new Paragraph({ heading, children: [new TextRun({ text, color: heading ? undefined : "AA0000" })] });
  const row = (fill: string) =>
    new TableRow({ children: [new TableCell({ shading: { fill }, children: [line("old")] })] });
  const table = new Table({ style: "Grid7", rows: [row("C0FFEE"), row("FFFFFF")] });
  const children = [line("Minutes", "Heading1"), line("1. Bins", "Heading2"), table];
  const { run, part } = desk({
    "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "a.md": "# Minutes\n\n## 1. Lift\n\n| Who | Sum |\n|---|--:|\n| Li | 2 |",
  });
  await run(makeWordDocument, "a.md o.docx --template t.docx");
  const xml = await part("o.docx", "word/document.xml");
  const looks = [...xml.matchAll(/<w:(?:pStyle|tblStyle|shd|color|jc)\b[^>]*?w:(?:val|fill)="(\w+)"/g)];
  expect(looks.map(([, look]) => look)).toEqual([
    ...["Heading1", "Heading2", "Grid7"],
    ...["C0FFEE", "AA0000", "C0FFEE", "right", "AA0000"],
    ...["FFFFFF", "AA0000", "FFFFFF", "right", "AA0000"],
  ]);
});

test("tables of one kind have the same columns, also one that is added later and has room in them", async () => {
  const day = (name: string, ...rows: string[]) => `# ${name}\n\n| | |\n|---|---|\n${rows.join("\n")}\n\n`;
  const days = [
    day("Monday", "| Weather | Rain |", "| Done | The ceiling above the ground floor, and its supports |"),
    day("Tuesday", "| Weather | 5 °C |"),
  ];
  const added = (row: string) => `---\nafter: 5 °C\n---\n\n${day("Wednesday", "| Weather | Dry |", row)}`;
  const { run, part } = desk({
    "a.md": days.join(""),
    "b.md": added("| Staff | 6 |"),
    "c.md": added(`| ${"Incident".repeat(4)} | None |`),
    "d.md":
      day("Friday", "| 18:30 | Hollow Lane |") + day("Saturday", "| 9:00 | Walk to the old mill and back |"),
  });
  const columns = async (name: string) =>
    ((await part(name, "word/document.xml")).match(/<w:tblGrid>.*?<\/w:tblGrid>/g) ?? []).map(String);
  await run(makeWordDocument, "a.md a.docx");
  await run(makeWordDocument, "b.md b.docx --template a.docx");
  await run(makeWordDocument, "c.md c.docx --template a.docx");
  await run(makeWordDocument, "d.md d.docx");
  const [first] = await columns("a.docx");
  const [friday, saturday] = await columns("d.docx");
  expect(saturday).toBe(friday);
  expect(await columns("b.docx")).toEqual([first, first, first]);
  expect(await columns("c.docx")).toEqual([first, first, expect.not.stringMatching(first ?? "")]);
});

test("a chapter that is added to a document has the levels and the look of the others", async () => {
  const line = (text: string, heading?: "Heading1" | "Heading2") =>
    new Paragraph({ heading, children: [new TextRun({ text, color: heading ? undefined : "AA0000" })] });
  const children = [
    ...[line("1 Depression", "Heading1"), line("Parks help. ".repeat(20)), line("Last words.")],
    line("References", "Heading1"),
    new Paragraph({ indent: { left: 400, hanging: 400 }, text: "[1] Ito, H. Parks. ".repeat(20) }),
  ];
  const { run, part } = desk({
    "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    "a.md": "---\nafter: Last words\nbefore: References\n---\n# 2 Sleep\n\n## 2.1 Noise\n\nIt wakes.",
    "b.md": "---\nafter: Last words\nbefore: References\n---\n## 1.1 Age\n\nIt tells.",
  });
  const looksOf = async (file: string) => {
    expect(await run(makeWordDocument, `${file} o.docx --template t.docx`)).toMatchObject({ leftOut: [] });
    const paragraphs = (await part("o.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
    return paragraphs.slice(3, -2).map((one) => [wordsOf(one), /Title|Heading\d|AA0000/.exec(one)?.[0]]);
  };
  expect(await looksOf("a.md")).toEqual([
    ["2 Sleep|", "Heading1"],
    ["2.1 Noise|", "Heading2"],
    ["It wakes.|", "AA0000"],
  ]);
  expect(await looksOf("b.md")).toEqual([
    ["1.1 Age|", "Heading2"],
    ["It tells.|", "AA0000"],
  ]);
});

test("the table of contents is renewed for a chapter that is added", async () => {
  const { run, part } = desk({
    "a.md": "---\ntitle: Trees\ncontents: Contents\n---\n# Shade\n\nIt cools.\n\n# End\n\nPlant.",
    "b.md": "---\nafter: It cools\nbefore: End\n---\n# Water\n\nIt flows.",
  });
  await run(makeWordDocument, "a.md t.docx");
  expect(await run(makeWordDocument, "b.md o.docx --template t.docx")).toMatchObject({
    leftOut: [],
    note: expect.stringContaining("table of contents"),
  });
  const xml = await part("o.docx", "word/document.xml");
  expect(wordsOf(xml)).toContain("It cools.|Water|It flows.|End|");
  expect(xml).toMatch(/w:fldCharType="begin" w:dirty="true"|w:dirty="true"[^>]* w:fldCharType="begin"/);
});

describe("a chapter is added to a report whose table of contents names the headings too", () => {
  const report =
    "---\ntitle: Moor\ncontents: Inhalt\n---\n# 1 Lage\n\nDie Kosten sind hoch.\n\n# 2 Kosten\n\nDie Kosten sinken.\n\nFazit\n\n# 3 Ausblick\n\nSiehe 2 Kosten.\n\nFazit";
  const add = async (head: string) => {
    const { run, part } = desk({ "t.md": report, "a.md": `---\n${head}\n---\n# Neu\n\nText.` });
    await run(makeWordDocument, "t.md t.docx");
    const answer = await run(makeWordDocument, "a.md o.docx --template t.docx");
    const chaptersOf = async (file: string) =>
      wordsOf(await part(file, "word/document.xml")).split("1 Lage|")[1] ?? "";
    return { answer, old: await chaptersOf("t.docx"), made: answer.ok && (await chaptersOf("o.docx")) };
  };

  test.each([
    ["the words of one paragraph", "after: Kosten sinken\nbefore: Fazit", "Die Kosten sinken.|"],
    [
      "a line that others have too, beside the next heading",
      "after: Fazit\nbefore: 3 Ausblick",
      "Die Kosten sinken.|Fazit|",
    ],
    [
      "two headings without a text between them",
      "after: Die Kosten\nbefore: 2 Kosten",
      "Die Kosten sind hoch.|",
    ],
  ])("beside %s", async (_, head, above) => {
    const { answer, old, made } = await add(head);
    expect(answer).toMatchObject({ ok: true, leftOut: [] });
    expect(made).toBe(old.replace(above, `${above}Neu|Text.|`));
  });

  test.each([
    ["SEVERAL_PLACES", "after: Die Kosten", ["Die Kosten sind hoch.", "Die Kosten sinken."]],
    [
      "SEVERAL_PLACES",
      "after: Die Kosten\nbefore: 3 Ausblick",
      ["Die Kosten sind hoch.", "Die Kosten sinken."],
    ],
    ["HEADING_LEFT_ALONE", "after: 2 Kosten\nbefore: 3 Ausblick", undefined],
    ["WRONG_ORDER", "after: 3 Ausblick\nbefore: 1 Lage", undefined],
  ])("%s is told for %j in place of a guess", async (error, head, paragraphs) => {
    const { answer } = await add(head);
    expect([answer.error, answer.paragraphs]).toEqual([error, paragraphs]);
  });
});

test("a new text has the title and the indents that were given to an old one by hand", async () => {
  const title = new Paragraph({
    alignment: "center",
    children: [new TextRun({ text: "《燕子》教案", bold: true, size: 36 })],
  });
  const text = new Paragraph({
    spacing: { line: 400, lineRule: "exact" },
    text: "自由读课文，标出自然段，圈出生字，再说说燕子的样子。读一读，比一比，背诵第一自然段，画一画燕子。课后把课文读给家长听。",
  });
  const { run, part } = desk({
    "t.docx": await Packer.toBuffer(new Document({ sections: [{ children: [title, text] }] })),
    "a.md": "# 《荷花》教案\n\n出示荷花图片，请学生说说荷花的样子。\n\n荷叶占 $\\frac{1}{2}$。",
  });
  await run(makeWordDocument, "a.md o.docx --template t.docx");
  const xml = await part("o.docx", "word/document.xml");
  // A line of a fixed height would cut the fraction.
  expect(xml.match(/(?<=w:lineRule=")\w+/g)).toEqual(["exact", "atLeast"]);
  expect(xml).toMatch(
    /<w:pPr><w:jc w:val="center"\/><\/w:pPr><w:r><w:rPr><w:b\/>.*<w:sz w:val="36"\/>.*荷花/,
  );
  expect(xml).not.toMatch(/"Title"|"Byline"|"BodyTextFirstIndent"/);
});

test("signs in a table's header are letters, which take its colour, and a fraction stays a formula", async () => {
  const { run, part } = desk({ "a.md": "| $m_1$/g | $\\frac{m}{V}$ |\n|---|---|\n| $m_2$ | 2 |" });
  await run(makeWordDocument, "a.md a.docx");
  const [first = "", second = "", third = ""] =
    (await part("a.docx", "word/document.xml")).match(/<w:tc>.*?<\/w:tc>/gs) ?? [];
  expect(first).toMatch(/<w:i\/>.*>m<.*"subscript".*>1<.*>\/g</);
  expect([first, second, third].map((cell) => cell.includes("oMath"))).toEqual([false, true, true]);
});

test("the questions of a paper are numbered in one run, and all its headings look like the old ones", async () => {
  const heading = (text: string) =>
    new Paragraph({ children: [new TextRun({ text, bold: true, size: 24 })] });
  const choices = new Paragraph({ indent: { left: 425 }, text: "A. 5 B. 6" });
  const old = [
    heading("一、选择题"),
    new Paragraph("How far?"),
    choices,
    heading("二、计算题"),
    new Paragraph("Add."),
  ];
  const text = (mark: (words: string) => string) =>
    `# Test\n\n${mark("一、选择题")}\n\n1. How far?\n\n   A. 1 B. 2\n\n2. Why?\n\n   A. Rust\n\n${mark("二、实验题")}\n\n3. How high?\n\nAgain:\n\n1. How old?`;
  const { run, part } = desk({
    "t.docx": await Packer.toBuffer(new Document({ sections: [{ children: old }] })),
    "bold.md": text((words) => `**${words}**`),
    "headings.md": text((words) => `## ${words}`),
  });
  for (const name of ["bold.md", "headings.md"]) {
    await run(makeWordDocument, `${name} o.docx --template t.docx`);
    const paragraphs = (await part("o.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
    const looksOf = (words: RegExp, look: RegExp) =>
      paragraphs.filter((one) => words.test(wordsOf(one))).map((one) => one.match(look)?.join());
    expect(looksOf(/、/, /<w:pStyle|<w:sz .*?>/g)).toEqual(Array(2).fill('<w:sz w:val="24"/>'));
    expect(new Set(looksOf(/^A\./, /<w:ind .*?>/g)).size).toBe(1);
    const [far, why, high, old] = looksOf(/^How|^Why/, /<w:numId .*?>/g);
    expect([why, high]).toEqual([far, far]);
    expect(old).not.toBe(far);
  }
});

test("plain lines get no numbers where the old text has them by a style", async () => {
  const question = (text: string) => new Paragraph({ style: "Hard", text: text.repeat(40) });
  const reference = "question";
  const form = new Document({
    numbering: { config: [{ reference, levels: [{ level: 0, format: "decimal", text: "%1." }] }] },
    styles: {
      paragraphStyles: [
        { id: "Question", name: "Question", paragraph: { numbering: { reference, level: 0 } } },
        { id: "Hard", name: "Hard", basedOn: "Question" },
      ],
    },
    sections: [{ children: [new Paragraph("Test 4"), question("How far? "), question("How long? ")] }],
  });
  const { run, part } = desk({
    "t.docx": await Packer.toBuffer(form),
    "a.md": "Name: ____\n\n1. How high?\n\nUse a pen.",
  });
  expect(await part("t.docx", "word/styles.xml")).toContain("<w:numPr>");
  await run(makeWordDocument, "a.md o.docx --template t.docx");
  expect(await part("o.docx", "word/document.xml")).not.toContain('"Hard"');
});

test("slides for a room have large text, but for a slide that would not hold it", async () => {
  const many = Array<string>(10).fill("Words that fill a good part of one line of a slide");
  const slides = [
    { title: "A", bullets: ["Why?"] },
    { title: "B", columns: [1, 2].map((heading) => ({ heading: `${heading}`, bullets: ["x"] })) },
    { title: "C", bullets: many },
    { title: "D", table: Array(7).fill(["Iron", "7900"]) },
    { title: "E", figures: [{ value: "7900", label: "Iron" }] },
    { layout: "cover", title: "F", subtitle: "Friday" },
    { title: "G", bullets: ["放学路上请走人行道"], image: "square.png" },
    { title: "H", bullets: ["Elternbeiratssitzung"], table: [["Ort"], ["Aula"]] },
    { title: "I", lines: ["国破山河在，城春草木深。"] },
  ];
  const { run, part } = desk({ "a.json": { textSize: 28, slides }, "square.png": PNG });
  expect(await run(makePresentation, "a.json o.pptx")).toMatchObject({ warnings: [] });
  const sizeOf = async (word: string, slide: number) =>
    new RegExp(`sz="(\\d+)"(?:(?!sz=).)*<a:t>${word}`).exec(
      await part("o.pptx", `ppt/slides/slide${slide}.xml`),
    )?.[1];
  const words = ["Why", "x", "Words", "Iron", "Iron", "Friday", "放学", "Eltern", "国破"];
  const sizes = await Promise.all(words.map((word, index) => sizeOf(word, index + 1)));
  // A few words get larger, but no word or short line breaks for that.
  expect(sizes).toEqual(["4400", "4400", "2200", "2800", "2800", "4400", "4400", "2800", "4400"]);
  // Verses are no list.
  const verses = await part("o.pptx", "ppt/slides/slide9.xml");
  expect([verses.includes("<a:buChar"), verses.includes('algn="ctr"')]).toEqual([false, true]);
  // Titles still stand out, and the cover's second line is no smaller.
  for (const [layout, size] of Object.entries({ 2: "4400", 4: "5600" }))
    expect(await part("o.pptx", `ppt/slideLayouts/slideLayout${layout}.xml`)).toContain(`sz="${size}"`);
});

test("slides have the title of their cover below them, but not that of one among them", async () => {
  const slide = { title: "Costs", bullets: ["x"] };
  for (const [deck, footer] of [
    [{ slides: [slide] }, undefined],
    [{ slides: [slide], title: "Review" }, "Review"],
    [{ slides: [{ layout: "cover", title: "Report" }, slide] }, "Report"],
  ] as const) {
    const { run, at } = desk({ "a.json": deck });
    await run(makePresentation, "a.json o.pptx");
    const zip = await JSZip.loadAsync(readFileSync(at("o.pptx")));
    const layouts = await Promise.all(zip.file(/slideLayout\d+\.xml$/).map((file) => file.async("string")));
    expect(/<a:t>(Costs|Review|Report)/.exec(layouts.join())?.[1]).toBe(footer);
  }
});

test("a date in a filled column of the usual width is one, and the column gets room for it", async () => {
  const short = { value: "2026-12-31", format: "d/m" };
  const { at, run, sheet } = desk({
    "more.json": { A2: "2026-12-31", B2: "2026-12-31", B3: "10:48", B4: short },
  });
  const book = new ExcelJS.Workbook();
  const page = book.addWorksheet("S");
  page.getRow(1).values = ["Paid on", "Day"];
  page.getColumn(2).width = 6;
  await book.xlsx.writeFile(at("a.xlsx"));
  // The second column is the user's to widen.
  expect(await run(setCells, "a.xlsx more.json b.xlsx")).toMatchObject({ datesAsText: ["S!B2"] });
  const made = await sheet("b.xlsx");
  expect(made?.getRow(2).values).toEqual([undefined, new Date("2026-12-31"), "2026-12-31"]);
  // A time is shorter than a day, and a shorter format helps both.
  expect(["B3", "B4"].map((cell) => made?.getCell(cell).type)).toEqual(Array(2).fill(ExcelJS.ValueType.Date));
  expect(made?.getColumn(1).width).toBeGreaterThan(10);
});

test("a figure that shows as ### is named, and a column without a width gets room for it", async () => {
  const book = new ExcelJS.Workbook();
  const page = book.addWorksheet("S");
  const day = 'yyyy"年"m"月"d"日"';
  const formats = ["#,##0.00", "#,##0.00", '"¥"#,##0', day, day, "#,##0.00", "dd.mm.yyyy"];
  for (const [index, numFmt] of formats.entries()) page.getCell(2, index + 1).style = { numFmt };
  page.getCell("G2").alignment = { textRotation: 90 };
  for (const [column, width] of Object.entries({ A: 8, B: 12, C: 8, D: 12, G: 3 }))
    page.getColumn(column).width = width;
  page.getCell("F1").value = "Sum";
  const { at, run, sheet } = desk({
    "c.json": { A2: [[1234567.5, 1234567.5, 12345, "2027-02-15", "2027-02-15", 1234567.5, "2027-02-15"]] },
  });
  await book.xlsx.writeFile(at("a.xlsx"));
  expect(await run(setCells, "a.xlsx c.json")).toMatchObject({ figuresTooWide: ["S!A2", "S!D2"] });
  const made = await sheet("a.xlsx");
  expect(made?.getColumn("A").width).toBe(8);
  expect(made?.getColumn("E").width).toBeGreaterThan(13);
  expect(made?.getColumn("F").width).toBeGreaterThan(11);
});

test("a date with its time is a number that shows both", async () => {
  const rows = ["2026-04-16 22:07", "2026-04-16T22:07:00.000", "2026-04-16"].map((text) => [text, text]);
  const columns = [
    { header: "Day", format: "date" },
    { header: "In", format: "dd/mm/yyyy hh:mm" },
  ];
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "A", columns, rows }] },
    "more.json": { A5: rows, D1: [["New"], ["2026-04-16 22:07"], ["2026-04-16 25:00"]] },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  expect(await run(setCells, "a.xlsx more.json b.xlsx")).not.toHaveProperty("datesAsText");
  const made = await sheet("b.xlsx");
  const [moment, day] = [new Date("2026-04-16T22:07Z"), new Date("2026-04-16")];
  for (const column of ["A", "B"])
    expect(made?.getColumn(column).values.slice(2)).toEqual([moment, moment, day, moment, moment, day]);
  expect(made?.getColumn("D").values.slice(2)).toEqual([moment, "2026-04-16 25:00"]);
  expect(["A2", "A4", "D2"].map((cell) => made?.getCell(cell).numFmt)).toEqual([
    "yyyy-mm-dd hh:mm",
    "yyyy-mm-dd",
    "yyyy-mm-dd hh:mm",
  ]);
});

test("the second row of a table looks like the first, and a day like the others of the workbook", async () => {
  const columns = [
    ...[{ header: "Case" }, { header: "Ends", format: "dd.mm.yyyy" }, { header: "Lawyer" }],
    { header: "Call", format: "ddd d mmm yyyy" },
  ];
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "A", columns, rows: [["412", "2027-01-10", "Harms", "2027-01-04"]] }] },
    "more.json": { A3: [["388", "2027-01-18", "Peters"]], E9: "2027-02-01" },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  await run(setCells, "a.xlsx more.json b.xlsx");
  const made = await sheet("b.xlsx");
  const looks = (row: number) => ["A", "B", "C"].map((column) => made?.getCell(`${column}${row}`).style);
  expect(looks(3)).toEqual(looks(2));
  expect(made?.getCell("D2").value).toEqual(new Date("2027-01-04"));
  expect(made?.getColumn("D").width).toBeGreaterThan("Wed 20 Jan 2027".length);
  expect(made?.getCell("E9")).toMatchObject({ value: new Date("2027-02-01"), numFmt: "dd.mm.yyyy" });
});

test("so is one from a CSV file", async () => {
  const { run, sheet } = desk({
    "a.csv": "In,Note\n2026-04-16 22:07,at 2026-04-16 22:07\n2026-04-16 22:07:30,\n",
  });
  await run(convertDocument, "a.csv a.xlsx");
  const made = await sheet("a.xlsx");
  expect(made?.getColumn(1).values.slice(2)).toEqual(
    ["22:07:00", "22:07:30"].map((time) => new Date(`2026-04-16T${time}Z`)),
  );
  expect(made?.getCell("B2").value).toBe("at 2026-04-16 22:07");
});

test("slides take the user's presentation as their form", async () => {
  const deck = (title: string) => ({
    accent: "AA0000",
    slides: [{ title, bullets: ["point"], notes: "Say it" }],
  });
  const chart = { type: "column", labels: ["Secret"], series: [{ name: "Sum", values: [4] }] };
  const cover = { layout: "cover", title: "Secret" };
  const old = {
    ...deck("Secret"),
    footer: "Acme",
    slides: [cover, { title: "Secret", chart, notes: "Secret" }],
  };
  const { run, part, at } = desk({ "old.json": old, "new.json": deck("New") });
  await run(makePresentation, "old.json t.pptx");
  await run(makePresentation, "new.json o.pptx --template t.pptx");
  const zip = await JSZip.loadAsync(readFileSync(at("o.pptx")));
  const slides = zip.file(/^ppt\/slides\/[^/]+$/);
  expect(slides).toHaveLength(1);
  const texts = await Promise.all(zip.file(/./).map(async (file) => [file.name, await file.async("string")]));
  expect(
    texts.filter(([name, text]) => text?.includes("Secret") || /charts|embeddings/.test(name ?? "")),
  ).toEqual([]);
  const slide = (await slides[0]?.async("string")) ?? "";
  expect(slide).toMatch(/type="title".*New.*point/s);
  // A second one would stand among the words.
  expect(slide.match(/type="slidenum"/g)).toHaveLength(1);
  const [links = ""] = await Promise.all(
    zip.file(/^ppt\/slides\/_rels\//).map((file) => file.async("string")),
  );
  const [layout = ""] = /slideLayouts\/[^"]+/.exec(links) ?? [];
  expect(await part("o.pptx", `ppt/${layout}`)).toContain('name="content"');
  expect((await part("o.pptx", "ppt/presentation.xml")).match(/<p:sldId /g)).toHaveLength(1);
  // Its words and notes are found again.
  writeFileSync(at("words.json"), '{"point": "reason", "Say it": "Ask"}');
  expect(await run(replaceText, "o.pptx words.json p.pptx")).toMatchObject({ replaced: { phrases: 2 } });
});

test("what a colleague's master and layouts write on the new slides is named, and can be changed and taken out", async () => {
  const slides = [{ title: "Waves", bullets: ["point"] }];
  const { run, part, at } = desk({
    "old.json": { footer: "Physics, Zhou", slides },
    "new.json": { slides },
    "own.json": { footer: "Gu", slides },
    "names.json": { "Physics, Zhou": "Physics, Gu", "Zhou Jianping": "" },
  });
  await run(makePresentation, "old.json t.pptx");
  const template = await JSZip.loadAsync(readFileSync(at("t.pptx")));
  const master = "ppt/slideMasters/slideMaster1.xml";
  const box = (words: string) =>
    `<p:sp><p:nvSpPr><p:cNvPr id="9" name="N"/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr/><p:txBody><a:bodyPr/><a:p><a:r><a:t>${words}</a:t></a:r></a:p></p:txBody></p:sp></p:spTree>`;
  template.file(master, (await part("t.pptx", master)).replace("</p:spTree>", box("Zhou Jianping")));
  // An office program parts a line at a name that it doesn't know.
  for (const { name } of template.file(/^ppt\/slideLayouts\/[^/]+$/)) {
    const layout = (await part("t.pptx", name)).replace("</p:spTree>", box("Lab 2"));
    template.file(
      name,
      layout.replace(/(<a:r>(?:(?!<a:r>).)*<a:t>Physics, )(Zhou)/s, "$1</a:t></a:r><a:r><a:t>$2"),
    );
  }
  writeFileSync(at("t.pptx"), await template.generateAsync({ type: "uint8array" }));

  const kept = async (line: string) => (await run(makePresentation, line)).keptFromTemplate;
  expect(await kept("own.json o.pptx --template t.pptx")).toEqual(["Gu", "Lab 2", "Zhou Jianping"]);
  expect(await kept("new.json o.pptx --template t.pptx")).toEqual([
    "Physics, Zhou",
    "Lab 2",
    "Zhou Jianping",
  ]);
  await run(replaceText, "o.pptx names.json p.pptx");
  expect(await kept("new.json q.pptx --template p.pptx")).toEqual(["Physics, Gu", "Lab 2"]);
  expect(await kept("new.json r.pptx")).toBeUndefined();
});

test("new slides have the colour that the old ones show, or the one that is asked for", async () => {
  const slides = [{ title: "Beds", figures: [{ value: "412", label: "free" }] }];
  const { run, part } = desk({
    "old.json": { accent: "7A1F3D", slides: [{ layout: "cover", title: "Board" }, ...slides] },
    "new.json": { slides },
    "green.json": { accent: "0B5A3C", slides },
  });
  await run(makePresentation, "old.json t.pptx");
  // The theme has the blue of all programs.
  expect(await part("t.pptx", "ppt/theme/theme1.xml")).toMatch(/<a:accent1><a:srgbClr val="4472C4"/);
  for (const [deck, colour] of [
    ["new", "7A1F3D"],
    ["green", "0B5A3C"],
  ]) {
    await run(makePresentation, `${deck}.json o.pptx --template t.pptx`);
    expect(await part("o.pptx", "ppt/slides/slide1.xml")).toMatch(new RegExp(`val="${colour}".*412`));
  }
});

test("a title that is too long for the template's size is set smaller, and one that stays so is told", async () => {
  const deck = (title: string) => ({ slides: [{ title, bullets: ["point"] }] });
  const { run, part } = desk({
    "t.json": deck("Old"),
    "long.json": deck("Sales grew by a fifth ".repeat(6)),
    "endless.json": deck("Sales grew by a fifth ".repeat(20)),
  });
  await run(makePresentation, "t.json t.pptx");
  expect(await run(makePresentation, "long.json o.pptx --template t.pptx")).toMatchObject({ warnings: [] });
  const [slide] = (await part("o.pptx", "ppt/_rels/presentation.xml.rels")).match(/slides\/[^"]+/) ?? [];
  expect(await part("o.pptx", `ppt/${slide}`)).toMatch(/ sz="\d+"(?:(?!<a:t>).)*<a:t>Sales grew/s);
  expect(await run(makePresentation, "endless.json e.pptx --template t.pptx")).toMatchObject({
    warnings: [expect.stringContaining("Slide 1 is too full")],
  });
});

test.skipIf(process.platform === "win32")(
  "LibreOffice finds its build in the profile, and gets a second start when the first leaves no file",
  async () => {
    const folder = scratchFolder();
    const program =
      '#!/bin/sh\n[ -e "$0.ran" ] || { touch "$0.ran"; exit 0; }\n' +
      'mkdir -p "$6" && cp "$(echo "$2" | sed s,.*file://,,)/user/extensions/buildid" "$6/document.pdf"';
    writeFileSync(path.join(folder, "soffice"), program, { mode: 0o755 });
    writeFileSync(path.join(folder, "versionrc"), "[Version]\nbuildid=40(Build:2)\nVendor=x\n");
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: folder };
    const made = await convertWithLibreOffice(Buffer.from("text"), { from: ".odt", to: ".pdf" }, env);
    expect(`${made}`).toBe("40(Build:2)");
  },
);

test.skipIf(process.platform === "win32")(
  "a conversion that outlasts its call says how it gets more time",
  async () => {
    const folder = scratchFolder();
    writeFileSync(path.join(folder, "soffice"), "#!/bin/sh\nexec sleep 60", { mode: 0o755 });
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: folder, TOVIX_CALL_TIME_MS: "200" };
    await expect(
      convertWithLibreOffice(Buffer.from("text"), { from: ".odt", to: ".pdf" }, env),
    ).rejects.toMatchObject({ members: { message: expect.stringMatching(/background job.*`timeout`/) } });
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "Arabic words beside Arabic digits are drawn once, and not in a font of Hindi (needs LibreOffice)",
  async () => {
    const { run, at } = desk({
      "a.json": { sheets: [{ name: "A", columns: [{ header: "صحون ٢٤" }], rows: [] }] },
    });
    await run(makeWorkbook, "a.json a.xlsx");
    const made = await convertWithLibreOffice(
      readFileSync(at("a.xlsx")),
      { from: ".xlsx", to: ".pdf" },
      process.env,
    );
    expect(
      made
        .toString("latin1")
        .match(/\/FontName\/\S+/g)
        ?.join(),
    ).not.toMatch(/Devanagari|^$/);
  },
);

test.skipIf(process.platform === "win32")(
  "several files are converted in one start, and one that fails costs no other and is named",
  async () => {
    const { run, at } = desk({ "a.md": "One", "b.md": "Two", "c.md": "Three" });
    for (const name of ["a", "b", "c"]) await run(makeWordDocument, `${name}.md ${name}.docx`);
    const pdf = new PDFKit();
    pdf.text("The rent is due.").addPage().text("Ann ____________").end();
    writeFileSync(at("made.pdf"), await buffer(pdf));
    // Makes one of each file but of the second.
    const program =
      'echo start >> "$0.log"; mkdir -p "$6"; out=$6; shift 6\n' +
      'for file; do name=$(basename "$file" .docx); [ $name = document1 ] || cp "$(dirname "$0")/made.pdf" "$out/$name.pdf"; done';
    writeFileSync(at("soffice"), `#!/bin/sh\n${program}`, { mode: 0o755 });
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    const signatures = { aloneOnLastPage: "Ann ___" };
    expect(await run(convertDocument, "a.docx a.pdf c.docx b.pdf", env)).toMatchObject({
      error: "CONVERSION_FAILED",
      message: expect.stringContaining(`no .pdf file of ${at("c.docx")}.`),
      written: [{ output: at("a.pdf"), ...signatures }],
    });
    expect(existsSync(at("b.pdf"))).toBe(false);
    writeFileSync(at("soffice.log"), "");
    writeFileSync(at("soffice"), `#!/bin/sh\n${program.replace("document1", "none")}`);
    const outputs = ["a.pdf", "b.pdf", "c.pdf"].map(at);
    expect(await run(convertDocument, "a.docx a.pdf b.docx b.pdf c.docx c.pdf", env)).toMatchObject({
      ok: true,
      outputs,
      toCheck: outputs.map((output) => ({ output, ...signatures })),
    });
    expect(readFileSync(at("soffice.log"), "utf8")).toBe("start\n");
    expect(await run(convertDocument, "a.docx a.pdf b.docx a.pdf", env)).toMatchObject({ error: "USAGE" });
  },
);

describe.skipIf(process.platform === "win32")("for a PDF", () => {
  /** Answers the text that LibreOffice is given for the `file`. */
  async function drawn({ at, part }: ReturnType<typeof desk>, file: string): Promise<string> {
    writeFileSync(at("soffice"), '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.pdf"');
    chmodSync(at("soffice"), 0o755);
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    const formats = { from: ".docx", to: ".pdf" };
    writeFileSync(at("given.docx"), await convertWithLibreOffice(readFileSync(at(file)), formats, env));
    return part("given.docx", "word/document.xml");
  }

  test("no number of a list is cut at a line's end, and the pages of the contents are counted anew", async () => {
    const made = desk({
      "a.md": "---\ncontents: 目录\n---\n# 电话\n\n13800001111、13900002222，1,5\n\n# 地址",
    });
    await made.run(makeWordDocument, "a.md a.docx");
    const contents = /TOC .*电话.*PAGEREF _Toc1 .*地址.*PAGEREF _Toc2 /;
    expect(await made.part("a.docx", "word/document.xml")).toMatch(contents);
    const text = await drawn(made, "a.docx");
    expect(text).toContain("1111、\u200b13900002222，\u200b1,5");
    expect(text).toMatch(/PAGEREF _Toc1 /);
    expect(text).not.toContain("TOC ");
  });

  test("the notes of each letter in a file count from one", async () => {
    const made = desk({
      "letter.md": "Dear {{name}},[^a]\n\nbye.[^b]\n\n[^a]: First\n[^b]: Second",
      "d.json": [{ name: "Ann" }, { name: "Li" }],
    });
    await made.run(makeWordDocument, "letter.md t.docx");
    await made.run(fillTemplate, "t.docx d.json o.docx");
    const text = await drawn(made, "o.docx");
    const notes = text.matchAll(/<w:footnoteReference (?=[^>]*customMarkFollows="1")[^>]*\/><w:t>(\d)</g);
    expect([...notes].map(([, number]) => number)).toEqual(["1", "2", "1", "2"]);
  });
});

test.skipIf(process.platform === "win32").each([
  { kind: "large", rows: 1, bytes: 3 * 2 ** 20 },
  { kind: "long", rows: 5000, bytes: 1 },
])("of a $kind workbook only the first pages are made", async ({ rows, bytes }) => {
  const { run, at } = desk({
    "a.md": Array(12).fill("text").join("\n\n<!-- pagebreak -->\n\n"),
    "w.json": { sheets: [{ name: "S", columns: [{ header: "A" }], rows: Array(rows).fill([1]) }] },
    soffice:
      '#!/bin/sh\necho "$4" > "$0.filter"\nmkdir -p "$6" && cp "$(dirname "$0")/a.pdf" "$6/document.pdf"',
  });
  chmodSync(at("soffice"), 0o755);
  await run(makePdf, "a.md a.pdf");
  await run(makeWorkbook, "w.json w.xlsx");
  const workbook = await JSZip.loadAsync(readFileSync(at("w.xlsx")));
  workbook.file("xl/media/large.png", randomBytes(bytes));
  writeFileSync(at("w.xlsx"), await workbook.generateAsync({ type: "nodebuffer" }));
  const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
  const { stdout } = await runCommand(renderDocument, { cwd: at(""), args: ["w.xlsx"], env });
  expect(JSON.parse(stdout)).toMatchObject({
    note: expect.stringContaining("Only the first 12 pages"),
    images: expect.toSatisfy((images) => images.length === 12),
  });
  expect(readFileSync(at("soffice.filter"), "utf8")).toContain('"1,2,3,4,5,6,7,8,9,10,11,12"');
});

/** Runs the script as a command of the conversation does, and answers what the page gets, or why there is nothing. */
async function showIn({ at, run }: ReturnType<typeof desk>, line: string) {
  const answer = await run(showData, line, { [SHOWN_DATA_VARIABLE]: at("shown") });
  if (!answer.ok) return answer;
  const runs = readFileSync(at("shown"), "utf8").trimEnd().split("\n");
  return { ...answer, blocks: JSON.parse(runs.at(-1) ?? "").blocks };
}

test("a chart in a deck tells a missing value from 0, also when somebody changes its data", async () => {
  const chart = { type: "line", labels: ["A", "B", "C"], series: [{ name: "S", values: [0, null, 3] }] };
  const { run, at } = desk({ "a.json": { slides: [{ title: "T", chart }] } });
  await run(makePresentation, "a.json a.pptx");
  const deck = await JSZip.loadAsync(readFileSync(at("a.pptx")));
  const drawn = (await deck.file(/charts\/chart\d+\.xml$/)[0]?.async("string")) ?? "";
  expect(drawn.match(/(?<=<c:val>.*)<c:v>[^<]*/gs)).toEqual(["<c:v>0", "<c:v>3"]);
  expect(drawn).toContain('dispBlanksAs val="gap"');
  const [table] = deck.file(/embeddings/);
  const workbook = new ExcelJS.Workbook();
  await workbook.xlsx.load((await table?.async("arraybuffer")) as ArrayBuffer);
  const values = [2, 3, 4].map((row) => workbook.worksheets[0]?.getCell(row, 2).value);
  expect(values).toEqual([0, null, 3]);
});

test("a chart may have gaps, a wrong value is named by its place, and what nobody can see is refused", async () => {
  const chart = (values: unknown[]) => [
    { chart: { type: "line", labels: ["Nov", "Dec", "Jan"], series: [{ name: "Forecast", values }] } },
  ];
  const place = desk({ "gap.json": chart([null, 0, 3]), "wrong.json": chart([1, 2, "3"]) });
  expect(await place.run(showData, "gap.json")).toMatchObject({
    error: "NOT_SHOWN",
    message: expect.stringMatching(/^Nothing was shown\./),
  });
  expect((await showIn(place, "gap.json")).blocks[0].option.series[0].data).toEqual([null, 0, 3]);
  expect((await showIn(place, "wrong.json")).message).toMatch(
    /: 0\.chart\.series\.0\.values\.2: Invalid input: expected number, received string$/,
  );
});

test("lines that lie close together are drawn near their values, and columns from zero", async () => {
  const chart = (type: string, ...values: number[]) => ({
    chart: { type, labels: ["May", "June"], series: [{ name: "Cover", values }] },
  });
  const shown = [chart("line", 92.8, 94.9), chart("line", 2, 90), chart("column", 92.8, 94.9)];
  const { blocks } = await showIn(desk({ "a.json": shown }), "a.json");
  expect(blocks.map(({ option }: { option: { yAxis: object } }) => option.yAxis)).toEqual([
    { type: "value", scale: true },
    { type: "value" },
    { type: "value" },
  ]);
});

test("measured values are shown as dots where their numbers say, and thousands of them as small ones", async () => {
  const chart = (values: (number | null)[], more = {}) => {
    const labels = values.map((_, index) => index / 10);
    return [{ chart: { type: "scatter", labels, series: [{ name: "U", values }], ...more } }];
  };
  const place = desk({
    "few.json": chart([1.5, null, 0], { axes: ["I / A", "U / V"] }),
    "many.json": chart(Array.from({ length: 5000 }, (_, index) => index % 7)),
    "fitted.json": chart([1, 2], { line: "linear" }),
  });
  const { option } = (await showIn(place, "few.json")).blocks[0];
  expect(option).toMatchObject({ xAxis: { type: "value", name: "I / A" }, yAxis: { name: "U / V" } });
  const dots = [
    [0, 1.5],
    [0.2, 0],
  ];
  expect(option.series).toEqual([{ name: "U", type: "scatter", symbolSize: 10, data: dots }]);
  expect((await showIn(place, "many.json")).blocks[0].option.series[0].symbolSize).toBe(2);
  expect(await showIn(place, "fitted.json")).toMatchObject({ ok: false });
});

test("the amounts of a shown table have the same decimals, and its years and codes stay", async () => {
  const table = [
    ["Item", "Year", "Sum", "Mean"],
    ["007", 2026, 8871.050000000001 + 0.02, 8 / 3],
    [12345, 2025, 66840.3, 1000 / 3],
    [null, 2024, 5, 7],
  ];
  const place = desk({ "t.json": [{ table }] });
  expect((await showIn(place, "t.json")).blocks[0].rows).toEqual([
    ["007", "2026", "8,871.07", "2.667"],
    ["12345", "2025", "66,840.30", "333.333"],
    [null, "2024", "5.00", "7.000"],
  ]);
  const [german] = (await showIn(place, "t.json --language de")).blocks;
  expect(german.rows[1]).toEqual(["12345", "2025", "66.840,30", "333,333"]);
  expect(await showIn(place, "t.json --language German")).toMatchObject({ error: "NO_SUCH_LANGUAGE" });
});

test("a PDF repeats its table's header, loses no row, and can be stamped, merged and cut", async () => {
  const { run, pages, at } = desk({
    "a.md": `# Plan\n${LONG_TABLE}`,
    "scan.pdf": "the user's",
    "s.json": [
      { text: "Copy {page}/{pages}", pages: 2 },
      { image: "seal.png", pages: 1, width: 50 },
    ],
    "seal.png": PNG,
  });
  await run(makePdf, "a.md a.pdf");
  const made = await pages("a.pdf");
  expect(made.map((page) => page.includes("Item Sum"))).toEqual([true, true]);
  expect(made.join().match(/row \d+/g)).toHaveLength(60);
  await run(editPdf, "stamp a.pdf s.json b.pdf");
  const pictures = [...readFileSync(at("b.pdf"), "latin1").matchAll(/\/Subtype ?\/Image/g)];
  expect(pictures.length).toBeGreaterThan(0);
  const parts = ["a.pdf", "b.pdf"].map(at);
  for (const _again of parts)
    expect(await run(editPdf, "merge a.pdf b.pdf c.pdf")).toMatchObject({ ok: true, madeFrom: parts });
  expect(await run(editPdf, "merge a.pdf b.pdf scan.pdf")).toMatchObject({ error: "CHANGED_SINCE" });
  await run(editPdf, "pages c.pdf 4,1 d.pdf");
  expect(await pages("d.pdf")).toEqual([`${made[1]} Copy 2/2`, made[0]]);
});

test("the bookmarks of merged and of taken pages lead to them, also where each file begins on a new sheet", async () => {
  const { run, at } = desk({
    "a.md": "# One\n\nText\n\n<!-- pagebreak -->\n\n# Two\n\n## Inner é\n\nText",
    "b.md": "Text without a heading",
  });
  await run(makePdf, "a.md a.pdf");
  await run(makePdf, "b.md b.pdf");
  await run(editPdf, "merge b.pdf a.pdf a.pdf c.pdf");
  await run(editPdf, "pages c.pdf 5,2 d.pdf");
  expect(await run(editPdf, "merge b.pdf a.pdf b.pdf e.pdf --duplex")).toMatchObject({ pages: 5 });
  const bookmarks = async (name: string) => {
    const { document: pdf } = await openPdf(readFileSync(at(name)));
    const all = (await pdf.getOutline()) ?? [];
    return Promise.all(
      all
        .flatMap((one) => [one, ...one.items])
        .map(async ({ title, dest }) => [title, (await pdf.getPageIndex(dest?.[0])) + 1]),
    );
  };
  const chapters = (one: number, two: number) => [
    ["One", one],
    ["Two", two],
    ["Inner é", two],
  ];
  expect(await bookmarks("c.pdf")).toEqual([...chapters(2, 3), ...chapters(4, 5)]);
  expect(await bookmarks("e.pdf")).toEqual(chapters(3, 4));
  expect(await bookmarks("d.pdf")).toEqual([
    ["One", 2],
    ["Two", 1],
    ["Inner é", 1],
  ]);
});

test("a locked PDF is merged, cut and drawn with a password that the user has written, and else says so", async () => {
  const locked = new PDFKit({ pdfVersion: "1.7ext3", userPassword: "Sommer-24" });
  locked.text("Balance 3412").addPage().text("Rent 840").end();
  const { run, pages } = desk({ "a.md": "Cover", "locked.pdf": await buffer(locked) });
  await run(makePdf, "a.md a.pdf");
  const told = { TOVIX_PASSWORD_TEXT: "Bitte zusammenfügen.\nKennwort: Sommer-24, danke" };
  await run(editPdf, "merge a.pdf locked.pdf b.pdf", told);
  expect(await pages("b.pdf")).toEqual([expect.stringContaining("Cover"), "Balance 3412", "Rent 840"]);
  await run(editPdf, "pages locked.pdf 2 c.pdf", told);
  expect(await pages("c.pdf")).toEqual(["Rent 840"]);
  expect(await run(renderDocument, "locked.pdf", told)).toMatchObject({ ok: true, pages: 2 });
  for (const [env, message] of [
    [{ TOVIX_PASSWORD_TEXT: "Kennwort: Sommer-25" }, /tell them that it is a wrong one/],
    [{}, /they can write its password here/],
  ] as const)
    expect(await run(editPdf, "merge a.pdf locked.pdf d.pdf", env)).toMatchObject({
      error: "LOCKED",
      message: expect.stringMatching(message),
    });
});

test("a photo among merged PDFs gets a page of its own, upright or wide as it was taken", async () => {
  const photo = sharp({ create: { width: 30, height: 20, channels: 3, background: "white" } });
  const { run, at } = desk({
    "a.md": "Letter",
    "wide.jpg": await photo.clone().jpeg().toBuffer(),
    "turned.JPG": await photo.clone().withMetadata({ orientation: 6 }).jpeg().toBuffer(),
    "scan.jpg": await sharp({ create: { width: 1240, height: 1754, channels: 3, background: "black" } })
      .jpeg()
      .toBuffer(),
    "poster.svg":
      '<svg xmlns="http://www.w3.org/2000/svg" width="297" height="420"><path d="M0 0h297v420H0"/></svg>',
    "measured.svg":
      '<svg xmlns="http://www.w3.org/2000/svg" width="420mm" height="297mm"><path d="M0 0h900v900H0"/></svg>',
  });
  await run(makePdf, "a.md a.pdf");
  await run(editPdf, "merge a.pdf wide.jpg turned.JPG b.pdf");
  const pages = (await PDFDocument.load(readFileSync(at("b.pdf")))).getPages();
  expect(pages.map((page) => page.getWidth() > page.getHeight())).toEqual([false, true, false]);
  expect(await run(editPdf, "merge wide.jpg c.pdf")).toMatchObject({ ok: true, pages: 1 });
  // A scan keeps its size.
  for (const picture of ["scan.jpg", "poster.svg"]) {
    await run(editPdf, `merge ${picture} whole.pdf`);
    const { document, paint } = await openPdf(readFileSync(at("whole.pdf")));
    const { context, width, height } = await paint(await document.getPage(1), 1);
    const corners = [3, width - 5].flatMap((x) =>
      [3, height - 5].map((y) => context.getImageData(x, y, 1, 1)),
    );
    await document.destroy();
    expect(corners.every(({ data }) => (data[0] ?? 255) < 50)).toBe(true);
  }
  await run(editPdf, "merge poster.svg large.pdf --paper A3");
  const [large] = (await PDFDocument.load(readFileSync(at("large.pdf")))).getPages();
  expect(Math.round(large?.getHeight() ?? 0)).toBe(1191);
  const told = await run(editPdf, "merge measured.svg own.pdf");
  const [own] = (await PDFDocument.load(readFileSync(at("own.pdf")))).getPages();
  expect([own?.getWidth(), own?.getHeight()].map((side = 0) => Math.round(side))).toEqual([1191, 842]);
  expect(told).toMatchObject({ picturePages: ["measured.svg: 300 dpi, RGB"] });
  expect(await run(editPdf, "merge poster.svg e.pdf --paper A9")).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^--paper: expected A3/),
  });
  // The output was forgotten.
  expect(await run(editPdf, "merge a.pdf d.pdf")).toMatchObject({ error: "USAGE" });
});

test("among merged files a scan without a resolution has the usual paper, and a picture that lost pixels is told", async () => {
  const picture = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: "white" } }).jpeg();
  const scan = await PDFDocument.create();
  const image = await scan.embedJpg(await picture(1240, 1754).toBuffer());
  for (const scale of [1, 0.5]) {
    const size = image.scale(scale);
    scan.addPage([size.width, size.height]).drawImage(image, size);
  }
  // A plan is as large as its paper.
  scan.addPage(PageSizes.A2);
  const strip = sharp({ create: { width: 12_000, height: 300, channels: 3, background: "white" } });
  const { run, at } = desk({ "scan.pdf": await scan.save(), "strip.png": await strip.png().toBuffer() });
  expect(await run(editPdf, "merge scan.pdf strip.png all.pdf")).toMatchObject({
    picturesChanged: ["strip.png: 10000 × 250 pixels, of 12000 × 300"],
  });
  const pages = (await PDFDocument.load(readFileSync(at("all.pdf")))).getPages();
  expect(pages.map((page) => Math.round(page.getHeight()))).toEqual([842, 877, 1684, 595]);
});

test("a photo has the paper of the other pages, and a number on it stands on white", async () => {
  const night = sharp({ create: { width: 1200, height: 1600, channels: 3, background: "#101820" } });
  const { run, at } = desk({
    "a.md": "---\npaper: Letter\nfooter: none\n---\nOrder",
    "night.jpg": await night.jpeg().toBuffer(),
    "s.json": [{ text: "{page}", x: -40, y: -25 }],
  });
  await run(makePdf, "a.md a.pdf");
  await run(editPdf, "merge night.jpg a.pdf b.pdf");
  await run(editPdf, "stamp b.pdf s.json c.pdf");
  const { document, paint } = await openPdf(readFileSync(at("c.pdf")));
  const { context, width, height } = await paint(await document.getPage(1), 1);
  const [beside, photo] = [width - 48, width - 60].map(
    (x) => context.getImageData(x, height - 32, 1, 1).data[0],
  );
  await document.destroy();
  expect([width, height, beside]).toEqual([612, 792, 255]);
  expect(photo).toBeLessThan(50);
});

test.each([
  ["America/Chicago", 792, 1],
  ["Europe/Berlin", 842, 9],
])("where the clock is that of %s, files have the paper of that place", async (zone, height, paper) => {
  vi.stubEnv("TZ", zone);
  onTestFinished(() => void vi.unstubAllEnvs());
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRow(["Name"]);
  const list = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  const xml = (await list.file("xl/worksheets/sheet1.xml")?.async("string")) ?? "";
  list.file("xl/worksheets/sheet1.xml", xml.replace(/<pageSetup[^>]*>/, ""));
  const { run, part, at, sheet } = desk({
    "list.xlsx": await list.generateAsync({ type: "uint8array" }),
    "wider.json": { B1: [Array(20).fill("Paid")] },
    "a.md": "Order",
    "a.json": { sheets: [{ name: "S", columns: [{ header: "Day" }], rows: [["Monday"]] }] },
  });
  await run(makePdf, "a.md a.pdf");
  await run(makeWordDocument, "a.md a.docx");
  await run(makeWorkbook, "a.json a.xlsx");
  const [page] = (await PDFDocument.load(readFileSync(at("a.pdf")))).getPages();
  expect(Math.round(page?.getHeight() ?? 0)).toBe(height);
  const [, twips] = /<w:pgSz [^>]*w:h="(\d+)"/.exec(await part("a.docx", "word/document.xml")) ?? [];
  expect(Math.round(Number(twips) / 20)).toBe(height);
  await run(setCells, "list.xlsx wider.json");
  for (const name of ["a.xlsx", "list.xlsx"])
    expect((await sheet(name))?.pageSetup).toMatchObject({ paperSize: paper, fitToPage: true });
});

test("a page number that is counted from the corner stands on pages of any size, and none is lost beside one", async () => {
  const { run, pages } = desk({
    "a.md": "Plan",
    "b.md": "---\norientation: landscape\nfooter: none\n---\nMap",
    "corner.json": [{ text: "No. {page}", x: -40, y: -25 }],
    "upright.json": [{ text: "No. {page}", x: 500, y: 800 }],
  });
  for (const name of ["a", "b"]) await run(makePdf, `${name}.md ${name}.pdf`);
  await run(editPdf, "merge a.pdf b.pdf c.pdf");
  expect(await run(editPdf, "stamp c.pdf upright.json d.pdf")).toMatchObject({
    error: "OFF_PAGE",
    pages: [2],
  });
  await run(editPdf, "stamp c.pdf corner.json d.pdf");
  expect(await pages("d.pdf")).toEqual(["Plan 1 / 1 No. 1", "Map No. 2"]);
});

test("the paper of a scanned signature leaves the line below it in sight, and a picture covers it", async () => {
  const scan = (ground: string) =>
    sharp(
      Buffer.from(`<svg width="200" height="100"><rect width="200" height="100" fill="${ground}"/></svg>`),
    )
      .composite([
        { input: Buffer.from('<svg width="200" height="100"><path d="M60 90L90 9" stroke="#113"/></svg>') },
      ])
      .jpeg()
      .toBuffer();
  const seal = `<svg width="200" height="200"><rect width="200" height="200" fill="white"/><circle cx="100" cy="100" r="94" fill="none" stroke="#d11" stroke-width="6"/></svg>`;
  const line = new PDFKit({ size: [200, 100], margin: 0 });
  line.rect(0, 70, 200, 10).fill("black").end();
  const { run } = desk({
    "line.pdf": await buffer(line),
    "paper.jpg": await scan("#d8d4c8"),
    "sky.jpg": await scan("#3377cc"),
    "seal.jpg": await sharp(Buffer.from(seal)).jpeg().toBuffer(),
    "seal.json": [{ image: "seal.jpg", width: 100, x: 0, y: 0 }],
    "paper.json": [{ image: "paper.jpg", width: 200 }],
    "sky.json": [{ image: "sky.jpg", width: 200 }],
  });
  const shades: Record<string, number[]> = {};
  for (const name of ["paper", "sky", "seal"]) {
    await run(editPdf, `stamp line.pdf ${name}.json ${name}.pdf`);
    const { images } = await run(renderDocument, `${name}.pdf`);
    const drawn = sharp(images[0]).greyscale();
    const { data, info } = await drawn.raw().toBuffer({ resolveWithObject: true });
    shades[name] = [50, 75].map((y) => data[Math.round((y * info.height) / 100) * info.width + 30] ?? 0);
  }
  expect(shades).toMatchObject({ paper: [255, 0], seal: [255, 0] });
  expect(shades.sky?.[1]).toBeGreaterThan(80);
});

test("an Arabic stamp, whose letters join, is drawn as a picture, of which all pages share one", async () => {
  const { run, at } = desk({
    "a.md": "Invoice\n\n<!-- pagebreak -->\n\nItems",
    "paid.json": [{ text: "مدفوعة", size: 60, color: "CC0000" }],
  });
  await run(makePdf, "a.md a.pdf");
  expect(await run(editPdf, "stamp a.pdf paid.json b.pdf")).toMatchObject({ ok: true });
  // One of the two is its transparency.
  expect(readFileSync(at("b.pdf"), "latin1").match(/\/Subtype ?\/Image/g)).toHaveLength(2);
});

test("what is blackened in a PDF leaves no trace, nor tells how wide its letters were", async () => {
  const { run, pages, at } = desk({ "form.pdf": await sampleForm() });
  const copies: Record<string, Buffer[]> = { letter: [], form: [] };
  for (const name of ["Emil", "Elim"]) {
    writeFileSync(at("a.md"), `---\ntitle: Case of ${name}\n---\nCall **Ann O’Neill**, not ${name}.`);
    writeFileSync(at("values.json"), JSON.stringify({ name }));
    await run(makePdf, `a.md letter-${name}.pdf`);
    await run(fillPdfForm, `form.pdf values.json form-${name}.pdf`);
    await run(renderDocument, `letter-${name}.pdf`);
    for (const [kind, found, ...hidden] of [
      ["letter", [3, 1], name.toUpperCase(), "Ann O'Neill", "--box", "1,0,0,9,9"],
      ["form", [1], name],
    ] as const) {
      const [source, copy] = [`${kind}-${name}.pdf`, `${kind}-${name}-black.pdf`];
      const answer = await run(editPdf, ["blacken", source, ...hidden, copy]);
      expect(Object.values(answer.blackened)).toEqual(found);
      copies[kind]?.push(readFileSync(at(`${kind}-${name}-black.pdf`)));
    }
  }
  for (const [one, other] of Object.values(copies)) expect(other && one?.equals(other)).toBe(true);
  expect(await pages("letter-Emil-black.pdf")).toEqual([""]);
  expect(readdirSync(at(".tovix-work/render"))).toEqual([]);
  await run(editPdf, "merge letter-Elim.pdf letter-Elim-black.pdf mixed.pdf");
  expect(await run(editPdf, "blacken mixed.pdf Elim m.pdf")).toMatchObject({ pagesWithoutText: [2] });
  const mixed = await run(editPdf, "blacken mixed.pdf Elim m.pdf --checked 2");
  expect(mixed.tellUser).toMatch(/“m.pdf” has scanned pages \(2\)/);
  expect(await run(editPdf, "blacken letter-Emil.pdf Bob o.pdf")).toMatchObject({ missing: ["Bob"] });
  for (const [box, error] of [
    ["2,0,0,9,9", "NO_SUCH_PAGE"],
    ["1,0,0,9", "INVALID_INPUT"],
  ])
    expect(await run(editPdf, `blacken letter-Emil.pdf o.pdf --box ${box}`)).toMatchObject({ error });
  expect(existsSync(at("o.pdf"))).toBe(false);
});

test("every file that may show what was taken out of a copy is known, also by way of others", async () => {
  const { run, at } = desk({
    "photo.png": PNG,
    "cover.pdf": await sampleForm(),
    "a.md": "Ann Lee fell. Ms Lee is well.",
    "whole.json": { "Ann Lee": "[A]" },
    "rest.json": { "Ms Lee": "[A]" },
  });
  await run(makeWordDocument, "a.md report.docx");
  await run(replaceText, "report.docx whole.json open.docx");
  await run(replaceText, "open.docx rest.json open.docx --everywhere");
  for (const line of [
    "merge photo.png scan.pdf",
    "blacken scan.pdf black.pdf --box 1,0,0,9,9",
    "merge photo.png cover.pdf both.pdf",
    "merge black.pdf cover.pdf ready.pdf",
    "pages both.pdf 2 rest.pdf",
    "merge black.pdf rest.pdf exchanged.pdf",
  ])
    expect(await run(editPdf, line)).toMatchObject({ ok: true });
  const makings = makingsIn(readFileSync(at(path.join(".tovix-work", MAKINGS_LIST)), "utf8"));
  const copyOf = (name: string) =>
    blackenedCopyOf(
      createHash("sha256")
        .update(readFileSync(at(name)))
        .digest("hex"),
      makings,
    );
  for (const name of ["photo.png", "scan.pdf", "both.pdf"]) expect(copyOf(name), name).toBe("black.pdf");
  expect(copyOf("report.docx")).toBe("open.docx");
  for (const name of ["black.pdf", "ready.pdf", "cover.pdf", "rest.pdf", "exchanged.pdf", "open.docx"])
    expect(copyOf(name), name).toBe("");
});

test("a name is blackened whatever the order in which its page draws it, and where a line end parts it", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  for (const [text, x, y] of [
    ["Luc", 50, 90],
    ["Jean", 50, 50],
    ["Luc", 77, 50],
    ["-", 73.4, 50],
    ["by Jean-", 50, 35],
    ["Luc and Lu-", 50, 20],
    ["c", 50, 5],
  ] as const)
    page.drawText(text, { x, y, size: 12 });
  const { run } = desk({ "a.pdf": await pdf.save() });
  expect(await run(editPdf, "blacken a.pdf Jean-Luc Luc b.pdf")).toMatchObject({
    blackened: { "Jean-Luc": 2, Luc: 4 },
  });
  expect(await run(editPdf, "blacken a.pdf – c.pdf")).toMatchObject({ missing: ["–"] });
});

test("what is left of a name that was blackened as a whole is told, also where the text stands turned", async () => {
  const { run, at } = desk({
    "a.md":
      "Ann Lee, Ms Lee, LEE\n\nLee\n\nThe annual fee is due.\n\n0761 / 55 43 21 or +49 761 554321, 1200 €",
  });
  const whole = ["Ann Lee", "0761 / 55 43 21", "1200"];
  await run(makePdf, "a.md a.pdf");
  expect(await run(editPdf, ["blacken", "a.pdf", ...whole, "For Lee.pdf"])).toMatchObject({
    partsLeft: { Lee: 3, "0761 / 55 43 21": 1 },
    fileName: expect.stringContaining("is to be black: "),
  });
  expect(await run(editPdf, ["blacken", "a.pdf", "+49 761 554321", "b.pdf"])).toMatchObject({
    partsLeft: { "+49 761 554321": 1 },
  });
  expect(await run(editPdf, ["blacken", "a.pdf", "Ann Lee", "Lee", "c.pdf"])).not.toHaveProperty("partsLeft");
  const pdf = await PDFDocument.load(readFileSync(at("a.pdf")));
  pdf.getPage(0).setRotation(degrees(90));
  writeFileSync(at("turned.pdf"), await pdf.save());
  expect(await run(editPdf, ["blacken", "turned.pdf", ...whole, "d.pdf"])).toMatchObject({
    partsLeft: { Lee: 3, "0761 / 55 43 21": 1 },
  });
});

test.skipIf(lacksPrograms("soffice"))(
  "a Word file is blackened as it is, and leaves nothing in the workspace (needs LibreOffice)",
  async () => {
    const { run, pages, at } = desk({ "a.md": "Ann Lee took the register." });
    await run(makeWordDocument, "a.md a.docx");
    const answer = await run(editPdf, ["blacken", "a.docx", "Ann Lee", "b.pdf"], process.env);
    expect(answer).toMatchObject({ blackened: { "Ann Lee": 1 }, pages: 1 });
    expect(await pages("b.pdf")).toEqual([""]);
    expect(readdirSync(at(""))).toEqual([".tovix-work", "a.docx", "a.md", "b.pdf"]);
    expect(readdirSync(at(".tovix-work"))).toEqual(["made"]);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a Word file that is a little too long says by how much, without its footer and the gap above its notes, and one that has an empty page says which (needs LibreOffice)",
  async () => {
    const text = "One\n\n<!-- pagebreak -->\n\nTwo";
    const { run } = desk({
      "a.md": text,
      "b.md": "One",
      // Its footer stands further up than its margin.
      "small.md": `---\nmargin: 1.2\n---\n${text}`,
      "noted.md": `${text}[^1]\n\n[^1]: Ito, p. 5.`,
      "full.md": `---\nmargin: 1.2\n---\n${text}${"\n\nTwo".repeat(29)}`,
      "blank.md": `One${"<br>".repeat(60)}&nbsp;\n\n<!-- pagebreak -->\n\nTwo`,
      // The line between them is no text.
      "columns.md": `---\ncolumns: 2\n---\nOne${"<br>".repeat(110)}&nbsp;\n\n<!-- pagebreak -->\n\nTwo`,
    });
    const drawn = async (name: string) => {
      await run(makeWordDocument, `${name}.md ${name}.docx`);
      return run(renderDocument, `${name}.docx`, process.env);
    };
    for (const name of ["a", "small", "noted"])
      expect(await drawn(name)).toMatchObject({
        pages: 2,
        lastPageFilled: expect.stringMatching(/^[1-9]%$/),
      });
    expect(await drawn("full")).toMatchObject({
      pages: 2,
      lastPageFilled: expect.stringMatching(/^[89]\d%$/),
    });
    expect(await drawn("b")).not.toHaveProperty("lastPageFilled");
    for (const name of ["blank", "columns"])
      expect(await drawn(name)).toMatchObject({ pages: 3, emptyPages: { pages: [2] } });
    expect(await drawn("a")).not.toHaveProperty("emptyPages");
  },
);

test("a poster has no page number", async () => {
  const { run, pages, at } = desk({
    "a.md": "---\nfooter: none\nsize: 40\n---\nClosed today",
    "b.md": "---\nfooter: none\nstyle: 公文\n---\n今日休息",
  });
  await run(makePdf, "a.md a.pdf");
  expect(await pages("a.pdf")).toEqual(["Closed today"]);
  for (const name of ["a", "b"]) {
    await run(makeWordDocument, `${name}.md ${name}.docx`);
    const { files } = await JSZip.loadAsync(readFileSync(at(`${name}.docx`)));
    expect(Object.keys(files).join()).not.toContain("footer");
  }
});

test("a PDF needs no other font for a checklist, and one for a character that is written as a code", async () => {
  const { run, pages } = desk({ "a.md": "- [ ] Pack\n- [x] Call", "b.md": "Done &#10003;" });
  await run(makePdf, "a.md a.pdf");
  expect(await pages("a.pdf")).toEqual(["Pack Call 1 / 1"]);
  expect(await run(makePdf, "b.md b.pdf")).toMatchObject({ error: "FONT_MISSING" });
});

test("of a long PDF the first, the last and ten pages between are drawn, without LibreOffice", async () => {
  const { run, at } = desk({ "a.md": Array(14).fill("text").join("\n\n<!-- pagebreak -->\n\n") });
  await run(makePdf, "a.md a.pdf");
  const { pages, images } = await run(renderDocument, "a.pdf");
  expect([pages, new Set(images).size, images.every(existsSync)]).toEqual([14, 12, true]);
  expect([images[0], images.at(-1)].map((image) => path.basename(image))).toEqual([
    "page-1.png",
    "page-14.png",
  ]);
  mkdirSync(at("client"));
  await runCommand(renderDocument, { cwd: at("client"), args: ["../a.pdf", "--pages", "1"] });
  expect(readdirSync(at("client"))).toEqual([]);
});

test("a workbook stores dates and formulas as such, and no outside text as a formula", async () => {
  const columns = [
    { header: "Id", format: "text" },
    { header: "Day", format: "date" },
    { header: "Twice", formula: "=B{row}*2", total: "sum" },
  ];
  const { run, sheet } = desk({
    "a.json": {
      sheets: [
        {
          name: "S",
          columns,
          rows: [
            ["=cmd()", "2026-01-02"],
            [7, null, 1],
          ],
        },
      ],
    },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  expect(
    (await sheet("a.xlsx"))
      ?.getSheetValues()
      .slice(2)
      .map((row) => Object.values(row ?? [])),
  ).toEqual([
    ["=cmd()", new Date("2026-01-02"), { formula: "B2*2" }],
    ["7", 1],
    ["Total", { formula: "SUM(C2:C3)" }],
  ]);
  expect(await run(recalculate, "a.xlsx")).toMatchObject({ error: "LIBREOFFICE_MISSING" });
});

test("a number that is longer than Excel keeps is written as a text, with every digit", async () => {
  // JavaScript would have lost the digits before they are written here.
  const [order, card] = ["202504300000500001", "6222020200112233"];
  const columns = [
    { header: "Order", format: "text" },
    { header: "Card", format: "integer" },
    { header: "=" },
  ];
  const { run, sheet } = desk({
    "w.json": `{"sheets":[{"name":"S","columns":${JSON.stringify(columns)},"rows":[[${order}, ${card}, 1.2345678901234567]]}]}`,
    "c.json": `{"A3": ${order}, "B3": {"value":${card},"format":"integer"}, "C3": "a \\"b\\", ${order}, c"}`,
  });
  await run(makeWorkbook, "w.json w.xlsx");
  await run(setCells, "w.xlsx c.json");
  const written = await sheet("w.xlsx");
  const rows = [2, 3].map((row) => [1, 2, 3].map((column) => written?.getCell(row, column).value));
  expect(rows).toEqual([
    [order, card, 1.2345678901234567],
    [order, card, `a "b", ${order}, c`],
  ]);
});

test("a workbook of many rows looks like one of a few", async () => {
  const columns = [
    { header: "Id", format: "text" },
    { header: "€", format: "decimal", total: "sum" },
  ];
  const table = (count: number) => ({
    title: "2027 Q & A",
    sheets: [{ name: "Q & A", columns, rows: Array(count).fill(["007", 1.5]) }],
  });
  const summary = { name: "Sum", columns: [{ header: "All" }], rows: [["='Q & A'!$B$22"]] };
  const read = { sheets: [...table(20).sheets, summary] };
  const { run, part } = desk({ "few.json": table(20), "many.json": table(50_001), "read.json": read });
  const lookOf = async (name: string) => {
    await run(makeWorkbook, `${name}.json ${name}.xlsx`);
    const sheet = await part(`${name}.xlsx`, "xl/worksheets/sheet1.xml");
    const parts = [
      /<sheetPr>.*?<\/sheetPr>/,
      /<sheetViews>.*?<\/row>/,
      /<c r="A2".*?<\/row>/,
      /<pageMargins.*/,
    ];
    return {
      sheet: parts.map((one) => one.exec(sheet)?.[0]),
      styles: await part(`${name}.xlsx`, "xl/styles.xml"),
      last: sheet.match(/<f>.*?<\/f>|<autoFilter[^>]*>/g),
    };
  };
  const few = await lookOf("few");
  expect(await lookOf("many")).toEqual({
    ...few,
    last: ["<f>SUBTOTAL(109,B2:B50002)</f>", '<autoFilter ref="A1:B50002"/>'],
  });
  // Another sheet's figure must not change with what somebody filters.
  expect((await lookOf("read")).last?.[0]).toBe("<f>SUM(B2:B21)</f>");
});

test("a heading stands over all columns, and the table below it reads its own rows", async () => {
  const columns = [
    { header: "Ward" },
    { header: "Beds", total: "sum" },
    { header: "Double", formula: "=B{row}*2", total: "=B23*2" },
  ];
  const rows = Array.from({ length: 20 }, (_, index) => [`Ward ${index}`, index]);
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "S", heading: "Beds in 2027", columns, rows }] },
    "b.json": {
      title: "Beds in 2027",
      sheets: [
        { name: "S", heading: "Beds in 2027", columns, rows },
        { name: "T", heading: "Beds in 2027", title: "St Anne's, L/C 88", columns, rows },
      ],
    },
    "c.json": {
      sheets: [
        { name: "S", heading: "Beds in 2027", columns, rows },
        { name: "Notes", columns, rows },
      ],
    },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  await run(makeWorkbook, "b.json b.xlsx");
  await run(makeWorkbook, "c.json c.xlsx");
  const made = await sheet("a.xlsx");
  expect(["C1", "A2", "A3", "C3", "B23"].map((place) => made?.getCell(place).value)).toEqual([
    ...["Beds in 2027", "Ward", "Ward 0"],
    { formula: "B3*2" },
    { formula: "SUM(B3:B22)" },
  ]);
  expect(made?.views[0]).toMatchObject({ ySplit: 2 });
  // On paper it would stand there twice.
  expect([made?.headerFooter, (await sheet("b.xlsx", "S"))?.headerFooter]).toEqual([null, null]);
  expect((await sheet("b.xlsx", "T"))?.headerFooter.oddHeader).toContain("St Anne's, L/C 88");
  // So that a narrow list can be read from the wall, and still stands on one page.
  expect(made?.pageSetup).toMatchObject({ fitToPage: false, horizontalCentered: true });
  expect(made?.pageSetup.scale).toBeGreaterThan(140);
  // Beside its data, too, and these stand below their title.
  expect((await sheet("c.xlsx", "S"))?.pageSetup).toEqual(made?.pageSetup);
  expect((await sheet("c.xlsx", "Notes"))?.pageSetup).toMatchObject({
    fitToPage: true,
    horizontalCentered: true,
  });
});

test("in a budget the sections and sums stand out, nobody sorts them apart, and no total counts them twice", async () => {
  const columns = [
    { header: "Item" },
    { header: "£", format: "integer" },
    { header: "Share", formula: "=B{row}/9" },
  ];
  const lines = Array.from({ length: 14 }, (_, index) => [`Gift ${index}`, index]);
  const rows = [{ section: ["INCOME"] }, ...lines, { total: ["Total income", "=SUM(B3:B16)"] }];
  const summed = columns.map((column) => ({ ...column, total: "sum" }));
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "S", columns, rows }] },
    "b.json": { sheets: [{ name: "S", columns: summed, rows }] },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  const made = await sheet("a.xlsx");
  const shown = ["A2", "A3", "A17", "B17"].map((place) => made?.getCell(place));
  expect(shown.map((cell) => cell?.font.bold ?? false)).toEqual([true, false, true, true]);
  expect(["C2", "C17"].map((place) => made?.getCell(place).value)).toEqual([null, { formula: "B17/9" }]);
  expect(made?.autoFilter).toBeFalsy();
  expect((await run(makeWorkbook, "b.json b.xlsx")).message).toContain("once more");
});

test("a table with columns to be filled in by hand has lines between them", async () => {
  const columns = ["Pupil", "Mon 4", "Tue 5"].map((header) => ({ header }));
  const { run, sheet } = desk({
    "a.json": {
      sheets: [
        { name: "To tick", columns, rows: [["Ana"], ["Ben", "", null]] },
        {
          name: "Ticked",
          columns,
          rows: [
            ["Ana", "x"],
            ["Ben", null, "x"],
          ],
        },
      ],
    },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  const sidesIn = async (name: string) => {
    const { left, right } = (await sheet("a.xlsx", name))?.getCell("B3").border ?? {};
    return [left?.style, right?.style];
  };
  expect([await sidesIn("To tick"), await sidesIn("Ticked")]).toEqual([
    ["thin", "thin"],
    [undefined, undefined],
  ]);
});

test("a day that its month does not have stays as it was written", async () => {
  const columns = [{ header: "Due", format: "date" }];
  const rows = [["2026-02-30"], ["2026-02-28"]];
  const { run, sheet } = desk({ "a.json": { sheets: [{ name: "S", columns, rows }] } });
  await run(makeWorkbook, "a.json a.xlsx");
  const made = await sheet("a.xlsx");
  expect([2, 3].map((row) => made?.getCell(row, 1).value)).toEqual(["2026-02-30", new Date("2026-02-28")]);
});

test("days before 1900 are texts that sort with the others of their column, since Excel shows their numbers as ####", async () => {
  const [early, late] = ["1775-05-03", "1905-01-02"];
  const formats = ["date", "date", "dd.mm.yyyy"];
  const columns = formats.map((format, index) => ({ header: `Day ${index}`, format }));
  const { run, sheet } = desk({
    "a.json": {
      sheets: [
        {
          name: "S",
          columns,
          rows: [
            [early, late, late],
            [late, "=B2+1", null],
          ],
        },
      ],
    },
    "more.json": { A4: [[late, "1900-01-15", early]], E1: [["New"], [late], [early], ["1905-02-30"]] },
  });
  const valuesIn = async (name: string, column: string) =>
    (await sheet(name))?.getColumn(column).values.slice(2);
  expect(await run(makeWorkbook, "a.json a.xlsx")).toMatchObject({ datesTooEarly: ["S!A2:A3"] });
  expect(await valuesIn("a.xlsx", "A")).toEqual([early, late]);
  expect(await run(setCells, "a.xlsx more.json b.xlsx")).toMatchObject({
    datesTooEarly: ["S!E2:E3", "S!B4", "S!C4"],
    note: expect.stringContaining("no dates before March 1900"),
  });
  expect(await valuesIn("b.xlsx", "A")).toEqual([early, late, late]);
  expect((await valuesIn("b.xlsx", "B"))?.at(-1)).toBe("1900-01-15");
  // Beside real dates it cannot sort, but looks like them.
  expect((await valuesIn("b.xlsx", "C"))?.at(-1)).toBe("03.05.1775");
  expect(await valuesIn("b.xlsx", "E")).toEqual([late, early, "1905-02-30"]);

  const converted = new ExcelJS.Workbook();
  const cells = [[-45_531, 1950], [1950, 0], [-7]];
  for (const cell of converted.addWorksheet("S").addRows(cells) ?? []) cell.numFmt = "yyyy-mm-dd";
  const fromCsv = await OfficePackage.open(new Uint8Array(await converted.xlsx.writeBuffer()), "a.xlsx");
  expect(await earlyDatesAsText(fromCsv)).toEqual(["S!A1:A3"]);
  expect((await fromCsv.text("xl/worksheets/sheet1.xml")).match(/(?<=<(?:t|v)>)[^<]+/g)).toEqual([
    early,
    "1950",
    "1905-05-03",
    "0",
    "1899-12-23",
  ]);
});

test("a text is named that the next cell cuts off", async () => {
  const workbook = new ExcelJS.Workbook();
  const list = workbook.addWorksheet("S");
  list.addRows([["Text", "Sum"], ["Post", 1], ["Post", 2], ["Post"], ["Post", 4]]);
  list.getColumn(1).width = 20;
  list.getCell("A5").alignment = { wrapText: true };
  const long = "Flowers, date and amount cannot be read";
  const { run } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": { A2: "Flowers for the choir", A3: long, A4: long, A5: long, A6: [[long, 5]] },
    // As wide as its column, but for the blank beside it.
    "exact.json": { A2: "G2025030100000000001" },
  });
  expect(await run(setCells, "w.xlsx exact.json e.xlsx")).toMatchObject({ textsCutOff: ["S!A2"] });
  expect(await run(setCells, "w.xlsx c.json")).toMatchObject({ textsCutOff: ["S!A3", "S!A6"] });
});

test("numbers of identity cards can be read in a list whose columns nobody has set, and are named in a narrow one", async () => {
  const made = async (width?: number) => {
    const workbook = new ExcelJS.Workbook();
    const list = workbook.addWorksheet("S");
    list.addRows([
      ["姓名", "证件号码", "性别"],
      ["张三", "示例", "男"],
    ]);
    list.getCell("B1").alignment = { wrapText: true };
    if (width) list.getColumn(2).width = width;
    return new Uint8Array(await workbook.xlsx.writeBuffer());
  };
  const { run, sheet } = desk({
    ...{ "usual.xlsx": await made(), "narrow.xlsx": await made(16) },
    "c.json": { A2: [["顾振邦", "320582198306203074", "男"]] },
  });
  expect(await run(setCells, "usual.xlsx c.json")).not.toHaveProperty("textsCutOff");
  const filled = await sheet("usual.xlsx");
  expect(filled?.getColumn(2).width).toBeGreaterThan(18);
  expect(filled?.getCell("B2").alignment?.wrapText).toBeUndefined();
  expect(await run(setCells, "narrow.xlsx c.json")).toMatchObject({ textsCutOff: ["S!B2"] });
});

test("remarks that ran on over an empty column can still be read beside a new one", async () => {
  const long =
    "Paid in part, the rest is due at the end of the month, and the bill goes along with the goods";
  const made = async (width?: number) => {
    const workbook = new ExcelJS.Workbook();
    const list = workbook.addWorksheet("S");
    list.addRows([
      ["Sales of all shops, for the owners alone"],
      ["Name", "Note"],
      ["Ann", long],
      ["Bo", "Paid"],
    ]);
    if (width) list.getColumn(2).width = width;
    return new Uint8Array(await workbook.xlsx.writeBuffer());
  };
  const { run, sheet } = desk({
    ...{ "a.xlsx": await made(12), "b.xlsx": await made() },
    ...{ "c.json": { C2: [["By"], ["Cy"], ["Di"]] }, "d.json": { C2: { insertColumn: ["By", "Cy", "Di"] } } },
  });
  for (const call of ["a.xlsx c.json", "b.xlsx d.json"]) {
    await run(setCells, call);
    const changed = await sheet(call.slice(0, 6));
    const { width = 0 } = changed?.getColumn(2) ?? {};
    expect([changed?.getCell("B3").alignment?.wrapText, changed?.getCell("B4").alignment?.wrapText]).toEqual([
      true,
      undefined,
    ]);
    expect(width * ((changed?.getRow(3).height ?? 0) / 15)).toBeGreaterThan(long.length);
    // The title still has empty cells beside it.
    expect(changed?.getColumn(1).width ?? 9).toBeLessThan(12);
  }
});

test("a longer text gets its room in a table of ours, also in a column that was set narrow", async () => {
  const columns = [{ header: "No." }, { header: "Title" }, { header: "Note", width: 20 }, { header: "Year" }];
  const long = "Phosphorus release from the sediments of shallow lakes: a record of twenty years";
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "S", columns, rows: [[1, "Lakes", long, 2020]] }] },
    "c.json": { B2: long, A3: [[2, long, long, 2021]] },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  const narrow = (await sheet("a.xlsx"))?.getRow(2).height;
  expect(await run(setCells, "a.xlsx c.json")).not.toHaveProperty("textsCutOff");
  const made = await sheet("a.xlsx");
  expect([made?.getColumn(2).width, made?.getColumn(3).width]).toEqual([50, 20]);
  expect([2, 3].map((row) => made?.getRow(row).height)).toEqual([narrow, narrow]);
  for (const cell of ["B2", "B3", "C3"]) expect(made?.getCell(cell).alignment.wrapText).toBe(true);
});

test("a figure among numbers is one in any digits, and a date that stays text is named", async () => {
  const columns = [
    { header: "Name" },
    { header: "Mark", format: "integer" },
    { header: "Day", format: "date" },
  ];
  const rows = [
    ["٥٠", "٥٠", "٢٩/١٢/٢٠٢٦"],
    ["50", "50", "29/12/2026"],
    ["٢أ", "غائب", "٢٠٢٦-١٢-٢٩"],
  ];
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "S", columns, rows: [["Mona", 7, "2026-12-01"], ...rows] }] },
    "more.json": { A6: rows, B2: "٧٫٥", D1: [["Phone"], ["٠١٠٠٥٥٥"], ["1.250"]] },
  });
  expect(await run(makeWorkbook, "a.json a.xlsx")).toMatchObject({ datesAsText: ["S!C3:C4"] });
  expect(await run(setCells, "a.xlsx more.json b.xlsx")).toMatchObject({ datesAsText: ["S!C6:C7"] });
  const valuesIn = async (column: string) => (await sheet("b.xlsx"))?.getColumn(column).values.slice(2);
  expect(await valuesIn("A")).toEqual(["Mona", "٥٠", "50", "٢أ", "٥٠", "50", "٢أ"]);
  expect(await valuesIn("B")).toEqual([7.5, 50, 50, "غائب", 50, 50, "غائب"]);
  expect(await valuesIn("D")).toEqual(["٠١٠٠٥٥٥", "1.250"]);
});

test("a table that printed on one page's width still does with more columns, and another keeps its pages", async () => {
  const workbook = new ExcelJS.Workbook();
  const widths = { Narrow: 20, Wide: 40, Scaled: 20, Close: 10, Parted: 10 };
  for (const [name, width] of Object.entries(widths)) {
    const added = workbook.addWorksheet(name, { pageSetup: { paperSize: 9 } });
    added.addRows([
      ["Name", "May", "June"],
      ["Mona", 1, 2],
    ]);
    for (const column of added.columns) column.width = width;
  }
  const scaled = workbook.getWorksheet("Scaled");
  if (scaled) scaled.pageSetup.scale = 50;
  workbook.getWorksheet("Parted")?.getRow(1).addPageBreak();
  const more = [
    ["July", "Sum", "Average", "Rank", "Grade"],
    [3, 6, 2, 1, "A"],
  ];
  const { run, part } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": Object.fromEntries(Object.keys(widths).map((name) => [`${name}!D1`, more])),
  });
  await run(setCells, "a.xlsx c.json b.xlsx");
  const pages = await Promise.all(
    [1, 2, 3, 4, 5].map(async (number) => {
      const xml = await part("b.xlsx", `xl/worksheets/sheet${number}.xml`);
      return [/fitToPage="1"/.test(xml), /<pageSetup [^>]*fitToWidth="1" fitToHeight="0"\/>/.test(xml)];
    }),
  );
  expect(pages).toEqual([
    [true, true],
    [false, false],
    [false, false],
    // Another typeface may need more room than there is left.
    [true, true],
    [false, false],
  ]);
});

test("hours that were written as text are counted", async () => {
  const columns = [{ header: "Worked", format: "[h]:mm" }];
  const { run, part } = desk({
    "a.json": { sheets: [{ name: "S", columns, rows: [["8:30"], ["٢٥:١٥"], ["ill"]] }] },
    "c.json": { A4: "1:45" },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  await run(setCells, "a.xlsx c.json b.xlsx");
  const cells = (await part("b.xlsx", "xl/worksheets/sheet1.xml")).matchAll(/r="A[2-4]"[^>]*><v>([\d.]+)/g);
  expect([...cells].map(([, value]) => Number(value) * 24)).toEqual([8.5, 25.25, 1.75]);
});

test("a scale is no time of day below others, and a day is a text among days that are texts", async () => {
  const columns = ["Scale", "Score", "Begins", "Called", "Due"].map((header) => ({ header }));
  const due = { value: "2026-12-20", format: "date" };
  const { run, sheet } = desk({
    "a.json": {
      sheets: [{ name: "S", columns, rows: [["1:100", "3:2", "at noon", "2026-12-20", due]] }],
    },
    "c.json": { A3: "1:20", B3: "21:19", C3: "8:30", D3: "2027-01-01", E3: "2027-01-01" },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  await run(setCells, "a.xlsx c.json b.xlsx");
  const row = (await sheet("b.xlsx"))?.getRow(3);
  const [time, day] = [new Date(Date.UTC(1899, 11, 30, 8, 30)), new Date("2027-01-01")];
  expect([1, 2, 3, 4, 5].map((column) => row?.getCell(column).value)).toEqual([
    ...["1:20", "21:19", time, "2027-01-01", day],
  ]);
});

test("a figure that was written as text is counted, and a number that names something keeps its signs", async () => {
  const columns = ["integer", "decimal", "date", "integer", "decimal"].map((format) => ({
    ...{ header: format, format },
  }));
  const rows = [
    ["٤٬٥٠٠", "1,200.50", "٢٠٢٧-٠٢-٠٥", "0501234567", "-1.250,00"],
    ["800", "١٢٫٥", "soon", "110101199003071234", "1.720"],
    ["n/a", "1,5", "", "٠٥٠١", "34,9"],
    ["\u2212200", "+6.8", "", "+8613900001234", "\u2013 0,5"],
    ["", "", "", "", "2,125"],
  ];
  const { run, sheet } = desk({ "a.json": { sheets: [{ name: "S", columns, rows }] } });
  await run(makeWorkbook, "a.json a.xlsx");
  const made = await sheet("a.xlsx");
  expect(
    [2, 3, 4, 5, 6].map((row) => [1, 2, 3, 4, 5].map((column) => made?.getCell(row, column).value)),
  ).toEqual([
    [4500, 1200.5, new Date("2027-02-05"), "0501234567", -1250],
    [800, 12.5, "soon", "110101199003071234", 1720],
    ["n/a", "1,5", "", "٠٥٠١", 34.9],
    [-200, 6.8, "", "+8613900001234", -0.5],
    ["", "", "", "", 2.125],
  ]);
});

test.each<[string, string[][], unknown[]]>([
  ["whole numbers", [["integer", "1.250", "980", "1.250.000"]], [1250, 980, 1250000]],
  [
    "another column with a comma",
    [
      ["decimal", "1.250", "980"],
      ["decimal", "12,50"],
    ],
    [1250, 980],
  ],
  [
    "another column with a point",
    [
      ["decimal", "1.250", "980"],
      ["decimal", "12.50"],
    ],
    [1.25, 980],
  ],
  [
    "nothing, for all that texts hold",
    [
      ["decimal", "1.250", "980"],
      ["text", "24.12"],
    ],
    ["1.250", 980],
  ],
  [
    "nothing, where a rate may stand among amounts",
    [
      ["0.000", "1.250"],
      ["decimal", "1.250,00"],
    ],
    ["1.250"],
  ],
  ["a neighbour of less than one", [["decimal", "1.250", "0.125"]], [1.25, 0.125]],
])("what 1.250 means is told by %s", async (_, columns, expected) => {
  const rows = expected.map((_, row) => columns.map((column) => column[row + 1] ?? null));
  const sheets = [{ name: "S", columns: columns.map(([format]) => ({ header: "H", format })), rows }];
  const { run, sheet } = desk({ "a.json": { sheets } });
  await run(makeWorkbook, "a.json a.xlsx");
  expect((await sheet("a.xlsx"))?.getColumn(1).values.slice(2)).toEqual(expected);
});

test("an empty table keeps the formats of its columns for what is filled in", async () => {
  const columns = ["date", "text", "decimal"].map((format) => ({ header: format, format }));
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "S", columns, rows: [] }] },
    "c.json": { A2: [["2026-03-15", "0088213", 315]] },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  await run(setCells, "a.xlsx c.json b.xlsx");
  const made = await sheet("b.xlsx");
  expect([1, 2, 3].map((column) => made?.getCell(2, column).value)).toEqual([
    new Date("2026-03-15"),
    "0088213",
    315,
  ]);
  expect([1, 2, 3].map((column) => made?.getCell(3, column).numFmt)).toEqual(["yyyy-mm-dd", "@", "#,##0.00"]);
});

test("whoever changes a file learns that another program has it open, since saving there would undo the change", async () => {
  const { run, at } = desk({
    "w.json": { sheets: [{ name: "S", columns: [{ header: "A" }], rows: [[1]] }] },
    "c.json": { A2: 2 },
  });
  await run(makeWorkbook, "w.json prices.xlsx");
  expect(await run(setCells, "prices.xlsx c.json")).not.toHaveProperty("openElsewhere");
  for (const mark of [".~lock.prices.xlsx#", "~$prices.xlsx", "~$ices.xlsx"]) {
    writeFileSync(at(mark), "");
    expect(await run(setCells, "prices.xlsx c.json")).toHaveProperty("openElsewhere");
    rmSync(at(mark));
  }
});

test("a code stays the number that its column shows with zeros, so that it is found among the others", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRows([["Code"], [12], [13]]);
  workbook
    .getWorksheet("S")
    ?.getColumn(1)
    .eachCell((cell) => {
      cell.numFmt = "0000";
    });
  const { run, sheet } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": { A3: [["0014"], ["0015"], ["15"], ["B-0016"], [""]] },
  });
  await run(setCells, "a.xlsx c.json b.xlsx");
  const made = await sheet("b.xlsx");
  expect([3, 4, 5, 6, 7].map((row) => made?.getCell(row, 1).value)).toEqual([14, 15, "15", "B-0016", null]);
});

test("a new column gets the look and width of the one that is named, its own number format, and room for its sums", async () => {
  const columns = ["text", "integer", "date"].map((format) => ({ header: format, format, width: 20 }));
  const plain = new ExcelJS.Workbook();
  plain.addWorksheet("S").addRows([["Cash"], [38_000]]);
  const { run, sheet } = desk({
    "a.json": { sheets: [{ name: "S", columns, rows: [["Tea", 3, "2026-03-15"]] }] },
    "plain.xlsx": new Uint8Array(await plain.xlsx.writeBuffer()),
    "sum.json": {
      A3: 1,
      C1: [
        ["Week", "Takings", "No"],
        ["23 to 30 November", "=SUM(A2:A2)", 7],
      ],
    },
    "c.json": {
      "S!E": { like: "A", format: "date" },
      D1: [["Sum"], ["=B2*1.5"]],
      D: { like: "B", format: "decimal" },
      E1: [["Due"], ["2026-04-01"]],
    },
    "none.json": { D1: "Sum", "S!E": { like: "B" } },
  });
  await run(makeWorkbook, "a.json a.xlsx");
  expect(await run(setCells, "a.xlsx none.json b.xlsx")).toMatchObject({ error: "NO_SUCH_COLUMN" });
  await run(setCells, "a.xlsx c.json b.xlsx");
  const made = await sheet("b.xlsx");
  const [header, figure] = ["B1", "B2"].map((name) => made?.getCell(name).style);
  expect(made?.getCell("D1").style).toEqual(header);
  expect(made?.getCell("D2").style).toEqual({ ...figure, numFmt: "#,##0.00" });
  expect(made?.getCell("E2")).toMatchObject({ value: new Date("2026-04-01"), numFmt: "yyyy-mm-dd" });
  expect([4, 5].map((column) => made?.getColumn(column).width)).toEqual([20, 20]);
  await run(setCells, "plain.xlsx sum.json");
  const summed = await sheet("plain.xlsx");
  const widths = [1, 3, 4, 5].map((column) => summed?.getColumn(column).width);
  expect(widths).toEqual([undefined, 19, 13, undefined]);
});

test("a new column has its number format also beside a column that is still empty, and so has a single cell", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRows([["Mark", "Total"], [80]]);
  const { run, sheet } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": {
      C1: [["Scaled"], ["=A2/3"]],
      C: { like: "B", format: "0.0" },
      E1: [["Passed", { value: "=A2/100", format: "percent" }]],
    },
  });
  await run(setCells, "a.xlsx c.json b.xlsx");
  const made = await sheet("b.xlsx");
  expect(["C2", "E1", "F1"].map((name) => made?.getCell(name).numFmt)).toEqual(["0.0", undefined, "0.0%"]);
});

test("a printed sheet is headed by its title or the file's name, and a note that hardly fits needs no second line", async () => {
  const columns = [{ header: "Note", width: 36 }];
  const rows = [["Sheet only says yes: I took 18.50 pounds"], ["Paid"]];
  const sheets = [
    { name: "A", columns, rows },
    { name: "B", columns, rows, title: "2027 Q & A", lines: 2 },
  ];
  const { run, sheet } = desk({ "a.json": { sheets } });
  await run(makeWorkbook, "a.json paid.xlsx");
  const [first, second] = [await sheet("paid.xlsx", "A"), await sheet("paid.xlsx", "B")];
  const headers = [first, second].map((one) => one?.headerFooter.oddHeader);
  expect(headers).toEqual(['&C&12&"Arial,Bold"paid', '&C&12&"Arial,Bold"2027 Q && A']);
  const heights = [first, second].map((one) => [2, 3].map((row) => one?.getRow(row).height));
  expect(heights).toEqual([
    [19, 19],
    [34, 34],
  ]);
});

test("a row has room for its wrapped text, a row of averages is called so, and a missing mark stands below the others", async () => {
  const mark = { header: "分", format: "integer", total: "average" };
  const columns = [{ header: "评语" }, mark, { header: "跑步" }, { header: "教室" }];
  const rows = [
    ["好", 90, 12.5, "礼堂"],
    ["字".repeat(60), 80, 13, 204],
    ["一\n二\n三", "缺考", "免考", "操场"],
  ];
  const { run, sheet } = desk({ "a.json": { sheets: [{ name: "S", columns, rows }] } });
  await run(makeWorkbook, "a.json a.xlsx");
  const made = await sheet("a.xlsx");
  const [one = 0, ...more] = [2, 3, 4].map((row) => made?.getRow(row).height ?? 0);
  expect(Math.min(...more)).toBeGreaterThan(2 * one);
  expect(made?.getCell("A4").alignment.wrapText).toBe(true);
  expect(made?.getCell("A5").value).toBe("平均");
  const sides = ["B4", "C4", "D4"].map((cell) => made?.getCell(cell).alignment.horizontal);
  expect(sides).toEqual(["right", "right", "left"]);
});

test("a table's column that is named like a cell stays itself where a formula goes on", () => {
  const formula = "SUM(Sales[[#This Row],[Q1]:[Q3]])+B2*[@Q1]+'[1]Plan'!$C2&\"B2\"";
  expect(shiftedFormula(formula, 0, 1)).toBe(formula.replace("+B2", "+B3").replace("$C2", "$C3"));
});

test("values go into a workbook that keeps its formats, formulas and charts", async () => {
  const workbook = new ExcelJS.Workbook();
  const rows = [1, 2, 3].map((day) => [
    new Date(Date.UTC(2026, 0, day)),
    day,
    { formula: `B${day + 1}*2`, result: 0 },
  ]);
  const kpi = workbook.addWorksheet("KPI & more");
  kpi.addRows([["Day", "Sum", "Twice"], ...rows]);
  kpi.getColumn(1).numFmt = "yyyy-mm-dd";
  kpi.getColumn(11).width = 8;
  kpi.getColumn(12).width = 12;
  kpi.getCell("E1").value = "Merged";
  kpi.getCell("J1").value = { formula: "SUM($B$2:$B$4)+SUM(H1:H4)", result: 6 };
  kpi.mergeCells("E1:F1");
  // Two formulas that Excel stores as one.
  kpi.fillFormula("D2:D4", 'IF(B2>1,"Q1",$B$2)', [0, 0, 0]);
  kpi.addConditionalFormatting({
    ref: "B1:C1 B2:B4",
    rules: [{ type: "cellIs", operator: "lessThan", formulae: [2], priority: 1, style: {} }],
  });
  for (const [row, choice] of [2, 3, 4, 6].entries())
    kpi.getCell(`B${choice}`).dataValidation = { type: "list", formulae: [row < 3 ? '"1,2"' : '"4,5"'] };
  const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  const series = [
    ["cat", "A"],
    ["val", "B"],
  ].map(([kind, column]) => `<c:${kind}><c:f>'KPI &amp; more'!$${column}$2:$${column}$4</c:f></c:${kind}>`);
  const chart = `<c:chart xmlns:c="urn:c"><c:ser>${series.join("")}</c:ser></c:chart>`;
  zip.file("xl/charts/chart1.xml", chart);
  const pivot = "xl/pivotCache/pivotCacheDefinition1.xml";
  zip.file(pivot, '<p><s><worksheetSource ref="A1:C4" sheet="KPI &amp; more"/></s></p>');
  const { run, sheet, part } = desk({
    "a.xlsx": await zip.generateAsync({ type: "uint8array" }),
    "c.json": {
      "'KPI & more'!A5": [
        ["٢٠٢٦-٠١-٠٤", 4],
        ["2026-01-05", 5],
      ],
      "KPI & more!D2": "=1<2",
      "KPI & more!H9": "<b>",
      "KPI & more!K9": [["2026-11-30", "2026-11-30"]],
    },
    "hidden.json": { "KPI & more!F1": 1 },
    "nowhere.json": { "Other!A1": 1 },
  });
  expect(await run(setCells, "a.xlsx hidden.json b.xlsx")).toMatchObject({ error: "MERGED_CELL" });
  expect(await run(setCells, "a.xlsx nowhere.json b.xlsx")).toMatchObject({ sheets: ["KPI & more"] });
  expect(await run(setCells, "a.xlsx c.json b.xlsx")).toMatchObject({
    recalcNeeded: true,
    formulasFilledDown: ["KPI & more!C5:C6", "KPI & more!D5:D6"],
    chartsGrown: 1,
    formulasEndingAbove: { "KPI & more!J1": "=SUM($B$2:$B$4)+SUM(H1:H4)" },
    pivotsRefreshedWhenExcelOpensIt: 1,
  });
  const made = await sheet("b.xlsx");
  expect(
    ["A5", "B5", "C5", "A6", "C6", "D2", "D3", "D5", "H9", "K9", "L9"].map(
      (cell) => made?.getCell(cell).value,
    ),
  ).toEqual([
    new Date("2026-01-04"),
    4,
    { formula: "B5*2" },
    new Date("2026-01-05"),
    { formula: "B6*2" },
    { formula: "1<2" },
    { formula: 'IF(B3>1,"Q1",$B$2)' },
    { formula: 'IF(B5>1,"Q1",$B$2)' },
    "<b>",
    // In a narrow column a date would show as "###".
    "2026-11-30",
    new Date("2026-11-30"),
  ]);
  expect(await part("b.xlsx", "xl/charts/chart1.xml")).toContain("$B$2:$B$6");
  // A cell has one choice at most, so the first list ends where the next one begins.
  const rules = (await part("b.xlsx", "xl/worksheets/sheet1.xml")).matchAll(
    /<(c|d)\w+ [^>]*?sqref="(\w+:[^"]+|B6)"/g,
  );
  expect(Array.from(rules, ([, , cells]) => cells).sort()).toEqual(["B1:C1 B2:B6", "B2:B5", "B6"]);
  expect(await part("b.xlsx", pivot)).toMatch(/^<p refreshOnLoad="1">.* ref="A1:C6"/);
});

test("a text among a line's figures is told, since a chart draws it as 0", async () => {
  const figures = { header: "B", format: "integer" };
  const { run } = desk({
    "w.json": {
      sheets: [
        {
          name: "S",
          columns: [{ header: "A" }, figures],
          rows: [
            ["May", 3],
            ["June", "–"],
          ],
        },
      ],
    },
    "line.json": { D1: { chart: "line", of: "A1:B3" } },
    "column.json": { D1: { chart: "column", of: "A1:B3" } },
  });
  await run(makeWorkbook, "w.json a.xlsx");
  // There it looks like a gap.
  expect(await run(setCells, "a.xlsx column.json b.xlsx")).not.toHaveProperty("drawnAsZero");
  expect(await run(setCells, "a.xlsx line.json c.xlsx")).toMatchObject({
    drawnAsZero: expect.stringContaining("as 0: S!B3."),
  });
});

test("a chart is drawn of a table's columns, or of its rows where it is wide, beside those that are there", async () => {
  const table = {
    name: "Q & A",
    columns: ["Team", "Jan", "Feb", "Mar"].map((header) => ({ header, format: "integer" })),
    rows: [
      ["IT", 9, -2, 9],
      ["HR", 10, 5, "=B3-20"],
    ],
  };
  const { run, part } = desk({
    "w.json": { sheets: [table] },
    "c.json": {
      F2: { chart: "column", of: "A1:D3", title: "Cost < plan" },
      F20: { chart: "pie", of: "A1:A3,C1:C3" },
    },
    "again.json": {
      F40: { chart: "bar", of: "A1:B3" },
      F60: { chart: "bar", of: "A1:A3,D1:D3" },
      F80: { chart: "line", of: "A1:B3" },
    },
    "wrong.json": { F2: { chart: "line", of: "A1:A3" } },
    "title.json": { Cost: "Spent" },
  });
  await run(makeWorkbook, "w.json a.xlsx");
  expect(await run(setCells, "a.xlsx wrong.json")).toMatchObject({ error: "NO_SUCH_CELLS" });
  expect(await run(setCells, "a.xlsx c.json")).toMatchObject({ chartsAdded: 2 });
  // On an upright page both would be small. Excel refuses a sheet in which the drawing stands elsewhere.
  expect(await part("a.xlsx", "xl/worksheets/sheet1.xml")).toMatch(
    /orientation="landscape".*<\/headerFooter><drawing [^>]*><\/worksheet>$/,
  );
  await run(setCells, "a.xlsx again.json");
  await run(replaceText, "a.xlsx title.json b.xlsx");
  expect(await part("b.xlsx", "xl/charts/chart1.xml")).toContain("Spent &lt; plan");
  const references = async (number: number) =>
    [
      ...(await part("a.xlsx", `xl/charts/chart${number}.xml`)).matchAll(/<c:f>'Q &amp; A'!(.*?)<\/c:f>/g),
    ].map(([, cells]) => cells);
  // Only Excel looks at the cells for it.
  expect(await part("a.xlsx", "xl/charts/chart1.xml")).toContain('formatCode="#,##0" sourceLinked="1"');
  expect(await references(1)).toEqual(["$A$2", "$B$1:$D$1", "$B$2:$D$2", "$A$3", "$B$1:$D$1", "$B$3:$D$3"]);
  expect(await references(2)).toEqual(["$C$1", "$A$2:$A$3", "$C$2:$C$3"]);
  expect((await part("a.xlsx", "xl/drawings/drawing1.xml")).match(/r:id="rId\d"/g)).toHaveLength(5);
  expect(await part("a.xlsx", "xl/charts/chart5.xml")).toContain('<c:smooth val="0"/></c:ser>');
  // Elsewhere bars may lie below zero, also those of a formula that is not computed yet.
  const isFromZero = async (number: number) =>
    (await part("a.xlsx", `xl/charts/chart${number}.xml`)).includes('<c:min val="0"/>');
  expect(await Promise.all([1, 3, 4].map(isFromZero))).toEqual([false, true, false]);
});

test.each([
  ["a month's figures", { E2: 8, E3: 4 }, "$E"],
  ["those of two months, one of them missing", { E2: [[8, 9]], E3: 4 }, "$F"],
  ["a month's sums of another sheet", { E2: "=SUM(Other!B2:B9)", E3: "=SUM(Other!C2:C9)" }, "$E"],
  ["a change since the last month", { E2: "=D2-C2", E3: "=D3-C3" }, "$D"],
  ["notes", { E2: "late", E3: "closed" }, "$D"],
  ["dates", { E2: "2026-05-04", E3: "2026-05-05" }, "$D"],
])("a chart whose next headings stand there already grows by figures: %s", async (_, cells, end) => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Year").addRows([
    ["Region", "Jan", "Feb", "Mar", "Apr", "May", "Jun"],
    ["North", 5, 6, 7],
    ["South", 1, 2, 3],
  ]);
  const { run, part } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "charts.json": { A9: { chart: "line", of: "A1:D3" } },
    "c.json": cells,
  });
  await run(setCells, "w.xlsx charts.json");
  await run(setCells, "w.xlsx c.json");
  const ends = (await part("w.xlsx", "xl/charts/chart1.xml")).match(/(?<=\$B\$\d:)\$[A-Z]/g);
  expect(new Set(ends)).toEqual(new Set([end]));
});

test.each([
  ["months above the shops", ["1月", "2月", "3月"], ["锦里店", "玉林店", "犀浦店", "科华店"], {}, "row"],
  ["months beside the shops", ["Ann", "Bo", "Cy"], ["Dec 2025", "Jan."], {}, "column"],
  ["years above the shops", [2025, 2026], ["North", "South", "West"], {}, "row"],
  ["a single year's figures", [2026], ["North", "South"], {}, "column"],
  ["no times: the longer side", ["Ann", "Bo", "Cy"], ["Tea", "Milk"], {}, "row"],
  ["no times, but a wish", ["Ann", "Bo", "Cy"], ["Tea", "Milk"], { labels: "column" }, "column"],
])("a line runs through times, whichever side is longer: %s", async (_, above, beside, wish, side) => {
  const workbook = new ExcelJS.Workbook();
  workbook
    .addWorksheet("S")
    .addRows([["", ...above], ...beside.map((name) => [name, ...above.map(() => 5)])]);
  const end = "ABCD"[above.length];
  const { run, part } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": { A9: { chart: "line", of: `A1:${end}${beside.length + 1}`, ...wish } },
  });
  await run(setCells, "w.xlsx c.json");
  const [, labels] = /<c:cat>.*?!([^<]*)/.exec(await part("w.xlsx", "xl/charts/chart1.xml")) ?? [];
  expect(labels).toBe(side === "row" ? `$B$1:$${end}$1` : `$A$2:$A$${beside.length + 1}`);
});

test.each([
  ["half a year, then a quarter", ["2025-03-15", "2025-09-10", "2026-03-20", "2026-06-20"], "3 months"],
  ["years, the newest first", ["2026-12-31", "2025-12-31", "2023-12-31"], "1 years"],
  ["ends of months", ["2026-01-31", "2026-02-28", "2026-03-31"], null],
  ["a day twice", ["2026-01-05", "2026-01-05", "2026-03-31"], null],
  ["names", ["Ann", "Bo", "Cy"], null],
])("the points of a line stand as far apart as their days: %s", async (_, labels, step) => {
  const rows = labels.map((label, index) => [label, 90 + index]);
  const columns = [{ header: "Day", format: "date" }, { header: "cm" }];
  const { run, part } = desk({
    "w.json": { sheets: [{ name: "S", columns, rows }] },
    "c.json": { D1: { chart: "line", of: `A1:B${labels.length + 1}`, min: 80, max: 100 } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  await run(setCells, "w.xlsx c.json");
  const xml = await part("w.xlsx", "xl/charts/chart1.xml");
  const [, count, unit] = /<c:majorUnit val="(\d+)"\/><c:majorTimeUnit val="(\w+)"/.exec(xml) ?? [];
  expect(count ? `${count} ${unit}` : null).toBe(step);
  expect(xml.includes("<c:dateAx>")).toBe(step !== null);
  expect(xml).toContain('<c:max val="100"/><c:min val="80"/>');
});

test("a filter that is on is named when rows among its own change, since its sum counts what shows", async () => {
  const workbook = new ExcelJS.Workbook();
  const orders = workbook.addWorksheet("Orders");
  const rows = [
    ["Sum", "State"],
    [5, "open"],
    [7, "paid"],
  ];
  orders.addRows([...rows, [{ formula: "SUBTOTAL(109,A2:A3)" }]]);
  orders.getRow(3).hidden = true;
  orders.autoFilter = "A1:B3";
  const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  const sheet = (await zip.file("xl/worksheets/sheet1.xml")?.async("string")) ?? "";
  const filter = '<filterColumn colId="1"><filters><filter val="open"/></filters></filterColumn>';
  zip.file("xl/worksheets/sheet1.xml", sheet.replace(/(<autoFilter [^>]*)\/>/, `$1>${filter}</autoFilter>`));
  const { run, part } = desk({
    "off.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "on.xlsx": await zip.generateAsync({ type: "uint8array" }),
    "new.json": { A4: { insert: [[9, "paid"]] } },
    "other.json": { A2: 6, D2: 1 },
    "beside.json": { C1: [["Note"], ["late"]] },
  });
  expect(await run(setCells, "on.xlsx new.json a.xlsx")).toMatchObject({
    filtersToApplyAgain: ["Orders!A1:B4"],
  });
  expect(await run(setCells, "on.xlsx other.json b.xlsx")).not.toHaveProperty("filtersToApplyAgain");
  expect(await run(setCells, "off.xlsx new.json c.xlsx")).not.toHaveProperty("filtersToApplyAgain");
  // A new column gets the filter's button.
  await run(setCells, "on.xlsx beside.json d.xlsx");
  expect(await part("d.xlsx", "xl/worksheets/sheet1.xml")).toContain('<autoFilter ref="A1:C3"');
});

test("a chart of the months' totals grows with the months, and none takes in a line that it left out", async () => {
  const workbook = new ExcelJS.Workbook();
  const months = ["Jan", "Feb", "Mar", "Apr"].map((month, index) => [
    ...[month, ...(index < 3 ? [4, 2, 9] : [null, null, null])],
    { formula: `SUM(B${index + 2}:D${index + 2})` },
    { formula: `N(F${index + 1})+E${index + 2}` },
  ]);
  workbook.addWorksheet("Year").addRows([["", "Rent", "Power", "Post", "Sum", "Year to date"], ...months]);
  const { run, part } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "charts.json": {
      G1: { chart: "line", of: "A1:C4" },
      G20: { chart: "column", of: "A1:A4,E1:E4" },
      G40: { chart: "line", of: "A1:A4,F1:F4" },
    },
    "c.json": { B5: [[5, 3, 8]] },
  });
  await run(setCells, "w.xlsx charts.json");
  expect(await run(setCells, "w.xlsx c.json")).toMatchObject({ chartsGrown: 3 });
  const values = async (number: number) =>
    (await part("w.xlsx", `xl/charts/chart${number}.xml`)).match(/(?<=!)\$[B-F]\$2:[$\w]+/g);
  expect(await values(1)).toEqual(["$B$2:$B$5", "$C$2:$C$5"]);
  expect(await values(2)).toEqual(["$E$2:$E$5"]);
  expect(await values(3)).toEqual(["$F$2:$F$5"]);
});

test("a workbook takes new values whose chart shows a sheet that is gone, or another file's", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRows([
    ["", "Jan", "Feb"],
    ["North", 5, 6],
    ["South", 1, 2],
  ]);
  const { run, at, part } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "chart.json": { A9: { chart: "column", of: "A1:C3" } },
    "c.json": { A4: "West" },
  });
  await run(setCells, "w.xlsx chart.json");
  for (const sheet of ["#REF", "'[1]S'"]) {
    const zip = await JSZip.loadAsync(readFileSync(at("w.xlsx")));
    const chart = await part("w.xlsx", "xl/charts/chart1.xml");
    zip.file("xl/charts/chart1.xml", chart.replaceAll("'S'!", `${sheet}!`));
    writeFileSync(at("x.xlsx"), await zip.generateAsync({ type: "uint8array" }));
    expect(await run(setCells, "x.xlsx c.json")).toMatchObject({ ok: true });
  }
});

test("a chart has colours of its own in a workbook without a theme, as LibreOffice saves it", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRows([
    ["Week", "Cash", "Card"],
    ["1", 5, 6],
    ["2", 7, 8],
  ]);
  const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  zip.remove("xl/theme/theme1.xml");
  const { run, part } = desk({
    "a.xlsx": await zip.generateAsync({ type: "uint8array" }),
    "c.json": {
      F1: { chart: "column", of: "A1:C3" },
      F20: { chart: "line", of: "A1:C3" },
      F40: { chart: "pie", of: "A1:C3" },
    },
  });
  await run(setCells, "a.xlsx c.json");
  const coloured = /<c:spPr>(?:<a:ln [^>]*>)?<a:solidFill><a:srgbClr val="(\w+)"/g;
  for (const number of [1, 2, 3]) {
    const series = (await part("a.xlsx", `xl/charts/chart${number}.xml`)).split("<c:cat>").slice(0, -1);
    const colours = series.join("").matchAll(coloured);
    expect(new Set([...colours].map(([, colour]) => colour)).size).toBe(2);
  }
});

test.skipIf(process.platform === "win32")(
  "a workbook that somebody saves while it is computed keeps what they saved",
  async () => {
    const { run, at } = desk({
      "w.json": { sheets: [{ name: "S", columns: [{ header: "A" }], rows: [["=1+1"]] }] },
      soffice:
        '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.xlsx" && echo theirs > "$(dirname "$0")/a.xlsm"',
    });
    chmodSync(at("soffice"), 0o755);
    await run(makeWorkbook, "w.json a.xlsx");
    renameSync(at("a.xlsx"), at("a.xlsm"));
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    const { stdout } = await runCommand(recalculate, { cwd: at(""), args: ["a.xlsm"], env });
    expect(JSON.parse(stdout)).toMatchObject({ ok: false, error: "CHANGED_MEANWHILE" });
    expect(readFileSync(at("a.xlsm"), "utf8")).toBe("theirs\n");
  },
);

test("of several changes to a workbook at one moment, just those are in it that were reported as saved", async () => {
  const names = ["B1", "C1", "D1", "E1", "F1", "G1"];
  const { run, at, sheet } = desk({
    "w.json": { sheets: [{ name: "S", columns: [{ header: "A" }], rows: [[1]] }] },
    ...Object.fromEntries(names.map((name) => [`${name}.json`, { [name]: name }])),
  });
  await run(makeWorkbook, "w.json a.xlsx");
  // As a run leaves it that was killed while it saved.
  const lock = lockOf(at("a.xlsx"));
  writeFileSync(lock, "");
  utimesSync(lock, 0, 0);
  const seen: (string | null)[] = [];
  const watcher = watch(at(""), (_event, name) => void seen.push(name));
  const answers = await Promise.all(names.map((name) => run(setCells, `a.xlsx ${name}.json`)));
  watcher.close();
  const saved = names.filter((_, index) => answers[index].ok);
  expect(saved.length).toBeGreaterThan(0);
  const written = await sheet("a.xlsx");
  expect(names.filter((name) => written?.getCell(name).value === name)).toEqual(saved);
  expect(readdirSync(at("")).filter((name) => name.includes(".part"))).toEqual([]);
  // The user's folder is watched, and one there would count as a file of theirs.
  expect(seen).toContain("a.xlsx");
  expect(seen.filter((name) => name?.includes("lock"))).toEqual([]);
  expect(existsSync(lock)).toBe(false);
});

test.skipIf(process.platform === "win32")(
  "a time that a library wrote back a trace too small is set right in the file and in print, and other figures stay",
  async () => {
    const { run, at, part } = desk({
      soffice:
        '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.pdf" && cp "$(dirname "$0")/a.xlsx" "$6/document.xlsx"',
    });
    chmodSync(at("soffice"), 0o755);
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    const [minute, day, stored, stopped] = [13 * 60 + 52, 46_356, 0.577777777776646, 0.00014236111];
    const workbook = new ExcelJS.Workbook();
    const sheet = workbook.addWorksheet("S");
    const cells = [
      [stored, "h:mm", minute / 1440],
      [day + 0.577777775, "yyyy-mm-dd hh:mm", (day * 1440 + minute) / 1440],
      [stopped, "mm:ss.0", stopped],
      [stored, "0.00", stored],
    ] as const;
    for (const [value, format] of cells) sheet.addRow([value]).getCell(1).numFmt = format;
    const valuesIn = async (name: string) =>
      [...(await part(name, "xl/worksheets/sheet1.xml")).matchAll(/<v>([^<]*)/g)].map(([, one]) =>
        Number(one),
      );
    const meant = cells.map(([, , value]) => value);
    await workbook.xlsx.writeFile(at("a.xlsx"));
    const formats = { from: ".xlsx", to: ".pdf" };
    writeFileSync(at("print.xlsx"), await convertWithLibreOffice(readFileSync(at("a.xlsx")), formats, env));
    expect(await valuesIn("print.xlsx")).toEqual(meant);
    expect(await run(recalculate, "a.xlsx", env)).toMatchObject({ ok: true, formulas: 0 });
    expect(await valuesIn("a.xlsx")).toEqual(meant);
    sheet.addRow([{ formula: "A1", result: stored }]).getCell(1).numFmt = "h:mm";
    await workbook.xlsx.writeFile(at("a.xlsx"));
    expect(await run(recalculate, "a.xlsx", env)).toMatchObject({ ok: true, formulas: 1 });
    expect(await valuesIn("a.xlsx")).toEqual([...meant, minute / 1440]);
  },
);

test.skipIf(process.platform === "win32")(
  "of long lists of cells to mend the first are named, and how many there are",
  async () => {
    const { run, at } = desk({ soffice: '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.xlsx"' });
    chmodSync(at("soffice"), 0o755);
    const workbook = new ExcelJS.Workbook();
    const sheet = workbook.addWorksheet("S");
    for (let row = 1; row <= 180; row += 1)
      sheet.addRow([row % 3 ? `${row}.5` : row, row % 3 ? "C 17 " : "C 17"]);
    sheet.getCell("D1").value = { formula: "SUM(A1:A180)" };
    sheet.getCell("D2").value = { formula: 'COUNTIF(B1:B180,"C 17")' };
    await workbook.xlsx.writeFile(at("a.xlsx"));
    const answer = await run(recalculate, "a.xlsx", { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") });
    const [figures, texts] = [answer.figuresAsText, answer.textsThatLookAlike.cells];
    expect([figures.length, figures[0], figures.at(-1)]).toEqual([
      51,
      "S!A1",
      "and 70 more: 120 cells in all",
    ]);
    expect([texts.length, texts[0], texts.at(-1)]).toEqual([51, "S!B1:B2", "and 10 more: 120 cells in all"]);
  },
);

test.skipIf(process.platform === "win32").each([
  ["_xlfn.XLOOKUP", "_xlfn.xlookup"],
  ["CUBEVALUE", "cubevalue"],
])(
  "what builds on %s, which LibreOffice lacks, is left to Excel, and all else gets its result",
  async (name, unknown) => {
    const book = async (lookup: string, result?: number) => {
      const workbook = new ExcelJS.Workbook();
      workbook.modified = new Date("2020-02-02");
      const [sales, other] = ["Sales", "Other"].map((name) => workbook.addWorksheet(name));
      const cell = (formula: string, value = result) => [{ formula, result: value }];
      const hidden = ["IFERROR(A1,0)", 'INDIRECT("A1")', "Late+1", "SUM(A6:A9)+A8"];
      sales?.addRows([cell(lookup), ...hidden.map((one) => cell(one)), [5], cell("A6*2"), cell("A7+A3")]);
      other?.addRows([cell("SUM(Sales!A:A)"), cell("Sales!A7"), cell('"A1"&SUM(Sales!$A$6:$A$7)')]);
      workbook.definedNames.add("Sales!$A$2", "Late");
      return new Uint8Array(await workbook.xlsx.writeBuffer());
    };
    const { at, part, sheet } = desk({
      "a.xlsx": await book(`${name}(5,A6:A6,A6:A6)`),
      "computed.xlsx": await book(`${unknown}(5,A6:A6,A6:A6)`, 10),
      soffice: '#!/bin/sh\nmkdir -p "$6" && cp "$(dirname "$0")/computed.xlsx" "$6/document.xlsx"',
    });
    chmodSync(at("soffice"), 0o755);
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    const { stdout } = await runCommand(recalculate, { cwd: at(""), args: ["a.xlsx"], env });
    expect(JSON.parse(stdout)).toMatchObject({
      ok: true,
      leftToExcel: ["Sales!A1:A5", "Sales!A8", "Other!A1"],
    });
    const results = async (name: string) =>
      (await sheet("a.xlsx", name))
        ?.getColumn(1)
        .values.flatMap((value) => (value as ExcelJS.CellFormulaValue).result ?? []);
    expect(await results("Sales")).toEqual([10]);
    expect(await results("Other")).toEqual([10, 10]);
    // Else ages and days overdue would still be told as those of that day.
    expect(await part("a.xlsx", "docProps/core.xml")).not.toContain("2020-02-02T");
  },
);

test.skipIf(process.platform === "win32")(
  "an error is to be mended when a change brought it, and stays when it was there or is asked for",
  async () => {
    const book = async (...results: (ExcelJS.CellErrorValue | number | undefined)[]) => {
      const workbook = new ExcelJS.Workbook();
      const formulas = ["IF(B1>0,B1,NA())", 'MATCH("x",B1:B9,0)', "B1*2"];
      const cells = formulas.map((formula, row) => ({ formula, result: results[row] }) as ExcelJS.CellValue);
      workbook.addWorksheet("S").addRows(cells.map((cell) => [cell]));
      return new Uint8Array(await workbook.xlsx.writeBuffer());
    };
    const error: ExcelJS.CellErrorValue = { error: "#N/A" };
    const { at, run } = desk({
      "a.xlsx": await book(3, error, 6),
      "c.json": { B1: "none" },
      "computed.xlsx": await book(error, error, error),
      soffice: '#!/bin/sh\nmkdir -p "$6" && cp "$(dirname "$0")/computed.xlsx" "$6/document.xlsx"',
    });
    chmodSync(at("soffice"), 0o755);
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    await run(setCells, "a.xlsx c.json");
    const kept = ["S!A1", "S!A2"].map((cell) => ({ cell, value: "#N/A" }));
    // The second time it is no old one either.
    for (let times = 0; times < 2; times += 1)
      expect(await run(recalculate, "a.xlsx", env)).toMatchObject({
        error: "FORMULA_ERRORS",
        errors: [{ cell: "S!A3", value: "#N/A" }],
        errorsKept: kept,
      });
    writeFileSync(at("computed.xlsx"), await book(error, error, 6));
    expect(await run(recalculate, "a.xlsx", env)).toMatchObject({ ok: true, errorsKept: kept });
  },
);

test("the guide's way to read a CSV file keeps codes and line ends, and refuses a wrong encoding", () => {
  const guide = path.resolve("resources/skills-catalog/tovix-excel-data-analysis/SKILL.md");
  const [, program = ""] = /```js \S*rows\.cjs\n(.*?)```/s.exec(readFileSync(guide, "utf8")) ?? [];
  const content = Buffer.from('00259;M\xfcller;"a\nb"\r\n1E05;;1.234,56-\r\n', "latin1");
  const { at } = desk({ "rows.cjs": program, "a.csv": content });
  const read = (encoding: string) => {
    const rows = `require(${JSON.stringify(at("rows.cjs"))}).rowsOf(${JSON.stringify(at("a.csv"))}, "${encoding}", { delimiter: ";" })`;
    const script = `(async () => { const all = []; for await (const row of ${rows}) all.push(row); return all; })()`;
    const args = [
      "-e",
      `${script}.catch(({ code }) => code).then((all) => console.log(JSON.stringify(all)))`,
    ];
    const env = { ...process.env, NODE_PATH: path.resolve("node_modules") };
    return JSON.parse(execFileSync(process.execPath, args, { env, encoding: "utf8" }));
  };
  expect(read("windows-1252")).toEqual([
    ["00259", "Müller", "a\nb"],
    ["1E05", "", "1.234,56-"],
  ]);
  expect(read("utf-8")).toBe("ERR_ENCODING_INVALID_ENCODED_DATA");
});

test("figures and words that a sum passes over are found, but no numbers of things", async () => {
  const workbook = new ExcelJS.Workbook();
  const debts = workbook.addWorksheet("Debts");
  debts.addRows([
    ["Code", "Sum", "2026"],
    ["0101", 20, 5],
    [7, "٤٥٠", "6"],
    ["12", "1,200"],
    ["13", "paid"],
    ["14", "€ 62.5"],
    ["15", "62.5 %"],
  ]);
  debts.getCell("B9").value = { formula: "SUM(B2:B7)" };
  const codes = [["11"], ["12"], [{ formula: 'MATCH("12",A1:A2,0)' }], [{ formula: "SUM(Debts!$C:$C)" }]];
  workbook.addWorksheet("Codes").addRows(codes);
  const marks = workbook.addWorksheet("Marks");
  marks.addRows([
    ["Name", "Mark"],
    ["Ann", 71],
    ["Bo", "78分"],
    ["Li", "absent"],
    ["5", "60"],
  ]);
  marks.fillFormula("C2:C4", 'IF(ISNUMBER(B2),B2*2,"absent")', []);
  const november = [
    ["Nr.", "Nov"],
    ["17", "12.450,00"],
    ["18", "1.720"],
  ];
  workbook
    .addWorksheet("Nov")
    .addRows([...november, [{ formula: "COUNTA(A2:A3)" }, { formula: "SUM(B2:B3)" }]]);
  workbook
    .addWorksheet("Shop")
    .addRows([
      ["Sales 2026"],
      ["Till 1", "Till 2", "Note"],
      ["450 ج.م", 7, "no. 5", { formula: "SUM(A3:B3)" }],
      [100, "٤٥٠ جنيه", "closed", { formula: "SUM(A4:B4)" }],
      ["ر.س 60", "about 70 or 80", 3, { formula: "SUM(A5:B5)" }],
      ["none", { formula: "SUM(A:A)" }],
    ]);
  workbook.addWorksheet("Homes").addRows([
    ["Area", "Homes", "Gate"],
    ["West", 420, 7, { formula: "SUMIFS(B:B,A:A,A2)" }, { formula: 'A2&" "&C2' }],
    ["West", "约30户", "7-9", { formula: "SUMIFS(B:B,A:A,A3)" }, { formula: 'A3&" "&C3' }],
    ["East", "150-160", "12-14", { formula: "SUMIFS(B:B,A:A,A4)" }, { formula: 'A4&" "&C4' }],
  ]);
  workbook
    .addWorksheet("Files")
    .addRows([["件数"], ["十二"], [64], ["约30件"], ["—"], [" "], [{ formula: "SUM(A2:A6)" }]]);
  const quiz = workbook.addWorksheet("Quiz", { views: [{ state: "frozen", ySplit: 2 }] });
  quiz.addRows([["周测"], ["11题", "12题"], ["5分", "4分"], [6, 3, { formula: "AVERAGE(A:A)" }]]);
  const file = await OfficePackage.open(new Uint8Array(await workbook.xlsx.writeBuffer()), "a.xlsx");
  const { figures, words } = await textsPassedOver(file);
  expect(words).toEqual([
    { cell: "Debts!B5", text: "paid" },
    { cell: "Shop!A6", text: "none" },
    { cell: "Files!A2", text: "十二" },
  ]);
  expect(figures).toEqual([
    ...["Debts!B3", "Debts!B4", "Debts!B6", "Debts!B7"],
    ...["Debts!C3", "Marks!B3", "Nov!B2", "Nov!B3"],
    ...["Shop!A3", "Shop!A5", "Shop!B4", "Shop!B5", "Homes!B3", "Homes!B4", "Files!A4", "Quiz!A3"],
  ]);
});

test.each([
  // Whoever typed the list wrote some of its dates as text.
  [
    "at the top",
    'SUMIFS(B2:B5,A2:A5,">="&DATE(2026,1,1))',
    ["5.1.2026", "7.1.2026", 46030, 46031],
    ["S!A2", "S!A3"],
  ],
  [
    "in all rows",
    'SUMIF(A2:A5,"<"&DATE(2026,1,9),B2:B5)',
    Array(4).fill("5.1.2026"),
    ["S!A2", "S!A3", "S!A4", "S!A5"],
  ],
  ["in whole columns", 'SUMIFS(B:B,A:A,">="&DATE(2026,1,1))', ["5.1.2026", 46029, 46030, 46031], ["S!A2"]],
  ["one day's", "COUNTIF(A2:A5,46029)", ["5.1.2026", 46029, 46030, 46031], ["S!A2"]],
  ["in an array", "SUMPRODUCT((A2:A5>=46029)*B2:B5)", ["5.1.2026", 46029, 46030, 46031], ["S!A2"]],
  ["none, with the header", 'SUMIFS(B1:B5,A1:A5,"<>"&46029)', [46028, 46029, 46030, 46031], []],
  ["none, but names", 'SUMIFS(B2:B5,A2:A5,"Till 1")', ["Till 1", "Till 2", "Till 1", "Till 2"], []],
  ["none, but lines with a letter", "SUMIFS(B2:B5,A2:A5,14)", [14, "N3", 15, "N3"], []],
])("dates as text that a formula passes over are found %s", async (_where, formula, dates, expected) => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("S");
  sheet.addRows([["Day (2026)", "Sum"], ...dates.map((date) => [date, 100])]);
  sheet.getCell("D1").value = { formula };
  const file = await OfficePackage.open(new Uint8Array(await workbook.xlsx.writeBuffer()), "a.xlsx");
  expect(await textsPassedOver(file)).toEqual({ figures: expected, words: [] });
});

test("pieces of a text that differ in their typeface only become one text", async () => {
  const workbook = new ExcelJS.Workbook();
  const pieces = (bold: boolean) => ({
    richText: [
      { font: { name: "Arial" }, text: "4" },
      { font: { name: "SimSun", ...(bold && { bold }) }, text: "个" },
    ],
  });
  workbook.addWorksheet("S").addRow([pieces(false), pieces(true)]);
  const file = await OfficePackage.open(new Uint8Array(await workbook.xlsx.writeBuffer()), "a.xlsx");
  await joinPieces(file);
  const { sheet } = desk({ "a.xlsx": await file.save() });
  const { values } = (await sheet("a.xlsx"))?.getRow(1) ?? {};
  expect(values).toEqual([undefined, "4个", { richText: [expect.anything(), expect.anything()] }]);
});

test("a slide that is too full, or shows a formula's source, is named", async () => {
  const bullets = [["$5 or $6"], Array(30).fill("point"), ["$\\frac{a}{b}$"]];
  const { run } = desk({ "a.json": { slides: bullets.map((points) => ({ title: "T", bullets: points })) } });
  expect(await run(makePresentation, "a.json a.pptx")).toMatchObject({
    slides: 3,
    warnings: [expect.stringContaining("Slide 2"), expect.stringContaining("Slide 3 shows $\\frac{a}{b}$")],
  });
});

describe("a template", () => {
  const items = [
    { name: "Tea", amount: 1 },
    { name: "Milk\nfresh", amount: 2 },
  ];

  test("is filled across runs, in its header, and with a row for each item", async () => {
    const data = `{ "customer": { "name": "A & {{total}}" }, "items": ${JSON.stringify(items)}, "total": 3.50 }`;
    const { run, part } = desk({ "t.docx": await sampleTemplate(), "d.json": data, "half.json": { items } });
    expect((await run(fillTemplate, "t.docx")).places).toEqual([
      "customer.name",
      "total",
      "items.name",
      "items.amount",
    ]);
    expect(await run(fillTemplate, "t.docx half.json o.docx")).toMatchObject({
      missing: ["customer.name", "total"],
    });
    await run(fillTemplate, "t.docx d.json o.docx");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toContain(
      "Dear A &amp; {{total}}, you owe 3.50.|Tea|1|Milk\nfresh|2|Total|3.50|",
    );
    expect(wordsOf(await part("o.docx", "word/header1.xml"))).toContain("For A &amp;");
  });

  test("keeps a row of a long list beside its heading and its sum, and parts the others where a page ends", async () => {
    const books = ["Tea", "Milk", "Rice", "Salt", "Rye"].map((name) => ({ name }));
    const { run, part } = desk({
      "t.md": "Please return:\n\n| Book |\n|---|\n| {{books.name}} |\n| Sum |\n\nThank you.",
      "d.json": { books },
    });
    await run(makeWordDocument, "t.md t.docx");
    await run(fillTemplate, "t.docx d.json o.docx");
    const rows = (await part("o.docx", "word/document.xml")).match(/<w:tr[ >].*?<\/w:tr>/gs) ?? [];
    const kept = rows.filter((row) => row.includes("<w:keepNext/>"));
    expect(kept.map((row) => row.replace(/<[^>]+>/g, ""))).toEqual(["Book", "Tea", "Rye"]);
  });

  test("without marks is filled in its empty cells, which have the names of their labels", async () => {
    const cell = (text: string, more = "") =>
      `<w:tc><w:tcPr>${more}</w:tcPr><w:p><w:pPr><w:rPr><w:ins/><w:b/><w:sz w:val="4"/></w:rPr></w:pPr>${text && `<w:r><w:t>${text}</w:t></w:r>`}</w:p></w:tc>`;
    const jobs = [cell("Jobs", '<w:vMerge w:val="restart"/>'), cell("", "<w:vMerge/>")];
    const rows = [
      [cell("Name"), cell(""), cell("Born"), cell("")],
      [cell("Address"), cell("", '<w:gridSpan w:val="3"/>')],
      [jobs[0], cell("From"), cell("To"), cell("Firm")],
      ...[1, 2].map(() => [jobs[1], cell(""), cell(""), cell("")]),
      [cell("Phone"), cell(""), cell("Signed"), cell("<w:sym/>")],
    ].map((cells) => `<w:tr>${cells.join("")}</w:tr>`);
    const box = `<w:p><w:r><w:t>Why (200 words)</w:t></w:r></w:p><w:p/><w:tbl><w:tr>${cell("")}</w:tr></w:tbl>`;
    const line =
      '<w:p><w:r><w:rPr><w:u w:val="single"/></w:rPr><w:t xml:space="preserve">    </w:t></w:r></w:p>';
    const written = `<w:p><w:r><w:t>Remarks:</w:t></w:r></w:p>${line}${line}`;
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:tbl>${rows.join("")}</w:tbl>${box}${written}</w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const places = ["Name", "Born", "Address", "Jobs From", "Jobs To", "Jobs Firm"];
    places.push(
      "Jobs From 2",
      "Jobs To 2",
      "Jobs Firm 2",
      "Phone",
      "Why (200 words)",
      "Remarks:",
      "Remarks: 2",
    );
    const { run, part } = desk({
      "t.docx": await zip.generateAsync({ type: "uint8array" }),
      "d.json": Object.fromEntries(places.map((place, index) => [place, index ? `${index}` : ""])),
    });
    expect((await run(fillTemplate, "t.docx")).places).toEqual(places);
    await run(fillTemplate, "t.docx d.json o.docx");
    const made = await part("o.docx", "word/document.xml");
    expect(wordsOf(made)).toBe(
      "Name||Born|1|Address|2|Jobs|From|To|Firm||3|4|5||6|7|8|Phone|9|Signed||Why (200 words)|10|Remarks:|11    |12    |",
    );
    expect(made).toContain('<w:r><w:rPr><w:b/></w:rPr><w:t xml:space="preserve">9</w:t></w:r>');
  });

  test("without marks is filled on the blank lines of its large cells, but not on those of a label", async () => {
    const row = (...cells: string[][]) =>
      new TableRow({
        children: cells.map(
          (lines) =>
            new TableCell({ children: lines.map((text) => new Paragraph({ text, run: { bold: true } })) }),
        ),
      });
    const withBreaks = (text: string, count: number) =>
      new Paragraph({ children: [new TextRun(text), ...Array(count).fill(new TextRun({ break: 1 }))] });
    const rows = [
      row(["1. Aims", "(200 words)", "", "", "2. Methods", "", "", "Date: ______", "", ""]),
      row(["Remarks", ""]),
      row(["Strengths", "", ""], ["Weaknesses", "", ""]),
      row(["Name", "", ""], [""]),
      row(["Opinion", "", ""], ["", "", "Signature"]),
      row(["First", "", "Second"], ["Third", ""]),
      new TableRow({
        children: [new TableCell({ children: [withBreaks("评语：", 3), withBreaks("Two", 1)] })],
      }),
    ];
    const places = ["1. Aims (200 words)", "2. Methods", "Date", "Remarks"];
    places.push("Strengths", "Weaknesses", "Name", "Opinion", "评语：");
    const { run, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children: [new Table({ rows })] }] })),
      "d.json": Object.fromEntries(places.map((place, index) => [place, `#${index}`])),
    });
    expect((await run(fillTemplate, "t.docx")).places).toEqual(places);
    await run(fillTemplate, "t.docx d.json o.docx");
    const made = await part("o.docx", "word/document.xml");
    expect(wordsOf(made)).toBe(
      "1. Aims|(200 words)|#0||2. Methods|#1||Date: #2|||Remarks|#3|Strengths|#4||Weaknesses|#5||Name|||#6|Opinion|||#7||Signature|First||Second|Third||评语：\n#8\n\n|Two\n|",
    );
    expect(made).toContain('<w:rPr/><w:t xml:space="preserve">#0</w:t>');
  });

  test("with an empty line below each heading takes the answers there, by either way", async () => {
    const heading = (text: string) => [new Paragraph({ heading: "Heading1", text }), new Paragraph("")];
    const spaced = ["Notes", "We met.", "", "We left."].map((text) => new Paragraph(text));
    const question = ["What did you do?", ""].map((text) => new Paragraph(text));
    const children = [...spaced, ...question, ...["Lessons", "Costs"].flatMap(heading)];
    const { run, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "d.json": { "What did you do?": "Drove.", Costs: "None" },
      "a.md": "---\nafter: Lessons\nbefore: Costs\n---\nStart early.",
      "b.md": "---\nafter: We met.\nbefore: We left.\n---\nWe ate.",
    });
    const form = await run(fillTemplate, "t.docx");
    expect([form.places, form.mayBePlaces]).toEqual([[], ["What did you do?", "Lessons", "Costs"]]);
    await run(fillTemplate, "t.docx d.json o.docx");
    await run(makeWordDocument, "a.md p.docx --template o.docx");
    expect(wordsOf(await part("p.docx", "word/document.xml"))).toBe(
      "Notes|We met.||We left.|What did you do?|Drove.|Lessons|Start early.|Costs|None|",
    );
    // Elsewhere the empty line sets paragraphs apart.
    await run(makeWordDocument, "b.md q.docx --template t.docx");
    expect(wordsOf(await part("q.docx", "word/document.xml"))).toContain("We met.||We ate.");
  });

  test("without marks gets more rows in a list that is too short, and no grey answer", async () => {
    const row = (...cells: string[]) =>
      new TableRow({
        children: cells.map(
          (text) =>
            new TableCell({
              children: [
                new Paragraph({
                  children: text
                    ? [new TextRun({ text, color: text === "enter here" ? "A6A6A6" : "1F4E79" })]
                    : [],
                }),
              ],
            }),
        ),
      });
    const tables = [
      [row("Team", "enter here")],
      [row("No.", "Date", "Sum"), row("1", "", ""), row("2", "", ""), row("All", "", "")],
      [row("Date"), row(""), row("")],
      [row("Service", "Fee"), row("", ""), row("Total", "9")],
    ].map((rows) => new Table({ rows }));
    const { run, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children: tables }] })),
      "d.json": {
        ...{ "enter here": "Sales", "1 Date": "1 May", "1 Sum": "1", "2 Date": "2 May", "2 Sum": "2" },
        ...{ "3 Date": "3 May", "4 Sum": "4", "All Date": "", "All Sum": "7" },
        ...{ Date: "a", "Date 2": "b", "Date 3": "c" },
        ...{ Service: "Call", Fee: "4", "Service 2": "Letter", "Fee 2": "5" },
      },
      "wrong.json": { "9 Date": "9 May" },
    });
    expect(await run(fillTemplate, "t.docx wrong.json o.docx")).toMatchObject({ missing: ["9 Date"] });
    await run(fillTemplate, "t.docx d.json o.docx");
    const made = await part("o.docx", "word/document.xml");
    expect(wordsOf(made)).toBe(
      "Team|Sales|No.|Date|Sum|1|1 May|1|2|2 May|2|3|3 May|4|4|All||7|Date|a|b|c|Service|Fee|Call|4|Letter|5|Total|9|",
    );
    expect(made).not.toContain("A6A6A6");
  });

  test("without marks is filled for each record in its empty cells and its wording, and keeps its labels", async () => {
    const { run, part } = desk({
      "t.md": "Dear ____, Final marks:\n\n| Name | |\n|---|---|\n| Final | |",
      "d.json": [
        { "Dear ____": "Dear Khan", Name: "Ann", Final: "82" },
        { "Dear ____": "Dear Li", Name: "Bo", Final: "" },
      ],
      "half.json": [{ Name: "Ann" }],
      "wording.json": [{ ____: "Khan" }],
      "one.json": { ____: "Khan", Name: "Ann", Final: "82" },
    });
    await run(makeWordDocument, "t.md t.docx");
    await run(fillTemplate, "t.docx d.json o.docx");
    const words = async () => wordsOf(await part("o.docx", "word/document.xml")).replace(/\|+/g, "|");
    expect(await words()).toBe(
      "Dear Khan, Final marks:|Name|Ann|Final|82|Dear Li, Final marks:|Name|Bo|Final|",
    );
    expect(await run(fillTemplate, "t.docx half.json o.docx")).toMatchObject({ missing: ["Final"] });
    await run(fillTemplate, "t.docx wording.json o.docx");
    expect(await words()).toBe("Dear Khan, Final marks:|Name|Final|");
    await run(fillTemplate, "t.docx one.json o.docx");
    expect(await words()).toBe("Dear Khan, Final marks:|Name|Ann|Final|82|");
  });

  test("without marks is filled on its typed lines, whose labels stay", async () => {
    const { run, part } = desk({
      "t.md": "Reason: ……………\n……………\nDate: ______\n\nDate ________\n\n| Name | |\n|---|---|\n| Firm | |",
      "d.json": { Reason: "Flat tyre", "Date 2": "1 May", Name: "Ann", Firm: "" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect((await run(fillTemplate, "t.docx")).places).toEqual(["Reason", "Date", "Date 2", "Name", "Firm"]);
    await run(fillTemplate, "t.docx d.json o.docx");
    const made = wordsOf(await part("o.docx", "word/document.xml")).replace(/\|+/g, "|");
    expect(made).toBe("Reason: Flat tyre\n……………\nDate: ______|Date 1 May|Name|Ann|Firm|");
  });

  test("gets an answer in place of the whole line that is typed for it, and keeps the line where there is none", async () => {
    const cases = [
      ["Date: ____/____/________", "Date: #"],
      ["born on______in Oslo", "born on # in Oslo"],
      ["Bonn, den ______ 20__", "Bonn, den #"],
      ["Beginn: __.__.20__ um __:__ Uhr", "Beginn: # um # Uhr"],
      // Word has made one sign of three dots.
      ["le …./…./…….. à Paris", "le # à Paris"],
      ["IBAN: ____ ____ ____ __", "IBAN: #"],
      ["في يوم ..../..../........ الاسم........", "في يوم # الاسم #"],
      ["日期：20__年__月__日起", "日期：#起"],
      ["自____年__月至____年__月", "自#至#"],
      ["Betrag: ______,__ €", "Betrag: # €"],
      ["11. Name ........ 12. Ort ........", "11. Name # 12. Ort #"],
      ["Place: ______\t______", "Place: #\t______"],
      ["You owe ………. Pay in cash, please.", "You owe #. Pay in cash, please."],
      ["Name ………. Ort ……….", "Name # Ort #"],
      ["Wait... … for ../../docs", "Wait... … for ../../docs"],
    ];
    const children = cases.map(([line = ""]) => new Paragraph({ children: [new TextRun(line)] }));
    const { run, part, at } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
    });
    const { places } = await run(fillTemplate, "t.docx");
    const filledWith = async (answer: string) => {
      writeFileSync(
        at("d.json"),
        JSON.stringify(Object.fromEntries(places.map((place: string) => [place, answer]))),
      );
      await run(fillTemplate, "t.docx d.json o.docx");
      const made = (await part("o.docx", "word/document.xml")).replace(/<w:tab\/>/g, "\t");
      return wordsOf(made).split("|").slice(0, -1);
    };
    expect(await filledWith("#")).toEqual(cases.map(([, filled]) => filled));
    const withoutBlanks = (lines: (string | undefined)[]) => lines.map((line) => line?.replaceAll(" ", ""));
    expect(withoutBlanks(await filledWith(""))).toEqual(withoutBlanks(cases.map(([line]) => line)));
  });

  test("is filled on lines that are drawn below spaces, but for those with an answer", async () => {
    const drawn = (text: string) => new TextRun({ text, underline: {} });
    const lines = [
      [new TextRun("姓名："), drawn("    "), drawn("    "), new TextRun(" 班级："), drawn("　　")],
      [drawn("      "), new TextRun("同学：")],
      [new TextRun("学校："), drawn("   "), drawn("汇东小学"), drawn("   ")],
    ];
    const children = lines.map((runs) => new Paragraph({ children: runs }));
    const { run, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "d.json": { 姓名: "何梦瑶", 班级: "", 同学: "李" },
    });
    expect((await run(fillTemplate, "t.docx")).places).toEqual(["姓名", "班级", "同学"]);
    await run(fillTemplate, "t.docx d.json o.docx");
    const xml = await part("o.docx", "word/document.xml");
    expect(wordsOf(xml)).toBe("姓名：何梦瑶 班级：        |李同学：|学校：   汇东小学   |");
    expect(xml).toMatch(/<w:u (?:(?!<w:r>).)*何梦瑶/);
  });

  test("names what stands in brackets beside its lines, and fills both at once", async () => {
    const lines = ["I, [Name], agree [1].", "【按议题逐条填写】", "Signed: ______"];
    const children = lines.map((line) => new Paragraph(line));
    const { run, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "d.json": { "[Name]": "Ann", "【按议题逐条填写】": "None.", Signed: "Ann Lee" },
    });
    const wording = ["[Name]", "【按议题逐条填写】"];
    expect(await run(fillTemplate, "t.docx")).toMatchObject({ places: ["Signed"], wording });
    await run(fillTemplate, "t.docx d.json o.docx");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toBe(
      "I, Ann, agree [1].|None.|Signed: Ann Lee|",
    );
  });

  test("fills a place that stands several times with one value, or with each of a list", async () => {
    const children = ["Aims", "[Text]", "Methods", "[Text]"].map((line) => new Paragraph(line));
    const { run, part } = desk({
      "t.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "each.json": { "[Text]": ["Why [Text] stands", "How"] },
      "same.json": { "[Text]": "Later" },
      "short.json": { "[Text]": ["Why"] },
    });
    await run(fillTemplate, "t.docx each.json o.docx");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toBe("Aims|Why [Text] stands|Methods|How|");
    await run(fillTemplate, "t.docx same.json o.docx");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toBe("Aims|Later|Methods|Later|");
    expect(await run(fillTemplate, "t.docx short.json o.docx")).toMatchObject({ error: "OTHER_COUNT" });
  });

  test("with controls and lines to write on names the lines too, for a second run", async () => {
    const control = `<w:sdt><w:sdtPr><w:alias w:val="Name"/><w:showingPlcHdr/></w:sdtPr><w:sdtContent><w:r><w:t>Click here</w:t></w:r></w:sdtContent></w:sdt>`;
    const line = "<w:r><w:t>Amount: ______ €</w:t></w:r>";
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>${control}</w:p><w:p>${line}</w:p></w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const { run, part } = desk({
      "t.docx": await zip.generateAsync({ type: "uint8array" }),
      "1.json": { Name: "Li" },
      "2.json": { Amount: "12,40" },
    });
    expect(await run(fillTemplate, "t.docx")).toEqual({
      ok: true,
      places: ["Name"],
      placesForSecondRun: ["Amount"],
    });
    await run(fillTemplate, "t.docx 1.json 1.docx");
    await run(fillTemplate, "1.docx 2.json 2.docx");
    expect(wordsOf(await part("2.docx", "word/document.xml"))).toBe("Li|Amount: 12,40 €|");
  });

  test("has its boxes ticked, also those of a symbol font, and Word knows it", async () => {
    const control = (box: string) =>
      `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="0"/></w14:checkbox></w:sdtPr><w:sdtContent><w:r>${box}</w:r></w:sdtContent></w:sdt>`;
    const symbol = (font: string, char: string) => `<w:sym w:font="${font}" w:char="${char}"/>`;
    const words = (text: string) => `<w:r><w:t xml:space="preserve"> ${text} </w:t></w:r>`;
    const boxes = [
      control("<w:t>☐</w:t>") + words("A"),
      control(symbol("MS Gothic", "2610")) + words("B"),
      `<w:r>${symbol("Wingdings", "F0A8")}</w:r>${words("C")}`,
    ];
    const cell = (text: string) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
    const table = `<w:tbl><w:tr>${cell("☐")}${cell("D")}</w:tr></w:tbl>`;
    const spaces =
      'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"';
    const xml = `<w:document ${spaces}><w:body><w:p>${boxes.join("")}</w:p>${table}</w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const { run, part, at } = desk({ "t.docx": await zip.generateAsync({ type: "uint8array" }) });
    expect((await run(fillTemplate, "t.docx")).boxes).toEqual(["☐ A ☐ B ☐ C", "☐ | D"]);
    const tickedStates = [];
    for (const name of ["A", "B", "C"]) {
      writeFileSync(at("c.json"), JSON.stringify({ [`☐ ${name}`]: `☒ ${name}` }));
      await run(replaceText, "t.docx c.json o.docx");
      const made = await part("o.docx", "word/document.xml");
      const untouched = made.match(/<w:sym [^>]*>/g)?.length;
      tickedStates.push([made.match(/(?<=w14:val=")\d/g)?.join(""), wordsOf(made), untouched]);
    }
    expect(tickedStates).toEqual([
      ["10", "☒ A  B  C |☐|D|", 2],
      ["01", "☐ A ☒ B  C |☐|D|", 1],
      ["00", "☐ A  B ☒ C |☐|D|", 1],
    ]);
  });

  test("is changed itself where its own name is given for the result", async () => {
    const { run, part } = desk({
      "t.docx": await sampleTemplate(),
      "c.json": { Total: "Sum" },
      "n.json": [{ on: "Sum", text: "Net?" }],
    });
    expect(await run(replaceText, "t.docx c.json t.docx")).toMatchObject({ ok: true });
    expect(await run(commentDocument, "t.docx n.json t.docx --author Ann")).toMatchObject({ ok: true });
    expect(wordsOf(await part("t.docx", "word/document.xml"))).toContain("|Sum|");
  });

  test("that is a workbook gets numbers as numbers, and forgets results that no longer hold", async () => {
    const workbook = new ExcelJS.Workbook();
    workbook
      .addWorksheet("S")
      .addRow(["{{items.0.amount}}", "of {{items.0.name}}", { formula: "A1*2", result: 99 }]);
    const { run, sheet } = desk({
      "t.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
      "d.json": { items },
    });
    await run(fillTemplate, "t.xlsx d.json o.xlsx");
    expect(Object.values((await sheet("o.xlsx"))?.getRow(1).values ?? [])).toEqual([
      1,
      "of Tea",
      { formula: "A1*2" },
    ]);
  });

  test("with merge fields gives one file with a letter for each record", async () => {
    const run = (inside: string) => `<w:r>${inside}</w:r>`;
    const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>${[
      run("<w:t>Dear </w:t>"),
      '<w:fldSimple w:instr=" MERGEFIELD Title "><w:r><w:t>«Title»</w:t></w:r></w:fldSimple>',
      mark("begin") +
        run('<w:instrText> MERGEFIELD "Last name" \\* Upper \\* MERGEFORMAT </w:instrText>') +
        mark("separate"),
      run("<w:rPr><w:b/></w:rPr><w:t>«Last</w:t>") + run("<w:t> name»</w:t>") + mark("end"),
    ].join("")}</w:p><w:sectPr><w:pgSz/><w:cols/></w:sectPr></w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const letters = [
      { Title: "Mr ", "Last name": "Khan" },
      { Title: "Ms ", "Last name": "Li" },
    ];
    const { run: call, part } = desk({
      "t.docx": await zip.generateAsync({ type: "uint8array" }),
      "d.json": letters,
      "half.json": [letters[0], { Title: "Ms " }],
      "more.json": [letters[0], { ...letters[1], Dear: "Hello", Lastname: "Li" }],
      "one.json": { ...letters[1], Dear: "Hello", Lastname: "Li" },
    });
    expect(await call(fillTemplate, "t.docx")).toMatchObject({
      places: ["Title", "Last name"],
      formats: ["Last name: Upper"],
    });
    expect(await call(fillTemplate, "t.docx half.json o.docx")).toMatchObject({
      message: expect.stringContaining("record 2"),
      missing: ["Last name"],
    });
    expect(await call(fillTemplate, "t.docx d.json o.docx")).not.toHaveProperty("unused");
    // Wording and misspelt names, which no field takes.
    for (const name of ["more", "one"])
      expect(await call(fillTemplate, `t.docx ${name}.json more.docx`)).toMatchObject({
        unused: ["Dear", "Lastname"],
      });
    const made = await part("o.docx", "word/document.xml");
    expect(wordsOf(made)).toBe("Dear Mr Khan|Dear Ms Li|");
    expect(made).toMatch(/<w:b\/><\/w:rPr><w:t[^>]*>Khan/);
    expect(made.match(/<w:pgNumType w:start="1"\/><w:cols\/>/g)).toHaveLength(2);
    expect(made).toMatch(/<w:pPr><w:sectPr>.*<\/w:p><w:p>.*<\/w:p><w:sectPr>/);
  });

  test("counts the pages of each letter for itself", async () => {
    const { run, part } = desk({
      "letter.md": "# Reminder\n\nDear {{name}}",
      "d.json": [{ name: "Ann" }, { name: "Li" }],
    });
    await run(makeWordDocument, "letter.md t.docx");
    await run(fillTemplate, "t.docx d.json o.docx");
    const text = await part("o.docx", "word/document.xml");
    const links = await part("o.docx", "word/_rels/document.xml.rels");
    const ends = [...text.matchAll(/w:name="(\w+)"|Dear (\w+)/g)].map(([, end, name]) => end ?? name);
    expect(ends).toEqual(["Ann", "_lastPage900000", "Li", "_lastPage900001"]);
    const footers = [...text.matchAll(/<w:footerReference[^>]*r:id="(\w+)"/g)].map(async ([, id]) => {
      const [, target] = new RegExp(`Id="${id}"[^>]*Target="([^"]+)"`).exec(links) ?? [];
      return /PAGEREF \w+/.exec(await part("o.docx", `word/${target}`))?.[0];
    });
    expect(await Promise.all(footers)).toEqual(["PAGEREF _lastPage900000", "PAGEREF _lastPage900001"]);
  });

  test("chooses its words by a value, and fills the controls that ask to be clicked on", async () => {
    const run = (inside: string) => `<w:r>${inside}</w:r>`;
    const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
    const told = (text: string) => run(`<w:instrText>${text}</w:instrText>`);
    const field = (instruction: string, shown: string) =>
      mark("begin") + instruction + mark("separate") + shown + mark("end");
    const merge = (name: string) => field(told(` MERGEFIELD ${name} `), told(`«${name}»`));
    const greeting = field(
      `${told(" IF ") + merge("Sex")}${told(' = "F" "Dear Ms ') + merge("Last")}${told('" "Dear Mr ') + merge("Last") + told('" ')}`,
      run("<w:t>Dear Mr Old</w:t>"),
    );
    const reminder = field(
      `${told(" IF ") + merge("Due")}${told(' &gt; 1,000 "Please pay now." "" ')}`,
      run("<w:t>Please pay now.</w:t>"),
    );
    const control = (properties: string, text: string) =>
      `<w:sdt><w:sdtPr>${properties}</w:sdtPr><w:sdtContent><w:r><w:rPr><w:rStyle w:val="Hint"/></w:rPr><w:t>${text}</w:t></w:r></w:sdtContent></w:sdt>`;
    const hint = '<w:alias w:val="City"/><w:dataBinding w:xpath="/x"/><w:showingPlcHdr/>';
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${[
      greeting,
      reminder,
      control(hint, "Click here") + control('<w:dataBinding w:xpath="/y"/>', "Acme"),
      field(told(" NEXT "), ""),
    ]
      .map((inside) => `<w:p>${inside}</w:p>`)
      .join("")}</w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const { run: call, part } = desk({
      "t.docx": await zip.generateAsync({ type: "uint8array" }),
      "half.json": { Sex: "F", City: "Oslo" },
      "d.json": { Sex: "F", Last: "Li", Due: "٩٨٠", City: "Oslo" },
      "c.json": { Acme: "Brandt" },
    });
    expect(await call(fillTemplate, "t.docx")).toMatchObject({
      places: ["Sex", "Last", "Due", "City"],
      choices: [expect.stringContaining('{{Sex}} = "F"'), expect.anything()],
      leftToWord: ["NEXT"],
    });
    expect(await call(fillTemplate, "t.docx half.json o.docx")).toMatchObject({ missing: ["Last", "Due"] });
    await call(fillTemplate, "t.docx d.json o.docx");
    await call(replaceText, "o.docx c.json p.docx");
    const made = await part("p.docx", "word/document.xml");
    expect(wordsOf(made.replace(/<w:instrText>.*?<\/w:instrText>/g, ""))).toBe("Dear Ms Li|OsloBrandt||");
    // Word would put the old text back, or show the new one as a grey hint.
    expect(made).not.toMatch(/dataBinding|showingPlcHdr|Dear Mr/);
  });

  test("as Word saves it becomes a document, which Word else refuses to open", async () => {
    const zip = await JSZip.loadAsync(await sampleTemplate());
    const types = (await zip.file("[Content_Types].xml")?.async("string")) ?? "";
    zip.file("[Content_Types].xml", types.replace("document.main+xml", "template.main+xml"));
    const { run, part } = desk({
      "t.dotx": await zip.generateAsync({ type: "uint8array" }),
      "d.json": { customer: { name: "Li" }, items: [], total: 5 },
      "c.json": { Dear: "Hello" },
    });
    await run(fillTemplate, "t.dotx d.json a.docx");
    await run(replaceText, "t.dotx c.json b.docx");
    for (const name of ["a.docx", "b.docx"]) expect(await part(name, "[Content_Types].xml")).toBe(types);
  });

  test("has its wording replaced in one pass", async () => {
    const { run, part } = desk({
      "t.docx": await sampleTemplate(),
      "c.json": { "Dear {{customer.name}}": "Total", Total: "Sum" },
    });
    await run(replaceText, "t.docx c.json o.docx");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toMatch(/Total, you owe .*\|Sum\|/);
  });

  test("gets words beside a formula, not in it, and no mark in one that Word would refuse", async () => {
    const { run, part } = desk({
      "a.md": "Where is $\\frac{1}{x+2}$ defined?",
      "behind.json": { "x+2": "x+2\nAnd why?" },
      "word.json": { "x+2": "x+2 (positive)" },
      "within.json": { "x+2": "x+3" },
      "all.json": { "1x+2": "it" },
    });
    await run(makeWordDocument, "a.md a.docx");
    const textAfter = async (changes: string) => {
      expect(await run(replaceText, `a.docx ${changes}`)).toMatchObject({ ok: true });
      const xml = await part("o.docx", "word/document.xml");
      return [/<m:den>.*?<\/m:den>/.exec(xml)?.[0].replace(/<[^>]+>/g, ""), wordsOf(xml).split("|")[0]];
    };
    expect(await textAfter("behind.json o.docx")).toEqual(["x+2", "Where is 1x+2\nAnd why? defined?"]);
    expect(await textAfter("behind.json o.docx --track Ann")).toEqual([
      "x+2",
      "Where is 1x+2\nAnd why? defined?",
    ]);
    expect(await textAfter("word.json o.docx")).toEqual(["x+2", "Where is 1x+2 (positive) defined?"]);
    expect(await textAfter("within.json o.docx")).toEqual(["x+3", "Where is 1x+3 defined?"]);
    expect(await textAfter("all.json o.docx")).toEqual([undefined, "Where is it defined?"]);
    expect(await run(replaceText, "a.docx within.json p.docx --track Ann")).toMatchObject({
      error: "CHANGE_IN_FORMULA",
    });
  });

  test("shows Arabic in the size of the dots or the name that it takes the place of", async () => {
    const run = (text: string) => `<w:r><w:rPr><w:b/><w:sz w:val="28"/></w:rPr><w:t>${text}</w:t></w:r>`;
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>${run("{{name}}")}${run("....")}</w:p></w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const { run: call, part } = desk({
      "t.docx": await zip.generateAsync({ type: "uint8array" }),
      "d.json": { name: "سامر" },
      "c.json": { "....": "٤٥٠" },
    });
    await call(fillTemplate, "t.docx d.json a.docx");
    await call(replaceText, "a.docx c.json b.docx");
    const made = await part("b.docx", "word/document.xml");
    expect(made.match(/<w:b\/><w:bCs\/><w:sz w:val="28"\/><w:szCs w:val="28"\/>/g)).toHaveLength(2);
  });

  test("finds a phrase whatever room a form leaves between its words", async () => {
    const { run, part } = desk({
      "t.md": "Period\u3000\u3000of\u00a0 periods, on\u3000 Monday",
      "c.json": { "Period of periods": "Period 1 of 4", "on\u3000 Monday": "on Friday" },
    });
    await run(makeWordDocument, "t.md t.docx");
    await run(replaceText, "t.docx c.json o.docx");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toContain("Period 1 of 4, on Friday");
  });

  test("keeps a longer number that a phrase is part of, and tells it", async () => {
    const { run, part } = desk({
      "t.md":
        "45 minutes or 2.5 minutes: 5 minutes of play on 31.12.2025, No. 202517, § 5 and § 5a.\n\n" +
        "٦ or ٦٫٥٠٠, € 12 or € 12,500, from 20.10 to 27.10.2025.",
      "c.json": {
        ...{ "5 minutes": "8 minutes", "2025": "2026", "§ 5": "§ 6" },
        ...{ "٦": "٧", "€ 12": "€ 13", "27.10": "28.10" },
      },
    });
    await run(makeWordDocument, "t.md t.docx");
    const { replaced, leftInNumbers } = await run(replaceText, "t.docx c.json o.docx");
    expect(replaced).toMatchObject({ phrases: 6 });
    expect(leftInNumbers.sort()).toEqual(
      ["2.5 minutes", "202517", "45 minutes", "§ 5a", "٦٫٥٠٠", "€\u00a012,500"].sort(),
    );
    const text = wordsOf(await part("o.docx", "word/document.xml")).replaceAll("\u200e", "");
    expect(text).toContain("or 2.5 minutes: 8 minutes of play on 31.12.2026, No. 202517, § 6 and § 5a.");
    // No line ends within a sum.
    expect(text).toContain("٧ or ٦٫٥٠٠, €\u00a013 or €\u00a012,500, from 20.10 to 28.10.2026.");
  });

  test("begins a page with the line below a page break, tracked or not, and is left alone where no page can begin", async () => {
    const { run, part } = desk({
      "t.md": "It ends in May.\n\n| Total |\n|---|\n| 12 |\n\nSignatures\n\nAnn",
      "c.json": { Signatures: "<!-- pagebreak -->\nSignatures" },
      "new.json": { Signatures: "Annex\n\n<!-- pagebreak -->\n\nSignatures" },
      "cell.json": { Total: "<!-- pagebreak -->\nTotal" },
      "end.json": { "May.": "May.\n<!-- pagebreak -->" },
    });
    await run(makeWordDocument, "t.md t.docx");
    for (const line of ["c.json o.docx", "c.json o.docx --track Ann", "new.json o.docx"]) {
      expect(await run(replaceText, `t.docx ${line}`)).toMatchObject({ replaced: { phrases: 1 } });
      const xml = await part("o.docx", "word/document.xml");
      expect(wordsOf(xml)).not.toContain("pagebreak");
      const [, below = ""] = xml.split("<w:pageBreakBefore/>");
      expect(wordsOf(below)).toMatch(/^\W*Signatures/);
    }
    for (const name of ["cell.json", "end.json"])
      expect(await run(replaceText, `t.docx ${name} p.docx`)).toMatchObject({ error: "NO_PAGE_BREAK" });
  });

  test("changes a line in one of its places, which the lines above it name", async () => {
    const { run, part } = desk({
      "t.md": "Lukas Frey\n\nRent: € 900\n\nDue on 3 May\n\nAnn Wu\n\nRent: € 900\n\nDue on 3 May",
      "c.json": { "Ann Wu\nRent: € 900": "Ann Wu\nRent: € 950", "3 May": "4 May" },
      "none.json": { "Bo Kim\nRent: € 900": "Bo Kim\nRent: € 950" },
    });
    await run(makeWordDocument, "t.md t.docx");
    for (const track of ["", " --track Ann"]) {
      expect(await run(replaceText, `t.docx c.json o.docx${track}`)).toMatchObject({
        replaced: { phrases: 2, changedIn: { "3 May": ["on [3 May] (2 times)"] } },
      });
      const left = (await part("o.docx", "word/document.xml")).replace(/<w:del .*?<\/w:del>/gs, "");
      expect(wordsOf(left)).toMatch(
        /Frey\W*Rent: €\s900\W*Due on 4 May\W*Ann Wu\W*Rent: €\s950\W*Due on 4 May/,
      );
    }
    expect(await run(replaceText, "t.docx none.json p.docx")).toMatchObject({ error: "TEXT_NOT_FOUND" });
  });

  test("shows where a phrase may mean something else, and leaves a longer one that is named with itself", async () => {
    const { run, part } = desk({
      "t.md": "In 2026 Ann Meier sent invoice 2026-01 from the Meierhof.\n\nIn 2026 she left.",
      "c.json": { "2026": "2027", Meier: "Lang", "sent invoice": "got invoice" },
      "d.json": { "2026": "2027", "2026-01": "2026-01" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect((await run(replaceText, "t.docx c.json o.docx")).replaced.changedIn).toEqual({
      "2026": ["invoice [2026]-01 from", "In [2026] Ann", "In [2026] she"],
      Meier: ["the [Meier]hof.", "Ann [Meier] sent"],
    });
    await run(replaceText, "t.docx d.json p.docx");
    expect(wordsOf(await part("p.docx", "word/document.xml"))).toMatch(/In 2027 Ann.* 2026-01 .*In 2027 she/);
  });

  test("tells what it changes in a table with its row, and changes one row that is named whole", async () => {
    const table = "| Spice | Pack | Price |\n|---|---|---|\n";
    const { run, part } = desk({
      "t.md": `${table}| Curcuma | 1 kg | € **12** a\\|b |\n| Saffron | 1 g | € 12 |\n| Pepper | 1 kg | € 12 |\n| Salt | 1 kg | |`,
      "all.json": { "€ 12": "€ 13" },
      "rows.json": {
        "€ 12": "€ 11",
        "| Curcuma | 1 kg | € 12 a\\|b |": "| Curcuma | 2 kg | € 13 a\\|b |",
        "|Saffron|1 g|€ 12|": "| Saffron | 1 g | € 14 |",
      },
      "kept.json": { "€ 12": "€ 11", "| Saffron | 1 g | € 12 |": "| Saffron | 1 g | € 12 |" },
      "other.json": { "| Saffron | 1 kg | € 12 |": "| Saffron | 1 kg | € 14 |" },
      "short.json": { "| Saffron | 1 g | € 12 |": "| Saffron | € 14 |" },
      "empty.json": { "| Salt | 1 kg | |": "| Salt | 1 kg | € 1 |" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect((await run(replaceText, "t.docx all.json o.docx")).replaced.changedIn).toEqual({
      "€ 12": ["| Curcuma | 1 kg | [€ 12] a|b |", "| Saffron | 1 g | [€ 12] |", "| Pepper | 1 kg | [€ 12] |"],
    });
    const textAfter = async (line: string) => {
      expect(await run(replaceText, `t.docx ${line}`)).not.toHaveProperty("notFound");
      const left = (await part("o.docx", "word/document.xml")).replace(/<w:delText.*?<\/w:delText>/g, "");
      return wordsOf(left).replaceAll("\u00a0", " ");
    };
    const changed = "Curcuma|2 kg|€ 13 a|b|Saffron|1 g|€ 14|Pepper|1 kg|€ 11|";
    expect(await textAfter("rows.json o.docx --track Ann")).toContain(changed);
    expect(await textAfter("rows.json o.docx")).toContain(changed);
    expect(await part("o.docx", "word/document.xml")).toMatch(/<w:b\/>(?:(?!<w:r>).)*>13</);
    expect(await textAfter("kept.json o.docx")).toContain("€ 11 a|b|Saffron|1 g|€ 12|Pepper|1 kg|€ 11|");
    for (const tracked of ["", " --track Ann"])
      expect(await textAfter(`empty.json o.docx${tracked}`)).toContain("Salt|1 kg|€ 1|");
    for (const [name, error, told] of [
      ["other.json", "TEXT_NOT_FOUND", "named whole, as the extracted text shows it"],
      ["short.json", "ROW_NOT_CLEAR", "as many cells"],
    ])
      expect(await run(replaceText, `t.docx ${name} p.docx`)).toMatchObject({
        error,
        message: expect.stringContaining(told ?? ""),
      });
  });

  test("changes none of several rows that say the same until the one that is meant is named with what stands above it", async () => {
    const row = "| Amlodipine | 5 mg |";
    const [fresh, head] = ["| Amlodipine | 10 mg |", "| Medicine | Dose |\n|---|---|"];
    const plan = (...rows: string[]) => [head, ...rows].join("\n");
    const { run, part, at } = desk({
      "t.md": [
        ...["# Edith Marlowe", "Nothing in the morning.", "# Joyce Marlowe", plan(row)],
        ...["Signed: Amin", "# Harold Quist", plan("| Insulin | 1 |", row), "At night:", plan(row)],
      ].join("\n\n"),
    });
    await run(makeWordDocument, "t.md t.docx");
    const change = (changes: Record<string, string>, options = "") => {
      writeFileSync(at("c.json"), JSON.stringify(changes));
      return run(replaceText, `t.docx c.json o.docx ${options}`);
    };
    const doses = async () =>
      [...wordsOf(await part("o.docx", "word/document.xml")).matchAll(/(\d+) mg/g)].map(([, dose]) => dose);
    const rows = [
      `Joyce Marlowe\n${row}`,
      `Harold Quist\n| Medicine | Dose |\n| Insulin | 1 |\n${row}`,
      `Harold Quist\nAt night:\n${row}`,
    ];
    const refused = {
      error: "ROW_NOT_CERTAIN",
      message: expect.stringContaining("3 times"),
      phrase: row,
      rows,
    };
    expect(await change({ [row]: fresh })).toMatchObject(refused);
    expect(await change({ [row]: "" })).toMatchObject(refused);
    for (const [index, phrase] of [...rows, `# Joyce Marlowe\n\n${plan(row)}`].entries()) {
      const answer = await change({ [phrase]: phrase.replace(row, fresh) });
      expect(answer).toMatchObject({ ok: true, replaced: { phrases: 1 } });
      expect(answer).not.toHaveProperty("stillIn");
      expect(await doses()).toEqual(["5", "5", "5"].with(index % 3, "10"));
    }
    await change({ [rows[2] ?? ""]: "Harold Quist\nAt night:" });
    expect(await doses()).toEqual(["5", "5"]);
    for (const [phrase, text, error] of [
      // She has no such row, and that of the next one stays.
      [`Edith Marlowe\n${row}`, `Edith Marlowe\n${fresh}`, "TEXT_NOT_FOUND"],
      [`Harold Quist\n${row}`, `Harold Quist\n${fresh}`, "ROW_NOT_CERTAIN"],
      [`| Insulin | 1 |\n${row}`, "", "ROW_NOT_CLEAR"],
    ] as const)
      expect(await change({ [phrase]: text })).toMatchObject({ error });
    await change({ [row]: fresh }, "--everywhere");
    expect(await doses()).toEqual(["10", "10", "10"]);
  });

  test("gets new paragraphs at the empty lines of a text that fills one, and keeps them where the form has no space", async () => {
    const form = (after: number, ...lines: string[]) => {
      const styles = { default: { document: { paragraph: { spacing: { after } } } } };
      const children = lines.map((text) => new Paragraph({ text, pageBreakBefore: true }));
      return Packer.toBuffer(new Document({ styles, sections: [{ children }] }));
    };
    const text = "One\n\nTwo\nlines\n \nThree";
    const { run, part } = desk({
      "space.docx": await form(200, "[Text]", "To [Name]"),
      "none.docx": await form(0, "[Text]", "To [Name]"),
      "letter.docx": await form(200, "{{text}}"),
      "blanks.docx": await form(0, "　　[Text]"),
      "c.json": { "[Text]": text, "[Name]": "Ann\n\nLee" },
      "d.json": [{ text }, { text: "Four" }],
      "e.json": { "[Text]": "One\n\nTwo" },
    });
    const body = () => part("o.docx", "word/document.xml");
    await run(replaceText, "space.docx c.json o.docx");
    expect(wordsOf(await body())).toBe("One|Two\nlines|Three|To Ann\n\nLee|");
    expect((await body()).match(/pageBreakBefore/g)).toHaveLength(2);
    await run(replaceText, "none.docx c.json o.docx");
    expect(wordsOf(await body())).toBe("One\n|Two\nlines\n|Three|To Ann\n\nLee|");
    await run(fillTemplate, "blanks.docx e.json o.docx");
    expect(wordsOf(await body())).toBe("　　One|　　Two|");
    await run(fillTemplate, "letter.docx d.json o.docx");
    // A letter ends with its last paragraph.
    expect(wordsOf((await body()).replace(/<w:sectPr.*?<\/w:sectPr>/g, "§"))).toBe(
      "One|Two\nlines|§Three|Four|§",
    );
  });

  test("a sentence more at the end of a paragraph is one like it, and an address goes on in its own", async () => {
    const paragraph = (text: string) => new Paragraph({ text, indent: { firstLine: 480 } });
    const lines = [new TextRun("Ann Lee"), new TextRun({ text: "7 Mill Lane", break: 1 })];
    const children = [new Paragraph({ children: lines }), paragraph("To [Name]")];
    const sections = [{ children: [paragraph("请绿色出行。")] }, { children }];
    children.push(paragraph("（待补充）"));
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(new Document({ sections })),
      "c.json": {
        "绿色出行。": "绿色出行。\n别穿高跟鞋。",
        "（待补充）": "湖很浅。\n水很清。",
        "Mill Lane": "Mill Lane\nBath",
        "[Name]": "Bo\nBath",
      },
    });
    await run(replaceText, "a.docx c.json b.docx");
    const xml = await part("b.docx", "word/document.xml");
    expect(wordsOf(xml)).toBe(
      "请绿色出行。|别穿高跟鞋。|Ann Lee\n7 Mill Lane\nBath|To Bo\nBath|湖很浅。|水很清。|",
    );
    expect(xml.match(/w:firstLine="480"/g)).toHaveLength(5);
    // The next section often begins on a page of its own.
    expect(xml).toMatch(/出行。<.*<w:sectPr.*别穿/);
    await run(replaceText, "a.docx c.json c.docx --track Bo");
    const marked = await part("c.docx", "word/document.xml");
    // Without the inserted end, the rest is the old paragraph again.
    expect(marked).toMatch(/<w:rPr><w:ins [^>]*><\/w:rPr><\/w:pPr><w:r><w:t[^>]*>请绿.*<w:sectPr.*别穿/);
  });

  test("a name goes from a cross-reference and the place that it leads to, and who is called Page costs no page number", async () => {
    const place = new Bookmark({ id: "Page_fee", children: [new TextRun("Fee of Ms Page")] });
    const fields = [
      new SimpleField("REF Page_fee \\h", "1"),
      new TextRun({ children: [PageNumber.CURRENT] }),
    ];
    const note = new DeletedTextRun({ id: 1, author: "Al", date: "2026-12-21T09:00:00Z", text: "[Ask Bo!]" });
    const children = [new Paragraph({ children: [place, note] }), new Paragraph({ children: fields })];
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "c.json": { Page: "[H]", "[Ask Bo!]": "" },
    });
    expect(await run(replaceText, "a.docx c.json b.docx --any")).toMatchObject({
      stillIn: { "links and bookmarks": ["[Page]_fee"], fields: ["REF [Page]_fee \\h"] },
    });
    expect(await run(replaceText, "a.docx c.json b.docx --everywhere")).not.toHaveProperty("stillIn");
    const xml = await part("b.docx", "word/document.xml");
    expect(xml).toMatch(/<w:delText[^>]*(?:\/>|><)/);
    expect(xml).toMatch(/w:name="H_fee".*"REF H_fee \\h".*>PAGE</);
  });

  test("who makes a sentence shorter has taken no name out, and one that stands everywhere is shown once", async () => {
    const days = Array.from(
      { length: 9 },
      (_, day) => `第${day}天测量，后续各次实验均照此进行，由王伟记录。`,
    );
    const { run } = desk({
      "t.md": days.join("\n\n"),
      "short.json": { [days[3] ?? ""]: "第3天测量，由王伟记录。" },
      "name.json": { [days[3] ?? ""]: "第3天测量，后续各次实验均照此进行，由[B]记录。" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect(await run(replaceText, "t.docx short.json a.docx")).not.toHaveProperty("stillIn");
    const { stillIn } = await run(replaceText, "t.docx name.json b.docx");
    expect(stillIn).toEqual({ text: [expect.stringMatching(/由\[王伟\]记录。 \(in 8 places\)$/)] });
  });

  test("of a list for many files each file takes what it has, and a name in capitals is told", async () => {
    const { run } = desk({
      "t.md": "Ann Meier won. ANN MEIER paid, Obermeier left.",
      "c.json": { "Ann Meier": "Bo Lang", "Karl Meier": "Al Lang" },
      "none.json": { "Karl Meier": "Al Lang" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect(await run(replaceText, "t.docx c.json o.docx")).toMatchObject({ missing: ["Karl Meier"] });
    expect(await run(replaceText, "t.docx c.json o.docx --any")).toMatchObject({
      notFound: ["Karl Meier"],
      stillIn: { text: ["won. [ANN MEIER] paid,"] },
    });
    expect(await run(replaceText, "t.docx none.json p.docx --any")).toMatchObject({
      ok: true,
      unchanged: expect.stringContaining("Nothing was written"),
      notFound: ["Karl Meier"],
    });
    expect(await run(replaceText, "t.docx none.json p.docx --any --final")).toMatchObject({
      error: "TEXT_NOT_FOUND",
    });
  });

  test("a price that is written differently stays and is told, and no part of another figure", async () => {
    const { run } = desk({
      "t.md": "It is 3,85 € net.\n\nThat is 3,85€ or 3,85 euros, not 13,85 €, in box 3, 85 of them.",
      "c.json": { "3,85 €": "4,10 €" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect((await run(replaceText, "t.docx c.json o.docx")).stillIn).toEqual({
      text: ["is [3,85]€ or", "or [3,85] euros,"],
    });
  });

  test.each([
    ["1.850,00 €", "1.920,00 €"],
    ["1850 euros", "1920 euros"],
    ["a rent of 1,850 USD", "a rent of 1,920 USD"],
  ])("a price is told in each writing of its value: %s", async (old, fresh) => {
    const { run } = desk({
      "t.md": [
        `It is ${old} a month.`,
        "Then 1.850 €, or 1850,00 euros, or 1 850,00 €, or CHF 1’850.00, or EUR 1,850.00.",
        "Not 11.850 €, 1.850.000 €, 1,85 €, 1850-2 or 18.50 €.",
      ].join("\n\n"),
      "c.json": { [old]: fresh },
    });
    await run(makeWordDocument, "t.md t.docx");
    const { stillIn } = await run(replaceText, "t.docx c.json o.docx");
    const { text } = stillIn as { text: string[] };
    expect(text.map((place) => place.replace(/^.*\[|\].*$/g, "")).sort()).toEqual(
      ["1 850,00", "1’850.00", "1,850.00", "1.850", "1850,00"].sort(),
    );
  });

  test.each([
    ["5 € a day", "6 € a day", ["5", "5,00"]],
    ["for 5 days", "for 6 days", []],
    ["15 de enero de 2027", "29 de enero de 2027", ["15/01/2027", "January 15, 2027"]],
    ["el 15", "el 29", ["15/01/2027", "January 15, 2027"]],
    ["4 de marzo", "5 de marzo", ["03/04/2027"]],
    ["de 1.850 € el 15 de enero de 2027", "de 1.920 € el 15 de enero de 2027", ["1850"]],
  ])(
    "an old price or day is told in other writings, also with tracked changes: %s",
    async (old, fresh, left) => {
      const { run } = desk({
        "t.md": [
          "Pay 5 € a day for 5 days. Se paga la renta de 1.850 € el 15 de enero de 2027, y el 4 de marzo de 2027.",
          "That is EUR 5, or 5,00 €, in 5 rooms, by 5 %, on page 5, or 1850 euros.",
          "It is due on January 15, 2027, not on 15/01/2017 or 15 de enero de 2017.",
          "Vence: 15/01/2027. Later: 03/04/2027.",
        ].join("\n\n"),
        "c.json": { [old]: fresh },
      });
      await run(makeWordDocument, "t.md t.docx");
      for (const how of ["", " --track Bo"]) {
        const { stillIn = { text: [] } } = await run(replaceText, `t.docx c.json o.docx${how}`);
        const { text } = stillIn as { text: string[] };
        expect(text.map((place) => place.replace(/^.*\[|\].*$/g, "")).sort()).toEqual([...left].sort());
      }
    },
  );

  test("an old price in words is told beside the new one, and elsewhere once its words are known", async () => {
    const words = "twelve thousand five hundred euros";
    const { run } = desk({
      "t.md": `The price is EUR 12,500 (${words}).\n\nIn all ${words.toUpperCase()}, due at once.`,
      "figure.json": { "12,500": "13,000" },
      "words.json": { [words]: "thirteen thousand euros" },
      "both.json": { [`EUR 12,500 (${words})`]: "EUR 13,000 (thirteen thousand euros)" },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect((await run(replaceText, "t.docx figure.json a.docx")).stillIn).toEqual({
      "perhaps in words, beside a new figure": [`13,000 (${words})`],
      "perhaps the old price": ["[In all TWELVE THOUSAND FIVE HUNDRED EUROS], due"],
    });
    const elsewhere = { text: [`all [${words.toUpperCase()}], due`] };
    expect((await run(replaceText, "a.docx words.json b.docx")).stillIn).toEqual(elsewhere);
    for (const how of ["", " --track Bo"])
      expect((await run(replaceText, `t.docx both.json c.docx${how}`)).stillIn).toEqual(elsewhere);
  });

  test("a new line that has a word taken out elsewhere is none that was left over", async () => {
    const { run } = desk({
      "t.md": "Results\n\nAda, B. (2019). Old results.\n\nZell, C. (2020). Rest.",
      "c.json": {
        Results: "Findings",
        "Zell, C. (2020). Rest.": "Moor, D. (2018). Results of a test.\nZell, C. (2020). Rest.",
      },
    });
    await run(makeWordDocument, "t.md t.docx");
    expect((await run(replaceText, "t.docx c.json o.docx")).stillIn).toEqual({ text: ["Old [results]."] });
  });

  test("an old price is told in a comment, and not each number that is like it", async () => {
    const remark = new Paragraph("Why 5 days? And 5 € is little.");
    const document = new Document({
      comments: { children: [{ id: 0, author: "Al", date: new Date(), children: [remark] }] },
      sections: [{ children: [new Paragraph("Pay 5 € a day.")] }],
    });
    const { run } = desk({ "t.docx": await Packer.toBuffer(document), "c.json": { "5 €": "6 €" } });
    expect((await run(replaceText, "t.docx c.json o.docx --track Bo")).stillIn).toEqual({
      comments: ["And [5] €"],
    });
  });

  test("runs from the right once its words are Arabic, which a new title alone does not bring about", async () => {
    const sentence = "Call 079 555 0142 before you open the valve.";
    const title = { "Supply Agreement": "اتفاقية توريد" };
    const arabic = { ...title, Pump: "مضخة", Power: "القدرة" };
    const { run, part } = desk({
      "a.md": `# Supply Agreement\n\n${sentence}\n\n| Pump | Power |\n|---|---|\n| P-100 | 7.5 kW |`,
      "a.json": {
        slides: [
          {
            title: "Supply Agreement",
            bullets: ["Pump"],
            table: [
              ["Pump", "Power"],
              ["", "7.5 kW"],
            ],
          },
        ],
      },
      "title.json": title,
      "text.json": { ...arabic, [sentence]: "اتصل على 079 555 0142 قبل أن تفتح الصمام." },
      "slides.json": arabic,
      "name.json": { القدرة: "Rossi" },
      // As a reader sees it.
      "call.json": { "اتصل على 079 555 0142": "اتصل الآن على 079 555 0142" },
    });
    const sides = async (file: string) =>
      ((await part(file, "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? []).map(
        (one) => /<w:bidi w:val="1"|<w:jc w:val="right"/.exec(one)?.[0].slice(3, 7) ?? "left",
      );
    await run(makeWordDocument, "a.md en.docx");
    await run(replaceText, "en.docx title.json title.docx");
    expect(await sides("title.docx")).toEqual(["bidi", ...Array(6).fill("left")]);
    await run(replaceText, "en.docx text.json ar.docx");
    expect(await sides("ar.docx")).toEqual([...Array(6).fill("bidi"), "jc w"]);
    await run(replaceText, "ar.docx name.json name.docx");
    expect(await sides("name.docx")).toEqual(await sides("ar.docx"));
    await run(replaceText, "ar.docx call.json call.docx");
    const inOrder = /<w:rtl w:val="0"\/><\/w:rPr><w:t[^>]*>\u200e079\u00a0555\u00a00142</;
    expect(await part("call.docx", "word/document.xml")).toMatch(inOrder);
    const xml = await part("ar.docx", "word/document.xml");
    expect(xml).toMatch(inOrder);
    expect(xml).toContain('<w:bidiVisual w:val="1"/>');
    await run(makePresentation, "a.json en.pptx");
    await run(replaceText, "en.pptx slides.json ar.pptx");
    const slide = await part("ar.pptx", "ppt/slides/slide1.xml");
    expect(slide.match(/algn="r"[^>]* rtl="1"/g)).toHaveLength(5);
    expect(wordsOf(slide)).toMatch(/القدرة\s*مضخة\s*7\.5 kW/);
    expect(slide).toMatch(/algn="r"[^>]* rtl="0"(?:(?!<\/a:p>).)*7\.5 kW/);
  });

  test("runs from both sides in two languages, each line from its own", async () => {
    const { run, part } = desk({
      "a.md": "# Festival week\n\nMonday: a reading.\n\nRania Saleh cooks.\n\n| Day |\n|---|\n| Monday |",
      "c.json": {
        "Festival week": "Festival week / الأسبوع الثقافي في المدينة",
        "Monday: a reading.": "Monday: a reading.\nالاثنين: قراءة في الحديقة (Garden) والدخول مجاني.",
        "Rania Saleh cooks.": "Rania Saleh (رانيا صالح) cooks.\n\nرانيا صالح تطبخ.",
        Day: "Day / اليوم",
      },
    });
    await run(makeWordDocument, "a.md a.docx");
    await run(replaceText, "a.docx c.json b.docx");
    const paragraphs = (await part("b.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/gs) ?? [];
    const fromRight = paragraphs.filter((one) => one.includes('<w:bidi w:val="1"/>')).map(wordsOf);
    expect(fromRight).toEqual([expect.stringMatching(/^الاثنين/), expect.stringMatching(/^رانيا/)]);
  });

  test.each([
    { kind: "translated whole", body: ["السلام عليكم", "مع خالص الشكر", "المدير العام"] },
    {
      kind: "with an English body",
      body: ["We are pleased to offer you thirty rooms.", "مع خالص الشكر", "المدير العام"],
    },
  ])("runs from the left in a letter $kind, however much Arabic its letterhead holds", async ({ body }) => {
    const lines = (texts: readonly string[]) =>
      texts.map((text) => new Paragraph({ bidirectional: /^\P{L}*\p{sc=Arabic}/u.test(text), text }));
    const head = lines(["وكالة السفر والسياحة في الرياض، شارع العليا، هاتف 0112345678"]);
    const letter = new Document({
      sections: [{ headers: { default: new Header({ children: head }) }, children: lines(body) }],
    });
    const { run, part } = desk({
      "ar.docx": await Packer.toBuffer(letter),
      "c.json": {
        "السلام عليكم": "Dear Sirs,",
        "مع خالص الشكر": "Yours faithfully,",
        "المدير العام": "General Manager",
      },
    });
    await run(replaceText, "ar.docx c.json en.docx --any");
    expect(await part("en.docx", "word/document.xml")).not.toMatch(/<w:bidi(?! w:val="(?:0|false)")/);
    expect(await part("en.docx", "word/header1.xml")).toMatch(/<w:bidi\/>/);
  });

  test.each([
    ["de", "Bitte", '<w:lang w:val="de-DE" w:eastAsia="en-US"/>'],
    ["zh-CN", "请", '<w:lang w:val="en-GB" w:eastAsia="zh-CN"/>'],
    ["ar", "من فضلك", '<w:lang w:val="en-GB" w:eastAsia="en-US" w:bidi="ar-EG"/>'],
  ])("is checked for its spelling in the language it is translated into: %s", async (language, word, own) => {
    const old = { value: "en-GB", eastAsia: "en-US" };
    const lines = ["Please", "Ann Lee"].map(
      (text) => new Paragraph({ children: [new TextRun({ text, bold: true, language: old })] }),
    );
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(new Document({ sections: [{ children: lines }] })),
      "c.json": { Please: word },
    });
    for (const wrong of ["Deutsch:", "German"])
      expect(await run(replaceText, `a.docx c.json b.docx --language ${wrong}`)).toMatchObject({
        error: "NO_SUCH_LANGUAGE",
      });
    await run(replaceText, `a.docx c.json b.docx --language ${language}`);
    expect((await part("b.docx", "word/document.xml")).match(/<w:lang [^>]*>/g)).toEqual([
      own,
      '<w:lang w:val="en-GB" w:eastAsia="en-US"/>',
    ]);
  });

  test("is not bold to its end where only its first word was", async () => {
    const words = [new TextRun({ text: "Note:", bold: true }), new TextRun(" The lift is small.")];
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(
        new Document({ sections: [{ children: [new Paragraph({ children: words })] }] }),
      ),
      "c.json": { "Note: The lift is small.": "Achtung: Der Aufzug ist eng." },
      "first.json": { "Note:": "Achtung:" },
    });
    await run(replaceText, "a.docx c.json b.docx");
    const xml = await part("b.docx", "word/document.xml");
    expect(wordsOf(xml)).toBe("Achtung: Der Aufzug ist eng.|");
    expect(xml).toMatch(/<w:b\/>.*>Achtung:<.*<w:r><w:t[^>]*> Der Aufzug/);
    await run(replaceText, "a.docx first.json c.docx");
    expect(await part("c.docx", "word/document.xml")).toMatch(/<w:b\/>.*Achtung:.*<w:r><w:t[^>]*> The lift/);
  });

  test("shows its new words where a longer hidden note went with the old ones", async () => {
    const words = [
      new TextRun("Pay now."),
      new TextRun({ text: " Ask Bo if that is too much", vanish: true }),
    ];
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(
        new Document({ sections: [{ children: [new Paragraph({ children: words })] }] }),
      ),
      "c.json": { "Pay now. Ask Bo if that is too much": "Zahlen Sie jetzt!" },
    });
    await run(replaceText, "a.docx c.json b.docx");
    expect(await part("b.docx", "word/document.xml")).toMatch(/<w:r><w:t[^>]*>Zahlen Sie jetzt!/);
  });

  test("names taken out of the text are told where they still stand, also unseen or in part, until they are gone everywhere", async () => {
    const by = { author: "Ann Li", date: "2026-12-21T09:00:00Z" };
    const text = [
      new TextRun("Mr Paul Renner drove with 王伟."),
      new DeletedTextRun({ id: 1, ...by, text: " Colin Brace knew." }),
      new ExternalHyperlink({ link: "mailto:paulrenner@example.test", children: [new TextRun("Mail")] }),
      new ImageRun({
        type: "png",
        data: PNG,
        transformation: { width: 9, height: 9 },
        altText: { name: "1.png", title: "", description: "Colin Brace at work" },
      }),
    ];
    const note = new Paragraph({ children: [new TextRun("问王"), new TextRun("伟")] });
    const document = new Document({
      title: "Statement of Paul Renner",
      comments: { children: [{ id: 0, author: "Ann Li", date: new Date(by.date), children: [note] }] },
      sections: [
        {
          children: [new Paragraph({ children: text }), new Paragraph("Colin Brace, planned, Ann; Renner's")],
        },
      ],
    });
    const zip = await JSZip.loadAsync(await Packer.toBuffer(document));
    const inside = new Document({ sections: [{ children: [new Paragraph("Fee for Colin Brace")] }] });
    zip.file("word/embeddings/fee.docx", await Packer.toBuffer(inside));
    const links = (await zip.file("_rels/.rels")?.async("string")) ?? "";
    const preview = '<Relationship Id="p" Type="http://x/thumbnail" Target="docProps/thumbnail.png"/></Rel';
    zip.file("docProps/thumbnail.png", PNG).file("_rels/.rels", links.replace("</Rel", preview));
    const { run, at } = desk({
      "s.docx": await zip.generateAsync({ type: "nodebuffer" }),
      "c.json": { "Mr Paul Renner": "[A]", 王伟: "[B]", "Colin Brace": "[C]", plan: "PLAN", Ann: "[D]" },
      "left.json": { "Paul Renner": "[A]", Renner: "[A]", 王伟: "[B]", "Colin Brace": "[C]", Ann: "[D]" },
    });
    const still = {
      text: ["[D]; [Renner]'s"],
      comments: ["问[王伟]"],
      "title, author and other properties": ["of [Paul Renner]"],
      "links and bookmarks": ["mailto:paul[renner]@example.test"],
      "descriptions of pictures": ["[Colin Brace] at"],
      "word/embeddings/fee.docx": ["for [Colin Brace]"],
    };
    expect((await run(replaceText, "s.docx c.json o.docx")).stillIn).toEqual({
      ...still,
      "deleted text": ["[Colin Brace] knew."],
      "authors of comments and changes": ["[Ann] Li"],
    });
    expect(readFileSync(at("o.docx")).includes("thumbnail")).toBe(false);
    // Tracked changes show what they take out, and whose they are.
    expect((await run(replaceText, "s.docx c.json t.docx --track Ann")).stillIn).toEqual(still);
    const last = await run(replaceText, "o.docx left.json p.docx --everywhere");
    expect(last).toMatchObject({ ok: true, notLookedInto: [expect.stringMatching(/media.*png/)] });
    expect(last).not.toHaveProperty("stillIn");
    const made = await JSZip.loadAsync(readFileSync(at("p.docx")));
    const embedded = await JSZip.loadAsync(
      (await made.file("word/embeddings/fee.docx")?.async("uint8array")) ?? "",
    );
    const all = await Promise.all(
      [made, embedded].flatMap((one) => one.file(/xml|rels/).map((file) => file.async("string"))),
    );
    expect(all.join("")).not.toMatch(/Renner|Brace|王|伟|"Ann/i);
  });

  test("a name goes from a workbook with all that is called after it, and what only a reader can change is told", async () => {
    const workbook = new ExcelJS.Workbook();
    const [fees, owner] = [workbook.addWorksheet("Estate Berger"), workbook.addWorksheet("BERGER")];
    workbook.addWorksheet("Obermeier");
    workbook.addWorksheet("Meier");
    const columns = ["Item", "Berger", "Meier"].map((name) => ({ name }));
    fees.addTable({ name: "FeesBerger", ref: "A1", headerRow: true, columns, rows: [["Tax", 5, 7]] });
    workbook.definedNames.add("'Estate Berger'!$B$2", "TaxBerger");
    workbook.definedNames.add("'Estate Berger'!$C$2", "rentberger");
    const formulas = [
      "'Estate Berger'!B2+TaxBerger+Berger!A1+Meier!A1",
      "SUM(FeesBerger[Berger])+SUM(FeesBerger[[Berger]:[Meier]])",
      "INDIRECT(\"'Estate Berger'!B2\")",
      'IF(A9="Ms Berger","x","Obermeier")',
    ];
    owner.addRow(formulas.map((formula) => ({ formula, result: "Ms Berger" })));
    owner.addRow([4711_0815, { text: "x", hyperlink: "#'Estate Berger'!A1", tooltip: "Berger's" }]);
    owner.getCell("A3").note = { texts: [{ text: "Ask Ber" }, { text: "ger" }] };
    const rule = { type: "list" as const, formulae: ['"Berger,Bo"'], prompt: "Berger?" };
    owner.getCell("A4").dataValidation = rule;
    owner.headerFooter.oddHeader = '&LBerger&C&"Arial,Bold"&12Lee, File BERGER &D';
    owner.pageSetup.printTitlesRow = "1:1";
    const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
    // No list of places knows these.
    zip
      .file("customXml/item1.xml", '<file xmlns="urn:x" of="berger"><a>Ms <b>Berger</b> née Li</a></file>')
      .file("xl/new/thing1.xml", '<thing owner="Ms Berger" align="berger"><s v="Berger"/></thing>')
      .file("xl/new/_rels/thing1.xml.rels", '<r><Relationship Target="../media/My%20Berger.png"/></r>')
      .file("xl/media/My Berger.png", PNG)
      .file("xl/printerSettings/printerSettings1.bin", Buffer.from("HP Berger", "utf16le"));
    const { run, at } = desk({
      "w.xlsx": await zip.generateAsync({ type: "nodebuffer" }),
      "c.json": { Berger: "[A & B]", Meier: "[A & B]", Lee: "7", 47110815: "[Account]" },
      "number.json": { 47110815: "[Account]" },
    });
    expect(await run(replaceText, "w.xlsx number.json n.xlsx --everywhere")).toMatchObject({
      error: "TEXT_NOT_FOUND",
      stillIn: { cells: ["BERGER!A2: [47110815]"] },
    });
    const { sheetsRenamed, stillIn } = await run(replaceText, "w.xlsx c.json a.xlsx --everywhere");
    expect(sheetsRenamed).toEqual({
      "Estate Berger": "Estate (A & B)",
      BERGER: "(A & B)",
      Meier: "(A & B)_2",
    });
    expect(stillIn).toEqual({
      cells: ["(A & B)!A2: [47110815]"],
      "names of cells and tables": ["rent[berger]"],
      "xl/new/thing1.xml, thing align": ["[berger]"],
      "xl/printerSettings/printerSettings1.bin": ["[berger]"],
    });
    const made = await JSZip.loadAsync(readFileSync(at("a.xlsx")));
    expect(await made.file("xl/new/_rels/thing1.xml.rels")?.async("string")).toContain(
      "/xl/media/My%20AB.png",
    );
    expect(made.file("xl/media/My AB.png")).not.toBeNull();
    const parts = await Promise.all(made.file(/xml|rels/).map((file) => file.async("string")));
    const left = parts.join("").match(/[^<>"]*(?:berger|(?<!Ober)meier)[^<>"]*/gi);
    expect(left).toEqual(["rentberger", "berger"]);
    const changed = await new ExcelJS.Workbook().xlsx.readFile(at("a.xlsx"));
    const sheet = changed.getWorksheet("(A & B)");
    expect([1, 2, 3, 4].map((column) => sheet?.getRow(1).getCell(column).formula)).toEqual([
      "'Estate (A & B)'!B2+TaxAB+'(A & B)'!A1+'(A & B)_2'!A1",
      "SUM(FeesAB['[A & B']])+SUM(FeesAB[['[A & B']]:['[A & B'] 2]])",
      "INDIRECT(\"'Estate (A & B)'!B2\")",
      'IF(A9="Ms [A & B]","x","Obermeier")',
    ]);
    expect(sheet?.headerFooter.oddHeader).toBe('&L[A && B]&C&"Arial,Bold"&12 7, File [A && B] &D');
    // Excel calls a file damaged whose table names other columns than its cells do.
    const headers = changed.getWorksheet("Estate (A & B)")?.getRow(1).values;
    expect(headers).toEqual([undefined, "Item", "[A & B]", "[A & B] 2"]);
    const table = await made.file("xl/tables/table1.xml")?.async("string");
    expect(table?.match(/(?<=<tableColumn [^>]*name=")[^"]+/g)).toEqual([
      "Item",
      "[A &amp; B]",
      "[A &amp; B] 2",
    ]);
  });

  test("changes are marked word by word, on top of the other side's, and leave the rest as it is", async () => {
    const { run, part } = desk({
      "t.docx": await sampleTemplate(),
      "a.json": { "{{customer.name}}, you owe {{ total }}.": "Ann, you owe 2,400 euros. Pay by May." },
      "b.json": { "owe 2,400 euros": "owe 2,500 euros", "you ": "", Pay: "Pay now" },
    });
    await run(replaceText, "t.docx a.json one.docx --track Ann");
    await run(replaceText, "one.docx b.json two.docx --track Bo&Co");
    const xml = await part("two.docx", "word/document.xml");
    const marked = xml
      .replace(/<w:(ins|del) [^>]*author="(\w+)[^>]*>/g, "[$2 $1 ")
      .replace(/<\/w:(?:ins|del)>/g, "]");
    expect(wordsOf(marked)).toMatch(
      /total }}\]\[Ann ins Ann, \[Bo del you \]owe \[Bo del 2,400\]\]\[Bo ins 2,500\]\[Ann ins {2}euros. Pay\]\[Bo ins {2}now\]\[Ann ins {2}by May\]\.\|/,
    );
  });

  test("a reference to a clause stays in its sentence while that changes, or is translated", async () => {
    const run = (content: string) => `<w:r>${content}</w:r>`;
    const words = (text: string) => run(`<w:t xml:space="preserve">${text}</w:t>`);
    const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
    const reference = `${mark("begin")}${run("<w:instrText>REF a</w:instrText>")}${mark("separate")}${words("5.1")}${mark("end")}`;
    const note = run('<w:footnoteReference w:id="1"/>');
    const text = `${words("Under clause ")}${reference}${words(" the Supplier pays all costs")}${note}${words(" within 30 days.")}`;
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>${text}</w:p></w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const sentence = "Under clause 5.1 the Supplier pays all costs within 30 days.";
    const { run: call, part } = desk({
      "t.docx": await zip.generateAsync({ type: "uint8array" }),
      "new.json": { [sentence]: "Under clause 5.1 the Supplier now pays all costs within 60 days." },
      "german.json": { [sentence]: "Nach Ziffer 5.1 zahlt alles der Lieferant." },
    });
    await call(replaceText, "t.docx new.json new.docx");
    const changed = text.replace("Supplier pays", "Supplier now pays").replace("30", "60");
    expect(await part("new.docx", "word/document.xml")).toContain(changed);
    await call(replaceText, "t.docx german.json german.docx");
    const german = await part("german.docx", "word/document.xml");
    expect(german).toContain(reference);
    expect(wordsOf(german.replace(/<w:instrText.*?<\/w:instrText>/, ""))).toBe(
      "Nach Ziffer 5.1 zahlt alles der Lieferant.|",
    );
  });

  test("a clause that is struck out goes with its number, and a new one gets the next", async () => {
    const { run, part } = desk({
      "a.md": "1. One\n2. Two\n3. Three.\n\n| Four | Six |\n|---|---|\n| Five | Seven |",
      "a.json": { One: "One\nMore", Two: "", Five: "", "Three.": "Three!\nNew." },
      "more.json": { More: "" },
      "none.json": {},
      "titled.md": "**Pay.** At once.",
      "titled.json": { "At once.": "At once.\nEnd. In May." },
    });
    await run(makeWordDocument, "a.md a.docx");
    await run(replaceText, "a.docx a.json b.docx --track Bo");
    await run(replaceText, "b.docx more.json both.docx --track Al");
    // Word calls a file damaged that has them the other way round.
    expect(await part("both.docx", "word/document.xml")).toMatch(/<w:rPr><w:ins [^>]*Bo[^>]*><w:del [^>]*Al/);
    await run(replaceText, "both.docx none.json c.docx --final");
    const xml = await part("c.docx", "word/document.xml");
    expect(wordsOf(xml)).toBe("One|Three!|New.|Four|Six||Seven|");
    expect(xml.match(/<w:numPr>/g)).toHaveLength(3);
    await run(replaceText, "a.docx a.json d.docx --final");
    expect(wordsOf(await part("d.docx", "word/document.xml"))).toBe("One|More|Three!|New.|Four|Six||Seven|");
    await run(makeWordDocument, "titled.md t.docx");
    await run(replaceText, "t.docx titled.json u.docx --track Bo");
    expect(await part("u.docx", "word/document.xml")).toMatch(
      /<w:b\/>(?:(?!<w:t\b).)*<w:t[^>]*>End\.<\/w:t><\/w:r><w:r>(?!<w:rPr><w:b\/>).*In May/,
    );
  });

  /** With a sign for each level of its clauses, as they are once all changes are accepted. */
  const clausesOf = (xml: string) =>
    (xml.match(/<w:p>.*?<\/w:p>/gs) ?? [])
      .map(
        (one) => "#-·".charAt(Number(/<w:ilvl w:val="(\d)"\/><w:numId w:val="1"/.exec(one)?.[1] ?? 9)) + one,
      )
      .map((one) => wordsOf(one.replace(/<w:(instrText|delText)\b.*?<\/w:\1>/gs, "")))
      .join("");

  test.each([
    {
      after: "a new article",
      changes: { Fees: "Scope\nIt covers all.\nFees" },
      clauses:
        "#Terms|-Words.|#Scope|-It covers all.|#Fees|-Pay all Fees. |-Late:|·two|·three|-See (b), (b)(ii).|#End|-See 3, 3(b)(ii) above, note 2, clause 2(b).|",
      notes: "First: 3|Second: 3|",
      linesToCheck: ["3, 3(b)(ii) above, note 2, ⟦clause 2(b).⟧"],
    },
    {
      after: "a new article that ends like the next one, and names it",
      changes: { Fees: "Trustees\nThey pay the Fees in May.\nFees" },
      clauses:
        "#Terms|-Words.|#Trustees|-They pay the Fees in May.|#Fees|-Pay all Fees. |-Late:|·two|·three|-See (b), (b)(ii).|#End|-See 3, 3(b)(ii) above, note 2, clause 2(b).|",
      notes: "First: 3|Second: 3|",
      linesToCheck: ["3, 3(b)(ii) above, note 2, ⟦clause 2(b).⟧"],
    },
    {
      after: "an article moves with its clauses, a footnote and the places that references lead to",
      changes: {
        Fees: "",
        "Pay all Fees.": "",
        "Late:": "",
        two: "",
        three: "",
        "See (b), (b)(ii).": "",
        Terms: "Fees\nPay all Fees.\nLate:\ntwo\nthree\nSee (b), (b)(ii).\nTerms",
      },
      clauses:
        "#Fees|-Pay all Fees. |-Late:|·two|·three|-See (b), (b)(ii).|#Terms|-Words.|#End|-See 1, 1(b)(ii) above, note 1, clause 2(b).|",
      notes: "Second: 1|First: 1|",
      linesToCheck: ["1, 1(b)(ii) above, note 1, ⟦clause 2(b).⟧"],
    },
    {
      after: "clauses are struck out, one with its footnote",
      changes: { "Words.": "", "Pay all Fees.": "" },
      clauses:
        "#Terms|#Fees|-Late:|·two|·three|-See (a), (a)(ii).|#End|-See 2, 2(a)(ii) above, note 1, clause 2(b).|",
      notes: "Second: 2|",
      notesTakenOut: ["First: 2"],
      linesToCheck: ["2, 2(a)(ii) above, note 1, ⟦clause 2(b).⟧"],
    },
    {
      after: "the clause is struck out that two of them lead to",
      changes: { three: "", Late: "Above.\nLate" },
      clauses:
        "#Terms|-Words.|#Fees|-Pay all Fees. |-Above.|-Late:|·two|-See (c), (b)(ii).|#End|-See 2, 2(b)(ii) above, note 2, clause 2(b).|",
      notes: "First: 2|Second: 2|",
      referencesToCheck: {
        "(c), [(b)(ii)].": "taken out",
        "2, [2(b)(ii) above], note": "taken out",
      },
      linesToCheck: ["2, 2(b)(ii) above, note 2, ⟦clause 2(b).⟧"],
    },
    {
      after: "a clause is struck out with the references in it",
      changes: { "See (b), (b)(ii).": "" },
      clauses:
        "#Terms|-Words.|#Fees|-Pay all Fees. |-Late:|·two|·three|#End|-See 2, 2(b)(ii) above, note 2, clause 2(b).|",
      notes: "First: 2|Second: 2|",
      fields: 3,
      linesToCheck: ["2, 2(b)(ii) above, note 2, ⟦clause 2(b).⟧"],
    },
    {
      after: "the last clause is struck out, and its number with it",
      changes: { "See 2, 2(b)(ii) above, note 2, clause 2(b).": "" },
      clauses: "#Terms|-Words.|#Fees|-Pay all Fees. |-Late:|·two|·three|-See (b), (b)(ii).|#End|",
      notes: "First: 2|Second: 2|",
      fields: 2,
    },
  ])(
    "references show the numbers of their clauses after $after",
    async ({ changes, clauses, notes, fields = 5, ...told }) => {
      const { run, part } = desk({ "a.docx": await sampleContract(), "c.json": changes, "none.json": {} });
      for (const option of ["", " --final", " --track Bo"]) {
        const answer = await run(replaceText, `a.docx c.json b.docx${option}`);
        expect(answer.referencesToCheck).toEqual(told.referencesToCheck);
        expect(answer.linesToCheck).toEqual(told.linesToCheck);
        expect(answer.notesTakenOut).toEqual(told.notesTakenOut);
        if (option.includes("Bo")) await run(replaceText, "b.docx none.json b.docx --final");
        // An end of a text that was struck out with marks stays as an empty line.
        expect(clausesOf(await part("b.docx", "word/document.xml")).replace(/\|\|$/, "|")).toBe(clauses);
        expect(clausesOf(await part("b.docx", "word/footnotes.xml"))).toBe(notes);
        // Word would write the text of one that is left behind again.
        const left = (await part("b.docx", "word/document.xml")).match(/"begin"|<w:fldSimple/g) ?? [];
        expect(left).toHaveLength(fields);
      }
    },
  );

  test("references follow a list that grows in a template, and a chapter that is added to a report", async () => {
    const levels = [{ level: 0, format: "decimal", text: "%1" }] as const;
    const heading1 = { paragraph: { numbering: { reference: "chapters", level: 0 } } };
    const chapter = (text: string) =>
      new Paragraph({
        heading: "Heading1",
        children: [new Bookmark({ id: text, children: [new TextRun(text)] })],
      });
    const words = [new TextRun("See "), new SimpleField("REF Results \\r", "2"), new TextRun(" and 9.")];
    const report = new Document({
      styles: { default: { heading1 } },
      numbering: { config: [{ reference: "chapters", levels }] },
      sections: [{ children: [chapter("Aim"), new Paragraph({ children: words }), chapter("Results")] }],
    });
    const { run, part, at } = desk({
      "a.docx": await sampleContract(),
      "c.json": { "Pay all Fees.": "{{fees}}" },
      "d.json": { fees: ["One.", "Two."] },
      "e.json": [{ fees: ["One.", "Two."] }, { fees: ["Three."] }],
      "report.docx": await Packer.toBuffer(report),
      "new.md": "---\nafter: See\nbefore: Results\n---\n# Scope\nAll.",
    });
    await run(replaceText, "a.docx c.json t.docx");
    await run(fillTemplate, "t.docx d.json b.docx");
    expect(clausesOf(await part("b.docx", "word/document.xml"))).toContain(
      "-One. |-Two. |-Late:|·two|·three|-See (c), (c)(ii).|",
    );
    // A contract for each record counts for itself.
    await run(fillTemplate, "t.docx e.json e.docx");
    const contracts = await OfficePackage.open(readFileSync(at("e.docx")), "e.docx");
    const numbers = [...(await clauseNumbersIn(contracts)).values()].map(({ label }) => label);
    expect(numbers.join(" ")).toBe(
      "1. (a) 2. (a) (b) (c) (i) (ii) (d) 3. (a) 1. (a) 2. (a) (b) (i) (ii) (c) 3. (a)",
    );
    expect(wordsOf(await part("e.docx", "word/document.xml"))).toMatch(
      /\(c\), \(c\)\(ii\).*\(b\), \(b\)\(ii\)/s,
    );
    expect(clausesOf(await part("e.docx", "word/footnotes.xml"))).toBe(
      "First: 2|Second: 2|First: 2|Second: 2|",
    );
    await run(makeWordDocument, "new.md c.docx --template report.docx");
    expect(wordsOf(await part("c.docx", "word/document.xml"))).toBe("Aim|See 3 and 9.|Scope|All.|Results|");
  });

  test("a new article looks like the next one, and a new clause is seen though a hidden note stands before it", async () => {
    const heading = (text: string) => new Paragraph({ text, heading: "Heading1" });
    const note = new TextRun({ text: " Ask Bo.", vanish: true });
    const children = [
      ...[heading("Fees"), new Paragraph({ children: [new TextRun("Pay."), note] })],
      ...[heading("Term"), new Paragraph("One year."), heading("Law"), new Paragraph("England.")],
    ];
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "c.json": {
        Term: "Secrecy\nSay nothing.\nNor write.\nTerm",
        Law: "Law\nOf courts.\nOf judges.",
        "Pay. Ask Bo.": "Pay. Ask Bo.\nPay soon.",
      },
    });
    await run(replaceText, "a.docx c.json b.docx --track Bo");
    const paragraphs = (await part("b.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/g) ?? [];
    const lines = paragraphs.map((one) => (one.includes("Heading1") ? "# " : "") + wordsOf(one));
    expect(lines.join("")).toBe(
      "# Fees|Pay. Ask Bo.|Pay soon.|# Secrecy|Say nothing.|Nor write.|# Term|One year.|# Law|Of courts.|Of judges.|England.|",
    );
    expect(paragraphs.filter((one) => one.includes("vanish"))).toHaveLength(1);
    expect(paragraphs.filter((one) => one.includes("<w:ins "))).toHaveLength(6);
  });

  test("a new article stands before one that is numbered and set in bold by hand", async () => {
    const heading = (text: string) => new Paragraph({ children: [new TextRun({ text, bold: true })] });
    const children = [
      heading("§ 1 Rent"),
      new Paragraph("500."),
      heading("§ 2 Term"),
      new Paragraph("A year."),
    ];
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "c.json": { "§ 2 Term": "§ 2 Pets\nDogs may stay.\n§ 3 Term" },
    });
    await run(replaceText, "a.docx c.json b.docx");
    const paragraphs = (await part("b.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/g) ?? [];
    expect(paragraphs.map((one) => (one.includes("<w:b/>") ? "# " : "") + wordsOf(one)).join("")).toBe(
      "# § 1 Rent|500.|# § 2 Pets|Dogs may stay.|# § 3 Term|A year.|",
    );
  });

  test("a phrase is found with its tab, and a number that was typed before one goes with its clause", async () => {
    const lines = ["§ 7\tPets\t2", "(1)\tDogs may stay.", "(2)\tCats may not.", "Sum:\tAll", "3\t"];
    const children = lines.map((text) => new Paragraph({ children: [new TextRun({ text })] }));
    const { run, part } = desk({
      "a.docx": await Packer.toBuffer(new Document({ sections: [{ children }] })),
      "c.json": {
        "§ 7\tPets\t2": "§ 7\tAnimals\t3",
        "(1)\tDogs may stay.": "(1)\tDogs may play.\n(2)\tSo may birds.",
        "Cats may not.": "",
        All: "",
        "3\t": "5\t",
      },
      "none.json": {},
    });
    for (const mode of ["", " --track Bo"]) {
      await run(replaceText, `a.docx c.json b.docx${mode}`);
      if (mode) await run(replaceText, "b.docx none.json b.docx --final");
      const xml = await part("b.docx", "word/document.xml");
      expect(wordsOf(xml.replace(/<w:tab\/>/g, "→"))).toBe(
        "§ 7→Animals→3|(1)→Dogs may play.|(2)→So may birds.|Sum:→|5→|",
      );
    }
  });

  test("a sentence that is written anew is marked only where it differs, and keeps its look there", async () => {
    const { run, part } = desk({
      "a.md": "The liability of the Supplier is limited to **£250,000** for each year.",
      "a.json": {
        "The liability of the Supplier is limited to £250,000 for each year.":
          "The liability of each party is limited to £500,000 for each year.",
      },
    });
    await run(makeWordDocument, "a.md a.docx");
    await run(replaceText, "a.docx a.json b.docx --track Bo");
    const runs =
      (await part("b.docx", "word/document.xml")).match(/<w:(?:ins|del) .*?<\/w:(?:ins|del)>/g) ?? [];
    expect(runs.map((one) => `${/<w:b\/>/.test(one) ? "bold " : ""}${wordsOf(one)}`)).toEqual([
      "the Supplier",
      "each party",
      "bold 250,000",
      "bold 500,000",
    ]);
  });

  test("a final text has no tracked changes and no comments, also where paragraphs and rows went", async () => {
    const paragraph = (text: string, mark = "") => `<w:p><w:pPr><w:rPr>${mark}</w:rPr></w:pPr>${text}</w:p>`;
    const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
    const gone = (text: string) => `<w:del><w:r><w:delText>${text}</w:delText></w:r></w:del>`;
    const row = (text: string, mark = "") => `<w:tr><w:trPr>${mark}</w:trPr><w:tc>${text}</w:tc></w:tr>`;
    const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${[
      paragraph(`<w:commentRangeStart/>${run("One")}${gone("1")}<w:r><w:commentReference/></w:r>`),
      paragraph(gone("Two"), "<w:del/>"),
      paragraph(run("Three, "), "<w:del/>"),
      paragraph(`<w:ins>${run("twelve")}</w:ins>${run(" months")}`, "<w:ins/>"),
      `<w:tbl>${row(paragraph(gone("old")), "<w:del/>")}${row(paragraph(run("kept")))}</w:tbl>`,
    ].join("")}</w:body></w:document>`;
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    zip.file("word/comments.xml", "<w:comments xmlns:w='w'><w:comment>Why?</w:comment></w:comments>");
    const files = { "t.docx": await zip.generateAsync({ type: "uint8array" }), "none.json": {} };
    const { run: call, part } = desk({ ...files, "back.json": { "Three, twelve": "Three, six" } });
    await call(replaceText, "t.docx none.json all.docx --final");
    const made = await part("all.docx", "word/document.xml");
    expect(wordsOf(made)).toBe("One|Three, twelve months|kept|");
    expect(made).not.toMatch(/<w:(?:ins|del|comment)/);
    expect(await part("all.docx", "word/comments.xml")).not.toContain("Why?");
    await call(replaceText, "t.docx back.json o.docx --final");
    expect(wordsOf(await part("o.docx", "word/document.xml"))).toBe("One|Three, six months|kept|");
  });

  test("a final text tells what Word hides in it, also by a style, until it is taken out", async () => {
    const run = (text: string, format = "") => `<w:r><w:rPr>${format}</w:rPr><w:t>${text}</w:t></w:r>`;
    const inWord = (name: string, content: string) =>
      `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`;
    const inside = `<w:pPr><w:pStyle w:val="Deeper"/></w:pPr>`;
    const xml = inWord(
      "document",
      `<w:body><w:p>${run("Pay.")}${run("Ask ", "<w:vanish/>")}${run("Bo.", "<w:vanish/>")}</w:p><w:p>${inside}${run("Too much?")}${run("Sign.", '<w:vanish w:val="0"/>')}</w:p></w:body>`,
    );
    const styles = inWord(
      "styles",
      '<w:style w:styleId="Inside"><w:rPr><w:vanish/></w:rPr></w:style><w:style w:styleId="Deeper"><w:basedOn w:val="Inside"/></w:style>',
    );
    const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
    const content = await zip.file("word/styles.xml", styles).generateAsync({ type: "uint8array" });
    const { run: call, part } = desk({
      "t.docx": content,
      "none.json": {},
      "out.json": { "Ask Bo.": "", "Too much?": "" },
      "all.json": { "Pay.Ask Bo.": "Pay now!" },
    });
    expect(await call(replaceText, "t.docx none.json a.docx --final")).toMatchObject({
      hiddenText: ["Ask Bo.", "Too much?"],
    });
    expect(await call(replaceText, "t.docx out.json b.docx --final")).not.toHaveProperty("hiddenText");
    expect(wordsOf(await part("b.docx", "word/document.xml"))).toBe("Pay.|Sign.|");
    // A tracked deletion would show it after one click.
    expect(await call(replaceText, "t.docx none.json c.docx --final")).toHaveProperty("hiddenText");
    expect(await call(replaceText, "t.docx out.json d.docx --track Ann")).not.toHaveProperty("hiddenText");
    expect(await part("d.docx", "word/document.xml")).not.toMatch(/Ask|Bo|Too much|<w:del /);
    await call(replaceText, "t.docx all.json e.docx --track Ann");
    const marked = await part("e.docx", "word/document.xml");
    expect(marked).toMatch(/Pay<.*<w:ins .* now!/);
    expect(marked).not.toMatch(/Ask|vanish\/>.* now!/);
  });
});

test("the fields of a form have the words that are printed beside them, and in a table those of row and column", async () => {
  const pdf = await PDFDocument.create();
  const [page, form] = [pdf.addPage([400, 300]), pdf.getForm()];
  const field = (name: string, x: number, y: number) =>
    form.createTextField(name).addToPage(page, { x, y, width: 80, height: 16 });
  const print = (text: string, x: number, y: number) => page.drawText(text, { x, y, size: 10 });
  print("Name, first name:", 20, 254);
  field("f1", 120, 250);
  print("Team", 220, 270);
  field("f2", 220, 250);
  for (const [index, head] of ["from", "to"].entries()) print(head, 60 + 90 * index, 220);
  for (const row of [1, 2]) {
    print(`${row}.`, 20, 220 - 20 * row);
    for (const column of [0, 1]) field(`r${row}c${column}`, 60 + 90 * column, 216 - 20 * row);
  }
  const kind = form.createRadioGroup("g");
  for (const [index, text] of ["Paid", "Unpaid"].entries()) {
    kind.addOptionToPage(String(index), page, { x: 20 + 90 * index, y: 100, width: 12, height: 12 });
    print(text, 36 + 90 * index, 102);
  }
  const { run } = desk({ "f.pdf": await pdf.save() });
  const { fields } = await run(fillPdfForm, "f.pdf");
  expect(fields.map(({ label, optionLabels }: Record<string, unknown>) => label ?? optionLabels)).toEqual([
    ...["Name, first name:", "Team", "1. from", "1. to", "2. from", "2. to"],
    ["Paid", "Unpaid"],
  ]);
});

test("a filled form says how long its answers are, since many allow only so many words", async () => {
  const [aim, short] = ["We buy a tent for the fair in May, and one for June.", "A tent. ".repeat(5)];
  const { run } = desk({
    "t.md": "Aim (at most 10 words): {{name}}",
    "f.pdf": await sampleForm(),
    "one.json": { name: aim },
    "two.json": [{ name: short }, { name: aim }, { name: "-" }],
  });
  await run(makeWordDocument, "t.md t.docx");
  const lengths = ["name: 13 words, 52 characters"];
  for (const name of ["one", "two"])
    expect(await run(fillTemplate, `t.docx ${name}.json o.docx`)).toMatchObject({ lengths });
  expect(await run(fillPdfForm, "f.pdf one.json o.pdf")).toMatchObject({ lengths });
});

test("the fields of an Arabic form have the words on their right, as they are read, and take Arabic ones", async () => {
  const pdf = await PDFDocument.create();
  const [page, font, form] = [pdf.addPage([300, 100]), await pdf.embedFont("Helvetica"), pdf.getForm()];
  for (const [index, letter] of ["A", "B"].entries()) {
    page.drawText(letter, { x: 270 - 160 * index, y: 54, size: 10, font });
    form.createTextField(letter).addToPage(page, { x: 180 - 160 * index, y: 50, width: 80, height: 16 });
  }
  page.drawText("B", { x: 280, y: 54, size: 10, font });
  await pdf.flush();
  // So the letters read as Arabic without an Arabic font.
  const letters = pdf.context.stream(
    "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfrange <41> <42> <0627> endbfrange endcmap",
  );
  pdf.context.lookup(font.ref, PDFDict).set(PDFName.of("ToUnicode"), pdf.context.register(letters));
  const { run, at } = desk({
    "f.pdf": await pdf.save(),
    "v.json": { A: "صيدلية الشفاء" },
    "s.json": [{ text: "صيدلية الشفاء", x: 20, y: 20 }],
  });
  expect((await run(fillPdfForm, "f.pdf")).fields).toMatchObject([{ label: "ب ا" }, { label: "ب" }]);
  expect(await run(fillPdfForm, "f.pdf v.json o.pdf")).toMatchObject({ filled: 1 });
  expect((await run(fillPdfForm, "o.pdf")).fields).toMatchObject([{ value: "صيدلية الشفاء" }, { value: "" }]);
  // Its letters join only in a picture. One of the two is its transparency.
  expect(readFileSync(at("o.pdf"), "latin1").match(/\/Subtype ?\/Image/g)).toHaveLength(2);
  // Nobody who reads the text of these finds what was filled in.
  const note = expect.stringContaining("which are not empty");
  expect(await run(fillPdfForm, "f.pdf v.json flat.pdf --flatten")).toMatchObject({ note });
  expect(await run(editPdf, "stamp f.pdf s.json stamped.pdf")).toMatchObject({ note });
});

test("a form stores and shows its values, and names the required fields that are empty", async () => {
  const { run, pages } = desk({
    "f.pdf": await sampleForm(),
    "v.json": { name: "Ann", country: "Oman", newsletter: true },
  });
  expect(await run(fillPdfForm, "f.pdf v.json o.pdf")).toMatchObject({ filled: 3, emptyRequired: ["phone"] });
  expect((await run(fillPdfForm, "o.pdf")).fields).toMatchObject([
    { value: "Ann", page: 1 },
    { value: "Oman" },
    { value: true },
    { value: "" },
  ]);
  await run(fillPdfForm, "f.pdf v.json flat.pdf --flatten");
  expect(await pages("flat.pdf")).toEqual(["Ann Oman"]);
});

test.each<[string, Command, string]>([
  ["USAGE", makeWordDocument, "a.md"],
  // Another program's option would be dropped without a word.
  ["USAGE", makeWordDocument, "a.md a.docx --track Ann"],
  ["WRONG_FORMAT", makeWordDocument, "a.md o.doc"],
  ["NOT_FOUND", makeWordDocument, "picture.md o.docx"],
  ["WRONG_FORMAT", makeWordDocument, "bitmap.md o.docx"],
  ["INVALID_INPUT", makePresentation, "wrong.json o.pptx"],
  ["FONT_MISSING", makePdf, "a.md o.pdf"],
  ["SAME_FILE", fillTemplate, "t.docx wrong.json t.docx"],
  ["TEXT_NOT_FOUND", replaceText, "t.docx wrong.json o.docx"],
  ["INVALID_VALUE", fillPdfForm, "f.pdf wrong.json o.pdf"],
  ["NO_SUCH_PAGE", editPdf, "pages f.pdf 1-2 o.pdf"],
  ["DAMAGED", renderDocument, "text.docx"],
  ["LIBREOFFICE_MISSING", renderDocument, "t.docx"],
])("%s is told, and nothing is written", async (error, command, line) => {
  const samples = { "t.docx": await sampleTemplate(), "f.pdf": await sampleForm() };
  const { run, at } = desk({
    ...samples,
    "a.md": "中文",
    "picture.md": "![](none.png)",
    "bitmap.md": "![](a.bmp)",
    "a.bmp": "BM",
    "text.docx": "text",
    "wrong.json": { country: "Mars" },
  });
  expect(await run(command, line)).toMatchObject({ ok: false, error, message: expect.any(String) });
  expect(["o.docx", "o.pptx", "o.pdf"].map(at).filter(existsSync)).toEqual([]);
});

test("dates, telephone numbers and names stand in one line where a table has the room", () => {
  const long = "It can stay until 22 January; after that each week costs 380 pounds extra.";
  const tables = [
    {
      room: { letters: 18, width: 510, padding: 8 },
      cells: ["Karl Hartwell", "Management", "101", "07700 900101"],
    },
    { room: { letters: 9.5, width: 451, padding: 8 }, cells: ["1", long, "Martha Quint", "15 Dec 2026"] },
  ];
  for (const { room, cells } of tables) {
    const shares = columnShares([cells], room);
    const lettersIn = shares.map((share) => (share * room.width - 2 * room.padding) / (0.55 * room.letters));
    const broken = cells.filter((cell, column) => cell !== long && cell.length > (lettersIn[column] ?? 0));
    expect(broken).toEqual([]);
    expect(shares.reduce((sum, share) => sum + share)).toBeCloseTo(1);
  }
});

test("a column of figures keeps its width beside wordy columns, and an empty one has room for an entry", () => {
  const words = "Delivery within thirty days of the order. ".repeat(3);
  const [, , figures = 0] = columnShares([[words, words, "12,400.00", words]]);
  const [label = 0, entry = 0] = columnShares([
    ["Department", ""],
    ["From", ""],
  ]);
  expect(entry).toBeGreaterThan(label);
  const [pagePoints, paddingPoints, digitPoints] = [451, 16, 6.2];
  expect(figures * pagePoints - paddingPoints).toBeGreaterThan(9 * digitPoints);
});

test("what the user has changed or made is never made anew", async () => {
  const { run, at } = desk({ "a.md": "# Plan", "b.md": "# Plan\n\nMore", "own.docx": "the user's" });
  await run(makeWordDocument, "a.md a.docx");
  expect(await run(makeWordDocument, "b.md a.docx")).toMatchObject({ ok: true });
  writeFileSync(at("a.docx"), "edited in Word");
  for (const name of ["a.docx", "own.docx"]) {
    const before = readFileSync(at(name));
    const answer = await run(makeWordDocument, `b.md ${name}`);
    expect(answer).toMatchObject({
      ok: false,
      error: "CHANGED_SINCE",
      message: expect.stringContaining("Name another file"),
    });
    expect(readFileSync(at(name))).toEqual(before);
  }
});

test("what was made is made anew, also when its last change was taken back, or a work folder stands beside it", async () => {
  const { run, at } = desk({ "a.md": "# Plan", "b.md": "# Plan\n\nMore" });
  for (const folder of [".tovix-work", "client"]) mkdirSync(at(folder));
  writeFileSync(at(".tovix-work/.gitignore"), "*");
  await run(makeWordDocument, "a.md client/a.docx");
  const first = readFileSync(at("client/a.docx"));
  mkdirSync(at("client/.tovix-work"));
  const make = () => run(makeWordDocument, "b.md client/a.docx");
  expect(await make()).toMatchObject({ ok: true });
  writeFileSync(at("client/a.docx"), first);
  expect(await make()).toMatchObject({ error: "UNDOES_CHANGES", undone: { lost: [], back: ["More"] } });
  expect(await make()).toMatchObject({ ok: true });
});

test("rows are put in above a row of totals, and all that names cells by their place goes along", async () => {
  const columns = [
    { header: "Item" },
    { header: "Price", format: "decimal", total: "sum" },
    { header: "So far", format: "decimal", formula: "=SUM(B$2:B{row})" },
    { header: "Share", format: "percent", formula: "=B{row}/SUM(B$2:B$3)" },
    { header: "Of all", format: "percent", formula: "=B{row}/B4" },
  ];
  const rows = [
    ["Rent", 100],
    ["Power", 20],
  ];
  const summary = {
    name: "Year's end",
    columns: [{ header: "Sum" }],
    rows: [["=Costs!B4"], ["=MAX(Costs!B2:B3)"], ["=SUM(Costs!B3:C3)"]],
  };
  const { run, at } = desk({
    "w.json": { sheets: [{ name: "Costs", columns, rows }, summary] },
    "c.json": { "Costs!E1": { chart: "column", of: "A1:B3" } },
    "i.json": {
      "Costs!A4": {
        insert: [
          ["Post", 5],
          ["Phone", 7],
        ],
      },
      "Costs!A2": { insert: [["Loan", 9]] },
      "Debts!A3": { insert: [["Bo"]] },
      "Costs!B3": 21,
    },
    "over.json": { "Costs!A2": [["Rent"], ["Power"], ["Post"]] },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  const book = await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"));
  const [costs] = book.worksheets;
  costs?.addConditionalFormatting({
    ref: "B2:B3",
    rules: [{ type: "cellIs", operator: "greaterThan", formulae: ["$B$4/2"], priority: 1, style: {} }],
  });
  costs?.mergeCells("A6:B6");
  book.definedNames.add("Costs!$B$2:$B$3", "Prices");
  const table = { name: "T", ref: "A1", totalsRow: true, columns: [{ name: "Who" }], rows: [["Ann"]] };
  book.addWorksheet("Debts").addTable(table);
  await book.xlsx.writeFile(at("w.xlsx"));
  await run(setCells, "w.xlsx c.json");
  // "Post" would take the place of the sum, which leaves it out.
  expect(await run(setCells, "w.xlsx over.json")).toMatchObject({ error: "OVER_TOTALS" });
  expect(await run(setCells, "w.xlsx i.json")).not.toHaveProperty("formulasEndingAbove");

  const changed = await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"));
  const shown = changed.worksheets.map((sheet) =>
    (sheet.getSheetValues() as unknown[][])
      .slice(2)
      .map((row) => row.slice(1).map((cell) => (cell as { formula?: string })?.formula ?? cell)),
  );
  expect(shown[0]?.slice(0, 6)).toEqual([
    ["Loan", 9, "SUM(B$2:B2)", "B2/SUM(B$2:B$6)", "B2/B7"],
    ["Rent", 100, "SUM(B$2:B3)", "B3/SUM(B$2:B$6)", "B3/B7"],
    ["Power", 21, "SUM(B$2:B4)", "B4/SUM(B$2:B$6)", "B4/B7"],
    ["Post", 5, "SUM(B$2:B5)", "B5/SUM(B$2:B$6)", "B5/B7"],
    ["Phone", 7, "SUM(B$2:B6)", "B6/SUM(B$2:B$6)", "B6/B7"],
    ["Total", "SUM(B2:B6)"],
  ]);
  expect(shown[1]).toEqual([["Costs!B7"], ["MAX(Costs!B2:B6)"], ["SUM(Costs!B4:C4)"]]);
  expect(changed.definedNames.getRanges("Prices").ranges).toEqual(["Costs!$B$2:$B$6"]);
  const zip = await JSZip.loadAsync(readFileSync(at("w.xlsx")));
  const sheet = await zip.file("xl/worksheets/sheet1.xml")?.async("string");
  expect(sheet).toMatch(/<conditionalFormatting sqref="B2:B6">.*<formula>\$B\$7\/2<.*/);
  expect(sheet).toContain('<mergeCell ref="A9:B9"');
  expect(await zip.file("xl/charts/chart1.xml")?.async("string")).toContain("$B$2:$B$6");
  // Excel calls a file damaged whose filter ends elsewhere than the rows above the totals.
  expect(await zip.file("xl/tables/table1.xml")?.async("string")).toMatch(/ ref="A1:A4".* ref="A1:A3"/);
});

test.each([
  ["SUM(B2:B4)+B5", "SUM(B2:B6)+B7"],
  ['LOG10(B9)&"B9"&[1]S!B9&T[B9]&Q1_B9', 'LOG10(B11)&"B9"&[1]S!B9&T[B9]&Q1_B9'],
  ["'S'!$B$5*Other!B5+'It''s'!B5", "'S'!$B$7*Other!B5+'It''s'!B5"],
  ["COUNTA($1:$4)+COUNTA(5:5)+SUM(B:B)", "COUNTA($1:$6)+COUNTA(7:7)+SUM(B:B)"],
])("the formula %s follows two rows that are put in as row 5", (formula, moved) => {
  expect(formulaAfter(formula, "S", { sheet: "S", at: 5, count: 2 }, () => true)).toBe(moved);
});

test("a month's column is put in before the sum of the year, and all that names cells by their place goes along", async () => {
  const month = (number: number) => ({
    header: `M${number}`,
    format: "decimal",
    width: 9,
    formula: `=SUMIFS(Data!B:B,Data!A:A,${number})`,
    total: "sum",
  });
  const summary = {
    name: "Summary",
    columns: [
      { header: "Region" },
      month(1),
      month(2),
      { header: "Year", formula: "=SUM(B{row}:C{row})" },
      { header: "Growth", formula: "=C{row}/B{row}" },
    ],
    rows: [["North"], ["South"]],
  };
  const data = { name: "Data", columns: [{ header: "Month" }, { header: "Sum" }], rows: [[1, 5]] };
  const targets = {
    name: "Targets",
    columns: [{ header: "Left" }],
    rows: [["=9-Summary!D2"], ["=SUM(Summary!C2:C3)"]],
  };
  const own = (number: number) => `=SUMIFS(Data!B:B,Data!A:A,${number})`;
  const { run, at, part } = desk({
    "w.json": { sheets: [summary, data, targets] },
    "chart.json": { "Summary!G1": { chart: "column", of: "A1:C2" } },
    "short.json": { "Summary!D1": { insertColumn: ["M3"] } },
    "twice.json": { "Summary!D1": { insertColumn: ["M3"] }, "Summary!D2": { insertColumn: [4] } },
    "i.json": { "Summary!D1": { insertColumn: ["M3", own(3), own(3)] }, "Summary!E2": 7 },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  await run(setCells, "w.xlsx chart.json");
  const before = readFileSync(at("w.xlsx"));
  // A copy of its neighbour would show that month once more.
  expect(await run(setCells, "w.xlsx short.json")).toMatchObject({
    error: "FORMULAS_DIFFER",
    beside: { C2: own(2), C3: own(2) },
  });
  expect(await run(setCells, "w.xlsx twice.json")).toMatchObject({ error: "SAME_PLACE" });
  expect(readFileSync(at("w.xlsx"))).toEqual(before);
  expect(await run(setCells, "w.xlsx i.json")).toMatchObject({
    chartsGrown: 1,
    formulasFilledRight: ["Summary!D4"],
    formulasOnColumnBeside: { "Summary!F3": "=C3/B3", "Targets!A3": "=SUM(Summary!C2:C3)" },
  });

  const changed = await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"));
  const formulas = (sheet: string, ...cells: string[]) =>
    cells.map((cell) => changed.getWorksheet(sheet)?.getCell(cell).formula);
  expect(formulas("Summary", "C2", "D2", "E2", "E3", "C4", "D4")).toEqual(
    [own(2), own(3), "=SUM(B2:D2)", "=SUM(B3:D3)", "=SUM(C2:C3)", "=SUM(D2:D3)"].map((one) => one.slice(1)),
  );
  expect(formulas("Targets", "A2")).toEqual(["9-Summary!E2"]);
  const look = (cell: string) => changed.getWorksheet("Summary")?.getCell(cell).numFmt;
  expect(look("D3")).toBe(look("C3"));
  expect(changed.getWorksheet("Summary")?.getColumn("D").width).toBe(9);
  expect(await part("w.xlsx", "xl/charts/chart1.xml")).toContain("$B$1:$D$1");

  // Excel calls a file damaged whose table names other columns than its cells do.
  const book = new ExcelJS.Workbook();
  const columns = ["Who", "April", "May", "June", "Sum", "Lately"].map((name) => ({ name }));
  const sum = { formula: "SUM(T[[#This Row],[April]:[June]])" };
  const lately = { formula: "SUM(T[[#This Row],[May]:[June]])" };
  const debts = book.addWorksheet("Debts");
  debts.addTable({ name: "T", ref: "A1", columns, rows: [["Ann", 4, 5, 6, sum, lately]] });
  debts.getColumn(4).hidden = true;
  await book.xlsx.writeFile(at("t.xlsx"));
  writeFileSync(at("t.json"), JSON.stringify({ "Debts!E1": { insertColumn: ["July", 7] } }));
  expect(await run(setCells, "t.xlsx t.json")).toMatchObject({
    formulasEndingBeside: { "Debts!G2": `=${lately.formula}` },
  });
  const table = await part("t.xlsx", "xl/tables/table1.xml");
  expect(table).toMatch(/ ref="A1:G2".* count="7".* name="June".* name="July".* name="Sum"/s);
  const grown = (await new ExcelJS.Workbook().xlsx.readFile(at("t.xlsx"))).getWorksheet("Debts");
  expect(grown?.getCell("F2").formula).toBe("SUM(T[[#This Row],[April]:[July]])");
  expect([4, 5].map((column) => grown?.getColumn(column).hidden)).toEqual([true, false]);
});

test("a new month and a new customer join the charts and the sums, and a total joins no chart", async () => {
  const month = (header: string) => ({ header, format: "decimal", total: "sum" });
  const columns = [{ header: "Client" }, month("Jan"), month("Feb"), month("All")];
  const sum = { formula: "=SUM(B{row}:C{row})" };
  const rows = [
    ["Ann", 1200.5, 2],
    ["Bo", 3, 4],
  ];
  const { run, at, part, sheet } = desk({
    "w.json": { sheets: [{ name: "S", columns: [...columns.slice(0, 3), { ...columns[3], ...sum }], rows }] },
    "chart.json": { "S!H1": { chart: "column", of: "A1:C3" } },
    "both.json": { "S!D1": { insertColumn: ["Mar", 5, 6] }, "S!A4": { insert: [["Cy", null, null, 7]] } },
    "sum.json": { "S!A4": { insert: [["Cy"]] }, "S!F2": "=SUM(B2:B3)" },
    // Numbers of clients are no amounts.
    "number.json": { "S!B1": { insertColumn: ["No.", 1001, 1002] } },
    "month.json": { "S!D1": { insertColumn: ["Mar", 5, 6, null] } },
    "client.json": { "S!A4": { insert: [["Cy", null, null, 7, null]] } },
    "plain.json": {
      sheets: [{ name: "P", columns: columns.slice(0, 3).map(({ header }) => ({ header })), rows }],
    },
    "totals.json": {
      A4: [["Total", "=SUM(B2:B3)", "=SUM(C2:C3)"]],
      D1: [["All"], ["=SUM(B2:C2)"], ["=SUM(B3:C3)"]],
    },
    "rows.json": {
      ...{ H1: { chart: "column", of: "A1:C3" }, H20: { chart: "column", of: "A1:C2" } },
      F1: [["Product"], ["=B2*C2"], ["=B3*C3"]],
    },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  await run(setCells, "w.xlsx chart.json");
  const before = readFileSync(at("w.xlsx"));
  // Whether "Cy" has 7 in March or in all nobody can tell, nor which rows the sum means.
  for (const unclear of ["both", "sum"])
    expect(await run(setCells, `w.xlsx ${unclear}.json`)).toMatchObject({ error: "TWO_RUNS_NEEDED" });
  expect(readFileSync(at("w.xlsx"))).toEqual(before);

  await run(setCells, "w.xlsx number.json n.xlsx");
  expect((await sheet("n.xlsx"))?.getCell("E2").formula).toBe("SUM(C2:D2)");
  await run(setCells, "w.xlsx month.json");
  await run(setCells, "w.xlsx client.json");
  const references = async (name: string, number = 1) =>
    Array.from(
      (await part(name, `xl/charts/chart${number}.xml`)).matchAll(/<c:f>'\w'!(.*?)<\/c:f>/g),
      ([, cells]) => cells,
    );
  expect(await references("w.xlsx")).toEqual(
    ["B", "C", "D"].flatMap((column) => [`$${column}$1`, "$A$2:$A$4", `$${column}$2:$${column}$4`]),
  );
  const made = (await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"))).worksheets[0];
  expect(["E4", "D5", "E5"].map((cell) => made?.getCell(cell).formula)).toEqual([
    "SUM(B4:D4)",
    "SUM(D2:D4)",
    "SUM(E2:E4)",
  ]);

  await run(makeWorkbook, "plain.json p.xlsx");
  await run(setCells, "p.xlsx rows.json");
  const old = [await references("p.xlsx"), await references("p.xlsx", 2)];
  expect(await run(setCells, "p.xlsx totals.json")).not.toHaveProperty("formulasFilledDown");
  expect([await references("p.xlsx"), await references("p.xlsx", 2)]).toEqual(old);
});

test("a formula in a new column or row is only written where it means the same cells, however they are counted", async () => {
  const headers = (...names: string[]) => names.map((header) => ({ header }));
  const stock = [
    ["Findings", 10, 2, "signed"],
    ["Kidnapped", 20, 1, null],
  ];
  const year = [
    ["In", 100, 200, "=SUM(B2:C2)"],
    ["Out", 40, 50, "=SUM(B3:C3)"],
    ["Left", "=B2-B3", "=C2-C3", "=D2-D3"],
  ];
  const bill = [
    ["Hours", 2, 50, "=B2*C2"],
    ["Travel", 1, 50, "=B3*C3"],
    ["Total", null, null, "=SUM(D2:D3)"],
    ["Member rate", 0.1],
  ];
  const books = headers("Title", "Price", "Qty", "Notes");
  const { run, at } = desk({
    "w.json": {
      sheets: [
        { name: "Stock", columns: books, rows: stock },
        { name: "Year", columns: headers("", "Jan", "Feb", "Sum"), rows: year },
        { name: "Bill", columns: headers("Item", "Number", "Price", "Sum"), rows: bill },
      ],
    },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  const column = (...insertColumn: unknown[]) => ({ insertColumn });
  const cases: [change: object, isClear: boolean][] = [
    [{ "Stock!C1": column("Sale", "=B2*0.75", "=B3*0.75", "=SUM(C2:C3)") }, true],
    [{ "Stock!C1": column("Sale", '=IF(D2="signed",B2,B2*0.75)') }, false],
    [{ "Stock!C1": column("Sale", '=IF(E2="signed",B2,B2*0.75)') }, false],
    [{ "Stock!C1": column("Value", "=B2*C2") }, false],
    [{ "Stock!C1": column("Price of one", 5, 20, "=B4/SUM(C2:C3)") }, false],
    [{ "Year!D1": column("Mar", 300, 60, "=D2-D3") }, true],
    [{ "Year!D1": column("Mar", 300, "=D2/2") }, false],
    [{ "Bill!A4": { insert: [["Print", 3, 9, "=B4*C4"]] } }, true],
    [{ "Bill!A4": { insert: [["Half of all", null, "=B4/2"]] } }, false],
    [{ "Bill!A4": { insert: [["Discount", null, null, "=-SUM(D2:D3)*B5"]] } }, false],
    [{ "Bill!A4": { insert: [["Discount", null, null, "=-D3*Year!B2"]] }, "Year!B1": column("Dec") }, false],
  ];
  for (const [change, isClear] of cases) {
    writeFileSync(at("c.json"), JSON.stringify(change));
    const answer = await run(setCells, "w.xlsx c.json c.xlsx");
    expect(answer, JSON.stringify(change)).toMatchObject(isClear ? { set: 4 } : { error: "TWO_RUNS_NEEDED" });
  }
});

test("a balance runs on through new rows, and a new subtotal is in no sum, or the sum is named", async () => {
  const columns = [{ header: "Item" }, { header: "In", total: "sum" }, { header: "Balance", total: "=C5" }];
  const rows = [
    ["Opening", 1000, 1000],
    ["Rent", -500, "=C2+B3"],
    ["Pay", 700, "=C3+B4"],
    ["Food", -60, "=C4+B5"],
  ];
  const half = [["Half", "=SUM(B2:B3)"]];
  const fee = { header: "Fee", formula: "=A{row}*90", total: "sum" };
  const { run, sheet } = desk({
    "w.json": { sheets: [{ name: "Cash", columns, rows }] },
    "bill.json": {
      sheets: [{ name: "Bill", columns: [{ header: "Hours" }, fee], rows: [[2]] }],
    },
    "item.json": { A3: { insert: [[3]] } },
    "first.json": { A3: { insert: [["Post", -1]] } },
    "later.json": {
      A5: {
        insert: [
          ["Phone", -20],
          ["Gas", -30],
        ],
      },
    },
    "moved.json": { A3: { insert: [["Tax", -9]] }, A5: { insert: [["Tip", "=B5/10"]] } },
    "below.json": { A9: { insert: [["All", "=SUM(B2:B8)"]] } },
    "between.json": { A4: { insert: half } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  for (const rows of ["first", "later"]) await run(setCells, `w.xlsx ${rows}.json`);
  const balance = (await sheet("w.xlsx"))?.getColumn(3).values.slice(3);
  expect(balance?.map((cell) => (cell as { formula?: string }).formula)).toEqual([
    ...[3, 4, 5, 6, 7, 8].map((row) => `C${row - 1}+B${row}`),
    "C8",
  ]);
  // Its row 5 is another one then.
  expect(await run(setCells, "w.xlsx moved.json")).toMatchObject({ error: "TWO_RUNS_NEEDED" });
  expect(await run(setCells, "w.xlsx below.json")).not.toHaveProperty("formulasStillTakingItIn");
  expect((await sheet("w.xlsx"))?.getCell("B10").formula).toBe("SUM(B2:B8)");
  expect(await run(setCells, "w.xlsx between.json")).toMatchObject({
    formulasStillTakingItIn: ["Cash!B10:B11"],
  });
  expect((await sheet("w.xlsx"))?.getCell("C5").formula).toBe("C3+B5");

  await run(makeWorkbook, "bill.json b.xlsx");
  await run(setCells, "b.xlsx item.json");
  expect((await sheet("b.xlsx"))?.getCell("B3").formula).toBe("A3*90");
});

test("a closing balance is named that new rows leave behind, and a sum over the only item takes in one above it", async () => {
  const headers = (...names: string[]) => names.map((header) => ({ header }));
  const cash = [
    ["Opening", 1000, 1000],
    ["Rent", -500, "=C2+B3"],
    ["Pay", 700, "=C3+B4"],
    [null, null, null],
    ["Closing", null, "=C4"],
  ];
  const newest = [
    ["Pay", 700, "=C3+B2"],
    ["Rent", -500, "=C4+B3"],
    ["Opening", 1000, 1000],
  ];
  const summary = [
    "=Cash!$C$4*2",
    "=Newest!C2",
    "=Rates!B3",
    "=Cash!B4*Rates!B3",
    "=SUM(Bill!B2:B2)",
    "=Rates!B5",
  ];
  const { run, sheet } = desk({
    "w.json": {
      sheets: [
        { name: "Cash", columns: headers("Item", "In", "Balance"), rows: cash },
        { name: "Newest", columns: headers("Item", "In", "Balance"), rows: newest },
        {
          name: "Rates",
          columns: headers("Month", "Rate", "Again"),
          rows: [["May", 0.2, "=B2"], ["June", 0.3, "=B3"], [null], [null], ["Width", 4], ["Height", null]],
        },
        {
          name: "Bill",
          columns: headers("Item", "Sum"),
          rows: [
            ["Desk", 90],
            ["Total", "=SUM(B2:B2)"],
          ],
        },
        { name: "Summary", columns: headers("Sum"), rows: summary.map((formula) => [formula]) },
      ],
    },
    "below.json": { "Cash!A5": [["Gas", -60]], "Rates!A4": [["July", 0.4]] },
    "form.json": { "Rates!B7": 5 },
    "between.json": { "Cash!A4": { insert: [["Tax", -9]] } },
    "above.json": { "Newest!A2": { insert: [["Tax", -9]] }, "Bill!A2": { insert: [["Lamp", 10]] } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  expect(await run(setCells, "w.xlsx below.json b.xlsx")).toMatchObject({
    formulasEndingAbove: {
      "Cash!C6": "=C4",
      "Summary!A2": "=Cash!$C$4*2",
      "Summary!A4": "=Rates!B3",
      "Summary!A5": "=Cash!B4*Rates!B3",
    },
  });
  for (const changes of ["between", "form"])
    expect(await run(setCells, `w.xlsx ${changes}.json c.xlsx`)).not.toHaveProperty("formulasEndingAbove");
  expect(await run(setCells, "w.xlsx above.json")).toMatchObject({
    formulasEndingAbove: { "Summary!A3": "=Newest!C3" },
  });
  expect((await sheet("w.xlsx", "Bill"))?.getCell("B4").formula).toBe("SUM(B2:B3)");
  expect((await sheet("w.xlsx", "Summary"))?.getCell("A6").formula).toBe("SUM(Bill!B2:B3)");
});

test("sums by account on another sheet all take a row in that is added at the end", async () => {
  const sumOf = (row: number, end: number) =>
    `SUMIF(May!$A$2:$A$${end},$A${row},May!$B$2:$B$${end})-SUM(May!B$2:B$${end})`;
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("May").addRows([
    ["Account", "Sum"],
    [5100, 7],
    [5200, 8],
  ]);
  workbook
    .addWorksheet("Year")
    .addRows([1, 2, 3].map((row) => [5000 + 100 * row, { formula: sumOf(row, 3) }]));
  const { run, sheet } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": { "May!A4": { insert: [[5300, 9]] } },
  });
  expect(await run(setCells, "w.xlsx c.json")).not.toHaveProperty("formulasEndingAbove");
  const year = await sheet("w.xlsx", "Year");
  expect([1, 2, 3].map((row) => year?.getCell(row, 2).formula)).toEqual(
    [1, 2, 3].map((row) => sumOf(row, 4)),
  );
});

test("each sum that stops above new rows is named, also where the next table grows in the row before", async () => {
  const { run } = desk({
    "w.json": {
      sheets: [
        {
          name: "Cash",
          columns: [{ header: "Till" }, { header: "Note" }, { header: "Bank" }],
          rows: [[1, null, 1], [2], [null], ["=SUM(A2:A3)", null, "=SUM(C2:C2)"]],
        },
      ],
    },
    "c.json": { "Cash!A4": [[3]], "Cash!C3": [[2]] },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  expect(await run(setCells, "w.xlsx c.json")).toMatchObject({
    formulasEndingAbove: { "Cash!A5": "=SUM(A2:A3)", "Cash!C5": "=SUM(C2:C2)" },
  });
});

test("a figure after a day or a month without one is in its name, and the sum that lacks it is named", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Cash").addRows([
    ["Day", "In", "Out"],
    ["Mon", 5],
    ["Tue", null, 2],
  ]);
  workbook.addWorksheet("Costs").addRows([
    ["What", "May", "June"],
    ["Rent", 5, 5],
    ["Car", 3, 4],
  ]);
  const sums = ["SUM(Cash!B2:B3)", "SUM(Income)", "SUM(Costs!B3:C3)"];
  workbook.addWorksheet("Sum").addRow(sums.map((formula) => ({ formula })));
  workbook.definedNames.add("Cash!$B$2:$B$3", "Income");
  const { run } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "without.json": { "Cash!A4": [["Wed", null, 3]], "Costs!D1": [["July"], [5]] },
    "in.json": { "Cash!A5": [["Thu", 70]] },
    "car.json": { "Costs!E1": [["August"], [5], [900]] },
  });
  await run(setCells, "w.xlsx without.json");
  expect(await run(setCells, "w.xlsx in.json")).toMatchObject({
    namesGrown: { Income: "=Cash!$B$2:$B$5" },
    formulasEndingAbove: { "Sum!A1": `=${sums[0]}` },
  });
  expect(await run(setCells, "w.xlsx car.json")).toMatchObject({
    formulasEndingBeside: { "Sum!C1": `=${sums[2]}` },
  });
});

test("a booking at any place of a cash book leaves the balance right, or the cells to look at are named", async () => {
  const book = (...rows: (string | number | null)[][]) => ({
    Cash: [["Opening", 100], ["Text", "In", "Balance"], ...rows],
  });
  const day = ["Pay", 1, "=B1+B3"];
  const days = [day, ["Rent", 2, "=C3+B4"], ["Gas", 3, "=C4+B5"]];
  const tea = { insert: [["Tea", 9]] };
  /** The balances after a change, and what is named. */
  const cases: [
    name: string,
    rows: (string | number | null)[][],
    changes: object,
    balances: string[],
    named: object,
    markedRow?: number,
  ][] = [
    [
      "before the first",
      days,
      { A3: tea },
      ["B1+B3", "C3+B4", "C4+B5", "C5+B6"],
      { formulasFilledDown: ["Cash!C3:C4"] },
    ],
    [
      "with its own balance",
      days,
      { A3: { insert: [["Tea", 9, "=B1+B3"]] } },
      ["B1+B3", "C3+B4", "C4+B5", "C5+B6"],
      {},
    ],
    ["between the only two", days.slice(0, 2), { A4: tea }, ["B1+B3", "C3+B4", "C4+B5"], {}],
    [
      "above and below the last",
      days,
      { A5: tea, A6: [["Ink", 7]] },
      ["B1+B3", "C3+B4", "C4+B5", "C5+B6", "C6+B7"],
      {},
    ],
    [
      "below one that was marked with a colour",
      days,
      { A6: [["Tea", 9]] },
      ["B1+B3", "C3+B4", "C4+B5", "C5+B6"],
      { formulasFilledDown: ["Cash!C6"] },
      5,
    ],
    [
      "before a balance that was typed in",
      [["Pay", 1, 101], ...days.slice(1)],
      { A3: tea },
      ["", "", "C4+B5", "C5+B6"],
      { formulasToCheck: ["Cash!C3"] },
    ],
    ["beside the only one", [day], { A3: tea }, ["", "B1+B4"], { formulasToCheck: ["Cash!C3:C4"] }],
    [
      "beside the only one, without an opening",
      [["Pay", 1, "=B3"]],
      { A3: tea },
      ["B3", "B4"],
      { formulasToCheck: ["Cash!C3:C4"] },
    ],
    ["below the only one", [day], { A4: [["Tea", 9]] }, ["B1+B3", ""], { formulasToCheck: ["Cash!C4"] }],
    [
      "below an opening row, with a sum",
      [
        ["Till", 50, 50],
        ["Pay", 1, "=C3+B4"],
        ["All", "=SUM(B4:B4)"],
      ],
      { A4: tea },
      ["", "C3+B4", "C4+B5", ""],
      { formulasFilledDown: ["Cash!C4"] },
    ],
    [
      "below the only one, with a closing balance",
      [["Till", 50, 50], day.with(2, "=C3+B4"), ["All", "=SUM(B4:B4)", "=C4"]],
      { A5: { insert: [["Tea", 9]] } },
      ["", "C3+B4", "C4+B5", "C5"],
      { formulasFilledDown: ["Cash!C5"] },
    ],
  ];
  for (const [name, rows, changes, balances, named, markedRow] of cases) {
    const workbook = new ExcelJS.Workbook();
    const cells = book(...rows).Cash.map((row) =>
      row.map((cell) => (/^=/.test(`${cell}`) ? { formula: `${cell}`.slice(1) } : cell)),
    );
    const cash = workbook.addWorksheet("Cash");
    cash.addRows(cells);
    if (markedRow)
      cash.getRow(markedRow).eachCell((cell) => {
        cell.fill = { type: "pattern", pattern: "solid", fgColor: { argb: "FFFFFF00" } };
      });
    const { run, sheet } = desk({
      "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
      "c.json": changes,
    });
    expect(await run(setCells, "w.xlsx c.json"), name).toMatchObject(named);
    const after = await sheet("w.xlsx");
    expect(
      balances.map((_, index) => after?.getCell(index + 3, 3).formula ?? ""),
      name,
    ).toEqual(balances);
  }
});

test("an entry below an opening balance is in all sums, whose ranges stay equally long, and looks like the others", async () => {
  const sumsTo = (from: number, to: number) => {
    const of = (column: string) => `Cash!$${column}$${from}:$${column}$${to}`;
    return [
      `SUMIF(${of("C")},"Hall",${of("E")})`,
      `SUMIF(${of("C")},"Hall",${of("D")})`,
      `SUMIFS(${of("E")},${of("A")},">9")`,
      `COUNTIF(${of("B")},"P*")`,
      `SUM(${of("D")})`,
    ];
  };
  const day = new Date("2026-01-01");
  const openings: [name: string, row: unknown[], hasBalance: boolean][] = [
    ["in the balance", [null, "Carried over", null, null, null, 500], true],
    ["with its day, among the income", [day, "Carried over", null, 500, null], false],
  ];
  for (const [name, opening, hasBalance] of openings) {
    const workbook = new ExcelJS.Workbook();
    const cash = workbook.addWorksheet("Cash");
    cash.addRows([["Day", "Text", "For", "In", "Out", "Balance"], opening]);
    for (const row of [3, 4, 5, 6]) {
      const balance = hasBalance ? { formula: `F${row - 1}+D${row}-E${row}` } : null;
      cash.addRow([day, "Post", "Hall", null, row, balance]).getCell(1).numFmt = "dd.mm.yyyy";
      cash.getCell(row, 5).numFmt = "0.00";
    }
    cash.addRow([null, "Sum", null, { formula: "SUM(D3:D6)" }, { formula: "SUM(E3:E6)" }]);
    const latest = sumsTo(5, 6).slice(0, 4);
    workbook.addWorksheet("Sums").addRows([...sumsTo(3, 6), ...latest].map((formula) => [{ formula }]));
    for (const [at, latestAfter] of [
      [3, sumsTo(6, 7)],
      [7, latest],
    ] as const) {
      const where = `${name}, row ${at}`;
      const entry = { [`Cash!A${at}`]: { insert: [["2026-02-03", "Pens", "Hall", null, 7]] } };
      const { run, sheet } = desk({
        "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
        "c.json": entry,
      });
      await run(setCells, "w.xlsx c.json");
      const sums = (await sheet("w.xlsx", "Sums"))?.getColumn(1).values.slice(1);
      expect(
        sums?.map((cell) => (cell as { formula: string }).formula),
        where,
      ).toEqual([...sumsTo(3, 7), ...latestAfter.slice(0, 4)]);
      const after = await sheet("w.xlsx", "Cash");
      expect([after?.getCell("D8").formula, after?.getCell("E8").formula], where).toEqual([
        "SUM(D3:D7)",
        "SUM(E3:E7)",
      ]);
      expect(
        [1, 5].map((column) => after?.getCell(at, column).numFmt),
        where,
      ).toEqual(["dd.mm.yyyy", "0.00"]);
    }
  }
});

test("a year of orders is taken in at once, and each of its amounts that is a text is named", async () => {
  const rows = Array.from({ length: 130_000 }, () => ["12 €"]);
  expect(requestsBySheet({ "Orders!A2": rows }, ["Orders"]).get("Orders")?.changes).toHaveLength(rows.length);
  expect(areasNamed({ "Orders!A2": rows }, ["Orders"])).toMatchObject([{ rows: [2, 130_001] }]);
  const { at, run } = desk({
    "w.json": { sheets: [{ name: "Orders", columns: [{ header: "Sum" }], rows: [[1]] }] },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  const workbook = await OfficePackage.open(readFileSync(at("w.xlsx")), "w.xlsx");
  const cells = rows.map(
    ([text], index) =>
      `<row r="${index + 2}"><c r="A${index + 2}" t="inlineStr"><is><t>${text}</t></is></c></row>`,
  );
  const sum = '<row r="1"><c r="C1"><f>SUM(A:A)</f></c></row>';
  workbook.write(
    "xl/worksheets/sheet1.xml",
    `<worksheet><sheetData>${sum}${cells.join("")}</sheetData></worksheet>`,
  );
  expect((await textsPassedOver(workbook)).figures).toHaveLength(rows.length);
});

test("what a new month leaves as it was is told, but not the column of the month before", async () => {
  const columns = (...headers: string[]) => headers.map((header) => ({ header }));
  const north = { name: "North", columns: columns("Client", "Jan", "Feb", "Sum"), rows: [["Ann", 1, 2, 3]] };
  const summary = {
    name: "Summary",
    columns: columns("Region", "Jan", "Feb", "Sum", "Latest"),
    rows: [["North", "=North!B2", "=North!C2", "=SUM(B2:C2)", "=North!C2"]],
  };
  const before = {
    name: "Before",
    columns: columns("Client", "Sum", "Jan", "Feb"),
    rows: ["2", "3"].map((row) => ["Ann", `=SUM(C${row}:D${row})`, 1, 2]),
  };
  const { run, sheet } = desk({
    "w.json": { sheets: [north, summary, before] },
    "both.json": { "North!D1": { insertColumn: ["Mar", 7] }, "Summary!D1": { insertColumn: ["Mar"] } },
    "behind.json": { "Before!E1": [["Mar"], [3], [4]] },
    "note.json": { "Before!A4": [["Bo", null, 5, 6, "new"]] },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  expect((await run(setCells, "w.xlsx both.json")).formulasOnColumnBeside).toEqual({
    "Summary!F2": "=North!C2",
  });
  expect((await sheet("w.xlsx", "Summary"))?.getCell("D2").formula).toBe("North!D2");
  expect(await run(setCells, "w.xlsx behind.json")).toMatchObject({
    formulasEndingBeside: { "Before!B2:B3": "=SUM(C2:D2)" },
  });
  expect(await run(setCells, "w.xlsx note.json")).not.toHaveProperty("formulasEndingBeside");
});

/** Months in a table with sums, charts and small lines over all of them, and over the last three. */
async function monthsOf(direction: "down" | "across" | "newest"): Promise<Uint8Array> {
  const isAcross = direction === "across";
  const workbook = new ExcelJS.Workbook();
  const [table, summary] = [workbook.addWorksheet("T"), workbook.addWorksheet("S")];
  const put = (line: number, across: number, value: ExcelJS.CellValue) => {
    table.getCell(isAcross ? across : line, isAcross ? line : across).value = value;
  };
  // A number may name the figures, too.
  put(1, 2, direction === "newest" ? "Sales" : 2026);
  for (let line = 2; line <= 7; line += 1) {
    put(line, 1, `M${line}`);
    put(line, 2, line * 10);
  }
  const cells = (first: number, last: number) =>
    isAcross ? `${columnLetters(first)}2:${columnLetters(last)}2` : `B${first}:B${last}`;
  const [all, some] = [cells(2, 7), direction === "newest" ? cells(2, 4) : cells(5, 7)];
  const latest = direction === "newest" ? "B2" : isAcross ? "G2" : "B7";
  put(8, 2, { formula: `SUM(${all})` });
  put(9, 2, { formula: `AVERAGE(${some})` });
  for (const [index, formula] of [`SUM(T!${all})`, `SUM(T!${some})`, `T!${latest}/4`].entries())
    summary.getCell(index + 1, 1).value = { formula };
  const fixed = (range: string) => `T!${range.replace(/([A-Z]+)(\d+)/g, "$$$1$$$2")}`;
  workbook.definedNames.add(fixed(some), "Lately");
  const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  for (const [index, range] of [all, some].entries())
    zip.file(
      `xl/charts/chart${index + 1}.xml`,
      `<c:chart xmlns:c="urn:c"><c:ser><c:val><c:f>${fixed(range)}</c:f></c:val></c:ser></c:chart>`,
    );
  const lines = [all, some].map(
    (range, index) =>
      `<g:sparklineGroup><g:sparkline><m:f>T!${range}</m:f><m:sqref>C${index + 1}</m:sqref></g:sparkline></g:sparklineGroup>`,
  );
  const sheet = (await zip.file("xl/worksheets/sheet2.xml")?.async("string")) ?? "";
  const list = `<extLst xmlns:g="urn:g" xmlns:m="urn:m">${lines.join("")}</extLst></worksheet>`;
  zip.file("xl/worksheets/sheet2.xml", sheet.replace("</worksheet>", list));
  return zip.generateAsync({ type: "uint8array" });
}

test("a new quarter between the months looks like the others, and what shows those shows it", async () => {
  const book = new ExcelJS.Workbook();
  const costs = book.addWorksheet("S");
  const sumOf = (first: string, last: string, row: number) => ({
    formula: `SUM(${first}${row}:${last}${row})`,
  });
  costs.addRow(["", "M1", "M2", "M3", "Q1", "M4", "M5", "M6", "Q2", "M7", "M8", "M9", "Year"]);
  for (const row of [2, 3])
    costs.addRow([
      "Rent",
      1,
      2,
      3,
      sumOf("B", "D", row),
      4,
      5,
      6,
      sumOf("F", "H", row),
      7,
      8,
      9,
      { formula: `E${row}+I${row}` },
    ]);
  for (const cell of ["E1", "E2", "E3", "I1", "I2", "I3"]) costs.getCell(cell).font = { bold: true };
  costs.addConditionalFormatting({
    ref: "B2:L3",
    rules: [
      {
        type: "cellIs",
        operator: "greaterThan",
        priority: 1,
        formulae: [20],
        style: { font: { italic: true } },
      },
    ],
  });
  const { run, at, part } = desk({
    "w.xlsx": new Uint8Array(await book.xlsx.writeBuffer()),
    "charts.json": { A9: { chart: "line", of: "A1:L3" }, A30: { chart: "line", of: "A1:B3" } },
    "q.json": { M1: { insertColumn: ["Q3", "=SUM(J2:L2)", "=SUM(J3:L3)"], inSums: false } },
  });
  await run(setCells, "w.xlsx charts.json");
  const zip = await JSZip.loadAsync(readFileSync(at("w.xlsx")));
  const picked = (await zip.file("xl/charts/chart2.xml")?.async("string")) ?? "";
  zip.file(
    "xl/charts/chart2.xml",
    picked.replace(/(<c:f>)[^<]*(?=<\/c:f>(?:(?!<c:f>).)*<\/c:val>)/gs, "$1(S!$E$2,S!$I$2)"),
  );
  writeFileSync(at("w.xlsx"), await zip.generateAsync({ type: "uint8array" }));

  expect(await run(setCells, "w.xlsx q.json")).toMatchObject({ chartsGrown: 2 });
  const changed = (await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"))).getWorksheet("S");
  expect(["M1", "M2", "L2"].map((cell) => changed?.getCell(cell).font?.bold ?? false)).toEqual([
    true,
    true,
    false,
  ]);
  expect(changed?.getCell("N2").formula).toBe("E2+I2");
  expect(await part("w.xlsx", "xl/worksheets/sheet1.xml")).toContain('sqref="B2:M3"');
  expect(await part("w.xlsx", "xl/charts/chart1.xml")).toContain("$B$2:$M$2");
  expect(await part("w.xlsx", "xl/charts/chart2.xml")).toContain("(S!$E$2,S!$I$2,S!$M$2)");
});

test.each([
  {
    direction: "down",
    change: { "T!A8": { insert: [["M8", 80]] } },
    all: "B2:B8",
    some: "B5:B7",
    named: {
      formulasEndingAbove: {
        "T!B10": "=AVERAGE(B5:B7)",
        "S!A2": "=SUM(T!B5:B7)",
        "S!A3": "=T!B7/4",
        Lately: "=T!$B$5:$B$7",
      },
    },
  },
  {
    direction: "across",
    change: { "T!H1": { insertColumn: ["M8", 80] } },
    all: "B2:H2",
    some: "E2:G2",
    named: {
      formulasOnColumnBeside: { "S!A3": "=T!G2/4" },
      formulasEndingBeside: {
        "T!J2": "=AVERAGE(E2:G2)",
        "S!A2": "=SUM(T!E2:G2)",
        Lately: "=T!$E$2:$G$2",
      },
    },
  },
  {
    direction: "newest",
    change: { "T!A2": { insert: [["M1", 80]] } },
    all: "B2:B8",
    some: "B3:B5",
    named: {
      formulasToCheck: ["T!B10", "S!A2"],
      formulasEndingAbove: { "S!A3": "=T!B3/4", Lately: "=T!$B$3:$B$5" },
    },
  },
] as const)(
  "a new month joins what covers them all, and what covers the last three is named ($direction)",
  async ({ direction, change, all, some, named }) => {
    const { run, sheet, part } = desk({ "w.xlsx": await monthsOf(direction), "c.json": change });
    const answer = await run(setCells, "w.xlsx c.json");
    expect(answer).toMatchObject(named);
    expect(Object.keys(answer.chartsNotGrown)).toEqual(["xl/charts/chart2.xml", "S!C2"]);
    const chart = await part("w.xlsx", "xl/charts/chart1.xml");
    expect(chart.replaceAll("$", "")).toContain(`T!${all}<`);
    const summary = await sheet("w.xlsx", "S");
    expect([1, 2].map((row) => summary?.getCell(row, 1).formula)).toEqual([
      `SUM(T!${all})`,
      `SUM(T!${some})`,
    ]);
    expect((await part("w.xlsx", "xl/worksheets/sheet2.xml")).match(/(?<=<m:f>T!)[^<]+/g)).toEqual([
      all,
      some,
    ]);
  },
);

test("names and the area to print take in new rows and columns, also where one of them lacks its cell", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Book", { pageSetup: { printArea: "A1:C3" } }).addRows([
    ["Slip", "Account", "Sum"],
    ["A1", "4930", 5],
    ["A2", "4920", 6],
  ]);
  workbook.addWorksheet("Sums").getCell("A1").value = { formula: 'SUMIFS(Sums,Accounts,"4930")' };
  workbook.definedNames.add("Book!$B$2:$B$3", "Accounts");
  workbook.definedNames.add("Book!$C$2:$C$3", "Sums");
  workbook.definedNames.add("Book!$A$2:$A$3", "Slips");
  const { run, part } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": { "Book!B4": [[null, 7]], "Book!D1": [["Tax"], [1], [1]] },
  });
  await run(setCells, "w.xlsx c.json");
  const names = (await part("w.xlsx", "xl/workbook.xml")).matchAll(
    /<definedName name="([^"]+)[^>]*>([^<]+)/g,
  );
  expect(Object.fromEntries(Array.from(names, ([, name, cells]) => [name, cells]))).toEqual({
    "_xlnm.Print_Area": "'Book'!$A1:$D4",
    Accounts: "Book!$B$2:$B$4",
    Sums: "Book!$C$2:$C$4",
    Slips: "Book!$A$2:$A$3",
  });
});

test("what finds its cells by counting, or in a text, is named when new lines move them", async () => {
  const byColumn = [
    '=VLOOKUP("Rent",Costs!A:D,4,FALSE)',
    "=INDEX(Costs!$A$1:$D$3,2,4)",
    "=INDEX(Costs!A3:D3,4)",
    "=SUM(OFFSET(Costs!A2,0,1,1,3))",
    '=VLOOKUP("Rent",AllCosts,4,0)',
    '=VLOOKUP("Rent",CostTable,4,0)',
    '=INDIRECT("Costs!D"&ROW())',
  ];
  const byRow = [
    '=HLOOKUP("Sum",Costs!A1:D3,3,0)',
    "=INDEX(Costs!D2:D3,2)",
    "=OFFSET(Costs!$D$1,2,0)",
    "=INDIRECT(\"'Costs'!D3\")",
  ];
  const neither = [
    '=VLOOKUP("Rent",Costs!A:D,2,FALSE)',
    '=INDEX(Costs!D1:D3,MATCH("Power",Costs!A1:A3,0))',
    '=VLOOKUP("Rent",Costs!A:D,MATCH("Sum",Costs!A1:D1,0),0)',
    '=VLOOKUP("Rent",Others!A:D,4,0)',
  ];
  const columns = (...headers: string[]) => headers.map((header) => ({ header }));
  const found = [...byColumn, ...byRow, ...neither].map((formula) => [formula]);
  const { run, at } = desk({
    "w.json": {
      sheets: [
        {
          name: "Costs",
          columns: columns("Item", "Jan", "Feb", "Sum"),
          rows: ["Rent", "Power"].map((one) => [one, 1, 2, 3]),
        },
        { name: "Others", columns: columns("Item"), rows: [["Rent"]] },
        { name: "Found", columns: columns("Figure"), rows: found },
      ],
    },
    "column.json": { "Costs!D1": { insertColumn: ["Mar", 4, 5] } },
    "row.json": { "Costs!A3": { insert: [["Water", 1, 2, 3]] } },
    "out.json": { "Costs!C1": { remove: "column" } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  const book = await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"));
  book.definedNames.add("Costs!$A$1:$D$3", "AllCosts");
  book.getWorksheet("Costs")?.addTable({
    name: "CostTable",
    ref: "A1",
    columns: ["Item", "Jan", "Feb", "Sum"].map((name) => ({ name })),
    rows: ["Rent", "Power"].map((one) => [one, 1, 2, 3]),
  });
  await book.xlsx.writeFile(at("w.xlsx"));
  const named = async (change: string) =>
    Object.keys((await run(setCells, `w.xlsx ${change} ${change}.xlsx`)).formulasNowReadingOtherCells);
  const places = (formulas: string[]) =>
    formulas.map((formula) => `Found!A${found.findIndex(([one]) => one === formula) + 2}`);
  expect(await named("column.json")).toEqual([...places(byColumn), ...places(byRow.slice(-1))]);
  expect(await named("row.json")).toEqual(places(byRow));
  expect(await named("out.json")).toEqual([...places(byColumn), ...places(byRow.slice(-1))]);
});

test("what still reads the right cells is not named: what counts from where it stands, or reads other sheets", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRows([
    ["Day", "In", "Balance"],
    ["Mon", 5, 5],
    ["Tue", 6, { formula: "OFFSET(C3,-1,0)+B3" }, { formula: 'INDIRECT("\'"&A3&"\'!B9")' }],
    ["Sum", { formula: "SUM(B2:OFFSET(B4,-1,0))" }, { formula: "OFFSET(C1,2,0)" }],
  ]);
  const { run } = desk({
    "w.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "row.json": { A3: { insert: [["New", 7]] } },
  });
  const { formulasNowReadingOtherCells } = await run(setCells, "w.xlsx row.json");
  expect(formulasNowReadingOtherCells).toEqual({ "S!C5": "=OFFSET(C1,2,0)" });
});

test("a chart and a note go along with their rows, whatever prefix the program gave their places", async () => {
  const { run, at, part } = desk({
    "w.json": {
      sheets: [
        {
          name: "S",
          columns: [{ header: "A" }, { header: "B" }],
          rows: [
            ["x", 1],
            ["y", 2],
          ],
        },
      ],
    },
    "chart.json": { A6: { chart: "column", of: "A1:B3" } },
    "i.json": { A3: { insert: [["z", 3]] } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  const book = await new ExcelJS.Workbook().xlsx.readFile(at("w.xlsx"));
  (book.worksheets[0] as ExcelJS.Worksheet).getCell("A3").note = "Check";
  await book.xlsx.writeFile(at("w.xlsx"));
  await run(setCells, "w.xlsx chart.json");
  const zip = await JSZip.loadAsync(readFileSync(at("w.xlsx")));
  for (const [name, change] of [
    [
      "xl/drawings/drawing1.xml",
      (xml: string) => xml.replace(/(<\/?)xdr:/g, "$1").replace(/xmlns:xdr=/g, "xmlns="),
    ],
    ["xl/drawings/vmlDrawing1.vml", (xml: string) => xml.replace(/(<\/?|xmlns:)x([:=])/g, "$1ns2$2")],
  ] as const)
    zip.file(name, change((await zip.file(name)?.async("string")) ?? ""));
  writeFileSync(at("w.xlsx"), await zip.generateAsync({ type: "uint8array" }));
  await run(setCells, "w.xlsx i.json");
  expect(await part("w.xlsx", "xl/drawings/drawing1.xml")).toContain("<row>6</row>");
  expect(await part("w.xlsx", "xl/drawings/vmlDrawing1.vml")).toContain("<ns2:Row>3</ns2:Row>");
});

test("a sheet is added to a workbook, and its charts stay", async () => {
  const columns = [{ header: "Client" }, { header: "Sum" }];
  const { run, part, sheet } = desk({
    "w.json": { sheets: [{ name: "KPI", columns, rows: [["Ann", 5]] }] },
    "chart.json": { H1: { chart: "column", of: "A1:B2" } },
    "new.json": {
      "Year's end": {
        newSheet: [
          ["Client", "Sum"],
          ["Ann", "=KPI!B2*2"],
          ["2026-11-30", "0012"],
        ],
      },
      "Year's end!D1": { chart: "pie", of: "A1:B2" },
    },
    "taken.json": { kpi: { newSheet: [["Client"]] } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  await run(setCells, "w.xlsx chart.json");
  expect(await run(setCells, "w.xlsx taken.json")).toMatchObject({ error: "NO_SHEET_NAME" });
  expect(await run(setCells, "w.xlsx new.json")).toMatchObject({ chartsAdded: 1, recalcNeeded: true });
  const added = await sheet("w.xlsx", "Year's end");
  expect([added?.getCell("B1").font?.bold, added?.getCell("B2").font?.bold]).toEqual([true, undefined]);
  expect(added?.getCell("B2").formula).toBe("KPI!B2*2");
  // As a text, a date would be found by no comparison, and a code as a number would lose its zeros.
  expect(["A3", "B3"].map((cell) => added?.getCell(cell).value)).toEqual([new Date("2026-11-30"), "0012"]);
  expect(await part("w.xlsx", "xl/charts/chart1.xml")).toContain("'KPI'!$B$2");
  expect(await part("w.xlsx", "xl/charts/chart2.xml")).toContain("'Year''s end'!$B$2");
});

test("a sheet that is added to an Arabic workbook runs from the right too", async () => {
  const { run, sheet, part } = desk({
    "w.json": { sheets: [{ name: "المخزون", columns: [{ header: "الصنف" }], rows: [["شاي"]] }] },
    "new.json": { المصاريف: { newSheet: [["البند"]] } },
  });
  await run(makeWorkbook, "w.json w.xlsx");
  await run(setCells, "w.xlsx new.json");
  expect((await sheet("w.xlsx", "المصاريف"))?.views[0]?.rightToLeft).toBe(true);
  // LibreOffice would set back the first code of a column, and not those below it.
  expect(await part("w.xlsx", "xl/styles.xml")).not.toMatch(/horizontal="right"[^>]* indent=/);
});

test("a sheet is copied with its chart, table and notes, and what reads the month before is told", async () => {
  const workbook = new ExcelJS.Workbook();
  const [may, june, year] = ["May", "June", "Year"].map((name) => workbook.addWorksheet(name));
  may?.addRows([
    ["Item", "Sum"],
    ["Rent", 5],
  ]);
  june?.addRows([
    ["Item", "Sum"],
    ["Opening", { formula: "May!B2" }],
    ["Rent", { formula: "June!B2*2" }],
  ]);
  const table = {
    name: "Debts",
    ref: "D1",
    columns: [{ name: "Who" }, { name: "Owes" }],
    rows: [["Ann", 5]],
  };
  june?.addTable(table);
  if (june) june.getCell("B4").value = { formula: "SUM(Debts[Owes])" };
  if (june) june.getCell("A3").note = "Paid by Ann";
  if (june) june.pageSetup.printArea = "A1:B4";
  if (june) june.getColumn(1).width = 33;
  if (june) june.getCell("F1").value = { formula: "Rate*2" };
  if (june) june.getCell("F3").value = { formula: 'INDIRECT("June!B3")' };
  workbook.definedNames.add("June!$B$3", "Rate");
  if (year) year.getCell("A1").value = { formula: "May!B2+June!B3" };
  if (year) year.getCell("B1").value = { formula: "SUM(Debts[Owes])" };
  if (year) year.getCell("C1").value = { formula: "Rate" };
  if (year) year.pageSetup.printArea = "A1:A2";
  const choices = (range: string) => ({ type: "list" as const, formulae: [range] });
  if (june) june.getCell("A4").dataValidation = choices("May!$A$1:$A$2");
  // These are June's own, and July's in the copy.
  if (june) june.getCell("A5").dataValidation = choices("June!$A$1:$A$2");
  workbook.definedNames.add("May!$B$2", "Before");
  const style = { font: { bold: true } };
  june?.addConditionalFormatting({
    ref: "B2:B4",
    rules: [{ type: "expression", priority: 1, formulae: ["B2>Before"], style }],
  });
  const { run, at, part, sheet } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "chart.json": { "June!H1": { chart: "column", of: "A1:B3" } },
    "copy.json": { July: { copyOf: "June" }, "July!A3": "Rent of July", "Year 2": { copyOf: "Year" } },
    "taken.json": { may: { copyOf: "June" } },
  });
  await run(setCells, "a.xlsx chart.json");
  expect(await run(setCells, "a.xlsx taken.json")).toMatchObject({ error: "NO_SHEET_NAME" });
  expect((await run(setCells, "a.xlsx copy.json")).formulasBetweenSheets).toEqual({
    "July!B2": "=May!B2",
    "July!F3": '=INDIRECT("June!B3")',
    "July!B2:B4 (conditional format)": "=B2>Before",
    "July!A4 (validation)": "=May!$A$1:$A$2",
    "Year!A1": "=May!B2+June!B3",
    "Year!B1": "=SUM(Debts[Owes])",
    "Year!C1": "=Rate",
    "Year 2!A1": "=May!B2+June!B3",
    "Year 2!B1": "=SUM(Debts[Owes])",
    "Year 2!C1": "=Rate",
  });
  // Else July would be worked out with June's.
  expect(await part("a.xlsx", "xl/workbook.xml")).toContain(
    `<definedName name="Rate" localSheetId="2">'July'!$B$3<`,
  );
  const made = await new ExcelJS.Workbook().xlsx.readFile(at("a.xlsx"));
  expect(made.worksheets.map(({ name }) => name)).toEqual(["May", "June", "July", "Year", "Year 2"]);
  const july = await sheet("a.xlsx", "July");
  expect(["B3", "B4"].map((cell) => july?.getCell(cell).formula)).toEqual([
    "'July'!B2*2",
    "SUM(Debts_2[Owes])",
  ]);
  expect([july?.getCell("A3").value, july?.getColumn(1).width]).toEqual(["Rent of July", 33]);
  expect(made.getWorksheet("June")?.getCell("A3").value).toBe("Rent");
  expect(await part("a.xlsx", "xl/charts/chart1.xml")).toContain("'June'!$B$2:$B$3");
  expect(await part("a.xlsx", "xl/charts/chart2.xml")).toContain("'July'!$B$2:$B$3");
  expect(await part("a.xlsx", "xl/comments2.xml")).toContain("Paid by Ann");
  // Excel calls a file damaged in which two tables have one name or number.
  expect(await part("a.xlsx", "xl/tables/table2.xml")).toMatch(
    / id="2" name="Debts_2" displayName="Debts_2"/,
  );
  const areas = (await part("a.xlsx", "xl/workbook.xml")).matchAll(/Area" localSheetId="(\d)">'([\w ]+)'/g);
  expect(Array.from(areas, ([, number, name]) => [number, name])).toEqual([
    ["1", "June"],
    ["2", "July"],
    ["3", "Year"],
    ["4", "Year 2"],
  ]);
});

test("a row and a column are taken out, and all that names cells by their place goes along", async () => {
  const workbook = new ExcelJS.Workbook();
  const clients = workbook.addWorksheet("Clients");
  const other = workbook.addWorksheet("Other");
  clients.addRows([
    ["", "Months"],
    ["Client", "Jan", "Feb", "Mar", "All"],
    ...["Ann", "Bo", "Cy"].map((name, index) => [
      name,
      1,
      2,
      3,
      { formula: `SUM(B${index + 3}:D${index + 3})` },
    ]),
    ["Total", { formula: "SUM(B3:B5)" }, { formula: "SUM(C3:C5)" }, { formula: "SUM(D3:D5)" }],
  ]);
  clients.mergeCells("B1:D1");
  clients.mergeCells("A8:B8");
  for (const row of [3, 4]) clients.getCell(`A${row}`).note = `Note ${row}`;
  clients.addConditionalFormatting({
    ref: "B3:D5",
    rules: [{ type: "cellIs", operator: "lessThan", formulae: ["$E$5"], priority: 1, style: {} }],
  });
  other.addRows([[{ formula: "SUM(Clients!B3:D5)+Clients!E5" }], [{ formula: "Clients!D3" }]]);
  const table = { name: "T", ref: "C1", columns: ["Who", "May", "June"].map((name) => ({ name })) };
  other.addTable({
    ...table,
    rows: [
      ["Di", 1, 2],
      ["Ed", 3, 4],
    ],
  });
  const { run, at, part } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "chart.json": { "Clients!H1": { chart: "column", of: "A2:D5" } },
    "needed.json": { "Clients!D1": { remove: "column" } },
    "mixed.json": { "Clients!B1": { remove: "column" }, "Clients!B9": 1 },
    "out.json": {
      ...{ "Clients!B1": { remove: "column" }, "Clients!A4": { remove: "row" } },
      ...{ "Other!D1": { remove: "column" }, "Other!A3": { remove: "row" } },
    },
  });
  await run(setCells, "a.xlsx chart.json");
  const before = readFileSync(at("a.xlsx"));
  expect(await run(setCells, "a.xlsx needed.json")).toMatchObject({
    error: "STILL_NEEDED",
    formulas: ["Other!A2"],
  });
  expect(await run(setCells, "a.xlsx mixed.json")).toMatchObject({ error: "TWO_RUNS_NEEDED" });
  expect(readFileSync(at("a.xlsx"))).toEqual(before);
  expect(await run(setCells, "a.xlsx out.json")).toMatchObject({ removed: 4, recalcNeeded: true });

  const made = await new ExcelJS.Workbook().xlsx.readFile(at("a.xlsx"));
  const shown = (sheet: string) =>
    ((made.getWorksheet(sheet)?.getSheetValues() ?? []) as unknown[][])
      .slice(1)
      .map((row) => row.slice(1).map((cell) => (cell as { formula?: string })?.formula ?? cell));
  expect(shown("Clients").slice(0, 5)).toEqual([
    [expect.anything(), "Months", "Months"],
    ["Client", "Feb", "Mar", "All"],
    ["Ann", 2, 3, "SUM(B3:C3)"],
    ["Cy", 2, 3, "SUM(B4:C4)"],
    ["Total", "SUM(B3:B4)", "SUM(C3:C4)"],
  ]);
  expect(shown("Other").slice(0, 2)).toEqual([
    ["SUM(Clients!B3:C4)+Clients!D4", undefined, "Who", "June"],
    ["Clients!C3", undefined, "Di", 2],
  ]);
  const sheet = await part("a.xlsx", "xl/worksheets/sheet1.xml");
  expect(sheet).toMatch(
    /<mergeCells><mergeCell ref="B1:C1"\/><\/mergeCells>.*sqref="B3:C4".*<formula>\$D\$4</,
  );
  expect((await part("a.xlsx", "xl/comments1.xml")).match(/ ref="\w+"/g)).toEqual([' ref="A3"']);
  expect(await part("a.xlsx", "xl/tables/table1.xml")).toMatch(/ ref="C1:D2".* count="2".*"Who".*"June"/s);
  const cells = (await part("a.xlsx", "xl/charts/chart1.xml")).matchAll(/<c:f>'Clients'!(.*?)<\/c:f>/g);
  expect(Array.from(cells, ([, place]) => place)).toEqual(
    ["B", "C"].flatMap((column) => [`$${column}$2`, "$A$3:$A$4", `$${column}$3:$${column}$4`]),
  );
});

test("a row of totals that has lost all of them with their columns is named", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("S").addRows([
    ["Item", "Count", "Price"],
    ["Tea", 2, 3],
    ["Rice", 4, 5],
    ["Total", null, { formula: "SUM(C2:C3)" }],
  ]);
  const { run } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "out.json": { "S!C1": { remove: "column" }, "S!A2": { remove: "row" } },
  });
  expect(await run(setCells, "a.xlsx out.json b.xlsx")).toMatchObject({ namesWithoutTotals: ["S!A3"] });
});

test.each([
  ["SUM(A2:A9)+A4", "SUM(A2:A6)+A3"],
  ["SUM(A3:A6)+A9", "SUM(A3:A4)+A6"],
  ["SUM(A6:A7)+A$10", "SUM(#REF!)+A$7"],
])("the formula %s follows when rows 3, 6 and 7 are taken out at once", (formula, moved) => {
  expect(formulaAfter(formula, "S", { sheet: "S", gone: [3, 6, 7] })).toBe(moved);
});

test.each([
  ["SUM(A2:C2)+D2&E$1", "SUM(A2:D2)+E2&F$1"],
  ['SUM(C2:C9)+SUM($D:$D)+Other!D1&"D1"&T[D1]', 'SUM(C2:C9)+SUM($E:$E)+Other!D1&"D1"&T[D1]'],
  ["SUM('S'!$A2:$E2)*DAY(D1)*LOG10(D9)*D_1", "SUM('S'!$A2:$F2)*DAY(E1)*LOG10(E9)*D_1"],
])("the formula %s follows a column that is put in as column D", (formula, moved) => {
  expect(formulaAfter(formula, "S", { sheet: "S", isColumn: true, at: 4, count: 1 }, () => true)).toBe(moved);
});

test("a sheet gets another name, and all that names the sheet follows", async () => {
  const workbook = new ExcelJS.Workbook();
  const [fees, other] = ["Fees 2025", "Sum"].map((name) => workbook.addWorksheet(name));
  fees?.addRows([
    ["Item", "Price"],
    ["Letter", 90],
    ["Stamp", 1],
  ]);
  if (other)
    other.getCell("A1").value = {
      formula: "'fees 2025'!B2+SUM('Fees 2025:Sum'!B2)+'[Old.xlsx]Fees 2025'!B2",
    };
  if (other) other.getCell("A2").value = { formula: "INDIRECT(\"'Fees 2025'!B2\")" };
  workbook.definedNames.add("'Fees 2025'!$B$2", "Price");
  const { run, at, part } = desk({
    "a.xlsx": new Uint8Array(await workbook.xlsx.writeBuffer()),
    "c.json": {
      "Fees 2025": { rename: "Ann's fees" },
      "Fees 2025!B2": 95,
      "Fees 2025!D1": { chart: "bar", of: "A1:B3" },
    },
    "taken.json": { "Fees 2025": { rename: "sum" } },
    "swapped.json": { "Fees 2025": { rename: "Sum" }, Sum: { rename: "Fees 2025" } },
    "more.json": { "Ann's fees!A4": [["Card", 5]], "Ann's fees": { rename: "Fees" } },
  });
  expect(await run(setCells, "a.xlsx taken.json b.xlsx")).toMatchObject({ error: "NO_SHEET_NAME" });
  expect(await run(setCells, "a.xlsx c.json b.xlsx")).toMatchObject({
    sheetsRenamed: 1,
    oldNameInTexts: ["Sum!A2"],
  });
  const made = await new ExcelJS.Workbook().xlsx.readFile(at("b.xlsx"));
  expect(made.getWorksheet("Ann's fees")?.getCell("B2").value).toBe(95);
  expect(made.getWorksheet("Sum")?.getCell("A1").formula).toBe(
    "'Ann''s fees'!B2+SUM('Ann''s fees:Sum'!B2)+'[Old.xlsx]Fees 2025'!B2",
  );
  expect(made.definedNames.getRanges("Price").ranges).toEqual(["'Ann''s fees'!$B$2"]);
  const chart = () => part("b.xlsx", "xl/charts/chart1.xml");
  expect(await chart()).toContain("'Ann''s fees'!$B$2");
  // What grows in the same run stays so.
  await run(setCells, "b.xlsx more.json");
  expect(await chart()).toContain("'Fees'!$B$2:$B$4");
  // One takes the name that the other gives up.
  expect(await run(setCells, "a.xlsx swapped.json s.xlsx")).toMatchObject({
    sheetsRenamed: 2,
    oldNameInTexts: ["Fees 2025!A2"],
  });
  const swapped = await new ExcelJS.Workbook().xlsx.readFile(at("s.xlsx"));
  expect(swapped.worksheets.map(({ name }) => name)).toEqual(["Sum", "Fees 2025"]);
  expect(swapped.getWorksheet("Fees 2025")?.getCell("A1").formula).toMatch(/^'Sum'!B2\+/);
});

test("a table with many columns is set smaller, so that no word breaks in two", async () => {
  const months = ["Region", ..."Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec Sum".split(" ")];
  const row = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;
  const table = [months, months.map(() => "---"), months.map((_, index) => (index ? "128" : "North"))]
    .map(row)
    .join("\n");
  const { run, pages, part } = desk({ "t.md": table });
  await run(makePdf, "t.md t.pdf");
  expect(await pages("t.pdf")).toEqual([expect.stringContaining(months.join(" "))]);
  await run(makeWordDocument, "t.md t.docx");
  const [, beside] =
    /<w:left w:type="dxa" w:w="(\d+)"\/>/.exec(await part("t.docx", "word/document.xml")) ?? [];
  expect(Number(beside)).toBeLessThan(160);
});

test.each(["", " --final", " --track Ann"])(
  "an address is replaced over the ends of its lines%s",
  async (mode) => {
    const { run, part } = desk({
      "a.md": "Bill to:\nVoss Interiors\n7 Mill Lane\nBath",
      "c.json": { "Voss Interiors\n7 Mill Lane\nBath": "Berg GmbH\nHamburg" },
    });
    await run(makeWordDocument, "a.md a.docx");
    await run(replaceText, `a.docx c.json b.docx${mode}`);
    const xml = (await part("b.docx", "word/document.xml")).replace(/<w:del .*?<\/w:del>/g, "");
    expect(xml.replace(/<w:br\/>/g, "/").replace(/<[^>]+>/g, "")).toBe("Bill to:/Berg GmbH/Hamburg");
  },
);

test("the text below a table stands apart from it and from the next one, also on a letterhead", async () => {
  const { run, at, part } = desk({
    "a.md": "| Item | Sum |\n|---|---|\n| Chair | 12 |\n\nTotal: 12\n\nYours",
  });
  const letterhead = new Document({
    sections: [{ children: [new Paragraph("Thank you for your order. ".repeat(9))] }],
  });
  writeFileSync(at("head.docx"), await Packer.toBuffer(letterhead));
  await run(makeWordDocument, "a.md a.docx --template head.docx");
  expect(await part("a.docx", "word/document.xml")).toMatch(
    /<\/w:tbl><w:p><w:pPr>(?:<w:pStyle[^>]*>|<w:widowControl\/>)*<w:spacing w:before="[1-9]\d*" w:after="[1-9]/,
  );
});

test("an Arabic table of contents runs from the right", async () => {
  const { run, part } = desk({ "a.md": "---\ncontents: المحتويات\n---\n# الملخص\n\n# النتائج" });
  await run(makeWordDocument, "a.md a.docx");
  expect(await part("a.docx", "word/styles.xml")).toMatch(/w:styleId="TOC1"(?:(?!<\/w:style>).)*<w:bidi\/>/);
});

test("the paragraphs of a letter stand apart also on a letterhead without space between them", async () => {
  const { run, at, part } = desk({
    "letter.md": "Dear Ms Voss,\n\nWe deliver:\n\n- chairs\n- tables\n\nYours",
  });
  const letterhead = new Document({ sections: [{ children: [new Paragraph("Dear customer")] }] });
  writeFileSync(at("head.docx"), await Packer.toBuffer(letterhead));
  await run(makeWordDocument, "letter.md letter.docx --template head.docx");
  const paragraphs = (await part("letter.docx", "word/document.xml")).match(/<w:p>.*?<\/w:p>/g) ?? [];
  expect(paragraphs.map((one) => /w:after="[1-9]/.test(one))).toEqual([true, true, false, true, false]);

  const lines = ["Subject", "", "Dear customer", "Text", "", "Regards"].map((text) => new Paragraph(text));
  writeFileSync(at("own.docx"), await Packer.toBuffer(new Document({ sections: [{ children: lines }] })));
  writeFileSync(at("b.md"), "---\nafter: Subject\nbefore: Regards\n---\nDear Ms Voss");
  await run(makeWordDocument, "b.md b.docx --template own.docx");
  expect(wordsOf(await part("b.docx", "word/document.xml"))).toBe("Subject||Dear Ms Voss||Regards|");
});

test("names on a scan are blackened where they are recognised, and what is doubtful is named", async () => {
  const words = [
    { text: "Ann", confidence: 96, left: 300, top: 300, right: 360, bottom: 330 },
    { text: "Lee,", confidence: 95, left: 370, top: 300, right: 420, bottom: 330 },
    { text: "Iee", confidence: 41, left: 600, top: 600, right: 660, bottom: 630 },
    { text: "Lee", confidence: 95, left: 300, top: 700, right: 360, bottom: 730 },
  ];
  const { at } = desk({
    "reader.cjs": `console.log(${JSON.stringify(JSON.stringify(words))}); console.log("null")`,
  });
  const pdf = await PDFDocument.create();
  for (const x of [10, 20]) pdf.addPage([600, 800]).drawRectangle({ x, y: 10, width: 5, height: 5 });
  writeFileSync(at("scan.pdf"), await pdf.save());
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const args = ["blacken", "scan.pdf", "Ann Lee", "black.pdf"];
  const { stdout } = await runCommand(editPdf, { cwd: at(""), args, env });
  expect(JSON.parse(stdout)).toMatchObject({
    blackened: { "Ann Lee": 1 },
    partsLeft: { Lee: 1 },
    notRecognised: [2],
  });
});

test("a picture that is alone on its page of a PDF fills it, down to its caption", async () => {
  const { run, at } = desk({
    "a.md": "![Alone](a.png)\n\n<!-- pagebreak -->\n\nText\n\n![Below](a.png)",
  });
  await sharp({ create: { width: 900, height: 1600, channels: 3, background: "#123" } }).toFile(at("a.png"));
  expect(await run(makePdf, "a.md a.pdf")).toMatchObject({ pages: 2 });
  const { document } = await openPdf(readFileSync(at("a.pdf")));
  const fromFoot = async (page: number, caption: string) => {
    const { items } = await (await document.getPage(page)).getTextContent();
    return items.flatMap((item) => ("str" in item && item.str === caption ? item.transform[5] : []))[0];
  };
  expect([(await fromFoot(1, "Alone")) < 100, (await fromFoot(2, "Below")) > 300]).toEqual([true, true]);
});

test("a picture of a page has the dots an inch that were asked for, and one to look at stays small", async () => {
  const { run, at } = desk({});
  const pdf = await PDFDocument.create();
  pdf.addPage([300, 1728]);
  writeFileSync(at("long.pdf"), await pdf.save());
  pdf.addPage([14400, 14400]);
  writeFileSync(at("huge.pdf"), await pdf.save());
  const drawn = async (line: string) => {
    const { images, coarser } = await run(renderDocument, line);
    const { width, height } = await sharp(images.at(-1)).metadata();
    return { name: path.basename(images.at(-1)), width, height, coarser };
  };
  expect(await drawn("long.pdf --dpi 250")).toMatchObject({
    ...{ name: "page-1-250dpi.png", width: 1041, height: 6000, coarser: undefined },
  });
  expect((await drawn("long.pdf")).height).toBe(2400);
  expect(await drawn("huge.pdf --pages 2 --dpi 72")).toMatchObject({
    ...{ name: "page-2-50dpi.png", width: 10_000, coarser: { pages: [2] } },
  });
});

test("a PDF gets smaller by its pictures, and stays as it looks", async () => {
  const { run, at } = desk({});
  const noise = sharp(randomBytes(40 * 30 * 3), { raw: { width: 40, height: 30, channels: 3 } }).resize(
    2000,
    300,
  );
  const pdf = await PDFDocument.create();
  for (const [picture, row] of [
    [await pdf.embedJpg(await noise.clone().jpeg({ quality: 100 }).toBuffer()), 0],
    [await pdf.embedPng(await noise.clone().png().toBuffer()), 400],
  ] as const)
    (pdf.getPages()[0] ?? pdf.addPage([600, 800])).drawImage(picture, { y: row, width: 600, height: 90 });
  writeFileSync(at("large.pdf"), await pdf.save());
  const { bytes, picturesReduced } = await run(editPdf, "shrink large.pdf small.pdf");
  expect(picturesReduced).toBe(2);
  expect(bytes).toBeLessThan(readFileSync(at("large.pdf")).length / 4);
  const [before, after] = await Promise.all(
    ["large.pdf", "small.pdf"].map(async (name) => {
      const { images } = await run(renderDocument, name);
      return sharp(images[0]).resize(60, 80).removeAlpha().raw().toBuffer();
    }),
  );
  const differences = [...(before ?? [])].map((value, index) => Math.abs(value - (after?.[index] ?? 0)));
  expect(Math.max(...differences)).toBeLessThan(40);
  // Where more is allowed, more is kept.
  const roomy = Math.floor(readFileSync(at("large.pdf")).length * 0.6);
  const finer = await run(editPdf, `shrink large.pdf finer.pdf --below ${roomy}`);
  expect(finer.resolution).toContain("keep their pixels");
  expect([finer.bytes > bytes * 1.5, finer.bytes <= roomy]).toEqual([true, true]);
  expect(await run(editPdf, "shrink large.pdf whole.pdf --below 9M")).toMatchObject({ picturesReduced: 0 });
  const wanted = Math.floor(bytes * 0.7);
  const smaller = await run(editPdf, `shrink large.pdf smaller.pdf --below ${wanted}`);
  expect(smaller).toMatchObject({
    resolution: expect.stringMatching(/at least \d+ dpi/),
    note: expect.stringContaining("can still be read"),
  });
  expect(smaller.bytes).toBeLessThanOrEqual(wanted);
  expect(await run(editPdf, "shrink large.pdf least.pdf --below 1K")).toMatchObject({
    note: expect.stringContaining("Tell the user"),
  });
});
