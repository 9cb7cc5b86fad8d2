import { fileURLToPath } from "node:url";
import { setFlagsFromString } from "node:v8";
import type { Worker as Thread } from "node:worker_threads";
import type { Bbox, Line, PSM, Word, Worker } from "tesseract.js";
import { adjacentPapers } from "./adjacent-papers.ts";
import { withAmountsReadAlone } from "./amounts-alone.ts";
import { withoutDamagedFigures } from "./damaged-figures.ts";
import { withSignsOfFigures } from "./figure-signs.ts";
import {
  ANY_SCRIPT,
  ARABIC,
  ARABIC_ALONE,
  CHINESE_COLUMNS,
  CHINESE_FIRST,
  ENGLISH,
  FRENCH_AND_SPANISH,
  GERMAN_FIRST,
  hasNonsense,
  isDoubtful,
  isWordOfLetters,
  isWrittenIn,
  LATIN_FIRST,
  SOME_CHINESE,
  THEIR_SIGNS,
  TRADITIONAL_FIRST,
  withArabicWords,
  withChineseCommas,
  withChineseWords,
  withMisreadArabic,
  withSurerWords,
} from "./languages-of-page.ts";
import {
  isColumnOfBeginnings,
  type LostBeginning,
  lostBeginnings,
  lostNumbers,
  pictureOfLines,
  withBeginnings,
  withSpeakers,
} from "./line-beginnings.ts";
import { withLinesBetween, withPassedOver, withTitleFirst } from "./lines-in-order.ts";
import { withLostDigits } from "./lost-digits.ts";
import {
  greymap,
  pieceAlone,
  pieceOf,
  piecesOfLine,
  rotated,
  turned,
  UNPACKED,
  withoutText,
} from "./parts-of-picture.ts";
import { MAX_EDGE_PIXELS, UNREAD_FIGURE } from "./reading.ts";
import {
  CLEAR_CONFIDENCE,
  chineseShareOf,
  FEW_LETTERS,
  hasFigures,
  LEAST_WORD_CONFIDENCE,
  lettersIn,
  liesOnItsSide,
  lineHeightOf,
  linesOf,
  lineText,
  meanConfidence,
  placed,
  type ReadPage,
  rangeOf,
  tiltsOf,
} from "./recognised-lines.ts";
import { type PlacedWord, textOf, textOfColumns, textOfPapers, wordsOf } from "./recognised-text.ts";
import {
  type Cell,
  isWithin,
  linesOfCells,
  pictureOfRow,
  rowsOfCells,
  ruledCells,
  tiltOfRules,
  unreadCells,
  withFiguresOfCells,
  withoutRows,
  withRowsJoined,
} from "./ruled-tables.ts";
import { type GreyPicture, greyOf, isShaded, withoutRulingLines } from "./ruling-lines.ts";
import {
  compared,
  figuresMissing,
  LAST_COMPARISON_SECONDS,
  LEAST_CONFIDENCE,
  settled,
} from "./second-reading.ts";
import { isChinese, withPlaces, withPlacesOfSigns } from "./sign-places.ts";
import { withSignsOfSums } from "./signs-of-sums.ts";
import { openCells, spacedRows, withCellsReadAgain } from "./spaced-tables.ts";

const isChineseFirst = (languages: readonly string[]): boolean =>
  languages === CHINESE_FIRST || languages === TRADITIONAL_FIRST;

/** Of the words. An English or German page has fewer, and loses no time. */
const MOST_DOUBTFUL = 0.04;
const MOST_TRIED_LINES = 3;
// In line heights, between cells that are read as one line.
const CELL_DISTANCE = 2.5;
const CHINESE_DISTANCE = 1 / 3;
/** In radians. A line that lies more askew is taken for two, and its figure joins another. */
const LEAST_TILT = 0.01;
/** In radians. The lines of one paper differ by half of it, also when it is seen from the side. */
const MAX_TILT_RANGE = 0.04;
/** In percent. Traditional lines gain more when they are read as such, and simplified ones less. */
const TRADITIONAL_GAIN = 8;
/** In line heights. */
const SHORT_LINE = 3;
const LONG_LINE = 5;
/** Of a picture without one. At that of a screen, the layout analysis finds nothing on many a photographed page. */
export const USUAL_DPI = 200;
/** In pixels. The letters of a receipt fill a photo, and larger ones are read worse, in several times as long. */
const PHOTO_EDGE = 1800;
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
/** Each letter is told from the paper by what surrounds it. By the whole picture, columns in a shadow are lost. */
const BY_SURROUNDINGS = "2";
const BY_WHOLE_PICTURE = "0";

interface Glance {
  readonly turn: number;
  readonly text: string;
}

export interface Recognizer {
  /** Of a bitmap. */
  decode(picture: Buffer): Promise<Buffer>;
  /** The first of the turns after which the picture's text stands upright, and what one quick look makes of that text. */
  findTurn(picture: Buffer, dotsPerInch: number, turns: readonly number[]): Promise<Glance | undefined>;
  /** The words that a quick look is sure of: in a photo without any, the grain passes for hundreds of doubtful ones. */
  findSureWords(picture: Buffer, dotsPerInch: number): Promise<string>;
  /** Null for a picture whose characters are not recognised with certainty; empty for one without any. */
  read(picture: Buffer, dotsPerInch: number): Promise<string | null>;
  /** Of a Chinese text that runs from top to bottom, a line for each column from the right. Null for any other picture. */
  readColumns(picture: Buffer, dotsPerInch: number): Promise<string | null>;
  /** Leaves out figures on which two readings in different sizes do not agree. */
  readTwice(picture: Buffer, dotsPerInch: number): Promise<string | null>;
  /** Where each word stands. Null as with `read`. */
  placeWords(picture: Buffer, dotsPerInch: number): Promise<PlacedWord[] | null>;
  end(): void;
}

export async function startRecognizer(): Promise<Recognizer> {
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
  const { recognize, readAlone, findTurn, findSureWords, readColumns } = recognizerWith(
    worker,
    tesseract.PSM,
  );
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
    findSureWords,
    readColumns,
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
      const [better, other, ratio] = isSmall ? [again, page, scale] : [page, again, 1 / scale];
      const both = compared(better, other, ratio);
      const lines = withPassedOver(both.lines, figuresMissing(better, other, ratio));
      return textOf(await settled({ ...both, lines }, ({ bbox }) => readAlone(both.upright, bbox)));
    },
    async placeWords(picture, dotsPerInch) {
      const page = await recognize(picture, dotsPerInch);
      return page && (await wordsOf(page, picture));
    },
    end: () => void worker.terminate(),
  };
  return recognizer;
}

/** The languages that served a page come first for the next one: a scan rarely changes them. */
function recognizerWith(worker: Worker, { AUTO, SINGLE_BLOCK, SINGLE_LINE, SPARSE_TEXT }: typeof PSM) {
  let loaded = LATIN_FIRST;
  let preferred = LATIN_FIRST;
  const prepare = async (
    languages: string[],
    mode: PSM,
    dotsPerInch: number,
    isInShade: boolean,
    hasColumns = false,
  ) => {
    if (languages !== loaded) await worker.reinitialize(languages.join("+"));
    loaded = languages;
    const setting = { tessedit_pageseg_mode: mode, user_defined_dpi: `${dotsPerInch}` };
    // Each set of languages has its own.
    await worker.setParameters({
      ...setting,
      thresholding_method: isInShade ? BY_SURROUNDINGS : BY_WHOLE_PICTURE,
      // A column of single digits would be one word that stands on its head.
      textord_tabfind_vertical_text: hasColumns ? "1" : "0",
    } as typeof setting);
  };
  const glance = async (picture: Buffer, dotsPerInch: number, turn: number) => {
    const small = await greyOf(await turned(picture, turn, PHOTO_EDGE));
    await prepare(ANY_SCRIPT, SPARSE_TEXT, dotsPerInch, isShaded(small.data));
    return linesOf((await worker.recognize(greymap(small), {}, { blocks: true })).data);
  };
  const findTurn = async (picture: Buffer, dotsPerInch: number, turns: readonly number[]) => {
    for (const turn of turns) {
      const lines = await glance(picture, dotsPerInch, turn);
      const isClear = meanConfidence(lines) >= LEAST_CONFIDENCE;
      const text = lines.map(lineText).join("\n");
      if (isClear && lettersIn(text) >= FEW_LETTERS) return { turn, text };
    }
    return undefined;
  };
  const findSureWords = async (picture: Buffer, dotsPerInch: number) => {
    let found = "";
    for (const turn of [0, 90, 180, 270]) {
      // What stands on its head passes for a few other words. A photo has none either way, and is spared the rest.
      if (turn >= 180 && !found) break;
      const words = (await glance(picture, dotsPerInch, turn)).flatMap((line) => line.words);
      const isSure = ({ text, confidence }: Word) => confidence >= CLEAR_CONFIDENCE && lettersIn(text) > 1;
      const sure = lineText({ words: words.filter(isSure) });
      if (lettersIn(sure) > lettersIn(found)) found = sure;
      if (lettersIn(found) >= FEW_LETTERS) break;
    }
    return found;
  };
  const readColumns = async (given: Buffer, dotsPerInch: number) => {
    const picture = await withoutRulingLines(given);
    await prepare(CHINESE_COLUMNS, AUTO, dotsPerInch, isShaded(picture.data), true);
    const lines = linesOf((await worker.recognize(greymap(picture), {}, { blocks: true })).data);
    const isRead = meanConfidence(lines) >= LEAST_CONFIDENCE && chineseShareOf({ lines }) > 1 / 2;
    return isRead && liesOnItsSide({ lines }) ? textOfColumns(lines) : null;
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
    const lines: Line[] = [];
    for (const cells of rows) {
      const row = cells.filter(({ ink }) => ink);
      if (row.length === 0) continue;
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
  /** Of two readings, one was wrong. Only that in another size tells which. */
  const withDifferencesDoubted = (line: Line, before: string): Line => ({
    ...line,
    words: line.words.map((word) => {
      const isSame = !isChinese(word.text) || [...word.text].every((sign) => before.includes(sign));
      return isSame ? word : { ...word, confidence: Math.min(word.confidence, LEAST_WORD_CONFIDENCE - 1) };
    }),
  });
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
      const isBetter = alone && isChinese(lineText(alone)) && surest(alone) > surest(line);
      result.push(isBetter ? withDifferencesDoubted(alone, lineText(line)) : line);
    }
    return result;
  };
  const readTable = async (
    page: GreyPicture,
    rows: readonly (readonly Cell[])[],
    languages: string[],
    dotsPerInch: number,
  ): Promise<Line[]> => {
    if (rows.length === 0) return [];
    // By its surroundings, a row tells too little of where its letters end.
    await prepare(isChineseFirst(languages) ? ENGLISH : languages, SINGLE_LINE, dotsPerInch, false);
    const figures = await readRows(page, rows, CELL_DISTANCE);
    if (!isChineseFirst(languages)) return figures;
    await prepare(languages, SINGLE_LINE, dotsPerInch, false);
    const lines = withFiguresOfCells(await readRows(page, rows, CHINESE_DISTANCE), figures);
    return await withGuessesReadAlone(page, rows.flat(), lines);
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
      const tableTilt = tiltOfRules(picture.rules);
      const level = tilt ?? tableTilt ?? 0;
      const levelled = await rotated(picture, level);
      const rows = tableTilt === undefined ? [] : rowsOfCells(ruledCells(levelled, picture.rules, level));
      const hasRows = rows.length > 0;
      const around = hasRows ? withoutRows(levelled, rows) : picture;
      const { data } = await worker.recognize(greymap(around), hasRows ? {} : turn, { blocks: true });
      const found = hasRows ? level : (data.rotateRadians ?? 0);
      const ofRows = await readTable(levelled, rows, languages, dotsPerInch);
      // The recogniser would take longer to answer the picture that it has turned than to read it.
      const upright = hasRows ? levelled : await rotated(picture, found);
      const readAmount = (bbox: Bbox) => readAmountAlone(upright, bbox);
      const withWholeFigures = async (lines: readonly Line[]) => {
        if (languages !== ARABIC) return [...lines];
        const whole = await withLostDigits(lines, upright, readAmount);
        await prepare(languages, AUTO, dotsPerInch, isInShade);
        return whole;
      };
      const first = await withWholeFigures(withLinesBetween(linesOf(data), ofRows));
      // Then it is read in Chinese next, and all else about this reading would not be used.
      const isChinese = languages === LATIN_FIRST && chineseShareOf({ lines: first }) > 1 / 2;
      if (isChinese && !isWhole && meanConfidence(first) >= LEAST_CONFIDENCE)
        return {
          ...{ lines: first, confidence: meanConfidence(first), rotateRadians: found },
          ...{ isCrossed: false, upright: picture, cells: [], isFirstLook: true },
        };
      // The layout analysis passes over columns of figures, and over whole receipts.
      await prepare(languages, SPARSE_TEXT, dotsPerInch, isInShade);
      const cells = ruledCells(upright, picture.rules, found);
      const remainder = withoutText(withoutRows(upright, rows), first.flatMap(piecesOfLine), isInShade);
      const second = await worker.recognize(greymap(remainder), {}, { blocks: true });
      const seen = [...first, ...(await withWholeFigures(linesOf(second.data)))];
      const columns = seen.filter((line) => !ofRows.includes(line) && isColumnOfBeginnings(line, seen));
      const lying = seen.filter((line) => !columns.includes(line));
      const count = first.filter((line) => !columns.includes(line)).length;
      const begun = lostBeginnings(lying, columns, upright).filter(
        ({ line }) => !isForFigures || /\p{N}/u.test(lineText(line)),
      );
      const lost = begun.length > 0 ? begun : lostNumbers(lying, upright);
      const complete = withBeginnings(lying, lost, await readBlock(lost, upright));
      const placed = withPlacesOfSigns(complete, upright);
      const amounts = isChineseFirst(languages)
        ? await withAmountsReadAlone(placed, upright, readAmount)
        : placed;
      const whole = withSignsOfFigures(amounts, upright);
      const all = withSignsOfSums(withoutDamagedFigures(whole, upright), upright);
      const [lines, passedOver] = [all.slice(0, count), all.slice(count)];
      // A single line may be a stamp, or a number whose strokes reach below it.
      const isCrossed = rangeOf(tiltsOf(all, LONG_LINE).slice(1, -1)) > MAX_TILT_RANGE;
      // It finds the tilt of a page only by lines that the layout analysis has seen.
      const tilts = tiltsOf(all, SHORT_LINE);
      const missed = rangeOf(tilts) > MAX_TILT_RANGE ? 0 : (tilts[Math.floor(tilts.length / 2)] ?? 0);
      if (tilt === undefined && !hasRows && Math.abs(missed) > LEAST_TILT)
        return readAs(languages, found + missed, isWhole);
      const known = withSpeakers(withPassedOver(lines, passedOver));
      const spaced = hasRows ? [] : spacedRows(known, upright);
      const open = openCells(spaced.flat(), known);
      const openRows = spaced
        .map((row) => row.filter((cell) => open.includes(cell)))
        .filter((row) => row.length > 0);
      const hasTime = process.uptime() < LAST_COMPARISON_SECONDS;
      const again = hasTime ? await readTable(upright, openRows, languages, dotsPerInch) : [];
      const tableRows = open.length > 0 ? spaced : rows;
      const read = withRowsJoined(withCellsReadAgain(known, open, again), tableRows);
      return {
        lines: withTitleFirst(withPassedOver(read, unreadCells([...cells, ...open], read))),
        confidence: meanConfidence(all),
        rotateRadians: found,
        isCrossed,
        upright,
        cells: hasRows ? cells : [],
      };
    };
    const readChinese = async (): Promise<ReadPage> => {
      const page = await readAs(CHINESE_FIRST);
      return (await isTraditional(page))
        ? withChineseCommas(await readAs(TRADITIONAL_FIRST, page.rotateRadians))
        : page;
    };
    let best = await (preferred === CHINESE_FIRST ? readChinese() : readAs(preferred));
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
      const page = await (other === CHINESE_FIRST ? readChinese() : readAs(other));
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
    if (isLatin && best.lines.some(hasNonsense)) {
      const page = await readAs(ARABIC, best.rotateRadians);
      // The figures of a list are read with certainty in any language, and only its words tell which one it is.
      if (isWrittenIn(ARABIC, page) && page.confidence >= best.confidence) {
        best = page;
        preferred = ARABIC;
      } else best = withArabicWords(best, page);
    }
    if (best.confidence < LEAST_CONFIDENCE || liesOnItsSide(best)) return null;
    if (preferred !== ARABIC || isForFigures) return best;
    return withMisreadArabic(best, async (word) =>
      process.uptime() > LAST_COMPARISON_SECONDS ? word : readAlone(best.upright, word.bbox, ARABIC_ALONE),
    );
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
  /** Its signs come out as simplified ones of like shape, with some certainty. */
  const isTraditional = async ({ lines, upright, confidence: ofPage }: ReadPage): Promise<boolean> => {
    if (ofPage >= CLEAR_CONFIDENCE) return false;
    const chinese = lines.filter((line) => isChinese(lineText(line)));
    const longest = chinese.toSorted((one, other) => lettersIn(lineText(other)) - lettersIn(lineText(one)));
    const tried = longest.slice(0, MOST_TRIED_LINES);
    let gain = 0;
    for (const { bbox } of tried) {
      const simplified = await readAlone(upright, bbox, CHINESE_FIRST);
      const traditional = await readAlone(upright, bbox, TRADITIONAL_FIRST);
      gain += traditional.confidence - simplified.confidence;
    }
    return gain > TRADITIONAL_GAIN * tried.length;
  };
  return { recognize, readAlone, findTurn, findSureWords, readColumns };
}
