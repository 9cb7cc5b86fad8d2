export * from "./damaged.ts";
export * from "./db.ts";
