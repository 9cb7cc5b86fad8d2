import { runtimeStore } from "../../live-turn/index.ts";

/** Asks the main process how the conversation stands, for a view that may have missed something. Never fails. */
export async function refreshRuntimeSnapshot(sessionId: string): Promise<void> {
  if (sessionId) await runtimeStore.refreshRuntimeSession(sessionId);
}
