/* A photo as a page of a PDF. */
import { PDFDocument, type PDFPage } from "pdf-lib";
import { extensionOf } from "../office-call.ts";
import { inPoints, PAPERS, usualPaper } from "../paper.ts";
import { fitInto, loadPicture, type Picture } from "../picture.ts";
import { drawWhole, type WholePhoto, wholePhoto } from "./whole-photo.ts";

export const PHOTOS = [".jpg", ".jpeg", ".png", ".heic", ".heif", ".webp"];

export type PaperInPoints = readonly [short: number, long: number];

const COLOURS = { 1: "grey", 3: "RGB", 4: "CMYK" } as const;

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
): Promise<{ page: PDFPage; dpi: number; colours: (typeof COLOURS)[keyof typeof COLOURS] }> {
  const [width, height] = picture.width > picture.height ? [long, short] : [short, long];
  const size = fitInto(picture, width, height);
  const box = { ...size, x: (width - size.width) / 2, y: (height - size.height) / 2 };
  const page = pdf.addPage([width, height]);
  const dpiOf = (pixels: number) => Math.round((72 * pixels) / size.width);
  if ("jpeg" in picture) {
    drawWhole(page, picture, box);
    return { page, dpi: dpiOf(picture.width), colours: COLOURS[picture.channels] };
  }
  const image = await (picture.type === "jpg" ? pdf.embedJpg(picture.data) : pdf.embedPng(picture.data));
  page.drawImage(image, box);
  return { page, dpi: dpiOf(image.width), colours: "RGB" };
}

/**
 * Null for a file that is no photo. LibreOffice has only upright paper for it, on which a letter that lies on its side is small, and
 * stays so when the page is turned.
 */
export async function pdfOfPhoto(file: string, cwd: string): Promise<Buffer | null> {
  if (!PHOTOS.includes(extensionOf(file))) return null;
  const paper = inPoints(PAPERS[usualPaper()]);
  const pdf = await PDFDocument.create({ updateMetadata: false });
  await addPhoto(pdf, await loadPhoto(file, cwd, paper), paper);
  return Buffer.from(await pdf.save());
}
