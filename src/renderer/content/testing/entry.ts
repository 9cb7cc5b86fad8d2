export { store } from "../../base/index.ts";
export * from "../index.ts";
