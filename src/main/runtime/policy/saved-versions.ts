import { existsSync } from "node:fs";
import path from "node:path";
import { isFolderOrInside, isInsideFolder, WORK_FOLDER } from "../../base/index.ts";
import { versionsIn } from "../confinement/index.ts";
import { isCleaning, placesCleaned } from "./shell/cleaned-places.ts";
import { hasOption, readArguments, readGitCall } from "./shell/options.ts";
import type { CommandReading, ProgramCall } from "./shell/read-command.ts";
import { wipesFolder } from "./shell/risks.ts";
import { isInAny } from "./workspace-bounds.ts";

/* What "Undo" needs lies in the workspace, where the assistant may change everything else. */

const WHERE = "They lie in `.tovix-work/`, and their names begin with `version-`.";

export const WRITE_KEEPS_VERSIONS = `Nothing was written, because this would change the user's saved versions. ${WHERE} Write to another place.`;

export const COMMAND_KEEPS_VERSIONS =
  `The command was not run, because it would also remove or change the user's saved versions. ${WHERE} ` +
  "Name the other files of that folder one by one, and end `git clean` with `-- . ':!.tovix-work'`. If the user wants " +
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
      calls.some((call) => movesAway(call, folder) || cleansAway(call, folder)),
  );
}

function movesAway({ program, words, pathsOf }: ProgramCall, folder: string): boolean {
  const moved = program === "mv" ? readArguments(words).operands.slice(0, -1).flatMap(pathsOf) : [];
  return moved.some((file) => [folder, path.dirname(folder)].includes(path.resolve(file)));
}

/** The work folder is ignored by the user's repository, and `git clean` can remove what is ignored. */
function cleansAway(call: ProgramCall, folder: string): boolean {
  if (!isCleaning(call) || !existsSync(folder)) return false;
  const { pathsOf, words } = call;
  const isIn = (place: string) => isFolderOrInside(path.resolve(place), folder);
  const cleaned = placesCleaned(call);
  if (cleaned) return cleaned.some(isIn);
  // There may be no repository yet, or too large a one for an answer in time.
  const isLeftOut = words.some((word) => word.startsWith(":!") && word.includes(WORK_FOLDER));
  const mayReach = hasOption(readArguments(words), "-x", "-X") && !isLeftOut;
  return mayReach && [".", ...readGitCall(words).folders].flatMap(pathsOf).some(isIn);
}
