import { recordOf, recordsOf, textOf } from "../../../shared/values/index.ts";

/** What stands on a card for one of its questions, before it is sent. */
export interface QuestionDraft {
  /** In the order in which they were chosen. */
  chosen: readonly string[];
  text: string;
}

export interface QuestionPlace {
  sessionId: string;
  turnId: string;
  requestId: string;
}

/*
 * Drafts outlive the cards, which go with their article, and a reload of the page. No request outlives the window,
 * so they stand in the window's own storage: by turn, then by request.
 */
const keyOf = (sessionId: string, turnId: string): string => `tovix.answers.${sessionId}:${turnId}`;

const draftsOfTurn = (key: string): Record<string, unknown> =>
  recordOf(JSON.parse(sessionStorage.getItem(key) ?? "null")) ?? {};

function store(key: string, ofTurn: Record<string, unknown>): void {
  try {
    if (Object.keys(ofTurn).length === 0) sessionStorage.removeItem(key);
    else sessionStorage.setItem(key, JSON.stringify(ofTurn));
  } catch (error) {
    console.error("[question] a draft will not outlast its card:", error);
  }
}

/** One draft for each question of the request, in their order. */
export function getQuestionDrafts(
  { sessionId, turnId, requestId }: QuestionPlace,
  count: number,
): QuestionDraft[] {
  const kept = draftsOfTurn(keyOf(sessionId, turnId))[requestId];
  return Array.from({ length: count }, (_, index) => {
    const { chosen, text } = recordOf(Array.isArray(kept) ? kept[index] : null) ?? {};
    return { chosen: Array.isArray(chosen) ? chosen.map(String) : [], text: textOf(text) };
  });
}

export function keepQuestionDrafts(
  { sessionId, turnId, requestId }: QuestionPlace,
  drafts: QuestionDraft[],
): void {
  const key = keyOf(sessionId, turnId);
  store(key, { ...draftsOfTurn(key), [requestId]: drafts });
}

let takeUnsent: (sessionId: string, text: string) => void = () => undefined;

/** For the words of an answer that nobody waits for any more. */
export function onUnsentAnswer(listener: typeof takeUnsent): void {
  takeUnsent = listener;
}

export function returnUnsentAnswer(sessionId: string, drafts: readonly Partial<QuestionDraft>[]): void {
  const text = drafts.map((draft) => textOf(draft.text).trim()).filter(Boolean);
  if (text.length > 0) takeUnsent(sessionId, text.join("\n\n"));
}

/** Gives up what was written for requests of this turn that no longer wait. Other turns know nothing of them. */
export function pruneQuestionDrafts(
  sessionId: string,
  turnId: string,
  activeRequestIds: ReadonlySet<string>,
): void {
  const key = keyOf(sessionId, turnId);
  const kept = Object.entries(draftsOfTurn(key));
  const waiting = kept.filter(([requestId]) => activeRequestIds.has(requestId));
  if (waiting.length === kept.length) return;
  store(key, Object.fromEntries(waiting));
  const given = kept.filter(([requestId]) => !activeRequestIds.has(requestId));
  returnUnsentAnswer(
    sessionId,
    given.flatMap(([, drafts]) => recordsOf(drafts)),
  );
}
