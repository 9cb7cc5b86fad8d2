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

const NORMAL = "0123456789+-()";
const SMALL = { sub: "₀₁₂₃₄₅₆₇₈₉₊₋₍₎", sup: "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁽⁾" };

const PLAIN: Script = {
  letters: (text) => text,
  placed(place, text) {
    const places = [...text.replaceAll("−", "-")].map((letter) => NORMAL.indexOf(letter));
    if (!places.includes(-1)) return places.map((index) => SMALL[place].charAt(index)).join("");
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

/** As in 10⁶, and in x^n, for which there is no such sign. */
export const writtenSmall = PLAIN.placed;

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

/** A line of text cannot hold them. Programs that read MathML set them as they are. */
const HIGH =
  "mtable, munder:not([accentunder]), munderover, mover > mover:not([accent]), mfrac[linethickness], mfrac :is(mfrac, msqrt), msqrt mfrac";

/**
 * Most programs join the signs of MathML, so that a fraction of 3 and 5 arrives as 35. What a line of text can hold
 * leaves as text.
 */
export function writeOutFormulas(host: Element, isPlain: boolean): void {
  for (const formula of host.querySelectorAll(".katex")) {
    const math = formula.querySelector("math");
    if (!math || (!isPlain && math.querySelector(HIGH))) continue;
    const text = tidied(lineOf(math, isPlain ? PLAIN : HTML))
      .replace(/ *\n[ \n]*\n */g, "\n\n")
      .replace(/^\n+|\n+$/g, "");
    if (isPlain) formula.replaceWith(text.includes("\n") ? linesApart(text) : text);
    else formula.outerHTML = text;
  }
}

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
  let [line, isOpen] = ["", false];
  for (const child of element.children) {
    const text = lineOf(child, script);
    const sign = child.localName === "mo" ? signsOf(child) : "";
    const isBetween =
      // In "x &= 2", nothing stands in for what is in the cell before.
      (/^[=<>≤≥≠≈→⇌]$/.test(sign) && (line || child.previousElementSibling)) ||
      // A minus in front of a number belongs to it.
      (/^[+−±]$/.test(sign) && /[^\s(=]$/.test(line));
    // 1½ would become 11/2, and half of x a half divided by x.
    const isApart =
      /[\p{L}\p{N})>]$/u.test(line) &&
      /^[\p{L}\p{N}]/u.test(text) &&
      (isOpen ||
        isOpenAtEnd(child) ||
        isOperator(child) ||
        child.nextElementSibling?.textContent === "\u2061" ||
        /[_^][\p{L}\p{N}]$/u.test(line));
    line += isBetween ? ` ${text} ` : (isApart ? " " : "") + text;
    if (text || isOperator(child)) isOpen = isOpenAtEnd(child) || isOperator(child);
  }
  return line;
}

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

/** A fraction or a root, whose last number would take in what follows. */
const isOpenAtEnd = (element: Element | undefined): boolean =>
  !!element &&
  (/^m(?:frac|sqrt|root)$/.test(element.localName) ||
    (element.children.length === 1 && isOpenAtEnd(element.children[0])));

/** Spaces stay, for numbers beside each other would be another one; those that draw signs together go. */
const signsOf = (element: Element) =>
  element.textContent.replace(/[\u2000-\u200b]+\u2063|[\u200b\u2061]/g, "").replace(/[\u2000-\u200a]+/g, " ");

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
