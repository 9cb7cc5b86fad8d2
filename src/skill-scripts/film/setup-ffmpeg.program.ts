/*
 * Runs the ffmpeg and font setup as a program.
 */
import { runAsProgram } from "../base/index.ts";
import { setupFfmpeg } from "./setup-ffmpeg.ts";

runAsProgram(setupFfmpeg);
