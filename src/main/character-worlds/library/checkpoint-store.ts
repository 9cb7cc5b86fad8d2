/*
 * Stores one checkpoint per owner, session and book revision, with a version that rises by one at
 * each write. A write checks its keys and packs the checkpoint before it opens a transaction, then
 * compares versions and replaces the row inside it. A turn that read an older version is thereby
 * refused instead of overwriting newer state. Bounds are measured in bytes, not in characters.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import { type Db, type WorldBookCheckpointKey, WorldBookCheckpointRows } from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import { requiredString, stableJson } from "../plain-data/index.ts";

const MAX_CHECKPOINT_KEY_BYTES = 512;
const MAX_ACTIVATION_FINGERPRINT_BYTES = 128;
export const MAX_CHECKPOINT_JSON_BYTES = 256 * 1024;

const log = getLogger("world-book-checkpoint");

export interface StoredWorldBookCheckpoint {
  /** As it was stored; the activation sanitizes it. */
  readonly checkpoint: unknown;
  readonly turnId: string;
  readonly activationFingerprint: string;
  readonly version: number;
}

export interface CheckpointWrite extends WorldBookCheckpointKey {
  readonly checkpoint: unknown;
  readonly turnId: string;
  readonly activationFingerprint?: string;
  /** The version that the turn read, 0 when there was no row. Without one the write is unconditional. */
  readonly expectedVersion?: number | null;
}

const badInput = (message: string, details = {}) =>
  codedError("WORLD_BOOK_CHECKPOINT_INPUT", message, details);

/** What the timed effects of a book's entries carry from one turn of a conversation to the next. */
export class WorldBookCheckpointStore {
  readonly #db: Db;
  readonly #rows: WorldBookCheckpointRows;

  constructor(db: Db) {
    this.#db = db;
    this.#rows = new WorldBookCheckpointRows(db);
  }

  /** A row that cannot be parsed is deleted and read as missing: else it would block every later write. */
  read(key: WorldBookCheckpointKey): StoredWorldBookCheckpoint | null {
    assertKeys(key);
    const row = this.#rows.read(key);
    if (!row) return null;
    const { json, ...facts } = row;
    try {
      return { checkpoint: JSON.parse(json), ...facts };
    } catch {
      // Without the row the current version counts as 0 again, so a turn that read nothing can
      // write with 0 as its expected version.
      this.#deleteCorrupt(key);
      return null;
    }
  }

  write(input: CheckpointWrite): { version: number } {
    const { turnId, activationFingerprint = "", expectedVersion = null } = input;
    assertKeys(input);
    assertKey(turnId, "turnId");
    if (Buffer.byteLength(activationFingerprint) > MAX_ACTIVATION_FINGERPRINT_BYTES)
      throw badInput("activationFingerprint exceeds the bound");
    // Done ahead of the transaction, so bad or oversized data is refused without holding the
    // database.
    const json = packCheckpoint(input.checkpoint);
    return this.#db.transaction(() => {
      // Read and replace share one transaction, so no other write comes between them. If two turns
      // both read version 1, the first stores 2 and the second, still expecting 1, gets the
      // conflict.
      const currentVersion = this.#rows.read(input)?.version ?? 0;
      if (expectedVersion !== null && expectedVersion !== currentVersion) {
        const message = "world-book checkpoint was advanced by another turn";
        throw codedError("WORLD_BOOK_CHECKPOINT_CONFLICT", message, { expectedVersion, currentVersion });
      }
      const version = currentVersion + 1;
      this.#rows.replace(input, { json, turnId, activationFingerprint, version });
      return { version };
    })();
  }

  #deleteCorrupt(key: WorldBookCheckpointKey): void {
    // A failed delete is logged and not thrown, so the reader still gets its null.
    try {
      this.#rows.delete(key);
      const { sessionId, worldBookRevisionId } = key;
      log.warn(
        "deleted corrupt world-book checkpoint row: session=%s revision=%s",
        sessionId,
        worldBookRevisionId,
      );
    } catch (error) {
      log.warn("a corrupt world-book checkpoint row stays: %s", errorMessage(error));
    }
  }
}

function assertKeys(key: WorldBookCheckpointKey): void {
  for (const name of ["ownerScope", "sessionId", "worldBookRevisionId"] as const) assertKey(key[name], name);
}

function assertKey(value: string, name: string): void {
  requiredString(value, name);
  // Text outside ASCII reaches the bound sooner: 171 characters of three bytes make 513 and are
  // refused, 170 make 510 and pass.
  if (Buffer.byteLength(value) > MAX_CHECKPOINT_KEY_BYTES)
    throw badInput(`${name} exceeds the key bound`, { limit: MAX_CHECKPOINT_KEY_BYTES });
}

function packCheckpoint(checkpoint: unknown): string {
  let json: string;
  try {
    // A null or undefined checkpoint is stored as an empty object.
    json = stableJson(checkpoint ?? {});
  } catch {
    throw badInput("checkpoint must be plain JSON data");
  }
  if (Buffer.byteLength(json) <= MAX_CHECKPOINT_JSON_BYTES) return json;
  const limit = MAX_CHECKPOINT_JSON_BYTES;
  throw codedError("WORLD_BOOK_CHECKPOINT_TOO_LARGE", "checkpoint exceeds the byte bound", { limit });
}
