/* Bold words and those in italics, as Markdown marks them in texts and in new wordings for old ones. */
import { Marked, type MarkedExtension } from "marked";
import { maskBlanks } from "../../../shared/blanks/index.ts";
import { maskNoteStars } from "../../../shared/note-stars/index.ts";

export const emphasis: MarkedExtension = {
  hooks: { emStrongMask: (text) => maskNoteStars(maskBlanks(text)) },
  tokenizer: {
    emStrong(source, masked) {
      const rest = masked.slice(-source.length);
      if (source.startsWith("*") && !rest.startsWith("*")) return undefined;
      // "**重点：**说明" is no emphasis by the usual rule, since no blank follows the punctuation.
      const { length } = /^\*\*(?![\s*]).+?(?<!\s)\*\*(?!\*)/.exec(rest)?.[0] ?? "";
      if (!length) return false;
      const [raw, text] = [source.slice(0, length), source.slice(2, length - 2)];
      return { type: "strong", raw, text, tokens: this.lexer.inlineTokens(text) };
    },
    // A single tilde marks a range, such as 3~5. By an answer of false the usual rule decides.
    del: (source) => (source.startsWith("~~") ? false : undefined),
  },
};

const reader = new Marked(emphasis);

/** Sets what stands between stars that mean emphasis, and no product or note, as in "a*b*c" and "0.85*和0.92*". */
export function withEmphasis(text: string, set: (words: string, look: "em" | "strong") => string): string {
  // Whether a star belongs to a figure, the text before it tells.
  const masked = maskNoteStars(text);
  let done = "";
  let at = 0;
  while (at < text.length) {
    if (text[at] === "*" && masked[at] !== "*") {
      done += text[at++];
      continue;
    }
    const [token] = reader.Lexer.lexInline(text.slice(at), reader.defaults);
    if (!token) break;
    const { type, raw } = token;
    const end = at + raw.length;
    const isEmphasis = type === "em" || type === "strong";
    // Names of files and fields have underscores around them too.
    const hasStars = isEmphasis && raw.startsWith("*");
    if (hasStars && isMeant(type, token.text, text.charAt(at - 1), text.charAt(end))) {
      done += set(withEmphasis(token.text, set), type);
      at = end;
    } else {
      const length = isEmphasis ? raw.search(/[^*_]/) : raw.length;
      done += raw.slice(0, length);
      at += length;
    }
  }
  return done;
}

/** Within a word only a symbol is in italics, as in "其中*C*为" and "0.02*x*", since Chinese has no blanks beside it. */
function isMeant(look: "em" | "strong", words: string, before: string, after: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(words)) return false;
  if (!/[\p{L}\p{N}]/u.test(before + after)) return true;
  if (/[\p{Lu}\p{Ll}]/u.test(before) || /[\p{Lu}\p{Ll}\p{Nd}]/u.test(after)) return false;
  return look === "strong" ? !/\p{Nd}/u.test(before) : /^[\p{Lu}\p{Ll}]\P{Lo}*$/u.test(words);
}
