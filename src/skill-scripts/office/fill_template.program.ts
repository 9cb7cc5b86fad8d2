/*
 * Hands fillTemplate to runAsProgram as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { fillTemplate } from "./templates/fill-template.ts";

runAsProgram(fillTemplate);
