/*
 * The versions and hard limits of the feature. Limits named `…BYTES` count UTF-8 bytes, those named `…CHARS` count
 * code points. A table is a ceiling: a caller may lower an entry for one call, and nothing raises one.
 */

export * from "./characters.ts";
export * from "./coded-error.ts";
export * from "./import-limits.ts";
export * from "./macros.ts";
export * from "./rollout-policy.ts";
export * from "./tighten-limits.ts";
export * from "./world-books.ts";
