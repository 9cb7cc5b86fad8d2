/*
 * Turns small Markdown manuscripts into Word documents in a scratch folder and checks how lists
 * set apart by wide spaces come out. The first test goes on to a PDF and rebuilds its printed
 * lines from the positions of the text, as only a laid-out page shows where a line ends. The
 * second stops at the document's XML.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

const NAMES =
  "王玉珍　吴梓涵　钱玉珍　韩　浩　蒋　敏　陶建国　尤文博　卫桂兰　张梓涵　阿依古丽·吐尔逊　吕志强　沈文博　杨志强　李建国　卫晓燕　陈玉珍";

test.skipIf(lacksPrograms("soffice"))(
  "no line ends within a name of a list, whatever stands before its first (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const names = NAMES.replace(/(?<=[韩蒋])\u3000/g, "").split("\u3000");
    for (const head of ["style: 公文", "columns: 2", "size: 14"]) {
      const lists = ["", "总馆：", "**东湖分馆**（16人）："].map((label) => `${label}${NAMES}。`);
      writeFileSync(path.join(cwd, "a.md"), `---\n${head}\ntitle: 通报\n---\n${lists.join("\n\n")}`);
      await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
      await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
      const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
      const { items } = await (await document.getPage(1)).getTextContent();
      const lines = new Map<string, string>();
      for (const item of items)
        if ("str" in item) {
          const [x, y] = [item.transform[4], Math.round(item.transform[5])];
          // Lines of two columns may share a height, so the side of the page is part of the key;
          // otherwise halves of different lines would join and hide a parted name.
          const key = `${head.startsWith("columns") && x > 300}${y}`;
          lines.set(key, (lines.get(key) ?? "") + item.str.replace(/\s/g, ""));
        }
      const shown = [...lines.values()];
      for (const name of names)
        expect([head, name, shown.filter((line) => line.includes(name)).length]).toEqual([head, name, 3]);
    }
  },
  120_000,
);

test("choices with formulas stay side by side, however long their source is", async () => {
  const cwd = scratchFolder();
  const choices = ["A", "B", "C", "D"].map((letter) => String.raw`${letter}. $\frac{\sqrt{2}+\sqrt{3}}{2}$`);
  writeFileSync(path.join(cwd, "a.md"), `下列各式中正确的是哪一个？\n\n${choices.join("\u3000\u3000")}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const made = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  expect(elementsIn(await made.part("word/document.xml"), "tab")).toEqual([]);
});
