import { errorMessage, getLogger } from "../../base/index.ts";
import type { RunningTurn } from "./running-turn.ts";

const log = getLogger("opencode-subagent-runtime");

/**
 * A sub-agent calls tools from an engine session of its own, and gets a token of the same turn for it. Never fails:
 * without a token its calls are refused, and it is told so.
 */
export async function grantSubagentIdentity(run: RunningTurn, childSessionId: string): Promise<void> {
  const parentID = run.turn.identityGrantedTo;
  if (!parentID || parentID === childSessionId) return;
  try {
    await run.collaborators.runtimeIdentity.grantOpencodeRuntimeIdentity(
      { sessionId: run.sessionId, spawnOptions: run.engine.spawnOptions },
      { sessionID: childSessionId, parentID },
      { ...run.turn.payload, agentId: childSessionId },
    );
  } catch (error) {
    log.warn("no identity for sub-agent %s: %s", childSessionId, errorMessage(error));
  }
}
