export * from "./notice-policy.ts";
export type * from "./timeline-entries.ts";
export * from "./tool-input.ts";
export * from "./tool-result-display.ts";
