/* Word counts the pages of a new table of contents when it is told to. Programs that never do show what is saved there. */
import { DOMParser, type Element } from "@xmldom/xmldom";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { convertWithLibreOffice, DRAFT_LIMIT_MS, timeLimitMs } from "../libre-office.ts";
import { OfficePackage } from "../office-package.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { nearest, setText } from "../templates/paragraphs.ts";
import { bodyOf, MAIN } from "./blocks.ts";
import { fieldsIn } from "./fields.ts";

/** As LibreOffice counts them for these `lines`. Where it is missing or can't tell, they stay as they are. */
export async function savePages(file: OfficePackage, lines: readonly Element[]): Promise<void> {
  const given = new Set<Element | null>(lines);
  const pages = fieldsIn(await file.part(MAIN)).filter(
    ({ mark, instruction }) => /^\s*PAGEREF\s/.test(instruction) && given.has(nearest(mark, ["p"])),
  );
  if (!pages.length) return;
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
  const endsAt = Date.now() + Math.min(DRAFT_LIMIT_MS, timeLimitMs(process.env));
  const formats = { from: ".docx", to: ".pdf", endsAt };
  const printed = await convertWithLibreOffice(await draft.save(), formats, process.env)
    .then(textIn)
    .catch(() => "");
  for (const [, index, page = ""] of printed.matchAll(/§(\d+)=(\w+);/g))
    for (const [at, piece] of pages[Number(index)]?.pieces.entries() ?? []) setText(piece, at ? "" : page);
}

/** After a change of the text. Contents that Word is not told to renew keep the numbers that it has counted itself. */
export async function renewSavedPages(file: OfficePackage): Promise<void> {
  const contents = fieldsIn(await file.part(MAIN)).filter(
    ({ mark, instruction }) => /^\s*TOC\s/i.test(instruction) && mark.getAttribute("w:dirty") === "true",
  );
  const lines = contents.flatMap(({ pieces }) => pieces.flatMap((piece) => nearest(piece, ["p"]) ?? []));
  if (lines.length) await savePages(file, lines);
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
