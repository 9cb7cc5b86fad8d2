import { runAsProgram } from "../base/index.ts";
import { executePlaybook } from "./run/execute.ts";

runAsProgram(executePlaybook);
