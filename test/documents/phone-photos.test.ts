import { copyFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../src/main/config/data-folder-fixture.ts";
import { extractorScriptPath } from "../../src/main/config/index.ts";
import { extractFileText, jpegOfPhonePhoto } from "../../src/main/documents/index.ts";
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
