import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { distinct, fieldsOf, listOf, parseJson } from "../../../shared/values/index.ts";
import { builtScriptsDir, userDataPath } from "../../config/index.ts";
import { parseShellCommand } from "../../tools/index.ts";
import { commandLineOf } from "./command-line.ts";
import { changesWorkspace, isClosed, readCall } from "./command-places.ts";
import type { CommandReading, ProgramCall } from "./shell/read-command.ts";
import { isAssignment } from "./shell/starters.ts";
import { onlyPrints } from "./shell/written-files.ts";
import type { PermissionContext } from "./types.ts";
import { isInAny } from "./workspace-bounds.ts";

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
  "autorun_web_task.cjs": [...BRIDGE, ...MODEL],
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

/**
 * What a guide lets a command set for them, and which values change nothing but the result. Any other variable may lead a
 * program to another address, or have it run something else.
 */
const SETTINGS: Readonly<Record<string, (value: string, context: PermissionContext) => boolean>> = {
  FFMPEG_BIN: (value, context) => isInstalled(value, "ffmpeg", context),
  SUBTITLE_FONT: () => true,
  TOVIX_VISION_MODEL: () => true,
};

/** They can neither send anything nor start another program. */
const HARMLESS = ["echo", "printf", "cat", "head", "tail", "wc", "true", "cd", ":", "export"];
/** Of these, the ones that may print what stands in a file. */
const READERS = ["cat", "head", "tail"];
/** They run the words that follow their own. */
const LEADERS = ["env", "time", "timeout", "nice"];

/** The words are only words: nothing in them is put in by the shell. */
const isLiteral = (word: string) => !/[$`]|[<>]\(/.test(word);

/** The program of that name, and not one that the assistant may have written. The guides name our own `node`. */
const isInstalled = (written: string, name: string, context: PermissionContext) =>
  written === name ||
  written === userDataPath(OPEN_DATA.programs, name) ||
  (path.isAbsolute(written) && path.basename(written) === name && isClosed(written, context));

/** Where the program of ours lies that a call runs, with its name. A file that only has its name is none. */
function ownProgramOf({ program, name: runner, words, pathsOf }: ProgramCall, context: PermissionContext) {
  const [script = ""] = words;
  const name = path.basename(script);
  if (program !== "node" || !(name in PROGRAMS) || !isInstalled(runner, program, context)) return null;
  const places = pathsOf(script);
  // Which of the folders it is in that the command enters, only the running command knows.
  const found = places.filter((place) => existsSync(place));
  try {
    const built = readFileSync(path.join(builtScriptsDir(), name));
    return found.length > 0 && found.every((place) => built.equals(readFileSync(place)))
      ? { name, places }
      : null;
  } catch {
    return null;
  }
}

/** Whether a call does nothing but run the next one. */
const onlyLeads = ({ program, name, words }: ProgramCall, next: ProgramCall | undefined) =>
  LEADERS.includes(program) &&
  name === program &&
  next?.isStarted === true &&
  words.slice(0, -1 - next.words.length).every((word) => isAssignment(word) || /^\d+[smhd]?$/.test(word));

/** Whether a command does nothing but run programs of ours, with words that are known before it runs. */
export function runsOwnProgramOnly(
  line: string,
  { calls, settings, touched }: CommandReading,
  context: PermissionContext,
): boolean {
  const { pipelines, complete } = parseShellCommand(line);
  const own = calls.map((call) => ownProgramOf(call, context));
  const programs = own.flatMap((program) => program?.places ?? []);
  return (
    complete &&
    programs.length > 0 &&
    pipelines.flat().every(({ words, outputs, documents }) => {
      const ownWords = HARMLESS.includes(words[0] ?? "") ? [...words, ...outputs] : words;
      return [...ownWords, ...documents].every(isLiteral);
    }) &&
    calls.every(
      (call, at) =>
        own[at] ||
        onlyLeads(call, calls[at + 1]) ||
        // `printf -v` sets a variable.
        (HARMLESS.includes(call.name) && !(call.name === "printf" && call.words[0]?.startsWith("-"))),
    ) &&
    settings.every((setting) => {
      const [name = "", ...value] = setting.split("=");
      return Object.hasOwn(SETTINGS, name) && SETTINGS[name]?.(value.join("="), context);
    }) &&
    // It could write another program in the place of ours before it runs that.
    !touched.some((file) => /[*?[]/.test(file) || isInAny(programs, file, ""))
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
  const command = readCall(input, folder, homedir());
  const readsFile = command?.calls.some(
    ({ program, words }) => READERS.includes(program) && !words.every((word) => /^-|^\d+$/.test(word)),
  );
  return command !== null && !readsFile && runsOwnProgramOnly(line, command, { cwd: folder });
}

/** In the environment of all commands, it names the program that reads documents. */
const READER = /\bTOVIX_EXTRACT_SCRIPT\b/;

/** Whether a command may run any program of ours, wherever it has its path from. What a script in another language runs is named there. */
export function mayRunOwnProgram(input: Readonly<Record<string, unknown>>, folder: string): boolean {
  const line = commandLineOf(input);
  const calls = readCall(input, folder, homedir())?.calls ?? [];
  const run = calls.flatMap(({ program, words, pathsOf }) =>
    program === "node" ? words.flatMap(pathsOf) : [],
  );
  const names = distinct([line, ...run].flatMap((text) => text.match(/[\w-]+\.cjs\b/g) ?? []));
  return READER.test(line) || names.some((name) => existsSync(path.join(builtScriptsDir(), name)));
}

/** Whether a command does nothing but print what stands in files, so that it prints the same when it runs again. */
export function onlyReads(input: Readonly<Record<string, unknown>>, folder: string): boolean {
  const calls = readCall(input, folder, homedir())?.calls ?? [];
  const readsDocuments = ({ name, words: [script = "", option] }: ProgramCall) =>
    isInstalled(name, "node", { cwd: folder }) && READER.test(script) && option === "--text";
  return (
    !changesWorkspace(input, folder) &&
    calls.every(
      (call, at) =>
        onlyPrints(call.name, call.words) || readsDocuments(call) || onlyLeads(call, calls[at + 1]),
    )
  );
}

/** The variables with keys that a command needs, by the beginnings of their names. */
export function keysForCommand(input: Readonly<Record<string, unknown>>, folder: string): string[] {
  const calls = readCall(input, folder, homedir())?.calls ?? [];
  return calls.flatMap((call) => PROGRAMS[ownProgramOf(call, { cwd: folder })?.name ?? ""] ?? []);
}
