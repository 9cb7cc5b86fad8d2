/*
 * A new text in the user's own document: its styles, header, footer, page and floating pictures stay, and the text
 * between them is replaced.
 */
import type { Document, Element, Node } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { hasChinese } from "../look.ts";
import { refusal } from "../office-call.ts";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { copyProperties, declareType, dropLeftovers, linksOf, targetOf } from "../package-links.ts";
import { isSamePicture } from "../picture.ts";
import { stylesIn } from "../templates/new-paragraphs.ts";
import { nearest, textOfParagraph } from "../templates/paragraphs.ts";
import { type Manuscript, type Place, plainText, textWidthOf } from "../text/manuscript.ts";
import { alignAnnexLists, partTitles, setAnnexes } from "./annexes.ts";
import {
  basesIn,
  bodyOf,
  childOf,
  childrenOf,
  isListed,
  MAIN,
  piecesOf,
  seenIn,
  shortened,
  styleOf,
  textOf,
  valOf,
} from "./blocks.ts";
import { copyLinks, copyNotes, copyNumbering, mapStyles, rename } from "./brought-parts.ts";
import {
  beside,
  CAPTION,
  captionIn,
  headingsOf,
  isOldPicture,
  isPicture,
  leavingBlocks,
  OLD_PICTURE,
  styleNamed,
} from "./captions.ts";
import { numberContents } from "./contents.ts";
import { beginAtMargin, wear, wearFace, wearMark } from "./dressed-paragraphs.ts";
import {
  formerLinks,
  isFloating,
  markSized,
  placeForPictures,
  resizedLinks,
  unmarkSized,
} from "./exchanged-pictures.ts";
import { facesIn } from "./faces.ts";
import { fieldsIn } from "./fields.ts";
import { unitFinder } from "./figure-units.ts";
import {
  floatsOfText,
  framesThatStay,
  keepFloating,
  outerFrame,
  type StayingFrames,
} from "./floating-frames.ts";
import { linesTogether, partFromTableAbove, setApart } from "./gaps-of-text.ts";
import { headingsByHand } from "./headings-by-hand.ts";
import { isImprint } from "./imprint.ts";
import { keepFields } from "./kept-fields.ts";
import { keepFigures } from "./kept-figures.ts";
import { isPageBreakAlone, keepBreaks, keepSections, mainSection, partFromEnd } from "./kept-sections.ts";
import {
  applyLook,
  askedFace,
  beginsAtMargin,
  bodyTextStyle,
  commonLook,
  faceOf,
  followAddress,
  followHeadings,
  followSignature,
  frameTitle,
  isBold,
  isHeading,
  isPlainText,
  isRunningText,
  isSectionOf,
  isTextAlone,
  keepLettersJoined,
  keepLinesBelowTitle,
  keepLinesTogether,
  keepLookOfNotes,
  keepLookOfSameWords,
  letterIn,
  lookBetween,
  looksLikeText,
  numberedStyles,
  raiseHeadings,
  setBelowTable,
  setHeadingsLike,
  setNumberedLike,
  spaceLines,
  titleLookIn,
  useOwnQuotations,
  usualFace,
  withAsked,
  withoutColour,
} from "./look-of-text.ts";
import { isInFile } from "./marks-in-text.ts";
import { countNewCaptions, keepWithNext, partCaptions } from "./new-captions.ts";
import { countNewFormulas } from "./new-formula-numbers.ts";
import { dropUnmarkedNotes, hasEndnotesAlone, makeEndnotes } from "./notes.ts";
import { setLikeOthers } from "./numbered-formulas.ts";
import { bringOldPictures, refuseNamesAlone } from "./old-pictures.ts";
import { numberAsBefore } from "./own-numbers.ts";
import { framesIn, linesIn, linesInBoxes, picturesIn } from "./pictures.ts";
import { setBesideText } from "./pictures-beside-text.ts";
import { picturesWithin } from "./pictures-within.ts";
import {
  endsOf,
  figureAtOnePlace,
  headingLeftAlone,
  isFigureAtOnePlace,
  neighboursIn,
  nothingThere,
  placeIn,
  wordsOfContents,
} from "./place-of-text.ts";
import { referToNew } from "./references-to-new.ts";
import { INDENTED } from "./styles.ts";
import { followTable, isAtMargin, keepAtMargin } from "./table-form.ts";
import { turnPages } from "./turned-pages.ts";
import { lengthOfLetterhead } from "./typed-letterhead.ts";

/**
 * The type of an ordinary document's main part; a template's main part has another. putInto
 * declares it once the new text stands.
 */
const MAIN_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml";

/** With what is written over it. */
const figureIn = (block: Element): string =>
  [
    seenIn(block),
    ...elementsIn(block, "txbxContent")
      .filter((box) => !nearest(box, ["Fallback"]))
      .map(({ textContent }) => textContent),
  ].join(" ");

/** With the figures that floated beside these words. */
function wordsGoing(block: Element, staying: StayingFrames): string {
  // Has to be read while the old paragraph is still whole, for keepFloating may later move its
  // frames to other blocks.
  const floating = floatsOfText(block, staying);
  // A table, or a paragraph without words of its own, is told by seenIn alone. Only a paragraph
  // with words has its floating frames told after them.
  if (!textOf(block).trim() || block.localName !== "p") return seenIn(block);
  const figures = picturesIn(block).map(outerFrame);
  // A floating picture is told as the mark for an old picture, followed by the lines in its box. A
  // frame that is no picture gives its lines alone.
  const shown = floating.flatMap((one) => [
    ...(figures.includes(one) ? [OLD_PICTURE] : []),
    ...linesInBoxes(one),
  ]);
  return [seenIn(block), ...shown].join(" ");
}

/**
 * Looks styles up by name and answers with their ids, since paragraphs refer to the id, which need
 * not resemble the name: "heading 1" may well have the id "1".
 */
async function stylesNamed(form: OfficePackage, name: RegExp): Promise<(string | null)[]> {
  const styles = elementsIn(await form.part("word/styles.xml"), "style");
  return styles
    .filter((style) => name.test(valOf(childOf(style, "name"))))
    .map((style) => style.getAttribute("w:styleId"));
}

export async function hasSeveralChapters(form: OfficePackage): Promise<boolean> {
  // Goes by the level that headingsOf gives to a style id. Only blocks directly in the body count,
  // and it takes two of level 1 to answer true.
  const levels = await headingsOf(form);
  return childrenOf(bodyOf(await form.part(MAIN))).filter((one) => levels.get(styleOf(one)) === 1).length > 1;
}

/**
 * Cuts "heading 1 (2)" down to "heading 1". The space before the bracket and the end of the name
 * are both required.
 */
const COUNT_OF_STYLE = / \(\d+\)$/;

/** By their names. The papers of a book may each have their own, such as "heading 1 (2)", which go back to one for their text. */
async function stylesAround(form: OfficePackage, place: Place): Promise<ReadonlyMap<string, Element>> {
  const styles = await form.part("word/styles.xml");
  const body = bodyOf(await form.part(MAIN));
  const basesOf = basesIn(styles);
  // A table has no style of its own here, so the first paragraph style found inside the block
  // speaks for it.
  const basesAt = (block: Element | undefined) => basesOf(valOf(block && elementsIn(block, "pStyle")[0]));
  const { replaced, neighbours } = placeIn(body, place);
  const blocks = childrenOf(body);
  // Distances are measured from the block above the new text or, without one, from the first block
  // that is replaced.
  const start = blocks.indexOf((neighbours[0] ?? replaced[0]) as Element);
  const root = basesAt(blocks[start]).at(-1);
  const nameOf = (style: Element) => valOf(childOf(style, "name")).toLowerCase();
  // Styles of one paper share the last style in their chain of bases. Those that end in another
  // root belong to another paper and are filtered out below.
  const isOfPaper = (style: Element) => basesOf(style.getAttribute("w:styleId") ?? "").at(-1) === root;
  const others = elementsIn(styles, "style").filter((style) => COUNT_OF_STYLE.test(nameOf(style)));
  // Sorts the styles in use by how near their blocks are to the place. The sort is stable, so of
  // two blocks equally far away the upper one comes first. Blocks without a known style drop out.
  const closest = blocks
    .map((block, index) => ({ style: basesAt(block)[0], distance: Math.abs(index - start) }))
    .sort((one, other) => one.distance - other.distance)
    .flatMap(({ style }) => style ?? []);
  // The set keeps the first occurrence, which is the nearest one. Numbered styles that no block
  // uses come last and so matter only where no used style has the same name.
  const all = [...new Set([...closest, ...others])].filter(isOfPaper);
  // Reversed, because a later entry of a Map overwrites an earlier one. If "heading 1 (2)" is used
  // 1 block away and "heading 1" 9 blocks away, both have the key "heading 1"; the farther is
  // written first and the nearer replaces it.
  return new Map(all.toReversed().map((style) => [nameOf(style).replace(COUNT_OF_STYLE, ""), style]));
}

/** Whether headings of the document stay around the place of the new text. */
export async function hasChaptersAround(form: OfficePackage, place: Place): Promise<boolean> {
  // The pattern is open at its end, so "heading 1 (2)" counts as a heading too.
  const headings = await stylesNamed(form, /^heading \d/i);
  const body = bodyOf(await form.part(MAIN));
  const { replaced } = placeIn(body, place);
  // Blocks without words are passed over, as an empty line in a heading style is no chapter.
  // Styles are sought at any depth, so a heading inside a table counts.
  return childrenOf(body)
    .filter((block) => !replaced.includes(block) && textOf(block).trim())
    .some((block) => elementsIn(block, "pStyle").some((style) => headings.includes(valOf(style))));
}

/** Has Word renew the lists of headings, tables and figures that lack the new ones, when it opens the file. */
export async function renewContents(form: OfficePackage, blocks: Manuscript["blocks"]): Promise<boolean> {
  // A list is renewed only if the new text brings something of the kind it lists, be it a heading
  // or a caption.
  const hasNew = (kind: string) => blocks.some((block) => block.kind === kind);
  const hasNewCaption = blocks.some(
    (block) =>
      (block.kind === "picture" && block.caption) ||
      (block.kind === "paragraph" && captionIn(plainText(block.spans))?.[2]),
  );
  // The switches \a and \c make a list of captions, any other TOC a list of headings. So TOC \c
  // "Figure" is marked only for a new caption, and TOC \o "1-3" only for a new heading.
  const old = fieldsIn(await form.part(MAIN)).filter(
    ({ instruction }) =>
      /^\s*TOC\s/.test(instruction) && (/\\[ac]\s/.test(instruction) ? hasNewCaption : hasNew("heading")),
  );
  // Word works out a field marked as dirty when it opens the file. Nothing is computed here, and
  // the old entries stand until then.
  for (const { mark } of old) mark.setAttribute("w:dirty", "true");
  return old.length > 0;
}

/**
 * What putInto hands back: words to be shown, already shortened, and a test for pictures that
 * looks at the document as it stands when called.
 */
interface Put {
  /** Of the template's text. */
  readonly leftOut: string[];
  /** The new lines that it took for such. */
  readonly captions: readonly string[];
  /** What the head above the title still says. */
  readonly letterhead: readonly string[];
  /** Whether a picture that is still there may have belonged to what is left out. */
  readonly mayBeOfOldText: (picture: Element) => boolean;
}

/** Answers what the agent has to see. */
export async function putInto(form: OfficePackage, made: OfficePackage, whole: Manuscript): Promise<Put> {
  // Old blocks stay in the body beside the new copies until remove(...gone) far below, because
  // looks, breaks, sections and figures are read off them. Whatever reads the body in between has
  // to tell old from new by replaced, copies or leavingBlocks.
  const [document, source] = [await form.part(MAIN), await made.part(MAIN)];
  const body = bodyOf(document);
  refuseNamesAlone(whole.blocks);
  const exchanged = placeForPictures(whole, {
    body,
    find: (lines) => neighboursIn(body, lines, whole),
    unitOf: unitFinder(childrenOf(body)),
    within: picturesWithin(body, whole),
  });
  // Gives the new ids of links by their old ones. Both ways of copying below, single drawings and
  // whole blocks, need it for rename.
  const links = await copyLinks(form, made, MAIN);
  // These marks are set in the source before anything is copied, so that they travel with the
  // copies. leaveSamePictures takes them off the form again, and therefore runs on both ways out
  // of this method.
  markSized(source, whole);
  // Pictures that only take the place of old ones are handled first. The callback copies the first
  // drawing of a new paragraph into this document and points it to the copied links; what it
  // replaces comes back as words for the report.
  const goneAtEnd =
    exchanged?.exchange(bodyOf(source), (paragraph) => {
      const [drawing] = elementsIn(paragraph, "drawing");
      const copy = document.importNode(drawing as Node, true) as Element;
      rename(copy, { styles: new Map(), links });
      return copy;
    }) ?? [];
  // If the pictures were all there was to do, the text, its styles and its sections are not
  // touched. leaveSamePictures must run before forgetOldText: it compares with the former link and
  // may put it back, while forgetOldText drops links that no picture uses.
  if (exchanged && !exchanged.others) {
    await leaveSamePictures(
      form,
      goneAtEnd.some((words) => words !== OLD_PICTURE),
    );
    // The copied drawings keep the numbers they had in the other document, which may be taken
    // here.
    numberDrawings(document);
    await forgetOldText(form, document);
    return { leftOut: goneAtEnd, captions: [], letterhead: [], mayBeOfOldText: () => false };
  }
  // From here on only the blocks that are not yet in place count.
  const manuscript = exchanged?.others ? { ...whole, blocks: exchanged.others } : whole;
  const section = mainSection(body);
  const styles = await mapStyles(form, made, await stylesAround(form, manuscript));
  const [first] = manuscript.blocks;
  // The document's own style for the first new heading: for one of level 1, whatever "Heading1"
  // was mapped to. Without a heading at the start it is no style, and the comparisons with it
  // below fail.
  const chapter = first?.kind === "heading" && styles.get(`Heading${first.level}`);
  const isOpening = Boolean(manuscript.title || manuscript.contents);
  const { figures, pictures, neighbours, unitOf, ...found } = placeIn(
    body,
    manuscript,
    endsOf(manuscript.blocks),
    (below) => isOpening || styleOf(below) === chapter,
  );
  const { lastOfPages } = found;
  const { style, redHead, number, signer } = manuscript;
  const hasOwnHead = style === "公文" && Boolean(redHead || number || signer);
  const isWhole = !manuscript.after && !manuscript.before;
  // A letterhead typed into the body is looked for only when the whole text is replaced, not when
  // the new text goes before or after something.
  const lengthOfHead = isWhole ? lengthOfLetterhead(found.replaced, await form.part("word/styles.xml")) : 0;
  // Say the head is 3 blocks long. Without a head in the manuscript those 3 are kept and reported,
  // and replaced starts at the fourth. With a new head nothing is kept, and the old 3 stay in
  // replaced as a model for the new ones.
  const letterhead = hasOwnHead ? [] : found.replaced.slice(0, lengthOfHead);
  const replaced = found.replaced.slice(letterhead.length);
  // The place of the exchanged pictures comes first, then a break parted from the last pages, then
  // what placeIn found. Everything is inserted before this node.
  const place = exchanged?.place ?? (lastOfPages ? partFromEnd(lastOfPages) : found.place);
  const [line, ...lines] = replaced.filter((block) => textOf(block).trim());
  // One line may hold the place of the figure, or several that of an old one.
  if (isFigureAtOnePlace(manuscript) && lines.some((one) => !unitOf(line).includes(one)))
    throw figureAtOnePlace(manuscript);
  const numbered = await numberedStyles(form);
  // Worked out before the copies go in, so that only the document's own blocks have a say. Old
  // figures are left out, as their frames leave with them.
  const framesStaying = framesThatStay(
    childrenOf(body).filter((block) => !figures.includes(block)),
    (line) => isListed(line) || numbered.has(styleOf(line)),
  );
  // An empty paragraph that merely anchors a floating frame which stays loses nothing the user
  // could see, so it is not reported.
  const isShown = (block: Element) =>
    textOf(block) || !isFloating(block) || floatsOfText(block, framesStaying).length > 0;
  // Gathered while the old text is untouched. The blocks are the keys, so that later steps can
  // correct the words of one that is kept after all or partly brought along.
  const leftOut = new Map(
    replaced
      .filter(isShown)
      .map(
        (block) =>
          [block, figures.includes(block) ? figureIn(block) : wordsGoing(block, framesStaying)] as const,
      )
      .filter(([, words]) => words),
  );
  const isPart = await hasChaptersAround(form, manuscript);
  const isInPlaceOfWords = replaced.some(textOf);
  // Added means that chapters stay around and no words give way. Replacing an empty line between
  // two chapters counts as adding.
  const isAdded = isPart && !isInPlaceOfWords;
  // Asked before the copies bring notes of their own into the document, which would change the
  // answer.
  const isWithEndnotes = hasEndnotesAlone(document);
  const isSection = (one: Element | undefined) => one !== undefined && isSectionOf(styles)(styleOf(one));
  const isOfChapter = isPart && [neighbours[0], ...replaced].some(isSection);
  const linesThere = isInPlaceOfWords ? replaced : neighbours;
  // A few words, such as "(to come)", have no look of their own to follow.
  const isWithinText =
    !commonLook(replaced, styles, numbered) &&
    (isOfChapter || isRunningText(linesThere, commonLook(childrenOf(body), styles, numbered)));
  // What is added looks like the text around it, and what fills the room of a letterhead does not.
  const old = isAdded || isWithinText || !replaced.length ? childrenOf(body) : replaced;
  // Both neighbours have the style of the new first heading. Put between them, the new chapter
  // would leave the heading above without any text, so this is refused.
  if (leftOut.size && neighbours.every((one) => one && styleOf(one) === chapter))
    throw refusal("HEADING_LEFT_ALONE", headingLeftAlone(manuscript));
  // A title page, whose contents are to list the chapters of other files, is none of these itself.
  const isTitlePage =
    Boolean(manuscript.contents) && !manuscript.blocks.some(({ kind }) => kind === "heading");
  if (manuscript.title && !isTitlePage) followHeadings(styles, replaced);
  const numbers = await copyNumbering(form, made);
  const notes = await copyNotes(form, made, styles);
  if (isAdded) await useOwnQuotations(form, styles, old);
  // Only where nothing is replaced do the blocks above and below decide the look. Its being null
  // steers several choices further down.
  const between = replaced.length ? null : lookBetween(neighbours, styles);
  const common = commonLook(old, styles, numbered);
  // Those few words may be a hint in grey, as all others in a form are.
  const look = isInPlaceOfWords && isWithinText ? withoutColour(common) : common;
  const isTypeface = ({ localName }: Element) => localName === "rFonts";
  const asked = askedFace(body, manuscript);
  const usual = look ? faceOf(look.run) : usualFace(body, replaced, styles);
  const face = withAsked(usual, asked);
  // Asked before the copies are inserted, so that new headings do not pass for the document's own.
  const hasHeadings = elementsIn(body, "p").some((one) => isHeading(one, styles));
  const textStyle = await bodyTextStyle(form, old);
  // Both entries must be in the map before rename reads it for the copies. The second sends
  // indented paragraphs to the plain style where the old text begins at the margin and there is no
  // look to copy.
  if (textStyle) styles.set("Normal", textStyle);
  if (!look && beginsAtMargin(old, styles)) styles.set(INDENTED, styles.get("Normal") ?? "Normal");

  // The section properties of the new document stay behind, since the page of the user's document
  // is to remain.
  const blocks = childrenOf(bodyOf(source)).filter(
    (block) => block.localName !== "sectPr" && !isBareTitleRule(block),
  );
  if (!exchanged && !blocks.length && !replaced.length && !isPageBreakAlone(manuscript.blocks, place))
    throw nothingThere(body, neighbours, unitOf, manuscript);
  // A node belongs to one document, so it is imported, with all it contains, before it can be
  // inserted here.
  const copies = blocks.map((block) => document.importNode(block as Node, true) as Element);
  for (const copy of copies) {
    rename(copy, { styles, numbers, notes, links });
    // Inserting one after another before the same node keeps their order: A and then B before P
    // gives A, B, P.
    body.insertBefore(copy, place);
  }
  // Read while the copies still look as they were made; setApart needs it after other looks have
  // been worn.
  const together = linesTogether(copies);
  const headings = copies.filter(isSection);
  // Heading styles in use, sorted by id, and only for a document without headings of its own.
  // setHeadingsLike gets them to match with headings made by hand.
  const levels = hasHeadings ? [] : distinct(headings.map(styleOf)).sort();
  // This set is shared with the modules that read captions and figures. It tells them which blocks
  // are on their way out though still in the body. What turns out to stay must be taken off it
  // again, as happens after keepFigures.
  for (const block of replaced) leavingBlocks.add(block);
  keepBreaks(copies, replaced, manuscript.blocks, place);
  if (isWithEndnotes) await makeEndnotes(form, copies);
  const quotation = styles.get("Quote") ?? "Quote";
  const texts = copies.filter(
    (copy) =>
      copy.localName === "p" && (isPlainText(copy, styles) || isListed(copy) || styleOf(copy) === quotation),
  );
  // Texts get all that was asked for, other blocks only the typeface, so that a size meant for the
  // text does not reach headings. The slice counts on the asked properties standing first in face.
  for (const copy of copies)
    wearFace(copy, texts.includes(copy) ? face.slice(0, asked.length) : asked.filter(isTypeface));
  // Kept now, because the looks worn below may change what counts as a list. numberAsBefore leaves
  // these out at the end.
  const ofLists = new Set(copies.filter(isListed));
  // Beside a numbered or listed neighbour the look in between is worn only if all the new blocks
  // are mere text.
  const isNumbered = neighbours.some((one) => one && (isListed(one) || numbered.has(styleOf(one))));
  // Also noted before any look is worn: these brought an alignment of their own, and beginAtMargin
  // sees to them once the looks are on.
  const aligned = copies.filter((copy) => childOf(childOf(copy, "pPr"), "jc"));
  if (between && (!isNumbered || copies.every(isTextAlone(styles))))
    for (const copy of copies.filter(isTextAlone(styles))) wear(copy, between);
  const above = childrenOf(body).slice(0, childrenOf(body).indexOf(copies[0] as Element));
  // The old text still stands in the body, so it is taken out of what lies above.
  const annexed = await setAnnexes(copies, form, {
    old,
    above: above.filter((block) => !replaced.includes(block)),
    styles,
    look,
    isTurned: manuscript.orientation === "landscape",
  });
  const ranked = hasHeadings ? new Set() : setNumberedLike(old, copies, styles);
  // Blocks that already follow a numbered line or belong to an annex heading are spared the common
  // look, which would overwrite theirs.
  const others = copies.filter((copy) => !ranked.has(copy) && !annexed.has(copy));
  if (look) for (const copy of others) applyLook(copy, look, styles);
  // One chapter alone begins with its own heading.
  const isTitled = Boolean(manuscript.title) || (first?.kind === "heading" && !hasHeadings);
  const titleStyle = styles.get("Title") ?? "Title";
  // Below a new red head the title is not the first block and is found by its style. If there is
  // none the index is -1, opening is undefined, and the steps for a title by hand or a frame are
  // skipped.
  const titlePlace = hasOwnHead ? copies.findIndex((copy) => styleOf(copy) === titleStyle) : 0;
  const opening = copies[titlePlace];
  // A whole new text without a title may open with a plain line in bold, which is then treated as
  // its title.
  const isTitleByHand = isWhole && !isTitled && opening && isTextAlone(styles)(opening) && isBold(opening);
  const titleKind = { usualSize: manuscript.size, faceOf: facesIn(await stylesIn(form)), isSection };
  // Set if the first old line with words is a table, that is, a title that stood in a frame.
  const frame = line?.localName === "tbl" ? line : null;
  // A new red head stands above the title, and looks as an old one does.
  const openings = [
    ...(hasOwnHead && redHead && lengthOfHead ? [{ former: replaced, fresh: copies }] : []),
    {
      former: hasOwnHead ? replaced.slice(lengthOfHead) : replaced,
      fresh: copies.slice(Math.max(0, titlePlace)),
    },
  ].filter(({ former, fresh: [line] }) => {
    const titleLook =
      line &&
      (isTitled || isTitleByHand) &&
      (isWhole || !frame) &&
      titleLookIn(former, { ...titleKind, style: styleOf(line) });
    // The bold set by hand goes first, so that the old title alone decides about the weight.
    if (titleLook && isTitleByHand) remove(...["b", "bCs"].flatMap((name) => elementsIn(line, name)));
    if (titleLook) wear(line, titleLook, []);
    return titleLook;
  });
  // Copied now, because the old table is removed before frameTitle can use it.
  const titleFrame = openings.length && frame ? (frame.cloneNode(true) as Element) : null;
  for (const { former, fresh } of openings) followAddress(former, fresh);
  const tablesIn = (all: readonly Element[]) =>
    all.filter((one) => one.localName === "tbl" && !isImprint(textOf(one).trim()));
  const tables = tablesIn(copies);
  // The new tables are in the body already and must not serve as their own model.
  const tablesAround = isPart ? tablesIn(childrenOf(body)).filter((one) => !tables.includes(one)) : [];
  // The nearest model wins: tables of the replaced text, then of the old text at large, then those
  // elsewhere around a part.
  const oldTables = [replaced, old].map(tablesIn).find(({ length }) => length) ?? tablesAround;
  // Column settings are matched by position, which holds only if there are as many tables in the
  // document as in the manuscript. Otherwise none are passed on.
  const written = manuscript.blocks.flatMap((block) => (block.kind === "table" ? block : []));
  for (const [index, table] of tables.entries())
    followTable(
      table,
      oldTables,
      manuscript.size,
      written.length === tables.length ? written[index]?.columns : [],
      !manuscript.named.has("tables"),
    );
  // Without any old table the first condition holds by itself, and the age of the document alone
  // decides.
  if (oldTables.every(isAtMargin) && (await hangsTablesOut(form)))
    for (const table of tables) keepAtMargin(table);
  const isLetter = (style === "公文" || manuscript.signedOn !== undefined) && !manuscript.contents;
  // Lines that look like headings without having a heading style. Real ones are served by the
  // mapped styles.
  const madeByHand = (await headingsByHand(form, letterIn(old))).filter((line) => !isHeading(line, styles));
  // Titles dressed above are held back from setHeadingsLike, so that it does not dress them again.
  const titlesSet = openings.map(({ fresh: [line] }) => line);
  setHeadingsLike(
    madeByHand,
    others.filter((copy) => !titlesSet.includes(copy)),
    { styles, look, levels, isLetter },
  );
  if (isLetter) await followSignature(form, replaced, copies);
  const isOfList = (copy: Element) => styleOf(copy) === (styles.get("ListParagraph") ?? "ListParagraph");
  const contents = wordsOfContents(body);
  const all = childrenOf(body);
  // A new line with the same words as an old one takes over its look. Lines whose words also stand
  // in the table of contents are no models, since an entry there is not set like the heading it
  // names.
  keepLookOfSameWords(
    copies.filter((copy) => !isOfList(copy)),
    replaced.filter((block) => !piecesOf(block).some((piece) => contents.has(piece))),
    (copy) => isHeading(copy, styles),
    (line) => !hasHeadings && !looksLikeText(line, all),
  );
  keepLookOfNotes(copies, all);
  for (const line of aligned) beginAtMargin(line);
  // Goes into tables as well, paragraph by paragraph. Text directly in the body gets the full
  // face, cells and other lines only the typeface, and headings are left alone where the document
  // has its own.
  for (const copy of copies.flatMap((one) => (one.localName === "p" ? one : elementsIn(one, "p")))) {
    const isText = copies.includes(copy) && (isPlainText(copy, styles) || isListed(copy));
    if (!(hasHeadings && isHeading(copy, styles))) wearFace(copy, isText ? face : face.filter(isTypeface));
    if (isListed(copy)) wearMark(copy, face);
  }
  await raiseHeadings(
    copies.filter((copy) => isHeading(copy, styles)),
    { asked, usual: isPart ? null : usual, textStyle: styles.get("Normal") ?? "Normal" },
    form,
  );
  // Only a spacing that was named in the manuscript overrules the document; a mere default does
  // not.
  if (manuscript.lineSpacing && manuscript.named.has("lineSpacing"))
    for (const copy of texts) spaceLines(copy, manuscript.lineSpacing);
  // One that looks like a heading made by hand has lost the style that kept it with its text.
  for (const heading of headings) if (!isHeading(heading, styles)) keepWithNext(heading);
  await alignAnnexLists(copies, form);
  const titles = copies.filter((copy) => annexed.has(copy) || (isTitled && copy === opening));
  await partTitles(titles, form, textWidthOf(manuscript));
  await keepLinesTogether(copies, form);
  await keepLettersJoined(copies, form);
  const isChinese = hasChinese(manuscript.text);
  if (between || isChinese) for (const { former, fresh } of openings) keepLinesBelowTitle(former, fresh);
  // Text that wears the look of its neighbours is not set apart a second time.
  if (!between)
    await setApart(copies, form, {
      old,
      usual: isChinese ? 0 : manuscript.size,
      isAdded,
      together,
      isPlainText: (copy) => isPlainText(copy, styles),
      isHeading: (copy) => isHeading(copy, styles),
    });

  // A caption belongs to the pictures above those lines, which its readers pass by until it has its number.
  const ofParts = copies.filter(isLineOfParts);
  // Put on the list only for the search of figures and captions, and taken off once the captions
  // are counted.
  for (const line of ofParts) leavingBlocks.add(line);
  // Parting captions can change the number of blocks, so from here on parted stands for the new
  // text and not copies.
  const parted = partCaptions(document, copies);
  const kept = await keepFigures(
    form,
    { copies: parted, replaced, room: manuscript.page.height },
    (copy) => isHeading(copy, styles),
    unitOf,
  );
  // Old figures that are kept return to the living, or the readers of captions would go on passing
  // them by.
  for (const block of [...kept.blocks.values()].flat()) leavingBlocks.delete(block);
  // The new blocks that no kept old figure stands in for. Counting and references below concern
  // these alone.
  const fresh = parted.filter((copy) => !kept.blocks.has(copy));
  const staying = new Set([...kept.gone.keys()].flatMap(picturesIn));
  // Offers the old pictures that are still in the file, do not already stay with a kept figure and
  // do not belong to the page itself.
  const brought = bringOldPictures(
    fresh,
    distinct(pictures.map(outerFrame)).filter(
      (one) => isInFile(one) && !staying.has(one) && framesStaying.get(one) !== "page",
    ),
    (one) => framesStaying.has(one),
    manuscript.page.height,
  );
  const again = new Set(fresh.flatMap((one) => [one, ...linesIn(one)]).map(textOf));
  for (const [line, words] of brought.gone) leftOut.set(line, words);
  // Old blocks of which bringOldPictures left something have their words read anew, with the lines
  // of the new text at hand, so that the report fits what really goes.
  for (const block of leftOut.keys())
    if (!brought.gone.has(block) && brought.left.has(block)) leftOut.set(block, seenIn(block, again));
  const isSameDocument = Boolean(manuscript.after || manuscript.before);
  // bringOldPictures may have taken some new blocks out of the file again, hence the test here and
  // in the steps below.
  const { assumed: captions } = await countNewCaptions(form, fresh.filter(isInFile), { isSameDocument });
  countNewFormulas(document, { fresh: fresh.filter(isInFile), replaced });
  referToNew(document, fresh.filter(isInFile));
  for (const line of ofParts) leavingBlocks.delete(line);
  // The new text as it finally stands, in order: a kept old figure or a brought picture takes the
  // place of the copy that stood for it.
  const standing = parted.flatMap((copy) => kept.blocks.get(copy) ?? brought.blocks.get(copy) ?? copy);
  // What is really removed. Of a kept figure only the blocks named in ends go, and what was
  // brought along is no longer counted here.
  const gone = replaced.flatMap((block) => {
    if (kept.gone.has(block)) return kept.ends.get(block) ?? [];
    return brought.gone.has(block) ? [] : block;
  });
  // Floating frames and section breaks hang on the old blocks, so both must be rescued before
  // remove. If no new block stands, the neighbours take the frames.
  keepFloating(gone, standing.length ? standing : neighbours.flatMap((one) => one ?? []), framesStaying);
  const hasFront = Boolean(manuscript.after || manuscript.contents);
  if (section) keepSections(body, section, { replaced: gone, copies: standing, hasFront });
  remove(...gone);
  // The old blocks are out of the body by now, but can still be read for their fields.
  keepFields(document, { old: gone, fresh: fresh.filter(isInFile) }, isSameDocument);
  const end = standing.at(-1);
  // Only if the new text ends in a table where the old did not can the block below need a new
  // distance.
  const next = end?.localName === "tbl" && replaced.at(-1)?.localName !== "tbl" && beside(end, "nextSibling");
  // A number or a mark makes a caption. The first two entries of the match are skipped.
  const isCaption = (line: Element) => {
    const [, , number, mark] = captionIn(textOf(line)) ?? [];
    return Boolean(number || mark);
  };
  // A caption below the table is handled by the next step instead, together with those in the new
  // text.
  if (next && next.localName === "p" && textOf(next).trim() && !isCaption(next))
    await setBelowTable(next, form);
  await partFromTableAbove([...standing, ...(next ? [next] : [])].filter(isCaption), form);
  await numberAsBefore(
    form,
    fresh.filter((copy) => !ofLists.has(copy)),
  );
  if (manuscript.orientation === "landscape") turnPages(body, standing);
  if (manuscript.contents) await numberContents(form, standing);
  setLikeOthers(document, fresh.filter(isInFile));
  if (isSameDocument)
    setBesideText(document, fresh.filter(isInFile), {
      isHeading: (line) => isHeading(line, styles),
      captionStyle: await styleNamed(form, "caption"),
    });
  if (titleFrame && opening) frameTitle(opening, titleFrame);
  // Late, so that it sees new, kept and brought drawings alike.
  numberDrawings(document);
  // Comes before forgetOldText here too, since the former links are still needed for comparing.
  await leaveSamePictures(form, true);
  await forgetOldText(form, document);
  // A document that grows keeps its author and its age.
  if (!isAdded && !(isPart && !manuscript.title)) await copyProperties(form, made);
  await declareType(form, MAIN, MAIN_TYPE);
  const wordsGone = [
    ...[...leftOut].map(([block, words]) => shortened(kept.gone.get(block) ?? words)),
    ...goneAtEnd,
  ];
  // Pictures that were carried over on purpose, with a kept figure or by the manuscript's own
  // mark. They are not suspected of belonging to the old text.
  const broughtAlong = new Set([...staying, ...[...brought.gone.keys()].flatMap(picturesIn)]);
  return {
    leftOut: wordsGone.filter(Boolean).slice(0, 40),
    captions,
    letterhead: letterhead.map((line) => shortened(textOf(line).trim())).filter(Boolean),
    // A frame of unknown belonging is suspect. One that is known to stay is not, nor is any other
    // after a whole replacement. What remains is suspect unless the figure around it still has
    // words.
    mayBeOfOldText(picture) {
      const frame = outerFrame(picture);
      if (broughtAlong.has(picture)) return false;
      const isOfFigure = () =>
        unitOf(childrenOf(body).find((one) => framesIn(one).includes(frame))).some(textOf);
      return framesStaying.get(frame) === "unknown" || !(framesStaying.has(frame) || isWhole || isOfFigure());
    },
  };
}

/** What each page and the floating boxes still say, such as the file number of an earlier matter. */
export async function wordsKept(form: OfficePackage): Promise<string[]> {
  const names = form.names(/^word\/(?:header|footer)\d*\.xml$/);
  const parts = await Promise.all(names.map((name) => form.part(name)));
  const boxes = elementsIn(await form.part(MAIN), "txbxContent");
  // Word stores a text box twice, the second time as a fallback for older programs, which is
  // skipped. So are paragraphs that contain others, as the inner ones are read by themselves.
  const lines = [...parts, ...boxes]
    .flatMap((one) => elementsIn(one, "p"))
    .filter((one) => !nearest(one, ["Fallback"]) && !elementsIn(one, "p").length)
    .map((one) => shortened(textOfParagraph(one).trim()));
  // A line needs a letter in some script, so that a bare page number such as "- 3 -" is not
  // reported. At most 40 lines are given.
  return distinct(lines.filter((line) => /\p{L}/u.test(line))).slice(0, 40);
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
  // Gives null for a link that is unknown or whose file is not in the package. Such a picture
  // cannot be compared and counts as new.
  const fileOf = async (id: string | null) => {
    const link = links.get(id);
    const name = link && targetOf(MAIN, link);
    return name && form.has(name) ? form.bytes(name) : null;
  };
  unmarkSized(await form.part(MAIN));
  // formerLinks is filled where pictures are exchanged, and holds for a picture the id of the link
  // it had before. Others are of no concern here.
  const exchanged = elementsIn(await form.part(MAIN), "blip").filter((one) => formerLinks.has(one));
  const same: number[] = [];
  for (const [index, picture] of exchanged.entries()) {
    const former = formerLinks.get(picture) ?? "";
    const [old, fresh] = [await fileOf(former), await fileOf(picture.getAttribute("r:embed"))];
    if (!old || !fresh || !(await isSamePicture(old, fresh))) continue;
    // The same picture in another size is a change that was wanted, so it is not held against the
    // agent. Its old file is used again all the same. Places count from 1.
    if (!resizedLinks.has(picture)) same.push(index + 1);
    picture.setAttribute("r:embed", former);
  }
  // If 2 of 3 pictures are the same, it refuses even when words changed. If all 3 are, it refuses
  // only when no words changed, as they may have been sent along with a new caption.
  if (same.length && (same.length < exchanged.length || !isWithWords))
    throw samePictures(exchanged.length, same);
}

/** Each picture has a number of its own, and a new one may have brought one that is taken. */
export function numberDrawings(document: Document): void {
  const all = elementsIn(document, "docPr");
  const taken = new Set<string | null>();
  // A number that cannot be read counts as 0, so that it does not spoil the maximum.
  let highest = Math.max(0, ...all.map((one) => Number(one.getAttribute("id")) || 0));
  for (const one of all) {
    // The first to have a number keeps it. With 1, 4, 4, 2 the highest is 4, so the second 4
    // becomes 5 and the 2 stays.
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
  // A mode of 14 gives true, 15 gives false. The comparison is negated so that a mode that is not
  // given, and compares as false, counts as old.
  return !(Number(valOf(mode)) >= 15);
}

/** The line below a title without an author belongs to our own design. */
const isBareTitleRule = (block: Element) =>
  !textOf(block) && elementsIn(block, "pStyle").some((style) => valOf(style) === "Byline");

/** Comments, notes and pictures of the replaced text lie in parts of their own, and are nobody else's business. */
export async function forgetOldText(form: OfficePackage, document: Document): Promise<void> {
  // The document is searched as written text. The quotation marks around the id keep rId1 from
  // being found in rId12.
  const used = String(document);
  const isUsed = (link: Element) => used.includes(`"${link.getAttribute("Id")}"`);
  const gone = elementsIn(await linksOf(form, MAIN), "Relationship").filter((link) => {
    // The kind is the last word of the type's address, such as "image" or "hyperlink".
    const [kind = ""] = /\w+$/.exec(link.getAttribute("Type") ?? "") ?? [];
    // Links to comments go together once no reference to a comment is left. The kinds listed go if
    // their id is not in the text. Others, such as styles or settings, stay, since the text does
    // not name them by id.
    return /^comments/.test(kind)
      ? !used.includes("commentReference")
      : /^(?:image|hyperlink|chart\w*|diagram\w+|oleObject|package)$/.test(kind) && !isUsed(link);
  });
  // The links go first, for dropLeftovers can only find a part to be left over when nothing points
  // to it.
  remove(...gone);
  await dropLeftovers(form);
  await dropUnmarkedNotes(form);
}

/** "(a) Before  (b) After", right below pictures and above their caption. */
const isLineOfParts = (line: Element): boolean =>
  line.localName === "p" &&
  /^\s*[(（]?a[)）]/i.test(textOf(line)) &&
  [isPicture, isOldPicture].some((isShown) => isShown(beside(line, "previousSibling"))) &&
  Boolean(CAPTION.exec(textOf(beside(line, "nextSibling") ?? line))?.[2]);
