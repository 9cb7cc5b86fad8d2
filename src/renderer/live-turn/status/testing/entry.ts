export * from "../../../base/index.ts";
export { newLiveTurn } from "../../model/index.ts";
export * from "../index.ts";
