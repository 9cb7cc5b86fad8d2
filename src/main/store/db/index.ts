export * from "./damaged.ts";
export * from "./db.ts";
export * from "./inspect.ts";
