import { copyFileSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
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
  expect(await extractFileText(photo)).toMatchObject({
    ok: true,
    text: expect.stringContaining("Please water the plants"),
  });
  vi.stubEnv("TOVIX_EXTRACT_SCRIPT", extractorScriptPath());
  const args = ["merge", photo, "photo.pdf"];
  const { stdout } = await runCommand(editPdf, { args, cwd: folder });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, pages: 1 });
});

test("a photographed page stands upright among others, though the phone didn't know how it was held", async () => {
  dataFolderForTest();
  const folder = folderForTest();
  const lines = Array.from(
    { length: 8 },
    (_, index) =>
      `<text x="80" y="${200 + 90 * index}">${index + 1}. The tenant pays the rent in time</text>`,
  );
  const page = `<svg width="900" height="1200" font-size="36" font-family="DejaVu Sans"><rect width="900" height="1200" fill="#ddd"/>${lines.join("")}</svg>`;
  for (const turn of [0, 90, 180])
    writeFileSync(
      path.join(folder, `${turn}.jpg`),
      await sharp(await sharp(Buffer.from(page)).png().toBuffer())
        .rotate(turn)
        .jpeg()
        .toBuffer(),
    );
  const [upright = "", onItsHead = ""] = [0, 180].map((turn) => path.join(folder, `${turn}.jpg`));
  expect(await findTurnedPictures([upright, onItsHead])).toEqual([onItsHead]);
  const args = ["merge", "0.jpg", "90.jpg", "180.jpg", "all.pdf"];
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: extractorScriptPath() };
  const { stdout } = await runCommand(editPdf, { args, cwd: folder, env });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true, turnedUpright: ["90.jpg", "180.jpg"] });
  const pages = (await PDFDocument.load(readFileSync(path.join(folder, "all.pdf")))).getPages();
  expect(pages.map((one) => one.getRotation().angle)).toEqual([0, 270, 180]);
});
