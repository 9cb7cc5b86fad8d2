/*
 * Lets callers create new files in a single approved folder by way of a forked helper whose
 * working directory is that folder. Construction starts the helper at once, and a reservation
 * waits for that start before its request is sent. Open reservations sit in a set until they are
 * committed or released, and closing consults that set: a commit hold refuses it, otherwise the
 * helper is asked to clean up, the remaining reservations are marked released and the helper is
 * ended.
 */
import type { fork } from "node:child_process";
import { lstat, realpath, stat, unlink } from "node:fs/promises";
import path from "node:path";
import { getLogger } from "../../base/index.ts";
import {
  codeOf,
  identity,
  type ObjectIdentity,
  type SettingRange,
  sameFilesystemObject,
  settingWithin,
} from "../file-access/index.ts";
import { cancelled, exportError, stableBrokerError } from "./errors.ts";
import { HelperCalls } from "./helper-calls.ts";
import { HelperProcess } from "./helper-process.ts";
import {
  type CallOptions,
  DESTINATION_BROKER_PROTOCOL,
  type DestinationBroker,
  type ReserveOptions,
  validFileName,
} from "./protocol.ts";
import { ReferenceDestinationReservation } from "./reference-reservation.ts";

export const BROKER_TIMEOUT_MS: SettingRange = { usual: 5000, least: 10, most: 30_000 };

export interface ReferenceBrokerOptions {
  readonly approvedParent: string;
  /** The built script of the helper process. */
  readonly helperFile: string;
  readonly requestTimeoutMs?: number;
  readonly forkProcess?: typeof fork;
}

export interface ApprovedFolder {
  readonly folder: string;
  readonly folderIdentity: ObjectIdentity;
}

/**
 * Links are resolved first, so path and identity both describe the real folder. A missing path, a
 * failing stat and a plain file all give the same error.
 */
export async function resolveApprovedFolder(approved: string): Promise<ApprovedFolder> {
  const folder = await realpath(approved).catch(() => null);
  const status = folder === null ? null : await stat(folder, { bigint: true }).catch(() => null);
  if (folder === null || !status?.isDirectory()) throw exportError("EXPORT_DESTINATION_UNAUTHORIZED");
  return { folder, folderIdentity: identity(status) };
}

async function removeIfSame(file: string, reserved: Partial<ObjectIdentity>): Promise<void> {
  // lstat looks at the name itself, so a link put in the file's place counts as another object and
  // stays.
  const found = await lstat(file, { bigint: true }).catch(() => null);
  if (!found || !sameFilesystemObject(reserved, identity(found))) return;
  await unlink(file).catch((error) =>
    getLogger("character-worlds").warn("an unfinished export stays: %s", codeOf(error)),
  );
}

/** Makes new files in one approved folder, through a helper process that works in it. */
export class ReferenceDestinationBroker implements DestinationBroker<{ fileName: string }> {
  readonly protocol = DESTINATION_BROKER_PROTOCOL;
  readonly #reservations = new Set<ReferenceDestinationReservation>();
  readonly #ready: Promise<HelperCalls>;
  #started: { readonly helper: HelperProcess; readonly folderIdentity: ObjectIdentity } | null = null;
  #startFailed = false;
  #closing: Promise<void> | null = null;
  #closed = false;

  /** A folder that cannot be used is reported by `ready`. */
  constructor(options: ReferenceBrokerOptions) {
    this.#ready = this.#start(options);
    // Handles the rejection here, as nobody may be awaiting the start yet; `ready` and `reserve`
    // still see it through the original promise.
    this.#ready.catch(() => {
      this.#startFailed = true;
    });
  }

  async ready(): Promise<void> {
    await this.#ready;
  }

  get isStopped(): boolean {
    return this.#startFailed || (this.#started?.helper.isStopped ?? false);
  }

  /** The helper stays in its folder when that is renamed or deleted, and the path may name another one by now. */
  worksIn(folderIdentity: ObjectIdentity): boolean {
    return !this.#started || sameFilesystemObject(folderIdentity, this.#started.folderIdentity);
  }

  stats(): { reservations: number; closed: boolean } {
    return { reservations: this.#reservations.size, closed: this.#closed };
  }

  async reserve(
    request: { fileName: string },
    options: ReserveOptions = {},
  ): Promise<ReferenceDestinationReservation> {
    this.#assertOpen();
    if (options.overwrite) throw exportError("EXPORT_OVERWRITE_UNSUPPORTED");
    const { fileName } = request;
    if (Object.keys(request).length !== 1 || !validFileName(fileName))
      throw exportError("EXPORT_DESTINATION_INVALID");
    const calls = await this.#ready;
    // Asked again because a close may have begun during the wait for the start.
    this.#assertOpen();
    const answer = await calls.request("reserve", { fileName }, options);
    const reservation = new ReferenceDestinationReservation(
      {
        calls,
        assertOpen: () => this.#assertOpen(),
        forget: (gone) => this.#reservations.delete(gone),
        removeLeftBehind: async (name, reserved) => {
          // Until it has exited, the helper may still be removing the file itself.
          await calls.helper.exited;
          await removeIfSame(path.join(calls.helper.folder, name), reserved);
        },
      },
      answer,
    );
    this.#reservations.add(reservation);
    if (!options.signal?.aborted) return reservation;
    // The abort came too late for the request to undo the reservation. `release` reads only the
    // deadline, so the aborted signal does not stop this.
    await reservation.release(options);
    throw cancelled();
  }

  /** Removes every file that was not committed. Refused while a commit runs or its outcome is not known. */
  close({ deadline }: CallOptions = {}): Promise<void> {
    if (this.#closing) return this.#closing;
    const holds = [...this.#reservations].map((reservation) => reservation.commitHold);
    // An unknown outcome outranks a running commit: holds of null, EXPORT_COMMIT_IN_PROGRESS and
    // EXPORT_COMMIT_OUTCOME_UNKNOWN report the last.
    const hold = holds.find((code) => code === "EXPORT_COMMIT_OUTCOME_UNKNOWN") ?? holds.find(Boolean);
    if (hold) return Promise.reject(exportError(hold, "Export commit prevents destination broker cleanup"));
    this.#closing = this.#endHelper(deadline).catch((error) => {
      // A failed close opens the broker again and lets the next call retry; until then callers
      // share one promise, and only the first one's deadline counts.
      this.#closing = null;
      throw stableBrokerError(error, "EXPORT_CLOSE_FAILED");
    });
    return this.#closing;
  }

  async #endHelper(deadline: number | undefined): Promise<void> {
    const calls = await this.#ready.catch(() => null);
    // A helper that never started or has stopped cannot answer. So when this request times out and
    // ends the helper, a second close skips it and completes.
    if (calls && !calls.helper.isStopped) await calls.request("close", {}, { deadline });
    for (const reservation of this.#reservations) reservation.markReleased();
    this.#closed = true;
    calls?.helper.terminate();
  }

  async #start(options: ReferenceBrokerOptions): Promise<HelperCalls> {
    const timeoutMs = settingWithin(options.requestTimeoutMs, BROKER_TIMEOUT_MS);
    const approved = await resolveApprovedFolder(options.approvedParent);
    let helper: HelperProcess;
    try {
      helper = new HelperProcess({ ...options, ...approved, timeoutMs });
    } catch {
      throw exportError("EXPORT_DESTINATION_CHANGED");
    }
    // Set before the hello arrives, so `isStopped` and `worksIn` can answer during startup.
    this.#started = { helper, folderIdentity: approved.folderIdentity };
    await helper.ready;
    return new HelperCalls(helper, timeoutMs);
  }

  #assertOpen(): void {
    if (this.#closing) throw exportError("EXPORT_DESTINATION_CLOSED");
  }
}
