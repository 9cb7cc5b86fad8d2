import { answerLanguage } from "../../engine-text/index.ts";
import type { AnswerRequest } from "../finalizer/answer-request.ts";
import ar from "./ar.json" with { type: "json" };
import en from "./en.json" with { type: "json" };
import zh from "./zh.json" with { type: "json" };

export type AnswerTexts = typeof en;

const TEXTS = { ar, en, "zh-CN": zh };

/**
 * The notes stand below an answer for good, so they follow a message in Chinese or Arabic. For all others the window's
 * language is the one that the user is known to read. A message may be nothing but an attachment, or name something in
 * other letters than it is written in: then the answer tells the language.
 */
export function textsFor(request: Pick<AnswerRequest, "userText" | "assistant" | "locale">): AnswerTexts {
  const { userText, assistant: answer, locale = "en" } = request;
  const isOther = isMostlyLatin(userText) && isMostlyLatin(answer);
  const language = isOther ? "en" : answerLanguage(userText.trim() || answer);
  return language === "en" ? TEXTS[locale] : { ar, zh }[language];
}

const isMostlyLatin = (text: string): boolean => {
  const countOf = (letters: RegExp) => text.match(letters)?.length ?? 0;
  return countOf(/\p{Script=Latin}/gu) * 2 > countOf(/\p{L}/gu);
};
