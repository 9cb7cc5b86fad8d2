import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument, PDFName, PDFRawStream } from "pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { editPdf } from "./edit-pdf.ts";
import { openPdf } from "./shown-pages.ts";

/** Each quarter has another colour, so that a turned or mirrored one shows. */
const QUARTERS =
  '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><rect width="300" height="200" fill="#ddd"/><path fill="#c22" d="M0 0h150v100H0"/><path fill="#2a4" d="M150 0h150v100H150"/><path fill="#24c" d="M0 100h150v100H0"/></svg>';
const photo = () => sharp(Buffer.from(QUARTERS)).flatten();

function desk(files: Readonly<Record<string, Buffer>>) {
  const cwd = scratchFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  const edit = async (args: string) =>
    JSON.parse((await runCommand(editPdf, { cwd, args: args.split(" ") })).stdout);
  return { edit, read: (name: string) => readFileSync(path.join(cwd, name)) };
}

/** In the middle of each quarter of the page. */
async function coloursOn(pdf: Buffer): Promise<number[][]> {
  const { document, paint } = await openPdf(pdf);
  const { context, width, height } = await paint(await document.getPage(1), 1);
  const colours = [0.3, 0.7].flatMap((down) =>
    [0.3, 0.7].map((across) => [
      ...context.getImageData(Math.round(across * width), Math.round(down * height), 1, 1).data.slice(0, 3),
    ]),
  );
  await document.destroy();
  return colours;
}

async function picturesIn(pdf: Buffer) {
  const { context } = await PDFDocument.load(pdf);
  return context.enumerateIndirectObjects().flatMap(([, one]) => {
    const space = one instanceof PDFRawStream && one.dict.get(PDFName.of("ColorSpace"));
    return space ? { space: String(space), contents: one.contents } : [];
  });
}

const SAME = 12;
const areAlike = (some: readonly number[][], others: readonly number[][]) =>
  some.flat().every((value, index) => Math.abs(value - (others.flat()[index] ?? 0)) <= SAME);

test("a photo stands in a PDF upright and in its colours, however the camera was held", async () => {
  for (const orientation of [1, 2, 3, 4, 5, 6, 7, 8]) {
    const taken = await photo().withMetadata({ orientation }).jpeg({ quality: 95 }).toBuffer();
    const upright = await sharp(taken).rotate().png().toBuffer();
    const { edit, read } = desk({ "taken.jpg": taken, "upright.png": upright });
    await edit("merge taken.jpg a.pdf");
    await edit("merge upright.png b.pdf");
    const [shown, wanted] = [await coloursOn(read("a.pdf")), await coloursOn(read("b.pdf"))];
    expect({ orientation, shown: areAlike(shown, wanted) || shown }).toEqual({ orientation, shown: true });
  }
});

test("a picture for a printer keeps its inks and pixels, and where it can't, that is told", async () => {
  const size = { width: 3000, height: 2000 };
  const forPrint = await photo().resize(size).toColourspace("cmyk").jpeg({ quality: 95 }).toBuffer();
  const place = Buffer.from("Taken at home");
  const note = Buffer.concat([Buffer.from([0xff, 0xe1, 0, place.length + 2]), place]);
  const withNote = Buffer.concat([
    forPrint.subarray(0, 2),
    note,
    forPrint.subarray(2),
    Buffer.from("A film"),
  ]);
  const { edit, read } = desk({
    "card.jpg": withNote,
    "cut.jpg": forPrint.subarray(0, -2000),
    "plain.png": await photo().png().toBuffer(),
    "stamps.json": Buffer.from(JSON.stringify([{ image: "card.jpg" }])),
  });
  const told = await edit("merge card.jpg a.pdf --paper 106x154");
  expect(told).toMatchObject({ ok: true, pages: 1 });
  expect(told).not.toHaveProperty("picturesChanged");
  const made = read("a.pdf");
  const [picture] = await picturesIn(made);
  expect(picture?.space).toBe("/DeviceCMYK");
  expect(Buffer.compare(Buffer.from(picture?.contents ?? []), forPrint)).toBe(0);
  const strongest = (await coloursOn(made)).map((colour) => colour.indexOf(Math.max(...colour)));
  expect(strongest.slice(0, 3)).toEqual([0, 1, 2]);

  await edit("merge plain.png b.pdf");
  expect(await edit("stamp b.pdf stamps.json c.pdf")).toMatchObject({
    picturesChanged: ["card.jpg: colours of a screen (RGB), of those for a printer (CMYK)"],
  });
  expect(await edit("merge cut.jpg d.pdf")).toMatchObject({ ok: false, error: "WRONG_FORMAT" });
});

test("a photo with more colours than the usual ones brings the profile that tells them", async () => {
  const wide = await photo().withIccProfile("p3").jpeg().toBuffer();
  const { edit, read } = desk({ "wide.jpg": wide });
  await edit("merge wide.jpg a.pdf");
  const [picture] = await picturesIn(read("a.pdf"));
  expect(picture?.space).toContain("/ICCBased");
});
