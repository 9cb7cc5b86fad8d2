import { formulaText, writtenSmall } from "./formula-text.ts";

const BLOCKS = "p, li, dt, dd, td, th, h1, h2, h3, h4, h5, h6, div, pre, blockquote, caption, body";
const RAISED = "sup, sub, [style*=vertical-align]";
/** How much of the plain text may lack in the formatted one, as the marks of a list do. */
const REACH = 10_000;

/** What the signs from `from` to `to` of a line say. */
interface Formula {
  readonly text: string;
  readonly from: number;
  readonly to: number;
  /** A program may give each of its numbers a line. */
  readonly isWithinLine: boolean;
}

/** A line without its blanks, in which the two copies differ. */
interface Line {
  readonly block: Element | null | undefined;
  signs: string;
  readonly formulas: Formula[];
}

/**
 * Plain text joins the signs of formulas: 3×10⁸ arrives as 3×108, and ½ as 12. They are written as the formatted text
 * of the same copy has them. All else, and each line that reads otherwise there, stays as it is.
 */
export function withFormulas(plain: string, html: string): string {
  if (!/<(?:math|su[bp])\b|vertical-align/i.test(html)) return plain;
  const places = [...plain.matchAll(/\S/g)].map(({ index }) => index);
  const placeOf = (sign: number) => places[sign] ?? plain.length;
  const signs = plain.replace(/\s/g, "");
  let [position, written, done] = [0, "", 0];
  for (const line of linesOf(html)) {
    const found = signs.slice(position, position + REACH + line.signs.length).indexOf(line.signs);
    if (found < 0) continue;
    const first = position + found;
    position = first + line.signs.length;
    for (const { text, from, to, isWithinLine } of line.formulas) {
      const before = plain.slice(done, placeOf(first + from));
      written += (isWithinLine && from > 0 ? before.replace(/\s*\n\s*$/, " ") : before) + text;
      done = placeOf(first + to - 1) + 1;
      const next = placeOf(first + to);
      if (isWithinLine && to < line.signs.length && plain.slice(done, next).includes("\n")) {
        written += " ";
        done = next;
      }
    }
  }
  return written + plain.slice(done);
}

function linesOf(html: string): Line[] {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const unseen of body.querySelectorAll("style, script, annotation, annotation-xml")) unseen.remove();
  const lines: Line[] = [];
  const read = (node: Node) => {
    const text = formulaIn(node);
    if (text === null && !(node instanceof Text)) {
      if (node instanceof HTMLBRElement) lines.push({ block: null, signs: "", formulas: [] });
      for (const child of node.childNodes) read(child);
      return;
    }
    const signs = (node.textContent ?? "").replace(/\s/g, "");
    if (!signs) return;
    const block = node.parentElement?.closest(BLOCKS);
    if (!lines.length || lines.at(-1)?.block !== block) lines.push({ block, signs: "", formulas: [] });
    const line = lines.at(-1) as Line;
    const from = line.signs.length;
    line.signs += signs;
    if (text === null) return;
    const math = mathOf(node);
    const isWithinLine = math !== null && math.getAttribute("display") !== "block";
    line.formulas.push({ text, from, to: line.signs.length, isWithinLine });
  };
  read(body);
  return lines;
}

/** KaTeX has it beside what it draws. */
const mathOf = (node: Node): Element | null =>
  node instanceof Element && node.matches(".katex, math") ? (node.querySelector("math") ?? node) : null;

/** Null when the plain text says the same. */
function formulaIn(node: Node): string | null {
  const math = mathOf(node);
  if (math) return formulaText(math);
  if (!(node instanceof HTMLElement) || !node.matches(RAISED)) return null;
  const place = { super: "sup", sub: "sub" }[node.style.verticalAlign] ?? node.localName;
  if (place !== "sup" && place !== "sub") return null;
  const text = wordsIn(node).trim();
  const small = writtenSmall(place, text);
  return small === node.textContent.trim() ? null : small;
}

const wordsIn = (node: Node): string =>
  node instanceof Text
    ? node.data
    : [...node.childNodes].map((one) => formulaIn(one) ?? wordsIn(one)).join("");
