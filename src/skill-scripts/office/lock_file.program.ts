/*
 * Runs lockFile as a program of its own through runAsProgram.
 */
import { runAsProgram } from "../base/index.ts";
import { lockFile } from "./lock-file.ts";

runAsProgram(lockFile);
