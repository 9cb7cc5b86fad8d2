/*
 * Reserves export files through a cache of brokers, one for each resolved folder. `reserve`
 * resolves the folder, finds or makes its broker, marks the entry as in use and passes the file
 * name on. The map's insertion order doubles as the order of use. An entry leaves the cache when
 * its broker has stopped, its path leads to another folder, it has been idle too long or its place
 * is needed; its broker is then closed in the background.
 */
import path from "node:path";
import { settingWithin } from "../file-access/index.ts";
import { exportError } from "./errors.ts";
import {
  type CallOptions,
  DESTINATION_BROKER_PROTOCOL,
  type DestinationBroker,
  type DestinationReservation,
  type ReserveOptions,
} from "./protocol.ts";
import {
  type ApprovedFolder,
  type ReferenceDestinationBroker,
  resolveApprovedFolder,
} from "./reference-broker.ts";

const MAX_PARENT_BROKERS = { usual: 8, least: 1, most: 64 };
/** A helper holds its folder: a drive cannot be ejected and, on Windows, the folder cannot be renamed. */
const IDLE_CLOSE_MS = 60_000;

export interface DialogBrokerOptions {
  createBroker(approvedParent: string): ReferenceDestinationBroker;
  readonly maxParentBrokers?: number;
  readonly idleCloseMs?: number;
}

interface FolderBroker {
  readonly folder: string;
  readonly broker: ReferenceDestinationBroker;
  readonly idleTimer: NodeJS.Timeout;
  /** Reservations that were asked for and are not answered yet. */
  underWay: number;
}

/** Reserves the path that the save dialog answered, with one broker for each folder. */
export class DialogDestinationBroker implements DestinationBroker<string> {
  readonly protocol = DESTINATION_BROKER_PROTOCOL;
  readonly #options: DialogBrokerOptions;
  /** The one used least recently comes first. */
  readonly #parentBrokers = new Map<string, FolderBroker>();
  #closed = false;

  constructor(options: DialogBrokerOptions) {
    this.#options = options;
  }

  stats(): { parents: number; closed: boolean } {
    return { parents: this.#parentBrokers.size, closed: this.#closed };
  }

  async reserve(approvedPath: string, options: ReserveOptions = {}): Promise<DestinationReservation> {
    this.#assertOpen();
    if (!path.isAbsolute(approvedPath)) throw exportError("EXPORT_DESTINATION_UNAUTHORIZED");
    const approved = await resolveApprovedFolder(path.dirname(approvedPath));
    // Asked again because `close` may have run during the wait, and a broker made now would escape
    // it.
    this.#assertOpen();
    const entry = this.#brokerFor(approved);
    // Counted before the broker is called, so that neither the idle timer nor an eviction closes
    // it while the answer is pending.
    entry.underWay += 1;
    this.#touch(entry);
    try {
      return await entry.broker.reserve({ fileName: path.basename(approvedPath) }, options);
    } finally {
      entry.underWay -= 1;
      // Runs after failures too. A stopped broker goes at once; for any other, the idle time
      // starts anew when the request ends.
      if (entry.broker.isStopped) this.#drop(entry);
      else this.#touch(entry);
    }
  }

  async close(options: CallOptions = {}): Promise<void> {
    // Set before the first wait, so that a `reserve` still resolving its folder fails at its
    // second check.
    this.#closed = true;
    const entries = [...this.#parentBrokers.values()];
    this.#parentBrokers.clear();
    for (const { idleTimer } of entries) clearTimeout(idleTimer);
    // Waits for every broker even when one fails, and reports a failure only afterwards.
    const ends = await Promise.allSettled(entries.map(({ broker }) => broker.close(options)));
    if (ends.some(({ status }) => status === "rejected")) throw exportError("EXPORT_CLOSE_FAILED");
  }

  #brokerFor({ folder, folderIdentity }: ApprovedFolder): FolderBroker {
    for (const entry of this.#parentBrokers.values()) if (entry.broker.isStopped) this.#drop(entry);
    const cached = this.#parentBrokers.get(folder);
    // A path can lead to a different folder after a rename or deletion, so the path alone does not
    // make a cached broker usable.
    if (cached?.broker.worksIn(folderIdentity)) return cached;
    if (cached) this.#drop(cached);
    this.#evictForNewEntry();
    // A busy entry restarts its timer instead of closing. `entry` is declared below, but this runs
    // only from the timer, when it exists.
    const closeIfIdle = () => (isIdle(entry) ? this.#drop(entry) : entry.idleTimer.refresh());
    const entry: FolderBroker = {
      folder,
      broker: this.#options.createBroker(folder),
      idleTimer: setTimeout(closeIfIdle, this.#idleCloseMs).unref(),
      underWay: 0,
    };
    this.#parentBrokers.set(folder, entry);
    return entry;
  }

  /** While every folder has an export in flight, the cache grows past its size. */
  #evictForNewEntry(): void {
    const most = settingWithin(this.#options.maxParentBrokers, MAX_PARENT_BROKERS);
    // The size is read anew for each entry, so eviction stops once a place is free: with 8 entries
    // and a limit of 8, only the oldest idle one goes.
    for (const entry of this.#parentBrokers.values())
      if (this.#parentBrokers.size >= most && isIdle(entry)) this.#drop(entry);
  }

  #touch(entry: FolderBroker): void {
    // Taking the entry out and setting it again moves it to the end of the map. One that was
    // already dropped is not brought back.
    if (!this.#takeOut(entry)) return;
    this.#parentBrokers.set(entry.folder, entry);
    entry.idleTimer.refresh();
  }

  #drop(entry: FolderBroker): void {
    if (!this.#takeOut(entry)) return;
    clearTimeout(entry.idleTimer);
    this.#closeInBackground(entry.broker);
  }

  #takeOut(entry: FolderBroker): boolean {
    // The folder may have a newer entry by now, which a late call for the old one must not remove.
    return this.#parentBrokers.get(entry.folder) === entry && this.#parentBrokers.delete(entry.folder);
  }

  /** A commit in flight refuses the close; the helper must not stay for good because of that. */
  #closeInBackground(broker: ReferenceDestinationBroker): void {
    broker.close().catch(() => {
      if (!broker.isStopped) setTimeout(() => this.#closeInBackground(broker), this.#idleCloseMs).unref();
    });
  }

  get #idleCloseMs(): number {
    return this.#options.idleCloseMs ?? IDLE_CLOSE_MS;
  }

  #assertOpen(): void {
    if (this.#closed) throw exportError("EXPORT_DESTINATION_CLOSED");
  }
}

/**
 * Both counts are needed: `underWay` covers requests without an answer, `reservations` those the
 * broker holds. A stopped broker counts as idle whatever they say.
 */
function isIdle({ broker, underWay }: FolderBroker): boolean {
  return broker.isStopped || (underWay === 0 && broker.stats().reservations === 0);
}
