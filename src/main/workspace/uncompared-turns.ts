import { errorMessage, getLogger, JsonDocument } from "../base/index.ts";
import { uncomparedTurnsPath } from "../config/index.ts";

export interface UncomparedTurn {
  readonly sessionId: string;
  readonly turnId: string;
}

/**
 * Turns that end before anybody knows what their commands have changed, as when the application closes. The next start finds
 * out what this one does not come to.
 */
export class UncomparedTurns {
  readonly #document = new JsonDocument<readonly UncomparedTurn[]>({
    file: uncomparedTurnsPath,
    parse: (content) => (Array.isArray(content) ? content : undefined),
    isExpendable: true,
  });
  #known: readonly UncomparedTurn[] | undefined;

  get all(): readonly UncomparedTurn[] {
    this.#known ??= this.#document.readOr([]);
    return this.#known;
  }

  note(turn: UncomparedTurn): void {
    this.#write([...this.#without(turn), turn]);
  }

  end(turn: UncomparedTurn): void {
    const others = this.#without(turn);
    if (others.length < this.all.length) this.#write(others);
  }

  #without({ sessionId, turnId }: UncomparedTurn): UncomparedTurn[] {
    return this.all.filter((one) => one.sessionId !== sessionId || one.turnId !== turnId);
  }

  #write(turns: readonly UncomparedTurn[]): void {
    this.#known = turns;
    try {
      this.#document.write(turns);
    } catch (error) {
      getLogger("file-changes").warn("turns to compare later are not kept: %s", errorMessage(error));
    }
  }
}
