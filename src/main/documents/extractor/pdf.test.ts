import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { readPdf } from "./pdf.ts";

vi.mock("./layout-engine.ts", () => ({ convertWithLayoutEngine: async () => null }));

const folder = folderForFile();

/** What each glyph stands for. L, H and T are lam-alef: plain, with a hamza, and as some writers turn it round. */
const GLYPHS = { a: "ا", l: "ل", s: "س", m: "م", e: "ع", d: "د", L: "لا", H: "لأ", T: "ال" };

/** Each cell names its glyphs from left to right. */
async function read(rows: readonly (readonly string[])[]): Promise<string> {
  const hex = (text: string) => Buffer.from(text, "utf16le").swap16().toString("hex");
  const pairs = Object.entries(GLYPHS).map(([code, text]) => `<${hex(code).slice(2)}> <${hex(text)}>`);
  const cells = rows.flatMap((cellsOfRow, row) =>
    cellsOfRow.map((cell, column) => `BT /F 12 Tf ${72 + 120 * column} ${700 - 20 * row} Td (${cell}) Tj ET`),
  );
  const stream = (text: string) => `<< /Length ${text.length} >> stream\n${text}\nendstream`;
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R /Resources << /Font << /F 5 0 R >> >> >>",
    stream(cells.join("\n")),
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /ToUnicode 6 0 R >>",
    stream(
      `1 begincodespacerange <00> <ff> endcodespacerange ${pairs.length} beginbfchar ${pairs.join(" ")} endbfchar`,
    ),
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join("");
  writeFileSync(path.join(folder, "a.pdf"), `%PDF-1.4\n${body}trailer << /Root 1 0 R >>\n%%EOF`);
  return (await readPdf(path.join(folder, "a.pdf"))).text;
}

test("lam-alef keeps its order, and so does the article", async () => {
  expect((await read([["mLsla L"], ["lmHa 12 la"], ["mTs"]])).split("\n")).toEqual([
    "لا السلام",
    "ال 12 الأمل",
    "سلام",
  ]);
});

test.each([
  ["Arabic from the right", ["ddela", "msLa"], "| الاسم | العدد |", "| 2 | 1 |"],
  ["another script from the left", ["NO", "SUM"], "| NO | SUM |", "| 1 | 2 |"],
])("a table reads in %s", async (_, head, ...lines) => {
  const text = await read([head, ["1", "2"], ["3", "4"]]);
  expect(text.split("\n")).toEqual(expect.arrayContaining(lines));
});
