/*
 * Runs the extraction as a program of its own.
 */
import { runAsProgram } from "../base/index.ts";
import { extractCase } from "./extraction/extract-case.ts";

runAsProgram(extractCase);
