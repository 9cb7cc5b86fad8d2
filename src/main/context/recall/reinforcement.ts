/*
 * Counts how often and how lately each memory key was used in a project, and turns that into 0 to
 * 8 points. Recording adds a use to the given keys in one update of the project's JSON document
 * and keeps the 500 most recently used; reading scores the same entries against the caller's
 * clock, so no score is stored. Neither function consults the exported environment switch, which
 * is left to callers.
 */
import { fieldsOf, isPlainRecord, numberOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, JsonDocument } from "../../base/index.ts";
import { workspaceStorePath } from "../../memory/index.ts";

/* Memories that keep being chosen in a workspace rank a little higher, and less so as they fall out of use. */

type Usage = { readonly hits: number; readonly lastUsedAt: number };

const MAX_BOOST = 8;
const FREQUENCY_SHARE = 0.6;
/** Two to the power of this, less one, is the number of uses that earns the whole frequency share. */
const FREQUENCY_DOUBLINGS = 4;
const FADING_MS = 30 * 86_400_000;
const MAX_STATISTICS = 500;

const log = getLogger("memory-reinforcement");

export const isReinforcementOn = (): boolean => process.env.TOVIX_MEMORY_REINFORCE === "1";

function usageOf(stored: unknown): Usage {
  const { hits, lastUsedAt } = fieldsOf(stored);
  return { hits: numberOf(hits) ?? 0, lastUsedAt: numberOf(lastUsedAt) ?? 0 };
}

const documentOf = (projectId: string) =>
  new JsonDocument<{ schemaVersion: 1; entries: Record<string, Usage> }>({
    file: () => workspaceStorePath("memory-reinforcement", projectId),
    parse(content) {
      const { entries } = fieldsOf(content);
      if (!isPlainRecord(entries)) return undefined;
      const usages = Object.entries(entries).map(([key, stored]) => [key, usageOf(stored)]);
      return { schemaVersion: 1, entries: Object.fromEntries(usages) };
    },
    isExpendable: true,
  });

/**
 * Three uses, the last 15 days ago, give frequency log2(4) / 4 = 0.5 and recency 0.5, so 8 * (0.3
 * + 0.2) = 4. After 30 days recency is 0 but frequency does not fade: 15 uses still earn 4.8. A
 * last use later than now counts as just now.
 */
function scoreFrom({ hits, lastUsedAt }: Usage, now: number): number {
  if (hits <= 0) return 0;
  const recency = Math.max(0, 1 - Math.max(0, now - lastUsedAt) / FADING_MS);
  const frequency = Math.min(1, Math.log2(1 + hits) / FREQUENCY_DOUBLINGS);
  const boost = MAX_BOOST * (FREQUENCY_SHARE * frequency + (1 - FREQUENCY_SHARE) * recency);
  return Math.round(boost * 1000) / 1000;
}

/** By reinforcement key. */
export function reinforcementBoosts(projectId: string, now: number): Map<string, number> {
  const { entries } = documentOf(projectId).readOr({ schemaVersion: 1, entries: {} });
  return new Map(Object.entries(entries).map(([key, usage]) => [key, scoreFrom(usage, now)]));
}

/** Never throws. */
export function recordUsage(projectId: string, keys: readonly string[], now: number): void {
  try {
    documentOf(projectId).update((stored) => {
      // Each count starts from the stored one, so a key given twice in one call still gains a
      // single use.
      const used = keys.map((key) => [key, { hits: (stored?.entries[key]?.hits ?? 0) + 1, lastUsedAt: now }]);
      const newestFirst = Object.entries<Usage>({ ...stored?.entries, ...Object.fromEntries(used) }).sort(
        ([, one], [, other]) => other.lastUsedAt - one.lastUsedAt,
      );
      return { schemaVersion: 1, entries: Object.fromEntries(newestFirst.slice(0, MAX_STATISTICS)) };
    });
  } catch (error) {
    log.warn("the use of memories was not recorded: %s", errorMessage(error));
  }
}
