import { readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";

/** Tells what commands leave in the temp folders from what other programs keep there. */
export class TempFiles {
  readonly #made = new Set<string>();
  /** By the commands that run. */
  readonly #before = new Map<string, ReadonlySet<string>>();

  get made(): string[] {
    return [...this.#made];
  }

  commandStarts(callID: string): void {
    this.#before.set(callID, new Set(list()));
  }

  commandEnds(callID: string): void {
    const before = this.#before.get(callID);
    this.#before.delete(callID);
    if (!before) return;
    for (const file of list()) if (!before.has(file)) this.#made.add(file);
  }
}

function list(): string[] {
  return [...new Set(["/tmp", "/var/tmp", tmpdir()])].flatMap((folder) => {
    try {
      return readdirSync(folder).map((name) => path.join(folder, name));
    } catch {
      return [];
    }
  });
}
