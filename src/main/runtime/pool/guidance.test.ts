/*
 * Checks which sections appendModelRecipeHints adds to a guide for given findings and grade, and
 * that it otherwise hands back the very text it was given.
 */
import { expect, test } from "vitest";
import { appendModelRecipeHints } from "./guidance.ts";

const hints = (recipes: unknown, grade = "", guide = "Guide") =>
  appendModelRecipeHints(guide, { TOVIX_MODEL_RECIPES: JSON.stringify(recipes) }, grade);

test("a model is told what its probe has shown, in lines that fit its output", () => {
  expect(hints({ toolCallHint: true })).toContain("## Tool Protocol (model recipe)\n\n- To use a tool");
  // 8192 / 15 is 546.13, rounded down. It is also the highest ceiling that still gets this line.
  expect(hints({ outputTokenCeiling: 8192 })).toContain("about 8192 tokens (~546 lines");
  // 600 / 15 would be 40 lines, so the minimum of 60 takes over.
  expect(hints({ outputTokenCeiling: 600 })).toContain("(~60 lines");
  expect(hints({}, "lite")).toMatch(/^Guide\n\n## Execution Protocol \(lite support\)\n\n- Work one/);
});

// The loose spaces in the guides matter: a trimmed copy would fail the comparison.
test.each([
  ["nothing was found out", " Guide \n", {}],
  ["the finding is no finding", " Guide \n", { toolCallHint: "true", outputTokenCeiling: 9000 }],
  ["the guide says it already", "## Tool Protocol (model recipe)\n\nMine.\n", { toolCallHint: true }],
  ["there is no guide", " ", { toolCallHint: true }],
])("a guide stays as it is when %s", (_case, guide, recipes) => {
  expect(hints(recipes, "", guide)).toBe(guide);
});

test("unreadable findings cost a weak model nothing of its support", () => {
  const env = { TOVIX_MODEL_RECIPES: "{oops" };
  expect(appendModelRecipeHints(" Guide", env, "")).toBe(" Guide");
  expect(appendModelRecipeHints(" Guide", env, "lite")).toContain("lite support");
});
