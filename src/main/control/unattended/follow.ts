import { EVENT_PAGE_SIZE, type UnattendedEnd, type UnattendedLine } from "../../../shared/control/index.ts";
import type { StoredRuntimeEvent } from "../../store/index.ts";
import type { SendResult } from "../../turn/index.ts";
import { waitForEvents } from "../events.ts";
import type { ControlContext } from "../types.ts";
import { cancelled, endOf, failed, obstacleOf, SUCCEEDED } from "./endings.ts";

/** A message that is taken out of the queue leaves no event of its own, so its turn is looked for this often. */
const LOOK_MS = 1_000;

type Write = (line: UnattendedLine) => void;

interface Run {
  readonly sessionId: string;
  readonly timeoutMs: number;
  /** How often the model may be called; 0 for no limit. */
  readonly maxTurns: number;
  readonly hangUp: AbortSignal;
  readonly write: Write;
  send(): Promise<SendResult>;
}

/** Hands on the events of one message's turn, and of the turns that silently repeat or continue it. */
export async function followRun(context: ControlContext, run: Run): Promise<UnattendedEnd> {
  const follower = new Follower(context, run);
  const leave = () => follower.stop(cancelled("CANCELLED: the caller has gone"));
  const expire = () => follower.stop(cancelled(`CANCELLED: not finished within ${run.timeoutMs} ms`));
  const timer = run.timeoutMs > 0 ? setTimeout(expire, run.timeoutMs) : undefined;
  run.hangUp.addEventListener("abort", leave);
  try {
    return await follower.follow();
  } finally {
    clearTimeout(timer);
    run.hangUp.removeEventListener("abort", leave);
  }
}

export function replayConversation(context: ControlContext, sessionId: string, write: Write): UnattendedEnd {
  for (let afterSeq = 0; ; ) {
    const page = context.sessions.getRuntimeEvents(sessionId, { afterSeq, limit: EVENT_PAGE_SIZE });
    for (const event of page) write(lineOf(event, ""));
    const last = page.at(-1);
    if (!last) return SUCCEEDED;
    afterSeq = last.seq;
  }
}

const lineOf = (event: StoredRuntimeEvent, taskRunId: string): UnattendedLine => ({
  event: { ...event, cursor: event.seq, taskRunId },
});

class Follower {
  readonly #context: ControlContext;
  readonly #run: Run;
  #cursor: number;
  #turnId = "";
  #modelCalls = 0;
  /** Why the run was stopped. It stands in place of the turn's own "interrupted". */
  #stopped: UnattendedEnd | null = null;

  constructor(context: ControlContext, run: Run) {
    this.#context = context;
    this.#run = run;
    this.#cursor = context.sessions.getLastRuntimeEventSeq(run.sessionId);
  }

  stop(why: UnattendedEnd): void {
    this.#stopped ??= why;
    if (this.#turnId) this.#context.turns.cancelTurn(this.#run.sessionId, this.#turnId);
  }

  async follow(): Promise<UnattendedEnd> {
    const { sessionId, send, write } = this.#run;
    const sent = await send();
    if (!sent.ok) return failed(sent.error, sent.detail ?? "");
    let end = failed("TURN_REQUIRED", "");
    for (
      let turnId = sent.turnId;
      turnId;
      turnId = await this.#context.turns.successorOf(sessionId, turnId)
    ) {
      this.#turnId = turnId;
      write({ following: { sessionId, turnId } });
      if (this.#stopped) this.stop(this.#stopped);
      else this.#allowModelCall();
      end = await this.#followTurn();
      if (this.#isDeleted()) return cancelled("CANCELLED: the conversation was deleted");
    }
    return end === SUCCEEDED ? end : (this.#stopped ?? end);
  }

  /** The turn of a deleted conversation never tells of its end. */
  #isDeleted(): boolean {
    return !this.#context.sessions.findById(this.#run.sessionId);
  }

  async #followTurn(): Promise<UnattendedEnd> {
    const { sessionId, hangUp } = this.#run;
    const { turns } = this.#context;
    while (!hangUp.aborted && !this.#isDeleted()) {
      // Asked before the read, which then holds the end of a turn that is over.
      const isOpen = turns.isOpenTurn(sessionId, this.#turnId);
      const page = await waitForEvents(this.#context, sessionId, this.#cursor, LOOK_MS, hangUp);
      if (!isOpen && page.length === 0) break;
      for (const event of page) {
        const end = this.#take(event);
        if (end) return end;
      }
    }
    return cancelled("CANCELLED: the message was taken back");
  }

  /** Other turns of the conversation are the user's own, and none of the caller's business. */
  #take(event: StoredRuntimeEvent): UnattendedEnd | null {
    this.#cursor = event.seq;
    if (event.turnId !== this.#turnId) return null;
    this.#run.write(lineOf(event, this.#context.taskRunIdOf(event.sessionId, this.#turnId)));
    if (event.type === "usage.updated") {
      this.#modelCalls += 1;
      if (event.payload.stopReason === "tool-calls") this.#allowModelCall();
    }
    const obstacle = obstacleOf(event);
    if (obstacle) this.stop(obstacle);
    return endOf(event);
  }

  /** At its last step the engine only tells the model to finish, and calls one that does not again and again. */
  #allowModelCall(): void {
    const { maxTurns } = this.#run;
    if (maxTurns > 0 && this.#modelCalls >= maxTurns)
      this.stop(failed("MAX_TURNS", `not finished within ${maxTurns} calls of the model`));
  }
}
