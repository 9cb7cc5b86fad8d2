/*
 * Runs Transcript against a stub field, checking where it puts a blank between utterances and how
 * it carries on after the user edits an unfinished one.
 */
import { expect, test } from "vitest";
import { Transcript } from "./transcript.ts";

/** As much of a text field as a transcript uses. */
const fieldWith = (value: string) =>
  ({ value, scrollTop: 0, scrollHeight: 0, dispatchEvent: () => true }) as unknown as HTMLTextAreaElement;

test.each([
  [
    "Please write:",
    ["Dear Anna, thank you.", "We meet on Monday."],
    "Please write: Dear Anna, thank you. We meet on Monday.",
  ],
  ["", ["Hello", ", Anna", " and Ben"], "Hello, Anna and Ben"],
  ["See (", ["page two", ")"], "See (page two)"],
  ["请写：", ["亲爱的安娜，谢谢。", "周一见。", "Excel 表格"], "请写：亲爱的安娜，谢谢。周一见。Excel 表格"],
  ["اكتب:", ["شكرا لك.", "نلتقي غدا، إن شاء الله"], "اكتب: شكرا لك. نلتقي غدا، إن شاء الله"],
])("what is dictated behind “%s” is parted as its script parts words", (written, utterances, result) => {
  const field = fieldWith(written);
  const transcript = new Transcript(field);
  for (const utterance of utterances) {
    // The interim must leave no trace: “Hel” is replaced by “Hello”, since commit builds on the
    // settled text and not on what the field shows.
    transcript.showInterim(utterance.slice(0, 3));
    transcript.commit(utterance);
  }
  expect(field.value).toBe(result);
});

test("a word that is typed into while it is still spoken is not parted", () => {
  const field = fieldWith("");
  const transcript = new Transcript(field);
  transcript.showInterim("Good morn");
  // Differs from what the transcript last wrote, so commit settles this text, counts “Good morn”
  // as taken and adds only “ing”, without a blank.
  field.value = "A: Good morn";
  transcript.commit("Good morning");
  expect(field.value).toBe("A: Good morning");
});
