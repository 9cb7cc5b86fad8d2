import { readFile } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { pagesOfScan, type ScanPage, sizeWithin } from "../../../shared/scan-pages/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { isPhonePhoto } from "../document-format.ts";
import { tellScanProgress } from "../scan-progress.ts";
import { isBlank } from "./blank-picture.ts";
import { keptText } from "./kept-texts.ts";
import { isReadToJudge, joinParts, ourWords } from "./markdown.ts";
import { turned, UNPACKED, withoutGrain } from "./parts-of-picture.ts";
import { phonePhotoToJpeg } from "./phone-photo.ts";
import {
  LAST_END_SECONDS,
  LAST_START_SECONDS,
  MAX_EDGE_PIXELS,
  pagesText,
  type Reading,
  unlessItFails,
  withRecognisedNote,
} from "./reading.ts";
import { FEW_LETTERS, lettersIn } from "./recognised-lines.ts";
import { textOfPapers } from "./recognised-text.ts";
import { type Recognizer, startRecognizer, USUAL_DPI } from "./recognizer.ts";
import { secondReadings } from "./second-reading.ts";
import { separatePapers } from "./separate-papers.ts";
import { sideBySide } from "./side-by-side.ts";

/** Each takes a processor, and the memory for its languages. */
export const MAX_RECOGNIZERS = Math.min(4, Math.ceil(availableParallelism() / 2));
/** In degrees. A scan stands on its head more often than it lies on its side. */
const TURNS = [0, 180, 90, 270];
/** Many pictures that cannot be read must not wait for it. */
const LAST_SEARCH_SECONDS = 75;
/** Nobody should take it again for that. */
const LATE_PICTURE = "[Not read in time. What it shows is not known: read it in a call of its own.]";
/** Of the time that there is. A page that is begun later would hardly be read. */
const LAST_WORDS_START = 0.75;

const idle: Recognizer[] = [];
const waiting: { readonly file: number; readonly goOn: () => void }[] = [];
let taken = 0;
let fileCount = 0;

/** Numbers the files of a call. An earlier one gets the next recogniser: its text is printed before all others. */
export const nextFile = (): number => fileCount++;

/** All files of a call share the recognisers, which take seconds to start and end with the script. */
async function withRecognizer<Result>(file: number, work: (recognizer: Recognizer) => Promise<Result>) {
  while (taken === MAX_RECOGNIZERS) await new Promise<void>((goOn) => waiting.push({ file, goOn }));
  taken += 1;
  try {
    const recognizer = idle.pop() ?? (await startRecognizer());
    try {
      const result = await work(recognizer);
      idle.push(recognizer);
      return result;
    } catch (error) {
      // It may never answer again.
      recognizer.end();
      throw error;
    }
  } finally {
    taken -= 1;
    waiting.sort((one, other) => one.file - other.file);
    waiting.shift()?.goOn();
  }
}

/** Undefined when the time is over before: one page that resists must not cost all that was read. */
const beforeSecond = <Result>(lastSecond: number, work: Promise<Result>): Promise<Result | undefined> =>
  withinTime(work, 1000 * (lastSecond - process.uptime()), () => undefined);

/**
 * Null when it can't be recognised, or not with certainty, and undefined when there is no time left. One that `mayBePhoto` is only read
 * where a quick look finds a text, since a photo without any takes longest.
 */
export async function readPicture(
  file: number,
  picture: Buffer,
  dotsPerInch: number,
  isReadTwice = false,
  mayBePhoto = false,
): Promise<string | null | undefined> {
  const read = (part: Buffer) =>
    beforeSecond(
      LAST_END_SECONDS,
      unlessItFails(
        withRecognizer(file, (recognizer) => readUpright(recognizer, part, dotsPerInch, isReadTwice)),
      ),
    );
  if (await isBlank(picture)) return "";
  const kept = await keptText(picture, dotsPerInch);
  const known = await kept.find(isReadTwice);
  if (known !== null) return known;
  if (mayBePhoto) {
    const look = withRecognizer(file, (recognizer) => recognizer.findSureWords(picture, dotsPerInch));
    const seen = await beforeSecond(LAST_END_SECONDS, unlessItFails(look));
    if (!seen || lettersIn(seen) < FEW_LETTERS) return seen;
  }
  const papers = await separatePapers(picture);
  const texts = await Promise.all(papers.map((paper) => paper && read(paper)));
  const isMissing = !texts.some(Boolean) && texts.includes(undefined);
  const text = texts.length === 1 ? texts[0] : isMissing ? undefined : textOfPapers(texts);
  // What failed may come out better the next time, and so may what was compared in haste, or not turned for lack of time.
  const wasInHaste =
    process.uptime() >= LAST_SEARCH_SECONDS && (isReadTwice || lettersIn(text ?? "") < FEW_LETTERS);
  const isWhole = texts.every((one) => typeof one === "string") && !wasInHaste;
  if (text && isWhole) await kept.keep(text, isReadTwice);
  return text;
}

/**
 * Enough to compare a picture with a text, in a fraction of the time that it takes to read it. Empty for one that isn't clear, and when
 * there is no time left.
 */
export async function glanceAt(picture: Buffer, dotsPerInch: number): Promise<string> {
  const work = withRecognizer(nextFile(), (recognizer) => recognizer.findTurn(picture, dotsPerInch, TURNS));
  return (await beforeSecond(LAST_END_SECONDS, unlessItFails(work)))?.text ?? "";
}

/** Of the last picture that was searched for it. Undefined while all stood upright. */
let lastTurn: number | undefined;
/** Whether the last picture was read so, as the next page of the same book will be. */
let isInColumns = false;

/** The text of a picture that may also lie on its side, or stand on its head. */
async function readUpright(
  recognizer: Recognizer,
  picture: Buffer,
  dotsPerInch: number,
  isReadTwice: boolean,
): Promise<string | null> {
  const read = (upright: Buffer) => recognizer[isReadTwice ? "readTwice" : "read"](upright, dotsPerInch);
  const readColumns = () => recognizer.readColumns(picture, dotsPerInch);
  const columnsAgain = isInColumns ? await readColumns() : null;
  if (columnsAgain !== null) return columnsAgain;
  const isFirst = lastTurn === undefined;
  const asGiven = isFirst ? await read(picture) : null;
  const isLate = process.uptime() > LAST_SEARCH_SECONDS;
  if (isFirst && (isLate || lettersIn(asGiven ?? "") >= FEW_LETTERS)) return asGiven;
  const columns = isFirst && !isInColumns ? await readColumns() : null;
  isInColumns = columns !== null;
  if (columns !== null) return columns;
  const turns = isFirst ? TURNS.slice(1) : [...new Set([lastTurn ?? 0, ...TURNS])];
  const turn = (await recognizer.findTurn(picture, dotsPerInch, turns))?.turn;
  lastTurn = turn ?? lastTurn;
  const upright = turn ? await turned(picture, turn) : picture;
  const text = turn || !isFirst ? await read(upright) : asGiven;
  if (text !== null || process.uptime() > LAST_SEARCH_SECONDS) return text;
  return await read(await withoutGrain(upright));
}

/** 0 where it isn't clear. The pages of a stack lie alike. */
async function turnOf(recognizer: Recognizer, picture: Buffer, dotsPerInch: number): Promise<number> {
  const turns = [...new Set([0, lastTurn ?? 0, ...TURNS])];
  const turn = (await recognizer.findTurn(picture, dotsPerInch, turns))?.turn ?? 0;
  lastTurn = turn || lastTurn;
  return turn;
}

/** As `readUpright` reads them: a text that was read there is found here too. */
async function wordsOn(recognizer: Recognizer, picture: Buffer, dotsPerInch: number) {
  const words = await recognizer.placeWords(picture, dotsPerInch);
  if (words || process.uptime() > LAST_SEARCH_SECONDS) return words;
  const smooth = await withoutGrain(picture);
  const { default: sharp } = await import("sharp");
  const [given, smaller] = await Promise.all([picture, smooth].map((one) => sharp(one).metadata()));
  const scale = (given?.width ?? 1) / (smaller?.width ?? 1);
  const found = await recognizer.placeWords(smooth, dotsPerInch);
  return (
    found?.map(({ left, top, right, bottom, ...word }) => ({
      ...word,
      left: scale * left,
      top: scale * top,
      right: scale * right,
      bottom: scale * bottom,
    })) ?? null
  );
}

/**
 * Of each picture, or by how many degrees it has to be turned first. Null for one that is not recognised with certainty, or not in time.
 */
export function placeWords(files: readonly string[], dotsPerInch: number, seconds: number) {
  return sideBySide(files, MAX_RECOGNIZERS, async (file) => {
    if (process.uptime() >= LAST_WORDS_START * seconds) return null;
    const picture = await readFile(file);
    const placed = withRecognizer(0, async (recognizer) => {
      // To read a page that lies on its side takes many times as long as a look at it.
      const turn = await turnOf(recognizer, picture, dotsPerInch);
      return turn || (await wordsOn(recognizer, picture, dotsPerInch));
    });
    return (await beforeSecond(seconds, unlessItFails(placed))) ?? null;
  });
}

/** In degrees, after which each picture's text stands upright. 0 where that isn't clear, and null where it isn't found in time. */
export function turnsOf(files: readonly string[], seconds: number) {
  return sideBySide(files, MAX_RECOGNIZERS, async (file) => {
    if (process.uptime() >= LAST_WORDS_START * seconds) return null;
    const found = withRecognizer(0, async (recognizer) => {
      return turnOf(recognizer, await drawn(await pictureIn(file)), USUAL_DPI);
    });
    return (await beforeSecond(seconds, unlessItFails(found))) ?? null;
  });
}

async function pictureIn(filePath: string): Promise<Buffer> {
  const stored = await readFile(filePath);
  return isPhonePhoto(filePath) ? await phonePhotoToJpeg(stored) : stored;
}

/** As it was taken, and no larger than the recogniser takes it. */
async function drawn(
  picture: Buffer,
  scanned: ScanPage | undefined = pagesOfScan(picture)[0],
): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const upright = sharp(picture, { page: scanned?.page ?? 0 }).rotate();
  const sized = upright.resize(sizeWithin(scanned, MAX_EDGE_PIXELS));
  return await sized.flatten({ background: "#ffffff" }).png(UNPACKED).toBuffer();
}

/** A fax or a scan that was saved as TIFF may have many pages. */
export async function readImage(filePath: string): Promise<Reading> {
  const file = nextFile();
  const given = await pictureIn(filePath);
  // The decoder does not know bitmaps, and the recogniser does.
  const isBitmap = given.toString("latin1", 0, 2) === "BM";
  const decode = () => withRecognizer(file, (recognizer) => recognizer.decode(given));
  const bytes = isBitmap ? await beforeSecond(LAST_END_SECONDS, decode()) : given;
  if (!bytes) return { text: ourWords(LATE_PICTURE), unread: "picture" };
  const pages = pagesOfScan(bytes);
  const count = Math.max(1, pages.length);
  const texts: string[] = [];
  const unread: number[] = [];
  let wasLate = false;
  const hasTimeForSecond = secondReadings(count);
  let areReadTwice = true;
  for (let page = 0; page < count; page++) {
    tellScanProgress({ pagesRead: page, pages: count });
    const isLate = process.uptime() > LAST_START_SECONDS;
    const isReadTwice = hasTimeForSecond();
    areReadTwice &&= isReadTwice;
    const read = async () =>
      readPicture(file, await drawn(bytes, pages[page]), USUAL_DPI, isReadTwice, isReadToJudge());
    const text = isLate ? undefined : await (count > 1 ? unlessItFails(read()) : read());
    if (text === null || text === undefined) unread.push(page + 1);
    wasLate ||= text === undefined;
    if (text) texts.push(count > 1 ? joinParts([ourWords(`## Page ${page + 1}`), text]) : text);
  }
  return {
    text:
      texts.length > 0
        ? withRecognisedNote(joinParts(texts), areReadTwice)
        : wasLate
          ? ourWords(LATE_PICTURE)
          : "",
    unread: unread.length === 0 ? "" : count > 1 ? pagesText(unread) : "picture",
  };
}
