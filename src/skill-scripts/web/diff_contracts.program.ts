/*
 * Runs `reportDrift`, the comparison of two contract files, as a command.
 */
import { runAsProgram } from "../base/index.ts";
import { reportDrift } from "./discover/index.ts";

runAsProgram(reportDrift);
