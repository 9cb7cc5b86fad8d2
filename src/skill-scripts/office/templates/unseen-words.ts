/* What somebody who opens the file with all its means still finds of the words that were taken out. */
import type { Attr, Element } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { placeOf } from "./changed-places.ts";
import { differences } from "./differences.ts";
import { nearest, PARAGRAPH_NAMES, textOfParagraph } from "./paragraphs.ts";

const MAX_LISTED_OF_WORD = 5;
const MAX_LISTED = 12;
const MOST_WORDS_OF_NAME = 6;

const PROPERTIES = "title, author and other properties";
const LINKS = "links and bookmarks";
const FIELDS = "fields";
const AUTHORS = "authors of comments and changes";
const PICTURES = "descriptions of pictures";
const CHOICES = "choices of lists";

/** They only say how something looks. The cells of a sheet are text that is seen. */
const WITHOUT_WORDS =
  /^\[|(?:styles\w*|fontTable|numbering)\.xml$|\/theme\/|^xl\/worksheets\/|(?<!\.xml|\.rels|\.vml)$/i;
const PROPERTY_PARTS = /^(?:docProps|customXml)\/[^/]+$/;
const EMBEDDED = /\/embeddings\/.+\.(?:docx|xlsx|pptx)$/i;

const PLACES_BY_ELEMENT: Readonly<Record<string, string | null>> = {
  ...{ t: null, v: null, text: null, author: AUTHORS },
  ...{ delText: "deleted text", instrText: FIELDS, delInstrText: FIELDS },
};
const PLACES_BY_ATTRIBUTE: Readonly<Record<string, string>> = {
  ...{ author: AUTHORS, userId: AUTHORS, displayName: AUTHORS, "cmAuthor name": AUTHORS },
  ...{ descr: PICTURES, alt: PICTURES, "docPr title": PICTURES, "cNvPr title": PICTURES },
  ...{ "bookmarkStart name": LINKS, "hyperlink anchor": LINKS, "fldSimple instr": FIELDS },
  ...{ "docVar val": PROPERTIES, "alias val": PROPERTIES, "tag val": PROPERTIES },
  ...{ "listItem displayText": CHOICES, "listItem value": CHOICES, "listEntry val": CHOICES },
};

/** A text that no page shows. Programs cut it into pieces wherever they like. */
interface Unseen {
  readonly place: string;
  readonly paragraph: Element | null;
  readonly pieces: (Attr | Element)[];
}

/** All but the `seen` paragraphs. */
async function unseenIn(file: OfficePackage, seen: ReadonlySet<Element | null>): Promise<Unseen[]> {
  const found: Unseen[] = [];
  for (const name of file.names(/./).filter((one) => !WITHOUT_WORDS.test(one)))
    for (const element of elementsIn(await file.part(name), "*")) {
      for (const attribute of element.attributes) {
        const { localName } = attribute;
        const isOutside = localName === "Target" && element.getAttribute("TargetMode") === "External";
        const place = isOutside
          ? LINKS
          : (PLACES_BY_ATTRIBUTE[localName ?? ""] ??
            PLACES_BY_ATTRIBUTE[`${element.localName} ${localName}`]);
        if (place) found.push({ place, paragraph: null, pieces: [attribute] });
      }
      // What follows belongs to another field.
      if (element.localName === "fldChar") found.push({ place: FIELDS, paragraph: null, pieces: [] });
      const isProperty = PROPERTY_PARTS.test(name) && !elementsIn(element, "*").length;
      const own = isProperty ? PROPERTIES : PLACES_BY_ELEMENT[element.localName ?? ""];
      // Times and counts are no words.
      if (own === undefined || (isProperty && !/\p{L}{2}/u.test(element.textContent ?? ""))) continue;
      const paragraph = nearest(element, PARAGRAPH_NAMES);
      if (own === null && seen.has(paragraph)) continue;
      const place = own ?? (/comment/i.test(name) ? "comments" : name);
      const last = found.at(-1);
      if (paragraph && last?.paragraph === paragraph && last.place === place) last.pieces.push(element);
      else found.push({ place, paragraph, pieces: [element] });
    }
  return found;
}

const isAddress = (piece: Attr | Element) => piece.localName === "Target";

/** What a field does and how, as `PAGE` and `\h`, though somebody may be called Page. */
const isCommand = (place: string, text: string, start: number) =>
  place === FIELDS && /(?:^\s*|\s\\)$/.test(text.slice(0, start));

function textOfPiece(piece: Attr | Element): string {
  const text = piece.textContent ?? "";
  try {
    return isAddress(piece) ? decodeURI(text) : text;
  } catch {
    return text;
  }
}

interface Found {
  readonly phrase: string;
  readonly start: number;
  readonly end: number;
}

const WORD = /\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu;
/** A shorter one begins too many others, as "Ann" does "annual". */
const LEAST_LETTERS_BEFORE_ENDING = 5;

const wordsOf = (text: string): string[] => text.toLowerCase().match(WORD) ?? [];
const spelled = (text: string) => wordsOf(text).join(" ");

/**
 * Finds phrases word by word, whatever stands between, so that "Ann" is not in "planned". A translation has thousands, too
 * many for one pattern.
 */
function finderOf(phrases: Iterable<string>): (text: string) => Found[] {
  const byFirst = new Map<string, string[][]>();
  for (const phrase of phrases) {
    const words = wordsOf(phrase);
    const [first] = words;
    if (first) byFirst.set(first, [...(byFirst.get(first) ?? []), words]);
  }
  for (const all of byFirst.values()) all.sort((one, other) => other.length - one.length);
  return (text) => {
    const words = Array.from(text.matchAll(WORD), ({ 0: word, index }) => ({ word, start: index }));
    const found: Found[] = [];
    for (let at = 0; at < words.length; at += 1) {
      const { word = "", start = 0 } = words[at] ?? {};
      const isSame = (one: string, index: number) => words[at + index]?.word.toLowerCase() === one;
      const whole = byFirst.get(word.toLowerCase())?.find((phrase) => phrase.every(isSame));
      if (whole) {
        const last = words[at + whole.length - 1];
        found.push({ phrase: whole.join(" "), start, end: last ? last.start + last.word.length : start });
        at += whole.length - 1;
        continue;
      }
      const isAddress = /^\S*@/.test(text.slice(start, start + 80));
      const parts = partsOf(word, isAddress, (one) =>
        Boolean(byFirst.get(one)?.some(({ length }) => length === 1)),
      );
      for (const { phrase, at: inWord } of parts)
        found.push({ phrase, start: start + inWord, end: start + inWord + phrase.length });
    }
    return found;
  };
}

/** "Kesslers" has an ending, and a mail's address its names in one word. "ordered" is no "Order" with an ending. */
function partsOf(word: string, isAddress: boolean, isPhrase: (word: string) => boolean) {
  const lower = word.toLowerCase();
  const found: { readonly phrase: string; readonly at: number }[] = [];
  if (!isAddress && /^\p{Ll}/u.test(word)) return found;
  for (let at = 0; at <= (isAddress ? lower.length - LEAST_LETTERS_BEFORE_ENDING : 0); at += 1)
    for (let end = lower.length; end >= at + LEAST_LETTERS_BEFORE_ENDING; end -= 1) {
      const phrase = lower.slice(at, end);
      if (!isPhrase(phrase)) continue;
      found.push({ phrase, at });
      at = end - 1;
      break;
    }
  return found;
}

/** With each word of a name, since "Kessler" alone tells who "Ms Ulrike Kessler" is. Only a reader knows which are names. */
function takenOut(changes: Readonly<Record<string, string>>): Set<string> {
  const added = new Set(Object.values(changes).flatMap(wordsOf));
  const texts = Object.entries(changes).flatMap(([old, fresh]) => {
    if (` ${spelled(fresh)} `.includes(` ${spelled(old)} `)) return [];
    const names = differences(old, fresh)
      .map(({ removed }) => removed.match(/\p{sc=Han}+|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+/gu) ?? [])
      .filter(
        (words) => words.length <= MOST_WORDS_OF_NAME && !words.some((word) => /^\p{Ll}{4}/u.test(word)),
      )
      .flat()
      .filter((word) => /^(?!\p{Ll})\p{L}{3}|^\p{sc=Han}{2}/u.test(word) && !added.has(word.toLowerCase()));
    return [old, ...names];
  });
  return new Set(texts.map(spelled).filter(Boolean));
}

/** Where words that were taken out still stand, in brackets: in the text that is `seen`, and where no page shows them. */
export async function findLeft(
  file: OfficePackage,
  changes: Readonly<Record<string, string>>,
  seen: readonly Element[],
): Promise<Record<string, string[]>> {
  const gone = takenOut(changes);
  if (!gone.size) return {};
  const findGone = finderOf(gone);
  // "2026" stands rightly in a new text that has it.
  const kept = new Set(
    Object.values(changes)
      .filter((text) => findGone(text).length)
      .map(spelled),
  );
  const find = finderOf([...kept, ...gone]);
  const texts = [
    ...seen.map((paragraph) => ({ place: "text", text: textOfParagraph(paragraph) })),
    ...(await unseenIn(file, new Set(seen))).map(({ place, pieces }) => ({
      place,
      text: pieces.map(textOfPiece).join(""),
    })),
  ];
  for (const name of file.names(EMBEDDED)) {
    const inside = await unseenIn(await OfficePackage.open(await file.bytes(name), name), new Set());
    texts.push(...inside.map(({ pieces }) => ({ place: name, text: pieces.map(textOfPiece).join("") })));
  }
  const found = new Map<string, Map<string, string[]>>();
  for (const { place, text } of texts) {
    const here: Found[] = [];
    for (const one of find(text).filter(({ phrase }) => !kept.has(phrase))) {
      if (isCommand(place, text, one.start)) continue;
      const last = here.at(-1);
      // A name is told as one.
      if (last && !wordsOf(text.slice(last.end, one.start)).length)
        here[here.length - 1] = { ...last, phrase: `${last.phrase} ${one.phrase}`, end: one.end };
      else here.push(one);
    }
    for (const { phrase, start, end } of here) {
      // A figure that is left there is part of a longer one.
      if (place === "text" && !/\p{L}/u.test(phrase)) continue;
      const byPhrase = found.get(place) ?? new Map<string, string[]>();
      const context = placeOf(text, start, end);
      found.set(place, byPhrase.set(phrase, [...(byPhrase.get(phrase) ?? []), context]));
    }
  }
  return Object.fromEntries([...found].map(([place, byWord]) => [place, shortList([...byWord.values()])]));
}

/** The rarest first: what stands everywhere is seldom a name. */
function shortList(byWord: readonly string[][]): string[] {
  const all = byWord.map(distinct).sort((one, other) => one.length - other.length);
  const listed = all.flatMap((places) => places.slice(0, MAX_LISTED_OF_WORD)).slice(0, MAX_LISTED);
  const more = all.flat().length - listed.length;
  return more ? [...listed, `and ${more} more`] : listed;
}

/** Title, author and the like, by their names. */
export async function propertiesOf(file: OfficePackage): Promise<Record<string, string>> {
  const found: Record<string, string> = {};
  for (const name of file.names(/^docProps\/(?:core|app|custom)\.xml$/))
    for (const one of elementsIn(await file.part(name), "*")) {
      const key = nearest(one, ["property"])?.getAttribute("name") ?? one.localName ?? "";
      const text = one.textContent?.trim() ?? "";
      const isAboutProgram = name.endsWith("app.xml") && !/^(?:Company|Manager)$/.test(key);
      if (!elementsIn(one, "*").length && !isAboutProgram && /\p{L}{2}/u.test(text)) found[key] = text;
    }
  return found;
}

/** Puts the new words in place of the old also where no page shows them. Answers the phrases that stood there. */
export async function replaceUnseen(
  file: OfficePackage,
  changes: Readonly<Record<string, string>>,
  seen: readonly Element[],
): Promise<Set<string>> {
  const bySpelling = new Map(Object.keys(changes).map((phrase) => [spelled(phrase), phrase]));
  const find = finderOf(bySpelling.keys());
  const found = new Set<string>();
  const replaceIn = (all: readonly Unseen[]) => {
    let hasChanged = false;
    for (const { place, pieces } of all) {
      const texts = pieces.map(textOfPiece);
      const whole = texts.join("");
      const isName = place === LINKS || place === FIELDS;
      for (const one of find(whole).reverse()) {
        if (isCommand(place, whole, one.start)) continue;
        found.add(one.phrase);
        const phrase = bySpelling.get(one.phrase) ?? "";
        const fresh = changes[phrase] ?? "";
        // With the brackets around a note.
        const start = one.start - phrase.search(/[\p{L}\p{N}]/u);
        const exact = whole.startsWith(phrase, start) ? { ...one, start, end: start + phrase.length } : one;
        // A bookmark is named by letters and figures, and the fields that lead to it name it too.
        putInto(texts, exact, isName ? fresh.replace(/[^\p{L}\p{N}]+/gu, "") || "x" : fresh);
      }
      for (const [index, piece] of pieces.entries()) {
        const text = texts[index] ?? "";
        if (text === textOfPiece(piece)) continue;
        hasChanged = true;
        if (piece.localName === "author") (piece as Attr).ownerElement?.removeAttribute("w:initials");
        piece.textContent = isAddress(piece) ? encodeURI(text) : text;
      }
    }
    return hasChanged;
  };
  replaceIn(await unseenIn(file, new Set(seen)));
  for (const name of file.names(EMBEDDED)) {
    const inside = await OfficePackage.open(await file.bytes(name), name);
    if (replaceIn(await unseenIn(inside, new Set()))) file.write(name, await inside.save());
  }
  return new Set(Object.keys(changes).filter((phrase) => found.has(spelled(phrase))));
}

/** Pictures and objects of other programs, which may hold any words. */
export const partsWithoutText = (file: OfficePackage) =>
  file.names(/\/(?:media|embeddings)\/[^/]+$/).filter((name) => !EMBEDDED.test(name));

/** The new text goes into the piece in which the old one began. */
function putInto(texts: string[], { start, end }: Found, fresh: string): void {
  let offset = 0;
  for (const [place, text] of texts.entries()) {
    const [from, to] = [Math.max(0, start - offset), Math.min(text.length, end - offset)];
    offset += text.length;
    if (from >= to) continue;
    const isFirst = offset - text.length <= start;
    texts[place] = text.slice(0, from) + (isFirst ? fresh : "") + text.slice(to);
  }
}
