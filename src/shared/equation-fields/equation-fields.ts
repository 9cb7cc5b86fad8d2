/* Formulas of older Word files, which are fields without a value: Word draws them from their instruction. */

/** A command or one of its options, with its number; a sign that stands for itself; or any other. */
const TOKEN = /\\([a-z]+)[ \u00a0]*(-?\d*)[ \u00a0]*|\\(.)|(.)/gisy;
/** How the field's value is to look, which says nothing of the formula. */
const FORMATS = /\\\*\s*(?:"[^"]*"|[\w-]+)/g;

/** So a file that is converted calls the fields that the converter would leave out. */
export const KEPT_NAME = "XEQ";
const NAME = new RegExp(`^\\s*(?:EQ|${KEPT_NAME})\\b(.*)$`, "is");

const SIGNS_OF_SUMS: Readonly<Record<string, string>> = { su: "∑", pr: "∏", in: "∫" };
const CLOSING: Readonly<Record<string, string>> = { "(": ")", "[": "]", "{": "}", "<": ">" };
const [CIRCLES, SIDES] = [/^[○◯Ｏ]$/u, ["to", "bo", "le", "ri"]];
const FIRST_CIRCLED = 0x2460;
const MOST_CIRCLED = 20;

/** So that its signs stand for themselves. */
export const inTex = (text: string): string => text.replace(/[{}%#$_]/g, "\\$&");

/** A number in a formula may be raised as any other, or by a command. `place` is Word's name for it. */
export function placedInField(text: string, place: string): string {
  const command = { superscript: "up", subscript: "do" }[place];
  return command && /^[^\\(),;]+$/.test(text) ? `\\s\\${command}(${text})` : text;
}

interface Option {
  readonly name: string;
  readonly number: number;
  /** The one that the option names, as in `\lc\{`. */
  readonly sign: string;
}

/** As the field writes it. Null for another field. */
export const formulaInField = (instruction: string): string | null => NAME.exec(instruction)?.[1] ?? null;

/** In TeX, or as a text where that says the same. Null for another field, and for a formula that is damaged. */
export function equationInField(instruction: string): string | null {
  const formula = formulaInField(instruction);
  if (formula === null) return null;
  const unformatted = formula.replace(FORMATS, "");
  const text = new Formula(unformatted.trim()).read();
  if (text === null) return null;
  // Word gives the letters of a phonetic guide a format of their own.
  const [, above, below] = (unformatted !== formula && /^\\overset\{(.*)\}\{(.*)\}$/s.exec(text)) || [];
  if (above && below) return `${below}(${above})`;
  return /[\\^_]/.test(text) ? `$${text}$` : text;
}

class Formula {
  readonly #source: string;
  #position = 0;

  constructor(source: string) {
    this.#source = source;
  }

  read(): string | null {
    const text = this.#text("");
    return this.#position < this.#source.length ? null : text;
  }

  /** Up to the end, or to one of the signs in `ends`. */
  #text(ends: string): string | null {
    let text = "";
    while (this.#position < this.#source.length && !ends.includes(this.#next)) {
      const inner = this.#parts();
      const [, name, , escaped, plain] = inner ? [] : this.#take();
      const added = name ? this.#command(name.toLowerCase()) : inTex(escaped ?? plain ?? "");
      if (added === null) return null;
      text += inner ? `(${inner.join(",")})` : added;
    }
    return text;
  }

  get #next(): string {
    return this.#source.charAt(this.#position);
  }

  #take(): readonly (string | undefined)[] {
    TOKEN.lastIndex = this.#position;
    const token = TOKEN.exec(this.#source) ?? [];
    this.#position += token[0]?.length ?? 0;
    return token;
  }

  /** What stands in brackets. Languages with a decimal comma part it by semicolons. Null without brackets that are closed. */
  #parts(): string[] | null {
    const start = this.#position;
    const parts: string[] = [];
    for (let isOpen = this.#next === "("; isOpen; isOpen = /[,;]/.test(this.#next)) {
      this.#position += 1;
      const part = this.#text(",;)");
      if (part === null) return null;
      parts.push(part);
    }
    if (parts.length > 0 && this.#next === ")") {
      this.#position += 1;
      return parts;
    }
    this.#position = start;
    return null;
  }

  #command(name: string): string | null {
    let text = "";
    const options: Option[] = [];
    for (;;) {
      const parts = this.#parts();
      if (parts) {
        const added = textOfCommand(name, options.splice(0), parts);
        if (added === null) return null;
        text += added;
        // A letter may carry a raised text and a lowered one.
        if (name !== "s" || !/^\\(?:up|do)/i.test(this.#source.slice(this.#position))) return text;
      }
      const [, option, number] = this.#take();
      if (!option) return null;
      const hasSign = /^[lrbfv]c$/i.test(option);
      const sign = hasSign ? (this.#take()[3] ?? "") : "";
      options.push({ name: option.toLowerCase(), number: Number(number), sign });
    }
  }
}

function textOfCommand(name: string, options: readonly Option[], parts: readonly string[]): string | null {
  const [first = "", second = "", third = ""] = parts;
  const option = (wanted: string) => options.find((one) => one.name === wanted);
  switch (name) {
    case "f":
      return `\\frac{${first}}{${second}}`;
    case "r":
      return parts.length > 1 && first ? `\\sqrt[${first}]{${second}}` : `\\sqrt{${second || first}}`;
    case "s":
      if (parts.length > 1) return `^{${first}}_{${second}}`;
      return `${option("do") ? "_" : "^"}{${first}}`;
    case "i": {
      const kind = options.find((one) => one.name in SIGNS_OF_SUMS)?.name ?? "in";
      const sign = (option("fc") ?? option("vc"))?.sign ?? SIGNS_OF_SUMS[kind];
      return `${sign}_{${first}}^{${second}} ${third}`;
    }
    case "b": {
      const both = option("bc")?.sign;
      const [left, right] = [
        option("lc")?.sign ?? both,
        option("rc")?.sign ?? (both && (CLOSING[both] ?? both)),
      ];
      const [open, close] = options.length > 0 ? [left || ".", right || "."] : ["(", ")"];
      return `\\left${inTex(open)}${parts.join(",")}\\right${inTex(close)}`;
    }
    case "a": {
      const columns = option("co")?.number || 1;
      const rows = Array.from({ length: Math.ceil(parts.length / columns) }, (_, row) =>
        parts.slice(row * columns, (row + 1) * columns).join(" & "),
      );
      return `\\begin{matrix}${rows.join(" \\\\ ")}\\end{matrix}`;
    }
    case "l":
      return parts.join(",");
    case "x": {
      const sides = SIDES.filter(option);
      if (String(sides) === "to") return `\\overline{${first}}`;
      return String(sides) === "bo" ? `\\underline{${first}}` : `\\boxed{${first}}`;
    }
    case "d":
      // Room to write in, with a line below it.
      return option("li") ? "\\underline{\\quad}" : " ";
    case "o":
      return drawnOver(parts.map((part) => part.trim()));
    default:
      return null;
  }
}

/** A number in a circle, a raised mark above its letters, or signs in the same place. */
function drawnOver(parts: readonly string[]): string {
  const inside = parts.filter((part) => !CIRCLES.test(part));
  if (inside.length === 1 && inside.length < parts.length) {
    const [text = ""] = inside;
    const number = Number(text);
    const isSign = number >= 1 && number <= MOST_CIRCLED;
    return isSign ? String.fromCodePoint(FIRST_CIRCLED + number - 1) : `\\textcircled{${text}}`;
  }
  const above = parts.find((part) => part.startsWith("^{"));
  const below = parts.find((part) => part.startsWith("_{"));
  const others = parts.filter((part) => part !== above && part !== below);
  if (!above && !below) return parts.reduceRight((rest, part) => `\\rlap{${part}}${rest}`);
  const text = others.join("");
  // As the charge and the number of an ion.
  if (!text) return `${above ?? ""}${below ?? ""}`;
  // A long equals sign or arrow is drawn with several signs, which would be operations in a formula.
  const base = /[\p{L}\p{N}\\]/u.test(text) ? text : `\\text{${text}}`;
  const underset = below ? `\\underset${below.slice(1)}{${base}}` : base;
  return above ? `\\overset${above.slice(1)}{${underset}}` : underset;
}
