import { readFile } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { fileURLToPath } from "node:url";
import { setFlagsFromString } from "node:v8";
import type { Worker as Thread } from "node:worker_threads";
import type { Bbox, Line, Page, PSM, Word, Worker } from "tesseract.js";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { isPhonePhoto } from "../document-format.ts";
import { tellScanProgress } from "../scan-progress.ts";
import { adjacentPapers } from "./adjacent-papers.ts";
import { withAmountsReadAlone } from "./amounts-alone.ts";
import { inReadingOrder, isMostlyArabic } from "./arabic.ts";
import { isBlank } from "./blank-picture.ts";
import { withoutDamagedFigures } from "./damaged-figures.ts";
import { withSignsOfFigures } from "./figure-signs.ts";
import {
  isBeside,
  isColumnOfBeginnings,
  type LostBeginning,
  lostBeginnings,
  pictureOfLines,
  withBeginnings,
  withSpeakers,
} from "./line-beginnings.ts";
import { withLostWords } from "./lost-words.ts";
import { joinParts, markdownTable, ourWords } from "./markdown.ts";
import { findTables } from "./pdf-tables.ts";
import { phonePhotoToJpeg } from "./phone-photo.ts";
import { gapBetween, joined, type PlacedText } from "./placed-text.ts";
import {
  GUESSED,
  LAST_END_SECONDS,
  LAST_START_SECONDS,
  MAX_EDGE_PIXELS,
  pagesText,
  type Reading,
  UNREAD_FIGURE,
  withRecognisedNote,
} from "./reading.ts";
import {
  type Cell,
  isWithin,
  linesOfCells,
  pictureOfRow,
  type RuledTable,
  rowsOfCells,
  ruledCells,
  tablesOfCells,
  tiltOfRules,
  unreadCells,
  withFiguresOfCells,
  withoutRows,
  withRowsJoined,
} from "./ruled-tables.ts";
import { type GreyPicture, greyOf, isShaded, withoutRulingLines } from "./ruling-lines.ts";
import {
  compared,
  LAST_COMPARISON_SECONDS,
  LEAST_CONFIDENCE,
  type ReadWord,
  secondReadings,
  settled,
  type TextLine,
} from "./second-reading.ts";
import { separatePapers, thresholdOf } from "./separate-papers.ts";
import { sideBySide } from "./side-by-side.ts";
import { isChinese, withPlaces, withPlacesOfSigns } from "./sign-places.ts";
import { withSignsOfSums } from "./signs-of-sums.ts";

const LATIN_FIRST = ["eng", "deu", "chi_sim"];
/** English takes "Müller" for "Muller" with certainty where it comes first, and German reads figures worse. */
const GERMAN_FIRST = ["deu", "eng", "chi_sim"];
const ENGLISH = ["eng"];
/** Reads Chinese better and loses English. */
const CHINESE_FIRST = ["chi_sim", "eng"];
const ARABIC = ["ara", "eng"];
/** Each word is read by the one that knows it. They read figures worse, and Chinese as Latin letters. */
const FRENCH_AND_SPANISH = ["fra", "spa", "eng"];
/** Some of them come out also where the page is read as English and German. */
const THEIR_SIGNS = /[à-ãç-ïñ-õù-ûœ¿¡]/i;
/** In letters. Specks are taken for fewer. */
const SHORTEST_NONSENSE = 5;
/** Of the letters. Specks and dashes are taken for less. */
const SOME_CHINESE = 0.1;
/** Enough to tell which way a text runs. */
const ANY_SCRIPT = ["eng", "chi_sim", "ara"];

/** In percent. Scripts that the data does not know come out as nonsense. */
const NONSENSE_CONFIDENCE = 61;
/** In percent. Most printed words reach it in a language that the recogniser was told. */
const DOUBTFUL_CONFIDENCE = 88;
/** Of the words. An English or German page has fewer, and loses no time. */
const MOST_DOUBTFUL = 0.04;
const MOST_TRIED_LINES = 3;
/** In percent. Below it hardly a word in Latin letters is right, and of Chinese signs about half are. */
const LEAST_WORD_CONFIDENCE = 50;
/** In percent. On an Arabic page, only digits as in 12 reach it. */
const CLEAR_CONFIDENCE = 85;
/** In line heights. Words of one cell stand nearer. */
const CELL_GAP = 0.9;
// In line heights, between cells that are read as one line.
const CELL_DISTANCE = 2.5;
const CHINESE_DISTANCE = 1 / 3;
/** In line heights, in a narrow column. */
const WIDEST_BLANK = 2.5;
/** Each takes a processor, and the memory for its languages. */
export const MAX_RECOGNIZERS = Math.min(4, Math.ceil(availableParallelism() / 2));
/** In radians. A line that lies more askew is taken for two, and its figure joins another. */
const LEAST_TILT = 0.01;
/** In radians. The lines of one paper differ by half of it, also when it is seen from the side. */
const MAX_TILT_RANGE = 0.04;
const MAX_OUTER_SHARE = 1 / 20;
/** In line heights. */
const SHORT_LINE = 3;
const LONG_LINE = 5;
/** Of a picture without one. At that of a screen, the layout analysis finds nothing on many a photographed page. */
const USUAL_DPI = 200;

/** In pixels. The letters of a receipt fill a photo, and larger ones are read worse, in several times as long. */
const PHOTO_EDGE = 1800;
// In pixels. The grain of a photo breaks the fine strokes of Chinese, and letters are still large enough without it.
const COARSE_EDGE = 1200;
const GRAIN = 1.5;
/** Of a picture that is read back at once. Packing it would take as long as all else that is done to it. */
const UNPACKED = { compressionLevel: 0 } as const;
/** In pixels. Enough to tell a photo from a screen. */
const SMALL_WIDTH = 400;
// Of the second size in which a picture is read: lines in pixels, and the rest by the first size.
const SMALL_LINE = 24;
const USUAL_LINE = 30;
/** Of larger Chinese signs, some are passed over, and others taken for letters. */
const LARGE_LINE = 45;
const MIN_ENLARGEMENT = 1.2;
const MAX_ENLARGEMENT = 1.5;
const SECOND_SCALE = 7 / 9;
/** In pixels, with a rim. */
const PIECE_HEIGHT = 80;

/** Each letter is told from the paper by what surrounds it. By the whole picture, columns in a shadow are lost. */
const BY_SURROUNDINGS = "2";
const BY_WHOLE_PICTURE = "0";

/** In degrees. A scan stands on its head more often than it lies on its side. */
const TURNS = [0, 180, 90, 270];
/** Specks pass for as many, and words that lie on their side. */
const FEW_LETTERS = 20;
/** Many pictures that cannot be read must not wait for it. */
const LAST_SEARCH_SECONDS = 75;

const CROSSED_NOTE =
  "[Papers lie at different angles on this picture, so figures may stand beside words of another paper. Do not rely on which belongs to which: look at the picture if you can see pictures, or ask for a photo of each paper.]";

const UNREAD_PAPER =
  "[Not recognised with certainty. What stands on it is not known: look at the picture, or ask for a photo of it.]";

/** Nobody should take it again for that. */
const LATE_PICTURE = "[Not read in time. What it shows is not known: read it in a call of its own.]";

/** Of the time that there is. A page that is begun later would hardly be read. */
const LAST_WORDS_START = 0.75;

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

interface ReadPage {
  readonly lines: readonly TextLine[];
  /** In percent. */
  readonly confidence: number;
  readonly rotateRadians: number;
  /** Papers lie on it at different angles. */
  readonly isCrossed: boolean;
  /** Where its lines were read. */
  readonly upright: GreyPicture;
  /** Of its ruled tables. */
  readonly cells: readonly Cell[];
  /** Only tells the language. */
  readonly isFirstLook?: boolean;
}

interface Recognizer {
  /** Of a bitmap. */
  decode(picture: Buffer): Promise<Buffer>;
  /** The first of the turns after which the picture's text stands upright. */
  findTurn(picture: Buffer, dotsPerInch: number, turns: readonly number[]): Promise<number | undefined>;
  /** Null for a picture whose characters are not recognised with certainty; empty for one without any. */
  read(picture: Buffer, dotsPerInch: number): Promise<string | null>;
  /** Leaves out figures on which two readings in different sizes do not agree. */
  readTwice(picture: Buffer, dotsPerInch: number): Promise<string | null>;
  /** Where each word stands. Null as with `read`. */
  placeWords(picture: Buffer, dotsPerInch: number): Promise<PlacedWord[] | null>;
}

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
    const result = await work(recognizer);
    // One that has failed may never answer again.
    idle.push(recognizer);
    return result;
  } finally {
    taken -= 1;
    waiting.sort((one, other) => one.file - other.file);
    waiting.shift()?.goOn();
  }
}

/** Undefined when the time is over before: one page that resists must not cost all that was read. */
const beforeSecond = <Result>(lastSecond: number, work: Promise<Result>): Promise<Result | undefined> =>
  withinTime(work, 1000 * (lastSecond - process.uptime()), () => undefined);

/** Null when it is not recognised with certainty, and undefined when there is no time left. */
export async function readPicture(
  file: number,
  picture: Buffer,
  dotsPerInch: number,
  isReadTwice = false,
): Promise<string | null | undefined> {
  const read = (part: Buffer) =>
    beforeSecond(
      LAST_END_SECONDS,
      withRecognizer(file, (recognizer) => readUpright(recognizer, part, dotsPerInch, isReadTwice)),
    );
  if (await isBlank(picture)) return "";
  const papers = await separatePapers(picture);
  const texts = await Promise.all(papers.map((paper) => paper && read(paper)));
  if (texts.length === 1) return texts[0];
  return texts.some(Boolean) || !texts.includes(undefined) ? textOfPapers(texts) : undefined;
}

/** Of the last picture that was searched for it. Undefined while all stood upright. */
let lastTurn: number | undefined;

/** The text of a picture that may also lie on its side, or stand on its head. */
async function readUpright(
  recognizer: Recognizer,
  picture: Buffer,
  dotsPerInch: number,
  isReadTwice: boolean,
): Promise<string | null> {
  const read = (upright: Buffer) => recognizer[isReadTwice ? "readTwice" : "read"](upright, dotsPerInch);
  const isFirst = lastTurn === undefined;
  const asGiven = isFirst ? await read(picture) : null;
  const isLate = process.uptime() > LAST_SEARCH_SECONDS;
  if (isFirst && (isLate || lettersIn(asGiven ?? "") >= FEW_LETTERS)) return asGiven;
  const turns = isFirst ? TURNS.slice(1) : [...new Set([lastTurn ?? 0, ...TURNS])];
  const turn = await recognizer.findTurn(picture, dotsPerInch, turns);
  lastTurn = turn ?? lastTurn;
  const upright = turn ? await turned(picture, turn) : picture;
  const text = turn || !isFirst ? await read(upright) : asGiven;
  if (text !== null || process.uptime() > LAST_SEARCH_SECONDS) return text;
  return await read(await withoutGrain(upright));
}

async function withoutGrain(picture: Buffer): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const limits = {
    width: COARSE_EDGE,
    height: COARSE_EDGE,
    fit: "inside",
    withoutEnlargement: true,
  } as const;
  return await sharp(picture).resize(limits).blur(GRAIN).png(UNPACKED).toBuffer();
}

async function turned(picture: Buffer, turn: number, edge?: number): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const limits = { width: edge, height: edge, fit: "inside", withoutEnlargement: true } as const;
  return await sharp(picture).rotate(turn).resize(limits).png(UNPACKED).toBuffer();
}

/** Null when none is recognised with certainty. */
const textOfPapers = (texts: readonly (string | null | undefined)[]): string | null =>
  texts.some(Boolean)
    ? joinParts(
        texts.flatMap((text, index) => [
          ourWords(`### Paper ${index + 1} on this picture`),
          text || ourWords(UNREAD_PAPER),
        ]),
      )
    : null;

async function startRecognizer(): Promise<Recognizer> {
  // To compile all of the recogniser, and much of it once more for speed, takes longer than to read a page.
  setFlagsFromString("--wasm-lazy-compilation");
  setFlagsFromString("--wasm-tiering-budget=100000000");
  const { default: tesseract } = await import("tesseract.js");
  // Without a handler a failure is thrown where nobody can catch it, beside the rejected call.
  const options = {
    workerPath: fileURLToPath(new URL("recognizer-thread.js", import.meta.url)),
    // The thread knows where they are, and without a folder they would be fetched from the Internet.
    langPath: ".",
    cacheMethod: "none",
    errorHandler: console.error,
  };
  // It complains of a language without a name when it changes to Chinese, and then reads that well.
  const quiet = "debug_file /dev/null";
  // It notes there what it has loaded, which another recogniser would take for loaded too.
  const languages = [...LATIN_FIRST];
  const worker = await tesseract.createWorker(languages, tesseract.OEM.LSTM_ONLY, options, quiet);
  // Its own remarks on a picture would stand beside the text. Failures come as rejected calls.
  (worker as Worker & { worker: Thread }).worker.stderr.unpipe().resume();
  const { recognize, readAlone, findTurn } = recognizerWith(worker, tesseract.PSM);
  /** Undefined for a single one. Read together, the lines of papers beside each other run into one another. */
  const readEach = async (
    picture: Buffer,
    page: ReadPage,
    scale: number,
    read: (paper: Buffer) => Promise<string | null>,
  ) => {
    const papers = await adjacentPapers(picture, page.lines, scale);
    if (papers.length === 1) return undefined;
    const texts: (string | null)[] = [];
    for (const paper of papers) texts.push(await read(paper));
    return textOfPapers(texts);
  };
  const recognizer: Recognizer = {
    findTurn,
    async decode(picture) {
      const { data } = await worker.recognize(picture, {}, { text: false, imageColor: true });
      const url = data.imageColor ?? "";
      return Buffer.from(url.slice(url.indexOf(",") + 1), "base64");
    },
    async read(picture, dotsPerInch) {
      const page = await recognize(picture, dotsPerInch);
      if (!page) return null;
      const papers = await readEach(picture, page, 1, (paper) => recognizer.read(paper, dotsPerInch));
      return papers === undefined ? textOf(page) : papers;
    },
    async readTwice(picture, dotsPerInch) {
      const { default: sharp } = await import("sharp");
      const { width = 0, height = 0 } = await sharp(picture).metadata();
      const readAt = async (edge: number, tilt?: number, isForFigures = false) => {
        const sized = sharp(picture).resize({ width: edge, height: edge, fit: "inside" });
        return recognize(await sized.png(UNPACKED).toBuffer(), dotsPerInch, tilt, isForFigures);
      };
      const longest = Math.max(width, height);
      const isPhoto = isShaded(await sharp(picture).greyscale().resize(SMALL_WIDTH).raw().toBuffer());
      let first = isPhoto ? Math.min(PHOTO_EDGE, longest) : longest;
      let page = await readAt(first);
      if (!page?.lines.length) return page && "";
      if (lineHeightOf(page) > LARGE_LINE) {
        const smaller = Math.max(USUAL_LINE / lineHeightOf(page), SMALL_LINE / lineHeightOf(page, 0));
        const better = smaller < SECOND_SCALE ? await readAt(Math.round(smaller * first)) : null;
        if (better?.lines.length) [page, first] = [better, Math.round(smaller * first)];
      }
      const readPaper = (paper: Buffer) => recognizer.readTwice(paper, dotsPerInch);
      const papers = await readEach(picture, page, longest / first, readPaper);
      if (papers !== undefined) return papers;
      const lineHeight = lineHeightOf(page);
      const isSmall = lineHeight < SMALL_LINE;
      // A second reading is for them alone.
      if (!isSmall && !hasFigures(page)) return textOf(page);
      const scale = isSmall
        ? Math.min(USUAL_LINE / lineHeight, MAX_ENLARGEMENT, MAX_EDGE_PIXELS / first)
        : SECOND_SCALE;
      // Nearly the same size would be read with the same faults.
      if (isSmall && scale < MIN_ENLARGEMENT) return textOf(page);
      const again = await readAt(Math.round(scale * first), page.rotateRadians, !isSmall);
      if (!again) return textOf(page);
      const both = isSmall ? compared(again, page, scale) : compared(page, again, 1 / scale);
      return textOf(await settled(both, ({ bbox }) => readAlone(both.upright, bbox)));
    },
    async placeWords(picture, dotsPerInch) {
      const page = await recognize(picture, dotsPerInch);
      return page && (await wordsOf(page, picture));
    },
  };
  return recognizer;
}

/** The languages that served a page come first for the next one: a scan rarely changes them. */
function recognizerWith(worker: Worker, { AUTO, SINGLE_BLOCK, SINGLE_LINE, SPARSE_TEXT }: typeof PSM) {
  let loaded = LATIN_FIRST;
  let preferred = LATIN_FIRST;
  const prepare = async (languages: string[], mode: PSM, dotsPerInch: number, isInShade: boolean) => {
    if (languages !== loaded) await worker.reinitialize(languages.join("+"));
    loaded = languages;
    const setting = { tessedit_pageseg_mode: mode, user_defined_dpi: `${dotsPerInch}` };
    // Each set of languages has its own.
    await worker.setParameters({
      ...setting,
      thresholding_method: isInShade ? BY_SURROUNDINGS : BY_WHOLE_PICTURE,
      // A column of single digits would be one word that stands on its head.
      textord_tabfind_vertical_text: "0",
    } as typeof setting);
  };
  const findTurn = async (picture: Buffer, dotsPerInch: number, turns: readonly number[]) => {
    for (const turn of turns) {
      const small = await greyOf(await turned(picture, turn, PHOTO_EDGE));
      await prepare(ANY_SCRIPT, SPARSE_TEXT, dotsPerInch, isShaded(small.data));
      const lines = linesOf((await worker.recognize(greymap(small), {}, { blocks: true })).data);
      const isClear = meanConfidence(lines) >= LEAST_CONFIDENCE;
      if (isClear && lettersIn(lines.map(lineText).join()) >= FEW_LETTERS) return turn;
    }
    return undefined;
  };
  const readBlock = async (lost: readonly LostBeginning[], upright: GreyPicture): Promise<Line[]> => {
    if (lost.length === 0) return [];
    await worker.setParameters({ tessedit_pageseg_mode: SINGLE_BLOCK });
    const { data } = await worker.recognize(greymap(pictureOfLines(lost, upright)), {}, { blocks: true });
    return linesOf(data);
  };
  const readRows = async (
    page: GreyPicture,
    rows: readonly (readonly Cell[])[],
    distance: number,
  ): Promise<Line[]> => {
    await worker.setParameters({ tessedit_pageseg_mode: SINGLE_LINE });
    const lines: Line[] = [];
    for (const row of rows) {
      const { picture, placeOf } = pictureOfRow(page, row, distance);
      const { data } = await worker.recognize(greymap(picture), {}, { blocks: true });
      for (const line of linesOf(data)) {
        const whole = { ...line, bbox: { ...line.bbox, x0: 0, x1: picture.width } };
        const exact = distance === CHINESE_DISTANCE ? withPlaces(whole, picture) : line;
        // Where the ink doesn't tell which sign is whose, as below a stamp, one would stand in the next cell.
        if (exact === whole && row.length > 1)
          lines.push(
            ...(await readRows(
              page,
              row.map((cell) => [cell]),
              distance,
            )),
          );
        else lines.push(...linesOfCells(placed(exact, placeOf), row));
      }
    }
    return lines;
  };
  /** A rare sign, as in a name, may be read with more certainty when nothing stands beside its cell. */
  const withGuessesReadAlone = async (
    page: GreyPicture,
    cells: readonly Cell[],
    lines: readonly Line[],
  ): Promise<Line[]> => {
    const surest = ({ words }: Line) => Math.min(...words.map(({ confidence }) => confidence));
    const result: Line[] = [];
    for (const line of lines) {
      const cell = cells.find(({ bbox }) => isWithin(line.bbox, bbox));
      const isGuess = isChinese(lineText(line)) && surest(line) < LEAST_WORD_CONFIDENCE;
      const [alone] = cell && isGuess ? await readRows(page, [[cell]], CHINESE_DISTANCE) : [];
      result.push(alone && isChinese(lineText(alone)) && surest(alone) > surest(line) ? alone : line);
    }
    return result;
  };
  const readAmountAlone = async (page: GreyPicture, bbox: Bbox): Promise<Word[]> => {
    // What has no time for it is not told.
    if (process.uptime() > LAST_COMPARISON_SECONDS) return [];
    await prepare(ENGLISH, SINGLE_LINE, USUAL_DPI, false);
    const { piece, placeOf } = await pieceAlone(page, bbox);
    const { data } = await worker.recognize(greymap(piece), {}, { blocks: true });
    return linesOf(data).flatMap((line) => placed(line, placeOf).words);
  };
  const recognize = async (
    given: Buffer,
    dotsPerInch: number,
    knownTilt?: number,
    isForFigures = false,
  ): Promise<ReadPage | null> => {
    const picture = await withoutRulingLines(given);
    const isInShade = isShaded(picture.data);
    const readAs = async (languages: string[], tilt = knownTilt, isWhole = false): Promise<ReadPage> => {
      // Told nothing, it guesses, and takes ruled tables and chats for drawings.
      await prepare(languages, AUTO, dotsPerInch, isInShade);
      // A paper that lies askew in a photo would lose whole lines, and nothing would tell of them.
      const turn = tilt === undefined ? { rotateAuto: true } : { rotateRadians: tilt };
      // In a shadow, a row by itself tells too little of where its letters end.
      const tableTilt = isInShade ? undefined : tiltOfRules(picture.rules);
      const level = tilt ?? tableTilt ?? 0;
      const levelled = await rotated(picture, level);
      const rows = tableTilt === undefined ? [] : rowsOfCells(ruledCells(levelled, picture.rules, level));
      const hasRows = rows.length > 0;
      const around = hasRows ? withoutRows(levelled, rows) : picture;
      const { data } = await worker.recognize(greymap(around), hasRows ? {} : turn, { blocks: true });
      const found = hasRows ? level : (data.rotateRadians ?? 0);
      const isChineseFirst = languages === CHINESE_FIRST;
      let ofRows = await readRows(levelled, rows, isChineseFirst ? CHINESE_DISTANCE : CELL_DISTANCE);
      if (hasRows && isChineseFirst) {
        await prepare(ENGLISH, AUTO, dotsPerInch, isInShade);
        ofRows = withFiguresOfCells(ofRows, await readRows(levelled, rows, CELL_DISTANCE));
        await prepare(languages, AUTO, dotsPerInch, isInShade);
        ofRows = await withGuessesReadAlone(levelled, rows.flat(), ofRows);
      }
      const first = withLinesBetween(linesOf(data), ofRows);
      // Then it is read in Chinese next, and all else about this reading would not be used.
      const isChinese = languages === LATIN_FIRST && chineseShareOf({ lines: first }) > 1 / 2;
      if (isChinese && !isWhole && meanConfidence(first) >= LEAST_CONFIDENCE)
        return {
          ...{ lines: first, confidence: meanConfidence(first), rotateRadians: found },
          ...{ isCrossed: false, upright: picture, cells: [], isFirstLook: true },
        };
      // The layout analysis passes over columns of figures, and over whole receipts.
      await worker.setParameters({ tessedit_pageseg_mode: SPARSE_TEXT });
      // The recogniser would take longer to answer the picture that it has turned than to read it.
      const upright = hasRows ? levelled : await rotated(picture, found);
      const cells = ruledCells(upright, picture.rules, found);
      const remainder = withoutText(withoutRows(upright, rows), first.flatMap(piecesOfLine), isInShade);
      const second = await worker.recognize(greymap(remainder), {}, { blocks: true });
      const seen = [...first, ...linesOf(second.data)];
      const columns = seen.filter((line) => !ofRows.includes(line) && isColumnOfBeginnings(line, seen));
      const lying = seen.filter((line) => !columns.includes(line));
      const count = first.filter((line) => !columns.includes(line)).length;
      const lost = lostBeginnings(lying, columns, upright).filter(
        ({ line }) => !isForFigures || /\p{N}/u.test(lineText(line)),
      );
      const complete = withBeginnings(lying, lost, await readBlock(lost, upright));
      const placed = withPlacesOfSigns(complete, upright);
      const readAmount = (bbox: Bbox) => readAmountAlone(upright, bbox);
      const amounts =
        languages === CHINESE_FIRST ? await withAmountsReadAlone(placed, upright, readAmount) : placed;
      const whole = withSignsOfFigures(amounts, upright);
      const all = withSignsOfSums(withoutDamagedFigures(whole, upright), upright);
      const [lines, passedOver] = [all.slice(0, count), all.slice(count)];
      const isCrossed = rangeOf(tiltsOf(all, LONG_LINE)) > MAX_TILT_RANGE;
      // It finds the tilt of a page only by lines that the layout analysis has seen.
      const tilts = tiltsOf(all, SHORT_LINE);
      const missed = rangeOf(tilts) > MAX_TILT_RANGE ? 0 : (tilts[Math.floor(tilts.length / 2)] ?? 0);
      if (tilt === undefined && !hasRows && Math.abs(missed) > LEAST_TILT)
        return readAs(languages, found + missed, isWhole);
      const read = withRowsJoined(withSpeakers(withPassedOver(lines, passedOver)), rows);
      return {
        lines: withTitleFirst(withPassedOver(read, unreadCells(cells, read))),
        confidence: meanConfidence(all),
        rotateRadians: found,
        isCrossed,
        upright,
        cells: hasRows ? cells : [],
      };
    };
    let best = await readAs(preferred);
    if (!isWrittenIn(preferred, best)) {
      preferred = LATIN_FIRST;
      best = await readAs(preferred);
    }
    for (const languages of [LATIN_FIRST, ARABIC].filter((one) => one !== preferred)) {
      if (best.confidence >= LEAST_CONFIDENCE) break;
      const page = await readAs(languages);
      if (page.confidence <= best.confidence) continue;
      best = page;
      if (page.confidence >= LEAST_CONFIDENCE) preferred = languages;
    }
    const share = preferred === LATIN_FIRST ? chineseShareOf(best) : 0;
    const other = share > SOME_CHINESE ? CHINESE_FIRST : GERMAN_FIRST;
    if (preferred === LATIN_FIRST && (other === CHINESE_FIRST || isWrittenIn(other, best))) {
      const page = await readAs(other);
      // In a ruled table, figures are read as such also among Chinese signs.
      const isRuled = other === CHINESE_FIRST && page.cells.length > 0;
      const isBetter =
        other === GERMAN_FIRST || share > 1 / 2 || isRuled || best.confidence < LEAST_CONFIDENCE;
      if (isBetter && page.confidence >= LEAST_CONFIDENCE) {
        best = page;
        preferred = other;
      } else if (best.isFirstLook) best = await readAs(LATIN_FIRST, knownTilt, true);
      else if (other === CHINESE_FIRST && share <= 1 / 2) best = withChineseWords(best, page);
    }
    const isLatin = preferred === LATIN_FIRST || preferred === GERMAN_FIRST;
    if (isLatin && (THEIR_SIGNS.test(best.lines.map(lineText).join()) || (await hidesTheirSigns(best))))
      best = withSurerWords(best, await readAs(FRENCH_AND_SPANISH, best.rotateRadians));
    if (isLatin && best.lines.some(hasNonsense))
      best = withArabicWords(best, await readAs(ARABIC, best.rotateRadians));
    return best.confidence < LEAST_CONFIDENCE || liesOnItsSide(best) ? null : best;
  };
  const readAlone = async (page: GreyPicture, bbox: Bbox, languages = preferred) => {
    await prepare(languages, SINGLE_LINE, USUAL_DPI, false);
    const piece = await pieceOf(page, bbox);
    const { data } = await worker.recognize(greymap(piece), {}, { blocks: true });
    const lines = withSignsOfSums(linesOf(data), piece);
    const text = lines.map(lineText).join(" ");
    // A sign that is not clear may be a part of a digit.
    return { text, confidence: text.includes(UNREAD_FIGURE) ? 0 : meanConfidence(lines) };
  };
  /** "Rincón" comes out as "Rincon", and only the recogniser's doubt tells that a letter of it is unknown. */
  const hidesTheirSigns = async ({ lines, upright, confidence: ofPage }: ReadPage): Promise<boolean> => {
    if (ofPage < LEAST_CONFIDENCE) return false;
    const words = lines.flatMap((line) => line.words).filter(isWordOfLetters);
    if (words.filter(isDoubtful).length <= MOST_DOUBTFUL * words.length) return false;
    const doubtful = lines.filter((line) =>
      line.words.some((word) => isWordOfLetters(word) && isDoubtful(word)),
    );
    for (const { bbox } of doubtful.slice(0, MOST_TRIED_LINES)) {
      const { text, confidence } = await readAlone(upright, bbox, FRENCH_AND_SPANISH);
      if (confidence >= CLEAR_CONFIDENCE && THEIR_SIGNS.test(text)) return true;
    }
    return false;
  };
  return { recognize, readAlone, findTurn };
}

/** False for a German page behind a Chinese one, which is read with certainty and comes out wrong. */
function isWrittenIn(languages: readonly string[], { lines }: ReadPage): boolean {
  const text = lines.map(lineText).join();
  const chineseShare = chineseShareOf({ lines });
  if (languages === CHINESE_FIRST) return chineseShare > 1 / 2;
  if (languages === GERMAN_FIRST) return /[äöüß]/i.test(text) && chineseShare <= SOME_CHINESE;
  return languages !== ARABIC || isMostlyArabic(text);
}

/**
 * In a list with many figures, the other languages take most Chinese names for Latin letters, and Chinese takes figures for
 * its own signs.
 */
function withChineseWords(page: ReadPage, chinese: ReadPage): ReadPage {
  const all = chinese.lines.flatMap(({ words }) => words).filter(({ text }) => /^\p{sc=Han}+$/u.test(text));
  const lines = page.lines.map((line) => ({
    ...line,
    words: line.words.flatMap((word): readonly ReadWord[] => {
      if (!/^[^\p{N}\p{sc=Han}]*$/u.test(word.text) || !/\p{L}/u.test(word.text)) return [word];
      const there = all.filter(({ bbox }) => isWithin(bbox, word.bbox));
      const confidence = there.reduce((sum, one) => sum + one.confidence, 0) / there.length;
      return confidence > word.confidence ? there : [word];
    }),
  }));
  return { ...page, lines };
}

/** Those without figures, where the other reading has found one in the same place. */
function withSurerWords(page: ReadPage, other: ReadPage): ReadPage {
  const all = other.lines
    .flatMap(({ words }) => words)
    .filter(({ text }) => /^[^\p{N}]*\p{L}[^\p{N}]*$/u.test(text));
  const lines = page.lines.map((line) => ({
    ...line,
    words: line.words.map((word) => {
      const near = (word.bbox.y1 - word.bbox.y0) / 3;
      const there = all.find(
        ({ bbox }) =>
          isWithin(bbox, word.bbox) &&
          Math.abs(bbox.x0 - word.bbox.x0) < near &&
          Math.abs(bbox.x1 - word.bbox.x1) < near,
      );
      return there && !/\p{N}/u.test(word.text) && there.confidence >= word.confidence ? there : word;
    }),
  }));
  return { ...page, lines };
}

const isWordOfLetters = ({ text }: ReadWord): boolean => /^[^\p{N}]*\p{sc=Latin}{3}[^\p{N}]*$/u.test(text);
const isDoubtful = ({ confidence }: ReadWord): boolean => confidence < DOUBTFUL_CONFIDENCE;

/** Of words in another script. */
const hasNonsense = ({ words }: TextLine): boolean =>
  lettersIn(
    words
      .filter(({ text, confidence }) => /\p{L}/u.test(text) && confidence <= NONSENSE_CONFIDENCE)
      .map(({ text }) => text)
      .join(),
  ) >= SHORTEST_NONSENSE;

/** On a page with more Latin text, such as a passport, Arabic comes out as nonsense in Latin letters, or is passed over. */
function withArabicWords(page: ReadPage, arabic: ReadPage): ReadPage {
  const all = arabic.lines.flatMap(({ words }) => words);
  const isSurer = (there: readonly ReadWord[], { confidence }: Pick<ReadWord, "confidence">) =>
    hasArabic(there) && meanConfidence([{ words: there }]) > Math.max(confidence, LEAST_CONFIDENCE);
  const lines = page.lines.map((line) => {
    const whole = all.filter(({ bbox }) => isWithin(bbox, line.bbox));
    // Its figures come out as Latin letters too.
    if (isMostlyArabic(lineText({ words: whole })) && isSurer(whole, { confidence: meanConfidence([line]) }))
      return { ...line, words: whole };
    const runs: { isArabic: boolean; hasLetters: boolean; words: ReadWord[] }[] = [];
    for (const word of line.words) {
      const there = all.filter(({ bbox }) => isWithin(bbox, word.bbox) || isWithin(word.bbox, bbox));
      const next = { isArabic: isSurer(there, word), hasLetters: /\p{L}/u.test(word.text), words: [word] };
      const last = runs.at(-1);
      // Figures and signs belong to the words beside them.
      if (!last || (next.hasLetters && last.hasLetters && next.isArabic !== last.isArabic)) runs.push(next);
      else {
        const { isArabic, hasLetters } = last.hasLetters ? last : next;
        runs[runs.length - 1] = { isArabic, hasLetters, words: [...last.words, word] };
      }
    }
    const words = runs.flatMap(({ isArabic, words }) => {
      const box = words.map(({ bbox }) => bbox).reduce(around);
      return isArabic ? all.filter(({ bbox }) => isWithin(bbox, box)) : words;
    });
    return { ...line, words };
  });
  const passedOver = arabic.lines.filter(
    (line) => hasArabic(line.words) && !lines.some(({ bbox }) => isBeside(bbox, line.bbox)),
  );
  return { ...page, lines: withPassedOver(lines, passedOver) };
}

const hasArabic = (words: readonly ReadWord[]): boolean =>
  words.some(({ text }) => /(?=\p{L})\p{sc=Arabic}/u.test(text));

const hasFigures = ({ lines }: ReadPage): boolean =>
  lines.some(({ words }) => words.some(({ text }) => /\p{N}/u.test(text)));

/** Of the middle one, or at another share from the lowest. */
function lineHeightOf({ lines }: ReadPage, share = 1 / 2): number {
  const heights = lines
    .filter((line) => lettersIn(lineText(line)) > 2)
    .map(({ bbox }) => bbox.y1 - bbox.y0)
    .sort((one, other) => one - other);
  return heights[Math.floor(share * heights.length)] ?? 0;
}

function chineseShareOf({ lines }: Pick<ReadPage, "lines">): number {
  const text = lines.map(lineText).join();
  return (text.match(/\p{sc=Han}/gu)?.length ?? 0) / (text.match(/\p{L}/gu)?.length ?? 1);
}

const cleaned = (text: string): string => text.replace(BLANK_IN_CHINESE, "").trim();

const lineText = ({ words }: Pick<TextLine, "words">): string => words.map(({ text }) => text).join(" ");

/** Many of its words are read all the same, with certainty, and its rows are lost. */
function liesOnItsSide({ lines }: ReadPage): boolean {
  const words = lines.flatMap((line) => line.words).filter(({ text }) => lettersIn(text) > 1);
  const standing = words.filter(({ bbox: { x0, x1, y0, y1 } }) => y1 - y0 > x1 - x0);
  const [all = 0, some = 0] = [words, standing].map((each) => lettersIn(each.map(({ text }) => text).join()));
  return some >= FEW_LETTERS && some > all / 2;
}

const lettersIn = (text: string): number => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

/** Of each letter and digit, since rules and specks are taken for short words. */
function meanConfidence(lines: readonly Pick<TextLine, "words">[]): number {
  const counts = lines.flatMap(({ words }) =>
    words.map(({ text, confidence }) => ({ confidence, letters: lettersIn(text) })),
  );
  const all = counts.reduce((sum, { letters }) => sum + letters, 0);
  return all === 0 ? 100 : counts.reduce((sum, one) => sum + one.letters * one.confidence, 0) / all;
}

/** Of the longer lines that were read with certainty, from the least. Above 0 where a line rises. */
const tiltsOf = (lines: readonly Line[], leastLength: number): number[] =>
  lines
    .filter(({ bbox }) => bbox.x1 - bbox.x0 > leastLength * (bbox.y1 - bbox.y0))
    .filter(({ words }) => words.every(({ confidence }) => confidence >= LEAST_CONFIDENCE))
    .map(({ baseline: { x0, y0, x1, y1 } }) => Math.atan2(y0 - y1, x1 - x0))
    .sort((one, other) => one - other);

/** Without the outermost of many: a stamp or a formula may lie askew on a straight page. */
function rangeOf(sorted: readonly number[]): number {
  const outer = Math.floor(sorted.length * MAX_OUTER_SHARE);
  return (sorted.at(-1 - outer) ?? 0) - (sorted[outer] ?? 0);
}

const linesOf = ({ blocks }: Page): Line[] =>
  (blocks ?? [])
    .flatMap(({ paragraphs }) => paragraphs.flatMap(({ lines }) => lines))
    .map((line) => ({ ...line, words: withMinusSigns(line.words.map(withoutDirectionMarks)) }));

/** Where it stands in the page, after it was read by itself. */
const placed = (line: Line, placeOf: (bbox: Bbox) => Bbox): Line => ({
  ...line,
  bbox: placeOf(line.bbox),
  baseline: { ...line.baseline, ...placeOf(line.baseline) },
  words: line.words.map((word) => ({
    ...word,
    bbox: placeOf(word.bbox),
    symbols: word.symbols.map((sign) => ({ ...sign, bbox: placeOf(sign.bbox) })),
  })),
});

/** Those of tables, before what stands below them. */
function withLinesBetween(lines: readonly Line[], ofTables: readonly Line[]): Line[] {
  const result = [...lines];
  for (const line of ofTables.toReversed()) {
    const below = result.findIndex(({ bbox }) => bbox.y0 + bbox.y1 > line.bbox.y0 + line.bbox.y1);
    result.splice(below < 0 ? result.length : below, 0, line);
  }
  return result;
}

/** The recogniser sets them around Arabic, where no search for a word expects them. */
const withoutDirectionMarks = (word: Word): Word => ({
  ...word,
  text: word.text.replace(/[\u200e\u200f]/g, ""),
});

/** A long one is taken for the Chinese 一, and a loss would read as a gain. */
const withMinusSigns = (words: readonly Word[]): Word[] =>
  words.map((word, index) => {
    const [before, next] = [words[index - 1], words[index + 1]];
    if (word.text !== "一" || !next || !/^\p{N}/u.test(next.text)) return word;
    // The number of a row stands further from the next cell.
    const isNear = next.bbox.x0 - word.bbox.x1 < (next.bbox.y1 - next.bbox.y0) / 2;
    return isNear && !/\p{sc=Han}$/u.test(before?.text ?? "") ? { ...word, text: "-" } : word;
  });

/** Words that stand near each other are one: their edges are not exact, and the rest of a letter reads as another. */
function piecesOfLine({ words }: TextLine): Bbox[] {
  const pieces: Bbox[] = [];
  for (const { bbox } of words.toSorted((one, other) => one.bbox.x0 - other.bbox.x0)) {
    const last = pieces.at(-1);
    if (!last || bbox.x0 - last.x1 > bbox.y1 - bbox.y0) pieces.push(bbox);
    else pieces[pieces.length - 1] = around(last, bbox);
  }
  return pieces;
}

const around = (one: Bbox, other: Bbox): Bbox => ({
  x0: Math.min(one.x0, other.x0),
  y0: Math.min(one.y0, other.y0),
  x1: Math.max(one.x1, other.x1),
  y1: Math.max(one.y1, other.y1),
});

/** A portable greymap, which needs no time to pack. */
const greymap = ({ data, width, height }: GreyPicture): Buffer =>
  Buffer.concat([Buffer.from(`P5\n${width} ${height}\n255\n`), data]);

/** In the same size. */
async function rotated({ data, width, height }: GreyPicture, radians: number): Promise<GreyPicture> {
  if (radians === 0) return { data, width, height };
  const { default: sharp } = await import("sharp");
  const drawn = sharp(data, { raw: { width, height, channels: 1 } });
  const turned = drawn.rotate((radians * 180) / Math.PI, { background: "#ffffff" }).greyscale();
  const { data: larger, info } = await turned.raw().toBuffer({ resolveWithObject: true });
  const left = Math.round((info.width - width) / 2);
  const top = Math.round((info.height - height) / 2);
  // No line lies so askew in a strip that gets smaller by it: specks were taken for one.
  if (left < 0 || top < 0) return { data, width, height };
  const same = sharp(larger, { raw: info }).extract({ left, top, width, height });
  return { data: await same.greyscale().raw().toBuffer(), width, height };
}

/** In the size in which a line is read best. */
async function pieceOf({ data, width, height }: GreyPicture, { x0, y0, x1, y1 }: Bbox): Promise<GreyPicture> {
  const { default: sharp } = await import("sharp");
  const rim = Math.round((y1 - y0) / 4);
  // Some boxes end before they begin, or outside.
  const spanOf = (from: number, to: number, length: number) => {
    const start = Math.min(Math.max(0, from - rim), length - 1);
    return [start, Math.max(1, Math.min(length, to + rim) - start)] as const;
  };
  const [left, partWidth] = spanOf(x0, x1, width);
  const [top, partHeight] = spanOf(y0, y1, height);
  const part = { left, top, width: partWidth, height: partHeight };
  const drawn = sharp(data, { raw: { width, height, channels: 1 } }).extract(part);
  const sized = drawn.resize({ height: PIECE_HEIGHT }).greyscale().raw();
  const { data: piece, info } = await sized.toBuffer({ resolveWithObject: true });
  return { data: piece, width: info.width, height: info.height };
}

/** Nothing else within its rim: a stroke of the sign before it would be read too. */
async function pieceAlone({ data, width }: GreyPicture, { x0, y0, x1, y1 }: Bbox) {
  const rim = Math.round((y1 - y0) / 4);
  const alone = { width: x1 - x0 + 2 * rim, height: y1 - y0 + 2 * rim };
  const rows = Array.from({ length: y1 - y0 }, (_, row) =>
    data.subarray((y0 + row) * width + x0, (y0 + row) * width + x1),
  );
  const drawn = new Uint8Array(alone.width * alone.height).fill(
    Math.max(...rows.map((row) => Math.max(...row))),
  );
  for (const [row, shades] of rows.entries()) drawn.set(shades, (row + rim) * alone.width + rim);
  const inner = { x0: rim, y0: rim, x1: alone.width - rim, y1: alone.height - rim };
  const piece = await pieceOf({ data: drawn, ...alone }, inner);
  const scale = alone.height / PIECE_HEIGHT;
  const placeOf = (bbox: Bbox): Bbox => ({
    x0: Math.round(x0 - rim + scale * bbox.x0),
    y0: Math.round(y0 - rim + scale * bbox.y0),
    x1: Math.round(x0 - rim + scale * bbox.x1),
    y1: Math.round(y0 - rim + scale * bbox.y1),
  });
  return { piece, placeOf };
}

/** With the paper's shade where the pieces stand. */
function withoutText(page: GreyPicture, pieces: readonly Bbox[], isInShade: boolean): GreyPicture {
  const { width, height } = page;
  const data = Uint8Array.from(page.data);
  // Without its text, the grain of the paper would be read as letters.
  const limit = isInShade ? 255 : thresholdOf(data);
  for (let at = 0; at < data.length; at++) if ((data[at] ?? 0) > limit) data[at] = 255;
  for (const { x0, y0, x1, y1 } of pieces) {
    // A column that was taken for one line is high, and other lines stand near it.
    const rim = Math.round(Math.min((y1 - y0) / 5, (x1 - x0) / 2));
    const [left, right] = [Math.max(0, x0 - rim), Math.min(width, x1 + rim)];
    for (let y = Math.max(0, y0 - rim); y < Math.min(height, y1 + rim); y++)
      data.fill(data[y * width + left] ?? 0, y * width + left, y * width + right);
  }
  return { data, width, height };
}

const isDoubtfulSign = ({ text, confidence }: ReadWord): boolean =>
  confidence < LEAST_CONFIDENCE && /\p{L}/u.test(text);

/** Adds to the lines, or between them, what was read on a second look, where a rule or a speck may look like a letter. */
function withPassedOver(lines: readonly TextLine[], passedOver: readonly TextLine[]): TextLine[] {
  const result = [...lines];
  for (const { words: all, bbox } of passedOver) {
    const isChinese =
      chineseShareOf({ lines: [{ words: all, bbox }] }) > 1 / 2 &&
      meanConfidence([{ words: all }]) >= LEAST_CONFIDENCE;
    const words = isChinese
      ? all.map((word) => (isDoubtfulSign(word) ? { ...word, text: UNREAD_FIGURE } : word))
      : all.filter(
          ({ text, confidence }) =>
            text === UNREAD_FIGURE ||
            (confidence < LEAST_CONFIDENCE ? /\p{N}.*\p{N}/u : /[\p{L}\p{N}]/u).test(text),
        );
    if (words.length === 0) continue;
    const piece = { words, bbox };
    const distance = ({ bbox: { x0, x1 } }: TextLine) => Math.max(x0 - bbox.x1, bbox.x0 - x1);
    const [beside] = result
      .filter((line) => isBeside(line.bbox, bbox))
      .toSorted((one, other) => distance(one) - distance(other));
    if (beside) result[result.indexOf(beside)] = joinedLine(beside, piece);
    else {
      const below = result.findIndex((line) => line.bbox.y0 >= bbox.y1 && overlap(line.bbox, bbox));
      result.splice(below < 0 ? result.length : below, 0, piece);
    }
  }
  return result;
}

/** A title over short lines comes out below them. */
function withTitleFirst(lines: readonly TextLine[]): TextLine[] {
  const [title, others]: [TextLine[], TextLine[]] = [[], []];
  for (const line of lines) {
    const isAbove = others.length > 0 && others.every(({ bbox }) => bbox.y0 >= line.bbox.y1);
    (isAbove ? title : others).push(line);
  }
  return [...title, ...others];
}

const overlap = (one: Bbox, other: Bbox): boolean => one.x0 < other.x1 && other.x0 < one.x1;

/** The layout analysis also passes over single columns between others, so the piece may belong between two words. */
function joinedLine(line: TextLine, piece: TextLine): TextLine {
  const isArabic = isMostlyArabic(lineText(line));
  const left = Math.min(...piece.words.map(({ bbox }) => bbox.x0));
  const next = line.words.findIndex(({ bbox }) => (isArabic ? bbox.x0 < left : bbox.x0 > left));
  return {
    words: line.words.toSpliced(next < 0 ? line.words.length : next, 0, ...piece.words),
    // Its height stays, or it would reach into the rows around it.
    bbox: { ...around(line.bbox, piece.bbox), y0: line.bbox.y0, y1: line.bbox.y1 },
  };
}

/**
 * The lines, with ruled tables in their places. What else stands in columns comes once more as a table: a line alone does not
 * show which cell is empty.
 *
 * Digits as in ١٢ are taken for others or for Latin letters, with a high confidence.
 */
function textOf({ lines: read, isCrossed, upright, cells }: ReadPage): string {
  const lines = withLostWords(read, upright);
  const text = lines.map(lineText).join();
  const isWestern = lines.some(({ words }) =>
    words.some((word) => /\d/.test(word.text) && word.confidence >= CLEAR_CONFIDENCE),
  );
  const isArabicIndic = isMostlyArabic(text) && (/[٠-٩]/.test(text) || !isWestern);
  // On a page with more Latin text, nothing else tells of which kind its digits are.
  const isLoneArabic = (line: TextLine) => !isMostlyArabic(text) && isMostlyArabic(lineText(line));
  const isUnsure = ({ text, confidence }: ReadWord, isInArabic: boolean) => {
    if (confidence < LEAST_WORD_CONFIDENCE && /\p{sc=Latin}{2}/u.test(text)) return true;
    if (isArabicIndic) return /[\p{N}\p{sc=Latin}]/u.test(text);
    return isInArabic
      ? /[\p{N}\p{sc=Latin}]/u.test(text) && confidence < CLEAR_CONFIDENCE
      : /\p{N}/u.test(text) && confidence < LEAST_CONFIDENCE;
  };
  const sure = lines.map((line) => {
    const isInArabic = isLoneArabic(line);
    const words = line.words.map((word) => {
      if (isUnsure(word, isInArabic)) return { ...word, text: UNREAD_FIGURE };
      const isGuess = isChinese(word.text) && word.confidence < LEAST_WORD_CONFIDENCE;
      return isGuess ? { ...word, text: word.text + GUESSED } : word;
    });
    return { words, bbox: line.bbox };
  });
  const words = sure.flatMap((line) => line.words);
  const ruled = tablesOfCells(cells, (cell) =>
    cleaned(lineText({ words: words.filter(({ bbox }) => isWithin(bbox, cell)) })),
  );
  // What stands between its cells would be lost with the line.
  const isInCell = ({ bbox }: ReadWord) => cells.some((cell) => isWithin(bbox, cell.bbox));
  const tableOf = ({ words }: TextLine) =>
    ruled.find(({ bbox }) => words.every((word) => isWithin(word.bbox, bbox) && isInCell(word)));
  const parts: (string[] | RuledTable)[] = [];
  for (const line of sure) {
    const [table, last] = [tableOf(line), parts.at(-1)];
    if (table && !parts.includes(table)) parts.push(table);
    else if (!table && Array.isArray(last)) last.push(lineText(line));
    else if (!table) parts.push([lineText(line)]);
  }
  const tables = findTables(sure.filter((line) => !tableOf(line)).flatMap(cellsOfLine), true);
  return joinParts([
    isCrossed ? ourWords(CROSSED_NOTE) : "",
    ...parts.map((part) =>
      Array.isArray(part) ? cleaned(part.join("\n")) : markdownTable(inReadingOrder(part.rows)),
    ),
    ...tables.map(inReadingOrder).map(markdownTable),
  ]);
}

/** It reads a page that lies askew after it has turned it, so the places are turned back. */
async function wordsOf({ lines, rotateRadians }: ReadPage, picture: Buffer): Promise<PlacedWord[]> {
  const { default: sharp } = await import("sharp");
  const { width = 0, height = 0 } = await sharp(picture).metadata();
  const [sine, cosine] = [Math.sin(rotateRadians), Math.cos(rotateRadians)];
  return lines
    .flatMap(({ words }) => words)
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

function cellsOfLine({ words, bbox }: TextLine): PlacedText[] {
  const cells: PlacedText[] = [];
  const cellGap = isSpread(words, bbox) ? WIDEST_BLANK : CELL_GAP;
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
    if (!last || gapBetween(cell, last) > cellGap) cells.push(cell);
    else {
      const both = joined(last, cell, " ");
      cells[cells.length - 1] = { ...both, text: cleaned(both.text) };
    }
  }
  return cells;
}

/** Words that are set apart evenly, so that the line fills its column. */
function isSpread(words: readonly ReadWord[], { y0, y1 }: Bbox): boolean {
  const gaps = words.slice(1).map(({ bbox }, index) => (bbox.x0 - (words[index]?.bbox.x1 ?? 0)) / (y1 - y0));
  const withLetters = words.filter(({ text }) => /\p{L}/u.test(text));
  return (
    gaps.length >= 4 &&
    withLetters.length > words.length / 2 &&
    Math.max(...gaps) <= WIDEST_BLANK &&
    Math.min(...gaps) >= Math.max(...gaps) / 2
  );
}

/** Of each picture. Null for one that is not recognised with certainty, or not in time. */
export function placeWords(files: readonly string[], dotsPerInch: number, seconds: number) {
  return sideBySide(files, MAX_RECOGNIZERS, async (file) => {
    if (process.uptime() >= LAST_WORDS_START * seconds) return null;
    const picture = await readFile(file);
    const placed = withRecognizer(0, (recognizer) => recognizer.placeWords(picture, dotsPerInch));
    return (await beforeSecond(seconds, placed)) ?? null;
  });
}

/** A fax or a scan that was saved as TIFF may have many pages. */
export async function readImage(filePath: string): Promise<Reading> {
  const { default: sharp } = await import("sharp");
  const file = nextFile();
  const stored = await readFile(filePath);
  const given = isPhonePhoto(filePath) ? await phonePhotoToJpeg(stored) : stored;
  // The decoder does not know bitmaps, and the recogniser does.
  const isBitmap = given.toString("latin1", 0, 2) === "BM";
  const decode = () => withRecognizer(file, (recognizer) => recognizer.decode(given));
  const bytes = isBitmap ? await beforeSecond(LAST_END_SECONDS, decode()) : given;
  if (!bytes) return { text: ourWords(LATE_PICTURE), unread: "picture" };
  const { pages = 1, format } = await sharp(bytes).metadata();
  const count = format === "tiff" ? pages : 1;
  const limits = {
    width: MAX_EDGE_PIXELS,
    height: MAX_EDGE_PIXELS,
    fit: "inside",
    withoutEnlargement: true,
  } as const;
  const texts: string[] = [];
  const unread: number[] = [];
  let wasLate = false;
  const hasTimeForSecond = secondReadings(count);
  let areReadTwice = true;
  for (let page = 0; page < count; page++) {
    tellScanProgress({ pagesRead: page, pages: count });
    const drawn = () =>
      sharp(bytes, { page })
        .rotate()
        .resize(limits)
        .flatten({ background: "#ffffff" })
        .png(UNPACKED)
        .toBuffer();
    const isLate = process.uptime() > LAST_START_SECONDS;
    const isReadTwice = hasTimeForSecond();
    areReadTwice &&= isReadTwice;
    const text = isLate ? undefined : await readPicture(file, await drawn(), USUAL_DPI, isReadTwice);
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
