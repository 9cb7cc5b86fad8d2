/*
 * What moves in tracked changes stands there twice until somebody decides. Bookmarks and comments have one place only, and
 * would be lost with one decision or the other. So they stay with the struck copy, and the new one gets its own, to which
 * the references lead in a tracked change as well.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { CHANGED, wrapAsNew } from "../templates/moved-blocks.ts";
import { childOf, childrenOf, nearest, textPartsOf } from "../templates/paragraphs.ts";
import {
  acceptWithin,
  isOwn,
  markRemoved,
  runWith,
  standBeside,
  type Tracking,
} from "../templates/tracked-changes.ts";
import { withCode } from "./changed-fields.ts";
import { GONE, isThere, MAIN } from "./clause-numbers.ts";
import { elementsOfField, fieldsIn } from "./fields.ts";
import { dropComments } from "./notes.ts";
import { placeNamedBy, REFERENCE } from "./places.ts";

const COMMENTS = "word/comments.xml";
const THREADS = "word/commentsExtended.xml";
const RANGES = ["bookmark", "commentRange"] as const;
const PLACES = ["bookmarkStart", "bookmarkEnd", "commentRangeStart", "commentRangeEnd", "commentReference"];
/** Word allows 40 letters. */
const LONGEST_STEM = 31;
/**
 * A tab counts only within a run, since the tab stops in a paragraph's format have the same local
 * name. A note's reference counts as one sign, so a range around it alone is not empty.
 */
const LETTERS: Readonly<Record<string, (one: Element) => string>> = {
  t: ({ textContent }) => textContent ?? "",
  delText: ({ textContent }) => textContent ?? "",
  tab: ({ parentNode }) => (parentNode?.localName === "r" ? "\t" : ""),
  footnoteReference: () => "^",
  endnoteReference: () => "^",
};

/** The text as it is when all changes are rejected. */
interface Rejected {
  readonly text: string;
  /** Where elements begin in it. */
  readonly starts: ReadonlyMap<Element, number>;
  readonly pieces: readonly { readonly piece: Element; readonly start: number; readonly end: number }[];
}

/**
 * Each element starts at the length of the text read before it, so what is inserted takes up no
 * room. "Hello", an inserted " big" and " world" give "Hello world\n", and both " big" and "
 * world" start at 5.
 */
function rejected(part: Document): Rejected {
  const starts = new Map<Element, number>();
  const pieces: { piece: Element; start: number; end: number }[] = [];
  let text = "";
  const read = (one: Element) => {
    const start = text.length;
    starts.set(one, start);
    const letters = LETTERS[one.localName ?? ""]?.(one) ?? "";
    if (letters && isThere(one, "all rejected")) {
      text += letters;
      pieces.push({ piece: one, start, end: text.length });
    }
    for (const child of childrenOf(one)) read(child);
    if (one.localName !== "p") return;
    const end = childOf(childOf(one, "pPr") ?? one, "rPr");
    // A paragraph mark that was itself inserted or moved here goes with a rejection. The text then
    // runs on into the next paragraph, so no line break counts.
    if (!(end && (childOf(end, "ins") || childOf(end, "moveTo")))) text += "\n";
  };
  if (part.documentElement) read(part.documentElement);
  return { text, starts, pieces };
}

interface Range {
  readonly start: Element;
  readonly end: Element;
  /** The run with the sign of a comment. */
  readonly sign: Element | null;
  readonly from: number;
  readonly to: number;
}

const idOf = (one: Element) => one.getAttribute("w:id") ?? "";
const signsIn = (part: Document) =>
  new Map(elementsIn(part, "commentReference").map((one) => [idOf(one), one.parentNode as Element]));

/** Those that hold some of the text. */
function rangesIn(part: Document, { starts }: Rejected): Range[] {
  const signs = signsIn(part);
  return RANGES.flatMap((kind) => {
    const ends = new Map(elementsIn(part, `${kind}End`).map((one) => [idOf(one), one]));
    return elementsIn(part, `${kind}Start`).flatMap((start) => {
      const end = ends.get(idOf(start));
      const [from, to] = [start, end].map((one) => (one && starts.get(one)) ?? 0) as [number, number];
      // Null says that a bookmark needs no sign, undefined that a comment has none in the text.
      // Only the latter rules a range out below.
      const sign = kind === "bookmark" ? null : signs.get(idOf(start));
      return end && from < to && sign !== undefined ? [{ start, end, sign, from, to }] : [];
    });
  });
}

/** To be called before a change, and its answer after that. */
export async function watchPlaces(
  file: OfficePackage,
  tracking: Tracking | null,
): Promise<() => Promise<void>> {
  if (!tracking || !file.has(MAIN)) return () => Promise.resolve();
  const part = await file.part(MAIN);
  const before = rejected(part);
  // The ranges hold the elements themselves, not copies, so the answer can look up where the same
  // marks stand after the change.
  const ranges = rangesIn(part, before);
  const signs = signsIn(part);
  return async () => {
    const after = rejected(part);
    const placeNow = placesNow(before.text, after.text);
    // Moved are ranges whose marks no longer stand where their old text is now: words still at 10
    // to 15, but marks at 40 and 45. Marks that have left the document have no start and count
    // too. A range with an end in text that differs is passed over.
    const moved = ranges.filter(({ start, end, from, to }) => {
      const place = [placeNow(from), placeNow(to)];
      return (
        !place.includes(null) && place.join() !== [start, end].map((one) => after.starts.get(one)).join()
      );
    });
    const [comments, names] = [new Map<string, string>(), new Map<string, string>()];
    const texts = file.has(COMMENTS) ? await file.part(COMMENTS) : part;
    for (const range of moved) {
      const { start, end, sign } = range;
      // This has to come before the ids and the name change below, because the copies of the marks
      // are to keep the old ones.
      leaveMarks(part, range, [placeNow(range.from) ?? 0, placeNow(range.to) ?? 0], tracking);
      // The original marks go on only if both are still in the document and some text between them
      // outlasts acceptance. Otherwise they are removed, and the old place is left to the copies.
      const isLeft = after.starts.has(start) && after.starts.has(end) && hasContent(part, start, end);
      if (!isLeft) remove(start, end, ...(sign ? [sign] : []));
      else if (sign) {
        // The copied comments are written only after the loop, so the highest id does not grow
        // meanwhile and those given out are added. With 4 as the highest, the first gets 5 and the
        // second 6.
        const id = String(nextId(texts, "comment") + comments.size);
        comments.set(idOf(start), id);
        for (const one of [start, end, ...elementsIn(sign, "commentReference")]) one.setAttribute("w:id", id);
        wrapAsNew(sign, tracking);
        standBeside(sign.parentNode as Element);
      } else {
        const [id, name] = [String(nextId(part, "bookmarkStart")), start.getAttribute("w:name") ?? ""];
        for (const one of [start, end]) one.setAttribute("w:id", id);
        start.setAttribute("w:name", newPlaceName(part, name));
        names.set(name.toLowerCase(), start.getAttribute("w:name") ?? "");
      }
    }
    await copyComments(file, comments);
    for (const one of await textPartsOf(file)) leadElsewhere(one, names, tracking);
    // Those of a copy that its author has taken back.
    const left = signsIn(part);
    // Only comments that had a sign before the change and have none now are dropped. One that
    // lacked it from the start stays.
    await dropComments(
      file,
      elementsIn(texts, "comment").filter((one) => signs.has(idOf(one)) && !left.has(idOf(one))),
    );
  };
}

/** Where a place of the old text is in the new one. Null within what differs, as hidden text does that went for good. */
function placesNow(before: string, after: string): (at: number) => number | null {
  const most = Math.min(before.length, after.length);
  let [start, end] = [0, 0];
  while (start < most && before[start] === after[start]) start += 1;
  // The limit keeps the common end from reaching into the common beginning, which would count
  // letters twice in the shorter text.
  while (end < most - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  // With "abXYcd" before and "abcd" after, two letters match on either side: places up to 2 stay,
  // those from 4 on go back by 2, and 3 gives null.
  return (at) => (at <= start ? at : at >= before.length - end ? at + after.length - before.length : null);
}

function hasContent(part: Document, start: Element, end: Element): boolean {
  const all = elementsIn(part, "*");
  return all
    .slice(all.indexOf(start), all.indexOf(end))
    .some((one) => LETTERS[one.localName ?? ""]?.(one) && isThere(one, "all accepted"));
}

/**
 * Ids that are no number count as 0, and a part without such elements gives 1. Whoever needs
 * several ids before writing them has to count on from there.
 */
export const nextId = (part: Document, name: string): number =>
  elementsIn(part, name).reduce((most, one) => Math.max(most, Number(idOf(one)) || 0), 0) + 1;

/** Like one of those that Word gives itself. */
export function newPlaceName(part: Document, like: string): string {
  const names = new Set(elementsIn(part, "bookmarkStart").map((one) => one.getAttribute("w:name")));
  const stem = like.replace(/\d+$/, "").slice(0, LONGEST_STEM);
  // Nine digits and a stem of at most 31 letters make 40. "_Ref123456789" gives "_Ref900000000",
  // or the next number that is free.
  let number = 900_000_000;
  while (names.has(`${stem}${number}`)) number += 1;
  return `${stem}${number}`;
}

/** Gives a paragraph a place of its own, named like another one. */
export function placeAround(paragraph: Element, like: string): string {
  const text = paragraph.ownerDocument as Document;
  const [id, name] = [nextId(text, "bookmarkStart"), newPlaceName(text, like)];
  const [start, end] = ["bookmarkStart", "bookmarkEnd"].map((kind) => {
    const mark = elementLike(paragraph, kind);
    mark.setAttribute("w:id", String(id));
    return mark;
  }) as [Element, Element];
  start.setAttribute("w:name", name);
  paragraph.insertBefore(start, childOf(paragraph, "pPr")?.nextSibling ?? paragraph.firstChild);
  paragraph.appendChild(end);
  return name;
}

/** Around the same words as before the change. */
function leaveMarks(
  part: Document,
  { start, end, sign }: Range,
  [from, to]: [number, number],
  tracking: Tracking,
): void {
  const first = rejected(part).pieces.find((one) => one.end > from);
  // A place on a line break lies before the next text: 5 where that starts at 6 would give -1, so
  // it is raised to 0.
  const head = first && edgeAt(first.piece, Math.max(0, from - first.start), "start");
  // The text is read anew, because edgeAt may have split a run and the earlier pieces would no
  // longer fit. A range can also end behind a line break, past the last text, so its end is cut to
  // that of the piece.
  const last = rejected(part).pieces.findLast((one) => one.start < to);
  const tail = last && edgeAt(last.piece, Math.min(to, last.end) - last.start, "end");
  if (!head || !tail) return;
  const closing = end.cloneNode(true) as Element;
  head.parentNode?.insertBefore(start.cloneNode(true), head);
  tail.parentNode?.insertBefore(closing, tail.nextSibling);
  if (!sign) return;
  const left = sign.cloneNode(true) as Element;
  closing.parentNode?.insertBefore(left, closing.nextSibling);
  // The copied sign is struck like the words it belongs to, so it goes with them when the change
  // is accepted and stays with them when it is rejected.
  markRemoved(left, tracking);
}

/** The run that begins or ends there, with the tracked change that it alone is in. */
function edgeAt(piece: Element, at: number, side: "start" | "end"): Element {
  const length = piece.textContent?.length ?? 0;
  // A place at either end of the text needs no split. Nor does a tab or a note's reference, whose
  // textContent is empty.
  const isWithin = at > 0 && at < length;
  let edge = !isWithin
    ? (piece.parentNode as Element)
    : side === "start"
      ? runWith(piece, at, length)
      : runWith(piece, 0, at);
  const beside = side === "start" ? "previousSibling" : "nextSibling";
  // Climbs out of a tracked change only while nothing else stands on that side within it.
  // Otherwise the mark would take in neighbours that are not part of the range.
  while (CHANGED.includes(edge.parentNode?.localName ?? "") && !edge[beside])
    edge = edge.parentNode as Element;
  return edge;
}

/** A comment that stands there twice has two texts, and so have its answers. */
async function copyComments(file: OfficePackage, ids: ReadonlyMap<string, string>): Promise<void> {
  if (!ids.size) return;
  const paragraphs = new Map<string, string>();
  const part = await file.part(COMMENTS);
  const taken = new Set(elementsIn(part, "p").map((one) => one.getAttribute("w14:paraId")));
  for (const comment of elementsIn(part, "comment")) {
    const id = ids.get(idOf(comment));
    if (!id) continue;
    const copy = comment.cloneNode(true) as Element;
    copy.setAttribute("w:id", id);
    comment.parentNode?.appendChild(copy);
    for (const one of elementsIn(copy, "p")) {
      const old = one.getAttribute("w14:paraId");
      if (!old) continue;
      let fresh = Number.parseInt(old, 16);
      // Counts up from the old id to one that is free, below 0x80000000 and never 0: "0000000A"
      // tries "0000000B", and "7FFFFFFF" goes on with "00000001".
      do fresh = (fresh + 1) % 0x80000000 || 1;
      while (taken.has(hexOf(fresh)));
      taken.add(hexOf(fresh));
      one.setAttribute("w14:paraId", hexOf(fresh));
      paragraphs.set(old, hexOf(fresh));
    }
  }
  if (!file.has(THREADS)) return;
  for (const entry of elementsIn(await file.part(THREADS), "commentEx")) {
    const [own, thread] = ["paraId", "paraIdParent"].map((name) => entry.getAttribute(`w15:${name}`) ?? "");
    const id = paragraphs.get(own ?? "");
    if (!id) continue;
    const copy = entry.cloneNode(true) as Element;
    copy.setAttribute("w15:paraId", id);
    // An answer goes under the copy of its first comment if that was copied too, and otherwise
    // stays in the old thread.
    if (thread) copy.setAttribute("w15:paraIdParent", paragraphs.get(thread) ?? thread);
    entry.parentNode?.appendChild(copy);
  }
}

const hexOf = (number: number) => number.toString(16).toUpperCase().padStart(8, "0");

/** The old reference is struck out, and a new one leads to the new copy. */
function leadElsewhere(part: Document, names: ReadonlyMap<string, string>, tracking: Tracking): void {
  if (!names.size) return;
  for (const link of elementsIn(part, "hyperlink"))
    if (names.has(link.getAttribute("w:anchor")?.toLowerCase() ?? "")) replaceWhole([link], names, tracking);
  // Fields are read after the links are replaced. In the copy of a link, rename has already
  // changed the code of a field within it, so its old name is not found again.
  for (const field of fieldsIn(part)) {
    if (!names.has(placeNamedBy(field) ?? "")) continue;
    replaceWhole(elementsOfField(withCode(field)), names, tracking);
  }
}

function replaceWhole(all: readonly Element[], names: ReadonlyMap<string, string>, tracking: Tracking): void {
  const [first] = all;
  const runs = all.flatMap((one) => (one.localName === "r" ? one : elementsIn(one, "r")));
  const live = runs.filter((run) => !nearest(run, GONE));
  if (!first || !live.length) return;
  // A reference that consists only of the author's own insertions is renamed in place, since a
  // rejection takes it away anyway.
  if (live.every((run) => isOwn(run, "ins", tracking))) {
    for (const one of all) rename(one, names);
    return;
  }
  // A paragraph outside the text holds the copy, so accepting changes and renaming leave the
  // original alone. Marks of places are taken out of it, as they would repeat ids that are still
  // in use.
  const copy = elementLike(first, "p");
  for (const one of all) copy.appendChild(one.cloneNode(true));
  acceptWithin(copy);
  remove(...PLACES.flatMap((name) => elementsIn(copy, name)));
  rename(copy, names);
  let last = all.at(-1) as Element;
  for (const one of childrenOf(copy)) {
    last.parentNode?.insertBefore(one, last.nextSibling);
    for (const run of one.localName === "r" ? [one] : elementsIn(one, "r")) wrapAsNew(run, tracking);
    // Wrapping gives a run a new parent, and the next element has to follow that one instead of
    // landing inside it.
    last = one.localName === "r" ? (one.parentNode as Element) : one;
    if (one.localName === "r") standBeside(last);
  }
  for (const run of live) markRemoved(run, tracking);
}

/** Lets references lead to places of other names. */
export function rename(within: Element | Document, names: ReadonlyMap<string, string>): void {
  const nameOf = (old: string | null) => names.get(old?.toLowerCase() ?? "");
  for (const link of [within as Element, ...elementsIn(within, "hyperlink")]) {
    const name = link.localName === "hyperlink" && nameOf(link.getAttribute("w:anchor"));
    if (name) link.setAttribute("w:anchor", name);
  }
  // Only the words up to the name are matched, so switches stay: " REF _Ref1 \h " becomes " REF
  // _Ref900000000 \h ". A name that is not in the map is put back as it was.
  for (const one of elementsIn(within, "instrText"))
    one.textContent = (one.textContent ?? "").replace(REFERENCE, (words, old) =>
      words.replace(old, nameOf(old) ?? old),
    );
}
