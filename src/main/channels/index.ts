export * from "./agent-runtime.ts";
export * from "./app.ts";
export type * from "./context.ts";
export * from "./conversations.ts";
export * from "./memory.ts";
export type * from "./message-routing.ts";
export * from "./turn-control.ts";
export * from "./turns.ts";
