/*
 * Counts real rounds of the event loop and checks in which of them `LoopRounds` begins its works.
 * Only the clock is faked, so a round lasts as long as a test says, while immediates keep their
 * true order. A test sets `longRounds` before it asks for a round.
 */
import { setImmediate as nextRound } from "node:timers/promises";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { LoopRounds } from "./loop-rounds.ts";

let rounds: LoopRounds;
let round: number;
/** So many rounds have much to read. */
let longRounds: number;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["performance"] });
  rounds = new LoopRounds();
  round = 0;
  longRounds = 0;
  // Asked for before the immediates of `rounds`, so a round is counted before work can begin in
  // it. The 20 ms exceed the limit of 8 and look like slow reading.
  let ticker = setImmediate(function count() {
    round += 1;
    if (round <= longRounds) vi.advanceTimersByTime(20);
    ticker = setImmediate(count);
  });
  onTestFinished(() => {
    clearImmediate(ticker);
    vi.useRealTimers();
  });
});

it("gives each work a round of its own, in order, and the next one also after a failure", async () => {
  const begun: [string, number][] = [];
  const work = (name: string) => async () => {
    begun.push([name, round]);
    if (name === "b") throw new Error(name);
    return name;
  };
  const results = Promise.allSettled(["a", "b", "c"].map((name) => rounds.run(work(name))));
  expect(begun).toEqual([]);
  expect(await results).toMatchObject([{ value: "a" }, { status: "rejected" }, { value: "c" }]);
  expect(begun.map(([name]) => name).join("")).toBe("abc");
  expect(new Set(begun.map(([, at]) => at)).size).toBe(3);
  expect(await rounds.run(async () => "later")).toBe("later");
});

it("lets a work that gives way go on in the next round, ahead of those that wait", async () => {
  const steps: [string, number][] = [];
  const work = (name: string) => async () => {
    steps.push([`${name}1`, round]);
    await rounds.giveWay();
    steps.push([`${name}2`, round]);
  };
  await Promise.all(["a", "b"].map((name) => rounds.run(work(name))));
  expect(steps.map(([name]) => name)).toEqual(["a1", "a2", "b1", "b2"]);
  const [first, second, third, last] = steps.map(([, at]) => at);
  // `a` gives way because `b` waits, so `a2` comes one round later. Nobody waits behind `b` and
  // the clock stands still, so `b2` follows in the same round.
  expect([second, third, last]).toEqual([Number(first) + 1, Number(first) + 2, Number(first) + 2]);
});

it("gives work that went on by itself after a wait a round again", async () => {
  await rounds.run(() => nextRound());
  await nextRound();
  const before = round;
  await rounds.giveWay();
  expect(round).toBeGreaterThan(before);
});

it.each([
  { long: 0, begins: 1 },
  { long: 2, begins: 3 },
  { long: 100, begins: 4 },
])("puts work off while rounds have much to read, but not for ever: $long", async ({ long, begins }) => {
  // With 2, rounds 1 and 2 are put off and work begins in 3; with 100, three are put off and the
  // fourth is taken regardless.
  longRounds = long;
  await rounds.run(async () => expect(round).toBe(begins));
});
