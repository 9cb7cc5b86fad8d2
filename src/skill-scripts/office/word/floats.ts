/*
 * What floats beside its text: pictures, drawings and text boxes that move up and down with a paragraph. When the page or its
 * columns change, they stand beside that paragraph as before, and with each other.
 */
import type { Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { UNITS_PER_TWIP } from "./exchanged-pictures.ts";

/** For text, in twips. */
export interface Room {
  /** Of a column. */
  readonly width: number;
  /** Of all columns with what lies between them. */
  readonly across: number;
  readonly height: number;
  /** Between two columns. */
  readonly gap: number;
  readonly left: number;
  readonly right: number;
  readonly top: number;
}

/** In twips, from the left of the text, and from the top of the paragraph. */
interface Place {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface Float extends Place {
  readonly shape: Element;
  readonly paragraph: Element;
  /** Measured from what all columns share, the text of the page or the paper. */
  readonly isOfPage: boolean;
  /** Set to a side or the middle, where it stays on any page. */
  readonly isAligned: boolean;
  readonly moveTo: (left: number, top: number, room: Room) => void;
}

const TWIPS_PER_POINT = 20;
/** Programs leave what fills the text a little narrower. */
export const AS_WIDE = 0.97;
/** Of the text's width. So far from the middle, something still stands there. */
const NEARLY = 0.05;
/** Of a column. What becomes narrower leaves the rest to the text beside it. */
const MOST_BESIDE_TEXT = 0.6;
/** In twips. A figure and its label stand no further apart. */
const APART = 200;
/** In twips. What is to reach the edge of the paper goes on a little beyond it. */
const BLEED = 284;

/** Of the room beside something, the part on its left. */
const SHARES: Readonly<Record<string, number>> = { left: 0, inside: 0, center: 0.5, right: 1, outside: 1 };

const hasColumns = ({ width, across }: Room) => width < across;

function leftOf(name: string, width: number, from: string, { across, left, right, ...room }: Room): number {
  const share = SHARES[name] ?? 0;
  if (from === "page") return share * (left + across + right - width) - left;
  return share * ((from === "margin" ? across : room.width) - width);
}

const downFrom = (anchor: Element) => childOf(anchor, "positionV")?.getAttribute("relativeFrom") ?? "";

export const floatOf = (anchor: Element, room: Room): Omit<Float, "paragraph"> | null =>
  /^(?:paragraph|line)$/.test(downFrom(anchor)) ? anchoredAt(anchor, room) : null;

function anchoredAt(anchor: Element, room: Room): Omit<Float, "paragraph"> | null {
  const [horizontal, vertical] = [childOf(anchor, "positionH"), childOf(anchor, "positionV")];
  const extent = childOf(anchor, "extent");
  const from = horizontal?.getAttribute("relativeFrom") ?? "";
  if (!horizontal || !vertical || !extent || !/^(?:column|margin|page)$/.test(from)) return null;
  const [offset, align] = [childOf(horizontal, "posOffset"), childOf(horizontal, "align")];
  const down = childOf(vertical, "posOffset");
  if (!offset && !align) return null;
  const [width = 0, height = 0] = ["cx", "cy"].map(
    (side) => Number(extent.getAttribute(side)) / UNITS_PER_TWIP,
  );
  const before = from === "page" ? room.left : 0;
  return {
    shape: anchor,
    isOfPage: from !== "column",
    isAligned: !offset,
    left: offset
      ? Number(offset.textContent) / UNITS_PER_TWIP - before
      : leftOf(align?.textContent ?? "", width, from, room),
    top: Number(down?.textContent ?? 0) / UNITS_PER_TWIP,
    width,
    height,
    moveTo(left, top, to) {
      const isInColumn = from === "column" || hasColumns(to);
      if (isInColumn) horizontal.setAttribute("relativeFrom", "column");
      const start = isInColumn || from !== "page" ? 0 : to.left;
      if (offset) offset.textContent = String(Math.round((left + start) * UNITS_PER_TWIP));
      if (down) down.textContent = String(Math.round(top * UNITS_PER_TWIP));
    },
  };
}

/** As older programs write it. */
function oldFloatOf(shape: Element, room: Room): Omit<Float, "paragraph"> | null {
  const style = shape.getAttribute("style") ?? "";
  const settingOf = (name: string) =>
    new RegExp(`(?:^|;)\\s*${name}:\\s*([^;]+)`).exec(style)?.[1]?.trim() ?? "";
  const from = settingOf("mso-position-horizontal-relative") || "text";
  const isOfText = /^(?:text|line)?$/.test(settingOf("mso-position-vertical-relative"));
  if (settingOf("position") !== "absolute" || !isOfText || !/^(?:text|margin|page)$/.test(from)) return null;
  const lengthOf = (name: string) => (Number.parseFloat(settingOf(name)) || 0) * TWIPS_PER_POINT;
  const [align, width] = [settingOf("mso-position-horizontal"), lengthOf("width")];
  const before = from === "page" ? room.left : 0;
  return {
    shape,
    isOfPage: from !== "text",
    isAligned: align in SHARES,
    left: align in SHARES ? leftOf(align, width, from, room) : lengthOf("margin-left") - before,
    top: lengthOf("margin-top"),
    width,
    height: lengthOf("height"),
    moveTo(left, top, to) {
      const isInColumn = from === "text" || hasColumns(to);
      const start = isInColumn || from !== "page" ? 0 : to.left;
      const fresh = {
        "margin-left": `${(left + start) / TWIPS_PER_POINT}pt`,
        "margin-top": `${top / TWIPS_PER_POINT}pt`,
        ...(isInColumn && { "mso-position-horizontal-relative": "text" }),
      };
      const isOther = (one: string) => !((one.split(":")[0] ?? "").trim() in fresh);
      const others = (shape.getAttribute("style") ?? "").split(";").filter(isOther);
      shape.setAttribute(
        "style",
        [...others, ...Object.entries(fresh).map((one) => one.join(":"))].join(";"),
      );
    },
  };
}

/** Whether it stands beside the lines above the one that it hangs in. */
export function standsAboveItsLine(frame: Element): boolean {
  const anchor = childOf(frame, "anchor");
  const [vertical, extent] = ["positionV", "extent"].map((name) => anchor && childOf(anchor, name));
  if (!anchor || !vertical || !/^(?:paragraph|line)$/.test(downFrom(anchor))) return false;
  const down = Number(childOf(vertical, "posOffset")?.textContent ?? 0);
  return down < -Number(extent?.getAttribute("cy")) / 2;
}

interface PlaceBesideText extends Place {
  /** To a place among the lines of the page, where it stays while they move. */
  readonly isPinned: boolean;
}

/** Null for what stands elsewhere on the page, such as at its foot. */
export function placeBesideText(frame: Element, room: Room): PlaceBesideText | null {
  const anchor = childOf(frame, "anchor");
  if (!anchor) {
    const [old] = childrenOf(frame).flatMap((one) => oldFloatOf(one, room) ?? []);
    return old ? { ...old, isPinned: false } : null;
  }
  const [place, from] = [anchoredAt(anchor, room), downFrom(anchor)];
  if (!place || floatOf(anchor, room)) return place && { ...place, isPinned: false };
  const isAligned = elementsIn(childOf(anchor, "positionV") ?? anchor, "align").length > 0;
  const middle = place.top + place.height / 2 - (from === "page" ? room.top : 0);
  const isAmongLines = isAligned ? from === "margin" : middle > 0 && middle < room.height;
  return isAmongLines && ["page", "margin"].includes(from) ? { ...place, isPinned: true } : null;
}

/** In a table, something stands beside the text of its cell. */
function floatsIn(block: Element, room: Room): Float[] {
  const found = [
    ...elementsIn(block, "anchor").map((one) => floatOf(one, room)),
    ...elementsIn(block, "pict")
      .flatMap(childrenOf)
      .map((one) => oldFloatOf(one, room)),
  ];
  return found.flatMap((one) => {
    const paragraph = one && nearest(one.shape, ["p"]);
    return paragraph && !nearest(one.shape, ["tbl", "txbxContent"]) ? { ...one, paragraph } : [];
  });
}

/** Things that lie on or right beside each other, such as a figure with its label. */
export interface Figure extends Place {
  readonly members: readonly Float[];
}

function around(members: readonly Float[]): Figure {
  const [left, top] = [
    Math.min(...members.map((one) => one.left)),
    Math.min(...members.map((one) => one.top)),
  ];
  const width = Math.max(...members.map((one) => one.left + one.width)) - left;
  const height = Math.max(...members.map((one) => one.top + one.height)) - top;
  return { members, left, top, width, height };
}

const areTogether = (one: Place, other: Place) =>
  one.left < other.left + other.width + APART &&
  other.left < one.left + one.width + APART &&
  one.top < other.top + other.height + APART &&
  other.top < one.top + one.height + APART;

export const hasOnlyWords = (shape: Element) =>
  elementsIn(shape, "txbxContent").length > 0 &&
  !["pic", "wgp", "group", "imagedata"].some(
    (name) => shape.localName === name || elementsIn(shape, name).length,
  );

/** Whether text stands beside it, and not over or under it. */
export const runsTextRound = (shape: Element): boolean =>
  ["wrapSquare", "wrapTight", "wrapThrough"].some((name) => childOf(shape, name)) ||
  elementsIn(shape, "wrap").some((one) => /^(?:square|tight|through)$/.test(one.getAttribute("type") ?? ""));

/** Where the page was changed by hand, a picture that is set to its side has left the label right below it. */
function withLabels(floats: readonly Float[]): readonly Float[] {
  const [figure, another] = floats.filter(
    ({ shape }) => !hasOnlyWords(shape) && !nearest(shape, ["Fallback"]),
  );
  if (!figure?.isAligned || another) return floats;
  const hasLeft = (one: Float) =>
    hasOnlyWords(one.shape) &&
    !one.isAligned &&
    one.width < figure.width &&
    Math.abs(one.top - figure.top - figure.height) < APART &&
    !areTogether(one, figure);
  const below = (one: Float) => figure.left + (figure.width - one.width) / 2;
  return floats.map((one) => (hasLeft(one) ? { ...one, left: below(one) } : one));
}

export function figuresIn(block: Element, room: Room): Figure[] {
  let figures: Figure[] = [];
  for (const float of withLabels(floatsIn(block, room))) {
    const isOf = (figure: Figure) =>
      figure.members[0]?.paragraph === float.paragraph && areTogether(figure, float);
    const own = figures.filter(isOf).flatMap(({ members }) => members);
    figures = [...figures.filter((one) => !isOf(one)), around([...own, float])];
  }
  return figures.map((figure) => inOwnColumn(figure, room));
}

/** How far something may go on beyond its column. */
const sparedBeside = (room: Room) => (hasColumns(room) ? room.gap / 2 : room.right + BLEED);

/** What is measured from the page stands beside a text in any of its columns. */
function inOwnColumn(figure: Figure, room: Room): Figure {
  const step = room.width + room.gap;
  const before = Math.floor(figure.left / step) * step;
  const isWithin = figure.left - before + figure.width <= room.width + sparedBeside(room);
  if (!hasColumns(room) || !isWithin || before <= 0 || !figure.members.every((one) => one.isOfPage))
    return figure;
  return around(figure.members.map((one) => ({ ...one, left: one.left - before })));
}

/** Set in the middle of the page, over several columns. */
const isOverColumns = ({ left, width }: Place, room: Room) =>
  hasColumns(room) &&
  width > room.width &&
  Math.abs(2 * left + width - room.across) < 2 * NEARLY * room.across;

/** Over the next column, or off the paper. */
const isAstray = (figure: Figure, room: Room) =>
  figure.left >= 0 &&
  figure.left + figure.width > room.width + sparedBeside(room) &&
  !isOverColumns(figure, room);

/** Whether something that floats beside a text there has left it, or its label, as when the columns were changed by hand. */
export function hasAstray(block: Element, room: Room): boolean {
  const floats = floatsIn(block, room);
  const hasLeftLabel = hasColumns(room) && withLabels(floats).some((one, index) => one !== floats[index]);
  const isFigure = ({ members }: Figure) =>
    members.every(({ shape }) => shape.getAttribute("behindDoc") !== "1");
  return hasLeftLabel || figuresIn(block, room).some((one) => isAstray(one, room) && isFigure(one));
}

/** What a group holds is measured within its frame. */
export function resizeDrawing(drawing: Element, across: number, down = across): void {
  if (across === 1 && down === 1) return;
  const [frame] = elementsIn(drawing, "xfrm");
  const factors = { cx: across, cy: down };
  for (const one of [...elementsIn(drawing, "extent"), childOf(frame ?? drawing, "ext")])
    for (const [side, factor] of Object.entries(factors)) {
      const value = Number(one?.getAttribute(side));
      if (value) one?.setAttribute(side, String(Math.round(value * factor)));
    }
  const old = [drawing, ...elementsIn(drawing, "*")].find((one) =>
    /width:/.test(one.getAttribute("style") ?? ""),
  );
  const style = old?.getAttribute("style") ?? "";
  old?.setAttribute(
    "style",
    style.replace(
      /(?<=(?:^|;)\s*)(width|height):([\d.]+)/g,
      (_, side, value) => `${side}:${Number(value) * (side === "width" ? across : down)}`,
    ),
  );
}

/** Such as a frame or a background, which goes on beyond both sides of the text. */
const isBehindText = ({ left, width }: Place, room: Room) => left < 0 && left + width > room.width;

/** What was as wide as the text is so again. Else it gets smaller where it has no room, or would leave none to the text beside it. */
function factorFor(figure: Figure, from: Room, to: Room): number {
  if (isBehindText(figure, from)) return to.width / from.width;
  const { members, width, height } = figure;
  const isBesideText = members.every(({ shape }) => !childOf(shape, "wrapTopAndBottom"));
  const share = isBesideText ? Math.min(1, Math.max(MOST_BESIDE_TEXT, width / from.width)) : 1;
  const fitted = (share * to.width) / width;
  const isAsWide = width > AS_WIDE * from.width && from.width !== to.width;
  return Math.min(isAsWide ? fitted : Math.min(1, fitted), to.height / Math.min(height, from.height));
}

/** As far from the nearer side of the text as it was. */
function startFor({ left, width }: Place, fitted: number, from: Room, to: Room): number {
  const right = from.width - left - width;
  const rest = to.width - fitted;
  if (Math.abs(left - right) < NEARLY * from.width) return (rest + left - right) / 2;
  const start = Math.abs(left) < Math.abs(right) ? left : rest - right;
  const isOutside = start + fitted > to.width + sparedBeside(to) || (left >= 0 && start < 0);
  return isOutside ? Math.max(0, rest) : start;
}

function settle(figure: Figure, from: Room, to: Room): void {
  const factor = factorFor(figure, from, to);
  const start = startFor(figure, figure.width * factor, from, to);
  for (const one of figure.members) {
    const hasWords = hasOnlyWords(one.shape);
    // The letters of a label stay as large as they are.
    const own = hasWords && one.width < AS_WIDE * figure.width ? 1 : factor;
    const middle = start + (one.left + one.width / 2 - figure.left) * factor;
    one.moveTo(middle - (one.width * own) / 2, figure.top + (one.top - figure.top) * factor, to);
    resizeDrawing(one.shape, own, hasWords ? 1 / own : own);
  }
}

export const withoutColumns = (room: Room): Room => ({ ...room, width: room.across });

/** Answers what has its place and size now. */
export function settleFloats(blocks: readonly Element[], from: Room, to: Room): ReadonlySet<Element> {
  // Not every page names its size.
  if (!(from.width > 0 && to.width > 0)) return new Set();
  const figures = blocks.flatMap((block) => figuresIn(block, from));
  // Where columns were changed by hand, what left them tells how wide the text was.
  const ends = figures.filter((one) => isAstray(one, from)).map((one) => one.left + one.width);
  const written = { ...from, width: Math.max(from.width, ...ends) };
  for (const figure of figures)
    if (isOverColumns(figure, from) || isBehindText(figure, from))
      settle(figure, withoutColumns(from), withoutColumns(to));
    else settle(figure, written, to);
  return new Set(figures.flatMap(({ members }) => members.map(({ shape }) => shape)));
}
