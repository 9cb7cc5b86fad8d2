/* Word shows a table of contents with the page numbers that are saved in it, until somebody renews it. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { pagesOfPlaces } from "../pdf/shown-pages.ts";
import { shortList } from "../short-list.ts";
import { nearest, textOfParagraph } from "../templates/paragraphs.ts";
import { fieldsIn, textOfField } from "./fields.ts";

const TO_RENEW =
  'The file\'s table of contents has old page numbers, and the pictures show new ones. Make the file anew with make_docx.cjs, or set w:dirty="true" on the first w:fldChar of its TOC field in word/document.xml, and tell the user to agree when Word offers to renew it.';

/** `pdf` is a print of the file that knows its places. */
export async function oldPageNumbers(file: OfficePackage, pdf: Buffer) {
  const text = await file.part("word/document.xml");
  // Where pages have numbers of their own, how many stand before them tells nothing.
  const isCountedAnew = elementsIn(text, "pgNumType").some((one) =>
    ["w:start", "w:fmt"].some((setting) => one.getAttribute(setting)),
  );
  const fields = isCountedAnew ? [] : fieldsIn(text);
  const isRenewedByWord = fields.some(({ mark }) =>
    /^(?:1|true|on)$/.test(mark.getAttribute("w:dirty") ?? ""),
  );
  const places = fields.flatMap((field) => {
    const [, place] = /^\s*PAGEREF\s+_(\w+)/.exec(field.instruction) ?? [];
    return place && !isRenewedByWord ? { ...field, place } : [];
  });
  if (!places.length) return {};
  const pages = [...(await pagesOfPlaces(pdf))];
  const old = places.flatMap((field) => {
    // LibreOffice writes the underscore as a number.
    const page = pages.find(([one]) => one.endsWith(field.place))?.[1];
    const number = textOfField(field).trim();
    const isOld = page !== undefined && number !== String(page + 1);
    const line = nearest(field.mark, ["p"]);
    return isOld && line
      ? `${textOfParagraph(line).slice(0, -number.length).trim()}: ${number} → ${page + 1}`
      : [];
  });
  return old.length > 0 && { oldPageNumbers: { note: TO_RENEW, lines: shortList(old) } };
}
