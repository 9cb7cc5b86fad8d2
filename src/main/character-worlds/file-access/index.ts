export * from "./cancellation.ts";
export * from "./identity.ts";
export * from "./settings.ts";
export * from "./tokens.ts";
