import { mkdtemp, readdir, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { DrawnGlyph, Operators } from "../../../shared/pdf-glyphs/index.ts";
import { runProgram } from "../../base/child-program.ts";
import { type Environment, setting } from "../../base/index.ts";
import { removeOldNotes } from "../kept-notes.ts";
import { keptReadings, pictureKey } from "./kept-readings.ts";
import type { openPdf } from "./shown-pages.ts";
import { type Box, type Ink, inkOf, signsInInk, UNREAD_SIGN } from "./signs-in-ink.ts";

const PIXELS_PER_POINT = 3;
const POINTS_PER_INCH = 72;
const PICTURES = "tovix-scan-";
/** In points, around a black in a picture that is packed. */
const BLUR = 0.6;
const LONGEST_RUN_MS = 10 * 60_000;

const MOST_STAMPED_LETTERS = 300;
/** An A4 page at 100 dots an inch has nearly a million. */
export const LEAST_SCAN_PIXELS = 800_000;

/** A scan may bear a stamp as text. The words that a scanner program lays over its picture, unseen, may be misread. */
export function isScanned(
  glyphs: readonly DrawnGlyph[],
  { fnArray, argsArray }: Operators,
  { OPS }: Pick<Awaited<ReturnType<typeof openPdf>>["library"], "OPS">,
): boolean {
  const letters = glyphs.filter(({ text, isInvisible }) => text.trim() && !isInvisible).length;
  const isLargePicture = (operation: number, index: number) =>
    operation === OPS.paintImageXObject && argsArray[index][1] * argsArray[index][2] >= LEAST_SCAN_PIXELS;
  return !letters || (letters < MOST_STAMPED_LETTERS && fnArray.some(isLargePicture));
}

/** In points from the top left of the page as it is shown. */
export interface ScannedWord {
  readonly text: string;
  /** In percent. */
  readonly confidence: number;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** In percent. Clean print is recognised with more than 90. */
export const DOUBTFUL = 75;
/** Also stands for a figure that is not sure, but then with confidence that it is one. */
export const UNREAD_FIGURE = "[?]";

export const isUnread = ({ text, confidence }: ScannedWord) =>
  text === UNREAD_SIGN || (text.includes(UNREAD_FIGURE) && confidence < DOUBTFUL);

/** Some are said to reach over the words behind them, which would be blackened with them. */
function endedBeforeNext(word: ScannedWord, index: number, words: readonly ScannedWord[]): ScannedWord {
  const next = words[index + 1];
  if (!next || next.x <= word.x) return word;
  const isBeside = Math.abs(next.y + next.height / 2 - word.y - word.height / 2) < word.height / 2;
  const reachesOver = word.x + word.width > next.x + next.width / 2;
  return isBeside && reachesOver ? { ...word, width: next.x - word.x } : word;
}

/** Those of a run that was ended from outside would go on showing what it was to hide. */
async function removeLeftPictures(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    if (!name.startsWith(PICTURES)) continue;
    const folder = path.join(tmpdir(), name);
    const begun = await stat(folder).catch(() => null);
    if (begun && Date.now() - begun.mtimeMs > LONGEST_RUN_MS)
      await rm(folder, { recursive: true, force: true }).catch(() => "another user's");
  }
}

/** For pictures of pages that another program reads. They go with its answer. */
export async function inFolderOfScans<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  await removeLeftPictures();
  const folder = await mkdtemp(path.join(tmpdir(), PICTURES));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

export interface Reader {
  readonly env: Environment;
  /** What is not read by then is missing. */
  readonly until: number;
  /** Tells where the words stand, and keeps that for another reading: black hides it. */
  readonly inks: Map<number, Ink>;
  /** Gets by how many degrees a page has to be turned that is not read, since its words don't stand upright. */
  readonly turns?: Map<number, number>;
}

/**
 * The words on each scanned page, and each Chinese character by itself. What an earlier run has read is not read again.
 *
 * `blacks` are white for the recogniser. It takes black ones for signs, and then the whole page for nonsense.
 *
 * A page that is missing was not recognised with certainty, or not in time.
 */
export async function wordsOnScans(
  { document, paint }: Pick<Awaited<ReturnType<typeof openPdf>>, "document" | "paint">,
  pages: readonly number[],
  { env, until, inks, turns }: Reader,
  blacks: (page: number) => readonly Box[] = () => [],
): Promise<Map<number, readonly ScannedWord[]>> {
  const found = new Map<number, readonly ScannedWord[]>();
  const script = setting(env, "TOVIX_EXTRACT_SCRIPT");
  if (!pages.length || !script) return found;
  await removeOldNotes();
  return await inFolderOfScans(async (folder) => {
    const toRead: { page: number; ink: Ink; file: string; picture: string }[] = [];
    for (const page of pages) {
      const { canvas, context, width, height, scale } = await paint(
        await document.getPage(page),
        PIXELS_PER_POINT,
      );
      context.setTransform(1, 0, 0, 1, 0, 0);
      context.fillStyle = "white";
      for (const box of blacks(page)) {
        const [x, y] = [scale * (box.x - BLUR), scale * (box.y - BLUR)];
        context.fillRect(x, y, scale * (box.width + 2 * BLUR), scale * (box.height + 2 * BLUR));
      }
      const [across, down] = [Math.floor(width * scale), Math.floor(height * scale)];
      const ink = inks.get(page) ?? inkOf(context.getImageData(0, 0, across, down).data, across, down, scale);
      inks.set(page, ink);
      const png = await canvas.encode("png");
      const picture = pictureKey(png);
      const known = (await keptReadings(script, ink).load())[picture];
      if (known) {
        found.set(page, known);
        continue;
      }
      const file = path.join(folder, `${page}.png`);
      await writeFile(file, png);
      toRead.push({ page, ink, file, picture });
    }
    const [first] = toRead;
    if (!first) return found;
    const resolution = Math.round(POINTS_PER_INCH * first.ink.scale);
    const seconds = Math.round((until - Date.now()) / 1000);
    const { stdout } = await runProgram({ env, cwd: folder }, process.execPath, [
      ...[script, "--words", `${resolution}`, `${seconds}`],
      ...toRead.map(({ file }) => file),
    ]);
    for (const [index, line] of stdout.trim().split("\n").entries()) {
      const read = toRead[index];
      const words:
        | {
            text: string;
            confidence: number;
            left: number;
            top: number;
            right: number;
            bottom: number;
          }[]
        | number
        | null = JSON.parse(line || "null");
      if (read && typeof words === "number") turns?.set(read.page, words);
      if (!read || !words || typeof words === "number") continue;
      const { page, ink, picture } = read;
      const { scale } = ink;
      const placed = words.map(({ text, confidence, left, top, right, bottom }) => {
        const [x, y] = [left / scale, top / scale];
        return { text, confidence, x, y, width: right / scale - x, height: bottom / scale - y };
      });
      const signs = signsInInk(placed.map(endedBeforeNext), ink);
      found.set(page, signs);
      await keptReadings(script, ink).add(picture, signs);
    }
    return found;
  });
}
