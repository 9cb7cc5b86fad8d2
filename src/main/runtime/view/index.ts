export { OpencodeServerManager } from "./session-view.ts";
export type * from "./types.ts";
