/*
 * Runs the life of an export: `approve` reserves a destination at the broker and stores it as an
 * entry, `write` claims that entry, sends the bytes and commits, and the reservation is then
 * released. The entry's state is shared by all methods and decides what each may do, above all
 * whether a release is allowed. When a commit ends without a clear answer, the entry is kept, a
 * background query asks the broker, and `reconcile` reports what was learned. `close` aborts
 * running work, waits for commits and releases what is left, all under one deadline.
 */
import { withinTime } from "../../../shared/time-limit/index.ts";
import { assertNotAborted, codeOf, Operations, settingWithin } from "../file-access/index.ts";
import { MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { Capabilities, type CapabilityEntry, isReleaseSafe } from "./capabilities.ts";
import { cancelled, exportError, isOutcomeUnknown, stableError } from "./errors.ts";
import {
  assertDestinationBrokerProtocol,
  type CommitResult,
  type DestinationBroker,
  isValidReservation,
} from "./protocol.ts";
import { BROKER_TIMEOUT_MS } from "./reference-broker.ts";
import {
  closeFailed,
  closeOutcomeUnknown,
  commitError,
  type DestinationCapability,
  type ExportWriteResult,
  type ReconcileOutcome,
  recoveryOf,
  writeResultOf,
} from "./writer-results.ts";

const CAPABILITY_TTL_MS = { usual: 600_000, least: 1, most: 600_000 };
const MAX_CAPABILITIES = { usual: 64, least: 1, most: 64 };

export interface DestinationWriterOptions {
  readonly broker: DestinationBroker<string>;
  /** The writer then closes the broker in its own close. */
  readonly ownsBroker?: boolean;
  /**
   * Used for the expiry of capabilities; deadlines for the broker are taken from `Date.now`
   * directly.
   */
  readonly now?: () => number;
  readonly capabilityTtlMs?: number;
  readonly maxCapabilities?: number;
  /** Also for writes and releases. */
  readonly reserveTimeoutMs?: number;
  readonly commitTimeoutMs?: number;
  readonly closeTimeoutMs?: number;
}

const writerClosed = () => exportError("EXPORT_DESTINATION_CLOSED", "Export destination writer is closed");

/**
 * Turns a destination that the user approved into a capability, and writes one card through it. It touches no
 * file itself. A commit that runs, or whose outcome is not known, is safe from every kind of release.
 */
export class CharacterDestinationWriter {
  readonly #options: DestinationWriterOptions;
  readonly #capabilities: Capabilities;
  readonly #operations = new Operations();
  /**
   * Commits still running. `close` waits for them before it releases anything.
   */
  readonly #commits = new Set<Promise<unknown>>();
  readonly #reserveTimeoutMs: number;
  #closed = false;
  /**
   * The close in progress, shared by callers that overlap; null again after a failed one.
   */
  #closing: Promise<void> | null = null;

  constructor(options: DestinationWriterOptions) {
    assertDestinationBrokerProtocol(options.broker);
    this.#options = options;
    this.#reserveTimeoutMs = settingWithin(options.reserveTimeoutMs, BROKER_TIMEOUT_MS);
    this.#capabilities = new Capabilities({
      ttlMs: settingWithin(options.capabilityTtlMs, CAPABILITY_TTL_MS),
      most: settingWithin(options.maxCapabilities, MAX_CAPABILITIES),
      releaseTimeoutMs: this.#reserveTimeoutMs,
      now: options.now ?? Date.now,
    });
  }

  async approve(
    destination: string,
    { overwrite = false, signal: caller }: { overwrite?: boolean; signal?: AbortSignal } = {},
  ): Promise<DestinationCapability> {
    if (this.#closed) throw writerClosed();
    return await this.#operations.run(caller, async (signal) => {
      assertNotAborted(signal, cancelled);
      // Room is made before the broker is asked, so a full writer refuses without having reserved
      // anything.
      await this.#capabilities.makeRoom();
      const reservation = await this.#options.broker
        .reserve(destination, { overwrite, signal, deadline: Date.now() + this.#reserveTimeoutMs })
        .catch((error) => Promise.reject(stableError(error, "EXPORT_DESTINATION_UNAUTHORIZED")));
      // Stored before it is checked, so that an invalid reservation, or one that arrives after an
      // abort, can be given back through `withdraw`.
      const entry = this.#capabilities.add(reservation);
      try {
        if (!isValidReservation(reservation))
          throw exportError("EXPORT_BROKER_PROTOCOL", "Destination broker returned an invalid reservation");
        // The abort may have come while the broker was reserving, so it is checked again before
        // the capability is handed out.
        assertNotAborted(signal, cancelled);
        return entry.capability;
      } catch (error) {
        await this.#capabilities.withdraw(entry);
        throw error;
      }
    });
  }

  /** Uses the capability up, however it ends. */
  async write(
    capability: DestinationCapability,
    bytes: Uint8Array,
    { signal: caller }: { signal?: AbortSignal } = {},
  ): Promise<ExportWriteResult> {
    const entry = this.#capabilities.find(capability);
    if (this.#closed) {
      // A closed writer still tries to give the reservation back before it refuses, unless a
      // commit forbids that.
      if (entry && isReleaseSafe(entry)) await this.#capabilities.tryRelease(entry);
      throw writerClosed();
    }
    // Not routed through `#fail`: the entry may belong to a write in progress, whose state must
    // not be overwritten.
    if (entry?.state !== "ready") throw exportError("EXPORT_DESTINATION_INVALID");
    if (this.#capabilities.isExpired(entry))
      return this.#fail(entry, exportError("EXPORT_DESTINATION_INVALID"));
    // Too many bytes use the capability up as well: the entry is marked failed and its release is
    // tried.
    if (bytes.length > MAX_CHARACTER_SOURCE_BYTES) return this.#fail(entry, exportError("EXPORT_TOO_LARGE"));
    // No await comes before this line on the path of a valid write, which is what keeps two calls
    // from both claiming the entry.
    entry.state = "claimed";
    clearTimeout(entry.timer);
    return await this.#operations.run(caller, async (signal) => {
      // `Buffer.from` copies, so what the caller does to its array after this point does not reach
      // the broker.
      const result = await this.#publish(entry, Buffer.from(bytes), signal);
      // The card is already committed here, so a failed release must not turn the write into an
      // error; it only adds a warning.
      if (await this.#capabilities.withdraw(entry)) return result;
      // The set keeps the warning single if the broker had already sent the same one.
      const warnings = new Set([...result.maintenanceWarnings, "EXPORT_RELEASE_MAINTENANCE_REQUIRED"]);
      return Object.freeze({ ...result, maintenanceWarnings: [...warnings] });
    });
  }

  /** False when the writer does not hold the capability, or may not release it now. */
  async release(capability: DestinationCapability): Promise<boolean> {
    const entry = this.#capabilities.find(capability);
    return entry && isReleaseSafe(entry) ? await this.#capabilities.release(entry) : false;
  }

  /** Like `release`, but says so when it is too late. */
  async cancel(capability: DestinationCapability): Promise<boolean> {
    const state = this.#capabilities.find(capability)?.state;
    if (state === "committing") throw commitError("EXPORT_COMMIT_IN_PROGRESS", capability);
    if (state === "outcome_unknown") throw commitError("EXPORT_COMMIT_OUTCOME_UNKNOWN", capability);
    return await this.release(capability);
  }

  /** What has become of a write whose outcome was not known. "committed" is told once. */
  reconcile(capability: DestinationCapability): ReconcileOutcome {
    const entry = this.#capabilities.find(capability);
    if (!entry) throw exportError("EXPORT_DESTINATION_INVALID");
    const { state, result } = entry;
    // The result is looked at before the state, because an entry that was committed can later be
    // in "release_failed". Without this order such a write would be reported as retryable and the
    // card exported twice.
    if (result) {
      this.#capabilities.forget(entry);
      return { status: "committed", result };
    }
    // Without a result, "release_failed" means that nothing was committed and only the clean-up is
    // outstanding.
    if (state === "retryable_safe" || state === "release_failed")
      return { status: "retryable_safe", errorCode: entry.commitErrorCode };
    // Every remaining state counts as in progress, also "ready", where no write has started yet.
    return { status: state === "outcome_unknown" ? state : "in_progress", ...recoveryOf(capability) };
  }

  /** The writer stays closed when this fails, and the next call makes a new attempt. */
  close(): Promise<void> {
    // Set before any waiting, so new approvals and writes are refused from this moment.
    this.#closed = true;
    this.#closing ??= this.#windDown().catch((error) => {
      this.#closing = null;
      throw error;
    });
    return this.#closing;
  }

  async #publish(entry: CapabilityEntry, bytes: Uint8Array, signal: AbortSignal): Promise<ExportWriteResult> {
    try {
      assertNotAborted(signal, cancelled);
      await entry.reservation.write(bytes, { signal, deadline: Date.now() + this.#reserveTimeoutMs });
      // Last check before the commit. After it, an abort reaches the broker only through the
      // signal.
      assertNotAborted(signal, cancelled);
      return markCommitted(entry, bytes.length, await this.#commit(entry, signal));
    } catch (error) {
      // Any other error counts as not committed, so the entry can be marked retryable and
      // released.
      if (!isOutcomeUnknown(error)) return this.#fail(entry, stableError(error, "EXPORT_WRITE_FAILED"));
      entry.state = "outcome_unknown";
      entry.commitErrorCode = codeOf(error);
      // Left to run in the background, so the caller gets the error at once. A rejected query is
      // handled inside the function.
      void learnLateOutcome(entry, bytes.length);
      throw commitError("EXPORT_COMMIT_OUTCOME_UNKNOWN", entry.capability);
    }
  }

  #commit(entry: CapabilityEntry, signal: AbortSignal): Promise<CommitResult> {
    // Set before the broker is called, so that no release can slip in once the commit has begun.
    entry.state = "committing";
    const deadline = Date.now() + settingWithin(this.#options.commitTimeoutMs, BROKER_TIMEOUT_MS);
    // The set holds the promise that `finally` returns, and the callback removes that same one. It
    // runs later, when `commit` is already assigned.
    const commit = entry.reservation.commit({ signal, deadline }).finally(() => this.#commits.delete(commit));
    this.#commits.add(commit);
    return commit;
  }

  /** The caller learns the cause, also when the release fails as well. */
  async #fail(entry: CapabilityEntry, error: Error): Promise<never> {
    // The cause is recorded before the release is tried, so `reconcile` can still tell it if the
    // entry stays.
    markFailed(entry, codeOf(error));
    await this.#capabilities.tryRelease(entry);
    throw error;
  }

  /**
   * The order matters: abort, wait for commits, release, stop if an outcome is open, close the
   * broker, then release again what ending operations left behind.
   */
  async #windDown(): Promise<void> {
    const deadline = Date.now() + settingWithin(this.#options.closeTimeoutMs, BROKER_TIMEOUT_MS);
    // Each step gets only what is left of the common deadline. With a limit of 10 seconds and 7
    // spent on commits, the releases have 3; once it has passed, the wait is 0 rather than
    // negative.
    const inTime = <Result>(work: Promise<Result>, late = () => exportError("EXPORT_CLOSE_TIMEOUT")) =>
      withinTime(work, Math.max(0, deadline - Date.now()), (): never => {
        throw late();
      });
    const undecided = () => closeOutcomeUnknown(this.#capabilities.undecided());

    this.#operations.abortAll(writerClosed());
    // `allSettled` lets a rejected commit pass, as its own write deals with the error. Only
    // running out of time ends the close here.
    await inTime(Promise.allSettled(this.#commits), undecided);
    // The failures of this pass are ignored, since the passes below try again and report.
    await inTime(this.#capabilities.releaseAll());
    // Comes before the broker is closed, so that a broker the writer owns stays open while an
    // outcome is unknown.
    if (this.#capabilities.undecided().length > 0) throw undecided();
    const [brokerFailures] = await inTime(
      Promise.all([this.#closeBroker(deadline), this.#operations.settled()]),
    );
    let failures = await inTime(this.#capabilities.releaseAll());
    // One more attempt for releases that failed; only what fails again is reported.
    if (failures.length > 0) failures = await inTime(this.#capabilities.releaseAll());
    if (failures.length + brokerFailures.length > 0) throw closeFailed([...failures, ...brokerFailures]);
  }

  /**
   * Returns the error in a list instead of throwing, so that the last releases still take place
   * and both kinds of failure are reported together.
   */
  async #closeBroker(deadline: number): Promise<unknown[]> {
    try {
      if (this.#options.ownsBroker) await this.#options.broker.close?.({ deadline });
      return [];
    } catch (error) {
      return [error];
    }
  }
}

/**
 * Serves the direct and the late commit alike, so it also clears the code that an unknown outcome
 * had left.
 */
function markCommitted(entry: CapabilityEntry, bytes: number, commit: CommitResult): ExportWriteResult {
  entry.state = "committed";
  entry.commitErrorCode = null;
  entry.result = writeResultOf(bytes, entry.reservation, commit);
  return entry.result;
}

function markFailed(entry: CapabilityEntry, code: string | null): void {
  entry.state = "retryable_safe";
  entry.commitErrorCode = code || "EXPORT_WRITE_FAILED";
}

/**
 * Settles an entry once the broker knows more. With any other status, or an error that again says
 * the outcome is unknown, the entry stays as it is and remains protected from release.
 */
async function learnLateOutcome(entry: CapabilityEntry, bytes: number): Promise<void> {
  try {
    const outcome = await entry.reservation.reconcile();
    if (outcome.status === "committed") markCommitted(entry, bytes, outcome.result);
    if (outcome.status === "retryable_safe") markFailed(entry, outcome.errorCode);
  } catch (error) {
    if (!isOutcomeUnknown(error)) markFailed(entry, codeOf(error));
  }
}
