/*
 * Runs real Git in a confined command against two imitated servers, one over HTTP on this machine
 * and one behind a script in place of `ssh`, and checks what gets through to them. The setup
 * builds the repositories once and opens the launches. `command` then runs a line the way a
 * confined launch does, while `judge` asks the policy about a line without running it. The tests
 * share one workspace, its settings and the list of agreed hosts, so what one of them changes
 * there is still in force for the next.
 */
import { execFile } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import { launchScript } from "../../../shared/engine-plugins/index.ts";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { useDataFolder } from "../../config/data-folder-fixture.ts";
import { userDataPath } from "../../config/index.ts";
import { grantScopeOf, judgeRequest } from "../policy/index.ts";
import { PermissionGrants } from "../runner/permission-grants.ts";
import { agreeToHosts, type Launches, openLaunches } from "./index.ts";

const run = promisify(execFile);
const root = folderForFile();
useDataFolder();
const home = path.join(root, "home");
const workspace = path.join(home, "shop");
/** Each call of `ssh`. */
const asked = path.join(home, "asked");
let launches: Launches;
let web = "";

/** Speaks as a Git server does, by Git's own program for that. */
const server = createServer((request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? "", "http://a");
  // The backend finds the repository by joining `GIT_PROJECT_ROOT` and `PATH_INFO`. A path with
  // "old" in it gets an empty `GIT_PROTOCOL`, so the answer comes in the earlier protocol,
  // whatever the caller asked for.
  const env = {
    ...{ PATH: process.env.PATH, GIT_PROJECT_ROOT: root, GIT_HTTP_EXPORT_ALL: "1", PATH_INFO: pathname },
    ...{ REQUEST_METHOD: request.method, QUERY_STRING: searchParams.toString() },
    ...{ CONTENT_TYPE: request.headers["content-type"] ?? "" },
    GIT_PROTOCOL: pathname.includes("old") ? "" : "version=2",
    HTTP_CONTENT_ENCODING: request.headers["content-encoding"] ?? "",
  };
  const child = execFile("git", ["http-backend"], { env, encoding: "buffer" }, (_error, stdout) => {
    // Latin-1 turns each byte into one character, so the length of the head is also its length in
    // bytes. The body, which may be a binary pack, is cut from the buffer 4 bytes after it, behind
    // the blank line.
    const [head = ""] = stdout.toString("latin1").split("\r\n\r\n");
    for (const line of head.split("\r\n")) {
      const [name = "", value = ""] = line.split(": ");
      // CGI sends the status as a header: from `Status: 404 Not Found` the number 404 is taken.
      if (name === "Status") response.statusCode = Number.parseInt(value, 10);
      else response.setHeader(name, value);
    }
    response.end(stdout.subarray(head.length + 4));
  });
  if (child.stdin) request.pipe(child.stdin);
});

/**
 * Runs outside the confinement, as the user would. With `-e` a failing step of the setup rejects
 * instead of passing unseen.
 */
const shell = async (line: string, cwd = root) =>
  (await run("bash", ["-ec", line], { cwd, env: { PATH: process.env.PATH, HOME: home } })).stdout;

beforeAll(async () => {
  mkdirSync(home);
  // In place of a machine elsewhere, which gets the last word as its command line.
  const ssh = path.join(home, "ssh");
  writeFileSync(ssh, `#!/bin/bash\necho "$@" >> '${asked}'\ncd '${root}' && eval "\${@: -1}"\n`);
  chmodSync(ssh, 0o755);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  web = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The workspace is cloned between the pushes of First and Second, so it is one commit behind and
  // a fetch has something to bring. `old.git` has Old on top of First, and `gone.git` is never
  // made.
  await shell(`
    git config --global user.name a; git config --global user.email a@b.test; git config --global core.sshCommand '${ssh}'
    git init -q --bare -b main up.git; git clone -q up.git mate 2>/dev/null; cd mate
    git commit -q --allow-empty -m First; git push -q origin HEAD:main; cp -r ../up.git ../old.git
    git switch -qc old; git commit -q --allow-empty -m Old; git push -q ../old.git HEAD:main; git switch -q -
    git clone -q ../up.git '${workspace}'; git commit -q --allow-empty -m Second; git push -q origin HEAD:main
    cd '${workspace}'; git remote set-url origin '${web}/up.git'; git remote add far git@far.test:up.git
    git remote add old '${web}/old.git'; git remote add gone git@far.test:gone.git`);
  launches = await openLaunches();
});
beforeEach(() => {
  vi.stubEnv("HOME", home);
  agreeToHosts(["far.test", "127.0.0.1"]);
});
afterAll(() => {
  launches.close();
  server.close();
});

/** What it prints. */
async function command(line: string): Promise<string> {
  const request = { reach: "confined", workspace, readsServers: true } as const;
  const script = launchScript(launches.launchFor(request), []);
  await launches.ready();
  // The programs folder has to be on the path: Git looks there for `git-remote-tovix`, the helper
  // that the launch's variables name for each remote.
  const env = { PATH: [userDataPath(OPEN_DATA.programs), process.env.PATH].join(":"), HOME: home };
  // `launcher` becomes `$0` of the script, and the words after it its arguments. The line break
  // before the brace ends the last command, and Git's complaints join the output.
  const words = ["-c", script, "launcher", "-c", `{ ${line}\n} 2>&1`];
  // A failing command rejects with an error that carries its output too, so refusals can be
  // compared like results.
  return (await run("/bin/sh", words, { cwd: workspace, env }).catch((error) => error)).stdout;
}

const judge = (line: string) => {
  const { verdict, reach, reason } = judgeRequest(
    "ask",
    "bash",
    { command: line },
    { cwd: workspace, home, canConfine: true },
  );
  return [verdict, reach ?? reason];
};

it("reads from the workspace's own servers, and starts nothing outside that the folder names", async () => {
  const ran = path.join(home, "ran");
  // Each of these would leave the file `ran` in the home folder if it ran outside the confinement.
  // The hook ends in `true` because a failing one would make Git give up the change of refs.
  await shell(
    `git config core.sshCommand 'touch ${ran}; false'; git config credential.helper '!touch ${ran};'
    echo 'touch ${ran}; true' > .git/hooks/reference-transaction; chmod +x .git/hooks/reference-transaction`,
    workspace,
  );
  expect(await command("git ls-remote --heads far")).toMatch(/^\w+\trefs\/heads\/main$/m);
  expect(await command("git fetch -q; git log -1 --format=%s origin/main")).toContain("Second");
  // The empty field between the two tabs in `FETCH_HEAD` marks the branch as one to merge.
  expect(await command("git pull -q far main; git log -1 --format=%s; cat .git/FETCH_HEAD")).toMatch(
    /^Second\n\w+\t\tbranch 'main' of far\.test:up$/m,
  );
  // Another repository in there has a remote of the same name.
  expect(await command("git clone -q ../../mate m && git -C m fetch && git -C m log --format=%s")).toBe(
    "Second\nFirst\n",
  );
  expect(existsSync(ran)).toBe(false);
  // Git prints the port, and the model would be told that it was out of reach.
  const unseenBy = (readsServers: boolean) =>
    launches.launchFor({ reach: "confined", workspace, readsServers }).unseenPorts;
  expect([true, false].map((reads) => unseenBy(reads)?.includes(Number(new URL(web).port)))).toEqual([
    false,
    true,
  ]);
});

it("reaches no other address, and sends nothing", async () => {
  const before = readFileSync(asked, "utf8");
  // A push asks for another service than `git-upload-pack`, so it is turned down before any
  // connection is made.
  expect(await command("git push far HEAD:mine")).toContain("this command can only read from the server");
  // The workspace also has a remote `far`, so the name is found. The addresses are then compared,
  // and `else.test` is not `far.test`.
  expect(
    await command("git init -q n; cd n; git remote add far git@else.test:up.git; git fetch far"),
  ).toContain("does not name git@else.test:up.git");
  expect(readFileSync(asked, "utf8")).toBe(before);
});

it("speaks with no host before the user has agreed, however a command has set it up", async () => {
  const known = ["git fetch far", "git pull", "git -C . ls-remote", "git fetch --all --prune"];
  expect(known.map(judge)).toEqual(known.map(() => ["allow", "confined"]));
  await shell("git remote set-url far https://new.test/up.git", workspace);
  const scopeOf = (line: string) =>
    grantScopeOf("bash", { command: line }, { reason: "needs_network" }, { cwd: workspace, home });
  const others = ["git fetch far && npm install", "git clone https://new.test/up.git"];
  // The first line asks because of its new host, the others because of `npm` and of an address
  // that is no remote here.
  expect(["git fetch far", ...others].map(judge)).toEqual(Array(3).fill(["ask", "needs_network"]));
  // The connection checks the host again by itself, so a command that runs without having been
  // judged is still refused.
  expect(await command("git fetch far")).toContain("has not agreed yet that Git reads from new.test");
  expect(others.map((line) => scopeOf(line)?.kind)).toEqual(["program", "call"]);
  const always = scopeOf("git fetch --all; git status") ?? { kind: "call", names: [] };
  // `--all` reaches the other remotes as well, but their hosts are already agreed to, so the grant
  // names just the new one.
  expect(always).toEqual({ kind: "git", names: ["new.test"] });
  new PermissionGrants("s1").remember(always);
  // `judge` is given no grants, so its answer can change only through what `remember` has stored
  // elsewhere.
  expect(judge("git fetch far")).toEqual(["allow", "confined"]);
  await shell("git remote set-url far git@far.test:up.git", workspace);
});

it("reads also from a server that only speaks an earlier form of the protocol, and tells why one gives no answer", async () => {
  expect(await command("git ls-remote old; git fetch old; git log --format=%s old/main")).toMatch(
    /refs\/heads\/main\n(?:.*\n)+Old\nFirst$/m,
  );
  // A push that went through would print `HEAD -> mine`, and the listing would show the branch in
  // `old`, so one missing word covers both.
  expect(await command("git push origin HEAD:mine; git push old HEAD:mine; git ls-remote old")).not.toContain(
    "mine",
  );
  // The complaint comes from the server's own program and reaches the command because `connect`
  // rejects with what was written to the error output.
  expect(await command("git fetch gone")).toMatch(/'gone.git' does not appear to be a git repository/);
});
