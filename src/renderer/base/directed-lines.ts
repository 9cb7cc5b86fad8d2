import {
  type Direction,
  directionOf,
  directionOfFirstWord,
  directionWithin,
  GROUPED_DIGITS,
  numbersOfLine,
} from "../../shared/text-direction/index.ts";

/** For `split`. A sign after another number belongs to a range or a date. Units that stand at the number stay there. */
const SIGNED_NUMBER =
  /(?<=^|[\s\p{Cf}\p{Ps}\p{Pi}\p{Sm}:،/])(?<![\p{N}\p{Sc}%٪°)]\p{Zs})([-−+]\p{Sc}?\d(?:[\d.,]*\d)?(?:\/?[\p{Sc}\p{sc=Latin}\d%٪°²³])*)/u;

export const withNumbersInOrder = (text: string): (string | HTMLElement)[] =>
  text
    .split(GROUPED_DIGITS)
    .flatMap((part, index) => (index % 2 ? inOrder(part) : part.split(SIGNED_NUMBER).map(keepEachSecond)));

const keepEachSecond = (part: string, index: number) => (index % 2 ? inOrder(part) : part);

const inOrder = (text: string) => directed("bdo", "ltr", [text]);

function directed(tag: "bdi" | "bdo", dir: "ltr" | "rtl", parts: readonly (string | Node)[]): HTMLElement {
  const element = document.createElement(tag);
  element.dir = dir;
  element.append(...parts);
  return element;
}

/** Keeps apart what Arabic words would turn. It is drawn only, so that a text can be copied as it is. */
function rightwardMark(): HTMLElement {
  const mark = document.createElement("span");
  mark.className = "runs-rightward";
  return mark;
}

/**
 * For a path or a command, which runs from the left. Two Arabic names with nothing but a slash between them would change
 * places.
 */
export const namesInOrder = (text: string): (string | HTMLElement)[] =>
  text
    .split(/(?<=[\p{sc=Arab}\p{sc=Hebr}٠-٩][^\p{L}/\\\n]*[/\\])/u)
    .flatMap((part, index) => [...(index > 0 ? [rightwardMark()] : []), ...withNumbersInOrder(part)]);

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

/** As "Subject: ", in the language of the page or of a mail. */
const LABEL = /^[^:：\n]{1,60}[:：]\s+(?=\S)/;
/** Between a name, its address, and what stands beside them. */
const BORDER = /( · | (?=<)|(?<=>), )/;

/**
 * Plain text, with its numbers in order, and a mark on each line that does not run as its first word does. With `hasLabels`,
 * what stands behind a label has directions of its own.
 */
export function directedLines(text: string, hasLabels = false): (string | HTMLElement)[] {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text)) return [text];
  const around = directionOf(text);
  return text.split(/(\n+)/).flatMap((line) => {
    const label = hasLabels ? (LABEL.exec(line)?.[0] ?? "") : "";
    if (label) return [label, ...line.slice(label.length).split(BORDER).flatMap(besideOthers)];
    // Among Arabic lines an English one may be a command.
    const direction = around === "rtl" ? directionOf(line) : directionWithin(around, line);
    const parts = inDirection(line, direction);
    return direction === directionOfFirstWord(line) ? parts : [directed("bdi", direction, parts)];
  });
}

/** Each runs in its own direction, so that the first one stands first. */
const besideOthers = (part: string, index: number) =>
  index % 2 ? part : directed("bdi", directionOf(part), inDirection(part, directionOf(part)));

const inDirection = (line: string, direction: Direction) =>
  direction === "rtl" ? withNumbersInOrder(line) : fromTheLeft(line);

function fromTheLeft(line: string): (string | HTMLElement)[] {
  const places = [0, ...numbersOfLine(line)];
  return places.flatMap((place, index) => [
    ...(index > 0 ? [rightwardMark()] : []),
    ...namesInOrder(line.slice(place, places[index + 1])),
  ]);
}

/** For what a user, a model or a file has written, in whatever language. */
export const writeWords = (element: Element, text: string): void =>
  element.replaceChildren(...directedLines(text));
