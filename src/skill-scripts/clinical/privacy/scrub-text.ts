import { escapeRegExp } from "../../../shared/values/index.ts";
import { isFiller, type PersonalValue } from "./personal-values.ts";

const NAME_LENGTH = { least: 2, most: 40 };
/** A shorter value, such as the record number 2024, would take dates and lab values with it. */
const LEAST_DETAIL_LENGTH = 5;

/** Not inside a longer run of ASCII letters and digits. Full-width digits count as digits. */
const apart = (form: RegExp) =>
  new RegExp(`(?<![\\w０-９])(?:${form.source.replaceAll("\\d", "[0-9０-９]")})(?![\\w０-９])`, "g");

const PATTERNS: readonly (readonly [form: RegExp, replacement: string])[] = [
  [apart(/\d{6}[ -]?\d{8}[ -]?\d{3}(?:\d|[XxＸ])|\d{15}/), "[身份证]"],
  [apart(/(?:\+?86[ -]?)?[1１][3-9３-９]\d[ -]?\d{4}[ -]?\d{4}/), "[电话]"],
  [apart(/[0０]\d{2,3}[-－]?\d{7,8}|[(（][0０]\d{2,3}[)）] ?\d{7,8}/), "[电话]"],
  [/[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}/gi, "[邮箱]"],
];

/** What a scan or a typist puts between the characters of one name or number. */
const GAP = String.raw`[\s\p{Cf}·•・‧_-]`;

const partsOf = (text: string, separator: RegExp) => [text, ...text.split(separator)];

const withoutGaps = (text: string) => text.replace(new RegExp(GAP, "gu"), "");

/** "李四（配偶）13800138000" holds the name 李四, and prose calls "Anna Schmidt" by one of the two. */
function spellingsOf({ kind, text }: PersonalValue): string[] {
  if (kind !== "person")
    return partsOf(text, /[,;()，；、（）]/)
      .map(withoutGaps)
      .filter(({ length }) => length >= LEAST_DETAIL_LENGTH);
  return partsOf(text, /[^\p{L}\p{M}\s·]+/u)
    .flatMap((name) => partsOf(name, /[\s·]+/))
    .map(withoutGaps)
    .filter((name) => name.length >= NAME_LENGTH.least && name.length <= NAME_LENGTH.most && !isFiller(name));
}

/** Digits do not match inside a longer number, nor Latin letters inside a longer word. */
function formOf(spelling: string): string {
  const letters = [...spelling];
  const runOf = (letter = "") => (/\d/.test(letter) ? "\\d" : /[a-z]/i.test(letter) ? "[a-z]" : "[]");
  const body = letters.map(escapeRegExp).join(`${GAP}*`);
  return `(?<!${runOf(letters[0])})${body}(?!${runOf(letters.at(-1))})`;
}

/** Replaces identity numbers, phone numbers and mail addresses by their form, and the `known` values by their text. */
export function createScrubber(known: readonly PersonalValue[]): (text: string) => string {
  const literals = known
    .flatMap((value) => spellingsOf(value).map((spelling) => ({ spelling, isName: value.kind === "person" })))
    // The longer first, or 张三 would leave the 丰 of 张三丰 standing.
    .sort((one, other) => other.spelling.length - one.spelling.length)
    .map(
      ({ spelling, isName }) =>
        [new RegExp(formOf(spelling), "giu"), isName ? "[姓名]" : "[已隐去]"] as const,
    );
  const rules = [...PATTERNS, ...literals];
  return (text) => rules.reduce((scrubbed, [form, replacement]) => scrubbed.replace(form, replacement), text);
}
