import path from "node:path";
import { errorText, type Flags, readJsonFile, type Terminal } from "../../base/index.ts";

/** The file that a flag names. Empty without the flag. */
export const fileOf = (flags: Flags, name: string, { cwd }: Terminal) =>
  flags.text(name) && path.resolve(cwd, flags.text(name));

export function readDocument(flags: Flags, name: string, terminal: Terminal): Promise<unknown> {
  return readJsonFile(fileOf(flags, name, terminal)).catch((error) => {
    throw new Error(`${name} is not valid JSON: ${errorText(error)}`);
  });
}

/** What the executor and the compiler are both given. */
export async function readPlaybookAndPlan(flags: Flags, terminal: Terminal) {
  if (!["playbook", "action", "plan"].every(flags.text))
    throw new Error("Missing --playbook, --action, or --plan");
  const playbook = await readDocument(flags, "playbook", terminal);
  return { playbook, action: flags.text("action"), plan: await readDocument(flags, "plan", terminal) };
}
