/*
 * Plays turns in which an assistant's shell command renames files in a git folder while the user
 * may type in one of them, then rejects the open changes and looks at what is left on disk and in
 * git. One commit is made beforehand, and each test works in its own copy of it. The helpers of
 * such a copy share its folder, its recorder and a turn counter, so they have to be awaited one
 * after the other: a turn starts from what the previous turn or reject has left.
 */
import { execFileSync } from "node:child_process";
import { cpSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, it } from "vitest";
import { folderForFile, folderForTest } from "../../shared/testing/folders.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import type { AskWhether } from "./by-hand.ts";
import { numberedLines, recordChanges } from "./folder-fixture.ts";
import { WorkspaceVersionService } from "./index.ts";

const TYPED = "typed by hand";
/**
 * Shared by the tests as a template. After the commit nothing may write here, or later copies
 * would start from something else.
 */
const begun = folderForFile();

/**
 * With `-e` the shell stops at the first command that fails, and execFileSync then throws, so a
 * broken renaming fails the test at once.
 */
const run = (folder: string, line: string) =>
  execFileSync("/bin/sh", ["-ec", line], { cwd: folder, stdio: "pipe", encoding: "utf8" });
/** Git tells whole seconds. */
const commit =
  "git add -A; GIT_COMMITTER_DATE=@$(($(date +%s) - 60)) git -c user.name=A -c user.email=a@b.test commit -qm names";

beforeAll(() => {
  for (const name of ["rota", "tide"])
    writeFileSync(path.join(begun, `${name}.txt`), numberedLines(12, name));
  // The commit is dated a minute back, so that the first turn's work cannot fall into the same
  // second.
  run(begun, `git init -q; ${commit}`);
});

/** Answers as a model does that knows which lines the user has typed. */
const judge: AskWhether = async (_, { texts, statements }) => {
  const lines = (texts.changed_meanwhile ?? "").split("\n").filter((line) => /^[+-] /.test(line));
  // With "+ typed by hand 1" as the sole changed line, a statement that starts with "Somebody"
  // gets true and any other false. Without changed lines all get false.
  return statements.map((statement) =>
    lines.some((line) => line.includes(TYPED) === statement.startsWith("Somebody")),
  );
};

/** A folder in which turns rename all files while the user types in one of them. */
function desk(askWhether = judge) {
  dataFolderForTest();
  const folder = folderForTest();
  cpSync(begun, folder, { recursive: true });
  // The copied files have new numbers and times, which the copied index does not know. Git status
  // reads them afresh and refreshes the index.
  run(folder, "git status");
  const versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  const changes = recordChanges(folder, versions, () => null, askWhether);
  const options = {
    resolvePath: (file: string) => file,
    discard: async (files: readonly string[]) => {
      for (const file of files) rmSync(file);
    },
  };
  // Names the turn and marks the lines typed in it: "typed by hand 2" comes from the second call
  // of `rename`.
  let count = 0;
  const rename = async (
    from: string,
    to: string,
    {
      by = "mv",
      after = "",
      typedIn = "",
      lines = 1,
      isSavedAnew = false,
      isAllNew = false,
      isTideSavedToo = false,
      sessionId = "s1",
    } = {},
  ) => {
    // Read before the command runs, as the file may have no such name afterwards. This text is
    // also what the user's editor saves later, with the typed lines added.
    const [turnId, found] = [`t${++count}`, readFileSync(path.join(folder, `rota.${from}`), "utf8")];
    // The shell strips the last extension and adds the new one: rota.txt becomes rota.md. The
    // backslash keeps the template from filling in the shell's own variable.
    const input = { command: `for f in *.${from}; do ${by} "$f" "\${f%.*}.${to}"; done; ${after}` };
    const baseline = await versions.captureBaseline(folder);
    const command = { sessionId, turnId, turnStartedAt: Date.now(), id: turnId, input };
    // Has to come before the command, and `end` after the typing, so that the user's save falls
    // into the time in which the command still counts as running.
    const end = await changes.holdUnkept(folder, [], command);
    const startedAt = Date.now();
    run(folder, input.command);
    if (typedIn) {
      // What changes in a command's first moment is the command's.
      await pause(1100);
      const file = path.join(folder, `rota.${typedIn}`);
      // Many editors write another file, and give it the name of the first.
      const written = isSavedAnew ? `${file}~` : file;
      // With `lines: 40` the file has 12 found and 40 typed lines. With `isAllNew` none of the
      // found ones are left.
      writeFileSync(written, `${isAllNew ? "" : found}${`${TYPED} ${count}\n`.repeat(lines)}`);
      // Saved in place, both names are the same and this does nothing. Otherwise the file gets
      // another number on disk, so the number no longer leads back to the renamed one.
      renameSync(written, file);
      if (isTideSavedToo) {
        // The disk gives it the number that the other one had until now.
        const tide = path.join(folder, `tide.${typedIn}`);
        // Must come after the other file's rename, which has just set its old number free.
        writeFileSync(`${tide}~`, `${readFileSync(tide, "utf8")}${TYPED} ${count}\n`);
        renameSync(`${tide}~`, tide);
      }
    }
    await end();
    const calls = [{ id: turnId, startedAt, endedAt: Date.now(), input }];
    await changes.takeFolderChanges(sessionId, {
      turnId,
      calls,
      baseline: () => baseline,
      names: () => true,
    });
    const changed = changes.getDiffsForTurn(sessionId, turnId).map(({ filePath }) => filePath);
    await versions.autoSaveTurn({ workspacePath: folder, terminal: "turn.completed", request: "", changed });
    // What is saved in the next turn's first second would be this one's.
    await pause(1100);
  };
  const rejectAll = async (sessionId = "s1") => {
    // What may be the user's altogether is listed apart, and a renamed file where it stands now.
    const own = changes
      .openChanges(sessionId)
      .filter(({ userWork, movedTo }) => userWork !== "unclear" && !movedTo);
    const files = own.map(({ filePath }) => filePath);
    // The trial has to foretell exactly what the real reject answers. Neither check says anything
    // of changes that were filtered out above, so the tests look at the folder afterwards.
    const foretold = await changes.rejectChanges(sessionId, files, { ...options, isTrial: true });
    expect(foretold.filter(({ ok }) => !ok)).toEqual([]);
    expect(await changes.rejectChanges(sessionId, files, options)).toEqual(foretold);
  };
  const userCommits = async () => {
    run(folder, commit);
    await changes.endCommitted("s1");
  };
  // Null means that nothing typed is in the file, while a missing file throws. The pattern takes
  // one digit, enough for fewer than ten turns.
  const typed = (file: string) => readFileSync(path.join(folder, file), "utf8").match(/typed by hand \d/g);
  // The first column is the index, the second the working tree: " M" is a change that is not
  // staged, and an empty answer means all is as committed.
  const status = () => run(folder, "git status --short");
  const texts = () => {
    const files = readdirSync(folder).filter((name) => /^(rota|tide)/.test(name));
    return Object.fromEntries(files.map((name) => [name, readFileSync(path.join(folder, name), "utf8")]));
  };
  return { rename, rejectAll, userCommits, typed, status, texts };
}

it("keeps what the user has typed in a renamed file when the same renaming is rejected again", async () => {
  const { rename, rejectAll, typed, status } = desk();
  for (let times = 0; times < 2; times += 1) {
    await rename("txt", "md", { by: "git mv", typedIn: "md" });
    await rejectAll();
  }
  // The second round starts with the first typed line still uncommitted in rota.txt, so both must
  // survive, and nothing of `git mv` may stay staged.
  expect([typed("rota.txt"), status()]).toEqual([[`${TYPED} 1`, `${TYPED} 2`], " M rota.txt\n"]);
});

it.each([
  ["a plain move, saved in place", { by: "mv" }],
  ["a plain move, saved as a new file", { by: "mv", isSavedAnew: true }],
  ["git, saved as a new file", { by: "git mv", isSavedAnew: true }],
])(
  "brings a file back with all that was typed there, though that is most of it by now: %s",
  async (_, how) => {
    const { rename, rejectAll, typed, status } = desk();
    await rename("txt", "md", { ...how, typedIn: "md", lines: 40 });
    await rejectAll();
    expect([typed("rota.txt")?.length, status()]).toEqual([40, " M rota.txt\n"]);
  },
);

// The colon command does nothing, but puts the new name into the command's text, which the
// recorder is given.
it.each(["", ": rota.md"])(
  "throws away no file in which the user has typed, though nothing tells any more that it was renamed: %s",
  async (after) => {
    const { rename, rejectAll, typed } = desk();
    await rename("txt", "md", { after, typedIn: "md", lines: 40, isSavedAnew: true, isAllNew: true });
    await rejectAll();
    expect(typed("rota.md")?.length).toBe(40);
  },
);

it("leaves a renamed file in which somebody may have typed, as long as the model has not said whose the lines are", async () => {
  const { rename, rejectAll, typed, status } = desk(async () => null);
  await rename("txt", "md", { typedIn: "md" });
  await rejectAll();
  // Git names rota alone, so tide has gone back to its old name although rota stays.
  expect([typed("rota.md"), status()]).toEqual([[`${TYPED} 1`], " D rota.txt\n?? rota.md\n"]);
});

it("leaves no deletion staged of a file that the user has saved under its old name meanwhile", async () => {
  const { rename, rejectAll, typed, status } = desk();
  // The renaming has left no rota.txt, so this save creates it again beside rota.md.
  await rename("txt", "md", { by: "git mv", typedIn: "txt" });
  await rejectAll();
  expect([typed("rota.txt"), status()]).toEqual([[`${TYPED} 1`], " M rota.txt\n"]);
});

it.each(["s1", "s2"])(
  "gives files back the names that are committed, though they had the new ones before: %s",
  async (sessionId) => {
    const { rename, rejectAll, userCommits, status } = desk();
    await rename("txt", "md", { after: "sed -i 's/line 3/row 3/' tide.md" });
    await userCommits();
    await rename("md", "txt", { sessionId });
    await rejectAll(sessionId);
    // The commit holds the .md names and the changed line in tide, so a clean status means those
    // have come back, not the .txt names.
    expect(status()).toBe("");
  },
);

it.each([
  ["", "where all was undone in between"],
  ["sed -i 's/line 3/row 3/' tide.txt", "where one file was changed in between"],
])("takes back names that came after others: %s", async (after) => {
  const { rename, rejectAll, status } = desk();
  // The names go from txt to md, back to txt, then to org and to md again. The reject has to go
  // through all four turns to reach the committed txt.
  await rename("txt", "md");
  await rename("md", "txt", { after });
  await rename("txt", "org");
  await rename("org", "md");
  await rejectAll();
  expect(status()).toBe("");
});

it("takes back to the last commit a name that the files had on their way there", async () => {
  const { rename, rejectAll, userCommits, status } = desk();
  await rename("txt", "md");
  await rename("md", "org");
  await userCommits();
  await rename("org", "md", { by: "git mv" });
  await rejectAll();
  // Org is what was committed last, so the files must stop there and go on neither to md nor to
  // txt.
  expect(status()).toBe("");
});

it("gives no file the text of another one when the user saves several as new files, though the disk gives their numbers again", async () => {
  const { rename, rejectAll, texts } = desk();
  await rename("txt", "md");
  await rejectAll();
  await rename("txt", "org", { typedIn: "org", isSavedAnew: true, isTideSavedToo: true });
  await rejectAll();
  const withTyped = (name: string) => `${numberedLines(12, name)}${TYPED} 2\n`;
  // Comparing the whole folder also shows a leftover rota.org, or a line that has landed in the
  // wrong file.
  expect(texts()).toEqual({ "rota.txt": withTyped("rota"), "tide.txt": withTyped("tide") });
});

it.each(["echo new > rota.txt", "cat rota.md > rota.txt"])(
  "keeps what an editor has saved in a renamed file whose old name another one has got by %s",
  async (after) => {
    const one = desk();
    await one.rename("txt", "md", { after, typedIn: "md", isSavedAnew: true });
    await one.rejectAll();
    expect(one.typed("rota.md")).toEqual([`${TYPED} 1`]);
    // Null also proves that rota.txt still exists, since reading a missing file would throw.
    expect(one.typed("rota.txt")).toBeNull();
  },
);
