/*
 * Tables, tab stops and pictures are measured in the XML of Word files after their paper or their
 * column changed. priceList and table build inputs with known widths in twips, then joinDocuments,
 * makeWordDocument or convertDocument runs on them in a scratch folder. What filled its text or
 * column has to fill the new one, and what was narrower has to keep its size where it fits. The
 * tests also check that blocks reaching off the paper are told, and are no longer told once they
 * have been fitted.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, ImageRun, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import sharp from "sharp";
import { expect, test } from "vitest";
import { lacksPrograms, PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { OfficePackage } from "../office-package.ts";
import { joinDocuments } from "./join-documents.ts";
import { makeWordDocument } from "./make-document.ts";
import { blocksOffPaper } from "./off-the-paper.ts";

const MARGIN = 720;
/**
 * Drawing units in a twip: 914,400 to the inch against 1440. Dividing by it makes pictures
 * comparable with tables and tabs.
 */
const UNITS = 635;
/**
 * Twips in a pixel at 96 to the inch, since docx takes the size of a picture in pixels.
 */
const PIXEL = 15;

/**
 * The widths are written twice, for the grid and for the cells, so a test can see whether both
 * were scaled alike.
 */
function table(...columnWidths: number[]): Table {
  const cells = columnWidths.map((size) => ({ width: { size, type: "dxa" as const } }));
  const children = cells.map((cell) => new TableCell({ ...cell, children: [new Paragraph("Pens")] }));
  return new Table({ columnWidths, rows: [new TableRow({ children })] });
}

/** Its text was written for 10,800 twips across, as Letter has them. */
function priceList(width: number): Promise<Buffer> {
  const picture = (across: number, high: number) =>
    new ImageRun({ type: "png", data: PNG, transformation: { width: across / PIXEL, height: high / PIXEL } });
  const margin = { top: MARGIN, bottom: MARGIN, left: MARGIN, right: MARGIN };
  // Each kind comes once at full width and once narrower: 8100 + 2700 is the whole 10,800, 1000 +
  // 2000 is not. The same goes for the tabs at 10,800 and 600 and for the two pictures.
  const children = [
    table(8100, 2700),
    new Paragraph({
      tabStops: [
        { type: "left", position: 600 },
        { type: "right", position: 10_800 },
      ],
      children: [new TextRun("Shop\t1\t2027")],
    }),
    table(1000, 2000),
    new Paragraph({ children: [picture(10_800, 2700), picture(900, 900)] }),
  ];
  const page = { size: { width, height: 15_840 }, margin };
  return Packer.toBuffer(new Document({ sections: [{ properties: { page }, children }] }));
}

test("a finished file gets another paper, and what was as wide as its text is so again", async () => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.docx"), await priceList(12_240));
  const widthsOn = async (paper: string) => {
    const args = ["a.docx", `${paper}.docx`, "--paper", paper];
    const { stdout } = await runCommand(joinDocuments, { cwd, args });
    // Compared as a whole, so a message about blocks off the paper would fail here too.
    expect(JSON.parse(stdout)).toEqual({
      ok: true,
      output: path.join(cwd, `${paper}.docx`),
      paper: expect.stringContaining("cm"),
    });
    const file = await OfficePackage.open(readFileSync(path.join(cwd, `${paper}.docx`)), "a.docx");
    const text = await file.text("word/document.xml");
    const all = (pattern: RegExp, unit = 1) =>
      Array.from(text.matchAll(pattern), ([, value]) => Math.round(Number(value) / unit));
    return {
      columns: all(/<w:gridCol w:w="(\d+)"/g),
      cells: all(/<w:tcW[^>]* w:w="(\d+)"/g),
      tabs: all(/<w:tab [^>]*w:pos="(\d+)"/g),
      pictures: all(/<a:ext cx="(\d+)"/g, UNITS),
    };
  };
  // The new widths of the text, without the two margins of 720: 8390 - 1440 on A5 and 16,838 -
  // 1440 on A3.
  const [small, large] = [6950, 15_398];
  // The wide table shrinks by 6950 / 10,800, so 8100 becomes 5212.5 and is rounded to 5213. The
  // other one, 3000 across, has room and stays.
  expect(await widthsOn("A5")).toEqual({
    columns: [5213, 1738, 1000, 2000],
    cells: [5213, 1738, 1000, 2000],
    tabs: [600, small],
    pictures: [small, 900],
  });
  // On larger paper only what was at full width grows. The tab at 600 and the small picture keep
  // their measures.
  expect(await widthsOn("A3")).toMatchObject({ tabs: [600, large], pictures: [large, 900] });
});

/** Width, height and margin of the page, and its columns. */
test.each([
  ["of a test in two", [22_110, 15_307, 850, 2], 9845, "A4", 7339],
  ["set by hand", [23_811, 16_838, 850, 2], 13_607, "A3", 10_696],
  ["between wide margins", [11_906, 16_838, 1800, 1], 8306, "A5", 5844],
] as const)("a table fits into its column: %s", async (name, sheet, wide, paper, fitted) => {
  const [width, height, side, count] = sheet;
  const cwd = scratchFolder();
  const page = { size: { width, height }, margin: { left: side, right: side } };
  const properties = { page, column: { count, space: 720 } };
  const bytes = await Packer.toBuffer(new Document({ sections: [{ properties, children: [table(wide)] }] }));
  const told = await blocksOffPaper(await OfficePackage.open(bytes, "a.docx"));
  // Two of the tables fill their column exactly, such as (22,110 - 2 * 850 - 720) / 2 = 9845, and
  // are not told. The one set by hand is 13,607 wide in a column of 10,695.5, so it runs over the
  // next column by more than the gap.
  expect(told).toEqual(
    name === "set by hand" ? { offThePaper: expect.objectContaining({ blocks: ["Pens"] }) } : {},
  );
  writeFileSync(path.join(cwd, "a.docx"), bytes);
  const args = ["a.docx", "b.docx", "--paper", paper];
  const { stdout } = await runCommand(joinDocuments, { cwd, args });
  expect(JSON.parse(stdout)).not.toHaveProperty("offThePaper");
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "b.docx")), "b.docx");
  // The table set by hand is fitted although its sheet already has the size of A3: it is cut to
  // its column, 10,695.5, which rounds to 10,696.
  expect(await file.text("word/document.xml")).toContain(`<w:gridCol w:w="${fitted}"/>`);
});

test("a picture and a table that come into a text with columns fit into theirs", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  await sharp({ create: { width: 1200, height: 300, channels: 3, background: "red" } }).toFile(at("p.png"));
  const make = (text: string, ...args: string[]) => {
    writeFileSync(at("a.md"), text);
    return runCommand(makeWordDocument, { cwd, args: ["a.md", ...args] });
  };
  const [picture, cells] = ["![](p.png)", "| Pens | Ink |\n|---|---|\n| 1 | 2 |"];
  // The first document holds the same picture and table, laid out for two columns from the start.
  // They are the measure for those that are put in later.
  await make(`---\ntitle: Test\ncolumns: 2\n---\nOne?\n\n${picture}\n\n${cells}\n\nTwo?\n\nThree?`, "a.docx");
  await make(
    `---\ntitle: none\nafter: Two?\nbefore: Three?\n---\n${picture}\n\n${cells}`,
    ...["b.docx", "--template", "a.docx"],
  );
  const text = await (await OfficePackage.open(readFileSync(at("b.docx")), "b.docx")).text(
    "word/document.xml",
  );
  const pictures = Array.from(text.matchAll(/<wp:extent cx="(\d+)"/g), ([, width]) => Number(width) / UNITS);
  const columns = Array.from(text.matchAll(/<w:gridCol w:w="(\d+)"/g), ([, width]) => Number(width));
  // A precision of -1 lets the widths differ by less than 5 twips, which leaves room for rounding.
  expect(pictures[1]).toBeCloseTo(pictures[0] ?? 0, -1);
  // Also fails if the second table is missing or has another number of columns.
  expect(columns.slice(2)).toEqual(columns.slice(0, 2));
});

test.skipIf(lacksPrograms("soffice"))(
  "tables and pictures that a print would cut off at its edge are told (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const convert = async (width: number) => {
      writeFileSync(path.join(cwd, "a.docx"), await priceList(width));
      const args = ["a.docx", `${width}.pdf`];
      return JSON.parse((await runCommand(convertDocument, { cwd, args, env: process.env })).stdout);
    };
    expect(await convert(12_240)).not.toHaveProperty("offThePaper");
    // The text is 6950 wide here, so blocks of 10,800 run 3850 over, far beyond the margin of 720.
    // The narrow table is not told for itself: it only says where the picture stands, which has no
    // words of its own.
    expect(await convert(8390)).toMatchObject({
      offThePaper: {
        blocks: ["Pens | Pens", "[Picture], below: Pens | Pens"],
        note: expect.stringContaining("--paper A4"),
      },
    });
  },
);
