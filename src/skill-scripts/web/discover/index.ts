export { discoverContracts } from "./discover.ts";
export { reportDrift } from "./drift.ts";
