/*
 * Walks the parsed nodes of a text and builds the expanded result, replacing a macro by its value
 * or leaving its source in place. Arguments are evaluated before their macro's handler runs, so
 * nested macros resolve from the inside out. The shared `Expansion` carries the statistics, the
 * warnings and the halt: `spendOperation` counts a step and sets `haltedBy` when a budget is
 * spent, after which `evaluateNode` returns null at once. For a node, null means "as written", and
 * the reason goes to the warnings instead of being thrown.
 */
import type { MacroLimits } from "../limits/index.ts";
import { type CounterPrng, createCounterPrng, uniformInt } from "../random/index.ts";
import type { ContextSnapshot } from "./context.ts";
import { BLOCKED_NAMES, HANDLERS, type Handler, type HandlerCall, missingValueProblem } from "./handlers.ts";
import type { MacroCall, MacroNode } from "./parser.ts";
import type { MacroCode, MacroProblem, WarningCollector } from "./warnings.ts";

export interface MacroStats {
  /**
   * Goes up once a macro passes `refusalOf`, so calls whose arguments or handler fail later count
   * as well.
   */
  expansionCount: number;
  inputBytes: number;
  maxDepth: number;
  operationCount: number;
  outputBytes: number;
  randomDrawCount: number;
  tokenCount: number;
}

/** One expansion of one text. */
export interface Expansion {
  readonly limits: MacroLimits;
  /** Null when the caller's context is invalid. */
  readonly context: ContextSnapshot | null;
  readonly stats: MacroStats;
  readonly warnings: WarningCollector;
  readonly isLate: () => boolean;
  /** The budget that ran out. From then on every node stays as written. */
  haltedBy: MacroCode | null;
}

/** A text that grows up to a number of UTF-8 bytes. */
class BoundedText {
  text = "";
  #room: number;

  constructor(maxBytes: number) {
    this.#room = maxBytes;
  }

  /** False, and nothing is added, when the piece does not fit. */
  append(piece: string): boolean {
    // No piece has fewer bytes than code units, which spares measuring a long value again and again.
    const bytes = piece.length > this.#room ? piece.length : Buffer.byteLength(piece);
    if (bytes > this.#room) return false;
    this.#room -= bytes;
    this.text += piece;
    return true;
  }
}

/** The expanded text. Null when not even the macros as written fit the output beside what was expanded. */
export function evaluateDocument(expansion: Expansion, nodes: readonly MacroNode[]): string | null {
  const output = new BoundedText(expansion.limits.maxOutputBytes);
  let isFull = false;
  for (const node of nodes) {
    const value = isFull ? null : evaluateNode(expansion, node);
    // With 20 bytes of output and a 12-byte user, the first `{{user}}` leaves 8 bytes. The second
    // value does not fit, but its 8-byte source does, so the result is exactly full and no text is
    // cut.
    if (output.append(value ?? node.source)) continue;
    if (!isFull) expansion.warnings.add({ code: "MACRO_LIMIT_OUTPUT" });
    // A null value means that the source itself was just refused, so there is nothing left to try.
    if (value === null || node.type !== "macro" || !output.append(node.source)) return null;
    // Later nodes are no longer evaluated and go in as source.
    isFull = true;
  }
  return output.text;
}

function evaluateArgument(expansion: Expansion, nodes: readonly MacroNode[]) {
  const output = new BoundedText(expansion.limits.maxArgBytes);
  let failed = false;
  for (const node of nodes) {
    const value = evaluateNode(expansion, node);
    // The loop goes on after a failure, so that later nodes of the argument still report their own
    // warnings.
    failed ||= value === null;
    if (!output.append(value ?? node.source)) return { text: output.text, failed: true, overflowed: true };
  }
  return { text: output.text, failed, overflowed: false };
}

/** Null when the node stays as written; the reason is among the warnings. */
function evaluateNode(expansion: Expansion, node: MacroNode): string | null {
  if (expansion.haltedBy) return null;
  if (node.type === "macro") {
    const handler = HANDLERS.get(node.name);
    // An unhandled name is reported before its arguments are touched, and costs no operation here.
    if (!handler) return fail(expansion, unhandledProblem(node.name, expansion.limits));
    return spendOperation(expansion) ? evaluateMacro(expansion, node, handler) : null;
  }
  if (!spendOperation(expansion)) return null;
  if (node.type === "text") return node.value;
  return fail(expansion, { code: node.type === "limit" ? node.code : "MACRO_MALFORMED" });
}

function evaluateMacro(expansion: Expansion, macro: MacroCall, handler: Handler): string | null {
  const { limits, stats, context } = expansion;
  const { name } = macro;
  stats.maxDepth = Math.max(stats.maxDepth, macro.depth);
  // Refusing before the arguments are evaluated keeps a call over its limits from spending work on
  // nested macros.
  const refusal = refusalOf(expansion, macro);
  if (refusal) return fail(expansion, refusal);
  stats.expansionCount += 1;

  const evaluated = macro.args.map((nodes) => evaluateArgument(expansion, nodes));
  if (evaluated.some(({ overflowed }) => overflowed))
    return fail(expansion, { code: "MACRO_LIMIT_ARG_BYTES", name });
  // The nested failure has already been reported, so `{{uppercase::{{foo}}}}` warns of `foo`
  // alone.
  if (evaluated.some(({ failed }) => failed)) return null;
  const args = evaluated.map(({ text }) => text);
  // The written arguments passed this test in `refusalOf`, but their values may be longer.
  if (!argumentsFit(args, limits)) return fail(expansion, { code: "MACRO_LIMIT_ARG_BYTES", name });
  // Because this comes after the arguments, unknown macros nested in them are still reported by
  // name.
  if (!context) return fail(expansion, { code: "MACRO_CONTEXT_INVALID" });
  return runHandler(expansion, handler, {
    name,
    args,
    context,
    limits,
    draw: drawsOf(expansion, context.seed, macro),
  });
}

function refusalOf({ limits, stats }: Expansion, { name, args }: MacroCall): MacroProblem | null {
  if (name.length > limits.maxNameBytes) return { code: "MACRO_LIMIT_NAME" };
  if (args.length > limits.maxArgs) return { code: "MACRO_LIMIT_ARGS", name };
  const written = args.map((nodes) => nodes.map(({ source }) => source).join(""));
  if (!argumentsFit(written, limits)) return { code: "MACRO_LIMIT_ARG_BYTES", name };
  return stats.expansionCount >= limits.maxExpansions ? { code: "MACRO_LIMIT_EXPANSIONS" } : null;
}

function argumentsFit(args: readonly string[], { maxArgBytes, maxTotalArgBytes }: MacroLimits): boolean {
  const sizes = args.map((text) => Buffer.byteLength(text));
  return (
    sizes.every((size) => size <= maxArgBytes) &&
    sizes.reduce((sum, size) => sum + size, 0) <= maxTotalArgBytes
  );
}

function runHandler(expansion: Expansion, handler: Handler, call: HandlerCall): string | null {
  if (!spendOperation(expansion)) return null;
  try {
    const value = handler(call);
    if (value !== null && typeof value !== "string") return fail(expansion, value);
    // The handler's time counts as well: a value that arrives after the budget ran out is dropped.
    if (!spendOperation(expansion)) return null;
    return value ?? fail(expansion, missingValueProblem(call.name));
  } catch {
    fail(expansion, { code: "MACRO_HANDLER_ERROR" });
    spendOperation(expansion);
    return null;
  }
}

function drawsOf(expansion: Expansion, seed: string, { occurrence }: MacroCall): HandlerCall["draw"] {
  let prng: CounterPrng | undefined;
  const reserveDraw = () => {
    if (!spendOperation(expansion)) return false;
    expansion.stats.randomDrawCount += 1;
    return true;
  };
  return (bound) => {
    try {
      // One generator serves the whole call, so the dice of one roll continue a single sequence.
      // It is made on the first draw, and a call that draws nothing creates none.
      prng ??= createCounterPrng(seed, occurrence);
      const drawn = uniformInt(prng, bound, {
        maxDraws: expansion.limits.maxRandomDrawsPerChoice,
        reserveDraw,
      });
      // A halt during a draw is reported twice when the handler returns this code: once by
      // `spendOperation` and once as the handler's problem.
      return drawn ?? { code: expansion.haltedBy ?? "MACRO_PRNG_EXHAUSTED" };
    } catch {
      return { code: "MACRO_PRNG_ERROR" };
    }
  };
}

/** The budget of operations or of time that has run out, if any. */
export function spentBudget({ limits, stats, isLate }: Expansion): MacroCode | null {
  if (stats.operationCount > limits.maxOperations) return "MACRO_LIMIT_OPERATIONS";
  return isLate() ? "MACRO_LIMIT_ELAPSED" : null;
}

function spendOperation(expansion: Expansion): boolean {
  if (expansion.haltedBy) return false;
  // The step that passes the limit is counted too, so `operationCount` can end at the limit plus
  // one.
  expansion.stats.operationCount += 1;
  expansion.haltedBy = spentBudget(expansion);
  if (expansion.haltedBy) expansion.warnings.add({ code: expansion.haltedBy });
  return !expansion.haltedBy;
}

function unhandledProblem(name: string, { maxNameBytes }: MacroLimits): MacroProblem {
  if (BLOCKED_NAMES.has(name)) return { code: "MACRO_BLOCKED", name };
  // A name over the limit is left out, so a warning does not repeat a text of unbounded length.
  return name.length <= maxNameBytes ? { code: "MACRO_UNKNOWN", name } : { code: "MACRO_UNKNOWN" };
}

function fail({ warnings }: Expansion, problem: MacroProblem): null {
  warnings.add(problem);
  return null;
}
