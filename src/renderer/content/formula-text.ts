import { inSmallSigns } from "../../shared/small-signs/index.ts";
import { escapeHtml } from "./markdown/escape.ts";

/** How the letters of a formula leave, and those that stand lower or higher. */
interface Script {
  letters(text: string): string;
  placed(place: "sub" | "sup", text: string): string;
  underlined(text: string): string;
  struck(text: string): string;
}

const HTML: Script = {
  letters: escapeHtml,
  placed: (place, text) => `<${place}>${text}</${place}>`,
  underlined: (text) => `<u>${text}</u>`,
  struck: (text) => `<s>${text}</s>`,
};

const PLAIN: Script = {
  letters: (text) => text,
  placed(place, text) {
    const signs = inSmallSigns(place, text);
    if (signs !== null && !/\p{L}{2}/u.test(text)) return signs;
    const mark = place === "sup" ? "^" : "_";
    return [...text].length > 1 ? `${mark}(${text})` : mark + text;
  },
  underlined: (text) => text,
  struck: (text) => `~~${text}~~`,
};

/** As wide as a digit and as its decimal point, also where letters differ in their width. */
const DIGIT_ROOM = "\u2007";
const POINT_ROOM = "\u2008";
const DIGIT_LINE = "–";
const LOW_LINE = "\u0332";
const HIGH_LINE = "\u0305";

/** In rows below each other. What is underlined is marked, until its row gets a line below it. */
const ROWS: Script = {
  ...PLAIN,
  underlined: (text) => text.replace(/[^\s\p{M}]/gu, `$&${LOW_LINE}`),
};

/** What a sum leaves to fill in. */
const BLANK = { line: "____", box: "□" };

/** As in 10⁶ and xⁿ. A word or mark, as in 1st and in [2], says the same without its place. */
export const writtenSmall = (place: "sub" | "sup", text: string): string =>
  /^\p{L}{2,}$|[^\p{L}\p{N}\s()+−\-/.·×]/u.test(text) ? text : PLAIN.placed(place, text);

/** Those that a letter can carry. */
const MARKS: Readonly<Record<string, string>> = {
  "^": "\u0302",
  "~": "\u0303",
  "‾": HIGH_LINE,
  ˉ: "\u0304",
  "˙": "\u0307",
  "¨": "\u0308",
  "⃗": "\u20d7",
  "→": "\u20d7",
};

/** Most programs join the signs of MathML, so that a fraction of 3 and 5 arrives as 35. So formulas leave as text. */
export function writeOutFormulas(host: Element, isPlain: boolean): void {
  for (const formula of host.querySelectorAll(".katex")) {
    const math = formula.querySelector("math");
    if (!math) continue;
    const hasLines = [...math.querySelectorAll("mtable")].some(hasRowsApart);
    const text = formulaText(math, isPlain || hasLines ? PLAIN : HTML);
    if (!isPlain) formula.outerHTML = hasLines ? escapeHtml(text).replaceAll("\n", "<br>") : text;
    else formula.replaceWith(text.includes("\n") ? linesApart(text) : text);
  }
}

export const formulaText = (math: Element, script = PLAIN): string =>
  tidied(lineOf(math, script))
    .replace(/ *\n[ \n]*\n */g, "\n\n")
    .replace(/^\n+|\n+$/g, "");

function linesApart(text: string): HTMLElement {
  const lines = document.createElement("div");
  lines.style.whiteSpace = "pre";
  lines.textContent = text;
  return lines;
}

/** Line ends and the room of digits stay. */
const tidied = (text: string) => blanksJoined(text).replace(/^ | $/g, "");

const blanksJoined = (text: string) => text.replace(/[^\S\n\u2007\u2008]+/g, " ");

function lineOf(element: Element, script: Script): string {
  const [first, second, third] = element.children;
  const part = (child: Element | undefined) => (child ? lineOf(child, script) : "");
  const group = (child: Element | undefined) => {
    const text = part(child);
    return isOneSign(child) || /^(?:.|\([^()]*\))$/su.test(text) ? text : `(${text})`;
  };
  const placed = (place: "sub" | "sup", child: Element | undefined) => {
    const text = tidied(part(child)).replace(/ ?([^\p{L}\p{N}\s]) ?/gu, "$1");
    // These stand high by themselves.
    return /^[∘′]*$/.test(text) ? text.replace("∘", "°") : script.placed(place, text);
  };
  const withScripts = (sub: Element | undefined, sup?: Element) => {
    const text = part(first);
    // What stands beside a number that is struck out takes its place, and is no power of it.
    if (isStruck(first)) return [text, part(sub), part(sup)].filter(Boolean).join(" ");
    return (sup && isOpenAtEnd(first) ? `(${text})` : text) + placed("sub", sub) + placed("sup", sup);
  };
  switch (element.localName) {
    case "mphantom":
      return script === ROWS ? DIGIT_ROOM.repeat(widthOf(lineOfAll(element, script))) : "";
    case "mspace":
      // "\rule" is one with a colour.
      if (element.hasAttribute("mathbackground")) return BLANK.line;
      return Number.parseFloat(element.getAttribute("width") ?? "") > 0 ? " " : "";
    case "menclose": {
      const text = lineOfAll(element, script);
      if (!text.trim()) return BLANK.box;
      if (isStruck(element)) return script.struck(text);
      return element.getAttribute("notation") === "phasorangle" ? `∠${text}` : text;
    }
    case "mfrac":
      // A binomial has no line between its numbers.
      if (element.hasAttribute("linethickness")) return `${part(first)}; ${part(second)}`;
      return `${group(first)}/${group(second)}`;
    case "msqrt":
      return `√${element.children.length === 1 ? group(first) : `(${lineOfAll(element, script)})`}`;
    case "mroot":
      return `${placed("sup", second)}√${group(first)}`;
    case "munder":
      if (isBrace(second)) return `{${part(first)}}`;
      if (element.hasAttribute("accentunder") && signsOf(second ?? element) === "‾")
        return part(first).trim() ? script.underlined(part(first)) : BLANK.line;
      return withScripts(second);
    case "msub":
      return withScripts(second);
    case "msup":
      return withScripts(undefined, second);
    case "mover": {
      if (isBrace(second)) return `{${part(first)}}`;
      // What a brace holds is no base of a power.
      if (isBrace(first?.children[1])) return withScripts(second);
      const mark = MARKS[signsOf(second ?? element)];
      if (mark && element.hasAttribute("accent")) return marked(part(first), mark);
      return withScripts(undefined, second);
    }
    case "msubsup":
    case "munderover":
      return withScripts(second, third);
    case "mtable":
      return hasRowsApart(element) ? rowsOfTable(element) : lineOfTable(element, script);
    default:
      return element.children.length ? lineOfAll(element, script) : script.letters(signsOf(element));
  }
}

function lineOfAll(element: Element, script: Script): string {
  const parts = partsOf(element);
  let [line, isOpen] = ["", false];
  for (let from = 0, to = 0; from < parts.length; from = to + 1) {
    // The whole number belongs to the fraction, as in 2½.
    to = isWholeOf(parts, from) ? nextTo(parts, from, 1) : from;
    const child = parts[to] as Element;
    const isHeld = needsBrackets(parts, from, to);
    const inner = parts.slice(from, to + 1).map((part) => lineOf(part, script));
    const text = isHeld ? `(${inner.join(" ")})` : inner.join(" ");
    const sign = child.localName === "mo" ? signsOf(child) : "";
    const isBetween =
      // In "x &= 2", nothing stands in for what is in the cell before.
      (/^[=<>≤≥≠≈→⇌]$/.test(sign) && (line || from > 0)) ||
      // A minus in front of a number belongs to it.
      (/^[+−±-]$/.test(sign) && /[^\s(=]$/.test(line));
    // A fraction would run into the words around it, and "log" into its number.
    const isApart =
      /[\p{L}\p{N})>]$/u.test(line) &&
      /^[\p{L}\p{N}]/u.test(text) &&
      (isOpen ||
        isLine(child) ||
        isOperator(child) ||
        parts[to + 1]?.textContent === "\u2061" ||
        /[_^][\p{L}\p{N}]$/u.test(line));
    line += isBetween ? ` ${text} ` : (isApart ? " " : "") + text;
    if (text || isOperator(child)) isOpen = (isLine(child) && !isHeld) || isOperator(child);
  }
  return line;
}

/** What stands beside each other on the page, whatever is grouped for its colour or size. */
const partsOf = (element: Element): Element[] =>
  [...element.children].flatMap((child) => (isGroup(child) ? partsOf(child) : [child]));

const isGroup = (element: Element) =>
  /^m(?:row|style)$/.test(element.localName) && element.children.length > 0;

type Neighbour = "none" | "number" | "function" | "times" | "opening" | "closing" | "plus" | "apart";

/** What a fraction or root stands beside. What is no known sign counts as one that would take a piece of it. */
function neighbourOf(part: Element | undefined): Neighbour {
  if (!part) return "none";
  if (isOperator(part)) return "function";
  if (/^m(?:text|space)$/.test(part.localName)) return "apart";
  // In "(a + b)²", the power is one of the bracket.
  if (/^msu[bp]/.test(part.localName))
    return neighbourOf(part.children[0]) === "closing" ? "closing" : "number";
  if (part.localName !== "mo") return "number";
  const sign = signsOf(part);
  if (/^[([{⟨⌈⌊]$/.test(sign) || (part.hasAttribute("fence") && !part.previousElementSibling))
    return "opening";
  if (/^[)\]}⟩⌉⌋]$/.test(sign) || part.hasAttribute("fence")) return "closing";
  if (/^[+−±∓-]$/.test(sign)) return "plus";
  if (/^[=<>,;.…∴∵∥\u2190-\u21ff\u2208-\u220d\u223c-\u228b]*$/.test(sign)) return "apart";
  return sign === "!" ? "number" : "times";
}

/** Past the small gaps and the signs that nobody sees. */
function nextTo(parts: readonly Element[], index: number, step: 1 | -1): number {
  const next = index + step;
  const part = parts[next];
  const isUnseen =
    part && !isOperator(part) && !signsOf(part).trim() && /^m(?:o|text|space)$/.test(part.localName);
  const isWide = Number.parseFloat(part?.getAttribute("width") ?? "") >= 1;
  return isUnseen && !isWide ? nextTo(parts, next, step) : next;
}

/** In a line, nothing else shows where a fraction or a root ends: 1/2x, 2³√x and √2(x + 1) would be others. */
function needsBrackets(parts: readonly Element[], from: number, to: number): boolean {
  const part = parts[to];
  if (!part || !isLine(part)) return false;
  const first = nextTo(parts, from, -1);
  const before = neighbourOf(parts[first]);
  const after = neighbourOf(parts[nextTo(parts, to, 1)]);
  if (["number", "function", "opening"].includes(after)) return true;
  // Beside a power, the sign of a root takes it for its own number, as in ³√x.
  if (part.localName === "msqrt") return /^msu(?:p|bsup)$/.test(parts[first]?.localName ?? "");
  if (["number", "function", "closing"].includes(before)) return true;
  if (part.localName === "mroot") return false;
  // In 6 ÷ −½, the minus belongs to the fraction.
  const beyond = before === "plus" ? neighbourOf(parts[nextTo(parts, first, -1)]) : before;
  return after === "times" || beyond === "times" || beyond === "function";
}

const isWholeOf = (parts: readonly Element[], index: number): boolean => {
  const fraction = parts[nextTo(parts, index, 1)];
  return (
    parts[index]?.localName === "mn" &&
    /^\d+$/.test(parts[index].textContent) &&
    fraction?.localName === "mfrac" &&
    isLine(fraction) &&
    [...fraction.children].every((number) => /^\d+$/.test(number.textContent))
  );
};

/**
 * A sum, or one in steps. A matrix belongs to its line, and so do the conditions below a sign. In a cell, a line more would
 * be another row of the copied table.
 */
const hasRowsApart = (table: Element) =>
  table.children.length > 1 &&
  !fencesOf(table) &&
  !table.closest("td, th, mfrac, msqrt, mroot, msub, msup, msubsup, munder, mover, munderover");

const fencesOf = (table: Element) =>
  [table.previousElementSibling, table.nextElementSibling].filter((one) => one?.hasAttribute("fence")).length;

const linesOf = (table: Element, name: "rowlines" | "columnlines") =>
  (table.getAttribute(name) ?? "").split(" ").map((line) => /solid|dashed/.test(line));

/** What stands in front of each of its columns. */
function gapsIn(table: Element, usual: string): (column: number) => string {
  const behind = linesOf(table, "columnlines");
  const spacing = (table.getAttribute("columnspacing") ?? "").trim().split(" ").map(Number.parseFloat);
  return (column) => {
    if (!column) return "";
    if (behind[column - 1]) return " | ";
    return (spacing[column - 1] ?? spacing.at(-1)) === 0 ? "" : usual;
  };
}

/** KaTeX calls the line below all rows the right one. Below that of a sum without a frame, the result is to be written. */
const isOpenBelow = (table: Element) =>
  table.parentElement?.matches("[notation~=right]:not([notation~=top])") === true;

/** As on paper: each row on a line of its own, with its digits below those of the others. */
function rowsOfTable(table: Element): string {
  const sides = (table.getAttribute("columnalign") ?? "").split(" ");
  const rows = [...table.children].map((row) =>
    [...row.children].map((cell, column) => {
      const text = blanksJoined(lineOfAll(cell, ROWS));
      const isSum = sides[column] !== "left" && !/\p{L}/u.test(text);
      return isSum ? text.replace(/(?<=\S) (?=\S)/g, DIGIT_ROOM) : text;
    }),
  );
  const cells = rows.flat();
  // Sums that a table sets side by side follow each other.
  if (cells.some((text) => text.includes("\n"))) return `\n\n${cells.join("\n\n")}\n\n`;
  const gap = gapsIn(table, " ");
  const most = (column: number, count: (text: string) => number) =>
    Math.max(...rows.map((row) => count(row[column] ?? "")));
  const lines = rows.map((row) =>
    row
      .map((text, column) => {
        const room = most(column, widthOf) - widthOf(text);
        const points = Math.min(room, most(column, pointsIn) - pointsIn(text));
        const around = POINT_ROOM.repeat(points) + DIGIT_ROOM.repeat(room - points);
        const end = { left: 0, right: room }[sides[column] ?? ""] ?? Math.floor(room / 2);
        return gap(column) + around.slice(0, end) + text + around.slice(end);
      })
      .join(""),
  );
  const line = DIGIT_LINE.repeat(Math.max(...lines.map(widthOf)));
  const below = linesOf(table, "rowlines");
  if (isOpenBelow(table)) below[lines.length - 1] = true;
  const all = lines.flatMap((row, index) => [...withItsLines(row), ...(below[index] ? [line] : [])]);
  return `\n\n${all.map((row) => row.trimEnd()).join("\n")}\n\n`;
}

/** Those above a number that is divided, and below one that is taken away. */
function withItsLines(row: string): string[] {
  const drawn = (mark: string) =>
    row
      .replace(/\P{M}\p{M}*/gu, (sign) =>
        (sign.includes(mark) ? DIGIT_LINE : DIGIT_ROOM).repeat(widthOf(sign)),
      )
      // A decimal point carries no mark.
      .replace(/(?<=–)\u2007(?=–)/g, DIGIT_LINE)
      .trimEnd();
  const isDivided = /\)\d\u0305/.test(row);
  const text = row.replaceAll(LOW_LINE, "");
  return [
    ...(isDivided ? [drawn(HIGH_LINE), text.replaceAll(HIGH_LINE, "")] : [text]),
    ...(row.includes(LOW_LINE) ? [drawn(LOW_LINE)] : []),
  ];
}

const pointsIn = (text: string) => text.replace(/[^.,]/g, "").length;

/** In digits. */
const widthOf = (text: string) => [...text.replace(/\p{M}/gu, "").replace(/\p{sc=Han}/gu, "$&$&")].length;

/** The rows one behind the other, with the lines between them: what stands below that of a sum is its result. */
function lineOfTable(table: Element, script: Script): string {
  const below = linesOf(table, "rowlines");
  const gap = gapsIn(table, fencesOf(table) === 2 ? ", " : " ");
  const rows = [...table.children].map((row) =>
    tidied([...row.children].map((cell, column) => gap(column) + lineOfAll(cell, script)).join("")),
  );
  if (isOpenBelow(table)) {
    below[rows.length - 1] = true;
    rows.push("");
  }
  return rows.reduce((line, row, index) => {
    if (below[index - 1]) return `${line} ── ${row || BLANK.line}`;
    // The second line of a sum goes on with it.
    return `${line}${below.includes(true) && /^[+−×÷]/.test(row) ? "" : ";"} ${row}`;
  });
}

/** A line lies above all letters, and another mark stands on the last. */
const marked = (text: string, mark: string): string =>
  mark === HIGH_LINE
    ? text.replace(/(<[^>]*>|&\w+;)|[\p{L}\p{N}]/gu, (sign, markup) => markup ?? sign + mark)
    : text.replace(/[\p{L}\p{N}](?=(?:<[^>]*>|&\w+;|[^\p{L}\p{N}<&])*$)/u, `$&${mark}`);

const isStruck = (element: Element | undefined): boolean =>
  !!element &&
  (/strike/.test(element.getAttribute("notation") ?? "") ||
    (element.children.length === 1 && isStruck(element.children[0])));

/** A fraction or a root. A binomial has no line, and brackets of its own. */
const isLine = (element: Element): boolean =>
  /^m(?:frac|sqrt|root)$/.test(element.localName) && !element.hasAttribute("linethickness");

/** Ends with one of these or with a power, so that a further power would be that of its last number. */
const isOpenAtEnd = (element: Element | undefined): boolean => {
  const last = element && isGroup(element) ? partsOf(element).at(-1) : element;
  return !!last && (isLine(last) || /^msu(?:p|bsup)$/.test(last.localName));
};

/** Spaces stay, for numbers beside each other would be another one; those that draw signs together go. */
const signsOf = (element: Element) =>
  element.textContent
    .replace(/[\u2000-\u200b]+\u2063|[\u200b\u2061-\u2064]|^[\n\t ]+|[\n\t ]+$/g, "")
    .replace(/[\u2000-\u200a]+/g, " ");

const isBrace = (element: Element | undefined): boolean => /^[⏞⏟]$/.test(element?.textContent ?? "");

/** As a sum or "sin", behind which there is an invisible sign, also with its limits. */
const isOperator = (element: Element): boolean =>
  /^[∑∏∫∬∮]$|\u2061$/.test(
    (/^m(?:sub|sup|under)/.test(element.localName) ? element.children[0] : element)?.textContent ?? "",
  );

const isOneSign = (element: Element | undefined): boolean =>
  !element ||
  /^m[in]$/.test(element.localName) ||
  (element.localName === "mrow" && element.children.length === 1 && isOneSign(element.children[0]));
