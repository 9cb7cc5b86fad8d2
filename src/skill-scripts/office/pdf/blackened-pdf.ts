import { rm } from "node:fs/promises";
import { PDFDocument } from "pdf-lib";
import * as z from "zod";
import {
  type DrawnGlyph,
  followGlyphs,
  hasTextFromTheRight,
  inWrittenOrder,
  isTurned,
} from "../../../shared/pdf-glyphs/index.ts";
import { convertWithLibreOffice } from "../libre-office.ts";
import { checked, extensionOf, type OfficeCall, pageNumbers, refusal } from "../office-call.ts";
import { readDocument } from "../office-package.ts";
import { type Box, cellsOf, type Ink, inkOf, isChinese, partedByLines } from "./chinese-cells.ts";
import { readPdf } from "./existing-pdf.ts";
import { type ScannedWord, wordsOnScans } from "./scanned-words.ts";
import { folderOfPictures, openPdf, type Painting } from "./shown-pages.ts";

/** In points from the top left of the page as it is shown. */
const boxSchema = z
  .tuple([
    z.coerce.number().int().positive(),
    z.coerce.number(),
    z.coerce.number(),
    z.coerce.number().positive(),
    z.coerce.number().positive(),
  ])
  .transform(([page, x, y, width, height]) => ({ page, x, y, width, height }));

const NOT_FOUND =
  "Nothing was written. Write a phrase as its page shows it, and give a box for what stands in a picture or a scan.";
/** Fine enough for print. */
const PIXELS_PER_POINT = 2.5;
const JPEG_QUALITY = 75;
// In font sizes: how far letters reach beyond their base line, and what is added on each side.
const ABOVE = 1;
const BELOW = 0.3;
const BESIDE = 0.1;
const APART = 0.15;
/** In heights of a scanned word. */
const ABOUT_SCANNED = 0.2;
/** In percent. Clean print is recognised with more than 90. */
const DOUBTFUL = 75;
const MOST_DOUBTFUL = 30;
const MOST_STAMPED_LETTERS = 300;
/** The shell tool ends after two minutes. */
const MOST_READING_MS = 80_000;
/** An A4 page at 100 dots an inch has nearly a million. */
const LEAST_SCAN_PIXELS = 800_000;

/**
 * A copy that holds pictures of the pages alone, so that nothing is left below the black, behind the pages or in the
 * file's properties. Nor is anything left in the workspace: what is to be hidden comes with the command, an Office file needs no
 * PDF of its own before, and the pictures go that were drawn of the pages to look for it.
 */
export async function blacken(call: OfficeCall) {
  const source = call.input();
  const from = extensionOf(source);
  const content = await (from === ".pdf" ? readPdf(source, call.env) : readDocument(source));
  const phrases: string[] = [];
  while (call.wordsLeft > 1) phrases.push(call.word());
  const boxes = (call.options.box ?? []).map((box) => checked(box.split(","), boxSchema, `--box ${box}`));
  if (phrases.length + boxes.length === 0 || phrases.some((phrase) => !phrase.trim())) throw call.misuse();
  const opened = await openPdf(
    from === ".pdf" ? content : await convertWithLibreOffice(content, { from, to: ".pdf" }, call.env),
  );
  const { document, library, paint } = opened;
  try {
    for (const { page } of boxes) pageNumbers(String(page), document.numPages);
    const blackened = Object.fromEntries(phrases.map((phrase) => [phrase, 0]));
    const pagesWithoutText: number[] = [];
    const scannedPages: number[] = [];
    const hiddenSigns = new Set<DrawnGlyph | ScannedWord>();
    let readable = "";
    for (let number = 1; number <= document.numPages; number += 1) {
      const page = await document.getPage(number);
      const glyphs: DrawnGlyph[] = [];
      const drawn = await page.getOperatorList();
      followGlyphs(drawn, page, library, (glyph) => glyphs.push(glyph));
      const letters = glyphs.filter(({ text }) => text.trim()).length;
      if (!letters) pagesWithoutText.push(number);
      // A scan may bear a stamp as text.
      const picture = drawn.fnArray.findIndex(
        (operation, index) =>
          operation === library.OPS.paintImageXObject &&
          drawn.argsArray[index][1] * drawn.argsArray[index][2] >= LEAST_SCAN_PIXELS,
      );
      if (!letters || (letters < MOST_STAMPED_LETTERS && picture >= 0)) scannedPages.push(number);
      for (const phrase of phrases)
        for (const place of placesOf(phrase, glyphs)) {
          blackened[phrase] = (blackened[phrase] ?? 0) + 1;
          boxes.push(...place.map((glyph) => ({ page: number, ...boxAround(glyph) })));
          for (const glyph of place) hiddenSigns.add(glyph);
        }
      readable += `${readableText(glyphs, hiddenSigns)}\n`;
    }
    const onScans: PlaceOnScan[] = [];
    const startedAt = Date.now();
    const scans = phrases.length
      ? await wordsOnScans(opened, scannedPages, call.env)
      : new Map<number, ScannedWord[]>();
    for (const [page, words] of scans) {
      for (const found of placesOnScan(page, words, phrases)) {
        blackened[found.phrase] = (blackened[found.phrase] ?? 0) + 1;
        onScans.push(found);
        for (const word of found.place) hiddenSigns.add(word);
      }
      readable += `${words.map((word) => (hiddenSigns.has(word) ? "" : word.text)).join(" ")}\n`;
    }
    let readingMs = Date.now() - startedAt;
    const missing = phrases.filter((phrase) => !blackened[phrase]);
    if (missing.length) throw refusal("TEXT_NOT_FOUND", NOT_FOUND, { missing });

    const pictures: Picture[] = [];
    const paintPage = async (number: number) => {
      const painting = await paint(await document.getPage(number), PIXELS_PER_POINT);
      const { canvas, context, width, height, scale } = painting;
      context.setTransform(1, 0, 0, 1, 0, 0);
      const places = onScans.filter(({ page }) => page === number);
      if (places.length) {
        const [across, down] = [Math.floor(width * scale), Math.floor(height * scale)];
        const ink = inkOf(context.getImageData(0, 0, across, down).data, across, down, scale);
        for (const place of places) place.covered = coversOf(place, ink);
      }
      const covers = places.flatMap(({ covered = [] }) => covered);
      context.fillStyle = "black";
      for (const box of [...boxes.filter(({ page }) => page === number), ...covers])
        fillWholePixels(context, box, scale);
      pictures[number - 1] = { jpeg: await canvas.encode("jpeg", JPEG_QUALITY), width, height };
    };
    for (let number = 1; number <= document.numPages; number += 1) await paintPage(number);
    let pdf = await pdfOf(pictures);

    const notChecked = new Set(onScans.map(({ page }) => page));
    let stillReadable: Left[] = [];
    for (let toRead = [...notChecked]; toRead.length; ) {
      const begunAt = Date.now();
      if (begunAt - startedAt + readingMs > MOST_READING_MS) break;
      const readAgain = await readBack(await pdf.save(), toRead, call.env);
      readingMs = Date.now() - begunAt;
      for (const page of readAgain.keys()) notChecked.delete(page);
      // What was not recognised at first may be now.
      const found = [...readAgain].flatMap(([page, words]) => placesOnScan(page, words, phrases));
      const parts = partsBeside(onScans, readAgain);
      stillReadable = [...stillReadable.filter(({ page }) => !readAgain.has(page)), ...parts];
      const coversOn = (number: number) =>
        onScans.flatMap(({ page, covered = [] }) => (page === number ? covered : []));
      // Each word of a name may have a black of its own.
      const isNew = ({ page, place }: PlaceOnScan) =>
        place.some((word) => !coversOn(page).some((box) => isOver(box, word)));
      stillReadable.push(...found.filter((one) => !isNew(one)).map(leftAt));
      const fresh = found.filter(isNew);
      for (const { phrase } of fresh) blackened[phrase] = (blackened[phrase] ?? 0) + 1;
      onScans.push(...fresh);
      toRead = [...new Set(fresh.map(({ page }) => page))];
      for (const page of toRead) {
        notChecked.add(page);
        await paintPage(page);
      }
      if (toRead.length) pdf = await pdfOf(pictures);
    }
    await rm(folderOfPictures(content, call.cwd), { recursive: true, force: true });
    const partsLeft = partsIn(readable, phrases);
    const told = { pdf, blackened, ...(Object.keys(partsLeft).length && { partsLeft }), pagesWithoutText };
    if (!phrases.length || !scannedPages.length) return told;
    const notRecognised = scannedPages.filter((page) => !scans.has(page));
    const doubtfulWords = [...scans]
      .flatMap(([page, words]) => words.map((word) => ({ page, ...word })))
      .filter(({ text, confidence }) => confidence < DOUBTFUL && /[\p{L}\p{N}]/u.test(text))
      .sort((one, other) => one.confidence - other.confidence)
      .slice(0, MOST_DOUBTFUL)
      .map(({ page, text, x, y, width, height }) => ({
        text,
        box: boxText(page, { x, y, width, height }),
      }));
    return {
      ...told,
      ...(stillReadable.length && {
        stillReadable: stillReadable.map(({ text, page, word }) => ({ text, box: boxText(page, word) })),
      }),
      ...(notChecked.size && { notChecked: [...notChecked] }),
      notRecognised,
      doubtfulWords,
    };
  } finally {
    await document.destroy();
  }
}

interface PlaceOnScan {
  readonly page: number;
  readonly phrase: string;
  readonly place: readonly ScannedWord[];
  readonly words: readonly ScannedWord[];
  covered?: readonly Box[];
}

const coversOf = ({ place, words }: PlaceOnScan, ink: Ink): Box[] =>
  partedByLines(place).flatMap((part) =>
    part.every(({ text }) => isChinese(text)) ? [cellsOf(part, words, ink)] : part.map(widened),
  );

async function readBack(content: Uint8Array, pages: readonly number[], env: OfficeCall["env"]) {
  const copy = await openPdf(Buffer.from(content));
  try {
    return await wordsOnScans(copy, pages, env);
  } finally {
    await copy.document.destroy();
  }
}

interface Left {
  readonly text: string;
  readonly page: number;
  readonly word: Box;
}

const leftAt = ({ phrase, page, place: [word] }: PlaceOnScan): Left => ({
  text: phrase,
  page,
  word: word ?? { x: 0, y: 0, width: 0, height: 0 },
});

const placesOnScan = (
  page: number,
  words: readonly ScannedWord[],
  phrases: readonly string[],
): PlaceOnScan[] => {
  const signs = words.map((word) => ({ text: word.text, glyphs: [word] }));
  return phrases.flatMap((phrase) =>
    placesIn(signs, phrase).map((place) => ({ page, phrase, place, words })),
  );
};

/** Chinese characters of a name that are read beside its black, which itself is read as 一. */
const partsBeside = (
  places: readonly PlaceOnScan[],
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
): Left[] =>
  places.flatMap(({ page, phrase, covered = [] }) =>
    (scans.get(page) ?? [])
      .filter(({ text }) =>
        [...text].some((sign) => isChinese(sign) && sign !== "一" && phrase.includes(sign)),
      )
      .filter((word) => covered.some((box) => touches(box, word)))
      .map((word) => ({ text: word.text, page, word })),
  );

const isOver = (box: Box, { x, y, width, height }: Box) =>
  x + width / 2 > box.x &&
  x + width / 2 < box.x + box.width &&
  y + height / 2 > box.y &&
  y + height / 2 < box.y + box.height;

interface Picture {
  readonly jpeg: Buffer;
  readonly width: number;
  readonly height: number;
}

async function pdfOf(pictures: readonly Picture[]) {
  const pdf = await PDFDocument.create({ updateMetadata: false });
  for (const { jpeg, width, height } of pictures)
    pdf.addPage([width, height]).drawImage(await pdf.embedJpg(jpeg), { width, height });
  return pdf;
}

/** The recogniser places a character up to its own width beside itself. */
const touches = (box: Box, word: Box) =>
  word.x < box.x + box.width + box.height / 2 &&
  word.x + word.width > box.x - box.height / 2 &&
  word.y + word.height / 2 > box.y &&
  word.y + word.height / 2 < box.y + box.height;

const boxText = (page: number, { x, y, width, height }: Box) =>
  [page, x, y, width, height].map(Math.round).join();

function readableText(glyphs: readonly DrawnGlyph[], hidden: ReadonlySet<unknown>): string {
  let [right, line] = [0, 0];
  const upright = inWrittenOrder(glyphs).map((sign) => {
    const isApart = Math.abs(sign.y - line) > sign.fontSize / 2 || sign.left - right > APART * sign.fontSize;
    [right, line] = [sign.right, sign.y];
    return (isApart ? "\n" : "") + (sign.glyphs.some((glyph) => hidden.has(glyph)) ? " " : sign.text);
  });
  const turned = glyphs.filter(isTurned).map((glyph) => {
    const isApart = Math.hypot(glyph.left - right, glyph.y - line) > APART * glyph.fontSize;
    [right, line] = [glyph.right, glyph.rightY];
    return (isApart ? "\n" : "") + (hidden.has(glyph) ? " " : glyph.text);
  });
  const sideways = turned.join("").replace(/\S+/g, (word) =>
    // Such letters are drawn from the left.
    hasTextFromTheRight(word) ? [...word].reverse().join("") : word,
  );
  return `${upright.join("")}\n${sideways}`;
}

/** Shorter ones stand for many things. */
const LEAST_DIGITS = 6;

/**
 * Single words of a name that stand by themselves, such as the surname alone, and the digits of a telephone or account
 * number in another grouping: whoever hides the whole means them.
 */
function partsIn(text: string, phrases: readonly string[]): Record<string, number> {
  const unmarked = text.normalize("NFKD").replace(/\p{M}/gu, "");
  const parts = phrases.flatMap((phrase) => {
    const words = phrase.match(/[\p{L}\p{M}]+/gu) ?? [];
    return words.length > 1 ? words.filter((word) => word.length > 2 && /[\p{Lu}\p{Lo}]/u.test(word)) : [];
  });
  const counts = parts.map((part) => {
    // A line end may part it.
    const letters = [...plain(part)].join("[\\s\\p{Pd}\u00ad]*");
    const places = unmarked.match(new RegExp(`(?<!\\p{L})${letters}(?!\\p{L})`, "giu"));
    return [part, places?.length ?? 0] as const;
  });
  const numbers = phrases.map((phrase) => {
    // A country's code, of up to three digits, takes the place of the first zero.
    const isAbroad = /^\s*(?:\+|00)/.test(phrase);
    const digits = phrase
      .replace(/\D/g, "")
      .replace(/^0+/, "")
      .slice(isAbroad ? 3 : 0);
    const grouped = new RegExp([...digits].join("[^\\p{L}\\p{N}]{0,3}"), "gu");
    return [phrase, digits.length < LEAST_DIGITS ? 0 : (unmarked.match(grouped)?.length ?? 0)] as const;
  });
  return Object.fromEntries([...counts, ...numbers].filter(([, count]) => count));
}

/** A pixel that is black in part would be darker where two boxes meet, and so tell how wide each letter is. */
function fillWholePixels(context: Painting["context"], box: Box, scale: number): void {
  const [left, top] = [Math.floor(box.x * scale), Math.floor(box.y * scale)];
  const [right, bottom] = [Math.ceil((box.x + box.width) * scale), Math.ceil((box.y + box.height) * scale)];
  context.fillRect(left, top, right - left, bottom - top);
}

/**
 * Without what the same name is often written with or without, such as the hyphen where a line ends. A document may
 * name a bracket by its look.
 */
const plain = (text: string) =>
  text
    .normalize("NFKD")
    .replace(/[\s\p{M}\p{Pd}\u00ad]/gu, "")
    .replace(/[’‘ʼ]/g, "'")
    .replace(/[)\]}»]/g, (bracket) => "([{«".charAt(")]}»".indexOf(bracket)))
    .toLowerCase();

/** The glyphs of each place where it stands, blanks included. */
function placesOf(phrase: string, glyphs: readonly DrawnGlyph[]): DrawnGlyph[][] {
  const turned = glyphs.filter(isTurned).map((glyph) => ({ text: glyph.text, glyphs: [glyph] }));
  const orders = [inWrittenOrder(glyphs), turned];
  // Such letters are drawn from the left.
  if (hasTextFromTheRight(phrase)) orders.push(turned.toReversed());
  return orders.flatMap((signs) => placesIn(signs, phrase));
}

function placesIn<Glyph>(
  signs: readonly { readonly text: string; readonly glyphs: readonly Glyph[] }[],
  phrase: string,
): Glyph[][] {
  const letters = signs.flatMap(({ text }, index) =>
    Array.from(plain(text), (letter) => ({ letter, index })),
  );
  const wanted = [...plain(phrase)];
  if (!wanted.length) return [];
  return letters.flatMap(({ index }, start) => {
    const isThere = wanted.every((letter, offset) => letters[start + offset]?.letter === letter);
    const end = letters[start + wanted.length - 1]?.index ?? index;
    return isThere ? [signs.slice(index, end + 1).flatMap((sign) => sign.glyphs)] : [];
  });
}

/** What is recognised ends at the letters' edges at best. */
function widened({ x, y, width, height }: ScannedWord) {
  const by = height * ABOUT_SCANNED;
  return { x: x - by, y: y - by, width: width + 2 * by, height: height + 2 * by };
}

function boxAround({ left, right, y, rightY, fontSize, up: [across, down] }: DrawnGlyph) {
  const heights = [ABOVE, -BELOW];
  const xs = heights.flatMap((height) => [left + height * across, right + height * across]);
  const ys = heights.flatMap((height) => [y + height * down, rightY + height * down]);
  const [x, top] = [Math.min(...xs) - BESIDE * fontSize, Math.min(...ys) - BESIDE * fontSize];
  return {
    x,
    y: top,
    width: Math.max(...xs) + BESIDE * fontSize - x,
    height: Math.max(...ys) + BESIDE * fontSize - top,
  };
}
