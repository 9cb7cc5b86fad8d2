/*
 * Checks which lines of an old Word paper stay when a new one is made with it as the template, and
 * what look the new lines take from it. Each test hands its old paper, as a finished file or as
 * Markdown, to one helper, which runs the command in a scratch folder, reads the new document back
 * and returns its lines for comparison. The texts kept are checked both there and in the command's
 * own answer.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Word counts font sizes in half points, so 22 points are written as 44 and come back as "44" in
 * the lines below. Above 16 points a line is centred, as a title is.
 */
const typed = (text: string, points: number, color?: string) =>
  new Paragraph({
    alignment: points > 16 ? "center" : "left",
    children: [new TextRun({ text, size: 2 * points, color })],
  });

const handmade = (lines: readonly Paragraph[]) =>
  Packer.toBuffer(new Document({ sections: [{ children: [...lines] }] }));

const NOTICE = [
  ...[
    typed("关于国庆节值班的通知", 22),
    typed("各分馆：", 16),
    typed("一、时间", 16),
    typed("值班人员按时到岗，保持电话畅通，发现情况及时报告。", 16),
  ],
  new Paragraph({ alignment: "right", children: [new TextRun({ text: "图书馆", size: 32 })] }),
];

/** The new paper, each line with its size in half points where the line itself tells it. */
async function madeLike(template: Buffer | string, head = "") {
  const cwd = scratchFolder();
  const make = async (text: string, ...args: string[]) => {
    writeFileSync(path.join(cwd, "a.md"), text);
    return JSON.parse((await runCommand(makeWordDocument, { cwd, args: ["a.md", ...args] })).stdout);
  };
  // Markdown becomes the old paper through the same command, while a finished file is written as
  // it is.
  if (typeof template === "string") await make(template, "old.docx");
  else writeFileSync(path.join(cwd, "old.docx"), template);
  // The extra front matter stands right before the title key, so it has to be empty or end with a
  // line break.
  const text = `---\n${head}title: 关于春节值班的报告\nauthor: 图书馆\ndate: 2027年1月4日\n---\n区文旅局：\n\n# 一、人员\n\n| 日期 | 人员 |\n|---|---|\n| 5日 | 周敏 |\n\n请审阅。`;
  const { keptFromTemplate } = await make(text, "new.docx", "--template", "old.docx");
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "new.docx")), "new.docx");
  const paragraphs = elementsIn(await file.part("word/document.xml"), "p").filter((one) => one.textContent);
  // Empty where no size stands in the paragraph itself, so such a line is its bare text.
  const sizeOf = (one: (typeof paragraphs)[number]) => elementsIn(one, "sz")[0]?.getAttribute("w:val") ?? "";
  const find = (words: string) => paragraphs.find((one) => one.textContent === words);
  return { keptFromTemplate, find, lines: paragraphs.map((one) => `${sizeOf(one)}${one.textContent}`) };
}

test("a new paper in the form of one with a red head keeps that, and has the old title's look", async () => {
  const red = [typed("图书馆文件", 42, "FF0000"), typed("图发〔2026〕18号", 16)];
  const { lines, find, keptFromTemplate } = await madeLike(await handmade([...red, ...NOTICE]));
  expect(lines.slice(0, 4)).toEqual([
    "84图书馆文件",
    "32图发〔2026〕18号",
    "44关于春节值班的报告",
    "32区文旅局：",
  ]);
  // The last one is size 32 and then the year 2027.
  expect(lines.slice(-2)).toEqual(["32图书馆", "322027年1月4日"]);
  expect(keptFromTemplate).toEqual(["图书馆文件", "图发〔2026〕18号"]);
  // It looks like a line of the old text, and goes to the next page with its table.
  expect(`${find("一、人员")}`).toContain("<w:keepNext");
});

test.each(["", "after: 图发〔2027〕2号\n"])(
  "below a red head that was made here, name and date stand where the old ones did, with %j",
  async (head) => {
    const old =
      "---\nstyle: 公文\nredHead: 图书馆文件\nnumber: 图发〔2027〕2号\nsigner: 何志远\ntitle: 关于读书月的报告\nauthor: 图书馆\ndate: 2027年1月2日\n---\n区文旅局：\n\n我馆于11月组织开展读书月活动，共举办活动42场，到场读者3186人次。";
    const { lines, find } = await madeLike(old, head);
    expect(lines.slice(0, 3)).toEqual([
      "84图书馆文件",
      "32图发〔2027〕2号签发人：何志远",
      "关于春节值班的报告",
    ]);
    expect(lines.slice(-2)).toEqual(["图书馆", "2027年1月4日"]);
    const name = `${find("图书馆")}`;
    expect(name).toMatch(/<w:ind w:left="\d{4}".*<w:jc w:val="center"/);
  },
);

test("a red title with a smaller line below it is no head, and goes", async () => {
  // Without its first line the notice has no title of its own, which leaves the red line as the
  // title.
  const { lines } = await madeLike(
    await handmade([typed("值班通知", 42, "FF0000"), typed("国庆节", 22), ...NOTICE.slice(1)]),
  );
  expect(lines.slice(0, 2)).toEqual(["84关于春节值班的报告", "32区文旅局："]);
});
