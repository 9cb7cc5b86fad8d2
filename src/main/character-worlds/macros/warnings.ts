/**
 * Names the problems an expansion can report and collects them within a fixed number of places.
 * The collector counts every problem by category but stores only as many of each as could be
 * listed. When the total is too large, list picks by rank, puts the picks back in order of arrival
 * and, if a place is free, ends with a summary of the rest.
 */
export type MacroCode =
  | "MACRO_LIMITS_INVALID"
  | "MACRO_INPUT_INVALID"
  | "MACRO_INPUT_UNICODE_INVALID"
  | "MACRO_LIMIT_INPUT"
  | "MACRO_LIMIT_TOKENS"
  | "MACRO_LIMIT_OPERATIONS"
  | "MACRO_LIMIT_ELAPSED"
  | "MACRO_LIMIT_NESTING"
  | "MACRO_LIMIT_NAME"
  | "MACRO_LIMIT_ARGS"
  | "MACRO_LIMIT_ARG_BYTES"
  | "MACRO_LIMIT_EXPANSIONS"
  | "MACRO_LIMIT_OUTPUT"
  | "MACRO_MALFORMED"
  | "MACRO_BLOCKED"
  | "MACRO_UNKNOWN"
  | "MACRO_CONTEXT_INVALID"
  | "MACRO_ARGUMENT_INVALID"
  | "MACRO_DICE_INVALID"
  | "MACRO_PRNG_EXHAUSTED"
  | "MACRO_PRNG_ERROR"
  | "MACRO_HANDLER_ERROR"
  | "MACRO_INTERNAL_ERROR";

export interface MacroProblem {
  readonly code: MacroCode;
  readonly name?: string;
}

/** The most important first. */
const CATEGORIES = ["error", "blocked", "unknown"] as const;
type Category = (typeof CATEGORIES)[number];

export type MacroWarning =
  | MacroProblem
  | { readonly code: "MACRO_WARNINGS_TRUNCATED"; readonly counts: Readonly<Record<Category, number>> };

export interface WarningCollector {
  add(problem: MacroProblem): void;
  /** In order of arrival. When some are left out, no category loses its first, and a summary counts the rest. */
  list(): MacroWarning[];
}

const categoryOf = ({ code }: MacroProblem): Category =>
  code === "MACRO_UNKNOWN" ? "unknown" : code === "MACRO_BLOCKED" ? "blocked" : "error";

export function createWarningCollector(maxWarnings: number): WarningCollector {
  const counts = { blocked: 0, error: 0, unknown: 0 };
  // Each problem gets its own wrapper, so the same problem object added twice still counts as two
  // entries in the set used by list.
  const stored: { readonly problem: MacroProblem }[] = [];

  function add(problem: MacroProblem): void {
    const category = categoryOf(problem);
    counts[category] += 1;
    // The count goes on after storing stops. No category can fill more than maxWarnings places, so
    // memory stays bounded.
    if (counts[category] <= maxWarnings) stored.push({ problem });
  }

  function list(): MacroWarning[] {
    if (counts.blocked + counts.error + counts.unknown <= maxWarnings)
      return stored.map(({ problem }) => problem);
    const active = CATEGORIES.map((category) =>
      stored.filter(({ problem }) => categoryOf(problem) === category),
    ).filter((members) => members.length > 0);
    // The summary takes a place only when every category present keeps one: with three categories,
    // 4 places give three warnings and a summary, and 3 places give three warnings alone.
    const hasSummary = maxWarnings > active.length;
    const ranked = [
      ...active.flatMap((members) => members.slice(0, 1)),
      ...active.flatMap((members) => members.slice(1)),
    ];
    const taken = new Set(ranked.slice(0, hasSummary ? maxWarnings - 1 : maxWarnings));
    // Filtering the stored items, not the ranked ones, restores the order of arrival.
    const listed = stored.filter((item) => taken.has(item)).map(({ problem }) => problem);
    if (!hasSummary) return listed;
    // With 4 places, 5 errors and 1 unknown, two errors and the unknown are listed, and the
    // summary counts 3 errors and 0 unknown.
    const leftOut = { ...counts };
    for (const problem of listed) leftOut[categoryOf(problem)] -= 1;
    return [...listed, { code: "MACRO_WARNINGS_TRUNCATED", counts: leftOut }];
  }

  return Object.freeze({ add, list });
}
