/*
 * Reads a mail connector spec from a file, has the playbook built from it and writes that as
 * indented JSON. Both outcomes are reported as JSON with an `ok` member: success on the normal
 * output, failure on the error output with a failed status. Nothing is written unless the spec
 * passes its checks.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { type Command, errorText } from "../base/index.ts";
import { buildMailPlaybook } from "./playbook.ts";

const usage = (script: string) => `Usage:
  node ${path.basename(script)} --spec mail-connector.json --out mail-playbook.json

The spec must contain id, name, provider, account, and secretRefs[].
Never put raw passwords/API keys/tokens in the spec.
`;

const indented = (value: object) => JSON.stringify(value, null, 2);

/** Writes the playbook of a mail connector. It names secrets and never holds one. */
export const createMailPlaybook: Command = async (terminal) => {
  try {
    const files = readArguments(terminal.args);
    if (!files) return terminal.print(usage(terminal.script));
    const spec: unknown = JSON.parse(await readFile(path.resolve(terminal.cwd, files.spec), "utf8"));
    const playbook = buildMailPlaybook(spec, new Date(terminal.now()).toISOString());
    const out = path.resolve(terminal.cwd, files.out);
    // The output folder may not exist yet; with `recursive` an existing one is no error.
    await mkdir(path.dirname(out), { recursive: true });
    await writeFile(out, `${indented(playbook)}\n`);
    const { provider } = playbook.connector.metadata;
    terminal.print(`${indented({ ok: true, id: playbook.id, out, provider })}\n`);
  } catch (error) {
    terminal.report(indented({ ok: false, error: errorText(error) }));
    terminal.markFailed();
  }
};

/** Null when help is asked for. */
function readArguments(args: readonly string[]): { spec: string; out: string } | null {
  const files = { spec: "", out: "" };
  // A copy, because `shift` would otherwise empty the terminal's own argument list.
  const words = [...args];
  for (let word = words.shift(); word !== undefined; word = words.shift()) {
    if (word === "--help" || word === "-h") return null;
    if (word !== "--spec" && word !== "--out") throw new Error(`Unknown argument: ${word}`);
    // The next word is the value whatever it looks like. If there is none, the empty text left
    // here fails the checks below.
    files[word === "--spec" ? "spec" : "out"] = words.shift() ?? "";
  }
  if (!files.spec) throw new Error("Missing --spec");
  if (!files.out) throw new Error("Missing --out");
  return files;
}
