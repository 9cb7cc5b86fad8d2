/* A novel or another book for print: black letters, and a left and a right page. Its usual settings stand with the manuscript's. */
import { Footer, type IParagraphOptions, type IStylesOptions, PageNumber, Paragraph, TextRun } from "docx";
import type { OfficePackage } from "../office-package.ts";
import type { Manuscript } from "../text/manuscript.ts";
import { INDENTED, twips } from "./styles.ts";

/** In points. The binding takes it from the inner margin, and the outer one gives it back. */
const BINDING = 12;

/** Of a right page, or of a left one where the text runs from the right. */
export function bookMargins(margin: number, direction: "ltr" | "rtl") {
  const [inner, outer] = [margin + twips(BINDING), margin - twips(BINDING)];
  return direction === "rtl" ? { left: outer, right: inner } : { left: inner, right: outer };
}

/** Over the usual styles. */
export function bookStyles(usual: IStylesOptions, { size, page }: Manuscript): IStylesOptions {
  const centred = (before: number, after: number, more: IParagraphOptions = {}): IParagraphOptions => ({
    ...more,
    alignment: "center",
    spacing: { before: twips(before), after: twips(after) },
  });
  const own: Readonly<Record<string, IParagraphOptions>> = {
    Subtitle: centred(0, 2 * size),
    Byline: centred(2 * size, 0),
    ContentsHeading: centred(0, 2 * size, { pageBreakBefore: true, keepNext: true }),
    [INDENTED]: {
      alignment: "both",
      indent: { firstLineChars: 200, firstLine: twips(2 * size) },
      spacing: { after: 0 },
    },
  };
  const headings = [1, 2, 3, 4, 5, 6].map((level) => [
    `heading${level}`,
    {
      ...usual.default?.[`heading${level}` as "heading1"],
      paragraph: centred(level > 1 ? size : 4 * size, level > 1 ? size : 3 * size, {
        keepNext: true,
        outlineLevel: level - 1,
        pageBreakBefore: level === 1,
      }),
    },
  ]);
  return {
    ...usual,
    default: {
      ...usual.default,
      title: { ...usual.default?.title, paragraph: centred(page.height / 5, 2 * size, { keepNext: true }) },
      ...Object.fromEntries(headings),
    },
    paragraphStyles: (usual.paragraphStyles ?? []).map((style) =>
      own[style.id] ? { ...style, paragraph: own[style.id] } : style,
    ),
  };
}

const footerWith = (...children: TextRun[]) =>
  new Footer({ children: [new Paragraph({ style: "Footer", alignment: "center", children })] });

/** The page with the title has no number. */
export const bookFooters = (): { default: Footer; first: Footer } => ({
  default: footerWith(new TextRun({ children: [PageNumber.CURRENT] })),
  first: footerWith(),
});

const END = '<w:r><w:fldChar w:fldCharType="end"/></w:r></w:p></w:sdtContent>';

/** What the library doesn't know. */
export async function finishBook(file: OfficePackage): Promise<void> {
  const [settings, text] = [await file.text("word/settings.xml"), await file.text("word/document.xml")];
  // Word wants it in this place.
  file.write("word/settings.xml", settings.replace("<w:defaultTabStop", "<w:mirrorMargins/>$&"));
  // Below a full page of contents, a line that only ends them would be a page of its own.
  file.write("word/document.xml", text.replace(`</w:p><w:p>${END}`, END));
  // Wider than the text, the last of them would stand on a page of their own.
  const styles = await file.text("word/styles.xml");
  file.write("word/styles.xml", styles.replace(/(w:styleId="TOC\d".*?<w:spacing w:after=")\d+/gs, "$10"));
}
