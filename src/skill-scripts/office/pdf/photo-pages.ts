/* A photo as a page of a PDF, and a scan or fax as its pages. */
import { readFile } from "node:fs/promises";
import { PDFDocument, type PDFPage } from "pdf-lib";
import { pagesOfScan } from "../../../shared/scan-pages/index.ts";
import { extensionOf, refusal } from "../office-call.ts";
import { inPoints, PAPERS, usualPaper } from "../paper.ts";
import { fitInto, loadPicture, type Picture } from "../picture.ts";
import { drawWhole, type WholePhoto, wholePageOfScan, wholePhoto } from "./whole-photo.ts";

export const PHOTOS = [".jpg", ".jpeg", ".png", ".heic", ".heif", ".webp", ".tif", ".tiff"];

export type PaperInPoints = readonly [short: number, long: number];

const COLOURS = { 1: "grey", 3: "RGB", 4: "CMYK" } as const;

/** How a picture is printed on its page. */
export interface Print {
  readonly dpi: number;
  readonly colours: (typeof COLOURS)[keyof typeof COLOURS];
}

/** With all its pixels and in its own colours, where a PDF can hold it so. */
export const loadPhoto = async (file: string, cwd: string, [, long]: PaperInPoints) =>
  (await wholePhoto(file)) ?? (await loadPicture(file, file, cwd, long / 72));

/**
 * On a page of its own that it fills, as a poster does: a photographed letter is to be read, and a scan keeps its size. Answers how it
 * is printed there.
 */
export async function addPhoto(
  pdf: PDFDocument,
  picture: WholePhoto | Picture,
  [short, long]: PaperInPoints,
): Promise<Print & { readonly page: PDFPage }> {
  const [width, height] = picture.width > picture.height ? [long, short] : [short, long];
  const size = fitInto(picture, width, height);
  const box = { ...size, x: (width - size.width) / 2, y: (height - size.height) / 2 };
  const page = pdf.addPage([width, height]);
  const dpiOf = (pixels: number) => Math.round((72 * pixels) / size.width);
  if ("packed" in picture) {
    drawWhole(page, picture, box);
    return { page, dpi: dpiOf(picture.width), colours: COLOURS[picture.channels] };
  }
  const image = await (picture.type === "jpg" ? pdf.embedJpg(picture.data) : pdf.embedPng(picture.data));
  page.drawImage(image, box);
  return { page, dpi: dpiOf(image.width), colours: "RGB" };
}

/** By what it holds. Only such a file has several pages. */
export const isScan = async (file: string): Promise<boolean> => pagesOfScan(await readFile(file)).length > 0;

/** All pages of a scan, each held as it is. A lost one would not be missed, so one that can't be read stops it. */
export async function pdfOfScan(
  file: string,
  paper: PaperInPoints,
): Promise<{ pdf: PDFDocument; content: Buffer; prints: Print[] }> {
  const pdf = await PDFDocument.create({ updateMetadata: false });
  const prints: Print[] = [];
  const pages = pagesOfScan(await readFile(file));
  for (const [index, scanned] of pages.entries()) {
    const page = await wholePageOfScan(file, scanned);
    if (!page)
      throw refusal(
        "DAMAGED",
        `Nothing was written: page ${index + 1} of the ${pages.length} in ${file} cannot be read.`,
      );
    prints.push(await addPhoto(pdf, page, paper));
  }
  return { pdf, content: Buffer.from(await pdf.save()), prints };
}

/**
 * Null for a file that is neither a photo nor a scan. LibreOffice has only upright paper for it, on which a letter that lies on its side is
 * small, and stays so when the page is turned. Of a scan it takes the first page alone.
 */
export async function pdfOfPhoto(file: string, cwd: string): Promise<Buffer | null> {
  if (!PHOTOS.includes(extensionOf(file))) return null;
  const paper = inPoints(PAPERS[usualPaper()]);
  if (await isScan(file)) return (await pdfOfScan(file, paper)).content;
  const pdf = await PDFDocument.create({ updateMetadata: false });
  await addPhoto(pdf, await loadPhoto(file, cwd, paper), paper);
  return Buffer.from(await pdf.save());
}
