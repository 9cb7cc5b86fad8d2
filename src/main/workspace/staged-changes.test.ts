import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { RevertedFile } from "../../shared/channels/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { distinct } from "../../shared/values/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import type { AskWhether } from "./by-hand.ts";
import { numberedLines, recordChanges } from "./folder-fixture.ts";
import { FileVerdicts, type TurnFileChanges, WorkspaceVersionService } from "./index.ts";
import { CLOCK_STEP_MS } from "./versions/policy.ts";
import { SavedMeanwhile } from "./versions/saved-meanwhile.ts";

/** Whoever saves a file does so some time before or after a command, and the clock for files is a step behind. */
const moment = () => pause(2 * CLOCK_STEP_MS);

let folder = "";
let versions: WorkspaceVersionService;
let changes: TurnFileChanges;
const at = (name: string) => path.join(folder, name);
const put = (name: string, text: string) => writeFileSync(at(name), text);
const gitAt = (time: number, ...words: string[]) =>
  execFileSync("git", ["-c", "user.name=A", "-c", "user.email=a@b.test", ...words], {
    cwd: folder,
    encoding: "utf8",
    stdio: "pipe",
    env: { ...process.env, ...(time && { GIT_COMMITTER_DATE: new Date(time).toISOString() }) },
  });
const git = (...words: string[]) => gitAt(0, ...words);
const staged = () =>
  git("diff", "--cached", "--name-status", "--no-renames").trim().split("\n").filter(Boolean);
const options = {
  resolvePath: (filePath: string) => path.resolve(folder, filePath),
  discard: async (files: readonly string[]) => {
    for (const file of files) rmSync(file);
  },
};

function start() {
  versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  changes = recordChanges(folder, versions);
}

/** A turn with one command after the other. Answers what the model gets beside the results. */
async function turn(turnId: string, ...commands: (() => void)[]) {
  const baseline = await versions.captureBaseline(folder);
  const turnStartedAt = Date.now();
  const calls = [];
  const told = [];
  for (const [index, work] of commands.entries()) {
    const id = `${turnId}-${index}`;
    const startedAt = Date.now();
    const letGo = await changes.holdUnkept(folder, [], {
      sessionId: "s1",
      turnId,
      turnStartedAt,
      id,
      input: {},
    });
    work();
    told.push(await letGo());
    calls.push({ id, startedAt, endedAt: Date.now() });
  }
  await changes.takeFolderChanges("s1", { turnId, calls, baseline: () => baseline, names: () => true });
  return told.join("\n");
}

/** Rejects all. Answers the files of which something stays staged, as the question has foretold it. */
async function reject() {
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  const foretold = await foretell();
  const results = await changes.rejectChanges("s1", files, options);
  expect(results.filter(({ ok }) => !ok)).toEqual([]);
  expect(stagedIn(results)).toEqual(foretold);
  return foretold;
}

const foretell = async () => {
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  return stagedIn(await changes.rejectChanges("s1", files, { ...options, isTrial: true }));
};

const stagedIn = (results: readonly RevertedFile[]) =>
  results.flatMap(({ filePath, isStaged }) => (isStaged ? path.relative(folder, filePath) : [])).sort();

beforeEach(() => {
  dataFolderForTest();
  folder = folderForTest();
  git("init", "-q", "-b", "main");
  for (const name of ["price.ts", "both.ts", "mine.ts", "moved.ts", "gone.ts", "later.ts"])
    put(name, `${name} 12\n`);
  git("add", ".");
  git("commit", "-qm", "before");
  start();
});

it("takes what commands have staged back with the files, also after a restart, and leaves the user's own", async () => {
  put("mine.ts", "staged by the user\n");
  put("both.ts", "staged by the user\n");
  put("announced.ts", "a draft\n");
  git("add", "mine.ts", "both.ts");
  git("add", "-N", "announced.ts");
  put("both.ts", "and edited\n");
  await turn(
    "t1",
    () => {
      for (const name of ["price.ts", "both.ts", "announced.ts", "new.ts", "later.ts"]) put(name, "14\n");
      git("add", "price.ts", "both.ts", "announced.ts");
      git("add", "-N", "new.ts");
      mkdirSync(at("lib"));
      git("mv", "moved.ts", "lib/moved.ts");
      git("rm", "-q", "gone.ts");
    },
    () => {
      put("price.ts", "15\n");
      git("add", "price.ts");
    },
  );
  changes.close();
  start();
  expect(await reject()).toEqual([]);
  expect(readFileSync(at("price.ts"), "utf8")).toBe("price.ts 12\n");
  expect(staged()).toEqual(["M\tboth.ts", "M\tmine.ts"]);
  expect(git("show", ":both.ts")).toBe("staged by the user\n");
  expect(git("status", "--porcelain").trimEnd().split("\n")).toEqual([
    " A announced.ts",
    "MM both.ts",
    "M  mine.ts",
  ]);
});

it("lists nothing that a task has put back, whatever the user has in the same files, but where their work has gone with it", async () => {
  const text = (early = "", late = "") => `${early}${numberedLines(20)}${late}`;
  const names = ["whole.ts", "line.ts", "stash.ts", "lost.ts"];
  for (const name of names) put(name, text());
  git("add", ".");
  git("commit", "-qm", "texts");
  put("stash.ts", text("", "half\n"));
  git("stash", "-q");
  const stash = git("rev-parse", "stash@{0}").trim();
  await turn(
    "t1",
    () => git("stash", "pop", "-q"),
    () => {
      for (const name of names) put(name, text("route()\n", name === "stash.ts" ? "half\n" : ""));
    },
  );
  for (const name of ["line.ts", "lost.ts"]) put(name, text("route()\n", "mine\n"));
  await moment();
  await turn(
    "t2",
    () => git("restore", ...names),
    () => {
      put("line.ts", text("", "mine\n"));
      git("stash", "store", stash);
    },
  );
  expect(distinct(changes.openChanges("s1").map(({ fileName }) => fileName))).toEqual(["lost.ts"]);
});

describe("a push", () => {
  const look = async (turnId: string, mayCommit = false, revisions = ["HEAD"]) => {
    const asked = { sessionId: "s1", turnId, turnStartedAt: Date.now(), folder };
    const { committed, open } = await changes.findUnsent(asked, [{ place: at("."), revisions, mayCommit }]);
    return { committed: committed.toSorted(), open: open.toSorted() };
  };
  const theirs = ["both.ts", "later.ts", "mine.ts", "notes.txt"];

  beforeEach(() => {
    const server = folderForTest();
    execFileSync("git", ["init", "-q", "--bare", server]);
    git("remote", "add", "origin", server);
    git("push", "-q", "-u", "origin", "main");
    put("mine.ts", "staged by the user\n");
    put("both.ts", "staged by the user\n");
    git("add", "mine.ts", "both.ts");
    put("later.ts", "open\n");
    put("notes.txt", "call Petr\n");
  });

  it("is known by the user's open work that a command has committed, whatever became of the commit, and not by what they have committed", async () => {
    await turn("t1", () => {
      put("price.ts", "14\n");
      put("both.ts", "staged by the user\n14\n");
      git("add", "price.ts", "both.ts");
    });
    expect(await look("t1", true)).toEqual({ committed: [], open: theirs });
    await turn("t1", () => {
      git("add", "-A");
      git("commit", "-qm", "all");
    });
    expect(await look("t1", true)).toEqual({ committed: theirs, open: [] });
    changes.close();
    start();
    await turn("t2", () => git("commit", "-q", "--amend", "-m", "again"));
    expect(await look("t2")).toEqual({ committed: theirs, open: [] });
    put("own.ts", "1\n");
    // No version has this one.
    mkdirSync(at("node_modules"));
    put("node_modules/own.js", "1\n");
    git("add", "own.ts", "node_modules");
    git("commit", "-qm", "by the user");
    await turn("t2", () => git("commit", "-q", "--amend", "-m", "by both"));
    expect(await look("t2")).toEqual({ committed: theirs, open: [] });
    expect(await look("t2", false, ["main~~", "$BRANCH"])).toEqual({ committed: theirs, open: [] });
    expect(await look("t2", false, ["main~~"])).toEqual({ committed: [], open: [] });
    git("push", "-q");
    expect(await look("t2")).toEqual({ committed: [], open: [] });
  });

  it("names what may hold keys, which no version has, whoever has committed it", async () => {
    git("stash", "-qu");
    put(".env.production", "API_KEY=7\n");
    const asked = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now(), folder };
    const find = (mayCommit: boolean) =>
      changes.findUnsent(asked, [{ place: at("."), revisions: ["HEAD"], mayCommit }]);
    const commit = () => {
      put("price.ts", "14\n");
      git("add", "-A");
      git("commit", "-qm", "price");
    };
    expect(await find(true)).toMatchObject({ open: [".env.production"], secret: [] });
    const told = await turn("t1", commit);
    expect(told).toContain('has new files that may hold passwords or keys: ".env.production". ');
    expect(await find(true)).toMatchObject({ open: [], committed: [], secret: [".env.production"] });
    const [, wayBack = ""] = /run `([^`]+)`/.exec(told) ?? [];
    await turn("t1", () => execFileSync("sh", ["-c", wayBack], { cwd: folder }));
    expect(git("status", "--porcelain")).toBe("?? .env.production\n");
    expect(await find(false)).toMatchObject({ committed: [], secret: [] });
    commit();
    git("push", "-q");
    put(".env.production", "API_KEY=8\n");
    expect(await turn("t2", () => git("commit", "-qam", "key"))).toBe("");
  });

  it("names the files in which a password or key stands, whatever they are called, and no others", async () => {
    git("stash", "-qu");
    const key = "b7c1e0f29a8d4433a1f0c6e2d95b7788";
    const pem = `-----BEGIN PRIVATE KEY-----\\n${"MIIEvgIBADANBgkqhkiG9w0".repeat(6)}`;
    const secret = {
      "mailer.json": `{ "server": "smtp.example.test", "apiKey": "${key}", "retries": 3 }`,
      "database.yml": "production:\n  username: shop\n  password: Hafen!2291x\n",
      "storage.json": JSON.stringify({ type: "service_account", private: pem }),
      "pay.js": 'const pay = "Zw81kkPq02mmN4";\nmodule.exports = (sum) => send(pay, { sum });\n',
      "price.ts": `price.ts 12\nconst url = "postgres://shop:Kx9vT2pQ@db:5432/shop";\n`,
    };
    const harmless = {
      "lock.json": `{ "version": "4.17.21", "integrity": "sha512-${key}${key}==", "commit": "${key}" }`,
      "en.json": '{ "password": "Your password", "secretHint": "Keep it secret", "id": "order-2027-001" }',
      "login.js": 'const password = form.password2;\nfetch(url, { token: nextToken, type: "password" });\n',
      "app.yml": `mail:\n  password: sonnenblume\n  order: 2027-001\n`,
    };
    const all = { ...secret, ...harmless };
    const asked = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now(), folder };
    const find = async () => {
      const found = await changes.findUnsent(asked, [
        { place: at("."), revisions: ["HEAD"], mayCommit: true },
      ]);
      return { open: found.open.toSorted(), secret: found.secret.toSorted(), doubtful: found.doubtful };
    };
    const told = await turn("t1", () => {
      for (const [name, text] of Object.entries(all)) put(name, text);
      git("add", "-A");
      git("commit", "-qm", "settings");
    });
    const names = Object.keys(secret).toSorted();
    // Whether a plain word is one, only the model can tell, which doesn't get it.
    const doubtful = [{ file: "app.yml", lines: ["  password: ⟦…⟧"] }];
    expect(await find()).toEqual({ open: [], secret: names, doubtful });
    const added = names.filter((name) => name !== "price.ts");
    for (const name of added) expect(told).toContain(JSON.stringify(name));
    for (const name of Object.keys(harmless)) expect(told).not.toContain(name);
    // A later commit takes it out of the file, and not out of what is sent.
    put("price.ts", "price.ts 12\n");
    git("commit", "-qam", "without");
    expect((await find()).secret).toEqual(names);
    git("push", "-q");
    put("price.ts", "price.ts 13\n");
    put("mailer.json", secret["mailer.json"].replace("3 }", "4 }"));
    put("new.json", secret["mailer.json"]);
    put("app.yml", harmless["app.yml"].replace("001", "002"));
    git("commit", "-qam", "retries");
    expect(await find()).toEqual({ open: ["new.json"], secret: [], doubtful: [] });
  });

  it("names only the assistant's work to nobody, once the model has taken the user's out of the commit", async () => {
    put("price.ts", "price.ts 12\nopen\n");
    const told = await turn("t1", () => {
      put("price.ts", "14\nopen\n");
      git("add", "price.ts");
      git("commit", "-qm", "price");
    });
    const [, wayBack = ""] = /run `([^`]+)`/.exec(told) ?? [];
    await turn("t1", () => execFileSync("sh", ["-c", wayBack], { cwd: folder }));
    expect(git("show", "--format=", "--name-only", "HEAD").trim()).toBe("price.ts");
    expect(git("show", "HEAD:price.ts")).toBe("14\n");
    expect(await look("t1")).toEqual({ committed: [], open: [] });
  });

  it("names nothing that the user has committed, also once a pull has made that anew", async () => {
    git("stash", "-qu");
    const commit = (name: string) => {
      put(name, "of the user\n");
      git("add", name);
      git("commit", "-qm", name);
    };
    git("checkout", "-qb", "theirs");
    commit("theirs.ts");
    git("push", "-q", "origin", "theirs:main");
    git("checkout", "-q", "main");
    commit("price.ts");
    expect(await look("t1")).toEqual({ committed: [], open: [] });
    expect(await turn("t1", () => git("pull", "-q", "--rebase"))).toBe("");
    expect(await look("t1")).toEqual({ committed: [], open: [] });
    expect(await turn("t1", () => git("push", "-q"))).toBe("");
  });

  it("names what the user saves during the turn in files on which it works, until that is committed", async () => {
    git("stash", "-qu");
    await versions.captureBaseline(folder);
    const write = async (id: string, name: string, text: string) => {
      changes.captureBeforeSnapshot("s1", id, "apply_patch", { filePath: at(name) });
      put(name, text);
      changes.emitDiffForTool("s1", id, "t1");
      await moment();
    };
    await write("make", "log.md", "# 1.1\n- zones\n");
    await write("edit", "price.ts", "price.ts 14\n");
    await write("alone", "later.ts", "later.ts 14\n");
    expect(await look("t1", true)).toEqual({ committed: [], open: [] });
    put("log.md", "# 1.1\n- zones\n- draft, not out yet\n");
    put("price.ts", "price.ts 14\n// half\n");
    await moment();
    const open = ["log.md", "price.ts"];
    expect(await look("t1", true)).toEqual({ committed: [], open });
    await write("go on", "log.md", "# 1.1\n- zones, weights\n- draft, not out yet\n");
    expect(await look("t1", true)).toEqual({ committed: [], open });
    git("add", ...open);
    git("commit", "-qm", "by the user");
    expect(await look("t1", true)).toEqual({ committed: [], open: [] });
  });

  it("names nothing that the branch has to which the turn has switched", async () => {
    git("stash", "-qu");
    git("checkout", "-qb", "topic");
    put("price.ts", "topic\n");
    git("commit", "-qam", "topic");
    git("checkout", "-q", "main");
    await turn(
      "t1",
      () => git("checkout", "-q", "topic"),
      () => put("price.ts", "topic\n14\n"),
    );
    expect(await look("t1", true)).toEqual({ committed: [], open: [] });
  });

  it("names no new file of the assistant's that one step has deleted and written anew", async () => {
    git("stash", "-qu");
    const input = { filePath: at("new.ts") };
    const begin = (id: string) => changes.captureBeforeSnapshot("s1", id, "apply_patch", input);
    const end = (id: string) => changes.emitDiffForTool("s1", id, "t1");
    await versions.captureBaseline(folder);
    begin("make");
    put("new.ts", "1\n2\n");
    end("make");
    for (const id of ["delete", "make anew"]) begin(id);
    rmSync(at("new.ts"));
    end("delete");
    put("new.ts", "1\n3\n");
    end("make anew");
    const commit = () => {
      git("add", "new.ts");
      git("commit", "-qm", "new");
    };
    expect(await turn("t1", commit)).toBe("");
    expect(await look("t1")).toEqual({ committed: [], open: [] });
  });

  it.each([
    { what: "nothing", open: "", named: [] },
    { what: "the user's open line", open: "draft()\n", named: ["money.ts"] },
  ])(
    "names $what in what the assistant has made out of a committed file, in parts and after a restart",
    async ({ open, named }) => {
      git("stash", "-qu");
      const lines = numberedLines(20);
      put("utils.ts", `old()\n${lines}`);
      git("add", ".");
      git("commit", "-qm", "utils");
      git("push", "-q");
      put("utils.ts", `old()\n${open}${lines}`);
      const end = (...names: string[]) =>
        versions.autoSaveTurn({
          ...{ workspacePath: folder, request: "", terminal: "turn.completed" },
          changed: names.map(at),
        });
      const split = `${open}${lines}`;
      await turn("t1", () => {
        put("money.ts", split);
        rmSync(at("utils.ts"));
      });
      await end("money.ts", "utils.ts");
      const rounded = split.replace("line 7\n", "round(7)\n");
      await turn("t2", () => put("money.ts", rounded));
      await end("money.ts");
      changes.close();
      start();
      const told = await turn("t3", () => {
        put("money.ts", split);
        git("add", "-A");
        git("commit", "-qm", "Split");
        put("money.ts", rounded);
        git("commit", "-qam", "Round");
      });
      expect(told === "").toBe(named.length === 0);
      expect(told).not.toContain('"line 1');
      const asked = { sessionId: "s1", turnId: "t3", turnStartedAt: Date.now(), folder };
      const push = { place: at("."), revisions: ["HEAD"], mayCommit: false };
      // The note said that nobody knows for certain whose that is, and so does the card.
      expect(await changes.findUnsent(asked, [push])).toMatchObject({ committed: named, unclear: named });
    },
  );

  it.each([
    ["a line of the assistant's", "for p\n\nnew\n  warn"],
    ["a line that the user has changed", "new\n  warn\n\nfor p"],
  ])("names nobody's work when %s is put in its right place", async (_, broken) => {
    const text = (lines: string) => `a\n\n${lines}\n\nb\n`;
    const commit = (lines: string) => {
      const content = readFileSync(at("price.ts"), "utf8");
      put("price.ts", text(lines));
      git("commit", "-qm", "price", "--", "price.ts");
      put("price.ts", content);
    };
    commit("for p\n  warn");
    put("price.ts", text("for p\n  warn # why"));
    await turn("t1", () => {
      put("price.ts", text("new\n\nfor p\n  warn # why"));
      commit(broken);
    });
    git("push", "-q");
    expect(await turn("t2", () => commit("new\n\nfor p\n  warn"))).toBe("");
    expect(await look("t2")).toEqual({ committed: [], open: [] });
  });

  /** Commits this text of a file, which goes on as it is. */
  const commitAs = (name: string, text: string, ...more: string[]) => {
    const standing = readFileSync(at(name), "utf8");
    put(name, text);
    git("add", name);
    git("commit", "-qm", name, ...more, "--", name);
    put(name, standing);
  };

  it.each([
    {
      what: "a sign of the user's in a line that the assistant has changed too",
      texts: ["if (n > 50) find(n);\n", "if (n >= 50) find(n);\n", "if (n >= 50) load(n);\n"],
      committed: "if (n >= 50) load(n);\n",
      named: ["price.ts"],
    },
    {
      what: "nothing where the commit only shares a word with the user's line",
      texts: ["700\n800\n", "720 // from february on\n800\n", "720 // from february on\n900 // from ten\n"],
      committed: "700\n900 // from ten\n",
      named: [],
    },
  ])("names $what, also after an amend and a rebase", async ({ texts, committed, named }) => {
    git("stash", "-qu");
    const [base = "", theirs = "", file = ""] = texts;
    put("price.ts", base);
    git("commit", "-qam", "price");
    git("push", "-q");
    git("branch", "theirs");
    put("price.ts", theirs);
    const told = await turn(
      "t1",
      () => put("price.ts", file),
      () => commitAs("price.ts", committed),
    );
    expect(told.includes('"price.ts"')).toBe(named.length > 0);
    expect(await look("t1")).toEqual({ committed: named, open: [] });
    await turn("t2", () => git("commit", "-q", "--amend", "-m", "again"));
    expect(await look("t2")).toEqual({ committed: named, open: [] });
    const rebase = () => {
      git("stash", "-q");
      git("checkout", "-q", "theirs");
      put("later.ts", "their own\n");
      git("commit", "-qam", "later");
      git("push", "-q", "origin", "theirs:main");
      git("rebase", "-q", "theirs", "main");
      git("stash", "pop", "-q");
    };
    put("mine.ts", "open\n");
    await turn("t3", rebase);
    expect(await look("t3")).toEqual({ committed: named, open: [] });
  });

  it("names no new file of the assistant's that the user has corrected, once it is committed without that", async () => {
    git("stash", "-qu");
    const rule = (from: number) => `export const bulk = [\n  { from: ${from}, less: 5 },\n];\n`;
    await turn("t1", () => put("bulk.ts", rule(10)));
    put("bulk.ts", rule(12));
    const told = await turn("t2", () => commitAs("bulk.ts", rule(12)));
    expect(told).toContain('had made "{ from: 12, less: 5 }," of "{ from: 10, less: 5 },"');
    expect(await look("t2")).toEqual({ committed: ["bulk.ts"], open: [] });
    expect(await turn("t2", () => commitAs("bulk.ts", rule(10), "--amend"))).toBe("");
    expect(await look("t2")).toEqual({ committed: [], open: [] });
  });

  it.each([
    { where: "only here", meets: "nothing", isSent: false },
    { where: "only here", meets: "a conflict", isSent: false },
    { where: "on the server too", meets: "nothing", isSent: true },
    { where: "on the server too", meets: "a conflict", isSent: true },
  ])(
    "is known by the user's work in a commit that was $where, once its branch was rebased beside and met $meets",
    async ({ meets, isSent }) => {
      git("stash", "-qu");
      git("checkout", "-qb", "topic");
      put("price.ts", "of the user\n");
      await turn("t0", () => git("commit", "-qam", "price"));
      if (isSent) git("push", "-q", "origin", "topic");
      git("checkout", "-q", "main");
      put(meets === "nothing" ? "later.ts" : "price.ts", "on main\n");
      git("commit", "-qam", "main");
      git("push", "-q");
      const goBack = () => git("checkout", "-q", "main");
      const settle = () => {
        put("price.ts", "of the user\non main\n");
        git("add", "-A");
        git("-c", "core.editor=true", "rebase", "--continue");
        goBack();
      };
      const rebase = () => git("rebase", "-q", "main", "topic");
      if (meets === "nothing") await turn("t1", () => [rebase(), goBack()]);
      else await turn("t1", () => expect(rebase).toThrow(), settle);
      expect(await look("t1", false, ["topic"])).toEqual({ committed: isSent ? [] : ["price.ts"], open: [] });
      const told = await turn("t2", () => {
        git("checkout", "-q", "topic");
        put("own.ts", "of the assistant\n");
        git("add", "-A");
        git("commit", "-qm", "own");
        goBack();
      });
      expect(told).toBe("");
      expect(await look("t2", false, ["topic"])).toEqual({ committed: isSent ? [] : ["price.ts"], open: [] });
    },
  );

  it("is still known by the user's work after a rebase onto other lines of the same file", async () => {
    git("stash", "-qu");
    const commit = (...lines: string[]) => {
      put("price.ts", `${lines.join("\n\n\n")}\n`);
      git("commit", "-qam", "price");
    };
    commit("day", "night");
    git("checkout", "-qb", "theirs");
    commit("day", "late night");
    git("push", "-q", "origin", "theirs:main");
    git("checkout", "-q", "main");
    put("price.ts", "early day\n\n\nnight\n");
    await turn("t1", () => git("commit", "-qam", "price"));
    await turn("t1", () => git("rebase", "-q", "theirs"));
    expect(git("show", "HEAD:price.ts")).toBe("early day\n\n\nlate night\n");
    expect(await look("t1")).toEqual({ committed: ["price.ts"], open: [] });
  });

  describe("after the assistant has written a line anew in which the user had another value", () => {
    const code = (value: string) => `price(box)\n${value}\nend\n`;
    const own = (value: number) => `const KG = ${value}\n${code("  return box / KG")}`;
    const edit = () => put("price.ts", own(6000));
    const whole = () => git("commit", "-qm", "price", "--", "price.ts");
    /** As with `git apply --cached`: the file keeps the user's value. */
    const parted = (...more: string[]) => {
      put("own.ts", own(5000));
      const id = git("hash-object", "-w", "own.ts").trim();
      rmSync(at("own.ts"));
      git("update-index", "--cacheinfo", `100644,${id},price.ts`);
      git("commit", "-qm", "price", ...more);
    };
    const end = () =>
      versions.autoSaveTurn({
        ...{ workspacePath: folder, request: "", terminal: "turn.completed" },
        changed: [at("price.ts")],
      });

    beforeEach(() => {
      git("stash", "-qu");
      put("price.ts", code("  return box / 5000"));
      git("commit", "-qam", "price");
      git("push", "-q");
      put("price.ts", code("  return box / 6000 // from february on"));
    });

    it.each(["in the same message", "in a later one"])(
      "names the file when that is committed %s, until the value is taken out",
      async (when) => {
        if (when === "in a later one") {
          await turn("t0", edit);
          await end();
        }
        const told = await turn("t1", edit, whole);
        expect(told).toContain('nobody knows whether they are yours or the user\'s: "price.ts". ');
        expect(told).toContain(
          'had made "return box / 6000 // from february on" of "return box / 5000", and the commit has "const KG = 6000"',
        );
        expect(await look("t1")).toEqual({ committed: ["price.ts"], open: [] });
        await end();
        await turn("t2", () => git("commit", "-q", "--amend", "-m", "again"));
        expect(await look("t2")).toEqual({ committed: ["price.ts"], open: [] });
        expect(await turn("t2", () => parted("--amend"))).toBe("");
        expect(await look("t2")).toEqual({ committed: [], open: [] });
      },
    );

    it("names a file that is no text, into which both have written", async () => {
      git("restore", "price.ts");
      put("mine.ts", "\0 user");
      await turn("t1", () => put("mine.ts", "\0 user and assistant"));
      const told = await turn("t1", () => git("commit", "-qam", "plan"));
      expect(told).toContain('had changed and not staged: "mine.ts". ');
      expect(await look("t1")).toEqual({ committed: ["mine.ts"], open: [] });
    });

    it("names nothing when the model has left the value out itself", async () => {
      await turn("t1", edit);
      await end();
      expect(await turn("t2", () => parted())).toBe("");
      expect(await look("t2")).toEqual({ committed: [], open: [] });
    });
  });

  it("names what the user has typed while a command ran, until it is taken out, and not what the command has written", async () => {
    git("stash", "-qu");
    put("package.json", "{}\n");
    git("add", ".");
    git("commit", "-qm", "begin");
    git("push", "-q");
    let asked = "";
    changes = recordChanges(
      folder,
      versions,
      () => null,
      async (_, { texts, statements }) => {
        asked = texts.changed_meanwhile ?? "";
        return statements.map((one) => one.startsWith("Somebody") && !one.includes("package.json"));
      },
    );
    const edit = (name: string, text: string) => {
      changes.captureBeforeSnapshot("s1", `edit ${text}`, "edit", { filePath: at(name) });
      put(name, text);
      changes.emitDiffForTool("s1", `edit ${text}`, "t1");
    };
    let told = "";
    const run = async (work: () => unknown) => {
      const command = { sessionId: "s1", turnId: "t1", turnStartedAt, id: `${Math.random()}`, input: {} };
      const letGo = await changes.holdUnkept(folder, [], command);
      await work();
      told = await letGo();
      await moment();
    };
    await versions.captureBaseline(folder);
    const turnStartedAt = Date.now();
    const install = async () => {
      put("price.ts", `${readFileSync(at("price.ts"), "utf8")}// TODO\n`);
      put("both.ts", `${readFileSync(at("both.ts"), "utf8")}// TODO\n`);
      put("later.ts", "// password: Hafen!2291x\n");
      await pause(1100);
      put("package.json", '{ "dayjs": 1 }\n');
    };
    await moment();
    edit("both.ts", "both.ts 14\n");
    await run(install);
    edit("price.ts", readFileSync(at("price.ts"), "utf8").replace("12", "14"));
    await run(() => git("commit", "-qm", "days", "both.ts", "price.ts", "package.json"));
    expect(asked).toContain("+ // password: …");
    expect(told).toContain('took in what the user had changed and not staged: "both.ts", "price.ts". ');
    expect(await look("t1")).toEqual({ committed: ["both.ts", "price.ts"], open: [] });
    expect(changes.openChanges("s1").flatMap(({ userWork }) => userWork ?? [])).toEqual([]);
    const [, wayBack = ""] = /run `([^`]+)`/.exec(told) ?? [];
    await run(() => execFileSync("sh", ["-c", wayBack], { cwd: folder }));
    expect(["both.ts", "price.ts", "package.json"].map((name) => git("show", `HEAD:${name}`))).toEqual([
      "both.ts 14\n",
      "price.ts 14\n",
      '{ "dayjs": 1 }\n',
    ]);
    expect(await look("t1")).toEqual({ committed: [], open: [] });
  });

  it("names what the user has typed while a server ran as well, or that server has written, but not what the command has", async () => {
    git("stash", "-qu");
    const asked: Parameters<AskWhether>[1][] = [];
    const server = { id: "job", turnId: "t0", command: "npm start", cwd: folder, outputFiles: [] };
    const theirs = [
      'typed some of the changed lines of "price.ts',
      'job has written changed lines of "later.ts',
    ];
    changes = recordChanges(
      folder,
      versions,
      () => null,
      async (_, question) => {
        asked.push(question);
        return question.statements.map((one) => theirs.some((words) => one.includes(words)));
      },
      () => [{ ...server, begun: 0, ended: Number.POSITIVE_INFINITY, tellsEnd: false }],
    );
    await versions.captureBaseline(folder);
    const command = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now(), input: {} };
    await moment();
    const letGo = await changes.holdUnkept(folder, [], { ...command, id: "install" });
    put("price.ts", "TODO\n");
    put("later.ts", "a visit\n");
    await pause(1100);
    put("gone.ts", "dayjs\n");
    await letGo();
    await moment();
    const commit = await changes.holdUnkept(folder, [], { ...command, id: "commit" });
    git("commit", "-qm", "days", "price.ts", "later.ts", "gone.ts");
    const told = await commit();
    expect(asked.map(({ texts }) => texts.background_jobs)).toEqual(["npm start"]);
    expect(told).toContain('"price.ts"');
    expect(told).toContain('"later.ts"');
    expect(told).not.toContain("gone.ts");
    expect(await look("t1")).toEqual({ committed: ["later.ts", "price.ts"], open: [] });
  });

  it("names what changed while a command ran as perhaps the user's, where the model has not told, and git takes it in", async () => {
    git("stash", "-qu");
    put(".git/info/exclude", "*.sql\n");
    put("dump.sql", "12\n");
    await turn("t1", () => {
      for (const name of ["price.ts", "dump.sql"]) put(name, "14\n");
      execFileSync("sleep", ["1.1"]);
    });
    const asked = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now(), folder };
    const push = { place: at("."), revisions: ["HEAD"], mayCommit: false };
    const { open } = await changes.findUnsent(asked, [{ ...push, mayCommit: true }]);
    expect(open).toEqual(["price.ts"]);
    await turn("t2", () => git("commit", "-qam", "price"));
    const named = { committed: ["price.ts"], unclear: ["price.ts"] };
    expect(await changes.findUnsent({ ...asked, turnId: "t2" }, [push])).toMatchObject(named);
  });

  it("names no merge that was made in another working tree, but what a conflict still has of the user's own, and its marks", async () => {
    git("stash", "-qu");
    const commit = (text: string) => {
      put("price.ts", text);
      git("commit", "-qam", text.trim());
    };
    git("checkout", "-qb", "theirs");
    commit("theirs\n");
    git("push", "-q", "origin", "theirs");
    git("checkout", "-q", "main");
    commit("ours\n");
    git("push", "-q");
    const tree = path.join(folderForTest(), "tree");
    await turn("t1", () => {
      git("worktree", "add", "-q", "--detach", tree);
      expect(() => git("-C", tree, "merge", "-q", "theirs")).toThrow();
      writeFileSync(path.join(tree, "price.ts"), "both\n");
      git("-C", tree, "commit", "-qam", "merged");
      git("merge", "-q", "--ff-only", git("-C", tree, "rev-parse", "HEAD").trim());
    });
    expect(await look("t1")).toEqual({ committed: [], open: [] });
    start();
    expect(await look("t1"), "after a restart").toEqual({ committed: [], open: [] });
    git("push", "-q");
    git("branch", "-qf", "theirs");

    put("price.ts", "of the user\n");
    await turn("t2", () => git("commit", "-qam", "user"));
    git("checkout", "-q", "theirs");
    commit("theirs again\n");
    git("push", "-q", "origin", "theirs:main");
    git("checkout", "-q", "main");
    const told = await turn(
      "t3",
      () => expect(() => git("rebase", "-q", "theirs")).toThrow(),
      () => {
        git("add", "-A");
        git("-c", "core.editor=true", "rebase", "--continue");
      },
    );
    expect(told).toContain('has both sides of a conflict, with git\'s marks around them, in "price.ts". ');
    const asked = { sessionId: "s1", turnId: "t3", turnStartedAt: Date.now(), folder };
    const push = { place: at("."), revisions: ["HEAD"], mayCommit: false };
    const named = { committed: ["price.ts"], conflicts: ["price.ts"] };
    expect(await changes.findUnsent(asked, [push])).toMatchObject(named);
  });

  it("names in a working tree of the assistant's own the user's work that a command has committed, and nothing else", async () => {
    git("stash", "-qu");
    const tree = at(".tovix-work/topic");
    const lookThere = async () => {
      const asked = { sessionId: "s1", turnId: "t1", turnStartedAt: Date.now(), folder };
      const { committed } = await changes.findUnsent(asked, [
        { place: tree, revisions: ["HEAD"], mayCommit: false },
      ]);
      return committed;
    };
    await turn("t1", () => {
      git("worktree", "add", "-qb", "topic", tree);
      writeFileSync(path.join(tree, "price.ts"), "14\n");
      git("-C", tree, "commit", "-qam", "price");
    });
    expect(await lookThere()).toEqual([]);
    put("mine.ts", "of the user\n");
    await turn("t2", () => git("commit", "-qam", "mine"));
    await turn("t2", () => git("-C", tree, "rebase", "-q", "main"));
    expect(await lookThere()).toEqual(["mine.ts"]);
  });

  it("is told of after a script has made it, once, and without a way out of the commit that others may have", async () => {
    const release = () => {
      put("price.ts", "14\n");
      git("add", "-A");
      git("commit", "-qm", "release");
      git("push", "-q", "origin", "main");
    };
    const told = await turn("t1", release, () => git("fetch", "-q"));
    expect(told).toMatch(
      /^\[Tovix: commits that were pushed while this command ran have work of the user's own in [^[]+$/,
    );
    for (const file of theirs) expect(told).toContain(`"${file}"`);
    expect(told).not.toContain("price.ts");
    expect((await versions.takeSent(folder, "t1")).toSorted()).toEqual(theirs);
    expect(await versions.takeSent(folder, "t1")).toEqual([]);
  });
});

it("says of what the user has staged since that it stays, and of what git holds its lock over", async () => {
  await turn("t1", () => {
    for (const name of ["price.ts", "both.ts", "later.ts"]) put(name, "14\n");
    git("add", "both.ts");
  });
  git("add", "price.ts");
  put("mine.ts", "mine\n");
  git("add", "mine.ts");
  put(".git/index.lock", "");
  expect(await foretell()).toEqual(["both.ts", "price.ts"]);
  rmSync(at(".git/index.lock"));
  expect(await reject()).toEqual(["price.ts"]);
  expect(staged()).toEqual(["M\tmine.ts", "M\tprice.ts"]);
});

it("leaves it to the user what they had deleted and renamed, when a stash that a turn has made brings it back", async () => {
  const lines = "day 32\nnight 12\nhour 3\nminute 1\n";
  put("moved.ts", lines);
  git("commit", "-qam", "prices");
  git("rm", "-q", "gone.ts");
  git("mv", "moved.ts", "prices.ts");
  put("prices.ts", lines.replace("12", "14"));
  const before = git("status", "--porcelain");
  await turn("t1", () => git("stash", "-q"));
  await turn("t2", () => {
    git("stash", "pop", "-q", "--index");
    git("rm", "-q", "later.ts");
  });
  const open = changes.openChanges("s1").map(({ filePath }) => path.relative(folder, filePath));
  expect(open).toEqual(["later.ts"]);
  expect(await reject()).toEqual([]);
  expect(git("status", "--porcelain")).toBe(before);
});

it("leaves it to the user what they had deleted and renamed in a project, when a turn brings back what a stopped one had stashed", async () => {
  git("clone", "-q", ".", "shop");
  const inShop = (...words: string[]) => git("-C", "shop", ...words);
  inShop("rm", "-q", "gone.ts");
  inShop("mv", "moved.ts", "prices.ts");
  const before = inShop("status", "--porcelain");
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  await versions.findUnkept(folder);
  const command = { sessionId: "s1", turnId: "t1", turnStartedAt, id: "stash", input: {} };
  const letGo = await changes.holdUnkept(folder, [], command);
  inShop("stash", "-q");
  await letGo({ isStopped: true });
  await turn("t2", () => {
    inShop("stash", "pop", "-q", "--index");
    inShop("rm", "-q", "later.ts");
  });
  const open = changes.openChanges("s1").map(({ filePath }) => path.relative(folder, filePath));
  expect(open).toEqual(["shop/later.ts"]);
  await reject();
  expect(inShop("status", "--porcelain")).toBe(before);
});

it("tells the model what git has staged itself for a stash with a conflict, with the way back", async () => {
  for (const name of ["price.ts", "mine.ts", "both.ts"]) put(name, `open ${name}\n`);
  git("add", "both.ts");
  const told = await turn(
    "t1",
    () => {
      git("stash", "-q");
      put("price.ts", "14\n");
      git("commit", "-qam", "price");
    },
    () => expect(() => git("stash", "pop")).toThrow(),
  );
  expect(told).toContain('which were not staged before: "mine.ts". ');
  const [, command = ""] = /`(git restore --staged .+?)`/.exec(told) ?? [];
  expect(await turn("t2", () => execFileSync("/bin/sh", ["-c", command], { cwd: folder }))).toBe("");
  expect(git("status", "--porcelain")).toBe("M  both.ts\n M mine.ts\nUU price.ts\n");
});

it.each([
  ["merge", "--squash"],
  ["cherry-pick", "--no-commit"],
])(
  "leaves staged what git has brought with a conflict for the next commit, as in git %s %s",
  async (...bring) => {
    const commitOn = (branch: string, files: readonly string[]) => {
      git("checkout", "-q", branch);
      for (const name of files) put(name, `${branch}\n`);
      git("commit", "-qam", branch);
    };
    git("branch", "names");
    commitOn("names", ["price.ts", "both.ts"]);
    commitOn("main", ["price.ts"]);
    // A stash that is only kept has no part in it.
    put("mine.ts", "open\n");
    git("stash", "-q");
    expect(await turn("t1", () => expect(() => git(...bring, "names")).toThrow())).toBe("");
    expect(git("status", "--porcelain")).toBe("M  both.ts\nUU price.ts\n");
  },
);

it("takes nothing for staged by the user that git has staged for a stash with a conflict", async () => {
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  put("price.ts", "ours\n");
  put("mine.ts", "open\n");
  put("both.ts", "staged\n");
  git("add", "both.ts");
  git("stash", "-q");
  put("price.ts", "theirs\n");
  git("commit", "-qam", "theirs");
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  expect(() => git("stash", "pop")).toThrow();
  expect(staged()).toContain("M\tmine.ts");
  await turn("t1", () => {
    put("price.ts", "both\n");
    git("add", "price.ts");
    git("stash", "drop", "-q");
  });
  const told = await turn("t2", () => git("restore", "--staged", "."));
  expect(told).toContain('no longer staged as they had it, and is in no commit or stash: "both.ts". ');
});

it("takes back what a later turn has staged, with what its command took along of the user's", async () => {
  put("mine.ts", "my key\n");
  await turn("t1", () => {
    for (const name of ["price.ts", "later.ts", "new.ts"]) put(name, "14\n");
    renameSync(at("moved.ts"), at("elsewhere.ts"));
  });
  await turn("t2", () => git("add", "--all"));
  const beside = async (files: readonly string[], isTrial = false) => {
    const results = await changes.rejectChanges("s1", files, { ...options, isTrial });
    return distinct(results.flatMap(({ stagedBeside = [] }) => stagedBeside));
  };
  // The rest of the assistant's work is still meant for the commit.
  expect(await beside([at("later.ts")])).toEqual([]);
  expect(staged()).toContain("M\tmine.ts");
  const files = changes.openChanges("s1").map(({ filePath }) => filePath);
  put(".git/index.lock", "");
  expect(await beside(files, true)).toEqual([at("mine.ts")]);
  rmSync(at(".git/index.lock"));
  expect(await beside(files)).toEqual([]);
  expect(staged()).toEqual([]);
});

it("leaves staged what holds another's work too, and says so", async () => {
  put("price.ts", "day 32\nnight 12\nhour 3\nminute 1\n");
  git("commit", "-qam", "prices");
  await turn("t1", () => put("price.ts", "day 36\nnight 12\nhour 3\nminute 1\n"));
  put("price.ts", "day 36\nnight 12\nhour 3\nminute 2\n");
  await turn("t2", () => git("add", "--all"));
  expect(await reject()).toEqual(["price.ts"]);
  expect(readFileSync(at("price.ts"), "utf8")).toBe("day 32\nnight 12\nhour 3\nminute 2\n");
  expect(staged()).toEqual(["M\tprice.ts"]);
});

it("never stages the reversal of a commit", async () => {
  await turn(
    "t1",
    () => {
      put("price.ts", "14\n");
      git("commit", "-qam", "the assistant's");
    },
    () => {
      put("price.ts", "15\n");
      git("add", "price.ts");
    },
  );
  expect(await reject()).toEqual([]);
  expect(readFileSync(at("price.ts"), "utf8")).toBe("price.ts 12\n");
  expect(staged()).toEqual([]);
});

describe("a merge conflict", () => {
  beforeEach(() => {
    put("price.ts", "day 32\nnight 12\n");
    git("commit", "-qam", "base");
    git("checkout", "-qb", "other");
    put("price.ts", "day 36\nnight 12\n");
    git("commit", "-qam", "theirs");
    git("checkout", "-q", "main");
    put("price.ts", "day 34\nnight 12\n");
    git("commit", "-qam", "ours");
    expect(() => git("merge", "other")).toThrow();
  });
  const solve = (text: string) => () => {
    put("price.ts", text);
    git("add", "price.ts");
  };

  it("stays solved when the turn is taken back", async () => {
    await turn("t1", solve("day 34\nnight 12\n"));
    // Both lines were there before, so nothing is up for review.
    expect(changes.openChanges("s1")).toEqual([]);
    git("commit", "-qm", "merged");
    expect(await changes.revertTurnChanges("s1", "t1", options)).toEqual([]);
    expect(git("status", "--porcelain")).toBe("");
  });

  it.each([
    ["that was solved leaves the review with the commit, and nothing was lost", "", []],
    ["into which the user had written stays there, and the model learns of the loss", "99\n", ["price.ts"]],
  ])("%s", async (_, typed, open) => {
    put("price.ts", readFileSync(at("price.ts"), "utf8") + typed);
    await versions.captureBaseline(folder);
    const since = Date.now();
    await turn("t1", solve("day 36\nnight 12\n"), () => git("commit", "-qm", "merged"));
    const told = await versions.describeLossSince(folder, since, new Set(), "t1");
    expect(told.includes("thrown away")).toBe(open.length > 0);
    expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(open);
  });
});

describe("a merge that the turn has begun", () => {
  const prices = (...[day, night]: number[]) => `day ${day}\nhour 3\nminute 1\nweek 60\nnight ${night}\n`;
  beforeEach(() => {
    // What is committed within the second of a turn's start could be the turn's.
    vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
    put("price.ts", prices(32, 12));
    git("commit", "-qam", "prices");
    git("checkout", "-qb", "topic");
    put("price.ts", prices(36, 12));
    for (const name of ["both.ts", "later.ts"]) put(name, `${name} 14\n`);
    put("new.ts", prices(1, 2));
    git("rm", "-q", "gone.ts");
    git("mv", "moved.ts", "renamed.ts");
    git("add", ".");
    git("commit", "-qm", "theirs");
    git("checkout", "-q", "main");
    put("both.ts", "both.ts 13\n");
    put("moved.ts", "moved.ts 12\nmine\n");
    git("commit", "-qam", "ours");
    vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  });
  const merge = () => expect(() => git("merge", "topic")).toThrow();
  const edit = () => {
    put("both.ts", "both.ts 15\n");
    put("price.ts", prices(36, 15));
    put("new.ts", prices(1, 3));
    git("add", "both.ts", "price.ts", "new.ts");
  };

  it.each(["merge topic", "cherry-pick topic", "rebase topic", "revert topic"])(
    "leaves all that `git %s` has brought to git, and the assistant's own file to the review",
    async (command) => {
      if (command.startsWith("revert")) {
        git("checkout", "-q", "topic");
        put("both.ts", "both.ts 16\n");
        git("commit", "-qam", "more");
        command = "revert --no-edit topic~1";
      }
      await turn("t1", () => {
        expect(() => git(...command.split(" "))).toThrow();
        put("own.ts", "own\n");
      });
      const before = git("status", "--porcelain");
      expect(changes.openChanges("s1").map(({ fileName }) => fileName)).toEqual(["own.ts"]);
      await reject();
      expect(git("status", "--porcelain")).toBe(before.replace("?? own.ts\n", ""));
    },
  );

  it.each([
    ["what was done on top", " ", [merge, edit]],
    // Nobody knows what the merge had staged, so all of it stays, and the user is told.
    [
      "a loss, where one command did both",
      "M",
      [
        () => {
          merge();
          edit();
        },
      ],
    ],
  ])("goes on without %s", async (_, open, commands) => {
    await turn("t1", ...commands);
    const files = changes.openChanges("s1").map(({ filePath }) => filePath);
    const results = await changes.rejectChanges("s1", files, options);
    expect(results.map(({ ok, unfinished }) => [ok, unfinished])).toEqual(files.map(() => [true, "merge"]));
    expect(stagedIn(results)).toEqual(open === "M" ? ["new.ts", "price.ts"] : []);
    // Until somebody resolves the conflict, git refuses to commit.
    expect(git("status", "--porcelain").trimEnd().split("\n")).toEqual([
      "UU both.ts",
      "D  gone.ts",
      "M  later.ts",
      `A${open} new.ts`,
      `M${open} price.ts`,
      "R  moved.ts -> renamed.ts",
    ]);
    expect(readFileSync(at("price.ts"), "utf8")).toBe(prices(36, 12));
    expect(readFileSync(at("new.ts"), "utf8")).toBe(prices(1, 2));
  });
});

/** Both branches have another price. */
function diverge() {
  git("checkout", "-qb", "topic");
  put("price.ts", "36\n");
  git("commit", "-qam", "theirs");
  git("checkout", "-q", "main");
  put("price.ts", "34\n");
  git("commit", "-qam", "ours");
}

it.each([
  ["takes a settled conflict back as a whole", "main", undefined],
  // Lines of both branches have come into what the user had there.
  ["leaves a settled conflict whole", "topic", "HOLDS_OTHERS_WORK"],
])("%s in an open rebase that was begun on %s", async (_, branch, error) => {
  const order = (type: string, rules: string) => `order: ${type}\nday 32\nhour 3\nweek 60\n${rules}total\n`;
  const [insured, saturday] = ["if it is insured, add 150\n", "if it is Saturday, add 300\n"];
  const commit = (...text: Parameters<typeof order>) => {
    put("price.ts", order(...text));
    git("commit", "-qam", "a price");
  };
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  commit("kg", "");
  git("checkout", "-qb", "topic");
  commit("kg, insured", insured);
  git("checkout", "-q", "main");
  commit("kg, Saturday", saturday);
  git("checkout", "-q", branch);
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  const settled = order("kg, insured, Saturday", insured + saturday);
  await turn(
    "t1",
    () => expect(() => git("rebase", "main", "topic")).toThrow(),
    () => put("price.ts", settled),
  );
  const results = await changes.rejectChanges("s1", [at("price.ts")], options);
  expect(results.map((one) => one.error)).toEqual([error]);
  expect(readFileSync(at("price.ts"), "utf8")).toBe(error ? settled : order("kg, Saturday", saturday));
  expect(git("status", "--porcelain")).toBe("UU price.ts\n");
});

describe("the user's staged work", () => {
  const prices = "day 32\nnight 12\nhour 3\n";
  const rebase = (...options: string[]) => expect(() => git("rebase", ...options, "topic")).toThrow();
  const edit = () => {
    put("mine.ts", `// prices\n${prices}`);
    git("add", "mine.ts");
  };

  it.each([
    ["that git has put aside", [() => rebase("--autostash")], []],
    [
      "that git has put aside, also from a file that was edited since",
      [() => rebase("--autostash"), edit],
      [{ adds: 1, dels: 0 }],
    ],
    ["that a stash holds", [() => git("stash", "-q"), rebase, edit], [{ adds: 1, dels: 0 }]],
  ])("%s stays out of a rebase that is open", async (_, commands, listed) => {
    put("mine.ts", prices);
    git("commit", "-qam", "prices");
    diverge();
    put("mine.ts", `${prices}half done\n`);
    git("add", "mine.ts");
    await turn("t1", ...commands);
    expect(changes.openChanges("s1").map(({ stats }) => stats)).toEqual(listed);
    await reject();
    expect(git("status", "--porcelain")).toBe("UU price.ts\n");
  });
});

it("lists no file that the user had renamed, before a rebase that was stopped is finished and after that", async () => {
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  diverge();
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  git("mv", "moved.ts", "route.ts");
  const listed = () => changes.openChanges("s1").map(({ fileName }) => fileName);
  await turn("t1", () => expect(() => git("rebase", "--autostash", "topic")).toThrow());
  expect(listed()).toEqual([]);
  await turn("t2", () => {
    put("price.ts", "35\n");
    git("add", "price.ts");
    git("-c", "core.editor=true", "rebase", "--continue");
  });
  await changes.endCommitted("s1");
  expect([listed(), git("status", "--porcelain")]).toEqual([[], " D moved.ts\nA  route.ts\n"]);
});

it("takes no conflict for something that the user has saved when a rebase goes on without its marks", async () => {
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  git("checkout", "-qb", "topic");
  put("price.ts", "a ride by night costs 200 more\n");
  git("commit", "-qam", "theirs");
  git("checkout", "-q", "main");
  put("price.ts", "a ride costs 34 at least\n");
  git("commit", "-qam", "ours");
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const run = async (id: string, work: () => void) => {
    const starting = { sessionId: "s1", turnId: "t1", turnStartedAt, id, input: {} };
    const letGo = await changes.holdUnkept(folder, [], starting);
    const since = Date.now() - 10;
    work();
    return (await changes.describeLossSince(folder, since, new Set(), "t1")) + (await letGo());
  };
  const settle = (text: string) => () => {
    put("price.ts", text);
    git("add", "price.ts");
    git("-c", "core.editor=true", "rebase", "--continue");
  };
  const begin = () => expect(() => git("rebase", "main", "topic")).toThrow();
  await run("begins", begin);
  expect(await run("goes on", settle("34 at least, and 200 more by night\n"))).toBe("");
});

it("finds what a stop has left open in git, and what lies aside for that, and the model hears of it", async () => {
  diverge();
  put("mine.ts", "mine\n");
  const since = Date.now();
  expect(await versions.findUnfinished(folder, since)).toEqual([]);
  expect(() => git("rebase", "--autostash", "topic")).toThrow();
  const work = { operation: "rebase", project: "", aside: ["mine.ts"], wayBack: "git rebase --abort" };
  expect(await versions.findUnfinished(folder, since)).toEqual([work]);
  // What the user has left open before is theirs.
  expect(await versions.findUnfinished(folder, since + 60_000)).toEqual([]);
  const verdicts = new FileVerdicts();
  verdicts.add({
    kind: "unfinished",
    sessionId: "s1",
    folder,
    files: [],
    operation: "merge",
    project: "shop",
  });
  verdicts.add({ kind: "unfinished", sessionId: "s1", folder, files: work.aside, operation: "rebase" });
  const told = verdicts.toldSince(0, "s1", folder);
  expect(told).toMatch(/middle of `git merge` in "shop".+\n.+middle of `git rebase`, .+"mine\.ts" aside/);
  // Another conversation, also a new one, hears of what is still open.
  for (const last of [0, null]) {
    const toldOther = verdicts.toldSince(last, "s2", folder, [work]);
    expect(toldOther).toMatch(/^A turn of another conversation ended in the middle of `git rebase`, .+$/);
  }
  expect(verdicts.toldSince(null, "s2", folder, [])).toBe("");
});

it("names the branch that a bisect or a look at an older state has left, and what is open in another working tree", async () => {
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  diverge();
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  const since = Date.now();
  const left = { project: "", aside: [], branch: "main" };
  git("checkout", "-q", "main~1");
  git("checkout", "-q", "topic~0");
  const checkout = { ...left, operation: "checkout", wayBack: "git checkout main" };
  expect(await versions.findUnfinished(folder, since)).toEqual([checkout]);
  git("checkout", "-q", "main");
  git("bisect", "start", "main", "main~1");
  git("checkout", "-q", "main~1");
  const bisect = { ...left, operation: "bisect", wayBack: "git bisect reset" };
  expect(await versions.findUnfinished(folder, since)).toEqual([bisect]);
  git("bisect", "reset");
  const tree = `../${path.basename(folder)} fix`;
  git("worktree", "add", "-q", tree, "topic");
  expect(() => git("-C", tree, "cherry-pick", "main")).toThrow();
  const pick = { operation: "cherry-pick", project: tree, aside: [] };
  expect(await versions.findUnfinished(folder, since)).toEqual([
    { ...pick, wayBack: `git -C '${tree}' cherry-pick --abort` },
  ]);
  rmSync(at(tree), { recursive: true });
  expect(await versions.findUnfinished(folder, since)).toEqual([]);
});

it("finds what is staged where the workspace is a part of a repository, or holds some", async () => {
  const top = folder;
  const projects = ["shop", "clients/stall"];
  for (const project of projects) mkdirSync(at(`api/${project}`), { recursive: true });
  put("api/price.ts", "12\n");
  git("add", "api");
  git("commit", "-qm", "api");
  for (const project of projects) {
    folder = path.join(top, "api", project);
    git("init", "-q");
    put("late.ts", "12\n");
    git("add", ".");
    git("commit", "-qm", project);
  }
  folder = path.join(top, "api");
  start();
  await turn("t1", () => {
    for (const name of ["price.ts", ...projects.map((project) => `${project}/late.ts`)]) put(name, "14\n");
    git("add", "price.ts");
    for (const project of projects) git("-C", project, "add", "late.ts");
  });
  expect(await reject()).toEqual([]);
  for (const place of [".", ...projects]) expect(git("-C", place, "diff", "--cached"), place).toBe("");
});

it("finds what is staged in a submodule, wherever it stands and has its index", async () => {
  mkdirSync(at("vendor"));
  put(".gitmodules", '[submodule "ui"]\n\tpath = vendor/ui\n');
  git("init", "-q", "--separate-git-dir", at(".git/ui"), at("vendor/ui"));
  const inUi = (...words: string[]) => git("-C", "vendor/ui", ...words);
  put("vendor/ui/a.ts", "12\n");
  inUi("add", ".");
  inUi("commit", "-qm", "ui");
  const change = (text: string) => () => {
    put("vendor/ui/a.ts", text);
    inUi("add", ".");
  };
  await turn("t1", change("14\n"), change("15\n"));
  expect(await reject()).toEqual([]);
  expect(inUi("status", "--porcelain")).toBe("");
});

describe("what the user saves while a command runs", () => {
  const open = "The night shift begins at ten, as agreed with Lin\n";
  const newer = "The handover takes a quarter of an hour from now on\n";
  let startedAt = 0;
  beforeEach(async () => {
    put("notes.md", "Shifts\n");
    git("add", ".");
    git("commit", "-qm", "notes");
    put("notes.md", `Shifts\n${open}`);
    startedAt = (await versions.captureBaseline(folder)).capturedAt;
  });

  /** Answers what the model gets beside its result. */
  async function run(command: string, work: () => void) {
    const starting = { turnId: "t1", turnStartedAt: startedAt, id: command, input: { command } };
    const letGo = await changes.holdUnkept(folder, [], { sessionId: "s1", ...starting });
    // The system's clock for files may be a tick behind.
    const since = Date.now() - 10;
    work();
    const told = [changes.describeLossSince(folder, since, new Set(), "t1"), letGo()];
    return (await Promise.all(told)).join("");
  }
  const save = (name: string) => () => put(name, `Shifts\n${open}${newer}`);

  it.each([
    ["git checkout -- notes.md", "notes.md", () => git("checkout", "--", "notes.md")],
    ["git clean -fdq", "handover.md", () => git("clean", "-fdq")],
    ["rm *.md", "notes.md", () => rmSync(at("notes.md"))],
    ["node shifts.js", "notes.md", () => put("notes.md", "day 32\nnight 12\n")],
  ])("can be had back when the next one, %s, throws it away", async (command, name, work) => {
    expect(await run("npm test", save(name))).toBe("");
    const told = await run(command, work);
    expect(told).toContain(JSON.stringify(name));
    const [, copying = ""] = /get copies with `(.+?)`/.exec(told) ?? [];
    execFileSync("/bin/sh", ["-c", copying], { cwd: folder });
    const [copy = ""] = /\.tovix-work\/lost-files\/[^ ]+/.exec(copying) ?? [];
    expect(readFileSync(path.join(folder, copy, name), "utf8")).toContain(newer);
    expect(await run("ls", () => undefined)).toBe("");
  });

  it("is not mistaken for what that command has made", async () => {
    const make = "node list.js > list.md";
    await run(make, save("list.md"));
    expect(await run("rm list.md", () => rmSync(at("list.md")))).toBe("");
  });

  it("is told where a stash has the rest of it, too", async () => {
    await run("git stash -q && npm test", () => {
      git("stash", "-q");
      save("notes.md")();
    });
    expect(
      await run("git checkout -- notes.md && git stash pop", () => {
        git("checkout", "--", "notes.md");
        git("stash", "pop", "-q");
      }),
    ).toContain('"notes.md"');
  });
});

describe("what the user had saved while a script wrote over it", () => {
  const rules = "// find a parcel\n\nif (n > 50) find(n);\n\nfind(rest);\n\nconst PORT = 1;\n";
  const withOwn = rules.replace("const PORT", "const LATE_VANS = 7; // Meera\nconst PORT");

  /** A turn with one command, which has ended as the answer comes. */
  async function command(turnId: string, line: string, work: () => unknown) {
    const baseline = await versions.captureBaseline(folder);
    const call = { id: turnId, input: { command: line } };
    const turn = { sessionId: "s1", turnId, turnStartedAt: baseline.capturedAt };
    const letGo = await changes.holdUnkept(folder, [], { ...turn, ...call });
    const startedAt = Date.now();
    await work();
    const telling = changes.describeLossSince(folder, startedAt, new Set(), turnId);
    const inGit = await letGo();
    const calls = [{ ...call, startedAt, endedAt: Date.now() }];
    const end = () =>
      changes.takeFolderChanges("s1", { turnId, calls, baseline: () => baseline, names: () => true });
    return { turnId, told: (await telling) + inGit, end };
  }

  async function runOver(line: string, saved: string, written: string) {
    const reading = vi.spyOn(SavedMeanwhile.prototype, "read");
    const script = await command("t1", line, async () => {
      put("price.ts", saved);
      const hasRead = () => reading.mock.settledResults.some(({ value }) => value?.length);
      await expect.poll(hasRead, { timeout: 5000 }).toBe(true);
      put("price.ts", written);
    });
    reading.mockRestore();
    expect(script.told).toContain('had been saved there since: "price.ts"');
    return script;
  }

  it.each([
    ["at once, with a sign in a line that the script has changed too", false, withOwn.replace(">", ">=")],
    ["in a later turn", true, withOwn],
  ])("stays when the assistant has put it back %s, and all is rejected", async (_, isLater, saved) => {
    // Git's log knows only seconds.
    vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
    put("price.ts", rules);
    git("commit", "-qam", "rules");
    vi.stubEnv("GIT_COMMITTER_DATE", undefined);
    const script = await runOver("node rename.js price.ts", saved, rules.replaceAll("find", "load"));
    if (isLater) await script.end();
    const latest = isLater ? await command("t2", "ls", () => undefined) : script;
    changes.captureBeforeSnapshot("s1", "edit", "edit", { filePath: at("price.ts") });
    put("price.ts", saved.replaceAll("find", "load"));
    changes.emitDiffForTool("s1", "edit", latest.turnId);
    await latest.end();
    await reject();
    expect(readFileSync(at("price.ts"), "utf8")).toBe(saved);
  });

  it("stays beside their open work when that was stashed meanwhile, and the assistant has put it back", async () => {
    vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
    put("price.ts", "1\n2\n3\n");
    git("commit", "-qam", "prices");
    vi.stubEnv("GIT_COMMITTER_DATE", undefined);
    put("price.ts", "1\n2\nopen\n");
    const reading = vi.spyOn(SavedMeanwhile.prototype, "read");
    await command("t1", "git stash && npm test; git stash pop", async () => {
      git("stash", "-q");
      put("price.ts", "1\n2\n3\nsaved meanwhile\n");
      const hasRead = () => reading.mock.settledResults.some(({ value }) => value?.length);
      await expect.poll(hasRead, { timeout: 5000 }).toBe(true);
      expect(() => git("stash", "pop")).toThrow();
    });
    reading.mockRestore();
    const { told } = await command("t1", "git checkout -- price.ts && git stash pop", () => {
      git("checkout", "--", "price.ts");
      git("stash", "pop", "-q");
    });
    expect(told).toContain('thrown away what was saved in these files while you were at work: "price.ts"');
    const last = await command("t1", "echo 'saved meanwhile' >> price.ts", () =>
      put("price.ts", "1\n2\nopen\nsaved meanwhile\n"),
    );
    await last.end();
    await reject();
    expect(readFileSync(at("price.ts"), "utf8")).toBe("1\n2\nopen\nsaved meanwhile\n");
  });

  it("is told when the assistant has put it back and commits it, and can be taken out alone", async () => {
    vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
    put("price.ts", rules);
    git("commit", "-qam", "rules");
    vi.stubEnv("GIT_COMMITTER_DATE", undefined);
    const own = (text: string) => `// by weight\n${text}`;
    await command("t1", "node head.js price.ts", () => put("price.ts", own(rules)));
    const renamed = (text: string) => own(text).replaceAll("find", "load");
    await runOver("node rename.js price.ts", own(withOwn), renamed(rules));
    const { told } = await command("t1", "git commit -am rename price.ts", () => {
      put("price.ts", renamed(withOwn));
      git("commit", "-qam", "Rename");
    });
    expect(told).toContain('took in what the user had changed and not staged: "price.ts". ');
    const [, wayBack = ""] = /`(git update-ref .+?)`/.exec(told) ?? [];
    execFileSync("/bin/sh", ["-c", wayBack], { cwd: folder, stdio: "pipe" });
    expect(git("show", "HEAD:price.ts")).toBe(renamed(rules));
    expect(readFileSync(at("price.ts"), "utf8")).toBe(renamed(withOwn));
  });
});

describe("a commit that takes in the user's work", () => {
  let turnStartedAt = 0;
  const begin = async () => {
    turnStartedAt = (await versions.captureBaseline(folder)).capturedAt;
  };
  /** Answers what the model gets beside its result. */
  const run = async (work: () => void, turnId = "t1", sessionId = "s1") => {
    const starting = { sessionId, turnId, turnStartedAt, id: String(work), input: {} };
    const letGo = await changes.holdUnkept(folder, [], starting);
    work();
    return letGo();
  };
  /** By the command that the model has got. */
  const takeOut = (told: string) => () => {
    const [, command = ""] = /`(git update-ref .+?)`/.exec(told) ?? [];
    execFileSync("/bin/sh", ["-c", command], { cwd: folder, stdio: "pipe" });
  };
  const committed = () =>
    git("show", "--first-parent", "--format=%s", "--name-only").split("\n").filter(Boolean);

  it("is told once of what they had staged, with the way back", async () => {
    git("update-index", "--chmod=+x", "gone.ts");
    git("commit", "-qm", "a program");
    git("rm", "-qf", "gone.ts");
    put("mine.ts", "half done\n");
    git("add", "mine.ts");
    put("mine.ts", "half done\nand more\n");
    await begin();
    const told = await run(() => {
      put("price.ts", "14\n");
      git("add", "price.ts");
      git("commit", "-qm", "Raise the price");
    });
    expect(told).toContain('took in what the user had staged before: "gone.ts", "mine.ts". ');
    expect(await run(takeOut(told))).toBe("");
    expect(committed()).toEqual(["Raise the price", "price.ts"]);
    expect([staged(), git("show", ":mine.ts")]).toEqual([["D\tgone.ts", "M\tmine.ts"], "half done\n"]);
    // What commands have staged themselves is theirs.
    git("reset", "-q");
    await run(() => {
      put("later.ts", "14\n");
      git("add", "later.ts");
    });
    expect(await run(() => git("commit", "-qm", "Later"))).toBe("");
  });

  it.each([
    ["a line below one of the assistant's", "goods\nshipping\ntotal\n", "goods\nshipping\ntotal\n"],
    [
      "a line beside one that they had not staged",
      "goods\nshipping\ntotal\n",
      "goods\nshipping\ntotal # todo\n",
    ],
  ])("has staged again, with the assistant's own lines, %s", async (_, index, open) => {
    put("mail.ts", "goods\ntotal\n\nthanks\n");
    git("add", ".");
    git("commit", "-qm", "mail");
    put("mail.ts", `${index}\nthanks\n`);
    git("add", "mail.ts");
    put("mail.ts", `${open}\nthanks\n`);
    await begin();
    const told = await run(() => {
      put("mail.ts", `${open.replace("goods", "all goods")}\nmany thanks\n`);
      git("commit", "-qam", "Be friendlier");
    });
    expect(told).not.toContain("no longer staged");
    expect(await run(takeOut(told))).toBe("");
    expect(git("show", "HEAD:mail.ts")).toBe("all goods\ntotal\n\nmany thanks\n");
    expect(git("show", ":mail.ts")).toBe("all goods\nshipping\ntotal\n\nmany thanks\n");
    // The way back has staged it, and it is theirs all the same.
    await begin();
    const again = await run(() => git("commit", "-qm", "Friendlier still", "--", "mail.ts"), "t2");
    expect(again).toContain('had staged before: "mail.ts". ');
  });

  it("is told of several that they can be made anew, and what goes when that is done in another way", async () => {
    const own = (text = "14\n") => {
      for (const [name, title] of Object.entries({ "price.ts": "Raise the price", "later.ts": "Later" })) {
        put(name, text);
        git("add", name);
        git("commit", "-qm", title);
      }
    };
    put("mine.ts", "a good one\n");
    git("add", "mine.ts");
    put("mine.ts", "an experiment\n");
    const before = git("status", "--porcelain");
    await begin();
    const told = await run(() => own());
    expect(told).toContain('took in what the user had staged before: "mine.ts". ');
    const [taken] = git("rev-parse", "HEAD").split("\n");
    const [, list = ""] = /each commit that `git (log .+?)` lists/.exec(told) ?? [];
    expect(await run(takeOut(told))).toBe("");
    const [second = "", first = ""] = git(...list.split(" ")).split("\n");
    for (const [commit, file] of Object.entries({ [first]: "price.ts", [second]: "later.ts" }))
      expect(await run(() => git("commit", "-qC", commit.split(" ")[0] ?? "", "--", file))).toBe("");
    const anew = git("log", "-2", "--format=%s", "--name-only").split("\n").filter(Boolean);
    expect(anew).toEqual(["Later", "later.ts", "Raise the price", "price.ts"]);
    expect(git("status", "--porcelain")).toBe(before);

    // The next turn, after a restart, does it in its own way.
    git("reset", "-q", "--soft", taken ?? "");
    changes.close();
    start();
    await begin();
    const ownAnew = (text?: string) => {
      git("reset", "-q", "HEAD~2");
      own(text);
    };
    const lost = await run(() => ownAnew(), "t2");
    expect(lost).toContain('no longer staged as they had it, and is in no commit or stash: "mine.ts". ');
    const [, command = ""] = /`(git restore .+?)`/.exec(lost) ?? [];
    expect(await run(() => execFileSync("/bin/sh", ["-c", command], { cwd: folder }), "t2")).toBe("");
    expect([git("show", ":mine.ts"), git("status", "--porcelain")]).toEqual(["a good one\n", before]);
    // Also where one command does all of it.
    const atOnce = () => {
      own("15\n");
      ownAnew("15\n");
    };
    expect(await run(atOnce, "t2")).toContain('in no commit or stash: "mine.ts". ');
    // What the user takes back themselves is no loss.
    git("add", "mine.ts");
    expect(await run(() => own("16\n"), "t2")).toContain("took in");
    git("reset", "-q", "HEAD~2");
    expect(await run(() => own("17\n"), "t2")).toBe("");
  });

  it.each([
    ["a rebase that leaves it out", (clean: string, old: string) => ["rebase", "-q", "--onto", clean, old]],
    ["a reset", (clean: string) => ["reset", "-q", "--hard", clean]],
    ["a reset that drops many lines of the assistant's too", () => ["reset", "-q", "--hard", "HEAD~2"]],
  ])("is told where %s has taken that from the file too", async (_, wordsOf) => {
    put("mine.ts", "mine.ts 12\n\n\nSee you at the truck!\n");
    await begin();
    const told = await run(() => {
      put("mine.ts", "mine.ts 14\n- /cart\n- /checkout\n- /rates\n\n\nSee you at the truck!\n");
      git("commit", "-qam", "Mail");
    });
    const [, clean = "", old = ""] = /update-ref HEAD (\w+) (\w+)/.exec(told) ?? [];
    await run(() => {
      put("later.ts", "14\n");
      git("commit", "-qam", "Later");
    });
    const lost = await run(() => git(...wordsOf(clean, old)));
    const [, print = ""] = /"mine\.ts" lacks "See you at the truck!".*? \(`(.+?)`\)/.exec(lost) ?? [];
    put("mine.ts", execFileSync("/bin/sh", ["-c", print], { cwd: folder, encoding: "utf8" }));
    expect(git("diff", "-U0", "mine.ts")).toContain("\n+See you at the truck!\n");
    expect(await run(() => git("status"))).toBe("");
  });

  it("is offered no empty commit where all of one is theirs", async () => {
    put("mine.ts", "half done\n");
    await begin();
    const told = await run(() => git("commit", "-qam", "Later"));
    expect(await run(takeOut(told))).toBe("");
    expect([committed()[0], git("status", "--porcelain")]).toEqual(["before", " M mine.ts\n"]);
  });

  it("is told of the first commit, too", async () => {
    rmSync(at(".git"), { recursive: true });
    git("init", "-q", "-b", "main");
    git("add", "mine.ts");
    await begin();
    const told = await run(() => {
      git("add", "price.ts");
      git("commit", "-qm", "Prices");
    });
    expect(told).toContain('had staged before: "mine.ts". ');
    await run(takeOut(told));
    expect([committed(), staged()]).toEqual([["Prices", "price.ts"], ["A\tmine.ts"]]);
  });

  it("is told of what they had changed and not staged, but not of the conversation's own work", async () => {
    git("commit", "-q", "--allow-empty", "-m", "The latest");
    put("mine.ts", "mine.ts 12\nhalf done\n");
    put("draft.ts", "a draft\n");
    // An earlier turn's work is open too, and its version holds what the user has open.
    await begin();
    await run(() => put("later.ts", "14\n"));
    const request = { workspacePath: folder, request: "", changed: [at("later.ts")] };
    await versions.autoSaveTurn({ ...request, terminal: "turn.completed" });
    await begin();
    const told = await run(() => {
      put("price.ts", "14\n");
      put("mine.ts", "// prices\nmine.ts 12\nhalf done\n");
      git("add", "--all");
      git("commit", "-qm", "Raise the price");
      git("checkout", "-q", "HEAD~2");
    }, "t2");
    expect(told).toContain('what the user had changed and not staged: "draft.ts", "mine.ts". ');
    // Another commit is the last one here.
    expect(takeOut(told)).toThrow();
    git("checkout", "-q", "main");
    expect(await run(takeOut(told), "t2")).toBe("");
    expect(git("status", "--porcelain")).toBe(" M mine.ts\n?? draft.ts\n");
    expect(git("show", "HEAD:mine.ts")).toBe("// prices\nmine.ts 12\n");
  });

  it.each(["t1", "t2"])(
    "is told in %s of what they may have saved while a command of t1 ran",
    async (turnId) => {
      await begin();
      const call = { id: "slow", input: { command: "npm test && echo 14 > price.ts" } };
      const letGo = await changes.holdUnkept(folder, [], {
        ...{ sessionId: "s1", turnId: "t1", turnStartedAt },
        ...call,
      });
      put("price.ts", "14\n");
      put("mine.ts", "saved meanwhile\n");
      const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 2000);
      await letGo();
      clock.mockRestore();
      if (turnId === "t2") {
        const ended = { workspacePath: folder, request: "", terminal: "turn.completed" } as const;
        const changed = ["price.ts", "mine.ts"].map(at);
        await versions.autoSaveTurn({ ...ended, changed });
        await begin();
      }
      const told = await run(() => git("commit", "-qam", "Raise the price"), turnId);
      expect(told).toContain('nobody knows whether they are yours or the user\'s: "mine.ts". Compare ');
      const [, compare = ""] = /`(git diff .+?)`/.exec(told) ?? [];
      expect(execFileSync("/bin/sh", ["-c", compare], { cwd: folder, encoding: "utf8" })).toMatch(
        /^-mine\.ts 12\n\+saved meanwhile$/m,
      );
      // No commit without it is at hand, and nothing of it is lost.
      expect(told).toContain('Of "mine.ts" that takes all lines again. ');
      await run(takeOut(told));
      expect([committed()[0], git("status", "--porcelain")]).toEqual(["before", " M mine.ts\nM  price.ts\n"]);
    },
  );

  it.each([
    [
      "from a commit without their file",
      () => {
        git("stash", "-q");
        git("checkout", "-q", "before");
      },
      () => {
        git("checkout", "-q", "main");
        git("stash", "pop", "-q", "--index");
      },
    ],
    [
      "by a merge that has changed their file too",
      () => undefined,
      () => {
        git("stash", "-q");
        git("merge", "-q", "topic");
        git("stash", "pop", "-q", "--index");
      },
    ],
  ])("is told when the branch has come there %s, and keeps what that has", async (_, leave, come) => {
    const fares = (...[day, night]: number[]) => `day ${day}\n${"\n".repeat(8)}night ${night}\n`;
    git("tag", "before");
    put("fares.ts", fares(32, 12));
    git("add", ".");
    git("commit", "-qm", "Fares");
    git("checkout", "-qb", "topic");
    put("fares.ts", fares(36, 12));
    git("commit", "-qam", "The day");
    git("checkout", "-q", "main");
    put("fares.ts", fares(32, 15));
    git("add", ".");
    leave();
    await begin();
    await run(come);
    const [theirs, former] = [git("diff", "--cached"), git("show", "HEAD:fares.ts")];
    const told = await run(() => {
      put("price.ts", "14\n");
      git("add", "price.ts");
      git("commit", "-qm", "Raise the price");
    });
    expect(told).toContain('took in what the user had staged before: "fares.ts". ');
    expect(await run(takeOut(told))).toBe("");
    expect([committed(), git("show", "HEAD:fares.ts")]).toEqual([["Raise the price", "price.ts"], former]);
    expect(git("diff", "--cached")).toBe(theirs);
  });

  const readme = (first: string, ...more: string[]) =>
    ["# Ferries", first, "", "Fares", ...more, ""].join("\n");

  it.each(["merge topic", "cherry-pick topic"])("is told where it ends a `git %s`", async (command) => {
    put("readme.md", readme("Tickets"));
    git("add", ".");
    git("commit", "-qm", "base");
    diverge();
    git("checkout", "-q", "topic");
    put("readme.md", readme("Tickets for seniors"));
    put("senior.ts", "66\n");
    git("add", ".");
    git("commit", "-q", "--amend", "-m", "theirs");
    git("checkout", "-q", "main");
    put("mine.ts", "mine.ts 12\nhalf done\n");
    expect(() => git(...command.split(" "))).toThrow();
    // The user settles the conflict, and goes on in a file that the other branch has changed too.
    put("price.ts", "35\n");
    put("readme.md", readme("Tickets for seniors", "TODO: a table"));
    put("todo.txt", "call the port\n");
    await begin();
    const told = await run(() => {
      git("add", "--all");
      git("commit", "-q", "--no-edit");
    });
    expect(told).toContain('had changed and not staged: "mine.ts", "readme.md", "todo.txt". ');
    // Whoever made it anew could spoil what comes from the other branch.
    expect(told).not.toMatch(/`git|anew/);
  });

  it("is told in a rebase that stops twice of what they write there, and of nothing that git makes anew", async () => {
    diverge();
    const news =
      "import json\nimport os\n\nfrom web import Page\n\n\nlist()\n  return json.dumps(os.list(docs))\n";
    put("news.ts", news);
    git("add", ".");
    git("commit", "-q", "--amend", "-m", "a colleague's");
    git("checkout", "-q", "topic");
    put("both.ts", "13\n");
    git("commit", "-qam", "theirs");
    git("checkout", "-q", "main");
    await moment();
    const baseline = await versions.captureBaseline(folder);
    changes.captureBeforeSnapshot("s1", "edit", "edit", { filePath: at("news.ts") });
    put("news.ts", news.slice(12).replace("Page", "Page, answer").replace("json.dumps", "answer"));
    changes.emitDiffForTool("s1", "edit", "t0");
    put("both.ts", "14\n");
    const calls = [{ id: "edit", startedAt: baseline.capturedAt, endedAt: Date.now() }];
    await changes.takeFolderChanges("s1", {
      turnId: "t0",
      calls,
      baseline: () => baseline,
      names: () => true,
    });
    await moment();
    await begin();
    const goOn = (settled: string) => {
      put(settled, "settled\n");
      git("add", "--all");
      git("-c", "core.editor=true", "rebase", "--continue");
    };
    await run(() => {
      git("commit", "-qam", "the assistant's");
      expect(() => git("rebase", "-q", "topic")).toThrow();
    });
    expect(await run(() => expect(() => goOn("price.ts")).toThrow())).toBe("");
    put("mine.ts", "half done\n");
    const told = await run(() => goOn("both.ts"));
    expect(told).toContain('"mine.ts". ');
    expect(told).not.toMatch(/news|anew|update-ref/);
    const asked = { sessionId: "s1", turnId: "t1", turnStartedAt, folder };
    const push = { place: folder, revisions: ["HEAD"], mayCommit: false };
    expect((await changes.findUnsent(asked, [push])).committed).toEqual(["mine.ts"]);
  });

  it("is not told of a commit that only brings back what git had, as a revert or a pick", async () => {
    put("mine.ts", "half done\n");
    await begin();
    const told = await run(() => {
      git("checkout", "-qb", "topic");
      git("commit", "-qam", "mine");
    });
    expect(told).toContain('had changed and not staged: "mine.ts". ');
    await run(() => {
      put("mine.ts", "done\n");
      git("commit", "-qam", "done");
      put("price.ts", "14\n");
      git("commit", "-qam", "price");
    });
    put("later.ts", "open\n");
    expect(await run(() => git("revert", "--no-edit", "HEAD~1"))).toBe("");
    expect(git("show", "HEAD:mine.ts")).toBe("half done\n");
    await run(() => git("checkout", "-q", "main"));
    expect(await run(() => git("cherry-pick", "topic~3"))).toBe("");
  });

  it("is told of another conversation's open work too, and of none of its own", async () => {
    put("mine.ts", "half done\n");
    await begin();
    await run(() => put("price.ts", "14\n"));
    await begin();
    await run(() => put("later.ts", "14\n"), "t2", "s2");
    // What a conversation finds here of the other one is not the user's for ever.
    await run(() => put("both.ts", "14\n"));
    await begin();
    const told = await run(
      () => {
        git("add", "--all");
        git("commit", "-qm", "Later");
      },
      "t3",
      "s2",
    );
    expect(told).toContain('what the user had changed and not staged: "mine.ts"; and it has what another ');
    expect(told).toContain(`maybe with changes of the user's: "both.ts", "price.ts". `);
    await run(takeOut(told), "t3", "s2");
    expect(committed()).toEqual(["Later", "later.ts"]);
    expect(git("status", "--porcelain")).toBe(" M both.ts\n M mine.ts\n M price.ts\n");
  });

  it("is told, as the push is, where another conversation is still writing", async () => {
    const title = "Insure parcels";
    let runs = true;
    const findTask = (id: string) => (runs && id === "s1" ? { turnId: "t1", title } : null);
    changes = recordChanges(folder, versions, findTask);
    const push = { place: at("."), revisions: ["HEAD"], mayCommit: false };
    const lookAtPush = async (mayCommit = false) => {
      const { unfinished, committed, open } = await changes.findUnsent(asked, [{ ...push, mayCommit }]);
      return { unfinished, isUsers: committed.includes("price.ts"), open };
    };
    await begin();
    const asked = { sessionId: "s2", turnId: "t2", turnStartedAt, folder };
    const write = (text: string) => run(() => put("price.ts", `price.ts 12\n// Insurance\n${text}\n`));
    await write("function insured(sum");
    // The commit of an earlier day has nothing of that.
    expect(await lookAtPush(true)).toEqual({ unfinished: [], isUsers: false, open: ["price.ts"] });
    const commit = () => void git("commit", "-qam", "All that is open");
    expect(await run(commit, "t2", "s2")).toContain(
      'Another conversation, "Insure parcels", is writing in "price.ts" right now. What the commit has of that may be half done',
    );
    await write("function insured(sum) {}");
    const unfinished = [{ file: "price.ts", title }];
    expect(await lookAtPush()).toEqual({ unfinished, isUsers: false, open: [] });
    runs = false;
    expect((await lookAtPush()).unfinished).toEqual([]);
  });

  it("is not taken for one where a command of another conversation has undone work of that one beside a job", async () => {
    await begin();
    await versions.saveBesideJobs(folder, () => true);
    onTestFinished(() => versions.saveBesideJobs(folder, () => false));
    changes.captureBeforeSnapshot("s1", "edit", "edit", { filePath: at("price.ts") });
    put("price.ts", "price.ts 12\nPrint fractions such as one half\nRead no zero\n");
    changes.emitDiffForTool("s1", "edit", "t1");
    await pause(600);
    await begin();
    const since = Date.now();
    const undo = () => put("price.ts", "price.ts 12\nRead no zero\n");
    await run(undo, "t2");
    const told = await changes.describeLossSince(folder, since, new Set(), "t2");
    expect(told.match(/"price\.ts"/g), told).toHaveLength(1);
    await begin();
    await run(() => git("commit", "-qam", "Later"), "t3", "s2");
    const asked = { sessionId: "s2", turnId: "t3", turnStartedAt, folder };
    const push = { place: at("."), revisions: ["HEAD"], mayCommit: false };
    expect((await changes.findUnsent(asked, [push])).committed).toEqual([]);
  });

  it("is told of it also after a restart", async () => {
    await begin();
    await run(() => put("price.ts", "14\n"));
    await changes.close();
    start();
    await begin();
    const told = await run(() => git("commit", "-qam", "Later"), "t2", "s2");
    expect(told).toContain(
      'has what another conversation had left uncommitted, maybe with changes of the user\'s: "price.ts". ',
    );
  });

  it("makes a push say that it has the user's work only once their line of a file is in it", async () => {
    const [users, both] = ["Mine.\n", `Mine.\n${numberedLines(9)}Scan first.\n`];
    put("price.ts", numberedLines(9));
    git("commit", "-qam", "lines");
    await moment();
    put("price.ts", users + numberedLines(9));
    await begin();
    await run(() => put("price.ts", both));
    await begin();
    const asked = { sessionId: "s2", turnId: "t2", turnStartedAt, folder };
    const push = { place: at("."), revisions: ["HEAD"], mayCommit: false };
    const sent = async () => (await changes.findUnsent(asked, [push])).committed;
    const leaveOut = () => {
      put("price.ts", both.replace(users, ""));
      git("add", "price.ts");
      put("price.ts", both);
      git("commit", "-qm", "Scan");
    };
    await run(leaveOut, "t2", "s2");
    expect(await sent()).toEqual([]);
    await run(() => git("commit", "-qam", "Rest"), "t2", "s2");
    expect(await sent()).toEqual(["price.ts"]);
  });

  it("is told of each of several commits", async () => {
    put("mine.ts", "mine.ts 12\nhalf done\n");
    put("draft.ts", "a draft\n");
    await begin();
    const told = await run(() => {
      put("price.ts", "14\n");
      git("commit", "-qam", "Raise the price");
      put("later.ts", "14\n");
      git("commit", "-qam", "Later");
      put("mine.ts", "// prices\nmine.ts 12\nhalf done\n");
      git("add", ".");
      git("commit", "-qam", "Prices");
    });
    const [first, , last] = git("log", "--reverse", "--format=%H", "-3").split("\n");
    expect(told).toContain(
      `Of the commits, the oldest first, ${first?.slice(0, 12)} has "mine.ts"; ${last?.slice(0, 12)} has "draft.ts".`,
    );
    const pick = () => {
      git("checkout", "-qb", "release", "main~3");
      git("cherry-pick", "main~3..main");
    };
    // By now it is in git.
    expect(await run(pick)).toBe("");
  });

  describe("in a later message, beside its own lines", () => {
    const code = (name: string, ...more: string[]) => [`${name}()`, "", "", "use()", ...more, ""].join("\n");
    const rename = (from: string, to: string) => () =>
      put("price.ts", readFileSync(at("price.ts"), "utf8").replaceAll(`${from}(`, `${to}(`));
    const end = () =>
      versions.autoSaveTurn({
        workspacePath: folder,
        request: "",
        terminal: "turn.completed",
        changed: [at("price.ts")],
      });
    // Git tells whole seconds, by which it might have been there before the work.
    const commit = () => gitAt(Date.now() + 1000, "commit", "-qm", "Rename", "--", "price.ts");
    const save = (...lines: string[]) =>
      put("price.ts", `${readFileSync(at("price.ts"), "utf8")}${lines.join("\n")}\n`);

    beforeEach(async () => {
      put("price.ts", code("parse"));
      git("commit", "-qam", "code");
      await begin();
    });

    const steps = {
      "amid the work, before that came to the file": async () => {
        await run(() => undefined);
        await moment();
        save("isBlank()", "parse()");
        await moment();
        await run(rename("parse", "read"));
        await end();
      },
      "amid the work, after that had come to the file": async () => {
        await run(rename("parse", "read"));
        await moment();
        save("isBlank()", "read()");
        await run(() => undefined);
        await end();
      },
      "as the work ended": async () => {
        await run(rename("parse", "read"));
        await moment();
        save("isBlank()", "read()");
        await end();
      },
      "before a work that they have accepted, and that a later start finds": async () => {
        save("isBlank()", "parse()");
        await run(rename("parse", "read"));
        await end();
        await changes.takeFolderChanges("s1", {
          turnId: "t1",
          calls: [],
          baseline: () => null,
          names: () => true,
        });
        changes.removeAcceptedDiff("s1", at("price.ts"));
        await changes.close();
        start();
      },
      "before a crash, and after it": async () => {
        save("isBlank()");
        await run(rename("parse", "read"));
        await pause(100);
        start();
        save("read()");
      },
    };

    it("can leave their lines out though its work has changed a name in them", async () => {
      save("isBlank()", "parse()");
      await begin();
      const told = await run(() => {
        rename("parse", "read")();
        commit();
      });
      await run(takeOut(told));
      expect(git("show", "HEAD:price.ts")).toBe(code("read"));
    });

    it.each([
      ["nothing where they have staged its work", [], "", []],
      [
        "of the line alone that they have staged with it",
        ["isBlank()"],
        'staged before: "price.ts"',
        ["+isBlank()"],
      ],
    ])("is told %s", async (_, theirs, expected, left) => {
      await run(rename("parse", "read"));
      await end();
      if (theirs.length > 0) save(...theirs);
      git("add", "price.ts");
      await begin();
      const told = await run(() => git("commit", "-qm", "Rename"), "t2");
      if (expected) expect(told).toContain(expected);
      else expect(told).toBe("");
      if (told) await run(takeOut(told), "t2");
      expect(git("show", "HEAD:price.ts")).toBe(code("read"));
      expect(git("diff", "--cached").match(/^[+-]\w.*/gm) ?? []).toEqual(left);
    });

    it.each(Object.entries(steps))("is told of lines that they have saved %s", async (_, work) => {
      await work();
      await begin();
      const asked = { sessionId: "s1", turnId: "t2", turnStartedAt, folder };
      const push = { place: folder, revisions: ["HEAD"], mayCommit: true };
      expect((await changes.findUnsent(asked, [push])).open).toEqual(["price.ts"]);
      const told = await run(commit, "t2");
      expect(told).toContain('had changed and not staged: "price.ts". ');
      expect(await run(takeOut(told), "t2")).toBe("");
      expect(git("show", "HEAD:price.ts")).toBe(code("read"));
      // A reject would take the committed lines out of the file.
      await changes.endCommitted("s1");
      expect(changes.openChanges("s1")).toEqual([]);
      // The next task finds them still open, beside a commit that never stood in the folder.
      await begin();
      await run(rename("read", "scan"), "t3");
      await end();
      await begin();
      expect(await run(commit, "t4")).toContain('had changed and not staged: "price.ts". ');
      const byHand = () => {
        git("reset", "-q", "HEAD~");
        put("own.ts", code("scan"));
        git("update-index", "--cacheinfo", `100644,${git("hash-object", "-w", "own.ts").trim()},price.ts`);
        rmSync(at("own.ts"));
        git("commit", "-qm", "Rename");
      };
      expect(await run(byHand, "t4")).toBe("");
      expect(git("diff").match(/^[+-]\w.*/gm)).toEqual(["+isBlank()", "+scan()"]);
    });
  });

  it.each([
    ["before the assistant's edit", ["Tickets", "mine"], ["Tickets", "its", "mine"]],
    ["after it", ["Tickets for all"], ["Tickets for all", "mine"]],
    ["after it, right below", ["Tickets", "its"], ["Tickets", "its", "mine"]],
  ] as const)("is told of a line in the same file, saved %s", async (place, first, then) => {
    const [before, edited, last] = [["Tickets"], first, then].map(([one = "", ...more]) =>
      readme(one, ...more),
    );
    put("readme.md", before ?? "");
    git("add", ".");
    git("commit", "-qm", "readme");
    await begin();
    await moment();
    const isBefore = place.startsWith("before");
    if (isBefore) put("readme.md", edited ?? "");
    await moment();
    const input = { filePath: at("readme.md") };
    changes.captureBeforeSnapshot("s1", "edit", "edit", input);
    put("readme.md", (isBefore ? last : edited) ?? "");
    changes.emitDiffForTool("s1", "edit", "t1");
    await moment();
    if (!isBefore) put("readme.md", last ?? "");
    const told = await run(() => git("commit", "-qam", "Readme"));
    expect(told).toContain('had changed and not staged: "readme.md". ');
    await run(takeOut(told));
    expect(git("show", "HEAD:readme.md")).toBe((last ?? "").replace("mine\n", ""));
    expect(git("diff").match(/^[+-]\w.*/gm)).toEqual(["+mine"]);
  });
});

describe("what the user had staged and a command has unstaged", () => {
  let turnStartedAt = 0;
  let turnId = "";
  const run = async (...works: (() => void)[]) => {
    const told = [];
    for (const [index, work] of works.entries()) {
      const starting = { sessionId: "s1", turnId, turnStartedAt, id: `${index}`, input: {} };
      const letGo = await changes.holdUnkept(folder, [], starting);
      work();
      told.push(await letGo());
    }
    return told;
  };
  const stash = () => void git("stash", "-q");
  const pop = () => void git("stash", "pop", "-q");
  const popWhole = () => void git("stash", "pop", "-q", "--index");
  const begin = async (next: string) => {
    turnId = next;
    turnStartedAt = (await versions.captureBaseline(folder)).capturedAt;
  };
  const commitOwn = () => {
    put("mine.ts", "mine.ts 12\n\n\nits end\n");
    git("commit", "-qam", "its end");
  };
  const status = () => git("status", "--porcelain", "--no-renames");
  const contents = () => ["tariff.ts", "mine.ts"].map((name) => git("show", `:${name}`));

  beforeEach(async () => {
    turnId = "t1";
    // The other branch has gone on in one of the files.
    put("mine.ts", "mine.ts 12\n\n\nend\n");
    git("commit", "-qam", "lines");
    git("checkout", "-qb", "topic");
    put("mine.ts", "mine.ts 12\n\n\nthe end\n");
    git("commit", "-qam", "theirs");
    git("checkout", "-q", "main");
    git("commit", "-q", "--allow-empty", "-m", "ours");
    put("tariff.ts", "winter\n");
    put("mine.ts", "half done\n\n\nend\n");
    git("rm", "-q", "gone.ts");
    git("add", ".");
    put("tariff.ts", "spring\n");
    turnStartedAt = (await versions.captureBaseline(folder)).capturedAt;
  });

  it.each([
    ["one command", [() => [stash, pop].forEach((work) => void work())], "end"],
    ["two commands", [stash, pop], "end"],
    ["a rebase", [() => git("rebase", "-q", "--autostash", "topic")], "the end"],
    ["a commit of its own", [() => [stash, commitOwn, pop].forEach((work) => void work())], "its end"],
  ] as const)("is told after %s, with the way back", async (_, works, end) => {
    const before = status();
    const told = (await run(...works)).at(-1) ?? "";
    expect(told).toContain(
      'no longer staged as they had it, and is in no commit or stash: "gone.ts", "mine.ts", "tariff.ts".',
    );
    expect(told).not.toContain("took in");
    const [, command = ""] = /`(git restore .+?)`/.exec(told) ?? [];
    expect(await run(() => execFileSync("/bin/sh", ["-c", command], { cwd: folder }))).toEqual([""]);
    expect([status(), ...contents()]).toEqual([before, "winter\n", `half done\n\n\n${end}\n`]);
    expect(readFileSync(at("tariff.ts"), "utf8")).toBe("spring\n");
  });

  it.each([
    ["a stash of an earlier turn", () => run(stash), pop],
    [
      "a stash that another conversation has made after this one had begun",
      async () => {
        await begin("t2");
        turnId = "t1";
        await run(stash);
        return "is at work";
      },
      pop,
    ],
    ["a stash of their own", async () => stash(), pop],
    [
      "a stash of their own, of what a command had put aside before",
      () => run(stash, popWhole).then(stash),
      pop,
    ],
    [
      "what had come back with a conflict, and the copy in the stash is dropped",
      () =>
        run(stash, () => {
          put("mine.ts", "day\n\n\nend\n");
          git("commit", "-qam", "day");
          expect(pop).toThrow();
        }),
      () => {
        put("mine.ts", "half done by day\n\n\nend\n");
        git("reset", "-q");
        git("stash", "drop", "-q");
      },
    ],
    [
      "what a rebase had put aside that stopped in an earlier turn",
      async () => {
        stash();
        for (const branch of ["topic", "main"]) {
          git("checkout", "-q", branch);
          put("price.ts", `${branch}\n`);
          git("commit", "-qam", branch);
        }
        git("stash", "pop", "-q", "--index");
        await run(() => expect(() => git("rebase", "--autostash", "topic")).toThrow());
      },
      () => {
        put("price.ts", "both\n");
        git("add", "price.ts");
        git("-c", "core.editor=true", "rebase", "--continue");
      },
    ],
  ])("is told once when %s comes back", async (_, putAside, bringBack) => {
    const isAtWork = (await putAside()) === "is at work";
    if (isAtWork) turnId = "t2";
    else await begin("t2");
    const [told, later] = await run(bringBack, () => put("later.ts", "14\n"));
    expect(told).toContain('is in no commit or stash: "gone.ts", "mine.ts", "tariff.ts".');
    expect(later).toBe("");
  });

  it("is not told where it is staged again, or committed as it was", async () => {
    const edit = () => {
      put("mine.ts", "half done\n\n\nend\nand more\n");
      git("add", "mine.ts");
    };
    expect((await run(stash, popWhole, edit)).slice(1)).toEqual(["", ""]);
    const [told = "", later] = await run(
      () => git("commit", "-qam", "All of it"),
      () => put("price.ts", "14\n"),
    );
    expect(told).toContain("took in what the user had staged");
    // The commit has what stood in the file, and not what they had staged of it.
    expect(told).toContain('no longer staged as they had it, and is in no commit or stash: "tariff.ts". ');
    const [, command = ""] = /`(git cat-file .+?)`/.exec(told) ?? [];
    expect(execFileSync("/bin/sh", ["-c", command], { cwd: folder, encoding: "utf8" })).toBe("winter\n");
    expect(later).toBe("");
  });

  it.each([
    [
      "stages it on top of a commit that has changed the line above",
      "all goods\ntotal\n",
      "all goods\nshipping\nvat\ntotal\n",
    ],
    ["gets the change alone where a commit has a part of it", "all goods\nshipping\ntotal\n", null],
  ])("%s, and no line twice", async (_, committed, expected) => {
    put("mail.ts", "goods\ntotal\n");
    git("add", "mail.ts");
    git("commit", "-qm", "mail", "--", "mail.ts");
    put("mail.ts", "goods\nshipping\nvat\ntotal\n");
    git("add", "mail.ts");
    await begin("t2");
    const [told = ""] = await run(() => {
      git("reset", "-q", "--", "mail.ts");
      put("mail.ts", committed);
      git("commit", "-qm", "All goods", "--", "mail.ts");
    });
    const [, command = ""] =
      /`(git restore --source.+?|git diff .+?)`/.exec(told.slice(told.indexOf("no longer staged"))) ?? [];
    const printed = execFileSync("/bin/sh", ["-c", command], { cwd: folder, encoding: "utf8" });
    if (expected) expect(git("show", ":mail.ts")).toBe(expected);
    else expect(printed.match(/^[+-]\w.*/gm)).toEqual(["+shipping", "+vat"]);
  });

  it("is told again when it is lost once more after the way back from a stash of their own", async () => {
    stash();
    for (const turn of ["t2", "t3"]) {
      await begin(turn);
      const [told = ""] = await run(pop);
      expect(told).toContain('in no commit or stash: "gone.ts", "mine.ts", "tariff.ts".');
      const [, command = ""] = /`(git restore .+?)`/.exec(told) ?? [];
      await run(() => execFileSync("/bin/sh", ["-c", command], { cwd: folder }), stash);
    }
  });

  it("is told by the next command where one was stopped that has cost it", async () => {
    const starting = { sessionId: "s1", turnId, turnStartedAt, id: "stopped", input: {} };
    const letGo = await changes.holdUnkept(folder, [], starting);
    stash();
    pop();
    await letGo({ isStopped: true });
    await begin("t2");
    const nothing = () => undefined;
    const [told, later] = await run(nothing, nothing);
    expect(told).toContain('in no commit or stash: "gone.ts", "mine.ts", "tariff.ts".');
    expect(later).toBe("");
  });

  it("is not told where they have a stash dropped", async () => {
    stash();
    turnStartedAt = (await versions.captureBaseline(folder)).capturedAt;
    expect(await run(() => git("stash", "drop", "-q"))).toEqual([""]);
  });
});

it("tells the model when a command has taken an old stash of the user's into their files, and how to keep it, which changes no file", async () => {
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-12-24T10:00:00Z");
  put("price.ts", "price.ts 12\n// idea: a table of prices\n");
  put("table.ts", "a table\n");
  git("add", "table.ts");
  put("draft.ts", "a draft\n");
  git("stash", "-qu", "-m", "table of prices");
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  put("mine.ts", "half done\n");
  const run = async (turnId: string, work: () => void) => {
    const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
    const starting = { sessionId: "s1", turnId, turnStartedAt, id: turnId, input: {} };
    const letGo = await changes.holdUnkept(folder, [], starting);
    work();
    return letGo();
  };
  const pop = () => void git("stash", "pop", "-q");
  await run("t1", () => git("stash", "-q"));
  changes.close();
  start();
  expect(await run("t2", pop)).toBe("");
  const [before, stashes] = [git("status", "--porcelain"), git("stash", "list")];
  // Once it is back in its place, it is the user's as before.
  for (const turnId of ["t3", "t4"]) {
    const told = await run(turnId, pop);
    expect(told).toMatch(/"draft\.ts".+ on 2020-12-24, as "On main: table of prices"/);
    const [, keep = "", print = ""] = /with `(git stash store .+?)` .+? `(.+?)` prints/.exec(told) ?? [];
    const popped = git("status", "--porcelain");
    const shell = (command: string) => () => execFileSync("/bin/sh", ["-c", command], { cwd: folder });
    expect(await run(`${turnId}-back`, shell(keep))).toBe("");
    expect([git("status", "--porcelain"), git("stash", "list")]).toEqual([popped, stashes]);
    shell(`${print} | git apply -R && git restore --staged table.ts`)();
    expect(git("status", "--porcelain")).toBe(before);
  }
});

it.each([
  ["writes over", "price.ts 13\n", "price.ts 14\n", true],
  ["only goes on with", "price.ts 13\n", "  price.ts  13\nprice.ts 14\n", false],
  ["writes over in a photo", "\0 13", "\0 14", true],
])(
  "has the model keep a stash whose work the command %s that has taken it out",
  async (_, mine, made, isKept) => {
    put("price.ts", mine);
    git("stash", "-qm", "dearer");
    const told = await turn("t1", () => {
      git("stash", "pop", "-q");
      put("price.ts", made);
    });
    expect(told.includes('written over in "price.ts"')).toBe(isKept);
    if (!isKept) return;
    const [, keep = ""] = /`(git stash store .+?)`/.exec(told) ?? [];
    execFileSync("/bin/sh", ["-c", keep], { cwd: folder });
    await reject();
    expect([readFileSync(at("price.ts"), "utf8"), git("show", "stash:price.ts")]).toEqual([
      "price.ts 12\n",
      mine,
    ]);
  },
);

it.each([
  ["a colleague has committed", "topic", () => git("merge", "-q", "topic")],
  ["the same command merges", "topic", () => undefined],
  ["the user has open in the file", "main", () => git("stash", "apply", "-q")],
])("tells nothing of a stash that is dropped when %s what it holds", async (_, branch, bring) => {
  const list = (first: string, last = "") => `${first}${numberedLines(9)}${last}`;
  put("price.ts", list(""));
  git("commit", "-qam", "list");
  put("price.ts", list("", "idea\n"));
  git("stash", "-q");
  git("checkout", "-qB", branch);
  if (branch === "topic") {
    put("price.ts", list("theirs\n", "idea\n"));
    git("commit", "-qam", "theirs");
    git("checkout", "-q", "main");
  }
  bring();
  await moment();
  const told = await turn("t1", () => {
    git("merge", "-q", branch);
    git("stash", "drop", "-q");
  });
  expect(told).toBe("");
});

it.each([
  ["nothing", "keeps", []],
  ["all of it", "deletes", ["new.ts", "price.ts"]],
])("lists %s when a turn puts open work on a branch, goes back and %s that", async (_, end, listed) => {
  put("new.ts", "new\n");
  put("price.ts", "14\n");
  await turn("t1", () => {
    git("checkout", "-qb", "topic");
    git("add", "--all");
    git("commit", "-qm", "topic");
    git("checkout", "-q", "main");
    if (end === "deletes") git("branch", "-qD", "topic");
  });
  const names = changes.getDiffsForTurn("s1", "t1").map(({ fileName }) => fileName);
  expect(names.toSorted()).toEqual(listed);
});

it("tells nothing of a merge in which the turn goes on with what another conversation had committed before", async () => {
  const page = (body: string, ...more: string[]) =>
    ["import web", "", "interface Page {", `  body: ${body};`, "  user: string;", ...more, "}", ""].join(
      "\n",
    );
  const edit = async (sessionId: string, turnId: string, files: Readonly<Record<string, string>>) => {
    await versions.captureBaseline(folder);
    for (const [name, text] of Object.entries(files)) {
      const call = `${turnId} ${name}`;
      changes.captureBeforeSnapshot(sessionId, call, "apply_patch", { filePath: at(name) });
      put(name, text);
      changes.emitDiffForTool(sessionId, call, turnId);
    }
    await moment();
  };
  const commitOn = (branch: string) => {
    git("checkout", "-qb", branch);
    git("commit", "-qam", branch);
  };
  put("page.ts", page("any"));
  git("add", ".");
  git("commit", "-qm", "page");
  await edit("s2", "t1", { "page.ts": page("any", "  key?: string;"), "price.ts": "14\n" });
  commitOn("keys");
  git("checkout", "-q", "main");
  await edit("s1", "t2", { "page.ts": page("unknown"), "price.ts": "15\n" });
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const run = async (id: string, work: () => void) => {
    const starting = { sessionId: "s1", turnId: "t3", turnStartedAt, id, input: {} };
    const letGo = await changes.holdUnkept(folder, [], starting);
    work();
    return letGo();
  };
  await run("merge", () => {
    commitOn("strict");
    git("checkout", "-q", "keys");
    expect(() => git("merge", "strict")).toThrow();
  });
  await edit("s1", "t3", { "page.ts": page("unknown", "  key: string | null;"), "price.ts": "16\n" });
  expect(await run("commit", () => git("commit", "-qam", "both"))).toBe("");
});

it("tells the model to leave a bisect before it brings back a stash, whose files are not taken for deleted", async () => {
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  const fares = (...[day, night]: (number | string)[]) => `day ${day}\nhour 3\nweek 60\nnight ${night}\n`;
  const commit = (day: number) => {
    for (const name of ["beside.ts", "fares.ts", "probe.ts"]) put(name, fares(day, 12));
    git("add", ".");
    git("commit", "-qm", `day ${day}`);
  };
  commit(32);
  put("money.ts", "12\n");
  commit(34);
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  put("money.ts", "12\nhalf done\n");
  // The commits differ in another line than the user's, and in the same.
  put("beside.ts", fares(34, "half done"));
  put("fares.ts", fares("half done", 12));
  git("add", ".");
  const told = await turn("t1", () => {
    git("stash", "-qu");
    git("bisect", "start", "main", "main~2");
    put("probe.ts", fares(32, "12\nlog"));
  });
  const listed = changes.openChanges("s1").map(({ fileName, stats }) => [fileName, stats]);
  expect(listed).toEqual([["probe.ts", { adds: 1, dels: 0 }]]);
  await reject();
  expect(told).toContain('holds open work in "beside.ts", "fares.ts", "money.ts"');
  const [, back = "", pop = ""] = /first with `(.+?)`, and then .+? `(.+?)`/.exec(told) ?? [];
  execFileSync("/bin/sh", ["-c", `${back} && ${pop}`], { cwd: folder, stdio: "pipe" });
  expect(git("status", "--porcelain")).toBe("M  beside.ts\nM  fares.ts\nM  money.ts\n");
});

it("names the stash that holds the work, where there are several", async () => {
  put("mine.ts", "half done\n");
  put("price.ts", "half done\n");
  put("both.ts", "an idea\n");
  const told = await turn("t1", () => {
    for (const name of ["mine.ts", "price.ts", "both.ts"]) git("stash", "push", "-q", "--", name);
    git("stash", "pop", "-q", "stash@{1}");
  });
  const [, command = ""] = /bring it back with `(.+?)`/.exec(told) ?? [];
  expect(command).toBe("git stash pop --index 1 && git stash pop --index");
  execFileSync("/bin/sh", ["-c", command], { cwd: folder, stdio: "pipe" });
  expect(git("status", "--porcelain")).toBe(" M both.ts\n M mine.ts\n M price.ts\n");
});

it.each(["saves a file", "commits other lines of one"])(
  "names a way out of the stash that works once somebody %s, and stages again what was staged",
  async (change) => {
    const lines = (first: number | string, fifth: number | string, last: number | string) =>
      `${first}\n2\n3\n4\n${fifth}\n6\n7\n8\n9\n${last}\n`;
    for (const name of ["both.ts", "price.ts"]) put(name, lines(1, 5, 10));
    git("commit", "-qam", "lines");
    put("both.ts", lines(1, "mine", 10));
    git("add", "both.ts");
    put("price.ts", lines("mine", 5, 10));
    const isSaved = change === "saves a file";
    const told = await turn("t1", () => {
      git("stash", "-q");
      if (isSaved) put("price.ts", lines(1, 5, "saved"));
      else {
        put("both.ts", lines(1, 5, 10).replace("3", "three"));
        git("commit", "-qam", "three");
      }
      expect(() => git("stash", "pop", "--index")).toThrow();
    });
    const run =
      (command = "") =>
      () =>
        execFileSync("/bin/sh", ["-c", command], { cwd: folder, stdio: "pipe" });
    const after = await turn("t1", run(/bring it back with `(.+?)` before/.exec(told)?.[1]));
    expect(readFileSync(at("price.ts"), "utf8")).toBe(lines("mine", 5, isSaved ? "saved" : 10));
    run(/you answer: `(.+?)` stages it again/.exec(after)?.[1])();
    expect(git("status", "--porcelain")).toBe("M  both.ts\n M price.ts\n");
    expect(git("stash", "list")).toBe("");
  },
);

it("brings back one file of a stash that also holds what was staged then, and committed otherwise since", async () => {
  put("mine.ts", "half done\n");
  const told = await turn("t1", () => {
    put("price.ts", "first\n");
    git("add", "price.ts");
    git("stash", "push", "-q", "--", "mine.ts");
    put("price.ts", "second\n");
    git("commit", "-qam", "price");
    put("price.ts", "third\n");
  });
  const [, command = ""] = /bring it back with `(.+?)` before/.exec(told) ?? [];
  expect(
    await turn("t2", () => execFileSync("/bin/sh", ["-c", command], { cwd: folder, stdio: "pipe" })),
  ).toBe("");
  expect(git("status", "--porcelain")).toBe(" M mine.ts\n M price.ts\n");
  expect(readFileSync(at("price.ts"), "utf8")).toBe("third\n");
});

it("tells after a crash of the work in a project that stands between conflict marks", async () => {
  git("clone", "-q", ".", "shop");
  const inShop = (...words: string[]) => git("-C", "shop", ...words);
  put("shop/price.ts", "mine\n");
  const since = Date.now();
  await turn("t1", () => {
    inShop("stash", "-q");
    put("shop/price.ts", "theirs\n");
    inShop("commit", "-qam", "theirs");
    expect(() => inShop("stash", "pop")).toThrow();
  });
  changes.close();
  start();
  expect(await versions.findStashed(folder, since)).toMatchObject({
    aside: [],
    inConflict: ["shop/price.ts"],
  });
});

it("calls what the user had staged so, also once the assistant has settled a conflict in it", async () => {
  put("price.ts", "mine\n");
  git("add", "price.ts");
  await turn("t1", () => {
    git("stash", "-q");
    put("price.ts", "theirs\n");
    git("commit", "-qam", "theirs");
    expect(() => git("stash", "pop")).toThrow();
    put("price.ts", "theirs\nmine\n");
    git("add", "price.ts");
    git("stash", "drop", "-q");
  });
  const told = await turn("t2", () => {
    put("new.ts", "1\n");
    git("add", "new.ts");
    git("commit", "-qm", "new");
  });
  expect(told).toContain('took in what the user had staged before: "price.ts". ');
});

it("offers a commit without the user's line, also where that came out of a stash with a conflict that the assistant has settled", async () => {
  const rows = (...lines: string[]) => lines.map((line) => `${line}\n`).join("");
  put("price.ts", rows("a", "b", "c", "d"));
  git("commit", "-qam", "list");
  put("price.ts", rows("a", "b", "theirs", "c", "d"));
  await moment();
  await turn(
    "t1",
    () => git("stash", "-q"),
    () => {
      put("price.ts", rows("a", "B", "c", "d"));
      git("commit", "-qam", "own");
    },
    () => expect(() => git("stash", "pop")).toThrow(),
    () => {
      put("price.ts", rows("a", "B", "theirs", "c", "d"));
      git("reset", "-q");
      git("stash", "drop", "-q");
    },
  );
  const told = await turn("t2", () => {
    put("price.ts", rows("a", "B", "theirs", "c", "d", "own"));
    git("commit", "-qam", "more");
  });
  expect(told).toContain('took in what the user had changed and not staged: "price.ts". ');
  const [, wayBack = ""] = /run `([^`]+)`/.exec(told) ?? [];
  execFileSync("sh", ["-c", wayBack], { cwd: folder });
  expect(git("show", "HEAD:price.ts")).toBe(rows("a", "B", "c", "d", "own"));
  expect(git("status", "--porcelain")).toBe(" M price.ts\n");
});

it.each([
  ["revert --no-commit HEAD", ["a", "b", "c", "mine"]],
  ["merge --no-commit topic", ["a", "top", "b", "t", "c", "mine"]],
  // Here the line meets what is reverted, and the assistant settles that.
  ["revert --no-commit HEAD", ["a", "mine", "b", "c"]],
])("is told of the user's line that a stash has brought back amid a `git %s`: %j", async (work, settled) => {
  const rows = (...lines: string[]) => lines.map((line) => `${line}\n`).join("");
  vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
  put("price.ts", rows("a", "b", "c"));
  git("commit", "-qam", "list");
  git("checkout", "-qb", "topic");
  put("price.ts", rows("a", "b", "t", "c"));
  git("commit", "-qam", "theirs");
  git("checkout", "-q", "main");
  put("price.ts", rows("a", "top", "b", "c"));
  vi.stubEnv("GIT_COMMITTER_DATE", undefined);
  // Git's log knows only seconds, and the turn may begin in the same one.
  gitAt(Date.now() + 1000, "commit", "-qam", "top");
  put(
    "price.ts",
    settled[1] === "mine" ? rows("a", "top", "mine", "b", "c") : rows("a", "top", "b", "c", "mine"),
  );
  await turn("t1", () => {
    git("stash", "-q");
    git(...work.split(" "));
  });
  await turn("t2", () => {
    if (settled[1] === "mine") expect(() => git("stash", "pop")).toThrow();
    else git("stash", "pop", "-q");
    put("price.ts", rows(...settled));
    git("add", "price.ts");
  });
  const told = await turn("t3", () => git("commit", "-qm", "done"));
  expect(told).toMatch(/^\[Tovix: a commit .+ "price\.ts"\. /);
  // What git has brought must not go with it.
  expect(told).not.toContain("the same commit without that");
});

it.each(["same", "next", "next application's"])(
  "reminds once of a stash that had to wait for a merge, as that is over in the %s turn",
  async (place) => {
    diverge();
    put("price.ts", "mine\n");
    const { capturedAt } = await versions.captureBaseline(folder);
    const run = async (turnStartedAt: number, work: () => void) => {
      const call = { sessionId: "s1", turnId: String(turnStartedAt), id: String(work), input: {} };
      const letGo = await changes.holdUnkept(folder, [], { ...call, turnStartedAt });
      work();
      return letGo();
    };
    await run(capturedAt, () => git("stash", "-q"));
    expect(await run(capturedAt, () => expect(() => git("merge", "topic")).toThrow())).toBe("");
    const later = place === "same" ? capturedAt : Date.now() + 5000;
    if (place !== "same") expect((await versions.findStashed(folder, capturedAt)).until).toBeDefined();
    if (place.startsWith("next app")) start();
    const settle = () => {
      put("price.ts", "both\n");
      git("commit", "-qam", "merged");
    };
    expect(await run(later, settle)).toContain('stash holds open work in "price.ts", ');
    expect(await run(later, () => undefined)).toBe("");
    // The user reads it below the answer.
    expect((await versions.findStashed(folder, later)).aside).toEqual(["price.ts"]);
    expect((await versions.findStashed(folder, Date.now() + 5000)).aside).toEqual([]);
  },
);

it("tells outside of the workspace too what a stash holds, and takes nothing for lost that git has", async () => {
  const inside = folder;
  folder = path.join(folderForTest(), "shop");
  mkdirSync(folder);
  const rows = (...lines: string[]) => lines.map((line) => `${line}\n`).join("");
  const commit = (...lines: string[]) => {
    put("price.ts", rows(...lines));
    git("add", ".");
    gitAt(1, "commit", "-qm", "prices");
  };
  git("init", "-q", "-b", "main");
  commit("a", "b", "c");
  git("checkout", "-qb", "topic");
  commit("a", "b", "C");
  git("checkout", "-q", "main");
  put("price.ts", rows("mine", "b", "c"));
  await moment();
  await versions.captureBaseline(inside);
  let turnStartedAt = Date.now();
  const run = async (work: () => void) => {
    const call = { sessionId: "s1", turnId: `${turnStartedAt}`, id: String(work), input: {} };
    const letGo = await changes.holdUnkept(inside, [folder], { ...call, turnStartedAt });
    work();
    return letGo();
  };
  const told = await run(() => git("stash", "-q"));
  expect(told).toMatch(/^\[Tovix: a git stash holds open work in "[^"]+shop\/price\.ts", [^[]+$/);
  const [, command = ""] = /`(git -C .+? stash pop --index)`/.exec(told) ?? [];
  const pull = () => {
    git("merge", "-q", "topic");
    execFileSync("/bin/sh", ["-c", command], { cwd: inside, stdio: "pipe" });
  };
  expect(await run(pull)).toBe("");
  expect(readFileSync(at("price.ts"), "utf8")).toBe(rows("mine", "b", "C"));
  await moment();
  turnStartedAt = Date.now();
  expect(await run(() => git("reset", "-q", "--hard"))).toMatch(
    /no saved version holds: "[^"]+price\.ts"\. /,
  );
});

it.each(["beside", "in"])(
  "names all that a stash holds during a merge, also what the user has open %s a conflict",
  async (place) => {
    const rows = (price: string, ...more: string[]) => ["a", price, ...more, "b", ""].join("\n");
    put("price.ts", rows("12"));
    git("commit", "-qam", "prices");
    git("checkout", "-qb", "topic");
    put("price.ts", rows("14"));
    git("commit", "-qam", "theirs");
    git("checkout", "-q", "main");
    put("price.ts", rows("13"));
    git("commit", "-qam", "ours");
    put("mine.ts", "half done\n");
    put("price.ts", place === "in" ? rows("13 // mine") : rows("13", "mine"));
    const told = await turn("t1", () => {
      git("stash", "-q");
      expect(() => git("merge", "topic")).toThrow();
    });
    expect(told).toContain('holds open work in "mine.ts", "price.ts", and these files stand without it. ');
    put("price.ts", rows("15"));
    git("commit", "-qam", "merged");
    const [, command = ""] = /and then bring it back with `(.+?)`/.exec(told) ?? [];
    // It meets the settled line, and git leaves both.
    execFileSync("/bin/sh", ["-c", `${command} || true`], { cwd: folder, stdio: "pipe" });
    expect(readFileSync(at("price.ts"), "utf8")).toContain("mine\n");
    expect(readFileSync(at("mine.ts"), "utf8")).toBe("half done\n");
  },
);

it.each(["beside", "below"])(
  "offers no commit without what git has reverted in a turn that was stopped, %s the user's open line",
  async (place) => {
    const fees = (booking: number, ...mine: string[]) => {
      const [beside, below] = place === "beside" ? [mine, []] : [[], mine];
      return ["a", `booking ${booking}`, ...beside, "b", "c", ...below, ""].join("\n");
    };
    vi.stubEnv("GIT_COMMITTER_DATE", "2020-01-01T00:00:00");
    for (const booking of [12, 14]) {
      put("price.ts", fees(booking));
      if (booking === 14) rmSync(at("gone.ts"));
      git("commit", "-qam", "fees");
    }
    vi.stubEnv("GIT_COMMITTER_DATE", undefined);
    put("price.ts", fees(14, "mine"));
    await turn("t1", () => {
      git("stash", "-q");
      git("revert", "--no-commit", "HEAD");
    });
    await turn("t2", () => {
      git("revert", "--quit");
      git("reset", "-q");
      put("price.ts", fees(12, "mine"));
      git("stash", "drop", "-q");
    });
    const told = await turn("t3", () => {
      put("new.ts", "test\n");
      git("add", ".");
      git("commit", "-qm", "booking");
    });
    expect(told).toContain('nobody knows whether they are yours or the user\'s: "gone.ts", "price.ts". ');
    expect(told).not.toContain("the same commit without that");
  },
);

it("tells the model beside the command which work a stash still holds", async () => {
  diverge();
  put("mine.ts", "half done\n");
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const run = async (id: string, work: () => void) => {
    const starting = { sessionId: "s1", turnId: "t1", turnStartedAt, id, input: {} };
    const letGo = await changes.holdUnkept(folder, [], starting);
    work();
    return letGo();
  };
  const test = (end: () => void) => () => {
    git("stash", "-qu");
    end();
  };
  expect(
    await run(
      "passes",
      test(() => git("stash", "pop", "-q")),
    ),
  ).toBe("");
  expect(
    await run(
      "fails",
      test(() => undefined),
    ),
  ).toMatch(/stash holds open work in "mine\.ts",.+`git stash pop --index`/);
  git("stash", "pop", "-q");
  // Until that is over, git takes nothing out of a stash.
  expect(
    await run(
      "stops",
      test(() => expect(() => git("cherry-pick", "topic")).toThrow()),
    ),
  ).toMatch(/finish or cancel that first, and then.+`git stash pop/);
  git("cherry-pick", "--abort");
  // What has come back with a conflict is not to be popped once more, before it is settled or after that.
  put("mine.ts", "committed since\n");
  git("commit", "-qam", "since");
  expect(() => git("stash", "pop", "-q")).toThrow();
  const found = () => versions.findStashed(folder, turnStartedAt);
  expect(await found()).toEqual({ aside: [], inConflict: ["mine.ts"], bringBack: "" });
  put("mine.ts", "both\n");
  git("add", "mine.ts");
  expect(await found()).toEqual({ aside: [], inConflict: [], bringBack: "" });
});
