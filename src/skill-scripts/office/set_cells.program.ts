/*
 * Hands `setCells` to `runAsProgram`, and adds nothing to it.
 */
import { runAsProgram } from "../base/index.ts";
import { setCells } from "./sheets/set-cells.ts";

runAsProgram(setCells);
