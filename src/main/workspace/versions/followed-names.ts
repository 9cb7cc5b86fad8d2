import path from "node:path";
import { type BornFile, examineBorn, mapFew } from "./disk.ts";
import { CLOCK_STEP_MS } from "./policy.ts";
import type { StoredFiles } from "./store.ts";

/** Before each command it is looked at them, and nobody types in a thousand photos. */
const MOST_FOLLOWED = 200;

interface Followed {
  readonly from: string;
  /** As it stood at the last look. */
  readonly file: BornFile;
  readonly seenAt: number;
}

/**
 * The names that files got since a version, as each look has found them. An editor may then write a file anew, with more than it had
 * held: neither its content nor the disk tells any more which one it was, and the next command may rename it again.
 */
export class FollowedNames {
  readonly #files = new Map<string, Followed>();
  /** Those that files had on their way, each with the next one. */
  readonly #passed = new Map<string, string>();
  /** By their former names, where files stood that the last search has found nowhere. Their content may tell where they are. */
  #lost: ReadonlyMap<string, string> = new Map();

  /** Before a command, since nothing but what the disk tells leads from the present name to the next. */
  async look(root: string): Promise<void> {
    const standing = await mapFew([...this.#files], async ([to, { from }]) => {
      return this.#isStill(to, await examineBorn(path.join(root, to))) ? [[to, from] as const] : [];
    });
    await this.note(root, new Map(standing.flat()));
  }

  /** An editor may have written it anew. What is older than the last look, and another file, has come there from elsewhere. */
  #isStill(place: string, present: BornFile | null | undefined): boolean {
    const known = this.#files.get(place);
    if (!known || !present) return false;
    if (present.id !== null && present.id === known.file.id) return true;
    const isOther = [...this.#files.values()].some(({ file }) => file.id !== null && file.id === present.id);
    const isNew = present.bornAt === 0 || present.bornAt >= known.seenAt - CLOCK_STEP_MS;
    // Some systems give what takes a file's place the time of its birth.
    return !isOther && (isNew || present.bornAt === known.file.bornAt);
  }

  /** The former names by the present ones. */
  async note(root: string, renamed: ReadonlyMap<string, string>): Promise<void> {
    await mapFew([...renamed].slice(0, MOST_FOLLOWED), async ([to, from]) => {
      const seenAt = Date.now();
      const file = await examineBorn(path.join(root, to));
      if (!file) return;
      this.#files.delete(to);
      this.#files.set(to, { from, file, seenAt });
      this.#passed.delete(to);
      const place = this.#lost.get(from);
      if (place && place !== to) this.#passed.set(place, to);
    });
    this.#lost = new Map();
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
    const [found, lost] = [new Map<string, string>(), new Map<string, string>()];
    this.#lost = lost;
    const held = new Set(touched.filter((one) => stored.has(one)));
    const known = [...this.#files].filter(([, { from }]) => held.has(from));
    if (known.length === 0) return found;
    const lookAt = async (one: string) => [one, await examineBorn(path.join(root, one))] as const;
    const standing = new Map(await mapFew([...held], lookAt));
    const fresh = new Map(
      await mapFew(
        touched.filter((one) => !stored.has(one)),
        lookAt,
      ),
    );
    const places = new Map([...fresh].flatMap(([one, file]) => (file?.id ? [[file.id, one]] : [])));
    const isStill = new Set(
      known.flatMap(([place]) => (this.#isStill(place, fresh.get(place)) ? place : [])),
    );
    for (const [place, { from, file }] of known) {
      const former = standing.get(from);
      const isFormer = file.id !== null && former?.id === file.id;
      const to = isStill.has(place) ? place : isFormer ? from : places.get(file.id ?? "");
      if (to && !former) found.set(to, from);
      if (to === place) continue;
      this.#files.delete(place);
      if (to) this.#passed.set(place, to);
      else lost.set(from, place);
    }
    return found;
  }
}
