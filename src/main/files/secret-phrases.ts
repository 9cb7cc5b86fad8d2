import { lstat } from "node:fs/promises";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { isSaidIn, readText, tellingPhrasesIn } from "./phrases.ts";
import type { FoundFile } from "./private-contents.ts";

/** A turn waits for this. */
const MOST_READ = 100;
const MOST_PAGES_READ = 20;

const phrases = new Map<string, Promise<readonly string[]>>();
const MOST_KEPT = 500;

/** All that is new is compared with the same private files. */
async function phrasesOf(original: string): Promise<readonly string[]> {
  const stats = await lstat(original).catch(() => null);
  if (!stats) return [];
  const key = `${stats.size}:${stats.mtimeMs}:${original}`;
  const read = async () => tellingPhrasesIn(await readText({ place: original, stats }));
  const found = phrases.get(key) ?? read().catch(() => []);
  phrases.set(key, found);
  for (const old of [...phrases.keys()].slice(0, -MOST_KEPT)) phrases.delete(old);
  return isPages(original) ? Promise.race([found, untilLate().then(() => [])]) : found;
}

/** By those of a private file's phrases that a text has, and all that the file has itself. */
type Rule = (same: readonly string[], all: readonly string[]) => boolean;

/**
 * What private files say and no `open` one does. A firm's name, or that of a customer, stands in many of them, and tells of nothing
 * private.
 */
export class SecretPhrases {
  readonly #open: readonly FoundFile[];
  #known: Promise<readonly ((phrase: string) => boolean)[]> | undefined;

  constructor(open: readonly FoundFile[]) {
    this.#open = open;
  }

  /** The first of the private files of which a text says enough. */
  async findOriginal(
    text: string,
    originals: readonly string[],
    isEnough: Rule,
  ): Promise<string | undefined> {
    const isSaid = isSaidIn(text);
    for (const original of originals) {
      const all = await phrasesOf(original);
      const shared = all.filter(isSaid);
      if (shared.length === 0 || !isEnough(shared, all)) continue;
      this.#known ??= this.#readKnown();
      const known = await this.#known;
      const secret = all.filter((phrase) => !known.some((isKnown) => isKnown(phrase)));
      const same = shared.filter((phrase) => secret.includes(phrase));
      if (same.length > 0 && isEnough(same, secret)) return original;
    }
    return undefined;
  }

  #readKnown() {
    const newest = [...this.#open].sort((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
    const pages = newest.filter(areQuick).slice(0, MOST_PAGES_READ);
    const others = newest.filter(({ place }) => !isPages(place)).slice(0, MOST_READ);
    // All by one program.
    textsOfPages(pages);
    const late = untilLate();
    const reading = [...pages, ...others].map(async (file) =>
      isSaidIn(await readText(file, late).catch(() => "")),
    );
    return Promise.all(reading);
  }
}
