/*
 * Plays a command and a user who write to the same files at the same time, and checks which
 * changes are then put down to the command. Each test captures a baseline, calls holdUnkept before
 * the writes and the function it returns after them, and then looks at the open changes. The model
 * that would judge whose words are whose is replaced by a function that answers from the
 * statements and texts it is given. Two tests also hand over the finished call with
 * takeFolderChanges, and one of them takes the turn back.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import type { AskWhether } from "./by-hand.ts";
import { numberedLines, recordChanges } from "./folder-fixture.ts";
import { WorkspaceVersionService } from "./index.ts";

it("asks at once whose the files of a formatter are, and again only about those among which somebody has typed", async () => {
  dataFolderForTest();
  const folder = folderForTest();
  const names = Array.from({ length: 120 }, (_, index) => `part${index}.ts`);
  const put = (name: string, text: string) => writeFileSync(path.join(folder, name), text);
  for (const name of names) put(name, numberedLines(60, ` of '${name}'`));
  const versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  // A job of an earlier turn that names no output files. With begun at 0 and an endless end, it
  // runs during all the writes below.
  const server = { id: "job", turnId: "t0", command: "npm run dev", cwd: folder, outputFiles: [] };
  const asked: Parameters<AskWhether>[1][] = [];
  const changes = recordChanges(
    folder,
    versions,
    () => null,
    async (_, question) => {
      // The questions are kept, so that their number and size can be checked at the end.
      asked.push(question);
      // True just for a statement that somebody has typed and that names part7.ts, alone or among
      // others; any other gets false.
      return question.statements.map((one) => /^Somebody has typed .*"part7\.ts"/.test(one));
    },
    () => [{ ...server, begun: 0, ended: Number.POSITIVE_INFINITY, tellsEnd: false }],
  );
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const input = { command: "npm run format" };
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt };
  const letGo = await changes.holdUnkept(folder, [], { ...turn, id: "format", input });
  // The formatter's work: other quotes and broken lines in every file, part7.ts included, before
  // the user's line is added there.
  for (const name of names)
    put(name, readFileSync(path.join(folder, name), "utf8").replaceAll("'", '"').replaceAll(" of", "\n  of"));
  const typed = "// Ask Ada about this\n";
  put("part7.ts", readFileSync(path.join(folder, "part7.ts"), "utf8") + typed);
  await letGo();
  // A mark of user work takes the place of the name, so a marked file could not pass for one of
  // the expected names.
  const listed = () => changes.openChanges("s1").map(({ fileName, userWork }) => userWork ?? fileName);
  const own = names.filter((name) => name !== "part7.ts");
  // part7.ts must be missing here: a file in which somebody has typed is not listed as the
  // command's.
  await vi.waitFor(() => expect(listed().toSorted()).toEqual(own.toSorted()));
  // Three rounds with 38 statements in all, for 120 files.
  expect(asked.map(({ statements }) => statements.length)).toEqual([20, 12, 6]);
  for (const { texts } of asked) expect(texts.changed_meanwhile).toContain(`+ ${typed}`);
});

/** Answers as a model does that knows which words the command has written, and which the user. */
const judgeBy =
  ({ user, command }: { user: string; command: string }): AskWhether =>
  async (_, { texts, statements }) => {
    // The text comes in blocks with a blank line between them, each headed by a name and a colon.
    // A statement is judged by the first block whose heading it contains.
    const changed = (texts.changed_meanwhile ?? "").split("\n\n");
    return statements.map((statement) => {
      const lines = changed.find((one) => statement.includes(one.split(":\n")[0] ?? "")) ?? "";
      // For a block with "// Ask Ada" but no findArticle, a statement that starts with "Somebody"
      // is true and any other false.
      return lines.includes(statement.startsWith("Somebody") ? user : command);
    });
  };

/**
 * Replaces the first bySku and no later one; the sample text has just one.
 */
const rename = (text: string) => text.replace("bySku", "findArticle");
const type = (text: string) => `${text}// Ask Ada\n`;

// The saves go to b.ts one after the other, each made from what the file holds by then. The last
// column is its content after the turn is taken back: in the first row the name is bySku again and
// "// Ask Ada" stays. Null means that the file is left as it is and marked unclear.
it.each<[where: string, saves: readonly ((text: string) => string)[], left: string | null]>([
  ["beside the renamed line", [rename, type], "bySku();\n\nrun();\n// Ask Ada\n"],
  ["before the command has written there", [type, rename], "bySku();\n\nrun();\n// Ask Ada\n"],
  ["in the same moment", [(text) => type(rename(text))], "bySku();\n\nrun();\n// Ask Ada\n"],
  ["in a file that the command names", [rename, type], "bySku();\n\nrun();\n// Ask Ada\n"],
  ["in the renamed line", [rename, (text) => text.replace("\n", " // Ask Ada\n")], null],
  [
    "nothing, and the command has first saved the same again",
    [(text) => text, (text) => `${rename(text)}findArticle.all();\n`],
    "bySku();\n\nrun();\n",
  ],
])(
  "takes a renaming back in a file where the user has typed %s meanwhile, or leaves it and says so",
  async (where, saves, left) => {
    dataFolderForTest();
    const folder = folderForTest();
    const at = (name: string) => path.join(folder, name);
    const names = ["a.ts", "b.ts", "c.ts"];
    const found = "bySku();\n\nrun();\n";
    for (const name of names) writeFileSync(at(name), found);
    const versions = new WorkspaceVersionService({
      packFolder: () => "",
      installPack: async () => undefined,
    });
    const changes = recordChanges(
      folder,
      versions,
      () => null,
      judgeBy({ user: "Ada", command: "findArticle" }),
    );
    // Captured before any write, so that the turn has the old text to go back to.
    const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
    // The description of the row also picks the command: the one that ends in "names" lists the
    // three files, the others leave them to git.
    const input = {
      command: `perl -pi -e s/bySku/findArticle/ ${where.endsWith("names") ? names.join(" ") : "$(git ls-files)"} && npm test`,
    };
    const turn = { sessionId: "s1", turnId: "t1", turnStartedAt };
    const letGo = await changes.holdUnkept(folder, [], { ...turn, id: "rename", input });
    const begun = Date.now();
    const put = async (name: string, text: string) => {
      writeFileSync(at(name), text);
      const lastRead = () => versions.savedSince(folder, begun).get(name)?.at(-1)?.content.toString();
      // Waits until the service has read this very text. Without it, the next save could overwrite
      // the file before this one was seen, and two steps would look like one.
      await vi.waitFor(() => expect(lastRead()).toBe(text), 5000);
    };
    // These two get nothing but the renaming, and must go back whole whatever happens in b.ts.
    await Promise.all(["a.ts", "c.ts"].map((name) => put(name, rename(found))));
    for (const save of saves) await put("b.ts", save(readFileSync(at("b.ts"), "utf8")));
    // What b.ts must still hold at the end where the row expects null.
    const whole = readFileSync(at("b.ts"), "utf8");
    await letGo();
    const work = { turnId: "t1", calls: [{ id: "rename", input, startedAt: begun, endedAt: Date.now() }] };
    await changes.takeFolderChanges("s1", { ...work, baseline: () => null, names: () => false });
    // The unclear file is listed too, with its mark, so its place among the open changes is not
    // lost.
    await vi.waitFor(() =>
      expect(changes.openChanges("s1").map(({ fileName, userWork }) => [fileName, userWork])).toEqual(
        names.map((name) => [name, name === "b.ts" && left === null ? "unclear" : undefined]),
      ),
    );
    await changes.revertTurnChanges("s1", "t1", {
      resolvePath: (file) => file,
      discard: async () => undefined,
    });
    expect(names.map((name) => readFileSync(at(name), "utf8"))).toEqual([found, left ?? whole, found]);
  },
);

it("counts a renamed file among those that stay where the user has saved it just after the command, until the turn tells", async () => {
  dataFolderForTest();
  const folder = folderForTest();
  const at = (name: string) => path.join(folder, name);
  const names = ["a.ts", "b.ts", "c.ts"];
  for (const name of names) writeFileSync(at(name), "bySku();\n");
  const versions = new WorkspaceVersionService({ packFolder: () => "", installPack: async () => undefined });
  const judge = judgeBy({ user: "Ada", command: "findArticle" });
  const changes = recordChanges(folder, versions, () => null, judge);
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const input = { command: "perl -pi -e s/bySku/findArticle/ $(git ls-files)" };
  const letGo = await changes.holdUnkept(folder, [], {
    ...{ sessionId: "s1", turnId: "t1", turnStartedAt },
    ...{ id: "rename", input },
  });
  const begun = Date.now();
  for (const name of names) writeFileSync(at(name), "findArticle();\n");
  // Not awaited yet: the user's save has to fall into the time in which the hold is being ended.
  const ending = letGo();
  // The clock for files may be behind.
  const later = Date.now() + 20;
  // Blocks the thread on purpose, so no callback of the ending runs before the save below, and the
  // save gets a clearly later time.
  while (Date.now() < later);
  writeFileSync(at("b.ts"), "findArticle();\n// Ask Ada\n");
  await ending;
  const listed = () => changes.openChanges("s1").map(({ fileName }) => fileName);
  // Before the turn tells of its call, b.ts is missing from the list and counted as unclear
  // instead.
  expect([listed(), changes.countUnclear("s1")]).toEqual([["a.ts", "c.ts"], 1]);
  const work = { turnId: "t1", calls: [{ id: "rename", input, startedAt: begun, endedAt: Date.now() }] };
  await changes.takeFolderChanges("s1", { ...work, baseline: () => null, names: () => false });
  // Once the call is handed over, b.ts joins the list and the count falls from 1 to 0.
  expect([listed().toSorted(), changes.countUnclear("s1")]).toEqual([names, 0]);
});
