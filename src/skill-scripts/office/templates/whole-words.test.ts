/*
 * Writes each change into the old text as -[old]+[new] and compares the whole line, so a change
 * that cuts a word shows at once.
 */
import { expect, test } from "vitest";
import { plainChanges } from "./differences.ts";
import { withWholeWords } from "./whole-words.ts";

test.each([
  ["馆长办公会", "馆务会", "-[馆长办公会]+[馆务会]"],
  ["馆长办公|会", "馆务会", "-[馆长办公]+[馆务]会"],
  [
    "本合同自双方签字之日起生效，一式两份",
    "本合同自双方签章之日起生效，一式四份",
    "本合同自双方-[签字]+[签章]之日起生效，一式-[两份]+[四份]",
  ],
  ["甲方支付", "甲方应支付", "甲方-[]+[应]支付"],
])("tracked changes part no word of %s, but where the file does", (given, after, shown) => {
  // The "|" marks where the file itself parts a word; without one the border is -1, which is no
  // place in the text.
  const [before, border] = [given.replace("|", ""), given.indexOf("|")];
  const changes = withWholeWords(before, after, plainChanges([before], after), (place) => place === border);
  let [text, end] = ["", 0];
  for (const { at, removed, added } of changes) {
    text += `${before.slice(end, at)}-[${removed}]+[${added}]`;
    end = at + removed.length;
  }
  expect(text + before.slice(end)).toBe(shown);
});
