import { open } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { withZipArchive, type ZipEntry } from "../base/index.ts";

/** Of each part. A table of wages is known by its first thousand lines. */
const MOST_READ_BYTES = 256 * 1024;
const MOST_PARTS = 4;
const MOST_ENTRIES = 10_000;
const MOST_PHRASES = 64;
const ZIP_START = "PK\x03\x04";
const PDF_START = "%PDF-";
/** Of office files, the parts that hold what the user has written. All others are much the same in every file. */
const WRITTEN_PARTS = /(?:^|\/)(?:sharedStrings|document|content|sheet\d+|slide\d+)\.xml$/i;
/** What stands in them is a number in the list of texts, and each table has the same. */
const NUMBERED_CELLS = /<c [^>]*t="s"[^>]*>.*?<\/c>/gs;
const BETWEEN_PHRASES = /[\r\n\t,;|.!?]+/;

/**
 * Marks of some of the cells and lines in a file, by which it is known after a correction. Always the same ones of the same content.
 * Empty for what holds no text that can be compared, such as pictures.
 */
export async function phrasesOf(place: string): Promise<string> {
  const text = await textIn(place).catch(() => "");
  const phrases = text.split(BETWEEN_PHRASES).map((phrase) => phrase.trim());
  const marks = new Set(phrases.filter(Boolean).map((phrase) => crc32(phrase)));
  return lowest(marks).join(" ");
}

/** Whether most of what they hold is the same. */
export function areAlike(one: string, other: string): boolean {
  const [ones, others] = [one, other].map((marks) => new Set(marks.split(" ").map(Number)));
  if (!one || !other || !ones || !others) return false;
  const all = lowest(new Set([...ones, ...others]));
  const same = all.filter((mark) => ones.has(mark) && others.has(mark)).length;
  // In a short list one corrected figure is much of what it holds.
  return same > 0 && (same + 1) * 2 >= all.length;
}

const lowest = (marks: ReadonlySet<number>): number[] =>
  [...marks].sort((one, other) => one - other).slice(0, MOST_PHRASES);

/** Its bytes, each as a sign: to compare texts nobody needs to know how they are written. */
async function textIn(place: string): Promise<string> {
  const file = await open(place);
  const start = Buffer.alloc(MOST_READ_BYTES);
  const { bytesRead } = await file.read(start, 0, start.length, 0).finally(() => file.close());
  const text = start.toString("latin1", 0, bytesRead);
  if (text.startsWith(ZIP_START))
    return withZipArchive(place, MOST_ENTRIES, async (entries) => {
      const written = [...entries.values()].filter(({ name }) => WRITTEN_PARTS.test(name));
      const texts = [];
      for (const entry of written.slice(0, MOST_PARTS)) texts.push(await textOfPart(entry));
      return texts.join("\n");
    });
  return text.includes("\0") || text.startsWith(PDF_START) ? "" : text;
}

async function textOfPart(entry: ZipEntry): Promise<string> {
  let text = "";
  for await (const piece of entry.pieces()) {
    text += piece.toString("latin1");
    if (text.length > MOST_READ_BYTES) break;
  }
  return text.replace(NUMBERED_CELLS, "").replace(/<[^>]*>/g, "\n");
}
