/*
 * Pins two contracts: import overrides may lower a ceiling but not raise it, and the environment
 * may switch the feature off but not on. Refusals are compared by their fields, because a raised
 * limit must carry a code while a malformed override must not.
 */
import { afterEach, expect, test, vi } from "vitest";
import { refusalOf } from "../testing/refusal.ts";
import { characterWorldsPolicy, DEFAULT_IMPORT_LIMITS, resolveImportLimits } from "./index.ts";

// Without this the stubbed switch would leak into later tests.
afterEach(() => vi.unstubAllEnvs());

test("a caller may lower or restate an import limit, and never raise one", () => {
  expect(resolveImportLimits({ maxDepth: 0, version: 4 })).toEqual({ ...DEFAULT_IMPORT_LIMITS, maxDepth: 0 });
  expect(resolveImportLimits(DEFAULT_IMPORT_LIMITS)).toEqual(DEFAULT_IMPORT_LIMITS);
  expect(refusalOf(() => resolveImportLimits({ maxDepth: 65 }))).toMatchObject({
    code: "CARD_LIMIT_EXCEEDED",
    limit: "maxDepth",
    maximum: 64,
    actual: 65,
  });
});

// The `toString` row also holds a bad `maxDepth`, which shows that names are checked before
// values.
test.each<[object, string]>([
  [{ maxDepth: -1 }, "Invalid character card parser limit"],
  [{ maxDepth: 1.5 }, "Invalid character card parser limit"],
  [{ maxDepth: "8" }, "Invalid character card parser limit"],
  [{ maxDepth: -1, toString: 1 }, "Unknown character card parser limit"],
  [{ version: 3 }, "Character card limit version cannot be overridden"],
])("the override %j is the caller's mistake and has no code", (overrides, message) => {
  expect(refusalOf(() => resolveImportLimits(overrides))).toEqual({ message });
});

const ON = { enabled: true, compatibilityProfile: "tovix-character-compat-1" };
const off = (reason: string) => ({ enabled: false, reason });

// Only the exact text "0" switches off, so "false" does not, and only the boolean true switches
// on. An unknown profile falls back to the supported one.
test.each([
  ["0", { characterWorlds: { enabled: true } }, off("kill_switch")],
  ["1", undefined, off("remote_disabled")],
  ["", 7, off("remote_disabled")],
  ["", { characterWorlds: { enabled: "true" } }, off("remote_disabled")],
  ["false", { characterWorlds: { enabled: true } }, ON],
  ["", { characterWorlds: { enabled: true, compatibilityProfile: "unknown" } }, ON],
])("with the switch at %j, the configuration %j decides %j", (killSwitch, config, decision) => {
  vi.stubEnv("TOVIX_CHARACTER_WORLDS", killSwitch);
  expect(characterWorldsPolicy(config)).toEqual(decision);
});
