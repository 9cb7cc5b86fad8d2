/*
 * Runs `makeWordDocument` as a program of its own, through `runAsProgram`.
 */
import { runAsProgram } from "../base/index.ts";
import { makeWordDocument } from "./word/make-document.ts";

runAsProgram(makeWordDocument);
