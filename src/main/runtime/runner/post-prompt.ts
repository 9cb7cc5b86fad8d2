import { buildAttachmentFallbackPromptPayload } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PromptPayload } from "./types.ts";

/** Sends the turn's prompt. The engine session first gets the turn's identity, else its tools are refused. */
export async function postTurnPrompt(
  run: RunningTurn,
  view: EngineSessionView,
  prompt: PromptPayload,
): Promise<void> {
  const { turn, engine, collaborators } = run;
  if (turn.identityGrantedTo !== view.sessionID) {
    const owner = { sessionId: run.sessionId, spawnOptions: engine.spawnOptions };
    await collaborators.runtimeIdentity.grantOpencodeRuntimeIdentity(owner, view, turn.payload);
    turn.identityGrantedTo = view.sessionID;
  }
  turn.pendingPromptPayload = prompt;
  await run.sendPrompt(view, prompt);
}

/** The prompt for another try. Its files may be what failed, so it only names them. */
export function promptForRetry({ turn }: RunningTurn, reason: string): PromptPayload | null {
  return turn.pendingPromptPayload && buildAttachmentFallbackPromptPayload(turn.pendingPromptPayload, reason);
}
