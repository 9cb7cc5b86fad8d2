import type { QuestionAnswers } from "../../../shared/channels/index.ts";
import type { UserQuestion } from "../../../shared/records/index.ts";
import { recordsOf, textOf } from "../../../shared/values/index.ts";
import type { QuestionDraft } from "./question-drafts.ts";

export interface QuestionOption {
  label: string;
  description: string;
}

/** The choices of a question. Without any it is answered in the user's own words. */
export const questionOptions = ({ options }: { readonly options?: unknown }): QuestionOption[] =>
  recordsOf(options)
    .map(({ label, description }) => ({ label: textOf(label), description: textOf(description) }))
    .filter(({ label }) => label !== "");

/** One question with one choice needs no button to send it. */
export const answersAtOnce = (questions: readonly UserQuestion[]): boolean =>
  questions.length === 1 && questions.every((each) => !each.multiSelect && questionOptions(each).length > 0);

/** What is chosen after a press on an option. */
export function chooseOption(chosen: readonly string[], label: string, multiSelect: boolean): string[] {
  if (!multiSelect) return [label];
  return chosen.includes(label) ? chosen.filter((other) => other !== label) : [...chosen, label];
}

/**
 * The answers as they are sent. A question left blank gets an empty list: the summary stands in for every question
 * that has no answer of its own. Words from outside the card answer what it leaves blank, else they join its last answer.
 */
export function collectQuestionAnswers(
  questions: readonly UserQuestion[],
  drafts: readonly QuestionDraft[],
  words = "",
): { answers: QuestionAnswers; summary: string } {
  const onCard = questions.map((question, index) => {
    const { chosen = [], text = "" } = drafts[index] ?? {};
    if (questionOptions(question).length === 0) return text.trim() ? text : [];
    return question.multiSelect ? chosen : (chosen[0] ?? []);
  });
  const isComplete = onCard.every((answer) => answer.length > 0);
  const takesWords = (index: number) =>
    words !== "" && (isComplete ? index === onCard.length - 1 : onCard[index]?.length === 0);
  const list = onCard.map((answer, index) => {
    if (!takesWords(index)) return answer;
    return isComplete ? [answer, words].flat() : words;
  });
  const byName = questions.map(({ question }, index) => [question || "answer", list[index] ?? []] as const);
  return {
    answers: haveOwnNames(questions) ? Object.fromEntries(byName) : list,
    summary: list.flat().join("\n"),
  };
}

/** False when an answer sent under a question's name could be taken for that of another. */
function haveOwnNames(questions: readonly UserQuestion[]): boolean {
  if (questions.length > 1 && questions.some(({ question }) => !question)) return false;
  const names = questions.flatMap(({ header, question }) => [...new Set([header, question])]).filter(Boolean);
  return new Set(names).size === names.length;
}
