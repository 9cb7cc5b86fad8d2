import type { Document } from "@xmldom/xmldom";
import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import type { Painting } from "../pdf/shown-pages.ts";
import { MAIN } from "./clause-numbers.ts";

interface Picture extends Pick<Painting, "context"> {
  readonly width: number;
  readonly height: number;
  readonly scale: number;
}

/** Paper is drawn white. */
const INK = 250;
/** In points, on each side of its middle. */
const LINE_ROOM = 2;

/** In points from the left: where lines between columns stand, which say nothing of how far these are filled. */
function linesBetweenColumns(text: Document): number[] {
  return elementsIn(text, "sectPr").flatMap((section) => {
    const pointsOf = (name: string, key: string) =>
      Number(elementsIn(section, name)[0]?.getAttribute(`w:${key}`)) / 20;
    const [columns] = elementsIn(section, "cols");
    const count = Number(columns?.getAttribute("w:num"));
    if (!(count > 1) || !/^(?:1|true|on)$/.test(columns?.getAttribute("w:sep") ?? "")) return [];
    const [left, space] = [pointsOf("pgMar", "left"), pointsOf("cols", "space")];
    const step = (pointsOf("pgSz", "w") - left - pointsOf("pgMar", "right") + space) / count;
    return Array.from({ length: count - 1 }, (_, place) => left + (place + 1) * step - space / 2);
  });
}

/** How much of a page is in use between its margins, lines to write on too, but not the gap above its footnotes. */
export async function pageFilled(
  file: OfficePackage,
  page: PDFPageProxy,
  { context, width, height, scale }: Picture,
): Promise<string> {
  const text = await file.part(MAIN);
  const margins = elementsIn(text, "pgMar").at(-1);
  const [above = 0, below = 0] = ["w:top", "w:bottom"].map(
    (name) => Math.abs(Number(margins?.getAttribute(name))) / 20,
  );
  const { footer, notes } = await topsBelowText(page, height);
  const foot = Math.max(below, footer);
  const ofNotes = Math.max(0, notes - foot);
  const { data } = context.getImageData(
    0,
    Math.floor(above * scale),
    Math.floor(width * scale),
    Math.floor((height - foot - ofNotes - above) * scale),
  );
  const across = 4 * Math.floor(width * scale);
  const lines = linesBetweenColumns(text).map((line) => 4 * line * scale);
  const isOfLine = (place: number) =>
    lines.some((line) => Math.abs((place % across) - line) < 4 * LINE_ROOM * scale);
  const rows = (data.findLastIndex((value, place) => value < INK && !isOfLine(place)) + 1) / across;
  return `${Math.ceil((100 * (rows / scale + ofNotes)) / (height - above - below))}%`;
}

type Tree = Awaited<ReturnType<PDFPageProxy["getStructTree"]>>;

/** The marked contents of a page's notes. */
const notesIn = (tree: Tree, isNote = tree.role === "Note"): string[] =>
  tree.children.flatMap((one) =>
    "children" in one ? notesIn(one, isNote || one.role === "Note") : isNote ? one.id : [],
  );

/** In points from the foot of the page. Where the margin is small, the footer stands further up than that. */
async function topsBelowText(page: PDFPageProxy, height: number): Promise<{ footer: number; notes: number }> {
  const { items } = await page.getTextContent({ includeMarkedContent: true });
  const tree: Tree | null = await page.getStructTree();
  const ofNotes = new Set(tree && notesIn(tree));
  const kinds: ("text" | "note" | "besides")[] = [];
  const lines = items.flatMap((item) => {
    if ("str" in item) return { kind: kinds.at(-1) ?? "text", bottom: Number(item.transform[5]), ...item };
    // So a PDF marks what is no part of its text, such as footers and the numbers of its lines.
    const isBesides = kinds.at(-1) === "besides" || Reflect.get(item, "tag") === "Artifact";
    if (item.type === "endMarkedContent") kinds.pop();
    else kinds.push(isBesides ? "besides" : ofNotes.has(item.id) ? "note" : (kinds.at(-1) ?? "text"));
    return [];
  });
  const texts = lines.filter(({ kind, str }) => kind !== "besides" && str.trim());
  const endOfText = Math.min(height / 2, ...texts.map(({ bottom }) => bottom));
  const footer = lines.filter(({ kind, bottom }) => kind === "besides" && bottom < endOfText);
  // Many have a line drawn above them, as notes do.
  const topOf = (all: typeof lines) => Math.max(0, ...all.map((line) => line.bottom + 2 * line.height));
  return { footer: topOf(footer), notes: topOf(lines.filter(({ kind }) => kind === "note")) };
}
