import { type Command, jsonProgram, printJson, type Terminal } from "../../../base/index.ts";
import type { RunChild } from "./child-runner.ts";
import { LEARNING_FLAGS, learningOptionsOf } from "./learning-options.ts";
import { LearningRun } from "./learning-run.ts";
import { buildPlan } from "./plan.ts";

export function learnWebSystem(childRunnerFor: (terminal: Terminal) => RunChild): Command {
  return jsonProgram(LEARNING_FLAGS, async (flags, terminal) => {
    const options = learningOptionsOf(flags, terminal);
    if (options.dryRun || flags.has("plan-only")) return printJson(terminal, buildPlan(options));
    printJson(terminal, await new LearningRun(options, childRunnerFor(terminal)).run(terminal));
  });
}
