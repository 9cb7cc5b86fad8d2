/*
 * Reports a compaction by the engine first to the conversation's memory and then to the
 * "compaction.after" hook, with the same ids and reason for both.
 */
import { getLogger } from "../../base/index.ts";
import type { HostEffectOf } from "../events/index.ts";
import { failureText } from "./background.ts";
import type { RunningTurn } from "./running-turn.ts";

const log = getLogger("opencode-compaction-effects");

/** The engine has shortened its context within the turn: the conversation's memory has to know. */
export function handleOpencodeCompacted(
  { collaborators, sessionId, turn }: RunningTurn,
  effect: HostEffectOf<"context_compacted">,
): void {
  // An empty reason gets the fallback as well, since || is used and not ??.
  const reason = effect.reason || "runtime_event";
  const ids = { engineSessionId: effect.sessionID, summaryMessageId: effect.messageID };
  try {
    collaborators.compactionMemory.markSessionCompacted(sessionId, {
      runtime: "opencode",
      mode: "native",
      reason,
      ...ids,
    });
  } catch (error) {
    // Logged and not rethrown, so that the hook below still hears of the compaction.
    log.warn("session compaction memory update failed: %s", failureText(error));
  }
  const turnId = turn.payload.turnId ?? "";
  collaborators.hooks.observe("compaction.after", {
    sessionId,
    turnId,
    ...ids,
    reason,
  });
}
