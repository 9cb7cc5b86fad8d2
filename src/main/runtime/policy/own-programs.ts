import { readFileSync } from "node:fs";
import path from "node:path";
import { fieldsOf, listOf, parseJson } from "../../../shared/values/index.ts";
import { builtScriptsDir } from "../../config/index.ts";
import { parseShellCommand, type ShellCall } from "../../tools/index.ts";
import { commandLineOf } from "./command-line.ts";

const MODEL = ["ANTHROPIC_"];
const MEDIA = [
  ...["TOVIX_MEDIA_", "TOVIX_GPU_", "VISION_", "DASHSCOPE_", "ALIYUN_BAILIAN_", "VOLCENGINE_", "ARK_"],
  ...["KLING_", "MINIMAX_", "ZHIPU_", "BIGMODEL_"],
];
const BRIDGE = ["TOVIX_CONNECTOR_BRIDGE_"];

/**
 * The programs of our skills that need the network or the application's own data, each with the beginnings of the
 * names of the variables whose keys it needs. The others work confined, like any command.
 */
const PROGRAMS: Readonly<Record<string, readonly string[]>> = {
  "websearch.cjs": ["WEBSEARCH_"],
  "webfetch.cjs": [],
  "generate-image.cjs": MEDIA,
  "generate-speech.cjs": MEDIA,
  "generate-video.cjs": MEDIA,
  "generate-film.cjs": MEDIA,
  "vision.cjs": MEDIA,
  "setup-ffmpeg.cjs": [],
  "extract_case.cjs": MODEL,
  "mail_connector_action.cjs": BRIDGE,
  "create_mail_playbook.cjs": [],
  "query_document_index.cjs": [],
  "autorun_web_task.cjs": MODEL,
  "execute_web_playbook.cjs": [],
  "capture_session.cjs": BRIDGE,
  "learn_web_system.cjs": [...BRIDGE, ...MODEL],
  "scan_web_system.cjs": MODEL,
  "discover_contracts.cjs": [],
  "frontend_source_intelligence.cjs": [],
  "probe_api_coverage.cjs": [],
  "create_web_system_skill.cjs": [],
  "finalize_web_system_learning.cjs": [],
};

/** They can neither send anything nor start another program. */
const HARMLESS = ["echo", "printf", "cat", "head", "tail", "wc", "true", "cd"];
/** Of these, the ones that may print what stands in a file. */
const READERS = ["cat", "head", "tail"];

/** The words are only words: nothing in them is put in by the shell. */
const isLiteral = (word: string) => !/[$`]|[<>]\(/.test(word);

/** The program of ours that a call runs. A file that only has its name is none. */
function ownProgramOf({ words }: ShellCall, folder: string): string | null {
  const [runner = "", script = ""] = words;
  const name = path.basename(script);
  if (path.basename(runner) !== "node" || !(name in PROGRAMS)) return null;
  try {
    const built = readFileSync(path.join(builtScriptsDir(), name));
    return built.equals(readFileSync(path.resolve(folder, script))) ? name : null;
  } catch {
    return null;
  }
}

const programsIn = (calls: readonly ShellCall[], folder: string) =>
  calls.flatMap((call) => ownProgramOf(call, folder) ?? []);

/** Whether a command line does nothing but run programs of ours, with words that are known before it runs. */
export function runsOwnProgramOnly(line: string, folder: string): boolean {
  const { pipelines, complete } = parseShellCommand(line);
  const calls = pipelines.flat();
  const own = calls.filter((call) => ownProgramOf(call, folder));
  return (
    complete &&
    own.length > 0 &&
    calls.every(({ words, documents }) => [...words, ...documents].every(isLiteral)) &&
    calls.every((call) => own.includes(call) || HARMLESS.includes(call.words[0] ?? ""))
  );
}

/** Whether the assistant says that a web search holds words which are private to the user. Only it can tell. */
export function sendsPrivateWords(line: string): boolean {
  const calls = parseShellCommand(line).pipelines.flat();
  const texts = calls.flatMap(({ words, documents }) => [...words, ...documents]);
  return texts.some((text) => listOf(fieldsOf(parseJson(text)).private).length > 0);
}

/** Whether all that a command prints comes from the web, or stands in the command itself. */
export function printsOnlyWeb(input: Readonly<Record<string, unknown>>, folder: string): boolean {
  const line = commandLineOf(input);
  const calls = parseShellCommand(line).pipelines.flat();
  const readsFile = calls.some(
    ({ words: [program = "", ...words] }) =>
      READERS.includes(program) && !words.every((word) => /^-|^\d+$/.test(word)),
  );
  return !readsFile && runsOwnProgramOnly(line, folder);
}

/** The variables with keys that a command needs, by the beginnings of their names. */
export function keysForCommand(input: Readonly<Record<string, unknown>>, folder: string): string[] {
  const calls = parseShellCommand(commandLineOf(input)).pipelines.flat();
  return programsIn(calls, folder).flatMap((name) => PROGRAMS[name] ?? []);
}
