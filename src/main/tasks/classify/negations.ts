import type { NegativeConstraint } from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { REQUEST_WORDS } from "./words/index.ts";

/** "别" says "don't" only at the start of a clause, and not in the words that begin with it. */
const BIE = "(?:^|[\\s，。；;.!?！？你您也就先再都可但请万])别(?![人处名称类样致]|的(?:\\s|$))";
const NEGATION = new RegExp(
  `不要|无需|不需要|不用|禁止|不是|并非|切勿|${BIE}|\\b(?:do not|don['’]?t|never|no need to|not)\\b`,
  "i",
);
const SENTENCE_END = /[。；;！？!?\n]+|\.(?=\s|$)/;

const NO_SCHEDULE: NegativeConstraint = {
  intent: "scheduled_task_creation",
  rule: "Do not create, modify, or route this request as a scheduled task.",
  evidence: "explicit scheduled-task negation in user request",
};

/** Whether a request says that nothing is to be scheduled. */
export const hasScheduledTaskNegation = (text: string): boolean =>
  REQUEST_WORDS.scheduleNegation.occursIn(text);

/** Whole sentences: where what is forbidden ends within one, only a reader can tell. */
const sentencesThatForbid = (text: string): string[] =>
  distinct(text.split(SENTENCE_END).map((sentence) => sentence.trim())).filter((sentence) =>
    NEGATION.test(sentence),
  );

/** What the user forbade, as rules for the engine. */
export function extractNegativeConstraints(text: string): NegativeConstraint[] {
  const preserved = sentencesThatForbid(text).map(
    (sentence): NegativeConstraint => ({
      intent: "user_negative_constraint",
      rule: `The user said: ${sentence}`,
      evidence: sentence,
    }),
  );
  return hasScheduledTaskNegation(text) ? [NO_SCHEDULE, ...preserved] : preserved;
}
