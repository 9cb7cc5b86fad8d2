/* How letters look to a reader, wherever Word has that from: the words themselves, their style, or all the file. */
import type { Document, Element } from "@xmldom/xmldom";
import { hasChinese, hasReversedLetter } from "../look.ts";
import { elementsIn } from "../office-package.ts";
import { NOT_SET, settingOf } from "../templates/looks.ts";
import { childOf, childrenOf, nearest, piecesOf } from "../templates/paragraphs.ts";

const SEEN = ["b", "i", "u", "caps", "smallCaps", "color", "highlight", "shd", "sz"];
/** Word draws Arabic by formats of its own. */
const SEEN_IN_ARABIC = ["bCs", "iCs", "szCs"];

type Settings = ReadonlyMap<string, string>;

/** Of one run or style. */
function settingsIn(format: Element | undefined): [string, string][] {
  const faces = format && childOf(format, "rFonts");
  const typefaces = ["ascii", "eastAsia", "cs"].flatMap((script): [string, string][] => {
    const theme = faces?.getAttribute(script === "cs" ? "w:cstheme" : `w:${script}Theme`);
    const name = theme || faces?.getAttribute(`w:${script}`);
    return name ? [[script, name]] : [];
  });
  const others = (format ? childrenOf(format) : [])
    .filter(({ localName }) => [...SEEN, ...SEEN_IN_ARABIC].includes(localName ?? ""))
    .map((one): [string, string] => [one.localName ?? "", settingOf(one)]);
  return [...typefaces, ...others];
}

/** Tells the looks of pieces of text apart. Without the `styles` of the file, by what is set at the words alone. */
export function facesIn(styles: Document | null): (piece: Element) => string {
  const looksOf = looksIn(styles);
  return (piece) => looksOf(piece).join("|");
}

/** Of a piece of text. One of the file's theme has the name of its place there, such as `minorHAnsi`. */
export function typefacesIn(styles: Document | null): (piece: Element) => string {
  const looksOf = looksIn(styles);
  return (piece) => looksOf(piece)[0] ?? "";
}

/** The typeface stands first. */
function looksIn(styles: Document | null): (piece: Element) => string[] {
  const settingsOf = settingsFor(styles);
  return (piece) => {
    const text = piece.textContent ?? "";
    const isArabic = hasReversedLetter(text);
    const names = [
      isArabic ? "cs" : hasChinese(text) ? "eastAsia" : "ascii",
      ...SEEN,
      ...(isArabic ? SEEN_IN_ARABIC : []),
    ];
    const seen = settingsOf(piece);
    return names.map((name) => (seen.get(name) ?? "").replace(NOT_SET, ""));
  };
}

/** All that holds for a piece of text, in each script. */
export function settingsFor(styles: Document | null): (piece: Element) => Settings {
  const all = styles ? elementsIn(styles, "style") : [];
  const byId = new Map(all.map((one) => [one.getAttribute("w:styleId"), one]));
  const isUsual = (one: Element) =>
    one.getAttribute("w:type") === "paragraph" && Boolean(one.getAttribute("w:default"));
  const usual = all.find(isUsual)?.getAttribute("w:styleId") ?? "";
  const [defaults] = styles ? elementsIn(styles, "rPrDefault") : [];
  const known = new Map<string, Settings>();
  const ofStyle = (id: string): Settings => {
    const [style, settings] = [byId.get(id), known.get(id)];
    if (settings || !style) return settings ?? new Map();
    // A style may be based on itself.
    known.set(id, new Map());
    const base = childOf(style, "basedOn")?.getAttribute("w:val") ?? "";
    const own = new Map([...ofStyle(base), ...settingsIn(childOf(style, "rPr"))]);
    known.set(id, own);
    return own;
  };
  const styleIn = (format: Element | undefined, name: string) =>
    (format && childOf(format, name)?.getAttribute("w:val")) ?? "";
  return (piece) => {
    const [paragraph, format] = [nearest(piece, ["p"]), childOf(piece.parentNode as Element, "rPr")];
    return new Map([
      ...settingsIn(defaults && childOf(defaults, "rPr")),
      ...ofStyle(styleIn(paragraph ? childOf(paragraph, "pPr") : undefined, "pStyle") || usual),
      ...ofStyle(styleIn(format, "rStyle")),
      ...settingsIn(format),
    ]);
  };
}

/** The pieces by which a paragraph is known: a number or a foreign name in a Chinese one often has another typeface. */
export function wordsIn(paragraph: Element): Element[] {
  const pieces = piecesOf(paragraph).filter(({ textContent }) => textContent?.trim());
  const withAny = (has: (text: string) => boolean) =>
    pieces.filter(({ textContent }) => has(textContent ?? ""));
  const [chinese, letters] = [withAny(hasChinese), withAny((text) => /\p{L}/u.test(text))];
  return chinese.length ? chinese : letters.length ? letters : pieces;
}

const OF_ONE_PLACE = ["sectPr", "pPrChange", "pageBreakBefore", "keepNext", "framePr", "rPr"];

/** Tells lines apart by their format, which names their style and their list, and by how their first words look. */
export function lookOfLine(paragraph: Element, faceOf: (piece: Element) => string): string {
  const format = childOf(paragraph, "pPr");
  const settings = format ? childrenOf(format) : [];
  const [first] = wordsIn(paragraph);
  return [
    ...settings.filter(({ localName }) => !OF_ONE_PLACE.includes(localName ?? "")),
    first && faceOf(first),
  ].join("");
}
