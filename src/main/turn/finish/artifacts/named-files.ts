import path from "node:path";
import { withoutPercentCodes } from "../../../base/index.ts";

/** What goes on with the word beside it. Chinese, Japanese and Thai put no blank between words. */
const JOINS_WORD = /(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}])[\p{L}\p{N}_-]/u;
const ESCAPED = /\\(?=[_*~()[\]-])/g;

const comparable = (text: string): string => text.normalize("NFC").toLowerCase();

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
    const after = text.slice(at + name.length, at + name.length + 2);
    const isEnded = !JOINS_WORD.test(after.charAt(0)) && !/^\.\w/.test(after);
    const edge = text.charAt(at - 1);
    // "plans/notes.md" is not the file of that name in another folder.
    const isHere = /[/\\]/.test(edge)
      ? [folder, "."].some((place) => text.endsWith(place, at - 1))
      : !(JOINS_WORD.test(edge) && JOINS_WORD.test(name.charAt(0)));
    if (isEnded && isHere) return true;
  }
  return false;
}
