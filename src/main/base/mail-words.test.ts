/*
 * Checks which of the two parts `wordsOfMail` returns, or whether it joins them, by a table of
 * text part, words read from the HTML, and result; null stands for the text part unchanged.
 */
import { expect, test } from "vitest";
import { wordsOfMail } from "./mail-words.ts";

const LETTER = "Sehr geehrte Frau Rohde, die Frist zur Stellungnahme endet am 8. Januar 2027.";
const STUB = "Diese Nachricht kann nur in einem HTML-fähigen Programm angezeigt werden.";
const ADDRESS = "https://bank.test/confirm?t=1";
const CHINESE = "请在1月8日前登录https://court.test提交答辩状，逾期视为放弃。";

// Cut at 38 signs, the letter keeps 7 of its 13 words; the 6 that it lacks are more than a tenth,
// so the HTML's words win.
test.each([
  ["a stub", STUB, LETTER, `${STUB}\n\n${LETTER}`],
  ["a stub, and an address stands within Chinese", "不支持网页格式", CHINESE, `不支持网页格式\n\n${CHINESE}`],
  ["without the last words", LETTER.slice(0, 38), LETTER, LETTER],
  ["shorter, but has a button's address", `Frist: <${ADDRESS}>.`, LETTER, `${LETTER}\n${ADDRESS}`],
  ["nothing", undefined, LETTER, LETTER],
  ["the same with other line ends", LETTER.replace(" die", "\n> die"), LETTER, null],
  ["more than a picture", LETTER, "[https://bank.test/logo.png]", null],
  ["a letter to which a gateway added a note", LETTER, "No virus found.", `${LETTER}\n\nNo virus found.`],
])("loses no words of a mail whose text part is %s", async (_, text, shown, expected) => {
  expect(await wordsOfMail(text, "<p>", async () => shown)).toBe(expected ?? text);
});
