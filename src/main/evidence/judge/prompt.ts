import { firstUnits } from "../../../shared/values/index.ts";
import type { Page } from "../claims/passages.ts";
import TEXTS from "./prompt-texts.json" with { type: "json" };

const MAX_QUESTION_CHARS = 2000;
/** What stands behind it in a longer answer is not judged. */
export const MAX_ANSWER_CHARS = 16_000;

export interface JudgeQuestion {
  readonly userText: string;
  readonly answer: string;
  /** What the answer may rest on. */
  readonly excerpts: readonly Page[];
  /** The sources are those of earlier answers: nothing was looked up for this one. */
  readonly isFromMemory?: boolean;
}

/** The rules come behind the sources, which then have no last word. */
export function buildSemanticJudgePrompt({
  userText,
  answer,
  excerpts,
  isFromMemory,
}: JudgeQuestion): string {
  return [
    TEXTS.role,
    TEXTS.sources,
    ...excerpts.map(sourceSection),
    `END OF SOURCES. Today is ${new Date().toDateString()}.`,
    `USER'S QUESTION:\n${firstUnits(userText, MAX_QUESTION_CHARS)}`,
    `ASSISTANT'S ANSWER:\n${firstUnits(answer, MAX_ANSWER_CHARS)}`,
    [...TEXTS.rules, ...(isFromMemory ? [TEXTS.fromMemory] : [])].join("\n"),
    TEXTS.reply,
  ].join("\n\n");
}

function sourceSection({ address, text, isSnippet }: Page, index: number): string {
  const kind = isSnippet ? "search result" : "read";
  return `[source ${index + 1}, ${kind}] ${address}\n${text}`;
}
