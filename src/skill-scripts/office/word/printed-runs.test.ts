/*
 * Writes Arabic documents, converts them to PDF with the real commands and compares the text of
 * the first page with the order expected in print. The tests share `printedLines`, which rebuilds
 * lines from the positions of the text pieces, so the comparison is about where something stands
 * and not about the order in which the PDF stores it. Each test works in a scratch folder, where a
 * later command reads the file that an earlier one wrote, so the commands have to be awaited in
 * turn.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Footer, Packer, Paragraph, TextRun } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

/** Of the first page, from above, and each from the left. */
async function printedLines(file: string): Promise<string[]> {
  const { document } = await openPdf(readFileSync(file));
  const { items } = await (await document.getPage(1)).getTextContent();
  // In a PDF, y grows upwards, so the larger y comes first. Blank pieces are dropped, as they
  // would add empty lines.
  const groups = items
    .flatMap((item) =>
      "str" in item && item.str.trim()
        ? [{ text: item.str, x: item.transform[4], y: item.transform[5] }]
        : [],
    )
    .sort((one, other) => other.y - one.y || one.x - other.x);
  // The set keeps the order of the sorted pieces, from above. Only an equal y makes one line: a
  // piece set slightly higher counts as a line of its own.
  const heights = [...new Set(groups.map(({ y }) => y))];
  return heights.map((height) =>
    groups
      .filter(({ y }) => y === height)
      .map(({ text }) => text)
      .join(" "),
  );
}

test.skipIf(lacksPrograms("soffice"))(
  "a number in an Arabic paragraph reads in a PDF as in Word, which goes by its run, and one that is turned there is told (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // Where `rightToLeft` is left out, the run says nothing about its side, which is another case
    // than `false`.
    const line = (...runs: (readonly [text: string, rightToLeft?: boolean])[]) =>
      new Paragraph({
        bidirectional: true,
        children: runs.map(
          ([text, rightToLeft]) => new TextRun({ text, ...(rightToLeft !== undefined && { rightToLeft }) }),
        ),
      });
    const children = [
      line(["+966 50 123 4567"]),
      line(["جوال ", true], ["0555 010 147", false]),
      line(["فاكس 0111 222 333", true]),
    ];
    const footers = { default: new Footer({ children: [line(["0777 888 999"])] }) };
    const made = new Document({ sections: [{ children, footers }] });
    writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(made));
    const run = await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
    expect(JSON.parse(run.stdout).numbersTurned.texts).toEqual(["فاكس 0111 222 333"]);
    // Arabic words and spaces become one space, so only the order of the groups of digits is left.
    const shown = (await printedLines(path.join(cwd, "a.pdf"))).join(" ").replace(/[^\d+]+/g, " ");
    // The third number is in a run from the right, so its groups stand turned: 0111 222 333 reads
    // 333 222 0111 from the left. The footer is lowest and comes last.
    expect(shown.trim()).toBe("+966 50 123 4567 0555 010 147 333 222 0111 0777 888 999");
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "no line of an Arabic PDF ends between a bracket and the foreign word in it (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // Each word comes in nine texts, behind 0, 4, 8 and up to 32 more letters, so that the end of
    // a line falls at different places around the bracket.
    const texts = ["(Concor)", "(500mg)"].flatMap((word) =>
      Array.from({ length: 9 }, (_, index) => `${"دواء ".repeat(17)}${"ا".repeat(4 * index)} ${word} كل يوم`),
    );
    writeFileSync(path.join(cwd, "a.md"), texts.join("\n\n"));
    for (const [command, ...args] of [
      [makeWordDocument, "a.md", "a.docx"],
      [convertDocument, "a.docx", "a.pdf"],
    ] as const)
      await runCommand(command, { cwd, args, env: process.env });
    const printed = await printedLines(path.join(cwd, "a.pdf"));
    // Without more lines than texts, nothing was wrapped and the next check would prove nothing.
    expect(printed.length).toBeGreaterThan(texts.length);
    // Lines are joined from the left, where an Arabic line ends. One that starts with a bracket
    // and has no other was broken inside the pair; "(Concor)" as a whole doesn't match.
    expect(printed.filter((line) => /^[()\s]+[^()]*$/u.test(line))).toEqual([]);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "an amount behind a Latin name stands with its Arabic unit in a PDF of our own file, of one typed in Word, and of one that was saved again (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // Between strokes, what Word takes down as typed from the left. Beside it, all but Arabic words as printed, from the left.
    const lines = [
      ["|Norditropin|: 0.5 ملغ كل ليلة", "0.5:Norditropin"],
      ["|IGF-1| في 25/3/2026: 42 نانوغرام", "42:25/3/2026IGF-1"],
      ["|Panadol 120/5|: 7.5 مل كل 6 ساعات", "67.5:Panadol120/5"],
      ["فيتامين |D|: 18 نانوغرام", "18:D"],
      ["|Keppra (Levetiracetam)|: 4 مل", "4:KeppraLevetiracetam"],
      ["|iPhone 15|: 3,999 ريال", "3,999:iPhone15"],
      ["|TSH|: 3 وحدات، والمعدل |0.4–4.0", "0.4–4.03:TSH"],
      ["الموعد 25/3/2026 الساعة 10:30", "10:3025/3/2026"],
    ].map(([typed = "", printed]) => ({ runs: typed.split("|"), printed }));
    const convert = (...args: string[]) => runCommand(convertDocument, { cwd, args, env: process.env });
    // Pieces at odd places stood between strokes. A text that begins with a stroke has an empty
    // piece first, which keeps this count right.
    const written = lines.map(({ runs }) => runs.map((text, index) => (index % 2 ? `**${text}**` : text)));
    writeFileSync(path.join(cwd, "own.md"), written.map((runs) => runs.join("")).join("\n\n"));
    await runCommand(makeWordDocument, { cwd, args: ["own.md", "own.docx"] });
    const children = lines.map(({ runs }) => {
      const own = runs.map((text, index) => new TextRun({ text, rightToLeft: index % 2 === 0 }));
      return new Paragraph({ bidirectional: true, children: own });
    });
    writeFileSync(
      path.join(cwd, "typed.docx"),
      await Packer.toBuffer(new Document({ sections: [{ children }] })),
    );
    await convert("own.docx", "again.odt");
    await convert("again.odt", "again.docx");
    for (const name of ["own", "typed", "again"]) {
      await convert(`${name}.docx`, `${name}.pdf`);
      const printed = await printedLines(path.join(cwd, `${name}.pdf`));
      // Spaces, brackets and Arabic words go, so figures may touch: 6 and 7.5 become "67.5", as
      // the later 6 stands further left.
      const figures = printed
        .slice(0, lines.length)
        .map((line) => line.replace(/[^\p{sc=Latin}\d.,:/–-]/gu, ""));
      expect({ name, figures }).toEqual({ name, figures: lines.map(({ printed }) => printed) });
    }
  },
);
