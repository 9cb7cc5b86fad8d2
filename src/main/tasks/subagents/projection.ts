/*
 * Follows the sub-agents of each conversation's current turn and reports them to the host as
 * snapshots and notices. Two streams feed it: the calls of the sub-agent tool and the events of
 * the sub-agent's own engine session, which meet in one child record under that session's id. Tool
 * steps, requests and errors are sent at once, while streamed text is gathered for a moment.
 * Timers for held text and for slow calls belong to the turn's record, and do nothing once another
 * turn has taken its place.
 */
import type {
  EngineNotice,
  SubagentEventItem,
  SubagentRecord,
  ToolRecord,
} from "../../../shared/records/index.ts";
import { isSubagentTool } from "../../../shared/turn/index.ts";
import { failsOpen } from "../fail-open.ts";
import type { TaskTurnOf, TurnRecords } from "../task-turn.ts";
import { Subagent } from "./subagent.ts";
import { childSessionOf, SLOW_SUBAGENT_MS, subagentTitle, VERY_SLOW_SUBAGENT_MS } from "./subagent-tool.ts";

/** Tells what the sub-agents of each conversation's turn do, and when one takes long. Nothing here throws. */
export interface SubagentProjection {
  /** For every tool call that starts or ends; all but those of the sub-agent tool are passed over. */
  syncFromTool(sessionId: string, tool: ToolRecord): void;
  /** `update.sessionId` is the sub-agent's engine session. */
  applyEvent(
    sessionId: string,
    update: { readonly sessionId: string; readonly events: readonly SubagentEventItem[] },
  ): void;
  /** At the end of a turn. */
  clearAllWatches(sessionId: string): void;
}

export interface SubagentProjectionHost {
  readonly turnOf: TaskTurnOf;
  emitSubagent(sessionId: string, subagent: SubagentRecord): void;
  emitEngineNotice(sessionId: string, notice: EngineNotice): void;
  onEngineError(sessionId: string, childSessionId: string, message: string): void;
}

/** A snapshot holds all that its sub-agent has done, so one for each piece of text would flood disk and page. */
const TEXT_GAP_MS = 250;
const SLOW_NOTICES = [
  ["subagentSlow", SLOW_SUBAGENT_MS],
  ["subagentVerySlow", VERY_SLOW_SUBAGENT_MS],
] as const;

const attempt = failsOpen("subagent-runtime-projection");

interface Child {
  readonly subagent: Subagent;
  /**
   * Zero until the first snapshot, so that a sub-agent's first text goes out without a wait.
   */
  sentAt: number;
  /** Runs while text waits to be sent. */
  held?: NodeJS.Timeout;
}

/** The sub-agents of one turn, by their engine session, and the timers of their calls, by call id. */
export interface TurnSubagents {
  readonly children: Map<string, Child>;
  readonly watches: Map<string, NodeJS.Timeout[]>;
}

export function createSubagentRuntimeProjection(
  turns: TurnRecords<TurnSubagents>,
  host: SubagentProjectionHost,
): SubagentProjection {
  const subagentsOf = (sessionId: string): TurnSubagents =>
    turns.get(sessionId) ?? turns.keep(sessionId, host.turnOf, { children: new Map(), watches: new Map() });

  // Either stream may come first, the call or the events, so whichever does creates the child and
  // the other finds it.
  function childOf(sessionId: string, childSessionId: string): Child {
    const { children } = subagentsOf(sessionId);
    const child = children.get(childSessionId) ?? { subagent: new Subagent(childSessionId), sentAt: 0 };
    children.set(childSessionId, child);
    return child;
  }

  /** The step is left out when the turn is over by then. */
  function later(sessionId: string, delay: number, stepName: string, step: () => void): NodeJS.Timeout {
    // The record's identity stands for the turn: a later turn has another object, so a timer left
    // over from this one finds a mismatch and skips its step. `unref` keeps a waiting timer from
    // holding the process open.
    const turn = turns.get(sessionId);
    const run = () => turns.get(sessionId) === turn && attempt(`subagent ${stepName} failed open: %s`, step);
    return setTimeout(run, delay).unref();
  }

  function send(sessionId: string, child: Child): void {
    // The snapshot about to go out already holds any waiting text, so the timer for that text
    // would only send the same again.
    clearTimeout(child.held);
    child.held = undefined;
    child.sentAt = Date.now();
    host.emitSubagent(sessionId, child.subagent.snapshot());
  }

  function sendText(sessionId: string, child: Child): void {
    // The waiting timer takes its snapshot when it fires, and so will include this text too.
    if (child.held) return;
    // Sent at 1000 and asked again at 1100, the wait is 150 ms. The minimum caps the wait at 250
    // ms should the clock be set back.
    const wait = Math.min(TEXT_GAP_MS, child.sentAt + TEXT_GAP_MS - Date.now());
    if (wait > 0) child.held = later(sessionId, wait, "event projection", () => send(sessionId, child));
    else send(sessionId, child);
  }

  function watch(sessionId: string, tool: ToolRecord): void {
    const { watches } = subagentsOf(sessionId);
    // Each report of a call drops its old timers first, so no call has two sets, and one that has
    // ended gets no more slow notices. A repeated "running" report starts the count anew.
    for (const timer of watches.get(tool.id) ?? []) clearTimeout(timer);
    watches.delete(tool.id);
    const tell = (notice: EngineNotice) => host.emitEngineNotice(sessionId, notice);
    if (tool.status === "running") {
      const timers = SLOW_NOTICES.map(([code, afterMs]) =>
        later(sessionId, afterMs, "watch notification", () => tell(slowNotice(tool, code, afterMs))),
      );
      watches.set(tool.id, timers);
    } else if (tool.durationMs && tool.durationMs >= SLOW_SUBAGENT_MS)
      tell(doneNotice(tool, tool.durationMs));
  }

  return {
    syncFromTool(sessionId, tool) {
      if (!isSubagentTool(tool)) return;
      // Comes before the session id is looked up, because a slow call is worth a notice even while
      // its session is unknown. It has its own attempt, so a failure here does not stop the
      // snapshot below.
      attempt("subagent watch scheduling failed open: %s", () => watch(sessionId, tool));
      const childSessionId = childSessionOf(tool);
      if (!childSessionId) return;
      attempt("subagent tool synchronization failed open: %s", () => {
        const child = childOf(sessionId, childSessionId);
        child.subagent.takeCall(tool);
        send(sessionId, child);
      });
    },

    applyEvent(sessionId, { sessionId: childSessionId, events }) {
      if (!childSessionId) return;
      attempt("subagent event projection failed open: %s", () => {
        const child = childOf(sessionId, childSessionId);
        for (const event of events) {
          child.subagent.takeEvent(event);
          if (event.kind !== "error") continue;
          // A nested attempt, so that a failing observer costs neither the remaining events of the
          // batch nor its snapshot.
          attempt("subagent engine error observer failed open: %s", () =>
            host.onEngineError(sessionId, childSessionId, event.message.slice(0, 500)),
          );
        }
        // One event of another kind is enough to send the whole batch at once, along with any text
        // held back before it.
        if (events.every(isTextOnly)) sendText(sessionId, child);
        else send(sessionId, child);
      });
    },

    clearAllWatches(sessionId) {
      // Reads the record without creating one. The timers must be cleared by hand, since `later`
      // lets them run as long as this record is the current one. Held text is dropped, not sent.
      const turn = turns.get(sessionId);
      if (!turn) return;
      for (const timer of [...turn.watches.values()].flat()) clearTimeout(timer);
      for (const { held } of turn.children.values()) clearTimeout(held);
      turn.watches.clear();
      turn.children.clear();
    },
  };
}

const isTextOnly = ({ kind }: SubagentEventItem): boolean =>
  kind === "text" || kind === "thinking" || kind === "usage";

function slowNotice(tool: ToolRecord, code: string, afterMs: number): EngineNotice {
  const detail = `子任务仍在运行：${subagentTitle(tool)}（已 ${afterMs / 1000} 秒）。正在等待 Tovix 子任务回传结果。`;
  return noticeAbout(tool, code, detail);
}

function doneNotice(tool: ToolRecord, durationMs: number): EngineNotice {
  const detail = `子任务完成：${subagentTitle(tool)}（${Math.round(durationMs / 1000)} 秒）。`;
  return { ...noticeAbout(tool, "subagentCompleted", detail), done: true };
}

/**
 * All notices about one call share the key made from its id, so "still running" gives way to
 * "done" instead of standing beside it.
 */
function noticeAbout({ id }: ToolRecord, code: string, detail: string): EngineNotice {
  return { code, detail, level: "progress", panel: true, replace: true, replacesCode: `subagent:${id}` };
}
