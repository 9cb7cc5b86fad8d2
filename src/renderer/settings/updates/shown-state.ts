import type { UpdateState } from "../../../shared/channels/index.ts";

const listeners = new Set<() => void>();
let shown: { readonly state: UpdateState; readonly offersDownload: boolean } | null = null;

export const shownUpdateState = (): UpdateState | null => shown?.state ?? null;

/** Whether the About page has its download button. */
export const offersDownload = (): boolean => shown?.offersDownload ?? false;

export function onUpdateChange(listener: () => void): void {
  listeners.add(listener);
}

export function renderUpdateState(state: UpdateState): void {
  show({ state, offersDownload: state.hasUpdate && (state.canAutoInstall || state.canManualDownload) });
}

/** What a check has just found. Until the next state, the About page offers only a release with a download address. */
export function announceUpdateState(state: UpdateState): void {
  show({ state, offersDownload: state.hasUpdate && state.canManualDownload });
}

/** The answer of a request can come after a later state was pushed, and is then dropped. */
function show(next: NonNullable<typeof shown>): void {
  if (shown && next.state.updatedAt < shown.state.updatedAt) return;
  shown = next;
  for (const listener of listeners) listener();
}
