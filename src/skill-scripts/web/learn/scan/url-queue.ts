import { isUrlAllowed, routeOf } from "../../../../shared/web-systems/index.ts";
import { endsInSignIn, normalizeUrl, urlPattern } from "../common/addresses.ts";
import { concernsRecord } from "./record-links.ts";
import type { ScanConfig } from "./scan-config.ts";
import { DOWNLOAD_URL } from "./vocabulary.ts";

/** Pages of one pattern beyond this many wait, else the rows and sort links of one list use up the page limit. */
const PROMPT_PAGES_PER_PATTERN = 2;
/** A further record teaches nothing, and some systems note who has opened one, or take a message for read. */
export const RECORDS_OF_ONE_KIND = 3;

/** First in, first out, and each address once. */
export class UrlQueue {
  readonly #config: ScanConfig;
  readonly #bound: number;
  readonly #prompt: string[];
  readonly #waiting: string[] = [];
  readonly #known = new Set<string>();
  readonly #visited = new Set<string>();
  readonly #countByPattern = new Map<string, number>();
  readonly #recordCounts = new Map<string, number>();

  constructor(config: ScanConfig) {
    const { baseUrl, maxPages, seedRoutes } = config;
    this.#config = config;
    this.#bound = Math.min(Math.max(6 * maxPages, maxPages + seedRoutes.length + 10), 800);
    this.#prompt = [new URL(baseUrl).href];
    for (const url of this.#prompt) this.#known.add(url);
  }

  get length(): number {
    return this.#prompt.length + this.#waiting.length;
  }

  get visitedCount(): number {
    return this.#visited.size;
  }

  add(address: string): void {
    const url = normalizeUrl(address, this.#config.baseUrl);
    if (this.#known.has(url) || !this.accepts(url)) return;
    const records = (this.#recordCounts.get(routeOf(url)) ?? 0) + 1;
    if (concernsRecord(url) && records > RECORDS_OF_ONE_KIND) return;
    this.#recordCounts.set(routeOf(url), records);
    const count = (this.#countByPattern.get(urlPattern(url)) ?? 0) + 1;
    const isPrompt = count <= PROMPT_PAGES_PER_PATTERN;
    const isFull = this.length + this.#visited.size >= this.#bound;
    if (isFull && !(isPrompt && this.#waiting.pop())) return;
    this.#countByPattern.set(urlPattern(url), count);
    this.#known.add(url);
    (isPrompt ? this.#prompt : this.#waiting).push(url);
  }

  /** What opening it may do is judged before. */
  accepts(url: string): boolean {
    const { baseUrl, allowedDomains, sessionFile } = this.#config;
    // Many sign-in pages throw the login away when they are opened.
    if (sessionFile && endsInSignIn(url) && !endsInSignIn(baseUrl)) return false;
    return isUrlAllowed(url, allowedDomains) && !DOWNLOAD_URL.test(url);
  }

  /** The next address, which counts as visited from now on. */
  take(): string | undefined {
    const url = this.#prompt.shift() ?? this.#waiting.shift();
    return url === undefined || this.markVisited(url) ? url : this.take();
  }

  /** False when it was visited before. */
  markVisited(url: string): boolean {
    const isNew = !this.#visited.has(url);
    this.#known.add(url);
    this.#visited.add(url);
    return isNew;
  }
}
