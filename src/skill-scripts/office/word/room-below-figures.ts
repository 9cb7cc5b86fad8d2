/*
 * Figures that float beside their texts often stand one below the other. Where the text between two of them gets shorter, or the upper
 * one higher, the lower one would cover it. So its text begins below the upper one then: Word and LibreOffice know where that ends.
 */
import type { Element } from "@xmldom/xmldom";
import { hasChinese, textWidth } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { letterOf } from "../templates/models-of-lines.ts";
import { formatsFor, stylesIn } from "../templates/new-paragraphs.ts";
import { isOn } from "../templates/paragraphs.ts";
import { markEnd, markLike, type Tracking } from "../templates/tracked-changes.ts";
import { childOf, childrenOf, MAIN } from "./blocks.ts";
import { isEmptyLine } from "./captions.ts";
import { sizesIn } from "./dressed-paragraphs.ts";
import { sizeOf, UNITS_PER_TWIP } from "./exchanged-pictures.ts";
import { roomAt, widthAt } from "./fitted-blocks.ts";
import { type Figure, figuresIn, runsTextRound } from "./floats.ts";
import { sectionIn } from "./kept-sections.ts";
import { framesIn, hasText, textOf } from "./pictures.ts";

const TWIPS_PER_POINT = 20;
/** How high a line is, as a share of its letters' size. */
const [CHINESE_LINE, OTHER_LINE] = [1.3, 1.15];
/** Of a Latin letter, as a share of its size. Chinese ones are twice as wide. */
const LETTER = 0.45;
/** In twips. Where a paper's figures share some of their margins, new ones may do so too. */
const MOST_SHARED = 180;
/** In twips. Hardly a line is lower. */
const LEAST_LINE = 240;

/** In twips, about as programs draw it, and rather less. */
async function heightsIn(file: OfficePackage): Promise<(block: Element, width: number) => number> {
  const styles = await stylesIn(file);
  const letterSizeOf = styles ? await sizesIn(file) : () => 10;
  const [grid] = elementsIn(await file.part(MAIN), "docGrid");
  const pitch = /^lines/.test(grid?.getAttribute("w:type") ?? "") ? grid?.getAttribute("w:linePitch") : 0;
  const heightOf = (paragraph: Element, width: number): number => {
    if (isGone(paragraph)) return 0;
    const formats = formatsFor(paragraph, styles);
    const spacingOf = (name: string) =>
      formats.map((one) => childOf(one, "spacing")?.getAttribute(`w:${name}`)).find(Boolean);
    const [text, size] = [textOf(paragraph), letterSizeOf(paragraph) * TWIPS_PER_POINT];
    const own = size * (hasChinese(text) || !text ? CHINESE_LINE : OTHER_LINE);
    const [line, rule = "auto"] = [Number(spacingOf("line") ?? 240), spacingOf("lineRule")];
    const single = Math.max(own, Number(pitch) || 0, rule === "atLeast" ? line : 0);
    const height = rule === "exact" ? line : rule === "auto" ? (single * line) / 240 : single;
    const hasFraction = elementsIn(paragraph, "oMath").some((one) => elementsIn(one, "f").length);
    const ends = elementsIn(paragraph, "br").length;
    const lines = Math.max(ends + 1, Math.ceil((textWidth(text) * LETTER * size) / width));
    const pictures = elementsIn(paragraph, "inline").map((one) => sizeOf(one).height / UNITS_PER_TWIP);
    return (
      Math.max((lines + (hasFraction ? 1 : 0)) * height, ...pictures) + (Number(spacingOf("after")) || 0)
    );
  };
  return (block, width) => {
    const rows = elementsIn(block, "tr").map((row) => elementsIn(row, "p").slice(0, 1));
    const lines = block.localName === "p" ? [block] : rows.length ? rows.flat() : elementsIn(block, "p");
    return lines.reduce((sum, one) => sum + heightOf(one, width), 0);
  };
}

/** Whether a tracked change takes it out. */
function isGone(paragraph: Element): boolean {
  const end = childOf(childOf(paragraph, "pPr"), "rPr");
  return !hasText(paragraph) && ["del", "moveFrom"].some((name) => childOf(end, name));
}

/** Whether what comes next stands below all figures, or on another page. */
const isEnd = (block: Element): boolean =>
  sectionIn(block) !== undefined ||
  elementsIn(block, "br").some(
    (one) => /^(?:page|column)$/.test(one.getAttribute("w:type") ?? "") || isClear(one),
  );

const isClear = (mark: Element) => mark.getAttribute("w:clear") === "all";

interface Standing {
  readonly figure: Figure;
  readonly block: Element;
}

interface Pair {
  readonly upper: Standing;
  readonly lower: Standing;
  /** In twips, from the end of the one to the other. Below 0, they lie on each other. */
  readonly room: number;
}

const blocksBetween = ({ block: upper }: Standing, { block: lower }: Standing) => {
  const blocks = childrenOf(upper.parentNode as Element);
  return blocks.slice(blocks.indexOf(upper), blocks.indexOf(lower));
};

const isOver = (one: Figure, other: Figure) =>
  one.left < other.left + other.width && other.left < one.left + one.width;

const isBesideText = ({ members }: Figure) => members.some(({ shape }) => runsTextRound(shape));

/** Also where somebody has made room for a picture that lies over the text. */
const isFigure = (figure: Figure) =>
  isBesideText(figure) ||
  figure.members.some(
    ({ shape }) =>
      shape.getAttribute("behindDoc") !== "1" &&
      ["pic", "imagedata"].some((name) => elementsIn(shape, name).length),
  );

/** Each figure beside a text with the next one below it. */
async function pairsIn(file: OfficePackage): Promise<Pair[]> {
  if (!file.has(MAIN)) return [];
  const text = await file.part(MAIN);
  if (["anchor", "pict"].flatMap((name) => elementsIn(text, name)).length < 2) return [];
  const blocks = elementsIn(text, "body").flatMap(childrenOf);
  const standing = blocks
    .filter((block) => block.localName === "p" && framesIn(block).length && !isGone(block))
    .flatMap((block) => figuresIn(block, roomAt(block)).map((figure): Standing => ({ figure, block })))
    .filter(({ figure }) => isFigure(figure));
  if (standing.length < 2) return [];
  const heightOf = await heightsIn(file);
  return standing.flatMap((upper, index): Pair[] => {
    const { figure, block } = upper;
    const isBelow = (one: Standing) => one.block !== block && isOver(figure, one.figure);
    const lower = standing.slice(index + 1).find(isBelow);
    if (!lower) return [];
    const between = blocksBetween(upper, lower);
    const beginsPage = [...between.slice(1), lower.block].some((one) =>
      elementsIn(one, "pageBreakBefore").some(isOn),
    );
    if (beginsPage || between.some(isEnd)) return [];
    const width = Math.max(widthAt(block) - figure.width, figure.width);
    const height = between.reduce((sum, one) => sum + heightOf(one, width), 0);
    return [{ upper, lower, room: height + lower.figure.top - figure.top - figure.height }];
  });
}

const isSame = (one: Standing, other: Standing) =>
  one.figure.members.some(({ shape }) => other.figure.members.some((member) => member.shape === shape));

/** An empty line goes on below all figures. One that stands there is taken. */
function beginBelow({ upper, lower, room }: Pair, tracking: Tracking | null): void {
  const blocks = childrenOf(lower.block.parentNode as Element);
  const first = blocks.indexOf(upper.block) + 1;
  // A figure may hang in one of the answers, or in an empty line below its question.
  const isPart = (block: Element) => !hasText(block) || letterOf(textOf(block)) !== "";
  let start = blocks.indexOf(lower.block);
  while (start > first && isPart(blocks[start] as Element)) start -= 1;
  const above = blocks[start - 1] as Element;
  const isThere = start > first && isEmptyLine(above) && !isGone(above);
  const line = isThere ? above : elementLike(above, "p");
  if (!isThere) {
    above.parentNode?.insertBefore(line, above.nextSibling);
    if (tracking) markEnd(line, "ins", tracking);
  }
  const run = elementLike(line, "r");
  // No program knows where to go on below a picture that lies over the text.
  const count = isBesideText(upper.figure) ? 1 : Math.ceil(-room / LEAST_LINE) - (isThere ? 0 : 1);
  for (let index = 0; index < count; index += 1) {
    const end = run.appendChild(elementLike(line, "br")) as Element;
    if (isBesideText(upper.figure)) end.setAttributeNS(line.namespaceURI, `${line.prefix}:clear`, "all");
  }
  (tracking ? line.appendChild(markLike(line, "ins", tracking)) : line).appendChild(run);
}

/** To be called before a change of the `file`. Its answer after that keeps figures off each other that didn't lie so before. */
export async function watchRoomBelowFigures(
  file: OfficePackage,
): Promise<(tracking?: Tracking | null) => Promise<void>> {
  const before = await pairsIn(file);
  const shared = Math.max(-MOST_SHARED, Math.min(0, ...before.map(({ room }) => room)));
  return async (tracking = null) => {
    for (const pair of await pairsIn(file)) {
      const old = before.find(({ upper, lower }) => isSame(upper, pair.upper) && isSame(lower, pair.lower));
      // A seal may lie on a signature. Places are rounded when they are written anew.
      const isAsBefore = old && (old.room < -MOST_SHARED || pair.room > old.room - 1);
      // That of another figure above may be enough.
      const isSettled = blocksBetween(pair.upper, pair.lower).some(isEnd);
      if (pair.room < shared - 1 && !isAsBefore && !isSettled) beginBelow(pair, tracking);
    }
  };
}
