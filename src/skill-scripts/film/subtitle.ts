import type { FrameSize } from "./storyboard.ts";

/** Of the frame's width; the rest is margin. */
const LINE_SHARE = 0.9;

const FULL_WIDTH = /[\u2018-\u2026\u2e80-\ud7af\uf900-\uffef\p{Extended_Pictographic}\p{Script=Han}]/u;
const ENDS_A_WORD = /^[\s\p{Pe}\p{Pf}\p{Po}]/u;
const AFTER_A_CLAUSE = /(?<=[，。；！？]|[,.;!?] )(?![\p{Pe}\p{Pf}\p{Po}])/u;
const OPENS_A_WORD = /[\p{Ps}\p{Pi}]$/u;

/** In multiples of the font size. ffmpeg cannot be asked, so this errs on the wide side. */
function widthOf(text: string): number {
  const widths = [...text.trimEnd()].map((letter) => {
    if (FULL_WIDTH.test(letter) || /[MWmw%@]/.test(letter)) return 1;
    return /[\p{Lu}&]/u.test(letter) ? 0.72 : /[ iljtfr.,:!]/.test(letter) ? 0.36 : 0.6;
  });
  return widths.reduce((sum, width) => sum + width, 0);
}

/** The pieces between which a line may break: words with their punctuation, and letters of a word that fits no line. */
function piecesOf(text: string, limit: number): string[] {
  const words: string[] = [];
  for (const { segment } of new Intl.Segmenter("zh", { granularity: "word" }).segment(text)) {
    const clings = ENDS_A_WORD.test(segment) || OPENS_A_WORD.test(words.at(-1) ?? "");
    words.push(clings ? `${words.pop() ?? ""}${segment}` : segment);
  }
  return words.flatMap((word) => (widthOf(word) > limit ? [...word] : [word]));
}

function fillLines(pieces: readonly string[], limit: number): string[] {
  const lines: string[] = [];
  for (const piece of pieces) {
    const fits = widthOf(`${lines.at(-1) ?? ""}${piece}`) <= limit;
    lines.push(fits ? `${lines.pop() ?? ""}${piece}` : piece);
  }
  return lines.map((line) => line.trim());
}

/** As few lines as the limit allows: broken between clauses where that does, else of about equal length. */
export function breakLines(text: string, limit: number): string[] {
  const oneLine = text.replace(/\s+/g, " ");
  const pieces = piecesOf(oneLine, limit);
  const fewest = fillLines(pieces, limit);
  const clauses = fillLines(oneLine.split(AFTER_A_CLAUSE), limit);
  if (clauses.length === fewest.length && clauses.every((line) => widthOf(line) <= limit)) return clauses;
  for (let narrower = widthOf(text) / fewest.length; narrower < limit; narrower += 0.5) {
    const lines = fillLines(pieces, narrower);
    if (lines.length === fewest.length) return lines;
  }
  return fewest;
}

/** For a value in single quotes, which an apostrophe would end. */
const escDrawtext = (line: string) => line.replace(/[\\:%]/g, "\\$&").replaceAll("'", "’");

/** ffmpeg unquotes twice, for the graph and for the option, so an apostrophe is escaped for both. */
const escapePath = (file: string) =>
  file.replaceAll("\\", "/").replaceAll(":", "\\:").replaceAll("'", String.raw`\'\''`);

export function subtitleFilter(text: string, font: string, { width, height }: FrameSize): string {
  const size = Math.round(height / 22);
  const lines = breakLines(text, (width * LINE_SHARE) / size);
  return [
    `drawtext=fontfile='${escapePath(font)}'`,
    `text='${lines.map(escDrawtext).join("\n")}'`,
    `fontcolor=white:fontsize=${size}:box=1:boxcolor=black@0.5:boxborderw=10`,
    "x=(w-text_w)/2:y=h-text_h-h*0.06",
    // With expansion, a text that holds a percent sign is not drawn, and ffmpeg still ends with status 0.
    "expansion=none",
    `line_spacing=${Math.round(size / 4)}`,
  ].join(":");
}
