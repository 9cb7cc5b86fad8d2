/* Where a document's figures float beside their text, one that is added does so too. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementsIn, remove } from "../office-package.ts";
import { letterOf } from "../templates/models-of-lines.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { bodyOf } from "./blocks.ts";
import { holdsItsPicture, isPicture, styleOf } from "./captions.ts";
import { resize, sizeLike, sizeOf, UNITS_PER_TWIP } from "./exchanged-pictures.ts";
import { roomAt } from "./fitted-blocks.ts";
import { type Float, figuresIn, floatOf, hasOnlyWords, type Room, runsTextRound } from "./floats.ts";
import { framesIn, hasText, linesInBoxes, picturesIn, textOf } from "./pictures.ts";

/** In twips, of a line with what parts it from the next one. */
const LINE = 360;
/** Of a drawing that floats, what a picture in a line has as well. */
const OF_PICTURE = ["extent", "docPr", "cNvGraphicFramePr", "graphic"];

interface Model {
  readonly drawing: Float;
  readonly label: Float | undefined;
}

/** A figure with its label at most, round which the text runs. */
function modelIn(block: Element): Model | null {
  const room = roomAt(block);
  // Not every page names its size.
  if (!(room.width > 0)) return null;
  const members = figuresIn(block, room).flatMap((figure) => figure.members);
  const seen = members.filter(({ shape }) => shape.localName === "anchor");
  const [label, ...labels] = seen.filter(({ shape }) => hasOnlyWords(shape));
  const [drawing, ...others] = seen.filter(({ shape }) => !hasOnlyWords(shape));
  const isBesideText = drawing && runsTextRound(drawing.shape);
  return isBesideText && hasText(block) && !others.length && !labels.length ? { drawing, label } : null;
}

/** Such as "Figure 2" in a text box below it. Nobody can tell whose it is where several pictures lie together. */
export function labelsOf(picture: Element): Element[] {
  const line = nearest(picture, ["p"]);
  const figures = line ? figuresIn(line, roomAt(line)) : [];
  const frames = figures.map(({ members }) => members.map(({ shape }) => shape.parentNode as Element));
  const others = frames.find((some) => some.includes(picture))?.filter((one) => one !== picture) ?? [];
  const isLabel = (frame: Element) => hasOnlyWords(frame) && linesInBoxes(frame).length === 1;
  const shown = others.filter((one) => !nearest(one, ["Fallback"]));
  return shown.every(isLabel) ? shown : [];
}

/** In a line of its own, as a formula of an older program may be, too. */
const isFigureAlone = (block: Element) =>
  (isPicture(block) || holdsItsPicture(block)) &&
  picturesIn(block).filter(({ localName }) => localName !== "object").length === 1;

/**
 * The next figure above, or else below. Graphs to choose from, signs among words and pictures in a table don't tell where a figure
 * stands. A logo or a stamp floats beside the first line.
 */
function modelFor(picture: Element, fresh: ReadonlySet<Element>): Model | null {
  const blocks = childrenOf(picture.parentNode as Element);
  const first = blocks.find(hasText);
  const place = blocks.indexOf(picture);
  for (const block of [...blocks.slice(0, place).reverse(), ...blocks.slice(place)]) {
    if (block === first || fresh.has(block) || !framesIn(block).length) continue;
    const model = modelIn(block);
    if (model || isFigureAlone(block)) return model;
  }
  return null;
}

const isAnswer = (one: Element) => one.localName === "p" && letterOf(textOf(one)) !== "";

/** Of new lines above a picture, those of its own question: not of one further up, which may have a figure too. */
function linesOfQuestion(lines: readonly Element[]): readonly Element[] {
  const isFirst = (line: Element, index: number) =>
    index > 0 && !isAnswer(line) && isAnswer(lines[index - 1] as Element);
  const start = Math.max(
    0,
    lines.findLastIndex((line, index) => framesIn(line).length || isFirst(line, index)),
  );
  const [first, ...others] = lines.slice(start);
  if (!first || !framesIn(first).length) return lines.slice(start);
  // Below the answers, it is one more of the same question.
  return others.every(isAnswer) ? [first] : others;
}

/** Those around a picture that comes alone: the question with its answers, or the paragraph right above. */
function oldLinesAround(above: readonly Element[], below: readonly Element[]): [Element[], Element[]] {
  const start = above.findLastIndex((one) => !isAnswer(one));
  const end = below.findIndex((one) => !isAnswer(one));
  const lines: [Element[], Element[]] = [
    above.slice(Math.max(start, 0)),
    below.slice(0, end < 0 ? undefined : end),
  ];
  // It would lie on a figure that is there.
  const isFree = lines.flat().every((one) => one.localName === "p" && hasText(one) && !framesIn(one).length);
  return isFree ? lines : [[], []];
}

/**
 * The line right above the picture, or so far further up that it has lines enough beside it. Below a heading it is the next one:
 * Word takes what hangs in a heading along into the table of contents.
 */
function homeOf(
  picture: Element,
  height: number,
  { fresh, isText }: { fresh: ReadonlySet<Element>; isText: (line: Element) => boolean },
): Element | null {
  const isNewLine = (one: Element) => one.localName === "p" && hasText(one) && fresh.has(one);
  const blocks = childrenOf(picture.parentNode as Element);
  const place = blocks.indexOf(picture);
  const [allAbove, allBelow] = [blocks.slice(0, place), blocks.slice(place + 1)];
  const newAbove = allAbove.slice(allAbove.findLastIndex((one) => !isNewLine(one)) + 1);
  const oldBelow = allBelow.filter((one) => !fresh.has(one));
  const [above, below] = newAbove.length
    ? [newAbove, allBelow.filter(isNewLine)]
    : oldLinesAround(allAbove, oldBelow);
  const lines = linesOfQuestion(above.filter(isText));
  const isHighEnough = (_: Element, index: number) => (lines.length - index + below.length) * LINE >= height;
  return lines.findLast(isHighEnough) ?? lines[0] ?? below.find(isText) ?? null;
}

/** Without the words that may stand in the same run. */
const copyOfRun = (shape: Element): Element => {
  const run = nearest(shape, ["r"]) as Element;
  const copy = run.cloneNode(false) as Element;
  for (const part of childrenOf(run))
    if (part.localName === "rPr" || elementsIn(part, "*").includes(shape))
      copy.appendChild(part.cloneNode(true));
  // Older programs would go on showing the old one.
  remove(...elementsIn(copy, "Fallback"));
  return copy;
};

/** In the box of the other label, and in its letters. */
function writeLabel(box: Element, caption: Element): void {
  const [line, ...others] = elementsIn(box, "txbxContent").flatMap(childrenOf);
  if (!line) return;
  const [look] = elementsIn(line, "rPr").filter((one) => one.parentNode?.localName === "r");
  remove(...others, ...childrenOf(line).filter(({ localName }) => localName !== "pPr"));
  for (const part of childrenOf(caption).filter(({ localName }) => localName !== "pPr"))
    line.appendChild(part);
  for (const run of elementsIn(line, "r")) {
    remove(...childrenOf(run).filter(({ localName }) => localName === "rPr"));
    if (look) run.insertBefore(look.cloneNode(true), run.firstChild);
  }
}

/** In twips, between two figures of one question. */
const GAP = 200;
/** Of the text's width. Figures in a row leave the rest to the text. */
const MOST_IN_ROW = 0.6;

/** New figures beside each other, which hang in the same line. */
interface Row {
  readonly anchors: readonly Element[];
  readonly width: number;
  /** How far it stands below the first row. */
  readonly down: number;
  readonly bottom: number;
}

/** Makes room for one more at the end of the row, or else below it. Answers how far that stands from where the first one would. */
function joinRow(
  { anchors, width, down, bottom }: Row,
  across: number,
  { drawing, room, isOnRight }: { drawing: Float; room: Room; isOnRight: boolean },
): { isInRow: boolean; right: number; down: number } {
  // One that is set to a side of the page can't be moved along.
  if (drawing.isAligned || width + GAP + across > MOST_IN_ROW * room.width)
    return { isInRow: false, right: 0, down: bottom + GAP - drawing.top };
  if (!isOnRight) return { isInRow: true, right: width + GAP, down };
  for (const one of anchors.flatMap((anchor) => floatOf(anchor, room) ?? []))
    one.moveTo(one.left - across - GAP, one.top, room);
  return { isInRow: true, right: 0, down };
}

/** To be called while the drawings are still marked whose width the new text gives. */
export function setBesideText(
  document: Document,
  blocks: readonly Element[],
  { isHeading, captionStyle }: { isHeading: (line: Element) => boolean; captionStyle: string | undefined },
): void {
  const fresh = new Set(blocks);
  const rows = new Map<Element, Row>();
  for (const picture of blocks) {
    const [inline, another] = elementsIn(picture, "inline");
    if (picture.parentNode !== bodyOf(document) || !isPicture(picture) || !inline || another) continue;
    const model = modelFor(picture, fresh);
    const next = blocks[blocks.indexOf(picture) + 1];
    const caption = next && captionStyle && styleOf(next) === captionStyle ? next : undefined;
    if (!model || (caption && !model.label)) continue;
    const { drawing, label } = model;
    const own = inline.parentNode as Element;
    resize(own, sizeLike(drawing.shape.parentNode as Element, own, Number.POSITIVE_INFINITY));
    const [width, height] = [sizeOf(own).width / UNITS_PER_TWIP, sizeOf(own).height / UNITS_PER_TWIP];
    const isText = (line: Element) => line !== caption && !isHeading(line);
    const ofLabel = caption && label ? label : { width: 0, height: 0 };
    const home = homeOf(picture, height + ofLabel.height, { fresh, isText });
    if (!home) continue;
    const room = roomAt(home);
    const isOnRight = 2 * drawing.left + drawing.width > room.width;
    const across = Math.max(width, ofLabel.width);
    const row = rows.get(home);
    const { isInRow, right, down } = row
      ? joinRow(row, across, { drawing, room, isOnRight })
      : { isInRow: false, right: 0, down: 0 };
    const left = drawing.left + (isOnRight ? drawing.width - width : right);
    const run = copyOfRun(drawing.shape);
    const [anchor] = elementsIn(run, "anchor");
    if (!anchor) continue;
    for (const name of OF_PICTURE) {
      const [old, part] = [childOf(anchor, name), childOf(inline, name)];
      if (old && part) anchor.replaceChild(part, old);
    }
    home.appendChild(run);
    floatOf(anchor, room)?.moveTo(left, drawing.top + down, room);
    const anchors = [anchor];
    if (caption && label) {
      const box = copyOfRun(label.shape);
      home.appendChild(box);
      writeLabel(box, caption);
      const isBelow = label.top > drawing.top + drawing.height / 2;
      const middle = left + width / 2 + label.left + label.width / 2 - drawing.left - drawing.width / 2;
      const top = label.top + down + (isBelow ? height - drawing.height : 0);
      for (const one of elementsIn(box, "anchor")) {
        floatOf(one, room)?.moveTo(middle - label.width / 2, top, room);
        anchors.push(one);
      }
      remove(caption);
    }
    remove(picture);
    const bottom = drawing.top + down + height + ofLabel.height;
    const others = isInRow ? row : undefined;
    rows.set(home, {
      anchors: [...(others?.anchors ?? []), ...anchors],
      width: others ? others.width + GAP + across : across,
      down,
      bottom: Math.max(bottom, others?.bottom ?? 0),
    });
  }
}
