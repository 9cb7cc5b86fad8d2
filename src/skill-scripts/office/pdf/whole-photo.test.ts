/*
 * Tests what becomes of photos when the PDF commands merge, stamp or blacken them: their
 * direction, colours, inks, pixels and the notes of the camera. The tests put their input into a
 * scratch folder through desk and run the commands there. What was made is then judged by the
 * command's JSON, by colours painted at four points of the first page, or by the streams in the
 * PDF. Where painted colours are compared, the wanted ones mostly come from a second PDF made by
 * the same commands, so that no colour value has to be fixed here.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { deflateSync } from "node:zlib";
import { decodePDFRawStream, PDFDocument, PDFName, PDFRawStream } from "pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { renderDocument } from "../render-document.ts";
import { editPdf } from "./edit-pdf.ts";
import { openPdf } from "./shown-pages.ts";

/** Each quarter has another colour, so that a turned or mirrored one shows. */
const QUARTERS =
  '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><rect width="300" height="200" fill="#ddd"/><path fill="#c22" d="M0 0h150v100H0"/><path fill="#2a4" d="M150 0h150v100H150"/><path fill="#24c" d="M0 100h150v100H0"/></svg>';
/**
 * Gives a new pipeline at each call, so a test can add its own steps. The lower right quarter has
 * no path and stays grey.
 */
const photo = () => sharp(Buffer.from(QUARTERS)).flatten();

function desk(files: Readonly<Record<string, Buffer>>) {
  const cwd = scratchFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(cwd, name), content);
  // Arguments are split at spaces, so no file name in a test may contain one. Output that isn't
  // JSON makes the test fail here.
  const run = async (command: Command, args: string) =>
    JSON.parse((await runCommand(command, { cwd, args: args.split(" ") })).stdout);
  const edit = (args: string) => run(editPdf, args);
  const draw = (args: string) => run(renderDocument, args);
  return { edit, draw, read: (name: string) => readFileSync(path.join(cwd, name)) };
}

/** In the middle of each quarter of the page. */
async function coloursOn(pdf: Buffer): Promise<number[][]> {
  const { document, paint } = await openPdf(pdf);
  const { context, width, height } = await paint(await document.getPage(1), 1);
  // The order is top left, top right, bottom left, bottom right, and the tests pick quarters by
  // it.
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
  // A stream counts as a picture if it names a colour space. Its contents are the stored bytes
  // with their filters still on, so comparing them also shows whether a picture was packed anew.
  return context.enumerateIndirectObjects().flatMap(([, one]) => {
    const space = one instanceof PDFRawStream && one.dict.get(PDFName.of("ColorSpace"));
    return space ? { space: String(space), contents: one.contents } : [];
  });
}

/** As they are written, each with one number for an ink. */
async function coloursOfWords(pdf: Buffer): Promise<string[]> {
  const { context } = await PDFDocument.load(pdf);
  const drawn = context
    .enumerateIndirectObjects()
    .flatMap(([, one]) =>
      one instanceof PDFRawStream && !one.dict.has(PDFName.of("ColorSpace"))
        ? Buffer.from(decodePDFRawStream(one).decode()).toString("latin1")
        : [],
    );
  // Finds the numbers before each scn operator. Repeated colours are dropped, and the rest stay in
  // the order of their first use.
  const colours = drawn.join("\n").matchAll(/([\d. ]+) scn/g);
  return [...new Set(Array.from(colours, ([, colour = ""]) => colour.trim()))];
}

/**
 * Of 255, for each of red, green and blue, since JPEG doesn't give back quite the same values.
 */
const SAME = 12;
const areAlike = (some: readonly number[][], others: readonly number[][]) =>
  some.flat().every((value, index) => Math.abs(value - (others.flat()[index] ?? 0)) <= SAME);

test("a photo stands in a PDF upright and in its colours, however the camera was held", async () => {
  for (const orientation of [1, 2, 3, 4, 5, 6, 7, 8]) {
    // Only the tag is written, and the pixels stay as they were drawn. In the next line rotate()
    // without an angle turns them by that tag, which makes the picture to compare with.
    const taken = await photo().withMetadata({ orientation }).jpeg({ quality: 95 }).toBuffer();
    const upright = await sharp(taken).rotate().png().toBuffer();
    const { edit, read } = desk({ "taken.jpg": taken, "upright.png": upright });
    await edit("merge taken.jpg a.pdf");
    await edit("merge upright.png b.pdf");
    const [shown, wanted] = [await coloursOn(read("a.pdf")), await coloursOn(read("b.pdf"))];
    // If the colours differ, the measured ones take the place of true, so the failure shows them
    // together with the orientation.
    expect({ orientation, shown: areAlike(shown, wanted) || shown }).toEqual({ orientation, shown: true });
  }
});

test("a wide photo fills the page on which a box is measured, and which is blackened", async () => {
  const { edit, read, draw } = desk({ "taken.jpg": await photo().jpeg({ quality: 95 }).toBuffer() });
  const { images } = await draw("taken.jpg");
  const { width, height } = await sharp(images[0]).metadata();
  // From pixels of the drawn page to the units of the box, then half of each side: 900 pixels
  // become 300. The box thus covers the point at 30% of both sides and spares those at 70%.
  const [across, down] = [width, height].map((pixels) => Math.round(pixels / 1.5 / 2));
  await edit(`blacken taken.jpg a.pdf --box 1,0,0,${across},${down}`);
  await edit("merge taken.jpg b.pdf");
  const [covered, ...others] = await coloursOn(read("a.pdf"));
  const [, ...wanted] = await coloursOn(read("b.pdf"));
  expect({ covered, others: areAlike(others, wanted) || others }).toEqual({
    covered: [0, 0, 0],
    others: true,
  });
});

test("a picture for a printer keeps its inks and pixels, and where it can't, that is told", async () => {
  const size = { width: 3000, height: 2000 };
  const forPrint = await photo().resize(size).toColourspace("cmyk").jpeg({ quality: 95 }).toBuffer();
  const place = Buffer.from("Taken at home");
  // A JPEG segment with the APP1 marker. Its length counts its own two bytes, so the 13 letters
  // and spaces give 15.
  const note = Buffer.concat([Buffer.from([0xff, 0xe1, 0, place.length + 2]), place]);
  // The note goes right behind the two bytes that start a JPEG, and more text follows its end.
  // Neither may reach the PDF, whose picture is compared with forPrint below.
  const withNote = Buffer.concat([
    forPrint.subarray(0, 2),
    note,
    forPrint.subarray(2),
    Buffer.from("A film"),
  ]);
  const { edit, read } = desk({
    "card.jpg": withNote,
    "cut.jpg": forPrint.subarray(0, -2000),
    "card.tif": await sharp(forPrint).resize(300).toColourspace("cmyk").tiff().toBuffer(),
    "stamps.json": Buffer.from(
      JSON.stringify([
        { image: "card.jpg", width: 153 },
        { text: "Ann Lee", color: [0, 100, 100, 0], x: 10, y: 10 },
        { text: "{page}", x: -10, y: -10 },
      ]),
    ),
    "lost.json": Buffer.from(
      JSON.stringify([{ image: "card.tif" }, { text: "سلام", color: [0, 0, 0, 100] }]),
    ),
  });
  const told = await edit("merge card.jpg a.pdf --paper 54x90");
  expect(told).toMatchObject({ ok: true, pages: 1 });
  expect(told).not.toHaveProperty("picturesChanged");
  const made = read("a.pdf");
  const [picture] = await picturesIn(made);
  expect(picture?.space).toBe("/DeviceCMYK");
  expect(Buffer.compare(Buffer.from(picture?.contents ?? []), forPrint)).toBe(0);
  // The red, green and blue quarters must have their strongest value at 0, 1 and 2. Inks read the
  // wrong way round would show the opposite colours and fail. The fourth quarter is grey and has
  // no strongest one, so it is cut off.
  const strongest = (await coloursOn(made)).map((colour) => colour.indexOf(Math.max(...colour)));
  expect(strongest.slice(0, 3)).toEqual([0, 1, 2]);

  expect(await edit("stamp a.pdf stamps.json b.pdf")).not.toHaveProperty("picturesChanged");
  const stamped = read("b.pdf");
  expect((await picturesIn(stamped)).map(({ space }) => space)).toEqual(["/DeviceCMYK", "/DeviceCMYK"]);
  // Percentages become parts of one, so [0, 100, 100, 0] is written as 0 1 1 0. The page number
  // names no colour and comes out in black ink alone.
  expect(await coloursOfWords(stamped)).toEqual(["0 1 1 0", "0 0 0 1"]);
  expect(await coloursOn(stamped)).toEqual(await coloursOn(made));
  const lost = "colours of a screen (RGB), of those for a printer (CMYK)";
  // A TIFF and Arabic text are the cases here that can't keep their inks. The order in which they
  // are told doesn't matter.
  expect(await edit("stamp a.pdf lost.json c.pdf")).toMatchObject({
    picturesChanged: expect.arrayContaining([`card.tif: ${lost}`, `سلام: ${lost}`]),
  });
  // This file lacks its last 2000 bytes and must be refused instead of giving a page with half a
  // photo.
  expect(await edit("merge cut.jpg d.pdf")).toMatchObject({ ok: false, error: "WRONG_FORMAT" });
});

test("a PDF that is changed or added to loses what cameras have noted in its photos, and no pixel", async () => {
  const taken = photo().withExif({ IFD3: { GPSLatitude: "52/1 30/1 0/1" } });
  // Both have the same pixels and settings and differ just in the EXIF data, so the photo without
  // its notes must equal bare byte for byte.
  const [jpeg, bare] = [await taken.jpeg().toBuffer(), await photo().jpeg().toBuffer()];
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  const notes = context.register(context.flateStream('<a exif:GPSLatitude="52,30N"/>'));
  // As some programs write them.
  const packed = context.flateStream(jpeg, {
    ...{ Type: "XObject", Subtype: "Image", Width: 300, Height: 200, BitsPerComponent: 8 },
    ...{ ColorSpace: "DeviceRGB", Metadata: notes },
  });
  // Set afterwards because flateStream enters its own single filter. Readers undo the filters in
  // this order: first the Flate packing, then the JPEG.
  packed.dict.set(PDFName.of("Filter"), context.obj(["FlateDecode", "DCTDecode"]));
  // The photo is merely listed in the page's resources and nothing draws it, so picturesIn has to
  // find it among the objects.
  pdf.addPage().node.newXObject("Photo", context.register(packed));
  const { edit, read } = desk({
    "a.pdf": Buffer.from(await pdf.save()),
    "stamps.json": Buffer.from('[{ "text": "Exhibit 1" }]'),
  });
  await edit("merge a.pdf a.pdf b.pdf");
  await edit("stamp a.pdf stamps.json c.pdf");
  for (const [name, count] of [
    ["b.pdf", 2],
    ["c.pdf", 1],
  ] as const) {
    const pictures = await picturesIn(read(name));
    // Equal bytes show that the EXIF data and the outer Flate packing are both gone and that the
    // JPEG was not encoded again.
    expect(pictures.map(({ contents }) => Buffer.compare(contents, bare))).toEqual(Array(count).fill(0));
  }
});

test("a damaged photo that can't be unpacked stays in a PDF, without what was noted beside it", async () => {
  const pdf = await PDFDocument.create();
  const { context } = pdf;
  // Cut off after 900 bytes, so that inflating it runs out of data.
  const half = deflateSync(await photo().jpeg().toBuffer()).subarray(0, 900);
  const cut = context.stream(half, {
    ...{ Type: "XObject", Subtype: "Image", Width: 300, Height: 200, BitsPerComponent: 8 },
    ...{ ColorSpace: "DeviceRGB", Filter: ["FlateDecode", "DCTDecode"] },
    Metadata: context.register(context.stream('<a exif:GPSLatitude="52,30N"/>')),
  });
  pdf.addPage().node.newXObject("Photo", context.register(cut));
  const stamps = Buffer.from('[{ "text": "Exhibit 1" }]');
  const { edit, read } = desk({ "a.pdf": Buffer.from(await pdf.save()), "stamps.json": stamps });
  await edit("stamp a.pdf stamps.json b.pdf");
  const made = read("b.pdf");
  expect((await picturesIn(made)).map(({ contents }) => Buffer.compare(contents, half))).toEqual([0]);
  // The metadata stream was stored without packing, so its text could be found in the file's bytes
  // if it had been carried over.
  expect(made.includes("GPSLatitude")).toBe(false);
});

test("a picture page for a printer, or a coarse one, tells how it prints", async () => {
  // Taken through clone() for each file, since a colour space set on the shared pipeline would
  // carry over to the next.
  const drawn = photo().resize(900, 600);
  const { edit } = desk({
    "inks.jpg": await drawn.clone().toColourspace("cmyk").jpeg().toBuffer(),
    "grey.jpg": await drawn.clone().toColourspace("b-w").jpeg().toBuffer(),
    "screen.png": await drawn.clone().png().toBuffer(),
    "fine.png": await drawn.clone().resize(3600).png().toBuffer(),
  });
  const told = async (args: string) => (await edit(args)).picturePages;
  // 900 pixels on 90 mm, whichever side is named first.
  const onCard = ["inks.jpg: 254 dpi, CMYK", "grey.jpg: 254 dpi, grey", "screen.png: 254 dpi, RGB"];
  for (const paper of ["60x90", "90x60"])
    expect(await told(`merge inks.jpg grey.jpg screen.png card.pdf --paper ${paper}`)).toEqual(onCard);
  // On the long side of A4, 297 mm, 900 pixels give 77 dpi and 3600 give about 308. The fine RGB
  // picture is not told, while the card above tells its pictures at 254.
  expect(await told("merge fine.png screen.png a4.pdf")).toEqual(["screen.png: 77 dpi, RGB"]);
});

test("a photo with more colours than the usual ones brings the profile that tells them", async () => {
  const wide = await photo().withIccProfile("p3").jpeg().toBuffer();
  const { edit, read } = desk({ "wide.jpg": wide });
  await edit("merge wide.jpg a.pdf");
  const [picture] = await picturesIn(read("a.pdf"));
  // The colour space is an array that points to the profile by an object number, so just the name
  // in it is checked.
  expect(picture?.space).toContain("/ICCBased");
});
