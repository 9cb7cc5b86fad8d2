/*
 * Expands the macros of an untrusted value into a text with warnings and stats. The input passes
 * gates that run from cheap to costly, and each one that fails ends in unexpanded, which answers
 * the input or an empty text with a single code. What passes is lexed, parsed and evaluated under
 * one Expansion, whose counters, warning collector and clock belong to that call alone.
 */
import type { MacroLimits } from "../limits/index.ts";
import { isWellFormedUtf16 } from "../plain-data/index.ts";
import { type MacroContext, snapshotContext } from "./context.ts";
import { type Expansion, evaluateDocument, type MacroStats, spentBudget } from "./evaluation.ts";
import { lexMacroTokens } from "./lexer.ts";
import { resolveMacroLimits, startClock } from "./limits.ts";
import { parseMacros } from "./parser.ts";
import { createWarningCollector, type MacroCode, type MacroWarning } from "./warnings.ts";

/** Added to the stats of an input that was refused unread. */
interface RefusalFacts {
  failureCode: MacroCode;
  inputCodeUnits: number;
  invalidUnicode?: true;
}

export interface MacroExpansionResult {
  readonly text: string;
  readonly warnings: readonly MacroWarning[];
  readonly stats: Readonly<MacroStats & Partial<RefusalFacts>>;
}

const NO_STATS: Readonly<MacroStats> = Object.freeze({
  expansionCount: 0,
  inputBytes: 0,
  maxDepth: 0,
  operationCount: 0,
  outputBytes: 0,
  randomDrawCount: 0,
  tokenCount: 0,
});

/**
 * Replaces the macros of a card's text by their values. Never throws: a macro that cannot be expanded stays as
 * written, with a warning. Dates and random choices come from the context alone.
 */
export function expandSafeMacros(
  text: unknown,
  context?: MacroContext,
  overrides?: Partial<MacroLimits>,
): MacroExpansionResult {
  const { limits, ok } = resolveMacroLimits(overrides);
  if (!ok) return refused(limits, { failureCode: "MACRO_LIMITS_INVALID", inputCodeUnits: 0 });
  if (typeof text !== "string") return unexpanded("", "MACRO_INPUT_INVALID", limits, NO_STATS);
  const inputCodeUnits = text.length;
  // UTF-8 never needs fewer bytes than a string has code units, so a length over the byte limit is
  // refused without scanning the text.
  if (inputCodeUnits > limits.maxInputBytes)
    return refused(limits, { failureCode: "MACRO_LIMIT_INPUT", inputCodeUnits });
  // The clock compares with "greater than", so a budget of 0 could still pass within the same
  // reading. It is refused here instead.
  if (limits.maxElapsedMs === 0)
    return refused(limits, { failureCode: "MACRO_LIMIT_ELAPSED", inputCodeUnits });
  const isLate = startClock(limits);
  // Runs before the byte count, because Buffer.byteLength counts a lone surrogate as its
  // three-byte replacement and reports no error.
  if (!isWellFormedUtf16(text)) {
    return refused(limits, {
      failureCode: "MACRO_INPUT_UNICODE_INVALID",
      inputCodeUnits,
      invalidUnicode: true,
    });
  }
  const stats = { ...NO_STATS, inputBytes: Buffer.byteLength(text) };
  // Catches what the length check lets through: with a limit of 10, six "é" are 6 code units but
  // 12 bytes.
  if (stats.inputBytes > limits.maxInputBytes) return unexpanded(text, "MACRO_LIMIT_INPUT", limits, stats);
  if (isLate()) return unexpanded(text, "MACRO_LIMIT_ELAPSED", limits, stats);
  try {
    const snapshot = snapshotContext(context, limits);
    // The expansion counts on its own copy of the stats, so the catch below answers with the
    // numbers from before any stage ran.
    return expand(text, {
      limits,
      context: snapshot.ok ? snapshot.value : null,
      stats: { ...stats },
      warnings: createWarningCollector(limits.maxWarnings),
      isLate,
      haltedBy: null,
    });
  } catch {
    return unexpanded(text, "MACRO_INTERNAL_ERROR", limits, stats);
  }
}

function expand(input: string, expansion: Expansion): MacroExpansionResult {
  const { limits, stats, warnings } = expansion;
  const tokens = lexMacroTokens(input);
  stats.tokenCount = tokens.length;
  // Lexing is charged up front: 100 code units that give 7 tokens start the count at 107.
  stats.operationCount = input.length + tokens.length;
  const exceeded = tokens.length > limits.maxTokens ? "MACRO_LIMIT_TOKENS" : spentBudget(expansion);
  if (exceeded) return unexpanded(input, exceeded, limits, stats);
  // Only a null result brings the input back. An expansion to an empty text is kept.
  const text = evaluateDocument(expansion, parseMacros(tokens, limits)) ?? input;
  return { text, warnings: warnings.list(), stats: { ...stats, outputBytes: Buffer.byteLength(text) } };
}

/** The input as it came, or nothing when it is too long for the output. */
function unexpanded(
  input: string,
  code: MacroCode,
  limits: MacroLimits,
  stats: MacroExpansionResult["stats"],
): MacroExpansionResult {
  const fits = stats.inputBytes <= limits.maxOutputBytes;
  return {
    text: fits ? input : "",
    warnings: limits.maxWarnings > 0 ? [{ code }] : [],
    stats: { ...stats, outputBytes: fits ? stats.inputBytes : 0 },
  };
}

const refused = (limits: MacroLimits, facts: RefusalFacts) =>
  unexpanded("", facts.failureCode, limits, { ...NO_STATS, ...facts });
