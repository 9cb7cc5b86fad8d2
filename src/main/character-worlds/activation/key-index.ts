/*
 * Compiles the keys of all entries into two automata, one for case-sensitive keys and one for
 * lower-cased keys, and scans text units against them. A key's position in its list is also its
 * pattern id, which is how a match finds its way back to the key and entry. Limits on bytes and
 * states are enforced while compiling.
 */
import type { WorldBookActivationLimits } from "../limits/index.ts";
import { codePointLength } from "../plain-data/index.ts";
import type { WorldBookEntry } from "../world-books/index.ts";
import { buildAutomaton, type KeyAutomaton, scanAutomaton } from "./automaton.ts";
import { budgetError, type WorkBudget } from "./budget.ts";
import type { ScanUnit } from "./corpus.ts";
import { codePointsOf, containsCjk, isWholeWordMatch, matchingCopy } from "./matching.ts";

export interface IndexedKey {
  readonly entry: WorldBookEntry;
  readonly kind: "primary" | "secondary";
  /** The key's matching copy. */
  readonly dedupeKey: string;
  /** In code points. */
  readonly length: number;
  /** The entry asks for whole words, and the key's script has words. */
  readonly wholeWord: boolean;
}

interface CaseClass {
  readonly keys: readonly IndexedKey[];
  readonly automaton: KeyAutomaton;
}

export interface KeyIndex {
  readonly sensitive: CaseClass;
  readonly folded: CaseClass;
  /** How many secondary keys of each entry can match: those that are distinct and not empty. */
  readonly secondaryKeyCounts: ReadonlyMap<WorldBookEntry, number>;
  readonly keyBytes: number;
  readonly automatonStates: number;
}

/** Keys are plain text. None is ever run as a regular expression. */
export function compileKeyIndex(
  entries: readonly WorldBookEntry[],
  limits: WorldBookActivationLimits,
): KeyIndex {
  const sensitiveKeys: IndexedKey[] = [];
  const foldedKeys: IndexedKey[] = [];
  const secondaryKeyCounts = new Map<WorldBookEntry, number>();
  let keyBytes = 0;

  function addKeys(entry: WorldBookEntry, kind: IndexedKey["kind"], texts: readonly string[]): number {
    const { caseSensitive, matchWholeWords } = entry.activation;
    // Duplicates are judged on the matching copy: "bat", "BAT", "" and "owl" leave two keys when
    // case is ignored. Equal keys of different entries stay separate, so each entry gets its own
    // report.
    const copies = new Set(texts.map((text) => matchingCopy(text, caseSensitive)));
    copies.delete("");
    for (const dedupeKey of copies) {
      keyBytes += Buffer.byteLength(dedupeKey);
      // The sum runs over all entries. With a limit of 3, two keys of two bytes each fail at 4.
      if (keyBytes > limits.maxKeyBytes) {
        throw budgetError("index", { limit: "maxKeyBytes", maximum: limits.maxKeyBytes, actual: keyBytes });
      }
      const wholeWord = matchWholeWords && !containsCjk(dedupeKey);
      (caseSensitive ? sensitiveKeys : foldedKeys).push({
        entry,
        kind,
        dedupeKey,
        length: codePointLength(dedupeKey),
        wholeWord,
      });
    }
    return copies.size;
  }

  for (const entry of entries) {
    addKeys(entry, "primary", entry.activation.primaryKeys);
    // Only the secondary count is kept, so that logic over all secondary keys compares with what
    // can really match.
    secondaryKeyCounts.set(entry, addKeys(entry, "secondary", entry.activation.secondaryKeys));
  }
  const sensitive = compileCaseClass(sensitiveKeys, limits.maxAutomatonStates);
  // Both classes share one allowance, and the sensitive one is served first. Even without keys it
  // takes one state, so a limit of 3 leaves 2 for the folded keys.
  const folded = compileCaseClass(foldedKeys, limits.maxAutomatonStates - sensitive.automaton.stateCount);
  const automatonStates = sensitive.automaton.stateCount + folded.automaton.stateCount;
  return { sensitive, folded, secondaryKeyCounts, keyBytes, automatonStates };
}

function compileCaseClass(keys: readonly IndexedKey[], maxStates: number): CaseClass {
  // The patterns must keep the order of the keys, because scanUnit looks a match up by its pattern
  // id.
  const patterns = keys.map(({ dedupeKey }) => dedupeKey);
  return { keys, automaton: buildAutomaton(patterns, maxStates) };
}

/** Reports the matches of case-sensitive keys, then those of all others. */
export function scanUnit(
  index: KeyIndex,
  unit: ScanUnit,
  budget: WorkBudget,
  report: (key: IndexedKey) => void,
): void {
  function scan({ keys, automaton }: CaseClass, text: string): void {
    if (keys.length === 0) return;
    // Match ends and key lengths both count code points, so the start can be had by subtraction
    // even after characters that take two code units.
    const points = codePointsOf(text);
    scanAutomaton(automaton, points, (id, end) => {
      const key = keys[id];
      // A match that fails the word test never reaches report, so its work is charged here.
      // Otherwise a long run of such matches would cost nothing.
      if (key && (!key.wholeWord || isWholeWordMatch(points, end - key.length, end))) report(key);
      else budget.chargeSideWork();
    });
  }
  // Each class reads the copy of the text that was prepared the way its keys were.
  scan(index.sensitive, unit.matchTextCs);
  scan(index.folded, unit.matchTextCi);
}
