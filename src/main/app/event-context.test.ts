/*
 * Checks how the stamp of an event is put together from the facts of the turn and, separately,
 * from its task.
 */
import { expect, test } from "vitest";
import { type EventContextSources, readEventContext } from "./event-context.ts";

const sessions = {
  findById: () => ({ projectId: "p" }),
  turns: { resolveTurnOwnerScope: () => ({ ownerScope: "now" }) },
} as unknown as EventContextSources["sessions"];

/**
 * The state without a task, over which each case lays its own fields. A case thus names only what
 * it changes.
 */
const noTask = { taskRun: null, taskCore: null, taskAdmission: null };

// In the last case both facts of the turn are null: the owner then comes from the sessions and the
// attempt from the task's resume state.
test.each([
  [undefined, {}, { ownerScope: "now", projectId: "p" }],
  [
    { ownerScope: "then", dispatchAttemptId: "" },
    { taskCore: { taskId: "task" } },
    { ownerScope: "then", projectId: "p", taskId: "task" },
  ],
  [
    { ownerScope: null, dispatchAttemptId: null },
    { taskRun: { id: "run", resumeState: { leadAttemptId: "lead" } } },
    { ownerScope: "now", projectId: "p", taskId: "run", attemptId: "lead" },
  ],
])("the events of a turn %j with the task %j carry %j", (turn, task, context) => {
  const tasks = { taskOfTurn: () => ({ ...noTask, ...task }) } as unknown as EventContextSources["tasks"];
  expect(readEventContext({ sessions, tasks, factsOfTurn: () => turn }, "s")).toEqual(context);
});
