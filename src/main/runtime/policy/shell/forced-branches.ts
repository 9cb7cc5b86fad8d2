import { spawnSync } from "node:child_process";
import { UNKNOWN } from "./expansion.ts";
import { hasOption, readArguments, readGitCall } from "./options.ts";
import type { ProgramCall } from "./read-command.ts";

const TIMEOUT_MS = 3000;
/** A name that git looks up. */
const LOOKED_UP = /^-$|@\{/;

/** Whether `git branch` deletes or moves a branch, whatever that alone holds. */
export function forcesBranch(words: readonly string[]): boolean {
  const given = readArguments(words);
  // Those of a server are still there.
  return hasOption(given, "-D", "-f", "--force") && !hasOption(given, "-r", "--remotes");
}

/** Whether every commit of the branches that the call deletes or moves stands elsewhere too. Not where git can't tell. */
export function keepsCommits({ words, pathsOf }: ProgramCall): boolean {
  const call = readGitCall(words);
  const given = readArguments(call.words);
  const isDeletion = hasOption(given, "-D", "-d", "--delete");
  const named = isDeletion ? given.operands : given.operands.slice(0, 1);
  const isKnown = named.length > 0 && !named.some((name) => name.includes(UNKNOWN) || LOOKED_UP.test(name));
  const branches = named.map((name) => `refs/heads/${name}`);
  const own = isKnown
    ? [...branches, "--not", ...branches.map((branch) => `--exclude=${branch}`), "--all"]
    : ["--branches", "--not", "--remotes", "--tags", "--glob=refs/stash", "HEAD"];
  const places = (call.folders.length > 0 ? call.folders : ["."]).flatMap(pathsOf);
  return places.every((place) => !place.includes(UNKNOWN) && hasNone(place, ["--ignore-missing", ...own]));
}

/** The same of branches that a push deletes on a server, as far as was fetched. */
export function standOnServer(
  places: readonly string[],
  [server = "", ...names]: readonly string[],
): boolean {
  const branches = names.map((name) => `${server}/${name.replace(/^:/, "")}`);
  const own = [
    ...branches.map((branch) => `refs/remotes/${branch}`),
    ...["--not", ...branches.map((branch) => `--exclude=${branch}`), "--remotes"],
  ];
  return branches.length > 0 && places.every((place) => hasNone(place, own));
}

function hasNone(folder: string, commits: readonly string[]): boolean {
  const { status, stdout } = spawnSync("git", ["-C", folder, "rev-list", "--max-count=1", ...commits], {
    // What is missing must not be fetched from where the repository came from.
    env: { ...process.env, GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none" },
    encoding: "utf8",
    timeout: TIMEOUT_MS,
    windowsHide: true,
  });
  return status === 0 && stdout === "";
}
