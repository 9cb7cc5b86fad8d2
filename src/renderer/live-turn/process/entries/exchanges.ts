import { NOBODY_ANSWERS_NOW } from "../../../../shared/conversation/index.ts";
import type { ToolEntry } from "../../../../shared/records/index.ts";
import { recordOf, recordsOf, textOf } from "../../../../shared/values/index.ts";

export interface Exchange {
  question: string;
  /** Null when the person did not answer. */
  answer: string | null;
  /** As the agent gave them. */
  options: unknown;
  /** Whether several may be chosen. */
  multiple: unknown;
}

/** So the engine reports a question that was passed over, and one of a turn that nobody watches. */
const LEFT_OPEN = ["Unanswered", NOBODY_ANSWERS_NOW];
/** And so one that lacked something. The model asks it anew, and nobody has seen this one. */
const NEVER_ASKED = "The question tool was called with invalid arguments";

/**
 * The engine reports the answers in one sentence, as `"Which colour?"="Green", "How many?"="Two".` An answer may
 * hold quotation marks itself, so it ends where the next known question begins.
 */
export function exchangesOf({ input, result }: Pick<ToolEntry, "input" | "result">): Exchange[] {
  const asked = recordsOf(input.questions).filter(({ question }) => textOf(question));
  const questions = asked.map(({ question }) => textOf(question));
  const report = textOf(recordOf(result)?.content) || textOf(result);
  if (report.startsWith(NEVER_ASKED)) return [];
  let from = 0;
  return asked.map(({ options, multiple }, index) => {
    const question = questions[index] ?? "";
    const opening = `"${question}"="`;
    const start = report.indexOf(opening, from);
    if (start < 0) return { question, answer: null, options, multiple };
    const next = questions[index + 1];
    const closing = next === undefined ? '". ' : `", "${next}"="`;
    const end = next === undefined ? report.lastIndexOf(closing) : report.indexOf(closing, start);
    from = end < 0 ? report.length : end;
    const answer = report.slice(start + opening.length, from);
    return { question, answer: LEFT_OPEN.includes(answer) ? null : answer, options, multiple };
  });
}
