import { statSync } from "node:fs";
import path from "node:path";
import { withoutPercentCodes } from "../../../base/index.ts";

/** What goes on with the word beside it. Chinese, Japanese and Thai put no blank between words. */
const JOINS_WORD = /(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}])[\p{L}\p{N}_-]/u;
/** Arabic writes its shortest words, such as "and", together with the next one. */
const ARABIC_PREFIX = /(?<![\p{L}\p{N}_-])[وفبلك]{1,2}ـ?$/u;
const LONGEST_PREFIX = 4;
/** An ending has Latin letters, so any other begins a word. */
const GOES_ON = /^(?:[\p{Script=Latin}\p{N}_-]|\.\w)/u;
const ESCAPED = /\\(?=[_*~()[\]#+&!'-])/g;

/** Without the marks that turn text round, and with one kind of quotes and blanks. */
const comparable = (text: string): string =>
  text
    .normalize("NFC")
    .replace(/[\u200b-\u200f\u202a-\u202e\u2066-\u2069]/g, "")
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/[\u00a0\u202f]/g, " ")
    .toLowerCase();

/**
 * Answers whether a text names a file, however it is written: plain, bold, in code, in a link or within a Chinese
 * sentence. The file is known, so its name is looked for, and nothing has to be made out of the text.
 */
export function namesFileIn(text: string): (filePath: string) => boolean {
  const readings = [text.replace(ESCAPED, ""), withoutPercentCodes(text) ?? ""].map(comparable);
  return (filePath) => {
    const name = comparable(path.basename(filePath));
    const folder = comparable(path.basename(path.dirname(filePath)));
    return name.includes(".") && readings.some((reading) => standsIn(reading, name, folder));
  };
}

function standsIn(text: string, name: string, folder: string): boolean {
  for (let at = text.indexOf(name); at >= 0; at = text.indexOf(name, at + 1)) {
    const isEnded = !GOES_ON.test(text.slice(at + name.length, at + name.length + 2));
    const edge = text.charAt(at - 1);
    // "plans/notes.md" is not the file of that name in another folder.
    const isHere = /[/\\]/.test(edge)
      ? [folder, "."].some((place) => text.endsWith(place, at - 1))
      : !(JOINS_WORD.test(edge) && JOINS_WORD.test(name.charAt(0))) ||
        ARABIC_PREFIX.test(text.slice(Math.max(0, at - LONGEST_PREFIX), at));
    if (isEnded && isHere) return true;
  }
  return false;
}

/** A line in a file is spoken of, not the file. */
const PLACE_IN_FILE = /^(?::|#L?)\d/;
const LINE = /^.{0,512}/;
const MOST_PATHS = 32;

/**
 * The files below a folder whose whole path stands in a text. The disk says where a path ends: names hold blanks,
 * brackets and apostrophes.
 */
export function filesNamedWhole(text: string, folder: string): string[] {
  const start = folder + path.sep;
  const readings = new Set([text, text.replace(ESCAPED, ""), withoutPercentCodes(text) ?? ""]);
  const tails = [...readings].flatMap((reading) => reading.split(start).slice(1, 1 + MOST_PATHS));
  return [...new Set(tails.flatMap((tail) => fileAtStartOf(LINE.exec(tail)?.[0] ?? "", start)))];
}

function fileAtStartOf(line: string, start: string): string[] {
  for (let end = line.length; end > 0; end -= 1) {
    const rest = line.slice(end, end + 3);
    // Windows finds a file also with a dot or a blank behind its name.
    if (GOES_ON.test(rest) || /[\s.]/.test(line.charAt(end - 1))) continue;
    const file = start + line.slice(0, end);
    if (isFile(file)) return PLACE_IN_FILE.test(rest) ? [] : [file];
  }
  return [];
}

function isFile(name: string): boolean {
  try {
    return statSync(name, { throwIfNoEntry: false })?.isFile() === true;
  } catch {
    // Too long for a name, for instance.
    return false;
  }
}
