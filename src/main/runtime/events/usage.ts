/*
 * Maps the engine's token record to the four counts of a turn's usage, with 0 for a missing one;
 * output 120 and reasoning 30 give `output_tokens` 150.
 */
import type { TokenUsage } from "../../../shared/records/index.ts";
import { fieldsOf, numberOf } from "../../../shared/values/index.ts";

/** The engine's token counts; reasoning counts as output. */
export function usageCounts(tokens: unknown): TokenUsage {
  const { input, output, reasoning, cache } = fieldsOf(tokens);
  const { read, write } = fieldsOf(cache);
  return {
    input_tokens: numberOf(input) ?? 0,
    output_tokens: (numberOf(output) ?? 0) + (numberOf(reasoning) ?? 0),
    cache_read_input_tokens: numberOf(read) ?? 0,
    cache_creation_input_tokens: numberOf(write) ?? 0,
  };
}
