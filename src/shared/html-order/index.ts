import {
  type Direction,
  directionOfFirstWord,
  directionOfLines,
  numbersSeenTurned,
  turnsNumbers,
  type UnclearNumbers,
  withSignsInLine,
} from "../text-direction/index.ts";
import { escapeRegExp } from "../values/index.ts";

const MARKUP =
  /<!--.*?(?:-->|$)|<(title|style|script)\b.*?(?:<\/\1\s*>|$)|<[/!]?[a-z](?:"[^"]*"|'[^']*'|[^"'>])*>/gis;
/** What they mark goes on in the line around it. In a drawing, a part with a place of its own begins another. */
const IN_LINE =
  /^<\/?(?:a|abbr|b|bd[io]|big|code|del|em|font|i|ins|mark|q|s|small|span|strong|su[bp]|tspan(?![^>]*\s[xy]\s*=)|u|wbr)\b/i;
const IS_FROM_RIGHT = /\sdir\s*=\s*["']?rtl|(?<![\w-])direction\s*[:=]\s*["']?rtl/i;

/** What stands around the words. Some mails have no body of their own, and an answer may quote one that has. */
const HEAD = /^(?:\s+|<!--.*?-->|<!doctype\b[^>]*>|<(?:html|body)\b[^>]*>|<head\b.*?<\/head\s*>)*/is;
const TAIL = /(?:<\/(?:html|body)\s*>\s*)*$/i;

const ENTITY = /&(?:#\d+|#x[\da-f]+|[a-z]\w*);|./gisu;
const ENTITIES: Readonly<Record<string, string>> = {
  ...{ nbsp: "\u00a0", lt: "<", gt: ">", amp: "&", quot: '"', le: "≤", ge: "≥", deg: "°", minus: "−" },
  ...{ times: "×", divide: "÷", plusmn: "±", ndash: "–", mdash: "—", rarr: "→", euro: "€", lrm: "\u200e" },
};

/** Any other stands for a letter. */
function signOf(entity: string): string {
  if (/^\s$/.test(entity)) return " ";
  if (!/^&.+;$/s.test(entity)) return entity;
  const [, code = ""] = /^&#(.+);$/.exec(entity) ?? [];
  const number = code.replace(/^x/i, "0x");
  return number ? String.fromCharCode(Number(number)) : (ENTITIES[entity.slice(1, -1)] ?? "x");
}

/** The same HTML, with the signs that keep numbers in order within Arabic lines: mail programs drop much of its own markup. */
export function withOrderInHtml(html: string, text: string): string {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(html)) return html;
  const words = text.trim() || html.replace(MARKUP, "\n");
  const isFromRight = IS_FROM_RIGHT.test(html);
  // One that names a direction may do so for a telephone number alone.
  const isOpen = directionOfLines(words) === "rtl" && !isFromRight;
  const direction = isOpen || isFromRight ? "rtl" : "ltr";
  let written = "";
  let line: string[] = [];
  let end = 0;
  for (const { 0: markup, index } of html.matchAll(MARKUP)) {
    line.push(html.slice(end, index));
    end = index + markup.length;
    if (IN_LINE.test(markup)) line.push(markup);
    else {
      written += inOrder(line, direction) + markup;
      line = [];
    }
  }
  written += inOrder([...line, html.slice(end)], direction);
  if (!isOpen) return written;
  const [head = ""] = HEAD.exec(written) ?? [];
  const [tail = ""] = TAIL.exec(written) ?? [];
  return `${head}<div dir="rtl">${written.slice(head.length, written.length - tail.length)}</div>${tail}`;
}

const HAS_NO_END = /^<(?:br|hr|img|input|link|meta|script|style|title)\b/i;
const IS_FROM_LEFT = /(?<![\w-])direction\s*[:=]\s*["']?ltr/i;
const IS_APART = /unicode-bidi\s*[:=]|display\s*:\s*inline-/i;

/** Whether what the element holds runs from the left, whatever stands around it. */
function keepsOrder(markup: string, classes: ReadonlySet<string>): boolean {
  if (HAS_NO_END.test(markup)) return false;
  if (/^<bdi\b|\sdir\s*=\s*["']?(?:ltr|auto)/i.test(markup)) return true;
  const [, names = ""] = /\sclass\s*=\s*["']?([^"'>]*)/i.exec(markup) ?? [];
  if (names.split(/\s+/).some((name) => classes.has(name))) return true;
  // Within a line, the direction alone changes nothing.
  return IS_FROM_LEFT.test(markup) && (!IN_LINE.test(markup) || IS_APART.test(markup));
}

/** Those by which the page's style sheets let an element run from the left. */
function classesFromLeft(page: string): Set<string> {
  const rules = (page.match(/<style\b.*?<\/style/gis) ?? []).flatMap((sheet) => sheet.split("}"));
  const fromLeft = rules.filter((rule) => IS_FROM_LEFT.test(rule));
  return new Set(fromLeft.flatMap((rule) => rule.split("{", 1)[0]?.match(/(?<=\.)[\w-]+/g) ?? []));
}

/** With a sign where an element begins that keeps the order of what it holds. */
function shownLines(html: string, classes: ReadonlySet<string>): string[] {
  const lines: string[] = [];
  let line = "";
  let end = 0;
  let keeper = { name: "", depth: 0 };
  for (const { 0: markup, index } of [...html.matchAll(MARKUP), { 0: "", index: html.length }]) {
    line += (html.slice(end, index).match(ENTITY) ?? []).map(signOf).join("");
    end = index + markup.length;
    const [, close = "", name = ""] = /^<(\/?)([a-z][\w-]*)/.exec(markup.toLowerCase()) ?? [];
    if (keeper.depth && name === keeper.name) keeper.depth += close ? -1 : 1;
    const begins = !keeper.depth && !close && keepsOrder(markup, classes);
    if (begins) keeper = { name, depth: 1 };
    if (!IN_LINE.test(markup)) {
      lines.push(line.replace(/ +/g, " ").trim());
      line = keeper.depth ? "\u200e" : "";
    } else if (begins) line += "\u200e";
  }
  return lines;
}

const BLANK = "(?:[ \\u00a0\\u202f]|&nbsp;)";
/** A link leads elsewhere with another number in it. */
const LINK_OR_TAG = "https?://[^\\s<>]+|<[^<>]*>";

const FROM_THE_RIGHT = /[\p{sc=Arabic}\p{sc=Hebrew}]/u;

/** Many mails say everything in English too, and nothing turns a number there. */
function numbersInLatinLines(text: string): ReadonlySet<string> {
  const lines = text.split("\n").filter((line) => /\p{sc=Latin}/u.test(line) && !FROM_THE_RIGHT.test(line));
  const words = lines.join("\n").replace(/https?:\S+/g, "");
  return new Set(words.match(/\p{Nd}[\p{Nd} -]*\p{Nd}/gu));
}

/**
 * A mail with each number as its readers see it. Its HTML, if it has any, tells which ones are kept in order. Without one, each line runs
 * from the side of its first word.
 */
export function mailAsRead(
  text: string,
  html = "",
): { readonly text: string; readonly html: string; readonly unclear: UnclearNumbers } {
  const unclear: UnclearNumbers = new Map();
  const isFromRight = IS_FROM_RIGHT.test(html);
  const turnedIn = (lines: readonly string[]) =>
    lines.flatMap((line) => numbersSeenTurned(line, isFromRight ? "rtl" : directionOfFirstWord(line)));
  const own = FROM_THE_RIGHT.test(text) ? turnedIn(text.split("\n")) : [];
  const changed = new Map<string, string>();
  const inLatin = numbersInLatinLines(own.length ? text : "");
  for (const number of own.length && html ? turnedIn(shownLines(html, classesFromLeft(html))) : own) {
    if (inLatin.has(number.typed)) continue;
    if (number.other) unclear.set(number.text, number.other);
    if (number.text !== number.typed) changed.set(number.typed.replace(/\s/g, " "), number.text);
  }
  if (!changed.size) return { text, html, unclear };
  const typed = Array.from(changed.keys(), (number) => escapeRegExp(number).replaceAll(" ", BLANK));
  const number = `(?<!\\p{Nd}[ -]?)(?:${typed.join("|")})(?![ -]?\\p{Nd})`;
  const pattern = new RegExp(`${LINK_OR_TAG}|${number}`, "gu");
  const read = (words: string) =>
    words.replace(pattern, (found) => changed.get(found.replace(new RegExp(BLANK, "g"), " ")) ?? found);
  return { text: read(text), html: read(html), unclear };
}

/** The lines of a page or a drawing in which a browser shows a number in another order than it was written in. */
export function turnedLinesOf(html: string): string[] {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(html)) return [];
  const isFromRight = IS_FROM_RIGHT.test(html);
  return shownLines(html, classesFromLeft(html)).filter((line) => {
    if (/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(line))
      return turnsNumbers(line, isFromRight ? "rtl" : undefined);
    // Alone in its line, a number is turned at its blanks.
    return isFromRight && /^\+?\p{Nd}.* /u.test(line) && turnsNumbers(`أ ${line}`, "rtl");
  });
}

/** But for those with facts for search engines. */
const SCRIPT = /<script\b(?![^>]*ld\+json)[^>]*>(.*?)(?:<\/script\s*>|$)/gis;
/** Comments are matched too, so that no quotation mark in them begins a text. */
const TEXT_OR_COMMENT =
  /\/\/[^\n]*|\/\*.*?(?:\*\/|$)|"([^"\\\n]*(?:\\.[^"\\\n]*)*)"|'([^'\\\n]*(?:\\.[^'\\\n]*)*)'|`([^`\\]*(?:\\.[^`\\]*)*)`/gs;
const ESCAPED = /\\(?:u([\da-f]{4})|(.))/gis;
const FILLED_IN = /\$\{[^{}]*\}/g;

const textsIn = (script: string): string[] =>
  Array.from(script.matchAll(TEXT_OR_COMMENT), ([, double, single, template]) =>
    (double ?? single ?? template?.replace(FILLED_IN, "") ?? "").replace(ESCAPED, (_, code, sign) =>
      code ? String.fromCharCode(Number.parseInt(code, 16)) : sign.replace("n", "\n"),
    ),
  );

/**
 * The texts in a page's scripts with a number that a browser turns where it stands among Arabic words. Whether one that is alone in its
 * text will stand there isn't known, so a script that keeps any order is trusted with those.
 */
export function turnedTextsInScripts(page: string): string[] {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(page)) return [];
  const around = IS_FROM_RIGHT.test(page) ? "rtl" : undefined;
  const classes = classesFromLeft(page);
  return Array.from(page.matchAll(SCRIPT), ([, script = ""]) => textsIn(script)).flatMap((texts) => {
    const lines = texts.flatMap((text) => shownLines(text, classes));
    const keepsSome = lines.some((line) => /[\u200e\u2066\u2068]|^(?:bdi|ltr)$/.test(line));
    return lines.filter((line) =>
      /[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(line)
        ? turnsNumbers(line, around)
        : !keepsSome && /^\+?\p{Nd}\P{L}*$/u.test(line) && turnsNumbers(`أ ${line}`, "rtl"),
    );
  });
}

/** Of texts and the markup between them, in turn. */
function inOrder(line: readonly string[], direction: Direction): string {
  const texts = line.filter((_, index) => index % 2 === 0).map((text) => text.match(ENTITY) ?? []);
  const signed = withSignsInLine(texts.flat().map(signOf).join(""), direction);
  let place = 0;
  const written = texts.map((entities) =>
    entities
      .map((entity) => {
        const sign = signOf(entity);
        const start = place;
        while (/[\u200e\u200f\u202b\u202c]/.test(signed.charAt(place)) && signed.charAt(place) !== sign)
          place += 1;
        const own = signed.charAt(place);
        place += sign.length;
        return (
          signed.slice(start, place - sign.length) +
          (/[\u00a0\u202f]/.test(own) && sign === " " ? own : entity)
        );
      })
      .join(""),
  );
  return line.map((part, index) => (index % 2 ? part : written[index / 2])).join("") + signed.slice(place);
}
