import type { SessionRecord } from "../../sessions/index.ts";
import type { QueueDispatchSelection, QueueItem, TurnCore, TurnStartResult } from "../model/index.ts";
import { guardLocalAssistantTurn, guardTurnStart, isWorkspaceVersionBusy } from "../start/index.ts";
import { dispatchInGate } from "./durable-dispatch.ts";
import { checkOwner } from "./owner-check.ts";

/** Starts a waiting message. Unless its skills must be read anew, the start is reserved before anyone else acts. */
export async function startQueuedItem(
  core: TurnCore,
  sessionId: string,
  item: QueueItem,
  selection: QueueDispatchSelection | null,
): Promise<TurnStartResult> {
  const { sessionManager, schedules, runnerPool } = core.services;
  const session = sessionManager.findById(sessionId);
  if (!session) return { ok: false, error: "NO_SESSION" };
  const owner = selection
    ? core._revalidateQueueDispatchSelection(selection)
    : checkOwner(core, sessionId, item.admittedTurnInput?.ownerScope);
  if (owner && !owner.ok) return owner;
  const { options, displayFiles, admittedTurnInput } = item;
  if (options.localAssistant) return startLocalItem(core, session, item, selection);

  // Before the start is reserved: a reservation that ends asks for the next pass at once.
  if (isWorkspaceVersionBusy(core, session))
    return { ok: false, retry: true, error: "WORKSPACE_VERSION_BUSY" };
  const hasRoom = !options.scheduledTaskRunId || schedules.canStartRun(options.scheduledTaskRunId);
  if (hasRoom === "unknown") return { ok: false, error: "SCHEDULED_RUN_UNKNOWN" };
  if (!hasRoom) return { ok: false, retry: true, error: "SCHEDULE_CAPACITY" };
  const runner = runnerPool.get(sessionId);
  if (runner?.isBusy()) {
    // A compaction has its own time limit: its runner must not be taken for one that hangs.
    const error = core.contextCompactionRuntime.isCompacting(sessionId)
      ? "CONTEXT_COMPACTING"
      : "RUNNER_BUSY";
    return { ok: false, retry: true, error };
  }
  return guardTurnStart(core, session, item.text, item.files, {
    ...options,
    fromQueue: true,
    spawnEngine: options.spawnEngine !== false,
    displayFiles,
    admittedTurnInput,
    queueSelection: selection,
  });
}

/** No engine dispatch follows, so the row is claimed here. */
async function startLocalItem(
  core: TurnCore,
  session: SessionRecord,
  item: QueueItem,
  selection: QueueDispatchSelection | null,
): Promise<TurnStartResult> {
  const { id: sessionId } = session;
  const admitted = item.admittedTurnInput;
  if (!admitted) return { ok: false, error: "MISSING_ADMISSION", staleAdmission: true };
  const claim = dispatchInGate(core, () => {
    const owner = selection && core._revalidateQueueDispatchSelection(selection);
    return owner && !owner.ok ? owner : core._claimTurnDispatch(session, admitted);
  });
  if (!claim.ok && "error" in claim) return claim;
  if (!claim.ok) {
    const { reason, outcomeUnknown, turn } = claim;
    if (outcomeUnknown && turn) core._recordDispatchOutcomeUnknown(sessionId, turn, reason);
    return { ok: false, error: reason, outcomeUnknown, staleAdmission: !outcomeUnknown };
  }
  const { attemptId: dispatchAttemptId, turn: admittedTurnInput } = claim;
  item.admittedTurnInput = admittedTurnInput;
  item.dispatchAttemptId = dispatchAttemptId;
  const { turnId } = admittedTurnInput;
  core._injectTurnDispatchFault("after_dispatch_claim", { sessionId, turnId, dispatchAttemptId });
  const { localAssistant, modelSelection, recordUser } = item.options;
  return guardLocalAssistantTurn(core, session, item.text, item.files, {
    ...localAssistant,
    fromQueue: true,
    recordUser,
    displayFiles: item.displayFiles,
    admittedTurnInput,
    dispatchAttemptId,
    queueSelection: selection,
    modelSelection,
  });
}
