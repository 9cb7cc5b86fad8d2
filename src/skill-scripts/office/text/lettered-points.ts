/* Points such as "(a)", "b." or "(ii)", which are lines of the paragraph above to Markdown, are entries of a list here. */
import type { TokenizerAndRendererExtension, Tokens } from "marked";

const LETTERS = [..."abcdefghijklmnopqrstuvwxyz"];
const ROMAN = "i ii iii iv v vi vii viii ix x xi xii xiii xiv xv xvi xvii xviii xix xx".split(" ");

/** As far as lines begin with a letter, also behind a bullet, or are set in below one. */
const POINTS =
  /^(?:[ \t]*(?:[-*+][ \t]+)?(?:\([a-z]{1,5}\)|[a-z]{1,5}[.)])[ \t].*(?:\n+|$)|(?: {2}|\t).*\S.*(?:\n+|$))+/;

/** The letter of an entry, in the signs of its list's `first` one: "(b)" where that is "(a)". */
export const letterOf = (first: string, number: number): string =>
  first.replace(/[ai]/, (letter) => (letter === "i" ? ROMAN : LETTERS)[number - 1] ?? "");

export interface LetteredList extends Tokens.List {
  /** "(a)" or "i.", for example. */
  readonly first?: string;
}

export const letteredPoints: TokenizerAndRendererExtension = {
  name: "letteredPoints",
  level: "block",
  start: (source) => /(?<=\n)[ \t]*\(?[ai][.)][ \t]/.exec(source)?.index,
  tokenizer(source) {
    const [, first] = /^[ \t]*(?:[-*+][ \t]+)?(\([ai]\)|[ai][.)])[ \t]/.exec(source) ?? [];
    const [raw = ""] = (first && POINTS.exec(source)) || [];
    if (!first || !raw) return undefined;
    const items: string[][] = [];
    for (const line of raw.trimEnd().split("\n")) {
      const letter = `${letterOf(first, items.length + 1)} `;
      const text = line.replace(/^\s*(?:[-*+]\s+)?/, "").replace("\t", " ");
      if (text.startsWith(letter)) items.push([text.slice(letter.length).trimStart()]);
      else items.at(-1)?.push(line);
    }
    // "(a)" alone may be anything.
    if (items.length < 2) return undefined;
    const tokensOf = ([words = "", ...others]: readonly string[]) => {
      const [indent = ""] = /^[ \t]*/.exec(others.find((line) => line.trim()) ?? "") ?? [];
      const below = others.map((line) => (line.startsWith(indent) ? line.slice(indent.length) : line));
      return this.lexer.blockTokens([words, ...below].join("\n"), []);
    };
    return {
      ...{ type: "list", raw, first, ordered: true, start: 1, loose: false },
      items: items.map((lines) => ({ type: "list_item", task: false, tokens: tokensOf(lines) })),
    };
  },
};
