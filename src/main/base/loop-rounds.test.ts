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
