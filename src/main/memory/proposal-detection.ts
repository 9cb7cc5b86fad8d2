import type { MemoryProposal } from "../../shared/channels/index.ts";
import { readTaskPrompt } from "../../shared/conversation/index.ts";
import type { ToolRecord, TurnRecord } from "../../shared/records/index.ts";
import { isScheduleCardTool, ownToolOf, REMEMBER_TOOL, writtenPaths } from "../../shared/turn/index.ts";
import { cutWithMark, fieldsOf, firstUnits, oneLine, textOf } from "../../shared/values/index.ts";
import { withoutComments } from "./rule-text.ts";

export interface FinishedTurn extends Pick<TurnRecord, "turnId" | "terminal" | "user" | "tools"> {
  /** What the assistant had said before the user wrote. */
  readonly answerBefore?: () => string;
  /** What is said in a scene is part of the play, and the model tells what is meant beyond it. */
  readonly isScene?: boolean;
}
type Candidate = Pick<MemoryProposal, "text" | "source">;

const MIN_MEMORY_CHARS = 10;
/** A Chinese character says about as much as a word. */
const MIN_CHINESE_CHARS = 4;
const MIN_PROBLEM_CHARS = 20;
const PROBLEM_CHARS = 100;
const MAX_LESSON_TOOLS = 6;
const MAX_POINTED_CHARS = 600;
/** What follows is pasted material rather than the user's words. */
const READ_CHARS = 8000;

const EDGE_MARKS = /^[ :：,，。.!！?？-]+|(?<![ :：,，。.!！?？-])[ :：,，。.!！?？-]+$/g;
const REMEMBER_REQUEST =
  /^(?:(?:请|帮我)?记住|(?:please )?remember\b(?: that\b)?|(?:من فضلك )?تذك[ّ]?ر(?: ب?[أا]ن)?(?!\p{L}))/iu;
/**
 * The plainest ways to state a rule for all that follows. "下次家长会改到十号" and "三年以后" state none, and behind a comma,
 * as in "要点记到笔记里，以后都往里加", it lacks what stands before. Any other wording is left to the model, which has a tool
 * for it.
 */
const RULE_CUES = [
  /(?:^|[ 。！？；：.!?;:])(?:(?:不是这个意思|不对)[ ，,]*)?(?:以后|下次|今后|从现在(?:起|开始))[，,]?[^\s，。,.！？；!?;再]{0,8}?(?:都|别|不要|用|写|按|先)/u,
  /\b(?:from now on|going forward)\b|(?:^|[.!?;:] ?)(?:next time|in future|in the future),/i,
  /(?:^|[.!?;:،؟] ?)(?:من الآن فصاعد[اًا]+|في المرة القادمة[،,])/u,
];
/**
 * The next sentence may be the task, but half a sentence says something else, or nothing. A dot behind a short word or
 * a number seldom ends one, nor does one before a number or a dash: "Mr. Berg", "e.g. 1.50", "etc. and", "1. Sum up. 2. Sign".
 */
const SENTENCE_END =
  /(?<=[。！？])|(?<=[!?؟])(?= )|(?<=(?:\p{L}{3}|[^\p{L}\d.])\.)(?= [\p{Lu}\p{Lo}])|(?<=\p{L}{4}\.)(?= \p{Ll})/u;
const MAX_RULE_CHARS = 500;
/** Says nothing without the answer that it points at. */
const POINTS_BACK = /这个|这样|这种|\bthis\b|\blike that\b|(?<!\p{L})(?:هذا|هذه|هكذا)(?!\p{L})/iu;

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
  const sentences = said.split(SENTENCE_END).map((sentence) => sentence.trim());
  const rule = sentences.find((sentence) => RULE_CUES.some((cue) => cue.test(sentence))) ?? "";
  const ofModel = rulesOfModel(turn);
  if (ofModel) return { source: "explicit_remember", text: ofModel };
  if (turn.isScene) return null;
  const isKept = turn.tools.some(keepsForLater);
  const remembered = REMEMBER_REQUEST.test(said) ? said.replace(REMEMBER_REQUEST, "") : "";
  const candidates: Candidate[] = [
    { source: "explicit_remember", text: isKept ? "" : remembered },
    { source: "user_correction", text: isKept || rule.length > MAX_RULE_CHARS ? "" : rule },
    { source: "distilled_solution", text: detectSolutionLesson(turn, said) },
  ];
  const normalized = candidates.map(({ text, source }) => ({ text: normalizeProposalText(text), source }));
  const found = normalized.find(({ text }) => isRule(text));
  if (!found || found.source === "distilled_solution") return found ?? null;
  const meant = POINTS_BACK.test(found.text) ? normalizeProposalText(turn.answerBefore?.() ?? "") : "";
  return meant ? { ...found, text: `${found.text}: «${cutWithMark(meant, MAX_POINTED_CHARS)}»` } : found;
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
  const rules = calls.map(({ input }) => normalizeProposalText(textOf(fieldsOf(input).rule)));
  return [...new Set(rules)].filter(Boolean).join("\n");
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
