import { CONTINUATION_STARTS, looksLikeSubstantiveDelivery } from "../../engine-text/index.ts";
import { continueTurn } from "./continuation.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { RunnerDonePayload } from "./types.ts";
import { isCleanEnd } from "./user-input-gate.ts";

/**
 * Some models end without a word after a tool has run: the user would read "Let me look" as the whole answer, or of a
 * failure, though all is done. Asked once, the model goes on from there, and no step is repeated. Some give their whole
 * answer before a last step, such as a note to themselves: that stands.
 */
export function askForLastWords(run: RunningTurn, payload: RunnerDonePayload): boolean {
  const { turn } = run;
  if (!isCleanEnd(payload) || !turn.owesWords || turn.askedForWords || !run.engine.view) return false;
  if (looksLikeSubstantiveDelivery(turn.lastWords)) return false;
  turn.askedForWords = true;
  continueTurn(
    run,
    `${CONTINUATION_STARTS.words} Do what is left of the request, if anything is, and give the user your whole answer. What you said before a step is not part of it.`,
    "empty last step not continued: %s",
    () => run.settle(payload),
  );
  return true;
}
