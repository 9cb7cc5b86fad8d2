/** Text is wrapped at some width between these; a longer line says that nothing was wrapped. */
const NARROWEST = 60;
const WIDEST = 120;

/** Chinese and Japanese have no blanks, one of which a joined line would put into a sentence. Nobody wraps them by hand. */
const UNSPACED = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\u3001-\u303f\uff01-\uff65]`;
const HAS_UNSPACED_LINE = new RegExp(String.raw`${UNSPACED}[*_~]*\n|\n\s*[*_~]*${UNSPACED}`, "u");

const TAG = /<\/?[a-z][^<>\n]*>/gi;

const SENTENCE_END = /[.!?؟:…][\p{Pe}\p{Pf}"'*_]*$/u;

/** Of a file, also as code. Where many stand in a row, no line has room for another. */
const PATH_START = /^[*_`]*(?:\/[^\s/]+[/.]|[a-z]:[\\/])/i;

/**
 * Whether the lines of a paragraph are meant as lines, as those of an address, a poem or a signature are. Lines that
 * were only wrapped are full: the next word would not have fitted. Hardly ever do they all end with a sentence.
 */
export function endsLinesOnPurpose(source: string): boolean {
  if (!source.includes("\n")) return false;
  // Tags take no room on the page, and pinyin has two for each character.
  const paragraph = source.replace(TAG, "");
  if (HAS_UNSPACED_LINE.test(paragraph)) return true;
  const lines = paragraph.split("\n").map((line) => line.trim());
  if (lines.slice(0, -1).every((line) => SENTENCE_END.test(line))) return true;
  if (lines.slice(1).every((line) => PATH_START.test(line))) return true;
  const width = lines.reduce((widest, { length }) => Math.max(widest, length), NARROWEST);
  const hadRoom = (line: string, next: string) => `${line} ${next.split(/\s/, 1)[0]}`.length <= width;
  return width > WIDEST || lines.slice(1).some((next, index) => hadRoom(lines[index] ?? "", next));
}
