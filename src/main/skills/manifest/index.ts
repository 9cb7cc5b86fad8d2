export * from "./ids.ts";
export * from "./localized.ts";
export * from "./manifest.ts";
export * from "./placeholders.ts";
export * from "./places.ts";
export * from "./skill-md.ts";
export * from "./versions.ts";
