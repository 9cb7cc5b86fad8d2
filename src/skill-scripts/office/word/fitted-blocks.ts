/* What stood on pages of one size, on pages of another: letters and margins stay, and what is measured across the page fits. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest } from "../templates/paragraphs.ts";
import { bodyOf, childOf, childrenOf, MAIN, valOf } from "./blocks.ts";
import { sizeOf } from "./exchanged-pictures.ts";
import { mainSection, sectionIn } from "./kept-sections.ts";
import { picturesIn } from "./pictures.ts";

/** For the text of a page, in twips. */
interface Room {
  readonly width: number;
  readonly height: number;
}

/** Of a drawing. */
export const UNITS_PER_TWIP = 635;
/** Programs leave a table a little narrower than the text that it stands below. */
const AS_WIDE = 0.97;
/** Of the text's width. What begins further in was set to a place on the page, such as a signature. */
const FAR_IN = 1 / 3;

const numberIn = (one: Element | undefined, name: string) => Number(one?.getAttribute(name));

function roomOn(section: Element): Room {
  const [size, margins] = [childOf(section, "pgSz"), childOf(section, "pgMar")];
  const side = (name: string) => Math.abs(numberIn(margins, `w:${name}`)) || 0;
  return {
    width: numberIn(size, "w:w") - side("left") - side("right") - side("gutter"),
    height: numberIn(size, "w:h") - side("top") - side("bottom"),
  };
}

const scale = (one: Element, name: string, factor: number) => {
  const value = Number(one.getAttribute(name));
  if (value) one.setAttribute(name, String(Math.round(value * factor)));
};

export const widthOfTable = (table: Element): number =>
  childrenOf(childOf(table, "tblGrid") ?? table)
    .filter(({ localName }) => localName === "gridCol")
    .reduce((sum, column) => sum + numberIn(column, "w:w"), 0);

/** The outermost one. */
function tableAround(one: Element): Element | null {
  const table = nearest(one, ["tbl"]);
  return table && (tableAround(table) ?? table);
}

function resizePicture(picture: Element, factor: number): void {
  if (factor === 1) return;
  // What a group holds is measured within its frame.
  const [frame] = elementsIn(picture, "xfrm");
  for (const one of [...elementsIn(picture, "extent"), childOf(frame, "ext")])
    if (one) for (const side of ["cx", "cy"]) scale(one, side, factor);
  const old = elementsIn(picture, "*").find((one) => /width:/.test(one.getAttribute("style") ?? ""));
  const style = old?.getAttribute("style") ?? "";
  old?.setAttribute(
    "style",
    style.replace(/(?<=(?:^|;)\s*(?:width|height):)[\d.]+/g, (side) => String(Number(side) * factor)),
  );
}

/** What was as wide as the text goes on being so. What is narrower stays as it is where there is room. */
function fitBlocks(blocks: readonly Element[], from: Room, to: Room): void {
  const across = to.width / from.width;
  if (!(across > 0 && Number.isFinite(across))) return;
  const factorOf = (width: number) => {
    const factor = to.width / (width || to.width);
    return width > AS_WIDE * from.width ? factor : Math.min(1, factor);
  };
  const all = (name: string) =>
    blocks.flatMap((block) => [...(block.localName === name ? [block] : []), ...elementsIn(block, name)]);
  const ofTables = new Map<Element | null, number>();
  for (const table of all("tbl").filter((one) => !nearest(one, ["tbl"]))) {
    const factor = factorOf(widthOfTable(table));
    ofTables.set(table, factor);
    for (const one of ["gridCol", "tblW", "tblInd", "tcW"].flatMap((name) => elementsIn(table, name)))
      if (!/pct|auto/.test(one.getAttribute("w:type") ?? "")) scale(one, "w:w", factor);
  }
  for (const picture of blocks.flatMap(picturesIn)) {
    const { width, height } = sizeOf(picture);
    const ofTable = ofTables.get(tableAround(picture));
    const factor = ofTable ? Math.min(1, ofTable) : factorOf(width / UNITS_PER_TWIP);
    resizePicture(picture, Math.min(factor, to.height / (height / UNITS_PER_TWIP || 1)));
  }
  for (const place of all("positionH").flatMap((one) => childOf(one, "posOffset") ?? []))
    place.textContent = String(Math.round(Number(place.textContent) * across));
  for (const tab of all("tab"))
    if (!/left|start|num/.test(valOf(tab)) || numberIn(tab, "w:pos") > to.width) scale(tab, "w:pos", across);
  for (const indent of all("ind"))
    for (const name of ["left", "start", "right", "end", "firstLine"])
      if (numberIn(indent, `w:${name}`) > FAR_IN * from.width) scale(indent, `w:${name}`, across);
  for (const column of all("col")) for (const name of ["w:w", "w:space"]) scale(column, name, across);
}

/** What stands on every page, and where its styles set tab stops. */
const AROUND = /^word\/(?:styles|header\d*|footer\d*)\.xml$/;

/** To be called before pages get another size. Its answer after that makes fit what stands on them. */
export async function watchRoom(file: OfficePackage): Promise<() => void> {
  const body = bodyOf(await file.part(MAIN));
  const main = mainSection(body);
  const around = await Promise.all(file.names(AROUND).map((name) => file.part(name)));
  const stretches: { section: Element; before: Room; blocks: Element[] }[] = [];
  let blocks: Element[] = [];
  for (const block of childrenOf(body)) {
    blocks.push(block);
    const section = sectionIn(block);
    if (!section) continue;
    if (section === main) blocks.push(...around.flatMap(({ documentElement }) => documentElement ?? []));
    stretches.push({ section, before: roomOn(section), blocks });
    blocks = [];
  }
  return () => {
    for (const stretch of stretches) {
      const room = roomOn(stretch.section);
      if (room.width !== stretch.before.width) fitBlocks(stretch.blocks, stretch.before, room);
    }
  };
}
