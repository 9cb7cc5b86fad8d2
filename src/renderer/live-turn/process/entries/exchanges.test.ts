/*
 * Checks that questions and answers are recovered from the one sentence in which they are
 * reported, with null for what nobody answered.
 */
import { expect, test } from "vitest";
import { NOBODY_ANSWERS_NOW } from "../../../../shared/conversation/index.ts";
import { exchangesOf } from "./exchanges.ts";

/**
 * The `". ` after the last pair matters, since it marks where the last answer ends.
 */
const report = (pairs: string) =>
  `User has answered your questions: ${pairs}. You can now continue with the user's answers in mind.`;

// In the second row the answer contains `". ` itself, so it comes out whole only if the last such
// mark in the report is taken.
test.each<[string, string[], unknown, (string | null)[]]>([
  ["one", ["Which colour?"], report('"Which colour?"="Green"'), ["Green"]],
  ["quotation marks", ["Title?"], report('"Title?"="The "big". One", or so"'), ['The "big". One", or so']],
  ["several, one left open", ["A?", "B?"], report('"A?"="x, y", "B?"="Unanswered"'), ["x, y", null]],
  ["in a scheduled run", ["A?"], report(`"A?"="${NOBODY_ANSWERS_NOW}"`), [null]],
  ["stopped", ["A?"], "Tool execution aborted", [null]],
  [
    "never shown",
    [],
    'The question tool was called with invalid arguments: SchemaError(Missing key\n  at ["description"]).',
    [],
  ],
])("what was asked and answered: %s", (_name, questions, content, answers) => {
  const input = { questions: questions.map((question) => ({ question })) };
  const found = exchangesOf({ input, result: { content } });
  expect(found).toEqual(questions.map((question, index) => ({ question, answer: answers[index] })));
});
