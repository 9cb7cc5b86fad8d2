/*
 * Takes a message for a conversation, runs it on the engine and stores how it ended. The map of
 * open turns ties it together: `send` adds a turn once it is saved, and `#end` removes it.
 * Whatever arrives later, from the engine or from the turn's own start, is checked against that
 * map and dropped if the turn is no longer there. `send` answers at once, while `#run` goes on in
 * the background and reports its failures through `#end`.
 */
import { randomUUID } from "node:crypto";
import type { SendAnswer } from "../../shared/channels/index.ts";
import { errorMessage, getLogger, redactSecrets } from "../base/index.ts";
import type { RuntimeDraft } from "../runtime/events/index.ts";
import type { EngineHost } from "../runtime/provision/index.ts";
import type { OpencodeAgentSession, RunnerDonePayload, RunnerOrchestrator } from "../runtime/runner/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { RuntimeEventBus } from "./events/index.ts";
import type { EventDraft } from "./model/index.ts";

type Ending = "turn.completed" | "turn.failed" | "turn.interrupted" | "turn.stalled";

interface Turn {
  readonly id: string;
  readonly sessionId: string;
  readonly ownerScope: string;
  readonly attemptId: string;
  /**
   * Null until the message is claimed for sending; `interrupt` uses this to decide whether there
   * is an engine to stop.
   */
  runner: OpencodeAgentSession | null;
  answer: string;
  stopped: boolean;
}

export interface FirstTurnsOptions {
  sessions: SessionManager;
  events: RuntimeEventBus;
  engine: Pick<EngineHost, "diagnoseSendBlocker" | "ensureSessionRunner">;
}

const log = getLogger("turns");
const isEvent = (draft: RuntimeDraft): draft is Exclude<RuntimeDraft, { type: "runtime.control" }> =>
  draft.type !== "runtime.control";

/**
 * Runs messages on the engine, one at a time in each conversation. A message is in the ledger and in its
 * conversation before the sender hears that it was taken; it goes to the engine once.
 */
export class FirstTurns implements RunnerOrchestrator {
  readonly #options: FirstTurnsOptions;
  /**
   * Keyed by conversation, which is what limits each to one open turn.
   */
  readonly #turns = new Map<string, Turn>();

  constructor(options: FirstTurnsOptions) {
    this.#options = options;
  }

  /**
   * Nothing in here awaits, so two calls for one conversation cannot both pass the check for an
   * open turn.
   */
  send(sessionId: string, text: string): SendAnswer {
    const { sessions, engine } = this.#options;
    if (!text.trim()) return { ok: false, error: "EMPTY" };
    if (this.#turns.has(sessionId))
      return { ok: false, error: "TURN_START_BUSY", detail: "The last message is still being answered." };
    const owner = sessions.turns.resolveTurnOwnerScope(sessionId);
    if (!owner.ok) return { ok: false, error: owner.error };
    const blocker = engine.diagnoseSendBlocker(sessionId);
    if (blocker) return { ok: false, ...blocker };

    const turn: Turn = {
      id: `turn_${randomUUID()}`,
      sessionId,
      ownerScope: owner.ownerScope,
      attemptId: randomUUID(),
      runner: null,
      answer: "",
      stopped: false,
    };
    try {
      // Ledger row and message are written together or not at all. If this throws, the turn is not
      // in the map yet and the conversation stays free.
      sessions.stores().db.transaction(() => {
        sessions.turns.admitTurnInput(sessionId, { turnId: turn.id, delivery: "direct", userText: text });
        sessions.pushMessageTo(sessionId, "user", text, null, { turnId: turn.id });
      })();
    } catch (error) {
      log.warn("message not taken: %s", errorMessage(error));
      return { ok: false, error: "NOT_SAVED", detail: errorMessage(error) };
    }
    this.#turns.set(sessionId, turn);
    this.#emit(turn, [
      { type: "user.committed", payload: { text, files: null } },
      { type: "turn.started", payload: { text } },
    ]);
    // Not awaited, as the sender already has an answer. The reason becomes part of the stored
    // text, so secrets are redacted first.
    void this.#run(turn, text).catch((error) => this.#end(turn, "turn.failed", redactSecrets(errorMessage(error))));
    return { ok: true, turnId: turn.id, sessionId };
  }

  isBusy(sessionId: string | null): boolean {
    return this.#turns.has(sessionId ?? "");
  }

  /**
   * With a runner the turn stays open until the runner reports back, which keeps the text it still
   * delivers. Without one the turn ends here, and `#run` notices that when its wait is over.
   */
  interrupt(sessionId: string): void {
    const turn = this.#turns.get(sessionId);
    if (!turn) return;
    turn.stopped = true;
    if (turn.runner) turn.runner.interrupt();
    else this.#end(turn, "turn.interrupted");
  }

  runnerOf(sessionId: string): OpencodeAgentSession | null {
    return this.#turns.get(sessionId)?.runner ?? null;
  }

  /** Ends what runs, so that the next start finds no turn of unknown outcome. */
  close(): void {
    // `#end` deletes from the map during the loop, which a JavaScript Map allows.
    for (const turn of this.#turns.values()) this.#end(turn, "turn.interrupted");
  }

  /**
   * The answer is gathered from the deltas as they pass, so a turn that is cut off still has its
   * text. Control drafts are not passed on as events.
   */
  ingest(sessionId: string, drafts: readonly RuntimeDraft[]): void {
    const turn = this.#turns.get(sessionId);
    if (!turn) return;
    for (const draft of drafts) if (draft.type === "assistant.delta") turn.answer += draft.payload.text;
    this.#emit(turn, drafts.filter(isEvent));
  }

  notifyRunnerDone(sessionId: string, done: RunnerDonePayload): void {
    const turn = this.#turns.get(sessionId);
    if (!turn) return;
    // A full output replaces the gathered text; without one the deltas stand.
    if (done.output) turn.answer = done.output;
    // The order decides mixed reports: a stall that carries an error ends as stalled, with that
    // error as its reason.
    if (done.interrupted) this.#end(turn, "turn.interrupted");
    else if (done.stalled) this.#end(turn, "turn.stalled", done.error ?? "The answer came to a standstill.");
    else if (done.error) this.#end(turn, "turn.failed", done.error);
    else this.#end(turn, "turn.completed");
  }

  notifyRunnerError(sessionId: string, message: string): void {
    const turn = this.#turns.get(sessionId);
    if (turn) this.#end(turn, "turn.failed", message);
  }

  async #run(turn: Turn, text: string): Promise<void> {
    const { sessions, engine } = this.#options;
    const { id: turnId, sessionId, attemptId, ownerScope } = turn;
    const ensured = await engine.ensureSessionRunner(sessionId, { spawn: true, turnId });
    // The turn may have been stopped while the runner was being made ready. Going on would send a
    // message whose turn has ended.
    if (!this.#isCurrent(turn)) return;
    if (!ensured.runner) throw new Error(ensured.detail ?? ensured.error);
    // Claimed before sending, so a message that the ledger refuses never reaches the engine.
    const claimed = sessions.turns.claimTurnInputDispatch(sessionId, turnId, { attemptId, ownerScope });
    if (!claimed?.ok) throw new Error(`The message was not sent: ${claimed?.reason ?? "NO_SESSION"}`);
    // Set before the send, so that a stop from here on goes to the runner.
    turn.runner = ensured.runner;
    if (!ensured.runner.sendUserMessage({ text, turnId, attemptId }))
      throw new Error("The engine is still busy with the message before.");
    sessions.turns.markTurnInputPromoted(turnId, { dispatchAttemptId: attemptId });
  }

  /** What the conversation keeps of the turn and the ledger's word on it are stored together. */
  #end(turn: Turn, ending: Ending, reason?: string): void {
    // Makes a second end harmless, for instance when `#run` fails after the turn was stopped.
    if (!this.#isCurrent(turn)) return;
    this.#turns.delete(turn.sessionId);
    const { sessions, events } = this.#options;
    // With the answer "Half" and a reason, the text is "Half", a blank line and the reason. Empty
    // parts are left out.
    const text = [turn.answer.trim(), reason].filter(Boolean).join("\n\n");
    const failed = ending === "turn.failed" || ending === "turn.stalled";
    const record = { turnId: turn.id, terminal: ending, assistantText: text };
    // A failed save is logged and the end is still announced, so the page does not wait for it.
    // The turn has left the map by then.
    try {
      sessions.stores().db.transaction(() => {
        // A turn that ends without text, such as one stopped early, leaves no assistant message.
        if (text) {
          const extra = { turnId: turn.id, failed, record };
          sessions.pushMessageTo(turn.sessionId, "assistant", text, null, extra);
        }
        this.#closeInput(turn, ending);
      })();
    } catch (error) {
      log.error("the end of a turn was not saved: %s", errorMessage(error));
    }
    this.#emit(turn, [{ type: ending, payload: { assistant: text, failed, reason, record } }]);
    events.flush();
  }

  #closeInput(turn: Turn, ending: Ending): void {
    const { sessions } = this.#options;
    const { ownerScope, sessionId, id: turnId } = turn;
    const row = sessions.turns.getTurnInputByTurnId(sessionId, turnId);
    if (!row) return;
    // Attempt and status come from the row as it stands, so a turn can be closed whether or not it
    // was claimed.
    const claim = {
      ownerScope,
      sessionId,
      turnId,
      dispatchAttemptId: row.dispatchAttemptId,
      fromStatuses: [row.status],
    };
    const closed = sessions.turns.markTurnInputTerminal(claim, ending);
    if (!closed.ok) log.warn("turn %s stays open in the ledger: %s", turnId, closed.reason);
  }

  /**
   * Compares the object itself, so a newer turn in the same conversation does not pass for this
   * one.
   */
  #isCurrent(turn: Turn): boolean {
    return this.#turns.get(turn.sessionId) === turn;
  }

  #emit(turn: Turn, drafts: readonly EventDraft[]): void {
    // The turn's own id overrides one in the draft, while a source given by the draft is kept.
    const named = drafts.map((draft) => ({ ...draft, turnId: turn.id, source: draft.source ?? "orchestrator" }));
    this.#options.events.emitBatch(turn.sessionId, named);
  }
}
