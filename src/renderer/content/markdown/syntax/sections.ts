import type { Token } from "marked";
import { LONGEST_FORMULA } from "../../../../shared/formulas/index.ts";
import { countOpened } from "./tags.ts";

/** Blocks that follow each other, and the length of their source. */
export interface Section {
  blocks: Token[];
  length: number;
  cost: number;
}

/** A text in parts that take about as long to draw, each of which is rendered as it would be in the whole. */
export interface PartedText {
  /** The parts that are complete. */
  readonly closed: Section[];
  /** The beginning of the last part, as far as no later text can change it. */
  readonly settled: Section;
  /** What may still change. */
  readonly open: Section;
}

const FORMULA_MARKS = /\$+|\\[()[\]]/g;
/** A formula has two, and becomes a hundred elements. */
const COST_OF_MARK = 100;

/** What a text takes to draw, in characters of plain words. */
export const drawingCost = (source: string): number =>
  source.length + COST_OF_MARK * (source.match(FORMULA_MARKS)?.length ?? 0);

const FORMULA_OPENER = /^ {0,3}(?:\$\$|\\\[)[ \t]*$/m;

const mayGoOn = (block: Token): boolean =>
  block.type === "list" ||
  block.type === "html" ||
  ("codeBlockStyle" in block && Boolean(block.codeBlockStyle));

/** What stands before it. */
interface Place {
  count: number;
  end: number;
  cost: number;
}

/**
 * Where no later text changes what stands before: after a blank line between two blocks, outside of open elements and
 * formulas. The last line may still be growing and decides nothing.
 */
function* settledEnds(text: string, blocks: Token[]): Generator<Place> {
  let end = 0;
  let cost = 0;
  let openElements = 0;
  let formulaUntil = 0;
  let previous: Token | undefined;
  for (const [index, block] of blocks.entries()) {
    // The parser does not give every block its source letter by letter. Then no later place is known.
    if (!text.startsWith(block.raw, end)) return;
    end += block.raw.length;
    cost += drawingCost(block.raw);
    if (block.type === "html") openElements = Math.max(0, openElements + countOpened(block.raw));
    if (block.type === "paragraph" && FORMULA_OPENER.test(block.raw)) formulaUntil = end + LONGEST_FORMULA;
    if (block.type !== "space") previous = block;
    if (!previous || openElements > 0 || end < formulaUntil) continue;
    const isAfterBlankLine = /\n[ \t]*\n$/.test(text.slice(Math.max(0, end - 80), end));
    const isFollowed = blocks[index + 1]?.type !== "space" && text.includes("\n", end);
    if (isAfterBlankLine && (isFollowed || (block.type === "space" && !mayGoOn(previous))))
      yield { count: index + 1, end, cost };
  }
}

/** Parts the blocks of a text that goes on where a part has cost `begun` already. */
export function partText(text: string, blocks: Token[], most: number, begun = 0): PartedText {
  const closed: Section[] = [];
  let start: Place = { count: 0, end: 0, cost: 0 };
  let settledTo = start;
  const section = (from: Place, to: Place): Section => ({
    blocks: blocks.slice(from.count, to.count),
    length: to.end - from.end,
    cost: to.cost - from.cost,
  });
  for (settledTo of settledEnds(text, blocks)) {
    if (settledTo.cost - start.cost + (closed.length === 0 ? begun : 0) < most) continue;
    closed.push(section(start, settledTo));
    start = settledTo;
  }
  const open = section(settledTo, { ...settledTo, count: blocks.length, end: text.length });
  return { closed, settled: section(start, settledTo), open };
}

/** The parts of a complete text, to be rendered one by one. */
export function splitMarkdown(text: string, blocks: Token[], most: number): Token[][] {
  const { closed, settled, open } = partText(text, blocks, most);
  const parts = closed.map((part) => part.blocks);
  const last = [...settled.blocks, ...open.blocks];
  return last.length > 0 || parts.length === 0 ? [...parts, last] : parts;
}

/** The parser knows line feeds only. */
export const withLineFeeds = (text: string): string => text.replace(/\r\n?/g, "\n");
