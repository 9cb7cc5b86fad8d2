export * from "./binding-rows.ts";
export { OlderMemory } from "./older-memory.ts";
export * from "./receipt-rows.ts";
export * from "./revision-rows.ts";
export * from "./scene-memory-rows.ts";
export * from "./scene-rows.ts";
export type { SessionAuthority } from "./session-authority.ts";
export * from "./session-preview-rows.ts";
export * from "./world-book-checkpoint-rows.ts";
