/*
 * Pins the token estimate and the context budget to exact numbers, so a changed ratio, share or
 * threshold shows up here. The rows cover the defaults as well as the bounds.
 */
import { expect, it } from "vitest";
import { resolveContextBudget } from "./context-budget.ts";
import { estimateTokensForText } from "./token-estimate.ts";

const IDEOGRAPHS = "字".repeat(100);

// "hello, world!" has 10 letters and 2 marks: 12 / 3.8 + 2 × 0.2 ≈ 3.56, rounded up to 4. Blank
// text still costs 1.
it.each([
  ["", "", 0],
  [" \u3000", "", 1],
  ["hello world", "", 3],
  ["hello, world!", "", 4],
  ["😀😀", "", 2],
  ["你好，世界", "", 5],
  [IDEOGRAPHS, "qwen3-max", 91],
  [IDEOGRAPHS, "qwen-max", 96],
  [IDEOGRAPHS, "gpt-4o", 87],
])("estimates %.12s for the model '%s' at %d tokens", (text, model, tokens) => {
  expect(estimateTokensForText(text, { model }).tokens).toBe(tokens);
});

it.each([
  [{}, 9600, 79_488],
  [{ tokenSource: "runtime_usage" }, 9600, 97_152],
  [{ contextWindowTokens: 32_768 }, 4096, 20_643],
  [{ contextWindowTokens: 8192 }, 2048, 4423],
  [{ contextWindowTokens: 1_000_000 }, 32_768, 696_407],
  [{ maxOutputTokens: 64_000, tokenPressureThreshold: 0.3 }, 9600, 55_200],
  [{ contextWindowTokens: null, maxOutputTokens: 8192 }, 8192, 80_501],
])(
  "%j keeps %d tokens for the answer and compacts at %d",
  (question, outputReserveTokens, compactionTriggerTokens) => {
    expect(resolveContextBudget(question)).toMatchObject({ outputReserveTokens, compactionTriggerTokens });
  },
);
