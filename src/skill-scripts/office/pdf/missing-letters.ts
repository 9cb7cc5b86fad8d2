/* LibreOffice puts an empty box in the place of a letter that no font of the computer has, and says nothing. */
import {
  decodePDFRawStream,
  type PDFContext,
  PDFDict,
  PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
} from "pdf-lib";
import { isUnseen } from "../../../shared/pdf-glyphs/index.ts";
import { shortList } from "../short-list.ts";

const MAX_NAMED = 20;

/** What the agent must know of a PDF that LibreOffice has made. */
export async function lettersToCheck(pdf: Uint8Array): Promise<{ lettersToCheck?: string }> {
  return lettersMissing(await missingLetters(pdf));
}

export const lettersMissing = (missing: readonly string[]) => told(missing, "or write them otherwise");

/** The same of a given PDF that was drawn, and does not hold its fonts. */
export const signsToCheck = (missing: ReadonlySet<string>): { lettersToCheck?: string } =>
  told([...missing], "or ask for a copy of the PDF with its fonts embedded");

function told(missing: readonly string[], otherwise: string): { lettersToCheck?: string } {
  if (!missing.length) return {};
  const named = shortList(missing, MAX_NAMED).join(" ");
  return {
    lettersToCheck: `No font of this computer has ${named}: an empty box stands there instead. Tell the user, who can install a font that has them, ${otherwise}.`,
  };
}

async function missingLetters(pdf: Uint8Array): Promise<string[]> {
  const { context } = await PDFDocument.load(pdf, { updateMetadata: false });
  const boxes = new Map<PDFObject, Boxes>();
  for (const [reference, font] of context.enumerateIndirectObjects()) {
    const ofFont = font instanceof PDFDict ? boxesOf(context, font) : [];
    if (ofFont.length) boxes.set(reference, new Map(ofFont));
  }
  const missing = [...boxes.values()].flatMap((ofFont) => [...ofFont.values()]);
  if (missing.length) missing.push(...lettersOfSharedBoxes(context, boxes));
  const letters = missing.map((text) => Buffer.from(text, "hex").swap16().toString("utf16le"));
  return [...new Set(letters)].filter((text) => !isUnseen(text));
}

/** The first letter that each box of a font stands for, by the box's code. */
type Boxes = ReadonlyMap<string, string>;

const decoded = (stream: unknown) =>
  stream instanceof PDFRawStream ? Buffer.from(decodePDFRawStream(stream).decode()) : null;

function boxesOf(context: PDFContext, font: PDFDict): [code: string, text: string][] {
  const streamIn = (dictionary: PDFDict, name: string) =>
    decoded(context.lookup(dictionary.get(PDFName.of(name))));
  const description = context.lookup(font.get(PDFName.of("FontDescriptor")));
  const texts = streamIn(font, "ToUnicode")?.toString("latin1");
  if (!(description instanceof PDFDict) || !texts) return [];
  const outlines = streamIn(description, "FontFile2");
  const names = streamIn(description, "FontFile")?.toString("latin1");
  const isBox = outlines ? boxesIn(outlines) : (code: number) => names?.includes(`dup ${code} /.notdef`);
  return [...texts.matchAll(/<(\w\w)> <((?:\w{4})+)>/g)].flatMap(([, code = "", text = ""]) =>
    isBox(Number.parseInt(code, 16)) ? [[code, text]] : [],
  );
}

/** What LibreOffice writes around a glyph that stands for another letter than its font says. */
const NAMED_GLYPH = /\/ActualText<FEFF((?:\w{4})+)>>>\s*BDC.*?(\/\w+) [\d.]+ Tf\[?<(\w\w)>.*?EMC/gs;

function lettersOfSharedBoxes(context: PDFContext, boxes: ReadonlyMap<PDFObject, Boxes>): string[] {
  const objects = context.enumerateIndirectObjects().map(([, object]) => object);
  const byName = new Map<string, Boxes | undefined>();
  for (const fonts of objects)
    for (const [name, font] of fonts instanceof PDFDict ? fonts.entries() : [])
      if (boxes.has(font)) byName.set(name.asString(), boxes.get(font));
  return objects.flatMap((drawing) => {
    const isPicture =
      drawing instanceof PDFRawStream && drawing.dict.get(PDFName.of("Subtype")) === PDFName.of("Image");
    const drawn = isPicture ? null : decoded(drawing)?.toString("latin1");
    return [...(drawn?.matchAll(NAMED_GLYPH) ?? [])].flatMap(([, text = "", font = "", code = ""]) =>
      byName.get(font)?.has(code) ? text : [],
    );
  });
}

/** In a TrueType font the box is the first glyph. LibreOffice draws each missing letter as one that looks like it. */
function boxesIn(font: Buffer): (code: number) => boolean {
  const places = new Map<string, number>();
  for (let index = 0; index < font.readUInt16BE(4); index += 1) {
    const entry = 12 + 16 * index;
    places.set(font.toString("latin1", entry, entry + 4), font.readUInt32BE(entry + 8));
  }
  const [head, index, outlines] = ["head", "loca", "glyf"].map((name) => places.get(name) ?? 0) as [
    number,
    number,
    number,
  ];
  const hasLongPlaces = font.readInt16BE(head + 50) === 1;
  const startOf = (glyph: number) =>
    outlines +
    (hasLongPlaces ? font.readUInt32BE(index + 4 * glyph) : 2 * font.readUInt16BE(index + 2 * glyph));
  const outlineOf = (glyph: number) => font.subarray(startOf(glyph), startOf(glyph + 1));
  return (glyph) => outlineOf(glyph).equals(outlineOf(0));
}
