/* A table of contents is of no use on paper where the pages don't show their numbers. */
import type { Document } from "@xmldom/xmldom";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, declareType, freeNumber, linksOf, targetOf } from "../package-links.ts";
import { MAIN } from "./blocks.ts";
import { styleNamed } from "./captions.ts";
import { fieldsIn } from "./fields.ts";

const FOOTER_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.footer+xml";
const LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

const NOW_NUMBERED =
  "The page numbers that the table of contents names were printed on no page, and stand at the foot now. Tell the user.";
const NOT_NUMBERED =
  "The table of contents names pages, and none shows its number. Put Word's field PAGE into the footer beside its own words, or tell the user.";

/** Where the foot of the pages is empty. Answers what there is to tell, and null where pages have numbers. */
export async function numberPages(file: OfficePackage): Promise<string | null> {
  const text = await file.part(MAIN);
  const links = elementsIn(await linksOf(file, MAIN), "Relationship");
  const partsOf = (kind: "header" | "footer") =>
    Promise.all(
      elementsIn(text, `${kind}Reference`).flatMap((reference) => {
        const link = links.find((one) => one.getAttribute("Id") === reference.getAttribute("r:id"));
        return link ? file.part(targetOf(MAIN, link)) : [];
      }),
    );
  const [headers, footers] = [await partsOf("header"), await partsOf("footer")];
  const hasNumber = (part: Document) =>
    fieldsIn(part).some(({ instruction }) => /^\s*PAGE\b/i.test(instruction));
  if ([...headers, ...footers].some(hasNumber)) return null;
  const [section] = elementsIn(text, "sectPr");
  const isFilled = (part: Document) =>
    part.documentElement?.textContent?.trim() ||
    ["drawing", "pict"].some((name) => elementsIn(part, name).length);
  if (!section || footers.some(isFilled)) return NOT_NUMBERED;
  const name = `footer${freeNumber(file, "word/footer")}.xml`;
  const style = await styleNamed(file, "footer");
  file.write(
    `word/${name}`,
    [
      `<w:ftr xmlns:w="${text.documentElement?.namespaceURI}"><w:p><w:pPr>`,
      style ? `<w:pStyle w:val="${escapeXml(style)}"/>` : "",
      '<w:ind w:firstLineChars="0" w:firstLine="0"/><w:jc w:val="center"/></w:pPr>',
      '<w:fldSimple w:instr=" PAGE "><w:r><w:t>1</w:t></w:r></w:fldSimple></w:p></w:ftr>',
    ].join(""),
  );
  await declareType(file, `word/${name}`, FOOTER_TYPE);
  const id = await addLink(file, MAIN, { type: `${LINKS}/footer`, target: name });
  // Sections without a footer of their own have that of the one before.
  remove(...elementsIn(text, "footerReference"));
  for (const pages of ["even", "default"]) {
    const reference = elementLike(section, "footerReference");
    reference.setAttributeNS(section.namespaceURI, "w:type", pages);
    reference.setAttributeNS(LINKS, "r:id", id);
    section.insertBefore(reference, section.firstChild);
  }
  return NOW_NUMBERED;
}
