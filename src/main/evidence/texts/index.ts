import { answerLanguage } from "../../engine-text/index.ts";
import ar from "./ar.json" with { type: "json" };
import en from "./en.json" with { type: "json" };
import zh from "./zh.json" with { type: "json" };

/* These become part of the stored answer, so they follow the language of the message and not that of the window. */

export type AnswerTexts = typeof en;

/** A message may be nothing but an attachment: then the answer tells the language. */
export const textsFor = (userText: string, answer: string): AnswerTexts =>
  ({ ar, en, zh })[answerLanguage(userText.trim() || answer)];
