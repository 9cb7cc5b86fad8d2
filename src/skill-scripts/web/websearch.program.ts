/*
 * Passes `searchWeb` to `runAsProgram` as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { searchWeb } from "./search/index.ts";

runAsProgram(searchWeb);
