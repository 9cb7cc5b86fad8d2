/*
 * Follows photos and scans through attaching, text extraction, PDF editing and the making of a
 * Word document, and checks that turned pages come out upright. Each test fills a folder of its
 * own, with a stored photo or with a letter that photographLetter draws and turns, then runs the
 * functions and scripts on it and judges their JSON and the files they wrote. TOVIX_EXTRACT_SCRIPT
 * has to be set before a script runs, either stubbed for the process or handed over in env.
 */
import { copyFileSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { PDFDocument } from "pdf-lib";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../src/main/config/data-folder-fixture.ts";
import { extractorScriptPath } from "../../src/main/config/index.ts";
import { extractFileText, findTurnedPictures, jpegOfPhonePhoto } from "../../src/main/documents/index.ts";
import { FileStagingManager, getDimensions } from "../../src/main/files/index.ts";
import { folderForTest } from "../../src/shared/testing/folders.ts";
import { runCommand } from "../../src/skill-scripts/base/testing/index.ts";
import { editPdf } from "../../src/skill-scripts/office/pdf/edit-pdf.ts";
import { makeWordDocument } from "../../src/skill-scripts/office/word/make-document.ts";

test("a photo as phones store it is attached as one that everybody can see, and its text is read where it lies", async () => {
  dataFolderForTest();
  const folder = folderForTest();
  const photo = path.join(folder, "IMG_0412.HEIC");
  copyFileSync(path.join(import.meta.dirname, "phone-photo.heic"), photo);
  const staged = await new FileStagingManager(path.join(folder, "staging"), jpegOfPhonePhoto).stageFromPath(
    photo,
  );
  expect(staged).toMatchObject({ name: "IMG_0412.jpg", type: "jpg", isImage: true });
  expect(await getDimensions(staged.path)).toEqual({ width: 640, height: 160 });
  // Reads the HEIC itself, not the staged JPEG, so extraction has to cope with the phone's format
  // without attaching first.
  expect(await extractFileText(photo)).toMatchObject({
    ok: true,
    text: expect.stringContaining("Please water the plants"),
  });
  vi.stubEnv("TOVIX_EXTRACT_SCRIPT", extractorScriptPath());
  const args = ["merge", photo, "photo.pdf"];
  const { stdout } = await runCommand(editPdf, { args, cwd: folder });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, pages: 1 });
});

/** A letter of eight lines in the folder, as a photo for each of the turns. */
async function photographLetter(folder: string, turns: readonly number[]): Promise<void> {
  // Each of the eight lines holds "tenant" once, which is the count that the blackening test
  // expects. The baselines run from 200 to 830 on a page 1200 high.
  const lines = Array.from(
    { length: 8 },
    (_, index) =>
      `<text x="80" y="${200 + 90 * index}">${index + 1}. The tenant pays the rent in time</text>`,
  );
  const page = `<svg width="900" height="1200" font-size="36" font-family="DejaVu Sans"><rect width="900" height="1200" fill="#ddd"/>${lines.join("")}</svg>`;
  const drawn = await sharp(Buffer.from(page)).png().toBuffer();
  // sharp turns the pixels clockwise, so 90.jpg is 1200 wide and 900 high, and nothing but the
  // picture itself tells how the page was held.
  for (const turn of turns)
    await sharp(drawn)
      .rotate(turn)
      .jpeg()
      .toFile(path.join(folder, `${turn}.jpg`));
}

test("a photographed page stands upright among others, though the phone didn't know how it was held", async () => {
  dataFolderForTest();
  const folder = folderForTest();
  await photographLetter(folder, [0, 90, 180]);
  const [upright = "", onItsHead = ""] = [0, 180].map((turn) => path.join(folder, `${turn}.jpg`));
  // Both pictures are 900 by 1200, so their shape can't give the turn away; only the writing can.
  expect(await findTurnedPictures([upright, onItsHead])).toEqual([onItsHead]);
  const args = ["merge", "0.jpg", "90.jpg", "180.jpg", "all.pdf"];
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: extractorScriptPath() };
  const { stdout } = await runCommand(editPdf, { args, cwd: folder, env });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, turnedUpright: ["90.jpg", "180.jpg"] });
  const pages = (await PDFDocument.load(readFileSync(path.join(folder, "all.pdf")))).getPages();
  // A PDF page's angle counts clockwise like the turn of the photo, so the two add up to a full
  // circle: 90 + 270 and 180 + 180.
  expect(pages.map((one) => one.getRotation().angle)).toEqual([0, 270, 180]);
});

test("a letter that was scanned on its side can be searched, loses its names, and stands upright in what is made of it", async () => {
  dataFolderForTest();
  const folder = folderForTest();
  await photographLetter(folder, [90]);
  const photo = readFileSync(path.join(folder, "90.jpg"));
  const scan = await PDFDocument.create();
  // 800 by 600 keeps the 4 to 3 of the turned photo. The page holds a picture and no text, so
  // words found later must have been recognised.
  scan.addPage([800, 600]).drawImage(await scan.embedJpg(photo), { width: 800, height: 600 });
  writeFileSync(path.join(folder, "scan.pdf"), await scan.save());
  writeFileSync(path.join(folder, "letter.md"), "Found today:\n\n![The letter](90.jpg)");
  vi.stubEnv("TOVIX_EXTRACT_SCRIPT", extractorScriptPath());
  const run = async (program: typeof editPdf, ...args: string[]) =>
    JSON.parse((await runCommand(program, { args, cwd: folder, env: process.env })).stdout);
  const turnOfPage = async (name: string) =>
    (await PDFDocument.load(readFileSync(path.join(folder, name)))).getPage(0).getRotation().angle;

  expect(await run(editPdf, "merge", "scan.pdf", "90.jpg", "all.pdf")).toMatchObject({
    turnedUpright: ["90.jpg", "scan.pdf, page 1"],
  });
  expect(await run(editPdf, "searchable", "scan.pdf", "found.pdf")).toMatchObject({
    ...{ ok: true, turnedUpright: [1] },
  });
  expect(await run(editPdf, "pages", "scan.pdf", "1", "taken.pdf")).toMatchObject({
    turnedUpright: ["page 1"],
  });
  expect(await Promise.all(["all.pdf", "found.pdf", "taken.pdf"].map(turnOfPage))).toEqual([270, 270, 270]);
  expect(await extractFileText(path.join(folder, "found.pdf"))).toMatchObject({
    text: expect.stringContaining("tenant pays the rent"),
  });

  const black = await run(editPdf, "blacken", "90.jpg", "tenant", "black.pdf");
  expect(black).toMatchObject({ blackened: { tenant: 8 }, turnedUpright: { pages: [1] } });
  // The result names its file under output or unfinishedCopy, and the test takes whichever is
  // there.
  const [page] = (await PDFDocument.load(readFileSync(black.output ?? black.unfinishedCopy))).getPages();
  // getHeight and getWidth leave the page's rotation out of account, so the page itself must be
  // tall here, unlike the ones above that carry an angle of 270.
  expect(page?.getHeight()).toBeGreaterThan(page?.getWidth() ?? 0);
  // It was measured on the page as it lay.
  expect(
    await run(editPdf, "blacken", "scan.pdf", "tenant", "boxed.pdf", "--box", "1,10,10,50,50"),
  ).toMatchObject({ error: "BOX_ON_TURNED_PAGE", pages: [1] });

  expect(await run(makeWordDocument, "letter.md", "letter.docx")).toMatchObject({
    picturesChanged: [expect.stringMatching(/^90\.jpg: turned/)],
  });
  const word = await JSZip.loadAsync(readFileSync(path.join(folder, "letter.docx")));
  const [, width, height] =
    /<wp:extent cx="(\d+)" cy="(\d+)"/.exec((await word.file("word/document.xml")?.async("text")) ?? "") ??
    [];
  // An upright picture gives 1200 / 900, about 1.33; one still on its side would give 0.75. When
  // the pattern finds nothing, both values are undefined and NaN fails the check.
  expect(Number(height) / Number(width)).toBeCloseTo(4 / 3, 1);
});
