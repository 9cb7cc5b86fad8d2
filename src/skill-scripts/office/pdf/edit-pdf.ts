import { degrees, PDFDocument, type PDFPage } from "pdf-lib";
import * as z from "zod";
import { type OfficeCall, officeCommand, pageNumbers, readJson, writeOutput } from "../office-call.ts";
import { blacken } from "./blackened-pdf.ts";
import type { Drawing } from "./drawing.ts";
import { embedOverlays, loadPdf } from "./existing-pdf.ts";

const stampSchema = z.strictObject({
  text: z.string().min(1),
  pages: z.coerce.string().optional(),
  /** In points from the top left of the page as it is shown. Without them the text is centred. */
  x: z.number().optional(),
  y: z.number().optional(),
  size: z.number().positive().default(11),
  color: z
    .string()
    .regex(/^[\da-f]{6}$/i)
    .default("000000"),
  opacity: z.number().min(0).max(1).default(1),
  angle: z.number().default(0),
});

const FORMS = [
  "merge A.pdf B.pdf ... OUTPUT.pdf",
  "pages FILE.pdf 1,4-6 OUTPUT.pdf",
  "stamp FILE.pdf STAMPS.json OUTPUT.pdf",
  "blacken FILE.pdf HIDDEN.json OUTPUT.pdf",
];

const EDITS = new Map<string, (call: OfficeCall) => Promise<{ pdf: PDFDocument }>>([
  ["merge", merge],
  ["pages", takePages],
  ["stamp", stamp],
  ["blacken", blacken],
]);

export const editPdf = officeCommand(FORMS, async (call) => {
  const edit = EDITS.get(call.word());
  if (!edit) throw call.misuse();
  const { pdf, ...told } = await edit(call);
  return {
    ...(await writeOutput(call.output(".pdf"), await pdf.save({ updateFieldAppearances: false }))),
    // With the output forgotten, the last file to merge is taken for it. The list shows that.
    madeFrom: call.inputs,
    pages: pdf.getPageCount(),
    ...told,
  };
});

async function merge(call: OfficeCall) {
  if (call.wordsLeft < 3) throw call.misuse();
  const merged = await PDFDocument.create({ updateMetadata: false });
  while (call.wordsLeft > 1) {
    const source = await loadPdf(call.input(".pdf"));
    for (const page of await merged.copyPages(source, source.getPageIndices())) merged.addPage(page);
  }
  return { pdf: merged };
}

async function takePages(call: OfficeCall) {
  const source = await loadPdf(call.input(".pdf"));
  const indices = pageNumbers(call.word(), source.getPageCount()).map((number) => number - 1);
  const taken = await PDFDocument.create({ updateMetadata: false });
  for (const page of await taken.copyPages(source, indices)) taken.addPage(page);
  return { pdf: taken };
}

async function stamp(call: OfficeCall) {
  const pdf = await loadPdf(call.input(".pdf"));
  const stamps = await readJson(call.input(), z.array(stampSchema).min(1));
  const count = pdf.getPageCount();
  const overlays = pdf.getPages().flatMap((page, index) => {
    const own = stamps.filter(({ pages }) => !pages || pageNumbers(pages, count).includes(index + 1));
    const { size, placing } = shownFrameOf(page);
    const draw = (drawing: Drawing) => {
      for (const one of own)
        drawStamp(drawing, {
          ...one,
          text: one.text.replaceAll("{page}", `${index + 1}`).replaceAll("{pages}", `${count}`),
        });
    };
    return own.length ? { ...size, text: own.map(({ text }) => text).join(""), draw, page, placing } : [];
  });
  const embedded = await embedOverlays(pdf, overlays, call.env);
  embedded.forEach((overlay, index) => {
    overlays[index]?.page.drawPage(overlay, overlays[index].placing);
  });
  return { pdf };
}

/** A scan is often stored on its side and turned for showing. The overlay is turned with it. */
function shownFrameOf(page: PDFPage) {
  const { x, y, width, height } = page.getCropBox();
  const angle = ((page.getRotation().angle % 360) + 360) % 360;
  return {
    size: angle % 180 ? { width: height, height: width } : { width, height },
    placing: {
      x: x + (angle === 90 || angle === 180 ? width : 0),
      y: y + (angle >= 180 ? height : 0),
      rotate: degrees(angle),
    },
  };
}

function drawStamp(
  drawing: Drawing,
  { text, x, y, size, color, opacity, angle }: z.infer<typeof stampSchema>,
): void {
  drawing.save().fontSize(size).fillColor(`#${color}`, opacity);
  const [width, height] = [drawing.widthOfString(text), drawing.currentLineHeight()];
  const [left, top] = [x ?? (drawing.page.width - width) / 2, y ?? (drawing.page.height - height) / 2];
  drawing.rotate(-angle, { origin: [left + width / 2, top + height / 2] });
  drawing.text(text, left, top, { lineBreak: false }).restore();
}
