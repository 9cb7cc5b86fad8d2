/*
 * Checks that a factual question put to a character of the user's own becomes plain talk, while
 * outside such talk, or for another type of task, the contract's own type stands.
 */
import { expect, it } from "vitest";
import { resolveTurnIntelligence, type TurnQuestion } from "./turn-intelligence.ts";

/**
 * The contract is fixed per case and the history is empty, so the outcome hangs on the type and on
 * isInCharacter alone.
 */
const services = (taskType: string) =>
  ({
    sessionManager: { getConversationPage: () => ({ conversation: [] }) },
    context: { readSessionSummary: () => null },
    tasks: { buildTaskContract: () => ({ active: true, kind: taskType, taskType, categories: [] }) },
  }) as unknown as Parameters<typeof resolveTurnIntelligence>[0];

it.each([
  ["external_fact", true, ["general", "fast"]],
  ["external_fact", false, ["external_fact", "grounded"]],
  ["bug_investigation", true, ["bug_investigation", "grounded"]],
])("a question of the type %s, to a character of the user's own: %s", (type, isInCharacter, expected) => {
  const text = "Is the captain still alive today?";
  const question = { session: { id: "s" }, project: null, text, files: [], turnId: "t", isInCharacter };
  const { turnPolicy, isScene } = resolveTurnIntelligence(
    services(type),
    question as unknown as TurnQuestion,
  );
  // The first case swaps the contract for PLAIN_TALK, which gives "general" and "fast". The other
  // two keep theirs and stay "grounded".
  expect([turnPolicy.taskType, turnPolicy.rigor]).toEqual(expected);
  expect(isScene).toBe(turnPolicy.rigor === "fast");
});
