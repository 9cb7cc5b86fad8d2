/*
 * Runs `makePresentation` as a program of its own, through `runAsProgram`.
 */
import { runAsProgram } from "../base/index.ts";
import { makePresentation } from "./slides/make-presentation.ts";

runAsProgram(makePresentation);
