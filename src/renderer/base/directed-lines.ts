import {
  arabicQuotationsApart,
  type Direction,
  directionOf,
  directionOfFirstWord,
  directionOfLine,
  numbersOfLine,
  partsInOrder,
} from "../../shared/text-direction/index.ts";
import { directionAround } from "./surroundings.ts";

/** In letters. A longer expression goes on in the next line, where it would not fit into a narrow window. */
const LONGEST_IN_LINE = 40;

function keptInOrder(text: string, content: string | Node = text): HTMLElement {
  const kept = directed("bdo", "ltr", [content]);
  if (text.length > LONGEST_IN_LINE) kept.className = "is-long";
  return kept;
}

export const withNumbersInOrder = (text: string): (string | HTMLElement)[] =>
  partsInOrder(text).map((part, index) => (index % 2 ? keptInOrder(part) : part));

/** The same for the texts that make up one line. */
export const keepNumbersOfLineInOrder = (texts: readonly Text[]): void =>
  keepParts(texts, partsInOrder, keptInOrder);

/** For the texts that make up one line from the left. */
export const keepQuotationsOfLine = (texts: readonly Text[]): void =>
  keepParts(texts, arabicQuotationsApart, (_, content) => quotation([content]));

/** Puts an element around each part of a line that stands at an odd place. */
function keepParts(
  texts: readonly Text[],
  partsOf: (line: string) => string[],
  kept: (text: string, content: Node) => HTMLElement,
): void {
  let end = 0;
  const ends = texts.map(({ length }) => (end += length));
  const parts = partsOf(texts.map(({ data }) => data).join(""));
  for (const [index, part] of [...parts.entries()].reverse()) {
    const start = end - part.length;
    const [first, last] = [ends.findIndex((one) => one > start), ends.findIndex((one) => one >= end)];
    const [from, to] = [texts[first], texts[last]];
    if (index % 2 && from && from === to) {
      // Much faster than a range, each of which has to follow all later changes of the page.
      const own = from.splitText(start - (ends[first - 1] ?? 0));
      own.splitText(part.length);
      from.after(kept(part, own));
    } else if (index % 2 && from && to) {
      const range = document.createRange();
      range.setStart(from, start - (ends[first - 1] ?? 0));
      range.setEnd(to, end - (ends[last - 1] ?? 0));
      range.insertNode(kept(part, range.extractContents()));
    }
    end = start;
  }
}

function quotation(parts: readonly (string | Node)[]): HTMLElement {
  const quoted = directed("bdi", "rtl", parts);
  quoted.className = "is-quoted";
  return quoted;
}

function directed(tag: "bdi" | "bdo", dir: "ltr" | "rtl", parts: readonly (string | Node)[]): HTMLElement {
  const element = document.createElement(tag);
  element.dir = dir;
  element.append(...parts);
  return element;
}

/** Drawn only, so that a text can be copied as it is. */
function markOf(className: string): HTMLElement {
  const mark = document.createElement("span");
  mark.className = className;
  return mark;
}

/** Keeps apart what Arabic words would turn. */
export const rightwardMark = () => markOf("runs-rightward");

const BEHIND_NAME = /(?<=[\p{sc=Arab}\p{sc=Hebr}٠-٩][^\p{L}/\\\n]*[/\\])/u;
/** In a sentence, the slash between two numbers is that of a date. */
const BEHIND_NAME_IN_LINE = new RegExp(`${BEHIND_NAME.source}(?<!\\p{Nd}/(?=\\p{Nd}))`, "u");

/**
 * For a path or a command, which runs from the left. Two Arabic names with nothing but a slash between them would change
 * places.
 */
export const namesInOrder = (
  text: string,
  inOrder = withNumbersInOrder,
  end = BEHIND_NAME,
): (string | HTMLElement)[] =>
  text.split(end).flatMap((part, index) => [...(index > 0 ? [rightwardMark()] : []), ...inOrder(part)]);

/** In the name of a file, groups of digits are no range, and a date stands as it is written. */
export const fileNameInOrder = (name: string): (string | HTMLElement)[] =>
  /[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(name) ? namesInOrder(name, digitsInOrder) : namesInOrder(name);

/** Behind a Latin letter, as in "Q4-2026.xlsx", digits keep their order, and would lose it in an element of their own. */
const DIGITS = /(?<!\p{sc=Latin}[^\p{sc=Arabic}\p{sc=Hebrew}]*)(\d+(?:[-._][\p{sc=Latin}\d]+)+)/u;

const digitsInOrder = (name: string): (string | HTMLElement)[] =>
  partsInOrder(name).flatMap((part, index) =>
    index % 2
      ? [keptInOrder(part)]
      : part.split(DIGITS).map((own, place) => (place % 2 ? keptInOrder(own) : own)),
  );

/** For the texts that make up one line from the left. Each number stays behind the Arabic name that it was written behind. */
export function keepNumbersBehindNames(texts: readonly Text[]): void {
  const places = numbersOfLine(texts.map(({ data }) => data).join(""));
  let end = 0;
  for (const text of texts) {
    const start = end;
    end += text.length;
    for (const place of places.filter((one) => one >= start && one < end).reverse())
      (place > start ? text.splitText(place - start) : text).before(rightwardMark());
  }
}

/** Between a name, its address, and what stands beside them. */
const BORDER = /( · | (?=<)|(?<=>), )/;

/** Plain text, with its numbers in order, and a mark on each line that does not run as its first word does. */
export function directedLines(text: string, whole?: Direction): (string | HTMLElement)[] {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text)) return [text];
  const around = whole ?? directionOf(text, directionAround());
  return text.split(/(\n+)/).flatMap((line) => {
    if (!/[\p{L}\p{N}]/u.test(line)) return [line];
    // A telephone number alone stands where the lines around it do.
    const isOwn = /\p{L}/u.test(line) || !text.includes("\n");
    const direction = isOwn ? directionOfLine(around, line) : around;
    const parts = inDirection(line, direction);
    // Lines that stand in one block begin on the side of their first sign, and what stands in an element is none.
    return direction === directionOfFirstWord(line)
      ? parts
      : [markOf(`begins-${direction}`), directed("bdi", direction, parts)];
  });
}

/** What stands behind a label, whatever that is written in. */
export function besideLabel(text: string, whole?: Direction): HTMLElement {
  const direction = whole ?? directionOf(text, directionAround());
  return directed("bdi", direction, inDirection(text, direction));
}

/** As "Send mail: …", in the language of the page. */
const LABEL = /^[^:：\n]{1,60}[:：]\s+(?=\S)/;

/** For a line of the application's own, which may begin with a label. In a text of others that is no label. */
export function labelledLine(line: string): (string | HTMLElement)[] {
  const [label] = LABEL.exec(line) ?? [];
  return label ? [label, ...besideEachOther(line.slice(label.length))] : directedLines(line);
}

/** People or facts beside each other. Each runs in its own direction, so that the first one stands first. */
export const besideEachOther = (row: string): (string | HTMLElement)[] =>
  row.split(BORDER).map((part, index) => (index % 2 ? part : besideLabel(part)));

const inDirection = (line: string, direction: Direction) =>
  direction === "rtl" ? withNumbersInOrder(line) : fromTheLeft(line);

const fromTheLeft = (line: string): (string | HTMLElement)[] =>
  arabicQuotationsApart(line).flatMap((part, index) =>
    index % 2 ? quotation(withNumbersInOrder(part)) : withNamesInPlace(part),
  );

function withNamesInPlace(line: string): (string | HTMLElement)[] {
  const places = [0, ...numbersOfLine(line)];
  return places.flatMap((place, index) => [
    ...(index > 0 ? [rightwardMark()] : []),
    ...namesInOrder(line.slice(place, places[index + 1]), withNumbersInOrder, BEHIND_NAME_IN_LINE),
  ]);
}

/** For what a user, a model or a file has written, in whatever language. */
export const writeWords = (element: Element, text: string): void =>
  element.replaceChildren(...directedLines(text));
