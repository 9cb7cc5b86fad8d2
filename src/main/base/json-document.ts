import { existsSync, linkSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { copyFileAtomic, readJsonFile, writeFileAtomic } from "./files.ts";
import { getLogger } from "./logger.ts";
import { errorMessage, isPlainRecord } from "./records.ts";
import { reportStartupProblem, resolveStartupProblem } from "./startup-problems.ts";
import { StorageError } from "./storage-failure.ts";

export interface JsonDocumentOptions<Value> {
  /** Asked at each use, so a document may be declared before the data folder is known. */
  file(): string;
  /** Checks parsed JSON. Undefined for content of the wrong shape, which counts as damage. */
  parse(content: unknown): Value | undefined;
  /** `OWNER_ONLY` for a file that holds keys. Its backup and its copies get the same. */
  mode?: number;
  /**
   * Keeps `<file>.bak`, which stands in for a file that is lost or damaged. "former" is the content before the last
   * write and costs no copy; "same" is a copy of the last write, for small files that change rarely.
   */
  backup?: "former" | "same";
  /** For a file that is written with each turn and that a power cut may take: no write waits for the disk. */
  isExpendable?: boolean;
  /** Content without anything to lose neither replaces the backup nor is taken from it. */
  isEmpty?(value: Value): boolean;
}

export type DocumentRead<Value> =
  | { state: "ok"; value: Value }
  /** There is no file. Nothing else means "empty". */
  | { state: "missing" }
  /** The content is no JSON, or of the wrong shape. */
  | { state: "damaged"; reason: string }
  /** The system refuses the file. What it holds may be sound. */
  | { state: "unreadable"; reason: string };

const log = getLogger("files");

/**
 * One JSON file of the application's own: the way to keep settings, lists and states.
 *
 * - A write goes to a temporary sibling, is flushed and renamed: readers find the old content or the new.
 * - A damaged file is named to the user, and copied aside before the first write over it.
 * - Nothing is written over a file that cannot be read.
 * - A change that does not happen throws a `StorageError`. So write first; then change memory and answer.
 */
export class JsonDocument<Value> {
  readonly #options: JsonDocumentOptions<Value>;
  /** Tells the file of the last write from any other, so that it need not be read again. */
  #written: { stamp: string; isEmpty: boolean } | null = null;

  constructor(options: JsonDocumentOptions<Value>) {
    this.#options = options;
  }

  /** The file's content, else the backup's. Never throws; tells the user what was wrong. */
  read(): DocumentRead<Value> & { fromBackup?: true } {
    const file = this.#options.file();
    const read = this.inspect();
    if (read.state !== "unreadable") resolveStartupProblem({ code: "FILE_UNREADABLE", file });
    if (read.state === "ok") {
      // The file may be older than its backup option, or was put back by hand.
      if (this.#options.backup === "same" && !this.#isEmpty(read.value) && !isBackedUp(file))
        copyBackup(file);
      return read;
    }
    if (read.state === "damaged") keepCopy(file, "corrupt");
    const backup = this.#readBackup(file);
    if (read.state === "unreadable") {
      reportStartupProblem({ code: "FILE_UNREADABLE", file, reason: read.reason });
    } else if (backup) {
      const reason = read.state === "damaged" ? read.reason : "The file is gone.";
      reportStartupProblem({ code: "FILE_RESTORED", file, reason });
    } else if (read.state === "damaged") {
      reportStartupProblem({ code: "FILE_DAMAGED", file, reason: read.reason });
    }
    return backup ? { ...backup, fromBackup: true } : read;
  }

  /** For settings that have a default. Change them with `update`, which does not take that default for granted. */
  readOr(fallback: Value): Value {
    const read = this.read();
    return read.state === "ok" ? read.value : fallback;
  }

  /** The file alone, as it is now. Reports nothing. */
  inspect(): DocumentRead<Value> {
    return this.#inspect(this.#options.file());
  }

  /** Whether the file is still the one that this object wrote last. */
  isAsWritten(): boolean {
    return this.#written !== null && this.#written.stamp === stampOf(this.#options.file());
  }

  /** Reads, changes and writes. `change` gets undefined for a file that is missing, or damaged without a backup. */
  update(change: (current: Value | undefined) => Value): Value {
    const read = this.read();
    const value = change(read.state === "ok" ? read.value : undefined);
    if (read.state === "unreadable") throw new StorageError(this.#options.file(), read.reason);
    this.write(value);
    return value;
  }

  write(value: Value): void {
    const { mode, backup, isExpendable = false } = this.#options;
    const file = this.#options.file();
    const text = JSON.stringify(value, null, 2);
    const hasFormer = this.#prepareToReplace(file);
    const beforeReplace = backup === "former" && hasFormer ? () => linkBackup(file) : undefined;
    try {
      writeFileAtomic(file, text, { mode, beforeReplace, isExpendable });
    } catch (error) {
      throw new StorageError(file, error);
    }
    const stamp = stampOf(file);
    this.#written = stamp === null ? null : { stamp, isEmpty: this.#isEmpty(value) };
    if (backup === "same" && !this.#isEmpty(value)) copyBackup(file);
  }

  /** Throws unless the file may be replaced. True when what it holds is fit to be the backup. */
  #prepareToReplace(file: string): boolean {
    if (this.isAsWritten()) return !this.#written?.isEmpty;
    const read = this.inspect();
    if (read.state === "unreadable") throw new StorageError(file, read.reason);
    if (read.state === "damaged" && !keepCopy(file, "corrupt")) {
      throw new StorageError(file, "It is damaged, and no copy of it could be kept.");
    }
    return read.state === "ok" && !this.#isEmpty(read.value);
  }

  #readBackup(file: string): { state: "ok"; value: Value } | null {
    if (!this.#options.backup) return null;
    const read = this.#inspect(backupOf(file));
    return read.state === "ok" && !this.#isEmpty(read.value) ? read : null;
  }

  #inspect(file: string): DocumentRead<Value> {
    const read = readJsonFile(file);
    if (read.state === "missing") return read;
    if (read.state === "damaged") {
      return { state: read.isUnreadable ? "unreadable" : "damaged", reason: read.reason };
    }
    const value = this.#options.parse(read.value);
    if (value === undefined) return { state: "damaged", reason: "The content has the wrong shape." };
    return { state: "ok", value };
  }

  #isEmpty(value: Value): boolean {
    return this.#options.isEmpty?.(value) ?? false;
  }
}

/** A document that holds any record; its owner checks the fields that it takes. */
export function recordDocument(
  file: () => string,
  options: Pick<JsonDocumentOptions<never>, "mode" | "backup"> = {},
): JsonDocument<Record<string, unknown>> {
  return new JsonDocument({
    file,
    parse: (content) => (isPlainRecord(content) ? content : undefined),
    ...options,
  });
}

type CopyReason = "corrupt" | "guard-backup";

export const backupOf = (file: string) => `${file}.bak`;

/**
 * Keeps a copy of a file beside it, named `<file>.<reason>-<milliseconds>.json`, once for each content, however
 * often it is asked for. Null when there can be no copy.
 */
export function keepCopy(file: string, reason: CopyReason): string | null {
  try {
    const content = readFileSync(file);
    const known = copiesOf(file, reason).find((copy) => readFileSync(copy).equals(content));
    if (known) return known;
    const copy = `${file}.${reason}-${Date.now()}.json`;
    copyFileAtomic(file, copy);
    return copy;
  } catch (error) {
    log.warn("no copy of %s: %s", file, errorMessage(error));
    return null;
  }
}

/** The copies that `keepCopy` has made of a file. */
export function copiesOf(file: string, reason: CopyReason): string[] {
  const folder = path.dirname(file);
  const prefix = `${path.basename(file)}.${reason}-`;
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return names
    .filter((name) => name.startsWith(prefix) && name.endsWith(".json"))
    .map((name) => path.join(folder, name));
}

/** The old file under a second name: the new content does not overwrite that file but takes its place. */
function linkBackup(file: string): void {
  const temporary = `${backupOf(file)}.tmp`;
  try {
    rmSync(temporary, { force: true });
    linkSync(file, temporary);
    renameSync(temporary, backupOf(file));
  } catch {
    // Most memory sticks have no second names.
    copyBackup(file);
  }
}

function isBackedUp(file: string): boolean {
  try {
    return readFileSync(file).equals(readFileSync(backupOf(file)));
  } catch {
    return false;
  }
}

function copyBackup(file: string): void {
  try {
    copyFileAtomic(file, backupOf(file));
  } catch (error) {
    log.warn("no backup of %s this time: %s", file, errorMessage(error));
  }
}

/** Null when the system doesn't tell: the file is then read. */
function stampOf(file: string): string | null {
  try {
    const { ino, size, mtimeNs, ctimeNs } = statSync(file, { bigint: true });
    return `${file} ${ino} ${size} ${mtimeNs} ${ctimeNs}`;
  } catch {
    return null;
  }
}
