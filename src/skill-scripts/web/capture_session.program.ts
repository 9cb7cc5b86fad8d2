/*
 * Runs `captureSession` as a command once the module is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { captureSession } from "./login/capture.ts";

runAsProgram(captureSession);
