/* The paragraphs of a new text stand as far apart as a reader sees those of the old one do, however that was made. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { hasOtherThanText, linesOfParagraph } from "../templates/paragraphs.ts";
import { basesIn, bodyOf, childOf, childrenOf, isListed, MAIN, styleOf, textOf, valOf } from "./blocks.ts";
import { beside, captionLineOf } from "./captions.ts";
import { spacingOf } from "./dressed-paragraphs.ts";
import { unitFinder } from "./figure-units.ts";
import { isImprint } from "./imprint.ts";
import { hasBreak, sectionIn } from "./kept-sections.ts";
import { labelOf, letterIn, rightSideIn } from "./look-of-text.ts";
import { TABLE_GAP_POINTS, twips } from "./styles.ts";

/** Lines of an address stand together also where paragraphs don't. */
const SENTENCE = /[.!?。！？؟]["”’»)）]?\s*$/;
/** A name that is not on the right stands below words such as "Yours sincerely", unless it is in their paragraph. */
const ENDING = /^[^\d:：\n]+$/;
/** What Word takes for a space that it sets by itself. */
const AUTOMATIC_SPACE = 280;
/** Of a line, to its letters. */
const HEIGHT_SHARE = 1.2;
/** In half points, where nothing says more. */
const USUAL_SIZE = 20;

/** Marks of places, of comments and of what Word has checked may stand between two paragraphs. */
const NO_BLOCK = /^(?:bookmark|comment|perm|proof)/;

type Side = "before" | "after";

/** All in twentieths of a point. */
interface Measures {
  readonly spaceOf: (block: Element, side: Side) => number;
  /** Of empty lines, which some type within a paragraph. Null where something else stands between the two. */
  readonly linesBetween: (upper: Element, lower: Element) => number | null;
  readonly isSetIn: (paragraph: Element) => boolean;
}

function measuresIn(styles: Document): Measures {
  const basesOf = basesIn(styles);
  const defaults = ["pPrDefault", "rPrDefault"].flatMap((name) => elementsIn(styles, name));
  const formatsOf = (paragraph: Element) => [paragraph, ...basesOf(styleOf(paragraph)), ...defaults];
  const settingOf = (paragraph: Element, [element, name]: readonly [string, string]): string =>
    formatsOf(paragraph)
      .map((one) => childOf(childOf(one, "pPr"), element)?.getAttribute(`w:${name}`))
      .find(Boolean) ?? "";
  const heightOf = (line: Element): number => {
    const ofMark = childOf(line, "pPr") ?? line;
    const sizes = [ofMark, ...formatsOf(line)].map((one) => valOf(childOf(childOf(one, "rPr"), "sz")));
    const letters = (Number(sizes.find(Boolean)) || USUAL_SIZE) * 10 * HEIGHT_SHARE;
    const spacing = Number(settingOf(line, ["spacing", "line"])) || 240;
    const rule = settingOf(line, ["spacing", "lineRule"]);
    if (rule === "exact") return spacing;
    return rule === "atLeast" ? Math.max(spacing, letters) : (letters * spacing) / 240;
  };
  const spaceOf: Measures["spaceOf"] = (block, side) => {
    // A table has none.
    if (block.localName !== "p") return 0;
    const isAutomatic = /^(?:1|true|on)$/.test(settingOf(block, ["spacing", `${side}Autospacing`]));
    return isAutomatic ? AUTOMATIC_SPACE : Number(settingOf(block, ["spacing", side])) || 0;
  };
  const breaksIn = (paragraph: Element, place: RegExp) =>
    (place.exec(linesOfParagraph(paragraph))?.[0].split("\n").length ?? 1) - 1;
  return {
    spaceOf,
    linesBetween: (upper, lower) => {
      if (hasBreak(lower) || sectionIn(upper)) return null;
      let height = breaksIn(upper, /\s*$/) * heightOf(upper) + breaksIn(lower, /^\s*/) * heightOf(lower);
      for (let next = upper.nextSibling; next !== lower; next = next.nextSibling) {
        if (!next) return null;
        if (next.nodeType !== 1 || NO_BLOCK.test(next.localName ?? "")) continue;
        const line = next as Element;
        const isEmpty = line.localName === "p" && !textOf(line).trim() && !hasOtherThanText(line);
        if (!isEmpty || hasBreak(line) || sectionIn(line)) return null;
        height += heightOf(line) + spaceOf(line, "before") + spaceOf(line, "after");
      }
      return height;
    },
    isSetIn: (paragraph) =>
      ["firstLine", "firstLineChars"].some((name) => Number(settingOf(paragraph, ["ind", name])) > 0),
  };
}

function setSpace(paragraph: Element, side: Side, space: number): void {
  const settings =
    childOf(paragraph, "pPr") ?? paragraph.insertBefore(elementLike(paragraph, "pPr"), paragraph.firstChild);
  spacingOf(settings as Element).setAttribute(`w:${side}`, String(Math.round(space)));
}

interface Gap {
  readonly upper: Element;
  readonly lower: Element;
  readonly height: number;
}

/** The smaller of two that are equally common. */
function commonest(gaps: readonly Gap[]): number | undefined {
  const counts = new Map<number, number>();
  for (const { height } of gaps) counts.set(height, (counts.get(height) ?? 0) + 1);
  return [...counts].sort(([one, count], [other, times]) => times - count || one - other)[0]?.[0];
}

const lettersOf = (line: Element) => textOf(line).replace(/\P{L}/gu, "");

interface Text {
  readonly old: readonly Element[];
  /** In points, for paragraphs that would else run together: an old letter without any space is no model. */
  readonly usual: number;
  /** Whether the old text stays around the new one, which then runs together as that does. */
  readonly isAdded: boolean;
  /** The lines of one paragraph, such as an address, where each has its own. */
  readonly together: ReadonlySet<Element>;
  readonly isPlainText: (copy: Element) => boolean;
  readonly isHeading: (copy: Element) => boolean;
}

/** To be called before they wear the look of the old text. */
export const linesTogether = (copies: readonly Element[]): ReadonlySet<Element> =>
  new Set(copies.filter((copy) => childOf(childOf(copy, "pPr"), "spacing")?.getAttribute("w:after") === "0"));

export async function setApart(
  copies: readonly Element[],
  form: OfficePackage,
  { old, usual, isAdded, together, isPlainText, isHeading }: Text,
): Promise<void> {
  const { spaceOf, linesBetween, isSetIn } = measuresIn(await form.part("word/styles.xml"));
  const gapBetween = (upper: Element, lower: Element | undefined): Gap[] => {
    if (upper.localName !== "p" || !lower || (isListed(upper) && isListed(lower))) return [];
    const lines = linesBetween(upper, lower);
    const space = Math.max(spaceOf(upper, "after"), spaceOf(lower, "before"));
    return lines === null ? [] : [{ upper, lower, height: Math.round(lines + space) }];
  };
  const gapsIn = (lines: readonly Element[]) =>
    lines.flatMap((line, index) => gapBetween(line, lines[index + 1]));
  const lines = old.filter((block) => textOf(block).trim());
  const gaps = gapsIn(lines);
  const isText = (line: Element) => line.localName === "p" && SENTENCE.test(textOf(line));
  const standsRight = await rightSideIn(form);
  const isAboveRight = ({ upper, lower }: Gap) =>
    lower.localName === "p" && standsRight(lower) && !standsRight(upper);
  /** The gap above a name on the right, and the one above another. */
  const signaturesIn = (blocks: readonly Element[]) => {
    const letter = letterIn(blocks).filter((block) => textOf(block).trim());
    // Who gets a copy stands below the signature.
    const last = letter.findLastIndex((line) => isText(line) && !isImprint(textOf(line).trim()));
    const below = gapsIn(letter.slice(Math.max(0, last)));
    const other = below.find(
      ({ upper }) => upper === letter[last + 1] && ENDING.test(linesOfParagraph(upper)),
    );
    // A last sentence may also stand below the name, and a date on the right above the first.
    return [below.find(isAboveRight) ?? (other ? undefined : gapsIn(letter).findLast(isAboveRight)), other];
  };
  const signed = signaturesIn(old);
  const side = signed.findIndex(Boolean);
  const lastOfLetter = signaturesIn(copies)[side]?.upper;
  // Below a title or a heading, a text may begin further down.
  const ofText = gaps.filter(({ upper, lower }) => upper !== lines[0] && !isHeading(upper) && isText(lower));
  const most = commonest(ofText);
  // What keeps a line apart from a table or a list says nothing of the next paragraph.
  const isBelowOther = (line: Element) => {
    const above = beside(line, "previousSibling");
    return above !== null && (above.localName === "tbl" || isListed(above));
  };
  const hasOwnLook = (line: Element) =>
    isSetIn(line) || spaceOf(line, "after") > 0 || (spaceOf(line, "before") > 0 && !isBelowOther(line));

  /** Null for one that is wide enough. */
  const heightFor = ({ upper, lower, height }: Gap): number | null => {
    const atLeast = (wanted: number) => (wanted > height ? wanted : null);
    // A seal or a name by hand needs that room, whatever the text ends with.
    const room = signed[side]?.height;
    if (room && upper === lastOfLetter) return atLeast(room);
    const same = gaps.find((one) => lettersOf(upper) && lettersOf(one.upper) === lettersOf(upper));
    const isModel = most !== undefined && (most > 0 || !usual || isAdded);
    if (same && (same.height || (isModel && lettersOf(same.lower) === lettersOf(lower))))
      return atLeast(same.height);
    // What is enclosed stands apart from the text, whatever that ends with.
    const label = isHeading(upper) ? undefined : labelOf(lower);
    const alike = gaps.find((one) => label && one.upper !== lines[0] && labelOf(one.lower) === label);
    if (alike?.height) return atLeast(alike.height);
    if (!isModel) return atLeast(hasOwnLook(upper) ? 0 : twips(usual));
    const isAlike = (line: Element) => spaceOf(line, "after") === spaceOf(upper, "after");
    // A short text leaves the new one in the usual style, which it may not have used itself.
    if (isPlainText(upper) && !lines.some(isAlike)) return most;
    if (!most) return null;
    const apart = gaps.filter((one) => one.height && isAlike(one.upper));
    const wanted = commonest(apart.filter((one) => ofText.includes(one))) ?? commonest(apart);
    return atLeast(wanted ?? (hasOwnLook(upper) ? 0 : most));
  };
  for (const [index, copy] of copies.entries())
    for (const gap of gapBetween(copy, copies[index + 1])) {
      const isCaption = gap.lower.localName === "tbl" && captionLineOf(copy).length > 0;
      const isSet = together.has(copy) || isCaption || (isHeading(copy) && hasOwnLook(copy));
      const wanted = isSet ? null : heightFor(gap);
      if (wanted === null) continue;
      const space = Math.max(0, wanted - (linesBetween(copy, gap.lower) ?? 0));
      setSpace(copy, "after", space);
    }
}

/** A caption below a table that is not its own stands nearer to its own. */
export async function partFromTableAbove(captions: readonly Element[], form: OfficePackage): Promise<void> {
  const tableAbove = (line: Element) => {
    const above = line.localName === "p" && beside(line, "previousSibling");
    return above && above.localName === "tbl" ? above : null;
  };
  const below = captions.filter(tableAbove);
  if (!below.length) return;
  const thingsOf = unitFinder(childrenOf(bodyOf(await form.part(MAIN))));
  const { spaceOf } = measuresIn(await form.part("word/styles.xml"));
  for (const caption of below) {
    const [above, after] = [spaceOf(caption, "before"), spaceOf(caption, "after")];
    if (thingsOf(caption).some((one) => one === tableAbove(caption)) || (above && above >= after)) continue;
    setSpace(caption, "before", Math.max(twips(TABLE_GAP_POINTS), 2 * after));
  }
}
