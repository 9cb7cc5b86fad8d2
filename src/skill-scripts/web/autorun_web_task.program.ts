/*
 * Starts `autorunWebTask` as a command, as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { autorunWebTask } from "./auto/autorun.ts";

runAsProgram(autorunWebTask);
