/*
 * Compiles the decorator lines at the head of a world book entry. The content is split into block
 * and body, the block into chains, and each line is read by its rule in `RECOGNIZED`. Chains are
 * settled first, then clashes between chains, and the lines left without a reason make up the
 * overrides. All steps share the same `Item` objects and mark a losing line by setting its
 * `reason`, so their order matters.
 */
import { textOf } from "../../../shared/values/index.ts";
import {
  MAX_WORLD_BOOK_DECORATOR_CHAIN_DEPTH,
  MAX_WORLD_BOOK_DECORATOR_LINES,
  MAX_WORLD_BOOK_DECORATOR_NAME_CHARS,
  MAX_WORLD_BOOK_DECORATOR_VALUE_CHARS,
  MAX_WORLD_BOOK_SHORT_STRING_CHARS,
  tightenLimits,
} from "../limits/index.ts";
import { type DecoratorEffect, RECOGNIZED } from "./decorator-table.ts";
import type { CompiledDecorators, DecoratorOverrides } from "./records.ts";

export const WORLD_BOOK_DECORATOR_LIMITS = Object.freeze({
  maxDecoratorLines: MAX_WORLD_BOOK_DECORATOR_LINES,
  maxChainDepth: MAX_WORLD_BOOK_DECORATOR_CHAIN_DEPTH,
  maxValueChars: MAX_WORLD_BOOK_DECORATOR_VALUE_CHARS,
});
type DecoratorLimits = Record<keyof typeof WORLD_BOOK_DECORATOR_LIMITS, number>;

export type DecoratorReason =
  | "unknown_decorator"
  | "invalid_value"
  | "chain_depth_exceeded"
  | "fallback_superseded"
  | "duplicate_name"
  | "shadowed_by_position"
  | "shadowed_by_depth";

export interface DecoratorReportItem {
  /** The line's number in the content, from 0. */
  readonly index: number;
  readonly name: string;
  readonly raw: string;
  readonly status: "applied" | "inert";
  readonly reason: DecoratorReason | null;
}

export interface DecoratorCompilation extends CompiledDecorators {
  readonly content: string;
  readonly reports: readonly DecoratorReportItem[];
}

/** One line of the block. It applies for as long as it has no reason. */
interface Item {
  readonly line: string;
  readonly name: string;
  readonly kind: string;
  /**
   * Null if the line was not read or its value did not fit. Such a line can never win its chain.
   */
  readonly effect: DecoratorEffect | null;
  /**
   * The one field that changes after reading: settling a chain or a target may set it on a line
   * that was valid.
   */
  reason: DecoratorReason | null;
}

export const cutShort = (text: string): string => text.slice(0, MAX_WORLD_BOOK_SHORT_STRING_CHARS);

/**
 * Turns the "@@" lines at the head of an entry into overrides of its fields. A "@@@" line is a fallback for the line
 * before it. A chain with a valid line leaves the content whole; any other chain stays there as text. Never throws.
 */
export function compileWorldBookDecorators(
  content: unknown,
  options: { readonly limits?: Partial<DecoratorLimits> } = {},
): DecoratorCompilation {
  const limits = tightenLimits(WORLD_BOOK_DECORATOR_LIMITS, options.limits, 1);
  const { block, body } = splitBlock(textOf(content), limits.maxDecoratorLines);
  const chains = formChains(block).map((lines) =>
    lines.map((line, position) => readItem(line, position, limits)),
  );
  const kept: Item[] = [];
  for (const chain of chains) if (!settleChain(chain)) kept.push(...chain);
  const items = chains.flat();
  // Runs after `kept` is filled. A line that loses its target here is therefore not put back into
  // the content or listed in `inert`; only `directives` and `reports` tell of it.
  settleTargets(items);
  return {
    content: [...kept.map(({ line }) => line), ...(body === null ? [] : [body])].join("\n"),
    directives: items.map(({ name, kind, effect, line, reason }) => ({
      name: cutShort(name),
      kind,
      value: effect && !reason ? effect.value : null,
      raw: cutShort(line),
      applied: !reason,
      reason,
    })),
    applied: overridesOf(items),
    inert: kept.flatMap(({ line, reason }) => (reason ? [{ line, reason }] : [])),
    reports: items.map(({ name, line, reason }, index) => ({
      index,
      name: cutShort(name),
      raw: cutShort(line),
      status: reason ? "inert" : "applied",
      reason,
    })),
  };
}

/** `body` is null when no line follows the block, not even an empty one. */
function splitBlock(content: string, maxLines: number): { block: string[]; body: string | null } {
  // Stops at the first line without "@@" or at the limit. Decorator lines beyond the limit stay in
  // the body as plain text.
  const block: string[] = [];
  let start = 0;
  while (block.length < maxLines && content.startsWith("@@", start)) {
    const end = content.indexOf("\n", start);
    // The block reaches the end of the content. Null keeps the later join from adding a line break
    // that was not there.
    if (end < 0) return { block: [...block, content.slice(start)], body: null };
    block.push(content.slice(start, end));
    start = end + 1;
  }
  return { block, body: content.slice(start) };
}

const isFallback = (line: string) => line.startsWith("@@@");

/**
 * Each "@@" line opens a chain and "@@@" lines join the latest one. A "@@@" line at the very top
 * has nothing to join and opens its own.
 */
function formChains(block: readonly string[]): string[][] {
  const chains: string[][] = [];
  for (const line of block) {
    const chain = chains.at(-1);
    if (chain && isFallback(line)) chain.push(line);
    else chains.push([line]);
  }
  return chains;
}

function readItem(line: string, position: number, limits: DecoratorLimits): Item {
  const text = line.slice(isFallback(line) ? 3 : 2);
  const name = text.split(/\s/, 1)[0] ?? "";
  const unread = { line, name, kind: "unknown", effect: null };
  // Lines too deep in a chain are not even looked up, so they have no effect and cannot win.
  if (position >= limits.maxChainDepth) return { ...unread, reason: "chain_depth_exceeded" };
  const rule = name.length <= MAX_WORLD_BOOK_DECORATOR_NAME_CHARS ? RECOGNIZED.get(name) : undefined;
  if (!rule) return { ...unread, reason: "unknown_decorator" };
  const value = text.slice(name.length).trim();
  // A value over the limit is refused before the rule sees it.
  const effect = value.length <= limits.maxValueChars ? rule.read(value) : null;
  return { line, name, kind: rule.kind, effect, reason: effect ? null : "invalid_value" };
}

/** Lets the first valid line win. False when the chain has none. */
function settleChain(chain: readonly Item[]): boolean {
  const winner = chain.find(({ effect }) => effect);
  if (!winner) return false;
  for (const item of chain) {
    if (item !== winner && item.reason !== "chain_depth_exceeded") item.reason = "fallback_superseded";
  }
  return true;
}

/** Leaves one line for each target, and one of the three ways to place an entry. */
function settleTargets(items: readonly Item[]): void {
  const holders = new Map<string, Item>();
  // Takes the place before the loop, so `activate` wins over `dont_activate` even if it stands
  // further down. Elsewhere the first line for a target wins.
  const activate = items.find(({ name, reason }) => name === "activate" && !reason);
  if (activate) holders.set("forceState", activate);
  for (const item of items) {
    if (!item.effect || item.reason) continue;
    // The first line to come becomes the holder and then meets itself, which is why it is not
    // marked as a duplicate.
    const holder = holders.get(item.effect.target) ?? item;
    holders.set(item.effect.target, holder);
    if (holder !== item) item.reason = "duplicate_name";
  }
  const shadow = (target: string, reason: DecoratorReason) => {
    const item = holders.get(target);
    if (item) item.reason = reason;
  };
  // Position beats depth, and depth beats reverse depth. This needs the finished `holders`, since
  // the order of the lines plays no part here.
  if (holders.has("position")) {
    shadow("depth", "shadowed_by_position");
    shadow("reverseDepth", "shadowed_by_position");
  } else if (holders.has("depth")) shadow("reverseDepth", "shadowed_by_depth");
}

function overridesOf(items: readonly Item[]): DecoratorOverrides {
  // The assignments below cannot overwrite one another: one line is left for each target, and of
  // the two that write `depth` at most one.
  const overrides = { activation: {}, insertion: {} };
  for (const { effect, reason } of items)
    if (effect && !reason) Object.assign(overrides[effect.section], effect.fields);
  // A depth only means something at that position. No position line is lost by this, because one
  // would have shadowed both depth lines.
  if ("depth" in overrides.insertion) Object.assign(overrides.insertion, { position: "at_depth" });
  return overrides;
}
