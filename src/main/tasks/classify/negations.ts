import type { NegativeConstraint } from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { REQUEST_WORDS } from "./words/index.ts";

const MARKS = "，。；;.!?！？";
const TAIL = `\\s*[^${MARKS}\\n]{0,80}`;
/** "别" says "don't" only at the start of a clause, and not in the words that begin with it. */
const BIE = `(?:^|[\\s${MARKS}你您也就先再都可但])别(?![人处名称类样致]|的(?:\\s|$))`;

const NEGATIVE_PHRASES = [
  "不要|无需|不需要|不用|禁止|不是|并非|切勿",
  `请别|千万别|${BIE}`,
  "\\b(?:do not|don['’]?t|never|no need to|not)\\b",
].map((opening) => new RegExp(`(?:${opening})${TAIL}`, "gim"));
const LEADING_MARKS = new RegExp(`^[\\s${MARKS}]+`);

const NO_SCHEDULE: NegativeConstraint = {
  intent: "scheduled_task_creation",
  rule: "Do not create, modify, or route this request as a scheduled task.",
  evidence: "explicit scheduled-task negation in user request",
};

/** Whether a request says that nothing is to be scheduled. */
export const hasScheduledTaskNegation = (text: string): boolean =>
  REQUEST_WORDS.scheduleNegation.occursIn(text);

function extractExplicitNegativePhrases(text: string): string[] {
  const phrases = NEGATIVE_PHRASES.flatMap((pattern) => text.match(pattern) ?? []);
  return distinct(phrases.map((phrase) => phrase.replace(LEADING_MARKS, "").trim()));
}

/** What the user forbade, as rules for the engine. */
export function extractNegativeConstraints(text: string): NegativeConstraint[] {
  const preserved = extractExplicitNegativePhrases(text).map(
    (phrase): NegativeConstraint => ({
      intent: "user_negative_constraint",
      rule: `Preserve this negative constraint exactly: ${phrase}`,
      evidence: phrase,
    }),
  );
  return hasScheduledTaskNegation(text) ? [NO_SCHEDULE, ...preserved] : preserved;
}
