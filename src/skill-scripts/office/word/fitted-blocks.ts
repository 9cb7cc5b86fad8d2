/* What stood on pages of one size, on pages of another: letters stay, and what is measured across the page fits. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import { bodyOf, childOf, childrenOf, MAIN, valOf } from "./blocks.ts";
import { sizeOf, UNITS_PER_TWIP } from "./exchanged-pictures.ts";
import { AS_WIDE, hasAstray, type Room, resizeDrawing, settleFloats, withoutColumns } from "./floats.ts";
import { mainSection, sectionIn } from "./kept-sections.ts";
import { picturesIn } from "./pictures.ts";

/** Between columns that name none. */
const USUAL_GAP = 720;
/** On a page that names no size. */
const USUAL_WIDTH = 9026;
/** Of the text's width. What begins further in was set to a place on the page, such as a signature. */
const FAR_IN = 1 / 3;

const numberIn = (one: Element | undefined, name: string) => Number(one?.getAttribute(name));

const gapOf = (columns: Element | undefined) => Number(columns?.getAttribute("w:space") ?? USUAL_GAP);

/** Nobody knows in which column a block will stand, so that of uneven ones the widest counts. */
function widthOfColumn(columns: Element | undefined, across: number): number {
  const uneven = /^(?:0|false|off)$/.test(columns?.getAttribute("w:equalWidth") ?? "")
    ? childrenOf(columns as Element).map((one) => [numberIn(one, "w:w"), numberIn(one, "w:space")] as const)
    : [];
  const all = uneven.reduce((sum, [width, gap]) => sum + width + gap, 0);
  // A share, since they are made to fit later.
  if (all) return (across * Math.max(...uneven.map(([width]) => width))) / all;
  const count = numberIn(columns, "w:num") || 1;
  return (across - (count - 1) * gapOf(columns)) / count;
}

const marginOf = (section: Element, name: string) =>
  Math.abs(numberIn(childOf(section, "pgMar"), `w:${name}`)) || 0;

function roomOn(section: Element): Room {
  const size = childOf(section, "pgSz");
  const without = (side: string, ...names: string[]) =>
    names.reduce((rest, name) => rest - marginOf(section, name), numberIn(size, side));
  const across = without("w:w", "left", "right", "gutter");
  const columns = childOf(section, "cols");
  return {
    width: widthOfColumn(columns, across),
    across,
    height: without("w:h", "top", "bottom"),
    gap: gapOf(columns),
    left: marginOf(section, "left"),
    right: marginOf(section, "right"),
    top: marginOf(section, "top"),
  };
}

/** How much of the text's width its widest column has. */
export function shareOfColumn(section: Element): number {
  const { width, across } = roomOn(section);
  return width / across || 1;
}

/** On the page where a block of the text stands. */
export function roomAt(block: Element): Room {
  const blocks = childrenOf(block.parentNode as Element);
  const end = blocks.slice(blocks.indexOf(block)).find(sectionIn);
  return roomOn((end && sectionIn(end)) ?? block);
}

/** Of the column in which a block of the text stands, in twips. */
export const widthAt = (block: Element): number => roomAt(block).width || USUAL_WIDTH;

const scale = (one: Element, name: string, factor: number) => {
  const value = Number(one.getAttribute(name));
  if (value) one.setAttribute(name, String(Math.round(value * factor)));
};

const widthOfTable = (table: Element): number =>
  childrenOf(childOf(table, "tblGrid") ?? table)
    .filter(({ localName }) => localName === "gridCol")
    .reduce((sum, column) => sum + numberIn(column, "w:w"), 0);

/** It may lie over several columns. */
const isFloating = (table: Element) => childOf(childOf(table, "tblPr"), "tblpPr") !== undefined;

/** Whether it goes on beyond the edge of the paper, or over the next column. */
export function isCutOff(block: Element, section: Element): boolean {
  const room = roomOn(section);
  const { width, across } = room;
  const settings = childOf(block, "tblPr");
  const own = isFloating(block) ? across : width;
  const gap = own < across ? gapOf(childOf(section, "cols")) : Number.POSITIVE_INFINITY;
  const isOver = (end: number, side = "right") => end - own > Math.min(gap, marginOf(section, side));
  if (!settings)
    return (
      elementsIn(block, "inline").some((one) => isOver(sizeOf(one).width / UNITS_PER_TWIP)) ||
      hasAstray(block, room)
    );
  // It follows the paper by itself.
  if (childOf(settings, "tblW")?.getAttribute("w:type") === "pct") return false;
  const ofTable = widthOfTable(block);
  // It reaches as far on both sides.
  if (valOf(childOf(settings, "jc")) === "center") return isOver((own + ofTable) / 2);
  const indent = numberIn(childOf(settings, "tblInd"), "w:w") || 0;
  return isOver(indent + ofTable, childOf(settings, "bidiVisual") ? "left" : "right");
}

/** The outermost one. */
function tableAround(one: Element): Element | null {
  const table = nearest(one, ["tbl"]);
  return table && (tableAround(table) ?? table);
}

/** What was as wide as the text goes on being so. What is narrower stays as it is where there is room. */
function fitBlocks(
  blocks: readonly Element[],
  from: Room,
  to: Room,
  /** What has its place and size already. */
  settled: ReadonlySet<Element>,
): void {
  const across = to.width / from.width;
  if (!(across > 0 && Number.isFinite(across))) return;
  const factorOf = (width: number, floats: boolean) => {
    const side = floats && AS_WIDE * width > from.width ? "across" : "width";
    const factor = to[side] / (width || to[side]);
    return width > AS_WIDE * from[side] ? factor : Math.min(1, factor);
  };
  const all = (name: string) =>
    blocks.flatMap((block) => [...(block.localName === name ? [block] : []), ...elementsIn(block, name)]);
  const ofTables = new Map<Element | null, number>();
  for (const table of all("tbl").filter((one) => !nearest(one, ["tbl"]))) {
    const factor = factorOf(widthOfTable(table), isFloating(table));
    ofTables.set(table, factor);
    for (const one of ["gridCol", "tblW", "tblInd", "tcW"].flatMap((name) => elementsIn(table, name)))
      if (!/pct|auto/.test(one.getAttribute("w:type") ?? "")) scale(one, "w:w", factor);
  }
  for (const picture of blocks.flatMap(picturesIn)) {
    if (childrenOf(picture).some((one) => settled.has(one))) continue;
    const { width, height } = sizeOf(picture);
    const ofTable = ofTables.get(tableAround(picture));
    const factor = ofTable
      ? Math.min(1, ofTable)
      : factorOf(width / UNITS_PER_TWIP, elementsIn(picture, "anchor").length > 0);
    resizeDrawing(picture, Math.min(factor, to.height / (height / UNITS_PER_TWIP || 1)));
  }
  for (const place of all("positionH").flatMap((one) => childOf(one, "posOffset") ?? [])) {
    if (settled.has(place.parentNode?.parentNode as Element)) continue;
    const factor = ofTables.get(tableAround(place)) ?? across;
    place.textContent = String(Math.round(Number(place.textContent) * factor));
  }
  for (const tab of all("tab"))
    if (!/left|start|num/.test(valOf(tab)) || numberIn(tab, "w:pos") > to.width) scale(tab, "w:pos", across);
  for (const indent of all("ind"))
    for (const name of ["left", "start", "right", "end", "firstLine"])
      if (numberIn(indent, `w:${name}`) > FAR_IN * from.width) scale(indent, `w:${name}`, across);
  for (const column of all("col"))
    for (const name of ["w:w", "w:space"]) scale(column, name, to.across / from.across);
}

/** What stands on every page, and where its styles set tab stops. */
const AROUND = /^word\/(?:styles|header\d*|footer\d*)\.xml$/;

/** Its answer makes fit what stands on the pages after they got another size, and else only what is cut off there. */
export async function watchRoom(file: OfficePackage): Promise<() => void> {
  const body = bodyOf(await file.part(MAIN));
  const parts = await Promise.all(file.names(AROUND).map((name) => file.part(name)));
  const around = parts.flatMap(({ documentElement }) => documentElement ?? []);
  const main = mainSection(body);
  const stretches: { section: Element; before: Room; blocks: Element[] }[] = [];
  let blocks: Element[] = [];
  for (const block of childrenOf(body)) {
    blocks.push(block);
    const section = sectionIn(block);
    if (!section) continue;
    stretches.push({ section, before: roomOn(section), blocks });
    blocks = [];
  }
  return () => {
    for (const { section, before, blocks } of stretches) {
      const room = roomOn(section);
      const isSame = room.width === before.width;
      const settled = settleFloats(blocks, before, room);
      fitBlocks(isSame ? blocks.filter((block) => isCutOff(block, section)) : blocks, before, room, settled);
      if (section !== main || isSame) continue;
      const [old, whole] = [withoutColumns(before), withoutColumns(room)];
      fitBlocks(around, old, whole, settleFloats(around, old, whole));
    }
  };
}
