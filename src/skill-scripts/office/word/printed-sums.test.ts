/*
 * Makes Word files from Markdown, converts them to PDF and checks how sums, boxes and formulas
 * come out on the first page. `printed` does the whole way and returns the pieces of text that
 * aren't blank, with their position, width and font, in the order in which the PDF holds them. The
 * tests rely on that order, as nothing sorts the pieces.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { makeWordDocument } from "./make-document.ts";

async function printed(text: string) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), `---\ntitle: none\nfooter: none\n---\n${text}`);
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  await runCommand(convertDocument, { cwd, args: ["a.docx", "a.pdf"], env: process.env });
  const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
  const { items } = await (await document.getPage(1)).getTextContent();
  return items.flatMap((item) => ("str" in item && item.str.trim() ? [item] : []));
}

test.skipIf(lacksPrograms("soffice"))(
  "the digits of written sums stand below each other in a PDF (needs LibreOffice)",
  async () => {
    // The same sum is set in one column, in two and with a column for each digit; then come a
    // multiplication and a long division. A phantom 0 takes up the room of a digit that isn't
    // shown.
    const sums = [
      ["r", "346 \\\\ +\\;78 \\\\ \\hline 424"],
      ["rr", "& 346 \\\\ + & 78 \\\\ \\hline & 424"],
      ["c@{}c@{}c@{}c", "& 3 & 4 & 6 \\\\ + & & 7 & 8 \\\\ \\cline{1-4} & 4 & 2 & 4"],
      ["r", "24 \\\\ \\times\\;13 \\\\ \\hline 72 \\\\ 24\\phantom{0} \\\\ \\hline 312"],
      ["r", "23 \\\\ 4\\enclose{longdiv}{92} \\\\ \\underline{8\\phantom{0}} \\\\ 12"],
    ];
    const items = await printed(
      sums.map(([columns, rows]) => `$$\\begin{array}{${columns}}${rows}\\end{array}$$`).join("\n\n"),
    );
    const digits = items.filter(({ str }) => /\d$/.test(str));
    const [first] = digits;
    // The first piece is 346, so a third of its width is one digit.
    const digitWidth = (first?.width ?? 0) / 3;
    /** How many digits from the right edge of its sum. */
    const places = [3, 3, 3, 5, 4].map((count) => {
      // `splice` takes the pieces of one sum away, so the counts must follow the order of `sums`.
      const rows = digits
        .splice(0, count)
        .map(({ str, width, transform }) => [str, transform[4] + width] as const);
      const edge = Math.max(...rows.map(([, right]) => right));
      const digitsOf = (row: string) => /\d+$/.exec(row)?.[0];
      // In 24 × 13, the second 24 ends one digit before the edge, which gives "24:1". Rounding
      // forgives less than half a digit.
      return rows.map(([row, right]) => `${digitsOf(row)}:${Math.round((edge - right) / digitWidth)}`);
    });
    expect(places).toEqual([
      ["346:0", "78:0", "424:0"],
      ["346:0", "78:0", "424:0"],
      ["346:0", "78:0", "424:0"],
      ["24:0", "13:0", "72:0", "24:1", "312:0"],
      ["23:0", "92:0", "8:1", "12:0"],
    ]);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "boxes to fill in have one size, whatever stands before them (needs LibreOffice)",
  async () => {
    const boxes = (await printed("□ ÷ 7，□里应填几？3 □ 5")).filter(({ str }) => str.includes("□"));
    // A single piece would have one font in any case.
    expect(boxes.length).toBeGreaterThan(1);
    expect(new Set(boxes.map(({ fontName }) => fontName)).size).toBe(1);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a formula with which a text begins in a table is in its PDF (needs LibreOffice)",
  async () => {
    const cards = await printed("<!-- grid -->\n\n| $F=BIL$ | $U=E-Ir$ |\n|:-:|:-:|\n| $P=UI$ | $F=qvB$ |");
    const letters = cards
      .map(({ str }) => str)
      .join("")
      .replace(/\s/g, "");
    // A formula that is lost leaves a gap in this string. The typed hyphen is printed as a minus
    // sign.
    expect(letters).toBe("F=BILU=E−IrP=UIF=qvB");
  },
);
