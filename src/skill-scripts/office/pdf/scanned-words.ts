import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { runProgram } from "../../base/child-program.ts";
import { type Environment, setting } from "../../base/index.ts";
import type { openPdf } from "./shown-pages.ts";

const PIXELS_PER_POINT = 3;
const POINTS_PER_INCH = 72;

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

/** The words on each scanned page. A page that is missing was not recognised with certainty, or not in time. */
export async function wordsOnScans(
  { document, paint }: Pick<Awaited<ReturnType<typeof openPdf>>, "document" | "paint">,
  pages: readonly number[],
  env: Environment,
): Promise<Map<number, ScannedWord[]>> {
  const found = new Map<number, ScannedWord[]>();
  const script = setting(env, "TOVIX_EXTRACT_SCRIPT");
  if (!pages.length || !script) return found;
  const folder = await mkdtemp(path.join(tmpdir(), "tovix-scan-"));
  try {
    const files: string[] = [];
    const scales: number[] = [];
    for (const page of pages) {
      const { canvas, scale } = await paint(await document.getPage(page), PIXELS_PER_POINT);
      const file = path.join(folder, `${page}.png`);
      await writeFile(file, await canvas.encode("png"));
      files.push(file);
      scales.push(scale);
    }
    const resolution = String(Math.round(POINTS_PER_INCH * (scales[0] ?? PIXELS_PER_POINT)));
    const { stdout } = await runProgram({ env, cwd: folder }, process.execPath, [
      ...[script, "--words", resolution],
      ...files,
    ]);
    for (const [index, line] of stdout.trim().split("\n").entries()) {
      const [page, scale = 1] = [pages[index], scales[index]];
      const words: {
        text: string;
        confidence: number;
        left: number;
        top: number;
        right: number;
        bottom: number;
      }[] = JSON.parse(line || "null");
      if (page === undefined || !words) continue;
      const placed = words.map(({ text, confidence, left, top, right, bottom }) => {
        const [x, y] = [left / scale, top / scale];
        return { text, confidence, x, y, width: right / scale - x, height: bottom / scale - y };
      });
      found.set(page, placed.map(endedBeforeNext));
    }
    return found;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
