/*
 * Builds old letters with docx, converts one Markdown letter with each as its template, and reads
 * from the XML of the result how the annexes are set. The old letters differ in signature, length,
 * title and annexes, while the expectations stay the same for all.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Element } from "@xmldom/xmldom";
import { Document, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "./make-document.ts";

/**
 * Both have 21 letters, 462 points at size 22, and so don't fit the line of 445 points that the
 * old letters leave.
 */
const [TITLE, ANNEX] = [
  "江岸区图书馆关于申请夜间开放专项经费的请示",
  "全市各区图书馆夜间开放时间和人员安排一览表",
];
const LETTER = `---
title: ${TITLE}
author: 图书馆
date: 2027年1月5日
---
区文旅局：

# 一、经费

请列入年度专项经费。

附件：1．经费表<br>　　　2．${ANNEX}

附件1

# 经费表

甲

附件2

# ${ANNEX}

乙`;

/**
 * `size` is in points and Word counts half points, so 22 is written as 44.
 */
const line = (text: string, size: number, alignment?: "center" | "right", more = {}) =>
  new Paragraph({ alignment, children: [new TextRun({ text, size: 2 * size })], ...more });
const SENTENCE = "各水厂每天检查取水口并做好记录，由带班领导签字后存档备查。";
/**
 * `setAnnexes` starts only below a signature, which it knows by its place on the right or by the
 * same letters in the old text.
 */
const SIGNED = [line("水务局", 16, "right"), line("2026年6月12日", 16, "right")];
const letter = (title: Paragraph, words: string, below: readonly Paragraph[] = SIGNED) =>
  Packer.toBuffer(
    new Document({
      sections: [
        {
          properties: {
            page: { size: { width: 11906, height: 16838 }, margin: { left: 1500, right: 1500 } },
          },
          children: [
            title,
            line("各科室：", 16),
            line(words, 16, undefined, { indent: { firstLine: 640 } }),
            ...below,
          ],
        },
      ],
    }),
  );
const HANDMADE = line("关于值班的通知", 22, "center");

const settingOf = (one: Element | undefined, name: string, attribute = "val") =>
  one && elementsIn(one, name)[0]?.getAttribute(`w:${attribute}`);

test.each([
  { form: "without an annex", old: () => letter(HANDMADE, SENTENCE.repeat(3)) },
  { form: "with a single short sentence", old: () => letter(HANDMADE, "明天停水，请提前准备。") },
  {
    form: "that is signed on the right by blanks",
    old: () => letter(HANDMADE, SENTENCE.repeat(3), [line(`${"\u3000".repeat(16)}水务局`, 16)]),
  },
  {
    form: "with annexes, whose titles are no headings of its text",
    // These titles are larger than the letter's, 24 against 22 points, so taking the look from one
    // of them would give 48 instead of 44.
    old: () => {
      const annex = (name: string) => [
        line("附件1", 16, undefined, { pageBreakBefore: true }),
        line(name, 24, "center"),
        line(SENTENCE, 16),
      ];
      return letter(HANDMADE, SENTENCE.repeat(3), [...SIGNED, ...annex("值班表"), ...annex("电话表")]);
    },
  },
  {
    form: "whose title has a style, and room for its own words alone",
    old: () =>
      letter(
        line("关于值班的通知", 22, "center", { style: "Title", indent: { left: 3000, right: 3000 } }),
        SENTENCE.repeat(3),
      ),
  },
])(
  "a letter in the form of one $form has its annexes on pages of their own, under titles like its own",
  async ({ old }) => {
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "old.docx"), await old());
    writeFileSync(path.join(cwd, "a.md"), LETTER);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx", "--template", "old.docx"] });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
    const paragraphs = elementsIn(await file.part("word/document.xml"), "p");
    const find = (text: string) => paragraphs.find((one) => one.textContent === text);

    // The break belongs to the line with the annex's number; one on the title too would part the
    // two.
    const begun = paragraphs.filter((one) => elementsIn(one, "pageBreakBefore").length);
    expect(begun.map((one) => one.textContent)).toEqual(["附件1", "附件2"]);
    const titles = [TITLE, "经费表", ANNEX].map(find);
    expect(titles.map((one) => [settingOf(one, "jc"), settingOf(one, "sz")])).toEqual(
      titles.map(() => ["center", "44"]),
    );
    expect(settingOf(find("一、经费"), "jc")).not.toBe("center");
    // The longer ones part in their middle, and the short one is free of what the old one left at its sides.
    const sides = titles.map((one) =>
      ["left", "right"].map((side) => Number(settingOf(one, "ind", side) ?? 0)),
    );
    expect(sides).toEqual([
      [expect.any(Number), sides[0]?.[0]],
      [0, 0],
      [expect.any(Number), sides[2]?.[0]],
    ]);
    // More than 1000 twips on each side leave under 346 points, room for 15 letters at most, so 21
    // need a second line.
    expect(Math.min(...[sides[0], sides[2]].flatMap((both) => both ?? 0))).toBeGreaterThan(1000);

    // The line break adds nothing to `textContent`, and the three wide blanks typed before the
    // second name must be gone, as the indent replaces them. Three letters of 16 points hang by
    // 960 twips, and the first line's 640 makes 1600 on the left.
    const list = find(`附件：1．经费表2．${ANNEX}`);
    expect(["left", "hanging"].map((side) => settingOf(list, "ind", side))).toEqual(["1600", "960"]);
  },
);
