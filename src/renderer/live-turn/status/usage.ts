import { type LooseRecord, recordOf } from "../../../shared/values/index.ts";

/** Tokens of one turn. Of an estimate only the total is known. */
export interface UsageSummary {
  input: number;
  output: number;
  total: number;
}

const MODEL_FIELDS = ["inputTokens", "outputTokens", "input_tokens", "output_tokens"];
const THOUSAND = 1000;
const MILLION = 1_000_000;

/** Reads a usage record of any of the engine's forms, one with a record for each model included. */
export function summarizeTurnUsage(usage: unknown): UsageSummary | null {
  const record = recordOf(usage);
  if (!record) return null;
  const fields = recordOf(record.usage) ?? record;
  const perModel = Object.values(fields)
    .map(recordOf)
    .filter((model) => model !== null)
    .filter((model) => MODEL_FIELDS.some((field) => field in model));
  const counted = [fields, ...perModel];
  const input = sum(counted, ({ input_tokens, inputTokens }) => input_tokens ?? inputTokens);
  const output = sum(counted, ({ output_tokens, outputTokens }) => output_tokens ?? outputTokens);
  if (input + output > 0) return { input, output, total: input + output };
  const estimate = countOf(record.estimatedTokens);
  return estimate > 0 ? { input: 0, output: 0, total: estimate } : null;
}

/** 950, 1.5k, 12k, 2M; "" for nothing. */
export function formatTokenCount(value: unknown): string {
  const count = countOf(value);
  if (count >= MILLION) return `${inUnits(count, MILLION)}M`;
  if (count >= THOUSAND) return `${inUnits(count, THOUSAND)}k`;
  return count > 0 ? String(count) : "";
}

const sum = (records: readonly LooseRecord[], read: (record: LooseRecord) => unknown): number =>
  records.reduce((total, record) => total + countOf(read(record)), 0);

const inUnits = (count: number, unit: number): number => Math.round((count / unit) * 10) / 10;

function countOf(value: unknown): number {
  const count = Number(value ?? 0);
  return Number.isFinite(count) && count > 0 ? Math.round(count) : 0;
}
