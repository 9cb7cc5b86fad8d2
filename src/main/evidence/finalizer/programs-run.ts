import type { ToolRecord } from "../../../shared/records/index.ts";
import { isFileWritingTool, readToolInput, writtenPaths } from "../../../shared/turn/index.ts";
import { firstUnits, textOf } from "../../../shared/values/index.ts";
import { fileNameOf, normalizePathKey } from "../ledger/paths.ts";
import { jsonText } from "../ledger/tool-outcome.ts";
import { type AnswerRequest, earlierTurns } from "./answer-request.ts";

/** A text that was only handed on, such as a report, must leave room for the script that read the sources. */
const MAX_SCRIPT_CHARS = 8000;
const MAX_CHARS = 24_000;

/**
 * The commands of a turn, and what was written of the scripts that they ran. Only these tell what was read to its end
 * where nothing but a result was printed.
 */
export function programsRun(
  request: Pick<AnswerRequest, "tools" | "turnsSoFar">,
): Readonly<Record<"commands" | "scripts", string>> | null {
  const commands = request.tools.flatMap(({ input }) => readToolInput(input, "command") || []);
  if (commands.length === 0) return null;
  const calls = [...earlierTurns(request).flatMap(({ tools = [] }) => tools), ...request.tools];
  const written = calls.filter(({ name }) => isFileWritingTool(name)).flatMap(writtenText);
  const run = new Set<(typeof written)[number]>();
  const texts = [...commands];
  // Goes on through those that it adds: one script may load another.
  for (const text of texts)
    for (const script of written)
      if (!run.has(script) && text.includes(script.name)) {
        run.add(script);
        texts.push(script.text);
      }
  const scripts = written.flatMap((script) =>
    run.has(script) ? `${script.name}:\n${firstUnits(script.text, MAX_SCRIPT_CHARS)}` : [],
  );
  const latest = (all: readonly string[]) => all.join("\n\n").slice(-MAX_CHARS);
  return { commands: latest(commands), scripts: latest(scripts) };
}

const writtenText = ({ input }: ToolRecord) =>
  writtenPaths(input).map((file) => ({
    name: fileNameOf(normalizePathKey(file)),
    text: textOf(input?.content) || readToolInput(input, "newText") || jsonText(input),
  }));
