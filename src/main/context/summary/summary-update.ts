import { requestIn } from "../../../shared/conversation/index.ts";
import type { EngineMeta, TurnRecord } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { looksLikeLeakedToolCallText } from "../../engine-text/index.ts";
import { attachedFiles } from "../continuity/history-block.ts";
import type { EvidenceGap, SessionMemorySummary } from "./summary-record.ts";
import { changeSessionSummary } from "./summary-store.ts";

type SummarizedTurn = Pick<
  TurnRecord,
  "turnId" | "startedAt" | "terminal" | "engineMessageId" | "user" | "assistantText" | "fileChanges" | "meta"
>;

export const MAX_TEXT = 900;
const MAX_ITEMS = 10;
const MAX_POINTERS = 8;
const MAX_FILES_OF_A_TURN = 8;
const MAX_GAPS = 5;
const GAP_REASON_CHARS = 180;
const GAP_TEXT_CHARS = 360;

/** Folds a stored turn into its conversation's summary. Throws when that cannot be written. */
export function updateSessionSummaryFromRecord(sessionId: string, turn: SummarizedTurn): void {
  changeSessionSummary(sessionId, (before, at) => ({
    turnCount: before.turnCount + 1,
    ...wordsAfter(before, turn),
    ...pointersAfter(before, turn, at),
    ...(turn.meta.engine && tokensAfter(before, turn.meta.engine)),
  }));
}

/** For a gap that comes to light after its turn was folded in. */
export function noteEvidenceGap(sessionId: string, turn: SummarizedTurn): void {
  changeSessionSummary(sessionId, (before, at) => gapsAfter(before, before.recentTurnPointers, turn, at));
}

/** Without words, a message asks by the files that it brings. */
const requestOf = ({ user }: Pick<SummarizedTurn, "user">, maxChars: number): string =>
  shorten(requestIn(user?.text ?? "") || attachedFiles(user?.files), maxChars);

/** Whether a mail went out that a stop had met is known soon after, and the next turn is told. */
const withoutDoubts = ({ assistantText, meta }: SummarizedTurn): string =>
  (meta.notes ?? []).reduce(
    (text, note) => (note.code === "MAIL_CUT_OFF" ? text.replace(note.text ?? "", "") : text),
    assistantText,
  );

function wordsAfter(before: SessionMemorySummary, turn: SummarizedTurn): Partial<SessionMemorySummary> {
  const request = requestOf(turn, MAX_TEXT);
  const answer = shorten(withoutDoubts(turn), MAX_TEXT);
  const files = turn.fileChanges.flatMap(({ fileName, filePath }) => fileName || filePath || []);
  const otherRequests = before.recentUserIntents.filter((other) => other !== request);
  return {
    lastUserIntent: request || before.lastUserIntent,
    lastAssistantResult: answer && !looksLikeLeakedToolCallText(answer) ? answer : before.lastAssistantResult,
    lastIntentContract: turn.meta.taskContract?.intentContract ?? null,
    recentUserIntents: [...otherRequests, request].filter(Boolean).slice(-MAX_ITEMS),
    recentFiles: [...new Set([...before.recentFiles, ...files.slice(-MAX_FILES_OF_A_TURN)])].slice(
      -MAX_ITEMS,
    ),
    pendingTask: turn.terminal === "turn.completed" ? "" : request || before.pendingTask,
  };
}

/** A gap is kept until the model has answered with it in mind, and its turn is among the recent ones. */
function pointersAfter(
  before: SessionMemorySummary,
  turn: SummarizedTurn,
  at: string,
): Partial<SessionMemorySummary> {
  const { turnId, terminal } = turn;
  const engineMessageId = turn.engineMessageId ?? "";
  const earlier = before.recentTurnPointers.filter((pointer) => pointer.turnId !== turnId);
  const pointers = [...earlier, { turnId, engineMessageId, terminal, at }].slice(-MAX_POINTERS);
  return {
    lastTurnId: turnId,
    lastEngineMessageId: engineMessageId || before.lastEngineMessageId,
    recentTurnPointers: pointers,
    ...gapsAfter(before, pointers, turn, at),
  };
}

function gapsAfter(
  before: SessionMemorySummary,
  pointers: SessionMemorySummary["recentTurnPointers"],
  turn: SummarizedTurn,
  at: string,
): Partial<SessionMemorySummary> {
  const gap = evidenceGapFromRecord(turn, at);
  // The model has been reminded in this turn, and has answered: reminded again, it tells of the matter again.
  const hasAnswered = turn.terminal === "turn.completed" && Boolean(turn.meta.engine);
  const begunAt = hasAnswered ? new Date(turn.startedAt).toISOString() : "";
  const standing = before.recentEvidenceGaps
    .filter((other) => other.turnId === turn.turnId || other.at > begunAt)
    .filter((other) => pointers.some((pointer) => pointer.turnId === other.turnId))
    .filter((other) => other.reason !== gap?.reason || other.userIntent !== gap.userIntent);
  const gaps = gap ? [...standing, gap].slice(-MAX_GAPS) : standing;
  return { recentEvidenceGaps: gaps, lastEvidenceGap: gaps.at(-1) ?? null };
}

/** Advisory findings count too, although their answer was accepted. */
function evidenceGapFromRecord(
  { turnId, user, assistantText, meta }: SummarizedTurn,
  at: string,
): EvidenceGap | null {
  const gate = meta.evidenceGate;
  // What was not looked at of a document says nothing against the answer.
  if (gate?.deliveredUnverifiedWithNote || gate?.owesNothing) return null;
  const reason = (gate?.ok === false && gate.reason) || gate?.advisoryReasons?.filter(Boolean).join(", ");
  if (!reason) return null;
  const wrong = [...(gate?.unsupportedClaims ?? []), ...(gate?.inventedSites ?? [])].join("; ");
  return {
    reason: shorten(reason, GAP_REASON_CHARS),
    turnId,
    userIntent: requestOf({ user }, GAP_TEXT_CHARS),
    assistantPreview: shorten(wrong || assistantText, GAP_TEXT_CHARS),
    at,
  };
}

/**
 * From the counts of the turn's last step. The record's `usage` adds up all steps, each of which holds the whole
 * history again, so it says nothing of the context's size.
 */
function tokensAfter(before: SessionMemorySummary, engine: EngineMeta): Partial<SessionMemorySummary> {
  const { estimatedPromptTokens: prompt, estimatedPromptTokenSource: promptSource } = engine;
  const holdsHistory = promptSource === "runtime_usage";
  const retained = (holdsHistory ? 0 : before.retainedContextTokens) + prompt + engine.estimatedOutputTokens;
  const reported =
    engine.estimatedOutputTokenSource === "runtime_usage"
      ? "runtime_usage"
      : "runtime_usage_plus_estimated_output";
  return {
    lastEnginePromptChars: engine.promptChars,
    lastEnginePromptTokens: prompt,
    lastEnginePromptTokenSource: promptSource,
    maxEnginePromptTokens: Math.max(before.maxEnginePromptTokens, prompt),
    retainedContextTokens: retained,
    retainedContextTokenSource: holdsHistory ? reported : "estimated_retained_context",
    maxRetainedContextTokens: Math.max(before.maxRetainedContextTokens, retained),
  };
}
