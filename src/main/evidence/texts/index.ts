import { answerLanguage } from "../../engine-text/index.ts";
import ar from "./ar.json" with { type: "json" };
import en from "./en.json" with { type: "json" };
import zh from "./zh.json" with { type: "json" };

/* These become part of the stored answer, so they follow the language of the message and not that of the window. */

export type AnswerTexts = typeof en;

/**
 * A message may be nothing but an attachment, or name something in other letters than it is written in: then the answer
 * tells the language.
 */
export function textsFor(userText: string, answer: string): AnswerTexts {
  if (isMostlyLatin(userText) && isMostlyLatin(answer)) return en;
  return { ar, en, zh }[answerLanguage(userText.trim() || answer)];
}

const isMostlyLatin = (text: string): boolean => {
  const countOf = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return countOf(/\p{Script=Latin}/gu) * 2 > countOf(/\p{L}/gu);
};
