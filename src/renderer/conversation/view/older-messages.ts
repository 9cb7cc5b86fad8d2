import { viewHooks } from "./hooks.ts";
import type { SessionView } from "./session-panels.ts";

/** Loads what was said before the loaded messages. Whoever asks while some are on their way waits for those. */
export function loadOlderMessages(view: SessionView): Promise<boolean> {
  view.olderLoad ??= load(view).finally(() => {
    view.olderLoad = null;
  });
  return view.olderLoad;
}

async function load({ sessionId, panel }: SessionView): Promise<boolean> {
  try {
    return await viewHooks().loadOlderConversationForSession(sessionId, panel);
  } catch (error) {
    console.warn("[conversation] older messages could not be loaded:", error);
    return false;
  }
}
