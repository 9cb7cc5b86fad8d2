import { expect, test } from "vitest";
import { buildTaskPrompt, readTaskPrompt, saysMore } from "./index.ts";

test.each([
  ["Ring Woods Coaches", "ring Woods Coaches.", false],
  ["给学校打电话", "给学校打电话。", false],
  ["Ring Woods Coaches", "Ring Woods Coaches: 0116 496 0142", true],
])("a task's text is shown beside its title only when it says more: %s / %s", (title, prompt, expected) => {
  expect(saysMore({ title, prompt })).toBe(expected);
});

test("the user's words are found in a run's message, also in one of an earlier version", () => {
  const request = { title: "Mail", prompt: "Sum up my mail" };
  const message = buildTaskPrompt(request);
  const former =
    'Only complete the "Task content" above. Do NOT create, modify, delete, or write any scheduled task configuration.';
  for (const text of [message, message.replace(/(?<=Execution boundary: ).*$/, former)])
    expect(readTaskPrompt(text)).toEqual(request);
});
