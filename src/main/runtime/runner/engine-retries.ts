import type { HostEffectOf } from "../events/index.ts";
import { classifyAssistantError, retryReasonOf, sanitizeError, serviceWords } from "../policy/index.ts";
import type { RunningTurn } from "./running-turn.ts";

/** Limits for each minute are waited out. A longer pause is the user's to decide on. */
const LONGEST_WAIT_MS = 2 * 60_000;
/** The engine shortens the context and asks again without end, and each round is a paid request. */
export const MOST_OVERFLOWS = 2;

/** Tells why the turn waits, from the engine's first retry on. */
export function takeEngineRetry(run: RunningTurn, { message, at }: HostEffectOf<"retry">): void {
  if (!run.turn.open) return;
  const waitMs = Math.max(0, at - Date.now());
  run.turn.modelTrouble.retryAt = Date.now() + waitMs;
  if (waitMs > LONGEST_WAIT_MS) {
    const minutes = Math.round(waitMs / 60_000);
    const text = `The model service takes no requests now and asks to wait about ${minutes} minutes. Please retry then.`;
    const params = { minutes, detail: serviceWords(message) };
    run.fail(text, undefined, { force: true, facts: { code: "MODEL_RETRY_LATER", params, retried: true } });
    return;
  }
  const notice = {
    code: RETRY_NOTICES[retryReasonOf(message)],
    params: { seconds: Math.max(1, Math.round(waitMs / 1000)) },
    level: "progress",
    panel: true,
    replace: true,
    replacesCode: "longWait",
  } as const;
  run.ingest([{ type: "engine.notice", source: "opencode", payload: { notice } }]);
}

const RETRY_NOTICES = {
  unreachable: "retryUnreachable",
  unanswered: "retryUnanswered",
  rateLimited: "retryRateLimited",
  usedUp: "retryUsedUp",
  overloaded: "retryOverloaded",
  error: "retryAfterError",
} as const;

/**
 * For a request that the model service found too large. The engine mends that by itself, by shortening the context;
 * only when that doesn't help is it the turn's failure.
 */
export function takeOverflow(run: RunningTurn, raw: string, cause: Error): void {
  const trouble = run.turn.modelTrouble;
  trouble.overflows += 1;
  if (trouble.overflows > MOST_OVERFLOWS) run.fail(sanitizeError(raw), cause, { force: true });
  else trouble.unmendedOverflow = cause;
}

/** Only the end of the turn stops what the engine goes on with. The turn's engine session is not at fault, and stays. */
export function failForOverflow(run: RunningTurn, raw: string): void {
  const { code } = classifyAssistantError(raw) ?? {};
  run.fail(sanitizeError(raw), undefined, { force: true, facts: { code, retried: true } });
}

/**
 * A step whose result made the context too long again was lost with it: the model never saw what it read. It would take
 * the same step again, without end. The engine session is given up with it, and the next one gets the conversation's
 * earlier messages. A service that speaks of length may have meant another limit: its words tell.
 */
export function endFruitlessCompactions(run: RunningTurn, overflow?: Error): void {
  const steps = run.turn.stepsSinceCompaction;
  run.turn.stepsSinceCompaction = 0;
  if (steps === null || steps > 1) return;
  const cause = overflow ?? new Error("The request is too large for the model's context window.");
  run.fail(sanitizeError(cause.message), cause, { force: true });
}
