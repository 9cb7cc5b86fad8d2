/*
 * Runs the playbook writer as a program.
 */
import { runAsProgram } from "../base/index.ts";
import { createMailPlaybook } from "./create-playbook.ts";

runAsProgram(createMailPlaybook);
