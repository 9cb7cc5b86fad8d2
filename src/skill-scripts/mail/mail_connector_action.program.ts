/*
 * Runs the mail connector action as a program.
 */
import { runAsProgram } from "../base/index.ts";
import { runMailConnectorAction } from "./connector-action.ts";

runAsProgram(runMailConnectorAction);
