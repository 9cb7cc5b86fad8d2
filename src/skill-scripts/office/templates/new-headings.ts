/* A line of a new wording that begins with "#" becomes a heading, as those of the file begin in the extracted text. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { isStruckOut, MAIN } from "../word/clause-numbers.ts";
import { headingLevels } from "../word/contents.ts";
import { alignmentsIn, keepDirection, setLevel, sizesIn } from "../word/dressed-paragraphs.ts";
import { wordsIn } from "../word/faces.ts";
import { headingsByHand } from "../word/headings-by-hand.ts";
import { SIGNS } from "./differences.ts";
import { stylesIn } from "./new-paragraphs.ts";
import { childOf, childrenOf, linesOfParagraph, setText, textOfParagraph } from "./paragraphs.ts";
import { isOwn, runsAt, type Tracking, takeOut, trackFormat } from "./tracked-changes.ts";

const LEVELS = 6;
const HEADING = /^(#{1,6})\s+(?=\S)/;
/** Signs that no text has stand before these lines until they are in the file, one for each level (`SIGNS`). */
const FIRST = 0x10e010;
const SIGN = /[\u{10E010}-\u{10E015}]/gu;
const levelOfSign = (sign: string) => (sign.codePointAt(0) ?? 0) - FIRST + 1;
const OF_PLACE = ["rPr", "sectPr", "pPrChange"];
/** Other looks belong to one word, as italics do. */
const OF_HEADING = ["rFonts", "b", "bCs", "caps", "smallCaps", "color", "sz", "szCs"];

export const hasHeading = (wording: string): boolean => wording.search(SIGN) >= 0;

/** Where the file itself has such a line, it stays. */
export const partHeadings = (changes: Readonly<Record<string, string>>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(changes).map(([phrase, text]) => {
      const signed = (line: string) =>
        line.replace(HEADING, (_, signs: string) => String.fromCodePoint(FIRST + signs.length - 1));
      return [phrase, HEADING.test(phrase) ? text : text.split("\n").map(signed).join("\n")];
    }),
  );

/** To be called before the wording changes, and its answer after that. */
export async function watchNewHeadings(
  file: OfficePackage,
  parts: readonly Document[],
  wordings: readonly string[],
) {
  const [body] = wordings.some(hasHeading) && file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  if (!body) return null;
  const paragraphs = () => childrenOf(body).filter(({ localName }) => localName === "p");
  const likeOf = await looksOfHeadings(file, paragraphs());
  const isTitle = await titlesIn(file);
  const bare = (line: string) => line.replace(SIGNS, "").trim();
  const lines = new Set(
    wordings
      .flatMap((text) => text.split("\n"))
      .filter(hasHeading)
      .map(bare),
  );
  return (tracking: Tracking | null) => {
    for (const paragraph of paragraphs()) {
      const line = linesOfParagraph(paragraph);
      const [sign = ""] = line;
      if (!hasHeading(sign) || !lines.has(bare(line))) continue;
      for (const run of runsAt(paragraph, 0, sign.length)) takeOut(run);
      const [level, like] = [levelOfSign(sign), likeOf(levelOfSign(sign))];
      if (isTitle(paragraph, like))
        trackFormat(paragraph, "pPr", { tracking, change: () => makeHeading(paragraph, level) });
      else wearHeading(paragraph, like, tracking);
    }
    // In a table or within a sentence, "# 5" is a text.
    for (const piece of parts.flatMap((part) => elementsIn(part, "t")))
      if (piece.textContent && hasHeading(piece.textContent))
        setText(
          piece,
          piece.textContent.replace(SIGN, (sign) => `${"#".repeat(levelOfSign(sign))} `),
        );
  };
}

interface Like {
  /** Undefined where their style tells Word that they are headings. */
  readonly level: number | undefined;
  /** Undefined for a line that is only bold. */
  readonly format: Element | undefined;
  readonly run: Element | undefined;
}

/** Those of that level, or else their style, where nobody has set any by hand. */
async function looksOfHeadings(file: OfficePackage, paragraphs: readonly Element[]) {
  const levelOf = await headingLevels(file);
  const known = paragraphs.filter(
    (one) => levelOf(one) !== null && textOfParagraph(one).trim() && !isStruckOut(one),
  );
  const hasOwnLevel = (one: Element) => elementsIn(one, "outlineLvl").length > 0;
  const byHand = known.every(hasOwnLevel) ? await headingsByHand(file, paragraphs) : [];
  const styles = byHand.length ? null : await stylesIn(file);
  const looks = Array.from({ length: LEVELS }, (_, index): Like => {
    const ofLevel = known.find((one) => levelOf(one) === index + 1);
    const heading = ofLevel ?? byHand[index];
    const format = elementLike(paragraphs[0] as Element, "pPr");
    if (heading) {
      const [first] = wordsIn(heading);
      const look = first && childOf(first.parentNode as Element, "rPr");
      return {
        level: ofLevel ? undefined : index + 1,
        format: (childOf(heading, "pPr") ?? format).cloneNode(true) as Element,
        run: look?.cloneNode(true) as Element | undefined,
      };
    }
    const isNamed = (style: Element) =>
      childOf(style, "name")?.getAttribute("w:val")?.toLowerCase() === `heading ${index + 1}`;
    const id = styles && elementsIn(styles, "style").find(isNamed)?.getAttribute("w:styleId");
    if (id) {
      (format.appendChild(elementLike(format, "pStyle")) as Element).setAttribute("w:val", id);
      return { level: undefined, format, run: undefined };
    }
    const run = elementLike(format, "rPr");
    for (const name of ["b", "bCs"]) run.appendChild(elementLike(run, name));
    return { level: index + 1, format: undefined, run };
  });
  return (level: number) => looks[level - 1] as Like;
}

/** Tells a line that stands out more than headings do, such as the title of a paper in a book, and so keeps its own look. */
async function titlesIn(file: OfficePackage): Promise<(paragraph: Element, like: Like) => boolean> {
  if (!(await stylesIn(file))) return () => false;
  const [sizeOf, alignmentOf] = [await sizesIn(file), await alignmentsIn(file)];
  return (paragraph, like) => {
    const larger = sizeOf(paragraph) - sizeOf(lineLike(like, paragraph));
    return larger > 0 || (larger === 0 && alignmentOf(paragraph) === "center");
  };
}

function lineLike({ format, run }: Like, sibling: Element): Element {
  const line = elementLike(sibling, "p");
  if (format) line.appendChild(format.cloneNode(true));
  const words = line.appendChild(elementLike(sibling, "r"));
  if (run) words.appendChild(run.cloneNode(true));
  return line;
}

/** Gives `element` the settings of `like`, but for those that are its own. */
function putSettings(
  element: Element,
  name: "pPr" | "rPr",
  { like, isOwn: isKept }: { readonly like: Element | undefined; readonly isOwn: (one: Element) => boolean },
): void {
  const own = childOf(element, name) ?? elementLike(element, name);
  if (!own.parentNode) element.insertBefore(own, element.firstChild);
  remove(...childrenOf(own).filter((one) => !isKept(one)));
  const next = own.firstChild;
  for (const one of like ? childrenOf(like) : [])
    if (!isKept(one)) own.insertBefore(one.cloneNode(true), next);
}

/** By this a table of contents and the navigation of Word know a heading that looks as one by hand. */
function makeHeading(paragraph: Element, level: number): void {
  const format = childOf(paragraph, "pPr") ?? elementLike(paragraph, "pPr");
  if (!format.parentNode) paragraph.insertBefore(format, paragraph.firstChild);
  setLevel(format, level - 1);
}

function wearHeading(
  paragraph: Element,
  { level, format, run: look }: Like,
  tracking: Tracking | null,
): void {
  const isOfPlace = ({ localName }: Element) => OF_PLACE.includes(localName ?? "");
  const taken = format ? OF_HEADING : OF_HEADING.slice(1, 3);
  const isOfWords = ({ localName }: Element) => !taken.includes(localName ?? "");
  trackFormat(paragraph, "pPr", {
    tracking,
    change: () => {
      const direction = childOf(childOf(paragraph, "pPr") ?? paragraph, "bidi");
      if (format) putSettings(paragraph, "pPr", { like: format, isOwn: isOfPlace });
      // A mere style knows nothing of the text around it.
      keepDirection(childOf(paragraph, "pPr") ?? paragraph, direction);
      if (level) makeHeading(paragraph, level);
    },
  });
  for (const run of elementsIn(paragraph, "r").filter((one) => elementsIn(one, "t").length))
    trackFormat(run, "rPr", {
      tracking: tracking && !isOwn(run, "ins", tracking) ? tracking : null,
      change: () => putSettings(run, "rPr", { like: look, isOwn: isOfWords }),
    });
}
