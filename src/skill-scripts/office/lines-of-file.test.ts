/*
 * Zips a sheet of 150,000 one-cell rows in memory and expects linesOfFile to give back one line
 * for each row.
 */
import JSZip from "jszip";
import { expect, test } from "vitest";
import { linesOfFile } from "./lines-of-file.ts";

test("a sheet of very many rows can be read, since no workbook is written without that", async () => {
  const rows = 150_000;
  const zip = new JSZip().file("xl/worksheets/sheet1.xml", "<row><c><v>1</v></c></row>".repeat(rows));
  expect(await linesOfFile(await zip.generateAsync({ type: "uint8array" }))).toHaveLength(rows);
});
