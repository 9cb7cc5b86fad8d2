import { Hooks, Lexer, type Token, Tokenizer, type Tokens } from "marked";
import { addressAtStart } from "../../../../shared/addresses/index.ts";
import { isDrawnLine } from "../../../../shared/cut-lines/index.ts";
import { formulaBlockStart, readFormulaBlock } from "../../../../shared/formulas/index.ts";
import { isSummand, isUnderlinedSum } from "../../../../shared/written-sums/index.ts";
import { INLINE_RULES, type InlineRule, type InlineRun } from "./inline-rules.ts";
import { beginsMarkupBlock } from "./tags.ts";

const ADDRESS = /^[a-z][a-z\d+.-]*:|^[#/]|\.[a-z]\w*(?:$|[/?#])/i;

/** The labels that a text refers to, in the spelling of a definition's `tag`. */
export function labelsIn(text: string): Set<string> {
  const labels = [...text.matchAll(/\[((?:[^[\]\\]|\\.)+)\](:?)/g)].filter(
    ({ 2: colon, index }) => !colon || !/(?:^|\n)[ >]*$/.test(text.slice(Math.max(0, index - 8), index)),
  );
  return new Set(labels.map(([, label = ""]) => label.trim().toLowerCase().replace(/\s+/g, " ")));
}

class AnswerTokenizer extends Tokenizer {
  /** The whole answer, of which the lexer may be given only the end. */
  readonly #answer: string;
  #labels: Set<string> | undefined;
  /** Definitions that are shown. */
  readonly readable = new WeakSet<Token>();

  constructor(answer: string) {
    super();
    this.#answer = answer;
  }

  /**
   * A definition is not shown. Footnotes, sources and lines such as `[Ana]: agreed` have its form, and so has any
   * Chinese sentence after a label, since that is one word.
   */
  #isMeantToBeRead({ tag, href }: Tokens.Def): boolean {
    const [isNumbered, isAddress] = [/^\d+$/.test(tag), ADDRESS.test(href)];
    if (tag.startsWith("^") || (isNumbered && !isAddress)) return true;
    if (isAddress && !isNumbered) return false;
    this.#labels ??= labelsIn(this.#answer);
    return !this.#labels.has(tag);
  }

  override url(source: string): Tokens.Link | undefined {
    return super.url(addressAtStart(source) ?? source);
  }

  override html(source: string): Tokens.HTML | undefined {
    return beginsMarkupBlock(source) ? super.html(source) : undefined;
  }

  /**
   * One that is meant to be read is a paragraph, which would swallow the definitions below it. Where it can be drawn
   * as the line that it is, it stays a definition.
   */
  override def(source: string): Tokens.Def | undefined {
    const definition = super.def(source);
    if (!definition || !this.#isMeantToBeRead(definition)) return definition;
    if (!this.lexer.state.top || !ADDRESS.test(definition.href)) return undefined;
    this.readable.add(definition);
    return definition;
  }

  override list(source: string): Tokens.List | undefined {
    return isSummand(source) || isDrawnLine(source) ? undefined : super.list(source);
  }

  /** A line of a formula may be a lone "=" or "-". */
  override lheading(source: string): Tokens.Heading | undefined {
    if (isUnderlinedSum(source)) return undefined;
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

  readonly #answerTokenizer: AnswerTokenizer;

  constructor(answer: string) {
    const tokenizer = new AnswerTokenizer(answer);
    super({ gfm: true, breaks: false, tokenizer });
    this.#answerTokenizer = tokenizer;
  }

  readBlocks(text: string): Token[] {
    const hasFormulas = /(?:^|\s)(?:\$\$|\\\[)/.test(text);
    this.options.extensions = {
      renderers: {},
      childTokens: {},
      ...(hasFormulas && { block: [readFormulaBlock], startBlock: [formulaBlockStart] }),
    };
    const blocks = this.blockTokens(text, []).map((block) => this.#asLine(block));
    for (const { src, tokens } of this.inlineQueue.splice(0)) this.#unread.set(tokens, src);
    return blocks;
  }

  #asLine(block: Token): Token {
    if (!this.#answerTokenizer.readable.has(block)) return block;
    const text = block.raw.trim();
    const tokens: Token[] = [];
    // Its label is not a reference to itself.
    this.#unread.set(tokens, `\\${text}`);
    return { type: "paragraph", raw: block.raw, text, tokens };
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
