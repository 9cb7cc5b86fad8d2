import type { ToolEntry } from "../../../shared/records/index.ts";
import { readToolEdits } from "../../../shared/turn/index.ts";
import { type LooseRecord, textOf } from "../../../shared/values/index.ts";
import {
  isFileWriteCategory,
  type LiveTurn,
  lastTimelineText,
  timelineOf,
  withLeadingTexts,
} from "../model/index.ts";
import { endingOf } from "./ending.ts";

/** A turn may also end in doubt, or before it began: then the text says what is known. */
const CLI_ASSISTANT_TERMINALS: ReadonlySet<string> = new Set([
  "turn.stalled",
  "turn.interrupted",
  "turn.failed",
  "turn.dispatch_outcome_unknown",
  "turn.dispatch_blocked",
]);

/** How the notes begin that a check of the answer puts below it. */
const EVIDENCE_GATE_NOTICE_RE =
  /^(?:证据门槛：|备注：以上回答未能通过本轮逐项核实|备注：文件已生成|Note: this answer did not pass|Note: the file (?:was created|is ready)|ملاحظة: لم تُجتز|ملاحظة: (?:تم إنشاء|الملف جاهز))/;

const SHARE_OF_REPEAT = 0.8;
const LONG_QUOTE = 200;
const SHORT_ACKNOWLEDGEMENT = 240;

export const normalizeForDedup = (text: string): string => text.trim().replace(/\s+/g, " ");

/** By the input that the call was given, since an answer is compared again with each of its pieces. */
const bodiesOfInputs = new WeakMap<LooseRecord, readonly string[]>();

function bodiesOf({ input }: ToolEntry): readonly string[] {
  const known = bodiesOfInputs.get(input);
  if (known) return known;
  const bodies = [textOf(input.content), ...readToolEdits(input).map(({ newText }) => newText)]
    .map(normalizeForDedup)
    .filter(Boolean);
  bodiesOfInputs.set(input, bodies);
  return bodies;
}

const toolsOf = (turn: LiveTurn): ToolEntry[] => timelineOf(turn).filter((entry) => entry.kind === "tool");

/** What the turn wrote into files. */
export const collectFileToolBodies = (turn: LiveTurn): string[] =>
  toolsOf(turn).filter(isFileWriteCategory).flatMap(bodiesOf);

/**
 * An answer that only repeats a file is not shown: the file is. A few words that happen to stand in a file are no
 * repeat; while the answer still grows they may become one, and are held back as long as they read like its beginning.
 */
export function textMatchesFileToolBody(text: string, turn: LiveTurn): boolean {
  const bodies = collectFileToolBodies(turn);
  const answer = bodies.length > 0 ? normalizeForDedup(text) : "";
  if (!answer) return false;
  return bodies.some(
    (body) =>
      body === answer ||
      (body.length >= SHARE_OF_REPEAT * answer.length && answer.includes(body)) ||
      (answer.length >= LONG_QUOTE && body.includes(answer)) ||
      (!turn.final && body.startsWith(answer)),
  );
}

/** The text that stands as the turn's answer. What the agent said earlier belongs to its work. */
export const resolveAssistantStreamText = (turn: LiveTurn): string =>
  withLeadingTexts(turn, lastWordsOf(turn));

function lastWordsOf(turn: LiveTurn): string {
  const said = lastTimelineText(turn);
  const { answer, lines } = endingOf(turn);
  if (answer === null) return said ?? turn.assistantText.trim();
  const final = answer.trim();
  // What the agent said before a failure stays with its work; before any other end it is the answer.
  if (!final && lines.length > 0) return turn.final?.type === "turn.failed" ? "" : (said ?? "");
  if (!said || final.endsWith(said)) return said || final;
  const start = final.lastIndexOf(said);
  const rest = start < 0 ? "" : final.slice(start + said.length).trim();
  return EVIDENCE_GATE_NOTICE_RE.test(rest) ? `${said}\n\n${rest}` : final;
}

/** The engine reports a result of its own, apart from what was said. */
export const hasCliResult = ({ final }: LiveTurn): boolean => final?.payload.resultFromCli === true;

export function shouldShowNarrative(turn: LiveTurn, text = resolveAssistantStreamText(turn)): boolean {
  const { final } = turn;
  const isShownAtEnd =
    !final ||
    (final.type === "turn.completed" ? !hasCliResult(turn) : CLI_ASSISTANT_TERMINALS.has(final.type));
  return text !== "" && isShownAtEnd && !textMatchesFileToolBody(text, turn);
}

export function shouldShowFinal(turn: LiveTurn): boolean {
  if (turn.final?.type !== "turn.completed" || !hasCliResult(turn)) return false;
  const text = resolveAssistantStreamText(turn);
  if (!text || textMatchesFileToolBody(text, turn)) return false;
  const tools = toolsOf(turn);
  const hasOnlyWritten = tools.length > 0 && tools.every(isFileWriteCategory);
  return !(hasOnlyWritten && text.length <= SHORT_ACKNOWLEDGEMENT && !text.includes("\n\n"));
}
