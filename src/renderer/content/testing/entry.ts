export { drawAmong, store, writeWords } from "../../base/index.ts";
export * from "../index.ts";
