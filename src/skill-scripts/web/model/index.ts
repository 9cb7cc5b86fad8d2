export * from "./contracts-document.ts";
export * from "./fetch-resource.ts";
export type * from "./scan.ts";
export type * from "./scan-page.ts";
export * from "./schemas.ts";
export type * from "./source-map.ts";
export * from "./spec.ts";
