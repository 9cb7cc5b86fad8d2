/* A table of contents is of no use on paper where the pages don't show their numbers. */
import type { Document, Element } from "@xmldom/xmldom";
import { escapeXml } from "../../../shared/xml-text/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, declareType, freeNumber, linksOf, targetOf } from "../package-links.ts";
import { bodyOf, childOf, childrenOf, MAIN } from "./blocks.ts";
import { styleNamed } from "./captions.ts";
import { fieldsIn } from "./fields.ts";
import { beginsPage } from "./running-heads.ts";
import { settingOf } from "./turned-pages.ts";

const FOOTER_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.footer+xml";
const LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

const NOW_NUMBERED =
  "The page numbers that the table of contents names were printed on no page, and stand at the foot now. Tell the user.";
const NOT_NUMBERED =
  "The table of contents names pages, and none shows its number. Put Word's field PAGE into the footer beside its own words, or tell the user.";
const NOT_WANTED =
  "The table of contents names pages, and none shows its number, since the head says `footer: none`. Without that line, they stand at the foot of all pages but a cover.";

/**
 * The number field must begin the instruction: "PAGE \* MERGEFORMAT" counts, while "PAGEREF" and
 * "NUMPAGES" do not.
 */
const hasNumber = (part: Document) =>
  fieldsIn(part).some(({ instruction }) => /^\s*PAGE\b/i.test(instruction));

/**
 * Follows the `r:id` of each reference through the relationships of the main part. A reference
 * whose id has none there is left out, so the answer can be shorter than `references`.
 */
async function partsNamedBy(file: OfficePackage, references: readonly Element[]): Promise<Document[]> {
  const links = elementsIn(await linksOf(file, MAIN), "Relationship");
  return Promise.all(
    references.flatMap((reference) => {
      const link = links.find((one) => one.getAttribute("Id") === reference.getAttribute("r:id"));
      return link ? file.part(targetOf(MAIN, link)) : [];
    }),
  );
}

/** Where their foot is empty, unless that is wanted. Answers what there is to tell, and null where pages have numbers. */
export async function numberPages(file: OfficePackage, areUnwanted = false): Promise<string | null> {
  const text = await file.part(MAIN);
  const [headers, footers] = [
    await partsNamedBy(file, elementsIn(text, "headerReference")),
    await partsNamedBy(file, elementsIn(text, "footerReference")),
  ];
  // One number in any header or footer is enough, even if other sections show none.
  if ([...headers, ...footers].some(hasNumber)) return null;
  // Stands before the first write, so a file that wants no footer stays as it was.
  if (areUnwanted) return NOT_WANTED;
  const [section] = elementsIn(text, "sectPr");
  // A footer of blank paragraphs counts as empty. Pictures have no text, so they are looked for by
  // their elements.
  const isFilled = (part: Document) =>
    part.documentElement?.textContent?.trim() ||
    ["drawing", "pict"].some((name) => elementsIn(part, name).length);
  // One filled footer in any section is enough to leave all as they are, since the references to
  // them would be removed below.
  if (!section || footers.some(isFilled)) return NOT_NUMBERED;
  const name = `footer${freeNumber(file, "word/footer")}.xml`;
  const style = await styleNamed(file, "footer");
  // The "1" only holds the place until Word works out the field. Both indents are set to zero
  // because one that a style gives in characters would prevail over `firstLine` and push the
  // number off centre.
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
  // Both kinds name the same part, so facing pages are numbered too where the document tells even
  // pages from odd. Each goes in at the front, because references must come before the other
  // settings of a section.
  for (const pages of ["even", "default"]) {
    const reference = elementLike(section, "footerReference");
    reference.setAttributeNS(section.namespaceURI, "w:type", pages);
    reference.setAttributeNS(LINKS, "r:id", id);
    section.insertBefore(reference, section.firstChild);
  }
  // Only now, since it looks for a number in the parts that the sections refer to.
  await leaveCoverBare(file);
  return NOW_NUMBERED;
}

const isReference = ({ localName }: Element) => /^(?:header|footer)Reference$/.test(localName ?? "");

/** A first page that ends before the table of contents shows no number. Its header or footer without one stays. */
export async function leaveCoverBare(file: OfficePackage): Promise<void> {
  const text = await file.part(MAIN);
  const [section] = elementsIn(text, "sectPr");
  const references = elementsIn(text, "sectPr").flatMap(childrenOf).filter(isReference);
  const shown = await partsNamedBy(file, references);
  // A section that has `titlePg` already treats its first page in its own way, and is left so.
  if (!section || childOf(section, "titlePg") || !shown.some(hasNumber) || !(await hasCover(file))) return;
  // The filtered list is a copy, so the clones put in below are not visited in turn.
  for (const reference of childrenOf(section).filter(isReference)) {
    const type = reference.getAttribute("w:type");
    // Word keeps those of a first page that had its own once.
    if (type === "first") remove(reference);
    // Without a reference of type "first", the first page shows nothing in that place, which is
    // what is wanted for a part with the number.
    if (type !== "default" || (await partsNamedBy(file, [reference])).some(hasNumber)) continue;
    // The clone keeps the `r:id`, so the cover shares the part with the later pages and no new one
    // is written.
    const own = reference.cloneNode(true) as Element;
    own.setAttribute("w:type", "first");
    section.insertBefore(own, reference);
  }
  // Word heeds references of type "first" only in a section with this setting.
  settingOf(section, "titlePg");
}

async function hasCover(file: OfficePackage): Promise<boolean> {
  const text = await file.part(MAIN);
  const blocks = childrenOf(bodyOf(text));
  const field = fieldsIn(text).find(({ instruction }) => /^\s*TOC\s/i.test(instruction));
  // The block that holds the field at any depth, or -1 without such a field. Then, as with
  // contents in the very first block, the slice below is empty and there is no cover.
  const contents = blocks.findIndex((block) => field && elementsIn(block, "*").includes(field.mark));
  const beginsOne = await beginsPage(file);
  const endsPage = (block: Element) =>
    elementsIn(block, "br").some((one) => one.getAttribute("w:type") === "page");
  // With the contents in block 2, blocks 0 and 1 are tried, each with the one after it. So a page
  // that the contents themselves begin counts as well.
  return blocks
    .slice(0, Math.max(0, contents))
    .some((block, index) => endsPage(block) || beginsOne(blocks[index + 1], block));
}
