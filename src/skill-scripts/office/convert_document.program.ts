/*
 * Hands convertDocument to runAsProgram as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { convertDocument } from "./convert-document.ts";

runAsProgram(convertDocument);
