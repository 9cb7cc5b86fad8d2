import { type Environment, type Log, textAt } from "../../base/index.ts";

export interface SearchResult {
  readonly title: string;
  readonly url: string;
  readonly snippet: string;
}

export interface Search {
  readonly query: string;
  /** Host names without "www.". At most one of the two lists has entries. */
  readonly allowed: readonly string[];
  readonly blocked: readonly string[];
  readonly timeoutMs: number;
  readonly env: Environment;
  readonly log: Log;
}

/** Rejects when it finds nothing. */
export type SearchProvider = (search: Search) => Promise<SearchResult[]>;

/** Reads the items of a service's answer. One without a title or an address is dropped. */
export function resultsOf(
  items: readonly unknown[],
  fields: { url: string[]; snippet: string[] },
): SearchResult[] {
  return items
    .map((item) => ({
      title: textAt(item, "title").trim(),
      url: textAt(item, ...fields.url).trim(),
      snippet: textAt(item, ...fields.snippet).trim(),
    }))
    .filter(({ title, url }) => title && url);
}
