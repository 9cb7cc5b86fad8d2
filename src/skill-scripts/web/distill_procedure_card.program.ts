/*
 * Runs the distilling of a card as a program; importing this starts it.
 */
import { runAsProgram } from "../base/index.ts";
import { distillCard } from "./auto/distill.ts";

runAsProgram(distillCard);
