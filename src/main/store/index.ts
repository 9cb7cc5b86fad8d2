export * from "./blobs/index.ts";
export * from "./checkpoints/index.ts";
export * from "./db/index.ts";
export * from "./events/index.ts";
export * from "./messages/index.ts";
export * from "./schema/index.ts";
export * from "./tasks/index.ts";
export * from "./turn-inputs/index.ts";
