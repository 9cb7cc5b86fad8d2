export { cancelOpenTasks, type GraphStore, RunGraph } from "./run-graph.ts";
