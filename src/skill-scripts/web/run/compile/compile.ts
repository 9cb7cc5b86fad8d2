/*
 * Reads a playbook and a plan from the files that the flags name, and hands them to compileScript
 * for the text of a script. Only the playbook supplies the allowed domains.
 */
import { fieldsOf, listOf, uniqueStrings } from "../../../../shared/values/index.ts";
import { normalizeAllowList } from "../../../../shared/web-systems/index.ts";
import { jsonProgram, writeWhole } from "../../../base/index.ts";
import { fileOf, readPlaybookAndPlan } from "../documents.ts";
import { compileScript } from "./script.ts";

const FORM = {
  usage:
    "Usage: compile_playbook --playbook <file> --action <name> --plan <validated plan> [--out <file.cjs>]",
  values: ["playbook", "action", "plan", "out"],
  failsInOneLine: true,
};

/** Turns a plan that the executor has validated into a script that replays it. */
export const compilePlaybook = jsonProgram(FORM, async (flags, terminal) => {
  const { playbook, action, plan } = await readPlaybookAndPlan(flags, terminal);
  const script = compileScript(
    plan,
    action,
    normalizeAllowList(uniqueStrings(fieldsOf(playbook).allowedDomains)),
  );
  const out = fileOf(flags, "out", terminal);
  // Without --out the script itself is the output. With it, the output is one line of JSON,
  // printed only after the file is written.
  if (!out) return terminal.print(script);
  await writeWhole(out, script);
  terminal.print(
    `${JSON.stringify({ ok: true, out, operations: listOf(fieldsOf(plan).operations).length })}\n`,
  );
});
