/*
 * Checks two hints of `renderDocument` on files made from Markdown: one that must stay away for
 * digits that merely stand above each other, and one that must name a wrong weekday. The first
 * goes through a Word file and needs LibreOffice, while the second draws a PDF directly.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../base/testing/index.ts";
import { makePdf } from "./pdf/make-pdf.ts";
import { renderDocument } from "./render-document.ts";
import { makeWordDocument } from "./word/make-document.ts";

test.skipIf(lacksPrograms("soffice"))(
  "figures that stand above each other are no number in two lines (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    // The 0 and 2 of v come out as "0", line end, "2", which looks like a parted number with a
    // leading zero. The table puts 5 above 27 for the same reason.
    const text = "$v_0^2$, v<sub>0</sub><sup>2</sup> in 2027\n\n| | |\n|---|---|\n| 5 | ±0.0 |\n| 27 | 6 |";
    writeFileSync(path.join(cwd, "a.md"), text);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    const { stdout } = await runCommand(renderDocument, { cwd, args: ["a.docx"], env: process.env });
    const answer = JSON.parse(stdout);
    expect(answer).toMatchObject({ ok: true, pages: 1 });
    expect(answer).not.toHaveProperty("numbersInTwoLines");
  },
);

test("a date on a poster with another weekday than it has is named", async () => {
  const cwd = scratchFolder();
  writeFileSync(
    path.join(cwd, "a.md"),
    "# Opening\n\nFriday, 9 January 2027, at the harbour\n\nNot on Sunday, 10 January 2027",
  );
  await runCommand(makePdf, { cwd, args: ["a.md", "a.pdf"], env: process.env });
  const { stdout } = await runCommand(renderDocument, { cwd, args: ["a.pdf"], env: process.env });
  // 10 January 2027 is a Sunday, so the second date is right and must not be listed.
  const dates = ['"Friday, 9 January 2027", but 2027-01-09 is a Saturday'];
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, wrongWeekdays: { dates } });
});
