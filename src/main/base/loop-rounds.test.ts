import { expect, it } from "vitest";
import { LoopRounds } from "./loop-rounds.ts";

it("runs the first work at once and each further one in a round of its own, also after a failure", async () => {
  const rounds = new LoopRounds();
  const steps: string[] = [];
  const work = (name: string) => async () => {
    steps.push(name);
    setImmediate(() => steps.push("round"));
    if (name === "b") throw new Error(name);
    return name;
  };
  const results = Promise.allSettled(["a", "b", "c", "d"].map((name) => rounds.run(work(name))));
  expect(steps).toEqual(["a"]);
  expect(await results).toMatchObject([
    { value: "a" },
    { status: "rejected" },
    { value: "c" },
    { value: "d" },
  ]);
  // The mark of a work that waited is queued behind the start of the next round, so it shows after the next work.
  expect(steps).toEqual(["a", "round", "b", "c", "round", "d"]);
});

it("lets a work that gives way go on in the next round, ahead of those that wait", async () => {
  const rounds = new LoopRounds();
  const steps: string[] = [];
  const work = (name: string) => async () => {
    await Promise.resolve();
    steps.push(`${name}1`);
    setImmediate(() => steps.push("round"));
    await rounds.giveWay();
    steps.push(`${name}2`);
  };
  await Promise.all(["a", "b"].map((name) => rounds.run(work(name))));
  expect(steps.slice(0, 4)).toEqual(["a1", "round", "a2", "b1"]);
});
