import { readFile } from "node:fs/promises";
import path from "node:path";
import { errorText } from "./failure.ts";
import { type FlagNames, type Flags, readFlags } from "./flags.ts";
import type { Command, Terminal } from "./terminal.ts";
import { writeWhole } from "./whole-file.ts";

interface ProgramForm extends FlagNames {
  readonly usage: string;
  /** The failure is printed on one line, instead of indented. */
  readonly failsInOneLine?: boolean;
}

/** A command with flags and `--help`, which tells any failure as `{ok: false, error}` on standard error. */
export function jsonProgram(
  form: ProgramForm,
  work: (flags: Flags, terminal: Terminal) => Promise<void>,
): Command {
  return async (terminal) => {
    if (terminal.args.some((arg) => arg === "--help" || arg === "-h"))
      return terminal.print(`${form.usage}\n`);
    try {
      await work(readFlags(terminal.args, form), terminal);
    } catch (error) {
      terminal.report(
        JSON.stringify({ ok: false, error: errorText(error) }, null, form.failsInOneLine ? 0 : 2),
      );
      terminal.markFailed();
    }
  };
}

const indented = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`;

export const printJson = (terminal: Pick<Terminal, "print">, value: unknown) =>
  terminal.print(indented(value));

export const readJsonFile = async (file: string): Promise<unknown> =>
  JSON.parse(await readFile(file, "utf8"));

export const writeJsonFile = (file: string, value: unknown, mode?: number) =>
  writeWhole(file, indented(value), mode);

/** To the file that `out` names, and without one to standard output. */
export async function deliverJson(terminal: Terminal, out: string, value: unknown): Promise<void> {
  if (out) await writeJsonFile(path.resolve(terminal.cwd, out), value);
  else printJson(terminal, value);
}
