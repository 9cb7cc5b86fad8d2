/*
 * Checks that the last row of a printed list is in its PDF, and that its absence is told. `listOf`
 * builds the same kind of list for both tests. The first converts a long one with LibreOffice and
 * reads the real pages; the second gives `rowsLeftOut` made-up page texts, so it needs no
 * LibreOffice.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { OfficePackage } from "../office-package.ts";
import { pagesOf } from "../pdf/page-ends.ts";
import { lastRowsOf, rowsLeftOut } from "./last-rows.ts";

/** LibreOffice alone draws one row less on its first page than it has counted, and no second page. */
function listOf(people: number): ExcelJS.Workbook {
  // The footer fills its left and right parts and leaves the middle free, where `fixHeadsAndFoots`
  // can put its sign. A `fitToHeight` of 0 fits only the width, so the list may run over several
  // pages.
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("List", {
    headerFooter: { oddFooter: "&L&A&R&P / &N" },
    pageSetup: { paperSize: 9, orientation: "landscape", fitToPage: true, fitToHeight: 0 },
  });
  sheet.pageSetup.printTitlesRow = "1:2";
  sheet.columns = [6, 10, 10, 10, 22, 15, 27, 16, 10, 32].map((width) => ({ width }));
  sheet.addRow(["Residents"]).height = 28.8;
  sheet.addRow(["No.", "Street", "Name"]).height = 19;
  // The `x` ends each name, so `Ann 3x` can't be found within `Ann 33x`, and a name that its
  // column cuts off differs from the whole one.
  for (let index = 1; index <= people; index += 1)
    sheet.addRow([index, "Mill", `Ann ${index}x`, "", "", "", "", "", "", "-"]).height = 19;
  return workbook;
}

test.skipIf(lacksPrograms("soffice"))(
  "the PDF of a list has its last row, also where LibreOffice would leave it out (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    await listOf(33).xlsx.writeFile(path.join(cwd, "a.xlsx"));
    const convert = async (...args: string[]) =>
      JSON.parse((await runCommand(convertDocument, { cwd, args, env: process.env })).stdout);
    // The older format is made from the first file, so both conversions print the same list.
    await convert("a.xlsx", "old.xls");
    for (const name of ["a.xlsx", "old.xls"]) {
      const { output, rowsLeftOut } = await convert(name, `${name}.pdf`);
      const pages = await pagesOf(readFileSync(output));
      expect([pages.map(({ text }) => text).join(), rowsLeftOut]).toEqual([
        expect.stringContaining("Ann 33x"),
        undefined,
      ]);
    }
  },
);

// `Mill` begins three printed cells. In the cut-off case the page has it three times, so at most
// one of the row's two beginnings is too rare, and 2 * 1 > 2 fails: nothing is told. With a row
// less both are too rare, and 2 * 2 > 2 holds.
test.each([
  { what: "all rows", page: "1 Mill Ann 1x - 2 Mill Ann 2x - 3 Mill Ann 3x -" },
  { what: "texts that their columns cut off", page: "1 Mill Ann 1 - 2 Mill Ann 2 - 3 Mill Ann 3 -" },
  { what: "a row less", page: "1 Mill Ann 1x - 2 Mill Ann 2x -", isTold: true },
])("the last row is told as left out, unless the PDF has it: $what", async ({ page, isTold = false }) => {
  const content = new Uint8Array(await listOf(3).xlsx.writeBuffer());
  const rows = await lastRowsOf(await OfficePackage.open(content, "a.xlsx"));
  const told = { rows: ["List: Mill | Ann 3x"], note: expect.stringContaining("tell the user") };
  // The page text also has the headings and the footer, as a real page would, and these must not
  // count as the row.
  expect(await rowsLeftOut([`Residents No. Street Name ${page} List 1 / 1`], rows)).toEqual(
    isTold ? { rowsLeftOut: told } : {},
  );
});
