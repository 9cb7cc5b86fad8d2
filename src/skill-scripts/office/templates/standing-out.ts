/*
 * Words that look different from those around them, or are a link. A text that the agent reads shows none of it, and no
 * program knows which words of a translation they have become. So each look has a number: `Call <1>the ambulance</1>`.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { addLink, linksPartOf } from "../package-links.ts";
import { elementsOfField, fieldsIn } from "../word/fields.ts";
import { placeOf } from "./changed-places.ts";
import { wholeWords } from "./differences.ts";
import {
  childOf,
  childrenOf,
  formulaAround,
  leaveLink,
  linkAround,
  namesOfTextParts,
  piecesAndBreaksOf,
  textOfPiece,
} from "./paragraphs.ts";
import { isOwn, markLike, runsAt, standBeside, type Tracking, takeOut } from "./tracked-changes.ts";

/** What a reader sees of a format. A typeface often differs only between scripts. */
const SEEN =
  "b i u strike dstrike caps smallCaps color highlight shd vertAlign em cap baseline solidFill".split(" ");
const NOT_SET = /^(?:0|false|none|auto|000000|baseline|noStrike|clear|tx1)?$/;
const OF_LINKS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const hasWords = (text: string) => /[\p{L}\p{N}]/u.test(text);

interface Look {
  readonly part: Document | null;
  readonly format: Element | undefined;
  /** Without its words. */
  readonly link: Element | null;
}

interface Stretch {
  readonly start: number;
  readonly words: string;
  readonly name: string;
  readonly look: Look;
}

interface Looks {
  readonly text: string;
  readonly stretches: readonly Stretch[];
  /** The name of the look that most of the letters have. */
  readonly usual: string;
}

const MARKED = /<(\d+)>(.*?)<\/\1>/gs;
/** Letters that no text has stand around the words until these are in the file. */
const [FIRST, END] = [0x10e100, "\u{10E002}"];
const PLACED = /([\u{10E100}-\u{10FFFD}])([^\u{10E002}]*)\u{10E002}/gu;
const LETTERS = /[\u{10E100}-\u{10FFFD}\u{10E002}]/gu;

const HINT =
  "These words stood out or were links, and no new ones do. Where some should, mark them in the same way, such as <1>now</1>, and run it again from the old file.";

/** To be called before the wording changes. */
export async function numberLooks(file: OfficePackage, parts: readonly Document[]) {
  await renewLinks(file, parts);
  const nameOf = await namerOf(file, parts);
  const paragraphsOf = () => parts.flatMap((part) => elementsIn(part, "p"));
  const before = new Map(paragraphsOf().map((one) => [one, looksIn(one, nameOf)]));
  const numbers = new Map<string, number>();
  const known: Look[][] = [];
  for (const { usual, stretches } of before.values())
    for (const { name, look } of stretches) {
      if (name !== usual && !numbers.has(name)) numbers.set(name, numbers.size + 1);
      const number = numbers.get(name);
      if (number) known[number] = [...(known[number] ?? []), look];
    }
  const show = ({ text }: Looks, { name, start, words }: Stretch) => {
    const number = numbers.get(name);
    return placeOf(text, start, start + words.length, [`<${number}>`, `</${number}>`]);
  };
  const othersIn = ({ stretches, usual }: Looks) => stretches.filter(({ name }) => name !== usual);
  const all = () => [
    ...new Set([...before.values()].flatMap((one) => othersIn(one).map((each) => show(one, each)))),
  ];
  const hasMarks = (phrase: string) =>
    phrase.search(MARKED) >= 0 && [...before.values()].some(({ text }) => text.includes(phrase));

  function wear(
    paragraph: Element,
    [start, length]: readonly [number, number],
    number: number,
    tracking: Tracking | null,
  ) {
    const looks = known[number] ?? [];
    const look =
      looks.find(({ part }) => part === paragraph.ownerDocument) ??
      looks.find((one) => !isLink({ look: one }));
    if (look) for (const run of runsAt(paragraph, start, length)) dress(run, look, tracking);
  }

  return {
    all,
    /** The wordings as they go into the file, by their phrases without marks. */
    prepare(changes: Readonly<Record<string, string>>): Record<string, string> {
      return Object.fromEntries(
        Object.entries(changes).map(([phrase, text]) => {
          if (hasMarks(phrase)) return [phrase, text];
          const placed = text.replace(MARKED, (mark, number: string, words: string) =>
            known[Number(number)] ? String.fromCodePoint(FIRST + Number(number)) + words + END : mark,
          );
          if (/<\/\d+>/.test(placed))
            throw refusal("NO_SUCH_LOOK", `Nothing was written. This file has other marks than "${text}".`, {
              marked: all(),
            });
          return [phrase.replace(MARKED, "$2"), placed];
        }),
      );
    },
    /** To be called after the change. The answer shows what has lost its look. */
    settle(changes: Readonly<Record<string, string>>, tracking: Tracking | null) {
      for (const paragraph of paragraphsOf()) {
        const old = before.get(paragraph);
        const own = new Set(old && othersIn(old).map(({ name }) => numbers.get(name)));
        const [only] = own.size === 1 ? own : [];
        for (const { index, 0: all, 1: first = "" } of [...textOf(paragraph).matchAll(PLACED)].reverse()) {
          // Whoever has not asked for the numbers calls the only one 1.
          const number = only ?? (first.codePointAt(0) ?? 0) - FIRST;
          for (const run of runsAt(paragraph, index + all.length - END.length, END.length)) takeOut(run);
          const start = index + first.length;
          wear(paragraph, [start, all.length - first.length - END.length], number, tracking);
          for (const run of runsAt(paragraph, index, first.length)) takeOut(run);
        }
      }
      const lost: string[] = [];
      const added = paragraphsOf().filter((one) => !before.has(one));
      for (const [paragraph, old] of before) {
        const [text, others] = [textOf(paragraph), othersIn(old)];
        if (text === old.text || !text || !others.length) continue;
        if (!tracking) remove(...elementsIn(paragraph, "hyperlink").filter(isEmpty));
        for (const { words, name } of others) {
          const places = [...text.matchAll(wholeWords(words))];
          const same = old.stretches.filter((one) => one.name === name && one.words === words).length;
          const isAlways = [...old.text.matchAll(wholeWords(words))].length === same && places.length <= same;
          const now = looksIn(paragraph, nameOf).stretches.filter((one) => one.name === name);
          for (const { index } of isAlways ? places : [])
            if (!now.some(({ start, words: { length } }) => start <= index && index < start + length))
              wear(paragraph, [index, words.length], numbers.get(name) ?? 0, tracking);
        }
        const now = [paragraph, ...added].flatMap((one) => looksIn(one, nameOf).stretches);
        const isChanged = ({ words }: Stretch) =>
          !text.includes(words) &&
          Object.entries(changes).some(([phrase, wording]) => wording && phrase.includes(words));
        const count = (all: readonly Stretch[], name: string) =>
          all.filter((one) => one.name === name).length;
        for (const one of others.filter(isChanged))
          if (count(now, one.name) < count(old.stretches, one.name)) lost.push(show(old, one));
      }
      return lost.length ? { looksLost: { hint: HINT, words: [...new Set(lost)] } } : {};
    },
  };
}

/** For texts in which no word can look different. */
export const withoutMarks = (parts: readonly Document[]) => {
  for (const piece of parts.flatMap((part) => elementsIn(part, "t")))
    if (piece.textContent?.includes(END)) piece.textContent = piece.textContent.replace(LETTERS, "");
};

const isEmpty = (link: Element) =>
  elementsIn(link, "*").every(({ localName }) => localName !== "drawing" && localName !== "pict") &&
  !link.textContent;
const textOf = (paragraph: Element) => piecesAndBreaksOf(paragraph).map(textOfPiece).join("");
const formatOf = (piece: Element) => childOf(piece.parentNode as Element, "rPr");

type Namer = (piece: Element, link: Element | null) => string;

/** Tells looks apart, also where they come from a style, and links by where they lead. */
async function namerOf(file: OfficePackage, parts: readonly Document[]): Promise<Namer> {
  const styles = new Map<string | null, Element | undefined>();
  if (file.has("word/styles.xml"))
    for (const style of elementsIn(await file.part("word/styles.xml"), "style"))
      styles.set(style.getAttribute("w:styleId"), childOf(style, "rPr"));
  const targets = new Map<Document | null, Map<string | null, string | null>>();
  for (const [index, name] of namesOfTextParts(file).entries()) {
    const links = linksPartOf(name);
    const all = file.has(links) ? elementsIn(await file.part(links), "Relationship") : [];
    targets.set(
      parts[index] ?? null,
      new Map(all.map((one) => [one.getAttribute("Id"), one.getAttribute("Target")])),
    );
  }
  const seenOf = (format: Element | undefined): [string, string][] => {
    if (!format) return [];
    const style = childOf(format, "rStyle")?.getAttribute("w:val");
    return [
      ...(style ? seenOf(styles.get(style)) : []),
      ...[...format.attributes].map(({ name, value }): [string, string] => [name, value]),
      ...childrenOf(format).map((one): [string, string] => [one.localName ?? "", settingOf(one)]),
    ].filter(([name]) => SEEN.includes(name));
  };
  return (piece, link) => {
    const format = formatOf(piece);
    const seen = [...new Map(seenOf(format))].filter(([, value]) => !NOT_SET.test(value));
    const click = link ?? (format && childOf(format, "hlinkClick"));
    const id = click?.getAttribute("r:id") ?? null;
    const target = click && [targets.get(piece.ownerDocument)?.get(id), click.getAttribute("w:anchor")];
    return JSON.stringify([seen.sort(), target]);
  };
}

/** Of `<w:b/>` that it is on. */
function settingOf(one: Element): string {
  const settings = [one, ...elementsIn(one, "*")].flatMap(({ attributes }) => [...attributes]);
  const [fill, value] = ["fill", "val"].map(
    (name) => settings.find(({ localName }) => localName === name)?.value,
  );
  return fill ?? value ?? "on";
}

function looksIn(paragraph: Element, nameOf: Namer): Looks {
  const letters = new Map<string, number>();
  const stretches: { start: number; words: string; name: string; look: Look }[] = [];
  let text = "";
  let last: (typeof stretches)[number] | undefined;
  for (const piece of piecesAndBreaksOf(paragraph)) {
    const [start, words] = [text.length, textOfPiece(piece)];
    text += words;
    const format = formatOf(piece);
    if (formulaAround(piece) || (format && childOf(format, "vanish"))) last = undefined;
    else if (last && !words.trim()) last.words += words;
    else if (words.trim()) {
      const link = linkAround(piece);
      const name = nameOf(piece, link);
      letters.set(name, (letters.get(name) ?? 0) + words.length);
      if (last?.name === name) last.words += words;
      else {
        const look = {
          part: paragraph.ownerDocument,
          format: format?.cloneNode(true) as Element | undefined,
          link: (link?.cloneNode(false) as Element | undefined) ?? null,
        };
        last = { start, words, name, look };
        stretches.push(last);
      }
    }
  }
  // A link stands out however long it is, unless there is nothing else.
  const links = new Set(stretches.filter(isLink).map(({ name }) => name));
  const plain = [...letters].filter(([name]) => !links.has(name));
  const counts = plain.length > 0 ? plain : [...letters];
  const most = Math.max(...counts.map(([, count]) => count));
  const [usual = ""] = counts.find(([, count]) => count === most) ?? [];
  const trimmed = stretches.map((one) => {
    const words = one.words.trimStart();
    return { ...one, start: one.start + one.words.length - words.length, words: words.trimEnd() };
  });
  return { text, usual, stretches: trimmed.filter(({ words }) => hasWords(words)) };
}

const isLink = ({ look: { link, format } }: Pick<Stretch, "look">) =>
  link !== null || Boolean(format && childOf(format, "hlinkClick"));

/** A list of contents has fields in its links, and a path its backslashes. */
const LINK = /^\s*HYPERLINK\b[^\\]*(?:\\[lo][^\\]*)*$/i;

/** Links of an older kind become like the others, which new words can stand in or beside. */
async function renewLinks(file: OfficePackage, parts: readonly Document[]): Promise<void> {
  for (const [index, name] of namesOfTextParts(file).entries()) {
    const part = parts[index];
    if (!part || !name.startsWith("word/")) continue;
    for (const field of fieldsIn(part).filter(({ instruction }) => LINK.test(instruction))) {
      const runs = elementsOfField(field);
      const isCode = (run: Element) =>
        elementsIn(run, "fldChar").length + elementsIn(run, "instrText").length > 0;
      const [code, shown] = [runs.filter(isCode), runs.filter((run) => !isCode(run))];
      const isPlain = runs.every(({ nodeName }) => nodeName === "w:r") && code.length === field.code.length;
      if (!isPlain || code.some((run) => elementsIn(run, "t").length)) continue;
      const given = new Map(
        Array.from(field.instruction.matchAll(/(?:\\([lo])\s*)?"([^"]*)"/gi), ([, kind = "", value]) => [
          kind,
          value,
        ]),
      );
      const [link, target] = [elementLike(field.mark, "hyperlink"), given.get("")];
      if (target) {
        const id = await addLink(file, name, { type: `${OF_LINKS}/hyperlink`, target, isOutside: true });
        link.setAttributeNS(OF_LINKS, "r:id", id);
      }
      for (const [kind, attribute] of Object.entries({ l: "anchor", o: "tooltip" }))
        if (given.get(kind)) link.setAttributeNS(link.namespaceURI, `w:${attribute}`, given.get(kind) ?? "");
      code[0]?.parentNode?.insertBefore(link, code[0]);
      for (const run of shown) link.appendChild(run);
      remove(...code);
    }
  }
}

/** What stood there before keeps its look: a tracked change would have to tell of another one. */
function dress(run: Element, { format, link }: Look, tracking: Tracking | null): void {
  if (run.localName !== "r" || (tracking && !isOwn(run, "ins", tracking))) return;
  const own = childOf(run, "rPr");
  if (own) remove(own);
  if (format) run.insertBefore(format.cloneNode(true), run.firstChild);
  if (run.prefix !== "w") return;
  const one = tracking ? insertionOf(run, tracking) : run;
  leaveLink(one);
  if (!link) return;
  const around = link.cloneNode(false);
  one.parentNode?.replaceChild(around, one);
  around.appendChild(one);
}

/** A link stands around it, never in it. */
function insertionOf(run: Element, tracking: Tracking): Element {
  const around = run.parentNode as Element;
  if (childrenOf(around).length === 1) return around;
  const mark = markLike(run, "ins", tracking);
  around.replaceChild(mark, run);
  mark.appendChild(run);
  standBeside(mark);
  if (!around.firstChild) remove(around);
  return mark;
}
