import path from "node:path";
import { examine, mapFew } from "./disk.ts";
import type { StoredFiles } from "./store.ts";

/** Before each command it is looked at them, and nobody types in a thousand photos. */
const MOST_FOLLOWED = 200;

interface Followed {
  readonly from: string;
  /** By which the disk knew it at the last look. */
  readonly id: number;
}

/**
 * The names that files got since a version, as each look has found them. An editor may then write a file anew, with more than it had
 * held: neither its content nor the disk tells any more which one it was, and the next command may rename it again.
 */
export class FollowedNames {
  readonly #files = new Map<string, Followed>();
  /** Those that files had on their way, each with the next one. */
  readonly #passed = new Map<string, string>();

  /** Before a command, since nothing but the disk's number leads from the present name to the next. */
  async look(root: string): Promise<void> {
    await this.note(root, new Map([...this.#files].map(([to, { from }]) => [to, from])));
  }

  /** The former names by the present ones. */
  async note(root: string, renamed: ReadonlyMap<string, string>): Promise<void> {
    await mapFew([...renamed].slice(0, MOST_FOLLOWED), async ([to, from]) => {
      const stats = await examine(path.join(root, to));
      if (!stats) return;
      this.#files.delete(to);
      this.#files.set(to, { from, id: stats.ino });
      this.#passed.delete(to);
    });
    for (const first of [...this.#files.keys()].slice(0, -MOST_FOLLOWED)) this.#files.delete(first);
  }

  /** The name that a file had before it was followed. */
  formerOf(place: string): string {
    return this.#files.get(place)?.from ?? place;
  }

  /** The name that a file got after this one. */
  nextOf(place: string): string | undefined {
    return this.#passed.get(place);
  }

  /** With the names that these files had on their way. */
  withPassed(files: readonly string[]): readonly string[] {
    const all = new Set(files);
    for (const [place, next] of [...this.#passed].reverse()) if (all.has(next)) all.add(place);
    return [...all];
  }

  /** The former names of new files, by the present ones. `stored` are those of the version. */
  async find(root: string, touched: readonly string[], stored: StoredFiles["stored"]) {
    const found = new Map<string, string>();
    const held = new Set(touched.filter((one) => stored.has(one)));
    const known = [...this.#files].filter(([, { from }]) => held.has(from));
    if (known.length === 0) return found;
    const numberOf = async (one: string) => [one, (await examine(path.join(root, one)))?.ino] as const;
    const standing = new Map(await mapFew([...held], numberOf));
    const fresh = new Map(
      await mapFew(
        touched.filter((one) => !stored.has(one)),
        numberOf,
      ),
    );
    const places = new Map([...fresh].flatMap(([one, number]) => (number ? [[number, one]] : [])));
    for (const [place, { from, id }] of known) {
      const isBack = standing.get(from) !== undefined;
      const to = fresh.get(place) ? place : standing.get(from) === id ? from : places.get(id);
      if (to && !isBack) found.set(to, from);
      if (to === place) continue;
      this.#files.delete(place);
      if (to) this.#passed.set(place, to);
    }
    return found;
  }
}
