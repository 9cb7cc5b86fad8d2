/*
 * Adds up token counts field by field; a missing count adds 0, and an empty list gives zero in all
 * four fields.
 */
import type { TokenUsage } from "../records/index.ts";

export function sumUsage(usages: readonly TokenUsage[]): TokenUsage {
  const sum = (field: keyof TokenUsage) => usages.reduce((total, usage) => total + (usage[field] ?? 0), 0);
  return {
    input_tokens: sum("input_tokens"),
    output_tokens: sum("output_tokens"),
    cache_read_input_tokens: sum("cache_read_input_tokens"),
    cache_creation_input_tokens: sum("cache_creation_input_tokens"),
  };
}
