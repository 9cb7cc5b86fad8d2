/* The library that copies pages leaves their bookmarks behind. */
import { type PDFDict, type PDFDocument, PDFHexString, PDFName, PDFNull, type PDFRef } from "pdf-lib";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { openPdf } from "./shown-pages.ts";

export interface Bookmark {
  readonly title: string;
  /** From 0. */
  readonly page: number;
  /** In points from the foot of the page. Null for the whole page. */
  readonly top: number | null;
  readonly inner: readonly Bookmark[];
}

type Outline = Awaited<ReturnType<PDFDocumentProxy["getOutline"]>>;

/** Those that lead to one of the pages, which stand behind `offset` others by then. */
export async function bookmarksOf(
  source: PDFDocument,
  content: Buffer,
  pages: readonly number[],
  offset = 0,
): Promise<Bookmark[]> {
  // Spares opening the file a second time, with the other library.
  if (!source.catalog.has(PDFName.of("Outlines"))) return [];
  const { document } = await openPdf(content);
  const read = async (outline: Outline): Promise<Bookmark[]> => {
    const found: Bookmark[] = [];
    for (const { title, dest, items } of outline ?? []) {
      // A string is the name of a destination, which has to be looked up. Otherwise the place
      // itself is given, or null.
      const place = typeof dest === "string" ? await document.getDestination(dest) : dest;
      const [target, kind, , height] = place ?? [];
      const index =
        typeof target === "number" ? target : target && (await document.getPageIndex(target).catch(() => -1));
      // Read before it is known whether the entry stays, since one that is dropped hands these up
      // in its place.
      const inner = await read(items);
      // The position among the taken pages, not the old number: with pages 4 and 5 behind 10
      // others, a bookmark to 5 leads to 1 + 10 = 11.
      const page = pages.indexOf(index ?? -1);
      const top = kind?.name === "XYZ" && typeof height === "number" ? height : null;
      // A chapter may begin before the pages that are taken.
      if (page >= 0) found.push({ title, page: page + offset, top, inner });
      else found.push(...inner);
    }
    return found;
  };
  try {
    return await read(await document.getOutline());
  } finally {
    await document.destroy();
  }
}

export function writeBookmarks(pdf: PDFDocument, bookmarks: readonly Bookmark[]): void {
  if (!bookmarks.length) return;
  const { context } = pdf;
  const addAll = (parent: PDFDict, parentRef: PDFRef, all: readonly Bookmark[]): void => {
    // All references are made first, because an entry points to the next one before that exists.
    const refs = all.map(() => context.nextRef());
    all.forEach(({ title, page, top, inner }, index) => {
      const target = pdf.getPage(page).ref;
      // Null for the left edge and the zoom leaves both as the reader has them.
      const place = top === null ? [target, "Fit"] : [target, "XYZ", PDFNull, top, PDFNull];
      const entry = context.obj({ Title: PDFHexString.fromText(title), Parent: parentRef, Dest: place });
      for (const [name, ref] of [
        ["Prev", refs[index - 1]],
        ["Next", refs[index + 1]],
      ] as const)
        if (ref) entry.set(PDFName.of(name), ref);
      const own = refs[index] as PDFRef;
      context.assign(own, entry);
      if (inner.length) addAll(entry, own, inner);
    });
    // There is a first and a last one, as no empty list gets this far.
    parent.set(PDFName.of("First"), refs[0] as PDFRef);
    parent.set(PDFName.of("Last"), refs.at(-1) as PDFRef);
    // Below 0 they are folded.
    parent.set(PDFName.of("Count"), context.obj(parentRef === root ? all.length : -all.length));
  };
  // Has to stand before the first call of `addAll`, which compares with it to tell the top level
  // from the inner ones.
  const root = context.nextRef();
  const outline = context.obj({ Type: "Outlines" });
  context.assign(root, outline);
  addAll(outline, root, bookmarks);
  pdf.catalog.set(PDFName.of("Outlines"), root);
}
