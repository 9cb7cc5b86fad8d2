import type { EngineNotice } from "../../../shared/records/index.ts";
import type { ParentClosureRecoveryPayload } from "../../../shared/runtime-events/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { CLAIM_LEASE_MS, type TurnInput } from "../../store/index.ts";
import { failsOpen } from "../fail-open.ts";
import { type Continuation, continuationOf, persistedSource, storedContinuation } from "./continuation.ts";
import { buildParentClosurePrompt, type ParentClosureSource, refuseParentClosure } from "./decision.ts";

/** `attempted` once the parent turn was claimed: nothing else may repeat that turn then. */
type ParentClosureResult =
  | { readonly ok: true; readonly attempted: true; readonly turnId: string }
  | { readonly ok: false; readonly attempted: boolean; readonly reason: string };

/**
 * Continues a task whose turn broke off after its tools had done part of the work. A turn is continued at most once,
 * also across a crash: its stored row is claimed first, and the continuation's turn id follows from that row.
 * Nothing here throws or rejects.
 */
export interface ParentClosureRecovery {
  /** Before the parent's end is recorded, so that a restart can take it up. */
  prepareParentClosureRecovery(sessionId: string, source: ParentClosureSource): void;
  maybeParentClosureRecovery(sessionId: string, source: ParentClosureSource): Promise<ParentClosureResult>;
  /** At a start: takes up what the last run of the application left. Visits no other conversation. */
  resumePendingParentClosures(): Promise<void>;
  close(): void;
}

export interface ParentClosureHost {
  /** Whether a newer message of the user's waits or has begun: the old request must not be carried out behind it. */
  hasNewerMessage(sessionId: string, sourceTurnId: string): boolean;
  /** Under no turn: the parent's events are closed. */
  emit(sessionId: string, payload: ParentClosureRecoveryPayload): void;
  emitNotice(sessionId: string, notice: EngineNotice): void;
  sendContinuation(
    sessionId: string,
    continuation: Continuation & {
      readonly turnId: string;
      readonly sourceTurnId: string;
      readonly sourceTaskCore: TurnInput["taskCore"];
      readonly guidance: string;
    },
  ): Promise<{ readonly ok: true } | { readonly ok: false; readonly error: string }>;
}

/** Why a turn was not continued whose task the user's next message goes on with. */
export const LEFT_TO_MESSAGE = "LEFT_TO_MESSAGE";

const NOTICE_CODE = "parentTaskClosureRecovery";
const NOTICE_DETAILS = {
  started: "检测到父任务尚未收尾，正在基于已有工具结果继续执行",
  dispatched: "已在原会话中继续执行，并将完成剩余验证",
  unavailable: "自动续跑未启动，本轮将保留失败原因并等待用户处理",
} as const;

const LOGGER = "parent-closure-recovery";
const attempt = failsOpen(LOGGER);

const keyOf = (sessionId: string, sourceTurnId: string) => ({
  sourceTurnId,
  recoveryKey: `parent-closure:${sessionId}:${sourceTurnId}`,
});

export function createParentClosureRecoveryRuntime(
  { tasks: store, turns: ledger }: Pick<SessionManager, "tasks" | "turns">,
  host: ParentClosureHost,
): ParentClosureRecovery {
  let secondScan: NodeJS.Timeout | undefined;

  function prepare(sessionId: string, source: ParentClosureSource): void {
    if (refuseParentClosure(source)) return;
    attempt("parent closure preparation failed open: %s", () =>
      store.prepareParentClosureRecovery(sessionId, {
        ...keyOf(sessionId, source.turnId ?? ""),
        source: persistedSource(source),
      }),
    );
  }

  function tell(sessionId: string, payload: ParentClosureRecoveryPayload): void {
    const { phase } = payload;
    host.emit(sessionId, payload);
    host.emitNotice(sessionId, {
      code: NOTICE_CODE,
      level: phase === "unavailable" ? "warning" : "progress",
      panel: true,
      replace: true,
      replacesCode: NOTICE_CODE,
      detail: NOTICE_DETAILS[phase],
    });
  }

  async function claimAndSend(
    sessionId: string,
    sourceTurnId: string,
    continuation: Continuation,
  ): Promise<ParentClosureResult> {
    const key = keyOf(sessionId, sourceTurnId);
    const claim = store.claimParentClosureRecovery(sessionId, key);
    if (!claim.ok) return { ok: false, attempted: false, reason: claim.reason };
    const { claimToken, recovery } = claim;
    const { recoveryTurnId } = recovery;
    // The application may have died between the send and the mark.
    const existing = ledger.getTurnInputByTurnId(sessionId, recoveryTurnId) !== null;
    if (!existing && host.hasNewerMessage(sessionId, sourceTurnId)) {
      const reason = LEFT_TO_MESSAGE;
      store.markParentClosureRecoveryUnavailable(sessionId, { ...key, claimToken, reason });
      return { ok: false, attempted: true, reason };
    }
    const about = { ...key, attempt: recovery.attemptCount, evidence: continuation.evidence };
    tell(sessionId, { ...about, phase: "started" });

    const reason = existing ? null : await send(sessionId, sourceTurnId, recoveryTurnId, continuation);
    if (reason) {
      store.markParentClosureRecoveryUnavailable(sessionId, { ...key, claimToken, reason });
      tell(sessionId, { ...about, phase: "unavailable", reason });
      return { ok: false, attempted: true, reason };
    }
    store.markParentClosureRecoveryDispatched(sessionId, { ...key, claimToken, recoveryTurnId });
    tell(sessionId, { ...about, phase: "dispatched", recoveryTurnId, ...(existing && { existing }) });
    return { ok: true, attempted: true, turnId: recoveryTurnId };
  }

  /** Answers why nothing was sent, or null. */
  async function send(sessionId: string, sourceTurnId: string, turnId: string, continuation: Continuation) {
    const sourceTaskCore = ledger.getTurnInputByTurnId(sessionId, sourceTurnId)?.taskCore ?? null;
    const guidance = buildParentClosurePrompt(continuation.evidence);
    const sent = await host.sendContinuation(sessionId, {
      ...continuation,
      turnId,
      sourceTurnId,
      sourceTaskCore,
      guidance,
    });
    return sent.ok ? null : sent.error || "DISPATCH_FAILED";
  }

  async function continueOnce(...parent: Parameters<typeof claimAndSend>): Promise<ParentClosureResult> {
    try {
      return await claimAndSend(...parent);
    } catch (error) {
      getLogger(LOGGER).warn("parent closure recovery failed open: %s", errorMessage(error));
      // The claim may stand, and a restart then continues the turn.
      return { ok: false, attempted: true, reason: "RECOVERY_ERROR" };
    }
  }

  async function resume(sessionId: string): Promise<void> {
    const pending = attempt("pending parent closure scan failed open: %s", () =>
      store.listPendingParentClosureRecoveries(sessionId),
    );
    for (const { sourceTurnId, source } of pending ?? [])
      await continueOnce(sessionId, sourceTurnId, storedContinuation(source));
  }

  return {
    prepareParentClosureRecovery: prepare,

    async maybeParentClosureRecovery(sessionId, source) {
      const reason = refuseParentClosure(source);
      if (reason) return { ok: false, attempted: false, reason };
      // Changes nothing, unless the first preparation failed.
      prepare(sessionId, source);
      return continueOnce(sessionId, source.turnId ?? "", continuationOf(source));
    },

    async resumePendingParentClosures() {
      const sessionIds = attempt("pending parent closure scan failed open: %s", () =>
        store.sessionsWithOpenParentClosures(),
      );
      if (!sessionIds?.length) return;
      const scan = () => Promise.all(sessionIds.map(resume));
      // A claim of the last run keeps its row until its lease has lapsed.
      secondScan = setTimeout(scan, CLAIM_LEASE_MS).unref();
      await scan();
    },

    close: () => clearTimeout(secondScan),
  };
}
