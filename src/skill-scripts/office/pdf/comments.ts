/* What somebody has written to a PDF for a click to open. No picture of a page shows it. */
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFHexString,
  PDFName,
  type PDFObject,
  PDFRef,
  PDFStream,
  PDFString,
} from "pdf-lib";
import { shortList } from "../short-list.ts";

const STILL_IN =
  "Whoever gets the file can read these comments, though no picture of its pages shows them. Unless that is surely wanted, make it again with --uncommented, or a copy by `edit_pdf.cjs unsigned FILE.pdf COPY.pdf --uncommented`, and tell the user.";

/** Their words stand on the page, or belong to a form, a link or another comment. */
const NO_COMMENTS = ["Widget", "Link", "FreeText", "Popup"];
/** Without its words it is still a part of the page, as a signature is. */
const DRAWN = ["Ink", "Line", "Square", "Circle", "Polygon", "PolyLine", "Stamp"];
const WRITTEN = ["Contents", "RC", "Subj", "T", "Popup"];

/** Takes the comments out where that is asked for, and tells of them in either case. */
export function settleComments(pdf: PDFDocument, isUncommented = false) {
  const comments = pdf.getPages().flatMap(({ node }, index) =>
    annotationsIn(node.Annots()).flatMap((one) => {
      const words = wordsOf(one);
      const author = textIn(one, "T");
      return words ? `page ${index + 1}${author && `, ${author}`}: ${words}` : [];
    }),
  );
  if (isUncommented) takeOut(pdf);
  if (!comments.length) return {};
  const listed = shortList(comments);
  return isUncommented
    ? { commentsTakenOut: listed }
    : { commentsInFile: { note: STILL_IN, comments: listed } };
}

const annotationsIn = (all: PDFArray | undefined): PDFDict[] =>
  (all?.asArray() ?? []).flatMap((_, index) => {
    const one = all?.lookup(index);
    return one instanceof PDFDict ? one : [];
  });

const kindOf = (annotation: PDFDict): string => {
  const kind = annotation.lookup(PDFName.of("Subtype"));
  return kind instanceof PDFName ? kind.decodeText() : "";
};

function textIn(entries: PDFDict, name: string): string {
  const text = entries.lookup(PDFName.of(name));
  return text instanceof PDFString || text instanceof PDFHexString ? text.decodeText().trim() : "";
}

function wordsOf(annotation: PDFDict): string {
  if (NO_COMMENTS.includes(kindOf(annotation))) return "";
  const file = annotation.lookup(PDFName.of("FS"));
  const attached = file instanceof PDFDict && `[attached file ${textIn(file, "UF") || textIn(file, "F")}]`;
  const words = textIn(annotation, "Contents") || textIn(annotation, "RC").replace(/<[^>]*>/g, "");
  return [attached, words].filter(Boolean).join(" ");
}

/** A mark on words goes with what was written to it, and so do the answers. */
function takeOut(pdf: PDFDocument): void {
  for (const { node } of pdf.getPages()) {
    const all = node.Annots();
    const annotations = annotationsIn(all);
    const questionOf = (one: PDFDict) => one.lookup(PDFName.of("IRT"));
    const withWords = annotations.filter(wordsOf);
    const commented = new Set<PDFObject | undefined>([...withWords, ...withWords.map(questionOf)]);
    commented.delete(undefined);
    const isGone = (one: PDFObject | undefined) => {
      if (!(one instanceof PDFDict)) return false;
      if (kindOf(one) === "Popup") return true;
      const isOfPage = [...NO_COMMENTS, ...DRAWN].includes(kindOf(one));
      return !isOfPage && (commented.has(one) || commented.has(questionOf(one)));
    };
    for (const one of annotations)
      if (DRAWN.includes(kindOf(one))) for (const name of WRITTEN) one.delete(PDFName.of(name));
    for (let index = (all?.size() ?? 0) - 1; index >= 0; index -= 1) {
      if (!isGone(all?.lookup(index))) continue;
      const reference = all?.get(index);
      all?.remove(index);
      // A file for screen readers names it elsewhere too.
      if (reference instanceof PDFRef) pdf.context.delete(reference);
    }
  }
  dropUnnamed(pdf);
}

/** What no other part names would stay in the file, such as the words of a comment that is gone. */
function dropUnnamed({ context }: PDFDocument): void {
  const named = new Set<PDFObject>();
  const open: (PDFObject | undefined)[] = [context.trailerInfo.Root, context.trailerInfo.Info];
  while (open.length) {
    const one = open.pop();
    if (one instanceof PDFRef && !named.has(one)) {
      named.add(one);
      open.push(context.lookup(one));
    } else if (one instanceof PDFStream) open.push(one.dict);
    else if (one instanceof PDFDict) for (const value of one.values()) open.push(value);
    else if (one instanceof PDFArray) for (const value of one.asArray()) open.push(value);
  }
  for (const [reference] of context.enumerateIndirectObjects())
    if (!named.has(reference)) context.delete(reference);
}
