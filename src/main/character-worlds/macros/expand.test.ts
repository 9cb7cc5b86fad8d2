/*
 * Runs whole expansions, apart from one direct call of the lexer, and compares the text together
 * with its warnings. The `expand` helper flattens a result to the text followed by one short
 * string per warning, so an expected list of one item also proves that nothing was reported.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { MacroLimits } from "../limits/index.ts";
import { expandSafeMacros, type MacroContext } from "./index.ts";
import { lexMacros } from "./lexer.ts";

/**
 * 23:30 UTC on 29 February is 08:30 on 1 March in Tokyo, so a zone that is ignored would show in
 * date, weekday and time.
 */
const TOKYO = { now: "2024-02-29T23:30:00.5Z", timeZone: "Asia/Tokyo", locale: "en-US" };

function expand(text: unknown, context: MacroContext = { user: "Ann" }, limits?: Partial<MacroLimits>) {
  const result = expandSafeMacros(text, context, limits);
  return [
    result.text,
    ...result.warnings.map((warning) => Object.values(warning).join(" ").replace("MACRO_", "")),
  ];
}

afterEach(() => vi.restoreAllMocks());

// One-sided dice and a single choice have one outcome, whatever the seed: `d1-5` is 1 - 5 = -4 and
// `03D1+2` is 3 + 2 = 5.
it.each([
  ["Hello {{ User }}{{char}} x::y", "Hello Ann x::y"],
  ["{{uppercase::{{trim:: ß{{user}} }}}}", "SSANN"],
  ["{{roll::d1-5}} {{roll::03D1+2}} {{pick:: }}", "-4 5  "],
  ["\\{{a {{user}} }} \\\\{{user}} \\x", "{{a {{user}} }} \\Ann \\x"],
  ["{{lowercase::A\\::B}}", "a::b"],
])("expands %s", (text, expected) => {
  expect(expand(text)).toEqual([expected]);
});

// The nesting row has nine levels against a limit of eight. The last row holds 100,000 characters
// of 3 bytes each: 300,000 bytes exceed the input limit of 262,144 but still fit the output limit
// of 524,288.
it.each<[string, string[], Partial<MacroLimits>?]>([
  ["{{exec::{{user}}}}{{constructor}}", ["BLOCKED exec", "UNKNOWN constructor"]],
  ["{{uppercase::{{foo}}}}", ["UNKNOWN foo"]],
  [`{{${"n".repeat(65)}}}`, ["UNKNOWN"]],
  ["{{user::x}}{{pick::a::}}{{roll}}", ["user", "pick", "roll"].map((name) => `ARGUMENT_INVALID ${name}`)],
  [
    "{{roll:: 2d6}}{{roll::0d6}}{{roll::101d6}}{{roll::2d6+}}{{roll::d0}}",
    Array(5).fill("DICE_INVALID roll"),
  ],
  ["{{date}}{{idle_duration}}", ["CONTEXT_INVALID date", "CONTEXT_INVALID"]],
  ["{{a{{user}}}} {{}} {{trim::{{user}}", Array(4).fill("MALFORMED")],
  [`${"{{trim::".repeat(9)}x${"}}".repeat(9)}`, ["LIMIT_NESTING"]],
  ["{{pick::a::b}}", ["LIMIT_ARGS pick"], { maxArgs: 1 }],
  ["{{trim::abc}}", ["LIMIT_ARG_BYTES trim"], { maxArgBytes: 2 }],
  ["abc{{user}}", ["LIMIT_OPERATIONS"], { maxOperations: 5 }],
  ["abc{{user}}", ["LIMIT_TOKENS"], { maxTokens: 3 }],
  ["{{pick::a}}", ["LIMIT_OPERATIONS", "LIMIT_OPERATIONS"], { maxOperations: 19 }],
  ["{{pick::a}}", ["PRNG_EXHAUSTED"], { maxRandomDrawsPerChoice: 0 }],
  ["界".repeat(100_000), ["LIMIT_INPUT"]],
])("leaves case %# as written and says why", (text, warnings, limits) => {
  expect(expand(text, undefined, limits)).toEqual([text, ...warnings]);
});

it("answers nothing for an input that it cannot take", () => {
  expect(expand(null)).toEqual(["", "INPUT_INVALID"]);
  expect(expand("a", {}, new Proxy({}, {}))).toEqual(["", "LIMITS_INVALID"]);
  // At 600,000 bytes the text exceeds the output limit too, so it cannot even be returned as
  // written.
  expect(expand("界".repeat(200_000))).toEqual(["", "LIMIT_INPUT"]);
  expect(expandSafeMacros("a".repeat(300_000)).stats).toMatchObject({
    failureCode: "MACRO_LIMIT_INPUT",
    inputCodeUnits: 300_000,
  });
  expect(expandSafeMacros("\ud800")).toMatchObject({ text: "", stats: { invalidUnicode: true } });
  expect(() => lexMacros("{{a}}", { maxTokens: 2 })).toThrow(
    expect.objectContaining({ code: "MACRO_LIMIT_TOKENS" }),
  );
});

it("never cuts a text when its values outgrow the output", () => {
  const context = { user: "u".repeat(12) };
  expect(expand("{{user}}{{user}}", context, { maxOutputBytes: 20 })).toEqual([
    `${context.user}{{user}}`,
    "LIMIT_OUTPUT",
  ]);
  // The value takes 12 of 20 bytes and the 10 that follow no longer fit, so the whole text comes
  // back as written.
  expect(expand("{{user}} and so on", context, { maxOutputBytes: 20 })).toEqual([
    "{{user}} and so on",
    "LIMIT_OUTPUT",
  ]);
  // The source `{{user}}` is 8 bytes and passes the first check; its 12-byte value breaks the
  // limit of 10.
  expect(expand("{{trim::{{user}}}}", context, { maxArgBytes: 10 })).toEqual([
    "{{trim::{{user}}}}",
    "LIMIT_ARG_BYTES trim",
  ]);
});

it("keeps what it has expanded when a budget runs out", () => {
  expect(expand("{{user}}".repeat(1001))).toEqual([`${"Ann".repeat(1000)}{{user}}`, "LIMIT_EXPANSIONS"]);
  // The clock moves by one at each reading, so the budget runs out at the same step on each run.
  // `{{foo}}` adds no warning because nodes after a halt are not looked up.
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => now++);
  expect(expand("{{user}}{{user}}{{foo}}", undefined, { maxElapsedMs: 5 })).toEqual([
    "Ann{{user}}{{foo}}",
    "LIMIT_ELAPSED",
  ]);
});

it("draws by seed and place, the same on every call", () => {
  const rolls = (seed: string) =>
    expandSafeMacros("{{roll::2d6}} ".repeat(500), { seed }).text.trim().split(" ");
  expect(rolls("a")).toEqual(rolls("a"));
  expect(rolls("a")).not.toEqual(rolls("b"));
  expect([...new Set(rolls("a").map(Number))].sort((a, b) => a - b)).toEqual([
    2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12,
  ]);
});

it("takes times from the context", () => {
  expect(expand("{{isodate}} {{isotime}} {{weekday}} {{date}} {{time}}", TOKYO)).toEqual([
    "2024-03-01 08:30:00 Friday 03/01/2024 08:30:00",
  ]);
  // Hours do not turn into days, so 90,061 seconds give 25h 1m 1s, and units of zero are left out
  // unless all are zero.
  const idle = [0, 61_000, 3_600_000, 90_061_000].flatMap((idleDuration) =>
    expand("{{idle_duration}}", { idleDuration }),
  );
  expect(idle).toEqual(["0s", "1m 1s", "1h", "25h 1m 1s"]);
});

it.each<object>([
  { ...TOKYO, now: "2023-02-29T00:00:00Z" },
  { ...TOKYO, locale: "en-US-u-ca-buddhist" },
  { ...TOKYO, locale: "en-QQ" },
  { ...TOKYO, timeZone: "Nowhere" },
  { now: 0 },
  { other: "" },
  { seed: "s".repeat(4097) },
  Object.defineProperty({}, "user", { enumerable: true, get: () => "Ann" }),
])("expands no macro under the invalid context %#", (context) => {
  // The escape is still resolved, and `foo` is reported by name because the handler lookup comes
  // before the context check.
  expect(expand("\\::{{user}}{{foo}}", context)).toEqual([
    "::{{user}}{{foo}}",
    "CONTEXT_INVALID",
    "UNKNOWN foo",
  ]);
});

it("bounds the warnings without hiding a category", () => {
  // Six warnings arise: three unknown, one blocked and two malformed. With four places, the first
  // of each kind takes three and the fourth counts the remaining three.
  const text = "{{a}}{{b}}{{c}}{{js}}}}}}";
  const listed = (maxWarnings: number) => expandSafeMacros(text, {}, { maxWarnings }).warnings;
  const firsts = [
    { code: "MACRO_UNKNOWN", name: "a" },
    { code: "MACRO_BLOCKED", name: "js" },
    { code: "MACRO_MALFORMED" },
  ];
  expect(listed(0)).toEqual([]);
  expect(listed(1)).toEqual(firsts.slice(2));
  expect(listed(3)).toEqual(firsts);
  expect(listed(4)).toEqual([
    ...firsts,
    { code: "MACRO_WARNINGS_TRUNCATED", counts: { blocked: 0, error: 1, unknown: 2 } },
  ]);
});
