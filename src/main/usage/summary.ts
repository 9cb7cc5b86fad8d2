import { localDay } from "../../shared/calendar/index.ts";
import type { UsageDay, UsageSummary } from "../../shared/channels/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import { type Counts, normalizeUsageDateKey, sumOf } from "./days.ts";

/** One basis for every model, in yuan for a million tokens: the cost shows an order of magnitude, not a bill. */
export const DEFAULT_PRICING_ID = "flat-2-8";
const PRICES = { input: 2, output: 8 };

export const DEFAULT_HISTORY_DAYS = 30;

const estimateCostRmb = ({ inputTokens, outputTokens }: Counts) =>
  (inputTokens * PRICES.input + outputTokens * PRICES.output) / 1_000_000;

const totalsOf = (counts: Counts) => ({
  ...counts,
  totalTokens: counts.inputTokens + counts.outputTokens,
  costRmb: estimateCostRmb(counts),
});

/** Today with what is not reported yet, and the latest days that have any use. */
export function buildUsageSummary(
  rows: readonly LooseRecord[],
  historyDays: number,
  pendingToday: Counts,
): UsageSummary {
  const todayKey = localDay();
  const days = new Map([[todayKey, pendingToday]]);
  for (const row of rows) {
    const date = normalizeUsageDateKey(row.date);
    if (date) days.set(date, sumOf(days.get(date), row));
  }
  const daySummary = (date: string): UsageDay => ({ date, ...totalsOf(sumOf(days.get(date))) });
  const earlier = [...days.keys()]
    .filter((date) => date !== todayKey)
    .sort()
    .reverse();
  const today = daySummary(todayKey);
  const history = earlier.slice(0, Math.max(0, historyDays - 1)).map(daySummary);
  const { turnCount: _notTotalled, costRmb, ...range } = totalsOf(sumOf(today, ...history));
  const rangeTotals = { ...range, costRmb: Math.round(costRmb * 100) / 100 };
  return { pricingId: DEFAULT_PRICING_ID, today, history, rangeTotals, historyDays };
}
