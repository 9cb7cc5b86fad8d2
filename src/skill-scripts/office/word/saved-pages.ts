/* Word counts the pages of a new table of contents when it is told to. Programs that never do show what is saved there. */
import { DOMParser, type Element } from "@xmldom/xmldom";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { convertWithLibreOffice } from "../libre-office.ts";
import { OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { nearest, setText } from "../templates/paragraphs.ts";
import { bodyOf, MAIN } from "./blocks.ts";
import { fieldsIn } from "./fields.ts";

/** As LibreOffice counts them for the new `lines`. Where it is missing or can't tell, they stay as they are. */
export async function savePages(file: OfficePackage, lines: readonly Element[]): Promise<void> {
  const isNew = new Set<Element | null>(lines);
  const pages = fieldsIn(await file.part(MAIN)).filter(
    ({ mark, instruction }) => /^\s*PAGEREF\s/.test(instruction) && isNew.has(nearest(mark, ["p"])),
  );
  const draft = await OfficePackage.open(await file.save({ isPacked: false }), "draft.docx");
  const document = await draft.part(MAIN);
  const mark = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`;
  // A place in the PDF would tell the sheet, and not the number on it, which may begin anew behind a title page.
  const listed = pages.map(
    ({ instruction }, index) =>
      `<w:r><w:t>§${index}=</w:t></w:r>${mark("begin")}<w:r><w:instrText>${escapeXml(instruction)}</w:instrText></w:r>${mark("separate")}<w:r><w:t>1</w:t></w:r>${mark("end")}<w:r><w:t xml:space="preserve">; </w:t></w:r>`,
  );
  const xml = `<w:p xmlns:w="${document.documentElement?.namespaceURI}">${listed.join("")}</w:p>`;
  const list = new DOMParser().parseFromString(xml, "text/xml").documentElement as Element;
  const body = bodyOf(document);
  const { lastChild } = body;
  body.insertBefore(document.importNode(list, true), lastChild?.localName === "sectPr" ? lastChild : null);
  const printed = await convertWithLibreOffice(await draft.save(), { from: ".docx", to: ".pdf" }, process.env)
    .then(textIn)
    .catch(() => "");
  for (const [, index, page = ""] of printed.matchAll(/§(\d+)=(\w+);/g)) {
    const [piece] = pages[Number(index)]?.pieces ?? [];
    if (piece) setText(piece, page);
  }
}

async function textIn(pdf: Buffer): Promise<string> {
  const { document } = await openPdf(pdf);
  let text = "";
  for (let number = 1; number <= document.numPages; number += 1) {
    const { items } = await (await document.getPage(number)).getTextContent();
    for (const item of items) if ("str" in item) text += item.str.replace(/\s/g, "");
  }
  await document.destroy();
  return text;
}
