import type { SourceHint } from "../../model/index.ts";

export type Callsite = "string-literal" | "method-call" | "object-call";

/** One place where a script names a path. A route has neither of the other two. */
export interface Mention {
  readonly path: string;
  readonly method?: string;
  readonly callsite?: Callsite;
}

const STATIC_FILE = /\.(?:png|jpe?g|gif|svg|webp|css|map|woff2?|ttf|ico|m?js)$/i;

/** Empty for anything but a path of this system that is no static file. */
export function compactPath(text: string): string {
  const path = text.trim().replace(/[?#].*/s, "");
  return /^\/[^/]/.test(path) && !STATIC_FILE.test(path) ? path.slice(0, 240) : "";
}

/** The mentions of all scripts, gathered by path in first-seen order. */
export class HintList {
  readonly #byPath = new Map<
    string,
    { sources: Set<string>; methods: Set<string>; callsites: Set<string> }
  >();

  /** Answers how many paths this script names. */
  addAll(mentions: readonly Mention[], source: string): number {
    for (const { path, method, callsite } of mentions) {
      const hint = this.#byPath.get(path) ?? { sources: new Set(), methods: new Set(), callsites: new Set() };
      this.#byPath.set(path, hint);
      hint.sources.add(source);
      if (method) hint.methods.add(method);
      if (callsite) hint.callsites.add(callsite);
    }
    return new Set(mentions.map(({ path }) => path)).size;
  }

  first(limit: number): SourceHint[] {
    return [...this.#byPath].slice(0, limit).map(([path, { sources, methods, callsites }]) => ({
      path,
      sources: [...sources],
      confidence: callsites.size > 0 ? "medium" : "low",
      ...(methods.size > 0 && { methods: [...methods].sort() }),
      ...(methods.size === 1 && { method: [...methods][0] }),
      ...(callsites.size > 0 && { callsites: [...callsites] }),
    }));
  }
}
