/*
 * Builds small documents in memory with names planted where programs note them, runs the real
 * commands on them in a scratch folder and reads back what they wrote. Word files and workbooks go
 * through one helper that opens the result as a ZIP; the scan and the PDF are neither, so their
 * tests run the command themselves. The tests look both ways: the planted names must be gone, and
 * the content that belongs to the work must still be there.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  CommentRangeEnd,
  CommentRangeStart,
  CommentReference,
  Document,
  ImageRun,
  InsertedTextRun,
  Packer,
  Paragraph,
  TextRun,
} from "docx";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { PDFDocument, PDFName, PDFString } from "pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { editPdf } from "./pdf/edit-pdf.ts";
import { replaceText } from "./templates/replace-text.ts";

/**
 * Two scripts, so that taking names out cannot depend on Latin letters. The patterns in the tests
 * spell out pieces of both, so a change here needs one there too.
 */
const [NAME, ARABIC] = ["Farah Nasser", "فرح ناصر"];
const date = new Date().toISOString();

/**
 * Only for formats that are ZIP packages, as the result is opened with JSZip. The output keeps the
 * extension of `name`, which the command asks for.
 */
async function unsigned(name: string, content: Uint8Array) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, name), content);
  const { stdout } = await runCommand(replaceText, { cwd, args: [name, `for-review-${name}`, "--unsigned"] });
  const made = await JSZip.loadAsync(readFileSync(path.join(cwd, `for-review-${name}`)));
  const parts = await Promise.all(
    made.file(/./).map(async (part) => [part.name, await part.async("string")] as const),
  );
  // `parts` has every part decoded as text, which is enough to search for names. Bytes of
  // pictures, films or packed files have to come from `made`.
  return { told: JSON.parse(stdout), made, parts: new Map(parts) };
}

test("an unsigned Word file names nobody who wrote, changed, commented or saved it, and its list of sources stays", async () => {
  // Its id 0 ties it to the range and the reference in the paragraph below.
  const comment = { id: 0, author: ARABIC, initials: "فن", children: [new Paragraph("Too long?")] };
  const children = [
    new Paragraph({
      children: [
        new CommentRangeStart(0),
        new TextRun("Lakes get warmer. "),
        new CommentRangeEnd(0),
        new TextRun({ children: [new CommentReference(0)] }),
        new InsertedTextRun({ id: 1, author: NAME, date, text: "So do rivers." }),
      ],
    }),
    new Paragraph("Nasser, F. (2024). Warm lakes."),
  ];
  const manuscript = new Document({
    ...{ title: "Warm lakes", creator: NAME, lastModifiedBy: ARABIC },
    ...{ comments: { children: [comment] }, sections: [{ children }] },
  });
  const file = await JSZip.loadAsync(await Packer.toBuffer(manuscript));
  const template = 'Type="http://x/attachedTemplate" Target="file:///C:\\Users\\Farah%20Nasser\\a.dotm"';
  file.file(
    "word/_rels/settings.xml.rels",
    `<Relationships><Relationship Id="r" ${template}/></Relationships>`,
  );
  const { told, parts } = await unsigned("a.docx", await file.generateAsync({ type: "uint8array" }));
  expect(told).toMatchObject({ ok: true, properties: { title: "Warm lakes" } });
  // Each is noted twice, once as a maker and once as an author, but is told once. Makers come
  // first, in the order creator, then last editor.
  expect(told.namesTakenOut).toEqual([NAME, ARABIC]);
  expect(JSON.stringify(told.stillIn)).toContain("[Nasser], F.");
  const text = parts.get("word/document.xml") ?? "";
  // One pattern for all three, so it also checks their order: the insertion is still tracked under
  // the neutral author, then come its words, then the source.
  expect(text).toMatch(/<w:ins [^>]*w:author="Author".*So do rivers\..*Nasser, F\. \(2024\)/s);
  expect(parts.get("word/comments.xml")).toContain("Too long?");
  // A string pattern replaces only the first match, so the same words in a second place would
  // still fail the next check.
  const others = [...parts.values()].join("\n").replace("Nasser, F. (2024)", "");
  expect(others).not.toMatch(/Nasser|Farah|ناصر|فن/);
});

/** A part of a film: its length, its name and what it holds. */
function box(name: string, ...content: readonly (Buffer | string)[]): Buffer {
  const inside = Buffer.concat(content.map((one) => Buffer.from(one)));
  const head = Buffer.alloc(8);
  // The length counts its own eight bytes of head: a box with "x" in it says 9.
  head.writeUInt32BE(inside.length + 8);
  // In latin1 the sign \xa9 takes one byte. In UTF-8 it would take two, and the name would no
  // longer fit its four.
  head.write(name, 4, "latin1");
  return Buffer.concat([head, inside]);
}

test("what is packed in an unsigned file names nobody either, and the agent reads what its readers can open", async () => {
  const halves = { create: { width: 80, height: 40, channels: 3, background: "green" } } as const;
  const red = { create: { width: 40, height: 40, channels: 3, background: "red" } } as const;
  const photo = await sharp(halves)
    .composite([{ input: await sharp(red).png().toBuffer(), left: 40, top: 0 }])
    .withExif({ IFD0: { Artist: NAME }, IFD3: { GPSLatitude: "52/1 30/1 0/1" } })
    .withMetadata({ orientation: 3 })
    .jpeg()
    .toBuffer();
  const picture = new ImageRun({ type: "jpg", data: photo, transformation: { width: 8, height: 8 } });
  const letter = new Document({ sections: [{ children: [new Paragraph({ children: [picture] })] }] });
  const book = new ExcelJS.Workbook();
  Object.assign(book, { creator: "Ines Moll", lastModifiedBy: "Ines Moll" });
  book.addWorksheet("Raw").addRow(["Measured by I. Moll, Lake Institute"]);
  // The place is 18 characters long, which is the 0x12 before it.
  const film = box("moov", box("udta", box("\xa9xyz", "\0\x12\0\0+64.2231+011.4172/")), box("trak", "x"));
  const file = await JSZip.loadAsync(await Packer.toBuffer(letter));
  const text = (await file.file("word/document.xml")?.async("string")) ?? "";
  // Without this, a `replace` that finds nothing would leave the picture uncropped without a word.
  expect(text).toContain("<a:srcRect/>");
  // In thousandths of a percent: 50000 hides the right half, so 40 of the 80 pixels in width stay.
  file.file("word/document.xml", text.replace("<a:srcRect/>", '<a:srcRect r="50000"/>'));
  file.file("word/embeddings/Sheet1.xlsx", (await book.xlsx.writeBuffer()) as ArrayBuffer);
  // It neither starts like a ZIP nor can be read as a photo or film, so it is kept as it is and
  // reported in `notLookedInto`.
  file.file("word/embeddings/oleObject1.bin", "\xd0\xcf\x11\xe0");
  file.file("word/media/film.mp4", Buffer.concat([box("ftyp", "isom"), film]));
  // The links part is enough without its chart, since links are shortened in each `.rels` part by
  // itself.
  const links = "word/charts/_rels/chart1.xml.rels";
  const link = 'Id="r" Type="http://x/oleObject" Target="file:///C:\\Users\\Farah%20Nasser\\flux.xlsx"';
  file.file(links, `<Relationships><Relationship ${link} TargetMode="External"/></Relationships>`);
  const { told, made, parts } = await unsigned("a.docx", await file.generateAsync({ type: "uint8array" }));
  const within = "word/embeddings/Sheet1.xlsx";
  // Other makers may be listed too, in any order. The text within must match exactly: a title of
  // the workbook would stand before it, parted by " | ".
  expect(told).toMatchObject({
    namesTakenOut: expect.arrayContaining([NAME, "Ines Moll"]),
    stillIn: { [within]: [expect.stringContaining("[Moll]")] },
    textsWithin: { [within]: "Measured by I. Moll, Lake Institute" },
    notLookedInto: ["word/embeddings/oleObject1.bin"],
  });
  expect(parts.get(links)).toContain('Target="flux.xlsx"');
  const [media = ""] = [...parts.keys()].filter((name) => name.endsWith(".jpg"));
  const bare = (await made.file(media)?.async("nodebuffer")) ?? Buffer.alloc(0);
  const { width, height, orientation } = await sharp(bare).metadata();
  // Its other half was cropped away.
  expect({ width, height, orientation }).toEqual({ width: 40, height: 40, orientation: 3 });
  // The workbook is compressed inside the outer package, so a search of the outer parts would miss
  // a name in it.
  const inside = await JSZip.loadAsync((await made.file(within)?.async("nodebuffer")) ?? "");
  const about = await inside.file("docProps/core.xml")?.async("string");
  const cleared = await made.file("word/media/film.mp4")?.async("nodebuffer");
  // The 12 are the `ftyp` box, 8 of head and 4 of content. The length must not change, because a
  // film's tables point to its frames by their offset in the file.
  expect(cleared?.length).toBe(film.length + 12);
  expect([...parts.values(), about, cleared?.toString("latin1")].join("\n")).not.toMatch(/Farah|Ines|64\.2/);
});

// By default sharp reads only the first page, so simply writing the picture anew would lose the
// second.
test("an unsigned scan of several pages keeps all of them", async () => {
  const pages = ["red", "blue"].map((background) => ({
    create: { width: 20, height: 30, channels: 3 as const, background },
  }));
  const sides = await Promise.all(pages.map((page) => sharp(page).png().toBuffer()));
  const xmp = `<x:xmpmeta xmlns:x="adobe:ns:meta/">${NAME}</x:xmpmeta>`;
  const scan = await sharp(sides, { join: { animated: true } })
    .withXmp(xmp)
    .tiff()
    .toBuffer();
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.tif"), scan);
  await runCommand(replaceText, { cwd, args: ["a.tif", "b.tif", "--unsigned"] });
  const bare = readFileSync(path.join(cwd, "b.tif"));
  // The source is counted as well, so that the test cannot pass on a scan that had one page from
  // the start.
  expect([(await sharp(scan).metadata()).pages, (await sharp(bare).metadata()).pages]).toEqual([2, 2]);
  expect(bare.includes(NAME)).toBe(false);
});

test("an unsigned workbook names neither its makers nor the folder that it was saved in", async () => {
  const book = new ExcelJS.Workbook();
  Object.assign(book, { creator: NAME, lastModifiedBy: NAME, company: "Nasser & Sons" });
  book.addWorksheet("Bid").getCell("A1").value = 1380;
  const file = await JSZip.loadAsync(await book.xlsx.writeBuffer());
  const workbook = (await file.file("xl/workbook.xml")?.async("string")) ?? "";
  const saved = '<x15ac:absPath xmlns:x15ac="http://x/ac" url="C:\\Users\\fnasser\\"/><sheets>';
  file.file("xl/workbook.xml", workbook.replace("<sheets>", saved));
  const { told, parts } = await unsigned("bid.xlsx", await file.generateAsync({ type: "uint8array" }));
  // The maker's name is in two elements and told once; the company comes after it because
  // `docProps/app.xml` is read after `docProps/core.xml`.
  expect(told.namesTakenOut).toEqual([NAME, "Nasser & Sons"]);
  // Ignores case, since the folder has the user's name in small letters.
  expect([...parts.values()].join("\n")).not.toMatch(/nasser/i);
  expect([...parts.values()].join("\n")).toContain("1380");
});

test("an unsigned PDF keeps its title, form and comments without a name", async () => {
  const pdf = await PDFDocument.create();
  const page = pdf.addPage();
  pdf.setTitle("Warm lakes");
  pdf.setAuthor(NAME);
  pdf.getForm().createTextField("answer").addToPage(page);
  // `T` is where a PDF's annotation names its author, while `Contents` has the words that must
  // stay.
  const note = { Type: "Annot", Subtype: "Text", Rect: [0, 0, 9, 9], Contents: PDFString.of("Too long?") };
  page.node.addAnnot(pdf.context.register(pdf.context.obj({ ...note, T: PDFString.of(NAME) })));
  pdf.catalog.set(PDFName.of("Metadata"), pdf.context.register(pdf.context.stream(`<dc:creator>${NAME}`)));
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.pdf"), await pdf.save());
  // `replaceText` refuses a PDF with `--unsigned` and points to this command.
  const { stdout } = await runCommand(editPdf, { cwd, args: ["unsigned", "a.pdf", "b.pdf"] });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, title: "Warm lakes", pages: 1 });
  // Otherwise pdf-lib would write its own entries into the document's properties while loading it.
  const made = await PDFDocument.load(readFileSync(path.join(cwd, "b.pdf")), { updateMetadata: false });
  // The author is asked for by its getter, since pdf-lib writes it as hexadecimal text, which the
  // search below would not recognise.
  expect([
    made.getAuthor(),
    made
      .getForm()
      .getFields()
      .map((one) => one.getName()),
  ]).toEqual([undefined, ["answer"]]);
  // Goes through the objects themselves, so a note or metadata that is merely unlinked but still
  // in the file would be found.
  const all = made.context
    .enumerateIndirectObjects()
    .map(([, one]) => one.toString())
    .join("\n");
  expect(all).toContain("Too long?");
  expect(all).not.toContain("Nasser");
});
