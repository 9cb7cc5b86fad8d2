/** What stands on a card for one of its questions, before it is sent. */
export interface QuestionDraft {
  /** In the order in which they were chosen. */
  chosen: readonly string[];
  text: string;
}

/** By turn, then by request. They outlive the cards, which go with their article. */
const drafts = new Map<string, Map<string, QuestionDraft[]>>();

const turnKey = (sessionId: string, turnId: string): string => `${sessionId}:${turnId}`;

/** One draft for each question of the request, in their order. */
export function getQuestionDrafts(
  place: { sessionId: string; turnId: string; requestId: string },
  count: number,
): QuestionDraft[] {
  const key = turnKey(place.sessionId, place.turnId);
  const ofTurn = drafts.get(key) ?? new Map<string, QuestionDraft[]>();
  drafts.set(key, ofTurn);
  const known = ofTurn.get(place.requestId);
  if (known) return known;
  const fresh = Array.from({ length: count }, () => ({ chosen: [], text: "" }));
  ofTurn.set(place.requestId, fresh);
  return fresh;
}

/** Forgets what was written for requests of this turn that no longer wait. Other turns know nothing of them. */
export function pruneQuestionDrafts(
  sessionId: string,
  turnId: string,
  activeRequestIds: ReadonlySet<string>,
): void {
  const key = turnKey(sessionId, turnId);
  const ofTurn = drafts.get(key);
  if (!ofTurn) return;
  for (const requestId of ofTurn.keys()) {
    if (!activeRequestIds.has(requestId)) ofTurn.delete(requestId);
  }
  if (ofTurn.size === 0) drafts.delete(key);
}
