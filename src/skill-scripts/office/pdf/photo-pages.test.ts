/*
 * Checks that a scan of several pages reaches each output whole, or that its maker is told where
 * only the first page is used. Each test writes its input into a scratch folder through desk, runs
 * commands there and matches their JSON answers. For the PDFs, blackParts paints each page and
 * boils it down to a short string, which shows size and direction without comparing pixels.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { scanOf } from "../../../shared/testing/scans.ts";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { renderDocument } from "../render-document.ts";
import { makePresentation } from "../slides/make-presentation.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { editPdf } from "./edit-pdf.ts";
import { openPdf } from "./shown-pages.ts";

/** A coarse fax, its small copy, a wide page, and one that was scanned on its side. */
const SCAN = scanOf([
  { width: 1600, height: 1100, across: 204, down: 98 },
  { width: 160, height: 110, isSmallCopy: true },
  { width: 1600, height: 1200 },
  { width: 1600, height: 1200, orientation: 6 },
]);

function desk(files: Readonly<Record<string, string | Buffer>>) {
  const cwd = scratchFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  // Refusals are read from stdout as JSON too, so a test matches an error in the same way as a
  // success.
  const run = async (command: Command, ...args: string[]) =>
    JSON.parse((await runCommand(command, { cwd, args, env: process.env })).stdout);
  return { run, read: (name: string) => readFileSync(path.join(cwd, name)) };
}

/** Of each page: how wide its black part is by its height, to one digit, and the side on which it lies. */
async function blackParts(pdf: Buffer): Promise<string[]> {
  const { document, paint } = await openPdf(pdf);
  const parts: string[] = [];
  for (let number = 1; number <= document.numPages; number += 1) {
    const { context, width, height } = await paint(await document.getPage(number), 1);
    const isBlack = (x: number, y: number) =>
      (context.getImageData(Math.floor(x), Math.floor(y), 1, 1).data[0] ?? 255) < 128;
    const [columns, rows] = [width, height].map((side) =>
      Array.from({ length: Math.floor(side) }, (_, at) => at),
    );
    // One black pixel is enough for a column to count. Testing every ninth row saves reads and
    // can't miss a black part that is nine pixels high.
    const across = (columns ?? []).filter((x) => (rows ?? []).some((y) => y % 9 === 0 && isBlack(x, y)));
    const down = (rows ?? []).filter((y) => (columns ?? []).some((x) => x % 9 === 0 && isBlack(x, y)));
    // A part that ends before 0.6 of the width lies on the left. Only if it reaches further is its
    // lower end looked at.
    const side = (across.at(-1) ?? 0) < 0.6 * width ? "left" : (down.at(-1) ?? 0) < 0.6 * height ? "top" : "";
    parts.push(`${side} ${(across.length / down.length).toFixed(1)}`);
  }
  await document.destroy();
  return parts;
}

test("a scan or fax keeps all its pages in what is made of it, each with its own size and direction", async () => {
  const { run, read } = desk({ "fax.tif": SCAN });
  // Four pictures give three pages, as the small copy is none. Half the fax is 800 / 204 = 3.9
  // inches wide and 1100 / 98 = 11.2 high, so 0.3, where bare pixels would give 0.7. The last,
  // turned by its orientation, has its black half on top: 1200 / 800 = 1.5.
  const pages = ["left 0.3", "left 0.7", "top 1.5"];
  for (const [command, args] of [
    [editPdf, ["merge", "fax.tif", "merged.pdf"]],
    [convertDocument, ["fax.tif", "converted.pdf"]],
    [editPdf, ["blacken", "fax.tif", "blackened.pdf", "--box", "3,1,1,5,5"]],
  ] as const) {
    expect(await run(command, ...args)).toMatchObject({ ok: true });
    const output = args.find((one) => one.endsWith(".pdf")) ?? "";
    // The name is compared along with the pages so that a failure tells which output it was.
    expect({ output, pages: await blackParts(read(output)) }).toEqual({ output, pages });
  }
  expect(await run(renderDocument, "fax.tif")).toMatchObject({ pages: 3 });
  // Half a paper may not be taken for all of it, wherever the file ends.
  const whole = scanOf([
    { width: 800, height: 600 },
    { width: 800, height: 600 },
  ]);
  for (const length of [900, whole.length / 2 + 100, whole.length - 100]) {
    const cut = desk({ "cut.tif": whole.subarray(0, length) });
    expect(await cut.run(editPdf, "merge", "cut.tif", "a.pdf")).toMatchObject({ error: "DAMAGED" });
  }
});

test("where one picture is shown, its maker is told that the scan has more pages", async () => {
  const { run } = desk({
    "fax.tif": SCAN,
    "letter.md": "The fax:\n\n![](fax.tif)",
    "deck.json": JSON.stringify({ title: "Fax", slides: [{ title: "The fax", image: "fax.tif" }] }),
    "stamps.json": '[{ "image": "fax.tif" }]',
  });
  // toMatchObject wants arrays of equal length, so there must be exactly one message.
  const told = { picturesChanged: [expect.stringContaining("fax.tif: only the first of its 3 pages")] };
  // The stamp command below needs this PDF to be there.
  await run(editPdf, "merge", "fax.tif", "pages.pdf");
  for (const [command, args] of [
    [makeWordDocument, ["letter.md", "letter.docx"]],
    [makePresentation, ["deck.json", "deck.pptx"]],
    [editPdf, ["stamp", "pages.pdf", "stamps.json", "stamped.pdf"]],
  ] as const)
    expect(await run(command, ...args)).toMatchObject(told);
});
