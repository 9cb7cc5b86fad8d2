/*
 * Passes `fetchPage` to `runAsProgram` as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { fetchPage } from "./fetch/index.ts";

runAsProgram(fetchPage);
