import { distinct, firstUnits } from "../../../shared/values/index.ts";
import TEXTS from "./prompt-texts.json" with { type: "json" };

const MAX_QUESTION_CHARS = 600;
const MAX_ANSWER_CHARS = 6000;
const MAX_SENTENCE_CHARS = 600;

export interface JudgeClaim {
  /** The names, numbers and quotations of the sentence that were found in no source. */
  readonly details: readonly string[];
  /** The sentence, list item or row of the answer that asserts it. */
  readonly sentence: string;
  /** The passages of the sources that are nearest to it. */
  readonly windows: readonly string[];
}

export interface JudgeQuestion {
  readonly userText: string;
  /** In whose light a row of a table or an "it" is read. */
  readonly answer: string;
  readonly claims: readonly JudgeClaim[];
}

export function buildSemanticJudgePrompt({ userText, answer, claims }: JudgeQuestion): string {
  // Claims of one page share their passages.
  const excerpts = distinct(claims.flatMap(({ windows }) => windows));
  return [
    TEXTS.role,
    TEXTS.rules.join("\n"),
    `user question: ${firstUnits(userText, MAX_QUESTION_CHARS)}`,
    `whole answer, for context only:\n${firstUnits(answer, MAX_ANSWER_CHARS)}`,
    ...excerpts.map((excerpt, index) => `[excerpt ${index + 1}] ${excerpt}`),
    ...claims.map((claim, index) => claimSection(claim, index, excerpts)),
    TEXTS.reply,
  ].join("\n\n");
}

function claimSection(
  { details, sentence, windows }: JudgeClaim,
  index: number,
  excerpts: readonly string[],
): string {
  return [
    `[claim ${index + 1}] answer sentence: ${firstUnits(sentence, MAX_SENTENCE_CHARS)}`,
    ...(details.length > 0 ? [`not found word for word: ${details.join("; ")}`] : []),
    `nearest excerpts: ${windows.map((excerpt) => excerpts.indexOf(excerpt) + 1).join(", ")}`,
  ].join("\n");
}
