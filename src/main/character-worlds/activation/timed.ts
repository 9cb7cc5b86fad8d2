/*
 * Carries the timed effects of entries from one turn to the next. A run first reads the stored
 * checkpoint through `sanitizeCheckpoint`; once the budget has settled the selection,
 * `computeNextCheckpoint` merges the chosen entries into the lists for the following turn. Both
 * sort by entry id before they cut to the cap, so what is lost depends on ids and not on order of
 * arrival. No state is held here between calls.
 */
import {
  compareCodeUnits,
  fieldsOf,
  type LooseRecord,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import type { WorldBookCheckpoint } from "../world-books/index.ts";
import type { ActivationCandidate } from "./records.ts";

interface Item {
  readonly entryId: string;
}

const byEntryId = (left: Item, right: Item) => compareCodeUnits(left.entryId, right.entryId);

/**
 * Negative numbers, fractions, NaN and numeric strings such as "7" all become 0.
 */
export const clampSeq = (value: unknown): number =>
  typeof value === "number" && Number.isSafeInteger(value) && value > 0 ? value : 0;

/**
 * The only check of a stored checkpoint. What survives does not depend on the stored order. `dropped` counts the
 * items beyond the cap, not the malformed ones.
 */
export function sanitizeCheckpoint(
  stored: unknown,
  cap: number,
): { checkpoint: WorldBookCheckpoint; dropped: number } {
  const lists = fieldsOf(stored);
  let dropped = 0;

  /** Each entry once, with its smallest sequence number. */
  function takeIn(list: unknown, seqOf: (item: LooseRecord) => unknown): (Item & { seq: number })[] {
    // Sorting comes first because the filter compares neighbours: b:5, a:9, a:3 becomes a:3, a:9,
    // b:5, and then a:3, b:5.
    const items = recordsOf(list)
      .map((item) => ({ entryId: textOf(item.entryId), seq: clampSeq(seqOf(item)) }))
      .sort((left, right) => byEntryId(left, right) || left.seq - right.seq)
      .filter(({ entryId }, index, sorted) => entryId !== "" && entryId !== sorted[index - 1]?.entryId);
    // Adds up over the four lists: five distinct ids under a cap of 3 add 2.
    dropped += Math.max(0, items.length - cap);
    return items.slice(0, cap);
  }
  const takeInEffects = (list: unknown) =>
    takeIn(list, ({ untilSeq }) => untilSeq).map(({ entryId, seq }) => ({ entryId, untilSeq: seq }));

  const checkpoint: WorldBookCheckpoint = {
    sticky: takeInEffects(lists.sticky),
    cooldown: takeInEffects(lists.cooldown),
    delay: takeIn(lists.delay, ({ matchedSeq }) => matchedSeq).map(({ entryId, seq }) => ({
      entryId,
      matchedSeq: seq,
    })),
    matched: takeIn(lists.matched, () => 0).map(({ entryId }) => ({ entryId })),
  };
  return { checkpoint, dropped };
}

interface TurnEffects {
  readonly previous: WorldBookCheckpoint;
  /** The entries that go into the prompt. */
  readonly selected: readonly ActivationCandidate[];
  /** The delays that still wait; those of selected entries are over. */
  readonly pendingDelay: WorldBookCheckpoint["delay"];
  readonly sequenceNow: number;
  /**
   * Bounds each list by itself, not their sum.
   */
  readonly maxTimedEntries: number;
}

export function computeNextCheckpoint({
  previous,
  selected,
  pendingDelay,
  sequenceNow,
  maxTimedEntries,
}: TurnEffects): WorldBookCheckpoint {
  const selectedIds = new Set(selected.map(({ entry }) => entry.id));
  const isNotSelected = ({ entryId }: Item) => !selectedIds.has(entryId);
  // Selected entries are taken out because the loop below writes their effects anew, and would
  // otherwise list them twice. The end is inclusive: `untilSeq` 12 survives at 12 and is gone at
  // 13.
  const carried = (effects: WorldBookCheckpoint["sticky"]) =>
    effects.filter((effect) => isNotSelected(effect) && effect.untilSeq >= sequenceNow);
  const sortAndBound = <Listed extends Item>(items: readonly Listed[]) =>
    items.toSorted(byEntryId).slice(0, maxTimedEntries);

  const sticky = carried(previous.sticky);
  const cooldown = carried(previous.cooldown);
  // Matches carry no end, so they stay whether or not the entry is selected again, until the cap
  // cuts them.
  const matched = new Set(previous.matched.map(({ entryId }) => entryId));
  // At sequence 10 with `stickyMessages` 3, a fresh entry sticks until 13, while one with a
  // carried end of 11 keeps 11. Its cooldown is counted from 10 either way.
  for (const { entry, carriedStickyUntilSeq } of selected) {
    const { stickyMessages, cooldownMessages, statefulMatch } = entry.activation;
    // A running sticky effect is never extended, or it would keep itself alive.
    if (stickyMessages > 0)
      sticky.push({ entryId: entry.id, untilSeq: carriedStickyUntilSeq ?? sequenceNow + stickyMessages });
    if (cooldownMessages > 0) cooldown.push({ entryId: entry.id, untilSeq: sequenceNow + cooldownMessages });
    if (statefulMatch !== "none") matched.add(entry.id);
  }
  return {
    sticky: sortAndBound(sticky),
    cooldown: sortAndBound(cooldown),
    delay: sortAndBound(pendingDelay.filter(isNotSelected)),
    matched: sortAndBound([...matched].map((entryId) => ({ entryId }))),
  };
}
