import type { Lexer, Token, Tokens } from "marked";
import { maskBlanks, readBlank } from "../../../../shared/blanks/index.ts";
import { FORMULA_MARK, formulasIn, readFormula } from "../../../../shared/formulas/index.ts";
import { maskNoteStars } from "../../../../shared/note-stars/index.ts";
import { decodePercents } from "../../../../shared/values/index.ts";
import { endsLikeFile } from "../local-paths.ts";
import { isNeverClosed } from "./tags.ts";

/** The text of one paragraph, cell or emphasis, while the parser reads it. */
export interface InlineRun {
  lexer: Lexer;
  source: string;
  /** The source, at the same length, with all that is no mark of emphasis made harmless. */
  masked: string;
}

/** What we read differently from the parser. */
export interface InlineRule {
  /** A run without this is left to the parser alone, which has short cuts that any added rule closes. */
  concerns(source: string): boolean;
  /** The token that the rest of the run begins with. */
  read(rest: string, run: InlineRun): Token | undefined;
  mask?(run: InlineRun): string;
}

const characterBefore = (rest: string, { source }: InlineRun): string =>
  source.charAt(source.length - rest.length - 1);

const literal = (text: string): Token => ({ type: "text", raw: text, text });

const formulas: InlineRule = {
  concerns: (source) => FORMULA_MARK.test(source),
  read: (rest, run) => readFormula(rest, characterBefore(rest, run)),
  mask({ source, masked }) {
    let result = "";
    // The parser's mask has a plus for each character of an escape.
    const mayBegin = (index: number) => masked[index] === (source[index] === "$" ? "$" : "+");
    for (const [index, { raw }] of formulasIn(source, mayBegin))
      result += `${masked.slice(result.length, index)}[${"a".repeat(raw.length - 2)}]`;
    return result + masked.slice(result.length);
  },
};

/** One tilde means "about" or "from … to"; only two strike. */
const tildes: InlineRule = {
  concerns: (source) => source.includes("~"),
  read: (rest) => (rest[0] === "~" && rest[1] !== "~" ? literal("~") : undefined),
};

const blanks: InlineRule = {
  concerns: (source) => source.includes("_"),
  read(rest, run) {
    const blank = readBlank(rest, characterBefore(rest, run));
    return blank ? literal(blank) : undefined;
  },
  mask: ({ masked }) => maskBlanks(masked),
};

const noteStars: InlineRule = {
  concerns: (source) => source.includes("*") && maskNoteStars(source) !== source,
  read(rest, { masked }) {
    const stars = /^\*+/.exec(rest)?.[0];
    return stars && masked.at(-rest.length) !== "*" ? literal(stars) : undefined;
  },
  mask: ({ masked }) => maskNoteStars(masked),
};

const TIMES = /(?<=[\d)%])\*(?=[\dA-Z($])/g;

/** As emphasis, `3*4 and 5*6` would read "34 and 56". */
const products: InlineRule = {
  concerns: (source) => source.search(TIMES) >= 0,
  read: (rest, run) =>
    rest[0] === "*" && (characterBefore(rest, run) + rest.slice(0, 2)).search(TIMES) === 1
      ? literal("*")
      : undefined,
  mask: ({ masked }) => masked.replace(TIMES, "a"),
};

/** Scripts, and their punctuation, in which no blank stands where emphasis begins or ends. */
const UNSPACED = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Arabic}\u3001-\u303f\uff01-\uff65]`;
const SIGN = String.raw`(?![*_~])[\p{P}\p{S}]`;
const LETTER = String.raw`[\p{L}\p{N}]`;
const MARKS = String.raw`(?:\*{1,3}|~~)`;
const HAS_UNSPACED = new RegExp(UNSPACED, "u");
const SIGN_BEFORE_CLOSER = new RegExp(
  `${SIGN}(?=${MARKS}${LETTER})(?:(?<=${UNSPACED})|(?=${MARKS}${UNSPACED}))`,
  "gu",
);
const SIGN_AFTER_OPENER = new RegExp(
  `${SIGN}(?<=${LETTER}${MARKS}.)(?:(?<=${UNSPACED})|(?<=${UNSPACED}${MARKS}.))`,
  "gu",
);
const OPENER = new RegExp(`^${MARKS}(${SIGN}|_)`, "u");

/** Markdown wants a blank outside of emphasis that begins or ends with punctuation: `**注意：**今天`. */
const unspacedEmphasis: InlineRule = {
  concerns: (source) => /\*|~~/.test(source) && HAS_UNSPACED.test(source),
  read(rest, run) {
    const sign = OPENER.exec(rest)?.[1];
    if (!sign || !HAS_UNSPACED.test(characterBefore(rest, run) + sign)) return undefined;
    const { tokenizer } = run.lexer;
    return tokenizer.emStrong(rest, run.masked) ?? tokenizer.del(rest, run.masked);
  },
  mask({ masked }) {
    const asLetters = (sign: string) => "a".repeat(sign.length);
    return masked.replace(SIGN_BEFORE_CLOSER, asLetters).replace(SIGN_AFTER_OPENER, asLetters);
  },
};

const INNER_EMPHASIS = /(?<![*\\])\*(?![*\s])[^*]{1,200}?(?<![\s\\])\*(?=[\p{L}\p{N}])/gu;

/** Where a symbol in italics goes on in plain letters, the parser misses the end of the bold text: `**The *n*th plot**`. */
const symbolsInBold: InlineRule = {
  concerns: (source) => source.includes("**") && source.search(INNER_EMPHASIS) >= 0,
  read(rest, run) {
    if (!/^\*\*(?![*\s])/.test(rest)) return undefined;
    const masked = run.masked.replace(INNER_EMPHASIS, (inner) => "a".repeat(inner.length));
    return run.lexer.tokenizer.emStrong(rest, masked, characterBefore(rest, run));
  },
  // Only a run that some rule masks is told the parser's mask.
  mask: ({ masked }) => masked,
};

const SPACED_PATH =
  /^(!?\[(?:[^[\]\n]|\[[^[\]\n]*\]){0,1000}\]\()((?:\/(?![\\/])|file:\/\/\/|[a-z]:[\\/]|(?![a-z][\w+.-]*:)[\p{L}\p{N}._])(?:[^()<>"\n]|\([^()<>"\n]*\)){1,1000}?)((?: +"[^"\n]*")?\))/iu;

/** Files and folders have names with spaces, at which markdown would end the address of a link or image. */
const spacedPaths: InlineRule = {
  concerns: (source) => /\]\(\S+ /.test(source),
  read(rest, { lexer: { tokenizer } }) {
    const [raw, head, path = "", tail] = SPACED_PATH.exec(rest) ?? [];
    const namesFile = endsLikeFile(path) || /^(?:\/|[a-z]+:).*(?:[\\/]|\.\w+$)/i.test(path);
    if (!raw || !namesFile || tokenizer.rules.inline.link.test(raw)) return undefined;
    const link = tokenizer.link(`${head}<${path}>${tail}`);
    return link && { ...link, raw };
  },
};

const SHARE_START = /^\\\\(?=[\w.-]+\\[^\\\s\p{P}])/u;

/** The two backslashes that a path on a file server begins with are no escape. */
const sharePaths: InlineRule = {
  concerns: (source) => source.includes("\\\\"),
  read: (rest) => (SHARE_START.test(rest) ? literal("\\\\") : undefined),
};

/** A link that is called after the file it leads to. */
export function linkToFile(href: string, raw = href): Tokens.Link {
  const name = decodePercents(href.split(/[?#]/, 1)[0] ?? "")
    .split(/[\\/]/)
    .findLast(Boolean);
  const text = name || href;
  return { type: "link", raw, href, text, tokens: [literal(text)] };
}

const PLAYER = /^<(video|audio)\s[^<>]*>(?:(?:[^<]|<source\s[^<>]*>){0,2000}<\/\1\s*>)?/i;
const PLAYED = /\ssrc\s*=\s*(?:"([^"]+)"|'([^']+)'|([^\s"'>]+))/i;

/** Films and recordings that an answer wrote as markup. Nothing of them loads here, so each becomes a link. */
const players: InlineRule = {
  concerns: (source) => /<(?:video|audio)\s/i.test(source),
  read(rest) {
    const raw = rest[0] === "<" ? PLAYER.exec(rest)?.[0] : undefined;
    const address = raw && PLAYED.exec(raw)?.slice(1).find(Boolean);
    return address ? linkToFile(address, raw) : undefined;
  },
};

const unclosedTags: InlineRule = {
  concerns: (source) => source.includes("<"),
  read(rest, { lexer }) {
    const tag = rest[0] === "<" ? lexer.tokenizer.rules.inline.tag.exec(rest)?.[0] : undefined;
    return tag && isNeverClosed(rest) ? literal(tag) : undefined;
  },
};

export const INLINE_RULES: readonly InlineRule[] = [
  formulas,
  tildes,
  blanks,
  noteStars,
  products,
  unspacedEmphasis,
  symbolsInBold,
  spacedPaths,
  sharePaths,
  players,
  unclosedTags,
];
