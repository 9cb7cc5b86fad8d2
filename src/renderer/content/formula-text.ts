import { escapeHtml } from "./markdown/escape.ts";

/** How the letters of a formula leave, and those that stand lower or higher. */
interface Script {
  letters(text: string): string;
  placed(place: "sub" | "sup", text: string): string;
  underlined(text: string): string;
}

const HTML: Script = {
  letters: escapeHtml,
  placed: (place, text) => `<${place}>${text}</${place}>`,
  underlined: (text) => `<u>${text}</u>`,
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
};

/** What a sum leaves to fill in. */
const BLANK = { line: "____", box: "□" };

/** As in 10⁶, and in x^n, for which there is no such sign. */
export const writtenSmall = PLAIN.placed;

/** A line of text cannot hold them. Programs that read MathML set them as they are. */
const HIGH =
  "mtable, munder:not([accentunder]), munderover, mfrac[linethickness], mfrac :is(mfrac, msqrt), msqrt mfrac";

/**
 * Most programs join the signs of MathML, so that a fraction of 3 and 5 arrives as 35. What a line of text can hold
 * leaves as text.
 */
export function writeOutFormulas(host: Element, isPlain: boolean): void {
  for (const formula of host.querySelectorAll(".katex")) {
    const math = formula.querySelector("math");
    if (!math || (!isPlain && math.querySelector(HIGH))) continue;
    const text = lineOf(math, isPlain ? PLAIN : HTML).trim();
    if (isPlain) formula.replaceWith(text);
    else formula.outerHTML = text;
  }
}

function lineOf(element: Element, script: Script): string {
  const [first, second, third] = element.children;
  const part = (child: Element | undefined) => (child ? lineOf(child, script) : "");
  const group = (child: Element | undefined) => {
    const text = part(child);
    return isOneSign(child) || /^(?:.|\([^()]*\))$/su.test(text) ? text : `(${text})`;
  };
  const placed = (place: "sub" | "sup", child: Element | undefined) => {
    const text = part(child).replace(/\s/g, "");
    return text && script.placed(place, text);
  };
  switch (element.localName) {
    case "mphantom":
      return "";
    case "mspace":
      // "\rule" is one with a colour.
      return element.hasAttribute("mathbackground") ? BLANK.line : " ";
    case "menclose": {
      const text = lineOfAll(element, script);
      return text.trim() ? text : BLANK.box;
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
      if (element.hasAttribute("accentunder") && signsOf(second ?? element) === "‾")
        return part(first).trim() ? script.underlined(part(first)) : BLANK.line;
      return part(first) + placed("sub", second);
    case "msub":
      return part(first) + placed("sub", second);
    case "msup":
      return (isOpenAtEnd(first) ? `(${part(first)})` : part(first)) + placed("sup", second);
    case "mover":
      return part(first) + placed("sup", second);
    case "msubsup":
    case "munderover":
      return part(first) + placed("sub", second) + placed("sup", third);
    case "mtr":
      return `${lineOfAll(element, script)}; `;
    case "mtd":
      return `${lineOfAll(element, script)} `;
    default:
      return element.children.length ? lineOfAll(element, script) : script.letters(signsOf(element));
  }
}

function lineOfAll(element: Element, script: Script): string {
  let [line, isOpen] = ["", false];
  for (const child of element.children) {
    const text = lineOf(child, script);
    // A minus in front of a number belongs to it.
    const isBetween =
      child.localName === "mo" && /^[=+−±<>≤≥≠≈→⇌]$/.test(signsOf(child)) && /[^\s(=]$/.test(line);
    // 1½ would become 11/2, and half of x a half divided by x.
    const isApart =
      /[\p{L}\p{N})>]$/u.test(line) &&
      /^[\p{L}\p{N}]/u.test(text) &&
      (isOpen || isOpenAtEnd(child) || /[_^][\p{L}\p{N}]$/u.test(line));
    line += isBetween ? ` ${text} ` : (isApart ? " " : "") + text;
    if (text) isOpen = isOpenAtEnd(child);
  }
  return line;
}

/** A fraction or a root, whose last number would take in what follows. */
const isOpenAtEnd = (element: Element | undefined): boolean =>
  !!element &&
  (/^m(?:frac|sqrt|root)$/.test(element.localName) ||
    (element.children.length === 1 && isOpenAtEnd(element.children[0])));

/** Without what only sets the distance of two signs. */
const signsOf = (element: Element) => element.textContent.replace(/[\u2000-\u200b\u2061]/g, "");

const isOneSign = (element: Element | undefined): boolean =>
  !element ||
  /^m[in]$/.test(element.localName) ||
  (element.localName === "mrow" && element.children.length === 1 && isOneSign(element.children[0]));
