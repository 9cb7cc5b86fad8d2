import { Hooks, Lexer, type Token, Tokenizer, type Tokens } from "marked";
import { formulaBlockStart, readFormulaBlock } from "./formulas.ts";
import { INLINE_RULES, type InlineRule, type InlineRun } from "./inline-rules.ts";
import { beginsMarkupBlock } from "./tags.ts";

/** A footnote, or a numbered source of one word, which any Chinese title is. As a definition it would not be shown. */
const isSource = ({ tag, href }: Tokens.Def): boolean =>
  tag.startsWith("^") || (/^\d+$/.test(tag) && !/^[a-z][a-z\d+.-]*:|^[#/]|\.[a-z]\w*(?:$|[/?#])/i.test(href));

class BlockTokenizer extends Tokenizer {
  override html(source: string): Tokens.HTML | undefined {
    return beginsMarkupBlock(source) ? super.html(source) : undefined;
  }

  override def(source: string): Tokens.Def | undefined {
    const definition = super.def(source);
    return definition && !isSource(definition) ? definition : undefined;
  }

  /** A line of a formula may be a lone "=" or "-". */
  override lheading(source: string): Tokens.Heading | undefined {
    return super.lheading(
      this.options.extensions?.block ? source.slice(0, formulaBlockStart(source)) : source,
    );
  }
}

/**
 * The parser with our rules. It reads the blocks of a text at once, which is cheap, and the words of a paragraph or
 * cell only when they are drawn.
 */
export class AnswerLexer extends Lexer {
  /** The sources of token lists that are still empty. */
  readonly #unread = new Map<Token[], string>();
  #run: InlineRun & { rules: InlineRule[] } = { lexer: this, source: "", masked: "", rules: [] };
  readonly #hooks = Object.assign(new Hooks(), { emStrongMask: (masked: string) => this.#mask(masked) });

  constructor() {
    super({ gfm: true, breaks: false, tokenizer: new BlockTokenizer() });
  }

  readBlocks(text: string): Token[] {
    const hasFormulas = /(?:^|\s)(?:\$\$|\\\[)/.test(text);
    this.options.extensions = {
      renderers: {},
      childTokens: {},
      ...(hasFormulas && { block: [readFormulaBlock], startBlock: [formulaBlockStart] }),
    };
    const blocks = this.blockTokens(text, []);
    for (const { src, tokens } of this.inlineQueue.splice(0)) this.#unread.set(tokens, src);
    return blocks;
  }

  /** Fills the token list of a paragraph, heading or cell. */
  readWords(tokens: Token[]): Token[] {
    const source = this.#unread.get(tokens);
    if (source === undefined) return tokens;
    this.#unread.delete(tokens);
    Object.assign(this.state, { inLink: false, inRawBlock: false });
    return this.inlineTokens(source, tokens);
  }

  override inlineTokens(source: string, tokens?: Token[]): Token[] {
    const outer = this.#run;
    const rules = INLINE_RULES.filter((rule) => rule.concerns(source));
    this.#enter({ lexer: this, source, masked: source, rules });
    try {
      return super.inlineTokens(source, tokens);
    } finally {
      this.#enter(outer);
    }
  }

  #enter(run: InlineRun & { rules: InlineRule[] }): void {
    this.#run = run;
    this.options.hooks = run.rules.some((rule) => rule.mask) ? this.#hooks : null;
    this.options.extensions = {
      renderers: {},
      childTokens: {},
      inline: run.rules.map((rule) => (rest: string) => rule.read(rest, run)),
      // Plain text ends by itself at every other character that a rule begins with.
      ...(run.source.includes("$") && { startInline: [(rest: string) => rest.indexOf("$")] }),
    };
  }

  #mask(masked: string): string {
    const run = this.#run;
    run.masked = masked;
    for (const rule of run.rules) run.masked = rule.mask?.(run) ?? run.masked;
    return run.masked;
  }
}
