/*
 * Joins the scripted main process with the real renderer modules. Its import stands first, so
 * assistantClient is set before they are evaluated.
 */
import {
  breakJob,
  drafts,
  made,
  notices,
  privateOnes,
  pushJobs,
  reminded,
  repeats,
  tasks,
} from "./scripted-main.ts";

export { buildTaskPrompt } from "../../../shared/conversation/index.ts";
export { initI18n, store } from "../../base/index.ts";
export { newLiveTurn, runtimeStore } from "../../live-turn/index.ts";
export * from "../index.ts";
export { breakJob, drafts, made, notices, privateOnes, pushJobs, reminded, repeats, tasks };
