import { significantNumbers } from "../claims/numbers.ts";
import { findLinks } from "../claims/source-urls.ts";
import { isQuestion, sentencesOf } from "../text-forms.ts";
import { SAYS } from "./words/index.ts";

const MAX_QUESTION_CHARS = 600;

/** Whether an answer only asks what the user means. "Anything else?" behind a statement is no such question. */
export function isQuestionBack(answer: string): boolean {
  if (answer.length > MAX_QUESTION_CHARS || findLinks(answer).length > 0) return false;
  const asks = (sentence: string, index: number) =>
    isQuestion(sentence) && (index === 0 || !SAYS.offer.occursIn(sentence));
  const statements = sentencesOf(answer).filter((sentence, index) => !asks(sentence, index));
  const stated = statements.join("");
  return (
    stated.length * 2 < answer.length &&
    !SAYS.assertion.occursIn(stated) &&
    significantNumbers(stated).length === 0
  );
}
