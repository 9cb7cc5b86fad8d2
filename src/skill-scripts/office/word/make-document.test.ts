/*
 * Turns Markdown with front matter into Word files in scratch folders and checks what comes out,
 * mostly by reading the XML of the saved package. Text goes in as a.md, and the expectations rest
 * on the styles, keepNext marks, indents and texts of the paragraphs, taken in document order.
 * What only a layout can show, such as page numbers or where a title parts, is read from a PDF,
 * and the tests that need LibreOffice for it are skipped without it. Some tests use one made
 * document as the template of the next, so their runs must stay in order.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Element } from "@xmldom/xmldom";
import { Document, Packer, Paragraph, TextRun } from "docx";
import sharp from "sharp";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { lineWidth } from "../look.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makePdf } from "../pdf/make-pdf.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { renderDocument } from "../render-document.ts";
import { replaceText } from "../templates/replace-text.ts";
import { clauseNumbersIn } from "./clause-numbers.ts";
import { makeWordDocument } from "./make-document.ts";

// In these cases the first line of the text is the last one before the signature, and `next` is
// what must follow the date. `next` is the source of a regular expression, so a "$" at its end
// forbids more text in that paragraph. The brackets around the contact are full-width and
// therefore make no group.
test.each([
  {
    what: "a slip",
    text: "请填写回执。\n\n- - - - ✂ - - - -\n\n回执\n\n姓名：____",
    next: "- - - - ✂ - - - -$",
  },
  {
    what: "a slip below a rule",
    text: "请填写回执。\n\n---\n\n**家长回执**\n\n姓名：____",
    next: "家长回执",
  },
  {
    what: "an annex",
    text: "附件：1. 检查表\n\n<!-- pagebreak -->\n\n附件1 检查表\n\n消防",
    next: "附件1 检查表",
  },
  {
    what: "those who get a copy",
    text: "元旦放假3天。\n\n抄送：区文旅局。",
    next: "抄送：区文旅局。$",
  },
  {
    what: "a note on whom to ask",
    text: "妥否，请批示。\n\n（联系人：王芳）\n\n抄送：区文旅局。",
    next: "（联系人：王芳）",
  },
  {
    what: "a note on whom to ask, with an annex on the next page",
    text: "妥否，请批示。\n\n（联系人：王芳）\n\n<!-- pagebreak -->\n\n附件\n\n# 预算",
    next: "（联系人：王芳）",
  },
])("a Chinese notice is signed above $what", async ({ text, next }) => {
  // Author and date come from the front matter alone. A signature found among the paragraphs was
  // thus placed there by the command and not copied from the body.
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), `---\nstyle: 公文\nauthor: 四班\ndate: 12月31日\n---\n${text}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  const paragraphs = elementsIn(await file.part("word/document.xml"), "p");
  const lines = paragraphs.map((one) => one.textContent);
  // The author's line is the fixed point for the rest of the test: the paragraph before it ends
  // the body, and the one after it is the date. Were it not found, the index would be -1 and the
  // checks on its neighbours would fail.
  const signed = lines.indexOf("四班");
  // Else the date may stand alone on the next page, or the note below it.
  expect(paragraphs.slice(signed - 1, signed + 2).map((one) => elementsIn(one, "keepNext").length)).toEqual([
    ...[1, 1],
    next.startsWith("（") ? 1 : 0,
  ]);
  expect(lines[signed - 1]).toBe(text.split("\n")[0]);
  expect(lines[signed + 1]).toBe("12月31日");
  // Paragraphs without text are passed over here, so that an empty one between the date and what
  // follows does not count as the next line.
  expect(lines.slice(signed + 2).find(Boolean)).toMatch(new RegExp(`^${next}`));
  // A line to cut along stands on the page of what is cut off.
  const kept = paragraphs.slice(signed + 2, signed + 3).map((one) => elementsIn(one, "keepNext").length);
  // The marks of a cut are the scissors or three hyphens in a row. The comment for a page break
  // has no more than two together, so the cases with an annex on a new page expect 0.
  expect(kept).toEqual([/✂|---/.test(text) ? 1 : 0]);
});

/**
 * Makes a.docx from the text in a folder of its own and gives back the command's answer, the
 * opened package and its paragraphs. The paragraphs include those in table cells, so places in the
 * list count cells too. A picture of 9 by 9 is always written beside the text, which lets a case
 * refer to a.svg without further setup.
 */
async function paragraphsOf(text: string) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.svg"), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  writeFileSync(path.join(cwd, "a.md"), text);
  const answer = await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  return { answer, file, paragraphs: elementsIn(await file.part("word/document.xml"), "p") };
}

// Three ways to write the same clauses: set in by spaces, behind bullets, and as separate
// paragraphs at the margin. They share one expectation, so the way of writing must leave no trace
// in the levels and labels.
test.each([
  [
    "set in",
    "1. Ann admits:\n   (a) the loan;\n   (b) the sum:\n      (i) in May;\n      (ii) in June.\n2. Bo pays.",
  ],
  [
    "behind bullets",
    "1. Ann admits:\n   - (a) the loan;\n   - (b) the sum:\n     - (i) in May;\n     - (ii) in June.\n2. Bo pays.",
  ],
  [
    "at the margin",
    "1. Ann admits:\n\n(a) the loan;\n\n(b) the sum:\n\n   (i) in May;\n\n   (ii) in June.\n\n2. Bo pays.",
  ],
])(
  "points with letters below a number are a list that Word counts, and have their letters in a PDF: %s",
  async (_, text) => {
    const { file } = await paragraphsOf(text);
    const clauses = [...(await clauseNumbersIn(file))];
    // The label comes from Word's numbering and the rest from the paragraph's own text. A letter
    // left in the text as well would show up twice, as in "1 (a) (a) the loan;". Levels count from
    // 0, so "(i)" below "(b)" below "2." is on level 2.
    expect(clauses.map(([one, { label, level }]) => `${level} ${label} ${one.textContent}`)).toEqual([
      ...[
        "0 1. Ann admits:",
        "1 (a) the loan;",
        "1 (b) the sum:",
        "2 (i) in May;",
        "2 (ii) in June.",
        "0 2. Bo pays.",
      ],
    ]);
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.md"), text);
    await runCommand(makePdf, { cwd, args: ["a.md", "a.pdf"] });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    // A PDF gives its text in pieces, and some items mark structure and have no `str`. Joining the
    // pieces with blanks makes the spacing uncertain, which is why the pattern takes any amount of
    // it between the letter, its words and the next point.
    expect(items.map((item) => ("str" in item ? item.str : "")).join(" ")).toMatch(
      /\(b\)\s+the sum:\s+\(i\)/,
    );
  },
);

test("a line that only begins like a point stays in its paragraph", async () => {
  // "(a)" and "i." begin lines here but belong to running sentences. The line end becomes a break
  // that has no text of its own, so the two halves meet without a blank in the expected "Here
  // is(a) one."
  const { paragraphs } = await paragraphsOf("Here is\n(a) one.\n\nHe was\ni. e. late.");
  expect(paragraphs.map((one) => one.textContent)).toEqual(["Here is(a) one.", "He wasi. e. late."]);
});

// The five spellings differ in line ends, <br>, blank lines and typed wide blanks. All must give
// one paragraph with the same text, so the blanks that were typed to line up the second annex are
// gone from the result.
test.each([
  "附件：1. 书目\n　　　2. 记录卡",
  "附件：1. 书目<br>　　　2. 记录卡",
  "附件：\n1. 书目\n2. 记录卡",
  "附件：1. 书目\n\n2. 记录卡",
  "附件：1. 书目\n\n　　　2. 记录卡",
])(
  "an official text names its annexes below each other, and each begins at the margin: %j",
  async (named) => {
    const { paragraphs } = await paragraphsOf(
      `---\nstyle: 公文\n---\n1. 每人一张。\n（1）书名；\n\n请办理。\n\n${named}\n\n<!-- pagebreak -->\n\n附件1\n\n# 书目`,
    );
    // Each paragraph is reduced to its text, its style and one setting: the alignment if it has
    // one, else the indent as left and hanging. A paragraph with neither gives undefined in the
    // third place.
    const looks = paragraphs.map((one) => {
      const [style, side, indent] = ["pStyle", "jc", "ind"].map((name) => elementsIn(one, name)[0]);
      const hanging = indent && `${indent.getAttribute("w:left")}-${indent.getAttribute("w:hanging")}`;
      return [one.textContent, style?.getAttribute("w:val"), side?.getAttribute("w:val") ?? hanging];
    });
    // In "1600-960" the later lines begin 1600 twips in and the first one 960 before that, at 640
    // twips, which are 32 points. The second annex starts on such a later line and so stands below
    // the first. The "1." of the list item is absent, since Word counts it, while "（1）" remains as
    // typed text.
    expect(looks).toEqual([
      ["每人一张。", "ListParagraph", undefined],
      ["（1）书名；", "BodyTextFirstIndent", undefined],
      ["请办理。", "BodyTextFirstIndent", undefined],
      ["附件：1. 书目2. 记录卡", "Normal", "1600-960"],
      ["附件1", "AnnexMark", undefined],
      ["书目", "AnnexTitle", undefined],
    ]);
  },
);

test("a text that goes into an old letter is set in as that is, and an annex below all has a title like the letter's", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // Run sizes in docx are half-points, so 32 is a letter of 16 points and the 44 of the title one
  // of 22. The old letter sets its paragraphs in with four typed blanks and uses no styles, which
  // leaves its looks to be found in the paragraphs themselves.
  const line = (text: string, alignment?: "center" | "right", size = 32) =>
    new Paragraph({ alignment, children: [new TextRun({ text, size })] });
  const words = "各水厂每天检查取水口并做好记录，由带班领导签字后存档备查。".repeat(2);
  const children = [
    ...[
      line("关于值班的通知", "center", 44),
      line("各科室："),
      line(`    一、${words}`),
      line(`    二、${words}`),
    ],
    ...[line("水务公司", "right"), line("2027年1月4日", "right"), line("抄送：县住建局。")],
  ];
  writeFileSync(at("old.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  // `after` and `before` name the beginnings of the old paragraphs between which the new text
  // goes. The second text names just the one it follows, the line on copies at the end of the
  // letter.
  writeFileSync(at("a.md"), "---\nafter: 二、各水厂\nbefore: 水务公司\n---\n三、请“严格”执行。");
  writeFileSync(at("b.md"), "---\nafter: 抄送\n---\n<!-- pagebreak -->\n\n附件\n\n# 值班表\n\n王一");
  // The order matters: the second run takes the result of the first as its template, so b.docx
  // holds both additions and is the one file that needs to be read.
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
  await runCommand(makeWordDocument, { cwd, args: ["b.md", "b.docx", "--template", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  const paragraphs = elementsIn(await file.part("word/document.xml"), "p");
  // Searching by the end of a paragraph finds the new clause whatever blanks were put before it.
  // The old clauses end with other words, so they cannot be taken for it.
  const find = (text: string) => paragraphs.find((one) => one.textContent?.endsWith(text)) as Element;
  // The four blanks before the number were not in the Markdown. They must come from the
  // neighbouring clauses of the old letter, and the curly quotation marks must survive as they
  // were.
  expect(find("执行。").textContent).toBe("    三、请“严格”执行。");
  const settings = ["jc", "sz"].map((name) => elementsIn(find("值班表"), name)[0]?.getAttribute("w:val"));
  expect(settings).toEqual(["center", "44"]);
});

test("a new letter in the form of an old one is signed where that is", async () => {
  const words = "各水厂每天检查取水口并做好记录，由带班领导签字后存档备查。";
  // Makes an old letter whose last two lines are signed on the given side, puts a new text into
  // its form, and returns each paragraph as its text followed by its alignment. Without an
  // alignment the join leaves a blank at the end, which trim takes away.
  const linesFrom = async (signed: "right" | undefined) => {
    const cwd = scratchFolder();
    const at = (name: string) => path.join(cwd, name);
    const children = [
      ...[new Paragraph({ text: "关于值班的通知", heading: "Title" }), new Paragraph(words)],
      ...["水务公司", "2027年1月4日"].map((text) => new Paragraph({ text, alignment: signed })),
    ];
    writeFileSync(at("old.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
    writeFileSync(
      at("a.md"),
      "---\ntitle: 关于检修的通知\nauthor: 水务公司\ndate: 2月5日\n---\n2月9日检修。",
    );
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
    const file = await OfficePackage.open(readFileSync(at("a.docx")), "a.docx");
    return elementsIn(await file.part("word/document.xml"), "p").map((one) =>
      [one.textContent, elementsIn(one, "jc")[0]?.getAttribute("w:val")].join(" ").trim(),
    );
  };
  expect(await linesFrom("right")).toEqual([
    ...["关于检修的通知", "2月9日检修。"],
    ...["水务公司 right", "2月5日 right"],
  ]);
  // If nothing in the old letter stands on the right, its form shows no place for a signature at
  // the end. Author and date are then expected together in one paragraph right below the title.
  expect((await linesFrom(undefined))[1]).toMatch(/^水务公司.*2月5日/);
});

test.skipIf(lacksPrograms("soffice"))("a telephone number in two lines is named", async () => {
  const cwd = scratchFolder();
  // Letters of 34 points leave so little room on a line that a number behind the words cannot stay
  // whole. The second number has a hyphen at which no line may end, the third begins a line of its
  // own, and the last text holds a date instead of a telephone number.
  const text =
    "急事请拨打电话：028-85550101。\n\n急事请拨打电话：028\u201185550103。\n\n急事请拨打：\n028-85550102。\n\n会议定于一年中的2027-01-13举行。";
  writeFileSync(path.join(cwd, "a.md"), `---\nsize: 34\npaper: A4\n---\n${text}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const { stdout } = await runCommand(renderDocument, { cwd, args: ["a.docx"], env: process.env });
  // An array in toMatchObject has to agree in length, so exactly two numbers may be reported. One
  // is parted at its hyphen, the other between two digits. The date is not among them, since both
  // entries must begin with 028.
  expect(JSON.parse(stdout).numbersInTwoLines).toMatchObject({
    note: expect.stringContaining("a line of its own"),
    numbers: ["028- / 85550101", expect.stringMatching(/^028-\d+ \/ \d+$/)],
  });
});

test("the rows of a list are as high as it says, in Word and in a PDF", async () => {
  const cwd = scratchFolder();
  // Nine rows below a header make the list. The form after it consists of a header row alone in
  // Markdown, which must still count as a row to write in.
  const rows = Array.from({ length: 9 }, (_, index) => `| ${index} | |`).join("\n");
  const list = `<!-- rows: 4 cm -->\n| Name | Fingerprint |\n|---|---|\n${rows}`;
  const alone = "<!-- form -->\n<!-- rows: 4 cm -->\n| **Signed** | | **Date** | |\n|---|---|---|---|";
  writeFileSync(path.join(cwd, "a.md"), `${list}\n\n${alone}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  // Row heights are in twips, about 567 to the centimetre: 4 cm are some 2268, and the division
  // with rounding brings that back to 4.
  const heights = elementsIn(await file.part("word/document.xml"), "trHeight").map((one) =>
    Math.round(Number(one.getAttribute("w:val")) / 567),
  );
  // Ten are the nine rows of the list and the single row of the form. The header of the list keeps
  // a height of its own, or there would be eleven.
  expect(heights.filter((height) => height === 4)).toHaveLength(10);
  const { stdout } = await runCommand(makePdf, { cwd, args: ["a.md", "a.pdf"] });
  // Ten rows of 4 cm need 40 cm, more than a page of A4 is high. Two pages therefore show that the
  // PDF keeps to the height as well.
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, pages: 2 });
});

// The old report sets its sentence in with two wide blanks or with none. The new text must turn
// such blanks into a style: the paragraph looked for still begins with its first word, so no
// blanks may be typed before it.
test.each([
  { what: "at the margin", blanks: "", style: undefined },
  { what: "set in", blanks: "　　", style: "BodyTextFirstIndent" },
])("a text in the form of a short report whose sentences are $what is so too", async ({ blanks, style }) => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const children = [
    new Paragraph({ text: "11月月报", heading: "Title" }),
    new Paragraph(`${blanks}11月收入5元。`),
    new Paragraph("制表：周敏"),
  ];
  writeFileSync(at("old.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  writeFileSync(at("a.md"), "---\ntitle: 12月月报\n---\n12月收入7元。\n\n另有公司费用3元。\n\n制表：周敏");
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
  const file = await OfficePackage.open(readFileSync(at("a.docx")), "a.docx");
  const added = elementsIn(await file.part("word/document.xml"), "p").find((one) =>
    one.textContent?.startsWith("另有"),
  );
  const used = added && elementsIn(added, "pStyle")[0]?.getAttribute("w:val");
  // A paragraph that names no style has Normal in Word, so both forms count as the same answer.
  expect(used === "Normal" ? undefined : used).toBe(style);
});

test("the length of a text is told as Word counts it, also after a change", async () => {
  const { answer, file } = await paragraphsOf(
    "---\nfooter: 草稿\n---\n收入2%，上升。[^1]\n\n| a b | c |\n|-|-|\n\n[^1]: 见表。",
  );
  // Every Chinese character and full-width mark counts as one word, and a run of Latin letters or
  // digits as one. The sentence has 7 (收, 入, 2%, the comma, 上, 升, the full stop), the table 3, and
  // the note 3, which makes 13. The footer's two characters are left out.
  expect(JSON.parse(answer.stdout).words).toBe(13);
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await file.save());
  writeFileSync(path.join(cwd, "c.json"), '{ "上升": "大幅上升" }');
  // The change adds two characters, so 13 becomes 15. With tracking, the old words remain in the
  // file as deleted text, and the same 15 shows that they are not counted.
  for (const options of [[], ["--track", "Ann"]]) {
    const args = ["a.docx", "c.json", "b.docx", ...options];
    expect(JSON.parse((await runCommand(replaceText, { cwd, args })).stdout).words).toBe(15);
  }
});

test("the title and the headings of an article look as its rules ask, and none is larger than those above it", async () => {
  const cwd = scratchFolder();
  // The first of the two sizes goes to the title and the second to the first level of headings. In
  // half-points they are 32 and 24.
  const head = "title: 电磁阻尼\ntitleAlign: center\nheadingFont: 黑体\nheadingSizes: 16 12";
  writeFileSync(path.join(cwd, "a.md"), `---\n${head}\n---\n\n# 引言\n\n一\n\n## 装置\n\n二`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  const styles = elementsIn(await file.part("word/styles.xml"), "style");
  const lookOf = (id: string) => {
    const style = styles.find((one) => one.getAttribute("w:styleId") === id);
    const [face, bold, size] = ["rFonts", "b", "sz"].map((name) => style && elementsIn(style, name)[0]);
    return [face?.getAttribute("w:eastAsia"), bold?.getAttribute("w:val"), size?.getAttribute("w:val")];
  };
  // No size is given for the second level. It gets 24 like the level above it, which is the most
  // it may have. Bold must be switched off by an explicit "false", not merely be left out.
  expect(["Title", "Heading1", "Heading2"].map(lookOf)).toEqual([
    ["黑体", "false", "32"],
    ["黑体", "false", "24"],
    ["黑体", "false", "24"],
  ]);
  // The lookahead stops the match at the next "<w:p>", so the alignment has to belong to the same
  // paragraph as the title. Without it, a centred paragraph further up could satisfy the pattern.
  expect(await file.text("word/document.xml")).toMatch(/<w:jc w:val="center"\/>(?:(?!<w:p>).)*电磁阻尼/s);
});

test("Word is told which quotation marks are Chinese, since it would take them from the Latin typeface", async () => {
  const { paragraphs } = await paragraphsOf(
    "他说：“走吧……”\n\n“Let’s go,” he said.\n\n他说：Let’s go.\n\n没有。",
  );
  const hints = paragraphs.map((one) => elementsIn(one, "rFonts").map((face) => face.getAttribute("w:hint")));
  // The hint belongs where Chinese words are quoted. An English quotation needs none, nor does the
  // apostrophe in "Let’s" after Chinese words, because a hint there would give it the wide Chinese
  // form.
  expect(hints).toEqual([["eastAsia"], [], [], []]);
});

test.each(["各位同学：", "致：签证处"])(
  "below '%s', the paragraphs of a Chinese page have one edge, and so do the lines of a poem",
  async (whom) => {
    const lines = [whom, "一、口算。", "346 + 278 =", "It is a cat.", "床前明月光，", "____________。"];
    // The last two of the lines share one Markdown paragraph, set in by two wide blanks, as the
    // verses of a poem would be. The wish at the end is likewise one paragraph of two lines.
    const { paragraphs } = await paragraphsOf(
      `---\ntitle: none\nfooter: none\n---\n${lines.slice(0, 4).join("\n\n")}\n\n　　${lines[4]}\n${lines[5]}\n\n此致\n\n敬礼！\n\n祝\n身体健康！\n\n✂- - - - - - -`,
    );
    const looks = paragraphs.map((one) => [
      one.textContent,
      elementsIn(one, "pStyle")[0]?.getAttribute("w:val"),
    ]);
    // Below the address, sums, English sentences and strokes to write on have the same style as
    // Chinese text. Both verses become paragraphs of their own and lose the typed blanks. The
    // second half of each closing formula returns to the margin, and so does the line to cut
    // along.
    expect(looks).toEqual([
      [lines[0], "Normal"],
      ...lines.slice(1).map((line) => [line, "BodyTextFirstIndent"]),
      ["此致", "BodyTextFirstIndent"],
      ["敬礼！", "Normal"],
      ["祝", "BodyTextFirstIndent"],
      ["身体健康！", "Normal"],
      ["✂- - - - - - -", "Normal"],
    ]);
  },
);

// The first three openings lead to a list or a table and are set in like the text after it. The
// last also ends in a colon, but it addresses the readers, and so it stays at the margin.
test.each([
  { first: "因店里忙，现招店员一名：", list: "- 会打字", style: "BodyTextFirstIndent" },
  { first: "因店里忙，现招店员一名：", list: "1. 会打字", style: "BodyTextFirstIndent" },
  { first: "营业时间：", list: "| 日 | 时 |\n|---|---|\n| 周一 | 九点 |", style: "BodyTextFirstIndent" },
  { first: "各位同学：", list: "1. 带好课本", style: "Normal" },
])("what leads to a list has the edge of the text below it: $first $list", async ({ first, list, style }) => {
  const { paragraphs } = await paragraphsOf(
    `---\ntitle: 启事\nfooter: none\n---\n${first}\n\n${list}\n\n请到店里来。`,
  );
  const styleOf = (text: string) => {
    const found = paragraphs.find((one) => one.textContent === text);
    return found && elementsIn(found, "pStyle")[0]?.getAttribute("w:val");
  };
  expect([styleOf(first), styleOf("请到店里来。")]).toEqual([style, "BodyTextFirstIndent"]);
});

test("whom a certificate addresses and a line for names stand at the margin", async () => {
  const lines = ["班级____　姓名：____", "四（1）班 胡欣怡 同学：", "表现优秀，特发此状。"];
  const { paragraphs } = await paragraphsOf(
    `---\ntitle: none\nfooter: none\n---\n${lines[0]}\n\n<!-- pagebreak -->\n\n# 奖状\n\n${lines[1]}\n\n${lines[2]}`,
  );
  const styles = paragraphs.map((one) => elementsIn(one, "pStyle")[0]?.getAttribute("w:val"));
  // Four styles for four paragraphs: the page break makes none of its own. The address is at the
  // margin although a class and a name precede its last words, and the sentence below it is set
  // in.
  expect(styles).toEqual(["Normal", "Heading1", "Normal", "BodyTextFirstIndent"]);
});

/**
 * Signatures come in two forms, as strokes typed on one line and as the cells of a table whose
 * header is empty. The third text is a table of goods that is complete and leaves nothing to sign.
 */
const SIGNED = "送货人：____　收货人：____　日期：____";
const SIGNED_SIDE_BY_SIDE = "| | |\n|---|---|\n| 客户签字： | 供货方签字： |";
const GOODS = "| 品名 | 金额 |\n|---|---|\n| 复印纸 | 100.00 |";
// Short entries such as "客户：…" around a table or signatures make a slip, and they begin at its
// edge. A sentence of running text, a remark in brackets that is one, or an address to readers
// makes a page of text, and then even the short entries are set in. Entries with no table and no
// signatures also count as text.
test.each([
  { page: ["客户：实验小学　日期：1月2日", "合计大写：壹仟元整", "请当面点清。", SIGNED], style: "Normal" },
  { page: ["部门：总务处", "合计大写：贰佰元整", SIGNED, "备注：____"], style: "Normal" },
  { page: ["客户：小太阳画室", "联系电话：13757599001", SIGNED_SIDE_BY_SIDE], style: "Normal" },
  { page: ["今收到押金贰仟元整，租期结束后退还。", SIGNED], style: "BodyTextFirstIndent" },
  { page: ["姓名：____　班级：____", "用时：90 分钟", "满分：100 分"], style: "BodyTextFirstIndent" },
  {
    page: ["时间：1月6日", "主持：刘芳", "会议商定，故事会从1月20日开始，每周二、周四下午各一场。", SIGNED],
    style: "BodyTextFirstIndent",
  },
  { page: ["购货单位：城东小学", GOODS, "合计大写：壹佰元整", "收货人："], style: "Normal" },
  { page: ["今收到购货款如下：", GOODS, "收款人：陈美兰"], style: "Normal" },
  { page: ["报价对象：新城卫生院", GOODS, "以上价格含税，有效期 15 天。"], style: "Normal" },
  { page: [GOODS, "备注：调班提前一天说。"], style: "Normal" },
  { page: ["（本月生意比上月好。）", GOODS, "下月多进一些纸。"], style: "BodyTextFirstIndent" },
  { page: ["各位老师：", "安排如下。", "时间：八点半", GOODS, "电话：6012"], style: "BodyTextFirstIndent" },
])(
  "what stands around the table or the signatures of a slip begins at their edge, and running text does not: $page",
  async ({ page, style }) => {
    const { paragraphs } = await paragraphsOf(`---\ntitle: none\nfooter: none\n---\n${page.join("\n\n")}`);
    // Tables drop out here because no single paragraph has their whole Markdown as its text. Lines
    // with strokes followed by a wide blank and the address are left out too, since they have an
    // edge of their own whatever the page is.
    const others = paragraphs.filter(
      ({ textContent: text }) => page.includes(text ?? "") && !/____　|^各位/.test(text ?? ""),
    );
    const styles = others.map((one) => elementsIn(one, "pStyle")[0]?.getAttribute("w:val"));
    // As a set, the styles must come down to the one expected. A page on which no paragraph was
    // found would give an empty set and fail.
    expect(new Set(styles)).toEqual(new Set([style]));
  },
);

test.each([
  ["✂- - - - - - -\n\n# 回　执", "回　执"],
  ["# 家长回执", "家长回执"],
  ["---\n\n**回执**", "回执"],
  ["<!-- pagebreak -->\n\n# 附件2\n\n# 名单", "名单"],
])("the title of what stands below an official letter is centred: %j", async (below, title) => {
  const { paragraphs } = await paragraphsOf(
    `---\nstyle: 公文\nauthor: 四班\n---\n# 一、时间\n\n寒假将至。\n\n${below}\n\n# 一、说明\n\n姓名：____`,
  );
  // A title may be centred by its own setting or be known by the style for titles of annexes, so
  // either is accepted.
  const isTitle = (one: Element) =>
    elementsIn(one, "jc")[0]?.getAttribute("w:val") === "center" ||
    elementsIn(one, "pStyle")[0]?.getAttribute("w:val") === "AnnexTitle";
  // The author's name is in the list because the signature is centred as well. The numbered
  // headings before and after the cut must be missing from it, and so must the mark "附件2" above
  // the annex's title.
  expect(paragraphs.filter(isTitle).map((one) => one.textContent)).toEqual(["四班", title]);
});

test.each([
  [
    "redHead: 文化馆文件\nnumber: 云文〔2026〕1号\nsigner: 李明",
    ["文化馆文件", "云文〔2026〕1号签发人：李明"],
  ],
  ["signer: 李明", ["签发人：李明"]],
  ["number: 云文〔2026〕1号", ["云文〔2026〕1号"]],
])("an official letter begins with its number and with who has approved it: %j", async (head, lines) => {
  const { paragraphs } = await paragraphsOf(`---\nstyle: 公文\ntitle: 请示\n${head}\n---\n请批示。`);
  // Number and approver share a line if both are given, and what parts them has no text, so they
  // meet in the expected string. With one of them the line holds just that. The comparison covers
  // the whole document, so no empty line may stand for what was not given.
  expect(paragraphs.map((one) => one.textContent)).toEqual([...lines, "请示", "请批示。"]);
});

/**
 * Markdown tables of five kinds: an empty form, one partly filled in, a box for scores, finished
 * data, and a plan. The plan has four empty cells of eight below its header, yet it is not a form
 * to be filled in.
 */
const [FORM, BEGUN, SCORES, DATA, PLAN] = [
  "| 姓名 | | 班级 | ____ |\n|---|---|---|---|\n| 事由 | 病假 | 日期 | 5月 |",
  "<!-- form -->\n| 姓名 | 李明 |\n|---|---|\n| 证号 | 123 |\n| 地址 | |\n| 电话 | |",
  "| 题号 | 一 | 二 |\n|---|---|---|\n| 得分 | | |",
  "| 班级 | 平均 |\n|---|---|\n| 一班 | 81 |",
  "| 药 | 早 | 中 | 晚 |\n|---|---|---|---|\n| 华法林 | | | 18:00 |\n| 氨氯地平 | 08:00 | | |",
];

test.each([
  { what: "a form", text: FORM, isRuled: true },
  { what: "a form whose first fields are filled", text: BEGUN, isRuled: true },
  { what: "a form without a header", text: `<!-- form -->\n| | |\n|---|---|\n| 姓名 | |`, isRuled: true },
  { what: "a box for scores", text: SCORES, isRuled: true },
  { what: "data", text: DATA, isRuled: false },
  {
    what: "data below one heading",
    text: "| 车 | |\n|---|---|\n| 型号 | Polo |\n| 里程 | 71300 |",
    isRuled: false,
  },
  { what: "a plan with more empty cells than others", text: PLAN, isRuled: false },
  { what: "data that are to be ruled", text: `---\ntables: ruled\n---\n${DATA}`, isRuled: true },
  { what: "a form that is to be coloured", text: `---\ntables: coloured\n---\n${FORM}`, isRuled: false },
])("a table to write in has all its lines and no filled row: $what", async ({ text, isRuled }) => {
  const { file } = await paragraphsOf(text);
  const xml = await file.text("word/document.xml");
  // The two answers must be opposite: a table to write in has lines between its columns and no
  // colour, and data have colour and no such lines. The setting `tables` in the front matter
  // overrides what the contents suggest, in both directions.
  expect([/<w:insideV w:val="single"/.test(xml), /w:fill=/.test(xml)]).toEqual([isRuled, !isRuled]);
});

// Markdown makes the first row of every table a header, so the contents must tell whether it heads
// the others. An empty corner cell or cells in bold do; a label beside a field to write in does
// not.
test.each([
  {
    what: "filled in",
    form: "<!-- form -->\n| 经过 | 9:40拉响警报 |\n|-|-|\n| 问题 | |",
    hasHeadings: false,
  },
  { what: "without a mark", form: "| 姓名 | |\n|-|-|\n| 签名 | |", hasHeadings: false },
  { what: "a rota", form: "<!-- form -->\n| | 周一 |\n|-|-|\n| 早班 | |", hasHeadings: true },
  {
    what: "with headings in bold",
    form: "<!-- form -->\n| **日期** | **签名** |\n|-|-|\n| 5日 | |",
    hasHeadings: true,
  },
])(
  "the first row of a form is like the others, unless it heads them: $what",
  async ({ form, hasHeadings }) => {
    const { file, paragraphs } = await paragraphsOf(`<!-- rows: 2 cm -->\n${form}`);
    const styles = paragraphs
      .flatMap((one) => elementsIn(one, "pStyle"))
      .map((one) => one.getAttribute("w:val"));
    const first = hasHeadings ? "RuledHeader" : "TableText";
    // The forms have two rows of two cells, so the last four styles are the whole table, row by
    // row.
    expect(styles.slice(-4)).toEqual([first, first, "TableText", "TableText"]);
    const heights = elementsIn(await file.part("word/document.xml"), "trHeight");
    // Heights follow the same decision: a first row that is like the others gets the 2 cm too,
    // which makes two heights, while a row of headings gets none.
    expect(heights).toHaveLength(hasHeadings ? 1 : 2);
  },
);

test("a small table stands on one page with the line above it, but leaves no title alone on the first", async () => {
  const menu = `| 日期 | 午餐 |\n|-|-|\n${"| 周一 | 米饭 |\n".repeat(5)}`;
  const { paragraphs } = await paragraphsOf(
    `---\ntitle: 食谱\n---\n${menu}\n首段。\n\n价格如下：\n\n${menu}`,
  );
  const staying = (text: string) =>
    paragraphs
      .filter((one) => one.textContent === text)
      .map((one) => elementsIn(one, "keepNext").some((mark) => mark.getAttribute("w:val") !== "false"));
  // There are five rows for each of two tables. The first stands right below the title and may
  // part in its middle, though its first row holds on to the next and its last but one to the
  // last, so no row is left alone. The second stays whole: every row but the last is marked.
  expect(staying("米饭")).toEqual([true, false, false, true, false, true, true, true, true, false]);
  expect([staying("首段。"), staying("价格如下：")]).toEqual([[false], [true]]);
});

// The cells of a grid, as of a planner, have equal rank. In the second case the header is empty
// and disappears, so six written cells make four.
test.each([
  "<!-- grid -->\n| 1月<br>收租，查热水器 | 2月 |\n|---|---|\n| 3月 | |",
  "<!-- grid -->\n<!-- widths: 1 1 -->\n| | |\n|---|---|\n| 1月 | 2月 |\n| 3月 | |",
])("the cells of a grid are all alike, with all their lines, also in its first row: %j", async (text) => {
  const { file, paragraphs } = await paragraphsOf(text);
  const xml = await file.text("word/document.xml");
  expect([/<w:insideV w:val="single"/.test(xml), /w:fill=|w:tblHeader/.test(xml)]).toEqual([true, false]);
  // The pattern takes the attributes of each column. One distinct value means equal widths, also
  // where the first cell holds far more text than its neighbour.
  expect(new Set(xml.match(/(?<=<w:gridCol )[^/]+/g)).size).toBe(1);
  const styles = paragraphs.flatMap((one) => elementsIn(one, "pStyle"));
  expect(styles.map((style) => style.getAttribute("w:val"))).toEqual(Array(4).fill("TableText"));
});

test("amounts in a single row stand on one side, and what names several rows on the other", async () => {
  // Collects the sides that occur anywhere in the table, headings included. This shows whether the
  // table mixes them, not which cell has which.
  const sides = async (rows: string) => {
    const { file } = await paragraphsOf(`| 房租 | 电费 |\n|---|---|\n${rows}`);
    const all = elementsIn(await file.part("word/document.xml"), "jc");
    return new Set(all.map((side) => side.getAttribute("w:val")));
  };
  expect(await sides("| 1200 元 | 108 元 |")).toEqual(new Set(["right"]));
  // With two rows, the plain numbers 1 and 2 tell the rows apart and stand on the left. In the
  // single row above, the first column holds an amount like the second, and so everything is on
  // the right.
  expect(await sides("| 1 | 108 元 |\n| 2 | 90 元 |")).toEqual(new Set(["left", "right"]));
});

// At 36 points a line holds few characters, and a gap of two would take a large part of it. The
// official notice keeps the gap at the same size, so its style outweighs that of the letters.
test.each([
  { what: "running text", head: "size: 12", style: "BodyTextFirstIndent" },
  { what: "a sign in large letters", head: "size: 36", style: "Normal" },
  { what: "an official notice", head: "size: 36\nstyle: 公文", style: "BodyTextFirstIndent" },
])("Chinese lines begin two characters in, unless few fit side by side: $what", async ({ head, style }) => {
  const { paragraphs } = await paragraphsOf(`---\n${head}\n---\n有事打电话13601023456`);
  const styles = paragraphs.flatMap((one) => elementsIn(one, "pStyle"));
  expect(styles.at(-1)?.getAttribute("w:val")).toBe(style);
});

/**
 * Gives the size of the title's letters in points and the width left for a line. A4 is 595 points
 * wide and margins are in twips, 20 to the point. Two margins like the left one take left / 10
 * points, so 1440 twips would leave 595 - 144 = 451.
 */
async function titleOf(title: string, size: number) {
  const { file } = await paragraphsOf(`---\ntitle: ${title}\npaper: A4\nsize: ${size}\n---\n有事打电话`);
  const styles = elementsIn(await file.part("word/styles.xml"), "style");
  const own = styles.find((style) => style.getAttribute("w:styleId") === "Title");
  const [margins] = elementsIn(await file.part("word/document.xml"), "pgMar");
  return {
    points: Number(own && elementsIn(own, "sz")[0]?.getAttribute("w:val")) / 2,
    width: 595 - Number(margins?.getAttribute("w:left")) / 10,
  };
}

test("the title of a sign has no last line with a single character", async () => {
  const title = "暂停开放告示";
  const { points, width } = await titleOf(title, 36);
  // A Chinese character is as wide as its letters are high, so six of them need six times the
  // size. The title must fit on one line and still be more than twice as large as the text, which
  // puts it above 72 points.
  expect(points * title.length).toBeLessThan(width);
  expect(points).toBeGreaterThan(2 * 36);
});

test.each([20, 21, 24, 28, 36])(
  "the lines of a title end between two words beside letters of %d points",
  async (size) => {
    // The break belongs before "周六". It would be wrong if the first character of that word still
    // fitted on the upper line.
    const [first, next] = ["搬家！1月23日", " 周六 9:00"];
    const { points, width } = await titleOf(first + next, size);
    const fits = (text: string) => lineWidth(text) * points < width;
    // Either the whole title fits on one line, or even "周" does not fit behind the first part.
    // Comparing the two results covers both, so no size may leave room for half the word.
    expect([fits(first), fits(`${first} 周`)]).toEqual([true, fits(first + next)]);
    // Beside text of 20, 21 and 24 points the title stays on one line, and beside 28 and 36 it
    // takes two.
    expect(fits(first + next)).toBe(size < 25);
  },
);

test("in a table with small letters, a row with an empty cell is no higher for it", async () => {
  const rows = [Array(14).fill("语文"), Array(14).fill("---"), [...Array(13).fill("100.5"), " "]];
  const { paragraphs } = await paragraphsOf(rows.map((cells) => `| ${cells.join(" | ")} |`).join("\n"));
  // The last two paragraphs are a full cell and the empty one beside it. In Word an empty
  // paragraph is as high as its mark, so the mark needs the small size of the other cells, or this
  // row would become higher than the rest.
  const [full = [], empty] = paragraphs
    .slice(-2)
    .map((one) => elementsIn(one, "sz").map((size) => size.getAttribute("w:val")));
  expect(empty).toEqual(full.slice(-1));
});

test("the days of a calendar stand alike in their fields, however much is written there, as do texts in two languages, and marks as ever", async () => {
  // The first day has a name and empty lines below it, and the other 27 are bare numbers in bold.
  // That makes 28 days, which fill four weeks of seven.
  const days = ["1<br>Luca<br><br>", ...Array.from({ length: 27 }, (_, day) => `**${day + 2}**`)];
  const weeks = [0, 7, 14, 21].map((first) => `| ${days.slice(first, first + 7).join(" | ")} |`);
  const head = (names: string) => `| ${[...names].join(" | ")} |\n${"|---".repeat(names.length)}|\n`;
  const { file } = await paragraphsOf(
    `---\ntables: ruled\n---\n${head("MTWTFSS")}${weeks.join("\n")}\n\nMarks\n\n${head("?abcde")}${"| Clear?<br>Short? | 1 | 2 | 3 | 4 | 5 |\n".repeat(4)}\n\nClauses\n\n${head("ab")}| ${"It runs a year. ".repeat(9)} | ${"مدته سنة. ".repeat(9)} |\n| It ends. | ينتهي. |\n`,
  );
  // Leaves out the header row and gives, for each cell, its vertical and then its horizontal
  // setting in one string, such as "top left".
  const fieldsOf = (table?: Element) =>
    (table ? elementsIn(table, "tr") : []).slice(1).flatMap((row) =>
      elementsIn(row, "tc").map((cell) => {
        const sides = ["vAlign", "jc"].flatMap((name) => elementsIn(cell, name));
        return sides.map((side) => side.getAttribute("w:val")).join(" ");
      }),
    );
  const [calendar, marks, clauses] = elementsIn(await file.part("word/document.xml"), "tbl");
  // One distinct value for 28 cells: the longer first day must not change how the others stand.
  // Marks keep the usual look, centred in height with the numbers on the right. Texts in two
  // languages begin at the top, so that both versions of a clause start on one line.
  expect(new Set(fieldsOf(calendar))).toEqual(new Set(["top left"]));
  expect(new Set(fieldsOf(marks))).toEqual(new Set(["center left", "center right"]));
  expect(fieldsOf(clauses)).toEqual(Array(4).fill(expect.stringMatching(/^top/)));
});

test("in an Arabic document, English texts beside theirs begin on the left, and have their full stop behind them", async () => {
  const { paragraphs } = await paragraphsOf(
    "مرحبا بكم في فندقنا. Please ask us.\n\n" +
      "| الطبق | Dish | الاسم بالإنجليزية | الجهاز |\n|---|---|:---|---|\n" +
      "| شوربة العدس مع الخبز | Soup | Marsa | iPhone |\n\n" +
      "| رقم الفاتورة Invoice No. | استخدم Excel. |\n|---|---|\n| بلغ 28,339.900 ر.ع | 5 |\n\nبلغ 28,339.900 ر.ع\n\nالقائمة في marsa.om/menu.",
  );
  // In a paragraph that runs from right to left, "end" is the left side, and no setting means the
  // right one. The function turns this into the side the reader sees. The slice skips the opening
  // paragraph and takes the eight cells of two tables with four columns and with two.
  const sides = paragraphs.slice(1, 9).map((one) => {
    const side = elementsIn(one, "jc")[0]?.getAttribute("w:val");
    return elementsIn(one, "bidi").length ? (side === "end" ? "left" : "right") : side;
  });
  // The third column is on the left because its Markdown asks for that with ":---", and the fourth
  // follows its Arabic heading although its cell is English.
  const row = ["right", "left", "left", "right"];
  expect(sides).toEqual([...row, ...row]);
  // Picks the texts that end in a full stop or in the Arabic letter of the currency, with or
  // without an invisible mark behind it. The mark U+200E keeps a full stop at the right end of an
  // English sentence inside an Arabic paragraph. "استخدم Excel." gets none, as its sentence is
  // Arabic.
  const texts = paragraphs.map((one) => one.textContent ?? "").filter((text) => /[.ع]\u200e?$/.test(text));
  expect(texts).toEqual([
    "مرحبا بكم في فندقنا. Please ask us.\u200e",
    "رقم الفاتورة Invoice No.\u200e",
    "استخدم Excel.",
    "بلغ 28,339.900 ر.ع",
    // No line ends between them.
    "بلغ 28,339.900\u00a0ر.ع",
    "القائمة في marsa.om/menu.",
  ]);
});

// Each case lists the paragraphs that must hold on to the next one. The last of a group is not in
// the list, since it would otherwise drag along what follows: of three answers, A and B are named
// and C is not. An empty string is the paragraph of a picture.
test.each([
  [
    "a question stands on the page of its figure",
    "Read on.\n\n1. See the figure.\n\n   Which angle is right?\n\n   ![](a.svg)\n\n   A. The left one",
    ["See the figure.", "Which angle is right?"],
  ],
  [
    "a question stands on the page of its answers, on lines of their own",
    "1．选一项：\nA．东\nB．西\nC．南\n\n2．略",
    ["1．选一项：", "A．东", "B．西"],
  ],
  [
    "and also with a figure above them, or two on a line",
    "1. Which?\n\n   ![](a.svg)\n\n   A. East  B. West\n\n   C. South  D. North\n\n2. Why?",
    ["Which?", "", "A. East  B. West"],
  ],
  [
    "a question stands on the page of its formulas, with what is said of them",
    "1. Prove\n\n   $$a$$\n\n   and\n\n   $$b$$\n2. Why?\n\n3．Prove\n\n$$c$$\n\n$$d$$\n\nEnd.",
    ["Prove", "a", "and", "3．Prove", "c"],
  ],
  [
    "a long proof goes on to the next page between its steps, and a long text alone",
    `1. Prove\n${"\n   So\n\n   $$a$$\n".repeat(5)}\n${"We saw it. ".repeat(200)}\n\n$$b$$`,
    Array(5).fill("So"),
  ],
  [
    "long points go on to the next page",
    `Bo has to\n\n${["(a)", "(b)"].map((one) => `${one} pay. ${"He pays. ".repeat(70)}`).join("\n")}`,
    [],
  ],
  [
    "the note on a table does not leave it for the next figure",
    "| a |\n|---|\n\nSD: deviation.\n\n![](a.svg)",
    [],
  ],
])("%s", async (_, text, kept) => {
  const { paragraphs } = await paragraphsOf(text);
  // A keepNext without a value is switched on. One with a value, as "false", switches off what a
  // style would ask for, and so it does not count.
  const isKept = (one: Element) => elementsIn(one, "keepNext").some((each) => !each.getAttribute("w:val"));
  expect(paragraphs.filter(isKept).map((one) => one.textContent)).toEqual(kept);
});

test.each([
  ["figure", "略", "2．如图。\n\n![](a.svg)", "2．如图。"],
  ["formula", "略", "2．证明\n\n$$a$$", "2．证明"],
  ["answers", "A．东\nB．西", "2．选一项：\nA．南\nB．北", "1．求力。,2．选一项：,A．东,A．南"],
])("a question that is added to a paper stays on the page of its %s", async (_, answers, added, kept) => {
  // The same question is added in two ways, by a new text between two old lines and by replacing a
  // heading with itself and the question before it. Both have to mark the same paragraphs.
  const cwd = scratchFolder();
  const write = (name: string, text: string) => writeFileSync(path.join(cwd, name), text);
  write("a.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  write("a.md", `1．求力。\n${answers}\n\n# 答案\n\n略`);
  // The last three characters of the old answers are their last line, "B．西", or the whole of "略".
  // They name the place after which the question goes in.
  write("b.md", `---\nafter: ${answers.slice(-3)}\nbefore: 答案\n---\n${added}`);
  write("c.json", JSON.stringify({ 答案: `${added}\n答案` }));
  const keptIn = async (name: string) => {
    const file = await OfficePackage.open(readFileSync(path.join(cwd, name)), name);
    const isKept = (one: Element) => elementsIn(one, "keepNext").some((each) => !each.getAttribute("w:val"));
    const lines = elementsIn(await file.part("word/document.xml"), "p").filter(isKept);
    // Sorting frees the comparison from the order in the document, which is why the expected
    // string has both questions before both answers.
    return lines
      .map((one) => one.textContent)
      .sort()
      .join();
  };
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  await runCommand(makeWordDocument, { cwd, args: ["b.md", "b.docx", "--template", "a.docx"] });
  expect(await keptIn("b.docx")).toBe(kept);
  // The case with a picture ends here. The others also go through the replacement, which works on
  // the a.docx made above and not on the result of the first way.
  if (added.includes("![")) return;
  await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "c.docx"] });
  expect(await keptIn("c.docx")).toBe(kept);
});

// One letter stands for one row, and the result repeats it where the row holds on to the next.
// Among 30 rows the first two and the last but one do, so neither end of the table is left with a
// single row. Rows with long texts count as much even if they are few, so five of them may part in
// the middle.
test.each([
  { what: "words below their pictures", rows: "PWPWPW", kept: "P-P-P-" },
  { what: "words above their pictures", rows: "WPWPWP", kept: "W-W-W-" },
  { what: "pictures with words beside them", rows: "BBBB", kept: "----" },
  { what: "many rows of words", rows: "W".repeat(30), kept: `WW${"-".repeat(26)}W-` },
  { what: "few rows, which stay together", rows: "WWWWW", kept: "WWWW-" },
  { what: "few rows with long texts", rows: "LLLLL", kept: "LL-L-" },
])("a table parts at the end of a page, but no picture from its words: $what", async ({ rows, kept }) => {
  const cells: Record<string, string> = {
    P: "![](a.svg) | ![](a.svg)",
    W: "Door | Tile",
    B: "![](a.svg) | Door",
    L: `${"Read the text. ".repeat(30)} | True`,
  };
  const { file } = await paragraphsOf(
    ["| | |", "|---|---|", ...Array.from(rows, (row) => `| ${cells[row]} |`)].join("\n"),
  );
  // The place of a row in the file serves as its place in the string of letters. This works
  // because the empty Markdown header makes no row.
  const made = elementsIn(await file.part("word/document.xml"), "tr").map((row, place) =>
    elementsIn(row, "keepNext").some((each) => !each.getAttribute("w:val")) ? rows[place] : "-",
  );
  expect(made.join("")).toBe(kept);
});

// The sentence and two pictures with names become five marks: W for words and P for a picture that
// hold on to the next paragraph, a hyphen for the rest. In "WP-P-" the first name lets go, so the
// second picture is free to move on with its own name. With names above, the words hold and the
// pictures let go.
test.each([
  ["in one paragraph", '<p align="center"><img src="a.svg"><br>NAME</p>', "WP-P-"],
  ["in one without a side", "![](a.svg)\nNAME", "WP-P-"],
  ["centred below it", '<p align="center"><img src="a.svg"></p>\n\n<p align="center">NAME</p>', "WP-P-"],
  ["numbered", "![](a.svg)\n\nFigure 1. NAME", "WP-P-"],
  ["centred above it", '<p align="center">NAME</p>\n\n![](a.svg)', "-W-W-"],
  ["above one with a caption", "NAME\n\n![Door](a.svg)", "-WP-WP-"],
])("a picture stays on the page of its own name, %s, and not of its neighbour's", async (_, one, kept) => {
  const { paragraphs } = await paragraphsOf(`I saw this.\n\n${one}\n\n${one}`);
  const marks = paragraphs.map((each) => {
    const isKept = elementsIn(each, "keepNext").some((mark) => !mark.getAttribute("w:val"));
    return isKept ? (elementsIn(each, "drawing").length ? "P" : "W") : "-";
  });
  expect(marks.join("")).toBe(kept);
});

/**
 * Expected lines begin with the side of the paragraph, or a hyphen if it sets none, followed by
 * its text with PICTURE in place of a drawing.
 */
const NAMED = ["- Yours,", "left PICTURE", "- Ann"];

test.each([
  ["a signature above its name", 'Yours,<br><img src="a.svg" width="4cm"><br>Ann', NAMED],
  ["with line ends in the text", "Yours,<br>\n![](a.svg)<br>\nAnn", NAMED],
  ["in Arabic", "مع التحية،\n\n![](a.svg)\n\nسمير عزيز", ["- مع التحية،", "right PICTURE", "- سمير عزيز"]],
  [
    "beside a stamp on a certificate",
    'We thank Bo.\n\n![](a.svg) ![](a.svg)\n\n<p align="center">Ann</p>\n\nBerlin',
    ["- We thank Bo.", "center PICTURE\u2003PICTURE", "center Ann", "- Berlin"],
  ],
  [
    "above a slip",
    'Ann\n\n![](a.svg)\n\n<p align="center">✂ - - - - -</p>',
    ["- Ann", "left PICTURE", "center ✂ - - - - -"],
  ],
  [
    "but a figure is centred",
    "Rain.\n\n![](a.svg)\n\nFigure 1. Rain",
    ["- Rain.", "center PICTURE", "center Figure 1. Rain"],
  ],
  [
    "and so are words right below one with a size in a Chinese text",
    '雨后的湖很静。\n\n<img src="a.svg" width="3cm">\n五月的湖\n\n又下雨了。',
    ["- 雨后的湖很静。", "center PICTURE", "center 五月的湖", "- 又下雨了。"],
  ],
  [
    "and not the choices below a question",
    "1. 选哪个？<br>![](a.svg)<br>A．甲\n\n（2）选哪个？<br>![](a.svg)<br>A．乙",
    ["- 选哪个？", "center PICTURE", "- A．甲", "- （2）选哪个？", "center PICTURE", "- A．乙"],
  ],
  ["and so is what is alone", "![](a.svg)", ["center PICTURE"]],
  ["or in a Chinese text", "雨后的湖很静。\n\n![](a.svg)", ["- 雨后的湖很静。", "center PICTURE"]],
])("a picture stands where the text around it does: %s", async (_, text, lines) => {
  const { paragraphs } = await paragraphsOf(text);
  const shown = paragraphs.map((one) => {
    const [side] = elementsIn(one, "jc").map((each) => each.getAttribute("w:val"));
    const parts = elementsIn(one, "*").map((part) =>
      part.localName === "drawing" ? "PICTURE" : part.localName === "t" ? part.textContent : "",
    );
    return `${side ?? "-"} ${parts.join("")}`;
  });
  expect(shown).toEqual(lines);
});

test("pictures on one line of a PDF stand beside each other", async () => {
  const cwd = scratchFolder();
  await sharp({ create: { width: 300, height: 900, channels: 3, background: "red" } }).toFile(`${cwd}/a.png`);
  // Puts the same tall picture three times into a text, parted by the given string, and counts the
  // pages. With blanks they share a line and one page. With line ends they go below each other,
  // and at 900 pixels of height no two share a page.
  const pagesOf = async (between: string) => {
    writeFileSync(path.join(cwd, "a.md"), Array(3).fill("![](a.png)").join(between));
    const { stdout } = await runCommand(makePdf, { cwd, args: ["a.md", "a.pdf"] });
    return JSON.parse(stdout).pages;
  };
  expect([await pagesOf(" "), await pagesOf("\n")]).toEqual([1, 3]);
});

test("the caption of a picture has raised digits and italics, and a reader's program its words alone", async () => {
  const { paragraphs } = await paragraphsOf("![Figure 1. CO<sub>2</sub> of *Carex*](a.svg)");
  const [picture, caption] = paragraphs as [Element, Element];
  // The description for a reader's program is an attribute and can hold no formatting, so the
  // lowered 2 and the italics must become plain characters there.
  expect(elementsIn(picture, "docPr")[0]?.getAttribute("descr")).toBe("Figure 1. CO2 of Carex");
  const looks = elementsIn(caption, "r").map((run) => {
    const [mark] = ["vertAlign", "i"].flatMap((name) => elementsIn(run, name));
    return `${run.textContent}${mark ? `:${mark.localName}` : ""}`;
  });
  // Each run is shown with its mark, if any. The number 1 is a run apart from the words around it,
  // and the formatting must not spill over into its neighbours.
  expect(looks.join("|")).toBe("Figure |1|. CO|2:vertAlign| of |Carex:i");
});

test("a table has a caption above it, also if no text names it, and one with more than three lines may have a task", async () => {
  const table = "| Film | pH |\n|---|---|\n| A | 7 |";
  const styleOfFirst = async (text: string) => {
    const { paragraphs } = await paragraphsOf(text);
    return paragraphs[0] && elementsIn(paragraphs[0], "pStyle")[0]?.getAttribute("w:val");
  };
  expect(await styleOfFirst(`---\ntitle: none\ntables: three-line\n---\nTable 1 Films\n\n${table}`)).toBe(
    "Caption",
  );
  // The label may be English, Chinese with a number in two parts, or Arabic. The message names the
  // caption that failed. "Task 1 Films" has the same shape but must not be taken for one.
  for (const caption of ["Table 1 Films", "表3-1 电影", "جدول 1 أفلام"])
    expect(await styleOfFirst(`${caption}\n\n${table}`), caption).toBe("Caption");
  expect(await styleOfFirst(`Task 1 Films\n\n${table}`)).not.toBe("Caption");
});

test("pinyin stands above its characters, and no line ends within brackets to write between", async () => {
  const { answer, paragraphs } = await paragraphsOf(
    "<ruby>赵<rp>(</rp><rt>zhào</rt><rp>)</rp>州<rt>zhōu</rt></ruby>桥在（　　）省。",
  );
  expect(answer).not.toHaveProperty("tagsShownAsText");
  const [line] = paragraphs;
  const textsIn = (name: string) => line && elementsIn(line, name).map((one) => one.textContent?.trim());
  expect([textsIn("rt"), textsIn("rubyBase")]).toEqual([
    ["zhào", "zhōu"],
    ["赵", "州"],
  ]);
  // The wide blanks between the brackets become figure spaces, at which no line may end. The
  // brackets and the gap for an answer thus stay together on one line.
  expect(line?.textContent).toMatch(/桥在（\u2007+）省。$/);
});

test.each([
  `---\ntitle: <ruby>枫<rt>fēng</rt>桥<rt>qiáo</rt></ruby> *\n---\n霜满天。`,
  `<h1 align="center"><ruby>枫<rt>fēng</rt>桥<rt>qiáo</rt></ruby> *</h1>\n\n霜满天。`,
])("a title has its pinyin above it, in letters that fit its own, and is named without: %j", async (text) => {
  const { paragraphs, file } = await paragraphsOf(text);
  const [title] = paragraphs;
  const textsIn = (name: string) => title && elementsIn(title, name).map((one) => one.textContent?.trim());
  expect([textsIn("rt"), textsIn("rubyBase")]).toEqual([
    ["fēng", "qiáo"],
    ["枫", "桥"],
  ]);
  expect(title?.textContent).toMatch(/ \*$/);
  const sizes = title && elementsIn(title, "hps").map((one) => one.getAttribute("w:val"));
  // The size of pinyin is in half-points, so 24 means 12 points, set once for each of the two
  // characters.
  expect(sizes).toEqual(["24", "24"]);
  // The name of the document has no place for pinyin. It keeps the characters and also the lone
  // asterisk, which is text here and no mark for italics.
  expect(await file.text("docProps/core.xml")).toContain("<dc:title>枫桥 *</dc:title>");
});

const TO_SIGN = "Yours sincerely<br><br><br><br>Ruth Lisle<br>Partner";

// `withNext` counts the paragraphs that hold on to the next, beginning with the last of the body.
// A closing with room to sign is one paragraph with breaks, so one mark is enough. In paragraphs
// of their own, the body, the greeting and the name need one each to reach the list of copies.
test.each([
  { what: "with room to sign", end: TO_SIGN, withNext: 1 },
  { what: "above a list of copies", end: `${TO_SIGN}\n\n- Mr Ray\n- Ms Hall`, withNext: 1 },
  { what: "in paragraphs of their own", end: "Yours sincerely\n\nRuth Lisle\n\ncc: Mr Ray", withNext: 3 },
  { what: "above the next letter", end: `${TO_SIGN}\n\n<!-- pagebreak -->\n\nDear Mr Ray`, withNext: 1 },
  { what: "that are a sentence", end: "We write to you again soon.", withNext: 0 },
])(
  "a closing stands on one page with its name and the end of the letter: $what",
  async ({ end, withNext }) => {
    const text = "Dear Ms Hall\n\nWe have read your papers.\n\nThe court has answered.";
    const check = async (paragraphs: readonly Element[]) => {
      const lines = paragraphs.filter((one) => one.textContent?.trim());
      const kept = lines.map((one) => elementsIn(one, "keepNext").length);
      const last = lines.findIndex((one) => one.textContent === "The court has answered.");
      // With the last line of the body in place 2 and `withNext` 3, the places 2, 3 and 4 must be
      // marked and no others. Empty paragraphs were taken out before, so they do not shift the
      // count.
      expect(kept).toEqual(lines.map((_, place) => (place >= last && place < last + withNext ? 1 : 0)));
      const broken = lines.filter((one) => elementsIn(one, "br").length > 1);
      // Marks between paragraphs do not hold one with several line breaks together, so it needs
      // keepLines to stay on one page. Cases without such a paragraph pass here, as there is
      // nothing to check.
      expect(broken.every((one) => elementsIn(one, "keepLines").length === 1)).toBe(true);
    };
    await check((await paragraphsOf(`---\ntitle: none\n---\n${text}\n\n${end}`)).paragraphs);

    // The same text now goes into the form of an old letter made of plain paragraphs. It must be
    // held together just as in a new document, though the old one has no such marks to copy.
    const cwd = scratchFolder();
    const old = [
      "Dear Mr Old",
      "Your lease has ended.",
      "Please send us the keys.",
      "Yours sincerely",
      "Ruth Lisle",
    ];
    const children = old.map((line) => new Paragraph(line));
    writeFileSync(
      path.join(cwd, "old.docx"),
      await Packer.toBuffer(new Document({ sections: [{ children }] })),
    );
    writeFileSync(path.join(cwd, "a.md"), `${text}\n\n${end}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
    await check(elementsIn(await file.part("word/document.xml"), "p"));
  },
);

test("a book's lines stand as close as its script wants, and the date below a heading stays with its letter", async () => {
  const cwd = scratchFolder();
  const bookOf = async (text: string) => {
    writeFileSync(path.join(cwd, "a.md"), `---\ntitle: A\nstyle: book\n---\n${text}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"], env: process.env });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
    const kept = elementsIn(await file.part("word/document.xml"), "p").filter(
      (one) => elementsIn(one, "keepNext").length > 0,
    );
    // Line spacing is in 240ths of a line: 288 is 1.2 lines and 360 is one and a half. The English
    // letter contains one Chinese character and still has to get 288.
    return {
      line: /w:line="(\d+)"/.exec(await file.text("word/styles.xml"))?.[1],
      kept: kept.map(({ textContent }) => textContent),
    };
  };
  const letter = "Dear Walter, here is what I wanted to write to you about 海.";
  // The heading is not in the list because just the marks on a paragraph itself are found here,
  // not what its style asks for.
  expect(await bookOf(`# Uncle Frank\n\n3 May 1962\n\n${letter}`)).toEqual({
    line: "288",
    kept: ["3 May 1962"],
  });
  expect((await bookOf("# 旧灯\n\n“你听见了吗？”她问。他没有回答。")).line).toBe("360");
});

test("a book has the room for its binding on the inner side of the first page, which is the right one in Arabic", async () => {
  const cwd = scratchFolder();
  // Gives the left and right margins for a book in the language of the text, which serves as both
  // chapter and body.
  const marginsOf = async (text: string) => {
    writeFileSync(path.join(cwd, "a.md"), `---\nstyle: book\ncontents: A\n---\n# ${text}\n\n${text}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"], env: process.env });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
    const [margins] = elementsIn(await file.part("word/document.xml"), "pgMar");
    return ["left", "right"].map((side) => Number(margins?.getAttribute(`w:${side}`)));
  };
  const [inner = 0, outer = 0] = await marginsOf("The old lamp");
  expect(inner).toBeGreaterThan(outer);
  // The Arabic book must have the same two numbers with their sides exchanged, not merely a larger
  // margin on the right.
  expect(await marginsOf("المصباح القديم")).toEqual([outer, inner]);
});

test.skipIf(lacksPrograms("soffice"))(
  "a book has a title page, chapters that begin pages, and their numbers in its contents, which are named when they are old (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const at = (name: string) => path.join(cwd, name);
    const text = "“你听见了吗？”她问。他没有回答，只是把领子竖了起来。".repeat(12);
    const chapters = [1, 2, 3].map((number) => `# 第${number}章\n\n${`${text}\n\n`.repeat(5)}`);
    writeFileSync(
      at("a.md"),
      `---\ntitle: 旧灯\nauthor: 沈舟\nstyle: book\npaper: A5\ncontents: 目录\n---\n${chapters.join("")}`,
    );
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"], env: process.env });
    await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(at("a.pdf")));
    // The text of each page with all white space taken out, since the pieces in a PDF may be
    // parted anywhere. The first page can then be compared as a whole: title and author and
    // nothing else.
    const pages = await Promise.all(
      Array.from({ length: document.numPages }, async (_, index) => {
        const { items } = await (await document.getPage(index + 1)).getTextContent();
        return items
          .map((item) => ("str" in item ? item.str : ""))
          .join("")
          .replace(/\s/g, "");
      }),
    );
    expect(pages[0]).toBe("旧灯沈舟");
    // The opening quotation mark is part of the search, so the page of contents, where a chapter's
    // name is followed by other text, does not match. Pages count from 1, with the title page
    // included.
    const numbers = [1, 2, 3].map(
      (number) => pages.findIndex((page) => page.startsWith(`第${number}章“`)) + 1,
    );
    const file = await OfficePackage.open(readFileSync(at("a.docx")), "a.docx");
    // The text of a link also holds the instruction of the field that shows the page number. The
    // pattern cuts it out and leaves the chapter's name and the stored number.
    const lines = elementsIn(await file.part("word/document.xml"), "hyperlink").map((one) =>
      one.textContent?.replace(/PAGEREF.*\\h/, " "),
    );
    expect(lines).toEqual(numbers.map((page, index) => `第${index + 1}章 ${page}`));
    const render = async (name: string) =>
      JSON.parse((await runCommand(renderDocument, { cwd, args: [name], env: process.env })).stdout);
    expect(await render("a.docx")).not.toHaveProperty("oldPageNumbers");
    // As a script does that makes the margins wider.
    const margins = elementsIn(await file.part("word/document.xml"), "pgMar");
    // 5000 twips are 250 points, about 8.8 cm. Less text fits on a page, so chapters move back
    // while the stored numbers in the contents remain as they were.
    for (const one of margins) one.setAttribute("w:top", "5000");
    writeFileSync(at("b.docx"), await file.save());
    // The second line is about chapter 3, so a chapter whose number still holds is not listed. It
    // names the stored number first and then the one the new layout gives.
    const [, second] = (await render("b.docx")).oldPageNumbers.lines;
    expect(second).toMatch(new RegExp(`^第3章: ${numbers[2]} → \\d+$`));
  },
  120_000,
);

test.skipIf(lacksPrograms("soffice"))(
  "the title of an official text, a sign or a report parts between two words (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // After the setting, each entry lists the lines as the title should part. Joined together they
    // are the title that is written, so the places of the breaks are known to the test alone.
    const titles = [
      ["style: 公文", "关于进一步做好2027年春节", "期间安全供水工作的通知"],
      ["style: 公文", "关于印发《云溪县自来水公司抄表员估抄扣款", "办法（试行）》的通知"],
      [
        "style: 公文",
        "江岸区文化和旅游局关于转发《武汉市",
        "文化和旅游局关于进一步加强全市公共",
        "图书馆夜间开放工作的通知》的通知",
      ],
      ["size: 36", "滨河分馆暂停", "开放"],
      ["size: 36", "总馆二楼少儿区", "今日闭馆"],
      ["size: 11", "关于开展2026年全民阅读月系列活动和", "志愿服务工作的总结报告"],
    ];
    for (const [name, [head, ...lines]] of titles.entries()) {
      writeFileSync(path.join(cwd, `${name}.md`), `---\n${head}\ntitle: ${lines.join("")}\n---\n请落实。`);
      await runCommand(makeWordDocument, { cwd, args: [`${name}.md`, `${name}.docx`] });
      await runCommand(convertDocument, { cwd, args: [`${name}.docx`, `${name}.pdf`], env: process.env });
      const { document } = await openPdf(readFileSync(path.join(cwd, `${name}.pdf`)));
      const { items } = await (await document.getPage(1)).getTextContent();
      // Pieces at the same height form one line. The heights are rounded, since pieces of a line
      // may differ by a fraction, and a Map keeps the order in which they came, so the title's
      // lines are the first values.
      const made = new Map<number, string>();
      for (const item of items)
        if ("str" in item) {
          const height = Math.round(item.transform[5]);
          made.set(height, (made.get(height) ?? "") + item.str.replace(/\s/g, ""));
        }
      expect([...made.values()].slice(0, lines.length)).toEqual(lines);
    }
  },
  120_000,
);

const TABLE = "| Law | Formula |\n|---|---|\n| First | 1 |";

test.skipIf(lacksPrograms("soffice"))(
  "a table ends its columns on their page, and begins a new page at its top (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const texts = {
      columns: `---\ncolumns: 2\n---\nA body rests.\n\n${TABLE}`,
      pages: `${TABLE}\n\n<!-- pagebreak -->\n\n${TABLE}`,
    };
    const names = Object.keys(texts);
    for (const [name, text] of Object.entries(texts)) {
      writeFileSync(path.join(cwd, `${name}.md`), text);
      await runCommand(makeWordDocument, { cwd, args: [`${name}.md`, `${name}.docx`] });
    }
    const args = names.flatMap((name) => [`${name}.docx`, `${name}.pdf`]);
    await runCommand(convertDocument, { cwd, args, env: process.env });
    /** How far up the page each table's head stands, in points. */
    const headsOf = async (name: string) => {
      const { document } = await openPdf(readFileSync(path.join(cwd, `${name}.pdf`)));
      const pages = Array.from({ length: document.numPages }, async (_, index) => {
        const { items } = await (await document.getPage(index + 1)).getTextContent();
        return items.flatMap((item) => ("str" in item && item.str === "Law" ? [item.transform[5]] : []));
      });
      return Promise.all(pages);
    };
    // One page with one head: the table at the end of the columns must not push out a second page.
    expect(await headsOf("columns")).toEqual([[expect.any(Number)]]);
    const [[first] = [], [second] = []] = await headsOf("pages");
    // Two tables, one at the start of the document and one after a page break, have to begin at
    // the same height within 3 points. An empty line above the second would lower it by more. Were
    // a head not found, the difference would be NaN and fail.
    expect(Math.abs(first - second)).toBeLessThan(3);
  },
  120_000,
);

test.skipIf(lacksPrograms("soffice"))(
  "short sections fill their columns alike, and no page follows (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const words = "Whoever is free opens it. ";
    // How many there are, and how long each second one is.
    const texts = [
      [6, 2],
      [10, 3],
      [12, 1],
    ] as const;
    for (const [rules, length] of texts) {
      // Every second section repeats its sentence, so the sections differ in length and the
      // columns cannot be filled alike by halving a uniform text.
      const lines = Array.from(
        { length: rules },
        (_, index) => `# Rule ${index + 1}\n\n${words.repeat(index % 2 ? length : 1)}`,
      );
      writeFileSync(
        path.join(cwd, `${rules}.md`),
        `---\ntitle: Keys\ncolumns: 2\n---\n${lines.join("\n\n")}`,
      );
      await runCommand(makeWordDocument, { cwd, args: [`${rules}.md`, `${rules}.docx`] });
    }
    const args = texts.flatMap(([rules]) => [`${rules}.docx`, `${rules}.pdf`]);
    await runCommand(convertDocument, { cwd, args, env: process.env });
    for (const [rules] of texts) {
      const { document } = await openPdf(readFileSync(path.join(cwd, `${rules}.pdf`)));
      const { items } = await (await document.getPage(1)).getTextContent();
      // Finds the headings whose left edge is beyond 290 points, which puts them in the right
      // column. Half of the rules must be there: 3 of 6, 5 of 10 and 6 of 12.
      const onRight = items.filter(
        (item) => "str" in item && /^Rule/.test(item.str) && item.transform[4] > 290,
      );
      expect([document.numPages, onRight.length], `${rules} rules`).toEqual([1, rules / 2]);
    }
  },
  120_000,
);

test.skipIf(lacksPrograms("soffice"))(
  "each paragraph of an official text begins two characters in and goes on at the margin (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const words = "各班主任要高度重视期末复习工作，明确时间节点和责任分工，确保工作落到实处。";
    // Covers a numbered item, a nested one with a second paragraph, a bullet and a box to tick.
    // Each repeats a sentence long enough to need a second line, which shows where the paragraph
    // goes on.
    const list = `1. ${words}\n2. ${words}\n   1. ${words}\n\n   ${words}\n\n- ${words}\n- [ ] ${words}`;
    writeFileSync(path.join(cwd, "a.md"), `---\nstyle: 公文\n---\n${words}\n\n${list}`);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    const lines = new Map<number, { left: number; text: string }>();
    for (const item of items) {
      if (!("str" in item) || !item.str.trim()) continue;
      // The last two numbers of a PDF text matrix are its place from the left and from the bottom.
      // Pieces with the same rounded height are put together, and the smallest left place is where
      // the line begins.
      const [left = 0, height = 0] = item.transform.slice(4).map(Math.round);
      const line = lines.get(height) ?? { left, text: "" };
      lines.set(height, { left: Math.min(line.left, left), text: line.text + item.str });
    }
    const beginnings = [...lines.values()].filter(({ text }) => text.includes("各班主任"));
    expect(beginnings.map(({ text }) => text.split("各班")[0]?.trim())).toEqual([
      "",
      "1．",
      "2．",
      "（1）",
      "",
      "•",
      "☐",
    ]);
    // A margin of 2.7 cm in points: 2.7 × 72 / 2.54 is 76.5, rounded to 77.
    const margin = Math.round((2.7 * 72) / 2.54);
    // The sentence's opening words mark the first line of a paragraph, which begins 32 points
    // further in, two characters of 16 points. Other Chinese lines belong at the margin itself,
    // and lines without Chinese, such as a page number, are passed over. The soft check goes on
    // after a failure and so reports every line that is off.
    for (const { left, text } of lines.values())
      if (/\p{sc=Han}/u.test(text))
        expect.soft(Math.abs(left - margin - (text.includes("各班主任") ? 32 : 0)), text).toBeLessThan(4);
  },
  120_000,
);

test.each([
  ["a line in bold", "**1. The sample is small.**\n\nWe agree, **and** say so.\n\nEnd.", [1, 0, 0]],
  // Else a page of short sections would go to the next one as a whole.
  [
    "a date, but no section of a single line",
    "# My cat\n\nNora has it.\n\n# My piano\n\n**Sell it.**\n\n# To Nora\n\n3 May\n\nDear Nora",
    [0, 0, 0, 0, 0, 1, 0],
  ],
  // Below it, a tiny one ends the columns.
  ["no last line in columns", "---\ncolumns: 2\n---\nAnn opens.\n\n**Bo locks up.**", [0, 0, 0]],
])("what speaks of the text below stays with it: %s", async (_, text, kept) => {
  const { paragraphs } = await paragraphsOf(text);
  // One count for each paragraph, headings included. They show 0 because the mark is looked for on
  // the paragraph and not in its style.
  expect(paragraphs.map((one) => elementsIn(one, "keepNext").length)).toEqual(kept);
});

test("a table has as much room above it as below, and no line ends before a per cent sign", async () => {
  const table = "| Shop | Sum |\n|---|---|\n| Hull | 5 |";
  const { paragraphs } = await paragraphsOf(
    `Down −3.7 % again.\n\n${table}\n\n- One\n- Two\n\n${table}\n\nEnd.`,
  );
  // Paragraphs in cells are left out, since their parent is the cell and not the body. Four
  // remain: the sentence, the two points of the list and the end.
  const outside = paragraphs.filter((one) => one.parentNode?.nodeName === "w:body");
  const room = outside.map((one) => {
    const [spacing] = elementsIn(one, "spacing");
    return ["before", "after"].map((side) => spacing?.getAttribute(`w:${side}`) || "");
  });
  // Each table has 200 twips, 10 points, on both sides. The room belongs to the neighbours, after
  // the one above and before the one below, whether that is running text or a point of a list.
  expect(room).toEqual([
    ["", "200"],
    ["200", ""],
    ["", "200"],
    ["200", ""],
  ]);
  expect(outside[0]?.textContent).toBe("Down −3.7\u00a0% again.");
});

test("a figure is as wide as its file says, and one for the screen as its pixels are", async () => {
  const cwd = scratchFolder();
  // Both files come from the same drawing of 300 by 150 pixels. They differ in the stated density,
  // so a difference in width can have no other cause.
  const drawn = sharp({ create: { width: 300, height: 150, channels: 3, background: "white" } }).png();
  await drawn.clone().withMetadata({ density: 300 }).toFile(path.join(cwd, "print.png"));
  await drawn.clone().toFile(path.join(cwd, "screen.png"));
  writeFileSync(path.join(cwd, "a.md"), "![](print.png)\n\n![](screen.png)");
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  const widths = elementsIn(await file.part("word/document.xml"), "extent").map((one) =>
    one.getAttribute("cx"),
  );
  // An inch, and 300 pixels of which it has 96.
  expect(widths.map((width) => Number(width) / 914_400)).toEqual([1, 3.125]);
});

test("one line more to write on is no new question, and in a new text it is as long as in the old one", async () => {
  const cwd = scratchFolder();
  const save = (name: string, text: string) => writeFileSync(path.join(cwd, name), text);
  // Far more strokes than a line can hold with these margins and letters, so the command has to
  // shorten them. The file must end up with 85, the number that the replacement further down also
  // uses.
  const line = "_".repeat(120);
  const head = "---\nsize: 10\nmargin: 1.5\n---\n";
  save("a.md", `${head}1. Name four jobs.\n2. Who ruled?\n\n${line}\n\n3. Why?`);
  save("bare.md", "1. Name four jobs.\n2. Who ruled?");
  save("c.json", JSON.stringify({ "Name four jobs.": `Name four jobs.\n${"_".repeat(85)}` }));
  const linesIn = async (name: string) => {
    const file = await OfficePackage.open(readFileSync(path.join(cwd, name)), name);
    return elementsIn(await file.part("word/document.xml"), "p").map((one) => {
      // Long runs of strokes are shown by their length, and paragraphs that Word numbers by a "#".
      // A line to write on that was counted as a question would thus appear as "# 85 strokes".
      const text = (one.textContent ?? "").replace(/_+/, ({ length }) => `${length} strokes`);
      return elementsIn(one, "numPr").length ? `# ${text}` : text;
    });
  };
  // The second run needs the a.docx of the first as its template. The third makes a paper with no
  // line to write on, from which no length can be taken.
  for (const args of [
    ["a.md", "a.docx"],
    ["a.md", "again.docx", "--template", "a.docx"],
    ["bare.md", "bare.docx"],
  ])
    await runCommand(makeWordDocument, { cwd, args });
  const old = ["# Name four jobs.", "# Who ruled?", "85 strokes", "# Why?"];
  expect(await linesIn("a.docx")).toEqual(old);
  expect(await linesIn("again.docx")).toEqual(old);
  for (const [name, lines] of [
    ["a", old],
    ["bare", old.slice(0, 2)],
  ] as const) {
    await runCommand(replaceText, { cwd, args: [`${name}.docx`, "c.json", "new.docx"] });
    // toSpliced returns a new array, so `old` stays as it was. The added line comes right after
    // the first question and carries no number, with or without another such line in the paper.
    expect(await linesIn("new.docx")).toEqual(lines.toSpliced(1, 0, "85 strokes"));
  }
});

// In the first text "9–3" and "9-3" are reported, with either dash, while "3–9" and the telephone
// number are not. The second text has nothing to report: weights and temperatures with units, a
// date, names of school classes and a subtraction look similar but are no hours.
test.each([
  { text: "السبت: رنا 9–3، هبة 3–9\n\nالأحد: رنا 9-3، هاتف 12-3-44", unclear: ["9–3", "9-3"] },
  {
    text: "الوزن 7–12 كغم، بين 2–8 °C، بتاريخ 12-3-2027، الصفوف 4-1 و4-2 و5-1 و5-2، احسب: 15-7 = ......",
    unclear: undefined,
  },
])(
  "hours are to stand in words in $text, where they may be read from either side",
  async ({ text, unclear }) => {
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.md"), text);
    const { stdout } = await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    // The answer has no `hoursUnclear` at all if nothing is in doubt, and the optional access then
    // gives the undefined that the second case expects.
    expect(JSON.parse(stdout).hoursUnclear?.texts).toEqual(unclear);
  },
);
