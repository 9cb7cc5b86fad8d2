export { ensureRuntimeNodeShim } from "./node-shim.ts";
