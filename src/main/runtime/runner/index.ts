export { type PendingTransientFailure, Turn } from "./turn.ts";
export type * from "./types.ts";
