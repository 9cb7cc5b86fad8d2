const MOST_KNOWN = 200;

interface Known {
  readonly at: number;
  /** The latest in git's log. */
  readonly move: string;
  readonly branches: ReadonlySet<string>;
}

/**
 * How git's logs stood at some moments, by the repository's store. They tell whole seconds, and a commit and the turn or command that
 * begins next may fall into the same one. When a branch was deleted they don't tell at all.
 */
export class KnownMoves {
  readonly #known = new Map<string, readonly Known[]>();

  note(store: string, move: string, names: readonly string[]): void {
    const known = this.#known.get(store) ?? [];
    const last = known.at(-1)?.branches;
    const isSame = last?.size === names.length && names.every((name) => last.has(name));
    const branches = isSame ? last : new Set(names);
    this.#known.set(store, [...known, { at: Date.now(), move, branches }].slice(-MOST_KNOWN));
  }

  latestBy(store: string, time: number): Known | undefined {
    return this.#known.get(store)?.findLast(({ at }) => at <= time);
  }
}
