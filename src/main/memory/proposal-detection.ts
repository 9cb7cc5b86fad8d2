import type { MemoryProposal } from "../../shared/channels/index.ts";
import type { ToolRecord, TurnRecord } from "../../shared/records/index.ts";
import { cutWithMark, fieldsOf, firstUnits, oneLine } from "../../shared/values/index.ts";
import { withoutComments } from "./rule-text.ts";

export type FinishedTurn = Pick<TurnRecord, "turnId" | "terminal" | "user" | "tools">;
type Candidate = Pick<MemoryProposal, "text" | "source">;

const MIN_MEMORY_CHARS = 10;
const MIN_PROBLEM_CHARS = 20;
const PROBLEM_CHARS = 100;
const MAX_LESSON_TOOLS = 6;
/** What follows is pasted material rather than the user's words. */
const READ_CHARS = 8000;

const EDGE_MARKS = /^[ :：,，。.!！?？-]+|(?<![ :：,，。.!！?？-])[ :：,，。.!！?？-]+$/g;
const REMEMBER_REQUEST = /^(?:(?:请|帮我)?记住|(?:please )?remember\b)/i;
/** Only at the start of a clause: "对不对" and "三年以后" state no rule. */
const CORRECTION = /(?<=^|[ ，。！？；：、,.!?;:])(?:不是这个意思|不对|以后|下次).{8,220}/u;

const normalizeProposalText = (text: string): string =>
  oneLine(withoutComments(text)).replace(EDGE_MARKS, "");

/** What a finished turn suggests to remember. The user's own words win over a lesson. */
export function extractMemoryProposalFromRecord(turn: FinishedTurn): Candidate | null {
  if (turn.terminal !== "turn.completed" && turn.terminal !== "turn.interrupted") return null;
  const said = normalizeProposalText(firstUnits(turn.user?.text ?? "", READ_CHARS));
  const candidates: Candidate[] = [
    {
      source: "explicit_remember",
      text: REMEMBER_REQUEST.test(said) ? said.replace(REMEMBER_REQUEST, "") : "",
    },
    { source: "user_correction", text: CORRECTION.exec(said)?.[0] ?? "" },
    { source: "distilled_solution", text: detectSolutionLesson(turn, said) },
  ];
  const normalized = candidates.map(({ text, source }) => ({ text: normalizeProposalText(text), source }));
  return normalized.find(({ text }) => text.length >= MIN_MEMORY_CHARS) ?? null;
}

/** How a turn got past its errors. One that succeeded without a struggle teaches nothing. */
function detectSolutionLesson({ terminal, tools }: FinishedTurn, problem: string): string {
  if (process.env.TOVIX_MEMORY_LEARN_SOLUTIONS !== "1" || terminal !== "turn.completed") return "";
  const errors = tools.filter(hasErrored).length;
  const names = [...new Set(tools.flatMap(({ name }) => name || []))].slice(0, MAX_LESSON_TOOLS);
  if (problem.length < MIN_PROBLEM_CHARS || errors === 0 || names.length === 0) return "";
  return `处理「${cutWithMark(problem, PROBLEM_CHARS)}」的有效路径:${names.join(" → ")}（克服了 ${errors} 处报错）`;
}

function hasErrored({ status = "", result }: ToolRecord): boolean {
  const { is_error, isError } = fieldsOf(result);
  return /error|fail/i.test(status) || is_error === true || isError === true;
}
