/*
 * Makes Word papers from Markdown with `makeWordDocument`, reopens the written files and checks
 * their XML: which words land in floating tables, what sizes and colours the styles hold, how far
 * signatures are set in. Every test gets its folder from `madeFrom`. Those about templates need an
 * old paper there first, then write a second manuscript beside it and run the command again with
 * `--template`. The last one goes on to a PDF and measures where words stand on the page, so it is
 * skipped without LibreOffice.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Has no `---` around it, so that a test can put a title or other settings before it.
 */
const HEAD = "style: 公文\nauthor: 江岸区全民阅读工作领导小组办公室\ndate: 2027年1月4日";

/** Papers by their names, without the extension. */
async function madeFrom(papers: Readonly<Record<string, string>>, env: NodeJS.ProcessEnv = {}) {
  const cwd = scratchFolder();
  for (const [name, text] of Object.entries(papers)) {
    writeFileSync(path.join(cwd, `${name}.md`), text);
    // One paper after the other. The environment is empty unless a test hands in its own, as the
    // one that prints does.
    await runCommand(makeWordDocument, { cwd, args: [`${name}.md`, `${name}.docx`], env });
  }
  // Reads the file only when called, so it also opens papers that a test makes later in the same
  // folder.
  const open = (name: string) => OfficePackage.open(readFileSync(path.join(cwd, `${name}.docx`)), name);
  return { cwd, open };
}

/**
 * As `textContent` gives the rows: office and date run together, and a list of copies that was
 * broken over two lines is one.
 */
const IMPRINT = ["抄送：区文旅局，区财政局。", "图书馆办公室2027年1月4日印发"];

// The first two write the same imprint as plain lines and as a table between rules, and must come
// out alike. Then a day or month is left open, and an annex follows the copies. The last two stay
// in the text: one is a sentence, the other has more text below it.
test.each([
  ["请办理。\n\n抄送：区文旅局，\n　　　区财政局。\n图书馆办公室　2027年1月4日印发", ["请办理。"], IMPRINT],
  [
    "请办理。\n\n---\n\n抄送：区文旅局，区财政局。\n\n---\n\n|||\n|-|-|\n|图书馆办公室|2027年1月4日印发|",
    ["请办理。"],
    IMPRINT,
  ],
  [
    "请办理。\n\n抄送：区文旅局。\n\n图书馆办公室 2027年1月　日印发",
    ["请办理。"],
    ["抄送：区文旅局。", "图书馆办公室2027年1月　日印发"],
  ],
  ["请办理。\n\n办公室 2027年__月XX日印发", ["请办理。"], ["办公室2027年__月XX日印发"]],
  ["请办理。\n\n抄送：区文旅局。\n\n附件\n\n# 名单", ["请办理。", "附件", "名单"], ["抄送：区文旅局。"]],
  ["《办法》已于2027年1月4日印发。", ["《办法》已于2027年1月4日印发。"], []],
  ["# 办法\n\n图书馆 2027年1月4日印发\n\n请遵守。", ["办法", "图书馆 2027年1月4日印发", "请遵守。"], []],
])("who gets a copy, and who has printed it, stands below all: %j", async (text, above, imprint) => {
  const { open } = await madeFrom({ a: `---\nstyle: 公文\n---\n${text}` });
  const document = await (await open("a")).part("word/document.xml");
  // `tblpPr` is what makes a table float in Word; ordinary tables lack it.
  const floating = elementsIn(document, "tbl").filter((one) => elementsIn(one, "tblpPr").length);
  expect(floating.flatMap((one) => elementsIn(one, "tr")).map((row) => row.textContent)).toEqual(imprint);
  // This finds the paragraphs inside the floating table too, so those that equal a row of the
  // imprint are taken out before comparing. Words that stood in both places would go unnoticed.
  const lines = elementsIn(document, "p").map((one) => one.textContent);
  expect(lines.filter((line) => line && !imprint.includes(line))).toEqual(above);
});

test("an official paper is black, has the sizes that are asked for, and annexes with titles like its own", async () => {
  const { open } = await madeFrom({
    a: "---\nstyle: 公文\ntitle: 通知\ncontents: 目录\nheadingSizes: 26 18\n---\n# 一、甲\n\na@b.example\n\n附件\n\n# 办法",
  });
  const styles = await (await open("a")).part("word/styles.xml");
  const colours = elementsIn(styles, "color").map((one) => one.getAttribute("w:val"));
  // A header with a ground of its own has white letters.
  expect(colours.filter((one) => one !== "FFFFFF" && one !== "000000")).toEqual([]);
  const sizeOf = (id: string) => {
    const style = elementsIn(styles, "style").find((one) => one.getAttribute("w:styleId") === id);
    return style && elementsIn(style, "sz")[0]?.getAttribute("w:val");
  };
  // Word counts `w:sz` in half points: 26 gives 52 for both titles, and 18 gives 36. No third size
  // is named, so Heading2 takes the text's 16 points, which is 32.
  expect(["Title", "AnnexTitle", "Heading1", "Heading2"].map(sizeOf)).toEqual(["52", "52", "36", "32"]);
});

test("a new letter in the form of an official paper is signed below its text", async () => {
  const text = "全市图书馆定于2027年2月9日检修设备，请提前告知各位读者。";
  const { cwd, open } = await madeFrom({
    old: `---\ntitle: 通知\n${HEAD}\n---\n${text}\n\n抄送：区文旅局。`,
  });
  writeFileSync(path.join(cwd, "a.md"), `---\ntitle: 函\nauthor: 图书馆\ndate: 2月5日\n---\n${text}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
  const lines = elementsIn(await (await open("a")).part("word/document.xml"), "p");
  // The whole list is compared, so nothing of the old title, signature or copies may remain, and
  // the date stays as typed, without a year.
  expect(lines.map((one) => one.textContent).filter(Boolean)).toEqual(["函", text, "图书馆", "2月5日"]);
});

test.each([
  ["区文化馆", [1280, 960]],
  ["江岸区全民阅读工作领导小组办公室\n区文化馆", [1280, 1280, 960]],
])(
  "whoever signs a new paper stands as far from the margin as the former one: %j",
  async (author, indents) => {
    // Only the folder is wanted here. The old paper is built with docx itself, to give its
    // signature exact indents.
    const { cwd, open } = await madeFrom({});
    const text = "全市图书馆定于2027年2月9日检修设备，请提前告知各位读者。";
    const signed = (words: string, right: number) =>
      new Paragraph({ text: words, alignment: "right", indent: { right } });
    const children = [new Paragraph(text), signed("图书馆", 1280), signed("2026年1月5日", 960)];
    writeFileSync(
      path.join(cwd, "old.docx"),
      await Packer.toBuffer(new Document({ sections: [{ children }] })),
    );
    // A YAML block keeps the line break between two names, but each of its lines must be set in.
    const head = `title: none\nauthor: |\n  ${author.replace("\n", "\n  ")}\ndate: 2027年1月4日`;
    writeFileSync(path.join(cwd, "a.md"), `---\n${head}\n---\n${text}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
    const [, ...lines] = elementsIn(await (await open("a")).part("word/document.xml"), "p");
    // In twips, 20 to a point. Each name takes the 1280 of the old name, and the date keeps 960. A
    // line without an indent gives NaN and fails.
    expect(lines.map((one) => Number(elementsIn(one, "ind")[0]?.getAttribute("w:right")))).toEqual(indents);
  },
);

test.each([
  ["between lines at the foot of its page", HEAD, 2],
  ["in its text", "style: plain", 0],
])("a new paper names who gets a copy where the old one did: %s", async (_, head, rows) => {
  const imprint = "抄送：区文旅局。\n\n图书馆办公室　2027年1月4日印发";
  const { cwd, open } = await madeFrom({ old: `---\ntitle: 通知\n${head}\n---\n请办理。\n\n${imprint}` });
  // The annex has an ordinary table, which must not be counted among the floating rows.
  const annex = "附件\n\n# 名单\n\n|序号|姓名|\n|-|-|\n|1|王敏|";
  writeFileSync(path.join(cwd, "a.md"), `---\ntitle: 函\n---\n请支持。\n\n${annex}\n\n${imprint}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
  const tables = elementsIn(await (await open("a")).part("word/document.xml"), "tbl");
  const floating = tables.filter((one) => elementsIn(one, "tblpPr").length);
  expect(floating.flatMap((one) => elementsIn(one, "tr"))).toHaveLength(rows);
});

test.skipIf(lacksPrograms("soffice"))(
  "an official paper has all in its place on the page: contents, signature, annex and imprint (needs LibreOffice)",
  async () => {
    const rows = (count: number) => Array.from({ length: count }, (_, row) => `|${row + 1}|王敏|`).join("\n");
    // Neighbouring lengths move the end of the table down row by row, so that the signature meets
    // the foot of the page at different heights.
    const lengths = [30, 31, 32, 33];
    const papers = lengths.map((count) => [
      `of${count}`,
      `---\ntitle: 公示\n${HEAD}\n---\n现予公示。\n\n|序号|姓名|\n|-|-|\n${rows(count)}`,
    ]);
    const report = `---\ntitle: 报告\ncontents: 目录\n${HEAD}\n---\n# 一、甲\n\n字。\n\n附件\n\n# 名单\n\n王敏\n\n抄送：区文旅局。`;
    const { cwd, open } = await madeFrom({ ...Object.fromEntries(papers), report }, process.env);
    const contents = elementsIn(await (await open("report")).part("word/document.xml"), "hyperlink");
    expect(contents.map((one) => one.textContent)).toEqual([
      expect.stringMatching(/^一、甲.*1$/),
      expect.stringMatching(/^名单.*2$/),
    ]);

    const names = [...papers.map(([name]) => name), "report"];
    const args = names.flatMap((name) => [`${name}.docx`, `${name}.pdf`]);
    await runCommand(convertDocument, { cwd, args, env: process.env });
    const pagesOf = async (name: string) => {
      const { document } = await openPdf(readFileSync(path.join(cwd, `${name}.pdf`)));
      const numbers = Array.from({ length: document.numPages }, (_, index) => index + 1);
      return Promise.all(
        numbers.map(async (number) => {
          const { items } = await (await document.getPage(number)).getTextContent();
          return items.flatMap((item) => ("str" in item && item.str.trim() ? [item] : []));
        }),
      );
    };
    for (const [name = ""] of papers) {
      const signed = (await pagesOf(name))
        .map((page) => page.map(({ str }) => str).join(""))
        .find((page) => page.includes("领导小组"));
      // The page with the signature must also hold a row of the table, so the signature never
      // stands alone.
      expect(signed, name).toContain("王敏");
    }

    const [letter = [], annex = []] = await pagesOf("report");
    const middleOf = (words: RegExp) => {
      // Pieces at the same height as the first match make up its line. The middle lies between the
      // start of the first piece and the end of the last: from 300, with a last piece at 380 that
      // is 20 wide, it is 350. Without a match it is NaN, which fails the comparison.
      const line = letter.filter(
        ({ transform }) => transform[5] === letter.find(({ str }) => words.test(str))?.transform[5],
      );
      const [first, last] = [line[0], line.at(-1)];
      return (Number(first?.transform[4]) + Number(last?.transform[4]) + Number(last?.width)) / 2;
    };
    expect(Math.abs(middleOf(/领导小组/) - middleOf(/月/))).toBeLessThan(2);
    expect(annex[0]?.str).toBe("附件");
    const copies = annex.find(({ str }) => str.includes("抄送"));
    // In points. The text ends 99 above the edge of the paper.
    expect(Number(copies?.transform[5])).toBeGreaterThan(99);
    expect(Number(copies?.transform[5])).toBeLessThan(120);
  },
);
