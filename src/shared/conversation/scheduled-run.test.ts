import { expect, test } from "vitest";
import { saysMore } from "./index.ts";

test.each([
  ["Ring Woods Coaches", "ring Woods Coaches.", false],
  ["给学校打电话", "给学校打电话。", false],
  ["Ring Woods Coaches", "Ring Woods Coaches: 0116 496 0142", true],
])("a task's text is shown beside its title only when it says more: %s / %s", (title, prompt, expected) => {
  expect(saysMore({ title, prompt })).toBe(expected);
});
