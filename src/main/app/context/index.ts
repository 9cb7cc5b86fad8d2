export * from "./create-context.ts";
export * from "./event-context.ts";
export * from "./register-channels.ts";
