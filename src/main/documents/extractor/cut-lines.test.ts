/*
 * Draws small PDFs with pdf-lib, saves them in the test's folder and compares the text that
 * readPdf returns. readSheet clips wrapped cells to rows that are too low for them, and the first
 * test still expects each cell whole in a Markdown table. The second test clips two columns with
 * one frame and expects them to stay apart.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { clip, endPath, PDFDocument, popGraphicsState, pushGraphicsState, rectangle } from "pdf-lib";
import { expect, test, vi } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { readPdf } from "./pdf.ts";

vi.mock("./layout-engine.ts", () => ({ convertWithLayoutEngine: async () => null }));

const folder = folderForFile();
const LINE = 15;

const ROWS = [
  ["Depot", "Rate", "Open"],
  ["Leeds", "EUR 41.50 a pallet,\ntolls not included", "6-22"],
  ["Porto", "EUR 38.00 a pallet", "7-15"],
  ["Graz", "EUR 35.20 a pallet,\nonly until June,\nthen EUR 44.10", "7-15"],
  ["Lyon", "EUR 62.00 a pallet", "all day"],
];

/** Wrapped cells come last, each cut off at the edges of its row. `share` tells where a cell's lines stand in it. */
async function readSheet(height: number, share: number): Promise<string> {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  const cells = ROWS.flatMap((row, at) =>
    row.map((text, column) => ({
      lines: text.split("\n"),
      x: [50, 130, 280][column] ?? 0,
      top: 700 - height * at,
    })),
  );
  // Graz, with three lines, is thus drawn after Lyon, the row below it, so the drawing order does
  // not follow the rows.
  for (const { lines, x, top } of cells.toSorted((one, other) => one.lines.length - other.lines.length)) {
    // PDF's y grows upwards. At height 16 and share 1, Graz starts at top + 29 - 11.5, so its
    // first two lines stand above the row; at share 0 its last two fall below it.
    const start = top - share * (height - LINE * lines.length) - 11.5;
    const frame = rectangle(x - 1, top - height, 130, height);
    // Clips intersect, so without the saved state a cell's frame would also cut off whatever is
    // drawn after it.
    page.pushOperators(pushGraphicsState(), ...(lines.length > 1 ? [frame, clip(), endPath()] : []));
    for (const [line, text] of lines.entries()) page.drawText(text, { x, y: start - LINE * line, size: 11 });
    page.pushOperators(popGraphicsState());
  }
  const file = path.join(folder, `${height}-${share}.pdf`);
  writeFileSync(file, await pdf.save());
  return (await readPdf(file)).text;
}

test.each([
  ["top", 0],
  ["middle", 1 / 2],
  ["bottom", 1],
])("lines that a low row cuts off stay in their cell, which is aligned at the %s", async (_, share) => {
  const [head = [], ...rows] = ROWS.map((row) => row.map((text) => text.replaceAll("\n", " ")));
  const table = [head, ["---", "---", "---"], ...rows].map((row) => `| ${row.join(" | ")} |`).join("\n");
  // Neither height has room for two lines of 15.
  for (const height of [16, 22]) expect(await readSheet(height, share)).toBe(table);
});

test("columns stay apart in a frame around a whole page that cuts off their last lines", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  // The lower edge, 672, lies between the second base line at 685 and the third at 670, so both
  // columns lose their last line to the same frame.
  page.pushOperators(pushGraphicsState(), rectangle(0, 672, 600, 200), clip(), endPath());
  for (const [x, name] of [
    [50, "Left"],
    [300, "Right"],
  ] as const)
    for (const line of [1, 2, 3]) page.drawText(`${name} ${line}`, { x, y: 715 - LINE * line, size: 11 });
  page.pushOperators(popGraphicsState());
  const file = path.join(folder, "page.pdf");
  writeFileSync(file, await pdf.save());
  expect((await readPdf(file)).text).toContain("Left 1\nLeft 2\nLeft 3\nRight 1\nRight 2\nRight 3");
});
