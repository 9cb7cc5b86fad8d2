export * from "./checkpoint-manifest.ts";
export * from "./public-hook-audit-store.ts";
export * from "./runtime-checkpoint-store.ts";
