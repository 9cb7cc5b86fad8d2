/*
 * A new text in the user's own document: its styles, header, footer, page and floating pictures stay, and the text
 * between them is replaced.
 */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { withoutSmallSigns } from "../../../shared/small-signs/index.ts";
import { ACCENT, COLOURS, hasChinese } from "../look.ts";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import {
  addLink,
  copyPart,
  copyProperties,
  declareType,
  dropLeftovers,
  linksOf,
  targetOf,
} from "../package-links.ts";
import { fitInto, isSamePicture, type Picture } from "../picture.ts";
import { hasOtherThanText, nearest } from "../templates/paragraphs.ts";
import { type Align, type Manuscript, type Place, plainText, withFittedTables } from "../text/manuscript.ts";
import {
  beside,
  CAPTION,
  captionIn,
  captionLineOf,
  isOldPicture,
  isPicture,
  isSequence,
  isThing,
  leavingBlocks,
  NO_PICTURE,
  OLD_PICTURE,
  SENTENCE_END,
  styleNamed,
} from "./captions.ts";
import { numberContents } from "./contents.ts";
import { formerLinks, isFloating, placeForPictures, widthOf } from "./exchanged-pictures.ts";
import { fieldsIn } from "./fields.ts";
import { captionsIn, unitFinder, unitsOf } from "./figure-units.ts";
import { keepFields } from "./kept-fields.ts";
import { keepFigures } from "./kept-figures.ts";
import { isInFile } from "./marks-in-text.ts";
import { countNewCaptions, partCaptions } from "./new-captions.ts";
import { dropUnmarkedNotes, hasEndnotesAlone, makeEndnotes, NOTES } from "./notes.ts";
import { bringOldPictures, isTableOfOldPictures, withPlainMarks } from "./old-pictures.ts";
import { numberAsBefore } from "./own-numbers.ts";
import { linesIn, picturesIn } from "./pictures.ts";
import { followTable, keepAtMargin } from "./table-form.ts";
import { keepLow, takeHeaders, turnPages } from "./turned-pages.ts";

const MAIN = "word/document.xml";
const MAIN_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml";
const TWIPS = 20;
const MAX_SHOWN = 80;
/** Enough to find a paragraph by. */
const MAX_PHRASE = 30;
/** Less is an address or a date, which says nothing of how a text looks. */
const MIN_TEXT_TO_FOLLOW = 150;

const childrenOf = (element: Element): Element[] =>
  [...element.childNodes].filter((node): node is Element => node.nodeType === 1);
const childOf = (element: Element | undefined, name: string) =>
  element && childrenOf(element).find(({ localName }) => localName === name);
const valOf = (element: Element | undefined) => element?.getAttribute("w:val") ?? "";
/** Without those of a box that floats beside it. */
const piecesOf = (element: Element) =>
  elementsIn(element, "t").filter((text) => !nearest(text, ["txbxContent"]));
const joined = (pieces: readonly Element[]) => pieces.map(({ textContent }) => textContent).join("");
const textOf = (element: Element) => joined(piecesOf(element));

/** A picture is called as in the extracted text. Cells in one word would look like a password. */
const seenIn = (block: Element, others: ReadonlySet<string> = new Set()): string => {
  const lines = block.localName === "tbl" ? elementsIn(block, "p") : [block];
  return lines
    .map((line) => (textOf(line).trim() ? textOf(line) : hasOtherThanText(line) ? OLD_PICTURE : ""))
    .filter((words) => words && !others.has(words))
    .join(" | ");
};

/** With what is written over it. */
const figureIn = (block: Element): string =>
  [
    seenIn(block),
    ...elementsIn(block, "txbxContent")
      .filter((box) => !nearest(box, ["Fallback"]))
      .map(({ textContent }) => textContent),
  ].join(" ");

const shortened = (text: string) => (text.length > MAX_SHOWN ? `${text.slice(0, MAX_SHOWN)}…` : text);

const bodyOf = (document: Document) => {
  const [body] = elementsIn(document, "body");
  if (body?.namespaceURI?.startsWith("http://schemas.openxmlformats.org/")) return body;
  throw refusal(
    "WRONG_FORMAT",
    "The template is in another edition of the format. Convert it to .docx first.",
  );
};

/** The section that holds most of the text. A title page or an annex may have a page of its own. */
function mainSection(body: Element): Element | undefined {
  let [most, length, best]: [number, number, Element | undefined] = [-1, 0, undefined];
  for (const block of childrenOf(body)) {
    length += textOf(block).length;
    const section = sectionIn(block);
    if (!section) continue;
    if (length >= most) [most, best] = [length, section];
    length = 0;
  }
  return best;
}

const sectionIn = (block: Element) => (block.localName === "sectPr" ? block : elementsIn(block, "sectPr")[0]);

/** A table gets the width of the page that it comes to, which may lie across. */
function sectionFor(body: Element, { after, before, blocks }: Manuscript): Element | undefined {
  if (!(after || before) || !blocks.some(({ kind }) => kind === "table")) return mainSection(body);
  const { place, replaced } = placeIn(body, { after, before });
  const all = childrenOf(body);
  const section = place && !replaced.some(sectionIn) && all.slice(all.indexOf(place)).find(sectionIn);
  return section ? sectionIn(section) : mainSection(body);
}

/** That of a paragraph which names none. LibreOffice marks none as the default in what was a web page. */
function usualStyle(styles: Document): Element | undefined {
  const ofParagraphs = elementsIn(styles, "style").filter(
    (one) => one.getAttribute("w:type") === "paragraph",
  );
  return (
    ofParagraphs.find((one) => one.getAttribute("w:default")) ??
    ofParagraphs.find((one) => valOf(childOf(one, "name")).toLowerCase() === "normal")
  );
}

/** The manuscript with the template's page, text size and colour, from which tables and pictures take their measures. */
export async function fittedTo(form: OfficePackage, manuscript: Manuscript): Promise<Manuscript> {
  const section = sectionFor(bodyOf(await form.part(MAIN)), manuscript);
  const [size, margin] = [childOf(section, "pgSz"), childOf(section, "pgMar")];
  const points = (element: Element | undefined, name: string, usual: number) =>
    Number(element?.getAttribute(`w:${name}`) || usual * TWIPS) / TWIPS;
  const sides = [points(size, "w", manuscript.page.width), points(size, "h", manuscript.page.height)];
  const [width = 0, height = 0] =
    manuscript.orientation === "landscape" ? sides.sort((one, other) => other - one) : sides;
  const page = {
    ...{ width, height },
    margin: (points(margin, "left", 72) + points(margin, "right", 72)) / 2,
  };
  const styles = await form.part("word/styles.xml");
  const normal = usualStyle(styles);
  const sizes = [normal, elementsIn(styles, "rPrDefault")[0]].flatMap((one) =>
    one ? elementsIn(one, "sz") : [],
  );
  const letters = Number(valOf(sizes[0])) / 2 || 10;
  const { side, most } = await lookOfPictures(form);
  const blocks = manuscript.blocks
    .map(withPlainMarks)
    .map((block) =>
      block.kind === "picture"
        ? { ...block, align: block.align ?? side, picture: notWiderThan(most, block.picture) }
        : block,
    );
  const { picturesShownAsText: _, ...warning } = manuscript.warning;
  return {
    ...manuscript,
    // Here they name pictures of the document.
    warning,
    blocks: withFittedTables(blocks, { size: letters, page, columns: 1 }),
    page,
    // The form's page has its own.
    columns: 1,
    size: letters,
    // Our own blue belongs to nobody's letterhead.
    accent: (await themeColour(form)) ?? (manuscript.accent === ACCENT ? COLOURS.text : manuscript.accent),
  };
}

/** The first of the theme's colours on which white letters can be read. */
async function themeColour(form: OfficePackage): Promise<string | undefined> {
  const [name] = form.names(/^word\/theme\/theme\d*\.xml$/);
  if (!name) return undefined;
  const theme = await form.part(name);
  return ["accent1", "dk2", "accent2"]
    .flatMap((colour) => elementsIn(theme, colour).flatMap((one) => elementsIn(one, "srgbClr")))
    .map((one) => (one.getAttribute("val") ?? "").toUpperCase())
    .find(isDark);
}

function isDark(colour: string): boolean {
  const [red = 255, green = 255, blue = 255] = (colour.match(/../g) ?? []).map((pair) =>
    Number.parseInt(pair, 16),
  );
  return 0.299 * red + 0.587 * green + 0.114 * blue < 140;
}

async function stylesNamed(form: OfficePackage, name: RegExp): Promise<(string | null)[]> {
  const styles = elementsIn(await form.part("word/styles.xml"), "style");
  return styles
    .filter((style) => name.test(valOf(childOf(style, "name"))))
    .map((style) => style.getAttribute("w:styleId"));
}

export async function hasSeveralChapters(form: OfficePackage): Promise<boolean> {
  const chapters = await stylesNamed(form, /^heading 1$/i);
  return (
    childrenOf(bodyOf(await form.part(MAIN))).filter((one) => chapters.includes(styleOf(one))).length > 1
  );
}

/** Whether headings of the document stay around the place of the new text. */
export async function hasChaptersAround(form: OfficePackage, place: Place): Promise<boolean> {
  const headings = await stylesNamed(form, /^heading \d/i);
  const body = bodyOf(await form.part(MAIN));
  const { replaced } = placeIn(body, place);
  return childrenOf(body)
    .filter((block) => !replaced.includes(block) && textOf(block).trim())
    .some((block) => elementsIn(block, "pStyle").some((style) => headings.includes(valOf(style))));
}

/** Has Word renew the lists of headings, tables and figures that lack the new ones, when it opens the file. */
export async function renewContents(form: OfficePackage, blocks: Manuscript["blocks"]): Promise<boolean> {
  const hasNew = (kind: string) => blocks.some((block) => block.kind === kind);
  const hasNewCaption = blocks.some(
    (block) =>
      (block.kind === "picture" && block.caption) ||
      (block.kind === "paragraph" && captionIn(plainText(block.spans))?.[2]),
  );
  const old = fieldsIn(await form.part(MAIN)).filter(
    ({ instruction }) =>
      /^\s*TOC\s/.test(instruction) && (/\\[ac]\s/.test(instruction) ? hasNewCaption : hasNew("heading")),
  );
  for (const { mark } of old) mark.setAttribute("w:dirty", "true");
  return old.length > 0;
}

const headingLeftAlone = ({ after, before }: Place) =>
  `All text between the headings "${after}" and "${before}" would be replaced, and the first would stand there without any. ` +
  `To add a chapter between them, name the last paragraph above "${before}" as "after". ` +
  `To replace that text, begin the new one with the heading "${after}", and name the paragraph above it as "after".`;

const ofPictures = (block: Manuscript["blocks"][number]): boolean =>
  block.kind === "picture" ||
  (block.kind === "paragraph" && [OLD_PICTURE, NO_PICTURE].includes(plainText(block.spans).trim())) ||
  (block.kind === "table" && block.rows.flat(2).some((span) => span.picture || span.oldPicture));

/** Pictures, their captions and what is written beside them, with the text on one side of them named. */
function isFigureAtOnePlace({ after, before, title, blocks }: Manuscript): boolean {
  const isOfFigure = (block: Manuscript["blocks"][number]) => {
    if (block.kind !== "paragraph") return ofPictures(block);
    const words = plainText(block.spans);
    return Boolean(CAPTION.exec(words)?.[2]) || !/\p{STerm}\s*$/u.test(words);
  };
  return Boolean(after) !== Boolean(before) && !title && blocks.some(ofPictures) && blocks.every(isOfFigure);
}

const figureAtOnePlace = ({ after, before }: Place) =>
  refusal(
    "OTHER_TEXT_THERE",
    `Nothing was written, since all text ${before ? `above "${before}"` : `below "${after}"`} would go. ` +
      'Name the lines right above and right below the figure as "after" and "before". ' +
      "Where all of that text is to go, take it out first, in a run without a new text.",
  );

/** A request without any text that would take nothing out is told how to name what it means. */
function nothingThere(
  body: Element,
  [above, below]: readonly (Element | undefined)[],
  unitOf: (block: Element | undefined) => readonly Element[],
  { after, before }: Place,
) {
  const all = childrenOf(body);
  const placeOf = (block: Element | undefined) => (block ? all.indexOf(block) : -1);
  const ways = [
    { name: "before", line: before, unit: unitOf(below), others: all },
    { name: "after", line: after, unit: unitOf(above), others: all.toReversed() },
  ].flatMap(({ name, line, unit, others }) => {
    if (!unit.length) return [];
    const last = Math.max(...unit.map((one) => others.indexOf(one)));
    const next = others.slice(last + 1).find((one) => textOf(one).trim());
    const words = next && textOf(next).trim().slice(0, MAX_PHRASE);
    return `"${line}" belongs to a figure or a table, which stays. To take that out, ${words ? `name "${words}" as "${name}"` : `leave "${name}" out`}.`;
  });
  const pictures = [...unitOf(below), ...all.slice(placeOf(above) + 1, placeOf(below))].flatMap(picturesIn);
  const isAlone = !unitOf(below).length && pictures.length > 0;
  const place = [after && `below "${after}"`, before && `above "${before}"`].filter(Boolean).join(" and ");
  const usual =
    'Name the paragraph right above what is to go as "after", and the one right below it as "before".';
  return refusal(
    "NOTHING_CHANGED",
    [
      `Nothing was taken out ${place}.`,
      ...(ways.length || isAlone ? ways : [usual]),
      ...(isAlone || new Set(pictures).size > 1
        ? [
            `For a picture alone, write "${NO_PICTURE}" in its place, and "${OLD_PICTURE}" for one beside it that stays.`,
          ]
        : []),
    ].join(" "),
  );
}

/** Answers what it left out of the template's text, for the agent to see. */
export async function putInto(
  form: OfficePackage,
  made: OfficePackage,
  whole: Manuscript,
): Promise<string[]> {
  const [document, source] = [await form.part(MAIN), await made.part(MAIN)];
  const body = bodyOf(document);
  const exchanged = placeForPictures(whole, {
    body,
    find: (lines) => neighboursIn(body, lines, whole),
    unitOf: unitFinder(childrenOf(body)),
  });
  const links = await copyLinks(form, made, MAIN);
  const goneAtEnd =
    exchanged?.exchange(bodyOf(source), (paragraph) => {
      const [drawing] = elementsIn(paragraph, "drawing");
      const copy = document.importNode(drawing as Node, true) as Element;
      rename(copy, { styles: new Map(), links });
      return copy;
    }) ?? [];
  if (exchanged && !exchanged.others) {
    await leaveSamePictures(
      form,
      goneAtEnd.some((words) => words !== OLD_PICTURE),
    );
    numberDrawings(document);
    await forgetOldText(form, document);
    return goneAtEnd;
  }
  const manuscript = exchanged?.others ? { ...whole, blocks: exchanged.others } : whole;
  const section = mainSection(body);
  const { replaced, figures, pictures, neighbours, unitOf, ...found } = placeIn(
    body,
    manuscript,
    endsOf(manuscript.blocks),
  );
  const place = exchanged?.place ?? found.place;
  const [line, ...lines] = replaced.filter((block) => textOf(block).trim());
  // One line may hold the place of the figure, or several that of an old one.
  if (isFigureAtOnePlace(manuscript) && lines.some((one) => !unitOf(line).includes(one)))
    throw figureAtOnePlace(manuscript);
  const leftOut = new Map(
    replaced
      .filter((block) => textOf(block) || !isFloating(block) || figures.includes(block))
      .map((block) => [block, figures.includes(block) ? figureIn(block) : seenIn(block)] as const)
      .filter(([, words]) => words),
  );
  // A chapter that is added looks like the others.
  const isPart = await hasChaptersAround(form, manuscript);
  const isAdded = isPart && !replaced.some(textOf);
  const isWithEndnotes = hasEndnotesAlone(document);
  const old = isAdded ? childrenOf(body) : replaced;
  const styles = await mapStyles(form, made);
  const [first] = manuscript.blocks;
  const chapter = first?.kind === "heading" && styles.get(`Heading${first.level}`);
  if (leftOut.size && neighbours.every((one) => one && styleOf(one) === chapter))
    throw refusal("HEADING_LEFT_ALONE", headingLeftAlone(manuscript));
  if (manuscript.title) followHeadings(styles, replaced);
  const numbers = await copyNumbering(form, made);
  const notes = await copyFootnotes(form, made, styles);
  if (isAdded) await useOwnQuotations(form, styles, old);
  const numbered = await numberedStyles(form);
  const between = replaced.length ? null : lookBetween(neighbours, styles);
  const look = commonLook(old, styles, numbered);
  const isTypeface = ({ localName }: Element) => localName === "rFonts";
  const named = manuscript.font ? [typeface(body, manuscript.font)] : [];
  const usual = look ? faceOf(look.run) : usualFace(body, old, styles);
  const face = [...named, ...usual.filter((one) => !(named.length && isTypeface(one)))];
  const hasHeadings = elementsIn(body, "p").some((one) => isHeading(one, styles));
  const textStyle = await bodyTextStyle(form, old);
  if (textStyle) styles.set("Normal", textStyle);

  const blocks = childrenOf(bodyOf(source)).filter(
    (block) => block.localName !== "sectPr" && !isBareTitleRule(block),
  );
  if (!exchanged && !blocks.length && !replaced.length)
    throw nothingThere(body, neighbours, unitOf, manuscript);
  const copies = blocks.map((block) => document.importNode(block as Node, true) as Element);
  for (const copy of copies) {
    rename(copy, { styles, numbers, notes, links });
    body.insertBefore(copy, place);
  }
  for (const block of replaced) leavingBlocks.add(block);
  keepBreaks(copies, replaced, manuscript.blocks);
  if (isWithEndnotes) await makeEndnotes(form, copies);
  for (const copy of copies) wearFace(copy, named);
  const ofLists = new Set(copies.filter(isListed));
  const isNumbered = neighbours.some((one) => one && (isListed(one) || numbered.has(styleOf(one))));
  if (between && (!isNumbered || copies.every(isTextAlone(styles))))
    for (const copy of copies.filter(isTextAlone(styles))) wear(copy, between);
  if (look) for (const copy of copies) applyLook(copy, look, styles);
  // One chapter alone begins with its own heading.
  const [opening] = copies;
  const isTitled = Boolean(manuscript.title) || (first?.kind === "heading" && !hasHeadings);
  const titleLook = isTitled ? handmadeTitle(replaced, manuscript.size) : null;
  if (titleLook && opening) wear(opening, titleLook, []);
  const oldTables = old.filter(({ localName }) => localName === "tbl");
  const tables = copies.filter(({ localName }) => localName === "tbl");
  const written = manuscript.blocks.flatMap((block) => (block.kind === "table" ? block : []));
  for (const [index, table] of tables.entries())
    followTable(
      table,
      oldTables,
      manuscript.size,
      written.length === tables.length ? written[index]?.columns : [],
    );
  if (!oldTables.length && (await hangsTablesOut(form))) for (const table of tables) keepAtMargin(table);
  const heading = commonHeading(replaced, styles);
  const [highest] = hasHeadings ? [] : copies.map(styleOf).filter(isSectionOf(styles)).sort();
  if (heading)
    for (const copy of copies.filter(({ localName }) => localName === "p"))
      if (styleOf(copy) === highest || (isPlainText(copy, styles) && isBold(copy))) wear(copy, heading, []);
  const isOfList = (copy: Element) => styleOf(copy) === (styles.get("ListParagraph") ?? "ListParagraph");
  const contents = wordsOfContents(body);
  const all = childrenOf(body);
  keepLookOfSameWords(
    copies.filter((copy) => !isOfList(copy)),
    replaced.filter((block) => !piecesOf(block).some((piece) => contents.has(piece))),
    (copy) => isHeading(copy, styles),
    (line) => !hasHeadings && !looksLikeText(line, all),
  );
  keepLookOfNotes(copies, all);
  for (const copy of copies.flatMap((one) => (one.localName === "p" ? one : elementsIn(one, "p")))) {
    const isText = copies.includes(copy) && (isPlainText(copy, styles) || isListed(copy));
    if (!(hasHeadings && isHeading(copy, styles))) wearFace(copy, isText ? face : face.filter(isTypeface));
    if (isListed(copy)) wearMark(copy, face);
  }
  await keepLinesTogether(copies, form);
  if (!between && !hasChinese(manuscript.text)) await setApart(copies, form, manuscript.size);

  // A caption belongs to the pictures above those lines, which its readers pass by until it has its number.
  const ofParts = copies.filter(isLineOfParts);
  for (const line of ofParts) leavingBlocks.add(line);
  const parted = partCaptions(document, copies);
  const kept = await keepFigures(
    form,
    { copies: parted, replaced, room: manuscript.page.height },
    (copy) => isHeading(copy, styles),
    unitOf,
  );
  for (const block of [...kept.blocks.values()].flat()) leavingBlocks.delete(block);
  const fresh = parted.filter((copy) => !kept.blocks.has(copy));
  const staying = new Set([...kept.gone.keys()].flatMap(picturesIn));
  const brought = bringOldPictures(
    fresh,
    pictures.filter((one) => isInFile(one) && !staying.has(one)),
    manuscript.page.height,
  );
  const again = new Set(fresh.flatMap((one) => [one, ...linesIn(one)]).map(textOf));
  for (const [line, words] of brought.gone) leftOut.set(line, words);
  for (const block of leftOut.keys())
    if (!brought.gone.has(block) && brought.left.has(block)) leftOut.set(block, seenIn(block, again));
  await countNewCaptions(
    form,
    fresh.filter((copy) => isInFile(copy) && !isHeading(copy, styles)),
  );
  for (const line of ofParts) leavingBlocks.delete(line);
  const standing = parted.flatMap((copy) => kept.blocks.get(copy) ?? brought.blocks.get(copy) ?? copy);
  const gone = replaced.flatMap((block) => {
    if (kept.gone.has(block)) return kept.ends.get(block) ?? [];
    return brought.gone.has(block) ? [] : block;
  });
  keepFloating(
    gone.filter((block) => !figures.includes(block)),
    standing[0],
  );
  const hasFront = Boolean(manuscript.after || manuscript.contents);
  if (section) keepSections(body, section, { replaced: gone, copies: standing, hasFront });
  remove(...gone);
  const isSameDocument = Boolean(manuscript.after || manuscript.before);
  keepFields(document, { old: gone, fresh: fresh.filter(isInFile) }, isSameDocument);
  numberDrawings(document);
  await numberAsBefore(
    form,
    fresh.filter((copy) => !ofLists.has(copy)),
  );
  if (manuscript.orientation === "landscape") turnPages(body, standing);
  if (manuscript.contents) await numberContents(form, standing);
  await leaveSamePictures(form, true);
  await forgetOldText(form, document);
  // A document that grows keeps its author and its age.
  if (!isAdded && !(isPart && !manuscript.title)) await copyProperties(form, made);
  await declareType(form, MAIN, MAIN_TYPE);
  return [...[...leftOut].map(([block, words]) => shortened(kept.gone.get(block) ?? words)), ...goneAtEnd]
    .filter(Boolean)
    .slice(0, 40);
}

const samePictures = (all: number, same: readonly number[]) =>
  refusal(
    "NOTHING_CHANGED",
    all === same.length
      ? "The new picture is the very same as the old one, so all would be as before. See whether its file is the one that is meant."
      : `Nothing was written. Of the ${all} new pictures, in their order, these are the very same as the old ones in their places: ${same.join(", ")}. ` +
          `See whether their files are the ones that are meant. For a picture that stays, write "${OLD_PICTURE}".`,
  );

/** Where only words change, the old picture stays as it was packed. Else the new one may be a wrong file. */
async function leaveSamePictures(form: OfficePackage, isWithWords: boolean): Promise<void> {
  const links = new Map(
    elementsIn(await linksOf(form, MAIN), "Relationship").map((link) => [link.getAttribute("Id"), link]),
  );
  const fileOf = async (id: string | null) => {
    const link = links.get(id);
    const name = link && targetOf(MAIN, link);
    return name && form.has(name) ? form.bytes(name) : null;
  };
  const exchanged = elementsIn(await form.part(MAIN), "blip").filter((one) => formerLinks.has(one));
  const same: number[] = [];
  for (const [index, picture] of exchanged.entries()) {
    const former = formerLinks.get(picture) ?? "";
    const [old, fresh] = [await fileOf(former), await fileOf(picture.getAttribute("r:embed"))];
    if (!old || !fresh || !(await isSamePicture(old, fresh))) continue;
    same.push(index + 1);
    picture.setAttribute("r:embed", former);
  }
  if (same.length && (same.length < exchanged.length || !isWithWords))
    throw samePictures(exchanged.length, same);
}

/** Each picture has a number of its own, and a new one may have brought one that is taken. */
function numberDrawings(document: Document): void {
  const all = elementsIn(document, "docPr");
  const taken = new Set<string | null>();
  let highest = Math.max(0, ...all.map((one) => Number(one.getAttribute("id")) || 0));
  for (const one of all) {
    if (taken.has(one.getAttribute("id"))) {
      highest += 1;
      one.setAttribute("id", String(highest));
    }
    taken.add(one.getAttribute("id"));
  }
}

/** For documents that are older than Word 2013 or tell no age, the words of a table stand at the margin, not its edge. */
async function hangsTablesOut(form: OfficePackage): Promise<boolean> {
  const name = "word/settings.xml";
  const settings = form.has(name) ? elementsIn(await form.part(name), "compatSetting") : [];
  const mode = settings.find((one) => one.getAttribute("w:name") === "compatibilityMode");
  return !(Number(valOf(mode)) >= 15);
}

/** The line below a title without an author belongs to our own design. */
const isBareTitleRule = (block: Element) =>
  !textOf(block) && elementsIn(block, "pStyle").some((style) => valOf(style) === "Byline");

/** Comments, notes and pictures of the replaced text lie in parts of their own, and are nobody else's business. */
export async function forgetOldText(form: OfficePackage, document: Document): Promise<void> {
  const used = String(document);
  const isUsed = (link: Element) => used.includes(`"${link.getAttribute("Id")}"`);
  const gone = elementsIn(await linksOf(form, MAIN), "Relationship").filter((link) => {
    const [kind = ""] = /\w+$/.exec(link.getAttribute("Type") ?? "") ?? [];
    return /^comments/.test(kind)
      ? !used.includes("commentReference")
      : /^(?:image|hyperlink|chart\w*|diagram\w+|oleObject|package)$/.test(kind) && !isUsed(link);
  });
  remove(...gone);
  await dropLeftovers(form);
  await dropUnmarkedNotes(form);
}

/** A table of contents or of figures names headings and captions that stand elsewhere. */
function wordsOfContents(body: Element): Set<Element> {
  const words = new Set<Element>();
  const fields: string[] = [];
  for (const one of elementsIn(body, "*")) {
    const mark = one.localName === "fldChar" && one.getAttribute("w:fldCharType");
    if (mark === "begin") fields.push("");
    else if (mark === "end") fields.pop();
    else if (one.localName === "instrText") fields.push((fields.pop() ?? "") + one.textContent);
    else if (one.localName === "t" && fields.some((field) => /^\s*TOC\s/.test(field))) words.add(one);
  }
  return words;
}

/** The places of the blocks beside the new text, -1 for a side that is not named. */
function neighboursIn(body: Element, blocks: readonly Element[], { after, before }: Place): [number, number] {
  const contents = wordsOfContents(body);
  const bare = (text: string) => withoutSmallSigns(text.replace(/\s/g, ""));
  const texts = blocks.map((block) => bare(joined(piecesOf(block).filter((piece) => !contents.has(piece)))));
  const placesOf = (phrase: string) => {
    if (!phrase) return [-1];
    const places = [...texts.keys()].filter((index) => texts[index]?.includes(bare(phrase)));
    const whole = places.filter((index) => texts[index] === bare(phrase));
    if (places.length) return whole.length ? whole : places;
    throw refusal(
      "TEXT_NOT_FOUND",
      `The template has no paragraph with "${phrase}". Its table of contents does not count (to make that anew, name the paragraph above its heading), nor do numbers that Word sets itself.`,
    );
  };
  const [above, below] = [placesOf(after), placesOf(before)];
  const pairs = above.flatMap((one) =>
    below.filter((other) => !before || one < other).map((other): [number, number] => [one, other]),
  );
  const [shared] = above.filter((one) => below.includes(one)).flatMap((one) => blocks[one] ?? []);
  if (!pairs.length && shared)
    throw refusal(
      "WITHIN_ONE",
      `"${after}" and "${before}" stand in one ${shared.localName === "tbl" ? "table" : "paragraph"}. Its words are changed with replace_text.cjs. ` +
        `The picture right above "${before}" is exchanged by "![](new.png)" as the whole text, and taken out by "${NO_PICTURE}".`,
    );
  if (!pairs.length)
    throw refusal("WRONG_ORDER", `No paragraph with "${before}" stands below one with "${after}".`);
  const isCertain = above.length === 1 && below.length === 1;
  const isGap = ([one, other]: [number, number]) =>
    after && before && texts.slice(one + 1, other).every((text) => !text);
  const [found, ...others] = isCertain ? pairs : pairs.filter(isGap);
  if (found && !others.length) return found;
  const [phrase, places] = above.length > 1 ? [after, above] : [before, below];
  throw refusal(
    "SEVERAL_PLACES",
    `${places.length} paragraphs have "${phrase}", so the place is not certain. Name more words of the one that is meant, or as "after" and "before" the two paragraphs right above and right below the new text.`,
    {
      paragraphs: [...new Set(places.map((index) => shortened(textOf(blocks[index] as Element))))].slice(
        0,
        10,
      ),
    },
  );
}

/** "(a) Before  (b) After", right below pictures and above their caption. */
const isLineOfParts = (line: Element): boolean =>
  line.localName === "p" &&
  /^\s*[(（]?a[)）]/i.test(textOf(line)) &&
  [isPicture, isOldPicture].some((isShown) => isShown(beside(line, "previousSibling"))) &&
  Boolean(CAPTION.exec(textOf(beside(line, "nextSibling") ?? line))?.[2]);

/** A picture that stands or floats in the paragraph of its caption. */
const hasOwnCaption = (block: Element): boolean =>
  picturesIn(block).length > 0 &&
  fieldsIn(block).some((field) => isSequence(field) && nearest(field.mark, ["p"]) === block);

/** The labels of a text that is nothing but a caption. */
function labelsOf(blocks: Manuscript["blocks"]): string[] {
  const lines = blocks.flatMap((one) => (one.kind === "paragraph" ? plainText(one.spans).split("\n") : ""));
  const labels = lines.map((line) => captionIn(line)?.[2] && captionIn(line)?.[1]);
  return labels.every((label) => label !== undefined) ? labels.flatMap((label) => label ?? []) : [];
}

/** What a new text has right beside the two lines around it. */
interface Ends {
  /** The labels of a new text that is nothing but a caption. */
  readonly captions: readonly string[];
  /** Whether it begins with a table or a picture that has no caption of its own. */
  readonly hasThingAtStart: boolean;
  /** What the table at its end holds, if that has no caption of its own. */
  readonly tableAtEnd: "old pictures" | "text" | null;
}

function endsOf(blocks: Manuscript["blocks"]): Ends {
  const isCaption = (block: Manuscript["blocks"][number] | undefined) =>
    block?.kind === "paragraph" && Boolean(captionIn(plainText(block.spans))?.[2]);
  const [first, second] = blocks;
  const last = blocks.at(-1);
  return {
    captions: labelsOf(blocks),
    hasThingAtStart:
      (first?.kind === "table" || (first?.kind === "picture" && !first.caption)) && !isCaption(second),
    tableAtEnd:
      last?.kind !== "table" || isCaption(blocks.at(-2))
        ? null
        : isTableOfOldPictures(last)
          ? "old pictures"
          : "text",
  };
}

/** Logos and empty lines above the first words stay: they keep the room that a letterhead needs. */
function placeIn(
  body: Element,
  { after, before }: Place,
  { captions, hasThingAtStart, tableAtEnd }: Ends = endsOf([]),
) {
  const blocks = childrenOf(body).filter(({ localName }) => localName !== "sectPr");
  const [above, below] = neighboursIn(body, blocks, { after, before });
  const firstText = blocks.findIndex((block) => textOf(block).trim());
  const lastLogo = blocks.findLastIndex((block) => elementsIn(block, "inline").length > 0);
  const start = firstText < 0 ? lastLogo + 1 : firstText;
  const units = unitsOf(blocks);
  const unitOf = (index: number) => units.find(({ places }) => places.includes(index))?.places ?? [];
  const areApart = unitOf(above) !== unitOf(below);
  // A caption names one table. That of a new text right beside it takes the place of the old one.
  const isExchangedAtEnd = (index: number) => {
    const block = blocks[index] as Element;
    return (
      index < below && (tableAtEnd === "text" ? block.localName === "tbl" : picturesIn(block).length > 0)
    );
  };
  const shown = tableAtEnd ? unitOf(below).findLast(isExchangedAtEnd) : undefined;
  const named = hasThingAtStart
    ? unitOf(above).find((index) => index > above && isThing(blocks[index] ?? null))
    : undefined;
  const [last, first] = areApart
    ? [unitOf(above).at(-1) ?? above, shown === undefined ? (unitOf(below)[0] ?? below) : shown + 1]
    : [above, below];
  // A new caption takes the place of the old one, though that belongs to the figure above.
  const isOld = (index: number) =>
    captions.includes(CAPTION.exec(textOf(blocks[index] as Element))?.[1] ?? "");
  const old = unitOf(above).filter((index) => index > above);
  const other = old.find((index) => !isOld(index)) ?? blocks.length;
  const exchanged = old.filter((index) => index < other);
  let from = after ? (exchanged[0] ?? named ?? last + 1) : start;
  let to = exchanged.length ? from + exchanged.length : Math.max(from, before ? first : blocks.length);
  // An empty line beside a paragraph that stays belongs to it. Where all are empty, they are the room for the text.
  // So does a signature above the name, or a logo, but no figure, which has a caption.
  const isFigure = (index: number) =>
    isPicture(blocks[index] ?? null) &&
    units.some(({ places, isCaptioned }) => isCaptioned && places.includes(index));
  const isEmpty = (index: number) => {
    const block = blocks[index];
    return block?.localName === "p" && !textOf(block).trim() && !isFigure(index);
  };
  const isRoom = blocks.slice(from, to).every((_, index) => isEmpty(from + index));
  const isPartOfRoom = (index: number) => isRoom && !isPicture(blocks[index] ?? null);
  if (after) while (from < to && isEmpty(from) && !(from > last + 1 && isPartOfRoom(from))) from += 1;
  if (before) while (from < to && isEmpty(to - 1) && !(to < first && isPartOfRoom(to - 1))) to -= 1;
  const end = childrenOf(body).find(({ localName }) => localName === "sectPr") ?? null;
  const figures = blocks.filter((block, index) => isFigure(index) || hasOwnCaption(block));
  return {
    place: blocks[to] ?? end,
    replaced: blocks.slice(from, to),
    figures,
    /** All between the two lines, but for those that float beside the text. */
    pictures: blocks
      .slice(above + 1, below < 0 ? undefined : below)
      .filter((block) => !isFloating(block) || figures.includes(block))
      .flatMap(picturesIn),
    neighbours: [blocks[above], blocks[below]],
    unitOf: unitFinder(blocks, units),
  };
}

const hasBreak = (block: Element | null | undefined): boolean =>
  block?.localName === "p" &&
  (elementsIn(block, "pageBreakBefore").length > 0 ||
    elementsIn(block, "br").some((one) => one.getAttribute("w:type") === "page"));

/** A new text that begins or ends with a page break has one there, and none beside that of the old text. */
function keepBreaks(
  copies: readonly Element[],
  replaced: readonly Element[],
  blocks: Manuscript["blocks"],
): void {
  const [first, last] = [copies[0], copies.at(-1)];
  if (!first || !last) return;
  const above = (replaced[0] ?? first).previousSibling as Element | null;
  const below = last.nextSibling as Element | null;
  const endsWithBreak = blocks.at(-1)?.kind === "pageBreak";
  const needsBreak = below !== null && below.localName !== "sectPr" && !hasBreak(below);
  if (blocks[0]?.kind === "pageBreak" && above && hasBreak(above) && !seenIn(above)) {
    // What stood between the old text and the next page stands there again.
    if (needsBreak && !endsWithBreak && !replaced.length) first.parentNode?.insertBefore(above, below);
    else remove(...elementsIn(first, "pageBreakBefore"));
  }
  if (!endsWithBreak || !needsBreak) return;
  const page = elementLike(last, "p");
  const mark = elementLike(last, "br");
  mark.setAttribute("w:type", "page");
  page.appendChild(elementLike(last, "r")).appendChild(mark);
  last.parentNode?.insertBefore(page, below);
}

/** Sender, logo and fold marks often float beside the first paragraph. */
function keepFloating(replaced: readonly Element[], first: Element | undefined): void {
  const home = first && (first.localName === "p" ? first : elementsIn(first, "p")[0]);
  if (!home) return;
  const runs = replaced
    .flatMap((block) => elementsIn(block, "anchor"))
    .flatMap((anchor) => runAround(anchor) ?? []);
  for (const run of new Set(runs)) {
    remove(...elementsIn(run, "t").filter((text) => text.parentNode === run));
    home.appendChild(run);
  }
}

function runAround(element: Element): Element | null {
  let found: Element | null = null;
  for (let parent = element.parentNode; parent; parent = parent.parentNode)
    if (parent.localName === "r") found = parent as Element;
  return found;
}

/**
 * The new text stands in the section that most of the old one had. What comes before that, such as a cover and a table of
 * contents, or behind it has other headers and page numbers, and keeps them. Called while the old text is still there.
 */
function keepSections(
  body: Element,
  section: Element,
  { replaced, copies, hasFront }: Record<"replaced" | "copies", readonly Element[]> & { hasFront: boolean },
): void {
  const sections = elementsIn(body, "sectPr");
  const breaks = replaced.filter((block) => elementsIn(block, "sectPr").length);
  if (!breaks.length) return;
  const breakOf = (one: Element) => breaks.find((block) => elementsIn(block, "sectPr").includes(one));
  const kept = childrenOf(body).filter((block) => !replaced.includes(block));
  const hasText = (from: number, to?: number) => kept.slice(from, to).some((block) => seenIn(block));
  const starts = new Map<Element, Element>();
  let from = 0;
  for (const one of hasFront ? sections.slice(0, sections.indexOf(section)) : []) {
    const end = breakOf(one);
    const start = end && startBehind(end, replaced, copies);
    const to = start ? kept.indexOf(start) : 0;
    if (!start || !hasText(from, to)) continue;
    starts.set(start, one);
    from = to;
  }
  const last = childOf(body, "sectPr");
  const behind = copies.at(-1)?.nextSibling ?? null;
  const isBehind = last !== section && hasText(kept.indexOf(copies.at(-1) as Element) + 1);
  for (const one of new Set([...starts.values(), section, ...(isBehind && last ? [last] : [])]))
    takeHeaders(one, sections.slice(0, sections.indexOf(one)));
  // It would go on where the section before it ended.
  if (!starts.size && sections[0] !== section)
    remove(...childrenOf(section).filter(({ localName }) => localName === "type"));
  for (const [start, one] of starts) {
    // That of a table of contents which fills its page would begin another one.
    const contents = start.previousSibling as Element | null;
    const last = contents?.localName === "sdt" && elementsIn(contents, "p").at(-1);
    if (last && !seenIn(last) && !nearest(last, ["tbl"])) keepLow(last);
    body.insertBefore(endOfSection(one), start);
  }
  if (last === section) return;
  if (isBehind) body.insertBefore(endOfSection(section), behind);
  else if (last) body.replaceChild(section, last);
  else body.appendChild(section);
}

/** Where the new text has what stood behind the end of a section: the same words, or a heading like that. */
function startBehind(
  end: Element,
  replaced: readonly Element[],
  copies: readonly Element[],
): Element | undefined {
  const old = replaced.slice(replaced.indexOf(end) + 1).find((block) => textOf(block).trim());
  if (!old) return copies[0];
  const bare = (block: Element) => textOf(block).replace(/\s/g, "");
  return (
    copies.find((copy) => bare(copy) === bare(old)) ??
    copies.find((copy) => styleOf(old) && styleOf(copy) === styleOf(old))
  );
}

function endOfSection(section: Element): Element {
  const paragraph = elementLike(section, "p");
  keepLow(paragraph).appendChild(section);
  return paragraph;
}

/** Styles are the same when their names are: their ids differ with the language of the program. */
async function mapStyles(form: OfficePackage, made: OfficePackage): Promise<Map<string, string>> {
  const [own, ours] = [await form.part("word/styles.xml"), await made.part("word/styles.xml")];
  const nameOf = (style: Element) => valOf(childOf(style, "name")).toLowerCase();
  const present = new Map(elementsIn(own, "style").map((style) => [nameOf(style), style]));
  const normal = usualStyle(own);
  const ids = new Map<string, string>();
  const missing: Element[] = [];
  for (const style of elementsIn(ours, "style")) {
    const id = style.getAttribute("w:styleId") ?? "";
    const same = id === "Normal" ? normal : present.get(nameOf(style));
    if (same) ids.set(id, same.getAttribute("w:styleId") ?? id);
    else missing.push(style);
  }
  const taken = new Set(elementsIn(own, "style").map((style) => style.getAttribute("w:styleId")));
  for (const id of missing.map((style) => style.getAttribute("w:styleId") ?? ""))
    if (taken.has(id)) ids.set(id, `Text${id}`);
  for (const style of missing) {
    const copy = own.importNode(style as Node, true) as Element;
    const id = copy.getAttribute("w:styleId") ?? "";
    copy.setAttribute("w:styleId", ids.get(id) ?? id);
    for (const name of ["basedOn", "next", "link"])
      for (const one of elementsIn(copy, name)) one.setAttribute("w:val", ids.get(valOf(one)) ?? valOf(one));
    // Typefaces come from the template. White letters stand on a colour.
    remove(
      ...elementsIn(copy, "rFonts"),
      ...elementsIn(copy, "color").filter((one) => valOf(one) !== "FFFFFF"),
    );
    elementsIn(own, "styles")[0]?.appendChild(copy);
  }
  return ids;
}

/** An old text without a title has its one highest heading in that place, and its sections stand a level below. */
function followHeadings(styles: Map<string, string>, replaced: readonly Element[]): void {
  const used = replaced.flatMap((block) => elementsIn(block, "pStyle").map(valOf));
  const headings = ["Title", "Heading1", "Heading2", "Heading3", "Heading4"].map(
    (id) => styles.get(id) ?? id,
  );
  const [first, ...others] = used.filter((id) => headings.includes(id));
  if (!first || first !== headings[1] || others.includes(first)) return;
  for (const [index, id] of ["Title", "Heading1", "Heading2", "Heading3"].entries())
    styles.set(id, headings[index + 1] ?? id);
}

/** Many templates keep the plain style for addresses, and have one with spaces between its paragraphs for text. */
async function bodyTextStyle(form: OfficePackage, replaced: readonly Element[]): Promise<string | null> {
  const style = elementsIn(await form.part("word/styles.xml"), "style").find(
    (one) => valOf(childOf(one, "name")).toLowerCase() === "body text",
  );
  const id = style?.getAttribute("w:styleId");
  const isUsed = replaced.some((block) => elementsIn(block, "pStyle").some((one) => valOf(one) === id));
  return id && isUsed ? id : null;
}

async function copyNumbering(form: OfficePackage, made: OfficePackage): Promise<Map<string, string>> {
  const numbers = new Map<string, string>();
  const name = "word/numbering.xml";
  if (!made.has(name)) return numbers;
  const ours = await made.part(name);
  if (!form.has(name)) {
    await copyPart(form, name, { from: made });
    await addLink(form, MAIN, {
      type: "http://schemas.openxmlformats.org/officeDocument/2006/relationships/numbering",
      target: "numbering.xml",
    });
    return numbers;
  }
  const own = await form.part(name);
  const [root] = elementsIn(own, "numbering");
  const highest = (element: string, attribute: string) =>
    Math.max(0, ...elementsIn(own, element).map((one) => Number(one.getAttribute(attribute)) || 0));
  const [levelsFrom, numbersFrom] = [
    highest("abstractNum", "w:abstractNumId") + 1,
    highest("num", "w:numId") + 1,
  ];
  const shifted = (value: string | null, by: number) => String(Number(value) + by);
  for (const levels of elementsIn(ours, "abstractNum")) {
    const copy = own.importNode(levels as Node, true) as Element;
    copy.setAttribute("w:abstractNumId", shifted(copy.getAttribute("w:abstractNumId"), levelsFrom));
    // All definitions of levels stand before the first number.
    root?.insertBefore(copy, elementsIn(own, "num")[0] ?? null);
  }
  for (const number of elementsIn(ours, "num")) {
    const copy = own.importNode(number as Node, true) as Element;
    const id = copy.getAttribute("w:numId") ?? "";
    numbers.set(id, shifted(id, numbersFrom));
    copy.setAttribute("w:numId", shifted(id, numbersFrom));
    for (const one of elementsIn(copy, "abstractNumId"))
      one.setAttribute("w:val", shifted(valOf(one), levelsFrom));
    root?.insertBefore(copy, elementsIn(own, "numIdMacAtCleanup")[0] ?? null);
  }
  return numbers;
}

/** Answers the ids that they get beside the form's own. */
async function copyFootnotes(
  form: OfficePackage,
  made: OfficePackage,
  styles: Ids,
): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  const isNote = (note: Element) => !note.getAttribute("w:type");
  const fresh = elementsIn(await made.part(NOTES), "footnote").filter(isNote);
  if (!fresh.length) return ids;
  if (!form.has(NOTES)) {
    await copyPart(form, NOTES, { from: made });
    remove(...elementsIn(await form.part(NOTES), "footnote").filter(isNote));
    const type = "http://schemas.openxmlformats.org/officeDocument/2006/relationships/footnotes";
    await addLink(form, MAIN, { type, target: "footnotes.xml" });
  }
  const own = await form.part(NOTES);
  const taken = elementsIn(own, "footnote").map((note) => Number(note.getAttribute("w:id")) || 0);
  const links = await copyLinks(form, made, NOTES);
  for (const [index, note] of fresh.entries()) {
    const copy = own.importNode(note as Node, true) as Element;
    const id = String(Math.max(0, ...taken) + 1 + index);
    ids.set(note.getAttribute("w:id") ?? "", id);
    copy.setAttribute("w:id", id);
    rename(copy, { styles, links });
    elementsIn(own, "footnotes")[0]?.appendChild(copy);
  }
  return ids;
}

/** Puts the footnotes of the other text among the form's own. Answers their marks, which a text is to take in. */
export async function takeNotes(form: OfficePackage, made: OfficePackage): Promise<Element[]> {
  const notesAlone = await made.text(NOTES);
  const isNeeded = (style: Element) => {
    const id = style.getAttribute("w:styleId");
    return id === "Normal" || notesAlone.includes(`"${id}"`);
  };
  remove(...elementsIn(await made.part("word/styles.xml"), "style").filter((style) => !isNeeded(style)));
  const styles = await mapStyles(form, made);
  const notes = await copyFootnotes(form, made, styles);
  const document = await form.part(MAIN);
  const runs = elementsIn(await made.part(MAIN), "footnoteReference").map((mark) => {
    const run = document.importNode(mark.parentNode as Node, true) as Element;
    rename(run, { styles, notes, links: new Map() });
    return run;
  });
  if (hasEndnotesAlone(document)) await makeEndnotes(form, runs);
  return runs;
}

type Ids = ReadonlyMap<string, string>;

/** Gives what the text names the ids that it has in the form. */
function rename(
  copy: Element,
  {
    styles,
    links,
    numbers = new Map(),
    notes = new Map(),
  }: Record<"styles" | "links", Ids> & Partial<Record<"numbers" | "notes", Ids>>,
): void {
  for (const [element, attribute, ids] of [
    ["pStyle", "w:val", styles],
    ["rStyle", "w:val", styles],
    ["tblStyle", "w:val", styles],
    ["numId", "w:val", numbers],
    ["footnoteReference", "w:id", notes],
    ["hyperlink", "r:id", links],
    ["blip", "r:embed", links],
  ] as const)
    for (const one of elementsIn(copy, element)) {
      const id = one.getAttribute(attribute) ?? "";
      one.setAttribute(attribute, ids.get(id) ?? id);
    }
}

/** The pictures and addresses that one of its texts names. */
async function copyLinks(
  form: OfficePackage,
  made: OfficePackage,
  text: string,
): Promise<Map<string, string>> {
  const ids = new Map<string, string>();
  for (const link of elementsIn(await linksOf(made, text), "Relationship")) {
    const type = link.getAttribute("Type") ?? "";
    const isOutside = link.getAttribute("TargetMode") === "External";
    if (!/\/(?:image|hyperlink)$/.test(type)) continue;
    let target = link.getAttribute("Target") ?? "";
    if (!isOutside) {
      target = (await copyPart(form, targetOf(text, link), { from: made })).slice("word/".length);
    }
    ids.set(link.getAttribute("Id") ?? "", await addLink(form, text, { type, target, isOutside }));
  }
  return ids;
}

interface Look {
  readonly paragraph: Element;
  readonly run: Element | undefined;
}

/** Many people format by hand and leave the style as it is, so the text goes by how most of the old one looked. */
function commonLook(
  replaced: readonly Element[],
  styles: ReadonlyMap<string, string>,
  numbered: ReadonlySet<string>,
): Look | null {
  const headings = new Set([...styles].flatMap(([id, own]) => (/^(?:Heading|Title)/.test(id) ? own : [])));
  const looks = new Map<string, { look: Look; length: number }>();
  for (const paragraph of replaced.filter(({ localName }) => localName === "p")) {
    const format = childOf(paragraph, "pPr");
    const style = valOf(childOf(format, "pStyle"));
    if (format && (headings.has(style) || isEntry(format) || numbered.has(style))) continue;
    const look = {
      paragraph: format ?? elementLike(paragraph, "pPr"),
      run: childOf(longestRun(paragraph), "rPr"),
    };
    const key = `${format ?? ""}${look.run ?? ""}`;
    // A Chinese character says as much as three letters.
    const length = (looks.get(key)?.length ?? 0) + textOf(paragraph).replace(/\p{sc=Han}/gu, "$&$&$&").length;
    looks.set(key, { look, length });
  }
  const [most] = [...looks.values()].sort((one, other) => other.length - one.length);
  return most && most.length >= MIN_TEXT_TO_FOLLOW ? most.look : null;
}

function typeface(like: Element, name: string): Element {
  const face = elementLike(like, "rFonts");
  for (const letters of ["ascii", "hAnsi", "cs"]) face.setAttribute(`w:${letters}`, name);
  return face;
}

const faceOf = (run: Element | undefined): Element[] =>
  ["rFonts", "sz", "szCs"].flatMap((name) => childOf(run, name) ?? []);

/** More than this is a name or a notice that stands out. Chinese letters are often set larger than others. */
const mostHalfPoints = (text: string): number => (hasChinese(text) ? 32 : 28);

/**
 * A letterhead has too little text for a look, yet its typeface and size are its owner's: those of more than half of the
 * paragraphs that are replaced. Where these are empty, the others tell it, but not the firm's name alone.
 */
function usualFace(body: Element, replaced: readonly Element[], styles: Ids): Element[] {
  const isText = (block: Element) =>
    block.localName === "p" && textOf(block).trim() !== "" && !isHeading(block, styles);
  const own = replaced.filter(isText);
  const told = own.length ? own : childrenOf(body).filter(isText);
  const least = own.length ? 1 : 2;
  const most = mostHalfPoints(told.map(textOf).join(""));
  const counts = new Map<string, number>();
  return told
    .flatMap((paragraph) => faceOf(childOf(longestRun(paragraph), "rPr")))
    .filter((one) => {
      const count = (counts.get(`${one}`) ?? 0) + 1;
      counts.set(`${one}`, count);
      // The one that makes them enough stands for all.
      return count === Math.max(least, Math.floor(told.length / 2) + 1);
    })
    .filter((one) => !(Number(valOf(one)) > most));
}

/** Of a list or a bibliography, whose first line may stand out to the left. */
const isEntry = (format: Element): boolean =>
  childOf(format, "numPr") !== undefined || Number(childOf(format, "ind")?.getAttribute("w:hanging")) > 0;

/** A paragraph of such a style is an entry of a list without saying so itself. */
async function numberedStyles(form: OfficePackage): Promise<Set<string>> {
  const byId = new Map(
    elementsIn(await form.part("word/styles.xml"), "style").map((one) => [
      one.getAttribute("w:styleId") ?? "",
      one,
    ]),
  );
  const isNumbered = (id: string, below: readonly string[] = []): boolean => {
    const style = byId.get(id);
    const number = childOf(childOf(style, "pPr"), "numPr");
    // 0 takes the number away that the style below gives.
    if (number) return valOf(childOf(number, "numId")) !== "0";
    return !below.includes(id) && isNumbered(valOf(childOf(style, "basedOn")), [...below, id]);
  };
  return new Set([...byId.keys()].filter((id) => isNumbered(id)));
}

/** One more between two entries of a bibliography or a list is an entry, too. */
function lookBetween(neighbours: readonly (Element | undefined)[], styles: Ids): Look | null {
  const [above, below] = neighbours;
  const [format, next] = neighbours.map((one) => (one?.localName === "p" ? childOf(one, "pPr") : undefined));
  const isAlike = format && next && formatOf(format) === formatOf(next);
  if (!above || !below || !isAlike || isHeading(above, styles)) return null;
  if (childOf(format, "numPr")) return lookOf(above);
  const isCaption = [above, below].some((one) => captionLineOf(one).length);
  return styleOf(above) && !isCaption ? { paragraph: format, run: undefined } : null;
}

const formatOf = (format: Element) =>
  childrenOf(format)
    .filter(({ localName }) => !OF_ONE_PLACE.includes(localName ?? ""))
    .join("");

/** Many set theirs in from the left by a style of their own, and Word's "Quote" lies unused beside it. */
async function useOwnQuotations(form: OfficePackage, styles: Map<string, string>, old: readonly Element[]) {
  const letters = new Map<string, number>();
  for (const block of old.filter((one) => !isListed(one)))
    letters.set(styleOf(block), (letters.get(styleOf(block)) ?? 0) + textOf(block).length);
  const most = Math.max(...letters.values());
  const known = new Set(styles.values());
  const isQuotation = (style: Element) => {
    const id = style.getAttribute("w:styleId") ?? "";
    const [format, count = 0] = [childOf(style, "pPr"), letters.get(id)];
    const indent = childOf(format, "ind");
    const isSet = (name: string) => Number(indent?.getAttribute(`w:${name}`)) > 0;
    const isSetIn = (isSet("left") || isSet("start")) && !isSet("hanging") && !childOf(format, "numPr");
    return isSetIn && count > 0 && count < most && !known.has(id);
  };
  const [own, other] = elementsIn(await form.part("word/styles.xml"), "style").filter(isQuotation);
  if (own && !other && !letters.get(styles.get("Quote") ?? ""))
    styles.set("Quote", own.getAttribute("w:styleId") ?? "");
}

/** Of the bold lines that serve as headings in a text without any. One alone may be a name or a subject. */
function commonHeading(replaced: readonly Element[], styles: ReadonlyMap<string, string>): Look | null {
  const looks = new Map<string, Look[]>();
  const lines = replaced.filter((block) => textOf(block).trim());
  const isAboveText = (line: Element, index: number) => {
    const next = lines[index + 1];
    return isBold(line) && next !== undefined && !isBold(next);
  };
  for (const old of lines.filter(isAboveText).filter((line) => !isHeading(line, styles))) {
    const look = {
      paragraph: childOf(old, "pPr") ?? elementLike(old, "pPr"),
      run: childOf(longestRun(old), "rPr"),
    };
    const key = `${look.paragraph}${look.run}`;
    looks.set(key, [...(looks.get(key) ?? []), look]);
  }
  const [most] = [...looks.values()].sort((one, other) => other.length - one.length);
  return (most?.length ?? 0) > 1 ? (most?.[0] ?? null) : null;
}

const isBold = (paragraph: Element): boolean => {
  const runs = childrenOf(paragraph).filter((run) => run.localName === "r" && textOf(run).trim());
  const isSet = (bold: Element | undefined) => bold !== undefined && !/^(?:0|false|off)$/.test(valOf(bold));
  return runs.length > 0 && runs.every((run) => isSet(childOf(childOf(run, "rPr"), "b")));
};

const lookOf = (old: Element): Look => ({
  paragraph: childOf(old, "pPr") ?? elementLike(old, "pPr"),
  run: childOf(longestRun(old), "rPr"),
});

/** The "[1] " of a reference, whatever its number is. */
const markOf = (entry: Element) =>
  /^[^\p{L}\p{N}]*\p{N}+[^\p{L}\p{N}]*/u.exec(textOf(entry))?.[0].replace(/\p{N}+/gu, "0") ?? "";

/** Below their table all begin with the same word, such as "Note:", and a new one looks like those. */
function keepLookOfNotes(copies: readonly Element[], all: readonly Element[]): void {
  const openingOf = (line: Element) =>
    line.localName === "p" && beside(line, "previousSibling")?.localName === "tbl"
      ? /^\s*[^:：]{1,20}[:：]/.exec(textOf(line))?.[0].trim()
      : undefined;
  const notes = all.filter((one) => !copies.includes(one) && openingOf(one));
  for (const copy of copies) {
    const like = openingOf(copy) && notes.find((one) => openingOf(one) === openingOf(copy));
    if (like) wear(copy, lookOf(like), []);
  }
}

/** Whether a line looks as whole sentences do, and not as a heading that was only set by hand. */
function looksLikeText(line: Element, all: readonly Element[]): boolean {
  const keyOf = (one: Element) => `${formatOf(lookOf(one).paragraph)}${lookOf(one).run ?? ""}`;
  return all.some(
    (one) => one.localName === "p" && SENTENCE_END.test(textOf(one)) && keyOf(one) === keyOf(line),
  );
}

/**
 * The form's own title, headings, date and signature look as before, however they were formatted. The entries of a list all
 * look as its old ones did.
 */
function keepLookOfSameWords(
  copies: readonly Element[],
  replaced: readonly Element[],
  isHeading: (copy: Element) => boolean,
  isMadeByHand: (old: Element) => boolean,
): void {
  const lettersOf = (block: Element) => textOf(block).replace(/\P{L}/gu, "");
  const paragraphs = replaced.filter(({ localName }) => localName === "p");
  const sameAs = (copy: Element) =>
    paragraphs.filter((one) => lettersOf(copy) && lettersOf(one) === lettersOf(copy));
  const isOfList = (copy: Element | undefined) =>
    copy?.localName === "p" && !isListed(copy) && isEntry(childOf(copy, "pPr") ?? copy);
  let list: Element[] = [];
  for (const [index, copy] of copies.entries()) {
    if (copy.localName !== "p") continue;
    if (isOfList(copy)) {
      list.push(copy);
      if (isOfList(copies[index + 1])) continue;
      const marks = new Set(list.map(markOf).filter(Boolean));
      const old = paragraphs.filter((one) => marks.has(markOf(one)));
      const [like] = old.length ? old : list.flatMap(sameAs);
      if (like) for (const entry of list) wear(entry, lookOf(like), []);
      list = [];
      continue;
    }
    const ofKind = isHeading(copy) ? paragraphs.filter((one) => styleOf(one) === styleOf(copy)) : [];
    const same = sameAs(copy).filter((one) =>
      ofKind.length ? ofKind.includes(one) : !isHeading(copy) || isMadeByHand(one),
    );
    // Headings that are listed by hand stand there before their text.
    const old = isHeading(copy) ? same.at(-1) : same[0];
    if (old) wear(copy, lookOf(old), []);
  }
}

const AFTER_SPACING =
  /^(?:ind|contextualSpacing|mirrorIndents|suppressOverlap|jc|text\w+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/;

/** The lines of an address or a signature would be spread over the width of a justified text. */
async function keepLinesTogether(copies: readonly Element[], form: OfficePackage): Promise<void> {
  const alignmentOf = await alignmentsIn(form);
  for (const copy of copies.filter((one) => one.localName === "p" && elementsIn(one, "br").length)) {
    const format = childOf(copy, "pPr");
    if (format && alignmentOf(copy) === "both" && childOf(format, "bidi")?.getAttribute("w:val") !== "1")
      align(format, "left");
  }
}

/** Of a paragraph, by itself or by its style. */
async function alignmentsIn(form: OfficePackage): Promise<(paragraph: Element) => string> {
  const styles = await form.part("word/styles.xml");
  const byId = new Map(elementsIn(styles, "style").map((one) => [one.getAttribute("w:styleId"), one]));
  const ofStyle = (style: Element | undefined): string =>
    valOf(childOf(childOf(style, "pPr"), "jc")) ||
    (style ? ofStyle(byId.get(valOf(childOf(style, "basedOn")))) : "");
  return (paragraph) =>
    valOf(childOf(childOf(paragraph, "pPr"), "jc")) ||
    ofStyle(byId.get(styleOf(paragraph)) ?? usualStyle(styles));
}

const SIDES: Readonly<Record<string, Align>> = { center: "center", right: "right", end: "right" };

/** Unless the text gives its width. */
const notWiderThan = (most: number, picture: Picture): Picture =>
  most && most < picture.width && !picture.isSized
    ? { ...picture, ...fitInto(picture, most, Number.POSITIVE_INFINITY) }
    : picture;

/** Where the document has its own pictures, such as at the margin, and how wide most are. A logo has no caption. */
async function lookOfPictures(form: OfficePackage): Promise<{ side: Align | undefined; most: number }> {
  const alignmentOf = await alignmentsIn(form);
  const caption = await styleNamed(form, "caption");
  const blocks = childrenOf(bodyOf(await form.part(MAIN)));
  const captions = captionsIn(blocks);
  const isCaption = (block: Element | undefined) =>
    block !== undefined && (captions.has(block) || (caption && styleOf(block) === caption));
  const pictures = blocks.filter((block, index) => isPicture(block) && isCaption(blocks[index + 1]));
  const sides = new Set(pictures.map((one) => SIDES[alignmentOf(one)] ?? "left"));
  const isReversed = pictures.some((one) => elementsIn(one, "bidi").length);
  const widths = pictures.map(widthOf).sort((one, other) => one - other);
  return {
    side: sides.size === 1 && !isReversed ? [...sides][0] : undefined,
    most: widths[Math.floor(widths.length / 2)] ?? 0,
  };
}

function align(format: Element, side: string): void {
  const alignment = childOf(format, "jc") ?? elementLike(format, "jc");
  alignment.setAttribute("w:val", side);
  const next = childrenOf(format).find(({ localName }) => AFTER_ALIGNMENT.test(localName ?? ""));
  if (!alignment.parentNode) format.insertBefore(alignment, next ?? null);
}

/** In a form without space between paragraphs people type empty lines there, which the new text does not bring. */
async function setApart(copies: readonly Element[], form: OfficePackage, size: number): Promise<void> {
  const styles = await form.part("word/styles.xml");
  const all = elementsIn(styles, "style");
  const usual = usualStyle(styles);
  const isPlain = (format: Element | undefined, sides = ["before", "after"]): boolean =>
    !elementsIn(format ?? styles, "spacing").some((one) =>
      sides.some(
        (side) => Number(one.getAttribute(`w:${side}`)) || Number(one.getAttribute(`w:${side}Autospacing`)),
      ),
    ) && !(format && elementsIn(format, "ind").some((one) => Number(one.getAttribute("w:firstLine"))));
  const isPlainStyle = (id: string): boolean => {
    const style = all.find((one) => one.getAttribute("w:styleId") === id);
    const above = valOf(childOf(style, "basedOn"));
    return (!style || isPlain(style)) && (!above || isPlainStyle(above));
  };
  const defaults = elementsIn(styles, "pPrDefault")[0];
  if (defaults && !isPlain(defaults)) return;
  const isEntryOf = (block: Element | undefined) => Boolean(block && elementsIn(block, "numPr").length);
  for (const [index, copy] of copies.entries()) {
    const format = childOf(copy, "pPr");
    const next = copies[index + 1];
    if (copy.localName !== "p" || !next || (isEntryOf(copy) && isEntryOf(next))) continue;
    const style = valOf(childOf(format, "pStyle")) || (usual?.getAttribute("w:styleId") ?? "");
    // What keeps it apart from a table says nothing of the next paragraph.
    const sides = copies[index - 1]?.localName === "tbl" ? ["after"] : undefined;
    if ((format && !isPlain(format, sides)) || !isPlainStyle(style)) continue;
    const settings = format ?? (copy.insertBefore(elementLike(copy, "pPr"), copy.firstChild) as Element);
    spacingOf(settings).setAttribute("w:after", String(Math.round(size * TWIPS)));
  }
}

/** Made in its place where there is none. */
function spacingOf(settings: Element): Element {
  const following = childrenOf(settings).find(({ localName }) => AFTER_SPACING.test(localName ?? ""));
  return (
    childOf(settings, "spacing") ??
    (settings.insertBefore(elementLike(settings, "spacing"), following ?? null) as Element)
  );
}

const longestRun = (paragraph: Element): Element | undefined =>
  childrenOf(paragraph)
    .filter(({ localName }) => localName === "r")
    .reduce<Element | undefined>(
      (best, run) => (best && textOf(best).length >= textOf(run).length ? best : run),
      undefined,
    );

/** Of a first line that was made a title by hand: centred, or larger than all that follows. */
function handmadeTitle(replaced: readonly Element[], usualSize: number): Look | null {
  const [first, ...others] = replaced.filter((block) => textOf(block).trim());
  const paragraph = childOf(first, "pPr");
  if (first?.localName !== "p" || childOf(paragraph, "pStyle")) return null;
  const sizeOf = (block: Element) => Number(valOf(elementsIn(block, "sz")[0])) / 2 || usualSize;
  const isLarger = others.length > 0 && others.every((other) => sizeOf(other) < sizeOf(first));
  const isTitle = isLarger || valOf(childOf(paragraph, "jc")) === "center";
  const run = childOf(elementsIn(first, "r")[0], "rPr");
  return isTitle ? { paragraph: paragraph ?? elementLike(first, "pPr"), run } : null;
}

const OF_ONE_PLACE = ["sectPr", "pageBreakBefore", "keepNext", "rPr", "framePr"];
/** Word wants the settings of a paragraph in their order. */
const AFTER_ALIGNMENT = /^(?:text\w+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/;
const AFTER_DIRECTION =
  /^(?:adjustRightInd|snapToGrid|spacing|ind|contextualSpacing|mirrorIndents|suppressOverlap|jc|text\w+|outlineLvl|divId|cnfStyle|rPr|sectPr|pPrChange)$/;
const BEFORE_BREAK = ["pStyle", "keepNext", "keepLines"];
const OF_ONE_WORD = ["b", "bCs", "i", "iCs", "u", "strike", "highlight", "rStyle", "lang"];

const styleOf = (paragraph: Element) => valOf(childOf(childOf(paragraph, "pPr"), "pStyle"));
const isListed = (paragraph: Element) => Boolean(childOf(childOf(paragraph, "pPr"), "numPr"));

const isPlainText = (paragraph: Element, styles: ReadonlyMap<string, string>): boolean =>
  ["Normal", "BodyTextFirstIndent"].some((id) => styleOf(paragraph) === (styles.get(id) ?? id));

const isTextAlone = (styles: ReadonlyMap<string, string>) => (block: Element) =>
  block.localName === "p" &&
  (!styleOf(block) || isPlainText(block, styles)) &&
  !isListed(block) &&
  textOf(block).trim() !== "";

const isSectionOf = (styles: ReadonlyMap<string, string>) => (style: string) =>
  ["Heading1", "Heading2", "Heading3", "Heading4"].some((id) => style === (styles.get(id) ?? id));

const isHeading = (paragraph: Element, styles: ReadonlyMap<string, string>): boolean =>
  ["Title", "Heading1", "Heading2", "Heading3", "Heading4"].some(
    (id) => styleOf(paragraph) === (styles.get(id) ?? id),
  );

function applyLook(paragraph: Element, look: Look, styles: ReadonlyMap<string, string>): void {
  if (paragraph.localName === "p" && isPlainText(paragraph, styles) && !isListed(paragraph))
    wear(paragraph, look);
}

function wear(paragraph: Element, { paragraph: format, run }: Look, except = OF_ONE_WORD): void {
  const old = childOf(paragraph, "pPr");
  if (old) {
    const copy = format.cloneNode(true) as Element;
    remove(...childrenOf(copy).filter(({ localName }) => OF_ONE_PLACE.includes(localName ?? "")));
    // A line of a fixed height would cut a fraction.
    const spacing = childOf(copy, "spacing");
    if (spacing?.getAttribute("w:lineRule") === "exact" && elementsIn(paragraph, "oMath").length)
      spacing.setAttribute("w:lineRule", "atLeast");
    const alignment = valOf(childOf(old, "jc"));
    if (alignment) align(copy, alignment);
    // Below a table, which has no space of its own.
    const above = childOf(old, "spacing")?.getAttribute("w:before") ?? "";
    if (Number(above) > Number(spacing?.getAttribute("w:before") ?? 0))
      spacingOf(copy).setAttribute("w:before", above);
    const fromTheRight = childOf(old, "bidi");
    if (fromTheRight && !childOf(copy, "bidi"))
      copy.insertBefore(
        fromTheRight,
        childrenOf(copy).find(({ localName }) => AFTER_DIRECTION.test(localName ?? "")) ?? null,
      );
    const breaks = childOf(old, "pageBreakBefore");
    if (breaks)
      copy.insertBefore(
        breaks,
        childrenOf(copy).find(({ localName }) => !BEFORE_BREAK.includes(localName ?? "")) ?? null,
      );
    paragraph.replaceChild(copy, old);
  }
  const formats = run ? childrenOf(run).filter(({ localName }) => !except.includes(localName ?? "")) : [];
  wearFace(paragraph, formats);
}

function wearFace(paragraph: Element, formats: readonly Element[]): void {
  if (!formats.length) return;
  for (const text of elementsIn(paragraph, "r").filter(({ prefix }) => prefix === "w"))
    addFormats(
      childOf(text, "rPr") ?? (text.insertBefore(elementLike(text, "rPr"), text.firstChild) as Element),
      formats,
    );
}

/** The number of an entry looks like the end of its paragraph. */
function wearMark(entry: Element, formats: readonly Element[]): void {
  const settings = childOf(entry, "pPr");
  if (formats.length && settings)
    addFormats(
      childOf(settings, "rPr") ?? (settings.appendChild(elementLike(settings, "rPr")) as Element),
      formats,
    );
}

function addFormats(own: Element, formats: readonly Element[]): void {
  const has = new Set(childrenOf(own).map(({ localName }) => localName));
  for (const one of formats) if (!has.has(one.localName)) own.appendChild(one.cloneNode(true));
}
