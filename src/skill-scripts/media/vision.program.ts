/*
 * Runs the picture description as a program of its own.
 */
import { runAsProgram } from "../base/index.ts";
import { describeImage } from "./vision.ts";

runAsProgram(describeImage);
