/*
 * Follows a picture kept inside a cell all the way into a PDF. ExcelJS makes a plain workbook,
 * cell B2 is swapped for what WPS or Excel would store there, and the parts that go with it are
 * written in by hand. The convert command then runs on the saved file, and the text and images of
 * its PDF are counted. Without soffice the cases are skipped.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import sharp from "sharp";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { OfficePackage } from "../office-package.ts";
import { addLink } from "../package-links.ts";
import { pagesOf } from "../pdf/page-ends.ts";

const LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const NAME = "ID_00A7C5E1F0B94D2C8E6A1B3C5D7E9F00";
const IN_WPS = `<c r="B2" t="str"><f>_xlfn.DISPIMG("${NAME}",1)</f><v>=DISPIMG("${NAME}",1)</v></c>`;
/**
 * The number leads through PARTS: `vm` 1 is the first `rc`, its 0 the first `rvb`, that one's 0
 * the first `rv`, and the second value there, 0, the first `rel`.
 */
const IN_EXCEL = '<c r="B2" t="e" vm="1"><v>#VALUE!</v></c>';

/** What each program stores beside the sheet. */
const PARTS = {
  "xl/cellimages.xml": `<etc:cellImages xmlns:etc="etc" xmlns:xdr="xdr" xmlns:a="a" xmlns:r="${LINKS}"><etc:cellImage><xdr:pic><xdr:nvPicPr><xdr:cNvPr id="2" name="${NAME}"/></xdr:nvPicPr><xdr:blipFill><a:blip r:embed="rId1"/></xdr:blipFill></xdr:pic></etc:cellImage></etc:cellImages>`,
  "xl/richData/richValueRel.xml": `<richValueRels xmlns:r="${LINKS}"><rel r:id="rId1"/></richValueRels>`,
  "xl/richData/rdrichvaluestructure.xml":
    '<rvStructures><s t="_localImage"><k n="CalcOrigin" t="i"/><k n="_rvRel:LocalImageIdentifier" t="i"/></s></rvStructures>',
  "xl/richData/rdrichvalue.xml": '<rvData><rv s="0"><v>5</v><v>0</v></rv></rvData>',
  "xl/metadata.xml":
    '<metadata xmlns:x="x"><futureMetadata><bk><x:rvb i="0"/></bk></futureMetadata><valueMetadata><bk><rc t="1" v="0"/></bk></valueMetadata></metadata>',
};

test.skipIf(lacksPrograms("soffice")).each([
  { program: "WPS", cell: IN_WPS, part: "xl/cellimages.xml" },
  { program: "Excel", cell: IN_EXCEL, part: "xl/richData/richValueRel.xml" },
])("a PDF shows the picture that $program keeps in a cell (needs LibreOffice)", async ({ cell, part }) => {
  const cwd = scratchFolder();
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("List");
  sheet.addRow(["Name", "Photo"]);
  // The text "here" makes ExcelJS write a cell B2 at all, which the replacement below needs.
  sheet.addRow(["Ann", "here"]).height = 60;
  const made = await OfficePackage.open(new Uint8Array(await workbook.xlsx.writeBuffer()), "a.xlsx");
  const name = "xl/worksheets/sheet1.xml";
  made.write(name, (await made.text(name)).replace(/<c r="B2".*?<\/c>/, cell));
  const photo = sharp({ create: { width: 30, height: 40, channels: 3, background: "red" } });
  made.write("xl/media/photo.png", await photo.png().toBuffer());
  for (const [other, text] of Object.entries(PARTS)) made.write(other, text);
  // Both cases get all parts, but only the one under test gets a link. It has to receive the id
  // rId1, which PARTS already names.
  await addLink(made, part, { type: `${LINKS}/image`, target: "/xl/media/photo.png" });
  writeFileSync(path.join(cwd, "a.xlsx"), await made.save());

  const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.xlsx", "a.pdf"], env: process.env });
  expect(JSON.parse(stdout)).toMatchObject({ ok: true });
  expect(JSON.parse(stdout)).not.toHaveProperty("rowsLeftOut");
  const pdf = readFileSync(path.join(cwd, "a.pdf"));
  // Neither "here" nor the error or formula of B2 may be printed.
  expect((await pagesOf(pdf)).map(({ text }) => text.trim().replace(/\s+/g, " "))).toEqual([
    "Name Photo Ann",
  ]);
  expect(pdf.toString("latin1").match(/\/Subtype ?\/Image/g)).toHaveLength(1);
});
