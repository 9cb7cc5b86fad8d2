/*
 * Keeps the usage totals of each day in a JSON file in the user's data directory.
 * `mergeSessionRecords` folds records into their days through `withRecord`, and `readLocalDays`
 * gives back the totals without the rows by model. Each day also holds the ids of its reports, so
 * a caller whose write failed can hand over the same records again.
 */
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  recordsOf,
  textOf,
} from "../../shared/values/index.ts";
import { JsonDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { type Counts, sumOf } from "./days.ts";
import { DEFAULT_PRICING_ID } from "./summary.ts";

const SCHEMA_VERSION = 2;
/**
 * Counts days that have records, not days of the calendar.
 */
const MAX_DAYS = 90;

export const UNKNOWN = "unknown";

/** What one conversation used of one model on one day, between two flushes. It is the body of a report. */
export interface UsageRecord {
  /** Stays the same when the record is sent again. */
  readonly reportId: string;
  /**
   * Days are sorted as text, so this has to begin with the year and have its month and day padded.
   */
  readonly date: string;
  readonly providerID: string;
  readonly model: string;
  messageCount: number;
  imageCount: number;
  /**
   * Goes out with the report, but like the images and plugin calls it is not kept in the file.
   */
  toolCallCount: number;
  pluginCallCount: number;
  inputTokens: number;
  outputTokens: number;
}

type ModelRow = Counts & { providerID: string; model: string };

const file = new JsonDocument<{ schemaVersion: number; pricingId: string; days: LooseRecord }>({
  file: () => userDataPath("usage-daily-local.json"),
  parse(content) {
    const { pricingId, days } = fieldsOf(content);
    if (!isPlainRecord(days)) return undefined;
    // A file of the first schema is accepted as it is. Its days change form one by one, when a
    // record is added to them.
    return { schemaVersion: SCHEMA_VERSION, pricingId: textOf(pricingId) || DEFAULT_PRICING_ID, days };
  },
  backup: "former",
  isExpendable: true,
});

export function readLocalDays(): LooseRecord[] {
  const read = file.read();
  const days = read.state === "ok" ? read.value.days : {};
  return Object.entries(days).map(([date, day]) => ({ ...sumOf(day), date }));
}

/** Each record counts once, however often it comes. Throws when the file cannot be written. */
export function mergeSessionRecords(records: readonly UsageRecord[]): void {
  file.update((stored) => {
    const days = { ...stored?.days };
    // Reads back what the record before it wrote, so several records of one day add up.
    for (const record of records) days[record.date] = withRecord(fieldsOf(days[record.date]), record);
    // The newest are at the end: with a 91st day the oldest one goes.
    const kept = Object.keys(days).sort().slice(-MAX_DAYS);
    const pricingId = stored?.pricingId ?? DEFAULT_PRICING_ID;
    return {
      schemaVersion: SCHEMA_VERSION,
      pricingId,
      days: Object.fromEntries(kept.map((date) => [date, days[date]])),
    };
  });
}

function withRecord(day: LooseRecord, record: UsageRecord): LooseRecord {
  const { reportId, providerID, model } = record;
  const reportIds = listOf(day.reportIds);
  if (reportIds.includes(reportId)) return day;
  // A record is one turn at most: three messages add 1, and tool calls alone add 0.
  const isTurn = record.inputTokens + record.outputTokens + record.messageCount > 0;
  const added = { ...record, turnCount: Number(isTurn) };
  const rows = modelRowsOf(day);
  const own = rows.find((row) => row.providerID === providerID && row.model === model);
  // `own` is undefined for a model's first record of the day and then adds nothing. Otherwise 100
  // input tokens and 20 more become one row of 120.
  const models = [...rows.filter((row) => row !== own), { providerID, model, ...sumOf(own, added) }];
  // `sumOf` returns the four counts alone, so the rows and ids have to be put back beside them.
  return { ...sumOf(day, added), models, reportIds: [...reportIds, reportId] };
}

/** The first schema had the day's totals alone. */
function modelRowsOf(day: LooseRecord): ModelRow[] {
  const rows = Array.isArray(day.models) ? recordsOf(day.models) : Object.keys(day).length > 0 ? [day] : [];
  return rows.map((row) => ({
    providerID: textOf(row.providerID) || UNKNOWN,
    model: textOf(row.model) || UNKNOWN,
    ...sumOf(row),
  }));
}
