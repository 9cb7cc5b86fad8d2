import { mkdtemp, readdir, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { runProgram } from "../../base/child-program.ts";
import { type Environment, setting } from "../../base/index.ts";
import type { openPdf } from "./shown-pages.ts";
import { type Ink, inkOf, signsInInk } from "./signs-in-ink.ts";

const PIXELS_PER_POINT = 3;
const POINTS_PER_INCH = 72;
const PICTURES = "tovix-scan-";
/** The shell tool ends after two minutes. */
const LONGEST_RUN_MS = 10 * 60_000;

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

/**
 * The words on each scanned page, and each Chinese character by itself. `inks` tells where they stand, and keeps that for
 * another reading: black hides it.
 *
 * A page that is missing was not recognised with certainty, or not in time.
 */
export async function wordsOnScans(
  { document, paint }: Pick<Awaited<ReturnType<typeof openPdf>>, "document" | "paint">,
  pages: readonly number[],
  env: Environment,
  inks = new Map<number, Ink>(),
): Promise<Map<number, ScannedWord[]>> {
  const found = new Map<number, ScannedWord[]>();
  const script = setting(env, "TOVIX_EXTRACT_SCRIPT");
  if (!pages.length || !script) return found;
  await removeLeftPictures();
  const folder = await mkdtemp(path.join(tmpdir(), PICTURES));
  try {
    const files: string[] = [];
    for (const page of pages) {
      const { canvas, context, width, height, scale } = await paint(
        await document.getPage(page),
        PIXELS_PER_POINT,
      );
      const file = path.join(folder, `${page}.png`);
      await writeFile(file, await canvas.encode("png"));
      files.push(file);
      const [across, down] = [Math.floor(width * scale), Math.floor(height * scale)];
      if (!inks.has(page))
        inks.set(page, inkOf(context.getImageData(0, 0, across, down).data, across, down, scale));
    }
    const resolution = String(
      Math.round(POINTS_PER_INCH * (inks.get(pages[0] ?? 0)?.scale ?? PIXELS_PER_POINT)),
    );
    const { stdout } = await runProgram({ env, cwd: folder }, process.execPath, [
      ...[script, "--words", resolution],
      ...files,
    ]);
    for (const [index, line] of stdout.trim().split("\n").entries()) {
      const page = pages[index] ?? 0;
      const ink = inks.get(page);
      const words: {
        text: string;
        confidence: number;
        left: number;
        top: number;
        right: number;
        bottom: number;
      }[] = JSON.parse(line || "null");
      if (!ink || !words) continue;
      const { scale } = ink;
      const placed = words.map(({ text, confidence, left, top, right, bottom }) => {
        const [x, y] = [left / scale, top / scale];
        return { text, confidence, x, y, width: right / scale - x, height: bottom / scale - y };
      });
      found.set(page, signsInInk(placed.map(endedBeforeNext), ink));
    }
    return found;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
