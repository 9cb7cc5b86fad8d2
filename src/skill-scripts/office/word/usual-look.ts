/*
 * Courts and universities name the size of a text and the height of its lines. What most of a finished document has changes then,
 * and what was set apart keeps its own, such as headings and notes.
 */
import type { Element } from "@xmldom/xmldom";
import { hasReversedLetter } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { nearest, textOfParagraph } from "../templates/paragraphs.ts";
import { basesIn, childOf, MAIN, piecesOf, shortened, styleOf, usualStyle, valOf } from "./blocks.ts";
import { settingsFor } from "./faces.ts";
import { spaceLines } from "./look-of-text.ts";

const STYLES = "word/styles.xml";
const WITH_SIZES = /^word\/(?:document|footnotes|endnotes|styles|numbering)\.xml$/;
const WITH_TEXT = /^word\/(?:document|footnotes|endnotes)\.xml$/;
const WITH_LINES = /^word\/(?:document|footnotes|endnotes|header\d*|footer\d*)\.xml$/;
const APART = ["tbl", "txbxContent"];
/** Of a text for which a file names none, in half points. */
const UNNAMED = "20";

const isApart = (one: Element) => nearest(one, APART) !== null;

/** What most letters have. */
function usual(pieces: readonly Element[], look: (piece: Element) => string): string {
  const letters = new Map<string, number>();
  for (const piece of pieces) {
    const value = look(piece);
    letters.set(value, (letters.get(value) ?? 0) + (piece.textContent?.trim().length ?? 0));
  }
  return [...letters].reduce((most, one) => (one[1] > most[1] ? one : most), ["", 0])[0];
}

async function measuresIn(file: OfficePackage) {
  const styles = await file.part(STYLES);
  const [settingsOf, basesOf] = [settingsFor(styles), basesIn(styles)];
  const defaults = elementsIn(styles, "pPrDefault");
  const body = piecesOf((await file.part(MAIN)).documentElement as Element);
  const running = body.filter((piece) => !isApart(piece));
  const spacingIn = (one: Element | undefined) => childOf(childOf(one, "pPr"), "spacing");
  /** Of a paragraph's lines, as a share of their letters' height or of 12 points, and the paragraph, style or default that has it. */
  const spacingOf = (paragraph: Element) => {
    const ofTable = valOf(childOf(childOf(nearest(paragraph, ["tbl"]) ?? undefined, "tblPr"), "tblStyle"));
    const owner = [
      ...[paragraph, ...basesOf(styleOf(paragraph)), ...(ofTable ? basesOf(ofTable) : [])],
      ...defaults,
    ].find((one) => spacingIn(one)?.getAttribute("w:line"));
    const spacing = spacingIn(owner);
    const height = Number(spacing?.getAttribute("w:line") ?? 240) / 240;
    return { owner, height, rule: spacing?.getAttribute("w:lineRule") || "auto" };
  };
  return {
    pieces: running.length ? running : body,
    settingsOf,
    /** In points. Word draws Arabic by a size of its own. */
    sizeOf(piece: Element): string {
      const name = hasReversedLetter(piece.textContent ?? "") ? "szCs" : "sz";
      return String(Number(settingsOf(piece).get(name) ?? UNNAMED) / 2);
    },
    spacingOf,
    /** Such as 1.5, or "18 pt". */
    linesOf(paragraph: Element): string {
      const { height, rule } = spacingOf(paragraph);
      return rule === "auto" ? String(Math.round(100 * height) / 100) : `${Math.round(120 * height) / 10} pt`;
    },
  };
}

const lineOf = (piece: Element) => nearest(piece, ["p"]) as Element;

/** By the names that the head of a text has for them. */
export async function usualLook(file: OfficePackage): Promise<Readonly<Record<string, string>>> {
  const { pieces, sizeOf, linesOf, settingsOf } = await measuresIn(file);
  return {
    size: usual(pieces, sizeOf),
    lineSpacing: usual(pieces, (piece) => linesOf(lineOf(piece))),
    font: usual(pieces, (piece) => settingsOf(piece).get("ascii") ?? ""),
    cjkFont: usual(pieces, (piece) => settingsOf(piece).get("eastAsia") ?? ""),
  };
}

/** What lies between the old size and the new one gets that too: no heading is to be smaller than its text. */
async function setSize(file: OfficePackage, points: number): Promise<void> {
  const { pieces, settingsOf } = await measuresIn(file);
  const parts = await Promise.all(file.names(WITH_SIZES).map((name) => file.part(name)));
  const [normal, fresh] = [usualStyle(await file.part(STYLES)), Math.round(2 * points)];
  for (const name of ["sz", "szCs"]) {
    const own = pieces.map((piece) => settingsOf(piece).get(name));
    const old = Number(usual(pieces, (piece) => settingsOf(piece).get(name) ?? UNNAMED)) || fresh;
    const isBetween = (size: number) => Math.min(old, fresh) <= size && size <= Math.max(old, fresh);
    for (const one of parts.flatMap((part) => elementsIn(part, name)))
      if (isBetween(Number(valOf(one)))) one.setAttribute("w:val", String(fresh));
    if (!normal || !isBetween(Number(UNNAMED)) || !own.includes(undefined)) continue;
    const look = childOf(normal, "rPr") ?? (normal.appendChild(elementLike(normal, "rPr")) as Element);
    const size = look.appendChild(elementLike(normal, name)) as Element;
    size.setAttribute("w:val", String(fresh));
  }
}

/** Wherever most of the text has it from, so that new text gets it too. Tables, notes and what stands on every page keep theirs. */
async function setLineSpacing(file: OfficePackage, multiple: number): Promise<void> {
  const { pieces, spacingOf, linesOf } = await measuresIn(file);
  const [old, main] = [usual(pieces, (piece) => linesOf(lineOf(piece))), await file.part(MAIN)];
  const parts = await Promise.all(file.names(WITH_LINES).map((name) => file.part(name)));
  const alike = parts
    .flatMap((part) => elementsIn(part, "p"))
    .filter((one) => linesOf(one) === old)
    .map((line) => ({ line, ...spacingOf(line), isRunning: line.ownerDocument === main && !isApart(line) }));
  const owners = alike.flatMap(({ line, owner, isRunning }) => (isRunning ? (owner ?? line) : []));
  for (const one of new Set(owners)) spaceLines(one, multiple);
  for (const { line, height, rule, isRunning } of alike)
    if (!isRunning && linesOf(line) !== old) spaceLines(line, height, rule);
}

/** Each other value with the first words that have it. */
function others(pieces: readonly Element[], wanted: number, look: (piece: Element) => string) {
  const found = new Map<string, string>();
  for (const piece of pieces) {
    const value = look(piece);
    if (piece.textContent?.trim() && value !== String(wanted) && !found.has(value))
      found.set(value, shortened(textOfParagraph(lineOf(piece)).trim()));
  }
  return found.size ? Object.fromEntries(found) : undefined;
}

/** Answers what keeps another size or spacing, for the agent to see whether that is meant. */
export async function setUsualLook(
  file: OfficePackage,
  { size, lineSpacing }: { readonly size?: number | undefined; readonly lineSpacing?: number | undefined },
): Promise<object> {
  if (size) await setSize(file, size);
  if (lineSpacing) await setLineSpacing(file, lineSpacing);
  const { pieces, sizeOf, linesOf } = await measuresIn(file);
  const texts = await Promise.all(file.names(WITH_TEXT).map((name) => file.part(name)));
  const all = texts.flatMap((text) => elementsIn(text, "t"));
  const otherSizes = size && others(all, size, sizeOf);
  const otherLineSpacings = lineSpacing && others(pieces, lineSpacing, (piece) => linesOf(lineOf(piece)));
  return { ...(otherSizes && { otherSizes }), ...(otherLineSpacings && { otherLineSpacings }) };
}
