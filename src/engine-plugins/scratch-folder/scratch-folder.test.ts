/*
 * Lets two sessions read one guide and write to the file that it names for each, then checks that
 * neither has overwritten the other. The handler after the read rewrites the guide's places, and
 * the one before the command makes the folder, without which the test's own write would fail.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { ScratchFolderPlugin } from "./index.ts";

type Handlers = Record<string, (input: object, output: object) => Promise<void>>;

test("two conversations that do what the same guide says keep their files apart, and programs keep their folders", async () => {
  const workspace = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", "/data");
  const handlers = (await ScratchFolderPlugin({ directory: workspace } as never)) as Handlers;
  const guide =
    "Write `.tovix-work/deck.json`, or a script in `.tovix-work/`. Pages: `.tovix-work/render/1.png`.";
  const read = async (sessionID: string, filePath: string) => {
    const result = { output: guide };
    await handlers["tool.execute.after"]?.({ tool: "read", sessionID, args: { filePath } }, result);
    return result.output;
  };
  const follow = async (sessionID: string) => {
    // The places between backticks in the guide's order: the file, the folder, then the one of a
    // program.
    const [deck = "", folder = "", ...others] = [
      ...(await read(sessionID, "/data/skills/slides/SKILL.md")).matchAll(/`(.*?)`/g),
    ].map(([, place]) => place);
    // The folder ends in a slash. With a dot added, normalize turns .tovix-work/x/. into
    // .tovix-work/x, which is what dirname gives for the file.
    expect([path.dirname(deck), others]).toEqual([
      path.normalize(`${folder}.`),
      [".tovix-work/render/1.png"],
    ]);
    // Never run: the handler only looks for the folder's name in it.
    const args = { command: `echo ${sessionID} > ${deck}` };
    await handlers["tool.execute.before"]?.({ tool: "bash", sessionID }, { args });
    writeFileSync(path.join(workspace, deck), sessionID);
    return path.join(workspace, deck);
  };
  const files = [await follow("one"), await follow("other")];
  expect(files.map((file) => readFileSync(file, "utf8"))).toEqual(["one", "other"]);
  expect(await read("one", path.join(workspace, "SKILL.md"))).toBe(guide);
});
