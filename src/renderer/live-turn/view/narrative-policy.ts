import { type LiveTurn, lastTimelineText, withLeadingTexts } from "../model/index.ts";
import { endingOf } from "./ending.ts";

/** A turn may also end in doubt, or before it began: then the text says what is known. */
const CLI_ASSISTANT_TERMINALS: ReadonlySet<string> = new Set([
  "turn.stalled",
  "turn.interrupted",
  "turn.failed",
  "turn.dispatch_outcome_unknown",
  "turn.dispatch_blocked",
]);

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
  // Behind the last words stand the notes of the checks, which may quote them. Before them stands what has its own place
  // among the steps.
  const start = final.lastIndexOf(`${said}\n`);
  return start < 0 ? final : `${said}\n\n${final.slice(start + said.length).trim()}`;
}

/** The engine reports a result of its own, apart from what was said. */
export const hasCliResult = ({ final }: LiveTurn): boolean => final?.payload.resultFromCli === true;

export function shouldShowNarrative(turn: LiveTurn, text = resolveAssistantStreamText(turn)): boolean {
  const { final } = turn;
  const isShownAtEnd =
    !final ||
    (final.type === "turn.completed" ? !hasCliResult(turn) : CLI_ASSISTANT_TERMINALS.has(final.type));
  return text !== "" && isShownAtEnd;
}

export const shouldShowFinal = (turn: LiveTurn): boolean =>
  turn.final?.type === "turn.completed" && hasCliResult(turn) && resolveAssistantStreamText(turn) !== "";
