/*
 * Checks the automaton against a brute-force search over 100 rounds of generated words. The
 * generator has a fixed seed, so a failing round fails again on the next run.
 */
import { expect, it } from "vitest";
import { createCounterPrng } from "../random/index.ts";
import { buildAutomaton, scanAutomaton } from "./automaton.ts";
import { codePointsOf } from "./matching.ts";

it("reports what a plain search finds, in the same order, with one state for each prefix", () => {
  const prng = createCounterPrng("automaton", 0);
  // The lone surrogate is the first half of the emoji, and U+E000 lies just past the surrogates.
  // No two letters join into a pair, so each stays one code point and array positions equal scan
  // positions.
  const letters = ["a", "b", "😀", "\ud83d", "\ue000"];
  const word = (length: number) =>
    Array.from({ length }, () => letters[prng.nextUInt32() % letters.length] ?? "");
  for (let round = 0; round < 100; round += 1) {
    const patterns = Array.from({ length: round }, () => word(1 + (prng.nextUInt32() % 5)));
    const text = word(60);
    // The sort is stable, so patterns of equal length stay in the order of their ids.
    const longestFirst = [...patterns.entries()].sort(([, left], [, right]) => right.length - left.length);
    const expected = text.flatMap((_, last) =>
      longestFirst
        .filter(([, pattern]) =>
          pattern.every((letter, place) => text[last + 1 - pattern.length + place] === letter),
        )
        .map(([id]) => [id, last + 1]),
    );
    const automaton = buildAutomaton(
      patterns.map((pattern) => pattern.join("")),
      1000,
    );
    const found: number[][] = [];
    scanAutomaton(automaton, codePointsOf(text.join("")), (id, end) => found.push([id, end]));
    expect(found).toEqual(expected);
    const prefixes = patterns.flatMap((pattern) =>
      pattern.map((_, last) => pattern.slice(0, last + 1).join("")),
    );
    // The one extra state is the root: "ab" and "ac" have the prefixes "a", "ab" and "ac", which
    // makes four states.
    expect(automaton.stateCount).toBe(new Set(prefixes).size + 1);
  }
});
