/*
 * What floats beside an old text belongs to that, as the figure of a question does, or to its page, as a logo, a school's name or a
 * sealing line does.
 */
import type { Element } from "@xmldom/xmldom";
import { textWidth } from "../look.ts";
import { elementLike } from "../office-package.ts";
import { isSentence } from "../templates/models-of-lines.ts";
import { childOf, childrenOf, nearest } from "../templates/paragraphs.ts";
import { kindOfNumber } from "./clause-rows.ts";
import { roomAt } from "./fitted-blocks.ts";
import { hasOnlyWords, placeBesideText } from "./floats.ts";
import { framesIn, hasText, linesIn, textOf } from "./pictures.ts";

export const floats = (frame: Element): boolean =>
  childOf(frame, "anchor") !== undefined ||
  childrenOf(frame).some((one) => /position:\s*absolute/.test(one.getAttribute("style") ?? ""));

/** With all that a text box holds. */
export function outerFrame(frame: Element): Element {
  const box = nearest(frame, ["txbxContent"]);
  const outer = box && nearest(box, ["drawing", "pict", "object"]);
  return outer ? outerFrame(outer) : frame;
}

const floatsIn = (block: Element): Element[] =>
  framesIn(block).filter((frame) => floats(frame) && outerFrame(frame) === frame);

type Owner = "text" | "page" | "unknown";

/** A frame goes on beyond both sides of the text. */
function ownerByPlace(frame: Element, block: Element, isOfQuestion: boolean): Owner {
  const room = roomAt(block);
  const place = placeBesideText(frame, room);
  if (!place) return "unknown";
  const [end, middle] = [place.left + place.width, place.left + place.width / 2];
  const isAround = place.left < 0 && end > room.across;
  if (isAround || middle < 0 || middle > room.across) return "page";
  // A school's name may be pinned to each page, and a figure beside its question.
  return !place.isPinned || (isOfQuestion && !hasOnlyWords(frame)) ? "text" : "unknown";
}

/** In letters. What is shorter may belong to an address, as "Ann Lee Ltd." does. */
const LONG_SENTENCE = 40;

/** What hangs above all lines that count on or tell something, in a title or an address, stands for the whole document. */
function ownersIn(blocks: readonly Element[], isCounted: (line: Element) => boolean) {
  const lines = blocks.flatMap((block) => (block.localName === "p" ? [block] : linesIn(block)));
  const kinds = lines.map((line) => kindOfNumber(textOf(line)));
  const kindOf = new Map(lines.map((line, index) => [line, kinds[index] ?? ""]));
  const isOneOfSeveral = (kind: string) => kinds.indexOf(kind) < kinds.lastIndexOf(kind);
  // A date may begin as a question does.
  const isNumbered = (line: Element) => {
    const kind = kindOf.get(line);
    return isCounted(line) || (Boolean(kind) && (isOneOfSeveral(kind ?? "") || isSentence(textOf(line))));
  };
  const isLong = (line: Element) => isSentence(textOf(line)) && textWidth(textOf(line)) > LONG_SENTENCE;
  const start = lines.findIndex((line) => isNumbered(line) || isLong(line));
  const opening = new Set(lines.slice(0, start < 0 ? undefined : start));
  const first = lines.find(hasText);
  return (frame: Element, block: Element): Owner => {
    const line = nearest(frame, ["p"]) as Element;
    if (opening.has(line)) return kindOf.get(line) || isSentence(textOf(line)) ? "unknown" : "page";
    const owner = ownerByPlace(frame, block, isNumbered(line));
    return owner === "text" && line === first && !isNumbered(line) ? "unknown" : owner;
  };
}

/** By their frames, those of the old text that stay with the page. */
export type StayingFrames = ReadonlyMap<Element, Exclude<Owner, "text">>;

/** To be called while the old text is still there. */
export function framesThatStay(
  blocks: readonly Element[],
  isCounted: (line: Element) => boolean,
): StayingFrames {
  const floating = blocks.flatMap((block) => floatsIn(block).map((frame) => [frame, block] as const));
  if (!floating.length) return new Map();
  const ownerOf = ownersIn(blocks, isCounted);
  return new Map(
    floating.flatMap(([frame, block]) => {
      const owner = ownerOf(frame, block);
      return owner === "text" ? [] : [[frame, owner] as const];
    }),
  );
}

/** Those that go with the text of this block. */
export const floatsOfText = (block: Element, staying: StayingFrames): Element[] =>
  floatsIn(block).filter((frame) => !staying.has(frame));

/** Hangs them into the new text, as far from its beginning as they were. */
export function keepFloating(
  gone: readonly Element[],
  standing: readonly Element[],
  staying: StayingFrames,
): void {
  for (const [index, block] of gone.entries())
    for (const frame of floatsIn(block).filter((one) => staying.has(one))) {
      const place = standing[Math.min(index, standing.length - 1)];
      const home = place?.localName === "tbl" ? linesIn(place)[0] : place;
      const holder = nearest(frame, ["AlternateContent"]) ?? frame;
      if (home) home.appendChild(elementLike(home, "r")).appendChild(holder);
    }
}
