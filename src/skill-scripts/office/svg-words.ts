import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { DOMParser, type Document, type Element, onErrorStopParsing, XMLSerializer } from "@xmldom/xmldom";
import { asDrawnLine, directionOf, directionOfLines } from "../../shared/text-direction/index.ts";
import { decodePercents } from "../../shared/values/index.ts";
import { hasSharedLetters, isSharedLanguage, languageOfText } from "./language-of-text.ts";
import { hasReversedLetter } from "./look.ts";
import { elementsIn } from "./office-package.ts";

const ANCHOR = /(?<![\w-])text-anchor\s*:\s*(\w+)/;
const TURNED: Readonly<Record<string, string>> = { start: "end", end: "start" };

/**
 * An SVG file as it is drawn. The library reads every text from the left, so a telephone number behind an Arabic word would be
 * turned around, and takes the letters of whichever country it finds first. All others stay as they are.
 */
export function drawableSvg(file: string): string | Buffer {
  const written = readFileSync(file, "utf8");
  if (!hasReversedLetter(written) && !hasSharedLetters(written)) return file;
  const svg = readableSvg(file);
  // The library will say what is wrong with it.
  if (!svg) return file;
  for (const image of elementsIn(svg, "image")) takeAlong(image, path.dirname(file));
  return Buffer.from(new XMLSerializer().serializeToString(svg));
}

/** With texts that say their language, and their numbers in order. Null for what is damaged. */
export function readableSvg(file: string): Document | null {
  const svg = parsed(readFileSync(file, "utf8"));
  if (!svg) return null;
  sayLanguagesIn(svg);
  const texts = elementsIn(svg, "text").map((text) => ({ text, lines: linesOf(text) }));
  const around = directionOfLines(texts.flatMap(({ lines }) => lines.map(wordsOf)).join("\n"));
  for (const { text, lines } of texts) {
    const turned = lines.filter((line) => hasReversedLetter(wordsOf(line)) && setInOrder(line, around));
    // The library sets the parts of a line side by side, from where the element begins.
    if (turned.some((line) => line.length > 1)) beginOnTheRight(text);
  }
  return svg;
}

/** One that a web page shows: a browser gives it no language from there. Null for one that is missing or damaged. */
export function svgWithLanguages(file: string): string | null {
  const svg = existsSync(file) ? parsed(readFileSync(file, "utf8")) : null;
  if (!svg) return null;
  sayLanguagesIn(svg);
  return new XMLSerializer().serializeToString(svg);
}

/** Texts, and parts of them. */
export const elementsWithWords = (svg: Document): Element[] =>
  ["text", "tspan"].flatMap((name) => elementsIn(svg, name)).filter((one) => ownWords(one).trim());

const ownWords = (element: Element): string =>
  Array.from(element.childNodes, (node) => (node.nodeType === node.TEXT_NODE ? node.nodeValue : "")).join("");

function sayLanguagesIn(svg: Document): void {
  const texts = elementsWithWords(svg);
  const around = languageOfText(texts.map(ownWords).join("\n"));
  if (!around) return;
  const saidOf = (text: Element) => closest(text, (one) => one.getAttribute("xml:lang") ?? "");
  for (const text of texts.filter((one) => !isSharedLanguage(saidOf(one)))) {
    const language = languageOfText(ownWords(text), around);
    if (language) text.setAttribute("xml:lang", language);
  }
}

function parsed(svg: string): Document | null {
  try {
    return new DOMParser({ onError: onErrorStopParsing }).parseFromString(svg, "image/svg+xml");
  } catch {
    return null;
  }
}

type Words = { data: string };

const wordsOf = (line: readonly Words[]): string => line.map(({ data }) => data).join("");

/** Of an element `text`. A part that has a place of its own begins another line. */
function linesOf(text: Element): Words[][] {
  const lines: Words[][] = [[]];
  const read = (element: Element) => {
    if (element.hasAttribute("x")) lines.push([]);
    for (const node of element.childNodes)
      if (node.nodeType === node.ELEMENT_NODE) read(node as Element);
      else if (node.nodeValue?.trim()) lines.at(-1)?.push(node as unknown as Words);
  };
  read(text);
  return lines.filter((line) => line.length > 0);
}

/** Answers whether the line is read from the right. */
function setInOrder(line: readonly Words[], around: "ltr" | "rtl"): boolean {
  const isReversed = directionOf(wordsOf(line), around) === "rtl";
  const inOrder = asDrawnLine(
    line.map(({ data }) => data),
    around,
  );
  for (const [index, words] of line.entries()) words.data = inOrder[index] ?? "";
  return isReversed;
}

/** Where it stands stays as it is: "start" now means the right end. */
function beginOnTheRight(text: Element): void {
  if (closest(text, (one) => one.getAttribute("direction") ?? "") === "rtl") return;
  const anchorOf = (one: Element) =>
    ANCHOR.exec(one.getAttribute("style") ?? "")?.[1] ?? one.getAttribute("text-anchor") ?? "";
  text.setAttribute("text-anchor", closest(text, anchorOf) || "start");
  text.setAttribute("direction", "rtl");
  for (const one of [text, ...elementsIn(text, "tspan")]) {
    const anchor = TURNED[anchorOf(one)];
    const style = one.getAttribute("style");
    if (anchor) one.setAttribute("style", `${style ? `${style};` : ""}text-anchor:${anchor}`);
  }
}

function closest(element: Element, read: (one: Element) => string): string {
  for (let one: Element | null = element; one?.getAttribute; one = one.parentNode as Element | null) {
    const found = read(one);
    if (found) return found;
  }
  return "";
}

/** The library finds pictures beside a file only, and this is one no more. */
function takeAlong(image: Element, folder: string): void {
  for (const name of ["href", "xlink:href"]) {
    const link = image.getAttribute(name);
    if (!link || /^\w{2,}:/.test(link)) continue;
    try {
      const data = readFileSync(path.resolve(folder, decodePercents(link))).toString("base64");
      const type = /\.svg$/i.test(link) ? "image/svg+xml" : "";
      image.setAttribute(name, `data:${type};base64,${data}`);
    } catch {
      // It would have been missing from the picture anyway.
    }
  }
}
