/* Takes notes and comments out of a text, and puts them where a letter holds their place in a new wording. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, remove } from "../office-package.ts";
import { CHANGED, wrapAsNew } from "../templates/moved-blocks.ts";
import { childrenOf, nearest, piecesAndBreaksOf, textOfPiece } from "../templates/paragraphs.ts";
import { markRemoved, runWith, standBeside, type Tracking } from "../templates/tracked-changes.ts";

export interface Waiting {
  readonly elements: readonly Element[];
  /** Letters between the phrase and the mark, such as a full stop. */
  readonly skipped: number;
}

/** A reference such as "see note 4" leads to them. */
export function withBookmarks(run: Element): Element[] {
  const around = run.parentNode as Element;
  const isAlone = CHANGED.includes(around.localName ?? "") && childrenOf(around).length === 1;
  const place = isAlone ? around : run;
  const [before, after] = [place.previousSibling as Element | null, place.nextSibling as Element | null];
  const isAround =
    before?.localName === "bookmarkStart" &&
    after?.localName === "bookmarkEnd" &&
    before.getAttribute("w:id") === after.getAttribute("w:id");
  return isAround ? [before, run, after] : [run];
}

const isOfNote = (one: Element) => one.localName === "r" && !elementsIn(one, "commentReference").length;

/** For the struck copy, `watchPlaces` makes bookmarks and comments anew. */
export function takeAway(one: Element, tracking: Tracking | null): void {
  if (tracking && isOfNote(one)) {
    const left = one.cloneNode(true) as Element;
    one.parentNode?.replaceChild(left, one);
    markRemoved(left, tracking);
  } else remove(one);
}

export function putBack(
  piece: Element,
  letter: string,
  mark: Waiting | undefined,
  tracking: Tracking | null,
): void {
  const at = piece.textContent?.indexOf(letter) ?? 0;
  let run = runWith(piece, at, at + letter.length);
  const paragraph = nearest(run, ["p"]);
  if (mark?.skipped && paragraph) {
    let left = mark.skipped;
    const pieces = piecesAndBreaksOf(paragraph);
    const next = pieces.slice(pieces.findIndex((one) => one.parentNode === run) + 1).find((one) => {
      left -= textOfPiece(one).length;
      return left <= 0;
    });
    if (next) {
      const empty = run;
      const end = textOfPiece(next).length + left;
      run = runWith(next, end, end);
      remove(empty);
    }
  }
  for (const one of mark?.elements ?? []) {
    if (tracking && !isOfNote(one)) standBeside(run);
    run.parentNode?.insertBefore(one, run);
    if (tracking && isOfNote(one)) wrapAsNew(one, tracking);
  }
  const around = run.parentNode as Element;
  remove(run);
  if (around.localName === "ins" && !around.firstChild) remove(around);
}
