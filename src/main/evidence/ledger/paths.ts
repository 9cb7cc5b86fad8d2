const MAX_SCANNED_CHARS = 128 * 1024;
const MAX_CANDIDATES = 80;
const MAX_PATH_CHARS = 1024;

/** Runs are cut out first and tested one by one: one pattern for a whole path takes seconds on a long word. */
const PATH_RUN = /(?:\b[a-z]:(?=[/\\]))?[\p{L}\p{N}_@./\\-]+/giu;

/** The files that a tool's result names, in order. */
export function extractPathCandidates(text: string, limit = MAX_CANDIDATES): string[] {
  const found = new Set<string>();
  for (const [run] of text.slice(0, MAX_SCANNED_CHARS).matchAll(PATH_RUN)) {
    if (run.length > MAX_PATH_CHARS) continue;
    const file = run.replaceAll("\\", "/").replace(/\.$/, "");
    if (file.includes("/") && /\.[a-z\d]{1,8}$/i.test(file)) found.add(file);
    if (found.size === limit) break;
  }
  return [...found];
}

export const normalizePathKey = (file: string): string => file.replace(/[/\\]+/g, "/").replace(/^\.\//, "");

export const fileNameOf = (key: string): string => key.slice(key.lastIndexOf("/") + 1);
