/*
 * Checks what an event is stamped with in three states of a turn: none yet, one with its own
 * owner, and one with a running task.
 */
import { expect, test } from "vitest";
import type { TurnState } from "../../turn/index.ts";
import { type EventContextSources, readEventContext } from "./event-context.ts";

const sessions = {
  findById: () => ({ projectId: "p" }),
  turns: { resolveTurnOwnerScope: () => ({ ownerScope: "now" }) },
} as unknown as EventContextSources["sessions"];

// The second case has an empty attempt id, which must vanish from the result. The third falls back
// to the lead attempt in the task's resume state.
test.each([
  [undefined, { ownerScope: "now", projectId: "p" }],
  [
    { admittedTurnInput: { ownerScope: "then" }, contextSnapshot: { taskId: "task" }, dispatchAttemptId: "" },
    { ownerScope: "then", projectId: "p", taskId: "task" },
  ],
  [
    { taskRun: { id: "run", resumeState: { leadAttemptId: "lead" } } },
    { ownerScope: "now", projectId: "p", taskId: "run", attemptId: "lead" },
  ],
])("the events of a turn %j carry %j", (state, context) => {
  expect(readEventContext({ sessions, getState: () => state as TurnState | undefined }, "s")).toEqual(
    context,
  );
});
