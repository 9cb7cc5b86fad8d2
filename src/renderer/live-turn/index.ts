import "./texts/index.ts";

export * from "./model/index.ts";
export { runtimeStore } from "./runtime.ts";
export * from "./store/index.ts";
