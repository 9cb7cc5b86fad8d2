import { expect, test } from "vitest";
import { wordsOfMail } from "./mail-words.ts";

const LETTER = "Sehr geehrte Frau Rohde, die Frist zur Stellungnahme endet am 8. Januar 2027.";

test.each([
  ["a stub", "Diese Nachricht kann nur in einem HTML-fähigen Programm angezeigt werden.", LETTER],
  ["a text that lacks the last sentence", LETTER.slice(0, 40), LETTER],
  ["nothing", undefined, LETTER],
  ["the same with other line ends and addresses", `> ${LETTER.replace(" die", "\n> die")}`, null],
  ["more than a picture", LETTER, null, "[https://bank.test/logo.png]"],
])(
  "where the text part of a mail is %s, its reader's words are taken",
  async (_, text, expected, shown = LETTER) => {
    expect(await wordsOfMail(text, "<p>", async () => shown)).toBe(expected ?? text);
  },
);
