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
/** By the number that a typeface has for its script. All others go by the code page of the file. */
const CODE_PAGES: Readonly<Record<string, number>> = {
  ...{ 128: 932, 129: 949, 134: 936, 136: 950, 161: 1253, 162: 1254, 163: 1258 },
  ...{ 177: 1255, 178: 1256, 186: 1257, 204: 1251, 222: 874, 238: 1250 },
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
export const readRichText = async (filePath: string): Promise<string> =>
  textOfRichText((await readFile(filePath)).toString("latin1"));

/**
 * Outlook keeps the HTML of a mail in rich text, with its tags in groups of their own, and leaves out for HTML what only shows the rich
 * text.
 */
export const htmlInRichText = (source: string): string =>
  source.includes("\\fromhtml1") ? textOfRichText(source, true) : "";

function textOfRichText(source: string, isHtml = false): string {
  let text = "";
  let bytes: number[] = [];
  let decodeUsual = decoderOf("windows-1252");
  const typefaces = new Map<string, typeof decodeUsual>();
  let group = {
    isWordless: false,
    isHidden: false,
    typeface: "",
    fallbackLength: 1,
    place: null as SmallPlace | null,
    /** Where the instruction of a field begins in the text. */
    fieldAt: null as number | null,
  };
  const outer: (typeof group)[] = [];
  /** So many characters stand for the one before them, for readers that do not know it. */
  let toSkip = 0;
  const write = (words: string) => {
    const decode = typefaces.get(group.typeface) ?? decodeUsual;
    if (bytes.length > 0) text += decode(Uint8Array.from(bytes));
    bytes = [];
    text += words;
  };
  for (const [, byte, word = "", number, sign, brace, words] of source.matchAll(TOKEN)) {
    if (brace === "{") outer.push({ ...group });
    else if (brace) {
      const { fieldAt, typeface } = group;
      if (typeface !== outer.at(-1)?.typeface) write("");
      group = outer.pop() ?? group;
      if (fieldAt === null || group.fieldAt !== null) continue;
      write("");
      text = text.slice(0, fieldAt) + (equationInField(text.slice(fieldAt)) ?? "");
    } else if (KNOWN.has(word) || (isHtml && word === "htmltag")) {
      write("");
      group.isWordless = outer.at(-1)?.isWordless ?? false;
      if (word === "fldinst") group.fieldAt = text.length;
    } else if (sign === "*" || WORDLESS.has(word)) {
      if (/^(?:pict|object)$/.test(word) && !group.isWordless && !isHtml) write("[Picture]");
      group.isWordless = true;
    } else if (word in PLACES) {
      group.place = isHtml ? null : (PLACES[word] ?? null);
      if (word === "plain" && group.typeface) {
        write("");
        group.typeface = "";
      }
    } else if (word === "ansicpg") decodeUsual = decoderOfPage(Number(number));
    else if (word === "uc") group.fallbackLength = Number(number);
    else if (word === "f" && number) {
      write("");
      group.typeface = number;
    } else if (word === "fcharset") {
      const codePage = CODE_PAGES[number ?? ""];
      if (codePage) typefaces.set(group.typeface, decoderOfPage(codePage));
    } else if (word === "htmlrtf") group.isHidden = isHtml && number !== "0";
    else if (group.isWordless || group.isHidden) continue;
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
