/*
 * Checks how East Asian language marks are corrected, first in the XML and then by its effect in a
 * PDF. Both tests take their files from `documentOf`, whose default style says "en-US". The first
 * calls `correctLanguages` directly, while the second runs the whole conversion and looks for
 * words that overlap.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { correctLanguages } from "./printed-languages.ts";

/** Marked as English, as a program leaves it. */
function documentOf(...runs: (readonly [text: string, eastAsia?: string])[]): Promise<Buffer> {
  // A run without a language of its own gets no mark, so the one in the default style holds for
  // it.
  const children = runs.map(
    ([text, eastAsia]) =>
      new Paragraph({ children: [new TextRun({ text, ...(eastAsia && { language: { eastAsia } }) })] }),
  );
  const run = { font: "Calibri", language: { value: "en-US", eastAsia: "en-US" } };
  return Packer.toBuffer(
    new Document({ styles: { default: { document: { run } } }, sections: [{ children }] }),
  );
}

test("a text that is marked as English gets the language of its letters, and what can be right stays", async () => {
  // The marks come in the order of the XML joined below: the default style, the "□" run, the "a"
  // run. With "学历", "en-US" and "en-GB" become "zh-CN", while "ja-JP" can be right and stays. "□
  // yes" tells no language, so nothing changes.
  for (const [text, marks] of [
    ["学历：□本科 □硕士", ["zh-CN", "ja-JP", "zh-CN"]],
    ["學歷：□碩士／博士", ["zh-TW", "ja-JP", "zh-TW"]],
    ["□はい　□いいえ", ["ja", "ja-JP", "ja"]],
    ["□ yes", ["en-US", "ja-JP", "en-GB"]],
  ] as const) {
    const file = await OfficePackage.open(await documentOf([text], ["□", "ja-JP"], ["a", "en-GB"]), "a.docx");
    await correctLanguages(file);
    const xml = (await file.text("word/styles.xml")) + (await file.text("word/document.xml"));
    expect(
      [...xml.matchAll(/<w:lang [^>]*w:eastAsia="([^"]*)"/g)].map(([, mark]) => mark),
      text,
    ).toEqual(marks);
  }
});

test.skipIf(lacksPrograms("soffice"))(
  "no words of a ticked answer are printed over others, whatever language the file names (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const answers = ["□本科  ☑硕士/博士（在读）", "付款 ☑微信/支付宝 ☒现金", "电话 ☎微信/支付宝"];
    writeFileSync(path.join(cwd, "a.docx"), await documentOf(...answers.map((text) => [text] as const)));
    // With a Chinese system language LibreOffice wouldn't print words over each other, and the
    // test would pass without any correction.
    const env = { ...process.env, LC_ALL: "C.UTF-8" };
    await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env });
    const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    const words = items.flatMap((item) => {
      if (!("str" in item) || !item.str.trim()) return [];
      const [left, height] = [Number(item.transform[4]), Number(item.transform[5])];
      return [{ text: item.str, left, right: left + item.width, height }];
    });
    // Without words on the page, the list of covered ones would be empty as well.
    expect(words.length).toBeGreaterThan(2);
    // A word is covered if another on its baseline starts behind its start and more than 1 point
    // before its end. From 100 to 150, one that starts at 140 covers 10, while one at 149.5 is let
    // through as rounding.
    const covered = words.filter((word) =>
      words.some(
        ({ left, height, right }) =>
          height === word.height && left > word.left && Math.min(right, word.right) - left > 1,
      ),
    );
    expect(covered).toEqual([]);
  },
);
