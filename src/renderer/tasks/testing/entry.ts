import { notices, pushJobs, repeats } from "./scripted-main.ts";

export { initI18n, store } from "../../base/index.ts";
export { newLiveTurn } from "../../live-turn/index.ts";
export * from "../index.ts";
export { notices, pushJobs, repeats };
