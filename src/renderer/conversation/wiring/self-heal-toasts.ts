import type { RuntimeEvent } from "../../../shared/runtime-events/index.ts";
import { showToast, t } from "../../base/index.ts";

const RETRY_MS = 6000;
const NOTICE_MS = 7000;

/** Why a turn that has just ended is running again. */
const RETRY_TEXTS: Readonly<Record<string, string>> = {
  tool_call_rescue: "toast.toolCallRescueRetry",
  evidence_verify_retry: "toast.evidenceVerifyRetry",
  document_verify_retry: "toast.documentVerifyRetry",
  empty_completion_retry: "toast.emptyCompletionRetry",
  truncated_turn_retry: "toast.truncatedTurnRetry",
  runner_terminated_retry: "toast.runnerTerminatedRetry",
  runner_start_retry: "toast.runnerStartRetry",
};

/** Tells of turns that were started again without the person's doing, also in conversations out of sight. */
export function handleSelfHealRetryEvents(events: readonly RuntimeEvent[]): void {
  for (const { type, payload } of events) {
    if (type === "turn.self_heal_retry")
      showToast(t(RETRY_TEXTS[payload.kind ?? ""] ?? "toast.modelSelfHealRetry"), "info", RETRY_MS);
    else if (type === "turn.self_heal_notice" && payload.kind === "probe_no_change")
      showToast(t("toast.selfHealProbeNoChange"), "info", NOTICE_MS);
  }
}
