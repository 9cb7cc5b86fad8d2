import { randomUUID } from "node:crypto";
import type { RuntimeEventBatch, SendAnswer } from "../../shared/channels/index.ts";
import { errorMessage, getLogger, redactSecrets } from "../base/index.ts";
import type { EngineEventFrame, FirstEngine } from "../runtime/first-engine.ts";
import { findForeignEngineFiles } from "../runtime/policy/foreign-engine-files.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { TurnInput } from "../store/turn-inputs/index.ts";
import { FirstEvents } from "./first-events.ts";

type Ending = "turn.completed" | "turn.failed" | "turn.interrupted";

interface Turn {
  readonly id: string;
  readonly sessionId: string;
  readonly ownerScope: string;
  readonly workspace: string;
  readonly attemptId: string;
  engineSession: string | null;
  /** Parts of the assistant's messages that carry answer text. */
  readonly textParts: Set<string>;
  answer: string;
  stopped: boolean;
}

export interface FirstTurnsOptions {
  engine: FirstEngine;
  sessions: SessionManager;
  /** The folder in which a conversation works. */
  workspaceOf(sessionId: string): string;
  push(batch: RuntimeEventBatch): void;
}

const log = getLogger("turns");

/**
 * Runs messages on the engine, one at a time in each conversation. A message is in the ledger and in its
 * conversation before the sender hears that it was taken; it goes to the engine once.
 */
export class FirstTurns {
  readonly #options: FirstTurnsOptions;
  readonly #events: FirstEvents;
  readonly #turns = new Map<string, Turn>();

  constructor(options: FirstTurnsOptions) {
    this.#options = options;
    this.#events = new FirstEvents(options.sessions, options.push);
    options.engine.onEvent = (frame) => this.#receive(frame);
    options.engine.onExit = () => {
      for (const turn of this.#turns.values())
        this.#end(turn, "turn.failed", "The agent engine ended unexpectedly.");
    };
  }

  send(sessionId: string, text: string): SendAnswer {
    const { sessions } = this.#options;
    if (!text.trim()) return { ok: false, error: "EMPTY" };
    if (this.#turns.has(sessionId))
      return { ok: false, error: "TURN_START_BUSY", detail: "The last message is still being answered." };
    const owner = sessions.turns.resolveTurnOwnerScope(sessionId);
    if (!owner.ok) return { ok: false, error: owner.error };

    const turn: Turn = {
      id: `turn_${randomUUID()}`,
      sessionId,
      ownerScope: owner.ownerScope,
      workspace: this.#options.workspaceOf(sessionId),
      attemptId: randomUUID(),
      engineSession: null,
      textParts: new Set(),
      answer: "",
      stopped: false,
    };
    try {
      sessions.stores().db.transaction(() => {
        sessions.turns.admitTurnInput(sessionId, { turnId: turn.id, delivery: "direct", userText: text });
        sessions.pushMessageTo(sessionId, "user", text, null, { turnId: turn.id });
      })();
    } catch (error) {
      log.warn("message not taken: %s", errorMessage(error));
      return { ok: false, error: "NOT_SAVED", detail: errorMessage(error) };
    }
    this.#turns.set(sessionId, turn);
    this.#emit(turn, "user.committed", { text, files: null });
    this.#emit(turn, "turn.started", { text });
    this.#events.flush();
    void this.#run(turn, text).catch((error) =>
      this.#end(turn, "turn.failed", redactSecrets(errorMessage(error))),
    );
    return { ok: true, turnId: turn.id, sessionId };
  }

  isBusy(sessionId: string | null): boolean {
    return this.#turns.has(sessionId ?? "");
  }

  async interrupt(sessionId: string): Promise<void> {
    const turn = this.#turns.get(sessionId);
    if (!turn) return;
    turn.stopped = true;
    if (turn.engineSession) {
      const client = await this.#options.engine.client();
      await client.session.abort({ sessionID: turn.engineSession, directory: turn.workspace });
    }
    this.#end(turn, "turn.interrupted");
  }

  /** Ends what runs, so that the next start finds no turn of unknown outcome. */
  close(): void {
    for (const turn of this.#turns.values()) this.#end(turn, "turn.interrupted");
  }

  async #run(turn: Turn, text: string): Promise<void> {
    const foreign = findForeignEngineFiles(turn.workspace);
    if (foreign.length) {
      throw new Error(
        `This folder brings engine settings or plug-ins of its own, so the agent does not start here: ${foreign.join(", ")}`,
      );
    }
    const client = await this.#options.engine.client();
    const engineSession = await this.#engineSession(turn);
    if (!this.#isCurrent(turn) || turn.stopped) return;
    turn.engineSession = engineSession;
    const claim = { attemptId: turn.attemptId, ownerScope: turn.ownerScope };
    const claimed = this.#options.sessions.turns.claimTurnInputDispatch(turn.sessionId, turn.id, claim);
    if (!claimed?.ok) throw new Error(`The message was not sent: ${claimed?.reason ?? "NO_SESSION"}`);
    const sent = await client.session.promptAsync({
      sessionID: engineSession,
      directory: turn.workspace,
      parts: [{ type: "text", text }],
    });
    if (sent.error) throw new Error(`The agent engine refused the message: ${JSON.stringify(sent.error)}`);
    this.#options.sessions.turns.markTurnInputPromoted(turn.id, { dispatchAttemptId: turn.attemptId });
  }

  /** Continues what the engine knows of the conversation. Only a definite "not found" starts anew. */
  async #engineSession({ sessionId, workspace: directory }: Turn): Promise<string> {
    const { engine, sessions } = this.#options;
    const client = await engine.client();
    const known = sessions.findById(sessionId)?.agentResumeId;
    if (known) {
      const found = await client.session.get({ sessionID: known, directory });
      if (found.data) return found.data.id;
      if (found.response?.status !== 404)
        throw new Error(
          `The agent engine could not continue the conversation: ${JSON.stringify(found.error)}`,
        );
    }
    const created = await client.session.create({ directory });
    if (!created.data)
      throw new Error(`The agent engine opened no session: ${JSON.stringify(created.error)}`);
    sessions.setAgentResumeId(sessionId, created.data.id);
    return created.data.id;
  }

  #receive({ type, properties }: EngineEventFrame): void {
    const turn = [...this.#turns.values()].find(
      ({ engineSession }) => engineSession && engineSession === properties?.sessionID,
    );
    if (!turn) return;
    if (type === "message.part.updated") this.#receivePart(turn, properties.part as Record<string, unknown>);
    else if (type === "message.part.delta" && turn.textParts.has(String(properties.partID))) {
      turn.answer += String(properties.delta);
      this.#emit(turn, "assistant.delta", { text: properties.delta });
    } else if (type === "permission.asked")
      void this.#refuse(turn, properties).catch((error) => log.warn(error));
    else if (type === "session.error") this.#end(turn, "turn.failed", failureText(properties.error));
    else if (type === "session.idle") this.#end(turn, turn.stopped ? "turn.interrupted" : "turn.completed");
  }

  #receivePart(turn: Turn, part: Record<string, unknown>): void {
    // The text part of the user's own message comes whole; the assistant's begins empty and grows by deltas.
    if (part.type === "text" && part.text === "") turn.textParts.add(String(part.id));
    if (part.type !== "tool") return;
    const state = part.state as { status: string; input?: unknown };
    if (state.status === "running")
      this.#emit(turn, "tool.started", { id: part.callID, name: part.tool, input: state.input });
    if (state.status === "completed" || state.status === "error")
      this.#emit(turn, "tool.done", { id: part.callID, status: state.status });
  }

  async #refuse(turn: Turn, request: EngineEventFrame["properties"]): Promise<void> {
    const client = await this.#options.engine.client();
    await client.permission.reply({
      requestID: String(request.id),
      directory: turn.workspace,
      reply: "reject",
      message: "Permissions can't be asked for yet.",
    });
    const detail = `Refused, since permissions can't be asked for yet: ${String(request.permission)} ${String(request.patterns ?? "")}`;
    this.#emit(turn, "engine.notice", { notice: { code: "PERMISSION_REFUSED", level: "warning", detail } });
  }

  /** What the conversation keeps of the turn, the ledger's word on it and the event are stored together. */
  #end(turn: Turn, ending: Ending, reason?: string): void {
    if (!this.#isCurrent(turn)) return;
    this.#turns.delete(turn.sessionId);
    const { sessions } = this.#options;
    const text = [turn.answer, reason].filter(Boolean).join("\n\n");
    const failed = ending === "turn.failed";
    const record = { turnId: turn.id, terminal: ending, assistantText: text };
    this.#emit(turn, ending, { assistant: text, failed, reason, record });
    try {
      sessions.stores().db.transaction(() => {
        const row = sessions.turns.getTurnInputByTurnId(turn.sessionId, turn.id);
        if (text)
          sessions.pushMessageTo(turn.sessionId, "assistant", text, null, {
            turnId: turn.id,
            failed,
            record,
          });
        if (row) this.#close(turn, row, ending);
      })();
    } catch (error) {
      log.error("the end of a turn was not saved: %s", errorMessage(error));
    }
    this.#events.flush();
  }

  #close(turn: Turn, row: TurnInput, ending: Ending): void {
    const { ownerScope, sessionId, id: turnId } = turn;
    const dispatchAttemptId = row.dispatchAttemptId;
    const claim = { ownerScope, sessionId, turnId, dispatchAttemptId, fromStatuses: [row.status] };
    const closed = this.#options.sessions.turns.markTurnInputTerminal(claim, ending);
    if (!closed.ok) log.warn("turn %s stays open in the ledger: %s", turnId, closed.reason);
  }

  #isCurrent(turn: Turn): boolean {
    return this.#turns.get(turn.sessionId) === turn;
  }

  #emit(turn: Turn, type: string, payload: Record<string, unknown>): void {
    this.#events.add(turn.sessionId, turn.id, type, payload);
  }
}

function failureText(error: unknown): string {
  const data = (error as { data?: { message?: unknown } } | undefined)?.data;
  return redactSecrets(typeof data?.message === "string" ? data.message : "The model gave no answer.");
}
