import type { MacroLimits } from "../limits/index.ts";
import { isWellFormedUtf16 } from "../plain-data/index.ts";
import { resolveMacroLimits, startClock } from "./limits.ts";
import type { MacroCode } from "./warnings.ts";

export interface MacroToken {
  readonly type: "text" | "open" | "close" | "separator";
  /** As written. */
  readonly raw: string;
  /** With escapes decoded. */
  readonly value: string;
}

const PAIRS = new Map<string, MacroToken["type"]>([
  ["{{", "open"],
  ["}}", "close"],
  ["::", "separator"],
]);
/** An escaped backslash, or a pair with or without its escape. All else is ordinary text. */
const MARKS = /\\\\|\\?(?:\{\{|\}\}|::)/g;

/** An escaped "{{" makes everything literal up to the "}}" that balances it. */
export function lexMacroTokens(text: string): MacroToken[] {
  const tokens: MacroToken[] = [];
  let runStart = 0;
  let decoded = "";
  let position = 0;
  let escapedDepth = 0;

  function endRun(end: number): void {
    if (end > runStart) tokens.push({ type: "text", raw: text.slice(runStart, end), value: decoded });
    decoded = "";
  }

  for (const { 0: mark, index } of text.matchAll(MARKS)) {
    decoded += text.slice(position, index);
    position = index + mark.length;
    const type = PAIRS.get(mark);
    if (type && escapedDepth === 0) {
      endRun(index);
      tokens.push({ type, raw: mark, value: mark });
      runStart = position;
      continue;
    }
    const literal = type ? mark : mark.slice(1);
    decoded += literal;
    if (literal === "{{") escapedDepth += 1;
    else if (literal === "}}" && escapedDepth > 0) escapedDepth -= 1;
  }
  decoded += text.slice(position);
  endRun(text.length);
  return tokens;
}

/** The tokens of a text within the limits; otherwise a range error whose message and `code` name the limit. */
export function lexMacros(text: unknown, overrides?: Partial<MacroLimits>): MacroToken[] {
  const refusal = (code: MacroCode) => Object.assign(new RangeError(code), { code });
  const { limits, ok } = resolveMacroLimits(overrides);
  if (!ok) throw refusal("MACRO_LIMITS_INVALID");
  if (typeof text !== "string") throw refusal("MACRO_INPUT_INVALID");
  if (text.length > limits.maxInputBytes) throw refusal("MACRO_LIMIT_INPUT");
  if (limits.maxElapsedMs === 0) throw refusal("MACRO_LIMIT_ELAPSED");
  const isLate = startClock(limits);
  if (!isWellFormedUtf16(text)) throw refusal("MACRO_INPUT_UNICODE_INVALID");
  if (Buffer.byteLength(text) > limits.maxInputBytes) throw refusal("MACRO_LIMIT_INPUT");
  if (isLate()) throw refusal("MACRO_LIMIT_ELAPSED");
  const tokens = lexMacroTokens(text);
  if (tokens.length > limits.maxTokens) throw refusal("MACRO_LIMIT_TOKENS");
  if (isLate()) throw refusal("MACRO_LIMIT_ELAPSED");
  return tokens;
}
