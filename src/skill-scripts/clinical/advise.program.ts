/*
 * Runs the advice command as a program of its own.
 */
import { runAsProgram } from "../base/index.ts";
import { adviseCommand } from "./advice/advise-command.ts";

runAsProgram(adviseCommand);
