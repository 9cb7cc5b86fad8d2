/*
 * Hands `replaceText` to `runAsProgram`, and adds nothing to it.
 */
import { runAsProgram } from "../base/index.ts";
import { replaceText } from "./templates/replace-text.ts";

runAsProgram(replaceText);
