/*
 * Hands editPdf to runAsProgram as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { editPdf } from "./pdf/edit-pdf.ts";

runAsProgram(editPdf);
