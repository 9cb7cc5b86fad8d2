import { z } from "zod";
import { errorMessage, getLogger, JsonDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

const MOST_KEPT = 5000;

/**
 * What models have found to open nothing, so that no other conversation asks about it again. Of what opens something nothing is kept:
 * a PIN can be guessed from its digest.
 */
export class HarmlessValues {
  readonly #document = new JsonDocument<string[]>({
    file: () => userDataPath("harmless-values.json"),
    parse: (content) => z.array(z.string()).safeParse(content).data,
    isExpendable: true,
  });
  #known: ReadonlySet<string> | undefined;

  /** `values` are digests. Asks unless this model has found each of them harmless: a weaker one may have been wrong. */
  async judge(
    model: string,
    values: readonly string[],
    ask: () => Promise<readonly number[] | null>,
  ): Promise<readonly number[] | "harmless" | null> {
    this.#known ??= new Set(this.#document.readOr([]));
    const asked = values.map((value) => `${model} ${value}`);
    if (asked.length > 0 && asked.every((value) => this.#known?.has(value))) return "harmless";
    const marks = await ask();
    if (marks?.length === 0 && asked.length > 0) this.#keep(asked);
    return marks;
  }

  #keep(values: readonly string[]): void {
    const kept = [...new Set([...(this.#known ?? []), ...values])].slice(-MOST_KEPT);
    this.#known = new Set(kept);
    try {
      this.#document.write(kept);
    } catch (error) {
      getLogger("evidence-judge").warn("asked again after a restart: %s", errorMessage(error));
    }
  }
}
