/*
 * Feeds short Markdown texts to `manuscriptOf` and checks the blocks that come back: their words,
 * their emphasis and links, and how the tables share the width of the page. Many tests flatten the
 * blocks into one string and compare that. Tests with photos first draw a real PNG into a folder
 * of their own and give it as the working directory, since the pictures are loaded while the text
 * is read. `tableWith` turns the columns' shares back into letters per column, so that its tests
 * needn't know the paddings.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import {
  type Block,
  linesOfManuscript,
  manuscriptOf,
  type Span,
  textWidthOf,
  withEndnotes,
  wordsOf,
} from "./manuscript.ts";

/**
 * Bold and italic get the same marks, so the expected strings don't tell one from the other.
 */
const marked = ({ text, bold, italic }: Span) => (bold || italic ? `«${text}»` : text);
/**
 * Emphasis within emphasis yields several spans side by side: `**求*x*的值**` is three, and dropping
 * "»«" makes them «求x的值» again. A table has no spans of its own, so `wordsOf` gives it one line
 * for each cell.
 */
const shown = (block: Block) =>
  "spans" in block ? block.spans.map(marked).join("").replaceAll("»«", "") : wordsOf(block);

// A row with one string must come back as it was written, since `read` falls back on `written`.
test.each([
  ["姓名：______，（____）的____是（__）和“__”，____是____。\n日期：__/__/____ 时间：__:__"],
  ['She (____) it, and ____\'s “___” is "__" or 3+__=5，__-2=1. عاصمة مصر (____) و____.'],
  ["日期：__年__月__日　得分：__\n__是最大的两位数，最小的三位数是__。（_）班的_。"],
  ["答案是**____**，*重点*（____），__at and pi__ _so_", "答案是«____»，«重点»（____），__at and pi__ «so»"],
  [`1. 为什么？\n________\n2. ____\n\n> ${"_".repeat(300)}`, `为什么？\n________\n____\n${"_".repeat(72)}`],
  ["| （____）班 | ____ |\n|-|-|\n| “__”和“__” | ________ |", "（____）班\n____\n“__”和“__”\n________"],
])("a document keeps the blanks to fill in of %j", async (written, read = written) => {
  // Lines to write on are cut to the page. On A4, margins of 2.4 cm leave about 459 points, and an
  // underscore counts as 0.6 × 10.5 = 6.3 points, so 72 of the 300 remain.
  const { blocks } = await manuscriptOf(written, "a.md", ".");
  expect(blocks.map(shown).join("\n")).toBe(read);
});

// Several rows mix stars to keep with real emphasis, so leaving all stars alone fails here just as
// pairing them all would.
test.each([
  ["***、**、*分别表示在1%、5%、10%的水平上显著"],
  ["表中*、**和***分别表示显著，**、*同上"],
  ["*p<0.1, **p<0.05, ***p<0.01"],
  ["标准误在括号内；***p<0.01，**p<0.05，*p<0.1。"],
  ["系数为0.85***、0.92**和0.7*，0.5**和0.6**"],
  ["**注：**“**”“*”表示5%、10%", "«注：»“**”“*”表示5%、10%"],
  ["*注：***、**、*表示显著。*", "«注：***、**、*表示显著。»"],
  ["从**2026**到2027**增长**，*慢*、**快**，**求*x*的值**", "从«2026»到2027«增长»，«慢»、«快»，«求x的值»"],
  ["***注意：** 带伞。*", "«注意： 带伞。»"],
])(
  "the stars that tell how sure a figure is stay, and are no emphasis: %s",
  async (written, read = written) => {
    const { blocks } = await manuscriptOf(written, "a.md", ".");
    expect(blocks.map(shown).join("\n")).toBe(read);
  },
);

// The first letter beyond ASCII can't be the end: "b.html这里" stops before 这里, but "wiki/C语言" and
// "wiki/ماء" are whole addresses.
test.each([
  ["http://a.test/b.html，2023年4月2日。", "[http://a.test/b.html]，2023年4月2日。"],
  ["见 http://a.test/b.html这里，或 www.a.test查询", "见 [http://a.test/b.html]这里，或 [www.a.test]查询"],
  [
    "انظر https://a.test/x، ثم https://a.test/wiki/ماء",
    "انظر [https://a.test/x]، ثم [https://a.test/wiki/ماء]",
  ],
  ["https://a.test/wiki/C语言 und www.bücher.test", "[https://a.test/wiki/C语言] und [www.bücher.test]"],
])("a web address ends where the sentence goes on: %s", async (written, read) => {
  const { blocks } = await manuscriptOf(written, "a.md", ".");
  const spans = blocks.flatMap((block) => ("spans" in block ? block.spans : []));
  expect(spans.map(({ text, link }) => (link ? `[${text}]` : text)).join("")).toBe(read);
});

test.each([
  "title: 村民委员会<br>关于补贴的报告",
  "title: |\n  村民委员会\n  关于补贴的报告",
  "title: 村民委员会\n  关于补贴的报告",
])("%j is a title in two lines, and what stands below it in the head still counts", async (title) => {
  // The author stands below the title so that a title which swallowed too many lines would take it
  // along. Its quotes belong to the head and not to the name.
  const manuscript = await manuscriptOf(`---\n${title}\nauthor: "李明"\n---\n文`, "a.md", ".");
  expect(manuscript).toMatchObject({ title: "村民委员会\n关于补贴的报告", author: "李明" });
  // The title is always the first of these lines, and its line break is dropped there, as in every
  // line of this list.
  expect(linesOfManuscript(manuscript)[0]).toBe("村民委员会关于补贴的报告");
});

/** The letters that each column has room for, and how large they are beside the running text. */
async function tableWith(photo: string, ...rows: string[][]) {
  const cwd = folderForTest();
  await sharp({ create: { width: 1200, height: 900, channels: 3, background: "red" } }).toFile(
    `${cwd}/a.png`,
  );
  const [header = [], ...others] = rows;
  const lines = [header, header.map(() => "---"), ...others].map((cells) => `| ${cells.join(" | ")} |`);
  // An empty `photo` gives a picture without a size, which is fitted by other rules than one with
  // a width.
  const text = lines
    .join("\n")
    .replaceAll("PHOTO", photo ? `<img src="a.png" width="${photo}">` : "![](a.png)");
  const manuscript = await manuscriptOf(text, `${cwd}/a.md`, cwd);
  const [table] = manuscript.blocks.filter((block) => block.kind === "table");
  if (!table) throw new Error("There is no table.");
  const { columns, padding, scale } = table;
  // A share includes the padding on both sides. With 4 points of padding, a fifth of 459 points
  // leaves 83.8 for text, which is about 8 letters of 10.5 points.
  const pointsOf = (share: number) => share * textWidthOf(manuscript) - 2 * padding;
  return { scale, letters: columns.map(({ share }) => pointsOf(share) / (scale * manuscript.size)) };
}

test("a photo leaves the columns beside it room for their headings and dates", async () => {
  const header = ["序号", "照片", "位置", "缺陷", "责任人", "整改期限"];
  const row = ["1", "PHOTO", "地下室东南角", "箍筋间距偏大，设计值更小", "王建国", "1月15日前"];
  const { letters } = await tableWith("4.5cm", header, row);
  // More letters than the heading has means that it stays on one line. The date in the last column
  // needs 3 full letters and 3 digits of half the width, 4.5 in all.
  for (const [column, text] of header.entries()) expect(letters[column]).toBeGreaterThan(text.length);
  // Its digits are half as wide.
  expect(letters[5]).toBeGreaterThan(4.7);
  // One without a size shows what it was taken for, too.
  const remark = "Long scratches on the floor, which were not there when the tenant moved in";
  const handover = await tableWith("", ["Room", "Photo", "Remark"], ["Kitchen", "PHOTO", remark]);
  // Without a size a photo is taken for 5 cm at most, 141.7 points or 13.5 letters of 10.5 points,
  // so 12 asks for nearly all of that.
  expect(handover.letters[1]).toBeGreaterThan(12);
});

test("columns to fill in by hand are as wide as each other, whatever their headings", async () => {
  const loan = ["名称", "保险估价（元）", "备注"];
  const { letters } = await tableWith("", ["序号", ...loan], ["1", "", "", ""], ["2", "", "", ""]);
  const [count = 0, name = 0, ...others] = letters;
  for (const other of others) expect(other).toBeCloseTo(name);
  expect(name).toBeGreaterThan(count);
  // A long heading may go into two lines, where the others would else have no room.
  const many = [
    "名称",
    "年代",
    "来源",
    "数量",
    "现状和残损情况",
    "保险估价（人民币元）",
    "归还时现状",
    "签字",
  ];
  const crowded = await tableWith(
    "",
    many,
    many.map(() => ""),
  );
  expect(Math.min(...crowded.letters)).toBeGreaterThan(3);
});

test("a table to fill has legible letters and even columns, however long the names of its places are", async () => {
  const header = ["书名", "出版时间", "原价（元）", "赔偿标准", "赔偿（元）", "逾期费（元）"];
  const places = (name: string) => header.map((_, index) => `{{${name}${index}}}`);
  const { scale, letters } = await tableWith("", header, places("items.standard_of_compensation"));
  // Before measuring, each `{{…}}` is replaced by the same usual entry, so the names can't change
  // the result even slightly.
  expect(await tableWith("", header, places("i"))).toEqual({ scale, letters });
  expect(scale).toBeGreaterThan(0.75);
  expect(Math.min(...letters)).toBeGreaterThan(4);
});

test("a text says how wide the columns of a table are, such as those of weekdays", async () => {
  const table = "| 节 | 周一 | 周二 |\n|-|-|-|\n| 1 | 微观经济学（二教305） | 体育 |";
  // Only the first table gets the widths: the search for comments goes up from a table and stops
  // at the first thing that is neither space nor HTML, here the other table.
  const { blocks } = await manuscriptOf(`<!-- widths: 1 2 2 -->\n${table}\n\n${table}`, "a.md", ".");
  const [given, usual] = blocks.map((block) =>
    block.kind === "table" ? block.columns.map(({ share }) => share) : [],
  );
  // The numbers are parts of their sum: 1, 2 and 2 of 5.
  expect(given).toEqual([0.2, 0.4, 0.4]);
  expect(usual?.[1]).toBeGreaterThan(usual?.[2] ?? 1);
  // No heading is parted for that, and the others keep their proportion.
  const lessons = "<!-- widths: 1 6 6 -->\n| 时间 | 怎么上 | 学生做什么 |\n|-|-|-|\n| 5′ | 导入 | 讨论 |";
  const lesson = await manuscriptOf(lessons, "a.md", ".");
  const [narrow] = lesson.blocks.flatMap((block) => (block.kind === "table" ? block : []));
  const [time = 0, ...others] = (narrow?.columns ?? []).map(({ share }) => share * textWidthOf(lesson));
  // One of 13 parts is about 35 points on A4. Within its padding the column must still hold the
  // two letters of 时间, 21 points, and yet stay below 47.25.
  expect(time - 2 * (narrow?.padding ?? 0)).toBeGreaterThan(2 * lesson.size);
  expect(time).toBeLessThan(4.5 * lesson.size);
  expect(others[0]).toBeCloseTo(others[1] ?? 0);
  await expect(manuscriptOf(`<!-- widths: 1 2 -->\n${table}`, "a.md", ".")).rejects.toMatchObject({
    members: { message: expect.stringContaining("has 2 numbers, and the table below it 3 columns") },
  });
});

test("an empty line on the right leaves its room, as for a seal", async () => {
  // The ideographic space is trimmed away like any other, and a no-break space is put in its
  // place. Without that the paragraph would vanish and two blocks would be left.
  const { blocks } = await manuscriptOf('a\n\n<p align="right">\u3000</p>\n\nb', "a.md", ".");
  expect(blocks.map((block) => wordsOf(block).trim())).toEqual(["a", "", "b"]);
});

test.each([
  ['<p align="right">2. Januar 2027</p>', ["2. Januar 2027"]],
  ['<p align="right">\n  Kanzlei Weber<br>\n  1. Januar 2027\n</p>', ["Kanzlei Weber\n1. Januar 2027"]],
  ['<p align="right">3. Mai<br>\n7. Mai</p>', ["3. Mai\n7. Mai"]],
  ['<div align="right">\nAnna Weber\n1. **Januar** 2027\n</div>', ["Anna Weber\n1. Januar 2027"]],
  ["<center>- 4 -</center>", ["- 4 -"]],
  ['<div align="right">\n\n1. Read\n2. Sign\n\n</div>', ["Read", "Sign"]],
])("lines in a tag of their own begin no list: %j", async (text, words) => {
  const { blocks } = await manuscriptOf(`Above\n\n${text}\n\nBelow`, "a.md", ".");
  const shown = blocks.slice(1, -1);
  expect(shown.map(wordsOf)).toEqual(words);
  // Only the row with empty lines inside its `div` is a real list, and it alone expects two
  // blocks.
  const isList = words.length > 1;
  for (const block of shown)
    expect(block).toMatchObject(isList ? { kind: "item" } : { kind: "paragraph", align: expect.any(String) });
});

test("photos wider than the page share it, and words beside a large one stay legible", async () => {
  const pair = await tableWith("12cm", ["Before", "After"], ["PHOTO", "PHOTO"]);
  // Two photos of 12 cm ask for more than the whole line, so each gets the same half of it.
  expect(pair.letters[0]).toBeGreaterThan(20);
  expect(pair.letters[1]).toBe(pair.letters[0]);
  // On A4, 14 cm would take over 86% of the line. Photos get 80% at most beside other columns, and
  // down to half where the words there would else shrink.
  const wordy = await tableWith("14cm", ["Photo", "By", "Remark"], ["PHOTO", "Administration", "Wall"]);
  expect(wordy.scale).toBeGreaterThan(0.8);
});

/** "§" stands for a word of its own, and "N" for the number of the part. */
const PARTS = [
  "§",
  '<img src="a.png" width="1cm">',
  "![](a.png)",
  '<p align="right">§</p>',
  "<h1>§</h1>",
  "§[^N]\n\n[^N]: §",
  "| § | § |\n|---|---|\n| § | § |",
  "- §\n- §",
  "    §",
  "$$§$$",
  "<!-- pagebreak -->",
];

test.each(["\n\n", "\n"])(
  "whatever parts a text has, each comes once, with %j between them",
  async (between) => {
    const cwd = folderForTest();
    await sharp({ create: { width: 4, height: 3, channels: 3, background: "red" } }).toFile(`${cwd}/a.png`);
    const count = (text: string, what: RegExp) => text.match(what)?.length ?? 0;
    for (const first of PARTS)
      for (const second of PARTS) {
        // The two parts stand at 1 and 3, so their footnotes have different labels even where a
        // part is paired with itself. Then "§" becomes word1, word2 and so on, which makes each
        // word unique.
        const text = ["§", first, "§", second, "§"]
          .map((part, index) => part.replaceAll("N", String(index)))
          .join(between)
          .split("§")
          .reduce((before, after, index) => `${before}word${index}.${after}`);
        // Notes hang on their marks and not among the blocks, so `wordsOf` would miss their words
        // without this step.
        const { blocks } = withEndnotes(await manuscriptOf(text, `${cwd}/a.md`, cwd));
        const read = blocks.map(wordsOf).join("\n");
        expect(read, text).not.toContain("<");
        // Sorted, because endnotes move words to the end. A word that is lost or comes twice still
        // shows.
        expect(read.match(/word\d+/g)?.toSorted(), text).toEqual(text.match(/word\d+/g)?.toSorted());
        const spans = blocks.flatMap((block) => (block.kind === "table" ? block.rows.flat(2) : []));
        // With a single line end between the parts, a picture below a table can become a cell of
        // it, and is then a span instead of a block.
        const pictures = [
          ...blocks.filter(({ kind }) => kind === "picture"),
          ...spans.filter((one) => one.picture),
        ];
        expect(pictures, text).toHaveLength(count(text, /a\.png/g));
        expect(
          blocks.filter(({ kind }) => kind === "pageBreak"),
          text,
        ).toHaveLength(count(text, /pagebreak/g));
      }
  },
);

test.each([
  ["| Name | | Class | |", 4],
  ["| Name | |\n| Class | |", 2],
  ["|x| = |y|", 0],
])("a row to fill in needs no line of dashes: %s", async (text, columns) => {
  // The line of dashes is made from the row itself: four cells give "---|---|---|---|". "|x| =
  // |y|" has no space behind its first bar and stays a paragraph.
  const { blocks } = await manuscriptOf(`Fill in.\n\n${text}\n\n1. Read.`, "a.md", ".");
  const tables = blocks.flatMap((block) => (block.kind === "table" ? block : []));
  expect(tables.map((table) => table.columns.length)).toEqual(columns ? [columns] : []);
});

test("only the tables of a paper have smaller letters than its text", async () => {
  const scaleIn = async (head: string) => {
    const { blocks } = await manuscriptOf(
      `---\n${head}\n---\n| A | B |\n|---|---|\n| one | two |`,
      "a.md",
      ".",
    );
    return blocks.flatMap((block) => (block.kind === "table" ? block.scale : []));
  };
  // The scale is a multiple of the text's size, so larger text leaves it at 1.
  expect(await scaleIn("size: 14")).toEqual([1]);
  expect(await scaleIn("tables: three-line")).toEqual([0.9]);
});
