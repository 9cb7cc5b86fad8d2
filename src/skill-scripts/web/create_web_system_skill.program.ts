/*
 * Makes `createWebSystemSkill` a command that starts on loading the module.
 */
import { runAsProgram } from "../base/index.ts";
import { createWebSystemSkill } from "./generate/index.ts";

runAsProgram(createWebSystemSkill);
