import { readFile } from "node:fs/promises";
import { decoderOf } from "../../../shared/charsets/index.ts";
import { equationInField } from "../../../shared/equation-fields/index.ts";
import { type SmallPlace, writtenSmall } from "../../../shared/small-signs/index.ts";

/** Groups that hold no words of the text: tables of fonts and styles, facts about the file, pictures. */
const WORDLESS = new Set(
  "fonttbl colortbl stylesheet info pict object listtable listoverridetable rsidtbl generator themedata nonshppict".split(
    " ",
  ),
);
/** Groups that readers of that time skip, unless they know them. */
const KNOWN = new Set(["shppict", "fldinst"]);
const PLACES: Readonly<Record<string, SmallPlace | null>> = {
  super: "sup",
  sub: "sub",
  nosupersub: null,
  plain: null,
};
const SIGNS: Readonly<Record<string, string>> = {
  par: "\n",
  line: "\n",
  sect: "\n",
  page: "\n",
  row: "\n",
  cell: "\t",
  tab: "\t",
  emdash: "—",
  endash: "–",
  bullet: "•",
  lquote: "‘",
  rquote: "’",
  ldblquote: "“",
  rdblquote: "”",
  "~": "\u00a0",
  _: "-",
  "\\": "\\",
  "{": "{",
  "}": "}",
  "\n": "\n",
  "\r": "\n",
};
/** Of the code pages that are not called "windows-N". */
const ENCODINGS: Readonly<Record<string, string>> = {
  932: "shift_jis",
  936: "gb18030",
  949: "euc-kr",
  950: "big5",
  10000: "macintosh",
};
/** A byte, a word with its number, a sign, a brace, or words of the text. Line ends between them mean nothing. */
const TOKEN = /\\'([\da-f]{2})|\\([a-z]+)(-?\d+)? ?|\\([^a-z])|([{}])|([^\\{}\r\n]+)/gi;

function decoderOfPage(codePage: number) {
  try {
    return decoderOf(ENCODINGS[codePage] ?? `windows-${codePage}`);
  } catch {
    return decoderOf("windows-1252");
  }
}

/** The words of a rich text file, as word processors save letters. */
export async function readRichText(filePath: string): Promise<string> {
  const source = await readFile(filePath);
  let text = "";
  let bytes: number[] = [];
  let decode = decoderOf("windows-1252");
  let group = {
    isWordless: false,
    fallbackLength: 1,
    place: null as SmallPlace | null,
    /** Where the instruction of a field begins in the text. */
    fieldAt: null as number | null,
  };
  const outer: (typeof group)[] = [];
  /** So many characters stand for the one before them, for readers that do not know it. */
  let toSkip = 0;
  const write = (words: string) => {
    if (bytes.length > 0) text += decode(Uint8Array.from(bytes));
    bytes = [];
    text += words;
  };
  for (const [, byte, word = "", number, sign, brace, words] of source.toString("latin1").matchAll(TOKEN)) {
    if (brace === "{") outer.push({ ...group });
    else if (brace) {
      const { fieldAt } = group;
      group = outer.pop() ?? group;
      if (fieldAt === null || group.fieldAt !== null) continue;
      write("");
      text = text.slice(0, fieldAt) + (equationInField(text.slice(fieldAt)) ?? "");
    } else if (KNOWN.has(word)) {
      write("");
      group.isWordless = outer.at(-1)?.isWordless ?? false;
      if (word === "fldinst") group.fieldAt = text.length;
    } else if (sign === "*" || WORDLESS.has(word)) {
      if (/^(?:pict|object)$/.test(word) && !group.isWordless) write("[Picture]");
      group.isWordless = true;
    } else if (word in PLACES) group.place = PLACES[word] ?? null;
    else if (word === "ansicpg") decode = decoderOfPage(Number(number));
    else if (word === "uc") group.fallbackLength = Number(number);
    else if (group.isWordless) continue;
    else if (word === "u") {
      write(String.fromCharCode(Number(number) & 0xffff));
      toSkip = group.fallbackLength;
    } else if (byte && toSkip > 0) toSkip -= 1;
    else if (byte) bytes.push(Number.parseInt(byte, 16));
    else if (words) {
      const shown = words.slice(toSkip);
      toSkip = Math.max(0, toSkip - words.length);
      // The second half of a Japanese or Chinese character may be written as the letter that it would be alone.
      if (!group.place) for (const letter of shown) bytes.push(letter.charCodeAt(0));
      else {
        write("");
        write(writtenSmall(group.place, shown, text));
      }
    } else write(SIGNS[word || (sign ?? "")] ?? "");
  }
  write("");
  return text;
}
