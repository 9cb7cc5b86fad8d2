import { once } from "node:events";
import type { Attachment, EngineNotice } from "../../../shared/records/index.ts";
import { buildLayeredEngineText, hasLayeredEngineText } from "../../engine-text/index.ts";
import type { ModelRoute } from "../../models/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { TurnInput } from "../../store/index.ts";
import type {
  FinalizePayload,
  TurnCore,
  TurnStartOptions,
  TurnStartRefusal,
  TurnState,
} from "../model/index.ts";
import { isCurrentTurnStart, startCancellationResult } from "./start-guard.ts";

/** A message that may become a turn. Nothing is stored or shown of it yet. */
export interface StartRequest {
  readonly core: TurnCore;
  readonly session: SessionRecord;
  readonly options: TurnStartOptions;
  readonly rawText: string;
  /** The message's row of the ledger, when it has waited in the queue. */
  readonly admitted: TurnInput | null;
  readonly project: ProjectRecord | null;
  /** What the user attached. */
  readonly attachments: readonly Attachment[];
  /** What the engine gets: also the documents that the text only names. */
  readonly files: readonly Attachment[];
}

export interface RoutedRequest extends StartRequest {
  readonly route: ModelRoute;
  readonly allowImageFileParts: boolean;
}

/** A turn that is being prepared. Id and generation tell after a wait whether it is still the current one. */
export interface StartingTurn extends RoutedRequest {
  readonly state: TurnState;
  readonly turnId: string;
  readonly generation: number;
  readonly startedAt: number;
  readonly admitted: TurnInput;
  readonly displayFiles: readonly Attachment[];
}

/** Ends the start where it stands, with its answer. Only the start itself catches it. */
export class StartEnded extends Error {
  readonly result: TurnStartRefusal;

  constructor(result: TurnStartRefusal) {
    super(result.error);
    this.name = "StartEnded";
    this.result = result;
  }
}

/** For waits before the turn has begun. */
export function mustNotBeCancelled({ core, session }: StartRequest): void {
  const cancelled = startCancellationResult(core, session.id);
  if (cancelled) throw new StartEnded(cancelled);
}

const isCurrent = ({ state, turnId, generation }: StartingTurn): boolean =>
  isCurrentTurnStart(state, turnId, generation);

/** For every wait after that: whoever ended or cleared the turn has also told its outcome. */
export function mustBeCurrent(turn: StartingTurn): void {
  if (isCurrent(turn)) return;
  throw new StartEnded({ ok: false, error: "TURN_START_ABORTED", staleStart: true, turnId: turn.turnId });
}

/**
 * For a download, or the engine's start, which go on after a stop. The turn's start does not wait for that: until it has
 * ended, the next message cannot start. `work` gets a way to report that falls silent with the turn.
 */
export async function unlessEnded<Result>(
  turn: StartingTurn,
  work: (notices: Pick<TurnCore, "_emitEngineNotice">) => Promise<Result>,
): Promise<Result> {
  mustBeCurrent(turn);
  const show = noticeSink(turn);
  const ended = once(turn.state.ended.signal, "abort");
  const result = work({ _emitEngineNotice: (_sessionId, notice) => notice && show(notice) });
  await Promise.race([result, ended]);
  mustBeCurrent(turn);
  return result;
}

/** Ends the turn as failed, then the start. */
export async function failTurn(
  { core, session }: StartingTurn,
  payload: FinalizePayload,
  answer: Omit<TurnStartRefusal, "ok">,
): Promise<never> {
  await core._finalize(session.id, "turn.failed", payload);
  throw new StartEnded({ ...answer, ok: false } as TurnStartRefusal);
}

/** Shows what a preparation reports, as long as the turn is there to show it in. */
export function noticeSink(turn: StartingTurn): (notice: EngineNotice) => void {
  return (notice) => {
    if (isCurrent(turn)) turn.core._emitEngineNotice(turn.session.id, notice);
  };
}

/**
 * The user's words as a text for the engine. Words that look like layers of ours are put into the user's own layer,
 * where they have no force; otherwise a pasted text could pose as the system.
 */
export function engineTextOfUser(text: string): string {
  return hasLayeredEngineText(text) ? buildLayeredEngineText({ userText: text }) : text;
}
