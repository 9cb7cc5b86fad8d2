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

/** What a sum leaves to fill in. */
const BLANK = { line: "____", box: "□" };

/** As in 10⁶, and in x^n, for which there is no such sign. */
export const writtenSmall = PLAIN.placed;

/** Those that a letter can carry. */
const MARKS: Readonly<Record<string, string>> = {
  "^": "\u0302",
  "~": "\u0303",
  "‾": "\u0305",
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
    const text = tidied(lineOf(math, isPlain ? PLAIN : HTML));
    if (isPlain) formula.replaceWith(text);
    else formula.outerHTML = text;
  }
}

const tidied = (text: string) => text.replace(/\s+/g, " ").trim();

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
      return "";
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
      return lineOfTable(element, script);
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

/** The rows one behind the other, with the lines between them: what stands below that of a sum is its result. */
function lineOfTable(table: Element, script: Script): string {
  const [below = [], behind = []] = ["rowlines", "columnlines"].map((name) =>
    (table.getAttribute(name) ?? "").split(" ").map((line) => /solid|dashed/.test(line)),
  );
  const isMatrix = [table.previousElementSibling, table.nextElementSibling].every((one) =>
    one?.hasAttribute("fence"),
  );
  const isTight = Number.parseFloat(table.getAttribute("columnspacing") ?? "") === 0;
  const between = isMatrix ? ", " : isTight ? "" : " ";
  const rows = [...table.children].map((row) =>
    tidied(
      [...row.children]
        .map((cell, index) => (index ? (behind[index - 1] ? " | " : between) : "") + lineOfAll(cell, script))
        .join(""),
    ),
  );
  // KaTeX calls the line below all rows the right one. Below that of a sum without a frame, the result is to be written.
  if (table.parentElement?.matches("[notation~=right]:not([notation~=top])")) {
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
  mark === MARKS["‾"]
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
