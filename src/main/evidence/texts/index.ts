import { answerLanguage } from "../../engine-text/index.ts";
import ar from "./ar.json" with { type: "json" };
import en from "./en.json" with { type: "json" };
import zh from "./zh.json" with { type: "json" };

/* These become part of the stored answer, so they follow the language of the message and not that of the window. */

export type AnswerTexts = typeof en;

export const textsFor = (userText: string): AnswerTexts => ({ ar, en, zh })[answerLanguage(userText)];
