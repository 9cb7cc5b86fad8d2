import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { beginParagraph } from "../templates/new-paragraphs.ts";
import {
  childOf,
  childrenOf,
  linesOfParagraph,
  nearest,
  piecesAndBreaksOf,
  piecesOf,
  replaceInParagraph,
  textOfParagraph,
  textOfPiece,
} from "../templates/paragraphs.ts";
import { rowsOutOfOrder } from "./caption-rows.ts";
import {
  areInTwoLanguages,
  beside,
  CAPTION,
  type CaptionLine,
  captionLineOf,
  captionWordsOf,
  headingsOf,
  isPicture,
  isSequence,
  isThing,
  NAME_OF_FIGURE,
  otherLanguageOf,
  secondLineOf,
  styleNamed,
  styleOf,
  thingsBeside,
  typedLabels,
} from "./captions.ts";
import { MAIN } from "./clause-numbers.ts";
import { elementsOfField, type Field, fieldsIn } from "./fields.ts";
import { arabicOf, HAN_NUMBER, JOINT_SIGN, writtenLike } from "./typed-numbers.ts";

const OF_ONE_PLACE = ["pageBreakBefore", "framePr", "numPr", "rPr", "sectPr", "pPrChange"];
const EMPHASIS = ["rStyle", "b", "bCs", "i", "iCs", "strike", "vertAlign"];
const PARTS_OF_CAPTION = ["rPr", "t", "tab", "br", "noBreakHyphen", "fldChar", "instrText", "r"];

export interface Model {
  readonly paragraph: Element;
  readonly label: string;
  readonly number: string;
  /** Null where its number is typed. */
  readonly field: Field | null;
}

interface NewCaptions {
  readonly hasAny: boolean;
  /** The first of each kind that was a plain line and looks like a caption now. Only who wrote it knows whether it is one. */
  readonly assumed: readonly string[];
  /** Rows of typed numbers, each with what is wrong in it. Word counts none of them. */
  readonly outOfOrder: readonly (readonly [row: string, numbers: string])[];
}

/**
 * Gives the captions among these new blocks the look and the field of the document's own. Where it has none with their
 * word, Word counts them as long as that leaves them as they are.
 */
export async function countNewCaptions(
  file: OfficePackage,
  blocks: readonly Element[],
  { isSameDocument = false, isOfScience = false } = {},
): Promise<NewCaptions> {
  const document = await file.part(MAIN);
  const [usual, title] = [await styleNamed(file, "caption"), await styleNamed(file, "title")];
  const levels = await headingsOf(file);
  // "Task 1" may head a chapter that begins with a table.
  const isHeading = (one: Element) => levels.has(styleOf(one)) || styleOf(one) === title;
  const models = modelsIn(document, new Set(blocks)).filter(
    ({ field, paragraph }) => field || !isHeading(paragraph),
  );
  const paragraphs = elementsIn(document, "p");
  for (const block of isSameDocument ? blocks : [])
    if (usual && styleOf(block) === usual) labelAsOthers(block, models, paragraphs);
  const found = partCaptions(
    document,
    blocks.filter((one) => !isHeading(one)),
  ).flatMap(captionLineOf);
  const assumed = new Map<string, string>();
  if (!found.length) return { hasAny: false, assumed: [], outOfOrder: [] };
  const modelOf = ({ label, paragraph, number }: CaptionLine) => {
    const named = models.filter((one) => one.label.toLowerCase() === label.toLowerCase());
    // An annex may count by itself, or not at all.
    const ofAnnex = named.filter((one) => isOfAnnex(one.number));
    const all = isOfAnnex(number) && ofAnnex.length ? ofAnnex : named;
    const counted = all.filter(({ field }) => field);
    const alike = counted.length ? counted : all;
    const place = paragraphs.indexOf(paragraph);
    const model = alike.findLast((one) => paragraphs.indexOf(one.paragraph) < place) ?? alike[0];
    const isApart = isOfSupplement(number) && model && !isOfAnnex(model.number);
    return isApart ? { ...model, field: null } : model;
  };
  const lines = found.filter((line) => line.number || modelOf(line));
  const [anyModel] = models.filter(({ field }) => field);
  const counted = lines.filter(({ number }) => !isOfSupplement(number));
  const byLabel = new Map(counted.map(({ label }) => [label, counted.filter((one) => one.label === label)]));
  const switches = new Map([...byLabel].map(([label, all]) => [label, switchFor(all, paragraphs, levels)]));
  const named = new Set([...byLabel].flatMap(([label, all]) => (areNamed(all, paragraphs) ? label : [])));
  // "Task 1" above a table is one only where the text refers to it.
  const isNamed = (line: CaptionLine) =>
    isOfScience ||
    NAME_OF_FIGURE.test(line.label) ||
    named.has(line.label) ||
    (usual !== undefined && styleOf(line.paragraph) === usual) ||
    modelOf(line) !== undefined;
  const typed = counted.filter((line) => !modelOf(line) && switches.get(line.label) === undefined);
  const outOfOrder = rowsOutOfOrder(typed.filter(isNamed), paragraphs);
  for (const line of lines) {
    const other = otherLanguageOf(line.paragraph);
    const isCaption = lines.some((one) => (one === line || one.paragraph === other) && isNamed(one));
    const model = modelOf(line);
    const isCounted = !isOfSupplement(line.number) && NAME_OF_FIGURE.test(line.label);
    const more = isCounted ? switches.get(line.label) : undefined;
    const look = model ?? (more === undefined ? undefined : anyModel);
    if (model?.field) takeLabelOut(line);
    if (look) wear(line.paragraph, look);
    else if (usual && isCaption && styleOf(line.paragraph) !== usual) {
      if (!assumed.has(line.label)) assumed.set(line.label, textOfParagraph(line.paragraph));
      wearStyle(line, usual);
    }
    if ((line.isAboveTable || secondLineOf(line.paragraph)) && (look || more !== undefined || isCaption))
      keepWithNext(line.paragraph);
    if (model?.field) putLabel(line, model);
    else if (!model && more !== undefined) addField(line, more);
  }
  return { hasAny: lines.length > 0, assumed: [...assumed.values()], outOfOrder };
}

const LAST_NUMBER = new RegExp(String.raw`(?:\d+|${HAN_NUMBER})(?=\P{L}*$)`, "u");

/** A picture's caption that came without a word and a number gets those with which the document's other pictures go on. */
function labelAsOthers(block: Element, models: readonly Model[], paragraphs: readonly Element[]): void {
  const [piece] = piecesOf(block);
  if (!piece || !isPicture(beside(block, "previousSibling")) || captionWordsOf(block)) return;
  const ofPictures = models.filter(({ paragraph }) => {
    const things = thingsBeside(paragraph).filter(isThing);
    return things.length > 0 && things.every(isPicture);
  });
  const placeOf = ({ paragraph }: Model) => paragraphs.indexOf(paragraph);
  const inOrder = ofPictures.toSorted((one, other) => placeOf(one) - placeOf(other));
  const before = inOrder.findLast((one) => placeOf(one) < paragraphs.indexOf(block));
  const model = before ?? inOrder[0];
  const [head = ""] = (model && CAPTION.exec(textOfParagraph(model.paragraph))) ?? [];
  const next = (number: string) => writtenLike(number, arabicOf(number) + (before ? 1 : 0));
  if (model?.field) piece.textContent = `${model.label}: ${piece.textContent}`;
  else if (model) piece.textContent = head.replace(LAST_NUMBER, next) + piece.textContent;
}

/** The breaks before the second lines of new captions. A caption that stays may have got the new words with them. */
const newBreaks = new WeakSet<Element>();

/**
 * Some documents have both languages in one paragraph, and the new captions get them so. Elsewhere each has its own. Answers
 * the blocks with those that it adds, and without those that it takes away.
 */
export function partCaptions(document: Document, blocks: readonly Element[]): readonly Element[] {
  const models = modelsOfLines(document, new Set(blocks));
  if (!models.some(({ paragraph }) => secondBreakIn(paragraph))) return blocks.flatMap(partLanguages);
  const captions = blocks.filter((one) => captionLineOf(one).length > 0);
  const seconds = new Set<Element>();
  for (const one of captions) {
    const second = secondLineOf(one);
    if (second && captions.includes(second)) {
      join(one, second);
      seconds.add(second);
    }
    const end = secondBreakIn(one);
    if (end) newBreaks.add(end);
  }
  return blocks.filter((one) => !seconds.has(one));
}

function join(first: Element, second: Element): void {
  first.appendChild(elementLike(first, "r")).appendChild(elementLike(first, "br"));
  for (const one of childrenOf(second)) if (one.localName !== "pPr") first.appendChild(one);
  remove(second);
}

/** To be called once the new captions stand in their places: Word counts their second lines as it does the others'. */
export function countSecondLines(document: Document): void {
  const models = modelsOfLines(document, new Set()).filter(({ field }) => field);
  const paragraphs = elementsIn(document, "p");
  for (const end of elementsIn(document, "br").filter((one) => newBreaks.has(one))) {
    const caption = nearest(end, ["p"]);
    const pieces = caption ? piecesAndBreaksOf(caption) : [];
    const next = pieces[pieces.indexOf(end) + 1];
    const [, label, number] =
      CAPTION.exec(
        pieces
          .slice(pieces.indexOf(end) + 1)
          .map(textOfPiece)
          .join(""),
      ) ?? [];
    const alike = models.filter((one) => one.label.toLowerCase() === label?.toLowerCase());
    const isBefore = ({ paragraph }: Model) =>
      paragraphs.indexOf(paragraph) < paragraphs.indexOf(caption as Element);
    const others = alike.filter(({ paragraph }) => paragraph !== caption);
    const model = others.findLast(isBefore) ?? others[0];
    // One that stayed as it was is counted.
    if (!caption || !next || !label || !number || !model || others.length < alike.length) continue;
    beginParagraph(next);
    remove(end);
    const line = { paragraph: nearest(next, ["p"]) as Element, label, number, isAboveTable: false };
    takeLabelOut(line);
    wear(line.paragraph, model);
    putLabel(line, model);
    join(caption, line.paragraph);
  }
}

/** The break behind which a caption goes on in another language. */
function secondBreakIn(caption: Element): Element | undefined {
  const lines = linesOfParagraph(caption).split("\n");
  const place = lines.findIndex((line, index) => index > 0 && areInTwoLanguages(lines[0] ?? "", line));
  return piecesAndBreaksOf(caption).filter(({ localName }) => localName === "br")[place - 1];
}

/** Word counts and lists a caption in each language where it has a paragraph of its own. */
function partLanguages(block: Element): Element[] {
  if (!captionLineOf(block).length) return [block];
  const pieces = piecesAndBreaksOf(block);
  const end = secondBreakIn(block);
  const next = end && pieces[pieces.indexOf(end) + 1];
  if (!next) return [block];
  beginParagraph(next);
  remove(end);
  return [block, beside(block, "nextSibling") ?? block];
}

/** "3-" before the number of a table, as somebody has typed it. */
const CHAPTER = new RegExp(String.raw`(?:\d+(?:${JOINT_SIGN}\d+)*|\p{Lu})${JOINT_SIGN}$`, "u");

const isOfAnnex = (number: string) => /^\p{Lu}/u.test(number);
/** "S1" counts apart from the tables of the text, so its number stays as it is typed. */
const isOfSupplement = (number: string) => /^\p{Lu}\d/u.test(number);
const ownNumber = (number: string) => /\d+$/.exec(number)?.[0] ?? "";

/** With which Word counts them as they are written: on through the text, or anew in each chapter, as in "Table 3-1". */
function switchFor(
  lines: readonly CaptionLine[],
  paragraphs: readonly Element[],
  levels: ReadonlyMap<string, number>,
): string | undefined {
  const isCountedWithin = (within: number) => {
    let count = 0;
    return paragraphs.every((paragraph) => {
      if ((levels.get(styleOf(paragraph)) ?? Infinity) <= within) count = 0;
      const line = lines.find((one) => one.paragraph === paragraph);
      if (line) count += 1;
      return !line || ownNumber(line.number) === String(count);
    });
  };
  // One alone that is called "3-1" may be counted in either way.
  const isOfChapter = lines.some(({ number }) => number !== ownNumber(number));
  const within = (isOfChapter ? [1, 2, 0] : [0, 1, 2]).find(isCountedWithin);
  return within === undefined ? undefined : within ? ` \\s ${within}` : "";
}

/** Whether the text refers to one of them. "Task 1" above a table is none. */
function areNamed(lines: readonly CaptionLine[], paragraphs: readonly Element[]): boolean {
  const own = new Set(lines.map(({ paragraph }) => paragraph));
  const names = new Set(lines.map(({ label, number }) => `${label}${number}`.toLowerCase()));
  const pattern = new RegExp(
    `${lines[0]?.label}\\s*(?:\\p{Lu}${JOINT_SIGN})?\\d+(?:${JOINT_SIGN}\\d+)*`,
    "giu",
  );
  return paragraphs.some(
    (one) =>
      !own.has(one) &&
      textOfParagraph(one)
        .match(pattern)
        ?.some((name) => names.has(name.replace(/\s/g, "").toLowerCase())),
  );
}

/** One for each line that Word counts, with the label that this begins with. A second one may be in another language. */
function modelsOfLines(document: Document, fresh: ReadonlySet<Element>): Model[] {
  const counted = fieldsIn(document)
    .filter(isSequence)
    .flatMap((field) => {
      const paragraph = nearest(field.mark, ["p"]);
      const [, label, number] = (paragraph && CAPTION.exec(lineAround(paragraph, field))) ?? [];
      return paragraph && label && number ? { paragraph, label, number, field } : [];
    });
  const typed = elementsIn(document, "p")
    .flatMap(captionLineOf)
    .filter(({ number }) => number)
    .map(({ paragraph, label, number }) => ({ paragraph, label, number, field: null }));
  return [...counted, ...typed].filter(({ paragraph }) => !fresh.has(paragraph));
}

/** By their first lines. */
export function modelsIn(document: Document, fresh: ReadonlySet<Element>): Model[] {
  const isFirst = ({ paragraph, field }: Model) =>
    !field || linesOfParagraph(paragraph).startsWith(lineAround(paragraph, field));
  return modelsOfLines(document, fresh).filter(isFirst);
}

function lineAround(paragraph: Element, { mark }: Field): string {
  const all = elementsIn(paragraph, "*");
  const breaks = all.filter(({ localName }) => localName === "br").map((one) => all.indexOf(one));
  const place = all.indexOf(mark);
  const [start = -1, end] = [breaks.findLast((one) => one < place), breaks.find((one) => one > place)];
  return piecesAndBreaksOf(paragraph)
    .filter((piece) => all.indexOf(piece) > start && !(end !== undefined && all.indexOf(piece) >= end))
    .map(({ textContent }) => textContent)
    .join("");
}

/** The runs of a caption without what marks a place in it, such as a bookmark or a comment. */
const runsOf = (paragraph: Element) =>
  [...elementsIn(paragraph, "*")].filter(
    (one) =>
      ["r", "fldSimple"].includes(one.localName ?? "") &&
      nearest(one, ["r", "fldSimple", "del", "moveFrom", "p"]) === paragraph &&
      childrenOf(one).every(({ localName }) => PARTS_OF_CAPTION.includes(localName ?? "")),
  );

/** Those of the field's own line, some of them copies of what stands there beside a break. */
function runsOfLine({ paragraph, field }: Model): Element[] {
  const runs = runsOf(paragraph);
  const all = elementsIn(paragraph, "*");
  const place = field ? all.indexOf(field.mark) : 0;
  const breaks = runs.flatMap((run) => elementsIn(run, "br"));
  const start = breaks.findLast((one) => all.indexOf(one) < place);
  const end = breaks.find((one) => all.indexOf(one) > place);
  const isOfLine = (one: Element) =>
    !(start && all.indexOf(one) <= all.indexOf(start)) && !(end && all.indexOf(one) >= all.indexOf(end));
  return runs.flatMap((run) => {
    if (![start, end].some((one) => one && run === nearest(one, ["r"]))) return isOfLine(run) ? run : [];
    const copy = run.cloneNode(true) as Element;
    const parts = childrenOf(run);
    const others = parts.map((one) => one.localName !== "rPr" && !isOfLine(one));
    remove(...childrenOf(copy).filter((_, index) => others[index]));
    return copy.textContent ? copy : [];
  });
}

/** Up to the end of the number's field, and what follows. */
function halvesOf(model: Model): [head: Element[], tail: Element[]] {
  const { field } = model;
  const runs = runsOfLine(model);
  if (!field) return [[], runs];
  let depth = 0;
  const start = runs.findIndex((run) => run === field.mark || run === field.mark.parentNode);
  const end = runs.findIndex((run, index) => {
    if (index < start) return false;
    for (const mark of elementsIn(run, "fldChar"))
      depth += { begin: 1, end: -1 }[mark.getAttribute("w:fldCharType") ?? ""] ?? 0;
    return depth === 0;
  });
  return [runs.slice(0, end + 1), runs.slice(end + 1)];
}

export function takeLabelOut({ paragraph, label, number }: CaptionLine): void {
  if (number) typedLabels.set(paragraph, `${label} ${number}`);
  replaceInParagraph(paragraph, new RegExp(CAPTION, "gu"), () => "");
}

/** "Table 2. ", with the field that counts. Its number is renewed with those of all others. */
function putLabel({ paragraph, number }: CaptionLine, model: Model): void {
  const [head, tail] = halvesOf(model);
  const copies = head.map((run) => run.cloneNode(true) as Element);
  // That of another chapter may be typed before the field.
  const [chapter] = /^.*\D/.exec(number) ?? [];
  const typed = copies.filter((run) => run.localName === "r").flatMap((run) => elementsIn(run, "t"));
  const [before] = typed.filter(({ textContent }) => CHAPTER.test(textContent ?? ""));
  if (chapter && before) before.textContent = (before.textContent ?? "").replace(CHAPTER, chapter);
  for (const run of textOfParagraph(paragraph) ? tail : []) {
    const copy = run.cloneNode(true) as Element;
    copies.push(copy);
    const words = childrenOf(copy).find((one) => separatorOf(one) !== one.textContent);
    if (!words) continue;
    remove(...childrenOf(copy).slice(childrenOf(copy).indexOf(words) + 1));
    words.textContent = separatorOf(words);
    words.setAttribute("xml:space", "preserve");
    break;
  }
  const first = childOf(paragraph, "pPr")?.nextSibling ?? null;
  for (const copy of copies) paragraph.insertBefore(copy, first);
  // "A-1" of an annex has a letter where Word writes the number of the chapter.
  const letter = /^\p{Lu}(?=\P{L})/u.exec(number)?.[0];
  const ofChapter = fieldsIn(paragraph).find(({ instruction }) => /^\s*STYLEREF\s/i.test(instruction));
  const [start, ...others] = letter && ofChapter ? elementsOfField(ofChapter) : [];
  if (!start) return;
  const run = elementLike(paragraph, "r");
  const look = childOf(start, "rPr");
  if (look) run.appendChild(look.cloneNode(true));
  run.appendChild(elementLike(paragraph, "t", letter));
  paragraph.replaceChild(run, start);
  remove(...others);
}

const separatorOf = (one: Element) => /^[\s.:：|–—-]*/.exec(one.textContent ?? "")?.[0] ?? "";

function addField({ paragraph, label, number: whole }: CaptionLine, more: string): void {
  const piece = piecesOf(paragraph).find(({ textContent }) => textContent?.includes(whole));
  const run = piece?.parentNode as Element | undefined;
  if (!piece || !run || elementsIn(run, "*").some((one) => one.localName === "br")) return;
  const text = piece.textContent ?? "";
  const number = ownNumber(whole);
  const start = text.indexOf(whole) + whole.length - number.length;
  const field = elementLike(run, "fldSimple");
  field.setAttribute("w:instr", ` SEQ ${label} \\* ARABIC${more} `);
  const [before, counted] = [run, run].map((one) => one.cloneNode(true) as Element);
  if (!before || !counted) return;
  run.parentNode?.insertBefore(before, run);
  run.parentNode?.insertBefore(field, run);
  field.appendChild(counted);
  for (const [part, words] of [
    [before, text.slice(0, start)],
    [counted, number],
    [run, text.slice(start + number.length)],
  ] as const)
    for (const one of elementsIn(part, "t")) {
      one.textContent = words;
      one.setAttribute("xml:space", "preserve");
    }
}

function settingsOf(paragraph: Element): Element {
  const settings = childOf(paragraph, "pPr") ?? elementLike(paragraph, "pPr");
  return settings.parentNode ? settings : (paragraph.insertBefore(settings, paragraph.firstChild) as Element);
}

/** Word wants the settings of a paragraph in their order. */
function addSetting(settings: Element, setting: Element, before: readonly string[]): void {
  const next = childrenOf(settings).find(({ localName }) => !before.includes(localName ?? ""));
  settings.insertBefore(setting, next ?? null);
}

export function keepWithNext(paragraph: Element): void {
  const settings = settingsOf(paragraph);
  if (!childOf(settings, "keepNext")) addSetting(settings, elementLike(settings, "keepNext"), ["pStyle"]);
}

function wearStyle({ paragraph, isAboveTable }: CaptionLine, style: string): void {
  const settings = settingsOf(paragraph);
  remove(...["pStyle", "ind", "spacing"].flatMap((name) => childOf(settings, name) ?? []));
  const named = elementLike(settings, "pStyle");
  named.setAttribute("w:val", style);
  settings.insertBefore(named, settings.firstChild);
  if (!isAboveTable) return;
  const spacing = elementLike(settings, "spacing");
  spacing.setAttribute("w:before", "160");
  spacing.setAttribute("w:after", "80");
  addSetting(settings, spacing, [
    "pStyle",
    "keepNext",
    "keepLines",
    "pageBreakBefore",
    "widowControl",
    "bidi",
  ]);
}

/** All that somebody set in the document's own caption, by its style or by hand. */
export function wear(paragraph: Element, model: Model): void {
  const old = settingsOf(paragraph);
  const settings = settingsOf(model.paragraph).cloneNode(true) as Element;
  remove(...childrenOf(settings).filter(({ localName }) => OF_ONE_PLACE.includes(localName ?? "")));
  const pageBreak = childOf(old, "pageBreakBefore");
  if (pageBreak) addSetting(settings, pageBreak, ["pStyle", "keepNext", "keepLines"]);
  paragraph.replaceChild(settings, old);

  const [, tail] = halvesOf(model);
  const lengthOf = (run: Element) => run.textContent?.length ?? 0;
  const [longest = paragraph] = tail.toSorted((one, other) => lengthOf(other) - lengthOf(one));
  const look = childOf(longest, "rPr");
  const runs = elementsIn(paragraph, "r").filter((run) => run.prefix === "w" && run.textContent?.trim());
  const isSetIn = (run: Element, name: string) => childOf(childOf(run, "rPr") ?? run, name) !== undefined;
  // A caption that is bold as a whole was only made to stand out.
  const emphasis = EMPHASIS.filter((name) => !runs.every((run) => isSetIn(run, name)));
  for (const run of runs) {
    const format = childOf(run, "rPr") ?? elementLike(run, "rPr");
    remove(...childrenOf(format).filter(({ localName }) => !emphasis.includes(localName ?? "")));
    for (const one of look ? childrenOf(look) : [])
      if (!childOf(format, one.localName ?? "")) format.appendChild(one.cloneNode(true));
    if (!format.parentNode) run.insertBefore(format, run.firstChild);
  }
}
