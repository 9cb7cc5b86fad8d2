/* Office programs cut a paragraph into runs wherever they like, so a phrase is found in the joined text. */
import type { Document, Element } from "@xmldom/xmldom";
import { hasReversedLetter } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { releaseControl } from "./content-controls.ts";
import { type ChangesOf, plainChanges, SIGNS } from "./differences.ts";

const TEXT_PARTS =
  /^(?:word\/(?:document|header\d*|footer\d*|footnotes|endnotes)|ppt\/(?:slides|notesSlides)\/[\w-]+|xl\/(?:sharedStrings|worksheets\/\w+))\.xml$/;

/** A paragraph, a workbook's shared text, and a text inside a cell. */
export const PARAGRAPH_NAMES = ["p", "si", "is"];

export const namesOfTextParts = (file: OfficePackage) => file.names(TEXT_PARTS);

export const textPartsOf = (file: OfficePackage) =>
  Promise.all(namesOfTextParts(file).map((name) => file.part(name)));

/** Word's settings need no value for that. */
export const isOn = (setting: Element | undefined): boolean =>
  setting !== undefined && !/^(?:0|false|off)$/.test(setting.getAttribute("w:val") ?? "");

/** With `parent` itself, when it is one. */
export const paragraphsIn = (parent: Document | Element): Element[] =>
  PARAGRAPH_NAMES.flatMap((name) => [
    ...(parent.localName === name ? [parent as Element] : []),
    ...elementsIn(parent, name),
  ]);

export function nearest(element: Element, names: readonly string[]): Element | null {
  for (let parent = element.parentNode; parent; parent = parent.parentNode)
    if (names.includes(parent.localName ?? "")) return parent as Element;
  return null;
}

/** Not in a text box inside it, which has paragraphs of its own, nor in what somebody has moved away, or a formula struck out. */
const isIn = (paragraph: Element, piece: Element) =>
  nearest(piece, [...PARAGRAPH_NAMES, "moveFrom", "del"]) === paragraph;

export const piecesOf = (paragraph: Element) =>
  elementsIn(paragraph, "t").filter((piece) => isIn(paragraph, piece));

export const textOfParagraph = (paragraph: Element) =>
  piecesOf(paragraph)
    .map((piece) => piece.textContent)
    .join("");

/** What a reader sees beside the words: pictures, charts, formulas of older programs, and signs. */
const BESIDE_TEXT = ["drawing", "pict", "object", "sym", "pgNum"];
export const thingsBesideText = (block: Element) => BESIDE_TEXT.flatMap((name) => elementsIn(block, name));
export const hasOtherThanText = (block: Element) => thingsBesideText(block).length > 0;

export const hasFormula = (block: Element) => elementsIn(block, "oMath").length > 0;

export const wordsBesideFormulas = (paragraph: Element) =>
  piecesOf(paragraph)
    .filter((piece) => !nearest(piece, ["oMath"]))
    .map(({ textContent }) => textContent)
    .join("")
    .trim();

const isLineEnd = (one: Element) =>
  one.nodeName === "w:br" && !one.getAttribute("w:type") && !nearest(one, ["del"]);

/** With the ends of its lines, which a phrase may go over. On a slide they stand outside of the runs. */
export const piecesAndBreaksOf = (paragraph: Element) =>
  elementsIn(paragraph, "*").filter(
    (one) => (one.localName === "t" || isLineEnd(one)) && isIn(paragraph, one),
  );

export const textOfPiece = (piece: Element) => (piece.localName === "br" ? "\n" : (piece.textContent ?? ""));

/** With the ends of its lines. */
export const linesOfParagraph = (paragraph: Element): string =>
  piecesAndBreaksOf(paragraph).map(textOfPiece).join("");

const isTab = (one: Element) => one.localName === "tab" && one.parentNode?.localName === "r";

/** As a phrase names them. `signOf` may have a sign for what is no text. */
export function linesWithTabs(paragraph: Element, signOf?: (one: Element) => string): string {
  const pieces = piecesAndBreaksOf(paragraph);
  if (!signOf && !elementsIn(paragraph, "tab").some(isTab)) return pieces.map(textOfPiece).join("");
  const own = new Set(pieces);
  return elementsIn(paragraph, "*")
    .map((one) => {
      if (own.has(one)) return textOfPiece(one);
      return isTab(one) && nearest(one, ["p", "del"]) === paragraph ? "\t" : (signOf?.(one) ?? "");
    })
    .join("");
}

/** What somebody has typed to set a paragraph in. */
export function blanksBefore(paragraph: Element): string {
  let blanks = "";
  for (const one of elementsIn(paragraph, "*")) {
    if (one.localName === "tab" && one.parentNode?.localName === "r") blanks += "\t";
    if (one.localName !== "t") continue;
    const text = (one.textContent ?? "").replace(SIGNS, "");
    blanks += /^\s*/.exec(text)?.[0] ?? "";
    if (text.trim()) return blanks;
  }
  return "";
}

/** The formula that a piece of text belongs to, with what sets it on a line of its own. */
export const formulaAround = (piece: Element | undefined): Element | null =>
  piece?.namespaceURI?.endsWith("/math")
    ? (nearest(piece, ["oMathPara"]) ?? nearest(piece, ["oMath"]))
    : null;

/** An empty text right before or behind a formula, which looks like the words around it. */
export function textBeside(formula: Element, paragraph: Element, isBehind: boolean): Element {
  const [run, text] = [elementLike(paragraph, "r"), elementLike(paragraph, "t")];
  const format = childrenOf(paragraph).find(({ localName }) => localName === "r");
  const look = format && childOf(format, "rPr");
  if (look) run.appendChild(look.cloneNode(true));
  formula.parentNode?.insertBefore(run, isBehind ? formula.nextSibling : formula);
  run.appendChild(text);
  return text;
}

/** An empty text right behind a footnote's mark or the like, which looks like the words before that, or else like the first ones. */
export function textBehind(mark: Element, paragraph: Element): Element {
  const [run, text] = [elementLike(paragraph, "r"), elementLike(paragraph, "t")];
  const all = elementsIn(paragraph, "*");
  const pieces = piecesOf(paragraph);
  const piece = pieces.findLast((one) => all.indexOf(one) < all.indexOf(mark)) ?? pieces[0];
  const look = piece && childOf(piece.parentNode as Element, "rPr");
  if (look) run.appendChild(look.cloneNode(true));
  run.appendChild(text);
  const place = nearest(mark, ["r"]) ?? mark;
  place.parentNode?.insertBefore(run, place.nextSibling);
  return text;
}

/** Words, or a letter that no formula has. What goes on with a formula, such as "+1" or "+2xy", is none. */
const WORDS = /\n|[^\P{L}\p{sc=Latin}\p{sc=Greek}]|\s\p{L}{2}|^\p{L}{2,}\s|\p{L}{4}/u;

/** Those of Word whose whole text was replaced by one with an empty line. */
export const filledWithSeveral = new WeakSet<Element>();

/**
 * Only what differs is written anew, in the run in which it began, so that footnotes and references to other clauses keep
 * their places. Null from `replacementOf` leaves a match.
 */
export function replaceInParagraph(
  paragraph: Element,
  pattern: RegExp,
  replacementOf: (match: RegExpMatchArray) => string | null,
  changesOf: ChangesOf = plainChanges,
): void {
  const pieces = piecesAndBreaksOf(paragraph);
  const before = pieces.map(textOfPiece);
  const after = [...before];
  const outside: { readonly first: Covered & { from: number }; usual: Element; added: string }[] = [];
  const put = (start: number, removed: string, added: string) => {
    let offset = 0;
    const covered = before.flatMap(({ length }, index) => {
      const [from, to] = [start - offset, start + removed.length - offset];
      offset += length;
      const piece = pieces[index];
      if (to <= 0 || from >= length || !piece) return [];
      return { piece, index, from, to, letters: Math.min(to, length) - Math.max(from, 0) };
    });
    const [first] = covered;
    const usual = first && usualOf(covered);
    const link = first && linkAround(first.piece);
    const isWhole = first?.letters === before[first?.index ?? 0]?.length;
    const isBeyondLink = link && covered.some(({ piece }) => linkAround(piece) !== link);
    // Else all new words would be bold, as the end of the price that they begin with was.
    const isOutside = isBeyondLink || (!isWhole && usual && isOtherLook(usual, first.piece));
    if (added && isOutside && usual) outside.push({ first, usual, added });
    for (const { index, from, to } of covered) {
      const text = after[index] ?? "";
      const fresh = from >= 0 && !isOutside ? added : "";
      after[index] = text.slice(0, Math.max(0, from)) + fresh + text.slice(to);
    }
    // Else a translated paragraph would be bold to its end, as the "Note:" is that it began with.
    if (isWhole && usual && usual !== first.piece) lookLike(first.piece, usual);
  };
  const formulas = pieces.map(formulaAround);
  const formulaAt = (place: number) => {
    let end = 0;
    for (const [index, { length }] of before.entries()) {
      end += length;
      if (place >= 0 && place < end) return formulas[index] ?? null;
    }
    return null;
  };
  const whole = before.join("");
  // From the end, so that the earlier matches keep their places.
  for (const match of [...whole.matchAll(pattern)].reverse()) {
    const replacement = replacementOf(match);
    if (replacement === null) continue;
    if (paragraph.nodeName === "w:p" && whole.trim() === match[0] && /\n\s*\n/.test(replacement))
      filledWithSeveral.add(paragraph);
    for (const { at, removed, added, behind } of changesOf(match, replacement).toReversed()) {
      if (behind) {
        setText(textBehind(behind, paragraph), added);
        continue;
      }
      const start = match.index + at;
      const isInFront = !removed && at === 0;
      const formula = formulaAt(removed || isInFront ? start : start - 1);
      const isAtEdge = formula !== formulaAt(isInFront ? start - 1 : start + removed.length);
      // Nothing is left of its fractions and roots then.
      const isReplaced =
        formula !== formulaAt(start - 1) && formulas.filter((one) => one === formula).length > 1;
      if (formula && isAtEdge && (WORDS.test(added) || (removed && isReplaced))) {
        setText(textBeside(formula, paragraph, !isInFront), added);
        if (removed) put(start, removed, "");
        continue;
      }
      // What is only added joins the letter beside it, and so one run.
      const beside = removed ? "" : match[0].charAt(Math.max(0, at - 1));
      if (at && beside) put(match.index + at - 1, beside, beside + added);
      else put(match.index + at, removed || beside, added + beside);
    }
  }
  for (const { first, usual, added } of outside) {
    const [run, text] = [elementLike(first.piece, "r"), elementLike(first.piece, "t")];
    const [own, look] = [first.piece.parentNode as Element, childOf(usual.parentNode as Element, "rPr")];
    if (look) run.appendChild(look.cloneNode(true));
    own.parentNode?.insertBefore(run, first.from > 0 ? own.nextSibling : own);
    leaveLink(run);
    run.appendChild(text);
    setText(text, added);
  }
  const emptied: Element[] = [];
  pieces.forEach((piece, index) => {
    if (after[index] === before[index]) return;
    if (!after[index]) emptied.push(piece.parentNode as Element);
    const format = piece.prefix === "w" && childOf(piece.parentNode as Element, "rPr");
    // Dots or a name in braces have no format for the Arabic that takes their place.
    if (format && hasReversedLetter(after[index] ?? "") && !hasReversedLetter(before[index] ?? ""))
      formatArabic(format);
    setText(piece, after[index] ?? "");
  });
  for (const run of emptied) removeFieldAround(run);
  // Its roots and fractions would show as empty boxes.
  for (const formula of new Set(emptied.map((run) => formulaAround(run))))
    if (formula && !elementsIn(formula, "t").some((piece) => piece.textContent)) remove(formula);
}

export const linkAround = (piece: Element): Element | null => {
  const around = nearest(piece, ["hyperlink", ...PARAGRAPH_NAMES]);
  return around?.localName === "hyperlink" ? around : null;
};

/** What stands behind it in the link gets a link of its own. */
export function leaveLink(one: Element): void {
  const link = one.parentNode as Element;
  if (link.localName !== "hyperlink") return;
  const rest = link.cloneNode(false) as Element;
  while (one.nextSibling) rest.appendChild(one.nextSibling);
  link.parentNode?.insertBefore(one, link.nextSibling);
  if (rest.firstChild) one.parentNode?.insertBefore(rest, one.nextSibling);
  if (!link.firstChild) remove(link);
}

interface Covered {
  readonly piece: Element;
  readonly letters: number;
}

/** Of texts that one takes the place of, one that looks like most of their letters. A link has its own look. */
export function usualOf(covered: readonly Covered[]): Element | undefined {
  const lookOf = ({ piece }: Covered) => childOf(piece.parentNode as Element, "rPr");
  const isLink = (one: Covered) =>
    linkAround(one.piece) !== null || Boolean(childOf(lookOf(one) ?? one.piece, "hlinkClick"));
  const plain = covered.filter((one) => !isLink(one));
  const letters = new Map<string, number>();
  const all = plain.length ? plain : covered;
  for (const one of all) {
    const look = String(lookOf(one) ?? "");
    letters.set(look, (letters.get(look) ?? 0) + one.letters);
  }
  const most = Math.max(...letters.values());
  return all.find((one) => letters.get(String(lookOf(one) ?? "")) === most)?.piece;
}

/** Of words that are seen: a hidden note would take the new ones out of sight. */
function isOtherLook(usual: Element, first: Element): boolean {
  const [look, own] = [usual, first].map((piece) => childOf(piece.parentNode as Element, "rPr"));
  return String(look ?? "") !== String(own ?? "") && !(look && childOf(look, "vanish"));
}

function lookLike(piece: Element, model: Element): void {
  const [run, other] = [piece.parentNode as Element, model.parentNode as Element];
  if (run === other || run.parentNode !== other.parentNode || elementsIn(run, "t").length !== 1) return;
  const [own, format] = [childOf(run, "rPr"), childOf(other, "rPr")];
  // A long hidden note would take the new text out of sight.
  if (format && childOf(format, "vanish")) return;
  if (own) run.removeChild(own);
  if (format) run.insertBefore(format.cloneNode(true), run.firstChild);
}

/** Word draws Arabic by formats of its own, which many programs leave out. */
const FORMAT_OF_ARABIC = { b: "bCs", i: "iCs", sz: "szCs" };

export function formatArabic(format: Element): void {
  for (const [name, own] of Object.entries(FORMAT_OF_ARABIC)) {
    const usual = childOf(format, name);
    if (!usual || childOf(format, own)) continue;
    const copy = elementLike(usual, own);
    const value = usual.getAttribute("w:val");
    if (value) copy.setAttribute("w:val", value);
    format.insertBefore(copy, usual.nextSibling);
  }
}

/** For a number that keeps its order: its run is one from the left, for which Word has other formats than for the words around. */
export function formatAsArabic(format: Element): void {
  for (const [name, own] of Object.entries(FORMAT_OF_ARABIC)) {
    const [usual, arabic] = [childOf(format, name), childOf(format, own)];
    if (usual) remove(usual);
    if (!arabic) continue;
    const copy = elementLike(arabic, name);
    const value = arabic.getAttribute("w:val");
    if (value) copy.setAttribute("w:val", value);
    format.insertBefore(copy, arabic);
  }
  const fonts = childOf(format, "rFonts");
  const [font, theme] = ["w:cs", "w:cstheme"].map((name) => fonts?.getAttribute(name));
  for (const name of font || theme ? ["w:ascii", "w:hAnsi"] : []) {
    fonts?.removeAttribute(`${name}Theme`);
    if (font) fonts?.setAttribute(name, font);
    if (theme) fonts?.setAttribute(`${name}Theme`, theme);
  }
}

export const childrenOf = (element: Element): Element[] =>
  [...element.childNodes].filter((node): node is Element => node.nodeType === 1);

export const childOf = (element: Element, name: string) =>
  childrenOf(element).find(({ localName }) => localName === name);

/** Word would write its text again, behind the words that took its place. */
function removeFieldAround(shown: Element): void {
  const markOf = (run: Element) => elementsIn(run, "fldChar")[0]?.getAttribute("w:fldCharType");
  const runs = [...(shown.parentNode?.childNodes ?? [])].filter(
    (node): node is Element => node.localName === "r",
  );
  const place = runs.indexOf(shown);
  const separate = runs.findLastIndex((run, index) => index < place && markOf(run));
  const end = runs.findIndex((run, index) => index > place && markOf(run));
  const begin = runs.findLastIndex((run, index) => index < separate && markOf(run));
  const marks = [begin, separate, end].map((index) => runs[index] && markOf(runs[index]));
  if (marks.join() !== "begin,separate,end") return;
  if (runs.slice(separate, end).some((run) => elementsIn(run, "t").some((text) => text.textContent))) return;
  remove(...runs.slice(begin, end + 1));
}

export function releaseControlsAround(piece: Element): void {
  for (let control = nearest(piece, ["sdt"]); control; control = nearest(control, ["sdt"]))
    releaseControl(control);
}

export function setText(piece: Element, text: string): void {
  releaseControlsAround(piece);
  // XML cannot hold control characters, and Word refuses a file with one.
  const clean = text.replace(/(?![\t\n])\p{Cc}/gu, "");
  const lines = piece.prefix === "w" ? clean.split("\n") : [clean];
  lines.forEach((line, index) => {
    const element = elementLike(piece, "t", line);
    // Slides keep blanks anyway, and know no such attribute.
    if (piece.prefix !== "a") element.setAttribute("xml:space", "preserve");
    if (index) piece.parentNode?.insertBefore(elementLike(piece, "br"), piece);
    piece.parentNode?.insertBefore(element, piece);
  });
  piece.parentNode?.removeChild(piece);
}
