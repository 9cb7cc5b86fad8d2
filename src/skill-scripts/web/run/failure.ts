/*
 * Turns a failure of a run into the members that its answer shares between the HTTP and the
 * browser runner. The failure's code decides whether the learned flow counts as stale, and code
 * and operation type together choose the recovery hints. The run's count of begun writes overrides
 * staleness and adds a warning.
 */
import { type Failure, type Run, targetDescriptor } from "./run.ts";
import texts from "./texts.json" with { type: "json" };

const STALE_CODE_TO_SIGNAL: Partial<Record<Failure["code"], string>> = {
  API_STATUS_MISMATCH: "api_status_mismatch",
  API_401: "api_401",
  API_403: "api_403",
  API_404: "api_404",
  LOCATOR_NOT_FOUND: "locator_not_found",
};

export const hasStaleSignal = ({ code }: Failure) => code in STALE_CODE_TO_SIGNAL;

/** Whoever is told "stale" signs in and runs the plan again, so after a write no failure is stale. */
function classifyStale({ code }: Failure, { plan, writes }: Run) {
  const signal = STALE_CODE_TO_SIGNAL[code] ?? "";
  // A plan without staleSignals accepts all of them. One that lists only "api_404" is not stale
  // after an API_401.
  const isListed = !plan.staleSignals?.length || plan.staleSignals.includes(signal);
  const stale = signal !== "" && isListed && writes.begun === 0;
  return { stale, staleSignal: stale ? signal : "", relearnRecommended: stale };
}

/**
 * The order matters: a request that failed with API_403 gets the hints for API answers, and only
 * one without such a code counts as unanswered.
 */
function recoveryHints({ code, operation }: Failure): string[] {
  const { recovery } = texts;
  if (code === "CERTIFICATE_NOT_TRUSTED") return recovery.certificate;
  if (code.startsWith("API_")) return recovery.api;
  if (operation.type === "apiRequest") return recovery.unanswered;
  if (code === "LOCATOR_NOT_FOUND") return recovery.locator;
  if (code === "ASSERT_TEXT_FAILED") return recovery.text;
  return operation.type === "waitForResponse" ? recovery.response : recovery.other;
}

/** The members that the failure answers of both runners have. */
export function describeFailure(failure: Failure, run: Run) {
  const { code, message, operation, index } = failure;
  // Begun, not completed: a write that got no answer may still have taken effect.
  const mayHaveWritten = run.writes.begun > 0;
  return {
    code: code || "WEB_ACTION_FAILED",
    message,
    ...classifyStale(failure, run),
    ...(mayHaveWritten && { mayHaveWritten }),
    failedOperation: {
      index,
      type: operation.type,
      risk: operation.risk,
      target: targetDescriptor(operation),
    },
    recovery: [...(mayHaveWritten ? texts.recovery.mayHaveWritten : []), ...recoveryHints(failure)],
  };
}
