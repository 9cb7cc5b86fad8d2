import { type BigIntStats, lstatSync, realpathSync } from "node:fs";
import path from "node:path";
import { importError } from "./errors.ts";

const MAX_ROOTS = 32;
const MAX_LEVELS = 256;

/** The status of a path itself, a link not followed; null when it cannot be read. */
export type LinkStatus = (target: string) => Promise<BigIntStats | null>;

/** A folder as it was when it was authorized. Another folder under its path is not authorized. */
export class PinnedRoot {
  readonly canonicalPath: string;
  readonly #pinned: BigIntStats;
  readonly #statusOf: LinkStatus;

  constructor(canonicalPath: string, statusOf: LinkStatus) {
    this.canonicalPath = canonicalPath;
    this.#pinned = lstatSync(canonicalPath, { bigint: true });
    this.#statusOf = statusOf;
    if (!this.#pinned.isDirectory()) throw new TypeError("Authorized filesystem roots must be directories");
  }

  async assertUnchanged(): Promise<void> {
    if (!this.#is(await this.#statusOf(this.canonicalPath))) throw importError("IMPORT_SOURCE_ROOT_CHANGED");
  }

  /** By identity, not by text: one folder can be spelled in several ways. */
  async contains(folder: string): Promise<boolean> {
    let current = path.resolve(folder);
    for (let level = 0; level < MAX_LEVELS; level++) {
      const status = await this.#statusOf(current);
      if (this.#is(status)) return true;
      if (!status || path.dirname(current) === current) break;
      current = path.dirname(current);
    }
    return false;
  }

  /** Permission bits are left out: a change of them leaves it the same folder. */
  #is(status: BigIntStats | null): boolean {
    return Boolean(
      status?.isDirectory() && status.dev === this.#pinned.dev && status.ino === this.#pinned.ino,
    );
  }
}

export function canonicalRoots(roots: readonly string[], statusOf: LinkStatus): PinnedRoot[] {
  if (roots.length === 0) throw new TypeError("At least one authorized filesystem root is required");
  if (roots.length > MAX_ROOTS) throw new TypeError("Too many authorized filesystem roots");
  const canonicalPaths = new Set(roots.map((root) => realpathSync.native(root)));
  return [...canonicalPaths].map((canonicalPath) => new PinnedRoot(canonicalPath, statusOf));
}
