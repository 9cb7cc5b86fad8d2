import { readToolInput } from "../../../shared/turn/index.ts";
import { fieldsOf, type LooseRecord, listOf, textOf } from "../../../shared/values/index.ts";

const quote = (word: unknown) => `'${String(word).replaceAll("'", `'"'"'`)}'`;

/**
 * The shell line that does what a call does; empty without a command. A background job may give its arguments, its
 * variables, its shell and its logs apart from the command, and each of them changes what happens.
 */
export function commandLineOf(input: Readonly<LooseRecord>): string {
  const command = readToolInput(input, "command").trim();
  if (!command) return "";
  const variables = Object.entries(fieldsOf(input.env))
    .filter(([name]) => /^\w+$/.test(name))
    .map(([name, value]) => `export ${name}=${quote(value)}`);
  const logs = [input.stdoutPath, input.stderrPath].filter(Boolean).map((file) => `: >> ${quote(file)}`);
  return [...variables, ...logs, invocationOf(command, input)].join("\n");
}

function invocationOf(command: string, { args, shell }: Readonly<LooseRecord>): string {
  const words = listOf(args);
  if (!shell) return words.length > 0 ? [command, ...words].map(quote).join(" ") : command;
  // With a shell the arguments are joined as they are, and may hold further commands.
  const line = [command, ...words].join(" ");
  // Both, since the rules cannot know every program that takes the line for a shell's.
  return textOf(shell) ? `${quote(shell)} -c ${quote(line)}\n${line}` : line;
}
