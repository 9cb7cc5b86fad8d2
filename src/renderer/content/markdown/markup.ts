import { Parser, Renderer, type Token, type Tokens } from "marked";
import { blankLineOf } from "../../../shared/blanks/index.ts";
import type { Formula } from "../../../shared/formulas/index.ts";
import { decodePercents } from "../../../shared/values/index.ts";
import { renewedMediaUrl } from "../local-media.ts";
import { linkAddress, localFilePathFromUrl, resolveRelativeLocalPath, sanitizeUrl } from "./addresses.ts";
import { renderCode } from "./code-blocks.ts";
import { escapeAttribute, escapeHtml } from "./escape.ts";
import { endsLikeFile } from "./local-paths.ts";
import { type MathRenderer, renderMath } from "./math.ts";
import { linkToFile } from "./syntax/inline-rules.ts";
import type { AnswerLexer } from "./syntax/lexer.ts";
import { createTagFilter, WRITTEN_MARK } from "./syntax/tags.ts";

export interface MarkupTools {
  basePath: string;
  folder: string;
  /** When its local pictures were asked for first. */
  askedAt: number;
  /** The text does not grow any more. */
  isComplete: boolean;
  /** Is asked for each formula. */
  math(): MathRenderer | null;
}

/** An address as the author meant it: markdown lets character references stand in it. */
function readAddress(written: string): string {
  if (!written.includes("&")) return written;
  const reader = document.createElement("textarea");
  reader.innerHTML = written.replaceAll("<", "&lt;");
  return reader.value;
}

/** Models write films, recordings and documents as images too, which would look like a picture that is lost. */
const NO_PICTURE =
  /^[^?#]*\.(?:mp4|webm|mov|m4v|mkv|mp3|wav|m4a|aac|ogg|flac|pdf|docx|xlsx|pptx|html?)(?:[?#]|$)/i;

/** A figure with its unit, as "1,200 €" or "**12 m²**", or a number in groups, as that of an account or a passport. */
const ONE_FIGURE = /^(?=.*\p{Nd})(?:.{1,16}|(?=.{1,34}$)\S*\p{Nd}\S*(?: \S*\p{Nd}\S*)*)$/u;

const WRITTEN_IMAGE = new RegExp(`<img ${WRITTEN_MARK}="" *([^<>]*)>`, "gi");

const attributes = (values: Record<string, string | null | undefined>): string =>
  Object.entries(values)
    .map(([name, value]) => (value ? ` ${name}="${escapeAttribute(value)}"` : ""))
    .join("");

/** The attribute that gives a list room for numbers of more than two digits. */
export function roomForNumbers({ ordered, start, items }: Tokens.List): string {
  const digits = ordered ? String(Number(start) + items.length - 1).length : 0;
  return digits > 2 ? ` style="padding-inline-start: ${digits + 1}ch"` : "";
}

/**
 * Each line of an answer stays one. A line that was only wrapped looks the same as one of an address or of bank details, and
 * those would be copied with the next one behind them.
 */
const LINE_END = "<br>\n";
/** The answer may have written the break as well. */
const ENDED_TWICE = /(<br\b[^<>]*>)\s*<br>\n/g;

class AnswerRenderer extends Renderer {
  readonly #tools: MarkupTools;
  readonly #filterTags = createTagFilter();

  constructor(tools: MarkupTools) {
    super();
    this.#tools = tools;
  }

  override code({ text, lang }: Tokens.Code): string {
    return renderCode(text, lang, !this.#tools.isComplete);
  }

  override list(token: Tokens.List): string {
    return super.list(token).replace(/^<ol/, `$&${token.items.length > 0 ? roomForNumbers(token) : ""}`);
  }

  override table(token: Tokens.Table): string {
    return `<div class="markdown-table">${super.table(token)}</div>\n`;
  }

  override tablecell(token: Tokens.TableCell): string {
    const cell = super.tablecell(token);
    return ONE_FIGURE.test(token.text) ? cell.replace(/^<t[dh][^>]*/, '$& class="markdown-figure"') : cell;
  }

  override hr({ raw }: Tokens.Hr): string {
    const blank = blankLineOf(raw);
    return blank ? `<p class="markdown-blank">${blank}</p>\n` : "<hr>\n";
  }

  override html({ text }: Tokens.HTML | Tokens.Tag): string {
    return this.#filterTags(text).replace(WRITTEN_IMAGE, (tag, written: string) =>
      this.#writtenImage(tag, `${`<img ${written}`.trim()}>`),
    );
  }

  /** A file's picture is shown as elsewhere. Where there is none, the tag is spoken of, and its words stay. */
  #writtenImage(tag: string, words: string): string {
    const reader = document.createElement("template");
    reader.innerHTML = words;
    const read = (name: string) => reader.content.firstElementChild?.getAttribute(name)?.trim() ?? "";
    const href = read("src");
    if (/^(?:https?|data|blob|app-file):/i.test(href)) return tag;
    if (!endsLikeFile(href)) return escapeHtml(words);
    const text = read("alt") || words;
    return this.image({ type: "image", raw: words, href, title: read("title"), text, tokens: [] });
  }

  override text(token: Tokens.Text | Tokens.Escape): string {
    // The words of a list item.
    if ("tokens" in token && token.tokens) return super.text(token);
    // After `<script>` or `<code>` the parser would pass text on as markup.
    const words = super.text(token.type === "text" && token.escaped ? { ...token, escaped: false } : token);
    return words.replaceAll("\n", LINE_END);
  }

  override link({ href, title, tokens }: Tokens.Link): string {
    const content = this.parser.parseInline(tokens);
    const written = readAddress(href);
    // Whether there is such a file shows when it is opened: it may be yet to come.
    const address = (!/^www\./i.test(written) && this.#inFolder(written)) || sanitizeUrl(written, "link");
    if (!address) return content;
    const path = localFilePathFromUrl(address);
    const described = attributes({
      href: linkAddress(address),
      class: path && "markdown-local-file-link",
      "data-local-file-path": path,
      title,
    });
    return `<a${described}>${content}</a>`;
  }

  #inFolder(written: string): string | null {
    const { folder } = this.#tools;
    return folder ? resolveRelativeLocalPath(decodePercents(written), `${folder}/`) : null;
  }

  override image({ href, title, text }: Tokens.Image): string {
    const written = readAddress(href);
    const resolved = resolveRelativeLocalPath(written, this.#tools.basePath) ?? this.#inFolder(written);
    const source = resolved ?? sanitizeUrl(written, "image");
    if (!source) return escapeHtml(text);
    if (NO_PICTURE.test(source)) {
      const link = linkToFile(source);
      return this.link(text ? { ...link, tokens: [{ type: "text", raw: text, text }] } : link);
    }
    const path = resolved ?? localFilePathFromUrl(source);
    const described = attributes({
      class: path ? "markdown-image markdown-local-file-image" : "markdown-image",
      src: path ? renewedMediaUrl(path, this.#tools.askedAt) : source,
      "data-local-file-path": path,
      title,
    });
    return `<img${described} alt="${escapeAttribute(text)}">`;
  }
}

/** The markup of blocks that the lexer has read, not sanitized yet. A block of the type "made" is markup already. */
export function markupOf(blocks: Token[], lexer: AnswerLexer, tools: MarkupTools): string {
  const formula = (token: Tokens.Generic) => renderMath(token as Formula, tools.math());
  const parser = new Parser({
    renderer: new AnswerRenderer(tools),
    extensions: { renderers: { formula, made: ({ raw }) => raw }, childTokens: {} },
  });
  const parseInline = parser.parseInline.bind(parser);
  parser.parseInline = (tokens, renderer) => parseInline(lexer.readWords(tokens), renderer);
  return parser.parse(blocks).replace(ENDED_TWICE, `$1\n`);
}
