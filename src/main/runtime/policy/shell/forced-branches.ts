import { UNKNOWN } from "./expansion.ts";
import { hasOption, readArguments, readGitCall } from "./options.ts";
import type { ProgramCall } from "./read-command.ts";
import { runGit } from "./run-git.ts";

const MOST_LISTED = 1000;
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

/** What a push puts in the place of a branch on a server. */
export interface ReplacedBranch {
  /** Empty for the one to which the current branch is pushed. */
  readonly name: string;
  /** Empty where it deletes the branch. */
  readonly by: string;
}

/** One that a server has, and would have no more. */
export interface LostCommit {
  readonly id: string;
  readonly author: string;
  readonly subject: string;
}

/**
 * What a server would lose with its branches, as far as was fetched. A commit is not lost that stands on another branch there, be it
 * picked, or that a rebase or an amend has made anew, nor one that is `sent` there first. Null where git can't tell.
 */
export function findLostOnServer(
  folder: string,
  server: string,
  replaced: readonly ReplacedBranch[],
  sent: readonly string[],
): LostCommit[] | null {
  const fullNameOf = (name: string) => runGit(folder, ["rev-parse", "--symbolic-full-name", name])?.trim();
  const branches = replaced.map(({ name, by }) => {
    if (!name) return fullNameOf("@{push}")?.replace("refs/remotes/", "");
    const own = by && ["HEAD", "@"].includes(name) ? fullNameOf("HEAD") : name;
    return own && `${server}/${own.replace("refs/heads/", "")}`;
  });
  const known = branches.flatMap((branch) => branch || []);
  if (known.length === 0 || known.length < branches.length) return null;
  const there = known.map((branch) => `refs/remotes/${branch}`);
  // The name of the server's main branch stands for that branch once more.
  const others = [...known, "*/HEAD"].map((branch) => `--exclude=${branch}`);
  const pushed = replaced.flatMap(({ by }) => by || []);
  const standing = sent.flatMap(
    (one) => runGit(folder, ["rev-parse", "-q", "--verify", `${one}^{commit}`])?.trim() || [],
  );
  const alone = listCommits(folder, [
    // What was never fetched may be a new branch, unless it is to be deleted.
    ...(pushed.length > 0 ? ["--ignore-missing"] : []),
    ...there,
    ...[...pushed, ...standing].map((by) => `^${by}`),
    "--not",
    ...others,
    "--remotes",
  ]);
  if (!alone?.length) return alone;
  const listBeside = (...commits: readonly string[]) =>
    listCommits(folder, ["--ignore-missing", ...commits, ...there.map((branch) => `^${branch}`)]) ?? [];
  const picked = new Set(listBeside("--remotes").map(({ written, subject }) => `${written} ${subject}`));
  const lost = alone.filter(({ written, subject }) => !picked.has(`${written} ${subject}`));
  const added = pushed.length > 0 ? listBeside("--end-of-options", ...pushed) : [];
  for (const { written, subject } of added) {
    const copies = lost.filter((one) => one.written === written);
    const [copy] = [...copies.filter((one) => one.subject === subject), ...copies];
    if (copy) lost.splice(lost.indexOf(copy), 1);
  }
  return lost;
}

/** The latest first. `written` stays when git makes one anew. */
function listCommits(folder: string, commits: readonly string[]) {
  const form = "--format=%H%x00%ae %at%x00%an%x00%s";
  const listed = [
    "log",
    "--no-show-signature",
    "--no-merges",
    `--max-count=${MOST_LISTED}`,
    form,
    ...commits,
  ];
  const lines = runGit(folder, listed)?.split("\n").filter(Boolean);
  return (
    lines?.map((line) => {
      const [id = "", written = "", author = "", subject = ""] = line.split("\0");
      return { id, written, author, subject };
    }) ?? null
  );
}

const hasNone = (folder: string, commits: readonly string[]): boolean =>
  runGit(folder, ["rev-list", "--max-count=1", ...commits]) === "";
