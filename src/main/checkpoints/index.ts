export type { CapturedComponent } from "./file-components.ts";
export { deleteMessagesAfterTurn } from "./rewind.ts";
export * from "./runtime-checkpoint-service.ts";
export type * from "./service-options.ts";
