import path from "node:path";
import { recordsOf, textOf } from "../../shared/values/index.ts";
import {
  authRecipePathOf,
  buildApiPlan,
  type FormChange,
  type FormLook,
  SESSIONS_FOLDER,
  slugifySystem,
} from "../../shared/web-systems/index.ts";
import { builtScriptsDir, userDataPath } from "../config/index.ts";
import { learnedCallOf, runViaExecutor } from "../tools/index.ts";

/** The question to the user waits for it. */
const LIMIT_MS = 10_000;

const formChangeOf = ({ name, values }: Record<string, unknown>): FormChange => ({
  name: textOf(name),
  values: recordsOf(values).map(({ line, was, is }) => ({
    ...(textOf(line) && { line: textOf(line) }),
    was: textOf(was),
    is: textOf(is),
  })),
});

/** What a call of a learned system would change on the page of its form. Undefined for a call that sends no form. */
export function lookAtForm(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
): Promise<FormLook> | undefined {
  const call = learnedCallOf(toolName);
  if (call?.contract.contentType !== "form" || call.capability.risk === "read") return undefined;
  const { system, capability, contract } = call;
  const sessionPath = userDataPath(SESSIONS_FOLDER, `${slugifySystem(system.systemId)}.json`);
  const files = {
    executor: path.join(builtScriptsDir(), "execute_web_playbook.cjs"),
    folder: system.folder,
    sessionPath,
    authRecipePath: authRecipePathOf(sessionPath),
  };
  const look = async () => {
    const run = { plan: buildApiPlan(capability, contract, input), confirmed: false, showsChanges: true };
    const { changes, message, isRefusal } = await runViaExecutor(files, run, AbortSignal.timeout(LIMIT_MS));
    return {
      changes: recordsOf(changes).map(formChangeOf),
      ...(isRefusal === true && { refusal: textOf(message) }),
    };
  };
  return look();
}
