/* LibreOffice takes another typeface for one that the computer lacks, and says nothing. */
import { PDFDict, PDFDocument, PDFName } from "pdf-lib";
import { LATIN_FONT } from "../look.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { MAIN } from "../word/blocks.ts";
import { typefacesIn } from "../word/faces.ts";

const STYLES = "word/styles.xml";
/** Nobody has chosen those that a file has from its theme, or from us. */
const NOT_CHOSEN = new RegExp(`^(?:$|${LATIN_FONT}$|(?:major|minor)[A-Z])`);
/** Of its name, which a PDF may write otherwise, such as "TimesNewRomanPSMT". Chinese typefaces have another one there. */
const KNOWN_BY = 4;

const plain = (name: string) => name.replace(/\P{L}/gu, "").toLowerCase();

/** That of most of the words. Empty where nobody has chosen it. */
export async function chosenTypeface(file: OfficePackage): Promise<string> {
  const typefaceOf = typefacesIn(file.has(STYLES) ? await file.part(STYLES) : null);
  const lengths = new Map<string, number>();
  for (const piece of elementsIn(await file.part(MAIN), "t")) {
    const name = typefaceOf(piece);
    lengths.set(name, (lengths.get(name) ?? 0) + (piece.textContent ?? "").length);
  }
  const [[most] = [""]] = [...lengths].sort(([, one], [, other]) => other - one);
  return NOT_CHOSEN.test(most) || /[^\x20-\x7e]/.test(most) ? "" : most;
}

export async function typefaceToCheck(
  pdf: Uint8Array,
  chosen: string,
): Promise<{ typefaceToCheck?: string }> {
  if (!chosen) return {};
  const { context } = await PDFDocument.load(pdf, { updateMetadata: false });
  const names = context.enumerateIndirectObjects().flatMap(([, font]) => {
    const name = font instanceof PDFDict && font.get(PDFName.of("BaseFont"));
    return name instanceof PDFName ? plain(name.decodeText().replace(/^[A-Z]{6}\+/, "")) : [];
  });
  const beginning = plain(chosen).slice(0, KNOWN_BY);
  if (!names.length || names.some((name) => name.startsWith(beginning))) return {};
  return {
    typefaceToCheck: `This computer lacks ${chosen}, so the PDF has another typeface. The file itself is right. Where the user or a rule wants ${chosen}, tell them: a PDF made on a computer that has it is right too.`,
  };
}
