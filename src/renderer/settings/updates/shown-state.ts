import type { UpdateState } from "../../../shared/channels/index.ts";

const listeners = new Set<() => void>();
let shown: UpdateState | null = null;

export const shownUpdateState = (): UpdateState | null => shown;

export function onUpdateChange(listener: () => void): void {
  listeners.add(listener);
}

/** The answer of a request can come after a later state was pushed, and is then dropped. */
export function renderUpdateState(state: UpdateState): void {
  if (shown && state.updatedAt <= shown.updatedAt) return;
  shown = state;
  for (const listener of listeners) listener();
}
