import { firstUnits } from "../../../shared/values/index.ts";
import TEXTS from "./prompt-texts.json" with { type: "json" };

const MAX_QUESTION_CHARS = 400;

export interface JudgeClaim {
  readonly label: string;
  /** The passages of the evidence that name it. */
  readonly windows: readonly string[];
  /** The line of the answer that asserts it. */
  readonly sentence: string;
}

export interface JudgeQuestion {
  readonly userText: string;
  readonly claims: readonly JudgeClaim[];
  /** Links whose publishers are to be ruled on. */
  readonly urls: readonly string[];
}

export function buildSemanticJudgePrompt({ userText, claims, urls }: JudgeQuestion): string {
  return [
    TEXTS.role,
    `user question: ${firstUnits(userText, MAX_QUESTION_CHARS)}`,
    ...(claims.length > 0 ? [TEXTS.claims.join("\n"), ...claims.map(claimSection)] : []),
    ...(urls.length > 0 ? [TEXTS.sources, ...urls.map((url, index) => `[source ${index + 1}] ${url}`)] : []),
    ...TEXTS.questions,
  ].join("\n\n");
}

function claimSection({ label, sentence, windows }: JudgeClaim, index: number): string {
  return [
    `[claim ${index + 1}] entity: ${label}`,
    `answer sentence: ${sentence || "(not provided)"}`,
    ...windows.map((excerpt, number) => `evidence excerpt ${number + 1}: ${excerpt}`),
  ].join("\n");
}
