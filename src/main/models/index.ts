export * from "./product-environment.ts";
export * from "./protocols.ts";
export * from "./provider-config.ts";
export type * from "./types.ts";
