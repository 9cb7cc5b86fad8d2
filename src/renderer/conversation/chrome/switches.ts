import { store } from "../../base/index.ts";

/** Raised by every conversation that comes on screen. */
let latest = 0;

export function beginSwitch(): void {
  latest += 1;
}

/** Answers a test that holds until another conversation is brought on screen, by whatever way. */
export function sinceLastSwitch(): () => boolean {
  const mine = latest;
  return () => mine === latest;
}

/** The same for work that belongs to one conversation. */
export function whileShown(sessionId: string): () => boolean {
  const isLatest = sinceLastSwitch();
  return () => isLatest() && store.get("activeSessionId") === sessionId;
}
