/*
 * Builds small Word files from Markdown, joins a chapter of one into another with the real
 * commands, and checks both the new file and the JSON answer. `desk` sets up a scratch folder for
 * a test and hands back helpers that run a command there and read a document back. Later tests
 * patch the XML of a built file before they join, to get tables and page turns that the patched
 * text describes exactly. The rest compare the lines, styles, colours or page widths of the
 * result.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Element } from "@xmldom/xmldom";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { textWidthAt } from "./blocks.ts";
import { joinDocuments } from "./join-documents.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Blank lines between the parts keep each a Markdown block of its own, behind front matter that
 * the whole text shares.
 */
const document = (...parts: string[]) => ["---\ntitle: none\n---", ...parts].join("\n\n");
/**
 * Both texts have a "Figure 2", a chapter 2 and a footnote 1, so a mix-up between the report's
 * numbers and the chapter's shows in the results.
 */
const REPORT = document(
  ...["# 1 Rivers", "As Figure 1 shows.[^1]", "![Figure 1: Rhine](p.png)", "[^1]: Ito"],
  ...["# 2 End", "See Figure 2.", "![Figure 2: Sea](p.png)"],
);
const SOURCE = document(
  ...["# 1 Hills", "![Figure 1: Hill](p.png)", "1. Climb", "As said.[^1]", "[^1]: Lee"],
  ...["# 2 Lakes", "See Figure 2 and section 2.1.[^2]", "[^2]: Wu", "![Figure 2: Como](p.png)"],
  ...[
    "1. Swim\n2. Dive",
    "## 2.1 Depth",
    "| Lake | Depth |\n|---|---|\n| Como | 410 m |",
    "# 3 Seas",
    "Salt.",
  ],
);

/**
 * Each key of `files` becomes `<key>.md` and then `<key>.docx`. The picture has to be written
 * first, since the Markdown names p.png while the document is made.
 */
async function desk(files: Record<string, string>) {
  const cwd = scratchFolder();
  // A refusal is read in the same way as a success: its `error` comes as JSON on stdout too.
  const run = async (command: Command, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args })).stdout);
  writeFileSync(path.join(cwd, "p.png"), PNG);
  for (const [name, text] of Object.entries(files)) {
    writeFileSync(path.join(cwd, `${name}.md`), text);
    await run(makeWordDocument, `${name}.md`, `${name}.docx`);
  }
  const open = async (name: string) => OfficePackage.open(readFileSync(path.join(cwd, name)), name);
  // A caption's text holds its field code as well, as in "Figure  SEQ Figure 1: Rhine". Cutting
  // from " SEQ " up to the first digit leaves "Figure 1: Rhine". Cells of tables give lines of
  // their own, and empty paragraphs are dropped.
  const lines = async (name: string, part = "word/document.xml") =>
    elementsIn(await (await open(name)).part(part), "p")
      .map((one) => (elementsIn(one, "drawing").length ? "PICTURE" : (one.textContent ?? "")))
      .map((line) => line.replace(/ SEQ .*?(?=\d)/, "").trim())
      .filter(Boolean);
  return { cwd, run, open, lines };
}

test("a chapter of another document comes into a report with its notes and pictures, and counts on there", async () => {
  const { cwd, run, lines } = await desk({ report: REPORT, source: SOURCE });
  const answer = await run(
    joinDocuments,
    ...["report.docx", "source.docx", "new.docx", "--chapter", "Lakes", "--before", "End"],
  );
  // Lakes takes the 2 of End, which moves on to 3. Its picture stays Figure 2, being second behind
  // Rhine, and the report's Sea goes from 2 to 3.
  expect(await lines("new.docx")).toEqual([
    ...["1 Rivers", "As Figure 1 shows.", "PICTURE", "Figure 1: Rhine"],
    ...["2 Lakes", "See Figure 2 and section 2.1.", "PICTURE", "Figure 2: Como", "Swim", "Dive", "2.1 Depth"],
    ...["Lake", "Depth", "Como", "410 m", "3 End", "See Figure 2.", "PICTURE", "Figure 3: Sea"],
  ]);
  // Of the source's two notes only Wu is named in Lakes, so Lee must stay behind.
  expect(await lines("new.docx", "word/footnotes.xml")).toEqual(["Ito", "Wu"]);
  // What the report says of its own "Figure 2" and what the chapter does are not the same.
  expect(answer).toMatchObject({
    numbersChanged: { "Figure 2": "Figure 3", 2: "3" },
    linesToCheck: ["See Figure 2."],
    ofChapter: { note: expect.any(String) },
  });
  // With both files on like pages, the section break between them has to vanish, which leaves the
  // single one at the end of the body.
  const zip = await JSZip.loadAsync(readFileSync(path.join(cwd, "new.docx")));
  expect((await zip.file("word/document.xml")?.async("string"))?.match(/<w:sectPr/g)).toHaveLength(1);
});

test("a chapter at the end takes the next number, and one below another heading its level", async () => {
  const { run, lines, open } = await desk({ report: REPORT, source: SOURCE });
  const { ofChapter } = await run(
    joinDocuments,
    "report.docx",
    "source.docx",
    "a.docx",
    "--chapter",
    "2 Lakes",
  );
  // A digit, then a space and a capital letter: this picks out the headings and passes over cells
  // such as "410 m".
  expect((await lines("a.docx")).filter((line) => /^\d\S* [A-Z]/.test(line))).toEqual([
    ...["1 Rivers", "2 End", "3 Lakes", "3.1 Depth"],
  ]);
  expect(ofChapter).toMatchObject({
    numbersChanged: { 2: "3", "Figure 2": "Figure 3", "2.1": "3.1" },
    linesToCheck: [expect.stringContaining("2 and section 2.1.")],
  });
  // Rivers is a heading of level 1 and Depth one of level 2, so the chapter has to go down by one
  // level to stand beside it.
  await run(
    joinDocuments,
    "source.docx",
    "report.docx",
    "b.docx",
    "--chapter",
    "Rivers",
    "--before",
    "Depth",
  );
  // The table below has a cell "Depth" that fits the pattern too. The two headings come before it,
  // hence the slice to two.
  const styles = elementsIn(await (await open("b.docx")).part("word/document.xml"), "p")
    .filter(({ textContent }) => /Rivers|Depth$/.test(textContent ?? ""))
    .flatMap((one) => elementsIn(one, "pStyle").map((style) => style.getAttribute("w:val")));
  expect(styles.slice(0, 2)).toEqual(["Heading2", "Heading2"]);
  // A name that fits no heading is answered with the headings there are, marked by their level.
  expect(
    await run(joinDocuments, "report.docx", "source.docx", "c.docx", "--chapter", "Moons"),
  ).toMatchObject({
    error: "PART_NOT_FOUND",
    headings: ["# 1 Hills", "# 2 Lakes", "## 2.1 Depth", "# 3 Seas"],
  });
});

// Each case has the report's titles, the source's titles and the titles expected once 反馈 stands
// before 结论. In the third, "2.1 Scope" follows its chapter to 3.1, while "1、Parents" stays because
// it does not begin with its chapter's number. In the fourth, 2030 has four digits and so counts
// as a word of the title.
test.each([
  [
    ["一、问题", "二、方法", "三、结论", "参考文献"],
    ["一、做法", "二、反馈"],
    ["一、问题", "二、方法", "三、反馈", "四、结论", "参考文献"],
  ],
  [
    ["第一部分 问题", "第二部分 结论", "附录"],
    ["反馈", "做法"],
    ["第一部分 问题", "反馈", "第二部分 结论", "附录"],
  ],
  [
    ["Part I: Aim", "Part II: 结论", "## 2.1 Scope", "Part III: End"],
    ["1. Start", "2. 反馈", "## 2.1 Pupils", "## 1、Parents"],
    [
      "Part I: Aim",
      "Part II: 反馈",
      "2.1 Pupils",
      "1、Parents",
      "Part III: 结论",
      "3.1 Scope",
      "Part IV: End",
    ],
  ],
  [
    ["1 Aim", "2 结论"],
    ["Aim", "2030 反馈", "End"],
    ["1 Aim", "2030 反馈", "2 结论"],
  ],
  [
    ["1 Aim", "2 结论", "2030 in view", "3 End"],
    ["1 Aim", "2 反馈"],
    ["1 Aim", "2 反馈", "3 结论", "2030 in view", "4 End"],
  ],
  // Only a reader can tell what comes behind a number that stands there twice.
  [
    ["1. Aim", "2. 结论", "2. Notes"],
    ["1. 反馈", "2. Rest"],
    ["1. Aim", "2. 反馈", "2. 结论", "2. Notes"],
  ],
])("typed numbers of chapters count on, each in the report's form: %j", async (report, source, expected) => {
  // Titles without "#" become headings of the top level. The "Text." below each is filtered out
  // again before the comparison.
  const chapters = (titles: readonly string[]) =>
    document(...titles.flatMap((title) => [title.startsWith("#") ? title : `# ${title}`, "Text."]));
  const { run, lines } = await desk({ report: chapters(report), source: chapters(source) });
  const { ofChapter } = await run(
    joinDocuments,
    ...["report.docx", "source.docx", "new.docx", "--chapter", "反馈", "--before", "结论"],
  );
  // The flag is due just where 反馈 arrives bare or behind the year 2030, as in the second and
  // fourth cases.
  expect("lacksNumber" in ofChapter).toBe(expected.some((line) => /^(?:2030 )?反馈$/.test(line)));
  expect((await lines("new.docx")).filter((line) => line !== "Text.")).toEqual(expected);
});

test("tables of a chapter take on the look of the report's, and keep what marks single cells or only sets things side by side", async () => {
  const table = "| Lake | Depth | Area |\n|---|---|---|\n| Como | 410 m | 146 |\n| Iseo | 251 m | 65 |";
  const { cwd, run, open } = await desk({
    report: document("# Rivers", table, "# End", "Done."),
    source: document("# Hills", "High.", "# Lakes", table, "Beside:", table),
  });
  const file = path.join(cwd, "source.docx");
  const zip = await JSZip.loadAsync(readFileSync(file));
  const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
  // Splitting by a captured group keeps the tables in the list: text, first table, text, second
  // table, text.
  const [, first = "", , second = ""] = xml.split(/(<w:tbl>.*?<\/w:tbl>)/s);
  // The first table gets foreign colours throughout and white letters, but for the cell "251 m",
  // which gets a yellow fill alone. The inner lookaheads stop at the next opening tag, so they hit
  // the cell or run right before that text.
  const strange = first
    .replaceAll("1F4E79", "C00000")
    .replaceAll("D5DAE1", "C00000")
    .replace(/<w:tcPr>(?=(?:(?!<w:tcPr>).)*251 m)/s, '<w:tcPr><w:shd w:val="clear" w:fill="FFEE00"/>')
    .replace(/<w:r>(?!(?:(?!<w:r>).)*251 m)/gs, '<w:r><w:rPr><w:color w:val="FFFFFF"/></w:rPr>');
  // Without lines this table only sets things side by side, so its own pale fill should outlast
  // the join.
  const bare = second.replace(/w:val="single"/g, 'w:val="none"').replaceAll("1F4E79", "EEEEEE");
  // Both tables come from the same Markdown, so the second is found as the one with no table
  // behind it.
  zip.file(
    "word/document.xml",
    xml.replace(first, strange).replace(new RegExp(`${second}(?!.*<w:tbl>)`, "s"), bare),
  );
  writeFileSync(file, await zip.generateAsync({ type: "uint8array" }));
  await run(
    joinDocuments,
    ...["report.docx", "source.docx", "new.docx", "--chapter", "Lakes", "--before", "End"],
  );
  const tables = elementsIn(await (await open("new.docx")).part("word/document.xml"), "tbl");
  const coloursOf = (one: Element | undefined) =>
    new Set(one?.toString().match(/(?<=w:(?:fill|color)=")\w+|(?<=<w:color w:val=")\w+/g));
  // In order: the report's table, the first of the chapter with C00000 and FFFFFF gone but FFEE00
  // kept, and the one without lines with its EEEEEE.
  expect(tables.map(coloursOf)).toEqual([
    new Set(["D5DAE1", "1F4E79"]),
    new Set(["D5DAE1", "1F4E79", "FFEE00"]),
    new Set(["D5DAE1", "EEEEEE"]),
  ]);
});

test("a chapter stands upright before and behind pages that lie across, which stay as they are", async () => {
  const { cwd, run, open } = await desk({
    report: document("# Rivers", "Long.", "# Tables", "Wide."),
    source: document("# Lakes", "Deep."),
  });
  const file = path.join(cwd, "report.docx");
  const zip = await JSZip.loadAsync(readFileSync(file));
  const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
  const margins = '<w:pgMar w:left="1000" w:right="1000"/>';
  const upright = `<w:sectPr><w:pgSz w:w="11906" w:h="16838"/>${margins}</w:sectPr>`;
  const size = `<w:pgSz w:w="16838" w:h="11906"/>${margins}`;
  // Word notes there how the pages were before a tracked change.
  const across = `<w:sectPr>${size}<w:sectPrChange w:id="900" w:author="Ito"><w:sectPr>${size}</w:sectPr></w:sectPrChange></w:sectPr>`;
  // Cuts right before the paragraph that holds "Tables", the last one opened ahead of that word.
  const [above = "", below = ""] = xml.split(/(?=<w:p>(?:(?!<w:p>).)*Tables)/s);
  const turned = below.replace(/<w:sectPr>.*<\/w:sectPr>/s, across);
  // Section settings inside a paragraph close the pages above them. So Rivers stands upright, and
  // the settings at the end of the body turn the pages of Tables.
  zip.file("word/document.xml", `${above}<w:p><w:pPr>${upright}</w:pPr></w:p>${turned}`);
  writeFileSync(file, await zip.generateAsync({ type: "uint8array" }));
  const widthsOfLines = async (...before: string[]) => {
    await run(joinDocuments, "report.docx", "source.docx", "new.docx", "--chapter", "Lakes", ...before);
    const text = await (await open("new.docx")).part("word/document.xml");
    // Less both margins, an upright line has 11906 - 2000 = 9906 and one that lies across 16838 -
    // 2000 = 14838, so 10,000 tells them apart.
    return elementsIn(text, "p").flatMap((line) =>
      line.textContent
        ? `${line.textContent} ${textWidthAt(text, line) > 10_000 ? "across" : "upright"}`
        : [],
    );
  };
  const [rivers, lakes] = [
    ["Rivers upright", "Long. upright"],
    ["Lakes upright", "Deep. upright"],
  ];
  const tables = ["Tables across", "Wide. across"];
  expect(await widthsOfLines("--before", "Rivers")).toEqual([...lakes, ...rivers, ...tables]);
  // Behind the wide pages the chapter must open upright ones again, without turning Tables back.
  expect(await widthsOfLines()).toEqual([...rivers, ...tables, ...lakes]);
});
