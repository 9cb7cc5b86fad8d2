import { readFile } from "node:fs/promises";
import path from "node:path";
import { isPlainRecord, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import type { Terminal } from "../../base/index.ts";
import { CaseFailure, caseCommand, casesFolder } from "../case-command.ts";
import { loadCases } from "../knowledge/case-files.ts";
import { deidentifyCase } from "../privacy/deidentify.ts";
import { resolvePseudonymKey } from "../privacy/pseudonym-key.ts";
import { type EmrCase, readCase } from "../record/emr-case.ts";
import { answerQuestion, buildAdvice, type Model } from "./advise.ts";

/**
 * The agent that runs this command is the model. A run without `answer` gives it the `prompt`; a second one, with its
 * answer, gives the text for the clinician. So no case goes to a further service, and no further call is billed.
 */
export const adviseCommand = caseCommand("ADVICE_FAILED", async (input, terminal) => {
  const library = await loadCases(casesFolder(terminal, input.dir));
  const [question, limit] = [textOf(input.question).trim(), Number(input.limit)];
  let prompt: string | undefined;
  const model: Model = (asked) => {
    if (input.answer === undefined) prompt = asked;
    return input.answer;
  };
  const result = question
    ? answerQuestion(library, question, model, limit)
    : buildAdvice(await readPatient(input, terminal), library, model, limit);
  return { ok: true, ...result, prompt };
});

async function readPatient(
  { patient, caseFile, salt }: LooseRecord,
  { cwd, env }: Terminal,
): Promise<EmrCase> {
  const raw: unknown = caseFile
    ? JSON.parse(await readFile(path.resolve(cwd, String(caseFile)), "utf8"))
    : patient;
  if (!isPlainRecord(raw)) throw new CaseFailure("BAD_INPUT", "需要 question 或 patient 或 caseFile。");
  return readCase(deidentifyCase(raw, await resolvePseudonymKey(salt, env)).deidentified);
}
