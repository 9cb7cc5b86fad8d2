export type AnswerLanguage = "zh" | "ar" | "en";

/** The language of what the application adds to an answer, by the script of the user's message. */
export function answerLanguage(userText: string): AnswerLanguage {
  if (/\p{Script=Han}/u.test(userText)) return "zh";
  return /\p{Script=Arabic}/u.test(userText) ? "ar" : "en";
}
