export * from "./revision-rows.ts";
export * from "./world-book-checkpoint-rows.ts";
