/*
 * Runs the `showData` command as a program of its own.
 */
import { runAsProgram } from "../base/index.ts";
import { showData } from "./show-data.ts";

runAsProgram(showData);
