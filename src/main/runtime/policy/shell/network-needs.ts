import { existsSync, statSync } from "node:fs";
import { distinct } from "../../../../shared/values/index.ts";
import { realPathOf } from "../../../base/index.ts";
import { gitFolderOf, gitServersOf, hostOf, newHosts } from "../../confinement/index.ts";
import { hasOption, readArguments, readGitCall } from "./options.ts";
import type { CommandReading, ProgramCall } from "./read-command.ts";
import { runGit } from "./run-git.ts";
import { INTERPRETERS, SHELLS } from "./starters.ts";

/*
 * Programs that are known to fail without the network. The user is asked about them at once, which saves a try in
 * vain, and what that leaves half done: `npm ci` removes the packages before it looks for new ones. Whatever is missing
 * here, or may find all it needs on this disk, runs confined, and is told how to ask if it fails.
 */

const names = (list: string): ReadonlySet<string> => new Set(list.split(" "));

/** What they are given goes to a machine or a person that their words name. */
const SENDERS = names(
  "ssh scp sftp ftp lftp telnet nc ncat netcat socat rclone sendmail mail mailx mutt msmtp swaks",
);

const ALWAYS = new Set([
  ...SENDERS,
  ...names(
    "dig nslookup ping traceroute whois aws gcloud az gh glab kubectl docker podman apt apt-get brew snap flatpak dnf " +
      "yum pacman",
  ),
]);

const INSTALLS = names(
  "install i ci add update up upgrade outdated audit view info create dlx login publish",
);

const BY_ACTION: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["npm", INSTALLS],
  ["pnpm", INSTALLS],
  ["bun", INSTALLS],
  ["yarn", new Set([...INSTALLS, ""])],
  ["pip", names("install download wheel index search")],
  ["pip3", names("install download wheel index search")],
  ["pipx", names("install upgrade run")],
  ["uv", names("add sync lock pip tool")],
  ["poetry", names("install add update lock publish")],
  ["conda", names("install create update search")],
  ["cargo", names("install add update fetch search publish")],
  ["go", names("get install")],
  ["gem", names("install update push")],
  ["bundle", names("install update")],
  ["composer", names("install require update")],
]);

const GIT_ACTIONS = names("fetch pull clone push ls-remote send-email");
const GIT_READS = names("fetch pull ls-remote remote");
const ALL_REMOTES = ["--all", "--multiple"];
/** Options of `curl` and `wget` that take a value. */
const TRANSFER_VALUES = ["-o", "-H", "-d", "-X", "-u", "-A", "-F", "-T", "-w", "-m", "-O"];
const LOOPBACK = /^(?:https?:\/\/)?(?:localhost|127\.\d+\.\d+\.\d+|\[::1\])(?:[:/?#]|$)/i;

/** Reading from the Git servers that the repository of `workspace` names needs none, where the user has agreed to their hosts. */
export const needsNetwork = ({ calls }: CommandReading, workspace = ""): boolean =>
  calls.some((call) => {
    if (!goesOnline(call)) return false;
    const hosts = workspace ? ownHostsReadBy(call, workspace) : null;
    return hosts === null || newHosts(hosts).length > 0;
  });

/** The hosts to which the user has to agree so that a command needs no network. None where it needs that in any case. */
export function gitHostsWanted({ calls }: CommandReading, workspace: string): string[] {
  const hosts = calls.filter(goesOnline).map((call) => ownHostsReadBy(call, workspace));
  return hosts.includes(null) ? [] : newHosts(distinct(hosts.flatMap((some) => some ?? [])));
}

/** Whether Git reads from a server, or may. */
const readsServer = ({ program, words }: ProgramCall): boolean =>
  program === "git" && GIT_READS.has(readGitCall(words).action);

export const readsServers = ({ calls }: Pick<CommandReading, "calls">): boolean => calls.some(readsServer);

/** Of a call that only reads from servers which the workspace's own repository names. Null for any other. */
function ownHostsReadBy(call: ProgramCall, workspace: string): string[] | null {
  if (!readsServer(call)) return null;
  const servers = gitServersOf(workspace);
  const { folders, words } = readGitCall(call.words);
  const given = readArguments(words);
  const named = given.operands.find((word) => servers.has(word)) ?? "";
  if (servers.size === 0 || (given.operands.length > 0 && !named)) return null;
  const places = [folders[0] ?? "."].flatMap(call.pathsOf);
  const repositories = places.map((folder) =>
    runGit(folder, ["rev-parse", "--path-format=absolute", "--git-common-dir"])?.trim(),
  );
  const own = gitFolderOf(realPathOf(workspace));
  const addresses = places.flatMap((folder) => addressesOf(folder, named, hasOption(given, ...ALL_REMOTES)));
  return repositories.every((place) => place === own) ? addresses.map(hostOf).filter(Boolean) : null;
}

const BODY_OPTIONS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  [
    "curl",
    names(
      "-d --data --data-ascii --data-binary --data-raw --data-urlencode --json -F --form --form-string -T --upload-file",
    ),
  ],
  ["wget", names("--post-data --post-file --body-data --body-file")],
]);

/** Whether its words send something from here away, and do not only fetch. */
export const sendsAway = ({ calls }: CommandReading): boolean =>
  calls.filter(goesOnline).some(({ program, words }) => {
    const bodyOptions = BODY_OPTIONS.get(program);
    if (bodyOptions)
      return readArguments(words, TRANSFER_VALUES).options.some(({ name }) => bodyOptions.has(name));
    if (program === "rsync") return isRemote(words.at(-1) ?? "");
    return SENDERS.has(program) || (program === "git" && readGitCall(words).action === "send-email");
  });

const isRemote = (word: string) => /^[^/-][^/]*:/.test(word);

/** They can neither send anything nor start another program. */
const HARMLESS = names(
  "cd echo printf true head tail wc grep ls mkdir touch sleep test [ [[ for case break continue",
);
/** They only say how long or how soon the next one runs. */
const TIMERS = names("time timeout nice");

/** What they run stands in a text, or comes from the program before them. */
const TAKES_CALLS = new Set([...SHELLS, "xargs", "parallel", "eval"]);

/** A word that the shell puts in, or that says where to go. */
const LEADS_ELSEWHERE = /[$`]|[<>]\(|:\/\/|@.*:/;

/** In characters. Nobody reads more on a button. */
const MOST_NAMED = 80;

/**
 * What a command runs, so that the user's answer also holds for its parts, and for others of them together: "npm install"
 * whatever it installs, else the call with its words, as "npm run build". Empty when a name would not tell where it goes.
 */
export function programsNamed({ calls, settings }: CommandReading): string[] {
  const running = calls
    .map((call, index) => {
      const started = calls[index + 1];
      if (!started?.isStarted || !TIMERS.has(call.program)) return call;
      const options = call.words.slice(0, -1 - started.words.length);
      return options.every((word) => /^[-\d]/.test(word)) ? { ...started, isStarted: call.isStarted } : call;
    })
    .filter(({ program, isStarted }) => !isStarted && !HARMLESS.has(program));
  const isPlain =
    settings.length === 0 &&
    !calls.some((call) => mayRunItsInput(call) || call.words.some((word) => LEADS_ELSEWHERE.test(word)));
  const names = running.map((call) => {
    if (!goesOnline(call)) return [call.program, ...call.words].join(" ");
    const action = actionOf(call);
    return action && `${call.program} ${action}`;
  });
  return isPlain && names.every(Boolean) && names.join().length <= MOST_NAMED ? names : [];
}

const mayRunItsInput = ({ program, words }: ProgramCall) =>
  TAKES_CALLS.has(program) ||
  (INTERPRETERS.has(program) && readArguments(words).operands.every((operand) => operand === "-"));

/** What git or a package manager is to do. Empty for other programs. */
export function actionOf({ program, words }: ProgramCall): string {
  if (program === "git") return readGitCall(words).action;
  return BY_ACTION.has(program) ? (readArguments(words).operands[0] ?? "") : "";
}

const isFolder = (place: string) => existsSync(place) && statSync(place).isDirectory();

/** Whether it is told to do without the network, or takes what it fetches from folders of this disk. */
function mayFindAllHere({ program, words, pathsOf }: ProgramCall): boolean {
  const isHere = (place: string) => pathsOf(place.replace(/^file:\/\//, "")).some(isFolder);
  if (program === "git") {
    const { action, folders, words: given } = readGitCall(words);
    const call = readArguments(given);
    const [named = ""] = call.operands;
    if (action === "send-email") return false;
    if (action === "clone") return isHere(named);
    const addresses = [folders[0] ?? "."]
      .flatMap(pathsOf)
      .flatMap((folder) => addressesOf(folder, named, hasOption(call, ...ALL_REMOTES)));
    return addresses.length > 0 && addresses.every(isHere);
  }
  if (words.includes("--offline") || words.includes("--no-index")) return true;
  // Behind an option a folder may be where the packages go.
  const firstOption = words.findIndex((word) => word.startsWith("-"));
  const places = words.slice(1, firstOption < 0 ? undefined : firstOption);
  // What the project itself needs is mostly elsewhere.
  return places.length > 0 && places.every((place) => place !== "." && isHere(place));
}

/** Where Git looks for a remote, or for that of the branch, from whichever folder and working tree. */
function addressesOf(folder: string, named: string, isForAll: boolean): string[] {
  const ask = (...words: string[]) => (runGit(folder, words) ?? "").trim().split("\n");
  const names = isForAll ? ask("remote") : [named];
  return names.flatMap((name) => ask("ls-remote", "--get-url", ...(name ? ["--", name] : [])));
}

function goesOnline(call: ProgramCall): boolean {
  const { program, words, pathsOf } = call;
  // A program that the workspace has not installed is downloaded.
  if (program === "npx") {
    const [tool] = readArguments(words, ["-p", "--package", "-c"]).operands;
    return tool !== undefined && !pathsOf(`node_modules/.bin/${tool}`).some((file) => existsSync(file));
  }
  if (ALWAYS.has(program)) return words.length > 0 && !/^--?(?:v|version|h|help)$/i.test(words[0] ?? "");
  if (program === "git") return GIT_ACTIONS.has(readGitCall(words).action) && !mayFindAllHere(call);
  // Confined commands have a loopback of their own.
  if (program === "curl" || program === "wget") {
    const { operands } = readArguments(words, TRANSFER_VALUES);
    const given = program === "curl" ? operands : words.filter((word) => !word.startsWith("-"));
    return given.length > 0 && !given.some((word) => LOOPBACK.test(word));
  }
  if (program === "rsync") return words.some(isRemote);
  if (/^python[\d.]*$/.test(program) && words[0] === "-m" && words[1] === "pip")
    return goesOnline({ ...call, program: "pip", words: words.slice(2) });
  const isKnown = BY_ACTION.get(program)?.has(readArguments(words).operands[0] ?? "") ?? false;
  return isKnown && !mayFindAllHere(call);
}
