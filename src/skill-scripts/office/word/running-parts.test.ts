/*
 * Builds small Word files with docx in a scratch folder, runs the join command on them and reads
 * back the document it saves. The tests of questions go through `partOf`, which turns lines of
 * text into one file, and `joined`, which gives the command's JSON answer beside the lines, looks
 * and section count of the result. Expected lines are thus what a reader sees, with the labels of
 * Word's lists in front, and not XML. The tests of pages make their own files, since they need
 * page sizes and columns.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, LevelFormat, Packer, PageOrientation, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { childOf, textOf, valOf } from "./blocks.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { joinDocuments } from "./join-documents.ts";
import { liesAcross } from "./turned-pages.ts";

interface Part {
  readonly font: string;
  /**
   * In half-points, as docx takes it: 21 is 10.5 pt.
   */
  readonly size: number;
  /** Word counts what begins with "#", and below that what begins with "##". */
  readonly lines: readonly string[];
}

function partOf({ font, size, lines }: Part): Promise<Buffer> {
  // "%1" and "%2" stand for the counters of the two levels, so a question reads "1." and an answer
  // "A)".
  const levels = ["%1.", "%2)"].map((text, level) => ({
    ...{ level, text },
    format: level ? LevelFormat.UPPER_LETTER : LevelFormat.DECIMAL,
  }));
  const children = lines.map((line) => {
    // The place of the last "#" is the level: "##甲" gives 1 and the text "甲", "#求电流。" gives 0. A
    // line without one gives -1, so `slice` keeps it whole and it gets no numbering.
    const level = line.lastIndexOf("#");
    // Undefined, and not false, leaves the property out of the run. Headings are also 4
    // half-points larger, which the expected looks below count on.
    const bold = /^[一二三]/.test(line) || undefined;
    return new Paragraph({
      children: [new TextRun({ text: line.slice(level + 1), font, size: bold ? size + 4 : size, bold })],
      ...(level >= 0 && { numbering: { reference: "questions", level } }),
    });
  });
  const numbering = { config: [{ reference: "questions", levels }] };
  return Packer.toBuffer(new Document({ numbering, sections: [{ children }] }));
}

const TYPED: Part = {
  font: "SimSun",
  size: 21,
  lines: ["一、选择", "1．求速度。", "A．3.5 m/s", "2．求力。"],
};
const OTHER: Part = { font: "KaiTi", size: 28, lines: ["二、实验", "1、测电阻。", "2、按第1题的图连线。"] };
const COUNTED: Part = { font: "FangSong", size: 24, lines: ["三、计算", "#求电流。", "#求功率。"] };
/**
 * One list counts questions and answers, and its letters begin anew below each question. Such a
 * list has to stay a list even behind typed numbers, or its answers would run on as C), D).
 */
const WITH_ANSWERS: Part = {
  ...COUNTED,
  lines: ["三、多选", "#哪些对？", "##甲", "##乙", "#哪些错？", "##丙"],
};

/**
 * The parts are saved as 0.docx, 1.docx and so on, in the order in which they are to be joined.
 * The last name before the options is the output.
 */
async function joined(parts: readonly Part[], ...options: string[]) {
  const cwd = scratchFolder();
  const names = parts.map((_, index) => `${index}.docx`);
  for (const [index, part] of parts.entries())
    writeFileSync(path.join(cwd, `${index}.docx`), await partOf(part));
  const { stdout } = await runCommand(joinDocuments, { cwd, args: [...names, "all.docx", ...options] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "all.docx")), "all.docx");
  const [text, numbers] = [await file.part("word/document.xml"), await clauseNumbersIn(file)];
  // One entry for each run, such as "SimSun 21". The set below drops repeats but keeps the order
  // in which looks first appear, so a heading's look comes before that of the text.
  const looks = elementsIn(text, "r").map((run) => {
    const look = childOf(run, "rPr");
    return `${childOf(look, "rFonts")?.getAttribute("w:eastAsia")} ${valOf(childOf(look, "sz"))}`;
  });
  return {
    answer: JSON.parse(stdout),
    lines: elementsIn(text, "p").map((line) => `${numbers.get(line)?.label.trim() ?? ""}${textOf(line)}`),
    looks: [...new Set(looks)],
    sections: elementsIn(text, "sectPr").length,
  };
}

// `named` is the one line expected among those to check, and undefined where there should be none.
// `sizes` is for cases whose first part has no heading to set the larger size.
test.each([
  {
    what: "typed numbers",
    parts: [TYPED, OTHER, COUNTED],
    named: "按第1题的图连线。",
    lines: [
      ...["一、选择", "1．求速度。", "A．3.5 m/s", "2．求力。", "二、实验", "3．测电阻。"],
      ...["4．按第1题的图连线。", "三、计算", "5．求电流。", "6．求功率。"],
    ],
  },
  {
    what: "blanks and Arabic digits",
    parts: [
      { ...TYPED, lines: ["١. الطول؟", "٢. الوزن؟"] },
      { ...OTHER, lines: ["1- Why 3-4?", "2- And question 1?"] },
      COUNTED,
    ],
    lines: [
      ...["١. الطول؟", "٢. الوزن؟", "٣. Why 3-4?", "٤. And question 1?"],
      ...["三、计算", "٥. 求电流。", "٦. 求功率。"],
    ],
    // The first part has no heading.
    sizes: [21, 28],
    named: "And question 1?",
  },
  {
    what: "numbers of Word's",
    parts: [COUNTED, OTHER],
    named: "按第1题的图连线。",
    lines: ["三、计算", "1.求电流。", "2.求功率。", "二、实验", "3.测电阻。", "4.按第1题的图连线。"],
  },
  {
    what: "a letter before them, and answers that have numbers",
    parts: [
      { ...TYPED, lines: ["س1) كم يومًا في الأسبوع؟", "س2) ما عاصمة بلدك؟"] },
      { ...OTHER, lines: ["السؤال (1): اختر", "1. نعم", "السؤال (2): كما في السؤال 1"] },
      { ...TYPED, lines: ["س1) احسب 12 + 5"] },
    ],
    lines: [
      ...["س1) كم يومًا في الأسبوع؟", "س2) ما عاصمة بلدك؟", "س3) اختر", "1. نعم", "س4) كما في السؤال 1"],
      "س5) احسب 12 + 5",
    ],
    sizes: [21],
    named: "كما في السؤال 1",
  },
  {
    what: "a letter behind plain ones",
    parts: [
      { ...TYPED, lines: ["1. Why?", "2. How?"] },
      { ...OTHER, lines: ["Q1: Who?", "Q2: Where?"] },
    ],
    lines: ["1. Why?", "2. How?", "3. Who?", "4. Where?"],
    sizes: [21],
  },
  {
    what: "a list that has the answers too",
    parts: [TYPED, WITH_ANSWERS],
    lines: [
      ...["一、选择", "1．求速度。", "A．3.5 m/s", "2．求力。", "三、多选"],
      ...["3.哪些对？", "A)甲", "B)乙", "4.哪些错？", "A)丙"],
    ],
  },
])(
  "parts of a test run on in one look, and their questions count on, with $what",
  async ({ parts, lines, sizes, named }) => {
    const { answer, ...all } = await joined(parts, "--runOn", "--countOn");
    const [{ font, size }] = parts as [Part];
    // With TYPED first, this is "SimSun 25" and "SimSun 21". A later heading with no model in the
    // first part takes its typeface but keeps its size, hence the 28 (24 + 4) of COUNTED above.
    const looks = (sizes ?? [size + 4, size]).map((one) => `${font} ${one}`);
    expect(all).toEqual({ lines, looks, sections: 1 });
    // The first entry is for the second file, as the first file keeps its numbers. The first file
    // ends at question 2 in each case, so 1 and 2 become 3 and 4.
    const [{ numbersChanged, linesToCheck }] = answer.questionsCounted.parts;
    expect(numbersChanged).toEqual({ 1: "3", 2: "4" });
    expect(linesToCheck?.join()).toBe(named);
  },
);

test("a number that a part has twice is told, since a key has it rightly and a new section does not", async () => {
  const { answer, lines } = await joined(
    [TYPED, { ...OTHER, lines: [...OTHER.lines, "答案", "1、略"] }, OTHER],
    "--runOn",
    "--countOn",
  );
  // Both lines numbered 1 in the second part become 3. The third part goes on from the highest
  // number, 4, and not from the last one written, so it begins at 5.
  expect(lines.slice(-5)).toEqual(["答案", "3．略", "二、实验", "5．测电阻。", "6．按第1题的图连线。"]);
  expect(answer.questionsCounted.parts[0]).toMatchObject({ numberedTwice: ["3．略"] });
});

test("parts run on with their own numbers where nothing else is asked for", async () => {
  const { answer, lines } = await joined([TYPED, OTHER], "--runOn");
  expect(lines.slice(-2)).toEqual(OTHER.lines.slice(-2));
  expect(answer).not.toHaveProperty("questionsCounted");
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await partOf(TYPED));
  // The first has a single part before its output, and the second asks for counting without
  // running on. Both are expected to be refused with an answer, not an exception.
  for (const line of ["a.docx b.docx --runOn", "a.docx a.docx b.docx --countOn"]) {
    const { stdout } = await runCommand(joinDocuments, { cwd, args: line.split(" ") });
    expect(JSON.parse(stdout)).toMatchObject({ ok: false, error: "USAGE" });
  }
});

/**
 * In twentieths of a point. The sides are those of an upright sheet, which docx swaps for a
 * landscape page.
 */
const ACROSS = { size: { width: 11_906, height: 16_838, orientation: PageOrientation.LANDSCAPE } };
const UPRIGHT = { size: { width: 12_240, height: 15_840 } };

// `left` has an entry for each section that remains, true if it lies across. Only the last case
// keeps two: a wide page with a single column stays as it is, while one with columns runs on
// upright.
test.each([
  { what: "upright ones on pages that lie across", pages: [ACROSS, UPRIGHT], columns: [2, 1], left: [true] },
  { what: "columns on upright pages", pages: [UPRIGHT, ACROSS], columns: [1, 2], left: [false] },
  { what: "no wide page on upright ones", pages: [UPRIGHT, ACROSS], columns: [1, 1], left: [false, true] },
])("a part runs on in the pages of the first: $what", async ({ pages, columns, left }) => {
  const cwd = scratchFolder();
  for (const [index, page] of pages.entries()) {
    const properties = { page, column: { count: columns[index], space: 400 } };
    const made = new Document({ sections: [{ properties, children: [new Paragraph("1. Why?")] }] });
    writeFileSync(path.join(cwd, `${index}.docx`), await Packer.toBuffer(made));
  }
  await runCommand(joinDocuments, { cwd, args: ["0.docx", "1.docx", "all.docx", "--runOn"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "all.docx")), "all.docx");
  expect(elementsIn(await file.part("word/document.xml"), "sectPr").map(liesAcross)).toEqual(left);
});
