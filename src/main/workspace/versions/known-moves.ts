const MOST_KNOWN = 200;

/**
 * The latest moves in git's logs at some moments, by the repository's store. The logs tell whole seconds, and a commit and the turn
 * or command that begins next may fall into the same one.
 */
export class KnownMoves {
  readonly #known = new Map<string, readonly { readonly at: number; readonly move: string }[]>();

  note(store: string, move: string): void {
    const known = this.#known.get(store) ?? [];
    this.#known.set(store, [...known, { at: Date.now(), move }].slice(-MOST_KNOWN));
  }

  latestBy(store: string, time: number): string | undefined {
    return this.#known.get(store)?.findLast(({ at }) => at <= time)?.move;
  }
}
