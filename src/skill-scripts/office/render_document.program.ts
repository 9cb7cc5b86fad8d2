/*
 * Hands `renderDocument` to `runAsProgram`, so that it runs from the command line.
 */
import { runAsProgram } from "../base/index.ts";
import { renderDocument } from "./render-document.ts";

runAsProgram(renderDocument);
