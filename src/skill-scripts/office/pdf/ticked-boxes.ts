/* Which of the words around a box to tick are its own. They may stand on either side of it, above or below. */
import { withPlainLetters } from "../../../shared/pdf-glyphs/index.ts";

/** In points, from the lower left corner of the page. */
export interface Box {
  readonly page: number;
  readonly left: number;
  readonly right: number;
  readonly bottom: number;
  readonly top: number;
}

export interface PlacedField extends Box {
  readonly isTicked: boolean;
  /** Its name, its tooltip and its value, which may repeat what is printed for it. */
  readonly ownWords: string;
}

export type Words = Box & { readonly text: string };

type Side = "before" | "behind";
interface Tick extends Readonly<Record<Side, Words | undefined>> {
  readonly box: PlacedField;
  /** What is printed before the words that are before it. */
  readonly further: Words | undefined;
}

export interface Label {
  readonly label: string;
  /** What is printed before a row of boxes, such as the question that they answer. */
  readonly row?: string;
}

/** Neighbours in one line, either all with words between them or all without. */
interface Row {
  readonly ticks: Tick[];
  hasWordsBetween?: boolean;
}

const MAX_LABEL_CHARS = 80;
/** In points. */
const BESIDE_A_BOX = 25;
export const TOLERANCE = 3;
/** So much smaller must the gaps on one side be than those on the other. */
const CLEARLY_NEARER = 0.75;
const ENDS_QUESTION = /[:：?？؟]$/;
/** Such as "3." and "(a)", which count the lines. */
const COUNT = /^[^\p{L}\p{N}]*(?:\p{N}+|\p{L}(?=[^\p{L}\p{N}]))[^\p{L}\p{N}]*$/u;

export const overlap = (from: number, to: number, otherFrom: number, otherTo: number) =>
  Math.min(to, otherTo) - Math.max(from, otherFrom);

export const isInLine = (one: Box, other: Box) =>
  one.page === other.page && overlap(one.bottom, one.top, other.bottom, other.top) > 0;

export const shown = ({ text }: Words) =>
  withPlainLetters(text).replace(/\s+/g, " ").trim().slice(0, MAX_LABEL_CHARS);

/** The labels of those boxes whose words can be told by the boxes beside them. */
export function labelsOfTicks(
  fields: readonly PlacedField[],
  words: readonly Words[],
  isFromRight: boolean,
): Map<PlacedField, Label> {
  const rows = rowsOf(fields, words);
  const sides = new Map(rows.map((row) => [row, sideOf(row.ticks)]));
  const labels = new Map<PlacedField, Label>();
  for (const row of rows) {
    const captions = row.hasWordsBetween === false ? captionsOf(row.ticks, words) : undefined;
    const side = sides.get(row) ?? sideOfNeighbours(row, sides);
    const [first] = row.ticks;
    const start = side === "before" ? first?.further : side && first?.before;
    for (const [index, { box, before, behind }] of row.ticks.entries()) {
      const caption = captions?.[index];
      const own = side && { before, behind }[side];
      if (caption)
        labels.set(box, {
          label: [first?.before, caption].flatMap((one) => (one ? shown(one) : [])).join(" "),
        });
      else if (own) labels.set(box, { label: shown(own), ...(start && { row: shown(start) }) });
      else if (before && behind && row.hasWordsBetween !== false) {
        const [left, right] = isFromRight ? [behind, before] : [before, behind];
        labels.set(box, { label: `${shown(left)} (left) or ${shown(right)} (right)` });
      } else if (behind) labels.set(box, { label: shown(behind) });
    }
  }
  return labels;
}

function rowsOf(fields: readonly PlacedField[], words: readonly Words[]): Row[] {
  const rows: Row[] = [];
  const isSeen = new Set<PlacedField>();
  const byPlace = (one: Box, other: Box) => one.left - other.left;
  for (const first of fields) {
    if (!first.isTicked || isSeen.has(first)) continue;
    const line = fields.filter((one) => isInLine(one, first)).sort(byPlace);
    const printed = words.filter((one) => isInLine(one, first)).sort(byPlace);
    let row: Row | undefined;
    for (const [index, box] of line.entries()) {
      if (!box.isTicked || isSeen.has(box)) {
        row = undefined;
        continue;
      }
      isSeen.add(box);
      const middle = (box.left + box.right) / 2;
      const [last, next] = [line[index - 1], line[index + 1]];
      const [before, further] = printed
        .filter((one) => one.right <= middle && (!last || one.right > last.right))
        .reverse();
      const behind = printed.find((one) => one.left >= middle && (!next || one.left < next.left));
      const isNear = behind && behind.left - box.right < BESIDE_A_BOX;
      const tick = { box, further, before, behind: isNear ? behind : undefined };
      const hasWordsBetween = Boolean(before);
      if (row && (row.hasWordsBetween ?? hasWordsBetween) === hasWordsBetween) {
        row.hasWordsBetween = hasWordsBetween;
        row.ticks.push(tick);
      } else {
        row = { ticks: [tick] };
        rows.push(row);
      }
    }
  }
  return rows;
}

/** Undefined where it can't be told. */
function sideOf(ticks: readonly Tick[]): Side | undefined {
  const isFull = (side: Side) => ticks.every((tick) => tick[side]);
  if (!isFull("before") || !isFull("behind")) {
    // What stands above a single box may say more than what is far before it.
    if (isFull("behind")) return "behind";
    return isFull("before") && ticks.length > 1 ? "before" : undefined;
  }
  const [isNamedBefore, isNamedBehind] = [isNamed(ticks, "before"), isNamed(ticks, "behind")];
  const near = nearerSide(ticks);
  if (isNamedBefore === isNamedBehind) return near;
  const named = isNamedBefore ? "before" : "behind";
  return near && near !== named ? undefined : named;
}

const isNamed = (ticks: readonly Tick[], side: Side) =>
  ticks.every(({ box, [side]: words }) => words && plain(box.ownWords).includes(plain(shown(words))));

/** "title_MrsSmith" as " title mrs smith ". */
const plain = (text: string) =>
  ` ${(text.replace(/(\p{Ll})(?=\p{Lu})/gu, "$1 ").match(/[\p{L}\p{M}]+|\p{N}+/gu) ?? []).join(" ").toLowerCase()} `;

function nearerSide(ticks: readonly Tick[]): Side | undefined {
  const has = (words: Words | undefined, sign: RegExp) => sign.test(words?.text.trim() ?? "");
  /** The words before the first box have it, and none of the others. */
  const isOnlyFirst = (sign: RegExp) =>
    has(ticks[0]?.before, sign) && !ticks.some(({ behind }) => has(behind, sign));
  if (isOnlyFirst(COUNT)) return "behind";

  // Words between two boxes have both as neighbours. Only the outer ones may be a question or a remark.
  const before = ticks.map(({ box, before: words }) => (words ? box.left - words.right : 0));
  const behind = ticks.map(({ box, behind: words }) => (words ? words.left - box.right : 0));
  const between = nearer(sum(before.slice(1)), sum(behind.slice(0, -1)));
  if (between) return between;
  const isQuestion = isOnlyFirst(ENDS_QUESTION);
  if (isQuestion && ticks.length > 1) return "behind";
  const all = nearer(sum(before), sum(behind));
  return isQuestion && all === "before" ? undefined : all;
}

const sum = (gaps: readonly number[]) => gaps.reduce((all, gap) => all + Math.max(1, gap), 0);

function nearer(before: number, behind: number): Side | undefined {
  if (before < CLEARLY_NEARER * behind) return "before";
  return behind < CLEARLY_NEARER * before ? "behind" : undefined;
}

/** That of the rows whose boxes stand in the same columns, if they agree. */
function sideOfNeighbours({ ticks }: Row, sides: ReadonlyMap<Row, Side | undefined>): Side | undefined {
  const isAligned = (row: Row) =>
    row.ticks.some(({ box }) =>
      ticks.some((own) => own.box.page === box.page && Math.abs(own.box.left - box.left) < TOLERANCE),
    );
  const found = new Set([...sides].flatMap(([row, side]) => (side && isAligned(row) ? side : [])));
  return found.size === 1 ? [...found][0] : undefined;
}

/** Boxes without words between them may have theirs above or below, each its own. */
function captionsOf(ticks: readonly Tick[], words: readonly Words[]): Words[] | undefined {
  const gapTo = (one: Words, box: Box) => Math.max(one.bottom - box.top, box.bottom - one.top);
  const captions = (isCaption: (one: Words, box: Box) => boolean) => {
    const found = ticks.flatMap(({ box }) => {
      const own = words.filter(
        (one) =>
          one.page === box.page &&
          overlap(one.left, one.right, box.left, box.right) > 0 &&
          isCaption(one, box),
      );
      return own.sort((one, other) => gapTo(one, box) - gapTo(other, box)).slice(0, 1);
    });
    if (new Set(found).size < ticks.length) return undefined;
    return {
      found,
      gap: Math.max(...ticks.map(({ box }, index) => (found[index] ? gapTo(found[index], box) : 0))),
    };
  };
  const above = captions((one, box) => one.bottom >= box.top - 2);
  const below = captions(
    (one, box) => one.top <= box.bottom + 2 && box.bottom - one.top < box.top - box.bottom,
  );
  return below && !(above && above.gap <= below.gap) ? below.found : above?.found;
}
