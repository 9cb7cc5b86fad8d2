/*
 * Runs `makeWorkbook` as a program of its own, through `runAsProgram`.
 */
import { runAsProgram } from "../base/index.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";

runAsProgram(makeWorkbook);
