/*
 * Hands `compilePlaybook` to the common runner, which makes it a command.
 */
import { runAsProgram } from "../base/index.ts";
import { compilePlaybook } from "./run/compile/compile.ts";

runAsProgram(compilePlaybook);
