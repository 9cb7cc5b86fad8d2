/* Word has a language of its own for equations. TeX reaches it by way of MathML, which KaTeX writes. */
import { DOMParser, type Element } from "@xmldom/xmldom";
import { ImportedXmlComponent, type ParagraphChild } from "docx";
import katex from "katex";
import "katex/contrib/mhchem";
import {
  directionOfFirstWord,
  equationFromTheRight,
  hasReversedWord,
} from "../../../shared/text-direction/index.ts";
import { sumNotation } from "../../../shared/written-sums/index.ts";
import { errorText } from "../../base/index.ts";
import { refusal } from "../office-call.ts";
import type { Span } from "../text/manuscript.ts";

class Part extends ImportedXmlComponent {
  /** Each stretch of signs has a colour of its own, behind what it says of them as mathematics. */
  paint(colour: string): void {
    for (const child of this.root) if (child instanceof Part) child.paint(colour);
    if (this.rootKey !== "m:r") return;
    const look = new ImportedXmlComponent("w:rPr");
    const face = { "w:ascii": "Cambria Math", "w:hAnsi": "Cambria Math" };
    look.push(new ImportedXmlComponent("w:rFonts", face));
    look.push(new ImportedXmlComponent("w:color", { "w:val": colour }));
    this.root.splice(-1, 0, look);
  }
}

function part(name: string, ...children: readonly (Part | string)[]): Part {
  const element = new Part(`m:${name}`);
  for (const child of children) element.push(child);
  return element;
}

/** A property of an equation's part. */
const setting = (name: string, value: string) => new Part(`m:${name}`, { "m:val": value });

export function equation(tex: string, isDisplayed: boolean, colour?: string): ParagraphChild {
  const parts = partsOf([rootOf(tex, isDisplayed)]);
  const math = part("oMath", ...parts);
  if (colour) math.paint(colour);
  return (isDisplayed ? part("oMathPara", math) : math) as unknown as ParagraphChild;
}

/** The number that TeX sets at the margin, and the formula without it. */
export function withoutTag(tex: string): { tex: string; tag: string } | null {
  const [tag, ...others] = tex.matchAll(/\\tag(\*?)\s*\{([^{}]*)\}/g);
  if (!tag || others.length) return null;
  const [raw, isBare, text = ""] = tag;
  return { tex: tex.replace(raw, ""), tag: isBare ? text : `(${text})` };
}

/** Stands among words, as one with its number behind a tab does, and has its usual size there. */
export function largeEquation(tex: string): ParagraphChild {
  const root = rootOf(tex, true);
  for (const fraction of Array.from(root.getElementsByTagName("mfrac")))
    if (!isWithinSmaller(fraction)) fraction.setAttribute("data-size", "1");
  return part("oMath", ...partsOf([root])) as unknown as ParagraphChild;
}

function isWithinSmaller(element: Element): boolean {
  const parent = element.parentNode as Element | null;
  if (!parent?.localName) return false;
  return /^(?:mfrac|m(?:sub|sup|under|over)+)$/.test(parent.localName) || isWithinSmaller(parent);
}

/** A formula such as m₁ as plain letters. Null when it needs more than these. */
export function lettersOf(tex: string): Span[] | null {
  const spans: Span[] = [];
  const add = (element: Element | undefined, script?: Span["script"]): boolean => {
    const [base, raised] = childrenOf(element);
    const name = element?.localName ?? "";
    if (name === "annotation") return true;
    if (/^(?:math|semantics|mrow)$/.test(name)) return childrenOf(element).every((one) => add(one, script));
    if (/^msu[bp]$/.test(name) && !script) return add(base) && add(raised, name === "msub" ? "sub" : "sup");
    if (!/^m[ino]$/.test(name) || base) return false;
    const italic = name === "mi" && textOf(element).length === 1 && !element?.getAttribute("mathvariant");
    spans.push({ text: textOf(element), italic, script });
    return true;
  };
  return add(rootOf(tex, false)) ? spans : null;
}

/** Marks a table whose columns of digits stand close together. */
const TIGHT = "data-tight";

function rootOf(tex: string, displayMode: boolean): Element {
  try {
    const known = sumNotation(tex);
    const markup = katex.renderToString(known.tex, { output: "mathml", displayMode, strict: false });
    const [, math = ""] = /(<math.*<\/math>)/s.exec(markup) ?? [];
    const root = new DOMParser().parseFromString(math, "text/xml").documentElement as Element;
    if (known.isTight) for (const table of root.getElementsByTagName("mtable")) table.setAttribute(TIGHT, "");
    return root;
  } catch (error) {
    throw refusal(
      "INVALID_FORMULA",
      `$${tex}$ is no formula that can be set: ${errorText(error)}. Write \\$ for a dollar sign.`,
    );
  }
}

const childrenOf = (element: Element | undefined) =>
  [...(element?.childNodes ?? [])].filter((node): node is Element => node.nodeType === 1);

const textOf = (element: Element | undefined) => element?.textContent ?? "";

/** They take what follows them as their operand. */
const isLargeOperator = (element: Element | undefined) => /^[∑∏∐∫∬∭∮⋃⋂⋁⋀⨁⨂]$/.test(textOf(element).trim());

const isFence = (element: Element | undefined) =>
  element?.localName === "mo" && element.getAttribute("fence") === "true";

const isUprightLetter = (element: Element | undefined) =>
  element?.getAttribute("mathvariant") === "normal" && /^\p{L}$/u.test(textOf(element));

const RELATION = /^[=≠≡≈∼∝<>≤≥⩽⩾≪≫≲≳⊂⊃⊆⊇∈∋→←↔⇒⇐⇔⇌⟶⟵⟹⟸⟺↦]$/u;

/** Of a number. */
const SIGN = /^[-−+±]$/;

/** As "==", "<=" and "->", which are one sign each. LibreOffice would mark what is missing between their halves. */
const goesOn = (element: Element | undefined, before: Element | undefined) =>
  [element, before].every((one) => one?.localName === "mo" && !childrenOf(one).length) &&
  RELATION.test(textOf(element)) &&
  (RELATION.test(textOf(before)) || SIGN.test(textOf(before)));

/** Word sets each equation from the left. */
function inArabicOrder(row: readonly Element[]): readonly Element[] {
  const isTied = (element: Element) => {
    const [base] = childrenOf(element);
    return largeOperator(element) || (base && isBracket(base));
  };
  if (directionOfFirstWord(row.map(textOf).join(" ")) === "ltr" || row.some(isTied)) return row;
  const kindOf = (element: Element, index: number) => {
    const base = /^m(?:under|over|underover)$/.test(element.localName ?? "")
      ? childrenOf(element)[0]
      : element;
    const isOperator = base?.localName === "mo";
    if (isOperator && RELATION.test(textOf(base).trim())) return "<";
    if (hasReversedWord(textOf(element))) return "#";
    if (isBracket(element)) return /\p{Ps}/u.test(textOf(element)) ? "(" : ")";
    // As in "= −18", it belongs to its number.
    const isSign = SIGN.test(textOf(element)) && (!index || row[index - 1]?.localName === "mo");
    return isOperator && !isSign && !/^[↑↓]$/.test(textOf(element)) ? "=" : "a";
  };
  return equationFromTheRight(row, row.map(kindOf).join(""));
}

function partsOf(row: readonly Element[]): Part[] {
  const elements = inArabicOrder(row);
  const parts: Part[] = [];
  for (let index = 0; index < elements.length; index += 1) {
    const element = elements[index];
    if (!element) continue;
    // LibreOffice would show a gap between the letters of "kg".
    let name = "";
    for (; isUprightLetter(elements[index]); index += 1) name += textOf(elements[index]);
    if (name) {
      parts.push(literal(name));
      index -= 1;
      continue;
    }
    let sign = textOf(element);
    for (; goesOn(elements[index + 1], elements[index]); index += 1) sign += textOf(elements[index + 1]);
    if (elements[index] !== element) {
      parts.push(literal(sign));
      continue;
    }
    const limits = largeOperator(element);
    if (!limits) {
      parts.push(...partOf(element));
      continue;
    }
    // Without an operand, Word shows an empty box.
    index += 1;
    parts.push(part("nary", ...limits, part("e", ...partsOf(elements.slice(index, index + 1)))));
  }
  return parts;
}

function largeOperator(element: Element): Part[] | null {
  const [base, first, second] = childrenOf(element);
  const name = element.localName ?? "";
  const isAlone = name === "mo" && isLargeOperator(element);
  if (!isAlone && !(/^m(?:sub|sup|subsup|under|over|underover)$/.test(name) && isLargeOperator(base)))
    return null;
  const [low, high] = /^m(?:sup|over)$/.test(name) ? [undefined, first] : [first, second];
  return [
    part(
      "naryPr",
      setting("chr", textOf(isAlone ? element : base).trim()),
      setting("limLoc", /under|over/.test(name) ? "undOvr" : "subSup"),
      ...(low ? [] : [setting("subHide", "1")]),
      ...(high ? [] : [setting("supHide", "1")]),
    ),
    part("sub", ...(low ? partsOf([low]) : [])),
    part("sup", ...(high ? partsOf([high]) : [])),
  ];
}

function partOf(element: Element): Part[] {
  const children = childrenOf(element);
  const [first, second, third] = children;
  const inside = (name: string, child: Element | undefined) => filled(name, child ? [child] : []);
  switch (element.localName) {
    case "annotation":
      return [];
    case "mphantom":
      // KaTeX sets them so where they keep a height, or the place of letters that are written over them.
      return element.parentNode?.localName === "mpadded"
        ? []
        : [literal(digitsWide(Math.max(1, textOf(element).length)))];
    case "menclose":
      if (first?.localName === "mtable") return framed(first, element.getAttribute("notation") ?? "");
      return [enclosed(children, element.getAttribute("notation") ?? "")];
    case "mpadded":
      return /border/.test(element.getAttribute("style") ?? "")
        ? [enclosed(children, "box")]
        : partsOf(children);
    case "mi":
    case "mn":
    case "mo":
    case "mtext":
    case "ms":
      // KaTeX also wraps what stands above a sign, as in "\stackrel".
      return children.length ? partsOf(children) : run(element);
    case "mspace": {
      const width = Number.parseFloat(element.getAttribute("width") ?? "");
      if (!(width >= 0.5)) return [];
      // "\rule" is one with a colour.
      const isLine = element.hasAttribute("mathbackground");
      return [isLine ? line("bot", part("e", room(width))) : room(width)];
    }
    case "mfrac": {
      const isBare = /^0/.test(element.getAttribute("linethickness") ?? "");
      const settings = isBare ? [part("fPr", setting("type", "noBar"))] : [];
      // Word sets those among words smaller unless it is told otherwise.
      const size = element.getAttribute("data-size");
      const argument = (name: string, child: Element | undefined) =>
        part(
          name,
          ...(size ? [part("argPr", setting("argSz", size))] : []),
          ...(child ? partsOf([child]) : []),
        );
      return [part("f", ...settings, argument("num", first), argument("den", second))];
    }
    case "msqrt":
      return [
        part("rad", part("radPr", setting("degHide", "1")), part("deg"), part("e", ...partsOf(children))),
      ];
    case "mroot":
      return [part("rad", inside("deg", second), inside("e", first))];
    case "msub":
      return [part("sSub", inside("e", first), inside("sub", second))];
    case "msup":
      return [part("sSup", inside("e", first), inside("sup", second))];
    case "msubsup":
      return [part("sSubSup", inside("e", first), inside("sub", second), inside("sup", third))];
    case "munder":
      if (!second || !partsOf([second]).length) return partsOf(first ? [first] : []);
      if (textOf(second) === "⏟") return [brace("bot", inside("e", first))];
      if (element.getAttribute("accentunder") === "true" && LINE.test(textOf(second)))
        return [line("bot", inside("e", first))];
      return [part("limLow", limited(first), inside("lim", second))];
    case "mover":
      if (!second || !partsOf([second]).length) return partsOf(first ? [first] : []);
      if (textOf(second) === "⏞") return [brace("top", inside("e", first))];
      if (element.getAttribute("accent") !== "true")
        return [part("limUpp", limited(first), inside("lim", second))];
      return [accent(textOf(second).trim(), inside("e", first))];
    case "munderover":
      return [
        part(
          "limUpp",
          part("e", part("limLow", limited(first), inside("lim", second))),
          inside("lim", third),
        ),
      ];
    case "mtable":
      return [matrix(element)];
    case "math":
    case "semantics":
    case "mrow":
    case "mstyle":
      if (isFence(first) && (isFence(children.at(-1)) || second?.localName === "mtable"))
        return [between(children)];
      // KaTeX leaves out an empty one on the left.
      if (children.length > 1 && children.findIndex(isFence) === children.length - 1)
        return [bracketed("", growing(children.at(-1)), partsOf(children.slice(0, -1)))];
      return partsOf(children);
    default:
      throw refusal("INVALID_FORMULA", `Word has no <${element.localName}>, which a formula needs.`);
  }
}

/** Of an em each, as a digit and a half are wide. */
const room = (width: number) => words("\u2003".repeat(Math.max(1, Math.round(width))));

/** Exactly, so that the other digits of a sum stay below each other. */
const digitsWide = (count: number) => "\u2007".repeat(count);

/** In the order that Word wants. An edge is drawn unless its setting hides it. */
const BOX = ["hideTop", "hideBot", "hideLeft", "hideRight"];
const ENCLOSING = [...BOX, "strikeH", "strikeBLTR", "strikeTLBR"];
const DRAWN: Readonly<Record<string, readonly string[]>> = {
  top: ["hideTop"],
  bottom: ["hideBot"],
  left: ["hideLeft"],
  right: ["hideRight"],
  actuarial: ["hideTop", "hideRight"],
  phasorangle: ["hideBot", "hideLeft"],
  horizontalstrike: ["strikeH"],
  updiagonalstrike: ["strikeBLTR"],
  downdiagonalstrike: ["strikeTLBR"],
};
/** LibreOffice shows no box, so an empty one, which somebody is to fill in, is a sign. */
function enclosed(content: readonly Element[], notation: string): Part {
  if (!content.some(holdsSigns)) return literal("□");
  const drawn = notation
    .trim()
    .split(/\s+/)
    .flatMap((name) => DRAWN[name] ?? BOX);
  const settings = ENCLOSING.filter((name) => name.startsWith("hide") !== drawn.includes(name));
  return part(
    "borderBox",
    part("borderBoxPr", ...settings.map((name) => setting(name, "1"))),
    part("e", ...partsOf(content)),
  );
}

/** KaTeX calls the lines above and below a table left and right, and those at its sides top and bottom. */
function framed(table: Element, notation: string): Part[] {
  const hasLine = (name: string) => notation.split(" ").includes(name);
  const above = hasLine("left") ? line("top", part("e", matrix(table))) : matrix(table);
  // As below a sum that somebody is to solve.
  const all = hasLine("right") ? line("bot", part("e", above)) : above;
  if (!hasLine("top") && !hasLine("bottom")) return [all];
  const [before, behind] = ["top", "bottom"].map((name) => (hasLine(name) ? "|" : ""));
  return [bracketed(before ?? "", behind ?? "", [all])];
}

const holdsSigns = (element: Element): boolean =>
  element.localName !== "mphantom" &&
  (element.localName === "menclose" ||
    (childrenOf(element).length ? childrenOf(element).some(holdsSigns) : textOf(element).trim() !== ""));

/** LibreOffice would set what is above "AB" over the B alone, but takes what stands between brackets as one, even invisible ones. */
function limited(base: Element | undefined): Part {
  const parts = base ? partsOf([base]) : [];
  return parts.length > 1 ? part("e", bracketed("", "", parts)) : filled("e", base ? [base] : []);
}

/** Word marks an empty place with a box, and LibreOffice the lack of an operand. */
function filled(name: string, elements: readonly Element[]): Part {
  const parts = partsOf(elements);
  return part(name, ...(parts.length ? parts : [literal("\u200b")]));
}

/** Its columns keep their sides, so that the signs of a solved equation stand below each other. */
function matrix(table: Element): Part {
  const rows = childrenOf(table).map(childrenOf);
  // KaTeX centres some tables by empty columns.
  const columns = Array.from(
    { length: Math.max(...rows.map((row) => row.length)) },
    (_, index) => index,
  ).filter((index) => rows.some((row) => childrenOf(row[index]).length > 0));
  const listOf = (name: string) => table.getAttribute(name)?.split(" ") ?? [];
  const sides = listOf("columnalign");
  const column = (side = "center") => part("mc", part("mcPr", setting("count", "1"), setting("mcJc", side)));
  // Word draws no lines there. That of a sum stands below the numbers above it, and one between columns is a sign.
  const isDrawn = (lines: readonly string[], index: number) => /solid|dashed/.test(lines[index] ?? "");
  const [below, behind] = [listOf("rowlines"), listOf("columnlines")];
  const underlined = (cell: Part, place: number) =>
    isDrawn(below, place) ? part("e", line("bot", cell)) : cell;
  const isTight = table.hasAttribute(TIGHT);
  const hasAny = (lines: readonly string[]) => lines.some((_, index) => isDrawn(lines, index));
  const cells = rows.map((row) => columns.flatMap((index) => row[index] ?? []));
  const lines =
    (isTight || hasAny(below)) && !hasAny(behind) ? linesOfSum(cells, sides, isTight ? 0 : 2) : null;
  if (lines)
    return part(
      "m",
      part("mPr", part("mcs", column("right"))),
      ...lines.map((parts, place) => part("mr", underlined(part("e", ...parts), place))),
    );
  const withLines = (partOfColumn: (index: number) => Part, sign: () => Part) =>
    columns.flatMap((index) => [partOfColumn(index), ...(isDrawn(behind, index) ? [sign()] : [])]);
  const cellsOf = (row: readonly Element[], place: number) =>
    withLines(
      (index) => underlined(filled("e", childrenOf(row[index])), place),
      () => part("e", words("|")),
    );
  return part(
    "m",
    part("mPr", part("mcs", ...withLines((index) => column(sides[columns.indexOf(index)]), column))),
    ...rows.map((row, place) => part("mr", ...cellsOf(row, place))),
  );
}

interface Figures {
  /** In digits. */
  readonly width: number;
  readonly parts: readonly (string | Part)[];
}

const NOTHING: Figures = { width: 0, parts: [] };

const beside = (one: Figures, other: Figures): Figures => ({
  width: one.width + other.width,
  parts: [...one.parts, ...other.parts],
});

const asFigures = (text: string): Figures => ({ width: text.length, parts: [text] });

/** Null for what may have any width. */
function figuresIn(element: Element): Figures | null {
  const [first, ...others] = childrenOf(element);
  const text = textOf(element);
  const name = element.localName ?? "";
  if (name === "mphantom") return asFigures(digitsWide(text.length));
  if (name === "mspace") {
    const width = Math.round(2 * Number.parseFloat(element.getAttribute("width") ?? ""));
    return width >= 0 && !element.hasAttribute("mathbackground") ? asFigures(digitsWide(width)) : null;
  }
  if (!first) {
    // A wide space of TeX's is about as wide as a digit.
    const figures = text.replace(/\u2005\u200a|\u00a0/g, digitsWide(1)).replace(/[\u2005\u2009\u2063]/g, "");
    return /^[\d.,()□\p{Sm}\u2007]*$/u.test(figures) ? asFigures(figures) : null;
  }
  // A line or a mark above or below them.
  if (/^m(?:over|under)$/.test(name)) {
    const base = figuresIn(first);
    return base && textOf(others[0]).length === 1 ? { ...base, parts: partOf(element) } : null;
  }
  if (!/^(?:mtd|mstyle|mrow|m[ino])$/.test(name)) return null;
  return [first, ...others].reduce<Figures | null>((sum, one) => {
    const next = sum && figuresIn(one);
    return next && beside(sum, next);
  }, NOTHING);
}

/**
 * The rows of a sum with a line below one. As several columns, they would have a line below each cell apart, and that of
 * a short row would be short. Null when a cell holds more than figures.
 */
function linesOfSum(
  cells: readonly (readonly Element[])[],
  sides: readonly string[],
  gap: number,
): Part[][] | null {
  const rows = cells.map((row) => row.map(figuresIn));
  if (rows.flat().includes(null)) return null;
  const widths = Array.from({ length: Math.max(...rows.map((row) => row.length)) }, (_, index) =>
    Math.max(...rows.map((row) => row[index]?.width ?? 0)),
  );
  return rows.map((row) => {
    const line = widths.map((width, index) => {
      const figures = row[index] ?? NOTHING;
      const free = width - figures.width;
      const behind = { left: free, right: 0 }[sides[index] ?? ""] ?? Math.floor(free / 2);
      const room = (count: number) => asFigures(digitsWide(count));
      return [room(free - behind + (index ? gap : 0)), figures, room(behind)].reduce(beside);
    });
    return joined(line.reduce(beside, NOTHING).parts);
  });
}

function joined(parts: Figures["parts"]): Part[] {
  const all: Part[] = [];
  let text = "";
  for (const one of [...parts, null]) {
    if (typeof one === "string") {
      text += one;
      continue;
    }
    if (text) all.push(literal(text));
    text = "";
    if (one) all.push(one);
  }
  return all;
}

/** KaTeX writes the sign for "divides" there, which stays small. */
const growing = (fence: Element | undefined) => textOf(fence).trim().replace("∣", "|").replace("∥", "‖");

/** Brackets that grow with what stands between them. The second one may be left out. */
function between([first, ...others]: readonly Element[]): Part {
  const last = isFence(others.at(-1)) ? others.pop() : undefined;
  return bracketed(growing(first), growing(last), partsOf(others));
}

const bracketed = (before: string, behind: string, parts: readonly Part[]) =>
  part("d", part("dPr", setting("begChr", before), setting("endChr", behind)), part("e", ...parts));

const LINE = /^[ˉ¯‾―_]$/;

const line = (side: "top" | "bot", base: Part) => part("bar", part("barPr", setting("pos", side)), base);

const brace = (side: "top" | "bot", base: Part) =>
  part(
    "groupChr",
    part(
      "groupChrPr",
      setting("chr", side === "top" ? "⏞" : "⏟"),
      setting("pos", side),
      setting("vertJc", side === "top" ? "bot" : "top"),
    ),
    base,
  );

/** Lines above, and the marks that Word writes as combining characters. */
function accent(mark: string, base: Part): Part {
  if (LINE.test(mark)) return line("top", base);
  const combining: Readonly<Record<string, string>> = {
    "^": "\u0302",
    ˆ: "\u0302",
    "~": "\u0303",
    "˜": "\u0303",
    "→": "\u20d7",
    "⃗": "\u20d7",
    "˙": "\u0307",
    "¨": "\u0308",
    ˇ: "\u030c",
  };
  return part("acc", part("accPr", setting("chr", combining[mark] ?? mark)), base);
}

function run(element: Element): Part[] {
  // KaTeX puts invisible signs between a function and its argument.
  const text = textOf(element).replace(/[\u2061-\u2064]/g, "");
  if (!text) return [];
  if (element.localName === "mtext") return scriptsOf(text).map(words);
  const variant = element.getAttribute("mathvariant") ?? "";
  const isPlain = variant === "normal" || (element.localName === "mi" && text.length > 1);
  if (isHalfOperation(element) || isBracket(element) || (isPlain && /^\p{L}+$/u.test(text)))
    return [literal(text)];
  // LibreOffice would take them for commands, and the last one also among words.
  if (/^[_#&\\]$/.test(text)) return [words(text.replace("\\", "∖"))];
  const style = isPlain ? "p" : { bold: "b", "bold-italic": "bi" }[variant];
  const letter =
    (variant === "double-struck" && DOUBLE_STRUCK.find((one) => one.normalize("NFKC") === text)) || text;
  return [part("r", ...(style ? [part("rPr", setting("sty", style))] : []), textPart(letter))];
}

/** The sets of numbers. */
const DOUBLE_STRUCK = [..."ℂℍℕℙℚℝℤ"];

/** Behind them, a sign belongs to its number. */
const BEFORE_NUMBER = /^[\p{Ps},;+\-−±×÷⋅∗/]$/u;

/**
 * As "1 + 2 =", which leaves the result to the reader, a line that goes on with "= 3", or the sign in "= +3", which LibreOffice
 * would set into the upper half of a fraction.
 */
function isHalfOperation(element: Element): boolean {
  const text = textOf(element).trim();
  if (element.localName !== "mo" || !/^\p{Sm}$/u.test(text)) return false;
  const before = element.previousSibling as Element | null;
  const sign = before?.localName === "mo" ? textOf(before).trim() : "";
  const isOfNumber = SIGN.test(text) && (RELATION.test(sign) || BEFORE_NUMBER.test(sign));
  return !element.nextSibling || !before || !textOf(before) || isOfNumber;
}

/** LibreOffice shows no formula whose brackets are no pair for it, as in "(x-3)^2" and "[0,1)". It takes braces as text. */
const isBracket = (element: Element) =>
  element.localName === "mo" && /^(?![{}])[\p{Ps}\p{Pe}]$/u.test(textOf(element).trim());

/** Upright, as units and the names of functions are. LibreOffice would read a command in "lim", and slant "kg". */
const literal = (text: string) =>
  part("r", part("rPr", setting("lit", "1"), setting("sty", "p")), textPart(text));

const FOREIGN =
  /(\s*(?:\([^()\p{sc=Arabic}\p{sc=Hebrew}]+\)|\p{sc=Latin}[^()\p{sc=Arabic}\p{sc=Hebrew}]*)(?=\s|$)\s*)/u;

/** As they stand from the left. LibreOffice leaves out the unit where "السرعة (mL/h)" is one text. */
const scriptsOf = (text: string): string[] =>
  directionOfFirstWord(text) === "ltr"
    ? [text]
    : text
        .split(FOREIGN)
        .map((part, index) => (index % 2 ? part.replace(/^(\s*)(.*?)(\s*)$/su, "$3$2$1") : part))
        .filter(Boolean)
        .reverse();

/** They are not read as mathematics. */
const words = (text: string) => part("r", part("rPr", setting("nor", "1")), textPart(text));

function textPart(text: string): Part {
  const content = new Part("m:t", { "xml:space": "preserve" });
  content.push(text);
  return content;
}
