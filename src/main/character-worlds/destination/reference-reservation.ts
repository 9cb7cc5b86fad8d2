/*
 * Tracks one reserved file through a small state machine and turns its operations into requests to
 * the helper. Writing, committing and releasing need the open state. A commit moves to committing
 * and ends as committed, as open again after a definite failure, or as undetermined when no answer
 * came in time or the helper stopped; reconciling then waits for the same answer. Once committed
 * or released, the reservation drops out of its broker's set.
 */
import { withinTime } from "../../../shared/time-limit/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { codeOf, type ObjectIdentity } from "../file-access/index.ts";
import { MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { exportError, invalidReservation, isOutcomeUnknown } from "./errors.ts";
import type { HelperCalls } from "./helper-calls.ts";
import {
  type CallOptions,
  type CommitResult,
  DESTINATION_RESERVATION_PROTOCOL,
  type DestinationReservation,
  type Reconciliation,
} from "./protocol.ts";

/**
 * The outcome is the helper's own answer without a time limit, kept so that `reconcile` can still
 * await it.
 */
type State =
  | { readonly name: "open" | "released" }
  | { readonly name: "committing" | "undetermined"; readonly outcome: Promise<CommitResult> }
  | { readonly name: "committed"; readonly result: CommitResult };

/** What a reservation needs of its broker. */
export interface ReservationHome {
  readonly calls: HelperCalls;
  assertOpen(): void;
  forget(reservation: ReferenceDestinationReservation): void;
  /** Waits for the end of the helper, then removes the name if it still refers to this file. */
  removeLeftBehind(fileName: string, reserved: Partial<ObjectIdentity>): Promise<void>;
}

export class ReferenceDestinationReservation implements DestinationReservation {
  readonly protocol = DESTINATION_RESERVATION_PROTOCOL;
  readonly fileName: string;
  readonly #reservationId: string;
  readonly #identity: Partial<ObjectIdentity>;
  readonly #home: ReservationHome;
  #state: State = { name: "open" };

  /** `answer` is what the helper said of the new file. */
  constructor(home: ReservationHome, answer: Readonly<Record<string, unknown>>) {
    this.#home = home;
    this.#reservationId = textOf(answer.reservationId);
    this.#identity = fieldsOf(answer.identity);
    this.fileName = textOf(answer.fileName);
  }

  /** Why the file may not be removed now: it may be the user's finished export. */
  get commitHold(): "EXPORT_COMMIT_IN_PROGRESS" | "EXPORT_COMMIT_OUTCOME_UNKNOWN" | null {
    if (this.#state.name === "undetermined") return "EXPORT_COMMIT_OUTCOME_UNKNOWN";
    return this.#state.name === "committing" ? "EXPORT_COMMIT_IN_PROGRESS" : null;
  }

  async write(bytes: Uint8Array, options: CallOptions = {}): Promise<unknown> {
    if (this.commitHold)
      throw exportError("EXPORT_COMMIT_IN_PROGRESS", "Export commit cannot accept additional writes");
    if (this.#state.name !== "open") throw invalidReservation();
    if (bytes.length > MAX_CHARACTER_SOURCE_BYTES) throw exportError("EXPORT_TOO_LARGE");
    // Each write replaces the whole content, since the helper truncates the file first.
    return await this.#home.calls.request("write", { reservationId: this.#reservationId, bytes }, options);
  }

  /** A commit that was sent cannot be cancelled, and a late one does not end the helper. */
  async commit(options: CallOptions = {}): Promise<CommitResult> {
    if (this.#state.name !== "open") throw invalidReservation();
    this.#home.assertOpen();
    const { calls } = this.#home;
    // Throws before anything is sent, so the state stays open and the commit can be tried again.
    const timeLeft = calls.admit(options);
    const outcome = calls.helper.send("commit", { reservationId: this.#reservationId }).answer;
    // No await stands between the check for open and this line, so a second commit cannot be sent
    // meanwhile.
    this.#state = { name: "committing", outcome };
    const inTime = withinTime(outcome, timeLeft, () => {
      // With 5000 ms allowed and an answer after 6000, the caller gets this error at 5000 and
      // `reconcile` can report the result at 6000.
      throw exportError("EXPORT_COMMIT_OUTCOME_UNKNOWN");
    });
    return await this.#follow(inTime, outcome);
  }

  async reconcile(): Promise<Reconciliation> {
    const state = this.#state;
    if (state.name === "committed") return { status: "committed", result: state.result };
    if (!("outcome" in state)) return { status: "retryable_safe", errorCode: null };
    try {
      // The outcome serves as its own answer here, so this waits without a limit until the helper
      // answers or stops.
      return { status: "committed", result: await this.#follow(state.outcome, state.outcome) };
    } catch (error) {
      if (isOutcomeUnknown(error))
        return { status: "outcome_unknown", errorCode: "EXPORT_COMMIT_OUTCOME_UNKNOWN" };
      return { status: "retryable_safe", errorCode: codeOf(error) || "EXPORT_WRITE_FAILED" };
    }
  }

  async release({ deadline }: CallOptions = {}): Promise<boolean> {
    if (this.commitHold) throw exportError(this.commitHold, "Export commit cannot be released");
    if (this.#state.name !== "open") return false;
    const { calls } = this.#home;
    try {
      // Only the deadline is passed on: an aborted signal would make the request fail before it
      // was sent.
      await calls.request("release", { reservationId: this.#reservationId }, { deadline });
    } catch (error) {
      // A helper that stops removes its unfinished files itself, unless it was killed.
      if (!calls.helper.isStopped) throw error;
      // Not awaited, since it waits for the helper's exit; the file may outlast this call.
      void this.#home.removeLeftBehind(this.fileName, this.#identity);
    }
    this.markReleased();
    return true;
  }

  markReleased(): void {
    this.#state = { name: "released" };
    this.#home.forget(this);
  }

  async #follow(answer: Promise<CommitResult>, outcome: Promise<CommitResult>): Promise<CommitResult> {
    try {
      const result = await answer;
      this.#state = { name: "committed", result };
      this.#home.forget(this);
      return result;
    } catch (error) {
      // Keeps `outcome`, not `answer`: the latter may have failed at the time limit while the
      // former can still settle.
      this.#state = isOutcomeUnknown(error) ? { name: "undetermined", outcome } : { name: "open" };
      throw error;
    }
  }
}
