import type { UsageCounts } from "./types.ts";
import { numberOf, recordOf } from "./values.ts";

/** The engine's token counts; reasoning counts as output. */
export function usageCounts(tokens: unknown): UsageCounts {
  const { input, output, reasoning, cache } = recordOf(tokens);
  const { read, write } = recordOf(cache);
  return {
    input_tokens: numberOf(input),
    output_tokens: numberOf(output) + numberOf(reasoning),
    cache_read_input_tokens: numberOf(read),
    cache_creation_input_tokens: numberOf(write),
  };
}
