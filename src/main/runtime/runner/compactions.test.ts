/*
 * Plays whole turns through the runner fixture, with a scripted engine that compacts its session
 * twice. Two steps between the compactions let the turn go on to its answer; a single one ends it
 * with the code CONTEXT_LIMIT.
 */
import { expect, it } from "vitest";
import { makeRunner } from "./runner-fixture.ts";

it.each([
  ["goes on when the model got further between two compactions", 2, "Done."],
  ["ends when each step is lost to the next compaction", 1, "too large"],
])("a turn %s", async (_case, steps, end) => {
  const { begin, nextEnd, notifyRunnerError } = makeRunner();
  const view = await begin("What does the file say?");
  const step = () => view.message("assistant", [{ type: "step-finish", reason: "tool-calls", tokens: {} }]);
  const compact = () => {
    view.message("assistant", [{ type: "step-finish", reason: "stop", tokens: {} }]);
    view.engineSays("session.compacted", {});
  };
  step();
  compact();
  for (let number = 0; number < steps; number += 1) step();
  compact();
  view.answer("Done.");
  expect(JSON.stringify(await nextEnd())).toContain(end);
  // Without a notification there are no facts at all, which reads as undefined too.
  const [facts] = notifyRunnerError.mock.calls.map((call) => call[3]);
  expect(facts?.code).toBe(steps > 1 ? undefined : "CONTEXT_LIMIT");
});
