/*
 * Turns a recorded trajectory, from a file or the standard input, into a procedure card and
 * delivers it as JSON to the --out file or the standard output; input that is not valid JSON
 * fails.
 */
import path from "node:path";
import { deliverJson, jsonProgram, readJsonFile } from "../../base/index.ts";
import { distillProcedureCard } from "./procedure-card.ts";

const FORM = {
  usage: "Usage: distill_procedure_card [--in <trajectory>] [--out <card>]",
  values: ["in", "out"],
};

export const distillCard = jsonProgram(FORM, async (flags, terminal) => {
  const [file, out] = [flags.text("in"), flags.text("out")];
  const trajectory = file
    ? await readJsonFile(path.resolve(terminal.cwd, file))
    : JSON.parse(await terminal.readInput());
  await deliverJson(terminal, out, distillProcedureCard(trajectory));
  if (out) terminal.report(`[distill] wrote ${out}`);
});
