/*
 * Hands `recalculate` to `runAsProgram`; the work itself is done there.
 */
import { runAsProgram } from "../base/index.ts";
import { recalculate } from "./sheets/recalculate.ts";

runAsProgram(recalculate);
