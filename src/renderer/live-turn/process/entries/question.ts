import { NOBODY_ANSWERS_NOW } from "../../../../shared/conversation/index.ts";
import type { ToolEntry } from "../../../../shared/records/index.ts";
import { listOf, recordOf, textOf } from "../../../../shared/values/index.ts";
import { el, t } from "../../../base/index.ts";

export interface Exchange {
  question: string;
  /** Null when the person did not answer. */
  answer: string | null;
}

/** What the agent asked and what the person answered, which is as much part of the conversation as any message. */
export function renderQuestionEntry(entry: ToolEntry): HTMLElement | null {
  // While it waits, a card asks.
  if (entry.status === "running") return null;
  const block = el("div", "assistant-question-entry");
  for (const { question, answer } of exchangesOf(entry)) {
    block.append(
      el("p", "assistant-question-text", { dir: "auto", textContent: question }),
      el("p", "assistant-question-answer", {
        dir: "auto",
        textContent: answer ?? t("question.unanswered"),
      }),
    );
    block.lastElementChild?.classList.toggle("is-missing", answer === null);
  }
  return block.childElementCount > 0 ? block : null;
}

/** So the engine reports a question that was passed over, and one of a turn that nobody watches. */
const LEFT_OPEN = ["Unanswered", NOBODY_ANSWERS_NOW];

/**
 * The engine reports the answers in one sentence, as `"Which colour?"="Green", "How many?"="Two".` An answer may
 * hold quotation marks itself, so it ends where the next known question begins.
 */
export function exchangesOf({ input, result }: Pick<ToolEntry, "input" | "result">): Exchange[] {
  const questions = listOf(input.questions)
    .map((asked) => textOf(recordOf(asked)?.question))
    .filter(Boolean);
  const report = textOf(recordOf(result)?.content) || textOf(result);
  let from = 0;
  return questions.map((question, index) => {
    const opening = `"${question}"="`;
    const start = report.indexOf(opening, from);
    if (start < 0) return { question, answer: null };
    const next = questions[index + 1];
    const closing = next === undefined ? '". ' : `", "${next}"="`;
    const end = next === undefined ? report.lastIndexOf(closing) : report.indexOf(closing, start);
    from = end < 0 ? report.length : end;
    const answer = report.slice(start + opening.length, from);
    return { question, answer: LEFT_OPEN.includes(answer) ? null : answer };
  });
}
