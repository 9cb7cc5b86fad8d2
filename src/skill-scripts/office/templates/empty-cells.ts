/*
 * A form to print has no marks: what is to be filled in are the empty cells of its tables, lines to write on, and the
 * grey fields of Word's older forms.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { escapeRegExp, firstUnits } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import {
  entriesOf,
  type FormField,
  formatsOfField,
  formFieldsIn,
  isUntouched,
  nameOfField,
  reasonToLeave,
  repetitionsIn,
  textOfField,
  writeInField,
} from "./form-fields.ts";
import {
  nearest,
  piecesAndBreaksOf,
  piecesOf,
  replaceInParagraph,
  textOfParagraph,
  textOfPiece,
} from "./paragraphs.ts";
import {
  beginsWithRoom,
  hasPrintedWords,
  hasSeveralRooms,
  mayBeCutLine,
  openLineIn,
  type PrintedLine,
  printedLinesIn,
} from "./printed-lines.ts";
import { isBlank, OTHER_CONTENT, roomBelow } from "./room-for-answers.ts";
import { hasBoxes } from "./tick-boxes.ts";
import {
  continuesLine,
  hasLineBelow,
  hasTypedLine,
  isLine,
  isLineAlone,
  questionAbove,
  TYPED_LINE,
} from "./typed-lines.ts";

const MAX_NAME_CHARS = 60;
/** Behind signs of three dots, one dot more may be typed along, or end a sentence. Then another one follows, and no label. */
const STOP = /…\.$/;
const SENTENCE = /^\s+[\p{Lu}\p{Lo}].*[.!?؟](?:\s|$)/su;
/** Chinese words stand without blanks between them. */
const WORD_BEFORE = /(?!\p{sc=Han})[\p{L}\p{M}:]$/u;
const WORD_AFTER = /^(?!\p{sc=Han})\p{L}/u;
/** As Word writes it. With no text at all the field would go. */
const BLANK_FIELD = "\u2002".repeat(5);
const LEAST_HALF_POINTS = 12;
/** They say who changed the paragraph's mark, and may not stand in a run. */
const CHANGES_OF_MARK = ["ins", "del", "moveFrom", "moveTo", "rPrChange"];

type Gaps = readonly [before: string, behind: string];

export interface OpenedForm {
  /** The typed lines and the texts of fields whose places the names took, for those that stay empty. */
  readonly lines: ReadonlyMap<string, string>;
  /** Those of these lines whose printed words an answer keeps. */
  readonly printed: ReadonlySet<string>;
  /** The blanks that set an answer apart from the words right beside its line. */
  readonly gaps: ReadonlyMap<string, Gaps>;
  /** The only answers that a field takes. */
  readonly lists: ReadonlyMap<string, readonly string[]>;
  /** How the form wants an answer to be. */
  readonly formats: ReadonlySet<string>;
  /** Fields that nobody is to type into, unless the `wanted` names them. */
  readonly left: ReadonlySet<string>;
  /** Other lines with room in them or below, which become places only if the `wanted` names them. */
  readonly unclear: ReadonlySet<string>;
}

interface Cell {
  readonly element: Element;
  readonly column: number;
  /** Its own, or that of the cell above which reaches down into it. */
  readonly text: string;
  readonly isFree: boolean;
  readonly hasFields: boolean;
  /** Its words stand behind room for others. */
  readonly beginsWithRoom: boolean;
}

/** Where a reader looks for what a cell is about. */
interface Labels {
  /** The words of the cell to its left. */
  readonly beside: string;
  /** With those above it. Empty for a cell that is a head itself. */
  readonly all: string;
  /** It stands where an answer does. A label that is widened by blanks has its answer beside or below it. */
  readonly isAnswer: boolean;
}

/**
 * Makes each a `{{name}}`, by the label to its left. Where several stand side by side, or none has a label, the head of
 * the column belongs to the name. A box of one cell, blank lines below the words of a cell, and a line to write on have
 * the name of the text above them. A form field has that of the words before it. A list whose rows are too few for the `wanted`
 * names gets more.
 */
export function openEmptyCells(parts: readonly Document[], wanted: readonly string[] = []): OpenedForm {
  const counts = new Map<string, number>();
  const names = new Set<string>();
  const placeFor = (name: string) => {
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    const own = count > 1 ? `${name} ${count}` : name;
    // The data may spell the label as it stands there, with its colon and all of its words.
    const isSame = (one: string) =>
      !names.has(one) && firstUnits(labelIn(one), MAX_NAME_CHARS).trim() === own;
    const place = wanted.includes(own) ? own : (wanted.find(isSame) ?? own);
    names.add(place);
    return place;
  };
  const lines = new Map<string, string>();
  const lists = new Map<string, readonly string[]>();
  const [formats, left] = [new Set<string>(), new Set<string>()];
  const repetitions = repetitionsIn(parts);
  const fillWith = ({ paragraph, field, lineBreak }: Place, place: string) => {
    if (lineBreak) return writeBelow(lineBreak, `{{${place}}}`);
    if (!field) return write(paragraph, `{{${place}}}`);
    const reason = wanted.includes(place) ? "" : reasonToLeave(field);
    if (reason) return left.add(`${place}: ${reason}`);
    for (const format of formatsOfField(field)) formats.add(`${place}: ${format}`);
    lines.set(place, textOfField(field) || BLANK_FIELD);
    if (entriesOf(field).length) lists.set(place, entriesOf(field));
    for (const one of [field, ...(repetitions.get(nameOfField(field)) ?? [])])
      writeInField(one, `{{${place}}}`);
  };
  const printed = new Set<string>();
  const gaps = new Map<string, Gaps>();
  const labels = new Map<Element, Labels>();
  const labelRow = (...row: Parameters<typeof labelsOfRow>) => {
    for (const [cell, own] of labelsOfRow(...row)) labels.set(cell, own);
  };
  const growing: { last: Element; next: Element; heads: Map<number, string> }[] = [];
  for (const table of parts.flatMap((part) => elementsIn(part, "tbl"))) {
    const heads = new Map([[0, elementsIn(table, "tc").length === 1 ? lineAbove(table) : ""]]);
    const rows = childrenOf(table, "tr");
    const cells = rows.map((row) => cellsOf(row, new Map()));
    const texts = cells.map((row) => row.map(({ text }) => text));
    for (const [index, row] of rows.entries()) {
      const isInList = [followsInList, beginsList].some((isSo) => isSo(texts[index - 1], texts[index]));
      const next = isInList && !followsInList(texts[index], texts[index + 1]) && nextRow(row);
      labelRow(row, heads, cells[index + 1]);
      for (const place of placesOfRow(row, heads, labels)) fillWith(place, placeFor(place.name));
      if (next) growing.push({ last: row, next, heads: new Map(heads) });
    }
  }
  for (const part of parts)
    for (const place of placesOfFields(part, null, "")) fillWith(place, placeFor(place.name));
  const unclear = new Set<string>();
  const isMeant = (place: string) => wanted.length === 0 || wanted.includes(place);
  /** What stands between two texts may as well only part them, or be signed. */
  const isNamed = (place: string) => unclear.add(place) && wanted.includes(place);
  const openLinesIn = (parent: Document | Element) => {
    for (const paragraph of elementsIn(parent, "p").filter((one) => !continuesLine(one))) {
      const isTyped = textOfParagraph(paragraph).includes("_");
      const spaces = typeDrawnLines(paragraph);
      const cell = nearest(paragraph, ["tc"]);
      const isSeparate = !cell && isLineAlone(textOfParagraph(paragraph));
      for (const [place, { line, isPrinted, hasWords, gaps: own }] of openLines(
        paragraph,
        (cell && labels.get(cell)) || undefined,
        placeFor,
        isSeparate ? isNamed : isMeant,
      )) {
        lines.set(place, isTyped ? line : line.replaceAll("_", " "));
        if (isPrinted) printed.add(place);
        gaps.set(place, own);
        if (hasWords) formats.add(`${place}: ${lines.get(place)}`);
      }
      for (const [piece, text] of spaces) piece.textContent = text;
    }
  };
  for (const part of parts) openLinesIn(part);
  for (const part of parts) {
    let name = "";
    for (const paragraph of elementsIn(part, "p").filter((one) => !nearest(one, ["tbl"]))) {
      const text = textOfParagraph(paragraph);
      const [line] = piecesOf(paragraph).filter(isUnderlined);
      if (text.trim()) name = firstUnits(plainName(text), MAX_NAME_CHARS).trim();
      // The blanks stay, as the rest of the line.
      else if (line && name) line.textContent = `{{${placeFor(name)}}}${line.textContent}`;
    }
  }
  // A page's number, which Word fills in itself, leaves room in its text too.
  const isOpen = (one: Element) =>
    !["fldChar", "fldSimple"].some((name) => elementsIn(one, name).length) &&
    !textOfParagraph(one).includes("{{");
  const outside = parts
    .flatMap((part) => elementsIn(part, "p"))
    .filter((one) => !nearest(one, ["tbl"]) && isOpen(one));
  const linesOf = (paragraph: Element) => piecesAndBreaksOf(paragraph).map(textOfPiece).join("");
  for (const paragraph of outside) {
    const room =
      hasBoxes(textOfParagraph(paragraph)) || hasLineBelow(paragraph) ? null : roomBelow(paragraph);
    const asked = room && firstUnits(plainName(textOfParagraph(paragraph)), MAX_NAME_CHARS).trim();
    if (asked) {
      const place = placeFor(asked);
      unclear.add(place);
      if (wanted.includes(place)) write(room, `{{${place}}}`);
      continue;
    }
    for (const whole of linesOf(paragraph).split("\n")) {
      const { line, name: words } = openLineIn(whole);
      const name = hasBoxes(line) ? "" : firstUnits(words, MAX_NAME_CHARS).trim();
      if (!name) continue;
      const place = placeFor(name);
      unclear.add(place);
      if (!wanted.includes(place)) continue;
      lines.set(place, line);
      printed.add(place);
      const start = linesOf(paragraph).indexOf(line);
      replaceInParagraph(paragraph, new RegExp(escapeRegExp(line), "gu"), ({ index }) =>
        index === start ? `{{${place}}}` : null,
      );
    }
  }
  const isLacking = (name: string) => wanted.includes(name) && !names.has(name);
  for (const list of growing.reverse())
    for (let { last, next } = list; ; ) {
      labelRow(next, list.heads);
      const cells = placesOfRow(next, list.heads, labels);
      const numbered = ({ name }: { name: string }) => {
        const count = (counts.get(name) ?? 0) + 1;
        return count > 1 ? `${name} ${count}` : name;
      };
      if (!cells.some((cell) => isLacking(numbered(cell)))) break;
      last.parentNode?.insertBefore(next, last.nextSibling);
      [last, next] = [next, nextRow(next)];
      for (const cell of cells) {
        const isWanted = isLacking(numbered(cell));
        const place = placeFor(cell.name);
        if (isWanted) fillWith(cell, place);
      }
      openLinesIn(last);
    }
  return { lines, printed, gaps, lists, formats, left, unclear };
}

/** Many draw a line to write on below spaces. It is typed for a while, to be found as others are. Answers the spaces. */
function typeDrawnLines(paragraph: Element): Map<Element, string> {
  const spaces = new Map<Element, string>();
  if (!textOfParagraph(paragraph).trim()) return spaces;
  let line: Element[] = [];
  for (const piece of [...piecesOf(paragraph), undefined]) {
    if (piece && isUnderlined(piece)) {
      line.push(piece);
      continue;
    }
    // An answer may stand on it already.
    if (!line.some((one) => one.textContent?.trim()))
      for (const one of line) spaces.set(one, one.textContent ?? "");
    line = [];
  }
  for (const [piece, text] of spaces)
    piece.textContent = text.replaceAll("\u3000", "____").replace(/\s/g, "_");
  return spaces;
}

interface OpenedLine {
  readonly line: string;
  readonly isPrinted: boolean;
  readonly hasWords: boolean;
  readonly gaps: Gaps;
}

/** Each becomes a place with the name of the words before or above it, or else that of its cell, or of the words behind it. */
function openLines(
  paragraph: Element,
  cell: Labels | undefined,
  placeFor: (name: string) => string,
  isMeant: (place: string) => boolean,
): Map<string, OpenedLine> {
  const lines = new Map<string, OpenedLine>();
  const pieces = piecesAndBreaksOf(paragraph);
  const text = pieces.map(textOfPiece).join("");
  if (!nearest(paragraph, ["tbl"]) && mayBeCutLine(text)) return lines;
  const printed = hasBoxes(text) ? [] : printedLinesIn(text).filter((line) => isPlace(line, cell));
  const typed = Array.from(text.matchAll(TYPED_LINE), ({ 0: line, index }) => ({ text: line, start: index }));
  const others = typed.filter(({ start }) =>
    printed.every((one) => start < one.start || start >= one.start + one.text.length),
  );
  const found = [...printed, ...(others.some((one) => isLine(one.text)) ? others : [])];
  found.sort((one, other) => one.start - other.start);
  if (!found.length) return lines;
  const tabs = tabsIn(paragraph, pieces);
  const answers = new Map<number, { readonly text: string; readonly length: number }>();
  let behind = 0;
  let areNamedBehind = false;
  for (const [which, one] of found.entries()) {
    const { text: whole, start } = one;
    const isPrinted = "label" in one;
    if (!isPrinted && !isLine(whole) && !/^(?:__|＿)/.test(whole)) continue;
    const end = start + whole.length;
    const next = found[which + 1]?.start;
    const wordsBehind = labelIn(text.slice(end, next));
    const before =
      (isPrinted ? labelIn(one.label) : labelIn(text.slice(behind, start))) ||
      labelIn(questionAbove(paragraph));
    areNamedBehind ||= !before && !behind && !cell?.all;
    const isNamedBefore = isPrinted || /[:：]\s*$/.test(text.slice(behind, start));
    const own = (areNamedBehind && !isNamedBefore && wordsBehind) || before;
    const label = own ? nameWithin(cell, own) : behind ? "" : (cell?.all ?? "");
    const place = label && placeFor(firstUnits(label, MAX_NAME_CHARS).trim());
    behind = end;
    if (!place || !isMeant(place)) continue;
    const hasStop = STOP.test(whole) && SENTENCE.test(text.slice(end, next));
    // What stands behind a tab is another line.
    const tab = isPrinted ? undefined : tabs.find((one) => one > start && one < end);
    const colon = isPrinted && one.isBare ? whole.charAt(0) : "";
    const line = text.slice(start + colon.length, tab ?? (hasStop ? end - 1 : end));
    const blank = !tabs.includes(start) && WORD_BEFORE.test(text.slice(0, start)) ? " " : "";
    const rest = whole.slice(colon.length + line.length);
    const after = !rest && !tabs.includes(end) && WORD_AFTER.test(text.slice(end)) ? " " : "";
    const hasWords = isPrinted && hasPrintedWords(line);
    lines.set(place, { line, isPrinted, hasWords, gaps: [blank, after] });
    answers.set(start, { text: `${colon}{{${place}}}${rest}`, length: whole.length });
  }
  const texts = printed.map((one) => one.text).sort((one, other) => other.length - one.length);
  const anyLine = [...texts.map(escapeRegExp), TYPED_LINE.source].join("|");
  if (lines.size)
    replaceInParagraph(paragraph, new RegExp(anyLine, "gu"), ({ 0: found, index = 0 }) => {
      const answer = answers.get(index);
      // The room behind another label may be wider.
      return answer ? answer.text + found.slice(answer.length) : null;
    });
  return lines;
}

/** A line to write on behind words of its own is a place by itself, and so is a form field. */
function isPlace({ label, text, isBare }: PrintedLine, cell: Labels | undefined): boolean {
  if (text.includes("{{")) return false;
  if (isBare) return true;
  const isTyped = hasTypedLine(text);
  if (label) return !isTyped && beginsWithRoom(text) && hasSeveralRooms(text);
  return Boolean(cell?.all) && (beginsWithRoom(text) || (!isTyped && cell?.isAnswer === true));
}

/** Several cells may ask "from" and "to". */
function nameWithin(cell: Labels | undefined, own: string): string {
  const whole = `${cell?.beside ?? ""} ${own}`.trim();
  return whole.length > MAX_NAME_CHARS ? own : whole;
}

/** How many letters stand before each. */
function tabsIn(paragraph: Element, pieces: readonly Element[]): number[] {
  const lengths = new Map(pieces.map((piece) => [piece, textOfPiece(piece).length]));
  let length = 0;
  return elementsIn(paragraph, "*").flatMap((one) => {
    length += lengths.get(one) ?? 0;
    const isTab = one.localName === "tab" && one.parentNode?.localName === "r";
    return isTab && nearest(one, ["p"]) === paragraph ? [length] : [];
  });
}

interface Place {
  readonly paragraph: Element;
  readonly name: string;
  readonly field?: FormField;
  /** The line break behind which it stands, in a paragraph with words. */
  readonly lineBreak?: Element;
}

/** What stands behind the last place or line. Brackets may stand around the line itself. */
const labelIn = (text: string): string =>
  plainName(text.replace(/^.*\}\}/su, "")).replace(/^[\p{Pe}\s]+|\s*[:：]$|[\p{Ps}\s]+$/gu, "");

/** Those of the cell alone, or else those outside of tables. One without words before it has the name of what is `above`. */
function placesOfFields(parent: Document | Element, cell: Element | null, above: string): Place[] {
  const fields = new Map(formFieldsIn(parent).map((field) => [field.marks.at(-1), field]));
  if (!fields.size) return [];
  const shown = new Set([...fields.values()].flatMap(({ texts }) => texts));
  let words = "";
  let name = above;
  const endLabel = () => {
    name = labelIn(words.split(TYPED_LINE).at(-1) ?? "").replace(/^[^\p{L}\p{N}(]+/u, "") || name;
    words = "";
  };
  return elementsIn(parent, "*").flatMap((one) => {
    if (!["p", "t", "fldChar"].includes(one.localName ?? "") || nearest(one, ["tc"]) !== cell) return [];
    if (one.localName === "p") endLabel();
    else if (!shown.has(one)) words += one.textContent;
    const field = fields.get(one);
    const paragraph = nearest(one, ["p"]);
    if (!field || !paragraph) return [];
    endLabel();
    const label = firstUnits(name || nameOfField(field) || "Field", MAX_NAME_CHARS).trim();
    return isUntouched(field) ? [{ paragraph, field, name: label }] : [];
  });
}

/** In its empty cells, and below the words of others. Then its texts are the heads of what stands below. */
function placesOfRow(
  row: Element,
  heads: Map<number, string>,
  labels: ReadonlyMap<Element, Labels>,
): Place[] {
  const cells = cellsOf(row, heads);
  const isAnswer = (cell: Cell | undefined) =>
    cell?.beginsWithRoom === true && labels.get(cell.element)?.isAnswer === true;
  const places = cells.flatMap(({ element, column, isFree, hasFields }, index) => {
    if (!isFree && !hasFields) return roomsIn(cells, index);
    const label = labelOf(cells, index);
    const next = cells[index + 1];
    const isAlone = cells[index - 1]?.text && !next?.isFree && !isAnswer(next);
    const head = isAlone ? "" : (heads.get(column) ?? "");
    const name = [label, head].filter(Boolean).join(" ");
    if (hasFields) return placesOfFields(element, element, name);
    return elementsIn(element, "p")
      .slice(0, 1)
      .map((paragraph) => ({ paragraph, name }));
  });
  for (const cell of cells) if (cell.text && !isAnswer(cell)) heads.set(cell.column, cell.text);
  return places
    .map((place) => ({ ...place, name: firstUnits(place.name, MAX_NAME_CHARS).trim() }))
    .filter(({ name }) => name);
}

/** The names of what is to stand among the words of its cells. */
function labelsOfRow(
  row: Element,
  heads: ReadonlyMap<number, string>,
  below: readonly Cell[] = [],
): [cell: Element, labels: Labels][] {
  const cells = cellsOf(row, heads);
  const isOpen = (one: Cell | undefined) => one !== undefined && (one.isFree || one.beginsWithRoom);
  return cells.map((cell, index) => {
    const [before, next] = [cells[index - 1], cells[index + 1]];
    const label = cells.slice(0, index).findLast((one) => one.text && !one.beginsWithRoom)?.text ?? "";
    const beside = hasTypedLine(label) ? "" : label;
    const isBesideLabel = Boolean(before?.text) && !isOpen(before);
    const above = isBesideLabel && !isOpen(next) ? "" : (heads.get(cell.column) ?? "");
    // A list has rooms side by side, and the next row of one has the same words.
    const isHead =
      isOpen(below[index]) &&
      (isOpen(below[index - 1]) || isOpen(below[index + 1])) &&
      below[index]?.text !== cell.text;
    const all = isHead ? "" : [beside, above].filter(Boolean).join(" ");
    const isAnswer =
      Boolean(all) && !next?.isFree && (cell.beginsWithRoom || (isBesideLabel && !isOpen(next)));
    return [cell.element, { beside, all, isAnswer }];
  });
}

const labelOf = (cells: readonly Cell[], index: number): string =>
  cells.slice(0, index).findLast(({ text }) => text)?.text ?? "";

/**
 * The blank lines below words of a cell, or beside its label. One alone may only set paragraphs apart, unless a cell as wide
 * as its table ends with it.
 */
function roomsIn(cells: readonly Cell[], index: number): Place[] {
  const [cell, next] = cells.slice(index).map(({ element }) => element);
  const hasText = cell && elementsIn(cell, "t").some((piece) => piece.textContent?.trim());
  const beginsBlank = (one: Element | undefined) => isBlank(one && elementsIn(one, "p")[0]);
  // What stands beside a blank is the label of that.
  if (!hasText || beginsBlank(next)) return [];
  const rooms: Place[] = [];
  let words = beginsBlank(cell) ? labelOf(cells, index) : "";
  let blanks: Element[] = [];
  for (const block of [...childrenOf(cell, "p", "tbl", "sdt"), undefined]) {
    if (block && isBlank(block)) {
      blanks.push(block);
      continue;
    }
    const [paragraph] = blanks;
    const isRoom = blanks.length > 1 || (cells.length === 1 && !block && !rooms.length);
    if (paragraph && words && isRoom) {
      rooms.push({ paragraph, name: words });
      words = "";
    }
    blanks = [];
    const text = block?.localName === "p" ? textOfParagraph(block) : "";
    // A typed line is the place of the words before it.
    words = hasTypedLine(text) ? "" : text && plainName(`${words} ${text}`);
    const lineBreak = block && words && breakBeforeRoom(block);
    if (!lineBreak) continue;
    rooms.push({ paragraph: block, name: words, lineBreak });
    words = "";
  }
  return rooms;
}

/** Blank lines may also be line breaks at the end of the words. */
function breakBeforeRoom(paragraph: Element): Element | undefined {
  const pieces = piecesAndBreaksOf(paragraph);
  const breaks = pieces.slice(pieces.findLastIndex((piece) => textOfPiece(piece).trim()) + 1);
  return breaks.length > 1 ? breaks.find(({ localName }) => localName === "br") : undefined;
}

const NUMBER = /\d+/;
const nextNumber = (text: string) => text.replace(NUMBER, (digits) => String(Number(digits) + 1));

/** Whether two rows differ in their number at most, and leave the same cells empty. */
const followsInList = (above: readonly string[] = [], below: readonly string[] = []): boolean =>
  above.length === below.length &&
  above.includes("") &&
  above.every((text, index) => below[index] === (text && nextNumber(text)));

/** Most invoices have one row below the heads of their columns, empty but for its number or a currency. */
const beginsList = (heads: readonly string[] = [], row: readonly string[] = []): boolean =>
  heads.length === row.length &&
  heads.every(Boolean) &&
  row.includes("") &&
  row.every((text) => /^(?:\d+\W?|[^\p{L}\d]*)$/u.test(text));

function nextRow(row: Element): Element {
  const next = row.cloneNode(true) as Element;
  // A form field has one, whose name may stand once only.
  remove(...["bookmarkStart", "bookmarkEnd"].flatMap((name) => elementsIn(next, name)));
  for (const piece of elementsIn(next, "t"))
    if (NUMBER.test(piece.textContent ?? "")) piece.textContent = nextNumber(piece.textContent ?? "");
  return next;
}

const plainName = (text: string): string => text.replace(/[{}\s]+/g, " ").trim();

function isUnderlined(piece: Element): boolean {
  const [underline] = elementsIn(nearest(piece, ["r"]) ?? piece, "u");
  return Boolean(underline) && underline?.getAttribute("w:val") !== "none";
}

function lineAbove(table: Element): string {
  for (let above = table.previousSibling; above && above.localName !== "tbl"; above = above.previousSibling) {
    const words = above.localName === "p" ? textOfParagraph(above as Element).trim() : "";
    if (words) return plainName(words);
  }
  return "";
}

const childrenOf = (parent: Element, ...names: string[]): Element[] =>
  [...parent.childNodes].filter((node): node is Element => names.includes(node.localName ?? ""));

function cellsOf(row: Element, heads: ReadonlyMap<number, string>): Cell[] {
  let column = 0;
  return childrenOf(row, "tc").map((element) => {
    const [merge] = elementsIn(element, "vMerge");
    const reachesDown = merge && merge.getAttribute("w:val") !== "restart";
    const fields = formFieldsIn(element).filter(isUntouched);
    const shown = new Set(fields.flatMap(({ texts }) => texts));
    const hasFields = fields.length > 0;
    const own = elementsIn(element, "t").map((piece) => (shown.has(piece) ? "" : piece.textContent));
    const text = reachesDown ? (heads.get(column) ?? "") : plainName(own.join(""));
    const isOther = (name: string) =>
      elementsIn(element, name).length > 0 && !(hasFields && name === "fldChar");
    const isFree = !text && !reachesDown && !OTHER_CONTENT.some(isOther);
    const cell = { element, column, text, isFree, hasFields, beginsWithRoom: beginsWithRoom(own.join("")) };
    column += Number(elementsIn(element, "gridSpan")[0]?.getAttribute("w:val")) || 1;
    return cell;
  });
}

/** In a run of its own: the words above it are often bold. */
function writeBelow(lineBreak: Element, text: string): void {
  const run = lineBreak.parentNode as Element;
  const [answer, rest] = [run.cloneNode(false), run.cloneNode(false)] as [Element, Element];
  for (const format of childrenOf(run, "rPr"))
    for (const part of [answer, rest]) part.appendChild(format.cloneNode(true));
  remove(...["b", "bCs"].flatMap((name) => elementsIn(answer, name)));
  answer.appendChild(elementLike(run, "t", text));
  while (lineBreak.nextSibling) rest.appendChild(lineBreak.nextSibling);
  run.parentNode?.insertBefore(rest, run.nextSibling);
  run.parentNode?.insertBefore(answer, rest);
}

function write(paragraph: Element, text: string): void {
  const run = elementLike(paragraph, "r");
  // Word types in the format of the paragraph's mark.
  const format = elementsIn(paragraph, "rPr").at(-1)?.cloneNode(true) as Element | undefined;
  if (format) {
    remove(...CHANGES_OF_MARK.flatMap((name) => elementsIn(format, name)));
    // In an empty row it may be tiny, so that the row is low.
    const sizes = ["sz", "szCs"].flatMap((name) => elementsIn(format, name));
    remove(...sizes.filter((size) => Number(size.getAttribute("w:val")) < LEAST_HALF_POINTS));
    // Below a heading it was typed in the heading's format.
    if (paragraph.previousSibling?.localName === "p")
      remove(...["b", "bCs"].flatMap((name) => elementsIn(format, name)));
    run.appendChild(format);
  }
  run.appendChild(elementLike(paragraph, "t", text));
  // Line breaks only make a cell higher.
  const high = childrenOf(paragraph, "r").find((one) => elementsIn(one, "br").length);
  paragraph.insertBefore(run, high ?? null);
}
