import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { access, constants, mkdir, rename, rm } from "node:fs/promises";
import path from "node:path";
import { degrees, PDFDict, PDFDocument, PDFName, PDFNumber, type PDFPage, PDFStream } from "pdf-lib";
import * as z from "zod";
import type { Making } from "../../../shared/blackened-files/index.ts";
import { withOrderSigns } from "../../../shared/text-direction/index.ts";
import { type Environment, WORK_FOLDER, workFolderFor } from "../../base/index.ts";
import { inkAlone } from "../ink-alone.ts";
import { hasReversedLetter, isDark } from "../look.ts";
import { isAsMade, isOthersWork, noteSources } from "../made-files.ts";
import {
  checked,
  extensionOf,
  type OfficeCall,
  officeCommand,
  pageNumbers,
  readJson,
  refusal,
  showBelowAnswer,
  writeOutput,
} from "../office-call.ts";
import { inPoints, PAPERS, picturePaperSchema, usualPaper } from "../paper.ts";
import {
  COLOURS_OF_SCREEN,
  fileOfPicture,
  loadPicture,
  type Picture,
  pictureOfText,
  sizeOnPaper,
  TEXT_AS_PICTURE,
  toldChanges,
  withWhitePaper,
} from "../picture.ts";
import { shortList } from "../short-list.ts";
import { MOST_SEARCH_SECONDS, turnsOf } from "../upright.ts";
import { blacken } from "./blackened-pdf.ts";
import { type Bookmark, bookmarksOf, writeBookmarks } from "./bookmarks.ts";
import { settleComments } from "./comments.ts";
import { type DarkPlaces, darkPlacesOn } from "./dark-places.ts";
import type { Drawing } from "./drawing.ts";
import { drawOver, loadPdf, type PageOverlay } from "./existing-pdf.ts";
import { unsign } from "./own-properties.ts";
import { dropPhotoNotes } from "./photo-notes.ts";
import {
  addPhoto,
  isScan,
  loadPhoto,
  type PaperInPoints,
  PHOTOS,
  type Print,
  pdfOfScan,
} from "./photo-pages.ts";
import { makeSearchable } from "./searchable-pdf.ts";
import { folderOfPictures, openPdf } from "./shown-pages.ts";
import { shrink } from "./smaller-pdf.ts";
import { shownPage, turnPages, turnsOfScans } from "./upright-scans.ts";
import { type WholePhoto, wholePhoto } from "./whole-photo.ts";

const place = {
  pages: z.coerce.string().optional(),
  /** In points from the top left of the page as it is shown, or below 0 from the bottom right. Else it is centred. */
  x: z.number().optional(),
  y: z.number().optional(),
  opacity: z.number().min(0).max(1).default(1),
  angle: z.number().default(0),
};
/** In percent. */
const ink = z.number().min(0).max(100);
const textStampSchema = z.strictObject({
  ...place,
  text: z.string().min(1),
  size: z.number().positive().default(11),
  /** As in `B5524B`, or for a printer its four inks. */
  color: z.union([z.string().regex(/^[\da-f]{6}$/i), z.tuple([ink, ink, ink, ink])]).default("000000"),
});
/** Such as a signature or a logo. */
const pictureStampSchema = z.strictObject({
  ...place,
  image: z.string().min(1),
  width: z.number().positive().default(120),
  /** Without its paper and the margin around it. */
  ink: z.boolean().optional(),
});

type TextStamp = z.infer<typeof textStampSchema>;
type PictureStamp = Omit<z.infer<typeof pictureStampSchema>, "image"> & { readonly picture: Picture };

/** A page that is hardly larger than its paper stays as it is. */
const LEAST_SCALE = 0.95;
/** In dots an inch. A picture with fewer looks coarse on paper. */
const LEAST_DPI = 150;
/** In points, beside a text that would not be read on what is below it. */
const WHITE_BESIDE = 3;

/** It comes from none of the sources. */
const BLANK_PAGE = [-1, -1] as const;

const FORMS = [
  "merge A.pdf PHOTO.jpg FAX.tif ... OUTPUT.pdf [--duplex] [--uncommented]",
  "merge PHOTO.jpg OUTPUT.pdf [--paper A3]",
  "pages FILE.pdf 1,4-6 OUTPUT.pdf [--uncommented]",
  "stamp FILE.pdf STAMPS.json OUTPUT.pdf [--uncommented]",
  'blacken FILE "A PHRASE" "ANOTHER" ... OUTPUT.pdf [--box PAGE,X,Y,WIDTH,HEIGHT] [--black NUMBER,NUMBER] [--open NUMBER] [--absent "A PHRASE"] [--checked PAGE]',
  "shrink FILE.pdf OUTPUT.pdf [--below 500K] [--uncommented]",
  "searchable SCAN.pdf OUTPUT.pdf [--uncommented]",
  "unsigned FILE.pdf OUTPUT.pdf [--uncommented]",
];

interface Edited {
  readonly pdf: PDFDocument;
  readonly unfinished?: string;
  /** What the name of an unfinished one says. */
  readonly draft?: string;
  /** What the user must know of it, whatever the model says. `{name}` stands for the file's name. */
  readonly tellUser?: string;
  /** Pictures of its pages that somebody has to look at. */
  readonly look?: readonly string[];
  readonly picturesChanged?: readonly string[];
  /** Where its pages come from, unless they are those of the first file. */
  readonly taken?: Making["pages"];
}

const EDITS = new Map<string, (call: OfficeCall) => Promise<Edited>>([
  ["merge", merge],
  ["pages", takePages],
  ["stamp", stamp],
  ["blacken", blacken],
  ["shrink", shrink],
  ["searchable", makeSearchable],
  ["unsigned", copyUnsigned],
]);

export const editPdf = officeCommand(FORMS, async (call) => {
  const edit = EDITS.get(call.word());
  if (!edit) throw call.misuse();
  // The work may take a minute.
  await access(folderThere(path.resolve(call.cwd, call.lastWord)), constants.W_OK);
  const { pdf, unfinished, draft: word, tellUser, look, taken, ...told } = await edit(call);
  dropPhotoNotes(pdf);
  const comments = settleComments(pdf, call.options.uncommented);
  const content = await pdf.save({ updateFieldAppearances: false });
  const final = call.output(".pdf");
  // A photo gets a page that is new.
  const isOthers =
    (edit === merge || edit === takePages) &&
    call.inputs.every((file) => extensionOf(file) === ".pdf" && isOthersWork(file));
  const draft = word ? draftOf(final, word, call.cwd) : final;
  const { output, ...written } = await writeOutput(unfinished ? call.free(draft) : final, content);
  const pages = taken ?? pdf.getPageIndices().map((page) => [0, page] as const);
  noteSources(output, call.inputs, {
    ...{ isBlackened: edit === blacken, isOthers, pages },
    ...(tellUser && { isOnScan: true }),
  });
  if (!unfinished && draft !== final && isAsMade(draft))
    await rm(path.dirname(draft), { recursive: true, force: true });
  const text = tellUser?.replace("{name}", () => path.basename(final));
  // Nobody but the assistant knows its working files.
  const isForUser = !final.split(path.sep).includes(WORK_FOLDER);
  const shown = { file: final, blocks: [{ type: "text", text }], isToldOnCard: true };
  const isToldBelow = text && isForUser && (await showBelowAnswer(call, shown));
  return {
    // Of an output the page makes a card that offers it to the user.
    ...(unfinished ? { unfinished, unfinishedCopy: output } : { output }),
    // It still looks finished, and the user may be just sending it.
    ...(unfinished && existsSync(final) && { earlierCopy: final }),
    ...written,
    bytes: content.length,
    // With the output forgotten, the last file to merge is taken for it. The list shows that.
    madeFrom: call.inputs,
    pages: pdf.getPageCount(),
    ...(text && !isToldBelow && { tellUser: text }),
    ...(look && { look: unfinished ? look : await asPagesOf(content, look, call.cwd) }),
    ...comments,
    ...told,
  };
});

/** Whoever has looked at these has seen the copy's pages, and need not draw them anew. */
async function asPagesOf(content: Uint8Array, pictures: readonly string[], cwd: string): Promise<string[]> {
  const folder = folderOfPictures(content, cwd);
  await mkdir(folder, { recursive: true });
  return Promise.all(
    pictures.map(async (picture) => {
      const place = path.join(folder, path.basename(picture));
      await rename(picture, place);
      return place;
    }),
  );
}

/** The nearest one that is there. */
function folderThere(file: string): string {
  const folder = path.dirname(file);
  return existsSync(folder) ? folder : folderThere(folder);
}

/** In the workspace itself each conversation would list it as a new file, and then as a deleted one. */
function draftOf(final: string, word: string, cwd: string): string {
  const place = createHash("sha256").update(final).digest("hex").slice(0, 8);
  return path.join(workFolderFor(cwd), "unfinished", place, `${path.basename(final, ".pdf")} - ${word}.pdf`);
}

async function merge(call: OfficeCall) {
  if (call.wordsLeft < 2) throw call.misuse();
  const { paper: named } = call.options;
  let asked = named === undefined ? null : inPoints(checked(named, picturePaperSchema, "--paper"));
  const merged = await PDFDocument.create({ updateMetadata: false });
  const bookmarks: Bookmark[] = [];
  const pictures: [name: string, picture: Picture][] = [];
  const sources: (WholePhoto | Picture | Awaited<ReturnType<typeof loadPdf>> | { scan: string })[] = [];
  while (call.wordsLeft > 1) {
    const file = call.input(".pdf", ".svg", ...PHOTOS);
    const isAlone = call.inputs.length === 1 && call.wordsLeft === 1;
    if (isAlone) asked ??= await sizeOnPaper(file);
    if (PHOTOS.includes(extensionOf(file)) && (await isScan(file))) {
      sources.push({ scan: file });
      continue;
    }
    if (extensionOf(file) === ".pdf") {
      sources.push(await loadPdf(file, call.env));
      continue;
    }
    const photo = await loadPhoto(file, call.cwd, asked ?? inPoints(PAPERS[usualPaper()]));
    if (!("packed" in photo)) pictures.push([path.basename(file), photo]);
    sources.push(photo);
  }
  const paper = asked ?? paperOf(sources.flatMap((source) => ("pdf" in source ? source.pdf.getPages() : [])));
  const until = Date.now() + 1000 * MOST_SEARCH_SECONDS;
  const scans = sources.flatMap((source) => ("scan" in source ? source.scan : []));
  const turns = await turnsOfPhotos(call, scans);
  const turned = [...turns.keys()].map((file) => path.basename(file));
  const taken: (readonly [source: number, page: number])[] = [];
  const picturePages: string[] = [];
  // A named paper and inks are mostly for a printer.
  const tellPrint = (name: string, { dpi, colours }: Print) => {
    if (asked || colours === "CMYK" || dpi < LEAST_DPI) picturePages.push(`${name}: ${dpi} dpi, ${colours}`);
  };
  for (const [index, source] of sources.entries()) {
    const last = merged.getPages().at(-1);
    if (call.options.duplex && last && merged.getPageCount() % 2) {
      const { width, height } = last.getSize();
      merged.addPage([width, height]).setRotation(last.getRotation());
      taken.push(BLANK_PAGE);
    }
    const name = path.basename(call.inputs[index] ?? "");
    if ("width" in source) {
      const { page, ...print } = await addPhoto(merged, source, paper);
      page.setRotation(degrees(turns.get(call.inputs[index] ?? "") ?? 0));
      tellPrint(name, print);
      taken.push([index, 0]);
      continue;
    }
    const { pdf, content, prints } =
      "scan" in source ? await pdfOfScan(source.scan, paper) : { ...source, prints: [] };
    for (const [page, print] of prints.entries())
      tellPrint(prints.length > 1 ? `${name}, page ${page + 1}` : name, print);
    turned.push(...(await turnScans(pdf, content, call.env, until)).map((page) => `${name}, page ${page}`));
    const pages = pdf.getPageIndices();
    for (const page of pages) taken.push([index, page]);
    bookmarks.push(...(await bookmarksOf(pdf, content, pages, merged.getPageCount())));
    for (const page of await merged.copyPages(pdf, pages)) fitScan(merged.addPage(page), paper);
  }
  const [first = ""] = call.inputs;
  // The last of two PDFs is meant to be merged, and the output was forgotten.
  if (call.inputs.length === 1 && extensionOf(first) === ".pdf") throw call.misuse();
  writeBookmarks(merged, bookmarks);
  return {
    ...{ pdf: merged, taken },
    ...(picturePages.length > 0 && { picturePages: shortList(picturePages) }),
    ...(turned.length > 0 && { turnedUpright: shortList(turned) }),
    ...toldChanges(pictures),
  };
}

/** In degrees, of photos whose words don't stand upright. Of scans, each page is looked at by itself. A drawing may have such words by intention. */
async function turnsOfPhotos(
  { inputs, env }: OfficeCall,
  scans: readonly string[],
): Promise<Map<string, number>> {
  const photos = inputs.filter((file) => PHOTOS.includes(extensionOf(file)) && !scans.includes(file));
  const turns = await turnsOf(photos, env);
  return new Map(photos.flatMap((file, index) => (turns[index] ? [[file, turns[index]]] : [])));
}

/** Turns the scans among a PDF's pages whose words don't stand upright, and answers which these are. */
async function turnScans(
  pdf: PDFDocument,
  content: Buffer,
  env: Environment,
  until: number,
  indices: readonly number[] = pdf.getPageIndices(),
): Promise<number[]> {
  // Only these can be scans, and a long text takes seconds to look through.
  const withPictures = [...new Set(indices)].flatMap((index) =>
    picturesOn(pdf.getPage(index)).length ? index + 1 : [],
  );
  if (!withPictures.length) return [];
  const opened = await openPdf(content);
  try {
    const scans: number[] = [];
    // A page of a scan takes up to a second, and a long one has hundreds.
    const endOfLooking = (Date.now() + until) / 2;
    for (const number of withPictures) {
      if (Date.now() > endOfLooking) break;
      if ((await shownPage(opened, number)).isScanned) scans.push(number);
    }
    const turns = await turnsOfScans(opened, scans, env, until);
    turnPages(pdf, turns);
    return [...turns.keys()];
  } finally {
    await opened.document.destroy();
  }
}

/** What is added to these pages has the same, or else the usual one. */
function paperOf(pages: readonly PDFPage[]): PaperInPoints {
  const isOn = (page: PDFPage, [short, long]: PaperInPoints) => {
    const { width, height } = page.getSize();
    return Math.abs(Math.min(width, height) - short) < 2 && Math.abs(Math.max(width, height) - long) < 2;
  };
  const known = (["A4", "Letter"] as const).filter((name) =>
    pages.some((page) => isOn(page, inPoints(PAPERS[name]))),
  );
  return inPoints(PAPERS[known.length === 1 && known[0] ? known[0] : usualPaper()]);
}

/**
 * A scan that was saved without its resolution has a page of as many points as it has pixels. Among the others it would be
 * twice as large, and what is stamped on all of them half as large there.
 */
function fitScan(page: PDFPage, [short, long]: PaperInPoints): void {
  const { width, height } = page.getSize();
  const scale = Math.min(long / Math.max(width, height), short / Math.min(width, height));
  if (scale < LEAST_SCALE && isOfPixels(page, [width, height])) page.scale(scale, scale);
}

function isOfPixels(page: PDFPage, size: readonly number[]): boolean {
  return picturesOn(page).some((thing) => {
    const pixels = ["Width", "Height"].map((side) =>
      thing instanceof PDFStream
        ? thing.dict.lookupMaybe(PDFName.of(side), PDFNumber)?.asNumber()
        : undefined,
    );
    return pixels.every((count, side) => Math.abs((count ?? 0) - (size[side] ?? 0)) <= 1);
  });
}

const hasInks = (page: PDFPage): boolean =>
  picturesOn(page).some(
    (thing) =>
      thing instanceof PDFStream && thing.dict.lookup(PDFName.of("ColorSpace")) === PDFName.of("DeviceCMYK"),
  );

/** With drawings that may hold some. */
function picturesOn(page: PDFPage) {
  const things = page.node.Resources()?.lookupMaybe(PDFName.of("XObject"), PDFDict);
  return (things?.keys() ?? []).map((name) => things?.lookup(name));
}

async function takePages(call: OfficeCall) {
  const { pdf: source, content } = await loadPdf(call.input(".pdf"), call.env);
  const indices = pageNumbers(call.word(), source.getPageCount()).map((number) => number - 1);
  const turned = await turnScans(source, content, call.env, Date.now() + 1000 * MOST_SEARCH_SECONDS, indices);
  const taken = await PDFDocument.create({ updateMetadata: false });
  for (const page of await taken.copyPages(source, indices)) taken.addPage(page);
  writeBookmarks(taken, await bookmarksOf(source, content, indices));
  return {
    ...{ pdf: taken, taken: indices.map((page) => [0, page] as const) },
    ...(turned.length > 0 && { turnedUpright: shortList(turned.map((page) => `page ${page}`)) }),
  };
}

async function copyUnsigned(call: OfficeCall) {
  const { pdf } = await loadPdf(call.input(".pdf"), call.env);
  unsign(pdf);
  // It stays, and may tell whose file it is.
  return { pdf, title: pdf.getTitle() ?? "" };
}

async function stamp(call: OfficeCall) {
  const { pdf, content } = await loadPdf(call.input(".pdf"), call.env);
  const source = call.input();
  const given = await readJson(source, z.array(z.union([textStampSchema, pictureStampSchema])).min(1));
  const pictures: [name: string, picture: Pick<Picture, "changed">][] = [];
  const stamps = await Promise.all(
    given.map(async (one) => {
      if ("image" in one) {
        const picture = await loadPicture(one.image, source, call.cwd);
        if (one.ink) return { ...one, picture: await inkAlone(picture, one.image) };
        const inInks = await jpegInInks(fileOfPicture(one.image, source, call.cwd));
        if (!inInks) pictures.push([one.image, picture]);
        return { ...one, picture: { ...(await withWhitePaper(picture)), ...(inInks && { data: inInks }) } };
      }
      if (typeof one.color !== "string" && hasReversedLetter(one.text))
        pictures.push([one.text, { changed: COLOURS_OF_SCREEN }]);
      return /\{pages?\}/.test(one.text) ? one : withJoinedLetters(one);
    }),
  );
  const count = pdf.getPageCount();
  const offPage = new Set<number>();
  const overlays: PageOverlay[] = [];
  const isOn = (number: number) => (one: TextStamp | PictureStamp) =>
    !one.pages || pageNumbers(one.pages, count).includes(number);
  const toSee = pdf
    .getPages()
    .flatMap((page, index) =>
      picturesOn(page).length && stamps.filter(isInk).some(isOn(index + 1)) ? index + 1 : [],
    );
  const isDarkAt = await darkPlacesOn(content, toSee);
  for (const [index, page] of pdf.getPages().entries()) {
    const own: (TextStamp | PictureStamp)[] = [];
    for (const one of stamps.filter(isOn(index + 1))) {
      const withNumber = (text: string) =>
        text.replaceAll("{page}", `${index + 1}`).replaceAll("{pages}", `${count}`);
      own.push("text" in one ? await withJoinedLetters({ ...one, text: withNumber(one.text) }) : one);
    }
    const look = { isDarkAt: isDarkAt(index + 1), isForPrinter: hasInks(page) };
    const draw = (drawing: Drawing) => {
      for (const one of own)
        if (!("text" in one ? drawText(drawing, one, look) : drawPicture(drawing, one)))
          offPage.add(index + 1);
    };
    const text = own.map((one) => ("text" in one ? one.text : "")).join("");
    if (own.length) overlays.push({ text, draw, page });
  }
  await drawOver(pdf, overlays, call.env);
  if (offPage.size)
    throw refusal(
      "OFF_PAGE",
      "Nothing was written: on these pages a stamp does not fit. Pages may differ in size, so count from the bottom right with an x and y below 0.",
      { pages: [...offPage] },
    );
  const isUnread = given.some((one) => "text" in one && hasReversedLetter(one.text));
  return { pdf, ...(isUnread && { note: TEXT_AS_PICTURE }), ...toldChanges(pictures) };
}

/** What a printer gets as it is. The library that draws knows such inks only upright, and as most programs store them. */
async function jpegInInks(file: string): Promise<Buffer | undefined> {
  const photo = await wholePhoto(file);
  return photo?.channels === 4 && photo.isInverted && photo.orientation === 1 ? photo.packed : undefined;
}

/** Of inks, about what a screen shows. */
function onScreen(color: TextStamp["color"]): string {
  if (typeof color === "string") return color;
  const [cyan, magenta, yellow, black] = color;
  const lights = [cyan, magenta, yellow].map((one) => (255 * (100 - one) * (100 - black)) / 100 ** 2);
  return Buffer.from(lights.map(Math.round)).toString("hex");
}

/** As a picture, since the library that draws neither turns nor joins Arabic letters. */
async function withJoinedLetters(stamp: TextStamp): Promise<TextStamp | PictureStamp> {
  if (!hasReversedLetter(stamp.text)) return stamp;
  const { text, size, color, ...placed } = stamp;
  const picture = await pictureOfText(withOrderSigns(text), size, onScreen(color));
  return { ...placed, picture, width: picture.width };
}

/** Dark letters through which nothing shows. Who names inks has laid out the page for them. */
const isInk = (stamp: TextStamp | PictureStamp): boolean =>
  "text" in stamp && stamp.opacity === 1 && typeof stamp.color === "string" && isDark(stamp.color);

/**
 * Answers whether it is on the page. On a photo its letters would be lost, so they stand on white there. Among inks, black is one of
 * them.
 */
function drawText(
  drawing: Drawing,
  stamp: TextStamp,
  { isDarkAt, isForPrinter }: { readonly isDarkAt: DarkPlaces; readonly isForPrinter: boolean },
): boolean {
  const { text, size, color, opacity } = stamp;
  drawing.save().fontSize(size);
  const box = { width: drawing.widthOfString(text), height: drawing.currentLineHeight() };
  const { left, top, isOnPage } = turnAround(drawing, stamp, box);
  if (isInk(stamp) && isDarkAt({ x: left, y: top, ...box }))
    drawing
      .rect(left - WHITE_BESIDE, top, box.width + 2 * WHITE_BESIDE, box.height)
      .fill(isForPrinter ? [0, 0, 0, 0] : "white");
  const inInks = isForPrinter && color === "000000" ? ([0, 0, 0, 100] as const) : color;
  drawing.fillColor(typeof inInks === "string" ? `#${inInks}` : [...inInks], opacity);
  drawing.text(text, left, top, { lineBreak: false }).restore();
  return isOnPage;
}

function drawPicture(drawing: Drawing, stamp: PictureStamp): boolean {
  const { picture, width, opacity } = stamp;
  drawing.save().opacity(opacity);
  // The paper of a signature would cover the line that it stands on, and the words below.
  if (picture.isInk) {
    const ink = drawing.ref({ Type: "ExtGState", BM: "Multiply" });
    ink.end(null);
    drawing.page.ext_gstates.Ink = ink;
    drawing.addContent("/Ink gs");
  }
  const { left, top, isOnPage } = turnAround(drawing, stamp, {
    width,
    height: (width * picture.height) / picture.width,
  });
  // The library keeps one copy for all pages only of a picture that it is given as an address.
  const address = `data:image/${picture.type};base64,${picture.data.toString("base64")}`;
  drawing.image(address, left, top, { width }).restore();
  return isOnPage;
}

/** Answers where the stamp's box begins. */
function turnAround(
  drawing: Drawing,
  { x, y, angle }: { x?: number | undefined; y?: number | undefined; angle: number },
  { width, height }: { width: number; height: number },
): { left: number; top: number; isOnPage: boolean } {
  const startOf = (given: number | undefined, size: number, whole: number) => {
    if (given === undefined) return (whole - size) / 2;
    return given < 0 ? whole + given - size : given;
  };
  const { page } = drawing;
  const [left, top] = [startOf(x, width, page.width), startOf(y, height, page.height)];
  drawing.rotate(-angle, { origin: [left + width / 2, top + height / 2] });
  // The white around a picture or a line may stand over, and so may the ends of a large one that is turned.
  const [across, down] = angle ? [width / 2, height / 2] : [width / 10, height / 3];
  const isWithin = (start: number, size: number, whole: number, spare: number) =>
    start >= -spare && start + size <= whole + spare;
  const isOnPage = isWithin(left, width, page.width, across) && isWithin(top, height, page.height, down);
  return { left, top, isOnPage };
}
