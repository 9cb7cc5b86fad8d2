/*
 * Runs `makePdf` as a program of its own, through `runAsProgram`.
 */
import { runAsProgram } from "../base/index.ts";
import { makePdf } from "./pdf/make-pdf.ts";

runAsProgram(makePdf);
