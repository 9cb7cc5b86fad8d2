/*
 * Checks what style, numbering and leading blanks new paragraphs get when a replacement text
 * brings more lines than the words it replaces. One helper turns short line notations into a real
 * docx, runs the replace command on it in a scratch folder, and reads the result back into the
 * same notation. So a test compares plain lists of strings: the lines that went in, with the
 * expected new ones spliced in at an index.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { childrenOf, textOfParagraph } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/** "Heading1: Wells" has that style, "| 55" is a table, and the rest has no style. */
async function changedWith(lines: readonly string[], changes: Record<string, string>) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const children = lines.map((line) => {
    if (line.startsWith("| "))
      return new Table({
        rows: [new TableRow({ children: [new TableCell({ children: [new Paragraph(line.slice(2))] })] })],
      });
    // "Title: Report" gives the style "Title" and the text "Report". A line that doesn't match
    // gives an empty list, so the style stays undefined and the text falls back to the whole line.
    // The full-width colon in "各用户：" doesn't match either.
    const [, style, text = line] = /^(\w+): (.+)/.exec(line) ?? [];
    return new Paragraph({ text, ...(style && { style }) });
  });
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  writeFileSync(at("c.json"), JSON.stringify(changes));
  const { stdout } = await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] });
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  const blocks = elementsIn(await file.part("word/document.xml"), "body").flatMap(childrenOf);
  // Tables and paragraphs get their notation back, so an untouched line equals its input. Anything
  // else in the body, such as section settings, gives an empty list and drops out.
  const texts = blocks.flatMap((block) => {
    if (block.localName === "tbl") return `| ${block.textContent}`;
    const [style] = elementsIn(block, "pStyle");
    return block.localName === "p"
      ? `${style ? `${style.getAttribute("w:val")}: ` : ""}${textOfParagraph(block)}`
      : [];
  });
  // Without that key in the output, `looksLike` is undefined, which `toEqual` ignores. Tests that
  // expect only `texts` therefore also fail if the command names a model for a new line.
  return { texts, looksLike: JSON.parse(stdout).newLinesLookLike };
}

/**
 * Places in the tests count from 0 here: the sentence is 2, "Wells" 3, its table 4 and "Thanks" 5.
 */
const REPORT = [
  ...["Title: Report", "Heading1: Work", "We drilled nine wells in the dry season."],
  ...["Heading1: Wells", "| 55", "Heading1: Thanks", "Many thanks to all."],
];
const TESTED = "The water was tested.";

test.each([
  ["below the heading of a table", { Wells: `Wells\n${TESTED}` }, 4, [TESTED]],
  ["below one that is told to be a heading", { Wells: `# Wells\n${TESTED}` }, 4, [TESTED]],
  ["between two headings", { Report: `Report\n${TESTED}` }, 1, [TESTED]],
  ["above the next heading", { Thanks: `${TESTED}\nThanks` }, 5, [TESTED]],
  ["with a heading of its own", { Thanks: `Tests\n${TESTED}\nThanks` }, 5, ["Heading1: Tests", TESTED]],
])("a new sentence is ordinary text: %s", async (_, changes, place, added) => {
  // `toSpliced` gives a copy, so the cases can share `REPORT`. An added line without a prefix must
  // come back without a style, even right beside a heading.
  expect(await changedWith(REPORT, changes)).toEqual({ texts: REPORT.toSpliced(place, 0, ...added) });
});

test("a few new words below a heading are a text, and are named with what they look like until told to be a heading", async () => {
  const { texts, looksLike } = await changedWith(REPORT, { Wells: "Wells\nWater tests" });
  expect(texts).toEqual(REPORT.toSpliced(4, 0, "Water tests"));
  expect(looksLike).toEqual({ "Water tests": REPORT[2] });
  const told = await changedWith(REPORT, { Wells: "Wells\n# Water tests" });
  expect(told).toEqual({ texts: REPORT.toSpliced(4, 0, "Heading1: Water tests") });
});

test.each([
  [
    "　　三、关好水龙头。",
    "三、提前储水。\n四、关好水龙头。",
    ["　　三、提前储水。", "　　四、关好水龙头。"],
  ],
  // Whoever has seen the pages may type the blanks too.
  [
    "    三、关好水龙头。",
    "    三、提前储水。\n    四、关好水龙头。",
    ["    三、提前储水。", "    四、关好水龙头。"],
  ],
  ["　　三、关好水龙头。", "三、关好水龙头。\n特此公告。", ["　　三、关好水龙头。", "　　特此公告。"]],
])("a new paragraph is set in by the blanks that others begin with: %j", async (line, wording, made) => {
  const blanks = /^\s+/.exec(line)?.[0];
  const notice = [
    "停水公告",
    "各用户：",
    `${blanks}一、今日停水。`,
    `${blanks}二、明日恢复。`,
    line,
    "水务公司",
  ];
  // The key has no blanks, as `trim` takes off the ideographic ones too. Blanks typed in the new
  // wording must not be doubled: four stay four.
  const { texts } = await changedWith(notice, { [line.trim()]: wording });
  expect(texts).toEqual(notice.toSpliced(4, 1, ...made));
});

test("both halves of a paragraph that is parted are set in by its blanks", async () => {
  // The old words reach across the place of the break, so the second half begins inside the
  // replacement and has no blanks of its own in the file.
  const { texts } = await changedWith(["　　今日停水。请提前储水。"], { "停水。请": "停水。\n请" });
  expect(texts).toEqual(["　　今日停水。", "　　请提前储水。"]);
});

test("without any running text a new sentence has the document's own look, and an entry of a list that of the others", async () => {
  const form = ["Title: Form", "Heading1: Wells", "| 55"];
  const tested = await changedWith(form, { Wells: `Wells\n${TESTED}` });
  expect(tested).toEqual({ texts: form.toSpliced(2, 0, TESTED) });
  const list = ["Bring these along, please.", "Entry: Pens", "Entry: Paper", "| 55", "See you on Monday."];
  for (const [place, entry] of [
    [2, "Pens"],
    [3, "Paper"],
  ] as const)
    expect((await changedWith(list, { [entry]: `${entry}\nInk` })).texts).toEqual(
      list.toSpliced(place, 0, "Entry: Ink"),
    );
});

test.each([
  ["below the last answers", "", "", "A．大\tB．2 m"],
  ["above another question", "", "above", "A．2 m\tB．大"],
  ["with a line for each answer", "", "above", "A．大\nB．2 m"],
  ["with typed numbers", "typed", "above", "A．2 m\tB．大"],
])("a new question and its answers look like the others: %s", async (_, isTyped, isAbove, answers) => {
  // Without a typed number, their style has Word count them.
  const [style, questions] = isTyped
    ? ["", ["1．摆长", "2．周期", "3．半径"]]
    : ["Question: ", ["摆长（　　）", "周期（　　）", "半径（　　）"]];
  // The third question is not in the paper at first; it is the one to add.
  const [first, second, added] = questions as [string, string, string];
  const last = "A．偏大 B．不变";
  const paper = [
    ...["Heading1: 选择题", `${style}${first}`, "Answers: A．10 N B．20 N", `${style}${second}`],
    ...[`Answers: ${last}`, "Heading1: 计算题", `${style}求距离。`],
  ];
  const lines = `${added}\n${answers}`;
  const changes = isAbove ? { [second]: `${lines}\n${second}` } : { [last]: `${last}\n${lines}` };
  // Answers parted by a tab stay one paragraph, expected here without the tab, while a line break
  // makes two, each with the style of answers.
  const made = answers.split("\n").map((line) => `Answers: ${line.replace("\t", "")}`);
  expect(await changedWith(paper, changes)).toEqual({
    texts: paper.toSpliced(isAbove ? 3 : 5, 0, `${style}${added}`, ...made),
  });
});
