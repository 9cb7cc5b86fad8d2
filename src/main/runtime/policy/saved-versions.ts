import { existsSync } from "node:fs";
import path from "node:path";
import { isFolderOrInside, isInsideFolder, WORK_FOLDER } from "../../base/index.ts";
import { versionsIn } from "../confinement/index.ts";
import { hasOption, optionValues, readArguments, readGitCall } from "./shell/options.ts";
import type { CommandReading, ProgramCall } from "./shell/read-command.ts";
import { wipesFolder } from "./shell/risks.ts";
import { isInAny } from "./workspace-bounds.ts";

/* What "Undo" needs lies in the workspace, where the assistant may change everything else. */

const WHERE = "They lie in `.tovix-work/`, and their names begin with `version-`.";

export const WRITE_KEEPS_VERSIONS = `Nothing was written, because this would change the user's saved versions. ${WHERE} Write to another place.`;

export const COMMAND_KEEPS_VERSIONS =
  `The command was not run, because it would also remove or change the user's saved versions. ${WHERE} ` +
  "Name the other files of that folder one by one, and give `git clean` the option `-e .tovix-work`. If the user wants " +
  "something gone from the versions too, tell them: they quit Tovix and delete these folders, and all versions go.";

export const writesVersions = (files: readonly string[], cwd: string): boolean =>
  cwd !== "" && files.some((file) => isInAny(versionsIn(cwd), file, cwd));

/** As far as the command's words tell. A confined one cannot change them, whatever it does. */
export function changesVersions(command: CommandReading, cwd: string): boolean {
  if (cwd === "") return false;
  const { calls, touched, entered } = command;
  const written = touched.filter((file) => !entered.includes(file));
  return versionsIn(cwd).some(
    (folder) =>
      wipesFolder(command, folder) ||
      written.some((file) => isInsideFolder(folder, file)) ||
      calls.some((call) => movesAway(call, folder) || (existsSync(folder) && cleansAway(call, folder))),
  );
}

function movesAway({ program, words, pathsOf }: ProgramCall, folder: string): boolean {
  const moved = program === "mv" ? readArguments(words).operands.slice(0, -1).flatMap(pathsOf) : [];
  return moved.some((file) => [folder, path.dirname(folder)].includes(path.resolve(file)));
}

const EXCLUDE = ["-e", "--exclude"];

/** The work folder is ignored by the user's repository, and `-x` removes what is ignored. */
function cleansAway({ program, words, pathsOf }: ProgramCall, folder: string): boolean {
  const { folders, action, words: given } = readGitCall(words);
  const clean = readArguments(given, EXCLUDE);
  if (program !== "git" || action !== "clean" || !hasOption(clean, "-x", "-X")) return false;
  if (hasOption(clean, "-n", "--dry-run")) return false;
  if (optionValues(clean, EXCLUDE).some((name) => name.includes(WORK_FOLDER))) return false;
  const [first = ".", ...others] = clean.operands.length > 0 ? clean.operands : folders;
  return [first, ...others].flatMap(pathsOf).some((place) => isFolderOrInside(path.resolve(place), folder));
}
