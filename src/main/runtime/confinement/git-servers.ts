import { type ChildProcessWithoutNullStreams, execFile, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { symlink } from "node:fs/promises";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { promisify } from "node:util";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import {
  errorMessage,
  getLogger,
  killProcessTreeNow,
  OWNER_ONLY,
  realPathOf,
  recordDocument,
  writeFileAtomic,
} from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { pickInheritedEnv } from "../config/spawn-env.ts";
import { runGit } from "../policy/shell/run-git.ts";
import { withCopies } from "./settings-file.ts";

const run = promisify(execFile);
const READS = "git-upload-pack";
/** With a server that only speaks an earlier form of the protocol, Git goes on with commands to its own program. */
const ONLY_READS = /^(?:list|fetch [\da-f]+ \S+|stateless-connect git-upload-pack)?$/;
const MOST_ERROR_CHARS = 1000;
/** In characters, before the server is called. */
const MOST_ASKED = 10_000;
/** What their sockets are called. Nobody gets anything there without a key, so no command has to be kept from them. */
const SOCKET_NAME = "tovix-git-";
export const isOfGitServers = (socket: string): boolean => path.basename(socket).startsWith(SOCKET_NAME);
/** The socket and the key by which a command gets here. */
const WAY_VARIABLE = "TOVIX_GIT_SERVERS";

/** As in `https://…`, `ssh://…` and `git@host:…`. */
const IS_SERVER = /^(?:https?:\/\/|ssh:\/\/|[^/:]+:(?!:|\/\/))/i;
const isHttp = (address: string) => /^https?:/i.test(address);

/** The hosts from which the user lets Git read. A folder may be a stranger's, and a command may have named a remote in a new one. */
const agreed = recordDocument(() => userDataPath("git-hosts.json"), { mode: OWNER_ONLY });
const isAgreedHost = (host: string): boolean => Object.hasOwn(agreed.readOr({}), host);
export const newHosts = (hosts: readonly string[]): string[] => hosts.filter((host) => !isAgreedHost(host));

export const agreeToHosts = (hosts: readonly string[]): unknown =>
  agreed.update((known) => ({ ...known, ...Object.fromEntries(hosts.map((host) => [host, true])) }));

export function withdrawHosts(hosts: readonly string[]): void {
  const isKept = ([host]: [string, unknown]) => !hosts.includes(host);
  if (hosts.length > 0)
    agreed.update((known = {}) => Object.fromEntries(Object.entries(known).filter(isKept)));
}

/** Empty for a place on this disk. */
export function hostOf(address: string): string {
  if (address.includes("://")) return URL.canParse(address) ? new URL(address).hostname : "";
  return /^(?:[^@/:]*@)?([^/:]+):(?!:)/.exec(address)?.[1] ?? "";
}

/** The servers that a workspace's own repository names, by the names of its remotes. */
export function gitServersOf(workspace: string): ReadonlyMap<string, string> {
  // On a Mac nothing leads a command there yet.
  if (process.platform !== "linux") return new Map();
  const settings = path.join(realPathOf(workspace), ".git", "config");
  const listed = runGit("/", ["config", "--file", settings, "-z", "--get-regexp", "^remote\\..*\\.url$"]);
  const servers = (listed ?? "").split("\0").flatMap((line): [string, string][] => {
    const [key = "", address = ""] = line.split("\n");
    return IS_SERVER.test(address) ? [[key.slice("remote.".length, -".url".length), address]] : [];
  });
  // Git reads from the first address of a remote.
  return new Map(servers.toReversed());
}

/**
 * Git starts this where it would open a connection itself, and waits for each answer until the server speaks. A repository
 * elsewhere may have a remote of the same name on this disk.
 */
const HELPER = `#!/bin/sh
case $2 in
  *:*) [ "\${2#file://}" != "$2" ] || exec '${process.execPath.replaceAll("'", `'\\''`)}' -e '
    const [place, key] = process.env.${WAY_VARIABLE}.split("|");
    const way = require("node:net").connect(place);
    way.write([key, ...process.argv.slice(1), ""].join("\\n"));
    process.stdin.pipe(way).pipe(process.stdout);
    way.on("error", ({ message }) => { console.error(message); process.exit(1); });
  ' "$1" "$2" ;;
esac
read -r capabilities && printf 'connect\\n\\n' && read -r connect service && echo && exec "$service" "\${2#file://}"
`;

/**
 * Lets commands without a network read from these servers. The connection is made out here, with the user's own Git settings: a
 * program that the folder's settings or its hooks name runs in the command alone, and nothing but Git's questions
 * leaves the machine, to a host that the user has agreed to.
 */
export interface GitServers {
  /** For a command in this workspace. Null where its repository names no server. */
  wayFor(workspace: string): WayToServers | null;
  close(): void;
}

interface WayToServers {
  readonly variables: Readonly<Record<string, string>>;
  /** Those that the servers' addresses name. */
  readonly ports: readonly number[];
}

export async function openGitServers(): Promise<GitServers> {
  const socket = path.join(realPathOf(tmpdir()), SOCKET_NAME + randomUUID().slice(0, 8));
  /** By key. */
  const workspaces = new Map<string, string>();
  const server = createServer({ allowHalfOpen: true }, (caller) => hear(caller, workspaces));
  await new Promise<void>((resolve, reject) => server.once("error", reject).listen(socket, resolve));
  server.unref();
  return {
    wayFor(workspace) {
      const servers = gitServersOf(workspace);
      if (servers.size === 0) return null;
      ensureHelper();
      const known = [...workspaces].find(([, place]) => place === workspace)?.[0];
      const key = known ?? randomUUID();
      workspaces.set(key, workspace);
      const settings = [...servers.keys()].flatMap((name, index) => [
        [`GIT_CONFIG_KEY_${index}`, `remote.${name}.vcs`],
        [`GIT_CONFIG_VALUE_${index}`, "tovix"],
      ]);
      const variables = {
        [WAY_VARIABLE]: `${socket}|${key}`,
        GIT_CONFIG_COUNT: String(servers.size),
        ...Object.fromEntries(settings),
      };
      const ports = [...servers.values()].flatMap((address) =>
        URL.canParse(address) ? Number(new URL(address).port) : [],
      );
      return { variables, ports };
    },
    close() {
      server.close();
      rmSync(socket, { force: true });
    },
  };
}

function ensureHelper(): void {
  const file = userDataPath(OPEN_DATA.programs, "git-remote-tovix");
  if (!existsSync(file) || readFileSync(file, "utf8") !== HELPER)
    writeFileAtomic(file, HELPER, { mode: 0o755 });
}

/** Key, remote and address come first, then Git's two questions: what can be done here, and for what it wants it. */
function hear(caller: Socket, workspaces: ReadonlyMap<string, string>): void {
  let said = "";
  const listen = (chunk: Buffer) => {
    said += chunk;
    if (said.length > MOST_ASKED) {
      caller.destroy();
      return;
    }
    const [key = "", remote = "", address = "", , wanted, ...rest] = said.split("\n");
    const way = isHttp(address) ? "stateless-connect" : "connect";
    if (rest.length === 0) {
      if (wanted === "") caller.write(isHttp(address) ? `${way}\nfetch\n\n` : `${way}\n\n`);
      return;
    }
    caller.off("data", listen).pause();
    const workspace = workspaces.get(key);
    const isAllowed = workspace && wanted === `${way} ${READS}`;
    const answer = isAllowed
      ? connect(caller, workspace, remote, address)
      : Promise.reject(new Error("this command can only read from the server"));
    answer.catch((error) => caller.end(`${errorMessage(error)}\n`));
  };
  caller.on("data", listen).on("error", (error) => getLogger("confinement").warn("%s", errorMessage(error)));
}

/** Rejects where the server has not answered. Git then shows why. */
async function connect(caller: Socket, workspace: string, remote: string, address: string): Promise<void> {
  const given = gitServersOf(workspace).get(remote);
  if (!given) throw new Error(`the workspace's own repository has no server ${remote}`);
  await withCopies(async (folder) => {
    const repository = path.join(workspace, ".git");
    // The same repository, in which the user's settings for this place hold, and none of its own.
    for (const name of ["objects", "refs", "packed-refs"])
      await symlink(path.join(repository, name), path.join(folder, name));
    const env = {
      ...pickInheritedEnv(process.env),
      ...{ PATH: process.env.PATH, GIT_DIR: repository, GIT_COMMON_DIR: folder },
      ...{ GIT_TERMINAL_PROMPT: "0", GIT_PROTOCOL: "version=2" },
    };
    const ask = async (...words: string[]) => (await run("git", words, { cwd: "/", env })).stdout.trim();
    await ask("config", "--file", path.join(folder, "config"), `remote.${remote}.url`, given);
    if ((await ask("ls-remote", "--get-url", "--", remote)) !== address)
      throw new Error(`the workspace's own repository does not name ${address}`);
    if (!isAgreedHost(hostOf(address)))
      throw new Error(`the user has not agreed yet that Git reads from ${hostOf(address)}`);
    const [program = "", ...words] = isHttp(address)
      ? ["git", `remote-${new URL(address).protocol.slice(0, -1)}`, remote, address]
      : [
          ...["/bin/sh", "-c", `${await ask("config", "--default", "ssh", "core.sshCommand")} "$@"`, "ssh"],
          ...sshWords(address),
        ];
    if (caller.destroyed) return;
    // Without a terminal it asks nothing there.
    await join(caller, spawn(program, words, { cwd: "/", env, detached: true }), address);
  });
}

/** Until the server has closed the connection. */
async function join(caller: Socket, way: ChildProcessWithoutNullStreams, address: string): Promise<void> {
  let complaint = "";
  way.stderr.on("data", (chunk) => {
    complaint = (complaint + chunk).slice(-MOST_ERROR_CHARS);
  });
  way.stdin.on("error", () => undefined);
  caller.on("close", () => {
    if (way.exitCode === null && way.signalCode === null) killProcessTreeNow(way.pid ?? 0);
  });
  if (isHttp(address)) way.stdin.write(`stateless-connect ${READS}\n`);
  let hasAnswered = false;
  way.stdout.once("data", (first: Buffer) => {
    hasAnswered = true;
    if (!isHttp(address)) caller.write("\n");
    caller.write(first);
    way.stdout.pipe(caller);
    if (String(first) !== "fallback\n") {
      caller.pipe(way.stdin);
      return;
    }
    const asked = createInterface({ input: caller }).on("close", () => way.stdin.end());
    asked.on("line", (line) => {
      if (ONLY_READS.test(line)) way.stdin.write(`${line}\n`);
      else caller.destroy();
    });
  });
  await new Promise((resolve, reject) => way.on("error", reject).on("close", resolve));
  const lines = complaint.trim().split(/\s*\n\s*/);
  if (!hasAnswered) throw new Error(lines.join("; ") || "no answer");
}

/** As Git calls it. */
function sshWords(address: string): string[] {
  const isUrl = address.includes("://");
  const { username, hostname, port, pathname } = new URL(isUrl ? address : "ssh://");
  const [, host = "", file = ""] = isUrl
    ? ["", [username, hostname].filter(Boolean).join("@"), decodeURI(pathname).replace(/^\/~/, "~")]
    : (/^([^:]+):(.*)$/s.exec(address) ?? []);
  const place = `'${file.replaceAll("'", `'\\''`)}'`;
  return ["-o", "SendEnv=GIT_PROTOCOL", ...(port ? ["-p", port] : []), "--", host, `${READS} ${place}`];
}
