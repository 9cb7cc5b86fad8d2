/** The text's first `length` UTF-16 units, one fewer where the cut would split a character. */
export function firstUnits(text: string, length: number): string {
  if (length >= text.length) return text;
  const splitsPair =
    /[\ud800-\udbff]/.test(text.charAt(length - 1)) && /[\udc00-\udfff]/.test(text.charAt(length));
  return text.slice(0, Math.max(0, splitsPair ? length - 1 : length));
}

/** The same from the end. */
export const lastUnits = (text: string, length: number): string =>
  text.slice(-length).replace(/^[\udc00-\udfff]/, "");

export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** At most `limit` UTF-16 units, the last of which is "…" when something was left out. */
export function cutWithMark(text: string, limit: number): string {
  return text.length > limit ? `${firstUnits(text, limit - 1)}…` : text;
}

/** The text on one line of at most `limit` UTF-16 units. */
export function shorten(text: string, limit: number): string {
  return cutWithMark(oneLine(text), limit);
}

/** Any value as one line of at most `limit` characters, cut without a mark. Doing it again changes nothing. */
export function cleanText(value: unknown, limit: number): string {
  return firstUnits(oneLine(String(value ?? "")), limit).trimEnd();
}

/** The source of a regular expression that matches just this text, with or without the flag "u". */
export function escapeRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
}

/** The text as it stands where its percent signs are no valid escapes. */
export function decodePercents(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/**
 * What was typed for a machine, such as a number or an address. An Arabic keyboard and a Chinese input method give digits
 * of their own, and text copied from a page may bring invisible marks along.
 */
export function withPlainDigits(text: string): string {
  // A large sheet asks for a million of them.
  if (/^[ -~]*$/.test(text)) return text.trim();
  return text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .trim();
}

/** "0,125" and "1234,567" have a decimal comma. */
const NUMBER = /^-?(?:\d*|[1-9]\d{0,2}(?:[,\u066c]\d{2,3})*[,\u066c]\d{3})(?:[.\u066b]\d*)?$/;

/** The number that a text says, also in Arabic digits or with a mark between the thousands; null where it says more. */
export function writtenNumber(text: string): number | null {
  const plain = withPlainDigits(text);
  if (!NUMBER.test(plain) || !/\d/.test(plain)) return null;
  return Number(plain.replace(/[,\u066c]/g, "").replace("\u066b", "."));
}

/** What people write for one another, though neither is the other with an accent. */
const WRITTEN_FOR: Readonly<Record<string, string>> = {
  ...{ \u0629: "\u0647", \u0649: "\u064a", "\u066b": ".", "\u066c": "," },
  ...{ ø: "o", Ø: "O", ł: "l", Ł: "L", đ: "d", Đ: "D", ı: "i" },
};
/** These, and letters with accents and hamzas. The Russian й is none: nobody writes и for it. */
const WRITTEN_OTHERWISE =
  /[\u00c0-\u024f\u0386-\u03ce\u0401\u0451\u0622-\u0626\u0629\u0649\u066b\u066c\u1e00-\u1eff]/g;

/**
 * A text as it is compared with what a person looks for. They leave out accents and hamzas, and write figures and the last
 * letter of an Arabic word in one of two ways. Each character stays one, so a place found here is its place in the text.
 */
export const forSearch = (text: string): string =>
  text
    .replace(WRITTEN_OTHERWISE, (sign) => WRITTEN_FOR[sign] ?? sign.normalize("NFD").charAt(0))
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .toLowerCase();

/** Soft hyphens and the like. Those that keep Arabic words in order are left to `text-direction`. */
const UNSEEN = /(?!\p{Bidi_Control})\p{Default_Ignorable_Code_Point}/gu;
/** For print, two letters may be joined in one sign, and Chinese signs stored as parts of others. */
const SHAPED = /[\u2f00-\u2fd5\ufb00-\ufdcf\ufdf0-\ufdfc\ufe70-\ufefc]/g;

/** The letters that a reader sees, as people type them: a Mac and a PDF store accents as signs of their own. */
export const withUsualLetters = (text: string): string =>
  text
    .replace(UNSEEN, "")
    .replace(SHAPED, (shaped) => shaped.normalize("NFKC"))
    .normalize("NFC");

/** A stretch of a text. */
export interface Stretch {
  readonly start: number;
  readonly end: number;
}

/** The text with its usual letters, and a function that tells where a stretch of these stands in the text itself. */
export function usualLettersOf(text: string): {
  readonly letters: string;
  readonly placeOf: (stretch: Stretch) => Stretch;
} {
  const letters = withUsualLetters(text);
  if (letters === text) return { letters, placeOf: (stretch) => stretch };
  const signs = Array.from(new Intl.Segmenter().segment(text), ({ segment, index }) => ({
    letters: withUsualLetters(segment),
    ...{ start: index, end: index + segment.length },
  }));
  const places = signs.flatMap((sign) => Array.from({ length: sign.letters.length }, () => sign));
  return {
    letters: signs.map((sign) => sign.letters).join(""),
    placeOf: ({ start, end }) => {
      const first = places[start]?.start ?? text.length;
      return { start: first, end: end > start ? (places[end - 1]?.end ?? text.length) : first };
    },
  };
}

/**
 * Arabic and Hebrew are mostly written without these, nor with the line that makes an Arabic word longer. The vowel signs
 * of Hindi or Thai belong to their words.
 */
const VOWEL_MARK =
  "[\\u0591-\\u05bd\\u05bf\\u05c1\\u05c2\\u05c4\\u05c5\\u05c7\\u0610-\\u061a\\u0640\\u064b-\\u065f\\u0670]";
const VOWEL_MARKS = new RegExp(VOWEL_MARK, "g");
export const withoutVowelMarks = (text: string): string => text.replace(VOWEL_MARKS, "");

/** The same without vowel signs, which hardly anybody types, and with "ss" for "ß": for telling whether something is there, not where. */
export const forFinding = (text: string): string =>
  withoutVowelMarks(forSearch(withUsualLetters(text))).replaceAll("ß", "ss");

const GROUP_MARK = "[.,'’\\u00a0\\u202f](?=\\d{3})";
const GROUP_MARKS = new RegExp(`(?<=\\d)${GROUP_MARK}`, "g");

/** Behind "ل", the Arabic article has no alif: "المورد" stands in "للمورد", and "اللبان" in "للبان". */
const ARTICLE = /(?<!\p{L})(الل?)/u;
const ARTICLE_BEHIND = "لل";
export const behindPreposition = (word: string): string => word.replace(ARTICLE, ARTICLE_BEHIND);

/** Whether a text holds a word, both as `forFinding` gives them: a bank's file has 18330.005 where a letter has 18,330.005. */
export function holds(text: string, word: string): boolean {
  if (text.includes(word) || text.includes(behindPreposition(word))) return true;
  const ungrouped = word.replace(GROUP_MARKS, "");
  return /\d{4}/.test(ungrouped) && text.replace(GROUP_MARKS, "").includes(ungrouped);
}

const lettersPattern = (letters: string): string =>
  (letters.match(/ss|./gsu) ?? [])
    .map((letter) => {
      if (letter === "ss") return "(?:ss|ß)";
      return escapeRegExp(letter) + (/\d/.test(letter) ? `(?:${GROUP_MARK})?` : `${VOWEL_MARK}*`);
    })
    .join("");

/** The source of a regular expression that finds the places of words in a text as `forSearch` gives it. */
export const placesPattern = (words: string): string =>
  forFinding(words)
    .split(ARTICLE)
    .map((part, index) =>
      index % 2 ? `(?:${lettersPattern(part)}|${lettersPattern(ARTICLE_BEHIND)})` : lettersPattern(part),
    )
    .join("");

const NAMED = 10;

/** A few names, and how many more there are. */
export const firstNames = (names: readonly string[], most = NAMED): string =>
  names.slice(0, most).join(", ") + (names.length > most ? ` +${names.length - most}` : "");

const NAMED_OF_FOLDER = 3;
const FOLDER = /^.*[/\\]/s;

/** The same of files. Of many in one folder stands the folder with their number, since long paths hide how much they share. */
export function firstFiles(files: readonly string[]): string {
  const folderOf = (file: string) => FOLDER.exec(file)?.[0] ?? "";
  const told = files.map((file) => {
    const folder = folderOf(file);
    const count = files.filter((other) => folderOf(other) === folder).length;
    return folder && count > NAMED_OF_FOLDER ? `${folder} (${count})` : file;
  });
  return firstNames([...new Set(told)]);
}

/** The engine's `read` cuts longer lines, and its `grep` fails on much longer ones. */
export const MAX_READABLE_LINE = 2000;
const PIECE_OF_LINE = /.{1,1900}(?:\s|$)|.{1,1900}/gsu;

/** For texts that the engine's tools read: a paragraph of a document is one line, however long it is. */
export const foldLongLines = (text: string): string =>
  text
    // The engine counts these too.
    .replace(/\r(?!\n|$)/g, "\n")
    .split("\n")
    .map((line) => (line.length > MAX_READABLE_LINE ? (line.match(PIECE_OF_LINE) ?? []).join("\n") : line))
    .join("\n");
