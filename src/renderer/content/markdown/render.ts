import type { Token } from "marked";
import { enhanceRenderedMarkdown } from "./enhance.ts";
import { mathRenderer } from "./libraries.ts";
import { fillSteps, isLong, type LongBlock, rowHolderOf, withRows } from "./long-blocks.ts";
import { type MarkupTools, markupOf, roomForNumbers } from "./markup.ts";
import { ROWS_MARK } from "./patch.ts";
import { sanitizeMarkdownHtml } from "./sanitize.ts";
import { AnswerLexer } from "./syntax/lexer.ts";
import { repairTables } from "./syntax/tables.ts";

export interface MarkdownOptions {
  /** The markdown document being shown: relative images are looked for beside it. */
  basePath?: string;
  /** Where an answer's relative pictures and links lead. */
  folder?: string;
}

export interface FinalOptions extends MarkdownOptions {
  /** Adds to what was rendered before it comes into the page, each time that it is rendered again. */
  finish?: (tree: DocumentFragment) => void;
}

export interface Drawn {
  nodes: ChildNode[];
  /** One for each long list or table, which is still empty. To be run once the nodes are in the host. */
  fills: Iterator<void>[];
}

/** Since when each host has its text: drawn again, that keeps the pictures that it has. */
const begunAt = new WeakMap<HTMLElement, number>();

/** One render of a text for a host: its blocks, and elements for them that are safe to put into the page. */
export class Render {
  readonly blocks: Token[];
  readonly #host: HTMLElement;
  readonly #lexer: AnswerLexer;
  readonly #tools: MarkupTools;
  readonly #finish: FinalOptions["finish"];
  /** Rows that were drawn with the same are not drawn again. A complete text is drawn anew each time. */
  readonly #manner: string | symbol;
  /** A formula was met before it could be drawn. */
  lacksMath = false;

  /** With `from`, what stands before that place of the text is drawn already. */
  constructor(
    host: HTMLElement,
    text: string,
    options: FinalOptions & { isComplete: boolean; from?: number },
  ) {
    const { basePath = "", folder = "", isComplete, finish, from = 0 } = options;
    const renderer = mathRenderer.loaded;
    const math = () => {
      if (!renderer) {
        this.lacksMath = true;
        void mathRenderer.load();
      }
      return renderer;
    };
    this.#host = host;
    const askedAt = begunAt.get(host) ?? Date.now();
    begunAt.set(host, askedAt);
    this.#tools = { basePath, folder, askedAt, isComplete, math };
    this.#finish = finish;
    this.#manner = isComplete ? Symbol("complete") : `${renderer !== null} ${basePath} ${folder}`;
    this.#lexer = new AnswerLexer(text);
    this.blocks = this.#lexer.readBlocks(text.slice(from));
  }

  /** `longBefore` counts the long blocks that stand earlier in the host. */
  draw(written: Token[], longBefore: number): Drawn {
    const isGrowing = !this.#tools.isComplete && written.at(-1) === this.blocks.at(-1);
    const long: LongBlock[] = [];
    const blocks = repairTables(written, this.#lexer, { isGrowing }).map((block): Token | string => {
      if (!isLong(block)) return block;
      return this.#emptyMarkup(block, longBefore + long.push(block));
    });
    const tree = this.#elements(this.#markup(blocks), isGrowing);
    const drawRows = (rows: LongBlock) => this.#elements(this.#markup([rows]));
    const fills = long.map((block, index) =>
      fillSteps(() => rowHolderOf(this.#host, longBefore + index + 1), block, this.#manner, drawRows),
    );
    return { nodes: [...tree.childNodes], fills };
  }

  #emptyMarkup(block: LongBlock, number: number): string {
    const empty = this.#markup([withRows(block, 0, 0)]);
    const mark = `${ROWS_MARK}="${number}"`;
    return block.type === "list"
      ? empty.replace(">\n", ` ${mark}${roomForNumbers(block)}>`)
      : empty.replace(/<\/table>\s*<\/div>\s*$/, `<tbody ${mark}></tbody>$&`);
  }

  /** A text stands for markup that is made already. */
  #markup(blocks: (Token | string)[]): string {
    const tokens = blocks.map((block) => (typeof block === "string" ? { type: "made", raw: block } : block));
    return markupOf(tokens, this.#lexer, this.#tools);
  }

  /** The last words of a text that `isGrowing` may be parts of longer ones. */
  #elements(markup: string, isGrowing = false): DocumentFragment {
    if (!markup) return new DocumentFragment();
    const tree = sanitizeMarkdownHtml(markup);
    enhanceRenderedMarkdown(tree, this.#host, { ...this.#tools, isGrowing });
    this.#finish?.(tree);
    return tree;
  }
}
