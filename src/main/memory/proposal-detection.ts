import type { MemoryProposal } from "../../shared/channels/index.ts";
import { readTaskPrompt } from "../../shared/conversation/index.ts";
import type { ToolRecord, TurnRecord } from "../../shared/records/index.ts";
import { isScheduleCardTool, ownToolOf, REMEMBER_TOOL, writtenPaths } from "../../shared/turn/index.ts";
import { cutWithMark, fieldsOf, firstUnits, oneLine, textOf } from "../../shared/values/index.ts";
import { withoutComments } from "./rule-text.ts";

export interface FinishedTurn extends Pick<TurnRecord, "turnId" | "terminal" | "user" | "tools"> {
  /** What is said in a scene is part of the play, and the model tells what is meant beyond it. */
  readonly isScene?: boolean;
}
interface Candidate extends Pick<MemoryProposal, "source"> {
  /** Null where the message says it among other things, or points at what was said before: then the model words it. */
  readonly text: string | null;
}

const MIN_MEMORY_CHARS = 10;
/** A Chinese character says about as much as a word. */
const MIN_CHINESE_CHARS = 4;
const MIN_PROBLEM_CHARS = 20;
const PROBLEM_CHARS = 100;
const MAX_LESSON_TOOLS = 6;
/** What follows is pasted material rather than the user's words. */
const READ_CHARS = 8000;

const EDGE_MARKS = /^[ :：,，。.!！?？-]+|(?<![ :：,，。.!！?？-])[ :：,，。.!！?？-]+$/g;
const REMEMBER_REQUEST =
  /^(?:(?:请|帮我)?记住|(?:please )?remember\b(?: that\b)?|(?:من فضلك )?تذك[ّ]?ر(?: ب?[أا]ن)?(?!\p{L}))/iu;
/** May stand in a rule for all that follows, and just as well in "下次家长会改到十号": the model tells. */
const RULE_CUES =
  /以后|下次|今后|从现在(?:起|开始)|\b(?:from now on|going forward|next time|in (?:the )?future)\b|من الآن فصاعد|في المرة القادمة/iu;

/** Whether a message begins so. What follows may be a rule, and just as well an order. */
export const asksToRemember = (text: string): boolean => REMEMBER_REQUEST.test(text.trim());

const normalizeProposalText = (text: string): string =>
  oneLine(withoutComments(text)).replace(EDGE_MARKS, "");

const isRule = (text: string): boolean =>
  text.length >= MIN_MEMORY_CHARS || (text.match(/\p{Script=Han}/gu)?.length ?? 0) >= MIN_CHINESE_CHARS;

/** What a finished turn suggests to remember. The model's own wording is complete, so it comes first. */
export function extractMemoryProposalFromRecord(turn: FinishedTurn): Candidate | null {
  if (turn.terminal !== "turn.completed" && turn.terminal !== "turn.interrupted") return null;
  const asked = turn.user?.text ?? "";
  // Nobody says the words of a scheduled run anew: each of its runs would suggest them again.
  const said = readTaskPrompt(asked) ? "" : normalizeProposalText(firstUnits(asked, READ_CHARS));
  const ofModel = rulesOfModel(turn);
  if (ofModel) return { source: "explicit_remember", text: ofModel };
  if (turn.isScene) return null;
  if (!turn.tools.some(keepsForLater)) {
    const remembered = REMEMBER_REQUEST.test(said) ? said.replace(REMEMBER_REQUEST, "") : "";
    if (isRule(normalizeProposalText(remembered))) return { source: "explicit_remember", text: null };
    if (RULE_CUES.test(said)) return { source: "user_correction", text: null };
  }
  const lesson = normalizeProposalText(detectSolutionLesson(turn, said));
  return lesson ? { source: "distilled_solution", text: lesson } : null;
}

/**
 * "Do it like this from now on" or "Remember to call Ann" has become a skill or a scheduled task, and needs no rule
 * beside it.
 */
const keepsForLater = ({ name = "", input }: ToolRecord): boolean =>
  isScheduleCardTool(name) ||
  writtenPaths(input).some((file) => /(?:^|[/\\])skill\.manifest\.json$/.test(file));

/** All rules for which the agent called its tool, one a line: the user is asked once. */
function rulesOfModel({ tools }: FinishedTurn): string {
  const calls = tools.filter(({ name }) => ownToolOf(name ?? "")?.tool === REMEMBER_TOOL);
  return asLines(calls.map(({ input }) => textOf(fieldsOf(input).rule)));
}

export const asLines = (rules: readonly string[]): string =>
  [...new Set(rules.map(normalizeProposalText))].filter(Boolean).join("\n");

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
