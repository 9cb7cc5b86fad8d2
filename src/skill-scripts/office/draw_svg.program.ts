/*
 * Hands drawSvg to runAsProgram as soon as the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { drawSvg } from "./draw-svg.ts";

runAsProgram(drawSvg);
