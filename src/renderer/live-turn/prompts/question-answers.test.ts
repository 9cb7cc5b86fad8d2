/*
 * Pairs questions with drafts by index and checks what `collectQuestionAnswers` makes of them. The
 * first table compares both the answers and the summary, the second only where words from outside
 * the card end up.
 */
import { expect, test } from "vitest";
import type { UserQuestion } from "../../../shared/records/index.ts";
import { collectQuestionAnswers } from "./question-answers.ts";

/**
 * The single option has an empty label, which `questionOptions` filters out, so the question
 * counts as one answered in free text.
 */
const open = (question: string, header = ""): UserQuestion => ({
  question,
  header,
  options: [{ label: "" }],
  multiSelect: false,
  allowCustom: true,
});
const choice = (question: string, multiSelect = false): UserQuestion => ({
  ...open(question),
  options: [{ label: "A" }, { label: "B" }],
  multiSelect,
});
const draft = (text: string, ...chosen: string[]) => ({ text, chosen });

// Answers are keyed by question text only while names are distinct. "How?" twice, or a header
// "Size" beside a question "Size", gives a list in question order instead. A draft of " " counts
// as blank and adds no line to the summary.
test.each([
  ["one choice", [choice("Which?")], [draft("", "A")], { "Which?": "A" }, "A"],
  ["several choices", [choice("Which?", true)], [draft("", "B", "A")], { "Which?": ["B", "A"] }, "B\nA"],
  [
    "a blank question does not get the answers of the others",
    [choice("One"), choice("Two"), open("Three"), open("Four")],
    [draft("", "A"), draft(""), draft("Words"), draft(" ")],
    { One: "A", Two: [], Three: "Words", Four: [] },
    "A\nWords",
  ],
  ["the same question twice", [open("How?"), open("How?")], [draft("So"), draft("")], ["So", []], "So"],
  [
    "a header like the next question",
    [open("Hue?", "Size"), open("Size")],
    [draft("Red"), draft("S")],
    ["Red", "S"],
    "Red\nS",
  ],
  ["a question without words", [open("")], [draft("Yes")], { answer: "Yes" }, "Yes"],
  ["one of several without words", [open(""), open("Why?")], [draft("Yes"), draft("")], ["Yes", []], "Yes"],
])("%s", (_name, questions, drafts, answers, summary) => {
  expect(collectQuestionAnswers(questions, drafts)).toEqual({ answers, summary });
});

// "W" fills only the blank answers. With none blank it joins the last, so "B" becomes ["B", "W"].
test.each([
  [
    "answer what the card leaves open",
    [choice("Hue?"), choice("Day?")],
    [draft("", "A"), draft("")],
    { "Hue?": "A", "Day?": "W" },
  ],
  [
    "join a card that is complete",
    [choice("Hue?"), choice("Day?")],
    [draft("", "A"), draft("", "B")],
    { "Hue?": "A", "Day?": ["B", "W"] },
  ],
  ["answer a card that is blank", [choice("Hue?", true)], [draft("")], { "Hue?": "W" }],
])("words from outside the card %s", (_name, questions, drafts, answers) => {
  expect(collectQuestionAnswers(questions, drafts, "W").answers).toEqual(answers);
});
