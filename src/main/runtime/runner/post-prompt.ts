import { buildAttachmentFallbackPromptPayload } from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { isEmptyEngineSession, restoreKeptTurns } from "./engine-history.ts";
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
  // Should the look at the engine session fail, this is what gets sent again.
  turn.pendingPromptPayload = prompt;
  turn.pendingPromptPayload = await withHistoryIfNeeded(run, view, prompt);
  await run.sendPrompt(view, turn.pendingPromptPayload);
  engine.promptedSessionId = view.sessionID;
}

/**
 * However the turn came to an empty engine session (an update, other models, a lost database, a retry), its prompt
 * passes here. So the engine session itself is asked, not the road.
 */
async function withHistoryIfNeeded(
  run: RunningTurn,
  view: EngineSessionView,
  prompt: PromptPayload,
): Promise<PromptPayload> {
  const { turn, engine } = run;
  if (turn.historyAsked || engine.promptedSessionId === view.sessionID) return prompt;
  await restoreKeptTurns(view, run.sessionId, (turnId) => run.isTurnKept(turnId));
  if (!(await isEmptyEngineSession(view)) || !turn.open) return prompt;
  turn.historyAsked = true;
  return { ...prompt, text: run.textForEmptyEngineSession(prompt.text) };
}

/** The prompt for another try. Its files may be what failed, so it only names them. */
export function promptForRetry(
  { turn, engine, sessionId }: RunningTurn,
  reason: string,
): PromptPayload | null {
  const prompt = turn.pendingPromptPayload;
  return prompt && buildAttachmentFallbackPromptPayload(prompt, reason, engine.cwd ?? "", sessionId);
}
