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
  const server = { id: "job", turnId: "t0", command: "npm run dev", cwd: folder, outputFiles: [] };
  const asked: Parameters<AskWhether>[1][] = [];
  const changes = recordChanges(
    folder,
    versions,
    () => null,
    async (_, question) => {
      asked.push(question);
      return question.statements.map((one) => /^Somebody has typed .*"part7\.ts"/.test(one));
    },
    () => [{ ...server, begun: 0, ended: Number.POSITIVE_INFINITY, tellsEnd: false }],
  );
  const { capturedAt: turnStartedAt } = await versions.captureBaseline(folder);
  const input = { command: "npm run format" };
  const turn = { sessionId: "s1", turnId: "t1", turnStartedAt };
  const letGo = await changes.holdUnkept(folder, [], { ...turn, id: "format", input });
  for (const name of names)
    put(name, readFileSync(path.join(folder, name), "utf8").replaceAll("'", '"').replaceAll(" of", "\n  of"));
  const typed = "// Ask Ada about this\n";
  put("part7.ts", readFileSync(path.join(folder, "part7.ts"), "utf8") + typed);
  await letGo();
  const listed = () => changes.openChanges("s1").map(({ fileName, userWork }) => userWork ?? fileName);
  const own = names.filter((name) => name !== "part7.ts");
  await vi.waitFor(() => expect(listed().toSorted()).toEqual(own.toSorted()));
  expect(asked.map(({ statements }) => statements.length)).toEqual([20, 12, 4]);
  for (const { texts } of asked) expect(texts.changed_meanwhile).toContain(`+ ${typed}`);
});
