/*
 * Runs contract discovery as a program of its own; importing this starts it.
 */
import { runAsProgram } from "../base/index.ts";
import { discoverContracts } from "./discover/index.ts";

runAsProgram(discoverContracts);
