import { randomUUID } from "node:crypto";
import type { RuntimeEventBatch, SendAnswer } from "../../shared/channels/index.ts";
import { redactSecrets } from "../base/index.ts";
import type { EngineEventFrame, FirstEngine } from "../runtime/first-engine.ts";
import { findForeignEngineFiles } from "../runtime/policy/foreign-engine-files.ts";

interface Turn {
  id: string;
  sessionId: string;
  /** Parts of the assistant's messages that carry answer text. */
  textParts: Set<string>;
  stopped: boolean;
  ended: boolean;
}

export interface FirstTurnsOptions {
  engine: FirstEngine;
  workspace: string;
  push(batch: RuntimeEventBatch): void;
}

/** Runs one conversation's messages on the engine and tells the page what happens. */
export class FirstTurns {
  readonly #options: FirstTurnsOptions;
  #engineSession: string | undefined;
  #turn: Turn | undefined;
  #seq = 0;

  constructor(options: FirstTurnsOptions) {
    this.#options = options;
    options.engine.onEvent = (frame) => this.#receive(frame);
    options.engine.onExit = () => this.#end("turn.failed", "The agent engine ended unexpectedly.");
  }

  send(sessionId: string, text: string): SendAnswer {
    if (!text.trim()) return { ok: false, error: "EMPTY" };
    if (this.#turn)
      return { ok: false, error: "TURN_START_BUSY", detail: "The last message is still being answered." };
    const turn: Turn = {
      id: `turn_${randomUUID()}`,
      sessionId,
      textParts: new Set(),
      stopped: false,
      ended: false,
    };
    this.#turn = turn;
    this.#emit("user.committed", { text, files: null });
    this.#emit("turn.started", { text });
    void this.#run(turn, text).catch((error) => {
      if (this.#turn === turn)
        this.#end("turn.failed", redactSecrets(error instanceof Error ? error.message : String(error)));
    });
    return { ok: true, turnId: turn.id, sessionId };
  }

  async interrupt(): Promise<void> {
    const turn = this.#turn;
    if (!turn) return;
    turn.stopped = true;
    if (this.#engineSession) {
      const client = await this.#options.engine.client();
      await client.session.abort({ sessionID: this.#engineSession, directory: this.#options.workspace });
    }
    if (this.#turn === turn) this.#end("turn.interrupted");
  }

  async #run(turn: Turn, text: string): Promise<void> {
    const directory = this.#options.workspace;
    const foreign = findForeignEngineFiles(directory);
    if (foreign.length) {
      throw new Error(
        `This folder brings engine settings or plug-ins of its own, so the agent does not start here: ${foreign.join(", ")}`,
      );
    }
    const client = await this.#options.engine.client();
    if (!this.#engineSession) {
      const created = await client.session.create({ directory });
      if (!created.data)
        throw new Error(`The agent engine opened no session: ${JSON.stringify(created.error)}`);
      this.#engineSession = created.data.id;
    }
    if (turn.stopped) return;
    const sent = await client.session.promptAsync({
      sessionID: this.#engineSession,
      directory,
      parts: [{ type: "text", text }],
    });
    if (sent.error) throw new Error(`The agent engine refused the message: ${JSON.stringify(sent.error)}`);
  }

  #receive({ type, properties }: EngineEventFrame): void {
    const turn = this.#turn;
    if (!turn || properties?.sessionID !== this.#engineSession) return;
    if (type === "message.part.updated") this.#receivePart(turn, properties.part as Record<string, unknown>);
    else if (type === "message.part.delta" && turn.textParts.has(String(properties.partID)))
      this.#emit("assistant.delta", { text: properties.delta });
    else if (type === "permission.asked") void this.#refuse(properties);
    else if (type === "session.error") this.#end("turn.failed", failureText(properties.error));
    else if (type === "session.idle") this.#end(turn.stopped ? "turn.interrupted" : "turn.completed");
  }

  #receivePart(turn: Turn, part: Record<string, unknown>): void {
    // The text part of the user's own message comes whole; the assistant's begins empty and grows by deltas.
    if (part.type === "text" && part.text === "") turn.textParts.add(String(part.id));
    if (part.type !== "tool") return;
    const state = part.state as { status: string; input?: unknown };
    if (state.status === "running")
      this.#emit("tool.started", { id: part.callID, name: part.tool, input: state.input });
    if (state.status === "completed" || state.status === "error")
      this.#emit("tool.done", { id: part.callID, status: state.status });
  }

  async #refuse(request: EngineEventFrame["properties"]): Promise<void> {
    const client = await this.#options.engine.client();
    await client.permission.reply({
      requestID: String(request.id),
      directory: this.#options.workspace,
      reply: "reject",
      message: "Permissions can't be asked for yet.",
    });
    const detail = `Refused, since permissions can't be asked for yet: ${String(request.permission)} ${String(request.patterns ?? "")}`;
    this.#emit("engine.notice", { notice: { code: "PERMISSION_REFUSED", level: "warning", detail } });
  }

  #end(type: "turn.completed" | "turn.failed" | "turn.interrupted", assistant?: string): void {
    if (!this.#turn) return;
    this.#emit(type, { assistant });
    this.#turn = undefined;
  }

  #emit(type: string, payload: Record<string, unknown>): void {
    const turn = this.#turn;
    if (!turn) return;
    this.#seq += 1;
    const { id: turnId, sessionId } = turn;
    const event = {
      id: `evt_${randomUUID()}`,
      type,
      sessionId,
      turnId,
      seq: this.#seq,
      ts: Date.now(),
      payload,
    };
    this.#options.push({ sessionId, batchSeq: this.#seq, events: [event] });
  }
}

function failureText(error: unknown): string {
  const data = (error as { data?: { message?: unknown } } | undefined)?.data;
  return redactSecrets(typeof data?.message === "string" ? data.message : "The model gave no answer.");
}
