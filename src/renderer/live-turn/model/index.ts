export { closeStreamingBlocks } from "../../../shared/turn/index.ts";
export * from "./activity.ts";
export * from "./live-turn.ts";
export * from "./renderable-timeline.ts";
export * from "./stored-turns.ts";
export * from "./task-run.ts";
export * from "./timeline.ts";
export * from "./tool-model.ts";
