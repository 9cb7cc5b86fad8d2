import { copyFile, mkdtemp, readFile, rm } from "node:fs/promises";
import { createRequire } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Line, Page, PSM, Worker } from "tesseract.js";
import { joinParts, markdownTable } from "./markdown.ts";
import { findTables } from "./pdf-tables.ts";
import { gapBetween, type PlacedText } from "./placed-text.ts";
import { LAST_START_SECONDS, MAX_EDGE_PIXELS, pagesText, RECOGNISED_NOTE, type Reading } from "./reading.ts";

const LATIN_FIRST = ["eng", "deu", "chi_sim"];
/** Reads Chinese better and loses English. */
const CHINESE_FIRST = ["chi_sim", "eng"];
const ARABIC = ["ara", "eng"];
const LANGUAGES = new Set([...LATIN_FIRST, ...CHINESE_FIRST, ...ARABIC]);

/** In percent. Scripts that the data does not know come out as nonsense at up to 61, and clean print at 82 and more. */
const LEAST_CONFIDENCE = 70;
/** In line heights. Words of one cell stand nearer. */
const CELL_GAP = 0.9;
/** Of a screen, which is what a picture without a resolution usually shows. */
const SCREEN_DPI = 96;

/** The shell tool ends after two minutes, and the pages have to be drawn too. */
const LAST_WORDS_SECONDS = 75;

/** The recogniser sets blanks between Chinese words. */
const BLANK_IN_CHINESE = /(?<=[\p{sc=Han}，。、：；！？（）]) +(?=[\p{sc=Han}，。、：；！？（）])/gu;

/** In the picture's pixels. */
export interface PlacedWord {
  readonly text: string;
  /** In percent. */
  readonly confidence: number;
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

export interface Recognizer {
  /** Null for a picture whose characters are not recognised with certainty; empty for one without any. */
  read(picture: Buffer, dotsPerInch: number): Promise<string | null>;
  /** Where each word stands. Null as with `read`. */
  placeWords(picture: Buffer, dotsPerInch: number): Promise<PlacedWord[] | null>;
  close(): Promise<unknown>;
}

export async function startRecognizer(): Promise<Recognizer> {
  const { default: tesseract } = await import("tesseract.js");
  // It takes the data of all its languages from one folder, and reads it again when they change.
  const langPath = await mkdtemp(path.join(tmpdir(), "tovix-ocr-"));
  const removeData = () => rm(langPath, { recursive: true, force: true });
  try {
    for (const language of LANGUAGES) {
      const name = `${language}.traineddata.gz`;
      const data = createRequire(import.meta.url).resolve(
        `@tesseract.js-data/${language}/4.0.0_best_int/${name}`,
      );
      await copyFile(data, path.join(langPath, name));
    }
    // Without a handler a failure is thrown where nobody can catch it, beside the rejected call.
    const options = { langPath, cacheMethod: "none", errorHandler: console.error };
    // It complains of a language without a name when it changes to Chinese, and then reads that well.
    const quiet = "debug_file /dev/null";
    const worker = await tesseract.createWorker(LATIN_FIRST, tesseract.OEM.LSTM_ONLY, options, quiet);
    const recognize = recognizerWith(worker, tesseract.PSM.AUTO);
    return {
      async read(picture, dotsPerInch) {
        const page = await recognize(picture, dotsPerInch);
        return page && textOf(page);
      },
      async placeWords(picture, dotsPerInch) {
        const page = await recognize(picture, dotsPerInch);
        return page && (await wordsOf(page, picture));
      },
      close: () => worker.terminate().finally(removeData),
    };
  } catch (error) {
    await removeData();
    throw error;
  }
}

/** The languages that served a page come first for the next one: a scan rarely changes them. */
function recognizerWith(worker: Worker, pageMode: PSM) {
  let loaded = LATIN_FIRST;
  let preferred = LATIN_FIRST;
  return async (picture: Buffer, dotsPerInch: number): Promise<Page | null> => {
    const readAs = async (languages: string[]): Promise<Page> => {
      if (languages !== loaded) await worker.reinitialize(languages.join("+"));
      loaded = languages;
      // Told nothing, it guesses, and takes ruled tables and chats for drawings.
      await worker.setParameters({ tessedit_pageseg_mode: pageMode, user_defined_dpi: `${dotsPerInch}` });
      // A paper that lies askew in a photo would lose whole lines, and nothing would tell of them.
      return (await worker.recognize(picture, { rotateAuto: true }, { text: true, blocks: true })).data;
    };
    let best = await readAs(preferred);
    for (const languages of [LATIN_FIRST, ARABIC].filter((one) => one !== preferred)) {
      if (best.confidence >= LEAST_CONFIDENCE) break;
      const page = await readAs(languages);
      if (page.confidence <= best.confidence) continue;
      best = page;
      preferred = languages;
    }
    if (preferred === LATIN_FIRST && isMostlyChinese(best.text)) {
      const page = await readAs(CHINESE_FIRST);
      if (page.confidence >= LEAST_CONFIDENCE) {
        best = page;
        preferred = CHINESE_FIRST;
      }
    }
    return best.text.trim() && best.confidence < LEAST_CONFIDENCE ? null : best;
  };
}

function isMostlyChinese(text: string): boolean {
  const letters = text.match(/\p{L}/gu) ?? [];
  return (text.match(/\p{sc=Han}/gu)?.length ?? 0) > letters.length / 2;
}

const cleaned = (text: string): string => text.replace(BLANK_IN_CHINESE, "").trim();

/** The lines, and what stands in columns once more as a table: a line alone does not show which cell is empty. */
function textOf({ text, blocks }: Page): string {
  const lines = (blocks ?? []).flatMap(({ paragraphs }) =>
    paragraphs.flatMap((paragraph) => paragraph.lines),
  );
  const tables = findTables(lines.flatMap(cellsOfLine));
  return joinParts([cleaned(text).replace(/\n\s*\n/g, "\n"), ...tables.map(markdownTable)]);
}

/** It reads a page that lies askew after it has turned it, so the places are turned back. */
async function wordsOf({ blocks, rotateRadians }: Page, picture: Buffer): Promise<PlacedWord[]> {
  const { default: sharp } = await import("sharp");
  const { width = 0, height = 0 } = await sharp(picture).metadata();
  const [sine, cosine] = [Math.sin(rotateRadians ?? 0), Math.cos(rotateRadians ?? 0)];
  return (blocks ?? [])
    .flatMap(({ paragraphs }) => paragraphs.flatMap(({ lines }) => lines.flatMap(({ words }) => words)))
    .map(({ text, confidence, bbox: { x0, x1, y0, y1 } }) => {
      const corners = [x0, x1].flatMap((x) => [y0, y1].map((y) => [x - width / 2, y - height / 2] as const));
      const xs = corners.map(([x, y]) => x * cosine + y * sine + width / 2);
      const ys = corners.map(([x, y]) => y * cosine - x * sine + height / 2);
      return {
        ...{ text, confidence: Math.round(confidence) },
        ...{ left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) },
      };
    });
}

function cellsOfLine({ words, bbox }: Line): PlacedText[] {
  const cells: PlacedText[] = [];
  for (const word of words) {
    const cell: PlacedText = {
      text: word.text,
      left: word.bbox.x0,
      right: word.bbox.x1,
      y: bbox.y1,
      lastY: bbox.y1,
      lineCount: 1,
      fontSize: bbox.y1 - bbox.y0,
    };
    const last = cells.at(-1);
    if (!last || gapBetween(cell, last) > CELL_GAP) cells.push(cell);
    else cells[cells.length - 1] = { ...last, text: cleaned(`${last.text} ${word.text}`), right: cell.right };
  }
  return cells;
}

/** Of each picture for which there is time. */
export async function* placeWords(files: readonly string[], dotsPerInch: number) {
  const recognizer = await startRecognizer();
  for (const file of files)
    if (process.uptime() < LAST_WORDS_SECONDS)
      yield await recognizer.placeWords(await readFile(file), dotsPerInch);
  await recognizer.close();
}

/** A fax or a scan that was saved as TIFF may have many pages. */
export async function readImage(filePath: string): Promise<Reading> {
  const { default: sharp } = await import("sharp");
  const bytes = await readFile(filePath);
  // The decoder does not know bitmaps, and the recogniser does.
  const isBitmap = bytes.toString("latin1", 0, 2) === "BM";
  const { pages = 1, format } = isBitmap ? {} : await sharp(bytes).metadata();
  const count = format === "tiff" ? pages : 1;
  const limits = {
    width: MAX_EDGE_PIXELS,
    height: MAX_EDGE_PIXELS,
    fit: "inside",
    withoutEnlargement: true,
  } as const;
  const recognizer = await startRecognizer();
  const texts: string[] = [];
  const unread: number[] = [];
  try {
    for (let page = 0; page < count; page++) {
      const drawn = () =>
        sharp(bytes, { page }).rotate().resize(limits).flatten({ background: "#ffffff" }).png().toBuffer();
      const isLate = process.uptime() > LAST_START_SECONDS;
      const text = isLate ? null : await recognizer.read(isBitmap ? bytes : await drawn(), SCREEN_DPI);
      if (text === null) unread.push(page + 1);
      if (text) texts.push(count > 1 ? `## Page ${page + 1}\n\n${text}` : text);
    }
  } finally {
    await recognizer.close();
  }
  return {
    text: texts.length > 0 ? joinParts([RECOGNISED_NOTE, ...texts]) : "",
    unread: unread.length === 0 ? "" : count > 1 ? pagesText(unread) : "picture",
  };
}
